// The read mover: what the record reader finds goes to the peer on the job's data connection. A file daemon gets each
// record with a header line; for copy and migration the peer is a storage daemon, which gets what a file daemon would
// send (append.cc).
//
// Records wait for each other on the connection, so it is the end signal that shows whether all of them have left.
#include <cstring>
#include <ctime>
#include <utility>

#include "applog/clog.h"
#include "lib/net/netsignals.h"
#include "storage/storage.h"
#include "storage/volume/cloud/cloud_objects.h"
#include "storage/volume/movers.h"
#include "storage/volume/read_ahead.h"
#include "storage/volume/record_lane.h"
#include "storage/volume/sent_files.h"

// --- To a file daemon -----------------------------------------------------------------------------------------------

static bool report_send_error(SD_JCR* jcr) {
    // A cancelled job gets no message for the failed send. The result is false either way, so
    // callers can return it directly.
    if (!jcr->is_job_canceled()) {
        Jmsg(jcr, M_FATAL, 0, "Error sending to File daemon. ERR=%s\n", jcr->file_bsock->bstrerror());
    }
    return false;
}

bool read_record_cb(DCR* dcr, DEV_RECORD* record) {
    // Labels have negative indexes; true passes over them without stopping the reader.
    if (record->FileIndex < 0) return true;
    SD_JCR* jcr = dcr->jcr;
    if (!jcr->file_bsock->fsend_with_data(record->data, static_cast<int32_t>(record->data_len),
                                          "rechdr %ld %ld %ld %ld %ld", record->VolSessionId, record->VolSessionTime,
                                          record->FileIndex, record->Stream, record->data_len)) {
        return report_send_error(jcr);
    }
    // A file is counted at its first record: indexes 1, 1, 2 within one session make JobFiles 2.
    // The session is compared too, because another session may use the same index.
    if (record->VolSessionId != record->last_VolSessionId || record->VolSessionTime != record->last_VolSessionTime ||
        record->FileIndex != record->last_FileIndex) {
        ++jcr->JobFiles;
        record->last_VolSessionId = record->VolSessionId;
        record->last_VolSessionTime = record->VolSessionTime;
        record->last_FileIndex = record->FileIndex;
    }
    if (jcr->sent_files) jcr->sent_files->add(record);
    jcr->JobBytes += record->data_len;
    return true;
}

// --- To a storage daemon --------------------------------------------------------------------------------------------

static void report_progress(SD_JCR* jcr) {
    utime_t now = time(nullptr);
    // The first call only sets the starting point, as there is no span yet to measure a rate over.
    if (jcr->last_stat_time == 0) {
        jcr->last_stat_time = now;
        jcr->stat_interval = 2;
        jcr->LastJobBytes = jcr->JobBytes;
        return;
    }
    if (now < jcr->last_stat_time + jcr->stat_interval) return;
    uint64 seconds = static_cast<uint64>(now - jcr->last_stat_time);
    uint32_t rate = static_cast<uint32_t>((jcr->JobBytes - jcr->LastJobBytes) / (seconds ? seconds : 1));
    if (jcr->LastRate == 0) jcr->LastRate = rate;
    jcr->LastJobBytes = jcr->JobBytes;
    // The old average weighs twice as much as the new rate: 300 followed by 600 gives (600 + 600)
    // / 3 = 400. The 64-bit factor keeps the doubling from overflowing.
    jcr->LastRate = static_cast<uint32_t>((uint64{2} * jcr->LastRate + rate) / 3);
    jcr->dir_bsock->fsend("Progress Job=x files=%ld bytes=%lld bps=%ld fname=%s\n", jcr->JobFiles.get(),
                          jcr->JobBytes.get(), jcr->LastRate.get(), "  ");
    jcr->last_stat_time = now;
}

// File indexes begin at 1 and have no gaps. One header serves all records of a stream of a file.
bool mac_record_cb(DCR* dcr, DEV_RECORD* record) {
    if (record->FileIndex < 0) return true;
    SD_JCR* jcr = dcr->jcr;
    BSOCK* peer = jcr->file_bsock;
    // Each test includes the one before it, so an unchanged stream number in a new file still
    // counts as a new stream.
    bool is_same_session =
        record->VolSessionId == record->last_VolSessionId && record->VolSessionTime == record->last_VolSessionTime;
    bool is_same_file = is_same_session && record->FileIndex == record->last_FileIndex;
    const bool is_same_stream = is_same_file && record->Stream == record->last_Stream;
    const char* data = record->data;
    int32_t length = static_cast<int32_t>(record->data_len);
    if (!is_same_stream) {
        // On the connection a stream stays open until the next one begins, so the previous one is
        // ended here. Before the first record JobFiles is still 0 and there is nothing to end.
        if (!jcr->lane && jcr->JobFiles != 0 && !peer->end_record()) return report_send_error(jcr);
        // This count is also the file number that the peer gets, which closes gaps: files 5 and 9
        // of a volume go out as 1 and 2.
        if (!is_same_file) ++jcr->JobFiles;
        record->last_VolSessionId = record->VolSessionId;
        record->last_VolSessionTime = record->VolSessionTime;
        record->last_FileIndex = record->FileIndex;
        record->last_Stream = record->Stream;
    }
    bool sent;
    // In the lane each record carries its file and stream, even when it continues the one before.
    if (jcr->lane) {
        sent = jcr->lane->put(jcr, static_cast<int32_t>(jcr->JobFiles.get()), record->Stream, data, record->data_len);
    } else if (is_same_stream) {
        sent = peer->send_data(data, length);
    } else {
        sent = peer->fsend_with_data(data, length, "%ld %ld %ld", jcr->JobFiles.get(), record->Stream, length);
    }
    if (!sent) return report_send_error(jcr);
    jcr->JobBytes += record->data_len;
    report_progress(jcr);
    return true;
}

// --- The session ----------------------------------------------------------------------------------------------------

static bool refuse(SD_JCR* jcr, const char* reason) {
    pm_strcpy(jcr->errmsg, reason);
    jcr->file_bsock->fsend("3000 error\n");
    return false;
}

static bool acquire_volume(SD_JCR* jcr, DCR* dcr) {
    if (jcr->NumReadVolumes != 0) return acquire_device_for_read(dcr);
    Jmsg(jcr, M_FATAL, 0, "No Volume names found for restore.\n");
    return false;
}

static bool is_copy(const SD_JCR* jcr) {
    return jcr->is_JobType(JT_MIGRATE) || jcr->is_JobType(JT_COPY);
}

static bool read_volumes(SD_JCR* jcr, DCR* dcr) {
    if (!is_copy(jcr)) return read_records(dcr, read_record_cb, mount_next_read_volume);
    // Lives for this one walk over the volumes. Its destructor joins the thread, so nobody is
    // reading ahead in the file when do_read_data releases the device.
    ReadAhead ahead(dcr);
    bool ok = read_records(dcr, mac_record_cb, mount_next_read_volume);
    // finish runs even after a failed read, because it also closes the lane and so ends the other
    // half's waiting. Its own failure is reported only if reading went well.
    if (jcr->lane && !jcr->lane->finish(jcr) && ok) ok = report_send_error(jcr);
    return ok;
}

static bool has_object_names(const SD_JCR* jcr) {
    if (!jcr->cloudflist) {
        LOGMSG(AL_ERROR, "restore failed.jcr->cloudflist is null.");
        return false;
    }
    LOGMSG(AL_DEBUG, "to restore file from alicloud.restore filesize:%d.", jcr->cloudflist->size());
    return true;
}

bool do_read_data(SD_JCR* jcr) {
    BSOCK* peer = jcr->file_bsock;
    DCR* dcr = jcr->read_dcr;
    if (!dcr) return refuse(jcr, "No device to read from.\n"); // a backup, or all was read already
    if (!peer->set_buffer_size(dcr->device->max_network_buffer_size, 2)) return false;
    if (!dcr->dev) {
        pm_strcpy(jcr->errmsg, "DEVICE is NULL!!!\n");
        Jmsg(jcr, M_FATAL, 0, "%s", jcr->errmsg);
        return false;
    }
    bool bucket = is_bucket(dcr->dev);
    if (!(bucket ? has_object_names(jcr) : acquire_volume(jcr, dcr))) {
        peer->fsend("3000 error\n");
        return false;
    }
    // Offered before the OK goes out, so that a writer which looks after that answer finds it.
    // This pointer owns the lane; jcr->lane only borrows it and is cleared after reading.
    const std::shared_ptr<RecordLane> lane = is_copy(jcr) && !bucket ? RecordLane::offer(jcr) : nullptr;
    jcr->lane = lane.get();
    peer->fsend("3000 OK data\n");
    jcr->sendJobStatus(JS_RUNNING);
    jcr->run_time = time(nullptr);
    // mac_record_cb takes 0 to mean that no record was sent yet.
    jcr->JobFiles = 0;

    SentFiles sent_files;
    if (jcr->is_JobType(JT_RESTORE)) jcr->sent_files = &sent_files;
    peer->start_gathering();
    bool ok = bucket ? read_cloud_objects(dcr, read_record_cb) : read_volumes(jcr, dcr);
    jcr->lane = nullptr;
    report_transfer_rate(jcr);
    // Sent after a failed read as well, but then a failure of the signal isn't reported on top.
    if (!peer->signal(BNET_EOD) && ok) ok = report_send_error(jcr);
    peer->stop_gathering();
    if (std::exchange(jcr->sent_files, nullptr)) sent_files.report(jcr);
    // The device was acquired by acquire_volume, which isn't called for a bucket.
    if (!bucket) release_device(dcr);
    // This changes the job's status only; ok keeps telling whether the transfer went through.
    if (jcr->read_incomplete) jcr->setJobStatus(JS_ERROR_TERMINATED); // the peer got all the same what there is
    return ok;
}
