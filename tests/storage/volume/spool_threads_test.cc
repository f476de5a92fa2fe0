// Jobs that spool: what they saved comes back, the catalog gets its attributes once the data is on the volume, and on no
// way out does a file or a counted byte stay behind.
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/uio.h>

#include "storage/volume/spool.h"
#include "support/sd_jobs.h"

using namespace sd_harness;
using testing::HasSubstr;
namespace fs = std::filesystem;

// A thread that has written to a spool file may get no others.
static std::atomic<int> refused_threads = -1; // how many; -1: none is refused
// Set by the first spool write of a thread and never cleared, so the refusal follows that thread
// to its end and touches no other thread, such as one that a test starts.
static thread_local bool has_spooled = false;
extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*run)(void*),
                              void* argument) {
    // The program's own definition comes before that of the C library, so calls from the daemon's
    // code land here. RTLD_NEXT looks up the definition behind this one. Asking for the plain
    // symbol could find this function again and recurse without end.
    static const auto real = reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
    if (!has_spooled || refused_threads < 0) return real(thread, attributes, run, argument);
    refused_threads++;
    return EAGAIN;
}

// A write into a spool file passes here. It may fail, or succeed in part.
static std::function<ssize_t(size_t length)> next_spooled; // bytes to take, or -errno; unset: all
// Stands in for the C library's call in the same way. It also marks the calling thread for
// pthread_create above, and does so before the plan is asked, so a thread whose write fails counts
// as well.
extern "C" ssize_t pwritev64(int fd, const iovec* parts, int count, off64_t offset) {
    has_spooled = true;
    size_t length = 0;
    for (int i = 0; i < count; i++) length += parts[i].iov_len;
    const ssize_t plan = next_spooled ? next_spooled(length) : static_cast<ssize_t>(length);
    if (plan < 0) {
        errno = static_cast<int>(-plan);
        return -1;
    }
    // The parts are joined first so that a short write can end anywhere, even in the middle of a
    // part. With parts of 24 and 9000 bytes and a plan of 5, only the first 5 bytes of the first
    // part reach the file and 5 is returned.
    std::string all;
    for (int i = 0; i < count; i++) all.append(static_cast<const char*>(parts[i].iov_base), parts[i].iov_len);
    return pwrite(fd, all.data(), static_cast<size_t>(plan), offset);
}

// And every write to a volume.
static std::function<void()> before_write;
// The hook runs on the thread that writes, before a byte of this block has reached the volume.
ssize_t DEVICE::d_write(int fd, const void* buffer, size_t length) {
    if (before_write) before_write();
    return ::write(fd, buffer, length);
}

// The octal escape ends before the d, which is no octal digit. Written as \x1, the escape would
// take the d in as well.
static constexpr char A_DISK[] = "a\1disk"; // as its name travels

class Spool : public testing::Test {
protected:
    static void SetUpTestSuite() {
        start_storage_daemon("", "Device { Name = \"a disk\"; Media Type = Disk; Device Type = File; LabelMedia = yes\n"
                                 "  Archive Device = FOLDER/volumes; Random Access = yes; RemovableMedia = no\n"
                                 "  AlwaysOpen = no; Maximum Block Size = 9216; Spool Directory = FOLDER/spool }\n");
        fs::create_directory(folder + "/spool");
    }
    void SetUp() override {
        // The device configured above is the second one in the walk over the daemon's devices.
        // Another device put before it would make the tests watch the wrong counters.
        dev = next_device(next_device(nullptr))->dev;
        catalog.prefix = testing::UnitTest::GetInstance()->current_test_info()->name();
        catalog.spool_size = "0";
    }
    // The hooks go first because they hold references to locals of a test that is over. The device
    // outlives each test, so its limit has to be put back too, or the next test would inherit it.
    void TearDown() override {
        next_spooled = nullptr;
        before_write = nullptr;
        dev->max_spool_size = 0;
        EXPECT_TRUE(daemon_is_idle());
        EXPECT_EQ(dev->spool_size, 0u);
        EXPECT_EQ(dev->num_spoolers, 0u);
        EXPECT_FALSE(dev->is_blocked() || dev->is_busy());
        EXPECT_THAT(data_spools.report("Data", ""), HasSubstr("Data spooling: 0 active jobs, 0 bytes;"));
        EXPECT_THAT(attribute_spools.report("Attr", ""), HasSubstr("Attr spooling: 0 active jobs, 0 bytes;"));
        // Spool files may lie in either folder, so both are searched. A test that makes such files
        // itself must remove them before it ends.
        for (const std::string& place : {folder, folder + "/spool"}) {
            for (const auto& file : fs::directory_iterator(place)) EXPECT_NE(file.path().extension(), ".spool") << file;
        }
    }
    // Compares a finished job three ways: its end status, the attributes that reached the catalog,
    // and the records that a restore brings back. The records in sent must not be empty, and the
    // last one must have the highest file index, since that index ends the range to restore.
    void expect_stored(Backup& backup, const Records& sent, bool is_flawless = true) {
        EXPECT_THAT(backup.end, HasSubstr(" JobStatus=84 ")) << testing::PrintToString(backup.messages);
        EXPECT_TRUE(backup.is_flawless() || !is_flawless) << testing::PrintToString(backup.messages);
        std::vector<std::string> expected;
        for (const Piece& piece : sent) {
            if (piece.stream != STREAM_FILE_DATA) expected.push_back(piece.data);
        }
        // An assertion, because the loop below indexes both lists. It leaves only this function,
        // and the calling test goes on.
        ASSERT_EQ(backup.attributes.size(), expected.size());
        // Only the end is compared, as an attribute message may carry more in front of the saved
        // data.
        for (size_t i = 0; i < expected.size(); i++) EXPECT_TRUE(backup.attributes[i].ends_with(expected[i])) << i;
        Restore restore(catalog, catalog.bootstrap(backup.job, {{1, sent.back().index}}), "disk1");
        EXPECT_TRUE(restore.fetch() == sent);
        EXPECT_TRUE(restore.is_flawless()) << restore.end << testing::PrintToString(restore.messages);
    }

    DEVICE* dev;
    Catalog catalog;
};

// Two jobs take turns on one device, whose volumes fill up while the spool files empty. The director can read the file
// with the attributes, or is on another host.
TEST_F(Spool, TwoJobsWithASmallLimitOverSmallVolumes) {
    catalog.max_volume_bytes = 150'000;
    const Records sent[] = {files(1, 60, 20000), files(2, 60, 20000)};
    for (const bool is_same_host : {true, false}) {
        // With blocks of at most 9216 bytes, 50000 has room for five full ones (46080) and not for
        // a sixth, while 1 is less than a single block.
        for (const char* limit : {"0", "50000", "1"}) {
            SCOPED_TRACE(limit);
            catalog.spool_size = limit;
            catalog.reads_files = is_same_host;
            // All rounds share one catalog, and a restore finds its records by the job's name, so
            // each name is used once, as in two.50000.there.2.
            const std::string name = std::string("two.") + limit + (is_same_host ? ".here." : ".there.");
            // Both jobs are open before either sends data, and then they send from two threads.
            // One after the other, they would never compete for the device.
            Backup first(catalog, name + "1", A_DISK), second(catalog, name + "2", A_DISK);
            ASSERT_EQ(second.started, "3000 OK data\n");
            std::thread other([&] { EXPECT_EQ(second.store(sent[1]), "3000 OK append data\n"); });
            EXPECT_EQ(first.store(sent[0]), "3000 OK append data\n");
            other.join();
            expect_stored(first, sent[0]);
            expect_stored(second, sent[1]);
        }
    }
}

// A slow job holds all that may be spooled for the device. The other one mustn't go to the volume for every block.
TEST_F(Spool, OneJobMayNotTakeTheLimitFromAllOthers) {
    dev->max_spool_size = 400'000;
    const Records sent = files(3, 100, 20000);
    Backup slow(catalog, "slow", A_DISK), quick(catalog, "quick", A_DISK);
    slow.file->socket->fsend("1 %d 0", int{STREAM_FILE_DATA});
    // These 390,000 bytes fill 42 blocks of 9216, which makes about 387,000 bytes in the spool
    // file; the rest is less than a block. The loop below waits for a number that starts with 38,
    // so the quick job begins with only some 13,000 of the 400,000 bytes free.
    for (int i = 0; i < 39; i++) slow.file->send(std::string(10'000, 's'));
    while (data_spools.report("Data", "").find(" 38") == std::string::npos) bmicrosleep(0, 1000);
    quick.store(sent);
    expect_stored(quick, sent);
    // The lower bound shows that the quick job did run short of room and emptied its file several
    // times. The upper bound keeps the average at three blocks or more for each stretch.
    EXPECT_GT(catalog.stretches.size(), 3u);
    EXPECT_LT(catalog.stretches.size(), 40u); // of some 120 blocks
    // The slow job's record stays open until here, so it holds its share during the whole run of
    // the quick one.
    slow.file->socket->end_record();
    slow.file->socket->signal(BNET_EOD);
    slow.finish();
    EXPECT_TRUE(slow.is_flawless()) << slow.end;
}

TEST_F(Spool, AFullSpoolDiskCostsNothing) {
    const Records sent = files(4, 60, 20000);
    for (const ssize_t plan : {ssize_t{0}, ssize_t{5}, ssize_t{5000}, ssize_t{-ENOSPC}, ssize_t{-EIO}}) {
        for (const int room : {0, 20, 60}) { // blocks that it takes; after despooling it has room again, or never
            for (const bool stays_full : {false, true}) {
                int number = 0;
                next_spooled = [&](size_t length) {
                    // With a room of 20, writes 1 to 20 pass and the 21st meets the full disk. If
                    // the disk stays full, so does every later write; otherwise the 22nd passes
                    // again. The minimum keeps a plan of 5000 from exceeding a shorter write, and
                    // leaves a negative error number as it is.
                    const bool is_full = ++number > room && (stays_full || number == room + 1);
                    return is_full ? std::min(plan, static_cast<ssize_t>(length)) : static_cast<ssize_t>(length);
                };
                const std::string name =
                    "full." + std::to_string(plan) + "." + std::to_string(room) + std::to_string(stays_full);
                SCOPED_TRACE(name);
                Backup backup(catalog, name, A_DISK);
                EXPECT_EQ(backup.store(sent), "3000 OK append data\n");
                next_spooled = nullptr;
                // Proves that the job really made more writes than there was room for; without it,
                // a job too small to reach the limit would pass unnoticed.
                EXPECT_TRUE(backup.has_message("Error writing to the spool file"));
                expect_stored(backup, sent);
            }
        }
    }
}

TEST_F(Spool, AMachineWithoutRoomForAThread) {
    const Records sent = files(5, 60, 20000);
    refused_threads = 0;
    Backup backup(catalog, "threadless", A_DISK);
    EXPECT_EQ(backup.store(sent), "3000 OK append data\n");
    expect_stored(backup, sent);
    // Reads the count and ends the refusal in one step. A count of 0 would mean that no thread was
    // asked for and nothing was tested.
    EXPECT_GT(refused_threads.exchange(-1), 0);
}

TEST_F(Spool, ACancelInEachPhase) {
    const Records sent = files(5, 60, 20000);
    for (const std::string phase : {"spooling", "waiting", "despooling", "attributes"}) {
        SCOPED_TRACE(phase);
        Backup backup(catalog, phase, A_DISK);
        ASSERT_EQ(backup.started, "3000 OK data\n");
        if (phase == "spooling") {
            backup.file->socket->fsend("1 %d 0", int{STREAM_FILE_DATA});
            for (int i = 0; i < 10; i++) backup.file->send(std::string(10'000, 's'));
            backup.cancel();
            backup.finish();
        } else if (phase == "waiting") {
            // Another job mounts a volume.
            std::atomic<bool> has_device = false;
            std::thread other([&] {
                // The block must be in place before the job sends its data, which is why the main
                // thread waits for has_device.
                dev->dblock(BST_DOING_ACQUIRE);
                has_device = true;
                for (bool waits = false; !waits; bmicrosleep(0, 1000)) {
                    dev->lock();
                    waits = dev->num_waiting > 0;
                    dev->unlock();
                }
                // The cancel comes while the job still waits for the device. If the block were
                // lifted first, the job could go on to despool and another phase would be tested.
                backup.cancel();
                dev->dunblock();
            });
            while (!has_device) bmicrosleep(0, 1000);
            backup.store(sent);
            other.join();
        } else if (phase == "attributes") {
            catalog.cancels_at_end = true;
            backup.store(sent);
            catalog.cancels_at_end = false;
        } else {
            // The count lives in the stored function and is compared for equality, so the cancel
            // is sent once, in the midst of the volume writes.
            before_write = [&, number = 0]() mutable {
                if (++number == 20) backup.cancel();
            };
            backup.store(sent);
            before_write = nullptr;
        }
        EXPECT_THAT(backup.end, HasSubstr(" JobStatus=65 ")) << testing::PrintToString(backup.messages);
        EXPECT_TRUE(backup.attributes.empty());
    }
    // A job on the same device shows that the four cancelled ones, some with blocks already on the
    // volume, don't hinder the next.
    Backup backup(catalog, "after", A_DISK);
    backup.store(sent);
    expect_stored(backup, sent);
}

// What a daemon that was killed left behind goes at the next start, from all folders.
TEST_F(Spool, OldFilesAreRemoved) {
    for (const std::string& place : {folder, folder + "/spool"}) {
        // The two names differ only in the 2 after the daemon's name, so a comparison that stops
        // before the dot would delete both files.
        write_file(place + "/test-sd.data.7.job.a_disk.spool", "old");
        write_file(place + "/test-sd2.data.7.job.a_disk.spool", "another daemon's");
    }
    cleanup_old_files();
    for (const std::string& place : {folder, folder + "/spool"}) {
        EXPECT_FALSE(fs::exists(place + "/test-sd.data.7.job.a_disk.spool"));
        // The removal succeeds only if the file was still there. It also clears the file away for
        // TearDown, which accepts no spool file.
        EXPECT_TRUE(fs::remove(place + "/test-sd2.data.7.job.a_disk.spool"));
    }
}
