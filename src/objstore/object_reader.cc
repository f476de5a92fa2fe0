// Reads objects ahead of the job on helper threads.
#include "objstore/object_reader.h"

#include <algorithm>
#include <cstdlib>
#include <system_error>

// Turns one object, or the non-empty objects of a listing, into a sequence of byte ranges that are
// fetched ahead and handed out in order. plan() cuts the objects into ranges at the back of
// ranges_, helpers or the job's own thread load them in fetch(), and read() gets them from the
// front through take_next_range(). mutex_ guards the queue and the states of its ranges; changed_
// wakes both sides. objects_ is filled while opening and stays as it is afterwards, so names are
// read without the lock. After an error read() returns -1 until skip() drops the object concerned.
static int64_t size_of(const ObjectInfo& object) {
    return strtoll(object.getSize().c_str(), nullptr, 10);
}

// Keeps the reason for read() and, for a later skip(), whether only this object is concerned.
// Returns false so that callers can pass it on.
bool ObjectReader::fail(const HttpStatus& status) {
    error_ = reason_of(status);
    is_only_object_ = concerns_object(status);
    return false;
}

// --- Opening --------------------------------------------------------------------------------------------------------

bool ObjectReader::open(bool as_folder) {
    return as_folder ? open_folder() : open_object();
}

// One request both finds a small object and reads it.
bool ObjectReader::open_object() {
    auto start = std::make_unique<Range>();
    int64_t size = 0;
    HttpStatus status;
    bool is_read = link_.read_start(RANGE_SIZE, start->data, size, status);
    // If the first read fails, the size alone is enough to open: current_ stays empty and plan()
    // begins at offset 0.
    if (!is_read && !persist(link_, link_.tries, status, [&] { return link_.find_size(size, status); })) {
        place_.say("cloud_open", ") getObjectMetaInfo failed ,erro = %s.", status.getErrorMsg().c_str());
        return fail(status);
    }
    place_.say("cloud_open", ") getObjectMetaInfo succ , object len = %lld.", static_cast<long long>(size));
    if (size > 0) objects_.emplace_back(place_.name, std::to_string(size));
    if (is_read) {
        // The bytes already here count as planned. An object of 10 bytes, if RANGE_SIZE is larger,
        // ends here with offset_ 10 and next_ 1; of a longer one plan() goes on behind the first
        // piece.
        offset_ = static_cast<int64_t>(start->data.size());
        start->index = 0;
        start->ends_object = offset_ == size;
        if (start->ends_object) next_ = 1;
        current_ = std::move(start);
    }
    return true;
}

bool ObjectReader::open_folder() {
    HttpStatus status;
    ObjectList listed;
    auto list = [&] {
        // A repeated try must not add to what an earlier one has left in the list.
        listed.clear();
        return link_.list(listed, status);
    };
    if (!persist(link_, link_.tries, status, list)) {
        place_.say("cloud_open", ") getBucketObjects failed ,erro = %s.", status.getErrorMsg().c_str());
        return fail(status);
    }
    for (ObjectInfo& object : listed) {
        // An empty object would give a range that ends before it starts, 0 to -1. Sizes that
        // aren't numbers count as 0 and drop out too.
        if (size_of(object) > 0) objects_.push_back(std::move(object));
    }
    if (objects_.empty()) {
        place_.say("cloud_open", ") getBucketObjects succ , object size = 0.");
        return true;
    }
    place_.say_of("cloud_open", 0, objects_[0].getKey(), ") getBucketObjects succ , object size = %s,list size = %zu.",
                  objects_[0].getSize().c_str(), objects_.size());
    return true;
}

// --- Ranges ---------------------------------------------------------------------------------------------------------

// Only the job's thread plans, and it holds the mutex.
void ObjectReader::plan() {
    // The limits are tested before a range is added, so bytes_ may pass MOST_BYTES by less than
    // one range. An object of RANGE_SIZE + 10 bytes gives the ranges 0 to RANGE_SIZE - 1 and
    // RANGE_SIZE to RANGE_SIZE + 9; the second ends it, which sets offset_ back to 0 and moves
    // next_ on.
    while (next_ < objects_.size() && ranges_.size() < MOST_RANGES && bytes_ < MOST_BYTES) {
        const int64_t size = size_of(objects_[next_]), end = std::min(offset_ + RANGE_SIZE, size);
        auto range = std::make_unique<Range>();
        range->index = next_;
        range->bytes = {offset_, end - 1, 1};
        range->ends_object = end == size;
        range->state = Range::planned;
        if (!spare_.empty()) {
            range->data = std::move(spare_.back());
            spare_.pop_back();
        }
        bytes_ += end - offset_;
        offset_ = range->ends_object ? 0 : end;
        if (range->ends_object) next_++;
        ranges_.push_back(std::move(range));
    }
    // A lone range is no reason to start threads, as take_next_range() can fetch it itself.
    if (ranges_.size() < 2) return;
    try {
        while (helpers_.size() < std::min(HELPERS, ranges_.size())) helpers_.emplace_back([this] { help(); });
    } catch (const std::system_error&) {
        // no more threads to be had: the job does what is left to do
    }
    changed_.notify_all();
}

void ObjectReader::fetch(std::unique_lock<std::mutex>& lock, Range& range) {
    // Set before the lock is released, so that no other thread takes the same range. From here the
    // range must stay in the queue: whoever removes one first waits until it isn't running.
    range.state = Range::running;
    lock.unlock();
    const std::string& name = objects_[range.index].getKey();
    auto request = [&] { return link_.read_range(name, range.bytes, range.data, range.status); };
    auto failed = [&](int number) {
        place_.say_of("cloud_read", range.index, name, ") getObjectRangeToBuffer failed , retry %d times, error = %s.",
                      number, range.status.getErrorMsg().c_str());
    };
    const bool ok = persist(link_, link_.tries, range.status, request, failed);
    if (ok) {
        place_.say_of("cloud_read", range.index, name, ") getObjectRangeToBuffer succ ,range = [%lld,%lld].",
                      static_cast<long long>(range.bytes.file_pos), static_cast<long long>(range.bytes.file_last));
    }
    lock.lock();
    range.state = ok ? Range::good : Range::bad;
    // Helpers and the job wait on the same condition, so waking just one could wake a helper and
    // leave the job asleep.
    changed_.notify_all();
}

void ObjectReader::help() {
    std::unique_lock lock(mutex_);
    while (!ends_) {
        // The earliest planned range comes first, as the job needs it soonest.
        auto next = std::find_if(ranges_.begin(), ranges_.end(),
                                 [](const auto& range) { return range->state == Range::planned; });
        if (next == ranges_.end()) {
            changed_.wait(lock);
        } else {
            fetch(lock, **next);
        }
    }
}

// What no helper has begun, the job fetches itself.
bool ObjectReader::take_next_range() {
    std::unique_lock lock(mutex_);
    if (ranges_.empty()) plan(); // the first ones
    if (ranges_.empty()) return false;
    Range& first = *ranges_.front();
    if (first.state == Range::planned) fetch(lock, first);
    changed_.wait(lock, [&first] { return first.state != Range::running; });
    if (first.state == Range::bad) {
        // The bad range stays at the front, where skip() sees which object has failed.
        fail(first.status);
        error_ = objects_[first.index].getKey() + ": " + error_;
        return false;
    }

    std::unique_ptr<Range> range = std::move(ranges_.front());
    ranges_.pop_front();
    bytes_ -= range->length();
    if (current_) {
        // Clearing before the buffer is kept lets plan() hand it to a new range without old bytes.
        current_->data.clear();
        spare_.push_back(std::move(current_->data));
    }
    plan();
    lock.unlock();
    if (!current_ || range->index != current_->index) {
        const ObjectInfo& object = objects_[range->index];
        place_.say_of("cloud_read", range->index, object.getKey(), ",object_size = %s)", object.getSize().c_str());
    }
    current_ = std::move(range);
    position_ = 0;
    return true;
}

const std::string& ObjectReader::current_name() const {
    return current_ ? objects_[current_->index].getKey() : place_.name;
}

bool ObjectReader::skip() {
    const bool has_failed = !error_.empty();
    std::unique_lock lock(mutex_);
    // The failed range may belong to an object behind the one being read, so after an error the
    // front of the queue decides.
    const size_t index = has_failed && !ranges_.empty() ? ranges_.front()->index : current_ ? current_->index : 0;
    while (!ranges_.empty() && ranges_.front()->index == index) {
        Range& range = *ranges_.front();
        // fetch() still writes into a running range without the lock; removing it now would free
        // its memory under the helper.
        changed_.wait(lock, [&range] { return range.state != Range::running; });
        bytes_ -= range.length();
        ranges_.pop_front();
    }
    // The object was planned only in part. Without this step plan() would go on with its remaining
    // ranges.
    if (next_ == index && offset_ > 0) {
        next_++;
        offset_ = 0;
    }
    plan();
    error_.clear();
    current_.reset();
    position_ = 0;
    return !has_failed || is_only_object_;
}

ObjectReader::~ObjectReader() {
    link_.give_up();
    {
        std::lock_guard guard(mutex_);
        // Set under the mutex, so that a helper between its test of ends_ and its wait can't miss
        // the wake-up.
        ends_ = true;
    }
    changed_.notify_all();
    // The helpers use the members of this object and must have ended before those are destroyed.
    for (std::thread& helper : helpers_) helper.join();
}

// --- What the job reads ---------------------------------------------------------------------------------------------

int ObjectReader::read(char* to, uint32_t length) {
    size_t count = 0;
    while (count < length && error_.empty()) {
        if (!current_ || position_ == current_->data.size()) {
            // One call never mixes two objects. With 30 bytes left and room for 100 it returns 30,
            // and the next call begins the following object. So 0 for a non-zero length means that
            // nothing is left, not that one object has ended.
            const bool is_at_end = current_ && current_->ends_object;
            if ((is_at_end && count > 0) || !take_next_range()) break;
        }
        const size_t taken = current_->data.copy(to + count, length - count, position_);
        position_ += taken;
        count += taken;
    }
    // An error wins over bytes already copied in this call: the caller gets -1 and not their
    // count.
    if (!error_.empty()) return -1;
    if (count > 0) {
        place_.say_of("cloud_read", current_->index, objects_[current_->index].getKey(), ") buffer len = %zu.", count);
    } else if (length > 0) {
        place_.say("cloud_read", ",object_size = %lld) succ , the end of restore object.",
                   static_cast<long long>(current_ ? size_of(objects_[current_->index]) : 0));
    }
    return static_cast<int>(count);
}
