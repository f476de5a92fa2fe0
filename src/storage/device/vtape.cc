// The virtual tape: what a drive does, done to one file. Only this process changes the file while it is open, so its
// length is known without asking.
#include "storage/device/vtape.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/uio.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <string>

#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "storage/volume/block.h"

// Plays a tape drive by moving a head through a file of blocks and linked marks. d_ioctl passes
// operations to tape_op, which calls one-step methods; d_read and d_write work at the same head.
// They share position, end and the offsets of three marks, where cur_FM is the mark before the
// head and the other two are its neighbours. A write cuts off what lies behind the head and sets
// need_eof; movements, reads and closing call check_eof first, so the missing mark is written
// before the head leaves. Nothing moves until load has cleared no_tape.
static constexpr int64 FIRST_BLOCK = VTAPE_MARK_SIZE;

// --- Marks ----------------------------------------------------------------------------------------------------------

bool vtape::read_mark(int64 offset, Mark& mark) {
    unsigned char bytes[VTAPE_MARK_SIZE];
    // Tested against end, so that a link pointing outside the data, or a mark cut short, counts as
    // no mark.
    if (offset < 0 || offset + VTAPE_MARK_SIZE > end || pread(fd, bytes, sizeof(bytes), offset) != sizeof(bytes)) {
        return false;
    }
    uint32_t length;
    memcpy(&length, bytes, 4);
    memcpy(&mark.previous, bytes + 4, 8);
    memcpy(&mark.next, bytes + 12, 8);
    // The first four bytes lie where a block has its length. Blocks have at least one byte, so 0
    // there tells a mark from a block.
    return length == 0;
}

bool vtape::write_mark(int64 offset, const Mark& mark) {
    unsigned char bytes[VTAPE_MARK_SIZE] = {};
    memcpy(bytes + 4, &mark.previous, 8);
    memcpy(bytes + 12, &mark.next, 8);
    const ssize_t written = pwrite(fd, bytes, sizeof(bytes), offset);
    if (written == sizeof(bytes)) return true;
    const int error = written < 0 ? errno : ENOSPC;
    // Half a mark is cut off again, so the tape ends where it did. That is right only for a mark
    // at the end of the file, where the callers put it. errno is kept aside because ftruncate may
    // change it.
    if (written > 0 && ftruncate(fd, offset) != 0) is_damaged = true;
    errno = error;
    return false;
}

bool vtape::link_mark(int64 offset, int64 next) {
    return pwrite(fd, &next, sizeof(next), offset + 12) == sizeof(next);
}

// Changes nothing if the mark can't be read. The file number and the flags are left to the
// callers, since the head may have come here from either side.
bool vtape::read_fm(int64 offset) {
    Mark mark;
    if (!read_mark(offset, mark)) return false;
    last_FM = mark.previous;
    cur_FM = offset;
    next_FM = mark.next;
    position = offset + VTAPE_MARK_SIZE;
    current_block = 0;
    return true;
}

// --- Loading --------------------------------------------------------------------------------------------------------

// Two looks instead of a walk along the whole tape.
bool vtape::ends_in_mark() {
    const int64 last = end - VTAPE_MARK_SIZE;
    Mark mark, before;
    // Zeros at the end of a block could look like a last mark, so the mark before must point back
    // to this one. With one block of 10 bytes the marks lie at 0 and 34 and the file has 54 bytes:
    // last is 34, and mark 0 must have 34 as its next.
    if (!read_mark(last, mark) || mark.next != 0) return false;
    return last == 0 || (mark.previous < last && read_mark(mark.previous, before) && before.next == last);
}

// Finds the last mark and the whole blocks behind it, and ends the tape there. False: the file couldn't be written, or
// what lies there isn't the end of a tape.
bool vtape::repair_end() {
    int64 last = 0;
    Mark mark, next;
    if (!read_mark(last, mark)) return false;
    // Offsets must grow, so links that form a circle can't keep the loop running.
    while (mark.next > last && read_mark(mark.next, next) && next.previous == last) {
        last = mark.next;
        mark = next;
    }
    int64 at = last + VTAPE_MARK_SIZE;
    while (at + VTAPE_LENGTH_SIZE <= end) {
        uint32_t length;
        if (pread(fd, &length, sizeof(length), at) != sizeof(length)) return false;
        // A mark that nothing points to may be the last thing that was written.
        if (length == 0 && end - at > VTAPE_MARK_SIZE) return false;
        if (length > MAX_BLOCK_LENGTH) return false;
        // With the only mark at 0, a block of 30 bytes at 20 and a torn one of 60 at 54 in a file
        // of 100 bytes, 54 + 4 + 60 passes the end. The tape is cut at 54, gets its mark there,
        // and ends at 74.
        if (length == 0 || at + VTAPE_LENGTH_SIZE + length > end) break;
        at += VTAPE_LENGTH_SIZE + length;
    }
    DMSG(50, "vtape ends at %lld, last mark %lld, length %lld\n", at, last, end);
    // The refusals above come before this, so a file that isn't understood keeps its bytes.
    if (ftruncate(fd, at) != 0) return false;
    end = at;
    // No whole block follows the last mark, so no new one is needed; only a link to something cut
    // off must go.
    if (at == last + VTAPE_MARK_SIZE) return link_mark(last, 0);
    if (!write_mark(at, {last, 0}) || !link_mark(last, at)) return false;
    end += VTAPE_MARK_SIZE;
    return true;
}

// Sets no_tape when there is none.
bool vtape::load(const char* path) {
    no_tape = 0;
    fd = ::open(path, O_RDWR | O_CLOEXEC);
    if (fd < 0) {
        no_tape = errno == ENOENT ? ENOMEDIUM : errno;
        return false;
    }
    const std::string lock_path = std::string(path) + ".l";
    lockfd = ::open(lock_path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (lockfd < 0) {
        berrno be;
        DMSG(50, "Unable to open vtape device lock %s ERR=%s\n", lock_path.c_str(), be.bstrerror());
    }
    // Of the descriptor, not of the process: another device of this daemon may have the same file.
    struct flock whole {};
    // The zeroed fields matter: l_len 0 covers the file to its end, and locks of a descriptor
    // demand l_pid 0.
    whole.l_type = F_WRLCK;
    whole.l_whence = SEEK_SET;
    if (lockfd >= 0 && fcntl(lockfd, F_OFD_SETLK, &whole) != 0 && (errno == EAGAIN || errno == EACCES)) {
        no_tape = EBUSY;
        return false;
    }
    struct stat status;
    // The length is asked only now, with the lock requested: a previous holder may have been
    // writing until then.
    if (fstat(fd, &status) != 0) {
        no_tape = errno;
        return false;
    }
    end = status.st_size;
    is_damaged = false;
    Mark first;
    if (end == 0) {
        if (!write_mark(0, {0, 0})) {
            no_tape = errno;
            return false;
        }
        end = VTAPE_MARK_SIZE;
    } else if (!S_ISREG(status.st_mode) || !read_mark(0, first) || first.previous != 0) {
        no_tape = EMEDIUMTYPE; // whatever it is, it isn't ours to empty
        return false;
    }
    // A tape that can't be repaired is loaded all the same. It can be read, but truncate_file
    // refuses every change.
    if (!ends_in_mark()) is_damaged = !repair_end();
    // Must be cleared before rewind_tape, which would otherwise write a mark owed from before this
    // load.
    need_eof = false;
    return rewind_tape() == 0;
}

int vtape::d_open(const char* path, int flags) {
    if (load(path)) return fd;
    const int error = no_tape ? no_tape : EIO;
    DMSG(50, "Unable to open vtape device %s ERR=%s\n", path, strerror(error));
    d_close(fd);
    // d_close has just set ENOMEDIUM, so the real reason is put back for the requests that follow.
    no_tape = error;
    // Gives the caller a valid descriptor for a drive without a tape, while no_tape makes reads,
    // writes and operations fail.
    if (flags & O_NONBLOCK) fd = ::open("/dev/null", O_RDWR | O_CLOEXEC);
    errno = error;
    return fd;
}

int vtape::d_close(int) {
    // Needs the file still open and the lock still held. A second close finds no_tape set and both
    // descriptors at -1, and does no harm.
    if (no_tape == 0) check_eof();
    for (int32_t* descriptor : {&fd, &lockfd}) { // the lock goes last
        if (*descriptor >= 0) ::close(*descriptor);
        *descriptor = -1;
    }
    no_tape = ENOMEDIUM;
    return 0;
}

// Closing a device takes it offline, so this must not close the device in turn.
bool vtape::offline() {
    d_close(fd);
    clear_opened();
    eof_flag = eot_flag = eod_flag = bot_flag = false;
    current_file = current_block = -1;
    return true;
}

// --- Data -----------------------------------------------------------------------------------------------------------

int vtape::fail(int error) {
    errno = error;
    return -1;
}

ssize_t vtape::d_read(int, void* buffer, size_t length) {
    if (no_tape) return fail(no_tape);
    check_eof();
    if (eod_flag) return fail(EIO);
    bot_flag = false;
    uint32_t block_length = 0;
    if (position >= end) { // the first time that counts as a mark
        // Behind a last mark eof_flag is set already, so this read returns 0 and sets eod_flag,
        // and the next one fails with EIO. If the last file has no mark, one more 0 comes first,
        // in the mark's place.
        if (eof_flag) {
            eod_flag = true;
            current_block = -1;
        }
        eof_flag = !eof_flag;
        return 0;
    }
    eof_flag = false;
    if (pread(fd, &block_length, sizeof(block_length), position) != sizeof(block_length)) return fail(EIO);
    if (block_length == 0) {
        // A length of 0 is accepted only where the current mark's link points; anything else means
        // that the chain is broken.
        if (next_FM != position || !read_fm(position)) return fail(EIO);
        current_file++;
        eof_flag = true;
        return 0;
    }
    const int64 data = position + VTAPE_LENGTH_SIZE;
    if (data + block_length > end) return fail(EIO);
    // A block that is too long isn't read at all, but the head passes it: one of 5000 bytes for a
    // buffer of 4096 moves position by 5004 and gives ENOMEM.
    if (block_length <= length && pread(fd, buffer, block_length, data) != static_cast<ssize_t>(block_length)) {
        DMSG(50, "EOT during reading\n");
        current_block = -1;
        return fail(EIO);
    }
    position = data + block_length;
    if (current_block >= 0) current_block++;
    if (block_length <= length) return block_length;
    DMSG(100, "Need more buffer to read next block %u > %u\n", block_length, static_cast<uint32_t>(length));
    return fail(ENOMEM);
}

bool vtape::truncate_file() {
    if (is_damaged) {
        errno = EIO;
        return false;
    }
    if (position == end) return true;
    // The link must be reset along with the cut, or the current mark would point to one that is
    // gone.
    if (ftruncate(fd, position) != 0 || !link_mark(cur_FM, 0)) return false;
    end = position;
    next_FM = 0;
    return true;
}

ssize_t vtape::d_write(int, const void* buffer, size_t length) {
    if (no_tape) return fail(no_tape);
    if (!truncate_file()) return -1;
    // The default limit is 41,943,040 * 512 = 21,474,836,480 bytes. What counts is the length
    // before the write, so the last block may reach beyond it.
    eot_flag = end > max_block * 512;
    if (eot_flag) {
        DMSG(50, "write nothing, EOT !\n");
        return fail(ENOSPC);
    }
    auto block_length = static_cast<uint32_t>(length);
    // Length and data go out in one call, so there is a single partial write to undo.
    const iovec parts[] = {{&block_length, sizeof(block_length)}, {const_cast<void*>(buffer), length}};
    const ssize_t wanted = static_cast<ssize_t>(sizeof(block_length) + length);
    const ssize_t written = pwritev(fd, parts, 2, position);
    if (written != wanted) {
        const int error = written < 0 ? errno : ENOSPC;
        if (written > 0 && ftruncate(fd, position) != 0) is_damaged = true;
        eot_flag = error == ENOSPC;
        DMSG(50, "Not enough space writing only %lld of %lld requested\n", int64{written}, int64{wanted});
        return fail(error);
    }
    position = end = position + wanted;
    if (current_block >= 0) current_block++;
    bot_flag = eof_flag = false;
    eod_flag = need_eof = true;
    return static_cast<ssize_t>(length);
}

// --- Operations -----------------------------------------------------------------------------------------------------

// A full tape takes it: the room that drives keep for marks behind the last block is what the volume ends in.
int vtape::weof() {
    // The mark is written before the link to it. If the process dies in between, repair_end finds
    // a mark that nothing points to, and replaces it.
    if (!truncate_file() || !write_mark(position, {cur_FM, 0}) || !link_mark(cur_FM, position)) return -1;
    last_FM = cur_FM;
    cur_FM = position;
    next_FM = 0;
    position = end = position + VTAPE_MARK_SIZE;
    current_file++;
    current_block = 0;
    need_eof = eod_flag = bot_flag = false;
    eof_flag = true;
    return 0;
}

// A mark that can't be written now is written when the tape is opened again.
void vtape::check_eof() {
    if (!need_eof) return;
    // Cleared before the try, so a failure isn't repeated by each later request; is_damaged then
    // stops further writing.
    need_eof = false;
    if (weof() != 0) is_damaged = true;
}

int vtape::rewind_tape() {
    check_eof();
    if (!read_fm(0)) return fail(EIO);
    eod_flag = eof_flag = eot_flag = false;
    bot_flag = true;
    current_file = 0;
    return 0;
}

int vtape::go_to_end() {
    check_eof();
    while (next_FM != 0) {
        // Going from mark to mark keeps current_file right without reading blocks. The offsets
        // must grow here too.
        if (next_FM <= cur_FM || !read_fm(next_FM)) return fail(EIO);
        current_file++;
    }
    if (is_damaged) return fail(EIO);
    position = end;
    current_block = -1;
    eof_flag = bot_flag = false;
    eod_flag = true;
    return 0;
}

int vtape::erase() {
    // Rewinding puts the head behind the first mark, so the cut leaves just that one, with both
    // links 0.
    if (rewind_tape() != 0 || !truncate_file()) return -1;
    eod_flag = true;
    return 0;
}

int vtape::fsf() {
    check_eof();
    if (eod_flag) {
        current_block = -1;
        return fail(EIO);
    }
    bot_flag = false;
    if (next_FM > cur_FM) {
        if (!read_fm(next_FM)) return fail(EIO);
        current_file++;
        eof_flag = true;
        return 0;
    }
    // Behind the last mark one more step is granted.
    const bool was_behind_mark = eof_flag;
    // On a rewound tape with marks at 0 and 54, the first call goes behind 54, the second comes
    // here and succeeds, and the third fails at eod_flag. On an empty tape just rewound the first
    // call already fails, as rewinding clears eof_flag.
    position = end;
    current_block = -1;
    eof_flag = false;
    eod_flag = true;
    if (was_behind_mark) return 0;
    DMSG(50, "Try to FSF after EOT\n");
    return fail(EIO);
}

int vtape::bsf() {
    check_eof();
    if (current_file == 0) {
        rewind_tape();
        return fail(EIO);
    }
    // Kept because read_fm overwrites cur_FM. The head ends in front of this mark, in the file
    // before it, so a write there replaces the mark and a forward step passes it again.
    const int64 mark = cur_FM;
    if (!read_fm(last_FM)) return fail(EIO);
    position = mark;
    current_file--;
    current_block = -1;
    eof_flag = eot_flag = eod_flag = bot_flag = false;
    return 0;
}

int vtape::fsr(int count) {
    check_eof();
    if (eod_flag) return fail(EIO);
    eof_flag = bot_flag = false;
    for (; count > 0; count--) {
        uint32_t length = 0;
        if (position >= end) {
            eof_flag = true;
            return fail(EIO);
        }
        if (pread(fd, &length, sizeof(length), position) != sizeof(length)) return fail(EIO);
        if (length == 0) {
            // The mark is passed although the request fails: asked for 5 blocks with 3 left, the
            // head ends behind the mark, at block 0 of the next file.
            if (next_FM == position && read_fm(position)) {
                current_file++;
                eof_flag = true;
            }
            return fail(EIO);
        }
        if (position + VTAPE_LENGTH_SIZE + length > end) return fail(EIO);
        position += VTAPE_LENGTH_SIZE + length;
        if (current_block >= 0) current_block++;
    }
    return 0;
}

// Walks from the beginning of the file up to the block before the head. Where there is none, the head goes back over
// the mark and says so.
int vtape::bsr() {
    check_eof();
    if (bot_flag) return fail(EIO);
    int64 before = -1, at = cur_FM + VTAPE_MARK_SIZE;
    // Counting starts at -1, so number is that of the block found: behind three blocks it ends at
    // 2. That makes current_block known again even if it was -1.
    int32_t number = -1;
    while (at < position) {
        uint32_t length = 0;
        if (pread(fd, &length, sizeof(length), at) != sizeof(length) || length == 0) return fail(EIO);
        before = at;
        at += VTAPE_LENGTH_SIZE + length;
        number++;
    }
    if (before < 0) {
        // Also the way taken right after a write: check_eof has put the head behind a new mark,
        // with no block in between. The result of bsf doesn't matter, since EIO is returned in
        // either case.
        bsf();
        return fail(EIO);
    }
    position = before;
    current_block = number;
    DMSG(100, "2 set offset=%lld %d:%d\n", position, current_file, current_block);
    eof_flag = eot_flag = eod_flag = false;
    bot_flag = position == FIRST_BLOCK;
    return 0;
}

// --- Requests -------------------------------------------------------------------------------------------------------

template<class F>
static int repeat(int count, F step) {
    int result;
    do {
        // The first failure ends the loop with its errno, and the steps done before it stay done.
        // The step comes before the test, so a count of 0 still does one.
        result = step();
    } while (result == 0 && --count > 0);
    return result;
}

int vtape::tape_op(int operation, int count) {
    if (no_tape) return fail(no_tape);
    switch (operation) {
    case MTFSF: return repeat(count, [this] { return fsf(); });
    case MTBSF: return repeat(count, [this] { return bsf(); });
    case MTFSR: return fsr(count);
    case MTBSR: return repeat(count, [this] { return bsr(); });
    case MTWEOF: return repeat(count, [this] { return weof(); });
    case MTREW: return rewind_tape();
    case MTOFFL: return offline() ? 0 : -1;
    case MTEOM: return go_to_end();
    case MTERASE: return erase();
    // EIO and not ENOTTY, on which clrerror would take the operation for unknown to the drive.
    case MTBSFM:
    case MTFSFM: return fail(EIO);
    case MTRESET:
    case MTNOP:
    case MTRETEN:
    case MTSETBLK: return 0;
    // Codes in this range are accepted without effect, among them the MTSETDRVBUFFER that
    // set_os_device_parameters sends.
    default: return operation >= MTSEEK && operation <= MTMKPART ? 0 : fail(ENOTTY);
    }
}

int vtape::tape_get(mtget* status) {
    *status = {};
    // Unlike tape_op this answers without a tape too: GMT_DR_OPEN takes the place of GMT_ONLINE.
    status->mt_type = MT_ISSCSI2;
    status->mt_resid = -1;
    status->mt_dsreg = 1 << MT_ST_DENSITY_SHIFT | 1024; // density code and block size
    const struct {
        bool is_set;
        uint32_t bit;
    } bits[] = {{true, GMT_IM_REP_EN(~0U)},      {eof_flag, GMT_EOF(~0U)}, {bot_flag, GMT_BOT(~0U)},
                {eot_flag, GMT_EOT(~0U)},        {eod_flag, GMT_EOD(~0U)}, {no_tape == 0, GMT_ONLINE(~0U)},
                {no_tape != 0, GMT_DR_OPEN(~0U)}};
    for (const auto& bit : bits) {
        if (bit.is_set) status->mt_gstat |= bit.bit;
    }
    status->mt_fileno = current_file;
    status->mt_blkno = current_block;
    return 0;
}

int vtape::d_ioctl(int, unsigned long request, void* argument) {
    switch (request) {
    case MTIOCTOP: {
        const auto* operation = static_cast<const mtop*>(argument);
        return tape_op(operation->mt_op, operation->mt_count);
    }
    case MTIOCGET: return tape_get(static_cast<mtget*>(argument));
    case MTIOCPOS:
        // After moves that don't count blocks, such as going to the end or back over a mark, there
        // is no number to give.
        if (current_block < 0) return fail(EIO);
        static_cast<mtpos*>(argument)->mt_blkno = current_block;
        return 0;
    default: return fail(ENOTTY);
    }
}
