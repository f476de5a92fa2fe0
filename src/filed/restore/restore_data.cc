// The data writer of a restore: turns data records back into a file's bytes and writes them where they belong.
#include "filed/restore/restore.h"

#include <unistd.h>
#include <zlib.h>

#include <algorithm>
#include <cstring>

#include "filed/progress.h"
#include "lib/core/memory.h"
#include "lib/core/pool.h"
#include "lib/messages/report.h"
#include "lib/text/codec.h"
#include "lib/text/numbers.h"

// Each record passes through extract_data, which decrypts it if need be and hands the plain
// content to write_record. That takes off the position, expands the data and stores them, while
// `data` and `length` always describe what is left to do. *addr follows the file's expanded bytes,
// so that sparse_data can tell whether a seek is needed. The inflate stream and its output buffer
// belong to the job and serve one record after another until free_inflater.
static constexpr uint32_t POSITION_SIZE = 8;
static constexpr uint32_t COMPRESSED_HEADER_SIZE = 12; // magic 4, length 4, level 2, version 2; big-endian
static constexpr int16_t COMPRESSED_VERSION = 1;

// -1 has every bit set, so a caller must compare with it before testing single flags.
int data_stream_flags(int32_t stream) {
    switch (stream) {
    case STREAM_FILE_DATA: return 0;
    case STREAM_GZIP_DATA:
    case STREAM_COMPRESSED_DATA: return FO_COMPRESS;
    case STREAM_SPARSE_DATA: return FO_SPARSE_DATA;
    case STREAM_SPARSE_GZIP_DATA:
    case STREAM_SPARSE_COMPRESSED_DATA: return FO_SPARSE_DATA | FO_COMPRESS;
    case STREAM_WIN32_DATA: return FO_WIN32_SPLIT;
    case STREAM_WIN32_GZIP_DATA:
    case STREAM_WIN32_COMPRESSED_DATA: return FO_WIN32_SPLIT | FO_COMPRESS;
    case STREAM_ENCRYPTED_FILE_DATA: return FO_ENCRYPT_DATA;
    case STREAM_ENCRYPTED_FILE_GZIP_DATA:
    case STREAM_ENCRYPTED_FILE_COMPRESSED_DATA: return FO_ENCRYPT_DATA | FO_COMPRESS;
    case STREAM_ENCRYPTED_WIN32_DATA: return FO_ENCRYPT_DATA | FO_WIN32_SPLIT;
    case STREAM_ENCRYPTED_WIN32_GZIP_DATA:
    case STREAM_ENCRYPTED_WIN32_COMPRESSED_DATA: return FO_ENCRYPT_DATA | FO_WIN32_SPLIT | FO_COMPRESS;
    default: return -1;
    }
}

// --- Sparse records -------------------------------------------------------------------------------------------------

bool sparse_data(FD_JCR* jcr, BFILE* bfd, uint64* addr, char** data, uint32_t* length) {
    if (*length < POSITION_SIZE) {
        Jmsg(jcr, M_ERROR, 0, "Sparse data of %d bytes is too short for its position in %s\n", *length,
             jcr->last_fname);
        return false;
    }
    auto* cursor = reinterpret_cast<uint8_t*>(*data);
    const uint64 position = unserial_uint64(&cursor);
    // Records that follow each other need no seek. With *addr at 65536 and a position of 196608,
    // the seek leaves a gap of 131072 bytes unwritten, and *addr then counts on from the new
    // place.
    if (position != *addr) {
        *addr = position;
        if (blseek(bfd, static_cast<int64>(position), SEEK_SET) < 0) {
            berrno error;
            char text[50];
            Jmsg(jcr, M_ERROR, 0, "Seek to %s error on %s: ERR=%s\n", edit_uint64(position, text), jcr->last_fname,
                 error.bstrerror(bfd->berrno));
            return false;
        }
    }
    *data += POSITION_SIZE;
    *length -= POSITION_SIZE;
    return true;
}

// --- Compressed records ---------------------------------------------------------------------------------------------

const char* zlib_strerror(int status) {
    static constexpr const char* texts[] = {"Zlib errno",        "Zlib stream error", "Zlib data error",
                                            "Zlib memory error", "Zlib buffer error", "Zlib version error"};
    if (status >= 0) return "None";
    // The texts stand in the order of zlib's negative codes: Z_DATA_ERROR is -3 and takes index 2.
    // Codes below Z_VERSION_ERROR have no entry.
    return status >= Z_VERSION_ERROR ? texts[-status - 1] : "*none*";
}

// No algorithm that has such a header can be expanded here. Says which one it is, or that the header is damaged.
static bool refuse_framed(FD_JCR* jcr, const char* data, uint32_t length) {
    // The zeros stand in for what a short record lacks, so nothing is read behind its end. Below
    // 12 bytes the version can't come out as 1, and the record is refused for its version.
    uint8_t header[COMPRESSED_HEADER_SIZE] = {};
    memcpy(header, data, std::min(length, COMPRESSED_HEADER_SIZE));
    uint8_t* cursor = header;
    const uint32_t magic = unserial_uint32(&cursor);
    const uint32_t compressed = unserial_uint32(&cursor);
    unserial_uint16(&cursor); // level
    const uint16_t version = unserial_uint16(&cursor);
    if (version != COMPRESSED_VERSION) {
        Qmsg(jcr, M_ERROR, 0, "Compressed header version error. version=0x%x\n", version);
    } else if (uint64{compressed} + COMPRESSED_HEADER_SIZE != length) {
        Qmsg(jcr, M_ERROR, 0, "Compressed header size error. comp_len=%d, msglen=%d\n", compressed, length);
    } else {
        Qmsg(jcr, M_ERROR, 0, "Compression algorithm 0x%x found, but not supported!\n", magic);
    }
    return false;
}

static z_stream* job_inflater(FD_JCR* jcr) {
    auto* inflater = static_cast<z_stream*>(jcr->pZLIB_compress_workset);
    // The reset keeps zlib's memory but sets total_out back to 0. inflate_record counts on that
    // for its place in the buffer, and decompress_data for the length.
    if (inflater) return inflateReset(inflater) == Z_OK ? inflater : nullptr;
    inflater = static_cast<z_stream*>(bcalloc(1, sizeof(z_stream)));
    if (inflateInit(inflater) != Z_OK) {
        bfree(inflater);
        return nullptr;
    }
    jcr->pZLIB_compress_workset = inflater;
    return inflater;
}

void free_inflater(FD_JCR* jcr) {
    if (auto* inflater = static_cast<z_stream*>(jcr->pZLIB_compress_workset)) {
        inflateEnd(inflater);
        bfree(inflater);
        jcr->pZLIB_compress_workset = nullptr;
    }
    free_and_null_pool_memory(jcr->compress_buf);
    jcr->compress_buf_size = 0;
}

// Expands the data into the job's buffer, which grows by half where it is too small. zlib's status: Z_OK when all is
// there. No client saves more in one record than a message takes: what becomes longer is damaged.
static int inflate_record(FD_JCR* jcr, z_stream* inflater, char* data, uint32_t length) {
    inflater->next_in = reinterpret_cast<Bytef*>(data);
    inflater->avail_in = length;
    for (;;) {
        // Both values are worked out again in each round: the buffer may have moved when it grew,
        // and output goes on behind the total_out bytes already there. The size must be above 1 at
        // the start, or adding half of it would change nothing.
        inflater->next_out = reinterpret_cast<Bytef*>(jcr->compress_buf + inflater->total_out);
        inflater->avail_out = static_cast<uInt>(jcr->compress_buf_size) - static_cast<uInt>(inflater->total_out);
        int status = inflate(inflater, Z_FINISH);
        if (status == Z_STREAM_END) return Z_OK;
        // Z_NEED_DICT is positive, and zlib_strerror would call it "None".
        if (status == Z_NEED_DICT) return Z_DATA_ERROR;
        if (status != Z_BUF_ERROR && status != Z_OK) return status;
        if (inflater->avail_out > 0) return Z_DATA_ERROR; // the end of the record is missing
        // Tested before growing, so the buffer can end up to half as large again as this limit.
        // From 100000 bytes it goes to 150000, then 225000.
        if (jcr->compress_buf_size > MAX_SEND_LENGTH) return Z_DATA_ERROR;
        jcr->compress_buf_size += jcr->compress_buf_size / 2;
        jcr->compress_buf = check_pool_memory_size(jcr->compress_buf, jcr->compress_buf_size);
    }
}

bool decompress_data(FD_JCR* jcr, int32_t stream, char** data, uint32_t* length) {
    // This relies on the order of the stream numbers: all from STREAM_COMPRESSED_DATA on are taken
    // to have the header, and those below it to be plain zlib data.
    if (stream >= STREAM_COMPRESSED_DATA) return refuse_framed(jcr, *data, *length);
    z_stream* inflater = job_inflater(jcr);
    int status = inflater ? inflate_record(jcr, inflater, *data, *length) : Z_MEM_ERROR;
    if (status != Z_OK) {
        Qmsg(jcr, M_ERROR, 0, "Uncompression error on file %s. ERR=%s\n", jcr->last_fname, zlib_strerror(status));
        return false;
    }
    *data = jcr->compress_buf;
    *length = static_cast<uint32_t>(inflater->total_out);
    return true;
}

// --- Writing --------------------------------------------------------------------------------------------------------

// Writes all bytes unless an error stops it: only the next write tells why one was short. The last write's result.
static ssize_t write_all(BFILE* bfd, const char* data, int32_t length, int32_t* done) {
    *done = 0;
    for (;;) {
        ssize_t count = bwrite(bfd, data + *done, static_cast<size_t>(length - *done));
        if (count > 0) *done += static_cast<int32_t>(count);
        // A command plug-in gets a single call, even if it takes less than all. For others, 40000
        // of 65536 bytes written means another call for 25536, and a count of 0 ends the loop as
        // an error does.
        if (count <= 0 || *done >= length || bfd->cmd_plugin) return count;
    }
}

// A plug-in may have no use for the data of what it shows as a folder or drive.
static int type_of_write_error(const FD_JCR* jcr, const BFILE* bfd) {
    size_t length = strlen(jcr->last_fname);
    // A name of one character, such as "/", doesn't count. "C:" does, and its failed first write
    // is only a warning.
    char last = length > 1 ? jcr->last_fname[length - 1] : 0;
    return bfd->block == 0 && (last == '/' || last == ':') ? M_WARNING : M_ERROR;
}

bool store_data(FD_JCR* jcr, BFILE* bfd, char* data, int32_t length, bool win32_split) {
    constexpr int32_t not_worth_a_word = 91;
    // The digest takes the data decrypted, expanded and without their position, but before the
    // Win32 blocks are taken apart. It is fed ahead of the write, whether that succeeds or not.
    if (jcr->crypto.digest) {
        crypto_digest_update(jcr->crypto.digest, reinterpret_cast<uint8_t*>(data), static_cast<uint32_t>(length));
    }
    if (win32_split) {
        if (processWin32BackupAPIBlock(bfd, data, length)) return true;
        berrno error;
        Jmsg(jcr, M_ERROR, 0, "Write error in Win32 Block Decomposition on %s: %s\n", jcr->last_fname,
             error.bstrerror(bfd->berrno));
        return false;
    }

    int32_t done;
    const ssize_t result = write_all(bfd, data, length, &done);
    if (done >= length) return true;
    const int type = type_of_write_error(jcr, bfd);
    if (type == M_WARNING && bfd->lerror == not_worth_a_word) return true;
    if (result < 0) {
        berrno error;
        Jmsg(jcr, type, 0, "Write write error at %lld block=%d write_len=%d lerror=%d on %s: ERR=%s\n",
             bfd->total_bytes, bfd->block, length, bfd->lerror, jcr->last_fname, error.bstrerror(bfd->berrno));
    } else {
        Jmsg(jcr, type, 0, "Wrong write size error at %lld block=%d wanted=%d wrote=%d\n", bfd->total_bytes, bfd->block,
             length, done);
    }
    // After a mere warning the record counts as written: write_record and extract_data go on with
    // its full length.
    return type == M_WARNING;
}

int32_t write_record(FD_JCR* jcr, BFILE* bfd, uint64* addr, int flags, int32_t stream, char* data, uint32_t* length) {
    // The position lies in front of the compressed bytes, so it must come off before they are
    // expanded. A failure in these two steps is the record's; one in store_data is the place's
    // where it is written.
    if (flags & (FO_SPARSE_DATA | FO_KEEP_OFFSETS) && !sparse_data(jcr, bfd, addr, &data, length)) return DAMAGED;
    if (flags & FO_COMPRESS && !decompress_data(jcr, stream, &data, length)) return DAMAGED;
    if (!store_data(jcr, bfd, data, static_cast<int32_t>(*length), flags & FO_WIN32_SPLIT)) return UNWRITTEN;
    jcr->JobBytes += *length;
    return 0;
}

int32_t extract_data(FD_JCR* jcr, BFILE* bfd, char* buf, int32_t buflen, uint64* addr, int flags, int32_t stream,
                     RESTORE_CIPHER_CTX* cipher_ctx) {
    // ReadBytes counts what was received, JobBytes what was stored. A sparse record of 30008 bytes
    // that expands to 65536 adds 30008 here, but 65536 to JobBytes and *addr.
    jcr->ReadBytes += static_cast<uint64>(buflen);
    char* data = buf;
    auto length = static_cast<uint32_t>(buflen);
    if (flags & FO_ENCRYPT_DATA) {
        int status = decrypt_data(jcr, cipher_ctx, &data, &length);
        // The -1 of decrypt_data has the value of DAMAGED, and 0 tells the caller that the bytes
        // wait for the rest of their packet.
        if (status <= 0) return status;
    }
    if (int32_t wrong = write_record(jcr, bfd, addr, flags, stream, data, &length); wrong != 0) return wrong;
    *addr += length;
    report_progress(jcr);
    // Not before the write, since `data` may point into the cipher's buffer.
    if (flags & FO_ENCRYPT_DATA) drop_packet(cipher_ctx);
    return static_cast<int32_t>(length);
}

int bclose_chksize(FD_JCR* jcr, BFILE* bfd, int64 osize) {
    // The position has to be asked for before the handle is closed. It stands for the size: at
    // 4096 with an `osize` of 5000 there is a warning, but at 0 or after a failed seek nothing is
    // compared.
    const int64 size = blseek(bfd, 0, SEEK_CUR);
    bclose(bfd);
    if (size <= 0 || size == osize) return 0;
    char original[50], restored[50];
    Qmsg(jcr, M_WARNING, 0, "Size of data or stream of %s not correct. Original %s, restored %s.\n", jcr->last_fname,
         edit_int64(osize, original), edit_int64(size, restored));
    return -1;
}
