// No statement of a job, a restore or a prune reads a whole table: a catalog grows to a hundred million files. The
// server records what the library asks; then it explains each statement over tables that are worth an index.
#include "cats/catalog_fixture.h"
#include "cats/job_times.h"
#include "cats/query_plans.h"
#include "lib/messages/report.h"

namespace {

// Sends the statements of a backup, a restore and a prune over well-filled tables while the server
// records them, and then has the recorded ones explained to see that they use an index. back_up,
// restore and prune do little with the answers, since what counts is that a statement was sent.
// They work on the same catalog and must run in that order: restore reads jobs 55 and 56, whose
// rows prune deletes. back_up runs twice, once for each road by which file records reach the
// tables.
class IndexesTest : public CatalogTest {
protected:
    template<class... A>
    void run(const char* format, A... arguments) {
        POOL_MEM statement(PM_MESSAGE);
        // The format is chosen at run time, so it is up to the caller that the arguments match it
        // in number and type.
        Mmsg(statement, runtime_format(format), arguments...);
        EXPECT_TRUE(db_sql_query(db_, statement.c_str(), ignore, nullptr)) << db_strerror(db_);
    }
    static int ignore(void*, int, char**) { return 0; }

    void back_up(bool by_batch);
    void restore();
    void prune();
};

void IndexesTest::back_up(bool by_batch) {
    CLIENT_DBR client;
    strcpy(client.Name, "7");
    EXPECT_TRUE(db_create_client_record(jcr_, db_, &client));
    FILESET_DBR set;
    strcpy(set.FileSet, "2");
    strcpy(set.MD5, "6");
    EXPECT_TRUE(db_create_fileset_record(jcr_, db_, &set));
    POOL_DBR pool;
    strcpy(pool.Name, "9");
    EXPECT_TRUE(db_get_pool_numvols(jcr_, db_, &pool));
    STORAGE_DBR storage;
    strcpy(storage.Name, "3");
    EXPECT_TRUE(db_create_storage_record(jcr_, db_, &storage));

    JOB_DBR jr;
    strcpy(jr.Name, "7");
    // Two names, so that the two runs make two jobs.
    strcpy(jr.Job, by_batch ? "7.2" : "7.1");
    jr.JobType = 'B';
    jr.JobLevel = 'I';
    jr.JobStatus = 'T';
    jr.AgentType = 'F';
    jr.ClientId = client.ClientId;
    jr.FileSetId = set.FileSetId;
    jr.SchedTime = jr.StartTime = jr.EndTime = time(nullptr);
    EXPECT_TRUE(db_create_job_record(jcr_, db_, &jr));
    // The new id moves to the jcr and jr is left with 0, so the searches for earlier jobs run
    // without it. jr gets it back before its start record is updated.
    jcr_->JobId = std::exchange(jr.JobId, 0);
    POOLMEM* text = get_pool_memory(PM_FNAME);
    char name[MAX_NAME_LENGTH];
    int level;
    // Results are not checked here: a search that finds nothing has still sent its statement,
    // which is what gets explained later.
    db_find_job_start_time(jcr_, db_, &jr, &text, name);
    db_find_last_job_start_time(jcr_, db_, &jr, &text, name, 'F');
    db_find_last_job_start_time_by_name(jcr_, db_, "7", name, sizeof(name));
    db_find_last_job_start_time_by_name(jcr_, db_, "none", name, sizeof(name));
    db_find_failed_job_since(jcr_, db_, &jr, "2020-01-01 00:00:00", level);
    db_find_last_jobid(jcr_, db_, nullptr, &jr);
    jr.JobId = jcr_->JobId;
    EXPECT_TRUE(db_update_job_start_record(jcr_, db_, &jr));
    db_list_ctx jobs;
    JobId_t base;
    EXPECT_TRUE(db_accurate_get_jobids(jcr_, db_, &jr, &jobs));
    EXPECT_TRUE(db_get_base_jobid(jcr_, db_, &jr, &base));
    EXPECT_TRUE(db_create_base_file_list(jcr_, db_, "5,10"));
    EXPECT_TRUE(db_get_base_file_list(jcr_, db_, true, ignore, nullptr));

    MEDIA_DBR volume;
    strcpy(volume.MediaType, "File");
    volume.PoolId = 5;
    volume.StorageId = 4;
    for (const char* status : {"Append", "Purged"}) {
        strcpy(volume.VolStatus, status);
        db_find_next_volume(jcr_, db_, 1, true, &volume);
    }
    db_find_next_volume(jcr_, db_, -1, false, &volume);
    strcpy(volume.VolumeName, "17");
    // With MediaId 0 the record has to be found by VolumeName, and it fills in the id that the
    // JobMedia record needs.
    volume.MediaId = 0;
    EXPECT_TRUE(db_get_media_record(jcr_, db_, &volume));
    volume.InChanger = 1;
    EXPECT_TRUE(db_update_media_record(jcr_, db_, &volume));
    JOBMEDIA_DBR stretch;
    stretch.JobId = jr.JobId;
    stretch.MediaId = volume.MediaId;
    EXPECT_TRUE(db_create_jobmedia_record(jcr_, db_, &stretch));

    ATTR_DBR ar;
    ar.attr = const_cast<char*>("x");
    ar.Stream = 1;
    ar.JobId = jr.JobId;
    for (ar.FileIndex = 1; ar.FileIndex <= 1000; ar.FileIndex++) { // so many that a search by index may look dear
        std::string file = "/p/" + std::to_string(ar.FileIndex * 7) + "/n" + std::to_string(ar.FileIndex * 7);
        ar.fname = file.data();
        EXPECT_TRUE(by_batch ? db_create_batch_file_attributes_record(jcr_, db_, &ar)
                             : db_create_attributes_record(jcr_, db_, &ar));
    }
    // This one is claimed from the base jobs 5 and 10 and belongs to the commit below, not to the
    // 1000 saved files.
    ar.fname = const_cast<char*>("/p/5/n5");
    ar.FileType = 24;
    EXPECT_TRUE(db_create_base_file_attributes_record(jcr_, db_, &ar));
    EXPECT_TRUE(db_write_batch_file_records(jcr_)) << db_strerror(db_);
    EXPECT_TRUE(db_commit_base_file_attributes_record(jcr_, db_));
    EXPECT_TRUE(db_update_job_end_record(jcr_, db_, &jr));
    // The single JobMedia record made above ties the job to one volume, hence 1.
    EXPECT_EQ(db_get_job_volume_names(jcr_, db_, jr.JobId, &text), 1);
    free_pool_memory(text);
}

void IndexesTest::restore() {
    JOB_DBR jr;
    strcpy(jr.Job, "55");
    EXPECT_TRUE(db_get_job_record(jcr_, db_, &jr));
    EXPECT_TRUE(db_get_file_list(jcr_, db_, "5999,5998,6000", true, false, ignore, nullptr)); // without base jobs
    EXPECT_TRUE(db_get_file_list(jcr_, db_, "55,56", true, false, ignore, nullptr));
    EXPECT_TRUE(db_get_file_list(jcr_, db_, "55,56", true, true, ignore, nullptr));
    FILE_DBR file;
    file.JobId = 55;
    // Three levels, as the lookup gets jr and may take another statement for each; whether the
    // file is found is not checked.
    for (int level : {'F', 'd', 'O'}) {
        jr.JobLevel = level;
        db_get_file_attributes_record(jcr_, db_, "/p/5/n5", &jr, &file);
    }
    VOL_PARAMS* stretches = nullptr;
    EXPECT_GT(db_get_job_volume_parameters(jcr_, db_, 55, &stretches), 0);
    bfree(stretches);
    run(get_restore_objects, "55,56", 1);
    run(client_backups, "7", "2");
    const std::vector<std::string> names = {"6", "7"};
    ClientState state;
    StateQuestion question = {.ClientId = 7, .FileSetId = 7, .before = "2030-01-01 00:00:00"};
    question.readable = true;
    question.PoolId = 1;
    question.Jobs = names;
    EXPECT_TRUE(db_get_client_state(jcr_, db_, question, &state));
    run(uar_print_jobs, "55,56");
    run(uar_sel_fileset, "7", "7");
    run(uar_sel_filesetid, "7");
    run(uar_file[0], "7", "n5");
    run(uar_jobid_fileindex, "2030-01-01 00:00:00", "/p/5/", "n5", "7");
    run(uar_jobids_fileindex, "55,56", "2030-01-01 00:00:00", "/p/5/", "n5", "7");
    run(uar_jobid_fileindex_from_dir[0], "55,56", "/p/5/", "7");
    const char *one = "Path.Path='/p/5/' AND Filename.Name='n5'", *good = "Job.JobStatus IN ('T','W')";
    const char *folder = "Path.Path='/p/5/'", *chosen = "Job.JobId IN (55,56)", *date = "2030-01-01 00:00:00";
    // The conditions are given twice because the statement has two places for them. The first run
    // asks for a single file in jobs chosen by status, the second for a whole folder in two named
    // jobs.
    run(uar_file_versions, one, "7", good, date, "5", one, "7", good, date);
    run(uar_file_versions, folder, "7", chosen, date, "5,6", folder, "7", chosen, date);
    std::vector<JobId_t> unlisted;
    EXPECT_TRUE(db_find_unlisted_behind(jcr_, db_, 206, date, &unlisted)) << db_strerror(db_);
}

void IndexesTest::prune() {
    db_list_ctx used;
    EXPECT_TRUE(db_get_used_base_jobids(jcr_, db_, "55,56,57", &used));
    // The work table has to be there before its index and the rows that go into it.
    run(create_deltabs[0]);
    run(create_delindex);
    run("INSERT INTO DelCandidates SELECT JobId,PurgedFiles,FileSetId,JobFiles,JobStatus FROM Job WHERE %s "
        "AND ClientId=%d",
        is_older_than(1700050000).c_str(), 7);
    std::vector<Gap> gaps;
    EXPECT_TRUE(db_find_gaps(db_, "206,406,606", &gaps));
    EXPECT_FALSE(gaps.empty());
    run(sel_JobMedia, 5, is_older_than(1700050000).c_str(), " OR JobId IN (5,6)");
    run(uap_upgrade_copies_oldest_job[0], 'C', "55,56", "55,56");
    // Job comes last, so the rows that refer to a job go before the job itself.
    for (const char* table : {"File", "BaseFiles", "PathVisibility", "JobMedia", "Log", "RestoreObject", "Job"}) {
        run("DELETE FROM %s WHERE JobId IN (%s)", table, "55,56");
    }
    MEDIA_DBR volume;
    strcpy(volume.VolumeName, "99");
    db_list_ctx jobs;
    // The volume is purged and asked for its jobs while its record exists; deleting it comes last.
    EXPECT_TRUE(db_purge_media_record(jcr_, db_, &volume));
    EXPECT_TRUE(db_get_volume_jobids(jcr_, db_, &volume, &jobs));
    EXPECT_TRUE(db_delete_media_record(jcr_, db_, &volume));
}

TEST_F(IndexesTest, NoStatementReadsAWholeTable) {
    auto ask = [this](const std::string& statements) { return sql(statements); };
    // The tables are filled before the recording starts, so the filling is not among the
    // statements explained.
    sql(MANY_ROWS);
    record_statements(ask);
    back_up(false);
    back_up(true);
    restore();
    prune();
    // The lower bound guards against a recording that caught too little, which could otherwise
    // pass with nothing to explain.
    EXPECT_GT(expect_indexes(ask, name_), 80u);
}

} // namespace
