// The extended attributes of saved and restored files, a program's capabilities among them.
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "filed/acl.h"
#include "filed/backup/send_data.h"
#include "filed/filed.h"
#include "findlib/attribs.h"
#include "findlib/create_file.h"
#include "findlib/restored_folders.h"
#include "findlib/system_name.h"
#include "findlib/target_folder.h"
#include "lib/messages/report.h"
#include "lib/text/shown_name.h"

// Turns a file's extended attributes into records for a backup and sets them again from such
// records. On backup read_xattrs() collects the records of one file in data.content, with their
// ends in data.ends, and build_xattr_streams() sends them afterwards. On restore
// parse_xattr_streams() takes one record at a time and set_xattr() applies it, while add_xattr()
// only gathers records in a list. The functions that read or set attributes share jcr->xattr_data,
// which holds the buffers, a cached list of names and flags for what the current file system has
// refused.
static constexpr uint32_t SAVE_NATIVE = 0x1;
static constexpr size_t USUAL_SIZE = 1024; // of names or a value: the system clears as much memory as it is offered
static constexpr size_t MAX_SIZE = 65536;  // it knows no larger ones

// Attributes outside these belong to the file system itself, or are access control lists. A file system may support one
// kind and not the other; each has a bit in the device's flags.
struct AttributeKind {
    std::string_view beginning;
    uint32_t restore;
};
// drop_later_attributes() relies on "user." being the first entry. The bits must differ from each
// other, as set_xattr() clears them one by one.
static constexpr AttributeKind kinds[] = {{"user.", 0x2}, {"security.", 0x4}, {"trusted.", 0x8}};
static constexpr uint32_t RESTORE_ALL = 0x2 | 0x4 | 0x8;

// XFS shows its lists under these names as well. On another file system they would be an attribute like others, and come into
// force again, whatever the list is by then, as soon as that is restored to XFS.
static bool is_list_of_xfs(std::string_view name) {
    return name == "trusted.SGI_ACL_FILE" || name == "trusted.SGI_ACL_DEFAULT";
}

// Null for names such as "system.posix_acl_access". Backup and restore both ask here, so a kind
// that isn't saved isn't accepted from a record either.
static const AttributeKind* kind_of(std::string_view name) {
    for (const AttributeKind& kind : kinds) {
        if (name.starts_with(kind.beginning)) return &kind;
    }
    return nullptr;
}

// The file or the attribute can go between listing and reading. Backup treats that as nothing to
// save, not as an error.
bool has_vanished(int error) {
    return error == ENOENT || error == ENODATA;
}

// A used up quota counts like a full disk.
bool is_full(int error) {
    return error == ENOSPC || error == EDQUOT;
}

// --- Reading --------------------------------------------------------------------------------------------------------

// For what isn't open: folders, links and special files. `read` takes a name. By its own folder the file is found wherever
// that is by now; something else may have its full name.
template<class Read>
static ssize_t read_by_name(const FF_PKT* ff, Read read) {
    if (ff->folder_entry && ff->folder >= 0) {
        const std::string name = std::string(DescriptorName(ff->folder)) + "/" + ff->folder_entry;
        const ssize_t length = read(name.c_str());
        // Kept because access() below may overwrite it, and callers decide by errno.
        const int error = errno;
        // The answer stands unless the file is missing and the folder can't be reached through its
        // descriptor either. Only then is the full name worth a try; if the folder is there, the
        // file is really gone from it.
        if (length >= 0 || error != ENOENT || access(DescriptorName(ff->folder), F_OK) == 0) {
            errno = error;
            return length;
        }
    }
    return read(SystemName(ff->fname));
}

// `read` takes a place and its size. -1 with errno.
template<class Read>
static ssize_t read_attribute(std::vector<char>& room, Read read) {
    // Has the full size from the start, so the second try needs no new memory. A value of 3000
    // bytes fails with ERANGE at 1024 and is then read with 65536 offered. Views into this buffer
    // last until it is read into again.
    room.resize(MAX_SIZE);
    const ssize_t length = read(room.data(), USUAL_SIZE);
    return length < 0 && errno == ERANGE ? read(room.data(), MAX_SIZE) : length;
}

// The cache doesn't note which file its names belong to, so it has to be dropped before
// attribute_names() is asked about another file.
void forget_attribute_names(FD_JCR* jcr) {
    jcr->xattr_data->names_known = false;
}

bool attribute_names(FD_JCR* jcr, const FF_PKT* ff, std::string_view& names) {
    xattr_data_t& data = *jcr->xattr_data;
    if (!data.names_known) {
        const ssize_t length = read_attribute(data.names, [&](char* place, size_t size) {
            // An open file is read through its descriptor. The calls by name are those that don't
            // follow a symbolic link, so a link gives its own attributes.
            if (is_bopen(&ff->bfd)) return flistxattr(ff->bfd.fid, place, size);
            return read_by_name(ff, [&](const char* file) { return llistxattr(file, place, size); });
        });
        // A failure is cached too. Later calls for the same file get the same errno without asking
        // the system again.
        data.names_error = length < 0 ? errno : 0;
        data.names_length = length < 0 ? 0 : static_cast<size_t>(length);
        data.names_known = true;
    }
    names = {data.names.data(), data.names_length};
    errno = data.names_error;
    return data.names_error == 0;
}

bool attribute_value(FD_JCR* jcr, const FF_PKT* ff, const char* name, std::string_view& value) {
    // A buffer apart from the one for names, so read_xattrs() can go on walking its list while
    // values are read. The value itself lasts only until the next call.
    std::vector<char>& room = jcr->xattr_data->value;
    const ssize_t length = read_attribute(room, [&](char* place, size_t size) {
        if (is_bopen(&ff->bfd)) return fgetxattr(ff->bfd.fid, name, place, size);
        return read_by_name(ff, [&](const char* file) { return lgetxattr(file, name, place, size); });
    });
    if (length < 0) return false;
    value = {room.data(), static_cast<size_t>(length)};
    return true;
}

// --- Backup ---------------------------------------------------------------------------------------------------------

static void append_record(xattr_data_t& data, const FF_PKT* ff, std::string_view name, mode_t kind,
                          std::string_view value) {
    struct stat status = ff->statp;
    // Keeps the file's read and write permissions, drops the execute bits and puts in the kind: a
    // file with 0755 gives 0100644 for an attribute and 040644 for the "." record.
    status.st_mode = kind | (status.st_mode & 0666);
    status.st_nlink = 1;
    status.st_rdev = 0;
    // set_xattr() and add_xattr() compare this with the length that arrives, and so notice a value
    // that was cut short.
    status.st_size = static_cast<off_t>(value.size());
    char packet[STAT_PACKET_SIZE];
    encode_stat(packet, &status, sizeof(status), 0, STREAM_XATTR_SOLARIS);
    data.content.append(1, '/').append(name).push_back('\0');
    // The single zero byte closes an empty text between stat packet and value; unpack_xattr()
    // expects it. A value comes last and may hold zero bytes itself.
    data.content.append(packet, strlen(packet) + 1).append(1, '\0').append(value);
    // Ends are offsets in the whole content, not lengths, so they stay right when the content
    // moves as it grows.
    data.ends.push_back(data.content.size());
}

static bxattr_exit_code read_xattr(FD_JCR* jcr, const FF_PKT* ff, const char* name) {
    DMSG(400, "processing extended attribute %s%s on file \"%s\"\n", "/", name, ff->fname);
    std::string_view value;
    if (!attribute_value(jcr, ff, name, value)) {
        if (has_vanished(errno)) return bxattr_exit_ok;
        berrno error;
        Mmsg(jcr->errmsg, "Unable to open xattr %s on \"%s\": ERR=%s\n", name, shown_name(ff->fname),
             error.bstrerror());
        return bxattr_exit_error;
    }
    xattr_data_t& data = *jcr->xattr_data;
    // Written only once a first value has been read, so the "." record stands in front of all the
    // file's attributes.
    if (data.ends.empty()) append_record(data, ff, ".", S_IFDIR, "");
    append_record(data, ff, name, S_IFREG, value);
    return bxattr_exit_ok;
}

bxattr_exit_code read_xattrs(FD_JCR* jcr, const FF_PKT* ff) {
    xattr_data_t& data = *jcr->xattr_data;
    // Both must be emptied together, or records of the file before would be sent with this one.
    data.content.clear();
    data.ends.clear();
    data.device.enter(ff->statp.st_dev, SAVE_NATIVE);
    if (!(data.device.flags & SAVE_NATIVE)) return bxattr_exit_ok;

    std::string_view names;
    if (!attribute_names(jcr, ff, names)) {
        // Remembered for the device: while the flag is off, the test above ends the call before
        // any names are read.
        if (errno == EOPNOTSUPP) data.device.flags &= ~SAVE_NATIVE;
        if (errno == EOPNOTSUPP || has_vanished(errno)) return bxattr_exit_ok;
        berrno error;
        Mmsg(jcr->errmsg, "Unable to list the xattr space on file \"%s\": ERR=%s\n", shown_name(ff->fname),
             error.bstrerror());
        return bxattr_exit_error;
    }
    // One failed attribute makes the result an error, but the records of the others stay in
    // data.content. A folder then gets no lone "." record, which would tell a restore that it had
    // no attributes.
    bxattr_exit_code result = bxattr_exit_ok;
    while (!names.empty()) {
        // Stays valid after the next step, which only moves the view. "user.a", zero byte,
        // "user.b", zero byte is walked in two steps of seven bytes.
        const char* name = names.data();
        names.remove_prefix(strlen(name) + 1);
        // The others are saved whatever becomes of one.
        if (!kind_of(name) || strcmp(name, MADE_ON_THE_WAY) == 0 || (ff->flags & FO_SAVE_ACL && is_list_of_xfs(name)))
            continue;
        if (read_xattr(jcr, ff, name) != bxattr_exit_ok) result = bxattr_exit_error;
    }
    // So that a restore knows it of a folder that is there already
    if (result == bxattr_exit_ok && S_ISDIR(ff->statp.st_mode) && data.ends.empty())
        append_record(data, ff, ".", S_IFDIR, "");
    return result;
}

bxattr_exit_code build_xattr_streams(FD_JCR* jcr, FF_PKT* ff) {
    const xattr_data_t& data = *jcr->xattr_data;
    // Each record reaches from the end of the one before to its own: ends of 40 and 95 give
    // records of 40 and 55 bytes.
    size_t begin = 0;
    for (size_t end : data.ends) {
        const auto length = static_cast<uint32_t>(end - begin);
        DMSG(400, "Backing up XATTR <%s>\n", data.content.c_str() + begin);
        if (!send_record(jcr, ff->FileIndex, STREAM_XATTR_SOLARIS, data.content.data() + begin, length)) {
            return bxattr_exit_fatal;
        }
        // Only records that were sent are counted. The first failure is fatal and leaves the rest
        // unsent.
        jcr->JobBytes += length;
        begin = end;
        DMSG(200, "XATTR of file: %s successfully backed up!\n", ff->fname);
    }
    return bxattr_exit_ok;
}

// --- Restore --------------------------------------------------------------------------------------------------------

namespace {

// Name and value point into the record and may be used only as long as that stays in place; the
// status is a decoded copy.
struct SavedXattr {
    const char* name; // without the slash in front
    struct stat status;
    std::string_view value;
};

} // namespace

static bool unpack_xattr(std::string_view content, SavedXattr& saved) {
    const size_t name_end = content.find('\0');
    // An empty record has no zero byte, so the first test refuses it before front() is called.
    if (name_end == content.npos || content.front() != '/') return false;
    const size_t status_end = content.find('\0', name_end + 1);
    if (status_end == content.npos) return false;
    // The third zero byte ends the text between status and value. All behind it is the value,
    // which may be empty: "/user.a", a packet, two zero bytes and "xyz" give the value "xyz".
    const size_t list_end = content.find('\0', status_end + 1);
    if (list_end == content.npos) return false;
    int32_t LinkFI;
    saved.name = content.data() + 1;
    decode_stat(content.data() + name_end + 1, &saved.status, sizeof(saved.status), &LinkFI);
    saved.value = content.substr(list_end + 1);
    return true;
}

// Takes away what others have given a folder since. Attributes of other kinds are the system's own.
static void drop_later_attributes(int folder) {
    std::vector<char> names(MAX_SIZE);
    // The names are copied out before anything is removed, so the removals can't disturb the walk.
    // If listing fails, the length of -1 ends the loop at once and the folder stays as it is.
    const ssize_t length = listxattr(DescriptorName(folder), names.data(), names.size());
    for (const char* name = names.data(); name < names.data() + length; name += strlen(name) + 1) {
        if (std::string_view(name).starts_with(kinds[0].beginning) && strcmp(name, MADE_ON_THE_WAY) != 0)
            removexattr(DescriptorName(folder), name);
    }
}

static bxattr_exit_code set_xattr(FD_JCR* jcr, int fd, const char* file, const SavedXattr& saved) {
    if (strcmp(saved.name, ".") == 0) return bxattr_exit_ok; // in front of the others
    xattr_data_t& data = *jcr->xattr_data;
    // An attribute is recorded as a regular file; anything else is refused like an unknown kind.
    const AttributeKind* kind = S_ISREG(saved.status.st_mode) ? kind_of(saved.name) : nullptr;
    if (!kind) {
        Mmsg(jcr->errmsg, "Unable to open xattr %s on file \"%s\": ERR=no such kind on this system\n", saved.name,
             file);
        return bxattr_exit_error;
    }
    if (static_cast<uint64>(saved.status.st_size) != saved.value.size()) {
        Mmsg(jcr->errmsg, "Unable to restore data of xattr %s on file \"%s\": Not all data available in xattr stream\n",
             saved.name, file);
        return bxattr_exit_error;
    }
    // The file system has refused this kind before. The loss is only counted, so the message
    // appears once and not for each file.
    if (!(data.device.flags & kind->restore)) {
        data.nr_errors++;
        return bxattr_exit_ok;
    }
    if (set_attribute(fd, saved.name, saved.value) == 0) return bxattr_exit_ok;
    berrno error;
    // Noted in the data of the access control lists, so that lack of room is recorded in one place
    // for both.
    if (is_full(errno)) jcr->acl_data->room_missing = true;
    if (errno == EOPNOTSUPP) {
        // Only this kind is given up: if "trusted." is refused, 0xE becomes 0x6, and "user." and
        // "security." are still tried.
        data.device.flags &= ~kind->restore;
        Mmsg(jcr->errmsg, "Failed to restore extended attributes on file \"%s\"\n", file);
        DMSG(100, "Unable to restore extended attributes on file \"%s\", filesystem doesn't support this\n", file);
    } else {
        Mmsg(jcr->errmsg, "Unable to restore data of xattr %s on file \"%s\": ERR=%s\n", saved.name, file,
             error.bstrerror());
    }
    return bxattr_exit_error;
}

bxattr_exit_code parse_xattr_streams(FD_JCR* jcr, int32_t stream, char* content, uint32_t content_length) {
    const char* file = jcr->last_fname;
    const int fd = restored_entry(jcr);
    struct stat status;
    if (fd < 0) return bxattr_exit_ok; // gone since, or another name for a file that has its attributes
    if (fstat(fd, &status) != 0) {
        berrno error;
        Mmsg(jcr->errmsg, "Unable to stat file \"%s\": ERR=%s\n", file, error.bstrerror());
        return bxattr_exit_error;
    }
    // Taken from the file as it is now on disk, not from the saved status, since the flags
    // describe the file system that is written to.
    jcr->xattr_data->device.enter(status.st_dev, RESTORE_ALL);
    if (stream != STREAM_XATTR_SOLARIS) {
        Mmsg(jcr->errmsg, "Can't restore Extended Attributes of %s - incompatible xattr stream encountered - %d\n",
             file, stream);
        return bxattr_exit_error;
    }
    SavedXattr saved;
    if (!unpack_xattr({content, content_length}, saved)) {
        Mmsg(jcr->errmsg, "Illegal xattr stream, failed to parse xattr stream on file \"%s\"\n", file);
        return bxattr_exit_error;
    }
    // The "." record comes before the attributes, so old ones are removed before saved ones are
    // set. In any other order this would delete what was just restored.
    if (S_ISDIR(status.st_mode) && strcmp(saved.name, ".") == 0) drop_later_attributes(fd);
    return set_xattr(jcr, fd, file, saved);
}

// Applies the same tests as set_xattr() but writes no message and touches no file. False means the
// record couldn't be used and the list is unchanged; a "." record is accepted without an entry.
bool add_xattr(std::string_view content, std::vector<FileAttribute>& attributes) {
    SavedXattr saved;
    if (!unpack_xattr(content, saved)) return false;
    if (strcmp(saved.name, ".") == 0) return true; // in front of the others
    const bool is_usual = S_ISREG(saved.status.st_mode) && kind_of(saved.name) &&
                          static_cast<uint64>(saved.status.st_size) == saved.value.size();
    // The value is copied because `saved` only points into the record.
    if (is_usual) attributes.push_back({saved.name, std::string(saved.value)});
    return is_usual;
}
