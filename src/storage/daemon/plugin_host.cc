// Loads the plug-ins that watch jobs and devices, gives each a context in every job, and passes the events on.
#include <cstdarg>
#include <cstdio>

#include "lib/core/list.h"
#include "lib/core/memory.h"
#include "lib/core/pool.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/process/plugin.h"
#include "storage/daemon/sd_plugins.h"
#include "storage/device/autochanger.h"
#include "storage/storage.h"

static constexpr int debug = 250;

namespace {

// The daemon's side of a context.
struct JobContext {
    SD_JCR* jcr;
    bool disabled; // the plug-in couldn't start for this job
};

} // namespace

static psdFuncs* functions_of(const Plugin* plugin) {
    return static_cast<psdFuncs*>(plugin->pfuncs);
}

static JobContext* own_context(const bpContext* context) {
    return context ? static_cast<JobContext*>(context->bContext) : nullptr;
}

static SD_JCR* job_of(const bpContext* context) {
    const JobContext* own = own_context(context);
    return own ? own->jcr : nullptr;
}

// --- What a plug-in may ask for -------------------------------------------------------------------------------------

static bRC dozuzeRegisterEvents(bpContext* context, ...) {
    va_list events;
    va_start(events, context);
    while (uint32_t event = va_arg(events, uint32_t)) DMSG(debug, "sd-Plugin wants event=%u\n", event);
    va_end(events);
    return bRC_OK; // each gets every event
}

static bRC dozuzeGetValue(bpContext* context, bsdrVariable variable, void* value) {
    SD_JCR* jcr = job_of(context);
    if (!jcr || !value) return bRC_Error;
    if (variable == bVarJobId) *static_cast<int*>(value) = static_cast<int>(jcr->JobId.get());
    if (variable == bVarJobName) *static_cast<const char**>(value) = jcr->Job;
    return bRC_OK;
}

static bRC dozuzeSetValue(bpContext* context, bsdwVariable, void* value) {
    return job_of(context) && value ? bRC_OK : bRC_Error;
}

// Only queued: an event may come while locks of a device are held.
static bRC dozuzeJobMsg(bpContext* context, const char*, int, int type, int64_t mtime, const char* format, ...) {
    char text[SD_PLUGIN_TEXT_SIZE];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    if (type == M_ABORT || type == M_ERROR_TERM) type = M_FATAL; // these would end the daemon
    SD_JCR* jcr = job_of(context);
    Qmsg(jcr, type, mtime, "%s", static_cast<const char*>(text));
    if (jcr && type == M_FATAL) jcr->setJobStatus(JS_FATAL_ERROR);
    return bRC_OK;
}

static bRC dozuzeDebugMsg(bpContext*, const char* file, int line, int level, const char* format, ...) {
    if (!debug_wanted(level)) return bRC_OK;
    char text[SD_PLUGIN_TEXT_SIZE];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    d_msg(file, line, level, "%s", static_cast<const char*>(text));
    return bRC_OK;
}

static char* dozuzeEditDeviceCodes(DCR* dcr, char* output, const char* input, const char* command) {
    POOL_MEM text(PM_FNAME);
    bstrncpy(output, edit_device_codes(dcr, *text.addr(), input, command), SD_PLUGIN_TEXT_SIZE);
    return output;
}

static bRC dozuzeGetGlobal(bsdrGlobalVariable, void* value) {
    return value ? bRC_OK : bRC_Error;
}

static bsdFuncs bfuncs = {
    sizeof(bsdFuncs), SD_PLUGIN_INTERFACE_VERSION, dozuzeRegisterEvents, dozuzeGetValue, dozuzeSetValue, dozuzeJobMsg,
    dozuzeDebugMsg,   dozuzeEditDeviceCodes,       dozuzeGetGlobal,
};

// --- Loading --------------------------------------------------------------------------------------------------------

static bInfo binfo = {sizeof(bsdFuncs), SD_PLUGIN_INTERFACE_VERSION};

static bool is_plugin_compatible(Plugin* plugin) {
    if (!is_plugin_info(plugin, SD_PLUGIN_MAGIC, SD_PLUGIN_INTERFACE_VERSION)) return false;
    const psdFuncs* functions = functions_of(plugin);
    if (functions && functions->newPlugin && functions->freePlugin && functions->handlePluginEvent) return true;
    Jmsg(nullptr, M_ERROR, 0, "Plugin functions missing. Plugin=%s\n", plugin->file);
    return false;
}

void load_sd_plugins(const char* plugin_dir) {
    if (plugin_dir) {
        load_plugin_list(&binfo, &bfuncs, plugin_dir, "-sd.so", is_plugin_compatible);
    } else {
        DMSG(debug, "No sd plugin dir!\n");
    }
}

// --- The contexts of a job ------------------------------------------------------------------------------------------

void new_plugins(SD_JCR* jcr) {
    if (!bplugin_list || jcr->plugin_ctx_list || jcr->is_job_canceled()) return;
    jcr->plugin_ctx_list = static_cast<bpContext*>(bcalloc(bplugin_list->size(), sizeof(bpContext)));
    bpContext* context = jcr->plugin_ctx_list;
    for (const auto* plugin : items_of<Plugin>(bplugin_list)) {
        auto* own = static_cast<JobContext*>(bcalloc(1, sizeof(JobContext)));
        own->jcr = jcr;
        context->bContext = own;
        own->disabled = functions_of(plugin)->newPlugin(context) != bRC_OK;
        context++;
    }
}

void free_plugins(SD_JCR* jcr) {
    if (!jcr->plugin_ctx_list) return;
    bpContext* context = jcr->plugin_ctx_list;
    for (const auto* plugin : items_of<Plugin>(bplugin_list)) {
        functions_of(plugin)->freePlugin(context);
        bfree(context->bContext);
        context++;
    }
    bfree_and_null(jcr->plugin_ctx_list);
}

// --- Events ---------------------------------------------------------------------------------------------------------

int generate_plugin_event(SD_JCR* jcr, bsdEventType event, void* value) {
    if (!jcr || !jcr->plugin_ctx_list) return bRC_OK;
    if (jcr->is_job_canceled() && event != bsdEventJobEnd && event != bsdEventDeviceClose) return bRC_Cancel;
    bEvent record = {event};
    bpContext* context = jcr->plugin_ctx_list;
    for (const auto* plugin : items_of<Plugin>(bplugin_list)) {
        const bRC answer =
            own_context(context)->disabled ? bRC_OK : functions_of(plugin)->handlePluginEvent(context, &record, value);
        if (answer != bRC_OK) return answer;
        context++;
    }
    return bRC_OK;
}

int generate_global_plugin_event(bsdGlobalEventType event, void* value) {
    bEvent record = {event};
    for (const auto* plugin : items_of<Plugin>(bplugin_list)) {
        if (!functions_of(plugin)->handleGlobalEvent) continue;
        if (bRC answer = functions_of(plugin)->handleGlobalEvent(&record, value)) return answer;
    }
    return bRC_OK;
}
