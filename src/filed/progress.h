// What backup and restore have in common: the transfer rate with its progress line, and what becomes of a failed access
// control list or extended attribute.
#pragma once

#include "filed/filed.h"

// Called after each block that went to its place. Every two seconds it works out the job's smoothed rate and tells the
// director how far the job is.
void report_progress(FD_JCR* jcr);

// The result of the ACL and extended-attribute code: fatal (-1), error (0) or done (1). An error is a warning with the
// text in the job's `errmsg`, the first 25 times; `errors` counts all. False: the job can't go on.
bool passes(FD_JCR* jcr, int result, uint32_t& errors);
