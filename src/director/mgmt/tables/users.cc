// User groups and users: the accounts that log in on management connections.
#include "cats/mgmt.h"
#include "director/mgmt/tables/rows.h"
#include "lib/core/times.h"

using namespace NET_PROTO;

namespace {

// The operation, and what follows it for those who are logged in.
auto noted(UAContext* ua, bool (*operation)(JCR* jcr, B_DB* db, USER_DBR* user)) {
    // The lambda runs after this function has returned, so it keeps copies of the session pointer
    // and the function pointer; captured by reference they would dangle. Its signature is that of
    // the catalog function, which lets it stand wherever the templates expect one.
    return [=](JCR* jcr, B_DB* db, USER_DBR* user) {
        const bool done = operation(jcr, db, user);
        // Only a change that the catalog accepted is passed on. The result goes back as it came,
        // so the template reports a failure just as it would without this wrapper.
        if (done) note_user_change(ua, *user);
        return done;
    };
}

} // namespace

int process_list_usergroup_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the list user group message failed.",
        .request = "listusergroupreq",
        .reply = "listusergroupresp",
        .done = "List all user group success.",
    };
    return list_rows<ListUserGroupReq, ListUserGroupResp, USERGROUP_DBR>(
        ua, 0x0003, texts, "Get all user group record failed.",
        [&](const ListUserGroupReq& request, alist* rows) {
            // The request is used for nothing but this log line: the list has no filter by user,
            // unlike those of the storage servers and units.
            LOGMSG(AL_DEBUG, "Sequence=%s", request.sequence().c_str());
            // A failure returns before the size is logged, and the text given to list_rows above
            // describes it.
            if (!db_list_all_user_group_record(ua->jcr, ua->db, rows)) return false;
            LOGMSG(AL_TRACE, "UserGroup Size=%d.", rows->size());
            return true;
        },
        &ListUserGroupResp::add_usergroup);
}

int process_add_usergroup_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the add user group message failed.",
        .request = "AddUserGroupReq",
        .reply = "AddUserGroupResp",
        .step = "process package add user group req.",
        .done = "add user group success.",
    };
    // The null stands in the place of the text for a failed reload. The same holds for each change
    // of groups and users in this file.
    static constexpr RowChange change = {"db_create_usergroup_record failed.", MGMT_FAILED, nullptr};
    return change_row<AddUserGroupReq, AddUserGroupResp, USERGROUP_DBR>(
        ua, 0x0004, texts, change, &AddUserGroupReq::usergroup, db_create_usergroup_record);
}

int process_mod_usergroup_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the mod user group message failed.",
        .request = "ModUserGroupReq",
        .reply = "ModUserGroupResp",
        .step = "process package mod user group req.",
        .done = "mod user group success.",
    };
    static constexpr RowChange change = {"db_update_usergroup_record failed.", MGMT_UPDATE_FAILED, nullptr};
    // The catalog function goes in bare, without noted: a change of a group is not passed to
    // note_user_change, which takes the record of a user.
    return change_row<ModUserGroupReq, ModUserGroupResp, USERGROUP_DBR>(
        ua, 0x0005, texts, change, &ModUserGroupReq::usergroup, db_update_usergroup_record);
}

int process_del_usergroup_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the del user group message failed.",
        .request = "DelUserGroupReq",
        .reply = "DelUserGroupResp",
        .step = "process package del user group req.",
        .done = "del user group success.",
    };
    static constexpr RowChange change = {"db_delete_usergroup_record failed.", MGMT_DELETE_FAILED, nullptr};
    // Groups are deleted by name, so the accessor is usergroupname and not the usergroup record
    // that add and mod use.
    return delete_rows<DelUserGroupReq, DelUserGroupResp, USERGROUP_DBR>(
        ua, 0x0006, texts, change, &DelUserGroupReq::usergroupname, db_delete_usergroup_record);
}

int process_list_user_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the list user message failed.",
        .request = "listuserreq",
        .reply = "listuserresp",
        .done = "List all user success.",
    };
    // The lambda leaves its request unnamed because nothing in it narrows the list; every caller
    // gets what the catalog function puts in the rows.
    return list_rows<ListUserReq, ListUserResp, USER_DBR>(
        ua, 0x0007, texts, "Get all user record failed.",
        [&](const ListUserReq&, alist* rows) {
            if (!db_list_all_user_record(ua->jcr, ua->db, rows)) return false;
            LOGMSG(AL_TRACE, "User Size=%d.", rows->size());
            return true;
        },
        &ListUserResp::add_user);
}

int process_add_user_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the add user message failed.",
        .request = "AddUserReq",
        .reply = "AddUserResp",
        .step = "process package add user req.",
        .done = "add user  success.",
    };
    static constexpr RowChange change = {"db_create_user_record failed.", MGMT_FAILED, nullptr};
    // No noted here: nobody can be logged in yet as a user who is only now being made. The last
    // argument is a step that only this request adds. It writes the director's current time into
    // RDate, and sizeof gives the room only as long as RDate is an array; with a pointer it would
    // give the pointer's size.
    return change_row<AddUserReq, AddUserResp, USER_DBR>(
        ua, 0x0008, texts, change, &AddUserReq::user, db_create_user_record,
        [](USER_DBR& user) { get_current_time(user.RDate, sizeof user.RDate); });
}

int process_mod_user_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the mod user message failed.",
        .request = "ModUserReq",
        .reply = "ModUserResp",
        .step = "process package mod user req.",
        .done = "mod user success.",
    };
    static constexpr RowChange change = {"db_udate_user_record failed.", MGMT_UPDATE_FAILED, nullptr};
    // Wrapped, since the user may be logged in while the record changes. The template sees one
    // function and need not know of the second step.
    return change_row<ModUserReq, ModUserResp, USER_DBR>(ua, 0x0009, texts, change, &ModUserReq::user,
                                                         noted(ua, db_update_user_record));
}

int process_del_user_request(UAContext* ua) {
    // This is the only request here that sets unreadable; the others leave it at its default.
    // Copying the block for another request would carry the value along.
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the del user message failed.",
        .request = "DelUserReq",
        .reply = "DelUserResp",
        .step = "process package del user req.",
        .done = "del user  success.",
        .unreadable = 100,
    };
    static constexpr RowChange change = {"db_delete_user_record failed.", MGMT_DELETE_FAILED, nullptr};
    // The number is hexadecimal although the row looks decimal: 0x0009 is followed by 0x0010,
    // which is 16 and not 10. A deleted user may also be logged in, hence noted again.
    return delete_rows<DelUserReq, DelUserResp, USER_DBR>(ua, 0x0010, texts, change, &DelUserReq::username,
                                                          noted(ua, db_delete_user_record));
}
