// Restores whose volumes are of several media types: the job goes on from one device to another.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/sd_jobs.h"

using namespace sd_harness;

// Backs up onto several small volumes, then rewrites the bootstrap so that they alternate between
// two media types, which makes a restore change devices part way through. The two devices defined
// here share one folder, so only the bootstrap decides where a volume is read. The first test lets
// four such restores compete and then names a device that doesn't exist. The second cancels a
// restore while it waits for a device that another one holds.
static std::string device(const std::string& name, const std::string& media_type) {
    return "Device { Name = " + name + "; Media Type = " + media_type +
           "; Device Type = File; Archive Device = FOLDER/volumes; LabelMedia = yes; Random Access = yes\n"
           "  RemovableMedia = no; AlwaysOpen = no; Maximum Block Size = 9216 }\n";
}

static bool ended_well(const JobLink& job) {
    return job.end.find(" JobStatus=84 ") != std::string::npos;
}

// Every other volume becomes one of type "Odd", to be read by the device `odd`.
static std::string with_two_types(const std::string& bootstrap, const std::string& odd) {
    std::istringstream lines(bootstrap);
    std::string text, volume;
    for (std::string line; std::getline(lines, line);) {
        if (line.starts_with("Volume=")) volume = line;
        // The Volume line must come before its MediaType line. Its last character is the closing
        // quote, the one before it the last digit: a name ending in 3 becomes odd, one ending in 4
        // goes to disk1.
        const bool is_odd = volume.size() > 1 && (volume[volume.size() - 2] - '0') % 2 == 1;
        if (line.starts_with("MediaType=")) {
            line = is_odd ? "MediaType=\"Odd\"\nDevice=\"" + odd + "\"" : "MediaType=\"Disk\"\nDevice=\"disk1\"";
        }
        text += line + "\n";
    }
    return text;
}

static void start() {
    start_storage_daemon("", device("writer", "Disk") + device("odd", "Odd"));
}

TEST(ReadDevices, AJobGoesWhereItsVolumesCanBeRead) {
    start();
    Catalog catalog;
    // 60 records of 8000 bytes are 480,000 bytes, so volumes of at most 100,000 make five or more.
    catalog.max_volume_bytes = 100'000;
    Records sent;
    for (int32_t i = 1; i <= 60; i++) sent.push_back({i, 2, std::string(8000, static_cast<char>('A' + i % 50))});
    Backup backup(catalog, "backup", "writer");
    backup.store(sent);
    ASSERT_TRUE(ended_well(backup)) << backup.end;
    ASSERT_GT(catalog.volumes().size(), 4u);

    // Several at once: each holds a device while it looks for the other.
    std::vector<std::thread> jobs;
    for (int i = 0; i < 4; i++) {
        jobs.emplace_back([&, i] {
            // Two jobs start on each of the Disk devices, and all four need the single device
            // `odd`.
            Restore restore(catalog, with_two_types(catalog.bootstrap("backup", {{1, 60}}), "odd"),
                            i % 2 ? "disk1" : "writer");
            EXPECT_TRUE(restore.fetch() == sent);
            EXPECT_TRUE(ended_well(restore)) << restore.end << testing::PrintToString(restore.messages);
            EXPECT_TRUE(restore.has_message("Media Type change.  New read file device"));
        });
    }
    for (std::thread& job : jobs) job.join();

    // No device is called `missing`, so the records on the odd volumes can't come back.
    Restore restore(catalog, with_two_types(catalog.bootstrap("backup", {{1, 60}}), "missing"), "disk1");
    EXPECT_LT(restore.fetch().size(), sent.size());
    EXPECT_FALSE(ended_well(restore));
    EXPECT_TRUE(restore.has_message("No suitable device found to read Volume"))
        << testing::PrintToString(restore.messages);
    EXPECT_TRUE(daemon_is_idle());
    for (DEVRES* resource = next_device(nullptr); resource; resource = next_device(resource)) {
        EXPECT_FALSE(resource->dev->is_busy() || resource->dev->is_blocked()) << resource->hdr.name;
    }
}

// It had left its own device when it went to wait for the next one. That is another job's.
TEST(ReadDevices, AJobThatIsCancelledWhileItWaitsForADeviceLeavesItAlone) {
    start();
    Catalog catalog;
    catalog.prefix = "Large";
    catalog.max_volume_bytes = 3'000'000; // more than waits on a connection
    Records sent;
    for (int32_t i = 1; i <= 160; i++) sent.push_back({i, 2, std::string(50'000, static_cast<char>('A' + i % 50))});
    Backup backup(catalog, "large", "writer");
    backup.store(sent);
    ASSERT_TRUE(ended_well(backup)) << backup.end;
    // 160 records of 50,000 bytes are 8,000,000, which takes three volumes. Below, index 1 is the
    // second volume, read on disk1, and index 2 the third, which becomes Odd.
    ASSERT_EQ(catalog.stretches.size(), 3u);
    const uint32_t first = catalog.stretches[2].first + 1, last = catalog.stretches[2].last;
    const std::string odd_volume = with_two_types(catalog.bootstrap("large", {{first, last}}), "odd");
    const std::string both_volumes =
        with_two_types(catalog.bootstrap("large", {{catalog.stretches[1].first + 1, last}}), "odd");

    // Nothing is fetched from this job until the other one is cancelled. Its data don't fit into
    // the connection, so it stays on `odd`.
    Restore reading(catalog, odd_volume, "writer");
    ASSERT_EQ(reading.started, "3000 OK data\n");
    Restore waiting(catalog, both_volumes, "disk1");
    ASSERT_EQ(waiting.started, "3000 OK data\n");
    // fetch() below blocks until the job ends, so another thread cancels it, once the status shows
    // that it waits.
    std::thread canceller([&] {
        DirectorLink console;
        while (console.ask(".status waitreservation").find("3602") == std::string::npos) bmicrosleep(0, 10000);
        DirectorLink().ask("cancel Job=" + waiting.job + "\n");
    });
    waiting.fetch();
    canceller.join();
    EXPECT_THAT(waiting.end, testing::HasSubstr(" JobStatus=65 "));
    const Records back = reading.fetch();
    // Indexes begin at 1, so record `first` is at offset first - 1.
    EXPECT_TRUE(back == Records(sent.begin() + static_cast<int32_t>(first) - 1, sent.end()));
    EXPECT_TRUE(ended_well(reading)) << reading.end << testing::PrintToString(reading.messages);
    EXPECT_TRUE(daemon_is_idle());
}
