// The parts of the status report, as status and .status put them together. In API mode they leave out headings.
#pragma once

#include "director/console/console.h"

void list_dir_status_header(UAContext* ua); // status.cc: version, start, memory, plug-ins

// Jobs (status_jobs.cc). Each shows only what the console's access lists allow.
void list_scheduled_jobs(UAContext* ua);  // the runs of the next days, with the volumes that they would write
void llist_scheduled_jobs(UAContext* ua); // the schedules day by day
void list_running_jobs(UAContext* ua);
void list_terminated_jobs(UAContext* ua);

// Whether the record is a running job that the console may see. Under the record's lock, since its thread has named the
// record there after it has filled it.
bool is_visible_job(UAContext* ua, JCR* jcr);
