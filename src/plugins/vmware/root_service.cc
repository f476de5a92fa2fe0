// The two upper levels of the tree: see nodes.h.
#include "plugins/vmware/names_map.h"
#include "plugins/vmware/nodes.h"
#include "plugins/vmware/targets.h"

// Walks the two folders above the machines, in backup and in restore. The root reads the target
// from the command and looks up its login, then hands over to a service node by setting
// current_node; that node fills the shared list and makes one machine node at a time. In a backup
// `state` goes from 0, nothing read, to 1, children in work, and 2, the folder itself, which is
// thus saved after what it holds. bRC_More from endBackupFile asks for another startBackupFile.
static const char ROOT_NAME[] = "@VMWARE";

static std::string part_of_command(const vmware_fd_context_t* context, size_t index) {
    return index < context->path_bits.size() ? context->path_bits[index] : "";
}

// --- Root --------------------------------------------------------------------------------------------------------------------

// The policy, the host and its login, which only the store knows.
bRC root_node_t::read_target(vmware_fd_context_t* context) {
    // Set first, so that each early return below leaves the node failed; the last lines alone set
    // it to 1.
    state = FAILED;
    if (name != ROOT_NAME) {
        JOB_MESSAGE(context->context, JOB_ERROR, "VMLog: Invalid vmware backup path specified.\n");
        return bRC_Error;
    }
    std::vector<std::string> fields; // policy, host, and two that aren't used
    parsePluginOption(part_of_command(context, 1), fields);
    // The policy's name becomes a directory in read_list, hence the test for a plain name. A
    // command without this part gives an empty text from part_of_command.
    if (fields.size() != 4 || !is_plain_name(fields[0])) {
        JOB_MESSAGE(context->context, JOB_FATAL, "VMLog: Invalid root_node info.\n");
        PLUGIN_LOG(PL_ERROR, "VMLog: Invalid strRootString format of %d fields.", static_cast<int>(fields.size()));
        return bRC_Error;
    }
    context->strPolicyName = fields[0];
    context->strEsxHostIP = fields[1];
    Conf_Item target;
    if (!vtConf_Item.get_ConfItem(fields[1], target)) {
        JOB_MESSAGE(context->context, JOB_FATAL, "VMLog: Get vmware agent config info failed.\n");
        PLUGIN_LOG(PL_ERROR, "VMLog: Get vmware agent config info for :%s failed.", fields[1].c_str());
        return bRC_Error;
    }
    context->strUser = target.strUser;
    context->strPwd = target.strPwd;
    context->strServiceUrl = "https://" + fields[1] + "/sdk";
    PLUGIN_LOG(PL_DEBUG, "VMLog: strServiceUrl:%s.", context->strServiceUrl.c_str());
    service_ = std::make_unique<service_node_t>(fields[1].c_str(), this);
    state = 1;
    return bRC_OK;
}

bRC root_node_t::startBackupFile(vmware_fd_context_t* context, save_pkt* sp) {
    if (state == 0 && read_target(context) != bRC_OK) return bRC_Error;
    if (state == 2) return save_folder(sp);
    if (state != 1) return bRC_Error;
    context->current_node = service_.get();
    return bRC_OK;
}

bRC root_node_t::endBackupFile(vmware_fd_context_t* context) {
    // The service node has given control back. Its folder and machines are done, so it is freed,
    // and the next startBackupFile finds state 2 and saves the root folder.
    if (state == 1) {
        service_.reset();
        state = 2;
        return bRC_More;
    }
    if (state == 2) {
        context->job_end.end_command(context->context);
        return bRC_OK;
    }
    state = FAILED;
    return bRC_Error;
}

bRC root_node_t::createFile(vmware_fd_context_t* context, restore_pkt* rp) {
    if (state == 0 && name != ROOT_NAME) {
        JOB_MESSAGE(context->context, JOB_FATAL, "VMLog: Invalid restore path specified.\n");
        PLUGIN_LOG(PL_ERROR, "VMLog: Invalid restore path specified, must start with '/@VMWARE/'");
        state = FAILED;
        return bRC_Error;
    }
    const char* child = name_of_child(context);
    // The path goes on below this node, so the child takes over. `state` stays 0 meanwhile and
    // becomes 1 when this folder itself is created or endRestoreFile runs.
    if (state == 0 && child) {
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

static uint32_t list_key(const vmware_fd_context_t* context) {
    // Jobs 41 and 42 of parent 40 both get 40 and so share one list; job 41 without a parent gets
    // 41. Filling and taking must use this same key, or the names aren't found.
    return context->ParentJobId ? context->ParentJobId : context->JobId;
}

bRC service_node_t::read_list(vmware_fd_context_t* context) {
    std::vector<std::string> names;
    parsePluginOption(part_of_command(context, 2), names);
    if (names.empty()) {
        JOB_MESSAGE(context->context, JOB_FATAL, "VMLog: No vmware virtual machine selected to backup.\n");
        state = FAILED;
        return bRC_Error;
    }
    addVMNamesToMap(list_key(context), context->command, names);
    JOB_MESSAGE(context->context, JOB_INFO, "VMLog: Buildling Virtual Machine BackupList.List Size=%d.\n",
                static_cast<int>(names.size()));
    std::string base;
    GetClientBasePath(base);
    // The directories are made from the top down, as the policy's lies inside "data". `base` is
    // joined without a '/', so it must end with one.
    CreateDir(base + "data");
    context->strPolicyBasePath = base + "data/" + context->strPolicyName;
    CreateDir(context->strPolicyBasePath);
    PLUGIN_LOG(PL_DEBUG, "VMLog: context->strPolicyBasePath:%s.", context->strPolicyBasePath.c_str());
    state = 1;
    return bRC_OK;
}

static void report_no_success(vmware_fd_context_t* context) {
    // One machine saved whole is enough to keep this fatal message away, even if others failed.
    if (context->vm_failed && !context->vm_succeeded)
        JOB_MESSAGE(context->context, JOB_FATAL, "VMLog: No virtual machine backup was successful.\n");
}

bRC service_node_t::startBackupFile(vmware_fd_context_t* context, save_pkt* sp) {
    if (state == 0 && read_list(context) != bRC_OK) return bRC_Error;
    if (state == 1) {
        // endBackupFile may have fetched a name already. Testing next_ first keeps that name from
        // being overwritten by a second one, whose predecessor would then be saved by no job.
        if (!next_.empty() || getBackupVMName(list_key(context), context->command, next_)) {
            PLUGIN_LOG(PL_DEBUG, "VMLog: To backup VM:%s.", next_.c_str());
            // The assignment alone would build the new node before destroying the old one, so the
            // two would overlap.
            vm_.reset(); // ends the session of the one before, and its snapshot
            vm_ = std::make_unique<vm_node_t>(next_.c_str(), this);
            next_.clear();
            context->vm_taken = true;
            context->current_node = vm_.get();
            return bRC_OK;
        }
        if (context->vm_failed) { // in its very start, and it was the last one
            report_no_success(context);
            context->job_end.end_command(context->context);
            return bRC_Error;
        }
        state = 2;
        // Reached when the shared list was empty from the start for this job, because other jobs
        // of the parent took all the names.
        if (!context->vm_taken) {
            JOB_MESSAGE(context->context, JOB_ERROR,
                        "VMLog: There is no virtual machine backup, which may have been backed up in another job.\n");
        }
    }
    if (state != 2) return bRC_Error;
    sp->statp.st_nlink = 1;
    return save_folder(sp);
}

bRC service_node_t::endBackupFile(vmware_fd_context_t* context) {
    switch (state) {
    case 1:
        vm_.reset();
        // Looks ahead to learn whether this was the last machine. With "a" and "b" listed, the end
        // of "a" puts "b" into next_ and state stays 1; the end of "b" finds none and sets 2. Both
        // answer bRC_More, for the next machine or for the folder.
        if (!getBackupVMName(list_key(context), context->command, next_)) {
            report_no_success(context);
            state = 2;
        }
        return bRC_More;
    case 2: context->current_node = parent; return bRC_OK;
    case FAILED: context->current_node = parent; return bRC_Error;
    default: return bRC_OK;
    }
}

bRC service_node_t::createFile(vmware_fd_context_t* context, restore_pkt* rp) {
    const char* child = name_of_child(context);
    if (state == 0 && child) {
        PLUGIN_LOG(PL_DEBUG, "restore vmware machine:%s. new vm_node_t", child);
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
    if (state > 1) return bRC_Error;
    // Frees the machine's node before control goes back to the root, whose endRestoreFile in turn
    // frees this one.
    vm_.reset();
    state = 1;
    context->current_node = parent;
    return bRC_OK;
}
