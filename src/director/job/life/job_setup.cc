// Everything between the wish to run a Job and its place in the queue: the record's defaults, the unique name, the
// catalog rows, the set-up of its type.
#include <cstring>
#include <ctime>

#include "director/console/console.h"
#include "director/director.h"
#include "director/job/jobs.h"
#include "lib/core/system.h"
#include "lib/messages/deliver.h"
#include "lib/messages/report.h"

// --- Defaults of a Job ----------------------------------------------------------------------------------------------

int32_t default_level(int32_t type) {
    // set_jcr_defaults asks here when the Job's level is 0. A type without a case gets L_FULL, and
    // with it the full pool if one is set, because apply_pool_overrides goes by the level.
    switch (type) {
    case JT_BACKUP: return L_INCREMENTAL;
    case JT_RESTORE:
    case JT_ADMIN: return L_NONE;
    case JT_VERIFY: return L_VERIFY_CATALOG;
    default: return L_FULL;
    }
}

namespace {

// An existing buffer keeps its text, whatever `text` says. begin_job relies on this: its "unknown
// source" shows up only where no earlier step has made the buffer.
void need_buffer(POOLMEM*& buffer, int pool, const char* text = "") {
    if (!buffer) {
        buffer = get_pool_memory(pool);
        pm_strcpy(buffer, text);
    }
}

// The Job's own storage wins over that of its Pool, and with neither the lists stay as they were.
// prepare_type calls this again for a job that reads but has no read storage.
void set_storage_defaults(DirJcr* jcr, JOB* job) {
    if (job->storage) {
        copy_rwstorage(jcr, job->storage, "Job resource");
    } else if (job->pool) {
        copy_rwstorage(jcr, job->pool->storage, "Pool resource");
    }
}

// Needs a client and the source buffers, which set_jcr_defaults sees to before the call. The
// catalog comes from the Pool if that names one, else from the client. The next pool comes from
// the Job, else from its Pool, and may end up null.
void set_pool_defaults(DirJcr* jcr, JOB* job) {
    jcr->pool = job->pool;
    pm_strcpy(jcr->pool_source, "Job resource");
    if (job->nextpool) {
        jcr->next_pool = job->nextpool;
        pm_strcpy(jcr->next_pool_source, "Job's NextPool resource");
    } else {
        jcr->next_pool = job->pool ? job->pool->nextpool : nullptr;
        pm_strcpy(jcr->next_pool_source, "Job Pool's NextPool resource");
    }
    jcr->full_pool = job->fullbackuppool;
    jcr->inc_pool = job->incrementalbackuppool;
    jcr->diff_pool = job->differentialbackuppool;
    if (job->pool && job->pool->catalog) {
        jcr->catalog = job->pool->catalog;
        pm_strcpy(jcr->catalog_source, "Pool resource");
    } else {
        jcr->catalog = job->client->catalog;
        pm_strcpy(jcr->catalog_source, "Client resource");
    }
}

} // namespace

bool set_jcr_defaults(DirJcr* jcr, JOB* job) {
    jcr->job = job;
    jcr->setJobType(job->type);
    jcr->m_AgentType = job->agenttype;
    jcr->setJobStatus(JS_CREATED);
    // An admin job gets L_NONE whatever its resource says. For the others 0 brings in
    // default_level, so a backup with level 0 becomes L_INCREMENTAL.
    int32_t level = job->type == JT_ADMIN ? int32_t{L_NONE} : job->level;
    jcr->setJobLevel(level != 0 ? level : default_level(job->type));
    need_buffer(jcr->fname, PM_FNAME);
    need_buffer(jcr->pool_source, PM_MESSAGE);
    need_buffer(jcr->next_pool_source, PM_MESSAGE);
    need_buffer(jcr->catalog_source, PM_MESSAGE);
    jcr->JobPriority = job->priority;
    set_storage_defaults(jcr, job);

    jcr->client = job->client;
    // Checked before set_pool_defaults, which reads the client's catalog when the Pool has none.
    // On false the record is only partly filled: type, level and storages are set, pools and
    // fileset are not.
    if (!jcr->client) {
        EMSG(M_ERROR, 0, "Failed ASSERT: %s\n", "jcr->client");
        return false;
    }
    need_buffer(jcr->client_name, PM_NAME);
    pm_strcpy(jcr->client_name, jcr->client->hdr.name);
    set_pool_defaults(jcr, job);

    jcr->fileset = job->fileset;
    jcr->accurate = job->accurate;
    jcr->messages = job->messages;
    jcr->spool_data = job->spooldata;
    jcr->spool_size = job->spoolsize;
    jcr->write_part_after_job = job->writepartafterjob;
    jcr->IgnoreDuplicateCheck = job->IgnoreDuplicateCheck;
    jcr->MaxRunSchedTime = job->maxrunschedtime;
    jcr->userid = job->userid;
    if (!jcr->own_runscripts) jcr->runscripts = job->runscript;
    // A second call must not keep the bootstrap of the Job before, and need_buffer would leave an
    // existing text alone.
    free_and_null_pool_memory(jcr->RestoreBootstrap);
    if (job->bootstrap) need_buffer(jcr->RestoreBootstrap, PM_FNAME, job->bootstrap);
    jcr->verify_job = job->verifyjob;
    jcr->is_wjcr = false;
    jcr->ParentJobId = 0;
    return true;
}

// --- The unique name ------------------------------------------------------------------------------------------------

namespace {

timespec wall_clock() {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    return now;
}

struct NameStamp {
    time_t second;
    int number; // 0 to 59
};

// No two stamps are equal. Consoles take them as well, so nobody waits before a second has used up its sixty.
NameStamp next_stamp() {
    static pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER;
    static NameStamp last = {0, 0};
    static int first_of_second = 0;
    MutexGuard guard(mutex);
    int number = (last.number + 1) % 60;
    timespec now = wall_clock();
    // The number runs on across seconds, and first_of_second marks where the present one began. If
    // it began with 58, its stamps take 58, 59, 0 and so on up to 57. The sixty-first caller would
    // get 58 again, so it sleeps until the next second, with the mutex held, and later callers
    // queue behind it.
    while (now.tv_sec == last.second && number == first_of_second) {
        timespec next_second = {now.tv_sec + 1, 0};
        clock_nanosleep(CLOCK_REALTIME, TIMER_ABSTIME, &next_second, nullptr);
        now = wall_clock();
    }
    if (now.tv_sec != last.second) first_of_second = number;
    last = {now.tv_sec, number};
    return last;
}

} // namespace

// Joins base, local time and number, and keeps the stamp's second as start_time. With number 7 the
// base "Nightly Home" becomes "Nightly_Home.", the date and time, and "_07". init_jcr_job_record
// copies both results, so it has to run later.
void create_unique_job_name(DirJcr* jcr, const char* base_name) {
    constexpr int DATE_LENGTH = 19;
    // The 5 covers the dot, the underscore, two digits and the closing zero. If MAX_NAME_LENGTH
    // were 128, the base would keep 104 characters, and 104 + 1 + 19 + 1 + 2 = 127 leaves room for
    // the zero. So a long base is cut, and not the stamp that makes the name unique.
    constexpr int MOST_OF_BASE = MAX_NAME_LENGTH - DATE_LENGTH - 5;
    NameStamp stamp = next_stamp();
    jcr->start_time = stamp.second;

    char date[DATE_LENGTH + 1];
    tm local;
    localtime_r(&stamp.second, &local);
    strftime(date, sizeof(date), "%Y-%m-%d_%H.%M.%S", &local);

    // A restore request may have named the record.
    char base[MAX_NAME_LENGTH];
    bool named = jcr->is_JobType(JT_RESTORE) && *jcr->Job && strcmp(jcr->Job, "*System*") != 0;
    bstrncpy(base, named ? jcr->Job : base_name);
    // Keeps the base for the catalog before it is cut and stamped; init_jcr_job_record leaves the
    // name of a restore alone for this reason.
    if (jcr->is_JobType(JT_RESTORE)) bstrncpy(jcr->jr.Name, base);
    base[MOST_OF_BASE] = 0;

    char name[MAX_NAME_LENGTH];
    bsnprintf(name, sizeof(name), "%s.%s_%02d", base, date, stamp.number);
    for (char* p = name; *p; p++) {
        if (*p == ' ') *p = '_';
    }
    bstrncpy(jcr->Job, name);
}

// --- Catalog rows ---------------------------------------------------------------------------------------------------

void init_jcr_job_record(DirJcr* jcr) {
    JOB_DBR& jr = jcr->jr;
    jr.SchedTime = jcr->sched_time;
    jr.StartTime = jcr->start_time;
    jr.EndTime = 0;
    jr.JobType = jcr->is_wjcr ? int{JT_JOB_COPY} : jcr->getJobType(); // no half copy counts as a backup
    jr.AgentType = jcr->m_AgentType;
    jr.JobLevel = jcr->getJobLevel();
    jr.JobStatus = jcr->getJobStatus();
    jr.JobId = jcr->JobId;
    jr.UserId = jcr->userid;
    if (!jcr->is_JobType(JT_RESTORE)) bstrncpy(jr.Name, jcr->job->hdr.name);
    bstrncpy(jr.Job, jcr->Job);
}

// Has to run before the job's row is created, because that row takes its ClientId from jr. An
// empty Uname leaves the text in client_uname as it was.
bool get_or_create_client_record(DirJcr* jcr) {
    CLIENT_DBR client;
    bstrncpy(client.Name, jcr->client->hdr.name);
    client.AutoPrune = jcr->client->autoprune;
    client.FileRetention = static_cast<uint64>(jcr->client->fileretention);
    client.JobRetention = static_cast<uint64>(jcr->client->jobretention);
    need_buffer(jcr->client_name, PM_NAME);
    pm_strcpy(jcr->client_name, jcr->client->hdr.name);
    if (!db_create_client_record(jcr, jcr->db, &client)) {
        Jmsg(jcr, M_FATAL, 0, "Could not create Client record. ERR=%s\n", db_strerror(jcr->db));
        return false;
    }
    jcr->jr.ClientId = client.ClientId;
    if (*client.Uname) {
        need_buffer(jcr->client_uname, PM_NAME);
        pm_strcpy(jcr->client_uname, client.Uname);
    }
    return true;
}

bool get_or_create_fileset_record(DirJcr* jcr) {
    FILESET* fileset = jcr->fileset;
    FILESET_DBR row;
    bstrncpy(row.FileSet, fileset->hdr.name);
    if (fileset->have_MD5) {
        bstrncpy(row.MD5, fileset->MD5);
    } else {
        Jmsg(jcr, M_WARNING, 0, "FileSet MD5 digest not found.\n");
    }
    bool found = fileset->ignorefilesetchanges && db_get_fileset_record(jcr, jcr->db, &row) > 0;
    if (!found && !db_create_fileset_record(jcr, jcr->db, &row)) {
        Jmsg(jcr, M_ERROR, 0, "Could not create FileSet \"%s\" record. ERR=%s\n", row.FileSet, db_strerror(jcr->db));
        return false;
    }
    jcr->jr.FileSetId = row.FileSetId;
    bstrncpy(jcr->FSCreateTime, row.cCreateTime);
    return true;
}

// Returns the PoolId, or 0 after a fatal message. A pool that the catalog lacks is created from
// its resource in the job's own pinned configuration, then read again to learn its id. A name that
// neither of them knows fails.
DBId_t get_or_create_pool_record(DirJcr* jcr, const char* pool_name) {
    POOL_DBR row;
    bstrncpy(row.Name, pool_name);
    if (db_get_pool_record(jcr, jcr->db, &row)) return row.PoolId;
    auto* pool = reinterpret_cast<POOL*>(find_resource(jcr->config, R_POOL, pool_name));
    if (pool && create_pool(jcr, jcr->db, pool, POOL_CREATE_OP) >= 0) {
        Jmsg(jcr, M_INFO, 0, "Created database record for Pool \"%s\".\n", pool_name);
        row = POOL_DBR();
        bstrncpy(row.Name, pool_name);
        if (db_get_pool_record(jcr, jcr->db, &row)) return row.PoolId;
    }
    Jmsg(jcr, M_FATAL, 0, "Pool \"%s\" not in database. ERR=%s", pool_name, db_strerror(jcr->db));
    return 0;
}

// --- Set-up ---------------------------------------------------------------------------------------------------------

bool connect_catalog(DirJcr* jcr) {
    // Reuses the handle the record already has and makes one only if db is null. The record must
    // have a catalog by now, which open_catalog checks. If opening fails, the handle stays in
    // jcr->db so that the caller can still read its error.
    const CAT* catalog = jcr->catalog;
    if (!jcr->db) {
        jcr->db = db_init_database(jcr, catalog->dbdriver, catalog->dbname, catalog->dbuser, catalog->password,
                                   catalog->address, catalog->dbport, catalog->dbsocket,
                                   catalog->multipleconnections != 0, catalog->disablebatchinsert);
    }
    return jcr->db && db_open_database(jcr, jcr->db);
}

namespace {

bool open_catalog(DirJcr* jcr) {
    const CAT* catalog = jcr->catalog;
    if (!catalog) {
        Jmsg(jcr, M_FATAL, 0, "No Catalog resource for Job \"%s\".\n", jcr->job->hdr.name);
        return false;
    }
    if (connect_catalog(jcr)) return true;
    Jmsg(jcr, M_FATAL, 0, "Could not open database \"%s\".\n", catalog->dbname);
    Jmsg(jcr, M_FATAL, 0, "Job \"%s\" can't run without it, and no list of jobs will show that.\n", jcr->job->hdr.name);
    // The error text is asked of the handle, so it is read before the handle is closed. The null
    // keeps close_catalog from closing it a second time.
    if (jcr->db) {
        Jmsg(jcr, M_FATAL, 0, "%s", db_strerror(jcr->db));
        db_close_database(jcr, jcr->db);
        jcr->db = nullptr;
    }
    return false;
}

// Up to the job's row in the catalog.
bool begin_job(DirJcr* jcr) {
    init_msg(jcr, jcr->messages, job_code_callback_director);
    if (!init_term_wait(jcr)) return false;
    create_unique_job_name(jcr, jcr->job->hdr.name);
    jcr->setJobStatus(JS_CREATED);
    if (!open_catalog(jcr)) return false;
    need_buffer(jcr->fname, PM_FNAME);
    need_buffer(jcr->pool_source, PM_MESSAGE, "unknown source");
    need_buffer(jcr->next_pool_source, PM_MESSAGE, "unknown source");
    if (jcr->JobReads()) need_buffer(jcr->rpool_source, PM_MESSAGE, "unknown source");
    init_jcr_job_record(jcr);
    if (!get_or_create_client_record(jcr)) return false;
    if (!db_create_job_record(jcr, jcr->db, &jcr->jr)) {
        Jmsg(jcr, M_FATAL, 0, "%s", db_strerror(jcr->db));
        return false;
    }
    // From here on the job counts for others: job_monitor skips records whose JobId is 0, and
    // dird_free_jcr writes no state file for them.
    jcr->JobId = jcr->jr.JobId;
    return true;
}

// A job that ends before it runs has begun with its set-up.
void store_beginning(DirJcr* jcr) {
    jcr->jr.StartTime = jcr->start_time;
    if (!db_update_job_start_record(jcr, jcr->db, &jcr->jr)) Jmsg(jcr, M_ERROR, 0, "%s", db_strerror(jcr->db));
}

// From the row on. False: the job has its end record.
bool prepare_type(DirJcr* jcr) {
    DMSG(100, "Created job record JobId=%d Name=%s Type=%c Level=%c\n", jcr->JobId.get(), jcr->Job, jcr->jr.JobType,
         jcr->jr.JobLevel);
    generate_daemon_event(jcr, "JobStart");
    new_plugins(jcr);
    generate_plugin_event(jcr, DIR_EVENT_JOB_START);
    if (jcr->is_job_canceled()) {
        store_beginning(jcr);
        update_job_end_record(jcr);
        return false;
    }
    // A job that reads nothing drops its read storages. One that reads and has none gets those of
    // its Job or Pool now, before the type's init can ask for them.
    if (!jcr->JobReads()) {
        free_rstorage(jcr);
    } else if (!jcr->rstorage) {
        set_storage_defaults(jcr, jcr->job);
    }
    const JobTypeRow* type = find_job_type(jcr->getJobType());
    if (!type) {
        PMSG(0, "Unimplemented job type: %d\n", jcr->getJobType());
        update_job_end(jcr, JS_ERROR_TERMINATED);
        return false;
    }
    if (!type->init(jcr)) {
        store_beginning(jcr);
        type->cleanup(jcr, JS_ERROR_TERMINATED);
        return false;
    }
    generate_plugin_event(jcr, DIR_EVENT_JOB_INIT);
    return true;
}

} // namespace

bool init_term_wait(DirJcr* jcr) {
    // A repeated call does nothing. The flag is set last, after both objects have been set up, and
    // dird_free_jcr destroys them only if it is set.
    if (jcr->term_wait_inited) return true;
    if (int error = pthread_cond_init(&jcr->term_wait, nullptr)) {
        berrno be;
        Jmsg(jcr, M_FATAL, 0, "Unable to init job cond variable: ERR=%s\n", be.bstrerror(error));
        return false;
    }
    pthread_mutex_init(&jcr->term_mutex, nullptr);
    jcr->term_wait_inited = true;
    return true;
}

bool setup_job(DirJcr* jcr) {
    return begin_job(jcr) && prepare_type(jcr);
}

uint32_t run_job(DirJcr* jcr) {
    if (!setup_job(jcr)) return 0;
    uint32_t JobId = jcr->JobId; // the job may be over before jobq_add returns
    if (int error = jobq_add(&job_queue, jcr)) {
        berrno be;
        Jmsg(jcr, M_FATAL, 0, "Could not add job queue: ERR=%s\n", be.bstrerror(error));
        // prepare_type has already found this type, so the lookup can't give null. The job will
        // not reach job_thread, so its cleanup has to be called here.
        find_job_type(jcr->getJobType())->cleanup(jcr, JS_ERROR_TERMINATED);
        return 0;
    }
    return JobId;
}
