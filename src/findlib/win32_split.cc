// Takes the file data out of a stream in the Windows backup format. Headers, names and the data of other kinds of
// streams may be cut anywhere between two blocks.
#include <algorithm>
#include <bit>
#include <cstring>

#include "findlib/bfile.h"

static constexpr int32_t FILE_DATA = 1;

// The value is passed by copy, so out may point to where it came from, as in read_header.
void int32_LE2BE(int32_t* out, int32_t value) {
    *out = std::endian::native == std::endian::big
               ? static_cast<int32_t>(__builtin_bswap32(static_cast<uint32_t>(value)))
               : value;
}

void int64_LE2BE(int64* out, int64 value) {
    *out = std::endian::native == std::endian::big ? static_cast<int64>(__builtin_bswap64(static_cast<uint64>(value)))
                                                   : value;
}

// Fixed offsets make it independent of alignment and of padding in the struct. All 20 bytes must
// have arrived.
static BWIN32_STREAM_ID read_header(const unsigned char* bytes) {
    BWIN32_STREAM_ID header;
    memcpy(&header.dwStreamId, bytes, 4);
    memcpy(&header.dwStreamAttributes, bytes + 4, 4);
    memcpy(&header.Size, bytes + 8, 8);
    memcpy(&header.dwStreamNameSize, bytes + 16, 4);
    int32_LE2BE(&header.dwStreamId, header.dwStreamId);
    int32_LE2BE(&header.dwStreamAttributes, header.dwStreamAttributes);
    int64_LE2BE(&header.Size, header.Size);
    int32_LE2BE(&header.dwStreamNameSize, header.dwStreamNameSize);
    return header;
}

// The positions in the state count from the start of the current block and may lie before or
// behind it. Each round writes what the block holds of the current data, then takes the next
// header. After false they haven't been moved on, so the stream can't be continued.
bool processWin32BackupAPIBlock(BFILE* bfd, void* buffer, ssize_t length) {
    PROCESS_WIN32_BACKUPAPIBLOCK_CONTEXT& state = bfd->win32DecompContext;
    const char* block = static_cast<const char*>(buffer);
    for (;;) {
        int64 begin = std::max<int64>(state.data_begin, 0);
        int64 end = std::min<int64>(state.liNextHeader, length);
        if (state.bIsInData && begin < end) {
            auto count = static_cast<size_t>(end - begin);
            if (bwrite(bfd, block + begin, count) != static_cast<ssize_t>(count)) return false;
        }
        if (state.liNextHeader >= length) break;

        // A negative position: that many bytes of the header came with the block before.
        int64 known = std::max<int64>(-state.liNextHeader, 0);
        int64 from = std::max<int64>(state.liNextHeader, 0);
        // With headers of 20 bytes and one at 90 in a block of 100, 10 bytes are kept and its
        // position becomes -10; the next block gives the other 10.
        int64 count = std::min<int64>(WIN32_STREAM_HEADER_SIZE - known, length - from);
        memcpy(state.header_bytes + known, block + from, static_cast<size_t>(count));
        state.bIsInData = false;
        if (known + count < WIN32_STREAM_HEADER_SIZE) break;

        const BWIN32_STREAM_ID& header = state.header_stream = read_header(state.header_bytes);
        // A negative size could lead back to bytes already passed, and the loop might not end.
        if (header.dwStreamNameSize < 0 || header.Size < 0) return false;
        // The name is passed over by position alone. A header at -10 without a name puts its data
        // at 10.
        state.data_begin = state.liNextHeader + WIN32_STREAM_HEADER_SIZE + header.dwStreamNameSize;
        if (__builtin_add_overflow(state.data_begin, header.Size, &state.liNextHeader)) return false;
        state.bIsInData = header.dwStreamId == FILE_DATA;
    }
    state.liNextHeader -= length;
    state.data_begin -= length;
    return true;
}
