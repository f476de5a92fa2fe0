// Writes one object of a bucket in parts: while one part is on its way, the job fills the next. The object appears when it
// is complete; until then a failure, a cancel or the end of the daemon leaves nothing that a restore could take for it.
//
// A store takes 10,000 parts at most and nobody knows how long a file will be, so parts grow: every 1,000 parts they are
// twice as large.
#pragma once

#include <future>
#include <string>

#include "storage/device/store_link.h"

class ObjectWriter {
public:
    static constexpr int PARTS_OF_A_SIZE = 1000;
    static constexpr size_t LARGEST_PART = 1 << 30;

    // `part_size`: more than this makes a part. The link and the place must outlive the writer.
    ObjectWriter(StoreLink& link, const ObjectPlace& place, size_t part_size)
        : link_(link), place_(place), part_size_(part_size) {}
    ~ObjectWriter(); // abandons an object that isn't complete

    // After a failure of any of these the object can't be completed; `error` says why.
    bool begin();
    bool write(const char* data, size_t length);
    bool complete();
    const std::string& error() const { return error_; }

private:
    bool send_part(int number);
    bool wait_for_part();
    bool is_there(const HttpStatus& status);
    bool fail(const HttpStatus& status);

    StoreLink& link_;
    const ObjectPlace& place_;
    size_t part_size_;
    std::string filling_, sending_;
    std::future<bool> sent_; // of the part in sending_
    HttpStatus part_status_; // belongs to the thread that sends, until sent_ is there
    int number_ = 0;         // of the last part
    int64_t size_ = 0;       // of all parts
    bool has_begun_ = false; // and isn't complete: the store has parts to forget
    bool has_failed_ = false;
    std::string error_;
};
