// The times of restored folders. A folder gets them with its own record, behind its files; but a file that another
// backup of the same restore brings later changes them again. So they are kept, and put back at the end.
#pragma once

#include <sys/stat.h>

#include <string>
#include <vector>

#include "findlib/target_folder.h"
#include "lib/core/memory.h"

class FolderTimes : public SMARTALLOC {
public:
    void add(TargetName folder, const struct stat& saved); // once the folder has them
    void put_back(JCR* jcr) const;                         // where they have changed since

private:
    struct Times {
        time_t atime, mtime;
        size_t below;        // of its TargetName
        size_t shared, rest; // bytes that its name has in common with the one before, and behind them
    };
    std::vector<Times> times_;
    std::string last_name_;
    std::string rests_; // of the names, in the same order: whole ones of nested folders would take endless memory
};
