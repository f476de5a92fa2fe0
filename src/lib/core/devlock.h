// A reader/writer lock (lib/core/rwlock.h) for devices, which also records why it is held and can pass the write lock on to
// another thread and back. All operations return 0 or an error number as those of rwlock.h do. The storage daemon's own
// devices don't use it: their locks are in storage/device/device.h.
#pragma once

#include "lib/core/memory.h"
#include "lib/core/rwlock.h"

inline constexpr uint32_t DEVLOCK_VALID = 0xFADBEC;

// What take_lock saves for return_lock.
struct take_lock_t {
    pthread_t writer_id;
    int32_t reason;
    int32_t prev_reason;
};

class devlock : public SMARTALLOC, public s_rwlock_tag {
public:
    int32_t reason; // why the write lock is held
    int32_t prev_reason;
    bool can_take; // as given with writelock

    int init(int priority = 0);
    int destroy();
    int readlock();
    int readtrylock();
    int readunlock();
    int writelock(int reason, bool can_take = false); // the reason is recorded for the first lock, not for nested ones
    int writetrylock();
    int writeunlock();

    // Makes the calling thread the owner of the write lock that another thread holds, at the same depth.
    int take_lock(take_lock_t* hold, int reason);
    // Gives it back to the former owner.
    int return_lock(const take_lock_t* hold);
};

devlock* new_devlock(); // zero-filled: call init before use; free it with delete
