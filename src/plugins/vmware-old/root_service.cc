// The two upper levels of the older build's tree.
#include "plugins/vmware-old/nodes.h"
#include "plugins/vmware-old/targets.h"

// Without slashes, as it is compared with one piece of the split path.
static const char ROOT_NAME[] = "@VMWARE";

// Splits one part of the path: "p$esx1$-$-" gives four fields. A part that isn't there gives an
// empty list, which the callers treat as a bad command.
static std::vector<std::string> fields_of(const vmware_fd_context_t* context, size_t part) {
    std::vector<std::string> fields;
    if (part < context->path_bits.size()) SplitString(context->path_bits[part], '$', fields);
    return fields;
}

// --- Root --------------------------------------------------------------------------------------------------------------------

bRC root_node_t::startBackupFile(vmware_fd_context_t* context, save_pkt* sp) {
    // In a backup the state goes from 0 (nothing checked) to 1 (the service is at work) to 2 (the
    // folder itself is to be saved). The folder comes last, after its contents.
    if (state == 0) {
        // Set in advance, so each early return below leaves the node failed; only the last line of
        // the block lifts it.
        state = FAILED;
        if (name != ROOT_NAME) {
            JOB_MESSAGE(context->context, JOB_ERROR,
                        "VMLog: Invalid backup path specified, must start with '\" PLUGIN_PATH_PREFIX_BASE \"' \n");
            return bRC_Error;
        }
        const std::vector<std::string> fields = fields_of(context, 1); // policy, host, and two that aren't used
        Conf_Item target;
        // The count is tested first, as the other tests read fields[0] and fields[1]. The policy
        // must be a plain name because a directory is named after it, and the host must have a
        // stored login.
        if (fields.size() != 4 || !is_plain_name(fields[0]) || !GetConfItem(fields[1], target)) {
            context->job_end.item_failed();
            context->job_end.end_command(context->context);
            return bRC_Error;
        }
        context->strPolicyName = fields[0];
        context->strEsxHostIP = fields[1];
        context->strUser = target.strUser;
        context->strPwd = target.strPwd;
        context->strServiceUrl = "https://" + fields[1] + "/sdk";
        service_ = std::make_unique<service_node_t>(fields[1].c_str(), this);
        state = 1;
    }
    if (state == 2) return save_folder(sp);
    if (state != 1) return bRC_Error;
    // sp isn't filled here: the service is the current node now and has to be asked next.
    context->current_node = service_.get();
    return bRC_OK;
}

bRC root_node_t::endBackupFile(vmware_fd_context_t* context) {
    if (state == 1) {
        // The service has already set current_node back to this root, so nothing points to it any
        // more. bRC_More then asks for another startBackupFile, which finds state 2 and saves the
        // folder.
        service_.reset();
        state = 2;
        return bRC_More;
    }
    if (state != 2) return bRC_Error;
    context->job_end.end_command(context->context);
    return bRC_OK;
}

bRC root_node_t::createFile(vmware_fd_context_t* context, restore_pkt* rp) {
    if (state == 0 && name != ROOT_NAME) {
        JOB_MESSAGE(context->context, JOB_ERROR,
                    "VMLog: Invalid restore path specified, must start with '/@VMWARE/'\n");
        state = FAILED;
        return bRC_Error;
    }
    // On the way down to a deeper entry the state stays 0. endRestoreFile sets it to 1, so a later
    // call makes no second child but creates the folder itself, which has no data.
    if (const char* child = name_of_child(context); state == 0 && child) {
        service_ = std::make_unique<service_node_t>(child, this);
        context->current_node = service_.get();
        return bRC_OK;
    }
    if (state > 1) return bRC_Error;
    state = 1;
    rp->create_status = CREATE_DONE;
    return bRC_OK;
}

bRC root_node_t::endRestoreFile(vmware_fd_context_t*) {
    if (state > 1) return bRC_Error;
    service_.reset();
    state = 1;
    return bRC_OK;
}

// --- Service -------------------------------------------------------------------------------------------------------------------

bRC service_node_t::startBackupFile(vmware_fd_context_t* context, save_pkt* sp) {
    if (state == 0) {
        JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Buildling Virtual Machine Backup List.\n");
        // The machines are the third part of the path: "vm1&dc1&esx1$vm2&dc1&esx1" gives two
        // entries, each still holding its '&' parts.
        vms_ = fields_of(context, 2);
        if (vms_.empty()) {
            JOB_MESSAGE(context->context, JOB_ERROR, "startBackupNode VMNames size=0.\n");
            context->job_end.item_failed();
            context->job_end.end_command(context->context);
            state = FAILED;
            return bRC_Error;
        }
        JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Buildling Virtual Machine Backup List Size=%d.\n",
                    static_cast<int>(vms_.size()));
        std::string base;
        GetClientBasePath(base);
        // The outer directory has to exist before the policy's own can be made inside it.
        CreateDir(base + "data");
        context->strPolicyBasePath = base + "data/" + context->strPolicyName;
        CreateDir(context->strPolicyBasePath);
        state = 1;
    }
    // One machine for each visit. With two in the list, the first two visits start them and the
    // third, now in state 2, saves the folder.
    if (state == 1 && !vms_.empty()) {
        JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Backup Virtual Machine:%s.\n", vms_.front().c_str());
        vm_ = std::make_unique<vm_node_t>(vms_.front().c_str(), this);
        // Erased only after the node is made, because the name passed to it belongs to this
        // element.
        vms_.erase(vms_.begin());
        context->current_node = vm_.get();
        return bRC_OK;
    }
    if (state != 2) return bRC_Error;
    sp->statp.st_nlink = 1;
    return save_folder(sp);
}

bRC service_node_t::endBackupFile(vmware_fd_context_t* context) {
    if (state == 1) {
        // Destroying the machine closes its disk and then its session, so its snapshot is dealt
        // with before the next machine starts. The state changes only when the list is used up.
        vm_.reset();
        if (vms_.empty()) state = 2;
        return bRC_More;
    }
    // The turn goes back to the root after a failure too, so the walk can't get stuck on this
    // node.
    context->current_node = parent;
    return state == 2 ? bRC_OK : bRC_Error;
}

bRC service_node_t::createFile(vmware_fd_context_t* context, restore_pkt* rp) {
    // Follows the same steps as the root: down while the path goes deeper, otherwise the folder
    // itself is created without data.
    if (const char* child = name_of_child(context); state == 0 && child) {
        vm_ = std::make_unique<vm_node_t>(child, this);
        context->current_node = vm_.get();
        return bRC_OK;
    }
    if (state > 1) return bRC_Error;
    state = 1;
    rp->create_status = CREATE_DONE;
    return bRC_OK;
}

bRC service_node_t::endRestoreFile(vmware_fd_context_t* context) {
    // Unlike the root, this level has a parent to hand the turn back to once its machine is gone.
    if (state > 1) return bRC_Error;
    vm_.reset();
    state = 1;
    context->current_node = parent;
    return bRC_OK;
}
