// The state files of state_files.h.
#include "plugins/vsphere/state_files.h"

#include <cstdlib>

#include "plugins/common/daemon.h"
#include "plugins/common/plugin_util.h"

static std::vector<std::string> split(const std::string& text, char separator) {
    std::vector<std::string> parts;
    SplitString(text, separator, parts);
    return parts;
}

// No name of a file or machine holds the characters that stand for the separators.
static const std::string_view SEPARATORS = "$:@", STAND_INS = "\x01\x02\x03";

static std::string translate(std::string text, std::string_view from, std::string_view to) {
    for (char& each : text) {
        if (size_t at = from.find(each); at != from.npos) each = to[at];
    }
    return text;
}

static std::vector<std::string> fields_of(const std::string& record) {
    std::vector<std::string> fields = split(record, ':');
    for (std::string& field : fields) field = translate(field, STAND_INS, SEPARATORS);
    return fields;
}

static int number(const std::string& text) {
    return atoi(text.c_str());
}
static long long long_number(const std::string& text) {
    return atoll(text.c_str());
}

static std::string join(const std::vector<std::string>& fields) {
    std::string text;
    for (const std::string& field : fields) text += (text.empty() ? "" : ":") + translate(field, SEPARATORS, STAND_INS);
    return text + "$";
}

// An empty text is a file without records.
static bool save(const std::string& path, const std::string& text) {
    if (!text.empty()) return ReplaceFile(path, text);
    FILE* file = fopen(path.c_str(), "we");
    return file && fclose(file) == 0;
}

std::string reference_path(const std::string& policy_path, const std::string& vm) {
    return policy_path + "/" + vm + "_reference.info";
}

// --- NAME_vmdk.info -----------------------------------------------------------------------------------------------------

bool SaveSnapVMDKInfo(const std::string& path, int level, std::vector<VMDKInfo> disks) {
    std::string text;
    for (VMDKInfo& disk : disks) {
        if (level == 'F') disk.base_change_id = disk.change_id;
        text += join({std::to_string(disk.device_key), std::to_string(disk.capacity), disk.change_id, disk.file_name,
                      disk.disk_mode, disk.uuid, disk.base_change_id});
    }
    if (save(path, text)) return true;
    PLUGIN_LOG(PL_ERROR, "WriteFile strFileName=%s failed.", path.c_str());
    return false;
}

bool ReadSnapVMDKInfo(const std::string& path, std::vector<VMDKInfo>& disks) {
    std::string text;
    if (!ReadFile(path, text)) {
        PLUGIN_LOG(PL_ERROR, "ReadFile strFileName=%s failed.", path.c_str());
        return false;
    }
    for (const std::string& record : split(text, '$')) {
        std::vector<std::string> fields = fields_of(record);
        if (fields.size() != 7) continue;
        disks.push_back(
            {number(fields[0]), long_number(fields[1]), fields[2], fields[3], fields[4], fields[5], fields[6]});
    }
    return true;
}

static std::string run_path(const std::string& policy_path, const std::string& job) {
    return policy_path + "/" + job + "_run.info";
}

bool save_marks(const std::string& policy_path, const std::string& vm, const std::string& job, uint32_t run, int level,
                const std::vector<VMDKInfo>& disks) {
    const std::string start = policy_path + "/" + vm + "_", number = std::to_string(run);
    return SaveSnapVMDKInfo(start + number + "_vmdk.info", level, disks) && save(run_path(policy_path, job), number) &&
           SaveSnapVMDKInfo(start + "vmdk.info", level, disks);
}

std::vector<VMDKInfo> read_marks(const std::string& policy_path, const std::string& vm, const std::string& job) {
    std::vector<VMDKInfo> disks;
    std::string run;
    if (job.empty() || !ReadFile(run_path(policy_path, job), run)) run.clear(); // a clone, or a job of before
    ReadSnapVMDKInfo(policy_path + "/" + vm + (run.empty() ? "" : "_" + run) + "_vmdk.info", disks);
    return disks;
}

std::string choose_change_id(VMDKInfo& disk, const std::vector<VMDKInfo>& stored, int level) {
    std::string change_id = "*";
    if (level != 'I' && level != 'D') return change_id;
    for (const VMDKInfo& before : stored) {
        if (before.uuid != disk.uuid) continue;
        change_id = level == 'I' ? before.change_id : before.base_change_id;
        disk.base_change_id = before.base_change_id;
    }
    return change_id == " " ? "*" : change_id; // a disk that came after the last Full: a Differential holds all of it
}

// --- NAME_JOBID_vmdksector.info --------------------------------------------------------------------------------------------

bool SaveVMBackupSectorInfo(const std::vector<VMDKSectorInfo>& disks, const std::string& path) {
    PLUGIN_LOG(PL_DEBUG, "SaveVMBackupSectorInfo savefile=%s.", path.c_str());
    std::string text;
    char extent[48];
    for (const VMDKSectorInfo& disk : disks) {
        text += join({disk.uuid, std::to_string(disk.start_offset), std::to_string(disk.length)});
        for (const ChangeSector& each : disk.extents)
            text.append(extent,
                        static_cast<size_t>(snprintf(extent, sizeof extent, "%lld:%lld$", each.start, each.length)));
        text += "@";
    }
    if (save(path, text)) return true;
    PLUGIN_LOG(PL_ERROR, "WriteFile failed. savefile=%s.", path.c_str());
    return false;
}

bool ReadVMBackupSectorInfo(std::vector<VMDKSectorInfo>& disks, const std::string& path) {
    PLUGIN_LOG(PL_DEBUG, "ReadVMBackupSectorInfo readfile=%s.", path.c_str());
    std::string text;
    if (!ReadFile(path, text)) {
        PLUGIN_LOG(PL_ERROR, "ReadFile failed. readfile=%s.", path.c_str());
        return false;
    }
    for (const std::string& disk_text : split(text, '@')) {
        VMDKSectorInfo& disk = disks.emplace_back();
        bool is_first = true;
        for (const std::string& part : split(disk_text, '$')) {
            std::vector<std::string> fields = fields_of(part);
            if (is_first && fields.size() == 3) {
                disk.uuid = fields[0];
                disk.start_offset = long_number(fields[1]);
                disk.length = long_number(fields[2]);
            } else if (fields.size() == 2) {
                disk.extents.push_back({long_number(fields[0]), long_number(fields[1])});
            }
            is_first = false;
        }
    }
    return true;
}

// --- NAME_JOBID_vmdisk.info ------------------------------------------------------------------------------------------------

bool SaveVMDiskDevice(const std::string& path, const std::vector<VMDiskDevice>& disks, bool has_scrub) {
    std::string text;
    for (const VMDiskDevice& disk : disks) {
        std::vector<std::string> fields = {disk.uuid,
                                           disk.chain,
                                           disk.disk_mode,
                                           std::to_string(disk.thin_provisioned),
                                           std::to_string(disk.split),
                                           std::to_string(disk.write_through),
                                           std::to_string(disk.capacity),
                                           std::to_string(disk.controller_key),
                                           std::to_string(disk.unit_number),
                                           std::to_string(disk.device_key)};
        if (has_scrub) fields.push_back(std::to_string(disk.eagerly_scrub));
        fields.push_back(disk.file_name);
        text += join(fields);
    }
    if (save(path, text)) return true;
    PLUGIN_LOG(PL_ERROR, "WriteFile failed.");
    return false;
}

bool ReadVMDiskDevice(const std::string& path, std::vector<VMDiskDevice>& disks) {
    std::string text;
    bool is_sound = ReadFile(path, text);
    for (const std::string& record : split(text, '$')) {
        std::vector<std::string> fields = fields_of(record);
        if (fields.size() == 11) fields.insert(fields.begin() + 10, "0"); // an older form, without eagerly_scrub
        if (!(is_sound = is_sound && fields.size() == 12)) break;
        disks.push_back({fields[0], fields[1], fields[2], number(fields[3]), number(fields[4]), number(fields[5]),
                         long_number(fields[6]), number(fields[7]), number(fields[8]), number(fields[9]),
                         number(fields[10]), fields[11]});
    }
    if (!is_sound) PLUGIN_LOG(PL_ERROR, "ReadFile failed.");
    return is_sound;
}

// --- NAME_vmres.info ---------------------------------------------------------------------------------------------------------

bool SaveUuidToVMDKFile(const std::string& path, const std::vector<UuidToVMDKFile>& files) {
    PLUGIN_LOG(PL_DEBUG, "SaveUuidToVMDKFile vtUuidToVMDKFile.size()=%d.", static_cast<int>(files.size()));
    std::string text;
    for (const UuidToVMDKFile& file : files) text += join({file.uuid, file.file});
    if (save(path, text)) return true;
    PLUGIN_LOG(PL_ERROR, "SaveUuidToVMDKFile failed. file=%s,str=%s.", path.c_str(), text.c_str());
    return false;
}

bool ReadUuidToVMDKFile(const std::string& path, std::vector<UuidToVMDKFile>& files) {
    PLUGIN_LOG(PL_DEBUG, "ReadUuidToVMDKFile.");
    std::string text;
    if (!ReadFile(path, text)) {
        PLUGIN_LOG(PL_ERROR, "ReadUuidToVMDKFile. ReadFile failed.file=%s.", path.c_str());
        return false;
    }
    std::vector<std::string> records = split(text, '$');
    PLUGIN_LOG(PL_DEBUG, "vtStrings.size=%d.", static_cast<int>(records.size()));
    for (const std::string& record : records) {
        size_t end = record.find(':');
        if (end != std::string::npos && end + 1 < record.size())
            files.push_back({translate(record.substr(0, end), STAND_INS, SEPARATORS),
                             translate(record.substr(end + 1), STAND_INS, SEPARATORS)});
    }
    return true;
}
