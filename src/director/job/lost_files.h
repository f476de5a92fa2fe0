// Files that should be in a backup or a restore and aren't: how many, and the first ones by name.
#pragma once

#include <string>
#include <vector>

#include "director/job/job_record.h"
#include "lib/core/index_ranges.h"

struct LostFiles {
    size_t most_names = 5;
    uint64 count = 0;
    std::vector<std::string> names; // so many at most, none where the catalog has no file records any more

    void add(const std::string& name) {
        count++;
        if (names.size() < most_names) names.push_back(name);
    }
    std::string text() const; // "/a, /b and 7 more", fit for a message
};

// Adds the files of a choice in the catalog. `tables`: File, or tables that are joined with it; `condition` may also name
// Path. False: the catalog can't tell, see db_strerror.
bool add_listed_files(B_DB* db, const std::string& tables, const std::string& condition, LostFiles& lost);

// The condition for the files of a job with these indexes, of which there is at least one.
std::string files_with_indexes(JobId_t JobId, const IndexRanges& indexes);

// Every index of a file; 0 stands for a deleted one.
inline IndexRanges all_indexes() {
    IndexRanges all;
    all.add(1, UINT32_MAX);
    return all;
}
