// The buckets of an account: OssHelper says what each operation does.
#pragma once

#include "objstore/oss/oss_client.h"

// Offers the operations on buckets over a client that it shares with others. Each call stands
// alone: it returns whether it succeeded and leaves the details in `status`, while results come
// back through references. The client is held by reference and must outlive this object.
class OSSBucketMgr {
public:
    explicit OSSBucketMgr(const OssClient& client) : client_(client) {}
    bool createBucket(const std::string& bucket, HttpStatus& status);
    bool deleteBucket(const std::string& bucket, HttpStatus& status);
    bool getBucketAcl(const std::string& bucket, std::string& acl, HttpStatus& status);
    bool putBucketAcl(const std::string& bucket, int acl, HttpStatus& status);
    bool getBucketInfo(const std::string& bucket, HttpStatus& status);
    bool listObject(const std::string& bucket, ObjectList& objects, HttpStatus& status);
    bool listObject(const std::string& bucket, const std::string& prefix, ObjectList& objects, HttpStatus& status);
    bool findObject(const std::string& bucket, const std::string& prefix, bool& found, HttpStatus& status);
    bool listBucket(BucketList& buckets, HttpStatus& status);
    bool putBucketLifecycle(const std::string& bucket, const BucketLifeCycleList& rules, HttpStatus& status);
    // Appends to `rules`, whereas listObject and listBucket empty their lists first.
    bool getBucketLifecycle(const std::string& bucket, BucketLifeCycleList& rules, HttpStatus& status);
    bool deleteBucketLifecycle(const std::string& bucket, HttpStatus& status);

private:
    // Both forms of listObject end here; they differ in the prefix and the size of a page.
    bool list(const std::string& bucket, const std::string& prefix, int page_size, ObjectList& objects,
              HttpStatus& status);

    const OssClient& client_;
};
