// What the plug-in remembers of a machine's disks between jobs, in small text files of the policy's folder. None has line
// ends. Within a field the characters '$', ':' and '@' are written as 0x01, 0x02 and 0x03; no field may be empty.
//
//     NAME_vmdk.info               key:capacity:change id:file:mode:uuid:base change id$ ...
//     NAME_RUN_vmdk.info           the same
//     JOB_run.info                 RUN
//     NAME_JOBID_vmdksector.info   uuid:offset:length$ start:length$ ... @ ...          (without the blanks)
//     NAME_JOBID_vmdisk.info       uuid:chain:mode:thin:split:write through:capacity:controller:unit:key:scrub:file$ ...
//     NAME_reference.info          the server's reference of the machine|datacenter|host: another one may have its name
//     NAME_vmres.info              uuid:file$ ...      of a restore over the machine; NAME_TARGET_vmres.info: into another one
//
// A save replaces the file in one step. Each function says false when the file can't be read or written; a read then adds
// nothing, and an empty file holds no records.
#pragma once

#include <cstdint>

#include "plugins/vsphere/vm_records.h"

std::string reference_path(const std::string& policy_path, const std::string& vm);

// After a Full ('F') each disk's base change id becomes its change id.
bool SaveSnapVMDKInfo(const std::string& path, int level, std::vector<VMDKInfo> disks);
bool ReadSnapVMDKInfo(const std::string& path, std::vector<VMDKInfo>& disks); // passes over broken records

bool SaveVMBackupSectorInfo(const std::vector<VMDKSectorInfo>& disks, const std::string& path);
bool ReadVMBackupSectorInfo(std::vector<VMDKSectorInfo>& disks, const std::string& path);

// Without `has_scrub` that field is left out: older clients read only such files.
bool SaveVMDiskDevice(const std::string& path, const std::vector<VMDiskDevice>& disks, bool has_scrub = true);
bool ReadVMDiskDevice(const std::string& path, std::vector<VMDiskDevice>& disks); // false also for a broken record

// Older ones hold names of files with a ':' as it is.
bool SaveUuidToVMDKFile(const std::string& path, const std::vector<UuidToVMDKFile>& files);
bool ReadUuidToVMDKFile(const std::string& path, std::vector<UuidToVMDKFile>& files);

// What later jobs need to know of the disks that a job has saved, once the storage daemon has confirmed it. The director may
// fail the job all the same, and the next one then follows an earlier job: so each finds what belongs to the job that it
// follows. `run` is the JobId that all jobs of one parent share, since any of them may save a machine; `job` the job's
// unique name.
bool save_marks(const std::string& policy_path, const std::string& vm, const std::string& job, uint32_t run, int level,
                const std::vector<VMDKInfo>& disks);
// No disks: that job didn't save the machine.
std::vector<VMDKInfo> read_marks(const std::string& policy_path, const std::string& vm, const std::string& job);

// The change id to ask a disk's changes from: that of the last backup for an Incremental, that of the last Full for a
// Differential; "*", all that is in use, for a Full and for a disk that hasn't been saved since one. The disk inherits the mark of
// the last Full from its record among the `stored` ones.
std::string choose_change_id(VMDKInfo& disk, const std::vector<VMDKInfo>& stored, int level);
