// A job's life in the storage daemon: the job line, the arrival of the file daemon, the run, the end line, and the end
// of the record. What the file daemon says meanwhile is fd_session.cc.
//
// The job runs on the thread of its director connection. The file daemon comes in on a thread of its own, which only
// logs it in and hands the connection over. The job-start mutex guards that hand-over: the job's key, sd_client, the
// two versions, and the step from "not authenticated" to "authenticated".
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstring>
#include <ctime>

#include "lib/core/system.h"
#include "lib/core/timers.h"
#include "lib/job/jobtext.h"
#include "lib/net/address.h"
#include "lib/net/netsignals.h"
#include "lib/net/peer.h"
#include "lib/net/visitors.h"
#include "lib/process/process.h"
#include "lib/text/numbers.h"
#include "lib/text/scan.h"
#include "lib/text/shown_name.h"
#include "storage/daemon/commands.h"
#include "storage/daemon/reservation/reservation.h"
#include "storage/daemon/sd_plugins.h"
#include "storage/storage.h"
#include "storage/volume/movers.h"
#include "storage/volume/restore/bootstrap.h"
#include "storage/volume/spool.h"

static constexpr int MAX_KEY = 200;
static constexpr int REFUSAL_SECONDS = 5;
static constexpr int DIRECTOR_CHECK_SECONDS = 30;

static pthread_mutex_t job_start_mutex = PTHREAD_MUTEX_INITIALIZER;

void set_job_key(SD_JCR* jcr, const char* key) {
    char* fresh = bstrdup(key ? key : "");
    MutexGuard guard(job_start_mutex);
    if (jcr->sd_auth_key) {
        explicit_bzero(jcr->sd_auth_key, strlen(jcr->sd_auth_key));
        bfree(jcr->sd_auth_key);
    }
    jcr->sd_auth_key = fresh;
}

void wake_job_start(SD_JCR* jcr) {
    MutexGuard guard(job_start_mutex);
    pthread_cond_broadcast(&jcr->job_start_wait);
}

// --- The job line ---------------------------------------------------------------------------------------------------

// Keeps a name that travelled without blanks.
static void keep_name(POOLMEM*& place, char* name) {
    unbash_spaces(name);
    if (!place) place = get_pool_memory(PM_NAME);
    pm_strcpy(place, name);
}

bool job_cmd(SD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    char Job[MAX_NAME_LENGTH], job_name[MAX_NAME_LENGTH], client[MAX_NAME_LENGTH], fileset[MAX_NAME_LENGTH];
    char md5[MAX_NAME_LENGTH], spool_size[30], key[MAX_KEY];
    uint32_t JobId, session, session_time;
    int32_t type, level, no_attributes, spool_attributes, spool_data, write_part, prefer_mounted, rerunning, sd_client;
    int status = bsscanf(dir->msg,
                         "JobId=%d job=%127s job_name=%127s client_name=%127s type=%d level=%d FileSet=%127s NoAttr=%d "
                         "SpoolAttr=%d FileSetMD5=%127s SpoolData=%d WritePartAfterJob=%d PreferMountedVols=%d "
                         "SpoolSize=%29s rerunning=%d VolSessionId=%d VolSessionTime=%d sd_client=%d "
                         "Authorization=%199s\n",
                         &JobId, Job, job_name, client, &type, &level, fileset, &no_attributes, &spool_attributes, md5,
                         &spool_data, &write_part, &prefer_mounted, spool_size, &rerunning, &session, &session_time,
                         &sd_client, key);
    if (status != 19) {
        Mmsg(jcr->errmsg, "%.*s", shown_length(dir->msg), dir->msg); // the director logs the answer
        dir->fsend("3915 Bad Job command. stat=%d CMD: %s\n", status, jcr->errmsg);
        jcr->setJobStatus(JS_ERROR_TERMINATED);
        return false;
    }

    jcr->rerunning = rerunning != 0;
    jcr->sd_client = sd_client != 0;
    jcr->VolSessionId = jcr->rerunning ? session : newVolSessionId();
    jcr->VolSessionTime = jcr->rerunning ? session_time : VolSessionTime;
    jcr->set_job_name(Job);
    jcr->attribute_prefix = 0;
    keep_name(jcr->job_name, job_name);
    keep_name(jcr->client_name, client);
    keep_name(jcr->fileset_name, fileset);
    keep_name(jcr->fileset_md5, md5);
    jcr->setJobType(type);
    jcr->setJobLevel(level);
    jcr->no_attributes = no_attributes != 0;
    jcr->spool_attributes = spool_attributes != 0;
    jcr->spool_data = spool_data != 0;
    jcr->spool_size = str_to_int64(spool_size);
    jcr->write_part_after_job = write_part != 0;
    jcr->PreferMountedVols = prefer_mounted != 0;
    jcr->authenticated = false;

    // The job that calls another storage daemon gets that one's key from the director; all others get a fresh one.
    if (!jcr->sd_client) {
        char seed[MAX_NAME_LENGTH];
        bsnprintf_unchecked(seed, sizeof(seed), "%p%d", static_cast<void*>(jcr), JobId);
        make_session_key(key, seed, true);
    }
    set_job_key(jcr, key);
    jcr->JobId = JobId; // from now on others find the job
    dir->fsend("3000 OK Job SDid=%u SDtime=%u Authorization=%s\n", jcr->VolSessionId, jcr->VolSessionTime,
               jcr->sd_client ? "xxx" : key);
    explicit_bzero(dir->msg, strlen(dir->msg));
    explicit_bzero(key, sizeof(key));

    new_plugins(jcr);
    generate_daemon_event(jcr, "JobStart");
    generate_plugin_event(jcr, bsdEventJobStart, const_cast<char*>("JobStart"));
    return true;
}

// --- The file daemon's arrival --------------------------------------------------------------------------------------

void set_calls_client(SD_JCR* jcr, bool calls) {
    MutexGuard guard(job_start_mutex);
    jcr->sd_calls_client = calls;
}

// Somebody may bring the data of this job now. A job that calls its client or another storage daemon itself waits for
// nobody: whoever comes carries the questions of one daemon to the other. Taken under the job-start mutex.
static bool is_open_to_callers(const SD_JCR* jcr) {
    return !jcr->authenticated && !jcr->sd_client && !jcr->sd_calls_client && jcr->sd_auth_key && *jcr->sd_auth_key;
}

static bool copy_awaited_key(SD_JCR* jcr, char (&key)[MAX_KEY]) {
    MutexGuard guard(job_start_mutex);
    if (!is_open_to_callers(jcr)) return false;
    bstrncpy(key, jcr->sd_auth_key);
    return true;
}

static bool awaits(const SD_JCR* jcr, const char* key) {
    return is_open_to_callers(jcr) && strcmp(jcr->sd_auth_key, key) == 0 && !jcr->is_job_canceled();
}

// Gives a connection that has logged in with this key to its job. False: the job waits no longer.
static bool hand_over(SD_JCR* jcr, const char* key, BSOCK* fd, int fd_version, int sd_version) {
    MutexGuard guard(job_start_mutex);
    if (!awaits(jcr, key)) return false;
    fd->set_jcr(jcr);
    jcr->lock();
    bool is_free = !jcr->file_bsock;
    if (is_free) jcr->file_bsock = fd;
    jcr->unlock();
    if (!is_free) {
        fd->set_jcr(nullptr);
        return false;
    }
    jcr->FDVersion = fd_version;
    jcr->SDVersion = sd_version;
    if (sd_version > 0) jcr->sd_client = true;
    jcr->authenticated = true;
    pthread_cond_broadcast(&jcr->job_start_wait);
    return true;
}

// Whoever knows a job's name may call: until the key is proved, nothing here touches the job.
void handle_filed_connection(BSOCK* fd, const char* job_name, int fd_version, int sd_version) {
    JcrRef ref(get_jcr_by_full_name(job_name));
    SD_JCR* jcr = ref ? sd(ref.get()) : nullptr;
    char key[MAX_KEY] = "";
    bool taken = false;
    if (!jcr || jcr->JobId == 0) {
        if (may_report_visitor())
            Jmsg(nullptr, M_FATAL, 0, "FD connect failed: Job name not found: %s\n", shown_name(job_name));
        pause_after_refusal(REFUSAL_SECONDS); // names aren't to be found out by trying
    } else if (jcr->authenticated) {
        if (may_report_visitor()) {
            Jmsg(nullptr, M_FATAL, 0, "Hey!!!! JobId %u Job %s already authenticated.\n", jcr->JobId.get(), jcr->Job);
        }
        pause_after_refusal(REFUSAL_SECONDS);
    } else {
        const bool may_call = copy_awaited_key(jcr, key);
        ref.reset(); // a caller who falls silent mustn't keep a job that is cancelled meanwhile, with its device
        auto is_awaited = [&] {
            JcrRef job(get_jcr_by_full_name(job_name));
            MutexGuard guard(job_start_mutex);
            return job && awaits(sd(job.get()), key);
        };
        if (may_call && authenticate_filed(nullptr, fd, key, fd_version, is_awaited)) {
            JcrRef job(get_jcr_by_full_name(job_name));
            taken = job && hand_over(sd(job.get()), key, fd, fd_version, sd_version);
        }
        if (!taken && may_report_visitor()) Jmsg(nullptr, M_FATAL, 0, "Unable to authenticate File daemon\n");
    }
    explicit_bzero(key, sizeof(key));
    if (!taken) fd->destroy();
}

// Until the file daemon has come, the job was cancelled, or the time is over.
static void wait_for_file_daemon(SD_JCR* jcr) {
    const timespec deadline = deadline_in(me->ClientConnectTimeout);
    MutexGuard guard(job_start_mutex);
    for (bool is_over = false; !is_over && !jcr->authenticated; end_without_director(jcr)) {
        if (jcr->is_job_canceled()) break;
        const timespec look = deadline_in(DIRECTOR_CHECK_SECONDS);
        is_over = look.tv_sec >= deadline.tv_sec;
        pthread_cond_clockwait(&jcr->job_start_wait, &job_start_mutex, CLOCK_MONOTONIC, is_over ? &deadline : &look);
    }
    DMSG(50, "Auth=%d canceled=%d\n", jcr->authenticated.get(), jcr->is_job_canceled());
}

// This daemon has called the file daemon ("client"), which now says its hello. False: the job has a message.
static bool greet_called_client(SD_JCR* jcr) {
    BSOCK* fd = jcr->file_bsock;
    if (!fd) {
        Jmsg(jcr, M_FATAL, 0, "Client socket not open. Could not connect to Client.\n");
        return false;
    }
    bool received = false;
    for (int second = 0; second < 60 && !received && !fd->is_stop() && !jcr->is_job_canceled(); second++) {
        received = fd->wait_data_intr(1) > 0 && fd->recv() > 0;
    }
    if (!received) {
        Jmsg(jcr, M_FATAL, 0, "Recv request to Client failed. ERR=%s\n", fd->bstrerror());
        return false;
    }
    char Job[MAX_NAME_LENGTH];
    if (bsscanf(fd->msg, "Hello Dozuze SD: Start Job %127s %d %d", Job, &jcr->FDVersion, &jcr->SDVersion) != 3) {
        Jmsg(jcr, M_FATAL, 0, "Bad Hello from Client: %s.\n", shown_name(fd->msg));
        return false;
    }
    if (jcr->authenticated || !authenticate_filed(jcr, fd, jcr->sd_auth_key, jcr->FDVersion, [] { return true; })) {
        Jmsg(jcr, M_FATAL, 0, "Unable to authenticate File daemon\n");
        return false;
    }
    jcr->authenticated = true;
    return true;
}

// --- The run --------------------------------------------------------------------------------------------------------

bool run_cmd(SD_JCR* jcr) {
    if (jcr->no_client_used()) {
        set_job_key(jcr, nullptr);
        do_vbackup(jcr);
        return false;
    }
    jcr->sendJobStatus(JS_WAIT_FD);
    if (jcr->sd_calls_client) {
        greet_called_client(jcr);
    } else if (!jcr->sd_client) {
        wait_for_file_daemon(jcr);
    }
    set_job_key(jcr, nullptr);
    if (jcr->authenticated && !jcr->is_job_canceled()) run_job(jcr);
    return false;
}

bool response(SD_JCR* jcr, BSOCK* socket, const char* expected, const char* command) {
    if (socket->is_error()) return false;
    if (socket->recv() <= 0) {
        Jmsg(jcr, M_FATAL, 0, "Socket error on %s command: ERR=%s\n", command, socket->bstrerror());
        return false;
    }
    if (strcmp(socket->msg, expected) == 0) return true;
    Jmsg(jcr, M_FATAL, 0, "Bad response to %s command: wanted %s, got %s\n", command, expected, socket->msg);
    return false;
}

// The other storage daemon sends what this one writes.
static void receive_copy(SD_JCR* jcr) {
    jcr->session_opened = true;
    if (!response(jcr, jcr->file_bsock, "3000 OK data\n", "Append data")) {
        Jmsg(jcr, M_FATAL, 0, "Append data not accepted\n");
    } else if (append_data_cmd(jcr)) {
        append_end_session(jcr);
    }
}

// This daemon reads and sends to the other one.
static void send_copy(SD_JCR* jcr) {
    jcr->session_opened = true;
    read_data_cmd(jcr);
    if (!response(jcr, jcr->file_bsock, "3000 OK data\n", "Data received")) {
        Jmsg(jcr, M_FATAL, 0, "Read data not accepted\n");
    }
    jcr->file_bsock->signal(BNET_EOD);
}

// A file daemon that dies before it has closed its session leaves half a job.
static void serve_file_daemon(SD_JCR* jcr) {
    do_client_commands(jcr);
    if (jcr->session_opened && jcr->file_bsock->errors != 0 && !jcr->is_job_canceled()) {
        Jmsg(jcr, M_FATAL, 0, "The connection to the File daemon ended inside a session. ERR=%s\n",
             jcr->file_bsock->bstrerror());
    }
}

void report_job_end(SD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    jcr->end_time = time(nullptr);
    dequeue_messages(jcr);
    jcr->setJobStatus(JS_TERMINATED); // unless it has failed
    generate_daemon_event(jcr, "JobEnd");
    generate_plugin_event(jcr, bsdEventJobEnd);
    dir->fsend("3099 Job %s end JobStatus=%d JobFiles=%d JobBytes=%llu JobErrors=%u\n", jcr->Job, jcr->getJobStatus(),
               jcr->JobFiles.get(), jcr->JobBytes.get(), jcr->JobErrors.get());
    dir->signal(BNET_EOD);
    free_plugins(jcr);
}

void run_job(SD_JCR* jcr) {
    jcr->dir_bsock->fsend("3010 Job %s start\n", jcr->Job);
    jcr->start_time = jcr->run_time = time(nullptr);
    jcr->sendJobStatus(JS_RUNNING);
    if (jcr->is_JobType(JT_BACKUP) && jcr->sd_client) {
        receive_copy(jcr);
    } else if (jcr->is_JobType(JT_COPY) || jcr->is_JobType(JT_MIGRATE)) {
        send_copy(jcr);
    } else {
        serve_file_daemon(jcr);
    }
    report_job_end(jcr);
}

// --- A director that has gone ---------------------------------------------------------------------------------------

// Of a job that waits for its file daemon nobody else notices it, and no later director can cancel the job.
static void end_jobs_without_director(watchdog_t*) {
    JCR* jcr;
    foreach_jcr(jcr) {
        if (jcr->end_time != 0 || jcr->is_job_canceled()) continue;
        jcr->lock();
        const bool has_gone = has_lost_director(jcr);
        for (BSOCK* socket : {jcr->file_bsock, jcr->store_bsock}) {
            if (!has_gone || !socket) continue;
            socket->set_terminated();
            socket->set_timed_out();
        }
        jcr->unlock();
        if (!has_gone) continue;
        Qmsg(jcr, M_FATAL, 0, "Lost the connection to the Director.\n");
        jcr->setJobStatus(JS_FATAL_ERROR);
        jcr->my_thread_send_signal(SIGUSR2);
    }
}

void watch_directors(utime_t interval) {
    watchdog_t* watch = new_watchdog();
    watch->one_shot = false;
    watch->interval = interval;
    watch->callback = end_jobs_without_director;
    register_watchdog(watch);
}

// --- The end of the record ------------------------------------------------------------------------------------------

void stored_free_jcr(JCR* record) {
    SD_JCR* jcr = sd(record);
    if (jcr->dir_bsock) {
        jcr->dir_bsock->signal(BNET_EOD);
        jcr->dir_bsock->signal(BNET_TERMINATE);
    }
    jcr->free_bsock(jcr->store_bsock);
    jcr->free_bsock(jcr->file_bsock);
    free_and_null_pool_memory(jcr->job_name);
    free_and_null_pool_memory(jcr->fileset_name);
    free_and_null_pool_memory(jcr->fileset_md5);
    free_and_null_pool_memory(jcr->attribute_line);
    discard_attribute_spool(jcr);
    free_bsr(jcr->bsr);
    jcr->bsr = nullptr;
    free_restore_volume_list(jcr);
    if (jcr->RestoreBootstrap) {
        unlink(jcr->RestoreBootstrap);
        free_and_null_pool_memory(jcr->RestoreBootstrap);
    }
    pthread_cond_destroy(&jcr->job_start_wait);
    DCR* writing = jcr->dcr;
    DCR* reading = jcr->read_dcr;
    if (writing) free_dcr(writing);
    if (reading && reading != writing) free_dcr(reading);
    delete jcr->dcrs;
    jcr->dcrs = nullptr;
    free_stores(jcr->read_stores);
    free_stores(jcr->append_stores);
    release_reserve_messages(jcr);
    delete jcr->cloudflist;
    jcr->cloudflist = nullptr;
    if (jcr->JobId != 0 && me) {
        write_state_file(me->working_directory, "dozuzedevice", get_first_port_host_order(me->sdaddrs));
    }
}
