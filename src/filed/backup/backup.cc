// A backup: the director's command, the append session on the storage daemon, and what becomes of each file that the
// walk meets. A file's records are made in send_attrs.cc and send_data.cc.
#include <cerrno>
#include <cstring>
#include <memory>

#include <fcntl.h>
#include <sys/stat.h>

#include "filed/acl.h"
#include "filed/backup/later_files.h"
#include "filed/backup/missed_files.h"
#include "filed/backup/send_data.h"
#include "filed/progress.h"
#include "findlib/linked_folders.h"
#include "findlib/read_ahead.h"
#include "lib/core/system.h"
#include "lib/job/time_limits.h"
#include "lib/messages/report.h"
#include "lib/text/scan.h"
#include "lib/text/shown_name.h"

// For a FIFO that nobody writes, and for all files together that somebody must give up first.
static constexpr uint32_t OPEN_SECONDS = 60;

// --- What becomes of a file -----------------------------------------------------------------------------------------

enum class Verdict { left_out, saved, saved_with_data };

static Verdict not_saved(FD_JCR* jcr, const FF_PKT* ff, checked_format<const char*, const char*> message) {
    berrno error;
    Jmsg(jcr, M_NOTSAVED, 0, message, shown_name(ff->fname), error.bstrerror(ff->ff_errno));
    ++jcr->JobErrors;
    return Verdict::left_out;
}

// A directory that the walk doesn't descend is saved itself.
static Verdict saved_without_entries(FF_PKT* ff) {
    ff->type = FT_DIREND;
    return Verdict::saved;
}

static Verdict judge(FD_JCR* jcr, FF_PKT* ff) {
    const char* name = shown_name(ff->fname);
    switch (ff->type) {
    case FT_REGE:
    case FT_REG:
    case FT_RAW: return Verdict::saved_with_data;
    case FT_SPEC:
        if (!S_ISSOCK(ff->statp.st_mode)) return Verdict::saved;
        Jmsg(jcr, M_SKIPPED, 0, "     Socket file skipped: %s\n", name);
        return Verdict::left_out;
    case FT_LNKSAVED:
    case FT_LNK:
    case FT_FIFO:
    case FT_DIREND:
    case FT_REPARSEPT:
    case FT_JUNCTIONPT:
    case FT_DELETED:
    case FT_RESTORE_FIRST:
    case FT_PLUGIN_CONFIG: return Verdict::saved;
    case FT_UNCHANGED:
    case FT_DIRUNCHANGED: Jmsg(jcr, M_SKIPPED, 0, "     Unchanged file skipped: %s\n", name); return Verdict::left_out;
    case FT_ARCHIVE: Jmsg(jcr, M_NOTSAVED, 0, "     Archive file not saved: %s\n", name); return Verdict::left_out;
    case FT_ACCESSERR: return not_saved(jcr, ff, "     Could not access \"%s\": ERR=%s\n");
    case FT_LINKERR: return not_saved(jcr, ff, "     Could not follow link \"%s\": ERR=%s\n");
    case FT_STATERR: return not_saved(jcr, ff, "     Could not stat \"%s\": ERR=%s\n");
    case FT_OPENERR: return not_saved(jcr, ff, "     Could not open directory \"%s\": ERR=%s\n");
    case FT_RECURSEOFF:
        Jmsg(jcr, M_INFO, 0, "     Recursion turned off. Will not descend from %s into %s\n", shown_name(ff->top_fname),
             name);
        return saved_without_entries(ff);
    case FT_FSCHANGE:
        if (!is_in_fileset(ff)) {
            Jmsg(jcr, M_INFO, 0, "     %s is a different filesystem. Will not descend from %s into it.\n", name,
                 shown_name(ff->top_fname));
        }
        return saved_without_entries(ff);
    case FT_BADFSTYPE:
        Jmsg(jcr, M_INFO, 0, "     Disallowed filesystem. Will not descend from %s into %s\n",
             shown_name(ff->top_fname), name);
        return saved_without_entries(ff);
    case FT_BADDRIVETYPE:
        Jmsg(jcr, M_INFO, 0, "     Disallowed drive type. Will not descend into %s\n", name);
        return Verdict::saved;
    default:
        Jmsg(jcr, M_NOTSAVED, 0, "     Unknown file type %d; not saved: %s\n", ff->type, name);
        ++jcr->JobErrors;
        return Verdict::left_out;
    }
}

// --- Digests --------------------------------------------------------------------------------------------------------

namespace {

struct FileDigest {
    FileDigest() = default;
    ~FileDigest() { drop(); }
    FileDigest(const FileDigest&) = delete;
    FileDigest& operator=(const FileDigest&) = delete;

    void drop() {
        crypto_digest_free(digest);
        digest = nullptr;
    }

    Digest* digest = nullptr;
    int stream = STREAM_NONE;
};

} // namespace

static void start_digest(FD_JCR* jcr, FileDigest& file) {
    if (file.stream != STREAM_NONE) file.digest = new_file_digest(jcr, file.stream);
}

static bool send_digests(FD_JCR* jcr, FF_PKT* ff, FileDigest& file) {
    if (file.digest) {
        uint8_t bytes[CRYPTO_DIGEST_MAX_SIZE];
        uint32_t length = sizeof(bytes);
        if (!crypto_digest_finalize(file.digest, bytes, &length)) {
            Jmsg(jcr, M_FATAL, 0, "An error occurred finalizing signing the stream.\n");
            return false;
        }
        const char* text = reinterpret_cast<const char*>(bytes);
        ff_pkt_set_link_digest(ff, file.stream, text, length);
        if (!send_record(jcr, ff->FileIndex, file.stream, text, length)) return false;
    }
    if (ff->type != FT_LNKSAVED || !ff->digest) return true;
    return send_record(jcr, ff->FileIndex, ff->digest_stream, ff->digest, ff->digest_len);
}

// --- Data -----------------------------------------------------------------------------------------------------------

static bool has_data_to_read(const FF_PKT* ff) {
    switch (ff->type) {
    case FT_RAW:
    case FT_FIFO:
    case FT_REPARSEPT:
    case FT_JUNCTIONPT: return true;
    case FT_DIREND:
        if (!is_portable_backup(&ff->bfd)) return true;
        break;
    case FT_LNKSAVED: break;
    default:
        if (S_ISREG(ff->statp.st_mode) && ff->statp.st_size > 0) return true;
    }
    return ff->cmd_plugin && !ff->no_read;
}

static bool open_within(FD_JCR* jcr, FF_PKT* ff, uint64 flags, uint32_t seconds = OPEN_SECONDS) {
    btimer_t* timer = start_thread_timer(jcr, pthread_self(), seconds);
    bool ok = open_current_file(ff, flags) >= 0;
    stop_thread_timer(timer);
    return ok;
}

// The file is under a lease, mostly of a file server's client, which the system has asked to give it back. Waits for it at
// the end of the job, when all others have been asked too, and no longer than for one of them.
static bool open_leased(FD_JCR* jcr, FF_PKT* ff) {
    LaterFiles& later = *jcr->later_files;
    if (!later.walk_is_over) return false;
    const auto now = std::chrono::steady_clock::now();
    if (later.wait_until == later.wait_until.min()) later.wait_until = now + std::chrono::seconds(OPEN_SECONDS);
    const auto left = std::chrono::ceil<std::chrono::seconds>(later.wait_until - now).count();
    return left > 0 && open_within(jcr, ff, O_NOFOLLOW, static_cast<uint32_t>(left));
}

// Opens ff->bfd. A regular file may have another one in its place by now: then `ff->statp` becomes that one's, and
// `*replaced` is set. A link, a FIFO or a device that has taken the place is kept out.
static bool open_file(FD_JCR* jcr, FF_PKT* ff, bool* replaced) {
    BFILE* bfd = &ff->bfd;
    bfd->reparse_point = ff->type == FT_REPARSEPT || ff->type == FT_JUNCTIONPT;
    if (ff->type == FT_FIFO) return open_within(jcr, ff, 0);
    if (bfd->cmd_plugin || !S_ISREG(ff->statp.st_mode)) return open_current_file(ff, 0) >= 0;

    const bool is_known = ff->opened_file >= 0;
    bool ok = open_current_file(ff, O_NOFOLLOW | O_NONBLOCK) >= 0;
    if (!ok && bfd->berrno == EWOULDBLOCK) ok = open_leased(jcr, ff);
    if (!ok || is_known) return ok;
    struct stat now;
    if (fstat(bfd->fid, &now) != 0 || !S_ISREG(now.st_mode)) {
        bclose(bfd);
        bfd->berrno = ESTALE;
        return false;
    }
    *replaced = now.st_ino != ff->statp.st_ino || now.st_dev != ff->statp.st_dev;
    ff->statp = now;
    return true;
}

static bool may_have_acl(const FF_PKT* ff) {
    return ff->flags & FO_SAVE_ACL && ff->type != FT_LNK;
}

// Whether a file server has deleted the open file since, as when another host has put a new one in its place.
static bool is_stale(FD_JCR* jcr, const FF_PKT* ff) {
    std::string_view names;
    return ff->flags & (FO_SAVE_ACL | FO_SAVE_XATTR) && !ff->bfd.cmd_plugin && !attribute_names(jcr, ff, names) &&
           errno == ESTALE;
}

// Of an open file, through its descriptor: what stands under its name by then may be another one. False after a warning:
// some of it can't be read.
static bool read_acl_and_xattrs(FD_JCR* jcr, const FF_PKT* ff) {
    if (ff->cmd_plugin) return true;
    const int lists = may_have_acl(ff) ? read_acl(jcr, ff) : bacl_exit_ok;
    passes(jcr, lists, jcr->acl_data->nr_errors);
    const int attributes = ff->flags & FO_SAVE_XATTR ? read_xattrs(jcr, ff) : bxattr_exit_ok;
    passes(jcr, attributes, jcr->xattr_data->nr_errors);
    return lists == bacl_exit_ok && attributes == bxattr_exit_ok;
}

static bool save_acl_and_xattrs(FD_JCR* jcr, FF_PKT* ff) {
    if (ff->cmd_plugin) return true;
    if (may_have_acl(ff) && build_acl_streams(jcr, ff) != bacl_exit_ok) return false;
    return !(ff->flags & FO_SAVE_XATTR) || build_xattr_streams(jcr, ff) == bxattr_exit_ok;
}

static Sent save_data(FD_JCR* jcr, FF_PKT* ff, int stream, FileDigest& digest) {
    Sent sent;
    if (is_small_file(jcr, ff)) {
        sent = send_small_file(jcr, stream, ff, digest.stream);
        if (sent == Sent::whole) digest.stream = STREAM_NONE; // it is on its way
    } else {
        start_digest(jcr, digest);
        sent = send_data(jcr, stream, ff, digest.digest);
    }
    if (sent == Sent::whole && ff->flags & FO_CHANGE_CHECK) has_file_changed(jcr, ff);
    if (sent == Sent::whole && !save_acl_and_xattrs(jcr, ff)) sent = Sent::failed;
    if (bclose(&ff->bfd) == 0 || sent != Sent::whole) return sent;
    // Only now a plug-in knows that its program failed.
    ff->ff_errno = ff->bfd.berrno;
    not_saved(jcr, ff, "     Could not read all of \"%s\": ERR=%s.\n");
    return Sent::cut;
}

// --- Files that weren't there to be read ----------------------------------------------------------------------------

static void miss_file(FD_JCR* jcr, const FF_PKT* ff) {
    jcr->missed_files->add(ff, jcr->incremental ? jcr->mtime : 0);
}

static void keep_unreadable(JCR* jcr, FF_PKT* ff) {
    accurate_keep_unreadable(jcr, ff);
    miss_file(fd(jcr), ff);
}

static void keep_missed_files(FD_JCR* jcr) {
    if (!jcr->is_job_canceled() && !jcr->missed_files->store(jcr->Job)) {
        berrno error;
        Jmsg(jcr, M_WARNING, 0, "Could not keep the list of files that the next job has to save. ERR=%s\n",
             error.bstrerror());
    }
    free_missed_files(jcr);
}

// --- One file -------------------------------------------------------------------------------------------------------

static bool ends_with_attributes(int type) {
    return type == FT_RESTORE_FIRST || type == FT_PLUGIN_CONFIG || type == FT_DELETED;
}

// For a file with several names: the next one is saved whole, since this one's data aren't the file's.
static constexpr int SAVE_NEXT_NAME = -1;

// The result for a file whose data can't be read tonight. It has no record: one without its data would hide the last good
// version from every restore, and that there is something to save from the next accurate job.
static int without_data(FD_JCR* jcr, FF_PKT* ff) {
    accurate_keep_listed(jcr, ff);
    miss_file(jcr, ff);
    return ff->linked ? SAVE_NEXT_NAME : 1;
}

// Whether an earlier job has saved the file, as far as is known here.
static bool has_earlier_version(const FD_JCR* jcr, const FF_PKT* ff) {
    if (jcr->accurate) return ff->accurate_found;
    return jcr->incremental && created_before(ff, jcr->mtime);
}

// Its list or an attribute can't be read, as when a file server has just gone: a program would come back without its
// capabilities, a private file without its list. So the last good version stays the newest, if there is one, and the next
// job saves the file in any case.
static bool leave_out_without_rights(FD_JCR* jcr, FF_PKT* ff) {
    jcr->missed_files->add(ff, 0);
    if (!has_earlier_version(jcr, ff)) return false;
    Jmsg(jcr, M_NOTSAVED, 0, "     Not saved, since its rights or attributes can't be read: %s\n",
         shown_name(ff->fname));
    ++jcr->JobErrors;
    accurate_keep_listed(jcr, ff);
    return true;
}

static int save_records(FD_JCR* jcr, FF_PKT* ff, FileDigest& digest, int tries = 3);

// What was sent isn't the file: takes it back, and tries again if the file has only changed meanwhile.
static int save_again(FD_JCR* jcr, FF_PKT* ff, FileDigest& digest, Sent sent, int tries) {
    if (!withdraw_attributes(jcr, ff)) return 0;
    if (sent == Sent::stale) {
        if (tries > 1) {
            bmicrosleep(0, 100'000); // the program that has emptied it may not have written yet
            digest.drop();
            return save_records(jcr, ff, digest, tries - 1);
        }
        Jmsg(jcr, M_NOTSAVED, 0, "     \"%s\" became shorter or was replaced each time it was read.\n",
             shown_name(ff->fname));
        ++jcr->JobErrors;
    }
    return without_data(jcr, ff);
}

// Sends all records of the file. The result is that of save_file.
static int save_records(FD_JCR* jcr, FF_PKT* ff, FileDigest& digest, int tries) {
    // Opened first, so that the attributes are those of the data that follow, whatever becomes of the name meanwhile.
    const bool has_data = !ends_with_attributes(ff->type) && has_data_to_read(ff);
    bool replaced = false;
    if (has_data && !open_file(jcr, ff, &replaced)) {
        if (ff->bfd.berrno == EWOULDBLOCK && !jcr->later_files->walk_is_over) {
            jcr->later_files->places.push_back(place_of(ff));
            return ff->linked ? SAVE_NEXT_NAME : 1;
        }
        ff->ff_errno = ff->bfd.berrno;
        not_saved(jcr, ff, "     Cannot open \"%s\": ERR=%s.\n");
        return without_data(jcr, ff);
    }
    forget_attribute_names(jcr);
    if (has_data && tries > 1 && is_stale(jcr, ff)) {
        bclose(&ff->bfd);
        return save_records(jcr, ff, digest, tries - 1);
    }
    if (!ends_with_attributes(ff->type) && !read_acl_and_xattrs(jcr, ff) && leave_out_without_rights(jcr, ff)) {
        bclose(&ff->bfd);
        return ff->linked ? SAVE_NEXT_NAME : 1;
    }
    if (has_huge_holes(ff)) ff->flags |= FO_SPARSE_DATA;
    int data_stream;
    if (!encode_and_send_attributes(jcr, ff, data_stream)) {
        bclose(&ff->bfd);
        return 0;
    }
    if (ends_with_attributes(ff->type)) return 1;

    if (!has_data) {
        start_digest(jcr, digest); // that of nothing
        if (!save_acl_and_xattrs(jcr, ff)) return 0;
    } else {
        const Sent sent = save_data(jcr, ff, data_stream, digest);
        if (sent == Sent::failed) return 0;
        if (sent != Sent::whole) return save_again(jcr, ff, digest, sent, tries);
    }
    if (!send_digests(jcr, ff, digest)) return 0;
    return ff->linked && replaced ? SAVE_NEXT_NAME : 1;
}

static int save_for_plugin(FD_JCR* jcr, FF_PKT* ff, FileDigest& digest) {
    if (!set_cmd_plugin(&ff->bfd, jcr) || !send_plugin_name(jcr, jcr->store_bsock, true)) return 0;
    int result = save_records(jcr, ff, digest);
    return send_plugin_name(jcr, jcr->store_bsock, false) ? result : 0;
}

int save_file(JCR* job, FF_PKT* ff, bool) {
    FD_JCR* jcr = fd(job);
    if (jcr->is_job_canceled()) return 0;
    if (ff->type == FT_DIRSTART) return 1; // it comes again after its entries
    ++jcr->num_files_examined;
    const Verdict verdict = judge(jcr, ff);
    if (verdict == Verdict::left_out) return 1;

    FileDigest digest;
    if (verdict == Verdict::saved_with_data) digest.stream = choose_digest(ff->flags);
    binit(&ff->bfd);
    if (ff->flags & FO_PORTABLE_FMT) set_portable_backup(&ff->bfd);

    const uint32_t flags = ff->flags;
    save_pkt packet = {};
    bRC answer = bRC_Core;
    if (ff->cmd_plugin) {
        answer = bRC_OK;
    } else if (ff->opt_plugin) {
        answer = plugin_option_handle_file(jcr, ff, &packet);
    }
    int result = answer == bRC_Skip ? 1
                 : answer == bRC_OK ? save_for_plugin(jcr, ff, digest)
                                    : save_records(jcr, ff, digest);
    ff->flags = flags; // some hold for this file alone
    if (ff->opt_plugin) {
        jcr->plugin_sp = nullptr;
        jcr->plugin = nullptr;
        jcr->plugin_ctx = nullptr;
        jcr->opt_plugin = false;
    }
    if (!jcr->is_job_canceled()) return result;
    DMSG(100, "Job canceled by user.\n");
    return 0;
}

// Files that the walk had to leave for later, or took for unchanged.
static void save_later_files(FD_JCR* jcr) {
    LaterFiles& later = *jcr->later_files;
    later.walk_is_over = true;
    accurate_doubt_unchanged(jcr);
    for (const FilePlace& place : later.places) {
        if (jcr->is_job_canceled()) return;
        if (visit_again(jcr, jcr->ff, save_file, place)) continue;
        Jmsg(jcr, M_NOTSAVED, 0, "     Its folder has been moved meanwhile: %s\n", shown_name(place.fname.c_str()));
        ++jcr->JobErrors;
        jcr->missed_files->add(place.fname, jcr->incremental ? jcr->mtime : 0);
    }
}

// --- The data phase -------------------------------------------------------------------------------------------------

static void warn_of_errors(FD_JCR* jcr) {
    if (uint32_t errors = jcr->acl_data->nr_errors) {
        Jmsg(jcr, M_WARNING, 0, "Encountered %ld acl errors while doing backup\n", errors);
    }
    if (uint32_t errors = jcr->xattr_data->nr_errors) {
        Jmsg(jcr, M_WARNING, 0, "Encountered %ld xattr errors while doing backup\n", errors);
    }
}

bool blast_data_to_storage_daemon(FD_JCR* jcr) {
    BSOCK* sd = jcr->store_bsock;
    jcr->setJobStatus(JS_RUNNING);
    if (!sd->set_buffer_size(me->max_network_buffer_size, 2)) {
        jcr->setJobStatus(JS_ERROR_TERMINATED);
        Jmsg(jcr, M_FATAL, 0, "Cannot set buffer size FD->SD.\n");
        return false;
    }
    new_data_buffers(jcr, sd->msglen);
    new_acl_and_xattr_data(jcr);
    set_changed_rule(jcr);
    jcr->ff->unreadable_fct = keep_unreadable;
    jcr->later_files = new LaterFiles;
    start_heartbeat_monitor(jcr);
    sd->start_gathering();

    // Other jobs read few of the files that they meet.
    std::unique_ptr<ReadAhead> read_ahead(jcr->incremental || jcr->file_list ? nullptr : new ReadAhead);
    jcr->ff->read_ahead = read_ahead.get();
    LinkedFolders linked_folders(jcr->ff->fileset);
    jcr->ff->linked_folders = &linked_folders;
    if (!find_files(jcr, jcr->ff, save_file, plugin_save)) jcr->setJobStatus(JS_ERROR_TERMINATED);
    jcr->ff->linked_folders = nullptr;
    if (!jcr->is_job_canceled()) linked_folders.report_missing(jcr);
    jcr->ff->read_ahead = nullptr;
    read_ahead.reset();
    save_later_files(jcr);
    warn_of_errors(jcr);
    accurate_finish(jcr);
    keep_missed_files(jcr);
    stop_heartbeat_monitor(jcr);
    if (jcr->is_job_canceled()) sd->suppress_error_messages(true);
    if (!sd->signal(BNET_EOD)) report_send_error(jcr); // some records may not have gone out before
    sd->stop_gathering();

    delete jcr->later_files;
    jcr->later_files = nullptr;
    free_acl_and_xattr_data(jcr);
    free_data_buffers(jcr);
    return !jcr->is_job_canceled();
}

// --- The append session ---------------------------------------------------------------------------------------------

static bool open_append_session(FD_JCR* jcr, BSOCK* sd) {
    sd->fsend("append open session\n");
    if (bget_msg(sd) < 0) {
        Jmsg(jcr, M_FATAL, 0, "Bad response from stored to open command\n");
        return false;
    }
    if (bsscanf(sd->msg, "3000 OK open ticket = %d\n", &jcr->Ticket) != 1) {
        Jmsg(jcr, M_FATAL, 0, "Bad response to append open: %s\n", sd->msg);
        return false;
    }
    DMSG(110, "Got Ticket=%d\n", jcr->Ticket);
    sd->fsend("append data %d\n", jcr->Ticket);
    return response(jcr, sd, "3000 OK data\n", "Append Data");
}

static bool end_append_session(FD_JCR* jcr, BSOCK* sd) {
    if (!response(jcr, sd, "3000 OK append data\n", "Append Data")) return false;
    sd->fsend("append end session %d\n", jcr->Ticket);
    return response(jcr, sd, "3000 OK end\n", "Append End");
}

static void close_append_session(FD_JCR* jcr, BSOCK* sd) {
    int32_t status = 0;
    bool answered = false;
    sd->fsend("append close session %d\n", jcr->Ticket);
    while (bget_msg(sd) >= 0) {
        if (bsscanf(sd->msg, "3000 OK close Status = %d\n", &status) == 1) answered = true;
    }
    if (!answered) {
        Jmsg(jcr, M_FATAL, 0, "Append Close with SD failed.\n");
    } else if (status != JS_TERMINATED && status != JS_WARNINGS) {
        Jmsg(jcr, M_FATAL, 0, "Bad status %d %c returned from Storage Daemon.\n", status, status);
    }
}

static void run_backup(FD_JCR* jcr, BSOCK* sd) {
    if (!open_append_session(jcr, sd)) return;
    generate_plugin_event(jcr, bEventStartBackupJob);
    jcr->setJobStatus(blast_data_to_storage_daemon(jcr) ? JS_TERMINATED : JS_ERROR_TERMINATED);
    if (!jcr->is_JobStatus(JS_TERMINATED) && !jcr->is_JobStatus(JS_WARNINGS)) {
        sd->suppress_error_messages(true);
    } else if (end_append_session(jcr, sd)) {
        close_append_session(jcr, sd);
    } else {
        jcr->setJobStatus(JS_ERROR_TERMINATED);
    }
}

bool backup_cmd(FD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    uint32_t FileIndex;
    if (bsscanf(dir->msg, "backup FileIndex=%ld\n", &FileIndex) == 1) {
        jcr->JobFiles = FileIndex;
        DMSG(100, "JobFiles=%ld\n", FileIndex);
    }
    jcr->setJobStatus(JS_BLOCKED);
    jcr->setJobType(JT_BACKUP);
    jcr->start_time = time(nullptr); // all changes from now on are the next job's as well
    if (jcr->store_bsock) {
        dir->fsend("2000 OK backup\n");
        run_backup(jcr, jcr->store_bsock);
    } else {
        Jmsg(jcr, M_FATAL, 0, "Cannot contact Storage daemon\n");
        dir->fsend("2902 Bad %s\n", "backup");
    }
    end_plugin_backup(jcr);
    return false;
}
