// Rows of jobs, and which earlier jobs a new one builds on.
#include "cats/jobs.h"

#include "cats/catalog_fixture.h"

namespace {

// Checks the catalog's job functions by writing rows with plain SQL and comparing the answers,
// mostly as short text. add() writes a job of one fixed minute, so that a second gives both its
// time and its place in the order; chain() then asks for the jobs of an accurate state, and
// start_of() for the time from which the next backup counts its changes. Both put their question
// through jr_, a record for client 1, file set 1 and the Job "it's". What a test sets in jr_ stays
// for its later calls, so JobId, level and client have to be put back where a following question
// needs other values.
class JobsTest : public CatalogTest {
protected:
    JobsTest() {
        // Sets 1 and 2 are two versions of one file set: same name, different MD5. Set 3 has the
        // MD5 of set 1 under another name, which tells a match by name from one by content.
        sql("INSERT INTO FileSet (FileSetId, FileSet, MD5) VALUES (1,'set','a'), (2,'set','b'), (3,'other','a')");
        jr_.ClientId = 1;
        jr_.FileSetId = 1;
        jr_.JobType = 'B';
        // The quote in the name breaks a query that puts it in without escaping.
        strcpy(jr_.Name, "it's");
    }

    // Seconds are those of one minute.
    void add(int id, char level, int start, int end, const char* more = "") {
        // Gives a quoted SQL literal with two digits for the second: 5 becomes '2021-12-01
        // 10:00:05'. The second has to be from 0 to 59.
        auto time = [](int second) {
            return "'2021-12-01 10:00:" + std::string(second < 10 ? "0" : "") + std::to_string(second) + "'";
        };
        // JobTDate is worked out from the end and not from the start, so jobs sort by when they
        // ended. A test that needs the two to disagree changes it through the last argument.
        sql("INSERT INTO Job SET JobId=" + std::to_string(id) + ", Job='job" + std::to_string(id) +
            "', Name='it\\'s', Type='B', JobStatus='T', ClientId=1, FileSetId=1, Level='" + level + "', StartTime=" +
            time(start) + ", EndTime=" + time(end) + ", JobFiles=1, JobTDate=UNIX_TIMESTAMP(" + time(end) + ")");
        // This runs as a second statement, so it can override a column set above or build on its
        // value, as in JobTDate=JobTDate+60.
        if (*more) sql(std::string("UPDATE Job SET ") + more + " WHERE JobId=" + std::to_string(id));
    }

    // Level and start time go into a copy, so jr_ keeps its own; a JobId set in jr_ does take
    // part. The default of 59 lies at the end of the minute in which add() places jobs. A failed
    // call is reported here, which keeps it apart from an empty list.
    std::string chain(char level, int until = 59) {
        JOB_DBR jr = jr_;
        jr.JobLevel = level;
        jr.StartTime = str_to_utime("2021-12-01 10:00:00") + until;
        db_list_ctx list;
        EXPECT_TRUE(db_accurate_get_jobids(jcr_, db_, &jr, &list)) << db_strerror(db_);
        return list.list;
    }

    // Returns the time of day and the job found, as in "10:00:05 job3", or the error text if there
    // is none. Skipping 11 characters drops "2021-12-01 ", so a wrong date would not show. The
    // level stays set in jr_. The job buffer is read after a success alone, because nothing fills
    // it beforehand.
    std::string start_of(char level) {
        jr_.JobLevel = level;
        POOLMEM* start = get_pool_memory(PM_FNAME);
        char job[MAX_NAME_LENGTH];
        bool ok = db_find_job_start_time(jcr_, db_, &jr_, &start, job);
        std::string result = ok ? std::string(start + 11) + " " + job : db_strerror(db_);
        free_pool_memory(start);
        return result;
    }

    JOB_DBR jr_;
};

// Takes one record through creation, start, end and the copy for statistics. The same jr_ goes
// into each step, so the JobId from the creation leads the updates to the row.
TEST_F(JobsTest, RowFollowsTheJob) {
    strcpy(jr_.Job, "it's.1");
    jr_.JobLevel = 'I';
    jr_.AgentType = 'F';
    jr_.JobStatus = 'C';
    // Without a scheduled time the record is refused. The table must still be empty after this,
    // because the SELECT below expects a single row.
    EXPECT_FALSE(db_create_job_record(jcr_, db_, &jr_));
    jr_.SchedTime = str_to_utime("2021-12-01 09:00:00");
    pm_strcpy(jcr_->comment, "\\ and '");
    ASSERT_TRUE(db_create_job_record(jcr_, db_, &jr_)) << db_strerror(db_);
    // HEX shows the comment byte by byte: 5C is the backslash, 27 the quote, and neither was lost
    // or doubled by escaping. StartTime stays NULL until the job starts.
    EXPECT_EQ(sql("SELECT JobStatus, SchedTime, StartTime, HEX(Comment) FROM Job"),
              "C\t2021-12-01 09:00:00\tNULL\t5C20616E642027\n");

    jcr_->setJobStatus(JS_RUNNING);
    jr_.StartTime = jr_.SchedTime + 5;
    // The row was created with level I. The F read back at the end shows that a level changed
    // after creation reaches the catalog.
    jr_.JobLevel = 'F';
    EXPECT_TRUE(db_update_job_start_record(jcr_, db_, &jr_)) << db_strerror(db_);
    EXPECT_EQ(db_update_stats(jcr_, db_, 0), 0) << "it still runs";

    jr_.JobStatus = 'W';
    jr_.EndTime = jr_.StartTime + 5;
    // This is 2 to the power of 40, too large for 32 bits, so a narrower type on the way in or out
    // would lose it.
    jr_.JobBytes = 1ull << 40;
    jr_.BackupLocation = 3;
    EXPECT_TRUE(db_update_job_end_record(jcr_, db_, &jr_)) << db_strerror(db_);
    // The test has not set RealEndTime: the call fills it from EndTime and writes it back into the
    // record.
    EXPECT_EQ(jr_.RealEndTime, jr_.EndTime);

    // The Job name alone identifies the row here, and the JobId comes back from the catalog.
    JOB_DBR read;
    strcpy(read.Job, "it's.1");
    ASSERT_TRUE(db_get_job_record(jcr_, db_, &read)) << db_strerror(db_);
    EXPECT_EQ(read.JobId, jr_.JobId);
    EXPECT_STREQ(read.Name, "it's");
    EXPECT_STREQ(read.cStartTime, "2021-12-01 09:00:05");
    EXPECT_EQ(read.RealEndTime, jr_.EndTime);
    EXPECT_EQ(read.JobTDate, static_cast<uint64>(jr_.EndTime));
    EXPECT_EQ(read.JobBytes, 1ull << 40);
    EXPECT_EQ(read.BackupLocation, 3);
    EXPECT_EQ((std::string{char(read.JobType), char(read.JobLevel), char(read.JobStatus), char(read.AgentType)}),
              "BFWF");

    // The result is the number of jobs copied: 0 while the job ran, 1 now that it has ended, and 0
    // again since a second copy would count it twice.
    EXPECT_EQ(db_update_stats(jcr_, db_, 0), 1);
    EXPECT_EQ(db_update_stats(jcr_, db_, 0), 0) << "copied once";
    JOB_DBR none;
    strcpy(none.Job, "none");
    EXPECT_FALSE(db_get_job_record(jcr_, db_, &none));
    EXPECT_STREQ(db_strerror(db_), "No Job found for JobId 0\n");
}

// The end of a job goes to two places, its row in Job and a row in bs_job_info, and the call
// succeeds if both can be written.
TEST_F(JobsTest, EndNeedsTheRowAndItsCopy) {
    strcpy(jr_.Job, "it's.1");
    jr_.JobStatus = 'T';
    sql("INSERT INTO bs_system_config_info VALUES ('open', '1')");
    jr_.JobId = 77;
    EXPECT_FALSE(db_update_job_end_record(jcr_, db_, &jr_)) << "there is no such job";
    EXPECT_NE(strstr(db_strerror(db_), "Update failed: affected_rows=0"), nullptr) << db_strerror(db_);
    // The copy is written even though the update of the missing Job row has failed.
    EXPECT_EQ(sql("SELECT job_name, job_status FROM bs_job_info"), "it's.1\tT\n");
    add(77, 'F', 1, 2);
    EXPECT_TRUE(db_update_job_end_record(jcr_, db_, &jr_)) << db_strerror(db_);
    // Now the Job row exists and the copy has no table, so the failure below can come from the
    // copy alone.
    sql("DROP TABLE bs_job_info");
    EXPECT_FALSE(db_update_job_end_record(jcr_, db_, &jr_));
}

TEST_F(JobsTest, VolumesInTheOrderWritten) {
    // Volume B has StorageId 0, for which there is no Storage row.
    sql("INSERT INTO Storage (StorageId, Name) VALUES (4, 'store');"
        "INSERT INTO Media (MediaId, VolumeName, MediaType, StorageId, Slot) VALUES (1,'A','File',4,2), "
        "(2,'B','File',0,0)");
    // The job writes on volume 1, then 2, then 1 again. EndBlock is 8, 9 and 8, so the end noted
    // for each volume can be told apart.
    for (DBId_t media : {1, 2, 1}) {
        JOBMEDIA_DBR jm;
        jm.JobId = 9;
        jm.MediaId = media;
        jm.StartFile = 1;
        jm.StartBlock = 2;
        jm.EndBlock = 7 + media;
        EXPECT_TRUE(db_create_jobmedia_record(jcr_, db_, &jm)) << db_strerror(db_);
    }
    // VolIndex is not set by the test: the call numbers the stretches of a job from 1 in the order
    // of creation. Media also takes over the end of what was written.
    EXPECT_EQ(sql("SELECT MediaId, VolIndex FROM JobMedia"), "1\t1\n2\t2\n1\t3\n");
    EXPECT_EQ(sql("SELECT EndBlock FROM Media"), "8\n9\n");

    POOLMEM* names = get_pool_memory(PM_FNAME);
    EXPECT_EQ(db_get_job_volume_names(jcr_, db_, 9, &names), 2);
    // Volume A was written first but has the last stretch, index 3 against 2 for B, so B comes
    // first. Its two stretches give one name.
    EXPECT_STREQ(names, "B|A") << "by the last stretch of each";
    EXPECT_EQ(db_get_job_volume_names(jcr_, db_, 10, &names), 0);
    free_pool_memory(names);

    VOL_PARAMS* stretches = nullptr;
    ASSERT_EQ(db_get_job_volume_parameters(jcr_, db_, 9, &stretches), 3);
    // File and block are packed into one address with the file in the upper 32 bits: 1 *
    // 4294967296 + 2.
    EXPECT_EQ(stretches[0].StartAddr, 4294967298u);
    EXPECT_STREQ(stretches[0].Storage, "store");
    EXPECT_EQ(stretches[0].Slot, 2);
    EXPECT_STREQ(stretches[1].VolumeName, "B");
    // A volume without a storage must stay in the list with an empty name. Dropping it would lose
    // a stretch of the job.
    EXPECT_STREQ(stretches[1].Storage, "");
    // The call has allocated the array, and the caller frees it as one block.
    bfree(stretches);

    MEDIA_DBR volume;
    volume.MediaId = 1;
    db_list_ctx jobs;
    EXPECT_TRUE(db_get_volume_jobids(jcr_, db_, &volume, &jobs));
    // Job 9 has two stretches on volume 1 and is listed once.
    EXPECT_STREQ(jobs.list, "9");
}

// An Incremental counts from the newest good backup, a Differential from the newest Full. The
// steps share one set of rows, so each add() changes what the later questions find.
TEST_F(JobsTest, LevelsBuildOnEarlierJobs) {
    EXPECT_EQ(start_of('I'), "No prior Full backup Job record found.\n");
    add(1, 'F', 1, 2);
    add(2, 'D', 3, 4);
    add(3, 'I', 5, 6);
    // Job 5 is newer than job 3 but failed, so the answers below must pass it over.
    add(5, 'D', 9, 10, "JobStatus='f'");
    EXPECT_EQ(start_of('I'), "10:00:05 job3");
    EXPECT_EQ(start_of('D'), "10:00:01 job1");
    // The texts were written in a time zone that was two hours ahead of today's.
    sql("UPDATE Job SET JobTDate=JobTDate-7200");
    // The clock text of job 3 still says 10:00:05, but its JobTDate is now 7200 seconds below its
    // EndTime. The start is moved by that difference, which gives 08:00:05.
    EXPECT_EQ(start_of('I'), "08:00:05 job3");
    sql("UPDATE Job SET JobTDate=JobTDate+7200");
    // A restore would begin with the Full of another version of the file set, which may lack files that this one names.
    add(4, 'F', 7, 8, "FileSetId=2");
    // Jobs 1 to 3 of the old version are still there, but neither level may fall back on them.
    for (char level : {'I', 'D'}) {
        EXPECT_EQ(start_of(level), "The FileSet has been changed since the last Full backup.\n");
    }
    // A Full has no earlier job to count from, so its level is refused when no JobId is given; 70
    // is the character F.
    EXPECT_EQ(start_of('F'), "Unknown level=70\n");
    // With a JobId the question is about that job itself: its own start comes back, although it
    // failed. The JobId has to return to 0 before the next search.
    jr_.JobId = 5;
    EXPECT_EQ(start_of('F'), "10:00:09 job5");
    jr_.JobId = 0;

    int level = 0;
    // The level of the failed job comes back through the last argument, so that the caller can
    // repeat it at that level.
    EXPECT_TRUE(db_find_failed_job_since(jcr_, db_, &jr_, "2021-12-01 10:00:05", level));
    EXPECT_EQ(level, 'D');
    sql("UPDATE Job SET FileSetId=0 WHERE JobId=5"); // it was killed while it waited for others
    EXPECT_TRUE(db_find_failed_job_since(jcr_, db_, &jr_, "2021-12-01 10:00:05", level));
    // Job 5 began at exactly 10:00:09. A job that began at the given time does not count as later.
    EXPECT_FALSE(db_find_failed_job_since(jcr_, db_, &jr_, "2021-12-01 10:00:09", level));

    char time[MAX_TIME_LENGTH];
    EXPECT_TRUE(db_find_last_job_start_time_by_name(jcr_, db_, "it's", time, sizeof(time)));
    EXPECT_STREQ(time, "2021-12-01 10:00:09");
    // A policy that has no jobs yet answers with its CreateTime, taken over as text. The size of 4
    // leaves room for three characters and the closing zero, hence "the".
    sql("INSERT INTO BackupPolicy (Name, Type, AgentType, Level, CreateTime) VALUES ('new', 'B', 'F', 'F', 'then')");
    EXPECT_TRUE(db_find_last_job_start_time_by_name(jcr_, db_, "new", time, 4));
    EXPECT_STREQ(time, "the");
    EXPECT_FALSE(db_find_last_job_start_time_by_name(jcr_, db_, "none", time, sizeof(time)));

    jr_.JobLevel = 'O';
    EXPECT_TRUE(db_find_last_jobid(jcr_, db_, "it's", &jr_));
    // Job 5 has the higher JobId but failed, so job 4 is the last one.
    EXPECT_EQ(jr_.JobId, 4u);
    jr_.JobLevel = 'C';
    EXPECT_FALSE(db_find_last_jobid(jcr_, db_, nullptr, &jr_)) << "no verify has initialised the catalog";
    // Finding nothing is an ordinary answer and must not cancel the job that asked.
    EXPECT_FALSE(jcr_->is_job_canceled());
}

// What only a removed backup held would be in no backup until the next Full.
TEST_F(JobsTest, AGapIsSeenByTheNextJob) {
    // start_of() hands back error texts unchanged, so this has to match the message to the letter.
    const char* gap = "Backups that the last one builds on have been removed.\n";
    struct Case {
        const char* jobs; // the levels of the jobs 1, 2, ...: each begins and ends in a second of its own
        // Each entry is one call. Removing "1,2" together and "1" before "2" can take different
        // paths, since the second call finds what the first has marked.
        std::vector<const char*> removed;
        bool is_gap;
        const char* what;
    };
    // The jobs of "FIFII" are 1 to 5. Without 3 the jobs 4 and 5 have lost their Full, and job 1
    // does not replace it. In "FIDII" job 2 may go, because the Differential 3 holds the changes
    // since job 1 too.
    for (const Case& test : std::vector<Case>{
             {"FIFII", {"3"}, true, "the newer of two Fulls"},
             {"FIFII", {"1,2"}, false, "a whole old chain"},
             {"FIFII", {"1", "2"}, false, "an old chain in two parts"},
             {"FIFII", {"1"}, false, "an old Full alone"},
             {"FIFII", {"3,4,5"}, false, "a whole new chain"},
             {"FIFII", {"3", "5", "4"}, false, "the same one by one"},
             {"FIFII", {"5", "4"}, false, "the end of a chain"},
             {"FIFII", {"2,4"}, true, "an Incremental in the middle"},
             {"FIDII", {"2"}, false, "what a Differential holds too"},
             {"FIDII", {"3"}, true, "a Differential"},
             {"FFIDI", {"2"}, true, "the Full below a Differential"},
             {"FFIDD", {"4"}, false, "the older of two Differentials"},
             {"FIIfI", {"4"}, false, "an Incremental that failed"},
             {"FIIeI", {"4"}, false, "an Incremental without files"},
         }) {
        SCOPED_TRACE(std::string(test.jobs) + ", " + test.what);
        sql("DELETE FROM Job");
        int id = 0;
        for (const char* job = test.jobs; *job; job++, id++) {
            // A small letter stands for a special Incremental: f failed although it has files, e
            // succeeded without any. Neither holds something that a later job would miss.
            const char* more = *job == 'f' ? "JobFiles=5, JobStatus='f'" : *job == 'e' ? "JobFiles=0" : "JobFiles=5";
            add(id + 1, isupper(*job) ? *job : 'I', id + 1, id + 1, more);
        }
        for (const char* jobs : test.removed) ASSERT_TRUE(db_remove_jobs(db_, jobs)) << db_strerror(db_);
        // Any other answer, be it a start time or another message, counts as no gap. Both levels
        // report one: without jobs 2 and 4 of "FIFII" even a Differential does, although its Full
        // is still there.
        for (char level : {'I', 'D'}) EXPECT_EQ(start_of(level) == gap, test.is_gap) << start_of(level);
        if (!test.is_gap) continue;
        add(50, 'F', 50, 50);
        EXPECT_EQ(start_of('I'), "10:00:50 job50") << "a new Full ends it";
    }
}

// An Oracle server leaves out what it has ever saved, so the next incremental needs a full backup with all behind it.
TEST_F(JobsTest, NoIncrementalOfAnOracleServerBuildsOnWhatIsGone) {
    // Gives the name of the full backup that an incremental may build on, or an empty text if
    // there is none.
    auto newest_full = [&] {
        POOLMEM* start = get_pool_memory(PM_FNAME);
        char job[MAX_NAME_LENGTH];
        db_find_last_job_start_time(jcr_, db_, &jr_, &start, job, L_ORACLE_FULL);
        free_pool_memory(start);
        return std::string(job);
    };
    struct Case {
        const char *jobs, *removed, *newest;
    };
    // Without job 3 of "XZXZ" the full job 1 is still there, yet the server will not send again
    // what job 3 had saved, so no full is left to build on. Without 1 and 2 the chain from job 3
    // is whole.
    for (const Case& test : std::vector<Case>{
             {"XZXZ", "1,2", "job3"},
             {"XZXZ", "3", ""},
             {"XZXZ", "4", ""},
             {"XYY", "2", "job1"}, // the later one has it all
             {"XYY", "2,3", ""},
             {"XYY", "3", ""},
         }) {
        sql("DELETE FROM Job");
        for (int id = 1; test.jobs[id - 1]; id++) add(id, test.jobs[id - 1], id, id, "JobBytes=5");
        ASSERT_TRUE(db_remove_jobs(db_, test.removed)) << db_strerror(db_);
        EXPECT_EQ(newest_full(), test.newest) << test.jobs << " without " << test.removed;
    }
    // Another Job of the instance has made the last full backup.
    for (const char* level : {"Level='X'", "Level='F', AgentType='O'", "Level='F'"}) {
        sql("DELETE FROM Job");
        add(1, 'X', 1, 1, "JobBytes=5");
        // The removed backup has another name and another file set, yet it counts for the same
        // client. The level given last replaces the X from add().
        add(2, 'X', 2, 2, (std::string("JobBytes=5, Name='trial', FileSetId=3, ") + level).c_str());
        ASSERT_TRUE(db_remove_jobs(db_, "2")) << db_strerror(db_);
        // A Full with AgentType O weighs as much as level X. A plain Full holds files of the
        // client and nothing of the Oracle server, so job 1 stays usable.
        EXPECT_EQ(newest_full(), strcmp(level, "Level='F'") == 0 ? "job1" : "") << level;
    }
    // Hourly jobs of the logs may be kept for a shorter time.
    sql("INSERT INTO Filename (FilenameId, Name) VALUES (2,'dozuze_archive_ORCL_1_1_1'), (3,'renamed')");
    // With names up to 2 the removed job has no file besides archived logs that would matter, and
    // job 1 stays. The file "renamed" is not known as a log, so its loss counts.
    for (int last_name : {2, 3}) {
        sql("DELETE FROM Job");
        add(1, 'X', 1, 1, "JobBytes=5");
        add(2, 'X', 2, 2, "JobBytes=5, Name='logs', FileSetId=3");
        for (int name = 1; name <= last_name; name++) {
            sql("INSERT INTO File SET JobId=2, PathId=1, LStat='', FilenameId=" + std::to_string(name));
        }
        ASSERT_TRUE(db_remove_jobs(db_, "2")) << db_strerror(db_);
        EXPECT_EQ(newest_full(), last_name == 2 ? "job1" : "");
    }
    sql("DELETE FROM Job");
    // Job 1 runs from 1 to 9 and the clone from 2 to 8, within it. What the clone saved may be
    // lacking in job 1, although job 1 ended later.
    add(1, 'X', 1, 9, "JobBytes=5");
    add(2, 'X', 2, 8, "JobBytes=5, Name='clone'");
    add(3, 'X', 2, 8, "JobBytes=5, Name='clone', Type='C', PriorJobId=2");
    ASSERT_TRUE(db_remove_jobs(db_, "2")) << db_strerror(db_);
    EXPECT_EQ(newest_full(), "job1") << "the copy has it";
    ASSERT_TRUE(db_remove_jobs(db_, "3")) << db_strerror(db_);
    EXPECT_EQ(newest_full(), "") << "a part of it is gone";
}

// Copies and virtual fulls have the times of another job.
TEST_F(JobsTest, WhatAnotherJobHoldsTooIsNoGap) {
    // Answers with all jobs marked so far, not just those of this call, because the rows stay
    // until fill(). GROUP_CONCAT over no rows gives NULL, which here means no mark.
    auto remove = [&](const char* jobs) {
        EXPECT_TRUE(db_remove_jobs(db_, jobs)) << db_strerror(db_);
        return sql("SELECT GROUP_CONCAT(JobId ORDER BY JobId) FROM Job WHERE JobMissingFiles>0");
    };
    // Jobs 1 and 2 are Fulls and 3 to 5 Incrementals, so those three build on job 2 and nothing
    // builds on job 1.
    auto fill = [&] {
        sql("DELETE FROM Job");
        for (int id : {1, 2, 3, 4, 5}) add(id, id <= 2 ? 'F' : 'I', id, id, "JobFiles=5");
    };
    // The tests give this comment to rows that were made from other jobs and carry their times.
    const std::string copy = "JobFiles=5, Comment='Stands for \"job\"'";
    fill();
    add(6, 'F', 2, 2, (copy + ", Type='C', PriorJobId=2").c_str());
    add(7, 'F', 2, 2, (copy + ", Type='C', PriorJobId=2").c_str());
    EXPECT_EQ(remove("2"), "NULL\n");
    EXPECT_EQ(remove("6"), "NULL\n") << "the next copy";
    EXPECT_EQ(remove("7"), "3,4,5\n") << "the last one";

    fill();
    add(6, 'F', 4, 4, copy.c_str()); // made of 2, 3 and 4
    // Its sources 2, 3 and 4 are all there, so nothing is lost with the virtual Full. It is added
    // again for the opposite order.
    EXPECT_EQ(remove("6"), "NULL\n");
    add(6, 'F', 4, 4, copy.c_str());
    EXPECT_EQ(remove("2"), "3,4\n") << "job 5 builds on the virtual Full";
    EXPECT_EQ(remove("6"), "3,4,5\n");

    fill();
    add(6, 'I', 4, 4, (copy + ", Type='C', PriorJobId=4").c_str());
    EXPECT_EQ(remove("2"), "3,4,5\n");
    // While job 4 was there it alone bore the mark. When it goes, its copy 6 takes its place and
    // must take over the mark, or the gap would be forgotten.
    EXPECT_EQ(remove("4,5"), "3,6\n") << "the copy has the same gap";

    // A job that waits has chosen what it builds on.
    fill();
    add(6, 'I', 6, 6, "JobStatus='C', FileSetId=0");
    // Jobs 3 to 6 build on the newer Full, job 2, so job 1 is not missed.
    EXPECT_EQ(remove("1"), "NULL\n");
    add(7, 'F', 7, 7, "JobStatus='R'");
    // Job 6 has no file set yet and must be marked all the same, or it would later end as if its
    // base were whole.
    EXPECT_EQ(remove("5"), "6\n") << "a Full that runs builds on nothing";

    fill();
    add(6, 'B', 1, 1, "Name='base', JobFiles=5");
    // The Full leaves files to the base job 6. Without that job the Full has a gap, and so has
    // each Incremental above it.
    sql("UPDATE Job SET HasBase=1 WHERE JobId=2; INSERT INTO BaseFiles (BaseJobId, JobId, FileId) VALUES (6,2,1)");
    EXPECT_EQ(remove("6"), "2,3,4,5\n");
}

// Whoever removes a backup learns what only it held, whichever Job made it and whatever was built on it.
TEST_F(JobsTest, ARemovalIsSeenByAllThatBuildOnIt) {
    // Empties the tables after reading the marks, so each block below starts afresh and may use
    // the same JobIds.
    auto remove = [&](const char* jobs) {
        EXPECT_TRUE(db_remove_jobs(db_, jobs)) << db_strerror(db_);
        const std::string marked = sql("SELECT GROUP_CONCAT(JobId ORDER BY JobId) FROM Job WHERE JobMissingFiles>0");
        sql("DELETE FROM Job; DELETE FROM BaseFiles; DELETE FROM File");
        return marked;
    };
    const char* successor = "Comment='Stands for \"job\"'";
    add(1, 'F', 1, 1);
    // File set 2 is another version of set 1 under the same name, and job 2 is the newest Full
    // before job 3.
    add(2, 'F', 2, 2, "Name='other', FileSetId=2");
    add(3, 'I', 3, 3);
    add(4, 'F', 4, 4, "FileSetId=3");
    EXPECT_EQ(remove("2"), "3\n") << "of another Job, but with the same files";

    add(1, 'F', 1, 1);
    add(2, 'I', 2, 2);
    // Job 4 counts its changes from the virtual Full, which has the time of job 2. Once that is
    // gone, job 4 on top of job 1 lacks what changed up to job 2.
    add(3, 'F', 2, 2, successor); // a virtual Full
    add(4, 'D', 4, 4);
    add(5, 'I', 5, 5);
    EXPECT_EQ(remove("3"), "4,5\n") << "the Differential lacks what the Incremental has";

    add(1, 'F', 1, 1);
    add(2, 'F', 2, 2);
    add(5, 'I', 3, 3, (successor + std::string(", PriorJobId=3")).c_str()); // it was moved
    add(4, 'F', 3, 3, successor);
    add(6, 'I', 6, 6);
    EXPECT_EQ(remove("2,4"), "5,6\n") << "the Incremental is no twin of the virtual Full any more";

    add(1, 'F', 1, 1);
    add(2, 'I', 2, 2);
    add(3, 'D', 3, 3);
    // Its time is that of job 2, but its JobId is above that of the Differential, which therefore
    // ran before it and was built on job 1.
    add(4, 'F', 2, 2, successor);
    EXPECT_EQ(remove("4"), "NULL\n") << "a virtual Full of the past is nobody's base";

    add(1, 'F', 1, 1);
    add(2, 'I', 2, 2);
    // RealEndTime tells when the virtual Full was really there: at second 5. The Differential
    // began at 6, so it did build on it in spite of its lower JobId.
    add(4, 'F', 2, 2, (successor + std::string(", RealEndTime='2021-12-01 10:00:05'")).c_str());
    add(3, 'D', 6, 7);
    EXPECT_EQ(remove("4"), "3\n") << "but this Differential had to wait, and began when that was there";

    // The copy of a base job takes its place with all files.
    add(1, 'B', 1, 1, "Name='base'");
    add(2, 'F', 2, 2, "HasBase=1");
    add(3, 'B', 1, 1, "Name='base', Type='C', PriorJobId=1, Comment='Stands for \"job\"'");
    sql("INSERT INTO File (FileId, JobId, PathId, FilenameId, LStat) VALUES (1,1,5,6,''), (2,1,5,7,''), (8,3,5,7,''), "
        "(9,3,5,6,''); INSERT INTO BaseFiles (BaseJobId, JobId, FileId) VALUES (1,2,1), (1,2,2)");
    EXPECT_TRUE(db_remove_jobs(db_, "1")) << db_strerror(db_);
    // The references move to the copy by path and name, not by order: file 1 (path 5, name 6)
    // becomes 9, and file 2 (path 5, name 7) becomes 8.
    EXPECT_EQ(sql("SELECT BaseJobId, FileId FROM BaseFiles ORDER BY FileId"), "3\t8\n3\t9\n");
    // There is no job 4: the call just reads the marks left by the removal of job 1 and clears the
    // tables.
    EXPECT_EQ(remove("4"), "NULL\n");
}

// Another Job that saves the same files began before the last one of this Job, and ended later.
TEST_F(JobsTest, ChangesCountFromTheStartOfAnOverlappingJob) {
    add(1, 'F', 1, 2);
    add(2, 'F', 5, 30, "Name='other'");
    add(3, 'I', 6, 7);
    // The name is from job 3 but the time from job 2. Job 2 ended later, so its files are the
    // latest state known, and a file may have changed since it read it at second 5.
    EXPECT_EQ(start_of('I'), "10:00:05 job3");
    add(4, 'I', 31, 32);
    // Job 4 began after job 2 had ended, so its own start is enough.
    EXPECT_EQ(start_of('I'), "10:00:31 job4");
}

// A job that takes the place of another one later must not come before or behind its neighbours.
TEST_F(JobsTest, EachBackupHasItsOwnPlaceInTime) {
    jr_.JobStatus = 'T';
    jr_.JobFiles = 1;
    jr_.EndTime = str_to_utime("2021-12-01 10:00:30");
    std::string stamps;
    for (JobId_t id : {1, 2, 3, 4}) {
        add(static_cast<int>(id), id == 1 ? 'F' : 'I', 30, 30);
        // Sets a wrong stamp, so that the value found below must come from the call.
        sql("UPDATE Job SET JobTDate=5 WHERE JobId=" + std::to_string(id));
        jr_.JobId = id;
        // The call fills RealEndTime, and without this line the value from the round before would
        // go into the next one.
        jr_.RealEndTime = 0;
        jr_.ClientId = id == 4 ? 2 : 1;
        EXPECT_TRUE(db_update_job_end_record(jcr_, db_, &jr_)) << db_strerror(db_);
        stamps += std::to_string(jr_.JobTDate - static_cast<uint64>(jr_.EndTime)) + " ";
    }
    // All four end in the same second. The second and third backup of client 1 are moved on by 1
    // and 2 seconds, while the record of client 2 begins at 0 again.
    EXPECT_EQ(stamps, "0 1 2 0 ");
}

// Once their time has come, they would hide the newer ones.
TEST_F(JobsTest, BackupsOfAClockThatWasAheadStayBeforeLaterOnes) {
    // 1000 days are 86400000 seconds, so JobTDate stays in step with the two clock texts.
    constexpr char ahead[] = "StartTime=StartTime+INTERVAL 1000 DAY, EndTime=EndTime+INTERVAL 1000 DAY, "
                             "JobTDate=JobTDate+86400000";
    add(1, 'F', 1, 2);
    add(2, 'F', 3, 4, ahead);
    add(3, 'I', 5, 6, ahead);
    EXPECT_EQ(start_of('I'), "10:00:05 job3");
    jr_.JobStatus = 'T';
    jr_.JobFiles = 1;
    for (int id : {4, 5}) {
        // Job 4 runs from 40 to 41 and job 5 from 50 to 51, far before the stamps of jobs 2 and 3.
        // Even so, the lookups after their ends must take them as the newest.
        add(id, id == 4 ? 'F' : 'I', 10 * id, 10 * id + 1);
        jr_.JobId = static_cast<JobId_t>(id);
        jr_.FileSetId = id == 4 ? 2 : 1; // the file set was changed, and changed back
        jr_.EndTime = str_to_utime("2021-12-01 10:00:00") + 10 * id + 1;
        jr_.RealEndTime = 0;
        EXPECT_TRUE(db_update_job_end_record(jcr_, db_, &jr_)) << db_strerror(db_);
    }
    // With job 4 in another version of the file set, the lookups would refuse an Incremental.
    sql("UPDATE Job SET FileSetId=1");
    jr_.JobId = 0;
    EXPECT_EQ(start_of('I'), "10:00:50 job5");
    EXPECT_EQ(start_of('D'), "10:00:40 job4");
    const StateQuestion newest = {.ClientId = 1, .FileSetId = 1};
    ClientState state;
    EXPECT_TRUE(db_get_client_state(jcr_, db_, newest, &state)) << db_strerror(db_);
    EXPECT_EQ(list_of(state.jobs), "4,5");
    jr_.JobLevel = 'O';
    EXPECT_TRUE(db_find_last_jobid(jcr_, db_, "it's", &jr_));
    EXPECT_EQ(jr_.JobId, 5u) << "the one to verify";
    jr_.JobId = 0;
    add(7, 'F', 7, 8, "JobStatus='f', StartTime=NOW()+INTERVAL 2 YEAR");
    int level = 0;
    // A start two years ahead is later than any time asked about until then, so this failure would
    // be found again by each following job.
    EXPECT_FALSE(db_find_failed_job_since(jcr_, db_, &jr_, "2021-12-01 10:00:50", level)) << "each would be a Full";
    // MySQL assigns from left to right, so JobTDate takes the StartTime that was set just before
    // it.
    add(6, 'I', 55, 56, "Name='other', StartTime=NOW()+INTERVAL 2 YEAR, JobTDate=UNIX_TIMESTAMP(StartTime)");
    EXPECT_TRUE(db_get_client_state(jcr_, db_, newest, &state)) << db_strerror(db_);
    EXPECT_EQ(list_of(state.jobs), "4,5,6") << "it may have pruned all others";
    EXPECT_EQ(start_of('I'), "The last backup began in the future: the clock has been set back since.\n");
}

TEST_F(JobsTest, AStateTellsWhatItLacks) {
    // Puts all four parts of the answer into one text, so a job that moves from one part to
    // another shows in the comparison.
    auto state = [this](bool readable) {
        StateQuestion question = {.ClientId = 1, .FileSetId = 1};
        question.readable = readable;
        ClientState found;
        EXPECT_TRUE(db_get_client_state(jcr_, db_, question, &found)) << db_strerror(db_);
        return list_of(found.jobs) + " spare " + list_of(found.spare) + " left out " + list_of(found.left_out) +
               " broken " + std::to_string(found.broken);
    };
    sql("INSERT INTO Media (MediaId, VolumeName, MediaType, Enabled) VALUES (1,'A','File',1), (2,'B','File',0)");
    // The levels of jobs 1 to 6 are F, I, D, I, D, I. The state is the Full, the last Differential
    // and what follows it: 1, 5 and 6.
    for (int id = 1; id <= 6; id++) add(id, "FIDIDI"[id - 1], id, id);
    EXPECT_EQ(state(true), "1,5,6 spare  left out  broken 0") << "what lies on no volume is in a bucket";
    // Job 5 alone lies on volume B, which is disabled.
    sql("INSERT INTO JobMedia (JobId, MediaId) SELECT JobId, IF(JobId=5,2,1) FROM Job");
    // Without the Differential 5 the older one has to serve, so 3 and 4 come in to cover the
    // changes up to job 6.
    EXPECT_EQ(state(true), "1,3,4,6 spare  left out 5 broken 0");
    EXPECT_EQ(state(false), "1,5,6 spare  left out  broken 0");
    // A Differential with errors may lack files, so the jobs that it would replace are kept as
    // spares beside it.
    sql("UPDATE Job SET JobErrors=1 WHERE JobId=5");
    EXPECT_EQ(state(false), "1,3,4,5,6 spare 3,4 left out  broken 0") << "some files are only there";
    sql("UPDATE Job SET JobMissingFiles=1 WHERE JobId IN (4,6)");
    // Jobs 4 and 6 are both marked, but broken has room for one JobId and gives 6.
    EXPECT_EQ(state(false), "1,3,4,5,6 spare 3,4 left out  broken 6");
    add(7, 'F', 7, 7, "JobFiles=0");
    EXPECT_EQ(state(false), "1,3,4,5,6 spare 3,4 left out  broken 6") << "a Full without files holds no state";

    // The next backup relies on what it can rely on, and finds out what else has gone.
    Foundation foundation;
    // Both rounds use one Foundation, so the second call must replace the lists of the first. A
    // Differential relies on the Full alone and passes over 2 to 6.
    for (char level : {'I', 'D'}) {
        jr_.JobLevel = level;
        EXPECT_TRUE(db_get_foundation(jcr_, db_, jr_, &foundation));
        EXPECT_EQ(list_of(foundation.jobs) + " passed " + list_of(foundation.passed),
                  level == 'I' ? "1,5,6 passed 3,4" : "1 passed 2,3,4,5,6");
    }

    add(8, 'F', 6, 6, "Comment='Stands for \"job6\"'");
    add(9, 'I', 6, 6, "PriorJobId=6, Comment='Stands for \"job6\"', JobMissingFiles=1");
    // Job 9 has the same time, a higher JobId and a mark for missing files. None of that may put
    // it on top of the virtual Full.
    EXPECT_EQ(state(false), "8 spare  left out  broken 0") << "a virtual Full has all that was moved later";
}

TEST_F(JobsTest, ChainOfAnAccurateState) {
    // An empty catalog gives an empty list and no error.
    EXPECT_EQ(chain('I'), "");
    add(1, 'F', 1, 2);
    add(2, 'I', 3, 4);
    add(3, 'F', 5, 6);
    add(4, 'I', 7, 8);
    add(5, 'D', 9, 10, "FileSetId=2");
    add(6, 'D', 11, 12, "FileSetId=3"); // another file set
    add(7, 'D', 11, 12, "JobStatus='f'");
    add(9, 'I', 13, 14);
    add(8, 'I', 15, 16, "JobStatus='W'");
    EXPECT_EQ(chain('F'), "3");
    EXPECT_EQ(chain('D'), "3");
    // Job 5 belongs to another version of the same file set and counts, so job 4 before it is
    // dropped. Job 9 comes before job 8 because it ended earlier: time decides, not the JobId.
    EXPECT_EQ(chain('I'), "3,5,9,8");
    // Job 9 starts at exactly 13 and is included, job 8 starts at 15 and is not.
    EXPECT_EQ(chain('f', 13), "3,5,9");
    jr_.ClientId = 2;
    EXPECT_EQ(chain('I'), "");
}

// Small jobs in a row begin and end within one second: none may be missing, none before the Full may come back.
TEST_F(JobsTest, ChainWithinOneSecond) {
    add(1, 'I', 5, 5);
    add(2, 'F', 5, 5);
    add(3, 'I', 5, 5);
    add(4, 'D', 5, 5);
    add(5, 'I', 5, 6);
    add(6, 'I', 6, 6);
    // Jobs 1 to 4 have the same times, so the JobId decides: job 1 lies before the Full 2, and job
    // 3 before the Differential 4, which replaces it.
    EXPECT_EQ(chain('I'), "2,4,5,6");
    jr_.JobId = 3;
    EXPECT_EQ(chain('I', 5), "2,3") << "the state at a job knows nothing of later ones";
    jr_.JobId = 7;
    EXPECT_EQ(chain('I', 3), "2,4,5,6") << "the clock was set back by two seconds";
    jr_.JobId = 0;

    // A Full made of earlier jobs takes the times of the last of them (5): its JobId is higher than that of the job
    // that ran meanwhile.
    add(7, 'F', 5, 6);
    // Job 7 ends in the same second as 5 and 6 and has the highest JobId, so it counts as the last
    // and covers both.
    EXPECT_EQ(chain('I'), "7");
    // The stamps are now second 4 for jobs 1 to 4, 5 for job 7, and 6 for jobs 5 and 6. The
    // virtual Full thus gets a place of its own before the two that build on it.
    sql("UPDATE Job SET EndTime='2021-12-01 10:00:05', JobTDate=JobTDate-1 WHERE JobId=7;"
        "UPDATE Job SET JobTDate=JobTDate-1 WHERE JobId IN (1,2,3,4)");
    EXPECT_EQ(chain('I'), "7,5,6");
}

// After the change to winter time jobs have earlier clock texts than those before it.
TEST_F(JobsTest, ChainOverTheHourThatComesTwice) {
    // A minute plays the part of the hour here. The ends by JobTDate are 55, 75, 85 and 114, while
    // the clock texts would place jobs 2 and 3 before the Full.
    add(1, 'F', 50, 55);
    add(2, 'I', 10, 15, "JobTDate=JobTDate+60");
    add(3, 'D', 20, 25, "JobTDate=JobTDate+60");
    add(4, 'I', 52, 54, "JobTDate=JobTDate+60");
    EXPECT_EQ(chain('I', 58), "1,3,4");
    jr_.JobId = 3;
    // Reading the whole row takes over the times of job 3 as well. Its level D is replaced
    // afterwards, since the question is for an Incremental.
    ASSERT_TRUE(db_get_job_record(jcr_, db_, &jr_));
    db_list_ctx list;
    jr_.JobLevel = 'I';
    EXPECT_TRUE(db_accurate_get_jobids(jcr_, db_, &jr_, &list));
    EXPECT_STREQ(list.list, "1,3") << "the state at a job knows nothing of later ones";
}

TEST_F(JobsTest, BaseJobs) {
    add(1, 'B', 1, 2);
    add(2, 'B', 3, 4);
    add(3, 'F', 5, 6, "HasBase=1");
    sql("INSERT INTO BaseFiles (BaseJobId, JobId, FileId) VALUES (2,3,1), (2,3,2)");
    // A value that no job has, so that the answers 2 and 0 below must have been written by the
    // call.
    JobId_t base = 77;
    EXPECT_TRUE(db_get_base_jobid(jcr_, db_, &jr_, &base)) << db_strerror(db_);
    EXPECT_EQ(base, 2u);
    db_list_ctx used;
    EXPECT_TRUE(db_get_used_base_jobids(jcr_, db_, "3,1", &used)) << db_strerror(db_);
    // Two files refer to base job 2, which is still listed once.
    EXPECT_STREQ(used.list, "2");
    strcpy(jr_.Name, "none");
    EXPECT_TRUE(db_get_base_jobid(jcr_, db_, &jr_, &base));
    // No base job is a success with JobId 0, so a caller has to look at both the result and the
    // number.
    EXPECT_EQ(base, 0u);
    sql("DROP TABLE FileSet");
    db_list_ctx list;
    EXPECT_FALSE(db_accurate_get_jobids(jcr_, db_, &jr_, &list)) << "a failure is no empty list";
}

} // namespace
