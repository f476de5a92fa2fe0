// The volumes that a job is going to read, in the order in which it needs them. While they stand here, the daemon's
// read list keeps every other job from appending to them.
#include <algorithm>
#include <cstring>

#include "lib/core/system.h"
#include "storage/daemon/volume_list.h"
#include "storage/storage.h"
#include "storage/volume/bootstrap.h"

VOL_LIST* new_restore_volume() {
    return static_cast<VOL_LIST*>(bcalloc(1, sizeof(VOL_LIST)));
}

bool add_restore_volume(SD_JCR* jcr, VOL_LIST* volume) {
    add_read_volume(jcr, volume->VolumeName);
    VOL_LIST** place = &jcr->VolList;
    for (; *place; place = &(*place)->next) {
        if (strcmp((*place)->VolumeName, volume->VolumeName) != 0) continue;
        (*place)->start_file = std::min((*place)->start_file, volume->start_file);
        return false;
    }
    volume->next = nullptr;
    *place = volume;
    return true;
}

static void add_and_count(SD_JCR* jcr, VOL_LIST* volume) {
    if (add_restore_volume(jcr, volume)) {
        jcr->NumReadVolumes++;
    } else {
        bfree(volume);
    }
}

static void add_volumes_of(SD_JCR* jcr, const BSR* bsr) {
    uint32_t start_file = UINT32_MAX;
    for (const BSR_VOLFILE* file = bsr->volfile; file; file = file->next)
        start_file = std::min(start_file, file->sfile);
    for (const BSR_VOLUME* wanted = bsr->volume; wanted; wanted = wanted->next) {
        VOL_LIST* volume = new_restore_volume();
        bstrncpy(volume->VolumeName, wanted->VolumeName);
        bstrncpy(volume->MediaType, wanted->MediaType);
        bstrncpy(volume->Device, wanted->Device);
        volume->Slot = wanted->Slot;
        volume->start_file = start_file;
        start_file = 0; // the data goes on at the beginning of the next volume
        add_and_count(jcr, volume);
    }
}

// Without a bootstrap the job names its volumes itself: "first|second|third".
static void add_volumes_of(SD_JCR* jcr, DCR* dcr) {
    char* rest = dcr->VolumeName;
    while (rest && *rest) {
        char* name = strsep(&rest, "|");
        VOL_LIST* volume = new_restore_volume();
        bstrncpy(volume->VolumeName, name);
        bstrncpy(volume->MediaType, dcr->media_type);
        add_and_count(jcr, volume);
    }
}

void create_restore_volume_list(SD_JCR* jcr) {
    jcr->NumReadVolumes = 0;
    jcr->CurReadVolume = 0;
    if (!jcr->bsr) {
        if (DCR* dcr = jcr->read_dcr ? jcr->read_dcr : jcr->dcr) add_volumes_of(jcr, dcr);
    } else if (jcr->bsr->volume && jcr->bsr->volume->VolumeName[0]) {
        for (const BSR* bsr = jcr->bsr; bsr; bsr = bsr->next) add_volumes_of(jcr, bsr);
    }
}

void free_restore_volume_list(SD_JCR* jcr) {
    while (VOL_LIST* volume = jcr->VolList) {
        jcr->VolList = volume->next;
        remove_read_volume(jcr, volume->VolumeName);
        bfree(volume);
    }
}
