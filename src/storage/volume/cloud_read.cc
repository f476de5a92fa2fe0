// A restore from a bucket: the director has named the objects.
#include "applog/clog.h"
#include "storage/volume/cloud_objects.h"

// All records of the open object. False: it can't be read to its end, or not sent.
static bool read_object(DCR* dcr, const char* name, DEV_RECORD* record, bool send(DCR* dcr, DEV_RECORD* record)) {
    SD_JCR* jcr = dcr->jcr;
    while (!jcr->is_job_canceled()) {
        int length = dcr->read_cloud_record(jcr->CloudJobId, name, record);
        if (length < 0) return false;
        // The length can't decide this: a record without data also gives 0, and it has to be sent.
        if (record->state_bits & REC_EMPTY) return true;
        if (record->FileIndex < 0) {
            LOGMSG(AL_DEBUG, "rec->FileIndex < 0");
            continue;
        }
        if (!send(dcr, record)) {
            LOGMSG(AL_ERROR, "Error sending to File daemon. ERR=%s", jcr->file_bsock->bstrerror());
            return false;
        }
    }
    return false;
}

// A damaged object leaves no reason in errmsg.
static bool fail(DCR* dcr, const char* name) {
    SD_JCR* jcr = dcr->jcr;
    // After a cancellation or a broken connection to the client the object isn't to blame, so no
    // error is reported against the bucket. The result is false all the same.
    if (!jcr->is_job_canceled() && !jcr->file_bsock->is_error()) {
        Jmsg(jcr, M_ERROR, 0, "Error reading %s from the bucket of device %s: ERR=%s\n", name, dcr->dev->print_name(),
             *jcr->errmsg ? jcr->errmsg : "what it holds are no records of this backup");
    }
    return false;
}

static bool restore_object(DCR* dcr, const char* name, bool send(DCR* dcr, DEV_RECORD* record)) {
    SD_JCR* jcr = dcr->jcr;
    int backup_id = static_cast<int>(jcr->CloudJobId);
    *jcr->errmsg = 0;
    LOGMSG(AL_DEBUG, "cloud_open. resjobid:%d, filename:%s.", backup_id, name);
    // Nothing is open after a failure here, so this path leaves without cloud_close.
    if (dcr->dev->cloud_open(jcr->CloudJobId, name, OPEN_READ_ONLY) == -1) {
        LOGMSG(AL_ERROR, "cloud_open. resjobid:%d,filename:%s failed.", backup_id, name);
        return fail(dcr, name);
    }
    DEV_RECORD* record = new_record();
    // read_cloud_record compares both numbers with those in each header, so they must be set
    // before the first read.
    record->VolSessionId = jcr->cloud_VolSessionId;
    record->VolSessionTime = jcr->cloud_VolSessionTime;
    // The result is kept for later, because the record must be freed and the object closed whether
    // or not reading succeeded.
    bool ok = read_object(dcr, name, record, send);
    free_record(record);
    LOGMSG(AL_DEBUG, "cloud_close. resjobid:%d, filename:%s.", backup_id, name);
    // A failed close fails the restore even if all records were sent.
    if (dcr->dev->cloud_close(jcr->CloudJobId, name) == -1) {
        LOGMSG(AL_ERROR, "cloud_close. jobid:%d,filename:%s.", static_cast<int>(jcr->JobId), name);
        return false;
    }
    if (ok) return true;
    LOGMSG(AL_ERROR, "ok=false or nreadlen <0");
    return fail(dcr, name);
}

bool read_cloud_objects(DCR* dcr, bool send(DCR* dcr, DEV_RECORD* record)) {
    SD_JCR* jcr = dcr->jcr;
    bool ok = true;
    for (const char* name : items_of<const char>(jcr->cloudflist)) {
        ok = restore_object(dcr, name, send);
        // The first object that fails ends the restore, and those behind it aren't opened.
        if (!ok) break;
    }
    // The list is used up on success and failure alike. Clearing the pointer keeps the job from
    // holding a deleted list.
    delete jcr->cloudflist;
    jcr->cloudflist = nullptr;
    return ok;
}
