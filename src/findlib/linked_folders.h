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
    explicit LinkedFolders(const findFILESET* fileset);

    void entered(dev_t device, ino_t inode) { links_.erase({device, inode}); } // the walk reads this folder
    void report_missing(JCR* jcr) const; // after the walk: those that weren't entered are errors of the job

private:
    std::multimap<std::pair<dev_t, ino_t>, std::string> links_; // by their folders
};
