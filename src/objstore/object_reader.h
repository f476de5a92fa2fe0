// Reads one object of a bucket, or all objects below a folder as if they were one. Helpers fetch some MiB ahead of the job,
// so that its many small reads cost no request each, and a far store no waiting for each object.
#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "objstore/store_link.h"

class ObjectReader {
public:
    static constexpr int64_t RANGE_SIZE = 8 << 20;        // most bytes of a request
    static constexpr size_t MOST_RANGES = 32;             // planned or waiting to be taken,
    static constexpr int64_t MOST_BYTES = 2 * RANGE_SIZE; // with no more than these bytes together
    static constexpr size_t HELPERS = 8;                  // small objects of a far store cost little but its answers

    // The link and the place must outlive the reader.
    ObjectReader(StoreLink& link, const ObjectPlace& place) : link_(link), place_(place) {}
    ~ObjectReader(); // ends requests that still run

    // Opens the object of the place's name, whose start is then there, or, as a folder, all whose names begin with it. False:
    // the object, or the list of the folder's objects, can't be read. An empty folder can. Any thread may open it.
    bool open(bool as_folder);
    // Takes `length` bytes, or what is left of the current object; 0: there is nothing more, -1: it can't be read.
    int read(char* to, uint32_t length);
    bool is_at_end() const { return current_ && current_->ends_object && position_ == current_->data.size(); }
    // Goes on behind the current object, after a failure behind the one that failed. False: that was no matter of this object
    // alone.
    bool skip();
    const std::string& current_name() const;                // of the object that was read last, or the place's
    const std::string& error() const { return error_; }     // of the last failure
    bool is_only_object() const { return is_only_object_; } // the failure was that of one object

private:
    struct Range {
        size_t index; // of its object
        BlockInfo bytes;
        bool ends_object;
        enum { planned, running, good, bad } state;
        std::string data;
        HttpStatus status;
        int64_t length() const { return bytes.file_last - bytes.file_pos + 1; }
    };
    bool open_object();
    bool open_folder();
    void plan();
    void help();
    void fetch(std::unique_lock<std::mutex>& lock, Range& range);
    bool take_next_range(); // false: there is none, or it can't be read, and error_ says why
    bool fail(const HttpStatus& status);

    StoreLink& link_;
    const ObjectPlace& place_;
    ObjectList objects_;             // without empty ones; fixed once they are opened
    size_t next_ = 0;                // the object to plan from
    int64_t offset_ = 0;             // and from where in it
    std::vector<std::string> spare_; // memory of ranges that have been read
    std::unique_ptr<Range> current_;
    size_t position_ = 0; // in its data
    std::string error_;
    bool is_only_object_ = false;

    std::mutex mutex_; // guards the rest, and the states of ranges
    std::condition_variable changed_;
    std::deque<std::unique_ptr<Range>> ranges_; // in their order
    int64_t bytes_ = 0;                         // of them all
    bool ends_ = false;
    std::vector<std::thread> helpers_;
};
