// Bootstrap records: which files of which jobs are wanted, and where they lie. Restore commands and jobs that read
// volumes collect their choice in a chain of them. bsr_file.cc writes them down.
#include <algorithm>
#include <climits>

#include "director/console/console.h"
#include "director/job/bootstrap.h"
#include "lib/core/memory.h"
#include "lib/text/numbers.h"

namespace {

RBSR_RANGE* new_range(int32_t first, int32_t last, RBSR_RANGE* next) {
    RBSR_RANGE* range = new_findex();
    range->first = first;
    range->last = last;
    range->next = next;
    return range;
}

void free_ranges(RBSR_RANGE* range) {
    while (range) {
        RBSR_RANGE* next = range->next;
        bfree(range);
        range = next;
    }
}

// The record of the job, appended when it is new. An empty head takes the first job.
RBSR* record_of(RBSR* head, JobId_t JobId) {
    // Shortcut for runs of the same job. last_range is kept, since it belongs to this very record.
    if (head->last_record && head->last_record->JobId == JobId) return head->last_record;
    RBSR* record = head;
    // A head without ranges takes this job's id, so the loop below stops at the head at once.
    if (!head->FileIndexes) head->JobId = JobId;
    while (record->JobId != JobId && record->next) record = record->next;
    if (record->JobId != JobId) {
        record = record->next = new_bsr();
        record->JobId = JobId;
        // Each record needs its own copy, because free_bsr releases the expression of each.
        if (head->fileregex) record->fileregex = bstrdup(head->fileregex);
    }
    head->last_record = record;
    // The remembered range lies in another record's list, and insert_index would splice the index
    // into that one.
    head->last_range = nullptr;
    return record;
}

// Puts the index into the sorted ranges and returns the one that holds it. `near` is null or a range of the record:
// most indexes come in order, so the search begins there when it can.
RBSR_RANGE* insert_index(RBSR* record, RBSR_RANGE* near, int32_t index) {
    RBSR_RANGE* before = near && near->first <= index ? near : nullptr; // becomes the last one that begins by then
    RBSR_RANGE* after = before ? before->next : record->FileIndexes;
    for (; after && after->first <= index; after = after->next) before = after;
    // A duplicate changes nothing. Behind this line before->last is less than the index, so adding
    // 1 to it can't overflow.
    if (before && index <= before->last) return before;

    bool extends_before = before && before->last + 1 == index;
    bool extends_after = after && after->first - 1 == index;
    if (extends_before) {
        before->last = index;
        // The index closes a gap: with 1-3 and 5-7, index 4 makes the first 1-7 and frees the
        // second. The freed one can be `near`, so the caller must keep the returned range in its
        // place.
        if (extends_after) {
            before->last = after->last;
            before->next = after->next;
            bfree(after);
        }
        return before;
    }
    if (extends_after) {
        after->first = index;
        return after;
    }
    // `link` is whichever pointer leads to the place, so an empty list and a new first range need
    // no case of their own.
    RBSR_RANGE*& link = before ? before->next : record->FileIndexes;
    return link = new_range(index, index, after);
}

} // namespace

RBSR* new_bsr() {
    return static_cast<RBSR*>(bcalloc(1, sizeof(RBSR)));
}

RBSR_RANGE* new_findex() {
    return static_cast<RBSR_RANGE*>(bcalloc(1, sizeof(RBSR_RANGE)));
}

void free_bsr(RBSR* bsr) {
    while (bsr) {
        RBSR* next = bsr->next;
        free_ranges(bsr->FileIndexes);
        if (bsr->VolParams) bfree(bsr->VolParams);
        if (bsr->fileregex) bfree(bsr->fileregex);
        // Made with new in add_linked_data, so it needs delete where its neighbours take bfree.
        delete bsr->linked_data;
        bfree(bsr);
        bsr = next;
    }
}

void add_findex(RBSR* bsr, uint32_t JobId, int32_t findex) {
    if (findex == 0) return; // deleted in the meantime
    RBSR* record = record_of(bsr, JobId);
    bsr->last_range = insert_index(record, bsr->last_range, findex);
}

void add_chosen(RBSR* bsr, std::vector<SavedFile> files) {
    // Sorted by job, then by index, so that the shortcuts of record_of and insert_index work:
    // (7,9), (5,2), (7,3) become (5,2), (7,3), (7,9).
    std::ranges::sort(files);
    for (const SavedFile& file : files) add_findex(bsr, file.JobId, file.FileIndex);
}

void add_linked_data(RBSR* bsr, uint32_t JobId, int32_t findex, const std::string& link) {
    add_findex(bsr, JobId, findex);
    RBSR* record = record_of(bsr, JobId);
    if (!record->linked_data) record->linked_data = new std::map<int32_t, std::string>;
    // try_emplace keeps a link that is already there: "/a" and then "/b" leaves "/a". An empty
    // link clears the name, and since the entry remains, a later "/c" can't fill it again.
    std::string& name = record->linked_data->try_emplace(findex, link).first->second;
    if (link.empty()) name.clear();
}

// One range from 1 to INT_MAX replaces what was chosen of the job, so the number of its files
// needn't be known. Indexes added later fall into it. last_range must follow, as it may have
// pointed to a freed range.
void add_findex_all(RBSR* bsr, uint32_t JobId) {
    RBSR* record = record_of(bsr, JobId);
    free_ranges(record->FileIndexes);
    record->FileIndexes = new_range(1, INT_MAX, nullptr);
    bsr->last_range = record->FileIndexes;
}

static int take_base_file(void* context, int, char** row) {
    add_findex(static_cast<RBSR*>(context), static_cast<uint32_t>(str_to_uint64(row[0])),
               static_cast<int32_t>(str_to_int64(row[1])));
    return 0;
}

bool add_base_files(B_DB* db, RBSR* bsr, const char* jobs, const char* bases) {
    // Without base jobs the query would have an empty IN list, which isn't standard SQL.
    if (!*bases) return true;
    const std::string query = std::string("SELECT BaseJobId,FileIndex FROM BaseFiles WHERE JobId IN (") + jobs +
                              ") AND BaseJobId IN (" + bases + ") ORDER BY JobId,BaseJobId,FileIndex";
    return db_sql_query(db, query.c_str(), take_base_file, bsr);
}

// Stops at the first failure, of which the console is told. The records behind it stay incomplete,
// so the chain must not be written then.
bool complete_bsr(UAContext* ua, RBSR* bsr) {
    for (; bsr; bsr = bsr->next) {
        JOB_DBR job;
        job.JobId = bsr->JobId;
        if (!db_get_job_record(ua->jcr, ua->db, &job)) {
            ua->error_msg("Unable to get Job record. ERR=%s\n", db_strerror(ua->db));
            return false;
        }
        bsr->VolSessionId = job.VolSessionId;
        bsr->VolSessionTime = job.VolSessionTime;
        bsr->NumVolParams = 0;
        // Drops what an earlier call found, so that completing a chain again doesn't leak its
        // stretches.
        if (bsr->VolParams) bfree_and_null(bsr->VolParams);
        // A job without files has no stretches to ask for; with NumVolParams at 0, BlockWriter
        // writes nothing for it.
        if (job.JobFiles == 0) continue;
        if (job.BackupLocation == LOCATION_OSS || job.BackupLocation == LOCATION_S3) {
            ua->error_msg("JobId %u lies in a bucket, which can't be read here. Restore it, and what belongs to it, "
                          "Job by Job with the management console (RestoreReq), the oldest first. A single file comes "
                          "back in place with\n"
                          "orarestore restoreclient=CLIENT backupclient=CLIENT storage=STORAGE include=/PATH\n",
                          job.JobId);
            return false;
        }
        bsr->NumVolParams = db_get_job_volume_parameters(ua->jcr, ua->db, bsr->JobId, &bsr->VolParams);
        // The job has files at this point, so finding no stretch counts as a failure.
        if (bsr->NumVolParams == 0) {
            ua->error_msg("Unable to get Job Volume Parameters. ERR=%s\n", db_strerror(ua->db));
            if (bsr->VolParams) bfree_and_null(bsr->VolParams);
            return false;
        }
    }
    return true;
}
