// Snapshots that jobs of this host have left on a machine because the daemon or the host went down, or the server couldn't
// be reached: the next backup of the machine removes them. Under them it would write to ever growing files.
//
// Such a snapshot is named by its machine and its job. That the job was one of this host is told by a file that it made before
// the snapshot, in the folder of the policy:
//
//     NAME_JOBID.vmx             a backup       the machine's configuration
//     NAME_JOBID_restore.info    a restore      the snapshot's name; gone when the restore is through
#pragma once

#include "plugins/vsphere/session.h"

std::string restore_mark(const std::string& policy_path, const std::string& vm, int job);

// Warns the job of one that stays.
void tell_left_snapshot(bpContext* context, const std::string& snapshot, const std::string& vm);

// `session` is logged in, and its machine is set. Only those of jobs that have ended go. What the server has left of removed ones
// is merged as well.
void remove_left_snapshots(bpContext* context, CWebSerWrapper& session, const std::string& policy_path,
                           const std::string& vm);
