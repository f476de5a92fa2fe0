// The stretches of volumes that a job has in the catalog hold ranges of file indexes. Every file listed with another index
// would be chosen for a restore, and left out of it.
#include "director/job/backup_check.h"

#include "director/job/jobs.h"
#include "director/job/lost_files.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

static int take_stretch(void* context, int, char** row) {
    static_cast<IndexRanges*>(context)->add(static_cast<uint32_t>(str_to_uint64(row[0])),
                                            static_cast<uint32_t>(str_to_uint64(row[1])));
    return 0;
}

bool is_backup_whole(DirJcr* jcr, JobId_t JobId, int32_t BackupLocation, uint32_t written) {
    if (is_bucket(BackupLocation)) return true;
    await_catalog(jcr);
    IndexRanges held;
    LostFiles lost;
    const std::string stretches =
        "SELECT FirstIndex,LastIndex FROM JobMedia WHERE FirstIndex>0 AND JobId=" + std::to_string(JobId);
    auto find_lost = [&] {
        const IndexRanges rest = all_indexes().without(held);
        return rest.empty() || add_listed_files(jcr->db, "File", files_with_indexes(JobId, rest), lost);
    };
    if (!db_sql_query(jcr->db, stretches.c_str(), take_stretch, &held) || !find_lost()) {
        Jmsg(jcr, M_FATAL, 0, "%s", db_strerror(jcr->db));
    } else if (held.empty() && written > 0) {
        Jmsg(jcr, M_FATAL, 0, "JobId %u can't be restored: its %u files lie neither on a Volume nor in a bucket.\n",
             JobId, written);
    } else if (lost.count > 0) {
        Jmsg(jcr, M_FATAL, 0, "JobId %u can't be restored whole. No Volume holds the data of %llu of its files: %s\n",
             JobId, lost.count, lost.text().c_str());
    } else {
        return true;
    }
    return false;
}
