// The tree from which an operator picks the files of a restore.
#include "director/console/restore/tree.h"

#include <sys/stat.h>

#include "director/console/console_fixture.h"
#include "findlib/attribs.h"

namespace {

using testing::HasSubstr;

// One row as the tree's handler gets it, written by position, so the order of the fields matters
// to the tables below. {"/a/", "f", 5, 1, 3, 0, 2} is file index 5 of job 1, whose data is under
// index 3, with no delta and two names. An empty name makes the row a folder.
struct Row {
    const char* path;
    const char* name;
    int file_index;
    int JobId = 1;
    int link = 0; // file index of the name that has the data
    int delta = 0;
    int names = 1;
    int size = 100;
    mode_t kind = S_IFREG;
};

// All nine fields have to be spelled out because the kind comes last; the values between are the
// defaults of Row.
Row symbolic_link(const char* path, const char* name, int file_index, int JobId) {
    return {path, name, file_index, JobId, 0, 0, 1, 100, S_IFLNK};
}

class RestoreSelection : public ConsoleTest {
protected:
    RestoreSelection() : ConsoleTest("") {}
    ~RestoreSelection() override {
        if (tree_.root) free_tree(tree_.root);
    }

    // Feeds the rows to the handler in the order given, which is part of what the tests check. An
    // earlier tree is freed first, so a test can fill again and start without old marks. With
    // "all" the entries start out marked.
    void fill(const std::vector<Row>& rows, bool all = false) {
        if (tree_.root) free_tree(tree_.root);
        TREE_ROOT* root = new_tree(10);
        // The root is given twice: once as the tree itself and once as the folder in which the
        // operator begins.
        tree_ = {root, root, ua_, all, 0};
        for (const Row& row : rows) {
            struct stat status = {};
            // The kind of a row counts only if it has a name; a folder gets its own mode whatever
            // the row says.
            status.st_mode = *row.name ? row.kind | 0644 : S_IFDIR | 0755;
            status.st_nlink = static_cast<nlink_t>(row.names);
            status.st_size = row.size;
            char attributes[STAT_PACKET_SIZE];
            encode_stat(attributes, &status, sizeof(status), row.link, 2);
            // The columns point into these strings, so they have to live until the handler has
            // returned. Each round makes new ones.
            std::string number[] = {std::to_string(row.file_index), std::to_string(row.JobId),
                                    std::to_string(row.delta)};
            char* columns[] = {const_cast<char*>(row.path),
                               const_cast<char*>(row.name),
                               number[0].data(),
                               number[1].data(),
                               attributes,
                               number[2].data()};
            insert_tree_handler(&tree_, 6, columns);
        }
        // Comes after the last row because later rows can still change what a name is: a file may
        // become a folder, or a folder a link.
        settle_kinds(&tree_);
    }

    // "JobId:FileIndex" of every entry that would be restored, with its earlier parts in front, the newest first.
    std::string marked() {
        // Follows the order of the tree, not that of the file indexes. A name keeps its place when
        // a later row replaces it: f as 1, g as 3, then f again as 4 gives "1:4 1:3".
        std::string all;
        for (TREE_NODE* node = tree_.root->first; node; node = node->next) {
            // Folders that exist only as part of a path have no row and so nothing to restore.
            // With "/a/" and "f" alone, "/a/" is not listed.
            if (!is_marked(node) || !is_entry(node)) continue;
            if (!all.empty()) all += " ";
            // Each earlier part ends in "+", and the node itself comes last. "2:4+1:3+3:5" is
            // index 5 of job 3, built on the parts from jobs 2 and 1.
            for (const delta_part* part = node->delta_list; part; part = part->next) {
                all += std::to_string(part->JobId) + ":" + std::to_string(part->FileIndex) + "+";
            }
            all += std::to_string(node->JobId) + ":" + std::to_string(node->FileIndex);
        }
        return all;
    }

    // The file indexes that the marks lead to.
    std::string restored() {
        // Goes one step further than marked(): it shows what would be read, including data that a
        // marked link needs from an entry that is no longer in the tree.
        RBSR* bsr = new_bsr();
        std::vector<SavedFile> unasked;
        add_marked_files(&tree_, bsr, unasked);
        std::string all;
        for (const RBSR* record = bsr; record; record = record->next) {
            for (const RBSR_RANGE* range = record->FileIndexes; range; range = range->next) {
                // Neighbouring indexes are joined to a range, and each range ends in a space, so
                // the expected strings end in one too.
                all += std::to_string(record->JobId) + ":" + std::to_string(range->first) + "-" +
                       std::to_string(range->last) + " ";
            }
        }
        free_bsr(bsr);
        return all;
    }

    // Plays the commands as the operator's lines and returns what the console showed. The marks
    // stay in the tree, so a second call goes on from them.
    std::string select(const std::vector<std::string>& commands) {
        return converse(commands, [&] { go_on_ = user_select_files_from_tree(&tree_); });
    }

    TREE_CTX tree_ = {};
    // The answer of the last dialogue: whether the restore should go on.
    bool go_on_ = false;
};

TEST_F(RestoreSelection, TheRightRowWins) {
    // The rows of a case compete for the same names, and the winner is what marked() shows. Of
    // plain copies in one job the highest index wins: 3, 5, 4 gives 5. Of links to the same data
    // it is the lowest: 5, 3 gives 3. Deltas must follow without a gap: 0 and then 2 leaves only
    // the part with 0.
    struct {
        const char* what;
        std::vector<Row> rows;
        const char* winner;
    } const cases[] = {
        {"a later job", {{"/a/", "f", 9, 1}, {"/a/", "f", 2, 2}}, "2:2"},
        {"the last copy in a job", {{"/a/", "f", 3}, {"/a/", "f", 5}, {"/a/", "f", 4}}, "1:5"},
        {"the first copy of a link", {{"/a/", "f", 5, 1, 1, 0, 2}, {"/a/", "f", 3, 1, 1, 0, 2}}, "1:3"},
        {"a file, not its link to itself", {{"/a/", "f", 3, 1, 0, 0, 2}, {"/a/", "f", 5, 1, 3, 0, 2}}, "1:3"},
        {"a link that came later, in a job that merged others",
         {{"/a/", "f", 1, 1, 0, 0, 2}, {"/a/", "g", 3, 1, 0, 0, 2}, {"/a/", "f", 4, 1, 3, 0, 2}},
         "1:4 1:3"},
        {"a folder that replaced a file", {{"/a/", "f", 1, 1}, {"/a/f/", "", 2, 2}}, "2:2"},
        {"what is left of a folder that replaced a file", {{"/a/", "f", 1, 1}, {"/a/f/", "g", 1, 2}}, "2:1"},
        {"a file that replaced what is left of a folder", {{"/a/f/", "g", 1, 1}, {"/a/", "f", 1, 2}}, "2:1"},
        {"all parts of a file",
         {{"/a/", "f", 3, 1}, {"/a/", "f", 4, 2, 0, 1}, {"/a/", "f", 5, 3, 0, 2}},
         "2:4+1:3+3:5"},
        {"no file without its beginning", {{"/a/", "f", 4, 2, 0, 1}, {"/a/", "g", 5, 2}}, "2:5"},
        {"the whole copy after lost parts", {{"/a/", "f", 4, 2, 0, 1}, {"/a/", "f", 5, 3}}, "3:5"},
        {"the parts before a gap", {{"/a/", "f", 3, 1}, {"/a/", "f", 5, 3, 0, 2}}, "1:3"},
        {"a link that replaced a folder, and nothing that was in it",
         {{"/a/d/", "f", 1, 7}, {"/a/d/e/", "g", 2, 7}, {"/a/d/", "", 3, 7}, symbolic_link("/a/", "d", 1, 4)},
         "4:1"},
        {"what was saved through the link",
         {{"/a/d/", "f", 1, 1},
          {"/a/d/", "", 3, 1},
          symbolic_link("/a/", "d", 1, 2),
          {"/a/d/", "g", 2, 2},
          {"/a/d/", "h", 2, 3}},
         "2:1 2:2 3:2"},
        {"a link that never was a folder",
         {{"/a/d/", "f", 1, 1}, symbolic_link("/a/", "d", 2, 1), symbolic_link("/a/", "d", 1, 2)},
         "2:1 1:1"},
        {"the folder behind a link that the same job has saved",
         {{"/a/d/", "f", 1, 1}, {"/a/d/", "", 2, 1}, symbolic_link("/a/", "d", 3, 1)},
         "1:2 1:1"},
        {"the folder behind a link that was made anew",
         {{"/a/d/", "f", 1, 1}, symbolic_link("/a/", "d", 1, 2), {"/a/d/", "", 2, 2}},
         "2:2 1:1"},
        {"objects whose names go on behind one another's",
         {{"/@OBJSTORE/s/b/", "A", 1, 1},
          {"/@OBJSTORE/s/b/A/", "", 2, 1},
          {"/@OBJSTORE/s/b/A/", "b", 3, 1},
          {"/@OBJSTORE/s/b/A/b/", "c", 4, 1},
          {"/@OBJSTORE/s/b/", "A", 1, 2}},
         "2:1 1:2 1:3 1:4"},
        {"a folder that came back", {{"/a/d/", "f", 1, 1}, {"/a/", "d", 1, 2}, {"/a/d/", "", 1, 3}}, "3:1 1:1"},
    };
    for (const auto& row : cases) {
        // Everything is marked on the way in, so an entry missing from the result was dropped by
        // the tree and not by the operator.
        converse({}, [&] { fill(row.rows, true); });
        EXPECT_EQ(marked(), row.winner) << row.what;
    }
}

TEST_F(RestoreSelection, MarksSpread) {
    // Index 4 is a second name for the data of index 3, in another folder. "/srv/" and
    // "/srv/data/" have no rows of their own, so they never show up among the marks.
    const std::vector<Row> files = {
        {"/etc/", "", 9},
        {"/etc/", "hosts", 1},
        {"/etc/ssh/", "", 8},
        {"/etc/ssh/", "key", 2},
        {"/srv/data/", "one", 3, 1, 0, 0, 2},
        {"/srv/", "two", 4, 1, 3, 0, 2},
        {"/srv/", "a[1].txt", 5},
        {"/srv/", "a1.txt", 6},
    };
    fill(files);
    // The command reports two files, ssh and key. The count is three because /etc, the folder
    // above, is marked along with them.
    EXPECT_THAT(
        select({"cd /etc", "mark ssh", "lsmark", "count", "ls"}),
        testing::AllOf(HasSubstr("cwd is: /etc/\n"), HasSubstr("2 files marked.\n"), HasSubstr("*ssh/\n  *key\n"),
                       HasSubstr("8 total files/dirs. 3 marked to be restored.\n"), HasSubstr("hosts\n*ssh/\n")));
    EXPECT_EQ(marked(), "1:9 1:8 1:2") << "the folder above is restored without its other files";

    fill(files);
    select({"cd /srv", "mark two"});
    EXPECT_EQ(marked(), "1:3 1:4") << "a link needs the file that has its data";
    // Goes on with the marks 3 and 4. The first unmark leaves them alone, and the second takes off
    // 3. What remains is 4, which still counts 100 bytes although the entry with its data is
    // unmarked.
    EXPECT_THAT(select({"unmark /srv", "cd srv/data", "unmark *", "cd ..", "estimate"}),
                HasSubstr("8 total files; 1 marked to be restored; 100 bytes.\n"))
        << "a link brings its data";

    // Job 2 turns the folder d into a file and the file six into a folder, so the tree no longer
    // shows indexes 1 and 4 of job 1. The links 3 and 5 still need them: 1, 3, 4 and 5 are read,
    // while 2, the old folder, is not.
    fill({{"/d/", "one", 1, 1, 0, 0, 2},
          {"/d/", "", 2},
          {"/", "two", 3, 1, 1, 0, 2},
          {"/", "six", 4, 1, 0, 0, 2},
          {"/", "ten", 5, 1, 4, 0, 2},
          {"/", "d", 1, 2},
          {"/six/", "", 2, 2}});
    select({"mark two", "mark ten"});
    EXPECT_EQ(restored(), "1:1-1 1:3-5 ") << "also when its name stands for something else by now";

    // The name "one" now stands for index 7, but the link was made to index 1, so 1 and 2 are read
    // and 7 is left out.
    fill({{"/", "one", 1, 1, 0, 0, 2}, {"/", "two", 2, 1, 1, 0, 2}, {"/", "one", 7, 1}});
    select({"mark two"});
    EXPECT_EQ(restored(), "1:1-2 ") << "or for a later file, in a job that merged others";

    fill(files);
    // The argument of mark is tried as a pattern and as a plain name: a[1].txt hits a1.txt and the
    // file that is really called so, which makes two.
    EXPECT_THAT(select({"cd srv", "mark a[1].txt", "unmark a1.txt", "mark", "markdir two", "find a*"}),
                testing::AllOf(HasSubstr("2 files marked.\n"), HasSubstr("1 file unmarked.\n"),
                               HasSubstr("No files marked.\n"), HasSubstr("No directories marked.\n"),
                               HasSubstr("*/srv/a[1].txt\n/srv/a1.txt\n")));
    EXPECT_EQ(marked(), "1:5");

    fill(files, true);
    // Here everything is marked at first. markdir brings back the folder ssh, index 8, but not the
    // key in it.
    select({"unmark srv", "cd etc", "unmark ssh", "markdir ssh"});
    EXPECT_EQ(marked(), "1:9 1:1 1:8");
}

TEST_F(RestoreSelection, LongListings) {
    setenv("TZ", "UTC", 1); // where 1970 begins
    tzset();
    // The folder x has no row, so its line shows an empty mode and zeros. Marking "one" marks
    // /srv/ too: two entries, but only the 70 bytes of the file are counted.
    fill({{"/srv/", "", 3}, {"/srv/", "one", 1, 1, 0, 0, 2, 70}, {"/srv/", "two", 2, 1, 1, 0, 2}, {"/srv/x/", "f", 4}});
    std::string shown = select({"cd /srv", "mark one", "dir", ".dir one", "estimate"});
    for (const char* line :
         {"-rw-r--r--   2 root     root              70  1970-01-01 ", " */srv/one\n", "  /srv/two\n",
          "----------   0 root     root               0  1970-01-01 ", "  /srv/x/\n",
          "-rw-r--r--,2,root,root,70,1970-01-01 ", ",*,/srv/one\n", "2 marked to be restored; 70 bytes.\n"}) {
        EXPECT_THAT(shown, HasSubstr(line));
    }
}

TEST_F(RestoreSelection, TheDialogueEndsAsItIsTold) {
    fill({{"/a/", "f", 1}});
    // Commands may be shortened and in capitals. An unknown one that begins with a dot gets no
    // message. "d a" unmarks, and counts f although it was not marked.
    std::string shown = select({"", "xyz", ".foo", "CD nowhere", "cd a b", "d a", "e", "help"});
    EXPECT_THAT(shown, HasSubstr("Invalid command \"\". Enter \"done\" to exit.\n"));
    EXPECT_THAT(shown, HasSubstr("Invalid command \"xyz\". Enter \"done\" to exit.\n"));
    EXPECT_THAT(shown, testing::Not(HasSubstr(".foo")));
    EXPECT_THAT(shown, HasSubstr("Invalid path given.\ncwd is: /\n"));
    EXPECT_THAT(shown, HasSubstr("Too few or too many arguments. Try using double quotes.\n"));
    EXPECT_THAT(shown, HasSubstr("1 file unmarked.\n"));
    EXPECT_THAT(shown, HasSubstr("1 total files; 0 marked to be restored; 0 bytes.\n"));
    EXPECT_THAT(shown, HasSubstr("  unmarkdir  unmark directory name only no recursion\n"));
    EXPECT_TRUE(go_on_) << "\".\" ends the selection, not the restore";
    select({"mark *", "quit"});
    EXPECT_FALSE(go_on_);
    EXPECT_FALSE(ua_->quit) << "the console itself stays";
}

TEST_F(RestoreSelection, AProgramNamesWhatItWants) {
    const std::vector<Row> files = {{"/a b/", "f", 1},         {"/a b/", "g", 2},         {"/x/", "a1.txt", 3},
                                    {"/x/", "a[1].txt", 4},    {"/x/", "q\"\\*", 5},      {"/x/", "other", 6},
                                    {"/x/empty/", "", 7},      {"/x/", "a;b", 8},         {"/x/a;/y/", "z", 9},
                                    {"/x/", "a", 10},          {"/x/Q;/", "r", 11},       {"/@OBJSTORE/", "A", 12},
                                    {"/@OBJSTORE/A/", "", 13}, {"/@OBJSTORE/A/", "b", 14}};
    // A ";" can also belong to a name, and the tree decides: "/x/a;b;" is index 8, although "/x/a"
    // exists as well. In "/x/a;/x/a;/y/z;" the first ";" ends a path and the second is part of a
    // folder's name, which gives 10 and 9.
    struct {
        const char* paths;
        const char* marked;
    } const cases[] = {
        {"/x/a[1].txt;", "1:4"},
        {"/a b/;", "1:1 1:2"},
        {"/nowhere/;/x/q\"\\*;\n", "1:5"},
        {"/nowhere/f;/x/nothing;", ""},
        {"/x/other", ""},
        {"/x/empty/;", "1:7"},
        {"/x/a;b;/x/other;", "1:6 1:8"},
        {"/x/a;/y/;", "1:9"},
        {"/x/a;/x/a;/y/z;/x/other;", "1:6 1:9 1:10"},
        {"/x/Q;/;", "1:11"}, // and not the folder of all
        {"/@OBJSTORE/A;", "1:12"},
        {"/@OBJSTORE/A/;", "1:13 1:14"},
        {";", ""},
    };
    for (const auto& row : cases) {
        // The tree is built anew for each case, as marks would otherwise add up.
        fill(files);
        // Paths that match nothing are no failure; only an empty line, tested below, returns
        // false.
        EXPECT_TRUE(user_select_files_from_tree2(&tree_, row.paths));
        EXPECT_EQ(marked(), row.marked) << row.paths;
    }
    EXPECT_FALSE(user_select_files_from_tree2(&tree_, "\n"));
}

} // namespace
