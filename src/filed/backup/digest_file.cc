// Which digest a file gets, and that of its data on disk, over the same bytes as the one that a backup records.
#include <algorithm>
#include <cerrno>
#include <memory>

#include <fcntl.h>
#include <unistd.h>

#include "filed/backup/send_data.h"
#include "lib/job/jobtext.h"
#include "lib/job/time_limits.h"
#include "lib/messages/report.h"
#include "lib/text/shown_name.h"

static constexpr uint32_t FIFO_TIMEOUT = 60; // seconds in which somebody must write
static constexpr int64 DEFAULT_BLOCK = 65536;
static constexpr size_t OFFSET_SIZE = 8; // of a sparse block's position, which takes away from its room

int choose_digest(uint32_t flags) {
    return flags & FO_DIGEST_MD5      ? STREAM_MD5_DIGEST
           : flags & FO_DIGEST_SHA1   ? STREAM_SHA1_DIGEST
           : flags & FO_DIGEST_SHA256 ? STREAM_SHA256_DIGEST
           : flags & FO_DIGEST_SHA512 ? STREAM_SHA512_DIGEST
                                      : STREAM_NONE;
}

Digest* new_file_digest(FD_JCR* jcr, int stream) {
    Digest* digest = crypto_digest_new(jcr, crypto_digest_stream_type(stream));
    if (!digest) Jmsg(jcr, M_WARNING, 0, "%s digest initialization failed\n", stream_to_ascii(stream));
    return digest;
}

int digest_file(JCR* jcr, FF_PKT* ff, Digest* digest) {
    bool special = ff->type == FT_RAW || ff->type == FT_FIFO;
    if (ff->statp.st_size <= 0 && !special) return 0;

    const uint64 flags = S_ISREG(ff->statp.st_mode) ? O_NOFOLLOW | O_NONBLOCK : 0;
    binit(&ff->bfd);
    btimer_t* timer = ff->type == FT_FIFO ? start_thread_timer(jcr, pthread_self(), FIFO_TIMEOUT) : nullptr;
    int fid = open_current_file(ff, flags);
    stop_thread_timer(timer);
    if (fid < 0) {
        ff->ff_errno = ff->bfd.berrno;
        berrno error;
        Jmsg(jcr, M_ERROR, 1, "     Cannot open %s: ERR=%s.\n", shown_name(ff->fname), error.bstrerror(ff->ff_errno));
        return 1;
    }
    read_digest(&ff->bfd, digest, jcr);
    bclose(&ff->bfd);
    return 0;
}

int64 skip_hole(BFILE* bfd, int64 at, int64 block, int64 size) {
    int64 data = lseek(bfd->fid, at, SEEK_DATA);
    if (data < 0 && errno == ENXIO) data = size;
    int64 blocks = (std::min(data, size - 1) - at) / block;
    if (blocks > 0) at += blocks * block;
    lseek(bfd->fid, at, SEEK_SET);
    return at;
}

bool has_huge_holes(const FF_PKT* ff) {
    constexpr int64 huge = int64{16} << 30, unit = 512; // of st_blocks
    return S_ISREG(ff->statp.st_mode) && !ff->cmd_plugin && ff->statp.st_size - ff->statp.st_blocks * unit > huge;
}

// The size in which a backup reads.
static size_t backup_block(const FD_JCR* jcr) {
    if (jcr->buf_size > 0) return static_cast<size_t>(jcr->buf_size);
    const int64 buffer = me && me->max_network_buffer_size > 0 ? me->max_network_buffer_size : DEFAULT_BLOCK;
    return static_cast<size_t>(block_size(static_cast<int32_t>(std::min<int64>(buffer, INT32_MAX))));
}

int read_digest(BFILE* bfd, Digest* digest, JCR* job) {
    FD_JCR* jcr = fd(job);
    const FF_PKT* ff = jcr->ff;
    const int64 size = ff->statp.st_size;
    const bool sparse = ff->flags & FO_SPARSE_DATA || has_huge_holes(ff);

    // As a backup does: whole blocks of zeros are left out, so they have to be cut in the same way, and what a regular
    // file has grown by since its status was taken isn't read.
    const size_t block = backup_block(jcr) - (sparse ? OFFSET_SIZE : 0);
    const bool plain_file = S_ISREG(ff->statp.st_mode) && !bfd->cmd_plugin;
    auto buffer = std::make_unique_for_overwrite<char[]>(block);
    int64 position = 0;
    ssize_t count = 0;
    while (!jcr->is_job_canceled()) {
        size_t wanted = plain_file ? std::min(block, static_cast<size_t>(size - position)) : block;
        count = wanted > 0 ? bread(bfd, buffer.get(), wanted) : 0;
        if (count < 0 && bfd->berrno == EINTR) continue;
        if (count <= 0) break;
        auto length = static_cast<size_t>(count);
        position += count;
        if (sparse && length == block && position < size && is_buf_zero(buffer.get(), static_cast<int>(count))) {
            if (plain_file) position = skip_hole(bfd, position, count, size);
            continue;
        }
        crypto_digest_update(digest, reinterpret_cast<uint8_t*>(buffer.get()), static_cast<uint32_t>(length));
        jcr->ReadBytes += length;
        if (jcr->is_JobType(JT_VERIFY)) jcr->JobBytes += length;
    }
    if (count < 0) {
        berrno error;
        Jmsg(jcr, M_ERROR, 1, "Error reading file %s: ERR=%s\n", shown_name(ff->fname), error.bstrerror(bfd->berrno));
        ++jcr->JobErrors;
        return -1;
    }
    return 0;
}
