// The machines that are still to be saved by the jobs of one parent: each takes the next one, so that all are saved once.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

// `key`: the parent's JobId, or the job's own when it has none. `command`: the file set's, since one job may have several.
// Any thread.
void initVMNamesMap();
void addVMNamesToMap(uint32_t key, const std::string& command,
                     const std::vector<std::string>& names);                       // unless it is there
bool getBackupVMName(uint32_t key, const std::string& command, std::string& name); // false: none is left
