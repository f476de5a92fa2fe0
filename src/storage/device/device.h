// DEVICE: one configured device, from start to shutdown. A folder of volume files, a tape drive, a virtual tape in a
// file, a bucket. Jobs work on it through their DCR (dcr.h).
//
// Two things keep threads apart. The device's mutex guards short changes of its fields. The blocking state stands for
// long work (mounting, labelling, waiting for an operator): its owner gives the mutex back meanwhile, and everybody
// else who comes through lock_when_free waits until the owner unblocks. So "the caller owns the device" below means: it
// holds the mutex, or it has the device blocked.
//
// The mutex and the acquire mutexes may be held while the director answers: when a volume ends and when a job gives the
// device up, the other jobs on the device need what comes out of it. That takes an hour at most (longest_answer), and
// nobody who can go to another device waits for it.
//
// Operations that fail return false or a negative number, put the reason into errmsg and the error number into
// dev_errno; the caller tells the job. Lock order: lib/lock_order.h.
#pragma once

#include <pthread.h>
#include <time.h>

#include <atomic>
#include <string>
#include <vector>

#include "lib/core/memory.h"
#include "lib/core/pool.h"
#include "lib/core/times.h"
#include "lib/core/types.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"
#include "storage/volume/label.h"

class DCR;
class DEVICE;
struct DEVRES;
struct SD_JCR;
struct VOLRES;
struct btimer_t;

enum DeviceType : int32_t {
    B_FILE_DEV = 1,
    B_TAPE_DEV = 2,
    B_DVD_DEV = 3, // refused
    B_FIFO_DEV = 4,
    B_VTAPE_DEV = 5,
    B_FTP_DEV = 6,     // never built
    B_VTL_DEV = 7,     // never built
    B_ALIGNED_DEV = 8, // refused
    B_ALI_DEV = 9,
    B_S3_DEV = 10,
};
inline constexpr int32_t MAX_DEVICE_TYPE = B_S3_DEV;

enum OpenMode : int { CREATE_READ_WRITE = 1, OPEN_READ_WRITE = 2, OPEN_READ_ONLY = 3, OPEN_WRITE_ONLY = 4 };

// What a device can do: bits of `capabilities`, each switched by a keyword of the Device resource.
enum Capability : uint32_t {
    CAP_EOF = 0x1,
    CAP_BSR = 0x2,
    CAP_BSF = 0x4,
    CAP_FSR = 0x8,
    CAP_FSF = 0x10,
    CAP_EOM = 0x20,
    CAP_REM = 0x40,
    CAP_RACCESS = 0x80,
    CAP_AUTOMOUNT = 0x100,
    CAP_LABEL = 0x200,
    CAP_ANONVOLS = 0x400,
    CAP_ALWAYSOPEN = 0x800,
    CAP_AUTOCHANGER = 0x1000,
    CAP_OFFLINEUNMOUNT = 0x2000,
    CAP_STREAM = 0x4000,
    CAP_BSFATEOM = 0x8000,
    CAP_FASTFSF = 0x10000,
    CAP_TWOEOF = 0x20000,
    CAP_CLOSEONPOLL = 0x40000,
    CAP_POSITIONBLOCKS = 0x80000,
    CAP_MTIOCGET = 0x100000,
    CAP_REQMOUNT = 0x200000,
    CAP_CHECKLABELS = 0x400000,
    CAP_BLOCKCHECKSUM = 0x800000,
};

// Bits of `state`.
enum DeviceState : uint32_t {
    ST_LABEL = 0x40,           // a valid volume label was read or written
    ST_MALLOC = 0x80,          // never set; the status report shows it
    ST_APPEND = 0x100,         // open for appending
    ST_READ = 0x200,           // open for reading
    ST_EOT = 0x400,            // end of the medium reached
    ST_WEOT = 0x800,           // the same while writing
    ST_EOF = 0x1000,           // the last operation met or wrote an end of file
    ST_NEXTVOL = 0x2000,       // never set; the status report shows it
    ST_SHORT = 0x4000,         // the last block read was short
    ST_MOUNTED = 0x8000,       // the mount command ran
    ST_FREESPACE_OK = 0x80000, // this and the next are for plug-ins that watch a device's room
    ST_NOSPACE = 0x100000,
};

// Why a device is blocked (`m_blocked`).
enum BlockingState : int32_t {
    BST_NOT_BLOCKED = 0,
    BST_UNMOUNTED = 1,         // by an operator
    BST_WAITING_FOR_SYSOP = 2, // a job waits for a volume
    BST_DOING_ACQUIRE = 3,
    BST_WRITING_LABEL = 4,
    BST_UNMOUNTED_WAITING_FOR_SYSOP = 5, // by an operator, while a job waited
    BST_MOUNT = 6,                       // a mount command runs
    BST_DESPOOLING = 7,
    BST_RELEASING = 8,
};

// The catalog's record of one volume. The device has one for the mounted volume, the master copy of the counters; each
// DCR has one for the volume that its job wants. Of a pair with "Ameta", both counters hold the same.
struct VOLCAT_INFO {
    uint64 VolCatBytes, VolCatAmetaBytes;
    uint32_t VolCatBlocks, VolCatAmetaBlocks;
    uint32_t VolCatWrites, VolCatAmetaWrites;
    uint32_t VolCatReads, VolCatAmetaReads;
    uint64 VolCatRBytes, VolCatAmetaRBytes;
    uint32_t VolCatJobs;
    uint32_t VolCatFiles;
    uint32_t VolCatParts;
    uint32_t VolCatMounts;
    uint32_t VolCatErrors;
    uint32_t VolCatRecycles; // for plug-ins that count them; the director sends none
    uint32_t EndFile;
    uint32_t EndBlock;
    int32_t LabelType;
    int32_t Slot;
    uint32_t VolCatMaxJobs;
    uint32_t VolCatMaxFiles;
    uint64 VolCatMaxBytes;
    uint64 VolCatCapacityBytes;
    btime_t VolReadTime, VolWriteTime;
    uint64 VolMediaId;
    uint64 VolScratchPoolId;
    utime_t VolFirstWritten, VolLastWritten;
    bool InChanger;
    bool is_valid; // matches the catalog
    char VolCatStatus[20];
    char VolCatName[MAX_NAME_LENGTH];
};

// How long a job goes on waiting for an operator; both the device and the job have one (wait.cc).
struct WaitTimers {
    int32_t min_wait;
    int32_t max_wait;
    int32_t max_num_wait;
    int32_t wait_sec;     // length of the current wait
    int32_t rem_wait_sec; // what is left of it
    int32_t num_wait;
};

// A second descriptor of the open volume, and how often the disk had been asked to store it. -1: there is none, because
// of `error` or because there is nothing to store.
struct Unstored {
    int fd = -1;
    int error = 0;
    uint32_t stores = 0;
};

// The state of a device that a director's command has borrowed from a waiting job.
struct s_steal_lock {
    pthread_t no_wait_id;
    int32_t dev_blocked;
    int32_t dev_prev_blocked;
};

class DEVICE : public SMARTALLOC, public WaitTimers {
public:
    DEVICE() = default;
    virtual ~DEVICE() = default; // only term() destroys a device
    DEVICE(const DEVICE&) = delete;
    DEVICE& operator=(const DEVICE&) = delete;

    // --- Fields. Guarded by m_mutex unless said otherwise; the Shared ones may be read without it.
    Shared<int32_t> m_fd = -1;      // -1: closed
    Shared<int32_t> m_blocked;      // BlockingState
    int32_t m_count;                // nesting of m_mutex, for traces
    Shared<int32_t> m_num_reserved; // jobs that hold a reservation
    Shared<bool> m_append_reserve;  // the reservations are for appending
    Shared<int32_t> m_slot;         // slot believed loaded; -1 unknown, 0 empty
    Shared<bool> m_unload;          // unload the mounted volume before the next use
    Shared<bool> m_load;            // have a volume loaded
    pthread_mutex_t m_mutex;
    pthread_mutex_t acquire_mutex;      // one job at a time acquires for writing
    pthread_mutex_t read_acquire_mutex; // and one for reading
    pthread_mutex_t volcat_mutex;       // the counters of VolCatInfo, VolHdr while it changes, and UnloadVolName
    pthread_mutex_t dcrs_mutex;         // attached_dcrs; innermost, nothing is called while it is held
    DEVICE* swap_dev;                   // the drive that this device's volume comes from; volume-list lock
    std::vector<DCR*> attached_dcrs;    // the DCRs of the jobs that use the device
    pthread_mutex_t spool_mutex;        // spool_size, and job_spool_size of the attached DCRs
    pthread_mutex_t store_mutex;        // held while the disk stores the volume
    Shared<uint32_t> stores;            // how often it did; changed under store_mutex
    Shared<int32_t> store_error;        // why the disk hasn't got all of the open volume; 0: it has what was stored
    pthread_cond_t wait;                // the blocking state changed
    pthread_cond_t wait_next_vol;       // an operator or another job acted: look for your volume again
    pthread_t no_wait_id;               // who blocked the device
    int32_t dev_prev_blocked;           // blocking state before the wait for an operator
    int32_t num_waiting;                // threads that wait on `wait`
    Shared<int32_t> num_writers;
    Shared<uint32_t> capabilities;
    Shared<uint32_t> state;
    int32_t dev_errno;
    int32_t oflags;
    int32_t openmode; // OpenMode; 0: closed
    int32_t dev_type; // DeviceType
    bool autoselect;
    bool read_only;
    std::atomic<bool> initiated; // completely built
    int32_t label_type;          // LabelType of the mounted volume
    uint32_t drive_index;
    // Of a bucket's store, else null. They are the resource's texts.
    const char *cloud_node, *cloud_keyid, *cloud_keyinfo;
    POOLMEM* dev_name;                       // archive device: folder, drive, file or bucket
    POOLMEM* prt_name;                       // "name" (archive device), for messages
    POOLMEM* errmsg;                         // reason of the last failure
    Shared<uint32_t> block_num;              // disk: low half of the position
    uint32_t LastBlock;                      // number of the last block written
    Shared<uint32_t> file;                   // disk: high half of the position
    Shared<uint64> file_addr;                // position in bytes
    Shared<uint64> file_size;                // bytes since the last end-of-file marker
    uint32_t EndBlock, EndFile;              // last block written or read
    uint32_t min_block_size, max_block_size; // 0: DEFAULT_BLOCK_SIZE
    uint32_t max_concurrent_jobs;
    uint64 max_volume_size, max_file_size, volume_capacity, max_spool_size;
    uint64 spool_size;     // of all jobs on the device now
    uint32_t num_spoolers; // jobs that spool for it; guarded by spool_mutex as well
    uint32_t max_rewind_wait, max_open_wait;
    // Parts of a volume. No device here writes any; plug-ins that do tell it here, and the mount commands hear of it.
    uint64 max_part_size, part_size, part_start;
    uint32_t part, num_dvd_parts;
    bool blank_dvd;
    bool truncating; // a volume is being emptied; for the mount command
    utime_t vol_poll_interval;
    DEVRES* device;                    // its resource, which points back
    std::atomic<VOLRES*> vol;          // reservation of the volume in the drive; changed under the volume-list lock
    btimer_t* tid;                     // interrupts a hanging open
    VOLCAT_INFO VolCatInfo;            // of the mounted volume
    Volume_Label VolHdr;               // its label
    char open_volume[MAX_NAME_LENGTH]; // the volume whose file is open; empty where the name isn't that of a file
    char pool_name[MAX_NAME_LENGTH], pool_type[MAX_NAME_LENGTH]; // the pool that the device is reserved for
    char UnloadVolName[MAX_NAME_LENGTH];
    Shared<bool> poll; // polled for a volume: messages are left out
    btime_t last_tick;

    // --- What a kind of device does differently. Here is a plain one: dev.cc, file_dev.cc, storing.cc
    virtual int d_ioctl(int fd, unsigned long request, void* argument = nullptr);
    virtual int d_open(const char* path, int flags);
    virtual int d_close(int fd);
    virtual ssize_t d_read(int fd, void* buffer, size_t length);
    virtual ssize_t d_write(int fd, const void* buffer, size_t length);
    virtual int d_sync(int fd); // returns when the disk has what was written; -1: it hasn't
    virtual boffset_t lseek(DCR* dcr, boffset_t offset, int whence); // -1 where there are no byte positions
    virtual bool update_pos(DCR* dcr);                               // takes the position from the medium
    virtual bool rewind(DCR* dcr);
    virtual bool truncate(DCR* dcr); // empties the volume, to be labelled again
    virtual void open_device(DCR* dcr, int mode);
    virtual void close(); // the caller owns the device; harmless on a closed one
    // Opens the volume named by the DCR. An open device is reopened when the mode differs, or the file.
    virtual bool open(DCR* dcr, int mode);
    virtual bool bsf(int count);
    virtual bool fsf(int count);
    virtual bool offline();
    virtual void lock_door();
    virtual void unlock_door();
    virtual bool reposition(DCR* dcr, uint32_t file, uint32_t block);
    virtual int init_device(const char* node, const char* key_id, const char* key_info, const char* bucket);
    virtual void cloud_prepare(uint32_t /*JobId*/, const char* /*name*/) {}
    // Whether the next read would begin another object of the folder.
    virtual bool cloud_ends(uint32_t /*JobId*/, const char* /*name*/) { return false; }
    virtual int cloud_open(uint32_t JobId, const char* name, int mode); // the four: -1 is a failure
    virtual int cloud_read(uint32_t JobId, const char* name, char* buffer, uint32_t length);
    virtual int cloud_write(uint32_t JobId, const char* name, const char* buffer, uint32_t length);
    virtual int cloud_close(uint32_t JobId, const char* name);
    virtual int cloud_skip(uint32_t JobId, const char* name);    // leaves out the object; -1: the store is in trouble
    virtual int cloud_abandon(uint32_t JobId, const char* name); // closes an object that won't be complete
    virtual int cloud_finish(bool has_failed); // waits for what the calling job has closed; has it failed otherwise?

    // --- Life (dev.cc). The caller owns the device.
    void term();             // closes, frees and deletes the device; at shutdown
    void close_part();       // closes, but keeps label and catalog record
    void set_mode(int mode); // oflags for an OpenMode
    void clear_volhdr();
    void clear_position(); // to the start of the medium
    void set_ateof();      // an end-of-file marker was just passed
    void set_ateot();      // the volume is finished: no more appending
    uint32_t get_file() const;
    uint32_t get_block_num() const; // the block that belongs to get_file()
    // read and write of the medium, with the time that they take counted for the catalog.
    ssize_t read(void* buffer, size_t length);
    ssize_t write(const void* buffer, size_t length);
    btime_t get_timer_count();
    bool mount(int timeout); // run the mount or unmount command where one is needed
    bool unmount(int timeout);
    void edit_mount_codes(POOL_MEM& out, const char* command);

    // --- That the disk has what was written (storing.cc)
    void begin_storing(uint32_t written); // after each write to a disk; waits for nothing
    Unstored unstored() const;            // of what was written so far; the caller owns the device
    // Waits until the disk has it, and closes the descriptor. A loss goes into store_error and to all who write there.
    // No lock need be held.
    void store(Unstored unstored);

    // --- File devices (file_dev.cc)
    void open_file_device(DCR* dcr, int mode);
    bool do_file_mount(bool mount, int timeout);
    // For a volume that is longer than `known_bytes`, the catalog's figure: walks the blocks behind it and cuts off an
    // incomplete last one, as a killed daemon leaves it. False: what lies there aren't blocks.
    bool check_unknown_tail(uint64 known_bytes, uint64& size);
    bool scan_dir_for_volume(DCR* dcr); // a volume in the folder that the director accepts; sets the DCR's name
    // The open file is what its volume's name leads to, and nobody has taken away or emptied it.
    bool is_volume_in_place(int opened) const;

    // --- Tapes (tape_dev.cc, tape_os.cc). On other devices weof and eod keep the positions, the rest refuses.
    void open_tape_device(DCR* dcr, int mode);
    bool do_tape_mount(bool mount, int timeout);
    bool eod(DCR* dcr);   // to the end of the data, ready to append
    bool weof(int count); // writes end-of-file markers; nothing but the counters on disk
    bool fsr(int count);
    bool bsr(int count);
    bool offline_or_rewind();
    void clrerror(int function); // notes errno after a failed request; -1: it was no tape request
    void clear_cap(uint32_t bits) { capabilities = capabilities & ~bits; }
    int get_os_tape_file();

    // --- Counters (volcat.cc). They take volcat_mutex; the updates mark the record as changed.
    void replaceVolCatInfo(const VOLCAT_INFO& info); // the whole record, as it is
    void clearVolCatBytes();
    void updateVolCatBytes(uint64 bytes);
    void updateVolCatBlocks(uint32_t count);
    void updateVolCatWrites(uint32_t count);
    void updateVolCatReads(uint32_t count);
    void updateVolCatReadBytes(uint64 bytes);

    // --- Attached jobs (dev.cc). They take dcrs_mutex.
    void attach_dcr_to_dev(DCR* dcr);   // not for system jobs
    void detach_dcr_from_dev(DCR* dcr); // gives its reservation back first; no device or list lock may be held
    // Tells every attached job that the volume changes; `name` null: the new one isn't known yet.
    void notify_newvol_in_attached_dcrs(const char* name);
    void notify_newfile_in_attached_dcrs();
    void notify_lost_data_in_attached_dcrs(); // to those that write
    void Lock_dcrs() { lmgr_p(&dcrs_mutex); }
    void Unlock_dcrs() { lmgr_v(&dcrs_mutex); }

    // --- Locks (dev_lock.cc)
    // With the debug level 300 the log shows who takes and gives back the device: each has a form that takes the place,
    // and a short one that adds the caller's.
    void dbg_Lock(const char* file, int line);
    void dbg_Unlock(const char* file, int line);
    void lock(const char* file = __builtin_FILE(), int line = __builtin_LINE()) { dbg_Lock(file, line); }
    void unlock(const char* file = __builtin_FILE(), int line = __builtin_LINE()) { dbg_Unlock(file, line); }
    // Takes the mutex (unless `locked`) and waits until nobody else has the device blocked. Returns with the mutex.
    void dbg_rLock(const char* file, int line, bool locked);
    void dbg_rUnlock(const char* file, int line);
    void lock_when_free(bool locked = false, const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
        dbg_rLock(file, line, locked);
    }
    // The same for a job, which may be cancelled while somebody else has the device blocked, perhaps for days. False:
    // it was; the mutex is held all the same, but the device isn't the job's to touch. This and the next two tell the
    // director when it is an operator that the job waits for, though another one has asked for him.
    bool lock_for_job(SD_JCR* jcr, bool locked = false);
    // One job at a time acquires the device for writing, and one for reading. The one before may wait there for an
    // operator: false when the given job is cancelled meanwhile.
    bool dbg_Lock_acquire(const char* file, int line, SD_JCR* jcr);
    void dbg_Unlock_acquire(const char* file, int line);
    bool dbg_Lock_read_acquire(const char* file, int line, SD_JCR* jcr);
    void dbg_Unlock_read_acquire(const char* file, int line);
    bool lock_acquire(SD_JCR* jcr, const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
        return dbg_Lock_acquire(file, line, jcr);
    }
    void unlock_acquire(const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
        dbg_Unlock_acquire(file, line);
    }
    bool lock_read_acquire(SD_JCR* jcr, const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
        return dbg_Lock_read_acquire(file, line, jcr);
    }
    void unlock_read_acquire(const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
        dbg_Unlock_read_acquire(file, line);
    }
    void dbg_Lock_VolCatInfo(const char*, int) { lmgr_p(&volcat_mutex); }
    void dbg_Unlock_VolCatInfo(const char*, int) { lmgr_v(&volcat_mutex); }
    void lock_VolCatInfo() { dbg_Lock_VolCatInfo("", 0); }
    void unlock_VolCatInfo() { dbg_Unlock_VolCatInfo("", 0); }
    void set_mutex_priorities() {} // for ports that order their locks
    int init_mutex();
    int init_acquire_mutex();
    int init_read_acquire_mutex();
    int init_volcat_mutex();
    int init_dcrs_mutex();
    int next_vol_timedwait(const timespec* deadline); // of deadline_in; with m_mutex; 0, or ETIMEDOUT
    // Wakes every job that waits for a volume or for its turn on this device, so that it looks at its state again:
    // after a mount, a release or a cancel. Without m_mutex.
    void wake_waiting_jobs();
    void dblock(int why);                     // blocks the device for the caller; returns without the mutex
    bool block_for_job(SD_JCR* jcr, int why); // false: cancelled before, as lock_for_job
    void dunblock(bool locked = false);       // ends that; returns without the mutex

    // --- Small questions and changes (dev.cc)
    const char* name() const;
    const char* print_name() const { return prt_name; }
    const char* archive_name() const { return dev_name; }
    const char* print_type() const;
    const char* print_blocked() const;
    const char* mode_to_str(int mode);
    const char* bstrerror() const { return errmsg; }
    const char* print_errmsg() const { return errmsg; }
    int fd() const { return m_fd; }
    bool is_open() const { return m_fd >= 0; }
    void clear_opened() { m_fd = -1; }
    uint32_t has_cap(uint32_t bits) const { return capabilities & bits; }

    bool is_file() const { return dev_type == B_FILE_DEV; }
    bool is_tape() const { return dev_type == B_TAPE_DEV || dev_type == B_VTAPE_DEV; }
    bool is_dvd() const { return dev_type == B_DVD_DEV; } // this and is_ftp: for plug-ins that know all kinds
    bool is_fifo() const { return dev_type == B_FIFO_DEV; }
    bool is_ftp() const { return dev_type == B_FTP_DEV; }
    bool is_alidev() const { return dev_type == B_ALI_DEV; }
    bool is_s3dev() const { return dev_type == B_S3_DEV; }
    bool is_autochanger() const { return has_cap(CAP_AUTOCHANGER) != 0; }
    bool requires_mount() const { return has_cap(CAP_REQMOUNT) != 0; }
    bool is_removable() const { return has_cap(CAP_REM) != 0; }
    bool do_checksum() const { return has_cap(CAP_BLOCKCHECKSUM) != 0; }
    bool is_unmountable() const { return is_dvd() || (is_file() && is_removable()); }

    bool is_labeled() const { return has_state(ST_LABEL); }
    void set_labeled() { add_state(ST_LABEL); }
    void clear_labeled() { remove_state(ST_LABEL); }
    bool can_append() const { return has_state(ST_APPEND); }
    void clear_append() { remove_state(ST_APPEND); }
    void set_append() {
        remove_state(ST_READ | ST_EOT | ST_WEOT | ST_EOF | ST_NOSPACE);
        add_state(ST_APPEND);
    }
    bool can_read() const { return has_state(ST_READ); }
    void clear_read() { remove_state(ST_READ); }
    void set_read() {
        remove_state(ST_APPEND | ST_EOT | ST_WEOT | ST_EOF);
        add_state(ST_READ);
    }
    bool can_write() const { return is_open() && can_append() && is_labeled() && !at_weot(); }
    bool at_eof() const { return has_state(ST_EOF); }
    void set_eof() { add_state(ST_EOF); }
    void clear_eof() { remove_state(ST_EOF); }
    bool at_eot() const { return has_state(ST_EOT); }
    void set_eot() { add_state(ST_EOT); }
    void clear_eot() { remove_state(ST_EOT); }
    bool at_weot() const { return has_state(ST_WEOT); }
    bool is_ateot() const { return (state & (ST_EOF | ST_EOT | ST_WEOT)) == (ST_EOF | ST_EOT | ST_WEOT); }
    bool is_short_block() const { return has_state(ST_SHORT); }
    void set_short_block() { add_state(ST_SHORT); }
    void clear_short_block() { remove_state(ST_SHORT); }
    bool is_mounted() const { return has_state(ST_MOUNTED); }
    void set_mounted(bool on) { on ? add_state(ST_MOUNTED) : remove_state(ST_MOUNTED); }

    bool is_freespace_ok() const { return has_state(ST_FREESPACE_OK); }
    void clear_freespace_ok() { remove_state(ST_FREESPACE_OK); }
    bool is_nospace() const { return is_freespace_ok() && has_state(ST_NOSPACE); }
    void set_nospace() { add_state(ST_NOSPACE); }
    void clear_nospace() { remove_state(ST_NOSPACE); }

    int32_t blocked() const { return m_blocked; }
    void set_blocked(int32_t why) { m_blocked = why; }
    bool is_blocked() const { return m_blocked != BST_NOT_BLOCKED; }
    bool is_blocked_by_others() const { return is_blocked() && !pthread_equal(no_wait_id, pthread_self()); }
    bool is_device_unmounted() const {
        return blocked() == BST_UNMOUNTED || blocked() == BST_UNMOUNTED_WAITING_FOR_SYSOP;
    }
    bool waiting_for_mount() const { return is_device_unmounted() || blocked() == BST_WAITING_FOR_SYSOP; }
    bool can_steal_lock() const { return waiting_for_mount(); }

    int32_t num_reserved() const { return m_num_reserved; }
    void inc_reserved() { ++m_num_reserved; }
    void dec_reserved();
    void set_append_reserve() { m_append_reserve = true; }
    void set_read_reserve() { m_append_reserve = false; }
    bool is_reserved_for_read() const { return num_reserved() > 0 && !m_append_reserve; }
    bool is_busy() const { return can_read() || num_writers > 0 || num_reserved() > 0; }

    bool must_unload() const { return m_unload; }
    void clear_unload();
    void set_unload(); // when a label is there; the attached jobs are told. Takes dcrs_mutex.
    bool is_volume_to_unload();
    bool must_load() const { return m_load; }
    void set_load() { m_load = true; }
    void clear_load() { m_load = false; }
    int32_t get_slot() const { return m_slot; }
    // Both also forget the slot of the reserved volume, for which they take the volume-list lock: never call them while
    // holding a changer lock.
    void set_slot(int32_t slot);
    void clear_slot();

    void set_label(const Volume_Label& label); // VolHdr, for others to see at once
    std::string label_name();                  // VolHdr.VolName, for those who don't own the device

    const char* getVolCatName() const { return VolCatInfo.VolCatName; }
    void setVolCatName(const char* name);
    void setVolCatStatus(const char* status);
    void setVolCatInfo(bool valid) { VolCatInfo.is_valid = valid; }
    bool haveVolCatInfo() const { return VolCatInfo.is_valid; }

private:
    bool has_state(uint32_t bits) const { return (state & bits) != 0; }
    void add_state(uint32_t bits) { state = state | bits; }
    void remove_state(uint32_t bits) { state = state & ~bits; }
};

// Volumes are files of a folder, or a FIFO.
class file_dev : public DEVICE {
public:
    ~file_dev() override { m_fd = -1; }
};

// --- Factory (init_dev.cc) ------------------------------------------------------------------------------------------

// Builds the device of a resource and links the two. Null: the job (or the daemon, `jcr` null) was told why. The caller
// holds the resource lock or the reservations lock, so that no resource gets two devices.
DEVICE* init_dev(SD_JCR* jcr, DEVRES* device);
DEVICE* m_init_dev(SD_JCR* jcr, DEVRES* device);
// Opens a tape that is kept open, at start; a file device opens with its first volume.
bool first_open_device(DCR* dcr);

// --- Bounded waits (dev_lock.cc). On the steady clock: none grows when the clock of the day is set back. ------------

int lock_within(pthread_mutex_t& mutex, int seconds); // 0, or ETIMEDOUT: somebody else still has it

// --- Blocking. The caller holds m_mutex unless said otherwise. (dev_lock.cc) ----------------------------------------

void _block_device(const char* file, int line, DEVICE* dev, int why); // a free device, for the calling thread
void _unblock_device(const char* file, int line, DEVICE* dev);
// Borrows a device that waits for a mount (can_steal_lock) from the job that blocked it. Returns without the mutex.
void _steal_device_lock(const char* file, int line, DEVICE* dev, s_steal_lock* hold, int why);
// Gives it back. Returns with the mutex.
void _give_back_device_lock(const char* file, int line, DEVICE* dev, s_steal_lock* hold);

inline void block_device(DEVICE* dev, int why, const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
    _block_device(file, line, dev, why);
}
inline void unblock_device(DEVICE* dev, const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
    _unblock_device(file, line, dev);
}
inline void steal_device_lock(DEVICE* dev, s_steal_lock* hold, int why, const char* file = __builtin_FILE(),
                              int line = __builtin_LINE()) {
    _steal_device_lock(file, line, dev, hold, why);
}
inline void give_back_device_lock(DEVICE* dev, s_steal_lock* hold, const char* file = __builtin_FILE(),
                                  int line = __builtin_LINE()) {
    _give_back_device_lock(file, line, dev, hold);
}

// For the holder of the mutex who does something that takes long: meanwhile the mutex is free, and the device blocked
// for the calling thread. Nobody else may have it blocked.
class WorkWithoutMutex {
public:
    WorkWithoutMutex(DEVICE* dev, BlockingState why) : dev_(dev), blocks_(!dev->is_blocked()) {
        if (blocks_) block_device(dev, why);
        dev->unlock();
    }
    ~WorkWithoutMutex() {
        dev_->lock();
        if (blocks_) unblock_device(dev_);
    }
    WorkWithoutMutex(const WorkWithoutMutex&) = delete;
    WorkWithoutMutex& operator=(const WorkWithoutMutex&) = delete;

private:
    DEVICE* dev_;
    bool blocks_;
};

// --- Tape status (tape_os.cc) ---------------------------------------------------------------------------------------

enum DeviceStatusBit : uint32_t {
    STAT_TAPE = 0x1,
    STAT_EOF = 0x2,
    STAT_BOT = 0x4,
    STAT_EOT = 0x8,
    STAT_SM = 0x10,
    STAT_EOD = 0x20,
    STAT_WR_PROT = 0x40,
    STAT_ONLINE = 0x80,
    STAT_DR_OPEN = 0x100,
    STAT_IM_REP_EN = 0x200,
};
uint32_t status_dev(DEVICE* dev); // 0: the drive could not be asked

// --- Names (file_dev.cc) --------------------------------------------------------------------------------------------

// Letters, digits and ":.-_", 1 to 127 of them.
bool is_volume_name_legal(const char* name);
// A name that may become the last part of a path: not empty, no "/", not "." or "..". Everything that reaches a file
// name from a peer is tested with it.
bool is_safe_file_name(const char* name);
