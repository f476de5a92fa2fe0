// One request to an object store and its reply, over HTTP. What both clients have in common ends here: each derives a
// StoreClient that knows how its store is addressed and what it wants to see signed (oss/oss_client.h, s3/s3_client.h).
//
// Connections stay open from one request to the next, whichever client makes it. No request waits for ever: a store must
// be reached within 10 s, and must not be silent for too long.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <ctime>
#include <functional>
#include <string>
#include <string_view>

#include "objstore/types.h"

// --- The process ----------------------------------------------------------------------------------------------------

// Whoever makes requests starts the HTTP layer first and stops it after his last one. The owners are counted: it goes
// with the last of them. False: it can't be started, and there is nothing to stop.
bool start_http();
void stop_http();

// Set before any request is made, if at all.
inline int longest_silence = 15;       // seconds after which a request has failed; see StoreClient::send
inline int pause_between_tries = 3000; // milliseconds; see wait_for_try and wait_for_store

// --- Requests -------------------------------------------------------------------------------------------------------

// What a request sends. A request that has to be sent again reads it again from the start.
class RequestBody {
public:
    virtual ~RequestBody() = default;
    virtual uint64_t size() const = 0;
    virtual void rewind() = 0;
    virtual size_t read(char* to, size_t room) = 0;       // 0 before `size` bytes have come: the request fails
    virtual std::string_view whole() const { return {}; } // all of it, where it lies in one piece
};

class TextBody : public RequestBody {
public:
    explicit TextBody(std::string_view text) : text_(text) {} // which must outlive the request
    uint64_t size() const override { return text_.size(); }
    void rewind() override { position_ = 0; }
    size_t read(char* to, size_t room) override;
    std::string_view whole() const override { return text_; }

private:
    std::string_view text_;
    size_t position_ = 0;
};

// The bytes of an open file from `first` up to `end`, which must not lie behind the file's end.
class FileBody : public RequestBody {
public:
    FileBody(int fd, int64_t first, int64_t end) : fd_(fd), first_(first), end_(end), position_(first) {}
    uint64_t size() const override { return static_cast<uint64_t>(end_ - first_); }
    void rewind() override { position_ = first_; }
    size_t read(char* to, size_t room) override;

private:
    int fd_;
    int64_t first_, end_, position_;
};

struct StoreReply;

struct StoreRequest {
    const char* method = "GET";
    std::string bucket = {}; // empty: the store itself
    std::string object = {}; // empty: the bucket itself
    ParamMap query = {};     // as they are, not encoded; without '=' where the value is empty
    ParamMap headers = {};
    RequestBody* body = nullptr;
    // Takes the content of a good reply piece by piece; code and headers of the reply are there by then. False ends the
    // request. Without it the reply is an XML document, or nothing, and goes into StoreReply::body.
    std::function<bool(const StoreReply& reply, const char* data, size_t length)> receive = nullptr;
    bool takes_long = false; // the store may think for some minutes before it answers
};

// Codes of requests that have no usable reply.
enum StoreFailure : int {
    NOT_STARTED = -999,   // the HTTP layer isn't there
    NO_CONNECTION = -998, // the store wasn't reached
    BROKEN_OFF = -997,    // the connection ended too early, or was silent for too long
    STOPPED = -996,       // by the caller: StopCheck, `receive`, or a body that ended early
    WRONG_RANGE = -995,   // other bytes than those asked for
    UNREADABLE = -994,    // not the document that belongs to the request
    UNTRUSTED = -993,     // whoever answers can't prove to be the store
};

struct StoreReply {
    int code = 0; // of HTTP, or a StoreFailure
    MetaInfoMap headers;
    std::string body;
    std::string error_code, error_message, request_id; // empty where the reply names none

    bool is_good() const { return code == 200 || code == 204 || code == 206; }
    // Worth another try: the store wasn't reached, or had a trouble of its own.
    bool is_passing_trouble() const;
    std::string header(const char* name) const; // empty: there is none
    void fail(StoreFailure failure, std::string name, std::string message);
};

// Whether a store's name for its trouble, or a text that holds it, says that the same request may succeed later although
// the code of HTTP puts the blame on the request.
bool names_passing_trouble(std::string_view text);
// The same for what arrived there otherwise than it was sent.
bool names_damage(std::string_view text);

// A request that has failed from a passing trouble may be tried again, MOST_TRIES times in all. The second try follows at
// once, the third and the fourth after a pause that grows. Returns whether the try `number` may begin: false when there
// have been enough, or the caller is to stop.
inline constexpr int MOST_TRIES = 4;
bool wait_for_try(int number, const StopCheck& should_stop);

// A job that has run for hours doesn't end because its store is away for some minutes, or has too much to do. After those
// tries this waits half a minute and returns whether the request may be tried again: false when ten minutes have gone by
// since its first failure, or the caller is to stop.
bool wait_for_store(std::chrono::steady_clock::time_point first_failure, const StopCheck& should_stop);

class StoreClient {
public:
    StoreClient(const OssUserInfo& user, StopCheck should_stop);
    virtual ~StoreClient() = default;

    // Sends a request once and waits for its reply; where that tells how to sign, the request is sent a second time. Any
    // thread may call it at any time. After a silence that was too long the next requests of this client wait twice as
    // long, up to two minutes: a busy store may need that.
    StoreReply send(const StoreRequest& request) const;

    // Reads the bytes `range` of the object that the request names into `content`, which is replaced on success. Any other
    // answer than exactly these bytes is a failure. With `object_size`, which the reply then sets, the range may end
    // behind the object's end.
    StoreReply read_range(StoreRequest request, const BlockInfo& range, std::string& content,
                          int64_t* object_size = nullptr) const;

    // Where a request goes.
    struct Address {
        std::string host; // with its port
        std::string path; // encoded
    };
    virtual Address address_of(const StoreRequest& request) const = 0;
    // All headers of a request that is sent at the time `now`, with those that prove who asks.
    virtual ParamMap signed_headers(const StoreRequest& request, const Address& address, time_t now) const = 0;

protected:
    const OssUserInfo& user() const { return user_; }
    const std::string& host() const { return host_; } // of the endpoint, with its port
    bool is_enciphered() const { return scheme_ == "https://"; }
    const StopCheck& should_stop() const { return should_stop_; }
    // Whether the reply tells how such requests have to be signed, which signed_headers() heeds from then on.
    virtual bool learns_from(const StoreRequest&, const StoreReply&) const { return false; }

private:
    StoreReply send_once(const StoreRequest& request) const;

    const OssUserInfo user_;
    std::string scheme_, host_;
    const StopCheck should_stop_;
    mutable std::atomic<int> patience_ = 1; // how many times the usual silence
};

// Percent-encodes all but letters, digits, "-_.~" and the characters in `kept`.
std::string url_encode(std::string_view text, std::string_view kept = "");
std::string url_decode(std::string_view text); // '+' is a blank
std::string url_query(const ParamMap& query);  // encoded, as it stands in an address behind the '?'
