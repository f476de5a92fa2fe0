// The two lists of volumes: those that devices hold or have reserved, and those that jobs are going to read. Which
// device gets a volume is decided in reserve_volume.cc; here are the entries, the ways along the lists, and giving a
// volume up.
#include "storage/daemon/reservation/volume_list.h"

#include <cstring>
#include <string>
#include <vector>

#include "lib/core/system.h"
#include "storage/device/autochanger.h"
#include "storage/storage.h"

// Keeps counted volume entries in two sorted lists and lets devices and jobs give them up. An
// entry starts with one use, which belongs to the list or device that keeps it; a walk adds
// another, so an entry that is removed meanwhile stays in memory until the walk moves on.
// create_volume_lists must have run before anything is entered. The two lists have separate locks,
// and where both are needed the volume-list lock comes first.
static constexpr int debug = 150;

static dlist* vol_list;      // by name, each at most once; guarded by the volume-list lock
static dlist* read_vol_list; // by job and name, each pair at most once; guarded by read_vol_lock
static pthread_mutex_t read_vol_lock = PTHREAD_MUTEX_INITIALIZER;

// --- Entries --------------------------------------------------------------------------------------------------------

void VOLRES::init_mutex() {
    pthread_mutex_init(&m_mutex, nullptr);
}
void VOLRES::destroy_mutex() {
    pthread_mutex_destroy(&m_mutex);
}
void VOLRES::vLock() {
    lmgr_p(&m_mutex);
}
void VOLRES::vUnlock() {
    lmgr_v(&m_mutex);
}
void VOLRES::inc_use_count() {
    MutexGuard guard(m_mutex);
    m_use_count++;
}
// The count is returned from under the mutex, so that of several threads giving up a use just one
// sees 0 and frees the entry.
int32_t VOLRES::dec_use_count() {
    MutexGuard guard(m_mutex);
    return --m_use_count;
}

// Starts zeroed, with no flag set, and with its own copy of the name. Without a DCR the device
// stays null, as the read list needs it.
VOLRES* new_vol_item(DCR* dcr, const char* VolumeName) {
    auto* volume = static_cast<VOLRES*>(bcalloc(1, sizeof(VOLRES)));
    volume->vol_name = bstrdup(VolumeName);
    if (dcr) volume->dev = dcr->dev;
    volume->init_mutex();
    volume->m_use_count = 1;
    return volume;
}

// Must be out of its list before the last use goes, since nothing here unlinks it. For an entry
// with a device the caller holds the volume-list lock, because dev->vol may change.
void free_vol_item(VOLRES* volume) {
    if (volume->dec_use_count() > 0) return;
    // A rejected duplicate names the same device without being its volume, so the pointer is
    // cleared only if it is this very entry.
    if (DEVICE* dev = volume->dev; dev && dev->vol == volume) dev->vol = nullptr;
    bfree(volume->vol_name);
    volume->destroy_mutex();
    bfree(volume);
}

static int name_compare(void* item, void* list_item) {
    return strcmp(static_cast<VOLRES*>(item)->vol_name, static_cast<VOLRES*>(list_item)->vol_name);
}

// Job first, then name: job 7 with volume B comes before job 9 with volume A. Two jobs that read
// the same volume thus have an entry each.
static int read_compare(void* item, void* list_item) {
    uint32_t JobId = static_cast<VOLRES*>(item)->get_jobid();
    uint32_t other = static_cast<VOLRES*>(list_item)->get_jobid();
    if (JobId != other) return JobId < other ? -1 : 1;
    return name_compare(item, list_item);
}

// --- The lists ------------------------------------------------------------------------------------------------------

void create_volume_lists() {
    // Both lists are threaded through the same link member, so an entry can be in one of them at a
    // time.
    if (!vol_list) vol_list = new dlist(&VOLRES::link);
    if (!read_vol_list) read_vol_list = new dlist(&VOLRES::link);
}

// Unlinks each entry before giving up its use, as the link lies inside the entry. The pointer is
// reset through the reference, so that create_volume_lists can build the list anew.
static void free_list(dlist*& list) {
    while (list && !list->empty()) {
        auto* volume = static_cast<VOLRES*>(list->first());
        list->remove(volume);
        free_vol_item(volume);
    }
    delete list;
    list = nullptr;
}

void free_volume_lists() {
    VolumeListGuard guard;
    free_list(vol_list);
    MutexGuard read_guard(read_vol_lock);
    free_list(read_vol_list);
}

bool is_vol_list_empty() {
    VolumeListGuard guard;
    return !vol_list || vol_list->empty();
}

VOLRES* find_volume(const char* VolumeName) {
    VolumeListGuard guard;
    for (VOLRES* volume : items_of<VOLRES>(vol_list)) {
        if (strcmp(volume->vol_name, VolumeName) == 0) return volume;
    }
    return nullptr;
}

VOLRES* enter_volume(VOLRES* volume) {
    // If another entry comes back, the argument wasn't inserted and still belongs to the caller,
    // who has to free it as enter_for_device does.
    return static_cast<VOLRES*>(vol_list->binary_insert(volume, name_compare));
}

// --- Giving a volume up ---------------------------------------------------------------------------------------------

bool free_volume(DEVICE* dev) {
    VolumeListGuard guard;
    VOLRES* volume = dev->vol;
    if (!volume) return false;
    DMSG(debug, "free_volume %s dev=%s swapping=%d\n", volume->vol_name, dev->print_name(), volume->is_swapping());
    // A swapping volume stays booked on this device. Whoever wants it gone must clear the flag
    // first, as replace_old_volume does.
    if (volume->is_swapping()) return true;
    dev->vol = nullptr;
    // A reading entry made for a file device was never put into the list, so it must not be
    // unlinked from it.
    if (volume->is_writing()) vol_list->remove(volume);
    free_vol_item(volume);
    return true;
}

// Marks the device's volume as not in use. False: there is none, or it is on its way to another drive.
static bool leave_volume(DEVICE* dev) {
    VolumeListGuard guard;
    VOLRES* volume = dev->vol;
    if (!volume) return false;
    // Cleared even for a swapping volume; the result then keeps the callers from unloading or
    // freeing it.
    volume->clear_in_use();
    return !volume->is_swapping();
}

static bool keeps_medium(const DEVICE* dev) {
    return dev->is_tape() || dev->is_autochanger();
}

bool volume_unused(DCR* dcr, bool locked) {
    DEVICE* dev = dcr->dev;
    if (!leave_volume(dev)) return false;
    if (!keeps_medium(dev)) return free_volume(dev);
    // If the changer doesn't do the unloading, the device is closed and its reservation dropped
    // here.
    auto empty_drive = [&] {
        if (unload_autochanger(dcr, -1)) return;
        dev->close();
        free_volume(dev);
    };
    if (!locked) {
        empty_drive();
    } else if (dev->is_blocked_by_others()) {
        free_volume(dev); // it is theirs to empty
    } else {
        // The device's mutex is given up while the drive is emptied, and the BST_RELEASING state
        // marks the device meanwhile. leave_volume has already released its own hold on the
        // volume-list lock, so this function doesn't keep that during a slow unload.
        WorkWithoutMutex work(dev, BST_RELEASING);
        empty_drive();
    }
    return true;
}

bool volume_unused_ex(DCR* dcr) {
    if (!leave_volume(dcr->dev)) return false;
    // For a tape or changer drive dev->vol remains, merely marked unused: a later job can keep it
    // through reserve_volume, or another drive can fetch it once this device is idle.
    return keeps_medium(dcr->dev) || free_volume(dcr->dev);
}

// --- Volumes to be read ---------------------------------------------------------------------------------------------

void lock_read_volumes_p(const char*, int) {
    // This mutex isn't recursive, unlike the volume-list lock: a holder that calls
    // add_read_volume, remove_read_volume or find_read_volume would wait for itself.
    lmgr_p(&read_vol_lock);
}
void unlock_read_volumes() {
    lmgr_v(&read_vol_lock);
}

void add_read_volume(SD_JCR* jcr, const char* VolumeName) {
    VOLRES* volume = new_vol_item(nullptr, VolumeName);
    volume->set_jobid(jcr->JobId);
    volume->set_reading();
    MutexGuard guard(read_vol_lock);
    // Adding the same volume twice for one job leaves a single entry, so one remove_read_volume is
    // enough to clear it.
    if (read_vol_list->binary_insert(volume, read_compare) != volume) free_vol_item(volume);
}

void remove_read_volume(SD_JCR* jcr, const char* VolumeName) {
    MutexGuard guard(read_vol_lock);
    for (VOLRES* volume : items_of<VOLRES>(read_vol_list)) {
        if (volume->get_jobid() != jcr->JobId || strcmp(volume->vol_name, VolumeName) != 0) continue;
        read_vol_list->remove(volume);
        free_vol_item(volume);
        // Each pair of job and name is there at most once, and the loop couldn't go on from an
        // entry just freed. A pair that isn't found is ignored.
        return;
    }
}

VOLRES* find_read_volume(const char* VolumeName) {
    MutexGuard guard(read_vol_lock);
    for (VOLRES* volume : items_of<VOLRES>(read_vol_list)) {
        // The job is not compared: a volume that a job itself is going to read is refused to it
        // for writing as well.
        if (strcmp(volume->vol_name, VolumeName) == 0) return volume;
    }
    return nullptr;
}

bool is_read_volume(const char* VolumeName) {
    return find_read_volume(VolumeName) != nullptr;
}

// --- Ways along the list --------------------------------------------------------------------------------------------

VOLRES* vol_walk_start() {
    VolumeListGuard guard;
    auto* first = vol_list ? static_cast<VOLRES*>(vol_list->first()) : nullptr;
    // Taken under the lock, so that the entry can't be freed between finding it and holding it.
    if (first) first->inc_use_count();
    return first;
}

// Goes on by name: the entry may have left the list meanwhile, and its neighbours too.
VOLRES* vol_walk_next(VOLRES* previous) {
    VolumeListGuard guard;
    VOLRES* next = nullptr;
    for (VOLRES* volume : items_of<VOLRES>(vol_list)) {
        // With A, C and D in the list and B as the previous entry, since removed, A is skipped and
        // C comes next.
        if (name_compare(volume, previous) <= 0) continue;
        next = volume;
        next->inc_use_count();
        break;
    }
    // Only now, as its name was needed for the comparison. At the end of the list this leaves the
    // caller with null and nothing to give back.
    free_vol_item(previous);
    return next;
}

void vol_walk_end(VOLRES* volume) {
    if (!volume) return;
    VolumeListGuard guard;
    free_vol_item(volume);
}

// The copies have only a name and a borrowed device pointer, with no use count or initialised
// mutex. They go back through free_temp_vol_list, never free_vol_item.
dlist* dup_vol_list() {
    auto* copy = new dlist(&VOLRES::link);
    VolumeListGuard guard;
    for (const VOLRES* volume : items_of<VOLRES>(vol_list)) { // sorted already, each name once
        auto* item = static_cast<VOLRES*>(bcalloc(1, sizeof(VOLRES)));
        item->vol_name = bstrdup(volume->vol_name);
        item->dev = volume->dev;
        copy->append(item);
    }
    return copy;
}

void free_temp_vol_list(dlist* list) {
    for (VOLRES* volume : items_of<VOLRES>(list)) bfree(volume->vol_name);
    delete list;
}

// --- Reports --------------------------------------------------------------------------------------------------------

static void describe(const VOLRES* volume, POOL_MEM& first, POOL_MEM& second) {
    // The buffers are used again for each entry; without this, a volume with no device would be
    // followed by the previous one's second line.
    second.strcpy("");
    if (const DEVICE* dev = volume->dev) {
        Mmsg(first, "Reserved volume: %s on %s device %s\n", volume->vol_name, dev->print_type(), dev->print_name());
        Mmsg(second, "    Reader=%d writers=%d reserves=%d volinuse=%d\n", dev->can_read(), dev->num_writers.get(),
             dev->num_reserved(), volume->is_in_use());
    } else {
        Mmsg(first, "Volume %s no device. volinuse=%d\n", volume->vol_name, volume->is_in_use());
    }
}

// Whoever takes the texts may be at the end of a slow line: they are sent without a lock.
void list_volumes(void send(const char* text, int length, void* argument), void* argument) {
    POOL_MEM first(PM_MESSAGE), second(PM_MESSAGE);
    for (VOLRES* volume = vol_walk_start(); volume; volume = vol_walk_next(volume)) {
        {
            // The walk's use keeps the entry in memory, but its device and flags can still change,
            // so the texts are made under the lock.
            VolumeListGuard guard;
            describe(volume, first, second);
        }
        send(first.c_str(), static_cast<int>(strlen(first.c_str())), argument);
        if (*second.c_str()) send(second.c_str(), static_cast<int>(strlen(second.c_str())), argument);
    }
    // The counted walk serves only the other list, so these lines are collected under the mutex
    // and sent after it is released.
    std::vector<std::string> lines;
    {
        MutexGuard guard(read_vol_lock);
        for (const VOLRES* volume : items_of<VOLRES>(read_vol_list)) {
            Mmsg(first, "Volume: %s no device. volinuse=%d\n", volume->vol_name, volume->is_in_use());
            lines.emplace_back(first.c_str());
        }
    }
    for (const std::string& line : lines) send(line.c_str(), static_cast<int>(line.size()), argument);
}

void debug_list_volumes(const char* caption) {
    // Tested before the lock is taken, so that reserving a volume doesn't pay for a trace nobody
    // wants.
    if (!debug_wanted(debug)) return;
    VolumeListGuard guard;
    for (const VOLRES* volume : items_of<VOLRES>(vol_list)) {
        if (const DEVICE* dev = volume->dev) {
            DMSG(debug, "List %s: %s in_use=%d swap=%d on %s device %s\n", caption, volume->vol_name,
                 volume->is_in_use(), volume->is_swapping(), dev->print_type(), dev->print_name());
        } else {
            DMSG(debug, "List %s: %s in_use=%d swap=%d no dev\n", caption, volume->vol_name, volume->is_in_use(),
                 volume->is_swapping());
        }
    }
}
