// The KVM plug-in without a machine: descriptions, image chains, settings.
#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "plugins/common/plugin_util.h"
#include "plugins/kvm/domain_xml.h"
#include "plugins/kvm/image_users.h"
#include "plugins/kvm/libvirt_access.h"
#include "plugins/kvm/machine.h"
#include "plugins/kvm/settings_json.h"

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

// A folder that goes away with its object, together with what a test has put into it.
struct Folder {
    Folder() : path(mkdtemp(name)) {}
    ~Folder() { std::filesystem::remove_all(path); }
    // Writing a name again replaces the old content. The stream is closed before the path is
    // returned, so that other programs find the whole text.
    std::string file(const char* file, const std::string& text) const {
        std::ofstream(path + "/" + file) << text;
        return path + "/" + file;
    }
    // It has to stand before path: members are initialised in the order of their declaration, and
    // mkdtemp writes the final name into this array. The text has 15 characters, which leaves one
    // for the closing zero.
    char name[16] = "/tmp/kvm.XXXXXX";
    const std::string path;
};

// --- Descriptions -------------------------------------------------------------------------------------------------------

TEST(DomainXml, ANewMachineGetsTheRestoredImagesAndNothingOfTheOldOne) {
    DomainXml description;
    ASSERT_TRUE(description.read(R"(<domain type='kvm'><name>web01</name><uuid>1-2</uuid><title>ä</title><devices>
        <disk type='file' device='disk'><driver type='qcow2'/><source file='/images/a&amp;b.top'/>
            <backingStore type='file'><format type='raw'/><source file='/images/a'/><backingStore/></backingStore>
            <target dev='vda'/></disk>
        <disk type='file' device='cdrom'><source file='/iso/setup.img'/><target dev='hdc'/><readonly/></disk>
        <disk type='file' device='floppy'><target dev='fda'/></disk>
        </devices></domain>)"));
    // Values are handed over as plain text, and the escaping is left to the writing of the XML.
    EXPECT_TRUE(description.setXmlNodeValue("/domain/name", "a<b&c"));
    // The expression fits three disks; a value is set only where it is clear which node is meant.
    EXPECT_FALSE(description.setXmlNodeValue("//disk", "two of them"));
    EXPECT_TRUE(description.deleteXmlNode("/domain/uuid"));
    EXPECT_FALSE(description.deleteXmlNode("/domain/uuid"));
    // The text is put in front of the old value instead of replacing it, so /images/a becomes
    // "/new & old/images/a". The double slash before source reaches into the backingStore as well,
    // while the CD keeps its path and the empty floppy drive does no harm.
    EXPECT_TRUE(
        description.setExpNodeValueByBatch("/domain/devices/disk[not(@device='cdrom')]//source/@file", "/new & old"));

    DomainXml changed;
    // The changed text is read anew, since wrong escaping would show only there.
    ASSERT_TRUE(changed.read(description.text()));
    std::string value;
    EXPECT_TRUE(changed.getXmlNodeValue("/domain/name", value) && value == "a<b&c") << value;
    EXPECT_TRUE(changed.getXmlNodeValue("/domain/title", value) && value == "ä") << value;
    EXPECT_TRUE(changed.getXmlNodeValue("//backingStore/source/@file", value) && value == "/new & old/images/a")
        << value;
    const std::vector<Disk> disks = changed.disks();
    ASSERT_EQ(disks.size(), 3u);
    EXPECT_EQ(disks[0].source, "/new & old/images/a&b.top");
    EXPECT_EQ(disks[0].format, "qcow2");
    EXPECT_TRUE(disks[0].is_written());
    // The images below the top one are listed from top to bottom. The empty backingStore becomes
    // an empty Image, which says that the chain ends here, unlike a list that just stops.
    EXPECT_THAT(disks[0].lower, ElementsAre(Image{"/new & old/images/a", "raw"}, Image{}));
    EXPECT_EQ(disks[1].source, "/iso/setup.img");
    EXPECT_EQ(disks[2].source, "");

    // The new path isn't among the lower images, which bear the new prefix by now. What the
    // description said about them goes away with the old image.
    EXPECT_TRUE(changed.set_image("vda", "/images/a", "raw"));
    EXPECT_EQ(changed.disks()[0].format, "raw");
    EXPECT_FALSE(changed.getXmlNodeValue("//backingStore/source/@file", value));
    const Folder folder;
    // Both files have to exist, because set_image decides by what is on the disk whether the rest
    // of the chain still holds.
    const std::string whole = folder.file("whole.raw", "whole"), top = folder.file("top", "");
    const std::string described = "<domain><devices><disk><source file='" + top +
                                  "'/><target dev='vda'/><backingStore><source file='" + whole +
                                  "'/><backingStore><format type='raw'/><source file='/template'/>"
                                  "</backingStore></backingStore></disk></devices></domain>";
    ASSERT_TRUE(changed.read(described));
    // The disk moves one image down, from top to whole. As top is still there, what lay below
    // whole is kept: /template moves up to be its first lower image.
    EXPECT_TRUE(changed.set_image("vda", whole, "raw"));
    EXPECT_THAT(changed.disks()[0].lower, ElementsAre(Image{"/template", "raw"})) << "nothing else names it";
    std::filesystem::remove(top); // the description is an old one, and the disk has been made whole since
    ASSERT_TRUE(changed.read(described));
    EXPECT_TRUE(changed.set_image("vda", whole, "raw"));
    EXPECT_TRUE(changed.disks()[0].lower.empty());
    EXPECT_FALSE(DomainXml().read("<domain><name>cut"));

    // The source of the lower image has an encryption element, so this image isn't listed at all.
    ASSERT_TRUE(
        changed.read("<domain><devices><disk><backingStore><source file='/a'><encryption/></source></backingStore>"
                     "</disk></devices></domain>"));
    EXPECT_TRUE(changed.disks()[0].lower.empty()) << "the key of the lower image would be lost with its name";
}

TEST(DomainXml, ThePasswordsOfConsolesAreNotSavedButKept) {
    // The placeholder takes the attributes of the second console, so both descriptions differ in
    // nothing but the password.
    constexpr char console[] = "<domain><devices><graphics type='vnc'/><graphics type='spice'%s/></devices></domain>";
    DomainXml present, saved;
    const std::string password = " passwd='secret' passwdValidTo='2030-01-01T00:00:00'";
    ASSERT_TRUE(present.read(FormatString(console, password.c_str())) && saved.read(FormatString(console, "")));
    // With false, an empty passwd marks the console that has a password, without telling it or its
    // date. The VNC console has none and gets no mark.
    saved.take_passwords(present, false);
    EXPECT_THAT(saved.text(), AllOf(HasSubstr("<graphics type=\"vnc\"/>"), HasSubstr("type=\"spice\" passwd=\"\"/>")));
    // The same object is used again: the true password and its date must replace the empty mark.
    saved.take_passwords(present, true);
    EXPECT_THAT(saved.text(), HasSubstr("passwd=\"secret\" passwdValidTo=\"2030-01-01T00:00:00\""));
}

// --- Images -------------------------------------------------------------------------------------------------------------

TEST(Images, AChainIsReadFromWhatTheGuestCannotWrite) {
    Folder folder;
    Commands commands;
    // An overlay of an overlay gets the name of the lowest image with a new ending, so names don't
    // grow with the chain. Both second and third are derived from first here, yet third will stand
    // on second.
    const std::string raw = folder.path + "/web 01.raw", first = overlay_path(raw, "dozuze_backup_snapshot_web01_7"),
                      second = overlay_path(first, "dozuze_backup_snapshot_web01_8"),
                      third = overlay_path(first, "dozuze_backup_snapshot_web01_9");
    EXPECT_EQ(second, raw + ".dozuze_backup_snapshot_web01_8");
    EXPECT_TRUE(is_overlay(second) && !is_overlay(raw));
    const std::string clone = first + "-clone"; // as others name it
    // The name of the clone contains the ending of an overlay but doesn't close with it. It counts
    // as an image of its own, and just the ending added here is taken off again.
    EXPECT_EQ(own_image(overlay_path(clone, "dozuze_backup_snapshot_clone_9")), clone);
    // The guest has put a qcow2 image into its raw disk that stands on a file of the host.
    const std::string host = folder.file("host", std::string(1 << 20, 'x'));
    // The first command turns raw into a qcow2 image on top of host, while the header of first
    // goes on calling it raw. The topmost overlay is qed, so that its format has to be found out
    // as well.
    for (const Command& command : {Command{"qemu-img", "create", "-f", "qcow2", "-b", host, "-F", "raw", raw},
                                   {"qemu-img", "create", "-f", "qcow2", "-b", raw, "-F", "raw", first},
                                   {"qemu-img", "create", "-f", "qcow2", "-b", first, "-F", "qcow2", second},
                                   {"qemu-img", "create", "-f", "qed", "-b", second, "-F", "qcow2", third}}) {
        ASSERT_TRUE(commands.MySystem(command)) << commands.errors();
    }
    Chain chain;
    // Each format below the top is taken from the header of the image above, not from the content.
    // The chain thus ends with raw, and host isn't in it, although the bytes of raw point there.
    ASSERT_TRUE(read_chain(overlay_at(third), chain)) << strerror(errno);
    std::vector<std::string> images;
    for (const Image& image : chain) images.push_back(image.format + ":" + image.path);
    EXPECT_THAT(images, ElementsAre("qed:" + third, "qcow2:" + second, "qcow2:" + first, "raw:" + raw));

    const std::string copy = folder.path + "/copy/" + second.substr(second.rfind('/') + 1);
    std::filesystem::create_directory(folder.path + "/copy");
    std::filesystem::copy(second, copy);
    Disk disk;
    disk.source = third;
    disk.format = "qed";
    // True means that the definition merely repeats what the images say themselves. It may stop
    // early, or name an old folder for the same file names. It is false where the definition tells
    // something else: another format for raw, an image below raw, an end after the second one, or
    // a file in another folder that does exist. An empty list repeats nothing.
    for (const auto& [lower, is_repeated] : std::vector<std::pair<Chain, bool>>{
             {{chain[1]}, true},
             {{{"/old/" + second.substr(second.rfind('/') + 1), "qcow2"}, chain[2], chain[3], {}}, true},
             {{chain[1], chain[2], {raw, "qcow2"}}, false}, // somebody says what an old image doesn't
             {{chain[1], chain[2], chain[3], {host, "raw"}}, false},
             {{chain[1], {}}, false},
             {{{copy, "qcow2"}, chain[2], chain[3], {}}, false}, // the machine reads the copy
             {{chain[1], chain[2], chain[3], {clone.substr(0, clone.size() - 6), "qcow2"}, {raw, "raw"}}, true},
             {{}, false}}) {
        disk.lower = lower;
        EXPECT_EQ(names_lower_needlessly(disk, "clone"), is_repeated) << lower.size();
    }
    // For the machine clone, a definition that went on below raw with this overlay of web01 was
    // still a repetition. For web01 itself the caution is greater.
    disk.lower = {chain[1], chain[2], chain[3], {first, "qcow2"}};
    EXPECT_FALSE(names_lower_needlessly(disk, "web01")) << "its own data may lie there, and no image tell of it";

    EXPECT_EQ(count_snapshots({second, "qcow2"}), 0);
    // This snapshot lies inside the qcow2 file and makes no new one, so it can be found only by
    // asking the image.
    ASSERT_TRUE(commands.MySystem({"qemu-img", "snapshot", "-c", "one", second})) << commands.errors();
    EXPECT_EQ(count_snapshots({second, "qcow2"}), 1);

    std::filesystem::remove(first);
    EXPECT_FALSE(read_chain({second, "qcow2"}, chain)); // not an image that stands on nothing
}

// Whichever of them the definition names.
TEST(Images, ThatWereMovedStandOnTheOldOnesUntilACommandSetsThemRight) {
    const Folder old, folder;
    Commands commands;
    // Job 0 stands for the image itself, a higher number for the overlay of that job.
    auto in = [](const Folder& place, int job) {
        const std::string own = place.path + "/a.qcow2";
        return job == 0 ? own : overlay_path(own, "dozuze_backup_snapshot_a_" + std::to_string(job));
    };
    ASSERT_TRUE(commands.MySystem({"qemu-img", "create", "-f", "qcow2", in(old, 0), "1M"})) << commands.errors();
    // Each overlay records the full path of the one below it, so those copied later still point
    // into the old folder.
    for (int job : {1, 2}) {
        ASSERT_TRUE(commands.MySystem(
            {"qemu-img", "create", "-f", "qcow2", "-b", in(old, job - 1), "-F", "qcow2", in(old, job)}))
            << commands.errors();
    }
    for (int job : {0, 1, 2}) {
        // The lower two lose the right to be written, and their copies take that over. One of
        // these copies is an overlay whose header the command has to change.
        if (job < 2) chmod(in(old, job).c_str(), 0444);
        std::filesystem::copy(in(old, job), in(folder, job));
    }
    for (int job : {0, 2}) EXPECT_EQ(command_after_move({in(old, job), "qcow2"}), "");
    // Asked for the top or for the lowest image, the answer must be the same command, one that
    // sets the whole chain right.
    const std::string command = command_after_move({in(folder, 2), "qcow2"});
    EXPECT_EQ(command_after_move({in(folder, 0), "qcow2"}), command);
    ASSERT_EQ(system(command.c_str()), 0) << command;
    Chain chain;
    ASSERT_TRUE(read_chain({in(folder, 2), "qcow2"}, chain));
    // The last image decides: had one header been left as it was, the chain would end in the old
    // folder.
    EXPECT_EQ(chain.back().path, in(folder, 0));
    for (int job : {0, 2}) EXPECT_EQ(command_after_move({in(folder, job), "qcow2"}), "");

    std::filesystem::remove(in(folder, 2)); // and somebody has made a whole one of it
    // The converted image contains all the data and stands on nothing, so there is no command,
    // even though the name is still that of an overlay.
    ASSERT_TRUE(commands.MySystem({"qemu-img", "convert", "-O", "qcow2", in(old, 2), in(folder, 2)}))
        << commands.errors();
    EXPECT_EQ(command_after_move({in(folder, 2), "qcow2"}), "");
}

// The image may lie behind a link, in a file system that has room, or hasn't.
TEST(Images, NeedRoomWhereAMachineWritesAndWhereThatIsMerged) {
    const Folder folder;
    const std::string image = folder.path + "/a.raw", full = folder.path + "/b.raw";
    // The file is 16 MB long but has no blocks yet, which matters for the merging below.
    ASSERT_EQ(truncate(folder.file("a.raw", "").c_str(), 16 << 20), 0);
    // The proc file system has no free blocks, so it serves as a full disk without one having to
    // be filled.
    std::filesystem::create_symlink("/proc/version", full);
    const Image overlay = {overlay_path(full, "dozuze_backup_snapshot_b_1"), "qcow2"};
    EXPECT_EQ(free_room(full), 0);
    EXPECT_GT(free_room(overlay.path), 0); // it isn't there yet
    EXPECT_TRUE(has_room({overlay, {image, "raw"}}));
    // The overlay itself has room here. What is lacking is room for the image behind the link,
    // into which the overlay is to be merged some day.
    EXPECT_FALSE(has_room({overlay, {full, "raw"}}));
    folder.file("b.raw.dozuze_backup_snapshot_b_1", std::string(1 << 20, 'b'));
    // The overlay holds 1 MB of data, and the image has no blocks for it yet, so at least that
    // much must be free. It is called raw here because plain bytes were written into it.
    EXPECT_GE(room_to_merge({{overlay.path, "raw"}, {image, "raw"}}, 1), 1 << 20);
    folder.file("a.raw", std::string(4 << 20, 'a')); // all of it has its place there already
    EXPECT_EQ(room_to_merge({{overlay.path, "raw"}, {image, "raw"}}, 1), 0);
}

// It may be taken away otherwise, from under somebody's machine.
TEST(Images, WhoseFolderCannotBeReadMayBeInUse) {
    const Folder folder;
    // The test driver of libvirt answers without any hypervisor on the host.
    const Connection host(virConnectOpen("test:///default"));
    ASSERT_TRUE(host);
    // An image whose folder doesn't exist can't be in use, and this has to be told apart from a
    // folder that can't be looked into.
    EXPECT_TRUE(uses_of_image(host.get(), folder.path + "/missing/a.qcow2").empty());
    // The link points to itself, so following it fails for root, too. The answer must then lean
    // towards "in use".
    std::filesystem::create_symlink("loop", folder.path + "/loop");
    EXPECT_FALSE(uses_of_image(host.get(), folder.path + "/loop/a.qcow2").empty());
}

// What a definition names that somebody has stored again, and what the machine has to start from.
TEST(SavedImages, KnowWhereTheNewestDataOfAnImageAre) {
    const Folder folder;
    const std::string images = folder.path + "/images", away = folder.path + "/away";
    std::filesystem::create_directory(images);
    const std::string raw = folder.file("images/a.raw", std::string(65536, 'a'));
    // This mode is looked for again further down, once guard has taken the right to write and
    // give_rights_back has restored it.
    ASSERT_EQ(chmod(raw.c_str(), 0660), 0);
    SavedImages saved("a");
    Commands commands;
    // Makes the overlay of a job on the given image and then has that image guarded, in the order
    // of a backup: what lies below is closed once there is something above to write to.
    auto add = [&](int job, const Image& below) {
        const std::string overlay = overlay_path(raw, "dozuze_backup_snapshot_a_" + std::to_string(job));
        EXPECT_TRUE(
            commands.MySystem({"qemu-img", "create", "-f", "qcow2", "-b", below.path, "-F", below.format, overlay}))
            << commands.errors();
        EXPECT_TRUE(saved.guard(below));
        return overlay;
    };
    auto newest = [&](const std::string& path) { return saved.newest_of({path, "raw"}).path; };
    auto rights = [&] { return std::filesystem::status(raw).permissions(); };
    // Each overlay stands on the one before, so the order of the three calls is that of the chain.
    const std::string first = add(1, {raw, "raw"}), second = add(2, {first, "qcow2"}),
                      third = add(3, {second, "qcow2"});
    const std::string link = folder.path + "/link"; // somebody may call them by this name, too
    std::filesystem::create_directory_symlink(images, link);
    for (const std::string& path : {raw, first, third}) EXPECT_EQ(newest(path), third);
    // The answer may be spelled with either folder, hence the comparison of files instead of
    // paths.
    EXPECT_TRUE(is_same_file(newest(link + "/a.raw"), third));
    // Also when the lowest one was copied to its place, or repaired there.
    auto may_continue_another = [&](const std::string& uuid) {
        return SavedImages::may_continue_another(third, raw, uuid);
    };
    saved.uuid = "old";
    // may_continue_another is static and knows nothing of this object, so the state has to be in
    // its file before the first question.
    EXPECT_TRUE(saved.save());
    EXPECT_FALSE(may_continue_another("new"));
    // The changed time is enough to let another machine have the image until guard has seen it
    // anew. The newest data are nevertheless still looked for in the third overlay.
    std::filesystem::last_write_time(raw, std::filesystem::last_write_time(raw) - std::chrono::hours(1));
    EXPECT_EQ(newest(raw), third);

    // Another machine may have it as a new disk, until one is on what stands on it.
    EXPECT_TRUE(may_continue_another("new"));
    EXPECT_FALSE(may_continue_another("old"));
    EXPECT_TRUE(saved.guard({raw, "raw"}));
    EXPECT_FALSE(may_continue_another("new"));

    std::filesystem::rename(images, away); // all of them come back
    for (const std::string& path : {raw, first, third}) EXPECT_EQ(newest(path), path);
    std::filesystem::rename(away, images);

    // One that lies beside them and may not be written was left behind. So was the second one, which somebody has merged.
    std::filesystem::copy(third, overlay_path(raw, "dozuze_backup_snapshot_a_4"));
    // No guard was called for this overlay, and it can't be written, so its higher number doesn't
    // make it the newest.
    ASSERT_EQ(chmod(overlay_path(raw, "dozuze_backup_snapshot_a_4").c_str(), 0400), 0);
    // With -u, qemu-img changes nothing but the header: the third overlay now names the first one
    // as its base and passes over the second. Somebody who asks for the second is still sent to
    // the third.
    ASSERT_TRUE(commands.MySystem({"qemu-img", "rebase", "-u", "-f", "qcow2", "-F", "qcow2", "-b", first, third}));
    for (const std::string& path : {raw, first, second}) EXPECT_EQ(newest(path), third);

    // All are merged. The image has its rights again, and its format is known.
    for (const std::string& path : {second, third}) std::filesystem::remove(path);
    std::filesystem::remove(first);
    // The path asked for is gone, and so are the other overlays; the search goes down to the image
    // they all stood on.
    EXPECT_EQ(newest(third), raw);
    // That is 0660 without the rights to write, as guard has left it.
    EXPECT_EQ(rights(), std::filesystem::perms(0440));
    EXPECT_TRUE(saved.give_rights_back());
    EXPECT_EQ(rights(), std::filesystem::perms(0660));
    // The caller says qcow2, which was right for the overlay. The answer needs the format of the
    // image found.
    EXPECT_EQ(saved.newest_of({third, "qcow2"}).format, "raw");

    // Somebody gives the right to all of them, merges by hand, and later makes a template of it.
    const std::string fifth = add(5, {raw, "raw"}), sixth = add(6, {fifth, "qcow2"});
    // The right to write alone must not make an image the newest: as long as the sixth overlay is
    // there, it is the answer for the lower ones, too.
    for (const std::string& path : {raw, fifth}) ASSERT_EQ(chmod(path.c_str(), 0600), 0);
    for (const std::string& path : {raw, fifth}) EXPECT_EQ(newest(path), sixth);
    std::filesystem::remove(sixth);
    // With the top gone, raw is younger than the overlay that stood on it. This is the sign of a
    // merge, so raw is the newest although the fifth overlay still exists.
    std::filesystem::last_write_time(raw, std::filesystem::last_write_time(fifth) + std::chrono::seconds(1));
    EXPECT_EQ(newest(raw), raw);
    EXPECT_TRUE(saved.give_rights_back());
    std::filesystem::remove(fifth);
    ASSERT_EQ(chmod(raw.c_str(), 0400), 0);
    // The rights were given back before, and the new mode is somebody's own choice. The call
    // succeeds and leaves 0400 alone.
    EXPECT_TRUE(saved.give_rights_back());
    EXPECT_EQ(rights(), std::filesystem::perms(0400));
    // This file lies outside the temporary folder, and a later run would otherwise begin with the
    // state of this one.
    std::filesystem::remove(SavedImages::folder() + "a.json");
}

TEST(Machines, AreKnownToHaveLeftWithTheirMemory) {
    // A reason and a line break are added to END for each life of the machine, whereas START is a
    // complete line.
    constexpr char START[] = "2026-12-24 16:28:52.048+0000: starting up libvirt version: 9.0.0\n",
                   END[] = "2026-12-24 16:28:54.490+0000: shutting down, reason=";
    const Folder folder;
    // Without a log nothing is known, which counts as not having left.
    EXPECT_FALSE(has_left_with_memory("unknown", folder.path + "/"));
    struct Life {
        std::vector<std::string> ends; // of each start; empty: the host has crashed
        bool has_left;
    };
    // The last start that succeeded decides. A failed one is passed over, so saved, failed, failed
    // still means that the memory lies elsewhere. A later start that ended otherwise, or has no
    // end because the host crashed, makes the old saving worthless.
    for (const Life& life : {Life{{"saved"}, true},
                             {{"destroyed", "migrated"}, true},
                             {{"saved", "shutdown"}, false},
                             {{"saved", "failed", "failed"}, true},
                             {{"saved", ""}, false},
                             {{"saved", "", "failed"}, false},
                             {{"saved", "destroyed", "failed"}, false}}) {
        std::string log;
        for (const std::string& end : life.ends) {
            // The dashes keep a start and its end 9000 bytes apart, so a look at a short tail of
            // the log wouldn't find both. The line behind the end shows that the reason needn't
            // stand in the last one.
            log += START + std::string(9000, '-') + "\n" + (end.empty() ? "" : END + end + "\n") + "terminating\n";
        }
        folder.file("web01.log", log);
        EXPECT_EQ(has_left_with_memory("web01", folder.path + "/"), life.has_left) << testing::PrintToString(life.ends);
    }
    // The log has just been rotated: the current file is empty, and the answer must come from the
    // one before it.
    folder.file("web01.log.1", START + (END + std::string("saved\n")));
    folder.file("web01.log", "");
    EXPECT_TRUE(has_left_with_memory("web01", folder.path + "/"));
}

TEST(Images, AnOverlayHasANameThatAFileCanHave) {
    std::string name;
    // The name has 40 characters of three bytes, 120 in all. Uncut, the file name would have 120 +
    // 4 + 24 + 120 + 3 = 271 bytes, where file systems usually allow 255.
    for (int i = 0; i < 40; i++) name += "\xe6\xa9\x9f";
    const std::string path = overlay_path("/images/" + name + ".raw", "dozuze_backup_snapshot_" + name + "_57");
    // Skips the folder, the image's name with its ending and the fixed words, and leaves what
    // remains of the machine's name with the job number.
    const std::string cut = path.substr(8 + name.size() + 4 + 24);
    EXPECT_TRUE(is_overlay(path)) << path;
    EXPECT_LE(path.size(), 8 + 255u);
    // No more is cut than necessary: 34 characters remain, which makes 148 + 102 + 3 = 253 bytes,
    // and one more would be too long.
    EXPECT_GT(path.size(), 8 + 252u);
    EXPECT_EQ(cut, name.substr(0, (cut.size() - 3) / 3 * 3) + "_57"); // no half of a character
}

// --- Settings and JSON --------------------------------------------------------------------------------------------------

TEST(Settings, FollowTheRulesOfTheirFile) {
    Folder folder;
    // One HOSTIP out of seven lines counts. The others stand before or in another section, are a
    // comment, have a blank before the equals sign, or come after the first match. A single
    // carriage return ends a line as well. Quotes and blanks around a value are taken off, but the
    // password keeps its second equals sign, its semicolon and its lone quote.
    const std::string file =
        folder.file("kvm_config.ini", "HOSTIP=outside\n[kvmagent]\nHOSTIP=other\r"
                                      "[KVMAGENT]\r\n#HOSTIP=comment\r\nHOSTIP = blank\n  HOSTIP= \"10.0.0.5\" \n"
                                      "USERNAME=admin\nPASSWORD=a=b;\"c\nno line\nAUTHMODE=1\nHOSTIP=late\n"
                                      "[KVMAGENT]\nLATE=never\n");
    SAuthInfo settings;
    ASSERT_TRUE(read_settings(file, settings));
    EXPECT_EQ(settings.strHostIp, "10.0.0.5");
    EXPECT_EQ(settings.strUserName, "admin");
    EXPECT_EQ(settings.strPassword, "a=b;\"c");
    EXPECT_EQ(settings.nAuthMode, 1);
    std::string value = "old";
    // A missing key isn't an error, but the old value is cleared. LATE stands in a second section
    // of the same name, which isn't read.
    EXPECT_TRUE(ivalue(file, "KVMAGENT", "LATE", value));
    EXPECT_EQ(value, "");

    // HOSTIP is missing, so the reading fails. The settings of the successful call before must not
    // survive, nor those found in this file.
    EXPECT_FALSE(read_settings(folder.file("cut.ini", "[KVMAGENT]\nUSERNAME=a\nPASSWORD=b\nAUTHMODE=1\n"), settings));
    EXPECT_EQ(settings.strUserName + settings.strPassword, "");
    EXPECT_EQ(settings.nAuthMode, 0);
}

TEST(Json, HasItsForms) {
    EXPECT_EQ(domainListToJsonStr({}), "{\"vtVM\":null}\n");
    // The names come in alphabetical order, and the umlaut is written as it is, without an escape.
    EXPECT_EQ(domainListToJsonStr({{"ä", state_word(1), true, false, true}}),
              "{\"vtVM\":[{\"bActive\":true,\"bAuto\":false,\"bPersistent\":true,\"strName\":\"ä\",\"strState\":"
              "\"RUNNING\"}]}\n");
    // A number beyond the states libvirt knows still gets a word.
    EXPECT_STREQ(state_word(8), "ERROR");
    // Both entries belong to one disk, as in a chain. The quote in the path and the empty last
    // field must come through writing and reading unchanged.
    const std::vector<SDomainInfo> images = {{"vda", "/b", ""}, {"vda", "/a\"", "/b"}};
    std::vector<SDomainInfo> read;
    EXPECT_TRUE(jsonStrToVtDoaminInfo(domainInfoToJsonStr(images), read));
    EXPECT_EQ(read, images);
    for (const char* bad : {"", "[", "[]", "{\"vtDomain\":[1]}"}) EXPECT_FALSE(jsonStrToVtDoaminInfo(bad, read)) << bad;
}

TEST(Browse, RefusesWhatItDoesNotKnow) {
    std::string reply;
    // Some are no JSON or no object, some lack a field. The driver's name is compared with its
    // case, and a number in place of a text has to be refused without an exception.
    for (const char* bad :
         {"GV", "[]", "{}", R"({"strOperType":"GD","strDriverType":"QEMU"})", R"({"strOperType":"GV"})",
          R"({"strOperType":"GV","strDriverType":"qemu"})", R"({"strOperType":7})"}) {
        EXPECT_FALSE(parsebrowse(bad, reply)) << bad;
    }
    // A refused request leaves the reply as it was.
    EXPECT_EQ(reply, "");
}
