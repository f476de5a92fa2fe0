// The resource lock and the walks along the program's lists.
#include "config/res.h"

#include <cstring>
#include <mutex>
#include <utility>

#include "config/parse_conf.h"
#include "lib/messages/report.h"

brwlock_t res_lock;

static void init_res_lock() {
    if (int error = rwl_init(&res_lock)) {
        berrno be;
        EMSG(M_ABORT, 0, "Unable to initialize resource lock. ERR=%s\n", be.bstrerror(error));
    }
}

void b_LockRes(const char* file, int line) {
    static std::once_flag once;
    std::call_once(once, init_res_lock);
    if (int error = rwl_writelock_p(&res_lock, file, line)) {
        berrno be;
        EMSG(M_ABORT, 0, "rwl_writelock failure at %s:%d:  ERR=%s\n", file, line, be.bstrerror(error));
    }
}

void b_UnlockRes(const char* file, int line) {
    if (int error = rwl_writeunlock(&res_lock)) {
        berrno be;
        EMSG(M_ABORT, 0, "rwl_writeunlock failure at %s:%d:. ERR=%s\n", file, line, be.bstrerror(error));
    }
}

static thread_local RES** own_lists;

RES** look_up_resources_in(RES** lists) {
    return std::exchange(own_lists, lists);
}

static bool is_type(int type) {
    return type >= r_first && type <= r_last;
}

RES* GetResWithName(int type, const char* name) {
    ResLockGuard guard;
    RES* resource = GetNextRes(type, nullptr);
    while (resource && strcmp(resource->name, name) != 0) {
        resource = resource->next;
    }
    return resource;
}

RES* GetNextRes(int type, RES* resource) {
    RES** lists = own_lists ? own_lists : res_head;
    return resource ? resource->next : is_type(type) ? lists[type - r_first] : nullptr;
}

const char* res_to_str(int type) {
    return is_type(type) ? resources[type - r_first].name : "***UNKNOWN***";
}
