// The files that a job couldn't read, kept for the jobs that build on it. These go by the files' times: without the list,
// what changed before tonight and couldn't be read would be in no backup until the next Full. Accurate jobs notice such a
// file by themselves.
//
// They stand in the working directory, in "<job's unique name>.missed": for each one "<since> <name>" and a NUL. All
// changes from `since` on are still to be saved; 0 is everything. For a file with several names it is "<since>:<inode>
// <name>": the next job saves all of them, since the missed one alone would come back as a file of its own.
#pragma once

#include <sys/types.h>

#include <map>
#include <string>
#include <string_view>

#include "filed/backup/marked_names.h"
#include "lib/core/memory.h"

class MissedFiles : public SMARTALLOC {
public:
    // What that job has missed, and all that have ended since: another Job may have saved the same files, and a restore
    // takes them from the newest backup, whichever Job made it.
    void load(const char* job, utime_t since);
    bool empty() const { return earlier_.empty(); }

    // Since when changes of the walk's current file are to be saved, when those of others are since `since`.
    utime_t since(const FF_PKT* ff, utime_t since) const;

    // The current job can't read all of the file, or of what lies below the folder, of which it would have saved the
    // changes since `since`.
    void add(const FF_PKT* ff, utime_t since);
    void add(std::string_view name, utime_t since) { now_.add(name, earlier_.since(name, since)); }

    // Keeps what was added under the job's name. False with errno: the next job won't know of it.
    bool store(const char* job);

private:
    void read_list(const std::string& path);

    MarkedNames earlier_, now_;
    std::map<ino_t, utime_t> earlier_links_;
    std::map<std::string, ino_t, std::less<>> links_;
};
