// The files that a user can pick for a restore, as a tree in memory: filled with one entry for each row of the catalog,
// walked like a file system, marked, and then collected through the chain of all nodes.
//
// Everything lives in a few large blocks and goes with the tree: about 115 bytes for an entry, and its name. A tree
// belongs to one console session and is used by one thread.
#pragma once

#include <string_view>
#include <unordered_map>
#include <vector>

#include "lib/core/hash.h"
#include "lib/core/rbtree.h"
#include "lib/core/types.h"

enum TreeType : uint8_t {
    TREE_TYPE_ROOT = 1,
    TREE_TYPE_PATHDIR = 2, // a folder made only to complete the path of an entry
    TREE_TYPE_DIR = 3,
    TREE_TYPE_TOPDIR = 4, // first part of a path that doesn't begin with '/', such as "c:"
    TREE_TYPE_FILE = 5,
};

// An earlier part of a file that is saved as a chain of differences.
struct delta_part {
    delta_part* next; // an older one
    uint32_t JobId;
    int32_t FileIndex;
};

// What a listing shows of an entry beside its size and time. Entries share the few kinds that there are.
struct tree_kind {
    uint32_t mode;
    uint32_t links;
    uint32_t user;
    uint32_t group;
    bool operator==(const tree_kind&) const = default;
};

// One part of a path. What isn't marked otherwise is the caller's to set.
struct s_tree_node {
    rblist_link link;     // among the parent's children; the tree's
    rblist child;         // the children, by name; the tree's
    char* fname;          // the tree's
    int32_t FileIndex;    // the file in its backup job
    uint32_t JobId;       // the backup job that holds the version chosen
    int32_t delta_seq;    // number of the last difference; -1 in a new node
    uint16_t fname_len;   // 65,535 stands for that length and all above
    uint8_t type;         // TreeType; 0 in a node that insert_tree_node has made
    bool extract : 1;     // picked
    bool extract_dir : 1; // a folder that is picked, or holds something picked
    bool hard_link : 1;
    bool soft_link : 1;
    bool inserted : 1;      // the last insertion made this node; it found it when false
    s_tree_node* parent;    // null for the root
    s_tree_node* next;      // in the chain of all nodes
    delta_part* delta_list; // newest first
    // As the backup saw the entry; all 0 in a folder that only completes a path
    int64 size;
    int64 time : 40;  // of its last change
    uint64 kind : 24; // the tree's, for tree_set_kind and tree_kind_of
};
using TREE_NODE = s_tree_node;
static_assert(sizeof(s_tree_node) <= 112, "ten million of them must fit");

struct tree_block {
    tree_block* next; // an earlier one
    int32_t rem;      // bytes left
    char* first;      // where they begin
};

// An entry of `hardlinks`.
struct HL_ENTRY {
    uint64 key; // JobId in the high 32 bits, FileIndex in the low ones
    hlink link;
    s_tree_node* node;
};

// The tree, and its root node.
struct s_tree_root : public s_tree_node, public SMARTALLOC {
    s_tree_root() : hardlinks(&HL_ENTRY::link, 0, 1) {}

    s_tree_node* first; // the chain of all nodes but the root, in the order of their making
    s_tree_node* last;
    tree_block* mem;   // the block in use
    uint64 total_size; // bytes of all blocks
    int32_t blocks;
    int32_t cached_path_len; // folder of the last insertion; -1: none
    POOLMEM* cached_path;
    s_tree_node* cached_parent;
    htable hardlinks; // the caller's; entries come from its hash_malloc

    struct KindHash {
        size_t operator()(const tree_kind& kind) const;
    };
    std::vector<tree_kind> kinds; // by number; 0 is that of a folder that only completes a path
    std::unordered_map<tree_kind, uint32_t, KindHash> kind_numbers;
    uint32_t last_kind; // neighbours mostly are of the same one
};
using TREE_ROOT = s_tree_root;

TREE_ROOT* new_tree(int expected_entries);
void free_tree(TREE_ROOT* root);

// The node for path/fname, with the folders above it: new (`inserted` is set, `type` 0) or found. With an empty `fname`
// the last part of the path is the name. `type` is left to the caller to store. `parent` saves the way there: give it
// only when the path is the parent's.
TREE_NODE* insert_tree_node(std::string_view path, std::string_view fname, int type, TREE_ROOT* root,
                            TREE_NODE* parent);

// The node of a folder, made with those above it where they are missing; the root for an empty path.
TREE_NODE* make_tree_path(std::string_view path, TREE_ROOT* root);

// The full path into `buffer`, cut to its size; that of a folder ends with '/'. Always true.
bool tree_getpath(const TREE_NODE* node, char* buffer, int size);

// Where a "cd" leads: tree_cwd knows ".", ".." and '/', both take wildcards, of which the first match in order counts
// when no folder has exactly that name. Null when there is no such folder.
TREE_NODE* tree_cwd(const char* path, TREE_ROOT* root, TREE_NODE* node);
TREE_NODE* tree_relcwd(const char* path, TREE_ROOT* root, TREE_NODE* node);

// The child with exactly this name, or null.
TREE_NODE* tree_child(const TREE_NODE* node, std::string_view name);

void tree_set_kind(TREE_ROOT* root, TREE_NODE* node, const tree_kind& kind);
const tree_kind& tree_kind_of(const TREE_ROOT* root, const TREE_NODE* node);

// Notes one more part of the file: its current one, before JobId and FileIndex are set to the next difference.
void tree_add_delta_part(TREE_ROOT* root, TREE_NODE* node, uint32_t JobId, int32_t FileIndex);

// Takes a node from its parent's children; it stays in the chain of all nodes.
void tree_remove_node(TREE_ROOT* root, TREE_NODE* node);

const char* first_path_separator(const char* path); // or null
