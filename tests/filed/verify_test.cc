// What a client reports to a verify job, of the files on its disk and of those on volumes.
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstring>

#include "data_fixture.h"

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;
using namespace std::string_literals;

// Inode number that the read below refuses, zero for none. That read serves the whole program, so
// a test sets this back to zero as soon as the job is through.
static std::atomic<ino_t> bad_file; // can't be read

// Takes the place of the C library's read throughout the test program, so that a read error needs
// no broken disk and comes for root, too. All other calls go to the kernel by syscall, since
// calling read here would only come back to this function.
extern "C" ssize_t read(int fd, void* buffer, size_t count) {
    struct stat status;
    // read knows no names, just the descriptor, so the file is told by its inode. The check for
    // zero stands first and spares other reads the fstat.
    if (bad_file != 0 && fstat(fd, &status) == 0 && status.st_ino == bad_file) {
        errno = EIO;
        return -1;
    }
    return syscall(SYS_read, fd, buffer, count);
}

namespace {

class Verify : public Data {
protected:
    // The lines behind the first answer, a '|' for each NUL, and '~' for a stat packet.
    std::vector<std::string> verify(const std::vector<std::string>& fileset,
                                    const std::string& level = "Disk_To_Catalog") {
        Director director;
        director.set_up_job(40, "verify.1");
        EXPECT_EQ(director.send_fileset(fileset), "2000 OK include\n");
        return finish(director, level);
    }
    std::vector<std::string> verify_volume(const std::vector<Record>& records) {
        StorageDaemon storage;
        Director director;
        director.set_up_job(41, "verify.2");
        // The storage side needs a thread of its own, because this one has to go on sending the
        // director's commands while the records are served.
        auto session = std::async(std::launch::async, [&] { storage.take_job()->serve_restore(records); });
        EXPECT_EQ(director.connect_storage(storage.port), "2000 OK storage\n");
        // The file set names nothing of use, so whatever is reported must come from the records.
        EXPECT_EQ(director.send_fileset({"I", "O 0", "N", "F /nothing", "N"}), "2000 OK include\n");
        auto lines = finish(director, "volume");
        // Waits until the storage side is through and rethrows what it may have thrown, which the
        // future's destructor would drop.
        session.get();
        return lines;
    }

private:
    std::vector<std::string> finish(Director& director, const std::string& level) {
        std::vector<std::string> lines = director.list("verify level=" + level + "\n");
        EXPECT_FALSE(lines.empty());
        // EXPECT_FALSE only notes the failure and goes on, and an empty vector has no lines[0].
        if (lines.empty()) return lines;
        EXPECT_EQ(lines[0], "2000 OK verify\n");
        lines.erase(lines.begin());
        for (std::string& line : lines) {
            std::replace(line.begin(), line.end(), '\0', '|');
            // Without a '|', find returns npos, and npos + 1 wraps to 0, which the next line takes
            // as "no packet here"; digest lines pass that way. Otherwise "1 1 V /f|packet||"
            // becomes "1 1 V /f|~||", as inodes and times differ in every run.
            const size_t packet = line.find('|') + 1, packet_end = line.find('|', packet);
            if (packet != 0) line.replace(packet, packet_end - packet, "~");
        }
        end = director.end_line();
        messages = director.messages;
        return lines;
    }
};

} // namespace

TEST_F(Verify, EachFileIsReportedAsABackupSavesIt) {
    tree.folder("d");
    tree.folder("e");
    const std::string file = tree.file("d/a", "abc"), empty = tree.file("d/b", "");
    // A second name of d/a. Its report names d/a behind the packet and has no digest line.
    link(file.c_str(), (tree / "d/c").c_str());
    symlink("../x", (tree / "d/d").c_str());
    // The letters between M and the colon come back behind a V: "Vpins5" as "VVpins5". Without
    // them the report has the V alone.
    const auto lines = verify({"I", "O MVpins5:", "N", "F " + file, "F " + empty, "F " + tree / "d/c",
                               "F " + tree / "d/d", "F " + tree / "e", "N"});
    EXPECT_THAT(lines, ElementsAre("1 1 VVpins5 " + file + "|~||", "1 3 kAFQmDzST7DWlj99KOF/cg *MD5-1*",
                                   "2 1 VVpins5 " + empty + "|~||", "2 3 1B2M2Y8AsgTpgAmY7PhCfg *MD5-2*",
                                   "3 1 VVpins5 " + tree / "d/c" + "|~|" + file + "|",
                                   "4 1 VVpins5 " + tree / "d/d" + "|~|../x|", "5 1 VVpins5 " + tree / "e" + "/|~||"));
    // The three bytes are those of "abc", counted once although two names lead to them.
    EXPECT_THAT(end, StartsWith("2800 End Job TermCode=84 JobFiles=5 ReadBytes=3 JobBytes=3 Errors=0 "));

    // Without letters for it, and under the names that a backup gives them.
    EXPECT_THAT(
        verify({"I", "O SP1:", "N", "F " + empty, "N"}, "INIT"),
        ElementsAre("1 1 V " + empty.substr(empty.find('/', 1)) + "|~||", "1 10 2jmj7l5rSw0yVb/vlWAYkK/YBwk *SHA1-1*"));
}

TEST_F(Verify, WhatCannotBeReadCounts) {
    const std::string bad = tree.file("bad");
    bad_file = status_of(bad).st_ino;
    const auto lines = verify({"I", "O M", "N", "F " + bad, "F " + tree / "gone", "N"});
    // Set back before any check, so that neither the checks nor later tests meet the refused
    // inode.
    bad_file = 0;
    // Its status can still be had, so the file is reported even though its data can't be read.
    EXPECT_EQ(lines[0], "1 1 V " + bad + "|~||");
    EXPECT_THAT(messages, Contains(HasSubstr("Error reading file " + bad + ": ERR=Input/output error")));
    EXPECT_THAT(messages, Contains(HasSubstr("     Could not stat " + tree / "gone" + ": ERR=No such file")));
    EXPECT_THAT(end, HasSubstr(" Errors=3 "));
}

TEST_F(Verify, UnknownLevelsAreRefused) {
    struct {
        const char* command;
        // The first answer is the one to the command itself, the others follow it. A refusal
        // repeats the command with its own newline, hence the two at the end. The level "data" is
        // acknowledged first and refused after that.
        std::vector<std::string> answers;
    } cases[] = {{"verify", {"2994 Bad verify command: verify\n"}},
                 {"verify level=all\n", {"2994 Bad verify level: verify level=all\n\n"}},
                 {"verify level=data\n", {"2000 OK verify\n", "2994 Bad verify level: verify level=data\n\n"}},
                 {"verify level=volume\n", {"2000 OK verify\n"}}};
    for (const auto& row : cases) {
        Director director;
        director.set_up_job(42, "verify.3");
        EXPECT_EQ(director.ask(row.command), row.answers[0]);
        for (size_t i = 1; i < row.answers.size(); i++) EXPECT_EQ(director.answer(), row.answers[i]);
        // Refused or not, the job has to come to its closing line.
        EXPECT_THAT(director.end_line(), StartsWith("2800 End Job TermCode="));
    }
}

TEST_F(Verify, AVolumeIsReportedByItsRecords) {
    const std::string packet = "A A IGk B A A A E A A A A A A A C";
    // Builds an attributes record: index, type and name, then the packet, the link target and two
    // more fields, parted by NULs. The s suffix keeps these NULs, as a plain "\0" would end before
    // its first character.
    const auto file = [&](int index, int type, const std::string& name, const std::string& target = "") {
        return Record{index,
                      STREAM_UNIX_ATTRIBUTES,
                      0,
                      {std::to_string(index) + " " + std::to_string(type) + " " + name + "\0"s + packet + "\0"s +
                       target + "\0\0"s + "0\0"s}};
    };
    // File 2 is withdrawn by its second record and the restore object is no file, so neither is
    // reported. The deleted file comes with index 0 instead of 5. The 32 zero bytes of the digest
    // are 256 bits, which make 43 characters of six bits, all 'A'.
    const std::vector<Record> records = {
        file(1, FT_REG, "/a b"),
        {1, STREAM_FILE_DATA, 4, {"data"}},
        {1, STREAM_SHA256_DIGEST, 0, {std::string(32, 0)}},
        file(2, FT_REG, "/cut short"),
        {2, STREAM_FILE_DATA, 4, {"da"}},
        file(2, FT_ACCESSERR, "/cut short"), // taken back
        file(3, FT_LNK, "/link", "target"),
        {4, STREAM_RESTORE_OBJECT, 0, {"4 25 ..."}},
        file(5, FT_DELETED, "/deleted"),
        file(6, FT_DIREND, "/d/"),
    };
    EXPECT_THAT(verify_volume(records),
                ElementsAre("1 1 pinsug5 /a b|~||", "1 17 " + std::string(43, 'A') + " *SHA256-1*",
                            "3 1 pinsug5 /link|~|target|", "0 1 pinsug5 /deleted|~||", "6 1 pinsug5 /d/|~||"));
    EXPECT_THAT(end, StartsWith("2800 End Job TermCode=84 JobFiles=6 "));

    // A SHA1 digest of 5 bytes instead of 20, attributes that end behind the index, and attributes
    // with a name but no packet. Each comes behind a sound record, and the job must end with
    // another code than the 84 above.
    for (const Record& damaged :
         {Record{1, STREAM_SHA1_DIGEST, 0, {"short"}}, Record{1, STREAM_UNIX_ATTRIBUTES, 0, {"1"}},
          Record{1, STREAM_UNIX_ATTRIBUTES, 0, {"1 3 /f and no status"}}}) {
        verify_volume({file(1, FT_REG, "/f"), damaged});
        EXPECT_THAT(end, StartsWith("2800 End Job TermCode=102 "));
    }
}
