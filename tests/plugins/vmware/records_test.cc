// What the VMware plug-in keeps between jobs, and its JSON forms.
#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "plugins/common/daemon.h"
#include "plugins/common/plugin_util.h"
#include "plugins/vmware/browse_records.h"
#include "plugins/vmware/names_map.h"
#include "plugins/vsphere/jobs/targets.h"
#include "plugins/vsphere/state_files.h"
#include "plugins/vsphere/vddk_api.h"

// --- State files ------------------------------------------------------------------------------------------------------------

class VmwareStateFiles : public testing::Test {
protected:
    VmwareStateFiles() { std::filesystem::create_directories(folder); }
    ~VmwareStateFiles() override { std::filesystem::remove_all(folder); }
    // The stream closes at the end of its statement, so the returned path can be handed straight
    // to a reader.
    std::string write(const std::string& text) {
        std::ofstream(file) << text;
        return file;
    }
    // The process number keeps test runs at the same time apart.
    const std::string folder = testing::TempDir() + "vmware_state_" + std::to_string(getpid());
    // Built from folder and therefore declared after it, as members are initialised in the order
    // of their declaration.
    const std::string file = folder + "/file";
};

TEST_F(VmwareStateFiles, AFullMovesTheMarkOfDifferentials) {
    // The file name holds $, : and @, which must come back unchanged although : and $ separate
    // fields and records in the file.
    VMDKInfo disk{2000, 1024, "52 a/7", "[ds 1] v$m/v:m@.vmdk", "persistent", "6000C29a-1", "52 a/3"};
    // An incremental keeps the base at 52 a/3, while a full moves it to the disk's own change 52
    // a/7.
    for (auto [level, base] : {std::pair{'I', "52 a/3"}, {'F', "52 a/7"}}) {
        ASSERT_TRUE(SaveSnapVMDKInfo(file, level, {disk, disk}));
        std::vector<VMDKInfo> read;
        ASSERT_TRUE(ReadSnapVMDKInfo(file, read));
        // Two records are saved so that a mistake in separating them would show in the second.
        ASSERT_EQ(read.size(), 2u);
        EXPECT_EQ(read[1].change_id, "52 a/7");
        EXPECT_EQ(read[1].base_change_id, base) << level;
        EXPECT_EQ(read[1].file_name, disk.file_name);
    }
    std::vector<VMDKInfo> read;
    EXPECT_FALSE(ReadSnapVMDKInfo(file + ".none", read));
    // The first record has seven fields. The bare colon gives the second one eight, so nobody
    // could tell which of them belong together.
    EXPECT_TRUE(ReadSnapVMDKInfo(write("1:2:c:f:m:u:b$1:2:with:a colon:f:m:u:b$"), read));
    EXPECT_EQ(read.size(), 1u) << "a record that can't be read is left out, not misread";
}

TEST_F(VmwareStateFiles, EachJobFindsWhatTheOneThatItFollowsHasSaved) {
    VMDKInfo disk{2000, 1024, "a/1", "vm.vmdk", "persistent", "uuid", " "};
    ASSERT_TRUE(save_marks(folder, "vm", "Nightly.1", 57, 'F', {disk}));
    disk.change_id = "a/2"; // a clone of the next job, which then failed in the director
    ASSERT_TRUE(save_marks(folder, "vm", "Clone.2", 58, 'I', {disk}));
    ASSERT_TRUE(save_marks(folder, "other", "Nightly.2", 58, 'I', {disk}));
    // The later a/2 mustn't be taken here: a job that follows Nightly.1 would then miss what
    // changed between a/1 and a/2.
    EXPECT_EQ(read_marks(folder, "vm", "Nightly.1").at(0).change_id, "a/1");
    // Nightly.2 itself saved nothing for this machine, but Clone.2 did under the same number 58,
    // and that is what counts.
    EXPECT_EQ(read_marks(folder, "vm", "Nightly.2").at(0).change_id, "a/2") << "another job of that run saved it";
    EXPECT_TRUE(read_marks(folder, "other", "Nightly.1").empty()) << "it wasn't saved then";
    EXPECT_EQ(read_marks(folder, "vm", "").at(0).change_id, "a/2") << "clones aren't told what they follow";
}

TEST_F(VmwareStateFiles, ExtentsOfSeveralDisks) {
    // Start and length go beyond 32 bits, so a narrower type on the way would show. The second
    // disk has no extents but must keep its record.
    VMDKSectorInfo first{0, 1LL << 41, {{0, 65536}, {1LL << 40, 512}}, "uuid-1"},
        nothing_changed{0, 4096, {}, "uuid-2"};
    ASSERT_TRUE(SaveVMBackupSectorInfo({first, nothing_changed}, file));
    std::vector<VMDKSectorInfo> read;
    ASSERT_TRUE(ReadVMBackupSectorInfo(read, file));
    ASSERT_EQ(read.size(), 2u);
    ASSERT_EQ(read[0].extents.size(), 2u);
    EXPECT_EQ(read[0].extents[1].start, 1LL << 40);
    EXPECT_EQ(read[0].length, 1LL << 41);
    EXPECT_EQ(read[1].uuid, "uuid-2");
    EXPECT_TRUE(read[1].extents.empty());

    ASSERT_TRUE(SaveVMBackupSectorInfo({}, file)) << "an empty file is no failure";
    // Cleared so that the check below sees only what this read brings, not the two disks of
    // before.
    read.clear();
    EXPECT_TRUE(ReadVMBackupSectorInfo(read, file));
    EXPECT_TRUE(read.empty());
}

TEST_F(VmwareStateFiles, DisksToMakeAndTheirFiles) {
    // The capacity is 8589934592 bytes, too much for 32 bits, and appears with that number in the
    // text further down.
    VMDiskDevice disk{"uuid", " ", "persistent", 1, 0, 0, 1LL << 33, 1000, 3, 2003, 1, " "};
    ASSERT_TRUE(SaveVMDiskDevice(file, {disk}));
    std::vector<VMDiskDevice> read;
    ASSERT_TRUE(ReadVMDiskDevice(file, read));
    EXPECT_EQ(read.at(0).capacity, 1LL << 33);
    EXPECT_EQ(read[0].unit_number, 3);
    EXPECT_EQ(read[0].eagerly_scrub, 1);
    read.clear();
    // Eleven fields instead of twelve: the file's name is the last one, and the missing number is
    // read as 0.
    EXPECT_TRUE(ReadVMDiskDevice(write("u: :m:1:0:0:99:1000:3:2003:f$"), read)) << "without the last number";
    EXPECT_EQ(read.at(0).file_name, "f");
    EXPECT_EQ(read[0].eagerly_scrub, 0);
    // Three fields are too few for a disk, and here the whole read fails instead of leaving the
    // record out.
    EXPECT_FALSE(ReadVMDiskDevice(write("u:m:1$"), read));
    // The last argument leaves out the twelfth field, so the text is the same form that was read
    // above.
    ASSERT_TRUE(SaveVMDiskDevice(file, {disk}, false));
    std::string text;
    EXPECT_TRUE(ReadFile(file, text));
    EXPECT_EQ(text, "uuid: :persistent:1:0:0:8589934592:1000:3:2003: $") << "all that older clients read";

    ASSERT_TRUE(SaveUuidToVMDKFile(file, {{"uuid", "[ds] a:b$/c.vmdk"}}));
    std::vector<UuidToVMDKFile> files;
    ASSERT_TRUE(ReadUuidToVMDKFile(file, files));
    EXPECT_EQ(files.at(0).file, "[ds] a:b$/c.vmdk");
    // In the older form nothing is escaped: the first colon ends the uuid, and any further ones
    // belong to the path.
    EXPECT_TRUE(ReadUuidToVMDKFile(write("uuid:[ds] a:b/c.vmdk$"), files)) << "of before";
    // The reader appends, so the entry of the file before is still at 0.
    EXPECT_EQ(files.at(1).file, "[ds] a:b/c.vmdk");
}

// --- The disk library ------------------------------------------------------------------------------------------------------------

static std::string logged;
// Takes a format and its arguments like printf and collects the finished text in logged. A line is
// cut after 999 characters, and the text grows over the whole run, so tests search in it and don't
// compare it.
static int keep_line(unsigned, const char* format, ...) {
    char line[1000];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    logged += line;
    return 0;
}
// The loader under test gets its log function through this name, which is how its messages end up
// in logged.
extern "C" LogOutput GenericLogImpl(const char*, unsigned, const char*) {
    return keep_line;
}

TEST_F(VmwareStateFiles, TheLogSaysWhyTheDiskLibraryThatIsThereCantBeLoaded) {
    std::filesystem::create_directory(folder + "/lib64");
    // A text file under the library's name is found but can't be loaded, which is another case
    // than a library that is missing.
    std::filesystem::rename(write("no library"), folder + "/lib64/libvixDiskLib.so");
    EXPECT_FALSE(load_vddk(folder.c_str()));
    // Only the path and the colon are checked, as the reason after them is in the words of the
    // system's loader.
    EXPECT_THAT(logged, testing::HasSubstr(folder + "/lib64/libvixDiskLib.so: "));
}

// --- Stored servers -------------------------------------------------------------------------------------------------------------

TEST_F(VmwareStateFiles, BothBuildsReadTheServersThatTheOtherHasStored) {
    SetClientBasePath(folder + "/");
    TargetStore<Conf_Item> newer("servers", "esxhostip", "a key of the store", read_older_form);
    // Both stores have the same name and key and so share one file. They differ only in the form
    // they write.
    TargetStore<Conf_Item> older("servers", "esxhostip", "a key of the store", read_older_form, GetClientBasePath,
                                 write_older_form);
    Conf_Item item;
    EXPECT_TRUE(older.add_ConfItem({"a", "root", "simple"}));
    newer.load_ConfInfo();
    // The password holds & and $, which the older form has no way to express.
    EXPECT_TRUE(newer.get_ConfItem("a", item) && newer.add_ConfItem({"b", "root", "p&w$"}));
    older.load_ConfInfo();
    // Adding c makes the older build write the file again, b included. That is the step in which
    // b's password could be lost.
    EXPECT_TRUE(older.get_ConfItem("b", item) && older.add_ConfItem({"c", "root", "simple"}));
    newer.load_ConfInfo();
    EXPECT_TRUE(newer.get_ConfItem("c", item));
    EXPECT_TRUE(newer.get_ConfItem("b", item) && item.strPwd == "p&w$") << "the older form can't hold it";
}

TEST(VmwareTargets, TellWhatIsWrongWithARequest) {
    // Each case has the request, the expected code and the password as it is afterwards. The
    // checks go in order: an address that is no IP, then a missing user, then a missing password.
    const std::tuple<Conf_Item, int, std::string> CASES[] = {{{"esx1", "", ""}, 24601, ""},
                                                             {{"10.0.0.1", "", ""}, 24602, ""},
                                                             {{"10.0.0.1", "root", ""}, 24603, ""},
                                                             {{"10.0.0.1", "root", "a$b&`"}, 0, "a\\$b\\&\\`"}};
    // A copy of each case, because the check changes the item: a$b&` comes back with a backslash
    // before $, & and the backquote.
    for (auto [item, code, password] : CASES) {
        EXPECT_EQ(check_Conf_Item_isvalid(item), code);
        EXPECT_EQ(item.strPwd, password);
    }
    std::string json;
    Apm_Msg message;
    EXPECT_EQ(Apm_Msg_To_JsonStr({3, "10.0.0.1", "root", "p"}, json), 0);
    // The keys come in alphabetical order and a line break ends the text, so a plain comparison is
    // enough.
    EXPECT_EQ(json, "{\"apm_type\":3,\"strEsxHostIP\":\"10.0.0.1\",\"strPwd\":\"p\",\"strUser\":\"root\"}\n");
    EXPECT_EQ(JsonStr_To_Apm_Msg(json, message), 0);
    EXPECT_EQ(message.strPwd, "p");
    // Valid JSON, but an array has no members to read, so it is refused.
    EXPECT_EQ(JsonStr_To_Apm_Msg("[]", message), -1);
}

// --- Machines of several jobs -------------------------------------------------------------------------------------------------

TEST(VmwareNames, EachMachineGoesToOneJobOfAParent) {
    bFuncs functions = {};
    // Any parent is reported as ended. The other entries of the table stay null, so the map can't
    // use more of the daemon than this.
    functions.CheckParentJobEnd = [](uint32_t) { return true; };
    daemon_functions = &functions;
    initVMNamesMap();
    std::string name;
    addVMNamesToMap(7, "two", {"a", "b"});
    ASSERT_TRUE(getBackupVMName(7, "two", name));
    EXPECT_EQ(name, "a");
    // The same list again must not bring back \"a\", which is already given out; only \"b\" is
    // left.
    addVMNamesToMap(7, "two", {"a", "b"}); // another job of the parent
    ASSERT_TRUE(getBackupVMName(7, "two", name));
    EXPECT_EQ(name, "b");
    addVMNamesToMap(7, "two", {"a", "b"}); // one that comes late
    // The list is used up and stays known as such. Otherwise a late job would back up \"a\" a
    // second time.
    EXPECT_FALSE(getBackupVMName(7, "two", name));
    addVMNamesToMap(7, "other", {"c"}); // a second command of the file set
    EXPECT_TRUE(getBackupVMName(7, "other", name));
    // Names belong to a parent as well as to a command, so job 8 finds nothing under \"two\".
    EXPECT_FALSE(getBackupVMName(8, "two", name));
}

// --- Replies to the console -----------------------------------------------------------------------------------------------------

TEST(VmwareBrowse, JsonFormsOfTheConsole) {
    // Without data centers the list is written as null and not as [].
    VMBrowseInfo info{"10.0.0.1", "VirtualCenter", "6.5", "1", "6.5.0", {}};
    std::string text;
    ASSERT_EQ(VMBrowseInfoToJsonString(&info, text), 0);
    EXPECT_EQ(text, "{\"apiType\":\"VirtualCenter\",\"apiVersion\":\"6.5\",\"build\":\"1\",\"hostIp\":\"10.0.0.1\","
                    "\"version\":\"6.5.0\",\"vtDataCenter\":null}\n");
    VMInfo vm{"vm \"1\"", "Linux", {{0, "40.00 GB"}}, 1};
    // The same machine stands directly under the host and in a pool inside a pool, so the nesting
    // of pools is covered. Lists left empty here are expected as null.
    info.vtDataCenter = {{"dc", {{"esx1", {{"host", ""}}, {vm}, {{"pool", {}, {{"inner", {vm}, {}}}}}}}, {}}};
    ASSERT_EQ(VMBrowseInfoToJsonString(&info, text), 0);
    // The quotes in the machine's name must be escaped. The text is used twice below, once for
    // each place of the machine.
    const std::string machine = "{\"VMName\":\"vm \\\"1\\\"\",\"VMOSInfo\":\"Linux\",\"VMState\":1,"
                                "\"vtDiskInfo\":[{\"capInKB\":\"40.00 GB\",\"type\":0}]}";
    EXPECT_THAT(text,
                testing::HasSubstr(
                    "[{\"dcName\":\"dc\",\"vtCluster\":null,\"vtHost\":[{\"hostIp\":\"esx1\",\"vtHostUuid\":"
                    "[{\"VMName\":\"host\",\"VMState\":\"\"}],\"vtResPool\":[{\"PoolName\":\"pool\",\"vtResPool\":"
                    "[{\"PoolName\":\"inner\",\"vtResPool\":null,\"vtVM\":[" +
                    machine + "]}],\"vtVM\":null}],\"vtVM\":[" + machine + "]}]}]"));
    VMBrowseInfo read;
    // Reading the text back must bring the machine under the host again, with its state as a
    // number.
    ASSERT_EQ(JsonStringToVMBrowseInfoData(text, &read), 0);
    EXPECT_EQ(read.vtDataCenter.at(0).vtHost.at(0).vtVM.at(0).nVMState, 1);
    // Broken JSON is an error, while a number in the place of the list below just counts as no
    // data.
    EXPECT_EQ(JsonStringToVMBrowseInfoData("{", &read), -1);
    EXPECT_EQ(JsonStringToVMBrowseInfoData("{\"vtDataCenter\":3}", &read), 0) << "nothing to read, and no crash";

    // The total stands before the free space in the structure, but the sorted keys put
    // dsFreeCapacity first in the text.
    DSListInfo datastores{{{"dc", {{"esx1", {{"ds", "1.00 TB", "0.00 B"}}, {{"pool", {}}}}}}}};
    ASSERT_EQ(DSListInfoToJsonString(&datastores, text), 0);
    EXPECT_EQ(text, "{\"vtDSDataCenterInfo\":[{\"dcName\":\"dc\",\"vtDSHostInfo\":[{\"hostIp\":\"esx1\",\"vtDResPool\":"
                    "[{\"poolName\":\"pool\",\"vtResPool\":null}],\"vtDStoreInfo\":[{\"dsFreeCapacity\":\"0.00 B\","
                    "\"dsName\":\"ds\",\"dsTotalCapacity\":\"1.00 TB\"}]}]}]}\n");
}
