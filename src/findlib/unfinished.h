// What a restore writes is its own until it takes its place, in one step and whole: whatever fails before leaves alone what
// stands there. Until then a file has no name, or, where the disk knows no such files, one beside its place that holds the
// job. So nobody ever renames or removes what another restore writes, not even one of another host on a file server.
//
// What a killed job has left under such a name goes when the daemon starts again: for each name there is a link in a folder of
// the daemon's own, which leads to where that name is in use.
#pragma once

#include <sys/types.h>

#include <string>
#include <utility>

#include "lib/core/types.h"

struct Place { // where a name lies
    int folder;
    const char* name;
};

// Takes the folder for those links, after it has begun to remove what those in it lead to: only the last run can have left
// them. To be called once, when the daemon starts.
void remove_unfinished_of_last_run(const std::string& links);

// The name of what one thread of a job makes.
class OwnName {
public:
    OwnName(const char* job, int thread);
    ~OwnName();
    OwnName(const OwnName&) = delete;
    OwnName& operator=(const OwnName&) = delete;

    const char* in(int folder); // from now on it is in use there

private:
    std::string name_, link_; // the link is empty where none are kept
    std::pair<dev_t, ino_t> folder_ = {};
};

OwnName& own_name(JCR* jcr); // of its own thread; it lives as long as the job's list of paths (path_list.cc)

// All of these: false or -1 with errno.

int open_unfinished(int folder, OwnName& own);              // a regular file, for writing, closed to all others
void remove_unfinished(int file, int folder, OwnName& own); // the caller closes it; does nothing for one in its place

// Puts such a file in the place of anything but a folder.
bool move_into_place(int file, const Place& place, OwnName& own);

bool rename_into_place(const Place& place, OwnName& own); // what has the name; it goes when that fails
bool keeps_all_names(int folder); // it only takes new ones (chattr +a): nothing can be replaced there

// The same for what is whole at once: `make` creates something by the name that it is given in that folder.
template<typename Make>
bool make_in_place(const Place& place, OwnName& own, const Make& make) {
    if (make(place.name)) return true;
    return errno == EEXIST && !keeps_all_names(place.folder) && make(own.in(place.folder)) &&
           rename_into_place(place, own);
}
