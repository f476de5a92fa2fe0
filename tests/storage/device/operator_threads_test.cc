// Jobs that have no volume: they wait for an operator, who labels, mounts, unmounts, looks at the status, or cancels.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/sd_jobs.h"

using namespace sd_harness;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

// Tries the condition on the caller's thread every 10 milliseconds. The default of 60 seconds
// gives 60 * 100 = 6000 tries; the time that the condition itself takes comes on top.
template<class F>
static bool comes_true(F condition, int seconds = 60) {
    for (int tries = 0; tries < seconds * 100; tries++) {
        if (condition()) return true;
        bmicrosleep(0, 10000);
    }
    return false;
}

// A director's connection without a job, as the console's commands use it.
class Operator {
public:
    std::string ask(const std::string& line) {
        std::string answers;
        link_.send(line);
        for (Message message = link_.receive(); message.signal != BNET_EOD; message = link_.receive()) {
            if (message.signal != 0) return answers + "<lost>";
            answers += message.text.c_str(); // without the zero byte of reports
        }
        return answers;
    }

private:
    // Stays open as long as the operator lives, so successive commands go over the same
    // connection.
    DirectorLink link_;
};

class Operators : public testing::Test {
protected:
    static void SetUpTestSuite() {
        start_storage_daemon("Heartbeat Interval = 1",
                             "Device { Name = disk2; Media Type = Disk; Device Type = File; LabelMedia = yes\n"
                             "  Archive Device = FOLDER/volumes; Random Access = yes; RemovableMedia = no\n"
                             "  AlwaysOpen = no; Maximum Block Size = 4096 }\n");
    }
    void SetUp() override {
        // The second device in the list is disk2; the first one shares its folder, as a later test
        // shows.
        disk = next_device(next_device(nullptr))->dev;
        name = disk->print_name();
        // The daemon lives on through all tests, its volumes must not: the tests expect a fresh
        // catalog to begin with Vol-0001.
        for (const auto& entry : std::filesystem::directory_iterator(folder + "/volumes")) remove(entry.path());
    }
    void TearDown() override {
        // This comes first because it looks at the daemon as a whole; the device is checked after
        // that. The settings below belong to a device that the next test uses again, so whatever a
        // test changed is put back.
        EXPECT_TRUE(daemon_is_idle());
        EXPECT_FALSE(disk->is_blocked());
        EXPECT_FALSE(disk->is_busy());
        EXPECT_TRUE(is_vol_list_empty());
        disk->vol_poll_interval = 0;
        disk->max_volume_size = 0;
        disk->capabilities = disk->capabilities & ~CAP_REM;
    }
    bool waits() {
        return comes_true([&] { return disk->blocked() == BST_WAITING_FOR_SYSOP; });
    }
    static bool ended_well(const JobLink& job) { return job.end.find(" JobStatus=84 ") != std::string::npos; }

    // Belongs to the daemon's configuration; the tests only borrow it.
    DEVICE* disk;
    std::string name;
};

// All records have the same length, and the letter changes from one to the next: record 1 is all
// 'b', record 20 all 'a'.
static Records some_records(int32_t count, size_t length) {
    Records records;
    for (int32_t i = 1; i <= count; i++)
        records.push_back({i, 2, std::string(length, static_cast<char>('a' + i % 20))});
    return records;
}

TEST_F(Operators, AMountBringsTheJobOn) {
    Catalog catalog;
    catalog.makes_volumes = false;
    std::unique_ptr<Backup> backup;
    // The constructor doesn't return before the daemon has answered, so it needs a thread of its
    // own. The pointer may be used only after the join.
    std::thread job([&] { backup = std::make_unique<Backup>(catalog, "waits", "disk2"); });
    ASSERT_TRUE(waits());

    Operator console;
    EXPECT_THAT(console.ask("status"), HasSubstr("    Device is BLOCKED waiting to create a volume for:\n"
                                                 "       Pool:        Default\n       Media type:  Disk\n"));
    EXPECT_THAT(console.ask(".status running"), HasSubstr("Writing: Full Backup job waits JobId="));
    // Nothing is open while the job waits for its first volume, so there is nothing to unmount and
    // the wait goes on.
    EXPECT_EQ(console.ask("unmount disk2 drive=0"), "3901 Device \"" + name + "\" is already unmounted.\n");
    // The label puts the volume into the folder, but the catalog still offers none, so this alone
    // must not let the job go on.
    EXPECT_THAT(console.ask("label disk2 VolumeName=Vol-0001 PoolName=Default MediaType=Disk Slot=0 drive=0"),
                StartsWith("3000 OK label."));
    EXPECT_EQ(disk->blocked(), BST_WAITING_FOR_SYSOP) << "the job waits on";
    catalog.makes_volumes = true; // and so the volume is in the catalog
    EXPECT_EQ(console.ask("mount disk2 drive=0 slot=5"),
              "3001 OK mount requested. Specified slot ignored. Device=" + name + "\n");
    job.join();
    EXPECT_EQ(backup->started, "3000 OK data\n");
    EXPECT_THAT(console.ask("status"), HasSubstr("Device " + name + " is mounted with:\n    Volume:      Vol-0001\n"));
    EXPECT_EQ(backup->store(some_records(3, 1000)), "3000 OK append data\n");
    EXPECT_TRUE(ended_well(*backup)) << backup->end;
    EXPECT_TRUE(backup->has_message("Please use the \"label\" command to create a new Volume for:"));
    EXPECT_THAT(catalog.volumes(), ElementsAre("Vol-0001"));
}

// A director names the first of the devices that have one folder.
TEST_F(Operators, AMountBringsOnWhoeverWaitsForTheSameVolumes) {
    Catalog catalog;
    catalog.makes_volumes = false;
    std::unique_ptr<Backup> backup;
    std::thread job([&] { backup = std::make_unique<Backup>(catalog, "waits", "disk2"); });
    ASSERT_TRUE(waits());
    catalog.makes_volumes = true;
    // The command is for disk1 and changes nothing there, yet the job that waits on disk2 has to
    // wake up, because both look into the same folder.
    EXPECT_THAT(Operator().ask("mount disk1 drive=0"), HasSubstr("is always mounted"));
    job.join();
    EXPECT_EQ(backup->store(some_records(3, 1000)), "3000 OK append data\n");
    EXPECT_TRUE(ended_well(*backup)) << backup->end;
}

// A disk that is away says nothing against the volume that the job wants.
TEST_F(Operators, AJobGoesOnWithItsVolumeWhenTheDiskIsBack) {
    Catalog catalog;
    const std::string volumes = folder + "/volumes", away = folder + "/away";
    // The first round creates Vol-0001. The second one is to append to it, but begins while the
    // folder has another name.
    for (bool is_away : {false, true}) {
        if (is_away) std::filesystem::rename(volumes, away);
        std::unique_ptr<Backup> backup;
        std::thread job([&] { backup = std::make_unique<Backup>(catalog, is_away ? "second" : "first", "disk2"); });
        if (is_away) {
            EXPECT_TRUE(waits());
            std::filesystem::rename(away, volumes);
            EXPECT_THAT(Operator().ask("mount disk2 drive=0"), StartsWith("3001 OK mount requested."));
        }
        job.join();
        EXPECT_EQ(backup->store(some_records(3, 1000)), "3000 OK append data\n");
        EXPECT_TRUE(ended_well(*backup)) << backup->end;
        EXPECT_TRUE(daemon_is_idle());
    }
    // One volume that can still be appended to: the missing folder has neither spoiled it nor led
    // to a second one.
    ASSERT_THAT(catalog.volumes(), ElementsAre("Vol-0001"));
    EXPECT_EQ(catalog.get("Vol-0001", "VolStatus"), "Append");
}

// What an operator takes away stays away until he mounts it again.
TEST_F(Operators, AnUnmountedDeviceIsLeftAlone) {
    Catalog catalog;
    Backup first(catalog, "first", "disk2");
    ASSERT_EQ(first.started, "3000 OK data\n");
    catalog.makes_volumes = false;
    // The records add up to 100 * 10,000 = 1,000,000 bytes, so the volume is full after very few
    // of them, and the catalog has no next one.
    disk->max_volume_size = 20'000;
    std::thread job([&] { EXPECT_EQ(first.store(some_records(100, 10'000)), "3000 OK append data\n"); });
    ASSERT_TRUE(waits());
    Operator console;
    // The full volume was closed. An open device is what a tape would be.
    DCR* other = new_dcr(nullptr, nullptr, disk, false);
    // The device is opened under its lock because the waiting job uses it too. The other DCR
    // carries the volume's name for the open and is freed at once; the device itself stays open
    // for the unmount.
    disk->lock();
    bstrncpy(other->VolumeName, "Vol-0001");
    EXPECT_TRUE(disk->open(other, OPEN_READ_ONLY));
    disk->unlock();
    free_dcr(other);
    EXPECT_EQ(console.ask("unmount disk2 drive=0"), "3001 Device \"" + name + "\" unmounted.\n");
    EXPECT_EQ(disk->blocked(), BST_UNMOUNTED_WAITING_FOR_SYSOP);
    // From here on nothing but the unmount holds the job: there is room, there are volumes, the
    // device is polled and the job is woken. It must stay blocked all the same.
    disk->max_volume_size = 0;
    catalog.makes_volumes = true;
    disk->vol_poll_interval = 1;
    disk->wake_waiting_jobs();
    EXPECT_THAT(console.ask("status"), HasSubstr("Device is BLOCKED. User unmounted during wait for media/mount."));
    bmicrosleep(1, 200'000); // longer than a poll
    EXPECT_EQ(disk->blocked(), BST_UNMOUNTED_WAITING_FOR_SYSOP);
    EXPECT_THAT(catalog.volumes(), ElementsAre("Vol-0001"));
    // The answer sounds like a refusal, but it is this command that ends the wait.
    EXPECT_EQ(console.ask("mount disk2 drive=0"), "3906 File device \"" + name + "\" is always mounted.\n");
    job.join();
    EXPECT_TRUE(ended_well(first)) << first.end << testing::PrintToString(first.messages);
    // Heartbeats are due every second and the job has waited longer than that, so at least one
    // must have reached the client or the director.
    EXPECT_GT(first.file->heartbeats + first.heartbeats, 0);
    EXPECT_THAT(catalog.volumes(), ElementsAre("Vol-0001", "Vol-0002"));
}

// Two jobs write to the device, a third one wants to. The change of volumes waits for an operator who doesn't come.
TEST_F(Operators, CancelledJobsLeaveTheQueue) {
    Catalog catalog;
    Backup first(catalog, "one", "disk2"), second(catalog, "two", "disk2");
    ASSERT_EQ(first.started, "3000 OK data\n");
    ASSERT_EQ(second.started, "3000 OK data\n");
    catalog.makes_volumes = false;
    // Either job alone would write 200 * 10,000 = 2,000,000 bytes, so the first one soon needs a
    // new volume and gets none.
    disk->max_volume_size = 20'000;
    std::thread write_one([&] { first.store(some_records(200, 10'000)); });
    ASSERT_TRUE(waits());
    // Started only after the first job waits for the operator. This settles which one changes the
    // volume and which one queues behind it.
    std::thread write_two([&] { second.store(some_records(200, 10'000)); });
    ASSERT_TRUE(comes_true([&] { // it stands behind the first one
        // The count changes under the device's lock, so it is read under it as well.
        disk->lock();
        int32_t waiting = disk->num_waiting;
        disk->unlock();
        return waiting > 0;
    }));
    std::unique_ptr<Backup> third;
    // The device is blocked by the change of volumes, so this job may not get its answer before
    // the change is over; hence the thread.
    std::thread start_three([&] { third = std::make_unique<Backup>(catalog, "three", "disk2"); });

    Operator console;
    EXPECT_THAT(console.ask("cancel Job=two"), HasSubstr("marked to be canceled"));
    // Returns though no volume has come: the cancel has to reach a job that is queued behind
    // another one.
    write_two.join();
    EXPECT_THAT(second.end, StartsWith("3099 Job two end JobStatus=65 "));
    // The leaving job may wake the first one for a moment, so its return to the wait is given
    // time.
    EXPECT_TRUE(waits()) << "the first one looks for a volume and waits on";

    disk->max_volume_size = 0;
    catalog.makes_volumes = true;
    // The answer isn't checked, since it depends on whether the job waits at this moment.
    console.ask("mount disk2 drive=0"); // or it is just looking, since the second one has left
    write_one.join();
    EXPECT_TRUE(ended_well(first)) << first.end << testing::PrintToString(first.messages);
    start_three.join();
    EXPECT_EQ(third->store(some_records(3, 1000)), "3000 OK append data\n");
    EXPECT_TRUE(ended_well(*third)) << third->end << testing::PrintToString(third->messages);
}

TEST_F(Operators, AWaitHasAnEnd) {
    Catalog catalog;
    catalog.makes_volumes = false;
    // Uses up the current wait instead of sitting through it. The limit is set relative to the
    // waits already counted, and the wake makes the job look at the new values. Both are changed
    // under the lock, so the job never sees only one of them.
    auto run_out_of_time = [&](int32_t waits_left) {
        disk->lock();
        disk->rem_wait_sec = 0;
        disk->max_num_wait = disk->num_wait + waits_left;
        disk->unlock();
        disk->wake_waiting_jobs();
    };
    for (bool cancel : {false, true}) {
        const std::string name = cancel ? "late.1" : "late.0";
        std::unique_ptr<Backup> backup;
        std::thread job([&] { backup = std::make_unique<Backup>(catalog, name, "disk2"); });
        ASSERT_TRUE(waits());
        if (cancel) {
            EXPECT_THAT(Operator().ask("cancel Job=" + name), HasSubstr("marked to be canceled"));
        } else {
            // With 2 the current wait may be followed by one more. That one is recognised by its
            // length of 2 * 60 * 60 = 7200 seconds, so the test can't mistake the old wait for the
            // new one.
            run_out_of_time(2); // the next wait is twice as long
            ASSERT_TRUE(comes_true([&] {
                disk->lock();
                // Outside its waits the times belong to the job alone.
                bool again = disk->blocked() == BST_WAITING_FOR_SYSOP && disk->wait_sec == 2 * 60 * 60;
                disk->unlock();
                return again;
            }));
            // With 1 no further wait is allowed, and the job has to give up.
            run_out_of_time(1);
        }
        job.join();
        // The job never got as far as sending data, so the client just hangs up before the end of
        // the job is awaited.
        backup->file->close();
        backup->wait_for_end();
        EXPECT_THAT(backup->end, StartsWith("3099 Job " + name + " end JobStatus=" + (cancel ? "65 " : "102 ")));
        // The message about the time belongs to the job that ran out of it; a cancelled one must
        // not report it.
        EXPECT_EQ(backup->has_message("Max time exceeded waiting to mount Storage Device"), !cancel);
    }
    // Where the device is polled, nobody need come.
    disk->vol_poll_interval = 1;
    // No command is sent in this part. The volume appears in the catalog only after the wait has
    // begun, so it can only be the poll that finds it.
    std::unique_ptr<Backup> backup;
    std::thread job([&] { backup = std::make_unique<Backup>(catalog, "polls", "disk2"); });
    ASSERT_TRUE(waits());
    catalog.makes_volumes = true;
    job.join();
    EXPECT_EQ(backup->store(some_records(1, 10)), "3000 OK append data\n");
    EXPECT_TRUE(ended_well(*backup)) << backup->end;
}

// The director is killed while its job waits for a volume: nobody is left who could cancel it.
TEST_F(Operators, AJobWithoutItsDirectorGivesTheDeviceBack) {
    Catalog catalog;
    catalog.makes_volumes = false;
    // Built from the bare connection instead of a Backup, so that the test can cut the director's
    // socket while the client still waits for an answer.
    JobLink orphan(catalog, "orphan", 'B');
    EXPECT_THAT(orphan.use_device("disk2", true), StartsWith("3000 OK use device"));
    orphan.run();
    std::thread client([&] {
        FileLink file(orphan.job, orphan.key);
        file.ask("append open session\n");
        // Blocks until the daemon gives the job up, so the join below also shows that the wait has
        // ended.
        EXPECT_NE(file.ask("append data 1\n"), "3000 OK data\n");
    });
    ASSERT_TRUE(waits());
    // Cuts the connection in both directions but leaves the descriptor open, so its owner can
    // still close it in the usual way.
    shutdown(orphan.socket->m_fd, SHUT_RDWR);
    client.join();
    catalog.makes_volumes = true;
    // Can only start once the orphan has let go of the device, which is still the same disk2.
    Backup next(catalog, "next", "disk2");
    EXPECT_EQ(next.store(some_records(3, 1000)), "3000 OK append data\n");
    EXPECT_TRUE(ended_well(next)) << next.end;
}

// A disk that can be taken out: the director's new volume comes late, or the disk does.
TEST_F(Operators, APolledDiskGetsItsNewVolume) {
    disk->capabilities = disk->capabilities | CAP_REM;
    disk->vol_poll_interval = 1;
    const std::string disk_folder = folder + "/volumes", away = folder + "/away";
    // In the first round the folder is there and the catalog has no volume; in the second it is
    // the other way round. Either way the missing half arrives later and no operator sends a
    // mount.
    for (const bool is_disk_late : {false, true}) {
        SCOPED_TRACE(is_disk_late);
        Catalog catalog;
        // Each round has a new catalog but the same folder. Different prefixes keep the second
        // round's volume from having the name of the one that the first round left there.
        catalog.prefix = is_disk_late ? "Disk" : "Volume";
        catalog.makes_volumes = is_disk_late;
        if (is_disk_late) std::filesystem::rename(disk_folder, away);
        std::unique_ptr<Backup> backup;
        std::thread job([&] { backup = std::make_unique<Backup>(catalog, catalog.prefix, "disk2"); });
        EXPECT_TRUE(waits());
        // At 1.5 seconds against an interval of 1, a poll comes round while the volume or the disk
        // is still missing, and the job must survive that.
        bmicrosleep(1, 500'000); // longer than a poll
        catalog.makes_volumes = true;
        if (is_disk_late) std::filesystem::rename(away, disk_folder);
        job.join();
        EXPECT_EQ(backup->store(some_records(1, 10)), "3000 OK append data\n");
        EXPECT_TRUE(ended_well(*backup)) << backup->end;
        // Polling doesn't replace the request to the operator: the job must have asked in both
        // rounds.
        EXPECT_TRUE(backup->has_message("Please")) << testing::PrintToString(backup->messages);
    }
}
