// Labels and autochangers: what is said to the storage daemon, what the catalog holds afterwards, and names and slots
// that must change nothing.
#include "director/console/command_session.h"

#include "director/console/volumes/changer.h"
#include "director/mgmt/exchange.h"

using testing::HasSubstr;
using testing::Not;

namespace {

// Drives label, relabel, update slots and status slots from the console down to a scripted storage
// daemon and a real catalog. The fixture fills in two pools, gives two storages their ids and
// registers default replies; a test that needs another reply registers it afterwards, and that one
// then holds. Most tests type a command and compare three things: what the daemon received, what
// the operator was told and which Media rows remain. Hooks such as before_login change the catalog
// in the middle of a command, to show that a decision isn't taken from stale rows.
class Label : public CommandSession {
protected:
    Label() {
        // Pool 1 is Tapes and pool 2 is Other; the rows expected below name them by these numbers.
        sql("INSERT INTO Pool (PoolId, Name, PoolType, VolRetention) VALUES (1, 'Tapes', 'Backup', 100), "
            "(2, 'Other', 'Backup', 100)");
        // Media rows carry the StorageId of the resource, so the fixed ids show which storage a
        // command has recorded: 7 for Changer, 8 for Disk.
        resource<STORE>(R_STORAGE, "Changer")->StorageId = 7;
        resource<STORE>(R_STORAGE, "Disk")->StorageId = 8;
        // The 3304 line is only progress; the 3000 line ends the exchange and carries the VolBytes
        // for the catalog. Its volume name "x" differs from the name typed, so a row with the
        // typed name can't have come from the reply.
        storage.answer("label ",
                       {"3304 Issuing load\n", "3000 OK label. VolBytes=64512 DVD=0 Volume=\"x\" Device=y\n"});
        // VolBytes differs from that of a plain label, so 1024 in a row shows that it came from a
        // relabel.
        storage.answer("relabel ",
                       {"3000 OK label. VolBytes=1024 TapeSize=400000000000 DVD=0 Volume=\"x\" Device=y\n"});
        storage.answer("mount ", {"3001 Mounted Volume: x\n"});
        // Slots 1 to 5 exist. Slot lists and changer lines beyond that are refused or ignored.
        storage.answer("autochanger slots", {"slots=5\n"});
        storage.answer("autochanger drives", {"drives=1\n"});
    }
    // The text in more follows a comma, so it must hold at least one assignment. It can't name
    // VolBytes again, because a column may be given only once in an INSERT; a test that needs
    // another size updates the row afterwards.
    void add_volume(const std::string& name, const std::string& more) {
        sql("INSERT INTO Media SET VolumeName='" + name + "', MediaType='LTO', PoolId=1, VolBytes=5000, Enabled=1, " +
            more);
    }
    // Each row is one line with tabs between its columns, sorted by volume name, so the order of
    // insertion doesn't matter to the comparisons.
    std::string volumes() {
        return sql("SELECT VolumeName, VolStatus, VolBytes, PoolId, StorageId, Slot, InChanger FROM Media ORDER BY 1");
    }
};

TEST_F(Label, ANewVolumeIsLabelledRecordedAndMounted) {
    std::string output = type("label storage=Disk pool=Tapes volume=Vol1 slot=0");
    // The resource is called Disk, but the daemon is told the name of its device, Folder. No drive
    // was typed, which is sent as -1. The mount has to follow the label.
    EXPECT_EQ(storage.received(), "label Folder VolumeName=Vol1 PoolName=Tapes MediaType=Disk Slot=0 drive=-1\n"
                                  "mount Folder drive=-1\n");
    EXPECT_EQ(volumes(), "Vol1\tAppend\t64512\t1\t8\t0\t0\n");
    // The new volume is counted in its pool, and the pool keeps the retention from its row.
    EXPECT_EQ(sql("SELECT NumVols, VolRetention FROM Pool WHERE PoolId=1"), "1\t100\n");
    EXPECT_THAT(output, HasSubstr("Sending label command for Volume \"Vol1\" Slot 0 ...\n"
                                  "3304 Issuing load\n3000 OK label. VolBytes=64512 DVD=0 Volume=\"x\" Device=y\n"
                                  "Catalog record for Volume \"Vol1\", Slot 0  successfully created.\n"
                                  "Requesting to mount Folder ...\n3001 Mounted Volume: x\n"));
    // The reminder belongs to a drive that was left unmounted, and this one has been mounted.
    EXPECT_THAT(output, Not(HasSubstr("Do not forget")));
}

TEST_F(Label, TheNextDeviceStandsInForOneThatIsBusy) {
    resource<STORE>(R_STORAGE, "Disk")->device->append(bstrdup("Folder2"));
    // The blank after Folder keeps this answer from also matching the command for Folder2.
    storage.answer("label Folder ", {"3937 Device \"Folder\" is busy with writers=1 reserved=0.\n"});
    storage.answer("label Folder2 ", {"3000 OK label. VolBytes=200 DVD=0 Volume=\"Vol1\" Device=y\n"});
    type("label storage=Disk pool=Tapes volume=Vol1");
    // 200 bytes come from the reply of Folder2; the default answer would have given 64512.
    EXPECT_EQ(volumes(), "Vol1\tAppend\t200\t1\t8\t0\t0\n");
}

TEST_F(Label, AFailedLabelLeavesNoRecord) {
    storage.answer("label ", {"3912 Failed to label Volume: ERR=no space\n"});
    EXPECT_THAT(type("label storage=Disk pool=Tapes volume=Vol1"),
                HasSubstr("3912 Failed to label Volume: ERR=no space\nLabel command failed for Volume Vol1.\n"
                          "Do not forget to mount the drive!!!\n"));
    // A row left behind would make the name count as used, and a second try with the same name
    // would be turned down.
    EXPECT_EQ(volumes(), "");
}

TEST_F(Label, AWrongOrUsedNameIsAskedAgain) {
    add_volume("Used", "VolStatus='Full'");
    add_volume("Fresh", "VolStatus='Append'");
    // A record without bytes belongs to a volume that hasn't been labelled yet. Its name may still
    // be given to label, unlike that of Used with its 5000 bytes.
    sql("UPDATE Media SET VolBytes=0 WHERE VolumeName='Fresh'");
    // An empty name, one in use, one with a blank and one with a slash. No further answer is
    // supplied, so the command has to end without a word to the daemon.
    for (const char* volume : {"", "Used", "\"a b\"", "a/b"}) {
        type(std::string("label storage=Disk pool=Tapes volume=") + volume);
        EXPECT_EQ(storage.received(), "") << volume;
    }
    // Three names are tried in one command: a/b fails on its slash, Used on its record, and Fresh
    // goes through to the connection.
    EXPECT_THAT(type("label storage=Disk pool=Tapes volume=a/b", {"Used", "Fresh"}),
                HasSubstr("Illegal character \"/\" in a volume name.\nEnter new Volume name: <-27>"
                          "Media record for new Volume \"Used\" already exists.\nEnter new Volume name: <-27>"
                          "Connecting to"));
    // Fresh takes its size from the reply, in the record that was there already; Used keeps its
    // own, and no third row appears.
    EXPECT_EQ(sql("SELECT VolumeName, VolBytes FROM Media ORDER BY 1"), "Fresh\t64512\nUsed\t5000\n");
}

TEST_F(Label, ARelabelReplacesOnlyAPurgedVolume) {
    add_volume("Old", "VolStatus='Purged'");
    add_volume("Full", "VolStatus='Full'");
    // An old volume that doesn't exist, and below it an empty name. Neither may fall back on some
    // other volume.
    type("relabel storage=Changer oldvolume=Typo volume=New slot=2 drive=0 pool=Other");
    type("relabel storage=Changer oldvolume= volume=New slot=2 drive=0 pool=Other");
    EXPECT_THAT(type("relabel storage=Changer oldvolume=Full volume=New slot=2 drive=0 pool=Other"),
                HasSubstr("Volume \"Full\" has VolStatus Full. It must be Purged or Recycled before relabeling.\n"));
    {
        // The job lives as long as this reference, so it no longer holds the volume once the block
        // is left.
        JcrRef job = start_job("Backup1", 5);
        dir(job.get())->MediaId = 1; // it has just been given the volume
        EXPECT_THAT(type("relabel storage=Changer oldvolume=Old volume=New slot=2 drive=0 pool=Other"),
                    HasSubstr("Volume \"Old\" is in use by a running Job.\n"));
    }
    // Another one takes it and ends while the operator chooses the pool.
    sql("CREATE TRIGGER job AFTER UPDATE ON Pool FOR EACH ROW UPDATE Media SET VolStatus='Used' WHERE "
        "VolumeName='Old'");
    // The trigger marks Old as Used the moment the command writes to a Pool row, so a status read
    // before that is stale.
    EXPECT_THAT(type("relabel storage=Changer oldvolume=Old volume=New slot=2 drive=0 pool=Tapes"),
                HasSubstr("Volume \"Old\" has VolStatus Used."));
    // Or while the storage daemon lets the director wait.
    sql("DROP TRIGGER job; UPDATE Media SET VolStatus='Purged' WHERE VolumeName='Old'");
    // This runs while the director connects, later than the choice of the pool. The status has to
    // be looked at once more between the login and the relabel command.
    storage.before_login = [&] { sql("UPDATE Media SET VolStatus='Used' WHERE VolumeName='Old'"); };
    EXPECT_THAT(type("relabel storage=Changer oldvolume=Old volume=New slot=2 drive=0 pool=Other"),
                HasSubstr("Volume \"Old\" has VolStatus Used."));
    // A relabel overwrites the volume, so the refusal must come before the command is sent, not
    // after.
    EXPECT_EQ(storage.received(), "");
    storage.before_login = [] {};
    sql("UPDATE Media SET VolStatus='Purged' WHERE VolumeName='Old'");

    EXPECT_THAT(type("relabel storage=Changer oldvolume=Old volume=New slot=2 drive=0 pool=Other"),
                HasSubstr("Old volume \"Old\" deleted from catalog.\n"));
    // An octal escape ends after three digits: the text is "Drive", a byte of value 1, then the
    // digit 1. The media type isn't typed; it is that of the old volume.
    EXPECT_THAT(storage.received(), HasSubstr("relabel Drive\0011 OldName=Old NewName=New PoolName=Other MediaType=LTO "
                                              "Slot=2 drive=0\n"));
    // Old is gone, and New stands in pool 2 and storage 7, in slot 2 of the changer, with the 1024
    // bytes of the relabel reply. Full is as it was.
    EXPECT_EQ(volumes(), "Full\tFull\t5000\t1\t0\t0\t0\nNew\tAppend\t1024\t2\t7\t2\t1\n");
}

// A management console may replace a volume with jobs on it, but none that a job has begun to write meanwhile.
TEST_F(Label, AManagementConsoleReplacesNoVolumeInUse) {
    add_volume("Old", "VolStatus='Append'");
    // Declared outside the hook so that the job is still running when the director, now connected,
    // checks the volume.
    JcrRef job;
    storage.before_login = [&] {
        job = start_job("Backup1", 5);
        dir(job.get())->MediaId = 1;
    };
    NET_PROTO::AddMediaReq request;
    // The loop works because these four setters have the same signature. The remaining fields are
    // set one by one below.
    for (auto set : {&NET_PROTO::AddMediaReq::set_userid, &NET_PROTO::AddMediaReq::set_drive,
                     &NET_PROTO::AddMediaReq::set_slot, &NET_PROTO::AddMediaReq::set_mediatype}) {
        (request.*set)(0);
    }
    request.set_storageunit("Disk");
    request.set_device("");
    request.set_barcode("");
    request.set_capacitybytes(0);
    request.set_pool("Tapes");
    request.set_labelname("New");
    request.set_oldlabelname("Old");
    request.set_forcelabel(2);
    // The handler expects the packed request behind a header of fixed size. The header is left as
    // zeros here.
    const std::string message = std::string(MGMT_HEADER_SIZE, '\0') + request.SerializeAsString();
    ua->sock->msglen = static_cast<int32_t>(message.size());
    // The buffer may move when it grows, so the returned pointer must be stored before anything is
    // copied into it. No closing null is needed, as msglen gives the length.
    ua->sock->msg = check_pool_memory_size(ua->sock->msg, ua->sock->msglen);
    message.copy(ua->sock->msg, message.size());
    process_add_media_request(ua);
    EXPECT_EQ(storage.received(), "");
    EXPECT_EQ(sql("SELECT VolumeName FROM Media"), "Old\n");
}

TEST_F(Label, BarcodesLabelWhatTheCatalogDoesNotKnow) {
    add_volume("B1", "VolStatus='Full'");
    // The list is out of order and has one case of each kind: a known volume, an unknown one, an
    // empty slot, a cleaning tape, slot 5 outside the range typed below, and slot 9 that the
    // changer doesn't have.
    storage.answer("autochanger list ", {"3306 Issuing autochanger \"list\" command.\n", "3:B3\n", "1:B1\n", "2:\n",
                                         "4:CLN1\n", "5:B5\n", "9:B9\n"});
    std::string output = type("label storage=Changer pool=Tapes barcodes slots=1-4 drive=0", {"yes"});
    // Shown in order of slots, without the empty slot 2 and without slot 5, which wasn't asked
    // for.
    EXPECT_THAT(output, HasSubstr("Slot  Volume\n==============\n   1  B1\n   3  B3\n   4  CLN1\nDo you want"));
    EXPECT_THAT(output, HasSubstr("Slot 9 greater than max 5 ignored.\n"));
    EXPECT_THAT(storage.received(), HasSubstr("\nlabel Drive\0011 VolumeName=B3 PoolName=Tapes MediaType=LTO Slot=3 "
                                              "drive=0\n"));
    // B1 isn't labelled again but learns its slot. B3 is labelled and recorded. CLN1 gets a record
    // as a cleaning volume with no bytes, and no label is written to it.
    EXPECT_EQ(volumes(), "B1\tFull\t5000\t1\t7\t1\t1\nB3\tAppend\t64512\t1\t7\t3\t1\nCLN1\tCleaning\t0\t1\t7\t0\t0\n");
    // Without a list of slots all five count, so B5 turns up. The answer no must then keep the
    // daemon from receiving a label command.
    EXPECT_THAT(type("label storage=Changer pool=Tapes barcodes drive=0", {"no"}), HasSubstr("   5  B5\n"));
    EXPECT_THAT(storage.received(), Not(HasSubstr("label ")));
}

TEST_F(Label, TheCatalogFollowsTheChanger) {
    add_volume("Gone", "Slot=2, InChanger=1, StorageId=7");
    add_volume("Moved", "Slot=3, InChanger=1, StorageId=7");
    // Same slot as Gone, but in storage 8. It must stay the same through all the updates of
    // storage 7.
    add_volume("Elsewhere", "Slot=2, InChanger=1, StorageId=8");
    auto update = [&](const char* line) {
        pm_strcpy(ua->cmd, line);
        // update_slots reads the parsed arguments, not the line, so each new command line has to
        // be parsed first.
        parse_ua_args(ua);
        update_slots(ua);
        return sql("SELECT VolumeName, Slot, InChanger FROM Media ORDER BY 1");
    };
    storage.answer("autochanger list ", {"1:Moved\n", "<end>"});
    // Were a broken list believed, Gone and Moved would lose their slots just because their lines
    // hadn't come yet.
    EXPECT_EQ(update("update slots storage=Changer drive=0"), "Elsewhere\t2\t1\nGone\t2\t1\nMoved\t3\t1\n")
        << "half a list says nothing";
    storage.answer("autochanger list ", {"1:Moved\n", "2:\n", "3:Unknown\n"});
    EXPECT_EQ(update("update slots=7 storage=Changer drive=0"), "Elsewhere\t2\t1\nGone\t2\t1\nMoved\t3\t1\n");
    // Slot 2 is empty, so Gone leaves the changer with slot 0; Moved goes from 3 to 1. Unknown has
    // no record and gets none.
    EXPECT_EQ(update("update slots storage=Changer drive=0"), "Elsewhere\t2\t1\nGone\t0\t0\nMoved\t1\t1\n");

    storage.answer("readlabel ", {"3001 Mounted Volume: Gone\n", "3001 Volume=Gone Slot=1\n"});
    // With scan the label that was read decides, not the barcode: slot 1 holds Gone, and Moved,
    // recorded there until now, is taken out.
    EXPECT_EQ(update("update slots=1 scan storage=Changer drive=0"), "Elsewhere\t2\t1\nGone\t1\t1\nMoved\t0\t0\n");
}

TEST_F(Label, SlotsAreShownBesideTheCatalog) {
    // Last written at 1000 and kept for 50 seconds: the last two fields of its line further down
    // must be 1000 and 1050.
    add_volume("Known", "VolStatus='Full', Slot=2, InChanger=1, StorageId=7, LastWritten=FROM_UNIXTIME(1000), "
                        "VolRetention=50");
    storage.answer("autochanger list ", {"2:Known\n", "4:Strange\n", "5:\n"});
    // The star marks slots 4 and 5, which the changer lists but for which the catalog has no
    // volume. Slots 1 and 3 aren't in the list and stay blank.
    EXPECT_THAT(type("status storage=Changer slots drive=0"),
                HasSubstr("--------------------|\n"
                          "    1 |                  |           |                      |                    |\n"
                          "    2 |            Known |      Full |                  LTO |              Tapes |\n"
                          "    3 |                  |           |                      |                    |\n"
                          "    4*|          Strange |         ? |                    ? |                  ? |\n"
                          "    5*|                  |         ? |                    ? |                  ? |\n"));
    // Known sits in drive 0 and came from slot 2, so the changer reports that slot as empty. The
    // status below still shows the volume at slot 2, with its catalog data.
    storage.answer("autochanger listall", {"3306 Issuing autochanger \"listall\" command.\n", "D:0:F:2:Known\n",
                                           "D:1:E\n", "S:1:F:Strange\n", "S:2:E\n", "I:3:E\n"});
    type(".api 1");
    EXPECT_THAT(type("status storage=Changer slots"),
                HasSubstr("D|0|2|Known\nD|1||\nS|1|0|Strange|?|?|?|?|0|0\n"
                          "S|2|2|Known|5000|Full|LTO|Tapes|1000|1050\nI|3||||||||\n"));
}

TEST_F(Label, SlotListsAndVolumeNames) {
    struct Case {
        const char* argument;
        const char* selected; // empty: refused
    };
    // A selection is one digit per slot from 1 to 5: "1-3,5" gives 11101. A keyword without a
    // value is passed over for one that has it, no keyword at all means every slot, and a number
    // too large for 64 bits is refused, not wrapped.
    for (const Case& c : {Case{"slots=1-3,5", "11101"},
                          {"slot=\"2 \"", "01000"},
                          {"slots slots=4", "00010"},
                          {"", "11111"},
                          {"slots=3-1", ""},
                          {"slots=0", ""},
                          {"slots=-2", ""},
                          {"slots=6", ""},
                          {"slots=1,", ""},
                          {"slots=a-3", ""},
                          {"slots=99999999999999999999", ""}}) {
        pm_strcpy(ua->cmd, (std::string("update ") + c.argument).c_str());
        parse_ua_args(ua);
        // Six bytes of value 9, index 0 being unused. A slot that the function forgot to write
        // would show as the digit 9.
        std::string slots(6, 9);
        EXPECT_EQ(get_user_slot_list(ua, slots.data(), 5), *c.selected != 0) << c.argument;
        // Turns the values 0 and 1 into digits, so that they can be compared as text.
        for (char& slot : slots) slot += '0';
        if (*c.selected) {
            EXPECT_EQ(slots.substr(1), c.selected) << c.argument;
        }
    }
    // The longest legal name has 127 characters, which with its closing null makes 128 bytes. The
    // check also works without a console to complain to.
    EXPECT_TRUE(is_volume_name_legal(nullptr, std::string(127, 'a').c_str()));
    EXPECT_FALSE(is_volume_name_legal(nullptr, std::string(128, 'a').c_str()));
    for (const char* name : {"", "a b", "a;b", "\xc3\xa4", "a'b"}) EXPECT_FALSE(is_volume_name_legal(nullptr, name));
}

} // namespace
