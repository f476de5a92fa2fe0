// The tree from which a restore is picked.
#include "lib/job/restoretree.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "lib/core/pool.h"
#include "lib/text/match.h"

// Builds a tree of path components in memory and finds the way around in it. Nodes, names and
// delta parts are carved from a chain of blocks that hangs on the root, so new_tree comes first
// and free_tree releases them together. Insertions end in search_and_insert_tree_node, which sorts
// a parent's children by node_compare and appends a new node to the chain of all nodes. Exact
// lookups use the same comparison, so a change to it affects both.
static constexpr int MAX_BUF_SIZE = 9830400;
static constexpr int LONG_NAME = UINT16_MAX;

// --- Blocks ---------------------------------------------------------------------------------------------------------

static void malloc_buf(TREE_ROOT* root, int size) {
    auto* block = static_cast<tree_block*>(bmalloc_arena(static_cast<size_t>(size)));
    block->next = root->mem;
    block->rem = size - static_cast<int>(sizeof(tree_block));
    block->first = reinterpret_cast<char*>(block + 1);
    root->mem = block;
    root->total_size += static_cast<uint64>(size);
    root->blocks++;
}

// Rounds up to a multiple of 8, which keeps what is carved next aligned for pointers: 13 becomes
// 20 & ~7 = 16, and 16 stays 16.
static int rounded(int size) {
    return (size + 7) & ~7;
}

// Carves from the front of the newest block only; what an older block has left isn't used again. A
// tree begun with 144,000 bytes first grows by 4,915,200 and then, its total being past that, by
// 9,830,400 each time. A larger request gets a block of its own size plus the header.
static void* tree_alloc(TREE_ROOT* root, int size) {
    size = rounded(size);
    if (root->mem->rem < size) {
        int next = root->total_size < MAX_BUF_SIZE / 2 ? MAX_BUF_SIZE / 2 : MAX_BUF_SIZE;
        malloc_buf(root, std::max(next, size + static_cast<int>(sizeof(tree_block))));
    }
    void* memory = root->mem->first;
    root->mem->first += size;
    root->mem->rem -= size;
    return memory;
}

// Gives back what was carved last.
static void free_tree_node(TREE_ROOT* root) {
    // Right only while the node is still the last thing carved, so nothing may be allocated
    // between the node and this call.
    int size = rounded(sizeof(s_tree_node));
    root->mem->first -= size;
    root->mem->rem += size;
}

TREE_ROOT* new_tree(int expected_entries) {
    auto* root = new TREE_ROOT;
    // Counted in 64 bits: 20 million entries would give 2,880,000,000, too much for an int. The
    // least is 144,000 bytes; from 34,134 entries on the product passes half of the maximum and a
    // full block is taken.
    int64 size = static_cast<int64>(std::max(expected_entries, 1000)) * 144;
    if (expected_entries > 1000000 || size > MAX_BUF_SIZE / 2) size = MAX_BUF_SIZE;
    malloc_buf(root, static_cast<int>(size));
    // No path has this length, so the first insertion can't match the cache and use cached_parent
    // before it is set.
    root->cached_path_len = -1;
    root->cached_path = get_pool_memory(PM_FNAME);
    root->type = TREE_TYPE_ROOT;
    // Number 0, with all fields 0, has to exist from the start, because a freshly zeroed node
    // refers to it.
    root->kinds.emplace_back();
    static char empty[] = "";
    root->fname = empty;
    return root;
}

void free_tree(TREE_ROOT* root) {
    root->hardlinks.destroy();
    for (tree_block* block = root->mem; block;) {
        // The link lies in the block itself, so it is read before the block is freed.
        tree_block* next = block->next;
        bfree(block);
        block = next;
    }
    free_and_null_pool_memory(root->cached_path);
    delete root;
    garbage_collect_memory();
}

// --- Insertion ------------------------------------------------------------------------------------------------------

// By the first byte as a signed number, then by the whole names as unsigned ones.
static int node_compare(void* item, void* tree_item) {
    auto* a = static_cast<TREE_NODE*>(item);
    auto* b = static_cast<TREE_NODE*>(tree_item);
    // Bytes from 0x80 up count as negative: a name that starts with 0xC3 (-61) sorts before an
    // empty one (0), and that before "a" (97).
    auto first = [](const TREE_NODE* node) { return node->fname_len ? static_cast<signed char>(*node->fname) : 0; };
    if (int order = first(a) - first(b); order != 0) return order;
    if (int order = memcmp(a->fname, b->fname, std::min(a->fname_len, b->fname_len)); order != 0) return order;
    // Both lengths are capped here and the first 65,535 bytes are equal. The rest is compared up
    // to the terminator, so long names need one before they are compared.
    if (a->fname_len == LONG_NAME && b->fname_len == LONG_NAME) {
        return strcmp(a->fname + LONG_NAME, b->fname + LONG_NAME);
    }
    return a->fname_len - b->fname_len;
}

static char* store_name(std::string_view name, TREE_ROOT* root) {
    char* copy = static_cast<char*>(tree_alloc(root, static_cast<int>(name.size()) + 1));
    memcpy(copy, name.data(), name.size());
    copy[name.size()] = 0;
    return copy;
}

// Puts a trial node into the parent's children, so that one descent both searches and inserts. If
// the name is there already, the trial node is given back and the existing one returned with its
// type unchanged.
static TREE_NODE* search_and_insert_tree_node(std::string_view name, uint8_t type, TREE_ROOT* root, TREE_NODE* parent) {
    // Names are compared in place, without their end, except for those whose length doesn't fit into the node.
    bool is_long = name.size() >= LONG_NAME;
    char* text = is_long ? store_name(name, root) : const_cast<char*>(name.data());

    auto* node = static_cast<TREE_NODE*>(tree_alloc(root, sizeof(s_tree_node)));
    memset(static_cast<void*>(node), 0, sizeof(s_tree_node));
    node->delta_seq = -1;
    node->fname = text;
    node->fname_len = static_cast<uint16_t>(std::min<size_t>(name.size(), LONG_NAME));
    auto* found = static_cast<TREE_NODE*>(parent->child.insert(node, node_compare));
    if (found != node) {
        free_tree_node(root);
        found->inserted = false;
        return found;
    }
    // The bytes are the same, so the sort order holds. Copying only now spares a duplicate the
    // copy and keeps the node the last thing carved until the search is decided.
    if (!is_long) node->fname = store_name(name, root);
    node->parent = parent;
    node->type = type;
    node->inserted = true;
    if (root->last) {
        root->last->next = node;
    } else {
        root->first = node;
    }
    root->last = node;
    return node;
}

// "/usr/lib" starts at the root and adds "usr", then "lib"; "c:/data" first adds "c:" as a TOPDIR
// under the root, then "data". Parts that exist are reused.
TREE_NODE* make_tree_path(std::string_view path, TREE_ROOT* root) {
    if (path.empty()) return root;
    TREE_NODE* node = root;
    size_t slash = path.find('/');
    if (slash != 0) node = search_and_insert_tree_node(path.substr(0, slash), TREE_TYPE_TOPDIR, root, root);
    while (slash != std::string_view::npos) {
        path.remove_prefix(slash + 1);
        slash = path.find('/');
        node = search_and_insert_tree_node(path.substr(0, slash), TREE_TYPE_PATHDIR, root, node);
    }
    return node;
}

TREE_NODE* insert_tree_node(std::string_view path, std::string_view fname, int, TREE_ROOT* root, TREE_NODE* parent) {
    if (path.ends_with('/')) path.remove_suffix(1);
    // "/usr/lib/" has become "/usr/lib" and is split into the path "/usr" and the name "lib".
    // Without any slash, as in "c:", the whole path is the name.
    if (fname.empty()) {
        size_t slash = path.rfind('/');
        if (slash != std::string_view::npos) {
            fname = path.substr(slash + 1);
            path = path.substr(0, slash);
        }
        if (fname.empty()) return search_and_insert_tree_node(path, 0, root, parent ? parent : root);
    }
    if (!parent) {
        // Rows come folder by folder.
        int length = static_cast<int>(path.size());
        // Rows of the same folder skip the walk from the root. The text is copied because the
        // caller's view needn't outlive this call.
        if (length != root->cached_path_len || memcmp(path.data(), root->cached_path, path.size()) != 0) {
            root->cached_parent = make_tree_path(path, root);
            root->cached_path_len = length;
            pm_memcpy(root->cached_path, path.data(), length);
        }
        parent = root->cached_parent;
    }
    return search_and_insert_tree_node(fname, 0, root, parent);
}

// --- Kinds of entries -----------------------------------------------------------------------------------------------

size_t s_tree_root::KindHash::operator()(const tree_kind& kind) const {
    // Multiplying after each field makes their order count. It carries differences only upward, so
    // the high half is folded into the low one at the end.
    uint64 hash = 0;
    for (uint64 part : {kind.mode, kind.links, kind.user, kind.group}) {
        hash = (hash ^ part) * 0x9E3779B97F4A7C15;
    }
    return hash ^ hash >> 32;
}

void tree_set_kind(TREE_ROOT* root, TREE_NODE* node, const tree_kind& kind) {
    constexpr size_t most = 1 << 24; // numbers that a node has room for
    if (kind != root->kinds[root->last_kind]) {
        uint32_t& number = root->kind_numbers[kind];
        // 0 from the map means not yet numbered; the first new kind gets 1. Once 16,777,216 kinds
        // exist the 24-bit field is exhausted, and further ones read as kind 0.
        if (number == 0 && root->kinds.size() < most) {
            number = static_cast<uint32_t>(root->kinds.size());
            root->kinds.push_back(kind);
        }
        root->last_kind = number;
    }
    node->kind = root->last_kind;
}

// The reference points into a vector that tree_set_kind may enlarge, so don't keep it across that
// call.
const tree_kind& tree_kind_of(const TREE_ROOT* root, const TREE_NODE* node) {
    return root->kinds[node->kind];
}

// --- Parts of files -------------------------------------------------------------------------------------------------

void tree_add_delta_part(TREE_ROOT* root, TREE_NODE* node, uint32_t JobId, int32_t FileIndex) {
    auto* part = static_cast<delta_part*>(tree_alloc(root, sizeof(delta_part)));
    *part = {node->delta_list, JobId, FileIndex};
    node->delta_list = part;
}

// Not for the root, which has no parent. The node's memory and its parent pointer remain, so its
// path can still be written.
void tree_remove_node(TREE_ROOT*, TREE_NODE* node) {
    node->parent->child.remove(node);
}

// --- Paths ----------------------------------------------------------------------------------------------------------

const char* first_path_separator(const char* path) {
    return strchr(path, '/');
}

namespace {

struct PathWriter {
    char* buffer;
    int size;
    int length = 0;

    void add(const char* text, size_t count) {
        // One byte stays reserved for the terminator, so the buffer must hold at least one. A full
        // buffer takes nothing more.
        count = std::min(count, static_cast<size_t>(size - 1 - length));
        memcpy(buffer + length, text, count);
        length += static_cast<int>(count);
    }
    bool is_root() const { return length == 1 && *buffer == '/'; }

    void add_node(const TREE_NODE* node) {
        // The recursion writes from the root down: "/", then "usr/", then the file "a" give
        // "/usr/a".
        if (node->parent) add_node(node->parent);
        // Drops the root's slash, so that "c:" gives "c:/" and not "/c:/".
        if (node->type == TREE_TYPE_TOPDIR && is_root()) length = 0;
        add(node->fname, node->fname_len == LONG_NAME ? strlen(node->fname) : node->fname_len);
        bool entered_link = node->soft_link && !node->child.empty();
        if ((node->type != TREE_TYPE_FILE && !is_root()) || entered_link) add("/", 1);
    }
};

} // namespace

bool tree_getpath(const TREE_NODE* node, char* buffer, int size) {
    PathWriter path{buffer, size};
    if (node) path.add_node(node);
    buffer[path.length] = 0;
    return true;
}

TREE_NODE* tree_child(const TREE_NODE* node, std::string_view name) {
    // The name may lack a terminator, which comparing two long names would need.
    if (name.size() >= LONG_NAME) return nullptr;
    s_tree_node key{};
    key.fname = const_cast<char*>(name.data());
    key.fname_len = static_cast<uint16_t>(name.size());
    return static_cast<TREE_NODE*>(node->child.search(&key, node_compare));
}

static TREE_NODE* find_child(std::string_view component, TREE_NODE* node) {
    // The exact name goes first, so a folder really called "a*" is found before "ab".
    if (TREE_NODE* child = tree_child(node, component)) return child;
    if (component.find_first_of("*?[\\") == std::string_view::npos) return nullptr;
    std::string pattern(component);
    for (void* item = node->child.first(); item; item = node->child.next(item)) {
        auto* child = static_cast<TREE_NODE*>(item);
        if (fnmatch(pattern.c_str(), child->fname, 0) == 0) return child;
    }
    return nullptr;
}

TREE_NODE* tree_relcwd(const char* path, TREE_ROOT*, TREE_NODE* node) {
    while (*path) {
        const char* slash = first_path_separator(path);
        size_t length = slash ? static_cast<size_t>(slash - path) : strlen(path);
        node = find_child({path, length}, node);
        // A file can be entered only if it has children. A wildcard's first match is final: if the
        // next part isn't beneath it, no other match is tried.
        if (!node || (node->type == TREE_TYPE_FILE && node->child.empty())) return nullptr;
        path += slash ? length + 1 : length;
    }
    return node;
}

TREE_NODE* tree_cwd(const char* path, TREE_ROOT* root, TREE_NODE* node) {
    if (strcmp(path, ".") == 0) return node;
    while (path[0] == '.' && path[1] == '.' && (path[2] == '/' || !path[2])) {
        // At the root ".." stays there. From /a/b, "../c" moves to /a and leaves "c" for
        // tree_relcwd.
        node = node->parent ? node->parent : node;
        if (!path[2]) return node;
        path += 3;
        if (strcmp(path, ".") == 0) return node;
    }
    return *path == '/' ? tree_relcwd(path + 1, root, root) : tree_relcwd(path, root, node);
}
