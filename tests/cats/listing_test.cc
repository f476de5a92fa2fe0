// The catalog's lists in their layouts.
#include "cats/listing.h"

#include "cats/catalog_fixture.h"

namespace {

// Checks the text of the catalog's lists. The functions hand their output in pieces to a callback,
// here take(), which joins them in a string that the tests compare whole or by the number of rows.
// list() does this for a query of the test's choice, and the listings of records and files go
// through the same callback. Since take() appends, a string has to be emptied before it serves for
// another list.
class ListingTest : public CatalogTest {
protected:
    static void take(void* context, const char* text) { *static_cast<std::string*>(context) += text; }
    std::string list(const char* query, e_list_type type = LIST_HORIZONTAL) {
        std::string text;
        db_list_sql_query(jcr_, db_, query, take, &text, true, type);
        return text;
    }
    // Lines without the frame and the heading.
    static int rows(const std::string& table) {
        // A table has three frame lines and a heading, so one of 6 lines has 2 rows. An empty text
        // gives -4 and cannot pass for an empty table.
        return static_cast<int>(std::count(table.begin(), table.end(), '\n')) - 4;
    }
};

TEST_F(ListingTest, Layouts) {
    // JobId is a number, so it is set to the right with a comma for thousands. The 42 in the text
    // column looks like a number but stays as text on the left.
    sql("CREATE TABLE t (JobId INT NOT NULL, n CHAR(9), Text BLOB NOT NULL);"
        "INSERT INTO t VALUES (12345, NULL, 'a'), (7, NULL, '42')");
    EXPECT_EQ(list("SELECT * FROM t"), "+--------+------+------+\n"
                                       "| JobId  | n    | Text |\n"
                                       "+--------+------+------+\n"
                                       "| 12,345 | NULL | a    |\n"
                                       "|      7 | NULL | 42   |\n"
                                       "+--------+------+------+\n");
    // Names are set to the right by the longest of them, and an empty line ends each row.
    EXPECT_EQ(list("SELECT * FROM t", LIST_VERTICAL), " JobId: 12,345\n     n: NULL\n  Text: a\n\n"
                                                      " JobId: 7\n     n: NULL\n  Text: 42\n\n");
    // For a program that reads the list, the number comes without the comma and on the left. The
    // column keeps its width of 6, that of "12,345".
    jcr_->gui = true;
    EXPECT_EQ(list("SELECT JobId FROM t LIMIT 1"), "+--------+\n| JobId  |\n+--------+\n| 12345  |\n+--------+\n");
    jcr_->gui = false;

    std::string wide = list("SELECT REPEAT('x', 150) AS c");
    // The frame stops at 100 dashes: with two corners and the line end these are 103 characters.
    // The value itself is not cut.
    EXPECT_EQ(wide.substr(0, 103), "+" + std::string(100, '-') + "+\n");
    EXPECT_NE(wide.find(std::string(150, 'x') + " |\n"), std::string::npos);
    EXPECT_EQ(list("SELECT * FROM t WHERE JobId=0"), "No results to list.\n");
    // A statement that returns no rows at all reads like a query that found none.
    EXPECT_EQ(list("UPDATE t SET JobId=1"), "No results to list.\n");
    EXPECT_EQ(list("SELECT nothing").find("Query failed: Unknown column 'nothing'"), 0u);
}

TEST_F(ListingTest, Records) {
    // Jobs 1 and 2 belong to Job n with 4000 and 5 files; job 3 is a copy of job 1. The counts
    // below follow from these rows.
    sql("INSERT INTO Client (Name) VALUES ('c'); INSERT INTO Pool (Name) VALUES ('p'), ('it\\'s');"
        "INSERT INTO FileSet (FileSet) VALUES ('f'); INSERT INTO Media (VolumeName, PoolId) VALUES ('a',1), ('b',1), "
        "('c',2);"
        "INSERT INTO Job (Job, Name, Type, Level, JobStatus, ClientId, PoolId, FileSetId, PriorJobId, JobFiles) VALUES "
        "('n.1','n','B','F','T',1,1,1,0,4000), ('n.2','n','B','I','T',1,1,1,0,5), ('m.3','m','C','F','T',1,1,1,1,0);"
        "INSERT INTO JobMedia (JobId, MediaId) VALUES (1,1), (1,2), (3,1);"
        "INSERT INTO Log (JobId, LogText) VALUES (0,'no'), (1,'yes')");
    std::string text;
    // Empties the shared text before each call, or the rows of the list before would be counted
    // again.
    auto listed = [&](auto call) {
        text.clear();
        call();
        return text;
    };
    POOL_DBR pool;
    MEDIA_DBR media;
    JOB_DBR job;
    // The record is read when the lambda runs, so a name set later narrows the next list.
    auto pools = [&] { db_list_pool_records(jcr_, db_, &pool, take, &text, LIST_HORIZONTAL); };
    EXPECT_EQ(rows(listed(pools)), 2);
    strcpy(pool.Name, "it's");
    EXPECT_EQ(rows(listed(pools)), 1);
    EXPECT_EQ(rows(listed([&] { db_list_client_records(jcr_, db_, take, &text, LIST_HORIZONTAL); })), 1);
    auto volumes = [&] { db_list_media_records(jcr_, db_, &media, take, &text, LIST_HORIZONTAL); };
    media.PoolId = 1;
    EXPECT_EQ(rows(listed(volumes)), 2);
    strcpy(media.VolumeName, "c");
    // PoolId is still 1 while volume c lies in pool 2: a volume name overrides the pool.
    EXPECT_EQ(rows(listed(volumes)), 1);
    // JobId 0 lists the volumes of all jobs, but no log, although a log line with JobId 0 exists.
    for (auto [id, count] : {std::pair(0, 3), {1, 2}}) {
        EXPECT_EQ(rows(listed([&] { db_list_jobmedia_records(jcr_, db_, id, take, &text, LIST_HORIZONTAL); })), count);
        EXPECT_EQ(listed([&] { db_list_joblog_records(jcr_, db_, id, take, &text, LIST_VERTICAL); }),
                  id ? "    Time: NULL\n LogText: yes\n\n" : "");
    }

    // A job listing for each criterion, in both layouts; a vertical one shows a JobId line for each job.
    auto jobs = [&](e_list_type type) {
        return listed([&] { db_list_job_records(jcr_, db_, &job, take, &text, type); });
    };
    auto count = [](const std::string& lines) {
        int found = 0;
        // The space in front keeps PriorJobId from being counted as well.
        for (size_t at = 0; (at = lines.find(" JobId: ", at)) != std::string::npos; at++) found++;
        return found;
    };
    EXPECT_EQ(rows(jobs(LIST_HORIZONTAL)), 3);
    EXPECT_EQ(count(jobs(LIST_VERTICAL)), 3);
    // The criteria stay set and pile up. Each stronger one must override those before: Name finds
    // both jobs of n although Job still says n.2, and JobId 3 finds m.3 in spite of both.
    job.limit = 2;
    EXPECT_EQ(rows(jobs(LIST_HORIZONTAL)), 2);
    EXPECT_EQ(count(jobs(LIST_VERTICAL)), 2);
    strcpy(job.Job, "n.2");
    EXPECT_EQ(rows(jobs(LIST_HORIZONTAL)), 1);
    EXPECT_EQ(count(jobs(LIST_VERTICAL)), 1);
    strcpy(job.Name, "n");
    EXPECT_EQ(rows(jobs(LIST_HORIZONTAL)), 2);
    EXPECT_EQ(count(jobs(LIST_VERTICAL)), 2);
    job.JobId = 3;
    EXPECT_NE(jobs(LIST_VERTICAL).find(": m.3\n"), std::string::npos);
    // Two jobs with 4000 + 5 files, written with a comma.
    EXPECT_NE(listed([&] { db_list_job_totals(jcr_, db_, &job, take, &text); }).find("|    2 | 4,005 |"),
              std::string::npos)
        << text;

    auto copies = [&](const char* of) { db_list_copies_records(jcr_, db_, 9, of, take, &text, LIST_HORIZONTAL); };
    EXPECT_EQ(listed([&] { copies(nullptr); }).find("The catalog contains copies as follows:\n+"), 0u);
    EXPECT_EQ(listed([&] { copies("1,2"); }).find("These JobIds have copies as follows:\n+"), 0u);
    // Job 2 has no copy, and then not even the heading may appear.
    EXPECT_EQ(listed([&] { copies("2"); }), "");
    EXPECT_FALSE(jcr_->is_job_canceled());
}

TEST_F(ListingTest, FilesOfAJob) {
    ATTR_DBR ar;
    ar.attr = const_cast<char*>("");
    ar.Stream = 1;
    // The second file has FileIndex 0, which marks it as deleted, so it must be missing from the
    // list of job 1.
    for (auto [job, index, name] : {std::tuple(1u, 1u, "/d/own"), {1u, 0u, "/d/deleted"}, {2u, 1u, "/d/base"}}) {
        ar.JobId = job;
        ar.FileIndex = index;
        ar.fname = const_cast<char*>(name);
        EXPECT_TRUE(db_create_attributes_record(jcr_, db_, &ar));
    }
    // The INSERT below selects from File, so the rows have to be in the table by then.
    db_flush_file_records(jcr_, db_, 2);
    sql("INSERT INTO BaseFiles (BaseJobId, JobId, FileId) SELECT JobId, 1, FileId FROM File WHERE JobId=2");
    std::string all, base, none;
    db_list_files_for_job(jcr_, db_, 1, take, &all);
    db_list_base_files_for_job(jcr_, db_, 1, take, &base);
    db_list_files_for_job(jcr_, db_, 9, take, &none);
    EXPECT_EQ(all, "+----------+\n| Filename |\n+----------+\n| /d/own   |\n| /d/base  |\n+----------+\n");
    EXPECT_EQ(base, "+----------+\n| Filename |\n+----------+\n| /d/base  |\n+----------+\n");
    // A job without files gives no text, not even the line that list() gets for an empty result.
    EXPECT_EQ(none, "");

    // A list that breaks off says so in place of its last line.
    sql("INSERT INTO File (FileIndex, JobId, PathId, FilenameId, LStat) SELECT seq, 3, 1, 1, '' FROM seq_1_to_200000");
    // Passes two things through the single context pointer: the text so far, and the id of the
    // connection to cut.
    struct Cut {
        std::string text, connection;
    } cut;
    // The id has to be known before the list starts, because its connection is busy while rows
    // arrive.
    db_sql_query(
        db_, "SELECT CONNECTION_ID()",
        [](void* context, int, char** row) {
            static_cast<Cut*>(context)->connection = row[0];
            return 0;
        },
        &cut);
    db_list_files_for_job(
        jcr_, db_, 3,
        [](void* context, const char* text) {
            Cut& cut = *static_cast<Cut*>(context);
            // The first piece proves that the list has begun. The cut comes from another
            // connection, with most of the 200000 rows still to be sent.
            if (cut.text.empty()) CatalogServer::instance().sql("KILL " + cut.connection);
            cut.text += text;
        },
        &cut);
    EXPECT_EQ(cut.text.find("+----------+\n| Filename |"), 0u);
    EXPECT_NE(cut.text.rfind("ERR="), cut.text.npos);
    // The closing frame line would make a broken list look complete.
    EXPECT_NE(cut.text.substr(cut.text.size() - 3), "-+\n");
}

} // namespace
