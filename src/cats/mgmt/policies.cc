// The tables BackupPolicy and CopyPolicy.
#include "cats/mgmt/policies.h"

#include <cstring>

#include "cats/helpers.h"
#include "cats/mgmt/table.h"
#include "lib/messages/report.h"

namespace {

// Maps the rows of two catalog tables to records and offers create, update, delete and list on
// them. Each table is described once, by its columns and its log texts, and the shared row
// functions build their statements from that. Create also looks for the name in the other table,
// which keeps names unique over both. The schedule lookup and the next run time go past the
// descriptions and write their own SQL. In both column tables the int32_t key has to stay first,
// since the row functions take the first column for it.
constexpr Column backup_columns[] = {
    COLUMN(BACKUPPOLICY_DBR, BackupPolicyId, LISTED),
    COLUMN(BACKUPPOLICY_DBR, UserId),
    COLUMN(BACKUPPOLICY_DBR, Name, INSERTED | LISTED),
    COLUMN(BACKUPPOLICY_DBR, Enabled),
    COLUMN(BACKUPPOLICY_DBR, Type, ALWAYS | LETTER),
    COLUMN(BACKUPPOLICY_DBR, AgentType, ALWAYS | LETTER),
    COLUMN(BACKUPPOLICY_DBR, Level, ALWAYS | LETTER),
    COLUMN(BACKUPPOLICY_DBR, Accurate),
    COLUMN(BACKUPPOLICY_DBR, Estimate, INSERTED | LISTED),
    COLUMN(BACKUPPOLICY_DBR, ClientId),
    COLUMN(BACKUPPOLICY_DBR, Client),
    COLUMN(BACKUPPOLICY_DBR, Include),
    COLUMN(BACKUPPOLICY_DBR, Exclude),
    COLUMN(BACKUPPOLICY_DBR, Base),
    COLUMN(BACKUPPOLICY_DBR, PoolId),
    COLUMN(BACKUPPOLICY_DBR, Pool),
    COLUMN(BACKUPPOLICY_DBR, FullBackupPool),
    COLUMN(BACKUPPOLICY_DBR, DiffBackupPool),
    COLUMN(BACKUPPOLICY_DBR, IncBackupPool),
    COLUMN(BACKUPPOLICY_DBR, RunMod),
    COLUMN(BACKUPPOLICY_DBR, Schedule),
    COLUMN(BACKUPPOLICY_DBR, ShowSchedule),
    COLUMN(BACKUPPOLICY_DBR, StorageUnitId),
    COLUMN(BACKUPPOLICY_DBR, StorageUnit),
    COLUMN(BACKUPPOLICY_DBR, MaxRunTime),
    COLUMN(BACKUPPOLICY_DBR, Priority),
    COLUMN(BACKUPPOLICY_DBR, RescheduleTimes),
    COLUMN(BACKUPPOLICY_DBR, RescheduleInterval),
    COLUMN(BACKUPPOLICY_DBR, Compression),
    COLUMN(BACKUPPOLICY_DBR, Signature),
    COLUMN(BACKUPPOLICY_DBR, VSS),
    COLUMN(BACKUPPOLICY_DBR, Onefs),
    COLUMN(BACKUPPOLICY_DBR, Hardlinks),
    COLUMN(BACKUPPOLICY_DBR, Sparse),
    COLUMN(BACKUPPOLICY_DBR, RunBeforeScript),
    COLUMN(BACKUPPOLICY_DBR, RunAfterScript),
    COLUMN(BACKUPPOLICY_DBR, CreateTime, INSERTED | LISTED),
    COLUMN(BACKUPPOLICY_DBR, BackupOption, INSERTED | LISTED | SECRET),
    COLUMN(BACKUPPOLICY_DBR, ExternValue, EXTRA), // older catalogs lack it
    COLUMN(BACKUPPOLICY_DBR, Wild, LISTED),
    COLUMN(BACKUPPOLICY_DBR, Regex, LISTED),
};
// The texts with %s are formats that receive the statement. Those without are used as formats as
// well, so a percent sign in them would ask for an argument that nobody passes. `record_size` has
// to belong to the struct that the columns name, because the list allocates that much for each
// row.
constexpr ManagementTable backups = {
    .name = "BackupPolicy",
    .columns = backup_columns,
    .record_size = sizeof(BACKUPPOLICY_DBR),
    .creating = "create backuppolicy.",
    .looking = "select backuppolicy:%s.",
    .inserting = "Create BackupPolicy: %s.",
    .created = "Create BackupPolicy:done.",
    .updating = "update BackupPolicy record.",
    .listing = "list all BackupPolicy record: %s.",
    .none = "No BackupPolicy records.",
};

// The key is LISTED alone: neither insert nor update writes it, the database hands it out and
// create_row stores it in the record.
constexpr Column copy_columns[] = {
    COLUMN(COPYPOLICY_DBR, CopyPolicyId, LISTED),
    COLUMN(COPYPOLICY_DBR, UserId),
    COLUMN(COPYPOLICY_DBR, Name, INSERTED | LISTED),
    COLUMN(COPYPOLICY_DBR, Enabled),
    COLUMN(COPYPOLICY_DBR, Type, ALWAYS | LETTER),
    COLUMN(COPYPOLICY_DBR, SelectionType),
    COLUMN(COPYPOLICY_DBR, SelectionPattern),
    COLUMN(COPYPOLICY_DBR, PoolId),
    COLUMN(COPYPOLICY_DBR, Pool),
    COLUMN(COPYPOLICY_DBR, NextPoolId),
    COLUMN(COPYPOLICY_DBR, NextPool),
    COLUMN(COPYPOLICY_DBR, RunMod),
    COLUMN(COPYPOLICY_DBR, Schedule),
    COLUMN(COPYPOLICY_DBR, StorageUnitId),
    COLUMN(COPYPOLICY_DBR, StorageUnit),
    COLUMN(COPYPOLICY_DBR, MaxRunTime),
    COLUMN(COPYPOLICY_DBR, Priority),
    COLUMN(COPYPOLICY_DBR, RescheduleTimes),
    COLUMN(COPYPOLICY_DBR, RescheduleInterval),
    COLUMN(COPYPOLICY_DBR, CreateTime),
    COLUMN(COPYPOLICY_DBR, ExternOption, ALWAYS | SECRET),
};
// `label` opens the message when create_row finds the name in use: "copypolicy record weekly
// already exists".
constexpr ManagementTable copies = {
    .name = "CopyPolicy",
    .columns = copy_columns,
    .record_size = sizeof(COPYPOLICY_DBR),
    .creating = "create copypolicy.",
    .looking = "select copypolicy:%s.",
    .inserting = "Create copypolicy: %s.",
    .created = "Create CopyPolicy:done.",
    .updating = "update CopyPolicy record.",
    .listing = "list all CopyPolicy record: %s.",
    .none = "No CopyPolicy records.",
    .label = "copypolicy",
};

} // namespace

// The arrays have static storage, so the span stays valid after the return.
template<>
std::span<const Column> columns_of<BACKUPPOLICY_DBR>() {
    return backup_columns;
}
template<>
std::span<const Column> columns_of<COPYPOLICY_DBR>() {
    return copy_columns;
}

// Goes over the addresses of the members, so that the record's own pointers become null and not
// copies of them. A new POOLMEM member has to be added here, or its buffer is lost.
void BACKUPPOLICY_DBR::free_buffers() {
    for (POOLMEM** buffer : {&Include, &Exclude, &Schedule, &ShowSchedule}) free_and_null_pool_memory(*buffer);
}
void COPYPOLICY_DBR::free_buffers() {
    free_and_null_pool_memory(Schedule);
}

// --- Backup policies

bool db_create_backuppolicy_record(JCR* jcr, B_DB* db, BACKUPPOLICY_DBR* bp) {
    // Stands before the lock and before the first check, so that a refusal frees the buffers too.
    // Locals go in reverse order: the lock is released first, then the buffers are freed.
    RecordBuffers guard{*bp};
    CatalogLock lock(db);
    // One lock spans the look into CopyPolicy and the insert, so no other user of this handle gets
    // in between. create_row checks BackupPolicy itself. It takes the lock again, which
    // CatalogLock has to allow.
    return !name_is_taken(jcr, db, copies, bp->Name, "copypolicy") && create_row(jcr, db, backups, bp);
}
bool db_update_backuppolicy_record(JCR* jcr, B_DB* db, BACKUPPOLICY_DBR* bp) {
    RecordBuffers guard{*bp};
    return update_row(jcr, db, backups, bp);
}
bool db_update_backuppolicy_state_record(JCR* jcr, B_DB* db, BACKUPPOLICY_DBR* bp) {
    // With a column named, the letters aren't checked and no other column is stored, so Name and
    // Enabled are all the record needs. There is no guard here: buffers in the record stay the
    // caller's.
    return update_row(jcr, db, backups, bp, "Enabled");
}
bool db_delete_backuppolicy_record(JCR* jcr, B_DB* db, BACKUPPOLICY_DBR* bp) {
    // Goes by Name and ignores the id in the record. Afterwards BackupPolicyId holds the number of
    // deleted rows, 0 when the policy wasn't found.
    return delete_row(jcr, db, backups, bp);
}

bool db_list_all_backuppolicy_record(JCR* jcr, B_DB* db, alist* rlist, int32_t UserId) {
    CatalogLock lock(db);
    // A SELECT that names a column the table lacks fails as a whole, so the catalog is asked
    // first.
    if (!QUERY_DB(jcr, db, "SHOW COLUMNS FROM BackupPolicy LIKE 'ExternValue'")) {
        LOGMSG(AL_ERROR, "%s.", db->errmsg);
        return false;
    }
    bool has_extern_value = sql_num_rows(db) > 0;
    // An empty text adds the EXTRA columns and nothing else to the query, while null leaves them
    // out. ExternValue then stays empty in each record, as the list starts from zeroed memory.
    return list_rows(jcr, db, backups, rlist, user_or_all(UserId), has_extern_value ? "" : nullptr);
}

bool db_find_backuppolicy_schedule_by_name(JCR* jcr, B_DB* db, BACKUPPOLICY_DBR* bp, const char* name) {
    CatalogLock lock(db);
    EscapedText escaped(jcr, db, name);
    Mmsg(db->cmd, "SELECT Schedule FROM BackupPolicy WHERE Name='%s'", escaped.c_str());
    if (!QUERY_DB(jcr, db, db->cmd)) {
        MMSG_HERE(db->errmsg, "Query error: ERR=%s\nCMD=%s\n", sql_strerror(db), db->cmd);
        return false;
    }
    ResultGuard result(db);
    SQL_ROW row = sql_fetch_row(db);
    if (!row) {
        Mmsg(db->errmsg, "No backuppolicy record found.\n");
        return false;
    }
    // The policy exists but has no schedule, as NULL or as an empty text. Unlike the two failures
    // above, this one leaves no message in db->errmsg.
    if (!row[0] || !*row[0]) {
        DMSG(100, "no schedule of backuppolicy:%s\n", name);
        return false;
    }
    DMSG(100, "Got backuppolicy: %s\n", row[0]);
    // Overwrites the pointer without a look at it, so a buffer that the record already holds has
    // to be freed before the call.
    bp->Schedule = get_pool_memory(PM_FNAME);
    pm_strcpy(bp->Schedule, row[0]);
    return true;
}

bool db_update_backuppolicy_next_runtime(JCR* jcr, B_DB* db, const char* name, int name_len, const char* next_run,
                                         int next_run_len) {
    CatalogLock lock(db);
    // Callers give the size of their buffer: what stands behind the text's end is rubbish.
    EscapedText escaped_name(jcr, db, name, static_cast<int>(strnlen(name, static_cast<size_t>(name_len))));
    // A buffer of 128 bytes that holds "daily" counts as 5 characters; one without a NUL counts in
    // full. The lengths mustn't be negative, since the cast would make them huge.
    EscapedText escaped_run(jcr, db, next_run, static_cast<int>(strnlen(next_run, static_cast<size_t>(next_run_len))));
    Mmsg(db->cmd, "UPDATE BackupPolicy SET NextRunInfo='%s' WHERE Name='%s'", escaped_run.c_str(),
         escaped_name.c_str());
    bool ok = UPDATE_DB(jcr, db, db->cmd);
    // Resets the handle's count whether the statement worked or not. The result is already kept in
    // `ok`.
    db->changes = 0;
    return ok;
}

// --- Copy policies

bool db_create_copypolicy_record(JCR* jcr, B_DB* db, COPYPOLICY_DBR* cp) {
    RecordBuffers guard{*cp};
    CatalogLock lock(db);
    // The mirror of the backup side: BackupPolicy is searched here, CopyPolicy by create_row. Both
    // have to stay, or a name could be used once in each table.
    return !name_is_taken(jcr, db, backups, cp->Name, "backuppolicy") && create_row(jcr, db, copies, cp);
}
bool db_update_copypolicy_record(JCR* jcr, B_DB* db, COPYPOLICY_DBR* cp) {
    RecordBuffers guard{*cp};
    return update_row(jcr, db, copies, cp);
}
bool db_update_copypolicy_state_record(JCR* jcr, B_DB* db, COPYPOLICY_DBR* cp) {
    // Stores one column and takes over no buffer, as for backup policies.
    return update_row(jcr, db, copies, cp, "Enabled");
}
bool db_delete_copypolicy_record(JCR* jcr, B_DB* db, COPYPOLICY_DBR* cp) {
    return delete_row(jcr, db, copies, cp);
}
bool db_list_all_copypolicy_record(JCR* jcr, B_DB* db, alist* rlist, int32_t UserId) {
    // Passes no extra text, so the list needs no look at the table's columns first.
    return list_rows(jcr, db, copies, rlist, user_or_all(UserId));
}
