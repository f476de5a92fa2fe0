// Which device a job gets, what it is told when it gets none, and what it leaves behind.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "storage/daemon/played_director.h"

using namespace sd_harness;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

// These devices share one folder and the media type Disk, so the choice between them depends on
// their state and not on the medium. The library has two drives, "archive" can only be read, and
// "a disk" has a blank in its name and room for two jobs.
static constexpr char more_devices[] =
    "Device { Name = drive1; Media Type = Disk; Device Type = File; Archive Device = FOLDER/volumes; Autochanger = "
    "yes\n"
    "  RemovableMedia = no; AlwaysOpen = no; LabelMedia = yes; Random Access = yes }\n"
    "Device { Name = drive2; Media Type = Disk; Device Type = File; Archive Device = FOLDER/volumes; Autochanger = "
    "yes\n"
    "  RemovableMedia = no; AlwaysOpen = no; LabelMedia = yes; Random Access = yes }\n"
    "Autochanger { Name = library; Device = drive1, drive2; Changer Device = /dev/null; Changer Command = /dev/null }\n"
    "Device { Name = archive; Media Type = Disk; Device Type = File; Archive Device = FOLDER/volumes; Read Only = yes\n"
    "  RemovableMedia = no; AlwaysOpen = no }\n"
    "Device { Name = \"a disk\"; Media Type = Disk; Device Type = File; Archive Device = FOLDER/volumes\n"
    "  RemovableMedia = no; AlwaysOpen = no; Maximum Concurrent Jobs = 2 }\n";

// Each test plays one or more jobs against devices inside this process. A PlayedJob sends the
// request and has a thread that answers from the shared catalog, and the test then looks at the
// device, the volume and the replies. A request that has to wait blocks its caller, so such
// requests run through std::async while the test changes what they wait for.
class Reservation : public testing::Test {
protected:
    void SetUp() override {
        start_storage_daemon("", more_devices);
        catalog.clear();
        // The order counts: FindMedia=1 is answered with the first volume of the pool, FindMedia=2
        // with the second, so V1 is offered before V2.
        for (const char* volume : {"V1", "V2", "V3", "V4"}) catalog.add("A", volume);
        catalog.add("B", "W1");
    }
    void TearDown() override {
        for (const char* name : {"disk1", "drive1", "drive2", "a disk"}) {
            // The jobs of a test are local to it and gone by now, so a device that is still busy
            // was left reserved by one of them.
            EXPECT_FALSE(device(name)->is_busy()) << name;
            free_volume(device(name)); // idle drives of a library keep theirs
        }
    }
    // The device that the job got.
    static std::string device_of(const PlayedJob& job) {
        // A job may have a DCR for a device without having reserved it; that counts as no device
        // and gives an empty name.
        DCR* dcr = job.jcr->dcr;
        return dcr && dcr->dev && dcr->is_reserved() ? dcr->dev->name() : "";
    }
    // The callback has no captures, so that it can be passed as a plain function; the text to
    // append to travels through the last argument.
    static std::string refusals(SD_JCR* jcr) {
        std::string text;
        send_drive_reserve_messages(
            jcr, [](const char* part, int length, void* all) { static_cast<std::string*>(all)->append(part, length); },
            &text);
        return text;
    }
    // Waits until the job, which runs its request on another thread, has been refused with this number.
    static std::string refused_with(SD_JCR* jcr, const std::string& number) {
        // Up to 3000 looks, 20 ms apart, allow a minute. If the number doesn't come, the last text
        // is returned, and the failed comparison shows what was there instead.
        for (int tries = 0; tries < 3000; tries++) {
            std::string text = refusals(jcr);
            // The blanks around the number belong to the pattern, so that the same digits
            // elsewhere in a message don't count.
            if (text.find("   " + number + " ") != std::string::npos) return text;
            bmicrosleep(0, 20000);
        }
        return refusals(jcr);
    }
};

TEST_F(Reservation, AJobThatWantsADriveForItselfGetsAFreeOneOrTheLeastBusy) {
    std::vector<std::unique_ptr<PlayedJob>> jobs;
    std::vector<std::string> chosen;
    // The jobs stay in the vector, so reservations add up. Jobs 1 and 2 take the free drives; job
    // 3 finds one job on each and gets drive1, job 4 finds 2 against 1 and gets drive2, and job 5
    // finds 2 against 2 and gets drive1, which then has 3.
    for (uint32_t id = 1; id <= 5; id++) {
        jobs.push_back(std::make_unique<PlayedJob>(id, false));
        ASSERT_TRUE(jobs.back()->append_to({"library"}));
        chosen.push_back(device_of(*jobs.back()));
    }
    EXPECT_THAT(chosen, ElementsAre("drive1", "drive2", "drive1", "drive2", "drive1"));
    // A volume can be on one drive at a time. V1 is on drive1, so the jobs on drive2 are given V2,
    // the next in the catalog.
    EXPECT_STREQ(jobs[2]->jcr->dcr->VolumeName, "V1");
    EXPECT_STREQ(jobs[3]->jcr->dcr->VolumeName, "V2");
    EXPECT_EQ(device("drive1")->num_reserved(), 3);
}

// Another job may have the mutex as long as its director is silent.
TEST_F(Reservation, AJobLeavesADeviceThatItHasntReservedWithoutItsMutex) {
    PlayedJob job(1);
    DEVICE* dev = device("disk1");
    DCR* dcr = new_dcr(job.jcr, nullptr, dev, true);
    // The test holds the mutex while another thread frees the DCR. If that took the mutex for a
    // device it hasn't reserved, it would still be waiting after 60 seconds.
    dev->lock();
    auto leaving = std::async(std::launch::async, [dcr] { free_dcr(dcr); });
    EXPECT_EQ(leaving.wait_for(std::chrono::seconds(60)), std::future_status::ready);
    // Unlocked even when the check has failed, because the future waits for its thread when it is
    // destroyed, and that thread might need the mutex.
    dev->unlock();
}

TEST_F(Reservation, AJobTakesAnotherDeviceWhenSomebodyHasTheMutexForLong) {
    PlayedJob writer(1), reader(2);
    DEVICE* dev = device("disk1");
    dev->lock();
    // Both jobs name the locked device first and have a second choice that suits them: the writer
    // a disk, the reader the read-only archive.
    auto reserved = std::async(std::launch::async, [&] {
        return writer.append_to({"disk1", "a disk"}) && reader.read_from({"disk1", "archive"});
    });
    EXPECT_EQ(reserved.wait_for(std::chrono::seconds(60)), std::future_status::ready);
    // This comes before get(), which would hang if a request were still waiting for the mutex.
    dev->unlock();
    EXPECT_TRUE(reserved.get());
    EXPECT_EQ(device_of(writer), "a disk");
}

TEST_F(Reservation, AJobThatPrefersMountedVolumesJoinsItsPool) {
    PlayedJob first(1), second(2), other_pool(3);
    ASSERT_TRUE(first.append_to({"a disk"}));
    // The second job names disk1 first, and it is free. It still goes to "a disk", where a volume
    // of its pool is already in use.
    ASSERT_TRUE(second.append_to({"disk1", "a disk"}));
    EXPECT_EQ(device_of(second), "a disk");
    EXPECT_STREQ(second.jcr->dcr->VolumeName, "V1");
    // For pool B it is the other way round: the device named first is in use for pool A, so the
    // job goes on to disk1.
    ASSERT_TRUE(other_pool.append_to({"a disk", "disk1"}, "B"));
    EXPECT_EQ(device_of(other_pool), "disk1");
    EXPECT_STREQ(other_pool.jcr->dcr->VolumeName, "W1");
    second.end();
    // One of two jobs has left: the count falls from 2 to 1, and V1 stays in the list of volumes
    // as long as the first job uses it. When that ends too, V1 is gone from the list.
    EXPECT_EQ(device("a disk")->num_reserved(), 1);
    EXPECT_NE(find_volume("V1"), nullptr);
    first.end();
    EXPECT_EQ(find_volume("V1"), nullptr);
    // In the reply the blank of the device name travels as \1.
    EXPECT_THAT(first.replies(), Contains("3000 OK use device device=a\1disk\n"));
}

TEST_F(Reservation, AWaitingJobSaysWhyAndTakesTheDeviceAsSoonAsItIsFree) {
    PlayedJob first(1), second(2), third(3);
    ASSERT_TRUE(first.append_to({"a disk"}));
    // Two jobs are the limit of this device, so the third has to wait although its pool and volume
    // would fit.
    ASSERT_TRUE(second.append_to({"a disk"}));
    auto start = std::chrono::steady_clock::now();
    auto reserved = std::async(std::launch::async, [&] { return third.append_to({"a disk"}); });
    // Seeing the refusal first makes sure that the third job has really met the full device before
    // the first one ends.
    EXPECT_EQ(refused_with(third.jcr, "3609"), "   3609 JobId=3 Max concurrent jobs=2 exceeded on file device " +
                                                   std::string(device("a disk")->print_name()) + ".\n");
    EXPECT_EQ(reserved.wait_for(std::chrono::milliseconds(200)), std::future_status::timeout);
    first.end(); // without ever having used the device
    EXPECT_TRUE(reserved.get());
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(25));
    EXPECT_EQ(device_of(third), "a disk");
    // The reasons for waiting are dropped once the job has its device.
    EXPECT_EQ(refusals(third.jcr), "");
}

// The state of the device decides; a cancelled job stops waiting at once and holds nothing.
TEST_F(Reservation, ABusyOrUnmountedDeviceIsRefused) {
    DEVICE* dev = device("disk1");
    // Each case puts the device into a state that forbids reading or appending, names the refusal
    // expected, and can undo the state. 3601 and 3604 are the same unmounted device, seen by a
    // reader and by a writer.
    const struct {
        const char* number;
        bool append;
        void (*begin)(DEVICE*);
        void (*end)(DEVICE*);
    } cases[] = {
        {"3601", false, [](DEVICE* d) { d->set_blocked(BST_UNMOUNTED); },
         [](DEVICE* d) { d->set_blocked(BST_NOT_BLOCKED); }},
        {"3602", false, [](DEVICE* d) { ++d->num_writers; }, [](DEVICE* d) { --d->num_writers; }},
        {"3603", true, [](DEVICE* d) { d->set_read(); }, [](DEVICE* d) { d->clear_read(); }},
        {"3604", true, [](DEVICE* d) { d->set_blocked(BST_UNMOUNTED); },
         [](DEVICE* d) { d->set_blocked(BST_NOT_BLOCKED); }},
        {"3608", true,
         [](DEVICE* d) {
             ++d->num_writers;
             bstrncpy(d->pool_name, "other");
         },
         [](DEVICE* d) { --d->num_writers; }},
    };
    for (const auto& test : cases) {
        PlayedJob job(7);
        // The state must be there before the request starts, or the job would simply get the
        // device.
        test.begin(dev);
        auto reserved = std::async(std::launch::async,
                                   [&] { return test.append ? job.append_to({"disk1"}) : job.read_from({"disk1"}); });
        EXPECT_THAT(refused_with(job.jcr, test.number), HasSubstr(test.number));
        // The status is set before the wake-up, so that the waiting thread finds the job cancelled
        // when it looks again.
        job.jcr->setJobStatus(JS_CANCELED);
        interrupt_job(job.jcr, false);
        ASSERT_EQ(reserved.wait_for(std::chrono::seconds(60)), std::future_status::ready) << test.number;
        EXPECT_FALSE(reserved.get());
        EXPECT_EQ(dev->num_reserved(), 0) << test.number;
        // Ending the job joins the director's thread, so the replies are complete when they are
        // searched below.
        job.end();
        test.end(dev);
        EXPECT_THAT(job.replies(), Contains(StartsWith("3924 Device \"disk1\" not in SD")));
    }
}

TEST_F(Reservation, ReadersHaveADeviceForThemselves) {
    PlayedJob reader(1), second(2), writer(3);
    ASSERT_TRUE(reader.read_from({"disk1"}));
    // For a job that only reads, both pointers lead to the same DCR.
    EXPECT_EQ(reader.jcr->read_dcr, reader.jcr->dcr);
    EXPECT_TRUE(device("disk1")->is_reserved_for_read());
    // Even another reader can't share the device, so it gets its second choice; so does the writer
    // after it.
    ASSERT_TRUE(second.read_from({"disk1", "a disk"}));
    EXPECT_STREQ(second.jcr->read_dcr->dev->name(), "a disk");
    ASSERT_TRUE(writer.append_to({"disk1", "library"}));
    EXPECT_EQ(device_of(writer), "drive1");
    // A copying job reads here and writes there.
    ASSERT_TRUE(reader.append_to({"drive2"}));
    EXPECT_STREQ(reader.jcr->read_dcr->dev->name(), "disk1");
    // The second request gives the job a new DCR for writing, while read_dcr keeps disk1 with its
    // one reservation.
    EXPECT_EQ(device_of(reader), "drive2");
    EXPECT_EQ(device("disk1")->num_reserved(), 1);
}

TEST_F(Reservation, AReadOnlyDeviceIsForReaders) {
    PlayedJob reader(1), writer(2);
    ASSERT_TRUE(reader.read_from({"archive"}));
    // The archive is free again, so the writer below passes it over for being read-only and not
    // for being busy.
    reader.end();
    ASSERT_TRUE(writer.append_to({"archive", "a disk"}));
    EXPECT_EQ(device_of(writer), "a disk");
}

// A director's command is labelling a volume there, and needs the device as it is.
TEST_F(Reservation, AReaderThatWaitsItsTurnChangesNothing) {
    DEVICE* dev = device("disk1");
    dev->dblock(BST_WRITING_LABEL);
    // The append state stands for the work of the director's command. The reader is granted the
    // device in the meantime, but must not clear this state.
    dev->set_append();
    PlayedJob reader(1);
    EXPECT_TRUE(std::async(std::launch::async, [&] { return reader.read_from({"disk1"}); }).get());
    EXPECT_TRUE(dev->can_append());
    dev->clear_append();
    dev->dunblock();
}

TEST_F(Reservation, ARequestThatCannotBeMetFailsAtOnceAndClosesTheJob) {
    // The cases are an unknown device, a media type that doesn't fit, a storage line without its
    // stripe field, and a misspelt keyword. The replies show \1 as a blank again. The last two
    // send no end-of-data, since the first bad line already ends the request.
    const struct {
        std::vector<std::string> lines;
        const char* reply;
    } cases[] = {
        {{storage_line("A", true), "use device=no\1such\n", "", ""},
         "3924 Device \"no such\" not in SD Device resources or no matching Media Type.\n"},
        {{storage_line("A", true, "Tape"), "use device=disk1\n", "", ""}, "3924 Device \"disk1\" not in SD"},
        {{"use storage=a\1b media_type=Disk pool_name=A pool_type=Backup append=1 copy=0\n"},
         "3913 Bad use command: use storage=a b media_type=Disk pool_name=A pool_type=Backup append=1 copy=0\n"},
        {{storage_line("A", true), "use devices=disk1\n"}, "3913 Bad use command: use devices=disk1\n"},
    };
    for (const auto& test : cases) {
        PlayedJob job(1);
        auto start = std::chrono::steady_clock::now();
        EXPECT_FALSE(job.use(test.lines));
        // A device that is merely busy would make the job wait. Here waiting can't help, so the
        // answer has to come quickly.
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
        // The key is cleared along with the job, so it can't be used to authenticate for it any
        // more.
        EXPECT_STREQ(job.jcr->sd_auth_key, "");
        EXPECT_TRUE(job.jcr->is_job_canceled());
        job.end();
        EXPECT_THAT(job.replies(), Contains(StartsWith(test.reply)));
    }
}

TEST_F(Reservation, ASilentDirectorKeepsNobodyElseWaiting) {
    PlayedJob stuck(1), elsewhere(2), behind(3);
    // The stuck job reserves disk1 and then asks for a volume, but gets no answer, so it stays in
    // the middle of its request.
    stuck.silent = true;
    auto reserved = std::async(std::launch::async, [&] { return stuck.append_to({"disk1"}); });
    while (device("disk1")->num_reserved() == 0) bmicrosleep(0, 1000);
    ASSERT_TRUE(elsewhere.append_to({"a disk"}));
    // On the same device the wait is short, and then the device counts as what it is: used by one job.
    ASSERT_TRUE(behind.append_to({"disk1"}));
    // The first request is still unanswered, which shows that the others got their devices beside
    // it and not after it.
    EXPECT_EQ(reserved.wait_for(std::chrono::seconds(0)), std::future_status::timeout);
    stuck.jcr->setJobStatus(JS_CANCELED);
    interrupt_job(stuck.jcr, false);
    ASSERT_EQ(reserved.wait_for(std::chrono::seconds(60)), std::future_status::ready);
    EXPECT_FALSE(reserved.get());
    // The one reservation left belongs to the job that came behind; the cancelled one has given
    // back its own.
    EXPECT_EQ(device("disk1")->num_reserved(), 1);
}

// An operator may label one there.
TEST_F(Reservation, AFreeDeviceIsKeptWhenThereIsNoVolume) {
    catalog.clear();
    PlayedJob job(1);
    ASSERT_TRUE(job.append_to({"disk1"}));
    // The job has the device without a volume: the name is empty, any_volume is set, and no volume
    // is tied to the device.
    EXPECT_STREQ(job.jcr->dcr->VolumeName, "");
    EXPECT_TRUE(job.jcr->dcr->any_volume);
    EXPECT_EQ(device("disk1")->vol, nullptr);
}

// The other device stays free for restores and other pools, also when no more jobs can wait on the first one.
TEST_F(Reservation, JobsThatHaveNoVolumeWaitOnOneDevice) {
    catalog.clear();
    PlayedJob first(1), second(2), third(3);
    ASSERT_TRUE(first.append_to({"a disk"}));
    {
        // Both jobs are declared before the future inside this block, so its thread has ended
        // before they are destroyed.
        PlayedJob at_once(4), too(5); // the first one waits only when its client has come
        ASSERT_TRUE(at_once.append_to({"a disk", "disk1"}));
        EXPECT_EQ(device_of(at_once), "a disk");
        // The first job and at_once fill "a disk". disk1 is free, but this job must wait and not
        // occupy a second device for lack of a volume.
        auto reserved = std::async(std::launch::async, [&] { return too.append_to({"a disk", "disk1"}); });
        EXPECT_EQ(reserved.wait_for(std::chrono::milliseconds(300)), std::future_status::timeout);
        too.jcr->setJobStatus(JS_CANCELED);
        // Wakes the waiting job, which then sees that it is cancelled.
        notify_device_release();
        EXPECT_FALSE(reserved.get());
    }
    // Now the first job counts as waiting for an operator. at_once has gone with its block, so
    // there is room for one more job, and the second joins although it names disk1 first.
    device("a disk")->set_blocked(BST_WAITING_FOR_SYSOP);
    ASSERT_TRUE(second.append_to({"disk1", "a disk"}));
    EXPECT_EQ(device_of(second), "a disk");
    auto reserved = std::async(std::launch::async, [&] { return third.append_to({"disk1", "a disk"}); });
    EXPECT_THAT(refused_with(third.jcr, "3609"), HasSubstr("Max concurrent jobs=2"));
    // With a volume in the catalog the reason to wait is gone. The third job notices it only when
    // it is woken, hence the notification after the change.
    catalog.add("A", "V1");
    notify_device_release();
    EXPECT_TRUE(reserved.get());
    EXPECT_STREQ(third.jcr->dcr->VolumeName, "V1");
    device("a disk")->set_blocked(BST_NOT_BLOCKED);
}
