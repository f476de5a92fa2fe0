// The orderly end: no new connections, an end for the jobs that run, the state file, and then as much of the rest as
// nobody uses any more. An administrator's service manager waits for it, so it never takes longer than three seconds.
#include <semaphore.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <ctime>

#include "config/parse_conf.h"
#include "lib/core/system.h"
#include "lib/core/timers.h"
#include "lib/crypto/crypto.h"
#include "lib/messages/deliver.h"
#include "lib/net/address.h"
#include "lib/net/server.h"
#include "lib/process/plugin.h"
#include "lib/process/process.h"
#include "storage/daemon/commands.h"
#include "storage/daemon/reservation/reservation.h"
#include "storage/daemon/reservation/volume_list.h"
#include "storage/storage.h"

static constexpr char program[] = "dozuzedevice";
static constexpr int64 GRACE_MILLISECONDS = 1200; // for jobs to write their last block and to say how they ended
static constexpr int64 FINAL_MILLISECONDS = 500;  // more, after their directors' connections were cut too

static std::atomic<bool> stopping;
static std::atomic<bool> has_files;
static std::atomic<bool> serving;
static workq_t dird_workq;
static pthread_t server_tid;
static sem_t listener_ended;

void begin_daemon_files() {
    int port = get_first_port_host_order(me->sdaddrs);
    create_pid_file(me->pid_directory, program, port);
    read_state_file(me->working_directory, program, port);
    has_files = true;
}

void serve_connections() {
    sem_init(&listener_ended, 0, 0);
    server_tid = pthread_self();
    serving = true;
    // A job keeps its worker while it waits for a device or a client, and what brings it on comes over another
    // connection: with any limit here enough jobs would stand still for good. How many run is limited by the directors
    // and the devices, how many connections there are by the system.
    bnet_thread_server(me->sdaddrs, INT_MAX, &dird_workq, handle_connection_request);
    if (!stopping) exit(1);
    sem_post(&listener_ended); // all its workers have ended
    for (;;) pause();          // the thread that stops the daemon ends the process
}

// --- Jobs -----------------------------------------------------------------------------------------------------------

static bool listener_ends_within(int64 milliseconds) {
    timespec limit;
    clock_gettime(CLOCK_REALTIME, &limit);
    int64 nanoseconds = limit.tv_nsec + milliseconds % 1000 * 1000000;
    limit.tv_sec += milliseconds / 1000 + nanoseconds / 1000000000;
    limit.tv_nsec = nanoseconds % 1000000000;
    int status;
    while ((status = sem_timedwait(&listener_ended, &limit)) != 0 && errno == EINTR) {
    }
    if (status == 0) sem_post(&listener_ended); // for the next who asks
    return status == 0;
}

// Ends all jobs, and the connections that carry none. With the last step the jobs lose their director too, which until
// then hears how they ended.
static void interrupt_all(bool last_step) {
    JCR* jcr;
    foreach_jcr(jcr) {
        if (jcr->JobId != 0) jcr->setJobStatus(JS_CANCELED);
        interrupt_job(sd(jcr), last_step || jcr->JobId == 0);
    }
    endeach_jcr(jcr);
}

// A thread of its own, since a job in trouble may keep a device's mutex for long.
static void* interrupt_in_steps(void*) {
    set_jcr_in_tsd(NO_JCR_MARKER);
    interrupt_all(false);
    if (!listener_ends_within(GRACE_MILLISECONDS)) interrupt_all(true);
    return nullptr;
}

// True: no thread works with the daemon's records any more, and all of them are released.
static bool end_connections() {
    if (!serving) return false; // the main thread is still preparing
    bnet_stop_thread_server(server_tid);
    pthread_t thread;
    if (pthread_create(&thread, nullptr, interrupt_in_steps, nullptr) != 0) return false;
    if (!listener_ends_within(GRACE_MILLISECONDS + FINAL_MILLISECONDS) || !is_init_done()) return false;
    pthread_join(thread, nullptr);
    finish_releases();
    return true;
}

// --- The end --------------------------------------------------------------------------------------------------------

static void free_devices() {
    for (DEVRES* resource = next_device(nullptr); resource; resource = next_device(resource)) {
        if (!resource->dev) {
            DMSG(10, "No dev structure %s\n", resource->device_name);
            continue;
        }
        resource->dev->clear_volhdr();
        resource->dev->term();
        resource->dev = nullptr;
    }
}

static void write_files() {
    int port = get_first_port_host_order(me->sdaddrs);
    write_state_file(me->working_directory, program, port);
    delete_pid_file(me->pid_directory, program, port);
}

void terminate_stored(int signal) {
    if (stopping.exchange(true)) {
        bmicrosleep(2, 0);
        _exit(1);
    }
    if (already_dead != 0 && already_dead != SIGTERM) { // a crash: other threads' locks may never be given back
        if (has_files) delete_pid_file(me->pid_directory, program, get_first_port_host_order(me->sdaddrs));
        _exit(signal);
    }
    debug_level = 0;
    bool only_tested = !has_files;
    bool alone = only_tested || end_connections();
    if (has_files) write_files();
    if (!alone) {
        fflush(nullptr);
        _exit(signal);
    }
    if (!only_tested) {
        stop_watchdog();
        unload_plugins();
        free_volume_lists();
        free_devices();
    }
    bfree_and_null(configfile);
    if (config) {
        config->free_resources();
        delete config;
        config = nullptr;
    }
    term_msg();
    cleanup_crypto();
    term_reservations_lock();
    close_memory_pool();
    sm_dump(false, false);
    exit(signal);
}
