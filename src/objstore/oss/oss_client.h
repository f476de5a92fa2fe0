// Requests to an OSS store: their addresses, their signature, and what a reply means for the caller's status. The three
// managers use it.
//
// Where the endpoint names its region, as in "oss-cn-beijing.", the signature is a header "Authorization: OSS4-HMAC-SHA256
// Credential=ID/SCOPE,Signature=..." for the scope DAY/REGION/oss/aliyun_v4_request (objstore/digests.h) and these lines:
//    method
//    /bucket/object             encoded, wherever the bucket stands in the address
//    name=value&...             the parameters as in the address
//    name:value                 of Content-MD5, Content-Type and each header that begins with "x-oss-", in their order and
//                               in small letters; then two empty lines
//    UNSIGNED-PAYLOAD
//
// Other endpoints get "Authorization: OSS ID:SIGNATURE", the HMAC-SHA1 in base64 of these lines:
//    method
//    Content-MD5                each may be empty
//    Content-Type
//    Date
//    name:value                 of each header that begins with "x-oss-", in their order
//    /bucket/object?uploadId=U  not encoded, with the parameters that belong to the object rather than to the question
#pragma once

#include "objstore/documents.h"
#include "objstore/http.h"

// The region that an endpoint names, in small letters; empty: it names none.
std::string region_in(const std::string& host);

class OssClient : public StoreClient {
public:
    using StoreClient::StoreClient;
    Address address_of(const StoreRequest& request) const override;
    ParamMap signed_headers(const StoreRequest& request, const Address& address, time_t now) const override;

    // Sends a request and tells the caller how it went.
    StoreReply ask(const StoreRequest& request, HttpStatus& status) const;
    // The same where the reply has to be a document with this root element.
    bool ask_for(const char* root, const StoreRequest& request, XmlDocument& document, HttpStatus& status) const;

private:
    void sign_for_region(const StoreRequest& request, time_t now, ParamMap& headers) const;
    void sign(const StoreRequest& request, time_t now, ParamMap& headers) const;

    const std::string region_ = region_in(host());
};

// Takes the code of a reply, and what else it names, into the caller's status. Returns whether it is a good one.
bool getHttpStatus(const StoreReply& reply, HttpStatus& status);
