// Volumes that end where nobody planned it: full disks, failing disks, files that were cut or grew while the daemon was
// away. What was reported as stored must come back, and nothing is written behind a gap.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>

#include <random>

#include "support/sd_jobs.h"

using namespace sd_harness;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;
namespace fs = std::filesystem;

// Every write to a volume passes here. When its turn comes, one fails: after `partial` bytes, or with an error.
static std::function<int(size_t length)> next_write; // bytes to write, or -errno; unset: all of them
ssize_t DEVICE::d_write(int fd, const void* buffer, size_t length) {
    int plan = next_write ? next_write(length) : static_cast<int>(length);
    if (plan >= 0) return ::write(fd, buffer, static_cast<size_t>(plan));
    errno = -plan;
    return -1;
}

// And every closing of one.
static std::function<bool(int fd)> close_fails;
int DEVICE::d_close(int fd) {
    const bool fails = close_fails && close_fails(fd);
    ::close(fd);
    errno = ENOSPC;
    return fails ? -1 : 0;
}

// And every request to store one.
static std::function<bool(int fd)> sync_fails;
int DEVICE::d_sync(int fd) {
    errno = EIO;
    return sync_fails && sync_fails(fd) ? -1 : 0;
}

// And every request to store the names in a folder, as that of a new volume.
static std::function<void()> at_new_name;
extern "C" int fsync(int fd) {
    struct stat status;
    if (fstat(fd, &status) == 0 && S_ISDIR(status.st_mode) && at_new_name) at_new_name();
    return fdatasync(fd);
}

static std::string small_disk;

class VolumeEnds : public testing::Test {
protected:
    static void SetUpTestSuite() {
        small_disk = fs::temp_directory_path() / "small.XXXXXX";
        ASSERT_TRUE(mkdtemp(small_disk.data()));
        const std::string items = "Media Type = Disk; Device Type = File; LabelMedia = yes; Random Access = yes\n"
                                  "  RemovableMedia = no; AlwaysOpen = no; Maximum Block Size = 20000; ";
        start_storage_daemon("", "Device { Name = disk2; " + items + "Archive Device = FOLDER/volumes }\n" +
                                     "Device { Name = small; " + items + "Archive Device = " + small_disk + " }\n");
    }
    static void TearDownTestSuite() { fs::remove_all(small_disk); }
    void TearDown() override {
        next_write = nullptr;
        close_fails = sync_fails = nullptr;
        EXPECT_TRUE(daemon_is_idle());
    }
    static bool ended_well(const JobLink& job) { return job.end.find(" JobStatus=84 ") != std::string::npos; }
    static std::string path(const std::string& volume) { return folder + "/volumes/" + volume; }
    static void expect_back(Catalog& catalog, const std::string& job, const Records& sent,
                            const std::string& device = "disk2") {
        Restore restore(catalog, catalog.bootstrap(job, {{1, sent.back().index}}), device);
        EXPECT_TRUE(restore.fetch() == sent) << job;
        EXPECT_TRUE(ended_well(restore)) << restore.end << testing::PrintToString(restore.messages);
    }
    static Records some_records(uint32_t seed, int32_t count, size_t longest) {
        std::mt19937 random(seed);
        Records records;
        for (int32_t i = 1; i <= count; i++) {
            std::string data(1 + random() % longest, 0);
            for (char& c : data) c = static_cast<char>(random());
            records.push_back({i, 2, data});
        }
        return records;
    }
};

TEST_F(VolumeEnds, AFailedWriteLosesNothing) {
    Catalog catalog;
    catalog.prefix = "Failing";
    Records sent = some_records(1, 40, 15000);
    // Each write in turn: the first is that of the label.
    for (int which = 1; which <= 8; which++) {
        for (int plan : {0, 1, 23, 5000, -ENOSPC, -EIO}) {
            int number = 0;
            bool is_broken = false; // an error stays for all tries of this block
            next_write = [&](size_t length) {
                if (++number == which) is_broken = true;
                if (number >= which + (plan == -EIO ? 4 : 1)) is_broken = false;
                return is_broken ? std::min(plan, static_cast<int>(length)) : static_cast<int>(length);
            };
            const std::string name = "failing." + std::to_string(which) + "." + std::to_string(plan);
            SCOPED_TRACE(name);
            const size_t volumes = catalog.volumes().size();
            Backup backup(catalog, name, "disk2");
            ASSERT_EQ(backup.started, "3000 OK data\n");
            EXPECT_EQ(backup.store(sent), "3000 OK append data\n");
            EXPECT_TRUE(ended_well(backup)) << backup.end << testing::PrintToString(backup.messages);
            next_write = nullptr;
            EXPECT_GT(catalog.volumes().size(), volumes) << "the write didn't fail";
            expect_back(catalog, name, sent);
        }
    }
    for (const std::string& volume : catalog.volumes()) {
        if (catalog.get(volume, "VolStatus") == "Error") continue;
        EXPECT_EQ(std::to_string(fs::file_size(path(volume))), catalog.get(volume, "VolBytes")) << volume;
    }
}

// The new volumes fail too: at their label, behind it, or later.
TEST_F(VolumeEnds, SeveralBadVolumesInARow) {
    Catalog catalog;
    catalog.prefix = "Bad";
    Records sent = some_records(2, 40, 15000);
    for (unsigned pattern = 1; pattern < 32; pattern++) {
        int number = 0;
        next_write = [&](size_t length) {
            number++;
            bool fails = number >= 3 && number < 8 && (pattern >> (number - 3) & 1) != 0;
            return fails ? -ENOSPC : static_cast<int>(length);
        };
        const std::string name = "bad." + std::to_string(pattern);
        SCOPED_TRACE(name);
        Backup backup(catalog, name, "disk2");
        ASSERT_EQ(backup.started, "3000 OK data\n");
        EXPECT_EQ(backup.store(sent), "3000 OK append data\n");
        EXPECT_TRUE(ended_well(backup)) << backup.end << testing::PrintToString(backup.messages);
        next_write = nullptr;
        expect_back(catalog, name, sent);
    }
}

// The disk is full, and each volume that may be written anew has less on it than a block.
TEST_F(VolumeEnds, SmallVolumesMakeRoomTogether) {
    Catalog catalog;
    catalog.prefix = "Small";
    int room = 0;
    next_write = [&](size_t length) {
        const bool is_label = length < 1000;
        return std::min(is_label ? 1000 : room += 1500, static_cast<int>(length));
    };
    const Records sent = some_records(3, 40, 15000);
    Backup backup(catalog, "small", "disk2");
    ASSERT_EQ(backup.started, "3000 OK data\n");
    EXPECT_EQ(backup.store(sent), "3000 OK append data\n");
    EXPECT_TRUE(ended_well(backup)) << backup.end << testing::PrintToString(backup.messages);
    next_write = nullptr;
    EXPECT_GT(catalog.volumes().size(), 10u);
    expect_back(catalog, "small", sent);
}

// The writes succeed, and who has the file stored hears that there was no space; over some networks only who closes it.
// The file system tells that once, so one of the jobs that have written does. Of a volume that somebody removes or empties
// while it is written it tells nothing.
TEST_F(VolumeEnds, ALossThatOnlyStoringShows) {
    const Records sent = some_records(6, 40, 15000);
    for (int round = 0; round < 8; round++) {
        const char* max_bytes = round % 2 ? "100000" : "0"; // at the jobs' ends, and when the volume is full
        SCOPED_TRACE(round);
        Catalog catalog;
        catalog.prefix = "Lost" + std::to_string(round);
        catalog.max_volume_bytes = std::stoul(max_bytes);
        Backup first(catalog, catalog.prefix + ".1", "disk2"), second(catalog, catalog.prefix + ".2", "disk2");
        ASSERT_EQ(second.started, "3000 OK data\n");
        send_records(*second.file, {{1, 2, std::string(30000, 'x')}}); // it waits while the other one fills the volume
        EXPECT_EQ(second.file->receive().text, "3000 OK append data\n");
        const auto fails_once = [told = false](int) mutable { return !std::exchange(told, true); };
        switch (round / 2) {
        case 0: close_fails = fails_once; break;
        case 1: sync_fails = fails_once; break;
        case 2: fs::remove(path(catalog.prefix + "-0001")); break;
        default: fs::resize_file(path(catalog.prefix + "-0001"), 0);
        }
        first.store(sent);
        second.file->close();
        second.wait_for_end();
        for (const JobLink* job : {&first, &second}) {
            EXPECT_THAT(job->end, HasSubstr(" JobStatus=102 "));
            EXPECT_TRUE(job->has_message("Data of this job may be lost")) << testing::PrintToString(job->messages);
        }
        EXPECT_EQ(catalog.get(catalog.prefix + "-0001", "VolStatus"), "Error");
        close_fails = sync_fails = nullptr;

        Backup third(catalog, catalog.prefix + ".3", "disk2");
        third.store(sent);
        EXPECT_TRUE(ended_well(third)) << third.end;
        expect_back(catalog, third.job, sent);
    }
}

TEST_F(VolumeEnds, AJobMayEndWhileAnotherMakesTheNextVolume) {
    const Records sent = some_records(8, 40, 15000);
    Catalog catalog;
    catalog.prefix = "Next";
    catalog.max_volume_bytes = 100000;
    Backup first(catalog, "next.1", "disk2"), second(catalog, "next.2", "disk2");
    ASSERT_EQ(second.started, "3000 OK data\n");
    SD_JCR* ending = sd(get_jcr_by_full_name("next.2"));
    int changes = 0;
    at_new_name = [&] {
        std::thread([&] { store_before_release(ending->dcr); }).join();
        changes++;
    };
    first.store(sent);
    EXPECT_GT(changes, 0);
    at_new_name = nullptr;
    free_jcr(ending);
    second.store(sent);
    for (const JobLink* job : {&first, &second}) {
        EXPECT_TRUE(ended_well(*job)) << job->end << testing::PrintToString(job->messages);
    }
}

// A real file system without space, until an operator has made some.
TEST_F(VolumeEnds, AFullDisk) {
    if (unshare(CLONE_NEWNS) != 0 || mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
        mount("small", small_disk.c_str(), "tmpfs", 0, "size=1m") != 0) {
        GTEST_SKIP() << "no file systems may be mounted here";
    }
    std::ofstream(small_disk + "/ballast") << std::string(500'000, 'x');
    DEVICE* dev = next_device(next_device(next_device(nullptr)))->dev;
    Catalog catalog;
    catalog.prefix = "Small";
    Records sent = some_records(3, 90, 15000);
    Backup backup(catalog, "full", "small");
    ASSERT_EQ(backup.started, "3000 OK data\n");
    std::thread job([&] { EXPECT_EQ(backup.store(sent), "3000 OK append data\n"); });
    for (int tries = 0; tries < 6000 && dev->blocked() != BST_WAITING_FOR_SYSOP; tries++) bmicrosleep(0, 10000);
    EXPECT_EQ(dev->blocked(), BST_WAITING_FOR_SYSOP);
    for (const std::string& volume : catalog.volumes()) EXPECT_NE(catalog.get(volume, "VolStatus"), "Error") << volume;
    fs::remove(small_disk + "/ballast");
    DirectorLink console;
    EXPECT_THAT(console.ask("mount small drive=0"), StartsWith("3001 OK mount requested."));
    job.join();
    EXPECT_TRUE(ended_well(backup)) << backup.end << testing::PrintToString(backup.messages);
    expect_back(catalog, "full", sent, "small");
    EXPECT_TRUE(backup.has_message("Please mount append Volume"));
    umount2(small_disk.c_str(), MNT_DETACH);
}

// While the daemon was away, something happened to a volume's file.
TEST_F(VolumeEnds, AVolumeMustHoldWhatTheCatalogSays) {
    const Records sent = some_records(4, 20, 15000);
    const std::string garbage(3000, 'g');
    struct {
        const char* name;
        std::function<void(const std::string& path, uint64 size)> change;
        const char* message;
        const char* status; // of the volume afterwards
    } cases[] = {
        {"Same", [](auto&, auto) {}, "Ready to append to end of Volume \"Same-0001\"", "Append"},
        {"Shorter", [](auto& path, auto size) { fs::resize_file(path, size - 1); }, "The sizes do not match!", "Error"},
        {"Half", [](auto& path, auto size) { fs::resize_file(path, size / 2); }, "The sizes do not match!", "Error"},
        {"Empty", [](auto& path, auto) { fs::resize_file(path, 0); }, "Marking Volume \"Empty-0001\" in Error",
         "Error"},
        {"Gone", [](auto& path, auto) { fs::remove(path); }, "Marking Volume \"Gone-0001\" in Error", "Error"},
        {"Garbage", [&](auto& path, auto) { std::ofstream(path, std::ios::app) << garbage; }, "There is no block at",
         "Error"},
        // The last bytes of another backup: the catalog came back from a copy that is older than the volume's last use.
        {"Last", [&](auto& path, auto) { std::ofstream(path, std::ios::app) << garbage.substr(0, 9); },
         "There is no block at", "Error"},
        // A daemon that was killed: blocks that the catalog doesn't know, the last one incomplete.
        {"Killed",
         [](auto& path, auto size) {
             std::ifstream file(path);
             std::string all{std::istreambuf_iterator<char>(file), {}};
             uint32_t label = 0; // length of the first block
             for (int i = 4; i < 8; i++) label = label << 8 | static_cast<unsigned char>(all[static_cast<size_t>(i)]);
             std::ofstream(path, std::ios::app) << all.substr(label, 20000 + 5000);
             EXPECT_GT(size, label + 25000);
         },
         "ended in an incomplete block, which has been cut off", "Append"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        Catalog catalog;
        catalog.prefix = row.name;
        const std::string volume = row.name + std::string("-0001");
        Backup first(catalog, row.name + std::string(".1"), "disk2");
        EXPECT_EQ(first.store(sent), "3000 OK append data\n");
        ASSERT_TRUE(ended_well(first)) << first.end;
        ASSERT_TRUE(daemon_is_idle());
        row.change(path(volume), fs::file_size(path(volume)));
        const uint64 left = fs::exists(path(volume)) ? fs::file_size(path(volume)) : 0;

        Backup second(catalog, row.name + std::string(".2"), "disk2");
        EXPECT_EQ(second.store(sent), "3000 OK append data\n");
        EXPECT_TRUE(ended_well(second)) << second.end;
        EXPECT_TRUE(second.has_message(row.message)) << testing::PrintToString(second.messages);
        EXPECT_EQ(catalog.get(volume, "VolStatus"), row.status);
        expect_back(catalog, second.job, sent);
        if (row.status == std::string("Append")) {
            expect_back(catalog, first.job, sent);
        } else {
            EXPECT_EQ(fs::exists(path(volume)) ? fs::file_size(path(volume)) : 0, left) << "it was written to";
        }
    }
}

// A new volume's name is that of a file with something in it, which can't be read as a volume.
TEST_F(VolumeEnds, NoFileIsOverwrittenByANewVolume) {
    const Records sent = some_records(7, 20, 15000);
    Catalog catalog;
    catalog.prefix = "New";
    Backup first(catalog, "new.1", "disk2");
    first.store(sent);
    ASSERT_TRUE(ended_well(first)) << first.end;
    std::string damaged = read_file(path("New-0001"));
    damaged[50] ^= 1;
    for (const std::string& content : {std::string("a letter to my aunt"), damaged}) {
        Catalog fresh;
        fresh.prefix = "Taken" + std::to_string(content.size());
        const std::string volume = fresh.prefix + "-0001";
        write_file(path(volume), content);
        Backup backup(fresh, fresh.prefix, "disk2");
        backup.store(sent);
        EXPECT_TRUE(ended_well(backup)) << backup.end;
        EXPECT_TRUE(backup.has_message("isn't empty")) << testing::PrintToString(backup.messages);
        EXPECT_TRUE(read_file(path(volume)) == content);
        EXPECT_EQ(fresh.get(volume, "VolStatus"), "Error");
        expect_back(fresh, backup.job, sent);
        EXPECT_THAT(
            DirectorLink().ask("label disk2 VolumeName=" + volume + " PoolName=p MediaType=Disk Slot=0 drive=0"),
            StartsWith("3912 "));
        EXPECT_TRUE(read_file(path(volume)) == content);
    }

    // What the catalog gives free is used again, whatever it holds.
    write_file(path("New-0001"), damaged);
    catalog.set("New-0001", "VolStatus", "Recycle");
    Backup again(catalog, "new.2", "disk2");
    again.store(sent);
    EXPECT_TRUE(ended_well(again)) << again.end << testing::PrintToString(again.messages);
    EXPECT_THAT(catalog.volumes(), ElementsAre("New-0001")) << testing::PrintToString(again.messages);
    expect_back(catalog, "new.2", sent);
}

// More old volumes than a job may fail to mount.
TEST_F(VolumeEnds, VolumesOfALostCatalogAreLeftAsTheyAre) {
    const Records sent = some_records(9, 60, 15000);
    Catalog lost, fresh;
    lost.prefix = fresh.prefix = "Old";
    lost.max_volume_bytes = 60000;
    Backup first(lost, "old.1", "disk2");
    first.store(sent);
    ASSERT_TRUE(ended_well(first)) << first.end;
    const std::vector<std::string> old = lost.volumes();
    ASSERT_GT(old.size(), 6u);
    Backup second(fresh, "old.2", "disk2");
    second.store(sent);
    EXPECT_TRUE(ended_well(second)) << second.end << testing::PrintToString(second.messages);
    for (const std::string& volume : old) {
        EXPECT_EQ(fresh.get(volume, "VolStatus"), "Error");
        EXPECT_TRUE(second.has_message("\"" + volume + "\" holds data that the catalog doesn't know"));
    }
    EXPECT_EQ(fresh.volumes().size(), old.size() + 1);
    expect_back(lost, first.job, sent);
    expect_back(fresh, second.job, sent);
}

// Another job is writing right behind what a restore wants, or its daemon was killed while it did.
TEST_F(VolumeEnds, HalfABlockBehindTheWantedOnes) {
    Catalog catalog;
    catalog.prefix = "Behind";
    const Records sent = some_records(5, 20, 15000);
    Backup backup(catalog, "behind", "disk2");
    backup.store(sent);
    ASSERT_TRUE(ended_well(backup)) << backup.end;
    std::ifstream file(path("Behind-0001"));
    const std::string all{std::istreambuf_iterator<char>(file), {}};
    for (size_t length : {1, 12, 30, 5000}) {
        std::ofstream(path("Behind-0001")) << all << all.substr(all.size() - 30000, length);
        SCOPED_TRACE(length);
        expect_back(catalog, "behind", sent);
    }
}
