// What the next backup of an instance may build on, and what may be deleted: nothing of a backup before the catalog has every job
// that has a part in it. RMAN itself believes its pieces to be safe as soon as they are written.
#pragma once

#include "plugins/oracle/piece_map.h"

// The level for the job's script. After a backup that wasn't whole it is a full one, whatever the job asked for.
int level_to_run(sbtlink_fd_context_t* context);

// Call it before the script runs: until the work that it returns is done, the backup isn't whole. That also deletes the
// archived logs, if the job's options say so. None after a fatal message: nobody would know of a backup that isn't whole.
WhenWhole begin_backup(const sbtlink_fd_context_t* context);
