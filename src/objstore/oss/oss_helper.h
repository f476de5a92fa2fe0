// The client of an OSS store: its buckets, its objects, and uploads in parts.
//
//    OssHelper::initialize();                                       // once for each owner
//    OssHelper store(OssUserInfo("oss-cn-beijing.example.com", id, secret));
//    HttpStatus status;
//    std::string content;
//    BlockInfo first_megabyte{0, 1048575, 1};
//    if (!store.getObjectRangeToBuffer("bucket", "folder/file", first_megabyte, content, status))
//        complain(status.getErrorMsg());
//    OssHelper::uninitialize();                                     // after the last request
//
// Every operation sends its requests, waits for the replies and returns whether the last one was good. `status` then
// tells what the store said; pass a fresh one where an old message would mislead. Nothing is tried again and nothing is
// logged: that is the caller's part. Results are filled on success only, and listings with each page that arrived.
//
// Threads: calls may overlap, each with a status and results of its own. But an instance remembers the upload in parts that
// it began last, so it serves one at a time; several of its parts may be on their way together.
#pragma once

#include <memory>
#include <string>

#include "objstore/types.h"

class OssClient;
class OSSBucketMgr;
class OSSObjectMgr;
class OSSMultiPartMgr;

class OssHelper {
public:
    // Prepares the process for requests. False: that failed, and no request will work. Owners are counted, so each one
    // that got true calls uninitialize once, after its last request.
    static bool initialize();
    static void uninitialize();

    // Makes no request. `should_stop` ends requests early, for example because a job was cancelled.
    explicit OssHelper(const OssUserInfo& user, StopCheck should_stop = nullptr);
    ~OssHelper();
    OssHelper(const OssHelper&) = delete;
    OssHelper& operator=(const OssHelper&) = delete;

    // Whether the store knows the account and its secret.
    static bool checkUserInfo(const OssUserInfo& user, HttpStatus& status);

    // --- Buckets
    bool getAllBuckets(BucketList& buckets, HttpStatus& status);
    // All objects, or those whose names begin with `prefix`, in the store's order. `objects` is emptied first.
    bool getBucketObjects(const std::string& bucket, ObjectList& objects, HttpStatus& status);
    bool getBucketObjects(const std::string& bucket, const std::string& prefix, ObjectList& objects,
                          HttpStatus& status);
    // Whether there is any object whose name begins with `prefix`.
    bool findBucketObject(const std::string& bucket, const std::string& prefix, bool& found, HttpStatus& status);
    bool createBucket(const std::string& bucket, HttpStatus& status); // a private one
    bool createBucket(const std::string& bucket, BucketAttr& attributes, HttpStatus& status);
    bool getBucketInfo(const std::string& bucket, HttpStatus& status);                  // only whether it is there
    bool getBucketAcl(const std::string& bucket, std::string& acl, HttpStatus& status); // "private", "public-read", ...
    bool putBucketAcl(const std::string& bucket, const int& acl, HttpStatus& status);   // BucketAttr names the numbers
    bool getBucketLifeCycle(const std::string& bucket, BucketLifeCycleList& rules, HttpStatus& status); // appends
    bool putBucketLifeCycle(const std::string& bucket, const BucketLifeCycleList& rules, HttpStatus& status);
    bool deleteBucket(const std::string& bucket, HttpStatus& status); // which must be empty

    // --- Objects. An upload counts once the store has also answered a question for the new object.
    bool createObjectFromBuffer(const std::string& bucket, const std::string& object, ObjectAttr& attributes,
                                const std::string& buffer, HttpStatus& status);
    bool createObjectFromBuffer(const std::string& bucket, const std::string& object, const std::string& buffer,
                                HttpStatus& status);
    bool createObjectFromFile(const std::string& bucket, const std::string& object, ObjectAttr& attributes,
                              const std::string& path, HttpStatus& status);
    bool createObjectFromFile(const std::string& bucket, const std::string& object, const std::string& path,
                              HttpStatus& status);
    bool getObjectToBuffer(const std::string& bucket, const std::string& object, std::string& buffer,
                           HttpStatus& status);
    // The bytes range.file_pos to range.file_last, both included, and nothing else: a store that answers with more, less
    // or others has failed.
    bool getObjectRangeToBuffer(const std::string& bucket, const std::string& object, BlockInfo& range,
                                std::string& buffer, HttpStatus& status);
    // At most `length` bytes from the start, and the size of the whole object: a small one takes a single request. Fails
    // for an empty object.
    bool getObjectStartToBuffer(const std::string& bucket, const std::string& object, int64_t length,
                                std::string& buffer, int64_t& size, HttpStatus& status);
    bool getObjectToFile(const std::string& bucket, const std::string& object, const std::string& path,
                         HttpStatus& status);
    // `range`: the value of a Range header, such as "bytes=0-99".
    bool getObjectRangeToFile(const std::string& bucket, const std::string& object, const std::string& range,
                              const std::string& path, HttpStatus& status);
    // Adds all headers of the object, "Content-Length" among them, to `headers`.
    bool getObjectMetaInfo(const std::string& bucket, const std::string& object, MetaInfoMap& headers,
                           HttpStatus& status);
    bool putObjectMetaInfo(const std::string& bucket, const std::string& object, const MetaInfoMap& headers,
                           HttpStatus& status);
    bool copyObject(const std::string& bucket, const std::string& object, const std::string& to_bucket,
                    const std::string& to_object, HttpStatus& status);
    bool appendObjectFromBuffer(const std::string& bucket, const std::string& object, const std::string& buffer,
                                HttpStatus& status); // at the object's end, or as a new object
    bool appendObjectFromFile(const std::string& bucket, const std::string& object, const std::string& path,
                              HttpStatus& status); // only as a new object
    bool deleteObject(const std::string& bucket, const std::string& object, HttpStatus& status);
    bool deleteObjects(const std::string& bucket, const StringList& objects, HttpStatus& status);
    bool deleteObjects(const std::string& bucket, const std::string& prefix, HttpStatus& status);

    // --- Uploads in parts: begin, send parts numbered from 1, complete. The object appears with the last step. All parts
    // but the last hold at least 100 KiB; there are at most 10,000.
    bool initMultiPartUpload(const std::string& bucket, const std::string& object, HttpStatus& status);
    // `headers`: what getObjectMetaInfo gave for the object that is to come back. What describes the object (its content
    // type and the like, and "x-oss-meta-..." of its owner) is stored with it, the rest is left out.
    bool initMultiPartUpload(const std::string& bucket, const std::string& object, const MetaInfoMap& headers,
                             HttpStatus& status);
    bool abortMultiPartUpload(const std::string& bucket, const std::string& object, HttpStatus& status);
    bool multiPartUploadFromBuffer(const std::string& bucket, const std::string& object, const int& part,
                                   const std::string& buffer, HttpStatus& status);
    // A whole file in parts of 5 MiB; an empty one fails.
    bool multiPartUploadFromFile(const std::string& bucket, const std::string& object, const std::string& path,
                                 HttpStatus& status);
    // One part for each range, which is taken off the queue; a failure leaves the rest there.
    bool multiPartUploadFromFile(const std::string& bucket, const std::string& object, const std::string& path,
                                 BlockList& ranges, HttpStatus& status);
    bool multiPartUploadFromFile(const std::string& bucket, const std::string& object, const std::string& path,
                                 BlockInfo& range, HttpStatus& status);
    bool completeMultiPartUpload(const std::string& bucket, const std::string& object, HttpStatus& status);

private:
    std::unique_ptr<OssClient> client_; // which all three use
    std::unique_ptr<OSSBucketMgr> m_ossBucketMgr;
    std::unique_ptr<OSSObjectMgr> m_ossObjectMgr;
    std::unique_ptr<OSSMultiPartMgr> m_ossMultiPartMgr;
};
