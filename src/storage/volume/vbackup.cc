// Backups from volume to volume aren't there yet: such a job ends as failed and says so.
#include "storage/daemon/commands.h"
#include "storage/storage.h"
#include "storage/volume/movers.h"

bool do_vbackup(SD_JCR* jcr) {
    Jmsg(jcr, M_FATAL, 0, "Backups from Volume to Volume are not available in this Storage daemon.\n");
    report_job_end(jcr);
    return false;
}
