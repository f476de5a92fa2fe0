// A restore from a bucket: the director has named the objects. They come in the order of their names, while a hard link can
// be made only when the file that was saved under another name is there. So links wait for the end.
#include <algorithm>
#include <charconv>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "applog/clog.h"
#include "findlib/streams.h"
#include "lib/job/attr.h"
#include "lib/text/scan.h"
#include "storage/device/cloud_dev.h"
#include "storage/volume/cloud/cloud_objects.h"
#include "storage/volume/cloud/data_digest.h"
#include "storage/volume/sent_files.h"

using Send = bool(DCR* dcr, DEV_RECORD* record);

int saved_file_type(const DEV_RECORD* record) {
    const std::string_view text(record->data, record->data_len);
    const size_t blank = std::min(text.find(' '), text.size());
    int type = 0;
    std::from_chars(text.data() + std::min(blank + 1, text.size()), text.data() + text.size(), type);
    return type & ~AR_DATA_STREAM;
}

// "INDEX TYPE NAME" and more behind a zero byte.
static std::string name_in_attributes(std::string_view text) {
    const size_t type = std::min(text.find(' '), text.size());
    const size_t name = std::min(text.find(' ', type + 1), text.size());
    text = text.substr(name).substr(name < text.size());
    return std::string(text.substr(0, text.find('\0')));
}

namespace {

class LinksLast {
public:
    // Sends a record, or keeps it when it belongs to a link. What a plug-in has saved keeps its order.
    bool pass(DCR* dcr, DEV_RECORD* record, Send* send) {
        if (record->FileIndex != index_) is_link_ = is_plugins_ = false;
        index_ = record->FileIndex;
        if (record->StreamType == STREAM_PLUGIN_NAME) is_plugins_ = true;
        if (record->StreamType == STREAM_UNIX_ATTRIBUTES || record->StreamType == STREAM_UNIX_ATTRIBUTES_EX) {
            is_link_ = !is_plugins_ && saved_file_type(record) == FT_LNKSAVED;
        }
        if (!is_link_) return send(dcr, record);
        kept_.push_back({record->VolSessionId, record->VolSessionTime, record->FileIndex, record->Stream,
                         std::string(record->data, record->data_len)});
        return true;
    }
    bool send_kept(DCR* dcr, Send* send) {
        DEV_RECORD record{}; // the same one for all: `send` counts files with it
        return std::all_of(kept_.begin(), kept_.end(), [&](Kept& kept) {
            record.VolSessionId = kept.VolSessionId;
            record.VolSessionTime = kept.VolSessionTime;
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
        uint32_t VolSessionId, VolSessionTime;
        int32_t index, stream;
        std::string data;
    };
    int32_t index_ = 0; // of the file whose records come
    bool is_plugins_ = false, is_link_ = false;
    std::vector<Kept> kept_;
};

} // namespace

// `name`: of the object. `reason`: null when the device has left one in errmsg.
static bool fail(DCR* dcr, const char* name, const char* reason = nullptr) {
    SD_JCR* jcr = dcr->jcr;
    LOGMSG(AL_ERROR, "ok=false or nreadlen <0");
    if (!jcr->is_job_canceled() && !jcr->file_bsock->is_error()) {
        Jmsg(jcr, M_ERROR, 0, "Error reading %s from the bucket of device %s: ERR=%s\n", name, dcr->dev->print_name(),
             reason ? reason : jcr->errmsg);
    }
    *jcr->errmsg = 0;
    return false;
}

namespace {

// Reads what is chosen of one backup.
class BackupReader {
public:
    BackupReader(DCR* dcr, const ChosenObjects& chosen, LinksLast& records, Send* send)
        : dcr_(dcr), chosen_(chosen), records_(records), send_(send), record_(new_record()) {
        record_->VolSessionId = chosen.VolSessionId;
        record_->VolSessionTime = chosen.VolSessionTime;
    }
    ~BackupReader() { free_record(record_); }
    BackupReader(const BackupReader&) = delete;
    BackupReader& operator=(const BackupReader&) = delete;

    // False: nothing more can be read or sent. One object that can't be read costs no other one.
    bool read() {
        bool ok = true;
        size_t next = 0, prepared = 1;
        while (ok && next < chosen_.names.size()) {
            for (; prepared < std::min(next + AT_ONCE, chosen_.names.size()); prepared++) {
                dcr_->dev->cloud_prepare(chosen_.JobId, chosen_.names[prepared].c_str());
            }
            ok = read_name(chosen_.names[next++].c_str());
        }
        for (; next < prepared && next < chosen_.names.size(); next++) {
            dcr_->dev->cloud_abandon(chosen_.JobId, chosen_.names[next].c_str());
        }
        if (dcr_->jcr->sent_files) dcr_->jcr->sent_files->add_bare(record_, digest_.files_without());
        return ok;
    }
    bool is_whole() const { return is_whole_; } // what couldn't be read, or is damaged, has been reported

private:
    static constexpr size_t AT_ONCE = 8; // a far store takes its time for each object

    bool read_name(const char* name);
    bool read_records(const char* name);
    bool has_its_name(const char* name);
    bool pass(const char* name);
    // After the store itself was in trouble the next object is tried. When that meets it, too, there is no use in going on.
    bool may_go_on() { return !std::exchange(is_in_trouble_, true); }
    // The one that is being read, also below a folder.
    std::string current_object(const char* name) const {
        auto* bucket = dynamic_cast<cloud_dev*>(dcr_->dev);
        return bucket ? bucket->cloud_object(chosen_.JobId, name) : name;
    }

    DCR* dcr_;
    const ChosenObjects& chosen_;
    LinksLast& records_;
    Send* send_;
    DEV_RECORD* record_;
    DataDigest digest_;
    int32_t plugins_index_ = 0; // the last file that belongs to a plug-in
    bool is_whole_ = true;
    bool is_in_trouble_ = false;
};

} // namespace

// Under a name that has changed since it was saved, a file could take another one's place on the client.
bool BackupReader::has_its_name(const char* name) {
    if (record_->StreamType == STREAM_PLUGIN_NAME) plugins_index_ = record_->FileIndex;
    const bool is_head =
        record_->StreamType == STREAM_UNIX_ATTRIBUTES || record_->StreamType == STREAM_UNIX_ATTRIBUTES_EX;
    if (!is_head || record_->FileIndex == plugins_index_) return true;
    const std::string own = name_in_attributes({record_->data, record_->data_len});
    const std::string object = current_object(name);
    return object == own || object == makeObjectName(chosen_.JobId, own.c_str());
}

// The client gets damaged data, too: nobody else has the file.
bool BackupReader::pass(const char* name) {
    if (!digest_.add(record_)) {
        const std::string object = current_object(name);
        is_whole_ = fail(dcr_, object.c_str(), "its data have changed since they were saved");
    }
    if (records_.pass(dcr_, record_, send_)) return true;
    LOGMSG(AL_ERROR, "Error sending to File daemon. ERR=%s", dcr_->jcr->file_bsock->bstrerror());
    return false;
}

// All records of the open object, or of all below a folder. One that can't be read is reported and left out.
bool BackupReader::read_records(const char* name) {
    SD_JCR* jcr = dcr_->jcr;
    bool is_empty = !is_whole_folder(name); // a folder without objects is the director's affair
    while (!jcr->is_job_canceled()) {
        const int length = dcr_->read_cloud_record(chosen_.JobId, name, record_);
        const bool is_other_file = length > 0 && !has_its_name(name);
        if (length < 0 || is_other_file) {
            const std::string object = current_object(name);
            const bool has_reason = *jcr->errmsg; // which names the object
            is_whole_ = fail(dcr_, has_reason ? name : object.c_str(),
                             has_reason      ? nullptr
                             : is_other_file ? "what it holds is a file of another name"
                                             : "what it holds are no records of this backup");
            if (dcr_->dev->cloud_skip(chosen_.JobId, name) == -1 && !may_go_on()) return false;
            is_empty = false;
            continue;
        }
        if (record_->state_bits & REC_EMPTY) {
            if (is_empty) is_whole_ = fail(dcr_, name, "it is empty");
            return true;
        }
        is_empty = is_in_trouble_ = false;
        if (record_->FileIndex < 0) {
            LOGMSG(AL_DEBUG, "rec->FileIndex < 0");
            continue;
        }
        if (!pass(name)) return false;
    }
    return false;
}

bool BackupReader::read_name(const char* name) {
    SD_JCR* jcr = dcr_->jcr;
    const int backup_id = static_cast<int>(chosen_.JobId);
    *jcr->errmsg = 0;
    LOGMSG(AL_DEBUG, "cloud_open. resjobid:%d, filename:%s.", backup_id, name);
    if (dcr_->dev->cloud_open(chosen_.JobId, name, OPEN_READ_ONLY) == -1) {
        LOGMSG(AL_ERROR, "cloud_open. resjobid:%d,filename:%s failed.", backup_id, name);
        is_whole_ = fail(dcr_, name);
        return may_go_on();
    }
    const bool ok = read_records(name);
    LOGMSG(AL_DEBUG, "cloud_close. resjobid:%d, filename:%s.", backup_id, name);
    if (dcr_->dev->cloud_close(chosen_.JobId, name) == -1) {
        LOGMSG(AL_ERROR, "cloud_close. jobid:%d,filename:%s.", static_cast<int>(jcr->JobId), name);
        return false;
    }
    return ok;
}

bool ChosenObjects::take_head(const char* message) {
    return bsscanf(message, "cloudflist VolSessionId=%d VolSessionTime=%d jobid=%d ", &VolSessionId, &VolSessionTime,
                   &JobId) == 3;
}

static std::vector<ChosenObjects> chosen_objects(const SD_JCR* jcr) {
    std::vector<ChosenObjects> backups;
    for (const char* message : items_of<const char>(jcr->cloudflist)) {
        ChosenObjects next;
        if (next.take_head(message)) {
            backups.push_back(std::move(next));
        } else if (!backups.empty()) {
            backups.back().names.emplace_back(message);
        }
    }
    return backups;
}

bool read_cloud_objects(DCR* dcr, bool send(DCR* dcr, DEV_RECORD* record)) {
    SD_JCR* jcr = dcr->jcr;
    LinksLast records;
    bool ok = true;
    for (const ChosenObjects& chosen : chosen_objects(jcr)) {
        LOGMSG(AL_DEBUG, "read before cloud_open VolSessionId:%d and VolSessionTime:%d.",
               static_cast<int>(chosen.VolSessionId), static_cast<int>(chosen.VolSessionTime));
        BackupReader backup(dcr, chosen, records, send);
        ok = backup.read();
        if (!backup.is_whole()) jcr->read_incomplete = true;
        if (!ok) break;
    }
    ok = ok && records.send_kept(dcr, send);
    delete jcr->cloudflist;
    jcr->cloudflist = nullptr;
    return ok;
}
