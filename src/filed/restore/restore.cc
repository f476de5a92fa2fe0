// A restore: the director's command, the read session on the storage daemon, and what becomes of each record that it
// sends. File data goes through restore_data.cc.
#include "filed/restore/restore.h"

#include <fcntl.h>

#include <algorithm>
#include <charconv>
#include <cstring>
#include <string_view>
#include <utility>

#include "filed/acl.h"
#include "filed/progress.h"
#include "filed/restore/small_files.h"
#include "filed/restore/written_disks.h"
#include "findlib/acl_text.h"
#include "findlib/attribs.h"
#include "findlib/create_file.h"
#include "findlib/restored_folders.h"
#include "findlib/write_behind.h"
#include "lib/core/memory.h"
#include "lib/core/pool.h"
#include "lib/job/attr.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"
#include "lib/text/rename.h"
#include "lib/text/scan.h"
#include "lib/text/shown_name.h"

namespace {

// The records that can't be restored here, counted for the end of the run.
struct Unsupported {
    int32_t data = 0;
    int32_t rsrc = 0;
    int32_t finfo = 0;
    bool progname = false;
};

// The state of one run: the file being restored, in the fields of r_ctx, and the small files that
// are restored beside it. take_record decides which of the two a record goes to. do_restore keeps
// the object in a block of its own, and the destructor releases whatever a run that broke off has
// left open.
struct Restore : r_ctx {
    explicit Restore(FD_JCR* job) : r_ctx{}, small_files(job, disks) {
        jcr = job;
        binit(&bfd);
        binit(&forkbfd);
        fork_size = -1;
        attr = new_attr(job);
        lists_files = message_wanted(job, M_RESTORED);
    }
    // The body runs before the members go, so `behind`, which bfd may have been given for a large
    // file, still exists when bclose is called.
    ~Restore() {
        bclose(&bfd);
        bclose(&forkbfd);
        deallocate_cipher(*this);
        deallocate_fork_cipher(*this);
        free_signature(*this);
        free_session(*this);
        free_attr(attr);
    }
    // A copy would close and free the same files, ciphers and attributes a second time.
    Restore(const Restore&) = delete;
    Restore& operator=(const Restore&) = delete;

    bool lists_files; // a line for each
    Unsupported ignored;
    // It has to stand before `small_files`, whose constructor is given it: members are built in
    // this order and destroyed in the reverse one.
    WrittenDisks disks;
    WriteBehind behind; // for large files
    SmallFiles small_files;
    bool comes_again = false;              // the current record was with the small files before
    RecordHead head;                       // of the current record
    std::pair<uint32_t, uint32_t> session; // of the current file
};

} // namespace

static bool is_acl_stream(int32_t stream) {
    return stream == STREAM_UNIX_ACCESS_ACL || stream == STREAM_UNIX_DEFAULT_ACL || (stream >= 1000 && stream <= 1019);
}

static bool is_xattr_stream(int32_t stream) {
    return stream >= 1989 && stream <= 1999;
}

static bool is_digest_stream(int32_t stream) {
    return stream == STREAM_MD5_DIGEST || stream == STREAM_SHA1_DIGEST || stream == STREAM_SHA256_DIGEST ||
           stream == STREAM_SHA512_DIGEST;
}

static bool is_attribute_stream(int32_t stream) {
    return stream == STREAM_UNIX_ATTRIBUTES || stream == STREAM_UNIX_ATTRIBUTES_EX;
}

// --- Finishing a file -----------------------------------------------------------------------------------------------

// Sets the lists and attributes that have come on the file restored last. False: there was no room for them.
static bool set_lists_and_attributes(FD_JCR* jcr, r_ctx& rctx, mode_t& mode) {
    acl_data_t& lists = *jcr->acl_data;
    lists.room_missing = false;
    // The exchange empties the list before the first record is set. set_restored_attributes relies
    // on that to see whether this function has run.
    for (RESTORE_DATA_STREAM& record : std::exchange(rctx.delayed_streams, {})) {
        char* content = record.content.data();
        const auto length = static_cast<uint32_t>(record.content.size());
        lists.list_missing = false;
        if (is_acl_stream(record.stream)) {
            // What passes returns isn't used: a list that fails is counted and reported, but
            // doesn't keep the following ones from being set.
            passes(jcr, parse_acl_streams(jcr, record.stream, content, length), lists.nr_errors);
        } else {
            passes(jcr, parse_xattr_streams(jcr, record.stream, content, length), jcr->xattr_data->nr_errors);
        }
        // `mode` belongs to the caller, so a list that could not be kept changes the mode that the
        // file gets. With several such lists, each starts from the mode that the one before has
        // left.
        if (lists.list_missing) mode = mode_without_list(mode, content);
    }
    return !lists.room_missing;
}

static void set_restored_attributes(FD_JCR* jcr, r_ctx& rctx) {
    ATTR* attr = rctx.attr;
    // The lists are handed over as a callback, so that the code setting the attributes chooses the
    // moment for them and can still use the mode as they have changed it.
    const SetRest set_rest = [&](mode_t& mode) { return set_lists_and_attributes(jcr, rctx, mode); };
    if (!rctx.delayed_streams.empty()) {
        // A file open for data gives a duplicate of its descriptor, which stays valid when bfd is
        // closed and isn't passed on to programs that are started. Folders, links and what a
        // command plug-in writes have no such descriptor in bfd and are opened through `attr`.
        const bool is_open = rctx.extract && !rctx.bfd.cmd_plugin;
        hold_restored_entry(jcr, is_open ? fcntl(rctx.bfd.fid, F_DUPFD_CLOEXEC, 0) : open_restored(jcr, attr));
    }
    if (jcr->plugin) {
        plugin_set_attributes(jcr, attr, &rctx.bfd, set_rest);
        struct stat status; // where the plug-in has set its own
        // An empty list means that no records came or that the plug-in's way has already run the
        // callback. Either way nothing is left to set.
        if (rctx.delayed_streams.empty() || fstat(restored_entry(jcr), &status) != 0) return;
        // Only the permission bits count here, without the file type: 0100640 gives 0640. set_mode
        // is called only if a missing list has changed them, say to 0600.
        mode_t mode = status.st_mode & 07777;
        set_rest(mode);
        if (mode != (status.st_mode & 07777)) set_mode(restored_entry(jcr), mode);
        return;
    }
    const bool is_folder = attr->type == FT_DIREND;
    if (is_folder) {
        restored_folders(jcr).keep_times(last_target_folder(jcr), attr->statp);
        const auto is_list = [](const RESTORE_DATA_STREAM& record) { return is_acl_stream(record.stream); };
        if (std::ranges::none_of(rctx.delayed_streams, is_list)) forget_folder_list(jcr);
    }
    set_attributes(jcr, attr, &rctx.bfd, set_rest);
    if (is_folder) mark_without_list(jcr);
}

// Leaves a file that can't be completed as it is, without its owner, mode and times, but never in the place of another.
static void give_up_file(FD_JCR* jcr, r_ctx& rctx) {
    // This has to come before bclose, since take_place still works on the open file.
    if (rctx.extract && take_place(jcr, rctx.attr, &rctx.bfd, true) && !rctx.bfd.cmd_plugin) {
        Jmsg(jcr, M_ERROR, 0, "Restored only in part: %s\n", rctx.attr->ofname);
    }
    // From here on restore_data skips the file's further data, restore_record keeps no more lists
    // for it, and close_previous_stream sets no attributes.
    rctx.extract = false;
    bclose(&rctx.bfd);
}

// The same for one that has to go, since the backup has its data whole.
static void remove_unfinished(FD_JCR* jcr, r_ctx& rctx) {
    // A command plug-in's file is left alone and `extract` stays true, so a caller that must end
    // it calls give_up_file as well.
    if (!rctx.extract || rctx.bfd.cmd_plugin) return;
    rctx.extract = false;
    remove_unfinished_file(jcr, rctx.attr, &rctx.bfd);
}

// The last of its data may still be on their way into the file.
static void finish_data(FD_JCR* jcr, r_ctx& rctx) {
    if (!rctx.extract) return;
    if (rctx.prev_stream != STREAM_ENCRYPTED_SESSION_DATA) {
        deallocate_cipher(rctx);
        deallocate_fork_cipher(rctx);
    }
    // bfinish reports errors of writes that were still under way when their records had long been
    // taken. The file is then removed, which clears `extract`, so that close_previous_stream
    // treats it as one that was given up.
    if (bfinish(&rctx.bfd) == 0) return;
    berrno error;
    Jmsg(jcr, M_ERROR, 0, "Could not finish writing file %s: ERR=%s\n", rctx.attr->ofname,
         error.bstrerror(rctx.bfd.berrno));
    remove_unfinished(jcr, rctx);
}

void close_previous_stream(FD_JCR* jcr, r_ctx& rctx) {
    // This comes first because it may clear `extract`: a file whose last data failed must not get
    // attributes or have its signature verified.
    finish_data(jcr, rctx);
    if (rctx.extract && rctx.size > 0 && !is_bopen(&rctx.bfd)) {
        Jmsg(jcr, M_ERROR, 0, "Logic error: output file should be open\n");
    } else if (!rctx.extract && is_bopen(&rctx.bfd)) {
        Jmsg(jcr, M_ERROR, 0, "Logic error: output file should not be open\n");
        bclose(&rctx.bfd);
    }
    // `extract` stands for an entry that took data, `created` for one that was complete once made,
    // such as a folder. Both are false for one that was skipped or given up, and it is left
    // untouched.
    if (rctx.extract || rctx.created) set_restored_attributes(jcr, rctx);
    rctx.delayed_streams.clear(); // of a file that was given up
    rctx.created = false;
    // Signature and session belong to data, so an entry without data ends here. The exchange also
    // readies `extract` for the next file.
    if (!std::exchange(rctx.extract, false)) return;
    rctx.type = rctx.attr->type;
    verify_signature(jcr, rctx);
    free_signature(rctx);
    free_session(rctx);
    jcr->ff->flags = 0;
}

// --- Records --------------------------------------------------------------------------------------------------------
// Each takes the current record. False: the restore can't go on.

static bool take_record(FD_JCR* jcr, Restore& rctx, const RecordHead& head, char* data);

static int create_output(FD_JCR* jcr, Restore& rctx) {
    // Without a plug-in the daemon creates the file itself. With one, the plug-in is asked first
    // and may hand the work back with CF_BY_DAEMON.
    if (!jcr->plugin) return create_file(jcr, rctx.attr, &rctx.bfd, jcr->replace);
    int result = plugin_create_file(jcr, rctx.attr, &rctx.bfd, jcr->replace);
    return result == CF_BY_DAEMON ? create_file(jcr, rctx.attr, &rctx.bfd, jcr->replace) : result;
}

static bool is_data_supported(FD_JCR* jcr, Restore& rctx) {
    const int stream = rctx.attr->data_stream;
    if (is_restore_stream_supported(stream)) return true;
    // Only the first one is reported by name. The others are just counted, and report_ignored
    // gives the total at the end.
    if (rctx.ignored.data++ == 0) {
        Jmsg(jcr, M_WARNING, 0, "%s stream not supported on this Client.\n", stream_to_ascii(stream));
    }
    return false;
}

// Data that are needed only for a hard link get its name in place of their own, which nobody has chosen and which may
// belong to another file by now. True: the record is that link, and has its file by that.
static bool take_name_of_link(FD_JCR* jcr, const Restore& rctx) {
    ATTR* attr = rctx.attr;
    const bool is_link = attr->type == FT_LNKSAVED;
    // For a link the index of the record that holds the data is looked up, not its own: a link
    // with index 9 and LinkFI 4 asks for 4.
    char* name = accurate_name_for_data(jcr, rctx.head.session_id, rctx.head.session_time,
                                        is_link ? attr->LinkFI : attr->file_index);
    if (!name) return false;
    // If the data of record 4 were restored as /b and this link is itself /b, a link would point
    // to its own name. The caller then counts it as restored and creates nothing.
    const bool is_named = is_link && strcmp(attr->fname, name) == 0;
    (is_link ? attr->lname : attr->fname) = name;
    return is_named;
}

static void note_last_file(FD_JCR* jcr, const ATTR* attr) {
    // Name and type change together under the lock, so that another thread holding it doesn't see
    // the name of one file with the type of another.
    jcr->lock();
    pm_strcpy(jcr->last_fname, attr->ofname);
    jcr->last_type = attr->type;
    jcr->unlock();
}

// Creates what `attr` describes. A regular file is open for its data then.
static void restore_entry(FD_JCR* jcr, Restore& rctx) {
    ATTR* attr = rctx.attr;
    const int result = create_output(jcr, rctx);
    note_last_file(jcr, attr);
    // This relies on the order of the CF values: a result outside this range isn't counted as a
    // file. One that was skipped does count, though nothing more is done for it.
    if (result < CF_SKIPPED || result > CF_CREATED) return;
    ++jcr->JobFiles;
    if (result == CF_SKIPPED || result == CF_ERROR) return;

    // extract_data gets the address of this offset. A new file has to begin at 0, not where the
    // one before ended.
    rctx.fileAddr = 0;
    if (rctx.lists_files) print_ls_output(jcr, attr);
    // Data is still to come for a file open for it, and anything else is already there but for its
    // attributes. close_previous_stream needs exactly one of the two flags for an entry that was
    // made.
    rctx.extract = result == CF_OPEN_FOR_DATA;
    rctx.created = !rctx.extract;
    if (rctx.extract && !rctx.bfd.cmd_plugin) {
        // 1 << 20 is 1048576 bytes: a regular file of that size is written behind, one of 1048575
        // bytes directly.
        constexpr off_t large = 1 << 20;
        rctx.disks.add(jcr, rctx.bfd.fid);
        if (attr->type == FT_REG && attr->statp.st_size >= large) bwrite_behind(&rctx.bfd, &rctx.behind);
    }
}

static void write_data(FD_JCR* jcr, Restore& rctx, int32_t stream, char* data, int32_t length) {
    const int32_t written =
        extract_data(jcr, &rctx.bfd, data, length, &rctx.fileAddr, rctx.flags, stream, &rctx.cipher_ctx);
    rctx.disks.begin_to_store(jcr->JobBytes);
    // After the removal `extract` is false, so if give_up_file is called too, it neither puts the
    // file in its place nor reports it as partly restored.
    if (written == UNWRITTEN) remove_unfinished(jcr, rctx);
    if (written < 0) give_up_file(jcr, rctx);
}

// What no thread could make goes the ordinary way: its records come again.
static bool restore_returned(FD_JCR* jcr, Restore& rctx) {
    std::vector<SmallFiles::Returned> records = rctx.small_files.take_returned();
    // While this is set, restore_attributes doesn't offer the files to `small_files` again, which
    // could hand them back without end.
    rctx.comes_again = true;
    // all_of takes the records in their order and stops at the first one that ends the restore.
    const bool ok = std::ranges::all_of(
        records, [&](auto& record) { return take_record(jcr, rctx, record.head, record.data.data()); });
    rctx.comes_again = false;
    return ok;
}

static void close_file(FD_JCR* jcr, Restore& rctx) {
    // The current file is either with the small files or open in `rctx` itself. Both are told, so
    // callers needn't know which.
    rctx.small_files.end_file();
    close_previous_stream(jcr, rctx);
}

static bool finish_small_files(FD_JCR* jcr, Restore& rctx) {
    rctx.small_files.finish();
    // The last file that came back is still open after this, because no further record has closed
    // it. So it is closed here before the caller goes on.
    const bool ok = restore_returned(jcr, rctx);
    if (ok) close_file(jcr, rctx);
    return ok;
}

// Waits for the small files that must be there before the current one is created.
static void wait_for_small_files(Restore& rctx) {
    const std::pair session(rctx.head.session_id, rctx.head.session_time);
    // A later backup may have something else in the place of a file, and a folder's owner be unable to add files to it.
    const bool is_later = rctx.session != session;
    // 0300 are the owner's rights to write and to search. A folder with 0555 leaves 0100 and is
    // closed, one with 0755 leaves 0300 and is not.
    const bool is_closed = rctx.attr->type == FT_DIREND && (rctx.attr->statp.st_mode & 0300) != 0300;
    is_later || is_closed ? rctx.small_files.finish() : rctx.small_files.settle();
    rctx.small_files.finish_before(rctx.attr->ofname);
    // If files came back, the caller restores them and then takes this same record again. The
    // session must still look new then, or path_list_next_backup would be left out.
    if (!is_later || rctx.small_files.has_returned()) return;
    rctx.session = session;
    path_list_next_backup(rctx.jcr);
}

static bool restore_attributes(FD_JCR* jcr, Restore& rctx, char* data, int32_t length) {
    // The previous file has to be finished first: its name, type and times are still in `attr`,
    // which the next lines overwrite.
    close_file(jcr, rctx);
    ATTR* attr = rctx.attr;
    if (!unpack_attributes_record(jcr, rctx.stream, data, length, attr)) return false;
    attr->data_stream = decode_stat(attr->attr, &attr->statp, sizeof(attr->statp), &attr->LinkFI);
    // The restore goes on without this file. close_file has cleared `extract` and `created`, so
    // its data, lists and attributes are passed over when they come.
    if (!is_data_supported(jcr, rctx)) return true;
    if (jcr->file_list && !jcr->plugin && take_name_of_link(jcr, rctx)) {
        ++jcr->num_files_examined;
        ++jcr->JobFiles;
        return true;
    }

    if (jcr->where_bregexp) {
        resolve_parents(attr->fname);
        if (attr->type == FT_LNKSAVED) resolve_parents(attr->lname);
    }
    // The output name has to be known before wait_for_small_files, which compares it with the
    // files still under way.
    build_attr_output_fnames(jcr, attr);
    if (!rctx.comes_again) {
        wait_for_small_files(rctx);
        if (rctx.small_files.has_returned()) { // they come first
            // The head is copied because the returned records overwrite rctx.head, and `attr` with
            // it. That is why the current record is then taken from its start again, which also
            // closes the last returned file.
            const RecordHead head = rctx.head;
            return restore_returned(jcr, rctx) && take_record(jcr, rctx, head, data);
        }
        // A kept file's further records go to `small_files` in take_record. A restore that lists
        // its files keeps none, since the line for each is printed in restore_entry.
        if (!rctx.lists_files && rctx.small_files.keep(attr, rctx.head, data)) {
            note_last_file(jcr, attr);
            return true;
        }
    }
    ++jcr->num_files_examined;
    restore_entry(jcr, rctx);
    return true;
}

static void restore_data(FD_JCR* jcr, Restore& rctx, char* data, int32_t length) {
    // Data counts only right behind the attributes, the session data or more data of the same
    // stream. If a list comes between two data records, the second one is skipped.
    const bool follows = rctx.prev_stream == rctx.stream || rctx.prev_stream == STREAM_UNIX_ATTRIBUTES ||
                         rctx.prev_stream == STREAM_UNIX_ATTRIBUTES_EX ||
                         rctx.prev_stream == STREAM_ENCRYPTED_SESSION_DATA;
    if (!rctx.extract || !follows) return;
    rctx.flags = data_stream_flags(rctx.stream);
    if (rctx.flags & FO_COMPRESS) rctx.comp_stream = rctx.stream;
    // Without its key the file can't be completed, so it is given up, but the restore goes on with
    // the next one.
    if (rctx.flags & FO_ENCRYPT_DATA && !start_decryption(jcr, rctx)) return give_up_file(jcr, rctx);
    // With the Windows calls at hand, the flag is cleared and the data are written as they come.
    // Elsewhere the file is marked as a portable backup and the flag stays, so that
    // use_backup_decomp has the format taken apart on writing.
    if (rctx.flags & FO_WIN32_SPLIT) {
        if (have_win32_api()) {
            rctx.flags &= ~FO_WIN32_SPLIT;
        } else {
            set_portable_backup(&rctx.bfd);
        }
    }
    rctx.bfd.use_backup_decomp = (rctx.flags & FO_WIN32_SPLIT) != 0;
    write_data(jcr, rctx, rctx.stream, data, length);
}

static void close_fork(FD_JCR* jcr, Restore& rctx) {
    if (is_bopen(&rctx.forkbfd)) {
        deallocate_fork_cipher(rctx);
        bclose_chksize(jcr, &rctx.forkbfd, rctx.fork_size);
    }
    rctx.fork_size = -1;
    rctx.fork_addr = 0;
}

static bool restore_record(FD_JCR* jcr, Restore& rctx, char* data, int32_t length) {
    const int32_t stream = rctx.stream;
    const auto size = static_cast<uint32_t>(length);
    // The fork's file stays open only as long as records of one stream follow each other.
    // do_restore closes one that the end of the records leaves open.
    if (stream != rctx.prev_stream) close_fork(jcr, rctx);
    // A negative value means that the stream carries no file data.
    if (data_stream_flags(stream) >= 0) {
        restore_data(jcr, rctx, data, length);
        return true;
    }
    if (is_acl_stream(stream) || is_xattr_stream(stream)) {
        // They wait until the file is closed, when its data are complete. The content is copied,
        // as `data` may be the connection's buffer, which the next message overwrites.
        if (rctx.extract || rctx.created) rctx.delayed_streams.push_back({stream, std::string(data, size)});
        return true;
    }

    switch (stream) {
    case STREAM_UNIX_ATTRIBUTES:
    case STREAM_UNIX_ATTRIBUTES_EX: return restore_attributes(jcr, rctx, data, length);
    case STREAM_MD5_DIGEST:
    case STREAM_SHA1_DIGEST:
    case STREAM_SHA256_DIGEST:
    case STREAM_SHA512_DIGEST: return true; // for verify jobs
    case STREAM_PROGRAM_NAMES:
    case STREAM_PROGRAM_DATA:
        if (!rctx.ignored.progname) PMSG(0, "Got Program Name or Data Stream. Ignored.\n");
        rctx.ignored.progname = true;
        return true;
    case STREAM_MACOS_FORK_DATA:
    case STREAM_ENCRYPTED_MACOS_FORK_DATA: rctx.ignored.rsrc++; return true;
    case STREAM_HFSPLUS_ATTRIBUTES: rctx.ignored.finfo++; return true;
    case STREAM_SIGNED_DIGEST: decode_signature(jcr, rctx, data, size); return true;
    case STREAM_ENCRYPTED_SESSION_DATA:
        if (!decode_session(jcr, rctx, data, size)) give_up_file(jcr, rctx);
        return true;
    case STREAM_PLUGIN_NAME:
        // The file before is finished while jcr->plugin still is what it was created with, because
        // that decides who sets its attributes.
        close_file(jcr, rctx);
        if (!finish_small_files(jcr, rctx)) return false; // the plug-in may want to see them
        plugin_name_stream(jcr, data);
        return true;
    case STREAM_RESTORE_OBJECT: return true; // plug-ins get theirs from the director
    default:
        // Closing the file means that whatever else comes for it is ignored too, up to the next
        // attributes.
        close_previous_stream(jcr, rctx);
        Jmsg(jcr, M_WARNING, 0, "Unknown stream=%d ignored. This shouldn't happen!\n", stream);
        return true;
    }
}

// Restores what has come behind the last record.
static bool take_record(FD_JCR* jcr, Restore& rctx, const RecordHead& head, char* data) {
    const int32_t stream = head.stream & STREAMMASK_TYPE;
    // While a small file is being kept, its records go there until the next attributes. If the
    // third record is refused, take_back returns the file, restore_returned takes the first two
    // the ordinary way, and the third goes on below as their successor.
    if (rctx.small_files.is_keeping() && !is_attribute_stream(stream)) {
        if (is_digest_stream(stream) || rctx.small_files.add(head, data)) return true;
        rctx.small_files.take_back();
        if (!restore_returned(jcr, rctx)) return false;
    }
    rctx.head = head;
    // The old stream has to be saved before it is replaced: restore_record and restore_data
    // compare the two.
    rctx.prev_stream = rctx.stream;
    // The bits that the mask removes from `stream` stay available here.
    rctx.full_stream = head.stream;
    rctx.stream = stream;
    rctx.size = head.size;
    return restore_record(jcr, rctx, data, static_cast<int32_t>(head.size));
}

// --- The run --------------------------------------------------------------------------------------------------------

static bool read_record_head(const char* text, RecordHead* head) {
    constexpr std::string_view word = "rechdr";
    if (!std::string_view(text).starts_with(word)) return false;
    const char* end = text + strlen(text);
    int64 numbers[5]; // session id, session time, file index, stream, length
    text += word.size();
    // "rechdr 3 77 5 2 1024" gives session 3 and 77, file index 5, stream 2 and 1024 bytes.
    // Exactly one blank stands before each number, as from_chars skips none. A line that ends too
    // early fails at the blank, and `head` stays as it was.
    for (int64& number : numbers) {
        if (*text != ' ') return false;
        auto [rest, error] = std::from_chars(text + 1, end, number);
        if (error != std::errc()) return false;
        text = rest;
    }
    *head = {static_cast<uint32_t>(numbers[0]), static_cast<uint32_t>(numbers[1]), static_cast<int32_t>(numbers[2]),
             static_cast<int32_t>(numbers[3]), static_cast<uint32_t>(numbers[4])};
    return true;
}

// After a message that is no record's header: whether the records are over because the storage daemon has said so.
static Received end_of_records(FD_JCR* jcr, BSOCK* sd, int32_t received) {
    if (received == -1 && (sd->msglen == BNET_EOD || sd->msglen == BNET_EOD_POLL)) return Received::end_of_data;
    if (!jcr->is_job_canceled()) {
        Jmsg(jcr, M_FATAL, 0, "Lost the connection to the Storage daemon before the end of the data. ERR=%s\n",
             sd->bstrerror());
    }
    return Received::failed;
}

Received receive_record(FD_JCR* jcr, RecordHead* head) {
    // A record is two messages, its header and its data, which share the buffer sd->msg. So the
    // header is read into `head` before the second one comes, and the data stay valid only until
    // the next call.
    BSOCK* sd = jcr->store_bsock;
    if (jcr->is_job_canceled()) return Received::failed;
    if (int32_t received = bget_msg(sd); received < 0) return end_of_records(jcr, sd, received);
    if (!read_record_head(sd->msg, head)) {
        Jmsg(jcr, M_FATAL, 0, "Record header scan error: %s\n", sd->msg);
        return Received::failed;
    }
    // An end signal is no regular end here: after a header its data must follow.
    if (bget_msg(sd) < 0) {
        if (!jcr->is_job_canceled()) Jmsg(jcr, M_FATAL, 0, "Data record error. ERR=%s\n", sd->bstrerror());
        return Received::failed;
    }
    if (static_cast<uint32_t>(sd->msglen) != head->size) {
        Jmsg(jcr, M_FATAL, 0, "Actual data size %d not same as header %d\n", sd->msglen, head->size);
        return Received::failed;
    }
    return Received::record;
}

// Reads and restores records until they end. False: something went wrong, or the job was cancelled.
static bool restore_records(FD_JCR* jcr, Restore& rctx) {
    RecordHead head;
    for (;;) {
        if (Received received = receive_record(jcr, &head); received != Received::record) {
            return received == Received::end_of_data;
        }
        if (!take_record(jcr, rctx, head, jcr->store_bsock->msg)) return false;
    }
}

static void report_ignored(FD_JCR* jcr, const Unsupported& ignored) {
    if (uint32_t errors = jcr->acl_data->nr_errors) {
        Jmsg(jcr, M_WARNING, 0, "Encountered %ld acl errors while doing restore\n", errors);
    }
    if (uint32_t errors = jcr->xattr_data->nr_errors) {
        Jmsg(jcr, M_WARNING, 0, "Encountered %ld xattr errors while doing restore\n", errors);
    }
    // A single one has already had its own warning in is_data_supported.
    if (ignored.data > 1) {
        Jmsg(jcr, M_WARNING, 0, "%d non-supported data streams and %d non-supported attrib streams ignored.\n",
             ignored.data, 0);
    }
    if (ignored.rsrc > 0) {
        Jmsg(jcr, M_INFO, 0, "%d non-supported resource fork streams ignored.\n", ignored.rsrc);
    }
    if (ignored.finfo > 0) {
        Jmsg(jcr, M_INFO, 0, "%d non-supported Finder Info streams ignored.\n", ignored.finfo);
    }
}

// Ends the read session. The status of the storage daemon's job; 0: it has hung up, since it couldn't read on.
static int32_t close_read_session(FD_JCR* jcr) {
    BSOCK* sd = jcr->store_bsock;
    // The exchange with 0 marks the session as closed, so that run_restore doesn't close it a
    // second time.
    sd->fsend("read close session %d\n", std::exchange(jcr->Ticket, 0));
    int32_t status;
    return bget_msg(sd) >= 0 && bsscanf(sd->msg, "3000 OK close Status = %d", &status) == 1 ? status : 0;
}

// Whether the storage daemon has hung up within the last file, since it couldn't read on: behind its data there may have been
// a list that gives others fewer rights than its mode.
static bool is_cut_off(FD_JCR* jcr, const Restore& rctx) {
    // The question matters only for an entry whose attributes are still to be set. Otherwise the
    // session stays open, and run_restore closes it.
    if (!rctx.small_files.is_keeping() && !rctx.bfd.replaces && !rctx.created) return false;
    jcr->store_bsock->suppress_error_messages(true);
    return close_read_session(jcr) == 0;
}

void do_restore(FD_JCR* jcr) {
    BSOCK* sd = jcr->store_bsock;
    jcr->setJobStatus(JS_RUNNING);
    if (!sd->set_buffer_size(me->max_network_buffer_size, 2)) {
        jcr->setJobStatus(JS_ERROR_TERMINATED);
        return;
    }
    jcr->buf_size = sd->msglen;
    // One byte more for each 1000 begun, and 112 on top: 65536 gives 65536 + 66 + 112 = 65714.
    jcr->compress_buf_size = jcr->buf_size + (jcr->buf_size + 999) / 1000 + 112;
    jcr->compress_buf = get_memory(jcr->compress_buf_size);
    new_acl_and_xattr_data(jcr);
    {
        // The block ends the Restore, with its files and small files, before the list data and the
        // inflater, which they may still use, are freed behind it.
        Restore rctx(jcr);
        bool ok = restore_records(jcr, rctx);
        close_fork(jcr, rctx);
        // The storage daemon is asked only if the records ended properly. After a failure the last
        // file is unfinished in any case.
        if (!ok || is_cut_off(jcr, rctx)) {
            if (rctx.small_files.is_keeping()) rctx.small_files.take_back();
            // restore_returned stands first so that it runs even after a failure. It brings a
            // small file that was taken back into `rctx`, where the next lines deal with it like a
            // large one.
            ok = restore_returned(jcr, rctx) && ok;
            // After a failure the partial file is removed. If only the storage daemon broke off,
            // it is kept by give_up_file, under the conditions there.
            if (!ok) remove_unfinished(jcr, rctx);
            if (rctx.extract) give_up_file(jcr, rctx);
            if (!jcr->plugin) rctx.created = false; // it stays closed
        }
        close_file(jcr, rctx);
        // A cancelled job stops its small files. Any other waits for them, even after a failure,
        // and `&& ok` keeps that failure in the result.
        jcr->is_JobStatus(JS_CANCELED) ? rctx.small_files.stop() : void(ok = finish_small_files(jcr, rctx) && ok);
        // From here on the order counts: a file created in a folder changes the folder's times, so
        // they are put back only when the small files are done and the folders have their lists.
        set_folder_lists(jcr);
        if (ok) restored_folders(jcr).put_times_back();
        if (ok) rctx.disks.store(jcr);
        jcr->setJobStatus(ok ? JS_TERMINATED : JS_ERROR_TERMINATED);
        char bytes[50];
        DMSG(10, "End Do Restore. Files=%d Bytes=%s\n", jcr->JobFiles.get(), edit_uint64(jcr->JobBytes, bytes));
        report_ignored(jcr, rctx.ignored);
        crypto_digest_free(jcr->crypto.digest);
        // The null keeps later code from freeing the digest again.
        jcr->crypto.digest = nullptr;
    }
    free_acl_and_xattr_data(jcr);
    free_inflater(jcr);
}

// --- The read session -----------------------------------------------------------------------------------------------

bool open_sd_read_session(FD_JCR* jcr) {
    BSOCK* sd = jcr->store_bsock;
    // The caller must have the storage daemon connected already. The ticket from its answer then
    // names the session in the request for the data and when closing it.
    if (!sd) {
        Jmsg(jcr, M_FATAL, 0, "Improper calling sequence.\n");
        return false;
    }
    sd->fsend("read open session = %s %ld %ld %ld %ld %ld %ld\n", "DummyVolume", jcr->VolSessionId, jcr->VolSessionTime,
              jcr->StartFile, jcr->EndFile, jcr->StartBlock, jcr->EndBlock);
    if (bget_msg(sd) < 0) {
        Jmsg(jcr, M_FATAL, 0, "Bad response from stored to read open command\n");
        return false;
    }
    if (bsscanf(sd->msg, "3000 OK open ticket = %d\n", &jcr->Ticket) != 1) {
        Jmsg(jcr, M_FATAL, 0, "Bad response to SD read open: %s\n", sd->msg);
        return false;
    }
    DMSG(110, "Got Ticket=%d\n", jcr->Ticket);
    sd->fsend("read data %d\n", jcr->Ticket);
    return response(jcr, sd, "3000 OK data\n", "Read Data");
}

static void run_restore(FD_JCR* jcr) {
    if (!open_sd_read_session(jcr)) {
        jcr->setJobStatus(JS_ERROR_TERMINATED);
        return;
    }
    BSOCK* sd = jcr->store_bsock;
    jcr->setJobStatus(JS_RUNNING);
    // The heartbeat covers just the time in which do_restore is busy with the storage daemon.
    start_dir_heartbeat(jcr);
    generate_daemon_event(jcr, "JobStart");
    generate_plugin_event(jcr, bEventStartRestoreJob);
    generate_plugin_event(jcr, bEventOptionPlugin, jcr->plugin_options);
    do_restore(jcr);
    stop_dir_heartbeat(jcr);
    jcr->setJobStatus(JS_TERMINATED);
    // This relies on an earlier error or cancellation outlasting the call above. In that case the
    // connection may be broken, and complaints about it would only hide the real cause.
    if (!jcr->is_JobStatus(JS_TERMINATED)) sd->suppress_error_messages(true);
    // The ticket is 0 if is_cut_off has already closed the session.
    if (jcr->Ticket != 0) close_read_session(jcr);
    sd->signal(BNET_TERMINATE);
}

// --- The command ----------------------------------------------------------------------------------------------------

namespace {

struct RestoreLine {
    explicit RestoreLine(int32_t length) { // no word is longer than the line
        where.check_size(length + 1);
        options.check_size(length + 1);
    }
    uint32_t files = 0;
    char replace = 0;
    int32_t prelinks = 0;
    bool has_rules = false; // `where` holds rename rules
    POOL_MEM where;
    POOL_MEM options;
};

} // namespace

static bool scan_restore_line(const char* text, int32_t length, RestoreLine& line) {
    POOL_MEM format;
    // Four forms are tried, with and without the number of files, each with a plain path and with
    // rename rules. For a line of 80 bytes both texts are read with %80s, which fits the buffers
    // of 81 with the final zero.
    for (bool counted : {true, false}) {
        for (bool rules : {false, true}) {
            Mmsg(format, "restore %sreplace=%%c prelinks=%%d pluginoptions=%%%ds %s=%%%ds\n",
                 counted ? "files=%d " : "", length, rules ? "regexwhere" : "where", length);
            // Set before the attempt, so that on success it belongs to the form that matched.
            line.has_rules = rules;
            if (counted) {
                if (bsscanf_unchecked(text, format.c_str(), &line.files, &line.replace, &line.prelinks,
                                      line.options.c_str(), line.where.c_str()) == 5) {
                    return true;
                }
                // An attempt that failed halfway may have stored a number already, and the forms
                // without one would leave it there.
                line.files = 0;
            } else if (bsscanf_unchecked(text, format.c_str(), &line.replace, &line.prelinks, line.options.c_str(),
                                         line.where.c_str()) == 4) {
                return true;
            }
        }
    }
    return false;
}

static void free_output_names(FD_JCR* jcr) {
    bfree_and_null(jcr->where);
    bfree_and_null(jcr->plugin_options);
    if (!jcr->where_bregexp) return;
    // The rules in the list are released before the list itself.
    free_bregexps(jcr->where_bregexp);
    delete jcr->where_bregexp;
    jcr->where_bregexp = nullptr;
}

// Takes over what the director's line says. False after a message.
static bool set_up_restore(FD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    RestoreLine line(dir->msglen);
    if (!scan_restore_line(dir->msg, dir->msglen, line)) {
        pm_strcpy(jcr->errmsg, dir->msg);
        Jmsg(jcr, M_FATAL, 0, "Bad replace command. CMD=%s\n", jcr->errmsg);
        return false;
    }
    char* where = line.where.c_str();
    // A bare "/" means no prefix at all, so the files go back to their own places.
    if (strcmp(where, "/") == 0) *where = 0;
    // Blanks come in disguise because the scan ends a word at a blank. They can be put back only
    // after it.
    unbash_spaces(where);
    unbash_spaces(line.options.c_str());

    // An earlier restore command of the same job may have left its names and rules. They go only
    // now, when the new line has proved readable.
    free_output_names(jcr);
    jcr->plugin_options = bstrdup(line.options.c_str());
    jcr->ExpectedFiles = line.files;
    jcr->replace = line.replace;
    jcr->prefix_links = line.prelinks != 0;
    if (line.replace == 'w' || line.replace == 'o' || line.replace == 'n') jcr->keep_path_list = true;
    // Either `where` or `where_bregexp` is set from here on. The other is null, since
    // free_output_names has cleared both.
    if (!line.has_rules) {
        jcr->where = bstrdup(where);
        return true;
    }
    // free_output_names doesn't touch this one, so the old text is released here.
    bfree_and_null(jcr->RegexWhere);
    jcr->RegexWhere = bstrdup(where); // for the plug-ins
    std::string reason;
    jcr->where_bregexp = get_bregexps(where, &reason);
    if (jcr->where_bregexp) return true;
    Jmsg(jcr, M_FATAL, 0, "Bad where regexp. where=%s\n%s.\n", where, reason.c_str());
    return false;
}

bool restore_cmd(FD_JCR* jcr) {
    // A line that can't be used ends the command before the director gets its OK.
    if (!set_up_restore(jcr)) return false;
    BSOCK* dir = jcr->dir_bsock;
    dir->fsend("2000 OK restore\n");
    jcr->setJobType(JT_RESTORE);
    jcr->setJobStatus(JS_BLOCKED);
    run_restore(jcr);
    bfree_and_null(jcr->plugin_options); // `where` and the rules stay: the end asks whether it was a restore in place

    // The director waits for this before it names the next storage daemon.
    if (jcr->multi_restore) dir->fsend("2000 OK storage end\n");
    // Files that couldn't be restored don't keep those of the next one back.
    const bool more_follows = jcr->multi_restore && !jcr->is_job_canceled();
    if (!more_follows) end_restore_cmd(jcr);
    // True tells the caller that another restore command of this job is to come. It says nothing
    // about whether this one went well, which is in the job's status.
    return more_follows;
}
