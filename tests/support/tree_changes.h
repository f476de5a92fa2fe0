// Changes a folder as people and programs do: it writes, replaces, renames, swaps, links and removes files, folders and
// links, lets one kind take the place of another, and changes owners, modes and times. Few names serve for all, so that
// they meet again and again.
#pragma once

#include <set>
#include <string>
#include <utility>
#include <vector>

#include "random.h"
#include "tree_state.h"

class TreeChanges {
public:
    // `folder` exists. The same seed makes the same changes of the same tree.
    TreeChanges(std::string folder, uint64_t seed) : folder_(std::move(folder)), random_(seed) {}

    void change(int count);

    // The names that were made, moved or removed since the last call, also those that came and went. What lies below
    // them went with them.
    std::set<std::string> take_moved() { return std::exchange(moved_, {}); }

    // A file that is moved with the folder above it looks unchanged: only a comparison of names finds it. This gives all
    // entries that stand where they didn't in `earlier` a new status time; if `only_links`, only files with several names,
    // which a backup keeps together as long as it saves them in one run.
    void show_moves(const TreeState& earlier, bool only_links);

private:
    std::string path(const std::string& name) const { return name.empty() ? folder_ : folder_ + "/" + name; }
    std::vector<std::string> names(mode_t kind = 0);
    std::string new_name();

    void make(const std::string& name, mode_t kind, int depth);
    void remove(const std::string& name);
    void write(const std::string& name);
    void set_attributes(const std::string& name);

    void make_entry();
    void write_file();
    void replace_file();
    void remove_entry();
    void move_entry();
    void swap_entries();
    void change_kind();
    void link_file();
    void change_attributes();

    const std::string folder_;
    Random random_;
    std::set<std::string> moved_;
    std::pair<std::string, std::string> swapped_; // last
};
