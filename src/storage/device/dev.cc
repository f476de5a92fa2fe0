// The life of a device that is built: opening and closing, the position, mount commands, its attached jobs, and the
// small accessors that need more than a line. Building is init_dev.cc; what file devices do differently is file_dev.cc.
#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "lib/core/system.h"
#include "lib/core/times.h"
#include "lib/job/time_limits.h"
#include "storage/daemon/reservation/reservation.h"
#include "storage/daemon/reservation/volume_list.h"
#include "storage/storage.h"

// Keeps the fields that describe an open volume in step with its descriptor: state bits, position,
// label and catalog record. open() resets them and hands over to an opener chosen by device type,
// read() and write() add their time to the catalog record, and close() wipes what belonged to the
// volume. The plain system calls and the do-nothing tape and cloud operations are defaults for
// derived devices to override. Jobs hang on the device through attached_dcrs, guarded by
// dcrs_mutex, and the notify methods leave flags in their DCRs; label and unload name change under
// volcat_mutex.
static constexpr uint32_t VOLUME_STATE =
    ST_LABEL | ST_APPEND | ST_READ | ST_EOT | ST_WEOT | ST_EOF | ST_NOSPACE; // of the medium, not of the device

// --- System calls, as a plain device makes them ---------------------------------------------------------------------

int DEVICE::d_ioctl(int fd, unsigned long request, void* argument) {
    return ::ioctl(fd, request, argument);
}
int DEVICE::d_open(const char* path, int flags) {
    // O_CLOEXEC keeps a program that the daemon starts from inheriting the descriptor and holding
    // the volume open.
    return ::open(path, flags | O_CLOEXEC);
}
int DEVICE::d_close(int fd) {
    return ::close(fd);
}
ssize_t DEVICE::d_read(int fd, void* buffer, size_t length) {
    return ::read(fd, buffer, length);
}
ssize_t DEVICE::d_write(int fd, const void* buffer, size_t length) {
    return ::write(fd, buffer, length);
}

// What only tapes and cloud devices do.
void DEVICE::open_device(DCR*, int) {}
// True here means "nothing to do", not that the medium moved. The same goes for fsf() and
// offline().
bool DEVICE::bsf(int) {
    return true;
}
bool DEVICE::fsf(int) {
    return true;
}
bool DEVICE::offline() {
    return true;
}
void DEVICE::lock_door() {}
void DEVICE::unlock_door() {}
int DEVICE::init_device(const char*, const char*, const char*, const char*) {
    return 1;
}
int DEVICE::cloud_open(uint32_t, const char*, int) {
    return 1;
}
int DEVICE::cloud_read(uint32_t, const char*, char*, uint32_t) {
    return 1;
}
int DEVICE::cloud_write(uint32_t, const char*, const char*, uint32_t) {
    return 1;
}
int DEVICE::cloud_close(uint32_t, const char*) {
    return 1;
}
// Unlike its neighbours this default reports failure: there is no object that could be left out.
int DEVICE::cloud_skip(uint32_t, const char*) {
    return -1;
}
int DEVICE::cloud_abandon(uint32_t, const char*) {
    return 1;
}
int DEVICE::cloud_finish(bool) {
    return 1;
}

// --- Opening and closing --------------------------------------------------------------------------------------------

// A volume that is given up without a label stays open: the next one must not go into its file.
static bool holds_other_file(const DEVICE* dev, const DCR* dcr) {
    return dcr && *dev->open_volume && *dcr->VolumeName && *dcr->VolumeName != '*' &&
           strcmp(dcr->VolumeName, dev->open_volume) != 0;
}

bool DEVICE::open(DCR* dcr, int mode) {
    uint32_t kept = 0;
    if (is_open() && holds_other_file(this, dcr)) close();
    if (is_open()) {
        if (openmode == mode) return true;
        // Same volume in another mode: just the descriptor is exchanged. close() would also forget
        // the label and run the unmount command, so the three bits worth keeping are saved here
        // and put back after the reopening.
        d_close(m_fd);
        clear_opened();
        kept = state & (ST_LABEL | ST_APPEND | ST_READ);
    }
    if (dcr) {
        dcr->setVolCatName(dcr->VolumeName);
        replaceVolCatInfo(dcr->VolCatInfo);
    }
    // ST_MOUNTED isn't among these bits, so a change of mode leaves the device marked as mounted
    // and mount() has nothing to do.
    state = state & ~VOLUME_STATE;
    label_type = LABELTYPE_OWN;
    if (is_tape() || is_fifo()) {
        open_tape_device(dcr, mode);
    } else if (is_alidev() || is_s3dev()) {
        open_device(dcr, mode);
    } else {
        open_file_device(dcr, mode);
    }
    state = state | kept;
    return is_open();
}

// Fills oflags for a later open; a descriptor that is already open keeps the flags it has.
void DEVICE::set_mode(int mode) {
    switch (mode) {
    case CREATE_READ_WRITE: oflags = O_CREAT | O_RDWR; break;
    case OPEN_READ_WRITE: oflags = O_RDWR; break;
    case OPEN_READ_ONLY: oflags = O_RDONLY; break;
    case OPEN_WRITE_ONLY: oflags = O_WRONLY; break;
    default: EMSG(M_ABORT, 0, "Illegal mode given to open dev.\n");
    }
}

void DEVICE::close() {
    if (!is_open()) {
        DMSG(100, "device %s already closed vol=%s\n", print_name(), VolHdr.VolName);
        return;
    }
    // Needs the open descriptor, so it comes before d_close().
    if (is_tape()) {
        offline_or_rewind();
        unlock_door();
    }
    d_close(m_fd);
    // Comes after d_close(), because a file system with an open file is busy, and before
    // ST_MOUNTED is cleared below, because unmount() does nothing without that bit.
    unmount(1);
    clear_opened();
    state = state & ~(VOLUME_STATE | ST_SHORT | ST_MOUNTED);
    label_type = LABELTYPE_OWN;
    clear_position();
    EndBlock = EndFile = 0;
    openmode = 0;
    store_error = 0;
    clear_volhdr();
    replaceVolCatInfo({});
    if (tid) {
        stop_thread_timer(tid);
        tid = nullptr;
    }
}

// close() wipes label and record, hence the copies. The state bits aren't restored: VolHdr has its
// text again, but is_labeled() stays false.
void DEVICE::close_part() {
    Volume_Label label = VolHdr;
    VOLCAT_INFO info = VolCatInfo;
    close();
    set_label(label);
    replaceVolCatInfo(info);
}

void DEVICE::clear_volhdr() {
    set_label({});
    setVolCatInfo(false);
}

// Takes volcat_mutex itself, so the caller must not hold it; this also holds for clear_volhdr()
// and close(), which come through here.
void DEVICE::set_label(const Volume_Label& label) {
    MutexGuard guard(volcat_mutex);
    VolHdr = label;
}

// The copy is made under the mutex, so the result stays good when the label changes afterwards.
std::string DEVICE::label_name() {
    MutexGuard guard(volcat_mutex);
    return VolHdr.VolName;
}

void DEVICE::term() {
    DMSG(900, "term dev: %s\n", print_name());
    // Must come first: closing still uses the names and volcat_mutex, which are freed and
    // destroyed below.
    close();
    for (POOLMEM** text : {&dev_name, &prt_name, &errmsg}) free_and_null_pool_memory(*text);
    // No thread may hold or wait for one of these now; destroying a mutex in use is undefined.
    for (pthread_mutex_t* mutex :
         {&m_mutex, &spool_mutex, &store_mutex, &acquire_mutex, &read_acquire_mutex, &volcat_mutex, &dcrs_mutex}) {
        pthread_mutex_destroy(mutex);
    }
    pthread_cond_destroy(&wait);
    pthread_cond_destroy(&wait_next_vol);
    if (device) device->dev = nullptr;
    // The device must have come from new, and the caller's pointer is dead after this call.
    delete this;
}

// --- Position -------------------------------------------------------------------------------------------------------

bool DEVICE::update_pos(DCR* dcr) {
    if (!is_open()) {
        dev_errno = EBADF;
        Mmsg(errmsg, "Bad device call. Device not open\n");
        EMSG(M_FATAL, 0, "%s", errmsg);
        return false;
    }
    // Other kinds of device succeed here with their position fields untouched.
    if (!is_file()) return true;
    file = 0;
    file_addr = 0;
    // Moving by 0 from the current place asks for the position without changing it.
    boffset_t position = lseek(dcr, 0, SEEK_CUR);
    if (position < 0) {
        berrno be;
        dev_errno = errno;
        PMSG(0, "Seek error: ERR=%s\n", be.bstrerror());
        Mmsg(errmsg, "lseek error on %s. ERR=%s.\n", print_name(), be.bstrerror());
        return false;
    }
    file_addr = position;
    // The 64-bit position is split into two halves. 5,000,000,000 gives file 1 and block_num
    // 705,032,704, since 1 * 4,294,967,296 + 705,032,704 is the position.
    block_num = static_cast<uint32_t>(position);
    file = static_cast<uint32_t>(position >> 32);
    return true;
}

void DEVICE::clear_position() {
    file = 0;
    block_num = 0;
    file_addr = 0;
    file_size = 0;
}

// Without a tape this is the high half of the byte count in the catalog record, not of the current
// position: 5,000,000,000 bytes give 1.
uint32_t DEVICE::get_file() const {
    return is_tape() ? file.get() : static_cast<uint32_t>(VolCatInfo.VolCatAmetaBytes >> 32);
}

// Without a tape this is the record's number of blocks, and not the low half of a byte position
// that update_pos() puts into block_num.
uint32_t DEVICE::get_block_num() const {
    return is_tape() ? block_num.get() : VolCatInfo.VolCatAmetaBlocks;
}

void DEVICE::set_ateof() {
    set_eof();
    // On tape a marker ends a file and block numbers start again: file 3, block 120 becomes file
    // 4, block 0. On disk `file` is half of a position, so it isn't counted up.
    if (is_tape()) ++file;
    file_addr = 0;
    file_size = 0;
    block_num = 0;
}

// Sets the three bits that is_ateot() wants together. can_write() is false from here on, through
// ST_WEOT as well as the missing ST_APPEND.
void DEVICE::set_ateot() {
    state = state | ST_EOF | ST_EOT | ST_WEOT;
    clear_append();
}

// --- Data -----------------------------------------------------------------------------------------------------------

btime_t DEVICE::get_timer_count() {
    btime_t previous = last_tick;
    last_tick = get_current_btime();
    return last_tick > previous ? last_tick - previous : 0;
}

ssize_t DEVICE::read(void* buffer, size_t length) {
    // The result is dropped on purpose: this call just starts the span that the one after d_read()
    // measures. Failed reads count their time too.
    get_timer_count();
    ssize_t count = d_read(m_fd, buffer, length);
    VolCatInfo.VolReadTime += get_timer_count();
    return count;
}

ssize_t DEVICE::write(const void* buffer, size_t length) {
    get_timer_count();
    ssize_t count = d_write(m_fd, buffer, length);
    VolCatInfo.VolWriteTime += get_timer_count();
    return count;
}

// --- Mount commands -------------------------------------------------------------------------------------------------

bool DEVICE::mount(int timeout) {
    if (is_mounted()) return true;
    if (is_file() && requires_mount() && device->mount_command) return do_file_mount(true, timeout);
    if (is_tape() && device->mount_command) return do_tape_mount(true, timeout);
    return true;
}

bool DEVICE::unmount(int timeout) {
    if (!is_mounted()) return true;
    if (is_file() && requires_mount() && device->unmount_command) return do_file_mount(false, timeout);
    if (is_tape() && device->unmount_command) return do_tape_mount(false, timeout);
    return true;
}

// Rebuilds `out` from the start. "mount %a %m" with the archive device /dev/sdb1 and the mount
// point /mnt becomes "mount /dev/sdb1 /mnt".
void DEVICE::edit_mount_codes(POOL_MEM& out, const char* command) {
    out.strcpy("");
    for (const char* p = command; *p; p++) {
        char text[30] = {*p, 0, 0};
        const char* add = text;
        // A '%' at the very end is copied as it is; taking it for a code would step onto the
        // terminating zero and let the loop run past it.
        if (*p == '%' && p[1]) {
            switch (*++p) {
            // `text` already holds the one '%' that "%%" stands for.
            case '%': break;
            case 'a': add = dev_name; break;
            case 'm': add = device->mount_point ? device->mount_point : ""; break;
            case 'n': bsnprintf(text, sizeof(text), "%u", part); break;
            // Parts come first: with any, the answer is 0 even while truncating. Without parts it
            // is 2 for a volume being emptied or a blank one, else 1.
            case 'e': add = num_dvd_parts != 0 ? "0" : truncating || blank_dvd ? "2" : "1"; break;
            // An unknown code goes through with its '%', so "%x" stays "%x".
            default: text[1] = *p; break;
            }
        }
        out.strcat(add);
    }
}

// --- Attached jobs --------------------------------------------------------------------------------------------------

void DEVICE::attach_dcr_to_dev(DCR* dcr) {
    MutexGuard guard(dcrs_mutex);
    // Attaching twice changes nothing, so a DCR stands in the list once and one detach is enough.
    if (dcr->attached_to_dev || !initiated || !dcr->jcr || dcr->jcr->getJobType() == JT_SYSTEM) return;
    attached_dcrs.push_back(dcr);
    dcr->attached_to_dev = true;
}

// The reservation goes first: giving it back takes the volume-list lock, under which others take dcrs_mutex. Whoever has
// none doesn't need the device's mutex, which another job may hold for long.
void DEVICE::detach_dcr_from_dev(DCR* dcr) {
    if (!dcr->attached_to_dev) return;
    if (dcr->is_reserved()) dcr->unreserve_device(false);
    dcr->reserved_volume = false;
    MutexGuard guard(dcrs_mutex);
    std::erase(attached_dcrs, dcr);
    dcr->attached_to_dev = false;
}

// The test `name != dcr->VolumeName` compares addresses: when the caller passes the name buffer of
// an attached DCR, that one isn't copied onto itself.
void DEVICE::notify_newvol_in_attached_dcrs(const char* name) {
    MutexGuard guard(dcrs_mutex);
    for (DCR* dcr : attached_dcrs) {
        if (dcr->jcr->JobId == 0) continue;
        dcr->NewVol = true;
        dcr->NewFile = true;
        // A job that only holds a reservation yet is choosing its own volume at this moment.
        if (name && name != dcr->VolumeName && !dcr->is_reserved()) bstrncpy(dcr->VolumeName, name);
    }
}

void DEVICE::notify_newfile_in_attached_dcrs() {
    MutexGuard guard(dcrs_mutex);
    for (DCR* dcr : attached_dcrs) {
        if (dcr->jcr->JobId != 0) dcr->NewFile = true;
    }
}

void DEVICE::notify_lost_data_in_attached_dcrs() {
    MutexGuard guard(dcrs_mutex);
    for (DCR* dcr : attached_dcrs) {
        if (dcr->has_device && dcr->is_writing()) dcr->lost_data = true;
    }
}

// --- Accessors ------------------------------------------------------------------------------------------------------

const char* DEVICE::name() const {
    return device->hdr.name;
}

const char* DEVICE::print_type() const {
    static const char* const names[] = {"*none*", "file", "tape",    "DVD",      "FIFO",   "Vtape",
                                        "FTP",    "VTL",  "virtual", "aliCloud", "s3Cloud"};
    // Ties the table to the enum: 11 names for the types 0 to 10. A new type without a name
    // doesn't compile.
    static_assert(std::size(names) == MAX_DEVICE_TYPE + 1);
    int type = device->dev_type;
    return names[type >= 0 && type <= MAX_DEVICE_TYPE ? type : 0];
}

const char* DEVICE::print_blocked() const {
    static const char* const names[] = {"BST_NOT_BLOCKED",   "BST_UNMOUNTED",     "BST_WAITING_FOR_SYSOP",
                                        "BST_DOING_ACQUIRE", "BST_WRITING_LABEL", "BST_UNMOUNTED_WAITING_FOR_SYSOP",
                                        "BST_MOUNT",         "BST_DESPOOLING",    "BST_RELEASING"};
    // Read once, because another thread may change the state between the range test and the use as
    // an index.
    int32_t why = blocked();
    return why >= 0 && why < static_cast<int32_t>(std::size(names)) ? names[why] : "unknown blocked code";
}

const char* DEVICE::mode_to_str(int mode) {
    static const char* const names[] = {"CREATE_READ_WRITE", "OPEN_READ_WRITE", "OPEN_READ_ONLY", "OPEN_WRITE_ONLY"};
    if (mode >= CREATE_READ_WRITE && mode <= OPEN_WRITE_ONLY) return names[mode - 1];
    // One buffer for each thread: the text holds until the same thread asks for another bad mode.
    static thread_local char text[50];
    bsnprintf(text, sizeof(text), "BAD mode=%d", mode);
    return text;
}

void DEVICE::dec_reserved() {
    --m_num_reserved;
    if (m_num_reserved < 0) assertion_failed(__FILE__, __LINE__, "m_num_reserved>=0");
}

void DEVICE::set_unload() {
    MutexGuard guard(volcat_mutex);
    // A second call keeps the volume name noted by the first.
    if (m_unload || VolHdr.VolName[0] == 0) return;
    m_unload = true;
    bstrncpy(UnloadVolName, VolHdr.VolName);
    // Given back first, so that volcat_mutex isn't held while dcrs_mutex is taken.
    guard.unlock();
    notify_newvol_in_attached_dcrs(nullptr);
}

void DEVICE::clear_unload() {
    MutexGuard guard(volcat_mutex);
    m_unload = false;
    UnloadVolName[0] = 0;
}

// The flag alone isn't enough: with "Vol1" noted and "Vol2" now in the drive, the answer is false.
bool DEVICE::is_volume_to_unload() {
    MutexGuard guard(volcat_mutex);
    return m_unload && strcmp(VolHdr.VolName, UnloadVolName) == 0;
}

void DEVICE::set_slot(int32_t slot) {
    m_slot = slot;
    // A look without the lock spares taking it when nothing is reserved. The reservation may go
    // before the lock is held, so it is read again below.
    if (!vol.load()) return;
    VolumeListGuard guard;
    if (VOLRES* volume = vol) volume->clear_slot();
}

void DEVICE::clear_slot() {
    set_slot(-1);
}

// A renamed record no longer stands for what the catalog has, so it counts as invalid until
// somebody marks it valid.
void DEVICE::setVolCatName(const char* name) {
    bstrncpy(VolCatInfo.VolCatName, name);
    setVolCatInfo(false);
}

void DEVICE::setVolCatStatus(const char* status) {
    bstrncpy(VolCatInfo.VolCatStatus, status);
    setVolCatInfo(false);
}
