// Commands that list: "list" and "llist" the catalog's records, "show" the configuration's resources.
#include "config/parse_conf.h"
#include "director/console/commands.h"
#include "director/console/reports/catalog_view.h"
#include "director/console/reports/next_run.h"
#include "director/job/jobs.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

#include <cstring>
#include <strings.h>

// --- list and llist -------------------------------------------------------------------------------------------------

namespace {

// One list command. Its keywords act in the order in which they stand; what some of them set holds for the later ones.
struct ListCommand {
    UAContext* ua;
    B_DB* db; // the console's view of the catalog
    CatalogView& view;
    e_list_type type;
    JOB_DBR filter = {};
    int at = 0;         // the argument that is being handled
    bool ended = false; // the rest of the line isn't looked at

    const char* value() const { return ua->argv[at]; }
    void jobs() { db_list_job_records(ua->jcr, db, &filter, prtit, ua, type); }
    void job_totals() { db_list_job_totals(ua->jcr, db, &filter, prtit, ua); }
    void clients() { db_list_client_records(ua->jcr, db, prtit, ua, type); }
    void nothing() {}
    void job_by_id();
    void job_by_name();
    void job_by_unique_name();
    void files();
    void base_files();
    void job_media();
    void job_log();
    void pools();
    void volumes();
    void volumes_of_pool(POOL_DBR* pr);
    void volumes_of_all_pools();
    void next_volume();
    void copies();

    // Calls `action` with each job that a later argument names.
    template<class Action>
    bool for_later_jobs(Action action);
};

struct ListKeyword {
    const char* name;
    bool needs_value;
    void (ListCommand::*list)();
};
constexpr ListKeyword list_keywords[] = {
    {"jobs", false, &ListCommand::jobs},
    {"jobtotals", false, &ListCommand::job_totals},
    {"jobid", true, &ListCommand::job_by_id},
    {"job", true, &ListCommand::job_by_name},
    {"jobname", true, &ListCommand::job_by_name},
    {"ujobid", true, &ListCommand::job_by_unique_name},
    {"basefiles", false, &ListCommand::base_files},
    {"files", false, &ListCommand::files},
    {"jobmedia", false, &ListCommand::job_media},
    {"joblog", false, &ListCommand::job_log},
    {"pool", false, &ListCommand::pools},
    {"pools", false, &ListCommand::pools},
    {"clients", false, &ListCommand::clients},
    {"media", false, &ListCommand::volumes},
    {"volume", false, &ListCommand::volumes},
    {"volumes", false, &ListCommand::volumes},
    {"nextvol", false, &ListCommand::next_volume},
    {"nextvolume", false, &ListCommand::next_volume},
    {"copies", false, &ListCommand::copies},
    {"limit", false, &ListCommand::nothing},
    {"days", false, &ListCommand::nothing},
};

template<class Action>
bool ListCommand::for_later_jobs(Action action) {
    bool any = false;
    for (int i = at + 1; i < ua->argc; i++) {
        if (!ua->argv[i]) continue;
        JOB_DBR jr;
        if (strcasecmp(ua->argk[i], "jobid") == 0) {
            jr.JobId = to_jobid(str_to_int64(ua->argv[i]));
        } else if (strcasecmp(ua->argk[i], "ujobid") == 0) {
            bstrncpy(jr.Job, ua->argv[i]);
            if (!db_get_job_record(ua->jcr, db, &jr)) jr.JobId = 0;
        } else {
            continue;
        }
        any = true;
        if (jr.JobId != 0 && view.shows_job(jr.JobId)) action(jr.JobId);
    }
    return any;
}

void ListCommand::job_by_id() {
    JobId_t JobId = to_jobid(str_to_int64(value()));
    if (JobId == 0) return;
    filter.JobId = JobId;
    jobs();
}

void ListCommand::job_by_name() {
    bstrncpy(filter.Name, value());
    filter.JobId = 0;
    jobs();
}

void ListCommand::job_by_unique_name() {
    bstrncpy(filter.Job, value());
    filter.JobId = 0;
    jobs();
}

void ListCommand::files() {
    for_later_jobs([this](JobId_t JobId) { db_list_files_for_job(ua->jcr, db, JobId, prtit, ua); });
}

void ListCommand::base_files() {
    for_later_jobs([this](JobId_t JobId) { db_list_base_files_for_job(ua->jcr, db, JobId, prtit, ua); });
}

void ListCommand::job_media() {
    auto list = [this](JobId_t JobId) { db_list_jobmedia_records(ua->jcr, db, JobId, prtit, ua, type); };
    if (!for_later_jobs(list) && view.hide_stretches()) list(0);
}

void ListCommand::job_log() {
    auto list = [this](JobId_t JobId) { db_list_joblog_records(ua->jcr, db, JobId, prtit, ua, type); };
    if (!for_later_jobs(list)) list(0);
}

void ListCommand::pools() {
    POOL_DBR pr;
    if (value()) bstrncpy(pr.Name, value());
    db_list_pool_records(ua->jcr, db, &pr, prtit, ua, type);
}

void ListCommand::volumes() {
    bool of_jobs = for_later_jobs([this](JobId_t JobId) {
        POOL_MEM names(PM_MESSAGE);
        int count = db_get_job_volume_names(ua->jcr, db, JobId, names.addr());
        ua->send_msg("Jobid %d used %d Volume(s): %s\n", JobId, count, names.c_str());
    });
    if (of_jobs) return;
    ended = true;
    if (value()) {
        MEDIA_DBR mr;
        bstrncpy(mr.VolumeName, value());
        if (*mr.VolumeName) db_list_media_records(ua->jcr, db, &mr, prtit, ua, type);
    } else if (find_arg(ua, "pool") >= 0) {
        POOL_DBR pr;
        if (get_pool_dbr(ua, &pr, "pool")) {
            volumes_of_pool(&pr);
        } else {
            ua->error_msg("No Pool specified.\n");
        }
    } else {
        volumes_of_all_pools();
    }
}

void ListCommand::volumes_of_pool(POOL_DBR* pr) {
    MEDIA_DBR mr;
    mr.PoolId = pr->PoolId;
    db_list_media_records(ua->jcr, db, &mr, prtit, ua, type);
}

void ListCommand::volumes_of_all_pools() {
    CatalogIds pools;
    if (!db_get_pool_ids(ua->jcr, db, &pools.count, &pools.ids)) {
        ua->error_msg("Error obtaining pool ids. ERR=%s\n", db_strerror(db));
    }
    for (uint32_t id : pools) {
        POOL_DBR pr;
        pr.PoolId = id;
        if (db_get_pool_record(ua->jcr, db, &pr)) ua->send_msg("Pool: %s\n", pr.Name);
        volumes_of_pool(&pr);
    }
}

void ListCommand::copies() {
    const char* jobids = "";
    int64 limit = 0;
    for (int i = at + 1; i < ua->argc; i++) {
        if (!ua->argv[i]) continue;
        if (strcasecmp(ua->argk[i], "jobid") == 0 && is_a_number_list(ua->argv[i])) jobids = ua->argv[i];
        if (strcasecmp(ua->argk[i], "limit") == 0) limit = str_to_int64(ua->argv[i]);
    }
    bool limited = limit > 0 && limit <= INT32_MAX;
    db_list_copies_records(ua->jcr, db, limited ? static_cast<uint32_t>(limit) : 0, jobids, prtit, ua, type);
}

// --- The next volume of a Job ---------------------------------------------------------------------------------------

int days_to_look_ahead(UAContext* ua) {
    constexpr int MOST_DAYS = 50;
    int i = find_arg_with_value(ua, "days");
    if (i < 0) return 1;
    int64 days = str_to_int64(ua->argv[i]);
    if (days >= 0 && days <= MOST_DAYS) return static_cast<int>(days);
    ua->warning_msg("Ignoring invalid value for days. Max is 50.\n");
    return 1;
}

JOB* choose_job(UAContext* ua) {
    int i = find_arg_with_value(ua, "job");
    if (i < 0) return select_job_resource(ua);
    bool allowed = acl_access_ok(ua, JOB_ACL, ua->argv[i]);
    JOB* job = allowed ? reinterpret_cast<JOB*>(GetResWithName(R_JOB, ua->argv[i])) : nullptr;
    if (job) return job;
    Jmsg(ua->jcr, M_ERROR, 0, "%s is not a job name.\n", ua->argv[i]);
    ua->wrong_name = true;
    return select_job_resource(ua);
}

// The volume of one run. False: the search is over, the Job can't be prepared.
bool list_volume_of_run(UAContext* ua, JOB* job, RUN* run, bool* found) {
    JcrRef record(new_dir_jcr());
    DirJcr* jcr = dir(record.get());
    if (!complete_jcr_for_job(jcr, job, pool_of_run(job, run))) return false;
    if (jcr->jr.PoolId == 0) {
        ua->error_msg("Could not find Pool for Job %s\n", job->hdr.name);
        return true;
    }
    POOL_DBR pr;
    pr.PoolId = jcr->jr.PoolId;
    if (!db_get_pool_record(jcr, jcr->db, &pr)) bstrncpy(pr.Name, "*UnknownPool*");
    USTORE store;
    get_job_storage(&store, job, run);
    MEDIA_DBR mr;
    const char* level = level_to_str(level_of_run(job, run));
    if (find_volume_for_run(jcr, store.store, &mr, true)) {
        ua->send_msg("The next Volume to be used by Job \"%s\" (Pool=%s, Level=%s) will be %s\n", job->hdr.name,
                     pr.Name, level, mr.VolumeName);
        *found = true;
    } else {
        ua->error_msg("Could not find next Volume for Job %s (Pool=%s, Level=%s).\n", job->hdr.name, pr.Name, level);
    }
    return true;
}

void ListCommand::next_volume() {
    int days = days_to_look_ahead(ua);
    JOB* job = choose_job(ua);
    if (!job) {
        ended = true;
        return;
    }
    bool found = false;
    utime_t runtime;
    for (RUN* run = nullptr; (run = find_next_run(run, job, runtime, days));) {
        if (!list_volume_of_run(ua, job, run, &found)) break;
    }
    if (!found) ua->error_msg("Could not find next Volume for Job %s.\n", job->hdr.name);
}

void do_list_cmd(UAContext* ua, e_list_type type) {
    if (!open_client_db(ua) || ua->argc < 2) return;
    CatalogView view(ua);
    if (!view.db()) return;
    ListCommand command{ua, view.db(), view, type};
    int i = find_arg_with_value(ua, "limit");
    if (i > 0) {
        int64 limit = str_to_int64(ua->argv[i]);
        command.filter.limit = limit > 0 && limit <= INT32_MAX ? static_cast<int32_t>(limit) : 0;
    }
    for (command.at = 1; command.at < ua->argc && !command.ended; command.at++) {
        const char* name = ua->argk[command.at];
        const ListKeyword* keyword = nullptr;
        for (const ListKeyword& row : list_keywords) {
            if (strcasecmp(row.name, name) == 0 && (command.value() || !row.needs_value)) keyword = &row;
        }
        if (keyword) {
            (command.*keyword->list)();
        } else {
            ua->error_msg("Unknown list keyword: %s\n", name);
        }
    }
}

} // namespace

int list_cmd(UAContext* ua, const char*) {
    do_list_cmd(ua, LIST_HORIZONTAL);
    return 1;
}

int llist_cmd(UAContext* ua, const char*) {
    do_list_cmd(ua, LIST_VERTICAL);
    return 1;
}

// --- show -----------------------------------------------------------------------------------------------------------

namespace {

constexpr int SHOW_ALL = -1;
constexpr int SHOW_HELP = -2;
struct ShowKeyword {
    const char* name;
    int type;
};
constexpr ShowKeyword show_keywords[] = {
    {"directors", R_DIRECTOR}, {"clients", R_CLIENT},   {"counters", R_COUNTER}, {"devices", R_DEVICE},
    {"jobs", R_JOB},           {"storages", R_STORAGE}, {"catalogs", R_CATALOG}, {"schedules", R_SCHEDULE},
    {"filesets", R_FILESET},   {"pools", R_POOL},       {"messages", R_MSGS},    {"all", SHOW_ALL},
    {"help", SHOW_HELP},
};

// The configuration in force. Its lists never change, so they are shown without a lock, at the console's own pace.
class Configuration {
public:
    Configuration() : generation_(pin_configuration()) {}
    ~Configuration() { unpin_configuration(generation_); }
    Configuration(const Configuration&) = delete;
    Configuration& operator=(const Configuration&) = delete;
    operator const ConfigGeneration*() const { return generation_; }

private:
    ConfigGeneration* generation_;
};

void show_disabled(UAContext* ua, const ConfigGeneration* configuration) {
    bool any = false;
    for (RES* resource = first_resource(configuration, R_JOB); resource; resource = resource->next) {
        if (!acl_access_ok(ua, JOB_ACL, resource->name) || reinterpret_cast<JOB*>(resource)->enabled) continue;
        if (!any) ua->send_msg("Disabled Jobs:\n");
        any = true;
        ua->send_msg("   %s\n", resource->name);
    }
    if (!any) ua->send_msg("No disabled Jobs.\n");
}

void show_type(UAContext* ua, const ConfigGeneration* configuration, int type) {
    dump_resource(type, first_resource(configuration, type), bsendmsg, ua);
}

// False ends the command.
bool show_argument(UAContext* ua, const ConfigGeneration* configuration, const char* name, const char* value) {
    if (strcasecmp(name, "disabled") == 0) {
        show_disabled(ua, configuration);
        return false;
    }
    const ShowKeyword* keyword = nullptr;
    for (const ShowKeyword& row : show_keywords) {
        if (!keyword && strncasecmp(name, row.name, strlen(name)) == 0) keyword = &row;
    }
    if (!keyword) {
        ua->error_msg("Resource %s not found\n", name);
        return false;
    }
    if (value) {
        RES* resource = keyword->type > 0 ? find_resource(configuration, keyword->type, value) : nullptr;
        if (!resource) {
            ua->error_msg("%s resource %s not found.\n", keyword->name, value);
            return false;
        }
        dump_resource(-keyword->type, resource, bsendmsg, ua);
        return true;
    }
    if (keyword->type == SHOW_HELP) {
        ua->error_msg("Keywords for the show command are:\n");
        for (const ShowKeyword& row : show_keywords) ua->error_msg("%s\n", row.name);
        return false;
    }
    if (keyword->type != SHOW_ALL) {
        show_type(ua, configuration, keyword->type);
        return true;
    }
    for (int type = R_FIRST; type < R_DEVICE; type++) show_type(ua, configuration, type);
    return true;
}

} // namespace

int show_cmd(UAContext* ua, const char*) {
    Configuration configuration;
    for (int i = 1; i < ua->argc; i++) {
        if (!show_argument(ua, configuration, ua->argk[i], ua->argv[i])) break;
    }
    return 1;
}
