// Which volume is where: one drive for each, moves between idle drives, and the volumes that restores still need.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "storage/daemon/played_director.h"
#include "storage/volume/restore/bootstrap.h"

using namespace sd_harness;
using testing::HasSubstr;

// Calls the reservation functions directly on two file devices for two played jobs, and compares
// the returned entries, the devices' fields and the error texts. No data is written; where a test
// needs a mounted or reserved drive, it sets the name or counter by hand. The DCRs made for a test
// are gathered in one list, which is freed before the devices are cleared, and the volume list
// must then be empty.
class VolumeList : public testing::Test {
protected:
    void SetUp() override {
        start_storage_daemon("", "Device { Name = disk2; Media Type = Disk; Device Type = File; RemovableMedia = no\n"
                                 "  Archive Device = FOLDER/volumes; AlwaysOpen = no }\n");
        job = std::make_unique<PlayedJob>(1);
        other_job = std::make_unique<PlayedJob>(2);
        disk1 = device("disk1");
        disk2 = device("disk2");
    }
    void TearDown() override {
        for (DCR* dcr : dcrs) free_dcr(dcr);
        for (DEVICE* dev : {disk1, disk2}) {
            // A volume on its way between drives stays in the list when free_volume is called, so
            // the swap marks have to go first.
            dev->swap_dev = nullptr;
            if (VOLRES* volume = dev->vol) volume->clear_swapping();
            free_volume(dev);
            dev->clear_unload();
            dev->clear_load();
            dev->VolHdr.VolName[0] = 0;
        }
        EXPECT_TRUE(is_vol_list_empty());
    }
    // Without an owner the first job gets the DCR. It stays in dcrs for TearDown to free, so a
    // test must not free it itself.
    DCR* dcr_on(DEVICE* dev, bool writing = true, PlayedJob* owner = nullptr) {
        return dcrs.emplace_back(new_dcr((owner ? owner : job.get())->jcr, nullptr, dev, writing));
    }
    static std::string listing() {
        std::string text;
        list_volumes(
            [](const char* part, int length, void* all) { static_cast<std::string*>(all)->append(part, length); },
            &text);
        return text;
    }

    std::unique_ptr<PlayedJob> job, other_job;
    std::vector<DCR*> dcrs;
    DEVICE *disk1, *disk2;
};

TEST_F(VolumeList, ADeviceHoldsOneVolumeAndOnlyItsOwnJobReplacesIt) {
    EXPECT_EQ(listing(), "");
    DCR* dcr = dcr_on(disk1);
    VOLRES* volume = reserve_volume(dcr, "V1");
    ASSERT_NE(volume, nullptr);
    EXPECT_EQ(reserve_volume(dcr, "V1"), volume);
    EXPECT_TRUE(volume->is_in_use());
    EXPECT_STREQ(dcr->VolumeName, "V1");

    DCR* stranger = dcr_on(disk1, true, other_job.get());
    EXPECT_EQ(reserve_volume(stranger, "V2"), nullptr);
    EXPECT_STREQ(stranger->jcr->errmsg, "Cannot free Volume \"V1\", because it is reserved by someone else.\n");
    EXPECT_TRUE(stranger->must_wait());
    EXPECT_FALSE(disk1->must_unload());

    // The name is set as if V1 were mounted, so that there is something to unload when V2 replaces
    // it.
    bstrncpy(disk1->VolHdr.VolName, "V1");
    EXPECT_NE(reserve_volume(dcr, "V2"), nullptr);
    EXPECT_TRUE(disk1->is_volume_to_unload());
    EXPECT_EQ(find_volume("V1"), nullptr);
    EXPECT_EQ(disk1->vol, find_volume("V2"));
}

TEST_F(VolumeList, OnlyAnIdleDriveLosesItsVolume) {
    DCR *here = dcr_on(disk1), *there = dcr_on(disk2, true, other_job.get());
    VOLRES* volume = reserve_volume(there, "V1");
    ASSERT_NE(volume, nullptr);
    // No writer and no reservation are counted there: the job has ended its data, and still closes the volume.
    bstrncpy(here->VolumeName, "V1");
    EXPECT_FALSE(here->can_i_write_volume());
    EXPECT_THAT(job->jcr->errmsg, HasSubstr("Volume=V1 in use on another device \"disk2\""));
    EXPECT_EQ(reserve_volume(here, "V1"), nullptr);
    EXPECT_EQ(disk1->vol, nullptr);

    // From here the reservation counter alone has to keep the volume on disk2.
    volume->clear_in_use();
    disk2->inc_reserved();
    EXPECT_EQ(reserve_volume(here, "V1"), nullptr);
    EXPECT_THAT(job->jcr->errmsg, testing::StartsWith("file device \"disk2\""));
    disk2->dec_reserved();

    bstrncpy(disk2->VolHdr.VolName, "V1");
    EXPECT_TRUE(here->can_i_write_volume());
    // The same entry moves, rather than a second one being made: disk1 gets it, disk2 loses it,
    // and swap_dev on disk1 names the drive that still has to unload.
    EXPECT_EQ(reserve_volume(here, "V1"), volume);
    EXPECT_EQ(disk1->vol, volume);
    EXPECT_EQ(disk2->vol, nullptr);
    EXPECT_EQ(volume->dev, disk1);
    EXPECT_EQ(disk1->swap_dev, disk2);
    EXPECT_TRUE(volume->is_swapping() && disk1->must_load() && disk2->must_unload());
    // On its way it is nobody else's, and stays when its job leaves.
    EXPECT_FALSE(volume_unused(here));
    // True doesn't mean that the entry has gone: the next call still meets it.
    EXPECT_TRUE(free_volume(disk1));
    EXPECT_EQ(reserve_volume(there, "V1"), nullptr);
    EXPECT_THAT(other_job->jcr->errmsg, HasSubstr("is busy swapping"));
    // The job that wanted it takes another one instead.
    EXPECT_NE(reserve_volume(here, "V2"), nullptr);
    EXPECT_EQ(find_volume("V1"), nullptr);
    EXPECT_EQ(disk1->swap_dev, nullptr);
}

TEST_F(VolumeList, AnyNumberOfFileDevicesReadAVolumeAndNobodyAppendsToIt) {
    // A reader on a file device gets an entry that isn't in the list, so the second device isn't
    // refused.
    for (DEVICE* dev : {disk1, disk2}) EXPECT_NE(reserve_volume(dcr_on(dev, false), "V1"), nullptr);
    EXPECT_TRUE(is_vol_list_empty());
    for (DEVICE* dev : {disk1, disk2}) EXPECT_TRUE(free_volume(dev));

    SD_JCR *first = job->jcr, *second = other_job->jcr;
    for (SD_JCR* jcr : {first, second, first}) {
        VOL_LIST* volume = new_restore_volume();
        bstrncpy(volume->VolumeName, "V1");
        // The first job brings V1 twice. Its second entry is refused and still belongs to the
        // caller, who frees it, so three attempts leave two entries, one for each job.
        if (!add_restore_volume(jcr, volume)) bfree(volume);
    }
    EXPECT_EQ(listing(), "Volume: V1 no device. volinuse=0\nVolume: V1 no device. volinuse=0\n");
    DCR* dcr = dcr_on(disk1);
    // In the first round both jobs still need V1, in the second just the other job does, and the
    // refusal is the same. The error lands in the first job's record both times, since dcr belongs
    // to it.
    for (SD_JCR* jcr : {first, second}) {
        bstrncpy(dcr->VolumeName, "V1");
        EXPECT_FALSE(dcr->can_i_write_volume());
        EXPECT_EQ(reserve_volume(dcr, "V1"), nullptr);
        EXPECT_STREQ(first->errmsg, "Could not reserve volume \"V1\" for append, because it will be read.\n");
        free_restore_volume_list(jcr);
    }
    EXPECT_NE(reserve_volume(dcr, "V1"), nullptr);
}

TEST_F(VolumeList, AWalkGoesOnWhereItsEntryWasTaken) {
    ASSERT_NE(reserve_volume(dcr_on(disk2), "V2"), nullptr);
    ASSERT_NE(reserve_volume(dcr_on(disk1), "V1"), nullptr);
    // V1 is listed first although V2 was reserved first, so the list doesn't follow the order of
    // reservation.
    EXPECT_EQ(listing(), "Reserved volume: V1 on file device " + std::string(disk1->print_name()) +
                             "\n    Reader=0 writers=0 reserves=0 volinuse=1\nReserved volume: V2 on file device " +
                             disk2->print_name() + "\n    Reader=0 writers=0 reserves=0 volinuse=1\n");
    VOLRES* volume = vol_walk_start();
    // The walk has hold of its entry: the name can still be read after the device gave it up, and
    // the next step finds V2 from there.
    free_volume(disk1);
    EXPECT_STREQ(volume->vol_name, "V1");
    volume = vol_walk_next(volume);
    ASSERT_NE(volume, nullptr);
    EXPECT_STREQ(volume->vol_name, "V2");
    EXPECT_EQ(vol_walk_next(volume), nullptr);
}
