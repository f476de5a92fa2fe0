// Uploads to an OSS store in parts.
#include "objstore/oss/multipart_mgr.h"

#include <fcntl.h>

#include <algorithm>
#include <cstdlib>

#include "objstore/local_file.h"

// What a store says of an object also holds things that only it can know. These belong to the object.
static ParamMap headers_to_keep(const MetaInfoMap& headers) {
    // Names are compared exactly, capitals included. Content-Length and ETag, for instance, are
    // dropped, since they describe the old object's bytes.
    static constexpr const char* names[] = {"Cache-Control",    "Content-Disposition", "Content-Encoding",
                                            "Content-Language", "Content-Type",        "Expires"};
    ParamMap kept;
    for (const auto& [name, value] : headers) {
        bool belongs =
            name.starts_with("x-oss-meta-") || std::find(std::begin(names), std::end(names), name) != std::end(names);
        if (belongs) kept[name] = value;
    }
    return kept;
}

bool OSSMultiPartMgr::initMultiPartUpload(const std::string& bucket, const std::string& object,
                                          const MetaInfoMap& headers, HttpStatus& status) {
    StoreRequest request{.method = "POST", .bucket = bucket, .object = object, .query = {{"uploads", ""}}};
    request.headers = headers_to_keep(headers);
    XmlDocument document;
    if (!client_.ask_for("InitiateMultipartUploadResult", request, document, status)) return false;
    // Every later request names the upload by this id. If the request fails, the id and the parts
    // of the upload before stay.
    m_szUploadId = document.root().text_of("UploadId");
    // Parts of the former upload would be missed in the new one's list, and completion would fail.
    sent_.clear();
    return true;
}

// Parts that another instance sent are not known here, so completion checks only those sent after
// this call.
void OSSMultiPartMgr::setUploadId(const std::string& id) {
    m_szUploadId = id;
    sent_.clear();
}

bool OSSMultiPartMgr::abortMultiPartUpload(const std::string& bucket, const std::string& object, HttpStatus& status) {
    StoreRequest request{.method = "DELETE", .bucket = bucket, .object = object, .query = {{"uploadId", m_szUploadId}}};
    return client_.ask(request, status).is_good();
}

// --- Parts ----------------------------------------------------------------------------------------------------------

bool OSSMultiPartMgr::multiPartUpload(const std::string& bucket, const std::string& object, int part, RequestBody& body,
                                      HttpStatus& status) {
    StoreRequest request{.method = "PUT", .bucket = bucket, .object = object, .body = &body};
    request.query = {{"partNumber", std::to_string(part)}, {"uploadId", m_szUploadId}};
    StoreReply reply = client_.ask(request, status);
    if (!reply.is_good()) return false;
    // Locked only once the answer is there, so that several threads can send parts at the same
    // time.
    std::lock_guard guard(mutex_);
    // A part sent again under its number replaces the earlier one, here as in the store.
    sent_[part] = reply.header("ETag");
    return true;
}

bool OSSMultiPartMgr::multiPartUploadFromFile(const std::string& bucket, const std::string& object,
                                              const std::string& path, BlockList& ranges, HttpStatus& status) {
    LocalFile file(path, O_RDONLY, status);
    bool ok = false;
    while (file.is_open() && !ranges.empty()) {
        BlockInfo range = ranges.front();
        // A range leaves the list before it is sent. After a failure the list holds those not yet
        // tried, without the one that failed.
        ranges.pop();
        // The end is cut to the file's size but never lies before the start: in a file of 12 MiB,
        // a range from 15 to 20 MiB becomes an empty one at 15.
        FileBody body(file.fd(), range.file_pos, std::max(std::min(range.file_last, file.size()), range.file_pos));
        ok = multiPartUpload(bucket, object, range.file_index, body, status);
        if (!ok) break;
    }
    return ok;
}

bool OSSMultiPartMgr::multiPartUploadFromFile(const std::string& bucket, const std::string& object,
                                              const std::string& path, HttpStatus& status) {
    static constexpr int64_t PART_SIZE = 5 << 20;
    LocalFile file(path, O_RDONLY, status);
    if (!file.is_open()) return false;
    const int64_t size = file.size();
    BlockList ranges;
    // A file of 12 MiB gives parts 1 to 3, which start at 0, 5 and 10 MiB and end at 5, 10 and 12.
    // The end is the first byte that no longer belongs to the part. The number is taken before the
    // push, so it starts at 1.
    for (int64_t first = 0; first < size; first += PART_SIZE) {
        ranges.push({first, std::min(first + PART_SIZE, size), static_cast<int32_t>(ranges.size() + 1)});
    }
    return multiPartUploadFromFile(bucket, object, path, ranges, status);
}

// --- Completion -----------------------------------------------------------------------------------------------------

bool OSSMultiPartMgr::listUploadPartUpload(const std::string& bucket, const std::string& object, UpLoadPartList& parts,
                                           HttpStatus& status) {
    StoreRequest request{.bucket = bucket, .object = object};
    request.query = {{"uploadId", m_szUploadId}, {"max-parts", "1000"}};
    // One round for each page. Parts gather over the rounds, and the marker tells the store after
    // which part to go on.
    for (std::string marker;;) {
        XmlDocument document;
        if (!client_.ask_for("ListPartsResult", request, document, status)) return false;
        for (const XmlElement& part : document.root().children("Part")) {
            parts.emplace_back(part.text_of("ETag"), part.text_of("PartNumber"));
        }
        if (document.root().text_of("IsTruncated") != "true") return true;
        std::string next = document.root().text_of("NextPartNumberMarker");
        // A marker that is missing or the same as before would fetch the same page again and never
        // end.
        if (next.empty() || next == marker) {
            status.setErrorCode("ParseXmlError");
            status.setErrorMsg("The list of parts doesn't get on.");
            return false;
        }
        request.query["part-number-marker"] = marker = next;
    }
}

// The ETags of requests and of lists differ in their quotes.
static std::string bare(std::string etag) {
    etag.erase(std::remove(etag.begin(), etag.end(), '"'), etag.end());
    return etag;
}

// Call it when all sends have ended: it reads sent_ without the lock, and a part still on its way
// would not be checked.
bool OSSMultiPartMgr::completeMultiPartUpload(const std::string& bucket, const std::string& object,
                                              HttpStatus& status) {
    UpLoadPartList parts;
    if (!listUploadPartUpload(bucket, object, parts, status)) return false;
    // Both sides are compared by number, so the list's text is converted: "12" becomes 12.
    std::map<int, std::string> listed;
    for (const UpLoadPartInfo& part : parts) listed[atoi(part.getPartNum().c_str())] = bare(part.getEtag());
    for (const auto& [number, etag] : sent_) {
        auto found = listed.find(number);
        // A part sent without an ETag in the answer needs only to be listed. Otherwise the ETags
        // must agree too, which finds a part that was overwritten by someone else.
        if (found != listed.end() && (etag.empty() || found->second == bare(etag))) continue;
        status.setErrorCode("PartMissing");
        status.setErrorMsg("The store doesn't have part " + std::to_string(number) + " as it was sent.");
        return false;
    }
    // Made from the store's list and not from sent_, so that parts of another instance get into
    // the object as well.
    std::string text = completion_document(parts);
    TextBody body(text);
    StoreRequest request{.method = "POST", .bucket = bucket, .object = object, .query = {{"uploadId", m_szUploadId}}};
    request.headers["Content-Type"] = "application/octet-stream";
    request.body = &body;
    // The store joins all parts before it is done, which can take far longer than a usual request.
    request.takes_long = true;
    XmlDocument document;
    return client_.ask_for("CompleteMultipartUploadResult", request, document, status);
}
