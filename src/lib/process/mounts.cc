// The mount table by device number. It is read again when it grows old, and on a miss when it has changed since.
#include "lib/process/mounts.h"

#include <mntent.h>
#include <poll.h>
#include <sys/stat.h>

#include <atomic>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <memory>
#include <unordered_map>

#include "lib/messages/report.h"

namespace {

using Entry = std::shared_ptr<const mntent_cache_entry_t>;

constexpr time_t MAX_AGE = 1800; // seconds
constexpr const char* skipped_fs_types[] = {"rootfs"};

pthread_mutex_t mntent_cache_lock = PTHREAD_MUTEX_INITIALIZER; // guards the table, its file and last_rescan's changes
std::unordered_map<uint32_t, Entry>* table = nullptr;
FILE* mount_file = nullptr; // stays open: the kernel tells through it when the table has changed
std::atomic<time_t> last_rescan{0};

thread_local Entry previous_cache_hit; // what this thread was given last

bool skip_fstype(const char* type) {
    for (const char* skipped : skipped_fs_types) {
        if (strcmp(type, skipped) == 0) {
            return true;
        }
    }
    return false;
}

void refresh_mount_cache() {
    table->clear();
    if (!mount_file && !(mount_file = setmntent("/proc/self/mounts", "re")) &&
        !(mount_file = setmntent("/etc/mtab", "re"))) {
        return;
    }
    rewind(mount_file);
    struct mntent entry;
    char texts[16384];
    while (getmntent_r(mount_file, &entry, texts, sizeof(texts))) {
        struct stat status;
        if (skip_fstype(entry.mnt_type) || stat(entry.mnt_dir, &status) != 0) {
            continue;
        }
        auto dev = static_cast<uint32_t>(status.st_dev);
        // The first entry of a device counts.
        table->try_emplace(dev, std::make_shared<const mntent_cache_entry_t>(mntent_cache_entry_t{
                                    dev, entry.mnt_fsname, entry.mnt_dir, entry.mnt_type, entry.mnt_opts}));
    }
}

// Also true when nobody can tell.
bool mount_table_changed() {
    if (!mount_file) {
        return true;
    }
    pollfd changes = {fileno(mount_file), POLLPRI, 0};
    return poll(&changes, 1, 0) != 0;
}

Entry find(uint32_t dev) {
    auto item = table->find(dev);
    return item == table->end() ? nullptr : item->second;
}

} // namespace

const mntent_cache_entry_t* find_mntent_mapping(uint32_t dev) {
    time_t now = time(nullptr);
    bool old = now - last_rescan > MAX_AGE;
    if (!old && previous_cache_hit && previous_cache_hit->dev == dev) {
        return previous_cache_hit.get();
    }
    MutexGuard guard(mntent_cache_lock);
    if (!table) {
        table = new std::unordered_map<uint32_t, Entry>;
    }
    if (now - last_rescan > MAX_AGE) {
        refresh_mount_cache();
        last_rescan = now;
    }
    previous_cache_hit = find(dev);
    if (!previous_cache_hit && mount_table_changed()) {
        refresh_mount_cache();
        previous_cache_hit = find(dev);
    }
    return previous_cache_hit.get();
}

void flush_mntent_cache() {
    MutexGuard guard(mntent_cache_lock);
    delete table;
    table = nullptr;
    if (mount_file) {
        endmntent(mount_file);
        mount_file = nullptr;
    }
    last_rescan = 0; // so that no thread keeps using what it was given
}
