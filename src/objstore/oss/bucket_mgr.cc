// Lists, makes and deletes the buckets of an OSS store.
#include "objstore/oss/bucket_mgr.h"

#include <cstdlib>

#include "objstore/documents.h"

// Turns each operation on a bucket into a request to the store and its answer into a bool and a
// status. Settings of a bucket are chosen by a query such as acl or lifecycle, and the method says
// whether they are read, set or removed. Listings are left to shared functions, which get the
// client as a function to send with. Nothing is remembered between calls, so they need no order.
// Access rights are numbers for callers and words for the store: 1 becomes public-read, while 3
// goes out as it is.
static std::string acl_name(int acl) {
    static constexpr const char* names[] = {"private", "public-read", "public-read-write"};
    return acl >= 0 && acl < 3 ? names[acl] : std::to_string(acl); // which the store refuses
}

// A new bucket is private; other rights take a putBucketAcl afterwards.
bool OSSBucketMgr::createBucket(const std::string& bucket, HttpStatus& status) {
    return client_.ask({.method = "PUT", .bucket = bucket, .headers = {{"x-oss-acl", acl_name(0)}}}, status).is_good();
}

bool OSSBucketMgr::deleteBucket(const std::string& bucket, HttpStatus& status) {
    return client_.ask({.method = "DELETE", .bucket = bucket}, status).is_good();
}

// `acl` gets the store's word, not the number that putBucketAcl takes, and keeps its old value on
// failure.
bool OSSBucketMgr::getBucketAcl(const std::string& bucket, std::string& acl, HttpStatus& status) {
    XmlDocument document;
    if (!client_.ask_for("AccessControlPolicy", {.bucket = bucket, .query = {{"acl", ""}}}, document, status)) {
        return false;
    }
    acl = document.root().child("AccessControlList").text_of("Grant");
    return true;
}

bool OSSBucketMgr::putBucketAcl(const std::string& bucket, int acl, HttpStatus& status) {
    StoreRequest request{.method = "PUT", .bucket = bucket, .query = {{"acl", ""}}};
    request.headers["x-oss-acl"] = acl_name(acl);
    return client_.ask(request, status).is_good();
}

// Only the status counts here; nothing of the answer's text is handed on.
bool OSSBucketMgr::getBucketInfo(const std::string& bucket, HttpStatus& status) {
    return client_.ask({.bucket = bucket, .query = {{"bucketinfo", ""}}}, status).is_good();
}

// --- Listings -------------------------------------------------------------------------------------------------------

bool OSSBucketMgr::listObject(const std::string& bucket, ObjectList& objects, HttpStatus& status) {
    // The empty prefix fits every name. 500 is the size of a page, not a limit that the caller
    // asked for.
    return list(bucket, "", 500, objects, status);
}

bool OSSBucketMgr::listObject(const std::string& bucket, const std::string& prefix, ObjectList& objects,
                              HttpStatus& status) {
    return list(bucket, prefix, 200, objects, status);
}

bool OSSBucketMgr::list(const std::string& bucket, const std::string& prefix, int page_size, ObjectList& objects,
                        HttpStatus& status) {
    // Cleared before the request, so that a failure can't leave names of an earlier listing.
    objects.clear();
    auto send = [this](const StoreRequest& request) { return client_.send(request); };
    return getHttpStatus(list_objects(send, bucket, prefix, page_size, objects), status);
}

bool OSSBucketMgr::findObject(const std::string& bucket, const std::string& prefix, bool& found, HttpStatus& status) {
    auto send = [this](const StoreRequest& request) { return client_.send(request); };
    return getHttpStatus(find_any_object(send, bucket, prefix, found), status);
}

bool OSSBucketMgr::listBucket(BucketList& buckets, HttpStatus& status) {
    buckets.clear();
    // A request without a bucket goes to the account itself, and the store answers with its
    // buckets.
    StoreReply reply = client_.send({});
    read_bucket_list(reply, buckets);
    return getHttpStatus(reply, status);
}

// --- Rules for the life of objects ----------------------------------------------------------------------------------

bool OSSBucketMgr::putBucketLifecycle(const std::string& bucket, const BucketLifeCycleList& rules, HttpStatus& status) {
    // The rules go out as one document that replaces all the bucket has. To add one, read the
    // others first and send them along.
    std::string text = "<LifecycleConfiguration>";
    for (const BucketLifeCycle& rule : rules) {
        text += "<Rule><ID>" + xml_escape(rule.getId()) + "</ID><Prefix>" + xml_escape(rule.getPrefix()) +
                "</Prefix><Status>" + xml_escape(rule.getStatus()) + "</Status><Expiration>";
        // Days win over a date: a rule with 30 days and a date is sent with the 30 days alone. The
        // date counts only if the days are NO_DAYS, zero or negative.
        if (rule.getDay() > 0 && rule.getDay() != BucketLifeCycle::NO_DAYS) {
            text += "<Days>" + std::to_string(rule.getDay()) + "</Days>";
        } else if (!rule.getDate().empty()) {
            text += "<Date>" + xml_escape(rule.getDate()) + "</Date>";
        }
        text += "</Expiration></Rule>";
    }
    text += "</LifecycleConfiguration>";
    TextBody body(text);
    return client_.ask({.method = "PUT", .bucket = bucket, .query = {{"lifecycle", ""}}, .body = &body}, status)
        .is_good();
}

// Adds to `rules` without clearing them, unlike the listings above; a failed request leaves them
// as they were.
bool OSSBucketMgr::getBucketLifecycle(const std::string& bucket, BucketLifeCycleList& rules, HttpStatus& status) {
    XmlDocument document;
    if (!client_.ask_for("LifecycleConfiguration", {.bucket = bucket, .query = {{"lifecycle", ""}}}, document,
                         status)) {
        return false;
    }
    for (const XmlElement& rule : document.root().children("Rule")) {
        XmlElement end = rule.child("Expiration");
        // A rule without days gets NO_DAYS, by which putBucketLifecycle knows to send its date. So
        // rules can be read, changed and sent back.
        int days = end.child("Days") ? atoi(end.text_of("Days").c_str()) : BucketLifeCycle::NO_DAYS;
        rules.emplace_back(rule.text_of("ID"), rule.text_of("Prefix"), rule.text_of("Status"), days,
                           end.text_of("Date"));
    }
    return true;
}

// Differs from deleteBucket only in the query: without it, this request would be for the bucket
// itself.
bool OSSBucketMgr::deleteBucketLifecycle(const std::string& bucket, HttpStatus& status) {
    return client_.ask({.method = "DELETE", .bucket = bucket, .query = {{"lifecycle", ""}}}, status).is_good();
}
