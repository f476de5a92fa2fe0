// An object store on the loopback, for tests and measures: it keeps everything in memory, checks who asks, and fails on
// demand. tests/tools/object_store is the same as a program.
//
//    ObjectStore store(ObjectStore::Kind::s3);
//    store.create_bucket("bucket");
//    OssUserInfo user(store.endpoint(), store.key_id, store.key_secret);
//    ...
//    store.trouble(ObjectStore::Trouble::error, "partNumber=2");      // the next request for a second part
//    EXPECT_EQ(store.content("bucket", "7/etc/hosts"), ...);
//
// It works out each signature again from what has arrived, and knows nothing of the clients' code.
#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <string>
#include <vector>

class ObjectStore {
public:
    enum class Kind { oss, s3 };
    explicit ObjectStore(Kind kind);
    ~ObjectStore(); // ends all connections
    ObjectStore(const ObjectStore&) = delete;
    ObjectStore& operator=(const ObjectStore&) = delete;

    // "HOST:PORT". An OSS store whose name tells its region, such as REGION_HOST, takes the signature of version 4 alone, and
    // the bucket as the first word of the host's name; any other one takes the older signature alone.
    std::string endpoint(const std::string& host = "127.0.0.1") const;
    static constexpr const char* REGION_HOST = "oss-cn-beijing.localhost";
    const std::string key_id = "key1", key_secret = "secret1";

    // --- Limits, as the real stores have them. Set them before the first request.
    size_t smallest_part; // but for the last one
    size_t most_parts = 10000;
    size_t longest_page = 1000; // of keys and of parts
    std::chrono::milliseconds slowness{20'000};
    std::string region = "us-east-1"; // which an S3 store wants to see in the signature
    bool is_measured = false;         // asks for no signatures and keeps only the sizes of large bodies

    // --- What it holds
    void create_bucket(const std::string& bucket);
    void put(const std::string& bucket, const std::string& key, const std::string& content,
             const std::map<std::string, std::string>& headers = {});
    void remove_bucket(const std::string& bucket); // with all that is in it
    std::vector<std::string> keys(const std::string& bucket);
    std::string content(const std::string& bucket, const std::string& key); // empty: also when it isn't there
    std::map<std::string, std::string> headers(const std::string& bucket, const std::string& key); // of its own
    size_t unfinished_uploads();
    // All requests so far, as "PUT /bucket/key?partNumber=1&uploadId=1" without any encoding.
    std::vector<std::string> requests();
    size_t count_requests(const std::string& part_of_them);

    // --- Faults
    enum class Trouble {
        error,        // 500 and an error document
        denied,       // 403: not a passing one
        cut,          // the connection ends in the middle of the reply
        silence,      // no reply, until the client has gone
        whole_object, // 200 with everything where a range was asked for
        short_range,  // fewer bytes than asked for, and a reply that fits them
        other_range,  // what lies elsewhere: the range begins with another digit
        late_error,   // 200, and then an error document
        lost_part,    // a list of parts without its first one
        replaced,     // a good reply, and then the object has another content of the same length
        hurried,      // 400: the request came too slowly, which is a passing one
        slow,         // a good reply, after `slowness`
        cut_request,  // the connection ends while the request's body is on its way
        blanks,       // a document behind blanks, which kept the connection alive while the store was busy
        damaged,      // a bit of the request's body changes on its way: a store that gets a digest refuses it
        lost,         // all is done, and then the connection ends without a reply: clients may ask again by themselves
    };
    // The next `times` requests that hold `part` go wrong; -1: all of them. The troubles are looked through in order.
    void trouble(Trouble trouble, const std::string& part, int times = 1);
    void no_more_trouble();

private:
    struct Inside;
    std::unique_ptr<Inside> inside_;
};
