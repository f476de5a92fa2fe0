// Files that jobs read and write, above all the bootstrap file, which says what a job is to read from its volumes.
#pragma once

#include <cstdio>
#include <memory>

#include "director/job/job_record.h"

struct CloseFile {
    void operator()(FILE* file) const { fclose(file); }
};
using File = std::unique_ptr<FILE, CloseFile>;

// jcr->RestoreBootstrap for reading. Null: the job has failed and has a message.
File open_bootstrap_file(DirJcr* jcr);
