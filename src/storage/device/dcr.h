// DCR: a job's own view of one device, with its own block and record, the volume that the job wants and the positions
// that it wrote. Several jobs write to one device, each through its own DCR.
//
// A DCR is made when a device is reserved for the job, moved to another device by calling new_dcr on it again, and
// freed by release_device at the end of the data. jcr->dcr and jcr->read_dcr point to it; other threads read those two
// under the job record's lock, and only while they hold it.
#pragma once

#include "lib/core/memory.h"
#include "lib/core/types.h"
#include "lib/job/jcr.h"
#include "storage/device/device.h"
#include "storage/volume/block.h"
#include "storage/volume/record.h"

struct VOL_LIST;
class ReadAhead;

// Results of DCR::check_volume_label.
enum VolumeCheck : int {
    VOL_CHECK_NEXT = 1,
    VOL_CHECK_OK = 2,
    VOL_CHECK_REREAD = 3,
    VOL_CHECK_ERROR = 4,
    VOL_CHECK_LEFT_OUT = 5
};
// Results of DCR::try_autolabel.
enum AutoLabel : int { AUTOLABEL_NEXT = 1, AUTOLABEL_READ = 2, AUTOLABEL_ERROR = 3, AUTOLABEL_DEFAULT = 4 };

class DCR : public SMARTALLOC {
public:
    bool dev_locked;       // the job holds the device's mutex over several calls
    Shared<bool> reserved; // holds a reservation of its device
    bool m_found_in_use;   // the director offered a volume that another job uses
    bool m_wait;           // it had one for this job, but another job's is in the device
    bool writing;
    SD_JCR* jcr; // null: the daemon's own
    DEVICE* dev; // the device that it works on now
    DEVICE* orig_dev;
    DEVRES* device;        // the device's resource
    DEV_BLOCK* block;      // owned
    DEV_RECORD* rec;       // owned
    ReadAhead* read_ahead; // null: blocks are read when they are asked for (volume/read_ahead.h)
    pthread_t tid;         // the thread that made it
    int32_t spool_fd;      // data spool file; -1: none
    bool spool_data, spooling, despooling, despool_wait;
    Shared<bool> NewVol;                  // the device went to another volume: set the parameters before the next block
    bool WroteVol;                        // data was written since the last JobMedia record
    Shared<bool> NewFile;                 // a new file began on the volume
    Shared<bool> lost_data;               // the file system didn't store all that was written to the volume
    bool reserved_volume;                 // this DCR reserved the volume in its device, or works with it
    bool has_device;                      // acquired, and not released yet
    bool acquiring;                       // it holds its device's acquire mutex for writing
    bool gave_way;                        // its wait for a volume has to begin again, after those who have reserved one
    uint64 seen_releases;                 // the count of device releases before it looked for a volume
    bool any_volume;                      // any volume of the pool will do
    bool told_full_disk;                  // the job has been told that the disk is full
    ssize_t last_room;                    // what the last block that didn't fit had room for
    bool attached_to_dev;                 // in dev->attached_dcrs
    bool keep_dcr;                        // release_device detaches instead of freeing
    uint32_t VolFirstIndex, VolLastIndex; // file indexes on the current volume
    uint32_t EndFile, StartFile, StartBlock, EndBlock; // where the job's data on it lies (disk: halves of the address)
    uint64 VolMediaId;
    uint64 job_spool_size, max_job_spool_size;
    char VolumeName[MAX_NAME_LENGTH];  // wanted
    char left_out[MAX_NAME_LENGTH];    // a volume that the job passes over until an operator was asked; "": none
    char PrevVolName[MAX_NAME_LENGTH]; // the full volume that the job comes from; goes into the next one's label
    char pool_name[MAX_NAME_LENGTH];
    char pool_type[MAX_NAME_LENGTH];
    char media_type[MAX_NAME_LENGTH];
    char dev_name[MAX_NAME_LENGTH]; // as the director named it
    int32_t Copy, Stripe;
    VOLCAT_INFO VolCatInfo; // of the wanted volume, as the director last sent it

    // --- Small questions and changes
    void set_dev(DEVICE* device) { dev = orig_dev = device; }
    const char* getVolCatName() const { return VolCatInfo.VolCatName; }
    void setVolCatName(const char* name);
    void setVolCatInfo(bool valid) { VolCatInfo.is_valid = valid; }
    bool haveVolCatInfo() const { return VolCatInfo.is_valid; }
    bool is_writing() const { return writing; }
    bool is_reading() const { return !writing; }
    void set_writing() { writing = true; }
    void clear_writing() { writing = false; }
    bool is_reserved() const { return reserved; }
    bool found_in_use() const { return m_found_in_use; }
    void set_found_in_use() { m_found_in_use = true; }
    void clear_found_in_use() { m_found_in_use = false; }
    bool must_wait() const { return m_wait; }
    void set_wait() { m_wait = true; }
    void clear_wait() { m_wait = false; }
    bool is_dev_written_by_others() const { return dev->can_write() && dev->num_writers > (has_device ? 1 : 0); }
    bool is_dev_locked() const { return dev_locked; }
    void dblock(int why) { dev->dblock(why); }
    void free_blocks();
    bool is_virtual_autochanger() const; // its changer command is empty or "/dev/null"

    // --- Blocks (volume/block_io.cc, record_write.cc) ---------------------------------------------------------------
    // Packs the record into the block and writes each full block. False: the job was cancelled or a block could not be
    // written. `record->data` may be borrowed for the call.
    bool write_record(DEV_RECORD* record);
    // Writes the block: to the spool file, or to the device under its lock, going on to the next volume when this one
    // is full. A device that another job left without a usable volume (its change of volumes failed or was cancelled)
    // is no error of this job: the change is made here.
    bool write_block_to_device();
    bool write_block_to_dev();               // the caller owns the device; never changes the volume
    bool read_block_from_device();           // takes the device's lock
    bool read_block_from_dev();              // the caller owns the device
    bool rewrite_volume_label(bool recycle); // (volume/label.cc)

    // One record into an open object of a bucket, and back (volume/cloud/cloud_record.cc). -1: it failed.
    int write_cloud_record(uint32_t JobId, const char* name, DEV_RECORD* record);
    int read_cloud_record(uint32_t JobId, const char* name, DEV_RECORD* record);

    // --- Reservation (daemon/reservation/drive_rules.cc, reserve_volume.cc) -----------------------------------------
    // The caller holds the device's mutex for the first three.
    void set_reserved_for_append();
    void set_reserved_for_read();
    void clear_reserved();
    // Gives the reservation back and, with the last one, the device's volume. `locked`: the caller holds the mutex.
    void unreserve_device(bool locked);
    bool can_i_use_volume();
    bool can_i_write_volume();

    // --- Mounting (mount.cc, mounted_volume.cc). The caller has the device blocked and doesn't hold its mutex. ------
    // Finds, loads, opens and labels or checks the next volume and leaves the device ready to append. False: the job
    // was cancelled or the operator gave up, and has been told.
    bool mount_next_write_volume();
    bool find_a_volume();
    int check_volume_label(bool autochanger); // VolumeCheck
    int try_autolabel(bool opened);           // AutoLabel
    bool is_eod_valid();
    void mark_volume_in_error();
    void give_up_unlabelled_volume(); // its label couldn't be written: dev_errno says why
    // The changer brought a tape without a readable label. True: it goes back, and the job takes another one.
    bool leave_out_volume();
    bool mark_volume_not_inchanger();
    bool is_suitable_volume_mounted();
    void do_unload();
    bool do_load(bool writing);
    void do_swapping();
    void release_volume();
    bool is_tape_position_ok();
};

// --- Records (dcr.cc) -----------------------------------------------------------------------------------------------

// A DCR for the job (`jcr` may be null) on the device (null: none yet). Given a DCR, moves that one to the device. No
// device or list lock may be held.
DCR* new_dcr(SD_JCR* jcr, DCR* dcr, DEVICE* dev, bool writing);
// Takes it out of the job and the device and frees it. The same rule.
void free_dcr(DCR* dcr);
void set_dcr_from_vol(DCR* dcr, const VOL_LIST* volume);

// --- Taking and giving up a device (acquire.cc, release.cc) ---------------------------------------------------------
// Each acquisition is paired with one release_device. A failure has been reported to the job.

DCR* acquire_device_for_append(DCR* dcr); // null: failed
bool acquire_device_for_read(DCR* dcr);   // the next volume of jcr->VolList is mounted and ready
bool mount_next_read_volume(DCR* dcr);    // false: no more volumes, or a failure
bool release_device(DCR* dcr);            // always true; frees the DCR
bool clean_device(DCR* dcr);              // the same, but the DCR lives on without a device

// --- End of a volume (volume/end_of_volume.cc, volcat.cc). The caller holds the device's mutex. ---------------------

bool user_volume_size_reached(DCR* dcr, bool quiet);
uint64 limit_below_one_block(const DCR* dcr); // which keeps the DCR's block from any new volume; 0: none
bool terminate_writing_volume(DCR* dcr);
void reread_last_block(DCR* dcr);
bool check_for_newvol_or_newfile(DCR* dcr);
bool do_new_file_bookkeeping(DCR* dcr);

// Mounts the next volume and writes the block there that didn't fit on the old one. Gives the mutex back meanwhile.
bool fixup_device_block_write_error(DCR* dcr, int retries = 4);
void set_start_vol_position(DCR* dcr);
void set_new_file_parameters(DCR* dcr);
void set_new_volume_parameters(DCR* dcr); // may wait for a volume name, without the mutex

// --- That the disk has what was written (storing.cc) ----------------------------------------------------------------

// Waits until the volume is stored. A loss fails every job that has written to it. The caller owns the device.
void check_stored_data(DCR* dcr);
// The same in two steps, for the end of a job: the first waits without any lock, while the others go on writing.
void store_before_release(DCR* dcr);
void report_lost_data(DCR* dcr);

// --- Waits (wait.cc) ------------------------------------------------------------------------------------------------

enum SysopWait : int {
    WAIT_CANCELED = 0, // the job was cancelled before any wait
    WAIT_ERROR = 1,
    WAIT_TIMEOUT = 2, // the time for this wait is over
    WAIT_POLL = 3,    // time to look at the device again
    WAIT_MOUNT = 4,   // an operator's mount is running
    WAIT_WAKE = 5,
};
int wait_for_sysop(DCR* dcr); // no lock may be held

// All waits call it again and again: a job whose director is gone ends, or it would keep its device for days, and
// nobody could cancel it.
void end_without_director(SD_JCR* jcr);

// Releases of devices so far. Read it before a look at the devices and give it to the wait after it: then no release in
// between is missed.
uint64 device_release_count();
// Both wait for the release of a device, at most 60 s, and report every fifth call; always true. No lock may be held.
bool wait_for_any_device(SD_JCR* jcr, int& retries, uint64 seen_count = device_release_count());
bool wait_for_device(DCR* dcr, int& retries, uint64 seen_count = device_release_count());
bool wait_for_device_release(uint64 seen_count, int seconds); // false: time is over
// Wakes all who wait for a device: after a release, an unmount, a cancel, and at the end.
void notify_device_release();

void init_device_wait_timers(DCR* dcr); // of the device and its job
void init_jcr_device_wait_timers(SD_JCR* jcr);
bool double_dev_wait_time(DEVICE* dev); // true: another wait is allowed
void display_tape_error_status(SD_JCR* jcr, DEVICE* dev);
