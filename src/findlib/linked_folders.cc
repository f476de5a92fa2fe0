// Which links of a file set lead to folders, and which of these the walk has read.
#include "findlib/linked_folders.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include "findlib/find.h"
#include "findlib/system_name.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"
#include "lib/text/shown_name.h"

// Only a name that somebody has written means the folder. A list, mostly made by a program, takes links as what they are.
LinkedFolders::LinkedFolders(const findFILESET* fileset) {
    if (!fileset) return;
    for (const findINCEXE* block : items_of<findINCEXE>(fileset->include_list)) {
        for (const char* name : items_of<char>(block->own_names)) {
            char target;
            struct statx folder;
            constexpr int as_known = AT_STATX_DONT_SYNC | AT_NO_AUTOMOUNT; // its server may have gone
            if (readlink(SystemName(name), &target, 1) > 0 &&
                statx(AT_FDCWD, SystemName(name), as_known, STATX_TYPE | STATX_INO, &folder) == 0 &&
                S_ISDIR(folder.stx_mode)) {
                links_.emplace(std::pair(makedev(folder.stx_dev_major, folder.stx_dev_minor), folder.stx_ino), name);
            }
        }
    }
}

void LinkedFolders::report_missing(JCR* jcr) const {
    for (const auto& [folder, name] : links_) {
        Jmsg(jcr, M_NOTSAVED, 0, "     Saved as a link, without the folder behind it: %s\n", shown_name(name.c_str()));
        ++jcr->JobErrors;
    }
}
