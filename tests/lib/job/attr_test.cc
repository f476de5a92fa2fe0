// File attribute records and the names that a restore gives.
#include "lib/job/attr.h"

#include <cstring>
#include <string>

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <gtest/gtest.h>

#include "lib/core/memory.h"
#include "lib/core/pool.h"
#include "lib/job/idcache.h"
#include "lib/job/jcr.h"
#include "lib/process/mounts.h"
#include "lib/text/rename.h"

using namespace std::string_literals;

namespace {

// Checks how attribute records are taken apart, how the names for a restore are made from them and
// how an entry is listed, then the look-up of user names and of mounted file systems. The fixture
// holds one job record and one attribute object, which unpack fills from a record; the tests then
// set the job's prefix or rename rules, build the output names and compare them. The mount test
// works with a stat function defined here, which notes in a shared flag what it was asked.
class attributes : public testing::Test {
protected:
    ~attributes() override {
        free_attr(attr);
        free_jcr(jcr);
        free(buffer);
    }
    bool unpack(const std::string& record) {
        // Without a byte behind the record: reading past its end is found by the address sanitizer.
        free(buffer);
        // The record is copied at its exact size. An empty one gets here too, from the loop over
        // cut records.
        buffer = static_cast<char*>(malloc(record.size()));
        memcpy(buffer, record.data(), record.size());
        return unpack_attributes_record(jcr, 1, buffer, static_cast<int32_t>(record.size()), attr);
    }

    // Members are built in the order of their declaration, and new_attr needs the job record, so
    // jcr has to stand before attr.
    JCR* jcr = new_jcr<JCR>(nullptr);
    ATTR* attr = new_attr(jcr);
    char* buffer = nullptr;
};

} // namespace

TEST_F(attributes, unpack) {
    // The s suffix keeps the zeros inside the literal, which separate the fields; a plain C string
    // would end at the first. Only the first two blanks separate fields, so the name may contain
    // one.
    ASSERT_TRUE(unpack("12 3 /etc/ho sts\0AB\0\0\0"s));
    EXPECT_EQ(attr->file_index, 12);
    EXPECT_EQ(attr->type, 3);
    EXPECT_STREQ(attr->fname, "/etc/ho sts");
    EXPECT_STREQ(attr->attr, "AB");
    EXPECT_STREQ(attr->lname, "");
    EXPECT_STREQ(attr->attrEx, "");
    EXPECT_EQ(attr->delta_seq, 0);

    // The literal is split before the 5 because "\05" would be read as a single character.
    ASSERT_TRUE(unpack("12 3 /a\0AB\0to\0ex\0"
                       "5"s));
    EXPECT_STREQ(attr->lname, "to");
    EXPECT_STREQ(attr->attrEx, "ex");
    EXPECT_EQ(attr->delta_seq, 5);

    // 65539 is 65536 + 3, and only the 3 comes back as the type. With that larger number the last
    // field does not go to delta_seq, which stays 0.
    ASSERT_TRUE(unpack("12 65539 /a\0AB\0\0\0B"s));
    EXPECT_EQ(attr->type, 3);
    EXPECT_EQ(attr->data_stream, 1);
    EXPECT_EQ(attr->delta_seq, 0);

    ASSERT_TRUE(unpack("1 25 object\0AB\0\0x\0y\0"s));
    // For this type attrEx keeps the zeros inside its data. Five bytes are compared: the four of
    // the record and the literal's own ending zero, so a zero must follow the copied data.
    EXPECT_EQ(memcmp(attr->attrEx, "x\0y\0", 5), 0);

    // Whatever is cut off, nothing behind the record is read.
    const std::string whole = "12 65539 /a\0AB\0to\0ex\0BC\0"s;
    for (size_t length = 0; length < whole.size(); length++) {
        // The name with its zero ends at byte 12, the attributes at 15 and the link name at 18.
        // From there on a record is accepted, even if the fields behind are cut short or absent.
        EXPECT_EQ(unpack(whole.substr(0, length)), length >= 18) << length;
    }
    // The cut records may have changed the status already; after this reset a fatal error can only
    // come from the record below.
    jcr->forceJobStatus(JS_RUNNING);
    EXPECT_FALSE(unpack("x y /a\0AB\0\0\0"s));
    EXPECT_EQ(jcr->getJobStatus(), JS_FATAL_ERROR);
}

TEST_F(attributes, output_names) {
    // In these rows an absolute target of type 4 gets the prefix only with prefix_links, and a
    // target of type 1 gets it without. Steps of ".." cannot climb above the prefix:
    // "/x/../../../etc/passwd" under "/r" becomes "/r/etc/passwd". Names that merely contain two
    // dots, such as "a..b", stay as they are.
    struct {
        const char* where;
        const char* name;
        int type;
        const char* target;
        bool prefix_links;
        const char* output;
        const char* output_target;
    } cases[] = {
        {"", "/etc/hosts", 3, "", false, "/etc/hosts", ""},
        {"/tmp/r", "/etc/hosts", 3, "", false, "/tmp/r/etc/hosts", ""},
        {"/tmp/r/", "/etc/hosts", 3, "", false, "/tmp/r/etc/hosts", ""},
        {"/tmp/r", "a/b", 3, "", false, "/tmp/r/a/b", ""},
        {"/r", "/x/l", 4, "/target", false, "/r/x/l", "/target"},
        {"/r", "/x/l", 4, "/target", true, "/r/x/l", "/r/target"},
        {"/r", "/x/l", 4, "target", true, "/r/x/l", "target"},
        {"/r", "/x/l", 1, "/target", false, "/r/x/l", "/r/target"},
        {"/r", "/x/../../../etc/passwd", 3, "", false, "/r/etc/passwd", ""},
        {"/r", "../..", 3, "", false, "/r/", ""},
        {"/r", "/a..b/..c", 3, "", false, "/r/a..b/..c", ""},
        {"/r", "/x/l", 1, "/../etc/passwd", false, "/r/x/l", "/r/etc/passwd"},
    };
    for (auto& c : cases) {
        ASSERT_TRUE(unpack("1 " + std::to_string(c.type) + " " + c.name + "\0A\0"s + c.target + "\0\0"s));
        // The job record gets its own copy, which is freed and set to null at the end of the
        // round, so that free_jcr does not meet it again.
        jcr->where = bstrdup(c.where);
        jcr->prefix_links = c.prefix_links;
        build_attr_output_fnames(jcr, attr);
        EXPECT_STREQ(attr->ofname, c.output);
        EXPECT_STREQ(attr->olname, c.output_target) << c.name;
        bfree_and_null(jcr->where);
    }
}

TEST_F(attributes, rename_rules_take_the_place_of_the_prefix) {
    jcr->where = bstrdup("/r");
    // The first character is the separator: what matches ^/etc is replaced by /old. The prefix
    // "/r" is then not used at all, and the link target goes through the same rule only once
    // prefix_links is set.
    jcr->where_bregexp = get_bregexps("!^/etc!/old!");
    ASSERT_TRUE(unpack("1 4 /etc/a\0A\0/etc/b\0\0"s));
    build_attr_output_fnames(jcr, attr);
    EXPECT_STREQ(attr->ofname, "/old/a");
    EXPECT_STREQ(attr->olname, "/etc/b");
    jcr->prefix_links = true;
    build_attr_output_fnames(jcr, attr);
    EXPECT_STREQ(attr->ofname, "/old/a");
    EXPECT_STREQ(attr->olname, "/old/b");
}

TEST_F(attributes, listing) {
    auto listed = [&] {
        testing::internal::CaptureStderr();
        print_ls_output(jcr, attr);
        std::string output = testing::internal::GetCapturedStderr();
        // Whatever stands before the listing is dropped by looking for the first '-' or 'l', the
        // characters with which the modes in this test begin.
        size_t line = output.find_first_of("-l");
        return line == std::string::npos ? output : output.substr(line);
    };
    setenv("TZ", "UTC", 1);
    tzset();
    ASSERT_TRUE(unpack("1 3 /etc/hosts\0A\0\0\0"s));
    build_attr_output_fnames(jcr, attr);
    attr->statp.st_mode = S_IFREG | 0644;
    attr->statp.st_nlink = 1;
    attr->statp.st_size = 1234;
    attr->statp.st_ctime = 1700000000;
    EXPECT_EQ(listed(), "-rw-r--r--   1 root     root            1234 2023-11-14 22:13:20  /etc/hosts\n");
    // Fourteen digits do not fit the column; the line grows by two characters instead of losing
    // digits.
    attr->statp.st_size = 12345678901234;
    EXPECT_EQ(listed(), "-rw-r--r--   1 root     root    12345678901234 2023-11-14 22:13:20  /etc/hosts\n");
    // For this type the fields are shown as dashes, though statp still holds the mode, size and
    // time from above.
    attr->type = 23;
    EXPECT_EQ(listed(), "----------   - -        -                  - ---------- --------  /etc/hosts\n");
    attr->type = 4;
    attr->statp.st_mode = S_IFLNK | 0777;
    // The two names have 6000 characters together, yet the listing must stay below 5000, so long
    // names are cut.
    pm_strcpy(attr->ofname, std::string(3000, 'x').c_str());
    pm_strcpy(attr->olname, std::string(3000, 'y').c_str());
    EXPECT_LT(listed().size(), 5000u);
}

TEST(idcache, names_or_numbers) {
    guid_list* list = new_guid_list();
    char name[30];
    // The second round asks the same list again and must get the same answers. An id without a
    // name is given as its number, and a buffer of 3 holds two characters and the ending zero.
    for (int i = 0; i < 2; i++) {
        EXPECT_STREQ(list->uid_to_name(0, name, sizeof(name)), "root");
        EXPECT_STREQ(list->gid_to_name(0, name, sizeof(name)), "root");
        EXPECT_STREQ(list->uid_to_name(4294967294u, name, sizeof(name)), "4294967294");
        EXPECT_STREQ(list->uid_to_name(0, name, 3), "ro");
    }
    free_guid_list(list);
}

// A mount point whose file server is dead never answers. (The local btrfs does.)
static bool asked_a_mount_point;
// Takes the place of the C library's stat in this program. It notes whether the path lies on
// anything but btrfs, then does the real work through fstatat, which with flags of 0 follows links
// as stat does. The flag is only ever raised here, so a test has to clear it first.
extern "C" int stat(const char* path, struct stat* status) noexcept {
    struct statfs type;
    asked_a_mount_point |= statfs(path, &type) == 0 && type.f_type != BTRFS_SUPER_MAGIC;
    return fstatat(AT_FDCWD, path, status, 0);
}

TEST(mounts, finds_the_file_system_of_a_device) {
    struct stat proc;
    // lstat does not pass through the function above, so the test's own question leaves no mark.
    ASSERT_EQ(lstat("/proc", &proc), 0);
    asked_a_mount_point = false;
    for (int i = 0; i < 2; i++) {
        const mntent_cache_entry_t* entry = find_mntent_mapping(static_cast<uint32_t>(proc.st_dev));
        ASSERT_NE(entry, nullptr);
        EXPECT_EQ(entry->mountpoint, "/proc");
        EXPECT_EQ(entry->fstype, "proc");
        EXPECT_EQ(find_mntent_mapping(0xFFFFFFFF), nullptr);
        // Empties the cache, so that the second round has to build it anew. The entry belongs to
        // the cache and is not used after this.
        flush_mntent_cache();
    }
    EXPECT_FALSE(asked_a_mount_point);

    struct stat root;
    ASSERT_EQ(lstat("/", &root), 0);
    EXPECT_NE(find_mntent_mapping(static_cast<uint32_t>(root.st_dev)), nullptr);
}
