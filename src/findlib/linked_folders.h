// The folders behind links that a file set names. Such a link is saved as what it is; what its folder holds is in the backup
// only if the walk comes to that folder by another name.
#pragma once

#include <sys/types.h>

#include <map>
#include <string>
#include <utility>

#include "lib/core/types.h"

struct findFILESET;

class LinkedFolders {
public:
    explicit LinkedFolders(const findFILESET* fileset) : unread_(fileset) {}

    // The walk tells of each name that is a link, and of each folder whose entries it reads.
    void met_link(const char* name);
    void entered(dev_t device, ino_t inode);

    void report_missing(JCR* jcr) const; // after the walk: those that weren't entered are errors of the job

private:
    void add(const char* name);

    const findFILESET* unread_;                                 // until all its names have been looked at
    std::multimap<std::pair<dev_t, ino_t>, std::string> links_; // by their folders
};
