// Tapes with ANSI or IBM labels: their records byte by byte, jobs on such tapes, and whatever else may stand there.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "storage/device/vtape.h"
#include "support/sd_jobs.h"

using namespace sd_harness;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;
namespace fs = std::filesystem;

// Runs whole backups and restores through a storage daemon whose tape is a plain file, and checks
// the ANSI and IBM labels that end up on it. Jobs go through Backup and Restore with a Catalog
// that plays the director's part, while tape() cuts the file into blocks to compare them with
// records built here. The three tape devices share one file, so they are used one after another,
// and it has to be emptied before each new start. The last test leaves out the jobs and calls the
// label functions directly on a device.
class ForeignLabels : public testing::Test {
protected:
    // The daemon starts once for all tests. The low Maximum File Size splits a job's data into
    // several stretches with file marks between them, which is where labels have to appear.
    // AlwaysOpen is off, so the daemon doesn't hold the tape between jobs.
    static void SetUpTestSuite() {
        std::string resources;
        for (const char* items :
             {"Name = ansi; Label Type = ansi", "Name = ibm; Label Type = ibm", "Name = checks; Check Labels = yes"}) {
            resources += std::string("Device { ") + items +
                         "; Archive Device = FOLDER/tape; Media Type = Disk; Device Type = vtape; LabelMedia = yes\n"
                         "  AlwaysOpen = no; Maximum Block Size = 20480; Maximum File Size = 100000 }\n";
        }
        start_storage_daemon("", resources +
                                     "Device { Name = disk2; Label Type = ansi; Media Type = Disk; Device Type = File\n"
                                     "  Archive Device = FOLDER/volumes; LabelMedia = yes; Random Access = yes\n"
                                     "  RemovableMedia = no; AlwaysOpen = no }\n");
    }
    // A test that goes through several devices has to empty the tape between them itself.
    void SetUp() override { write_file(folder + "/tape", ""); }
    // A job that still holds a device would disturb the next test, so it's noticed here.
    void TearDown() override { EXPECT_TRUE(daemon_is_idle()); }

    // What lies on the tape; marks are empty texts.
    static std::vector<std::string> tape() {
        const std::string file = read_file(folder + "/tape");
        std::vector<std::string> blocks;
        // The file begins with something of a mark's size that isn't part of the content. Behind
        // it each block has its length in four bytes in front, so a label of 80 bytes takes 84. A
        // length of 0 is a mark, which takes VTAPE_MARK_SIZE in all.
        for (size_t at = VTAPE_MARK_SIZE; at < file.size();) {
            uint32_t length;
            // Copied, because a block can begin at an address that isn't aligned for a number.
            memcpy(&length, file.data() + at, sizeof(length));
            blocks.push_back(file.substr(at + 4, length));
            at += length == 0 ? VTAPE_MARK_SIZE : 4 + length;
        }
        return blocks;
    }
    // Label records have 80 characters. The text is filled up with blanks to 79, and the last
    // place is given separately, because the volume label of ANSI has a 3 there.
    static std::string record(std::string text, char last = ' ') {
        text.resize(79, ' ');
        return text + last;
    }
    static std::string ascii(std::string text) {
        // Converts in place, which is fine since the text is the function's own copy.
        ebcdic_to_ascii(text.data(), text.data(), static_cast<int>(text.size()));
        return text;
    }
    // The record of today's date that HDR1, EOF1 and EOV1 have in common; only the three letters
    // differ. It expires yesterday, so the label itself never keeps the tape from being written
    // again. A date has 6 characters: a blank, two digits of the year and three of the day.
    static std::string file_header(const std::string& name) {
        char today[10], yesterday[10];
        return record(name + "1DOZUZE.DATA      TAPE0100010001000100" + std::string(ansi_date(0, today), 6) +
                      std::string(ansi_date(time(nullptr) - 86400, yesterday), 6) + " 000000Dozuze");
    }
};

TEST_F(ForeignLabels, RecordsAroundTheData) {
    for (const char* device : {"ansi", "ibm"}) {
        SCOPED_TRACE(device);
        write_file(folder + "/tape", "");
        const bool is_ibm = device == std::string("ibm");
        Catalog catalog;
        // The catalog has to do with the volume added below, whose name fits a tape label.
        catalog.makes_volumes = false;
        catalog.max_volume_bytes = 500'000;
        catalog.add_volume("TAPE01", 0);
        const Records sent[] = {files(1, 30, 9000), files(2, 30, 9000)};
        // The second job has to find the end of the first one's data behind the labels and append
        // there.
        for (int i = 0; i < 2; i++) {
            Backup backup(catalog, device + std::to_string(i), device);
            backup.store(sent[i]);
            EXPECT_TRUE(backup.is_flawless()) << backup.end << testing::PrintToString(backup.messages);
        }
        std::vector<std::string> blocks = tape();
        if (is_ibm) {
            // Looked at before the conversion: this is "VOL1TAPE01" and a blank in EBCDIC.
            EXPECT_THAT(blocks[0], StartsWith("\xE5\xD6\xD3\xF1\xE3\xC1\xD7\xC5\xF0\xF1\x40"));
            for (std::string& block : blocks) {
                // Only the labels are in EBCDIC. The data blocks are longer and must stay as they
                // are.
                if (block.size() == 80) block = ascii(block);
            }
        }
        // Read with the three letters in front: HDR2, the record format D or V, then 32000 as the
        // length of a block and again of a record.
        const std::string format = is_ibm ? "2V3200032000" : "2D3200032000";
        EXPECT_EQ(blocks[0], record("VOL1TAPE01", is_ibm ? ' ' : '3'));
        EXPECT_EQ(blocks[1], file_header("HDR"));
        EXPECT_EQ(blocks[2], record("HDR" + format));
        EXPECT_EQ(blocks[3], "");
        int groups = 0;
        // Data runs up to a mark, then come EOF1, EOF2 and another mark. The first index is 4,
        // behind VOL1, HDR1, HDR2 and their mark.
        for (size_t i = 4; i < blocks.size(); i++) { // behind the mark of each stretch of data
            if (blocks[i] != "") continue;
            // Has to stop the test, since the lines below would read beyond the end of the list.
            ASSERT_LT(i + 3, blocks.size());
            EXPECT_EQ(blocks[i + 1], file_header("EOF"));
            EXPECT_EQ(blocks[i + 2], record("EOF" + format));
            // Moves on to the closing mark, and the loop's own step goes behind it. Otherwise that
            // mark would be taken for the end of another stretch of data.
            EXPECT_EQ(blocks[i += 3], "");
            groups++;
        }
        EXPECT_GE(groups, 4);
        for (int i = 0; i < 2; i++) {
            // The second restore wants only the last two files, so it has to find its place behind
            // labels and marks instead of reading all from the start.
            for (const Ranges& wanted : {Ranges{{1, 30}}, Ranges{{29, 30}}}) {
                Restore restore(catalog, catalog.bootstrap(device + std::to_string(i), wanted), device);
                const Records back = restore.fetch();
                // For the partial restore, the first index and the last record are enough to show
                // that it began and ended in the right place.
                EXPECT_TRUE(wanted[0].first > 1 ? back.back() == sent[i].back() && back[0].index == 29
                                                : back == sent[i]);
                EXPECT_TRUE(restore.is_flawless()) << restore.end << testing::PrintToString(restore.messages);
            }
        }
    }
}

// The label command doesn't know the pool's type of labels: the first job writes them.
TEST_F(ForeignLabels, APoolsTypeComesWithTheFirstJob) {
    {
        // The inner block ends the connection to the director before the jobs start.
        DirectorLink director;
        director.send("label checks VolumeName=TAPE01 PoolName=p MediaType=Disk Slot=0 drive=0\n");
        EXPECT_THAT(director.answer(), HasSubstr("3000 OK label."));
        // Takes in the remaining answers until the director's end is signalled.
        while (director.receive().signal == 0) {
        }
    }
    // A VOL1 record would have exactly 80 bytes, so the command has written just the daemon's own
    // label.
    EXPECT_NE(tape()[0].size(), 80u);
    Catalog catalog;
    catalog.makes_volumes = false;
    catalog.has_operator = false;
    catalog.add_volume("TAPE01", 0);
    // Type 1 asks for ANSI labels, as the check of the first block behind the jobs shows. The
    // device itself has no label type.
    catalog.set("TAPE01", "LabelType", "1");
    catalog.set("TAPE01", "VolBytes", "500");
    const Records sent = files(1, 30, 9000);
    // The first job has to rewrite the beginning of the tape, the second has to recognise what it
    // finds there and append.
    for (const char* job : {"pool.1", "pool.2"}) {
        Backup backup(catalog, job, "checks");
        backup.store(sent);
        EXPECT_TRUE(backup.is_flawless()) << backup.end << testing::PrintToString(backup.messages);
    }
    EXPECT_EQ(tape()[0], record("VOL1TAPE01", '3'));
    for (const char* job : {"pool.1", "pool.2"}) {
        Restore restore(catalog, catalog.bootstrap(job, {{1, 30}}), "checks");
        EXPECT_TRUE(restore.fetch() == sent);
        EXPECT_TRUE(restore.is_flawless()) << restore.end << testing::PrintToString(restore.messages);
    }
}

// Another tape of the pool is in the drive than the one that the director names: it will do.
TEST_F(ForeignLabels, AnotherTapeOfThePoolWillDo) {
    for (const char* device : {"ansi", "ibm"}) {
        SCOPED_TRACE(device);
        write_file(folder + "/tape", "");
        Catalog catalog;
        catalog.makes_volumes = false;
        catalog.has_operator = false;
        for (const char* name : {"TAPE01", "TAPE02"}) catalog.add_volume(name, 0);
        // The first job can only get TAPE02, whose name goes onto the empty tape. TAPE01 then
        // becomes usable again, so the second job is offered it while TAPE02 is in the drive.
        catalog.set("TAPE01", "VolStatus", "Full");
        const std::string jobs[] = {device + std::string(".other1"), device + std::string(".other2")};
        const Records sent[] = {files(1, 30, 9000), files(2, 30, 9000)};
        for (int i = 0; i < 2; i++) {
            Backup backup(catalog, jobs[i], device);
            backup.store(sent[i]);
            EXPECT_TRUE(backup.is_flawless()) << backup.end << testing::PrintToString(backup.messages);
            catalog.set("TAPE01", "VolStatus", "Append");
        }
        // Both jobs have to come back from the one tape, so the second didn't overwrite the first.
        for (int i = 0; i < 2; i++) {
            Restore restore(catalog, catalog.bootstrap(jobs[i], {{1, 30}}), device);
            EXPECT_TRUE(restore.fetch() == sent[i]);
            EXPECT_TRUE(restore.is_flawless()) << restore.end << testing::PrintToString(restore.messages);
        }
    }
}

TEST_F(ForeignLabels, TheEndOfAFullTape) {
    Catalog catalog;
    catalog.makes_volumes = false;
    catalog.has_operator = false;
    // Less than the job sends, so the tape fills up in the middle of it. The second volume never
    // comes, so only the messages and the tape are checked, not the job's success.
    catalog.max_volume_bytes = 60'000;
    for (const char* name : {"TAPE01", "TAPE02"}) catalog.add_volume(name, 0); // nobody brings the second one
    Backup backup(catalog, "full", "ansi");
    backup.store(files(1, 30, 9000));
    EXPECT_TRUE(backup.has_message("Re-read of last block succeeded.")) << testing::PrintToString(backup.messages);
    const std::vector<std::string> blocks = tape();
    // Has to stop the test: the comparison reaches back four blocks from the end.
    ASSERT_GE(blocks.size(), 5u);
    // The labels at the end say EOV instead of EOF, which means that the data goes on on another
    // volume.
    EXPECT_THAT(std::vector(blocks.end() - 4, blocks.end()),
                ElementsAre("", file_header("EOV"), record("EOV2D3200032000"), ""));
}

// A disk has none, whatever is configured; and a system's own tape may be looked at for them.
TEST_F(ForeignLabels, OtherVolumesGoWithout) {
    for (const char* device : {"disk2", "checks"}) {
        Catalog catalog;
        // Gives the volumes of each device their own names.
        catalog.prefix = device;
        const Records sent = files(3, 10, 9000);
        // The second job meets a volume that already has data, and the restore below asks for just
        // this one.
        for (int i = 0; i < 2; i++) {
            Backup backup(catalog, device + std::to_string(i), device);
            backup.store(sent);
            EXPECT_TRUE(backup.is_flawless()) << backup.end << testing::PrintToString(backup.messages);
        }
        Restore restore(catalog, catalog.bootstrap(device + std::string("1"), {{1, 10}}), device);
        EXPECT_TRUE(restore.fetch() == sent);
        EXPECT_TRUE(restore.is_flawless()) << testing::PrintToString(restore.messages);
    }
}

TEST_F(ForeignLabels, WhatElseMayStandThere) {
    DEVICE* dev = nullptr;
    for (DEVRES* res = next_device(nullptr); res; res = next_device(res)) {
        // The label functions need the device itself, so it's looked up by its resource's name.
        if (res->hdr.name == std::string("ansi")) dev = res->dev;
    }
    const std::string vol1 = record("VOL1TAPE01", '3'), hdr1 = record("HDR1DOZUZE.DATA"), hdr2 = record("HDR2"),
                      more = record("HDR3");
    // An empty text stands for a file mark. Behind HDR2 two more records are read over, and a
    // third is too many. A foreign owner in HDR1 and another serial are both errors of the name,
    // while a block that isn't an 80 byte VOL1 record, or no block at all, means that there is no
    // label.
    const struct {
        std::vector<std::string> blocks;
        int status;
        const char* error;
    } cases[] = {
        {{vol1, hdr1, hdr2, ""}, VOL_OK, ""},
        {{vol1, hdr1, hdr2, more, more, ""}, VOL_OK, ""},
        {{vol1, hdr1, hdr2, more, more, more, ""},
         VOL_LABEL_ERROR,
         "Too many records in while reading ANSI/IBM label.\n"},
        {{vol1, hdr1, hdr2, vol1}, VOL_LABEL_ERROR, "Unknown or bad ANSI/IBM label record.\n"},
        {{vol1, hdr1, hdr1}, VOL_LABEL_ERROR, "No HDR2 label while reading ANSI/IBM label.\n"},
        {{vol1, ""}, VOL_LABEL_ERROR, "No HDR1 label while reading ANSI label.\n"},
        {{vol1, record("HDR1ANOTHERSYSTEM")}, VOL_NAME_ERROR, "does not belong to Dozuze.\n"},
        {{record("VOL1TAPE02", '3'), hdr1, hdr2, ""}, VOL_NAME_ERROR, "Wanted ANSI Volume \"TAPE01\" got \"TAPE02\"\n"},
        {{std::string(500, 'x')}, VOL_NO_LABEL, "No VOL1 label while reading ANSI/IBM label.\n"},
        {{"VOL1"}, VOL_NO_LABEL, "No VOL1 label while reading ANSI/IBM label.\n"},
        {{}, VOL_NO_LABEL, "No VOL1 label while reading ANSI/IBM label.\n"},
    };
    auto* jcr = new_jcr<SD_JCR>(stored_free_jcr);
    // No command starts this job, so what it needs from a started one is set up here by hand.
    pthread_cond_init(&jcr->job_start_wait, nullptr);
    jcr->setJobType(JT_SYSTEM);
    DCR* dcr = new_dcr(jcr, nullptr, dev, true);
    for (const auto& one : cases) {
        SCOPED_TRACE(&one - cases);
        write_file(folder + "/tape", "");
        ASSERT_TRUE(dev->open(dcr, OPEN_READ_WRITE)) << dev->bstrerror();
        // Without append mode weof() would refuse, and the marks would be missing.
        dev->set_append();
        for (const std::string& block : one.blocks) {
            // Both branches are cast to void because they return different types and neither
            // result matters here.
            block.empty() ? static_cast<void>(dev->weof(1)) : static_cast<void>(dev->write(block.data(), block.size()));
        }
        dev->rewind(dcr);
        // The name that the reader compares with the serial in VOL1.
        bstrncpy(dcr->VolumeName, "TAPE01");
        *jcr->errmsg = 0;
        EXPECT_EQ(read_ansi_ibm_label(dcr), one.status);
        EXPECT_THAT(jcr->errmsg, HasSubstr(one.error));
        // Closed in each round, since the next one empties the file underneath the device.
        dev->close();
    }
    dev->open(dcr, OPEN_READ_WRITE);
    dev->set_append();
    EXPECT_FALSE(write_ansi_ibm_labels(dcr, ANSI_WRITE_VOLUME, "TAPE001")); // a serial has 6 characters
    dev->close();
    // Goes before the job, to which it belongs.
    free_dcr(dcr);
    free_jcr(jcr);

    char date[10];
    // The days of the year are counted from 0, so the first of January is 000.
    EXPECT_EQ(std::string(ansi_date(1767225600, date), 6), " 26000"); // 1 January 2026
    // The second name is a serial from a label, filled up with blanks to 6 characters. The name
    // may be shorter by just these blanks: "AB" doesn't fit "ABC   ", and a seventh character
    // rules a name out even if the first six agree.
    EXPECT_TRUE(same_label_names("ABC", "ABC   ") && same_label_names("ABCDEF", "ABCDEF"));
    EXPECT_FALSE(same_label_names("ABCDEFG", "ABCDEF") || same_label_names("ABD", "ABC   ") ||
                 same_label_names("AB", "ABC   "));
}
