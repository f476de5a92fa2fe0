// Several sessions prune the same jobs at once, while a backup stores its files.
#include "director/console/catalog_session.h"

#include <atomic>
#include <future>
#include <thread>

#include "director/console/purge/prune.h"
#include "director/job/jobs.h"

namespace {

// Every job whose number ends in 1 is a Full and the rest are Incrementals, all decades old. The
// newest chain therefore starts at 1191, and 1191 to 1195 must remain however the sessions get in
// each other's way.
TEST_F(CatalogSession, ManyPruneAtOnce) {
    constexpr int ROUNDS = 3, CONSOLES = 4;
    client_.jobretention = 30 * 86400;
    for (int round = 0; round < ROUNDS; round++) {
        remove_jobs();
        sql("INSERT INTO Job (JobId, Job, Name, Type, Level, JobStatus, ClientId, FileSetId, JobFiles, JobTDate, "
            "StartTime, EndTime) SELECT seq, '', '', 'B', IF(seq%10=1, 'F', 'I'), 'T', 1, 1, 9, 1000000+seq, "
            "FROM_UNIXTIME(1000000+seq), FROM_UNIXTIME(1000000+seq) FROM seq_1_to_1195; "
            "INSERT INTO File (JobId, PathId, FilenameId, LStat) SELECT JobId, JobId, seq, '' FROM Job, seq_1_to_20; "
            "INSERT INTO JobMedia (JobId, MediaId) SELECT JobId, 1 FROM Job");
        std::atomic<bool> stop = false;
        std::atomic<int> stored = 0;
        std::thread backup([&] {
            B_DB* db = open();
            // Testing stored as well makes sure of one insert even if the pruning is over before
            // this thread gets going.
            while (!stop || stored == 0) {
                // Job 1196 has no row in Job, so nothing but the File rows tells of it. Its paths
                // lie at both ends: 1 is used by an old job too, and 2000 is beyond them all.
                std::string insert = "INSERT INTO File (JobId, PathId, FilenameId, LStat) VALUES (1196, 1, 1, ''), "
                                     "(1196, 2000, 2, '')";
                EXPECT_TRUE(db_sql_query(db, insert.c_str())) << db_strerror(db);
                stored += 2;
            }
            db_close_database(jcr_, db);
        });
        std::vector<std::thread> consoles;
        for (int i = 0; i < CONSOLES; i++) {
            consoles.emplace_back([&] {
                auto* jcr = new_jcr<DirJcr>(nullptr);
                UAContext ua{};
                ua.jcr = jcr;
                // Each session has its own connection and job record, so they meet in the database
                // and not at a shared handle.
                ua.db = jcr->db = open();
                EXPECT_TRUE(prune_jobs_ex(&ua, &client_, nullptr, nullptr, 'B')) << told;
                db_close_database(jcr, ua.db);
                free_jcr(jcr);
            });
        }
        // The consoles are joined before stop is set, so the backup goes on inserting during the
        // whole prune.
        for (std::thread& console : consoles) console.join();
        stop = true;
        backup.join();
        EXPECT_EQ(jobs(), "1191,1192,1193,1194,1195");
        // Five jobs with 20 files each make 100, and the backup's rows come on top. The comparison
        // counts as 1 or 0, so its sum is the number of rows of job 1196.
        EXPECT_EQ(sql("SELECT COUNT(*), SUM(JobId=1196) FROM File"),
                  std::to_string(100 + stored) + "\t" + std::to_string(stored) + "\n");
    }
}

// The pruning at a job's end has to wait, here for somebody who reads an old file's row. All jobs share its handle.
TEST_F(CatalogSession, PruningAfterAJobHoldsUpNoOtherJob) {
    sql("INSERT INTO Job (JobId, Job, Name, Type, Level, JobStatus, ClientId, FileSetId, JobFiles, JobTDate, "
        "StartTime, "
        "EndTime) VALUES (1, '', '', 'B', 'I', 'T', 1, 1, 1, 1000000, FROM_UNIXTIME(1000000), FROM_UNIXTIME(1000000)); "
        "INSERT INTO File (JobId, PathId, FilenameId, LStat) VALUES (1, 1, 1, '')");
    B_DB* reader = open();
    EXPECT_TRUE(db_sql_query(reader, "START TRANSACTION"));
    // The open transaction keeps the row locked until the COMMIT below, and the DELETE of the
    // pruning has to wait for it.
    EXPECT_TRUE(db_sql_query(reader, "UPDATE File SET DeltaSeq=1 WHERE JobId=1"));

    JOB job{};
    job.prunejobs = true;
    client_.jobretention = 86400;
    jcr_->job = &job;
    jcr_->client = &client_;
    std::thread pruning(do_autoprune, jcr_);
    const std::string waits =
        "SELECT COUNT(*) FROM information_schema.PROCESSLIST WHERE INFO LIKE 'DELETE FROM File %'";
    while (sql(waits) == "0\n") usleep(10000);
    auto other_job = std::async([this] { return db_sql_query(jcr_->db, "SELECT 1"); });
    EXPECT_EQ(other_job.wait_for(std::chrono::seconds(20)), std::future_status::ready); // a lock is given up after 50
    // This lets the DELETE through, so it has to come before the join.
    EXPECT_TRUE(db_sql_query(reader, "COMMIT"));
    pruning.join();
    EXPECT_EQ(jobs(), "");
    db_close_database(jcr_, reader);
    // The job and the client are only lent to the fixture's record, and job is a local that ends
    // with the test.
    jcr_->job = nullptr;
    jcr_->client = nullptr;
}

// Two connections change the same rows in opposite order: each is the loser of a deadlock now and then.
TEST_F(CatalogSession, AChangeThatLosesADeadlockIsMadeWhole) {
    constexpr int ROUNDS = 300;
    sql("UPDATE Pool SET NumVols=0, MaxVols=0");
    auto change = [&](const char* first, const char* second) {
        B_DB* db = open();
        for (int i = 0; i < ROUNDS; i++) {
            // The caller must not notice a deadlock, so the pair has to be undone and made again
            // as a whole.
            EXPECT_TRUE(db_change(db, {first, second})) << db_strerror(db);
        }
        db_close_database(jcr_, db);
    };
    const char* one = "UPDATE Pool SET NumVols=NumVols+1 WHERE PoolId=1";
    const char* two = "UPDATE Pool SET NumVols=NumVols+1 WHERE PoolId=2";
    std::thread other(change, two, one);
    change(one, two);
    other.join();
    // Two threads with 300 rounds each give 600. A lost pair would leave less, and one that was
    // repeated only in part would make the two pools differ.
    EXPECT_EQ(sql("SELECT NumVols FROM Pool"), "600\n600\n");
}

} // namespace
