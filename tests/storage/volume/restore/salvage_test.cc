// Restores by a daemon that goes on past errors: everything comes but for what lies on the bad places, and no job that
// misses something ends well.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/sd_jobs.h"

using namespace sd_harness;

// A disk with bad sectors.
static constexpr int64 SECTOR = 4096;
static int64 bad_from, bad_to;
ssize_t DEVICE::d_read(int fd, void* buffer, size_t length) {
    const int64 start = ::lseek(fd, 0, SEEK_CUR), end = start + static_cast<int64>(length);
    if (start >= bad_to || end <= bad_from) return ::read(fd, buffer, length);
    if (start < bad_from) return ::read(fd, buffer, static_cast<size_t>(bad_from - start));
    errno = EIO;
    return -1;
}

class Salvage : public testing::Test {
protected:
    static void SetUpTestSuite() {
        start_storage_daemon("", "Device { Name = small; Media Type = Disk; Device Type = File; LabelMedia = yes\n"
                                 "  Archive Device = FOLDER/volumes; Random Access = yes; RemovableMedia = no\n"
                                 "  AlwaysOpen = no; Maximum Block Size = 20000 }\n");
    }
    void SetUp() override {
        catalog.prefix = testing::UnitTest::GetInstance()->current_test_info()->name();
        catalog.has_operator = false;
        Backup backup(catalog, catalog.prefix, "small");
        backup.store(sent);
        ASSERT_TRUE(backup.is_flawless()) << backup.end;
        path = folder + "/volumes/" + catalog.prefix + "-0001";
        whole = read_file(path);
        forge_on = true;
    }
    void TearDown() override {
        forge_on = false;
        bad_from = bad_to = 0;
        EXPECT_TRUE(daemon_is_idle());
    }
    // How many of the records came back. All of them must be what was saved.
    size_t restore(const Ranges& ranges = {{1, FILES}}) {
        Restore restore(catalog, catalog.bootstrap(catalog.prefix, ranges), "disk1");
        const Records back = restore.fetch();
        for (const Piece& piece : back) EXPECT_NE(std::find(sent.begin(), sent.end(), piece), sent.end());
        end = restore.end;
        messages = testing::PrintToString(restore.messages);
        return back.size();
    }

    static constexpr int FILES = 60;
    Catalog catalog;
    const Records sent = files(5, FILES, 9000);
    std::string path, whole, end, messages;
};

TEST_F(Salvage, BadSectors) {
    EXPECT_EQ(restore(), sent.size());
    EXPECT_THAT(end, testing::HasSubstr(" JobStatus=84 ")) << messages;
    const int64 size = static_cast<int64>(whole.size());
    for (int64 place : {int64{0}, SECTOR, size / 2 / SECTOR * SECTOR, size / SECTOR * SECTOR}) {
        SCOPED_TRACE(place);
        bad_from = place;
        bad_to = place + SECTOR;
        const size_t lost = sent.size() - restore();
        EXPECT_THAT(end, testing::HasSubstr(" JobStatus=69 ")) << messages;
        EXPECT_LT(lost, 20u) << messages; // of two blocks, and the rest of their last file
    }
    // One file behind the bad place
    bad_from = size / 4 / SECTOR * SECTOR;
    bad_to = bad_from + SECTOR;
    EXPECT_GT(restore({{FILES, FILES}}), 1u);
    EXPECT_THAT(end, testing::HasSubstr(" JobFiles=1 ")) << messages;
}

TEST_F(Salvage, ADamagedLabelAndADamagedLength) {
    std::string damaged = whole;
    damaged[100] ^= 1;
    write_file(path, damaged);
    EXPECT_EQ(restore(), sent.size()) << messages;

    const size_t block = whole.find(BLKHDR2_ID, whole.size() / 2) - BLKHDR_ID_OFFSET;
    for (int byte : {4, 5}) { // of the length
        damaged = whole;
        damaged[block + static_cast<size_t>(byte)] ^= 0x21;
        write_file(path, damaged);
        EXPECT_LT(sent.size() - restore(), 20u) << byte << messages;
        EXPECT_THAT(end, testing::HasSubstr(" JobStatus=69 ")) << messages;
    }
}

// Sound volumes, named by hand: a job's records go on behind the label of the next one.
TEST_F(Salvage, AJobOverSeveralVolumes) {
    Catalog other;
    other.prefix = catalog.prefix + "-more";
    other.max_volume_bytes = 200'000;
    Backup backup(other, "other", "small");
    backup.store(sent);
    std::string bootstrap;
    for (const std::string& volume : other.volumes()) bootstrap += "Volume=\"" + volume + "\"\nMediaType=\"Disk\"\n";
    ASSERT_GT(other.volumes().size(), 2u);
    Restore restore(other, bootstrap, "disk1");
    EXPECT_EQ(restore.fetch(), sent) << testing::PrintToString(restore.messages);
    EXPECT_TRUE(restore.is_flawless()) << restore.end;
}

// Somebody has put another volume under the old name.
TEST_F(Salvage, NoneOfTheWantedFiles) {
    Catalog other;
    other.prefix = catalog.prefix;
    std::filesystem::remove(path);
    Backup backup(other, "other", "small");
    backup.store(files(6, 2 * FILES, 9000));
    for (const bool goes_on : {false, true}) {
        forge_on = goes_on;
        EXPECT_EQ(restore(), 0u);
        EXPECT_THAT(end, testing::HasSubstr(" JobStatus=69 ")) << messages;
        EXPECT_THAT(messages, testing::HasSubstr("60 of the 60 files to be read are not on the Volumes"));
    }
}
