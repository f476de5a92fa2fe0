// Whether a backup can be restored: what the catalog lists as its files and what leads to their data agree.
#pragma once

#include "director/job/job_record.h"

// Asked at the end of every job that writes a backup, and before an earlier backup is copied or moved, since the
// copy would lack the same. `written`: the number of files that the storage daemon has stored, 0 when it isn't known.
// False: `jcr`, whose catalog is asked, has a fatal message that names the first files without data. One query answers it
// without looking at each file.
bool is_backup_whole(DirJcr* jcr, JobId_t JobId, int32_t BackupLocation, uint32_t written);
