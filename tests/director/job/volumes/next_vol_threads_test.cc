// Jobs with catalog connections of their own look for volumes at the same moment.
#include "director/job/volume_fixture.h"

#include <chrono>
#include <future>
#include <set>
#include <utility>

void cancel_storage_daemon_job(DirJcr*) {}

namespace {

TEST_F(VolumeTest, JobsThatAskAtOnceDontTakeEachOthersVolume) {
    constexpr int JOBS = 6, ROUNDS = 3;
    setenv("TZ", ":/etc/localtime", 0); // without it each conversion of a time reads the zone anew, under a lock that
    tzset();                            // the thread sanitizer doesn't see
    for (int round = 0; round < ROUNDS; round++) {
        // Half of the volumes are purged, the other half must be pruned first; there is one for each job.
        sql("DELETE FROM Media; DELETE FROM JobMedia; INSERT INTO Job (JobId,Job,Name,Type,Level,JobStatus,JobTDate) "
            "SELECT seq+100,'','','B','F','T',1000 FROM seq_1_to_6 ON DUPLICATE KEY UPDATE JobTDate=1000; INSERT INTO "
            "JobMedia (JobId,MediaId) SELECT seq+100,seq FROM seq_1_to_3; INSERT INTO Media (MediaId,VolumeName,"
            "VolStatus,PoolId,StorageId,MediaType,Enabled,Recycle,VolRetention,VolBytes,FirstWritten,LastWritten) "
            "SELECT "
            "seq,CONCAT('V',seq),IF(seq>3,'Purged','Full'),1,1,'Disk',1,1,1,9,'2020-01-01','2020-01-01' FROM "
            "seq_1_to_6");
        std::mutex lock;
        std::set<std::string> volumes;
        std::vector<std::thread> jobs;
        std::vector<DirJcr*> records;
        for (int i = 0; i < JOBS; i++) {
            auto* job = new_jcr<DirJcr>(nullptr);
            records.push_back(job);
            jobs.emplace_back([&, job, i] {
                job->JobId = static_cast<uint32_t>(1000 + i);
                job->job = jcr->job;
                job->pool = jcr->pool;
                job->wstore = jcr->wstore;
                job->jr.PoolId = 1;
                job->db = db_init_database(job, "MySQL", name.c_str(), name.c_str(), name.c_str(), nullptr, 0,
                                           CatalogServer::instance().socket().c_str(), true, true);
                EXPECT_TRUE(db_open_database(job, job->db));
                MEDIA_DBR mr;
                mr.PoolId = 1;
                // As the storage daemon does while the volumes that it is offered are in use elsewhere.
                for (int index = 1; index < 20; index++) {
                    MEDIA_DBR found = mr;
                    if (!find_next_volume_for_append(job, &found, index, true, true)) break;
                    std::lock_guard guard(lock);
                    if (volumes.insert(found.VolumeName).second) break;
                }
                db_close_database(job, job->db);
            });
        }
        for (std::thread& job : jobs) job.join();
        for (DirJcr* record : records) free_jcr(record);
        EXPECT_EQ(volumes, (std::set<std::string>{"V1", "V2", "V3", "V4", "V5", "V6"}));
        EXPECT_EQ(sql("SELECT COUNT(*),MIN(RecycleCount),MAX(RecycleCount) FROM Media"), "6\t1\t1\n");
    }
}

// The volume that is purged for want of another may hold millions of files.
TEST_F(VolumeTest, APurgeForSpaceHoldsNoOtherJob) {
    sql("UPDATE Pool SET MaxVols=1 WHERE PoolId=1");
    jcr->pool->purgeoldestvolume = true;
    add_volume(1, "Daily", "Full", 1, "2");
    add_volume(2, "Younger", "Full", 2, "3");
    B_DB* reader = db_init_database(jcr, "MySQL", name.c_str(), name.c_str(), name.c_str(), nullptr, 0,
                                    CatalogServer::instance().socket().c_str(), true, true);
    ASSERT_TRUE(db_open_database(jcr, reader));
    EXPECT_TRUE(db_sql_query(reader, "BEGIN"));
    EXPECT_TRUE(db_sql_query(reader, "SELECT * FROM Job WHERE JobId=2 FOR UPDATE")); // the purge waits for it
    auto ask = [this] { return std::async(std::launch::async, [this] { return db_sql_query(jcr->db, "SELECT 1"); }); };
    auto limit = [this](const char* connections) {
        sql("GRANT USAGE ON *.* TO " + name + "@localhost WITH MAX_USER_CONNECTIONS " + connections);
    };
    auto refused = [this] { return sql("SHOW GLOBAL STATUS LIKE 'Aborted_connects'"); };
    const bool prunes = std::exchange(jcr->pool->autoprune, false); // on a connection of its own, too
    limit("-1");                                                    // none more
    const std::string before = refused();
    auto found = std::async(std::launch::async, [this] { return next_volume(); });
    while (refused() == before) {
        ASSERT_EQ(found.wait_for(std::chrono::milliseconds(10)), std::future_status::timeout);
    }
    auto other = ask();
    EXPECT_EQ(other.wait_for(std::chrono::seconds(15)), std::future_status::ready);
    limit("0");
    while (sql("SELECT COUNT(*) FROM information_schema.PROCESSLIST WHERE INFO LIKE 'DELETE FROM Job %'") != "1\n") {
        ASSERT_EQ(found.wait_for(std::chrono::milliseconds(10)), std::future_status::timeout);
    }
    other = ask();
    EXPECT_EQ(other.wait_for(std::chrono::seconds(20)), std::future_status::ready);
    // A job that needs a volume meanwhile gets the same one, and the younger one keeps its jobs.
    auto* second = new_jcr<DirJcr>(nullptr);
    second->job = jcr->job;
    second->pool = jcr->pool;
    second->wstore = jcr->wstore;
    second->jr.PoolId = 1;
    second->db = jcr->db;
    MEDIA_DBR mr;
    mr.PoolId = 1;
    auto too = std::async(std::launch::async, [&] { return find_next_volume_for_append(second, &mr, 1, true, true); });
    EXPECT_EQ(too.wait_for(std::chrono::seconds(1)), std::future_status::timeout);
    EXPECT_TRUE(db_sql_query(reader, "COMMIT"));
    EXPECT_EQ(found.get(), "Daily Recycle");
    EXPECT_TRUE(too.get());
    EXPECT_STREQ(mr.VolumeName, "Daily");
    EXPECT_EQ(sql("SELECT VolStatus FROM Media WHERE MediaId=2"), "Full\n");
    second->db = nullptr;
    free_jcr(second);
    db_close_database(jcr, reader);
    jcr->pool->autoprune = prunes;
}

} // namespace
