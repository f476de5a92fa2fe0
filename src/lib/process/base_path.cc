// Where the system is installed. This file is compiled for each build of the library: the storage daemon links the
// shared one and may be started from anywhere; the director and the file daemon are started in their program folder.
#include <mutex>

#include <cstring>

#include <climits>
#include <unistd.h>

#include "lib/core/system.h"
#include "lib/process/install.h"

static bool cut_last_part(char* path) {
    char* slash = strrchr(path, '/');
    if (slash) *slash = 0;
    return slash != nullptr;
}

#ifdef HAVE_OPENSSL

bool get_base_exepath(char* buffer, int size) {
    char path[PATH_MAX + 1];
    ssize_t length = buffer && size > 0 ? readlink("/proc/self/exe", path, PATH_MAX) : -1;
    if (length < 0) return false;
    path[length] = 0;
    if (!cut_last_part(path) || !cut_last_part(path)) return false;
    bstrncpy(buffer, path, size);
    return true;
}

#else

bool get_base_exepath(char* buffer, int size) {
    if (!buffer || size <= 0) return false;
    // The first call comes while the daemon starts, before it moves to its working directory.
    static std::once_flag once;
    static char base[512];
    static bool known;
    std::call_once(once, [] { known = getcwd(base, sizeof(base)) && cut_last_part(base); });
    if (known) bstrncpy(buffer, base, size);
    return known;
}

#endif
