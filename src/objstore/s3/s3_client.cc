// Addresses and signs requests to an S3 store, tries them again, and judges the replies.
#include "objstore/s3/s3_client.h"

#include <map>
#include <mutex>
#include <regex>

#include "objstore/digests.h"

// Builds the path and the signed headers of each request, and picks the region that the signature
// names. A region comes first from the host name and is replaced when the store's error document
// names another; the table of regions is shared by all clients in the process. Around sending,
// `repeat` makes further attempts, and `set_status` puts the final reply into the caller's words.
std::string region_of(const std::string& host) {
    static const std::regex with_region("s3[.-](dualstack\\.|fips\\.)?([a-z]{2}-[a-z-]+(-[0-9]+)?)\\..+\\..+");
    std::smatch found;
    // "s3.dualstack.eu-west-1.example.com" gives "eu-west-1"; "s3.example.com" has no such part
    // and gives the default.
    return std::regex_match(host, found, with_region) ? found[2].str() : "us-east-1";
}

namespace {

struct KnownRegions {
    std::mutex mutex;
    std::map<std::string, std::string> by_place; // "HOST/BUCKET"; guarded by it
};
KnownRegions& regions = *new KnownRegions; // never destroyed: other threads may still send while the process ends

std::string known_region(const std::string& host, const std::string& bucket) {
    std::lock_guard guard(regions.mutex);
    // The first question for a place creates an empty entry, which is then filled from the host
    // name. The result is copied while the lock is still held.
    std::string& region = regions.by_place[host + "/" + bucket];
    if (region.empty()) region = region_of(host);
    return region;
}

} // namespace

// Changes the table and not the client, hence const. From then on signatures for this host and
// bucket use the region that the store named. A reply that names none leaves the table alone.
bool S3Client::learns_from(const StoreRequest& request, const StoreReply& reply) const {
    if (reply.error_code != "AuthorizationHeaderMalformed") return false;
    const std::string region = XmlDocument(reply.body).root().text_of("Region");
    if (region.empty()) return false;
    std::lock_guard guard(regions.mutex);
    regions.by_place[host() + "/" + request.bucket] = region;
    return true;
}

// The bucket stands in the path and the host stays the same: bucket "photos" and object "a/b.txt"
// give "/photos/a/b.txt". The signature covers this very path, so both must come from here.
S3Client::Address S3Client::address_of(const StoreRequest& request) const {
    if (request.bucket.empty()) return {host(), "/"};
    std::string path = "/" + url_encode(request.bucket);
    if (!request.object.empty()) path += "/" + url_encode(request.object, "/");
    return {host(), path};
}

// --- The signature --------------------------------------------------------------------------------------------------

static std::string signed_query(const ParamMap& query) {
    std::string result;
    for (const auto& [name, value] : query) {
        // A parameter without a value keeps its sign: "uploads" becomes "uploads=".
        if (!result.empty()) result += '&';
        result += url_encode(name) + "=" + url_encode(value);
    }
    return result;
}

ParamMap S3Client::signed_headers(const StoreRequest& request, const Address& address, time_t now) const {
    // Both come from one reading of the clock, so the day in the scope can't differ from that in
    // the header at midnight.
    const std::string time = signed_time(now), day = time.substr(0, time.find('T'));
    // TLS notices what changes on the way; without it the store compares the digest.
    const std::string body_digest = !request.body     ? hex(digest(Digest::sha256, ""))
                                    : is_enciphered() ? "UNSIGNED-PAYLOAD"
                                                      : hex(digest(Digest::sha256, *request.body));

    ParamMap headers = request.headers;
    headers["x-amz-date"] = time;
    headers["x-amz-content-sha256"] = body_digest;
    std::string lines = "host:" + address.host + "\n", names = "host";
    for (const auto& [name, value] : headers) {
        // The comparison is by case: a header given as "X-Amz-..." would be sent but left out of
        // the signature. Others, such as Content-Type, are sent unsigned. "host" can stand first
        // because it sorts before these names.
        if (!name.starts_with("x-amz-")) continue;
        lines += name + ":" + value + "\n";
        names += ";" + name;
    }
    const std::string text = std::string(request.method) + "\n" + address.path + "\n" + signed_query(request.query) +
                             "\n" + lines + "\n" + names + "\n" + body_digest;

    const std::string algorithm = "AWS4-HMAC-SHA256",
                      scope = day + "/" + known_region(host(), request.bucket) + "/s3/aws4_request";
    headers["Host"] = address.host;
    headers["Authorization"] =
        algorithm + " Credential=" + user().getKeyId() + "/" + scope + ", SignedHeaders=" + names +
        ", Signature=" + sign_for_scope(algorithm, "AWS4" + user().getKeySecret(), time, scope, text);
    return headers;
}

// --- Sending --------------------------------------------------------------------------------------------------------

StoreReply S3Client::repeat(const std::function<StoreReply()>& attempt) const {
    StoreReply reply = attempt();
    // `number` is that of the attempt about to begin. Trouble is checked first, so a good reply or
    // a lasting failure returns without waiting; when the waiting is refused, the last failed
    // reply is returned.
    for (int number = 2; reply.is_passing_trouble() && wait_for_try(number, should_stop()); number++) {
        reply = attempt();
    }
    return reply;
}

StoreReply S3Client::send_patiently(const StoreRequest& request) const {
    // The request is only referred to, but all attempts end before this returns, so callers may
    // pass a temporary.
    return repeat([&] { return send(request); });
}

static std::string name_of_trouble(const StoreReply& reply) {
    // The order decides: a negative code keeps its name as it is, "AccessDenied" from the store
    // becomes "ErrorAccessDenied", and only a reply without a name of its own is named by its
    // number.
    if (reply.code < 0) return reply.error_code;
    if (reply.error_code != "HttpError") return "Error" + reply.error_code;
    switch (reply.code) { // there was no document: a question for an object's headers
    case 403: return "HttpErrorForbidden";
    case 404: return "HttpErrorNotFound";
    default: return "HttpErrorUnknown";
    }
}

bool set_status(const StoreReply& reply, HttpStatus& status) {
    if (reply.is_good()) return true;
    // A 404 with "NoSuchKey" and the words "No such key" gives the code "404 " and the message
    // "ErrorNoSuchKey: No such key". A good reply has returned above and leaves the status
    // untouched.
    status.setErrorCode(std::to_string(reply.code) + " ");
    const bool has_words = !reply.error_message.empty() && reply.error_code != "HttpError";
    status.setErrorMsg(name_of_trouble(reply) + (has_words ? ": " + reply.error_message : ""));
    return false;
}
