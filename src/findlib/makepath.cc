// Makes directories with everything above them.
#include <cerrno>
#include <string>
#include <vector>

#include <sys/stat.h>
#include <unistd.h>

#include "findlib/create_file.h"
#include "findlib/system_name.h"
#include "lib/job/attr.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"

// Only the super-user can expect this to work.
static void set_own_mod(ATTR* attr, const char* path, uid_t owner, gid_t group, mode_t mode) {
    if (lchown(SystemName(path), owner, group) != 0 && attr->uid == 0) {
        berrno error;
        Jmsg(attr->jcr, M_WARNING, 0, N_("Cannot change owner and/or group of %s: ERR=%s\n"), path, error.bstrerror());
    }
    if (chmod(SystemName(path), mode & 07777) != 0 && attr->uid == 0) {
        berrno error;
        Jmsg(attr->jcr, M_WARNING, 0, N_("Cannot change permissions of %s: ERR=%s\n"), path, error.bstrerror());
    }
}

enum class Made { now, before, no_parent, failed };

static Made makedir(JCR* jcr, const char* path) {
    struct stat status;
    if (mkdir(SystemName(path), 0777) != 0) {
        berrno error;
        if (errno == ENOENT) return Made::no_parent;
        if (stat(SystemName(path), &status) != 0) {
            Jmsg(jcr, M_ERROR, 0, N_("Cannot create directory %s: ERR=%s\n"), path, error.bstrerror());
            return Made::failed;
        }
        if (!S_ISDIR(status.st_mode)) {
            Jmsg(jcr, M_ERROR, 0, N_("%s exists but is not a directory.\n"), path);
            return Made::failed;
        }
        return Made::before;
    }
    if (lstat(SystemName(path), &status) == 0 && S_ISLNK(status.st_mode)) {
        Jmsg(jcr, M_FATAL, 0, N_("Security problem!! We created directory %s, but it is a link.\n"), path);
        return Made::failed;
    }
    return Made::now;
}

bool makepath(ATTR* attr, const char* path, mode_t mode, mode_t parent_mode, uid_t owner, gid_t group,
              int keep_dir_modes) {
    JCR* jcr = attr->jcr;
    struct stat status;
    if (stat(SystemName(path), &status) == 0) {
        if (!S_ISDIR(status.st_mode)) {
            Jmsg(jcr, M_ERROR, 0, N_("%s exists but is not a directory.\n"), path);
            return false;
        }
        if (!keep_dir_modes) set_own_mod(attr, path, owner, group, mode);
        return true;
    }

    // From the end backwards, since most often only the last directory is missing.
    std::string name = path;
    auto cut_slashes = [&] {
        while (name.size() > 1 && name.back() == '/') {
            name.pop_back();
        }
    };
    cut_slashes();
    const std::string whole = name;
    std::vector<size_t> missing; // lengths of the names, the deepest first
    Made made;
    while ((made = makedir(jcr, name.c_str())) == Made::no_parent) {
        size_t slash = name.rfind('/');
        if (slash == std::string::npos || name.size() == 1) {
            Jmsg(jcr, M_ERROR, 0, N_("Cannot create directory %s: ERR=%s\n"), path, berrno().bstrerror(ENOENT));
            return false;
        }
        missing.push_back(name.size());
        name.resize(slash + 1);
        cut_slashes();
    }
    // Made for a file that others link to: it may have come for their sake alone, and give way to what was here later.
    const bool keeps_list = jcr->keep_path_list || (keep_dir_modes && attr->statp.st_nlink > 1);
    std::vector<size_t> created;
    for (;;) {
        if (made == Made::no_parent) {
            // The parent is there, but a link that leads nowhere.
            Jmsg(jcr, M_ERROR, 0, N_("Cannot create directory %s: ERR=%s\n"), name.c_str(), berrno().bstrerror(ENOENT));
        }
        if (made == Made::failed || made == Made::no_parent) return false;
        if (made == Made::now) {
            created.push_back(name.size());
            if (keeps_list) path_list_add(jcr, static_cast<uint32_t>(name.size()), name.c_str());
        }
        if (missing.empty()) break;
        name.assign(whole, 0, missing.back());
        missing.pop_back();
        made = makedir(jcr, name.c_str());
    }

    for (size_t length : created) {
        bool last = length == whole.size();
        if (last || !keep_dir_modes) {
            name.assign(whole, 0, length);
            set_own_mod(attr, name.c_str(), owner, group, last ? mode : parent_mode);
        }
    }
    return true;
}
