// Blocks: what a volume consists of, one after another, on a disk file, a tape or a virtual tape. A block is a header
// and records packed back to back (record.h). Here is the format, the buffer that every DCR owns, and the header's
// writer and reader. Moving blocks to and from a device: DCR::write_block_to_device and its neighbours (device/dcr.h).
//
// Header, all words big-endian:
//
//   offset  size  version 2 ("BB02", written and read)      version 1 ("BB01", read only)
//   0       4     checksum                                  the same
//   4       4     block length: header and records          the same
//   8       4     block number                              the same
//   12      4     "BB02"                                    "BB01"
//   16      4     session id of the records                 records begin here
//   20      4     session time of the records
//   24            records begin here
//
// The checksum is the CRC-32 of the bytes from offset 4 to the block length, or 0 when the device writes none. Padding
// behind the block length exists on tapes only; it is zero and belongs to neither.
#pragma once

#include "lib/core/types.h"

class DEVICE;
class DCR;
struct SD_JCR;

inline constexpr uint32_t BLKHDR1_LENGTH = 16;
inline constexpr uint32_t BLKHDR2_LENGTH = 24; // also the fill of an empty write buffer
inline constexpr uint32_t MAX_BLOCK_LENGTH = 20'000'000;
inline constexpr uint32_t MAX_DEVICE_BLOCK_SIZE = 4'096'000; // that a device may be configured for
inline constexpr uint32_t DEFAULT_BLOCK_SIZE = 516'096;      // where the device configures no maximum
inline constexpr uint32_t BLKHDR_ID_OFFSET = 12;
inline constexpr char BLKHDR1_ID[] = "BB01";
inline constexpr char BLKHDR2_ID[] = "BB02";
static_assert(DEFAULT_BLOCK_SIZE % 1024 == 0);

// One block buffer. It belongs to one DCR and to the thread that works for it; it has no lock.
// While writing, binbuf is always bufp - buf and at most buf_len.
struct DEV_BLOCK {
    DEVICE* dev;           // the device that the buffer was sized for
    uint64 BlockAddr;      // written on a disk: the address just past the block; for messages only
    uint32_t binbuf;       // writing: bytes in use, header included; reading: record bytes not yet taken out
    uint32_t block_len;    // writing: length of the last write; reading: the length in the header
    uint32_t buf_len;      // size of buf
    uint32_t BlockNumber;  // counts the blocks that this DCR wrote; reading: the number in the header
    uint32_t read_len;     // bytes that the last read returned; 0 after a failure
    uint32_t VolSessionId; // session of the records inside
    uint32_t VolSessionTime;
    uint32_t read_errors; // header and checksum errors met with this buffer
    uint32_t CheckSum;
    int32_t BlockVer;    // 2, or 1 for an old block read back
    int32_t FirstIndex;  // first positive file index among the record headers; 0: none yet
    int32_t LastIndex;   // the last one
    bool has_header;     // writing: it was made when the block was spooled
    bool was_read_ahead; // reading: the checksum is right, and the device's file still stands before the block
    bool is_damaged;     // reading: the checksum is wrong, and the records may be, too (option -p)
    char* bufp;          // writing: next free byte; reading: next unread byte
    POOLMEM* buf;        // the block image
};

// An empty buffer of the device's maximum block size. Free it with free_block.
DEV_BLOCK* new_block(DEVICE* dev);
// Makes the buffer empty for writing; the block number, session and error count stay. Returns it.
DEV_BLOCK* empty_block(DEV_BLOCK* block);
bool is_block_empty(const DEV_BLOCK* block); // nothing behind the header's space
void free_block(DEV_BLOCK* block);           // null is fine
void resize_block(DEV_BLOCK* block,
                  uint32_t length); // an empty buffer of this size; 0: the device's maximum block size

// The number at this offset of a header.
uint32_t number_in_header(const char* header, uint32_t offset);

// Writes the header into the buffer and returns the checksum that it stored (0 unless `do_checksum`).
uint32_t ser_block_header(DEV_BLOCK* block, bool do_checksum);

// Decodes and checks the header of a block just read (read_len bytes in buf), and sets binbuf and bufp to its first
// record. False: the block must not be used; dev->errmsg says why, and the job has an error message for the first one.
bool unser_block_header(SD_JCR* jcr, DEVICE* dev, DEV_BLOCK* block);

// The number of bytes to write for this block, never more than buf_len. Only tapes pad; the padding is zeroed here and
// its size stored in `pad`.
uint32_t get_len_and_clear_block(DEV_BLOCK* block, DEVICE* dev, uint32_t& pad);

// The address of the first sound block of a disk volume from `address` on, or the volume's end. Steps over what the
// disk can't read, and leaves the position anywhere. The caller owns the device (restore/salvage.cc).
uint64 find_next_whole_block(DCR* dcr, uint64 address);

// Tells a restore that stops at a damaged place how it could go on behind it (restore/salvage.cc).
void suggest_salvage(SD_JCR* jcr);

void dump_block(DEV_BLOCK* block, const char* label);              // at debug level 250 and above
void print_block_read_errors(SD_JCR* jcr, const DEV_BLOCK* block); // at the end of a reading pass
