// Addresses and signs requests to an OSS store, and judges the replies.
#include "objstore/oss/oss_client.h"

#include <algorithm>
#include <cstdio>
#include <ctime>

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

ParamMap OssClient::signed_headers(const StoreRequest& request, const Address& address, time_t now) const {
    ParamMap headers = request.headers;
    const std::string date = http_date(now);
    headers["Date"] = date;
    headers["Host"] = address.host;
    // TLS notices what changes on the way; without it the store compares the digest.
    if (request.body && !is_enciphered()) headers["Content-MD5"] = base64(digest(Digest::md5, *request.body));

    std::string text = std::string(request.method) + "\n" + headers["Content-MD5"] + "\n" + headers["Content-Type"] +
                       "\n" + date + "\n";
    for (const auto& [name, value] : headers) {
        if (name.starts_with("x-oss-")) text += name + ":" + value + "\n";
    }
    text += signed_resource(request);
    headers["Authorization"] =
        "OSS " + user().getKeyId() + ":" + base64(hmac(Digest::sha1, user().getKeySecret(), text));
    for (const char* name : {"Content-MD5", "Content-Type"}) {
        if (headers[name].empty()) headers.erase(name);
    }
    return headers;
}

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
