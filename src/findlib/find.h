// The walk over a job's file set: which files there are, which of them the options let in, which changed. It hands each
// one to a callback with a file type code and never reads file data itself. find.cc goes through the file set,
// find_one.cc down each tree.
#pragma once

#include <regex.h>
#include <sys/stat.h>

#include <string>
#include <unordered_map>
#include <utility>

#include "findlib/bfile.h"
#include "findlib/streams.h"
#include "lib/core/list.h"
#include "lib/core/types.h"

// Option bits of an option block, copied into the packet for each file.
enum FindOption : uint32_t {
    FO_PLUGIN_PORTABLE = 0x1,
    FO_DIGEST_MD5 = 0x2,
    FO_COMPRESS = 0x4,
    FO_NO_RECURSE = 0x8,
    FO_MULTI_FS = 0x10,
    FO_SPARSE_DATA = 0x20,
    FO_REPLACE_NEWER = 0x40,
    FO_REPLACE_NEVER = 0x80,
    FO_READ_FIFO = 0x100,
    FO_DIGEST_SHA1 = 0x200,
    FO_PORTABLE_FMT = 0x400,
    FO_MTIME_ONLY = 0x800,
    FO_KEEP_ATIME = 0x1000,
    FO_EXCLUDE_MATCH = 0x2000,
    FO_SAVE_ACL = 0x4000,
    FO_NO_HARDLINKS = 0x8000,
    FO_IGNORE_CASE = 0x10000,
    FO_MAC_FORKS = 0x20000,
    FO_WIN32_SPLIT = 0x40000,
    FO_DIGEST_SHA256 = 0x80000,
    FO_DIGEST_SHA512 = 0x100000,
    FO_ENCRYPT_DATA = 0x200000,
    FO_OPEN_NOATIME = 0x400000,
    FO_ENHANCED_WILD = 0x800000,
    FO_CHANGE_CHECK = 0x1000000,
    FO_PATH_STRIP = 0x2000000,
    FO_OBEY_NODUMP = 0x4000000,
    FO_SAVE_XATTR = 0x8000000,
    FO_DELTA_SEQ = 0x10000000,
    FO_PLUGIN_DATA = 0x20000000,
    FO_KEEP_OFFSETS = 0x40000000,
};
inline constexpr uint32_t FO_LEAVE_ATIME = FO_KEEP_ATIME | FO_OPEN_NOATIME; // reading shall not move it
inline constexpr uint32_t FO_ANY_DIGEST = FO_DIGEST_MD5 | FO_DIGEST_SHA1 | FO_DIGEST_SHA256 | FO_DIGEST_SHA512;

inline constexpr uint32_t COMPRESS_GZIP = 0x475A4950;
inline constexpr uint32_t COMPRESS_LZO1X = 0x4C5A4F58;

inline constexpr int MAX_FOPTS = 30; // room of the option-letter texts

// One option block of an include block. The lists own what they hold.
struct findFOPTS {
    uint32_t flags;
    uint32_t Compress_algo;
    int Compress_level;
    int strip_path;
    char VerifyOpts[MAX_FOPTS];
    char AccurateOpts[MAX_FOPTS];
    char BaseJobOpts[MAX_FOPTS];
    char* plugin;
    alist regex; // of regex_t*
    alist regexdir;
    alist regexfile;
    alist wild; // of char*
    alist wilddir;
    alist wildfile;
    alist wildbase;
    alist base;
    alist fstype;
    alist drivetype;
};

// One include or exclude block.
struct findINCEXE {
    findFOPTS* current_opts; // being filled by the file-set commands
    alist opts_list;         // of findFOPTS*
    alist name_list;         // of char*: the names to walk
    alist own_names;         // of char*: those that somebody has written himself, and no list
    alist plugin_list;       // of char*: plug-in commands
    char* ignoredir;         // a directory that holds a file of this name is left out
};

struct findFILESET {
    int state; // of the file-set parser
    findINCEXE* incexe;
    alist include_list; // of findINCEXE*
    alist exclude_list;
};

class LinkedFolders;
class ReadAhead;
struct s_included_file; // findlib/match.h
struct s_excluded_file;

// A file with several names, remembered when its first name is saved.
struct f_link {
    std::string name;       // full name of the first copy; empty: it wasn't saved
    int64 birth;            // nanoseconds since the epoch, 0 if unknown: an inode number may come back as another file
    int strip_path;         // folders that the name of the first copy goes out without
    uint32_t FileIndex = 0; // of the first copy; 0 until its callback has run
    int32_t digest_stream = 0;
    std::string digest = {};
};
using FileId = std::pair<dev_t, ino_t>;
struct LINKHASH {
    size_t operator()(const FileId& id) const noexcept { return id.second ^ id.first << 32; }
};

using file_save_t = int(JCR* jcr, FF_PKT* ff_pkt, bool top_level);
using plugin_save_t = int(JCR* jcr, FF_PKT* ff_pkt, bool top_level);
using check_changes_t = bool(JCR* jcr, FF_PKT* ff_pkt);
using unreadable_t = void(JCR* jcr, FF_PKT* ff_pkt);

// What the find packet says of a directory as well before its entries as after them.
struct FolderState {
    struct stat statp; // taken without following links
    int type;          // FileType
    uint32_t flags;    // FindOption bits of the current option block
    uint32_t Compress_algo;
    int Compress_level;
    int strip_path;
    alist* fstypes; // shared with the option block
    alist* drivetypes;
    int32_t delta_seq;
    int32_t LinkFI; // FT_LNKSAVED: FileIndex of the first copy
    f_link* linked; // the current file is the first copy of a hard-linked file
    bool accurate_found;
};

// The find packet: the state of one walk, and the file that it has reached.
struct FF_PKT : FolderState {
    char* top_fname; // file-set name, or plug-in command, that is being walked
    char* fname;     // full name of the current file
    char* link;      // target of a link; first copy of a hard link; a directory's name with one "/" at its end
    char* object_name;
    char* object;
    char* plugin; // named by the current option block
    POOLMEM* sys_fname;
    POOLMEM* fname_save; // the file daemon's copies while it rewrites names
    POOLMEM* link_save;
    POOLMEM* ignoredir_fname;
    char* digest; // of the first copy of a hard-linked file
    uint32_t digest_len;
    int32_t digest_stream;
    int32_t FileIndex; // set by the callback
    int32_t object_index;
    int32_t object_len;
    int32_t object_compression;
    int ff_errno;      // of a failed stat, link read or directory open
    BFILE bfd;         // the file daemon reads through it
    utime_t save_time; // changed before: unchanged
    bool null_output_device;
    bool incremental;
    bool no_read;
    char VerifyOpts[20];
    char AccurateOpts[20];
    char BaseJobOpts[20];
    s_included_file* included_files_list;
    s_excluded_file* excluded_files_list;
    s_excluded_file* excluded_paths_list;
    findFILESET* fileset;
    file_save_t* file_save;
    plugin_save_t* plugin_save;
    check_changes_t* check_fct; // replaces the save-time rule
    int link_strip_path;        // FT_LNKSAVED: folders that the name of the first copy has gone out without
    bool cmd_plugin;
    bool opt_plugin;
    std::unordered_map<FileId, f_link, LINKHASH>* linkhash; // allocated when first needed
    BFILE rsrc_bfd;
    int folder;                       // descriptor of the current file's folder, or AT_FDCWD
    const char* folder_entry;         // its name there; null when the walk isn't on a file
    ReadAhead* read_ahead;            // the caller's, for a walk that reads all files; or null
    LinkedFolders* linked_folders;    // the caller's, who asks it after the walk; or null
    int opened_file;                  // the current file, if that has opened it and `statp` is its status; else -1
    const struct stat* folder_status; // of that folder; null for a name of the file set
    bool callback_numbers_files;      // FileIndex has been set: a hard link's first name without one wasn't saved
    unreadable_t* unreadable_fct;     // told of every name at or below which files may exist that the walk didn't see

    // For programs that link the library and run elsewhere too. The walk follows no links and finds none of the others.
    bool dereference;
    bool volhas_attrlist; // the volume keeps lists of attributes
    struct {
        uint32_t length;
        char finder[32];
        int64 resource_length;
    } hfsinfo;
};

FF_PKT* init_find_files();       // freed by term_find_files
int term_find_files(FF_PKT* ff); // the number of hard-link entries freed

inline constexpr char DEFAULT_BASE_JOB_OPTIONS[] = "Jspug5";

void set_find_options(FF_PKT* ff, int incremental, utime_t save_time);
void set_find_changed_function(FF_PKT* ff, check_changes_t* check_fct);

// Walks the whole file set. 1: it ran to the end; 0: a callback stopped it. A callback returns 1 or more to go on, 0 to
// stop, below 0 to skip the file (a directory isn't descended then).
int find_files(JCR* jcr, FF_PKT* ff, file_save_t* file_save, plugin_save_t* plugin_save);

// Folders whose full names, with the "/" at their ends, are longer are left out: the catalog holds no longer ones.
inline constexpr size_t MAX_FOLDER_NAME = 65535;

// Walks one name and all below it. `parent_device`: device of the directory above, NO_DEVICE for a top-level name.
// `filter`: below the top, only what accept_file lets in is handed over. A callback may shorten the packet's names in
// place and must put them back.
inline constexpr dev_t NO_DEVICE = ~dev_t{0};
int find_one_file(JCR* jcr, FF_PKT* ff, file_save_t* handle_file, char* fname, dev_t parent_device, bool top_level,
                  bool filter = false);

// Where the walk has met a file, so that it can be visited once more.
struct FilePlace {
    findINCEXE* block;
    char* top_fname;
    std::string fname;
    dev_t folder_device; // NO_DEVICE for a name of the file set
    ino_t folder_inode;
};
FilePlace place_of(const FF_PKT* ff);

bool is_saved(const FF_PKT* ff, dev_t device, ino_t inode); // the walk has handed over a file with several names

// Hands the file over as if the walk came to it now. False when its folder isn't there any more, or another one is.
bool visit_again(JCR* jcr, FF_PKT* ff, file_save_t* file_save, const FilePlace& place);

// For the callback: opens the current file for reading in ff->bfd, through the descriptor of its folder. As bopen: the
// descriptor, or -1 with the error number in ff->bfd.berrno. `flags` are added to O_RDONLY; for an FT_REG file
// O_NOFOLLOW | O_NONBLOCK keep out a link or FIFO that has taken its place.
int open_current_file(FF_PKT* ff, uint64 flags);

// A block that leaves out these kinds of file systems below the names of the file set, and nothing else.
bool excludes_disks(const findFOPTS& options);

// The settings for a name of the file set: those of all the block's options together. They are made anew for each one,
// since the walk leaves the settings of its last file behind.
void take_block_settings(FF_PKT* ff, findINCEXE* block);

bool accept_file(FF_PKT* ff);   // option blocks let it in; copies the matching block's settings into the packet
bool is_in_fileset(FF_PKT* ff); // named itself in a block
bool check_changes(JCR* jcr, FF_PKT* ff);
// A device or FIFO that the file set names is read as data. Its times are those of its node: what is read there changes
// without touching them.
bool is_read_as_data(const FF_PKT* ff);
// When the link was made or changed that leads to the current folder of the file set, as /home may for `File = /home/`. 0: it is
// no link. The folder's record has to come with each one of the link: a later link alone means that the folder is gone.
time_t link_to_folder(const FF_PKT* ff);
bool created_before(const FF_PKT* ff, utime_t time); // the current file, as far as the file system knows
bool has_file_changed(JCR* jcr, FF_PKT* ff);         // differs from the status taken by the walk
void ff_pkt_set_link_digest(FF_PKT* ff, int32_t digest_stream, const char* digest, uint32_t len);

// fstype.cc
bool fstype(const char* fname, char* fs, int fslen); // name of the file system's type
// The same for `name` in the open folder, which lies on this device. Null when nobody knows; valid until the thread asks
// again.
const char* fstype_at(int folder, const char* name, dev_t device);
bool drivetype(const char* fname, char* dt, int dtlen);
// For programs that link the library:
bool fstype_equals(const char* fname, const char* fstypename);
int get_win32_driveletters(FF_PKT* ff, char* letters); // always 0: there are none here

extern int path_max;
extern int name_max;
