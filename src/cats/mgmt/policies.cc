// Backup policies: the schedule of a job, and when it runs next.
#include "cats/mgmt/policies.h"

#include <cstring>

#include "cats/helpers.h"
#include "lib/messages/report.h"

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
    if (!row[0] || !*row[0]) {
        DMSG(100, "no schedule of backuppolicy:%s\n", name);
        return false;
    }
    DMSG(100, "Got backuppolicy: %s\n", row[0]);
    bp->Schedule = get_pool_memory(PM_FNAME);
    pm_strcpy(bp->Schedule, row[0]);
    return true;
}

bool db_update_backuppolicy_next_runtime(JCR* jcr, B_DB* db, const char* name, int name_len, const char* next_run,
                                         int next_run_len) {
    CatalogLock lock(db);
    // Callers give the size of their buffer: what stands behind the text's end is rubbish.
    EscapedText escaped_name(jcr, db, name, static_cast<int>(strnlen(name, static_cast<size_t>(name_len))));
    EscapedText escaped_run(jcr, db, next_run, static_cast<int>(strnlen(next_run, static_cast<size_t>(next_run_len))));
    Mmsg(db->cmd, "UPDATE BackupPolicy SET NextRunInfo='%s' WHERE Name='%s'", escaped_run.c_str(),
         escaped_name.c_str());
    bool ok = UPDATE_DB(jcr, db, db->cmd);
    db->changes = 0;
    return ok;
}
