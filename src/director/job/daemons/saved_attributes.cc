// Takes the attributes, digests and restore objects of saved files from the storage daemon into the catalog. Every
// saved file passes here, so records are taken apart where they lie.
//
// A record, as message or in a spool file (there behind its length, a signed 32-bit number):
//
//    "UpdCat Job=<name> FileAttributes "
//    VolSessionId, VolSessionTime, FileIndex, Stream, length of the data     each 4 bytes, most significant first
//    the data
//
// The data of a file's attributes: "<FileIndex> <type> ", then name, attributes, link target and extended attributes,
// each with a NUL, then perhaps the number of the delta. A file waits in jcr->ar until its digest, or the next file, is
// there; meanwhile its texts lie in jcr->attr.
#include "director/job/daemon_links.h"
#include "director/job/files.h"
#include "director/job/jobs.h"
#include "findlib/streams.h"
#include "lib/core/system.h"
#include "lib/crypto/crypto.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/text/codec.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <charconv>
#include <cstring>
#include <string_view>
#include <utility>

namespace {

constexpr int HEADER_SIZE = 20;
constexpr int MAX_RECORD = MAX_SEND_LENGTH; // the storage daemon can't have sent a longer one
constexpr size_t READ_AHEAD = 1 << 20;

// The part of a record that is still to be read. Every reading function fails at its end and leaves it there.
struct Cursor {
    char* at;
    char* end;

    bool number(int32_t* value) { // and the blank behind it
        auto [rest, error] = std::from_chars(at, end, *value);
        if (error != std::errc() || rest == end || *rest != ' ') return false;
        at = const_cast<char*>(rest) + 1;
        return true;
    }
    bool text(char** start) { // and its NUL
        auto* nul = static_cast<char*>(memchr(at, 0, static_cast<size_t>(end - at)));
        if (!nul) return false;
        *start = at;
        at = nul + 1;
        return true;
    }
};

struct Record {
    int32_t FileIndex;
    int32_t Stream;
    Cursor data;
};

int32_t read_int32(const char* bytes) {
    uint32_t value;
    memcpy(&value, bytes, sizeof(value));
    return static_cast<int32_t>(__builtin_bswap32(value));
}

bool find_record(char* message, int32_t length, Record* record) {
    char* at = message;
    char* end = message + length;
    for (int word = 0; word < 3; word++) {
        at = static_cast<char*>(memchr(at, ' ', static_cast<size_t>(end - at)));
        if (!at) return false;
        at++;
    }
    if (end - at < HEADER_SIZE) return false;
    record->FileIndex = read_int32(at + 8);
    record->Stream = read_int32(at + 12);
    auto data_length = static_cast<uint32_t>(read_int32(at + 16));
    at += HEADER_SIZE;
    if (data_length > static_cast<size_t>(end - at)) return false;
    record->data = {at, at + data_length};
    return true;
}

JobId_t filed_under(const DirJcr* jcr) {
    return jcr->wjcr ? jcr->wjcr->JobId : jcr->JobId;
}

// A record that can't be read means a file that no restore would find.
void report_damage(DirJcr* jcr, const char* what) {
    Jmsg(jcr, M_FATAL, 0, "Damaged %s record from the Storage daemon.\n", what);
}

void store_waiting_file(DirJcr* jcr) {
    if (!jcr->cached_attribute) return;
    jcr->cached_attribute = false;
    if (!db_create_attributes_record(jcr, jcr->db, jcr->ar)) {
        Jmsg(jcr, M_FATAL, 0, "Attribute create error: ERR=%s", db_strerror(jcr->db));
    }
}

// --- The kinds of records -------------------------------------------------------------------------------------------

void take_file(DirJcr* jcr, POOLMEM*& message, const Record& record) {
    Cursor data = record.data;
    int32_t index;
    int32_t type;
    char* name;
    char* attributes;
    if (!data.number(&index) || !data.number(&type) || !data.text(&name) || !data.text(&attributes)) {
        report_damage(jcr, "attribute");
        return;
    }
    if (type == FT_TAKEN_BACK) {
        // Of the file that waits, the last good version stays the newest.
        if (static_cast<uint32_t>(record.FileIndex) == jcr->ar->FileIndex) jcr->cached_attribute = false;
        return;
    }
    store_waiting_file(jcr);
    uint32_t delta = 0;
    char* link;
    char* extended;
    if (type == FT_REG && data.text(&link) && data.text(&extended)) std::from_chars(data.at, data.end, delta);

    ATTR_DBR* ar = jcr->ar;
    *ar = {};
    ar->fname = name;
    ar->attr = attributes;
    ar->FileIndex = type == FT_DELETED ? 0 : static_cast<uint32_t>(record.FileIndex);
    ar->Stream = static_cast<uint32_t>(record.Stream);
    ar->FileType = static_cast<uint32_t>(type);
    ar->DeltaSeq = delta;
    ar->JobId = filed_under(jcr);
    jcr->cached_attribute = true;
    std::swap(message, jcr->attr); // the texts stay where they are
}

void take_object(DirJcr* jcr, const Record& record) {
    Cursor data = record.data;
    int32_t index;
    ROBJECT_DBR object;
    if (!data.number(&index) || !data.number(&object.object_type) || !data.number(&object.object_index) ||
        !data.number(&object.object_len) || !data.number(&object.object_full_len) ||
        !data.number(&object.object_compression) || !data.text(&object.plugin_name) ||
        !data.text(&object.object_name) || object.object_len < 0 || object.object_len > data.end - data.at) {
        report_damage(jcr, "restore object");
        return;
    }
    object.object = data.at;
    object.FileIndex = record.FileIndex;
    object.JobId = filed_under(jcr);
    if (!db_create_restore_object_record(jcr, jcr->db, &object)) {
        Jmsg(jcr, M_FATAL, 0, "Restore object create error. %s", db_strerror(jcr->db));
        jcr->cached_attribute = false;
    }
}

int digest_size(crypto_digest_t type) {
    switch (type) {
    case CRYPTO_DIGEST_MD5: return 16;
    case CRYPTO_DIGEST_SHA1: return 20;
    case CRYPTO_DIGEST_SHA256: return 32;
    case CRYPTO_DIGEST_SHA512: return 64;
    case CRYPTO_DIGEST_NONE: break;
    }
    return 0;
}

void take_digest(DirJcr* jcr, const Record& record, crypto_digest_t type) {
    ATTR_DBR* ar = jcr->ar;
    if (static_cast<uint32_t>(record.FileIndex) != ar->FileIndex) {
        Jmsg(jcr, M_WARNING, 0, "%s not same File=%d as attributes=%d\n", stream_to_ascii(record.Stream),
             record.FileIndex, ar->FileIndex);
        return;
    }
    int size = digest_size(type);
    if (record.data.end - record.data.at < size) {
        report_damage(jcr, "digest");
        return;
    }
    char digest[MAX_DIGEST_LENGTH];
    bin_to_base64(digest, sizeof(digest), record.data.at, size, true);
    if (jcr->cached_attribute) {
        ar->Digest = digest;
        ar->DigestType = type;
        store_waiting_file(jcr);
        ar->Digest = nullptr;
    } else if (!db_add_digest_to_file_record(jcr, jcr->db, ar->FileId, digest, type)) {
        Jmsg(jcr, M_ERROR, 0, "Catalog error updating file digest. %s", db_strerror(jcr->db));
    }
}

// Stores one record. The buffer may be exchanged for another one.
void update_attribute(DirJcr* jcr, POOLMEM*& message, int32_t length) {
    db_start_transaction(jcr, jcr->db);
    Record record;
    if (!find_record(message, length, &record)) {
        report_damage(jcr, "catalog");
        return;
    }
    switch (record.Stream) {
    case STREAM_UNIX_ATTRIBUTES:
    case STREAM_UNIX_ATTRIBUTES_EX: take_file(jcr, message, record); break;
    case STREAM_RESTORE_OBJECT: take_object(jcr, record); break;
    default:
        if (crypto_digest_t type = crypto_digest_stream_type(record.Stream); type != CRYPTO_DIGEST_NONE) {
            take_digest(jcr, record, type);
        }
    }
}

bool files_are_wanted(const DirJcr* jcr) {
    return !jcr->pool || jcr->pool->catalogfiles;
}

void end_cancelled(DirJcr* jcr) {
    if (!jcr->is_job_canceled()) return;
    jcr->cached_attribute = false;
    cancel_storage_daemon_job(jcr);
}

// --- Spool files ----------------------------------------------------------------------------------------------------

// "<folder>/<daemon>.attr.<job>.<number>.spool" is what a storage daemon calls the file of this job. Nothing else is
// read: the name comes from outside.
bool is_attribute_file_of(const DirJcr* jcr, std::string_view path) {
    std::string_view name = path.substr(path.rfind('/') + 1);
    constexpr std::string_view ending = ".spool";
    if (!name.ends_with(ending)) return false;
    name.remove_suffix(ending.size());
    size_t digits = name.find_last_not_of("0123456789");
    if (digits == name.npos || digits + 1 == name.size() || name[digits] != '.') return false;
    name = name.substr(0, digits);
    return name.ends_with(std::string(".attr.") + jcr->Job);
}

File open_attribute_file(const DirJcr* jcr, const char* path) {
    if (!is_attribute_file_of(jcr, path)) return nullptr;
    int fd = open(path, O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK);
    if (fd < 0) return nullptr;
    struct stat status;
    if (fstat(fd, &status) != 0 || !S_ISREG(status.st_mode)) {
        close(fd);
        return nullptr;
    }
    posix_fadvise(fd, 0, 0, POSIX_FADV_WILLNEED);
    File file(fdopen(fd, "rb"));
    if (!file) {
        close(fd);
        return nullptr;
    }
    setvbuf(file.get(), nullptr, _IOFBF, READ_AHEAD);
    return file;
}

// Reads the next record: its length, 0 at the end of the file, -1 when it is cut short.
int32_t read_record(FILE* file, POOL_MEM& buffer) {
    for (;;) {
        char head[4];
        size_t count = fread(head, 1, sizeof(head), file);
        if (count == 0 && !ferror(file)) return 0;
        int32_t length = count == sizeof(head) ? read_int32(head) : MAX_RECORD + 1;
        if (length > MAX_RECORD) return -1;
        if (length <= 0) continue; // a signal
        char* text = buffer.check_size(length + 1);
        if (fread(text, 1, static_cast<size_t>(length), file) != static_cast<size_t>(length)) return -1;
        text[length] = 0;
        return length;
    }
}

bool store_attribute_file(DirJcr* jcr, const char* path) {
    if (jcr->is_job_canceled() || !files_are_wanted(jcr) || !jcr->db) return false;
    File file = open_attribute_file(jcr, path);
    if (!file) return false;
    POOL_MEM record(PM_MESSAGE);
    int32_t length;
    bool is_empty = true;
    errno = 0;
    while ((length = read_record(file.get(), record)) > 0) {
        is_empty = false;
        update_attribute(jcr, *record.addr(), length);
        if (jcr->is_job_canceled() || (jcr->wjcr && jcr->wjcr->is_job_canceled())) return false;
    }
    if (length == 0) return !is_empty; // an empty one isn't the daemon's, which sends what it has, perhaps nothing
    berrno error;
    Jmsg(jcr, M_FATAL, 0, "fread attr spool error. ERR=%s\n",
         ferror(file.get()) ? error.bstrerror() : "the file is cut short");
    return false;
}

} // namespace

void catalog_update(DirJcr* jcr, BSOCK* socket) {
    if (!files_are_wanted(jcr)) return;
    if (!jcr->is_job_canceled()) {
        if (jcr->db) {
            update_attribute(jcr, socket->msg, socket->msglen);
        } else {
            std::string request = socket->msg;
            Jmsg(jcr, M_FATAL, 0, "Invalid Catalog Update; DB not open: %s", request.c_str());
            socket->fsend("1994 Invalid Catalog Update: %s", request.c_str());
        }
    }
    end_cancelled(jcr);
}

bool despool_attributes_from_file(DirJcr* jcr, const char* file) {
    bool complete = store_attribute_file(jcr, file);
    end_cancelled(jcr);
    return complete;
}
