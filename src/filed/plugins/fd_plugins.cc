// Stands in for the plug-in host: none is loaded, and whatever needs one fails in its own words.
#include <dirent.h>

#include <cstring>

#include "filed/filed.h"
#include "findlib/create_file.h"
#include "lib/messages/report.h"
#include "lib/process/plugin.h"
#include "lib/text/scan.h"

void load_fd_plugins(const char* plugin_dir) {
    DIR* folder = plugin_dir ? opendir(plugin_dir) : nullptr;
    if (!folder) return;
    static constexpr char suffix[] = "-plugin.so";
    constexpr size_t suffix_length = sizeof(suffix) - 1;
    while (const dirent* entry = readdir(folder)) {
        size_t length = strlen(entry->d_name);
        if (length > suffix_length && strcmp(entry->d_name + length - suffix_length, suffix) == 0) {
            Jmsg(nullptr, M_WARNING, 0, "Plug-ins are not available: those in %s are not loaded.\n", plugin_dir);
            break;
        }
    }
    closedir(folder);
}

void new_plugins(FD_JCR*) {}
void free_plugins(FD_JCR*) {}
void generate_plugin_event(FD_JCR*, bEventType, void*) {}
bool plugin_check_file(FD_JCR*, char*) {
    return false;
}

// --- Backup ---------------------------------------------------------------------------------------------------------

int plugin_save(JCR* jcr, FF_PKT* ff, bool) {
    Jmsg(jcr, M_FATAL, 0, "Command plugin \"%s\" requested, but is not loaded.\n", ff->top_fname);
    return 1;
}

int plugin_estimate(JCR* jcr, FF_PKT* ff, bool top_level) {
    return plugin_save(jcr, ff, top_level);
}

bRC plugin_option_handle_file(FD_JCR* jcr, FF_PKT* ff, save_pkt*) {
    Jmsg(jcr, M_FATAL, 0, "Options plugin \"%s\" not found.\n", ff->plugin);
    return bRC_Error;
}

bool send_plugin_name(FD_JCR* jcr, BSOCK*, bool) {
    Jmsg(jcr, M_FATAL, 0, "Plugin save packet not found.\n");
    return false;
}

// --- Restore --------------------------------------------------------------------------------------------------------

// Serves the files of a plug-in that isn't there, by refusing each. Written into the file system they would be taken
// for files of the host.
static Plugin missing_plugin;

bool plugin_name_stream(FD_JCR* jcr, char* name) {
    char* rest = name; // file index, 1 for the start of an item, whether it is portable, the plug-in command
    skip_nonspaces(&rest);
    skip_spaces(&rest);
    const bool is_start = *rest == '1';
    jcr->plugin = is_start ? &missing_plugin : nullptr;
    if (!is_start) return false;
    for (int words = 0; words < 2; words++) {
        skip_nonspaces(&rest);
        skip_spaces(&rest);
    }
    if (jcr->unsupported_warned & UNSUPPORTED_PLUGIN) {
        ++jcr->JobErrors;
    } else {
        jcr->unsupported_warned |= UNSUPPORTED_PLUGIN;
        Jmsg(jcr, M_ERROR, 0, "Plugin=%s not found. The files that it saved are not restored.\n", rest);
    }
    return true;
}

int plugin_create_file(FD_JCR*, ATTR*, BFILE*, int) {
    return CF_ERROR;
}

bool plugin_set_attributes(FD_JCR*, ATTR*, BFILE*) {
    return false;
}
