// What a file daemon says on a job's data connection: it opens a session, sends or fetches the data, and closes it.
// Every answer is a line that it compares whole.
#include <cstring>

#include "lib/core/system.h"
#include "lib/net/netsignals.h"
#include "lib/text/scan.h"
#include "lib/text/shown_name.h"
#include "storage/daemon/commands.h"
#include "storage/storage.h"
#include "storage/volume/movers.h"

// --- Opening --------------------------------------------------------------------------------------------------------

// Refuses a command: the reply goes to the file daemon, the reason into the job's message.
static bool refuse(SD_JCR* jcr, const char* reply, const char* reason) {
    pm_strcpy(jcr->errmsg, reason);
    jcr->file_bsock->fsend("%s", reply);
    return false;
}

static constexpr char session_is_open[] = "3901 Error session already open\n";
static constexpr char no_session[] = "3902 Error session not opened\n";

static bool open_session(SD_JCR* jcr) {
    jcr->session_opened = true;
    return jcr->file_bsock->fsend("3000 OK open ticket = %d\n", jcr->VolSessionId);
}

bool append_open_session(SD_JCR* jcr) {
    if (jcr->session_opened) return refuse(jcr, session_is_open, "Attempt to open already open session.\n");
    return open_session(jcr);
}

bool read_open_session(SD_JCR* jcr) {
    if (jcr->session_opened) return refuse(jcr, session_is_open, "Attempt to open already open session.\n");
    char volume[MAX_NAME_LENGTH];
    if (bsscanf(jcr->file_bsock->msg, "read open session = %127s %ld %ld %ld %ld %ld %ld\n", volume,
                &jcr->read_VolSessionId, &jcr->read_VolSessionTime, &jcr->read_StartFile, &jcr->read_EndFile,
                &jcr->read_StartBlock, &jcr->read_EndBlock) == 7) {
        // On disk the volume's name is a file's.
        if (!is_safe_file_name(volume)) return refuse(jcr, "3900 Invalid command\n", "The volume name isn't legal.\n");
        if (jcr->read_dcr) bstrncpy(jcr->read_dcr->VolumeName, volume);
    }
    jcr->setJobType(JT_RESTORE);
    return open_session(jcr);
}

// --- Data -----------------------------------------------------------------------------------------------------------

bool append_data_cmd(SD_JCR* jcr) {
    BSOCK* fd = jcr->file_bsock;
    if (!jcr->session_opened) return refuse(jcr, no_session, "Attempt to append on non-open session.\n");
    // The mover itself serves the commands that follow the data.
    bool ok = !jcr->append_running;
    if (ok) {
        jcr->setJobType(JT_BACKUP);
        jcr->errmsg[0] = 0;
        jcr->append_running = true;
        ok = do_append_data(jcr);
        jcr->append_running = false;
    } else {
        pm_strcpy(jcr->errmsg, "Attempt to append twice in one session.\n");
    }
    if (ok) return true;
    fd->suppress_error_messages(true); // the job has its reason already
    fd->fsend("3903 Error append data: %s\n", jcr->errmsg);
    return false;
}

bool read_data_cmd(SD_JCR* jcr) {
    if (!jcr->session_opened) return refuse(jcr, no_session, "Attempt to read on non-open session.\n");
    return do_read_data(jcr);
}

// --- Closing --------------------------------------------------------------------------------------------------------

bool append_end_session(SD_JCR* jcr) {
    if (!jcr->session_opened) return refuse(jcr, no_session, "Attempt to close non-open session.\n");
    return jcr->file_bsock->fsend("3000 OK end\n");
}

bool append_close_session(SD_JCR* jcr) {
    if (!jcr->session_opened) return refuse(jcr, no_session, "Attempt to close non-open session.\n");
    jcr->session_opened = false;
    BSOCK* fd = jcr->file_bsock;
    fd->start_gathering(); // both in one piece: the file daemon may hang up when it has read the first
    fd->fsend("3000 OK close Status = %d\n", jcr->getJobStatus());
    bool sent = fd->signal(BNET_EOD);
    fd->stop_gathering();
    return sent;
}

bool read_close_session(SD_JCR* jcr) {
    return append_close_session(jcr);
}

// --- The conversation -----------------------------------------------------------------------------------------------

static constexpr struct {
    const char* cmd;
    bool (*func)(SD_JCR* jcr);
} fd_cmds[] = {
    {"append open", append_open_session},   {"append data", append_data_cmd}, {"append end", append_end_session},
    {"append close", append_close_session}, {"read open", read_open_session}, {"read data", read_data_cmd},
    {"read close", read_close_session},
};

// False ends the conversation.
static bool handle_line(SD_JCR* jcr, BSOCK* fd) {
    DMSG(110, "<filed: %s", fd->msg);
    for (const auto& row : fd_cmds) {
        if (strncmp(fd->msg, row.cmd, strlen(row.cmd)) != 0) continue;
        jcr->errmsg[0] = 0;
        if (row.func(jcr)) return true;
        if (jcr->is_job_canceled()) return false;
        jcr->setJobStatus(JS_ERROR_TERMINATED);
        if (jcr->errmsg[0]) {
            Jmsg(jcr, M_FATAL, 0, "Command error with FD, hanging up. ERR=%s\n", jcr->errmsg);
        } else {
            Jmsg(jcr, M_FATAL, 0, "Command error with FD, hanging up.\n");
        }
        return false;
    }
    if (!jcr->is_job_canceled()) Jmsg(jcr, M_FATAL, 0, "FD command not found: %s\n", shown_name(fd->msg));
    fd->fsend("3900 Invalid command\n");
    return false;
}

void do_client_commands(SD_JCR* jcr) {
    BSOCK* fd = jcr->file_bsock;
    for (;;) {
        int32_t length = fd->recv();
        if (fd->is_stop()) break;
        if (length >= 0 && !handle_line(jcr, fd)) break; // signals need no answer here
    }
    fd->signal(BNET_TERMINATE);
}
