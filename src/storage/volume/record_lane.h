// The short way of a copy within one daemon. Its two halves are jobs with a connection between them, as between two storage
// daemons, and all that they say to each other goes over it. Only the records take this way, through memory: the half that
// reads puts them in, and the half that writes takes them out on its own thread.
//
// The reading half makes the lane and keeps it until all is taken. Neither waits for a half that has gone.
#pragma once

#include <array>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <vector>

#include "lib/core/types.h"
#include "storage/volume/record.h"

struct SD_JCR;

class RecordLane {
public:
    // For the reading half, before it says that its data comes. Null: the peer isn't a job of this daemon.
    static std::shared_ptr<RecordLane> offer(SD_JCR* reader);
    // For the writing half, when it has heard that. Null: the records come over the connection.
    static std::shared_ptr<RecordLane> take(const SD_JCR* writer);

    // The reading half: copies the record's data. False: nobody takes it any more, or the job was cancelled.
    bool put(const SD_JCR* reader, int32_t FileIndex, int32_t Stream, const char* data, uint32_t length);
    // Behind the last record: waits until all are taken. False: they weren't.
    bool finish(const SD_JCR* reader);

    // The writing half: the next record, whose data lies in the lane until the next call, with a NUL behind it. False: there
    // is none any more, or the job was cancelled.
    bool get(const SD_JCR* writer, DEV_RECORD& record);

    void close(); // by the half that ends

private:
    struct Head {
        int32_t FileIndex, Stream;
        uint32_t length;
    };
    static constexpr size_t BATCH_SIZE = 256 << 10; // a larger record makes its batch larger
    static constexpr size_t BATCHES = 8;
    using Batch = std::vector<char>;

    template<class Condition>
    bool wait(const SD_JCR* jcr, Condition condition);
    bool pass_on(const SD_JCR* reader);
    Batch& batch(size_t number) { return batches_[number % BATCHES]; }

    size_t read_to_ = 0; // in the batch that is taken from
    bool has_batch_ = false;

    std::mutex mutex_; // guards the rest; a batch belongs to the half that works on it
    std::condition_variable changed_;
    std::array<Batch, BATCHES> batches_;
    size_t filled_ = 0, emptied_ = 0; // how many there were
    bool is_closed_ = false;
};
