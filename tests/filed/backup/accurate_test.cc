// Accurate jobs: which files are changed, which are gone.
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include "filed/backup/marked_names.h"
#include "filed/backup/missed_files.h"
#include "filed/filed.h"
#include "findlib/attribs.h"
#include "findlib/tree.h"
#include "lib/core/hash.h"
#include "lib/core/pool.h"
#include "lib/messages/report.h"

using testing::IsEmpty;
using testing::UnorderedElementsAre;

// What is sent to the storage daemon, and the plug-ins' answer, are the test's own.
static std::vector<std::pair<int, std::string>> sent;
// Overwritten by each send, so it tells of the last file sent. The tests that read it expect
// exactly one entry in sent.
static struct stat sent_status;
static std::set<std::string> known_to_plugins;

// The name is copied as the packet holds it at this moment, so a name shortened for sending shows
// up short. Returning true means that the caller under test meets no failed send.
bool encode_and_send_attributes(FD_JCR*, FF_PKT* ff, int&) {
    sent.emplace_back(ff->type, ff->fname);
    sent_status = ff->statp;
    return true;
}
// An answer of true keeps a listed file from being recorded as deleted although the walk has not
// met it.
bool plugin_check_file(FD_JCR*, char* fname) {
    return known_to_plugins.contains(fname);
}

namespace {

// Plays the director against a single job in one thread, over a socket pair. A test lists files
// with add(), hands the list over with receive(), asks about files with check() and lets
// accurate_finish() report what is left. A name that was never checked is what accurate_finish()
// may take for deleted.
struct AccurateJob : testing::Test {
    AccurateJob() {
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
        // The jcr comes from its member initializer, which runs before this body. Its end of the
        // pair stands where the connection to the director would be; the other end belongs to the
        // test.
        jcr->dir_bsock = init_bsock(jcr, ends[0], "Director", "host", 1, nullptr);
        director = init_bsock(nullptr, ends[1], "Client", "host", 1, nullptr);
        jcr->ff = init_find_files();
        jcr->JobId = 1;
        jcr->setJobLevel(L_INCREMENTAL);
        jcr->setJobType(JT_BACKUP);
        // Both containers are static and outlive the fixture, so without this a test would see
        // what the one before it left.
        sent.clear();
        known_to_plugins.clear();
    }
    ~AccurateJob() override {
        director->destroy();
        term_find_files(jcr->ff);
        // The packet is freed separately, and the pointer is cleared so that free_jcr() doesn't
        // meet a packet that is already gone.
        jcr->ff = nullptr;
        free_jcr(jcr);
    }
    // Gives the status as the text form that encode_stat() writes. The string ends at the first
    // zero byte of the buffer, which lets add() put its own separator behind it.
    static std::string packet(const struct stat& status) {
        char text[STAT_PACKET_SIZE];
        encode_stat(text, &status, sizeof(status), 0, STREAM_FILE_DATA);
        return text;
    }
    void add(const std::string& name, const struct stat& status, const std::string& digest = "",
             const std::string& delta = "0") {
        using namespace std::string_literals;
        // One message is name, status, digest and delta sequence, each closed by a zero byte. The
        // s suffix matters: a plain "\0" would be taken for an empty C string and the separators
        // would vanish.
        list.push_back(name + "\0"s + packet(status) + "\0"s + digest + "\0"s + delta + "\0"s);
    }
    // Lists the file as it is on disk now, so a later check() finds no difference unless the file
    // is touched in between.
    void add(const std::string& name) { add(name, status_of(name)); }
    // Everything is written before accurate_cmd() reads any of it, in the same thread, so a list
    // has to fit into the socket's buffer. The number in the default command doesn't have to match
    // the list: tests send one, two or five entries with it.
    bool receive(const std::string& command = "accurate files=3") {
        pm_strcpy(jcr->dir_bsock->msg, command.c_str());
        for (const std::string& message : list) {
            // Copied by length, because the messages contain zero bytes at which a string copy
            // would stop.
            pm_memcpy(director->msg, message.data(), static_cast<int32_t>(message.size()));
            director->msglen = static_cast<int32_t>(message.size());
            EXPECT_TRUE(director->send());
        }
        // Marks the end of the list; accurate_cmd() would otherwise go on waiting for entries that
        // nobody sends.
        EXPECT_TRUE(director->signal(BNET_EOD));
        // The next receive() starts from an empty list, which is what lets tests call it once for
        // each row of a table.
        list.clear();
        return accurate_cmd(jcr);
    }
    // Whether the file would be saved.
    bool check(const std::string& name, const char* letters, uint32_t flags = 0) {
        // The packet keeps pointing into this string after the call, so it is a member and not a
        // local. It also gives the code under test a buffer it may write to, as it does when it
        // strips names.
        path = name;
        jcr->ff->fname = jcr->ff->link = path.data();
        jcr->ff->statp = status_of(name);
        jcr->ff->flags = flags;
        jcr->ff->type = 0;
        // The same letters go into both options, so a test chooses between the accurate and the
        // base job comparison by the job level alone.
        strcpy(jcr->ff->AccurateOpts, letters);
        strcpy(jcr->ff->BaseJobOpts, letters);
        return accurate_check_file(jcr, jcr->ff);
    }

    TemporaryTree tree;
    FD_JCR* jcr = new_jcr<FD_JCR>(nullptr);
    BSOCK* director;
    std::vector<std::string> list;
    std::string path;
};

} // namespace

// Each row lists one unchanged file under a status that differs in at most one field, then asks
// with one set of letters. A row thus shows which field a letter looks at, and the rows that
// expect false show which it ignores.
TEST_F(AccurateJob, saves_what_the_letters_find_changed) {
    std::string file = tree.file("f", "12345");
    struct stat now = status_of(file);
    // Changes a copy, so that now stays the true status and the rows don't influence each other.
    auto with = [&](auto change) {
        struct stat status = now;
        change(status);
        return status;
    };
    // The file has 5 bytes. With "d" a listed size of 4 is no reason to save, since the file has
    // grown, while a listed 6 is, since it has shrunk; "s" saves for either difference. A link
    // count listed as 0 doesn't count for "s", but 2 against the real 1 does, even with the size
    // unchanged.
    struct {
        const char* letters;
        struct stat listed;
        bool saved;
    } cases[] = {
        {"Cmcs", now, false},
        {"Cmcs", with([](auto& s) { s.st_ctime--; }), true},
        {"m", with([](auto& s) { s.st_ctime--; }), false},
        {"J:m", with([](auto& s) { s.st_mtime--; }), true},
        {"d", with([](auto& s) { s.st_size = 4; }), false},
        {"d", with([](auto& s) { s.st_size = 6; }), true},
        {"s", with([](auto& s) { s.st_size = 4; }), true},
        {"pnugi", now, false},
        {"p", with([](auto& s) { s.st_mode ^= 1; }), true},
        {"n", with([](auto& s) { s.st_nlink = 0; }), true},
        {"s", with([](auto& s) { s.st_nlink = 0; }), false},
        {"s", with([](auto& s) { s.st_nlink = 2; }), true}, // one name has gone, perhaps that of the data
        {"u", with([](auto& s) { s.st_uid++; }), true},
        {"g", with([](auto& s) { s.st_gid++; }), true},
        {"i", with([](auto& s) { s.st_ino++; }), true},
        {"a", with([](auto& s) { s.st_atime--; }), true},
        {"", with([](auto& s) { s.st_mtime--; }), false},
        {"s5", now, false},
        {"s5", with([](auto& s) { s.st_mtime--; }), true}, // without a digest the times have to tell
        {"A", now, true},
    };
    for (auto& c : cases) {
        add(file, c.listed, "", "7");
        ASSERT_TRUE(receive());
        EXPECT_EQ(check(file, c.letters), c.saved) << c.letters;
        EXPECT_TRUE(jcr->ff->accurate_found);
        // The 7 is the fourth field of the message and has to reach the packet whether or not the
        // file is to be saved.
        EXPECT_EQ(jcr->ff->delta_seq, 7);
        EXPECT_TRUE(check(tree.root, "m")) << "a folder is known by its name with the slash";
        // The flag was true from the lookup just before, so this also shows that a name missing
        // from the list resets it.
        EXPECT_FALSE(jcr->ff->accurate_found);
    }
    // Making a device node takes privileges, so for an ordinary user mknod() fails and the step is
    // skipped.
    if (const std::string device = tree / "device"; mknod(device.c_str(), S_IFBLK | 0600, 0) == 0) {
        add(device);
        ASSERT_TRUE(receive());
        EXPECT_TRUE(check(device, "mcs")) << "its times tell nothing of its data";
    }
    for (int later : {0, 1}) { // since when a change may have come after the last job had read the file
        add(file);
        ASSERT_TRUE(receive());
        // With a change time of 100, a start of 100 means that the change may have come after the
        // file was read, so it is saved although the listed status agrees. A start of 101 rules
        // that out. The letter "s" asks for no time and is not affected by either.
        set_find_options(jcr->ff, 1, now.st_ctime + later);
        EXPECT_EQ(check(file, "mcs"), later == 0);
        EXPECT_FALSE(check(file, "s"));
    }
}

// A name alone tells that the file was in a backup since the listed one.
TEST_F(AccurateJob, saves_what_was_another_file_in_between) {
    using namespace std::string_literals;
    for (const char* mark : {"0", "1"}) {
        const std::string back = tree.file("back"), other = tree.file("other"), gone = tree / "gone";
        for (const std::string& name : {back, other}) add(name);
        add(gone, status_of(back));
        // A second entry for a name already listed, with empty status and digest and the mark in
        // the place of the delta sequence. With "1" the file is saved although its status equals
        // the listed one; with "0" the entry changes nothing.
        for (const std::string& name : {back, gone}) list.push_back(name + "\0\0\0"s + mark);
        ASSERT_TRUE(receive());
        EXPECT_EQ(check(back, "mcs"), *mark == '1');
        EXPECT_FALSE(check(other, "mcs"));
        sent.clear();
        accurate_finish(jcr);
        // The missing file was listed twice but goes out once. The other two were checked, so they
        // don't count as gone.
        EXPECT_THAT(sent, UnorderedElementsAre(std::pair(FT_DELETED, gone)));
    }
}

TEST_F(AccurateJob, looks_names_up_as_the_job_strips_them) {
    std::string file = tree.file("f");
    add("/f", status_of(file));
    ASSERT_TRUE(receive());
    // Stripping two folders turns the full path into /f, which is the name in the list.
    jcr->ff->strip_path = 2; // of /tmp/tree.XXXXXX/f
    EXPECT_FALSE(check(file, "m", FO_PATH_STRIP));
    // Path is the very buffer that the packet points to, so a name cut in place and not restored
    // would show here.
    EXPECT_EQ(path, file) << "the name isn't whole again";
    // Without the flag the full path is looked up, which the list doesn't have, so the file counts
    // as new.
    EXPECT_TRUE(check(file, "m"));
}

namespace {

// An include block with the tree in it, whose option blocks leave out so many leading folders of names.
findINCEXE* include_tree(FF_PKT* ff, const TemporaryTree& tree, std::vector<std::pair<const char*, int>> stripped) {
    ff->fileset = static_cast<findFILESET*>(bcalloc(1, sizeof(findFILESET)));
    auto* block = static_cast<findINCEXE*>(bcalloc(1, sizeof(findINCEXE)));
    block->name_list.append(bstrdup(tree.root.c_str()));
    for (const auto& [wild, folders] : stripped) {
        auto* options = static_cast<findFOPTS*>(bcalloc(1, sizeof(findFOPTS)));
        options->wild.append(bstrdup(wild));
        // Zero folders leaves the flag off, which gives an option block that matches names but
        // strips nothing.
        if (folders > 0) options->flags = FO_PATH_STRIP;
        options->strip_path = folders;
        block->opts_list.append(options);
    }
    ff->fileset->include_list.append(block);
    // Sets the current block as well, since a test may call unreadable_fct without a find_files()
    // run that would choose one.
    return ff->fileset->incexe = block;
}

} // namespace

TEST_F(AccurateJob, keeps_what_an_unreadable_folder_may_hold_under_shorter_names) {
    const std::string changed = tree.file("changed");
    std::string closed = tree.folder("closed");
    struct stat old = status_of(changed);
    old.st_mtime--;
    // Stripping one folder leaves /tree.XXXXXX/closed, so the file below it is spared and
    // /elsewhere is deleted. Stripping three leaves nothing of the folder's own path, so any
    // listed name might lie in it and none is taken for deleted. A Full job then sends those same
    // names as FT_BASE, because they may still exist.
    struct {
        int folders, level;
        std::vector<std::pair<int, std::string>> sent;
    } cases[] = {{1, L_INCREMENTAL, {{FT_DELETED, "/elsewhere"}}}, // of /tmp/tree.XXXXXX/closed/f
                 {3, L_INCREMENTAL, {}},
                 {3, L_FULL, {{FT_BASE, "/elsewhere"}, {FT_BASE, "/f"}}}};
    for (auto& c : cases) {
        jcr->setJobLevel(c.level);
        // The first four characters are "/tmp", the one folder that is stripped in this case.
        add(c.folders == 1 ? closed.substr(4) + "/f" : "/f", old);
        add("/elsewhere", old);
        add(changed, old);
        ASSERT_TRUE(receive());
        EXPECT_TRUE(check(changed, "m"));
        include_tree(jcr->ff, tree, {{"*", c.folders}});
        jcr->ff->fname = closed.data();
        // The callback is called directly in place of a walk, so the folder needs no change of
        // mode and the test gives the same result for root.
        jcr->ff->unreadable_fct(jcr, jcr->ff);
        sent.clear();
        accurate_finish(jcr);
        EXPECT_THAT(sent, testing::UnorderedElementsAreArray(c.sent)) << c.folders << " " << c.level;
    }
}

// Two names share one inode, and which is met first depends on the order of the folder. The first
// goes out as a regular file and the second as a link to it. If "a" is stripped by two folders and
// found first, the link has to say /a, even though "b" itself keeps its full path.
TEST_F(AccurateJob, names_a_hard_links_first_copy_as_that_went_out) {
    link(tree.file("a").c_str(), (tree / "b").c_str());
    // Static so that the lambda can use them without a capture and still convert to a plain
    // function pointer.
    static std::vector<std::string> names, links;
    for (const auto& [of_a, of_b] : {std::pair(0, 2), std::pair(2, 0), std::pair(1, 2)}) {
        include_tree(jcr->ff, tree, {{"*/a", of_a}, {"*/b", of_b}});
        names.clear();
        links.clear();
        auto save = [](JCR*, FF_PKT* ff, bool) {
            ff->FileIndex = 1;
            // The names are recorded between stripping and restoring, which is the form they would
            // be sent in. The packet is made whole again before find_files() goes on with it.
            strip_path(ff);
            if (ff->type == FT_REG) names.emplace_back(ff->fname);
            if (ff->type == FT_LNKSAVED) links.emplace_back(ff->link);
            unstrip_path(ff);
            return 1;
        };
        EXPECT_EQ(find_files(jcr, jcr->ff, save, nullptr), 1);
        EXPECT_EQ(names.size(), 1u);
        EXPECT_EQ(names, links);
        // Each round gets a new packet, so that nothing kept from the last walk, such as which
        // inode has been seen, decides this one. The destructor frees the last of them.
        term_find_files(jcr->ff);
        jcr->ff = init_find_files();
    }
}

TEST_F(AccurateJob, compares_digests) {
    std::string file = tree.file("f", "abc");
    auto saved_against = [&](const char* digest) {
        // The status is the current one, so the digest alone decides.
        add(file, status_of(file), digest);
        EXPECT_TRUE(receive());
        return check(file, "5", FO_DIGEST_MD5);
    };
    EXPECT_FALSE(saved_against("kAFQmDzST7DWlj99KOF/cg"));
    // Differs from the matching digest in its last letter only. The mismatch saves the file and,
    // as the next line shows, gives no warning.
    EXPECT_TRUE(saved_against("kAFQmDzST7DWlj99KOF/cw"));
    EXPECT_EQ(jcr->JobWarnings, 0u);
    // A listed file without a digest can't be compared, so it is saved to be on the safe side, and
    // the job counts a warning.
    EXPECT_TRUE(saved_against(""));
    EXPECT_EQ(jcr->JobWarnings, 1u);
    EXPECT_FALSE(check(file, "5")) << "without a digest option there is nothing to compare";
}

// Runs a real walk over the tree with accurate_check_file() as the filter. Of the five listed
// names, one is saved as changed, two belong to a folder that can't be read, one is claimed by a
// plug-in, and one is truly gone.
TEST_F(AccurateJob, records_deleted_files_but_none_that_it_could_not_see) {
    std::string kept = tree.file("kept");
    std::string closed = tree.folder("closed");
    std::string inner = tree.file("closed/inner");
    struct stat gone = {};
    gone.st_mtime = 5;
    gone.st_ctime = 6;
    gone.st_size = 7;
    struct stat changed = status_of(kept);
    changed.st_mtime--;
    add(kept, changed);
    add(closed + "/", status_of(closed));
    add(inner);
    // Begins with the same letters as the unreadable folder but doesn't lie in it. Comparing names
    // without regard to the slash would wrongly spare it.
    add(tree / "closed-not/x", gone);
    add(tree / "by-plugin", gone);
    known_to_plugins.insert(tree / "by-plugin");
    ASSERT_TRUE(receive());

    auto* fileset = static_cast<findFILESET*>(bcalloc(1, sizeof(findFILESET)));
    auto* block = static_cast<findINCEXE*>(bcalloc(1, sizeof(findINCEXE)));
    block->name_list.append(bstrdup(tree.root.c_str()));
    fileset->include_list.append(block);
    jcr->ff->fileset = fileset;
    set_find_changed_function(jcr->ff, accurate_check_file);
    chmod(closed.c_str(), 0);
    // Another user must be able to enter the root of the tree after the switch below.
    chmod(tree.root.c_str(), 0755);
    uid_t user = geteuid();
    // Root reads a folder whatever its mode, so the walk has to run under another user to meet the
    // error.
    if (user == 0) {
        ASSERT_EQ(seteuid(65534), 0);
    }
    auto save = [](JCR*, FF_PKT*, bool) { return 1; };
    EXPECT_EQ(find_files(jcr, jcr->ff, save, nullptr), 1);
    // Restored before anything else is done, since the clean-up needs the original rights. For an
    // ordinary user this sets the id it already has.
    ASSERT_EQ(seteuid(user), 0);

    EXPECT_TRUE(accurate_finish(jcr));
    EXPECT_THAT(sent, UnorderedElementsAre(std::pair(FT_DELETED, tree / "closed-not/x")));
    EXPECT_EQ(sent_status.st_mtime, 5);
    EXPECT_EQ(sent_status.st_ctime, 6);
    // The listed size was 7: a deleted file is recorded with its old times but without any size.
    EXPECT_EQ(sent_status.st_size, 0);
    // The list is released by accurate_finish(), so a check() after it would need a new receive().
    EXPECT_EQ(jcr->file_list, nullptr);
}

// A folder counts as an unmounted disk when it was listed on another device than the folder above
// it, is now on the same one, and is empty. Then the listed files below it are kept and the folder
// isn't saved. The other rows each break one of these conditions, and the missing file is recorded
// as deleted.
TEST_F(AccurateJob, takes_nothing_for_deleted_whose_disk_is_not_mounted) {
    const std::string place = tree.folder("disk") + "/", gone = place + "gone";
    const struct { bool was_mounted, is_empty; } cases[] = {{true, true}, {true, false}, {false, true}};
    for (const auto& row : cases) {
        struct stat above = status_of(tree.root), listed = status_of(place);
        listed.st_dev++;
        listed.st_ino++;
        // Gives both folders the same listed device, so the list no longer shows a mount point
        // between them.
        if (!row.was_mounted) above.st_dev = listed.st_dev;
        add(tree.root + "/", above);
        add(place, listed);
        add(gone, listed);
        ASSERT_TRUE(receive());
        if (!row.is_empty) tree.file("disk/new");
        const bool is_kept = row.was_mounted && row.is_empty;
        sent.clear();
        EXPECT_TRUE(check(tree.root + "/", "A"));
        // The letter "A" saves whatever it is asked about, so a false here can come only from the
        // rule about mounts.
        EXPECT_EQ(check(place, "A"), !is_kept);
        EXPECT_TRUE(accurate_finish(jcr));
        EXPECT_EQ(sent.size(), is_kept ? 0u : 1u);
        // Leaves the folder empty for the next row; where no file was made the call has no effect.
        unlink((place + "new").c_str());
    }
    // One error from the first row, the only one in which files were kept.
    EXPECT_EQ(jcr->JobErrors, 1u);
}

TEST_F(AccurateJob, takes_unchanged_files_from_base_jobs) {
    std::string same = tree.file("same");
    std::string changed = tree.file("changed");
    struct stat old = status_of(changed);
    old.st_mtime--;
    add(same);
    add(changed, old);
    add(tree / "gone", old);
    ASSERT_TRUE(receive());
    // Set after the list has been read, so it is the check and the finish that act on the level
    // here.
    jcr->setJobLevel(L_FULL);
    EXPECT_FALSE(check(same, "Jm"));
    EXPECT_TRUE(check(changed, "Jm"));
    accurate_finish(jcr);
    // A Full job refers to the unchanged file in the base job. The changed one is saved anew, and
    // the missing one is not recorded, as a Full has no deletions to report.
    EXPECT_THAT(sent, UnorderedElementsAre(std::pair(FT_BASE, same)));
    // Unlike a deleted file, a base file keeps its size. The same 4 bytes are then added to
    // base_size.
    EXPECT_EQ(sent_status.st_size, 4);
    EXPECT_EQ(jcr->base_size, 4u);
}

// With the usual letters, which ask for the digest and no time.
TEST_F(AccurateJob, saves_what_no_digest_shows_to_have_changed_since_a_base_job) {
    const std::string file = tree.file("f", "abc");
    const std::string link = tree / "link";
    symlink("f", link.c_str());
    constexpr char digest[] = "kAFQmDzST7DWlj99KOF/cg";
    // With only the change time different, a regular file with a digest can be cleared by its
    // content. Without a digest option, with ACLs or extended attributes to save, or for a
    // symbolic link, the digest can't tell what changed, so the entry is saved.
    struct {
        const std::string& name;
        uint32_t flags;
        bool changed; // when only the change time is another one
    } cases[] = {{file, FO_DIGEST_MD5, false},
                 {file, 0, true},
                 {file, FO_DIGEST_MD5 | FO_SAVE_ACL, true},
                 {file, FO_DIGEST_MD5 | FO_SAVE_XATTR, true},
                 {link, FO_DIGEST_MD5, true}};
    jcr->setJobLevel(L_FULL);
    for (const auto& row : cases) {
        // Age 0 lists the true change time and must never cause a save, which proves that the one
        // second of age 1 is what does.
        for (int age : {0, 1}) {
            struct stat listed = status_of(row.name);
            listed.st_ctime -= age;
            add(row.name, listed, digest);
            ASSERT_TRUE(receive());
            EXPECT_EQ(check(row.name, DEFAULT_BASE_JOB_OPTIONS, row.flags), age == 1 && row.changed)
                << row.name << " " << row.flags;
        }
    }
}

TEST(MissedFiles, are_saved_under_all_their_names) {
    const TemporaryTree tree;
    // The files that store() writes go to the working directory, so it points into the temporary
    // tree for the length of the test. It is put back at the end, before the tree and its string
    // are gone.
    const char* const before = std::exchange(working_directory, tree.root.c_str());
    FF_PKT* ff = init_find_files();
    std::string names[] = {"/a/missed", "/b/its other name", "/c/another file"};
    ff->statp.st_mode = S_IFREG;
    // Two links, so the file may turn up under another name; the inode 7 is what ties the names
    // together.
    ff->statp.st_nlink = 2;
    ff->statp.st_ino = 7;
    ff->fname = names[0].data();
    MissedFiles now, next, of_another_job, much_later;
    now.add(ff, 5);
    EXPECT_TRUE(now.store("job"));
    const utime_t end = time(nullptr);
    next.load("job", end + 100);
    // Since() gives the earlier of the stored time and the one passed in, here 5 against 100. The
    // same job finds its record even though it starts after the record was written.
    EXPECT_EQ(next.since(ff, 100), 5);
    of_another_job.load("other", end - 100); // it began before this one's end
    EXPECT_EQ(of_another_job.since(ff, 100), 5);
    // A job of another name that starts after the record was written gets its own 100 back.
    much_later.load("other", end + 100);
    EXPECT_EQ(much_later.since(ff, 100), 100);
    ff->fname = names[1].data();
    // This name was never added; it is found through the inode.
    EXPECT_EQ(next.since(ff, 100), 5);
    ff->fname = names[2].data();
    ff->statp.st_ino = 8;
    EXPECT_EQ(next.since(ff, 100), 100);
    term_find_files(ff);
    working_directory = before;
}

TEST_F(AccurateJob, reads_the_list_to_its_end_whatever_happens) {
    using namespace std::string_literals;
    // The s suffix keeps the zero bytes within the literals. Of these four messages two become
    // entries and the others are passed over without failing the command.
    list = {"", "no status", "short\0AB"s, "cut\0AB\0dig"s};
    ASSERT_TRUE(receive());
    EXPECT_EQ(jcr->file_list->size(), 2u);

    jcr->setJobStatus(JS_CANCELED);
    add("/etc/passwd");
    EXPECT_TRUE(receive());
    // Had a canceled job left part of the list unread, the next message to arrive would be an
    // entry and not this one.
    ASSERT_TRUE(director->fsend("status"));
    ASSERT_GT(jcr->dir_bsock->recv(), 0);
    EXPECT_STREQ(jcr->dir_bsock->msg, "status");
    accurate_finish(jcr);
    EXPECT_THAT(sent, IsEmpty());

    jcr->forceJobStatus(JS_RUNNING);
    // The command lacks its files= part and is refused with an answer to the director.
    EXPECT_FALSE(receive("accurate"));
    ASSERT_GT(director->recv(), 0);
    EXPECT_STREQ(director->msg, "2991 Bad accurate command\n");
}

// The digest of a sparse file is that of the blocks which a backup sends, whether zeros are stored or a hole.
TEST_F(AccurateJob, digests_sparse_files_as_a_backup_reads_them) {
    jcr->buf_size = 1008; // blocks of 1000 bytes
    std::string stored = tree / "stored", hole = tree / "hole";
    std::string content(400'500, 0);
    // With blocks of 1000 bytes the first text lies inside the block at 5000 and the second starts
    // the block at 300,000. The length makes 400 full blocks and a last one of 500 bytes.
    content.replace(5500, 3, "abc");
    content.replace(300'000, 3, "def");
    for (const std::string& name : {stored, hole}) {
        int file = open(name.c_str(), O_CREAT | O_WRONLY, 0600);
        if (name == stored) {
            ASSERT_EQ(write(file, content.data(), content.size()), static_cast<ssize_t>(content.size()));
        }
        ASSERT_EQ(pwrite(file, "abc", 3, 5500), 3);
        ASSERT_EQ(pwrite(file, "def", 3, 300'000), 3);
        // Extends the file that has a hole to its full length; the stored one has it already.
        ASSERT_EQ(ftruncate(file, static_cast<off_t>(content.size())), 0);
        close(file);
    }
    auto digest_of = [&](const std::string& name, uint32_t flags) {
        DIGEST* digest = crypto_digest_new(jcr, CRYPTO_DIGEST_MD5);
        path = name;
        jcr->ff->fname = path.data();
        jcr->ff->statp = status_of(name);
        jcr->ff->type = FT_REG;
        jcr->ff->flags = flags;
        // Reset for each call, so that the count afterwards is that of one file.
        jcr->ReadBytes = 0;
        EXPECT_EQ(digest_file(jcr, jcr->ff, digest), 0);
        // Filled with zeros at full length, so two results can be compared without cutting them to
        // the digest's length.
        std::string bytes(CRYPTO_DIGEST_MAX_SIZE, 0);
        uint32_t length = CRYPTO_DIGEST_MAX_SIZE;
        EXPECT_TRUE(crypto_digest_finalize(digest, reinterpret_cast<uint8_t*>(bytes.data()), &length));
        crypto_digest_free(digest);
        return bytes;
    };
    // The last 500 bytes are all zeros but are still expected: a short block at the end is not
    // skipped. That makes 1000 + 1000 + 500 = 2500 bytes read.
    std::string blocks = content.substr(5000, 1000) + content.substr(300'000, 1000) + content.substr(400'000, 500);
    std::string expected = digest_of(tree.file("blocks", blocks), 0);
    EXPECT_EQ(digest_of(stored, FO_SPARSE_DATA), expected);
    EXPECT_EQ(jcr->ReadBytes, 2500u);
    EXPECT_EQ(digest_of(hole, FO_SPARSE_DATA), expected);
    EXPECT_EQ(jcr->ReadBytes, 2500u);
    EXPECT_EQ(digest_of(hole, 0), digest_of(stored, 0));
    // Without the sparse flag every byte is read, holes included.
    EXPECT_EQ(jcr->ReadBytes, content.size());
}

TEST_F(AccurateJob, estimate) {
    tree.folder("d");
    tree.file("d/f", std::string(1'234'567, 'x'));
    link((tree / "d/f").c_str(), (tree / "d/again").c_str());
    pm_strcpy(jcr->dir_bsock->msg, "estimate listing=1");
    auto* fileset = static_cast<findFILESET*>(bcalloc(1, sizeof(findFILESET)));
    auto* block = static_cast<findINCEXE*>(bcalloc(1, sizeof(findINCEXE)));
    block->name_list.append(bstrdup(tree.root.c_str()));
    fileset->include_list.append(block);
    jcr->ff->fileset = fileset;
    EXPECT_TRUE(estimate_cmd(jcr));
    ASSERT_GT(director->recv(), 0);
    // The four are the root, the folder d and two names of one file, whose bytes are counted once.
    EXPECT_STREQ(director->msg, "2000 OK estimate files=4 bytes=1,234,567\n");
    // A signal makes recv() return -1 and leaves its code in msglen.
    EXPECT_EQ(director->recv(), -1);
    EXPECT_EQ(director->msglen, BNET_EOD);

    pm_strcpy(jcr->dir_bsock->msg, "estimate");
    EXPECT_FALSE(estimate_cmd(jcr));
}

// Against each name and each folder above it looked up one by one.
TEST(MarkedNames, count_for_all_that_lies_below) {
    std::vector<std::string> names = {"/", "x"};
    // Blank, "!" and "." sort before the slash, so in plain byte order such siblings come between
    // a folder and what lies in it. A search that relies on neighbours being related would fail on
    // them.
    for (const char* first : {"/a", "/a b", "/a.b", "/ab"}) {
        for (const char* second : {"", "/a", "/a!", "/a/a", "/b/a/c"}) names.push_back(std::string(first) + second);
    }
    for (unsigned seed = 1; seed < 2000; seed++) {
        MarkedNames marked;
        std::map<std::string, utime_t> model;
        for (size_t i = 0; i < names.size(); i++) {
            // Takes two bits of the product and skips the name unless both are zero, so about one
            // name in four is marked, in a pattern that depends on the seed and can be repeated.
            if (seed * 2654435761u >> (i + 5) & 3) continue;
            const std::string& name = names[i];
            const utime_t time = static_cast<utime_t>(seed * (i + 1) % 17);
            // Every other name is added with a slash at its end, which must mean the same as
            // without.
            marked.add(i % 2 ? name + "/" : name, time);
            // The root is kept as an empty string, since that is what remains when "/a" is cut at
            // its last slash.
            model.emplace(name == "/" ? "" : name, time);
        }
        // The marks have to be sorted before covers() and since() are asked.
        marked.sort();
        for (const std::string& name : names) {
            utime_t expected = 10;
            bool covered = false;
            // Goes from "/a/b" to "/a" to the empty root, taking the earliest time on the way. A
            // mark of 12 covers the name but leaves the result at 10. "x" has no slash and ends
            // after one step.
            for (std::string part = name == "/" ? "" : name;; part.resize(part.rfind('/'))) {
                if (auto found = model.find(part); found != model.end()) {
                    covered = true;
                    expected = std::min(expected, found->second);
                }
                if (part.find('/') == part.npos) break;
            }
            ASSERT_EQ(marked.covers(name), covered) << name << " " << seed;
            ASSERT_EQ(marked.since(name, 10), expected) << name << " " << seed;
        }
    }
}
