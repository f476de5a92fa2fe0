// A device that is a FIFO: another program takes the volumes out of it, and puts them back in for a restore.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include "lib/crypto/digest.h"
#include "support/sd_jobs.h"

using namespace sd_harness;

// Older streams have the first data in the label's block.
static std::string with_data_behind_label(const std::string& volume) {
    auto length_at = [&](size_t at) {
        uint32_t length;
        memcpy(&length, volume.data() + at + 4, 4);
        return ntohl(length);
    };
    // The first block's length is also the offset of the second block.
    const size_t label = length_at(0), first = length_at(label);
    // The header comes from the second block, followed by the label's records and then the data.
    // The result is label + first - BLKHDR2_LENGTH bytes long, one header less than the two blocks
    // had.
    std::string block = volume.substr(label, BLKHDR2_LENGTH) + volume.substr(BLKHDR2_LENGTH, label - BLKHDR2_LENGTH) +
                        volume.substr(label + BLKHDR2_LENGTH, first - BLKHDR2_LENGTH);
    auto put = [&](size_t at, uint32_t value) {
        value = htonl(value);
        memcpy(block.data() + at, &value, 4);
    };
    // The length goes in first because the checksum covers it.
    put(4, static_cast<uint32_t>(block.size()));
    put(0, bcrc32(reinterpret_cast<uint8_t*>(block.data()) + 4, static_cast<int32_t>(block.size() - 4)));
    return block + volume.substr(label + first);
}

TEST(Fifo, AllComesBack) {
    start_storage_daemon("", "Device { Name = pipe; Media Type = Disk; Device Type = Fifo; LabelMedia = yes\n"
                             "  Archive Device = FOLDER/pipe; RemovableMedia = no; AlwaysOpen = no }\n");
    const std::string pipe = folder + "/pipe";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    // The giver watches this device to see when the daemon has closed the pipe.
    const DEVICE* dev = next_device(next_device(nullptr))->dev;
    Catalog catalog;
    // One job per volume, so each of the three passes yields a volume of its own.
    catalog.max_volume_jobs = 1;
    Records all;
    std::string volumes[3], bootstrap;
    for (uint32_t i = 0; i < 3; i++) {
        const std::string job = "stream." + std::to_string(i);
        const Records sent = files(i, 60, i == 1 ? 3000 : 60000);
        // Opening a FIFO for writing waits for a reader, so the taker has to run beside the
        // backup. Its read ends when the writing side is closed, which gives one volume per pass.
        std::thread taker([&] { volumes[i] = read_file(pipe); });
        Backup backup(catalog, job, "pipe");
        backup.store(sent);
        EXPECT_TRUE(backup.is_flawless()) << backup.end << testing::PrintToString(backup.messages);
        taker.join();
        all.insert(all.end(), sent.begin(), sent.end());
        bootstrap += catalog.bootstrap(job, {{1, 60}});
    }
    volumes[1] = with_data_behind_label(volumes[1]);
    std::thread giver([&] {
        // The volumes go in one at a time, in the order in which the bootstrap names them.
        for (const std::string& volume : volumes) {
            write_file(pipe, volume);
            while (dev->is_open()) bmicrosleep(0, 1000); // or the next one would go on where this one ends
        }
    });
    Restore restore(catalog, bootstrap, "pipe");
    EXPECT_TRUE(restore.fetch() == all);
    EXPECT_TRUE(restore.is_flawless()) << restore.end << testing::PrintToString(restore.messages) << bootstrap;
    giver.join();
    EXPECT_TRUE(daemon_is_idle());
}
