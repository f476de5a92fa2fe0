// The job's connection to its storage daemon: made by this daemon or by the other one, and in both cases the job's only
// after the peer has proved that it knows the job's key. Also the end of a job record.
#include <cerrno>
#include <cstring>
#include <ctime>
#include <utility>

#include "filed/filed.h"
#include "findlib/create_file.h"
#include "lib/core/list.h"
#include "lib/core/memory.h"
#include "lib/core/pool.h"
#include "lib/core/times.h"
#include "lib/job/runscript.h"
#include "lib/messages/report.h"
#include "lib/net/address.h"
#include "lib/net/peer.h"
#include "lib/net/socket.h"
#include "lib/process/process.h"
#include "lib/text/scan.h"

static constexpr int CALLBACK_SECONDS = 30 * 60;
static constexpr int RETRY_SECONDS = 10;
static constexpr int MAX_CALLERS_TRIED = 8;

// --- The key --------------------------------------------------------------------------------------------------------

static void forget_key(FD_JCR* jcr) {
    if (jcr->sd_auth_key) explicit_bzero(jcr->sd_auth_key, strlen(jcr->sd_auth_key));
    bfree_and_null(jcr->sd_auth_key);
}

void set_storage_auth_key(FD_JCR* jcr, const char* key) {
    if (!*key) return;
    // A new key means another storage daemon. One that has called already may be that one: it stays parked.
    jcr->free_bsock(jcr->store_bsock);
    if (jcr->sd_auth_key) {
        DMSG(5, "set multi_restore=true\n");
        jcr->multi_restore = true;
        forget_key(jcr);
    }
    jcr->sd_auth_key = bstrdup(key);
}

// --- A storage daemon that calls ------------------------------------------------------------------------------------

// Guards `callers` of all jobs; nothing is locked under it.
static pthread_mutex_t callback_mutex = PTHREAD_MUTEX_INITIALIZER;

// Whoever knows a job's name may call, so one call doesn't end another. One too many ends the oldest.
void park_callback(FD_JCR* jcr, BSOCK* sd) {
    MutexGuard guard(callback_mutex);
    for (BSOCK*& caller : jcr->callers) std::swap(caller, sd);
    pthread_cond_signal(&jcr->job_start_wait);
    guard.unlock();
    if (sd) sd->destroy();
}

bool has_caller(FD_JCR* jcr) {
    MutexGuard guard(callback_mutex);
    return jcr->callers[0] != nullptr;
}

void wake_storage_wait(FD_JCR* jcr) {
    MutexGuard guard(callback_mutex);
    pthread_cond_signal(&jcr->job_start_wait);
}

static BSOCK* wait_for_callback(FD_JCR* jcr) {
    timespec next_look = deadline_in(0);
    const time_t deadline = next_look.tv_sec + CALLBACK_SECONDS;
    MutexGuard guard(callback_mutex);
    while (!jcr->callers[0] && !jcr->interrupted && next_look.tv_sec < deadline && !has_lost_director(jcr)) {
        next_look.tv_sec += RETRY_SECONDS;
        int status = 0;
        while (status == 0 && !jcr->callers[0] && !jcr->interrupted) {
            status = pthread_cond_clockwait(&jcr->job_start_wait, &callback_mutex, CLOCK_MONOTONIC, &next_look);
        }
        DMSG(800, "=== Auth cond errstat=%d\n", status);
    }
    BSOCK* newest = nullptr;
    for (BSOCK** caller = std::end(jcr->callers); caller != jcr->callers;) std::swap(*--caller, newest);
    if (!newest) DMSG(800, "Auth fail or cancel for jid=%d %p\n", jcr->JobId.get(), jcr);
    return newest;
}

// --- The storage command --------------------------------------------------------------------------------------------

static BSOCK* connect_to_storage(FD_JCR* jcr, int port) {
    DMSG(110, "Connect to storage: %s:%d\n", jcr->stored_addr, port);
    BSOCK* sd = new_bsock();
    sd->set_source_address(me->FDsrc_addr);
    if (sd->connect(jcr, RETRY_SECONDS, me->SDConnectTimeout, me->heartbeat_interval, "Storage daemon",
                    jcr->stored_addr, nullptr, port, 1)) {
        DMSG(110, "Connection OK to SD.\n");
        return sd;
    }
    sd->destroy();
    Jmsg(jcr, M_FATAL, 0, "Failed to connect to Storage daemon: %s:%d\n", jcr->stored_addr, port);
    return nullptr;
}

// Makes the connection the job's when the peer knows the key; else closes it.
static bool log_in_to_storage(FD_JCR* jcr, BSOCK* sd) {
    sd->set_jcr(jcr);
    jcr->free_bsock(jcr->store_bsock);
    jcr->lock();
    jcr->login_bsock = sd; // from now on a cancel command reaches it
    jcr->unlock();

    sd->suppress_error_messages(jcr->sd_calls_client); // a stranger's troubles aren't the job's
    bool ok = authenticate_storagedaemon(jcr);
    sd->suppress_error_messages(false);
    if (!ok) {
        jcr->free_bsock(jcr->login_bsock);
        return false;
    }
    DMSG(110, "Authenticated with SD.\n");
    jcr->lock();
    sd->set_bwlimit(jcr->max_bandwidth);
    jcr->store_bsock = std::exchange(jcr->login_bsock, nullptr);
    jcr->unlock();
    return true;
}

static void choose_bandwidth(FD_JCR* jcr) {
    if (jcr->max_bandwidth == 0 && jcr->director) jcr->max_bandwidth = jcr->director->max_bandwidth_per_job;
    if (jcr->max_bandwidth == 0) jcr->max_bandwidth = me->max_bandwidth_per_job;
}

// Reads the command line into the job. The key is taken out of the line, which may still be shown somewhere.
static bool scan_storage_line(FD_JCR* jcr, char* line, int* port) {
    char key[101];
    int32_t enable_ssl;
    bool has_key = bsscanf(line, "storage address=%127s port=%d ssl=%d Authorization=%100s", jcr->stored_addr, port,
                           &enable_ssl, key) == 4;
    char* rest = line + shown_length(line);
    explicit_bzero(rest, strlen(rest));
    if (has_key) {
        set_storage_auth_key(jcr, key);
        explicit_bzero(key, sizeof(key));
        return true;
    }
    return bsscanf(line, "storage address=%127s port=%d ssl=%d", jcr->stored_addr, port, &enable_ssl) == 3;
}

static bool reach_storage(FD_JCR* jcr, const char* line, int port) {
    choose_bandwidth(jcr);
    jcr->sd_calls_client = port == 0;
    if (port != 0) {
        BSOCK* sd = connect_to_storage(jcr, port);
        return sd && log_in_to_storage(jcr, sd);
    }
    BSOCK* sd = wait_for_callback(jcr);
    if (!sd) {
        PMSG(0, "Failed connect from Storage daemon. SD bsock=NULL.\n");
        PMSG(0, "Storagecmd: %s\n", line);
        Jmsg(jcr, M_FATAL, 0, "Failed connect from Storage daemon. SD bsock=NULL.\n");
    }
    for (int tries = 1; sd && !log_in_to_storage(jcr, sd); tries++) {
        sd = nullptr;
        if (jcr->is_job_canceled() || !has_caller(jcr)) break;
        if (tries < MAX_CALLERS_TRIED) {
            sd = wait_for_callback(jcr);
        } else {
            Jmsg(jcr, M_FATAL, 0, "None of those who called as the Storage daemon knows the job's key.\n");
        }
    }
    return sd != nullptr;
}

bool storage_cmd(FD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    int port = 0;
    bool ok = scan_storage_line(jcr, dir->msg, &port);
    DMSG(100, "StorageCmd: %s\n", dir->msg);
    if (!ok) {
        pm_strcpy(jcr->errmsg, dir->msg);
        PMSG(0, "Bad storage command: %s\n", jcr->errmsg);
        Jmsg(jcr, M_FATAL, 0, "Bad storage command: %s\n", jcr->errmsg);
    }
    if (ok && reach_storage(jcr, dir->msg, port)) return dir->fsend("2000 OK storage\n");
    dir->fsend("2902 Bad %s\n", "storage");
    return false;
}

// --- Replies of the storage daemon ----------------------------------------------------------------------------------

bool response(FD_JCR* jcr, BSOCK* sd, const char* expected, const char* command) {
    if (sd->errors) return false;
    if (bget_msg(sd) > 0) {
        DMSG(110, "<stored: %s", sd->msg);
        if (strcmp(sd->msg, expected) == 0) return true;
    }
    if (jcr->is_job_canceled()) return false;
    if (sd->is_error()) {
        Jmsg(jcr, M_FATAL, 0, "Comm error with SD. bad response to %s. ERR=%s\n", command, sd->bstrerror());
    } else {
        Jmsg(jcr, M_FATAL, 0, "Bad response from SD to %s command. Wanted %s, got %s\n", command, expected,
             sd->msglen > 0 ? sd->msg : "nothing");
    }
    return false;
}

// --- The end of a record --------------------------------------------------------------------------------------------

void filed_free_jcr(JCR* common) {
    FD_JCR* jcr = fd(common);
    jcr->free_bsock(jcr->dir_bsock);
    jcr->free_bsock(jcr->store_bsock);
    for (BSOCK*& caller : jcr->callers) jcr->free_bsock(caller);
    forget_key(jcr);
    free_and_null_pool_memory(jcr->last_fname);
    free_and_null_pool_memory(jcr->unserved_command);
    free_runscripts(jcr->RunScripts);
    delete jcr->RunScripts;
    jcr->RunScripts = nullptr;
    if (jcr->path_list) free_path_list(jcr);
    free_and_null_pool_memory(jcr->scriptpath);
    pthread_cond_destroy(&jcr->job_start_wait);
    if (jcr->JobId != 0) {
        write_state_file(me->working_directory, "zazodevodovi", get_first_port_host_order(me->FDaddrs));
    }
}
