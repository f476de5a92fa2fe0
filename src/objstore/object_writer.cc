// Writes an object in parts on helper threads, and completes it only when it is whole.
#include "objstore/object_writer.h"

#include <algorithm>

// Turns a stream of writes into numbered parts and joins them in the store. write gathers bytes in
// filling_; when they exceed a part, begin opens the upload and the part goes to a thread of its
// own, queued in sent_. complete sends the rest from the calling thread, waits for the queue and
// asks the store to join the parts. The first failure stays in has_failed_ and error_, and from
// then on write and complete refuse. The calling thread alone changes the queue and the flags, so
// they need no lock.
bool ObjectWriter::fail(const HttpStatus& status) {
    if (!has_failed_) error_ = reason_of(status);
    has_failed_ = true;
    return false;
}

// Called before each part, but asks the store just once. On failure has_begun_ stays false, so the
// destructor has nothing to abort.
bool ObjectWriter::begin() {
    if (has_begun_) return true;
    HttpStatus status;
    has_begun_ = persist(link_, link_.tries, status, [&] { return link_.begin_upload(status); });
    if (!has_begun_) {
        place_.say("cloud_open", ") initMultiPartUpload failed,erro = %s.", status.getErrorMsg().c_str());
        return fail(status);
    }
    place_.say("cloud_open", ") initMultiPartUpload succ.");
    return true;
}

// --- Parts ----------------------------------------------------------------------------------------------------------

std::unique_ptr<ObjectWriter::Part> ObjectWriter::take_part() {
    auto part = std::make_unique<Part>();
    part->number = ++number_;
    part->data = std::move(filling_);
    size_ += static_cast<int64_t>(part->data.size());
    // The memory of a finished part becomes the next buffer. It may still hold that part's bytes,
    // so it has to be cleared.
    filling_ = std::move(spare_);
    filling_.clear();
    return part;
}

// Runs on a helper thread, or in complete on the caller's. It writes to nothing of the writer but
// its own part, whose data stays in place for further tries.
bool ObjectWriter::send(Part& part) {
    auto request = [&] { return link_.send_part(part.number, part.data, part.status); };
    auto failed = [&](int tries) {
        place_.say("cloud_write", ",pos = %d) multiPartUploadFromBuffer failed ,retry %d times, error = %s.",
                   part.number, tries, part.status.getErrorMsg().c_str());
    };
    if (!persist(link_, MOST_TRIES, part.status, request, failed)) return false;
    place_.say("cloud_write", ",pos = %d) multiPartUploadFromBuffer succ ,len = %zu.", part.number, part.data.size());
    return true;
}

bool ObjectWriter::wait_for_oldest() {
    std::unique_ptr<Part> part = std::move(sent_.front());
    sent_.pop_front();
    // get() blocks until the thread is done; before that, the part's status and data belong to the
    // thread.
    if (!part->sent.get()) return fail(part->status);
    spare_ = std::move(part->data);
    return true;
}

bool ObjectWriter::write(const char* data, size_t length) {
    if (has_failed_) return false;
    const size_t room = part_size_ + length;
    // filling_ holds at most part_size_ bytes here, so this room is enough until the part is sent.
    // With parts of 8 MiB it is reserved once more than 1 MiB has gathered.
    if (filling_.size() > part_size_ / 8 && filling_.capacity() < room) filling_.reserve(room); // not for small files
    filling_.append(data, length);
    if (filling_.size() <= part_size_) return true;
    // Parts of 8 MiB would allow 8 at once and are held to 4; 32 MiB gives 2; 128 MiB gives 0,
    // raised to 1.
    const size_t at_once = std::clamp<size_t>(BYTES_AT_ONCE / part_size_, 1, PARTS_AT_ONCE);
    while (sent_.size() >= at_once) {
        if (!wait_for_oldest()) return false;
    }
    if (!begin()) return false;
    sent_.push_back(take_part());
    // The pointer stays good while the queue changes, because the queue holds pointers to parts,
    // and a part leaves it only to be waited for.
    Part* part = sent_.back().get();
    part->sent = std::async([this, part] { return send(*part); });
    if (number_ % PARTS_OF_A_SIZE == 0) part_size_ = std::min(part_size_ * 2, LARGEST_PART);
    return true;
}

// --- The end --------------------------------------------------------------------------------------------------------

// The store may have completed the object although its answer got lost. A further try then finds no upload.
bool ObjectWriter::is_there(const HttpStatus& status) {
    if ((status.getErrorCode() + status.getErrorMsg()).find("NoSuchUpload") == std::string::npos) return false;
    int64_t size = -1;
    HttpStatus answer;
    // An object of another size is not the one that was sent, so size_ must count every part, the
    // last included.
    return persist(link_, link_.tries, answer, [&] { return link_.find_size(size, answer); }) && size == size_;
}

bool ObjectWriter::complete(bool may_be_empty) {
    // After begin has failed, has_failed_ is set and the check below ends the call. With
    // may_be_empty and no part so far, one part without bytes is sent.
    if (!has_failed_ && begin() && (!filling_.empty() || (may_be_empty && number_ == 0))) {
        std::unique_ptr<Part> last = take_part();
        if (!send(*last)) {
            place_.say("cloud_close", ") multiPartUploadFromBuffer faild, error = %s.",
                       last->status.getErrorMsg().c_str());
            return fail(last->status);
        }
        place_.say("cloud_close", ") multiPartUploadFromBuffer succ ,the len = %zu.", last->data.size());
    }
    while (!has_failed_ && !sent_.empty()) wait_for_oldest();
    if (has_failed_) return false;
    HttpStatus status;
    if (!persist(link_, link_.tries, status, [&] { return link_.complete_upload(status); }) && !is_there(status)) {
        place_.say("cloud_close", ") completeMultiPartUpload faild , error = %s.", status.getErrorMsg().c_str());
        return fail(status);
    }
    // The upload is finished, so the destructor must not abort it.
    has_begun_ = false;
    place_.say("cloud_close", ") completeMultiPartUpload succ.");
    return true;
}

// The threads use this writer, its parts and the link, so all of them must have ended before the
// members go, even after a failure.
ObjectWriter::~ObjectWriter() {
    link_.give_up();
    while (!sent_.empty()) wait_for_oldest();
    if (!has_begun_) return;
    link_.go_on_for(5);
    HttpStatus ignored;
    link_.abort_upload(ignored);
}
