// The lists that the management console asks for.
#include "cats/mgmt/lists.h"

#include <gmock/gmock.h>

#include "cats/catalog_fixture.h"

namespace {

using testing::HasSubstr;

// Fills the catalog with a handful of jobs and compares what the list functions return for
// different filters. Most checks run one path: filter() makes a record for user 7, a lambda sets
// one more condition, and ids() calls the list and joins the ids of its rows into a string. Order
// and selection are thus checked together. Later tests add log lines, volumes and settings of
// their own, and the last one takes tables away to see that a failure is reported as such.
class ListsTest : public CatalogTest {
protected:
    // The rows differ so that a dropped condition shows: job 4 has no pool, job 5 no client, job 6
    // is still running and job 7 belongs to user 8. Jobs 2 and 3 ended with W and E instead of T.
    ListsTest() {
        sql("INSERT INTO Client (ClientId, Name) VALUES (1, 'it\\'s'), (2, 'other');"
            "INSERT INTO Pool (PoolId, Name) VALUES (1, 'p');"
            "INSERT INTO Job (JobId, Job, UserId, Name, Type, AgentType, Level, ClientId, PoolId, JobStatus, "
            "StartTime, "
            "EndTime, JobErrors, JobBytes) VALUES "
            "(1, 'a.1', 7, 'a', 'B', 'F', 'F', 1, 1, 'T', '2026-01-01', '2026-01-02', 0, 5000000000),"
            "(2, 'a.2', 7, 'a', 'B', 'F', 'I', 1, 1, 'W', '2026-01-02', '2026-01-03', 1, 0),"
            "(3, 'b.3', 7, 'b', 'B', 'M', 'F', 2, 1, 'E', '2026-01-03', '2026-01-04', 1, 0),"
            "(4, 'r.4', 7, 'r', 'R', 'F', ' ', 1, 0, 'T', '2026-01-04', '2026-01-05', 0, 0),"
            "(5, 'c.5', 7, 'c', 'c', 'F', 'F', 0, 1, 'T', '2026-01-05', '2026-01-06', 0, 0),"
            "(6, 'a.6', 7, 'a', 'B', 'F', 'F', 1, 1, 'R', '2026-01-06', NULL, 0, 0),"
            "(7, 'a.7', 8, 'a', 'B', 'F', 'F', 1, 1, 'T', '2026-01-01', '2026-01-02', 0, 0),"
            "(8, 'm.8', 7, 'm', 'M', 'F', 'F', 1, 1, 'T', '2026-01-01', '2026-01-02', 0, 0)");
    }

    // The ids of what a list gives.
    template<class Record>
    std::string ids(bool list(JCR*, B_DB*, alist*, const Record*), const Record& filter, auto id) {
        alist rows;
        // A failed call gives a word that no list of ids can give, while a list without rows gives
        // an empty string.
        if (!list(jcr_, db_, &rows, &filter)) return "failed";
        std::string text;
        // The pointer to member picks the id field, so that one helper serves jobs and volumes. A
        // blank follows each id, hence the blank that ends the expected strings.
        for (Record* record : items_of<Record>(&rows)) text += std::to_string(record->*id) + " ";
        return text;
    }
    std::string jobs(const JOB_DBR& filter) { return ids(db_get_joblist_record, filter, &JOB_DBR::JobId); }
};

JOB_DBR filter(auto set) {
    JOB_DBR filter;
    // Set before the lambda runs, which could still replace it. User 7 is what keeps job 7 out of
    // the results.
    filter.UserId = 7;
    set(filter);
    return filter;
}

TEST_F(ListsTest, FinishedJobsOfAUser) {
    auto name = [](char* field, const char* text) { strcpy(field, text); };
    // The newest job comes first. Jobs 4 and 5 are missing for want of a pool or a client, 6 for
    // still running.
    EXPECT_EQ(jobs(filter([](JOB_DBR&) {})), "8 3 2 1 ") << "with client and pool, none that runs";
    EXPECT_EQ(jobs(filter([](JOB_DBR& f) { f.limit = 2; })), "8 3 ");
    // Asked for by type, a restore is listed although it has no pool, and so is job 5 below, which
    // has no client.
    EXPECT_EQ(jobs(filter([](JOB_DBR& f) { f.JobType = 'R'; })), "4 ");
    EXPECT_EQ(jobs(filter([](JOB_DBR& f) { f.JobType = 'c'; })), "5 ");
    EXPECT_EQ(jobs(filter([](JOB_DBR& f) { f.AgentType = 'M'; })), "3 ");
    EXPECT_EQ(jobs(filter([](JOB_DBR& f) { f.JobStatus = 'W'; })), "2 ");
    EXPECT_EQ(jobs(filter([&](JOB_DBR& f) { name(f.Name, "a"); })), "2 1 ");
    EXPECT_EQ(jobs(filter([&](JOB_DBR& f) { name(f.ClientName, "it's"); })), "8 2 1 ");
    // The quote must stay part of the name. If it ended the string, the OR would let in jobs
    // although no pool has this name.
    EXPECT_EQ(jobs(filter([&](JOB_DBR& f) { name(f.PoolName, "' OR 1=1 -- "); })), "");
    auto since = [&](JOB_DBR& f) { name(f.cStartTime, "2026-01-01 12:00:00"); };
    EXPECT_EQ(jobs(filter(since)), "8 3 2 1 ") << "one time alone is no condition";
    // With both times given, a job must start after the first and end before the second. Job 2
    // runs from the 2nd to the 3rd at midnight and fits. Job 3 starts in time but ends on the 4th,
    // and job 1 starts twelve hours too early.
    EXPECT_EQ(jobs(filter([&](JOB_DBR& f) { since(f), name(f.cEndTime, "2026-01-03 12:00:00"); })), "2 ");
    // Names as long as they may be, all to be escaped.
    EXPECT_EQ(jobs(filter([&](JOB_DBR& f) {
                  for (char* field : {f.Name, f.ClientName, f.PoolName}) memset(field, '\'', MAX_NAME_LENGTH - 1);
              })),
              "");
    // A letter that is a quote is refused with an error instead of being escaped, so this is a
    // failure and not an empty list.
    EXPECT_EQ(jobs(filter([](JOB_DBR& f) { f.AgentType = '\''; })), "failed");
    EXPECT_THAT(db_strerror(db_), HasSubstr("Job.AgentType is no letter"));

    alist rows;
    JOB_DBR backups = filter([](JOB_DBR& f) { f.JobType = 'B'; });
    ASSERT_TRUE(db_get_joblist_record(jcr_, db_, &rows, &backups));
    // The list runs from new to old, so its last row is job 1. Its 5000000000 bytes do not fit in
    // 32 bits.
    auto* job = static_cast<JOB_DBR*>(rows.last());
    EXPECT_STREQ(job->ClientName, "it's");
    EXPECT_STREQ(job->PoolName, "p");
    EXPECT_STREQ(job->cEndTime, "2026-01-02 00:00:00");
    EXPECT_EQ(job->JobBytes, 5000000000u);
    EXPECT_EQ(job->JobLevel, 'F');
}

TEST_F(ListsTest, JobsToRestoreFrom) {
    // This list runs from old to new, unlike the job list. Job 2 ended with W and is still
    // offered, while job 3, which ended with E and has agent type M, is not.
    EXPECT_EQ(ids(db_get_jobresset_record, filter([](JOB_DBR&) {}), &JOB_DBR::JobId), "1 2 ");
}

TEST_F(ListsTest, LogsAndWhatIsDeleted) {
    // The first text ends in a zero byte and the second is longer than the record's field. The
    // line of job 1 must not show up among those of job 3.
    sql("INSERT INTO Log (JobId, Time, LogText) VALUES (3, '2026-01-03', CONCAT('first\\n', CHAR(0))), "
        "(1, NULL, 'other'), (3, NULL, REPEAT('x', 2000))");
    alist rows;
    ASSERT_TRUE(db_get_joblog_record(jcr_, db_, &rows, 3));
    ASSERT_EQ(rows.size(), 2);
    EXPECT_STREQ(static_cast<JOBLOG_DBR*>(rows.first())->LogText, "first\n");
    // The 2000 characters are cut to 1023, which leaves room for the terminator in 1024 bytes.
    EXPECT_EQ(strlen(static_cast<JOBLOG_DBR*>(rows.last())->LogText), 1023u);
    EXPECT_FALSE(db_get_joblog_record(jcr_, db_, &rows, -1));

    // True does not mean that a row went: job 99 does not exist, job 6 is running and job 1 ended
    // with T, and they all give true. Only 2 and 3 are deleted, and the three log lines stay.
    for (JobId_t id : {1, 2, 3, 6, 99}) EXPECT_TRUE(db_delete_joblog_record(jcr_, db_, id));
    EXPECT_EQ(sql("SELECT GROUP_CONCAT(JobId ORDER BY JobId) FROM Job"), "1,4,5,6,7,8\n") << "6 runs";
    EXPECT_EQ(sql("SELECT COUNT(*) FROM Log"), "3\n");
}

TEST_F(ListsTest, Volumes) {
    sql("INSERT INTO Storage (StorageId, Name) VALUES (1, 'unit'), (2, 'nowhere');"
        "INSERT INTO ResStorageUnit (Name, StorageServer) VALUES ('unit', 'server');"
        "INSERT INTO Media (MediaId, UserId, VolumeName, PoolId, StorageId, MediaType, VolStatus, Barcode, VolBytes, "
        "VolCapacityBytes, LastWritten) VALUES (1, 7, 'v1', 1, 1, 'Disk', 'Append', 'b1', 5000000000, 6000000000, "
        "'2026-01-01'), (2, 7, 'v2', 1, 2, 'LTO', 'Full', 'b2', 0, 0, NULL), (3, 8, 'v3', 1, 1, 'LTO', '', '', 0, 0, "
        "NULL)");
    MEDIA_DBR filter;
    filter.UserId = 7;
    // v2 is missing because its storage has no ResStorageUnit row that would lead to a server. v3
    // belongs to user 8.
    EXPECT_EQ(ids(db_list_all_media_record, filter, &MEDIA_DBR::MediaId), "1 ");
    alist rows;
    ASSERT_TRUE(db_list_all_media_record(jcr_, db_, &rows, &filter));
    auto* volume = static_cast<MEDIA_DBR*>(rows.first());
    EXPECT_EQ(volume->VolBytes, 5000000000u);
    EXPECT_STREQ(volume->VolStatus, "Append");
    EXPECT_STREQ(volume->cLastWritten, "2026-01-01 00:00:00");
    EXPECT_STREQ(volume->Barcode, "b1");
    EXPECT_STREQ(volume->StorageServer, "server");
    strcpy(filter.StorageServer, "none");
    EXPECT_EQ(ids(db_list_all_media_record, filter, &MEDIA_DBR::MediaId), "");

    alist tapes;
    // The filter still names the server "none", yet the tape is found, so this list does not go by
    // the server. v1 is a disk volume and v3 is another user's.
    ASSERT_TRUE(db_get_tape_media_labelinfo_record(jcr_, db_, &tapes, &filter));
    ASSERT_EQ(tapes.size(), 1);
    EXPECT_STREQ(static_cast<MEDIA_DBR*>(tapes.first())->VolumeName, "v2");

    strcpy(filter.VolumeName, "v1");
    // The disk lookup does go by the server as well as the name. On success it fills in the same
    // record that it was asked with.
    EXPECT_FALSE(db_get_disk_media_labelinfo_record(jcr_, db_, &filter));
    strcpy(filter.StorageServer, "server");
    ASSERT_TRUE(db_get_disk_media_labelinfo_record(jcr_, db_, &filter)) << db_strerror(db_);
    EXPECT_STREQ(filter.StorageName, "unit");
    EXPECT_EQ(filter.VolCapacityBytes, 6000000000u);
}

TEST_F(ListsTest, SettingsOfTheOwnBackup) {
    // The rows hold the odd cases: a setting given twice, one without a value, one without a key,
    // and a unit that does not exist.
    sql("INSERT INTO ResPool (Name) VALUES ('p'); INSERT INTO ResStorageUnit (Name) VALUES ('u');"
        "INSERT INTO SysConfig (param_key, param_value) VALUES ('SysBackupPool', 'old'), ('SysBackupPool', 'p'), "
        "('SysBackupUnit', 'none'), ('SysBackupTime', NULL), ('SysBackupEnable', '1'), (NULL, 'x')");
    SysBackupInfo info;
    // Set beforehand to show that a NULL value leaves the field as it was.
    strcpy(info.SysBackupTime, "mine");
    // False because the unit "none" is not in ResStorageUnit. The fields are filled all the same,
    // and of the two pools the later row, "p", counts.
    EXPECT_FALSE(db_get_sysbackupinfo_record(jcr_, db_, &info));
    EXPECT_STREQ(db_strerror(db_), "") << "an answer, not a failure";
    EXPECT_STREQ(info.SysBackupPool, "p");
    EXPECT_STREQ(info.SysBackupTime, "mine");
    EXPECT_EQ(info.SysBackupEnable, 1);
    sql("UPDATE SysConfig SET param_value='u' WHERE param_value='none'");
    EXPECT_TRUE(db_get_sysbackupinfo_record(jcr_, db_, &info));
    // Now the query itself fails. The return value is the same false as before, and only the error
    // text tells the two cases apart.
    sql("DROP TABLE ResPool");
    EXPECT_FALSE(db_get_sysbackupinfo_record(jcr_, db_, &info));
    EXPECT_STRNE(db_strerror(db_), "");
}

// Every list tells a failure from no rows.
TEST_F(ListsTest, AFailureIsNoEmptyList) {
    // One statement takes away tables that the lists below need. Nothing is put back, so the
    // checks after it can only be of failures.
    sql("DROP TABLE Pool, Client, Log");
    JOB_DBR job;
    MEDIA_DBR volume;
    alist rows;
    EXPECT_FALSE(db_get_joblist_record(jcr_, db_, &rows, &job));
    EXPECT_FALSE(db_get_jobresset_record(jcr_, db_, &rows, &job));
    EXPECT_FALSE(db_get_joblog_record(jcr_, db_, &rows, 1));
    EXPECT_FALSE(db_list_all_media_record(jcr_, db_, &rows, &volume));
    EXPECT_FALSE(db_get_tape_media_labelinfo_record(jcr_, db_, &rows, &volume));
    // A missing list or filter is refused as a failure too.
    EXPECT_FALSE(db_get_joblist_record(jcr_, db_, nullptr, &job));
    EXPECT_FALSE(db_get_joblist_record(jcr_, db_, &rows, nullptr));
}

} // namespace
