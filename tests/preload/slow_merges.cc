// Lets a running virtual machine merge its images slowly while the file is there that SLOW_MERGES names, so that a test can
// meet it in the middle: with as many bytes per second as the file says, or a megabyte.
#include <dlfcn.h>

#include <cstdlib>
#include <fstream>

extern "C" int virDomainBlockCommit(void* domain, const char* disk, const char* base, const char* top,
                                    unsigned long speed, unsigned flags) {
    using Function = int(void*, const char*, const char*, const char*, unsigned long, unsigned);
    constexpr unsigned IN_BYTES = 16; // VIR_DOMAIN_BLOCK_COMMIT_BANDWIDTH_BYTES
    void* libvirt = dlopen("libvirt.so.0", RTLD_LAZY | RTLD_NOLOAD);
    auto* next = reinterpret_cast<Function*>(dlsym(libvirt, "virDomainBlockCommit"));
    const char* mark = getenv("SLOW_MERGES");
    if (std::ifstream file(mark ? mark : ""); file) {
        flags |= IN_BYTES;
        if (!(file >> speed)) speed = 1 << 20;
    }
    return next(domain, disk, base, top, speed, flags);
}
