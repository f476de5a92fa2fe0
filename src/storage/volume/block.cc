// Block buffers and the block header: written with its checksum, and checked in full before a single record of a block
// read back is believed. Reading and writing devices is left to block_io.cc.
#include <algorithm>
#include <cerrno>
#include <cstring>

#include "lib/crypto/digest.h"
#include "lib/text/codec.h"
#include "storage/storage.h"

static uint8_t* bytes(char* text) {
    return reinterpret_cast<uint8_t*>(text);
}

// --- Buffers --------------------------------------------------------------------------------------------------------

// A label must fit in one block, whatever size is configured.
static constexpr uint32_t MIN_BUFFER_LENGTH = BLKHDR2_LENGTH + WRITE_RECHDR_LENGTH + MAX_LABEL_DATA;

DEV_BLOCK* new_block(DEVICE* dev) {
    auto* block = static_cast<DEV_BLOCK*>(bcalloc(1, sizeof(DEV_BLOCK)));
    // The zeroed struct has a null buf and a buf_len of 0, so resize_block below sees a different
    // length and allocates without freeing anything. The device must be set before that call,
    // because the size comes from it.
    block->dev = dev;
    block->BlockVer = 2;
    resize_block(block, 0);
    DMSG(150, "New block len=%d block=%p\n", block->buf_len, block);
    return block;
}

// The old contents are lost in any case: a changed size gets a new buffer, and an equal size keeps
// the buffer but empties it.
void resize_block(DEV_BLOCK* block, uint32_t length) {
    const uint32_t configured = block->dev->max_block_size ? block->dev->max_block_size : DEFAULT_BLOCK_SIZE;
    // The minimum applies only to the device's own size. A length that the caller passes is taken
    // as it is.
    if (length == 0) length = std::max(configured, MIN_BUFFER_LENGTH);
    if (length != block->buf_len) {
        if (block->buf) free_pool_memory(block->buf);
        block->buf = get_memory(static_cast<int32_t>(length));
        block->buf_len = length;
    }
    // After a reallocation bufp still points into the freed buffer, so this must follow the
    // allocation.
    empty_block(block);
}

DEV_BLOCK* empty_block(DEV_BLOCK* block) {
    // Leaves the first 24 bytes free. Records are packed behind them, and ser_block_header fills
    // the gap once the final length is known.
    block->binbuf = BLKHDR2_LENGTH;
    block->bufp = block->buf + block->binbuf;
    block->read_len = 0;
    block->FirstIndex = 0;
    block->LastIndex = 0;
    block->has_header = false;
    DMSG(200, "empty len=%d block=%p set binbuf=%d\n", block->buf_len, block, block->binbuf);
    return block;
}

bool is_block_empty(const DEV_BLOCK* block) {
    // Holds for write buffers only. After unser_block_header binbuf no longer includes the header,
    // so a block with 24 or fewer record bytes would look empty here.
    return block->binbuf <= BLKHDR2_LENGTH;
}

void free_block(DEV_BLOCK* block) {
    if (!block) return;
    DMSG(999, "free_block buffer %p\n", block->buf);
    free_pool_memory(block->buf);
    DMSG(999, "free_block block %p\n", block);
    bfree(block);
}

// --- Writing --------------------------------------------------------------------------------------------------------

static uint32_t checksum_of(DEV_BLOCK* block, uint32_t length) {
    // Skips the checksum's own four bytes. The length must be at least 4, or the subtraction wraps
    // around; the callers ensure this before they come here.
    return bcrc32(bytes(block->buf) + 4, static_cast<int32_t>(length - 4));
}

uint32_t number_in_header(const char* header, uint32_t offset) {
    const auto* byte = reinterpret_cast<const uint8_t*>(header) + offset;
    // Put together byte by byte, so neither the host's byte order nor the alignment matters. The
    // bytes 00 00 02 00 give 512.
    return uint32_t{byte[0]} << 24 | uint32_t{byte[1]} << 16 | uint32_t{byte[2]} << 8 | byte[3];
}

// Call it after the last record is in the buffer: both the length and the checksum cover
// everything up to binbuf.
uint32_t ser_block_header(DEV_BLOCK* block, bool do_checksum) {
    uint32_t length = block->binbuf;
    DMSG(160, "block_header: block_len=%d\n", length);
    uint8_t* cursor = bytes(block->buf);
    block->CheckSum = 0;
    // Holds the checksum's place, and stays as the mark for "none" when no checksum is wanted.
    serial_uint32(&cursor, 0);
    serial_uint32(&cursor, length);
    serial_uint32(&cursor, block->BlockNumber);
    memcpy(cursor, BLKHDR2_ID, 4);
    cursor += 4;
    serial_uint32(&cursor, block->VolSessionId);
    serial_uint32(&cursor, block->VolSessionTime);
    if (do_checksum) {
        // Comes last because the checksum covers the header words written above; the cursor then
        // goes back to offset 0 to replace the zero.
        block->CheckSum = checksum_of(block, length);
        cursor = bytes(block->buf);
        serial_uint32(&cursor, block->CheckSum);
    }
    DMSG(160, "ser_block_header: checksum=%x\n", block->CheckSum);
    return block->CheckSum;
}

uint32_t get_len_and_clear_block(DEV_BLOCK* block, DEVICE* dev, uint32_t& pad) {
    constexpr uint32_t TAPE_UNIT = 1024;
    uint32_t length = block->binbuf;
    DMSG(250, "binbuf=%d buf_len=%d\n", length, block->buf_len);
    if (dev->is_tape()) {
        // Equal limits mean blocks of one fixed size, so the whole buffer is written. This also
        // holds when both are 0.
        if (dev->min_block_size == dev->max_block_size) {
            length = block->buf_len;
        } else {
            length = std::max(length, dev->min_block_size);
            // Rounds up to full units: 1500 bytes become 2048, with a pad of 548.
            length = (length + TAPE_UNIT - 1) / TAPE_UNIT * TAPE_UNIT;
        }
        // Rounding can pass the end of a buffer that is no multiple of 1024: with a buf_len of
        // 10000, 9900 bytes would become 10240.
        length = std::min(length, block->buf_len);
    }
    // binbuf stays unchanged, so the header's length leaves the padding out. Clearing it keeps
    // remains of an earlier block off the tape.
    pad = length - block->binbuf;
    memset(block->bufp, 0, pad);
    DMSG(150, "Zero end blk: cleared=%d buf_len=%d wlen=%d binbuf=%d\n", pad, block->buf_len, length, block->binbuf);
    return length;
}

// --- Reading --------------------------------------------------------------------------------------------------------

// The text is in dev->errmsg. Of many bad blocks the job hears the first; print_block_read_errors counts the rest.
static bool reject(SD_JCR* jcr, DEVICE* dev, DEV_BLOCK* block) {
    dev->dev_errno = EIO;
    if (block->read_errors == 0 || verbose > 1) Qmsg(jcr, M_ERROR, 0, "%s", dev->errmsg);
    block->read_errors++;
    return false;
}

bool unser_block_header(SD_JCR* jcr, DEVICE* dev, DEV_BLOCK* block) {
    uint8_t* cursor = bytes(block->buf);
    block->CheckSum = unserial_uint32(&cursor);
    uint32_t length = unserial_uint32(&cursor);
    block->BlockNumber = unserial_uint32(&cursor);
    char id[5] = {};
    memcpy(id, cursor, 4);
    cursor += 4;

    // Only the last character selects the version; the comparison below then checks all four.
    // "BB03" is therefore measured against "BB02" and refused.
    bool is_old = id[3] == '1';
    const char* wanted = is_old ? BLKHDR1_ID : BLKHDR2_ID;
    uint32_t header_length = is_old ? BLKHDR1_LENGTH : BLKHDR2_LENGTH;
    if (strcmp(id, wanted) != 0) {
        Mmsg(dev->errmsg, "Volume data error at %u:%u! Wanted ID: \"%s\", got \"%s\". Buffer discarded.\n",
             dev->file.get(), dev->block_num.get(), wanted, id);
        return reject(jcr, dev, block);
    }
    if (length > MAX_BLOCK_LENGTH) {
        Mmsg(dev->errmsg,
             "Volume data error at %u:%u! Block length %u is insane (too large), probably due to a bad archive.\n",
             dev->file.get(), dev->block_num.get(), length);
        return reject(jcr, dev, block);
    }
    // A smaller length would make the subtraction of the header length below wrap around to a huge
    // record size.
    if (length < header_length) {
        Mmsg(dev->errmsg,
             "Volume data error at %u:%u! Block length %u is insane (too small), probably due to a bad archive.\n",
             dev->file.get(), dev->block_num.get(), length);
        return reject(jcr, dev, block);
    }
    block->BlockVer = is_old ? 1 : 2;
    // An old block has them at the same place, as those of its first record; all others are of the same session.
    block->VolSessionId = unserial_uint32(&cursor);
    block->VolSessionTime = unserial_uint32(&cursor);
    block->block_len = length;
    // For an old block this is offset 16, before the two session words just decoded, so they are
    // read again as part of the first record.
    block->bufp = block->buf + header_length;
    // Takes the smaller length, which drops tape padding and copes with a short read. With version
    // 2, 2048 bytes read of a 1500-byte block leave 1476; 1000 bytes read of it leave 976.
    block->binbuf = std::min(block->read_len, length) - header_length;
    block->FirstIndex = 0;
    block->LastIndex = 0;
    block->is_damaged = false;
    DMSG(390, "unser_block_header block_len=%d\n", length);
    DMSG(200, "set block=%p binbuf=%d\n", block, block->binbuf);
    DMSG(390, "Read binbuf = %d %d block_len=%d\n", block->binbuf, header_length, length);

    const bool has_checksum = block->CheckSum != 0; // the device that wrote the block may have made none
    // A short read can't be checked, as the checksum covers bytes that never arrived. It still
    // returns true, and the caller can tell by read_len being less than block_len.
    if (block->read_len < length || !dev->do_checksum() || !has_checksum || block->was_read_ahead) return true;
    uint32_t checksum = checksum_of(block, length);
    if (checksum == block->CheckSum) return true;
    Mmsg(dev->errmsg, "Volume data error at %u:%u!\nBlock checksum mismatch in block=%u len=%d: calc=%x blk=%x\n",
         dev->file.get(), dev->block_num.get(), block->BlockNumber, length, checksum, block->CheckSum);
    // Must come before reject, which raises read_errors and would so suppress the dump of the
    // first bad block.
    if (block->read_errors == 0 || verbose > 1) dump_block(block, "with checksum error");
    block->is_damaged = true;
    reject(jcr, dev, block);
    // The result of reject is dropped on purpose: the error is reported and counted either way,
    // but with forge_on the records can still be read, marked by is_damaged.
    return forge_on;
}

void print_block_read_errors(SD_JCR* jcr, const DEV_BLOCK* block) {
    if (block->read_errors > 1) Qmsg(jcr, M_ERROR, 0, "%d block read errors not printed.\n", block->read_errors);
}

// --- Dump -----------------------------------------------------------------------------------------------------------

void dump_block(DEV_BLOCK* block, const char* label) {
    if (!debug_wanted(250)) return;
    uint8_t* cursor = bytes(block->buf);
    uint32_t stored = unserial_uint32(&cursor);
    uint32_t length = unserial_uint32(&cursor);
    uint32_t number = unserial_uint32(&cursor);
    bool is_old = cursor[3] != '2';
    cursor += 4;
    uint32_t session_id = 0, session_time = 0;
    if (!is_old) {
        session_id = unserial_uint32(&cursor);
        session_time = unserial_uint32(&cursor);
    }
    // These bounds keep the checksum and the record loop inside the buffer, since the length comes
    // unchecked from the header.
    if (length > 4'000'000 || length > block->buf_len || length < 4) {
        DMSG(20, "!!!Dump block %s 0x%p blocksize too big %u\n", label, block, length);
        return;
    }
    PMSG(-1, "Dump block %s %p: size=%d BlkNum=%d\n               Hdrcksum=%x cksum=%x\n", label, block, length, number,
         stored, checksum_of(block, length));
    // While reading, bufp + binbuf is the end of what arrived. While writing, bufp is already
    // behind the records, so the header's length sets the limit.
    const uint8_t* end = std::min(bytes(block->bufp) + block->binbuf, bytes(block->buf) + length);
    uint32_t header_length = is_old ? RECHDR1_LENGTH : WRITE_RECHDR_LENGTH;
    while (end - cursor >= header_length) {
        // Old record headers each carry their own session, while newer blocks name it once in the
        // block header.
        if (is_old) {
            session_id = unserial_uint32(&cursor);
            session_time = unserial_uint32(&cursor);
        }
        int32_t file_index = unserial_int32(&cursor);
        int32_t stream = unserial_int32(&cursor);
        uint32_t data_len = unserial_uint32(&cursor);
        char index_text[50], stream_text[50];
        PMSG(-1, "   Rec: VId=%u VT=%u FI=%s Strm=%s len=%d reclen=%d\n", session_id, session_time,
             FI_to_ascii(index_text, file_index), stream_to_ascii(stream_text, stream, file_index), data_len, 0);
        // The data runs past this block, as with a record continued in the next one. Its header
        // has been printed, but no further header can be found here.
        if (data_len > static_cast<size_t>(end - cursor)) break;
        cursor += data_len;
    }
}
