// Pools of volumes. Each becomes a resource of the configuration, from which the director makes the pool that jobs use.
#include "cats/mgmt.h"
#include "director/mgmt/tables/rows.h"
#include "lib/core/system.h"

using namespace NET_PROTO;

int process_list_respool_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the list respool message failed.",
        .request = "ListResPoolReq",
        .reply = "ListResPoolResp",
        .done = "List all respool success.",
    };
    return list_rows<ListResPoolReq, ListResPoolResp, RESPOOL_DBR>(
        ua, 0x0035, texts, "Get all respool record failed.",
        [&](const ListResPoolReq& request, alist* rows) {
            if (!db_list_all_respool_record(ua->jcr, ua->db, rows, request.userid(), false)) return false;
            LOGMSG(AL_TRACE, "List respool Size=%d by UserId=%d.", rows->size(), request.userid());
            return true;
        },
        &ListResPoolResp::add_respool);
}

int process_add_respool_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the add respool message failed.",
        .request = "AddResPoolReq",
        .reply = "AddResPoolResp",
        .step = "process package add respool req.",
        .done = "add db_create_respool_record success.",
    };
    static constexpr RowChange change = {.failed = "db_create_respool_record failed.",
                                         .error = 100,
                                         .reload_failed = "add respool failed.",
                                         .reserved = "invalid res name \"default\".",
                                         .kind = "pool"};
    return change_row<AddResPoolReq, AddResPoolResp, RESPOOL_DBR>(ua, 0x0036, texts, change, &AddResPoolReq::respool,
                                                                  db_create_respool_record);
}

int process_mod_respool_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the mod respool message failed.",
        .request = "ModResPoolReq",
        .reply = "ModResPoolResp",
        .step = "process package mod respool req.",
        .done = "mod respool success.",
    };
    static constexpr RowChange change = {.failed = "db_update_respool_record failed.",
                                         .error = MGMT_UPDATE_FAILED,
                                         .reload_failed = "mod respool failed.",
                                         .reserved = nullptr,
                                         .kind = "pool"};
    return answer_request<ModResPoolReq, ModResPoolResp>(
        ua, 0x0037, texts, [&](const ModResPoolReq& request, ModResPoolResp&) {
            RESPOOL_DBR pool;
            fields_of<ResPool, RESPOOL_DBR>().to_record(request.respool(), &pool);
            POOL_DBR before;
            bstrncpy(before.Name, pool.Name);
            const bool recycle_anew = db_get_pool_record(ua->jcr, ua->db, &before) && !before.Recycle;
            if (!db_update_respool_record(ua->jcr, ua->db, &pool)) return failure(change.failed, change.error);
            if (!put_in_force(change, std::vector<std::string>{pool.Name}))
                return failure(change.reload_failed, MGMT_FAILED);
            // A pool without volumes is told as a failure, though its next volume will follow it.
            if (!db_update_respool_volumes(ua->jcr, ua->db, &pool, recycle_anew))
                return failure(change.failed, change.error);
            return static_cast<int>(MGMT_OK);
        });
}

int process_del_respool_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the del respool message failed.",
        .request = "DelResPoolReq",
        .reply = "DelResPoolResp",
        .step = "process package del respool req.",
        .done = "del respool success.",
    };
    static constexpr RowChange change = {.failed = "db_delete_respool_record failed.",
                                         .error = MGMT_DELETE_FAILED,
                                         .reload_failed = "del respool failed.",
                                         .kind = "pool"};
    return delete_rows<DelResPoolReq, DelResPoolResp, RESPOOL_DBR>(
        ua, 0x0038, texts, change, &DelResPoolReq::respoolname, db_delete_respool_record);
}
