// Finding resources, and the one lock around all of them. A reload replaces the lists: whoever walks a list, or keeps a
// resource without holding a job that pins its configuration, holds the lock meanwhile.
//
// The lock may be taken again by the thread that has it. Its place in the order of locks: lib/lock_order.h.
#pragma once

#include <string_view>
#include <unordered_map>
#include <vector>

#include "lib/core/restypes.h"
#include "lib/core/rwlock.h"
#include "lib/core/types.h"

extern brwlock_t res_lock; // only ever taken for writing

void b_LockRes(const char* file, int line);
void b_UnlockRes(const char* file, int line);
inline void LockRes(const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
    b_LockRes(file, line);
}
inline void UnlockRes(const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
    b_UnlockRes(file, line);
}

// Holds the lock for a scope.
class ResLockGuard {
public:
    explicit ResLockGuard(const char* file = __builtin_FILE(), int line = __builtin_LINE()) : file_(file), line_(line) {
        b_LockRes(file_, line_);
    }
    ~ResLockGuard() { b_UnlockRes(file_, line_); }
    ResLockGuard(const ResLockGuard&) = delete;
    ResLockGuard& operator=(const ResLockGuard&) = delete;

private:
    const char* file_;
    int line_;
};

// From now on this thread's look-ups find the resources of these lists, and not those of the program; new ones are appended
// there. Nobody else changes them. Null: those of the program again. Returns the former lists.
RES** look_up_resources_in(RES** lists);
RES** lists_in_use(); // that this thread's look-ups search

// The resource with exactly this name, or null. Takes the lock itself.
RES* GetResWithName(int type, const char* name);

// Appends a resource with a new name to the list of its type. The caller holds the lock, unless the list is its own.
void append_resource(int type, RES* resource);

// The first resource of the type for null, else the one after `resource`; null at the end. The caller holds the lock.
RES* GetNextRes(int type, RES* resource);

// All resources of a type, in file order: foreach_res(storage, R_STORAGE) { ... }. The caller holds the lock.
#define foreach_res(variable, type)                                                                                    \
    for ((variable) = reinterpret_cast<decltype(variable)>(GetNextRes((type), nullptr)); (variable);                   \
         (variable) = reinterpret_cast<decltype(variable)>(GetNextRes((type), reinterpret_cast<RES*>(variable))))

// Finds resources by their names without a walk, for a program that may have thousands of them. GetResWithName uses it
// while it lives. Meanwhile the lists only grow, and through append_resource alone.
class ResourceNames {
public:
    explicit ResourceNames(RES** lists);
    ~ResourceNames();
    ResourceNames(const ResourceNames&) = delete;
    ResourceNames& operator=(const ResourceNames&) = delete;

    RES* find(int type, const char* name) const;

private:
    friend void append_resource(int type, RES* resource);
    friend const ResourceNames* names_of(RES** lists);

    struct List {
        std::unordered_map<std::string_view, RES*> names;
        RES* last = nullptr;
    };
    RES** lists_;
    std::vector<List> by_type_;
    ResourceNames* next_; // of all that live
};

// The keyword of a type; "***UNKNOWN***" for a number outside the program's range.
const char* res_to_str(int type);
