// A tape drive in one regular file. It answers the requests that a driver gets, and everything above it takes it for a
// drive. The file, in the host's byte order (little-endian on x86):
//
//   file mark, 20 bytes            block, 4 + n bytes
//   offset  size                   offset  size
//   0       4     0                0       4     n, at least 1
//   4       8     previous mark    4       n     the block
//   12      8     next mark
//
// Marks are named by their offsets. A tape begins with one, whose previous mark is 0; the next mark is 0 while none
// follows. Tape file k is what lies between mark k and mark k + 1, or the end of the file. A new tape is an empty file,
// an erased one 20 zero bytes. Blocks can only be found forwards, from the mark before them.
//
// Whoever has the tape open holds a record lock on "PATH.l". One that was killed leaves the last file without its mark,
// perhaps with half a block at the end: the next one that opens the tape cuts that off and writes the mark, as a driver
// does when its user dies.
#pragma once

#include "storage/device/tape_dev.h"

inline constexpr int64 VTAPE_MARK_SIZE = 20;
inline constexpr int64 VTAPE_LENGTH_SIZE = 4;
inline constexpr int64 VTAPE_CAPACITY = 41'943'040; // in units of 512 bytes

class vtape : public tape_dev {
public:
    int d_ioctl(int descriptor, unsigned long request, void* argument) override;
    // A drive without a tape can be opened without waiting (O_NONBLOCK), and then refuses everything. So does one whose
    // file isn't a tape (EMEDIUMTYPE) or is in use elsewhere (EBUSY).
    int d_open(const char* path, int flags) override;
    int d_close(int descriptor) override;
    // The next block. 0: a file mark, and right behind that the end of the data. ENOMEM: it didn't fit, and is passed.
    ssize_t d_read(int descriptor, void* buffer, size_t length) override;
    ssize_t d_write(int descriptor, const void* buffer, size_t length) override; // the block as a whole, or -1
    boffset_t lseek(DCR*, boffset_t, int) override { return -1; }
    bool offline() override; // leaves the device closed

    int64 max_block = VTAPE_CAPACITY; // a tape that is longer takes no more blocks, only marks

private:
    struct Mark {
        int64 previous, next;
    };

    bool load(const char* path);
    bool read_mark(int64 offset, Mark& mark);
    bool write_mark(int64 offset, const Mark& mark);
    bool link_mark(int64 offset, int64 next);
    bool ends_in_mark();
    bool repair_end();

    // As drives do: 0, or -1 with errno. Those without a count do one step.
    int tape_op(int operation, int count);
    int tape_get(mtget* status);
    int rewind_tape();
    int go_to_end();
    int erase();
    int fsf();
    int bsf();
    int fsr(int count);
    int bsr();
    int weof();
    bool read_fm(int64 offset); // the head stands behind that mark then
    bool truncate_file();       // what lies behind the head is gone
    void check_eof();           // a file that was written gets its mark before the head leaves it
    int fail(int error);

    int32_t fd = -1;
    int32_t lockfd = -1;
    int32_t no_tape = ENOMEDIUM; // why there is none in the drive; 0: there is one
    int64 position = 0;          // of the head
    int64 end = 0;               // of the data
    int64 last_FM = 0;           // the mark before cur_FM
    int64 cur_FM = 0;            // the mark that the current file begins with
    int64 next_FM = 0;
    bool eof_flag = false;   // the head has just passed a mark
    bool eot_flag = false;   // the tape is full
    bool eod_flag = false;   // the head has passed the end of the data
    bool bot_flag = false;   // the head is at the beginning
    bool need_eof = false;   // the current file was written and has no mark at its end yet
    bool is_damaged = false; // nobody knows where the data end: nothing may be written
    int32_t current_file = -1;
    int32_t current_block = -1; // -1: unknown
};
