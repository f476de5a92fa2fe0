// Loads a daemon's plug-ins: shared libraries in one folder whose names end in the daemon's suffix. What they have in
// common is in plugin_records.h; the rest of their interface is each daemon's own (filed/fd_plugins.h).
//
// A library exports, with C linkage:
//   int loadPlugin(void* daemon_info, void* daemon_functions, void** plugin_info, void** plugin_functions)
//       fills in its two records and returns 0 to be accepted
//   int unloadPlugin()
//       the last call before the library is closed, also when it wasn't accepted
//
// Loading and unloading belong to the daemon's start and end; meanwhile every thread may read the list.
#pragma once

#include <cstdio>
#include <string>
#include <string_view>

#include "lib/core/list.h"
#include "lib/core/types.h"

using t_loadPlugin = int (*)(void* daemon_info, void* daemon_functions, void** plugin_info, void** plugin_functions);
using t_unloadPlugin = int (*)();

struct Plugin {
    char* file;       // file name without folder, such as mysql-plugin.so
    int32_t file_len; // length of the plug-in's name in it: what stands before the suffix
    t_unloadPlugin unloadPlugin;
    void* pinfo;  // the plug-in's information record
    void* pfuncs; // the plug-in's entry table
    void* pHandle;
    bool disabled; // for the daemon
};

// The accepted plug-ins in load order. The daemon creates it (alist(10, false)) before load_plugins, and deletes it
// when nothing was loaded.
extern alist* bplugin_list;

Plugin* new_plugin();

// Loads every regular file of the folder whose name ends in `suffix`. `is_compatible` decides on a plug-in that has
// registered itself; null takes all. True when at least one was accepted. A folder that isn't there or can't be read is
// one without plug-ins, and a library that can't be loaded is passed over: a message says so, and the daemon goes on.
bool load_plugins(void* daemon_info, void* daemon_functions, const char* folder, const char* suffix,
                  bool (*is_compatible)(Plugin* plugin));

// A daemon's start: makes the list, loads into it and names what was loaded; the dump then shows the plug-ins' records.
// False, and no list, when there is nothing to load.
bool load_plugin_list(void* daemon_info, void* daemon_functions, const char* folder, const char* suffix,
                      bool (*is_compatible)(Plugin* plugin));

// For `is_compatible`: whether the plug-in's information record is one for this daemon. False after an error message.
bool is_plugin_info(const Plugin* plugin, const char* magic, uint32_t version);

// What the loader said of a plug-in that it couldn't load, by the name that stands before the suffix; empty: nothing.
// Mostly a library of the system is missing.
std::string why_not_loaded(std::string_view name);

void unload_plugins(); // also deletes the list

// Functions that add to the dump of all plug-ins that a crash writes; at most DBG_MAX_HOOK.
inline constexpr int DBG_MAX_HOOK = 10;
using dbg_plugin_hook_t = void(Plugin* plugin, FILE* stream);
void dbg_plugin_add_hook(dbg_plugin_hook_t* hook);
void dbg_print_plugin(FILE* stream); // takes no lock: the process is dying
