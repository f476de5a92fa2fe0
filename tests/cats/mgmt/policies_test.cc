#include "cats/mgmt/policies.h"

#include "cats/catalog_fixture.h"

namespace {

using PoliciesTest = CatalogTest;

TEST_F(PoliciesTest, ScheduleAndNextRun) {
    sql("INSERT INTO BackupPolicy (Name, Type, AgentType, Level, Schedule) VALUES ('it\\'s', 'B', 'F', 'F', "
        "REPEAT('daily ', 1000)), ('none', 'B', 'F', 'F', NULL)");
    BACKUPPOLICY_DBR policy;
    ASSERT_TRUE(db_find_backuppolicy_schedule_by_name(jcr_, db_, &policy, "it's")) << db_strerror(db_);
    EXPECT_EQ(strlen(policy.Schedule), 6000u);
    free_pool_memory(policy.Schedule);
    policy.clear();
    EXPECT_FALSE(db_find_backuppolicy_schedule_by_name(jcr_, db_, &policy, "none"));
    EXPECT_FALSE(db_find_backuppolicy_schedule_by_name(jcr_, db_, &policy, "other"));
    EXPECT_STREQ(db_strerror(db_), "No backuppolicy record found.\n");
    EXPECT_EQ(policy.Schedule, nullptr);

    char next[50] = "2026-12-24 01:00\0rubbish";
    for (int i = 0; i < 2; i++) EXPECT_TRUE(db_update_backuppolicy_next_runtime(jcr_, db_, "it's", 128, next, 50));
    EXPECT_EQ(sql("SELECT NextRunInfo FROM BackupPolicy WHERE Schedule IS NOT NULL"), "2026-12-24 01:00\n");
    EXPECT_FALSE(db_update_backuppolicy_next_runtime(jcr_, db_, "other", 5, next, 50));
}

} // namespace
