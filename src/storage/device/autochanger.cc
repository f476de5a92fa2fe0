// What a plain device answers where a tape library would move media, and the expansion of command templates. A device
// of the changer "/dev/null" has all its volumes at hand: they count as loaded, and no program is run.
#include "storage/device/autochanger.h"

#include <strings.h>

#include <cstring>

#include "lib/process/child.h"
#include "lib/text/numbers.h"
#include "storage/daemon/volume_list.h"
#include "storage/storage.h"

static bool complete(DEVRES* device, char*& own, const char* changers, const char* what) {
    if (!own && changers) own = bstrdup(changers);
    if (own) return true;
    Jmsg(nullptr, M_ERROR, 0, "No Changer %s given for device %s. Cannot continue.\n", what, device->hdr.name);
    return false;
}

bool init_autochangers() {
    bool ok = true;
    for (AUTOCHANGER* changer = next_autochanger(nullptr); changer; changer = next_autochanger(changer)) {
        for (DEVRES* device : items_of<DEVRES>(changer->device)) {
            ok = complete(device, device->changer_name, changer->changer_name, "Name") && ok;
            ok = complete(device, device->changer_command, changer->changer_command, "Command") && ok;
        }
    }
    return ok;
}

int get_autochanger_loaded_slot(DCR* dcr) {
    if (!dcr || !dcr->dev || !dcr->dev->is_autochanger() || !dcr->device->changer_command) return -1;
    return dcr->is_virtual_autochanger() ? 1 : -1;
}

int autoload_device(DCR* dcr, bool, BSOCK*) {
    return dcr->dev->is_autochanger() && dcr->is_virtual_autochanger() ? 1 : 0;
}

bool unload_autochanger(DCR* dcr, int slot) {
    if (slot == 0) return true;
    if (!dcr->dev->is_autochanger() || !dcr->device->changer_name || !dcr->is_virtual_autochanger()) return false;
    dcr->dev->clear_unload();
    return true;
}

bool unload_other_drive(DCR* dcr, int) {
    const AUTOCHANGER* changer = dcr->device->changer_res;
    return changer && changer->device->size() == 1;
}

bool unload_dev(DCR*, DEVICE*) {
    return false;
}

void lock_changer(DCR* dcr) {
    AUTOCHANGER* changer = dcr->device->changer_res;
    if (!changer) return;
    if (int status = rwl_writelock(&changer->changer_lock); status != 0) {
        berrno be;
        Jmsg(dcr->jcr, M_ERROR_TERM, 0, "Lock failure on autochanger. ERR=%s\n", be.bstrerror(status));
    }
}

void unlock_changer(DCR* dcr) {
    AUTOCHANGER* changer = dcr->device->changer_res;
    if (!changer) return;
    if (int status = rwl_writeunlock(&changer->changer_lock); status != 0) {
        berrno be;
        Jmsg(dcr->jcr, M_ERROR_TERM, 0, "Unlock failure on autochanger. ERR=%s\n", be.bstrerror(status));
    }
}

bool autochanger_cmd(DCR* dcr, BSOCK* dir, const char* operation) {
    DEVICE* dev = dcr->dev;
    bool drives = strcasecmp(operation, "drives") == 0;
    if (!dev->is_autochanger() || !dcr->device->changer_name || !dcr->device->changer_command) {
        if (drives) dir->fsend("drives=1\n");
        dir->fsend("3993 Device %s not an autochanger device.\n", dev->print_name());
        return false;
    }
    if (drives) {
        const AUTOCHANGER* changer = dcr->device->changer_res;
        dir->fsend("drives=%d\n", changer ? changer->device->size() : 1);
    } else {
        dir->fsend("3996 Open bpipe failed.\n"); // there is no program that could list anything
    }
    return true;
}

// --- Command templates ----------------------------------------------------------------------------------------------

// The name of the volume that the command is about, as far as it is known.
static void append_volume_name(DCR* dcr, POOLMEM*& out) {
    if (dcr->getVolCatName()[0]) {
        pm_strcat(out, dcr->getVolCatName());
    } else if (dcr->VolumeName[0]) {
        pm_strcat(out, dcr->VolumeName);
    } else {
        VolumeListGuard guard;
        VOLRES* volume = dcr->dev->vol;
        pm_strcat(out, volume && volume->vol_name ? volume->vol_name : dcr->dev->VolHdr.VolName);
    }
}

char* edit_device_codes(DCR* dcr, POOLMEM*& out, const char* command, const char* operation) {
    auto text_or_none = [](const char* text) { return text ? text : "*None*"; };
    char number[30];
    *out = 0;
    for (const char* p = command; *p; p++) {
        if (*p != '%' || !p[1]) {
            const char letter[2] = {*p, 0};
            pm_strcat(out, letter);
            continue;
        }
        switch (*++p) {
        case '%': pm_strcat(out, "%"); break;
        case 'a': pm_strcat(out, dcr->dev->archive_name()); break;
        case 'c': pm_strcat(out, text_or_none(dcr->device->changer_name)); break;
        case 'd': pm_strcat(out, edit_int64(dcr->dev->drive_index, number)); break;
        case 'f': pm_strcat(out, text_or_none(dcr->jcr->client_name)); break;
        case 'j': pm_strcat(out, dcr->jcr->Job); break;
        case 'l': pm_strcat(out, "*None*"); break;
        case 'o': pm_strcat(out, text_or_none(operation)); break;
        case 's': pm_strcat(out, edit_int64(dcr->VolCatInfo.Slot - 1, number)); break;
        case 'S': pm_strcat(out, edit_int64(dcr->VolCatInfo.Slot, number)); break;
        case 'v': append_volume_name(dcr, out); break;
        default: {
            const char code[3] = {'%', *p, 0};
            pm_strcat(out, code);
            break;
        }
        }
    }
    return out;
}

char* edit_device_command(DCR* dcr, POOLMEM*& out, const char* command, const char* operation) {
    POOL_MEM words_text(PM_FNAME);
    words_text.strcpy(command);
    char* words[100];
    int count;
    build_argc_argv(words_text.c_str(), &count, words, 100);
    POOLMEM* word = get_pool_memory(PM_FNAME);
    *out = 0;
    for (int i = 0; i < count; i++) {
        edit_device_codes(dcr, word, words[i], operation);
        bool plain = *word && !strpbrk(word, " \t\"'");
        const char* quote = plain ? "" : strchr(word, '"') ? "'" : "\"";
        if (i > 0) pm_strcat(out, " ");
        pm_strcat(out, quote);
        pm_strcat(out, word);
        pm_strcat(out, quote);
    }
    free_pool_memory(word);
    return out;
}
