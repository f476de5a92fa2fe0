// The objects of a bucket, each in one request: OssHelper says what each operation does.
#pragma once

#include "objstore/oss/oss_client.h"

class OSSObjectMgr {
public:
    explicit OSSObjectMgr(const OssClient& client) : client_(client) {}
    // `attributes` may be null.
    bool putObjectFromBuffer(const std::string& bucket, const std::string& object, const ObjectAttr* attributes,
                             const std::string& buffer, HttpStatus& status);
    bool putObjectFromFile(const std::string& bucket, const std::string& object, const ObjectAttr* attributes,
                           const std::string& path, HttpStatus& status);
    bool getObjectToBuffer(const std::string& bucket, const std::string& object, std::string& buffer,
                           HttpStatus& status);
    // `size`: see StoreClient::read_range.
    bool getObjectToBuffer(const std::string& bucket, const std::string& object, const BlockInfo& range,
                           std::string& buffer, int64_t* size, HttpStatus& status);
    // `range` empty: all of it.
    bool getObjectToFile(const std::string& bucket, const std::string& object, const std::string& path,
                         const std::string& range, HttpStatus& status);
    bool getMetaInfo(const std::string& bucket, const std::string& object, MetaInfoMap& headers, HttpStatus& status);
    bool copyObject(const std::string& bucket, const std::string& object, const std::string& to_bucket,
                    const std::string& to_object, const MetaInfoMap& headers, HttpStatus& status);
    bool appendObjectFromBuffer(const std::string& bucket, const std::string& object, const std::string& buffer,
                                HttpStatus& status);
    bool appendObjectFromFile(const std::string& bucket, const std::string& object, const std::string& path,
                              HttpStatus& status);
    bool deleteObject(const std::string& bucket, const std::string& object, HttpStatus& status);
    bool deleteObjects(const std::string& bucket, const StringList& objects, HttpStatus& status);

private:
    bool put(const std::string& bucket, const std::string& object, const ObjectAttr* attributes, RequestBody& body,
             HttpStatus& status);
    bool append(const std::string& bucket, const std::string& object, const std::string& position, RequestBody& body,
                HttpStatus& status);
    bool isObjectPutSucc(const std::string& bucket, const std::string& object, HttpStatus& status);

    const OssClient& client_;
};
