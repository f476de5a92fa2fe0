// Labels, mounts and releases, as a director asks for them.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "played_director.h"

using namespace sd_harness;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;
namespace fs = std::filesystem;

// The three drives share one folder and one media type, so a volume written by one is seen by the
// others, and only the answer tells which drive did the work. The archive is there to be refused,
// being read-only.
static constexpr char library[] =
    "Device { Name = drive0; Media Type = Tape; Device Type = File; Archive Device = FOLDER/volumes; Drive Index = 0\n"
    "  Autochanger = yes; RemovableMedia = no; AlwaysOpen = no; LabelMedia = yes; Random Access = yes }\n"
    "Device { Name = drive1; Media Type = Tape; Device Type = File; Archive Device = FOLDER/volumes; Drive Index = 1\n"
    "  Autochanger = yes; RemovableMedia = no; AlwaysOpen = no; LabelMedia = yes; Random Access = yes }\n"
    "Device { Name = drive2; Media Type = Tape; Device Type = File; Archive Device = FOLDER/volumes; Drive Index = 2\n"
    "  Autochanger = yes; RemovableMedia = no; AlwaysOpen = no; LabelMedia = yes; Random Access = yes }\n"
    "Device { Name = archive; Media Type = Disk; Device Type = File; Archive Device = FOLDER/volumes; Read Only = yes\n"
    "  RemovableMedia = no; AlwaysOpen = no; LabelMedia = yes; Random Access = yes }\n"
    "Autochanger { Name = \"the library\"; Device = drive0, drive1, drive2; Changer Device = /dev/null\n"
    "  Changer Command = /dev/null }\n";

// The daemon starts once for all these tests, while each test gets a new connection and an empty
// folder. A device left blocked, open or reserved would spoil the tests that follow, so TearDown
// checks for that.
class DeviceCommands : public testing::Test {
protected:
    static void SetUpTestSuite() { start_storage_daemon("", library); }
    void SetUp() override {
        for (const auto& entry : fs::directory_iterator(folder + "/volumes")) fs::remove(entry.path());
        director = std::make_unique<DirectorLink>();
        disk = device("disk1");
        name = disk->print_name();
    }
    void TearDown() override {
        // The connection ends first, so that no command can still arrive on it while the state of
        // the daemon is checked.
        director.reset();
        EXPECT_TRUE(daemon_is_idle());
        for (const char* each : {"disk1", "drive0", "drive1", "drive2"}) {
            EXPECT_FALSE(device(each)->is_blocked()) << each;
            EXPECT_FALSE(device(each)->is_open()) << each;
            const VOLRES* volume = device(each)->vol; // a drive keeps what it had last
            EXPECT_FALSE(volume && (volume->is_in_use() || volume->is_swapping())) << each;
            EXPECT_EQ(device(each)->swap_dev, nullptr) << each;
        }
        // Unlike a drive of the library, this device may not keep a record of its last volume.
        EXPECT_EQ(disk->vol.load(), nullptr);
    }

    // All answers to a line; the end mark must come.
    std::vector<std::string> ask(const std::string& line) {
        // Reads up to the end mark, since an answer left on the connection would be taken for that
        // of the next line. A signal other than BNET_EOD fails the test, but still ends the loop.
        director->send(line);
        std::vector<std::string> answers;
        for (;;) {
            Message message = director->receive();
            if (message.signal == 0) {
                answers.push_back(message.text);
                continue;
            }
            EXPECT_EQ(message.signal, BNET_EOD) << line;
            return answers;
        }
    }
    // Spaces within a name must be given as \1. What is in rest goes straight behind "drive=0" and
    // needs a space in front, as in " force=1".
    std::vector<std::string> label(const std::string& volume, const std::string& rest = "") {
        return ask("label disk1 VolumeName=" + volume + " PoolName=p MediaType=Disk Slot=0 drive=0" + rest);
    }
    std::vector<std::string> relabel(const std::string& from, const std::string& to) {
        return ask("relabel disk1 OldName=" + from + " NewName=" + to + " PoolName=p MediaType=Disk Slot=0 drive=0");
    }
    // The one answer says that the volume is labelled now.
    static void expect_label(const std::vector<std::string>& answers, const std::string& volume, DEVICE* dev) {
        // ASSERT leaves the function when the answers aren't as expected, so that answers[0] is
        // never read from an empty list. The size in the answer is compared with that of the file
        // on disk.
        ASSERT_THAT(answers, ElementsAre(StartsWith("3000 OK label.")));
        EXPECT_EQ(answers[0], "3000 OK label. VolBytes=" + std::to_string(fs::file_size(path(volume))) +
                                  " DVD=0 Volume=\"" + volume + "\" Device=" + dev->print_name() + "\n");
    }
    static std::string path(const std::string& volume) { return folder + "/volumes/" + volume; }
    // A file that doesn't exist gives "" too, so an empty result alone doesn't prove that the
    // volume is there.
    static std::string contents(const std::string& volume) {
        std::ifstream file(path(volume));
        return {std::istreambuf_iterator<char>(file), {}};
    }

    std::unique_ptr<DirectorLink> director;
    DEVICE* disk;
    std::string name;
};

TEST_F(DeviceCommands, ALabelIsWrittenOnlyWhereItMayBe) {
    expect_label(label("a\1b"), "a b", disk);
    EXPECT_THAT(contents("a b"), HasSubstr("Dozuze 1.0 immortal"));
    EXPECT_THAT(label("a\1b"), ElementsAre("3920 Cannot label Volume because it is already labeled: \"a b\"\n"));

    // The appended word shows whether a label has overwritten the volume: it survives force=0,
    // which counts like no force at all, and is gone after force=1.
    std::ofstream(path("a b"), std::ios::app) << "data";
    EXPECT_THAT(label("a\1b", " force=0"), ElementsAre(StartsWith("3920 ")));
    EXPECT_THAT(contents("a b"), HasSubstr("data"));
    expect_label(label("a\1b", " force=1"), "a b", disk);
    EXPECT_THAT(contents("a b"), testing::Not(HasSubstr("data")));

    // The copy is called "c", but the label inside it still says "a b". The label decides, so the
    // command stops before it makes "d".
    fs::copy(path("a b"), path("c"));
    EXPECT_THAT(relabel("c", "d"), ElementsAre("3921 Wrong volume mounted.\n"));
    EXPECT_FALSE(fs::exists(path("d")));

    // What can't become a file is refused before the old volume is emptied.
    std::string before = contents("a b");
    // The two commands fail at different steps: relabel can still open the old volume and fails
    // over the new name, while label can't even open the device with such a name.
    EXPECT_THAT(relabel("a\1b", "../d"), ElementsAre(StartsWith("3912 Failed to label Volume: ERR=")));
    EXPECT_EQ(contents("a b"), before);
    EXPECT_THAT(label("../d"), ElementsAre(StartsWith("3910 Unable to open device")));
    EXPECT_FALSE(fs::exists(folder + "/d"));

    // The new label is written and the data under the old name is given up.
    expect_label(relabel("a\1b", "d"), "d", disk);
    EXPECT_EQ(contents("a b"), "");

    EXPECT_THAT(ask("label archive VolumeName=e PoolName=p MediaType=Disk Slot=0 drive=0"),
                ElementsAre(HasSubstr("is read-only")));
    EXPECT_FALSE(fs::exists(path("e")));
}

TEST_F(DeviceCommands, AVolumeInUseKeepsItsData) {
    expect_label(label("v"), "v", disk);
    std::string before = contents("v");
    // Being on the list of volumes to read is enough to protect "v", before any device has opened
    // it. Even force=1 doesn't get past that.
    SD_JCR* reader = new_jcr<SD_JCR>(nullptr); // a restore is going to read it
    reader->JobId = 5;
    add_read_volume(reader, "v");
    EXPECT_THAT(relabel("v", "w"), ElementsAre(HasSubstr("because it will be read")));
    EXPECT_THAT(label("v", " force=1"), ElementsAre(HasSubstr("because it will be read")));
    EXPECT_EQ(contents("v"), before);
    // The entry goes before the job that it belongs to is freed, so the list doesn't outlive its
    // owner.
    remove_read_volume(reader, "v");
    free_jcr(reader);
}

// The new name may be that of a volume that the catalog has lost.
TEST_F(DeviceCommands, ANewNameDoesntCostAnotherVolume) {
    // Both volumes get data of their own, so a loss on either side would show. The name must be
    // checked before anything is written: "v" has to stay whole as well, though it is the one to
    // be given up.
    for (const char* volume : {"v", "w"}) {
        expect_label(label(volume), volume, disk);
        std::ofstream(path(volume), std::ios::app) << "data of " << volume;
    }
    const std::string old = contents("v"), other = contents("w");
    EXPECT_THAT(relabel("v", "w"), ElementsAre(HasSubstr("Volume \"w\" exists already")));
    EXPECT_EQ(contents("v"), old);
    EXPECT_EQ(contents("w"), other);
}

TEST_F(DeviceCommands, TheFirstFreeDriveGetsTheLabel) {
    // For the library, the number after "drive=" is how many drives to look at, not which one: 3
    // means drive0 to drive2. Every call carries force=1, because "t" is in the shared folder from
    // the first success on and would be refused otherwise.
    auto label_in = [&](int drives, const std::string& media_type = "Tape") {
        return ask("label the\1library VolumeName=t PoolName=p MediaType=" + media_type +
                   " Slot=1 drive=" + std::to_string(drives) + " force=1");
    };
    DEVICE* drives[] = {device("drive0"), device("drive1"), device("drive2")};
    // Each reservation needs its dec_reserved further down, as the devices stay in use for the
    // other tests.
    for (DEVICE* drive : drives) drive->inc_reserved();
    // With all three reserved, the refusal names the last drive that was tried.
    EXPECT_THAT(label_in(3), ElementsAre(HasSubstr(drives[2]->print_name())));
    EXPECT_THAT(label_in(3), ElementsAre(StartsWith("3937 ")));
    drives[2]->dec_reserved();
    expect_label(label_in(3), "t", drives[2]);
    // Drive2 is free, but a count of 2 ends the search at drive1, and both drives before it are
    // reserved.
    EXPECT_THAT(label_in(2), ElementsAre(StartsWith("3937 ")));
    for (DEVICE* drive : {drives[0], drives[1]}) drive->dec_reserved();
    // Now all are free, and the lowest number wins, though drive2 had "t" last.
    expect_label(label_in(3), "t", drives[0]);
    const std::string missing = "3999 Device \"the library\" not found or could not be opened.\n";
    // No drive has this media type. Each of the two drives looked at gives its own line, hence the
    // same text twice.
    EXPECT_THAT(label_in(2, "Other"), ElementsAre(missing, missing));
}

TEST_F(DeviceCommands, EveryLineHasItsAnswer) {
    const std::string drive = device("drive1")->print_name();
    // A line that lacks arguments comes back whole within the error, with no device touched. The
    // others show that \1 in a name is a space again in the answer, that a drive number beyond the
    // library counts as no device, and that a device on files has nothing to mount. None of these
    // lines changes a device, so the rows don't depend on their order.
    struct {
        std::string line;
        std::vector<std::string> answers;
    } cases[] = {
        {"label disk1 VolumeName=x", {"3903 Error scanning label command: label disk1 VolumeName=x\n"}},
        {"mount disk1", {"3909 Error scanning mount command: mount disk1\n"}},
        {"unmount disk1", {"3907 Error scanning unmount command: unmount disk1\n"}},
        {"release disk1", {"3927 Error scanning release command: release disk1\n"}},
        {"readlabel disk1", {"3909 Error scanning readlabel command: readlabel disk1\n"}},
        {"autochanger eject disk1",
         {"3908 Error scanning autochanger drives/list/slots command: autochanger eject disk1\n"}},
        {"mount a\1b drive=0", {"3999 Device \"a b\" not found or could not be opened.\n"}},
        {"mount disk1 drive=0", {"3906 File device \"" + name + "\" is always mounted.\n"}},
        {"mount the\1library drive=1 slot=3", {"3906 File device \"" + drive + "\" is always mounted.\n"}},
        {"mount the\1library drive=7", {"3999 Device \"the library\" not found or could not be opened.\n"}},
        {"unmount disk1 drive=0", {"3901 Device \"" + name + "\" is already unmounted.\n"}},
        {"release disk1 drive=0", {"3921 Device \"" + name + "\" already released.\n"}},
        {"autochanger slots disk1", {"3998 Device \"" + name + "\" is not an autochanger.\n"}},
        {"autochanger drives the\1library", {"drives=3\n"}},
    };
    for (const auto& row : cases) EXPECT_EQ(ask(row.line), row.answers) << row.line;
    // This one stands apart from the table because only the start of its answer is fixed; the
    // reason follows it.
    EXPECT_THAT(ask("readlabel disk1 Slot=0 drive=0"),
                ElementsAre(StartsWith("3902 Cannot mount Volume on Storage Device \"" + name + "\" because:\n")));
}

// Another thread has the device blocked and works with it.
TEST_F(DeviceCommands, NothingIsDoneToADeviceThatOthersWorkWith) {
    // Each row has a state and the answer that each command gives in it. Commands don't all know
    // the same states: for BST_RELEASING only mount has words of its own, and the others fall back
    // to "unknown reason". For BST_DESPOOLING mount has none either, and gives the number.
    struct {
        int state;
        std::string mount, unmount, release, label;
    } cases[] = {
        {BST_DOING_ACQUIRE, "3001 Device \"" + name + "\" is doing acquire.\n",
         "3902 Device \"" + name + "\" is busy in acquire.\n", "3923 Device \"" + name + "\" is busy in acquire.\n",
         "3934 Device \"" + name + "\" is being initialized.\n"},
        {BST_WRITING_LABEL, "3903 Device \"" + name + "\" is being labeled.\n",
         "3903 Device \"" + name + "\" is being labeled.\n", "3914 Device \"" + name + "\" is being labeled.\n",
         "3935 Device \"" + name + "\" is blocked labeling a Volume.\n"},
        {BST_DESPOOLING, "3905 Unknown wait state 7\n", "3935 Device \"" + name + "\" is blocked for unknown reason.\n",
         "3935 Device \"" + name + "\" is blocked for unknown reason.\n",
         "3935 Device \"" + name + "\" is blocked for unknown reason.\n"},
        {BST_RELEASING, "3930 Device \"" + name + "\" is being released.\n",
         "3935 Device \"" + name + "\" is blocked for unknown reason.\n",
         "3935 Device \"" + name + "\" is blocked for unknown reason.\n",
         "3935 Device \"" + name + "\" is blocked for unknown reason.\n"},
    };
    // The volume must exist with a label before the device can be opened on it below.
    EXPECT_THAT(label("v"), ElementsAre(StartsWith("3000 ")));
    SD_JCR* jcr = new_jcr<SD_JCR>(nullptr);
    DCR* dcr = new_dcr(jcr, nullptr, disk, true);
    bstrncpy(dcr->VolumeName, "v");
    // The device has to be really open, or the check in the loop that no command closes it would
    // have nothing to prove.
    ASSERT_TRUE(disk->open(dcr, OPEN_READ_WRITE));
    for (const auto& row : cases) {
        // The test holds the block itself while the commands arrive over the connection. It must
        // be lifted at the end of each row, so that the next state starts from a free device.
        disk->dblock(row.state);
        EXPECT_THAT(ask("mount disk1 drive=0 slot=1"), ElementsAre(row.mount));
        EXPECT_THAT(ask("unmount disk1 drive=0"), ElementsAre(row.unmount));
        EXPECT_THAT(ask("release disk1 drive=0"), ElementsAre(row.release));
        EXPECT_THAT(label("v", " force=1"), ElementsAre(row.label));
        // readlabel is refused in the same words as label, so the two share a column.
        EXPECT_THAT(ask("readlabel disk1 Slot=0 drive=0"), ElementsAre(row.label));
        // A refusal may not touch the state that the other thread has set, nor close the device
        // under it.
        EXPECT_EQ(disk->blocked(), row.state);
        EXPECT_TRUE(disk->is_open());
        disk->dunblock();
    }
    // The DCR refers to the job and goes first. The device stays open all the same: unmount
    // answers 3002 below, where a closed device gets 3901.
    free_dcr(dcr);
    free_jcr(jcr);

    // Idle and open: it is taken out of use until it is mounted again.
    EXPECT_THAT(ask("unmount disk1 drive=0"), ElementsAre("3002 Device \"" + name + "\" unmounted.\n"));
    // Unmounting leaves a block of its own behind, which keeps the device out of use.
    EXPECT_EQ(disk->blocked(), BST_UNMOUNTED);
    EXPECT_FALSE(disk->is_open());
    // The answer sounds as if nothing was done, but this mount must lift the block: TearDown fails
    // if the device is still blocked.
    EXPECT_THAT(ask("mount disk1 drive=0"), ElementsAre("3906 File device \"" + name + "\" is always mounted.\n"));
}
