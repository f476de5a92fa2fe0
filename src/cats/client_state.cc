#include "cats/client_state.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <set>

#include "cats/helpers.h"
#include "cats/jobs.h"
#include "cats/rows.h"
#include "lib/messages/report.h"

namespace {

constexpr char good_backup[] = "Type='B' AND JobStatus IN ('T','W')";

bool contains(const std::vector<JobId_t>& jobs, JobId_t job) {
    return std::find(jobs.begin(), jobs.end(), job) != jobs.end();
}

// A condition for the backups of the client and of any definition of the file set.
bool describe_backups(B_DB* db, DBId_t ClientId, DBId_t FileSetId, std::string* condition) {
    const std::string id = std::to_string(FileSetId);
    db_list_ctx definitions;
    definitions.add(id.c_str());
    const std::string query =
        "SELECT Other.FileSetId FROM FileSet JOIN FileSet AS Other USING (FileSet) WHERE FileSet.FileSetId=" + id +
        " AND Other.FileSetId<>" + id;
    if (!db_sql_query(db, query.c_str(), db_list_handler, &definitions)) return false;
    *condition = "ClientId=" + std::to_string(ClientId) + " AND FileSetId IN (" + definitions.list + ")";
    return true;
}

// --- The state ------------------------------------------------------------------------------------------------------

// The place of a job that has ended is told by its time stamp and, within a second of an older catalog, by its JobId: the
// clock texts of the hour that comes twice in autumn would put later jobs before earlier ones.
std::string up_to(const JOB_DBR& job) {
    POOL_MEM condition(PM_MESSAGE);
    if (job.JobId != 0 && job.EndTime != 0) {
        Mmsg(condition, " AND (JobTDate<%llu OR (JobTDate=%llu AND JobId<=%u))", job.JobTDate, job.JobTDate, job.JobId);
        return condition.c_str();
    }
    const utime_t start = job.StartTime ? job.StartTime : time(nullptr);
    const utime_t tolerance = job.JobId != 0 ? CLOCK_TOLERANCE : 0;
    Mmsg(condition, " AND (StartTime<'%s' OR JobTDate<=%lld)", DateText(start + 1).c_str(), start + tolerance);
    std::string all = condition.c_str();
    if (job.StartTime == 0 || job.JobId == 0) return all;
    Mmsg(condition, " AND (StartTime<'%s' OR JobId<=%u)", DateText(start).c_str(), job.JobId);
    return all + condition.c_str();
}

std::string time_limit(JCR* jcr, B_DB* db, const StateQuestion& question) {
    if (question.at) return up_to(*question.at);
    if (!question.before) return "";
    return std::string(" AND StartTime<'") + EscapedText(jcr, db, question.before).c_str() + "'";
}

// A condition for the jobs that can be read. What lies on no volume is in a bucket, or a list of files that are gone.
std::string readability(JCR* jcr, B_DB* db, const StateQuestion& question) {
    std::string condition = "1";
    if (question.readable || question.PoolId != 0) {
        const std::string pool = std::to_string(question.PoolId);
        condition = "(EXISTS (SELECT 1 FROM JobMedia JOIN Media USING (MediaId) WHERE JobMedia.JobId=Job.JobId AND "
                    "Media.Enabled=1" +
                    (question.PoolId != 0 ? " AND Media.PoolId=" + pool : "") +
                    ") OR (NOT EXISTS (SELECT 1 FROM JobMedia WHERE JobMedia.JobId=Job.JobId)" +
                    (question.PoolId != 0 ? " AND (Job.PoolId=" + pool + " OR Level<>'F')" : "") + "))";
    }
    if (!question.Jobs) return condition;
    condition += " AND Name IN (''";
    for (const std::string& name : *question.Jobs) {
        condition += std::string(",'") + EscapedText(jcr, db, name.c_str()).c_str() + "'";
    }
    return condition + ")";
}

constexpr char stands_for_another[] = "Comment LIKE '%Stands for \"%'"; // db_update_successor_end_record

struct Backup {
    JobId_t JobId = 0;
    uint64 JobTDate = 0;
    char StartTime[MAX_TIME_LENGTH] = {};
    int Level = 0;
    bool has_errors = false, is_broken = false, stands_for_others = false, is_readable = false;
    bool is_spare = false;
};
using Backups = std::vector<Backup>; // the oldest first

int take_backup(void* context, int, char** row) {
    Backup job;
    read_row(row, job.JobId, job.JobTDate, job.StartTime, Letter{job.Level, ' '}, job.has_errors, job.is_broken,
             job.stands_for_others, job.is_readable);
    static_cast<Backups*>(context)->push_back(job);
    return 0;
}

// What the state needs of the backups behind its Full.
void choose_behind_full(const Backup* first, const Backup* end, bool is_spare, Backups& chosen) {
    const Backup* differential = nullptr;
    for (const Backup* job = first; job != end; job++) {
        if (job->Level == L_DIFFERENTIAL) differential = job;
    }
    if (differential) {
        if (differential->has_errors) choose_behind_full(first, differential, true, chosen);
        chosen.push_back(*differential);
        chosen.back().is_spare = is_spare;
        first = differential + 1;
    }
    for (; first != end; first++) {
        if (first->Level != L_INCREMENTAL) continue;
        chosen.push_back(*first);
        chosen.back().is_spare = is_spare;
    }
}

Backups choose(const Backups& all) {
    Backups chosen;
    const auto full = std::find_if(all.rbegin(), all.rend(), [](const Backup& job) { return job.Level == L_FULL; });
    if (full == all.rend()) return chosen;
    chosen.push_back(*full);
    choose_behind_full(&*full + 1, all.data() + all.size(), false, chosen);
    return chosen;
}

// The newest Full that passes the condition, and all backups behind it. What a virtual full was made of is in it.
bool read_since_full(B_DB* db, const std::string& backups, const std::string& readable, const std::string& condition,
                     Backups* all) {
    const std::string columns = std::string("SELECT JobId,JobTDate,StartTime,Level,JobErrors>0,JobMissingFiles>0,") +
                                stands_for_another + "," + readable + " FROM Job WHERE " + backups;
    Backups full;
    if (!db_sql_query(
            db, (columns + " AND Level='F' AND " + condition + " ORDER BY JobTDate DESC,JobId DESC LIMIT 1").c_str(),
            take_backup, &full)) {
        return false;
    }
    if (full.empty()) return true;
    const std::string id = std::to_string(full[0].JobId), date = std::to_string(full[0].JobTDate);
    if (!db_sql_query(db,
                      (columns + " AND JobTDate>=" + date + " AND (JobTDate>" + date + " OR JobId>=" + id +
                       ") ORDER BY JobTDate,JobId")
                          .c_str(),
                      take_backup, all)) {
        return false;
    }
    std::erase_if(*all, [&full = full[0]](const Backup& job) {
        return full.stands_for_others && job.JobId != full.JobId && job.JobTDate == full.JobTDate &&
               strcmp(job.StartTime, full.StartTime) == 0;
    });
    return true;
}

} // namespace

bool db_get_client_state(JCR* jcr, B_DB* db, const StateQuestion& question, ClientState* state) {
    CatalogLock lock(db);
    *state = ClientState();
    std::string backups;
    if (!describe_backups(db, question.ClientId, question.FileSetId, &backups)) return false;
    backups += std::string(" AND ") + good_backup + " AND Level IN ('F','D','I') AND " + HOLDS_STATE +
               time_limit(jcr, db, question);
    const std::string readable = readability(jcr, db, question);
    Backups all;
    if (!read_since_full(db, backups, readable, readable, &all)) return false;
    if (all.empty() && readable != "1" && !read_since_full(db, backups, readable, "1", &all)) return false;

    const Backups whole = choose(all);
    std::erase_if(all, [](const Backup& job) { return !job.is_readable; });
    for (const Backup& job : choose(all)) {
        state->jobs.push_back(job.JobId);
        if (job.is_spare) {
            state->spare.push_back(job.JobId);
        } else if (job.is_broken && state->broken == 0) {
            state->broken = job.JobId;
        }
    }
    for (const Backup& job : whole) {
        if (!job.is_readable) state->left_out.push_back(job.JobId);
    }
    DMSG(1, "client state=%s\n", list_of(state->jobs).c_str());
    return true;
}

bool db_get_foundation(JCR* jcr, B_DB* db, const JOB_DBR& job, Foundation* foundation) {
    CatalogLock lock(db);
    *foundation = Foundation();
    const StateQuestion question = {.ClientId = job.ClientId, .FileSetId = job.FileSetId, .at = &job};
    ClientState state;
    if (!db_get_client_state(jcr, db, question, &state)) return false;
    foundation->jobs = state.jobs;
    if (state.jobs.empty()) return true;
    if (job.JobLevel != L_DIFFERENTIAL) {
        std::erase_if(foundation->jobs, [&](JobId_t id) { return contains(state.spare, id); });
        foundation->passed = state.spare;
        return true;
    }
    // What was saved and is gone again may come back with a virtual full of the time between.
    foundation->jobs.resize(1);
    Backups all;
    std::string backups;
    if (!describe_backups(db, job.ClientId, job.FileSetId, &backups)) return false;
    backups += std::string(" AND ") + good_backup + " AND Level IN ('F','D','I') AND " + HOLDS_STATE + up_to(job);
    if (!read_since_full(db, backups, "1", "1", &all)) return false;
    for (const Backup& other : all) {
        if (other.JobId != state.jobs[0]) foundation->passed.push_back(other.JobId);
    }
    return true;
}

std::string list_of(const std::vector<JobId_t>& jobs) {
    std::string list;
    for (JobId_t job : jobs) list += (list.empty() ? "" : ",") + std::to_string(job);
    return list;
}

// --- What isn't known -----------------------------------------------------------------------------------------------

namespace {

int take_job(void* context, int, char** row) {
    JobId_t job = 0;
    read_row(row, job);
    static_cast<std::vector<JobId_t>*>(context)->push_back(job);
    return 0;
}

} // namespace

bool db_find_unlisted(B_DB* db, const std::vector<JobId_t>& jobs, std::vector<JobId_t>* unlisted,
                      bool counts_gone_bases) {
    unlisted->clear();
    if (jobs.empty()) return true;
    const std::string these = "JobId IN (" + list_of(jobs) + ")";
    const std::string query =
        "SELECT JobId FROM Job WHERE " + these +
        " AND PurgedFiles=0 AND (JobFiles=0 OR EXISTS (SELECT 1 FROM File WHERE File.JobId=Job.JobId) OR EXISTS "
        "(SELECT 1 "
        "FROM BaseFiles WHERE BaseFiles.JobId=Job.JobId)) AND JobId NOT IN (SELECT Used.JobId FROM (SELECT DISTINCT "
        "JobId,BaseJobId FROM BaseFiles WHERE " +
        these + ") AS Used LEFT JOIN Job AS Base ON (Base.JobId=Used.BaseJobId) WHERE Base.PurgedFiles=1" +
        (counts_gone_bases ? " OR Base.JobId IS NULL)" : ")");
    std::vector<JobId_t> listed;
    if (!db_sql_query(db, query.c_str(), take_job, &listed)) return false;
    std::copy_if(jobs.begin(), jobs.end(), std::back_inserter(*unlisted),
                 [&](JobId_t job) { return !contains(listed, job); });
    return true;
}

bool db_find_unlisted_behind(JCR* jcr, B_DB* db, JobId_t known, const char* before, std::vector<JobId_t>* unlisted) {
    CatalogLock lock(db);
    unlisted->clear();
    JOB_DBR job;
    job.JobId = known;
    StateQuestion question;
    question.before = before;
    std::string backups;
    if (!db_get_job_record(jcr, db, &job) || !describe_backups(db, job.ClientId, job.FileSetId, &backups)) return false;
    const std::string id = std::to_string(known), date = std::to_string(job.JobTDate);
    const std::string query =
        "SELECT JobId FROM Job WHERE ((" + backups + ") OR (ClientId=" + std::to_string(job.ClientId) +
        " AND HasBase=1 AND EXISTS (SELECT 1 FROM BaseFiles WHERE BaseFiles.JobId=Job.JobId AND BaseFiles.BaseJobId=" +
        id + "))) AND " + good_backup + " AND Level IN ('F','D','I') AND JobFiles>0 AND JobTDate>=" + date +
        " AND (JobTDate>" + date + " OR JobId>" + id + ")" + time_limit(jcr, db, question) + " ORDER BY JobTDate,JobId";
    std::vector<JobId_t> later;
    if (!db_sql_query(db, query.c_str(), take_job, &later) || !db_find_unlisted(db, later, unlisted, true))
        return false;
    if (unlisted->empty()) return true;
    // What the newest state has of it is newer than all that isn't in that state.
    question.ClientId = job.ClientId;
    question.FileSetId = job.FileSetId;
    ClientState state;
    if (!db_get_client_state(jcr, db, question, &state)) return false;
    if (contains(state.jobs, known))
        std::erase_if(*unlisted, [&](JobId_t other) { return !contains(state.jobs, other); });
    return true;
}

// --- What a removal breaks ------------------------------------------------------------------------------------------

namespace {

// Backups of one client and file set, of which some are about to go.
struct Losers {
    DBId_t ClientId, FileSetId;
    uint64 first, last; // JobTDate
    char Client[MAX_NAME_LENGTH], FileSet[MAX_NAME_LENGTH];
};

int take_losers(void* context, int, char** row) {
    Losers losers;
    read_row(row, losers.ClientId, losers.FileSetId, losers.first, losers.last, losers.Client, losers.FileSet);
    static_cast<std::vector<Losers>*>(context)->push_back(losers);
    return 0;
}

struct Member {
    JobId_t JobId = 0;
    uint64 JobTDate = 0;
    char StartTime[MAX_TIME_LENGTH] = {}, RealEndTime[MAX_TIME_LENGTH] = {};
    char Name[MAX_NAME_LENGTH] = {};
    int Level = 0;
    uint64 files = 0, missing = 0, missing_of_base = 0;
    bool is_copy = false, is_successor = false, is_virtual = false;
    bool is_good = false, goes = false; // else it waits or runs: it builds on others, and nobody builds on it
    bool has_fileset = false;
    size_t place = 0;
    uint64 lost = 0; // files that its state lacks from now on
};

int take_member(void* context, int, char** row) {
    Member job;
    read_row(row, job.JobId, job.JobTDate, job.StartTime, job.RealEndTime, job.Name, Letter{job.Level, ' '}, job.files,
             job.missing, job.missing_of_base, job.is_copy, job.is_successor, job.is_virtual, job.is_good, job.goes,
             job.has_fileset);
    static_cast<std::vector<Member>*>(context)->push_back(job);
    return 0;
}

using Members = std::vector<Member>; // in their order, with those that go

// Jobs that stand for each other have one place.
size_t find_place(const Members& all, size_t i) {
    const Member& job = all[i];
    for (size_t j = i; j-- > 0 && all[j].JobTDate == job.JobTDate;) {
        const bool is_pair = job.is_successor || all[j].is_successor;
        if (is_pair && strcmp(all[j].StartTime, job.StartTime) == 0) return all[j].place;
    }
    return i;
}

uint64 lost_with(const Members& all, size_t i, bool as_full);

// Whether the virtual full was made when the other job had begun already. That one may have its JobId for long, and wait:
// then its times tell. In the hour that comes twice they may not, so both have to say so.
bool is_made_after(const Member& full, const Member& other) {
    const bool has_ended_before = *full.RealEndTime && strcmp(full.RealEndTime, other.StartTime) <= 0;
    return full.is_virtual && full.JobId > other.JobId && !has_ended_before;
}

// What the job lacks of the backups that it was made on.
uint64 lost_below(const Members& all, size_t i) {
    const Member& job = all[i];
    if (job.Level == L_FULL) return job.missing_of_base;
    for (size_t j = i; j-- > 0;) {
        const Member& below = all[j];
        if (!below.is_good || below.place == job.place) continue;
        if (job.Level == L_INCREMENTAL) return lost_with(all, j, false);
        if (below.Level == L_FULL && !is_made_after(below, job)) return lost_with(all, j, true);
    }
    return 0;
}

// What a job lacks that was made on this one. A Differential is read on top of a Full, so only another Full will do.
uint64 lost_with(const Members& all, size_t i, bool as_full) {
    const Member& job = all[i];
    if (!job.goes) return job.lost;
    for (size_t j = 0; j < all.size(); j++) {
        const Member& other = all[j];
        const bool has_same_state = other.place == job.place && other.is_good && other.missing <= job.missing;
        if (has_same_state && !other.goes && (!as_full || other.Level == L_FULL)) return lost_below(all, j);
    }
    return job.files + job.lost;
}

void find_losses(Members& all) {
    for (size_t i = 0; i < all.size(); i++) all[i].place = find_place(all, i);
    for (size_t i = 0; i < all.size(); i++) all[i].lost = lost_below(all, i);
}

// Conditions for jobs that are about to go.
struct Going {
    std::string jobs, backups, base_files;
    explicit Going(const std::string& list) : jobs("JobId IN (" + list + ")"), backups("Job." + jobs) {
        // The copy of a base job takes its place. Counted, or the server would read all jobs first.
        base_files = "BaseFiles.BaseJobId IN (" + list +
                     ") AND (SELECT COUNT(*) FROM Job AS Copy WHERE Copy.PriorJobId=BaseJobId AND Copy.Type='C' AND "
                     "Copy.JobStatus IN ('T','W') AND NOT Copy." +
                     jobs + ")=0";
    }
};

bool find_losers(B_DB* db, const Going& going, std::vector<Losers>* all) {
    const std::string query =
        "SELECT ClientId,MAX(FileSetId),MIN(JobTDate),MAX(JobTDate),IFNULL(MAX(Client.Name),''),FileSet.FileSet FROM "
        "(SELECT JobId FROM Job WHERE " +
        going.backups + " UNION SELECT Job.JobId FROM Job JOIN " + USED_BASES + " USING (JobId) WHERE HasBase=1 AND " +
        going.base_files +
        ") AS Loser STRAIGHT_JOIN Job USING (JobId) JOIN FileSet USING (FileSetId) LEFT JOIN Client USING (ClientId) "
        "WHERE " +
        good_backup + " AND Level IN ('F','D','I') GROUP BY ClientId,FileSet.FileSet";
    return db_sql_query(db, query.c_str(), take_losers, all);
}

// The backups from the Full on which the first loser may stand to the one that begins a new chain behind the last. Without
// such a one the newest state is among them.
bool read_members(B_DB* db, const Going& going, const Losers& losers, Members* members, bool* has_newest) {
    std::string same;
    if (!describe_backups(db, losers.ClientId, losers.FileSetId, &same)) return false;
    const std::string full = "SELECT JobTDate FROM Job WHERE " + same + " AND " + good_backup + " AND Level='F' AND " +
                             HOLDS_STATE + " AND NOT " + going.backups + " AND JobTDate";
    const std::string before = full + "<=" + std::to_string(losers.first) + " ORDER BY JobTDate DESC LIMIT 1";
    const std::string behind = full + ">" + std::to_string(losers.last) + " ORDER BY JobTDate LIMIT 1";
    db_int64_ctx since, until;
    if (!db_sql_query(db, before.c_str(), db_int64_handler, &since) ||
        !db_sql_query(db, behind.c_str(), db_int64_handler, &until)) {
        return false;
    }
    *has_newest = until.count == 0;
    const std::string missing_of_base =
        "IF(HasBase=1,(SELECT COUNT(*) FROM BaseFiles WHERE BaseFiles.JobId=Job.JobId AND " + going.base_files + "),0)";
    const std::string query =
        "SELECT JobId,JobTDate,StartTime,IFNULL(RealEndTime,''),Name,Level,JobFiles,JobMissingFiles," +
        missing_of_base + ",Type='C',RealEndTime>EndTime OR " + stands_for_another + ",PriorJobId=0 AND " +
        stands_for_another + ",JobStatus IN ('T','W')," + going.backups +
        ",FileSetId<>0 FROM Job WHERE ClientId=" + std::to_string(losers.ClientId) +
        " AND JobTDate>=" + std::to_string(since.value) +
        (*has_newest ? "" : " AND JobTDate<=" + std::to_string(until.value)) +
        " AND Level IN ('F','D','I') AND ((Type IN ('B','C') AND JobStatus IN ('T','W') AND " + HOLDS_STATE + " AND " +
        same + ") OR (Type='B' AND JobStatus NOT IN ('T','W','f','E','A') AND (FileSetId=0 OR " + same +
        "))) ORDER BY JobTDate,JobId";
    if (!db_sql_query(db, query.c_str(), take_member, members)) return false;

    // Jobs that still wait for their turn have chosen what they build on, but have no file set yet.
    std::set<std::string> names;
    for (const Member& job : *members) {
        if (job.is_good) names.insert(job.Name);
    }
    std::erase_if(*members, [&](const Member& job) { return !job.has_fileset && !names.contains(job.Name); });
    return true;
}

} // namespace

bool db_find_gaps(B_DB* db, const std::string& jobs, std::vector<Gap>* gaps) {
    CatalogLock lock(db);
    const Going going(jobs);
    std::vector<Losers> all;
    if (!find_losers(db, going, &all)) return false;
    for (const Losers& losers : all) {
        Members members;
        bool has_newest = false;
        if (!read_members(db, going, losers, &members, &has_newest)) return false;
        find_losses(members);
        const Member* newest = nullptr;
        uint64 lost_by_newest = 0;
        bool has_full = false; // else there is no state that could lack anything
        for (const Member& job : members) {
            if (job.is_good && !job.is_copy) newest = &job;
            if (job.is_good && !job.goes) lost_by_newest = job.lost;
            has_full |= job.is_good && job.Level == L_FULL;
        }
        const uint64 last = members.empty() ? 0 : members.back().JobTDate;
        for (const Member& job : members) {
            if (job.goes || job.is_copy || job.lost == 0) continue;
            gaps->push_back({job.JobId, job.Name, losers.Client, losers.FileSet, last, job.lost,
                             has_newest && has_full && lost_by_newest > 0});
        }
        if (!newest || !newest->goes || !has_newest || !has_full) continue;
        const uint64 lost = lost_with(members, newest - members.data(), false);
        if (lost > 0)
            gaps->push_back({newest->JobId, newest->Name, losers.Client, losers.FileSet, last, lost, false, true});
    }
    return true;
}
