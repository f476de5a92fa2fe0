// Reads one object of a bucket, or all objects below a folder as if they were one. Some MiB are on their way while the job
// takes what has come, so that its many small reads cost no request each.
#pragma once

#include <deque>
#include <future>
#include <memory>
#include <string>

#include "storage/device/store_link.h"

class ObjectReader {
public:
    static constexpr int64_t RANGE_SIZE = 8 << 20; // most bytes of a request
    static constexpr size_t MOST_REQUESTS = 4;     // at a time

    // The link and the place must outlive the reader.
    ObjectReader(StoreLink& link, const ObjectPlace& place) : link_(link), place_(place) {}
    ~ObjectReader(); // waits for the requests that still run

    // False: the object, or the list of a folder's objects, can't be read. An empty folder can.
    bool open();
    // Takes `length` bytes, or what is left of the current object; 0: there is nothing more, -1: it can't be read.
    int read(char* to, uint32_t length);
    const std::string& name() const { return name_; }   // of the current object
    const std::string& error() const { return error_; } // of the last failure

private:
    struct Range {
        size_t index; // of its object
        BlockInfo bytes;
        bool ends_object;
        std::string data;
        HttpStatus status;
        std::future<bool> arrived;
    };
    bool open_object();
    bool open_folder();
    void request_ranges();
    bool fetch(Range& range);
    bool take_next_range(); // false: there is none, or it can't be read, and error_ says why
    bool fail(const HttpStatus& status);

    StoreLink& link_;
    const ObjectPlace& place_;
    ObjectList objects_; // without empty ones
    size_t next_ = 0;    // the object to request from
    int64_t offset_ = 0; // and from where in it
    int64_t bytes_on_their_way_ = 0;
    std::deque<std::unique_ptr<Range>> ranges_; // in their order
    std::unique_ptr<Range> current_;
    size_t position_ = 0; // in its data
    std::string name_, error_;
};
