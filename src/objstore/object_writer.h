// Writes one object of a bucket in parts: while some are on their way, the job fills the next. The object appears when it is
// complete; until then a failure, a cancel or the end of the daemon leaves nothing that a restore could take for it.
//
// Nothing is sent before there is a part, so that a small file costs the job no waiting at all when another thread completes
// its object.
//
// A store takes 10,000 parts at most and nobody knows how long a file will be, so parts grow: every 1,000 parts they are
// twice as large. Large ones go one at a time.
#pragma once

#include <deque>
#include <future>
#include <memory>
#include <string>

#include "objstore/store_link.h"

class ObjectWriter {
public:
    static constexpr int PARTS_OF_A_SIZE = 1000;
    static constexpr size_t LARGEST_PART = 1 << 30;
    static constexpr size_t PARTS_AT_ONCE = 4, BYTES_AT_ONCE = 64 << 20; // on their way

    // `part_size`: more than this makes a part. The link and the place must outlive the writer.
    ObjectWriter(StoreLink& link, const ObjectPlace& place, size_t part_size)
        : link_(link), place_(place), part_size_(part_size) {}
    ~ObjectWriter(); // abandons an object that isn't complete

    // After a failure of one of these the object can't be completed; `error` says why.
    bool write(const char* data, size_t length);
    bool complete(bool may_be_empty = false);       // or an object without data is a failure
    bool is_small() const { return number_ == 0; }  // no part was sent yet
    size_t size() const { return filling_.size(); } // of what hasn't been sent
    const std::string& error() const { return error_; }

private:
    struct Part {
        int number;
        std::string data;
        HttpStatus status;
        std::future<bool> sent;
    };
    bool begin();                      // the upload, if it hasn't begun
    std::unique_ptr<Part> take_part(); // what has been filled
    bool send(Part& part);
    bool wait_for_oldest();
    bool is_there(const HttpStatus& status);
    bool fail(const HttpStatus& status);

    StoreLink& link_;
    const ObjectPlace& place_;
    size_t part_size_;
    std::string filling_;
    std::string spare_;                      // memory of a part that has been sent
    std::deque<std::unique_ptr<Part>> sent_; // on their way, each in the hands of its thread
    int number_ = 0;                         // of the last part
    int64_t size_ = 0;                       // of all parts
    bool has_begun_ = false;                 // and isn't complete: the store has parts to forget
    bool has_failed_ = false;
    std::string error_;
};
