// The director's commands on devices: mount, unmount, release, and the listings of a tape library. Labels are
// label_command.cc.
#include <cstring>

#include "lib/core/system.h"
#include "lib/job/jobtext.h"
#include "lib/text/scan.h"
#include "storage/daemon/device_command.h"
#include "storage/daemon/reservation/reservation.h"
#include "storage/daemon/reservation/volume_list.h"
#include "storage/device/autochanger.h"

// --- Finding a device -----------------------------------------------------------------------------------------------

// A device that couldn't be built at the daemon's start is tried again. Null: it still can't.
static DEVICE* built_device(SD_JCR* jcr, DEVRES* device) {
    if (device->dev) return device->dev;
    lock_reservations(); // nobody else builds it
    // The first test runs without the lock. Another thread may have built the device while this
    // one waited for it, so the second test keeps it from being built twice.
    if (!device->dev) init_dev(jcr, device);
    unlock_reservations();
    return device->dev;
}

// A device of the right name but another media type is passed over, and so is one that can't be
// built. Several resources may share a name, and the first that fits and works is taken. A null
// media_type accepts any type.
static DEVRES* find_plain_device(SD_JCR* jcr, const char* name, const char* media_type) {
    for (DEVRES* device = next_device(nullptr); device; device = next_device(device)) {
        if (strcmp(device->hdr.name, name) != 0) continue;
        if (media_type && strcmp(device->media_type, media_type) != 0) continue;
        if (built_device(jcr, device)) {
            DMSG(20, "Found device %s\n", device->hdr.name);
            return device;
        }
        // Only a warning, because a later resource of the same name may still do.
        Jmsg(jcr, M_WARNING, 0, "\n     Device \"%s\" requested by DIR could not be opened or does not exist.\n", name);
    }
    return nullptr;
}

// Takes the first usable drive in the changer's own order. A negative `drive` accepts any index, a
// null media_type any type. With drives 0 and 1 and drive=1, the first is skipped and the second
// returned; with drive=-1 the first is returned if it may be autoselected.
static DEVRES* find_drive(SD_JCR* jcr, AUTOCHANGER* changer, const char* media_type, int drive) {
    for (DEVRES* device : items_of<DEVRES>(changer->device)) {
        // Must come first: the tests below read autoselect and drive_index from the built device.
        if (!built_device(jcr, device)) {
            Jmsg(jcr, M_WARNING, 0,
                 "\n     Device \"%s\" in changer \"%s\" requested by DIR could not be opened or does not exist.\n",
                 device->hdr.name, changer->hdr.name);
        } else if (!device->dev->autoselect) {
            DMSG(100, "Device %s not autoselect skipped.\n", device->hdr.name);
        } else if ((drive >= 0 && drive != static_cast<int>(device->dev->drive_index)) ||
                   (media_type && strcmp(device->media_type, media_type) != 0)) {
            DMSG(100, "Device %s drive wrong: want=%d got=%d skipping\n", device->hdr.name, drive,
                 static_cast<int>(device->dev->drive_index));
        } else {
            DMSG(20, "Found changer device %s\n", device->hdr.name);
            return device;
        }
    }
    return nullptr;
}

// A plain device wins over a changer of the same name, and then `drive` plays no part. The name is
// decoded in place, so the caller's buffer holds the readable name afterwards. The caller frees
// the DCR that is returned.
DCR* find_device(SD_JCR* jcr, POOL_MEM& device_name, const char* media_type, int drive) {
    unbash_spaces(device_name);
    const char* name = device_name.c_str();
    DEVRES* device = find_plain_device(jcr, name, media_type);
    for (AUTOCHANGER* changer = next_autochanger(nullptr); changer && !device; changer = next_autochanger(changer)) {
        if (strcmp(changer->hdr.name, name) != 0) continue;
        device = find_drive(jcr, changer, media_type, drive);
        // Only the first changer of that name is searched, even when none of its drives fits.
        break;
    }
    return device ? new_dcr(jcr, nullptr, device->dev, false) : nullptr;
}

// --- One command ----------------------------------------------------------------------------------------------------

static DCR* find_or_refuse(SD_JCR* jcr, const char* name, const char* media_type, int drive) {
    // find_device() rewrites the name that it gets, so it works on a copy. The refusal below then
    // shows the decoded name.
    POOL_MEM device_name(PM_NAME);
    device_name.strcpy(name);
    DCR* dcr = find_device(jcr, device_name, media_type, drive);
    if (!dcr) jcr->dir_bsock->fsend("3999 Device \"%s\" not found or could not be opened.\n", device_name.c_str());
    return dcr;
}

// Members are initialised in the order in which the class declares them. dcr has to stay declared
// before dev, whose initialiser reads it.
DeviceCommand::DeviceCommand(SD_JCR* jcr, const char* name, const char* media_type, int drive)
    : jcr(jcr), dcr(find_or_refuse(jcr, name, media_type, drive)), dev(dcr ? dcr->dev : nullptr) {
    // No device, no mutex: the destructor returns just as early when there is no DCR, so lock and
    // unlock stay paired.
    if (!dev) return;
    wait_until_ready(dev);
    dev->lock();
}

// Devices count as neighbours when their archive names are equal. Only those blocked in
// BST_WAITING_FOR_SYSOP are woken, and resources without a built device are skipped.
static void wake_jobs_with_same_volumes(const DEVICE* dev) {
    for (DEVRES* device = next_device(nullptr); device; device = next_device(device)) {
        DEVICE* other = device->dev;
        if (other && other != dev && other->blocked() == BST_WAITING_FOR_SYSOP &&
            strcmp(other->archive_name(), dev->archive_name()) == 0) {
            other->wake_waiting_jobs();
        }
    }
}

// The order matters: the mutex is released first, then waiting jobs are woken, the DCR is freed,
// and only then is anything sent. A send may block for as long as the director doesn't read. dev
// is a member of its own, so it can still be used once the DCR is gone.
DeviceCommand::~DeviceCommand() {
    if (!dcr) return;
    dev->unlock();
    if (wakes_job_) dev->wake_waiting_jobs();
    if (wakes_neighbours_) wake_jobs_with_same_volumes(dev);
    notify_device_release(); // whatever was done, somebody may have waited for it
    free_dcr(dcr);
    if (is_busy_) send_dir_busy_message(jcr->dir_bsock, dev);
    for (const std::string& line : answers_) {
        jcr->dir_bsock->send_data(line.c_str(), static_cast<int32_t>(line.size()));
    }
}

bool end_command(SD_JCR* jcr) {
    dequeue_messages(jcr);
    jcr->dir_bsock->signal(BNET_EOD);
    return true;
}

void refuse_line(SD_JCR* jcr, const char* reason) {
    // The line lies in the message buffer of the same socket that sends the answer, so it is
    // copied before that socket is used again.
    pm_strcpy(jcr->errmsg, jcr->dir_bsock->msg);
    jcr->dir_bsock->fsend("%s: %s\n", reason, jcr->errmsg);
}

// --- Mount ----------------------------------------------------------------------------------------------------------

static void answer_mounted_volume(DeviceCommand& command, const char* how, const std::string& VolumeName) {
    DEVICE* dev = command.dev;
    if (!VolumeName.empty()) {
        command.answer("3001 Device \"%s\" is %s with Volume \"%s\"\n", dev->print_name(), how, VolumeName.c_str());
    } else {
        command.answer("3905 Device \"%s\" open but no Dozuze volume is mounted.\n"
                       "If this is not a blank tape, try unmounting and remounting the Volume.\n",
                       dev->print_name());
    }
}

// False: the wanted slot isn't in the drive. A drive in use keeps what it has.
static bool load_slot(DeviceCommand& command, int slot) {
    // Slot 0 means that the director named none. There is nothing to load then, nor on a device
    // outside a changer, and both count as success.
    if (slot <= 0 || !command.dev->is_autochanger()) return true;
    // The tape isn't moved under a running job. If slot 5 is wanted and the busy drive holds slot
    // 3, this is false; if it holds slot 5, the wish is already met.
    if (command.dev->is_busy() && !command.dev->can_steal_lock()) return command.dev->get_slot() == slot;
    bool ok = false;
    command.borrow(BST_DOING_ACQUIRE, [&] { ok = try_autoload_device(command.dcr, slot, ""); });
    return ok;
}

// Opens a tape to see what is on it. False: it has been answered why not.
static bool open_tape(DeviceCommand& command) {
    DEVICE* dev = command.dev;
    bool ok = false;
    command.borrow(BST_DOING_ACQUIRE, [&] { ok = dev->open(command.dcr, OPEN_READ_ONLY); });
    if (!ok) command.answer("3901 Unable to open device \"%s\": ERR=%s\n", dev->print_name(), dev->bstrerror());
    return ok;
}

// Somebody may have changed the disk by hand: its Mount Command runs again.
static void forget_mounted_disk(DEVICE* dev) {
    if (dev->is_unmountable()) dev->set_mounted(false);
}

// The volumes of other devices are opened by name, when a job needs one. False: its file system can't be mounted.
static bool mount_file_system(DeviceCommand& command) {
    DEVICE* dev = command.dev;
    forget_mounted_disk(dev);
    if (!dev->is_unmountable()) {
        command.answer("3906 File device \"%s\" is always mounted.\n", dev->print_name());
        // A waiting job is woken here too, because the volume it wants may have appeared in the
        // folder without any mount.
        command.wake_job();
        return true;
    }
    bool ok = false;
    command.borrow(BST_DOING_ACQUIRE, [&] { ok = dev->mount(1); });
    if (ok) {
        command.answer("3002 Device \"%s\" is mounted.\n", dev->print_name());
    } else {
        command.answer("3907 %s", dev->bstrerror());
    }
    return ok;
}

// A free device gets no new blocked state here. An open one is only reported, a closed tape is
// opened to read its label, and anything else has its file system mounted.
static bool mount_free_device(DeviceCommand& command, int slot, bool keep_loaded) {
    DEVICE* dev = command.dev;
    // A failed load doesn't end the command. The director still hears what is in the drive, and
    // the failure shows only in the return value.
    bool ok = load_slot(command, slot);
    if (dev->is_open()) {
        answer_mounted_volume(command, "mounted", dev->is_labeled() ? dev->VolHdr.VolName : "");
    } else if (!dev->is_tape()) {
        // The mount stands first in the expression so that it runs even when the slot couldn't be
        // loaded.
        ok = mount_file_system(command) && ok;
    } else if (open_tape(command)) {
        answer_mounted_volume(command, "already mounted", read_label(command, keep_loaded));
        // The tape was opened only to look at its label. Without CAP_ALWAYSOPEN it isn't left
        // open.
        if (!dev->has_cap(CAP_ALWAYSOPEN)) dev->close();
    } else {
        ok = false;
    }
    return ok;
}

// An operator had unmounted it, perhaps while a job waited: that one looks for its volume again.
static bool mount_unmounted_device(DeviceCommand& command, int slot, bool keep_loaded) {
    DEVICE* dev = command.dev;
    // Read before any borrow(), which makes the device show another state while the work runs.
    const bool has_waiting_job = dev->blocked() == BST_UNMOUNTED_WAITING_FOR_SYSOP;
    bool ok = load_slot(command, slot);
    bool is_there;
    if (!dev->is_tape()) {
        is_there = mount_file_system(command);
    } else if ((is_there = open_tape(command))) {
        std::string VolumeName;
        if (has_waiting_job) {
            // The label is read directly here, not through read_label(), which would answer on its
            // own and follow `keep_loaded`.
            command.borrow(BST_DOING_ACQUIRE, [&] {
                if (read_dev_volume_label(command.dcr) == VOL_OK) VolumeName = dev->VolHdr.VolName;
                leave_volume(command.dcr, true); // it is the job's to take
            });
        } else {
            VolumeName = read_label(command, keep_loaded);
        }
        answer_mounted_volume(command, "mounted", VolumeName);
    }
    // Without a waiting job the device is freed even if the tape couldn't be opened. With one, it
    // moves to BST_MOUNT only when the medium is there; after a failure the job isn't woken and no
    // new state is set.
    if (!has_waiting_job) {
        unblock_device(dev);
    } else if (is_there) {
        dev->set_blocked(BST_MOUNT);
    }
    if (is_there) command.wake_job();
    return ok && is_there;
}

// The blocked state decides everything. Only a free or unmounted device is worked on here, and the
// states in which another thread is at work just get an answer. The result reaches the caller
// through mount_cmd_ex(); mount_cmd() drops it.
static bool mount_device(DeviceCommand& command, int slot, bool keep_loaded) {
    DEVICE* dev = command.dev;
    switch (dev->blocked()) {
    case BST_NOT_BLOCKED: return mount_free_device(command, slot, keep_loaded);
    case BST_UNMOUNTED:
    case BST_UNMOUNTED_WAITING_FOR_SYSOP: return mount_unmounted_device(command, slot, keep_loaded);
    case BST_WAITING_FOR_SYSOP:
        forget_mounted_disk(dev);
        // Nothing is opened or loaded here. The waiting job is woken and finds BST_MOUNT, which is
        // why a slot in the command is ignored.
        dev->set_blocked(BST_MOUNT);
        command.answer("3001 OK mount requested. %sDevice=%s\n", slot > 0 ? "Specified slot ignored. " : "",
                       dev->print_name());
        command.wake_job();
        return true;
    case BST_DOING_ACQUIRE: command.answer("3001 Device \"%s\" is doing acquire.\n", dev->print_name()); return false;
    case BST_WRITING_LABEL: command.answer("3903 Device \"%s\" is being labeled.\n", dev->print_name()); return false;
    case BST_RELEASING: command.answer("3930 Device \"%s\" is being released.\n", dev->print_name()); return false;
    default: command.answer("3905 Unknown wait state %d\n", dev->blocked()); return false;
    }
}

static bool mount_line(SD_JCR* jcr, bool keep_loaded) {
    const char* line = jcr->dir_bsock->msg;
    char name[MAX_NAME_LENGTH];
    int32_t drive = 0, slot = 0;
    // The longer form is tried first, since the shorter one would match its beginning and lose the
    // slot. For "mount Tape drive=1" the first scan yields 2 fields, not 3; the second then
    // succeeds with drive 1 and slot 0.
    bool ok = bsscanf(line, "mount %127s drive=%d slot=%d", name, &drive, &slot) == 3;
    if (!ok) {
        slot = 0;
        ok = bsscanf(line, "mount %127s drive=%d", name, &drive) == 2;
    }
    DMSG(100, "ok=%d drive=%d slot=%d\n", ok, drive, slot);
    if (!ok) {
        refuse_line(jcr, "3909 Error scanning mount command");
        return false;
    }
    DeviceCommand command(jcr, name, nullptr, drive);
    if (!command) return false;
    // Of several devices for one folder the director names the first, whichever the job waits on.
    if (!command.dev->is_tape()) command.wake_neighbours();
    return mount_device(command, slot, keep_loaded);
}

bool mount_cmd(SD_JCR* jcr) {
    // The DeviceCommand inside mount_line() is gone when this returns, so its answers are sent
    // before the end mark.
    mount_line(jcr, false);
    return end_command(jcr);
}

// Sends no end mark, and hands on whether the mount succeeded.
bool mount_cmd_ex(SD_JCR* jcr) {
    return mount_line(jcr, true);
}

// --- Unmount --------------------------------------------------------------------------------------------------------

// Takes the volume out of the drive, or out of use where nothing can move it.
static void unload_volume(DeviceCommand& command) {
    if (unload_autochanger(command.dcr, -1)) return;
    command.dev->close();
    free_volume(command.dev);
}

// False: the file system can't be unmounted.
static bool answer_unmounted(DeviceCommand& command, bool ok, const char* number) {
    DEVICE* dev = command.dev;
    if (ok) {
        command.answer("%s Device \"%s\" unmounted.\n", number, dev->print_name());
    } else {
        command.answer("3907 %s", dev->bstrerror());
    }
    return ok;
}

// The device isn't blocked afterwards: jobs may still take it, unlike after unmount_open_device().
// Where there is no file system to unmount, the answer is "already unmounted" even if a tape has
// just been moved out of the drive.
static bool unmount_closed_device(DeviceCommand& command) {
    DEVICE* dev = command.dev;
    bool ok = true;
    command.borrow(BST_DOING_ACQUIRE, [&] {
        // The caller has checked only that the device can be borrowed. It may be closed and yet
        // busy, and then its tape stays where it is.
        if (!dev->is_busy()) unload_autochanger(command.dcr, -1);
        if (dev->is_unmountable()) ok = dev->unmount(1);
    });
    if (dev->is_unmountable()) return answer_unmounted(command, ok, "3002");
    command.answer("3901 Device \"%s\" is already unmounted.\n", dev->print_name());
    return true;
}

// Afterwards the device is kept from all jobs until it is mounted again.
static bool unmount_open_device(DeviceCommand& command) {
    DEVICE* dev = command.dev;
    // Must be read before borrow() changes what the device shows.
    const bool has_waiting_job = dev->blocked() == BST_WAITING_FOR_SYSOP;
    bool ok = true;
    command.borrow(BST_DOING_ACQUIRE, [&] {
        unload_volume(command);
        if (dev->is_unmountable()) ok = dev->unmount(1);
    });
    // Without a waiting job the device is blocked even when its file system couldn't be unmounted.
    // With one, the state changes only on success.
    if (!has_waiting_job) {
        dev->set_blocked(BST_UNMOUNTED);
        dev->no_wait_id = 0;
        return answer_unmounted(command, ok, "3002");
    }
    if (ok) dev->set_blocked(BST_UNMOUNTED_WAITING_FOR_SYSOP);
    return answer_unmounted(command, ok, "3001");
}

// The order of the tests matters: a closed device that can be borrowed is dealt with first, so the
// later branches see open devices or ones that somebody holds. Refusals count as true as well;
// false means that a file system couldn't be unmounted.
static bool unmount_device(DeviceCommand& command) {
    DEVICE* dev = command.dev;
    if (!dev->is_open() && command.can_borrow()) return unmount_closed_device(command);
    if (!dev->is_open() && !dev->is_unmountable()) {
        command.answer("3901 Device \"%s\" is already unmounted.\n", dev->print_name());
    } else if (dev->blocked() == BST_WAITING_FOR_SYSOP || (!dev->is_busy() && command.can_borrow())) {
        return unmount_open_device(command);
    } else if (dev->blocked() == BST_DOING_ACQUIRE) {
        command.answer("3902 Device \"%s\" is busy in acquire.\n", dev->print_name());
    } else if (dev->blocked() == BST_WRITING_LABEL) {
        command.answer("3903 Device \"%s\" is being labeled.\n", dev->print_name());
    } else {
        command.answer_busy();
    }
    return true;
}

bool unmount_cmd_ex(SD_JCR* jcr) {
    char name[MAX_NAME_LENGTH];
    int32_t drive;
    if (bsscanf(jcr->dir_bsock->msg, "unmount %127s drive=%d", name, &drive) != 2) {
        refuse_line(jcr, "3907 Error scanning unmount command");
        return false;
    }
    DeviceCommand command(jcr, name, nullptr, drive);
    return command && unmount_device(command);
}

bool unmount_cmd(SD_JCR* jcr) {
    unmount_cmd_ex(jcr);
    return end_command(jcr);
}

// --- Release --------------------------------------------------------------------------------------------------------

static void release_volume(DeviceCommand& command) {
    DEVICE* dev = command.dev;
    auto unload = [&] { unload_autochanger(command.dcr, -1); };
    if (!dev->is_open()) {
        // A closed drive may still hold a tape. It is moved out if nobody uses the drive, and the
        // answer is the same either way.
        if (!dev->is_busy() && command.can_borrow()) command.borrow(BST_DOING_ACQUIRE, unload);
        command.answer("3921 Device \"%s\" already released.\n", dev->print_name());
        return;
    }
    switch (dev->blocked()) {
    case BST_WAITING_FOR_SYSOP:
        // The tape goes, but the job isn't woken and goes on waiting for its operator.
        command.borrow(BST_DOING_ACQUIRE, unload);
        command.answer("3922 Device \"%s\" waiting for sysop.\n", dev->print_name());
        return;
    case BST_UNMOUNTED_WAITING_FOR_SYSOP:
        command.answer("3922 Device \"%s\" waiting for mount.\n", dev->print_name());
        return;
    case BST_DOING_ACQUIRE: command.answer("3923 Device \"%s\" is busy in acquire.\n", dev->print_name()); return;
    case BST_WRITING_LABEL: command.answer("3914 Device \"%s\" is being labeled.\n", dev->print_name()); return;
    // Free and unmounted devices come through here, and the test below decides whether they can be
    // had.
    default: break;
    }
    if (dev->is_busy() || !command.can_borrow()) {
        command.answer_busy();
        return;
    }
    command.borrow(BST_DOING_ACQUIRE, [&] { command.dcr->release_volume(); });
    command.answer("3022 Device \"%s\" released.\n", dev->print_name());
}

bool release_cmd(SD_JCR* jcr) {
    char name[MAX_NAME_LENGTH];
    int32_t drive;
    if (bsscanf(jcr->dir_bsock->msg, "release %127s drive=%d", name, &drive) != 2) {
        refuse_line(jcr, "3927 Error scanning release command");
    } else if (DeviceCommand command(jcr, name, nullptr, drive); command) {
        release_volume(command);
    }
    return end_command(jcr);
}

// --- Tape libraries -------------------------------------------------------------------------------------------------

// Null: the line has none of these forms.
static const char* scan_changer_line(const char* line, char* name) {
    // "listall" has to be tried before "list". A blank in a scanf format also matches no blank at
    // all, so the second form would take "autochanger listall Lib" and read the name as "all".
    if (bsscanf(line, "autochanger listall %127s", name) == 1) return "listall";
    if (bsscanf(line, "autochanger list %127s", name) == 1) return "list";
    if (bsscanf(line, "autochanger slots %127s", name) == 1) return "slots";
    if (bsscanf(line, "autochanger drives %127s", name) == 1) return "drives";
    return nullptr;
}

// The changer's own lock is enough for a listing, whatever the drives do.
bool changer_cmd(SD_JCR* jcr) {
    char name[MAX_NAME_LENGTH];
    const char* operation = scan_changer_line(jcr->dir_bsock->msg, name);
    if (!operation) {
        refuse_line(jcr, "3908 Error scanning autochanger drives/list/slots command");
    } else if (DCR* dcr = find_or_refuse(jcr, name, nullptr, -1)) {
        // The name may equally have matched a plain device that belongs to no changer.
        if (dcr->device->changer_res) {
            autochanger_cmd(dcr, jcr->dir_bsock, operation);
        } else {
            jcr->dir_bsock->fsend("3998 Device \"%s\" is not an autochanger.\n", dcr->dev->print_name());
        }
        free_dcr(dcr);
    }
    return end_command(jcr);
}
