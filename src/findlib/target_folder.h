// The way to what a restore writes. Users of a host can put links in the place of their folders, and an earlier restore has
// left those that it brought back, so no restored name may simply be opened. This module goes to the folder of a name from
// one to the next, by descriptors, and hands its descriptor out; whatever is then made, changed or removed relative to it
// stays there, whoever changes names in the meantime.
//
// A restored name has two parts. What leads to the folder that the restore was sent to (or the whole name, when it writes
// in place) is the administrator's: there a link is followed when root owns it, and only root can have changed which
// folders lead to it. Below that folder no link is followed, but for those that this restore has made itself and that
// stay inside; one that leads out gives way to a folder of its name.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "lib/core/types.h"

struct TargetName {
    std::string_view path; // of a folder, absolute; "" is "/"
    size_t below;          // bytes at its end that lie below the folder that the restore was sent to
};

// The folder that gets what was saved in the folder `saved`; both names without a slash at their end (below_prefix.cc).
TargetName target_name(const JCR* jcr, std::string_view saved, std::string_view path);

inline constexpr int FOLDER_MISSING = -1;
inline constexpr int WAY_REFUSED = -2; // why_refused says why

// The folder's descriptor (O_PATH), which belongs to the job and holds until two other folders have been asked for.
int find_target_folder(JCR* jcr, TargetName name);

// Called for each folder that was made on the way, with its descriptor and its name.
using FolderMade = std::function<void(int folder, TargetName name, bool is_last)>;

// The same, and makes what is missing. FOLDER_MISSING: after a message, or the job has been cancelled.
int make_target_folder(JCR* jcr, TargetName name, const FolderMade& made);

// The folder that was handed out last; for another path the one that is found there.
int target_folder_again(JCR* jcr, std::string_view path);
TargetName last_target_folder(JCR* jcr); // its name, which holds as long as its descriptor

// "the link /x isn't followed", as part of a message.
const char* why_refused(JCR* jcr);

// Whether what is made in the folder that was handed out last gets an access control list from it.
bool passes_list_on(JCR* jcr);
void drop_inherited_lists(int fd); // of a new file or folder

class TargetFolders; // the open folders of a job; they live as long as its list of paths (path_list.cc)
TargetFolders* new_target_folders(JCR* jcr);
void free_target_folders(TargetFolders* folders);

// --- What was restored last -----------------------------------------------------------------------------------------
// Its descriptor, for the lists and attributes that come behind it; -1: none. It may be one of O_PATH, which the calls
// below take as well as others.
int restored_entry(JCR* jcr);
void hold_restored_entry(JCR* jcr, int fd); // takes it over; -1 closes the last one

int set_owner(int fd, uid_t owner, gid_t group); // these as the calls of the system
int set_mode(int fd, mode_t mode);
int set_times(int fd, const timespec times[2]);
int set_attribute(int fd, const char* name, std::string_view value);
