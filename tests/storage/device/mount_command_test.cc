// A device whose folder is the mount point of a file system that a command mounts.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/sd_jobs.h"

using namespace sd_harness;
namespace fs = std::filesystem;

// A command that fails is run again and again, with a second in between.
int bmicrosleep(int32_t seconds, int32_t microseconds) {
    // Shortens a wait of a second or more to one millisecond and keeps shorter waits as they are.
    return usleep(seconds > 0 ? 1000 : static_cast<useconds_t>(microseconds));
}

TEST(MountCommand, WhatLiesInTheMountPointIsWhatTheCommandHasMounted) {
    start_storage_daemon(
        "", "Device { Name = removable; Media Type = Disk; Device Type = File; Archive Device = FOLDER/point\n"
            "  Mount Point = FOLDER/point; Requires Mount = yes; Mount Command = \"sh FOLDER/mount.sh\"\n"
            "  Unmount Command = true; LabelMedia = yes; AlwaysOpen = no; Random Access = yes }\n");
    // Without the file disk the test fails, and so does the command. With it, whatever lies in
    // other moves to the mount point, and the closing true reports success even if there was
    // nothing to move.
    write_file(folder + "/mount.sh", "cd " + folder + " && test -e disk && { mv other/* point; true; }");
    fs::create_directory(folder + "/point");
    const Records sent = files(1, 10, 3000);
    Catalog catalog;
    // Nobody is there to mount anything, so the job is expected to be refused. Further down this
    // is switched on, and there the job waits.
    catalog.has_operator = false;
    Backup refused(catalog, "refused", "removable");
    EXPECT_NE(refused.started, "3000 OK data\n");
    refused.file->close();
    refused.wait_for_end();
    EXPECT_TRUE(refused.has_message("cannot be mounted")) << testing::PrintToString(refused.messages);
    EXPECT_TRUE(fs::is_empty(folder + "/point"));

    // Only the existence of this file counts. The folder other doesn't exist yet, so the command
    // now succeeds and leaves the mount point empty for a new volume.
    write_file(folder + "/disk", "is there");
    Backup backup(catalog, "mounted", "removable");
    backup.store(sent);
    EXPECT_TRUE(backup.is_flawless()) << backup.end << testing::PrintToString(backup.messages);
    Restore restore(catalog, catalog.bootstrap("mounted", {{1, 10}}), "removable");
    EXPECT_TRUE(restore.fetch() == sent);

    // A job waits beside the wrong disk. Somebody pulls that out and puts in the right one.
    fs::create_directory(folder + "/pulled");
    // The file disk stays, so mounting still succeeds, but the volume that the catalog knows is no
    // longer there.
    fs::rename(folder + "/point/Vol-0001", folder + "/pulled/Vol-0001");
    catalog.has_operator = true;
    std::thread job([&] {
        Backup late(catalog, "late", "removable");
        late.store(sent);
        EXPECT_TRUE(late.end.find(" JobStatus=84 ") != std::string::npos)
            << late.end << testing::PrintToString(late.messages);
    });
    DEVICE* dev = nullptr;
    // Ends with the last device in the list, which is the one configured above.
    for (DEVRES* next = next_device(nullptr); next; next = next_device(next)) dev = next->dev;
    while (dev->blocked() != BST_WAITING_FOR_SYSOP) usleep(1000);
    // This has to come before the mount request: the next run of the command then finds Vol-0001
    // in other and moves it back to the mount point.
    fs::rename(folder + "/pulled", folder + "/other");
    EXPECT_THAT(DirectorLink().ask("mount removable drive=0"), testing::StartsWith("3001 OK mount requested."));
    job.join();
    EXPECT_TRUE(fs::exists(folder + "/point/Vol-0001"));
    EXPECT_TRUE(daemon_is_idle());
}
