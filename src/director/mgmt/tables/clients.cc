// Client groups and clients: the hosts that are backed up. Each client becomes a resource of the configuration.
#include "cats/mgmt.h"
#include "director/mgmt/tables/rows.h"

using namespace NET_PROTO;

int process_list_clientgroup_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the list clientgroup message failed.",
        .request = "listresclientgroupreq",
        .reply = "listresclientgroupresp",
        .done = "List all resclient group success.",
    };
    return list_rows<ListResClientGroupReq, ListResClientGroupResp, RESCLIENTGROUP_DBR>(
        ua, 0x0020, texts, "Get all ResClient group record failed.",
        [&](const ListResClientGroupReq& request, alist* rows) {
            if (!db_list_all_resclient_group_record(ua->jcr, ua->db, rows, request.userid())) return false;
            LOGMSG(AL_TRACE, "List ResClientGroup Size=%d by UserId=%d.", rows->size(), request.userid());
            return true;
        },
        &ListResClientGroupResp::add_resclientgroup);
}

int process_add_clientgroup_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the add resclient group message failed.",
        .request = "AddResClientGroupReq",
        .reply = "AddResClientGroupResp",
        .step = "process package add resclient group req.",
        .done = "add resclientgroup success.",
    };
    static constexpr RowChange change = {"db_create_resclientgroup_record failed.", MGMT_FAILED, nullptr};
    return change_row<AddResClientGroupReq, AddResClientGroupResp, RESCLIENTGROUP_DBR>(
        ua, 0x0021, texts, change, &AddResClientGroupReq::resclientgroup, db_create_resclientgroup_record);
}

int process_mod_clientgroup_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the mod resclient group message failed.",
        .request = "ModResClientGroupReq",
        .reply = "ModResClientGroupResp",
        .step = "process package mod resclient group req.",
        .done = "update resclientgroup success.",
    };
    static constexpr RowChange change = {"db_update_resclientgroup_record failed.", MGMT_UPDATE_FAILED, nullptr};
    return change_row<ModResClientGroupReq, ModResClientGroupResp, RESCLIENTGROUP_DBR>(
        ua, 0x0022, texts, change, &ModResClientGroupReq::resclientgroup, db_update_resclientgroup_record);
}

int process_del_clientgroup_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the del resclient group message failed.",
        .request = "DelResClientGroupReq",
        .reply = "DelResClientGroupResp",
        .step = "process package del resclient group req.",
        .done = "del resclient group success.",
    };
    static constexpr RowChange change = {"db_delete_resclientgroup_record failed.", MGMT_DELETE_FAILED, nullptr};
    return delete_rows<DelResClientGroupReq, DelResClientGroupResp, RESCLIENTGROUP_DBR>(
        ua, 0x0023, texts, change, &DelResClientGroupReq::resclientgroupname, db_delete_resclientgroup_record);
}

int process_list_resclient_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the list resclient message failed.",
        .request = "listresclientreq",
        .reply = "listresclientresp",
        .done = "List all resclient success.",
    };
    return list_rows<ListResClientReq, ListResClientResp, RESCLIENT_DBR>(
        ua, 0x0011, texts, "Get all ResClient record failed.",
        [&](const ListResClientReq& request, alist* rows) {
            if (!db_list_all_resclient_record(ua->jcr, ua->db, rows, request.userid())) return false;
            LOGMSG(AL_TRACE, "List ResClient Size=%d by UserId=%d.", rows->size(), request.userid());
            return true;
        },
        &ListResClientResp::add_resclient);
}

int process_add_resclient_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the add resclient message failed.",
        .request = "AddResClientReq",
        .reply = "AddResClientResp",
        .step = "process package add resclient req.",
        .done = "add resclient success.",
    };
    static constexpr RowChange change = {.failed = "db_create_resclient_record failed.",
                                         .error = MGMT_FAILED,
                                         .reload_failed = "add_resclient_record failed.",
                                         .reserved = "invalid client name \"default\".",
                                         .kind = "client"};
    return change_row<AddResClientReq, AddResClientResp, RESCLIENT_DBR>(
        ua, 0x0014, texts, change, &AddResClientReq::resclient, db_create_resclient_record);
}

int process_mod_resclient_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the mod resclient message failed.",
        .request = "ModResClientReq",
        .reply = "ModResClientResp",
        .step = "process package mod resclient req.",
        .done = "update resclient success.",
    };
    static constexpr RowChange change = {.failed = "db_update_resclient_record failed.",
                                         .error = MGMT_UPDATE_FAILED,
                                         .reload_failed = "mod_resclient_record failed.",
                                         .reserved = nullptr,
                                         .kind = "client"};
    return change_row<ModResClientReq, ModResClientResp, RESCLIENT_DBR>(
        ua, 0x0015, texts, change, &ModResClientReq::resclient, db_update_resclient_record);
}

int process_del_resclient_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the del resclient message failed.",
        .request = "DelResClientReq",
        .reply = "DelResClientResp",
        .step = "process package del resclient req.",
        .done = "del resclient success.",
    };
    static constexpr RowChange change = {.failed = "db_delete_resclient_record failed.",
                                         .error = MGMT_DELETE_FAILED,
                                         .reload_failed = "del_resclient failed.",
                                         .kind = "client"};
    return delete_rows<DelResClientReq, DelResClientResp, RESCLIENT_DBR>(
        ua, 0x0016, texts, change, &DelResClientReq::resclientname, db_delete_resclient_record);
}
