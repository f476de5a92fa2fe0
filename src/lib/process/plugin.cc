// Finds, loads and unloads a daemon's plug-ins.
#include "lib/process/plugin.h"

#include <dirent.h>
#include <dlfcn.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstring>
#include <functional>
#include <map>

#include "lib/core/memory.h"
#include "lib/core/pool.h"
#include "lib/messages/report.h"
#include "lib/process/plugin_records.h"

alist* bplugin_list = nullptr;

namespace {

constexpr int debug = 50;

std::map<std::string, std::string, std::less<>> loader_errors; // by the plug-in's name

dbg_plugin_hook_t* dbg_plugin_hooks[DBG_MAX_HOOK];
int dbg_plugin_hook_count = 0;

void end_plugin(Plugin* plugin) {
    if (plugin->unloadPlugin) plugin->unloadPlugin();
    if (plugin->pHandle) dlclose(plugin->pHandle);
    bfree(plugin->file);
    bfree(plugin);
}

void close_plugin(Plugin* plugin) {
    DMSG(debug, "Got plugin=%s but not accepted.\n", plugin->file);
    end_plugin(plugin);
}

const char* loader_error() {
    const char* error = dlerror();
    return error ? error : "*None*";
}

void* find_entry(Plugin* plugin, const char* path, const char* entry) {
    void* address = dlsym(plugin->pHandle, entry);
    if (!address) {
        const char* error = loader_error();
        Jmsg(nullptr, M_ERROR, 0, "Lookup of %s in plugin %s failed: ERR=%s\n", entry, path, error);
        DMSG(debug, "Lookup of %s in plugin %s failed: ERR=%s\n", entry, path, error);
    }
    return address;
}

// Loads the library and lets it register itself; false when it can't or won't run here.
bool start_plugin(Plugin* plugin, const char* path, void* daemon_info, void* daemon_functions,
                  bool (*is_compatible)(Plugin*)) {
    plugin->pHandle = dlopen(path, RTLD_NOW);
    if (!plugin->pHandle) {
        const char* error = loader_error();
        loader_errors[std::string(plugin->file, static_cast<size_t>(plugin->file_len))] = error;
        Jmsg(nullptr, M_ERROR, 0, "dlopen plugin %s failed: ERR=%s\n", path, error);
        DMSG(debug, "dlopen plugin %s failed: ERR=%s\n", path, error);
        return false;
    }
    auto loadPlugin = reinterpret_cast<t_loadPlugin>(find_entry(plugin, path, "loadPlugin"));
    if (!loadPlugin) return false;
    plugin->unloadPlugin = reinterpret_cast<t_unloadPlugin>(find_entry(plugin, path, "unloadPlugin"));
    if (!plugin->unloadPlugin) return false;
    if (loadPlugin(daemon_info, daemon_functions, &plugin->pinfo, &plugin->pfuncs) != 0) return false;
    if (!is_compatible) {
        DMSG(debug, "Plugin compatibility pointer not set.\n");
        return true;
    }
    return is_compatible(plugin);
}

bool has_suffix(const char* name, const char* suffix) {
    size_t length = strlen(name);
    size_t suffix_length = strlen(suffix);
    if (length > suffix_length && strcmp(name + length - suffix_length, suffix) == 0) {
        DMSG(debug, "Found plugin: name=%s len=%d\n", name, static_cast<int>(length));
        return true;
    }
    DMSG(debug, "Rejected plugin: want=%s name=%s len=%d\n", suffix, name, static_cast<int>(length));
    return false;
}

bool is_regular_file(const char* path) {
    struct stat status;
    return lstat(path, &status) == 0 && S_ISREG(status.st_mode);
}

} // namespace

Plugin* new_plugin() {
    return static_cast<Plugin*>(bcalloc(1, sizeof(Plugin)));
}

bool load_plugins(void* daemon_info, void* daemon_functions, const char* folder, const char* suffix,
                  bool (*is_compatible)(Plugin*)) {
    DMSG(debug, "load_plugins\n");
    DIR* entries = opendir(folder);
    if (!entries) {
        const int type = errno == ENOENT ? M_INFO : M_WARNING;
        berrno be;
        DMSG(debug, "Failed to open Plugin directory %s: ERR=%s\n", folder, be.bstrerror());
        Jmsg(nullptr, type, 0, "Failed to open Plugin directory %s: ERR=%s\n", folder, be.bstrerror());
        return false;
    }
    bool found = false;
    POOL_MEM path(PM_FNAME);
    const char* separator = *folder && folder[strlen(folder) - 1] == '/' ? "" : "/";
    while (struct dirent* entry = readdir(entries)) {
        const char* name = entry->d_name;
        if (strcmp(name, ".") == 0 || strcmp(name, "..") == 0 || !has_suffix(name, suffix)) continue;
        Mmsg(path, "%s%s%s", folder, separator, name);
        if (!is_regular_file(path.c_str())) continue;
        Plugin* plugin = new_plugin();
        plugin->file = bstrdup(name);
        plugin->file_len = static_cast<int32_t>(strstr(plugin->file, suffix) - plugin->file);
        if (start_plugin(plugin, path.c_str(), daemon_info, daemon_functions, is_compatible)) {
            bplugin_list->append(plugin);
            found = true;
        } else {
            close_plugin(plugin);
        }
    }
    closedir(entries);
    if (!found) {
        Jmsg(nullptr, M_WARNING, 0, "Failed to find any plugins in %s\n", folder);
        DMSG(debug, "Failed to find any plugins in %s\n", folder);
    }
    return found;
}

// --- A daemon's list ------------------------------------------------------------------------------------------------

static const pInfo* info_of(const Plugin* plugin) {
    return static_cast<pInfo*>(plugin->pinfo);
}

static const char* shown(const char* text) {
    return text ? text : "";
}

static void dump_info(const Plugin* plugin, FILE* stream) {
    const pInfo* info = info_of(plugin);
    fprintf(stream, "\tversion=%d\n\tdate=%s\n\tmagic=%s\n\tauthor=%s\n\tlicence=%s\n\tversion=%s\n\tdescription=%s\n",
            static_cast<int>(info->version), shown(info->plugin_date), shown(info->plugin_magic),
            shown(info->plugin_author), shown(info->plugin_license), shown(info->plugin_version),
            shown(info->plugin_description));
}

bool is_plugin_info(const Plugin* plugin, const char* magic, uint32_t version) {
    const pInfo* info = info_of(plugin);
    if (!info || !info->plugin_magic || strcmp(info->plugin_magic, magic) != 0) {
        Jmsg(nullptr, M_ERROR, 0, "Plugin magic wrong. Plugin=%s wanted=%s got=%s\n", plugin->file, magic,
             info ? shown(info->plugin_magic) : "");
        return false;
    }
    if (debug_wanted(debug)) dump_info(plugin, stdout);
    if (info->version != version) {
        Jmsg(nullptr, M_ERROR, 0, "Plugin version incorrect. Plugin=%s wanted=%d got=%d\n", plugin->file, version,
             info->version);
        return false;
    }
    if (info->size != sizeof(pInfo)) {
        Jmsg(nullptr, M_ERROR, 0, "Plugin size incorrect. Plugin=%s wanted=%d got=%d\n", plugin->file,
             static_cast<int>(sizeof(pInfo)), info->size);
        return false;
    }
    return true;
}

bool load_plugin_list(void* daemon_info, void* daemon_functions, const char* folder, const char* suffix,
                      bool (*is_compatible)(Plugin*)) {
    bplugin_list = new alist(10, false);
    if (!load_plugins(daemon_info, daemon_functions, folder, suffix, is_compatible)) {
        delete bplugin_list;
        bplugin_list = nullptr;
        DMSG(debug, "No plugins loaded\n");
        return false;
    }
    for (const auto* plugin : items_of<Plugin>(bplugin_list)) {
        Jmsg(nullptr, M_INFO, 0, "Loaded plugin: %s\n", plugin->file);
    }
    static const bool shown_in_dumps =
        (dbg_plugin_add_hook([](Plugin* plugin, FILE* stream) { dump_info(plugin, stream); }), true);
    (void)shown_in_dumps;
    return true;
}

std::string why_not_loaded(std::string_view name) {
    auto error = loader_errors.find(name);
    return error == loader_errors.end() ? "" : error->second;
}

void unload_plugins() {
    if (!bplugin_list) return;
    for (auto* plugin : items_of<Plugin>(bplugin_list)) {
        end_plugin(plugin);
    }
    delete bplugin_list;
    bplugin_list = nullptr;
}

void dbg_plugin_add_hook(dbg_plugin_hook_t* hook) {
    ASSERT(dbg_plugin_hook_count < DBG_MAX_HOOK);
    dbg_plugin_hooks[dbg_plugin_hook_count++] = hook;
}

void dbg_print_plugin(FILE* stream) {
    fprintf(stream, "Attempt to dump plugins. Hook count=%d\n", dbg_plugin_hook_count);
    for (auto* plugin : items_of<Plugin>(bplugin_list)) {
        fprintf(stream, "Plugin %p name=\"%s\" disabled=%d\n", static_cast<void*>(plugin), plugin->file,
                plugin->disabled);
        for (int i = 0; i < dbg_plugin_hook_count; i++) {
            dbg_plugin_hooks[i](plugin, stream);
        }
    }
}
