// Where a damaged disk volume can be read again: for the readers of a daemon that goes on past errors (option -p).
#include <algorithm>
#include <cstring>
#include <vector>

#include "lib/crypto/digest.h"
#include "storage/storage.h"

static constexpr uint64 SECTOR = 4096;

void suggest_salvage(SD_JCR* jcr) {
    if (forge_on || !jcr->is_JobType(JT_RESTORE)) return;
    Qmsg(jcr, M_ERROR, 0,
         "To restore all that can be read, start the storage daemon with the option -p and run the restore again.\n");
}

static ssize_t read_at(DCR* dcr, uint64 address, char* buffer, size_t length) {
    DEVICE* dev = dcr->dev;
    if (dev->lseek(dcr, static_cast<boffset_t>(address), SEEK_SET) < 0) return -1;
    return dev->read(buffer, length);
}

// What was backed up may look like a block: only a right checksum proves one. Where none was made, the next block or the
// end of the volume behind it must do.
static bool is_whole_block(DCR* dcr, uint64 address, uint64 size) {
    char header[BLKHDR2_LENGTH];
    auto has_header = [&](uint64 place) {
        return read_at(dcr, place, header, sizeof(header)) == sizeof(header) &&
               memcmp(header + BLKHDR_ID_OFFSET, BLKHDR2_ID, 4) == 0;
    };
    if (!has_header(address)) return false;
    const uint32_t checksum = number_in_header(header, 0), length = number_in_header(header, 4);
    if (length < BLKHDR2_LENGTH || length > MAX_BLOCK_LENGTH || address + length > size) return false;
    if (checksum == 0) return address + length == size || has_header(address + length);
    std::vector<char> block(length);
    for (uint32_t done = 0; done < length;) {
        const ssize_t count = read_at(dcr, address + done, block.data() + done, length - done);
        if (count <= 0) return false;
        done += static_cast<uint32_t>(count);
    }
    return bcrc32(reinterpret_cast<uint8_t*>(block.data()) + 4, static_cast<int32_t>(length - 4)) == checksum;
}

uint64 find_next_whole_block(DCR* dcr, uint64 address) {
    const boffset_t end = dcr->dev->lseek(dcr, 0, SEEK_END);
    const uint64 size = end > 0 ? static_cast<uint64>(end) : 0;
    std::vector<char> window(64 * 1024);
    int failures = 0;
    while (address < size && !dcr->jcr->is_job_canceled()) {
        const ssize_t count = read_at(dcr, address, window.data(), window.size());
        if (count <= 0) {
            // Each try may take a worn disk seconds: a long stretch is crossed faster.
            const uint64 step = ++failures > 64 ? window.size() : SECTOR;
            address = (address / SECTOR) * SECTOR + step;
            continue;
        }
        failures = 0;
        const char* from = window.data();
        const char* window_end = from + count;
        while (const void* id = memmem(from, static_cast<size_t>(window_end - from), BLKHDR2_ID, 4)) {
            from = static_cast<const char*>(id) + 1;
            const ptrdiff_t start = static_cast<const char*>(id) - window.data() - BLKHDR_ID_OFFSET;
            if (start >= 0 && is_whole_block(dcr, address + static_cast<uint64>(start), size)) {
                return address + static_cast<uint64>(start);
            }
        }
        constexpr ssize_t overlap = BLKHDR_ID_OFFSET + 3; // a header may lie across the end of the window
        address += static_cast<uint64>(count > overlap ? count - overlap : count);
    }
    return std::max(address, size);
}
