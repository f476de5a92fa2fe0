// Removes what an earlier run of this director has left in its working directory: bootstrap files of restores and mail
// that was never sent.
#include <dirent.h>
#include <regex.h>
#include <unistd.h>

#include <cstring>
#include <string>

#include "director/director.h"
#include "lib/messages/report.h"

void cleanup_old_files() {
    static constexpr char pattern[] = "^[^ ]+\\.(restore\\.[^ ]+\\.bsr|mail)$";
    regex_t compiled;
    if (int error = regcomp(&compiled, pattern, REG_EXTENDED | REG_NOSUB)) {
        char reason[256];
        regerror(error, &compiled, reason, sizeof(reason));
        PMSG(0, "Could not compile regex pattern \"%s\" ERR=%s\n", pattern, reason);
        return;
    }
    std::string folder = director->workingdirectory;
    DIR* entries = opendir(folder.c_str());
    if (!entries) {
        berrno be;
        PMSG(0, "Failed to open working dir %s for cleanup: ERR=%s\n", folder.c_str(), be.bstrerror());
        regfree(&compiled);
        return;
    }
    std::string own = std::string(my_name) + "."; // another director's name may begin like this one's
    while (dirent* entry = readdir(entries)) {
        if (strncmp(entry->d_name, own.c_str(), own.size()) != 0) {
            DMSG(500, "Skipped: %s\n", entry->d_name);
        } else if (regexec(&compiled, entry->d_name, 0, nullptr, 0) == 0) {
            std::string path = folder + "/" + entry->d_name;
            DMSG(100, "Unlink: %s\n", path.c_str());
            unlink(path.c_str());
        }
    }
    closedir(entries);
    regfree(&compiled);
}
