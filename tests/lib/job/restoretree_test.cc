// The tree from which files are picked for a restore.
#include "lib/job/restoretree.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "lib/core/pool.h"

namespace {

// Builds trees of files and folders and checks how entries are found, ordered, described and
// removed. Entries go in by folder and name, the folders on the way are made as needed, and
// `inserted` tells whether an entry is new. tree_getpath leads from a node back to its path, and
// tree_cwd from a path to its node. Most tests use this wrapper, which frees the root at the end
// of its scope; the nodes belong to the tree and must not be used after that.
struct Tree {
    TREE_ROOT* root = new_tree(10);
    ~Tree() { free_tree(root); }
    TREE_NODE* add(const char* path, const char* name, uint8_t type = TREE_TYPE_FILE) {
        TREE_NODE* node = insert_tree_node(path, name, type, root, nullptr);
        // An entry that was already there keeps the type from its first insertion.
        if (node->inserted) node->type = type;
        return node;
    }
    std::string path(const TREE_NODE* node) {
        // tree_cwd returns null for a path that leads to no folder, and the tables expect "none"
        // for it.
        if (!node) return "none";
        char buffer[5000];
        tree_getpath(node, buffer, sizeof(buffer));
        return buffer;
    }
    std::vector<std::string> chain() {
        std::vector<std::string> names;
        // Follows the chain through the whole tree in the order in which nodes were made, whatever
        // folder they are in.
        for (TREE_NODE* node = root->first; node; node = node->next) {
            names.push_back(node->fname);
        }
        return names;
    }
};

TEST(RestoreTree, PathsAreMadeOnce) {
    uint32_t before = sm_buffers;
    {
        Tree tree;
        EXPECT_EQ(tree.root->total_size, 144000u);
        TREE_NODE* b = tree.add("/a/b/", "", TREE_TYPE_DIR);
        EXPECT_TRUE(b->inserted);
        // "/a" was made only on the way to "/a/b/" and is marked as such, unlike b, which was
        // itself added as a folder.
        EXPECT_EQ(b->parent->type, TREE_TYPE_PATHDIR);
        TREE_NODE* x = tree.add("/a/b/", "x");
        EXPECT_EQ(x->parent, b);
        EXPECT_EQ(x->delta_seq, -1);
        EXPECT_EQ(tree.add("/a/b/", "x"), x);
        EXPECT_FALSE(x->inserted);
        EXPECT_EQ(tree.chain(), (std::vector<std::string>{"a", "b", "x"}));
        EXPECT_EQ(tree.path(tree.root), "/");
        EXPECT_EQ(tree.path(b), "/a/b/");
        EXPECT_EQ(tree.path(x), "/a/b/x");

        // Without a leading slash the first part becomes a top folder of its own, and its path
        // begins with its name, not with a slash.
        TREE_NODE* drive = make_tree_path("c:/x", tree.root);
        EXPECT_EQ(drive->parent->type, TREE_TYPE_TOPDIR);
        EXPECT_EQ(tree.path(drive->parent), "c:/");
        EXPECT_EQ(tree.path(drive), "c:/x/");

        TREE_NODE* link = tree.add("/", "link");
        link->soft_link = true;
        EXPECT_EQ(tree.path(link), "/link");
        tree.add("/link/", "inside");
        // The same link now has an entry below it, and its path ends in a slash like that of a
        // folder.
        EXPECT_EQ(tree.path(link), "/link/");

        // Five bytes hold four characters of "/a/b/x" and the ending zero.
        char cut[5];
        tree_getpath(x, cut, sizeof(cut));
        EXPECT_STREQ(cut, "/a/b");
    }
    close_memory_pool();
    EXPECT_EQ(sm_buffers, before);
}

TEST(RestoreTree, OrderOfChildren) {
    Tree tree;
    for (const char* name : {"b", "a", "B", "\xe9", "ab", "a\xe9"}) {
        tree.add("/", name);
    }
    std::vector<std::string> names;
    for (void* item = tree.root->child.first(); item; item = tree.root->child.next(item)) {
        names.push_back(static_cast<TREE_NODE*>(item)->fname);
    }
    // The first byte is ordered as a signed number, so 0xe9 counts as -23 and comes before 'B'.
    // Later bytes are ordered as unsigned, so "a\xe9" comes after "ab".
    EXPECT_EQ(names, (std::vector<std::string>{"\xe9", "B", "a", "ab", "a\xe9", "b"}));
}

TEST(RestoreTree, ChangingFolder) {
    Tree tree;
    tree.add("/a/b/", "", TREE_TYPE_DIR);
    tree.add("/a/b/ab/", "file");
    tree.add("/a/b/", "zfile");
    TREE_NODE* here = tree_cwd("/a/b", tree.root, tree.root);
    // Paths start at `here`, which is /a/b/, unless they begin with a slash. Going up from the
    // root stays there, and a pattern may stand for a part: "a*" finds the folder ab. Files are
    // refused, whether named directly or by a full path.
    struct {
        const char* path;
        const char* result;
    } const cases[] = {
        {"..", "/a/"},      {"../..", "/"},      {"../../../..", "/"},     {"/", "/"},      {".", "/a/b/"},
        {"/a/b/", "/a/b/"}, {"a*", "/a/b/ab/"},  {"../b/a?", "/a/b/ab/"},  {"../.", "/a/"}, {"/a/[b]", "/a/b/"},
        {"zfile", "none"},  {"missing", "none"}, {"/a/b/ab/file", "none"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(tree.path(tree_cwd(c.path, tree.root, here)), c.result) << c.path;
    }
}

TEST(RestoreTree, LongNamesStayApart) {
    Tree tree;
    // The names agree in their first 65535 characters, the most that a 16-bit length can express,
    // and differ only in what follows. All three must remain separate entries.
    std::string longest(65535, 'n');
    TREE_NODE* exact = tree.add("/", longest.c_str());
    TREE_NODE* longer = tree.add("/", (longest + "a").c_str());
    TREE_NODE* other = tree.add("/", (longest + "b").c_str());
    EXPECT_NE(longer, exact);
    EXPECT_NE(longer, other);
    EXPECT_EQ(tree.add("/", (longest + "a").c_str()), longer);
    EXPECT_EQ(std::string(exact->fname), longest);
    std::string huge(6000000, 'h'); // larger than a block
    EXPECT_EQ(std::string(tree.add("/", huge.c_str())->fname), huge);
}

TEST(RestoreTree, RemovedAndDeltaParts) {
    Tree tree;
    TREE_NODE* file = tree.add("/", "file");
    tree_add_delta_part(tree.root, file, 1, 10);
    tree_add_delta_part(tree.root, file, 2, 20);
    // A new part goes to the front of the list, so job 2 comes before job 1 with its file index
    // 10.
    EXPECT_EQ(file->delta_list->JobId, 2u);
    EXPECT_EQ(file->delta_list->next->FileIndex, 10);
    tree_remove_node(tree.root, file);
    EXPECT_TRUE(tree.root->child.empty());
    // Removal takes the node out of its folder only; a walk along the chain still meets it.
    EXPECT_EQ(tree.chain().size(), 1u);
}

TEST(RestoreTree, EntriesShareTheirKinds) {
    Tree tree;
    const tree_kind kinds[] = {{0100644, 1, 0, 0}, {0100644, 1, 1000, 0}, {0100644, 2, 1000, 0}};
    std::vector<TREE_NODE*> nodes;
    for (int i = 0; i < 300; i++) {
        nodes.push_back(tree.add("/a/", std::to_string(i).c_str()));
        // i / 2 % 3 gives 0, 0, 1, 1, 2, 2, 0 and so on, so that a kind is set twice in a row and
        // also comes back after others.
        tree_set_kind(tree.root, nodes.back(), kinds[i / 2 % 3]);
    }
    for (int i = 0; i < 300; i++) {
        ASSERT_EQ(tree_kind_of(tree.root, nodes[i]), kinds[i / 2 % 3]);
    }
    // The three kinds above and the default one, which entries such as the folder "/a" have when
    // none was set. The 300 entries add no copies.
    EXPECT_EQ(tree.root->kinds.size(), 4u);
    EXPECT_EQ(tree_kind_of(tree.root, nodes[0]->parent), tree_kind());
}

TEST(RestoreTree, EveryNameIsFoundAgain) {
    constexpr int folders = 100, files = 1000;
    TREE_ROOT* root = new_tree(folders * files);
    size_t name_bytes = 0;
    for (int job = 0; job < 2; job++) { // a second job brings the same names
        for (int i = 0; i < folders * files; i++) {
            std::string folder = "/srv/data" + std::to_string(i / files) + "/";
            // 7919 and 1000 have no common factor, so each folder gets every number below 1000
            // exactly once, in scattered order: 0, 919, 838 and so on.
            std::string name = "file" + std::to_string(i * 7919 % files);
            // Unlike in Tree::add, the node's type is left as insert_tree_node set it. That is why
            // tree_cwd can return these entries below, though it refuses files that were made by
            // add.
            TREE_NODE* node = insert_tree_node(folder, name, TREE_TYPE_FILE, root, nullptr);
            ASSERT_EQ(node->inserted, job == 0);
            node->FileIndex = i;
            name_bytes += job == 0 ? name.size() + 1 : 0;
        }
    }
    for (int i = 0; i < folders * files; i++) {
        std::string path = "/srv/data" + std::to_string(i / files) + "/file" + std::to_string(i * 7919 % files);
        TREE_NODE* node = tree_cwd(path.c_str(), root, root);
        ASSERT_TRUE(node) << path;
        ASSERT_EQ(node->FileIndex, i);
    }
    // The unused rest of the current block is taken off, and the names with their ending zeros as
    // well. What remains, with the folders shared out, must average less than 120 bytes per entry.
    uint64 used = root->total_size - static_cast<uint64>(root->mem->rem);
    EXPECT_LT((used - name_bytes) / (folders * files), 120u);
    free_tree(root);
}

} // namespace
