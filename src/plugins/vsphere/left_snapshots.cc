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
            if (!is_removed) continue;
            JOB_MESSAGE(context, JOB_INFO, "VMLog: Removed snapshot:%s of a broken-off job.\n", name.c_str());
            if (kind.is_of_restore) unlink(mark.c_str());
        }
    }
}
