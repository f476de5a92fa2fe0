// A configuration and the rows of its catalog.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "config_fixture.h"
#include "lib/messages/deliver.h"
#include "support/catalog_server.h"

namespace {

// Takes check_catalog through three modes on the same two databases: CAT_TEST leaves the rows
// alone, CAT_UPDATE brings them in line with the resources, and CAT_UPDATE_AND_FIX also ends the
// jobs left in status C or R. Each step starts from the rows of the step before, so their order
// matters.
TEST(CheckCatalog, RowsFollowTheConfigurationAndOldJobsEnd) {
    CatalogServer& server = CatalogServer::instance();
    std::string name = server.add_catalog();
    std::string other = server.add_catalog();
    // Job a never started and is scheduled for 2037, b started but has no end, and c already has
    // status T. None has an EndTime, so a later query can tell the jobs that were ended from the
    // one left alone.
    server.sql("INSERT INTO Job (Job, Name, Type, Level, JobStatus, SchedTime, StartTime) VALUES "
               "('a', 'a', 'B', 'F', 'C', '2037-01-01 01:00:00', NULL), "
               "('b', 'b', 'B', 'F', 'R', '2024-01-01 01:00:00', '2024-01-01 02:00:00'), "
               "('c', 'c', 'B', 'F', 'T', '2024-01-01 01:00:00', '2024-01-01 02:00:00')",
               name);
    // Both rows differ from the configuration: Tape has AutoChanger 0 against yes, and Old stands
    // at 42 against a minimum of 1. The update must correct the first and keep the second.
    server.sql("INSERT INTO Storage (StorageId, Name, AutoChanger) VALUES (3, 'Tape', 0); "
               "INSERT INTO Counters VALUES ('Old', 1, 99, 42, '')",
               name);
    auto catalog = [&](const char* resource, const std::string& database) {
        return std::string("Catalog { Name = ") + resource + "; dbname = " + database + "; dbuser = " + database +
               "; dbpassword = " + database + "; dbsocket = \"" + server.socket() + "\" }\n";
    };
    ConfigFile file;
    file.write(file.director() + catalog("Second", other) + catalog("Main", name) + R"(
Client { Name = fd1; Address = a; Password = b; Catalog = Main }
Client { Name = fd2; Address = a; Password = b; Catalog = Second }
Storage { Name = Tape; Address = a; Password = b; Device = d; Media Type = LTO; Autochanger = yes }
Storage { Name = Disk; Address = a; Password = b; Device = d; Media Type = File }
Pool { Name = Both; Pool Type = Backup; Recycle Pool = One }
Pool { Name = One; Pool Type = Backup; Catalog = Main }
Counter { Name = Old; Minimum = 1; Maximum = 99; Catalog = Main }
Counter { Name = New; Minimum = 7; Catalog = Main; Wrap Counter = Old }
)");
    RES* heads[R_LAST - R_FIRST + 1] = {};
    CONFIG parser{};
    ConfigProblems problems;
    LockRes();
    RES** before = res_head;
    // The parser files resources through the global res_head, so it points at the local array for
    // the parse only and is put back before the lock is released. check_catalog gets the array as
    // an argument instead.
    res_head = heads;
    EXPECT_TRUE(parse_dir_config(&parser, file.path.c_str(), problems));
    res_head = before;
    UnlockRes();
    auto statuses = [&] { return server.sql("SELECT GROUP_CONCAT(JobStatus ORDER BY Job) FROM Job", name); };

    auto rows = [&](const std::string& database) {
        return server.sql("SELECT Name, RecyclePoolId FROM Pool ORDER BY PoolId; SELECT Name FROM Client; "
                          "SELECT MediaType FROM MediaType ORDER BY MediaTypeId; SELECT Name, AutoChanger FROM Storage "
                          "ORDER BY StorageId; "
                          "SELECT Counter, CurrentValue, WrapCounter FROM Counters ORDER BY Counter DESC",
                          database);
    };

    const std::string before_update = "Tape\t0\nOld\t42\t\n";
    EXPECT_TRUE(check_catalog(heads, CAT_TEST, problems));
    EXPECT_EQ(rows(name), before_update);
    EXPECT_EQ(rows(other), "");
    // Static, because a lambda without captures can still reach it.
    static std::string messages;
    register_message_callback([](int, const char* text) { messages += text; });
    EXPECT_TRUE(check_catalog(heads, CAT_UPDATE, problems));
    register_message_callback(nullptr);
    size_t warning = messages.find("Can't set Both RecyclePool"); // only the second catalog lacks the other pool
    EXPECT_TRUE(warning != std::string::npos && messages.find("Can't set", warning + 1) == std::string::npos)
        << messages;
    EXPECT_EQ(statuses(), "C,R,T\n");
    // Both comes first by PoolId yet holds 2, the id of One, so the link depends on One having its
    // row too. New starts at its minimum, 7.
    EXPECT_EQ(rows(name), "Both\t2\nOne\t0\nfd1\nLTO\nFile\nTape\t1\nDisk\t0\nOld\t42\t\nNew\t7\tOld\n");
    EXPECT_EQ(rows(other), "Both\t0\nfd2\nLTO\nFile\nTape\t1\nDisk\t0\n");
    EXPECT_TRUE(check_catalog(heads, CAT_UPDATE_AND_FIX, problems));
    EXPECT_EQ(statuses(), "f,f,T\n");
    // An EndTime taken from the schedule of job a would lie in 2037 and show up here.
    EXPECT_EQ(server.sql("SELECT Job FROM Job WHERE EndTime IS NULL OR EndTime > NOW()", name), "c\n");
    // The id comes from the row inserted by hand above, so an existing row is reused and its id
    // copied into the resource.
    EXPECT_EQ(reinterpret_cast<STORE*>(heads[R_STORAGE - R_FIRST])->StorageId, 3);
    auto* counter = reinterpret_cast<COUNTER*>(heads[R_COUNTER - R_FIRST]);
    EXPECT_EQ(counter->CurrentValue, 42);
    EXPECT_EQ(reinterpret_cast<COUNTER*>(counter->hdr.next)->CurrentValue, 7);

    // A catalog with another version number is refused on opening, even by CAT_TEST.
    server.sql("UPDATE Version SET VersionId = 1", other);
    EXPECT_FALSE(check_catalog(heads, CAT_TEST, problems));
    EXPECT_THAT(problems.texts().front(), testing::HasSubstr("Could not open Catalog \"Second\""));
    for (int type = R_FIRST; type <= R_LAST; type++) {
        free_resource(heads[type - R_FIRST], type);
    }
}

} // namespace
