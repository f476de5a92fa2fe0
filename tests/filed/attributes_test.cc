// Access control lists and extended attributes, a program's capabilities among them, through a backup and a restore.
#include <sys/syscall.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>

#include "data_fixture.h"
#include "findlib/acl_text.h"
#include "findlib/system_name.h"

using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

// Stands for a restore to a file system that knows no attributes whose names begin so.
static std::atomic<const char*> unsupported = nullptr;
// The intercepted calls below may come from threads of the backup or restore, hence the atomics.
// TearDown() puts this one and the prefix back, so that a test that stops early doesn't make the
// next one fail.
static std::atomic<int> refusal = EOPNOTSUPP; // or that there is no room for them

// Null refuses nothing. The error number is set in either case, which does no harm: a caller that
// isn't refused goes on to the system call, and that sets its own number if it fails.
static bool is_unsupported(const char* name) {
    const char* beginning = unsupported;
    errno = refusal;
    return beginning && std::string_view(name).starts_with(beginning);
}

// What others may do with files and folders at the moment when these get their lists, which may keep them out.
static std::atomic<mode_t> open_before_list = 0;

// Being defined in the program, this takes the place of the C library's function for the code
// under test. It must go on by syscall(), as calling fsetxattr() would lead back here.
extern "C" int fsetxattr(int fd, const char* name, const void* value, size_t size, int flags) noexcept {
    struct stat status;
    // Looked up before the list is set, as afterwards it would be there. Later calls are left out
    // because the group bits of a file with a list show its mask, not what the group may do.
    const bool is_first = strcmp(name, ACCESS_LIST) == 0 && getxattr(DescriptorName(fd), name, nullptr, 0) < 0;
    // The bits for group and others are collected over all files, so one file that was open too
    // early is enough to be noticed at the end.
    if (is_first && fstat(fd, &status) == 0) open_before_list |= status.st_mode & 077;
    return is_unsupported(name) ? -1 : static_cast<int>(syscall(SYS_fsetxattr, fd, name, value, size, flags));
}

extern "C" int setxattr(const char* path, const char* name, const void* value, size_t size, int flags) noexcept {
    return is_unsupported(name) ? -1 : static_cast<int>(syscall(SYS_setxattr, path, name, value, size, flags));
}

// Of this file no attribute can be read, as when a file server has gone for a moment.
static std::atomic<ino_t> unreadable = 0;

// No file has inode 0, so zero stands for none. The device isn't compared, which is enough while
// the test's files lie on one file system.
extern "C" ssize_t flistxattr(int fd, char* names, size_t size) noexcept {
    struct stat status;
    if (unreadable == 0 || fstat(fd, &status) != 0 || status.st_ino != unreadable) {
        return syscall(SYS_flistxattr, fd, names, size);
    }
    // An input/output error, unlike EOPNOTSUPP, doesn't say that the file system has no
    // attributes. The backup must therefore not take the file for one without them.
    errno = EIO;
    return -1;
}

namespace {

constexpr char CAPABILITY[] = "security.capability"; // cap_net_bind_service, permitted and effective
// The length is given because the value contains zero bytes, at the first of which a plain C
// string would end.
const std::string bind_service("\x01\0\0\x02\0\x04\0\0\0\0\0\0\0\0\0\0\0\0\0\0", 20);

class Attributes : public Data {
protected:
    void SetUp() override {
        // Capabilities, the trusted attributes and changes of owner need privileges. Without them
        // the tests would fail for reasons that have nothing to do with the code.
        if (getuid() != 0) GTEST_SKIP() << "only the super-user may set them all";
        const std::string file = tree.file("probe");
        if (lsetxattr(file.c_str(), "user.probe", "x", 1, 0) != 0) GTEST_SKIP() << "not on this file system";
        // The probe must go, since the tests count and compare everything in the tree.
        unlink(file.c_str());
    }
    void TearDown() override {
        unsupported = nullptr;
        refusal = EOPNOTSUPP;
        Data::TearDown();
    }
};

// lsetxattr() isn't among the intercepted calls, so a test can prepare its files whatever is
// refused at the moment. It also sets the attribute on a symbolic link itself, not on its target.
void set(const std::string& path, const char* name, const std::string& value) {
    ASSERT_EQ(lsetxattr(path.c_str(), name, value.data(), value.size(), 0), 0) << path << " " << name;
}

// The text is split into the list in force and the one for new entries. A part that the text
// doesn't mention isn't set at all.
void set_acl(const std::string& path, const char* text) {
    std::string access, defaults;
    ASSERT_TRUE(acl_from_text(text, access, defaults));
    if (!access.empty()) set(path, ACCESS_LIST, access);
    if (!defaults.empty()) set(path, DEFAULT_LIST, defaults);
}

// Every attribute below the folder, "name attribute=value".
std::vector<std::string> attributes_of(const std::string& folder) {
    std::vector<std::string> found;
    for (const auto& [name, text] : describe_tree(folder)) {
        const std::string path = folder + name;
        char names[4096], value[65536];
        const ssize_t length = llistxattr(path.c_str(), names, sizeof(names));
        // The names come one after the other, each ended by a zero byte, so the next begins at the
        // length plus one. If listing fails, the length is -1 and the loop doesn't start.
        for (const char* at = names; at < names + length; at += strlen(at) + 1) {
            const ssize_t size = lgetxattr(path.c_str(), at, value, sizeof(value));
            // Values may hold zero bytes, so the string is made with the size that was read. One
            // that can't be read appears as empty.
            found.push_back(name + " " + at + "=" + std::string(value, size < 0 ? 0 : static_cast<size_t>(size)));
        }
    }
    // The order of the names is up to the file system and may differ between the original and the
    // restored tree.
    std::sort(found.begin(), found.end());
    return found;
}

} // namespace

TEST_F(Attributes, ComeBackInForce) {
    tree.folder("shared/inner");
    for (const char* name : {"program", "shared/small", "shared/none", "shared/empty", "shared/inner/none"}) {
        tree.file(name, strstr(name, "empty") ? "" : "data");
    }
    tree.file("shared/large", std::string(300'000, 'x'));
    // The owner changes before the capability is set, because Linux drops a file's capability when
    // the file changes hands. A restore has to keep to the same order.
    chown((tree / "program").c_str(), 1234, 4321);
    chmod((tree / "program").c_str(), 0751);
    // Both names lead to one inode, so the capability is listed twice, and the restore must bring
    // it back under both.
    link((tree / "program").c_str(), (tree / "program again").c_str());
    set(tree / "program", CAPABILITY, bind_service);
    symlink("program", (tree / "link").c_str());
    const std::string of_link = "its own";
    // Linux allows no user attributes on symbolic links, so a trusted one is tried. Where that
    // fails too, the test goes on with one attribute fewer.
    const bool may = lsetxattr((tree / "link").c_str(), "trusted.of link", of_link.data(), of_link.size(), 0) == 0;
    for (const char* name : {"shared/small", "shared/large", "shared/empty"}) {
        set_acl(tree / name, "user::rw-,user:1001:rw-,group::r--,mask:rw-,other:---");
    }
    // The files above were there first, so only the folder itself has what new ones get.
    set_acl(tree / "shared",
            "user::rwx,group::r-x,group:4:r-x,mask:r-x,other:---,"
            "default:user::rwx,default:user:1002:rwx,default:group::r-x,default:mask:rwx,default:other:---");
    set(tree / "shared", "user.of folder", "x");
    set(tree / "shared/small", "user.empty", "");
    set(tree / "shared/small", "user.a/b c\xFF", std::string("\0binary\xFF", 8));
    set(tree / "shared/small", "user.longer", std::string(3000, 'l'));
    const auto entries = describe_tree(tree.root);
    const auto before = attributes_of(tree.root);
    // Two for the program under its two names, three access lists of files, two lists and one
    // attribute of the folder, three attributes of the small file, and one of the link if it could
    // be set: 12 or 11.
    ASSERT_EQ(before.size(), may ? 12u : 11u);
    // Restores of earlier tests have left their bits here. The preparation above adds none, as it
    // doesn't go through the intercepted call.
    open_before_list = 0;

    for (const char* options : {"AX", "AXM", "AXMsZ1"}) {
        SCOPED_TRACE(options);
        const auto records = back_up_folder(options);
        EXPECT_THAT(end, HasSubstr(" Errors=0 "));
        restore_below(records);
        EXPECT_THAT(end, StartsWith(ENDED_WELL));
        EXPECT_THAT(end, HasSubstr(" Errors=0 "));
        EXPECT_EQ(attributes_of(target / tree.root), before);
        EXPECT_EQ(describe_tree(target / tree.root), entries);

        // Files of a later backup come into folders that have their lists by then, and what others have given them since.
        for (const char* name : {"/shared", "/shared/inner"}) set(target / tree.root + name, "user.later", "x");
        // With the records given twice in one job, the second pass meets folders whose default
        // lists are already in force.
        auto twice = records;
        twice.insert(twice.end(), records.begin(), records.end());
        restore_below(twice);
        // The equality also demands that user.later is gone: a restored folder has the attributes
        // of the backup and no others, even the inner one, for which the backup has none.
        EXPECT_EQ(attributes_of(target / tree.root), before);

        // What comes back alone gets nothing from the folders that pass their lists on.
        for (const char* lost : {"/shared/inner/none", "/shared/none", "/shared/large", "/shared/inner"}) {
            std::filesystem::remove_all(target / tree.root + lost);
            std::vector<Record> alone;
            int32_t index = 0;
            // The attributes record of a file comes before its other records, so one pass finds
            // the index and collects what belongs to it. For the inner folder the path also
            // matches the file within; the index then changes on the way, and both are collected.
            for (const Record& record : records) {
                if (record.stream == STREAM_UNIX_ATTRIBUTES &&
                    record.data().find(tree.root + lost) != std::string::npos) {
                    index = record.file_index;
                }
                if (record.file_index == index) alone.push_back(record);
            }
            restore_below(alone);
            // A file newly made in the shared folder inherits an access list from the kernel. The
            // restore must take it away again where the backup has none.
            EXPECT_EQ(attributes_of(target / tree.root), before) << lost;
        }
        std::filesystem::remove_all(target / tree.root);

        // A restore that ended before the folders had their whole lists is continued by one that replaces nothing.
        unsupported = DEFAULT_LIST;
        restore_below(records);
        unsupported = nullptr;
        // The folders exist by now, and with 'n' they count as not to be replaced. Still they must
        // get the default lists that were refused before.
        restore(records, "where=" + target.root, 'n');
        EXPECT_EQ(attributes_of(target / tree.root), before);
        std::filesystem::remove_all(target / tree.root);
    }

    // Checked once after all restores, as the bits add up. The mode may be widened no sooner than
    // the list that limits it is in place.
    EXPECT_EQ(open_before_list, 0u) << "others than the list names were let in for a moment";

    // Each of the two options by itself.
    for (const auto& [options, is_acl] : {std::pair("A", true), std::pair("X", false)}) {
        restore_below(back_up_folder(options));
        for (const std::string& attribute : attributes_of(target / tree.root)) {
            // The leading blank is the one between the file's name and the attribute's, so a file
            // name can't match by accident. With A nothing but lists may come back, with X
            // anything but them.
            EXPECT_EQ(attribute.find(" system.posix_acl_") != attribute.npos, is_acl) << attribute;
        }
        std::filesystem::remove_all(target / tree.root);
    }
}

TEST_F(Attributes, TravelAsRecordsBehindTheData) {
    tree.file("none");
    const std::string some = tree.file("some");
    set(some, "user.a", "0123456789");
    set(some, "trusted.SGI_ACL_FILE", "the list, as XFS shows it");
    set_acl(some, "user::rw-,user:7:r--,group::r--,mask:r--,other:---");
    std::vector<std::string> sent;
    for (const Record& record : back_up({"I", "O AX", "N", "F " + tree / "none", "F " + some, "N"})) {
        // The streams of the file's own attributes and its data have lower numbers and aren't
        // looked at here.
        if (record.stream < 1000) continue;
        EXPECT_EQ(record.file_index, 2);
        std::string text = record.data();
        std::replace(text.begin(), text.end(), '\0', '|');
        // The text is a name, a zero byte, the packet, two zero bytes and the value. This is where
        // the packet begins.
        const size_t packet = text.find('|') + 1;
        if (record.stream == STREAM_XATTR_SOLARIS) { // its packet ends with the number of the stream
            const size_t end = text.find('|', packet);
            // The digits are base 64, with f for 31 and L for 11: 31 * 64 + 11 = 1995, the number
            // of the stream.
            EXPECT_EQ(text.substr(end - 3, 3), " fL");
            // The packet holds values that differ from run to run, so it is cut out before the
            // texts are compared.
            text.erase(packet, end - packet);
        }
        sent.push_back(std::to_string(record.stream) + " " + text);
    }
    // The list comes first, as text, then the folder of the attributes, then each attribute. The
    // access list isn't repeated as an attribute, and neither is the form in which XFS shows it;
    // otherwise a restore would apply it twice.
    EXPECT_THAT(sent, ElementsAre("1012 user::rw-,user:7:r--,group::r--,mask:r--,other:---|", "1995 /.|||",
                                  "1995 /user.a|||0123456789"));
}

TEST_F(Attributes, WhatCannotBeReadStaysAsItWasAndIsSavedByTheNextJob) {
    const std::string file = tree.file("f"), other = tree.file("other");
    set(file, "user.a", "x");
    const std::vector<std::string> fileset = {"I", "O X", "N", "F " + file, "F " + other, "N"};
    // The inode is chosen instead of the path, as the intercepted call gets nothing but a
    // descriptor.
    unreadable = status_of(file).st_ino;
    // No earlier job has it: its data at least are there.
    EXPECT_THAT(names_of(back_up(fileset)), ElementsAre("3 " + file, "3 " + other));
    EXPECT_THAT(messages, Contains(HasSubstr("Unable to list the xattr space on file \"" + file)));
    // Now one may.
    EXPECT_THAT(names_of(back_up(fileset, make_incremental)), IsEmpty());
    // An earlier job has the file already, so saving it without its attributes would put a poorer
    // copy in front of a complete one. It is left out and counted as an error.
    EXPECT_THAT(messages, Contains(HasSubstr("Not saved, since its rights or attributes can't be read: " + file)));
    EXPECT_THAT(end, HasSubstr(" Errors=1 "));

    unreadable = 0;
    const auto records = back_up(fileset, make_incremental);
    // The file hasn't changed since, yet it is sent, because its attributes are still owed. The
    // other one was complete from the start and stays out.
    EXPECT_THAT(names_of(records), ElementsAre("3 " + file));
    EXPECT_TRUE(find_record(records, STREAM_XATTR_SOLARIS));
}

// The next job takes a folder that is back at its place by then for unchanged.
TEST_F(Attributes, ComeFromTheSameFolderAlsoWhenThatHasBeenMoved) {
    const std::string folder = tree.folder("above/folder");
    set(folder, "user.a", "its own");
    tree.file("above/folder/large", std::string(8'000'000, 'x')); // more than all buffers on the way
    const auto records = back_up({"I", "O X", "N", "F " + tree.root, "N"}, {}, [&](const Record& record) {
        // This runs for each record of data, but the folders are exchanged just once: from the
        // second time on, "elsewhere" isn't empty and the renaming fails.
        if (record.stream != STREAM_FILE_DATA) return;
        rename((tree / "above").c_str(), (tree / "elsewhere").c_str());
        set(tree.folder("above/folder"), "user.a", "another's");
    });
    restore_below(records);
    // The folder's own records follow those of its content, so by then its path leads to the new
    // folder. The attribute must come from the one that was opened, not from whatever has the path
    // now.
    EXPECT_THAT(attributes_of(target / folder), ElementsAre("/ user.a=its own"));
}

TEST_F(Attributes, AFileSystemWithoutThemGivesOneWarning) {
    for (int i = 0; i < 50; i++) {
        const std::string file = tree.file(std::to_string(i));
        set(file, "user.a", "x");
        set(file, CAPABILITY, bind_service);
        set_acl(file, "user::rw-,user:7:r--,group::r--,mask:r--,other:---");
    }
    set_acl(tree / "0", "user::rw-,user:7:rw-,group::---,mask:rw-,other:---"); // its mode is 0660
    // User 7 is shut out by name while others may read. If the list were lost and the mode 0644
    // kept, that user could read the file.
    set_acl(tree / "1", "user::rw-,user:7:---,group::r--,mask:r--,other:r--");
    set_acl(tree.folder("d"), "user::rwx,user:7:rwx,group::r--,mask:rwx,other:---,"
                              "default:user::rwx,default:group::r-x,default:other:---");
    const auto records = back_up_folder("AX");
    // Errors count once per entry, not per attribute: 50 files and the folder make 51, although
    // the folder has two lists. The user attribute is missing on the 50 files alone.
    struct {
        const char* missing;
        const char* message;
        const char* count;
    } cases[] = {{"system.", "filesystem without acl support", "Encountered 51 acl errors while doing restore"},
                 {"user.", "Failed to restore extended attributes", "Encountered 50 xattr errors while doing restore"}};
    for (const auto& row : cases) {
        unsupported = row.missing;
        restore_below(records);
        EXPECT_THAT(end, StartsWith(ENDED_WELL));
        // Fifty files fail in the same way, but the reason may be reported once; the total is in
        // the message with the count.
        EXPECT_THAT(messages, Contains(HasSubstr(row.message)).Times(1));
        EXPECT_THAT(messages, Contains(HasSubstr(row.count)).Times(1));
        EXPECT_THAT(attributes_of(target / tree.root), Contains(HasSubstr(CAPABILITY)).Times(50)) << "the others do";
        // Without its list nobody may do more than with it.
        const bool has_lists = *row.missing != 's';
        if (has_lists) {
            EXPECT_EQ(describe_tree(target / tree.root), describe_tree(tree.root));
        }
        // The group bits of 0660 are the mask, while the owning group itself has no rights.
        // Without the list they would let the group in, so 0600 remains.
        EXPECT_EQ(status_of(target / tree.root + "/0").st_mode, S_IFREG | (has_lists ? 0660u : 0600u));
        // User 7 might be in the group or among the others, so both lose their reading right when
        // the entry that shuts that user out is missing.
        EXPECT_EQ(status_of(target / tree.root + "/1").st_mode, S_IFREG | (has_lists ? 0644u : 0600u));
        // Here nobody is shut out by name, so the group keeps what its own entry gives, r--. The
        // mask rwx made it look like 7 in 0770, and 0740 is left.
        EXPECT_EQ(status_of(target / tree.root + "/d").st_mode, S_IFDIR | (has_lists ? 0770u : 0740u));
    }
}

TEST_F(Attributes, WithoutRoomForThemTheLiveFileStays) {
    const std::string small = tree.file("small"), large = tree.file("large", std::string(300'000, 'x'));
    for (const std::string& file : {small, large}) {
        set(file, "user.a", "x");
        set_acl(file, "user::rw-,user:7:---,group::r--,mask:r--,other:r--");
    }
    const auto records = back_up_folder("AX");
    for (const char* missing : {"user.", ACCESS_LIST}) {
        // Opening for writing replaces the content but leaves the list and attributes, so the live
        // file differs from the backup in its data and can be told apart.
        for (const std::string& file : {small, large}) std::ofstream(file) << "live";
        const auto before = attributes_of(tree.root);
        unsupported = missing;
        refusal = ENOSPC;
        // This restores over the originals. A file without its attributes isn't whole, so it must
        // not take the place of the live one.
        restore(records, "where=/");
        EXPECT_THAT(end, StartsWith(FAILED));
        EXPECT_EQ(attributes_of(tree.root), before);
        for (const std::string& file : {small, large}) {
            EXPECT_EQ(read_file(file), "live");
            EXPECT_THAT(messages, Contains(HasSubstr("Not restored, since it isn't whole: " + file)));
        }
        // The folder and its two files make three entries; a fourth would be an unfinished copy
        // that the restore hasn't removed.
        EXPECT_EQ(describe_tree(tree.root).size(), 3u) << "something is left over";

        restore_below(records); // where nothing stands, the data come back at least
        EXPECT_THAT(end, StartsWith(FAILED));
        EXPECT_EQ(read_file(target / small), "data");
        EXPECT_THAT(messages, Contains(HasSubstr("no room for the lists and attributes of " + target.root + small)));
        std::filesystem::remove_all(target / tree.root);
    }
}

TEST_F(Attributes, RecordsThatCannotBeAppliedAreNamed) {
    using namespace std::string_literals;
    const std::string packet = "A A IGk B A A A B A A A A A A A fL"; // a regular file of one byte
    // The s behind a literal keeps the zero bytes within it, which separate name, packet and
    // value. One row lacks the value, and another has two bytes of it where the packet announces
    // one.
    struct {
        int stream;
        std::string content;
        const char* message;
    } cases[] = {
        {STREAM_ACL_SOLARIS_NFS4, "owner@:rwx::allow\0"s, "without ace acl support"},
        {1000, "x\0"s, "incompatible acl stream encountered - 1000"},
        {STREAM_ACL_SOLARIS_POSIX, "nonsense\0"s, "acl_fromtext error on file"},
        {1994, "x\0"s, "incompatible xattr stream encountered - 1994"},
        {STREAM_XATTR_SOLARIS, "/user.a\0"s + packet, "Illegal xattr stream"},
        {STREAM_XATTR_SOLARIS, "/user.a\0"s + packet + "\0\0xy"s, "Not all data available"},
        {STREAM_XATTR_SOLARIS, "/elsewhere\0"s + packet + "\0\0x"s, "Unable to open xattr elsewhere"},
        {STREAM_XATTR_SOLARIS, "", "Illegal xattr stream"},
    };
    std::vector<std::string> fileset = {"I", "O 0", "N"};
    // One file for each case, so case i belongs to the file with index i + 1.
    for (size_t i = 0; i < std::size(cases); i++) fileset.push_back("F " + tree.file(std::to_string(i)));
    fileset.push_back("N");
    auto records = back_up(fileset);
    int32_t index = 0;
    for (const auto& row : cases) records.push_back({++index, row.stream, 0, {row.content}});
    // The added records stand at the end and must move behind the data of their own files. A
    // stable sort does that without changing the order of the records within a file.
    std::ranges::stable_sort(records, {}, &Record::file_index);
    restore_below(records);
    EXPECT_THAT(end, StartsWith(ENDED_WELL));
    for (size_t i = 0; i < std::size(cases); i++) {
        // The names are single digits, so no path is the beginning of another. From a tenth and
        // eleventh case on, "/1" would also be found in messages about "/10".
        const std::string file = target.root + tree.root + "/" + std::to_string(i);
        EXPECT_THAT(messages, Contains(HasSubstr(file)).Times(1));
        EXPECT_THAT(messages, Contains(AllOf(HasSubstr(file), HasSubstr(cases[i].message))));
        // A record that can't be applied costs the file nothing but that record, so the data are
        // there and the job ends well.
        EXPECT_EQ(read_file(file), "data");
    }
    // The faulty records must not be applied in part either, for instance with the first of their
    // two bytes.
    EXPECT_THAT(attributes_of(target / tree.root), Not(Contains(HasSubstr("user.a"))));
}
