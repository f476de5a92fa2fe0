// The tables ResStorageServer and ResStorageUnit.
#include "cats/mgmt/storage.h"

#include "cats/helpers.h"
#include "cats/mgmt/table.h"
#include "cats/rows.h"
#include "lib/messages/report.h"

namespace {

// Keeps storage servers and their units in two catalog tables, mostly through the shared row
// functions and the descriptions here. A unit repeats the address and port of its server, so an
// update of a server writes them to its units as well. That link is the server's name in
// StorageServer, not the id. The lookup of a server by name is the one read of a single row, and
// it fills just two members of the record.
constexpr Column server_columns[] = {
    COLUMN(RESSTORAGESERVER_DBR, StorageServerId, LISTED),
    COLUMN(RESSTORAGESERVER_DBR, UserId),
    COLUMN(RESSTORAGESERVER_DBR, Name, INSERTED | LISTED),
    COLUMN(RESSTORAGESERVER_DBR, Address),
    COLUMN(RESSTORAGESERVER_DBR, SDPort),
    COLUMN(RESSTORAGESERVER_DBR, HostName),
    COLUMN(RESSTORAGESERVER_DBR, UseHostName),
    COLUMN(RESSTORAGESERVER_DBR, SystemInfo),
    COLUMN(RESSTORAGESERVER_DBR, Online),
};
constexpr ManagementTable servers = {
    .name = "ResStorageServer",
    .columns = server_columns,
    .record_size = sizeof(RESSTORAGESERVER_DBR),
    .creating = "Create resstorageserver.",
    .looking = "select resstorageserver:%s.",
    .inserting = "Create ResStorageServer:%s.",
    .created = "Create ResStorageServer done.",
    .updating = "update ResStorageServer record.",
    .listing = "list all ResStorageServer record: %s.",
    .none = "No resstorageserver records.",
};

// Password is marked SECRET, which makes it a secret of the handle while a statement with it is
// built, run and logged. Without the mark the statement would be logged with the password in it.
constexpr Column unit_columns[] = {
    COLUMN(RESSTORAGEUNIT_DBR, StorageUnitId, LISTED),
    COLUMN(RESSTORAGEUNIT_DBR, UserId),
    COLUMN(RESSTORAGEUNIT_DBR, Name, INSERTED | LISTED),
    COLUMN(RESSTORAGEUNIT_DBR, Address),
    COLUMN(RESSTORAGEUNIT_DBR, SDPort),
    COLUMN(RESSTORAGEUNIT_DBR, Password, ALWAYS | SECRET),
    COLUMN(RESSTORAGEUNIT_DBR, Device),
    COLUMN(RESSTORAGEUNIT_DBR, DevPath),
    COLUMN(RESSTORAGEUNIT_DBR, MediaType),
    COLUMN(RESSTORAGEUNIT_DBR, Autochanger),
    COLUMN(RESSTORAGEUNIT_DBR, MaximumConcurrentJobs),
    COLUMN(RESSTORAGEUNIT_DBR, AllowCompression),
    COLUMN(RESSTORAGEUNIT_DBR, HeartbeatInterval),
    COLUMN(RESSTORAGEUNIT_DBR, Type),
    COLUMN(RESSTORAGEUNIT_DBR, StorageServerId),
    COLUMN(RESSTORAGEUNIT_DBR, StorageServer),
    COLUMN(RESSTORAGEUNIT_DBR, Description),
};
// `create_failed` is the first word of the message after a failed insert: "Create ResStorageUnit
// record ... failed:ERR=...".
constexpr ManagementTable units = {
    .name = "ResStorageUnit",
    .columns = unit_columns,
    .record_size = sizeof(RESSTORAGEUNIT_DBR),
    .creating = "create resstorageunit.",
    .looking = "select resstorageunit:%s.",
    .inserting = "Create ResStorageUnit:%s.",
    .created = "Create ResStorageUnit:done.",
    .updating = "update ResStorageUnit record.",
    .listing = "list all ResStorageUnit record: %s.",
    .none = "No resstorageunit records.",
    .create_failed = "Create",
};

} // namespace

template<>
std::span<const Column> columns_of<RESSTORAGESERVER_DBR>() {
    return server_columns;
}
template<>
std::span<const Column> columns_of<RESSTORAGEUNIT_DBR>() {
    return unit_columns;
}

bool db_create_resstorageserver_record(JCR* jcr, B_DB* db, RESSTORAGESERVER_DBR* sr) {
    return create_row(jcr, db, servers, sr);
}
// Goes by Name, as the other deletes do, and leaves the number of deleted rows in StorageServerId.
bool db_delete_resstorageserver_record(JCR* jcr, B_DB* db, RESSTORAGESERVER_DBR* sr) {
    return delete_row(jcr, db, servers, sr);
}
bool db_list_all_resstorageserver_record(JCR* jcr, B_DB* db, alist* rlist, int32_t UserId) {
    // Hands the id on as it is, without user_or_all, so there is a condition on UserId in every
    // case: 0 asks for UserId=0 and not for all servers.
    return list_rows(jcr, db, servers, rlist, UserId);
}

bool db_update_resstorageserver_record(JCR* jcr, B_DB* db, RESSTORAGESERVER_DBR* sr) {
    // Held over both statements, so that no other user of the handle sees the server changed and
    // its units not yet.
    CatalogLock lock(db);
    // After a refusal or an error the units stay as they are. The reverse doesn't hold: a failure
    // below doesn't take back the change of the server.
    if (!update_row(jcr, db, servers, sr)) return false;
    EscapedText address(jcr, db, sr->Address), port(jcr, db, sr->SDPort), name(jcr, db, sr->Name);
    // Finds the units by the server's name. The owner goes along with address and port, so units
    // always end up with the user of their server here.
    Mmsg(db->cmd, "UPDATE ResStorageUnit Set UserId=%d,Address='%s',SDPort='%s' WHERE StorageServer='%s'", sr->UserId,
         address.c_str(), port.c_str(), name.c_str());
    LOGMSG(AL_DEBUG, "Update ResStorageUnit:%s.", db->cmd);
    return UPDATE_DB(jcr, db, db->cmd);
}

bool db_get_resstorageserver_record(JCR* jcr, B_DB* db, int32_t /*StorageServerId*/, RESSTORAGESERVER_DBR* sr) {
    CatalogLock lock(db);
    EscapedText name(jcr, db, sr->Name);
    Mmsg(db->cmd, "SELECT UseHostName,HostName from ResStorageServer where Name ='%s';", name.c_str());
    LOGMSG(AL_DEBUG, "db_get_resstorageserver_record: %s.", db->cmd);
    if (!QUERY_DB(jcr, db, db->cmd)) return false;
    ResultGuard result(db);
    SQL_ROW row = sql_fetch_row(db);
    // Demands exactly one row. In the other cases the record keeps what it had, so the caller has
    // to look at the result before using the two members.
    if (sql_num_rows(db) != 1 || !row) return false;
    // Fills its arguments in the order of the SELECT above; a change to one needs the same change
    // to the other.
    read_row(row, sr->UseHostName, sr->HostName);
    LOGMSG(AL_DEBUG, "db_get_resstorageserver_record: UseHostName %d HostName %s.", sr->UseHostName, sr->HostName);
    return true;
}

bool db_create_resstorageunit_record(JCR* jcr, B_DB* db, RESSTORAGEUNIT_DBR* ur) {
    return create_row(jcr, db, units, ur);
}
bool db_update_resstorageunit_record(JCR* jcr, B_DB* db, RESSTORAGEUNIT_DBR* ur) {
    // Touches the unit alone. Address and port set here last until the next update of its server
    // writes its own over them.
    return update_row(jcr, db, units, ur);
}
bool db_delete_resstorageunit_record(JCR* jcr, B_DB* db, RESSTORAGEUNIT_DBR* ur) {
    return delete_row(jcr, db, units, ur);
}
bool db_list_all_resstorageunit_record(JCR* jcr, B_DB* db, alist* rlist, int32_t UserId) {
    // Unlike the list of servers, 0 or less means no condition on the user.
    return list_rows(jcr, db, units, rlist, user_or_all(UserId));
}
