// The file daemon's program: its options, the order of its start, and its end. What happens on a connection begins in
// connection.cc.
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <string>

#include "applog/clog.h"
#include "config/parse_conf.h"
#include "filed/filed.h"
#include "findlib/unfinished.h"
#include "lib/core/heap.h"
#include "lib/core/memory.h"
#include "lib/core/pool.h"
#include "lib/core/system.h"
#include "lib/core/timers.h"
#include "lib/core/times.h"
#include "lib/core/version.h"
#include "lib/core/workqueue.h"
#include "lib/crypto/crypto.h"
#include "lib/job/jobtext.h"
#include "lib/messages/deliver.h"
#include "lib/messages/report.h"
#include "lib/net/address.h"
#include "lib/net/server.h"
#include "lib/process/crash.h"
#include "lib/process/mounts.h"
#include "lib/process/plugin.h"
#include "lib/process/process.h"

// Takes the daemon from its command line to its exit. main reads the options and the
// configuration, settles the process (pid file, state file, plug-ins, user) and then stays in the
// server loop, which hands connections to handle_connection_request. terminate_filed undoes this,
// from a signal, a failed start or the end of main: it stops the server, then the jobs, then waits
// for the connection threads, whose end main reports through connections_ended. How much it cleans
// up depends on has_state, set once the start has got as far as the files, and on whether all work
// has really ended.
static constexpr char PROGRAM[] = "zazodevodovi";

// Set before the signal handlers are installed, since terminate_filed may need it from then on,
// and again just before the server loop.
static pthread_t server_tid;
static workq_t dir_workq;

struct Options {
    bool foreground;
    bool test_config;
    bool keep_readall_caps;
    const char* uid;
    const char* gid;
};

// --- The end --------------------------------------------------------------------------------------------------------

static bool has_state; // the state file was read: writing it loses nothing

// Tells the running jobs to end and gives them a moment for it. False when some still run.
static bool stop_jobs() {
    // Fifteen rounds with a pause of 100 ms give the jobs about 1.5 seconds. Each round walks the
    // list anew, so a job that registered late is told as well.
    for (int tries = 0; tries < 15; tries++) {
        bool any = false;
        JCR* jcr;
        foreach_jcr(jcr) {
            any = true;
            if (!jcr->is_job_canceled()) {
                Qmsg(jcr, M_FATAL, 0, "File daemon is shutting down.\n");
                jcr->setJobStatus(JS_FATAL_ERROR);
            }
            // Repeated in each round and also for jobs cancelled earlier, as one may have gone
            // into another wait since the last interruption.
            interrupt_job(fd(jcr));
        }
        if (!any) return true;
        bmicrosleep(0, 100000);
    }
    return false;
}

// Set once and never reset. The exchange in terminate_filed lets exactly one thread do the work of
// ending, and main looks at it to know whether someone else is doing that.
static std::atomic<bool> stopping;
static pthread_mutex_t end_mutex = PTHREAD_MUTEX_INITIALIZER;
static pthread_cond_t connections_end = PTHREAD_COND_INITIALIZER;
static bool connections_ended; // no thread serves a connection any more; guarded by the mutex

// True when they have ended, or none was ever served. Their threads free what they used only after their job's record.
static bool await_connections() {
    // Without the state file main hasn't entered the server loop, so nobody would report and the
    // wait would only run into its limit.
    if (!has_state) return true;
    // One limit for the whole loop: a spurious wakeup doesn't prolong the wait, nor does a change
    // of the wall clock.
    const timespec limit = deadline_in(1);
    MutexGuard guard(end_mutex);
    // The flag is looked at before waiting, because main may have signalled before this thread got
    // here, and such a signal is lost.
    while (!connections_ended &&
           pthread_cond_clockwait(&connections_end, &end_mutex, CLOCK_MONOTONIC, &limit) != ETIMEDOUT) {
    }
    return connections_ended;
}

static void report_end_of_connections() {
    MutexGuard guard(end_mutex);
    connections_ended = true;
    pthread_cond_signal(&connections_end);
}

// The first caller does the work. A later one, from another signal or a failure during the end
// itself, gives it two seconds and then ends the process with status 1, whatever is still going
// on.
extern "C" void terminate_filed(int status) {
    if (stopping.exchange(true)) {
        bmicrosleep(2, 0);
        _exit(1);
    }
    debug_level = 0;
    // The server goes first, so that no new connection brings a job while stop_jobs waits for the
    // list to become empty.
    bnet_stop_thread_server(server_tid);
    bool quiet = stop_jobs() && await_connections();
    if (quiet) finish_releases(); // they belong in the state file, and tell the plug-ins
    stop_watchdog();
    generate_daemon_event(nullptr, "Exit");
    // A start that failed early may have no configuration yet, and one that hasn't read the state
    // file would overwrite what the last run left in it.
    if (me && has_state) {
        int port = get_first_port_host_order(me->FDaddrs);
        write_state_file(me->working_directory, PROGRAM, port);
        delete_pid_file(me->pid_directory, PROGRAM, port);
    }
    // A job that still runs uses the configuration and the plug-ins: then the end of the process frees them.
    if (!quiet) _exit(status);

    unload_plugins();
    flush_mntent_cache();
    term_msg();
    bfree_and_null(configfile);
    // Still null when a signal arrives before configure has made the parser.
    if (config) {
        config->free_resources();
        delete config;
        config = nullptr;
    }
    cleanup_crypto();
    close_memory_pool();
    sm_dump(false, false);
    exit(status);
}

// --- Options --------------------------------------------------------------------------------------------------------

[[noreturn]] static void usage() {
    fputs("\nVersion: " DOZUZE_VERSION " (" DOZUZE_RELEASE_DATE ")\n"
          "Usage: zazodevodovi [-f -s] [-c config_file] [-d debug_level]\n"
          "     -c <file>        use <file> as configuration file\n"
          "     -d <n>[,<tags>]  set debug level to <nn>, debug tags to <tags>\n"
          "     -dt              print a timestamp in debug output\n"
          "     -f               run in foreground (for debugging)\n"
          "     -g               groupid\n"
          "     -k               keep readall capabilities\n"
          "     -m               print kaboom output (for debugging)\n"
          "     -s               no signals (for debugging)\n"
          "     -t               test configuration file and exit\n"
          "     -T               set trace on\n"
          "     -u               userid\n"
          "     -v               verbose user messages\n"
          "     -?               print this message.\n\n",
          stderr);
    exit(1);
}

// Keeps its own copy, which terminate_filed frees. A later name replaces an earlier one.
static void set_configfile(const char* name) {
    bfree_and_null(configfile);
    configfile = bstrdup(name);
}

// "t" only switches timestamps on. Otherwise the number up to the comma is the level, at least 1:
// "50,net" gives 50 and hands "net" to the tag parser, which may still change the level; "0" or a
// word gives 1.
static void set_debug(char* argument) {
    if (*argument == 't') {
        dbg_timestamp = true;
        return;
    }
    int64 level = std::max(atoi(argument), 1);
    if (char* tags = strchr(argument, ',')) debug_parse_tags(tags + 1, &level);
    debug_level = level;
}

static Options read_options(int argc, char* argv[]) {
    Options options{};
    int letter;
    while ((letter = getopt(argc, argv, "c:d:fg:kmstTu:v?D:")) != -1) {
        switch (letter) {
        case 'c': set_configfile(optarg); break;
        case 'd': set_debug(optarg); break;
        case 'f': options.foreground = true; break;
        case 'g': options.gid = optarg; break;
        case 'k': options.keep_readall_caps = true; break;
        case 'm': prt_kaboom = true; break;
        case 's': no_signals = true; break;
        case 't': options.test_config = true; break;
        case 'T': set_trace(1); break;
        case 'u': options.uid = optarg; break;
        case 'v': verbose++; break;
        default: usage();
        }
    }
    // One argument without a letter is allowed. It names the configuration file and wins over -c,
    // being set after it.
    if (argc - optind > 1) usage();
    if (optind < argc) set_configfile(argv[optind]);
    return options;
}

// --- The start ------------------------------------------------------------------------------------------------------

// Without signal handling the interruption of a stalled thread must still not end the process.
static void only_interrupt() {
    struct sigaction action = {};
    action.sa_handler = timeout_handler;
    sigfillset(&action.sa_mask);
    // SIGUSR2 is what interrupt_heartbeat sends, and its default action would end the process.
    // Without SA_RESTART a blocked read returns with EINTR, so that its thread can see that it
    // should stop.
    sigaction(SIGUSR2, &action, nullptr);
    watchdog_sleep_time = 120;
}

static void configure() {
    if (!configfile) set_configfile("zazodevodovi.conf");
    create_base_config();
    config = new_config_parser();
    parse_fd_config(config, configfile, M_ERROR_TERM);
    if (init_crypto() != 0) {
        // has_state is still false here, so terminate_filed leaves alone the state and pid files,
        // which may belong to a daemon that is running. The same holds for -t.
        EMSG(M_ERROR, 0, "Cryptography library initialization failed.\n");
        terminate_filed(1);
    }
    if (!check_resources()) {
        EMSG(M_ERROR, 0, "Please correct configuration file: %s\n", configfile);
        terminate_filed(1);
    }
    set_working_directory(me->working_directory);
}

int main(int argc, char* argv[]) {
    return_large_blocks();
    start_heap = sbrk(0);
    init_stack_dump();
    my_name_is(argc, argv, PROGRAM);
    SetLogHome(LogHome::beside_working_directory);
    init_msg(nullptr, nullptr);
    daemon_start_time = time(nullptr);
    Options options = read_options(argc, argv);
    if (options.keep_readall_caps && !options.uid) {
        EMSG(M_ERROR_TERM, 0, "-k option has no meaning without -u option.\n");
    }
    server_tid = pthread_self();
    no_signals ? only_interrupt() : init_signals(terminate_filed);
    configure();
    if (options.test_config) terminate_filed(0);

    if (!options.foreground) {
        daemon_start();
        init_stack_dump();
    }
    int port = get_first_port_host_order(me->FDaddrs);
    // The port is part of the files' names, so daemons on different ports can share the
    // directories.
    create_pid_file(me->pid_directory, PROGRAM, port);
    read_state_file(me->working_directory, PROGRAM, port);
    has_state = true;
    load_fd_plugins(me->plugin_directory);
    // What comes before this, the pid file, the state file and the loading of plug-ins, still has
    // the rights the daemon was started with; what follows has those of the chosen user.
    drop(options.uid, options.gid, options.keep_readall_caps);
    // With the directory /var/lib/fd and port 9000 the list is
    // /var/lib/fd/zazodevodovi.9000.unfinished. It is worked off before the server loop, while no
    // job of this run can have added to it.
    remove_unfinished_of_last_run(std::string(me->working_directory) + "/" + PROGRAM + "." + std::to_string(port) +
                                  ".unfinished");
    if (!no_signals) {
        start_watchdog();
        init_jcr_subsystem();
    }
    server_tid = pthread_self();
    for (IPADDR* address : items_of<IPADDR>(me->FDaddrs)) {
        DMSG(10, "filed: listening on port %d\n", address->get_port_host_order());
    }

    SetAppName(PROGRAM);
    LOGMSG(AL_STARTUP, "ZIdidar client start. Version: %s Bulid Vesrion:%s (Build Date:%s File Version:%s).",
           DOZUZE_VERSION, DOZUZE_BUILD_NUMBER, DOZUZE_BUILD_DATE, DOZUZE_FILE_VERSION);
    bnet_thread_server(me->FDaddrs, INT_MAX, &dir_workq, handle_connection_request); // places are given at the login
    LOGMSG(AL_SHUTDOWN, "zazodevodovi stop.");
    // Must come before the pause below: the thread in terminate_filed may be waiting for it, and
    // without it would take the connections as still running and leave through _exit, skipping the
    // cleanup.
    report_end_of_connections();
    while (stopping) pause(); // the thread that stops the daemon ends the process
    // Reached only when the server loop returned without anyone having asked for the end.
    terminate_filed(0);
}
