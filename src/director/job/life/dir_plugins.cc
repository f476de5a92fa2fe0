// Plug-ins of the director: shared libraries that are told of every job's progress and may read a few of its values.
// And the director's own %-codes, which scripts, clone commands and mail commands may use.
//
// What passes between the director and a plug-in is plain C data; the structs below are that interface.
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "director/director.h"
#include "director/job/jobs.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/process/plugin.h"
#include "lib/process/plugin_records.h"

namespace {

constexpr int debug = 250;
constexpr char PLUGIN_SUFFIX[] = "-dir.so";
constexpr char PLUGIN_MAGIC[] = "*DirPluginData*";
constexpr int MESSAGE_SIZE = 2000;

struct DirFuncs {
    uint32_t size;
    uint32_t version;
    bRC (*dozuzeRegisterEvents)(bpContext* context, ...);
    bRC (*dozuzeGetValue)(bpContext* context, int variable, void* value);
    bRC (*dozuzeSetValue)(bpContext* context, int variable, void* value);
    bRC (*dozuzeJobMsg)(bpContext* context, const char* file, int line, int type, int64 mtime, const char* format, ...);
    bRC (*dozuzeDebugMsg)(bpContext* context, const char* file, int line, int level, const char* format, ...);
};
static_assert(sizeof(DirFuncs) == 48);

struct PluginFuncs {
    uint32_t size;
    uint32_t version;
    bRC (*newPlugin)(bpContext* context);
    bRC (*freePlugin)(bpContext* context);
    void* unused[2];
    bRC (*handlePluginEvent)(bpContext* context, bEvent* event, void* value);
};

struct DirContext : SMARTALLOC {
    DirJcr* jcr;
    bool disabled;
};

PluginFuncs* functions_of(const Plugin* plugin) {
    return static_cast<PluginFuncs*>(plugin->pfuncs);
}
DirContext* own_context(const bpContext* context) {
    return context ? static_cast<DirContext*>(context->bContext) : nullptr;
}
DirJcr* job_of(const bpContext* context) {
    const DirContext* own = own_context(context);
    return own ? own->jcr : nullptr;
}

// --- What plug-ins may call -----------------------------------------------------------------------------------------

// Every event goes to every plug-in; this only tells what one has asked for.
bRC register_events(bpContext* context, ...) {
    va_list events;
    va_start(events, context);
    while (uint32_t event = va_arg(events, uint32_t)) {
        DMSG(debug, "dir-Plugin wants event=%u\n", event);
    }
    va_end(events);
    return bRC_OK;
}

enum DirVariable : int {
    bDirVarJob = 1,
    bDirVarLevel = 2,
    bDirVarType = 3,
    bDirVarJobId = 4,
    bDirVarClient = 5,
    bDirVarNumVols = 6,
    bDirVarPool = 7,
    bDirVarStorage = 8,
    bDirVarWriteStorage = 9,
    bDirVarReadStorage = 10,
    bDirVarCatalog = 11,
    bDirVarMediaType = 12,
    bDirVarJobName = 13,
    bDirVarJobStatus = 14,
    bDirVarPriority = 15,
    bDirVarVolumeName = 16,
    bDirVarCacheDir = 17, // not provided
    bDirVarErrors = 18,
    bDirVarFiles = 19,
    bDirVarSDFiles = 20,
    bDirVarSDErrors = 21,
    bDirVarFDJobStatus = 22,
    bDirVarSDJobStatus = 23,
};

bRC give_text(void* value, const char* text) {
    *static_cast<const char**>(value) = text;
    return text ? bRC_OK : bRC_Error;
}

bRC give_number(void* value, int number) {
    *static_cast<int*>(value) = number;
    return bRC_OK;
}

template<class Resource>
const char* name_of(const Resource* resource) {
    return resource ? resource->hdr.name : nullptr;
}

bRC give_volume_count(DirJcr* jcr, void* value) {
    POOL_DBR pool;
    if (!jcr->pool || !jcr->db) return bRC_Error;
    bstrncpy(pool.Name, jcr->pool->hdr.name);
    return db_get_pool_numvols(jcr, jcr->db, &pool) ? give_number(value, static_cast<int>(pool.NumVols)) : bRC_Error;
}

bRC get_value(bpContext* context, int variable, void* value) {
    DirJcr* jcr = job_of(context);
    if (!jcr || !value) return bRC_Error;
    const STORE* store = jcr->wstore ? jcr->wstore : jcr->rstore;
    switch (variable) {
    case bDirVarJob: return give_text(value, name_of(jcr->job));
    case bDirVarLevel: return give_number(value, jcr->getJobLevel());
    case bDirVarType: return give_number(value, jcr->getJobType());
    case bDirVarJobId: return give_number(value, static_cast<int>(jcr->JobId));
    case bDirVarClient: return give_text(value, name_of(jcr->client));
    case bDirVarNumVols: return give_volume_count(jcr, value);
    case bDirVarPool: return give_text(value, name_of(jcr->pool));
    case bDirVarStorage: return give_text(value, name_of(store));
    case bDirVarWriteStorage: return give_text(value, name_of(jcr->wstore));
    case bDirVarReadStorage: return give_text(value, name_of(jcr->rstore));
    case bDirVarCatalog: return give_text(value, name_of(jcr->catalog));
    case bDirVarMediaType: return give_text(value, store ? store->mediatype : nullptr);
    case bDirVarJobName: return give_text(value, jcr->Job);
    case bDirVarJobStatus: return give_number(value, jcr->getJobStatus());
    case bDirVarPriority: return give_number(value, jcr->JobPriority);
    case bDirVarVolumeName: return give_text(value, jcr->VolumeName);
    case bDirVarCacheDir: return bRC_Error;
    case bDirVarErrors: return give_number(value, static_cast<int>(jcr->JobErrors));
    case bDirVarFiles: return give_number(value, static_cast<int>(jcr->JobFiles));
    case bDirVarSDFiles: return give_number(value, static_cast<int>(jcr->SDJobFiles));
    case bDirVarSDErrors: return give_number(value, static_cast<int>(jcr->SDErrors));
    case bDirVarFDJobStatus: return give_number(value, jcr->FDJobStatus);
    case bDirVarSDJobStatus: return give_number(value, jcr->SDJobStatus);
    default: return bRC_OK;
    }
}

bRC set_value(bpContext* context, int, void* value) { // none is writable
    return value && job_of(context) ? bRC_OK : bRC_Error;
}

bRC job_message(bpContext* context, const char*, int, int type, int64 mtime, const char* format, ...) {
    char text[MESSAGE_SIZE];
    va_list arguments;
    va_start(arguments, format);
    bvsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    Jmsg(job_of(context), type, mtime, "%s", text);
    return bRC_OK;
}

bRC debug_message(bpContext*, const char* file, int line, int level, const char* format, ...) {
    if (debug_wanted(level)) {
        char text[MESSAGE_SIZE];
        va_list arguments;
        va_start(arguments, format);
        bvsnprintf(text, sizeof(text), format, arguments);
        va_end(arguments);
        d_msg(file, line, level, "%s", text);
    }
    return bRC_OK;
}

bInfo binfo = {48, 1};
DirFuncs bfuncs = {sizeof(DirFuncs), 1, register_events, get_value, set_value, job_message, debug_message};

// --- Loading --------------------------------------------------------------------------------------------------------

bool is_plugin_compatible(Plugin* plugin) {
    return is_plugin_info(plugin, PLUGIN_MAGIC, 1);
}

} // namespace

void load_dir_plugins(const char* plugin_dir) {
    if (plugin_dir) load_plugin_list(&binfo, &bfuncs, plugin_dir, PLUGIN_SUFFIX, is_plugin_compatible);
}

// --- A job's contexts and events ------------------------------------------------------------------------------------

void new_plugins(DirJcr* jcr) {
    if (!bplugin_list || jcr->is_job_canceled()) return;
    jcr->plugin_ctx_list = static_cast<bpContext*>(bcalloc(bplugin_list->size(), sizeof(bpContext)));
    bpContext* context = jcr->plugin_ctx_list;
    for (const auto* plugin : items_of<Plugin>(bplugin_list)) {
        auto* own = new DirContext;
        own->jcr = jcr;
        context->bContext = own;
        own->disabled = functions_of(plugin)->newPlugin(context) != bRC_OK;
        context++;
    }
}

void free_plugins(DirJcr* jcr) {
    if (!bplugin_list || !jcr->plugin_ctx_list) return;
    bpContext* context = jcr->plugin_ctx_list;
    for (const auto* plugin : items_of<Plugin>(bplugin_list)) {
        functions_of(plugin)->freePlugin(context);
        delete own_context(context);
        context++;
    }
    bfree_and_null(jcr->plugin_ctx_list);
}

int generate_plugin_event(DirJcr* jcr, int event, void* value) {
    if (!jcr || !bplugin_list || !jcr->plugin_ctx_list) return bRC_OK;
    if (jcr->is_job_canceled()) return bRC_Cancel;
    bEvent record = {static_cast<uint32_t>(event)};
    bpContext* context = jcr->plugin_ctx_list;
    for (const auto* plugin : items_of<Plugin>(bplugin_list)) {
        if (!own_context(context)->disabled) {
            if (bRC result = functions_of(plugin)->handlePluginEvent(context, &record, value)) return result;
        }
        context++;
    }
    return bRC_OK;
}

// --- Codes ----------------------------------------------------------------------------------------------------------

const char* job_code_callback_director(JCR* record, const char* code) {
    const DirJcr* jcr = record ? dir(record) : nullptr;
    if (!jcr) return nullptr;
    auto yes_no = [](bool yes) { return yes ? "yes" : "no"; };
    switch (*code) {
    case 'C': return yes_no(jcr->cloned);
    case 'D': return name_of(director_of(jcr->config));
    case 'f': return name_of(jcr->fileset);
    case 'h': return jcr->client ? jcr->client->address : nullptr;
    case 'p': return name_of(jcr->pool);
    case 'w': return name_of(jcr->wstore);
    case 'x': return yes_no(jcr->spool_data);
    default: return nullptr;
    }
}
