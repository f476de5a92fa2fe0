// The small commands of a director: login, cancelling a job, bandwidth, debug settings, the list of memory in use.
#include <csignal>
#include <cstring>

#include "filed/filed.h"
#include "lib/core/memory.h"
#include "lib/core/pool.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/net/socket.h"
#include "lib/text/scan.h"

bool hello_cmd(FD_JCR* jcr) {
    DMSG(120, "Calling Authenticate\n");
    if (!authenticate_director(jcr)) return false;
    DMSG(120, "OK Authenticate\n");
    jcr->authenticated = true;
    return true;
}

// --- Cancel ---------------------------------------------------------------------------------------------------------

static void stop_socket(BSOCK* socket) {
    if (!socket) return;
    socket->set_timed_out();
    socket->set_terminated();
}

void interrupt_job(FD_JCR* jcr) {
    jcr->interrupted = true;
    jcr->lock();
    stop_socket(jcr->store_bsock);
    stop_socket(jcr->login_bsock);
    jcr->unlock();
    interrupt_heartbeat(jcr);
    wake_storage_wait(jcr);
    wake_place_wait();
    jcr->my_thread_send_signal(SIGUSR2);
}

// One signal may come a moment before the thread enters the call that it should interrupt, and the thread may go from
// one call to the next. So the job is interrupted until its thread has left it. A thread that stays in a transfer with
// its director for a second is waiting for one that has stopped reading: it gets no end line across either.
static void interrupt_until_ended(FD_JCR* jcr) {
    static constexpr int STEP = 100000, STEPS_PER_SECOND = 10, MAX_STEPS = 100;
    int in_transfer = 0;
    for (int step = 0; step < MAX_STEPS && jcr->is_killable(); step++) {
        interrupt_job(jcr);
        jcr->lock();
        in_transfer = jcr->dir_bsock && jcr->dir_bsock->timer_start != 0 ? in_transfer + 1 : 0;
        if (in_transfer > STEPS_PER_SECOND) stop_socket(jcr->dir_bsock);
        jcr->unlock();
        bmicrosleep(0, STEP);
    }
}

bool cancel_cmd(FD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    char name[MAX_NAME_LENGTH];
    if (bsscanf(dir->msg, "cancel Job=%127s", name) != 1) {
        dir->fsend("2902 Error scanning cancel command.\n");
        dir->signal(BNET_EOD);
        return true;
    }
    JcrRef found(get_jcr_by_full_name(name));
    if (!found || found->JobId == 0) {
        dir->fsend("2901 Job %s not found.\n", name);
        dir->signal(BNET_EOD);
        return true;
    }
    FD_JCR* job = fd(found.get());
    generate_plugin_event(job, bEventCancelCommand);
    job->setJobStatus(JS_CANCELED);
    interrupt_job(job);
    dir->fsend("2001 Job \"%s\" marked to be %s.\n", name, "canceled");
    dir->signal(BNET_EOD);
    if (job != jcr) interrupt_until_ended(job);
    return true;
}

// --- Bandwidth ------------------------------------------------------------------------------------------------------

static void limit_job(JCR* job, int64 limit) {
    job->lock();
    job->max_bandwidth = limit;
    if (job->store_bsock) job->store_bsock->set_bwlimit(limit);
    job->unlock();
}

bool setbandwidth_cmd(FD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    int64 limit = 0;
    char name[MAX_NAME_LENGTH];
    if (bsscanf(dir->msg, "setbandwidth=%lld Job=%127s", &limit, name) != 2 || limit < 0) {
        pm_strcpy(jcr->errmsg, dir->msg);
        dir->fsend("2991 Bad setbandwidth command: %s\n", jcr->errmsg);
        return false;
    }
    if (*name) {
        JcrRef job(get_jcr_by_full_name(name));
        if (job) {
            limit_job(job.get(), limit);
        } else {
            dir->fsend("2901 Job %s not found.\n", name);
        }
    } else {
        me->max_bandwidth_per_job = limit;
        JCR* job;
        foreach_jcr(job) limit_job(job, limit);
        endeach_jcr(job);
    }
    return dir->fsend("2000 OK Bandwidth\n");
}

// --- Debugging ------------------------------------------------------------------------------------------------------

bool setdebug_cmd(FD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    int32_t level = 0, trace = 0, hangup = -1;
    char options[56] = "", tags[512] = "";
    DMSG(50, "setdebug_cmd: %s", dir->msg);
    if (int scan = bsscanf(dir->msg, "setdebug=%ld trace=%ld hangup=%ld options=%55s tags=%511s", &level, &trace,
                           &hangup, options, tags);
        scan != 5) {
        *options = *tags = 0;
        scan = bsscanf(dir->msg, "setdebug=%ld trace=%ld hangup=%ld", &level, &trace, &hangup);
        if (scan != 3) {
            DMSG(20, "sscanf failed: msg=%s scan=%d\n", dir->msg, scan);
            hangup = -1;
            if (bsscanf(dir->msg, "setdebug=%ld trace=%ld", &level, &trace) != 2) {
                pm_strcpy(jcr->errmsg, dir->msg);
                dir->fsend("2991 Bad setdebug command: %s\n", jcr->errmsg);
                return false;
            }
        }
    }
    set_trace(trace);
    if (hangup >= 0) set_hangup(hangup);
    int64 new_level = level;
    if (!debug_parse_tags(tags, &new_level)) *tags = 0;
    if (new_level >= 0) debug_level = new_level;
    set_debug_flags(options);
    DMSG(150, "level=%ld trace=%ld hangup=%ld options=%s tags=%s\n", level, get_trace(), get_hangup(), options, tags);
    return dir->fsend("2000 OK setdebug=%ld trace=%ld hangup=%ld options=%s tags=%s\n", level, get_trace(),
                      get_hangup(), options, tags);
}

bool sm_dump_cmd(FD_JCR* jcr) {
    close_memory_pool();
    sm_dump(false, true);
    jcr->dir_bsock->fsend("2000 sm_dump OK\n");
    return true;
}
