// Digests the data of restored objects as the client did when it saved them.
#include "storage/volume/cloud/data_digest.h"

#include <zlib.h>

#include <algorithm>
#include <cstring>

#include "findlib/streams.h"
#include "lib/text/codec.h"
#include "storage/volume/cloud/cloud_objects.h"

// Digests a file's data while its records pass through add(), and compares the result with the
// digest record behind them. A record of attributes ends the file before and starts digests of the
// kinds in kinds_; data records feed these. Once running_ is empty the current file can't be
// compared, and add() returns true for whatever follows of it. Records must come in their saved
// order, as size_, lacking_ and running_ describe just the current file.
void DataDigest::drop() {
    for (const Running& each : running_) crypto_digest_free(each.digest);
    running_.clear();
}

// Whoever saved without signatures shall not pay for them.
void DataDigest::end() {
    if (lacking_ > 0) {
        // One file makes a range with the same index at both ends: 7 and 7 for file 7.
        without_.add(static_cast<uint32_t>(lacking_), static_cast<uint32_t>(lacking_));
        if (!has_learnt_) kinds_.clear();
        has_learnt_ = true;
    }
    // A second end(), as from files_without() after the last file, then adds nothing.
    lacking_ = 0;
    drop();
}

void DataDigest::begin(const DEV_RECORD* record) {
    end();
    const int type = saved_file_type(record);
    // Other types are digested too, but aren't noted if no digest comes.
    if (type == FT_REG) lacking_ = record->FileIndex;
    size_ = 0;
    if (type == FT_LNKSAVED) return; // it has the digest of the file that it is another name of
    for (crypto_digest_t kind : kinds_) {
        // A kind that can't be set up is left out, and compare() then passes over it.
        if (DIGEST* digest = crypto_digest_new(nullptr, kind)) running_.push_back({kind, digest});
    }
}

void DataDigest::update(const char* data, uint32_t length) {
    size_ += length;
    for (const Running& each : running_) {
        crypto_digest_update(each.digest, reinterpret_cast<const uint8_t*>(data), length);
    }
}

// Each record is a stream of its own. One that is damaged fails on the client, which says so.
void DataDigest::inflate(const char* data, uint32_t length) {
    // size_ falls behind here, but only take_sparse() looks at it, and there is nothing left to
    // drop.
    if (running_.empty()) return;
    z_stream inflater = {};
    if (inflateInit(&inflater) != Z_OK) return drop();
    inflater.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(data));
    inflater.avail_in = length;
    char piece[32768];
    int status = Z_OK;
    // Data of 70000 bytes come in pieces of at most 32768. If the input ends too early, zlib
    // reports that it can't go on, which ends the loop.
    while (status == Z_OK) {
        inflater.next_out = reinterpret_cast<Bytef*>(piece);
        inflater.avail_out = sizeof piece;
        status = ::inflate(&inflater, Z_NO_FLUSH);
        update(piece, static_cast<uint32_t>(sizeof piece - inflater.avail_out));
    }
    // Part of the data is in the digests already, so they could only differ.
    if (status != Z_STREAM_END) drop();
    inflateEnd(&inflater);
}

// Clients don't agree on whether holes belong to the digest, so a file with holes isn't compared.
void DataDigest::take_sparse(const char* data, uint32_t length, bool is_compressed) {
    constexpr uint32_t POSITION_SIZE = 8;
    if (length < POSITION_SIZE) return drop();
    auto* cursor = reinterpret_cast<uint8_t*>(const_cast<char*>(data));
    // The record begins with its data's position in the file. After 65536 bytes, position 65536
    // goes on without a hole, while 131072 leaves one and ends the comparison.
    if (unserial_uint64(&cursor) != size_) return drop();
    is_compressed ? inflate(data + POSITION_SIZE, length - POSITION_SIZE)
                  : update(data + POSITION_SIZE, length - POSITION_SIZE);
}

bool DataDigest::compare(crypto_digest_t kind, const DEV_RECORD* record) {
    lacking_ = 0;
    // The first digest replaces the initial kinds by its own. Later ones are added. The digests in
    // running_ aren't touched, so this file can still be compared.
    if (!has_learnt_) kinds_.clear();
    has_learnt_ = true;
    if (std::find(kinds_.begin(), kinds_.end(), kind) == kinds_.end()) kinds_.push_back(kind);
    auto own =
        std::find_if(running_.begin(), running_.end(), [kind](const Running& each) { return each.kind == kind; });
    if (own == running_.end()) return true;
    uint8_t bytes[CRYPTO_DIGEST_MAX_SIZE];
    uint32_t length = sizeof bytes;
    // The lengths must agree before memcmp, which would otherwise read past a shorter record.
    const bool is_equal = crypto_digest_finalize(own->digest, bytes, &length) && length == record->data_len &&
                          memcmp(bytes, record->data, length) == 0;
    drop();
    return is_equal;
}

bool DataDigest::add(const DEV_RECORD* record) {
    if (const crypto_digest_t kind = crypto_digest_stream_type(record->StreamType); kind != CRYPTO_DIGEST_NONE) {
        return compare(kind, record);
    }
    switch (record->StreamType) {
    case STREAM_UNIX_ATTRIBUTES:
    case STREAM_UNIX_ATTRIBUTES_EX: begin(record); break;
    case STREAM_FILE_DATA: update(record->data, record->data_len); break;
    case STREAM_GZIP_DATA: inflate(record->data, record->data_len); break;
    case STREAM_SPARSE_DATA: take_sparse(record->data, record->data_len, false); break;
    case STREAM_SPARSE_GZIP_DATA: take_sparse(record->data, record->data_len, true); break;
    case STREAM_COMPRESSED_DATA:
    case STREAM_SPARSE_COMPRESSED_DATA:
    case STREAM_WIN32_DATA:
    case STREAM_WIN32_GZIP_DATA:
    case STREAM_WIN32_COMPRESSED_DATA:
    case STREAM_ENCRYPTED_FILE_DATA:
    case STREAM_ENCRYPTED_FILE_GZIP_DATA:
    case STREAM_ENCRYPTED_FILE_COMPRESSED_DATA:
    case STREAM_ENCRYPTED_WIN32_DATA:
    case STREAM_ENCRYPTED_WIN32_GZIP_DATA:
    // lacking_ stays set, so such a file is still noted if no digest follows.
    case STREAM_ENCRYPTED_WIN32_COMPRESSED_DATA: drop(); break;
    default: break;
    }
    return true;
}

const IndexRanges& DataDigest::files_without() {
    // No further attributes come to end the last file.
    end();
    return without_;
}
