// Finding the other half of a copy, and the batches of records between the two.
#include "storage/volume/record_lane.h"

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <map>
#include <string>

#include "lib/net/socket.h"
#include "storage/storage.h"

// --- The other half -------------------------------------------------------------------------------------------------

namespace {

using Session = std::pair<uint32_t, uint32_t>; // time and id: no other job ever has the same

std::mutex offers_mutex;                             // guards the map
// The map doesn't keep a lane alive: an entry whose lane is gone stays behind expired until the
// next offer clears it away.
std::map<Session, std::weak_ptr<RecordLane>> offers; // by the session of the half that writes

using GetName = int(int fd, sockaddr* address, socklen_t* length);

std::string name_of(const BSOCK* socket, GetName* get_name) {
    sockaddr_storage address{};
    socklen_t length = sizeof(address);
    if (get_name(socket->m_fd, reinterpret_cast<sockaddr*>(&address), &length) != 0) return "";
    if (address.ss_family != AF_INET && address.ss_family != AF_INET6) return ""; // others may have no names
    return {reinterpret_cast<const char*>(&address), length};
}

// Both ends of a connection that doesn't leave this process.
bool are_joined(const BSOCK* one, const BSOCK* other) {
    // The two ends mirror each other: what one has as its own name is the other's peer, and the
    // reverse. An empty name is turned down, or two failed lookups would match.
    const std::string end = name_of(one, getsockname), far_end = name_of(one, getpeername);
    return !end.empty() && end == name_of(other, getpeername) && far_end == name_of(other, getsockname);
}

} // namespace

std::shared_ptr<RecordLane> RecordLane::offer(SD_JCR* reader) {
    Session writer{};
    JCR* jcr;
    foreach_jcr(jcr) {
        if (jcr == reader || jcr->JobId == 0 || !jcr->is_JobType(JT_BACKUP)) continue;
        jcr->lock();
        if (jcr->file_bsock && are_joined(reader->file_bsock, jcr->file_bsock)) {
            writer = {jcr->VolSessionTime, jcr->VolSessionId};
        }
        jcr->unlock();
    }
    endeach_jcr(jcr);
    // No backup job in this process holds the far end, so the records go over the connection.
    if (writer == Session{}) return nullptr;
    auto lane = std::make_shared<RecordLane>();
    std::lock_guard guard(offers_mutex);
    std::erase_if(offers, [](const auto& offer) { return offer.second.expired(); });
    offers[writer] = lane;
    return lane;
}

std::shared_ptr<RecordLane> RecordLane::take(const SD_JCR* writer) {
    std::lock_guard guard(offers_mutex);
    // Extracting the entry lets an offer be taken only once. lock() gives null if the reading half
    // has let go of the lane since.
    auto offer = offers.extract({writer->VolSessionTime, writer->VolSessionId});
    return offer ? offer.mapped().lock() : nullptr;
}

// --- The records ----------------------------------------------------------------------------------------------------

// Also ends when the job was cancelled, or the other half has gone before it knew of the lane.
template<class Condition>
bool RecordLane::wait(const SD_JCR* jcr, Condition condition) {
    constexpr std::chrono::milliseconds LOOK(200);
    std::unique_lock lock(mutex_);
    while (!changed_.wait_for(lock, LOOK, [&] { return is_closed_ || condition(); })) {
        pollfd peer = {jcr->file_bsock->m_fd, POLLRDHUP, 0};
        if (jcr->is_job_canceled() || poll(&peer, 1, 0) > 0) return false;
    }
    // A closed lane alone doesn't mean failure: the condition decides, so batches passed on before
    // the close can still be fetched.
    return condition();
}

void RecordLane::close() {
    {
        std::lock_guard guard(mutex_);
        is_closed_ = true;
    }
    changed_.notify_all();
}

bool RecordLane::pass_on(const SD_JCR* reader) {
    size_t ready;
    {
        std::lock_guard guard(mutex_);
        if (is_closed_) return false;
        // Both counters only rise; their difference is the number of batches that the other half
        // hasn't emptied yet.
        ready = ++filled_ - emptied_;
    }
    if (ready == 1) changed_.notify_all();
    // When the lane is full, this half sleeps until half of it is free, not just one batch. Only
    // then may the next batch be cleared, as the other half could still be reading it.
    if (ready == BATCHES && !wait(reader, [this] { return filled_ - emptied_ <= BATCHES / 2; })) return false;
    batch(filled_).clear();
    return true;
}

bool RecordLane::put(const SD_JCR* reader, int32_t FileIndex, int32_t Stream, const char* data, uint32_t length) {
    const Head head = {FileIndex, Stream, length};
    const size_t size = sizeof(head) + length + 1;
    // A record stays in one batch: if it doesn't fit, the batch is passed on first, and one larger
    // than BATCH_SIZE gets a batch that grows to its size.
    if (!batch(filled_).empty() && batch(filled_).size() + size > BATCH_SIZE && !pass_on(reader)) return false;
    Batch& records = batch(filled_);
    records.reserve(std::max(BATCH_SIZE, size));
    const auto* bytes = reinterpret_cast<const char*>(&head);
    records.insert(records.end(), bytes, bytes + sizeof(head));
    records.insert(records.end(), data, data + length);
    records.push_back(0);
    return true;
}

bool RecordLane::finish(const SD_JCR* reader) {
    // Equal counters mean that the other half came back for more after its last record, so it is
    // done with the data of all of them.
    const bool ok = (batch(filled_).empty() || pass_on(reader)) && wait(reader, [this] { return filled_ == emptied_; });
    close();
    return ok;
}

bool RecordLane::get(const SD_JCR* writer, DEV_RECORD& record) {
    if (writer->is_job_canceled()) return false;
    // A batch is given back only when the next record is asked for, because the data of the last
    // one still lies in it. So a record's data is good until the next call.
    if (has_batch_ && read_to_ == batch(emptied_).size()) {
        size_t ready;
        {
            std::lock_guard guard(mutex_);
            ready = filled_ - ++emptied_;
        }
        // A half that had to wait for room has more than one batch to do then.
        if (ready == BATCHES / 2 || ready == 0) changed_.notify_all();
        has_batch_ = false;
    }
    if (!has_batch_) {
        // False is also the regular end, when the lane is closed and empty.
        if (!wait(writer, [this] { return filled_ != emptied_; })) return false;
        has_batch_ = true;
        read_to_ = 0;
    }
    const char* place = batch(emptied_).data() + read_to_;
    Head head;
    // Copied out because data of varying length can leave a head at an unaligned address.
    memcpy(&head, place, sizeof(head));
    record.FileIndex = head.FileIndex;
    record.Stream = head.Stream;
    record.data = const_cast<char*>(place) + sizeof(head);
    record.data_len = head.length;
    // Must match the size that put() reckons with; the extra byte is the zero behind the data.
    read_to_ += sizeof(head) + head.length + 1;
    return true;
}
