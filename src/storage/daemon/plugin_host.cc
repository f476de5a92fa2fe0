// Plug-ins that watch jobs and devices. This build loads none and says so; without a plug-in every event is accepted.
#include <dirent.h>

#include <string_view>

#include "lib/messages/report.h"
#include "storage/daemon/sd_plugins.h"

void load_sd_plugins(const char* plugin_dir) {
    DIR* entries = plugin_dir ? opendir(plugin_dir) : nullptr;
    if (!entries) return;
    while (dirent* entry = readdir(entries)) {
        if (!std::string_view(entry->d_name).ends_with("-sd.so")) continue;
        EMSG(M_WARNING, -1, "Plug-ins are not available: %s/%s isn't loaded.\n", plugin_dir, entry->d_name);
    }
    closedir(entries);
}

void new_plugins(SD_JCR*) {}
void free_plugins(SD_JCR*) {}
int generate_plugin_event(SD_JCR*, bsdEventType, void*) {
    return 0;
}
int generate_global_plugin_event(bsdGlobalEventType, void*) {
    return 0;
}
void dump_sd_plugin(Plugin*, FILE*) {}
