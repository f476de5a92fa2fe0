// Saves files as objects of a bucket, and gives objects their names.
#include "storage/device/cloud_dev.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <random>

#include "applog/clog.h"
#include "objstore/digests.h"
#include "storage/storage.h"

// --- Names ----------------------------------------------------------------------------------------------------------

// The length of the character at the start of the text; 0: it isn't UTF-8.
static size_t character_length(std::string_view text) {
    // The text must hold at least one byte. A missing second byte is read as 0, which does no
    // harm, since the length test below refuses a character that is cut off.
    const auto first = static_cast<unsigned char>(text[0]);
    const auto second = static_cast<unsigned char>(text.size() > 1 ? text[1] : 0);
    // 0x80 to 0xC1 and everything from 0xF5 up can't begin a character. 0xC0 and 0xC1 would only
    // spell ASCII in two bytes.
    size_t length = first < 0x80                    ? 1
                    : first >= 0xC2 && first < 0xE0 ? 2
                    : first >= 0xE0 && first < 0xF0 ? 3
                    : first >= 0xF0 && first < 0xF5 ? 4
                                                    : 0;
    if (length == 0 || length > text.size()) return 0;
    for (size_t i = 1; i < length; i++) {
        if ((text[i] & 0xC0) != 0x80) return 0;
    }
    // The second byte shows the forms that UTF-8 forbids: too many bytes for a small number, as in
    // E0 80 80, surrogates from ED A0 on, and numbers above U+10FFFF from F4 90 on.
    bool is_other_form = (first == 0xE0 && second < 0xA0) || (first == 0xED && second >= 0xA0) || // surrogates
                         (first == 0xF0 && second < 0x90) || (first == 0xF4 && second >= 0x90);
    return is_other_form ? 0 : length;
}

// Keeps good characters and turns each other byte into one of U+F700 to U+F7FF, so different paths
// get different names. Characters of that range in the path are themselves turned byte by byte, or
// they would look like replaced bytes.
static std::string as_utf8(std::string_view path) {
    std::string name;
    while (!path.empty()) {
        const size_t length = character_length(path);
        const std::string_view first_two = path.substr(0, 2);
        const bool is_taken = first_two >= "\xEF\x9C" && first_two <= "\xEF\x9F"; // U+F700 to U+F7FF
        const bool is_control = length == 1 && (static_cast<unsigned char>(path[0]) < 0x20 || path[0] == 0x7F);
        const bool is_none = path.starts_with("\xEF\xBF\xBE") || path.starts_with("\xEF\xBF\xBF"); // for documents
        if (length > 0 && !is_taken && !is_control && !is_none) {
            name += path.substr(0, length);
            path.remove_prefix(length);
            continue;
        }
        const auto byte = static_cast<unsigned char>(path[0]);
        // The byte is spread over the last two bytes of a three-byte character. A newline, 0x0A,
        // gives EF 9C 8A, which is U+F70A; 0xFF gives EF 9F BF, which is U+F7FF.
        name += '\xEF';
        name += static_cast<char>(0x9C + (byte >> 6));
        name += static_cast<char>(0x80 + (byte & 0x3F));
        // Just one byte goes, so the next round starts afresh on the byte behind it and a good
        // character there is kept.
        path.remove_prefix(1);
    }
    return name;
}

static std::string shortened(const std::string& name) {
    static constexpr size_t LONGEST_NAME = 1023, KEPT = 950;
    if (name.size() <= LONGEST_NAME) return name;
    // Steps back to the start of a character, so none is cut in half. At most 950 bytes, "~" and
    // the 64 hex digits of the SHA-256 make 1015, below the limit. The digest is over the full
    // name, so long paths with the same beginning stay apart.
    size_t end = KEPT;
    while ((name[end] & 0xC0) == 0x80) end--;
    return name.substr(0, end) + "~" + hex(digest(Digest::sha256, name));
}

static bool is_windows_path(const char* path) {
    return (isalpha(static_cast<unsigned char>(path[0])) && path[1] == ':') || strncmp(path, "\\\\", 2) == 0;
}

// The name is the job number, a slash and the path: job 7 and "/etc/hosts" give "7/etc/hosts", and
// "C:\a" gives "7/C:/a". A null or empty path gives an empty name, which cloud_open() refuses.
// Each call for a file works out its name this way, so they all have to pass the same path.
std::string makeObjectName(uint32_t JobId, const char* path) {
    if (!path || !*path) return "";
    std::string name = path;
    // Two slashes at the end become one in the name, while is_whole_folder() still tells the two
    // paths apart.
    if (name.ends_with("//")) name.pop_back();
    if (is_windows_path(path)) std::replace(name.begin(), name.end(), '\\', '/');
    name = std::to_string(static_cast<int32_t>(JobId)) + (name[0] == '/' ? "" : "/") + as_utf8(name);
    return shortened(name);
}

bool is_whole_folder(std::string_view path) {
    return path.ends_with('/') && !path.ends_with("//");
}

// --- Open objects ---------------------------------------------------------------------------------------------------

cloud_dev::~cloud_dev() = default;

cloud_dev::OpenObject::~OpenObject() {
    // The opening task works with a bare pointer to the reader, so the object may not go before
    // the task has ended. The link is told to give up first, so that the wait needn't last as long
    // as the store is silent. Once cloud_open() has fetched the result, the future is no longer
    // valid and nothing is waited for.
    if (!opening.valid()) return;
    link->give_up();
    opening.wait();
}

int cloud_dev::init_device(const char* node, const char* key_id, const char* key_info, const char* bucket) {
    endpoint_ = node;
    key_id_ = key_id;
    key_secret_ = key_info;
    bucket_ = bucket;
    // The secret is replaced by asterisks, so it doesn't reach the log.
    LOGMSG(AL_DEBUG, "%s::init_device(%s,%s,%s,%s).", device_class_, node, key_id, "***", bucket);
    return 1;
}

cloud_dev::OpenObject* cloud_dev::getOssObject(const std::string& name, const char* operation) {
    {
        MutexGuard guard(objects_mutex_);
        // The job of this thread is part of the key, so two jobs can have the same name open
        // without meeting. The pointer outlives the mutex and stays good only until the same job
        // closes, abandons or reopens the name.
        auto found = objects_.find({get_jcr_from_tsd(), name});
        if (found != objects_.end()) return found->second.get();
    }
    LOGMSG(AL_ERROR, "%s::%s faild , %s is not exist!.", device_class_, operation, name.c_str());
    return nullptr;
}

// Hands over the ownership, so whatever follows, including a slow destructor, runs without the
// mutex.
std::unique_ptr<cloud_dev::OpenObject> cloud_dev::take_object(const std::string& name) {
    MutexGuard guard(objects_mutex_);
    auto found = objects_.find({get_jcr_from_tsd(), name});
    if (found == objects_.end()) return nullptr;
    std::unique_ptr<OpenObject> object = std::move(found->second);
    objects_.erase(found);
    return object;
}

// The job that works on this thread tells why an operation failed.
static int fail(const std::string& reason) {
    // A thread without a job has nowhere to keep the reason. The result is -1 in either case, so
    // callers return it directly.
    if (JCR* jcr = get_jcr_from_tsd()) pm_strcpy(jcr->errmsg, reason.c_str());
    return -1;
}

ObjectPlace cloud_dev::place_of(uint32_t JobId, const std::string& name) const {
    // The place keeps a pointer to the log, which is static and therefore outlives every place.
    static constexpr RequestLog log = {[] { return LogWanted(AL_DEBUG); },
                                       [](const std::string& line) { LOGMSG(AL_DEBUG, "%s", line.c_str()); }};
    return {device_class_, bucket_, static_cast<int>(JobId), name, &log};
}

std::unique_ptr<StoreLink> cloud_dev::link_for(const ObjectPlace& place) {
    auto job = std::make_shared<AskingJob>();
    // The job is looked up now and not when the question is asked, because the link may be used on
    // a thread of std::async, which has no job of its own.
    job->should_stop = [jcr = get_jcr_from_tsd()] { return jcr && jcr->is_job_canceled(); };
    job->waits = [this](const std::string& why) {
        Jmsg(nullptr, M_INFO, 0,
             "The store of device %s doesn't answer. The job tries again for some minutes. ERR=%s\n", print_name(),
             why.c_str());
    };
    return new_link(OssUserInfo(endpoint_, key_id_, key_secret_), place, std::move(job));
}

// No path holds the character that begins it, which stands for a zero byte.
static std::string new_mark(const std::string& folder) {
    std::random_device random;
    return folder + "\xEF\x9C\x80" + std::to_string(random()) + "-" + std::to_string(random());
}

// Only the objects of another job keep it from its number.
bool cloud_dev::take_number(uint32_t JobId, const std::string& number) {
    // The slash belongs to the folder name, so that job 1 isn't confused with the objects of job
    // 12.
    const ObjectPlace folder = place_of(JobId, number + "/"), mark = place_of(JobId, new_mark(folder.name));
    const std::unique_ptr<StoreLink> link = link_for(folder), mark_link = link_for(mark);
    HttpStatus status;
    bool found = false;
    ObjectList objects;
    auto list = [&] {
        // persist() may run this again, and what an earlier try has listed mustn't be counted with
        // it.
        objects.clear();
        return link->list(objects, status);
    };
    // First it looks for any object, then leaves a mark, then lists the folder. Two daemons that
    // both found it empty would each see the other's mark in the list, so they can't both take the
    // number. A found object ends the chain early, and no mark is left in a folder that belongs to
    // somebody else.
    const bool is_known =
        persist(*link, link->tries, status, [&] { return link->find_any(found, status); }) &&
        (found || (persist(*link, MOST_TRIES, status, [&] { return mark_link->make_empty(status); }) &&
                   persist(*link, link->tries, status, list)));
    if (!is_known) {
        fail(folder.name + ": " + reason_of(status));
        return false;
    }
    // Its own mark is the only object that may be there.
    if (found || std::ranges::any_of(objects, [&](const auto& each) { return each.getKey() != mark.name; })) {
        fail("the bucket " + bucket_ + " already holds a backup with the JobId " + number +
             ", which belongs to another catalog, or to a lost one, and would be overwritten. Each catalog needs a "
             "bucket of its own");
        return false;
    }
    // cloud_finish() looks for this mark again when the job ends.
    closing_of_job().mark = mark.name;
    return true;
}

// What the store doesn't say isn't taken for a loss.
bool cloud_dev::has_mark(const std::string& mark) {
    const ObjectPlace place = place_of(0, mark);
    const std::unique_ptr<StoreLink> link = link_for(place);
    HttpStatus status;
    int64_t size;
    // False only when the store says outright that the mark is missing. Any other failure counts
    // as present, so a broken connection doesn't fail a job whose objects have all been stored.
    return persist(*link, link->tries, status, [&] { return link->find_size(size, status); }) || !is_missing(status);
}

// False after a failure, which the job knows.
bool cloud_dev::owns_number(uint32_t JobId) {
    const JCR* jcr = get_jcr_from_tsd();
    if (jcr && jcr->rerunning) return true; // what it has saved before is its own
    // The session tells two runs with the same JobId apart. Once a session has taken the number,
    // its later files are let through without a request to the store.
    const std::pair<uint32_t, uint32_t> session(jcr ? jcr->VolSessionId : 0, jcr ? jcr->VolSessionTime : 0);
    {
        MutexGuard guard(objects_mutex_);
        auto owner = owners_.find(JobId);
        if (owner != owners_.end() && owner->second == session) return true;
    }
    // The mutex isn't held here, since the requests may be tried for minutes and other jobs need
    // it for each read and write.
    if (!take_number(JobId, std::to_string(static_cast<int32_t>(JobId)))) return false;
    MutexGuard guard(objects_mutex_);
    owners_[JobId] = session;
    return true;
}

std::unique_ptr<cloud_dev::OpenObject> cloud_dev::new_object(uint32_t JobId, const std::string& name, bool writes) {
    // Link and place live inside the object, and the writer or reader is built on them. Moving the
    // unique_ptr leaves their addresses as they are.
    auto object = std::make_unique<OpenObject>();
    object->place = place_of(JobId, name);
    object->link = link_for(object->place);
    if (writes) {
        object->writer = std::make_unique<ObjectWriter>(*object->link, object->place, first_part_size);
    } else {
        object->reader = std::make_unique<ObjectReader>(*object->link, object->place);
    }
    return object;
}

// Starts opening a file ahead of its cloud_open(), which takes the object over and waits for the
// result. Folders and empty paths are passed over, and a name that is already open or prepared is
// left alone.
void cloud_dev::cloud_prepare(uint32_t JobId, const char* path) {
    const std::string name = makeObjectName(JobId, path);
    if (name.empty() || is_whole_folder(path)) return;
    const Key key(get_jcr_from_tsd(), name);
    MutexGuard guard(objects_mutex_);
    if (objects_.contains(key)) return;
    std::unique_ptr<OpenObject> object = new_object(JobId, name, false);
    object->opening = std::async([reader = object->reader.get()] { return reader->open(false); });
    objects_[key] = std::move(object);
}

int cloud_dev::cloud_open(uint32_t JobId, const char* path, int mode) {
    const std::string name = makeObjectName(JobId, path);
    if (LogWanted(AL_DEBUG)) {
        LOGMSG(AL_DEBUG, "%s::cloud_open(%d,%s, %d).", device_class_, static_cast<int>(JobId), path, mode);
        LOGMSG(AL_DEBUG, "%s::makeObjectName %s succ.", device_class_, name.c_str());
    }
    if (name.empty()) return fail("a file without a name");
    const bool writes = mode == OPEN_WRITE_ONLY;
    // A shortened name ends in a digest and not in a slash, so it can no longer stand for
    // everything below the folder.
    if (!writes && is_whole_folder(path) && name.back() != '/') return fail("a folder with too long a name");

    const JCR* jcr = get_jcr_from_tsd();
    if (writes && !owns_number(JobId)) return -1;
    std::unique_ptr<OpenObject> object = writes ? nullptr : take_object(name);
    // Only an object whose opening hasn't been fetched yet can be used. One that was opened before
    // may have been read already, so a fresh one takes its place. A write always starts with a new
    // object.
    if (!object || !object->opening.valid()) object = new_object(JobId, name, writes);
    object->place.say("cloud_open", ")");
    if (!writes) {
        const bool is_open =
            object->opening.valid() ? object->opening.get() : object->reader->open(is_whole_folder(path));
        // What isn't there is told by the first read, so that the job can go on behind it.
        if (!is_open && !object->reader->is_only_object()) return fail(object->reader->error());
    }
    MutexGuard guard(objects_mutex_);
    std::swap(objects_[{jcr, name}], object); // one that was open before goes once the mutex is free
    guard.unlock();
    return 1;
}

int cloud_dev::cloud_write(uint32_t JobId, const char* path, const char* buffer, uint32_t length) {
    const std::string name = makeObjectName(JobId, path);
    if (LogWanted(AL_DEBUG)) {
        LOGMSG(AL_DEBUG, "%s::cloud_write(buffer len = %i), jobid= %d,pathname = %s.", device_class_,
               static_cast<int>(length), static_cast<int>(JobId), path);
    }
    OpenObject* object = getOssObject(name, "cloud_write");
    if (!object || !object->writer) return fail("the object isn't open for writing");
    if (!object->writer->write(buffer, length)) return fail(name + ": " + object->writer->error());
    // Either the whole buffer was taken or the call has failed; there is no partial count.
    return static_cast<int>(length);
}

int cloud_dev::cloud_read(uint32_t JobId, const char* path, char* buffer, uint32_t length) {
    const std::string name = makeObjectName(JobId, path);
    if (LogWanted(AL_DEBUG)) {
        LOGMSG(AL_DEBUG, "%s::cloud_read(%i), jobid= %d,pathname = %s.", device_class_, static_cast<int>(length),
               static_cast<int>(JobId), path);
    }
    OpenObject* object = getOssObject(name, "cloud_read");
    if (!object || !object->reader) return fail("the object isn't open for reading");
    int count = object->reader->read(buffer, length);
    return count < 0 ? fail(object->reader->error()) : count;
}

// False also when nothing is open for reading, so a false answer alone doesn't promise more data.
bool cloud_dev::cloud_ends(uint32_t JobId, const char* path) {
    const OpenObject* object = getOssObject(makeObjectName(JobId, path), "cloud_read");
    return object && object->reader && object->reader->is_at_end();
}

int cloud_dev::cloud_skip(uint32_t JobId, const char* path) {
    OpenObject* object = getOssObject(makeObjectName(JobId, path), "cloud_read");
    return object && object->reader && object->reader->skip() ? 1 : -1;
}

std::string cloud_dev::cloud_object(uint32_t JobId, const char* path) {
    const OpenObject* object = getOssObject(makeObjectName(JobId, path), "cloud_read");
    // Without an open reader the caller gets its own path back.
    return object && object->reader ? object->reader->current_name() : path;
}

int cloud_dev::cloud_close(uint32_t JobId, const char* path) {
    const std::string name = makeObjectName(JobId, path);
    if (LogWanted(AL_DEBUG)) {
        LOGMSG(AL_DEBUG, "%s::cloud_close(),jobid = %i,pathname = %s", device_class_, static_cast<int>(JobId), path);
    }
    // This look makes the log entry for a name that isn't open, which take_object() would pass
    // over in silence.
    if (!getOssObject(name, "cloud_close")) return fail("the object isn't open");
    std::unique_ptr<OpenObject> object = take_object(name);
    object->place.say("cloud_close", ")");
    if (!object->writer) return 1;
    // A file that became shorter while it was read comes again under the same name: the last one has to stay.
    Closing& closing = closing_of_job();
    // Waits from the oldest upload on until none with this name is left. Otherwise both versions
    // would be on their way at once, and the older could arrive last and stay. An error met on the
    // way, even of another file, fails this close.
    while (std::ranges::count(closing.names, name) > 0) {
        if (std::optional<std::string> error = wait_for_oldest(closing)) return fail(*error);
    }
    // Small files finish in the background while the job goes on to the next one; a larger one is
    // completed here, and its result is known on return.
    if (object->writer->is_small()) return complete_beside(std::move(object));
    return object->writer->complete() ? 1 : fail(name + ": " + object->writer->error());
}

// Waits for the first upload in the queue. errors, sizes and names run in step, one entry each per
// upload, so all three lose their front together and bytes shrinks by the same size.
std::optional<std::string> cloud_dev::wait_for_oldest(Closing& closing) {
    std::optional<std::string> error = closing.errors.front().get();
    closing.errors.pop_front();
    closing.bytes -= closing.sizes.front();
    closing.sizes.pop_front();
    closing.names.pop_front();
    return error;
}

cloud_dev::Closing& cloud_dev::closing_of_job() {
    MutexGuard guard(objects_mutex_);
    // Makes an empty entry at the first call of a job. The reference is used after the mutex is
    // free: entries of other jobs don't move it, and cloud_finish() takes it out at the end.
    return closing_[get_jcr_from_tsd()];
}

// Returns 1 before the object is stored. A failure shows up in a later cloud_close() or in
// cloud_finish(), which is why the error text carries the name of its file.
int cloud_dev::complete_beside(std::unique_ptr<OpenObject> object) {
    Closing& closing = closing_of_job();
    std::optional<std::string> error;
    // Two limits hold back the job: the number of uploads and the bytes in them. The new object
    // isn't counted yet, so the sum may go beyond twice first_part_size by the size of one small
    // object.
    while (!error && (closing.errors.size() >= Closing::MOST || closing.bytes > 2 * first_part_size)) {
        error = wait_for_oldest(closing);
    }
    if (error) return fail(*error);
    // Name and size are noted before the object moves into the task, after which this pointer is
    // empty.
    closing.names.push_back(object->place.name);
    closing.sizes.push_back(object->writer->size());
    closing.bytes += closing.sizes.back();
    // The task owns the object, so writer and link live until the upload is through.
    closing.errors.push_back(std::async([object = std::move(object)] {
        if (object->writer->complete()) return std::optional<std::string>();
        return std::optional(object->place.name + ": " + object->writer->error());
    }));
    return 1;
}

// Has to be called at the end of each job, since the results of the last uploads are told here.
// Taking the entry out of the map frees the mutex for other jobs during the wait.
int cloud_dev::cloud_finish(bool has_failed) {
    MutexGuard guard(objects_mutex_);
    auto node = closing_.extract(get_jcr_from_tsd());
    guard.unlock();
    std::optional<std::string> first_error;
    // Goes on after a failure until no upload is left, but only the first error is reported. A job
    // that closed no file has no entry and gets 1.
    while (node && !node.mapped().errors.empty()) {
        std::optional<std::string> error = wait_for_oldest(node.mapped());
        if (!first_error) first_error = error;
    }
    // The mark is looked for only after everything went well, because an earlier error already
    // tells why the job failed. It is empty if the job didn't take its number itself, as with one
    // that is run again.
    if (!has_failed && !first_error && node && !node.mapped().mark.empty() && !has_mark(node.mapped().mark)) {
        first_error = "objects of this job are gone: somebody, or a rule of the bucket " + bucket_ +
                      ", has removed them while it wrote";
    }
    return first_error ? fail(*first_error) : 1;
}

int cloud_dev::cloud_abandon(uint32_t JobId, const char* path) {
    // The object that comes back is destroyed at once, so a writer goes without complete(). A name
    // that isn't open is no error.
    take_object(makeObjectName(JobId, path));
    return 1;
}
