// The data record of one file: reading its blocks, digesting, compressing and sending them.
#pragma once

#include "filed/backup/record_batch.h"
#include "filed/filed.h"

// In which a backup reads files, when the storage connection's buffer has this size.
int32_t block_size(int32_t buffer_size);

// Memory for a backup's blocks and records: fills the job's `buf_size`, `big_buf`, `compress_buf` and `record_batch`.
// The first follows from the storage connection's buffer.
void new_data_buffers(FD_JCR* jcr, int32_t buffer_size);
void free_data_buffers(FD_JCR* jcr); // ends the digest thread and the deflate stream too

enum class Sent {
    whole,
    stale, // the file was shorter than its attributes say, or its server has another one by now; like `cut`, the
           // record must be taken back
    cut,   // a read error ended the record and was reported: nobody may take it for the file (withdraw_attributes)
    failed // the job can't go on; it has a message, or was cancelled
};

// Sends what ff->bfd is open for, as one record.
Sent send_data(FD_JCR* jcr, int stream, FF_PKT* ff, Digest* digest);

// The same for a file that fits into one block, with its digest (STREAM_NONE: none), which another thread makes while
// the job goes on. Not for a file whose digest is wanted back.
bool is_small_file(const FD_JCR* jcr, const FF_PKT* ff);
Sent send_small_file(FD_JCR* jcr, int stream, FF_PKT* ff, int digest_stream);

inline constexpr int32_t RECORD_HEAD = 100; // room that a record's own messages take, or a whole digest record

// Begins a record in the job's batch, with room for the messages that follow in it.
bool begin_record(FD_JCR* jcr, int32_t FileIndex, int stream, int64 size, int32_t room);

// Sends a whole record of one message, a few bytes or many. False after a message.
bool send_record(FD_JCR* jcr, int32_t FileIndex, int stream, const char* bytes, uint32_t length);

// Takes back the attributes that were sent last, before their digest: the file's name with type FT_TAKEN_BACK under the
// same file index. The catalog then keeps what it knows from earlier jobs, and an accurate job takes the file again.
// (send_attrs.cc)
bool withdraw_attributes(FD_JCR* jcr, FF_PKT* ff);

// Reports that the storage connection failed, unless the job ended first, which breaks it too. Always false.
bool report_send_error(FD_JCR* jcr);
