// What a parsed configuration must pass before it is used: its resources fit together, and each Job has what it needs,
// from itself or from its JobDefs.
#include <algorithm>
#include <cstring>

#include "director/config/conf.h"
#include "lib/core/list.h"
#include "lib/core/system.h"
#include "lib/job/runscript.h"
#include "lib/messages/report.h"
#include "lib/net/tls_settings.h"
#include "lib/text/codec.h"

namespace {

template<class T>
T* first(int type) {
    return reinterpret_cast<T*>(GetNextRes(type, nullptr));
}

// --- TLS ------------------------------------------------------------------------------------------------------------

template<class T>
bool wants_tls(const T* resource, ConfigProblems& problems) {
    if (resource->tlsrequire) problems.add("TLS required but not configured in Dozuze.\n");
    return resource->tlsenable || resource->tlsauthenticate;
}

// Director and Console have a certificate of their own to show; Client and Storage only need to know an authority.
template<class T>
void check_own_tls(const char* kind, T* resource, const char* file, ConfigProblems& problems) {
    if (!wants_tls(resource, problems)) return;
    const TlsSettings tls(kind, resource->hdr.name, resource->tlscacertificatefile, resource->tlscacertificatedir,
                          resource->tlscertificate, resource->tlskey, resource->tlsdhfile, resource->tlsverifypeer);
    resource->tls_ctx = check_tls(tls, file, problems.empty(),
                                  [&problems](const std::string& text) { problems.add("%s", text.c_str()); });
}

template<class T>
void check_peer_tls(const char* kind, T* resource, const char* file, ConfigProblems& problems) {
    if (!wants_tls(resource, problems)) return;
    const char *ca_file = resource->tlscacertificatefile, *ca_folder = resource->tlscacertificatedir;
    if (!ca_file && !ca_folder) {
        problems.add("Neither \"TLS CA Certificate\" or \"TLS CA Certificate Dir\" are defined for %s \"%s\" in %s.\n",
                     kind, resource->hdr.name, file);
    } else if (problems.empty() &&
               !(resource->tls_ctx = new_tls_context(ca_file, ca_folder, resource->tlscertificate, resource->tlskey,
                                                     nullptr, nullptr, nullptr, true))) {
        problems.add("Failed to initialize TLS context for %s \"%s\" in %s.\n", kind, resource->hdr.name, file);
    }
}

// --- Director -------------------------------------------------------------------------------------------------------

void check_director(const char* file, ConfigProblems& problems) {
    auto* director = first<DIRECTOR>(R_DIRECTOR);
    if (!director) {
        problems.add("No Director resource defined in %s\nWithout that I don't know who I am :-(\n", file);
        return;
    }
    if (!is_dir_exist(director->workingdirectory)) {
        problems.add("Working Directory: \"%s\" not found. Cannot continue.\n", director->workingdirectory);
    }
    if (!director->messages && !(director->messages = first<MSGS>(R_MSGS))) {
        problems.add("No Messages resource defined in %s\n", file);
    }
    if (director->hdr.next) problems.add("Only one Director resource permitted in %s\n", file);
    check_own_tls("Director", director, file, problems);
}

// --- Jobs and JobDefs -----------------------------------------------------------------------------------------------

uint32_t offset_of(const RES_ITEM& item) {
    return static_cast<uint32_t>(static_cast<char*>(item.value) - reinterpret_cast<char*>(&res_all));
}

// The field of a Job that an item of job_items fills.
template<class T>
T& field(JOB* job, const RES_ITEM& item) {
    return *reinterpret_cast<T*>(reinterpret_cast<char*>(job) + offset_of(item));
}

bool names_target(const JOB* job) {
    return job->where || job->regexwhere || job->stripprefix || job->addprefix || job->addsuffix;
}
bool is_target_item(const RES_ITEM& item) {
    const void* fields[] = {&res_all.res_job.where, &res_all.res_job.regexwhere, &res_all.res_job.stripprefix,
                            &res_all.res_job.addprefix, &res_all.res_job.addsuffix};
    return std::find(std::begin(fields), std::end(fields), item.value) != std::end(fields);
}

// Copies the value, when the item is of a kind that is inherited.
bool copy_value(JOB* job, JOB* defaults, const RES_ITEM& item) {
    MSG_RES_HANDLER* handler = item.handler;
    const int index = static_cast<int>(&item - job_items);
    if (handler == store_str || handler == store_dir) {
        const char* text = field<char*>(defaults, item);
        field<char*>(job, item) = text ? bstrdup(text) : nullptr;
        DMSG(400, "Job \"%s\", field \"%s\" def_svalue=%s item %d offset=%u\n", job->hdr.name, item.name, text, index,
             offset_of(item));
    } else if (handler == store_res) {
        field<void*>(job, item) = field<void*>(defaults, item);
        DMSG(400, "Job \"%s\", field \"%s\" item %d offset=%u\n", job->hdr.name, item.name, index, offset_of(item));
    } else if (handler == store_pint32 || handler == store_bit || handler == store_jobtype || handler == store_level ||
               handler == store_int32 || handler == store_size32 || handler == store_migtype ||
               handler == store_replace) {
        field<int32_t>(job, item) = field<int32_t>(defaults, item);
        DMSG(400, "Job \"%s\", field \"%s\" def_ivalue=%d item %d offset=%u\n", job->hdr.name, item.name,
             field<int32_t>(job, item), index, offset_of(item));
    } else if (handler == store_time || handler == store_size64 || handler == store_int64) {
        field<int64>(job, item) = field<int64>(defaults, item);
        DMSG(400, "Job \"%s\", field \"%s\" def_lvalue=%lld item %d offset=%u\n", job->hdr.name, item.name,
             field<int64>(job, item), index, offset_of(item));
    } else if (handler == store_bool) {
        field<bool>(job, item) = field<bool>(defaults, item);
        DMSG(400, "Job \"%s\", field \"%s\" def_bvalue=%d item %d offset=%u\n", job->hdr.name, item.name,
             field<bool>(job, item), index, offset_of(item));
    } else {
        return handler == store_alist_res; // the storage list has been taken over already; base jobs aren't inherited
    }
    return true;
}

void take_lists(JOB* job, const JOB* defaults) {
    if (!job->storage && defaults->storage) {
        job->storage = new alist(10, false);
        for (auto* storage : items_of<STORE>(defaults->storage)) {
            job->storage->append(storage);
        }
    }
    for (auto* script : items_of<RUNSCRIPT>(defaults->runscript)) {
        if (!job->runscript) job->runscript = new alist(10, false);
        job->runscript->append(copy_runscript(script));
    }
}

void inherit(JOB* job) {
    JOB* defaults = job->jobdefs;
    take_lists(job, defaults);
    // Where a restore puts its files is one choice: a Job that makes it takes no part of it from its JobDefs.
    bool has_target = names_target(job);
    for (int i = 0; job_items[i].name; i++) {
        const RES_ITEM& item = job_items[i];
        DMSG(1400, "Job \"%s\", field \"%s\" bit=%d def=%d\n", job->hdr.name, item.name,
             bit_is_set(i, job->hdr.item_present), bit_is_set(i, defaults->hdr.item_present));
        if (!bit_is_set(i, defaults->hdr.item_present) || is_given(job->hdr, job_items, item) ||
            (has_target && is_target_item(item))) {
            continue;
        }
        DMSG(400, "Job \"%s\", field \"%s\": getting default.\n", job->hdr.name, item.name);
        if (copy_value(job, defaults, item)) set_bit(i, job->hdr.item_present);
    }
    set_regexwhere(job);
}

bool names_nothing(const FILESET* fileset) {
    for (int i = 0; i < fileset->num_includes; i++) {
        const INCEXE* block = fileset->include_items[i];
        if (!block->name_list.empty() || !block->plugin_list.empty()) return false;
    }
    return true;
}

void check_job(JOB* job, ConfigProblems& problems) {
    if (job->jobdefs) inherit(job);
    if (!job->replace) job->replace = 'a';
    for (int i = 0; job_items[i].name; i++) {
        if ((job_items[i].flags & ITEM_FLAG_REQUIRED) && !bit_is_set(i, job->hdr.item_present)) {
            problems.add("\"%s\" directive in Job \"%s\" resource is required, but not found.\n", job_items[i].name,
                         job->hdr.name);
        }
    }
    if (job->type == JT_BACKUP && job->fileset && names_nothing(job->fileset)) {
        problems.add("FileSet \"%s\" of Job \"%s\" names nothing to save.\n", job->fileset->hdr.name, job->hdr.name);
    }
    if (!job->storage && job->pool && !job->pool->storage) {
        problems.add("No storage specified in Job \"%s\" nor in Pool.\n", job->hdr.name);
    }
}

} // namespace

// The digest of the definition as text, by which the catalog tells the versions of a file set.
static void complete_digest(FILESET* fileset) {
    if (!fileset->have_MD5) return;
    MD5Context running = fileset->md5c;
    uint8_t digest[MD5_DIGEST_SIZE];
    MD5Final(digest, &running);
    bin_to_base64(fileset->MD5, sizeof(fileset->MD5), reinterpret_cast<char*>(digest), sizeof(digest), false);
}

bool check_resources(const char* file, ConfigProblems& problems) {
    check_director(file, problems);
    if (!first<JOB>(R_JOB)) problems.add("No Job records defined in %s\n", file);
    JOB* job;
    foreach_res(job, R_JOB) {
        check_job(job, problems);
    }
    FILESET* fileset;
    foreach_res(fileset, R_FILESET) {
        complete_digest(fileset);
    }
    CONSOLE* console;
    foreach_res(console, R_CONSOLE) {
        check_own_tls("Console", console, file, problems);
    }
    CLIENT* client;
    foreach_res(client, R_CLIENT) {
        check_peer_tls("File daemon", client, file, problems);
    }
    STORE* storage;
    foreach_res(storage, R_STORAGE) {
        check_peer_tls("Storage", storage, file, problems);
    }
    return problems.empty();
}
