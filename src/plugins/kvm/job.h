// What the plug-in keeps of a job of the daemon, on that job's thread. Only `cancelled` and the stop of its commands come
// from others.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "plugins/common/daemon.h"
#include "plugins/common/job_end.h"

class VirtualizeMain;
class MachineRestore;

static constexpr char ITEM_ROOT[] = "/@VIRTUAL/"; // of the names of all that is saved

struct virtualize_fd_context_t {
    bpContext* context = nullptr;
    std::vector<std::string> path_bits; // of the command: the root, the driver type, the machines
    int JobId = 0;
    int job_type = 0; // 1: backup, 2: restore
    int job_level = 0;
    bool plugin_active = false; // the job has a command or options for this plug-in
    std::atomic<bool> jobcancel = false;
    JobEnd end;
    std::unique_ptr<VirtualizeMain> m_VirtualizeMain;
    std::unique_ptr<MachineRestore> restore;
};

// Ends an operation on the current item.
inline bRC answer_io(io_pkt* io, int status, int error = 0) {
    io->status = status;
    io->io_errno = error;
    return status < 0 ? bRC_Error : bRC_OK;
}
