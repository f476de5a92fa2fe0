// A plug-in of the storage daemon for the tests: notes each event as "<number> <JobId> <device>" in the file that
// WATCHER_LOG names, and refuses the one whose number WATCHER_REFUSES says. With WATCHER_ILL it doesn't start for a job.
#include <cstdio>
#include <cstdlib>

#include "storage/daemon/sd_plugins.h"

static bsdFuncs* daemon_functions;

static void note(uint32_t event, int JobId, const char* device) {
    if (FILE* file = fopen(getenv("WATCHER_LOG"), "a")) {
        fprintf(file, "%u %d %s\n", event, JobId, device);
        fclose(file);
    }
}

static bRC new_plugin(bpContext*) {
    return getenv("WATCHER_ILL") ? bRC_Error : bRC_OK;
}

static bRC free_plugin(bpContext*) {
    return bRC_OK;
}

static bRC handle_event(bpContext* context, bEvent* event, void* value) {
    int JobId = -1;
    daemon_functions->getDozuzeValue(context, bVarJobId, &JobId);
    char device[SD_PLUGIN_TEXT_SIZE] = "-";
    if (event->eventType >= bsdEventDeviceInit && value) {
        daemon_functions->EditDeviceCodes(static_cast<DCR*>(value), device, "%a", "");
    }
    note(event->eventType, JobId, device);
    const char* refused = getenv("WATCHER_REFUSES");
    return refused && static_cast<uint32_t>(atoi(refused)) == event->eventType ? bRC_Error : bRC_OK;
}

static bRC handle_global_event(bEvent* event, void* device) {
    note(event->eventType, 0, device ? "global" : "-");
    return bRC_OK;
}

static pInfo information = {sizeof(pInfo), SD_PLUGIN_INTERFACE_VERSION, SD_PLUGIN_MAGIC, "", "", "", "", ""};
static psdFuncs functions = {sizeof(psdFuncs), SD_PLUGIN_INTERFACE_VERSION, new_plugin, free_plugin, nullptr, nullptr,
                             handle_event,     handle_global_event};

extern "C" bRC loadPlugin(bInfo*, bsdFuncs* offered, pInfo** info, psdFuncs** offers) {
    daemon_functions = offered;
    *info = &information;
    *offers = &functions;
    return bRC_OK;
}

extern "C" bRC unloadPlugin() {
    return bRC_OK;
}
