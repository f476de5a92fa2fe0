// The mount table by device number. It is read again when it grows old, and on a miss when it has changed since. The
// kernel's own table names the devices: asking each mount point would wait for every file server that doesn't answer.
#include "lib/process/mounts.h"

#include <poll.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <memory>
#include <string_view>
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
        if (strcmp(type, skipped) == 0) return true;
    }
    return false;
}

// Blanks and the like are written as "\\040" there.
std::string unescape(std::string_view field) {
    std::string text;
    for (size_t i = 0; i < field.size(); i++) {
        if (field[i] == '\\' && i + 3 < field.size()) {
            text += static_cast<char>((field[i + 1] - '0') << 6 | (field[i + 2] - '0') << 3 | (field[i + 3] - '0'));
            i += 3;
        } else {
            text += field[i];
        }
    }
    return text;
}

// "36 35 98:0 /root /mount/point rw,noatime shared:1 - ext3 /dev/root rw": behind the options stand some more fields, up
// to the "-". False for a line that isn't one.
bool parse_mount(std::string_view line, mntent_cache_entry_t* mount) {
    auto next = [&line] {
        std::string_view field = line.substr(0, line.find(' '));
        line.remove_prefix(std::min(field.size() + 1, line.size()));
        return field;
    };
    next();
    next();
    unsigned major, minor;
    if (sscanf(std::string(next()).c_str(), "%u:%u", &major, &minor) != 2) return false;
    mount->dev = static_cast<uint32_t>(makedev(major, minor));
    next();
    mount->mountpoint = unescape(next());
    mount->mntopts = next();
    while (!line.empty() && next() != "-") {
    }
    mount->fstype = next();
    mount->special = unescape(next());
    return !mount->fstype.empty();
}

// Each part of such a file system has a device number of its own. They are on local disks, which answer.
bool has_devices_of_its_own(const std::string& fstype) {
    return fstype == "btrfs" || fstype == "bcachefs";
}

void refresh_mount_cache() {
    table->clear();
    if (!mount_file && !(mount_file = fopen("/proc/self/mountinfo", "re"))) return;
    rewind(mount_file);
    char* line = nullptr;
    size_t size = 0;
    for (ssize_t length; (length = getline(&line, &size, mount_file)) > 0;) {
        if (line[length - 1] == '\n') length--;
        mntent_cache_entry_t mount;
        if (!parse_mount({line, static_cast<size_t>(length)}, &mount) || skip_fstype(mount.fstype.c_str())) continue;
        struct stat status;
        if (has_devices_of_its_own(mount.fstype) && stat(mount.mountpoint.c_str(), &status) == 0) {
            mount.dev = static_cast<uint32_t>(status.st_dev);
        }
        // The first entry of a device counts.
        table->try_emplace(mount.dev, std::make_shared<const mntent_cache_entry_t>(mount));
    }
    free(line);
}

// Also true when nobody can tell.
bool mount_table_changed() {
    if (!mount_file) return true;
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
    if (!old && previous_cache_hit && previous_cache_hit->dev == dev) return previous_cache_hit.get();
    MutexGuard guard(mntent_cache_lock);
    if (!table) table = new std::unordered_map<uint32_t, Entry>;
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
        fclose(mount_file);
        mount_file = nullptr;
    }
    last_rescan = 0; // so that no thread keeps using what it was given
}
