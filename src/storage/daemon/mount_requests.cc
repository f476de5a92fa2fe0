// A job that has no volume asks an operator and waits. The device stays blocked by the caller meanwhile, so its errmsg
// is this thread's.
#include "storage/daemon/catalog_requests.h"
#include "storage/storage.h"

// Whether the operator is told (again) before the next wait.
static bool should_ask(int last_result) {
    return last_result == WAIT_TIMEOUT || last_result == WAIT_MOUNT;
}

// True: the wait may go on. Otherwise the job has been told.
static bool may_wait_longer(DCR* dcr, int result, const char* where) {
    SD_JCR* jcr = dcr->jcr;
    DEVICE* dev = dcr->dev;
    if (result == WAIT_TIMEOUT) {
        if (double_dev_wait_time(dev)) return true;
        Mmsg(dev->errmsg, "Max time exceeded waiting to mount Storage Device %s for Job %s\n", dev->print_name(),
             jcr->Job);
        Jmsg(jcr, M_FATAL, 0, "%s", dev->errmsg);
        return false;
    }
    if (result == WAIT_ERROR) {
        Mmsg(dev->errmsg, "pthread error in %s\n", where);
        Jmsg(jcr, M_FATAL, 0, "%s", dev->errmsg);
        return false;
    }
    return true;
}

// --- One volume -----------------------------------------------------------------------------------------------------

static void ask_for_volume(DCR* dcr, bool writing) {
    // Only where something watches the device's room and marks it (ST_NOSPACE).
    const char* warning =
        dcr->dev->is_nospace() ? "\n\nWARNING: device is full! Please add more disk space then ...\n\n" : "";
    if (writing) {
        Jmsg(dcr->jcr, M_MOUNT, 0,
             "%sPlease mount append Volume \"%s\" or label a new one for:\n    Job:          %s\n    Storage:      %s\n"
             "    Pool:         %s\n    Media type:   %s\n",
             warning, dcr->VolumeName, dcr->jcr->Job, dcr->dev->print_name(), dcr->pool_name, dcr->media_type);
    } else {
        Jmsg(dcr->jcr, M_MOUNT, 0,
             "%sPlease mount read Volume \"%s\" for:\n    Job:          %s\n    Storage:      %s\n"
             "    Pool:         %s\n    Media type:   %s\n",
             warning, dcr->VolumeName, dcr->jcr->Job, dcr->dev->print_name(), dcr->pool_name, dcr->media_type);
    }
}

bool dir_ask_sysop_to_mount_volume(DCR* dcr, bool writing) {
    SD_JCR* jcr = dcr->jcr;
    DEVICE* dev = dcr->dev;
    if (!dcr->VolumeName[0]) {
        Mmsg(dev->errmsg, "Cannot request another volume: no volume name given.\n");
        return false;
    }
    int result = WAIT_TIMEOUT;
    do {
        if (jcr->is_job_canceled() || result == WAIT_CANCELED) {
            Mmsg(dev->errmsg, "Job %s canceled while waiting for mount on Storage Device %s.\n", jcr->Job,
                 dev->print_name());
            return false;
        }
        if (!dev->poll && should_ask(result)) ask_for_volume(dcr, writing);
        jcr->sendJobStatus(JS_WAIT_MOUNT);
        result = wait_for_sysop(dcr);
        if (dev->poll) break;
        if (!may_wait_longer(dcr, result, "mount_volume")) return false;
    } while (result == WAIT_TIMEOUT || result == WAIT_CANCELED);
    jcr->sendJobStatus(JS_RUNNING);
    return true;
}

// --- Any volume -----------------------------------------------------------------------------------------------------

static void ask_for_new_volume(DCR* dcr) {
    DEVICE* dev = dcr->dev;
    Mmsg(dev->errmsg,
         "Job %s is waiting. Cannot find any appendable volumes.\n"
         "Please use the \"label\" command to create a new Volume for:\n"
         "    Storage:      %s\n    Pool:         %s\n    Media type:   %s\n",
         dcr->jcr->Job, dev->print_name(), dcr->pool_name, dcr->media_type);
    Jmsg(dcr->jcr, M_MOUNT, 0, "%s", dev->errmsg);
}

bool dir_ask_sysop_to_create_appendable_volume(DCR* dcr) {
    SD_JCR* jcr = dcr->jcr;
    DEVICE* dev = dcr->dev;
    if (jcr->is_job_canceled()) return false;
    int result = WAIT_TIMEOUT;
    for (;;) {
        if (jcr->is_job_canceled()) {
            Mmsg(dev->errmsg, "Job %s canceled while waiting for mount on Storage Device \"%s\".\n", jcr->Job,
                 dev->print_name());
            Jmsg(jcr, M_INFO, 0, "%s", dev->errmsg);
            return false;
        }
        if (dir_find_next_appendable_volume(dcr)) break;
        if (dcr->must_wait()) break; // others have come to the device meanwhile, and this job stands in their way
        if (should_ask(result)) ask_for_new_volume(dcr);
        jcr->sendJobStatus(JS_WAIT_MEDIA);
        result = wait_for_sysop(dcr);
        if (!dev->poll && !may_wait_longer(dcr, result, "mount_next_volume.")) return false;
    }
    if (!dev->is_tape()) dev->poll = false; // as at a first try: what goes wrong with the new volume is told
    jcr->sendJobStatus(JS_RUNNING);
    return true;
}
