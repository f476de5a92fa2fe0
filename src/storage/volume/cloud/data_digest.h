// Objects have no checksum of their own, but where the file set asked for signatures a file's last record is the digest of
// its data. This compares the two while a restore reads, and notes the files that came without one: an object that lost its
// end may have lost just that.
//
// What kind of digest it is shows only behind the data. So the first file is digested in all kinds, the others in those
// that came before: a file whose kind comes up for the first time behind another one isn't compared, and neither are
// data that only their client can read.
#pragma once

#include <vector>

#include "lib/core/index_ranges.h"
#include "lib/crypto/crypto.h"
#include "storage/volume/record.h"

class DataDigest {
public:
    DataDigest() = default;
    ~DataDigest() { drop(); }
    DataDigest(const DataDigest&) = delete;
    DataDigest& operator=(const DataDigest&) = delete;

    // Takes each record of a backup's objects in its order. False: this is a digest, and the data before it have another.
    bool add(const DEV_RECORD* record);
    // Ends the last file. The regular files with data that had no digest so far.
    const IndexRanges& files_without();

private:
    struct Running {
        crypto_digest_t kind;
        DIGEST* digest;
    };
    void begin(const DEV_RECORD* record);
    void end();
    void drop();
    void update(const char* data, uint32_t length);
    void take_sparse(const char* data, uint32_t length, bool is_compressed);
    void inflate(const char* data, uint32_t length);
    bool compare(crypto_digest_t kind, const DEV_RECORD* record);

    std::vector<crypto_digest_t> kinds_ = {CRYPTO_DIGEST_MD5, CRYPTO_DIGEST_SHA1, CRYPTO_DIGEST_SHA256,
                                           CRYPTO_DIGEST_SHA512};
    bool has_learnt_ = false;      // the kinds are those of files, not all
    std::vector<Running> running_; // of the current file; none once it can't be compared
    uint64_t size_ = 0;            // of the data so far
    int32_t lacking_ = 0;          // the index of the current file, if it should have a digest and hasn't; else 0
    IndexRanges without_;
};
