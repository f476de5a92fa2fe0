// Reader/writer lock whose writer may lock again while it holds the lock. Readers are let in whenever no writer holds
// it, even while writers wait, and go first when a writer leaves. Who holds the write lock must not ask for the read
// lock, nor the other way round: both wait for themselves.
//
// The order of all locks is in lib/lock_order.h.
#pragma once

#include <pthread.h>

#include <cstdint>

#include "lib/core/types.h"

inline constexpr uint32_t RWLOCK_VALID = 0xFACADE;

struct s_rwlock_tag {
    pthread_mutex_t mutex; // guards all fields; held only inside the calls below
    pthread_cond_t read;   // readers wait here
    pthread_cond_t write;  // writers wait here
    pthread_t writer_id;   // thread that holds the write lock
    int32_t priority;      // as given to rwl_init; not used
    uint32_t valid;        // RWLOCK_VALID while the lock can be used
    int32_t r_active;      // read locks held
    int32_t w_active;      // depth of the write lock; 0: free
    int32_t r_wait;
    int32_t w_wait;
};
using brwlock_t = s_rwlock_tag;

// All return 0 or an error number: EINVAL for a lock that isn't initialised, EBUSY where stated.
int rwl_init(brwlock_t* lock, int priority = 0);
int rwl_destroy(brwlock_t* lock); // EBUSY while it is held or waited for
bool rwl_is_init(const brwlock_t* lock);

int rwl_readlock(brwlock_t* lock);
int rwl_readtrylock(brwlock_t* lock); // EBUSY while a writer holds it
int rwl_readunlock(brwlock_t* lock);

int rwl_writelock_p(brwlock_t* lock, const char* file, int line);
int rwl_writetrylock(brwlock_t* lock); // EBUSY while another thread holds it in any way
// Ends the process when the caller doesn't hold the write lock.
int rwl_writeunlock(brwlock_t* lock);

inline int rwl_writelock(brwlock_t* lock, const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
    return rwl_writelock_p(lock, file, line);
}

// Holds the write lock for the life of a scope. A failure to lock or unlock is an abort message.
class RwlWriteGuard {
public:
    explicit RwlWriteGuard(brwlock_t& lock, const char* file = __builtin_FILE(), int line = __builtin_LINE());
    ~RwlWriteGuard() { unlock(); }
    RwlWriteGuard(const RwlWriteGuard&) = delete;
    RwlWriteGuard& operator=(const RwlWriteGuard&) = delete;
    void unlock(); // early; the destructor then does nothing

private:
    brwlock_t* lock_;
};
