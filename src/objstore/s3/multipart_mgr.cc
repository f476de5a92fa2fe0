// Uploads to an S3 store in parts.
#include "objstore/s3/managers.h"

// Carries one upload at a time through its steps: beginning it yields an ID, each part sent under
// that ID leaves its ETag in `parts_`, and completing sends the collected list. Beginning another
// upload or setting an ID discards the list, since ETags belong to one upload. Only the entry of a
// part is made under the lock, so the other steps must not run while parts are still being sent.
bool S3MultiPartMgr::initMultiPartUpload(const std::string& bucket, const std::string& object, HttpStatus& status) {
    StoreReply reply =
        client_.send_patiently({.method = "POST", .bucket = bucket, .object = object, .query = {{"uploads", ""}}});
    XmlDocument document;
    read_document(reply, "InitiateMultipartUploadResult", document);
    if (!set_status(reply, status)) return false;
    m_szUploadId = document.root().text_of("UploadId");
    // Reached only after a good reply: a failed beginning leaves the former ID and its parts in
    // place.
    parts_.clear();
    return !m_szUploadId.empty();
}

void S3MultiPartMgr::setUploadId(const std::string& id) {
    m_szUploadId = id;
    parts_.clear();
}

bool S3MultiPartMgr::multiPartUpload(const std::string& bucket, const std::string& object, int part, RequestBody& body,
                                     HttpStatus& status) {
    StoreRequest request{.method = "PUT", .bucket = bucket, .object = object, .body = &body};
    request.query = {{"partNumber", std::to_string(part)}, {"uploadId", m_szUploadId}};
    StoreReply reply = client_.send(request);
    const std::string etag = reply.header("ETag");
    // Completion has to name each part by its ETag, so a part without one counts as failed. This
    // must come before `set_status`, which reports it.
    if (reply.is_good() && etag.empty()) {
        reply.fail(UNREADABLE, "NoETag", "The store didn't name the part that it took.");
    }
    if (!set_status(reply, status)) return false;
    std::lock_guard guard(mutex_);
    // A part sent again under the same number replaces its ETag, so the list names the later one.
    parts_[part] = etag;
    return true;
}

bool S3MultiPartMgr::completeMultiPartUpload(const std::string& bucket, const std::string& object, HttpStatus& status) {
    UpLoadPartList parts;
    // The map sorts by number, and the store wants that order: 2 comes before 10, which it
    // wouldn't as text. The entries stay in `parts_`, so that a failed completion can be repeated.
    for (const auto& [number, etag] : parts_) parts.emplace_back(etag, std::to_string(number));
    const std::string text = completion_document(parts);
    TextBody body(text);
    StoreRequest request{.method = "POST", .bucket = bucket, .object = object, .query = {{"uploadId", m_szUploadId}}};
    request.body = &body;
    request.takes_long = true;
    StoreReply reply = client_.send_patiently(request);
    XmlDocument document;
    // S3 can answer a completion with status 200 and still report an error in the body, so the
    // document is read before the reply is judged.
    read_document(reply, "CompleteMultipartUploadResult", document);
    return set_status(reply, status);
}

bool S3MultiPartMgr::dropMultiPartUpload(const std::string& bucket, const std::string& object, HttpStatus& status) {
    StoreRequest request{.method = "DELETE", .bucket = bucket, .object = object, .query = {{"uploadId", m_szUploadId}}};
    return set_status(client_.send_patiently(request), status);
}
