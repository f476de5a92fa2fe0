// Waits that can take hours: for an operator to bring a volume, and for a device that another job gives back. The
// sleepers keep their connections alive with heartbeats and notice that their job was cancelled.
#include <poll.h>

#include <algorithm>
#include <cerrno>

#include "lib/text/numbers.h"
#include "storage/daemon/reservation/volume_list.h"
#include "storage/storage.h"

// Wakings are sent by threads that can't always hold the sleeper's mutex: one that is missed costs no more than this.
static constexpr utime_t longest_sleep = 60;

static utime_t steady_seconds() {
    return deadline_in(0).tv_sec;
}

void end_without_director(SD_JCR* jcr) {
    const BSOCK* dir = jcr->dir_bsock;
    if (!dir || jcr->is_job_canceled()) return;
    pollfd connection{dir->m_fd, POLLRDHUP, 0};
    if (!dir->is_stop() && poll(&connection, 1, 0) <= 0) return;
    EMSG(M_ERROR, 0, "Job %s ends: its Director has gone while it waited.\n", jcr->Job);
    jcr->setJobStatus(JS_FATAL_ERROR);
}

// --- For an operator ------------------------------------------------------------------------------------------------

static void send_heartbeats(const SD_JCR* jcr) {
    if (jcr->file_bsock) {
        DMSG(100, "Send heartbeat to FD.\n");
        jcr->file_bsock->signal(BNET_HEARTBEAT);
    }
    if (jcr->dir_bsock) jcr->dir_bsock->signal(BNET_HEARTBEAT);
}

// A director's command may work with the device while its job sleeps. It must have given it back before the job goes
// on, also to its end. True: we had to wait for that. The caller holds the mutex.
static bool wait_for_return(DEVICE* dev) {
    if (!dev->is_blocked_by_others()) return false;
    dev->num_waiting++;
    while (dev->is_blocked_by_others()) pthread_cond_wait(&dev->wait, &dev->m_mutex);
    dev->num_waiting--;
    return true;
}

// Why the wait is over, or -1 to go on. The caller holds the device's mutex.
static int wait_result(DEVICE* dev, int status, utime_t total_waited) {
    if (dev->rem_wait_sec <= 0) {
        DMSG(100, "Exceed wait time.\n");
        return WAIT_TIMEOUT;
    }
    if (dev->is_device_unmounted()) return -1; // by an operator, who wants it for himself until he mounts it
    if (dev->blocked() == BST_MOUNT) {
        DMSG(100, "Mounted return.\n");
        return WAIT_MOUNT;
    }
    if (dev->vol_poll_interval != 0 && total_waited >= dev->vol_poll_interval) {
        DMSG(100, "poll return in wait blocked=%s\n", dev->print_blocked());
        dev->poll = true;
        return WAIT_POLL;
    }
    if (status == ETIMEDOUT) return -1;
    berrno be;
    DMSG(100, "Wake return. stat=%d. ERR=%s\n", status, be.bstrerror(status));
    return WAIT_WAKE;
}

int wait_for_sysop(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    const utime_t start = steady_seconds();
    utime_t next_heartbeat = start;
    utime_t heartbeat = me ? me->heartbeat_interval : 0;
    int result = WAIT_CANCELED;

    volume_unused(dcr); // it may be unloaded or go to another drive meanwhile
    dcr->left_out[0] = 0;
    dev->lock();
    DMSG(100, "Enter blocked=%s\n", dev->print_blocked());
    dev->poll = false;
    if (!dev->is_device_unmounted()) {
        DMSG(100, "blocked=%s\n", dev->print_blocked());
        dev->dev_prev_blocked = dev->blocked();
        dev->set_blocked(BST_WAITING_FOR_SYSOP);
        pthread_cond_broadcast(&dev->wait); // jobs that only want to leave the device needn't wait for the operator
    }

    for (end_without_director(jcr); !jcr->is_job_canceled(); end_without_director(jcr)) {
        const utime_t now = steady_seconds();
        utime_t sleep = std::min<utime_t>(dev->rem_wait_sec, longest_sleep);
        if (heartbeat != 0) sleep = std::min(sleep, heartbeat);
        if (!dev->is_device_unmounted() && dev->vol_poll_interval != 0) {
            sleep = std::min(sleep, dev->vol_poll_interval - (now - start));
        }
        timespec deadline = deadline_in(std::max<utime_t>(sleep, 0));
        DMSG(100, "I'm going to sleep on device %s. HB=%d rem_wait=%d add_wait=%d\n", dev->print_name(),
             static_cast<int>(heartbeat), dev->rem_wait_sec, static_cast<int>(sleep));
        int status = dev->next_vol_timedwait(&deadline);
        if (wait_for_return(dev)) status = ETIMEDOUT;
        DMSG(100, "Wokeup from sleep on device stat=%d blocked=%s\n", status, dev->print_blocked());
        const utime_t woken = steady_seconds();
        dev->rem_wait_sec -= static_cast<int32_t>(woken - now);
        if (heartbeat != 0 && woken >= next_heartbeat) {
            send_heartbeats(jcr);
            next_heartbeat = woken + heartbeat;
        }
        if (status == EINVAL) {
            berrno be;
            Qmsg(jcr, M_FATAL, 0, "pthread timedwait error. ERR=%s\n", be.bstrerror(status));
            result = WAIT_ERROR;
            break;
        }
        if (int reason = wait_result(dev, status, woken - start); reason >= 0) {
            result = reason;
            break;
        }
    }

    wait_for_return(dev);
    if (!dev->is_device_unmounted()) {
        dev->set_blocked(dev->dev_prev_blocked);
        DMSG(100, "set %s\n", dev->print_blocked());
    }
    DMSG(100, "Exit blocked=%s\n", dev->print_blocked());
    dev->unlock();
    return result;
}

// --- For the release of a device ------------------------------------------------------------------------------------

static pthread_mutex_t release_mutex = PTHREAD_MUTEX_INITIALIZER;
static pthread_cond_t wait_device_release = PTHREAD_COND_INITIALIZER;
static uint64 releases; // guarded by release_mutex

uint64 device_release_count() {
    MutexGuard guard(release_mutex);
    return releases;
}

void notify_device_release() {
    MutexGuard guard(release_mutex);
    releases++;
    pthread_cond_broadcast(&wait_device_release);
}

bool wait_for_device_release(uint64 seen_count, int seconds) {
    timespec deadline = deadline_in(seconds);
    MutexGuard guard(release_mutex);
    while (releases == seen_count) {
        DMSG(400, "Going to wait for a device.\n");
        int status = pthread_cond_clockwait(&wait_device_release, &release_mutex, CLOCK_MONOTONIC, &deadline);
        DMSG(400, "Wokeup from sleep on device stat=%d\n", status);
        if (status != 0) return false;
    }
    return true;
}

bool wait_for_any_device(SD_JCR* jcr, int& retries, uint64 seen_count) {
    DMSG(400, "Enter wait_for_any_device\n");
    char id[30];
    if (++retries % 5 == 0) {
        Jmsg(jcr, M_MOUNT, 0, "JobId=%s, Job %s waiting to reserve a device.\n", edit_uint64(jcr->JobId, id), jcr->Job);
    }
    end_without_director(jcr);
    if (!jcr->is_job_canceled()) wait_for_device_release(seen_count, longest_sleep);
    DMSG(400, "Return from wait_device ok=1\n");
    return true;
}

bool wait_for_device(DCR* dcr, int& retries, uint64 seen_count) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    DMSG(400, "Enter wait_for_device. busy=%d dcrvol=%s devvol=%s\n", dev->is_busy(), dcr->VolumeName,
         dev->getVolCatName());
    char id[30];
    if (++retries % 5 == 0) {
        Jmsg(jcr, M_MOUNT, 0, "JobId=%s, Job %s waiting device %s.\n", edit_uint64(jcr->JobId, id), jcr->Job,
             dev->print_name());
    }
    end_without_director(jcr);
    if (!jcr->is_job_canceled()) wait_for_device_release(seen_count, longest_sleep);
    DMSG(400, "Return from wait_device ok=1\n");
    return true;
}

// --- How long the waits may take ------------------------------------------------------------------------------------

static constexpr WaitTimers first_timers = {
    .min_wait = 60 * 60,
    .max_wait = 24 * 60 * 60,
    .max_num_wait = 9, // with the time doubled each time about a week
    .wait_sec = 60 * 60,
    .rem_wait_sec = 60 * 60,
    .num_wait = 0,
};

void init_jcr_device_wait_timers(SD_JCR* jcr) {
    static_cast<WaitTimers&>(*jcr) = first_timers;
}

void init_device_wait_timers(DCR* dcr) {
    static_cast<WaitTimers&>(*dcr->dev) = first_timers;
    dcr->dev->poll = false;
    if (dcr->jcr) init_jcr_device_wait_timers(dcr->jcr);
}

bool double_dev_wait_time(DEVICE* dev) {
    dev->wait_sec = std::min(dev->wait_sec * 2, dev->max_wait);
    dev->num_wait++;
    dev->rem_wait_sec = dev->wait_sec;
    return dev->num_wait < dev->max_num_wait;
}

// --- After a failed read --------------------------------------------------------------------------------------------

void display_tape_error_status(SD_JCR* jcr, DEVICE* dev) {
    uint32_t status = status_dev(dev);
    DMSG(20, "Device status: %x\n", status);
    if (status & STAT_EOD) {
        Jmsg(jcr, M_ERROR, 0, "Unexpected End of Data\n");
    } else if (status & STAT_EOT) {
        Jmsg(jcr, M_ERROR, 0, "Unexpected End of Tape\n");
    } else if (status & STAT_EOF) {
        Jmsg(jcr, M_ERROR, 0, "Unexpected End of File\n");
    } else if (status & STAT_DR_OPEN) {
        Jmsg(jcr, M_ERROR, 0, "Tape Door is Open\n");
    } else if (!(status & STAT_ONLINE)) {
        Jmsg(jcr, M_ERROR, 0, "Unexpected Tape is Off-line\n");
    }
}
