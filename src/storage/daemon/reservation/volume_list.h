// Reserved volumes: one list for the daemon, so that no volume is ever written on two drives, and a second one of the
// volumes that jobs are going to read, so that nobody appends to them.
//
// The volume-list lock guards the first list, each device's `vol` and `swap_dev`, and its holder may take it again.
// Never hold it while waiting for a peer. Locks taken inside it: the read list's, the changer's, a device's dcrs_mutex.
#pragma once

#include "lib/core/list.h"
#include "lib/core/types.h"

class DCR;
class DEVICE;
struct SD_JCR;

struct VOLRES {
    bool m_swapping;     // on its way from another drive to `dev`
    bool m_in_use;       // a job has reserved it or works with it
    bool m_reading;      // to be read, not written
    int32_t m_slot;      // -1: none
    uint32_t m_JobId;    // the reading job
    int32_t m_use_count; // guarded by m_mutex; freed at 0
    pthread_mutex_t m_mutex;
    dlink link;
    char* vol_name; // owned
    DEVICE* dev;    // null in the read list

    uint32_t get_jobid() const { return m_JobId; }
    void set_jobid(uint32_t JobId) { m_JobId = JobId; }
    void set_reading() { m_reading = true; }
    bool is_writing() const { return !m_reading; }
    bool is_in_use() const { return m_in_use; }
    void set_in_use() { m_in_use = true; }
    void clear_in_use() { m_in_use = false; }
    bool is_swapping() const { return m_swapping; }
    void set_swapping() { m_swapping = true; }
    void clear_swapping() { m_swapping = false; }
    int32_t get_slot() const { return m_slot; }
    void set_slot(int32_t slot) { m_slot = slot; }
    void clear_slot() { m_slot = -1; }
    int32_t use_count() const { return m_use_count; }
    void init_mutex();
    void destroy_mutex();
    void vLock();
    void vUnlock();
    void inc_use_count();
    int32_t dec_use_count(); // returns what is left
};

void create_volume_lists();
void free_volume_lists();

// The volume-list lock (reservation_locks.cc)
void init_vol_list_lock();
void term_vol_list_lock();
void _lock_volumes(const char* file, int line);
void _unlock_volumes();

// Holds the volume-list lock for a scope.
class VolumeListGuard {
public:
    explicit VolumeListGuard(const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
        _lock_volumes(file, line);
    }
    ~VolumeListGuard() { _unlock_volumes(); }
    VolumeListGuard(const VolumeListGuard&) = delete;
    VolumeListGuard& operator=(const VolumeListGuard&) = delete;
};

bool is_vol_list_empty();
VOLRES* new_vol_item(DCR* dcr, const char* VolumeName);
void free_vol_item(VOLRES* volume);               // gives back one use
VOLRES* find_volume(const char* VolumeName);      // without a use: hold the lock as long as you need it
VOLRES* find_read_volume(const char* VolumeName); // only good for a test: it may be gone the next moment
// Enters it by its name. Returns the entry of that name: another one, if there was one. The caller holds the lock.
VOLRES* enter_volume(VOLRES* volume);

// Reserves the volume on the DCR's device (reserve_volume.cc), moving it there from an idle drive if need be. Null: the
// reason is in the job's errmsg. Call it without any device's mutex but the DCR's own.
VOLRES* reserve_volume(DCR* dcr, const char* VolumeName);
// May the job's device have this volume? As DCR::can_i_use_volume, for another name than the DCR's.
bool can_use_volume(DCR* dcr, const char* VolumeName);
// The job no longer works with its device's volume, and a drive is emptied. False: there was none, or it is on its way
// to another drive. `locked`: the caller holds the device's mutex, which is free while a tape moves.
bool volume_unused(DCR* dcr, bool locked = false);
bool volume_unused_ex(DCR* dcr); // keeps a tape's reservation
// Frees the device's reservation, unless its volume is on its way elsewhere. True: there was one.
bool free_volume(DEVICE* dev);

void add_read_volume(SD_JCR* jcr, const char* VolumeName);
void remove_read_volume(SD_JCR* jcr, const char* VolumeName);
bool is_read_volume(const char* VolumeName);
void lock_read_volumes_p(const char* file, int line); // for a debugger's or a plug-in's look at the list
void unlock_read_volumes();

// A private copy of the list, and a walk over the list itself without holding its lock between steps.
dlist* dup_vol_list();
void free_temp_vol_list(dlist* list);
VOLRES* vol_walk_start();
VOLRES* vol_walk_next(VOLRES* previous);
void vol_walk_end(VOLRES* volume); // for a walk that ends before its last entry

void list_volumes(void send(const char* text, int length, void* argument), void* argument);
void debug_list_volumes(const char* caption);
