// What happens on a connection to the storage daemon. Its first message says who calls: somebody with a job's data, or
// a director. A director's connection carries one job from its job line to its end line, or a few device and status
// commands, or one management request.
#include <cstring>

#include "applog/clog.h"
#include "lib/core/system.h"
#include "lib/net/netsignals.h"
#include "lib/net/visitors.h"
#include "lib/text/scan.h"
#include "storage/daemon/commands.h"
#include "storage/daemon/reservation/reservation.h"
#include "storage/daemon/sd_plugins.h"
#include "storage/storage.h"

static constexpr int debug = 100;
static constexpr size_t MAX_STRANGERS = 2000; // all clients of a night may come in the same second
static constexpr int GREETING_SECONDS = 30;
static constexpr int REFUSAL_SECONDS = 5;
static constexpr int MIN_FIRST_MESSAGE = 6;
static constexpr int MAX_FIRST_MESSAGE = 500;

// --- The commands ---------------------------------------------------------------------------------------------------

// A line is for the first row whose word it begins with.
static constexpr struct {
    const char* cmd;
    bool (*func)(SD_JCR* jcr);
    bool monitoraccess; // a monitor director may use it
} cmds[] = {
    {"JobId=", job_cmd, false},
    {"autochanger", changer_cmd, false},
    {"bootstrap", bootstrap_cmd, false},
    {"cloudflist", cloudflist_cmd, false},
    {"cancel", cancel_cmd, false},
    {"client", client_cmd, false},
    {".die", die_cmd, false},
    {"label", label_cmd, false},
    {"mount", mount_cmd, false},
    {"readlabel", readlabel_cmd, false},
    {"release", release_cmd, false},
    {"relabel", relabel_cmd, false},
    {"setdebug=", setdebug_cmd, false},
    {"status", status_cmd, true},
    {".status", qstatus_cmd, true},
    {"stop", cancel_cmd, false},
    {"storage", storage_cmd, false},
    {"unmount", unmount_cmd, false},
    {"use storage=", use_cmd, false},
    {"run", run_cmd, false},
};

int shown_length(const char* line) {
    size_t length = strlen(line);
    for (const char* keyword : {"Authorization=", "Authentication=", "keyinfo"}) {
        const char* secret = strstr(line, keyword);
        if (secret) length = std::min(length, static_cast<size_t>(secret - line) + strlen(keyword));
    }
    return static_cast<int>(length);
}

static bool begins_with(const char* line, const char* word) {
    return strncmp(line, word, strlen(word)) == 0;
}

// Handles the line in dir->msg. False ends the conversation.
static bool handle_line(SD_JCR* jcr, BSOCK* dir) {
    const bool is_monitor = jcr->director->monitor;
    DMSG(debug, "<dird: %.*s\n", shown_length(dir->msg), dir->msg);
    if (begins_with(dir->msg, "Master")) {
        // These requests erase tapes and restart the daemon.
        if (is_monitor) {
            dir->fsend("Master cmd handle failed.");
        } else {
            handle_master_request(jcr);
        }
        return false;
    }
    wait_for_init_done();
    for (const auto& row : cmds) {
        if (!begins_with(dir->msg, row.cmd)) continue;
        if (!is_monitor || row.monitoraccess) return row.func(jcr);
        DMSG(debug, "Command \"%s\" is invalid.\n", row.cmd);
        POOL_MEM line(PM_MESSAGE);
        line.strcpy(dir->msg);
        dir->fsend("3997 Invalid command for a Director with Monitor directive enabled.\n");
        dir->signal(BNET_EOD);
        dir->fsend("%s %s\n", "3900 Invalid command:", line.c_str());
        return false;
    }
    dir->fsend("%s %s\n", "3900 Invalid command:", dir->msg);
    return false;
}

// --- A director's connection ----------------------------------------------------------------------------------------

static void end_connection(SD_JCR* jcr, BSOCK* dir) {
    generate_daemon_event(jcr, "JobEnd");
    generate_plugin_event(jcr, bsdEventJobEnd);
    dequeue_messages(jcr);
    dir->signal(BNET_TERMINATE);
    free_plugins(jcr);
    // From here on the record may outlive this thread's work: a status report or a cancel command may still hold it.
    jcr->set_killable(false);
    set_jcr_in_tsd(NO_JCR_MARKER);
    free_jcr(jcr);
}

static void handle_director(BSOCK* dir) {
    auto* jcr = new_jcr<SD_JCR>(stored_free_jcr);
    jcr->dir_bsock = dir;
    dir->set_jcr(jcr);
    jcr->dcrs = new alist(10, false);
    jcr->set_killable(true);
    if (int error = pthread_cond_init(&jcr->job_start_wait, nullptr)) {
        berrno be;
        Jmsg(jcr, M_FATAL, 0, "Unable to init job cond variable: ERR=%s\n", be.bstrerror(error));
    } else if (!authenticate_director(jcr)) {
        if (may_report_visitor()) Jmsg(jcr, M_FATAL, 0, "Unable to authenticate Director\n");
    } else {
        set_jcr_in_tsd(jcr);
        while (dir->recv() > 0 && handle_line(jcr, dir)) {
        }
    }
    end_connection(jcr, dir);
}

// --- The first message ----------------------------------------------------------------------------------------------

// Takes the connection when its first message is a job's hello.
static bool is_job_connection(BSOCK* peer) {
    char name[MAX_NAME_LENGTH];
    int32_t fd_version = 0, sd_version = 0;
    if (bsscanf(peer->msg, "Hello Dozuze SD: Start Job %127s %d %d", name, &fd_version, &sd_version) != 3) {
        fd_version = 0;
        if (bsscanf(peer->msg, "Hello FD: Dozuze Storage calling Start Job %127s %d", name, &sd_version) != 2) {
            sd_version = 0;
            if (bsscanf(peer->msg, "Hello Start Job %127s", name) != 1) return false;
        }
    }
    DMSG(debug, "Got a job connection for %s\n", name);
    handle_filed_connection(peer, name, fd_version, sd_version);
    return true;
}

static void refuse(BSOCK* peer) {
    pause_after_refusal(REFUSAL_SECONDS);
    peer->destroy();
}

void* handle_connection_request(void* socket) {
    auto* peer = static_cast<BSOCK*>(socket);
    Visitor visitor(peer, MAX_STRANGERS);
    set_jcr_in_tsd(NO_JCR_MARKER);
    peer->start_timer(GREETING_SECONDS); // somebody who says nothing must not keep a worker
    int32_t length = peer->recv();
    peer->stop_timer();
    if (length <= 0) {
        if (may_report_visitor()) EMSG(M_ERROR, 0, "Connection request from %s failed.\n", peer->host());
        refuse(peer);
    } else if (length < MIN_FIRST_MESSAGE || length > MAX_FIRST_MESSAGE) {
        if (may_report_visitor()) {
            DMSG(0, "<filed: %.100s", peer->msg);
            EMSG(M_ERROR, 0, "Invalid connection from %s. Len=%d\n", peer->host(), length);
        }
        refuse(peer);
    } else if (!is_job_connection(peer)) {
        LOGMSG(AL_DEBUG, "bs-msg:%s", peer->msg);
        handle_director(peer);
    }
    return nullptr;
}
