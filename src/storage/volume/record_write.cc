// Records on their way into blocks: their buffers and names, and the packing that goes on where it stopped when a block
// became full. Here runs every byte of a backup: nothing formats, and each byte is copied once.
#include <cstring>

#include "lib/text/codec.h"
#include "storage/storage.h"

// --- Records --------------------------------------------------------------------------------------------------------

DEV_RECORD* new_record() {
    // The zeroed memory gives kept_data its null, so that take_back_data has nothing to do for a
    // new record. The data buffer comes from the pool because read_header lets it grow there.
    auto* record = static_cast<DEV_RECORD*>(bcalloc(1, sizeof(DEV_RECORD)));
    record->data = get_pool_memory(PM_MESSAGE);
    return record;
}

DEV_RECORD* empty_record(DEV_RECORD* record) {
    // The data buffer is kept for the next use, and so are the state bits that aren't named below,
    // REC_LOST for one; read_header sets the bits anew for each header.
    record->File = record->Block = 0;
    record->VolSessionId = record->VolSessionTime = 0;
    record->FileIndex = record->Stream = 0;
    record->data_len = record->remainder = 0;
    record->state_bits &= ~(REC_PARTIAL | REC_EMPTY | REC_NOMATCH | REC_CONT);
    record->is_headless = false;
    record->wstate = record->rstate = st_none;
    return record;
}

// When read_data finds a whole record in the block, it points data into the block and parks the
// record's own buffer in kept_data. This undoes it, and must come before data is grown, filled or
// freed. A second call does nothing.
void take_back_data(DEV_RECORD* record) {
    if (!record->kept_data) return;
    record->data = record->kept_data;
    record->kept_data = nullptr;
}

void free_record(DEV_RECORD* record) {
    if (!record) return;
    DMSG(950, "Enter free_record.\n");
    // Otherwise the pool would be handed a pointer into a block, and the record's own buffer would
    // be lost.
    take_back_data(record);
    free_and_null_pool_memory(record->data);
    DMSG(950, "Data buf is freed.\n");
    bfree(record);
    DMSG(950, "Leave free_record.\n");
}

uint64 get_record_address(const DEV_RECORD* record) {
    // File is widened before the shift, or its bits would be lost. File 2, block 5 gives
    // 8589934597. Addresses thus compare by file first, then by block, as the bootstrap's ranges
    // need it.
    return uint64{record->File} << 32 | record->Block;
}

// --- Packing --------------------------------------------------------------------------------------------------------

static uint32_t room_in(const DEV_BLOCK* block) {
    // Unsigned: it holds only while binbuf isn't above buf_len, which write_record_to_block
    // asserts.
    return block->buf_len - block->binbuf;
}

bool can_write_record_to_block(const DEV_BLOCK* block, const DEV_RECORD* record) {
    uint32_t room = room_in(block);
    // A record in progress never counts as fitting. The room for the header is tested first, else
    // the subtraction would wrap around. With 100 bytes of room and a 12-byte header, 88 bytes of
    // data fit and 89 don't.
    return record->remainder == 0 && room >= WRITE_RECHDR_LENGTH && record->data_len <= room - WRITE_RECHDR_LENGTH;
}

// The caller has made sure of the room.
static void append_header(DEV_BLOCK* block, DEV_RECORD* record, int32_t stream, uint32_t length) {
    // The record headers written here carry no session; the reader takes it from the block. So all
    // records of one block must be of the same session.
    block->VolSessionId = record->VolSessionId;
    block->VolSessionTime = record->VolSessionTime;
    auto* cursor = reinterpret_cast<uint8_t*>(block->bufp);
    serial_int32(&cursor, record->FileIndex);
    serial_int32(&cursor, stream);
    serial_uint32(&cursor, length);
    block->bufp += WRITE_RECHDR_LENGTH;
    block->binbuf += WRITE_RECHDR_LENGTH;
    record->remlen -= WRITE_RECHDR_LENGTH;
    // Labels have a negative index and don't count. A FirstIndex of 0 means that the block has no
    // file yet.
    if (record->FileIndex > 0) {
        if (block->FirstIndex == 0) block->FirstIndex = record->FileIndex;
        block->LastIndex = record->FileIndex;
    }
}

bool write_header_to_block(DEV_BLOCK* block, DEV_RECORD* record) {
    record->remlen = room_in(block);
    if (record->remlen < WRITE_RECHDR_LENGTH) {
        record->remainder = record->data_len + WRITE_RECHDR_LENGTH; // more than the data: the header is due as well
        return false;
    }
    append_header(block, record, record->Stream, record->data_len);
    record->remainder = record->data_len;
    return true;
}

void write_continue_header_to_block(DEV_BLOCK* block, DEV_RECORD* record) {
    record->remlen = room_in(block);
    ASSERT(record->remlen >= WRITE_RECHDR_LENGTH);
    // Tells a header that is still due from data that goes on. For 100 bytes of data
    // write_header_to_block left 112 here, so the first header comes now, with the plain stream.
    // Even a record without data has 12 > 0.
    if (record->remainder > record->data_len) {
        append_header(block, record, record->Stream, record->data_len);
        record->remainder = record->data_len;
    } else {
        // The negative stream marks a continuation, and the length is only what is left. After 60
        // of 100 bytes it says 40, which the reader compares with its own remainder.
        append_header(block, record, -record->Stream, record->remainder);
    }
}

bool write_data_to_block(DEV_BLOCK* block, DEV_RECORD* record) {
    record->remlen = room_in(block);
    uint32_t count = record->remainder <= record->remlen ? record->remainder : record->remlen;
    // What is done already is data_len less remainder: with 40 of 100 bytes left, the copy starts
    // at byte 60.
    memcpy(block->bufp, record->data + (record->data_len - record->remainder), count);
    block->bufp += count;
    block->binbuf += count;
    record->remainder -= count;
    return record->remainder == 0;
}

// False means that the block is full: the caller writes it out and calls again with the same
// record, whose wstate and remainder keep the place.
bool write_record_to_block(DCR* dcr, DEV_RECORD* record) {
    DEV_BLOCK* block = dcr->block;
    ASSERT(block->binbuf == static_cast<uint32_t>(block->bufp - block->buf) && block->binbuf <= block->buf_len);
    switch (record->wstate) {
    case st_none:
    case st_header:
        if (!write_header_to_block(block, record)) {
            record->wstate = st_cont_header;
            return false;
        }
        break;
    case st_cont_header: write_continue_header_to_block(block, record); break;
    case st_data: break;
    }
    if (record->remainder != 0 && !write_data_to_block(block, record)) {
        // Also when the header just filled the block and no data followed. The remainder then
        // equals data_len, so the next block starts with a continuation header for the whole
        // length.
        record->wstate = st_cont_header;
        return false;
    }
    record->wstate = st_none;
    return true;
}

void add_record_in_place(DCR* dcr, DEV_RECORD* record) {
    DEV_BLOCK* block = dcr->block;
    // The data already lies in the block, right behind the place of the header, so only the header
    // is written. The result isn't looked at: the caller must know that the whole record fits.
    write_header_to_block(block, record);
    block->bufp += record->data_len;
    block->binbuf += record->data_len;
    record->remainder = 0;
}

bool DCR::write_record(DEV_RECORD* record) {
    // A record larger than a block takes several rounds. The block must have been written out
    // before the next one, or the continuation header would find no room.
    while (!write_record_to_block(this, record)) {
        if (jcr->is_canceled()) return false;
        if (!write_block_to_device()) {
            if (!jcr->is_canceled()) { // else the device's text is another job's
                PMSG(0, "Got write_block_to_dev error on device %s. %s\n", dev->print_name(), dev->bstrerror());
            }
            return false;
        }
    }
    return true;
}

// --- Names ----------------------------------------------------------------------------------------------------------

const char* FI_to_ascii(char* buffer, int32_t file_index) {
    static const char* const labels[] = {"PRE_LABEL", "VOL_LABEL", "EOM_LABEL", "SOS_LABEL",
                                         "EOS_LABEL", "EOT_LABEL", "SOB_LABEL", "EOB_LABEL"};
    // Index -1 is labels[0], -2 is labels[1]. The text is either static or in the buffer, which
    // needs 50 bytes.
    if (file_index < 0 && file_index >= EOB_LABEL) return labels[-file_index - 1];
    if (file_index < 0) {
        bsnprintf(buffer, 50, "unknown: %d", file_index);
    } else {
        bsnprintf(buffer, 50, "%d", file_index);
    }
    return buffer;
}

// Indexed by stream type. One string serves both forms, since the plain name begins behind "cont".
// Types with a null are shown as numbers.
static constexpr const char* stream_names[] = {nullptr,
                                               "contUATTR",
                                               "contDATA",
                                               "contMD5",
                                               "contGZIP",
                                               "contUNIX-ATTR-EX",
                                               "contSPARSE-DATA",
                                               "contSPARSE-GZIP",
                                               "contPROG-NAMES",
                                               "contPROG-DATA",
                                               "contSHA1",
                                               "contWIN32-DATA",
                                               "contWIN32-GZIP",
                                               "contMACOS-RSRC",
                                               "contHFSPLUS-ATTR",
                                               nullptr,
                                               nullptr,
                                               "contSHA256",
                                               "contSHA512",
                                               "contSIGNED-DIGEST",
                                               "contENCRYPTED-FILE",
                                               "contENCRYPTED-WIN32-DATA",
                                               "contENCRYPTED-SESSION-DATA",
                                               "contENCRYPTED-GZIP",
                                               "contENCRYPTED-WIN32-GZIP",
                                               "contENCRYPTED-MACOS-RSRC",
                                               "contPLUGIN-NAME",
                                               nullptr,
                                               "contRESTORE-OBJECT",
                                               "contCOMPRESSED",
                                               "contSPARSE-COMPRESSED",
                                               "contWIN32-COMPRESSED",
                                               "contENCRYPTED-COMPRESSED",
                                               "contENCRYPTED-WIN32-COMPRESSED"};
// An entry left out or added would shift all names behind it.
static_assert(std::size(stream_names) == 34);

const char* stream_to_ascii(char* buffer, int32_t stream, int32_t file_index) {
    bool is_continued = stream < 0;
    // Negated as unsigned, because INT32_MIN has no positive counterpart.
    uint32_t type =
        (is_continued ? 0u - static_cast<uint32_t>(stream) : static_cast<uint32_t>(stream)) & STREAMMASK_TYPE;
    // With a negative file index the record is a label and its stream no type, so the number is
    // shown. Otherwise 2 gives "DATA" and -2 "contDATA".
    if (file_index >= 0 && type < std::size(stream_names) && stream_names[type]) {
        return stream_names[type] + (is_continued ? 0 : strlen("cont"));
    }
    // A continued type without a name keeps its sign but loses the bits outside the mask; other
    // numbers are shown whole.
    int32_t number = file_index >= 0 && is_continued ? -static_cast<int32_t>(type) : stream;
    bsnprintf(buffer, 50, "%d", number);
    return buffer;
}
