// The append mover: what a file daemon sends becomes records in the blocks of the job's device, and the attributes
// among them also go to the director's catalog. Packing is record_write.cc, writing block_io.cc.
//
// The peer sends, for each stream of each file, a header "<file index> <stream> <length>", the data messages, and
// BNET_EOD; one more BNET_EOD ends the data. It hears "3000 OK append data" before the last block is written, since it
// waits for that: what fails afterwards shows in the job's status.
#include <algorithm>
#include <charconv>
#include <cstring>
#include <ctime>

#include "applog/clog.h"
#include "lib/crypto/crypto.h"
#include "lib/net/netsignals.h"
#include "lib/text/numbers.h"
#include "lib/text/shown_name.h"
#include "storage/daemon/catalog_requests.h"
#include "storage/daemon/commands.h"
#include "storage/storage.h"
#include "storage/volume/cloud/cloud_objects.h"
#include "storage/volume/movers.h"
#include "storage/volume/record_lane.h"
#include "storage/volume/spool.h"

// --- Attributes to the catalog --------------------------------------------------------------------------------------

static bool carries_attributes(const DEV_RECORD* record) {
    switch (record->StreamType) {
    case STREAM_FILE_DATA: return false;
    case STREAM_UNIX_ATTRIBUTES:
    case STREAM_UNIX_ATTRIBUTES_EX:
    case STREAM_RESTORE_OBJECT: return true;
    default: return crypto_digest_stream_type(record->StreamType) != 0;
    }
}

bool send_attrs_to_dir(SD_JCR* jcr, DEV_RECORD* record) {
    if (!carries_attributes(record) || jcr->no_attributes) return true;
    constexpr uint32_t REQUEST_HEAD_SIZE = 200; // at most; the director hangs up on a longer message than it takes
    if (record->data_len > MAX_RECV_LENGTH - REQUEST_HEAD_SIZE) {
        Jmsg(jcr, M_ERROR, 0, "Attributes of file index %d are too long for the catalog: %u bytes.\n",
             record->FileIndex, record->data_len);
        return false;
    }
    if (dir_update_file_attributes(jcr->dcr, record)) return true;
    Jmsg(jcr, M_FATAL, 0, "Error updating file attributes. ERR=%s\n", jcr->dir_bsock->bstrerror());
    return false;
}

// --- The data -------------------------------------------------------------------------------------------------------

// Three numbers with blanks between them. The last one, a length, is only a hint and nobody needs it.
static bool parse_header(const BSOCK* fd, int64 (&numbers)[3]) {
    const char* from = fd->msg;
    const char* end = from + fd->msglen;
    for (int64& number : numbers) {
        while (from < end && *from == ' ') from++;
        auto [next, error] = std::from_chars(from, end, number);
        if (error != std::errc()) return false;
        from = next;
    }
    return true;
}

enum class Next { data, end, error };

// Reads the next header into the record. `last_index`: the file index of the one before, 0 at the start.
static Next read_data_header(SD_JCR* jcr, DEV_RECORD& record, int32_t last_index) {
    BSOCK* fd = jcr->file_bsock;
    int32_t n = bget_msg(fd);
    if (n <= 0) {
        if (n == -1 && fd->msglen == BNET_EOD) return Next::end;
        if (!jcr->is_job_canceled()) {
            Jmsg(jcr, M_FATAL, 0, "Error reading data header from FD. n=%d msglen=%d ERR=%s\n", n, fd->msglen,
                 fd->bstrerror());
        }
        return Next::error;
    }
    int64 numbers[3];
    // Both end up as signed 32-bit words, in which a negative index is a label and a negative stream a continuation.
    if (!parse_header(fd, numbers) || numbers[1] <= 0 || numbers[1] > INT32_MAX) {
        Jmsg(jcr, M_FATAL, 0, "Malformed data header from FD: %s\n", shown_name(fd->msg));
        return Next::error;
    }
    int64 index = numbers[0];
    if (LogWanted(AL_DEBUG)) {
        LOGMSG(AL_DEBUG, "<filed: Header FilInx=%d stream=%d stream_len=%lld\n", static_cast<int>(index),
               static_cast<int>(numbers[1]), numbers[2]);
    }
    bool may_start_anywhere = jcr->rerunning && last_index == 0;
    bool in_order = index == last_index || index == int64{last_index} + 1 || may_start_anywhere;
    if (index <= 0 || index > INT32_MAX || !in_order) {
        Jmsg(jcr, M_FATAL, 0, "FI=%lld from FD not positive or last_FI=%d\n", index, last_index);
        return Next::error;
    }
    record.FileIndex = static_cast<int32_t>(index);
    record.Stream = static_cast<int32_t>(numbers[1]);
    record.StreamType = record.Stream & STREAMMASK_TYPE;
    return Next::data;
}

// Stores the message whose head was read. What fits into the block is received right where it belongs.
static bool store_message(BSOCK* fd, DCR* dcr, CloudWriter* cloud, DEV_RECORD& record) {
    int32_t length = fd->msglen;
    record.data_len = static_cast<uint32_t>(length);
    if (!cloud && can_write_record_to_block(dcr->block, &record)) {
        record.data = place_in_block(dcr->block);
        if (!fd->recv_body(record.data, length)) return false;
        add_record_in_place(dcr, &record);
        return true;
    }
    fd->msg = check_pool_memory_size(fd->msg, length + 1);
    record.data = fd->msg;
    if (!fd->recv_body(record.data, length)) return false;
    record.data[length] = 0;
    return cloud ? cloud->store(&record) : dcr->write_record(&record);
}

// Stores the data messages behind one header.
static bool store_data(SD_JCR* jcr, DCR* dcr, CloudWriter* cloud, DEV_RECORD& record) {
    BSOCK* fd = jcr->file_bsock;
    bool ok = true;
    while (bget_head(fd) > 0 && !jcr->is_job_canceled()) {
        ok = store_message(fd, dcr, cloud, record);
        if (!ok) break;
        jcr->JobBytes += record.data_len;
        send_attrs_to_dir(jcr, &record); // has told the job
    }
    if (!fd->is_error()) return ok;
    if (!jcr->is_job_canceled()) Jmsg(jcr, M_FATAL, 0, "Network error reading from FD. ERR=%s\n", fd->bstrerror());
    return false;
}

// What the other half of a copy reads within this daemon. Where it ends the connection tells whether that was all.
static bool store_from_lane(SD_JCR* jcr, DCR* dcr, CloudWriter* cloud, DEV_RECORD& record, RecordLane& lane) {
    bool ok = true;
    while (ok && lane.get(jcr, record)) {
        record.StreamType = record.Stream & STREAMMASK_TYPE;
        jcr->JobFiles = static_cast<uint32_t>(record.FileIndex);
        ok = cloud ? cloud->store(&record) : dcr->write_record(&record);
        if (!ok) break;
        jcr->JobBytes += record.data_len;
        send_attrs_to_dir(jcr, &record); // has told the job
    }
    lane.close();
    return ok;
}

static bool store_all(SD_JCR* jcr, DCR* dcr, CloudWriter* cloud) {
    DEV_RECORD record{};
    record.VolSessionId = jcr->VolSessionId;
    record.VolSessionTime = jcr->VolSessionTime;
    const std::shared_ptr<RecordLane> lane = RecordLane::take(jcr);
    if (lane && !store_from_lane(jcr, dcr, cloud, record, *lane)) return false;
    int32_t last_index = 0;
    while (!jcr->is_job_canceled()) {
        Next next = read_data_header(jcr, record, last_index);
        if (next != Next::data) return next == Next::end;
        if (record.FileIndex != last_index) {
            last_index = record.FileIndex;
            jcr->JobFiles = static_cast<uint32_t>(last_index);
        }
        if (!store_data(jcr, dcr, cloud, record)) return false;
    }
    return true;
}

// --- The session ----------------------------------------------------------------------------------------------------

// The caller passes the job's errmsg on to the file daemon.
static bool refuse(SD_JCR* jcr, const char* reason) {
    pm_strcpy(jcr->errmsg, reason);
    Jmsg(jcr, M_FATAL, 0, "%s", jcr->errmsg);
    return false;
}

bool begin_session(SD_JCR* jcr, DCR* dcr) {
    dcr->dev->lock_VolCatInfo(); // another job may just be changing the volume
    const bool has_name = dcr->dev->getVolCatName()[0] != 0;
    dcr->dev->unlock_VolCatInfo();
    if (!has_name) PMSG(0, "NULL Volume name. This shouldn't happen!!!\n");
    if (!begin_data_spool(dcr) || !begin_attribute_spool(jcr)) return false;
    if (write_session_label(dcr, SOS_LABEL)) return true;
    Jmsg(jcr, M_FATAL, 0, "Write session label failed. ERR=%s\n", dcr->dev->bstrerror());
    jcr->setJobStatus(JS_ERROR_TERMINATED);
    return false;
}

static bool tell_file_daemon_to_start(SD_JCR* jcr) {
    BSOCK* fd = jcr->file_bsock;
    if (fd->fsend("3000 OK data\n")) return true;
    berrno be;
    Jmsg(jcr, M_FATAL, 0, "Network send error to FD. ERR=%s\n", be.bstrerror(fd->b_errno));
    return false;
}

// Of several failures the job hears the first.
bool finish_session(SD_JCR* jcr, DCR* dcr, bool ok) {
    DEVICE* dev = dcr->dev;
    if (ok || (dev->can_write() && !dcr->spooling)) {
        if (!write_session_label(dcr, EOS_LABEL)) {
            if (ok && !jcr->is_job_canceled()) {
                Jmsg(jcr, M_FATAL, 0, "Error writing end session label. ERR=%s\n", dev->bstrerror());
            }
            jcr->setJobStatus(JS_ERROR_TERMINATED);
            ok = false;
        }
        if (!dcr->write_block_to_device()) {
            if (ok && !jcr->is_job_canceled()) {
                Jmsg(jcr, M_FATAL, 0, "Fatal append error on device %s: ERR=%s\n", dev->print_name(), dev->bstrerror());
            }
            jcr->setJobStatus(JS_ERROR_TERMINATED);
            ok = false;
        }
    }
    if (!ok) {
        discard_data_spool(dcr);
        return false;
    }
    if (commit_data_spool(dcr)) return true;
    jcr->setJobStatus(JS_ERROR_TERMINATED);
    return false;
}

void report_transfer_rate(SD_JCR* jcr) {
    utime_t seconds = std::max<utime_t>(time(nullptr) - jcr->run_time, 1);
    char rate[EDIT_BUFFER_SIZE];
    Jmsg(jcr, M_INFO, 0, "Elapsed time=%02d:%02d:%02d, Transfer rate=%s Bytes/second\n",
         static_cast<int>(seconds / 3600), static_cast<int>(seconds % 3600 / 60), static_cast<int>(seconds % 60),
         edit_uint64_with_suffix(jcr->JobBytes / static_cast<uint64>(seconds), rate));
}

// The conversation with the file daemon, from "you may send" to the last command. `cloud`: null on a block device.
static bool receive_session(SD_JCR* jcr, DCR* dcr, CloudWriter* cloud, bool ok) {
    BSOCK* fd = jcr->file_bsock;
    ok = tell_file_daemon_to_start(jcr) && ok;
    dcr->VolFirstIndex = dcr->VolLastIndex = 0;
    jcr->run_time = time(nullptr);
    ok = ok && store_all(jcr, dcr, cloud);
    if (cloud) {
        ok = ok && !jcr->is_job_canceled() && cloud->finish();
        cloud->abandon(); // what a cancel or a lost client has cut
    }

    jcr->setJobStatus(ok ? JS_TERMINATED : JS_ERROR_TERMINATED);
    if (ok) {
        fd->fsend("3000 OK append data\n");
        do_client_commands(jcr);
    } else {
        fd->fsend("3999 Failed append\n");
    }
    return ok;
}

bool hand_over_attributes(SD_JCR* jcr, bool ok) {
    if (!ok || jcr->is_job_canceled()) {
        discard_attribute_spool(jcr);
        return ok;
    }
    if (commit_attribute_spool(jcr)) return true;
    jcr->setJobStatus(JS_ERROR_TERMINATED);
    return false;
}

static bool append_to_bucket(SD_JCR* jcr, DCR* dcr) {
    jcr->sendJobStatus(JS_RUNNING);
    CloudWriter cloud(jcr, dcr);
    const bool ok = receive_session(jcr, dcr, &cloud, begin_attribute_spool(jcr));
    report_transfer_rate(jcr);
    return hand_over_attributes(jcr, ok);
}

static bool append_to_volume(SD_JCR* jcr, DCR* dcr) {
    if (!acquire_device_for_append(dcr)) {
        jcr->setJobStatus(JS_ERROR_TERMINATED);
        return false;
    }
    jcr->sendJobStatus(JS_RUNNING);
    bool ok = begin_session(jcr, dcr);
    ok = receive_session(jcr, dcr, nullptr, ok);
    ok = finish_session(jcr, dcr, ok);
    report_transfer_rate(jcr);
    release_device(dcr);
    return hand_over_attributes(jcr, ok);
}

bool do_append_data(SD_JCR* jcr) {
    DCR* dcr = jcr->dcr;
    if (!dcr) return refuse(jcr, "DCR is NULL!!!\n");
    if (!dcr->dev) return refuse(jcr, "DEVICE is NULL!!!\n");
    if (!jcr->file_bsock->set_buffer_size(dcr->device->max_network_buffer_size, 2)) {
        jcr->setJobStatus(JS_ERROR_TERMINATED);
        return refuse(jcr, "Unable to set network buffer size.\n");
    }
    bool ok = is_bucket(dcr->dev) ? append_to_bucket(jcr, dcr) : append_to_volume(jcr, dcr);
    jcr->sendJobStatus();
    return ok;
}
