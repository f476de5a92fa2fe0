// Rows are hidden behind temporary tables: on this connection they stand in front of the catalog's tables of the same
// name, so that no listing needs to know of access lists.
#include "director/console/reports/catalog_view.h"

#include <cstring>
#include <string>
#include <vector>

namespace {

// Whose a job is.
constexpr char job_owners[] =
    "SELECT DISTINCT Job.Name,Job.ClientId,Job.FileSetId,Client.Name,FileSet.FileSet FROM Job LEFT JOIN Client ON "
    "Client.ClientId=Job.ClientId LEFT JOIN FileSet ON FileSet.FileSetId=Job.FileSetId";

// Such a row. A job that failed before it had a client or a file set is nobody else's.
bool may_see_owner(UAContext* ua, char** row) {
    auto allowed = [ua](int acl, const char* id, const char* name) {
        return !id || strcmp(id, "0") == 0 || (name && acl_access_ok(ua, acl, name));
    };
    return acl_access_ok(ua, JOB_ACL, row[0]) && allowed(CLIENT_ACL, row[1], row[3]) &&
           allowed(FILESET_ACL, row[2], row[4]);
}

} // namespace

bool may_see_job(UAContext* ua, JobId_t JobId) {
    if (!ua->console_res) return true;
    struct Answer {
        UAContext* ua;
        bool allowed = false;
    } answer{ua};
    auto take = [](void* context, int, char** row) {
        auto* answer = static_cast<Answer*>(context);
        answer->allowed = may_see_owner(answer->ua, row);
        return 0;
    };
    const std::string query = job_owners + (" WHERE JobId=" + std::to_string(JobId));
    return db_sql_query(ua->db, query.c_str(), take, &answer) && answer.allowed;
}

CatalogView::CatalogView(UAContext* ua) : ua_(ua), db_(db_clone_database_connection(ua->db, ua->jcr, true)) {
    if (db_ && db_open_database(ua->jcr, db_) && (!ua->console_res || hide_rows())) return;
    ua->error_msg("Could not open catalog database \"%s\".\n", ua->catalog->dbname);
    if (!db_) return;
    ua->error_msg("%s", db_strerror(db_));
    db_close_database(ua->jcr, db_);
    db_ = nullptr;
}

CatalogView::~CatalogView() {
    if (db_) db_close_database(ua_->jcr, db_);
}

bool CatalogView::hide_rows() {
    // The copies must not lock the rows that jobs change meanwhile.
    return db_sql_query(db_, "SET SESSION TRANSACTION ISOLATION LEVEL READ COMMITTED") && hide_jobs() &&
           hide_names("Client", "ClientId", CLIENT_ACL) && hide_names("Pool", "PoolId", POOL_ACL) &&
           db_sql_query(db_, "CREATE TEMPORARY TABLE Media (PRIMARY KEY (MediaId)) AS SELECT Media.* FROM Media JOIN "
                             "Pool USING (PoolId)");
}

// Of all tables this is the largest, and mostly a job is named.
bool CatalogView::hide_stretches() {
    return !ua_->console_res ||
           db_sql_query(db_, "CREATE TEMPORARY TABLE IF NOT EXISTS JobMedia (KEY (MediaId)) AS SELECT JobMedia.* FROM "
                             "JobMedia JOIN Job USING (JobId)");
}

bool CatalogView::hide_jobs() {
    struct Allowed {
        UAContext* ua;
        B_DB* db;
        std::string owners = "('',0,0)";
    } allowed{ua_, db_};
    auto collect = [](void* context, int, char** row) {
        auto* allowed = static_cast<Allowed*>(context);
        if (!may_see_owner(allowed->ua, row)) return 0;
        CatalogLock lock(allowed->db);
        EscapedText name(allowed->ua->jcr, allowed->db, row[0]);
        allowed->owners += std::string(",('") + name.c_str() + "'," + row[1] + "," + row[2] + ")";
        return 0;
    };
    if (!db_sql_query(db_, job_owners, collect, &allowed)) return false;
    const std::string copy = "CREATE TEMPORARY TABLE Job (PRIMARY KEY (JobId)) AS SELECT * FROM Job WHERE "
                             "(Name,ClientId,FileSetId) IN (" +
                             allowed.owners + ")";
    return db_sql_query(db_, copy.c_str());
}

// The names are compared by the one rule that there is for access lists.
bool CatalogView::hide_names(const char* table, const char* id, int acl) {
    std::vector<std::string> names;
    std::string query = std::string("SELECT DISTINCT Name FROM ") + table;
    auto collect = [](void* context, int, char** row) {
        static_cast<std::vector<std::string>*>(context)->push_back(row[0] ? row[0] : "");
        return 0;
    };
    if (!db_sql_query(db_, query.c_str(), collect, &names)) return false;
    std::string allowed = "''";
    for (const std::string& name : names) {
        if (!acl_access_ok(ua_, acl, name.c_str())) continue;
        CatalogLock lock(db_);
        allowed += ",'" + std::string(EscapedText(ua_->jcr, db_, name.c_str()).c_str()) + "'";
    }
    std::string copy = std::string("CREATE TEMPORARY TABLE ") + table + " (PRIMARY KEY (" + id +
                       ")) AS SELECT * FROM " + table + " WHERE Name IN (" + allowed + ")";
    return db_sql_query(db_, copy.c_str());
}

bool CatalogView::shows_job(JobId_t JobId) const {
    if (!ua_->console_res) return true;
    JOB_DBR jr;
    jr.JobId = JobId;
    return db_get_job_record(ua_->jcr, db_, &jr);
}
