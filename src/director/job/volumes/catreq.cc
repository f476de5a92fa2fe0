// Answers what a job's storage daemon asks of the catalog: which volume comes next, what is known of one, its new
// counters after writing, and which stretch of it holds which files. Attributes of files are in daemons/saved_attributes.cc.
//
// No lock is held while an answer is sent: a storage daemon that doesn't read it would keep the catalog from all jobs.
#include "director/job/daemon_links.h"
#include "lib/core/system.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"
#include "lib/text/scan.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <ctime>
#include <string>

namespace {

// The storage daemon insists on all 23 fields.
void send_volume_info_to_storage_daemon(DirJcr* jcr, BSOCK* sd, const MEDIA_DBR& mr) {
    note_volume_of_job(jcr, &mr);
    char name[MAX_NAME_LENGTH];
    bstrncpy(name, mr.VolumeName);
    bash_spaces(name);
    sd->fsend("1000 OK VolName=%s VolJobs=%u VolFiles=%u VolBlocks=%u VolBytes=%llu VolMounts=%u VolErrors=%u "
              "VolWrites=%u MaxVolBytes=%llu VolCapacityBytes=%llu VolStatus=%s Slot=%d MaxVolJobs=%u MaxVolFiles=%u "
              "InChanger=%d VolReadTime=%lld VolWriteTime=%lld EndFile=%u EndBlock=%u VolParts=%u LabelType=%d "
              "MediaId=%u ScratchPoolId=%u\n",
              name, mr.VolJobs, mr.VolFiles, mr.VolBlocks, mr.VolBytes, mr.VolMounts, mr.VolErrors, mr.VolWrites,
              mr.MaxVolBytes, mr.VolCapacityBytes, mr.VolStatus, mr.Slot, mr.MaxVolJobs, mr.MaxVolFiles, mr.InChanger,
              mr.VolReadTime, mr.VolWriteTime, mr.EndFile, mr.EndBlock, mr.VolParts, mr.LabelType, mr.MediaId,
              mr.ScratchPoolId);
}

// --- What a job does with a volume ----------------------------------------------------------------------------------
// A storage daemon may be in foreign hands: what it says counts for the volumes of its own jobs alone.

bool is_count_positive(DirJcr* jcr, POOL_MEM& query) {
    uint32_t count = 0;
    return db_sql_query(jcr->db, query.c_str(), db_int_handler, &count) && count > 0;
}

// A virtual full reads and writes over one connection, and may do both in one pool.
bool has_to_read_volume(DirJcr* jcr, const MEDIA_DBR& mr) {
    if (!jcr->wstore || jcr->wjcr) return true;
    if (!jcr->source_jobs || !*jcr->source_jobs) return false;
    POOL_MEM query(PM_MESSAGE);
    Mmsg(query, "SELECT COUNT(*) FROM JobMedia WHERE MediaId=%u AND JobId IN (%s)", mr.MediaId, jcr->source_jobs);
    return is_count_positive(jcr, query);
}

// Whoever reports on a volume becomes the one that restores ask for it. One daemon may have several Storage resources, also
// with different addresses, but it takes one password from this director.
bool lies_elsewhere(const DirJcr* jcr, const MEDIA_DBR& mr) {
    for (const RES* resource = first_resource(jcr->config, R_STORAGE); resource; resource = resource->next) {
        const auto* store = reinterpret_cast<const STORE*>(resource);
        if (store->StorageId == mr.StorageId) return !bstrcmp(store->password, jcr->wstore->password);
    }
    return false;
}

bool has_place_for(const DirJcr* jcr, const MEDIA_DBR& mr) {
    return mr.PoolId == jcr->jr.PoolId && jcr->wstore && bstrcmp(mr.MediaType, jcr->wstore->mediatype);
}

// An administrator may move a volume to another pool while the job writes to it.
bool writes_volume(const DirJcr* jcr, const MEDIA_DBR& mr) {
    return mr.MediaId == jcr->written_MediaId || (has_place_for(jcr, mr) && !lies_elsewhere(jcr, mr));
}

void hand_out_volume(DirJcr* jcr, BSOCK* sd, const MEDIA_DBR& mr) {
    std::atomic_ref(jcr->written_MediaId).store(mr.MediaId);
    send_volume_info_to_storage_daemon(jcr, sd, mr);
}

// --- FindMedia ------------------------------------------------------------------------------------------------------

bool find_media(DirJcr* jcr, BSOCK* sd) {
    char job[MAX_NAME_LENGTH];
    POOL_DBR pool;
    MEDIA_DBR mr;
    int32_t index;
    if (bsscanf(sd->msg, "CatReq Job=%127s FindMedia=%d pool_name=%127s media_type=%127s\n", job, &index, pool.Name,
                mr.MediaType) != 4) {
        return false;
    }
    unbash_spaces(pool.Name);
    bool found = false;
    if (!db_get_pool_record(jcr, jcr->db, &pool)) {
        Jmsg(jcr, M_WARNING, 0, "Pool \"%s\" not found for SD find media request.\n", pool.Name);
    } else if (pool.PoolId != jcr->jr.PoolId) { // it would use up the volumes of others
        Jmsg(jcr, M_ERROR, 0, "The Storage daemon wants a Volume of Pool \"%s\", which isn't the job's. Refused.\n",
             pool.Name);
    } else if (index > 0) {
        mr.PoolId = pool.PoolId;
        mr.ScratchPoolId = pool.ScratchPoolId;
        found = find_next_volume_for_append(jcr, &mr, index, true, true);
    }
    if (found) {
        hand_out_volume(jcr, sd, mr);
    } else {
        sd->fsend("1901 No Media.\n");
    }
    return true;
}

// --- GetVolInfo -----------------------------------------------------------------------------------------------------

const char* reason_not_to_write(DirJcr* jcr, MEDIA_DBR* mr) {
    if (mr->PoolId != jcr->jr.PoolId) return "not in Pool";
    if (!jcr->wstore || !bstrcmp(mr->MediaType, jcr->wstore->mediatype)) return "not correct MediaType";
    const char* reason = nullptr;
    check_if_volume_valid_or_recyclable(jcr, mr, &reason);
    return reason;
}

bool get_volume_info(DirJcr* jcr, BSOCK* sd) {
    char job[MAX_NAME_LENGTH];
    MEDIA_DBR mr;
    int32_t writing;
    if (bsscanf(sd->msg, "CatReq Job=%127s GetVolInfo VolName=%127s write=%d\n", job, mr.VolumeName, &writing) != 3) {
        return false;
    }
    unbash_spaces(mr.VolumeName);
    if (!db_get_media_record(jcr, jcr->db, &mr)) {
        sd->fsend("1997 Volume \"%s\" not in catalog.\n", mr.VolumeName);
        return true;
    }
    // First, as the other answer may free the volume.
    const char* reason = mr.Enabled != 1 ? "is not Enabled" : writing ? reason_not_to_write(jcr, &mr) : nullptr;
    if (reason) {
        sd->fsend("1998 Volume \"%s\" catalog status is %s, %s.\n", mr.VolumeName, mr.VolStatus, reason);
    } else if (writing) {
        hand_out_volume(jcr, sd, mr);
    } else {
        send_volume_info_to_storage_daemon(jcr, sd, mr);
    }
    return true;
}

// --- UpdateMedia ----------------------------------------------------------------------------------------------------

struct VolumeReport {
    char VolumeName[MAX_NAME_LENGTH];
    uint32_t VolJobs, VolFiles, VolBlocks;
    uint64 VolBytes;
    uint32_t VolMounts, VolErrors;
    uint64 VolWrites;
    uint64 MaxVolBytes; // the catalog's own value counts
    utime_t EndTime;
    char VolStatus[20];
    int32_t Slot, relabel, InChanger;
    int64 VolReadTime, VolWriteTime;
    utime_t VolFirstWritten;
    uint32_t VolParts;
};

bool scan_volume_report(const char* message, VolumeReport* r) {
    char job[MAX_NAME_LENGTH];
    return bsscanf(message,
                   "CatReq Job=%127s UpdateMedia VolName=%127s VolJobs=%u VolFiles=%u VolBlocks=%u VolBytes=%lld "
                   "VolMounts=%u VolErrors=%u VolWrites=%lld MaxVolBytes=%lld EndTime=%lld VolStatus=%10s Slot=%d "
                   "relabel=%d InChanger=%d VolReadTime=%lld VolWriteTime=%lld VolFirstWritten=%lld VolParts=%u\n",
                   job, r->VolumeName, &r->VolJobs, &r->VolFiles, &r->VolBlocks, &r->VolBytes, &r->VolMounts,
                   &r->VolErrors, &r->VolWrites, &r->MaxVolBytes, &r->EndTime, r->VolStatus, &r->Slot, &r->relabel,
                   &r->InChanger, &r->VolReadTime, &r->VolWriteTime, &r->VolFirstWritten, &r->VolParts) == 19;
}

bool is_one_of(const char* status, std::initializer_list<const char*> statuses) {
    return std::any_of(statuses.begin(), statuses.end(), [&](const char* one) { return strcmp(status, one) == 0; });
}

// The daemon's view is as old as its job. It says what became of a volume that was open to it, or that a closed one is
// damaged; a volume that an administrator has closed or protected meanwhile stays so, and only the director purges.
void take_status(const VolumeReport& report, MEDIA_DBR* mr) {
    const bool was_open = is_one_of(mr->VolStatus, {"Append", "Recycle", "Purged"});
    const bool is_known = is_one_of(report.VolStatus, {"Append", "Full", "Used", "Error"});
    const bool is_damaged = strcmp(report.VolStatus, "Error") == 0 && is_one_of(mr->VolStatus, {"Full", "Used"});
    if ((was_open && is_known) || is_damaged) bstrncpy(mr->VolStatus, report.VolStatus);
}

// A virtual full may write to a volume that it has read, or needn't read after all: then there is more on it than the
// catalog knows, or it is full.
bool is_reading_report(DirJcr* jcr, const VolumeReport& report, const MEDIA_DBR& mr) {
    const bool has_ended = report.VolBlocks == mr.VolBlocks && strcmp(report.VolStatus, "Append") != 0;
    const bool is_written = mr.MediaId == jcr->written_MediaId && (report.VolBlocks > mr.VolBlocks || has_ended);
    return !is_written && has_to_read_volume(jcr, mr);
}

// Of a volume that the job writes. Its times are of this daemon's clock, by which they are judged: the volume that a storage
// daemon with a wrong one has just written would look like the oldest, and be purged.
void take_volume_report(DirJcr* jcr, const VolumeReport& report, MEDIA_DBR* mr) {
    const utime_t job_start = jcr->start_time, now = time(nullptr);
    if (mr->FirstWritten == 0) {
        mr->FirstWritten = report.VolFirstWritten ? now : job_start;
        mr->set_first_written = true;
    }
    uint32_t files = report.VolFiles;
    if (report.relabel || mr->LabelDate == 0) {
        mr->LabelDate = job_start;
        mr->set_label_date = true;
        if (mr->InitialWrite == 0) mr->InitialWrite = job_start;
    } else if (files < mr->VolFiles) {
        Qmsg(jcr, M_INFO, 0, "Attempt to set Volume Files from %u to %u for Volume \"%s\". Ignored.\n", mr->VolFiles,
             files, mr->VolumeName);
        files = mr->VolFiles;
    }
    if (report.VolBlocks != mr->VolBlocks && report.EndTime) mr->LastWritten = now;
    if (report.VolWrites > mr->VolWrites) set_storageid_in_mr(jcr->wstore, mr);
    mr->VolJobs = report.VolJobs;
    mr->VolFiles = files;
    mr->VolBlocks = report.VolBlocks;
    mr->VolBytes = report.VolBytes;
    mr->VolMounts = report.VolMounts;
    mr->VolErrors = report.VolErrors;
    mr->VolWrites = static_cast<uint32_t>(report.VolWrites);
    // Where it lies is the director's to say; the daemon knows when it isn't there.
    if (!report.InChanger && report.Slot == mr->Slot) mr->InChanger = 0;
    mr->VolParts = static_cast<int32_t>(report.VolParts);
    take_status(report, mr);
    mr->VolReadTime = report.VolReadTime;
    mr->VolWriteTime = report.VolWriteTime;
}

// Reading changes nothing else, and of two readers each knows only its own part.
bool take_reading_report(DirJcr* jcr, const VolumeReport& report, MEDIA_DBR* mr) {
    std::string storages;
    for (const STORE* store : items_of<STORE>(jcr->rstorage)) {
        storages += (storages.empty() ? "" : ",") + std::to_string(store->StorageId);
    }
    if (storages.empty()) return true;
    POOL_MEM update(PM_MESSAGE);
    Mmsg(update,
         "UPDATE Media SET VolMounts=GREATEST(VolMounts,%u),VolErrors=GREATEST(VolErrors,%u),"
         "VolReadTime=GREATEST(VolReadTime,%lld) WHERE MediaId=%u AND StorageId IN (%s)",
         report.VolMounts, report.VolErrors, report.VolReadTime, mr->MediaId, storages.c_str());
    return db_sql_query(jcr->db, update.c_str()) && db_get_media_record(jcr, jcr->db, mr);
}

bool take_writing_report(DirJcr* jcr, const VolumeReport& report, MEDIA_DBR* mr) {
    take_volume_report(jcr, report, mr);
    if (!db_update_media_record(jcr, jcr->db, mr)) return false;
    has_volume_expired(jcr, mr);
    return true;
}

bool update_media(DirJcr* jcr, BSOCK* sd) {
    VolumeReport report;
    if (!scan_volume_report(sd->msg, &report)) return false;
    unbash_spaces(report.VolumeName);
    MEDIA_DBR mr;
    bstrncpy(mr.VolumeName, report.VolumeName);

    // Nobody else may change the volume between the reading and the writing.
    CatalogLock lock(jcr->db);
    if (!db_get_media_record(jcr, jcr->db, &mr)) {
        std::string reason = db_strerror(jcr->db);
        lock.unlock();
        if (!jcr->wstore) { // what a bootstrap file restores may be older than the catalog: nothing is to be noted
            take_volume_report(jcr, report, &mr);
            send_volume_info_to_storage_daemon(jcr, sd, mr);
            return true;
        }
        Jmsg(jcr, M_ERROR, 0, "Unable to get Media record for Volume %s: ERR=%s\n", report.VolumeName, reason.c_str());
        sd->fsend("1991 Catalog Request for vol=%s failed: %s", report.VolumeName, reason.c_str());
        return true;
    }
    const bool is_read = is_reading_report(jcr, report, mr);
    if (!is_read && !writes_volume(jcr, mr)) {
        lock.unlock();
        // A job that ends reports on what its device has by then. That may have been given to another job, which will say
        // what is to be noted.
        if (has_place_for(jcr, mr)) {
            send_volume_info_to_storage_daemon(jcr, sd, mr);
            return true;
        }
        Jmsg(jcr, M_ERROR, 0, "The Storage daemon reported on Volume \"%s\", which isn't the job's. Ignored.\n",
             mr.VolumeName);
        sd->fsend("1991 Catalog Request for vol=%s failed: the Volume isn't the job's.\n", mr.VolumeName);
        return true;
    }
    if (!(is_read ? take_reading_report(jcr, report, &mr) : take_writing_report(jcr, report, &mr))) {
        std::string reason = db_strerror(jcr->db);
        lock.unlock();
        Jmsg(jcr, M_FATAL, 0, "Catalog error updating Media record. %s", reason.c_str());
        sd->fsend("1993 Update Media error\n");
        PMSG(0, "1993 Update Media error\n");
        return true;
    }
    lock.unlock();
    send_volume_info_to_storage_daemon(jcr, sd, mr);
    return true;
}

// --- CreateJobMedia -------------------------------------------------------------------------------------------------

// Whoever restores the job would get what lies there: another volume's files, or those of another job whose session the
// daemon has given to this one.
bool may_have_data_on(DirJcr* jcr, const JOBMEDIA_DBR& jm) {
    MEDIA_DBR mr;
    mr.MediaId = jm.MediaId;
    if (!db_get_media_record(jcr, jcr->db, &mr) || !writes_volume(jcr, mr)) return false;
    if (jcr->VolSessionId == 0) return true;
    POOL_MEM query(PM_MESSAGE);
    // Asked once for each job and volume: it means a look at all that lies there.
    Mmsg(query, "SELECT 1 FROM JobMedia WHERE JobId=%u AND MediaId=%u LIMIT 1", jm.JobId, jm.MediaId);
    if (is_count_positive(jcr, query)) return true;
    Mmsg(query,
         "SELECT COUNT(*) FROM JobMedia JOIN Job USING (JobId) WHERE MediaId=%u AND JobId<>%u AND VolSessionId=%u AND "
         "VolSessionTime=%u",
         jm.MediaId, jm.JobId, jcr->VolSessionId, jcr->VolSessionTime);
    return !is_count_positive(jcr, query);
}

bool create_jobmedia(DirJcr* jcr, BSOCK* sd) {
    char job[MAX_NAME_LENGTH];
    JOBMEDIA_DBR jm;
    int32_t copy;
    int32_t strip;
    uint64 media_id;
    if (bsscanf(sd->msg,
                "CatReq Job=%127s CreateJobMedia  FirstIndex=%u LastIndex=%u StartFile=%u EndFile=%u  StartBlock=%u "
                "EndBlock=%u Copy=%d Strip=%d MediaId=%lld\n",
                job, &jm.FirstIndex, &jm.LastIndex, &jm.StartFile, &jm.EndFile, &jm.StartBlock, &jm.EndBlock, &copy,
                &strip, &media_id) != 10) {
        return false;
    }
    jm.JobId = jcr->wjcr ? jcr->wjcr->JobId : jcr->JobId;
    jm.MediaId = static_cast<DBId_t>(media_id);
    if (!may_have_data_on(jcr, jm)) {
        Jmsg(jcr, M_FATAL, 0,
             "The Storage daemon says that the job's data lie on a Volume or in a session of others.\n");
        sd->fsend("1992 Create JobMedia error\n");
    } else if (jm.LastIndex == 0 || db_create_jobmedia_record(jcr, jcr->db, &jm)) { // without a file it keeps no volume
        sd->fsend("1000 OK CreateJobMedia\n");
    } else {
        Jmsg(jcr, M_FATAL, 0, "Catalog error creating JobMedia record. %s", db_strerror(jcr->db));
        sd->fsend("1992 Create JobMedia error\n");
    }
    return true;
}

} // namespace

void catalog_request(DirJcr* jcr, BSOCK* socket) {
    std::string request;
    if (!jcr->db) {
        request = socket->msg;
        Jmsg(jcr, M_FATAL, 0, "Invalid Catalog request; DB not open: %s", request.c_str());
    } else if (!find_media(jcr, socket) && !get_volume_info(jcr, socket) && !update_media(jcr, socket) &&
               !create_jobmedia(jcr, socket)) {
        request = socket->msg;
        Jmsg(jcr, M_FATAL, 0, "Invalid Catalog request: %s", request.c_str());
    }
    if (!request.empty()) socket->fsend("1990 Invalid Catalog Request: %s", request.c_str());
    dequeue_messages(jcr); // what was only queued while the catalog was locked
}
