// Which backups copies and migrations find, night after night.
#include "../console/catalog_rows.h"
#include "job_fixture.h"
#include "lib/messages/deliver.h"

namespace {

// Short and Archive both keep volumes for 5 days, but Archive does not prune by itself, which is
// the difference between CopyYoung and CopyAll. With one spawned job at most, the remaining
// candidates have to be left over and reported.
constexpr char JOBS[] = R"(
Pool { Name = Small; Pool Type = Backup; Migration High Bytes = 1; Migration Low Bytes = 250 }
JobDefs { Name = Full; Client = local; FileSet = Etc; Storage = Wide; Pool = Small; Messages = Standard }
Job { Name = MoveOldest; Type = Migrate; Selection Type = OldestVolume; JobDefs = Full; AgentType = file_system }
Job { Name = MoveSmallest; Type = Migrate; Selection Type = SmallestVolume; JobDefs = Full; AgentType = file_system }
Job { Name = CopyOldest; Type = Copy; Selection Type = OldestVolume; JobDefs = Full; AgentType = file_system }
Pool { Name = Short; Pool Type = Backup; Volume Retention = 5 days }
Pool { Name = Archive; Pool Type = Backup; Volume Retention = 5 days; Auto Prune = no }
Job { Name = CopyYoung; Type = Copy; Selection Type = PoolUncopiedJobs; JobDefs = Full; AgentType = file_system; Next Pool = Short
  Maximum Spawned Jobs = 1 }
Job { Name = CopyAll; Type = Copy; Selection Type = PoolUncopiedJobs; JobDefs = Full; AgentType = file_system; Next Pool = Archive
  Maximum Spawned Jobs = 1 }
Job { Name = CopyOccupied; Type = Copy; Selection Type = PoolOccupancy; JobDefs = Full; AgentType = file_system }
)";

class MacSelect : public JobLifeTest {
protected:
    MacSelect() : JobLifeTest(JOBS) {
        sql(BASE_ROWS);
        // The Jobs read from the pool Small, so the catalog must have a pool of that name; the
        // rows inserted before know it by another one.
        sql("UPDATE Pool SET Name=IF(PoolId=1,'Small','Next')");
    }

    // The JobId that the Job takes; 0: it finds nothing.
    JobId_t choose(const char* name) {
        DirJcr* jcr = new_job(name);
        EXPECT_TRUE(connect_catalog(jcr));
        jcr->rpool = jcr->pool;
        const int found = getJob_to_migrate(jcr);
        const JobId_t JobId = jcr->previous_jr.JobId;
        // The return value and the JobId must agree: 1 with a JobId, 0 without. The JobId is
        // copied out above because the record is freed next.
        EXPECT_EQ(found, JobId != 0);
        free_jcr(jcr);
        return JobId;
    }
};

TEST_F(MacSelect, EachNightTheNextVolumeHasItsTurn) {
    // Each list is a series of nights, one JobId for each; the 0 at its end says that nothing is
    // left to do.
    const struct {
        const char* job;
        std::vector<JobId_t> taken;
    } cases[] = {{"MoveOldest", {1, 2, 3, 0}},
                 {"MoveSmallest", {3, 2, 1, 0}},
                 {"CopyOldest", {1, 2, 3, 0}},
                 {"CopyOccupied", {1, 2, 3, 0}}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.job);
        // The cases use the same ids, so each begins with empty tables.
        sql("DELETE FROM Job; DELETE FROM Media; DELETE FROM JobMedia; DELETE FROM PathVisibility");
        // Volume and job of the same number belong together, and the ages are 9, 8 and 7 days, so
        // number 1 is the oldest.
        for (int id : {1, 2, 3}) {
            sql(volume_row(id, "Full", 10 - id));
            sql(job_rows({{id, "BFT", 10 - id, 1, 1, id, 1, "JobBytes=100"}}));
        }
        // Sets the sizes one byte apart. Volume 3 becomes the smallest, which is why MoveSmallest
        // goes through the volumes in the opposite order.
        sql("UPDATE Media SET VolBytes=VolBytes-MediaId");
        for (JobId_t JobId : c.taken) {
            EXPECT_EQ(choose(c.job), JobId);
            const std::string id = std::to_string(JobId);
            // Records what a finished night leaves behind. A migrated job changes its type to 'M';
            // a copied one stays as it is and gets a second row of type 'C' that names it as
            // PriorJobId. Without this the next night would choose the same job again.
            sql(*c.job == 'M' ? "UPDATE Job SET Type='M' WHERE JobId=" + id
                              : "INSERT INTO Job (Job, Name, Type, Level, JobStatus, PriorJobId) SELECT JobId, Name, "
                                "'C', Level, 'T', JobId FROM Job WHERE JobId=" +
                                    id);
        }
    }
}

// A copy is as old as its backup: its volume would give it up as soon as another one needs room, and the next run makes it anew.
TEST_F(MacSelect, NoCopyIsMadeThatWouldHaveExpiredAndWhatIsLeftForLaterIsTold) {
    // Static, because the callback is a plain function pointer and its lambda cannot capture a
    // local variable.
    static std::string told;
    register_message_callback([](int, const char* text) { told += text; });
    sql(volume_row(1, "Full", 1));
    // The jobs 1 to 5 are 8, 6, 4, 2 and 0 days old.
    for (int id : {1, 2, 3, 4, 5}) sql(job_rows({{id, "BFT", 10 - 2 * id, 1, 1, 1, 1}}));
    // With 5 days of retention, jobs 3, 4 and 5 are young enough for Short: one is taken and 2 are
    // left. Archive takes jobs of any age, so of five 4 are left.
    const struct {
        const char *job, *left;
    } cases[] = {{"CopyYoung", "2 JobIds are left for the next run"},
                 {"CopyAll", "4 JobIds are left for the next run"}};
    for (const auto& c : cases) {
        told.clear();
        EXPECT_EQ(choose(c.job), 5u);
        EXPECT_NE(told.find(c.left), std::string::npos) << told;
    }
    // What remains is 8 and 6 days old. That is too old for Short, while for Archive the younger
    // of the two is taken.
    sql("DELETE FROM Job WHERE JobId>2");
    EXPECT_EQ(choose("CopyYoung"), 0u);
    EXPECT_EQ(choose("CopyAll"), 2u);
    register_message_callback(nullptr);
}

} // namespace
