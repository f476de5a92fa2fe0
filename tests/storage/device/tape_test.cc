// Tapes without a drive: the virtual tape with its file, and whole jobs on it.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/syscall.h>

#include "storage/device/vtape.h"
#include "support/sd_jobs.h"

using namespace sd_harness;
using testing::ElementsAre;
using testing::HasSubstr;
namespace fs = std::filesystem;

// A virtual tape ends where it is written: so often the drive refuses that.
static std::atomic<int> refusals = 0;
// Defined in the program itself, this takes the place of the C library's function for the code
// linked with it. The real work goes through the system call, as a call by name would end up here
// again. Each refusal uses up one of the count, so a test can see afterwards whether all of them
// were met.
extern "C" int ftruncate(int fd, off_t size) noexcept {
    if (refusals <= 0) return static_cast<int>(syscall(SYS_ftruncate, fd, size));
    refusals--;
    errno = EIO;
    return -1;
}

// Null if no device has this name, or if the one that has it isn't a virtual tape.
static vtape* tape_device(const std::string& name) {
    for (DEVRES* res = next_device(nullptr); res; res = next_device(res)) {
        if (res->hdr.name == name) return dynamic_cast<vtape*>(res->dev);
    }
    return nullptr;
}

// The first bytes of the value as they lie in memory: on a little-endian machine number(6, 4) is
// 06 00 00 00. A size above 8 would read past the value.
static std::string number(uint64 value, size_t size) {
    return std::string(reinterpret_cast<const char*>(&value), size);
}
// A mark is 20 bytes: a length of zero, which tells it from a block, then the file offsets of the
// marks before and after it. An offset of 0 stands for none, or, as `previous`, for the mark at
// the very start.
static std::string mark(uint64 previous, uint64 next) {
    return number(0, 4) + number(previous, 8) + number(next, 8);
}
static std::string block(const std::string& data) {
    return number(data.size(), 4) + data;
}

// One daemon serves all tests, with four devices on the same file, so what one drive wrote can be
// read by another, but they can't have it open together. Each test begins with an empty file and
// must leave the daemon idle.
class Tape : public testing::Test {
protected:
    static void SetUpTestSuite() {
        const std::string items = "Media Type = Disk; Device Type = vtape; LabelMedia = yes; AlwaysOpen = no\n"
                                  "  Maximum Concurrent Jobs = 9; Maximum Open Wait = 0; Maximum Rewind Wait = 0\n"
                                  "  Maximum Block Size = 20480; Maximum File Size = 100000; ";
        std::string resources;
        // The last two lack abilities that the first two have, so the daemon must find its place
        // on the tape by other operations.
        const std::pair<const char*, const char*> devices[] = {
            {"drive", ""},
            {"bare", ""},
            {"slow", "Hardware End of Medium = no; Fast Forward Space File = no; Use Mtiocget = no"},
            {"spacing", "Hardware End of Medium = no; Block Positioning = no"},
        };
        for (const auto& [name, more] : devices) {
            resources +=
                std::string("Device { Name = ") + name + "; Archive Device = FOLDER/tape; " + items + more + "}\n";
        }
        start_storage_daemon("", resources);
    }
    void SetUp() override { write_file(path(), ""); }
    void TearDown() override { EXPECT_TRUE(daemon_is_idle()); }
    static std::string path() { return folder + "/tape"; }
    static void expect_back(Catalog& catalog, const std::string& job, const Records& sent, Ranges wanted,
                            const std::string& device) {
        Restore restore(catalog, catalog.bootstrap(job, wanted), device);
        Records expected;
        for (const Piece& piece : sent) {
            // Ranges include both ends. They must ascend and not overlap, or a piece would be
            // expected twice or in the wrong order.
            for (auto [first, last] : wanted) {
                if (uint32_t(piece.index) >= first && uint32_t(piece.index) <= last) expected.push_back(piece);
            }
        }
        EXPECT_TRUE(restore.fetch() == expected) << job << " on " << device;
        EXPECT_TRUE(restore.is_flawless()) << restore.end << testing::PrintToString(restore.messages);
    }
};

// --- The virtual tape by itself -------------------------------------------------------------------------------------

// As the code above a driver uses it. An operation answers 0 or its error number.
class Drive {
public:
    // `tape` is declared last but has its initial value before this body runs.
    Drive() { EXPECT_GE(tape->d_open(tape->archive_name(), O_RDWR), 0) << strerror(errno); }
    ~Drive() { tape->d_close(0); }
    int op(short code, int count = 1) {
        mtop request{code, count};
        return tape->d_ioctl(0, MTIOCTOP, &request) == 0 ? 0 : errno;
    }
    int write(const std::string& data) {
        return tape->d_write(0, data.data(), data.size()) == static_cast<ssize_t>(data.size()) ? 0 : errno;
    }
    // A block, "" for a mark or the end of the data, else the error's text.
    std::string read(size_t longest = 100) {
        std::string data(longest, 0);
        const ssize_t length = tape->d_read(0, data.data(), longest);
        return length < 0 ? strerror(errno) : data.substr(0, static_cast<size_t>(length));
    }
    std::pair<int, int> position() {
        mtget status;
        tape->d_ioctl(0, MTIOCGET, &status);
        return {status.mt_fileno, status.mt_blkno};
    }
    vtape* tape = tape_device("bare");
};
using Position = std::pair<int, int>;

TEST_F(Tape, FileByteByByte) {
    const std::string data(64512, 'x');
    {
        Drive drive;
        // Opening an empty file is enough to write the first mark.
        EXPECT_EQ(read_file(path()), mark(0, 0));
        EXPECT_EQ(drive.write(data), 0);
        EXPECT_EQ(drive.op(MTWEOF), 0);
        // The next mark is at 20 + 4 + 64512 = 64536, and the first one has been updated to point
        // there.
        EXPECT_EQ(read_file(path()), mark(0, 64536) + block(data) + mark(0, 0));
        EXPECT_EQ(drive.write("second"), 0);
    } // closing writes the mark that is missing
    // The last mark is at 64536 + 20 + 4 + 6 = 64566. It points back to 64536, whose own link
    // forward was 0 until now.
    EXPECT_EQ(read_file(path()), mark(0, 64536) + block(data) + mark(0, 64566) + block("second") + mark(64536, 0));
    Drive drive;
    drive.write("new"); // what followed is gone
    // The first mark's link is 0 again, as the mark it led to is gone. The drive is still open, so
    // no closing mark follows the block.
    EXPECT_EQ(read_file(path()), mark(0, 0) + block("new"));
}

TEST_F(Tape, MovesAsADriveDoes) {
    Drive drive;
    for (const char* data : {"a", "b"}) drive.write(data);
    drive.op(MTWEOF);
    for (const char* data : {"c", "d", "e"}) drive.write(data);
    drive.op(MTREW);
    std::vector<std::string> read;
    for (int i = 0; i < 9; i++) read.push_back(drive.read());
    // Rewinding after a write has added the closing mark. The first two empty reads are the marks,
    // the third is the end of the data, and only a read beyond that fails.
    EXPECT_THAT(read, ElementsAre("a", "b", "", "c", "d", "e", "", "", strerror(EIO)));

    // Each step starts where the read of the step before left the tape. After "c" is read at {1,
    // 0}, for instance, MTFSR passes "d" and arrives at {1, 2}, before "e". Going back over a mark
    // leaves the block number unknown, which is -1, and a failed move still goes as far as it can.
    const struct {
        short operation;
        int count, error;
        Position position;
        const char* next; // what is read then
    } steps[] = {
        {MTREW, 1, 0, {0, 0}, "a"},
        {MTFSF, 1, 0, {1, 0}, "c"},
        {MTFSR, 1, 0, {1, 2}, "e"},
        {MTBSR, 1, 0, {1, 2}, "e"},
        {MTBSF, 1, 0, {0, -1}, ""},
        {MTBSF, 2, EIO, {0, 0}, "a"},
        {MTFSF, 2, 0, {2, 0}, ""},
        {MTBSF, 2, 0, {0, -1}, ""},
        {MTFSR, 9, EIO, {2, 0}, ""},
        {MTBSF, 1, 0, {1, -1}, ""},
        {MTBSR, 1, EIO, {1, -1}, ""},
        {MTEOM, 1, 0, {2, -1}, strerror(EIO)},
        {MTFSF, 1, EIO, {2, -1}, strerror(EIO)},
        {MTBSFM, 1, EIO, {2, -1}, strerror(EIO)},
        {MTSETPART + 9, 1, ENOTTY, {2, -1}, strerror(EIO)},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE("operation " + std::to_string(step.operation) + " " + std::to_string(step.count));
        EXPECT_EQ(drive.op(step.operation, step.count), step.error);
        EXPECT_EQ(drive.position(), step.position);
        EXPECT_EQ(drive.read(), step.next);
    }
    drive.op(MTREW);
    drive.op(MTFSR, 1);
    EXPECT_EQ(drive.read(0), strerror(ENOMEM)); // it doesn't fit, and is passed
    EXPECT_EQ(drive.read(), "");
    // The tape stands behind the first file's mark here, and yet everything is erased, not just
    // what follows.
    EXPECT_EQ(drive.op(MTERASE), 0);
    EXPECT_EQ(read_file(path()), mark(0, 0));
}

TEST_F(Tape, AFullOneTakesOnlyMarks) {
    Drive drive;
    drive.tape->max_block = 2;
    const std::string data(600, 'x');
    EXPECT_EQ(drive.write(data), 0);
    EXPECT_EQ(drive.write(data), 0);
    EXPECT_EQ(drive.write(data), ENOSPC);
    // A full tape must still take a mark, or its last file would have no end.
    EXPECT_EQ(drive.op(MTWEOF), 0);
    EXPECT_EQ(drive.op(MTBSF), 0);
    EXPECT_EQ(drive.op(MTBSR), 0);
    // The two moves went back over the mark and the second block. The default length of 100 would
    // be too short for its 600 bytes.
    EXPECT_EQ(drive.read(1000), data);
    // The device outlives this test, so the next ones would find a tiny tape.
    drive.tape->max_block = VTAPE_CAPACITY;
}

// A process that was killed leaves no mark behind its last block, and perhaps half a block or half a mark.
TEST_F(Tape, TheEndThatAKilledDaemonLeaves) {
    // The first mark takes 20 bytes and the block 4 + 1, which puts the second mark at 25. In
    // `open`, the blocks of 6 and 7 bytes begin at 45, so the missing mark belongs at 58.
    const std::string whole = mark(0, 25) + block("a") + mark(0, 0);
    const std::string open = whole + block("bb") + block("ccc");
    const struct {
        std::string left, repaired;
    } cases[] = {
        {whole, whole},
        {open, mark(0, 25) + block("a") + mark(0, 58) + block("bb") + block("ccc") + mark(25, 0)},
        {whole + block("bb").substr(0, 5), whole},
        {whole + block("bb").substr(0, 2), whole},
        {whole + block("bb") + mark(25, 0), mark(0, 25) + block("a") + mark(0, 51) + block("bb") + mark(25, 0)},
        {whole + mark(25, 0).substr(0, 15), whole},
        {mark(0, 25) + block("a") + mark(0, 500), whole},
    };
    for (const auto& one : cases) {
        write_file(path(), one.left);
        // The temporary opens the tape and closes it at once, with no operation between, so the
        // repair is due to these two alone.
        Drive();
        EXPECT_EQ(read_file(path()), one.repaired) << "case " << &one - cases;
    }
}

// Nothing that isn't a tape is emptied, and nobody gets a tape that somebody else has.
TEST_F(Tape, ForeignFilesAndTapesInUse) {
    vtape* tape = tape_device("bare");
    auto open_error = [&] {
        const bool is_open = tape->open(nullptr, OPEN_READ_WRITE);
        tape->close();
        return is_open ? "" : std::string(tape->bstrerror());
    };
    const std::string zeros(5000, 0);
    for (const std::string& content : {std::string("precious"), "precious" + zeros}) {
        write_file(path(), content);
        EXPECT_THAT(open_error(), HasSubstr(strerror(EMEDIUMTYPE)));
        EXPECT_EQ(read_file(path()), content);
    }
    // The first 20 bytes equal an empty tape's mark, so opening succeeds. Writing and going to the
    // end must then fail, as a write at the start would cut off the rest.
    write_file(path(), zeros + "precious"); // as a disk's image may begin
    {
        Drive drive;
        EXPECT_EQ(drive.write("x"), EIO);
        EXPECT_EQ(drive.op(MTEOM), EIO);
    }
    EXPECT_EQ(read_file(path()), zeros + "precious");
    fs::remove(path());
    EXPECT_THAT(open_error(), HasSubstr(strerror(ENOMEDIUM)));

    write_file(path(), "");
    drive_pause = 0;
    {
        // Another device on the same file, as if a second drive wanted the same tape.
        vtape* other = tape_device("drive");
        ASSERT_GE(other->d_open(other->archive_name(), O_RDWR), 0);
        EXPECT_THAT(open_error(), HasSubstr(strerror(EBUSY)));
        other->d_close(0);
    }
    EXPECT_EQ(open_error(), "");
    drive_pause = 5;
}

// --- Jobs -----------------------------------------------------------------------------------------------------------

// Three jobs side by side, then one more, on drives that find their places in different ways.
TEST_F(Tape, BackupsAndSingleFilesOfThem) {
    for (const char* device : {"drive", "slow", "spacing"}) {
        SCOPED_TRACE(device);
        // SetUp() empties the tape once per test, but each device here needs a blank one.
        write_file(path(), "");
        Catalog catalog;
        catalog.prefix = device;
        std::vector<Records> sent;
        std::vector<std::unique_ptr<Backup>> jobs;
        auto job_name = [&](int i) { return std::string(device) + "." + std::to_string(i); };
        for (int i = 0; i < 4; i++) sent.push_back(files(10 + i, 40, 9000));
        // All jobs exist before the first thread starts, so the vector doesn't move while threads
        // use it.
        for (int i = 0; i < 3; i++) jobs.push_back(std::make_unique<Backup>(catalog, job_name(i), device));
        std::vector<std::thread> threads;
        for (int i = 0; i < 3; i++) threads.emplace_back([&, i] { jobs[i]->store(sent[i]); });
        for (std::thread& thread : threads) thread.join();
        // This job starts after the others have ended, so it must find the end of the data before
        // it can append.
        jobs.push_back(std::make_unique<Backup>(catalog, job_name(3), device));
        jobs[3]->store(sent[3]);
        for (const auto& job : jobs) {
            EXPECT_TRUE(job->is_flawless()) << job->end << testing::PrintToString(job->messages);
        }
        EXPECT_THAT(catalog.volumes(), ElementsAre(std::string(device) + "-0001"));
        EXPECT_GT(std::stoi(catalog.get(catalog.volumes()[0], "VolFiles")), 4);
        for (int i = 0; i < 4; i++) {
            expect_back(catalog, job_name(i), sent[i], {{1, 40}}, device);
            // The gaps between the ranges make the drive skip forward within the job.
            expect_back(catalog, job_name(i), sent[i], {{3, 3}, {17, 18}, {40, 40}}, device);
        }
    }
}

TEST_F(Tape, ALabelThatTheDriveRefusesLeavesTheOldOne) {
    Catalog catalog;
    catalog.prefix = "Old";
    catalog.has_operator = false;
    const Records sent = files(6, 40, 9000);
    Backup backup(catalog, "old.1", "drive");
    backup.store(sent);
    ASSERT_TRUE(backup.is_flawless());
    // This lets the next job take the volume again, which means writing a new label over the old
    // data.
    catalog.set("Old-0001", "VolStatus", "Recycle");
    refusals = 4; // all tries of one block
    Backup refused(catalog, "old.2", "drive");
    refused.file->close();
    refused.wait_for_end();
    // All refusals were used, so the label was really tried, and none is left to disturb a later
    // test.
    EXPECT_EQ(refusals, 0);
    expect_back(catalog, "old.1", sent, {{1, 40}}, "drive");
}

// The tape ends too early, but in a whole block.
TEST_F(Tape, ALossAtTheEndIsNoticed) {
    Catalog catalog;
    catalog.prefix = "Cut";
    Backup backup(catalog, "cut.1", "drive");
    backup.store(files(5, 40, 9000));
    ASSERT_TRUE(backup.is_flawless());
    // The cut may fall inside a block. Opening the tape removes such a remainder and adds a
    // closing mark, so the restore finds a tidy tape, and only the missing data can show the loss.
    fs::resize_file(path(), fs::file_size(path()) / 2);
    Restore restore(catalog, catalog.bootstrap("cut.1", {{1, 40}}), "drive");
    restore.fetch();
    EXPECT_FALSE(restore.is_flawless());
    EXPECT_TRUE(restore.has_message("Volume data error!")) << testing::PrintToString(restore.messages);
}
