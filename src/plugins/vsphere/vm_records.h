// What the parts of the plug-in tell each other about a virtual machine's disks. Texts that are empty are one blank where
// a state file (state_files.h) would otherwise lose the field.
#pragma once

#include <string>
#include <vector>

// One virtual disk of a snapshot.
struct VMDKInfo {
    int device_key = 0;
    long long capacity = 0; // KB
    std::string change_id = "*";
    std::string file_name = " ";
    std::string disk_mode = " ";
    std::string uuid = " ";
    std::string base_change_id = " "; // the change id of the last full backup
};

// One virtual disk of the machine as it is configured; on a restore the disk to be made.
struct VMDiskDevice {
    std::string uuid = " ";
    std::string chain =
        " "; // in a backup: "FROM|TO", the change ids that it reaches from and to; FROM "*": all of the disk
    std::string disk_mode = " ";
    int thin_provisioned = 0;
    int split = 0;
    int write_through = 0;
    long long capacity = 0; // KB
    int controller_key = 0;
    int unit_number = 0;
    int device_key = 0;
    int eagerly_scrub = 0;
    std::string file_name = " "; // "[datastore] folder/name.vmdk"
    bool has_snapshots = true;   // false: no snapshot holds it. In no state file, since such a disk isn't saved
};

struct ChangeSector {
    long long start = 0, length = 0; // bytes
};

// The stretches of one disk whose bytes a backup holds, in the order of its stream.
struct VMDKSectorInfo {
    long long start_offset = 0, length = 0; // of the server's last answer about changes; 0 and 0: there was none
    std::vector<ChangeSector> extents;
    std::string uuid = " ";
};

// One disk to save or to restore.
struct BackupItem {
    VMDKSectorInfo sectors;
    std::string vmxspec; // "moref=" and the machine's reference
    std::string snapshot_reference;
    std::string vmdk_file;
    std::string uuid;
    bool change_info_valid = true;
};

struct SBackupFilenameInfo {
    std::string strFileName; // below the host's address: policy/file
    std::string strFileInfo; // where it lies
};

struct UuidToVMDKFile {
    std::string uuid, file;
};
