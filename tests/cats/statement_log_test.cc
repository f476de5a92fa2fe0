// A server that writes statements into its binary log takes changes at its own level of isolation alone.
#include "cats/catalog_fixture.h"

namespace {

// Changes a catalog on a server whose binary log holds statements, and checks that the rows
// arrive. The server's options are put into the environment while globals are initialised, before
// a test can run, and the test first asks the server whether they took effect.
const bool logs_statements = setenv("DATABASE_OPTIONS", "--log-bin --binlog-format=STATEMENT", 1) == 0;

TEST_F(CatalogTest, ServerThatLogsStatementsTakesEveryChange) {
    ASSERT_TRUE(logs_statements);
    ASSERT_EQ(sql("SELECT @@log_bin, @@binlog_format"), "1\tSTATEMENT\n");
    // The second change works on the row of the first, so '/b/' proves both.
    EXPECT_TRUE(
        db_change(db_, {"INSERT INTO Path (Path) VALUES ('/a/')", "UPDATE Path SET Path='/b/' WHERE Path='/a/'"}))
        << db_strerror(db_);
    EXPECT_EQ(sql("SELECT Path FROM Path WHERE Path IN ('/a/','/b/')"), "/b/\n");

    ATTR_DBR file{};
    char name[] = "/c/file", attributes[] = "A", digest[] = "0";
    file.fname = name;
    file.attr = attributes;
    file.Digest = digest;
    file.JobId = 1;
    file.FileIndex = 1;
    file.Stream = 1;
    EXPECT_TRUE(db_create_batch_file_attributes_record(jcr_, db_, &file)) << db_strerror(db_);
    EXPECT_TRUE(db_write_batch_file_records(jcr_));
    EXPECT_EQ(sql("SELECT Path, Name FROM File JOIN Path USING (PathId) JOIN Filename USING (FilenameId)"),
              "/c/\tfile\n");
}

} // namespace
