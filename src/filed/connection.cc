// What happens on a connection to the file daemon. Its first message says who calls: somebody who only looks whether
// the daemon lives, a director, or a storage daemon that a job waits for. A director's connection carries one job:
// command lines, each for one handler, and at the end the job's end line.
#include <strings.h>

#include <cerrno>
#include <csignal>
#include <cstring>
#include <ctime>

#include "applog/clog.h"
#include "filed/filed.h"
#include "lib/core/memory.h"
#include "lib/core/pool.h"
#include "lib/core/system.h"
#include "lib/core/times.h"
#include "lib/job/jobtext.h"
#include "lib/job/runscript.h"
#include "lib/messages/report.h"
#include "lib/net/socket.h"
#include "lib/net/visitors.h"
#include "lib/text/scan.h"
#include "lib/text/shown_name.h"

static constexpr int debug = 100;
static constexpr int FIRST_MESSAGE_SECONDS = 30;
static constexpr size_t MAX_STRANGERS = 100;
static constexpr int REFUSAL_SECONDS = 5;
static constexpr int MIN_FIRST_MESSAGE = 5;
static constexpr int MAX_FIRST_MESSAGE = 500;

// --- The commands ---------------------------------------------------------------------------------------------------

// A line is for the first row whose word it begins with: longer words stand before the shorter ones that they contain.
static constexpr struct {
    const char* cmd;
    bool (*func)(FD_JCR* jcr);
    bool monitoraccess; // a monitor director may use it
} cmds[] = {
    {"backup", backup_cmd, false},
    {"cancel", cancel_cmd, false},
    {"setdebug=", setdebug_cmd, false},
    {"setbandwidth=", setbandwidth_cmd, false},
    {"estimate", estimate_cmd, false},
    {"Hello", hello_cmd, true},
    {"fileset", fileset_cmd, false},
    {"JobId=", job_cmd, false},
    {"level = ", level_cmd, false},
    {"restore ", restore_cmd, false},
    {"endrestore", end_restore_cmd, false},
    {"session", session_cmd, false},
    {"status", status_cmd, true},
    {".status", qstatus_cmd, true},
    {"storage ", storage_cmd, false},
    {"verify", verify_cmd, false},
    {"RunBeforeNow", runbeforenow_cmd, false},
    {"RunBeforeJob", runbefore_cmd, false},
    {"RunAfterJob", runafter_cmd, false},
    {"Run", runscript_cmd, false},
    {"accurate", accurate_cmd, false},
    {"restoreobject", restore_object_cmd, false},
    {"sm_dump", sm_dump_cmd, false},
};

int command_count() {
    return static_cast<int>(std::size(cmds));
}

int find_command(const char* beginning) {
    for (int row = 0; row < command_count(); row++) {
        if (strncasecmp(cmds[row].cmd, beginning, strlen(beginning)) == 0) return row;
    }
    return -1;
}

static int command_of(const char* line) {
    for (int row = 0; row < command_count(); row++) {
        if (strncmp(line, cmds[row].cmd, strlen(cmds[row].cmd)) == 0) return row;
    }
    return -1;
}

int shown_length(const char* line) {
    static constexpr char keyword[] = "Authorization=";
    const char* key = strstr(line, keyword);
    return static_cast<int>(key ? key - line + sizeof(keyword) - 1 : strlen(line));
}

static bool is_disabled(const FD_JCR* jcr, int row) {
    return (me->disabled_cmds_array && me->disabled_cmds_array[row]) ||
           (jcr->director && jcr->director->disabled_cmds_array && jcr->director->disabled_cmds_array[row]);
}

// Handles one line. False ends the conversation.
static bool handle_line(FD_JCR* jcr, BSOCK* dir) {
    const char* line = dir->msg;
    const bool is_monitor = jcr->authenticated && jcr->director && jcr->director->monitor;
    const bool is_management = jcr->authenticated && strncmp(line, "Master", 6) == 0;
    // A management request may carry somebody's password.
    DMSG(debug, "<dird: %.*s\n", is_management ? 6 : shown_length(line), line);
    if (is_management && !is_monitor) {
        handle_master_request(dir);
        return false;
    }
    const int row = command_of(line);
    if (row < 0 && !is_management) {
        dir->fsend("2999 Invalid command\n");
        return false;
    }
    if (!jcr->authenticated && cmds[row].func != hello_cmd) {
        dir->fsend("2998 No Authorization\n");
        return dir->signal(BNET_EOD);
    }
    if (is_monitor && (is_management || !cmds[row].monitoraccess)) {
        DMSG(debug, "Command \"%s\" is invalid.\n", is_management ? "Master" : cmds[row].cmd);
        dir->fsend("2997 Invalid command for a Director with Monitor directive enabled.\n");
        return dir->signal(BNET_EOD);
    }
    if (is_disabled(jcr, row)) {
        Jmsg(jcr, M_FATAL, 0, "Command: \"%s\" is disabled.\n", cmds[row].cmd);
        return false;
    }
    DMSG(debug, "Executing Dir %s command.\n", cmds[row].cmd);
    if (!cmds[row].func(jcr)) {
        DMSG(debug, "Quit command loop. Canceled=%d\n", jcr->is_job_canceled());
        return false;
    }
    return true;
}

// Waits for the director's next line. False when there is none, or when the job was cancelled meanwhile: a director may
// take long between two lines, and a cancelled job must not wait for it.
static bool receive_line(FD_JCR* jcr, BSOCK* dir) {
    while (!jcr->interrupted) {
        int status = dir->wait_data_intr(5);
        if (status > 0) return dir->recv() > 0;
        if (status < 0 && dir->b_errno != EINTR) return false;
    }
    return false;
}

// --- A director's connection ----------------------------------------------------------------------------------------

static FD_JCR* new_connection_record(BSOCK* dir) {
    auto* jcr = new_jcr<FD_JCR>(filed_free_jcr);
    pthread_cond_init(&jcr->job_start_wait, nullptr);
    jcr->set_job_name("*Director*");
    jcr->ff = init_find_files();
    jcr->start_time = time(nullptr);
    jcr->RunScripts = new alist(10, false);
    jcr->last_fname = get_pool_memory(PM_FNAME);
    jcr->last_fname[0] = 0;
    jcr->client_name = get_memory(static_cast<int32_t>(strlen(my_name)) + 1);
    pm_strcpy(jcr->client_name, my_name);
    jcr->crypto.pki_sign = me->pki_sign;
    jcr->crypto.pki_encrypt = me->pki_encrypt;
    jcr->crypto.pki_keypair = me->pki_keypair;
    jcr->crypto.pki_signers = me->pki_signers;
    jcr->crypto.pki_recipients = me->pki_recipients;
    jcr->dir_bsock = dir;
    dir->set_jcr(jcr);
    return jcr;
}

static void run_last_scripts(FD_JCR* jcr) {
    run_scripts(jcr, jcr->RunScripts, "ClientAfterJob");
    dequeue_messages(jcr);
}

static void send_end(FD_JCR* jcr, BSOCK* dir) {
    if (jcr->is_JobType(JT_RESTORE) && jcr->JobErrors != 0) jcr->setJobStatus(JS_ERROR_TERMINATED);
    if (jcr->JobId != 0 &&
        !dir->fsend("2800 End Job TermCode=%d JobFiles=%d ReadBytes=%lld JobBytes=%lld Errors=%d VSS=%d Encrypt=%d\n",
                    jcr->getJobStatus(), jcr->JobFiles.get(), jcr->ReadBytes.get(), jcr->JobBytes.get(),
                    jcr->JobErrors.get(), jcr->VSS, jcr->crypto.pki_encrypt)) {
        // What was saved is in no catalog, and the director will never count this job as done.
        Jmsg(jcr, M_FATAL, 0, "Lost the connection to the Director. ERR=%s\n", dir->bstrerror());
    }
}

// Tells the storage daemon and the director that this was all, and takes leave of the record.
static void end_connection(FD_JCR* jcr, BSOCK* dir) {
    if (jcr->store_bsock) jcr->store_bsock->signal(BNET_TERMINATE);
    // The director stores a good backup while its scripts run: whatever becomes of them, the backup is there.
    const bool is_saved = jcr->is_JobType(JT_BACKUP) && jcr->is_JobStatus(JS_TERMINATED);
    if (!is_saved) run_last_scripts(jcr);
    send_end(jcr, dir);
    if (is_saved) {
        const int32_t ended_as = jcr->getJobStatus();
        jcr->forceJobStatus(JS_TERMINATED); // also without a director an application is to be started again
        run_last_scripts(jcr);
        jcr->forceJobStatus(ended_as);
    }
    generate_daemon_event(jcr, "JobEnd");
    generate_plugin_event(jcr, bEventJobEnd);
    dequeue_messages(jcr);
    // Of a backup the director may have more to say, which plug-ins wait for.
    dir->signal(jcr->saves_data ? BNET_EOD : BNET_TERMINATE);

    free_plugins(jcr);
    free_and_null_pool_memory(jcr->job_metadata);
    free_fileset(jcr->ff);
    DMSG(debug, "Calling term_find_files\n");
    term_find_files(jcr->ff);
    jcr->ff = nullptr;
    DMSG(debug, "Done with term_find_files\n");

    // From here on the record may outlive this thread's work: a status report or a cancel command may still hold it.
    jcr->set_killable(false);
    set_jcr_in_tsd(NO_JCR_MARKER);
    free_jcr(jcr);
    DMSG(debug, "Done with free_jcr\n");
    garbage_collect_memory_pool();
}

void* handle_director_request(BSOCK* dir) {
    FD_JCR* jcr = new_connection_record(dir);
    set_jcr_in_tsd(jcr);
    jcr->set_killable(true);
    enable_backup_privileges(nullptr, 1);
    while (handle_line(jcr, dir) && receive_line(jcr, dir)) {
    }
    end_connection(jcr, dir);
    return nullptr;
}

// --- A storage daemon's call ----------------------------------------------------------------------------------------

void* handle_storage_request(BSOCK* sd) {
    char name[MAX_NAME_LENGTH];
    int32_t version;
    if (bsscanf(sd->msg, "Hello FD: Dozuze Storage calling Start Job %127s %d\n", name, &version) != 2) {
        if (may_report_visitor()) Jmsg(nullptr, M_FATAL, 0, "SD connect failed: Bad Hello command\n");
        pause_after_refusal(REFUSAL_SECONDS);
        sd->destroy();
        return nullptr;
    }
    char now[MAX_TIME_LENGTH];
    DMSG(110, "Got a SD connection at %s\n", bstrftimes(now, sizeof(now), time(nullptr)));
    DMSG(50, "%s", sd->msg);
    JcrRef jcr(get_jcr_by_full_name(name));
    if (!jcr || jcr->JobId == 0) {
        if (may_report_visitor())
            Jmsg(nullptr, M_FATAL, 0, "SD connect failed: Job name not found: %s\n", shown_name(name));
        DMSG(3, "**** Job \"%s\" not found.\n", name);
        pause_after_refusal(REFUSAL_SECONDS); // names aren't to be found out by trying
        sd->destroy();
        return nullptr;
    }
    DMSG(150, "Found Job %s\n", name);
    let_visitor_in(); // the job has room for a few, and asks them for its key
    park_callback(fd(jcr.get()), sd);
    return nullptr;
}

// --- The first message ----------------------------------------------------------------------------------------------

static bool begins(const BSOCK* socket, const char* text) {
    return strncmp(socket->msg, text, strlen(text)) == 0;
}

void* handle_connection_request(void* arg) {
    auto* socket = static_cast<BSOCK*>(arg);
    Visitor visitor(socket, MAX_STRANGERS);
    set_jcr_in_tsd(NO_JCR_MARKER);
    socket->start_timer(FIRST_MESSAGE_SECONDS); // somebody who says nothing must not keep a worker
    int32_t length = socket->recv();
    socket->stop_timer();

    if (length > 0 && begins(socket, "Ping")) {
        socket->fsend("2000 Ping OK\n");
        socket->destroy();
        return nullptr;
    }
    if (length >= MIN_FIRST_MESSAGE && length <= MAX_FIRST_MESSAGE) {
        DMSG(debug, "Got: %s\n", socket->msg);
        LOGMSG(AL_DEBUG, "Got:%s\n", socket->msg);
        if (begins(socket, "Hello Director")) return handle_director_request(socket);
        if (begins(socket, "Hello FD: Dozuze Sto")) return handle_storage_request(socket);
    }
    char who[128];
    if (socket->get_peer(who, sizeof(who)) != 0) bstrncpy(who, socket->who());
    DMSG(debug, "Bad command from %s. Len=%d.\n", who, length);
    if (may_report_visitor()) Jmsg(nullptr, M_FATAL, 0, "Bad command from %s. Len=%d.\n", who, length);
    socket->destroy();
    return nullptr;
}
