// What S3Helper's operations do (s3_helper.h), in three parts.
#pragma once

#include <map>
#include <mutex>

#include "objstore/s3/growbuffer.h"
#include "objstore/s3/s3_client.h"

class S3BucketMgr {
public:
    explicit S3BucketMgr(const S3Client& client) : client_(client) {}
    bool listBucket(BucketList& buckets, HttpStatus& status); // also prints them
    bool listObject(const std::string& bucket, const std::string& prefix, ObjectList& objects, HttpStatus& status);
    bool findObject(const std::string& bucket, const std::string& prefix, bool& found, HttpStatus& status);
    bool createBucket(const std::string& bucket, HttpStatus& status);
    bool deleteBucket(const std::string& bucket, HttpStatus& status);

private:
    const S3Client& client_;
};

class S3ObjectMgr {
public:
    explicit S3ObjectMgr(const S3Client& client) : client_(client) {}
    bool putObjectFromFile(const std::string& bucket, const std::string& object, const std::string& path,
                           HttpStatus& status);
    // `size`: see StoreClient::read_range.
    bool getObjectToBuffer(const std::string& bucket, const std::string& object, const BlockInfo& range,
                           std::string& buffer, int64_t* size, HttpStatus& status);
    bool getObjectToFile(const std::string& bucket, const std::string& object, const std::string& path,
                         HttpStatus& status);
    bool getMetaInfo(const std::string& bucket, const std::string& object, MetaInfoMap& headers, HttpStatus& status);
    bool deleteObject(const std::string& bucket, const std::string& object, HttpStatus& status);

private:
    const S3Client& client_;
};

class S3MultiPartMgr {
public:
    explicit S3MultiPartMgr(const S3Client& client) : client_(client) {}
    bool initMultiPartUpload(const std::string& bucket, const std::string& object, HttpStatus& status);
    bool multiPartUpload(const std::string& bucket, const std::string& object, int part, RequestBody& body,
                         HttpStatus& status);
    bool completeMultiPartUpload(const std::string& bucket, const std::string& object, HttpStatus& status);
    bool dropMultiPartUpload(const std::string& bucket, const std::string& object, HttpStatus& status);
    // For programs that go on with an upload which another instance began. Completed, the object consists of the parts
    // that this one has sent since: all have to be sent again.
    const std::string& getUploadId() const { return m_szUploadId; }
    void setUploadId(const std::string& id);

private:
    const S3Client& client_;
    std::string m_szUploadId;          // of the upload that was begun last
    std::mutex mutex_;                 // guards parts_
    std::map<int, std::string> parts_; // of that upload, with the ETags that the store gave them
};
