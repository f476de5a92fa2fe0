// Virtual fulls: what earlier sessions hold of a client's files becomes one new session, from volume to volume and without
// the client. The record reader gives the wanted records, file after file; here each file gets the next number, and its
// records go into the blocks of the job's other device and, as in a backup, to the director's catalog.
#include <algorithm>
#include <cstring>
#include <ctime>
#include <map>
#include <string>
#include <string_view>

#include "findlib/attribs.h"
#include "lib/job/jobtext.h"
#include "storage/daemon/commands.h"
#include "storage/storage.h"
#include "storage/volume/cloud/cloud_objects.h"
#include "storage/volume/movers.h"
#include "storage/volume/read_ahead.h"

struct VirtualFull {
    struct File { // as its own session knows it
        uint32_t VolSessionTime, VolSessionId;
        int32_t FileIndex;
        auto operator<=>(const File&) const = default;
    };
    File file{};                    // the one whose records come now
    std::map<File, int32_t> linked; // files with several names, and their new numbers
    DEV_RECORD record{};            // the one that is written
    std::string attributes;         // its data, where that isn't the source's
};

// --- Records --------------------------------------------------------------------------------------------------------

// "<file index> <type> <name>^@<status>^@...": the index is that of the new session, and so is that of the name under which
// the data of a hard link was saved.
static void renumber_attributes(VirtualFull& made) {
    DEV_RECORD& record = made.record;
    const std::string_view text(record.data, record.data_len);
    const size_t index_end = text.find(' ');
    const size_t status_start = text.find('\0') + 1; // 0: there is none
    const size_t status_end = text.find('\0', status_start);
    if (index_end > status_start || status_start == 0 || status_end == text.npos) return;

    std::string status(text.substr(status_start, status_end - status_start));
    struct stat attributes;
    int32_t LinkFI;
    decode_stat(status.c_str(), &attributes, sizeof(attributes), &LinkFI);
    if (LinkFI != 0) {
        const VirtualFull::File first = {made.file.VolSessionTime, made.file.VolSessionId, LinkFI};
        auto found = made.linked.find(first);
        replace_LinkFI(status, found == made.linked.end() ? 0 : found->second);
    } else if (attributes.st_nlink > 1 && !S_ISDIR(attributes.st_mode)) {
        made.linked.try_emplace(made.file, record.FileIndex);
    }
    made.attributes = std::to_string(record.FileIndex);
    made.attributes += text.substr(index_end, status_start - index_end);
    made.attributes += status;
    made.attributes += text.substr(status_end);
    record.data = made.attributes.data();
    record.data_len = static_cast<uint32_t>(made.attributes.size());
}

// The labels stay behind: the new session has its own.
static bool record_cb(DCR* dcr, DEV_RECORD* source) {
    if (source->FileIndex < 0) return true;
    SD_JCR* jcr = dcr->jcr;
    VirtualFull& made = *jcr->virtual_full;
    const VirtualFull::File file = {source->VolSessionTime, source->VolSessionId, source->FileIndex};
    if (file != made.file) {
        made.file = file;
        ++jcr->JobFiles;
    }
    DEV_RECORD& record = made.record;
    record.VolSessionId = jcr->VolSessionId;
    record.VolSessionTime = jcr->VolSessionTime;
    record.FileIndex = static_cast<int32_t>(jcr->JobFiles.get());
    record.Stream = source->Stream;
    record.StreamType = source->StreamType;
    record.data = source->data;
    record.data_len = source->data_len;
    if (record.StreamType == STREAM_UNIX_ATTRIBUTES || record.StreamType == STREAM_UNIX_ATTRIBUTES_EX) {
        renumber_attributes(made);
    }
    if (!jcr->dcr->write_record(&record)) {
        if (!jcr->is_job_canceled()) {
            const DEVICE* dev = jcr->dcr->dev;
            Jmsg(jcr, M_FATAL, 0, "Fatal append error on device %s: ERR=%s\n", dev->print_name(), dev->bstrerror());
        }
        return false;
    }
    jcr->JobBytes += record.data_len;
    send_attrs_to_dir(jcr, &record); // has told the job
    return true;
}

// --- The job --------------------------------------------------------------------------------------------------------

static const char* type_name(int32_t type) {
    switch (type) {
    case JT_ARCHIVE: return "Archive";
    case JT_BACKUP: return "Virtual Backup";
    case JT_COPY: return "Copy";
    case JT_MIGRATE: return "Migration";
    default: return "Unknown";
    }
}

static bool acquire_devices(SD_JCR* jcr) {
    DCR* reading = jcr->read_dcr;
    DCR* writing = jcr->dcr;
    const bool has_both = reading && writing && reading != writing && reading->dev && writing->dev;
    if (!has_both || reading->dev == writing->dev || is_bucket(reading->dev) || is_bucket(writing->dev)) {
        Jmsg(jcr, M_FATAL, 0, "Read and write devices not properly initialized.\n");
        return false;
    }
    if (jcr->NumReadVolumes == 0) {
        Jmsg(jcr, M_FATAL, 0, "No Volume names found for %s.\n", type_name(jcr->getJobType()));
        return false;
    }
    return acquire_device_for_read(reading) && acquire_device_for_append(writing);
}

static bool make_session(SD_JCR* jcr) {
    DCR* writing = jcr->dcr;
    VirtualFull made;
    jcr->sendJobStatus(JS_RUNNING);
    bool ok = begin_session(jcr, writing);
    writing->VolFirstIndex = writing->VolLastIndex = 0;
    jcr->run_time = time(nullptr);
    jcr->JobFiles = 0;
    jcr->virtual_full = &made;
    if (ok) {
        ReadAhead ahead(jcr->read_dcr);
        ok = read_records(jcr->read_dcr, record_cb, mount_next_read_volume);
    }
    jcr->virtual_full = nullptr;
    ok = ok && !jcr->read_incomplete && !jcr->is_job_canceled(); // a new Full must lack nothing
    ok = finish_session(jcr, writing, ok);
    report_transfer_rate(jcr);
    return ok;
}

bool do_vbackup(SD_JCR* jcr) {
    bool ok = acquire_devices(jcr) && make_session(jcr);
    DCR* reading = jcr->read_dcr;
    if (jcr->dcr && jcr->dcr != reading) release_device(jcr->dcr);
    if (reading) release_device(reading);
    ok = hand_over_attributes(jcr, ok);
    if (!ok) jcr->setJobStatus(JS_ERROR_TERMINATED);
    jcr->sendJobStatus();
    report_job_end(jcr);
    return ok;
}
