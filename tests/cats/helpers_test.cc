// What all statements of the catalog lean on.
#include "cats/catalog_fixture.h"

#include "lib/messages/report.h"

namespace {

using HelpersTest = CatalogTest;

TEST_F(HelpersTest, SplitsNames) {
    // A name without a slash comes back as both path and file name, while one that ends in a slash
    // has an empty file name.
    const struct {
        const char *name, *path, *file;
    } cases[] = {{"/a/b/c.txt", "/a/b/", "c.txt"}, {"/", "/", ""}, {"/etc/", "/etc/", ""}, {"c.txt", "c.txt", ""}};
    for (const auto& c : cases) {
        split_path_and_file(jcr_, db_, c.name);
        EXPECT_STREQ(db_->path, c.path);
        EXPECT_STREQ(db_->fname, c.file);
        EXPECT_EQ(db_->path_len, static_cast<int>(strlen(c.path)));
        EXPECT_EQ(db_->fname_len, static_cast<int>(strlen(c.file)));
    }
    CatalogLock lock(db_);
    split_path_and_file(jcr_, db_, "");
    EXPECT_STREQ(db_strerror(db_), "Path length is zero. File=\n");
}

TEST_F(HelpersTest, ListsOfIds) {
    db_list_ctx list, other;
    for (const char* id : {"3", "5", "9"}) list.add(id);
    EXPECT_STREQ(list.list, "3,5,9");
    other.add("7");
    // Adding a list joins it as a whole, and count grows by its three ids.
    other.add(list);
    EXPECT_STREQ(other.list, "7,3,5,9");
    EXPECT_EQ(other.count, 4u);
    list.reset();
    // A row with two columns adds no id, though the query itself succeeds.
    EXPECT_TRUE(db_sql_query(db_, "SELECT 1, 2", db_list_handler, &list));
    EXPECT_EQ(list.count, 0u);
    EXPECT_TRUE(db_sql_query(db_, "SELECT seq FROM seq_1_to_2000", db_list_handler, &list));
    EXPECT_EQ(list.count, 2000u);
    // Digits of 1 to 9, 10 to 99, 100 to 999 and 1000 to 2000, and the 1999 commas between them.
    EXPECT_EQ(strlen(list.list), 9 + 2 * 90 + 3 * 900 + 4 * 1001 + 1999u);

    dbid_list ids;
    POOL_MEM query;
    query.strcpy("SELECT seq FROM seq_1_to_1500");
    EXPECT_TRUE(db_get_query_dbids(jcr_, db_, query, ids));
    EXPECT_EQ(ids.num_ids, 1500);
    EXPECT_EQ(ids.ids[1499], 1500u);
    // An empty result must bring num_ids from 1500 back to 0 in the same list.
    query.strcpy("SELECT MediaId FROM Media");
    EXPECT_TRUE(db_get_query_dbids(jcr_, db_, query, ids));
    EXPECT_EQ(ids.num_ids, 0);
    query.strcpy("SELECT x");
    EXPECT_FALSE(db_get_query_dbids(jcr_, db_, query, ids));
}

TEST_F(HelpersTest, WarnsOfTooFewConnections) {
    B_DB* batch = open(true, false);
    EXPECT_FALSE(db_check_max_connections(jcr_, batch, 1000));
    EXPECT_NE(strstr(db_strerror(batch), "max_connections=151 set for MySQL database"), nullptr) << db_strerror(batch);
    // The limit is inclusive: 151 jobs fit 151 connections, while 1000 do not.
    EXPECT_TRUE(db_check_max_connections(jcr_, batch, 151));
    EXPECT_TRUE(db_check_max_connections(jcr_, db_, 1000)); // without batch insert jobs share one
    db_close_database(jcr_, batch);
}

TEST_F(HelpersTest, BatchConnectionIsPrivate) {
    ASSERT_TRUE(db_open_batch_connexion(jcr_, db_));
    EXPECT_NE(jcr_->db_batch, db_);
    B_DB* first = jcr_->db_batch;
    // A second call keeps the connection that is open, so a job does not gather several.
    EXPECT_TRUE(db_open_batch_connexion(jcr_, db_));
    EXPECT_EQ(jcr_->db_batch, first);
}

} // namespace
