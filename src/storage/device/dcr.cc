// Making, moving and freeing device control records.
#include "storage/device/dcr.h"

#include <cstring>

#include "lib/core/system.h"
#include "storage/storage.h"
#include "storage/volume/restore/bootstrap.h"

// The name may be the record's own field, in which case the copy onto itself is skipped. Either
// way the catalog data counts as invalid until someone marks it valid again.
void DCR::setVolCatName(const char* name) {
    if (name != VolCatInfo.VolCatName) bstrncpy(VolCatInfo.VolCatName, name);
    setVolCatInfo(false);
}

void DCR::free_blocks() {
    free_block(block);
    block = nullptr;
}

bool DCR::is_virtual_autochanger() const {
    // A null command means no changer at all and gives false; only an empty one or "/dev/null"
    // gives true.
    return device && device->changer_command &&
           (*device->changer_command == 0 || strcmp(device->changer_command, "/dev/null") == 0);
}

DCR* new_dcr(SD_JCR* jcr, DCR* dcr, DEVICE* dev, bool writing) {
    if (!dcr) {
        dcr = new DCR;
        dcr->tid = pthread_self();
        dcr->spool_fd = -1;
    }
    // The old device must let go before dev changes below, or its list would keep a DCR that works
    // elsewhere.
    if (dcr->attached_to_dev && dcr->dev) dcr->dev->detach_dcr_from_dev(dcr);
    dcr->jcr = jcr;
    if (dcr->attached_to_dev) assertion_failed(__FILE__, __LINE__, "!dcr->attached_to_dev"); // DCR is attached. Wrong!
    if (dev) {
        dcr->free_blocks();
        dcr->block = new_block(dev);
        if (dcr->rec) free_record(dcr->rec);
        dcr->rec = new_record();
        // The job's own limit wins unless it is 0: with 0 for the job and 500 for the device, 500
        // applies.
        dcr->max_job_spool_size = jcr && jcr->spool_size ? jcr->spool_size : dev->device->max_job_spool_size;
        dcr->device = dev->device;
        dcr->set_dev(dev);
        dev->attach_dcr_to_dev(dcr);
    }
    writing ? dcr->set_writing() : dcr->clear_writing();
    return dcr;
}

void free_dcr(DCR* dcr) {
    SD_JCR* jcr = dcr->jcr;
    if (jcr) {
        // Cancel and status commands look at the device through these two, under this lock.
        jcr->lock();
        // Each pointer is cleared only if it is this DCR, so a job that reads and writes keeps its
        // other one.
        if (jcr->dcr == dcr) jcr->dcr = nullptr;
        if (jcr->read_dcr == dcr) jcr->read_dcr = nullptr;
        jcr->unlock();
    }
    // Detaching comes before the delete, since the device's list would otherwise point to freed
    // memory.
    if (dcr->dev) dcr->dev->detach_dcr_from_dev(dcr);
    dcr->free_blocks();
    if (dcr->rec) free_record(dcr->rec);
    delete dcr;
}

void set_dcr_from_vol(DCR* dcr, const VOL_LIST* volume) {
    bstrncpy(dcr->VolumeName, volume->VolumeName);
    // This leaves the catalog data marked invalid, although slot and changer state are filled in
    // below: slot 3 counts as in the changer, slot 0 doesn't.
    dcr->setVolCatName(volume->VolumeName);
    bstrncpy(dcr->media_type, volume->MediaType);
    dcr->VolCatInfo.Slot = volume->Slot;
    dcr->VolCatInfo.InChanger = volume->Slot > 0;
}
