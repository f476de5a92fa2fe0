// The file tree of a backup, "/@SBTLINK/INSTANCE/PIECE": an instance's folder holds a file for each backup piece, whose data
// comes from and goes to the pipe of that name (namepipe.h). Every piece is followed by the folder's own record.
#pragma once

#include <memory>

#include "plugins/oracle/context.h"
#include "plugins/oracle/namepipe.h"

class instance_node_t;

class root_node_t : public OracleNode {
public:
    explicit root_node_t(const char* name);
    ~root_node_t() override;

    bRC startBackupFile(sbtlink_fd_context_t* context, save_pkt* sp) override;
    bRC endBackupFile(sbtlink_fd_context_t* context) override;
    bRC createFile(sbtlink_fd_context_t* context, restore_pkt* rp) override;
    bRC endRestoreFile(sbtlink_fd_context_t* context) override;

private:
    std::unique_ptr<instance_node_t> instance_node;
};
