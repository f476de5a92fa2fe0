// The hand of a tape library: brings the wanted slot into a drive, puts tapes back, and lists what lies where. A device
// of the changer "/dev/null" has all its volumes at hand: they count as loaded, and no program is run.
//
// What a drive holds is remembered; after each failure the changer is asked again.
#include "storage/device/autochanger.h"

#include <strings.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <optional>
#include <sstream>
#include <string>
#include <string_view>

#include "lib/process/child.h"
#include "lib/text/numbers.h"
#include "storage/daemon/catalog_requests.h"
#include "storage/daemon/reservation/volume_list.h"
#include "storage/storage.h"

// Fills in a value only where the device has none. The device gets a copy of its own through
// bstrdup and doesn't share the string of the Autochanger resource. With neither value set, the
// error names the device and the missing setting.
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
            // complete() stands left of the && so that it runs even after a failure. One start of
            // the daemon thus reports every missing setting, not just the first.
            ok = complete(device, device->changer_name, changer->changer_name, "Name") && ok;
            ok = complete(device, device->changer_command, changer->changer_command, "Command") && ok;
        }
    }
    return ok;
}

// Both the name and the command have to be there. A virtual changer passes this test too, so
// callers that are about to run the program ask has_changer_program() or is_virtual_autochanger()
// as well.
static bool has_changer(const DCR* dcr) {
    return dcr->dev->is_autochanger() && dcr->device->changer_name && dcr->device->changer_command;
}

bool has_changer_program(const DCR* dcr) {
    return has_changer(dcr) && !dcr->is_virtual_autochanger();
}

// --- Running the program --------------------------------------------------------------------------------------------

void lock_changer(DCR* dcr) {
    AUTOCHANGER* changer = dcr->device->changer_res;
    // A device without an Autochanger resource has no lock to share. unlock_changer() makes the
    // same test, so the two stay paired.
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

namespace {

// The library for more than one look or run. Nobody may wait for anything else with it.
class ChangerTurn {
public:
    // put_back() and load_slot() hold a turn while the ChangerRun inside takes another one on the
    // same thread. The changer lock therefore has to let its writer in again, and each turn gives
    // back just its own hold.
    explicit ChangerTurn(DCR* dcr) : dcr_(dcr) { lock_changer(dcr); }
    ~ChangerTurn() { unlock_changer(dcr_); }
    // A copy would unlock the library a second time.
    ChangerTurn(const ChangerTurn&) = delete;
    ChangerTurn& operator=(const ChangerTurn&) = delete;

private:
    DCR* dcr_;
};

// One run of the changer program, from its turn in the library to its end.
class ChangerRun {
public:
    ChangerRun(DCR* dcr, const char* operation, const DEVICE* drive, int32_t slot) {
        POOL_MEM command(PM_FNAME);
        // The template is that of the DCR's device even when the command is about another drive;
        // only the drive and the slot in it are the caller's.
        edit_device_command(dcr, *command.addr(), dcr->device->changer_command, operation, drive, slot);
        // The turn is local to the constructor, so the lock is free again as soon as the program
        // has ended. Status and output stay readable afterwards. A caller that has to note the
        // outcome under the lock holds a ChangerTurn around the run.
        ChangerTurn turn(dcr);
        status =
            run_program_full_output(command.c_str(), static_cast<int>(dcr->device->max_changer_wait), *output_.addr());
        DMSG(50, "Changer: %s. stat=%d result=%s\n", command.c_str(), status, output());
    }
    bool ok() const { return status == 0; }
    const char* output() const { return output_.c_str(); }
    const char* reason() { return error_.bstrerror(status); }

    int status;

private:
    POOL_MEM output_{PM_MESSAGE};
    berrno error_;
};

} // namespace

// --- What a drive holds ---------------------------------------------------------------------------------------------

static int ask_loaded_slot(DCR* dcr, DEVICE* drive) {
    SD_JCR* jcr = dcr->jcr;
    const auto index = static_cast<int32_t>(drive->drive_index);
    // Polling would repeat these messages at each round, so they are left out then.
    const bool says_all = !dcr->dev->poll && debug_level >= 1;
    if (says_all) Qmsg(jcr, M_INFO, 0, "3301 Issuing autochanger \"loaded? drive %d\" command.\n", index);
    ChangerRun run(dcr, "loaded", drive, dcr->VolCatInfo.Slot);
    if (!run.ok()) {
        Qmsg(jcr, M_INFO, 0, "3991 Bad autochanger \"loaded? drive %d\" command: ERR=%s.\nResults=%s\n", index,
             run.reason(), run.output());
        // After a failure nothing is known about the drive. With the slot forgotten, loaded_slot()
        // can't answer from memory and runs the program again.
        drive->clear_slot();
        return -1;
    }
    const auto slot = static_cast<int32_t>(str_to_int64(run.output()));
    if (says_all && slot > 0) {
        Qmsg(jcr, M_INFO, 0, "3302 Autochanger \"loaded? drive %d\", result is Slot %d.\n", index, slot);
    } else if (says_all) {
        Qmsg(jcr, M_INFO, 0, "3302 Autochanger \"loaded? drive %d\", result: nothing loaded.\n", index);
    }
    // Negative answers are all remembered as -1, while the caller gets the number as it came. 0
    // means an empty drive and is remembered as such.
    drive->set_slot(std::max(slot, -1));
    return slot;
}

// As far as it is known, else the changer is asked; a second time when it fails.
static int loaded_slot(DCR* dcr, DEVICE* drive) {
    // The remembered slot counts only for a drive that is kept open, and only when it is above 0.
    // A remembered 0 or an unknown slot leads to a question to the changer.
    if (drive->get_slot() > 0 && drive->has_cap(CAP_ALWAYSOPEN)) return drive->get_slot();
    const int slot = ask_loaded_slot(dcr, drive);
    return slot >= 0 ? slot : ask_loaded_slot(dcr, drive);
}

// Asks just once, unlike loaded_slot(). A virtual changer has no program to ask, so its answer is
// 1 unless a slot is already remembered for an always open drive.
int get_autochanger_loaded_slot(DCR* dcr) {
    if (!dcr || !dcr->dev || !dcr->dev->is_autochanger() || !dcr->device->changer_command) return -1;
    DEVICE* dev = dcr->dev;
    if (dev->get_slot() > 0 && dev->has_cap(CAP_ALWAYSOPEN)) return dev->get_slot();
    return dcr->is_virtual_autochanger() ? 1 : ask_loaded_slot(dcr, dev);
}

// --- Out of a drive -------------------------------------------------------------------------------------------------

// The caller has the drive for itself.
static bool put_back(DCR* dcr, DEVICE* drive, int slot) {
    SD_JCR* jcr = dcr->jcr;
    const auto index = static_cast<int32_t>(drive->drive_index);
    Qmsg(jcr, M_INFO, 0, "3307 Issuing autochanger \"unload slot %d, drive %d\" command.\n", slot, index);
    // The device is closed before the program is run, since the changer can't take a tape out of a
    // drive that is held open.
    drive->close();
    std::optional<ChangerTurn> turn(std::in_place, dcr); // until it is noted what the drive holds
    ChangerRun run(dcr, "unload", drive, slot);
    // Success means an empty drive, which is 0. After a failure the tape may be anywhere between
    // drive and slot, so the slot becomes unknown instead of keeping its old number.
    run.ok() ? drive->set_slot(0) : drive->clear_slot();
    // The library is given back before others are woken and messages are sent, so nobody waits for
    // the lock longer than the move takes.
    turn.reset();
    if (run.ok()) {
        drive->clear_unload();
        notify_device_release(); // another drive may wait for this tape
        return true;
    }
    if (drive == dcr->dev) {
        Qmsg(jcr, M_INFO, 0, "3995 Bad autochanger \"unload slot %d, drive %d\": ERR=%s\nResults=%s\n", slot, index,
             run.reason(), run.output());
    } else {
        Qmsg(jcr, M_INFO, 0, "3997 Bad autochanger \"unload slot %d, drive %d\": ERR=%s.\n", slot, index, run.reason());
    }
    return false;
}

// Slot 0 succeeds before anything else is looked at, even for a device without a changer. Slot -1
// is replaced by what the drive holds: if that is 5, slot 5 is put back; if it is 0, no program
// moves anything, but the volume is still given up.
bool unload_autochanger(DCR* dcr, int slot) {
    DEVICE* dev = dcr->dev;
    if (slot == 0) return true;
    if (!has_changer(dcr)) return false;
    if (dcr->is_virtual_autochanger()) {
        dev->clear_unload();
        return true;
    }
    if (slot < 0) slot = loaded_slot(dcr, dev);
    // put_back() runs only for a real slot. If it fails, the volume stays reserved for this drive,
    // since the tape may still be in it.
    if (slot < 0 || (slot > 0 && !put_back(dcr, dev, slot))) return false;
    free_volume(dev);
    return true;
}

// Takes another drive while nobody works with it, and has it blocked as long as it lives.
class IdleDrive {
public:
    // The test and the block happen under one hold of the drive's mutex, so no job can start on
    // the drive in between. The mutex is then free while the changer runs, which can take minutes,
    // and the block alone keeps others away.
    explicit IdleDrive(DEVICE* drive) : drive_(drive) {
        drive->lock();
        is_mine_ = !drive->is_busy() && !drive->is_blocked();
        if (is_mine_) block_device(drive, BST_RELEASING);
        drive->unlock();
    }
    ~IdleDrive() {
        // Only a block set here is lifted. If the drive was blocked by somebody else, that block
        // has to outlive this object.
        if (is_mine_) drive_->dunblock();
    }
    IdleDrive(const IdleDrive&) = delete;
    IdleDrive& operator=(const IdleDrive&) = delete;
    explicit operator bool() const { return is_mine_; }

private:
    DEVICE* drive_;
    bool is_mine_;
};

bool unload_dev(DCR* dcr, DEVICE* drive) {
    if (!dcr->device->changer_res || !has_changer_program(dcr)) return false;
    // The drive is taken before the changer is asked about it, so the answer still holds when
    // put_back() acts on it. The block ends on each way out of this method.
    IdleDrive idle(drive);
    if (!idle) return false;
    const int slot = loaded_slot(dcr, drive);
    if (slot <= 0 || !put_back(dcr, drive, slot)) return false;
    free_volume(drive);
    return true;
}

// Asks about each other drive until one has the slot, which can mean one run of the program per
// drive. Each answer also refreshes the slot remembered for that drive, which is_in_other_drive()
// reads later.
static DEVICE* drive_with_slot(DCR* dcr, int slot) {
    for (DEVRES* resource : items_of<DEVRES>(dcr->device->changer_res->device)) {
        DEVICE* drive = resource->dev;
        if (drive && drive != dcr->dev && loaded_slot(dcr, drive) == slot) return drive;
    }
    return nullptr;
}

// Each round looks for the tape anew, tries to unload the drive that has it, and waits if that
// drive is in use. A canceled job ends the loop with false.
bool unload_other_drive(DCR* dcr, int slot) {
    const AUTOCHANGER* changer = dcr->device->changer_res;
    if (!changer || changer->device->size() == 1) return true; // there is no other drive
    for (int retries = 0; !dcr->jcr->is_job_canceled();) {
        // The count is read before the drives are looked at. A drive released between the look and
        // the wait then shows as a changed count, and the release isn't slept through.
        const uint64 releases = device_release_count();
        DEVICE* drive = drive_with_slot(dcr, slot); // the tape may have left it while we waited
        if (!drive || unload_dev(dcr, drive)) return true;
        if (!drive->is_busy() && !drive->is_blocked()) return false; // the changer failed
        if (retries == 3) {
            // Whoever writes may go on with another tape. A restore needs this one, and its reader gives it back.
            const bool needs_this_one = dcr->is_reading() && dcr->jcr->JobId != 0;
            Qmsg(dcr->jcr, needs_this_one ? M_INFO : M_WARNING, 0,
                 "Volume \"%s\" wanted on %s is in use by device %s\n", dcr->VolumeName, dcr->dev->print_name(),
                 drive->print_name());
            if (!needs_this_one) {
                // This drive gives up its claim on the volume, so that the writing job can be
                // offered another one.
                volume_unused(dcr);
                return false;
            }
        }
        wait_for_device(dcr, retries, releases);
    }
    return false;
}

// --- Into the drive -------------------------------------------------------------------------------------------------

static int wanted_slot(const DCR* dcr) {
    // A volume outside the library counts as slot 0 whatever its catalog entry says, and so does a
    // negative slot. With InChanger set, slot 7 stays 7; without it, 7 becomes 0.
    return dcr->VolCatInfo.InChanger ? std::max(dcr->VolCatInfo.Slot, 0) : 0;
}

// Looks only at remembered slots and runs no program. load_slot() calls it under the changer lock,
// and put_back() and load_slot() note their results under the same lock, so no move is half noted
// here.
static bool is_in_other_drive(const DCR* dcr, int slot) {
    for (const DEVRES* resource :
         items_of<const DEVRES>(dcr->device->changer_res ? dcr->device->changer_res->device : nullptr)) {
        if (resource->dev && resource->dev != dcr->dev && resource->dev->get_slot() == slot) return true;
    }
    return false;
}

// drive: the tape is in this DCR's drive. away: the list calls the slot empty and shows the tape
// in no drive. unknown: everything else, including a listing that failed.
enum class Place { drive, away, unknown };

// Where the changer's own list has the slot's tape. What it doesn't say outright is unknown.
static Place place_of_tape(DCR* dcr, int slot) {
    ChangerRun run(dcr, "listall", dcr->dev, slot);
    if (!run.ok()) return Place::unknown;
    // For slot 5 and drive 0, a line that starts with "D:0:F:5:" means drive. "D:1:F:5:" means
    // another drive has the tape, thus unknown. "S:5:E" means away. The colon behind the number
    // keeps slot 5 from matching slot 50.
    const std::string number = std::to_string(slot), drive = "D:" + std::to_string(dcr->dev->drive_index) + ":F:";
    Place place = Place::unknown;
    std::istringstream lines(run.output());
    for (std::string line; std::getline(lines, line);) {
        if (line.starts_with(drive + number + ":")) return Place::drive;
        const bool is_in_drive = line.starts_with("D:") && (line.find(":F:" + number + ":") != std::string::npos ||
                                                            line.find(":F:-1:") != std::string::npos);
        if (is_in_drive) return Place::unknown; // another one's, or one whose slot the changer has forgotten
        // An empty slot doesn't end the search, because a later line may still show the tape in a
        // drive. The whole line is compared, so a slot that isn't reported as plainly empty never
        // counts.
        if (line == "S:" + number + ":E" || line == "I:" + number + ":E") place = Place::away;
    }
    return place;
}

// The drive is empty. 0: another drive was faster to take the tape.
static int load_slot(DCR* dcr, int slot, bool writing) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    const auto index = static_cast<int32_t>(dev->drive_index);
    dev->close();
    std::optional<ChangerTurn> turn(std::in_place, dcr); // until it is noted what the drive holds
    // unload_other_drive() looked without holding the lock up to here, so the tape may have gone
    // to another drive since. The 0 sends autoload_device() round its loop again.
    if (is_in_other_drive(dcr, slot)) return 0;
    Qmsg(jcr, M_INFO, 0, "3304 Issuing autochanger \"load slot %d, drive %d\" command.\n", slot, index);
    // Whatever the catalog record held, the DCR now names the slot that is really being loaded.
    dcr->VolCatInfo.Slot = slot;
    ChangerRun run(dcr, "load", dev, slot);
    // A failed load isn't the last word for a writing job: the changer's list may show that the
    // tape did arrive, which then counts as loaded. A reading job gets unknown at once, since it
    // can't go on with another tape.
    const Place place = run.ok() ? Place::drive : writing ? place_of_tape(dcr, slot) : Place::unknown;
    place == Place::drive ? dev->set_slot(slot) : dev->clear_slot();
    turn.reset();
    if (run.ok()) {
        Qmsg(jcr, M_INFO, 0, "3305 Autochanger \"load slot %d, drive %d\", status is OK.\n", slot, index);
    } else {
        // Fatal only when nobody knows where the tape is. In the other two cases the job goes on,
        // with this tape or with another.
        Qmsg(jcr, place == Place::unknown ? M_FATAL : M_INFO, 0,
             "3992 Bad autochanger \"load slot %d, drive %d\": ERR=%s.\nResults=%s\n", slot, index, run.reason(),
             run.output());
    }
    if (place == Place::away) return SLOT_IS_EMPTY;
    if (place == Place::unknown) {
        if (jcr->JobId != 0) jcr->setJobStatus(JS_FATAL_ERROR); // a director's command may try another drive
        return -1;
    }
    // The drive's volume entry belongs to the volume list, so it is read and changed under that
    // list's lock. The swap is over once the tape is in the drive.
    VolumeListGuard guard;
    if (VOLRES* volume = dev->vol) volume->clear_swapping();
    return 1;
}

// Answers the simple cases first, finds the slot, empties this drive, frees the tape from any
// other drive, and loads it. The order matters: a load needs this drive empty and the tape back in
// its slot.
int autoload_device(DCR* dcr, bool writing, BSOCK* dir) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    if (!dev->is_autochanger()) return 0;
    if (dcr->is_virtual_autochanger()) return 1;
    int slot = wanted_slot(dcr);
    if (slot == 0 && writing) {
        // With a director's console at the other end, no other volume is looked for, and the call
        // ends with nothing done.
        if (dir) return 0;
        if (dir_find_next_appendable_volume(dcr)) {
            // The director's answer has put another volume into the DCR, so the slot is worked out
            // again. It may still be 0 if that volume isn't in the library either.
            slot = wanted_slot(dcr);
        } else {
            dcr->clear_wait();
        }
    }
    if (slot == 0 || !has_changer(dcr)) {
        // A polling device comes by here again and again, so it returns without repeating the
        // advice below.
        if (dev->poll) return 0;
        if (slot == 0) {
            Qmsg(jcr, M_INFO, 0, "No slot defined in catalog (slot=%d) for Volume \"%s\" on %s.\n", slot,
                 dcr->getVolCatName(), dev->print_name());
            Qmsg(jcr, M_INFO, 0, "Cartridge change or \"update slots\" may be required.\n");
        } else if (!dcr->device->changer_name) {
            Qmsg(jcr, M_INFO, 0, "No \"Changer Device\" for %s. Manual load of Volume may be required.\n",
                 dev->print_name());
        } else {
            Qmsg(jcr, M_INFO, 0, "No \"Changer Command\" for %s. Manual load of Volume may be requird.\n",
                 dev->print_name());
        }
        return 0;
    }
    const int loaded = loaded_slot(dcr, dev);
    if (loaded == slot) return 1;
    // The device's reservation is that of the volume which comes, so it isn't given up with the one that goes.
    if (loaded < 0 || (loaded > 0 && !put_back(dcr, dev, loaded))) return -1;
    // 0 is the loop's sign for one more round, when another drive took the tape between the unload
    // and the load. What leaves the loop is 1, -1 or SLOT_IS_EMPTY.
    int result = 0;
    while (result == 0) result = unload_other_drive(dcr, slot) ? load_slot(dcr, slot, writing) : -1;
    return result;
}

// --- Listings -------------------------------------------------------------------------------------------------------

// One message for each line, so that the director's console can take them apart.
static void send_lines(BSOCK* dir, std::string_view output) {
    while (!output.empty()) {
        // The newline goes along with its line, and a last line without one is sent as it is.
        // "a\nb" gives "a\n" with length 2, then "b" with length 1.
        const size_t length = std::min(output.find('\n'), output.size() - 1) + 1;
        dir->send_data(output.data(), static_cast<int32_t>(length));
        output.remove_prefix(length);
    }
}

static void send_slots(BSOCK* dir, std::string_view output) {
    // Only the first line counts, cut to 98 characters. For an empty output both values are the
    // largest size_t, and adding 1 wraps to 0, so substr() takes nothing.
    output = output.substr(0, std::min(output.find('\n'), output.size() - 1) + 1).substr(0, 98);
    // A line of blanks alone finds no other character; the smaller value, its own size, then
    // removes all of it and nothing is sent. "  10" becomes "slots=10".
    output.remove_prefix(std::min(output.find_first_not_of(" \t"), output.size()));
    if (!output.empty()) dir->fsend("slots=%s", std::string(output).c_str());
}

bool autochanger_cmd(DCR* dcr, BSOCK* dir, const char* operation) {
    DEVICE* dev = dcr->dev;
    const bool drives = strcasecmp(operation, "drives") == 0;
    if (!has_changer(dcr)) {
        // The console gets a drive count even from a device without a changer, followed by the
        // refusal.
        if (drives) dir->fsend("drives=1\n");
        dir->fsend("3993 Device %s not an autochanger device.\n", dev->print_name());
        return false;
    }
    if (drives) {
        const AUTOCHANGER* changer = dcr->device->changer_res;
        dir->fsend("drives=%d\n", changer ? changer->device->size() : 1);
        return true;
    }
    if (!has_changer_program(dcr)) {
        dir->fsend("3996 Open bpipe failed.\n"); // there is no program that could list anything
        return true;
    }
    const bool lists = strcasecmp(operation, "list") == 0 || strcasecmp(operation, "listall") == 0;
    // A listing is also the moment to bring the remembered slot of this drive up to date, so the
    // changer is asked even if the slot is known.
    if (lists) ask_loaded_slot(dcr, dev);
    dir->fsend("3306 Issuing autochanger \"%s\" command.\n", operation);
    ChangerRun run(dcr, operation, dev, dcr->VolCatInfo.Slot); // its lock is free before a slow director reads
    // ENOENT is told like a program that couldn't be opened. Other failures come after whatever
    // output there was, and the method still returns true, since false is kept for a device
    // without a changer.
    if (run.status == ENOENT) {
        dir->fsend("3996 Open bpipe failed.\n");
        return true;
    }
    if (lists) {
        send_lines(dir, run.output());
    } else if (strcasecmp(operation, "slots") == 0) {
        send_slots(dir, run.output());
    }
    if (!run.ok()) dir->fsend("Autochanger error: ERR=%s\n", run.reason());
    return true;
}

// --- Command templates ----------------------------------------------------------------------------------------------

// The name of the volume that the command is about, as far as it is known.
static void append_volume_name(DCR* dcr, POOLMEM*& out) {
    // The catalog's name goes first, then the name the job wants, then the volume reserved on the
    // drive, and last the label that was read from the tape.
    if (dcr->getVolCatName()[0]) {
        pm_strcat(out, dcr->getVolCatName());
    } else if (dcr->VolumeName[0]) {
        pm_strcat(out, dcr->VolumeName);
    } else {
        // The entry may be replaced by another thread, so its name is copied while the list is
        // locked.
        VolumeListGuard guard;
        VOLRES* volume = dcr->dev->vol;
        pm_strcat(out, volume && volume->vol_name ? volume->vol_name : dcr->dev->VolHdr.VolName);
    }
}

static void expand(DCR* dcr, POOLMEM*& out, const char* command, const char* operation, const DEVICE* drive,
                   int32_t slot) {
    auto text_or_none = [](const char* text) { return text ? text : "*None*"; };
    char number[30];
    *out = 0;
    for (const char* p = command; *p; p++) {
        // A % at the very end has no letter behind it and is copied as it stands.
        if (*p != '%' || !p[1]) {
            const char letter[2] = {*p, 0};
            pm_strcat(out, letter);
            continue;
        }
        switch (*++p) {
        case '%': pm_strcat(out, "%"); break;
        case 'a': pm_strcat(out, drive->archive_name()); break;
        case 'c': pm_strcat(out, text_or_none(dcr->device->changer_name)); break;
        case 'd': pm_strcat(out, edit_int64(drive->drive_index, number)); break;
        case 'f': pm_strcat(out, text_or_none(dcr->jcr->client_name)); break;
        case 'j': pm_strcat(out, dcr->jcr->Job); break;
        case 'l': pm_strcat(out, "*None*"); break;
        case 'o': pm_strcat(out, text_or_none(operation)); break;
        // %s counts slots from 0 and %S from 1: slot 5 gives 4 and 5.
        case 's': pm_strcat(out, edit_int64(slot - 1, number)); break;
        case 'S': pm_strcat(out, edit_int64(slot, number)); break;
        case 'v': append_volume_name(dcr, out); break;
        // An unknown code stays in the text with its %, so "%x" comes out as "%x".
        default: {
            const char code[3] = {'%', *p, 0};
            pm_strcat(out, code);
            break;
        }
        }
    }
}

// Expands the template as one text without quoting. A value with blanks would fall apart into
// several arguments if the result were run, which is what edit_device_command() is for.
char* edit_device_codes(DCR* dcr, POOLMEM*& out, const char* command, const char* operation) {
    expand(dcr, out, command, operation, dcr->dev, dcr->VolCatInfo.Slot);
    return out;
}

char* edit_device_command(DCR* dcr, POOLMEM*& out, const char* command, const char* operation) {
    return edit_device_command(dcr, out, command, operation, dcr->dev, dcr->VolCatInfo.Slot);
}

char* edit_device_command(DCR* dcr, POOLMEM*& out, const char* command, const char* operation, const DEVICE* drive,
                          int32_t slot) {
    // build_argc_argv() cuts its text into words in place, so it works on a copy and the
    // configured template stays whole.
    POOL_MEM words_text(PM_FNAME);
    words_text.strcpy(command);
    char* words[100];
    int count;
    build_argc_argv(words_text.c_str(), &count, words, 100);
    POOLMEM* word = get_pool_memory(PM_FNAME);
    *out = 0;
    for (int i = 0; i < count; i++) {
        // The template is split before its codes are expanded, so blanks inside a value can't make
        // new words. With the changer name "/dev/my changer", the template %c %o and the operation
        // load give "/dev/my changer" load.
        expand(dcr, word, words[i], operation, drive, slot);
        // An empty word isn't plain either: it goes out as a pair of quotes, so that the arguments
        // behind it keep their positions.
        bool plain = *word && !strpbrk(word, " \t\"'");
        // A word with a double quote in it is wrapped in single quotes, any other in double ones,
        // so it's becomes "it's".
        const char* quote = plain ? "" : strchr(word, '"') ? "'" : "\"";
        if (i > 0) pm_strcat(out, " ");
        pm_strcat(out, quote);
        pm_strcat(out, word);
        pm_strcat(out, quote);
    }
    free_pool_memory(word);
    return out;
}
