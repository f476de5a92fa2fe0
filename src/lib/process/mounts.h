// Finds the mounted file system that a device number belongs to. Process-wide; any thread may call.
#pragma once

#include <cstdint>
#include <string>

struct mntent_cache_entry_t {
    uint32_t dev;        // low 32 bits of st_dev
    std::string special; // device or source
    std::string mountpoint;
    std::string fstype;
    std::string mntopts;
};

// The entry of the device, or null. It stays valid until the same thread calls again.
const mntent_cache_entry_t* find_mntent_mapping(uint32_t dev);

// Drops what is cached; the next look-up reads the mount table again.
void flush_mntent_cache();
