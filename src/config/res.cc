// The resource lock and the walks along the program's lists.
#include "config/res.h"

#include <cstring>
#include <mutex>
#include <utility>

#include "config/parse_conf.h"
#include "lib/messages/report.h"

// Resource look-ups by name or by walk search the lists that the thread chose with
// look_up_resources_in, else those in res_head; a type's list stands at index type - r_first. When
// a ResourceNames for these lists is in the all_names chain, append_resource keeps it up to date
// and GetResWithName asks it instead of walking. b_LockRes also initializes the lock on its first
// call, so no other use of res_lock may come earlier.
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

// Null in every new thread, even one started by a thread with lists of its own: each thread must
// choose for itself.
static thread_local RES** own_lists;

RES** look_up_resources_in(RES** lists) {
    return std::exchange(own_lists, lists);
}

RES** lists_in_use() {
    return own_lists ? own_lists : res_head;
}

static bool is_type(int type) {
    return type >= r_first && type <= r_last;
}

// --- Names

static pthread_mutex_t names_mutex = PTHREAD_MUTEX_INITIALIZER; // guards the chain
static ResourceNames* all_names;

// Starts with empty maps and doesn't read the lists. A resource appended earlier can't be found by
// name while this object lives.
ResourceNames::ResourceNames(RES** lists) : lists_(lists), by_type_(static_cast<size_t>(r_last - r_first + 1)) {
    MutexGuard guard(names_mutex);
    next_ = all_names;
    all_names = this;
}

ResourceNames::~ResourceNames() {
    MutexGuard guard(names_mutex);
    ResourceNames** link = &all_names;
    while (*link != this) link = &(*link)->next_;
    *link = next_;
}

RES* ResourceNames::find(int type, const char* name) const {
    if (!is_type(type)) return nullptr;
    const auto& names = by_type_[static_cast<size_t>(type - r_first)].names;
    auto found = names.find(name);
    return found == names.end() ? nullptr : found->second;
}

// Null: nobody keeps them. There are as many as configurations in use: mostly one.
const ResourceNames* names_of(RES** lists) {
    MutexGuard guard(names_mutex);
    const ResourceNames* names = all_names;
    while (names && names->lists_ != lists) names = names->next_;
    return names;
}

void append_resource(int type, RES* resource) {
    RES** lists = lists_in_use();
    RES** end = &lists[type - r_first];
    if (auto* names = const_cast<ResourceNames*>(names_of(lists))) {
        ResourceNames::List& list = names->by_type_[static_cast<size_t>(type - r_first)];
        // Starts behind the last resource, so the loop below ends at once instead of walking the
        // whole list for each append.
        if (list.last) end = &list.last->next;
        list.last = resource;
        // The key is a view of the resource's own text, not a copy: the name must stay unchanged
        // and allocated while the index lives. For a duplicate name, emplace keeps the first
        // resource, which a walk would find too.
        list.names.emplace(resource->name, resource);
    }
    while (*end) end = &(*end)->next;
    *end = resource;
}

RES* GetResWithName(int type, const char* name) {
    ResLockGuard guard;
    if (const ResourceNames* names = names_of(lists_in_use())) return names->find(type, name);
    RES* resource = GetNextRes(type, nullptr);
    while (resource && strcmp(resource->name, name) != 0) {
        resource = resource->next;
    }
    return resource;
}

RES* GetNextRes(int type, RES* resource) {
    return resource ? resource->next : is_type(type) ? lists_in_use()[type - r_first] : nullptr;
}

const char* res_to_str(int type) {
    return is_type(type) ? resources[type - r_first].name : "***UNKNOWN***";
}
