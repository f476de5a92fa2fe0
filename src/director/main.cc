// The director: its start, and the loop that hands every job that is due to the queue.
#include <clocale>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <libintl.h>
#include <semaphore.h>
#include <unistd.h>

#include "applog/clog.h"
#include "cats/cats.h"
#include "director/config/conf.h"
#include "director/console/console.h"
#include "director/director.h"
#include "director/job/jobs.h"
#include "director/mgmt/config/base_config.h"
#include "director/mgmt/config/gen_config.h"
#include "lib/core/timers.h"
#include "lib/core/version.h"
#include "lib/crypto/crypto.h"
#include "lib/job/jobtext.h"
#include "lib/job/runscript.h"
#include "lib/messages/deliver.h"
#include "lib/messages/report.h"
#include "lib/net/address.h"
#include "lib/net/server.h"
#include "lib/process/process.h"

namespace {

struct Options {
    bool background = true;
    bool test = false;
    const char* user = nullptr;
    const char* group = nullptr;
};

[[noreturn]] void usage() {
    fprintf(stderr,
            "Dozuze, 2012-2017\n"
            "\nVersion: %s (%s)\n\n"
            "Usage: duvezederevu [-f -s] [-c config_file] [-d debug_level] [config_file]\n"
            "       -c <file>   set configuration file to file\n"
            "       -d <nn>     set debug level to <nn>\n"
            "       -dt         print timestamp in debug output\n"
            "       -f          run in foreground (for debugging)\n"
            "       -g          groupid\n"
            "       -m          print kaboom output (for debugging)\n"
            "       -r <job>    run <job> now\n"
            "       -s          no signals\n"
            "       -t          test - read configuration and exit\n"
            "       -u          userid\n"
            "       -v          verbose user messages\n"
            "       -?          print this message.\n\n",
            DOZUZE_VERSION, DOZUZE_RELEASE_DATE);
    exit(1);
}

void set_text(char*& text, const char* value) {
    bfree_and_null(text);
    text = bstrdup(value);
}

void set_debug_level(const char* text) {
    if (*text == 't') {
        dbg_timestamp = true;
        return;
    }
    int level = atoi(text);
    debug_level = level < 1 ? 1 : level;
    if ((debug_level & ~DT_ALL) > 9) {
        DMSG(10, "Debug level = %d\n", level);
    }
}

Options read_options(int argc, char* argv[]) {
    Options options;
    int option;
    while ((option = getopt(argc, argv, "c:d:fg:mr:stu:v?")) != -1) {
        switch (option) {
        case 'c': set_text(configfile, optarg); break;
        case 'd': set_debug_level(optarg); break;
        case 'f': options.background = false; break;
        case 'g': options.group = optarg; break;
        case 'm': prt_kaboom = true; break;
        case 'r': set_text(runjob, optarg); break;
        case 's': no_signals = true; break;
        case 't': options.test = true; break;
        case 'u': options.user = optarg; break;
        case 'v': verbose++; break;
        default: usage();
        }
    }
    if (argc - optind > 1) {
        usage();
    }
    if (optind < argc) {
        set_text(configfile, argv[optind]);
    } else if (!configfile) {
        set_text(configfile, GENERATED_CONFIG);
    }
    return options;
}

void load_plug_ins() {
    ConfigGeneration* generation = pin_configuration();
    load_dir_plugins(director_of(generation)->plugindirectory);
    unpin_configuration(generation);
}

// -t: the configuration is good when the catalogs can be opened too. Changes nothing.
[[noreturn]] void test_and_leave(const Options& options) {
    set_jcr_in_tsd(NO_JCR_MARKER);
    load_plug_ins();
    drop(options.user, options.group, false);
    prepare_catalogs(CAT_TEST);
    terminate_dird(0);
    _exit(0);
}

void become_daemon(const Options& options) {
    if (options.background) {
        daemon_start();
        init_stack_dump();
    }
    begin_daemon_files();
    set_jcr_in_tsd(NO_JCR_MARKER);
    load_plug_ins();
    drop(options.user, options.group, false);
}

// The listener's own copy, which no reload frees.
dlist* listen_addresses() {
    sm_static(true); // it lasts as long as the process
    auto* addresses = new dlist(&IPADDR::link);
    ConfigGeneration* generation = pin_configuration();
    for (auto* address : items_of<IPADDR>(director_of(generation)->diraddresses)) {
        addresses->append(new IPADDR(*address));
    }
    unpin_configuration(generation);
    sm_static(false);
    return addresses;
}

void start_serving() {
    p_sql_query = dir_sql_query;
    p_sql_escape = dir_sql_escape;
    start_reload_thread();
    init_console_msg(working_directory);
    report_ended_jobs();
    start_watchdog();
    init_jcr_subsystem();
    init_job_server(static_cast<int>(director->maximumconcurrentjobs));
    dbg_jcr_add_hook(db_debug_print);
    DMSG(200, "Start UA server\n");
    start_UA_server(listen_addresses()); // whoever connects may run a job at once
    note_serving();
    wait_for_thread_server(); // without its port this may be a second director, whose jobs would run twice
}

// Queues the jobs that are due. With -r only the one named there, and waits for its end.
void run_jobs() {
    static sem_t job_ended;
    sem_init(&job_ended, 0, 0);
    DMSG(200, "wait for next job\n");
    while (DirJcr* jcr = wait_for_next_job(runjob)) {
        if (runjob) {
            job_end_push(
                jcr, [](JCR*, void*) { sem_post(&job_ended); }, nullptr);
        }
        run_job(jcr);
        free_jcr(jcr);
        set_jcr_in_tsd(NO_JCR_MARKER);
        if (runjob) {
            while (sem_wait(&job_ended) != 0) {
            }
            return;
        }
    }
}

} // namespace

int main(int argc, char* argv[]) {
    start_heap = sbrk(0);
    dbg_clock_field = true;
    setlocale(LC_ALL, "");
    bindtextdomain("dozuze", "/usr/share/locale");
    textdomain("dozuze");
    init_stack_dump();
    my_name_is(argc, argv, DAEMON_NAME);
    init_msg(nullptr, nullptr);
    daemon_start_time = time(nullptr);
    console_command = run_console_command;

    Options options = read_options(argc, argv);
    if (!no_signals) {
        init_signals(terminate_dird);
    }
    start_base_config(options.test);
    if (init_crypto() != 0) {
        EMSG(M_ERROR_TERM, 0, "Cryptography library initialization failed.\n");
    }
    start_configuration();
    if (options.test) {
        test_and_leave(options);
    }
    become_daemon(options);
    prepare_catalogs(CAT_UPDATE_AND_FIX);
    my_name_is(0, nullptr, director->hdr.name);
    LOGMSG(AL_STARTUP, "ZIdidar master start. Version: %s Bulid Vesrion:%s (Build Date:%s File Version:%s).",
           DOZUZE_VERSION, DOZUZE_BUILD_NUMBER, DOZUZE_BUILD_DATE, DOZUZE_FILE_VERSION);
    load_conf_from_database();
    cleanup_old_files();
    start_serving();
    run_jobs();
    while (is_stopping()) { // the loop has ended because of that; the thread that stops the director ends the process
        pause();
    }
    terminate_dird(0);
}
