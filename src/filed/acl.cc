// The access control lists of saved and restored files.
#include "filed/acl.h"

#include <sys/stat.h>
#include <sys/xattr.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "filed/backup/data_path.h"
#include "filed/backup/missed_files.h"
#include "filed/backup/send_data.h"
#include "filed/filed.h"
#include "findlib/acl_text.h"
#include "findlib/system_name.h"
#include "lib/messages/report.h"

static constexpr uint32_t SAVE_NATIVE = 0x1;
static constexpr uint32_t RESTORE_NATIVE = 0x4;

void new_acl_and_xattr_data(FD_JCR* jcr) {
    jcr->acl_data = new acl_data_t;
    jcr->xattr_data = new xattr_data_t;
}

void free_acl_and_xattr_data(FD_JCR* jcr) {
    delete jcr->acl_data;
    delete jcr->xattr_data;
    jcr->acl_data = nullptr;
    jcr->xattr_data = nullptr;
}

static bacl_exit_code acl_error(FD_JCR* jcr, checked_format<const char*, const char*> message, const char* name) {
    berrno error;
    Mmsg(jcr->errmsg, message, name, error.bstrerror());
    return bacl_exit_error;
}

// --- Backup ---------------------------------------------------------------------------------------------------------

static bool has_name(std::string_view names, std::string_view name) {
    for (size_t at = 0; at < names.size(); at = names.find('\0', at) + 1) {
        if (names.substr(at, names.find('\0', at) - at) == name) return true;
    }
    return false;
}

// Whether a file made anew in this folder may get a list: from it, or from one above that has passed its own on to it.
static bool passes_list_on(acl_data_t& data, std::string_view folder) {
    if (folder == data.folder) return data.passes_on;
    data.folder = folder;
    data.passes_on = false;
    for_name_and_folders(folder, [&](std::string_view name) {
        const std::string path(name.empty() ? "/" : name);
        data.passes_on = data.passes_on || getxattr(SystemName(path.c_str()), DEFAULT_LIST, nullptr, 0) >= 0;
    });
    return data.passes_on;
}

static std::string_view folder_of(std::string_view name) {
    name = without_slashes(name);
    return name.substr(0, std::min(name.rfind('/'), name.size()));
}

static bacl_exit_code send_acl_stream(FD_JCR* jcr, const FF_PKT* ff, int stream) {
    const std::string& text = jcr->acl_data->content;
    if (text.empty()) return bacl_exit_ok;
    DMSG(400, "Backing up ACL <%s>\n", text.c_str());
    const auto length = static_cast<uint32_t>(text.size() + 1);
    if (!send_record(jcr, ff->FileIndex, stream, text.c_str(), length)) return bacl_exit_fatal;
    jcr->JobBytes += length;
    DMSG(200, "ACL of file: %s successfully backed up!\n", ff->fname);
    return bacl_exit_ok;
}

bacl_exit_code build_acl_streams(FD_JCR* jcr, FF_PKT* ff) {
    acl_data_t& data = *jcr->acl_data;
    data.device.enter(ff->statp.st_dev, SAVE_NATIVE);
    if (!(data.device.flags & SAVE_NATIVE)) return bacl_exit_ok;

    std::string_view names;
    if (!attribute_names(jcr, ff, names)) {
        if (errno == EOPNOTSUPP) data.device.flags &= ~SAVE_NATIVE;
        if (errno == EOPNOTSUPP || has_vanished(errno)) return bacl_exit_ok;
        return acl_error(jcr, "acl_get error on file \"%s\": ERR=%s\n", ff->fname);
    }
    data.content.clear();
    for (const char* list : {ACCESS_LIST, DEFAULT_LIST}) {
        if (!has_name(names, list)) {
            if (list == ACCESS_LIST && passes_list_on(data, folder_of(ff->fname))) {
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
            errno = EINVAL;
            return acl_error(jcr, "acl_get error on file \"%s\": ERR=%s\n", ff->fname);
        }
    }
    return send_acl_stream(jcr, ff, STREAM_ACL_SOLARIS_POSIX);
}

// --- Restore --------------------------------------------------------------------------------------------------------

static bacl_exit_code set_list(FD_JCR* jcr, const char* name, const char* list, const std::string& value) {
    if (value.empty() || lsetxattr(SystemName(name), list, value.data(), value.size(), 0) == 0 || has_vanished(errno)) {
        return bacl_exit_ok;
    }
    if (errno != EOPNOTSUPP) return acl_error(jcr, "acl_set error on file \"%s\": ERR=%s\n", name);
    jcr->acl_data->device.flags &= ~RESTORE_NATIVE;
    Mmsg(jcr->errmsg, "Trying to restore acl on file \"%s\" on filesystem without acl support\n", name);
    return bacl_exit_error;
}

bacl_exit_code parse_acl_streams(FD_JCR* jcr, int32_t stream, char* content, uint32_t content_length) {
    acl_data_t& data = *jcr->acl_data;
    const char* name = jcr->last_fname;
    struct stat status;
    if (lstat(SystemName(name), &status) != 0) {
        if (has_vanished(errno)) return bacl_exit_ok;
        return acl_error(jcr, "Unable to stat file \"%s\": ERR=%s\n", name);
    }
    if (S_ISLNK(status.st_mode)) return bacl_exit_ok; // can't have one
    data.device.enter(status.st_dev, RESTORE_NATIVE);
    if (!(data.device.flags & RESTORE_NATIVE)) {
        data.nr_errors++;
        return bacl_exit_ok;
    }
    if (stream == STREAM_ACL_SOLARIS_NFS4) {
        Mmsg(jcr->errmsg, "Trying to restore NFSv4 acl on file \"%s\" on filesystem without ace acl support\n", name);
        return bacl_exit_error;
    }
    if (stream != STREAM_ACL_SOLARIS_POSIX && stream != STREAM_UNIX_ACCESS_ACL) {
        Mmsg(jcr->errmsg, "Can't restore ACLs of %s - incompatible acl stream encountered - %d\n", name, stream);
        return bacl_exit_error;
    }
    std::string access, defaults;
    if (!acl_from_text({content, strnlen(content, content_length)}, access, defaults)) {
        DMSG(100, "acl_fromtext error acl=%.*s file=%s\n", static_cast<int>(strnlen(content, content_length)), content,
             name);
        errno = EINVAL;
        return acl_error(jcr, "acl_fromtext error on file \"%s\": ERR=%s\n", name);
    }
    if (is_acl_of_mode(access)) {
        lremovexattr(SystemName(name), ACCESS_LIST); // which it may have got from its folder
        access.clear();
    }
    const bacl_exit_code result = set_list(jcr, name, ACCESS_LIST, access);
    if (S_ISDIR(status.st_mode) && result == bacl_exit_ok) data.folders.insert_or_assign(name, defaults);
    return result;
}

void forget_folder_list(FD_JCR* jcr, const char* name) {
    auto& folders = jcr->acl_data->folders;
    auto folder = folders.find(name);
    if (folder == folders.end()) return;
    folders.erase(folder);
    lremovexattr(SystemName(name), ACCESS_LIST);
}

void set_folder_lists(FD_JCR* jcr) {
    acl_data_t& data = *jcr->acl_data;
    for (const auto& [name, list] : data.folders) {
        if (list.empty()) lremovexattr(SystemName(name.c_str()), DEFAULT_LIST); // likewise
        struct stat status;
        if (list.empty() || lstat(SystemName(name.c_str()), &status) != 0) continue;
        data.device.enter(status.st_dev, RESTORE_NATIVE);
        if (data.device.flags & RESTORE_NATIVE) {
            passes(jcr, set_list(jcr, name.c_str(), DEFAULT_LIST, list), data.nr_errors);
        } else {
            data.nr_errors++;
        }
    }
    data.folders.clear();
}
