// Access control lists and extended attributes of saved files. Each file's travel to the storage daemon as records of
// their own, behind its data, and come back to be set on the restored file, whose name is the job's `last_fname`.
//
// This build has no reader and writer for them yet: the first request of a job gives a warning, and every call then
// answers that it is done without having sent or set anything.
#pragma once

#include <cstdint>

#include "lib/core/types.h"

struct FD_JCR;

// Results. An error's text is in the job's `errmsg`; after a fatal one the storage connection is gone.
enum bacl_exit_code : int { bacl_exit_fatal = -1, bacl_exit_error = 0, bacl_exit_ok = 1 };
enum bxattr_exit_code : int { bxattr_exit_fatal = -1, bxattr_exit_error = 0, bxattr_exit_ok = 1 };

// Working data of one job, owned by its data path: made before the first file, freed after the last.
struct acl_data_t {
    uint32_t flags;       // what `current_dev` supports
    uint32_t current_dev; // device that the flags hold for
    uint32_t nr_errors;
    uint32_t content_length;
    POOLMEM* content;
};
struct xattr_data_t {
    uint32_t flags;
    uint32_t current_dev;
    uint32_t nr_errors;
    uint32_t nr_saved;
    uint32_t content_length;
    POOLMEM* content;
};
void new_acl_and_xattr_data(FD_JCR* jcr); // fills jcr->acl_data and jcr->xattr_data
void free_acl_and_xattr_data(FD_JCR* jcr);

bacl_exit_code build_acl_streams(FD_JCR* jcr, FF_PKT* ff);
bacl_exit_code parse_acl_streams(FD_JCR* jcr, int32_t stream, char* content, uint32_t content_length);
bxattr_exit_code build_xattr_streams(FD_JCR* jcr, FF_PKT* ff);
bxattr_exit_code parse_xattr_streams(FD_JCR* jcr, int32_t stream, char* content, uint32_t content_length);
