// The orderly stop: no new work, an end for the jobs that run, the state file, and then as much of the rest as nobody
// uses any more.
#include <semaphore.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <ctime>
#include <string>

#include "director/config/generation.h"
#include "director/console/console.h"
#include "director/director.h"
#include "director/job/jobs.h"
#include "lib/core/system.h"
#include "lib/core/timers.h"
#include "lib/crypto/crypto.h"
#include "lib/messages/deliver.h"
#include "lib/messages/report.h"
#include "lib/net/address.h"
#include "lib/process/crash.h"
#include "lib/process/plugin.h"
#include "lib/process/process.h"

namespace {

std::atomic<bool> stopping;
std::atomic<bool> serving;

// Where the pid file lies. A reload may name another folder or port meanwhile.
std::string pid_folder;
int pid_port;

constexpr int JOB_END_LIMIT = 30; // seconds that running jobs get
sem_t jobs_ended;

// Tells both daemons of every job, and wakes its threads. Each job on a thread of its own: a daemon may not answer.
void cancel_all_jobs() {
    JCR* jcr;
    foreach_jcr(jcr) {
        if (jcr->JobId != 0) {
            // An operator's cancel needs no mail, but nobody knows of this one.
            if (!jcr->is_job_canceled()) Qmsg(jcr, M_ERROR, 0, "The director was stopped before this job had ended.\n");
            jcr->setJobStatus(JS_CANCELED);
            cancel_job_later(dir(jcr));
        }
    }
    endeach_jcr(jcr);
}

void* end_jobs(void*) {
    set_jcr_in_tsd(NO_JCR_MARKER);
    cancel_all_jobs();
    term_job_server(); // waits for its workers
    sem_post(&jobs_ended);
    return nullptr;
}

void end_jobs_in_time() {
    sem_init(&jobs_ended, 0, 0);
    pthread_t thread;
    if (pthread_create(&thread, nullptr, end_jobs, nullptr) != 0) {
        return;
    }
    pthread_detach(thread);
    timespec limit;
    clock_gettime(CLOCK_REALTIME, &limit);
    limit.tv_sec += JOB_END_LIMIT;
    while (sem_timedwait(&jobs_ended, &limit) != 0 && errno == EINTR) {
    }
}

// After a crash another thread's locks may never be given back, so only the file goes that would stop the next start.
[[noreturn]] void leave_after_crash(int status) {
    delete_pid_file(pid_folder.c_str(), DAEMON_NAME, pid_port);
    _exit(status);
}

} // namespace

void begin_daemon_files() {
    pid_folder = director->piddirectory;
    pid_port = get_first_port_host_order(director->diraddresses);
    create_pid_file(pid_folder.c_str(), DAEMON_NAME, pid_port);
    atexit([] { delete_pid_file(pid_folder.c_str(), DAEMON_NAME, pid_port); }); // when the start fails later on
    read_state_file(director->workingdirectory, DAEMON_NAME, pid_port);
}

void note_serving() {
    serving = true;
}

bool is_stopping() {
    return stopping;
}

void terminate_dird(int status) {
    if (stopping.exchange(true)) {
        bmicrosleep(2, 0);
        _exit(1);
    }
    if (already_dead != 0 && already_dead != SIGTERM) {
        leave_after_crash(status);
    }
    debug_level = 0;
    if (serving) {
        term_ua_server();
        term_scheduler();
        end_jobs_in_time();
    }
    generate_daemon_event(nullptr, "Exit");
    if (!pid_folder.empty()) {
        write_state_file(director->workingdirectory, DAEMON_NAME, get_first_port_host_order(director->diraddresses));
        delete_pid_file(pid_folder.c_str(), DAEMON_NAME, pid_port);
    }
    if (!free_configuration()) { // a job or a session is still at work, and with it all that it uses
        _exit(status);           // without the streams' leave: one of them may wait for a program that hangs
    }
    stop_watchdog(); // its last timers have gone with the last job and session
    unload_plugins();
    bfree_and_null(runjob);
    bfree_and_null(configfile);
    term_msg();
    cleanup_crypto();
    close_memory_pool();
    sm_dump(false, false);
    exit(status);
}
