// Gathers the records of small files, so that many leave in one system call.
#include "filed/backup/record_batch.h"

#include "lib/core/times.h"

#include <arpa/inet.h>

#include <cstring>
#include <ctime>

// Gathers framed messages in a ring of chunks and sends each chunk with one call. filling_ and
// sending_ count upwards, and their remainder by CHUNKS picks the chunk. make_room has to come
// before a record is written: it closes a full or old chunk and sees to the next one's buffer. A
// digest may be written into its place by a thread later on, so send_oldest waits for the chunk's
// ticket first. The connection holds flush as a callback for as long as the batch lives.
RecordBatch::RecordBatch(BSOCK* sd) : sd_(sd) {
    sd_->keep_back([](void* batch) { return static_cast<RecordBatch*>(batch)->flush(); }, this);
}

RecordBatch::~RecordBatch() {
    sd_->keep_back(nullptr, nullptr);
    for (Chunk& chunk : chunks_) {
        // The thread may still be writing a digest into these bytes, so they can't be freed
        // earlier.
        if (chunk.thread) chunk.thread->wait_for(chunk.ticket);
        bfree_and_null(chunk.bytes);
    }
}

bool RecordBatch::make_room(int32_t room) {
    if (chunk().used > 0 && (chunk().used + room > SIZE || coarse_milliseconds() - since_ >= MILLISECONDS)) {
        if (chunk().thread) chunk().thread->begin();
        filling_++;
        // All that is ready goes; the next chunk must be free.
        while (sending_ != filling_) {
            const Chunk& oldest = chunks_[sending_ % CHUNKS];
            bool ready = !oldest.thread || oldest.thread->is_done(oldest.ticket);
            // Waits only when the ring is full: with 4 chunks, sending_ at 3 and filling_ at 7,
            // both mean chunk 3.
            if (!ready && filling_ - sending_ < CHUNKS) break;
            if (!send_oldest()) return false;
        }
    }
    if (!chunk().bytes) chunk().bytes = static_cast<char*>(bmalloc(SIZE));
    if (chunk().used == 0) since_ = coarse_milliseconds();
    return !sd_->is_stop();
}

void RecordBatch::put_head(int32_t length) {
    const uint32_t head = htonl(static_cast<uint32_t>(length));
    memcpy(chunk().bytes + chunk().used, &head, HEAD);
    chunk().used += HEAD;
    chunk().messages++;
}

void RecordBatch::end_message(int32_t length) {
    if (length <= 0) return;
    put_head(length);
    chunk().used += length;
}

void RecordBatch::end_record() {
    put_head(BNET_EOD);
}

void RecordBatch::add_digest(DigestThread* thread, crypto_digest_t type, const char* data, int32_t length) {
    char* place = begin_message();
    if (thread) {
        chunk().thread = thread;
        chunk().ticket = thread->digest(type, data, length, place);
    } else {
        digest_data(type, data, length, place);
    }
    end_message(type == CRYPTO_DIGEST_MD5 ? 16 : 20);
}

bool RecordBatch::send_oldest() {
    Chunk& oldest = chunks_[sending_++ % CHUNKS];
    if (oldest.thread) oldest.thread->wait_for(oldest.ticket);
    const int32_t length = oldest.used;
    const uint32_t messages = oldest.messages;
    oldest.used = 0;
    oldest.messages = 0;
    oldest.thread = nullptr;
    return length == 0 || sd_->send_framed(oldest.bytes, length, messages);
}

bool RecordBatch::flush() {
    bool ok = true;
    while (ok && (sending_ != filling_ || chunk().used > 0)) {
        // Closes the chunk being filled, so that send_oldest takes it.
        if (sending_ == filling_) filling_++;
        ok = send_oldest();
    }
    return ok;
}
