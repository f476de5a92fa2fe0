// Jobs from their start to their row in a real catalog. Admin jobs need no daemon, so everything that jobs have in
// common is at work here: set-up, queue, job thread, scripts, limits, end record.
#include <filesystem>
#include <fstream>

#include <gmock/gmock.h>

#include "job_fixture.h"
#include "lib/process/plugin.h"

namespace {

// The scripts of the first two failing Jobs differ in their moment: BadScript fails before the
// work, BadEnd after it. OUT is left for the shell to expand, so a test chooses the file. The
// first script creates it with > and the second appends with >>, which leaves one line from each.
constexpr char JOBS[] = R"(
Job { Name = Plain; Type = Admin; JobDefs = Common; AgentType = file_system }
Job { Name = Scripts; Type = Admin; JobDefs = Common; AgentType = file_system
  Run Before Job = "/bin/sh -c 'echo %n %x %C >$OUT'"
  Run After Job = "/bin/sh -c 'echo %e >>$OUT'" }
Job { Name = BadScript; Type = Admin; JobDefs = Common; AgentType = file_system; Run Before Job = "/bin/false" }
Job { Name = BadEnd; Type = Admin; JobDefs = Common; AgentType = file_system; Run After Job = "/bin/false" }
Job { Name = Impatient; Type = Admin; JobDefs = Common; AgentType = file_system; Max Start Delay = 5 }
Job { Name = Check; Type = Verify; Level = Catalog; JobDefs = Common; AgentType = file_system }
Job { Name = Alone; Type = Admin; Allow Duplicate Jobs = no; JobDefs = Common; AgentType = file_system }
)";

class JobLife : public JobLifeTest {
protected:
    JobLife() : JobLifeTest(JOBS) {}
};

TEST_F(JobLife, RunsItsScriptsAndEndsWell) {
    std::string output = file_.folder + "/output";
    // Must be set before the run, since the shells of the scripts inherit it from this process.
    setenv("OUT", output.c_str(), 1);
    uint32_t JobId = run("Scripts");
    // The query has no condition, so it also shows that the run left exactly one row.
    EXPECT_EQ(sql("SELECT JobId, Type, Level, JobStatus, JobErrors FROM Job"),
              std::to_string(JobId) + "\tD\t \tT\t0\n");
    std::ifstream lines(output);
    std::string first, second;
    std::getline(lines, first);
    std::getline(lines, second);
    EXPECT_EQ(first, "Scripts no no");
    EXPECT_EQ(second, "OK");
}

TEST_F(JobLife, AFailureIsStoredAsOne) {
    EXPECT_NE(run("BadScript"), 0u);
    // Either status counts as a failure here; what matters is that the end is recorded too.
    EXPECT_THAT(status("BadScript"), testing::AnyOf("E\t1\n", "f\t1\n"));
    EXPECT_NE(run("BadEnd"), 0u);
    EXPECT_EQ(status("BadEnd"), "E\t1\n") << "though it ended well before its last script";
    // Sixty seconds behind its time, against a Max Start Delay of 5, so the job is cancelled
    // instead of run.
    EXPECT_NE(run("Impatient", 60), 0u);
    EXPECT_EQ(status("Impatient"), "A\t1\n");
    EXPECT_NE(run("Check"), 0u);
    EXPECT_EQ(status("Check"), "f\t1\n") << "there is no earlier job to compare with";
}

// The later job is the one that gives way, and it still gets its row with an end. After the first
// is cancelled as well, two rows have the status A.
TEST_F(JobLife, ADuplicateGivesWay) {
    DirJcr* first = new_job("Alone");
    // An hour ahead, so the first is still waiting when the second arrives.
    first->sched_time += 3600;
    ASSERT_NE(run_job(first), 0u);
    DirJcr* second = new_job("Alone");
    run_job(second);
    EXPECT_TRUE(second->is_JobStatus(JS_CANCELED));
    free_jcr(second);
    cancel_job(nullptr, first);
    free_jcr(first);
    wait_for_all();
    EXPECT_EQ(sql("SELECT JobStatus, COUNT(*) FROM Job WHERE EndTime IS NOT NULL GROUP BY JobStatus"), "A\t2\n");
    // One that has ended is no duplicate, even while somebody still looks at its record.
    DirJcr* ended = new_job("Alone");
    run_job(ended);
    // Waits until only the test's own use is left: the job is over, but its record still exists
    // and could be taken for a duplicate.
    for (int i = 0; i < 60000 && ended->use_count() > 1; i++) usleep(1000);
    DirJcr* next = new_job("Alone");
    EXPECT_NE(run_job(next), 0u);
    free_jcr(next);
    free_jcr(ended);
}

// Neither job is run. Both records get their numbers first and are then checked in turn, so each
// check can see the other job. The one with JobId 1 is cancelled and the one with 2 stays; if both
// checks cancelled their job, none would run.
TEST_F(JobLife, OfTwoDuplicatesThatStartAtOnceOneRuns) {
    DirJcr* jobs[] = {new_job("Alone"), new_job("Alone")};
    for (uint32_t id : {1, 2}) jobs[id - 1]->JobId = id;
    for (DirJcr* jcr : jobs) allow_duplicate_job(jcr);
    EXPECT_TRUE(jobs[0]->is_job_canceled());
    EXPECT_FALSE(jobs[1]->is_job_canceled());
    for (DirJcr* jcr : jobs) {
        jcr->JobId = 0;
        free_jcr(jcr);
    }
}

TEST_F(JobLife, PluginsFollowAJobAndMayEndIt) {
    std::string log = file_.folder + "/events";
    setenv("WATCHER_LOG", log.c_str(), 1);
    setenv("WATCHER_REFUSES", "Alone", 1);
    load_dir_plugins((std::filesystem::read_symlink("/proc/self/exe").parent_path() / "plugins/director").c_str());
    ASSERT_TRUE(bplugin_list);
    EXPECT_EQ(run("Plain"), 1u);
    // The plug-in refuses this one at its first event, so run_job returns 0, though the job has a
    // row with its failure and its end.
    EXPECT_EQ(run("Alone"), 0u);
    EXPECT_EQ(status("Alone"), "f\t1\n");
    unload_plugins();
    std::ifstream lines(log);
    std::string events;
    int freed = 0; // a job's own is freed after others have seen its end
    for (std::string line; std::getline(lines, line);) {
        if (line == "freed")
            freed++;
        else
            events += line + "\n";
    }
    // Plain passes through the events 1, 3, 4 and 2 in this order, while Alone gets no further
    // than 1. The lines "freed" are counted apart, one for each job, because their place among the
    // others may vary.
    EXPECT_EQ(events, "1 Plain 1 Wide\n3 Plain 1 Wide\n4 Plain 1 Wide\n2 Plain 1 Wide\n1 Alone 2 Wide\n");
    EXPECT_EQ(freed, 2);
}

} // namespace
