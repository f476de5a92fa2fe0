// Picking the files of a restore: the catalog's rows become a tree in memory (lib/job/restoretree.h), in which the operator
// moves about and marks what he wants back.
#pragma once

#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "director/job/bootstrap.h"
#include "lib/job/restoretree.h"

// One selection. Its owner makes the tree and frees it.
struct TREE_CTX {
    TREE_ROOT* root;
    TREE_NODE* node; // the current folder
    UAContext* ua;   // the session of the restore command
    bool mark_all;   // every entry is marked as it comes
    uint32_t files_inserted;

    // Marked only for the data of hard links: these
    std::unordered_map<const TREE_NODE*, std::unordered_set<const TREE_NODE*>> came_along = {};

    // For what changed its kind from one job to the next
    std::vector<uint32_t> jobs = {};                 // in the order of their rows, the oldest first
    std::vector<TREE_NODE*> files_above_others = {}; // files and links that were folders, or became some
};

// --- Filling and marking (tree.cc) ----------------------------------------------------------------------------------

// Row handler of db_get_file_list with delta sequences and without digests; the context is a TREE_CTX. Of several rows
// for one path the last job's counts.
int insert_tree_handler(void* context, int num_fields, char** row);

// After the last row: where a folder has become a file or a link, what was saved of it earlier is gone. Restored, it would
// go through that link, or keep the file from coming back. And where a file has become a folder, the file is gone.
void settle_kinds(TREE_CTX* tree);

// An object of a bucket. Others may have names that go on behind its own, as if it were a folder; they stay when it changes.
bool is_object(const TREE_ROOT* root, const TREE_NODE* node);

// Marks the node and all below it, or takes the marks away. The number of entries.
int set_extract(TREE_CTX* tree, TREE_NODE* node, bool extract);

inline bool is_marked(const TREE_NODE* node) {
    return node->extract || node->extract_dir;
}

// An entry of a backup, and no folder that only completes a path.
inline bool is_entry(const TREE_NODE* node) {
    return node->type != 0 && node->type != TREE_TYPE_PATHDIR;
}

// Adds all that is marked to the bootstrap records: also the earlier parts of files saved as differences, and the file
// that holds the data of a marked hard link; `unasked` gets those of them that nobody has marked, and the records the name
// of the link that they are read for. The number of files.
uint32_t add_marked_files(TREE_CTX* tree, RBSR* bsr, std::vector<SavedFile>& unasked);

// The size of all that is marked; what several links share counts once, whichever of them has it.
uint64 marked_bytes(const TREE_CTX* tree);

// --- Selecting (tree_cmds.cc) ---------------------------------------------------------------------------------------

// The dialogue. False: the operator has quit, so that nothing is to be restored. The px_ form has no introduction.
bool user_select_files_from_tree(TREE_CTX* tree);
bool px_user_select_files_from_tree(TREE_CTX* tree);

// The selection of a program: full paths, those of folders with a final '/', each ended by ';'. What isn't in the tree
// is left out and logged. False: the text is empty.
bool user_select_files_from_tree2(TREE_CTX* tree, const char* paths);
