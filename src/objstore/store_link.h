// What is asked of a store for one open object, and how it is asked again after a failure. HelperLink does it with the
// client of that store.
#pragma once

#include <atomic>
#include <cstdlib>
#include <ctime>
#include <functional>
#include <memory>
#include <string>
#include <thread>

#include "objstore/http.h"
#include "objstore/oss/oss_helper.h"
#include "objstore/types.h"

// Where lines about requests go.
struct RequestLog {
    bool (*is_wanted)(); // now
    void (*write)(const std::string& line);
};

// Where an object lies, and the lines that a log gets of it.
struct ObjectPlace {
    const char* device_class; // whose lines they are
    std::string bucket;
    int JobId;
    std::string name;
    const RequestLog* log = nullptr; // null: none

    // Writes "CLASS::OPERATION(bucket_name = B,jobid = J,object_name = N" and then the text, which closes the bracket.
    // Nothing is formatted unless such lines are wanted.
    void say(const char* operation, const char* format, ...) const __attribute__((format(printf, 3, 4)));
    // The same for an object of a list: its name, and its place in the list before that.
    void say_of(const char* operation, size_t index, const std::string& name, const char* format, ...) const
        __attribute__((format(printf, 5, 6)));
};

// Who asks: a job, on whose thread this is made. Its links to one account share it.
struct AskingJob {
    StopCheck should_stop; // any thread may ask
    // Hears on the job's thread that its request waits for a store that is away, and what the trouble is.
    std::function<void(const std::string& why)> waits;
    const std::thread::id thread = std::this_thread::get_id();
    std::atomic<bool> has_waited = false; // to the end, and in vain: it doesn't do so twice
    std::atomic<bool> is_away = false;    // after that no try helped: each request gets one until one succeeds
};

// Every call sends its request and returns whether it succeeded; `status` says what the store told. Calls for ranges may
// overlap.
class StoreLink {
public:
    StoreLink(std::shared_ptr<AskingJob> job, int tries) : job(std::move(job)), tries(tries) {}
    virtual ~StoreLink() = default;
    virtual bool begin_upload(HttpStatus& status) = 0;
    virtual bool send_part(int number, const std::string& data, HttpStatus& status) = 0;
    virtual bool complete_upload(HttpStatus& status) = 0;
    virtual bool abort_upload(HttpStatus& status) = 0;
    virtual bool make_empty(HttpStatus& status) = 0; // an object without content
    virtual bool find_size(int64_t& size, HttpStatus& status) = 0;
    // At most `length` bytes, and the size of the object; fails when it is empty.
    virtual bool read_start(int64_t length, std::string& data, int64_t& size, HttpStatus& status) = 0;
    virtual bool read_range(const std::string& name, BlockInfo range, std::string& data, HttpStatus& status) = 0;
    virtual bool list(ObjectList& objects, HttpStatus& status) = 0; // those whose names begin with the object's
    virtual bool find_any(bool& found, HttpStatus& status) = 0;     // whether there is one of them

    // Requests end when this turns true: the job is cancelled, or nobody wants their results any more. What has to be said
    // to the store even then gets some seconds.
    bool is_stopped() const { return time(nullptr) >= goes_on_until_ && (is_given_up_ || job->should_stop()); }
    void give_up() { is_given_up_ = true; }
    void go_on_for(int seconds) { goes_on_until_ = time(nullptr) + seconds; }

    const std::shared_ptr<AskingJob> job;
    const int tries; // in short order, but for a part, which has MOST_TRIES; 1: the client itself tries again

private:
    std::atomic<bool> is_given_up_ = false;
    std::atomic<time_t> goes_on_until_ = 0;
};

// What a failed request's status says; and whether other objects can be read all the same: the store won't give this one, or it
// isn't what its size promised.
std::string reason_of(const HttpStatus& status);
bool concerns_object(const HttpStatus& status);
bool is_missing(const HttpStatus& status);    // there is no such object
bool is_store_away(const HttpStatus& status); // it isn't reached, or has too much to do

// Sends a request up to `tries` times, unless the store refuses it for good, and again for some minutes while the store is
// away. A job waits so long in vain only once: the trouble may be that of one object. `request` gets an empty status; `failed` hears of every failure, with the
// number of the try. Returns whether a try succeeded.
bool persist(const StoreLink& link, int tries, HttpStatus& status, const std::function<bool()>& request,
             const std::function<void(int number)>& failed = nullptr);

template<class Helper>
class HelperLink : public StoreLink {
public:
    // `place` must outlive the link.
    HelperLink(const OssUserInfo& user, const ObjectPlace& place, std::shared_ptr<AskingJob> job)
        : StoreLink(std::move(job), std::is_same_v<Helper, OssHelper> ? MOST_TRIES : 1),
          helper_(user, [this] { return is_stopped(); }), place_(place) {}

    bool begin_upload(HttpStatus& status) override {
        return helper_.initMultiPartUpload(place_.bucket, place_.name, status);
    }
    bool send_part(int number, const std::string& data, HttpStatus& status) override {
        return helper_.multiPartUploadFromBuffer(place_.bucket, place_.name, number, data, status);
    }
    bool complete_upload(HttpStatus& status) override {
        return helper_.completeMultiPartUpload(place_.bucket, place_.name, status);
    }
    bool abort_upload(HttpStatus& status) override {
        if constexpr (std::is_same_v<Helper, OssHelper>) {
            return helper_.abortMultiPartUpload(place_.bucket, place_.name, status);
        } else {
            return helper_.dropMultiPartUpload(place_.bucket, place_.name, status);
        }
    }
    bool make_empty(HttpStatus& status) override {
        return helper_.createObjectFromFile(place_.bucket, place_.name, "/dev/null", status);
    }
    bool find_size(int64_t& size, HttpStatus& status) override {
        MetaInfoMap headers;
        if (!helper_.getObjectMetaInfo(place_.bucket, place_.name, headers, status)) return false;
        auto length = headers.find("Content-Length");
        size = length == headers.end() ? 0 : strtoll(length->second.c_str(), nullptr, 10);
        return length != headers.end() || headers.empty(); // one client leaves the header of an empty object out
    }
    bool read_start(int64_t length, std::string& data, int64_t& size, HttpStatus& status) override {
        return helper_.getObjectStartToBuffer(place_.bucket, place_.name, length, data, size, status);
    }
    bool read_range(const std::string& name, BlockInfo range, std::string& data, HttpStatus& status) override {
        return helper_.getObjectRangeToBuffer(place_.bucket, name, range, data, status);
    }
    bool list(ObjectList& objects, HttpStatus& status) override {
        return helper_.getBucketObjects(place_.bucket, place_.name, objects, status);
    }
    bool find_any(bool& found, HttpStatus& status) override {
        return helper_.findBucketObject(place_.bucket, place_.name, found, status);
    }

protected:
    Helper helper_;
    const ObjectPlace& place_;
};
