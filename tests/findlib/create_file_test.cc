// What a restore makes of each kind of file, and what it leaves alone.
#include "findlib/create_file.h"

#include <cerrno>
#include <cstdarg>
#include <cstring>
#include <functional>
#include <map>
#include <string>
#include <utility>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

#include "findlib/attribs.h"
#include "findlib/restored_folders.h"
#include "findlib/tree.h"
#include "lib/core/pool.h"
#include "lib/job/attr.h"
#include "lib/job/jcr.h"
#include "lib/text/rename.h"

// Read by the replacements of the C library's calls below, which serve the whole program. It must
// be empty again before anything else relies on these calls.
static std::string_view failing; // the call that a full disk or a quota refuses

// errno is set even if the answer is no. That does no harm, as a system call that fails afterwards
// sets its own, and it lets the callers simply return -1.
static bool fails(std::string_view call) {
    errno = EDQUOT;
    return call == failing;
}

// Stands for a host that doesn't know the owner's number, as a container may.
static bool owners_refused = false;

extern "C" int fchownat(int folder, const char* name, uid_t owner, gid_t group, int flags) noexcept {
    if (fails("owner")) return -1;
    // Goes to the kernel directly, like the other replacements; the function of the same name
    // would be this one again.
    if (!owners_refused) return static_cast<int>(syscall(SYS_fchownat, folder, name, owner, group, flags));
    errno = EINVAL;
    return -1;
}

static const char* mounted = ""; // the name of a device in use

static bool knows_nameless_files = true; // file servers often don't
extern "C" int fchown(int fd, uid_t owner, gid_t group) noexcept {
    return fails("owner") ? -1 : static_cast<int>(syscall(SYS_fchown, fd, owner, group));
}

extern "C" int openat(int folder, const char* name, int flags, ...) {
    va_list arguments;
    va_start(arguments, flags);
    const mode_t mode = flags & (O_CREAT | O_TMPFILE) ? va_arg(arguments, mode_t) : 0;
    va_end(arguments);
    errno = EBUSY;
    // O_EXCL without O_CREAT is how Linux is asked for a block device that nobody uses; for a
    // mounted one it answers EBUSY. A plain file with the name in "mounted" can thus play such a
    // device.
    if (flags & O_EXCL && !(flags & O_CREAT) && strcmp(name, mounted) == 0) return -1;
    // O_TMPFILE contains the bit of O_DIRECTORY, so all its bits have to be compared. Testing for
    // any of them would take each opened folder for a nameless file.
    const bool is_nameless = (flags & O_TMPFILE) == O_TMPFILE;
    if ((is_nameless || flags & O_CREAT) && fails("open")) return -1;
    errno = EOPNOTSUPP;
    if (is_nameless && !knows_nameless_files) return -1;
    return static_cast<int>(syscall(SYS_openat, folder, name, flags, mode));
}

// Quotas and file servers may refuse data only here.
extern "C" int close(int fd) {
    struct stat status;
    // Asked before closing, while the descriptor still has a status. Only regular files are hit,
    // so folders that are held open close as usual.
    const bool is_late = failing == "close" && fstat(fd, &status) == 0 && S_ISREG(status.st_mode);
    // Closed for real even if a failure is reported, as Linux does, so the caller must not close
    // it a second time.
    const auto result = static_cast<int>(syscall(SYS_close, fd));
    return is_late && fails("close") ? -1 : result;
}

extern "C" int linkat(int from, const char* old, int to, const char* name, int flags) noexcept {
    // "link" covers whatever gives an object its name: hard links here, symbolic links and nodes
    // in the next two functions.
    return fails("link") ? -1 : static_cast<int>(syscall(SYS_linkat, from, old, to, name, flags));
}

extern "C" int symlinkat(const char* target, int folder, const char* name) noexcept {
    return fails("link") ? -1 : static_cast<int>(syscall(SYS_symlinkat, target, folder, name));
}

extern "C" int mknodat(int folder, const char* name, mode_t mode, dev_t device) noexcept {
    return fails("link") ? -1 : static_cast<int>(syscall(SYS_mknodat, folder, name, mode, device));
}

extern "C" int renameat(int from, const char* old, int to, const char* name) noexcept {
    return fails("rename") ? -1 : static_cast<int>(syscall(SYS_renameat2, from, old, to, name, 0));
}

namespace {

// The modification time in the records of the tests. What stands in their way is made older or
// newer by setting it to SAVED - 1 or SAVED + 1.
constexpr time_t SAVED = 1500000000;

// Restores single records as the restore path does: create, write, set the attributes.
struct Restore : testing::Test {
    Restore() {
        binit(&bfd);
        // Owner and group of whoever runs the test, since others than root can't give files away.
        attr->statp.st_uid = getuid();
        attr->statp.st_gid = getgid();
        attr->statp.st_atime = attr->statp.st_mtime = SAVED;
    }
    ~Restore() override {
        free_attr(attr);
        bfree_and_null(jcr->where);
        free_jcr(jcr);
    }
    // testing::Test leaves this pure. With an empty body a Restore can also be created as a plain
    // object, and some tests do that to have a second job beside their own.
    void TestBody() override {}
    // What one has in memory ends with it.
    void next_restore() {
        // Static, so that two Restore objects never get the same job name. Jobs at work on the
        // same file are told apart by it.
        static int number = 0;
        free_path_list(jcr);
        snprintf(jcr->Job, sizeof(jcr->Job), "Restore.%d", ++number);
    }
    // For create_file: a record of a regular file with eight bytes.
    void begin(const std::string& name) {
        attr->type = FT_REG;
        attr->statp.st_mode = S_IFREG | 0644;
        attr->statp.st_size = 8;
        // attr->fname only points to its text, so a copy has to live as long as the fixture:
        // create_file and set_attributes come later, in separate calls. restore() can point to its
        // arguments instead, because it does everything before it returns.
        saved_name = name;
        attr->fname = saved_name.data();
        pm_strcpy(attr->ofname, name.c_str());
    }
    void go_below(const std::string& folder) { jcr->where = bstrdup(folder.c_str()); }

    int restore(int type, mode_t mode, const std::string& name, char rule = 'a', const std::string& target = "") {
        attr->type = type;
        attr->statp.st_mode = mode;
        attr->fname = const_cast<char*>(name.c_str());
        attr->lname = const_cast<char*>(target.c_str());
        pm_strcpy(attr->ofname, name.c_str());
        pm_strcpy(attr->olname, target.c_str());
        int result = create_file(jcr, attr, &bfd, rule);
        if (result == CF_OPEN_FOR_DATA) {
            struct stat status;
            EXPECT_EQ(fstat(bfd.fid, &status), 0);
            // Until the attributes are set, the file holds data without its final owner and mode.
            // Nobody but its owner may open it in that time, whatever mode was saved.
            EXPECT_EQ(status.st_mode & 077, 0u) << "others can read " << name << " before it is whole";
            EXPECT_EQ(bwrite(&bfd, "restored", 8), 8);
            // Makes the record agree with the eight bytes just written, as set_attributes compares
            // the two.
            attr->statp.st_size = 8;
        }
        // Relies on the order of the CF_ values: skipped and failed records lie below
        // CF_OPEN_FOR_DATA and keep what is there untouched.
        if (result >= CF_OPEN_FOR_DATA) {
            // An owner that can't be set counts as a failure only for root; others couldn't have
            // set it anyway.
            EXPECT_EQ(set_attributes(jcr, attr, &bfd), !owners_refused || getuid() != 0);
        }
        return result;
    }
    int file(const std::string& name, char rule = 'a') { return restore(FT_REG, S_IFREG | 0644, name, rule); }
    int folder(const std::string& name, char rule = 'a') { return restore(FT_DIREND, S_IFDIR | 0755, name, rule); }

    std::string saved_name;
    TemporaryTree tree;
    JCR* jcr = new_jcr<JCR>(nullptr);
    ATTR* attr = new_attr(jcr);
    BFILE bfd;
};

void set_time(const std::string& path, time_t time) {
    timespec times[] = {{time, 0}, {time, 0}};
    ASSERT_EQ(utimensat(AT_FDCWD, path.c_str(), times, 0), 0);
}

} // namespace

TEST_F(Restore, replaces_by_the_rule) {
    // What stands there has the age -1, 0 or 1 against SAVED. With 'w' only an older file gives
    // way, so -1 is replaced and 0 and 1 are skipped; 'o' is the reverse. The same age is replaced
    // by 'a' alone.
    struct {
        char rule;
        int older; // what stands there, by its age against the saved file
        int same;
        int newer;
    } cases[] = {
        {'a', CF_OPEN_FOR_DATA, CF_OPEN_FOR_DATA, CF_OPEN_FOR_DATA},
        {'w', CF_OPEN_FOR_DATA, CF_SKIPPED, CF_SKIPPED},
        {'o', CF_SKIPPED, CF_SKIPPED, CF_OPEN_FOR_DATA},
        {'n', CF_SKIPPED, CF_SKIPPED, CF_SKIPPED},
    };
    for (auto& c : cases) {
        for (auto [age, expected] : {std::pair(-1, c.older), std::pair(0, c.same), std::pair(1, c.newer)}) {
            std::string path = tree.file("f", "mine");
            set_time(path, SAVED + age);
            free_path_list(jcr); // as if by a new restore
            EXPECT_EQ(file(path, c.rule), expected) << c.rule << age;
            EXPECT_EQ(read_file(path), expected == CF_SKIPPED ? "mine" : "restored") << c.rule << age;
        }
        // With nothing in the way no rule may hold the file back, not even 'n'.
        unlink((tree / "f").c_str());
        EXPECT_EQ(file(tree / "f", c.rule), CF_OPEN_FOR_DATA) << c.rule;
    }
    EXPECT_EQ(jcr->JobErrors, 0u);
}

TEST_F(Restore, takes_nothing_half_restored_for_somebodys) {
    // The rule 'a' is missing because it replaces whatever it finds, half restored or not.
    for (const char rule : {'n', 'w', 'o'}) {
        SCOPED_TRACE(rule);
        const std::string folder = tree / "folder", path = folder + "/f";
        begin(path);
        ASSERT_EQ(create_file(jcr, attr, &bfd, rule), CF_OPEN_FOR_DATA);
        bwrite(&bfd, "rest", 4);
        bclose(&bfd); // here it was killed
        // The data has no name in the folder before it is whole, so a killed job leaves nothing
        // there that the next one could take for a finished file.
        EXPECT_NE(access(path.c_str(), F_OK), 0);
        EXPECT_EQ(status_of(folder).st_mode, S_IFDIR | 0700u);

        next_restore();
        EXPECT_EQ(file(path, rule), CF_OPEN_FOR_DATA);
        EXPECT_EQ(read_file(path), "restored");
        // The folder was made by the killed job and never got its own record, so it doesn't count
        // as somebody's, and even 'n' sets it up.
        EXPECT_EQ(this->folder(folder + "/", rule), CF_CREATED);
        EXPECT_EQ(status_of(folder).st_mode, S_IFDIR | 0755u);

        next_restore();
        // Chosen so that each rule has to keep a finished folder: 'o' keeps older ones, 'w' newer
        // ones, and 'n' all.
        set_time(folder, rule == 'o' ? SAVED - 1 : SAVED + 1);
        EXPECT_EQ(this->folder(folder + "/", rule), CF_SKIPPED) << "by now it is somebody's";
        std::filesystem::remove_all(folder);
    }
}

// By mistake, or from another host of the same file server.
TEST_F(Restore, of_one_file_by_two_jobs_leaves_a_whole_one_at_any_time) {
    const std::string path = tree.file("f", "live"), links = tree / "links";
    // Called before any file is restored; what the jobs below leave behind is removed by the
    // second call.
    remove_unfinished_of_last_run(links);
    for (const bool nameless : {true, false}) {
        knows_nameless_files = nameless;
        for (const bool is_cancelled : {true, false}) {
            next_restore();
            Restore other;
            other.next_restore();
            // Both jobs have the same file open and half written at the same time. The second one
            // is then removed or just closed, and neither may harm what the first one finishes.
            for (Restore* job : std::initializer_list<Restore*>{this, &other}) {
                job->begin(path);
                ASSERT_EQ(create_file(job->jcr, job->attr, &job->bfd, 'a'), CF_OPEN_FOR_DATA);
                bwrite(&job->bfd, "rest", 4);
            }
            if (is_cancelled) remove_unfinished_file(other.jcr, other.attr, &other.bfd);
            bwrite(&bfd, "ored", 4);
            EXPECT_TRUE(set_attributes(jcr, attr, &bfd));
            EXPECT_EQ(read_file(path), "restored");
            bclose(&other.bfd);
        }
    }
    next_restore();
    // describe_tree counts the root as well, so two are the root and f.
    EXPECT_EQ(describe_tree(tree.root).size(), 2u) << "something is left over";

    // What a killed one has left goes when the daemon starts again, and nothing else.
    begin(path);
    // The child stands for a daemon that is killed with an open file. _exit runs no destructors,
    // so neither the job nor the fixture tidies up, and the tree stays for the parent. Nameless
    // files are still switched off here, otherwise the kernel would remove the file with the
    // process.
    if (const pid_t child = fork(); child == 0) {
        create_file(jcr, attr, &bfd, 'a');
        _exit(0);
    } else {
        waitpid(child, nullptr, 0);
    }
    knows_nameless_files = true;
    tree.file(".restored-by-another-host.0", "");
    // The root, f and the file of the other host are three; the other three were left by the
    // child.
    EXPECT_EQ(describe_tree(tree.root).size(), 6u);
    remove_unfinished_of_last_run(links);
    auto count = [&] { return std::distance(std::filesystem::recursive_directory_iterator(tree.root), {}); };
    // Removal goes on after the call has returned, so the test looks again every 10 ms, for a
    // minute at most.
    for (int i = 0; i < 6000 && count() > 3; i++) usleep(10'000); // while files go, their status can't be asked for
    EXPECT_EQ(describe_tree(tree.root).size(), 3u);
    EXPECT_EQ(access((tree / ".restored-by-another-host.0").c_str(), F_OK), 0);
}

// One that was private may have been gone: its own record comes behind all its files.
TEST_F(Restore, opens_no_folder_before_its_own_record_or_the_end) {
    const std::string home = tree / "home/alice";
    // Lets group and others read by default. The 0700 below thus comes from the restore and not
    // from the mask.
    mode_t mask = umask(022);
    EXPECT_EQ(restore(FT_REG, S_IFREG | 0755, home + "/program"), CF_OPEN_FOR_DATA);
    EXPECT_EQ(file(tree / "home/shared/f"), CF_OPEN_FOR_DATA);
    for (const char* name : {"home", "home/alice", "home/shared"}) {
        EXPECT_EQ(status_of(tree / name).st_mode, S_IFDIR | 0700u) << name;
    }
    EXPECT_EQ(restore(FT_DIREND, S_IFDIR | 0700, home + "/"), CF_CREATED);

    // Others don't open what this one still works at, but what it has left when it broke off, also if they came before.
    file(tree / "home/left/f");
    Restore shorter, longer;
    for (Restore* other : {&shorter, &longer}) {
        other->next_restore();
        other->file(tree / "home/shared/f");
    }
    // "longer" has restored into home/shared too and isn't through, so the folder stays closed
    // until that job opens it.
    restored_folders(shorter.jcr).open_rest();
    EXPECT_EQ(status_of(tree / "home/shared").st_mode, S_IFDIR | 0700u);
    next_restore();
    restored_folders(longer.jcr).open_rest();
    EXPECT_EQ(status_of(tree / "home/left").st_mode, S_IFDIR | 0700u);
    file(tree / "home/left/f");
    restored_folders(jcr).open_rest();
    // 0744 is 0700 | 0644, the latter being the mode of the file in it. The folder of alice keeps
    // the 0700 of its own record.
    EXPECT_EQ(status_of(tree / "home/left").st_mode, S_IFDIR | 0744u);
    EXPECT_EQ(status_of(tree / "home").st_mode, S_IFDIR | 0755u);
    EXPECT_EQ(status_of(home).st_mode, S_IFDIR | 0700u);
    EXPECT_EQ(status_of(tree / "home/shared").st_mode, S_IFDIR | 0744u);
    // The mask belongs to the process and would carry over into later tests.
    umask(mask);
}

// A disk was rolled back to a time when the folder was open and older.
TEST_F(Restore, judges_a_folder_by_its_time_before_the_restore) {
    for (const char rule : {'w', 'o'}) {
        for (const bool is_older : {true, false}) {
            // Directly in the folder, or in a new one below it. Either changes the modification
            // time of "private" before its own record comes, so the rule must use the time from
            // before.
            for (const char* name : {"/letter", "/sub/letter"}) {
                const std::string folder = tree.folder("private");
                set_time(folder, SAVED + (is_older ? -1 : 1));
                next_restore();
                jcr->keep_path_list = true;
                EXPECT_EQ(file(folder + name, rule), CF_OPEN_FOR_DATA);
                // 'w' replaces what is older and 'o' what is newer. For an older folder and 'w'
                // both sides are true, for a newer one and 'o' both are false, and either way the
                // folder is taken.
                const bool replaces = is_older == (rule == 'w');
                EXPECT_EQ(restore(FT_DIREND, S_IFDIR | 0700, folder + "/", rule), replaces ? CF_CREATED : CF_SKIPPED)
                    << rule << is_older << name;
                std::filesystem::remove_all(folder);
            }
        }
    }
}

TEST_F(Restore, sets_up_the_folders_that_it_made_itself) {
    for (char rule : {'w', 'n'}) {
        jcr->keep_path_list = true;
        std::string top = tree / std::string(1, rule);
        if (rule == 'n') { // also with a long name
            // Three names of 200 characters make the path longer than 600.
            for (int i = 0; i < 3; i++) top += "/" + std::string(200, 'x');
        }
        EXPECT_EQ(file(top + "/a/b/f", rule), CF_OPEN_FOR_DATA);
        attr->statp.st_mode = 0;
        // The rule would spare a folder that was there before, but this one was made for the file
        // in it a moment ago. It takes its saved mode and time even under 'n', and 0555 does no
        // harm now that the file is inside.
        EXPECT_EQ(restore(FT_DIREND, S_IFDIR | 0555, top + "/a/b/", rule), CF_CREATED);
        EXPECT_EQ(status_of(top + "/a/b").st_mode, S_IFDIR | 0555u);
        EXPECT_EQ(status_of(top + "/a/b").st_mtime, SAVED);

        std::string before = tree.folder("before");
        // Newer than the record, so 'w' has to skip it as well as 'n'.
        set_time(before, SAVED + 1);
        free_path_list(jcr); // as if by a new restore
        EXPECT_EQ(folder(before + "/", rule), CF_SKIPPED);
    }
    EXPECT_EQ(jcr->JobErrors, 0u);
}

TEST_F(Restore, makes_links_and_nodes) {
    std::string path = tree / "f";
    // Says that the saved file had a second name, which the FT_LNKSAVED record below brings.
    attr->statp.st_nlink = 2;
    EXPECT_EQ(file(path), CF_OPEN_FOR_DATA);
    // 0xFF occurs in no valid UTF-8. A link target is just bytes and has to arrive unchanged.
    EXPECT_EQ(restore(FT_LNK, S_IFLNK | 0777, tree / "s", 'a', "any\xFF where"), CF_CREATED);
    EXPECT_EQ(std::filesystem::read_symlink(tree / "s"), "any\xFF where");
    EXPECT_EQ(restore(FT_LNKSAVED, S_IFREG | 0600, tree / "h", 'a', path), CF_CREATED);
    EXPECT_EQ(status_of(tree / "h").st_ino, status_of(path).st_ino);
    EXPECT_EQ(restore(FT_SPEC, S_IFIFO | 0620, tree / "p"), CF_CREATED);
    EXPECT_EQ(status_of(tree / "p").st_mode, S_IFIFO | 0620u);

    // What can't be put in its place leaves alone what is there.
    EXPECT_EQ(restore(FT_LNKSAVED, S_IFREG | 0600, path, 'a', tree / "missing"), CF_ERROR);
    // Both names already lead to the same file, and in the next line it is even the same name.
    // Either counts as done and must not cost the data.
    EXPECT_EQ(restore(FT_LNKSAVED, S_IFREG | 0600, path, 'a', tree / "h"), CF_CREATED);
    EXPECT_EQ(restore(FT_LNKSAVED, S_IFREG | 0600, path, 'a', path), CF_CREATED);
    // Sockets are reported as created, but the file in their place stays: only a running program
    // can make a useful one.
    EXPECT_EQ(restore(FT_SPEC, S_IFSOCK | 0600, path), CF_CREATED);
    EXPECT_EQ(read_file(path), "restored");
    EXPECT_EQ(file(tree.file("somebody's", "") + "/below"), CF_ERROR);
    EXPECT_EQ(restore(FT_BASE, S_IFREG | 0600, tree / "x"), CF_ERROR);
    // The two are the missing link target and the file below "somebody's", which is no folder.
    // FT_BASE returns CF_ERROR without being counted.
    EXPECT_EQ(jcr->JobErrors, 2u) << "what a base job has is no error";
}

TEST_F(Restore, opens_nothing_to_those_whom_the_folder_lets_in) {
    const std::string folder = tree.folder("folder");
    // A default list is handed on to whatever is created in the folder. Restored files must not
    // keep what they inherit that way, or user 1234 could get at them.
    if (system(("setfacl -m d:u:1234:rwx " + folder).c_str()) != 0) GTEST_SKIP() << "no lists on this file system";
    EXPECT_EQ(file(folder + "/f"), CF_OPEN_FOR_DATA);
    EXPECT_EQ(restore(FT_SPEC, S_IFIFO | 0660, folder + "/p"), CF_CREATED);
    for (const char* name : {"/f", "/p"}) {
        // A negative answer means that there is no access list beyond the plain mode.
        EXPECT_LT(lgetxattr((folder + name).c_str(), "system.posix_acl_access", nullptr, 0), 0) << name;
    }
    EXPECT_EQ(status_of(folder + "/p").st_mode, S_IFIFO | 0660u);
}

// The live file may have been replaced since, or its owner and mode changed.
TEST_F(Restore, makes_no_second_name_for_another_file_than_the_saved_one) {
    for (char rule : {'a', 'n', 'w', 'o'}) {
        SCOPED_TRACE(rule);
        const std::string kept = tree.file("kept", "restored"), gone = tree / "gone";
        attr->statp.st_size = 8;
        attr->statp.st_nlink = 2;
        // With eight bytes and the saved time, "kept" passes for the saved file, although this job
        // hasn't restored it.
        set_time(kept, SAVED);
        chmod(kept.c_str(), 0600);
        // The second name is made, yet the answer is CF_SKIPPED, so restore() sets no attributes.
        // These would change the live file through its new name, and its mode must stay 0600.
        EXPECT_EQ(restore(FT_LNKSAVED, S_IFREG | 0644, gone, rule, kept), CF_SKIPPED);
        EXPECT_EQ(status_of(gone).st_ino, status_of(kept).st_ino);
        EXPECT_EQ(status_of(kept).st_mode, S_IFREG | 0600u);
        unlink(gone.c_str());

        // "somebody" has eight letters as well, so the size still fits and the time alone gives
        // the replaced file away.
        tree.file("kept", "somebody");
        const struct stat before = status_of(kept);
        EXPECT_EQ(restore(FT_LNKSAVED, S_IFREG | 0644, gone, rule, kept), CF_ERROR);
        EXPECT_EQ(access(gone.c_str(), F_OK), -1);
        // Adding a name changes the ctime of a file, even if the name is removed at once. The same
        // value shows that no link was tried.
        EXPECT_EQ(status_of(kept).st_ctim.tv_nsec, before.st_ctim.tv_nsec);
    }
    EXPECT_EQ(jcr->JobErrors, 4u);
}

TEST_F(Restore, leaves_what_it_cannot_replace_wholly) {
    const std::string live = tree.file("live", "mine"), other = tree.file("other", "mine too");
    // create_whole_file takes the folder as a descriptor and the name within it.
    const int above = open(tree.root.c_str(), O_PATH);
    attr->statp.st_size = 8;
    for (const bool nameless : {true, false}) {
        knows_nameless_files = nameless;
        for (const char* call : {"open", "close", "link", "rename", "owner"}) {
            SCOPED_TRACE(call);
            failing = call;
            if (nameless && failing == "close") continue; // only file servers are late, and they know no nameless files
            // Others than root don't set owners, so nothing could fail there.
            if (getuid() != 0 && failing == "owner") continue;
            const bool works = !nameless && failing == "link"; // one that has a name isn't linked
            // The first of two ways to the same end: a file whose contents are known at once. The
            // second, with create_file and set_attributes, follows after "live" is put back.
            EXPECT_EQ(create_whole_file({above, "live"}, own_name(jcr), false, attr->statp, "restored", {}), works);
            EXPECT_EQ(read_file(live), works ? "restored" : "mine");
            tree.file("live", "mine");
            attr->type = FT_REG;
            attr->statp.st_mode = S_IFREG | 0644;
            attr->fname = const_cast<char*>(live.c_str());
            pm_strcpy(attr->ofname, live.c_str());
            // A refused "open" already shows in create_file, the other calls only in
            // set_attributes, when the whole file is put in its place.
            if (create_file(jcr, attr, &bfd, 'a') == CF_OPEN_FOR_DATA) {
                bwrite(&bfd, "restored", 8);
                EXPECT_EQ(set_attributes(jcr, attr, &bfd), works);
            }
            // Links and nodes have to get a name and are then moved over the old file, so both of
            // these calls can stop them.
            if (failing == "link" || failing == "rename") {
                EXPECT_EQ(restore(FT_LNK, S_IFLNK | 0777, live, 'a', "elsewhere"), CF_ERROR);
                EXPECT_EQ(restore(FT_SPEC, S_IFIFO | 0600, live), CF_ERROR);
            }
            failing = "";
            EXPECT_EQ(read_file(live), works ? "restored" : "mine");
            tree.file("live", "mine");
            // The root, live and other: no attempt may leave its temporary file behind.
            EXPECT_EQ(describe_tree(tree.root).size(), 3u) << "something is left over";
        }
    }
    knows_nameless_files = true;
    close(above);

    // A folder that only takes new names (chattr +a) would keep whatever else a restore makes there.
    const std::string folder = tree.folder("folder");
    tree.file("folder/f", "mine");
    const int locked = open(folder.c_str(), O_RDONLY);
    int flags = FS_APPEND_FL;
    // Needs root and a file system that knows the flag; elsewhere this part is passed over.
    if (ioctl(locked, FS_IOC_SETFLAGS, &flags) == 0) {
        EXPECT_EQ(restore(FT_LNK, S_IFLNK | 0777, folder + "/f", 'a', "elsewhere"), CF_ERROR);
        // The flag has to go before the fixture ends, as nothing can be removed from such a
        // folder.
        flags = 0;
        EXPECT_EQ(ioctl(locked, FS_IOC_SETFLAGS, &flags), 0);
        EXPECT_EQ(describe_tree(folder).size(), 2u);
        EXPECT_EQ(read_file(folder + "/f"), "mine");
    }
    close(locked);

    // One that breaks off isn't the file that the next record wants to link to.
    attr->type = FT_REG;
    // Far more than the four bytes that get written, so the record is cut off in the middle.
    attr->statp.st_size = 1'000'000;
    attr->statp.st_nlink = 2;
    attr->fname = const_cast<char*>(live.c_str());
    pm_strcpy(attr->ofname, live.c_str());
    ASSERT_EQ(create_file(jcr, attr, &bfd, 'a'), CF_OPEN_FOR_DATA);
    bwrite(&bfd, "rest", 4);
    remove_unfinished_file(jcr, attr, &bfd);
    // "live" is still the old file, since the restored one never came to its place. Linking
    // "other" to it would replace its contents by somebody's data.
    EXPECT_EQ(restore(FT_LNKSAVED, S_IFREG | 0644, other, 'a', live), CF_ERROR);
    EXPECT_EQ(read_file(live), "mine");
    EXPECT_EQ(read_file(other), "mine too");
}

// A restore of a Full with its Incrementals brings some names twice. The rules are for what was there before.
TEST_F(Restore, puts_a_later_version_in_the_place_of_its_own) {
    // Capital letters stand for the same rules, but below a prefix. From 'A' on go_below applies,
    // and tolower turns the letter into the rule.
    for (char rule : {'a', 'n', 'w', 'o', 'A', 'N', 'W', 'O'}) {
        const std::string path = tree / std::string(1, rule);
        if (rule == 'A') go_below(tree.root); // and all that follow
        rule = static_cast<char>(tolower(rule));
        EXPECT_EQ(file(path, rule), CF_OPEN_FOR_DATA);
        // The file that stands there now came from this very job, so neither 'n' nor the times
        // protect it.
        EXPECT_EQ(file(path, rule), CF_OPEN_FOR_DATA) << rule;
        EXPECT_EQ(restore(FT_LNK, S_IFLNK | 0777, path, rule, "elsewhere"), CF_CREATED) << rule;
        EXPECT_EQ(file(path, rule), CF_OPEN_FOR_DATA) << rule;
    }
}

// Without file records nobody chooses before which backup has the newest of each name.
TEST_F(Restore, has_in_each_place_what_the_last_backup_had_there) {
    const std::string top = tree.folder("top"), place = top + "/place", other = top + "/other/f";
    // Each kind leaves one sort of object at "place". The tests go through all pairs of them, the
    // first as the older backup and the second as the newer.
    const std::map<std::string, std::function<void(char)>> kinds = {
        {"file", [&](char rule) { EXPECT_EQ(file(place, rule), CF_OPEN_FOR_DATA); }},
        {"link", [&](char rule) { EXPECT_EQ(restore(FT_LNK, S_IFLNK | 0777, place, rule, "other"), CF_CREATED); }},
        {"folder",
         [&](char rule) {
             EXPECT_EQ(file(place + "/f", rule), CF_OPEN_FOR_DATA);
             EXPECT_EQ(folder(place + "/", rule), CF_CREATED);
         }},
        {"late folder",
         [&](char rule) { // other threads make small files
             EXPECT_EQ(folder(place + "/", rule), CF_CREATED);
             EXPECT_EQ(file(place + "/f", rule), CF_OPEN_FOR_DATA);
         }},
        {"empty folder", [&](char rule) { EXPECT_EQ(folder(place + "/", rule), CF_CREATED); }},
    };
    for (const bool in_place : {true, false}) {
        if (!in_place) go_below(top);
        for (const char rule : {'a', 'n', 'w', 'o'}) {
            for (const auto& [older, restore_older] : kinds) {
                for (const auto& [newer, restore_newer] : kinds) {
                    SCOPED_TRACE(older + ", then " + newer + " " + rule);
                    if (in_place && older == "link" && newer.ends_with("folder")) continue; // root's links are followed
                    free_path_list(jcr);                                                    // as if by a new restore
                    jcr->keep_path_list = rule != 'a';
                    EXPECT_EQ(file(other, rule), CF_OPEN_FOR_DATA);
                    // Changes the contents after the restore. The link "place" leads to this
                    // folder, so a later record that went through it to "place/f" would overwrite
                    // this text and be noticed below.
                    tree.file("top/other/f", "of the other folder");
                    restore_older(rule);
                    // Marks where the older backup ends. From here on a record may clear away what
                    // the one before has put in its place.
                    path_list_next_backup(jcr);
                    restore_newer(rule);
                    // Whatever the older backup had, the kind of the newer one must be standing
                    // there.
                    const mode_t kind = newer == "file" ? S_IFREG : newer == "link" ? S_IFLNK : S_IFDIR;
                    EXPECT_EQ(status_of(place).st_mode & S_IFMT, kind);
                    EXPECT_EQ(read_file(other), "of the other folder");
                    std::filesystem::remove_all(place);
                    std::filesystem::remove_all(top + "/other");
                }
            }
        }
    }
    EXPECT_EQ(jcr->JobErrors, 0u);

    // A file set may name a folder behind a link.
    EXPECT_EQ(restore(FT_LNK, S_IFLNK | 0777, place, 'a', "other"), CF_CREATED);
    // Two backups in turn bring the folder by its real name and a file by the name through the
    // link. The second must not replace the link by a folder, as the files of the first lie behind
    // it.
    for (const char* name : {"/first", "/second"}) {
        EXPECT_EQ(folder(top + "/other/"), CF_CREATED);
        EXPECT_EQ(file(place + name), CF_OPEN_FOR_DATA);
        path_list_next_backup(jcr);
        EXPECT_EQ(read_file(top + "/other" + name), "restored");
    }
}

// The first name of a linked file was gone by then; it came back for the data alone.
TEST_F(Restore, clears_the_way_of_data_that_has_another_name) {
    for (bool holds_more : {false, true}) {
        const std::string place = tree / "place", other = tree / "other";
        attr->statp.st_nlink = 2;
        EXPECT_EQ(file(place + "/a/b"), CF_OPEN_FOR_DATA);
        // The data of place/a/b now has a second name, so nothing is lost when the first one goes.
        EXPECT_EQ(restore(FT_LNKSAVED, S_IFREG | 0600, other, 'a', place + "/a/b"), CF_CREATED);
        if (holds_more) std::ofstream(place + "/somebody's");
        attr->statp.st_nlink = 1;
        // The folder may go if it holds nothing but what this job has put there. A single file of
        // somebody else stops that, and then place/a/b must still be there, too.
        EXPECT_EQ(file(place), holds_more ? CF_ERROR : CF_OPEN_FOR_DATA);
        EXPECT_EQ(read_file(other), "restored");
        EXPECT_EQ(access((place + "/a/b").c_str(), F_OK), holds_more ? 0 : -1);
        std::filesystem::remove_all(place);

        // And the other way round: a folder comes where only the data lies.
        attr->statp.st_nlink = 2;
        EXPECT_EQ(file(place), CF_OPEN_FOR_DATA);
        EXPECT_EQ(restore(FT_LNKSAVED, S_IFREG | 0600, other, 'a', place), CF_CREATED);
        attr->statp.st_nlink = 1;
        // Here holds_more just chooses how the folder comes: by a file below it or by its own
        // record.
        EXPECT_EQ(holds_more ? file(place + "/a/b") : folder(place + "/"), holds_more ? CF_OPEN_FOR_DATA : CF_CREATED);
        EXPECT_EQ(read_file(other), "restored");
        std::filesystem::remove_all(place);
    }
    std::filesystem::create_directory(tree / "empty");
    // Even an empty folder stays if the job hasn't made it.
    EXPECT_EQ(file(tree / "empty"), CF_ERROR) << "a folder of somebody else";
}

// What was read from a FIFO or a device may be restored into a file that stands in its place.
TEST_F(Restore, leaves_nothing_of_a_longer_file_that_is_written_in_place) {
    for (int type : {FT_FIFO, FT_RAW}) {
        // Sixteen characters against the eight of "restored". Without cutting the file first,
        // "restoredd longer" would be left.
        std::string path = tree.file("f", "older and longer");
        // The file is written in place and keeps its mode until the end, and restore() insists
        // that others can't read it.
        chmod(path.c_str(), 0600);
        EXPECT_EQ(restore(type, type == FT_FIFO ? S_IFIFO | 0600 : S_IFBLK | 0600, path), CF_OPEN_FOR_DATA);
        EXPECT_EQ(read_file(path), "restored");
    }
    EXPECT_EQ(jcr->JobErrors, 0u);
}

// In place, and on the way to the folder that it was sent to.
TEST_F(Restore, follows_links_only_where_no_user_can_have_put_them) {
    if (getuid() != 0) GTEST_SKIP() << "takes files of several owners";
    constexpr uid_t user = 1234;
    // A link is followed only if root owns it and the folders above it, and nobody else may write
    // where it lies. Each row but the first breaks one of these conditions.
    struct {
        const char* what;
        uid_t link, folder, above; // their owners
        mode_t mode;               // of the folder that holds the link
        bool followed;
    } cases[] = {
        {"root's", 0, 0, 0, 0755, true},
        {"a user's", user, 0, 0, 0755, false},
        {"in a user's folder", 0, user, 0, 0755, false},
        {"in a folder of a user's folder", 0, 0, user, 0755, false},
        {"where a group may write", 0, 0, 0, 0775, false},
        {"where all may write", 0, 0, 0, 01777, false},
    };
    chmod(tree.root.c_str(), 0755);
    for (const auto& row : cases) {
        for (bool in_place : {true, false}) {
            SCOPED_TRACE(row.what);
            const std::string holder = tree.folder("above/holder"), disk = tree.folder("disk");
            const std::string live = tree.file("disk/live", "live");
            // An owner that appears in no record, so the check below shows whether the live file
            // was replaced or left alone.
            chown(live.c_str(), 99, 99);
            // The link lies in above/holder, so two steps up lead to the root of the tree and from
            // there to disk.
            symlink("../../disk", (holder + "/link").c_str());
            lchown((holder + "/link").c_str(), row.link, 0);
            chown(holder.c_str(), row.folder, 0);
            chmod(holder.c_str(), row.mode);
            chown((tree / "above").c_str(), row.above, 0);
            // The same link, but now as the folder that the restore is sent to instead of a part
            // of the saved path.
            if (!in_place) go_below(holder + "/link");
            const uint32_t errors = jcr->JobErrors;
            free_path_list(jcr);
            EXPECT_EQ(file(holder + "/link/live"), row.followed ? CF_OPEN_FOR_DATA : CF_ERROR);
            EXPECT_EQ(file(holder + "/link/new/sub/f"), row.followed ? CF_OPEN_FOR_DATA : CF_ERROR);
            EXPECT_EQ(folder(holder + "/link/new/"), row.followed ? CF_CREATED : CF_ERROR);
            EXPECT_EQ(read_file(live), row.followed ? "restored" : "live");
            EXPECT_EQ(status_of(live).st_uid, row.followed ? 0u : 99u);
            // Three records go through the link: a file that exists, one in new folders, and a
            // folder. If it isn't followed, each of them is an error.
            EXPECT_EQ(jcr->JobErrors, errors + (row.followed ? 0 : 3));
            bfree_and_null(jcr->where);
            std::filesystem::remove_all(tree / "above");
            std::filesystem::remove_all(disk);
        }
    }
}

// The first one has left a link that leads to live data.
TEST_F(Restore, a_second_one_into_the_same_folder_writes_through_no_link) {
    const std::string live = tree.folder("live"), below = tree.folder("restore");
    tree.file("live/data", "live");
    const struct stat before = status_of(live);
    // Three ways to send a restore elsewhere: a prefix, a rule that puts "/r" in front, and one
    // that takes "/old" away.
    for (const char* rule : {"", "!^!/r!", "!^/old!!"}) {
        SCOPED_TRACE(rule);
        const std::string top = tree.folder("restore/t");
        jcr->where_bregexp = *rule ? get_bregexps(rule) : nullptr;
        if (!*rule) go_below(below);
        const std::string link = top + "/a";
        symlink(live.c_str(), link.c_str());
        // The names that were saved: with rules they alone tell where the restore was sent to.
        const std::string saved = *rule == 0 ? link : strstr(rule, "old") ? "/old" + link : link.substr(below.size());
        for (const auto& [type, name] : {std::pair(FT_REG, "/data"), std::pair(FT_DIREND, "/")}) {
            attr->type = type;
            attr->statp.st_mode = type == FT_REG ? S_IFREG | 0644 : S_IFDIR | 0755;
            const std::string saved_name = saved + name;
            attr->fname = const_cast<char*>(saved_name.c_str());
            pm_strcpy(attr->ofname, (link + name).c_str());
            EXPECT_EQ(create_file(jcr, attr, &bfd, 'a'), CF_ERROR);
        }
        EXPECT_EQ(read_file(live + "/data"), "live");
        // A folder's ctime changes with its mode, owner, times and entries, so the same value
        // means that the record for "/" hasn't touched it either.
        EXPECT_EQ(status_of(live).st_ctim.tv_nsec, before.st_ctim.tv_nsec);
        bfree_and_null(jcr->where);
        if (jcr->where_bregexp) {
            free_bregexps(jcr->where_bregexp);
            // free_bregexps empties the list, and the list itself has to be deleted besides.
            delete jcr->where_bregexp;
            jcr->where_bregexp = nullptr;
        }
        std::filesystem::remove_all(top);
    }
    EXPECT_EQ(jcr->JobErrors, 6u);
}

// Whoever gives the restored files to another user would give him that file, too.
TEST_F(Restore, elsewhere_makes_no_second_name_of_a_live_file) {
    const std::string live = tree.file("live", "restored"), saved = "/saved/h", below = tree.folder("restore");
    // Size and time both fit the record. In place that would do for a second name, as in the test
    // with "kept"; elsewhere it must not.
    set_time(live, SAVED);
    attr->type = FT_LNKSAVED;
    attr->statp.st_mode = S_IFREG | 0644;
    attr->statp.st_size = 8;
    // With a prefix the target is given relative to the working folder, with a rule as the full
    // path. Neither way may reach the live file.
    const std::string relative = std::filesystem::relative(live);
    for (const auto& [rule, target] : {std::pair("", relative), std::pair("!^/saved!/x!", live)}) {
        jcr->where_bregexp = *rule ? get_bregexps(rule) : nullptr;
        if (!*rule) go_below(below);
        attr->fname = const_cast<char*>(saved.c_str());
        attr->lname = const_cast<char*>(target.c_str());
        pm_strcpy(attr->ofname, (below + "/h").c_str());
        pm_strcpy(attr->olname, target.c_str());
        EXPECT_EQ(create_file(jcr, attr, &bfd, 'a'), CF_ERROR) << target;
        // One name as before, so no link was made.
        EXPECT_EQ(status_of(live).st_nlink, 1u);
        bfree_and_null(jcr->where);
    }
    free_bregexps(jcr->where_bregexp);
    delete jcr->where_bregexp;
    jcr->where_bregexp = nullptr;
}

TEST_F(Restore, lends_nobody_else_the_rights_of_an_owner_that_cannot_be_set) {
    for (bool refused : {false, true}) {
        owners_refused = refused;
        // The bits 06000 let a program run with the rights of its owner and group. If the owner
        // can't be set, the file belongs to somebody else than the saved one, and these bits have
        // to go: 06755 becomes 0755.
        const mode_t mode = refused ? 0755 : 06755;
        restore(FT_REG, S_IFREG | 06755, tree / "program");
        restore(FT_DIREND, S_IFDIR | 06755, tree / "folder/");
        owners_refused = false;
        EXPECT_EQ(status_of(tree / "program").st_mode, S_IFREG | mode);
        EXPECT_EQ(status_of(tree / "folder").st_mode, S_IFDIR | mode);
    }
}

TEST_F(Restore, writes_in_place_through_no_link_and_into_no_other_file) {
    const std::string live = tree.file("live", "live"), path = tree / "f";
    symlink(live.c_str(), path.c_str());
    EXPECT_EQ(restore(FT_FIFO, S_IFIFO | 0600, path), CF_ERROR);
    unlink(path.c_str());
    // Now a second name instead of a symbolic link. Opening it without following links would
    // succeed, and writing would still change "live", so a file with several names is refused,
    // too.
    link(live.c_str(), path.c_str());
    EXPECT_EQ(restore(FT_FIFO, S_IFIFO | 0600, path), CF_ERROR);
    EXPECT_EQ(read_file(live), "live");
    EXPECT_EQ(file("relative/name"), CF_ERROR);
    // A relative name would land in the working folder of the process; not even its folder may
    // appear there.
    EXPECT_NE(access("relative", F_OK), 0);

    const std::string device = tree.file("device", "of the mounted file system");
    // Lets openat answer EBUSY for this name when it is asked for exclusive use. The record of a
    // raw disk must not overwrite a device that is mounted.
    mounted = "device";
    EXPECT_EQ(restore(FT_RAW, S_IFBLK | 0600, device), CF_ERROR);
    mounted = "";
    EXPECT_EQ(read_file(device), "of the mounted file system");
}

TEST_F(Restore, makes_names_of_any_depth_and_stops_when_cancelled) {
    char top[] = "/dev/shm/tree.XXXXXX"; // disks and rm take minutes to remove it
    ASSERT_TRUE(mkdtemp(top));
    std::string name = top;
    // 5000 times "/d" makes 10,000 characters, more than the 4096 that Linux takes in one path, so
    // the way has to be made in steps.
    for (int depth = 0; depth < 5000; depth++) name += "/d";
    EXPECT_EQ(file(name + "/f"), CF_OPEN_FOR_DATA);
    // Records for the 1000 deepest folders, from the bottom up, as a backup has them behind their
    // contents.
    for (size_t end = name.size(); end > name.size() - 2000; end -= 2) {
        EXPECT_EQ(folder(name.substr(0, end) + "/"), CF_CREATED);
    }
    jcr->setJobStatus(JS_CANCELED);
    // A cancelled job makes nothing more, not even the folder "a", and its refusals aren't counted
    // as errors.
    EXPECT_EQ(file(tree / "a/b"), CF_ERROR);
    EXPECT_NE(access((tree / "a").c_str(), F_OK), 0);
    EXPECT_EQ(jcr->JobErrors, 0u);

    int folder = open(top, O_PATH);
    // The path is too long for one call here as well. This goes down a folder at a time, closes
    // the one above, and stops at the deepest, which has no "d".
    for (int next; (next = openat(folder, "d", O_PATH)) >= 0; folder = next) close(folder);
    unlinkat(folder, "f", 0);
    // Back up by "..", removing each "d" from above. It ends where there is no "d" to remove, in
    // the folder that holds top.
    for (int above; (above = openat(folder, "..", O_PATH)) >= 0 && unlinkat(above, "d", AT_REMOVEDIR) == 0;) {
        close(std::exchange(folder, above));
    }
    EXPECT_EQ(rmdir(top), 0);
}

TEST_F(Restore, stays_below_its_prefix) {
    tree.folder("live");
    std::string victim = tree.file("live/passwd", "live");
    chmod(victim.c_str(), 0600);
    std::string below = tree.folder("restore");
    go_below(below);
    EXPECT_EQ(file(below + "/../live/passwd"), CF_ERROR);
    EXPECT_EQ(file(below + "/a/./b/../../../live/passwd"), CF_ERROR);
    // Dots alone are no reason to refuse: this name stays below the prefix, while the two before
    // it lead out.
    EXPECT_EQ(file(below + "/a/../b"), CF_OPEN_FOR_DATA);
    // The target of a hard link is held to the same limit as the names, or the live file would get
    // a second name with the mode 0666.
    EXPECT_EQ(restore(FT_LNKSAVED, S_IFREG | 0666, below + "/h", 'a', below + "/../live/passwd"), CF_ERROR);
    EXPECT_EQ(jcr->JobErrors, 3u);

    // An older backup knows a link, a newer one a folder of that name.
    auto link = [&](const std::string& name, const std::string& target) {
        EXPECT_EQ(restore(FT_LNK, S_IFLNK | 0777, below + name, 'a', target), CF_CREATED);
    };
    // Three links that lead out of the folder: by a full path, by "..", and by way of another
    // link. Making them does no harm; following them would.
    link("/etc", tree / "live");
    link("/up", "../live");
    link("/first", "up");
    EXPECT_EQ(restore(FT_LNKSAVED, S_IFREG | 0666, below + "/h", 'a', below + "/first/passwd"), CF_ERROR);
    for (const char* name : {"/etc", "/first"}) {
        // The link is replaced by a real folder of that name, and the file goes into it instead of
        // the live one.
        EXPECT_EQ(file(below + name + "/passwd"), CF_OPEN_FOR_DATA);
        EXPECT_EQ(folder(below + name + "/"), CF_CREATED);
        EXPECT_EQ(read_file(below + name + "/passwd"), "restored");
    }
    EXPECT_EQ(folder(below + "/up/"), CF_CREATED);
    EXPECT_EQ(read_file(victim), "live");
    EXPECT_EQ(status_of(victim).st_mode, S_IFREG | 0600u);
    EXPECT_NE(status_of(tree / "live").st_mtime, SAVED);
    // One warning for each link that had to give way to a folder: etc, first and up.
    EXPECT_EQ(jcr->JobWarnings, 3u);

    // Within the folder links lead where they should.
    link("/lib", "usr/lib");
    tree.folder("restore/usr/lib");
    EXPECT_EQ(file(below + "/lib/x"), CF_OPEN_FOR_DATA);
    EXPECT_EQ(read_file(below + "/usr/lib/x"), "restored");
}

TEST_F(Restore, leaves_the_creation_mask_alone) {
    // Takes write from the group and everything from others, unlike the masks in common use, so
    // that its effect shows in the modes.
    mode_t mask = umask(027);
    EXPECT_EQ(file(tree / "a/b/f"), CF_OPEN_FOR_DATA);
    EXPECT_EQ(folder(tree / "a/b/"), CF_CREATED);
    restored_folders(jcr).open_rest();
    // "a" has no record of its own, so the mask applies: 0755 becomes 0750. "a/b" has one and gets
    // exactly what was saved, 0755.
    EXPECT_EQ(status_of(tree / "a").st_mode, S_IFDIR | 0750u);
    EXPECT_EQ(status_of(tree / "a/b").st_mode, S_IFDIR | 0755u);
    // umask returns the mask that it replaces, so one call puts the old one back and shows that
    // the restore had left 027 in force.
    EXPECT_EQ(umask(mask), 027u);
}
