// Reads, writes, lists and deletes the objects of an OSS store.
#include "objstore/oss/object_mgr.h"

#include <fcntl.h>

#include <thread>

#include "objstore/digests.h"
#include "objstore/local_file.h"

// --- Uploads --------------------------------------------------------------------------------------------------------

bool OSSObjectMgr::put(const std::string& bucket, const std::string& object, const ObjectAttr* attributes,
                       RequestBody& body, HttpStatus& status) {
    // Text and files both go out through here; only the body differs.
    StoreRequest request{.method = "PUT", .bucket = bucket, .object = object, .body = &body};
    request.headers["x-oss-meta-author"] = "oss";
    // Without attributes no content type is set here, and the second metadata header is left out.
    if (attributes) {
        request.headers["Content-Type"] = attributes->getType();
        request.headers["x-oss-meta-user-meta"] = "extra data";
    }
    // A good answer isn't enough: the object must also be found afterwards. `status` is then that
    // of the second request. If the upload fails, the second isn't made and the upload's status
    // stays.
    return client_.ask(request, status).is_good() && isObjectPutSucc(bucket, object, status);
}

// HEAD asks for the headers alone, so the check costs no transfer of the content. It shows that an
// object of this name exists, not that its bytes are the ones just sent.
bool OSSObjectMgr::isObjectPutSucc(const std::string& bucket, const std::string& object, HttpStatus& status) {
    return client_.ask({.method = "HEAD", .bucket = bucket, .object = object}, status).is_good();
}

bool OSSObjectMgr::putObjectFromBuffer(const std::string& bucket, const std::string& object,
                                       const ObjectAttr* attributes, const std::string& buffer, HttpStatus& status) {
    TextBody body(buffer);
    return put(bucket, object, attributes, body, status);
}

bool OSSObjectMgr::putObjectFromFile(const std::string& bucket, const std::string& object, const ObjectAttr* attributes,
                                     const std::string& path, HttpStatus& status) {
    LocalFile file(path, O_RDONLY, status);
    if (!file.is_open()) return false;
    FileBody body(file.fd(), 0, file.size());
    return put(bucket, object, attributes, body, status);
}

// The store takes an append only if `position` is the object's present length, so callers have to
// know it.
bool OSSObjectMgr::append(const std::string& bucket, const std::string& object, const std::string& position,
                          RequestBody& body, HttpStatus& status) {
    StoreRequest request{.method = "POST", .bucket = bucket, .object = object, .body = &body};
    request.query = {{"append", ""}, {"position", position}};
    return client_.ask(request, status).is_good();
}

bool OSSObjectMgr::appendObjectFromBuffer(const std::string& bucket, const std::string& object,
                                          const std::string& buffer, HttpStatus& status) {
    StoreReply head = client_.ask({.method = "HEAD", .bucket = bucket, .object = object}, status);
    // An object of 300 bytes is continued at 300. If there is none, the text stays empty and the
    // append starts a new object at 0. Should another writer append in between, the length no
    // longer fits and the store refuses.
    std::string position = head.code == 200 ? head.header("Content-Length") : "";
    TextBody body(buffer);
    return append(bucket, object, position.empty() ? "0" : position, body, status);
}

bool OSSObjectMgr::appendObjectFromFile(const std::string& bucket, const std::string& object, const std::string& path,
                                        HttpStatus& status) {
    LocalFile file(path, O_RDONLY, status);
    if (!file.is_open()) return false;
    FileBody body(file.fd(), 0, file.size());
    return append(bucket, object, "0", body, status);
}

// --- Reading --------------------------------------------------------------------------------------------------------

bool OSSObjectMgr::getObjectToBuffer(const std::string& bucket, const std::string& object, std::string& buffer,
                                     HttpStatus& status) {
    // Gathered apart from `buffer`, which so keeps its old content if the transfer breaks off
    // halfway.
    std::string content;
    StoreRequest request{.bucket = bucket, .object = object};
    request.receive = [&content](const StoreReply&, const char* data, size_t length) {
        content.append(data, length);
        return true;
    };
    if (!client_.ask(request, status).is_good()) return false;
    buffer = std::move(content);
    return true;
}

// Reads a piece of an object. The range is handed to read_range and not set as a header here, as
// getObjectToFile does with its own.
bool OSSObjectMgr::getObjectToBuffer(const std::string& bucket, const std::string& object, const BlockInfo& range,
                                     std::string& buffer, int64_t* size, HttpStatus& status) {
    StoreRequest request{.bucket = bucket, .object = object};
    request.headers["x-oss-range-behavior"] = "standard"; // or a range that ends too late gives the whole object
    return getHttpStatus(client_.read_range(std::move(request), range, buffer, size), status);
}

bool OSSObjectMgr::getObjectToFile(const std::string& bucket, const std::string& object, const std::string& path,
                                   const std::string& range, HttpStatus& status) {
    // The file is emptied before the store is asked, so a failed request costs its old content.
    LocalFile file(path, O_WRONLY | O_CREAT | O_TRUNC, status);
    if (!file.is_open()) return false;
    StoreRequest request{.bucket = bucket, .object = object};
    // `range` is the header's whole value: "bytes=0-99" asks for the first 100 bytes. Empty means
    // the whole object.
    if (!range.empty()) request.headers["Range"] = range;
    // The content goes to the file piece by piece and is never held in memory as a whole. The
    // result of each write goes back to the client.
    request.receive = [&file](const StoreReply&, const char* data, size_t length) { return file.write(data, length); };
    // Some write errors show only when a file is closed, so closing has to succeed too.
    return client_.ask(request, status).is_good() && file.close(status);
}

bool OSSObjectMgr::getMetaInfo(const std::string& bucket, const std::string& object, MetaInfoMap& headers,
                               HttpStatus& status) {
    StoreReply reply = client_.ask({.method = "HEAD", .bucket = bucket, .object = object}, status);
    if (!reply.is_good()) return false;
    // Headers are added to what the caller's map holds: the same name is overwritten, others stay.
    // After a failure the map is unchanged.
    for (const auto& [name, value] : reply.headers) headers[name] = value;
    return true;
}

// --- Copying and deleting -------------------------------------------------------------------------------------------

bool OSSObjectMgr::copyObject(const std::string& bucket, const std::string& object, const std::string& to_bucket,
                              const std::string& to_object, const MetaInfoMap& headers, HttpStatus& status) {
    // The request goes to the new object's bucket and names the old one in a header. The store
    // copies by itself; no content passes through here.
    StoreRequest request{.method = "PUT", .bucket = to_bucket, .object = to_object, .headers = headers};
    request.headers["x-oss-copy-source"] = "/" + bucket + "/" + url_encode(object, "/");
    request.takes_long = true;
    // Kept over the pause, which also follows a failed copy. In that case the check is left out,
    // so `status` still tells why the copy failed.
    bool copied = client_.ask(request, status).is_good();
    std::this_thread::sleep_for(std::chrono::seconds(2)); // the store shows the new object a little later
    return copied && isObjectPutSucc(to_bucket, to_object, status);
}

// The store also reports success for a name that doesn't exist, so true means that the object is
// gone, not that there was one.
bool OSSObjectMgr::deleteObject(const std::string& bucket, const std::string& object, HttpStatus& status) {
    return client_.ask({.method = "DELETE", .bucket = bucket, .object = object}, status).is_good();
}

bool OSSObjectMgr::deleteObjects(const std::string& bucket, const StringList& objects, HttpStatus& status) {
    // Quiet keeps the names that were deleted out of the answer.
    std::string text = "<Delete><Quiet>true</Quiet>";
    // Names may hold characters that mean something in XML: "a&b" has to go out as "a&amp;b".
    for (const std::string& object : objects) text += "<Object><Key>" + xml_escape(object) + "</Key></Object>";
    text += "</Delete>";
    TextBody body(text);
    StoreRequest request{.method = "POST", .bucket = bucket, .query = {{"delete", ""}}, .body = &body};
    // The store requires this checksum here. It covers the text exactly as it is sent, so it can
    // be made only when the text is complete. It is the base64 form of the 16 raw bytes, 24
    // characters long, not their hex digits.
    request.headers["Content-MD5"] = base64(digest(Digest::md5, text));
    return client_.ask(request, status).is_good();
}
