// Consoles, which all have JobId 0, and jobs at once, on one shared connection and on their own.
#include <atomic>
#include <thread>

#include "cats/catalog_fixture.h"
#include "lib/messages/report.h"

namespace {

using ThreadsTest = CatalogTest;

int count_rows(void* context, int, char**) {
    ++*static_cast<int*>(context);
    return 0;
}

// The chain of client n is the jobs n * 10 + 1 and n * 10 + 2.
void ask_for_chains(B_DB* db, JCR* jcr, int client) {
    JOB_DBR jr;
    jr.ClientId = client;
    jr.FileSetId = 1;
    jr.JobLevel = 'I';
    std::string expected = std::to_string(client * 10 + 1) + "," + std::to_string(client * 10 + 2);
    // Fifty rounds overlap with the other threads, so an answer mixed up with another client's
    // would show as a wrong list; client 3 must get 31,32.
    for (int i = 0; i < 50; i++) {
        db_list_ctx list;
        EXPECT_TRUE(db_accurate_get_jobids(jcr, db, &jr, &list)) << db_strerror(db);
        EXPECT_EQ(list.list, expected);
    }
}

// A backup of 40 files over a base job that has 10 of them.
void back_up(B_DB* db, JCR* jcr) {
    uint32_t job = jcr->JobId;
    std::string base = std::to_string(job + 1000);
    // Without this mark a record of type 24 would just leave a message, while the call still
    // returns true.
    jcr->HasBase = true;
    auto save = [&](uint32_t JobId, uint32_t index, uint32_t type) {
        // The job's own id goes into the name even for rows of the base job: index 8 gives
        // /d1/100-8 for both 1100 and 100, so the base file can be matched.
        std::string name = "/d" + std::to_string(index % 7) + "/" + std::to_string(job) + "-" + std::to_string(index);
        ATTR_DBR ar;
        ar.fname = name.data();
        ar.attr = const_cast<char*>("x");
        ar.FileIndex = index;
        ar.Stream = 1;
        ar.FileType = type;
        ar.JobId = JobId;
        EXPECT_TRUE(db_create_attributes_record(jcr, db, &ar)) << db_strerror(db);
    };
    for (uint32_t i = 1; i <= 10; i++) save(job + 1000, i, 3);
    // The base job's rows have to be in the catalog before the list is made from them.
    EXPECT_TRUE(db_flush_file_records(jcr, db, job + 1000));
    EXPECT_TRUE(db_create_base_file_list(jcr, db, base.c_str())) << db_strerror(db);
    int known = 0;
    EXPECT_TRUE(db_get_base_file_list(jcr, db, true, count_rows, &known));
    EXPECT_EQ(known, 10);
    // Files 1 to 10 are claimed from the base job, 11 to 40 are the job's own. That makes 10 base
    // files used and 10 + 30 = 40 rows in the list below.
    for (uint32_t i = 1; i <= 40; i++) save(job, i, i <= 10 ? 24 : 3);
    EXPECT_TRUE(db_write_batch_file_records(jcr)) << db_strerror(db);
    EXPECT_TRUE(db_commit_base_file_attributes_record(jcr, db)) << db_strerror(db);
    EXPECT_EQ(jcr->nb_base_files_used, 10u);
    int listed = 0;
    EXPECT_TRUE(db_get_file_list(jcr, db, std::to_string(job).c_str(), true, false, count_rows, &listed));
    EXPECT_EQ(listed, 40);
}

TEST_F(ThreadsTest, ConsolesAndJobsKeepApart) {
    sql("INSERT INTO FileSet (FileSetId, FileSet) VALUES (1, 'set');"
        "INSERT INTO Job (JobId, Job, Name, Type, Level, JobStatus, ClientId, FileSetId, StartTime, EndTime, JobTDate, "
        "JobFiles) "
        "SELECT c.seq * 10 + n.seq, '', '', 'B', ELT(n.seq, 'F', 'I'), 'T', c.seq, 1, '2026-12-01', '2026-12-01', 7, 1 "
        "FROM seq_1_to_4 AS c, seq_1_to_2 AS n;"
        "INSERT INTO Job (JobId, Job, Name, Type, Level, JobStatus, JobTDate) SELECT seq, '', '', 'B', 'F', 'T', seq "
        "FROM "
        "seq_100_to_103 UNION SELECT seq, '', '', 'B', 'B', 'T', 1 FROM seq_1100_to_1103");
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; i++) {
        threads.emplace_back([this, i] {
            JCR* jcr = new_jcr(sizeof(JCR), nullptr);
            // Threads 0 to 3 are consoles, 4 to 7 are jobs 100 to 103. As i % 4 == 3 holds for 3
            // and 7, one of either kind has a connection of its own.
            jcr->JobId = i < 4 ? 0 : 96 + i;
            jcr->db = db_init_database(jcr, "MySQL", name_.c_str(), name_.c_str(), name_.c_str(), nullptr, 0,
                                       server().socket().c_str(), i % 4 == 3, true);
            EXPECT_TRUE(db_open_database(jcr, jcr->db));
            if (i < 4) {
                ask_for_chains(jcr->db, jcr, i + 1);
            } else {
                back_up(jcr->db, jcr);
            }
            EXPECT_FALSE(jcr->is_job_canceled());
            db_close_database(jcr, jcr->db);
            jcr->db = nullptr;
            free_jcr(jcr);
        });
    }
    for (std::thread& thread : threads) thread.join();
}

// New names reach the catalog by two roads and several connections at once, and each is there once.
TEST_F(ThreadsTest, NamesAreMadeOnce) {
    std::vector<std::thread> threads;
    for (uint32_t i = 1; i <= 6; i++) {
        threads.emplace_back([this, i] {
            // Odd jobs take the batch road on a connection of their own, even ones go without
            // batch and share a handle.
            bool batch = i % 2;
            JCR* jcr = new_jcr(sizeof(JCR), nullptr);
            jcr->JobId = i;
            jcr->db = db_init_database(jcr, "MySQL", name_.c_str(), name_.c_str(), name_.c_str(), nullptr, 0,
                                       server().socket().c_str(), batch, !batch);
            EXPECT_TRUE(db_open_database(jcr, jcr->db));
            ATTR_DBR ar;
            ar.attr = const_cast<char*>("x");
            ar.Stream = 1;
            ar.JobId = i;
            for (ar.FileIndex = 1; ar.FileIndex <= 3000; ar.FileIndex++) {
                std::string name = "/d" + std::to_string(ar.FileIndex / 3) + "/f" + std::to_string(ar.FileIndex);
                // fname points into name, which is gone after each round, so it must be set anew.
                ar.fname = name.data();
                EXPECT_TRUE(db_create_attributes_record(jcr, jcr->db, &ar));
            }
            EXPECT_TRUE(db_write_batch_file_records(jcr)) << db_strerror(jcr->db);
            if (jcr->db_batch) db_close_database(jcr, jcr->db_batch);
            db_close_database(jcr, jcr->db);
            jcr->db = jcr->db_batch = nullptr;
            free_jcr(jcr);
        });
    }
    for (std::thread& thread : threads) thread.join();
    // Indexes 1 to 3000 give folders /d0 to /d1000 and 3000 names; the totals are one higher, as
    // each table holds one row more than these threads name. 18000 is 6 jobs with 3000 files.
    EXPECT_EQ(sql("SELECT COUNT(*), COUNT(DISTINCT Path) FROM Path; SELECT COUNT(*), COUNT(DISTINCT Name) FROM "
                  "Filename; SELECT COUNT(*), COUNT(DISTINCT JobId, FileIndex) FROM File JOIN Path USING (PathId) JOIN "
                  "Filename USING (FilenameId) WHERE Name=CONCAT('f', FileIndex)"),
              "1002\t1002\n3001\t3001\n18000\t18000\n");
}

// The first long path after a start needs a look at all that a grown catalog has. Others get the handle before that is
// over: they see a part of what it has found.
TEST_F(ThreadsTest, ALongPathHoldsNobody) {
    // Every thousandth path is padded to 800 characters, the others to 10, which makes 200 long
    // ones among 200000.
    sql("INSERT INTO Path (Path) SELECT RPAD(CONCAT('/', seq), IF(seq % 1000, 10, 800), '/') FROM seq_1_to_200000");
    std::atomic<bool> ended = false;
    std::thread job([&] {
        std::string name = "/" + std::string(1000, 'x') + "/f";
        ATTR_DBR ar;
        ar.fname = name.data();
        ar.attr = const_cast<char*>("x");
        ar.Stream = 1;
        ar.JobId = jcr_->JobId;
        ar.FileIndex = 1;
        EXPECT_TRUE(db_create_attributes_record(jcr_, db_, &ar));
        EXPECT_TRUE(db_write_batch_file_records(jcr_)) << db_strerror(db_);
        ended = true;
    });
    bool saw_a_part = false;
    while (!ended) {
        db_int64_ctx found; // there is no such table at first
        if (!db_sql_query(db_, "SELECT COUNT(*) FROM long_Path", db_int64_handler, &found)) continue;
        // A count between 1 and 199 can be seen only while the search is still going on. If this
        // thread had to wait for its end, it would find no table or 200 and more.
        saw_a_part |= found.value > 0 && found.value < 200;
    }
    job.join();
    EXPECT_TRUE(saw_a_part);
}

// Whoever cancels a job may end it while the thread that gives its files still waits for the catalog.
TEST_F(ThreadsTest, AJobMayEndWhileItsFilesStillCome) {
    for (bool batch : {false, true}) {
        SCOPED_TRACE(batch);
        JCR* jcr = new_jcr(sizeof(JCR), nullptr);
        jcr->JobId = 7;
        jcr->db = open(true, !batch);
        std::atomic<uint32_t> given = 0;
        std::atomic<bool> ended = false;
        auto give = [&] {
            ATTR_DBR ar;
            ar.fname = const_cast<char*>("/d/f");
            ar.attr = const_cast<char*>("x");
            ar.Stream = 1;
            ar.JobId = 7;
            ar.FileIndex = ++given;
            EXPECT_TRUE(db_create_attributes_record(jcr, jcr->db, &ar)) << db_strerror(jcr->db);
        };
        // The first record comes before the thread starts, so that on the batch road db_batch is
        // open when it is read below.
        give();
        B_DB* used = batch ? jcr->db_batch : jcr->db;
        db_lock(used);
        std::thread files([&] {
            while (!ended) give();
            for (int i = 0; i < 2000; i++) give();
        });
        auto is_waited_for = [used] {
            // w_wait is read under the lock's own mutex, since the other thread changes it.
            MutexGuard guard(used->lock.mutex);
            return used->lock.w_wait > 0;
        };
        for (int tries = 0; tries < 30000 && !is_waited_for(); tries++) usleep(1000);
        // given counts the call that is stuck too. On the batch road that is the second record; on
        // the other up to 1000 can be gathered before the handle is needed.
        EXPECT_LE(given, batch ? 2u : 1001u);
        if (batch) jcr->setJobStatus(JS_CANCELED);
        EXPECT_EQ(db_write_batch_file_records(jcr), !batch);
        // Set before the unlock, so the waiting thread finds the job over when it gets the handle
        // and then gives 2000 more files to it.
        ended = true;
        db_unlock(used);
        files.join();
        if (!batch) {
            // What came after the first write is stored by this one; each record had its own
            // FileIndex, so the count must equal given.
            EXPECT_TRUE(db_write_batch_file_records(jcr));
            EXPECT_EQ(sql("SELECT COUNT(DISTINCT FileIndex) FROM File"), std::to_string(given) + "\n");
        }
        if (jcr->db_batch) db_close_database(jcr, jcr->db_batch);
        db_close_database(jcr, jcr->db);
        jcr->db = jcr->db_batch = nullptr;
        free_jcr(jcr);
    }
}

} // namespace
