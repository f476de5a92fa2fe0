// Choosing configuration resources for a command: by its arguments, else from a list that holds only what the session's
// access lists allow. The storage's drives, slots and media types are here too.
#include <strings.h>

#include <algorithm>
#include <cstring>
#include <functional>

#include "config/res.h"
#include "director/console/console.h"
#include "director/console/volumes/changer.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

// --- From a list ----------------------------------------------------------------------------------------------------

namespace {

// Describes one kind of choice for choose() and find_named(): which resources to walk, which
// access list applies to them, and the texts of the prompt.
struct ResourceList {
    int type;
    int acl;
    const char* title;
    const char* name; // of what is chosen
    const char* question;
};

constexpr ResourceList jobs{R_JOB, JOB_ACL, "The defined Job resources are:\n", "Job", "Select Job resource"};
// Same resources and access list as `jobs`, with other texts. That only restore jobs appear comes
// from the filter in select_restore_job_resource, not from this row.
constexpr ResourceList restore_jobs{R_JOB, JOB_ACL, "The defined Restore Job resources are:\n", "Job",
                                    "Select Restore Job"};
constexpr ResourceList clients{R_CLIENT, CLIENT_ACL, "The defined Client resources are:\n", "Client",
                               "Select Client (File daemon) resource"};
constexpr ResourceList filesets{R_FILESET, FILESET_ACL, "The defined FileSet resources are:\n", "FileSet",
                                "Select FileSet resource"};
constexpr ResourceList pools{R_POOL, POOL_ACL, "The defined Pool resources are:\n", "Pool", "Select Pool resource"};
constexpr ResourceList storages{R_STORAGE, STORAGE_ACL, "The defined Storage resources are:\n", "Storage",
                                "Select Storage resource"};
constexpr ResourceList catalogs{R_CATALOG, CATALOG_ACL, "The defined Catalog resources are:\n", "Catalog",
                                "Select Catalog resource"};

// `offered` may leave out resources; `value_of` gives a choice a value, and only one of equal values is offered.
template<class T>
T* choose(UAContext* ua, const ResourceList& list, const std::function<bool(const T*)>& offered = nullptr,
          const std::function<const char*(const T*)>& value_of = nullptr) {
    start_prompt(ua, list.title);
    {
        // Held while the resources are walked and released before the prompt, so that the
        // configuration isn't locked while the operator makes up their mind.
        ResLockGuard resources_locked;
        T* resource;
        foreach_res(resource, list.type) {
            // A resource that the session may not use is left out without a message. The filter is
            // asked only about resources that passed this check.
            if (!acl_access_ok(ua, list.acl, resource->hdr.name) || (offered && !offered(resource))) continue;
            add_prompt(ua, resource->hdr.name, value_of ? value_of(resource) : nullptr);
        }
    }
    char name[MAX_NAME_LENGTH];
    // The choice comes back as a name in a local buffer, not as a pointer, because the lock is no
    // longer held while the prompt waits.
    if (do_prompt(ua, list.name, list.question, name, sizeof(name)) < 0) return nullptr;
    // Looked up anew by name, in the configuration that is in force after the answer.
    return reinterpret_cast<T*>(GetResWithName(list.type, name));
}

// The resource that the first argument of this keyword (or the other one) names, when the session may use it. `found`
// stays null and `name` is set when it may, but there is none.
template<class T>
T* find_named(UAContext* ua, const ResourceList& list, const char* keyword, const char* other, const char** name) {
    *name = nullptr;
    // Starts at 1, since argument 0 is the command itself.
    for (int i = 1; i < ua->argc; i++) {
        // An argument without a value is passed over. The first one with a value decides, even if
        // it names nothing usable; later ones aren't tried.
        if (!ua->argv[i] || (strcasecmp(ua->argk[i], keyword) != 0 && strcasecmp(ua->argk[i], other) != 0)) continue;
        bool allowed = acl_access_ok(ua, list.acl, ua->argv[i]);
        // Set only when the access list allows the name. Callers say "does not exist" only if it
        // is set, so a refused name gets no message that would tell whether there is such a
        // resource.
        if (allowed) *name = ua->argv[i];
        auto* found = allowed ? reinterpret_cast<T*>(GetResWithName(list.type, ua->argv[i])) : nullptr;
        // True for a name that was refused or not found. An empty value, as in "pool=", names
        // nothing and isn't counted as wrong. Without a matching argument the flag keeps its
        // earlier value.
        ua->wrong_name = !found && *ua->argv[i];
        return found;
    }
    return nullptr;
}

bool is_restore(const JOB* job) {
    return job->type == JT_RESTORE;
}

} // namespace

JOB* select_job_resource(UAContext* ua) {
    return choose<JOB>(ua, jobs);
}

JOB* select_enable_disable_job_resource(UAContext* ua, bool enable) {
    // Offers only jobs that the command would change: with enable true those that are disabled,
    // with false those that are enabled.
    return choose<JOB>(ua, jobs, [enable](const JOB* job) { return job->enabled != enable; });
}

JOB* select_restore_job_resource(UAContext* ua) {
    return choose<JOB>(ua, restore_jobs, is_restore);
}

CLIENT* select_client_resource(UAContext* ua) {
    return choose<CLIENT>(ua, clients);
}

FILESET* select_fileset_resource(UAContext* ua) {
    return choose<FILESET>(ua, filesets);
}

POOL* select_pool_resource(UAContext* ua) {
    return choose<POOL>(ua, pools);
}

STORE* select_storage_resource(UAContext* ua, bool unique) {
    // With "select" among the arguments, storages that share an address are listed one by one even
    // if the caller wants unique ones.
    if (!unique || find_arg(ua, "select") > 0) return choose<STORE>(ua, storages);
    // The address is the value of a choice here, so two Storage resources with the same address
    // give one item.
    return choose<STORE>(ua, storages, nullptr, [](const STORE* storage) { return storage->address; });
}

// --- By an argument, else from the list -----------------------------------------------------------------------------

CAT* get_catalog_resource(UAContext* ua) {
    const char* name;
    // There is just one keyword for a catalog, so it fills both places.
    if (CAT* catalog = find_named<CAT>(ua, catalogs, "catalog", "catalog", &name)) return catalog;
    // The list is only for a session that isn't a GUI; a GUI gets the first catalog below without
    // a question.
    if (!ua->gui) return choose<CAT>(ua, catalogs);
    // A wrong name in the arguments no longer counts, since the first catalog is used in its
    // place.
    ua->wrong_name = false;
    CAT* first;
    {
        ResLockGuard resources_locked;
        // Null as the previous resource gives the first one of this type. The lock covers just
        // this step.
        first = reinterpret_cast<CAT*>(GetNextRes(R_CATALOG, nullptr));
    }
    if (!first) {
        // No return is needed here: first is null and is returned as such below.
        ua->error_msg("Could not find a Catalog resource\n");
    } else if (!acl_access_ok(ua, CATALOG_ACL, first->hdr.name)) {
        // The session may not use the first catalog, and none is looked for further on; the
        // operator has to name one.
        ua->error_msg("You must specify a \"use <catalog-name>\" command before continuing.\n");
        return nullptr;
    }
    return first;
}

CLIENT* get_client_resource(UAContext* ua) {
    const char* name;
    if (CLIENT* client = find_named<CLIENT>(ua, clients, "client", "fd", &name)) return client;
    // The name is set only if the session may use it but no such client exists. In that case and
    // in that of a refused name, the list follows.
    if (name) ua->error_msg("Error: Client resource %s does not exist.\n", name);
    return select_client_resource(ua);
}

POOL* get_pool_resource(UAContext* ua) {
    const char* name;
    if (POOL* pool = find_named<POOL>(ua, pools, "pool", "pool", &name)) return pool;
    if (name) ua->error_msg("Error: Pool resource \"%s\" does not exist.\n", name);
    return select_pool_resource(ua);
}

JOB* get_restore_job(UAContext* ua) {
    const char* name;
    // `jobs` serves as well as `restore_jobs`, because find_named uses just the type and the
    // access list of the row.
    JOB* job = find_named<JOB>(ua, jobs, "restorejob", "restorejob", &name);
    if (job && is_restore(job)) return job;
    // A job of this name that isn't a restore job is a wrong name too. find_named cleared the
    // flag, since it did find a resource, so it is set again here.
    ua->wrong_name = ua->wrong_name || job;
    if (name) ua->error_msg("Error: Restore Job resource \"%s\" does not exist.\n", name);
    return select_restore_job_resource(ua);
}

// Checks the names in the arguments without offering a list. True also when there is no such
// argument, or when the type isn't in the table.
bool is_named_resource_usable(UAContext* ua, int type) {
    static const struct {
        int type, acl;
        const char* keywords[2];
        const char* name;
    } kinds[] = {
        {R_CLIENT, CLIENT_ACL, {"client", "fd"}, "Client"},
        {R_POOL, POOL_ACL, {"pool", "pool"}, "Pool"},
        {R_STORAGE, STORAGE_ACL, {"storage", "sd"}, "Storage"},
    };
    for (const auto& kind : kinds) {
        for (const char* keyword : kind.keywords) {
            // Rows of another type get -1, the same as an absent argument, and are passed over by
            // the next line.
            int i = kind.type == type ? find_arg_with_value(ua, keyword) : -1;
            if (i < 0 || (acl_access_ok(ua, kind.acl, ua->argv[i]) && GetResWithName(type, ua->argv[i]))) continue;
            // One message for a name that is refused and one that doesn't exist, so the answer
            // doesn't tell them apart.
            ua->error_msg("Error: %s resource %s does not exist.\n", kind.name, ua->argv[i]);
            return false;
        }
    }
    return true;
}

// --- Storage --------------------------------------------------------------------------------------------------------

namespace {

// The storage that a running job writes to, of the configuration in force; null when there is none or this session may
// not use it. Gives back the use of the record.
STORE* storage_of(UAContext* ua, JCR* job) {
    // No job to look at: nothing is released and wrong_name isn't changed.
    if (!job) return nullptr;
    const STORE* storage = dir(job)->wstore;
    // Only the name is taken from the job's storage; the resource returned is the one now in the
    // configuration, so it doesn't depend on the job.
    auto* current = storage ? reinterpret_cast<STORE*>(GetResWithName(R_STORAGE, storage->hdr.name))
                            : nullptr; // the job's own may go
    // Must come after the last use of `storage`, which was reached through the job, and before
    // each return below, or the record would stay in use.
    free_jcr(job);
    if (current && acl_access_ok(ua, STORAGE_ACL, current->hdr.name)) return current;
    // Set as well when the job has no storage to write to, not only when the access list refuses
    // it.
    ua->wrong_name = true;
    return nullptr;
}

bool is_word_of_command(const char* word) {
    // Words that tell the command what to do and come without a value; without this list they
    // would be taken for the name of a storage.
    for (const char* other : {"scan", "barcode", "barcodes", "slots"}) {
        if (strcasecmp(word, other) == 0) return true;
    }
    return false;
}

// What the arguments say about the storage: itself, by a running job, or its name.
struct StorageArguments {
    // Already looked up and allowed by the access list; get_storage_resource returns it as it is.
    STORE* storage = nullptr;
    // As typed, neither looked up nor checked yet. Borrowed from the arguments.
    const char* name = nullptr;
    bool wrong = false; // the console was told what
};

template<class... A>
StorageArguments& refuse(UAContext* ua, StorageArguments& found, checked_format<A...> format, A... args) {
    ua->error_msg(runtime_format(format.text), args...);
    // Makes get_storage_resource return null at once instead of showing the list. Returning
    // `found` lets the caller report and leave in one statement.
    found.wrong = true;
    return found;
}

// Walks the arguments from left to right and stops at the first one that settles the matter. A
// bare name doesn't settle it, so a second one can be noticed.
StorageArguments read_storage_arguments(UAContext* ua, bool use_default) {
    StorageArguments found;
    for (int i = 1; i < ua->argc; i++) {
        const char* keyword = ua->argk[i];
        const char* value = ua->argv[i];
        auto is = [keyword](const char* word) { return strcasecmp(keyword, word) == 0; };
        // With use_default a word without a value is a storage name: "LTO scan" gives LTO and
        // skips "scan", while "LTO Disk" is refused because both could be meant.
        if (use_default && !value) {
            if (is_word_of_command(keyword)) continue;
            if (found.name) return refuse(ua, found, "Storage name given twice.\n");
            found.name = keyword;
            // Asks for the list, so the remaining arguments don't matter.
            if (*keyword == '?') return found;
        } else if (is("storage") || is("sd")) {
            // Replaces a bare name read earlier: "LTO storage=Disk" gives Disk.
            found.name = value;
            return found;
        } else if (is("jobid")) {
            // A missing value or one that isn't a number becomes 0 and is refused together with 0
            // and negative numbers.
            int64 JobId = value && is_an_integer(value) ? str_to_int64(value) : 0;
            if (JobId <= 0) return refuse(ua, found, "Expecting jobid=nn command, got: %s\n", keyword);
            // JobIds have 32 bits. Without the check, 4294967301 would be cut to 5 and find
            // another job.
            JCR* job = JobId <= UINT32_MAX ? get_jcr_by_id(static_cast<uint32_t>(JobId)) : nullptr;
            if (!job) return refuse(ua, found, "JobId %s is not running.\n", value);
            // Takes over the use of the job's record and gives it back. The result may be null;
            // the operator then gets the list.
            found.storage = storage_of(ua, job);
            return found;
        } else if (is("job") || is("jobname")) {
            if (!value) return refuse(ua, found, "Expecting job=xxx, got: %s.\n", keyword);
            JCR* job = find_running_job(value);
            if (!job) return refuse(ua, found, "Job \"%s\" is not running.\n", value);
            found.storage = storage_of(ua, job);
            return found;
        } else if (is("ujobid")) {
            if (!value) return refuse(ua, found, "Expecting ujobid=xxx, got: %s.\n", keyword);
            found.storage = storage_of(ua, get_jcr_by_full_name(value));
            // Unlike jobid and job, a ujobid that leads to no storage isn't the end: the arguments
            // after it are still read.
            if (found.storage) return found;
        }
    }
    return found;
}

} // namespace

STORE* get_storage_resource(UAContext* ua, bool use_default, bool unique) {
    // Cleared first, so that a wrong name from an earlier lookup doesn't count for this one.
    ua->wrong_name = false;
    StorageArguments found = read_storage_arguments(ua, use_default);
    // The operator has been told what is wrong, so no list is offered.
    if (found.wrong) return nullptr;
    if (found.storage) return found.storage;
    const char* name = found.name;
    // Without a name, or with one that begins with "?", the list comes up and wrong_name isn't set
    // here.
    if (name && *name && *name != '?') {
        // Assumed wrong until the name is both allowed and found. If it isn't, the flag stays set
        // while the list is shown, so the caller can still see it. A refused name gets no message.
        ua->wrong_name = true;
        if (acl_access_ok(ua, STORAGE_ACL, name)) {
            if (RES* storage = GetResWithName(R_STORAGE, name)) {
                ua->wrong_name = false;
                return reinterpret_cast<STORE*>(storage);
            }
            ua->error_msg("Storage resource \"%s\": not found\n", name);
        }
    }
    return select_storage_resource(ua, unique);
}

// The number of a drive or slot. Cut to 32 bits it would be another one.
static int to_place(const char* text) {
    // Limits the number to the range from -1 to 2147483647: 4294967297 becomes 2147483647, not
    // drive 1, and -5 becomes -1, the value that stands for none.
    return static_cast<int>(std::clamp<int64>(str_to_int64(text), -1, INT32_MAX));
}

// A number that isn't negative, 0 for an empty answer; -1 when the operator gives none.
static int ask_place(UAContext* ua, const char* question) {
    // Asks again after an answer that isn't a number, until there is one or the input ends.
    while (get_cmd(ua, question)) {
        if (!ua->cmd[0]) return 0;
        if (is_an_integer(ua->cmd)) return to_place(ua->cmd);
        ua->warning_msg("Expected a positive integer, got: %s\n", ua->cmd);
    }
    return -1;
}

int get_storage_drive(UAContext* ua, STORE* store) {
    // A drive in the arguments counts before anything else, even with no storage or one that isn't
    // an autochanger.
    if (const char* drive = value_of_arg(ua, "drive")) return to_place(drive);
    if (!store || !store->autochanger) return -1;
    // Zero means that the number isn't known yet. The storage daemon is asked for it, and the
    // answer is kept in the resource, so a later call needn't ask again unless it is still 0.
    if (store->drives == 0) {
        use_storage(ua, store);
        store->drives = get_num_drives_from_SD(ua);
    }
    // With a single drive there is nothing to choose: it is drive 0.
    return store->drives == 1 ? 0 : ask_place(ua, "Enter autochanger drive[0]: ");
}

int get_storage_slot(UAContext* ua, STORE* store) {
    if (const char* slot = value_of_arg(ua, "slot")) return to_place(slot);
    // Follows the order of get_storage_drive: the argument, then the question for an autochanger,
    // else -1.
    return store && store->autochanger ? ask_place(ua, "Enter autochanger slot: ") : -1;
}

int get_media_type(UAContext* ua, char* MediaType, int max_media) {
    if (const char* type = value_of_arg(ua, "mediatype")) {
        // Copied as typed, without a check against the configured types, and cut to the caller's
        // buffer.
        bstrncpy(MediaType, type, max_media);
        return 1;
    }
    start_prompt(ua, "Media Types defined in conf file:\n");
    {
        // Released before the prompt, for the same reason as in choose().
        ResLockGuard resources_locked;
        STORE* storage;
        foreach_res(storage, R_STORAGE) {
            if (storage->mediatype) add_prompt(ua, storage->mediatype);
        }
    }
    // Gives 1 when a type was chosen and 0 when not; the prompt writes the choice to the caller's
    // buffer.
    return do_prompt(ua, "Media Type", "Select the Media Type", MediaType, max_media) >= 0;
}

// --- Levels ---------------------------------------------------------------------------------------------------------

bool get_level_from_name(DirJcr* jcr, const char* level_name) {
    // The table ends with a row whose name is null. The first name that fits, in upper or lower
    // case, sets the level; if none does, the job keeps its level and the caller gets false.
    for (const s_jl* row = joblevels; row->level_name; row++) {
        if (strcasecmp(row->level_name, level_name) == 0) {
            jcr->setJobLevel(row->level);
            return true;
        }
    }
    return false;
}
