// Verify jobs: the client's share is to report each file, with its status and its digest, to the director, which compares
// them with the catalog. The files are those on disk, or those that a backup has on its volumes.
//
//    file      <index> 1 <letters> <name>^@<stat packet>^@<link target>^@^@    the last NUL only behind a link
//    digest    <index> <stream> <digest> *<kind>-<index>*                      behind its file
//
// The letters say what the director compares. They come from the file set, behind a "V".
#include <cstring>
#include <string>
#include <string_view>

#include "filed/filed.h"
#include "filed/restore/restore.h"
#include "findlib/attribs.h"
#include "lib/messages/report.h"
#include "lib/text/codec.h"
#include "lib/text/scan.h"
#include "lib/text/shown_name.h"

// Runs a Verify job from the director's command to the end of data signal. verify_cmd() picks one
// of two sources by level. For files on disk, find_files() hands each one to verify_file(), which
// filters it, numbers it and sends its line, then its digest. For files on volumes, records arrive
// from the storage daemon and verify_record() holds each file's line back in a SavedFile until the
// next file, a digest or the end releases it. Both paths number files through jcr->JobFiles, which
// send_digest_line() reads again, so a digest has to be sent before the next file is counted.
static constexpr char VOLUME_LETTERS[] = "pinsug5"; // a volume's records don't tell what the file set asked for
static constexpr int64 LONG_WORK = 64 << 20;        // bytes to digest, for which the lines before don't wait

static bool has_target(int type) {
    return type == FT_LNK || type == FT_LNKSAVED;
}

// --- Lines ----------------------------------------------------------------------------------------------------------

static bool send_file_line(FD_JCR* jcr, uint32_t index, const char* letters, const char* name, const char* packet,
                           const char* target) {
    // Zero bytes are passed through %c, since one inside the format string would end it. Without a
    // target the third text is simply empty.
    BSOCK* dir = jcr->dir_bsock;
    constexpr int stream = STREAM_UNIX_ATTRIBUTES;
    const bool sent = target
                          ? dir->fsend("%d %d %s %s%c%s%c%s%c", index, stream, letters, name, 0, packet, 0, target, 0)
                          : dir->fsend("%d %d %s %s%c%s%c%c", index, stream, letters, name, 0, packet, 0, 0);
    // A failure after the job was cancelled is not reported as a network error; the caller still
    // gets false and stops.
    if (!sent && !jcr->is_job_canceled()) {
        Jmsg(jcr, M_FATAL, 0, "Network error in send to Director: ERR=%s\n", dir->bstrerror());
    }
    return sent;
}

static void send_digest_line(FD_JCR* jcr, int stream, const char* digest, int length) {
    // Base64 makes four characters out of three bytes, so twice the largest digest leaves room for
    // the text and its zero byte.
    char text[CRYPTO_DIGEST_MAX_SIZE * 2];
    bin_to_base64(text, sizeof(text), digest, length, true);
    // The digest gets the number of the file counted last, not one handed in. Counting another
    // file before this call would attach it to the wrong file.
    const uint32_t index = jcr->JobFiles;
    jcr->dir_bsock->fsend("%d %d %s *%s-%d*", index, stream, text,
                          crypto_digest_name(crypto_digest_stream_type(stream)), index);
}

static uint32_t count_file(FD_JCR* jcr, const char* name) {
    // Number and name change under one lock, so whoever reads them under the same lock never finds
    // the new number beside the old name.
    jcr->lock();
    const uint32_t index = ++jcr->JobFiles;
    pm_strcpy(jcr->last_fname, name);
    jcr->unlock();
    return index;
}

// --- Files on disk --------------------------------------------------------------------------------------------------

static bool not_reached(FD_JCR* jcr, const FF_PKT* ff, checked_format<const char*, const char*> message) {
    berrno error;
    Jmsg(jcr, M_NOTSAVED, 1, message, shown_name(ff->fname), error.bstrerror(ff->ff_errno));
    ++jcr->JobErrors;
    return false;
}

static bool skipped(FD_JCR* jcr, const FF_PKT* ff, checked_format<const char*> message) {
    Jmsg(jcr, M_SKIPPED, 1, message, shown_name(ff->fname));
    return false;
}

// Whether the file is reported: what a backup saves, or it would seem new or missing.
static bool judge(FD_JCR* jcr, FF_PKT* ff) {
    switch (ff->type) {
    // Devices and other special files pass on the left side. For a socket skipped() writes the
    // message, and its false becomes the result.
    case FT_SPEC: return !S_ISSOCK(ff->statp.st_mode) || skipped(jcr, ff, "     Socket file skipped: %s\n");
    case FT_LNKSAVED:
    case FT_REGE:
    case FT_REG:
    case FT_LNK:
    case FT_RAW:
    case FT_FIFO:
    case FT_DIREND:
    case FT_REPARSEPT:
    case FT_JUNCTIONPT: return true;
    // Here and in the next three cases the result of skipped() is dropped on purpose: only the
    // entries are left out, and the break leads to the lines that still report the directory.
    case FT_RECURSEOFF: skipped(jcr, ff, "     Recursion turned off. Directory skipped: %s\n"); break;
    case FT_FSCHANGE: skipped(jcr, ff, "     File system change prohibited. Directory skipped: %s\n"); break;
    case FT_BADFSTYPE: skipped(jcr, ff, "     Disallowed filesystem. Directory skipped: %s\n"); break;
    case FT_BADDRIVETYPE: skipped(jcr, ff, "     Disallowed drive type. Directory skipped: %s\n"); break;
    case FT_ACCESSERR: return not_reached(jcr, ff, "     Could not access %s: ERR=%s\n");
    case FT_LINKERR: return not_reached(jcr, ff, "     Could not follow link %s: ERR=%s\n");
    case FT_STATERR: return not_reached(jcr, ff, "     Could not stat %s: ERR=%s\n");
    case FT_OPENERR: return not_reached(jcr, ff, "     Could not open directory %s: ERR=%s\n");
    case FT_UNCHANGED:
    case FT_DIRUNCHANGED: return skipped(jcr, ff, "     Unchanged file skipped: %s\n");
    case FT_ARCHIVE: return skipped(jcr, ff, "     Archive file skipped: %s\n");
    case FT_RESTORE_FIRST:
    case FT_PLUGIN_CONFIG: return false;
    default:
        Jmsg(jcr, M_NOTSAVED, 0, "     Unknown file type %d: %s\n", ff->type, shown_name(ff->fname));
        ++jcr->JobErrors;
        return false;
    }
    // report_file() takes the name from ff->link for this type, so the type must be changed before
    // the line is built.
    ff->type = FT_DIREND; // the directory itself, without its entries
    return true;
}

static bool is_directory(int type) {
    return type == FT_DIREND || type == FT_REPARSEPT || type == FT_JUNCTIONPT;
}

static bool report_file(FD_JCR* jcr, FF_PKT* ff) {
    char packet[STAT_PACKET_SIZE];
    encode_stat(packet, &ff->statp, sizeof(ff->statp), ff->LinkFI, STREAM_NONE);
    const uint32_t index = count_file(jcr, ff->fname);
    ff->FileIndex = static_cast<int32_t>(index);
    // Only the line carries the shortened name. count_file() has had the full one, and
    // unstrip_path() puts it back before verify_file() goes on to digest the same file.
    strip_path(ff); // to the name that a backup gives it
    const bool sent = send_file_line(jcr, index, ff->VerifyOpts, is_directory(ff->type) ? ff->link : ff->fname, packet,
                                     has_target(ff->type) ? ff->link : nullptr);
    unstrip_path(ff);
    return sent;
}

// Runs after the file's own line is sent. If no digest can be set up or the content can't be read,
// the director gets the file without a digest and the walk goes on.
static void report_digest(FD_JCR* jcr, FF_PKT* ff, int stream) {
    Digest* digest = new_file_digest(jcr, stream);
    if (!digest) return;
    // Lines may still be gathered in the buffer at this point. From 67108864 bytes (64 MiB) on
    // they are sent first, so that the director has them while the reading takes its time.
    if (ff->statp.st_size >= LONG_WORK) jcr->dir_bsock->flush();
    char bytes[CRYPTO_DIGEST_MAX_SIZE];
    // Goes in as the room available and comes back as the length of this digest, which is what
    // gets encoded.
    uint32_t length = sizeof(bytes);
    if (digest_file(jcr, ff, digest) != 0) {
        ++jcr->JobErrors;
    } else if (crypto_digest_finalize(digest, reinterpret_cast<uint8_t*>(bytes), &length)) {
        send_digest_line(jcr, stream, bytes, static_cast<int>(length));
    }
    crypto_digest_free(digest);
}

// The result is 1 for a file that is passed over as well as for one reported, and 0 only if the
// job is cancelled or a line can't be sent. A digest that fails doesn't change it.
static int verify_file(JCR* job, FF_PKT* ff, bool) {
    FD_JCR* jcr = fd(job);
    if (jcr->is_job_canceled()) return 0;
    if (ff->type == FT_DIRSTART) return 1; // it comes again after its entries
    ++jcr->num_files_examined;
    if (!judge(jcr, ff)) return 1;
    if (!report_file(jcr, ff)) return 0;
    const int stream = choose_digest(ff->flags);
    // Folders, symbolic links and devices have no content to digest. An FT_LNKSAVED entry can be a
    // regular file by its mode, so it is excluded by type.
    if (ff->type != FT_LNKSAVED && S_ISREG(ff->statp.st_mode) && stream != STREAM_NONE) report_digest(jcr, ff, stream);
    return 1;
}

static void do_verify(FD_JCR* jcr) {
    jcr->setJobStatus(JS_RUNNING);
    set_find_options(jcr->ff, jcr->incremental, jcr->mtime);
    // The lines of the whole walk are gathered; stop_gathering() has to come before verify_cmd()
    // signals the end of data.
    jcr->dir_bsock->start_gathering();
    find_files(jcr, jcr->ff, verify_file, nullptr);
    jcr->dir_bsock->stop_gathering();
    jcr->setJobStatus(JS_TERMINATED);
}

// --- Files on volumes -----------------------------------------------------------------------------------------------

namespace {

// A file whose line waits: a later record may still take it back.
struct SavedFile {
    int32_t record_index = 0; // in the backup; 0: none waits
    int type;
    uint32_t index; // in the lines
    std::string name, packet, target;
};

} // namespace

// "<index> <type> <name>^@<stat packet>^@<link target>^@..."
static bool unpack_file(std::string_view record, SavedFile& file) {
    // The view has no zero byte of its own at its end, so the two numbers are scanned in a short
    // terminated copy.
    const std::string head(record.substr(0, 40));
    int32_t index;
    if (bsscanf(head.c_str(), "%d %d", &index, &file.type) != 2) return false;
    record.remove_prefix(record.find(' ') + 1);
    // Both numbers are now cut off: "12 3 /etc/hosts" becomes "3 /etc/hosts" and then
    // "/etc/hosts". If the second space is missing, the record becomes empty instead of being cut
    // beyond its end.
    record.remove_prefix(std::min(record.find(' '), record.size() - 1) + 1);
    for (std::string* text : {&file.name, &file.packet, &file.target}) {
        const size_t end = record.find('\0');
        text->assign(record.substr(0, end));
        // Only the link target may run to the end of the record without a zero byte. A name or
        // stat packet that does so makes the record invalid. Whatever follows the target is
        // ignored.
        if (end == record.npos) return text == &file.target;
        record.remove_prefix(end + 1);
    }
    return true;
}

static bool send_waiting(FD_JCR* jcr, SavedFile& file) {
    if (file.record_index == 0) return true;
    // Cleared before sending, so that a file goes out at most once, even if sending fails.
    file.record_index = 0;
    return send_file_line(jcr, file.index, VOLUME_LETTERS, file.name.c_str(), file.packet.c_str(),
                          has_target(file.type) ? file.target.c_str() : nullptr);
}

static bool take_file(FD_JCR* jcr, const RecordHead& head, SavedFile& waiting) {
    const BSOCK* sd = jcr->store_bsock;
    SavedFile file;
    if (!unpack_file({sd->msg, static_cast<size_t>(sd->msglen)}, file)) {
        Jmsg(jcr, M_FATAL, 0, "Error scanning record header: %s\n", sd->msg);
        return false;
    }
    if (file.type == FT_TAKEN_BACK) {
        // Matched by the index in the backup, not by the number in the lines. If the waiting file
        // is another one, or none waits, the record has no effect.
        if (waiting.record_index == head.file_index) waiting.record_index = 0;
        return true;
    }
    // The file before can no longer be taken back once a new one arrives. Sending it before the
    // new one is counted and stored keeps the lines in order.
    if (!send_waiting(jcr, waiting)) return false;
    ++jcr->num_files_examined;
    file.index = count_file(jcr, file.name.c_str());
    // A deleted file is reported with index 0, though count_file() has used up a number for it.
    if (file.type == FT_DELETED) file.index = 0;
    file.record_index = head.file_index;
    waiting = std::move(file);
    return true;
}

static bool take_digest(FD_JCR* jcr, int stream, int length) {
    const BSOCK* sd = jcr->store_bsock;
    // A longer record is accepted and only its first `length` bytes are used: 16 for MD5, 64 for
    // SHA-512.
    if (sd->msglen < length) {
        Jmsg(jcr, M_FATAL, 0, "Damaged %s record from the Storage daemon.\n", stream_to_ascii(stream));
        return false;
    }
    send_digest_line(jcr, stream, sd->msg, length);
    return true;
}

static bool verify_record(FD_JCR* jcr, const RecordHead& head, SavedFile& waiting) {
    switch (head.stream) {
    case STREAM_UNIX_ATTRIBUTES:
    case STREAM_UNIX_ATTRIBUTES_EX: return take_file(jcr, head, waiting);
    // The waiting line goes out first because a digest stands behind its file. From then on
    // nothing waits, and the file can't be taken back any more.
    case STREAM_MD5_DIGEST: return send_waiting(jcr, waiting) && take_digest(jcr, head.stream, 16);
    case STREAM_SHA1_DIGEST: return send_waiting(jcr, waiting) && take_digest(jcr, head.stream, 20);
    case STREAM_SHA256_DIGEST: return send_waiting(jcr, waiting) && take_digest(jcr, head.stream, 32);
    case STREAM_SHA512_DIGEST: return send_waiting(jcr, waiting) && take_digest(jcr, head.stream, 64);
    case STREAM_RESTORE_OBJECT:
        // A restore object uses up a number but sends no line; passing the last name leaves it as
        // it is. A waiting file goes on waiting.
        count_file(jcr, jcr->last_fname);
        ++jcr->num_files_examined;
        return true;
    // File data and other streams are passed over without releasing the waiting file, so it can
    // still be taken back after its data.
    default: return true;
    }
}

static void do_verify_volume(FD_JCR* jcr) {
    BSOCK* sd = jcr->store_bsock;
    jcr->setJobStatus(JS_RUNNING);
    if (!sd->set_buffer_size(me->max_network_buffer_size, 2)) {
        jcr->setJobStatus(JS_FATAL_ERROR);
        return;
    }
    jcr->buf_size = sd->msglen;
    jcr->dir_bsock->start_gathering();
    SavedFile waiting;
    RecordHead head;
    Received received;
    bool ok = true;
    while (ok && (received = receive_record(jcr, &head)) == Received::record) ok = verify_record(jcr, head, waiting);
    // The last file has no successor to release it, so it is sent here, but only if the records
    // ended regularly. After an error it stays unsent and the job ends with JS_ERROR_TERMINATED.
    ok = ok && received == Received::end_of_data && send_waiting(jcr, waiting);
    jcr->dir_bsock->stop_gathering();
    jcr->setJobStatus(ok ? JS_TERMINATED : JS_ERROR_TERMINATED);
}

static bool run_volume_session(FD_JCR* jcr) {
    BSOCK* sd = jcr->store_bsock;
    if (!sd) {
        Jmsg(jcr, M_FATAL, 0, "Storage command not issued before Verify.\n");
        return false;
    }
    // The heartbeat starts only once the session is open, so this early return has nothing to
    // stop.
    if (!open_sd_read_session(jcr)) return false;
    start_dir_heartbeat(jcr);
    do_verify_volume(jcr);
    stop_dir_heartbeat(jcr);
    sd->fsend("read close session %d\n", jcr->Ticket);
    // The answer to the close is taken off the connection before the terminate signal; its content
    // isn't looked at. The result of the verification is in the job status, not in the return
    // value.
    bget_msg(sd);
    sd->signal(BNET_TERMINATE);
    return true;
}

// --- The command ----------------------------------------------------------------------------------------------------

namespace {

struct Level {
    const char* word;
    int letter;
};
constexpr Level levels[] = {{"init", L_VERIFY_INIT},
                            {"catalog", L_VERIFY_CATALOG},
                            {"volume", L_VERIFY_VOLUME_TO_CATALOG},
                            {"data", L_VERIFY_DATA},
                            {"disk_to_catalog", L_VERIFY_DISK_TO_CATALOG}};

} // namespace

// Upper and lower case are alike, so "Volume" finds "volume". Null for an unknown word; otherwise
// a pointer into the constant table.
static const Level* find_level(const char* word) {
    for (const Level& level : levels) {
        if (strcasecmp(level.word, word) == 0) return &level;
    }
    return nullptr;
}

bool verify_cmd(FD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    const std::string line = dir->msg; // every answer takes its place
    jcr->setJobType(JT_VERIFY);
    // Room for the 30 characters that the scan accepts and the zero byte.
    char word[31];
    if (bsscanf(line.c_str(), "verify level=%30s", word) != 1) {
        dir->fsend("2994 Bad verify command: %s\n", line.c_str());
        return false;
    }
    const Level* level = find_level(word);
    if (!level) {
        dir->fsend("2994 Bad verify level: %s\n", line.c_str());
        return false;
    }
    jcr->setJobLevel(level->letter);
    dir->fsend("2000 OK verify\n");
    generate_daemon_event(jcr, "JobStart");
    // The letter itself travels in the pointer argument; it is no address.
    generate_plugin_event(jcr, bEventLevel, reinterpret_cast<void*>(static_cast<uintptr_t>(level->letter)));
    generate_plugin_event(jcr, bEventStartVerifyJob);

    if (level->letter == L_VERIFY_DATA) {
        dir->fsend("2994 Bad verify level: %s\n", line.c_str());
        return false;
    }
    if (level->letter == L_VERIFY_VOLUME_TO_CATALOG) {
        if (!run_volume_session(jcr)) return false;
    } else {
        do_verify(jcr);
    }
    dir->signal(BNET_EOD);
    generate_plugin_event(jcr, bEventEndVerifyJob);
    return false;
}
