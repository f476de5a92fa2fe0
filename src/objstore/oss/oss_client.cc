// Addresses and signs requests to an OSS store, and judges the replies.
#include "objstore/oss/oss_client.h"

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <regex>

#include "objstore/digests.h"

static bool is_ip_address(std::string_view host) {
    if (host.starts_with('[')) return true;
    return host.substr(0, host.find(':')).find_first_not_of("0123456789.") == host.npos;
}

static bool fits_host_name(std::string_view bucket) {
    return std::all_of(bucket.begin(), bucket.end(),
                       [](unsigned char c) { return (c < 128 && isalnum(c)) || c == '-' || c == '_'; });
}

OssClient::Address OssClient::address_of(const StoreRequest& request) const {
    std::string object = "/" + url_encode(request.object, "/");
    if (request.bucket.empty()) return {host(), "/"};
    if (is_ip_address(host()) || !fits_host_name(request.bucket)) {
        return {host(), "/" + url_encode(request.bucket) + object};
    }
    return {request.bucket + "." + host(), object};
}

// --- The signatures -------------------------------------------------------------------------------------------------

std::string region_in(const std::string& host) {
    static const std::regex with_region("oss-([a-z]{2}-[a-z0-9-]+?)(-internal)?\\..+", std::regex::icase);
    std::smatch found;
    std::string region = std::regex_match(host, found, with_region) ? found[1].str() : "";
    std::transform(region.begin(), region.end(), region.begin(), [](unsigned char c) { return tolower(c); });
    return region;
}

void OssClient::sign_for_region(const StoreRequest& request, time_t now, ParamMap& headers) const {
    const std::string time = signed_time(now), day = time.substr(0, time.find('T'));
    headers["x-oss-date"] = time;
    headers["x-oss-content-sha256"] = "UNSIGNED-PAYLOAD";
    std::string text = std::string(request.method) + "\n/";
    if (!request.bucket.empty()) text += url_encode(request.bucket) + "/" + url_encode(request.object, "/");
    text += "\n" + url_query(request.query) + "\n";
    for (const auto& [name, value] : headers) {
        if (name == "Content-MD5") text += "content-md5:" + value + "\n";
        if (name == "Content-Type") text += "content-type:" + value + "\n";
        if (name.starts_with("x-oss-")) text += name + ":" + value + "\n";
    }
    text += "\n\nUNSIGNED-PAYLOAD";

    const std::string algorithm = "OSS4-HMAC-SHA256", scope = day + "/" + region_ + "/oss/aliyun_v4_request";
    headers["Authorization"] = algorithm + " Credential=" + user().getKeyId() + "/" + scope + ",Signature=" +
                               sign_for_scope(algorithm, "aliyun_v4" + user().getKeySecret(), time, scope, text);
}

// In English, whatever the process speaks.
static std::string http_date(time_t when) {
    static constexpr char days[][4] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
    static constexpr char months[][4] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                         "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    tm utc;
    gmtime_r(&when, &utc);
    char text[80];
    snprintf(text, sizeof text, "%s, %02d %s %d %02d:%02d:%02d GMT", days[utc.tm_wday], utc.tm_mday, months[utc.tm_mon],
             utc.tm_year + 1900, utc.tm_hour, utc.tm_min, utc.tm_sec);
    return text;
}

static std::string signed_resource(const StoreRequest& request) {
    static constexpr std::string_view signed_parameters[] = {"acl",        "append",   "delete",   "lifecycle",
                                                             "partNumber", "position", "uploadId", "uploads"};
    std::string resource = request.bucket.empty() ? "/" : "/" + request.bucket + "/" + request.object;
    char before = '?';
    for (const auto& [name, value] : request.query) {
        if (std::find(std::begin(signed_parameters), std::end(signed_parameters), name) ==
            std::end(signed_parameters)) {
            continue;
        }
        resource += before + name;
        if (!value.empty()) resource += "=" + value;
        before = '&';
    }
    return resource;
}

void OssClient::sign(const StoreRequest& request, time_t now, ParamMap& headers) const {
    headers["Date"] = http_date(now);
    std::string text = std::string(request.method) + "\n";
    for (const char* name : {"Content-MD5", "Content-Type", "Date"}) {
        text += (headers.contains(name) ? headers[name] : "") + "\n";
    }
    for (const auto& [name, value] : headers) {
        if (name.starts_with("x-oss-")) text += name + ":" + value + "\n";
    }
    text += signed_resource(request);
    headers["Authorization"] =
        "OSS " + user().getKeyId() + ":" + base64(hmac(Digest::sha1, user().getKeySecret(), text));
}

ParamMap OssClient::signed_headers(const StoreRequest& request, const Address& address, time_t now) const {
    ParamMap headers = request.headers;
    headers["Host"] = address.host;
    // TLS notices what changes on the way; without it the store compares the digest.
    if (request.body && !is_enciphered()) headers["Content-MD5"] = base64(digest(Digest::md5, *request.body));
    if (headers["Content-Type"].empty()) headers.erase("Content-Type");
    region_.empty() ? sign(request, now, headers) : sign_for_region(request, now, headers);
    return headers;
}

// --- Replies --------------------------------------------------------------------------------------------------------

bool getHttpStatus(const StoreReply& reply, HttpStatus& status) {
    status.setStatusCode(reply.code);
    if (!reply.request_id.empty()) status.setReqId(reply.request_id);
    if (!reply.error_code.empty()) status.setErrorCode(reply.error_code);
    if (!reply.error_message.empty()) status.setErrorMsg(reply.error_message);
    return reply.is_good();
}

StoreReply OssClient::ask(const StoreRequest& request, HttpStatus& status) const {
    StoreReply reply = send(request);
    getHttpStatus(reply, status);
    return reply;
}

bool OssClient::ask_for(const char* root, const StoreRequest& request, XmlDocument& document,
                        HttpStatus& status) const {
    StoreReply reply = send(request);
    read_document(reply, root, document);
    return getHttpStatus(reply, status);
}
