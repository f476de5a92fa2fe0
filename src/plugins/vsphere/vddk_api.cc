// Loads the outside library for virtual disks.
#include "plugins/vsphere/vddk_api.h"

#include <dlfcn.h>
#include <unistd.h>

#include <string>

#include "plugins/common/daemon.h"

// Finds the disk library, opens it and fills one table of pointers to its functions, which callers
// share. The pointers lead into the library only between a load_vddk() that succeeds and the next
// unload_vddk(). A load that fails halfway closes the library again, so a later call starts
// afresh.
static VddkApi api;
static void* library;

const VddkApi* load_vddk(const char* library_folder) {
    if (library) return &api;
    const std::string folder = library_folder;
    std::string reason; // of the place where there is one
    for (const std::string& path : {folder + "/lib64/libvixDiskLib.so", folder + "/libvixDiskLib.so",
                                    std::string("libvixDiskLib.so.5"), std::string("libvixDiskLib.so")}) {
        if ((library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL))) break;
        const char* error = dlerror();
        // The first failure gives the reason; a later one replaces it only if its file is there,
        // since a library that exists but can't be loaded tells more than a missing path.
        if (reason.empty() || access(path.c_str(), F_OK) == 0) reason = error;
    }
    if (!library) {
        PLUGIN_LOG(PL_WARNING, "libvixDiskLib can't be loaded: %s", reason.c_str());
        return nullptr;
    }
    const std::pair<const char*, void*> FUNCTIONS[] = {
        {"InitEx", &api.InitEx},
        {"Exit", &api.Exit},
        {"PrepareForAccess", &api.PrepareForAccess},
        {"ConnectEx", &api.ConnectEx},
        {"Connect", &api.Connect},
        {"Open", &api.Open},
        {"GetTransportMode", &api.GetTransportMode},
        {"GetInfo", &api.GetInfo},
        {"FreeInfo", &api.FreeInfo},
        {"Read", &api.Read},
        {"Write", &api.Write},
        {"Close", &api.Close},
        {"Disconnect", &api.Disconnect},
        {"EndAccess", &api.EndAccess},
        {"Cleanup", &api.Cleanup},
        {"GetErrorText", &api.GetErrorText},
        {"FreeErrorText", &api.FreeErrorText},
    };
    for (const auto& [name, place] : FUNCTIONS) {
        void* function = dlsym(library, (std::string("VixDiskLib_") + name).c_str());
        if (!function) {
            PLUGIN_LOG(PL_WARNING, "libvixDiskLib has no %s.", name);
            unload_vddk();
            return nullptr;
        }
        *static_cast<void**>(place) = function;
    }
    // Not in the list above, as a library without it still serves: the pointer is then null, and
    // callers have to test it.
    api.Flush = reinterpret_cast<decltype(api.Flush)>(dlsym(library, "VixDiskLib_Flush"));
    return &api;
}

void unload_vddk() {
    if (library) dlclose(library);
    library = nullptr;
}
