// Lists, makes and deletes the buckets of an S3 store.
#include <cstdio>
#include <regex>

#include "objstore/s3/managers.h"

static void print_buckets(const XmlElement& buckets) {
    printf("%-56s  %-20s\n", "                         Bucket", "      Created");
    printf("--------------------------------------------------------  --------------------\n");
    for (const XmlElement& bucket : buckets.children("Bucket")) {
        std::string created = bucket.text_of("CreationDate"); // in UTC, with fractions of a second
        size_t point = created.find('.');
        if (point != created.npos) created = created.substr(0, point) + "Z";
        printf("%-56s  %-20s\n", bucket.text_of("Name").c_str(), created.c_str());
    }
}

bool S3BucketMgr::listBucket(BucketList& buckets, HttpStatus& status) {
    StoreReply reply = client_.send_patiently({});
    read_bucket_list(reply, buckets);
    if (reply.is_good()) print_buckets(XmlDocument(reply.body).root().child("Buckets"));
    return set_status(reply, status);
}

bool S3BucketMgr::listObject(const std::string& bucket, const std::string& prefix, ObjectList& objects,
                             HttpStatus& status) {
    auto send = [this](const StoreRequest& request) { return client_.send_patiently(request); };
    return set_status(list_objects(send, bucket, prefix, 0, objects), status);
}

bool S3BucketMgr::findObject(const std::string& bucket, const std::string& prefix, bool& found, HttpStatus& status) {
    auto send = [this](const StoreRequest& request) { return client_.send_patiently(request); };
    return set_status(find_any_object(send, bucket, prefix, found), status);
}

// Whether the name may stand before a store's host name.
static bool is_valid_name(const std::string& bucket) {
    static const std::regex labels("[a-z0-9]([a-z0-9-]*[a-z0-9])?(\\.[a-z0-9]([a-z0-9-]*[a-z0-9])?)*");
    static const std::regex ip_address("[0-9]+(\\.[0-9]+){3}");
    return bucket.size() >= 3 && bucket.size() <= 63 && std::regex_match(bucket, labels) &&
           !std::regex_match(bucket, ip_address);
}

bool S3BucketMgr::createBucket(const std::string& bucket, HttpStatus& status) {
    if (!is_valid_name(bucket)) {
        status.setErrorMsg("Bucket name is not valid");
        return false;
    }
    return set_status(
        client_.send_patiently({.method = "PUT", .bucket = bucket, .headers = {{"x-amz-acl", "private"}}}), status);
}

bool S3BucketMgr::deleteBucket(const std::string& bucket, HttpStatus& status) {
    return set_status(client_.send_patiently({.method = "DELETE", .bucket = bucket}), status);
}
