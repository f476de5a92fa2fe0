// What goes to the director's catalog and what its answers do.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>

#include "scripted_mover.h"

using namespace sd_harness;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

// Volumes that other jobs use.
static std::set<std::string> in_use;
// The tests decide through in_use which volumes are free. The answer depends on VolumeName at the
// time of the call, so the name from the director's answer has to be in place first.
bool DCR::can_i_write_volume() {
    return !in_use.contains(VolumeName);
}
// One static record serves every call, so the pointer stays valid and nobody may free it. A
// reservation can't fail here, whatever name is asked for.
VOLRES* reserve_volume(DCR* dcr, const char*) {
    static VOLRES volume;
    dcr->reserved_volume = true;
    return &volume;
}

// The name goes in as it travels, with \1 for a space. VolBytes and MediaId are above 4294967295,
// so a field cut to 32 bits shows up in the checks. What comes last is left to the caller: "\n"
// alone gives a line without its ScratchPoolId.
static std::string volume_line(const std::string& name, const std::string& status = "Append",
                               const std::string& rest = " ScratchPoolId=0\n") {
    return "1000 OK VolName=" + name +
           " VolJobs=1 VolFiles=2 VolBlocks=3 VolBytes=5000000000 VolMounts=4 VolErrors=0 VolWrites=6 MaxVolBytes=0 "
           "VolCapacityBytes=0 VolStatus=" +
           status +
           " Slot=7 MaxVolJobs=0 MaxVolFiles=0 InChanger=1 VolReadTime=0 VolWriteTime=8 EndFile=1 EndBlock=9 "
           "VolParts=0 LabelType=0 MediaId=6000000000" +
           rest;
}

// The test's own thread plays both sides over a socket pair: the job asks through dir_bsock, and
// the director reads and answers at the other end. Whatever a call is to receive must therefore be
// sent before that call.
class CatalogRequests : public testing::Test {
protected:
    void SetUp() override {
        start_storage_daemon();
        // The set outlives a test, and a name left in it would make the next search pass over a
        // good volume.
        in_use.clear();
        int ends[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
        sockaddr_storage nobody{};
        auto* address = reinterpret_cast<sockaddr*>(&nobody);
        jcr = new_jcr<SD_JCR>(stored_free_jcr);
        jcr->dir_bsock = init_bsock(jcr, ends[0], "director", "test", 0, address);
        director = std::make_unique<Link>(init_bsock(nullptr, ends[1], "storage", "test", 0, address));
        jcr->JobId = 1;
        jcr->setJobType(JT_BACKUP);
        bstrncpy(jcr->Job, "J");
        dcr = new_dcr(jcr, nullptr, next_device(nullptr)->dev, true);
        // The space is there on purpose: the requests must show it as my\1pool.
        bstrncpy(dcr->pool_name, "my pool");
        bstrncpy(dcr->media_type, "Disk");
    }
    void TearDown() override {
        free_dcr(dcr);
        free_jcr(jcr);
    }
    // The answers wait on the connection before the question comes.
    void answer(const std::string& line) { director->send(line); }
    // Takes the oldest message not yet read, so requests have to be checked in the order in which
    // they were sent.
    std::string request() { return director->receive().text; }

    SD_JCR* jcr;
    DCR* dcr;
    std::unique_ptr<Link> director;
};

// The name is sent as "a\1b" and must be "a b" again once the answer is taken in.
TEST_F(CatalogRequests, AVolumeLineCountsOnlyWhenItIsWhole) {
    bstrncpy(dcr->VolumeName, "a b");
    answer(volume_line("a\1b", "Read-Only"));
    EXPECT_TRUE(dir_get_volume_info(dcr, GET_VOL_INFO_FOR_READ));
    EXPECT_EQ(request(), "CatReq Job=J GetVolInfo VolName=a\1b write=0\n");
    EXPECT_STREQ(dcr->VolumeName, "a b");
    EXPECT_STREQ(dcr->VolCatInfo.VolCatStatus, "Read-Only");
    EXPECT_EQ(dcr->VolCatInfo.VolCatBytes, 5000000000u);
    EXPECT_EQ(dcr->VolCatInfo.VolMediaId, 6000000000u);
    EXPECT_TRUE(dcr->VolCatInfo.InChanger && dcr->haveVolCatInfo());

    // Only ScratchPoolId is missing, yet the whole answer is refused. The mark that the first,
    // good answer set must go too, or the old values would pass for current ones.
    answer(volume_line("a\1b", "Append", "\n"));
    EXPECT_FALSE(dir_get_volume_info(dcr, GET_VOL_INFO_FOR_WRITE));
    EXPECT_FALSE(dcr->haveVolCatInfo());
    EXPECT_THAT(jcr->errmsg, StartsWith("Error getting Volume info: 1000 OK"));
    answer(volume_line("v", "AStatusOfMoreThanTwentyLetters"));
    EXPECT_FALSE(dir_get_volume_info(dcr, GET_VOL_INFO_FOR_WRITE));
}

// Question 1 brings "one", which can_i_write_volume refuses, so question 2 follows and brings
// "two". found_in_use then tells that a volume was passed over.
TEST_F(CatalogRequests, TheNextVolumeIsTheFirstThatNobodyUses) {
    in_use = {"one"};
    answer(volume_line("one"));
    answer(volume_line("two"));
    EXPECT_TRUE(dir_find_next_appendable_volume(dcr));
    EXPECT_STREQ(dcr->VolumeName, "two");
    EXPECT_TRUE(dcr->found_in_use());
    EXPECT_EQ(request(), "CatReq Job=J FindMedia=1 pool_name=my\1pool media_type=Disk\n");
    EXPECT_EQ(request(), "CatReq Job=J FindMedia=2 pool_name=my\1pool media_type=Disk\n");

    // The same name twice in a row means that the director has nothing else to offer. The search
    // ends there instead of asking forever, and leaves no name behind.
    answer(volume_line("one"));
    answer(volume_line("one"));
    EXPECT_FALSE(dir_find_next_appendable_volume(dcr));
    EXPECT_STREQ(jcr->errmsg, "Director returned same volume name=one twice.\n");
    EXPECT_STREQ(dcr->VolumeName, "");
    // Just one answer is waiting, so the search has to stop at this refusal without a second
    // question.
    answer("1901 No Media.\n");
    EXPECT_FALSE(dir_find_next_appendable_volume(dcr));
}

// The director makes a new volume for each question that no other one fits.
TEST_F(CatalogRequests, ACancelledJobAsksForNoVolume) {
    // The job's own end sends a line afterwards. As that is the first thing the director reads, no
    // question went out before it.
    jcr->setJobStatus(JS_CANCELED);
    EXPECT_FALSE(dir_find_next_appendable_volume(dcr));
    jcr->dir_bsock->fsend("nothing more\n");
    EXPECT_EQ(request(), "nothing more\n");
}

// The answer says 5000000000 bytes and the device has counted 7000000000. The device's number must
// win, in the device and in the DCR, while the status "Full" comes from the answer.
TEST_F(CatalogRequests, TheDeviceKeepsItsCountersAndTakesTheStatus) {
    DEVICE* dev = dcr->dev;
    dev->setVolCatName("v 1");
    dev->VolCatInfo.VolCatBytes = 7000000000;
    dev->VolCatInfo.VolCatFiles = 11;
    // The escape needs all three digits: "\0011" is the byte 1 and then the digit 1, whereas "\11"
    // would be a tab.
    answer(volume_line("v\0011", "Full"));
    EXPECT_TRUE(dir_update_volume_info(dcr, true));
    EXPECT_THAT(request(), testing::MatchesRegex("CatReq Job=J UpdateMedia VolName=v.1 VolJobs=0 VolFiles=11 .*"
                                                 "VolBytes=7000000000 .* VolStatus=Append .* relabel=1 .*\n"));
    EXPECT_STREQ(dev->VolCatInfo.VolCatStatus, "Full");
    EXPECT_EQ(dev->VolCatInfo.VolCatBytes, 7000000000u);
    EXPECT_EQ(dcr->VolCatInfo.VolCatBytes, 7000000000u);

    // A cancelled job tells, and doesn't wait. Its next report isn't confused by the answer that comes all the same.
    jcr->setJobStatus(JS_CANCELED);
    answer(volume_line("v\0011", "Full"));
    answer("1000 OK CreateJobMedia\n");
    EXPECT_FALSE(dir_update_volume_info(dcr, false));
    EXPECT_THAT(request(), HasSubstr("UpdateMedia"));
    dcr->WroteVol = true;
    dcr->VolFirstIndex = 1;
    EXPECT_TRUE(dir_create_jobmedia_record(dcr));
    dev->setVolCatName("");
}

// WroteVol says that there is a range to report, and VolFirstIndex that a file lies in it. Without
// the second the call succeeds, but sends nothing and keeps the range.
TEST_F(CatalogRequests, ARangeIsReportedOnce) {
    dcr->WroteVol = true;
    dcr->StartBlock = 5;
    EXPECT_TRUE(dir_create_jobmedia_record(dcr));
    EXPECT_TRUE(dcr->WroteVol) << "a range without a file isn't reported, and stays";
    dcr->VolFirstIndex = 1;
    dcr->VolLastIndex = 3;
    dcr->EndBlock = 4000000000;
    dcr->VolMediaId = 6000000000;
    // One answer for two calls: the first report uses up the range, and the second finds nothing
    // to tell and doesn't ask.
    answer("1000 OK CreateJobMedia\n");
    EXPECT_TRUE(dir_create_jobmedia_record(dcr));
    EXPECT_TRUE(dir_create_jobmedia_record(dcr));
    EXPECT_EQ(request(), "CatReq Job=J CreateJobMedia FirstIndex=1 LastIndex=3 StartFile=0 EndFile=0 StartBlock=5 "
                         "EndBlock=4000000000 Copy=0 Strip=0 MediaId=6000000000\n");
    dcr->WroteVol = true;
    answer("1992 Create JobMedia error\n");
    // With true, a range without a file is reported as well, with zeros. The refusal must fail the
    // whole job, not just the call.
    EXPECT_FALSE(dir_create_jobmedia_record(dcr, true));
    EXPECT_THAT(request(), HasSubstr("FirstIndex=0 LastIndex=0 StartFile=0 EndFile=0 StartBlock=0 EndBlock=0 "));
    EXPECT_TRUE(jcr->is_JobStatus(JS_FATAL_ERROR));
}

// The other jobs on the device wait for the same answer.
TEST_F(CatalogRequests, AReportThatIsntAnsweredFailsTheJobInTime) {
    // The limit is shared by the whole program, so it is put back at the end. No ASSERT may come
    // in between, as it would leave the test with the short limit still set.
    const int usual = std::exchange(longest_answer, 1);
    dcr->WroteVol = true;
    EXPECT_FALSE(dir_create_jobmedia_record(dcr, true));
    EXPECT_TRUE(jcr->is_JobStatus(JS_FATAL_ERROR));
    longest_answer = usual;
}
