// The attribute record of a saved file, and the record of a plug-in's restore object that takes its place.
//
//    attributes   <index> <type> <name>^@<stat packet>^@<link>^@<extended attributes>^@<delta sequence>^@
//    object       <index> <type> <object index> <length> <full length> <compression> <name>^@<object name>^@<data><any>
#include <charconv>
#include <cstring>

#include <zlib.h>

#include "filed/backup/send_data.h"
#include "findlib/attribs.h"
#include "lib/core/memory.h"
#include "lib/core/pool.h"
#include "lib/messages/report.h"
#include "lib/text/codec.h"

// Numbers a file, chooses the stream for its data and sends the record that goes ahead of them.
// The stream is chosen first, because the stat packet is encoded with it, and the file is counted
// before sending, because the record carries its index. Restore objects go straight through the
// socket. Other records join the job's batch if they fit, or else use the socket too, which takes
// the batch along, so the order holds. Withdrawing a file runs through the same steps but doesn't
// count it again.
static constexpr int32_t SMALL_OBJECT = 1000; // up to here a restore object isn't compressed

static bool is_restore_object(int type) {
    return type == FT_RESTORE_FIRST || type == FT_PLUGIN_CONFIG;
}

// For these types the record's name is taken from ff->link instead of ff->fname.
static bool is_directory(int type) {
    return type == FT_DIREND || type == FT_REPARSEPT || type == FT_JUNCTIONPT;
}

// --- The text of a record -------------------------------------------------------------------------------------------

namespace {

// Writes where the caller has made enough room.
class RecordText {
public:
    explicit RecordText(char* place) : begin_(place), end_(place) {}
    void number(int64 value, char separator) {
        // 21 characters hold any int64: the longest, the lowest negative one, has 20. This bounds
        // the conversion only; that the memory is there is up to the caller.
        end_ = std::to_chars(end_, end_ + 21, value).ptr;
        *end_++ = separator;
    }
    void bytes(const char* from, size_t length) {
        memcpy(end_, from, length);
        end_ += length;
    }
    // Copies the terminating zero too, which is the separator between the record's texts.
    void text(const char* from) { bytes(from, strlen(from) + 1); }
    int32_t length() const { return static_cast<int32_t>(end_ - begin_); }

private:
    char* begin_;
    char* end_;
};

constexpr size_t NUMBERS = 200; // room for all numbers of a record

} // namespace

static bool send_attributes(FD_JCR* jcr, const FF_PKT* ff, int stream, const char* attribs, const char* attribsEx) {
    const char* name = is_directory(ff->type) ? ff->link : ff->fname;
    const char* link = ff->type == FT_LNK || ff->type == FT_LNKSAVED ? ff->link : "";
    // The 4 is for the zeros behind the four texts; the numbers and their separators come out of
    // NUMBERS.
    const size_t room = strlen(name) + strlen(attribs) + strlen(link) + strlen(attribsEx) + 4 + NUMBERS;
    BSOCK* sd = jcr->store_bsock;
    char* place;
    // begin_record adds RECORD_HEAD to the room it asks for, so the test has to count it as well:
    // the largest record for the batch has a `room` of 131072 - 100 = 130972.
    const bool in_batch = room + RECORD_HEAD <= RecordBatch::MAX_ROOM;
    if (in_batch) {
        if (!begin_record(jcr, ff->FileIndex, stream, 0, static_cast<int32_t>(room))) return false;
        place = jcr->record_batch->begin_message();
    } else {
        if (!sd->fsend("%ld %d 0", ff->FileIndex, stream)) return false;
        // Growing may move the memory, so both pointers take the returned address.
        place = sd->msg = check_pool_memory_size(sd->msg, static_cast<int32_t>(room));
    }
    RecordText record(place);
    record.number(ff->FileIndex, ' ');
    record.number(ff->type, ' ');
    record.text(name);
    record.text(attribs);
    record.text(link);
    record.text(attribsEx);
    // Only for FT_REG does the sign survive: a sequence of -1 is written as -1 there, but as
    // 4294967295 for other types.
    record.number(ff->type == FT_REG ? int64{ff->delta_seq} : int64{static_cast<uint32_t>(ff->delta_seq)}, 0);
    if (in_batch) {
        jcr->record_batch->end_message(record.length());
        jcr->record_batch->end_record();
        // The record is only queued by now; a connection that breaks later shows up in a later
        // call.
        return true;
    }
    sd->msglen = record.length();
    return sd->send() && sd->end_record();
}

static bool send_object(BSOCK* sd, FF_PKT* ff) {
    const char* bytes = ff->object;
    int32_t length = ff->object_len;
    POOLMEM* compressed = nullptr;
    ff->object_compression = 0;
    if (length > SMALL_OBJECT) {
        // `room` goes in as the size of the output and comes back as the compressed length. The
        // result is used only if it is shorter: 5000 bytes packed into 1200 are sent with length
        // 1200, full length 5000 and compression 1. Otherwise the object goes as it is, with both
        // lengths equal and compression 0.
        int room = length + 1000;
        compressed = get_memory(room);
        if (Zdeflate(ff->object, length, compressed, room) == Z_STREAM_END && room < length) {
            bytes = compressed;
            length = room;
            ff->object_compression = 1;
        }
    }
    bool ok = sd->fsend("%ld %d 0", ff->FileIndex, int{STREAM_RESTORE_OBJECT});
    const size_t room = strlen(ff->fname) + strlen(ff->object_name) + 2 + static_cast<size_t>(length) + 1 + NUMBERS;
    sd->msg = check_pool_memory_size(sd->msg, static_cast<int32_t>(room));
    RecordText record(sd->msg);
    for (int32_t number : {ff->FileIndex, ff->type, ff->object_index, length, ff->object_len, ff->object_compression}) {
        record.number(number, ' ');
    }
    record.text(ff->fname);
    record.text(ff->object_name);
    record.bytes(bytes, static_cast<size_t>(length));
    // One closing byte, which the + 1 in `room` allows for and neither length in the record
    // counts.
    record.bytes("", 1);
    free_and_null_pool_memory(compressed);
    sd->msglen = record.length();
    // The calls are made even after one has failed; `ok` keeps the failure.
    ok = sd->send() && ok;
    return sd->end_record() && ok;
}

// --- Counting and sending -------------------------------------------------------------------------------------------

static bool hang_up_on_request(FD_JCR* jcr) {
    const int files = get_hangup();
    // The file at hand is already counted, so a limit of 10 lets ten files pass and stops at the
    // eleventh.
    if (files <= 0 || jcr->JobFiles <= static_cast<uint32_t>(files)) return false;
    JMSG_HERE(jcr, M_FATAL, 0, "Debug hangup requested after %d files.\n", files);
    // Cleared so that the request ends one job and not the next ones too.
    set_hangup(0);
    return true;
}

static void count_file(FD_JCR* jcr, FF_PKT* ff) {
    jcr->lock();
    ++jcr->JobFiles;
    // The index is the count after this file, so index and counter have to change under one lock.
    ff->FileIndex = static_cast<int32_t>(jcr->JobFiles.get());
    pm_strcpy(jcr->last_fname, ff->fname);
    jcr->unlock();
}

static bool send_file_attributes(FD_JCR* jcr, FF_PKT* ff, const char* attribs) {
    char attribsEx[1000];
    const int stream = encode_attribsEx(jcr, attribsEx, ff);
    const bool keeps_name = ff->type == FT_DELETED; // it is the one in the catalog
    if (!keeps_name) strip_path(ff);
    // The result is kept until the names are whole again, as the walk goes on with them after a
    // failure too. ff->type must not change between strip_path and unstrip_path: both look at it
    // to decide whether there is anything to do.
    const bool sent = send_attributes(jcr, ff, stream, attribs, attribsEx);
    if (!keeps_name) unstrip_path(ff);
    return sent || report_send_error(jcr);
}

bool encode_and_send_attributes(FD_JCR* jcr, FF_PKT* ff, int& data_stream) {
    data_stream = select_data_stream(ff);
    if (data_stream == STREAM_NONE) {
        JMSG_HERE(jcr, M_FATAL, 0, "Invalid file flags, no supported data stream type.\n");
        return false;
    }
    const bool is_object = is_restore_object(ff->type);

    char attribs[STAT_PACKET_SIZE];
    encode_stat(attribs, &ff->statp, sizeof(ff->statp), ff->LinkFI, data_stream);
    count_file(jcr, ff);
    if (hang_up_on_request(jcr)) return false;

    if (is_object) return send_object(jcr->store_bsock, ff) || report_send_error(jcr);
    return send_file_attributes(jcr, ff, attribs);
}

bool withdraw_attributes(FD_JCR* jcr, FF_PKT* ff) {
    char attribs[STAT_PACKET_SIZE];
    encode_stat(attribs, &ff->statp, sizeof(ff->statp), ff->LinkFI, STREAM_NONE);
    const int type = ff->type;
    // Set before the names are stripped and put back after they are restored, whether or not the
    // record was sent.
    ff->type = FT_TAKEN_BACK;
    const bool sent = send_file_attributes(jcr, ff, attribs);
    ff->type = type;
    return sent;
}
