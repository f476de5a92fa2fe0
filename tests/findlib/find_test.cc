// The walk through a tree of files.
#include "findlib/find.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <linux/magic.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/un.h>
#include <sys/vfs.h>
#include <unistd.h>

#include "findlib/match.h"
#include "findlib/read_ahead.h"
#include "findlib/tree.h"
#include "lib/core/memory.h"
#include "lib/job/jcr.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;
using Names = std::vector<std::string>;

namespace {

// Runs the findlib walk over temporary trees and compares what it hands over with lists of short
// texts. A test usually makes its files, adds options to the fixture's include block and calls
// walk(), which sets the names and runs find_files(). That calls save(), which turns a packet into
// text such as "file /a.c" in seen and lets on_file choose the return value. save() is a plain
// function, so it reaches the fixture through the static current. For the whole program, fstatat()
// and fstatfs() are replaced so that a folder can pass for a btrfs subvolume.
const char* word(int type) {
    static const std::map<int, const char*> words = {{FT_LNKSAVED, "saved"},
                                                     {FT_REGE, "empty"},
                                                     {FT_REG, "file"},
                                                     {FT_LNK, "link"},
                                                     {FT_DIREND, "end"},
                                                     {FT_SPEC, "special"},
                                                     {FT_STATERR, "no-status"},
                                                     {FT_UNCHANGED, "same"},
                                                     {FT_DIRUNCHANGED, "same/"},
                                                     {FT_RECURSEOFF, "unentered"},
                                                     {FT_FSCHANGE, "mount"},
                                                     {FT_OPENERR, "unopened"},
                                                     {FT_DIRSTART, "start"},
                                                     {FT_FIFO, "fifo"},
                                                     {FT_RAW, "raw"}};
    // A type without an entry becomes "other", so it shows up as a difference in the compared
    // lists.
    auto found = words.find(type);
    return found == words.end() ? "other" : found->second;
}

// Zero-filled, as the file daemon makes the blocks of a file set.
template<class T>
T& zeroed() {
    // No constructor runs, so T has to be usable with all its bytes zero; the fixture appends to
    // the lists inside straight away.
    return *static_cast<T*>(bcalloc(1, sizeof(T)));
}

// Walks a file set of one include block and one exclude block, as a backup would.
struct Walk : testing::Test {
    // The file set keeps pointers to both blocks, so names, options and excludes that a test adds
    // later still take effect.
    Walk() {
        fileset.include_list.append(&block);
        fileset.exclude_list.append(&excludes);
        ff->fileset = &fileset;
        current = this;
    }
    ~Walk() override {
        // Ends whichever ff is in place by now: some tests swap it for a new one halfway.
        term_find_files(ff);
        free_jcr(jcr);
    }
    // Appends one more options block, so the order of the calls is the order in which the blocks
    // are tried. Without wild the block applies to every file, unless the caller adds patterns
    // through the returned reference.
    findFOPTS& options(uint32_t flags, const char* wild = nullptr) {
        auto& added = zeroed<findFOPTS>();
        added.flags = flags;
        if (wild) added.wild.append(bstrdup(wild));
        block.opts_list.append(&added);
        return added;
    }

    // What was handed over, as "type name", without the tree's own folder; directories end with a slash.
    Names walk(const Names& names) {
        // Only the names are replaced. Options, excludes and whatever ff remembers stay, so a test
        // can add a block and walk again to see its effect.
        block.name_list.destroy();
        for (const std::string& name : names) {
            block.name_list.append(bstrdup(name.c_str()));
        }
        seen.clear();
        result = find_files(jcr, ff, save, nullptr);
        return seen;
    }
    Names walk() { return walk({tree.root}); }

    static int save(JCR*, FF_PKT* ff, bool) {
        std::string name = ff->fname;
        switch (ff->type) {
        case FT_DIRSTART:
        case FT_DIREND:
        case FT_DIRUNCHANGED:
        case FT_RECURSEOFF:
        // For these types link holds the path with its final slash, which gives "start /d/". A
        // folder that can't be opened keeps fname and reads "unopened /closed".
        case FT_FSCHANGE: name = ff->link; break;
        case FT_LNK:
        case FT_LNKSAVED: name += std::string(" -> ") + ff->link; break;
        default: break;
        }
        // The root is cut out wherever it stands, because a hard link's text contains it twice:
        // "<root>/kept/third -> <root>/skipped/first" becomes "/kept/third -> /skipped/first". The
        // root must not be empty, or the loop would not end.
        for (size_t at; (at = name.find(current->tree.root)) != std::string::npos;) {
            name.erase(at, current->tree.root.size());
        }
        current->seen.push_back(word(ff->type) + (" " + name));
        if (ff->type == FT_SPEC && S_ISSOCK(ff->statp.st_mode)) return 1; // left out, without an index
        // The first entry gets index 1. A folder's start gets none, since the folder comes again
        // at its end. The counter isn't reset between walks.
        if (ff->type != FT_DIRSTART) ff->FileIndex = ++current->files;
        // The result goes back to the walk: 1 accepts the file, and tests return -1 to refuse it
        // or to keep the walk out of a folder.
        if (current->on_file) return current->on_file(ff);
        return 1;
    }

    // Folders of this name, each in the one before.
    static void nest(const TemporaryTree& tree, const std::string& name, int depth, bool with_files) {
        // Every step is relative to the descriptor of the folder before, so the depth may go far
        // beyond the longest path that a system call takes.
        int at = open(tree.root.c_str(), O_RDONLY);
        for (int i = 0; i < depth; i++) {
            ASSERT_EQ(mkdirat(at, name.c_str(), 0755), 0);
            int below = openat(at, name.c_str(), O_RDONLY);
            // The outer folder is closed once the inner one is open, so the number of descriptors
            // doesn't grow with the depth.
            close(at);
            at = below;
            if (with_files) close(openat(at, "file", O_CREAT | O_WRONLY, 0600));
        }
        close(at);
    }

    static inline Walk* current;
    TemporaryTree tree;
    findFILESET& fileset = zeroed<findFILESET>();
    findINCEXE& block = zeroed<findINCEXE>();
    findINCEXE& excludes = zeroed<findINCEXE>();
    JCR* jcr = new_jcr<JCR>(nullptr);
    FF_PKT* ff = init_find_files();
    Names seen;
    int result = 0;
    int files = 0;
    // Called after the text has been noted and the index given. When empty, everything is accepted
    // with 1. Sockets don't get here, as save() returns before.
    std::function<int(FF_PKT* ff)> on_file;
};

} // namespace

// Folders called "subvolume" are like those of a btrfs: with a device number that no mount has.
static ino_t subvolume = 0;
// Calls to the C library's function of this name end up here instead. The real work is done by
// syscall(), because calling fstatat() would come straight back.
extern "C" int fstatat(int folder, const char* name, struct stat* status, int flags) noexcept {
    if (syscall(SYS_newfstatat, folder, name, status, flags) != 0) return -1;
    // The folder is recognised by the end of its name once, and by its inode from then on, so that
    // a call which doesn't give the name is answered in the same way.
    if (std::string_view(name).ends_with("subvolume")) subvolume = status->st_ino;
    if (subvolume != 0 && status->st_ino == subvolume) status->st_dev = 0xFFFFFF;
    return 0;
}
extern "C" int fstatfs(int fd, struct statfs* status) noexcept {
    struct stat file;
    // The file system's status has no inode number, so a second call fetches it from the same
    // descriptor. If either fails, the caller sees -1.
    if (syscall(SYS_fstatfs, fd, status) != 0 || fstat(fd, &file) != 0) return -1;
    if (subvolume != 0 && file.st_ino == subvolume) status->f_type = BTRFS_SUPER_MAGIC;
    return 0;
}

// Compares three walks: with only the root's own type allowed, the subvolume is left out; with
// btrfs allowed too, it is entered, from above as well as by its own name.
TEST_F(Walk, knows_the_type_of_a_subvolume_that_is_not_mounted) {
    tree.folder("subvolume");
    tree.file("subvolume/f");
    char top_type[100];
    ASSERT_TRUE(fstype(tree.root.c_str(), top_type, sizeof(top_type)));
    EXPECT_TRUE(fstype_equals(tree.root.c_str(), top_type) && !fstype_equals(tree.root.c_str(), "other"));
    findFOPTS& limited = options(FO_MULTI_FS);
    // The type is asked for and not written down, as the temporary folder may be on any file
    // system.
    limited.fstype.append(bstrdup(top_type));
    EXPECT_THAT(walk(), testing::Not(testing::Contains("file /subvolume/f")));
    limited.fstype.append(bstrdup("btrfs"));
    EXPECT_THAT(walk(), testing::Contains("file /subvolume/f"));
    EXPECT_THAT(walk({tree / "subvolume"}), testing::Contains("file /subvolume/f"));
    // The number outlives the fixture. A file of a later test could have the same inode and would
    // then pass for a subvolume.
    subvolume = 0;
}

// What is read from them changes without touching any of their times.
TEST_F(Walk, takes_a_named_device_or_fifo_for_changed) {
    const std::string fifo = tree / "fifo";
    ASSERT_EQ(mkfifo(fifo.c_str(), 0600), 0);
    // With a reference time 100 seconds ahead, everything is older than the last backup, so
    // anything not reported as "same" was taken in spite of its times.
    set_find_options(ff, 1, time(nullptr) + 100);
    EXPECT_THAT(walk({fifo}), ElementsAre("same /fifo")) << "it isn't read";
    options(FO_READ_FIFO);
    EXPECT_THAT(walk({fifo}), ElementsAre("fifo /fifo"));

    const std::string device = tree / "device";
    if (mknod(device.c_str(), S_IFBLK | 0600, 0) != 0) GTEST_SKIP() << "only root makes devices";
    EXPECT_THAT(walk({device}), ElementsAre("raw /device"));
    // Found below a folder and not named itself, the device is judged by its times again.
    EXPECT_THAT(walk(), testing::Contains("same /device"));
}

TEST_F(Walk, hands_over_every_kind_once) {
    tree.folder("d");
    // A byte that isn't valid UTF-8, a percent sign, a line break and a star: the name has to come
    // through byte for byte, neither formatted nor taken for a pattern.
    tree.file("d/caf\xE9 %s\n*");
    tree.file("empty", "");
    tree.file("private", "");
    // This file is empty too, but with this mode it is handed over as "file" and not as "empty".
    chmod((tree / "private").c_str(), 0600);
    symlink("d", (tree / "to-folder").c_str());
    mkfifo((tree / "pipe").c_str(), 0600);
    // The order of names within a folder is up to the file system, hence the unordered comparison;
    // that the root comes first and last is checked separately below.
    EXPECT_THAT(walk(), UnorderedElementsAre("start /", "start /d/", "file /d/caf\xE9 %s\n*", "end /d/", "empty /empty",
                                             "file /private", "link /to-folder -> d", "special /pipe", "end /"));
    EXPECT_EQ(result, 1);
    EXPECT_EQ(seen.front(), "start /");
    EXPECT_EQ(seen.back(), "end /");
    // A trailing slash of the file set's name appears once, also in the names below it.
    tree.folder("e/f");
    EXPECT_THAT(walk({tree / "e//"}), ElementsAre("start /e/", "start /e/f/", "end /e/f/", "end /e/"));
    // By its own name a FIFO may be read.
    options(FO_READ_FIFO);
    EXPECT_THAT(walk({tree / "pipe", tree / "missing"}), ElementsAre("fifo /pipe", "no-status /missing"));
}

TEST_F(Walk, saves_the_data_of_a_hard_linked_file_once_and_never_loses_it) {
    tree.folder("skipped");
    tree.file("skipped/first");
    tree.folder("kept");
    // Now one file has three names in two folders.
    for (const char* name : {"kept/second", "kept/third"}) {
        link((tree / "skipped/first").c_str(), (tree / name).c_str());
    }
    on_file = [](FF_PKT* ff) {
        // The digest is attached to the first name. The walk has to keep it and give it back with
        // a later name of the same file.
        if (ff->type == FT_REG) ff_pkt_set_link_digest(ff, STREAM_MD5_DIGEST, "0123456789abcdef", 16);
        if (ff->type == FT_LNKSAVED) {
            // The first file of the walk got index 1 from save(), and the link must refer to it.
            EXPECT_EQ(ff->LinkFI, 1);
            EXPECT_EQ(std::string(ff->digest, ff->digest_len), "0123456789abcdef");
        }
        return 1;
    };
    // Three names go in and two entries come out: the repeated first name is not handed over
    // again.
    EXPECT_THAT(walk({tree / "skipped/first", tree / "kept/third", tree / "skipped/first"}),
                ElementsAre("file /skipped/first", "saved /kept/third -> /skipped/first"));

    // The first name is excluded by the options: the next one brings the data.
    term_find_files(ff);
    // A new ff knows of no links from the walk before, which would otherwise turn these names into
    // "saved". It needs the file set again.
    ff = init_find_files();
    ff->fileset = &fileset;
    on_file = nullptr;
    options(FO_EXCLUDE_MATCH, "*/first");
    Names names = walk({tree / "skipped", tree / "kept"});
    // Either of the two names in "kept" may be read first, so the entries are counted: one with
    // the data, one that refers to it.
    EXPECT_EQ(std::count_if(names.begin(), names.end(), [](auto& name) { return name.starts_with("file "); }), 1);
    EXPECT_EQ(std::count_if(names.begin(), names.end(), [](auto& name) { return name.starts_with("saved "); }), 1);

    // The callback refuses it.
    term_find_files(ff);
    ff = init_find_files();
    ff->fileset = &fileset;
    // Refusing "second" with -1 must keep it from becoming the target of a link, so "third" comes
    // as a file with its data.
    on_file = [](FF_PKT* ff) { return std::string(ff->fname).ends_with("second") ? -1 : 1; };
    EXPECT_THAT(walk({tree / "kept/second", tree / "kept/third"}),
                ElementsAre("file /kept/second", "file /kept/third"));
}

TEST_F(Walk, does_not_link_to_a_file_that_was_left_out_without_a_word) {
    tree.file("one");
    int fd = socket(AF_UNIX, SOCK_STREAM, 0);
    sockaddr_un address = {AF_UNIX, {}};
    // The path and its final zero have to fit into sun_path, which has 108 bytes on Linux.
    strcpy(address.sun_path, (tree / "socket").c_str());
    ASSERT_EQ(bind(fd, reinterpret_cast<sockaddr*>(&address), sizeof(address)), 0);
    // The name stays in the folder after the descriptor is closed, so it can be linked and walked.
    close(fd);
    link((tree / "socket").c_str(), (tree / "again").c_str());
    // save() accepts the socket with 1 but gives it no index. A "saved" entry for the second name
    // would refer to nothing, so both come as "special".
    EXPECT_THAT(walk({tree / "one", tree / "socket", tree / "again"}),
                ElementsAre("file /one", "special /socket", "special /again"));
}

TEST_F(Walk, options_decide_what_is_let_in) {
    tree.folder("src/.git");
    tree.folder("tmp");
    for (const char* name : {"src/a.c", "src/a.o", "src/README", "src/.git/config", "tmp/x"}) {
        tree.file(name);
    }
    // Walks again with the options set so far. The six characters of "file /" are cut off, so
    // "file /src/a.c" becomes "src/a.c".
    auto files = [&] {
        std::set<std::string> names;
        for (const std::string& name : walk()) {
            if (name.starts_with("file /")) names.insert(name.substr(6));
        }
        return names;
    };
    using Set = std::set<std::string>;
    EXPECT_EQ(files(), (Set{"src/a.c", "src/a.o", "src/README", "src/.git/config", "tmp/x"}));

    // Ignoring case, "*.O" takes out a.o. Excluding the folder .git also takes out the config file
    // in it, which no pattern names.
    findFOPTS& first = options(FO_EXCLUDE_MATCH | FO_IGNORE_CASE);
    first.wildfile.append(bstrdup("*.O"));
    first.wilddir.append(bstrdup("*/.git"));
    EXPECT_EQ(files(), (Set{"src/a.c", "src/README", "tmp/x"}));

    // A later block takes what the first leaves open; a match of its own ends the search.
    auto* expression = static_cast<regex_t*>(bmalloc(sizeof(regex_t)));
    ASSERT_EQ(regcomp(expression, "/READ", REG_EXTENDED), 0);
    // This block excludes nothing, but its match on "/README" settles the matter before the next
    // block is tried.
    options(0).regex.append(expression);
    // The pattern is held against the last part of the name, where it fits both "README" and "x".
    // Only tmp/x is lost, since README was decided one block earlier.
    options(FO_EXCLUDE_MATCH | FO_ENHANCED_WILD).wildbase.append(bstrdup("[Rx]*"));
    EXPECT_EQ(files(), (Set{"src/a.c", "src/README"}));

    // An excluded name outweighs the options: src disappears with everything in it, and tmp/x was
    // out already.
    excludes.name_list.append(bstrdup((tree / "src").c_str()));
    EXPECT_EQ(files(), Set{});
    excludes.name_list.destroy();

    // Nothing but what was named: the last block excludes the rest.
    options(FO_EXCLUDE_MATCH);
    // Even src/README, which the expression would let in, is gone, because its folder now falls to
    // the last block and isn't entered. The named root itself stays.
    EXPECT_THAT(walk(), ElementsAre("start /", "end /"));
}

// A block with patterns has settings for no other file, wherever it stands.
TEST_F(Walk, what_a_block_names_changes_nothing_for_the_rest) {
    tree.file("core");
    tree.file("file");
    // This block has no pattern, so its flags are expected on "file", although two blocks with
    // patterns follow it.
    options(FO_SAVE_ACL | FO_DIGEST_SHA1 | FO_MULTI_FS);
    options(FO_COMPRESS, "*.txt");
    options(FO_EXCLUDE_MATCH).wildfile.append(bstrdup("core")); // of any folder
    std::set<uint32_t> flags;
    on_file = [&](FF_PKT* found) {
        // A set shows at once if any file came with different flags; FO_COMPRESS from the "*.txt"
        // block must not appear.
        if (found->type != FT_DIRSTART && found->type != FT_DIREND) flags.insert(found->flags);
        return 1;
    };
    EXPECT_THAT(walk(), ElementsAre("start /", "file /file", "end /"));
    EXPECT_THAT(flags, ElementsAre(FO_SAVE_ACL | FO_DIGEST_SHA1 | FO_MULTI_FS));
}

TEST_F(Walk, options_of_the_file_itself_decide_whether_it_has_changed) {
    std::string old_content = tree.file("a.log");
    std::string renamed = tree.file("renamed");
    timespec times[] = {{1000, 0}, {1000, 0}};
    for (const std::string& path : {old_content, renamed}) {
        utimensat(AT_FDCWD, path.c_str(), times, 0); // the status change is new
    }
    // For logs the modification time alone counts, so the old content makes a.log "same". The
    // other file falls to the block without flags, where its recent status change makes it count
    // as changed.
    options(FO_MTIME_ONLY, "*.log");
    options(0);
    set_find_options(ff, 1, time(nullptr) - 100);
    EXPECT_THAT(walk(), UnorderedElementsAre("start /", "same /a.log", "file /renamed", "end /"));
    // Now everything is older than the reference time, the root too, which is handed over as
    // unchanged at its start and at its end.
    set_find_options(ff, 1, time(nullptr) + 100);
    EXPECT_THAT(walk(), UnorderedElementsAre("same/ /", "same /a.log", "same /renamed", "same/ /"));
}

TEST_F(Walk, stays_out_of_folders_that_it_must_not_enter) {
    tree.folder("a/b");
    tree.folder("cache");
    tree.file("cache/.nobackup");
    // A folder that contains a file of this name is left out without an entry, which is why
    // "cache" is in neither list below. The text is a constant, so nothing may write to it or free
    // it.
    block.ignoredir = const_cast<char*>(".nobackup");
    findFOPTS& all = options(FO_NO_RECURSE);
    // Folder a is announced and then reported as not entered, so a/b doesn't appear.
    EXPECT_THAT(walk(), ElementsAre("start /", "start /a/", "unentered /a/", "end /"));
    all.flags = 0;
    // Refusing the start of a folder keeps the walk out of it and also drops its end; the walk
    // goes on in the folder above.
    on_file = [](FF_PKT* ff) { return ff->type == FT_DIRSTART && strstr(ff->link, "/a/") ? -1 : 1; };
    EXPECT_THAT(walk(), ElementsAre("start /", "start /a/", "end /"));
}

TEST_F(Walk, hands_over_a_mount_point_and_stays_out) {
    dev_t device = status_of("/dev").st_dev;
    std::string mount;
    for (const char* name : {"/dev/shm", "/dev/pts", "/dev/mqueue"}) {
        // Only a folder on another device than /dev is a mount point. Which of these exist depends
        // on the host, and the last one that fits is used.
        if (S_ISDIR(status_of(name).st_mode) && status_of(name).st_dev != device) mount = name;
    }
    if (mount.empty()) GTEST_SKIP() << "nothing is mounted below /dev";
    EXPECT_THAT(walk({"/dev"}), testing::Contains("mount " + mount + "/").Times(1));
    for (const std::string& name : seen) {
        EXPECT_EQ(name.find(mount + "/", 7), std::string::npos) << name;
    }
}

TEST_F(Walk, tells_of_what_it_could_not_read) {
    tree.folder("closed/inner");
    tree.file("open");
    chmod((tree / "closed").c_str(), 0);
    // The walk may run as another user, who has to be able to list the root.
    chmod(tree.root.c_str(), 0755);
    static Names unreadable;
    unreadable.clear();
    // A lambda used as a plain function can't capture anything, so the list it fills is static and
    // is cleared first.
    ff->unreadable_fct = [](JCR*, FF_PKT* ff) { unreadable.push_back(ff->fname); };
    uid_t user = geteuid();
    if (user == 0) {
        // Root may read a folder of any mode, so the walk runs under another user id. Only the
        // effective id changes, which lets the test switch back afterwards.
        ASSERT_EQ(seteuid(65534), 0);
    }
    walk();
    // Comes before the checks, so that the rest of the test and the removal of the tree have the
    // former rights again.
    ASSERT_EQ(seteuid(user), 0);
    // The closed folder has a start but no end: "unopened" takes its place.
    EXPECT_THAT(seen, UnorderedElementsAre("start /", "start /closed/", "unopened /closed", "file /open", "end /"));
    EXPECT_THAT(unreadable, ElementsAre(tree / "closed"));
}

TEST_F(Walk, goes_deeper_than_names_are_long_and_descriptors_last) {
    // 40 folders with names of 200 characters, 200 with short ones in another branch, and both.
    for (auto [depth, length] : {std::pair(40, 200), std::pair(200, 1), std::pair(120, 60)}) {
        // 40 names of 200 characters make a path of about 8000, above Linux's limit of 4096 for
        // one call, while 200 short names stay well below it but go deeper.
        nest(tree, std::string(static_cast<size_t>(length), 'd'), depth, true);
    }
    on_file = [](FF_PKT* ff) {
        if (ff->type != FT_REG) return 1;
        binit(&ff->bfd);
        EXPECT_GE(open_current_file(ff, O_NOFOLLOW), 0) << strerror(ff->bfd.berrno);
        // At a depth of 200, one descriptor per open folder would give higher numbers than this,
        // so the walk can't be holding them all.
        EXPECT_LT(ff->bfd.fid, 150);
        bclose(&ff->bfd);
        return 1;
    };
    walk();
    // One file lies in each folder made by nest(): 40 + 200 + 120 = 360.
    EXPECT_EQ(std::count_if(seen.begin(), seen.end(), [](auto& name) { return name.starts_with("file "); }), 360);
}

// Any user can nest folders until the thread's stack is full, and further than the catalog can note their names.
TEST_F(Walk, no_depth_ends_it) {
    const TemporaryTree tree("/dev/shm"); // a disk would take its time
    const std::string long_name(249, 'l');
    // How many long names fit behind the root within the limit; each takes 250 characters with its
    // slash.
    const size_t levels = (MAX_FOLDER_NAME - tree.root.size() - 1) / (long_name.size() + 1);
    // Two more than fit: the first of them must be refused, and the one below it must not be
    // reached.
    nest(tree, long_name, static_cast<int>(levels) + 2, false);
    nest(tree, "d", 9000, false);
    static int folders, left_out;
    static size_t unreadable;
    folders = left_out = 0;
    ff->unreadable_fct = [](JCR*, FF_PKT* ff) { unreadable = strlen(ff->fname); };
    // Takes the place of save(), so that thousands of long names are not collected. Each
    // comparison adds 0 or 1.
    auto count = [](JCR*, FF_PKT* ff, bool) {
        folders += ff->type == FT_DIREND;
        left_out += ff->type == FT_OPENERR && ff->ff_errno == ENAMETOOLONG;
        return 1;
    };
    block.name_list.append(bstrdup(tree.root.c_str()));
    EXPECT_EQ(find_files(jcr, ff, count, nullptr), 1);
    // The root, the long names that fit, and the 9000 short ones. The refused folder has no end
    // entry.
    EXPECT_EQ(folders, 1 + static_cast<int>(levels) + 9000);
    EXPECT_EQ(left_out, 1);
    // The name reported is that of the first folder beyond the limit, in full, with 250 characters
    // for each of its levels.
    EXPECT_EQ(unreadable, tree.root.size() + (levels + 1) * (long_name.size() + 1));
}

TEST_F(Walk, puts_back_access_times_and_nothing_else) {
    std::string path = tree.file("read");
    timespec times[] = {{1000, 7}, {5000, 0}};
    utimensat(AT_FDCWD, path.c_str(), times, 0);
    options(FO_KEEP_ATIME);
    struct stat before = status_of(path);
    walk();
    // Setting the access time would renew the status change time even if the value stayed the
    // same, so a file that nobody read must be left alone.
    EXPECT_EQ(status_of(path).st_ctim.tv_nsec, before.st_ctim.tv_nsec) << "an unread file looks changed now";

    on_file = [](FF_PKT* ff) {
        timespec now[] = {{9000, 0}, {9000, 0}}; // read, and written to by somebody else
        if (ff->type == FT_REG) utimensat(AT_FDCWD, ff->fname, now, 0);
        return 1;
    };
    walk();
    // The access time is back to the nanosecond, while the modification time keeps the 9000 that
    // the callback set: only one of the two may be written.
    EXPECT_EQ(status_of(path).st_atim.tv_sec, 1000);
    EXPECT_EQ(status_of(path).st_atim.tv_nsec, 7);
    EXPECT_EQ(status_of(path).st_mtim.tv_sec, 9000);

    on_file = [](FF_PKT* ff) {
        if (ff->type != FT_REG) return 1;
        const std::string name = ff->fname;
        // The name now leads to a new file, so putting the time back by name would hit the wrong
        // one.
        std::filesystem::rename(name, name + ".1"); // as logs are
        current->tree.file("read");
        timespec now[] = {{3000, 0}, {3000, 0}};
        return utimensat(AT_FDCWD, ff->fname, now, 0) == 0 ? 1 : 0;
    };
    walk();
    EXPECT_EQ(status_of(path).st_atim.tv_sec, 3000) << "the next file of that name got the time";
}

TEST_F(Walk, notices_a_file_that_changes_meanwhile) {
    tree.file("log");
    static bool changed;
    on_file = [](FF_PKT* ff) {
        if (ff->type != FT_REG) return 1;
        EXPECT_FALSE(has_file_changed(current->jcr, ff));
        // Shortens the file between two checks, so its size no longer agrees with the status in
        // the packet.
        EXPECT_EQ(truncate(ff->fname, 1), 0);
        changed = has_file_changed(current->jcr, ff);
        return 1;
    };
    walk();
    EXPECT_TRUE(changed);
    // Of the two checks, just the one that found the change counts as a job error.
    EXPECT_EQ(jcr->JobErrors, 1u);
}

// What this process has open.
static std::multiset<std::string> open_files() {
    // Several descriptors can lead to the same file, so a plain set would hide one that was left
    // open.
    std::multiset<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
        std::error_code gone; // the folder's own descriptor
        // With an error code, a descriptor that was closed since it was listed gives an empty name
        // and not an exception.
        names.insert(std::filesystem::read_symlink(entry, gone));
    }
    return names;
}

// Waits until all or none of them are open.
static void wait_until_open(const Names& names, bool all) {
    // Gives up silently after about ten seconds (1000 times 10 ms), so callers must check the
    // outcome themselves.
    for (int i = 0; i < 1000; i++) {
        const auto open = open_files();
        auto is_open = [&](const std::string& name) { return open.contains(name); };
        if (all ? std::ranges::all_of(names, is_open) : std::ranges::none_of(names, is_open)) return;
        usleep(10'000);
    }
}

TEST_F(Walk, takes_what_stands_under_a_name_although_it_opened_the_file_before) {
    for (const char* name : {"1", "2", "3", "4", "5", "6", "left out"}) tree.file(name);
    options(FO_EXCLUDE_MATCH, "*/left out");
    options(0);
    static std::map<std::string, std::string> files; // by name: what happens to it, and what is handed over then
    files.clear();
    on_file = [](FF_PKT* ff) {
        if (ff->type == FT_DIRSTART || ff->type == FT_DIREND) return 1;
        const TemporaryTree& tree = current->tree;
        // The first file to arrive holds up the walk until the five others are open, and then
        // changes them behind its back.
        if (files.empty()) { // the others are open before long, and then somebody comes
            Names others;
            for (const char* name : {"1", "2", "3", "4", "5", "6"}) {
                if (tree / name != ff->fname) others.push_back(tree / name);
            }
            wait_until_open(others, true);
            files = {{others[0], "replaced"}, {others[1], "grown"},  {others[2], "gone"},
                     {others[3], "pipe"},     {others[4], "unread"}, {ff->fname, "first"}};
            // The name gets a new inode while the old file is still open; handing over that
            // descriptor would give the old content.
            std::filesystem::rename(tree.file("new", "another one"), others[0]);
            std::ofstream(others[1], std::ios::app) << " and more";
            unlink(others[2].c_str());
            unlink(others[3].c_str());
            mkfifo(others[3].c_str(), 0600);
            return 1;
        }
        std::string& file = files[ff->fname];
        // Must be worked out before the next line, which turns "unread" into "unread, file".
        const bool is_read = ff->type == FT_REG && file != "unread";
        file += std::string(", ") + word(ff->type);
        if (!is_read) return 1;
        char data[100];
        binit(&ff->bfd);
        EXPECT_GE(open_current_file(ff, O_NOFOLLOW | O_NONBLOCK), 0);
        const ssize_t length = bread(&ff->bfd, data, sizeof(data));
        // The status handed over has to belong to the file that is opened now, also after it was
        // replaced or has grown.
        EXPECT_EQ(length, ff->statp.st_size);
        file += " with " + std::string(data, static_cast<size_t>(std::max(length, ssize_t{0})));
        bclose(&ff->bfd);
        return 1;
    };
    const auto before = open_files();
    {
        // The inner scope ends the reader before the descriptors are compared, and ff lets go of
        // it first.
        ReadAhead read_ahead;
        ff->read_ahead = &read_ahead;
        walk();
        ff->read_ahead = nullptr;
    }
    Names found;
    for (const auto& [name, what] : files) found.push_back(what);
    // Which number met which fate depends on the folder's order, so only the fates are compared.
    // An entry for the excluded file would be one too many.
    EXPECT_THAT(found,
                UnorderedElementsAre("first", "replaced, file with another one", "grown, file with data and more",
                                     "gone, no-status", "pipe, special", "unread, file"));
    EXPECT_EQ(open_files(), before);
}

// Who deletes them needs their room, and others may want to have them for themselves.
TEST_F(Walk, keeps_no_files_open_beside_one_that_takes_long) {
    const Names files = {tree.file("1"), tree.file("2"), tree.file("3")};
    on_file = [](FF_PKT* ff) {
        const TemporaryTree& tree = current->tree;
        Names others = {tree / "1", tree / "2", tree / "3"};
        // Goes on only for the first file: folders aren't in the list, and by then seen holds
        // "start /" and this file.
        if (std::erase(others, ff->fname) == 0 || current->seen.size() != 2) return 1;
        wait_until_open(others, true);
        wait_until_open(others, false);
        // The wait may have ended without success, so the state is looked at once more.
        const auto open = open_files();
        for (const std::string& name : others) EXPECT_FALSE(open.contains(name)) << name;
        return 1;
    };
    ReadAhead read_ahead;
    ff->read_ahead = &read_ahead;
    EXPECT_THAT(walk(), UnorderedElementsAre("start /", "file /1", "file /2", "file /3", "end /"));
    ff->read_ahead = nullptr;
}

// Many jobs at once may need more than the host allows, and a file that can't be opened isn't saved.
TEST_F(Walk, leaves_half_of_all_descriptors_to_others) {
    std::string names;
    for (int i = 0; i < 20; i++) {
        const std::string name = std::to_string(i);
        tree.file(name);
        // The names are joined with a zero byte after each, as in "0\0" "1\0".
        names.append(name).push_back('\0');
    }
    const int folder = open(tree.root.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    // New descriptors get the lowest free number. If folder is 10, half is 15 and the limit 30, so
    // about four files can be opened below half.
    const int half = folder + 5;
    rlimit usual;
    getrlimit(RLIMIT_NOFILE, &usual);
    const rlimit few = {static_cast<rlim_t>(2 * half), usual.rlim_max};
    setrlimit(RLIMIT_NOFILE, &few);
    FilesAhead files(folder, names);
    files.open_all();
    // The usual limit returns before the checks, which may need descriptors themselves.
    setrlimit(RLIMIT_NOFILE, &usual);
    std::vector<int> taken;
    // Steps to the character behind the next zero byte; after the last name that is the size,
    // which ends the loop.
    for (size_t at = 0; at < names.size(); at = names.find('\0', at) + 1) {
        const int file = files.take(names.c_str() + at);
        if (file >= 0) taken.push_back(file);
    }
    // Some files must have been opened ahead, but none with a number in the upper half.
    EXPECT_THAT(taken, testing::AllOf(testing::Not(IsEmpty()), testing::Each(testing::Lt(half))));
    for (int file : taken) close(file);
}

// --- Lists of names -------------------------------------------------------------------------------------------------

TEST_F(Walk, lists_of_included_names) {
    // The letters before the space are options and the rest is the name, without a slash at its
    // end except for "/" itself. Without a V the verify options are "V:". The last two entries end
    // among the letters and leave an empty name.
    struct {
        const char* entry;
        const char* name;
        uint32_t flags;
        uint32_t algorithm;
        int level;
        const char* verify;
    } cases[] = {
        {"sV5: /home", "/home", FO_SPARSE_DATA, 0, 0, "V5"},
        {"Z9 /data/", "/data", FO_COMPRESS, COMPRESS_GZIP, 9, "V:"},
        {"Zo /data", "/data", FO_COMPRESS, COMPRESS_LZO1X, 1, "V:"},
        {"0 /", "/", 0, 0, 0, "V:"},
        {"V", "", 0, 0, 0, "V"},
        {"Z", "", 0, 0, 0, "V:"},
    };
    for (auto& c : cases) {
        add_fname_to_include_list(ff, 1, c.entry);
        s_included_file* added = get_next_included_file(ff, nullptr);
        EXPECT_STREQ(added->fname, c.name) << c.entry;
        EXPECT_STREQ(added->VerifyOpts, c.verify) << c.entry;
        EXPECT_EQ(ff->flags, c.flags) << c.entry;
        EXPECT_EQ(ff->Compress_algo, c.algorithm) << c.entry;
        EXPECT_EQ(ff->Compress_level, c.level) << c.entry;
        // Empties the lists, so that the next entry is again the first one fetched.
        term_include_exclude_files(ff);
    }

    // With 0 in place of 1 the whole text is the name, without option letters before it.
    add_fname_to_include_list(ff, 0, "/usr");
    EXPECT_TRUE(file_is_included(ff, "/usr"));
    EXPECT_TRUE(file_is_included(ff, "/usr/bin"));
    // A common beginning isn't enough: the name must end there or go on with a slash.
    EXPECT_FALSE(file_is_included(ff, "/usrlocal"));

    EXPECT_FALSE(file_is_excluded(ff, "/src/a.o"));
    add_fname_to_exclude_list(ff, "*.o");
    add_fname_to_exclude_list(ff, "/tmp/*");
    EXPECT_TRUE(file_is_excluded(ff, "/src/a.o"));
    EXPECT_TRUE(file_is_excluded(ff, "/tmp/x"));
    EXPECT_FALSE(file_is_excluded(ff, "/var/tmp/x"));
}

TEST_F(Walk, over_a_list_of_names) {
    tree.file("a.c");
    tree.file("a.o");
    add_fname_to_include_list(ff, 0, tree.root.c_str());
    add_fname_to_exclude_list(ff, "*.o");
    // Here the names come from the lists in ff and not from the fixture's file set, whose include
    // block has no names.
    EXPECT_EQ(match_files(jcr, ff, save), 1);
    EXPECT_THAT(seen, ElementsAre("start /", "file /a.c", "end /"));
}
