#include "plugins/vsphere/left_snapshots.h"

#include <unistd.h>

#include "plugins/common/plugin_util.h"

std::string restore_mark(const std::string& policy_path, const std::string& vm, int job) {
    return policy_path + "/" + vm + "_" + std::to_string(job) + "_restore.info";
}

// Both builds of the plug-in have names of their own.
static const struct {
    const char* name; // between the machine's and the JobId
    bool is_of_restore;
} KINDS[] = {{"_dozuze_bk_snap_", false},
             {"_dozuze_backup_snapeshot_", false},
             {"_dozuze_re_snap_", true},
             {"_dozuze_restore_snapeshot_", true}};

void tell_left_snapshot(bpContext* context, const std::string& snapshot, const std::string& vm) {
    JOB_MESSAGE(context, JOB_WARNING, "VMLog: Snapshot:%s can't be removed: the next backup of VM:%s tries it again.\n",
                snapshot.c_str(), vm.c_str());
}

void remove_left_snapshots(bpContext* context, CWebSerWrapper& session, const std::string& policy_path,
                           const std::string& vm) {
    std::vector<std::string> names;
    session.GetSnapshotNames(names);
    for (const std::string& name : names) {
        for (const auto& kind : KINDS) {
            const std::string start = vm + kind.name;
            if (name.compare(0, start.size(), start) != 0) continue;
            const int job = atoi(name.c_str() + start.size());
            const std::string mark = kind.is_of_restore ? restore_mark(policy_path, vm, job)
                                                        : policy_path + "/" + vm + "_" + std::to_string(job) + ".vmx";
            if (job <= 0 || !daemon_functions->CheckParentJobEnd(static_cast<uint32_t>(job)) || !IsFileExsit(mark))
                continue;
            session.SetNewSnapName(name);
            const bool is_removed = session.RemoveVMSnapshot();
            session.SetNewSnapName("");
            if (!is_removed) {
                tell_left_snapshot(context, name, vm);
                continue;
            }
            JOB_MESSAGE(context, JOB_INFO, "VMLog: Removed snapshot:%s of a broken-off job.\n", name.c_str());
            if (!kind.is_of_restore) continue;
            session.ConfigVM_CBT(true); // it was off, see restore.h
            unlink(mark.c_str());
        }
    }
    if (session.ConsolidateVM()) return;
    JOB_MESSAGE(
        context, JOB_WARNING,
        "VMLog: VM:%s writes to files of a removed snapshot, which grow until its disks are consolidated, and the "
        "server can't do that. The next backup tries it again.\n",
        vm.c_str());
}
