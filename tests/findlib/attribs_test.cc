// The coded stat packet, and what a restored file gets of it.
#include "findlib/attribs.h"

#include <cstring>
#include <string>

#include <fcntl.h>
#include <unistd.h>

#include <gtest/gtest.h>

#include "findlib/bfile.h"
#include "findlib/find.h"
#include "lib/core/pool.h"
#include "lib/job/attr.h"
#include "lib/job/jcr.h"
#include "lib/text/codec.h"

static struct stat example() {
    // What isn't set below, such as the nanoseconds, stays zero. The packet doesn't carry it, and
    // the first test compares the decoded struct with this one as a whole.
    struct stat status = {};
    status.st_dev = 2049;
    status.st_ino = 1234567;
    status.st_mode = 0100644;
    status.st_nlink = 1;
    status.st_uid = 500;
    status.st_gid = 100;
    status.st_size = 1048576;
    status.st_blksize = 4096;
    status.st_blocks = 2048;
    status.st_atime = status.st_mtime = 1500000000;
    status.st_ctime = 1500000100;
    return status;
}

// Sixteen numbers to the base 64, highest digit first, with A for 0, a for 26 and 0 for 52. So
// "gB" is 32 * 64 + 1 = 2049, the st_dev of example(), and "H0" is 7 * 64 + 52 = 500, its st_uid.
// The fourteenth is the link and the last the stream, C for 2.
static constexpr char packet[] = "gB EtaH IGk B H0 Bk A EAAA BAA gA BZaC8A BZaC8A BZaC9k A A C";

TEST(stat_packet, known_text_both_ways) {
    struct stat status = example();
    char text[STAT_PACKET_SIZE];
    encode_stat(text, &status, sizeof(status), 0, STREAM_FILE_DATA);
    EXPECT_STREQ(text, packet);

    struct stat read = {};
    // Starts with a value that isn't expected, so that the 0 checked below must have been written
    // by decode_stat.
    int32_t link = 7;
    EXPECT_EQ(decode_stat(packet, &read, sizeof(read), &link), STREAM_FILE_DATA);
    EXPECT_EQ(link, 0);
    EXPECT_EQ(memcmp(&read, &status, sizeof(status)), 0);
}

TEST(stat_packet, largest_values_and_times_before_1970) {
    struct stat status = {};
    memset(&status, 0xFF, sizeof(status));
    status.st_nlink = 0xFFFFFFFF;
    // One day before 1970: times have to keep their sign in the packet.
    status.st_mtime = -86400;
    char text[STAT_PACKET_SIZE];
    encode_stat(text, &status, sizeof(status), -1, 33);
    // A 64-bit number can take 11 digits of six bits each, so values like these make the longest
    // packets. If they don't fit into STAT_PACKET_SIZE, decoding the text would prove nothing,
    // hence the ASSERT.
    ASSERT_LT(strlen(text), sizeof(text));
    struct stat read = {};
    int32_t link = 0;
    EXPECT_EQ(decode_stat(text, &read, sizeof(read), &link), 33);
    EXPECT_EQ(link, -1);
    EXPECT_EQ(read.st_dev, status.st_dev);
    EXPECT_EQ(read.st_mode, status.st_mode);
    EXPECT_EQ(read.st_mtime, -86400);
}

TEST(stat_packet, every_cut_is_read_within_the_text) {
    // Sixteen words of one letter with the values 1 to 16, so word n starts at offset 2 * (n - 1).
    // The mode is word 3, "D", and there from 5 characters on; the link is word 14, "O", from 27
    // on; the stream is word 16 and needs all 31. A field that was cut off must be 0.
    std::string whole = "B C D E F G H I J K L M N O P Q";
    for (size_t length = 0; length <= whole.size(); length++) {
        // On the heap in its exact size: the address sanitizer sees every byte read behind it.
        char* text = strdup(whole.substr(0, length).c_str());
        struct stat status = {};
        int32_t link = -1;
        int stream = decode_stat(text, &status, sizeof(status), &link);
        EXPECT_EQ(stream, length == whole.size() ? 16 : 0) << length;
        EXPECT_EQ(link, length >= 27 ? 14 : 0) << length;
        EXPECT_EQ(decode_LinkFI(text, &status, sizeof(status)), link) << length;
        EXPECT_EQ(status.st_mode, length >= 5 ? 3u : 0u) << length;
        free(text);
    }
}

TEST(data_stream, by_options) {
    // flags_left is what select_data_stream leaves in the packet. Kept offsets choose the same
    // streams as sparse data: 6, or 7 with GZIP. LZO keeps its flag but has stream 2 here, and
    // FT_RESTORE_FIRST loses all its flags.
    struct {
        int type;
        uint32_t flags;
        uint32_t algorithm;
        int stream;
        uint32_t flags_left;
    } cases[] = {
        {FT_REG, 0, 0, 2, 0},
        {FT_REG, FO_SPARSE_DATA, 0, 6, FO_SPARSE_DATA},
        {FT_REG, FO_KEEP_OFFSETS, 0, 6, FO_KEEP_OFFSETS},
        {FT_REG, FO_COMPRESS, COMPRESS_GZIP, 4, FO_COMPRESS},
        {FT_REG, FO_COMPRESS, COMPRESS_LZO1X, 2, FO_COMPRESS},
        {FT_REG, FO_COMPRESS | FO_SPARSE_DATA, COMPRESS_GZIP, 7, FO_COMPRESS | FO_SPARSE_DATA},
        {FT_REG, FO_COMPRESS | FO_KEEP_OFFSETS, COMPRESS_GZIP, 7, FO_COMPRESS | FO_KEEP_OFFSETS},
        {FT_RESTORE_FIRST, FO_COMPRESS | FO_SPARSE_DATA, COMPRESS_GZIP, 2, 0},
    };
    for (auto& c : cases) {
        FF_PKT ff = {};
        ff.type = c.type;
        ff.flags = c.flags;
        ff.Compress_algo = c.algorithm;
        EXPECT_EQ(select_data_stream(&ff), c.stream) << c.type << " " << c.flags;
        EXPECT_EQ(ff.flags, c.flags_left) << c.type << " " << c.flags;
    }
}

namespace {

struct RestoredFile : testing::Test {
    RestoredFile() {
        binit(&bfd);
        // mkstemp writes the chosen letters over the X's, so name must be an array of the
        // fixture's own and not a literal.
        int fd = mkstemp(name);
        close(fd);
        attr->type = FT_REG;
        attr->statp = example();
        // The file gets the owner and group of whoever runs the test, because only root may give
        // files away.
        attr->statp.st_uid = getuid();
        attr->statp.st_gid = getgid();
        attr->statp.st_mode = 0100640;
        // The size that set_attributes compares with what was written: the tests write three
        // bytes, two or none.
        attr->statp.st_size = 3;
        pm_strcpy(attr->ofname, name);
    }
    ~RestoredFile() override {
        unlink(name);
        free_attr(attr);
        free_jcr(jcr);
    }
    char name[40] = "/tmp/restored.XXXXXX";
    // Declared before attr, whose initializer already needs it; members are set up in the order of
    // their declaration.
    JCR* jcr = new_jcr<JCR>(nullptr);
    ATTR* attr = new_attr(jcr);
    BFILE bfd;
};

} // namespace

TEST_F(RestoredFile, gets_mode_and_times) {
    // Once through the open handle and once by the name alone. The second round finds the three
    // bytes of the first still in the file.
    for (bool open : {true, false}) {
        ASSERT_EQ(chmod(name, 0600), 0);
        // set_attributes leaves "*none*" in ofname, so each round has to put the name back.
        pm_strcpy(attr->ofname, name);
        if (open) {
            ASSERT_GE(bopen(&bfd, name, O_WRONLY, 0), 0);
            ASSERT_EQ(bwrite(&bfd, "abc", 3), 3);
        }
        EXPECT_TRUE(set_attributes(jcr, attr, &bfd));
        EXPECT_FALSE(is_bopen(&bfd));
        EXPECT_STREQ(attr->ofname, "*none*");
        struct stat status;
        ASSERT_EQ(stat(name, &status), 0);
        EXPECT_EQ(status.st_mode, 0100640u);
        EXPECT_EQ(status.st_mtime, 1500000000);
        EXPECT_EQ(jcr->JobErrors, 0u);
        EXPECT_EQ(jcr->JobWarnings, 0u);
    }
}

TEST_F(RestoredFile, tells_of_lost_data) {
    ASSERT_GE(bopen(&bfd, name, O_WRONLY, 0), 0);
    ASSERT_EQ(bwrite(&bfd, "ab", 2), 2);
    set_attributes(jcr, attr, &bfd);
    // Two bytes instead of three are an error. The empty file that follows adds just a warning,
    // and the error count stays at 1.
    EXPECT_EQ(jcr->JobErrors, 1u);

    pm_strcpy(attr->ofname, name);
    ASSERT_GE(bopen(&bfd, name, O_WRONLY | O_TRUNC, 0), 0);
    set_attributes(jcr, attr, &bfd);
    EXPECT_EQ(jcr->JobErrors, 1u);
    EXPECT_EQ(jcr->JobWarnings, 1u);
}

TEST_F(RestoredFile, fails_with_a_late_write_error) {
    // Plays a file server that reports a full quota only on closing. The real descriptor is closed
    // all the same, so none is left open.
    plugin_bclose = [](BFILE* file) {
        close(file->fid);
        file->berrno = EDQUOT;
        return -1;
    };
    ASSERT_GE(bopen(&bfd, name, O_WRONLY, 0), 0);
    ASSERT_EQ(bwrite(&bfd, "abc", 3), 3);
    // Set after opening and writing, so those two went to the real file and the close alone goes
    // through the function above.
    set_cmd_plugin(&bfd, jcr);
    EXPECT_FALSE(set_attributes(jcr, attr, &bfd));
    EXPECT_GE(jcr->JobErrors, 1u);
    // The pointer is global and would otherwise meet the files of later tests.
    plugin_bclose = nullptr;
}
