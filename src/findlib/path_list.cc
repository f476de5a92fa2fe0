// What a restore has made so far: the directories, whose own records may come later, the symbolic links below its prefix,
// and the files that get more names or give way to later versions.
#include <cstring>
#include <ctime>
#include <string_view>

#include <fcntl.h>
#include <sys/stat.h>

#include "findlib/create_file.h"
#include "findlib/restored_folders.h"
#include "findlib/unfinished.h"
#include "lib/core/hash.h"
#include "lib/crypto/digest.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"

namespace {

enum class Made : char { folder, symbolic_link, file };

struct PathEntry {
    hlink link;
    Made kind;
    bool is_way;        // of a symbolic link
    uint32_t backup;    // that it came from: the first of this restore, the second ...
    const char* target; // of a symbolic link
    char name[1];
};

struct PathList : htable {
    explicit PathList(JCR* jcr)
        : htable(&PathEntry::link, 10000), folders(new_target_folders(jcr)), restored(jcr), own_name(jcr->Job, 0) {}
    ~PathList() { free_target_folders(folders); }
    TargetFolders* folders;
    RestoredFolders restored;
    OwnName own_name;
    uint32_t backup = 0;
    timespec began = next_tick(); // what is there by now is older
    // Files are dated by a clock that moves on every few milliseconds.
    static timespec next_tick() {
        timespec before, now;
        clock_gettime(CLOCK_REALTIME_COARSE, &before);
        do {
            constexpr timespec moment = {0, 500'000};
            nanosleep(&moment, nullptr);
            clock_gettime(CLOCK_REALTIME_COARSE, &now);
        } while (now.tv_sec == before.tv_sec && now.tv_nsec == before.tv_nsec);
        return now;
    }
};

PathList* list_of(JCR* jcr) {
    if (!jcr->path_list) path_list_init(jcr);
    return static_cast<PathList*>(jcr->path_list);
}

// What stands for a name in the list: the name itself or, since those of nested folders together would take endless memory,
// the digest of a long one, which doesn't begin with a slash.
class Key {
public:
    explicit Key(std::string_view name) : text_(name) {
        constexpr size_t longest = 500;
        if (name.size() <= longest) return;
        SHA1Context context;
        uint8_t digest[SHA1_DIGEST_SIZE];
        SHA1Init(&context);
        SHA1Update(&context, name.data(), static_cast<uint32_t>(name.size()));
        SHA1Final(&context, digest);
        char* end = digest_;
        for (const uint8_t byte : digest) {
            *end++ = static_cast<char>('a' + byte / 16);
            *end++ = static_cast<char>('a' + byte % 16);
        }
        *end = 0;
        text_ = {digest_, end};
    }
    Key(const Key&) = delete;
    Key& operator=(const Key&) = delete;
    const char* text() const { return text_.data(); } // ends with a NUL, as the name does
    size_t size() const { return text_.size(); }

private:
    std::string_view text_;
    char digest_[2 * SHA1_DIGEST_SIZE + 1];
};

PathEntry* find(JCR* jcr, const Key& key) {
    return jcr->path_list ? static_cast<PathEntry*>(jcr->path_list->lookup(key.text())) : nullptr;
}

PathEntry* find(JCR* jcr, const char* name) {
    return jcr->path_list ? find(jcr, Key(name)) : nullptr;
}

PathEntry* add(JCR* jcr, size_t length, const char* name, Made kind) {
    const uint32_t backup = list_of(jcr)->backup;
    const Key key({name, length});
    if (PathEntry* known = find(jcr, key)) {
        known->kind = kind;
        known->is_way = false;
        known->backup = backup;
        return known;
    }
    DMSG(50, "add fname=<%s>\n", name);
    auto* entry =
        static_cast<PathEntry*>(jcr->path_list->hash_malloc(static_cast<int>(sizeof(PathEntry) + key.size())));
    entry->kind = kind;
    entry->is_way = false;
    entry->backup = backup;
    memcpy(entry->name, key.text(), key.size() + 1);
    jcr->path_list->insert(entry->name, entry);
    return entry;
}

} // namespace

void path_list_init(JCR* jcr) {
    free_path_list(jcr);
    jcr->path_list = new PathList(jcr);
    job_end_push(
        jcr, [](JCR* ended, void*) { free_path_list(ended); }, nullptr);
}

void free_path_list(JCR* jcr) {
    delete static_cast<PathList*>(jcr->path_list);
    jcr->path_list = nullptr;
}

TargetFolders* path_list_folders(JCR* jcr) {
    return list_of(jcr)->folders;
}

RestoredFolders& restored_folders(JCR* jcr) {
    return list_of(jcr)->restored;
}

OwnName& own_name(JCR* jcr) {
    return list_of(jcr)->own_name;
}

void path_list_next_backup(JCR* jcr) {
    PathList* list = list_of(jcr);
    list->backup++;
    free_target_folders(list->folders); // some may have been found through links of the last one
    list->folders = new_target_folders(jcr);
}

bool is_made_by_restore(JCR* jcr, int folder, const char* name, bool is_dated) {
    struct statx status;
    if (statx(folder, name, AT_SYMLINK_NOFOLLOW, STATX_BTIME | STATX_MTIME, &status) != 0) return false;
    const auto is_before = [](const auto& one, const auto& other) {
        return one.tv_sec != other.tv_sec ? one.tv_sec < other.tv_sec : one.tv_nsec < other.tv_nsec;
    };
    return status.stx_mask & STATX_BTIME && !is_before(status.stx_btime, list_of(jcr)->began) &&
           (!is_dated || is_before(status.stx_mtime, status.stx_btime));
}

bool path_list_add(JCR* jcr, uint32_t len, const char* name) {
    add(jcr, len, name, Made::folder);
    return true;
}

bool path_list_lookup(JCR* jcr, const char* name) {
    size_t length = strlen(name);
    if (!jcr->path_list || length == 0) return false;
    POOL_MEM path(PM_FNAME);
    path.strcpy(name);
    if (path.c_str()[length - 1] == '/') path.c_str()[length - 1] = 0;
    const PathEntry* entry = find(jcr, path.c_str());
    bool found = entry && entry->kind == Made::folder;
    DMSG(50, "lookup <%s> %s\n", path.c_str(), found ? "ok" : "not ok");
    return found;
}

void path_list_add_link(JCR* jcr, const char* name, const char* target) {
    const size_t size = strlen(target) + 1;
    PathEntry* entry = add(jcr, strlen(name), name, Made::symbolic_link);
    entry->target = static_cast<const char*>(memcpy(jcr->path_list->hash_malloc(static_cast<int>(size)), target, size));
}

const char* path_list_lookup_link(JCR* jcr, const char* name) {
    const PathEntry* entry = find(jcr, name);
    return entry && entry->kind == Made::symbolic_link ? entry->target : nullptr;
}

bool path_list_is_way(JCR* jcr, const char* name) {
    const PathEntry* entry = find(jcr, name);
    return entry && (entry->is_way || entry->backup == list_of(jcr)->backup);
}

void path_list_pass_link(JCR* jcr, const char* name) {
    if (PathEntry* entry = find(jcr, name)) entry->is_way = true;
}

void path_list_add_file(JCR* jcr, const char* name) {
    add(jcr, strlen(name), name, Made::file);
}

bool path_list_lookup_file(JCR* jcr, const char* name) {
    const PathEntry* entry = find(jcr, name);
    return entry && entry->kind == Made::file;
}
