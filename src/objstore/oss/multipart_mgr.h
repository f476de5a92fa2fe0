// Uploads in parts: OssHelper says what each operation does.
//
// The store's own list of the parts makes the object. So that none of them can be missing there, every part that was
// sent is also remembered here and has to be in that list.
#pragma once

#include <map>
#include <mutex>

#include "objstore/oss/oss_client.h"

class OSSMultiPartMgr {
public:
    explicit OSSMultiPartMgr(const OssClient& client) : client_(client) {}
    // Begins an upload, which takes the place of the one before.
    bool initMultiPartUpload(const std::string& bucket, const std::string& object, const MetaInfoMap& headers,
                             HttpStatus& status);
    bool abortMultiPartUpload(const std::string& bucket, const std::string& object, HttpStatus& status);
    bool multiPartUpload(const std::string& bucket, const std::string& object, int part, RequestBody& body,
                         HttpStatus& status);
    bool multiPartUploadFromFile(const std::string& bucket, const std::string& object, const std::string& path,
                                 BlockList& ranges, HttpStatus& status);
    bool multiPartUploadFromFile(const std::string& bucket, const std::string& object, const std::string& path,
                                 HttpStatus& status);
    bool completeMultiPartUpload(const std::string& bucket, const std::string& object, HttpStatus& status);
    // For programs that go on with an upload which another instance began. The parts that the store has of it stay.
    const std::string& getUploadId() const { return m_szUploadId; }
    void setUploadId(const std::string& id);

private:
    bool listUploadPartUpload(const std::string& bucket, const std::string& object, UpLoadPartList& parts,
                              HttpStatus& status);

    const OssClient& client_;
    std::string m_szUploadId;         // of the upload that was begun last
    std::mutex mutex_;                // guards sent_
    std::map<int, std::string> sent_; // its parts, with the ETags that the store gave them
};
