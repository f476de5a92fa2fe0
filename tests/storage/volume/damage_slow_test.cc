// Restores from damaged volumes: whatever has happened to one, they end with an error that names the place, and not a
// byte that differs from what was saved is handed on as good.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "lib/crypto/digest.h"
#include "support/sd_jobs.h"

using namespace sd_harness;

// The fixture lets two backups write to one volume at the same time, keeps the intact bytes in
// whole and the start of each block in blocks, and prepares a bootstrap for the first job. The
// tests alter a copy of whole, write it over the volume file and restore from it. Two of them go
// through restore(), which compares what comes back with sent; the third sets a valid checksum
// after its change and asks merely that the restore ends. Numbers in the headers are big-endian.
static uint32_t number_at(const std::string& volume, size_t at) {
    auto byte = [&](size_t i) { return uint32_t{static_cast<uint8_t>(volume[at + i])}; };
    return byte(0) << 24 | byte(1) << 16 | byte(2) << 8 | byte(3);
}
static void put_number(std::string& volume, size_t at, uint32_t value) {
    for (int i = 0; i < 4; i++) volume[at + i] = static_cast<char>(value >> (24 - 8 * i));
}

// Two jobs that took turns on one volume; the first one is restored.
class Damage : public testing::Test {
protected:
    static constexpr int FILES = 12;
    Catalog catalog;
    Records sent = files(3, FILES, 5000);
    std::string path, whole, bootstrap;
    std::vector<size_t> blocks; // where they begin

    void SetUp() override {
        start_storage_daemon("", "Device { Name = small; Media Type = Disk; Device Type = File; Archive Device = "
                                 "FOLDER/volumes; LabelMedia = yes; Random Access = yes; RemovableMedia = no; "
                                 "AlwaysOpen = no; Maximum Concurrent Jobs = 9; Maximum Block Size = 4096 }\n");
        catalog.prefix = testing::UnitTest::GetInstance()->current_test_info()->name();
        std::string job = catalog.prefix + ".first";
        // Both jobs are opened before either sends, so their sessions overlap on the volume and
        // blocks of the two can alternate.
        Backup first(catalog, job, "small");
        Backup second(catalog, catalog.prefix + ".second", "small");
        std::thread other([&] { second.store(files(4, FILES, 5000)); });
        first.store(sent);
        other.join();
        ASSERT_TRUE(first.is_flawless() && second.is_flawless()) << first.end << second.end;
        path = folder + "/volumes/" + catalog.prefix + "-0001";
        whole = read_file(path);
        catalog.has_operator = false;
        bootstrap = catalog.bootstrap(job, {{1, FILES}});
        // Each block states its full length in bytes 4 to 7, so adding it leads to the next block.
        // This needs an intact volume: a length of 0 would never move on.
        for (size_t at = 0; at < whole.size(); at += number_at(whole, at + 4)) blocks.push_back(at);
        ASSERT_GT(blocks.size(), 10u);
    }
    void TearDown() override { EXPECT_TRUE(daemon_is_idle()); }

    struct Result {
        bool is_good, is_explained;
    };
    // No record may come that wasn't saved, whatever the volume holds.
    Result restore(const std::string& volume) {
        write_file(path, volume);
        Restore restore(catalog, bootstrap, "disk1");
        Records back = restore.fetch();
        for (const Piece& piece : back) EXPECT_NE(std::find(sent.begin(), sent.end(), piece), sent.end());
        bool is_good = restore.is_flawless();
        // A restore that calls itself flawless must also be complete and in order; one that fails
        // may lack pieces.
        EXPECT_TRUE(!is_good || back == sent);
        return {is_good, restore.has_message("Volume data error") || restore.has_message("Volume \"")};
    }
};

TEST_F(Damage, EveryByteOfALabelAndOfEveryBlockHeader) {
    auto stretch = std::find_if(catalog.stretches.begin(), catalog.stretches.end(),
                                [](const Catalog::Stretch& one) { return one.job.ends_with(".first"); });
    for (size_t block : blocks) {
        // The label's block is tested whole, up to where the second block begins; of the others
        // just the header.
        size_t length = block == 0 ? blocks[1] : BLKHDR2_LENGTH;
        for (size_t i = 0; i < length; i++) {
            std::string damaged = whole;
            // Flips one bit, a different one from byte to byte: for byte 10 it is 1 << 2.
            damaged[block + i] = static_cast<char>(damaged[block + i] ^ (1 << i % 8));
            Result result = restore(damaged);
            // Damage to the label or within the first job's stretch must fail the restore, even in
            // a block of the second job that lies between. Elsewhere it may pass unnoticed.
            bool is_needed = block == 0 || (block >= stretch->start && block < stretch->end);
            EXPECT_TRUE(!is_needed || !result.is_good) << "byte " << i << " of the block at " << block;
            EXPECT_TRUE(result.is_good || result.is_explained) << "byte " << i << " of the block at " << block;
        }
    }
}

TEST_F(Damage, Anything) {
    std::mt19937 random(20);
    for (int round = 0; round < 700; round++) {
        std::string damaged = whole;
        size_t at = random() % whole.size();
        size_t length = std::min<size_t>(1 + random() % 6000, whole.size() - at);
        // Neither the label nor the last block is chosen: with 12 blocks both numbers lie in 1 to
        // 10, so blocks[one + 1] exists.
        size_t one = 1 + random() % (blocks.size() - 2), other = 1 + random() % (blocks.size() - 2);
        std::string block = whole.substr(blocks[one], blocks[one + 1] - blocks[one]);
        switch (round % 7) {
        case 0: damaged.replace(at, length, bytes(random, length)); break;
        case 1: damaged.replace(at, length, length, '\0'); break;
        case 2: damaged.erase(at, length); break;
        case 3: damaged.insert(at, bytes(random, length)); break;
        case 4: damaged.resize(at); break;
        case 5: damaged.replace(blocks[other], block.size(), block); break; // a write that went to the wrong place
        case 6: damaged.erase(blocks[one], block.size()); break;
        }
        SCOPED_TRACE("round " + std::to_string(round) + ", damage " + std::to_string(round % 7));
        Result result = restore(damaged);
        // The damage may miss what the first job needs, or one may equal other, so a good restore
        // is as valid as an explained failure.
        EXPECT_TRUE(result.is_good || result.is_explained);
    }
}

// Damage that the checksum can't show, as a faulty machine writes it: nothing that stands in a record header may crash
// the daemon or fill its memory.
TEST_F(Damage, NonsenseUnderARightChecksum) {
    std::mt19937 random(30);
    static constexpr uint32_t odd[] = {0,          1,          11,        12,         0x7FFFFFFF, 0x80000000,
                                       0xFFFFFFFF, 0xFFFFFFFE, 4096 - 24, 19'999'999, 20'000'000, 0xFFFFFFFB};
    for (int round = 0; round < 700; round++) {
        std::string damaged = whole;
        size_t index = random() % (blocks.size() - 1);
        size_t block = blocks[index], length = blocks[index + 1] - block;
        // Odd rounds hit one of the first three 4-byte fields behind the block header, even rounds
        // any offset that leaves the four bytes inside the block.
        size_t at = BLKHDR2_LENGTH + (round % 2 ? random() % 3 * 4 : random() % (length - BLKHDR2_LENGTH - 4));
        put_number(damaged, block + at, round % 3 ? odd[random() % std::size(odd)] : random());
        auto* data = reinterpret_cast<uint8_t*>(damaged.data() + block);
        // The checksum covers all from byte 4 to the block's end, so it has to be computed after
        // the change.
        put_number(damaged, block, bcrc32(data + 4, static_cast<int32_t>(length - 4)));
        write_file(path, damaged);
        Restore restore(catalog, bootstrap, "disk1");
        restore.fetch();
        EXPECT_NE(restore.end, "") << round;
    }
}
