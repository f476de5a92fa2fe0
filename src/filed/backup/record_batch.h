// The records of a backup's small files on their way to the storage daemon. They are kept here until there are many, as
// they go over the wire, so that another thread can digest the files' data meanwhile: the place of a digest is right
// behind its data, before the next file.
//
//    batch->make_room(...);                      // what follows stays together, and in its place until it is sent
//    char* data = batch->begin_message();        // read into it, no more than there is room for
//    batch->end_message(count);
//    batch->end_record();
//
// Whatever goes out through the socket itself takes along what is here.
#pragma once

#include "filed/backup/digest_thread.h"
#include "lib/core/memory.h"
#include "lib/core/types.h"
#include "lib/net/socket.h"

class RecordBatch : public SMARTALLOC {
public:
    static constexpr int32_t MAX_ROOM = 131072; // of what has to stay together

    explicit RecordBatch(BSOCK* sd);
    ~RecordBatch();

    // False: the connection has failed. `room`: bytes of the messages that follow, with 4 for each of their heads.
    bool make_room(int32_t room);

    // A message within the room that was made: its body's place, then its real length. One of nothing isn't sent.
    char* begin_message() { return chunk().bytes + chunk().used + HEAD; }
    void end_message(int32_t length);
    void end_record();

    // A message with the digest of data that lie in the same room. Without a thread it is made at once.
    void add_digest(DigestThread* thread, crypto_digest_t type, const char* data, int32_t length);

    bool flush(); // sends everything

private:
    static constexpr int32_t HEAD = 4;
    static constexpr int32_t SIZE = 2 * MAX_ROOM;
    static constexpr uint32_t CHUNKS = 4;
    static constexpr int64 MILLISECONDS = 100; // what is older goes out with the next record
    struct Chunk {
        char* bytes;
        int32_t used;
        uint32_t messages;
        DigestThread* thread; // still writes into it, up to `ticket`
        uint32_t ticket;
    };
    Chunk& chunk() { return chunks_[filling_ % CHUNKS]; }
    void put_head(int32_t length);
    bool send_oldest();

    BSOCK* sd_;
    Chunk chunks_[CHUNKS] = {};
    uint32_t sending_ = 0; // the oldest chunk that wasn't sent, and the one that is being filled; both run round
    uint32_t filling_ = 0;
    int64 since_ = 0; // the first record in the latter came
};
