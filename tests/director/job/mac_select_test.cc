// Which backups copies and migrations find, night after night.
#include "../console/catalog_rows.h"
#include "job_fixture.h"

namespace {

constexpr char JOBS[] = R"(
Pool { Name = Small; Pool Type = Backup; Migration High Bytes = 1; Migration Low Bytes = 250 }
JobDefs { Name = Full; Client = local; FileSet = Etc; Storage = Wide; Pool = Small; Messages = Standard }
Job { Name = MoveOldest; Type = Migrate; Selection Type = OldestVolume; JobDefs = Full; AgentType = file_system }
Job { Name = MoveSmallest; Type = Migrate; Selection Type = SmallestVolume; JobDefs = Full; AgentType = file_system }
Job { Name = CopyOldest; Type = Copy; Selection Type = OldestVolume; JobDefs = Full; AgentType = file_system }
Job { Name = CopyOccupied; Type = Copy; Selection Type = PoolOccupancy; JobDefs = Full; AgentType = file_system }
)";

class MacSelect : public JobLifeTest {
protected:
    MacSelect() : JobLifeTest(JOBS) {
        sql(BASE_ROWS);
        sql("UPDATE Pool SET Name=IF(PoolId=1,'Small','Next')");
    }

    // The JobId that the Job takes; 0: it finds nothing.
    JobId_t choose(const char* name) {
        DirJcr* jcr = new_job(name);
        EXPECT_TRUE(connect_catalog(jcr));
        jcr->rpool = jcr->pool;
        const int found = getJob_to_migrate(jcr);
        const JobId_t JobId = jcr->previous_jr.JobId;
        EXPECT_EQ(found, JobId != 0);
        free_jcr(jcr);
        return JobId;
    }
};

TEST_F(MacSelect, EachNightTheNextVolumeHasItsTurn) {
    const struct {
        const char* job;
        std::vector<JobId_t> taken;
    } cases[] = {{"MoveOldest", {1, 2, 3, 0}},
                 {"MoveSmallest", {3, 2, 1, 0}},
                 {"CopyOldest", {1, 2, 3, 0}},
                 {"CopyOccupied", {1, 2, 3, 0}}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.job);
        sql("DELETE FROM Job; DELETE FROM Media; DELETE FROM JobMedia; DELETE FROM PathVisibility");
        for (int id : {1, 2, 3}) {
            sql(volume_row(id, "Full", 10 - id));
            sql(job_rows({{id, "BFT", 10 - id, 1, 1, id, 1, "JobBytes=100"}}));
        }
        sql("UPDATE Media SET VolBytes=VolBytes-MediaId");
        for (JobId_t JobId : c.taken) {
            EXPECT_EQ(choose(c.job), JobId);
            const std::string id = std::to_string(JobId);
            sql(*c.job == 'M' ? "UPDATE Job SET Type='M' WHERE JobId=" + id
                              : "INSERT INTO Job (Job, Name, Type, Level, JobStatus, PriorJobId) SELECT JobId, Name, "
                                "'C', Level, 'T', JobId FROM Job WHERE JobId=" +
                                    id);
        }
    }
}

} // namespace
