// One record into an open object of a bucket, and back.
#include <cstring>

#include "applog/clog.h"
#include "lib/text/codec.h"
#include "storage/volume/cloud/cloud_objects.h"

// A record travels as a header of five 32-bit fields with its data right behind. Writing packs
// both into one buffer for a single cloud_write. Reading takes two steps, since only the header
// tells how much data follows. The caller sets the session's two numbers in the record beforehand,
// and the rest is filled in here. Both methods return -1 on failure.
int DCR::write_cloud_record(uint32_t JobId, const char* name, DEV_RECORD* record) {
    const uint32_t length = CLOUD_RECORD_HEADER + record->data_len;
    POOL_MEM buffer(PM_MESSAGE);
    buffer.check_size(static_cast<int32_t>(length));
    auto* cursor = reinterpret_cast<uint8_t*>(buffer.c_str());
    // Each call moves the cursor on, so after the fifth it stands where the data go.
    // read_cloud_record takes the fields in this same order.
    serial_uint32(&cursor, record->VolSessionId);
    serial_uint32(&cursor, record->VolSessionTime);
    serial_int32(&cursor, record->FileIndex);
    serial_int32(&cursor, record->Stream);
    serial_uint32(&cursor, record->data_len);
    memcpy(cursor, record->data, record->data_len);
    int written = dev->cloud_write(JobId, name, buffer.c_str(), length);
    if (written == static_cast<int>(length)) return written;
    LOGMSG(AL_ERROR, "Invalid Record write len:%d.", written);
    return -1;
}

int DCR::read_cloud_record(uint32_t JobId, const char* name, DEV_RECORD* record) {
    char head[CLOUD_RECORD_HEADER];
    record->state_bits &= ~REC_EMPTY;
    int count = dev->cloud_read(JobId, name, head, CLOUD_RECORD_HEADER);
    if (LogWanted(AL_DEBUG)) LOGMSG(AL_DEBUG, "cloud_read len:%d", count);
    if (count == 0) {
        // A record without data returns 0 as well. Only this bit tells the caller that the object
        // has ended.
        record->state_bits |= REC_EMPTY;
        return 0;
    }
    if (count != static_cast<int>(CLOUD_RECORD_HEADER)) {
        LOGMSG(AL_ERROR, "Invalid Record head readlen:%d.", count);
        return -1;
    }
    auto* cursor = reinterpret_cast<uint8_t*>(head);
    uint32_t session_id = unserial_uint32(&cursor);
    uint32_t session_time = unserial_uint32(&cursor);
    if (session_id != record->VolSessionId || session_time != record->VolSessionTime) {
        LOGMSG(AL_ERROR, "Invalid VolSessionId:%d and VolSessionTime:%d.", static_cast<int>(session_id),
               static_cast<int>(session_time));
        return -1;
    }
    record->FileIndex = unserial_int32(&cursor);
    record->Stream = unserial_int32(&cursor);
    record->StreamType = record->Stream & STREAMMASK_TYPE;
    record->piece_len = unserial_uint32(&cursor);
    // Stays 0 until the data have come whole, so a failed read leaves no length that the buffer
    // doesn't hold.
    record->data_len = 0;
    // Comes before the length sizes a buffer. A length equal to the limit is refused too.
    if (record->piece_len >= MAX_RECORD_LENGTH) {
        LOGMSG(AL_ERROR, "Recv Record len:%u >MAX_BLOCK_LENGTH", record->piece_len);
        return -1;
    }
    if (record->piece_len == 0) return 0;
    record->data = check_pool_memory_size(record->data, static_cast<int32_t>(record->piece_len));
    // Below a folder the next object's bytes would take the place of those that this one lacks.
    count = dev->cloud_ends(JobId, name) ? 0 : dev->cloud_read(JobId, name, record->data, record->piece_len);
    // If 500 bytes were announced and 300 came, the record fails.
    if (count != static_cast<int>(record->piece_len)) {
        LOGMSG(AL_ERROR, "Invalid Record data readlen:%d.", count);
        return -1;
    }
    record->data_len = record->piece_len;
    return count;
}
