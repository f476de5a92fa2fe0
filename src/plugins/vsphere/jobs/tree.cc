// The two upper levels of the tree: see job.h.
#include <algorithm>

#include "plugins/vsphere/jobs/build.h"
#include "plugins/vsphere/jobs/targets.h"

static const char ROOT_NAME[] = "@VMWARE";

vmware_fd_context_t::vmware_fd_context_t(bpContext* context)
    : context(context), restore(build::RESTORE_TEXTS, build::new_session) {}

vmware_fd_context_t::~vmware_fd_context_t() {
    delete root_node;
    restore.finish(context);
}

static std::vector<std::string> fields_of(const vmware_fd_context_t* context, size_t part) {
    return part < context->path_bits.size() ? build::read_fields(context->path_bits[part]) : std::vector<std::string>();
}

// --- Root --------------------------------------------------------------------------------------------------------------------

// The policy, the host and its login, which only the store knows.
bRC root_node_t::read_target(vmware_fd_context_t* context) {
    state = FAILED;
    if (name != ROOT_NAME) {
        JOB_MESSAGE(context->context, JOB_ERROR, "%s", build::WRONG_ROOT);
        return bRC_Error;
    }
    const std::vector<std::string> fields = fields_of(context, 1); // policy, host, and two that aren't used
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
        JOB_MESSAGE(context->context, build::RESTORE.error_type, "%s", build::WRONG_RESTORE_ROOT);
        PLUGIN_LOG(PL_ERROR, "VMLog: Invalid restore path specified, must start with '/@VMWARE/'");
        state = FAILED;
        return bRC_Error;
    }
    const char* child = name_of_child(context);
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

bRC service_node_t::read_list(vmware_fd_context_t* context) {
    std::vector<std::string> machines = fields_of(context, 2);
    for (auto each = machines.begin(); each != machines.end();) // one that is listed again
        each = std::find(machines.begin(), each, *each) == each ? each + 1 : machines.erase(each);
    if (!build::start_list(context, machines)) {
        state = FAILED;
        return bRC_Error;
    }
    std::string base;
    GetClientBasePath(base);
    CreateDir(base + "data");
    context->strPolicyBasePath = base + "data/" + context->strPolicyName;
    CreateDir(context->strPolicyBasePath);
    PLUGIN_LOG(PL_DEBUG, "VMLog: context->strPolicyBasePath:%s.", context->strPolicyBasePath.c_str());
    state = 1;
    return bRC_OK;
}

static void report_no_success(vmware_fd_context_t* context) {
    if (context->vm_failed && !context->vm_succeeded)
        JOB_MESSAGE(context->context, JOB_FATAL, "VMLog: No virtual machine backup was successful.\n");
}

bRC service_node_t::startBackupFile(vmware_fd_context_t* context, save_pkt* sp) {
    if (state == 0 && read_list(context) != bRC_OK) return bRC_Error;
    if (state == 1) {
        if (!next_.empty() || build::next_machine(context, next_)) {
            PLUGIN_LOG(PL_DEBUG, "VMLog: To backup VM:%s.", next_.c_str());
            vm_.reset(); // ends the session of the one before, and its snapshot
            vm_ = build::new_machine(next_.c_str(), this);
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
        if (!build::next_machine(context, next_)) {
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
        PLUGIN_LOG(PL_DEBUG, "restore vmware machine:%s.", child);
        vm_ = build::new_machine(child, this);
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
    vm_.reset();
    state = 1;
    context->current_node = parent;
    return bRC_OK;
}
