// Look-ups of user and group names in the system's databases, kept by id.
#include "lib/job/idcache.h"

#include <grp.h>
#include <pwd.h>

#include <cerrno>
#include <cstring>
#include <vector>

#include "lib/core/system.h"
#include "lib/messages/report.h"

namespace {

// Runs getpwuid_r or getgrgid_r with as large a buffer as the entry needs; null when there is none.
template<class Entry>
Entry* look_up(int (*get)(uint32_t, Entry*, char*, size_t, Entry**), uint32_t id, Entry& entry,
               std::vector<char>& texts) {
    Entry* found = nullptr;
    // The strings of `entry` point into `texts`, so both belong to the caller and must live until
    // the name has been copied.
    texts.resize(1024);
    // ERANGE means that the buffer was too small: the size goes 1024, 2048, 4096 and so on until
    // the entry fits. Success, a missing entry and other errors end the loop, the last two with
    // `found` null.
    while (get(id, &entry, texts.data(), texts.size(), &found) == ERANGE) {
        texts.resize(2 * texts.size());
    }
    return found;
}

// A null name and a name of eight question marks both give the id in decimal: id 1000 becomes
// "1000".
std::string name_or_number(const char* name, uint32_t id) {
    return name && strcmp(name, "????????") != 0 ? std::string(name) : std::to_string(id);
}

std::string get_uidname(uint32_t uid) {
    std::vector<char> texts;
    struct passwd entry;
    struct passwd* found = look_up(getpwuid_r, uid, entry, texts);
    return name_or_number(found ? found->pw_name : nullptr, uid);
}

std::string get_gidname(uint32_t gid) {
    std::vector<char> texts;
    struct group entry;
    struct group* found = look_up(getgrgid_r, gid, entry, texts);
    return name_or_number(found ? found->gr_name : nullptr, gid);
}

template<class Get>
char* cached_name(std::unordered_map<uint32_t, std::string>& list, Get get, uint32_t id, char* buffer, int size) {
    auto item = list.find(id);
    if (item == list.end()) {
        item = list.emplace(id, get(id)).first;
        DMSG(900, "set id=%u name=%s\n", id, item->second.c_str());
    }
    return bstrncpy(buffer, item->second.c_str(), size);
}

} // namespace

char* guid_list::uid_to_name(uint32_t uid, char* buffer, int size) {
    return cached_name(uid_list, get_uidname, uid, buffer, size);
}

char* guid_list::gid_to_name(uint32_t gid, char* buffer, int size) {
    return cached_name(gid_list, get_gidname, gid, buffer, size);
}

guid_list* new_guid_list() {
    return new guid_list;
}
void free_guid_list(guid_list* list) {
    delete list;
}
