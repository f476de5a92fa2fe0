// The client of a store that speaks S3: the same operations as OssHelper (oss/oss_helper.h), with these differences.
//
// - An instance remembers the parts that it has sent, and completes an upload with them.
// - Requests that change nothing when they come twice are tried again while the store has a passing trouble. Parts and
//   whole files are sent once: whether to try again is the caller's decision.
// - On failure `status` holds a number and a blank as error code, and as message the name of the trouble, ": " and the
//   store's own words. Nothing else.
// - Listings add to what their result already holds.
// - What this client can't do returns false, sends nothing and leaves everything as it is; these operations stand at the
//   end of the class.
#pragma once

#include <memory>
#include <string>

#include "objstore/s3/growbuffer.h"
#include "objstore/types.h"

class S3Client;
class S3BucketMgr;
class S3ObjectMgr;
class S3MultiPartMgr;

class S3Helper {
public:
    static bool initialize(); // as OssHelper's; both count the same owners
    static void uninitialize();

    explicit S3Helper(const OssUserInfo& user, StopCheck should_stop = nullptr);
    ~S3Helper();
    S3Helper(const S3Helper&) = delete;
    S3Helper& operator=(const S3Helper&) = delete;

    static bool checkUserInfo(const OssUserInfo& user, HttpStatus& status);

    // --- Buckets
    bool getAllBuckets(BucketList& buckets, HttpStatus& status);
    bool getBucketObjects(const std::string& bucket, const std::string& prefix, ObjectList& objects,
                          HttpStatus& status);
    bool findBucketObject(const std::string& bucket, const std::string& prefix, bool& found, HttpStatus& status);
    // A private one. Its name must be fit for a host name.
    bool createBucket(const std::string& bucket, HttpStatus& status);
    bool createBucket(const std::string& bucket, BucketAttr& attributes, HttpStatus& status); // creates it, then fails
    bool deleteBucket(const std::string& bucket, HttpStatus& status);

    // --- Objects
    bool createObjectFromFile(const std::string& bucket, const std::string& object, const std::string& path,
                              HttpStatus& status);
    bool getObjectRangeToBuffer(const std::string& bucket, const std::string& object, BlockInfo& range,
                                std::string& buffer, HttpStatus& status);
    bool getObjectRangeToBuffer(const std::string& bucket, const std::string& object, BlockInfo& range,
                                growbuffer** chain, HttpStatus& status); // adds to the chain
    bool getObjectStartToBuffer(const std::string& bucket, const std::string& object, int64_t length,
                                std::string& buffer, int64_t& size, HttpStatus& status);
    bool getObjectToFile(const std::string& bucket, const std::string& object, const std::string& path,
                         HttpStatus& status);
    // Adds only "Content-Length", and not even that for an empty object.
    bool getObjectMetaInfo(const std::string& bucket, const std::string& object, MetaInfoMap& headers,
                           HttpStatus& status);
    bool deleteObject(const std::string& bucket, const std::string& object, HttpStatus& status);

    // --- Uploads in parts
    bool initMultiPartUpload(const std::string& bucket, const std::string& object, HttpStatus& status);
    bool multiPartUploadFromBuffer(const std::string& bucket, const std::string& object, const int& part,
                                   const std::string& buffer, HttpStatus& status);
    // Sends the first `length` bytes of the chain, and takes them off it once they have arrived.
    bool multiPartUploadFromBuffer(const std::string& bucket, const std::string& object, const int& part, int length,
                                   growbuffer** chain, HttpStatus& status);
    // After a failure it may be tried again.
    bool completeMultiPartUpload(const std::string& bucket, const std::string& object, HttpStatus& status);
    // The store forgets an upload that won't be completed, and its parts.
    bool dropMultiPartUpload(const std::string& bucket, const std::string& object, HttpStatus& status);

    static int growbufferAppend(growbuffer** chain, const char* data, int length) {
        return S3Util::growbuffer_append(chain, data, length);
    }
    static int growbufferRead(growbuffer** chain, int length, char* to) {
        return S3Util::growbuffer_read(chain, length, to);
    }
    static void growbufferDestroy(growbuffer** chain) { S3Util::growbuffer_destroy(chain); }

    // --- What this client can't do
    using Name = const std::string;
    bool getBucketObjects(Name&, ObjectList&, HttpStatus&) { return false; }
    bool getBucketInfo(Name&, HttpStatus&) { return false; }
    bool getBucketAcl(Name&, std::string&, HttpStatus&) { return false; }
    bool putBucketAcl(Name&, const int&, HttpStatus&) { return false; }
    bool getBucketLifeCycle(Name&, BucketLifeCycleList&, HttpStatus&) { return false; }
    bool putBucketLifeCycle(Name&, const BucketLifeCycleList&, HttpStatus&) { return false; }
    bool createObjectFromBuffer(Name&, Name&, ObjectAttr&, Name&, HttpStatus&) { return false; }
    bool createObjectFromBuffer(Name&, Name&, Name&, HttpStatus&) { return false; }
    bool createObjectFromFile(Name&, Name&, ObjectAttr&, Name&, HttpStatus&) { return false; }
    bool getObjectToBuffer(Name&, Name&, std::string&, HttpStatus&) { return false; }
    bool getObjectRangeToFile(Name&, Name&, Name&, Name&, HttpStatus&) { return false; }
    bool putObjectMetaInfo(Name&, Name&, const MetaInfoMap&, HttpStatus&) { return false; }
    bool copyObject(Name&, Name&, Name&, Name&, HttpStatus&) { return false; }
    bool appendObjectFromBuffer(Name&, Name&, Name&, HttpStatus&) { return false; }
    bool appendObjectFromFile(Name&, Name&, Name&, HttpStatus&) { return false; }
    bool deleteObjects(Name&, const StringList&, HttpStatus&) { return false; }
    bool deleteObjects(Name&, Name&, HttpStatus&) { return false; }
    bool initMultiPartUpload(Name&, Name&, const MetaInfoMap&, HttpStatus&) { return false; }
    bool abortMultiPartUpload(Name&, Name&, HttpStatus&) { return false; }
    bool multiPartUploadFromFile(Name&, Name&, Name&, HttpStatus&) { return false; }
    bool multiPartUploadFromFile(Name&, Name&, Name&, BlockList&, HttpStatus&) { return false; }
    bool multiPartUploadFromFile(Name&, Name&, Name&, BlockInfo&, HttpStatus&) { return false; }

private:
    std::unique_ptr<S3Client> client_; // which all three use
    std::unique_ptr<S3BucketMgr> bucket_mgr_;
    std::unique_ptr<S3ObjectMgr> object_mgr_;
    std::unique_ptr<S3MultiPartMgr> multipart_mgr_;
};
