// A backup into a bucket: each file's attributes begin a new object, into which all that follows goes. The name of the
// plug-in that a file belongs to comes before its attributes and so has to wait for the object.
#include <cstdio>

#include "applog/clog.h"
#include "findlib/attribs.h"
#include "storage/volume/cloud/cloud_objects.h"

CloudWriter::CloudWriter(SD_JCR* jcr, DCR* dcr) : jcr_(jcr), dcr_(dcr), attr_(new_attr(jcr)) {}

CloudWriter::~CloudWriter() {
    abandon();
    dcr_->dev->cloud_finish(true);
    free_attr(attr_);
}

// The device has left the object and the reason in the job's errmsg.
bool CloudWriter::fail() {
    if (!jcr_->is_job_canceled()) {
        Jmsg(jcr_, M_ERROR, 0, "Error storing in the bucket of device %s: ERR=%s\n", dcr_->dev->print_name(),
             jcr_->errmsg);
    }
    return false;
}

bool CloudWriter::store(DEV_RECORD* record) {
    if (LogWanted(AL_DEBUG)) {
        char stream[50];
        LOGMSG(AL_DEBUG, "before writ_rec FI=%d SessId=%d Strm=%s len=%d\n", record->FileIndex,
               static_cast<int>(record->VolSessionId), stream_to_ascii(stream, record->Stream, record->FileIndex),
               static_cast<int>(record->data_len));
    }
    switch (record->StreamType) {
    case STREAM_PLUGIN_NAME: return store_plugin_name(record);
    case STREAM_RESTORE_OBJECT: return true; // of no file; the catalog keeps it, and restores take it from there
    case STREAM_UNIX_ATTRIBUTES:
    case STREAM_UNIX_ATTRIBUTES_EX: return begin_object(record);
    default: return write(record);
    }
}

// "<file index> 1 ..." opens a plug-in's file, "<file index> 0" closes it: that one belongs into the same object.
bool CloudWriter::store_plugin_name(DEV_RECORD* record) {
    int32_t index, opens;
    bool is_end = sscanf(record->data, "%d %d", &index, &opens) == 2 && opens == 0;
    if (is_end && !is_held_) return !is_open_ || write(record);
    is_held_ = !is_end; // an end without attributes before it: there was nothing to save
    if (!is_held_) return true;
    held_ = *record;
    held_data_.assign(record->data, record->data_len);
    return true;
}

bool CloudWriter::begin_object(DEV_RECORD* record) {
    if (!close_object()) return false;
    if (!unpack_attributes_record(jcr_, record->Stream, record->data, static_cast<int32_t>(record->data_len), attr_)) {
        LOGMSG(AL_ERROR, "unpack_attributes_record failed.");
        return false;
    }
    attr_->data_stream = decode_stat(attr_->attr, &attr_->statp, sizeof(attr_->statp), &attr_->LinkFI);
    pm_strcpy(attr_->ofname, attr_->fname);
    pm_strcpy(attr_->olname, attr_->lname);
    if (LogWanted(AL_DEBUG)) LOGMSG(AL_DEBUG, "cloud_open jobid:%d. ofname:%s", jcr_->JobId.get(), attr_->ofname);
    if (dcr_->dev->cloud_open(jcr_->JobId, attr_->ofname, OPEN_WRITE_ONLY) == -1) {
        LOGMSG(AL_ERROR, "cloud_open jobid:%d,ofname:%s. failed.", jcr_->JobId.get(), attr_->ofname);
        return fail();
    }
    is_open_ = true;
    if (is_held_) {
        is_held_ = false;
        held_.data = held_data_.data();
        if (!write(&held_)) return false;
    }
    return write(record);
}

bool CloudWriter::write(DEV_RECORD* record) {
    if (!is_open_) {
        Jmsg(jcr_, M_ERROR, 0, "Data of file index %d came without its name.\n", record->FileIndex);
        return false;
    }
    if (dcr_->write_cloud_record(jcr_->JobId, attr_->ofname, record) != -1) return true;
    LOGMSG(AL_ERROR, "write_cloud_record jobid:%d,ofname:%s. failed.", jcr_->JobId.get(), attr_->ofname);
    return fail();
}

bool CloudWriter::finish() {
    return close_object() && (dcr_->dev->cloud_finish(false) != -1 || fail());
}

bool CloudWriter::close_object() {
    if (!is_open_) return true;
    is_open_ = false;
    if (LogWanted(AL_DEBUG)) LOGMSG(AL_DEBUG, "cloud_close jobid:%d,ofname:%s.", jcr_->JobId.get(), attr_->ofname);
    if (dcr_->dev->cloud_close(jcr_->JobId, attr_->ofname) != -1) return true;
    LOGMSG(AL_ERROR, "cloud_close jobid:%d,ofname:%s. failed.", jcr_->JobId.get(), attr_->ofname);
    return fail();
}

void CloudWriter::abandon() {
    if (is_open_) dcr_->dev->cloud_abandon(jcr_->JobId, attr_->ofname);
    is_open_ = false;
}
