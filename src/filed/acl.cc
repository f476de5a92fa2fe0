// The access control lists of saved and restored files.
#include "filed/acl.h"

#include <sys/stat.h>
#include <sys/xattr.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <utility>

#include "filed/backup/marked_names.h"
#include "filed/backup/send_data.h"
#include "filed/filed.h"
#include "filed/progress.h"
#include "findlib/acl_text.h"
#include "findlib/create_file.h"
#include "findlib/restored_folders.h"
#include "findlib/system_name.h"
#include "findlib/target_folder.h"
#include "lib/messages/report.h"
#include "lib/text/shown_name.h"

// Turns a file's access control lists into text for the backup and sets them again from that text.
// In a backup read_acl fills the content and build_acl_streams sends it, so the two must run in
// that order for each file. In a restore parse_acl_streams sets access lists at once, but keeps
// the default lists of folders until set_folder_lists, as files made in a folder meanwhile would
// inherit them. The flags of the current device note a file system that refuses lists, which
// spares later files there the attempt.
static constexpr uint32_t SAVE_NATIVE = 0x1;
static constexpr uint32_t RESTORE_NATIVE = 0x4;

void new_acl_and_xattr_data(FD_JCR* jcr) {
    jcr->acl_data = new acl_data_t;
    jcr->xattr_data = new xattr_data_t;
}

// Deleting null does nothing and the pointers are cleared, so a second call is harmless.
void free_acl_and_xattr_data(FD_JCR* jcr) {
    delete jcr->acl_data;
    delete jcr->xattr_data;
    jcr->acl_data = nullptr;
    jcr->xattr_data = nullptr;
}

static bacl_exit_code acl_error(FD_JCR* jcr, checked_format<const char*, const char*> message, const char* name) {
    // Takes errno first, before the calls below can change it. Callers without a failed system
    // call have to set errno themselves.
    berrno error;
    Mmsg(jcr->errmsg, message, shown_name(name), error.bstrerror());
    return bacl_exit_error;
}

// --- Backup ---------------------------------------------------------------------------------------------------------

static bool has_name(std::string_view names, std::string_view name) {
    // Each name must end with a zero byte, the last one too: without it npos + 1 wraps to 0 and
    // the walk starts over. For the bytes a, 0, b, c, 0 the position goes 0, 2, 5 and stops at the
    // size.
    for (size_t at = 0; at < names.size(); at = names.find('\0', at) + 1) {
        if (names.substr(at, names.find('\0', at) - at) == name) return true;
    }
    return false;
}

// Whether a file made anew in this folder may get a list: from it, or from one above that has passed its own on to it.
// Each folder is asked once, however deep the others lie below it.
static bool passes_list_on(acl_data_t& data, std::string_view folder) {
    if (folder.size() >= PATH_MAX) return true; // to say that a file has none is never wrong
    if (!data.above.empty() && folder == data.folder) return data.above.back().passes_on;
    // The length of the beginning that this folder shares with the last one asked for.
    const size_t same = static_cast<size_t>(
        std::mismatch(folder.begin(), folder.end(), data.folder.begin(), data.folder.end()).first - folder.begin());
    // An entry stays only if it ends where a path component ends. After /a/b, a question for /a/bc
    // shares 4 characters, but the next one is "c", so /a/b goes and /a stays.
    const auto lies_above = [&](size_t length) {
        return length <= same && (length == folder.size() || folder[length] == '/');
    };
    while (!data.above.empty() && !lies_above(data.above.back().length)) data.above.pop_back();

    data.folder = folder;
    // Goes on behind the slash after the deepest entry that was kept. With none kept, /a/b gives
    // the lengths 0, 2 and 4, that is /, /a and /a/b.
    size_t length = data.above.empty() ? 0 : data.above.back().length + 1;
    bool passes_on = !data.above.empty() && data.above.back().passes_on;
    for (; length <= folder.size(); length++) {
        length = std::min(folder.find('/', length), folder.size());
        // Once one folder passes a list on, those below it count as doing so too and are not
        // asked. A size of 0 makes getxattr tell only whether the attribute is there.
        if (!passes_on) {
            const std::string name(length == 0 ? "/" : folder.substr(0, length));
            passes_on = getxattr(name.c_str(), DEFAULT_LIST, nullptr, 0) >= 0;
        }
        data.above.push_back({length, passes_on});
    }
    return passes_on;
}

static std::string_view folder_of(std::string_view name) {
    name = without_slashes(name);
    // Without a slash rfind gives npos, and the minimum keeps the whole name. For /f the result is
    // empty, which passes_list_on asks about as /.
    return name.substr(0, std::min(name.rfind('/'), name.size()));
}

bacl_exit_code build_acl_streams(FD_JCR* jcr, FF_PKT* ff) {
    const std::string& text = jcr->acl_data->content;
    if (text.empty()) return bacl_exit_ok;
    DMSG(400, "Backing up ACL <%s>\n", text.c_str());
    // The closing zero byte is sent and counted too.
    const auto length = static_cast<uint32_t>(text.size() + 1);
    if (!send_record(jcr, ff->FileIndex, STREAM_ACL_SOLARIS_POSIX, text.c_str(), length)) return bacl_exit_fatal;
    jcr->JobBytes += length;
    DMSG(200, "ACL of file: %s successfully backed up!\n", ff->fname);
    return bacl_exit_ok;
}

bacl_exit_code read_acl(FD_JCR* jcr, const FF_PKT* ff) {
    acl_data_t& data = *jcr->acl_data;
    // Otherwise a file without lists would be saved with those of the file before.
    data.content.clear();
    data.device.enter(ff->statp.st_dev, SAVE_NATIVE);
    if (!(data.device.flags & SAVE_NATIVE)) return bacl_exit_ok;

    std::string_view names;
    if (!attribute_names(jcr, ff, names)) {
        // Only a file system without lists clears the flag; a file that has vanished says nothing
        // about its neighbours.
        if (errno == EOPNOTSUPP) data.device.flags &= ~SAVE_NATIVE;
        if (errno == EOPNOTSUPP || has_vanished(errno)) return bacl_exit_ok;
        return acl_error(jcr, "acl_get error on file \"%s\": ERR=%s\n", ff->fname);
    }
    // The access list has to come first: the text made from the mode is assigned, not appended,
    // and would wipe out a default list.
    for (const char* list : {ACCESS_LIST, DEFAULT_LIST}) {
        if (!has_name(names, list)) {
            // A folder may get one by mistake later, which a restore has to take away again.
            if (list == ACCESS_LIST && (S_ISDIR(ff->statp.st_mode) || passes_list_on(data, folder_of(ff->fname)))) {
                data.content = acl_text_of_mode(ff->statp.st_mode);
            }
            continue;
        }
        std::string_view value;
        if (!attribute_value(jcr, ff, list, value)) {
            if (has_vanished(errno)) continue;
            return acl_error(jcr, "acl_get error on file \"%s\": ERR=%s\n", ff->fname);
        }
        if (!append_acl_text(data.content, value, list == DEFAULT_LIST)) {
            // The text conversion is no system call, so acl_error gets a reason here.
            errno = EINVAL;
            return acl_error(jcr, "acl_get error on file \"%s\": ERR=%s\n", ff->fname);
        }
    }
    return bacl_exit_ok;
}

// --- Restore --------------------------------------------------------------------------------------------------------

static bacl_exit_code set_list(FD_JCR* jcr, int fd, const char* name, const char* list, const std::string& value) {
    // An empty value means that there is nothing to set and counts as success.
    if (value.empty() || set_attribute(fd, list, value) == 0) return bacl_exit_ok;
    if (is_full(errno)) jcr->acl_data->room_missing = true;
    if (errno != EOPNOTSUPP) return acl_error(jcr, "acl_set error on file \"%s\": ERR=%s\n", name);
    // This file still gets its message. Later ones on the device are counted in parse_acl_streams
    // without one.
    jcr->acl_data->device.flags &= ~RESTORE_NATIVE;
    Mmsg(jcr->errmsg, "Trying to restore acl on file \"%s\" on filesystem without acl support\n", name);
    return bacl_exit_error;
}

// Whether the record tells that the file has no list: there is nothing to set where there can't be any.
static bool says_none(std::string_view text) {
    std::string access, defaults;
    // A text that can't be read is not taken for "none", so its loss is still counted.
    return acl_from_text(text, access, defaults) && is_acl_of_mode(access) && defaults.empty();
}

static bacl_exit_code set_text(FD_JCR* jcr, int fd, const struct stat& status, int32_t stream, std::string_view text) {
    acl_data_t& data = *jcr->acl_data;
    const char* name = jcr->last_fname;
    if (stream == STREAM_ACL_SOLARIS_NFS4) {
        Mmsg(jcr->errmsg, "Trying to restore NFSv4 acl on file \"%s\" on filesystem without ace acl support\n", name);
        return bacl_exit_error;
    }
    if (stream != STREAM_ACL_SOLARIS_POSIX && stream != STREAM_UNIX_ACCESS_ACL) {
        Mmsg(jcr->errmsg, "Can't restore ACLs of %s - incompatible acl stream encountered - %d\n", name, stream);
        return bacl_exit_error;
    }
    std::string access, defaults;
    if (!acl_from_text(text, access, defaults)) {
        DMSG(100, "acl_fromtext error acl=%s file=%s\n", std::string(text).c_str(), name);
        errno = EINVAL;
        return acl_error(jcr, "acl_fromtext error on file \"%s\": ERR=%s\n", name);
    }
    // Such a list says no more than the permission bits. The result of the removal is ignored, for
    // mostly there is nothing to remove.
    if (is_acl_of_mode(access)) {
        removexattr(DescriptorName(fd), ACCESS_LIST); // which others have given it since
        access.clear();
    }
    const bacl_exit_code result = set_list(jcr, fd, name, ACCESS_LIST, access);
    // After a failed access list the folder's default list is not kept for later either.
    if (S_ISDIR(status.st_mode) && result == bacl_exit_ok) {
        const TargetName folder = last_target_folder(jcr);
        if (access.empty() && defaults.empty()) {
            removexattr(DescriptorName(fd), DEFAULT_LIST); // which others have given it since
        } else {
            // Kept even when only the access list has content: the entry tells forget_folder_list
            // that there is something to take away. A second record for the same folder replaces
            // the first.
            data.folders.insert_or_assign(std::string(folder.path), acl_data_t::Folder{folder.below, defaults});
        }
    }
    return result;
}

bacl_exit_code parse_acl_streams(FD_JCR* jcr, int32_t stream, char* content, uint32_t content_length) {
    acl_data_t& data = *jcr->acl_data;
    const int fd = restored_entry(jcr);
    struct stat status;
    if (fd < 0) return bacl_exit_ok; // gone since, or another name for a file that has its list
    if (fstat(fd, &status) != 0) return acl_error(jcr, "Unable to stat file \"%s\": ERR=%s\n", jcr->last_fname);
    if (S_ISLNK(status.st_mode)) return bacl_exit_ok; // can't have one
    data.device.enter(status.st_dev, RESTORE_NATIVE);
    // Ends at the first zero byte or at the record's length, so the record need not be terminated.
    const std::string_view text(content, strnlen(content, content_length));
    const bool is_supported = data.device.flags & RESTORE_NATIVE;
    // A file without a list loses nothing on such a file system, so it is neither counted nor
    // marked.
    if (!is_supported && says_none(text)) return bacl_exit_ok;
    if (!is_supported) data.nr_errors++;
    const bacl_exit_code result = is_supported ? set_text(jcr, fd, status, stream, text) : bacl_exit_ok;
    if (!is_supported || result == bacl_exit_error) data.list_missing = true;
    return result;
}

bool add_acl(std::string_view content, std::vector<FileAttribute>& attributes) {
    // Without a zero byte find gives npos, and substr takes everything.
    const std::string_view text = content.substr(0, content.find('\0'));
    std::string access, defaults;
    if (!acl_from_text(text, access, defaults)) return false;
    // Only access lists are handed on. True means that the text was readable, even if nothing was
    // added.
    if (!access.empty() && !is_acl_of_mode(access)) attributes.push_back({ACCESS_LIST, std::move(access)});
    return true;
}

void forget_folder_list(FD_JCR* jcr) {
    auto& folders = jcr->acl_data->folders;
    const TargetName name = last_target_folder(jcr);
    auto folder = folders.find(name.path);
    // Folders without an entry have had no list set from a record, so nothing is removed from
    // them.
    if (folder == folders.end()) return;
    folders.erase(folder);
    removexattr(DescriptorName(find_target_folder(jcr, name)), ACCESS_LIST);
}

void mark_without_list(FD_JCR* jcr) {
    const TargetName name = last_target_folder(jcr);
    const auto folder = jcr->acl_data->folders.find(name.path);
    if (folder == jcr->acl_data->folders.end() || folder->second.defaults.empty()) return;
    mark_unfinished_folder(jcr, find_target_folder(jcr, name)); // until set_folder_lists
}

void set_folder_lists(FD_JCR* jcr) {
    acl_data_t& data = *jcr->acl_data;
    for (const auto& [name, folder] : data.folders) {
        const int fd = find_target_folder(jcr, {name, folder.below});
        struct stat status;
        // A folder that has gone since is passed over without counting an error.
        if (fd < 0 || fstat(fd, &status) != 0) continue;
        if (folder.defaults.empty()) {
            removexattr(DescriptorName(fd), DEFAULT_LIST); // which others have given it since
            continue;
        }
        data.device.enter(status.st_dev, RESTORE_NATIVE);
        if (!(data.device.flags & RESTORE_NATIVE)) {
            data.nr_errors++;
            continue;
        }
        const bacl_exit_code result = set_list(jcr, fd, name.c_str(), DEFAULT_LIST, folder.defaults);
        // Only on success, so a folder that did not get its list keeps the mark.
        if (result == bacl_exit_ok) removexattr(DescriptorName(fd), MADE_ON_THE_WAY);
        passes(jcr, result, data.nr_errors);
    }
    // A second call finds nothing left to set.
    data.folders.clear();
}
