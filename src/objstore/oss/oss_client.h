// Requests to an OSS store: their addresses, their signature, and what a reply means for the caller's status. The three
// managers use it.
//
// The signature is a header "Authorization: OSS ID:SIGNATURE", the HMAC-SHA1 in base64 of these lines:
//    method
//    Content-MD5                each may be empty
//    Content-Type
//    Date
//    name:value                 of each header that begins with "x-oss-", in their order
//    /bucket/object?uploadId=U  not encoded, with the parameters that belong to the object rather than to the question
#pragma once

#include "objstore/documents.h"
#include "objstore/http.h"

class OssClient : public StoreClient {
public:
    using StoreClient::StoreClient;
    Address address_of(const StoreRequest& request) const override;
    ParamMap signed_headers(const StoreRequest& request, const Address& address, time_t now) const override;

    // Sends a request and tells the caller how it went.
    StoreReply ask(const StoreRequest& request, HttpStatus& status) const;
    // The same where the reply has to be a document with this root element.
    bool ask_for(const char* root, const StoreRequest& request, XmlDocument& document, HttpStatus& status) const;
};

// Takes the code of a reply, and what else it names, into the caller's status. Returns whether it is a good one.
bool getHttpStatus(const StoreReply& reply, HttpStatus& status);
