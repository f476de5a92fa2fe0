// Restore side: creates the object that an attribute record describes, and the directories above it.
#pragma once

#include <sys/stat.h>

#include <span>
#include <string>

#include "findlib/bfile.h"
#include "findlib/target_folder.h"
#include "findlib/unfinished.h"
#include "lib/core/types.h"

enum CreateResult : int {
    CF_SKIPPED = 1, // nothing more is to be done: the replace rule, or another name for a file that stays as it is
    CF_ERROR = 2,   // the job has a message
    CF_OPEN_FOR_DATA = 3, // created and open in the BFILE; the caller writes the data, then calls set_attributes
    CF_CREATED = 4,       // created whole; no data follows
};

// `replace`: 'a' always, 'w' only if the saved file is newer, 'o' only if it is older, 'n' never.
int create_file(JCR* jcr, ATTR* attr, BFILE* bfd, int replace);

// For a file that is created later: the folder of attr->ofname, as find_target_folder gives it.
int find_folder_above(JCR* jcr, const ATTR* attr);

// An extended attribute, or a list as the system has it (acl_text.h).
struct FileAttribute {
    const char* name;
    std::string value;
};

// Creates a regular file with all its data, owner, mode, times and attributes, in the place of anything but a folder.
// `may_inherit`: a list from the folder, which it doesn't keep. False: that wasn't possible, and nothing has changed;
// create_file finds out why. Any thread may call it, with a name of its own.
bool create_whole_file(const Place& place, OwnName& own, bool may_inherit, const struct stat& saved,
                       std::string_view data, std::span<const FileAttribute> attributes);

// A regular file that is open in the BFILE for its data is under its name only after this. What stands there goes in that
// same step. One that is damaged, or shorter than it was, replaces nothing: it gets a place that is free. False after a
// message; the file is closed then. Does nothing for others, nor for one that has its place.
bool take_place(JCR* jcr, const ATTR* attr, BFILE* bfd, bool is_damaged = false);

// Closes such a file, of which nothing stays, with a message. Closes others only.
void remove_unfinished_file(JCR* jcr, const ATTR* attr, BFILE* bfd);

// The descriptor (O_PATH) of what has been created as attr->ofname; the caller closes it. -1 with errno when there is
// nothing any more, or something of another kind.
int open_restored(JCR* jcr, const ATTR* attr);

// Makes sure that the directory `path` and all above it exist (makepath.cc). False after a message. Those that it makes are closed
// until the end of the restore, or until their own records come (restored_folders.h): what they get then are the rights given here,
// but with `keep_dir_modes` those above keep the usual ones.
bool makepath(ATTR* attr, TargetName path, mode_t mode, mode_t parent_mode, uid_t owner, gid_t group,
              int keep_dir_modes);

// The message for a file whose folder can't be reached (WAY_REFUSED).
void report_refused(JCR* jcr, const ATTR* attr);

// Whoever owns a file lends his rights by these, so without its owner it gets none of them.
inline constexpr mode_t SET_ID_BITS = S_ISUID | S_ISGID;

// --- Where a saved name leads (below_prefix.cc) ---------------------------------------------------------------------

bool is_restored_elsewhere(const JCR* jcr, const ATTR* attr); // than where the file was saved

// Resolves ".." in a saved name, in place: only then rename rules see where the name really lies.
void resolve_parents(char* name);

// --- What a restore has made so far (path_list.cc) ------------------------------------------------------------------

// The directories that this restore has created: their own records may still set owner, mode and times. The list is
// freed with the job at the latest.
void path_list_init(JCR* jcr);
bool path_list_add(JCR* jcr, uint32_t len, const char* name);
bool path_list_lookup(JCR* jcr, const char* name);
void free_path_list(JCR* jcr);
TargetFolders* path_list_folders(JCR* jcr); // what target_folder.cc keeps for the job

// Records come in the order of their backups. Call this between two of them: what is newer wins, so whatever an older one had
// in its place gives way.
void path_list_next_backup(JCR* jcr);

// The symbolic links that this restore has created elsewhere than in their old place, with what they lead to.
void path_list_add_link(JCR* jcr, const char* name, const char* target);
const char* path_list_lookup_link(JCR* jcr, const char* name); // null: no such link

// Whether the way to what the current backup has leads through such a link. One of an older backup may have become a folder
// since; but where that backup has gone through it itself, which path_list_pass_link notes, it was a way for both.
bool path_list_is_way(JCR* jcr, const char* name);
void path_list_pass_link(JCR* jcr, const char* name);

// Whether a file or folder came with this restore, without a list of them all: it was made since, and is dated before. Files
// that other threads make date their folder anew until the restore ends: for one that isn't empty, `is_dated` is false. Not
// every disk tells.
bool is_made_by_restore(JCR* jcr, int folder, const char* name, bool is_dated = true);

// The files that this restore has created, where a replace rule or a hard link asks for it.
void path_list_add_file(JCR* jcr, const char* name);
bool path_list_lookup_file(JCR* jcr, const char* name);
