// Rows of saved files: both roads into the catalog, and the versions that come back.
#include "cats/files.h"

#include <random>
#include <thread>

#include "cats/catalog_fixture.h"
#include "lib/messages/report.h"

namespace {

// Saves file records as jobs do and checks what the tables and the lists give back. Records travel
// by one of two roads, through the job's own handle or through a separate batch connection, which
// is chosen by the second argument of open(). save() may just put a record aside, so a flush or
// db_write_batch_file_records has to come before plain SQL can count on the row. add_job()
// supplies the Job rows whose times and ids decide which version of a file list() shows. Tests
// that change the handle must keep jcr_->db in step with it.
class FilesTest : public CatalogTest {
protected:
    // Saves a file of the job. FileIndex 0: it was deleted.
    bool save(JobId_t job, uint32_t index, const std::string& name, const char* digest = "d1", uint32_t delta = 0,
              B_DB* db = nullptr) {
        ATTR_DBR ar;
        std::string attributes = "gB " + std::to_string(index);
        ar.fname = const_cast<char*>(name.c_str());
        ar.attr = attributes.data();
        ar.Digest = const_cast<char*>(digest);
        ar.FileIndex = index;
        ar.Stream = 1;
        ar.FileType = 3;
        ar.DeltaSeq = delta;
        ar.JobId = job;
        return db_create_attributes_record(jcr_, db ? db : db_, &ar);
    }

    void add_job(int id, const char* start, char level = 'F') {
        // JobTDate comes from the same text as StartTime, so both put the jobs in the same order.
        sql("INSERT INTO Job (JobId, Job, Name, Type, Level, JobStatus, ClientId, StartTime, JobTDate) VALUES (" +
            std::to_string(id) + ", 'j" + std::to_string(id) + "', 'j', 'B', '" + level + "', 'T', 1, '" + start +
            "', UNIX_TIMESTAMP('" + start + "'))");
    }

    // "index:job:path+name" of each row, with the delta part and the digest when they are there.
    std::string list(const char* jobs, bool use_md5 = false, bool use_delta = false) {
        std::string result;
        // A row holds path, name, index, job, attributes and delta number, and with use_md5 a
        // seventh column with the digest. Part 1 of /d/kept, at index 3 of job 4, becomes
        // 3:4:/d/kept+1. A blank follows each entry, so expected texts end in one.
        auto take = [](void* context, int columns, char** row) {
            auto& text = *static_cast<std::string*>(context);
            text += std::string(row[2]) + ":" + row[3] + ":" + row[0] + row[1];
            if (*row[5] != '0') text += std::string("+") + row[5];
            if (columns == 7) text += std::string("=") + row[6];
            text += " ";
            return 0;
        };
        EXPECT_TRUE(db_get_file_list(jcr_, db_, jobs, use_md5, use_delta, take, &result)) << db_strerror(db_);
        return result;
    }
};

const char all_files[] = "SELECT FileIndex, JobId, Path, Name, DeltaSeq, LStat, MD5 FROM File JOIN Path USING (PathId) "
                         "JOIN Filename USING (FilenameId) ORDER BY FileIndex, JobId";

TEST_F(FilesTest, BothRoadsStoreTheSame) {
    std::string stored[2];
    for (bool batch : {false, true}) {
        B_DB* db = open(true, !batch);
        std::swap(jcr_->db, db);
        for (uint32_t i = 1; i <= 2500; i++) {
            // Folders, names with marks and wild bytes, names that differ in case alone, and some known from before.
            std::string name = "/home/it's \\ " + std::to_string(i / 7) + "/";
            if (i % 7) name += "f\xFF\n'" + std::to_string(i % 50) + (i % 2 ? "a" : "A");
            // Digests vary too: i = 1 has d1, i = 3 has none and i = 6 an empty one. Every
            // eleventh file has delta number 1.
            ASSERT_TRUE(save(1, i, name, i % 3 ? "d1" : i % 2 ? nullptr : "", i % 11 == 0, jcr_->db));
            if (batch && i % 1000 == 0) jcr_->db_batch->batch_rows = 1 << 30; // as if the table were full
        }
        EXPECT_TRUE(db_write_batch_file_records(jcr_)) << db_strerror(jcr_->db);
        EXPECT_FALSE(jcr_->is_job_canceled());
        stored[batch] = sql(all_files);
        // A name depends on i % 50 alone, because the last letter follows from whether i is even,
        // which makes 50 names; the empty name of the folders is the 51st.
        EXPECT_EQ(sql("SELECT COUNT(*), COUNT(DISTINCT Name) FROM Filename"), "51\t51\n");
        // Path and Filename keep their rows, so the batch round meets names that the first one
        // made.
        sql("DELETE FROM File");
        std::swap(jcr_->db, db);
        if (jcr_->db_batch) db_close_database(jcr_, jcr_->db_batch);
        jcr_->db_batch = nullptr;
        db_close_database(jcr_, db);
    }
    // Equal texts alone would also pass if both roads had stored nothing, hence the count.
    EXPECT_EQ(std::count(stored[0].begin(), stored[0].end(), '\n'), 2500);
    EXPECT_EQ(stored[0], stored[1]);
}

// Names of quotes, backslashes, wildcards, line ends, blanks and the beginnings and ends of characters that have several
// bytes, in any order; and long ones that differ at their ends.
TEST_F(FilesTest, NamesComeBackByteByByte) {
    std::mt19937 random(7);
    const std::string marks = "'\"\\%_\n\r\x1a ;-#aA\xC3\xA9\xE2\x82\xF0\x9F\xFF";
    std::string expected;
    std::vector<std::string> names;
    for (uint32_t i = 1; i <= 1500; i++) {
        auto any = [&](size_t length) {
            std::string text;
            while (text.size() < length) text += marks[random() % marks.size()];
            return text;
        };
        // Every tenth folder has 2000 equal characters and then i % 50, which is 0, 10, 20, 30 or
        // 40 here: five folders that differ only at the end. The marks hold no slash, so the last
        // slash of the text splits path from name.
        std::string folder = i % 10 ? any(random() % 4) : std::string(2000, 'x') + std::to_string(i % 50);
        names.push_back("/" + folder + "/" + any(random() % 4));
        expected += std::to_string(i) + "\t";
        for (char c : names.back()) {
            char hex[3];
            // Without the cast a byte such as C3 could become a negative int, printed as FFFFFFC3
            // and cut to FF by the buffer.
            snprintf(hex, sizeof(hex), "%02X", static_cast<unsigned char>(c));
            expected += hex;
        }
        expected += "\n";
    }
    for (bool batch : {false, true}) {
        db_close_database(jcr_, std::exchange(db_, open(true, !batch)));
        jcr_->db = db_;
        for (uint32_t i = 0; i < names.size(); i++) ASSERT_TRUE(save(1, i + 1, names[i]));
        EXPECT_TRUE(db_write_batch_file_records(jcr_)) << db_strerror(db_);
        EXPECT_EQ(sql("SELECT FileIndex, HEX(CONCAT(Path, Name)) FROM File JOIN Path USING (PathId) JOIN Filename "
                      "USING (FilenameId) ORDER BY FileIndex"),
                  expected);
        FILE_DBR file;
        file.JobId = 1;
        for (uint32_t i = 0; i < names.size(); i += 13) {
            EXPECT_TRUE(db_get_file_attributes_record(jcr_, db_, names[i].c_str(), nullptr, &file)) << names[i];
        }
        // Unlike in BothRoadsStoreTheSame, the names go too, so the batch road has to make them
        // itself.
        sql("DELETE FROM File; DELETE FROM Path; DELETE FROM Filename");
    }
}

TEST_F(FilesTest, RefusesWhatIsNoFile) {
    ATTR_DBR ar;
    ar.fname = ar.attr = const_cast<char*>("/a");
    ar.Stream = 2;
    EXPECT_FALSE(db_create_attributes_record(jcr_, db_, &ar));
    EXPECT_STREQ(db_strerror(db_), "Attempt to put non-attributes into catalog. Stream=2\n");
    EXPECT_TRUE(jcr_->is_job_canceled());
    ar.Stream = 1;
    // HasBase is not set here, so a claim on a base file leaves its message but does not fail the
    // call.
    ar.FileType = 24;
    EXPECT_TRUE(db_create_attributes_record(jcr_, db_, &ar));
    EXPECT_STREQ(db_strerror(db_), "Cannot Copy/Migrate job using BaseJob.\n");
}

TEST_F(FilesTest, LateDigestFindsItsFile) {
    EXPECT_TRUE(save(1, 1, "/a", nullptr));
    // FileId 0 says that the caller knows no id. The digest must reach the file both while its
    // record still waits to be stored and, as with "two" further down, when the row is in the
    // table.
    EXPECT_TRUE(db_add_digest_to_file_record(jcr_, db_, 0, "one", 1));
    EXPECT_TRUE(db_flush_file_records(jcr_, db_, 1));
    EXPECT_EQ(sql("SELECT MD5 FROM File"), "one\n");
    EXPECT_TRUE(db_add_digest_to_file_record(jcr_, db_, 0, "two", 1));
    EXPECT_EQ(sql("SELECT MD5 FROM File"), "two\n");
    FILE_DBR file;
    file.JobId = 1;
    ASSERT_TRUE(db_get_file_attributes_record(jcr_, db_, "/a", nullptr, &file)) << db_strerror(db_);
    std::string digest(86, 'x');
    EXPECT_TRUE(db_add_digest_to_file_record(jcr_, db_, file.FileId, digest.c_str(), 1));
    EXPECT_TRUE(db_mark_file_record(jcr_, db_, file.FileId, 9));
    ASSERT_TRUE(db_get_file_attributes_record(jcr_, db_, "/a", nullptr, &file));
    EXPECT_EQ(file.Digest, digest);
    EXPECT_STREQ(file.LStat, "gB 1");
    EXPECT_EQ(file.FileIndex, 1u);
    EXPECT_EQ(sql("SELECT MarkId FROM File"), "9\n");
    EXPECT_FALSE(db_get_file_attributes_record(jcr_, db_, "/b", nullptr, &file));
    EXPECT_FALSE(jcr_->is_job_canceled());
}

TEST_F(FilesTest, FailedStoreFailsTheJob) {
    sql("RENAME TABLE File TO Away");
    // This succeeds without a table because the record is just put aside; the error comes with the
    // write, which cancels the job.
    EXPECT_TRUE(save(1, 1, "/a"));
    EXPECT_FALSE(db_write_batch_file_records(jcr_));
    EXPECT_TRUE(jcr_->is_job_canceled());
    EXPECT_NE(strstr(db_strerror(db_), "Create db File record"), nullptr) << db_strerror(db_);
}

TEST_F(FilesTest, ListsNewestVersions) {
    // The ids do not follow the times: by age the order is 5, 3, 4, 6, and the higher id decides
    // between 4 and 6.
    add_job(5, "2026-12-01 00:00:00");
    add_job(3, "2026-12-05 00:00:00", 'D');
    add_job(4, "2026-12-06 00:00:00", 'I');
    add_job(6, "2026-12-06 00:00:00", 'I'); // in the same second as the one before
    uint32_t index = 0;
    for (const char* name : {"/d/", "/d/kept", "/d/changed", "/d/deleted", "/d/back"}) save(5, ++index, name);
    save(3, 1, "/d/changed", "d2");
    save(3, 0, "/d/back");
    save(4, 1, "/d/deleted", "d3");
    save(4, 2, "/d/back", "d4");
    save(6, 0, "/d/deleted");
    save(6, 1, "/d/new", nullptr);
    EXPECT_EQ(list("5"), "1:5:/d/ 2:5:/d/kept 3:5:/d/changed 4:5:/d/deleted 5:5:/d/back ");
    EXPECT_EQ(list("5,3"), "1:5:/d/ 2:5:/d/kept 4:5:/d/deleted 1:3:/d/changed ");
    // /d/back is there again because job 4 saved it after its deletion in job 3, while /d/deleted,
    // saved by job 4, went with job 6. The ids need not be given in order of time.
    EXPECT_EQ(list("6,4,3,5", true), "1:5:/d/=d1 2:5:/d/kept=d1 1:3:/d/changed=d2 2:4:/d/back=d4 1:6:/d/new=0 ");

    // Parts of deltas: each sequence number counts for itself.
    save(4, 3, "/d/kept", "d5", 1);
    // With use_delta the row of job 5 stays beside part 1 from job 4. Further down, without it,
    // part 1 alone is left of /d/kept.
    EXPECT_EQ(list("5,4", false, true), "1:5:/d/ 2:5:/d/kept 3:5:/d/changed 1:4:/d/deleted 2:4:/d/back 3:4:/d/kept+1 ");

    // What a job took over from a base job is as new as that job.
    sql("INSERT INTO BaseFiles (BaseJobId, JobId, FileId, FileIndex) SELECT 5, 6, FileId, FileIndex FROM File WHERE "
        "JobId=5 AND FileIndex=3");
    // Job 3 has a newer row of /d/changed than job 5, but job 6 took over the one of job 5, and
    // that counts with the time of job 6.
    EXPECT_EQ(list("6,4,3,5"), "1:5:/d/ 2:4:/d/back 3:4:/d/kept+1 3:5:/d/changed 1:6:/d/new ");
    EXPECT_EQ(list("3,6", true, true), "3:5:/d/changed=d1 1:6:/d/new=0 ");
    EXPECT_EQ(list("6", true, true), "3:5:/d/changed=d1 1:6:/d/new=0 ");

    EXPECT_FALSE(db_get_file_list(jcr_, db_, "", false, false, nullptr, nullptr));
    EXPECT_STREQ(db_strerror(db_), "ERR=JobIds are empty\n");
}

// Hosts are much alike, and each has many Fulls: the rows that a list reads are those of its own jobs.
TEST_F(FilesTest, OtherJobsWithTheSameFilesCostNothing) {
    auto rows_read = [this] {
        constexpr char count[] =
            "SELECT SUM(VARIABLE_VALUE) FROM information_schema.SESSION_STATUS WHERE VARIABLE_NAME "
            "LIKE 'Handler_read%'";
        db_int64_ctx before, after;
        EXPECT_TRUE(db_sql_query(db_, count, db_int64_handler, &before));
        EXPECT_FALSE(list("1,2,3", true, true).empty());
        EXPECT_TRUE(db_sql_query(db_, count, db_int64_handler, &after));
        return after.value - before.value;
    };
    for (int id = 1; id <= 80; id++) add_job(id, "2026-12-01 10:00:00", id == 2 ? 'D' : id == 3 ? 'I' : 'F');
    sql("INSERT INTO Path (Path) VALUES ('/usr/bin/'); INSERT INTO Filename (Name) SELECT seq FROM seq_1_to_300; "
        "INSERT INTO File (FileIndex, JobId, PathId, FilenameId, LStat) SELECT seq, 1, 1, seq, '' FROM seq_1_to_300; "
        "INSERT INTO File (FileIndex, JobId, PathId, FilenameId, LStat) SELECT seq, 2, 1, seq, '' FROM seq_1_to_60; "
        "INSERT INTO File (FileIndex, JobId, PathId, FilenameId, LStat) SELECT seq, 3, 1, seq, '' FROM seq_1_to_20; "
        "ANALYZE TABLE File");
    const int64 alone = rows_read();
    // 77 more Fulls with the same 300 names add 23100 rows; the list of jobs 1 to 3 must still
    // read less than half as much again. The fresh table statistics let the server plan for the
    // new size.
    sql("INSERT INTO File (FileIndex, JobId, PathId, FilenameId, LStat) SELECT Name.seq, Job.seq, 1, Name.seq, '' FROM "
        "seq_4_to_80 AS Job JOIN seq_1_to_300 AS Name; ANALYZE TABLE File");
    const int64 among_others = rows_read();
    EXPECT_LT(among_others, alone * 3 / 2);
}

// A deep tree has thousands of folders that begin alike, further than an index reaches. Each is found without reading the
// others: by both roads, by a verify, and as what a base job has.
TEST_F(FilesTest, FoldersThatBeginAlikeCostNoMore) {
    constexpr int OTHERS = 5000, OWN = 200;
    const std::string top = "/" + std::string(800, 'x') + "%\xFF'/";
    sql("INSERT INTO Path (Path) SELECT CONCAT('/', REPEAT('x', 800), '%', X'FF', '\\'/', seq, '/') FROM seq_1_to_" +
        std::to_string(OTHERS));
    add_job(7, "2026-12-01 00:00:00", 'B');
    add_job(8, "2026-12-02 00:00:00");
    auto rows_read = [this] {
        // Global and not per session, because the batch road works on a second connection whose
        // reads must count too.
        return std::stoll(sql("SELECT SUM(VARIABLE_VALUE) FROM information_schema.GLOBAL_STATUS WHERE VARIABLE_NAME "
                              "LIKE 'Handler_read%'"));
    };
    // i runs from 1 to 200, so the numbers go from 4901 to 5100; those up to 5000 are in the table
    // already.
    auto folder = [&](int i) { return top + std::to_string(OTHERS - OWN / 2 + i) + "/"; }; // half of them are known
    for (bool batch : {false, true}) {
        db_close_database(jcr_, std::exchange(db_, open(true, !batch)));
        jcr_->db = db_;
        const long long before = rows_read();
        for (int i = 1; i <= OWN; i++) {
            ASSERT_TRUE(save(7 + batch, i, folder(i)));
            ASSERT_TRUE(db_flush_file_records(jcr_, db_, 7));
        }
        EXPECT_TRUE(db_write_batch_file_records(jcr_)) << db_strerror(db_);
        FILE_DBR file;
        file.JobId = 7;
        for (int i = 1; i <= OWN; i++) {
            EXPECT_TRUE(db_get_file_attributes_record(jcr_, db_, folder(i).c_str(), nullptr, &file));
        }
        // Reading the 5000 others for each of 200 folders would make a million rows; the limit is
        // 50000 for the saves and lookups together.
        EXPECT_LT(rows_read() - before, 10 * OTHERS) << batch;
    }
    EXPECT_EQ(sql("SELECT COUNT(*), COUNT(DISTINCT Path) FROM Path; SELECT COUNT(*) FROM File"), "5101\t5101\n400\n");

    ASSERT_TRUE(db_create_base_file_list(jcr_, db_, "7")) << db_strerror(db_);
    const long long before = rows_read();
    jcr_->HasBase = true;
    ATTR_DBR ar;
    ar.Stream = 1;
    ar.FileType = 24;
    for (int i = 1; i <= OWN; i++) {
        std::string name = folder(i);
        ar.fname = name.data();
        EXPECT_TRUE(db_create_attributes_record(jcr_, db_, &ar));
    }
    EXPECT_TRUE(db_commit_base_file_attributes_record(jcr_, db_)) << db_strerror(db_);
    EXPECT_EQ(jcr_->nb_base_files_used, static_cast<uint64>(OWN));
    EXPECT_LT(rows_read() - before, 50 * OWN);
}

TEST_F(FilesTest, BaseJobSuppliesUnchangedFiles) {
    add_job(7, "2026-12-01 00:00:00", 'B');
    add_job(1, "2026-12-02 00:00:00");
    save(7, 1, "/d/same");
    save(7, 2, "/d/changed");
    save(7, 3, "/d/gone");
    ASSERT_TRUE(db_flush_file_records(jcr_, db_, 7));
    ASSERT_TRUE(db_create_base_file_list(jcr_, db_, "7")) << db_strerror(db_);
    int rows = 0;
    EXPECT_TRUE(db_get_base_file_list(
        jcr_, db_, true,
        [](void* context, int columns, char**) {
            EXPECT_EQ(columns, 7);
            ++*static_cast<int*>(context);
            return 0;
        },
        &rows));
    EXPECT_EQ(rows, 3);

    jcr_->HasBase = true;
    ATTR_DBR ar;
    ar.fname = const_cast<char*>("/d/same");
    ar.Stream = 1;
    ar.FileType = 24;
    EXPECT_TRUE(db_create_attributes_record(jcr_, db_, &ar)) << db_strerror(db_);
    save(1, 1, "/d/changed", "d2");
    // Between the list and the commit job 8 takes over: it names 7 as its prior job and 7 turns
    // into type M. The commit must then refer to the row of job 8, as the 1:8 below shows.
    add_job(8, "2026-12-01 00:00:00", 'B'); // has taken the place of 7 meanwhile
    save(8, 1, "/d/same");
    ASSERT_TRUE(db_flush_file_records(jcr_, db_, 8));
    sql("UPDATE Job SET PriorJobId=7 WHERE JobId=8; UPDATE Job SET Type='M' WHERE JobId=7");
    EXPECT_TRUE(db_commit_base_file_attributes_record(jcr_, db_)) << db_strerror(db_);
    EXPECT_EQ(jcr_->nb_base_files_used, 1u);
    EXPECT_EQ(list("1", true), "1:8:/d/same=d1 1:1:/d/changed=d2 ");
    add_job(2, "2026-12-03 00:00:00", 'I');
    // A deletion in a later job also hides a file that came from the base job.
    save(2, 0, "/d/same");
    save(2, 1, "/d/new");
    EXPECT_EQ(list("1,2"), "1:1:/d/changed 1:2:/d/new ");
    EXPECT_FALSE(db_get_base_file_list(jcr_, db_, true, nullptr, nullptr)) << "the work tables are gone";
    // A job that ends before the commit leaves none on the shared handle.
    EXPECT_TRUE(db_create_base_file_list(jcr_, db_, "7")) << db_strerror(db_);
    // Closing the shared handle once more for this job is enough to drop its work tables; db_
    // stays open for the check that follows.
    db_close_database(jcr_, open());
    EXPECT_FALSE(db_get_base_file_list(jcr_, db_, true, nullptr, nullptr));
}

TEST_F(FilesTest, CancelEndsTheHold) {
    db_close_database(jcr_, db_);
    jcr_->db = db_ = open(false, false);
    EXPECT_TRUE(save(1, 1, "/a"));
    // From here on a write waits until batch insert is allowed again or the job is canceled.
    db_disable_batch_insert(false);
    std::thread end([this] { EXPECT_FALSE(db_write_batch_file_records(jcr_)); });
    while (!jcr_->is_JobStatus(JS_ATTR_INSERTING)) usleep(1000);
    // The status was awaited first, so the cancel strikes when the thread has got as far as the
    // insert and not before it.
    jcr_->setJobStatus(JS_CANCELED);
    end.join();
    EXPECT_TRUE(jcr_->is_JobStatus(JS_CANCELED));
    EXPECT_EQ(sql("SELECT COUNT(*) FROM File"), "0\n");

    // The hold is still on, so the second write waits as well, but this time it is released and
    // stores the row.
    jcr_->forceJobStatus(JS_RUNNING);
    EXPECT_TRUE(save(1, 1, "/a"));
    std::thread again([this] { EXPECT_TRUE(db_write_batch_file_records(jcr_)); });
    while (!jcr_->is_JobStatus(JS_ATTR_INSERTING)) usleep(1000);
    db_disable_batch_insert(true);
    again.join();
    EXPECT_TRUE(jcr_->is_JobStatus(JS_RUNNING));
    EXPECT_EQ(sql("SELECT COUNT(*) FROM File"), "1\n");
}

TEST_F(FilesTest, RestoreObjectKeepsItsBytes) {
    std::string object = "a\0b'\\\n", back;
    // The first value ends at the zero byte, as a literal without a length does; with the length
    // given the string has 7 bytes.
    object.assign("a\0b'\\\n\xFF", 7);
    ROBJECT_DBR ro;
    ro.object_name = const_cast<char*>("it's");
    ro.plugin_name = const_cast<char*>("p\\");
    ro.object = object.data();
    ro.object_len = ro.object_full_len = 7;
    ro.JobId = 1;
    ASSERT_TRUE(db_create_restore_object_record(jcr_, db_, &ro)) << db_strerror(db_);
    EXPECT_NE(ro.RestoreObjectId, 0u);
    EXPECT_EQ(sql("SELECT HEX(RestoreObject), ObjectName, LENGTH(PluginName) FROM RestoreObject"),
              "610062275C0AFF\tit's\t2\n");
}

} // namespace
