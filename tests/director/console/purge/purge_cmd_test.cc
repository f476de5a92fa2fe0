// The commands that remove data, as an operator types them: they take what is named, and a wrong name takes nothing.
#include "director/console/catalog_rows.h"
#include "director/console/console_fixture.h"
#include "director/job/daemon_links.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// Three job retentions meet here for client alpha. Tidy sets none and works with the client's 30
// days, Hourly has 2 days and Yearly has 365. The console limited may use client beta and pool
// Monthly, but neither client alpha nor pool Default.
constexpr char RESOURCES[] = R"(
Client { Name = alpha; Address = localhost; Password = fdpw; Catalog = Real; Job Retention = 30 days
  File Retention = 30 days }
Client { Name = beta; Address = localhost; Password = fdpw; Catalog = Real; Job Retention = 30 days }
Pool { Name = Monthly; Pool Type = Backup }
Job { Name = Tidy; Type = Admin; JobDefs = Common; AgentType = file_system; Client = alpha; Prune Jobs = yes }
Job { Name = Hourly; Type = Admin; JobDefs = Common; AgentType = file_system; Client = alpha; Prune Jobs = yes
  Job Retention = 2 days }
Job { Name = Yearly; Type = Backup; JobDefs = Common; AgentType = file_system; Client = alpha; Job Retention = 365 days }
Console { Name = limited; Password = x; JobACL = *all*; ClientACL = beta; StorageACL = *all*; PoolACL = Monthly
  FileSetACL = *all*; CatalogACL = *all*; CommandACL = *all* }
)";

// The storage daemon that the truncate command talks to.
std::vector<std::string> requests;
// Null until a test sets it, so a test whose command gets through to the daemon has to set it
// first. The daemon reads it anew for each request, which lets one test change the answer between
// two commands.
const char* reply;

// Each test types commands against the catalog rows that the constructor lays down, then reads the
// tables back through jobs(), volumes() or everything(). What a command prints is checked apart
// from what it has changed.
class PurgeCommands : public ConsoleTest {
protected:
    PurgeCommands() : ConsoleTest(RESOURCES) {
        // In a job row the third value is the age in days, the fourth the client and the last the
        // volume. So alpha owns jobs 1 and 2, both on Vol1, and beta owns job 3 on Vol2 and job 4
        // on Vol3. Only Vol2 has ActionOnPurge set, which the truncate test depends on.
        sql(BASE_ROWS + volume_row(1, "Full", 20) + volume_row(2, "Full", 20, "Enabled=1, ActionOnPurge=1") +
            volume_row(3, "Append", 1) +
            job_rows(
                {{1, "BFT", 99, 1, 1, 1}, {2, "BFT", 98, 1, 1, 1}, {3, "BFT", 98, 2, 1, 2}, {4, "BFT", 2, 2, 1, 3}}));
        // Puts Vol2 alone into pool Monthly, the one pool that the console limited may use.
        sql("UPDATE Media SET PoolId=2 WHERE MediaId=2");
        reinterpret_cast<STORE*>(GetResWithName(R_STORAGE, "File"))->StorageId = 1;
        // The vector is global and outlives a fixture. Requests of an earlier test would break the
        // checks that nothing was sent.
        requests.clear();
    }
    std::string jobs(const std::string& condition = "1") {
        // GROUP_CONCAT gives NULL when no row matches. COALESCE makes that an empty text, so that
        // "no jobs" compares equal to "".
        std::string ids = sql("SELECT COALESCE(GROUP_CONCAT(JobId ORDER BY JobId), '') FROM Job WHERE " + condition);
        // Takes off the newline that ends the output of sql().
        ids.pop_back();
        return ids;
    }
    std::string volumes() { return sql("SELECT GROUP_CONCAT(VolStatus ORDER BY MediaId) FROM Media"); }
    // A snapshot of the four tables as text. Comparing two of them shows any change to a row, also
    // one that no message tells of.
    std::string everything() {
        return sql("SELECT * FROM Job; SELECT * FROM File; SELECT * FROM JobMedia; SELECT * FROM Media");
    }
    void limit() { ua_->console_res = reinterpret_cast<CONSOLE*>(GetResWithName(R_CONSOLE, "limited")); }
};

} // namespace

// Stands in for the connection to a storage daemon: one end of a socket pair goes to the director,
// the other to a thread that plays the daemon. It is outside the unnamed namespace because the
// director's code has to link to it.
BSOCK* open_sd_bsock(UAContext* ua) {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    ua->jcr->store_bsock = init_bsock(nullptr, ends[0], "storage", "test", 0, nullptr);
    // The descriptor is copied into the thread, since the array is gone as soon as this function
    // returns. The thread owns that end and destroys it when recv() yields nothing more.
    std::thread([end = ends[1]] {
        BSOCK* daemon = init_bsock(nullptr, end, "director", "test", 0, nullptr);
        while (daemon->recv() > 0) {
            requests.push_back(daemon->msg);
            // A progress line goes ahead of the result, so the command has to read on to find the
            // line that decides. The signal after both ends the answer.
            daemon->fsend("3920 Labelling\n");
            daemon->fsend("%s", reply);
            daemon->signal(BNET_EOD);
        }
        daemon->destroy();
    }).detach();
    return ua->jcr->store_bsock;
}
// Closing the director's end is also what makes recv() in the daemon thread fail, so that its loop
// ends.
void close_sd_bsock(UAContext* ua) {
    ua->jcr->free_bsock(ua->jcr->store_bsock);
}

namespace {

TEST_F(PurgeCommands, AWrongNameChangesNothing) {
    std::string before = everything();
    // The names are unknown, empty, malformed or not given at all. "purge volume=Vol1 jobid="
    // mixes a good name with an empty one, and even then Vol1 has to stay as it is.
    for (const char* command : {
             "purge volume=Nope",
             "purge volume=",
             "purge volume=a/b",
             "purge volume pool=Default", // "*0" is no volume
             "purge files volume=Vol1",
             "purge files jobid=99",
             "purge files client=nobody",
             "purge jobs client=nobody",
             "purge jobs client=",
             "purge volume=Vol1 jobid=",
             "purge files",
             "prune volume=Nope yes",
             "prune volume= yes",
             "prune jobs client=nobody yes",
             "prune jobs client=alpha pool=Nope yes",
             "prune files client=alpha pool= yes",
             "prune volume expired limit=some yes",
             "prune volume expired pool=Nope yes",
             "prune stats yes",
             "truncate storage=File pool=Default volume=",
             "truncate storage=Nope allpools",
             "truncate storage=File pool=Nope",
             "truncate storage=File allpools mediatype=",
         }) {
        SCOPED_TRACE(command);
        // An operator's answers for another line, which must not be taken for a choice.
        std::string shown = type(command, {"*0", "1", "1", "yes"});
        EXPECT_EQ(everything(), before) << shown;
        // After the first failure the catalog may differ from the snapshot, and all later commands
        // would be blamed for it.
        if (HasFailure()) break;
    }
    EXPECT_TRUE(requests.empty());
}

TEST_F(PurgeCommands, PurgeTakesWhatIsNamed) {
    EXPECT_THAT(type("purge files jobid=2"), HasSubstr("This command can be DANGEROUS!!!"));
    EXPECT_EQ(jobs("PurgedFiles=1"), "2");
    EXPECT_THAT(type("purge jobs jobid=1"), HasSubstr("Nothing purged: "));
    // Alpha has jobs 1 and 2, but the records of job 2 went with the first command, so only one
    // job is counted.
    EXPECT_THAT(type("purge files client=alpha"),
                HasSubstr("Files for 1 Jobs for client \"alpha\" purged from Real catalog.\n"));
    EXPECT_EQ(jobs("PurgedFiles=1"), "1,2");
    EXPECT_THAT(type("purge jobs client=beta"), HasSubstr("2 Jobs for client beta purged from Real catalog.\n"));
    EXPECT_EQ(jobs(), "1,2");
    // Jobs 3 and 4 were the only ones on Vol2 and Vol3, yet purging by client leaves the status of
    // volumes alone.
    EXPECT_EQ(volumes(), "Full,Full,Append\n");
    // Job 4 has gone with client beta, so Vol3 counts 0 and still becomes Purged. Vol1 counts 2
    // for jobs 1 and 2.
    EXPECT_THAT(type("purge volume=Vol3 volume=Vol1"),
                AllOf(HasSubstr("0 File on Volume \"Vol3\" purged from catalog.\n"),
                      HasSubstr("2 Files on Volume \"Vol1\" purged from catalog.\n")));
    EXPECT_EQ(jobs(), "");
    EXPECT_EQ(volumes(), "Purged,Full,Purged\n");
}

TEST_F(PurgeCommands, AGapThatTheNextIncrementalWouldNotSeeIsTold) {
    const char* told = "Later backups of Job \"Nightly\" build on what is removed. The next one will be a Full.\n";
    sql(job_rows({{5, "BIT", 1, 2}, {6, "BIT", 1, 2}})); // on the Full of job 4, behind that of job 3
    EXPECT_THAT(type("delete jobid=6"), Not(HasSubstr(told))) << "the last one";
    EXPECT_THAT(type("delete jobid=3"), Not(HasSubstr(told))) << "the chain begins later";
    // Job 3 returns as an older Full below job 4. Once job 4 is gone, there is still a Full in the
    // catalog for an Incremental to build on, and the gap between them has to be told.
    sql(job_rows({{3, "BFT", 98, 2, 1, 2}}));
    EXPECT_THAT(type("delete volume=Vol3", {"no"}), Not(HasSubstr(told)));
    EXPECT_THAT(type("purge volume=Vol3"), HasSubstr(told));
    EXPECT_EQ(jobs(), "1,2,3,5");
    // This time job 4 lies on Vol1. Job 5 still builds on it, so deleting the job by its number
    // has to warn as well.
    sql(job_rows({{4, "BFT", 2, 2, 1, 1}}));
    EXPECT_THAT(type("delete jobid=4"), HasSubstr(told));
}

TEST_F(PurgeCommands, AccessListsHold) {
    limit();
    std::string before = everything();
    // Vol1 and its jobs are in pool Default and belong to alpha, both closed to this console.
    // Client beta is allowed, but not together with pool Default.
    for (const char* command : {"purge volume=Vol1", "purge jobs client=alpha", "prune volume=Vol1 yes",
                                "prune jobs client=alpha yes", "prune jobs client=beta pool=Default yes",
                                "prune volume expired pool=Default yes", "truncate storage=File pool=Default"}) {
        std::string shown = type(command, {"1", "1"});
        EXPECT_EQ(everything(), before) << command << shown;
    }
    type("prune volume expired yes");
    EXPECT_EQ(volumes(), "Full,Purged,Append\n"); // only the volume of the pool that it may use
}

TEST_F(PurgeCommands, PruneAsksForThePeriod) {
    EXPECT_THAT(type("prune jobs client=alpha", {"no"}), HasSubstr("The current Job retention period is: 1 month"));
    EXPECT_EQ(jobs(), "1,2,3,4");
    // The jobs of alpha are 99 and 98 days old, so a period of 100 days reaches neither.
    EXPECT_THAT(type("prune jobs client=alpha", {"mod", "100 days", "yes"}), HasSubstr("No Jobs found to prune.\n"));
    // The period typed at the prompt is written to the client resource in memory, which is why the
    // next command has to set 30 days again.
    EXPECT_EQ(reinterpret_cast<CLIENT*>(GetResWithName(R_CLIENT, "alpha"))->jobretention, 100 * 86400);
    type("prune jobs client=alpha", {"mod", "30 days", "yes"});
    // Job 1 goes. Job 2 is 98 days old and past the period too, but it stays as the newest backup
    // of alpha.
    EXPECT_EQ(jobs(), "2,3,4");
    type("prune", {"2", "1"}); // no client chosen
    EXPECT_EQ(jobs(), "2,3,4");
    type("prune volume=Vol1", {"mod", "1 year", "yes"});
    EXPECT_EQ(jobs(), "2,3,4");
    // Job 2 goes here, so the year entered for the volume before was not kept, and pruning a
    // volume doesn't spare the newest backup.
    type("prune volume=Vol1 yes");
    EXPECT_EQ(jobs(), "3,4");
    EXPECT_EQ(volumes(), "Purged,Full,Append\n");
    // Vol2 is next with job 3, which is 98 days old. Job 4 on Vol3 has only 2 days.
    type("prune expired volume limit=1 yes");
    EXPECT_EQ(volumes(), "Purged,Purged,Append\n");
    EXPECT_EQ(jobs(), "4");
    sql("UPDATE Media SET Enabled=2 WHERE MediaId=3");
    EXPECT_THAT(type("prune volume=Vol3 yes"), HasSubstr("Cannot prune Volume \"Vol3\" because it is archived.\n"));
}

TEST_F(PurgeCommands, AJobPrunesItsClientAfterwards) {
    // Makes job 4 ancient. It belongs to beta, so a job that prunes for alpha must still leave it.
    sql("UPDATE Job SET JobTDate=1 WHERE JobId=4");
    uint32_t JobId = run("Tidy");
    EXPECT_EQ(jobs(), "2,3,4," + std::to_string(JobId));
    EXPECT_EQ(status("Tidy"), "T\t1\n");
}

TEST_F(PurgeCommands, TheRetentionOfAJobIsForItsOwnJobs) {
    sql(job_rows({{5, "BFT", 97}, {6, "BFT", 50}, {7, "BFT", 1}}) +
        "UPDATE Job SET Name='Yearly' WHERE JobId=2; UPDATE Job SET Name='Hourly' WHERE JobId=5");
    run("Hourly");
    // Only job 5 has the name Hourly, and at 97 days it is beyond the 2 days. Job 6, with 50 days,
    // is under another name and stays.
    EXPECT_EQ(jobs("Type='B'"), "1,2,3,4,6,7");
    run("Tidy"); // with the client's thirty days
    // Jobs 1 and 6 are past thirty days. Job 2 is 98 days old but is now called Yearly, which
    // keeps its jobs for 365.
    EXPECT_EQ(jobs("Type='B'"), "2,3,4,7");
}

TEST_F(PurgeCommands, TruncateEmptiesPurgedVolumes) {
    reply = "3000 OK label. VolBytes=230 DVD=0 Volume=\"Vol2\" Device=\"Disk1\"\n";
    // No volume is purged yet, so there is nothing to truncate.
    EXPECT_THAT(type("truncate storage=File allpools"), HasSubstr("No Volumes found to perform truncate action.\n"));
    type("purge volume=Vol2 volume=Vol1");
    std::string shown = type("purge volume=Vol1 action=truncate storage=File allpools"); // it has no such action
    EXPECT_THAT(shown, Not(HasSubstr("DANGEROUS")));
    type("truncate storage=File allpools action=other");
    EXPECT_TRUE(requests.empty());
    EXPECT_THAT(type("truncate storage=File pool=Monthly drive=3"),
                AllOf(HasSubstr("3920 Labelling\n"), HasSubstr("The volume \"Vol2\" has been truncated\n")));
    // Stops the test if no request came, as the next line reads the first element.
    ASSERT_EQ(requests.size(), 1u);
    // The old and the new name are the same: the volume is labelled again in place. Vol1 is purged
    // too but has no ActionOnPurge.
    EXPECT_EQ(requests[0], "relabel Disk1 OldName=Vol2 NewName=Vol2 PoolName=Monthly MediaType=File Slot=0 drive=3\n");
    // The size of Vol2 is taken from VolBytes=230 in the reply.
    EXPECT_EQ(sql("SELECT VolBytes FROM Media"), "20000\n230\n20000\n");
    // Puts the old size back, so that a size written by the failing attempt would show.
    sql("UPDATE Media SET VolBytes=20000");
    reply = "3912 Failed to label Volume: ERR=full\n";
    EXPECT_THAT(type("truncate storage=File allpools"), HasSubstr("Unable to truncate volume \"Vol2\"\n"));
    EXPECT_EQ(sql("SELECT VolBytes FROM Media"), "20000\n20000\n20000\n");
}

} // namespace
