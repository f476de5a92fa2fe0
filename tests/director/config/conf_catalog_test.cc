// A configuration and the rows of its catalog.
#include <cstring>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "cats/cats.h"
#include "config_fixture.h"
#include "director/console/console.h"
#include "support/catalog_server.h"

// Each call of a catalog operation leaves a word here. The operations have tests of their own; the storage "Tape" and
// the counter "Old" have rows already.
static std::string calls;

static void note(const char* call, const char* name) {
    calls += std::string(calls.empty() ? "" : ", ") + call + " " + name;
}
int create_pool(DirJcr*, B_DB*, POOL* pool, e_pool_op) {
    note("pool", pool->hdr.name);
    return 1;
}
int update_pool_references(DirJcr*, B_DB*, POOL* pool) {
    note("references", pool->hdr.name);
    return 1;
}
bool db_create_client_record(JCR*, B_DB*, CLIENT_DBR* row) {
    note("client", row->Name);
    return true;
}
bool db_create_mediatype_record(JCR*, B_DB*, MEDIATYPE_DBR* row) {
    note("type", row->MediaType);
    return true;
}
bool db_create_storage_record(JCR*, B_DB*, STORAGE_DBR* row) {
    note("storage", row->Name);
    row->created = strcmp(row->Name, "Tape") != 0;
    row->StorageId = row->created ? 9 : 3;
    row->AutoChanger = row->created && row->AutoChanger;
    return true;
}
bool db_update_storage_record(JCR*, B_DB*, STORAGE_DBR* row) {
    note(row->AutoChanger ? "changer" : "no changer", row->Name);
    return true;
}
bool db_create_counter_record(JCR*, B_DB*, COUNTER_DBR* row) {
    note("counter", row->Counter);
    row->CurrentValue = strcmp(row->Counter, "Old") == 0 ? 42 : row->CurrentValue;
    return true;
}

namespace {

TEST(CheckCatalog, RowsFollowTheConfigurationAndOldJobsEnd) {
    CatalogServer& server = CatalogServer::instance();
    std::string name = server.add_catalog();
    std::string other = server.add_catalog();
    server.sql("INSERT INTO Job (Job, Name, Type, Level, JobStatus, SchedTime, StartTime) VALUES "
               "('a', 'a', 'B', 'F', 'C', '2024-01-01 01:00:00', NULL), "
               "('b', 'b', 'B', 'F', 'R', '2024-01-01 01:00:00', '2024-01-01 02:00:00'), "
               "('c', 'c', 'B', 'F', 'T', '2024-01-01 01:00:00', '2024-01-01 02:00:00')",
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
Pool { Name = Both; Pool Type = Backup }
Pool { Name = One; Pool Type = Backup; Catalog = Main }
Counter { Name = Old; Minimum = 1; Maximum = 99; Catalog = Main }
Counter { Name = New; Minimum = 7; Catalog = Main; Wrap Counter = Old }
)");
    RES* heads[R_LAST - R_FIRST + 1] = {};
    CONFIG parser{};
    ConfigProblems problems;
    LockRes();
    RES** before = res_head;
    res_head = heads;
    EXPECT_TRUE(parse_dir_config(&parser, file.path.c_str(), problems));
    res_head = before;
    UnlockRes();
    auto statuses = [&] { return server.sql("SELECT GROUP_CONCAT(JobStatus ORDER BY Job) FROM Job", name); };

    EXPECT_TRUE(check_catalog(heads, CAT_TEST, problems));
    EXPECT_EQ(calls, "");
    EXPECT_TRUE(check_catalog(heads, CAT_UPDATE, problems));
    EXPECT_EQ(statuses(), "C,R,T\n");
    const std::string storages = "type LTO, storage Tape, changer Tape, type File, storage Disk";
    EXPECT_EQ(calls, "pool Both, references Both, client fd2, " + storages +
                         ", pool Both, pool One, references Both, references One, client fd1, " + storages +
                         ", counter Old, counter New");
    EXPECT_TRUE(check_catalog(heads, CAT_UPDATE_AND_FIX, problems));
    EXPECT_EQ(statuses(), "f,f,T\n");
    EXPECT_EQ(reinterpret_cast<STORE*>(heads[R_STORAGE - R_FIRST])->StorageId, 3);
    auto* counter = reinterpret_cast<COUNTER*>(heads[R_COUNTER - R_FIRST]);
    EXPECT_EQ(counter->CurrentValue, 42);
    EXPECT_EQ(reinterpret_cast<COUNTER*>(counter->hdr.next)->CurrentValue, 7);

    server.sql("UPDATE Version SET VersionId = 1", other);
    EXPECT_FALSE(check_catalog(heads, CAT_TEST, problems));
    EXPECT_THAT(problems.texts().front(), testing::HasSubstr("Could not open Catalog \"Second\""));
    for (int type = R_FIRST; type <= R_LAST; type++) {
        free_resource(heads[type - R_FIRST], type);
    }
}

} // namespace
