// The daemon's side of its plug-ins, which watch jobs and devices. Without a loaded plug-in every event is accepted.
#pragma once

#include <cstdio>

#include "lib/core/types.h"

struct SD_JCR;

enum bsdEventType : uint32_t {
    bsdEventJobStart = 1, // value: the text "JobStart"
    bsdEventJobEnd = 2,
    bsdEventDeviceInit = 3,    // value of this and the next: the DCR
    bsdEventDeviceOpen = 4,    // refused: the device isn't taken
    bsdEventDeviceReserve = 5, // refused: the device isn't reserved
    bsdEventDeviceClose = 6,
};
enum bsdGlobalEventType : uint32_t { bsdGlobalEventDeviceInit = 1 }; // value: the Device resource

void load_sd_plugins(const char* plugin_dir);
void new_plugins(SD_JCR* jcr);
void free_plugins(SD_JCR* jcr);
// 0 when all accept. `jcr` may be null.
int generate_plugin_event(SD_JCR* jcr, bsdEventType event, void* value = nullptr);
int generate_global_plugin_event(bsdGlobalEventType event, void* value = nullptr);
void dump_sd_plugin(Plugin* plugin, FILE* stream);
