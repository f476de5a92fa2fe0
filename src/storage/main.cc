// The storage daemon's start.
#include <libintl.h>
#include <pthread.h>
#include <unistd.h>

#include <clocale>
#include <cstdio>
#include <cstdlib>
#include <ctime>

#include "applog/clog.h"
#include "config/parse_conf.h"
#include "lib/core/heap.h"
#include "lib/core/timers.h"
#include "lib/core/version.h"
#include "lib/crypto/crypto.h"
#include "lib/messages/deliver.h"
#include "lib/process/process.h"
#include "storage/daemon/commands.h"
#include "storage/daemon/reservation/reservation.h"
#include "storage/daemon/reservation/volume_list.h"
#include "storage/daemon/sd_plugins.h"
#include "storage/storage.h"

static constexpr char program[] = "dozuzedevice";
static constexpr char config_name[] = "dozuzedevice.conf";

struct Options {
    bool foreground;
    bool test_config;
    const char* user;
    const char* group;
};

[[noreturn]] static void usage() {
    fprintf(stderr,
            "Version: %s (%s)\n\n"
            "Usage: dozuzedevice [options] [-c config_file] [config_file]\n"
            "        -c <file>   use <file> as configuration file\n"
            "        -d <nn>     set debug level to <nn>\n"
            "        -dt         print timestamp in debug output\n"
            "        -f          run in foreground (for debugging)\n"
            "        -g <group>  set groupid to group\n"
            "        -m          print kaboom output (for debugging)\n"
            "        -p          proceed despite I/O errors\n"
            "        -s          no signals (for debugging)\n"
            "        -t          test - read config and exit\n"
            "        -u <user>   userid to <user>\n"
            "        -v          verbose user messages\n"
            "        -?          print this message.\n\n",
            DOZUZE_VERSION, DOZUZE_RELEASE_DATE);
    exit(1);
}

static void set_configfile(const char* name) {
    bfree_and_null(configfile);
    configfile = bstrdup(name);
}

static void set_debug(const char* argument) {
    if (*argument == 't') {
        dbg_timestamp = true;
        return;
    }
    debug_level = atoi(argument);
    if (debug_level <= 0) debug_level = 1;
}

static Options read_options(int argc, char* argv[]) {
    Options options{};
    int letter;
    while ((letter = getopt(argc, argv, "c:d:fg:mpstu:v?")) != -1) {
        switch (letter) {
        case 'c': set_configfile(optarg); break;
        case 'd': set_debug(optarg); break;
        case 'f': options.foreground = true; break;
        case 'g': options.group = optarg; break;
        case 'm': prt_kaboom = true; break;
        case 'p': forge_on = true; break;
        case 's': no_signals = true; break;
        case 't': options.test_config = true; break;
        case 'u': options.user = optarg; break;
        case 'v': verbose++; break;
        default: usage();
        }
    }
    if (argc - optind > 1) usage();
    if (optind < argc) set_configfile(argv[optind]);
    if (!configfile) set_configfile(config_name);
    return options;
}

static void configure() {
    update_conf("dozuze-tmp.conf", config_name);
    config = new_config_parser();
    parse_sd_config(config, configfile, M_ERROR_TERM);
    if (init_crypto() != 0) EMSG(M_ERROR_TERM, 0, "Cryptography library initialization failed.\n");
    if (!check_resources()) EMSG(M_ERROR_TERM, 0, "Please correct configuration file: %s\n", configfile);
}

static void start_devices() {
    create_volume_lists();
    pthread_t thread;
    if (int error = pthread_create(&thread, nullptr, device_initialization, nullptr)) {
        berrno be;
        EMSG(M_ABORT, 0, "Unable to create thread. ERR=%s\n", be.bstrerror(error));
    }
}

int main(int argc, char* argv[]) {
    return_large_blocks();
    start_heap = sbrk(0);
    setlocale(LC_ALL, "");
    bindtextdomain("dozuze", "/usr/share/locale");
    textdomain("dozuze");
    init_stack_dump();
    my_name_is(argc, argv, program);
    init_msg(nullptr, nullptr);
    daemon_start_time = time(nullptr);

    Options options = read_options(argc, argv);
    if (!no_signals) init_signals(terminate_stored);
    configure();
    init_reservations_lock();
    if (options.test_config) terminate_stored(0);

    my_name_is(0, nullptr, me->hdr.name);
    if (!options.foreground) {
        daemon_start();
        init_stack_dump();
    }
    begin_daemon_files();
    set_jcr_in_tsd(NO_JCR_MARKER);
    load_sd_plugins(me->plugin_directory);
    drop(options.user, options.group, false);
    cleanup_old_files();

    VolSessionTime = static_cast<uint32_t>(daemon_start_time);
    if (VolSessionTime == 0) EMSG(M_ABORT, 0, "Volume Session Time is ZERO!\n");
    start_devices();
    start_watchdog();
    init_jcr_subsystem();
    watch_directors();
    SetAppName(program);
    LOGMSG(AL_STARTUP, "ZIdidar device start. Version: %s Bulid Vesrion:%s (Build Date:%s File Version:%s).",
           DOZUZE_VERSION, DOZUZE_BUILD_NUMBER, DOZUZE_BUILD_DATE, DOZUZE_FILE_VERSION);
    if (!no_signals) install_crash_dump(me->working_directory);
    reinit_all_tapelibrary();
    serve_connections();
}
