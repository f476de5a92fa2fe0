// Both signatures against known answers: account key1 with secret secret1, at 2026-01-02 03:04:05.
#include <gtest/gtest.h>

#include "objstore/oss/oss_client.h"
#include "objstore/s3/s3_client.h"

// Both tests sign at this fixed second, since the date goes into the signatures; with the real
// time, none of the known answers would hold.
constexpr time_t now = 1767323045;
const OssUserInfo user("127.0.0.1:9000", "key1", "secret1");
// Both signatures cover these two parameters, so a change here calls for new expected values in
// either test.
const ParamMap second_part{{"partNumber", "2"}, {"uploadId", "U1"}};

// The host alone picks the form. A numeric address with a port tells no region and gets a Date
// header with a short signature; a host that names a region gets OSS4, with x-oss-date and a scope
// of day and region.
TEST(Signatures, Oss) {
    OssClient client(user, nullptr);
    StoreRequest request{.method = "PUT", .bucket = "bucket", .object = "7/etc/a b", .query = second_part};
    request.headers = {{"Content-Type", "application/octet-stream"}, {"x-oss-meta-author", "oss"}};
    request.query["max-parts"] = "5"; // not signed
    // The address has to come first, as signed_headers takes it along with the request. The blank
    // is already %20 in it, while the slashes of the object stay.
    OssClient::Address address = client.address_of(request);
    EXPECT_EQ(address.path, "/bucket/7/etc/a%20b");
    ParamMap headers = client.signed_headers(request, address, now);
    EXPECT_EQ(headers["Date"], "Fri, 02 Jan 2026 03:04:05 GMT");
    EXPECT_EQ(headers["Authorization"], "OSS key1:xGd+8qdNGdHlPdiSV+5OfDr4+P0=");

    // One signature is expected for three spellings. The scheme, the ending -internal, capitals
    // and a closing slash must therefore leave no trace in the region, which is cn-beijing each
    // time.
    for (const char* host : {"oss-cn-beijing.example.com", "https://oss-cn-beijing-internal.example.com",
                             "HTTPS://OSS-CN-Beijing.Example.com/"}) {
        OssClient regional(OssUserInfo(host, "key1", "secret1"), nullptr);
        headers = regional.signed_headers(request, regional.address_of(request), now);
        EXPECT_EQ(headers["x-oss-date"], "20260102T030405Z");
        EXPECT_EQ(headers["Authorization"],
                  "OSS4-HMAC-SHA256 Credential=key1/20260102/cn-beijing/oss/aliyun_v4_request,"
                  "Signature=63f097f9dca49693bff90584fae857f177091a9d0099f0cfe279234c4e963500");
    }
}

TEST(Signatures, S3) {
    S3Client client(user, nullptr);
    TextBody body("hello");
    StoreRequest request{
        .method = "PUT", .bucket = "bucket", .object = "7/etc/a b", .query = second_part, .body = &body};
    ParamMap headers = client.signed_headers(request, client.address_of(request), now);
    EXPECT_EQ(headers["Authorization"], "AWS4-HMAC-SHA256 Credential=key1/20260102/us-east-1/s3/aws4_request, "
                                        "SignedHeaders=host;x-amz-content-sha256;x-amz-date, "
                                        "Signature=782f5e859edf5471a645a04d1d31868ae7633c9b160812a3c11e2afeb2533098");

    // Only the scheme differs from the client above. Over https the body isn't hashed, and the
    // header says so in place of the hash.
    S3Client enciphered(OssUserInfo("https://127.0.0.1:9000", "key1", "secret1"), nullptr);
    headers = enciphered.signed_headers(request, enciphered.address_of(request), now);
    EXPECT_EQ(headers["x-amz-content-sha256"], "UNSIGNED-PAYLOAD");
}

// A bucket stands in the host's name, unless the store has none; a region is part of what S3 signs.
TEST(Signatures, Addresses) {
    // Both slashes have to survive, since a//b and a/b are different objects; plus, umlaut and
    // percent sign are escaped byte by byte, so ü becomes %C3%BC.
    const StoreRequest request{.bucket = "bucket", .object = "a//b+ü%"};
    OssClient::Address named = OssClient(OssUserInfo("https://oss.example.com", "", ""), nullptr).address_of(request);
    EXPECT_EQ(named.host + named.path, "bucket.oss.example.com/a//b%2B%C3%BC%25");
    OssClient::Address numbered = OssClient(OssUserInfo("http://10.0.0.1", "", ""), nullptr).address_of(request);
    EXPECT_EQ(numbered.host + numbered.path, "10.0.0.1/bucket/a//b%2B%C3%BC%25");

    // The region is found behind "s3." or "s3-", past "dualstack" and without the port. A host
    // that tells none counts as us-east-1.
    const std::pair<const char*, const char*> regions[] = {{"s3.eu-west-1.example.com", "eu-west-1"},
                                                           {"s3-us-gov-west-1.example.com:443", "us-gov-west-1"},
                                                           {"s3.dualstack.ap-south-1.example.com", "ap-south-1"},
                                                           {"s3.example.com", "us-east-1"},
                                                           {"127.0.0.1:9000", "us-east-1"}};
    for (auto [host, region] : regions) EXPECT_EQ(region_of(host), region) << host;
}
