// A restore from a bucket: the director has named the objects. They come in the order of their names, while a hard link can
// be made only when the file that was saved under another name is there. So links wait for the end.
#include <algorithm>
#include <charconv>
#include <string>
#include <string_view>
#include <vector>

#include "applog/clog.h"
#include "findlib/streams.h"
#include "lib/job/attr.h"
#include "storage/volume/cloud/cloud_objects.h"

using Send = bool(DCR* dcr, DEV_RECORD* record);

namespace {

class LinksLast {
public:
    // Sends a record, or keeps it when it belongs to a link. What a plug-in has saved keeps its order.
    bool pass(DCR* dcr, DEV_RECORD* record, Send* send) {
        if (record->FileIndex != index_) is_link_ = is_plugins_ = false;
        index_ = record->FileIndex;
        if (record->StreamType == STREAM_PLUGIN_NAME) is_plugins_ = true;
        if (record->StreamType == STREAM_UNIX_ATTRIBUTES || record->StreamType == STREAM_UNIX_ATTRIBUTES_EX) {
            is_link_ = !is_plugins_ && file_type(record) == FT_LNKSAVED;
        }
        if (!is_link_) return send(dcr, record);
        kept_.push_back({record->FileIndex, record->Stream, std::string(record->data, record->data_len)});
        return true;
    }
    bool send_kept(DCR* dcr, Send* send) {
        DEV_RECORD record{};
        record.VolSessionId = dcr->jcr->cloud_VolSessionId;
        record.VolSessionTime = dcr->jcr->cloud_VolSessionTime;
        return std::all_of(kept_.begin(), kept_.end(), [&](Kept& kept) {
            record.FileIndex = kept.index;
            record.Stream = kept.stream;
            record.StreamType = kept.stream & STREAMMASK_TYPE;
            record.data = kept.data.data();
            record.data_len = static_cast<uint32_t>(kept.data.size());
            return send(dcr, &record);
        });
    }

private:
    struct Kept {
        int32_t index, stream;
        std::string data;
    };
    // The second number of the record.
    static int file_type(const DEV_RECORD* record) {
        const std::string_view text(record->data, record->data_len);
        const size_t blank = std::min(text.find(' '), text.size());
        int type = 0;
        std::from_chars(text.data() + std::min(blank + 1, text.size()), text.data() + text.size(), type);
        return type & ~AR_DATA_STREAM;
    }

    int32_t index_ = 0; // of the file whose records come
    bool is_plugins_ = false, is_link_ = false;
    std::vector<Kept> kept_;
};

} // namespace

// A damaged object leaves no reason in errmsg.
static bool fail(DCR* dcr, const char* name) {
    SD_JCR* jcr = dcr->jcr;
    LOGMSG(AL_ERROR, "ok=false or nreadlen <0");
    if (!jcr->is_job_canceled() && !jcr->file_bsock->is_error()) {
        Jmsg(jcr, M_ERROR, 0, "Error reading %s from the bucket of device %s: ERR=%s\n", name, dcr->dev->print_name(),
             *jcr->errmsg ? jcr->errmsg : "what it holds are no records of this backup");
    }
    *jcr->errmsg = 0;
    return false;
}

// All records of the open object, or of all below a folder. One that can't be read is reported and left out. `is_whole`
// becomes false then. False: nothing more can be read or sent.
static bool read_object(DCR* dcr, const char* name, DEV_RECORD* record, LinksLast& records, Send* send,
                        bool& is_whole) {
    SD_JCR* jcr = dcr->jcr;
    while (!jcr->is_job_canceled()) {
        int length = dcr->read_cloud_record(jcr->CloudJobId, name, record);
        if (length < 0) {
            is_whole = fail(dcr, name);
            if (dcr->dev->cloud_skip(jcr->CloudJobId, name) == -1) return false;
            continue;
        }
        if (record->state_bits & REC_EMPTY) return true;
        if (record->FileIndex < 0) {
            LOGMSG(AL_DEBUG, "rec->FileIndex < 0");
            continue;
        }
        if (!records.pass(dcr, record, send)) {
            LOGMSG(AL_ERROR, "Error sending to File daemon. ERR=%s", jcr->file_bsock->bstrerror());
            return false;
        }
    }
    return false;
}

static bool restore_object(DCR* dcr, const char* name, LinksLast& records, Send* send, bool& is_whole) {
    SD_JCR* jcr = dcr->jcr;
    int backup_id = static_cast<int>(jcr->CloudJobId);
    *jcr->errmsg = 0;
    LOGMSG(AL_DEBUG, "cloud_open. resjobid:%d, filename:%s.", backup_id, name);
    if (dcr->dev->cloud_open(jcr->CloudJobId, name, OPEN_READ_ONLY) == -1) {
        LOGMSG(AL_ERROR, "cloud_open. resjobid:%d,filename:%s failed.", backup_id, name);
        return fail(dcr, name);
    }
    DEV_RECORD* record = new_record();
    record->VolSessionId = jcr->cloud_VolSessionId;
    record->VolSessionTime = jcr->cloud_VolSessionTime;
    const bool ok = read_object(dcr, name, record, records, send, is_whole);
    free_record(record);
    LOGMSG(AL_DEBUG, "cloud_close. resjobid:%d, filename:%s.", backup_id, name);
    if (dcr->dev->cloud_close(jcr->CloudJobId, name) == -1) {
        LOGMSG(AL_ERROR, "cloud_close. jobid:%d,filename:%s.", static_cast<int>(jcr->JobId), name);
        return false;
    }
    return ok;
}

bool read_cloud_objects(DCR* dcr, bool send(DCR* dcr, DEV_RECORD* record)) {
    SD_JCR* jcr = dcr->jcr;
    LinksLast records;
    bool ok = true, is_whole = true;
    for (const char* name : items_of<const char>(jcr->cloudflist)) {
        ok = restore_object(dcr, name, records, send, is_whole);
        if (!ok) break;
    }
    ok = ok && records.send_kept(dcr, send);
    delete jcr->cloudflist;
    jcr->cloudflist = nullptr;
    return ok && is_whole;
}
