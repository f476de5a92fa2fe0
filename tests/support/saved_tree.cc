// What a chain of jobs must bring back.
#include "saved_tree.h"

#include <algorithm>

namespace {

constexpr size_t SHOWN = 12;

bool is_in(const std::set<std::string>& names, const std::string& path) {
    for (std::string name = path;; name = folder_of(name)) {
        if (names.contains(name)) return true;
        if (name.empty()) return false;
    }
}

// Whether something else than a folder stands above the name, or `may` do so.
bool has_no_folder(const std::map<std::string, SavedEntry>& entries, const std::string& path, bool may = false) {
    for (std::string name = path; !name.empty();) {
        name = folder_of(name);
        const auto above = entries.find(name);
        if (above != entries.end() && (may || above->second.is_certain) && !above->second.is_folder()) return true;
    }
    return false;
}

// The time and mode of a link can't be set everywhere, and no restore sets its time.
bool same(const SavedEntry& saved, const TreeEntry& found) {
    if ((saved.mode & S_IFMT) != (found.mode & S_IFMT)) return false;
    if (saved.size != found.size || saved.content != found.content || saved.target != found.target) return false;
    if (!saved.has_attributes) return true;
    if (saved.owner != found.owner || saved.group != found.group) return false;
    return saved.is_link() || (saved.mode == found.mode && saved.changed == found.changed);
}

void compare_links(const SavedTree& expected, const TreeState& found, std::vector<std::string>& lines) {
    std::map<uint64_t, const std::pair<const std::string, TreeEntry>*> of_number;
    std::map<ino_t, std::pair<uint64_t, std::string>> of_inode;
    for (const auto& name : found) {
        const auto entry = expected.entries.find(name.first);
        if (entry == expected.entries.end() || !entry->second.is_file() || !entry->second.is_certain) continue;
        if (!name.second.is_file()) continue;
        const SavedEntry& saved = entry->second;
        const auto [one, is_first] = of_inode.emplace(name.second.inode, std::pair(saved.file, name.first));
        // What stays under the rule of a restore may serve the other names of the saved file.
        const auto is_apart = [&](const std::string& path) { return expected.entries.at(path).may_stand_alone; };
        if (!is_first && one->second.first != saved.file && !is_apart(name.first) && !is_apart(one->second.second)) {
            lines.push_back("one file, but were two: " + shown(one->second.second) + " and " + shown(name.first));
        }
        if (saved.may_stand_alone) continue;
        const auto [other, is_new] = of_number.emplace(saved.file, &name);
        if (!is_new && other->second->second.inode != name.second.inode) {
            lines.push_back("were one file: " + shown(other->second->first) + " and " + shown(name.first));
        }
    }
}

} // namespace

bool SavedTree::is_certain() const {
    return unknown.empty() &&
           std::all_of(entries.begin(), entries.end(), [](const auto& entry) { return entry.second.is_certain; });
}

SavedTree as_saved(const TreeState& folder) {
    SavedChain chain;
    SavedJob full;
    full.seen = folder;
    chain.add(full);
    return chain.newest();
}

std::vector<std::string> differences(const SavedTree& expected, const TreeState& found) {
    std::vector<std::string> lines;
    for (const auto& [name, saved] : expected.entries) {
        if (!saved.is_certain) continue;
        const auto entry = found.find(name);
        if (entry == found.end()) {
            lines.push_back("missing: " + shown(name) + ", a " + describe(saved));
        } else if (!same(saved, entry->second)) {
            lines.push_back(shown(name) + " should be a " + describe(saved) + "; it is a " + describe(entry->second));
        }
    }
    for (const auto& [name, entry] : found) {
        if (expected.entries.contains(name) || is_in(expected.unknown, name)) continue;
        lines.push_back("too much: " + shown(name) + ", a " + describe(entry));
    }
    compare_links(expected, found, lines);
    if (lines.size() > SHOWN) {
        const size_t more = lines.size() - SHOWN;
        lines.resize(SHOWN);
        lines.push_back("and " + std::to_string(more) + " more");
    }
    return lines;
}

// --- Jobs -----------------------------------------------------------------------------------------------------------

// False: it changed while the job ran, which may have met it before or after, or not at all.
static bool is_settled(const SavedJob& job, const std::string& name, const TreeEntry& entry) {
    if (job.at_start.empty()) return true;
    const auto before = job.at_start.find(name);
    return before != job.at_start.end() && entry.is_untouched_since(before->second) && !is_in(job.moved, name);
}

// Whether the job has to leave out files that changed since the one that it builds on.
static bool misses_files(const SavedJob& job, const TreeState& before, const std::set<std::string>& missed) {
    return std::any_of(job.seen.begin(), job.seen.end(), [&](const auto& file) {
        const auto& [name, entry] = file;
        const auto known = before.find(name);
        return entry.is_file() && job.unreadable.contains(entry.inode) &&
               (known == before.end() || !entry.is_untouched_since(known->second) || missed.contains(name));
    });
}

void SavedChain::add(const SavedJob& job) {
    State base = job.level == 'F' ? State() : job.level == 'D' ? full_ : newest_;
    // Behind a Differential that misses files lies what was saved of them since the Full.
    const bool lacks_files = job.level == 'D' && misses_files(job, base.seen, base.missed);
    if (lacks_files) base.tree = newest_.tree;
    jobs_++;
    State state;
    state.tree.names = base.tree.names;
    for (const auto& [name, entry] : job.seen) {
        const auto before = base.seen.find(name);
        const auto saved = base.tree.entries.find(name);
        const bool is_unchanged =
            before != base.seen.end() && entry.is_untouched_since(before->second) && !base.missed.contains(name);
        if (!is_settled(job, name, entry)) {
            state.tree.entries[name] = {entry, 0, false};
            continue;
        }
        state.seen[name] = entry;
        if (is_unchanged && saved != base.tree.entries.end()) {
            state.tree.entries[name] = saved->second;
        } else if (!entry.is_file() || !job.unreadable.contains(entry.inode)) {
            const uint64_t number = jobs_ << 40 | entry.inode;
            state.tree.entries[name] = {entry, number};
            state.tree.names[number].insert(name);
        } else {
            state.missed.insert(name);
            if (saved == base.tree.entries.end()) continue;
            state.tree.entries[name] = saved->second;
            if (saved->second.is_folder()) state.tree.entries[name].is_certain = false;
        }
    }
    // Names that are gone: only an accurate job knows it. Others drop what can't have a place any more.
    for (const auto& [name, saved] : base.tree.entries) {
        if (job.seen.contains(name)) continue;
        if (is_in(job.moved, name) || is_in(state.missed, name)) {
            state.tree.entries[name] = {saved, 0, false};
        } else if (!job.accurate && !has_no_folder(state.tree.entries, name)) {
            state.tree.entries[name] = saved;
            if (has_no_folder(state.tree.entries, name, true)) state.tree.entries[name].is_certain = false;
        }
    }
    for (const std::string& name : base.tree.unknown) {
        if (!job.accurate || is_in(state.missed, name)) state.tree.unknown.insert(name);
    }
    for (const std::string& name : state.missed) { // what was there before comes back
        if (is_in(base.tree.unknown, name)) state.tree.unknown.insert(name);
        // Its data may have been saved under a name that is gone, which comes back with them, and the folders above it.
        const auto saved = base.tree.entries.find(name);
        if (saved == base.tree.entries.end()) continue;
        for (std::string other : state.tree.names[saved->second.file]) {
            if (job.seen.contains(other)) continue;
            while (!job.seen.contains(folder_of(other))) other = folder_of(other);
            state.tree.unknown.insert(other);
        }
    }
    state.tree.unknown.insert(job.moved.begin(), job.moved.end());
    // A file may have changed in the second in which the Full began: then the Differential lacks it all the same.
    if (job.level == 'D' && !lacks_files && !job.unreadable.empty() && !job.accurate) {
        for (const auto& [name, saved] : newest_.tree.entries) {
            if (!job.seen.contains(name)) state.tree.entries[name] = {saved, 0, false};
        }
    }
    if (job.level == 'D' && !job.at_start.empty()) { // it may have missed something
        for (const auto& [name, saved] : newest_.tree.entries)
            state.tree.entries.emplace(name, SavedEntry{saved, 0, false});
        state.tree.unknown.insert(newest_.tree.unknown.begin(), newest_.tree.unknown.end());
    }
    newest_ = state;
    if (job.level == 'F') full_ = newest_;
}

// --- In place -------------------------------------------------------------------------------------------------------

static bool is_replaced(const TreeEntry& live, const TreeEntry& saved, char replace) {
    switch (replace) {
    case 'a': return true;
    case 'w': return saved.changed > live.changed;
    case 'o': return saved.changed < live.changed;
    default: return false;
    }
}

static uint64_t file_at(const SavedTree& saved, const std::string& name) {
    const auto entry = saved.entries.find(name);
    return entry == saved.entries.end() ? 0 : entry->second.file;
}

SavedTree restored_over(const TreeState& live, const SavedTree& saved, char replace, std::optional<bool>* conflict) {
    constexpr uint64_t LIVE = uint64_t(1) << 63;
    *conflict = false;
    SavedTree result;
    for (const auto& [name, entry] : live) result.entries[name] = {entry, LIVE | entry.inode};
    const auto before = result.entries;

    std::set<uint64_t> parted;  // files of which not all names come back
    std::set<uint64_t> changed; // and of these, those with a name that stays as it is and has other data by now
    for (const auto& [name, entry] : saved.entries) {
        if (has_no_folder(result.entries, name)) {
            *conflict = true;
            parted.insert(entry.file);
            continue;
        }
        const auto [place, is_new] = result.entries.emplace(name, entry);
        if (is_new) {
            SavedEntry& folder = result.entries[folder_of(name)];
            if (folder.file & LIVE) folder.has_attributes = false; // its time changes
            continue;
        }
        SavedEntry& now = place->second;
        if (now.is_folder() && entry.is_folder()) {
            // Its time has moved on with its new entries when its turn comes.
            const bool is_certain = replace == 'a';
            if (is_certain) now = entry;
            now.has_attributes = is_certain;
        } else if (entry.is_folder()) { // under every rule the job tells of what is in the way
            *conflict = true;
        } else if (!is_replaced(now, entry, replace)) {
            parted.insert(entry.file);
            if (now.size != entry.size || now.changed != entry.changed) changed.insert(entry.file);
        } else if (now.is_folder()) {
            *conflict = true;
            parted.insert(entry.file);
        } else {
            now = entry;
            SavedEntry& folder = result.entries[folder_of(name)];
            if (folder.file & LIVE) folder.has_attributes = false;
        }
    }
    // The data may have been saved under a name that was gone, or another file's, by the time of the last backup.
    for (const auto& [name, entry] : saved.entries) {
        const auto names = saved.names.find(entry.file);
        if (names == saved.names.end()) continue;
        for (const std::string& other : names->second) {
            const auto now = live.find(other);
            if (entry.file == file_at(saved, other)) continue;
            const bool is_kept =
                now != live.end() && (!now->second.is_file() || !is_replaced(now->second, entry, replace));
            if (is_kept || has_no_folder(before, other)) {
                parted.insert(entry.file);
                changed.insert(entry.file);
            }
        }
    }
    for (auto& [name, entry] : result.entries) {
        if (!parted.contains(entry.file)) continue;
        entry.may_stand_alone = true;
        entry.has_attributes = false; // it may be a name of the live file now, which keeps its own
        // Its data may have been that of a name that can't be restored, or that the rule protects.
        if (*conflict == true || changed.contains(entry.file)) entry.is_certain = false;
        if (*conflict == false && changed.contains(entry.file)) conflict->reset();
    }
    return result;
}
