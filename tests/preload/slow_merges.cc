// Lets a running virtual machine merge its images slowly while the file is there that SLOW_MERGES names, so that a test can
// meet it in the middle.
#include <dlfcn.h>
#include <unistd.h>

#include <cstdlib>

extern "C" int virDomainBlockCommit(void* domain, const char* disk, const char* base, const char* top,
                                    unsigned long megabytes, unsigned flags) {
    using Function = int(void*, const char*, const char*, const char*, unsigned long, unsigned);
    void* libvirt = dlopen("libvirt.so.0", RTLD_LAZY | RTLD_NOLOAD);
    auto* next = reinterpret_cast<Function*>(dlsym(libvirt, "virDomainBlockCommit"));
    const char* mark = getenv("SLOW_MERGES");
    return next(domain, disk, base, top, mark && access(mark, F_OK) == 0 ? 1 : megabytes, flags);
}
