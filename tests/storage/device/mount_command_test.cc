// A device whose folder is the mount point of a file system that a command mounts.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/sd_jobs.h"

using namespace sd_harness;
namespace fs = std::filesystem;

// A command that fails is run again and again, with a second in between.
int bmicrosleep(int32_t seconds, int32_t microseconds) {
    return usleep(seconds > 0 ? 1000 : static_cast<useconds_t>(microseconds));
}

TEST(MountCommand, NothingIsWrittenIntoAnEmptyMountPoint) {
    start_storage_daemon(
        "", "Device { Name = removable; Media Type = Disk; Device Type = File; Archive Device = FOLDER/point\n"
            "  Mount Point = FOLDER/point; Requires Mount = yes; Mount Command = \"test -e FOLDER/disk\"\n"
            "  Unmount Command = true; LabelMedia = yes; AlwaysOpen = no; Random Access = yes }\n");
    fs::create_directory(folder + "/point");
    const Records sent = files(1, 10, 3000);
    Catalog catalog;
    catalog.has_operator = false;
    Backup refused(catalog, "refused", "removable");
    EXPECT_NE(refused.started, "3000 OK data\n");
    refused.file->close();
    refused.wait_for_end();
    EXPECT_TRUE(refused.has_message("cannot be mounted")) << testing::PrintToString(refused.messages);
    EXPECT_TRUE(fs::is_empty(folder + "/point"));

    write_file(folder + "/disk", "is there");
    Backup backup(catalog, "mounted", "removable");
    backup.store(sent);
    EXPECT_TRUE(backup.is_flawless()) << backup.end << testing::PrintToString(backup.messages);
    Restore restore(catalog, catalog.bootstrap("mounted", {{1, 10}}), "removable");
    EXPECT_TRUE(restore.fetch() == sent);
    EXPECT_TRUE(daemon_is_idle());
}
