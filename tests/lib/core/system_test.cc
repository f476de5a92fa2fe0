// Helpers around the system's own calls.
#include "lib/core/system.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

#include <gtest/gtest.h>

#include "lib/messages/report.h"

// An open file that holds the text.
static FILE* file_of(const std::string& text) {
    FILE* file = tmpfile();
    fwrite(text.data(), 1, text.size(), file);
    // Besides going back to the start, this is the positioning call that C requires between
    // writing to a stream and reading from it.
    rewind(file);
    return file;
}

TEST(system, copies_stay_inside_the_target) {
    char target[6] = "xxxxx";
    // The size counts the terminator, so 5 leaves room for four characters. The sixth byte of the
    // target is not touched and keeps its zero.
    EXPECT_STREQ(bstrncpy(target, "0123456789", 5), "0123");
    EXPECT_EQ(target[5], 0);
    // Here the size is that of the whole target, not the room left: "0123" takes four of the six
    // bytes, one goes to the terminator, and so just the "4" fits.
    EXPECT_STREQ(bstrncat(target, "456", 6), "01234");
    EXPECT_STREQ(bstrncat(target, "9", 6), "01234");
    EXPECT_TRUE(bstrcmp(nullptr, nullptr));
    EXPECT_FALSE(bstrcmp(nullptr, ""));
    EXPECT_TRUE(bstrcasecmp("aB", "Ab"));
}

TEST(system, counts_characters_without_passing_the_end) {
    EXPECT_EQ(cstrlen("abc"), 3);
    EXPECT_EQ(cstrlen("\xE4\xBD\xA0\xE5\xA5\xBD\xE5\x90\x97"), 3);
    EXPECT_EQ(cstrlen("\xD0\x9F"), 1);
    // 0xF0 announces a character of four bytes, but the string ends right after it. Skipping ahead
    // by the announced length would pass the terminator.
    EXPECT_EQ(cstrlen("a\xFF\xF0"), 2);
    EXPECT_EQ(cstrlen(nullptr), 0);
}

TEST(system, quotes) {
    char output[50];
    EXPECT_STREQ(quote_string(output, "a\"b\\c d"), "\"a\\\"b\\\\c d\"");
    EXPECT_STREQ(quote_string(output, nullptr), "null");
    // Each word between spaces gets its own quotes, and commas join them.
    EXPECT_STREQ(quote_where(output, "a b"), "\"a\",\"b\"");
    // Null means that nothing needed escaping. Otherwise the result is a new string that the
    // caller frees with bfree.
    EXPECT_EQ(escape_filename("/plain name"), nullptr);
    char* escaped = escape_filename("a\\b\"c");
    EXPECT_STREQ(escaped, "a\\\\b\\\"c");
    bfree(escaped);
}

TEST(system, reads_lines_with_any_line_end) {
    for (const char* text : {"x\r\ny", "x\ry", "x\ny"}) {
        char fixed[10];
        FILE* file = file_of(text);
        // Whatever ended the line, the caller sees a single "\n", and "\r\n" does not produce an
        // empty line in between. A last line without an end comes back as it is.
        EXPECT_STREQ(bfgets(fixed, sizeof(fixed), file), "x\n");
        EXPECT_STREQ(bfgets(fixed, sizeof(fixed), file), "y");
        EXPECT_EQ(bfgets(fixed, sizeof(fixed), file), nullptr);
        rewind(file);
        POOL_MEM growing;
        EXPECT_STREQ(bfgets(*growing.addr(), file), "x\n");
        EXPECT_STREQ(bfgets(*growing.addr(), file), "y");
        EXPECT_EQ(bfgets(*growing.addr(), file), nullptr);
        fclose(file);
    }
}

TEST(system, long_lines_come_whole_or_in_pieces) {
    std::string line(1'500'000, 'a');
    FILE* file = file_of(line + "\nend");
    char fixed[5];
    // Four characters and the terminator fill the buffer. The missing "\n" tells the caller that
    // the line goes on.
    EXPECT_STREQ(bfgets(fixed, sizeof(fixed), file), "aaaa");
    rewind(file);
    POOL_MEM growing;
    std::string read = bfgets(*growing.addr(), file);
    EXPECT_GT(read.size(), 1'000'000u);
    // The growing buffer may also hand out a very long line in parts. The test demands more than
    // 1,000,000 characters in the first and nothing lost between the two.
    read += bfgets(*growing.addr(), file);
    EXPECT_EQ(read, line + "\n");
    fclose(file);
}

TEST(system, errors_have_a_text) {
    char text[50];
    EXPECT_EQ(b_strerror(ENOENT, text, sizeof(text)), 0);
    EXPECT_STREQ(text, "No such file or directory");
    // An unknown number is reported by the result, yet the buffer still gets a text that can be
    // printed.
    EXPECT_EQ(b_strerror(99999, text, sizeof(text)), -1);
    EXPECT_STREQ(text, "Bad errno");
}

TEST(system, opens_only_the_standard_descriptors_that_are_closed) {
    int output[2];
    ASSERT_EQ(pipe(output), 0);
    // The child closes its standard descriptors, which would disturb the test program itself.
    pid_t pid = fork();
    if (pid == 0) {
        dup2(output[1], 1);
        close(0);
        close(2);
        open_standard_descriptors();
        // These four bytes reach the pipe only if descriptor 1 was left alone.
        dprintf(1, "kept");
        // F_GETFD gives 0 for an open descriptor without close-on-exec and -1 for a closed one.
        // _exit skips the exit handlers and the buffered output copied from the parent.
        _exit(fcntl(0, F_GETFD) == 0 && fcntl(2, F_GETFD) == 0 ? 0 : 1);
    }
    // With the parent's writing end closed, the read below returns 0 instead of blocking if the
    // child ends without writing.
    close(output[1]);
    char text[10] = "";
    EXPECT_EQ(read(output[0], text, sizeof(text)), 4) << text;
    close(output[0]);
    int status;
    waitpid(pid, &status, 0);
    EXPECT_EQ(status, 0);
}

TEST(system, deletes_only_inside_the_working_directory) {
    char folder[] = "/tmp/system_test_XXXXXX";
    ASSERT_TRUE(mkdtemp(folder));
    std::string work = std::string(folder) + "/work";
    // Its path begins with the same characters as the working directory, "/work2" after "/work",
    // so comparing the beginning alone would take it for a path inside.
    std::string beside = work + "2";
    ASSERT_EQ(mkdir(work.c_str(), 0700) | mkdir(beside.c_str(), 0700), 0);
    working_directory = work.c_str();
    // Creates the file, tries to delete it and checks that it is gone exactly when the status is
    // 0. A file that was refused is removed afterwards, so the folders can be removed at the end.
    auto unlinked = [](const std::string& path, const char* expression) {
        close(open(path.c_str(), O_CREAT | O_WRONLY, 0600));
        int status = safer_unlink(path.c_str(), expression);
        EXPECT_EQ(access(path.c_str(), F_OK) != 0, status == 0) << path;
        unlink(path.c_str());
        return status;
    };
    EXPECT_EQ(unlinked(work + "/a.mail", "\\.mail$"), 0);
    // Two dots within a name are no step to the parent folder, unlike the "/../" below.
    EXPECT_EQ(unlinked(work + "/a..b", "a"), 0);
    EXPECT_EQ(unlinked(work + "/a.mail", "\\.spool$"), EROFS);
    // The expression is not a valid one, which gives another error than a name that does not
    // match.
    EXPECT_EQ(unlinked(work + "/a.mail", "("), ENOENT);
    EXPECT_EQ(unlinked(beside + "/x", ".*"), EROFS);
    EXPECT_EQ(unlinked(work + "/../x", ".*"), EROFS);
    rmdir(work.c_str());
    rmdir(beside.c_str());
    rmdir(folder);
}

TEST(system, replaces_a_file_behind_its_link) {
    char name[] = "/tmp/system_test_XXXXXX";
    const std::filesystem::path folder = mkdtemp(name);
    const std::string path = folder / "file", link = folder / "link";
    std::ofstream(path) << "old";
    std::filesystem::create_symlink(path, link);
    EXPECT_TRUE(replace_file(link, std::string(100000, 'x')));
    // The new content must go to the file behind the link. Renaming a new file over the link's own
    // path would turn the link into a plain file.
    EXPECT_TRUE(std::filesystem::is_symlink(link));
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    EXPECT_EQ(text.str(), std::string(100000, 'x'));
    EXPECT_FALSE(replace_file(folder / "no/such/folder", "x"));
    EXPECT_TRUE(is_file_exist(path.c_str()) && is_dir_exist(folder.c_str()));
    EXPECT_FALSE(is_dir_exist(path.c_str()) || is_file_exist(nullptr));
    std::filesystem::remove_all(folder);
}
