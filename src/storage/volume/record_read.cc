// Records taken out of a block that was read and checked, and put together again when they lie in several. Which record
// object a block's session uses, and what becomes of the records, is the reader's business (read_records.cc).
#include <cstdlib>
#include <cstring>

#include "lib/text/codec.h"
#include "storage/storage.h"

static constexpr int debug = 200;

// Nothing behind this point of the block can be used.
static bool end_of_block(DEV_BLOCK* block, DEV_RECORD* record) {
    record->state_bits |= REC_NOHDR | REC_EMPTY;
    empty_block(block);
    return false;
}

// The header continues the record in progress. A block that is missing in between shows in the bytes still to come.
static bool continues(const DEV_RECORD* record, int32_t file_index, int32_t stream) {
    return stream < 0 && stream == -record->Stream && record->FileIndex == file_index &&
           record->remainder == record->piece_len;
}

// The reader keeps no record in progress that it doesn't want, so this one is missed.
static void report_missing_end(DCR* dcr, const DEV_RECORD* record) {
    if (record->is_headless) return;
    Qmsg(dcr->jcr, M_ERROR, 0, "Volume data error at %u:%u! The end of a record is missing, FileIndex=%d Stream=%d.\n",
         record->File, record->Block, record->FileIndex, record->Stream);
}

static void show_header(const DEV_RECORD* record) {
    char index_text[50], stream_text[50];
    DMSG(debug, "read_header: FI=%s SessId=%d Strm=%s len=%u rec->remlen=%d data_len=%d\n",
         FI_to_ascii(index_text, record->FileIndex), record->VolSessionId,
         stream_to_ascii(stream_text, record->Stream, record->FileIndex), record->piece_len, record->remlen,
         record->data_len);
}

bool read_header(DCR* dcr, DEV_BLOCK* block, DEV_RECORD* record) {
    DEVICE* dev = block->dev;
    take_back_data(record);
    record->state_bits = dev->is_tape() ? uint32_t{REC_TAPE} : 0;
    record->File = dev->EndFile;
    record->Block = dev->EndBlock;
    uint32_t header_length = block->BlockVer == 1 ? RECHDR1_LENGTH : WRITE_RECHDR_LENGTH;
    DMSG(debug, "Block=%d Ver=%d block_len=%u\n", block->BlockNumber, block->BlockVer, block->block_len);
    if (record->remlen < header_length) {
        DMSG(debug, "read_header: End of block\n");
        return end_of_block(block, record);
    }

    auto* cursor = reinterpret_cast<uint8_t*>(block->bufp);
    uint32_t session_id = block->VolSessionId;
    uint32_t session_time = block->VolSessionTime;
    if (block->BlockVer == 1) {
        session_id = unserial_uint32(&cursor);
        session_time = unserial_uint32(&cursor);
    }
    int32_t file_index = unserial_int32(&cursor);
    int32_t stream = unserial_int32(&cursor);
    record->piece_len = unserial_uint32(&cursor);
    block->bufp += header_length;
    block->binbuf -= header_length;
    record->remlen -= header_length;

    bool in_progress = record->remainder != 0;
    if (in_progress && (record->VolSessionId != session_id || record->VolSessionTime != session_time)) {
        record->state_bits |= REC_NOMATCH;
        DMSG(debug, "remainder and VolSession doesn't match\n");
        return false;
    }
    if (stream < 0) record->state_bits |= REC_CONT;
    if (!in_progress || !continues(record, file_index, stream)) {
        if (in_progress) report_missing_end(dcr, record);
        record->data_len = 0;
        record->is_headless = stream < 0;
        record->Stream = stream == INT32_MIN ? 0 : abs(stream);
    }
    if (record->is_headless) record->state_bits |= REC_LOST;
    record->StreamType = record->Stream & STREAMMASK_TYPE;
    record->VolSessionId = session_id;
    record->VolSessionTime = session_time;
    record->FileIndex = file_index;
    if (file_index > 0) {
        if (block->FirstIndex == 0) block->FirstIndex = file_index;
        block->LastIndex = file_index;
    }

    // The pieces of one record count together: a damaged volume must not fill the memory.
    if (record->piece_len >= MAX_RECORD_LENGTH || record->data_len + record->piece_len >= MAX_RECORD_LENGTH) {
        QMSG_HERE(dcr->jcr, M_WARNING, 0, "Sanity check failed. maxlen=%d datalen=%d. Block discarded.\n",
                  MAX_RECORD_LENGTH, record->piece_len);
        record->remainder = 0;
        return end_of_block(block, record);
    }
    record->data = check_pool_memory_size(record->data, static_cast<int32_t>(record->data_len + record->piece_len));
    record->rstate = st_data;
    if (debug_wanted(debug)) show_header(record);
    return true;
}

void read_data(DEV_BLOCK* block, DEV_RECORD* record) {
    bool is_complete = record->remlen >= record->piece_len;
    uint32_t count = is_complete ? record->piece_len : record->remlen;
    // Names are looked at with a NUL behind them, which has no place in the block.
    const bool has_name = record->FileIndex < 0 || record->StreamType == STREAM_UNIX_ATTRIBUTES ||
                          record->StreamType == STREAM_UNIX_ATTRIBUTES_EX;
    if (is_complete && record->data_len == 0 && !has_name) {
        record->kept_data = record->data;
        record->data = block->bufp;
    } else {
        memcpy(record->data + record->data_len, block->bufp, count);
    }
    block->bufp += count;
    block->binbuf -= count;
    record->remlen -= count;
    record->data_len += count;
    record->remainder = record->piece_len - count;
    if (!is_complete) record->state_bits |= REC_PARTIAL | REC_EMPTY;
}

bool read_record_from_block(DCR* dcr, DEV_RECORD* record) {
    DEV_BLOCK* block = dcr->block;
    if (record->rstate == st_none) dump_block(block, "st_none");
    record->remlen = block->binbuf;
    if (!read_header(dcr, block, record)) {
        record->rstate = st_none;
        DMSG(debug, "read_header returned EOF.\n");
        return false;
    }
    read_data(block, record);
    record->rstate = st_header;
    return true;
}
