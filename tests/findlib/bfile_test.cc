// The file handle, and data streams that are taken apart.
#include "findlib/bfile.h"

#include <cerrno>
#include <cstring>
#include <string>

#include <fcntl.h>
#include <unistd.h>

#include <gtest/gtest.h>

#include "findlib/tree.h"
#include "findlib/write_behind.h"

TEST(streams, names) {
    EXPECT_STREQ(stream_to_ascii(2), "File data");
    // The bit 0x1000 doesn't count for the name. Where there is no name it stays in the number:
    // 1010 | 0x1000 gives "5106".
    EXPECT_STREQ(stream_to_ascii(2 | 0x1000), "File data");
    EXPECT_STREQ(stream_to_ascii(33), "Encrypted Win32 Compressed data");
    EXPECT_STREQ(stream_to_ascii(1013), "Solaris Specific NFSv4/ZFS ACL attribs");
    EXPECT_STREQ(stream_to_ascii(1999), "NetBSD Specific Extended attribs");
    for (int nameless : {0, 34, 999, 1010, 1020, 1988, 2000, 1010 | 0x1000}) {
        EXPECT_EQ(stream_to_ascii(nameless), std::to_string(nameless));
    }
}

namespace {

// What the splitter writes is collected here instead of a file.
struct Splitter : testing::Test {
    // With cmd_plugin set, bwrite hands its bytes to plugin_bwrite. That is a plain function
    // pointer, so the lambda can capture nothing and has to collect into the static "written",
    // which is emptied for each test.
    Splitter() {
        binit(&bfd);
        bfd.cmd_plugin = true;
        plugin_bwrite = [](BFILE*, void* bytes, size_t count) {
            written.append(static_cast<char*>(bytes), count);
            return static_cast<ssize_t>(count);
        };
        written.clear();
    }
    ~Splitter() override { plugin_bwrite = nullptr; }

    // Builds a stream as BackupRead of Windows delivers it: the id at byte 0, the size of the data
    // at 8, the length of the name at 16, then name and data. A negative size stands for "that of
    // data", so a header with a really negative one has to be patched afterwards.
    static std::string stream(int32_t id, const std::string& name, const std::string& data, int64 size = -1) {
        std::string bytes(WIN32_STREAM_HEADER_SIZE, 0);
        if (size < 0) size = static_cast<int64>(data.size());
        auto name_size = static_cast<int32_t>(name.size());
        memcpy(&bytes[0], &id, 4);
        memcpy(&bytes[8], &size, 8);
        memcpy(&bytes[16], &name_size, 4);
        return bytes + name + data;
    }
    bool split(const std::string& input, size_t block) {
        // A fresh context expects a header. From piece to piece it remembers where in a header,
        // name or data the last one ended.
        bfd.win32DecompContext = {};
        for (size_t at = 0; at < input.size(); at += block) {
            std::string piece = input.substr(at, block);
            if (!processWin32BackupAPIBlock(&bfd, piece.data(), static_cast<ssize_t>(piece.size()))) return false;
        }
        return true;
    }
    BFILE bfd;
    static inline std::string written;
};

} // namespace

TEST_F(Splitter, keeps_file_data_alone_however_the_blocks_fall) {
    // Data with the id 1 is kept, with a name or without; the name itself and the other ids are
    // dropped. The stream with nothing in it must not upset the count either.
    std::string input = stream(3, "", "security") + stream(1, "", "first half, ") +
                        stream(4, ":alternate:$DATA", "drop") + stream(9, "", "") + stream(1, "named", "second half") +
                        stream(7, "x", "end");
    // From single bytes to the whole input at once, so that a cut falls on each place within
    // headers, names and data.
    for (size_t block = 1; block <= input.size(); block++) {
        written.clear();
        EXPECT_TRUE(split(input, block)) << block;
        EXPECT_EQ(written, "first half, second half") << block;
    }
}

TEST_F(Splitter, refuses_sizes_that_lead_outside) {
    std::string long_name = stream(1, "", "data");
    int32_t size = -5;
    memcpy(&long_name[16], &size, 4);
    int64 negative = -100;
    std::string backwards = stream(1, "", "data");
    memcpy(&backwards[8], &negative, 8);
    // A name of -5 bytes, data of -100 bytes, and data of INT64_MAX behind a name of four, where
    // adding the two lengths would overflow. None of them may get a byte written.
    for (const std::string& input : {long_name, backwards, stream(1, "name", "data", INT64_MAX)}) {
        EXPECT_FALSE(split(input, input.size()));
    }
    EXPECT_EQ(written, "");
}

TEST(file_handle, opens_without_access_times_for_everybody) {
    BFILE bfd;
    binit(&bfd);
    // Closing a handle that was never opened is no error.
    EXPECT_EQ(bclose(&bfd), 0);
    // Linux grants O_NOATIME only to the owner of a file and to privileged users, and refuses with
    // EPERM. The file belongs to root, so bopen has to manage for everybody else as well.
    ASSERT_GE(bopen(&bfd, "/etc/passwd", O_RDONLY | O_NOATIME, 0), 0) << strerror(bfd.berrno);
    char byte;
    EXPECT_EQ(bread(&bfd, &byte, 1), 1);
    EXPECT_EQ(bfd.total_bytes, 1u);
    EXPECT_EQ(bclose(&bfd), 0);
    EXPECT_EQ(bopen(&bfd, "/etc/passwd/x", O_RDONLY, 0), -1);
    EXPECT_EQ(bfd.berrno, ENOTDIR);
}

// Pieces of all lengths with holes between them, in one file after the other.
TEST(file_handle, writes_behind_what_it_is_given) {
    const TemporaryTree tree;
    WriteBehind behind;
    // The pieces of one round grow from a fortieth of this length up to the full one: 75 to 3000
    // bytes in the first, 15,000 to 600,000 in the last. All three files go through the same
    // WriteBehind, so it must carry nothing over from one to the next.
    for (size_t longest : {3000, 70'000, 600'000}) {
        SCOPED_TRACE(longest);
        BFILE bfd;
        binit(&bfd);
        ASSERT_GE(bopen(&bfd, (tree / "file").c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600), 0);
        bwrite_behind(&bfd, &behind);
        std::string expected;
        for (size_t i = 1; i <= 40; i++) {
            // A hole comes before every seventh piece, of 7000 bytes the first time and 35,000 the
            // last. Holes read as zeros, so zeros are what is expected there.
            if (i % 7 == 0) {
                expected.append(i * 1000, 0);
                EXPECT_EQ(blseek(&bfd, static_cast<int64>(expected.size()), SEEK_SET),
                          static_cast<int64>(expected.size()));
            }
            const std::string piece(i * longest / 40, static_cast<char>('A' + i));
            EXPECT_EQ(bwrite(&bfd, piece.data(), piece.size()), static_cast<ssize_t>(piece.size()));
            expected += piece;
        }
        // The end must take in all that was handed over, whether or not it has reached the disk
        // yet.
        EXPECT_EQ(blseek(&bfd, 0, SEEK_END), static_cast<int64>(expected.size()));
        EXPECT_EQ(bclose(&bfd), 0);
        // Compared within EXPECT_TRUE, because EXPECT_EQ would print millions of bytes on a
        // mismatch.
        EXPECT_TRUE(read_file(tree / "file") == expected);
    }
}
