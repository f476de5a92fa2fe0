// What a restore has to do with folders beyond writing to them.
//
// A folder that it makes for what lies in it is closed to all others, since the saved one may have been: its own record comes
// behind all its files, and opens it. One without a record is opened at the end. A restore that broke off leaves the others
// closed; the next one that writes to them takes them over.
#pragma once

#include <sys/stat.h>

#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "findlib/target_folder.h"
#include "lib/core/types.h"

// Holds the rights that such a folder has until then, and those that it gets at the end. As long as it has the first ones nobody
// has claimed it: neither its own record nor a user.
inline constexpr char MADE_ON_THE_WAY[] = "user.made-on-the-way";
bool is_made_on_the_way(int folder);

// The same for one that has its own rights, but not yet the list for what is made in it.
void mark_unfinished_folder(const JCR* jcr, int folder);

struct FolderRights {
    mode_t mode;
    uid_t owner;
    gid_t group;
};

class RestoredFolders;
RestoredFolders& restored_folders(JCR* jcr); // they live as long as the job's list of paths (path_list.cc)

// Of one job, and used by its thread.
class RestoredFolders {
public:
    explicit RestoredFolders(JCR* jcr) : jcr_(jcr) {}

    void close(TargetName name, int folder, const FolderRights& later); // one that was just made
    void take_over(TargetName name, int folder); // if a restore that broke off has left it closed
    void claim(int folder);                      // it has the rights of its own record
    void open_rest();                            // at the end of a restore that came to it

    // The replace rules go by the time that a folder had before the restore changed anything in it.
    void note_time(int folder);
    time_t time_before(const struct stat& folder) const;

    // A folder gets its times with its own record; but a file that another backup of the same restore brings later changes
    // them again. So they are put back at the end.
    void keep_times(TargetName name, const struct stat& saved);
    void put_times_back() const;

private:
    // Things to do with folders, in the order in which they came up. Names are kept by what they don't have in common with the
    // one before: whole ones of nested folders would take endless memory.
    template<class What>
    class List {
    public:
        void add(TargetName name, const What& what);
        template<class Do>
        void for_each(JCR* jcr, const Do& act) const; // act(folder, name, what); ends with false

    private:
        struct Entry {
            What what;
            size_t below;        // of its TargetName
            size_t shared, rest; // bytes that its name has in common with the one before, and behind them
        };
        std::vector<Entry> entries_;
        std::string last_name_, rests_;
    };
    using Id = std::pair<dev_t, ino_t>;
    struct Closed {
        Id id;
        FolderRights later;
        bool is_marked; // not every disk can
    };
    struct Times {
        time_t atime, mtime;
    };

    JCR* jcr_;
    List<Closed> made_;
    std::set<Id> closed_; // those of them that still are
    std::map<Id, time_t> before_;
    List<Times> times_;
};
