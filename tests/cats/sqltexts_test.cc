// Every shared statement runs on the catalog's tables.
#include "cats/sqltexts.h"

#include "cats/catalog_fixture.h"
#include "cats/job_times.h"
#include "lib/messages/report.h"

namespace {

// Formats the shared SQL texts with sample arguments and runs them on the catalog, so that a
// syntax error or a wrong column shows up as a failed query. The helpers build on one another: a
// table of texts is narrowed to the one for the connected database, which is formatted and then
// run. One more test looks at the rows, to check the unit of a volume's retention.
class SqltextsTest : public CatalogTest {
protected:
    void run(const char* statement) { EXPECT_TRUE(db_sql_query(db_, statement)) << db_strerror(db_); }

    template<class... A>
    void text(const char* format, A... arguments) {
        POOL_MEM statement(PM_MESSAGE);
        Mmsg(statement, runtime_format(format), arguments...);
        run(statement.c_str());
    }
    // Takes the text for this kind of database and leaves the formatting and running to the
    // overload above.
    template<class... A>
    void text(const SqlByKind& formats, A... arguments) {
        text(formats[db_get_type_index(db_)], arguments...);
    }
};

TEST_F(SqltextsTest, AllRun) {
    const char *jobs = "1,2", *date = "2026-12-21 10:00:00";
    text(get_restore_objects, jobs, 1);
    run(cleanup_created_job);
    run(cleanup_running_job);
    text(fill_jobhisto, is_older_than(5).c_str());
    text(list_pool, "1");
    text(client_backups, "c", "fs");
    text(sel_JobMedia, 1, is_older_than(5).c_str(), " OR JobId IN (5,6)");
    text(sel_worthless, 5);
    text(uar_count_files, "1");
    run(uar_list_jobs);
    text(uar_print_jobs, jobs);
    text(uar_sel_fileset, "1", "1");
    text(uar_sel_filesetid, "1");
    text(uar_jobid_fileindex, date, "/", "a", "c");
    text(uar_jobids_fileindex, jobs, date, "/", "a", "c");
    text(uar_file_versions, "Path.Path='/'", "c", "1", date, "1", "Path.Path='/'", "c", "1", date);
    text(create_deltabs);
    run(create_delindex);
    // The list of drops ends with a null pointer. They come last, after the tables and the index
    // have been made.
    for (const char* const* drop = drop_deltabs; *drop; drop++) run(*drop);
    text(select_recent_version_with_basejob, jobs, jobs);
    text(select_recent_version_with_basejob_and_delta, jobs, jobs);
    text(select_recent_version, jobs);
    text(create_temp_basefile, 1LL);
    // The next statement takes a whole query as an argument, so that one is formatted first, from
    // entry 0 directly.
    POOL_MEM versions(PM_MESSAGE);
    Mmsg(versions, runtime_format(select_recent_version[0]), jobs);
    text(create_temp_new_basefile, 1LL, versions.c_str());
    text(uap_upgrade_copies_oldest_job, 'C', jobs, jobs);
    text(uar_file, "c", "a");
    text(uar_jobid_fileindex_from_dir, jobs, "/", "c");
    // The shared text is only the tail of a statement, so a SELECT is put in front of it.
    text("SELECT * FROM Media %s", sql_media_order_most_recently_written[0]);
    text(sql_get_max_connections);
    run("CREATE TABLE btemp5 AS SELECT JobId, JobTDate, PathId, FilenameId FROM File JOIN Job USING (JobId)");
    text(sql_bvfs_select, "b25", "5");
    text(uar_jobid_fileindex_from_table, "b25");
    text(sql_bvfs_list_files, jobs, "1", jobs, "1", "AND Filename.Name REGEXP 'a'", jobs, jobs, 100LL, 0LL);
    text(insert_counter_values, "n", 1, 9, 3, "");
    text(select_counter_values, "n");
    text(update_counter_values, 1, 9, 4, "", "n");
    text(expired_volumes, "AND Enabled=1");
    EXPECT_STREQ(select_recent_version[2], select_recent_version[0]);
}

TEST_F(SqltextsTest, RetentionIsCountedInSeconds) {
    // One day is 86400 seconds: a retention of 90000 has 3600 left, while 86000 ran out 400
    // seconds ago.
    sql("INSERT INTO Media (VolumeName, VolStatus, LastWritten, VolRetention) VALUES "
        "('kept', 'Full', NOW() - INTERVAL 1 DAY, 90000), ('expired', 'Used', NOW() - INTERVAL 1 DAY, 86000)");
    std::string names;
    POOL_MEM statement(PM_MESSAGE);
    Mmsg(statement, runtime_format(expired_volumes[0]), "");
    db_sql_query(
        db_, statement.c_str(),
        [](void* context, int, char** row) {
            *static_cast<std::string*>(context) += row[0];
            return 0;
        },
        &names);
    EXPECT_EQ(names, "expired");
}

} // namespace
