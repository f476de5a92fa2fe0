// What policies promise beyond what all management tables do (tables_test.cc).
#include "cats/mgmt/policies.h"

#include <gmock/gmock.h>

#include "cats/catalog_fixture.h"

namespace {

using testing::HasSubstr;

// Checks how policies are stored, looked up and listed where this goes beyond the plain columns.
// backup() gives the smallest policy that can be created, and buffer() gives texts in pool memory,
// which is how a record holds its long fields. Who frees such a text depends on the call: a create
// takes it over even when it fails, while a lookup or a list leaves what it returns to the caller.
class PoliciesTest : public CatalogTest {
protected:
    static POOLMEM* buffer(const std::string& text) {
        POOLMEM* buffer = get_pool_memory(PM_FNAME);
        pm_strcpy(buffer, text.c_str());
        return buffer;
    }
    static BACKUPPOLICY_DBR backup(const char* name) {
        BACKUPPOLICY_DBR policy;
        strcpy(policy.Name, name);
        policy.Type = 'B';
        policy.AgentType = 'F';
        // A blank is accepted as a letter, unlike the zero that OnlyLettersAreLetters tries.
        policy.Level = ' ';
        return policy;
    }
};

TEST_F(PoliciesTest, ScheduleAndNextRun) {
    // "daily " has 6 characters, and 1000 of them make the 6000 expected below, so a schedule cut
    // to a fixed size would show.
    sql("INSERT INTO BackupPolicy (Name, Type, AgentType, Level, Schedule) VALUES ('it\\'s', 'B', 'F', 'F', "
        "REPEAT('daily ', 1000)), ('none', 'B', 'F', 'F', NULL)");
    BACKUPPOLICY_DBR policy;
    ASSERT_TRUE(db_find_backuppolicy_schedule_by_name(jcr_, db_, &policy, "it's")) << db_strerror(db_);
    EXPECT_EQ(strlen(policy.Schedule), 6000u);
    // The lookup left the text with the caller. It is freed before clear(), which would otherwise
    // drop the only pointer to it.
    free_pool_memory(policy.Schedule);
    policy.clear();
    // A policy without a schedule counts as not found, like one that does not exist, and Schedule
    // stays null in both cases.
    EXPECT_FALSE(db_find_backuppolicy_schedule_by_name(jcr_, db_, &policy, "none"));
    EXPECT_FALSE(db_find_backuppolicy_schedule_by_name(jcr_, db_, &policy, "other"));
    EXPECT_STREQ(db_strerror(db_), "No backuppolicy record found.\n");
    EXPECT_EQ(policy.Schedule, nullptr);

    // The text ends after 16 characters although 50 is passed as its length. What lies behind the
    // zero byte must not reach the column.
    char next[50] = "2026-12-24 01:00\0rubbish";
    // The second round writes the value that is already there, so the row does not change. That
    // must still be a success, unlike the unknown name below.
    for (int i = 0; i < 2; i++) EXPECT_TRUE(db_update_backuppolicy_next_runtime(jcr_, db_, "it's", 128, next, 50));
    EXPECT_EQ(sql("SELECT NextRunInfo FROM BackupPolicy WHERE Schedule IS NOT NULL"), "2026-12-24 01:00\n");
    EXPECT_FALSE(db_update_backuppolicy_next_runtime(jcr_, db_, "other", 5, next, 50));
}

TEST_F(PoliciesTest, BackupsAndCopiesShareTheirNames) {
    BACKUPPOLICY_DBR policy = backup("b");
    COPYPOLICY_DBR copy;
    copy.Type = 'c';
    strcpy(copy.Name, "c");
    EXPECT_TRUE(db_create_backuppolicy_record(jcr_, db_, &policy)) << db_strerror(db_);
    EXPECT_TRUE(db_create_copypolicy_record(jcr_, db_, &copy)) << db_strerror(db_);

    strcpy(copy.Name, "b");
    // Filled only to see what a refused create does with a text it was given.
    copy.Schedule = buffer("daily");
    EXPECT_FALSE(db_create_copypolicy_record(jcr_, db_, &copy));
    EXPECT_EQ(copy.Schedule, nullptr) << "taken over and freed";
    EXPECT_THAT(db_strerror(db_), HasSubstr("backuppolicy record b already exists\n"));
    strcpy(policy.Name, "c");
    EXPECT_FALSE(db_create_backuppolicy_record(jcr_, db_, &policy));
    EXPECT_THAT(db_strerror(db_), HasSubstr("copypolicy record c already exists\n"));

    policy.Enabled = copy.Enabled = 1;
    strcpy(policy.Name, "b");
    strcpy(copy.Name, "c");
    EXPECT_TRUE(db_update_backuppolicy_state_record(jcr_, db_, &policy));
    EXPECT_TRUE(db_update_copypolicy_state_record(jcr_, db_, &copy));
    // The join gives a single row only if both tables hold one policy, so the two refused creates
    // left nothing behind. The state update changed Enabled and kept the types.
    EXPECT_EQ(sql("SELECT b.Enabled, b.Type, c.Enabled, c.Type FROM BackupPolicy b, CopyPolicy c"), "1\tB\t1\tc\n");
}

// A letter goes into the statement as it is.
TEST_F(PoliciesTest, OnlyLettersAreLetters) {
    // The last value is 322, whose low byte is the letter B. It would pass if it were cut to a
    // char before the check.
    for (int letter : {0, int('\''), int('\\'), 'B' + 256}) {
        SCOPED_TRACE(letter);
        BACKUPPOLICY_DBR policy = backup("b");
        policy.AgentType = letter;
        EXPECT_FALSE(db_create_backuppolicy_record(jcr_, db_, &policy));
        EXPECT_THAT(db_strerror(db_), HasSubstr("BackupPolicy record b: AgentType is no letter"));
        COPYPOLICY_DBR copy;
        copy.Type = letter;
        EXPECT_FALSE(db_update_copypolicy_record(jcr_, db_, &copy));
    }
}

TEST_F(PoliciesTest, LongTextsAndOlderCatalogs) {
    std::string include;
    while (include.size() < 200000) include += "/home/it's \\ \xFF;";
    BACKUPPOLICY_DBR policy = backup("long");
    // More than 200000 bytes with quotes, backslashes and a byte that is not valid UTF-8. Escaping
    // makes the statement longer still, and the text must come back unchanged.
    policy.Include = buffer(include);
    ASSERT_TRUE(db_create_backuppolicy_record(jcr_, db_, &policy)) << db_strerror(db_);
    // Set by SQL, because the create does not write these three columns.
    sql("UPDATE BackupPolicy SET ExternValue='e', Wild='w', Regex='r'");
    // The first round ends by dropping the column ExternValue. The second lists the same row
    // without it and must get an empty text instead of a failure.
    for (const char* extern_value : {"e", ""}) {
        alist rows;
        ASSERT_TRUE(db_list_all_backuppolicy_record(jcr_, db_, &rows, 0)) << db_strerror(db_);
        auto* listed = static_cast<BACKUPPOLICY_DBR*>(rows.first());
        ASSERT_TRUE(listed);
        EXPECT_EQ(listed->Include, include);
        EXPECT_STREQ(listed->Exclude, "");
        EXPECT_EQ(listed->Level, ' ');
        EXPECT_STREQ(listed->ExternValue, extern_value);
        EXPECT_STREQ(listed->Wild, "w");
        EXPECT_STREQ(listed->Regex, "r");
        // The long texts are buffers of their own that hang on the record, so they are released
        // before the list goes out of scope.
        listed->free_buffers();
        if (*extern_value) sql("ALTER TABLE BackupPolicy DROP COLUMN ExternValue");
    }
}

} // namespace
