// Makes directories with everything above them.
#include <string>
#include <string_view>

#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include "findlib/create_file.h"
#include "findlib/system_name.h"
#include "findlib/target_folder.h"
#include "lib/job/attr.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"

// Only the super-user can expect this to work.
static void set_own_mod(ATTR* attr, int folder, const char* path, uid_t owner, gid_t group, mode_t mode) {
    if (set_owner(folder, owner, group) != 0) {
        mode &= ~SET_ID_BITS; // they'd be those of somebody else
        if (attr->uid == 0) {
            berrno error;
            Jmsg(attr->jcr, M_WARNING, 0, "Cannot change owner and/or group of %s: ERR=%s\n", path, error.bstrerror());
        }
    }
    if (set_mode(folder, mode & 07777) != 0 && attr->uid == 0) {
        berrno error;
        Jmsg(attr->jcr, M_WARNING, 0, "Cannot change permissions of %s: ERR=%s\n", path, error.bstrerror());
    }
}

static std::string rights_of(int folder) {
    struct stat status = {};
    fstat(folder, &status);
    return std::to_string(status.st_mode) + " " + std::to_string(status.st_uid) + ":" + std::to_string(status.st_gid);
}

bool is_made_on_the_way(int folder) {
    char rights[50];
    const ssize_t length = getxattr(DescriptorName(folder), MADE_ON_THE_WAY, rights, sizeof(rights));
    return length > 0 && std::string_view(rights, static_cast<size_t>(length)) == rights_of(folder);
}

void mark_made_on_the_way(int folder) {
    set_attribute(folder, MADE_ON_THE_WAY, rights_of(folder));
}

bool makepath(ATTR* attr, TargetName path, mode_t mode, mode_t parent_mode, uid_t owner, gid_t group,
              int keep_dir_modes) {
    JCR* jcr = attr->jcr;
    // Made for a file that others link to: it may have come for their sake alone, and give way to what was here later.
    const bool keeps_list = jcr->keep_path_list || (keep_dir_modes && attr->statp.st_nlink > 1);
    bool is_new = false;
    const int folder = make_target_folder(jcr, path, [&](int made, const std::string& name, bool is_last) {
        if (keeps_list) path_list_add(jcr, static_cast<uint32_t>(name.size()), name.c_str());
        if (is_last || !keep_dir_modes) {
            set_own_mod(attr, made, name.c_str(), owner, group, is_last ? mode : parent_mode);
        }
        if (!is_last || keep_dir_modes) mark_made_on_the_way(made);
        is_new = is_new || is_last;
    });
    if (folder == WAY_REFUSED) report_refused(jcr, attr);
    if (folder >= 0 && !is_new && !keep_dir_modes) {
        set_own_mod(attr, folder, std::string(path.path).c_str(), owner, group, mode);
        removexattr(DescriptorName(folder), MADE_ON_THE_WAY);
    }
    return folder >= 0;
}
