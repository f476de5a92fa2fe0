// The data record of one file. The job's thread reads a block and sends it from the same memory; of large files another
// thread digests it meanwhile.
//
// A block's memory:  [position, 8 bytes, big-endian, in sparse records] data
#include "filed/backup/send_data.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstring>
#include <system_error>

#include <fcntl.h>
#include <zlib.h>

#include "filed/backup/digest_thread.h"
#include "filed/progress.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/text/codec.h"
#include "lib/text/shown_name.h"

static constexpr int32_t POSITION_SIZE = 8;
static constexpr int64 SEQUENTIAL_SIZE = 1 << 20; // from here on the system is asked to read further ahead
static constexpr uint32_t MAX_READ_ERRORS = 1000;

// A block that doesn't get smaller grows by a few bytes, and the receiver takes no more than its limit.
static constexpr int32_t compressed_size(int32_t block) {
    return block + (block + 999) / 1000 + 30;
}
static constexpr int32_t MAX_BLOCK = 983040;
static_assert(compressed_size(MAX_BLOCK) + POSITION_SIZE <= MAX_RECV_LENGTH);

// The digest thread may lag so many blocks behind: enough that it has work while the job's thread waits for its turn.
static uint32_t digest_blocks(int32_t block) {
    constexpr int32_t memory = 4 << 20;
    return static_cast<uint32_t>(std::clamp(memory / block, 4, 64));
}

int32_t block_size(int32_t buffer_size) {
    return std::clamp(buffer_size, 512, MAX_BLOCK);
}

void new_data_buffers(FD_JCR* jcr, int32_t buffer_size) {
    jcr->buf_size = block_size(buffer_size);
    const size_t size = static_cast<size_t>(jcr->buf_size) * digest_blocks(jcr->buf_size);
    jcr->big_buf = static_cast<char*>(bmalloc_arena(size));
    jcr->compress_buf_size = compressed_size(jcr->buf_size);
    jcr->compress_buf = get_memory(jcr->compress_buf_size);
    jcr->record_batch = new RecordBatch(jcr->store_bsock);
}

void free_data_buffers(FD_JCR* jcr) {
    delete jcr->record_batch;
    jcr->record_batch = nullptr;
    delete jcr->digest_thread;
    jcr->digest_thread = nullptr;
    if (auto* deflater = static_cast<z_stream*>(jcr->pZLIB_compress_workset)) {
        deflateEnd(deflater);
        bfree(deflater);
        jcr->pZLIB_compress_workset = nullptr;
    }
    bfree_and_null(jcr->big_buf);
    free_and_null_pool_memory(jcr->compress_buf);
    jcr->compress_buf_size = 0;
}

bool report_send_error(FD_JCR* jcr) {
    if (!jcr->is_job_canceled()) {
        JMSG_HERE(jcr, M_FATAL, 0, "Network send error to SD. ERR=%s\n", jcr->store_bsock->bstrerror());
    }
    return false;
}

// --- Compression ----------------------------------------------------------------------------------------------------

static bool report_zlib_error(FD_JCR* jcr, checked_format<int> message, int status) {
    Jmsg(jcr, M_FATAL, 0, message, status);
    jcr->setJobStatus(JS_ERROR_TERMINATED);
    return false;
}

// The job's one stream, set to the file's level. Null after a message.
static z_stream* start_deflating(FD_JCR* jcr, int level) {
    auto* deflater = static_cast<z_stream*>(jcr->pZLIB_compress_workset);
    if (!deflater) {
        deflater = static_cast<z_stream*>(bcalloc(1, sizeof(z_stream)));
        if (int status = deflateInit(deflater, Z_DEFAULT_COMPRESSION); status != Z_OK) {
            bfree(deflater);
            report_zlib_error(jcr, "Compression deflateInit error: %d\n", status);
            return nullptr;
        }
        jcr->pZLIB_compress_workset = deflater;
    }
    if (int status = deflateParams(deflater, level, Z_DEFAULT_STRATEGY); status != Z_OK) {
        report_zlib_error(jcr, "Compression deflateParams error: %d\n", status);
        return nullptr;
    }
    return deflater;
}

// Compresses a block into a zlib stream of its own. Its length, or -1 after a message.
static int32_t deflate_block(FD_JCR* jcr, z_stream* deflater, char* data, int32_t length, char* output, int32_t room) {
    deflater->next_in = reinterpret_cast<Bytef*>(data);
    deflater->avail_in = static_cast<uInt>(length);
    deflater->next_out = reinterpret_cast<Bytef*>(output);
    deflater->avail_out = static_cast<uInt>(room);
    if (int status = deflate(deflater, Z_FINISH); status != Z_STREAM_END) {
        report_zlib_error(jcr, "Compression deflate error: %d\n", status);
        return -1;
    }
    auto written = static_cast<int32_t>(deflater->total_out);
    if (int status = deflateReset(deflater); status != Z_OK) {
        report_zlib_error(jcr, "Compression deflateReset error: %d\n", status);
        return -1;
    }
    return written;
}

// --- Digests --------------------------------------------------------------------------------------------------------

// Null when the system has no thread left: then the job's own one does it.
static DigestThread* thread_of_job(FD_JCR* jcr) {
    if (!jcr->digest_thread) {
        try {
            jcr->digest_thread = new DigestThread(digest_blocks(jcr->buf_size));
        } catch (const std::system_error& error) {
            DMSG(50, "No digest thread: %s\n", error.what());
        }
    }
    return jcr->digest_thread;
}

namespace {

// Feeds the file's digest, on the job's digest thread when the file is worth it, and says where each block may lie.
class BlockDigest {
public:
    BlockDigest(FD_JCR* jcr, const FF_PKT* ff, Digest* digest) : jcr_(jcr), digest_(digest) {
        const int64 size = ff->statp.st_size;
        bool large = ff->type == FT_RAW || size > 2 * jcr->buf_size || size < 0; // a plug-in may not know it
        if (digest && large) thread_ = thread_of_job(jcr);
    }
    ~BlockDigest() {
        if (thread_) thread_->finish();
    }
    BlockDigest(const BlockDigest&) = delete;
    BlockDigest& operator=(const BlockDigest&) = delete;

    char* next_block() {
        if (!thread_) return jcr_->big_buf; // always the same memory: it stays in the cache
        thread_->wait_for_block();
        return jcr_->big_buf + static_cast<size_t>(jcr_->buf_size) * (blocks_ % thread_->blocks);
    }
    void add(const char* data, int32_t length) {
        if (!digest_) return;
        if (thread_) {
            thread_->update(digest_, data, length);
            blocks_++;
        } else {
            crypto_digest_update(digest_, reinterpret_cast<const uint8_t*>(data), static_cast<uint32_t>(length));
        }
    }

private:
    FD_JCR* jcr_;
    Digest* digest_;
    DigestThread* thread_ = nullptr;
    uint32_t blocks_ = 0;
};

// --- Reading --------------------------------------------------------------------------------------------------------

void report_read_error(FD_JCR* jcr, FF_PKT* ff) {
    berrno error;
    Jmsg(jcr, M_ERROR, 0, "Read error on file %s. ERR=%s\n", shown_name(ff->fname), error.bstrerror(ff->bfd.berrno));
    const uint32_t errors = jcr->JobErrors;
    ++jcr->JobErrors;
    if (errors > MAX_READ_ERRORS) Jmsg(jcr, M_FATAL, 0, "Too many errors. JobErrors=%d.\n", jcr->JobErrors.get());
}

struct Block {
    char* data;
    int32_t length; // 0 at the end, below 0 after a read error
    int64 position;
};

// Reads a file's blocks in order. In a sparse record whole blocks of zeros are left out, except those of devices and
// FIFOs: a restore writes them in place, where other data stand or no position can be set.
class BlockReader {
public:
    BlockReader(FD_JCR* jcr, FF_PKT* ff)
        : jcr_(jcr), ff_(ff), size_(ff->statp.st_size), sparse_(ff->flags & FO_SPARSE_DATA),
          plain_file_(S_ISREG(ff->statp.st_mode) && !ff->bfd.cmd_plugin) {
        if (plain_file_ && size_ >= SEQUENTIAL_SIZE) posix_fadvise(ff->bfd.fid, 0, 0, POSIX_FADV_SEQUENTIAL);
    }

    Block next(char* place, int32_t room) {
        for (;;) {
            // A regular file ends where its attributes say: what it grows by belongs to the next backup, and one that
            // never stops growing must not keep this one.
            int32_t wanted = plain_file_ ? static_cast<int32_t>(std::min<int64>(room, size_ - position_)) : room;
            if (wanted <= 0) return {place, 0, position_};
            ssize_t count = bread(&ff_->bfd, place, static_cast<size_t>(wanted));
            if (count < 0 && ff_->bfd.berrno == EINTR && !jcr_->is_job_canceled()) continue;
            if (count <= 0) return {place, static_cast<int32_t>(count), position_};
            auto length = static_cast<int32_t>(count);
            int64 position = position_;
            position_ += length;
            if (sparse_ && length == room && position_ < size_ && is_buf_zero(place, length)) {
                if (jcr_->is_job_canceled()) return {place, 0, position};
                if (plain_file_) position_ = skip_hole(&ff_->bfd, position_, room, size_);
                continue;
            }
            return {place, length, ff_->flags & FO_KEEP_OFFSETS ? ff_->bfd.offset : position};
        }
    }

    // Once `last` is the end. Reports a read error.
    Sent result(const Block& last) const {
        if (last.length < 0) {
            if (plain_file_ && ff_->bfd.berrno == ESTALE) return Sent::stale;
            report_read_error(jcr_, ff_);
            return Sent::cut;
        }
        // Some file systems name a size that their files never had. Others had it: whoever writes a file anew empties it
        // first, and it may be as long as before by now. Then there is more to read.
        if (!plain_file_ || position_ >= size_) return Sent::whole;
        struct stat now;
        char more;
        const bool shrank = fstat(ff_->bfd.fid, &now) == 0 && now.st_size < size_;
        return shrank || bread(&ff_->bfd, &more, 1) > 0 ? Sent::stale : Sent::whole;
    }

private:
    FD_JCR* jcr_;
    FF_PKT* ff_;
    const int64 size_;
    const bool sparse_;
    const bool plain_file_;
    int64 position_ = 0;
};

} // namespace

static void put_position(char* place, int64 position) {
    auto* cursor = reinterpret_cast<uint8_t*>(place);
    serial_uint64(&cursor, static_cast<uint64>(position));
}

// --- Small files ----------------------------------------------------------------------------------------------------

static void put_record_head(RecordBatch* batch, int32_t FileIndex, int stream, int64 size) {
    char* place = batch->begin_message();
    char* end = std::to_chars(place, place + 12, FileIndex).ptr;
    *end++ = ' ';
    end = std::to_chars(end, end + 12, stream).ptr;
    *end++ = ' ';
    end = std::to_chars(end, end + 21, size).ptr;
    batch->end_message(static_cast<int32_t>(end - place));
}

bool begin_record(FD_JCR* jcr, int32_t FileIndex, int stream, int64 size, int32_t room) {
    if (!jcr->record_batch->make_room(room + RECORD_HEAD)) return false;
    put_record_head(jcr->record_batch, FileIndex, stream, size);
    return true;
}

bool send_record(FD_JCR* jcr, int32_t FileIndex, int stream, const char* bytes, uint32_t length) {
    const auto size = static_cast<int32_t>(length);
    if (size <= RecordBatch::MAX_ROOM - RECORD_HEAD) {
        if (!begin_record(jcr, FileIndex, stream, 0, size)) return report_send_error(jcr);
        memcpy(jcr->record_batch->begin_message(), bytes, length);
        jcr->record_batch->end_message(size);
        jcr->record_batch->end_record();
        return true;
    }
    BSOCK* sd = jcr->store_bsock;
    const bool sent = sd->fsend("%ld %d 0", FileIndex, stream) && sd->send_data(bytes, size) && sd->end_record();
    return sent || report_send_error(jcr);
}

bool is_small_file(const FD_JCR* jcr, const FF_PKT* ff) {
    constexpr uint32_t more = FO_COMPRESS | FO_KEEP_OFFSETS | FO_DIGEST_SHA256 | FO_DIGEST_SHA512;
    return ff->type == FT_REG && !ff->linked && !ff->bfd.cmd_plugin && !(ff->flags & more) && ff->statp.st_size > 0 &&
           ff->statp.st_size <= std::min(jcr->buf_size - POSITION_SIZE, RecordBatch::MAX_ROOM / 2);
}

static Sent send_failed(FD_JCR* jcr) {
    report_send_error(jcr);
    return Sent::failed;
}

Sent send_small_file(FD_JCR* jcr, int stream, FF_PKT* ff, int digest_stream) {
    RecordBatch* batch = jcr->record_batch;
    const auto size = static_cast<int32_t>(ff->statp.st_size);
    const int32_t prefix = ff->flags & FO_SPARSE_DATA ? POSITION_SIZE : 0;
    if (!begin_record(jcr, ff->FileIndex, stream, size, prefix + size + RECORD_HEAD)) return send_failed(jcr);

    char* message = batch->begin_message();
    char* data = message + prefix;
    BlockReader reader(jcr, ff);
    int32_t length = 0;
    Block part;
    while ((part = reader.next(data + length, size - length)).length > 0) length += part.length;
    if (jcr->is_job_canceled()) return Sent::failed;
    const Sent result = reader.result(part);
    if (prefix) put_position(message, 0);
    batch->end_message(length > 0 ? prefix + length : 0);
    batch->end_record();
    if (digest_stream != STREAM_NONE && result == Sent::whole) {
        put_record_head(batch, ff->FileIndex, digest_stream, 0); // its data are still in this room
        batch->add_digest(thread_of_job(jcr), crypto_digest_stream_type(digest_stream), data, length);
        batch->end_record();
    }
    if (length > 0) {
        jcr->ReadBytes += static_cast<uint64>(length);
        jcr->JobBytes += static_cast<uint64>(prefix + length);
        report_progress(jcr);
    }
    return result;
}

// --- Any file -------------------------------------------------------------------------------------------------------

// Only short messages are worth a copy.
static bool send_block(FD_JCR* jcr, const char* data, int32_t length) {
    constexpr int32_t most = 16384;
    if (length > most) return jcr->store_bsock->send_data(data, length);
    if (!jcr->record_batch->make_room(length + RECORD_HEAD)) return false;
    memcpy(jcr->record_batch->begin_message(), data, static_cast<size_t>(length));
    jcr->record_batch->end_message(length);
    return true;
}

Sent send_data(FD_JCR* jcr, int stream, FF_PKT* ff, Digest* digest) {
    const int32_t prefix = ff->flags & (FO_SPARSE_DATA | FO_KEEP_OFFSETS) ? POSITION_SIZE : 0;
    z_stream* deflater = nullptr;
    if (stream == STREAM_GZIP_DATA || stream == STREAM_SPARSE_GZIP_DATA) {
        deflater = start_deflating(jcr, ff->Compress_level);
        if (!deflater) return Sent::failed;
    }
    if (!begin_record(jcr, ff->FileIndex, stream, ff->statp.st_size, 0)) return send_failed(jcr);

    BlockReader reader(jcr, ff);
    BlockDigest digester(jcr, ff, digest);
    Block block;
    for (;;) {
        char* message = digester.next_block();
        block = reader.next(message + prefix, jcr->buf_size - prefix);
        if (jcr->is_job_canceled()) return Sent::failed; // that also interrupts a read
        if (block.length <= 0) break;

        jcr->ReadBytes += static_cast<uint64>(block.length);
        digester.add(block.data, block.length);
        int32_t length = block.length;
        if (deflater) {
            message = jcr->compress_buf;
            length =
                deflate_block(jcr, deflater, block.data, length, message + prefix, jcr->compress_buf_size - prefix);
            if (length < 0) return Sent::failed;
        }
        if (prefix) put_position(message, block.position);
        length += prefix;
        if (!send_block(jcr, message, length)) return send_failed(jcr);
        jcr->JobBytes += static_cast<uint64>(length);
        report_progress(jcr);
    }
    if (!jcr->record_batch->make_room(RECORD_HEAD)) return send_failed(jcr);
    jcr->record_batch->end_record();
    return reader.result(block);
}
