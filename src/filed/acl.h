// Access control lists (acl.cc) and extended attributes (xattr.cc) of saved files. Each file's travel to the storage
// daemon as records of their own, behind its data, and come back to be set on the restored file, whose name is the job's
// `last_fname`.
//
// A list (stream 1012) is the text of findlib/acl_text.h with its NUL. A folder without any has a record with what its
// mode says: neither it nor what is made in it gets one. So has a file, but only where a restore could give it the list of
// a folder above. An extended attribute (stream 1995) is
//    /<name>^@<stat packet>^@^@<value>      as a regular file of the value's size
// and in front of a file's first one comes the folder that they'd lie in, "/.", without a value.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "lib/core/memory.h"
#include "lib/core/types.h"

struct FD_JCR;
struct FileAttribute;

// Results. An error's text is in the job's `errmsg`; after a fatal one the storage connection is gone.
enum bacl_exit_code : int { bacl_exit_fatal = -1, bacl_exit_error = 0, bacl_exit_ok = 1 };
enum bxattr_exit_code : int { bxattr_exit_fatal = -1, bxattr_exit_error = 0, bxattr_exit_ok = 1 };

// What a file system supports is found out with the first file on each device; `flags` hold for `current_dev`.
struct DeviceFlags {
    dev_t current_dev = ~dev_t{0};
    uint32_t flags = 0;
    void enter(dev_t device, uint32_t all) {
        if (device == current_dev) return;
        current_dev = device;
        flags = all;
    }
};

// Working data of one job, owned by its data path: made before the first file, freed after the last.
struct acl_data_t : SMARTALLOC {
    DeviceFlags device;
    uint32_t nr_errors = 0;
    // Of the file that is being restored: its list couldn't be set; the disk had no room for that or an attribute.
    bool list_missing = false, room_missing = false;
    std::string content;
    // The folder of the file that was saved last, and for it and each one above whether new files in it may get a list.
    struct Level {
        size_t length; // of its name
        bool passes_on;
    };
    std::string folder;
    std::vector<Level> above;
    // Of the restored folders that have a list: what they pass on, once everything below them is there.
    struct Folder {
        size_t below; // of its TargetName
        std::string defaults;
    };
    std::map<std::string, Folder, std::less<>> folders;
};
struct xattr_data_t : SMARTALLOC {
    DeviceFlags device;
    uint32_t nr_errors = 0;
    std::string content;      // the records of the current file, one behind the other
    std::vector<size_t> ends; // of each of them
    std::vector<char> value;
    // The names of all attributes of the current file, lists included, or why there are none.
    std::vector<char> names;
    size_t names_length = 0;
    int names_error = 0;
    bool names_known = false;
};
void new_acl_and_xattr_data(FD_JCR* jcr); // fills jcr->acl_data and jcr->xattr_data
void free_acl_and_xattr_data(FD_JCR* jcr);

// Read what the walk's current file has, through ff->bfd when that is open, else by its name. An error leaves what could
// be read. To be called before anything of the file is sent, so that it can be left out.
void forget_attribute_names(FD_JCR* jcr); // first: another file is the current one
bacl_exit_code read_acl(FD_JCR* jcr, const FF_PKT* ff);
bxattr_exit_code read_xattrs(FD_JCR* jcr, const FF_PKT* ff);

// Send it, behind the file's attributes and data.
bacl_exit_code build_acl_streams(FD_JCR* jcr, FF_PKT* ff);
bxattr_exit_code build_xattr_streams(FD_JCR* jcr, FF_PKT* ff);

// Set one record's content on what was restored last (restored_entry). The file must have its owner by then: changing that takes
// rights away again.
bacl_exit_code parse_acl_streams(FD_JCR* jcr, int32_t stream, char* content, uint32_t content_length);
bxattr_exit_code parse_xattr_streams(FD_JCR* jcr, int32_t stream, char* content, uint32_t content_length);

// What one record of stream 1012 or 1995 gives a regular file that is made with its attributes (create_whole_file). False: the
// functions above have something to tell about the record. Any thread may call these.
bool add_acl(std::string_view content, std::vector<FileAttribute>& attributes);
bool add_xattr(std::string_view content, std::vector<FileAttribute>& attributes); // names lie in `content`

// Lists of folders have a second half, which new files in them get. It is set last, so that no file of a later backup
// gets it that was saved without. The first function is called when a folder's own record has come without a list, the second one
// when it has its rights.
void forget_folder_list(FD_JCR* jcr);
void mark_without_list(FD_JCR* jcr);
void set_folder_lists(FD_JCR* jcr);

// --- For acl.cc and xattr.cc ----------------------------------------------------------------------------------------

// The names of the current file's attributes, each with a NUL. False with errno.
bool attribute_names(FD_JCR* jcr, const FF_PKT* ff, std::string_view& names);
// One attribute's value, which lasts until the next call. False with errno.
bool attribute_value(FD_JCR* jcr, const FF_PKT* ff, const char* name, std::string_view& value);

// The file or the attribute has gone since: there is nothing to save or to set.
bool has_vanished(int error);
bool is_full(int error); // the disk, or the share of the file's owner
