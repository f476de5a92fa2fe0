// The counters of the mounted volume, and where on it each job's data begins. And the road on when a volume is full:
// the next one is mounted, and the block that didn't fit is written there.
#include <cerrno>

#include "lib/core/system.h"
#include "lib/core/times.h"
#include "lib/text/numbers.h"
#include "storage/daemon/catalog_requests.h"
#include "storage/device/device_events.h"

// --- Counters -------------------------------------------------------------------------------------------------------

void DEVICE::replaceVolCatInfo(const VOLCAT_INFO& info) {
    MutexGuard guard(volcat_mutex);
    VolCatInfo = info;
}

void DEVICE::clearVolCatBytes() {
    MutexGuard guard(volcat_mutex);
    VolCatInfo.VolCatBytes = VolCatInfo.VolCatAmetaBytes = 0;
}

template<class T, class N>
static void add(DEVICE* dev, T VOLCAT_INFO::*first, T VOLCAT_INFO::*second, N amount) {
    MutexGuard guard(dev->volcat_mutex);
    dev->VolCatInfo.*first += amount;
    dev->VolCatInfo.*second += amount;
    dev->setVolCatInfo(false);
}

void DEVICE::updateVolCatBytes(uint64 bytes) {
    add(this, &VOLCAT_INFO::VolCatAmetaBytes, &VOLCAT_INFO::VolCatBytes, bytes);
}
void DEVICE::updateVolCatBlocks(uint32_t count) {
    add(this, &VOLCAT_INFO::VolCatAmetaBlocks, &VOLCAT_INFO::VolCatBlocks, count);
}
void DEVICE::updateVolCatWrites(uint32_t count) {
    add(this, &VOLCAT_INFO::VolCatAmetaWrites, &VOLCAT_INFO::VolCatWrites, count);
}
void DEVICE::updateVolCatReads(uint32_t count) {
    add(this, &VOLCAT_INFO::VolCatAmetaReads, &VOLCAT_INFO::VolCatReads, count);
}
void DEVICE::updateVolCatReadBytes(uint64 bytes) {
    add(this, &VOLCAT_INFO::VolCatAmetaRBytes, &VOLCAT_INFO::VolCatRBytes, bytes);
}

// --- Where a job's data begins --------------------------------------------------------------------------------------

// Other jobs may be writing there now, so the address is looked at once.
void set_start_vol_position(DCR* dcr) {
    const DEVICE* dev = dcr->dev;
    if (dev->is_tape()) {
        dcr->StartBlock = dev->block_num;
        dcr->StartFile = dev->file;
    } else {
        const uint64 address = dev->file_addr;
        dcr->StartBlock = dcr->EndBlock = static_cast<uint32_t>(address);
        dcr->StartFile = dcr->EndFile = static_cast<uint32_t>(address >> 32);
    }
}

void set_new_file_parameters(DCR* dcr) {
    set_start_vol_position(dcr);
    DMSG(300, "Reset indices Vol=%s were: FI=%d LI=%d\n", dcr->VolumeName, dcr->VolFirstIndex, dcr->VolLastIndex);
    dcr->VolFirstIndex = 0;
    dcr->VolLastIndex = 0;
    dcr->NewFile = false;
    dcr->WroteVol = false;
}

void set_new_volume_parameters(DCR* dcr) {
    SD_JCR* jcr = dcr->jcr;
    DEVICE* dev = dcr->dev;
    DMSG(40, "set_new_volume_parameters dev=%s\n", dev->print_name());
    if (dcr->NewVol) {
        while (dcr->VolumeName[0] == 0 && !jcr->is_job_canceled()) {
            int retries = 5; // no report: the job that changes the volume makes its own
            dev->unlock();
            wait_for_device(dcr, retries);
            dev->lock_for_job(jcr);
        }
        if (!dir_get_volume_info(dcr, GET_VOL_INFO_FOR_WRITE)) {
            DMSG(40, "getvolinfo failed. No new Vol: %s", jcr->errmsg);
        }
    }
    set_new_file_parameters(dcr);
    jcr->NumWriteVolumes++;
    dcr->NewVol = false;
}

// --- The next volume ------------------------------------------------------------------------------------------------

// The caller holds the mutex and has the device blocked for itself. Writes the new volume's label block, which lies in
// the DCR's block when the device couldn't take it earlier, and gives the DCR its own block back.
static bool write_label_and_overflow(DCR* dcr, DEV_BLOCK* overflow, utime_t wait_start, int retries) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    DMSG(190, "write label block to dev\n");
    bool ok = dcr->write_block_to_dev();
    if (!ok) {
        berrno be;
        PMSG(0, "write_block_to_device Volume label failed. ERR=%s", be.bstrerror(dev->dev_errno));
    }
    free_block(dcr->block);
    dcr->block = overflow;
    if (!ok) return false;

    if (jcr->dcr) jcr->dcr->NewVol = false;
    set_new_volume_parameters(dcr);
    jcr->run_time += time(nullptr) - wait_start; // the wait isn't run time

    DMSG(190, "Write overflow block to dev\n");
    const ssize_t room = dcr->last_room;
    if (dcr->write_block_to_dev()) return true;
    if (const uint64 limit = limit_below_one_block(dcr)) {
        char size[EDIT_BUFFER_SIZE];
        fail_job(jcr, "Blocks of device %s don't fit on Volume \"%s\": its maximum size is %s bytes, a block has %u.\n",
                 dev->print_name(), dcr->VolumeName, edit_uint64_with_commas(limit, size), dcr->block->binbuf);
        return false;
    }
    berrno be;
    DMSG(0, "write_block_to_device overflow block failed. ERR=%s", be.bstrerror(dev->dev_errno));
    if (dcr->last_room <= room) retries--; // else volumes smaller than a block make room for it together
    if (retries >= 0 && fixup_device_block_write_error(dcr, retries)) return true;
    if (jcr->is_job_canceled()) return false; // the last try has told why
    fail_job(jcr, "Catastrophic error. Cannot write overflow block to device %s. ERR=%s\n", dev->print_name(),
             be.bstrerror(dev->dev_errno));
    return false;
}

bool fixup_device_block_write_error(DCR* dcr, int retries) {
    SD_JCR* jcr = dcr->jcr;
    DEVICE* dev = dcr->dev;
    utime_t wait_start = time(nullptr);
    char bytes[50], blocks[50], when[MAX_TIME_LENGTH];

    int32_t blocked = dev->blocked(); // by this job, while it despools
    if (blocked != BST_NOT_BLOCKED) unblock_device(dev);
    block_device(dev, BST_DOING_ACQUIRE);
    dev->unlock();

    bstrncpy(dcr->PrevVolName, dev->getVolCatName());
    DEV_BLOCK* overflow = dcr->block;
    dcr->block = new_block(dev);
    Jmsg(jcr, M_INFO, 0, "End of medium on Volume \"%s\" Bytes=%s Blocks=%s at %s.\n", dcr->PrevVolName,
         edit_uint64_with_commas(dev->VolCatInfo.VolCatBytes, bytes),
         edit_uint64_with_commas(dev->VolCatInfo.VolCatBlocks, blocks), bstrftime(when, sizeof(when), wait_start));
    DMSG(40, "set_unload dev=%s\n", dev->print_name());
    dev->set_unload();
    dcr->EndFile = dcr->StartFile = dcr->StartBlock = dcr->EndBlock = 0;

    // The last try comes when other jobs may have ended, and no longer keep their volumes.
    if (retries == 0) wait_for_device_release(device_release_count(), 30);
    bool ok = dcr->mount_next_write_volume();
    dcr->PrevVolName[0] = 0;
    if (ok) {
        dev->notify_newvol_in_attached_dcrs(dcr->getVolCatName());
        Jmsg(jcr, M_INFO, 0, "New volume \"%s\" mounted on device %s at %s.\n", dcr->VolumeName, dev->print_name(),
             bstrftime(when, sizeof(when), time(nullptr)));
        dev->lock();
        dev->VolCatInfo.VolCatJobs++;
        dir_update_volume_info(dcr, false);
        ok = write_label_and_overflow(dcr, overflow, wait_start, retries);
    } else {
        free_block(dcr->block);
        dcr->block = overflow;
        dev->lock();
    }

    end_block(dev);
    if (blocked != BST_NOT_BLOCKED && !dev->is_blocked()) block_device(dev, blocked);
    return ok;
}
