// Words and codes for jobs.
#include "lib/job/jobtext.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <regex>
#include <string>

#include "lib/job/jcr.h"
#include "lib/messages/report.h"

namespace {

// Checks the functions that turn job codes into words, modes and times into text of fixed width,
// and templates and paths into finished strings, and also the making and coding of session keys.
// Many of them write into a buffer of the caller, so the cases look at the ending zero and at the
// room as well as at the words. The tests do not build on each other, but they share the
// environment: TZ is removed again after use, while HOME and DATA stay set.
TEST(JobText, Words) {
    char buffer[100];
    EXPECT_STREQ(jobstatus_to_ascii('T', buffer, sizeof(buffer)), "OK");
    EXPECT_STREQ(jobstatus_to_ascii('r', buffer, sizeof(buffer)), "Unknown Job termination status=114");
    EXPECT_STREQ(jobstatus_to_ascii(0, buffer, sizeof(buffer)), "");
    // A room of 4 leaves three characters of "Running" and the ending zero.
    EXPECT_STREQ(jobstatus_to_ascii('R', buffer, 4), "Run");
    EXPECT_STREQ(jobstatus_to_ascii_gui('R', buffer, sizeof(buffer)), "Running");
    EXPECT_STREQ(jobstatus_to_ascii_gui('T', buffer, sizeof(buffer)), "Completed successfully");
    EXPECT_STREQ(jobstatus_to_ascii('f', buffer, sizeof(buffer)), "Error");
    EXPECT_STREQ(job_status_to_str('f'), "Fatal Error");
    EXPECT_STREQ(job_type_to_str('g'), "Migrate");
    EXPECT_STREQ(job_type_to_str('x'), "Unknown Type");
    EXPECT_STREQ(job_level_to_str(' '), " ");
    EXPECT_STREQ(job_level_to_str('f'), "Virtual Full");
    EXPECT_STREQ(volume_status_to_str("Full"), "Full");
    EXPECT_STREQ(volume_status_to_str("full"), "Invalid volume status");
    EXPECT_STREQ(volume_status_to_str(nullptr), "Invalid volume status");
    POOL_MEM action;
    EXPECT_STREQ(action_on_purge_to_string(0, action), "None");
    // 2 and 3 differ only in the lowest bit, and only 3 yields the action.
    EXPECT_STREQ(action_on_purge_to_string(2, action), "None");
    EXPECT_STREQ(action_on_purge_to_string(3, action), "Truncate");
}

TEST(JobText, ModesAndZeros) {
    // A set-id or sticky bit takes the place of the x: small if the execute bit is set too, large
    // if not. 01777 ends in "t", while 01776, where others may not execute, ends in "T". A FIFO is
    // shown as "f", where ls writes "p".
    struct {
        mode_t mode;
        const char* text;
    } const cases[] = {
        {S_IFDIR | 04755, "drwsr-xr-x"}, {S_IFIFO | 0644, "frw-r--r--"},  {S_IFDIR | 01777, "drwxrwxrwt"},
        {S_IFDIR | 01776, "drwxrwxrwT"}, {S_IFREG | 06644, "-rwSr-Sr--"},
    };
    for (const auto& c : cases) {
        char buffer[11];
        // Returns the place of the ending zero, so that a caller can go on writing there. Ten
        // characters and the zero fill the buffer exactly.
        EXPECT_EQ(encode_mode(c.mode, buffer), buffer + 10);
        EXPECT_STREQ(buffer, c.text);
    }
    char zeros[100] = {};
    EXPECT_TRUE(is_buf_zero(zeros, 1));
    EXPECT_TRUE(is_buf_zero(zeros, 100));
    // The first, second, middle and last place. Each byte is set back to zero, so that one alone
    // has to be noticed.
    for (int i : {0, 1, 50, 99}) {
        zeros[i] = 1;
        EXPECT_FALSE(is_buf_zero(zeros, 100));
        zeros[i] = 0;
    }
}

TEST(JobText, TimesKeepToTheirRoom) {
    // The text never exceeds 19 characters. A year of five digits costs the last digit of the
    // seconds, and a negative one of five digits costs both.
    struct {
        utime_t time;
        const char* text;
    } const cases[] = {
        {1703166307, "2023-12-21 13:45:07"},
        {(utime_t{1} << 39) - 1, "19391-01-25 12:18:0"}, // the latest that the restore tree holds
        {-(utime_t{1} << 39), "-15452-12-06 11:41:"},
    };
    setenv("TZ", "UTC", 1);
    for (const auto& c : cases) {
        char buffer[30];
        // The filling shows where writing stopped: the ending zero is at 19, and the byte at 20
        // must still be an 'x'.
        memset(buffer, 'x', sizeof(buffer));
        EXPECT_EQ(encode_time(c.time, buffer), buffer + 19);
        EXPECT_STREQ(buffer, c.text);
        EXPECT_EQ(buffer[20], 'x');
    }
    unsetenv("TZ");
}

TEST(JobText, CodesOfCommands) {
    JCR* jcr = new_jcr<JCR>(nullptr);
    // %n gives the name without its time stamp. The stamp contains two dots and is set off by a
    // third, so the cut is at the third dot from the end and the dot in "Night.ly" survives.
    strcpy(jcr->Job, "Night.ly.2014-05-01_10.00.05_07");
    jcr->setJobLevel(L_FULL);
    jcr->JobId = 12;
    jcr->JobBytes = 5000000000;
    jcr->forceJobStatus(JS_TERMINATED);
    // Answers for one code and returns null for others. %q, which nobody knows, therefore stays in
    // the text as it is.
    auto own_codes = [](JCR*, const char* code) -> const char* { return *code == 'D' ? "own" : nullptr; };
    struct {
        const char* input;
        const char* with_job;
        const char* without;
    } const cases[] = {
        {"Job %j (%n) at %% level %l %q", "Job Night.ly.2014-05-01_10.00.05_07 (Night.ly) at % level Full %q",
         "Job *none* (*none*) at % level *none* %q"},
        {"%i %b %F %e %D", "12 5000000000 0 OK own", "*none* *none* *none* *none* own"},
        {"mail %r 100%", "mail root 100%", "mail root 100%"},
    };
    for (const auto& c : cases) {
        // Starts with room for one byte, so the editing has to enlarge it. The block may move,
        // which is why the returned pointer replaces the old one.
        POOLMEM* output = get_memory(1);
        output = edit_job_codes(jcr, output, c.input, "root", own_codes);
        EXPECT_STREQ(output, c.with_job);
        // Without a job the codes that need one become *none*, while %r, %% and the caller's own
        // code still work.
        output = edit_job_codes(nullptr, output, c.input, "root", own_codes);
        EXPECT_STREQ(output, c.without);
        free_pool_memory(output);
    }
    free_jcr(jcr);
}

TEST(JobText, ExpansionRunsNoCommands) {
    setenv("HOME", "/home/someone", 1);
    setenv("DATA", "/srv", 1);
    // The file that either command would create if it were run. The process id keeps the name
    // apart from those of other runs.
    std::string made = "/tmp/made" + std::to_string(getpid());
    std::string command = "/x/`touch " + made + "`";
    std::string command2 = "/x/$(touch " + made + ")";
    for (auto [text, expanded] : {std::pair<std::string, std::string>{"/var/lib/data", "/var/lib/data"},
                                  {"~/work", "/home/someone/work"},
                                  {"$DATA/'a b'", "/srv/a b"},
                                  {"/bin/s[h]", "/bin/sh"},
                                  {command, command},
                                  {command2, command2}}) {
        char buffer[100];
        strcpy(buffer, text.c_str());
        // Text with a command in it also counts as a success, but comes back unchanged.
        EXPECT_TRUE(do_shell_expansion(buffer, sizeof(buffer)));
        EXPECT_EQ(buffer, expanded);
    }
    EXPECT_NE(access(made.c_str(), F_OK), 0);
}

TEST(JobText, Keys) {
    char key[SESSION_KEY_SIZE], other[SESSION_KEY_SIZE], coded[SESSION_KEY_SIZE], decoded[SESSION_KEY_SIZE];
    // The same seed is used twice and the keys must still differ, so the seed alone does not
    // determine them.
    make_session_key(key, "seed", true);
    make_session_key(other, "seed", true);
    EXPECT_STRNE(key, other);
    EXPECT_TRUE(std::regex_match(key, std::regex("([A-P]{4}-){7}[A-P]{4}"))) << key;
    encode_session_key(coded, key, other, sizeof(coded));
    EXPECT_STRNE(coded, key);
    // Decoding needs the key that was used for encoding, here `other`, and gives back the original
    // text.
    decode_session_key(decoded, coded, other, sizeof(decoded));
    EXPECT_STREQ(decoded, key);
}

TEST(JobText, Blanks) {
    char text[] = "a b  c";
    // Each blank becomes one byte of value 1, in place, so the length stays the same and two
    // blanks in a row are kept apart.
    bash_spaces(text);
    EXPECT_STREQ(text, "a\1b\1\1c");
    unbash_spaces(text);
    EXPECT_STREQ(text, "a b  c");
}

} // namespace
