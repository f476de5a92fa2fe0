// The doors to an S3 store: each hands its work to one of the managers.
#include "objstore/s3/s3_helper.h"

#include <algorithm>

#include "objstore/s3/managers.h"

using std::string;

namespace {

// The first bytes of a chain, which stays as it is.
class ChainBody : public RequestBody {
public:
    // `length` must not exceed what the chain holds: `size` announces it in full, while `read`
    // ends with the last chunk.
    ChainBody(const growbuffer* chain, int length) : chain_(chain), length_(length) { rewind(); }
    uint64_t size() const override { return static_cast<uint64_t>(length_); }
    void rewind() override {
        chunk_ = chain_;
        // Bytes before `start` were taken earlier, for instance with the part before, and don't
        // belong to this body.
        position_ = chain_ ? chain_->start : 0;
        left_ = length_;
    }
    // Gives at most the rest of one chunk, so a short count is not the end; only 0 is. With chunks
    // of 65536 and 4464 bytes, a length of 70000 and room for 100000, the calls return 65536, 4464
    // and 0.
    size_t read(char* to, size_t room) override {
        if (!chunk_ || left_ == 0) return 0;
        int count = std::min({static_cast<int>(room), left_, chunk_->size - position_});
        std::copy_n(chunk_->data + position_, count, to);
        left_ -= count;
        position_ += count;
        if (position_ == chunk_->size) {
            // The last chunk leads back to the first. Without this comparison the body would begin
            // again from the front.
            chunk_ = chunk_->next == chain_ ? nullptr : chunk_->next;
            position_ = chunk_ ? chunk_->start : 0;
        }
        return static_cast<size_t>(count);
    }

private:
    // Only referred to: the chain must keep its chunks for as long as this body is read.
    const growbuffer* const chain_;
    const int length_;
    // Null once the chain has been read to its end.
    const growbuffer* chunk_;
    int position_, left_;
};

} // namespace

bool S3Helper::initialize() {
    return start_http();
}

void S3Helper::uninitialize() {
    stop_http();
}

S3Helper::S3Helper(const OssUserInfo& user, StopCheck should_stop)
    : client_(new S3Client(user, std::move(should_stop))), bucket_mgr_(new S3BucketMgr(*client_)),
      object_mgr_(new S3ObjectMgr(*client_)), multipart_mgr_(new S3MultiPartMgr(*client_)) {}

// Defined here because the header only declares the classes behind the pointers, and deleting them
// needs their full definitions. The managers refer to the client; being declared after it, they
// are destroyed before it.
S3Helper::~S3Helper() = default;

bool S3Helper::checkUserInfo(const OssUserInfo& user, HttpStatus& status) {
    BucketList buckets;
    // Listing the buckets is the test, with a helper that lasts for this call only. Keys that are
    // valid but may not list buckets therefore fail it, and a success prints the buckets.
    return S3Helper(user).getAllBuckets(buckets, status);
}

// --- Buckets --------------------------------------------------------------------------------------------------------

bool S3Helper::getAllBuckets(BucketList& buckets, HttpStatus& status) {
    return bucket_mgr_->listBucket(buckets, status);
}

bool S3Helper::getBucketObjects(const string& bucket, const string& prefix, ObjectList& objects, HttpStatus& status) {
    return bucket_mgr_->listObject(bucket, prefix, objects, status);
}

bool S3Helper::findBucketObject(const string& bucket, const string& prefix, bool& found, HttpStatus& status) {
    return bucket_mgr_->findObject(bucket, prefix, found, status);
}

bool S3Helper::createBucket(const string& bucket, HttpStatus& status) {
    return bucket_mgr_->createBucket(bucket, status);
}

bool S3Helper::createBucket(const string& bucket, BucketAttr& attributes, HttpStatus& status) {
    // `putBucketAcl` returns false without sending anything, so the chain of calls ends there. The
    // new bucket remains, and `status` says nothing of this failure.
    return createBucket(bucket, status) && putBucketAcl(bucket, attributes.getAcl(), status) &&
           putBucketLifeCycle(bucket, attributes.getLifeCycleList(), status);
}

bool S3Helper::deleteBucket(const string& bucket, HttpStatus& status) {
    return bucket_mgr_->deleteBucket(bucket, status);
}

// --- Objects --------------------------------------------------------------------------------------------------------

bool S3Helper::createObjectFromFile(const string& bucket, const string& object, const string& path,
                                    HttpStatus& status) {
    return object_mgr_->putObjectFromFile(bucket, object, path, status);
}

bool S3Helper::getObjectRangeToBuffer(const string& bucket, const string& object, BlockInfo& range, string& buffer,
                                      HttpStatus& status) {
    return object_mgr_->getObjectToBuffer(bucket, object, range, buffer, nullptr, status);
}

bool S3Helper::getObjectRangeToBuffer(const string& bucket, const string& object, BlockInfo& range, growbuffer** chain,
                                      HttpStatus& status) {
    string content;
    // The bytes are collected in a string first, so a failed download, even after several
    // attempts, adds nothing to the chain.
    if (!getObjectRangeToBuffer(bucket, object, range, content, status)) return false;
    // An empty result is a success, as 0 bytes added equal a size of 0. The content must be short
    // enough for its size to fit an int.
    return growbufferAppend(chain, content.data(), static_cast<int>(content.size())) ==
           static_cast<int>(content.size());
}

bool S3Helper::getObjectStartToBuffer(const string& bucket, const string& object, int64_t length, string& buffer,
                                      int64_t& size, HttpStatus& status) {
    // The end of the range is itself included: a length of 100 asks for bytes 0 to 99.
    return object_mgr_->getObjectToBuffer(bucket, object, {0, length - 1, 1}, buffer, &size, status);
}

bool S3Helper::getObjectToFile(const string& bucket, const string& object, const string& path, HttpStatus& status) {
    return object_mgr_->getObjectToFile(bucket, object, path, status);
}

bool S3Helper::getObjectMetaInfo(const string& bucket, const string& object, MetaInfoMap& headers, HttpStatus& status) {
    return object_mgr_->getMetaInfo(bucket, object, headers, status);
}

bool S3Helper::deleteObject(const string& bucket, const string& object, HttpStatus& status) {
    return object_mgr_->deleteObject(bucket, object, status);
}

// --- Uploads in parts -----------------------------------------------------------------------------------------------

bool S3Helper::initMultiPartUpload(const string& bucket, const string& object, HttpStatus& status) {
    // An instance follows one upload. Beginning a second replaces the ID of the first, which can
    // then be neither completed nor dropped through this instance.
    return multipart_mgr_->initMultiPartUpload(bucket, object, status);
}

bool S3Helper::multiPartUploadFromBuffer(const string& bucket, const string& object, const int& part,
                                         const string& buffer, HttpStatus& status) {
    TextBody body(buffer);
    return multipart_mgr_->multiPartUpload(bucket, object, part, body, status);
}

bool S3Helper::multiPartUploadFromBuffer(const string& bucket, const string& object, const int& part, int length,
                                         growbuffer** chain, HttpStatus& status) {
    // The body reads the chunks in place, so nothing may leave the chain until the sending is
    // over. After a failure the chain is unchanged and the same part can be sent again.
    ChainBody body(*chain, length);
    if (!multipart_mgr_->multiPartUpload(bucket, object, part, body, status)) return false;
    // `taken` starts at 1 only to enter the loop; 0 later means that the chain is empty. The bytes
    // are copied out just to be discarded, and chunks are freed as they run out. A length of 10000
    // within one chunk goes in steps of 4096, 4096 and 1808.
    for (int taken = 1; length > 0 && taken > 0; length -= taken) {
        char gone[4096];
        S3Util::growbuffer_read(chain, std::min<int>(length, sizeof gone), &taken, gone);
    }
    return true;
}

bool S3Helper::completeMultiPartUpload(const string& bucket, const string& object, HttpStatus& status) {
    // Bucket and object must be those that the upload was begun with, because the store ties its
    // ID to them.
    return multipart_mgr_->completeMultiPartUpload(bucket, object, status);
}

bool S3Helper::dropMultiPartUpload(const string& bucket, const string& object, HttpStatus& status) {
    // The manager keeps the ID and its list of parts even after a success; beginning the next
    // upload replaces them.
    return multipart_mgr_->dropMultiPartUpload(bucket, object, status);
}
