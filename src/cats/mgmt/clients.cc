// The tables ResClient and ResClientGroup.
#include "cats/mgmt/clients.h"

#include "cats/mgmt/table.h"

namespace {

// The same array serves the operations, through `groups`, and columns_of, so a change here reaches
// both.
constexpr Column group_columns[] = {
    COLUMN(RESCLIENTGROUP_DBR, ClientGroupId, LISTED),
    COLUMN(RESCLIENTGROUP_DBR, UserId),
    COLUMN(RESCLIENTGROUP_DBR, Name, INSERTED | LISTED),
    COLUMN(RESCLIENTGROUP_DBR, Description),
};
// The record size and the columns must belong to the same record type, because the functions below
// hand over a record with nothing but this description. The texts `looking`, `inserting` and
// `listing` carry one %s each in both tables, the others none; keep that when rewording them.
constexpr ManagementTable groups = {
    .name = "ResClientGroup",
    .columns = group_columns,
    .record_size = sizeof(RESCLIENTGROUP_DBR),
    .creating = "create resclientgroup.",
    .looking = "select resclientgroup:%s.",
    .inserting = "Create ResClientGroup:%s\n",
    .created = "Create ResClientGroup:done.",
    .updating = "update ResClientGroup record.",
    .listing = "list all resclient group record: %s.",
    .none = "No resclient group records.",
};

// Password alone is marked SECRET: a password must not appear in a text that shows a statement.
constexpr Column client_columns[] = {
    COLUMN(RESCLIENT_DBR, ClientId, LISTED),
    COLUMN(RESCLIENT_DBR, UserId),
    COLUMN(RESCLIENT_DBR, Name, INSERTED | LISTED),
    COLUMN(RESCLIENT_DBR, Address),
    COLUMN(RESCLIENT_DBR, FDPort),
    COLUMN(RESCLIENT_DBR, Catalog),
    COLUMN(RESCLIENT_DBR, Password, ALWAYS | SECRET),
    COLUMN(RESCLIENT_DBR, FileRetention),
    COLUMN(RESCLIENT_DBR, JobRetention),
    COLUMN(RESCLIENT_DBR, AutoPrune),
    COLUMN(RESCLIENT_DBR, MaximumConcurrentJobs),
    COLUMN(RESCLIENT_DBR, MaximumBandwidthPerJob),
    COLUMN(RESCLIENT_DBR, Priority),
    COLUMN(RESCLIENT_DBR, ClientGroupId),
    COLUMN(RESCLIENT_DBR, ClientGroupName),
    COLUMN(RESCLIENT_DBR, HostName),
    COLUMN(RESCLIENT_DBR, UseHostName),
    COLUMN(RESCLIENT_DBR, SystemInfo),
    COLUMN(RESCLIENT_DBR, Online),
};
constexpr ManagementTable clients = {
    .name = "ResClient",
    .columns = client_columns,
    .record_size = sizeof(RESCLIENT_DBR),
    .creating = "Create resclient.",
    .looking = "select resclient:%s.",
    .inserting = "Create ResClient: %s.",
    .created = "CreateResClient:done.",
    .updating = "update ResClient record.",
    .listing = "list all resclient record: %s.",
    .none = "No resclient records.",
};

} // namespace

template<>
std::span<const Column> columns_of<RESCLIENTGROUP_DBR>() {
    // The span points into a constexpr array of static lifetime, so a caller may keep it.
    return group_columns;
}
template<>
std::span<const Column> columns_of<RESCLIENT_DBR>() {
    return client_columns;
}

bool db_create_resclientgroup_record(JCR* jcr, B_DB* db, RESCLIENTGROUP_DBR* gr) {
    // `groups` must go with a RESCLIENTGROUP_DBR and `clients` with a RESCLIENT_DBR; a mixed pair
    // would apply one record's columns to the other.
    return create_row(jcr, db, groups, gr);
}
bool db_update_resclientgroup_record(JCR* jcr, B_DB* db, RESCLIENTGROUP_DBR* gr) {
    return update_row(jcr, db, groups, gr);
}
bool db_delete_resclientgroup_record(JCR* jcr, B_DB* db, RESCLIENTGROUP_DBR* gr) {
    // The id is overwritten with the count of deleted rows, so the caller must not use the
    // record's ClientGroupId as a key afterwards.
    return delete_row(jcr, db, groups, gr);
}
bool db_list_all_resclient_group_record(JCR* jcr, B_DB* db, alist* rlist, int32_t UserId) {
    // UserId is passed on unchanged, so 0 is an ordinary user id here, unlike in the list of
    // clients.
    return list_rows(jcr, db, groups, rlist, UserId);
}

bool db_create_resclient_record(JCR* jcr, B_DB* db, RESCLIENT_DBR* cr) {
    return create_row(jcr, db, clients, cr);
}
bool db_update_resclient_record(JCR* jcr, B_DB* db, RESCLIENT_DBR* cr) {
    return update_row(jcr, db, clients, cr);
}
bool db_delete_resclient_record(JCR* jcr, B_DB* db, RESCLIENT_DBR* cr) {
    return delete_row(jcr, db, clients, cr);
}
bool db_list_all_resclient_record(JCR* jcr, B_DB* db, alist* rlist, int32_t UserId) {
    // user_or_all is what makes 0 or less mean everybody; without it, 0 would ask for user 0 as
    // the groups do.
    return list_rows(jcr, db, clients, rlist, user_or_all(UserId));
}
