// The test's own record of what backups hold of a folder, and of what a restore has to make of it.
//
//    SavedChain chain;
//    chain.add({.level = 'F', .seen = read_tree(folder)});           // after each job
//    differences(chain.newest(), read_tree(restored));               // none
//    SavedTree merged = restored_over(live, chain.newest(), 'n', &conflict); // a restore in place
#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "tree_state.h"

struct SavedEntry : TreeEntry {
    // Names with the same number are one file, and with different numbers they aren't.
    uint64_t file = 0;
    bool is_certain = true;       // else it may be missing, and may have any content
    bool has_attributes = true;   // else owner, mode and time may be others
    bool may_stand_alone = false; // it needn't be one file with the others of its number any more
};

struct SavedTree {
    std::map<std::string, SavedEntry> entries;
    std::set<std::string> unknown;                   // nothing is known of these names and of those below them
    std::map<uint64_t, std::set<std::string>> names; // by the number of a file: those that it had when it was saved

    bool is_certain() const;
};

SavedTree as_saved(const TreeState& folder); // by a Full that could read all of it

// What a restore has made otherwise, one line for each entry; at most a few of them.
std::vector<std::string> differences(const SavedTree& expected, const TreeState& found);

// A job as the chain has to know it.
struct SavedJob {
    int level = 'F'; // 'F', 'D' or 'I'
    bool accurate = false;
    TreeState seen; // the folder at the end of the job

    // When the folder changed while the job ran: how it was before, and the names that came or went, with all below them.
    TreeState at_start;
    std::set<std::string> moved;

    std::set<ino_t> unreadable; // files whose data it couldn't read
};

class SavedChain {
public:
    void add(const SavedJob& job);
    void add_virtual_full(const SavedChain& state) { full_ = state.newest_; } // later Differentials build on it

    const SavedTree& newest() const { return newest_.tree; }
    const TreeState& last_seen() const { return newest_.seen; } // without what moved meanwhile

private:
    struct State {
        SavedTree tree;
        TreeState seen;
        std::set<std::string> missed; // for the next job, whatever their times say
    };

    State newest_, full_;
    uint64_t jobs_ = 0;
};

// What the live folder has to be after `saved` was restored over it by the rule `replace`: 'a' always, 'w' what is newer
// than the live file, 'o' what is older, 'n' never. `conflict`: something can't be restored where it was, and the job has
// to say so; empty where that depends on the name under which a file with several was saved.
SavedTree restored_over(const TreeState& live, const SavedTree& saved, char replace, std::optional<bool>* conflict);
