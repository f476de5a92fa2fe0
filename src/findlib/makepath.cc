// Makes directories with everything above them.
#include <string>

#include <sys/stat.h>

#include "findlib/create_file.h"
#include "findlib/restored_folders.h"
#include "findlib/target_folder.h"
#include "lib/job/attr.h"
#include "lib/job/jcr.h"

bool makepath(ATTR* attr, TargetName path, mode_t mode, mode_t parent_mode, uid_t owner, gid_t group,
              int keep_dir_modes) {
    JCR* jcr = attr->jcr;
    // Made for a file that others link to: it may have come for their sake alone, and give way to what was here later.
    const bool keeps_list = jcr->keep_path_list || (keep_dir_modes && attr->statp.st_nlink > 1);
    const int folder = make_target_folder(jcr, path, [&](int made, TargetName name, bool is_last) {
        if (keeps_list) path_list_add(jcr, static_cast<uint32_t>(name.path.size()), std::string(name.path).c_str());
        struct stat status = {};
        fstat(made, &status);
        FolderRights later = {status.st_mode & 07777, status.st_uid, status.st_gid};
        if (is_last || !keep_dir_modes) later = {(is_last ? mode : parent_mode) & 07777, owner, group};
        restored_folders(jcr).close(name, made, later);
    });
    if (folder == WAY_REFUSED) report_refused(jcr, attr);
    return folder >= 0;
}
