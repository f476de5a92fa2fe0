// The doors to an OSS store: each hands its work to one of the managers.
#include "objstore/oss/oss_helper.h"

#include "objstore/oss/bucket_mgr.h"
#include "objstore/oss/multipart_mgr.h"
#include "objstore/oss/object_mgr.h"

using std::string;

bool OssHelper::initialize() {
    return start_http();
}

void OssHelper::uninitialize() {
    stop_http();
}

OssHelper::OssHelper(const OssUserInfo& user, StopCheck should_stop)
    : client_(new OssClient(user, std::move(should_stop))), m_ossBucketMgr(new OSSBucketMgr(*client_)),
      m_ossObjectMgr(new OSSObjectMgr(*client_)), m_ossMultiPartMgr(new OSSMultiPartMgr(*client_)) {}

OssHelper::~OssHelper() = default;

bool OssHelper::checkUserInfo(const OssUserInfo& user, HttpStatus& status) {
    BucketList buckets;
    return OssHelper(user).getAllBuckets(buckets, status);
}

// --- Buckets --------------------------------------------------------------------------------------------------------

bool OssHelper::getAllBuckets(BucketList& buckets, HttpStatus& status) {
    return m_ossBucketMgr->listBucket(buckets, status);
}

bool OssHelper::getBucketObjects(const string& bucket, ObjectList& objects, HttpStatus& status) {
    return m_ossBucketMgr->listObject(bucket, objects, status);
}

bool OssHelper::getBucketObjects(const string& bucket, const string& prefix, ObjectList& objects, HttpStatus& status) {
    return m_ossBucketMgr->listObject(bucket, prefix, objects, status);
}

bool OssHelper::findBucketObject(const string& bucket, const string& prefix, bool& found, HttpStatus& status) {
    return m_ossBucketMgr->findObject(bucket, prefix, found, status);
}

bool OssHelper::createBucket(const string& bucket, HttpStatus& status) {
    return m_ossBucketMgr->createBucket(bucket, status);
}

bool OssHelper::createBucket(const string& bucket, BucketAttr& attributes, HttpStatus& status) {
    return createBucket(bucket, status) && putBucketAcl(bucket, attributes.getAcl(), status) &&
           putBucketLifeCycle(bucket, attributes.getLifeCycleList(), status);
}

bool OssHelper::getBucketInfo(const string& bucket, HttpStatus& status) {
    return m_ossBucketMgr->getBucketInfo(bucket, status);
}

bool OssHelper::getBucketAcl(const string& bucket, string& acl, HttpStatus& status) {
    return m_ossBucketMgr->getBucketAcl(bucket, acl, status);
}

bool OssHelper::putBucketAcl(const string& bucket, const int& acl, HttpStatus& status) {
    return m_ossBucketMgr->putBucketAcl(bucket, acl, status);
}

bool OssHelper::getBucketLifeCycle(const string& bucket, BucketLifeCycleList& rules, HttpStatus& status) {
    return m_ossBucketMgr->getBucketLifecycle(bucket, rules, status);
}

bool OssHelper::putBucketLifeCycle(const string& bucket, const BucketLifeCycleList& rules, HttpStatus& status) {
    return m_ossBucketMgr->putBucketLifecycle(bucket, rules, status);
}

bool OssHelper::deleteBucket(const string& bucket, HttpStatus& status) {
    m_ossBucketMgr->deleteBucketLifecycle(bucket, status); // there may be none
    return m_ossBucketMgr->deleteBucket(bucket, status);
}

// --- Objects --------------------------------------------------------------------------------------------------------

bool OssHelper::createObjectFromBuffer(const string& bucket, const string& object, ObjectAttr& attributes,
                                       const string& buffer, HttpStatus& status) {
    return m_ossObjectMgr->putObjectFromBuffer(bucket, object, &attributes, buffer, status);
}

bool OssHelper::createObjectFromBuffer(const string& bucket, const string& object, const string& buffer,
                                       HttpStatus& status) {
    return m_ossObjectMgr->putObjectFromBuffer(bucket, object, nullptr, buffer, status);
}

bool OssHelper::createObjectFromFile(const string& bucket, const string& object, ObjectAttr& attributes,
                                     const string& path, HttpStatus& status) {
    return m_ossObjectMgr->putObjectFromFile(bucket, object, &attributes, path, status);
}

bool OssHelper::createObjectFromFile(const string& bucket, const string& object, const string& path,
                                     HttpStatus& status) {
    return m_ossObjectMgr->putObjectFromFile(bucket, object, nullptr, path, status);
}

bool OssHelper::getObjectToBuffer(const string& bucket, const string& object, string& buffer, HttpStatus& status) {
    return m_ossObjectMgr->getObjectToBuffer(bucket, object, buffer, status);
}

bool OssHelper::getObjectRangeToBuffer(const string& bucket, const string& object, BlockInfo& range, string& buffer,
                                       HttpStatus& status) {
    return m_ossObjectMgr->getObjectToBuffer(bucket, object, range, buffer, nullptr, status);
}

bool OssHelper::getObjectStartToBuffer(const string& bucket, const string& object, int64_t length, string& buffer,
                                       int64_t& size, HttpStatus& status) {
    return m_ossObjectMgr->getObjectToBuffer(bucket, object, {0, length - 1, 1}, buffer, &size, status);
}

bool OssHelper::getObjectToFile(const string& bucket, const string& object, const string& path, HttpStatus& status) {
    return m_ossObjectMgr->getObjectToFile(bucket, object, path, "", status);
}

bool OssHelper::getObjectRangeToFile(const string& bucket, const string& object, const string& range,
                                     const string& path, HttpStatus& status) {
    return m_ossObjectMgr->getObjectToFile(bucket, object, path, range, status);
}

bool OssHelper::getObjectMetaInfo(const string& bucket, const string& object, MetaInfoMap& headers,
                                  HttpStatus& status) {
    return m_ossObjectMgr->getMetaInfo(bucket, object, headers, status);
}

bool OssHelper::putObjectMetaInfo(const string& bucket, const string& object, const MetaInfoMap& headers,
                                  HttpStatus& status) {
    return m_ossObjectMgr->copyObject(bucket, object, bucket, object, headers, status);
}

bool OssHelper::copyObject(const string& bucket, const string& object, const string& to_bucket, const string& to_object,
                           HttpStatus& status) {
    return m_ossObjectMgr->copyObject(bucket, object, to_bucket, to_object, {}, status);
}

bool OssHelper::appendObjectFromBuffer(const string& bucket, const string& object, const string& buffer,
                                       HttpStatus& status) {
    return m_ossObjectMgr->appendObjectFromBuffer(bucket, object, buffer, status);
}

bool OssHelper::appendObjectFromFile(const string& bucket, const string& object, const string& path,
                                     HttpStatus& status) {
    return m_ossObjectMgr->appendObjectFromFile(bucket, object, path, status);
}

bool OssHelper::deleteObject(const string& bucket, const string& object, HttpStatus& status) {
    return m_ossObjectMgr->deleteObject(bucket, object, status);
}

bool OssHelper::deleteObjects(const string& bucket, const StringList& objects, HttpStatus& status) {
    return m_ossObjectMgr->deleteObjects(bucket, objects, status);
}

bool OssHelper::deleteObjects(const string& bucket, const string& prefix, HttpStatus& status) {
    constexpr size_t AT_ONCE = 1000; // a store takes no more
    ObjectList objects;
    if (!getBucketObjects(bucket, prefix, objects, status)) return false;
    for (size_t first = 0; first < objects.size(); first += AT_ONCE) {
        StringList names;
        for (size_t i = first; i < std::min(first + AT_ONCE, objects.size()); i++) names.push_back(objects[i].getKey());
        if (!deleteObjects(bucket, names, status)) return false;
    }
    return true;
}

// --- Uploads in parts -----------------------------------------------------------------------------------------------

bool OssHelper::initMultiPartUpload(const string& bucket, const string& object, HttpStatus& status) {
    return m_ossMultiPartMgr->initMultiPartUpload(bucket, object, {}, status);
}

bool OssHelper::initMultiPartUpload(const string& bucket, const string& object, const MetaInfoMap& headers,
                                    HttpStatus& status) {
    return m_ossMultiPartMgr->initMultiPartUpload(bucket, object, headers, status);
}

bool OssHelper::abortMultiPartUpload(const string& bucket, const string& object, HttpStatus& status) {
    return m_ossMultiPartMgr->abortMultiPartUpload(bucket, object, status);
}

bool OssHelper::multiPartUploadFromBuffer(const string& bucket, const string& object, const int& part,
                                          const string& buffer, HttpStatus& status) {
    TextBody body(buffer);
    return m_ossMultiPartMgr->multiPartUpload(bucket, object, part, body, status);
}

bool OssHelper::multiPartUploadFromFile(const string& bucket, const string& object, const string& path,
                                        HttpStatus& status) {
    return m_ossMultiPartMgr->multiPartUploadFromFile(bucket, object, path, status);
}

bool OssHelper::multiPartUploadFromFile(const string& bucket, const string& object, const string& path,
                                        BlockList& ranges, HttpStatus& status) {
    return m_ossMultiPartMgr->multiPartUploadFromFile(bucket, object, path, ranges, status);
}

bool OssHelper::multiPartUploadFromFile(const string& bucket, const string& object, const string& path,
                                        BlockInfo& range, HttpStatus& status) {
    BlockList ranges({range});
    return m_ossMultiPartMgr->multiPartUploadFromFile(bucket, object, path, ranges, status);
}

bool OssHelper::completeMultiPartUpload(const string& bucket, const string& object, HttpStatus& status) {
    return m_ossMultiPartMgr->completeMultiPartUpload(bucket, object, status);
}
