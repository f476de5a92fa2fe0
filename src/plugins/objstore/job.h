// One job of the plug-in. A file set names objects one a line,
//
//     objstore:/ANYTHING/INSTANCE/BUCKET/OBJECT
//
// and each is an item /@OBJSTORE/INSTANCE/BUCKET/OBJECT of the backup. A restore brings it back to where it was.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <string>

#include "plugins/common/daemon.h"
#include "plugins/objstore/store_browse.h"

class ObjectNodeInfo;
struct AskingJob;

inline constexpr char ROOT[] = "/@OBJSTORE/";

enum JobType : int { NO_JOB, BACKUP_JOB, RESTORE_JOB };

struct oss_fd_context_t {
    explicit oss_fd_context_t(bpContext* context) : context(context) {}

    bpContext* const context;
    int job_type = NO_JOB;
    bool jobend = false;
    // A cancel reaches these beside the job's own thread.
    std::atomic<bool> plugin_active = false; // the job has a command for this plug-in, or is a restore
    std::atomic<bool> jobcancel = false;

    std::map<std::string, std::shared_ptr<AskingJob>> asking; // by the instance whose store is asked

    // From the current command
    Conf_Item sConf_Item;
    std::string strInsName, strBucketName, strObjectName;
    std::unique_ptr<ObjectNodeInfo> root_node; // none before the first command
};
