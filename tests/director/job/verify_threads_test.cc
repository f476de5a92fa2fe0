// Verify jobs through the whole director, with a client that reports whatever the test wants.
#include "daemons_fixture.h"

#include <functional>

#include "findlib/attribs.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// Runs verify jobs through the director against a scripted client and a catalog in which earlier
// jobs are already entered. The client answers the verify command with the records in `lines`,
// then ends the list and reports `errors` in its last line. verify() sets these records, runs one
// job and gives back the letter of its status, while told() has the differences found. Both
// members must be set before the job starts, and begin() comes before each further job of a test.
void invalidate_schedules() {}

namespace {

using namespace std::string_literals;

constexpr char JOBS[] = R"(
Job { Name = Check; Type = Verify; Level = DiskToCatalog; JobDefs = Common; AgentType = file_system; Client = scripted
  Storage = Scripted }
)";

// A file as the catalog and the client tell it.
std::string packet(const std::function<void(struct stat&)>& change = [](struct stat&) {}) {
    // The numbers all differ, so a message such as "Cat: 12 File: 1" shows that the right field
    // was compared. `change` runs last and can override any of them.
    struct stat status = {};
    status.st_ino = 11;
    status.st_mode = S_IFREG | 0644;
    status.st_nlink = 1;
    status.st_uid = 12;
    status.st_gid = 13;
    status.st_size = 14;
    status.st_atime = 15;
    status.st_mtime = 16;
    status.st_ctime = 17;
    change(status);
    char text[STAT_PACKET_SIZE];
    encode_stat(text, &status, sizeof(status), 0, 0);
    return text;
}

std::string file_line(int index, const std::string& name, const std::string& letters = "Vpu5",
                      const std::string& attributes = packet()) {
    // The 1 marks a record of attributes. The zero bytes are part of the record, and the s suffix
    // keeps them: a plain "\0" would add nothing to the string. By default mode, owner and digest
    // are compared, by the letters p, u and 5.
    return std::to_string(index) + " 1 " + letters + " " + name + "\0"s + attributes + "\0\0"s;
}

// The 3 marks a digest. The record must follow the attributes of the file with the same index, for
// instance "1 3 digest *MD5-1*" after file 1.
std::string digest_line(int index, const std::string& digest = "digest") {
    return std::to_string(index) + " 3 " + digest + " *MD5-" + std::to_string(index) + "*";
}

class Verify : public DaemonsTest {
protected:
    Verify() : DaemonsTest(JOBS) {
        daemons->file.script = [this](Talk& talk) {
            talk.answer("JobId=", "2000 OK Job 1.2 (today) linux\n");
            talk.await("fileset");
            talk.answer("<-1>", "2000 OK include\n");
            // Keeps the command, so that a test can check which level the client was asked for.
            command = talk.await("verify");
            talk.send("2000 OK verify\n");
            for (const std::string& line : lines) talk.send(line);
            // A fault at this step strikes when the records have been sent but their end hasn't,
            // so the director can't know whether more would have come. At "end" the list is
            // complete and only the closing report is lost.
            talk.pass("files");
            talk.signal(BNET_EOD);
            talk.pass("end");
            talk.send("2800 End Job TermCode=84 JobFiles=2 ReadBytes=0 JobBytes=0 Errors=" + std::to_string(errors) +
                      " VSS=0 Encrypt=0\n");
            talk.signal(BNET_TERMINATE);
        };
        // What an earlier job has saved: /etc/a, which its file set names twice, and /etc/b.
        sql("INSERT INTO Path (PathId,Path) VALUES (10,'/etc/');"
            "INSERT INTO Filename (FilenameId,Name) VALUES (11,'a'),(12,'b');"
            "INSERT INTO Client (ClientId,Name,Uname) VALUES (15,'scripted','');"
            "INSERT INTO Job (JobId,Job,Name,Type,Level,ClientId,JobStatus,StartTime,JobFiles) VALUES "
            "(1,'earlier','earlier','B','F',15,'T','2020-01-01',2),(2,'failed','failed','B','F',15,'f','2020-01-01',2),"
            "(3,'pruned','pruned','B','F',15,'T','2019-01-01',2);"
            "UPDATE Job SET JobTDate=UNIX_TIMESTAMP(StartTime);UPDATE Job SET PurgedFiles=1 WHERE JobId=3;"
            "INSERT INTO File (FileIndex,JobId,PathId,FilenameId,LStat,MD5) VALUES (1,1,10,11,'" +
            packet() + "','digest'),(2,1,10,12,'" + packet() + "','digest'),(3,1,10,11,'" + packet() + "','digest')");
    }

    // Runs a verify against the earlier job and gives back how it ended.
    std::string verify(const std::vector<std::string>& reported, int level = L_VERIFY_DISK_TO_CATALOG,
                       uint32_t against = 0) {
        lines = reported;
        DirJcr* jcr = new_job("Check");
        jcr->setJobLevel(level);
        // With 0 no job is named, and the director finds one itself. It has to come upon job 1 and
        // not job 2, which has a higher number but failed.
        jcr->TargetJobId = against;
        run_job(jcr);
        free_jcr(jcr);
        // The client's thread reads `lines` and `errors`, so the next run may change them only
        // after it has finished.
        wait_for_daemons();
        return last_status();
    }

    // The newest job is the verify itself, as its number is higher than those entered before. The
    // cut drops the line end behind the letter.
    std::string last_status() { return sql("SELECT JobStatus FROM Job ORDER BY JobId DESC LIMIT 1").substr(0, 1); }

    std::vector<std::string> lines;
    std::string command;
    int errors = 0;
};

// Both files just as the catalog has them, so that a test changes or leaves out only what it is
// about.
const std::string a = file_line(1, "/etc/a"), b = file_line(2, "/etc/b");

} // namespace

TEST_F(Verify, EachLetterComparesOneAttribute) {
    // Modes are shown in hexadecimal: a regular file with 0644 is 81a4, with 0600 it is 8180. The
    // letter d objects only to a smaller size, so 13 against 14 is reported and 15 isn't. A bare V
    // compares a usual set, which includes the owner but not the time of change.
    struct {
        const char* letters;
        std::function<void(struct stat&)> change;
        const char* message; // null: no difference
    } cases[] = {
        {"Vi", [](auto& file) { file.st_ino = 1; }, "      st_ino   differ. Cat: 11 File: 1\n"},
        {"Vp", [](auto& file) { file.st_mode = S_IFREG | 0600; }, "      st_mode  differ. Cat: 81a4 File: 8180\n"},
        {"Vn", [](auto& file) { file.st_nlink = 2; }, "      st_nlink differ. Cat: 1 File: 2\n"},
        {"Vu", [](auto& file) { file.st_uid = 4000000000; }, "      st_uid   differ. Cat: 12 File: 4000000000\n"},
        {"Vg", [](auto& file) { file.st_gid = 1; }, "      st_gid   differ. Cat: 13 File: 1\n"},
        {"Vs", [](auto& file) { file.st_size = 5'000'000'000; }, "      st_size  differ. Cat: 14 File: 5000000000\n"},
        {"Va", [](auto& file) { file.st_atime = 1; }, "      st_atime differs\n"},
        {"Vm", [](auto& file) { file.st_mtime = 1; }, "      st_mtime differs\n"},
        {"Vc", [](auto& file) { file.st_ctime = 1; }, "      st_ctime differs\n"},
        {"Vd", [](auto& file) { file.st_size = 13; }, "      st_size  decrease. Cat: 14 File: 13\n"},
        {"Vd", [](auto& file) { file.st_size = 15; }, nullptr},
        {"Vpm", [](auto& file) { file.st_uid = 1; }, nullptr},
        {"V", [](auto& file) { file.st_uid = 1; }, "      st_uid   differ. Cat: 12 File: 1\n"}, // the usual ones
        {"V", [](auto& file) { file.st_mtime = 1; }, nullptr},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.letters);
        begin();
        const std::string changed = file_line(1, "/etc/a", row.letters, packet(row.change));
        // File b is always reported unchanged, since otherwise it would be missing and every case
        // would end with D.
        EXPECT_EQ(verify({changed, b}), row.message ? "D" : "T");
        if (row.message) {
            EXPECT_THAT(told(), AllOf(HasSubstr("File: /etc/a\n"), HasSubstr(row.message)));
        } else {
            EXPECT_THAT(told(), Not(HasSubstr("File: ")));
        }
    }
    EXPECT_EQ(command, "verify level=disk_to_catalog\n");
}

TEST_F(Verify, WhatTheFilesSayDecidesHowItEnds) {
    // The catalog has /etc/a under the indexes 1 and 3, but the client tells it once. "the same"
    // must still end well, so the second row isn't taken for a missing file. Differences end with
    // D, while records that can't be read, or a digest whose index isn't that of the attributes
    // before it, end with f. A wrong digest counts only when the letters ask for it, which "Vp"
    // doesn't.
    struct {
        const char* what;
        std::vector<std::string> lines;
        const char* status;
        const char* message;
    } cases[] = {
        {"the same", {a, digest_line(1), b, digest_line(2)}, "T", "Verify OK"},
        {"changed content", {a, digest_line(1, "other"), b}, "D", "      MD5 digest differs. File=other Cat=digest\n"},
        {"not asked for", {file_line(1, "/etc/a", "Vp"), digest_line(1, "other"), b}, "T", "Verify OK"},
        {"a new file", {a, b, file_line(3, "/etc/c"), digest_line(3)}, "D", "New file: /etc/c\n"},
        {"another missing file", {a}, "D", "      /etc/b\n"},
        {"a missing file", {b}, "D", "The following files are in the Catalog but not on disk:\n"},
        {"a digest of another file", {a, digest_line(2)}, "f", "MD5/SHA1 index 2 not same as attributes 1\n"},
        {"no record", {a, "1 1"}, "f", "bad attributes, expected 3 fields got 1\n"},
        {"half a record", {a, "2 1 Vp /etc/b"}, "f", "bad attributes, expected 3 fields got 3\n"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.what);
        begin();
        EXPECT_EQ(verify(row.lines), row.status);
        EXPECT_THAT(told(), HasSubstr(row.message));
    }
}

TEST_F(Verify, AFileThatCouldNotBeReadIsNoCleanEnd) {
    errors = 2;
    // Nothing differs, yet the client had two errors, so the job ends with e and not with T.
    EXPECT_EQ(verify({a, b}), "e");
    EXPECT_THAT(told(), AllOf(HasSubstr("Non-fatal FD errors:    2\n"), HasSubstr("Verify warnings")));
    begin();
    EXPECT_EQ(verify({b}), "D") << "the differences count for more";

    // A state that lacks it still serves later jobs, which compare with it.
    begin();
    // This level stores the files instead of comparing them. The errors turn its end into W, and
    // the two runs below then compare with what it stored.
    EXPECT_EQ(verify({a, digest_line(1), b}, L_VERIFY_INIT), "W");
    // The comparisons themselves shall have no errors, so that their status depends on the files
    // alone.
    errors = 0;
    begin();
    EXPECT_EQ(verify({a, digest_line(1), b}, L_VERIFY_CATALOG), "T");
    begin();
    // Only the digest is another, so the D also shows that the digest was stored with the state.
    EXPECT_EQ(verify({a, digest_line(1, "other"), b}, L_VERIFY_CATALOG), "D");
}

TEST_F(Verify, WithoutAnEarlierJobThereIsNothingToCompare) {
    // Each row fails for its own reason: no stored state yet, then a job that failed, was pruned
    // or doesn't exist, and at last two levels that aren't verified. The codes 65 and 70 are the
    // letters A and F.
    struct {
        int level;
        uint32_t against;
        const char* message;
    } cases[] = {
        {L_VERIFY_CATALOG, 0, "Please run a Verify with Level=InitCatalog before\n"},
        {L_VERIFY_DISK_TO_CATALOG, 2, "Last Job 2 did not terminate normally. JobStatus=f\n"},
        {L_VERIFY_DISK_TO_CATALOG, 3, "The file records of the previous Job have been pruned"},
        {L_VERIFY_DISK_TO_CATALOG, 999, "Could not get job record for previous Job."},
        {L_VERIFY_DATA, 0, "Unimplemented verify level 65\n"},
        {'F', 0, "Unimplemented Verify level 70(F)\n"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.message);
        begin();
        EXPECT_EQ(verify({}, row.level, row.against), "f");
        // If the job went on without anything to compare with, files would be reported as new.
        EXPECT_THAT(told(), AllOf(HasSubstr(row.message), Not(HasSubstr("New file"))));
    }
}

// Neither ends well, nor is what hadn't come yet called missing.
TEST_F(Verify, AClientThatGoesAwayOrIsCancelled) {
    struct {
        Fault fault;
        const char* at;
    } cases[] = {{Fault::refuse, "JobId="},
                 {Fault::refuse, "verify"},
                 {Fault::refuse, "files"},
                 {Fault::vanish, "verify"},
                 {Fault::vanish, "files"}};
    for (const auto& row : cases) {
        SCOPED_TRACE(row.at);
        begin();
        daemons->file.set_fault(row.fault, row.at);
        // File b is left out, so a director that took the broken list for a complete one would
        // call it missing.
        EXPECT_THAT(verify({a}), testing::AnyOf("f", "E"));
        EXPECT_THAT(told(), Not(HasSubstr("not on disk")));
    }
    begin();
    daemons->file.set_fault(Fault::vanish, "end"); // the files were all there
    EXPECT_THAT(verify({a, b}), testing::AnyOf("f", "E"));
    begin();
    daemons->file.set_fault(Fault::hang, "files");
    // The faults above have left this flag set, and the loop below would end at once and cancel
    // before the client hangs.
    daemons->file.reached = false;
    lines = {a};
    DirJcr* jcr = new_job("Check");
    // The job is started here and not through verify(), which comes back only when the daemons
    // have finished; the cancel has to come in between.
    run_job(jcr);
    // Up to about a minute for the client to send file a and hang before the end of its list.
    for (int i = 0; i < 60000 && !daemons->file.reached; i++) usleep(1000);
    cancel_job(nullptr, jcr);
    free_jcr(jcr);
    wait_for_daemons();
    EXPECT_EQ(last_status(), "A");
    // File b was never reported, but after a cancel that says nothing about the disk.
    EXPECT_THAT(told(), AllOf(HasSubstr("Verify Canceled"), Not(HasSubstr("not on disk"))));
}
