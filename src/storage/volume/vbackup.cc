// Backups from volume to volume aren't there yet: such a job ends as failed and says so.
#include <ctime>

#include "storage/daemon/sd_plugins.h"
#include "storage/storage.h"
#include "storage/volume/movers.h"

bool do_vbackup(SD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    Jmsg(jcr, M_FATAL, 0, "Backups from Volume to Volume are not available in this Storage daemon.\n");
    jcr->end_time = time(nullptr);
    dequeue_messages(jcr);
    generate_daemon_event(jcr, "JobEnd");
    generate_plugin_event(jcr, bsdEventJobEnd);
    dir->fsend("3099 Job %s end JobStatus=%d JobFiles=%d JobBytes=%llu JobErrors=%u\n", jcr->Job, jcr->getJobStatus(),
               jcr->JobFiles.get(), jcr->JobBytes.get(), jcr->JobErrors.get());
    dir->signal(BNET_EOD);
    free_plugins(jcr);
    return false;
}
