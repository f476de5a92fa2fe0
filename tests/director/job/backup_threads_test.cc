// Backups through the whole director: a good one with its rows, its bootstrap file and its report, and everything that
// its daemons may do to it.
#include "daemons_fixture.h"
#include "director/job/bootstrap.h"
#include "director/job/daemon_links.h"

#include <filesystem>
#include <fstream>
#include <regex>
#include <sys/stat.h>

using namespace std::string_literals;
using testing::AnyOf;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;

// Runs whole backup jobs through the director against two scripted daemons. store() plays the
// storage daemon: it hands out sessions, sends file records and volume positions, then its closing
// line. save() plays the client: it answers each command until the backup begins. The two meet at
// daemons->sent, which save() sets and store() waits for before it reports positions. Tests change
// the hooks, the positions or the closing lines, run a job, and then compare the catalog, the
// bootstrap file and the report.
void invalidate_schedules() {}

namespace {

// $BOOTSTRAPS is read from the environment, so it must be set before these resources are parsed.
// Again may run a second time without delay, Stuck hands its bootstrap to a program that runs for
// an hour, and ByLevel has another pool for anything less than a Full.
constexpr char JOBS[] = R"(
Job { Name = Nightly; Type = Backup; Level = Full; JobDefs = Common; AgentType = file_system; Client = scripted
  Storage = Scripted; Write Bootstrap = "$BOOTSTRAPS/%n.bsr" }
FileSet { Name = Checked; Include { Options { Signature = MD5; Accurate = mcs5 }; File = /etc } }
Job { Name = Checked; Type = Backup; Level = Full; JobDefs = Common; AgentType = file_system; Client = scripted
  Storage = Scripted; FileSet = Checked; Accurate = yes }
Job { Name = Again; Type = Backup; Level = Full; JobDefs = Common; AgentType = file_system; Client = scripted
  Storage = Scripted; Reschedule On Error = yes; Reschedule Interval = 0; Reschedule Times = 1 }
Job { Name = Stuck; Type = Backup; Level = Full; JobDefs = Common; AgentType = file_system; Client = scripted
  Storage = Scripted; Write Bootstrap = "|sleep 3600" }
Pool { Name = Nights; Pool Type = Backup }
Job { Name = ByLevel; Type = Backup; JobDefs = Common; AgentType = file_system; Client = scripted; Storage = Scripted
  FileSet = Checked; Incremental Backup Pool = Nights; Differential Backup Pool = Nights }
Job { Name = Called; Type = Backup; Level = Full; JobDefs = Common; AgentType = file_system; Client = called
  Storage = Scripted }
)";

std::string saved_file(const std::string& job, int32_t index, const std::string& name) {
    // The suffix s keeps the null bytes that separate the fields. The last piece stands in a
    // literal of its own, because \0 directly followed by the digit 0 would be read as one octal
    // escape.
    std::string data = std::to_string(index) + " 3 " + name + "\0A B C\0\0\0"s + "0\0"s;
    char header[20];
    auto* cursor = reinterpret_cast<uint8_t*>(header);
    // Five numbers of four bytes fill the 20 bytes of the header; serial_int32 moves the cursor
    // on. The last one is the length of the data, which therefore has to be complete before the
    // header is written.
    for (int32_t value : {5, 6, index, 1, static_cast<int32_t>(data.size())}) serial_int32(&cursor, value);
    return "UpdCat Job=" + job + " FileAttributes " + std::string(header, sizeof(header)) + data;
}

class Backup : public DaemonsTest {
protected:
    // jobs() is evaluated before the base class is constructed, so the folder and its variable
    // exist when the resources are read. It is static because there is no object yet at that
    // point.
    Backup() : DaemonsTest(jobs()) {
        // The only volume. Its size comes back in the report as "Last Volume Bytes: 5,000,000".
        sql("INSERT INTO Media SET MediaId=1,VolumeName='Vol1',VolStatus='Append',MediaType='File',PoolId=1,Enabled=1,"
            "VolBytes=5000000");
        daemons->storage.script = [this](Talk& talk) { store(talk); };
        daemons->file.script = [this](Talk& talk) { save(talk); };
    }

    // Each test has a folder of its own, so a bootstrap file left by one can't be found by the
    // next.
    ~Backup() override { std::filesystem::remove_all(getenv("BOOTSTRAPS")); }
    static std::string jobs() {
        std::string folder = std::filesystem::temp_directory_path() / "bootstraps.XXXXXX";
        // mkdtemp writes the real name over the X characters, so it needs a string that may be
        // changed. setenv copies the text, which lets the local string go.
        setenv("BOOTSTRAPS", mkdtemp(folder.data()), 1);
        return JOBS;
    }

    // Plays the storage daemon for one connection. The points named in pass(), answer() and
    // await() are those at which a test can let a fault strike.
    void store(Talk& talk) {
        std::string job, next = talk.receive();
        EXPECT_THAT(next, HasSubstr("JobId="));
        sessions.clear();
        // One connection may open several sessions: a job that turns into a Full after its device
        // was requested starts again with another JobId= line.
        for (; next.starts_with("JobId="); next = talk.receive()) {
            job = next.substr(next.find("job=") + 4);
            job = job.substr(0, job.find(' '));
            talk.send("3000 OK Job SDid=" + std::to_string(session++) + " SDtime=6 Authorization=K-E-Y\n");
            const std::string device = talk.await("use storage=Scripted media_type=File ");
            EXPECT_THAT(device, HasSubstr(" pool_type=Backup append=1"));
            // The level arrives as the number of its letter: 70 becomes F.
            const char level = static_cast<char>(atoi(next.c_str() + next.find(" level=") + 7));
            // Eighteen characters hold " pool_name=" and seven more, just enough for Default, so
            // an entry reads "F pool_name=Default".
            sessions.push_back(level + device.substr(device.find(" pool_name="), 18));
            talk.await("<-1>");
            // The director is waiting for its device here, so what a test does to the catalog in
            // this hook happens after the job has chosen its level.
            at_device();
            talk.answer("<-1>", "3000 OK use device device=Disk1\n");
        }
        // Comes only when the storage daemon is to call the client, as in the job Called.
        if (next.starts_with("client address=127.0.0.1")) {
            talk.send("3000 OK client command\n");
            next = talk.receive();
        }
        EXPECT_EQ(next, "run");
        talk.pass("run");
        talk.send("3010 Job " + job + " start\n");
        EXPECT_THAT(talk.ask("CatReq Job=" + job + " GetVolInfo VolName=Vol1 write=1\n"), HasSubstr("1000 OK"));
        for (int i = 1; i <= 3; i++) talk.send(saved_file(job, i, "/home/" + std::to_string(i)));
        // Waits until the client has received all its commands and sent its message, so the job
        // can't end on this side before it has begun on the other.
        EXPECT_TRUE(daemons->sent.wait());
        for (const std::string& stretch : stretches) {
            // Tells the catalog where the files lie. Blocks 200 to 5000 appear in the bootstrap
            // file as VolAddr=200-5000.
            EXPECT_EQ(talk.ask("CatReq Job=" + job + " CreateJobMedia " + stretch +
                               " StartFile=0 EndFile=0 StartBlock=200 EndBlock=5000 Copy=0 Strip=0 MediaId=1\n"),
                      "1000 OK CreateJobMedia\n");
        }
        before_end();
        talk.pass("end");
        talk.send(storage_end);
        // Keeps the connection open until the director closes its side, so that the closing line
        // isn't cut off by a hangup.
        talk.await("<"); // takes leave
    }

    // Plays the client. Lines are kept in sent_to_client for the tests to look at, and the loop
    // ends with the command that starts the backup.
    void save(Talk& talk) {
        talk.answer("JobId=", "2000 OK Job 1.2 (today) linux\n");
        sent_to_client.clear();
        for (std::string line; !line.starts_with("backup");) {
            line = talk.receive();
            sent_to_client.push_back(line);
            std::string command = line.substr(0, line.find_first_of(" ="));
            if (command == "fileset" || command == "accurate") {
                // Runs before the first line of the list is read, so the director may still be in
                // the middle of sending it.
                if (command == "accurate") at_list();
                // A file set and an accurate list are followed by lines of their own up to the end
                // signal. They get one reply, or none, not one per line.
                for (line = talk.receive(); line != "<-1>"; line = talk.receive()) sent_to_client.push_back(line);
                line = command;
            }
            talk.pass(command);
            if (line.starts_with("level = since_utime")) talk.signal(BNET_EOD); // it has compared the clocks
            // These two commands get no reply.
            bool waits = command != "accurate" && !line.starts_with("level = accurate_incremental");
            // The reply repeats the name of the command, but for two: fileset is confirmed as
            // include, and setbandwidth as Bandwidth.
            if (waits)
                talk.send("2000 OK " +
                          (command == "fileset"        ? "include"
                           : command == "setbandwidth" ? "Bandwidth"
                                                       : command) +
                          "\n");
        }
        talk.send("Jmsg Job=x type=6 level=0 half way\n");
        // Lets store() go on to the volume positions.
        daemons->sent.set();
        talk.pass("end");
        talk.send(client_end);
        talk.signal(BNET_TERMINATE);
    }

    // Counts on from job to job within a test, so no two sessions share a number; the first is 5,
    // as the report of the first job shows.
    int session = 5;                                                   // of the next job
    std::vector<std::string> sessions;                                 // of the last one: level and pool
    std::function<void()> at_device = [] {};                           // the storage daemon looks for a volume
    std::vector<std::string> stretches = {"FirstIndex=1 LastIndex=3"}; // that the catalog learns of
    std::vector<std::string> sent_to_client;
    std::function<void()> at_list = [] {};    // the client is to receive what the job builds on
    std::function<void()> before_end = [] {}; // the storage daemon has everything, but hasn't said so
    // 4096 bytes here and 4000 from the client, so that the report shows which daemon a number
    // comes from. The status is the number of a letter: 84 is T.
    std::string storage_end = "3099 Job x end JobStatus=84 JobFiles=3 JobBytes=4096 JobErrors=0\n";
    // 4000 bytes stored out of 10000 read give the "60.0% 2.5:1" of the report.
    std::string client_end =
        "2800 End Job TermCode=84 JobFiles=3 ReadBytes=10000 JobBytes=4000 Errors=0 VSS=0 Encrypt=1\n";
};

// A file that doesn't exist gives an empty text, which some checks below rely on.
std::string content(const std::string& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Times and dates as "#", so that a report can be compared whole.
std::string without_times(const std::string& text) {
    // Four forms are replaced: a date with its time, the date within a job's name, a duration in
    // seconds and a rate. "Nightly.2024-01-02_03.04.05_07" becomes "Nightly.#". Sizes such as
    // "4.000 KB" stay, because only "KB/s" counts as a rate.
    return std::regex_replace(
        text,
        std::regex(R"(\d\d-[A-Z][a-z]{2}-\d{4} \d\d:\d\d:\d\d|\d{4}-\d\d-\d\d_[0-9._]+|\d+ secs?\b|\d+\.\d KB/s)"),
        "#");
}

TEST_F(Backup, AGoodOneIsStoredAndReported) {
    std::string bootstrap = getenv("BOOTSTRAPS") + "/Nightly.bsr"s;
    // An older file is in place, so the comparison of the whole content also shows that it was
    // replaced and not added to.
    std::ofstream(bootstrap) << "of an earlier Full\n";
    EXPECT_EQ(run("Nightly"), 1u);
    // Files and bytes are those that the client counted; the numbers 5 and 6 are the session that
    // store() handed out.
    EXPECT_EQ(sql("SELECT JobId,JobStatus,JobFiles,JobBytes,ReadBytes,JobErrors,VolSessionId,VolSessionTime,PoolId,"
                  "EndTime IS NOT NULL FROM Job"),
              "1\tT\t3\t4000\t10000\t0\t5\t6\t1\t1\n");
    EXPECT_EQ(sql("SELECT COUNT(*) FROM File WHERE JobId=1"), "3\n");
    EXPECT_THAT(without_times(told()), testing::EndsWith(R"(
 JobId 1:   Dozuze  4.0 4168 (2017-11-01):
 JobId 1:   Backup Level: Full
 JobId 1:   Client: "scripted" 
 JobId 1:   Pool: "Default"
 JobId 1:   Storage Unit: "Scripted"
 JobId 1:   Scheduled time: #
 JobId 1:   Start time: #
 JobId 1:   End time: #
 JobId 1:   Elapsed time: #
 JobId 1:   Priority: 10
 JobId 1:   Client Server Files Written: 3
 JobId 1:   Device Server Files Written: 3
 JobId 1:   Client Server Bytes Written: 4,000 (4.000 KB)
 JobId 1:   Device Server Bytes Written: 4,096 (4.096 KB)
 JobId 1:   Rate: #
 JobId 1:   Software Compression: 60.0% 2.5:1
 JobId 1:   VSS: no
 JobId 1:   Encryption: yes
 JobId 1:   Accurate: no
 JobId 1:   Volume name(s): Vol1
 JobId 1:   Volume Session Id: 5
 JobId 1:   Volume Session Time: 6
 JobId 1:   Last Volume Bytes: 5,000,000 (5.000 MB)
 JobId 1:   Non-fatal Client Server errors: 0
 JobId 1:   Device Server Errors: 0
 JobId 1:   Client Server termination status: OK
 JobId 1:   Device Server termination status: OK
 JobId 1:   Master Server termination status: Backup OK
)"));
    // The single stretch of files 1 to 3 gives one entry that counts three files.
    EXPECT_EQ(
        without_times(content(bootstrap)),
        "# # - Nightly.# - Full\nStorage=\"\"\nVolume=\"Vol1\"\nMediaType=\"File\"\nVolSessionId=5\nVolSessionTime=6\n"
        "VolAddr=200-5000\nFileIndex=1-3\nCount=3\n");

    // Errors of single files leave a backup that can be used, with warnings.
    client_end = "2800 End Job TermCode=84 JobFiles=3 ReadBytes=1000 JobBytes=1000 Errors=2 VSS=0 Encrypt=0\n";
    begin();
    EXPECT_EQ(run("Nightly"), 2u);
    // Two errors with a good end make the status W instead of T.
    EXPECT_EQ(sql("SELECT JobStatus,JobErrors FROM Job WHERE JobId=2"), "W\t2\n");
    // 1000 bytes read and 1000 stored: nothing was saved, so no ratio is shown.
    EXPECT_THAT(told(), HasSubstr("Software Compression: None\n"));
    EXPECT_THAT(told(), HasSubstr("Master Server termination status: Backup OK -- with warnings\n"));
    EXPECT_THAT(content(bootstrap), HasSubstr(sql("SELECT Job FROM Job WHERE JobId=2").substr(0, 20)));
}

// Three nights of the first Full are no reason for three more.
TEST_F(Backup, OneThatWaitedBehindTheFullThatItLackedIsAnIncremental) {
    DirJcr* waiting = new_job("Nightly");
    waiting->setJobLevel(L_INCREMENTAL);
    waiting->job->rerunfailedlevels = true; // it hasn't failed itself
    // The catalog has no Full yet, so setting up the job turns the Incremental into one.
    ASSERT_TRUE(setup_job(waiting));
    EXPECT_EQ(waiting->getJobLevel(), L_FULL);
    // With duplicates forbidden, the next job is refused because the first one is still waiting.
    // Its row must keep the level I, or rerunfailedlevels would take it for a Full that failed.
    waiting->job->allowduplicatejobs = false;
    DirJcr* duplicate = new_job("Nightly");
    duplicate->setJobLevel(L_INCREMENTAL);
    EXPECT_FALSE(setup_job(duplicate)); // it hasn't failed as a Full
    free_jcr(duplicate);
    // The setting belongs to the resource that these jobs share, so it would stop the next one as
    // well.
    waiting->job->allowduplicatejobs = true;
    DirJcr* first = new_job("Nightly");
    // Runs the Full that the waiting job lacked. The loop below waits until its record is gone,
    // since the end of the job has to be in the catalog first.
    const uint32_t JobId = run_job(first);
    free_jcr(first);
    while (JcrRef(get_jcr_by_id(JobId))) usleep(1000);
    const std::string full = sql("SELECT Job FROM Job WHERE Level='F' AND JobStatus='T'");
    sql("UPDATE Job SET StartTime=StartTime-INTERVAL 1 HOUR WHERE JobStatus='T'"); // it ran when the other was set up
    begin();
    // The level is decided once more when the job starts, and now there is a Full to build on.
    ASSERT_EQ(jobq_add(&job_queue, waiting), 0);
    free_jcr(waiting);
    wait_for_daemons();
    // The waiting job has gone back to I, the duplicate is cancelled and still an I, and the third
    // is the only Full.
    EXPECT_EQ(sql("SELECT JobId,Level,JobStatus FROM Job ORDER BY JobId"), "1\tI\tT\n2\tI\tA\n3\tF\tT\n");
    // The client must be told the name of that Full; the line break at the end of the query's
    // result is cut off.
    EXPECT_THAT(sent_to_client, Contains(HasSubstr("prev_job=" + full.substr(0, full.size() - 1))));
    EXPECT_THAT(told(), HasSubstr("Doing Incremental backup.\n"));
}

// Its pool may keep Differentials for a shorter time than Fulls.
TEST_F(Backup, OneThatWaitedUntilAFullWasDueLeavesThatToTheNext) {
    ASSERT_EQ(run("Nightly"), 1u);
    // The Full is now older than both intervals of an hour that are set below.
    sql("UPDATE Job SET StartTime=NOW()-INTERVAL 1 DAY");
    DirJcr* waiting = new_job("Nightly");
    waiting->setJobLevel(L_INCREMENTAL);
    // Setting up the job finds the Full older than an hour and makes it a Differential.
    waiting->job->maxdiffinterval = 3600;
    ASSERT_TRUE(setup_job(waiting));
    // Set only after the setup: earlier it would have made the job a Full at once. What is tested
    // is the second look, when the job starts.
    waiting->job->maxfullinterval = 3600;
    begin();
    ASSERT_EQ(jobq_add(&job_queue, waiting), 0);
    free_jcr(waiting);
    wait_for_daemons();
    // The job keeps the level that it was set up with, although a Full has fallen due meanwhile.
    EXPECT_EQ(sql("SELECT Level,JobStatus FROM Job WHERE JobId=2"), "D\tT\n");
}

// The volume that it's given may be the one with the Full, and another job may have taken that while it waited.
TEST_F(Backup, OneWhoseFullIsGoneIsAFull) {
    // Two jobs, two levels and two moments for the loss make eight rounds. The Full disappears
    // either before the job starts or while the storage daemon looks for a volume.
    for (const char* job : {"Nightly", "ByLevel"}) { // the second one is told the files that it builds on
        for (int level : {L_INCREMENTAL, L_DIFFERENTIAL}) {
            for (bool has_waited : {false, true}) {
                SCOPED_TRACE(testing::Message() << job << " " << static_cast<char>(level) << " " << has_waited);
                // Without this the rows of the round before would serve as a Full to build on.
                sql("DELETE FROM Job");
                begin();
                DirJcr* full = new_job(job);
                full->setJobLevel(L_FULL);
                run_job(full);
                free_jcr(full);
                wait_for_daemons();
                const auto lose_it = [&] { sql("DELETE FROM Job WHERE JobStatus='T'"); };
                begin();
                DirJcr* jcr = new_job(job);
                jcr->setJobLevel(level);
                // Of the two jobs only ByLevel has a pool for Incrementals, so only that one sends
                // a list of files.
                jcr->accurate = jcr->inc_pool != nullptr;
                ASSERT_TRUE(setup_job(jcr));
                EXPECT_EQ(jcr->getJobLevel(), level);
                if (has_waited) lose_it();
                // Both sides of the choice need the same type, hence the explicit std::function.
                // Where the Full is lost at the device, the hook runs again for the second session
                // and finds nothing more to delete.
                at_device = has_waited ? std::function<void()>([] {}) : lose_it;
                ASSERT_EQ(jobq_add(&job_queue, jcr), 0);
                free_jcr(jcr);
                wait_for_daemons();
                at_device = [] {};
                // One row remains, a Full in Default. ByLevel would have gone to Nights with its
                // old level, so the pool has to be chosen again along with the level.
                EXPECT_EQ(sql("SELECT Level,JobStatus,Pool.Name FROM Job JOIN Pool USING (PoolId)"), "F\tT\tDefault\n")
                    << told();
                // A Full lost before the start needs one session. Lost at the device, it needs a
                // second, because the first was requested for the wrong level.
                EXPECT_EQ(sessions.size(), has_waited ? 1u : 2u);
                EXPECT_EQ(sessions.back(), "F pool_name=Default");
                EXPECT_THAT(sent_to_client, Contains(HasSubstr("level = full")));
                EXPECT_THAT(told(), HasSubstr("Backup Level: Full (upgraded from "));
            }
        }
    }
}

// What came last: the job's row, the report, and that nothing of the job is left behind.
#define EXPECT_BAD_END(JobId, statuses, text)                                                                          \
    EXPECT_THAT(sql("SELECT JobStatus,EndTime IS NOT NULL FROM Job WHERE JobId=" + std::to_string(JobId)), statuses);  \
    EXPECT_THAT(told(), HasSubstr("Master Server termination status: " text "\n"));                                    \
    EXPECT_THAT(told(), Not(HasSubstr("Backup OK")));                                                                  \
    EXPECT_FALSE(std::filesystem::exists(getenv("BOOTSTRAPS") + "/Nightly.bsr"s))

TEST_F(Backup, NoFailureOfADaemonEndsWell) {
    struct Case {
        ScriptedDaemon* daemon;
        Fault fault;
        std::string at;
    };
    // Refusing and vanishing at six points each, and three more places where a daemon can only
    // vanish: 15 runs.
    std::vector<Case> cases;
    for (Fault fault : {Fault::refuse, Fault::vanish}) {
        for (const char* at : {"JobId=", "level", "fileset", "storage", "backup"}) {
            cases.push_back({&daemons->file, fault, at});
        }
        cases.push_back({&daemons->storage, fault, "<-1>"});
    }
    cases.push_back({&daemons->file, Fault::vanish, "end"});
    cases.push_back({&daemons->storage, Fault::vanish, "run"});
    cases.push_back({&daemons->storage, Fault::vanish, "end"});
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << (c.daemon == &daemons->file ? "file" : "storage") << " daemon, fault "
                                        << static_cast<int>(c.fault) << " at " << c.at);
        begin();
        c.daemon->set_fault(c.fault, c.at);
        uint32_t JobId = run("Nightly");
        // Shows that the fault did strike, and clears the mark for the next case. Without it a
        // misspelt point would go unnoticed.
        EXPECT_TRUE(c.daemon->reached.exchange(false));
        EXPECT_BAD_END(JobId, AnyOf("E\t1\n", "f\t1\n"), "*** Backup Error ***");
    }

    // Both come to their end, but one of them tells that it has failed.
    for (std::string* end : {&client_end, &storage_end}) {
        // 69, 102 and 82 are the letters E, f and R. The last means still running, which is no
        // good end either.
        for (const char* status : {"=69 ", "=102 ", "=82 "}) {
            begin();
            // The closing lines belong to the fixture, so the good one is put back before the next
            // round.
            std::string good = *end;
            end->replace(end->find("=84 "), 4, status);
            uint32_t JobId = run("Nightly");
            *end = good;
            EXPECT_BAD_END(JobId, AnyOf("E\t1\n", "f\t1\n"), "*** Backup Error ***");
        }
    }
}

// A client that dies counts nothing, and the catalog has its files all the same.
TEST_F(Backup, ASecondRunIsNotMixedWithWhatTheFirstLeft) {
    // The client reports a failure and no files, while store() has sent three file records. Counts
    // of zero are thus no proof that the catalog is empty.
    client_end = "2800 End Job TermCode=69 JobFiles=0 ReadBytes=0 JobBytes=0 Errors=0 VSS=0 Encrypt=0\n";
    storage_end = "3099 Job x end JobStatus=84 JobFiles=0 JobBytes=0 JobErrors=0\n";
    run("Again");
    EXPECT_THAT(told(), HasSubstr("to re-run in"));
    // With the same JobId the files of both runs would lie together under one job.
    EXPECT_EQ(sql("SELECT COUNT(*) FROM Job"), "2\n") << "the new run has a JobId of its own";
}

// Both daemons are content, but the director can't keep what it has to.
TEST_F(Backup, WithoutItsRowsItIsNoBackup) {
    for (const char* table : {"File", "JobMedia"}) {
        begin();
        // The table disappears after the storage daemon has sent everything and before it says so,
        // hence before the job can check its rows.
        before_end = [&] { sql("RENAME TABLE "s + table + " TO Gone"); };
        uint32_t JobId = run("Nightly");
        // The table must be back before the next round, whatever this one has shown.
        sql("RENAME TABLE Gone TO "s + table);
        std::string bootstrap = getenv("BOOTSTRAPS") + "/Nightly.bsr"s;
        // A bootstrap file may have been written, but it must name no volume. It is then removed
        // because the check after it expects no such file.
        EXPECT_THAT(content(bootstrap), Not(HasSubstr("Volume")));
        std::filesystem::remove(bootstrap);
        EXPECT_BAD_END(JobId, AnyOf("E\t1\n", "f\t1\n"), "*** Backup Error ***");
    }
}

// Who copies the file in this moment gets one that is whole, and so does he whose director is killed.
TEST_F(Backup, ItsOldBootstrapStaysWholeUntilTheNewOneIs) {
    begin();
    run("Nightly");
    const std::string path = getenv("BOOTSTRAPS") + "/Nightly.bsr"s, before = content(path);
    ASSERT_THAT(before, HasSubstr("Volume"));
    // Opened before the second run and read after it, like a copy that is under way while the file
    // is replaced.
    std::ifstream reader(path);
    begin();
    run("Nightly");
    EXPECT_NE(content(path), before);
    // The open stream still sees the old file whole. Had the director written into the same file,
    // old and new would be mixed here.
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(reader), {}), before);
    std::filesystem::directory_iterator files(getenv("BOOTSTRAPS"));
    // Just the finished file: nothing that was needed for the exchange stays in the folder.
    EXPECT_EQ(std::distance(files, std::filesystem::directory_iterator()), 1);
}

// Three files, of which some can't be found again.
TEST_F(Backup, WhatNoVolumeHoldsFailsIt) {
    // The files have the numbers 1 to 3. Stretches may overlap, as 1-2 and 2-3 do, and come in any
    // order; a number that no stretch covers is a lost file. The stretch 3-7 reaches beyond the
    // last file and still leaves 1 and 2 uncovered.
    const struct {
        std::vector<std::string> stretches;
        const char *status, *told;
    } cases[] = {
        {{"FirstIndex=1 LastIndex=2", "FirstIndex=2 LastIndex=3"}, "T", "Backup OK"},
        {{"FirstIndex=1 LastIndex=2"}, "f", "No Volume holds the data of 1 of its files: /home/3\n"},
        {{"FirstIndex=3 LastIndex=3", "FirstIndex=1 LastIndex=1"}, "f", "of 1 of its files: /home/2\n"},
        {{"FirstIndex=3 LastIndex=7"}, "f", "of 2 of its files: /home/1, /home/2\n"},
        {{}, "f", "its 3 files lie neither on a Volume nor in a bucket.\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.told);
        begin();
        stretches = c.stretches;
        const std::string JobId = std::to_string(run("Nightly"));
        EXPECT_EQ(sql("SELECT JobStatus FROM Job WHERE JobId=" + JobId), c.status + "\n"s);
        EXPECT_THAT(told(), HasSubstr(c.told));
    }
}

TEST_F(Backup, ItsRowLearnsOfTheEndOnceTheCatalogTakesIt) {
    // Shortens a wait from its usual length to a second. The variable is global, so the old value
    // goes back at the end for the tests that follow.
    const int usual = std::exchange(late_record_seconds, 1);
    // Without the table the director can't write down how the job ended.
    before_end = [&] { sql("RENAME TABLE Job TO Gone"); };
    uint32_t JobId = run("Nightly");
    sql("RENAME TABLE Gone TO Job");
    // True while the director still holds a record of some job. The walk has to be ended as well,
    // even though only its first step is of interest.
    auto a_record_lives = [] {
        JCR* jcr = jcr_walk_start();
        jcr_walk_end(jcr);
        return jcr != nullptr;
    };
    // Gives the job at least 30 seconds to write its end to the table, which is back by now, and
    // to give up its record.
    for (int i = 0; i < 30000 && a_record_lives(); i++) usleep(1000);
    EXPECT_BAD_END(JobId, AnyOf("E\t1\n", "f\t1\n"), "*** Backup Error ***");
    late_record_seconds = usual;
}

TEST_F(Backup, ItsEndWaitsForNoBootstrapProgram) {
    const int usual = std::exchange(bootstrap_program_seconds, 1);
    run("Stuck");
    // The data is stored, so a bootstrap that couldn't be delivered costs the job a warning and no
    // more.
    EXPECT_EQ(sql("SELECT JobStatus FROM Job"), "W\n");
    EXPECT_THAT(told(), HasSubstr("|sleep 3600: ERR=the program has not ended within 1 seconds\n"));
    bootstrap_program_seconds = usual;

    begin();
    // Opening a pipe for writing normally blocks until somebody reads. The error expected below is
    // what an open that doesn't wait gets instead.
    const std::string pipe = getenv("BOOTSTRAPS") + "/Nightly.bsr"s; // that nobody reads
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    run("Nightly");
    EXPECT_THAT(told(), HasSubstr(pipe + ": ERR=No such device or address\n"));
    std::filesystem::remove(pipe);
}

TEST_F(Backup, AnAccurateOneSendsWhatItBuildsOn) {
    EXPECT_EQ(run("Checked"), 1u);
    EXPECT_THAT(sent_to_client, Not(Contains(HasSubstr("accurate")))); // a Full builds on nothing
    // Gives one file a checksum, so that the list below shows a file with one and a file without.
    sql("UPDATE File SET MD5='digest' WHERE FileIndex=2");
    begin();
    DirJcr* jcr = new_job("Checked");
    jcr->setJobLevel(L_INCREMENTAL);
    EXPECT_EQ(run_job(jcr), 2u);
    free_jcr(jcr);
    wait_for_daemons();
    EXPECT_EQ(sql("SELECT JobStatus,Level FROM Job WHERE JobId=2"), "T\tI\n") << told();
    auto list = std::find(sent_to_client.begin(), sent_to_client.end(), "accurate files=3\n");
    // The heading, three files and the backup command make five. The count is also what stops the
    // test if the list wasn't found, before its entries are used.
    ASSERT_EQ(sent_to_client.end() - list, 5);
    // Name, attributes, checksum and a 0, with null bytes between them; the checksum is empty
    // here. The closing 0 is a separate literal so that it doesn't become part of the escape
    // before it.
    EXPECT_EQ(list[1], "/home/1\0A B C\0\0"
                       "0"s);
    EXPECT_EQ(list[2], "/home/2\0A B C\0digest\0"
                       "0"s);
}

// A migration that ends in this moment would otherwise purge files of which the client is still to learn. When they are gone
// from its disk, nobody would notice, and a restore would bring them back.
TEST_F(Backup, WhatAnAccurateOneBuildsOnIsHeldUntilTheClientKnowsIt) {
    ASSERT_EQ(run("Checked"), 1u);
    // 100,000 files with 200 characters of attributes make some 20 million bytes, more than the
    // buffers between director and client take. The numbers come from a sequence table of MariaDB.
    sql("INSERT INTO File (FileIndex,JobId,PathId,FilenameId,LStat,MD5) SELECT 3+seq,1,1000+seq,1,REPEAT('A',200),'0' "
        "FROM seq_1_to_100000; INSERT INTO Path (PathId,Path) SELECT 1000+seq,CONCAT('/home/',seq,'/') FROM "
        "seq_1_to_100000");
    begin();
    // Starts as true, so the test also fails if the hook is never reached.
    bool may_purge = true;
    // Tried from the client's thread while the director is still sending: the lock must be taken
    // then, or a purge could go ahead.
    at_list = [&] { may_purge = clients_lists.try_lock(); }; // no socket takes the whole list
    DirJcr* jcr = new_job("Checked");
    jcr->setJobLevel(L_INCREMENTAL);
    ASSERT_EQ(run_job(jcr), 2u);
    free_jcr(jcr);
    wait_for_daemons();
    EXPECT_FALSE(may_purge);
    // The whole list has arrived, so the hold didn't come from a transfer that broke off.
    EXPECT_GT(sent_to_client.size(), 100'000u);
}

TEST_F(Backup, TheStorageDaemonMayCallTheClient) {
    EXPECT_EQ(run("Called"), 1u);
    EXPECT_EQ(sql("SELECT JobStatus FROM Job"), "T\n") << told();
    // No port to connect to: the client has to wait for the storage daemon's call.
    EXPECT_THAT(sent_to_client, Contains("storage address=127.0.0.1 port=0 ssl=0\n"));
    EXPECT_THAT(sent_to_client, Contains(HasSubstr("setbandwidth=1048576 Job=Called.")));
    begin();
    // This client introduces itself with a level that doesn't know such calls. The job must end
    // with a clear message instead of waiting for a connection that won't come.
    daemons->file.welcome = "2000 OK Hello 4\n";
    uint32_t JobId = run("Called");
    EXPECT_BAD_END(JobId, "f\t1\n", "*** Backup Error ***");
    EXPECT_THAT(told(), HasSubstr("The File daemon does not support SDCallsClient.\n"));
}

TEST_F(Backup, AClientThatHangsWhileItsStorageDaemonDiesIsGivenUp) {
    const int32_t usual = FDConnectTimeout;
    // The limit is global; it is cut to a second for this test and put back at the end.
    FDConnectTimeout = 1;
    init_jcr_subsystem(1);
    // The client stays connected and says nothing, while the storage daemon is gone. Nothing more
    // will arrive, so only the passing of time can end the job.
    daemons->file.set_fault(Fault::hang, "end");
    daemons->storage.set_fault(Fault::vanish, "end");
    uint32_t JobId = run("Nightly");
    EXPECT_BAD_END(JobId, AnyOf("E\t1\n", "f\t1\n"), "*** Backup Error ***");
    FDConnectTimeout = usual;
}

TEST_F(Backup, ACancelledOneEndsWhateverItsDaemonsDo) {
    struct Case {
        ScriptedDaemon* daemon;
        const char* at;
    };
    for (const Case& c : {Case{&daemons->file, "level"}, Case{&daemons->file, "end"}, Case{&daemons->storage, "<-1>"},
                          Case{&daemons->storage, "end"}}) {
        SCOPED_TRACE(c.at);
        begin();
        // A daemon that hangs neither answers nor hangs up, so the job can't end by itself and the
        // cancel has to do it.
        c.daemon->set_fault(Fault::hang, c.at);
        DirJcr* jcr = new_job("Nightly");
        uint32_t JobId = run_job(jcr);
        // The cancel must fall into the moment when the job is stuck at this point, so the test
        // waits up to a minute or more for the daemon to get there.
        for (int i = 0; i < 60000 && !c.daemon->reached; i++) usleep(1000);
        EXPECT_TRUE(c.daemon->reached.exchange(false));
        cancel_job(nullptr, jcr);
        free_jcr(jcr);
        wait_for_daemons();
        EXPECT_BAD_END(JobId, "A\t1\n", "Backup Canceled");
    }
}

TEST_F(Backup, ACancelledOneDoesntWaitForADaemonThatIsToBeTold) {
    for (ScriptedDaemon* daemon : {&daemons->file, &daemons->storage}) {
        begin();
        daemon->set_fault(Fault::hang, "end");
        Flag ended;
        // The daemon holds back its part of the cancel until the test has seen the job end. If the
        // job waited for that in turn, neither would get further and this wait would fail.
        daemon->cancel = [&] { EXPECT_TRUE(ended.wait()); };
        DirJcr* jcr = new_job("Nightly");
        uint32_t JobId = run_job(jcr);
        for (int i = 0; i < 20000 && !daemon->reached; i++) usleep(1000);
        EXPECT_TRUE(daemon->reached.exchange(false));
        cancel_job_later(jcr);
        // Looks for the closing report while the daemon is still held back. The order is the point
        // of the test: the job ends first, then the daemon is let go.
        for (int i = 0; i < 12000 && told().find("Backup Canceled") == std::string::npos; i++) usleep(1000);
        EXPECT_BAD_END(JobId, "A\t1\n", "Backup Canceled");
        ended.set();
        free_jcr(jcr);
        // The hook refers to ended, which goes out of scope with this round, so the daemons have
        // to be through with it first.
        wait_for_daemons();
        // Puts a hook in place that no longer refers to the variable of this round.
        daemon->cancel = [this] { daemons->sent.set(); };
    }
}

} // namespace
