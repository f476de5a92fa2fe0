// The director's simple commands: call a client or another storage daemon, cancel a job, take a bootstrap or a list of
// cloud objects, set the debug level. Also the answer that a busy device gives.
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstring>
#include <string>

#include "applog/clog.h"
#include "lib/core/system.h"
#include "lib/job/jobtext.h"
#include "lib/net/netsignals.h"
#include "lib/text/scan.h"
#include "storage/daemon/commands.h"
#include "storage/storage.h"
#include "storage/volume/cloud/cloud_objects.h"
#include "storage/volume/restore/bootstrap.h"

bool die_cmd(SD_JCR*) {
    return false;
}

// --- Calling others -------------------------------------------------------------------------------------------------

// Null: the job has a message.
static BSOCK* call(SD_JCR* jcr, const char* whom, const char* address, int port) {
    BSOCK* socket = new_bsock();
    if (socket->connect(jcr, 10, me->SDConnectTimeout, me->heartbeat_interval, whom, address, nullptr, port, 1)) {
        return socket;
    }
    socket->destroy();
    Jmsg(jcr, M_FATAL, 0, "Failed to connect to %s: %s:%d\n", whom, address, port);
    return nullptr;
}

// Places a connection in the record, where other threads may look at it.
static void give_socket(SD_JCR* jcr, BSOCK*& place, BSOCK* socket) {
    jcr->free_bsock(place);
    socket->set_jcr(jcr);
    jcr->lock();
    place = socket;
    jcr->unlock();
}

bool client_cmd(SD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    int32_t port, ssl;
    set_calls_client(jcr, true);
    BSOCK* fd = nullptr;
    if (bsscanf(dir->msg, "client address=%127s port=%d ssl=%d", jcr->client_addr, &port, &ssl) != 3) {
        pm_strcpy(jcr->errmsg, dir->msg);
        Jmsg(jcr, M_FATAL, 0, "Bad client command: %s", jcr->errmsg);
    } else {
        fd = call(jcr, "Client daemon", jcr->client_addr, port);
    }
    if (!fd) {
        jcr->setJobStatus(JS_ERROR_TERMINATED);
        dir->fsend("3902 Bad %s cmd\n", "client");
        return false;
    }
    fd->fsend("Hello FD: Dozuze Storage calling Start Job %s 1\n", jcr->Job);
    give_socket(jcr, jcr->file_bsock, fd);
    return dir->fsend("3000 OK client command\n");
}

// Brings jcr->store_bsock to the storage daemon that the line names. False: the job has a message.
static bool reach_storage(SD_JCR* jcr, int port) {
    if (port != 0) {
        set_calls_client(jcr, false);
        BSOCK* sd = call(jcr, "Storage daemon", jcr->stored_addr, port);
        if (sd) give_socket(jcr, jcr->store_bsock, sd);
        return sd != nullptr;
    }
    set_calls_client(jcr, true);
    jcr->lock();
    if (jcr->file_bsock && !jcr->store_bsock) std::swap(jcr->store_bsock, jcr->file_bsock);
    jcr->unlock();
    if (jcr->store_bsock) return true;
    Jmsg(jcr, M_FATAL, 0, "In storage_cmd port==0, no prior Storage connection.\n");
    return false;
}

// Copy and migration: from here on the job talks to the other storage daemon as if it were a file daemon.
static bool join_storage(SD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    char Job[MAX_NAME_LENGTH], key[MAX_NAME_LENGTH];
    int32_t port, ssl;
    if (bsscanf(dir->msg, "storage address=%127s port=%d ssl=%d Job=%127s Authentication=%127s", jcr->stored_addr,
                &port, &ssl, Job, key) != 5) {
        Mmsg(jcr->errmsg, "%.*s\n", shown_length(dir->msg), dir->msg);
        Jmsg(jcr, M_FATAL, 0, "Bad storage command: %s", jcr->errmsg);
        return false;
    }
    unbash_spaces(Job);
    set_job_key(jcr, key);
    explicit_bzero(key, sizeof(key));
    if (!reach_storage(jcr, port) || !authenticate_storagedaemon(jcr, Job)) return false;
    jcr->free_bsock(jcr->file_bsock);
    jcr->lock();
    std::swap(jcr->store_bsock, jcr->file_bsock);
    jcr->unlock();
    jcr->authenticated = true;
    return true;
}

bool storage_cmd(SD_JCR* jcr) {
    if (join_storage(jcr)) return jcr->dir_bsock->fsend("2000 OK storage\n");
    jcr->setJobStatus(JS_ERROR_TERMINATED);
    jcr->dir_bsock->fsend("2902 Bad %s\n", "storage");
    return false;
}

// --- Debugging ------------------------------------------------------------------------------------------------------

bool setdebug_cmd(SD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    int32_t level, trace, hangup;
    char options[56], tags[512];
    options[0] = tags[0] = 0;
    if (bsscanf(dir->msg, "setdebug=%ld trace=%ld hangup=%ld options=%55s tags=%511s", &level, &trace, &hangup, options,
                tags) != 5) {
        options[0] = tags[0] = 0;
        if (bsscanf(dir->msg, "setdebug=%ld trace=%ld", &level, &trace) != 2 || level < 0) {
            dir->fsend("3991 Bad setdebug command: %s\n", dir->msg);
            return false;
        }
    }
    set_trace(trace);
    set_debug_flags(options);
    int64 new_level = level;
    if (!debug_parse_tags(tags, &new_level)) tags[0] = 0;
    debug_level = new_level;
    return dir->fsend("3000 OK setdebug=%ld trace=%ld options=%s tags=%s\n", level, trace, options, tags);
}

// --- Cancel ---------------------------------------------------------------------------------------------------------

static void cut(BSOCK* socket) {
    if (!socket) return;
    socket->set_terminated();
    socket->set_timed_out();
}

void interrupt_job(SD_JCR* job, bool also_director) {
    DEVICE* devices[2];
    job->lock();
    cut(job->file_bsock);
    cut(job->store_bsock);
    if (also_director) cut(job->dir_bsock);
    devices[0] = job->dcr ? job->dcr->dev : nullptr;
    devices[1] = job->read_dcr ? job->read_dcr->dev : nullptr;
    job->unlock();
    // First the thread: it may hold the device's mutex while it waits for its director.
    job->my_thread_send_signal(SIGUSR2);
    wake_job_start(job);
    notify_device_release();
    for (DEVICE* device : devices) { // no device is freed while the daemon serves
        if (device && device->is_blocked()) device->wake_waiting_jobs();
    }
}

// A cancelled job still tells its director how far the volume is written, but doesn't keep its device for one that has
// stopped reading.
static void limit_director(SD_JCR* job) {
    job->lock();
    if (job->dir_bsock) job->dir_bsock->timeout = patience_with_director;
    job->unlock();
}

bool cancel_cmd(SD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    char Job[MAX_NAME_LENGTH];
    if (bsscanf(dir->msg, "cancel Job=%127s", Job) != 1) {
        dir->fsend("3903 Error scanning cancel command.\n");
    } else if (JcrRef job(get_jcr_by_full_name(Job)); !job || job->JobId == 0) {
        dir->fsend("3904 Job %s not found.\n", Job);
    } else {
        job->setJobStatus(JS_CANCELED);
        limit_director(sd(job.get()));
        interrupt_job(sd(job.get()), false);
        dir->fsend("3000 JobId=%ld Job=\"%s\" marked to be %s.\n", job->JobId.get(), job->Job, "canceled");
    }
    dir->signal(BNET_EOD);
    return true;
}

// --- Bootstrap ------------------------------------------------------------------------------------------------------

static void remove_bootstrap_file(SD_JCR* jcr) {
    if (!jcr->RestoreBootstrap) return;
    unlink(jcr->RestoreBootstrap);
    free_and_null_pool_memory(jcr->RestoreBootstrap);
}

// Names the job's next bootstrap file. False: the job's name can't be part of a file name.
static bool name_bootstrap_file(SD_JCR* jcr) {
    static std::atomic<uint32_t> bsr_uniq;
    if (!is_safe_file_name(jcr->Job)) return false;
    jcr->RestoreBootstrap = get_pool_memory(PM_FNAME);
    Mmsg(jcr->RestoreBootstrap, "%s/%s.%s.%d.bootstrap", me->working_directory, me->hdr.name, jcr->Job, ++bsr_uniq);
    DMSG(400, "bootstrap=%s\n", jcr->RestoreBootstrap);
    return true;
}

// Copies what the director sends into the file. Reads to the director's end mark also when the disk is full, so that
// the answer comes in its place. Half a bootstrap would restore half of the files and call it a success.
static bool receive_bootstrap(SD_JCR* jcr, BSOCK* socket) {
    unlink(jcr->RestoreBootstrap);
    FILE* file = nullptr;
    int fd = open(jcr->RestoreBootstrap, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (fd >= 0) file = fdopen(fd, "wb");
    int error = file ? 0 : errno;
    while (socket->recv() >= 0) {
        if (error == 0 &&
            fwrite(socket->msg, 1, static_cast<size_t>(socket->msglen), file) != static_cast<size_t>(socket->msglen)) {
            error = errno ? errno : ENOSPC;
        }
    }
    bool complete = !socket->is_stop() && socket->msglen == BNET_EOD;
    if (file && fclose(file) != 0 && error == 0) error = errno;
    if (error != 0) {
        berrno be;
        Jmsg(jcr, M_FATAL, 0, "Could not create bootstrap file %s: ERR=%s\n", jcr->RestoreBootstrap,
             be.bstrerror(error));
    } else if (!complete) {
        Jmsg(jcr, M_FATAL, 0, "The bootstrap from the Director is not complete.\n");
    }
    return error == 0 && complete;
}

bool get_bootstrap_file(SD_JCR* jcr, BSOCK* socket) {
    remove_bootstrap_file(jcr);
    free_restore_volume_list(jcr);
    free_bsr(jcr->bsr);
    jcr->bsr = nullptr;
    if (name_bootstrap_file(jcr) && receive_bootstrap(jcr, socket)) {
        jcr->bsr = parse_bsr(jcr, jcr->RestoreBootstrap);
        if (jcr->bsr) {
            if (debug_wanted(150)) dump_bsr(jcr->bsr, true);
            create_restore_volume_list(jcr);
        } else {
            Jmsg(jcr, M_FATAL, 0, "Error parsing bootstrap file.\n");
        }
    }
    remove_bootstrap_file(jcr);
    if (jcr->bsr) return socket->fsend("3000 OK bootstrap\n");
    socket->fsend("3904 Error bootstrap\n");
    return false;
}

bool bootstrap_cmd(SD_JCR* jcr) {
    return get_bootstrap_file(jcr, jcr->dir_bsock);
}

// --- Objects of a cloud restore -------------------------------------------------------------------------------------

// One list for each backup. All are kept in one, as they came.
bool cloudflist_cmd(SD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    LOGMSG(AL_DEBUG, "cloudflist_cmd.recv:%s.", dir->msg);
    if (!ChosenObjects().take_head(dir->msg)) {
        dir->fsend("3905 Error cloudflist\n");
        LOGMSG(AL_ERROR, "3905 Error cloudflist\n");
        return false;
    }
    if (!jcr->cloudflist) jcr->cloudflist = new alist(20, true);
    do {
        LOGMSG(AL_DEBUG, "cloudflist_cmd.recv:%s.", dir->msg);
        jcr->cloudflist->append(bstrdup(dir->msg));
    } while (dir->recv() >= 0);
    return dir->fsend("3000 OK cloudflist\n");
}

// --- A busy device --------------------------------------------------------------------------------------------------

void send_dir_busy_message(BSOCK* dir, DEVICE* dev) {
    const char* name = dev->print_name();
    switch (dev->blocked()) {
    case BST_NOT_BLOCKED:
        if (dev->can_read()) {
            dir->fsend("3936 Device \"%s\" is busy reading.\n", name);
        } else {
            dir->fsend("3937 Device \"%s\" is busy with writers=%d reserved=%d.\n", name, dev->num_writers.get(),
                       dev->num_reserved());
        }
        break;
    case BST_UNMOUNTED: dir->fsend("3931 Device \"%s\" is BLOCKED. user unmounted.\n", name); break;
    case BST_WAITING_FOR_SYSOP: dir->fsend("3933 Device \"%s\" is BLOCKED waiting for media.\n", name); break;
    case BST_DOING_ACQUIRE: dir->fsend("3934 Device \"%s\" is being initialized.\n", name); break;
    case BST_WRITING_LABEL: dir->fsend("3935 Device \"%s\" is blocked labeling a Volume.\n", name); break;
    case BST_UNMOUNTED_WAITING_FOR_SYSOP:
        dir->fsend("3932 Device \"%s\" is BLOCKED. user unmounted during wait for media/mount.\n", name);
        break;
    default: dir->fsend("3935 Device \"%s\" is blocked for unknown reason.\n", name); break;
    }
}
