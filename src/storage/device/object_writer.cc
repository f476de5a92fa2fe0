/*
 * Collects the job's data in one buffer while a thread sends the other as a numbered part. The
 * order is begin(), then write() as often as needed, then complete(), which sends the remainder
 * and has the store finish the object. Waiting for the running part hands sending_ and
 * part_status_ back to the job's thread, so the buffers are swapped only after that. A part's
 * failure therefore shows in a later write() or in complete().
 */
#include "storage/device/object_writer.h"

#include <algorithm>

bool ObjectWriter::fail(const HttpStatus& status) {
    // Later failures leave the reason of the first in place.
    if (!has_failed_) error_ = status.getErrorMsg();
    has_failed_ = true;
    return false;
}

bool ObjectWriter::begin() {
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

bool ObjectWriter::send_part(int number) {
    auto failed = [&](int tries) {
        place_.say("cloud_write", ",pos = %d) multiPartUploadFromBuffer failed ,retry %d times, error = %s.", number,
                   tries, part_status_.getErrorMsg().c_str());
    };
    if (!persist(
            link_, MOST_TRIES, part_status_, [&] { return link_.send_part(number, sending_, part_status_); }, failed)) {
        // This may run in the sending thread, so has_failed_ and error_ are left to the job's
        // thread, which takes the result.
        return false;
    }
    place_.say("cloud_write", ",pos = %d) multiPartUploadFromBuffer succ ,len = %zu.", number, sending_.size());
    return true;
}

bool ObjectWriter::wait_for_part() {
    // get() empties the future: a failed part is reported here once, and afterwards only
    // has_failed_ tells of it.
    return !sent_.valid() || sent_.get() || fail(part_status_);
}

bool ObjectWriter::write(const char* data, size_t length) {
    if (has_failed_) return false;
    filling_.append(data, length);
    // With a limit of 100 and 90 bytes held, 20 more make a part of 110; exactly 100 would stay
    // here.
    if (filling_.size() <= part_size_) return true;
    if (!wait_for_part()) return false;
    std::swap(filling_, sending_);
    filling_.clear();
    size_ += static_cast<int64_t>(sending_.size());
    // Part 1000 is already in sending_ with the old size; the doubled limit applies from part
    // 1001.
    if (++number_ % PARTS_OF_A_SIZE == 0) part_size_ = std::min(part_size_ * 2, LARGEST_PART);
    sent_ = std::async(std::launch::async, [this, number = number_] { return send_part(number); });
    return true;
}

// --- The end --------------------------------------------------------------------------------------------------------

// The store may have completed the object although its answer got lost. A further try then finds no upload.
bool ObjectWriter::is_there(const HttpStatus& status) {
    if ((status.getErrorCode() + status.getErrorMsg()).find("NoSuchUpload") == std::string::npos) return false;
    int64_t size = -1;
    HttpStatus answer;
    // By now size_ includes the last part, so a shorter object doesn't pass.
    return link_.find_size(size, answer) && size == size_;
}

bool ObjectWriter::complete() {
    if (!wait_for_part() || has_failed_) return false;
    if (!filling_.empty()) {
        std::swap(filling_, sending_);
        size_ += static_cast<int64_t>(sending_.size());
        if (!send_part(++number_)) {
            place_.say("cloud_close", ") multiPartUploadFromBuffer faild, error = %s.",
                       part_status_.getErrorMsg().c_str());
            return fail(part_status_);
        }
        place_.say("cloud_close", ") multiPartUploadFromBuffer succ ,the len = %zu.", sending_.size());
    }
    HttpStatus status;
    if (!persist(link_, link_.tries, status, [&] { return link_.complete_upload(status); }) && !is_there(status)) {
        place_.say("cloud_close", ") completeMultiPartUpload faild , error = %s.", status.getErrorMsg().c_str());
        return fail(status);
    }
    has_begun_ = false;
    place_.say("cloud_close", ") completeMultiPartUpload succ.");
    return true;
}

ObjectWriter::~ObjectWriter() {
    // The thread uses this object's members and must end before they go.
    wait_for_part();
    if (!has_begun_) return;
    link_.go_on_for(5);
    HttpStatus ignored;
    link_.abort_upload(ignored);
}
