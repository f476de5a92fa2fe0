// Requests to a store that speaks S3: their addresses, their signature, further tries, and what a reply means for the
// caller's status. The three managers use it.
//
// The signature is a header "Authorization: AWS4-HMAC-SHA256 Credential=ID/SCOPE, SignedHeaders=host;..., Signature=...".
// It covers the request, in these lines:
//    method
//    /bucket/object             encoded
//    name=value&...             the parameters, encoded and in order; '=' stands behind each
//    name:value                 of host and each header that begins with "x-amz-", in order; then an empty line
//    host;x-amz-...             the names of these headers
//    SHA-256 of the body        in hexadecimal digits; over HTTPS "UNSIGNED-PAYLOAD"
// for the scope DAY/REGION/s3/aws4_request (objstore/digests.h). A store that wants another region than its name tells
// says so once for each bucket, since they may lie in different ones, and the process keeps it. An answer to HEAD can't
// say it.
#pragma once

#include "objstore/documents.h"

class S3Client : public StoreClient {
public:
    using StoreClient::StoreClient;
    Address address_of(const StoreRequest& request) const override;
    ParamMap signed_headers(const StoreRequest& request, const Address& address, time_t now) const override;

    // Repeats a request until it has succeeded, or failed for a reason that stays. Only for what may come twice.
    StoreReply repeat(const std::function<StoreReply()>& attempt) const;
    StoreReply send_patiently(const StoreRequest& request) const;

private:
    bool learns_from(const StoreRequest& request, const StoreReply& reply) const override;
};

// The region that a store's name tells, as in "s3.eu-west-1.example.com"; "us-east-1" when there is none.
std::string region_of(const std::string& host);

// Names the trouble in the caller's status, with what the store or the network says of it. Returns whether there was none.
bool set_status(const StoreReply& reply, HttpStatus& status);
