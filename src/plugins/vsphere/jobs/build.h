// There are two builds of the plug-in, for consoles of two generations. They save and restore alike; what stands here each one
// defines for itself: the forms of commands and options, its messages, and how it saves a machine.
#pragma once

#include "plugins/vsphere/jobs/job.h"

namespace build {

extern const char DATE[], VERSION[], DESCRIPTION[];
extern const WalkTexts BACKUP, RESTORE;
extern const RestoreTexts RESTORE_TEXTS;
extern const char WRONG_ROOT[], WRONG_RESTORE_ROOT[];
extern const char* const OPENING; // of a disk, and its closing: null says nothing
extern const char* const CLOSING;
extern const char* const DISK_LOG; // VDDKLibInit()
extern const bool STORES_TEXT;     // targets.h

// Where nothing is known of changes, and also where nothing has changed, the whole disk is saved, its zeros too.
extern const bool SAVES_WHOLE_DISKS;

extern const bool STORES_SCRUB; // SaveVMDiskDevice()

void load();
void unload();

// What a command of the file set has behind its name, and the fields of a list in it. Empty: it is no command, which is reported.
std::string path_of_command(vmware_fd_context_t* job, const std::string& text);
std::vector<std::string> read_fields(const std::string& text);

// A restore's options, in the order of MachineRestore's members; and what the job is told of them.
std::vector<std::string> read_options(const std::string& text);
void tell_options(vmware_fd_context_t* job, const std::vector<std::string>& fields);

// Takes the job's list of machines, and gives one after the other. False: there is none; the first says so to the job.
bool start_list(vmware_fd_context_t* job, const std::vector<std::string>& machines);
bool next_machine(vmware_fd_context_t* job, std::string& name);

std::unique_ptr<vmware_node_t> new_machine(const char* name, vmware_node_t* parent);
std::unique_ptr<CWebSerWrapper> new_session();
bool browse(const std::string& request, std::string& reply);

} // namespace build
