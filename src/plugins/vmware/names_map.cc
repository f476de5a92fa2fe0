// Hands the machines of a file set out to the jobs that save them together.
#include "plugins/vmware/names_map.h"

#include <ctime>
#include <deque>
#include <map>

#include "plugins/common/daemon.h"

struct Names {
    std::deque<std::string> left; // an emptied list stays: a job that comes late must find it, not make it anew
    time_t since;
};

static const time_t KEPT_SECONDS = 24 * 60 * 60; // after the parent's end, for its late jobs

static CLock map_lock; // guards the map; nothing else is locked under it
static std::map<std::pair<uint32_t, std::string>, Names> mapVMNames;

void initVMNamesMap() {
    CGuardLock guard(&map_lock);
    mapVMNames.clear();
}

void addVMNamesToMap(uint32_t key, const std::string& command, const std::vector<std::string>& names) {
    PLUGIN_LOG(PL_DEBUG, "addVMNamesToMap jobid:%d.", static_cast<int>(key));
    CGuardLock guard(&map_lock);
    const time_t now = time(nullptr);
    std::erase_if(mapVMNames, [&](const auto& entry) {
        return entry.first.first != key && now - entry.second.since > KEPT_SECONDS &&
               daemon_functions->CheckParentJobEnd(entry.first.first);
    });
    bool is_new = mapVMNames.try_emplace({key, command}, Names{{names.begin(), names.end()}, now}).second;
    PLUGIN_LOG(PL_DEBUG, is_new ? "add jobid:%d to map." : "jobid:%d exsit in map.", static_cast<int>(key));
}

bool getBackupVMName(uint32_t key, const std::string& command, std::string& name) {
    PLUGIN_LOG(PL_DEBUG, "getBackupVMName jobid:%d.", static_cast<int>(key));
    CGuardLock guard(&map_lock);
    auto entry = mapVMNames.find({key, command});
    if (entry == mapVMNames.end() || entry->second.left.empty()) return false;
    name = entry->second.left.front();
    entry->second.left.pop_front();
    PLUGIN_LOG(PL_DEBUG, "get backupVMName jobid:%d.vmname:%s.", static_cast<int>(key), name.c_str());
    return true;
}
