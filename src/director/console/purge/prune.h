// Pruning: what may leave the catalog because its retention is over. What the director's jobs use of it stands in
// console.h.
#pragma once

#include "director/console/purge/purge.h"

// These two fail without a message when neither a pool nor a client gives a period.
bool prune_files(UAContext* ua, CLIENT* client, POOL* pool); // file records of old jobs
bool prune_jobs(UAContext* ua, CLIENT* client, POOL* pool, int job_type);
bool prune_stats(UAContext* ua, utime_t retention); // the job history

// Adds to the list the jobs that prune_volume() would remove now. The length of the list without jobs that are running, which are
// taken out; -1 after a message.
int get_prune_list_for_volume(UAContext* ua, MEDIA_DBR* mr, del_ctx* jobs, const std::string& others = "");
