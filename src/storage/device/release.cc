// Giving a device up at the end of a job's data: the catalog learns what was written, the last writer closes the
// volume, and the jobs that wait for the device are woken.
#include "lib/process/child.h"
#include "storage/daemon/catalog_requests.h"
#include "storage/daemon/reservation/volume_list.h"
#include "storage/device/autochanger.h"
#include "storage/device/device_events.h"

// Another job may have the device blocked: while it mounts or labels, we wait for it. A wait for an operator can take
// hours, and then the device is nobody's: we leave it as it is. Returns with the mutex; true: the block is ours.
static bool take_device(DEVICE* dev) {
    dev->lock();
    while (dev->is_blocked() && !pthread_equal(dev->no_wait_id, pthread_self())) {
        if (dev->waiting_for_mount()) return false;
        dev->num_waiting++;
        pthread_cond_wait(&dev->wait, &dev->m_mutex);
        dev->num_waiting--;
    }
    return true;
}

static void end_reading(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    device_close_event(dcr);
    dev->clear_read();
    if (dev->is_labeled() && dev->getVolCatName()[0] && dev->VolCatInfo.VolMediaId != 0) {
        dir_update_volume_info(dcr, false);
    }
    remove_read_volume(dcr->jcr, dcr->VolumeName);
    volume_unused(dcr, true);
}

static void end_writing(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    report_lost_data(dcr);
    --dev->num_writers;
    // Another job may have ended the volume since our last block, and even have mounted the next one.
    if (!dir_create_jobmedia_record(dcr)) {
        fail_job(jcr, "Could not create JobMedia record for Volume=\"%s\" Job=%s\n", dcr->getVolCatName(), jcr->Job);
    }
    if (!dev->is_labeled()) return;
    bool last = dev->num_writers == 0;
    if (last && dev->can_write() && dev->block_num > 0) {
        dev->weof(1);
        write_ansi_ibm_labels(dcr, ANSI_WRITE_EOF, dev->VolHdr.VolName);
    }
    if (!dev->at_weot()) {
        dev->VolCatInfo.VolCatFiles = dev->get_file();
        dir_update_volume_info(dcr, false);
    }
    if (last) {
        volume_unused(dcr, true);
        device_close_event(dcr);
    }
}

void close_idle_device(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    if (dev->num_writers > 0 || (dev->is_tape() && dev->has_cap(CAP_ALWAYSOPEN))) return;
    device_close_event(dcr);
    dev->close();
    free_volume(dev);
}

// Runs with the mutex free: the command may take its time.
static void run_alert_command(DCR* dcr) {
    SD_JCR* jcr = dcr->jcr;
    const char* command = dcr->device->alert_command;
    if (!command || !*command || !jcr || jcr->is_job_canceled()) return;
    POOLMEM* alert = get_pool_memory(PM_FNAME);
    edit_device_command(dcr, alert, command, "");
    int status;
    if (BPIPE* pipe = open_bpipe(alert, 60 * 5, "r")) {
        char line[500];
        while (fgets(line, sizeof(line), pipe->rfd)) Jmsg(jcr, M_ALERT, 0, "Alert: %s", line);
        status = close_bpipe(pipe);
    } else {
        status = errno;
    }
    if (status != 0) {
        berrno be;
        be.set_errno(status);
        Jmsg(jcr, M_ALERT, 0, "3997 Bad alert command: %s: ERR=%s.\n", alert, be.bstrerror());
    }
    free_pool_memory(alert);
}

static void give_back_device(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    DMSG(100, "release_device device %s is %s\n", dev->print_name(), dev->is_tape() ? "tape" : "disk");

    store_before_release(dcr);
    bool mine = take_device(dev);
    int32_t previous = dev->blocked();
    if (mine) {
        previous == BST_NOT_BLOCKED ? block_device(dev, BST_RELEASING) : dev->set_blocked(BST_RELEASING);
    }
    // What this job did counts, not what the device looks like: others may write there by now.
    if (!dcr->has_device) {
        dcr->unreserve_device(true);
    } else {
        dcr->clear_reserved();
        dcr->is_writing() ? end_writing(dcr) : end_reading(dcr);
    }
    dcr->has_device = false;
    close_idle_device(dcr);
    dev->unlock();

    run_alert_command(dcr);

    dev->lock();
    if (mine) unblock_device(dev);
    dev->unlock();
    dev->wake_waiting_jobs();
    notify_device_release();
}

bool release_device(DCR* dcr) {
    SD_JCR* jcr = dcr->jcr;
    // A restore that didn't get the device for its next volume has none: what it tried last is another job's.
    if (dcr->has_device || dcr->is_reserved()) give_back_device(dcr);
    if (dcr->keep_dcr) {
        dcr->dev->detach_dcr_from_dev(dcr);
    } else {
        free_dcr(dcr);
    }
    if (jcr) dequeue_messages(jcr);
    return true;
}

bool clean_device(DCR* dcr) {
    dcr->keep_dcr = true;
    bool ok = release_device(dcr);
    dcr->keep_dcr = false;
    return ok;
}
