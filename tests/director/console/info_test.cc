// Commands that show: list, show, status, the dot commands and queries, for a console that may see everything and for
// one that may not.
#include "director/console/command_session.h"

#include <filesystem>

#include "director/console/daemon_talk.h"
#include "director/console/reports/next_run.h"
#include "director/job/daemon_links.h"

using testing::HasSubstr;
using testing::Not;

namespace {

// Often is what the limited console may see, together with its client, pool and file set; beta,
// Secret and Rare lie outside. The Run line of Hourly names the pool Secret, but the Full Backup
// Pool of the job takes precedence over it.
constexpr char jobs[] = R"(
Schedule { Name = Hourly; Run = Full Pool=Secret hourly at 0:05 }
Schedule { Name = Monthly; Run = Level=Full Pool=Tapes lastday at 23:05 }
Job { Name = Often; JobDefs = Common; AgentType = file_system; Level = Full; Schedule = Hourly
  Full Backup Pool = Tapes }
Job { Name = Rare; JobDefs = Common; AgentType = file_system; Schedule = Monthly; Enabled = no }
Client { Name = beta; Address = 127.0.0.1; Password = betapw; Catalog = Main }
Pool { Name = Secret; Pool Type = Backup }
Console { Name = limited; Password = x; Job ACL = Often; Client ACL = alpha; Pool ACL = Tapes; Catalog ACL = *all*
  Command ACL = *all*; Storage ACL = *all*; FileSet ACL = Etc }
)";

// Fills the catalog in pairs: everything numbered 1 belongs to Often, alpha, Tapes and VolA,
// everything numbered 2 to Hidden, beta, Secret and VolX. A test that calls limit() must see the
// first half and nothing of the second, so each name tells where a line came from.
class Info : public CommandSession {
protected:
    Info() : CommandSession(jobs) {
        // The ids are given explicitly because the jobs, files and media rows below refer to them
        // by number.
        sql("INSERT INTO Pool (PoolId, Name, PoolType) VALUES (1, 'Tapes', 'Backup'), (2, 'Secret', 'Backup'); "
            "INSERT INTO Client (ClientId, Name) VALUES (1, 'alpha'), (2, 'beta'); "
            "INSERT INTO FileSet (FileSetId, FileSet, MD5) VALUES (1, 'Etc', 'a'); "
            "INSERT INTO Media SET MediaId=1, VolumeName='VolA', VolStatus='Append', MediaType='Disk', StorageId=8, "
            "PoolId=1, Enabled=1; "
            "INSERT INTO Media SET MediaId=2, VolumeName='VolX', VolStatus='Full', MediaType='Disk', PoolId=2");
        // Both jobs use the same file set, which the limited console may see, so it can't be the
        // file set that hides the second one. Hidden has no Job resource and exists in the catalog
        // alone.
        for (const char* job : {"JobId=1, Job='Often.1', Name='Often', ClientId=1, PoolId=1",
                                "JobId=2, Job='Hidden.1', Name='Hidden', ClientId=2, PoolId=2"}) {
            sql(std::string("INSERT INTO Job SET Type='B', Level='F', JobStatus='T', StartTime=NOW(), FileSetId=1, ") +
                job);
        }
        sql("INSERT INTO Path (PathId, Path) VALUES (9, '/etc/'); INSERT INTO Filename (FilenameId, Name) VALUES "
            "(8, 'one'), (9, 'two'); INSERT INTO File (FileIndex, JobId, PathId, FilenameId, LStat) VALUES "
            "(1, 1, 9, 8, ''), (1, 2, 9, 9, ''); INSERT INTO JobMedia (JobId, MediaId) VALUES (1, 1), (2, 2); "
            "INSERT INTO Log (JobId, Time, LogText) VALUES (1, NOW(), 'first'), (2, NOW(), 'second')");
        // The same number as in the row of VolA, which ties the volume to this resource when a
        // volume for a job is looked for.
        resource<STORE>(R_STORAGE, "Disk")->StorageId = 8;
    }
    // Stays in force until console_res is set back to null.
    void limit() { ua->console_res = resource<CONSOLE>(R_CONSOLE, "limited"); }
};

TEST_F(Info, ListsShowTheCatalog) {
    EXPECT_THAT(type("list jobs"), testing::AllOf(HasSubstr("| Often"), HasSubstr("| Hidden")));
    EXPECT_THAT(type("list jobs limit=1"), Not(HasSubstr("| Hidden")));
    EXPECT_THAT(type("llist jobid=2"), HasSubstr("Job: Hidden.1\n"));
    EXPECT_THAT(type("list files jobid=2"), testing::AllOf(HasSubstr("/etc/two"), HasSubstr("| Hidden")));
    // Without a job there is nothing to list, and the command stays silent instead of listing the
    // files of every job.
    EXPECT_EQ(type("list files"), "");
    EXPECT_THAT(type("list volume jobid=1"), HasSubstr("Jobid 1 used 1 Volume(s): VolA\n"));
    EXPECT_THAT(type("list media"), testing::AllOf(HasSubstr("Pool: Secret\n"), HasSubstr("VolX")));
    // A volume given by name is listed whatever the pool argument says; there is no pool x.
    EXPECT_THAT(type("list volume=VolX pool=x"), testing::AllOf(HasSubstr("VolX"), Not(HasSubstr("VolA"))));
    EXPECT_THAT(type("list joblog jobid=1"), HasSubstr("first"));
    // An unknown keyword is reported and skipped, and the words after it still count.
    EXPECT_THAT(type("list wrong clients"),
                testing::AllOf(HasSubstr("Unknown list keyword: wrong\n"), HasSubstr("beta")));
    // The value has to be looked up as a name. Pasted into the statement as it stands, its quotes
    // would make the condition true for every volume.
    EXPECT_THAT(type("list volume=\"' OR '1'='1\""), Not(HasSubstr("Vol")));
}

TEST_F(Info, ALimitedConsoleSeesOnlyItsPart) {
    limit();
    // The output of all commands goes into one string, so a foreign name fails the test whichever
    // command let it through.
    std::string all;
    for (const char* line : {"list jobs",
                             "llist jobs",
                             "list jobtotals",
                             "list jobid=2",
                             "list ujobid=Hidden.1",
                             "list files jobid=2",
                             "list joblog jobid=2",
                             "list jobmedia",
                             "list media",
                             "list pools",
                             "list clients",
                             "list volume=VolX",
                             "list volume jobid=2",
                             ".media",
                             ".jobs",
                             ".clients",
                             ".pools",
                             "show jobs",
                             "show clients",
                             "show pools",
                             ".defaults pool=Secret",
                             ".defaults job=Backup1",
                             "status dir",
                             ".status dir current"}) {
        all += type(line);
    }
    // Checked first because commands that showed nothing at all would pass the checks for foreign
    // names as well.
    for (const char* own : {"Often", "VolA", "Tapes", "alpha"}) EXPECT_THAT(all, HasSubstr(own));
    for (const char* other : {"Hidden", "/etc/two", "second", "VolX", "Secret", "beta", "Backup1"}) {
        EXPECT_THAT(all, Not(HasSubstr(other)));
    }
    EXPECT_THAT(all, Not(HasSubstr("-->   -->"))) << "something hidden has left its arrow";
}

TEST_F(Info, TheNextVolumeOfAJob) {
    // The pool is Tapes and not the Secret of the schedule, and VolA is the volume there that can
    // still be appended to.
    EXPECT_THAT(type("list nextvol job=Often"),
                HasSubstr("The next Volume to be used by Job \"Often\" (Pool=Tapes, Level=Full) will be VolA\n"));
    EXPECT_THAT(type("list nextvol job=Often days=0"), HasSubstr("Could not find next Volume for Job Often.\n"));
    // A number above 50 doesn't stop the command; it is reported and left out of account.
    EXPECT_THAT(type("list nextvol job=Often days=51"), HasSubstr("Ignoring invalid value for days. Max is 50.\n"));
    std::string status = type("status dir");
    EXPECT_THAT(status, HasSubstr("Often              VolA\n"));
    EXPECT_THAT(status, HasSubstr("No Jobs running.\n====\n"));
    EXPECT_THAT(status, Not(HasSubstr("Rare"))) << "a disabled Job isn't scheduled";
}

TEST_F(Info, TheLastDayOfAMonthIsFound) {
    JOB* job = resource<JOB>(R_JOB, "Rare");
    utime_t when = 0;
    // The last day of a month is at most 31 days away, so 32 days are enough to find it on
    // whichever day the test runs. The call puts the time of the run into when.
    ASSERT_NE(find_next_run(nullptr, job, when, 32), nullptr);
    time_t seconds = when;
    tm local;
    localtime_r(&seconds, &local);
    EXPECT_EQ(local.tm_hour * 100 + local.tm_min, 2305);
    // An hour after 23:05 it is 00:05 on the following day. If that day is the 1st, the run was on
    // the last day of its month, and the test needn't know how long the month is.
    seconds += 3600;
    localtime_r(&seconds, &local);
    EXPECT_EQ(local.tm_mday, 1);
    // Given a run, the search goes on with the lines after it, so even 400 days find nothing here.
    EXPECT_EQ(find_next_run(job->schedule->run, job, when, 400), nullptr) << "the schedule has one line";
}

TEST_F(Info, SchedulesDayByDay) {
    std::string report = type("status schedule job=Often days=3");
    EXPECT_THAT(report, HasSubstr("\nScheduled Jobs:\nLevel          Type     Pri  Scheduled          Job Name"));
    EXPECT_THAT(report, testing::ContainsRegex("Full +Backup +10 .* 00:05 +Often +Hourly\n(.*\n){2}====\n$"));
    // With no days to look at, the report leaves out its heading and says that there is nothing,
    // which is different from an empty table.
    EXPECT_THAT(type("status schedule days=0"), "No Scheduled Jobs.\n====\n");
    EXPECT_THAT(type("status schedule limit=1 time=nonsense"), HasSubstr("Ignoring invalid time.\n"));
}

TEST_F(Info, RunningAndFinishedJobs) {
    // A job built by hand: it gets its defaults and a name but is never started, so each state
    // below is set directly.
    JcrRef running(new_dir_jcr());
    DirJcr* jcr = dir(running.get());
    set_jcr_defaults(jcr, resource<JOB>(R_JOB, "Often"));
    jcr->set_job_name("Often.2023-12-21_13.45.07_03");
    // The comment is pool memory that the test allocates, so the test also gives it back, before
    // the job is released.
    jcr->comment = get_pool_memory(PM_NAME);
    pm_strcpy(jcr->comment, "a b");
    jcr->JobFiles = 1234;
    jcr->JobId = 5;
    jcr->setJobStatus(JS_RUNNING);
    // The report shortens the unique name to Often by dropping the date and time at its end, and
    // groups the digits of 1234.
    EXPECT_THAT(type("status dir"),
                HasSubstr("     5  Back Full      1,234         0  Often             is running\n"));
    jcr->SDJobStatus = JS_WAIT_FD;
    // The state of the storage daemon explains the wait in the readable report, while the short
    // form below still gives the director's own state, R.
    EXPECT_THAT(type("status dir"), HasSubstr("is waiting for Client alpha to connect to Storage Disk\n"));
    EXPECT_EQ(type(".status dir current"), "1000 OK .status\nJobId=5 JobStatus=R JobErrors=0\n");
    type(".api 1");
    // Under .api 1 the fields are separated by tabs and the full name is kept. The space in the
    // comment is sent as the byte 1, so the comment stays one word.
    EXPECT_THAT(type(".status dir running"), HasSubstr("     5\tFull  \tOften.2023-12-21_13.45.07_03\tis waiting for "
                                                       "Client alpha to connect to Storage Disk\ta\1b\n"));
    type(".api 0");
    // The space is replaced in a copy; the job's own comment must not change because somebody
    // asked for a status.
    EXPECT_STREQ(jcr->comment, "a b");
    jcr->setJobStatus(JS_FATAL_ERROR);
    free_and_null_pool_memory(jcr->comment);
    // Letting go of the last reference moves the job from the running list to the finished ones,
    // where the same numbers appear with its final status: Error in the table, f in the short
    // form.
    running.reset();
    EXPECT_THAT(type("status dir"), testing::ContainsRegex("     5  Full +1,234 +0   Error    .* Often\n\n====\n$"));
    EXPECT_EQ(type(".status dir last"), "1000 OK .status\nJobId=5 JobStatus=f JobErrors=0\n");
    EXPECT_EQ(type(".status dir"), "1900 Bad .status command, missing arguments.\n");
    EXPECT_FALSE(succeeded);
}

TEST_F(Info, DaemonsReportThroughTheDirector) {
    storage.answer("status", {"storage report\n"});
    client.answer("status", {"client report\n"});
    client.answer(".status", {"short report\n"});
    auto* beta = resource<CLIENT>(R_CLIENT, "beta");
    // Sends both clients to the same listener, so that "status all" gets an answer for beta too.
    beta->fdport = client.port;
    std::string report = type("status all");
    // The storage report is followed directly by the first client: File and Disk have the same
    // address, and a daemon that was asked once isn't asked again.
    EXPECT_THAT(report, HasSubstr("Connecting to Storage daemon File at 127.0.0.1:" + std::to_string(storage.port) +
                                  "\nstorage report\nConnecting to Client"));
    EXPECT_THAT(report, Not(HasSubstr("Storage daemon Disk"))) << "it is the same daemon";
    EXPECT_THAT(report, HasSubstr("client report\n"));
    type(".api 2 api_opts=o");
    // Drops what the client has received so far, so that the check below looks at the new
    // conversation.
    client.received();
    EXPECT_THAT(type(".status client=alpha running"), HasSubstr("short report\n"));
    // The api level and its options belong to the console session, but they are passed on so that
    // the daemon formats its answer the same way.
    EXPECT_THAT(client.received(), HasSubstr("\n.status running api=2 api_opts=o\n"));
    type(".api 0");
    limit();
    // The Storage ACL of this console is *all*, but its limits on jobs and clients are enough to
    // refuse the report.
    EXPECT_THAT(type("status storage=Disk"),
                HasSubstr("Restricted Client or Job does not permit access to  Storage daemons\n"));
}

TEST_F(Info, ADaemonThatIsFrozenIsGivenUpSoon) {
    start_watchdog();
    // Both limits go down to 1 so that the test needn't sit out the usual 15 and 60. They are
    // global, which is why the end of the test puts them back.
    operator_patience = 1;
    longest_report_pause = 1;
    storage.reply("status", {"storage report\n"}); // and nothing more
    // Here the report begins and then breaks off: the part that came is shown, followed by the
    // reason why there is no more.
    EXPECT_THAT(type("status storage=Disk"), HasSubstr("storage report\nStorage daemon has stopped answering.\n"));

    int frozen = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0); // takes connections and says nothing
    sockaddr_in address = {};
    socklen_t length = sizeof(address);
    // The system completes connections to a listening socket although nobody accepts them.
    // Connecting therefore succeeds, and it is the wait for the first answer that has to end.
    ASSERT_EQ(listen(frozen, 5), 0);
    getsockname(frozen, reinterpret_cast<sockaddr*>(&address), &length);
    resource<STORE>(R_STORAGE, "Disk")->sdport = ntohs(address.sin_port);
    EXPECT_THAT(type("status storage=Disk"), HasSubstr("Failed to connect to Storage daemon Disk.\n"));
    EXPECT_THAT(type("label storage=Disk volume=New pool=Tapes"), HasSubstr("Failed to connect to Storage daemon.\n"));
    EXPECT_THAT(type("unmount storage=Disk"), HasSubstr("Failed to connect to Storage daemon.\n"));
    close(frozen);
    stop_watchdog();
    operator_patience = 15;
    longest_report_pause = 60;
}

TEST_F(Info, ShowHidesPasswords) {
    std::string all = type("show all");
    for (const char* shown : {"Often", "beta", "Monthly"}) EXPECT_THAT(all, HasSubstr(shown));
    for (const char* secret : {"betapw", "alphapw", "changerpw", "dirpw"}) EXPECT_THAT(all, Not(HasSubstr(secret)));
    // The resource may hold a password in another form than the configuration has it, and that
    // form must not be shown either.
    EXPECT_THAT(all, Not(HasSubstr(resource<CLIENT>(R_CLIENT, "beta")->password)));
    EXPECT_EQ(type("show disabled"), "Disabled Jobs:\n   Rare\n");
    // One letter is enough to name the kind of resource, and a name after the = narrows the output
    // to that one.
    EXPECT_THAT(type("show p=Tapes"), testing::AllOf(HasSubstr("Tapes"), Not(HasSubstr("Secret"))));
    EXPECT_EQ(type("show jobs=Nobody"), "jobs resource Nobody not found.\n");
    EXPECT_EQ(type("show x"), "Resource x not found\n");
}

TEST_F(Info, DotCommandsAnswerPrograms) {
    // These names come from the configuration: the disabled Rare is among them, Hidden from the
    // catalog is not.
    EXPECT_EQ(type(".jobs"), "Backup1\nOften\nRare\n");
    EXPECT_EQ(type(".jobs type=b"), "");
    EXPECT_EQ(type(".levels restore"), "");
    EXPECT_THAT(type(".levels backup"), HasSubstr("Full\nBase\nIncremental\n"));
    // The fields arrive as separate messages without line ends and are simply joined here; where=
    // is sent although it is empty.
    EXPECT_THAT(type(".defaults job=Often"),
                HasSubstr("job=Oftenpool=Tapesmessages=Standardclient=alphastorage=Diskwhere=level=Fulltype=Backup"));
    EXPECT_THAT(type(".media"), HasSubstr("VolA\nVolX\n"));
    // Columns end with a tab, and NULL is written as *None*, so a program can tell it from an
    // empty text.
    EXPECT_THAT(type(".sql query=\"SELECT JobId, NULL FROM Job UNION SELECT NULL, 1\""),
                HasSubstr("1\t*None*\t2\t*None*\t"));
    EXPECT_THAT(type(".sql query=\"SELECT wrong\""), HasSubstr("Query failed: "));
    EXPECT_THAT(type(".backups client=alpha fileset=Etc"), HasSubstr("| 1 | alpha | F | "));
    // The quotes stay part of the name, no file set has that name, and so the request is refused.
    EXPECT_EQ(type(".backups client=alpha fileset=\"a' OR '1'='1\""),
              "Access to specified Client or FileSet not allowed.\n");
}

TEST_F(Info, ARestoreIsNotToldThatItNeedsNothingWhenTheCatalogFails) {
    // Makes every query on this table fail. The error must reach the answer, because an empty list
    // of JobIds would read as "nothing to restore".
    sql("RENAME TABLE FileSet TO Broken");
    for (const char* command : {".bvfs_get_jobids jobid=1", ".bvfs_get_jobids jobid=1 all"}) {
        EXPECT_THAT(type(command), HasSubstr("FileSet' doesn't exist")) << command;
    }
}

TEST_F(Info, CommandsGiveTheirMemoryBack) {
    storage.answer("autochanger slots", {"slots=2\n"});
    storage.answer("autochanger list ", {"1:VolA\n", "2:New\n"});
    uint32_t before = 0;
    for (int round = 0; round < 3; round++) {
        // Taken anew at the start of each round, so only the last one is measured; the first two
        // fill pools and other memory that is kept on purpose.
        before = sm_buffers;
        for (const char* line :
             {"list jobs files jobid=1 media", "list nextvol job=Often", "show all", "status dir",
              "status storage=Disk", "status storage=Changer slots drive=0", "query", ".media",
              "label storage=Changer barcodes drive=0 pool=Tapes", "relabel storage=Disk oldvolume=VolX",
              "setdebug level=0 client=alpha", "estimate job=Nobody", "var x", "list wrong"}) {
            type(line);
        }
    }
    // The last thread of a command may give back its memory a moment after the answer.
    for (int tries = 0; sm_buffers > before && tries < 500; tries++) usleep(20000);
    EXPECT_LE(sm_buffers, before);
}

// --- Queries --------------------------------------------------------------------------------------------------------

TEST_F(Info, TheFirstQueryNamesTheNewestBackupsThatHaveTheFile) {
    DIRECTOR* own = director_of(ua->jcr->config);
    // The resource owns this string, so the old one is freed and the new one is allocated the same
    // way.
    bfree(own->queryfile);
    own->queryfile =
        bstrdup((std::filesystem::read_symlink("/proc/self/exe").parent_path() / "../../../scripts/query.sql").c_str());
    // Job number n starts n days after 2024-01-01, so the 25 jobs run from January 2 to January
    // 26. FileIndex is seq<25, which is 1 for the first 24 and 0 for the last, where the file no
    // longer exists. The newest twenty of the others are numbers 5 to 24, January 6 to 25, and
    // number 4 on January 5 is cut off.
    sql("DELETE FROM Job; INSERT INTO Filename SET FilenameId=77,Name='sought'; INSERT INTO Path SET "
        "PathId=77,Path='/x/'; "
        "INSERT INTO Job (JobId,Job,Name,Type,Level,JobStatus,ClientId,StartTime) SELECT "
        "1000+seq,seq,'Often','B','F','T',"
        "(SELECT MIN(ClientId) FROM Client),'2024-01-01' + INTERVAL seq DAY FROM seq_1_to_25; "
        "INSERT INTO File (FileIndex,JobId,PathId,FilenameId,LStat) SELECT seq<25,1000+seq,77,77,'' FROM seq_1_to_25");
    const std::string output = type("query", {"1", "sought"});
    EXPECT_THAT(output, testing::AllOf(HasSubstr("2024-01-25"), HasSubstr("2024-01-06"), Not(HasSubstr("2024-01-05"))));
    EXPECT_THAT(output, Not(HasSubstr("2024-01-26"))) << "the file was gone";
}

TEST_F(Info, QueriesTakeAnswersAsValues) {
    DIRECTOR* own = director_of(ua->jcr->config);
    std::string file = std::string(own->workingdirectory) + "/query.sql";
    // A line with : starts a query and gives its title, # is a remark, * asks for a value, and !
    // prints the result as "name: value" lines. %1 and %2 are the answers in order, and %% stands
    // for a single %. The blank line inside the statement must not end it.
    std::ofstream(file) << ":First\nSELECT 1;\n"
                           ":Second  \n# remark\n*Name?\n*Number?\n"
                           "SELECT CONCAT('<%1>', '%%d', '<%1>') AS text,\n\n  JobId FROM Job WHERE JobId IN (%2);\n"
                           "!SELECT 'last' AS word\n";
    bfree(own->queryfile);
    own->queryfile = bstrdup(file.c_str());
    std::string output = type("query", {"2", "it's", "1"});
    EXPECT_THAT(output,
                HasSubstr("     1: First\n     2: Second\nChoose a query (1-2): <-27>Name? <-27>Number? <-27>"));
    // The quote in the answer arrives unchanged in both places where %1 stands between quotes, and
    // %%d has become %d.
    EXPECT_THAT(output, HasSubstr("<it's>%d<it's>"));
    EXPECT_THAT(output, HasSubstr("word: last\n"));
    for (const char* answer : {"1 OR 1=1", "1 2"}) {
        EXPECT_THAT(type("query", {"2", "x", answer}),
                    testing::AllOf(HasSubstr(" 1 |"), HasSubstr("word"), Not(HasSubstr("| 2"))))
            << "an answer outside quotes is a value too";
    }
    // A list of numbers remains a list, as IN needs it: here both jobs are found.
    EXPECT_THAT(type("query", {"2", "x", "1, 2"}), testing::AllOf(HasSubstr(" 1 |"), HasSubstr(" 2 |")));
    // The same path is written again, and the next query command reads the new text without a
    // reload.
    std::ofstream(file) << ":All\nSELECT Job.Name,VolumeName FROM Job JOIN JobMedia USING (JobId) JOIN Media USING "
                           "(MediaId);\nSELECT COUNT(*) AS stretches FROM JobMedia;\n";
    limit();
    // The limits hold inside the statements too. The count sees 1 of the 2 JobMedia rows, so even
    // a total doesn't reveal that there are others.
    EXPECT_THAT(type("query", {"1"}),
                testing::AllOf(HasSubstr("| Often | VolA"), HasSubstr(" 1 |"), Not(HasSubstr("VolX"))));
    ua->console_res = nullptr;
    // A statement is collected over several lines until its semicolon: "SELECT 41" and "+1 AS
    // sum;" give 42. The empty line leaves query mode in the middle of the second one, so the last
    // answer isn't taken as SQL.
    EXPECT_THAT(type("sqlquery", {"SELECT 41", "+1 AS sum;", "SELECT wrong", "", "unused"}),
                testing::AllOf(HasSubstr("42"), HasSubstr("Add to SQL query: <-27>End query mode.\n")));
}

} // namespace
