// The update command, as an operator types it: what it changes in the catalog, and what it refuses.
#include "director/console/catalog_rows.h"
#include "director/console/console_fixture.h"
#include "lib/core/times.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// Types update commands at a console and compares the catalog before and after. The fixture loads
// these resources, then writes rows for two volumes, two jobs and their pools, with values that
// differ from the resources, so that a test can tell where a setting was taken from. volume()
// reads single columns and everything() takes a picture of three tables for commands that must
// change nothing. limit() swaps the console for the restricted one in the middle of a test, after
// which pools and jobs outside its lists are out of reach.
constexpr char RESOURCES[] = R"(
Client { Name = alpha; Address = localhost; Password = fdpw; Catalog = Real }
Client { Name = beta; Address = localhost; Password = fdpw; Catalog = Real }
Pool { Name = Monthly; Pool Type = Backup; Volume Retention = 2 days; Maximum Volume Jobs = 7; Recycle Pool = Default }
Console { Name = limited; Password = x; JobACL = Other; ClientACL = beta; StorageACL = *all*; PoolACL = Monthly
  FileSetACL = *all*; CatalogACL = *all*; CommandACL = *all* }
)";

class UpdateCommand : public ConsoleTest {
protected:
    UpdateCommand() : ConsoleTest(RESOURCES) {
        // The rows have to exist before the updates below can adjust them.
        sql(BASE_ROWS + volume_row(1, "Full", 20) + volume_row(2, "Purged", 20) +
            job_rows({{1, "BFT", 9}, {2, "BFT", 1}}));
        // Each source of a retention has its own value: 5 days in the row of pool 1, 1 day in that
        // of pool 2, 2 days in the Monthly resource and 10 days in the volumes. MaxVols=9 is also
        // the highest slot that update accepts.
        sql("UPDATE Pool SET MaxVols=9, NumVols=2, VolRetention=432000 WHERE PoolId=1; "
            "UPDATE Pool SET VolRetention=86400 WHERE PoolId=2; UPDATE Media SET VolFiles=5");
    }
    std::string volume(const std::string& columns, int id = 1) {
        std::string text = sql("SELECT " + columns + " FROM Media WHERE MediaId=" + std::to_string(id));
        // Drops the line break after the row. The volume must exist, as an empty text has no last
        // character to drop.
        text.pop_back();
        return text;
    }
    // Whole rows of all three tables, so that a change in a column nobody thought of is noticed
    // too.
    std::string everything() { return sql("SELECT * FROM Job; SELECT * FROM Media; SELECT * FROM Pool"); }
    // Holds for the rest of the test. This console may use the pool Monthly but not Default, and
    // the job Other but not Nightly.
    void limit() { ua_->console_res = reinterpret_cast<CONSOLE*>(GetResWithName(R_CONSOLE, "limited")); }
};

TEST_F(UpdateCommand, EachKeywordSetsItsColumnAndNoOther) {
    // The values show the conversions: "2 days" is 2 x 86400 = 172800, 5k is 5 x 1024 = 5120, and
    // read-only is stored as Read-Only. Slot 9 just reaches MaxVols, and an empty recycle pool is
    // stored as 0.
    const struct {
        const char *setting, *column, *value, *shown;
    } settings[] = {
        {"volstatus=read-only", "VolStatus", "Read-Only", "New Volume status is: Read-Only\n"},
        {"volretention=\"2 days\"", "VolRetention", "172800", "New retention period is: 2 days"},
        {"voluse=60", "VolUseDuration", "60", "New use duration is: 1 min"},
        {"maxvoljobs=3", "MaxVolJobs", "3", "New max jobs is: 3\n"},
        {"maxvolfiles=4", "MaxVolFiles", "4", "New max files is: 4\n"},
        {"maxvolbytes=5k", "MaxVolBytes", "5120", "New Max bytes is: 5120\n"},
        {"recycle=no", "Recycle", "0", "New Recycle flag is: no\n"},
        {"inchanger=yes", "InChanger", "1", "New InChanger flag is: yes\n"},
        {"slot=9", "Slot", "9", "New Slot is: 9\n"},
        {"slot=-1", "Slot", "-1", "New Slot is: -1\n"},
        {"pool=Monthly", "PoolId", "2", "New Pool is: Monthly\n"},
        {"enabled=archived", "Enabled", "2", "New Enabled is: 2\n"},
        {"recyclepool=Monthly", "RecyclePoolId", "2", "New RecyclePool is: Monthly\n"},
        {"recyclepool=", "RecyclePoolId", "0", "New RecyclePool is: *None*\n"},
        {"actiononpurge=Truncate", "ActionOnPurge", "1", "New ActionOnPurge is: Truncate\n"},
    };
    // All settings go to the same volume without a reset in between, so a later one that
    // overwrites an earlier column shows up in the checks after the loop.
    for (const auto& setting : settings) {
        SCOPED_TRACE(setting.setting);
        EXPECT_THAT(type(std::string("update volume=Vol1 ") + setting.setting), HasSubstr(setting.shown));
        EXPECT_EQ(volume(setting.column), setting.value);
    }
    // Vol1 has moved to Monthly, which leaves one volume in each pool; both counts must follow the
    // move.
    EXPECT_EQ(sql("SELECT NumVols FROM Pool"), "1\n1\n");
    EXPECT_EQ(volume("VolStatus,VolRetention,MaxVolJobs,Slot,PoolId,Enabled,VolBytes,VolFiles"),
              "Read-Only\t172800\t3\t-1\t2\t2\t20000\t5");
    // The other volume has kept its 10 days, its status and its pool.
    EXPECT_EQ(volume("VolStatus,VolRetention,MaxVolJobs,Slot,PoolId,Enabled", 2), "Purged\t864000\t0\t0\t1\t1");
}

TEST_F(UpdateCommand, WhatItCantReadChangesNothing) {
    // Each line fails for a reason of its own. Recycle is refused because Vol1 still has jobs, and
    // slot 10 because it exceeds MaxVols=9. The text "1, PoolId=2" must reach the database as one
    // value: it then complains of the value, and the pool stays as it is.
    const struct {
        const char *command, *shown;
    } refused[] = {
        {"volume=Vol1 volstatus=purged", "Invalid VolStatus specified: purged\n"},
        {"volume=Vol1 volstatus=recycle", "Volume \"Vol1\" still has Jobs: purge it first.\n"},
        {"volume=Vol1 volretention=soon", "Invalid retention period specified: soon\n"},
        {"volume=Vol1 volretention=", "Invalid retention period specified: \n"},
        {"volume=Vol1 voluse=x", "Invalid use duration specified: x\n"},
        {"volume=Vol1 maxvoljobs=\"1, PoolId=2\"", "Data truncated"},
        {"volume=Vol1 maxvolbytes=x", "Invalid max. bytes specification: x\n"},
        {"volume=Vol1 recycle=maybe", "Invalid value. It must be yes or no.\n"},
        {"volume=Vol1 slot=10", "Invalid slot, it must be between 0 and MaxVols=9\n"},
        {"volume=Vol1 enabled=3", "Invalid Enabled value"},
        {"volume=Vol1 pool=Nope", "Could not find Pool \"Nope\""},
        {"volume=Vol1 recyclepool=Nope", "Could not find Pool \"Nope\""},
        {"volume=Nope volstatus=Error", "\"Nope\" not found"},
        {"volume allfrompool=Nope", "Could not find Pool \"Nope\""},
        {"volume pool=Default volstatus=Error", "MediaId=0 not found"}, // the answer "*0"
        {"pool=Nope", "Pool resource Nope does not exist"},
        {"jobid=1", "Neither Client nor StartTime specified.\n"},
        {"jobid=77 client=beta", "77"},
        {"jobid=1 client=nobody", "Could not find Client \"nobody\""},
        {"jobid=1 starttime=noon", "Improper date format: noon\n"},
    };
    std::string before = everything();
    for (const auto& line : refused) {
        SCOPED_TRACE(line.command);
        // The answers are there for lines that leave something to be asked. "*0" picks a volume by
        // its MediaId, here one that doesn't exist.
        EXPECT_THAT(type(std::string("update ") + line.command, {"*0", "1", "1"}), HasSubstr(line.shown));
        EXPECT_EQ(everything(), before);
        // After a change the picture taken before the loop no longer fits, and every later line
        // would fail with it.
        if (HasFailure()) break;
    }
}

TEST_F(UpdateCommand, VolumesTakeTheSettingsOfTheirPool) {
    type("update volume=Vol1 enabled=no fromallpools frompool=yes volstatus=Used");
    EXPECT_EQ(volume("VolRetention,VolStatus,Enabled"), "432000\tUsed\t1"); // "frompool" comes before "enabled"
    // With a volume named, fromallpools must not reach out to the others.
    EXPECT_EQ(volume("VolRetention", 2), "864000");
    // Puts Vol2 into Monthly directly, so that the next command finds a volume there.
    sql("UPDATE Media SET PoolId=2 WHERE MediaId=2");
    EXPECT_THAT(type("update volume allfrompool=Monthly"),
                HasSubstr("All Volume defaults updated from \"Monthly\" Pool record.\n"));
    // One day is the value of the pool's row. The resource says two days, but the row learns of
    // that only from the update of the pool below.
    EXPECT_EQ(volume("VolRetention", 2), "86400");
    EXPECT_THAT(type("update pool=Monthly"), HasSubstr("Pool DB record updated from resource.\n"));
    // 172800 is the "2 days" of the resource, recycle pool 1 is Default, and the count fits the
    // one volume that now lies in Monthly.
    EXPECT_EQ(sql("SELECT VolRetention,MaxVolJobs,RecyclePoolId,NumVols FROM Pool WHERE PoolId=2"),
              "172800\t7\t1\t1\n");
    limit();
    // One second is the retention of no pool, so a volume that still has it wasn't updated.
    sql("UPDATE Media SET VolRetention=1");
    type("update volume fromallpools");
    EXPECT_EQ(volume("VolRetention"), "1"); // in a pool that this console may not use
    EXPECT_EQ(volume("VolRetention", 2), "172800");
}

TEST_F(UpdateCommand, TheMenuShowsEachChangeUntilItIsDone) {
    // The answers pair up: 1 and 2 set the status Archive, 2 and "3 days" the retention, 4 and 5
    // the jobs, 10 and 6 the files. From 5 to 6 files no question is asked; from 6 to 9 it is, and
    // "no" leaves 6. The last answer, 18, closes the menu.
    std::string shown =
        type("update volume=Vol1", {"1", "2", "2", "3 days", "4", "5", "10", "6", "10", "9", "no", "18"});
    EXPECT_THAT(shown,
                AllOf(HasSubstr("Current Volume status is: Full\n"), HasSubstr("New Volume status is: Archive\n"),
                      HasSubstr("New retention period is: 3 days"), HasSubstr("Current max jobs is: 0\n"),
                      HasSubstr("New Volume Files is: 6\n"), HasSubstr("Increase Volume Files? (yes/no): ")));
    // Vol1 has jobs, so Recycle isn't offered among its statuses.
    EXPECT_THAT(shown, AllOf(HasSubstr("Selection terminated.\n"), Not(HasSubstr("Recycle\n"))));
    EXPECT_EQ(volume("VolStatus,VolRetention,MaxVolJobs,VolFiles"), "Archive\t259200\t5\t6");
    // Vol2 is Purged, so here the list does offer Recycle, as entry 7.
    EXPECT_THAT(type("update volume=Vol2", {"1", "7", "."}), HasSubstr("New Volume status is: Recycle\n"));
    // The whole way through the menus, with the volume chosen by its MediaId. The command after it
    // moves the volume to the pool where it already is, which must do no harm.
    type("update", {"1", "1", "*1", "11", "Monthly"});
    type("update volume=Vol1", {"11", "Monthly"});
    EXPECT_EQ(volume("PoolId"), "2");
    type("update volume=Vol2", {"2", ""}); // an empty answer is no period
    EXPECT_EQ(volume("VolRetention", 2), "864000");
}

TEST_F(UpdateCommand, AJobsTimesMoveTogether) {
    // Job 1 was due ten minutes before its start and ran for an hour, distances that must survive
    // the change. Job 2 has no end.
    sql("UPDATE Job SET SchedTime='2024-01-01 00:50:00', StartTime='2024-01-01 01:00:00', EndTime='2024-01-01 "
        "02:00:00', "
        "JobTDate=5000000 WHERE JobId=1; UPDATE Job SET EndTime=NULL WHERE JobId=2");
    type("update jobid=1 client=beta starttime=\"2024-01-02 01:00:00\"");
    // The start moves by one day, and so do the other times: JobTDate goes from 5000000 by 86400
    // to 5086400.
    EXPECT_EQ(sql("SELECT ClientId,SchedTime,StartTime,EndTime,JobTDate FROM Job WHERE JobId=1"),
              "2\t2024-01-02 00:50:00\t2024-01-02 01:00:00\t2024-01-02 02:00:00\t5086400\n");
    type("update jobid=2 starttime=\"2024-01-02 01:00:00\"");
    // An end that is missing stays missing, and without client= the job keeps its client.
    EXPECT_EQ(sql("SELECT ClientId,StartTime,EndTime FROM Job WHERE JobId=2"), "1\t2024-01-02 01:00:00\tNULL\n");
    limit();
    // The client beta is allowed to this console, but the job isn't, and that is enough to refuse.
    EXPECT_THAT(type("update jobid=1 client=beta"), HasSubstr("No authorization for Job \"Nightly\"\n"));
}

TEST_F(UpdateCommand, FinishedJobsGoToTheHistory) {
    // 50000 x 86400 is 4,320,000,000, while 32 bits end at 4,294,967,295.
    EXPECT_THAT(type("update stats days=50000"), HasSubstr("Updating 0 job(s).\n")); // more seconds than 32 bits hold
    EXPECT_THAT(type("update stats days=5"), HasSubstr("Updating 1 job(s).\n"));
    // Without days the age doesn't matter, so the job that was too young for the line before goes
    // now. The one already copied isn't taken twice, as the count of 2 below confirms.
    EXPECT_THAT(type("update stats"), HasSubstr("Updating 1 job(s).\n"));
    EXPECT_EQ(sql("SELECT COUNT(*) FROM JobHisto"), "2\n");
}

} // namespace
