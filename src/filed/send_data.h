// The data record of one file: reading its blocks, digesting, compressing and sending them.
#pragma once

#include "filed/filed.h"

// Memory for a backup's blocks: fills the job's `buf_size`, `big_buf` and `compress_buf`. The first follows from the
// storage connection's buffer.
void new_data_buffers(FD_JCR* jcr, int32_t buffer_size);
void free_data_buffers(FD_JCR* jcr); // ends the digest thread and the deflate stream too

// Sends what ff->bfd is open for, as one record. A read error ends the record and is reported, and the file counts as
// saved. False: the job can't go on; it has a message, or was cancelled. The last argument is always null: nothing is
// signed.
bool send_data(FD_JCR* jcr, int stream, FF_PKT* ff, Digest* digest, Digest* signing_digest);

// Reports that the storage connection failed, unless the job ended first, which breaks it too. Always false.
bool report_send_error(FD_JCR* jcr);
