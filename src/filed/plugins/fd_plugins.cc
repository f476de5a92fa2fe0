// Loads the plug-ins at the daemon's start, gives each a context in every job, and passes the job's events on.
#include <cstring>

#include "filed/plugins/plugin_host.h"
#include "lib/core/list.h"
#include "lib/core/memory.h"
#include "lib/messages/report.h"

// Keeps two parallel sequences in step: the loaded plug-ins in bplugin_list and, for each job, an
// array of contexts in which the n-th belongs to the n-th plug-in. Loading fills the list once,
// new_plugins builds a job's array, and free_plugins takes it away again. In between, events and
// file checks walk list and array together, passing over disabled contexts. A command selects its
// plug-in by the part before the colon, and the choice stays in the job until deselect_plugin
// clears it.
static constexpr int debug = 150;

// --- Loading --------------------------------------------------------------------------------------------------------

static bInfo binfo = {sizeof(bInfo), FD_PLUGIN_INTERFACE_VERSION};

// The size must match exactly before an entry is read, so a table with another layout is turned
// down. checkFile isn't demanded here; plugin_check_file tests for it before each call.
static bool has_all_functions(const Plugin* plugin) {
    const pFuncs* functions = functions_of(plugin);
    if (functions && functions->size == sizeof(pFuncs) && functions->newPlugin && functions->freePlugin &&
        functions->handlePluginEvent && functions->startBackupFile && functions->endBackupFile &&
        functions->startRestoreFile && functions->endRestoreFile && functions->pluginIO && functions->createFile &&
        functions->setFileAttributes && functions->browse) {
        return true;
    }
    Jmsg(nullptr, M_ERROR, 0, "Plugin functions missing. Plugin=%s\n", plugin->file);
    return false;
}

static bool is_plugin_compatible(Plugin* plugin) {
    return is_plugin_info(plugin, FD_PLUGIN_MAGIC, FD_PLUGIN_INTERFACE_VERSION) && has_all_functions(plugin);
}

void load_fd_plugins(const char* plugin_dir) {
    if (!plugin_dir) {
        DMSG(debug, "plugin dir is NULL\n");
        return;
    }
    if (load_plugin_list(&binfo, &bfuncs, plugin_dir, "-plugin.so", is_plugin_compatible)) install_plugin_hooks();
}

// --- Which plug-in --------------------------------------------------------------------------------------------------

bool get_plugin_name(FD_JCR* jcr, const char* command, int* length) {
    if (!command || !*command) return false;
    // The colon is looked for first, so blanks behind it do no harm: "abc:x y" gives 3, and so
    // does a bare "abc". ":x" gives false without a message, while "abc x" is reported as
    // malformed.
    if (const char* colon = strchr(command, ':')) {
        *length = static_cast<int>(colon - command);
        return *length > 0;
    }
    if (strchr(command, ' ')) {
        Jmsg(jcr, M_ERROR, 0, "Malformed plugin command: %s\n", command);
        return false;
    }
    *length = static_cast<int>(strlen(command));
    return true;
}

// A null name, "job" and "*all*" fit every plug-in, and length isn't looked at for them. These
// words must be the whole string: "job:x" is compared as an ordinary name of length 3. Equal
// lengths are required so that a mere prefix of a plug-in's name doesn't match.
bool for_this_plugin(const Plugin* plugin, const char* name, int length) {
    if (!name || strcmp(name, "job") == 0 || strcmp(name, "*all*") == 0) return true;
    return plugin->file_len == length && strncmp(plugin->file, name, static_cast<size_t>(length)) == 0;
}

bool select_plugin(FD_JCR* jcr, const char* command) {
    // Cleared first, so that after a false return no earlier choice is left in the job.
    deselect_plugin(jcr);
    int length;
    if (!bplugin_list || !jcr->plugin_ctx_list || !get_plugin_name(jcr, command, &length)) return false;
    bpContext* context = jcr->plugin_ctx_list;
    for (auto* plugin : items_of<Plugin>(bplugin_list)) {
        DMSG(debug, "plugin=%s plen=%d cmd=%s len=%d\n", plugin->file, plugin->file_len, command, length);
        if (for_this_plugin(plugin, command, length)) {
            jcr->plugin = plugin;
            jcr->plugin_ctx = context;
            return true;
        }
        context++;
    }
    return false;
}

void deselect_plugin(FD_JCR* jcr) {
    jcr->plugin = nullptr;
    jcr->plugin_ctx = nullptr;
}

// --- The contexts of a job ------------------------------------------------------------------------------------------
// They belong to the job's thread. Only a cancel command comes to them from outside: it is a visitor for whom the job
// waits before it frees them.

static pthread_mutex_t visits_mutex =
    PTHREAD_MUTEX_INITIALIZER; // guards plugin_ctx_list and plugin_visitors of all jobs
// Shared by all jobs, hence the broadcast: each waiting job wakes and looks at its own count of
// visitors again.
static pthread_cond_t visitor_left = PTHREAD_COND_INITIALIZER;

void new_plugins(FD_JCR* jcr) {
    if (!bplugin_list) DMSG(debug, "plugin list is NULL\n");
    if (!bplugin_list || jcr->plugin_ctx_list || jcr->is_job_canceled()) return;
    auto* contexts = static_cast<bpContext*>(bcalloc(bplugin_list->size(), sizeof(bpContext)));
    bpContext* context = contexts;
    for (const auto* plugin : items_of<Plugin>(bplugin_list)) {
        auto* own = static_cast<dozuze_ctx*>(bcalloc(1, sizeof(dozuze_ctx)));
        own->jcr = jcr;
        context->bContext = own;
        if (call_entry(functions_of(plugin)->newPlugin, context) != bRC_OK) {
            // A plug-in that refuses the job keeps its place in the array, as the walks find a
            // context by position alone.
            own->disabled = true;
            DMSG(debug, "Plugin %s will be disabled\n", plugin->file);
        }
        context++;
    }
    // The array is published only when it is complete, so a cancel command finds either no
    // contexts or finished ones.
    MutexGuard guard(visits_mutex);
    jcr->plugin_ctx_list = contexts;
}

void free_plugins(FD_JCR* jcr) {
    if (!jcr->plugin_ctx_list) return;
    deselect_plugin(jcr);
    // Taking the pointer away under the mutex keeps new visitors out; the wait then lets those
    // already counted leave. Only after that may the contexts be freed, and the mutex is released
    // first so that the plug-ins' own clean-up doesn't hold up other jobs.
    MutexGuard guard(visits_mutex);
    bpContext* contexts = jcr->plugin_ctx_list;
    jcr->plugin_ctx_list = nullptr;
    while (jcr->plugin_visitors > 0) pthread_cond_wait(&visitor_left, &visits_mutex);
    guard.unlock();

    bpContext* context = contexts;
    for (const auto* plugin : items_of<Plugin>(bplugin_list)) {
        call_entry(functions_of(plugin)->freePlugin, context);
        bfree(context->bContext);
        context++;
    }
    bfree(contexts);
}

// --- Events ---------------------------------------------------------------------------------------------------------

static void deliver(bpContext* context, bEventType event, void* value, const char* name, int length) {
    bEvent record = {event};
    for (const auto* plugin : items_of<Plugin>(bplugin_list)) {
        if (!for_this_plugin(plugin, name, length)) {
            DMSG(debug, "Not for this plugin name=%s NULL=%d\n", name, int{!name});
        } else if (is_plugin_disabled(context)) {
            DMSG(debug, "Plugin %s disabled\n", plugin->file);
        } else {
            // The result is dropped, so one plug-in's failure doesn't keep the event from the
            // next.
            call_entry(functions_of(plugin)->handlePluginEvent, context, &record, value);
        }
        context++;
    }
}

static void deliver_from_outside(FD_JCR* jcr, bEventType event) {
    MutexGuard guard(visits_mutex);
    bpContext* contexts = jcr->plugin_ctx_list;
    if (!contexts) return;
    // Being counted keeps the contexts alive after the unlock, since free_plugins waits for the
    // count to reach 0. The plug-ins can thus take their time without blocking the mutex.
    jcr->plugin_visitors++;
    guard.unlock();
    deliver(contexts, event, nullptr, nullptr, 0);
    MutexGuard leaving(visits_mutex);
    jcr->plugin_visitors--;
    pthread_cond_broadcast(&visitor_left);
}

// An event whose value names the plug-in that it is for.
static const char* command_of(bEventType event, void* value) {
    // Null means that the event is for all plug-ins. An empty string means none, because
    // get_plugin_name refuses it; a restore object without a name therefore goes to all, a missing
    // command to nobody.
    switch (event) {
    case bEventPluginCommand:
    case bEventOptionPlugin: return value ? static_cast<const char*>(value) : "";
    case bEventRestoreObject: {
        const char* name = value ? static_cast<restore_object_pkt*>(value)->plugin_name : nullptr;
        return name && *name ? name : nullptr;
    }
    default: return nullptr;
    }
}

static bool reaches_failed_jobs(bEventType event) {
    return event == bEventEndBackupJob || event == bEventEndRestoreJob || event == bEventEndVerifyJob;
}

void generate_plugin_event(FD_JCR* jcr, bEventType event, void* value) {
    if (!jcr || !bplugin_list) return;
    // A canceled job's plug-ins still hear of its end. The cancel event itself passes only while
    // the job doesn't yet count as canceled.
    if (jcr->is_job_canceled() && !reaches_failed_jobs(event)) return;
    if (event == bEventCancelCommand) return deliver_from_outside(jcr, event);
    if (!jcr->plugin_ctx_list) return;

    const char* name = command_of(event, value);
    int length = 0;
    if (name && !get_plugin_name(jcr, name, &length)) return;
    DMSG(debug, "plugin event=%u\n", static_cast<uint32_t>(event));
    if (event == bEventStartRestoreJob) {
        for (int i = 0; i < bplugin_list->size(); i++)
            own_context(&jcr->plugin_ctx_list[i])->restoreFileStarted = false;
    }
    if (event == bEventEndRestoreJob) end_restored_item(jcr);
    deliver(jcr->plugin_ctx_list, event, value, name, length);
    // Set after delivery, so a fatal message that a plug-in sends while handling the start still
    // ends the job; from here on dozuzeJobMsg turns it into an error and marks the plug-in as
    // having given up.
    if (event == bEventStartBackupJob) jcr->saves_data = true;
}

// --- Accurate mode --------------------------------------------------------------------------------------------------

bool plugin_check_file(FD_JCR* jcr, char* fname) {
    if (!bplugin_list || !jcr->plugin_ctx_list || jcr->is_job_canceled()) return false;
    bRC answer = bRC_OK;
    bpContext* context = jcr->plugin_ctx_list;
    for (auto* plugin : items_of<Plugin>(bplugin_list)) {
        if (!is_plugin_disabled(context) && functions_of(plugin)->checkFile) {
            jcr->plugin = plugin;
            jcr->plugin_ctx = context;
            answer = call_entry(functions_of(plugin)->checkFile, context, fname);
            // The first plug-in that has seen the file settles it. Any other answer is overwritten
            // by the next plug-in's and counts as not seen.
            if (answer == bRC_Seen) break;
        }
        context++;
    }
    // This also drops a selection made before the call.
    deselect_plugin(jcr);
    return answer == bRC_Seen;
}
