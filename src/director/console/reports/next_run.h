// What a Job will do next: the coming runs of its schedule, and a record for one of them in which the director can look
// for the volume that it would write. Nothing is queued or run.
#pragma once

#include "director/console/console.h"

inline constexpr utime_t DAY = 86400;

// The first Run line behind `run` (null: of the whole schedule) that is due within `ndays` days, and when; null when
// there is none.
RUN* find_next_run(RUN* run, JOB* job, utime_t& runtime, int ndays);

int32_t level_of_run(const JOB* job, const RUN* run);

// Where the run's backup goes: a pool for its level comes before the pool of the Run line and that of the Job.
POOL* pool_of_run(const JOB* job, const RUN* run);

// Prepares the record as if the Job ran now, with its catalog open and its pool's row there. `pool` may be null. False:
// the record has a message.
bool complete_jcr_for_job(DirJcr* jcr, JOB* job, POOL* pool);

// The volume that this run of the Job would append to, in the record's pool. `store`: where it would write; may be
// null.
bool find_volume_for_run(DirJcr* jcr, STORE* store, MEDIA_DBR* mr, bool prune);
