// Which links of a file set lead to folders, and which of these the walk has read.
#include "findlib/linked_folders.h"

#include <sys/stat.h>
#include <unistd.h>

#include "findlib/find.h"
#include "findlib/system_name.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"
#include "lib/text/shown_name.h"

void LinkedFolders::add(const char* name) {
    char target;
    struct stat folder;
    if (readlink(SystemName(name), &target, 1) > 0 && stat(SystemName(name), &folder) == 0 && S_ISDIR(folder.st_mode)) {
        links_.emplace(std::pair(folder.st_dev, folder.st_ino), name);
    }
}

void LinkedFolders::met_link(const char* name) {
    if (unread_) add(name);
}

// A folder may come before the link to it, so the first one needs all links. Long lists are mostly of files alone.
void LinkedFolders::entered(dev_t device, ino_t inode) {
    if (const findFILESET* fileset = std::exchange(unread_, nullptr)) {
        links_.clear();
        for (const findINCEXE* block : items_of<findINCEXE>(fileset->include_list)) {
            for (const char* name : items_of<char>(block->name_list)) add(name);
        }
    }
    if (!links_.empty()) links_.erase({device, inode});
}

void LinkedFolders::report_missing(JCR* jcr) const {
    for (const auto& [folder, name] : links_) {
        Jmsg(jcr, M_NOTSAVED, 0, "     Saved as a link, without the folder behind it: %s\n", shown_name(name.c_str()));
        ++jcr->JobErrors;
    }
}
