// Storage servers and their storage units. Each unit becomes a resource of the configuration.
#include "cats/mgmt.h"
#include "director/mgmt/tables/rows.h"

using namespace NET_PROTO;

// Each handler describes one exchange and leaves the work to a shared template: it supplies the
// texts, the message number, the catalog function and the accessors for the request or reply. The
// list handlers fill the rows through a lambda that narrows them to the request's user id. The
// others add a RowChange, which names the error to report and the text for a failed reload. Among
// the server requests only the change of an existing server has such a text, while all three unit
// requests have one, as units are resources of the configuration.
int process_list_resstorageserver_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the list resstorageserver message failed.",
        .request = "ListResStorageServerReq",
        .reply = "ListResStorageServerResp",
        .done = "List all resstorageserver success.",
    };
    return list_rows<ListResStorageServerReq, ListResStorageServerResp, RESSTORAGESERVER_DBR>(
        ua, 0x0024, texts, "Get all resstorageserver record failed.",
        [&](const ListResStorageServerReq& request, alist* rows) {
            if (!db_list_all_resstorageserver_record(ua->jcr, ua->db, rows, request.userid())) return false;
            LOGMSG(AL_TRACE, "List resstorageserver Size=%d by UserId=%d.", rows->size(), request.userid());
            return true;
        },
        &ListResStorageServerResp::add_resstorageserver);
}

// A new server comes without units, so no resource changes with it.
int process_add_resstorageserver_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the add resstorageserver message failed.",
        .request = "AddResStorageServerReq",
        .reply = "AddResStorageServerResp",
        .step = "process package add resstorageserver req.",
        .done = "add db_create_resstorageserver_record success.",
    };
    // The values go by position: failed, error and reload_failed, in the order that the unit
    // handlers below spell out by name. A member put in between would shift them silently, and
    // those left out take their defaults.
    static constexpr RowChange change = {"db_create_resstorageserver_record failed.", MGMT_FAILED, nullptr};
    // The types are request, reply and catalog record. The catalog function must work on that same
    // record type, so the three arguments and the function have to be changed together.
    return change_row<AddResStorageServerReq, AddResStorageServerResp, RESSTORAGESERVER_DBR>(
        ua, 0x0025, texts, change, &AddResStorageServerReq::resstorageserver, db_create_resstorageserver_record);
}

int process_mod_resstorageserver_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the mod resstorageserver message failed.",
        .request = "ModResStorageServerReq",
        .reply = "ModResStorageServerResp",
        .step = "process package mod resstorageserver req.",
        .done = "mod resstorageserver success.",
    };
    // Its units have moved with it, and their jobs must find them.
    static constexpr RowChange change = {"db_update_resstorageserver_record failed.", MGMT_UPDATE_FAILED,
                                         "mod resstorageserver failed."};
    // The update takes the whole record from the request's resstorageserver field, where the
    // delete below goes by the field with the name.
    return change_row<ModResStorageServerReq, ModResStorageServerResp, RESSTORAGESERVER_DBR>(
        ua, 0x0026, texts, change, &ModResStorageServerReq::resstorageserver, db_update_resstorageserver_record);
}

int process_del_resstorageserver_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the del resstorageserver message failed.",
        .request = "DelResStorageServerReq",
        .reply = "DelResStorageServerResp",
        .step = "process package del resstorageserver req.",
        .done = "del resstorageserver success.",
    };
    // The error number tells the client which operation failed: an add gives MGMT_FAILED, a change
    // MGMT_UPDATE_FAILED and a delete MGMT_DELETE_FAILED. Keep them apart when one block serves as
    // a model for another.
    static constexpr RowChange change = {"db_delete_resstorageserver_record failed.", MGMT_DELETE_FAILED, nullptr};
    return delete_rows<DelResStorageServerReq, DelResStorageServerResp, RESSTORAGESERVER_DBR>(
        ua, 0x0027, texts, change, &DelResStorageServerReq::resstorageservername, db_delete_resstorageserver_record);
}

int process_list_resstorageunit_request(UAContext* ua) {
    // These texts have no step, unlike those of the requests that change something. Being static,
    // they outlive the call, so the template may refer to them without a copy.
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the list resstorageunit message failed.",
        .request = "ListResStorageUnitReq",
        .reply = "ListResStorageUnitResp",
        .done = "List all resstorageunit success.",
    };
    // The numbers are hexadecimal, and those of the units don't follow on from those of the
    // servers: the server requests end at 0x0027 and these begin at 0x0031.
    return list_rows<ListResStorageUnitReq, ListResStorageUnitResp, RESSTORAGEUNIT_DBR>(
        ua, 0x0031, texts, "Get all resstorageunit record failed.",
        [&](const ListResStorageUnitReq& request, alist* rows) {
            // False ends the lambda before the size is logged, so the trace line only shows a list
            // that was really filled. The rows go into the list that the template hands in.
            if (!db_list_all_resstorageunit_record(ua->jcr, ua->db, rows, request.userid())) return false;
            LOGMSG(AL_TRACE, "List resstorageunit Size=%d by UserId=%d.", rows->size(), request.userid());
            return true;
        },
        &ListResStorageUnitResp::add_resstorageunit);
}

int process_add_resstorageunit_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the add resstorageunit message failed.",
        .request = "AddResStorageUnitReq",
        .reply = "AddResStorageUnitResp",
        .step = "process package add resstorageunit req.",
        .done = "add db_create_resstorageunit_record success.",
    };
    // Only the add has a text for a reserved name, here "default". The kind is given in the three
    // unit requests and in none of the server requests.
    static constexpr RowChange change = {.failed = "db_create_resstorageunit_record failed.",
                                         .error = MGMT_FAILED,
                                         .reload_failed = "add resstorageunit failed.",
                                         .reserved = "invalid res name \"default\".",
                                         .kind = "storage unit"};
    return change_row<AddResStorageUnitReq, AddResStorageUnitResp, RESSTORAGEUNIT_DBR>(
        ua, 0x0032, texts, change, &AddResStorageUnitReq::resstorageunit, db_create_resstorageunit_record);
}

int process_mod_resstorageunit_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the mod resstorageunit message failed.",
        .request = "ModResStorageUnitReq",
        .reply = "ModResStorageUnitResp",
        .step = "process package mod resstorageunit req.",
        .done = "mod resstorageunit success.",
    };
    // The null for reserved is written out: a change has no text for refusing a name, so the
    // refusal that belongs to the add is not repeated here.
    static constexpr RowChange change = {.failed = "db_update_resstorageunit_record failed.",
                                         .error = MGMT_UPDATE_FAILED,
                                         .reload_failed = "mod resstorageunit failed.",
                                         .reserved = nullptr,
                                         .kind = "storage unit"};
    // The field and the update function both deal with one unit's full record, as in the add.
    return change_row<ModResStorageUnitReq, ModResStorageUnitResp, RESSTORAGEUNIT_DBR>(
        ua, 0x0033, texts, change, &ModResStorageUnitReq::resstorageunit, db_update_resstorageunit_record);
}

int process_del_resstorageunit_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the del resstorageunit message failed.",
        .request = "DelResStorageUnitReq",
        .reply = "DelResStorageUnitResp",
        .step = "process package del resstorageunit req.",
        .done = "del resstorageunit success.",
    };
    // Designated values must keep the order of the members. Leaving out reserved is allowed and
    // gives it its default, while kind still lands in the right place.
    static constexpr RowChange change = {.failed = "db_delete_resstorageunit_record failed.",
                                         .error = MGMT_DELETE_FAILED,
                                         .reload_failed = "del resstorageunit failed.",
                                         .kind = "storage unit"};
    // The request names what is to go, so the accessor is the one for resstorageunitname and not
    // one for a record.
    return delete_rows<DelResStorageUnitReq, DelResStorageUnitResp, RESSTORAGEUNIT_DBR>(
        ua, 0x0034, texts, change, &DelResStorageUnitReq::resstorageunitname, db_delete_resstorageunit_record);
}
