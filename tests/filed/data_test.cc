// Files on their way to the storage daemon and back: what a backup sends of them, and what a restore makes of it.
#include <fcntl.h>
#include <linux/limits.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/statvfs.h>
#include <sys/syscall.h>
#include <sys/sysmacros.h>
#include <sys/un.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <csignal>
#include <future>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "data_fixture.h"
#include "filed/backup/digest_thread.h"
#include "findlib/attribs.h"
#include "lib/crypto/digest.h"
#include "lib/text/codec.h"

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

// A bad sector: of this file nothing can be read from this position on.
static std::atomic<ino_t> bad_file;
// Atomic, as is the inode above it, since the test sets them while threads of the daemon read. An
// inode of 0 means that no file is bad.
static std::atomic<off_t> bad_from;

// The name `awaited`, once, if `fd` is open for that file; else empty.
static std::string take_if_met(int fd, std::string& awaited) {
    // The file is recognised by its inode, as the reader passes a descriptor and no name. The
    // exchange empties `awaited`, so the event happens once: if it came again, a file that is
    // opened anew would fail anew.
    struct stat open, status;
    const bool met = !awaited.empty() && fstat(fd, &open) == 0 && lstat(awaited.c_str(), &status) == 0 &&
                     open.st_ino == status.st_ino;
    return met ? std::exchange(awaited, "") : "";
}

// A file on a file server, until it is asked for: then another host has just put a new one in its place.
static std::string replaced_file;

// The new file lies ready under the name with ".new" and takes the old one's place by the rename.
// errno is set last, because the rename might change it and the callers return -1 right after.
static bool is_replaced(int fd) {
    const std::string name = take_if_met(fd, replaced_file);
    if (name.empty()) return false;
    rename((name + ".new").c_str(), name.c_str());
    errno = ESTALE;
    return true;
}

// A file that a program writes anew: it is read when it has just been emptied, and has its new data when the reader has waited.
static std::string rewritten_file;
// One for each thread, so that the new data come when the thread that met the empty file waits,
// and not when some other thread of the daemon sleeps.
static thread_local std::string emptied_file;

// These C functions stand in the test program and so take the place of the library's when the
// daemon calls them. Each goes on to the kernel by syscall, as a call of its own name would end up
// here again. This one writes the new data before the waiting begins, and once.
extern "C" int nanosleep(const timespec* time, timespec* left) {
    if (!emptied_file.empty()) std::ofstream(std::exchange(emptied_file, "")) << "written anew";
    return static_cast<int>(syscall(SYS_nanosleep, time, left));
}

// Stale files are reported here as well as in read, because the options decide which of the two
// touches the file first.
extern "C" ssize_t flistxattr(int fd, char* names, size_t size) noexcept {
    return is_replaced(fd) ? -1 : syscall(SYS_flistxattr, fd, names, size);
}

// The rewritten file is cut to nothing before the real read, which therefore finds its end at
// once. A bad file fails by the position at which a read starts: with bad_from at 100,000 a read
// at 65,536 still brings its whole block, and one at 131,072 gets EIO.
extern "C" ssize_t read(int fd, void* buffer, size_t count) {
    if (is_replaced(fd)) return -1;
    if (const std::string name = take_if_met(fd, rewritten_file); !name.empty()) {
        truncate(name.c_str(), 0);
        emptied_file = name;
    }
    struct stat status;
    if (bad_file != 0 && fstat(fd, &status) == 0 && status.st_ino == bad_file && lseek(fd, 0, SEEK_CUR) >= bad_from) {
        errno = EIO;
        return -1;
    }
    return syscall(SYS_read, fd, buffer, count);
}

// A disk that has lost what it took. It says so, or is read-only since its error and has nothing to store any more.
enum class Disk { works, fails, stops, has_stopped };
static std::atomic<Disk> disk;

// `fails` reports the error itself. `stops` moves on to `has_stopped` and returns success, so a
// caller that trusts this result alone notices nothing; the read-only flag from fstatfs is then
// the one sign of the loss.
extern "C" int syncfs(int fd) noexcept {
    if (disk == Disk::works) return static_cast<int>(syscall(SYS_syncfs, fd));
    if (disk == Disk::stops) disk = Disk::has_stopped;
    if (disk == Disk::has_stopped) return 0;
    errno = EIO;
    return -1;
}

// The flag is added after the state has changed in syncfs. Asked before the sync, the disk still
// looks writable.
extern "C" int fstatfs(int fd, struct statfs* status) noexcept {
    const auto result = static_cast<int>(syscall(SYS_fstatfs, fd, status));
    if (result == 0 && disk == Disk::has_stopped) status->f_flags |= ST_RDONLY;
    return result;
}

namespace {

void set_time(const std::string& path, time_t time) {
    timespec times[] = {{time, 0}, {time, 0}};
    ASSERT_EQ(utimensat(AT_FDCWD, path.c_str(), times, AT_SYMLINK_NOFOLLOW), 0);
}

// Opened without O_TRUNC, so a second call adds to the same file, and pwrite beyond its end leaves
// a hole. That is how "holes" gets two pieces of text with nothing between them.
void write_at(const std::string& path, off_t position, const std::string& text) {
    int file = open(path.c_str(), O_CREAT | O_WRONLY, 0640);
    ASSERT_EQ(pwrite(file, text.data(), text.size(), position), static_cast<ssize_t>(text.size()));
    close(file);
}

} // namespace

// --- There and back -------------------------------------------------------------------------------------------------

TEST_F(Data, ATreeComesBackAsItWas) {
    // The sizes lie around 65,536 and around 65,528, which is a block less the eight bytes for its
    // position in a sparse record. Every hundredth byte of the content differs from the x's by a
    // running pattern, so that blocks in the wrong place would be noticed.
    tree.folder("read-only/old");
    for (int size : {1, 65527, 65528, 65529, 65536, 65537, 200000}) {
        std::string content(static_cast<size_t>(size), 'x');
        for (size_t i = 0; i < content.size(); i += 100) content[i] = static_cast<char>(i * 7 / 100);
        tree.file("read-only/old/" + std::to_string(size), content);
    }
    tree.file("zeros", std::string(3 * 65528, 0));
    tree.file("empty", "");
    write_at(tree / "holes", 400'000, "in the middle");
    write_at(tree / "holes", 2'000'000, "at the end");
    tree.file("names \"of\" %s\n\xFF\x01", "bytes");
    link((tree / "read-only/old/65536").c_str(), (tree / "another name").c_str());
    symlink("read-only/old", (tree / "to folder").c_str());
    symlink("/nowhere/at all", (tree / "dangling").c_str());
    mkfifo((tree / "fifo").c_str(), 0620);
    if (getuid() == 0) {
        mknod((tree / "null").c_str(), S_IFCHR | 0666, makedev(1, 3));
        chown((tree / "zeros").c_str(), 1234, 4321);
    }
    chmod((tree / "names \"of\" %s\n\xFF\x01").c_str(), 04711);
    // The times come after everything has been created, because each new entry sets its folder's
    // time anew. The folders lose their write permission last, when nothing more is to be put into
    // them; chmod leaves the modification time alone.
    for (const char* name : {"read-only/old/1", "read-only/old", "read-only", "holes", "fifo", ""})
        set_time(tree / name, 86400);
    chmod((tree / "read-only/old").c_str(), 0555);
    chmod((tree / "read-only").c_str(), 0555);
    const auto before = describe_tree(tree.root);

    // The target isn't emptied between the rounds, so from the second one on the restore also has
    // to replace what is there, read-only folders included.
    for (const char* options : {"0", "M", "s", "Z6", "MsZ1", "SsZ0", "Zo"}) {
        SCOPED_TRACE(options);
        auto records = back_up_folder(options);
        EXPECT_THAT(end, StartsWith(ENDED_WELL));
        EXPECT_THAT(end, HasSubstr(" Errors=0 "));
        restore_below(records);
        EXPECT_THAT(end, StartsWith(ENDED_WELL));
        EXPECT_THAT(end, HasSubstr(" Errors=0 "));
        EXPECT_EQ(describe_tree(target / tree.root), before);
        if (strchr(options, 's')) {
            // Blocks count 512 bytes, so the limit is 512,000 bytes for a file of 2,000,010. A
            // copy with its holes filled in would be far above it.
            EXPECT_LT(status_of(target / tree.root + "/holes").st_blocks, 1000);
        }
    }
    EXPECT_EQ(describe_tree(tree.root), before) << "a backup changed something";
}

TEST_F(Data, FilesOver4GiBKeepTheirPositions) {
    // Five GiB don't fit into 32 bits. The odd 12,345 keeps the text away from a block boundary,
    // and a position that lost its upper bits would put it near the beginning.
    constexpr off_t beyond = (off_t{5} << 30) + 12345;
    write_at(tree / "large", beyond, "far out");
    auto records = back_up_folder("MsZ1");
    EXPECT_THAT(end, HasSubstr(" ReadBytes=")); // only the blocks with something in them
    restore_below(records);
    EXPECT_THAT(end, StartsWith(ENDED_WELL));
    const std::string copy = target / tree.root + "/large";
    EXPECT_EQ(status_of(copy).st_size, beyond + 7);
    std::ifstream in(copy);
    in.seekg(beyond - 3);
    // Three bytes before the text must be zeros from the hole, and the seven of the text follow.
    // The length of 10 is given because the literal begins with zero bytes.
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(in), {}), std::string("\0\0\0far out", 10));
}

TEST_F(Data, AFileOfEndlessHolesHoldsNoBackupUp) {
    constexpr off_t end_of_holes = off_t{1} << 40;
    write_at(tree / "endless", end_of_holes, "end");
    // The options don't ask for sparse records, yet the terabyte of holes must not come as plain
    // data. The callback stops the program at the first such record.
    restore_below(back_up({"I", "O M", "N", "F " + tree.root, "N"}, {}, [](const Record& record) {
        if (record.stream == STREAM_FILE_DATA) abort(); // all of it would come, and be kept in memory
    }));
    EXPECT_THAT(end, StartsWith(ENDED_WELL));
    const struct stat copy = status_of(target / tree.root + "/endless");
    EXPECT_EQ(copy.st_size, end_of_holes + 3);
    EXPECT_LT(copy.st_blocks, 1000);
}

// The records of an incremental backup come behind those of the full one.
TEST_F(Data, FoldersKeepTheirTimesWhenLaterBackupsAddFiles) {
    tree.folder("d");
    const std::string changed = tree.file("d/f");
    // Set after the file was made, as making it changed the folder's time. The second backup
    // brings the file again, and writing it changes the restored folder once more, after the
    // folder's own record was read.
    set_time(tree / "d", 86400);
    auto records = back_up_folder("0");
    const auto later = back_up({"I", "O 0", "N", "F " + changed, "N"});
    records.insert(records.end(), later.begin(), later.end());
    restore_below(records);
    EXPECT_EQ(describe_tree(target / tree.root), describe_tree(tree.root));
}

// --- What is sent ---------------------------------------------------------------------------------------------------

TEST_F(Data, BlocksAsTheyTravel) {
    // 102,400 bytes travel as one record in two parts, 65,536 and 36,864. In the sparse case the
    // middle one of three blocks is zeros and is left out, so the second part carries the position
    // 2 * 65,528 = 131,056. That is 0x1FFF0, and stands in front of the data as eight bytes with
    // the highest first.
    tree.file("f", std::string(102'400, 'x'));
    const auto plain = back_up_folder("M");
    const Record* data = find_record(plain, STREAM_FILE_DATA);
    ASSERT_TRUE(data);
    EXPECT_EQ(data->size, 102'400);
    ASSERT_EQ(data->parts.size(), 2u);
    EXPECT_EQ(data->parts[0].size(), 65'536u);
    const Record* digest = find_record(plain, STREAM_MD5_DIGEST);
    ASSERT_TRUE(digest);
    EXPECT_EQ(digest->file_index, data->file_index);
    EXPECT_EQ(digest->data().size(), 16u);

    // Whole blocks of zeros are left out, but never the last one.
    std::string content(3 * 65'528, 'x');
    std::fill(content.begin() + 65'528, content.begin() + 2 * 65'528, 0);
    tree.file("f", content);
    const auto sparse = back_up_folder("s");
    data = find_record(sparse, STREAM_SPARSE_DATA);
    ASSERT_TRUE(data);
    ASSERT_EQ(data->parts.size(), 2u);
    EXPECT_EQ(data->parts[0].substr(0, 9), std::string("\0\0\0\0\0\0\0\0x", 9));
    EXPECT_EQ(data->parts[1].substr(0, 9), std::string("\0\0\0\0\0\x01\xFF\xF0x", 9));
}

TEST_F(Data, EachFileIsFollowedByItsOwnDigest) {
    // The number at the end makes the contents differ and keeps the first file from being empty. A
    // digest that went to the wrong file would then not match.
    for (int i = 0; i < 2000; i++)
        tree.file(std::to_string(i), std::string(static_cast<size_t>(i * 37 % 70'000), 'x') + std::to_string(i));
    link((tree / "7").c_str(), (tree / "link").c_str());
    for (const char* options : {"M", "Ms", "MZ1"}) {
        const auto records = back_up_folder(options);
        // Three records for each of the 2000 files: attributes, data and digest. The second name
        // of file 7 has attributes and a digest but no data, and the folder has attributes alone,
        // so 6003 in all.
        ASSERT_EQ(records.size(), 3 * 2000u + 2 + 1);
        for (size_t i = 1; i < records.size(); i++) {
            const Record& record = records[i];
            // The comparison adds 1 at an attribute record and 0 elsewhere: an index begins with
            // the attributes and stays the same for the data and digest behind them.
            ASSERT_EQ(record.file_index, records[i - 1].file_index + (record.stream == STREAM_UNIX_ATTRIBUTES));
            if (record.stream != STREAM_MD5_DIGEST || records[i - 1].stream == STREAM_UNIX_ATTRIBUTES) continue;
            std::string content;
            if (strchr(options, 'Z')) {
                // Compressed parts can't be compared with a digest of the plain data, so the file
                // is read from the disk instead. Its name stands behind the second space of the
                // attribute record, two records back, and ends at the zero byte.
                const char* name = records[i - 2].parts[0].c_str();
                content = read_file(strchr(strchr(name, ' ') + 1, ' ') + 1);
            } else {
                for (const std::string& part : records[i - 1].parts)
                    content += part.substr(strchr(options, 's') ? 8 : 0);
            }
            char digest[MD5_DIGEST_SIZE];
            digest_data(CRYPTO_DIGEST_MD5, content.data(), static_cast<int32_t>(content.size()), digest);
            ASSERT_EQ(record.data(), std::string(digest, sizeof(digest)));
        }
    }
}

// Where there is no size, nothing tells how many zeros a reader has to put back.
TEST_F(Data, ZerosFromAFifoAreSaved) {
    mkfifo((tree / "fifo").c_str(), 0600);
    // On another thread, because opening a fifo for writing waits until the job opens it for
    // reading.
    auto writer = std::async(std::launch::async, [&] { std::ofstream(tree / "fifo") << std::string(100'000, 0); });
    const auto records = back_up({"I", "O rs", "N", "F " + tree / "fifo", "N"});
    writer.get();
    size_t length = 0;
    // Each part begins with eight bytes of position, which are no data of the fifo. Had a block of
    // zeros been left out, the sum would be too small.
    for (const std::string& part : find_record(records, STREAM_SPARSE_DATA)->parts) length += part.size() - 8;
    EXPECT_EQ(length, 100'000u);
}

TEST_F(Data, OptionsChooseFilesAndWhatIsDoneToThem) {
    for (const char* name : {"a/b", "a/skipped", "cache"}) tree.folder(name);
    for (const char* name : {"a/b/text.txt", "a/b/photo.JPG", "a/b/core.123", "a/skipped/x", "cache/.nobackup"}) {
        tree.file(name, std::string(1000, 'x'));
    }
    // The first block of options that matches a file decides. Case doesn't matter in the first
    // two, so SKIPPED meets "skipped" and *.jpg meets "photo.JPG", which travels plain while the
    // text file is compressed. The folder "cache" is missing altogether because of the .nobackup
    // in it. P2 takes two parts off the front of a name, which leaves "/a/b/text.txt"; the root
    // itself keeps its full name.
    const auto records = back_up({"I", "Z .nobackup", "O ei", "WD */SKIPPED", "RF /core\\.[0-9]+$", "N", // left out
                                  "O iP2:", "WF *.jpg", "N",                                             // as it is
                                  "O Z6P2:", "N",                                                        // the rest
                                  "F " + tree.root, "N", "E", "F *.tmp", "N"});
    EXPECT_THAT(names_of(records), testing::UnorderedElementsAre("3 /a/b/text.txt", "3 /a/b/photo.JPG", "5 /a/",
                                                                 "5 /a/b/", "5 " + tree.root + "/"));
    int compressed = 0, plain = 0;
    for (const Record& record : records) {
        compressed += record.stream == STREAM_GZIP_DATA;
        plain += record.stream == STREAM_FILE_DATA;
    }
    EXPECT_EQ(compressed, 1);
    EXPECT_EQ(plain, 1);
}

TEST_F(Data, AHardLinkWhoseFirstNameIsLeftOutBringsItsData) {
    tree.folder("d");
    tree.file("1.tmp", "the data");
    link((tree / "1.tmp").c_str(), (tree / "2").c_str());
    link((tree / "1.tmp").c_str(), (tree / "3").c_str());
    const auto records = back_up({"I", "O eM", "WF *.tmp", "N", "O M", "N", "F " + tree.root, "N"});
    restore_below(records);
    EXPECT_EQ(read_file(target / tree.root + "/2"), "the data");
    // One of the two names brings the data and the other is restored as a link to it, whichever is
    // met first, so both must lead to the same inode.
    EXPECT_EQ(status_of(target / tree.root + "/2").st_ino, status_of(target / tree.root + "/3").st_ino);
}

TEST_F(Data, AccurateJobsTellWhatIsGone) {
    const std::string kept = tree.file("kept");
    // The director's list of what the last job knew holds two files, and BNET_EOD ends it. "kept"
    // is still there and doesn't come again. "gone" isn't found and comes as a record of type 23.
    // The folder isn't on the list and is sent as new.
    auto prepare = [&](Director& director) {
        using namespace std::string_literals;
        director.peer->send("level = accurate_incremental");
        director.peer->send("accurate files=2");
        const std::string packet = "A A IGk B A A A E A A A A A A A C";
        director.peer->send(kept + "\0"s + packet + "\0\0" + "0\0"s);
        director.peer->send(tree / "gone" + "\0"s + packet + "\0\0" + "0\0"s);
        director.peer->signal(BNET_EOD);
    };
    const auto records = back_up({"I", "O Cs:", "N", "F " + tree.root, "N"}, prepare);
    EXPECT_THAT(end, StartsWith(ENDED_WELL));
    EXPECT_THAT(names_of(records), ElementsAre("5 " + tree.root + "/", "23 " + tree / "gone"));
}

// --- Files that don't hold still ------------------------------------------------------------------------------------

TEST_F(Data, FilesMayShrinkGrowAndVanishMeanwhile) {
    const std::string content(8'000'000, 'x'); // more than all buffers on the way
    const std::string shrinks = tree.file("shrinks", content), grows = tree.file("grows", content);
    const std::string goes = tree.file("goes", content), gone = tree.file("gone", "x");
    // A record of type 7 takes a file back under the same index, and the next attempt gets a new
    // one. So "shrinks" has 1 and then 2, "grows" 3 and "goes" 4, which is what the callback goes
    // by and why JobFiles is 4.
    const auto records = back_up({"I", "O M", "N", "F " + shrinks, "F " + grows, "F " + goes, "F " + gone, "N"}, {},
                                 [&](const Record& record) {
                                     if (record.stream != STREAM_FILE_DATA) return;
                                     if (record.file_index == 1) truncate(shrinks.c_str(), 70'000);
                                     if (record.file_index == 3)
                                         std::ofstream(grows, std::ios::app) << std::string(1'000'000, 'y');
                                     if (record.file_index == 4) {
                                         unlink(goes.c_str());
                                         unlink(gone.c_str());
                                     }
                                 });
    EXPECT_THAT(end, StartsWith("2800 End Job TermCode=84 JobFiles=4 "));
    EXPECT_THAT(names_of(records),
                ElementsAre("3 " + shrinks, "7 " + shrinks, "3 " + shrinks, "3 " + grows, "3 " + goes));
    EXPECT_THAT(messages, Contains(HasSubstr("Could not stat \"" + gone + "\": ERR=No such file")));
    std::vector<size_t> lengths;
    for (const Record& record : records) {
        if (record.stream == STREAM_FILE_DATA) lengths.push_back(record.data().size());
    }
    // The first attempt breaks off short and the second brings the 70,000 bytes that are left.
    // "grows" ends at the size it had when it was opened, without the added million. "goes" is
    // read to its end through the open descriptor, although its name has been removed.
    EXPECT_THAT(lengths, ElementsAre(testing::Lt(content.size()), 70'000, content.size(), content.size()));
}

TEST_F(Data, AFileThatAnotherHostReplacesIsOpenedAgain) {
    struct {
        const char* options; // with "A" and "X" the attributes are asked for first
        std::vector<std::string> names;
    } cases[] = {{"M", {"3 ", "7 ", "3 "}}, {"MZ1", {"3 ", "7 ", "3 "}}, {"MAX", {"3 "}}};
    // With "A" and "X" the stale handle shows before anything has been sent, so nothing has to be
    // taken back. Otherwise the attributes of the old file are already on their way when the read
    // fails, and 7 and a second 3 follow.
    for (auto& [options, names] : cases) {
        const std::string name = tree.file("replaced", "old");
        tree.file("replaced.new", "of another host");
        replaced_file = name;
        const auto records = back_up({"I", std::string("O ") + options, "N", "F " + name, "N"});
        EXPECT_THAT(end, HasSubstr(" Errors=0 ")) << options;
        EXPECT_THAT(messages, testing::Not(Contains(HasSubstr("Stale")))) << options;
        for (std::string& each : names) each += name;
        EXPECT_EQ(names_of(records), names) << options;
        restore_below(records);
        EXPECT_EQ(read_file(target / name), "of another host") << options;
    }
}

TEST_F(Data, AFileThatIsEmptyForAMomentIsReadAgain) {
    for (const char* options : {"M", "MsZ1"}) {
        // The first read cuts the file to nothing, and the waiting of that same thread brings the
        // new data. A reader that took the empty file as it was would restore nothing here.
        const std::string name = tree.file("rewritten", "written once");
        rewritten_file = name;
        const auto records = back_up({"I", std::string("O ") + options, "N", "F " + name, "N"});
        EXPECT_THAT(end, HasSubstr(" Errors=0 ")) << options;
        restore_below(records);
        EXPECT_EQ(read_file(target / name), "written anew") << options;
    }
}

// Whoever holds his own files under a lease makes each open wait: only one such time may pass, for all of them.
TEST_F(Data, FilesUnderALeaseAreWaitedForTogether) {
    // The kernel announces a wanted lease by SIGIO, which would end the process if it weren't
    // ignored.
    signal(SIGIO, SIG_IGN);
    std::vector<int> held;
    for (const char* name : {"a", "b", "c"}) {
        held.push_back(open(tree.file(name).c_str(), O_RDWR | O_CLOEXEC));
        if (fcntl(held.back(), F_SETLEASE, F_WRLCK) != 0) GTEST_SKIP() << "no leases on this file system";
    }
    link((tree / "a").c_str(), (tree / "another name").c_str());
    std::atomic<bool> over = false;
    // While someone waits for the file, F_GETLEASE names what the lease has to become and no
    // longer F_WRLCK. The leases are given up by the closing when all three files are wanted at
    // the same time. A job that waited for one after the other would sit out the break time at the
    // first.
    auto holder = std::async(std::launch::async, [&] { // gives nothing back before all are wanted
        const auto wanted = [](int file) { return fcntl(file, F_GETLEASE) != F_WRLCK; };
        while (!over && !std::all_of(held.begin(), held.end(), wanted)) usleep(1000);
        for (int file : held) close(file);
    });
    int longest = 45;
    std::ifstream("/proc/sys/fs/lease-break-time") >> longest;
    const time_t start = time(nullptr);
    const auto records = back_up_folder("M");
    EXPECT_LT(time(nullptr) - start, longest);
    // Lets the holder end even if the job never asked for all of the files; holder.get() would
    // otherwise wait for good.
    over = true;
    holder.get();
    EXPECT_THAT(end, HasSubstr(" Errors=0 "));
    restore_below(records);
    EXPECT_EQ(describe_tree(target / tree.root), describe_tree(tree.root));
}

// Takes the calling thread's rights away, and with them those of the connections that it opens.
struct AsNobody {
    // The raw call changes the calling thread alone, where the library's setresuid changes the
    // whole process. Only the effective user is set. The real and the saved one, given as -1, stay
    // as they were, and that lets the destructor go back to 0.
    AsNobody() { syscall(SYS_setresuid, -1, 65534, -1); }
    ~AsNobody() { syscall(SYS_setresuid, -1, 0, -1); }
};

TEST_F(Data, WhatCannotBeSavedIsNamed) {
    tree.file("secret");
    tree.folder("closed");
    tree.file("open");
    chmod(tree.root.c_str(), 0755);
    chmod((tree / "secret").c_str(), 0);
    chmod((tree / "closed").c_str(), 0);
    chmod(tree.file("two\nlines").c_str(), 0);
    sockaddr_un address{AF_UNIX, ""};
    strcpy(address.sun_path, (tree / "socket").c_str());
    int socket = ::socket(AF_UNIX, SOCK_STREAM, 0);
    ASSERT_EQ(bind(socket, reinterpret_cast<sockaddr*>(&address), sizeof(address)), 0);
    std::vector<Record> records;
    {
        AsNobody rights;
        records = back_up_folder("M");
    }
    close(socket);
    chmod((tree / "closed").c_str(), 0700);
    EXPECT_THAT(end, StartsWith("2800 End Job TermCode=84 "));
    // Three errors: the two files that can't be opened and the folder. The socket is mentioned
    // without being counted. The newline in a name appears in the message as a backslash and an n,
    // so one message stays one line.
    EXPECT_THAT(end, HasSubstr(" Errors=3 "));
    EXPECT_THAT(messages, Contains(HasSubstr("Cannot open \"" + tree / "two\\nlines\": ERR=Permission denied")));
    EXPECT_THAT(messages, Contains(HasSubstr("Cannot open \"" + tree / "secret" + "\": ERR=Permission denied")));
    EXPECT_THAT(messages, Contains(HasSubstr("Could not open directory \"" + tree / "closed" + "\": ERR=Permission")));
    EXPECT_THAT(messages, Contains(HasSubstr("Socket file skipped: " + tree / "socket")));
    EXPECT_THAT(names_of(records), ElementsAre("3 " + tree / "open", "5 " + tree.root + "/"));
}

// Neither a restore nor the next accurate job may take what could be read for the file.
TEST_F(Data, AFileThatCannotBeReadToItsEndIsTakenBack) {
    struct {
        // The first two files fail at their first byte. In the third the reading starts well and
        // fails on the way, after part of the data may have been sent.
        size_t size;
        off_t bad_from;
    } files[] = {{100, 0}, {300'000, 0}, {300'000, 100'000}};
    for (const auto& file : files) {
        const std::string bad = tree.file("bad", std::string(file.size, 'x'));
        bad_file = status_of(bad).st_ino;
        bad_from = file.bad_from;
        for (const char* options : {"M", "MsZ1"}) {
            const auto records =
                back_up({"I", std::string("O ") + options, "N", "F " + bad, "F " + tree.file("good"), "N"});
            EXPECT_THAT(end, StartsWith("2800 End Job TermCode=84 JobFiles=2 "));
            EXPECT_THAT(messages, Contains(HasSubstr("Read error on file " + bad + ". ERR=Input/output error")));
            EXPECT_THAT(names_of(records), ElementsAre("3 " + bad, "7 " + bad, "3 " + tree / "good"));
            int digests = 0;
            for (const Record& record : records) {
                // The indexes are added up: the file taken back has 1 and "good" has 2, so a
                // digest for the bad file would make the sum larger.
                if (record.stream == STREAM_MD5_DIGEST) digests += record.file_index;
            }
            EXPECT_EQ(digests, 2) << "only that of the second file";
        }
        // An inode number may be used again by a later file, which would then seem bad.
        bad_file = 0;
    }
}

// Otherwise it would be in no backup until the next Full.
TEST_F(Data, WhatAJobCouldNotReadTheNextOneSaves) {
    const std::string bad = tree.file("bad"), fine = tree.file("fine"), mount = target / "mount";
    bad_file = status_of(bad).st_ino;
    bad_from = 0;
    const std::vector<std::string> fileset = {"I", "O 0", "N", "F " + bad, "F " + fine, "F " + mount, "N"};
    EXPECT_THAT(names_of(back_up(fileset)), ElementsAre("3 " + bad, "7 " + bad, "3 " + fine));
    EXPECT_THAT(messages, Contains(HasSubstr("Could not stat \"" + mount)));

    // Each job has missed what it still can't read, and tells the one that builds on it.
    target.folder("mount");
    target.file("mount/old");
    // make_incremental moves the time of the last job 100 seconds ahead, so by their times alone
    // "fine" and "mount/old" are both too old. "mount/old" comes all the same, since the first job
    // couldn't reach its folder. In the third job only the file that has failed twice is left.
    EXPECT_THAT(names_of(back_up(fileset, make_incremental)),
                ElementsAre("3 " + bad, "7 " + bad, "3 " + mount + "/old", "5 " + mount + "/"));
    bad_file = 0;
    EXPECT_THAT(names_of(back_up(fileset, make_incremental)), ElementsAre("3 " + bad));
}

// --- Restores that fail ---------------------------------------------------------------------------------------------

namespace {

// The attribute record of a regular file.
Record attributes(const std::string& name, int index = 1, const char* data_stream = "C", const char* size = "E") {
    using namespace std::string_literals;
    // The record is the index, the type 3 and the name, then the packet, with zero bytes in
    // between. `size` and `data_stream` are put in as encoded text: "E" is the size of "data", and
    // the stream has to fit the data record behind it, such as "C" for plain and "E" for
    // compressed data.
    const std::string packet = "A A IGk B A A A "s + size + " A A A A A A A " + data_stream;
    return {
        index, STREAM_UNIX_ATTRIBUTES, 0, {std::to_string(index) + " 3 " + name + "\0"s + packet + "\0\0\0"s + "0\0"s}};
}

std::string compressed(std::string data) {
    std::string result(data.size() + 100, 0);
    // `length` goes in as the room there is and comes back as what was used, so the buffer is cut
    // to it. The 100 extra bytes are for short data, which can grow when compressed.
    int length = static_cast<int>(result.size());
    Zdeflate(data.data(), static_cast<int>(data.size()), result.data(), length);
    return result.substr(0, static_cast<size_t>(length));
}

} // namespace

TEST_F(Data, DamagedRecordsFailTheRestoreAndSayWhy) {
    // Seven bytes are one too few for the eight of a position. Ten million zeros compress to very
    // little and come out far beyond one block. The string of \xFF is split from "data" because a
    // hex escape would swallow the d and the a as further digits. After damaged data the job goes
    // on to the good file, after unreadable attributes it doesn't.
    struct {
        std::vector<Record> records; // in front of a good file
        const char* message;
        bool goes_on;
    } cases[] = {
        {{attributes("/f", 1, "H"), {1, STREAM_SPARSE_GZIP_DATA, 4, {"1234567"}}}, "too short for its position", true},
        {{attributes("/f", 1, "E"), {1, STREAM_GZIP_DATA, 4, {"no zlib stream"}}},
         "Uncompression error on file ",
         true},
        {{attributes("/f", 1, "E"), {1, STREAM_GZIP_DATA, 4, {compressed(std::string(10'000'000, 0))}}},
         "Uncompression error on file ",
         true},
        {{attributes("/f", 1, "G"),
          {1,
           STREAM_SPARSE_DATA,
           4,
           {"\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF"
            "data"}}},
         "Seek to ",
         true},
        {{{1, STREAM_UNIX_ATTRIBUTES, 0, {"1 3 /f and no status"}}}, "Error scanning attributes", false},
        {{{1, STREAM_UNIX_ATTRIBUTES, 0, {""}}}, "Error scanning attributes", false},
    };
    for (auto& row : cases) {
        SCOPED_TRACE(row.message);
        row.records.push_back(attributes("/good", 2));
        row.records.push_back({2, STREAM_FILE_DATA, 4, {"data"}});
        restore_below(row.records);
        EXPECT_THAT(end, StartsWith(row.goes_on ? FAILED : FAILED_FOR_GOOD));
        EXPECT_THAT(messages, Contains(HasSubstr(row.message)));
        EXPECT_EQ(read_file(target / "good"), row.goes_on ? "data" : "");
        // Removed, so that the next case can't find the good file of this one.
        unlink((target / "good").c_str());
    }
}

// Small files are made by several threads, which leave all that is out of the way to the job's own.
TEST_F(Data, SmallFilesGetAroundWhatStandsInTheirWay) {
    std::vector<Record> records;
    auto add = [&](const std::string& name, const std::string& data, bool is_compressed = false) {
        // The index is taken from the number of records so far. It skips a number after each file
        // with data, but it rises, which is enough for these records.
        const int index = static_cast<int>(records.size()) + 1;
        records.push_back(attributes(name, index, is_compressed ? "E" : "C"));
        if (data.empty()) return;
        records.push_back(
            {index, is_compressed ? STREAM_GZIP_DATA : STREAM_FILE_DATA, 4, {is_compressed ? compressed(data) : data}});
    };
    constexpr int folders = 6, files = 250; // more than a thread gets at once
    // 1500 files in six folders: number 251 is "/1/1", every fiftieth says "old!" and every third
    // is compressed. The next loop sends a second version of 30 of them.
    for (int i = 0; i < folders * files; i++) {
        add("/" + std::to_string(i / files) + "/" + std::to_string(i % files), i % 50 == 0 ? "old!" : "data",
            i % 3 == 0);
    }
    for (int i = 0; i < folders * files; i += 50) { // a name of which two file lines of a backup have brought a version
        add("/" + std::to_string(i / files) + "/" + std::to_string(i % files), "new!");
    }
    for (int i = 0; i < 100; i++) { // the same, but the later one is none for those threads
        const std::string name = "/0/" + std::to_string(i + 3);
        add(name, "new?");
        const int index = static_cast<int>(records.size()) + 1;
        records.push_back(attributes(name, index, "E"));
        // The compressed data come in two parts, which keeps this version out of the hands of the
        // threads. The one before it, "new?", may still be with them and must not be written over
        // this one.
        records.push_back({index, STREAM_GZIP_DATA, 4, {compressed("ne"), compressed("w!")}});
    }
    // The length of the name tells the two kinds apart: "/0/short" has eight characters, and those
    // with ", compressed" have more. The attributes announce four bytes, so two are too few and 13
    // too many.
    for (const char* name : {"/0/short", "/0/short, compressed"}) add(name, "da", strlen(name) > 8);
    for (const char* name : {"/0/long", "/0/long, compressed"}) add(name, "data and more", strlen(name) > 8);
    add("/0/empty", "");
    target.folder("0");
    // A folder that holds something can't give way to the file "1/1". The file "0/1" and the link
    // "0/2" can be replaced.
    target.folder("1/1/somebody's");
    target.file("0/1", "in the way");
    ASSERT_EQ(symlink("1", (target / "0/2").c_str()), 0);
    restore_below(records);
    EXPECT_THAT(end, StartsWith(FAILED));
    // 1500 files, 30 second versions, 200 records of the third loop and the last five make 1735.
    // The five errors are the folder in the way and the four files of the wrong length.
    EXPECT_THAT(end, HasSubstr(" JobFiles=" + std::to_string(folders * files + folders * files / 50 + 200 + 5) + " "));
    EXPECT_THAT(end, HasSubstr(" Errors=5 "));
    EXPECT_THAT(messages, Contains(HasSubstr(target / "1/1 already exists and could not be replaced")));
    for (const std::string kind : {"", ", compressed"}) {
        const std::string is_wrong = kind + " not correct. Original 4, restored ";
        EXPECT_THAT(messages, Contains(HasSubstr(target / "0/short" + is_wrong + "2.")));
        EXPECT_THAT(messages, Contains(HasSubstr(target / "0/long" + is_wrong + "13.")));
        EXPECT_EQ(read_file(target / "0/long" + kind), "data and more");
    }
    for (int i = 0; i < folders * files; i++) {
        const std::string name = std::to_string(i / files) + "/" + std::to_string(i % files);
        if (name != "1/1") {
            ASSERT_EQ(read_file(target / name), i % 50 == 0 || (i >= 3 && i < 103) ? "new!" : "data") << name;
        }
    }
    EXPECT_TRUE(S_ISREG(status_of(target / "0/2").st_mode)) << "written through a link";
}

// Nothing takes the place of a file before all of it is there: a small one is kept in memory until then, a large one written
// beside it.
TEST_F(Data, ABrokenOffRestoreLeavesTheFileThatItWasAboutToReplace) {
    target.file("f", "of before");
    const auto expect_live_file = [&](const char* message) {
        EXPECT_THAT(end, testing::Not(StartsWith(ENDED_WELL)));
        EXPECT_THAT(messages, Contains(HasSubstr(message + target / "f")));
        EXPECT_EQ(read_file(target / "f"), "of before");
    };
    const struct {
        const char* size; // as it stands in the record
        std::string data;
    } files[] = {{"E", "data"}, {"wAA", std::string(196'608, 'x')}};
    for (const auto& file : files) {
        SCOPED_TRACE(file.size);
        const struct {
            // Without the signal the storage daemon just hangs up; with it the data end in order
            // but too early. The third case has all of the data and still nothing says that the
            // file is complete, so the old one stays.
            std::string data;
            bool is_volume_damaged;
        } cases[] = {{"da", false}, {"da", true}, {file.data, true}}; // it may have had a list behind its data
        for (const auto& row : cases) {
            break_off({attributes("/f", 1, "C", file.size), {1, STREAM_FILE_DATA, 4, {row.data}}}, [&](Peer& client) {
                if (row.is_volume_damaged) client.signal(BNET_EOD);
            });
            expect_live_file("Not restored, since it isn't whole: ");
        }
    }
    // A storage daemon may be told to go on behind what is damaged.
    const std::vector<Record> next = {attributes("/next", 2), {2, STREAM_FILE_DATA, 4, {"data"}}};
    // Here the next file follows instead of a broken connection. It must be restored, while "f"
    // keeps its old content both when data are missing and when they can't be uncompressed.
    restore_below({attributes("/f", 1, "C", "wAA"), {1, STREAM_FILE_DATA, 4, {"da"}}, next[0], next[1]});
    expect_live_file("Not restored, since it isn't whole: ");
    restore_below({attributes("/f", 1, "E", "wAA"), {1, STREAM_GZIP_DATA, 4, {"no zlib stream"}}, next[0], next[1]});
    expect_live_file("Uncompression error on file ");
    EXPECT_EQ(read_file(target / "next"), "data");
    // The three are the root, "f" and "next", so the file written beside the old one has been
    // removed.
    EXPECT_EQ(describe_tree(target.root).size(), 3u) << "something is left over";
}

TEST_F(Data, AFullDiskFailsTheRestoreAndSaysWhy) {
    const struct {
        const char* size; // as it stands in the record: large files are written on another thread
        int pieces;
        const char* live;
    } cases[] = {{"E", 50, ""}, {"LcbA", 50, ""}, {"Ek+A", 20, ""}, {"Ek+A", 20, "of before"}};
    rlimit before, limit;
    getrlimit(RLIMIT_FSIZE, &before);
    // A limit on the file size plays the full disk. Fifty pieces of 60,000 bytes are 3,000,000 and
    // twenty are 1,200,000, both above it. SIGXFSZ has to be ignored, as it would end the process
    // before the write could report "File too large".
    limit = {1'000'000, before.rlim_max};
    signal(SIGXFSZ, SIG_IGN);
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::Message() << row.size << " " << row.live);
        if (*row.live) target.file("large", row.live);
        std::vector<Record> records = {attributes("/large", 1, "C", row.size),
                                       {1, STREAM_FILE_DATA, 4, {}},
                                       attributes("/good", 2),
                                       {2, STREAM_FILE_DATA, 4, {"data"}}};
        for (int i = 0; i < row.pieces; i++) records[1].parts.push_back(std::string(60'000, 'x'));
        // The limit holds for the whole process, so it is set just for the restore and lifted
        // before anything else is checked.
        setrlimit(RLIMIT_FSIZE, &limit);
        restore_below(records);
        setrlimit(RLIMIT_FSIZE, &before);
        EXPECT_THAT(end, StartsWith(FAILED));
        EXPECT_THAT(messages, Contains(testing::AllOf(HasSubstr(target / "large"), HasSubstr("File too large"))));
        EXPECT_EQ(std::filesystem::exists(target / "large") ? read_file(target / "large") : "", row.live)
            << "a restore of what is missing would leave it so";
        EXPECT_EQ(read_file(target / "good"), "data");
    }
}

TEST_F(Data, ADiskThatLosesDataFailsTheRestore) {
    for (const Disk way : {Disk::fails, Disk::stops}) {
        disk = way;
        restore_below({attributes("/f"), {1, STREAM_FILE_DATA, 4, {"data"}}});
        // Put back before the checks, so that the second round and later tests begin with a
        // working disk.
        disk = Disk::works;
        EXPECT_THAT(end, StartsWith(FAILED));
        EXPECT_THAT(messages, Contains(testing::AllOf(HasSubstr(target.root), HasSubstr("has lost data"))));
    }
}

TEST_F(Data, ARenamedFileStaysWhereTheRulesPutIt) {
    // The rule puts the target in front of each name. "/a" with twenty "/.." behind it would climb
    // from there to the root and on to the live file; steps beyond the root stay at the root. The
    // dots have to be resolved before the rule is applied, which puts the file below the target.
    const std::string rule = "regexwhere=!^!" + target.root + "!";
    tree.folder("live");
    const std::string victim = tree.file("live/passwd", "live");
    std::string climbing = "/a";
    for (int i = 0; i < 20; i++) climbing += "/..";
    restore({attributes(climbing + victim), {1, STREAM_FILE_DATA, 4, {"evil"}}}, rule);
    EXPECT_EQ(read_file(victim), "live");
    EXPECT_EQ(read_file(target / victim), "evil") << "it belongs here";

    // An older backup knows a link, a newer one a folder of that name.
    using namespace std::string_literals;
    Record link = attributes("/etc");
    // Type 4 is the link, with the folder "live" as its target. If it stayed in place, the second
    // record would be written through it into "live/passwd"; it must become a folder instead.
    link.parts[0] = "1 4 /etc\0"s + "A A KH/ B A A A A A A A A A A A A\0"s + tree / "live" + "\0\0"s + "0\0"s;
    restore({link, attributes("/etc/passwd", 2), {2, STREAM_FILE_DATA, 4, {"evil"}}}, rule);
    EXPECT_EQ(read_file(victim), "live");
    EXPECT_EQ(read_file(target / "etc/passwd"), "evil");
}

TEST_F(Data, SeveralStorageDaemonsServeOneRestore) {
    StorageDaemon storages[2];
    Director director;
    target.folder("in the way"); // a file that can't be restored keeps nothing else back
    director.set_up_job(32, "several.1");
    for (int i = 0; i < 2; i++) {
        const std::string name = "/from" + std::to_string(i);
        // The future is destroyed at the end of each round and waits there for its thread, so the
        // references to `name` and `i` stay good as long as they are used.
        auto session = std::async(std::launch::async, [&] {
            storages[i].take_job("NEW-KEY")->serve_restore(
                {attributes("/in the way"), attributes(name, 2), {2, STREAM_FILE_DATA, 4, {"data"}}});
        });
        EXPECT_EQ(director.ask("storage address=127.0.0.1 port=" + std::to_string(storages[i].port) +
                               " ssl=0 Authorization=NEW-KEY\n"),
                  "2000 OK storage\n");
        EXPECT_EQ(director.ask("restore files=1 replace=a prelinks=0 pluginoptions= where=" + target.root + "\n"),
                  "2000 OK restore\n");
        // This answer comes when one storage daemon has delivered its part, and the job stays open
        // for the next. It ends with "endrestore".
        EXPECT_EQ(director.answer(), "2000 OK storage end\n");
        EXPECT_EQ(read_file(target / name), "data");
    }
    director.peer->send("endrestore");
    // Two files from each of the two storage daemons make four. The folder "in the way" is met
    // both times, so the job ends as failed although the other files have arrived.
    EXPECT_THAT(director.end_line(), StartsWith("2800 End Job TermCode=69 JobFiles=4 "));
}
