// Plug-ins of the storage daemon, which watch jobs and devices: shared objects named "*-sd.so". First what they and the
// daemon exchange, then the daemon's side. Without a loaded plug-in every event is accepted.
//
// A plug-in exports loadPlugin and unloadPlugin (lib/process/plugin.h). Its events come from the threads of many jobs at
// once, each with the job's own context, and partly while the daemon holds locks of a device: it must answer soon.
#pragma once

#include <cstddef>
#include <cstdint>

#include "lib/core/types.h"
#include "lib/process/plugin_records.h"

class DCR;
struct SD_JCR;

// --- The interface --------------------------------------------------------------------------------------------------

inline constexpr uint32_t SD_PLUGIN_INTERFACE_VERSION = 12;
#define SD_PLUGIN_MAGIC "*DozuzeSDPluginData*"

// Events of a job. An answer other than bRC_OK is a refusal, and no other plug-in is asked then.
enum bsdEventType : uint32_t {
    bsdEventJobStart = 1, // value: the text "JobStart"
    bsdEventJobEnd = 2,
    bsdEventDeviceInit = 3,    // value of this and the next: the DCR
    bsdEventDeviceOpen = 4,    // refused: the device isn't taken
    bsdEventDeviceReserve = 5, // refused: the device isn't reserved
    bsdEventDeviceClose = 6,
};
enum bsdGlobalEventType : uint32_t { bsdGlobalEventDeviceInit = 1 }; // value: the Device resource

enum bsdrVariable : int32_t {
    bVarJobId = 4,    // int
    bVarJobName = 11, // const char*, the daemon's
};
enum bsdwVariable : int32_t {};       // nothing can be set
enum bsdrGlobalVariable : int32_t {}; // nothing is told

inline constexpr size_t SD_PLUGIN_TEXT_SIZE = 2000; // of messages, and of the text that EditDeviceCodes fills

extern "C" {

// What the daemon offers.
struct bsdFuncs {
    uint32_t size;
    uint32_t version;
    bRC (*registerDozuzeEvents)(bpContext* ctx, ...); // uint32_t event codes, ended by 0
    bRC (*getDozuzeValue)(bpContext* ctx, bsdrVariable var, void* value);
    bRC (*setDozuzeValue)(bpContext* ctx, bsdwVariable var, void* value);
    bRC (*JobMessage)(bpContext* ctx, const char* file, int line, int type, int64_t mtime, const char* fmt, ...);
    bRC (*DebugMessage)(bpContext* ctx, const char* file, int line, int level, const char* fmt, ...);
    // Expands the %-codes of `input` for the device into `output`, which has SD_PLUGIN_TEXT_SIZE bytes, and returns it.
    char* (*EditDeviceCodes)(DCR* dcr, char* output, const char* input, const char* command);
    bRC (*getDozuzeGlobal)(bsdrGlobalVariable var, void* value);
};

// What a plug-in does. handleGlobalEvent may be missing; the daemon never calls the two for values.
struct psdFuncs {
    uint32_t size;
    uint32_t version;
    bRC (*newPlugin)(bpContext* ctx);
    bRC (*freePlugin)(bpContext* ctx);
    bRC (*getPluginValue)(bpContext* ctx, int32_t var, void* value);
    bRC (*setPluginValue)(bpContext* ctx, int32_t var, void* value);
    bRC (*handlePluginEvent)(bpContext* ctx, bEvent* event, void* value);
    bRC (*handleGlobalEvent)(bEvent* event, void* value);
};
}

// --- The daemon's side ----------------------------------------------------------------------------------------------

void load_sd_plugins(const char* plugin_dir); // once, before the first job; null: none
void new_plugins(SD_JCR* jcr);                // gives the job a context for each plug-in, unless it has them
void free_plugins(SD_JCR* jcr);               // once they are freed this does nothing

// The first answer other than bRC_OK, else bRC_OK. Of a cancelled job the plug-ins hear only that it ends or gives back a
// device; all else is answered with bRC_Cancel. `jcr` may be null.
int generate_plugin_event(SD_JCR* jcr, bsdEventType event, void* value = nullptr);
int generate_global_plugin_event(bsdGlobalEventType event, void* value = nullptr);
