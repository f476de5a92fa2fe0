// What pruning and purging remove from a real catalog, and above all what must remain.
#include "director/console/catalog_session.h"

#include "director/console/purge/prune.h"

using testing::HasSubstr;

namespace {

constexpr utime_t DAY = 86400;

// Both periods of the client are 30 days, and tests that need another period set it on the job,
// the pool or the volume.
class Pruning : public CatalogSession {
protected:
    Pruning() { client_.jobretention = client_.fileretention = 30 * DAY; }
    // The jobs that a prune of the client leaves.
    std::string prune() {
        // The result is checked here so that a list of jobs that merely survived a failed prune
        // can't pass for a correct one.
        EXPECT_TRUE(prune_jobs_ex(&ua_, &client_, nullptr, nullptr, 'B')) << told;
        return jobs();
    }
};

TEST_F(Pruning, KeepsWhatRestoresTheNewestState) {
    // In the Oracle case jobs 3 and 4 are the newest pair of the same age and both stay, along
    // with 5 and 7 behind them. Jobs 1 and 2 are older than the pair, 6 failed, and 8 belongs to
    // another client. Among the verify jobs only 4 is kept, as the newest good one of its level: 3
    // is older and 5 failed.
    const struct {
        const char* what;
        std::vector<Row> rows;
        const char* left;
    } cases[] = {
        {"the newest chain stays, a Differential that another replaced goes",
         {{1, "BFT", 99},
          {2, "BIT", 98},
          {3, "BFT", 90},
          {4, "BDT", 80},
          {5, "BIT", 79},
          {6, "BDW", 70},
          {7, "BIT", 69},
          {8, "BIf", 68},
          {9, "BIT", 67}},
         "3,6,7,9"},
        {"a failed Full is no newer state", {{1, "BFT", 99}, {2, "BFf", 50}, {3, "BFA", 40}}, "1"},
        {"a new Full frees the old chain", {{1, "BFT", 99}, {2, "BIT", 98}, {3, "BFT", 2}}, "3"},
        {"file sets and clients each have a chain, and a file set keeps its name when it is redefined",
         {{1, "BFT", 99}, {2, "BFT", 98, 1, 2}, {3, "BFT", 97, 1, 3}, {4, "BFT", 96, 2}, {5, "BFT", 95, 2}},
         "2,3,4,5"},
        {"an empty Full replaces nothing",
         {{1, "BFT", 99}, {2, "BFT", 98}, {3, "BDT", 97}, {4, "BFT", 90, 1, 1, 0, 0}, {5, "BIT", 89}},
         "2,3,5"},
        {"nor does one on a disabled volume", {{1, "BFT", 99}, {2, "BFT", 98, 1, 1, 2}}, "1,2"},
        {"other jobs go when they are old, but for what a verify compares with",
         {{1, "RFT", 99},
          {2, "DFT", 99},
          {3, "VVT", 99},
          {4, "VVT", 98},
          {5, "VVf", 97},
          {6, "VCT", 96},
          {7, "gFT", 9},
          {8, "UFT", 99}},
         "4,7,8"},
        {"an Oracle server builds on its newest OracleFull, with its clone, and on all behind it",
         {{1, "BXT", 99},
          {2, "BZT", 98},
          {3, "BXT", 90},
          {4, "BXT", 90},
          {5, "BYT", 80},
          {6, "BZf", 79},
          {7, "BZW", 70},
          {8, "BZT", 69, 2}},
         "3,4,5,7,8"},
        {"a base job stays as long as a job that uses it",
         {{1, "BBT", 99, 1, 2}, {2, "BBT", 98, 1, 2}, {3, "BFT", 9, 1, 1, 1, 1, "HasBase=1"}},
         "1,3"},
    };
    add_volume(2, "Full", 0, "Enabled=0");
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        remove_jobs();
        add(c.rows);
        // In the first case this row names job 1 as well, yet 1 goes. Only in the last case is 1 a
        // base job and is job 3 marked with HasBase.
        sql("UPDATE BaseFiles SET BaseJobId=1 WHERE JobId=3");
        EXPECT_EQ(prune(), c.left);
        EXPECT_EQ(prune(), c.left);
    }
}

// A record that the registry knows as a running job.
class RunningJob {
public:
    // MediaId is the volume that the job has in use, with 0 for none. A list in restored turns it
    // into a restore that reads those jobs. JobIds comes from pool memory, which the callback
    // given to new_jcr gives back.
    explicit RunningJob(uint32_t JobId, DBId_t MediaId = 0, const char* restored = nullptr)
        : jcr_(new_jcr<DirJcr>([](JCR* jcr) { free_and_null_pool_memory(jcr->JobIds); })) {
        if (restored) {
            jcr_->setJobType(JT_RESTORE);
            jcr_->JobIds = get_pool_memory(PM_FNAME);
            pm_strcpy(jcr_->JobIds, restored);
        }
        jcr_->MediaId = MediaId;
        jcr_->JobId = JobId;
    }
    // The job ends with the scope of the object, so the tests open a block for as long as it
    // should run.
    ~RunningJob() { free_jcr(jcr_); }

private:
    DirJcr* jcr_;
};

TEST_F(Pruning, PeriodOfTheJobThePoolOrTheClient) {
    add({{1, "BFT", 50}, {2, "BFT", 40}, {3, "BFT", 20}, {4, "BFT", 5}, {5, "BFT", 4, 2}});
    JOB job{};
    POOL pool{};
    pool.hdr.name = const_cast<char*>("Default");
    // Without a client the call fails and removes nothing.
    EXPECT_FALSE(prune_jobs_ex(&ua_, nullptr, &pool, &job, 'B'));
    job.hdr.name = const_cast<char*>("Nightly");
    // Only job 1, at 50 days, is beyond 45. The client's 30 days would have taken job 2 as well,
    // so the job's own period has to win.
    job.JobRetention = 45 * DAY;
    EXPECT_TRUE(prune_jobs_ex(&ua_, &client_, &pool, &job, 'B'));
    EXPECT_EQ(jobs(), "2,3,4,5");
    EXPECT_THAT(told, HasSubstr("Pruned 1 Job for client alpha from catalog.\n"));
    // The same 45 days now come from the pool. Job 2, at 40 days, shows again that the client's
    // shorter period isn't used.
    pool.jobretention = 45 * DAY;
    EXPECT_TRUE(prune_jobs(&ua_, &client_, &pool, 'B'));
    EXPECT_EQ(jobs(), "2,3,4,5");
    // Once job 2 is in another pool, the ten days of this pool take job 3 at 20 days and leave 2
    // at 40. The client's period then removes 2, while 5 is another client's and stays.
    sql("UPDATE Job SET PoolId=2 WHERE JobId=2");
    pool.jobretention = 10 * DAY;
    EXPECT_TRUE(prune_jobs(&ua_, &client_, &pool, 'B'));
    EXPECT_EQ(jobs(), "2,4,5"); // only the pool's jobs
    EXPECT_EQ(prune(), "4,5");
}

// The clock was ahead when job 1 ran, and later ones had to come behind it. It was behind when job 5 ran. In doubt they stay.
TEST_F(Pruning, AWrongClockMakesNoBackupOld) {
    add({{1, "BFT", -40}, {2, "BFT", 50}, {3, "BFT", 40}, {4, "BFT", 5}, {5, "BFT", 99}});
    // Jobs 1 to 4 get a JobTDate 40 days ahead, and job 5 one of yesterday although it ended 99
    // days ago. Adding JobId keeps the order of the jobs distinct. Jobs 2 and 3 still count as old
    // by their end, 50 and 40 days back.
    sql("UPDATE Job SET StartTime=EndTime,JobTDate=UNIX_TIMESTAMP()+IF(JobId=5,-1,40)*86400+JobId");
    MEDIA_DBR mr = volume(1);
    del_ctx old;
    EXPECT_EQ(get_prune_list_for_volume(&ua_, &mr, &old), 2); // after ten days
    EXPECT_TRUE(prune_files(&ua_, &client_, nullptr));
    // Job 4 ended only five days ago, and 1 and 5 have one time that isn't old, so their files
    // stay.
    EXPECT_EQ(jobs("PurgedFiles=1"), "2,3");
    EXPECT_EQ(prune(), "1,4,5");
}

TEST_F(Pruning, ABrokenQuestionRemovesNothing) {
    add({{1, "BFT", 99}, {2, "BFT", 98}, {3, "BFT", 97, 1, 2}, {4, "VVT", 96}, {5, "VVT", 95}});
    const std::string all = "1,2,3,4,5";
    // Each step of the selection meets a table that isn't there.
    for (const char* table : {"Client", "FileSet", "Media", "JobMedia", "BaseFiles", "PathVisibility", "Log"}) {
        SCOPED_TRACE(table);
        told.clear();
        // Renaming the table makes the query that needs it fail. It gets its name back before the
        // checks, which read the catalog themselves.
        sql(std::string("RENAME TABLE ") + table + " TO Away");
        EXPECT_FALSE(prune_jobs_ex(&ua_, &client_, nullptr, nullptr, 'B'));
        sql(std::string("RENAME TABLE Away TO ") + table);
        EXPECT_THAT(told, HasSubstr(table));
        EXPECT_EQ(jobs(), all);
        // There is one File row for each job. Together with the flag below this shows that no job
        // was left half removed.
        EXPECT_EQ(sql("SELECT COUNT(*) FROM File"), "5\n");
        EXPECT_EQ(jobs("PurgedFiles=1"), "");
    }
    // The same jobs do lose some of their number once all tables are back, so the failures above
    // really had something to spare.
    EXPECT_EQ(prune(), "2,3,5");
}

TEST_F(Pruning, RunningJobsStay) {
    add({{1, "BFR", 99}, {2, "BFf", 99}});
    {
        RunningJob job(1);
        // Job 2 goes because it failed, and job 1 stays because it is registered as running.
        EXPECT_EQ(prune(), "1");
        // Pruning and purging by client pass over the running job and succeed. Purging it by
        // number is refused.
        EXPECT_TRUE(prune_files(&ua_, &client_, nullptr));
        EXPECT_TRUE(purge_jobs_from_client(&ua_, &client_));
        EXPECT_FALSE(purge_jobs_from_catalog(&ua_, "1"));
        EXPECT_EQ(jobs("PurgedFiles=0"), "1");
    }
    {
        RunningJob restore(7, 0, "2");
        // Job 2 was pruned in the block above and is added again as a good backup. It is long past
        // the volume's period, so only the restore that reads it keeps it.
        add({{2, "BFT", 99}});
        MEDIA_DBR mr = volume(1);
        EXPECT_FALSE(prune_volume(&ua_, &mr));
        EXPECT_EQ(jobs(), "2");
    }
    // Both jobs now count as failed and nothing runs, so neither has a claim to stay.
    sql("UPDATE Job SET JobStatus='f'");
    EXPECT_EQ(prune(), "");
}

TEST_F(Pruning, FilesOfOldJobs) {
    add({{1, "BFT", 99}, {2, "BFT", 98, 2}, {3, "BFT", 2}, {4, "BXT", 99}}); // rman still asks for the last one's
    EXPECT_TRUE(prune_files(&ua_, &client_, nullptr));
    // UNION drops duplicates, so each job that still has rows in either table shows up once. Job 2
    // is another client's and job 3 is too young.
    EXPECT_EQ(sql("SELECT JobId FROM File UNION SELECT JobId FROM PathVisibility"), "2\n3\n4\n");
    EXPECT_EQ(sql("SELECT JobId FROM BaseFiles"), "1\n2\n3\n4\n") << "what it stands on is known as long as the job";
    EXPECT_EQ(jobs("PurgedFiles=1"), "1");
    EXPECT_EQ(jobs(), "1,2,3,4");
    EXPECT_THAT(told, HasSubstr("Pruned Files from 1 Jobs for client alpha from catalog.\n"));
    told.clear();
    // Job 1 is marked as purged and isn't counted again. A prune that finds nothing succeeds, and
    // says so only when verbose is set.
    EXPECT_TRUE(prune_files(&ua_, &client_, nullptr));
    EXPECT_EQ(told, "");
    ua_.verbose = true;
    EXPECT_TRUE(prune_files(&ua_, &client_, nullptr));
    EXPECT_EQ(told, "No Files found to prune.\n");
}

TEST_F(Pruning, FilesThatALaterBackupTookOverStay) {
    add({{1, "BBT", 99}, {2, "BFT", 98, 1, 1, 1, 1, "HasBase=1"}, {3, "BFT", 2, 1, 1, 1, 1, "HasBase=1"}});
    sql("UPDATE BaseFiles SET BaseJobId=1 WHERE JobId=3");
    // Jobs 1 and 2 are both expired, but the young job 3 still takes files from base job 1, so
    // only those of 2 can go.
    EXPECT_TRUE(prune_files(&ua_, &client_, nullptr));
    EXPECT_EQ(jobs("PurgedFiles=1"), "2");
    MEDIA_DBR mr = volume(1);
    EXPECT_FALSE(prune_volume(&ua_, &mr));
    EXPECT_EQ(jobs(), "1,3");
    // This makes every job old. The second pass runs when the files of job 3 are gone, so the base
    // they stood on can follow.
    sql("UPDATE Job SET JobTDate=1");
    EXPECT_TRUE(prune_files(&ua_, &client_, nullptr));
    EXPECT_TRUE(prune_files(&ua_, &client_, nullptr));
    EXPECT_EQ(jobs("PurgedFiles=1"), "1,3");
}

// --- Volumes --------------------------------------------------------------------------------------------------------

TEST_F(Pruning, AVolumeGivesUpExpiredJobsOnly) {
    // Its retention is ten days.
    add({{1, "BFT", 30}, {2, "BIT", 20}, {3, "BIT", 9}, {4, "BFT", 30, 1, 1, 0}});
    // Jobs 1 and 2 are past the ten days and go, even though Incremental 3 builds on them: a
    // volume looks at age and keeps no chain. Job 3 is still on the volume, so the result is
    // false. Job 4 is on no volume and isn't touched.
    MEDIA_DBR mr = volume(1);
    EXPECT_FALSE(prune_volume(&ua_, &mr));
    EXPECT_EQ(jobs(), "3,4");
    sql("UPDATE Job SET JobTDate=1 WHERE JobId=3");
    {
        RunningJob job(3);
        EXPECT_FALSE(prune_volume(&ua_, &mr));
    }
    {
        // Job 3 is removed this time, which empties the volume, but it isn't marked as purged
        // while a running job has it.
        RunningJob job(77, 1); // it has the volume, and nothing of it is in the catalog yet
        EXPECT_FALSE(prune_volume(&ua_, &mr));
        EXPECT_EQ(jobs(), "4");
        EXPECT_THAT(told, HasSubstr("in use"));
    }
    EXPECT_EQ(sql("SELECT VolStatus FROM Media"), "Full\n");
    // With no job in the catalog and none running, the volume is marked in the catalog and in the
    // caller's record alike.
    EXPECT_TRUE(prune_volume(&ua_, &mr));
    EXPECT_EQ(sql("SELECT VolStatus FROM Media"), "Purged\n");
    EXPECT_STREQ(mr.VolStatus, "Purged");
    EXPECT_THAT(told, HasSubstr("There are no more Jobs associated with Volume \"Vol1\". Marking it purged.\n"));

    add_volume(2, "Append", 30);
    add_volume(3, "Full", 30, "Enabled=2");
    add({{5, "BFT", 30, 1, 1, 2}, {6, "BFT", 30, 1, 1, 3}});
    // One of these is still being filled and the other has Enabled=2, and either is enough to keep
    // the jobs.
    for (int id : {2, 3}) {
        mr = volume(id);
        EXPECT_FALSE(prune_volume(&ua_, &mr));
    }
    EXPECT_EQ(jobs(), "4,5,6");
}

TEST_F(Pruning, APurgeTakesTheVolumesJobsAndNoOther) {
    add({{1, "BFT", 1}, {2, "BIT", 1}, {3, "BFT", 1, 1, 1, 2}, {4, "BFT", 1, 1, 1, 0}});
    sql("INSERT INTO JobMedia SET JobId=2, MediaId=2"); // on both
    char command[] = "purge", keyword[] = "jobid", all[] = "1,3", wrong[] = "x", empty[] = "";
    ua_.argk[0] = command;
    ua_.argk[1] = keyword;
    ua_.argc = 2;
    MEDIA_DBR mr = volume(1);
    // A jobid that is no number, is empty or has no value must be refused. Treating it as absent
    // would purge the whole volume.
    for (char* value : {wrong, empty, static_cast<char*>(nullptr)}) {
        ua_.argv[1] = value;
        EXPECT_FALSE(purge_jobs_from_volume(&ua_, &mr, true));
        EXPECT_EQ(jobs(), "1,2,3,4");
    }
    ua_.argv[1] = all;
    // Job 1 goes, but job 2 remains on the volume, so the volume isn't purged and the result is
    // false.
    EXPECT_FALSE(purge_jobs_from_volume(&ua_, &mr, true));
    EXPECT_EQ(jobs(), "2,3,4"); // 3 is on another volume
    EXPECT_THAT(told, HasSubstr("1 File on Volume \"Vol1\" purged from catalog.\n"));
    // Without arguments every job on the volume goes, including job 2, which has a part on volume
    // 2 too.
    ua_.argc = 0;
    EXPECT_TRUE(purge_jobs_from_volume(&ua_, &mr, true));
    EXPECT_EQ(jobs(), "3,4");
    // No table may keep rows of a job that is gone, nor lose those of the two that remain.
    for (const char* table : {"File", "BaseFiles", "PathVisibility", "Log", "RestoreObject"}) {
        EXPECT_EQ(sql(std::string("SELECT JobId FROM ") + table), "3\n4\n") << table;
    }

    // The last entry shows that the status is compared with its case: "append" is not "Append".
    for (const char* status : {"Read-Only", "Archive", "Disabled", "Cleaning", "Recycle", "Purged", "append"}) {
        bstrncpy(mr.VolStatus, status);
        EXPECT_FALSE(purge_jobs_from_volume(&ua_, &mr, true)) << status;
    }
    // A volume without jobs that was never written, or holds data that the catalog doesn't know, is purged on demand only.
    sql("INSERT INTO Media SET MediaId=5, VolumeName='New', VolStatus='Append', PoolId=1, MediaType='File'");
    sql("INSERT INTO Media SET MediaId=6, VolumeName='Found', VolStatus='Used', PoolId=1, MediaType='File', "
        "FirstWritten='2020-01-01', LastWritten='2020-01-01'");
    for (int id : {5, 6}) {
        mr = volume(id);
        EXPECT_FALSE(is_volume_purged(&ua_, &mr));
        EXPECT_TRUE(purge_jobs_from_volume(&ua_, &mr, true));
    }
    // One that was begun when the director was killed goes once its time is over.
    sql("INSERT INTO Media SET MediaId=7, VolumeName='Begun', VolStatus='Full', PoolId=1, MediaType='File', "
        "VolBytes=9, "
        "VolRetention=250000, FirstWritten=NOW() - INTERVAL 2 DAY");
    // Two days are 172800 seconds. A period of 250000 isn't over yet, and one of 150000 is.
    // LastWritten was never set, so the time runs from FirstWritten.
    mr = volume(7);
    EXPECT_FALSE(is_volume_purged(&ua_, &mr));
    mr.VolRetention = 150000;
    EXPECT_TRUE(is_volume_purged(&ua_, &mr));
}

TEST_F(Pruning, APurgedVolumeGoesToItsRecyclePool) {
    // The recycle pool has room for one volume. Volume 2 takes it, and volume 3 is purged as well
    // but stays in pool 1.
    sql("UPDATE Pool SET NumVols=1 WHERE PoolId=1; UPDATE Pool SET MaxVols=1 WHERE PoolId=2");
    for (int id : {2, 3}) {
        add_volume(id, "Used", 1, "RecyclePoolId=2, Enabled=1");
        MEDIA_DBR mr = volume(id);
        EXPECT_TRUE(purge_jobs_from_volume(&ua_, &mr, true));
        EXPECT_EQ(mr.PoolId, id == 2 ? 2u : 1u);
    }
    EXPECT_EQ(sql("SELECT PoolId, VolStatus FROM Media WHERE MediaId>1"), "2\tPurged\n1\tPurged\n");
    // Volumes 1 and 3 are left in the first pool, and volume 2 is in the second.
    EXPECT_EQ(sql("SELECT NumVols FROM Pool"), "2\n1\n");
    EXPECT_THAT(told, HasSubstr("Unable move recycled Volume in full Pool \"Monthly\" MaxVols=1\n"));
}

// --- Copies and batches ---------------------------------------------------------------------------------------------

TEST_F(Pruning, ACopyTakesThePlaceOfItsBackup) {
    const char* copy_of_1 = "PriorJobId=1";
    add({{1, "BFT", 9},
         {2, "CFf", 8, 1, 1, 1, 1, copy_of_1},
         {3, "CFT", 8, 1, 1, 1, 1, copy_of_1},
         {4, "CFT", 8, 1, 1, 1, 1, copy_of_1},
         {5, "CFT", 8, 1, 1, 1, 1, copy_of_1},
         {6, "CFT", 8, 1, 1, 1, 1, "PriorJobId=9"}});
    // Job 4 becomes the backup, being the next good copy once 3 goes together with the original.
    // The failed copy 2 is passed over, and 6 is a copy of some other job.
    EXPECT_TRUE(purge_jobs_from_catalog(&ua_, "1,3")); // the oldest copy goes as well
    EXPECT_EQ(jobs("Type='B'"), "4");
    // A copy that was promoted is replaced in its turn, here by job 5.
    EXPECT_TRUE(purge_jobs_from_catalog(&ua_, "4"));
    EXPECT_EQ(jobs("Type='B'"), "5");
    EXPECT_EQ(jobs("Type='C'"), "2,6");
}

TEST_F(Pruning, LongListsGoInParts) {
    // The one job of another client sits in the middle of the numbers, so a part that took a whole
    // range would remove it too.
    sql("INSERT INTO Job (JobId, Job, Name, Type, Level, JobStatus, ClientId) SELECT seq, '', '', 'B', 'F', 'T', "
        "IF(seq=700, 2, 1) FROM seq_1_to_2501");
    EXPECT_TRUE(purge_jobs_from_client(&ua_, &client_));
    EXPECT_EQ(jobs(), "700");
    // The message gives the sum over all parts, 2501 jobs less the one that stays.
    EXPECT_THAT(told, HasSubstr("2500 Jobs for client alpha purged from Main catalog.\n"));
    told.clear();
    EXPECT_TRUE(purge_jobs_from_client(&ua_, &client_));
    EXPECT_THAT(told, HasSubstr("No Files found for client alpha to purge from Main catalog.\n"));
}

} // namespace
