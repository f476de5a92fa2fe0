// Records: what blocks are filled with. A file's attributes and data, and the labels that name volumes and sessions,
// are records; one that doesn't fit goes on in the next block behind a continuation header.
//
// Record header in a block of version 2, big-endian, 12 bytes; the data follows at once:
//
//   offset  size  field
//   0       4     file index, signed; negative for labels
//   4       4     stream, signed; negative marks a continuation
//   8       4     length of the data; in a continuation the bytes still to come
//
// Blocks of version 1 have 20 bytes: session id and session time come first.
#pragma once

#include "findlib/streams.h" // stream numbers
#include "lib/core/list.h"
#include "lib/core/types.h"
#include "storage/volume/block.h"

struct BSR;

inline constexpr uint32_t WRITE_RECHDR_LENGTH = 12;
inline constexpr uint32_t RECHDR1_LENGTH = 20;
inline constexpr uint32_t MAX_RECORD_LENGTH = MAX_BLOCK_LENGTH; // a record put together from pieces stays below it

// File indexes of label records.
enum LabelKind : int32_t {
    PRE_LABEL = -1, // volume labelled, never written to
    VOL_LABEL = -2, // volume in use
    EOM_LABEL = -3,
    SOS_LABEL = -4, // start of a session
    EOS_LABEL = -5, // end of a session
    EOT_LABEL = -6,
    SOB_LABEL = -7,
    EOB_LABEL = -8,
};

enum rec_state { st_none = 0, st_header = 1, st_cont_header = 2, st_data = 3 };

enum RecordStateBit : uint32_t {
    REC_NOHDR = 0x01,   // no complete header was left in the block
    REC_PARTIAL = 0x02, // the data goes on in a later block
    REC_EMPTY = 0x04,   // the block has no more records
    REC_NOMATCH = 0x08, // a continuation didn't belong to the record in progress
    REC_CONT = 0x10,    // this piece came behind a continuation header
    REC_TAPE = 0x20,
    REC_LOST = 0x40, // the record's beginning wasn't read, so its data is no good to anybody. Normal right after a seek
};

// One record being written or read. It belongs to the thread that uses it.
struct DEV_RECORD {
    dlink link;    // in the reader's list of records in progress
    uint32_t File; // reading: position of the block it came from (disk: high and low half of the address)
    uint32_t Block;
    uint32_t VolSessionId;
    uint32_t VolSessionTime;
    int32_t FileIndex;
    int32_t Stream; // never negative here
    int32_t last_Stream;
    int32_t StreamType; // Stream without its flags
    uint32_t data_len;
    uint32_t remainder; // writing: bytes still to be packed; reading: bytes still to come in later blocks
    uint32_t remlen;    // room left in the block at this step
    uint32_t piece_len; // length field of the last header read
    uint32_t state_bits;
    bool is_headless; // reading: what REC_LOST says, until the next record begins
    rec_state wstate;
    rec_state rstate;
    BSR* bsr;           // the bootstrap entry that matched
    POOLMEM* data;      // a pool buffer; may be lent for one write, see DCR::write_record
    POOLMEM* kept_data; // reading: that buffer, while `data` is a place in the block (take_back_data); else null
    int32_t match_result;
    uint32_t last_VolSessionId;
    uint32_t last_VolSessionTime;
    int32_t last_FileIndex;
    int32_t named_FileIndex; // reading: the file of this session whose name the bootstrap's filter tested last,
    bool is_name_unwanted;   // and the result
};

// --- Writing (record_write.cc) --------------------------------------------------------------------------------------

DEV_RECORD* new_record();                     // with a data buffer; free it with free_record
DEV_RECORD* empty_record(DEV_RECORD* record); // ready for the next record; keeps the data buffer. Returns it.
void free_record(DEV_RECORD* record);
void take_back_data(DEV_RECORD* record);             // makes `data` the record's own buffer again
uint64 get_record_address(const DEV_RECORD* record); // File and Block as one address

// The whole record fits into what is left of the block.
bool can_write_record_to_block(const DEV_BLOCK* block, const DEV_RECORD* record);

// Packs the record into the DCR's block. True: it is packed completely. False: the block is full; write it and call
// again, the record remembers how far it got.
bool write_record_to_block(DCR* dcr, DEV_RECORD* record);
// For a record that fits whole and whose data was received at its place, data_len bytes at place_in_block: only the
// header is missing.
inline char* place_in_block(const DEV_BLOCK* block) {
    return block->bufp + WRITE_RECHDR_LENGTH;
}
void add_record_in_place(DCR* dcr, DEV_RECORD* record);
bool write_header_to_block(DEV_BLOCK* block, DEV_RECORD* record);
void write_continue_header_to_block(DEV_BLOCK* block, DEV_RECORD* record);
bool write_data_to_block(DEV_BLOCK* block, DEV_RECORD* record);

// --- Reading (record_read.cc) ---------------------------------------------------------------------------------------

// Takes the next record, or the next piece of one (REC_PARTIAL), out of the DCR's block. False: the block has no
// further usable record; state_bits says why. A file's data that lies whole in the block stays there: it is good until
// the block changes.
bool read_record_from_block(DCR* dcr, DEV_RECORD* record);
bool read_header(DCR* dcr, DEV_BLOCK* block, DEV_RECORD* record);
void read_data(DEV_BLOCK* block, DEV_RECORD* record);

// --- Names for messages (record_write.cc) ---------------------------------------------------------------------------

// In the caller's buffer (at least 50 bytes) or constant.
const char* FI_to_ascii(char* buffer, int32_t file_index);
const char* stream_to_ascii(char* buffer, int32_t stream, int32_t file_index);
