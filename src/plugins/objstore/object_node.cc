// Saves and restores one object of a bucket.
#include "plugins/objstore/object_node.h"

#include <arpa/inet.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>

// --- The store ----------------------------------------------------------------------------------------------------------

bool ObjectNodeInfo::ObjectLink::read_headers(MetaInfoMap& headers, HttpStatus& status) {
    headers.clear();
    return helper_.getObjectMetaInfo(place_.bucket, place_.name, headers, status);
}

bool ObjectNodeInfo::ObjectLink::make_bucket(HttpStatus& status) {
    if (helper_.getBucketInfo(place_.bucket, status)) return true;
    if (status.getStatusCode() != 404) return false;
    status = {};
    return helper_.createBucket(place_.bucket, status);
}

bool ObjectNodeInfo::ObjectLink::begin_upload(HttpStatus& status) {
    return helper_.initMultiPartUpload(place_.bucket, place_.name, headers, status);
}

// --- Headers ------------------------------------------------------------------------------------------------------------

std::string turnJson(const MetaInfoMap& headers) {
    Json::Value object(Json::objectValue);
    for (const auto& [name, value] : headers) object[name] = value;
    return compact_json(object);
}

bool turnMap(const std::string& text, MetaInfoMap& headers) {
    Json::Value object;
    if (!parse_json(text, object) || !object.isObject()) return false;
    for (const std::string& name : object.getMemberNames()) {
        if (object[name].isConvertibleTo(Json::stringValue)) headers[name] = object[name].asString();
    }
    return true;
}

static std::string header_of(const MetaInfoMap& headers, const char* name) {
    auto found = headers.find(name);
    return found == headers.end() ? "" : found->second;
}

// -1 when the store doesn't say.
static int64_t content_length(const MetaInfoMap& headers) {
    const std::string text = header_of(headers, "Content-Length");
    return text.empty() ? -1 : strtoll(text.c_str(), nullptr, 10);
}

// --- What goes wrong ----------------------------------------------------------------------------------------------------

static std::shared_ptr<AskingJob> asking_job(oss_fd_context_t* job) {
    std::shared_ptr<AskingJob>& asking = job->asking[job->strInsName];
    if (asking) return asking;
    asking = std::make_shared<AskingJob>();
    asking->should_stop = [job] { return job->jobcancel.load(); };
    asking->waits = [job, name = job->strInsName](const std::string& why) {
        JOB_MESSAGE(job->context, JOB_INFO,
                    "Oss_Log: The store of %s doesn't answer. The job tries again for some minutes. ERR=%s\n",
                    name.c_str(), why.c_str());
    };
    return asking;
}

ObjectNodeInfo::ObjectNodeInfo(oss_fd_context_t* job)
    : job_(job), name_(ROOT + job->strInsName + "/" + job->strBucketName + "/" + job->strObjectName),
      place_{"ObjectNodeInfo", job->strBucketName, get_job_number(job->context, bVarJobId), job->strObjectName},
      link_(job->sConf_Item.user(), place_, asking_job(job)) {}

ObjectNodeInfo::~ObjectNodeInfo() = default;

bRC ObjectNodeInfo::fail(const char* operation, const std::string& why) {
    if (!has_failed_ && !job_->jobcancel) {
        JOB_MESSAGE(job_->context, JOB_ERROR, "Oss_Log: %s: %s\n", name_.c_str(), why.c_str());
    }
    has_failed_ = true;
    PLUGIN_LOG(PL_ERROR, "%s: instance_name = %s,bucket_name = %s,object_name = %s failed , error = %s", operation,
               job_->strInsName.c_str(), place_.bucket.c_str(), place_.name.c_str(), why.c_str());
    return bRC_Error;
}

const char* ObjectNodeInfo::over() const {
    return job_->jobcancel ? "job canceled" : has_failed_ ? "it has failed before" : nullptr;
}

bRC ObjectNodeInfo::fail_io(io_pkt* io, int error, const char* operation, const std::string& why) {
    io->status = -1;
    io->io_errno = job_->jobcancel ? ECANCELED : error;
    fail(operation, why);
    return job_->jobcancel ? bRC_Cancel : bRC_Error;
}

// --- Backup -------------------------------------------------------------------------------------------------------------

bRC ObjectNodeInfo::startBackupFile(save_pkt* sp) {
    HttpStatus status;
    if (!persist(link_, MOST_TRIES, status, [&] { return link_.read_headers(headers_, status); })) {
        return fail("startBackupFile", reason_of(status));
    }
    size_ = content_length(headers_);
    if (size_ < 0) return fail("startBackupFile", "The store doesn't say how long the object is.");
    const std::string text = turnJson(headers_);
    const uint32_t length = htonl(static_cast<uint32_t>(text.size()));
    head_.assign(reinterpret_cast<const char*>(&length), sizeof length);
    head_ += text;

    sp->fname = sp->link = const_cast<char*>(name_.c_str());
    sp->type = FT_REG_FILE;
    sp->statp.st_mode = 0100700;
    sp->statp.st_atime = sp->statp.st_mtime = sp->statp.st_ctime = time(nullptr);
    sp->statp.st_size = -1;
    return bRC_OK;
}

// Whether the store still has the object that the backup began with: what was read may belong to two different ones. One
// that was written again with the same content is taken for another, too.
bool ObjectNodeInfo::is_unchanged() {
    MetaInfoMap now;
    HttpStatus status;
    if (!persist(link_, MOST_TRIES, status, [&] { return link_.read_headers(now, status); })) {
        fail("pluginIoRead", reason_of(status));
        return false;
    }
    for (const char* name : {"Content-Length", "ETag", "Last-Modified", "x-oss-hash-crc64ecma"}) {
        if (header_of(now, name) != header_of(headers_, name)) return false;
    }
    return true;
}

bRC ObjectNodeInfo::pluginIoRead(io_pkt* io) {
    if (over()) return fail_io(io, EIO, "pluginIoRead", over());
    const auto room = static_cast<size_t>(std::clamp(io->count, 0, RECORD_SIZE));
    size_t count = head_.copy(io->buf, room, position_);
    position_ += count;
    while (count < room && moved_ < size_) {
        const int more = reader_->read(io->buf + count, static_cast<uint32_t>(room - count));
        if (more < 0) return fail_io(io, EIO, "pluginIoRead", reader_->error());
        if (more == 0) break;
        count += static_cast<size_t>(more);
        moved_ += more;
    }
    if (count == 0 && (moved_ != size_ || !is_unchanged())) {
        return fail_io(io, ESTALE, "pluginIoRead", "The object changed while it was being saved.");
    }
    io->status = static_cast<int32_t>(count);
    return bRC_OK;
}

bRC ObjectNodeInfo::endBackupFile() {
    reader_.reset();
    return bRC_OK;
}

// --- Restore ------------------------------------------------------------------------------------------------------------

// "Tue, 05 Mar 2030 07:08:09 GMT"; 0: it's something else.
static time_t time_of(const std::string& http_date) {
    static constexpr std::string_view months = "JanFebMarAprMayJunJulAugSepOctNovDec";
    tm utc = {};
    char month[4];
    if (sscanf(http_date.c_str(), "%*3s, %d %3s %d %d:%d:%d", &utc.tm_mday, month, &utc.tm_year, &utc.tm_hour,
               &utc.tm_min, &utc.tm_sec) != 6) {
        return 0;
    }
    const size_t at = months.find(month);
    utc.tm_mon = static_cast<int>(at / 3);
    utc.tm_year -= 1900;
    return at == months.npos ? 0 : timegm(&utc);
}

// The letters are those of create_file. What was saved is as old as its backup.
bool ObjectNodeInfo::is_kept(const restore_pkt* rp, const MetaInfoMap& existing) {
    const time_t changed = time_of(header_of(existing, "Last-Modified")), saved = rp->statp.st_mtime;
    const char* why = rp->replace == 'n'                       ? "Already exists"
                      : rp->replace == 'w' && changed >= saved ? "Not newer"
                      : rp->replace == 'o' && changed <= saved ? "Not older"
                                                               : nullptr;
    if (why) JOB_MESSAGE(job_->context, JOB_INFO, "Oss_Log: Object skipped. %s: %s\n", why, name_.c_str());
    return why;
}

bRC ObjectNodeInfo::createFile(restore_pkt* rp) {
    std::string_view target = rp->ofname ? rp->ofname : name_.c_str();
    while (target.starts_with("//")) target.remove_prefix(1);
    if (target != name_) {
        return fail("createFile", "An object comes back only to its own bucket. Restore it with where=/");
    }
    if (rp->replace == 'n' || rp->replace == 'w' || rp->replace == 'o') {
        MetaInfoMap existing;
        HttpStatus status;
        const bool exists = persist(link_, MOST_TRIES, status, [&] { return link_.read_headers(existing, status); });
        if (!exists && status.getStatusCode() != 404) return fail("createFile", reason_of(status));
        if (exists && is_kept(rp, existing)) {
            rp->create_status = CREATE_SKIP;
            return bRC_OK;
        }
    }
    is_created_ = true;
    rp->create_status = CREATE_WITH_DATA;
    return bRC_OK;
}

// How many bytes of the data's first two parts are still to come.
static size_t missing_head(const std::string& head) {
    uint32_t length;
    if (head.size() < sizeof length) return sizeof length - head.size();
    memcpy(&length, head.data(), sizeof length);
    return sizeof length + ntohl(length) - head.size();
}

bool ObjectNodeInfo::begin_restore() {
    if (!turnMap(head_.substr(sizeof(uint32_t)), link_.headers)) {
        fail("pluginIoWrite", "The data don't begin with the object's headers.");
        return false;
    }
    HttpStatus status;
    if (!persist(link_, MOST_TRIES, status, [&] { return link_.make_bucket(status); })) {
        fail("pluginIoWrite", "bucket " + place_.bucket + ": " + reason_of(status));
        return false;
    }
    size_ = content_length(link_.headers);
    const int64_t part_size = std::max(PART_SIZE, size_ / MOST_PARTS);
    writer_ = std::make_unique<ObjectWriter>(link_, place_, static_cast<size_t>(part_size));
    return true;
}

bRC ObjectNodeInfo::pluginIoWrite(io_pkt* io) {
    constexpr size_t LONGEST_HEAD = 16 << 20; // no store has so many headers
    if (over()) return fail_io(io, EIO, "pluginIoWrite", over());
    std::string_view data(io->buf, static_cast<size_t>(io->count));
    while (!writer_) { // the head may come in pieces
        const size_t missing = missing_head(head_);
        if (missing > LONGEST_HEAD) return fail_io(io, EINVAL, "pluginIoWrite", "The data have no head.");
        if (missing == 0 && !begin_restore()) return fail_io(io, EIO, "pluginIoWrite", "");
        if (data.empty()) break;
        head_ += data.substr(0, missing);
        data.remove_prefix(std::min(missing, data.size()));
    }
    if (!data.empty() && !writer_->write(data.data(), data.size())) {
        return fail_io(io, EIO, "pluginIoWrite", writer_->error());
    }
    moved_ += static_cast<int64_t>(data.size());
    io->status = io->count;
    return bRC_OK;
}

bRC ObjectNodeInfo::endRestoreFile() {
    std::unique_ptr<ObjectWriter> writer = std::move(writer_); // one that isn't complete is given up here
    if (!is_created_ || job_->jobcancel) return bRC_OK;
    if (has_failed_) return bRC_Error;
    if (!writer || (size_ >= 0 && moved_ != size_)) {
        return fail("endRestoreFile", "Not all of the object has come back.");
    }
    return writer->complete(true) ? bRC_OK : fail("endRestoreFile", writer->error());
}

// --- Opening and closing ------------------------------------------------------------------------------------------------

bRC ObjectNodeInfo::pluginIoOpen(io_pkt* io) {
    if (job_->jobend) return fail_io(io, EIO, "pluginIoOpen", "job finished");
    if (over()) return fail_io(io, EIO, "pluginIoOpen", over());
    if (job_->job_type == NO_JOB) return fail_io(io, EPERM, "pluginIoOpen", "Invalid job type specified.");
    if (job_->job_type == BACKUP_JOB && size_ > 0) {
        reader_ = std::make_unique<ObjectReader>(link_, place_);
        if (!reader_->open(false)) return fail_io(io, EIO, "pluginIoOpen", reader_->error());
    }
    io->status = 0;
    return bRC_OK;
}

bRC ObjectNodeInfo::pluginIoClose(io_pkt* io) {
    io->status = 0;
    return bRC_OK;
}
