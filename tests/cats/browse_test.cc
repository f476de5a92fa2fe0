// The views in which the management console browses saved files.
#include "cats/browse.h"

#include <string>

#include "cats/catalog_fixture.h"

namespace {

// One letter for each row of a listing: "D /a/ 2;" is the folder as job 2 saved it.
int note_row(void* context, int, char** row) {
    // Column 4 is null for a folder that is known just as the parent of something saved, and then
    // no number follows the path.
    auto* rows = static_cast<std::string*>(context);
    *rows += std::string(row[0]) + " " + row[3] + (row[4] ? std::string(" ") + row[4] : "") + ";";
    return 0;
}

// Starts with three jobs: 1 and 2 belong to client 1, 3 to client 2, and job 2 has the status R.
// Jobs 1 and 3 have saved one file each, job 2 nothing yet.
class BrowseTest : public CatalogTest {
protected:
    BrowseTest() {
        sql("INSERT INTO Client (ClientId, Name, Uname) VALUES (1, 'alpha', ''), (2, 'beta', '');"
            "INSERT INTO Job (JobId, Job, Name, Type, Level, JobStatus, ClientId, JobTDate) VALUES"
            " (1, 'one', 'Nightly', 'B', 'F', 'T', 1, 100), (2, 'two', 'Nightly', 'B', 'I', 'R', 1, 200),"
            " (3, 'three', 'Other', 'B', 'F', 'T', 2, 300);");
        save(1, "/srv/a/", "file");
        save(3, "/home/", "file");
    }
    // 64 bytes each
    void save(int job, const std::string& path, const std::string& name, int index = 1) {
        // Adds the text unless the table has it, then returns a subquery for its id: "/srv/" gives
        // (SELECT PathId FROM Path WHERE Path='/srv/'). The insertion runs while the statement
        // below is still being put together, so the row exists when that one is executed.
        auto id = [this](const std::string& table, const std::string& column, const std::string& text) {
            std::string same = " FROM " + table + " WHERE " + column + "='" + text + "'";
            sql("INSERT INTO " + table + " (" + column + ") SELECT '" + text + "' WHERE NOT EXISTS (SELECT 1" + same +
                ")");
            return "(SELECT " + table + "Id" + same + ")";
        };
        sql("INSERT INTO File SET JobId=" + std::to_string(job) + ", FileIndex=" + std::to_string(index) +
            ", LStat='A A A A A A A BA A A A A A A A A', PathId=" + id("Path", "Path", path) +
            ", FilenameId=" + id("Filename", "Name", name));
    }
    std::string folders(Bvfs& browser, const char* path) {
        std::string rows;
        // The browser keeps a pointer to the local string, so a test that lists something after
        // this method has to set a handler of its own first.
        browser.set_handler(note_row, &rows);
        EXPECT_TRUE(browser.ch_dir(path)) << path;
        browser.ls_dirs();
        EXPECT_FALSE(browser.failed()) << db_strerror(db_);
        return rows;
    }
};

} // namespace

// What a running job saves after its folders were first asked for is found later.
TEST_F(BrowseTest, RunningJob) {
    // An empty file name stands for the folder itself, which is why /srv/b/ is listed with job 2
    // below and /srv/a/ without a number.
    save(2, "/srv/b/", "");
    ASSERT_TRUE(bvfs_update_path_hierarchy_cache(jcr_, db_, "1,2"));
    Bvfs browser(jcr_, db_);
    browser.set_jobids("1,2");
    EXPECT_EQ(folders(browser, "/srv/"), "D /srv/a/;D /srv/b/ 2;");
    // Just /srv/c/d/ is saved, so /srv/c/ has to come into the listing as its parent, without a
    // job.
    save(2, "/srv/c/d/", "file", 2);
    sql("UPDATE Job SET JobStatus='W' WHERE JobId=2");
    ASSERT_TRUE(bvfs_update_cache(jcr_, db_));
    EXPECT_EQ(folders(browser, "/srv/"), "D /srv/a/;D /srv/b/ 2;D /srv/c/;");
    // The three jobs are marked, including job 3, which nobody asked for by number.
    EXPECT_EQ(sql("SELECT SUM(HasCache) FROM Job"), "3\n");
    sql("DELETE FROM Job WHERE JobId=2");
    ASSERT_TRUE(bvfs_update_cache(jcr_, db_));
    EXPECT_EQ(sql("SELECT COUNT(*) FROM PathVisibility WHERE JobId=2"), "0\n");
}

// A user of the web console sees the jobs of his clients alone; nobody's while that can't be told.
TEST_F(BrowseTest, User) {
    Bvfs browser(jcr_, db_);
    // The quote in the name would break a statement that took it over unescaped.
    browser.set_username("o'neil");
    // With the table gone the lookup fails, and the job list has to become empty rather than stay
    // unfiltered.
    sql("RENAME TABLE pweb_user TO away");
    browser.set_jobids("1,3");
    EXPECT_STREQ(browser.jobids(), "");
    EXPECT_FALSE(browser.ls_dirs());
    sql("RENAME TABLE away TO pweb_user; INSERT INTO client_group VALUES (7); INSERT INTO client_group_member VALUES "
        "(7, 2);"
        "INSERT INTO pweb_client_group_acl VALUES (7, 5); INSERT INTO pweb_user VALUES (5, 'o\\'neil')");
    // User 5 may see group 7, which holds client 2, and of the two jobs just job 3 belongs to that
    // client. The list is set again so that it is filtered with the new rows.
    browser.set_jobids("1,3");
    EXPECT_STREQ(browser.jobids(), "3");
    // Nor does he get files of others by their numbers.
    ASSERT_TRUE(browser.compute_restore_list("1,2", "", "1,1,3,1", "b27")) << db_strerror(db_);
    // One row: the file of job 1 stays out, and that of job 3 comes once.
    EXPECT_EQ(sql("SELECT JobId FROM b27"), "3\n");
    EXPECT_TRUE(browser.drop_restore_list("b27"));
    // A name that carries a second statement has to be refused.
    EXPECT_FALSE(browser.drop_restore_list("b27; DROP TABLE Job"));
}

// A base job's files belong to the jobs that use them.
TEST_F(BrowseTest, BaseJob) {
    // File 1 is the one that job 1 saved in /srv/a/. This row makes it part of job 3, so browsing
    // job 3 alone shows /srv/ beside /home/.
    sql("UPDATE Job SET HasBase=1 WHERE JobId=3; INSERT INTO BaseFiles (BaseJobId, JobId, FileId, FileIndex) VALUES "
        "(1, 3, 1, 1)");
    ASSERT_TRUE(bvfs_update_cache(jcr_, db_));
    Bvfs browser(jcr_, db_);
    browser.set_jobid(3);
    EXPECT_EQ(folders(browser, "/"), "D /home/;D /srv/;");
    std::string rows;
    browser.set_handler(note_row, &rows);
    browser.ch_dir("/srv/a/");
    browser.ls_files();
    // The number is that of job 1, which holds the file, although job 3 is being browsed.
    EXPECT_EQ(rows, "F file 1;");

    // A console that may not see the base job gets the same.
    save(1, "/srv/a/", "other", 2);
    // On this connection the temporary table hides the real one of the same name, leaving job 3 as
    // the one visible job. The connection behind sql() still sees the real table.
    ASSERT_TRUE(db_sql_query(db_, "CREATE TEMPORARY TABLE Job AS SELECT * FROM Job WHERE JobId=3"));
    EXPECT_TRUE(browser.compute_restore_list("1,3", "", "", "b28")) << db_strerror(db_);
    // The word TEMPORARY keeps this from ever dropping the real table.
    db_sql_query(db_, "DROP TEMPORARY TABLE Job");
    // File 2 of job 1 isn't listed in BaseFiles for job 3, so it stays out.
    EXPECT_EQ(sql("SELECT JobId, FileIndex FROM b28"), "1\t1\n");
}

TEST_F(BrowseTest, Sizes) {
    // Job 1 now has 64 bytes directly in /srv/ and 64 more below it in /srv/a/.
    save(1, "/srv/", "other", 2);
    ASSERT_TRUE(bvfs_update_cache(jcr_, db_));
    Bvfs browser(jcr_, db_);
    browser.set_jobid(1);
    int64 size, files;
    browser.ch_dir("/srv/");
    // This sum includes the folders below, 64 + 64 = 128, while fv_get_size_and_count counts what
    // lies in the folder itself.
    ASSERT_TRUE(browser.fv_compute_size_and_count(browser.get_pwd(), &size, &files)) << db_strerror(db_);
    EXPECT_EQ(size, 128);
    ASSERT_TRUE(browser.fv_get_size_and_count(browser.get_pwd(), &size, &files)) << db_strerror(db_);
    EXPECT_EQ(size, 64);
    EXPECT_EQ(files, 1);
    ASSERT_TRUE(browser.fv_update_size_and_count(browser.get_pwd(), size, files)) << db_strerror(db_);
    // Reads back what was stored just before; the update of the cache below then replaces it by
    // the totals with subfolders, 128 bytes in 2 files.
    ASSERT_TRUE(browser.fv_get_current_size_and_count(browser.get_pwd(), &size, &files));
    EXPECT_EQ(size, 64);
    ASSERT_TRUE(bvfs_update_fv_cache(jcr_, db_, "1,3")) << db_strerror(db_);
    ASSERT_TRUE(browser.fv_get_current_size_and_count(browser.get_pwd(), &size, &files));
    EXPECT_EQ(size, 128);
    EXPECT_EQ(files, 2);
    std::string larger;
    browser.set_handler(
        [](void* names, int, char** row) { return static_cast<std::string*>(names)->append(row[1]), 0; }, &larger);
    // The bound is strict: a file of 64 bytes is not larger than 64, but it is larger than 63.
    browser.fv_get_big_files(browser.get_pwd(), 64, 1);
    EXPECT_EQ(larger, "");
    browser.fv_get_big_files(browser.get_pwd(), 63, 1);
    EXPECT_EQ(larger, "other");
}
