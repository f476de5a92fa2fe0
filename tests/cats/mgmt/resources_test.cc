// What users, clients, storage servers and pools promise beyond what all management tables do (tables_test.cc).
#include <gmock/gmock.h>

#include "cats/catalog_fixture.h"
#include "cats/mgmt.h"

namespace {

using testing::HasSubstr;
using ResourcesTest = CatalogTest;

// Checks lookups, ownership and knock-on changes of the management resources, with rows put in by
// sql() and read back after each call. The tests work on the plain catalog fixture and need no
// helpers beyond a few lambdas. Two of them follow a change from one table into another: from a
// server to its units, and from a pool to its volumes.
TEST_F(ResourcesTest, AUserIsFoundByIdOrName) {
    sql("DELETE FROM User; INSERT INTO User (UserId, Name, PassWord) VALUES (5, 'five', 'x'), (6, 'six', 'y')");
    USER_DBR user;
    strcpy(user.Name, "six");
    ASSERT_TRUE(db_get_user_record(jcr_, db_, &user)) << db_strerror(db_);
    EXPECT_EQ(user.UserId, 6);
    EXPECT_STREQ(user.PassWord, "y");
    // The record still holds the name "six", yet user five is found: an id that is set goes before
    // the name.
    user.UserId = 5;
    ASSERT_TRUE(db_get_user_record(jcr_, db_, &user));
    EXPECT_STREQ(user.Name, "five");
    // An unknown id fails, although the name "five" left in the record would match. There is no
    // second try by name.
    user.UserId = 7;
    EXPECT_FALSE(db_get_user_record(jcr_, db_, &user));
    EXPECT_STREQ(db_strerror(db_), "User record not found in Catalog.\n");
}

// User 0 sees everybody's clients, units, pools and policies, but only its own groups and servers.
TEST_F(ResourcesTest, ListsOfAUser) {
    for (std::string table : {"ResClientGroup", "ResStorageServer", "ResClient", "ResStorageUnit", "ResPool"}) {
        sql("INSERT INTO " + table + " (Name, UserId) VALUES ('a', 0), ('b', 1), ('c', 2), ('d', 1)");
    }
    // The extra arguments are for the pool list alone, which takes a flag after the user.
    auto count = [&](auto list, int32_t user, auto... more) {
        alist rows;
        EXPECT_TRUE(list(jcr_, db_, &rows, user, more...));
        return rows.size();
    };
    // User 1 owns b and d, hence 2 in both columns. User -1 sees all four rows like user 0 but
    // owns none, and user 9 sees nothing.
    for (auto [user, own, all] : {std::tuple{0, 1, 4}, {1, 2, 2}, {-1, 0, 4}, {9, 0, 0}}) {
        SCOPED_TRACE(user);
        EXPECT_EQ(count(db_list_all_resclient_group_record, user), own);
        EXPECT_EQ(count(db_list_all_resstorageserver_record, user), own);
        EXPECT_EQ(count(db_list_all_resclient_record, user), all);
        EXPECT_EQ(count(db_list_all_resstorageunit_record, user), all);
        EXPECT_EQ(count(db_list_all_respool_record, user, true), all);
    }
}

TEST_F(ResourcesTest, AServerMovesWithItsUnits) {
    // u2 names its server with a capital S. It must not move along, so the names are compared with
    // regard to case.
    sql("INSERT INTO ResStorageServer (Name, HostName, UseHostName) VALUES ('s', 'host', 1);"
        "INSERT INTO ResStorageUnit (Name, StorageServer, Address, SDPort) VALUES "
        "('u1', 's', 'old', '1'), ('u2', 'S', 'old', '1'), ('u3', 's', 'old', '1')");
    RESSTORAGESERVER_DBR server;
    strcpy(server.Name, "s");
    // User 99 gets the server although the row was inserted without an owner, so the lookup goes
    // by the name.
    ASSERT_TRUE(db_get_resstorageserver_record(jcr_, db_, 99, &server));
    EXPECT_STREQ(server.HostName, "host");
    EXPECT_EQ(server.UseHostName, 1);
    server.UserId = 4;
    strcpy(server.Address, "new's");
    strcpy(server.SDPort, "9803");
    // Owner, address and port are copied from the server to its units u1 and u3.
    EXPECT_TRUE(db_update_resstorageserver_record(jcr_, db_, &server)) << db_strerror(db_);
    EXPECT_EQ(sql("SELECT Name, UserId, Address, SDPort FROM ResStorageUnit ORDER BY Name"),
              "u1\t4\tnew's\t9803\nu2\t0\told\t1\nu3\t4\tnew's\t9803\n");
    strcpy(server.Name, "t");
    EXPECT_FALSE(db_get_resstorageserver_record(jcr_, db_, 1, &server));
}

TEST_F(ResourcesTest, APoolSetsItsVolumes) {
    // Pool 3 has a different number in each setting, so that a mix-up of columns would show in v1.
    // v2 is in pool 4 and must stay as it is throughout.
    sql("INSERT INTO ResPool (Name) VALUES ('p'), ('new');"
        "INSERT INTO Pool (PoolId, Name, NumVols, MaxVolJobs, MaxVolFiles, VolUseDuration, RecyclePoolId, MaxVolBytes) "
        "VALUES "
        "(3, 'p', 1, 1, 2, 3, 4, 5), (4, 'q', 1, 9, 9, 9, 9, 9);"
        "INSERT INTO Media (VolumeName, PoolId, VolRetention, MaxVolBytes) VALUES ('v1', 3, 7, 8), ('v2', 4, 7, 8)");
    RESPOOL_DBR pool;
    pool.Recycle = 1;
    strcpy(pool.Name, "p");
    // The pool's own row is updated first and its volumes after that. The result has a line for
    // each volume with its recycle flag and its retention in seconds.
    auto retention = [&](const char* days, bool recycle_anew = true) {
        strcpy(pool.VolumeRetention, days);
        EXPECT_TRUE(db_update_respool_record(jcr_, db_, &pool)) << db_strerror(db_);
        EXPECT_TRUE(db_update_respool_volumes(jcr_, db_, &pool, recycle_anew)) << db_strerror(db_);
        return sql("SELECT Recycle, VolRetention FROM Media ORDER BY VolumeName");
    };
    // 30 days of 86400 seconds are 2592000.
    EXPECT_EQ(retention("30"), "1\t2592000\n0\t7\n");
    // v1 takes over 1, 2, 3 and 4 from its pool but keeps its own MaxVolBytes of 8 instead of the
    // pool's 5.
    EXPECT_EQ(sql("SELECT MaxVolJobs, MaxVolFiles, VolUseDuration, RecyclePoolId, MaxVolBytes FROM Media ORDER BY "
                  "VolumeName"),
              "1\t2\t3\t4\t8\n0\t0\t0\t0\t8\n");
    sql("UPDATE Pool SET RecyclePoolId=0"); // the volumes came from a scratch pool, and go back there
    // Text that is no plain count of days, or one too large for 64 bits, turns recycling off and
    // leaves the 2592000 seconds from before. A guessed retention could let data go too early.
    for (const char* no_number : {"1 year", "", "-1", "99999999999999999999"})
        EXPECT_EQ(retention(no_number), "0\t2592000\n0\t7\n") << no_number;
    // With the flag false the retention changes to 60 times 86400 seconds, but Recycle keeps the 0
    // that the loop left, although the pool says 1.
    EXPECT_EQ(retention("60", false), "0\t5184000\n0\t7\n");
    EXPECT_EQ(sql("SELECT RecyclePoolId FROM Media WHERE VolumeName='v1'"), "4\n");
    // 999999999 times 86400 is 86399999913600, far beyond 32 bits. Recycle is set anew to 1 here.
    EXPECT_EQ(retention("999999999"), "1\t86399999913600\n0\t7\n");
    // This pool has a row in ResPool but none in Pool. Its own update works, and only the step to
    // the volumes fails.
    strcpy(pool.Name, "new");
    EXPECT_TRUE(db_update_respool_record(jcr_, db_, &pool));
    EXPECT_FALSE(db_update_respool_volumes(jcr_, db_, &pool, true));
    EXPECT_THAT(db_strerror(db_), HasSubstr("Media record new no exists."));
    EXPECT_EQ(sql("SELECT Recycle FROM ResPool WHERE Name='new'"), "1\n");

    alist rows;
    // The flag false leaves out "new", which has no row in Pool. ListsOfAUser passes true and gets
    // such pools as well.
    ASSERT_TRUE(db_list_all_respool_record(jcr_, db_, &rows, 0, false)) << db_strerror(db_);
    ASSERT_EQ(rows.size(), 1) << "one that has a row of Pool";
    EXPECT_EQ(static_cast<RESPOOL_DBR*>(rows.first())->NumVols, 1);

    // The count goes from 1 to 0. The second call fails instead of going below zero, and the other
    // pool keeps its 1.
    EXPECT_TRUE(db_reduce_nummedia_from_pool_record(jcr_, db_, 3));
    EXPECT_FALSE(db_reduce_nummedia_from_pool_record(jcr_, db_, 3));
    EXPECT_EQ(sql("SELECT NumVols FROM Pool ORDER BY PoolId"), "0\n1\n");
}

} // namespace
