// Which volume a job writes next, and which it must leave alone, with the real pruning behind it.
#include "director/job/volume_fixture.h"

using testing::ElementsAre;
using testing::HasSubstr;

void cancel_storage_daemon_job(DirJcr*) {}

namespace {

class NextVolume : public VolumeTest {
protected:
    ~NextVolume() override {
        jcr->pool->usevolumeonce = false;
        jcr->pool->autoprune = true;
        jcr->wstore->autochanger = false;
    }

    // Job 1 is the Full of a host, job 2 the Incremental behind it.
    void save_host() {
        sql("INSERT INTO FileSet (FileSetId,FileSet,MD5) VALUES (1,'Etc','a'); INSERT INTO Client "
            "(ClientId,Name,Uname) "
            "VALUES (1,'web1',''); UPDATE Job SET JobFiles=5,Type='B',ClientId=1,FileSetId=1,StartTime="
            "FROM_UNIXTIME(JobTDate),EndTime=StartTime,Level=IF(JobId=1,'F','I'),Name='Nightly' WHERE JobId<3");
    }
};

TEST_F(NextVolume, AVolumeIsClosedAtEachOfItsLimits) {
    const struct {
        const char *settings, *status, *message;
    } limits[] = {
        {"VolJobs=1,MaxVolBytes=5000", "Full", "Max Volume bytes=5,000 exceeded. Marking Volume \"V\" as Full.\n"},
        {"VolJobs=3,MaxVolJobs=3", "Used", "Max Volume jobs=3 exceeded. Marking Volume \"V\" as Used.\n"},
        {"VolJobs=1,VolFiles=4,MaxVolFiles=4", "Used", "Max Volume files=4 exceeded. Marking Volume \"V\" as Used.\n"},
        {"VolJobs=1,VolUseDuration=3600", "Used",
         "Max configured use duration=3,600 sec. exceeded. Marking Volume \"V\" as Used.\n"},
        {"VolJobs=1,VolUseDuration=86500", "Used", // the last night's
         "Max configured use duration=86,500 sec. exceeded. Marking Volume \"V\" as Used.\n"},
        {"VolJobs=0,MaxVolBytes=5000,MaxVolFiles=1,VolFiles=4,VolUseDuration=1", "Append", ""},
        {"VolJobs=2,MaxVolJobs=3,MaxVolBytes=5001,VolUseDuration=2000000000", "Append", ""},
    };
    for (const auto& limit : limits) {
        SCOPED_TRACE(limit.settings);
        messages.clear();
        sql("DELETE FROM Media");
        add_volume(1, "V", "Append", 1, "2", limit.settings);
        EXPECT_EQ(next_volume(), *limit.message ? "Vol0002 Append" : "V Append");
        EXPECT_EQ(sql("SELECT VolStatus FROM Media WHERE MediaId=1"), std::string(limit.status) + "\n");
        EXPECT_THAT(told(), HasSubstr(limit.message));
    }
    jcr->pool->usevolumeonce = true;
    EXPECT_NE(next_volume(), "V Append");
    EXPECT_THAT(told(), HasSubstr("Volume used once. Marking Volume \"V\" as Used.\n"));
}

// A migration may end between the choice of a backup that a job reads and the moment in which everybody knows of it.
TEST_F(NextVolume, WhatHasMovedWhileItWasChosenIsChosenAgain) {
    std::string newest;
    const auto choose = [&](std::string& chosen) {
        chosen = std::to_string(std::stoi(sql("SELECT MAX(JobId) FROM Job WHERE Type='B' AND JobStatus='T'")));
        if (newest.empty()) {
            sql("UPDATE Job SET Type='M' WHERE JobId=2; INSERT INTO Job (JobId,Job,Name,Type,Level,JobStatus) VALUES "
                "(18,'moved','new','B','F','T')");
        }
        newest = chosen;
        return true;
    };
    EXPECT_TRUE(choose_and_hold(jcr, choose));
    EXPECT_EQ(newest, "18");
    EXPECT_STREQ(jcr->JobIds, "18");
    free_and_null_pool_memory(jcr->JobIds);
}

TEST_F(NextVolume, LabelFormatsNameNewVolumes) {
    const struct {
        const char *format, *volume;
    } formats[] = {
        {"Vol", "Vol0042 Append"}, {"", ""},   {"*", ""}, {"Tape-${NumVols}", "Tape-1 Append"},
        {"Bad ${NumVols}", ""},    {"${", ""},
    };
    for (const auto& format : formats) {
        SCOPED_TRACE(format.format);
        sql("DELETE FROM Media; UPDATE Pool SET LabelFormat='" + std::string(format.format) + "' WHERE PoolId=1");
        add_volume(41, "Other", "Error", 1);
        EXPECT_EQ(next_volume(), format.volume);
    }
    EXPECT_THAT(told(), HasSubstr("Illegal character in Volume name \"Bad 1\"\n"));
    // A name that comes twice gets a number, unless names are what limits the number of volumes. One of today doesn't limit it.
    const struct {
        bool purges;
        const char *existing, *volume;
    } names[] = {
        {false, "RecycleCount=0", "-Monday-0042 Append"},
        {true, "RecycleCount=0", "-Monday Recycle"},
        {true, "FirstWritten=NOW()", "-Monday-0042 Append"},
        {true, "FirstWritten=NOW(),RecycleCount=1", "-Monday Recycle"},
    };
    for (const auto& row : names) {
        SCOPED_TRACE(row.existing);
        jcr->pool->purgeoldestvolume = row.purges;
        sql("DELETE FROM Media; UPDATE Pool SET LabelFormat='${Job}-Monday' WHERE PoolId=1");
        add_volume(41, std::string(jcr->job->hdr.name) + "-Monday", "Full", 1, "2");
        sql(std::string("UPDATE Media SET ") + row.existing);
        jcr->purged_MediaId = 0;
        EXPECT_EQ(next_volume(), jcr->job->hdr.name + std::string(row.volume));
    }
    jcr->pool->purgeoldestvolume = false;
    sql("DELETE FROM Media; UPDATE Pool SET LabelFormat='Vol' WHERE PoolId=1; INSERT INTO Media (MediaId,VolumeName,"
        "VolStatus,PoolId,MediaType) SELECT seq,CONCAT('Vol0',seq+99),'Error',2,'Disk' FROM seq_1_to_99");
    EXPECT_EQ(next_volume(), "");
    EXPECT_THAT(told(), HasSubstr("Too many failures. Giving up creating Volume name.\n"));
    sql("UPDATE Media SET VolumeName='Away' WHERE VolumeName='Vol0150'");
    EXPECT_EQ(next_volume(), "Vol0150 Append");
}

TEST_F(NextVolume, AFullPoolTakesNoScratchVolumeAndMakesNone) {
    add_volume(1, "Young", "Full", 1, "2");
    add_volume(2, "Spare", "Append", 1, "", "MaxVolBytes=77,RecyclePoolId=2");
    sql("UPDATE Media SET PoolId=2 WHERE MediaId=2; UPDATE Pool SET MaxVols=1,MaxVolJobs=5 WHERE PoolId=1");
    EXPECT_EQ(next_volume(), "");
    EXPECT_THAT(told(), HasSubstr("Unable add Scratch Volume, Pool \"Daily Pool\" full MaxVols=1\n"));
    sql("UPDATE Pool SET MaxVols=2 WHERE PoolId=1");
    EXPECT_EQ(next_volume(), "Spare Append");
    EXPECT_EQ(sql("SELECT PoolId,MaxVolBytes,RecyclePoolId,MaxVolJobs FROM Media WHERE MediaId=2"), "1\t77\t2\t5\n");
    EXPECT_EQ(sql("SELECT NumVols FROM Pool WHERE PoolId<3 ORDER BY PoolId"), "2\n0\n");
}

TEST_F(NextVolume, TheChangersVolumesComeFirst) {
    jcr->wstore->autochanger = true;
    add_volume(1, "Outside", "Append", 2);
    add_volume(2, "Inside", "Purged", 1, "", "InChanger=1,Slot=4");
    EXPECT_EQ(next_volume(), "Inside Recycle");
    sql("UPDATE Media SET Enabled=0 WHERE MediaId=2");
    EXPECT_EQ(next_volume(), "Outside Append");
    EXPECT_EQ(sql("SELECT COUNT(*) FROM Media"), "2\n");
}

TEST_F(NextVolume, OnlyWhatMayBeRecycledIsPurgedForSpace) {
    sql("UPDATE Pool SET MaxVols=1 WHERE PoolId=1");
    jcr->pool->purgeoldestvolume = true;
    add_volume(1, "Archive", "Full", 1, "2");
    add_volume(2, "Unknown", "Used", 1); // it holds data of a lost catalog
    sql("UPDATE Media SET VolBytes=0 WHERE MediaId=2; UPDATE Media SET Recycle=0 WHERE MediaId=1");
    EXPECT_EQ(next_volume(), "");
    add_volume(3, "Daily", "Full", 3, "2", "InChanger=1");
    add_volume(4, "Safe", "Full", 2, "2"); // it was carried away
    jcr->wstore->autochanger = true;
    EXPECT_EQ(next_volume(), "Daily Recycle");
    EXPECT_EQ(sql("SELECT VolStatus FROM Media ORDER BY MediaId"), "Full\nUsed\nRecycle\nFull\n");
}

// A daemon was killed while the volume's only job wrote its first data. They may also be a backup that ended well, when the
// catalog is an old copy: nothing is written over.
TEST_F(NextVolume, AJobWritesBehindWhatIsOnlyBegun) {
    for (bool purges : {false, true}) {
        jcr->pool->purgeoldestvolume = purges;
        sql("DELETE FROM Media; DELETE FROM JobMedia; UPDATE Pool SET MaxVols=2 WHERE PoolId=1");
        add_volume(1, "Good", "Used", 1, "2", "MaxVolJobs=1,VolJobs=1");
        add_volume(2, "Begun", "Used", 2, "", "MaxVolJobs=1,VolJobs=1");
        sql("UPDATE Media SET VolBytes=184,FirstWritten=NOW(),LastWritten=NULL WHERE MediaId=2");
        auto* other = new_jcr<DirJcr>(nullptr);
        other->JobId = 18;
        other->written_MediaId = 2; // it is still at work there,
        other->MediaId = 77;        // and reads another one
        EXPECT_EQ(next_volume(), purges ? "Good Recycle" : "");
        free_jcr(other);
        sql("UPDATE Media SET VolStatus='Used' WHERE MediaId=1");
        EXPECT_EQ(next_volume(), "Begun Append");
        EXPECT_EQ(sql("SELECT VolStatus,VolJobs,VolBytes,RecycleCount FROM Media WHERE MediaId=2"),
                  "Append\t0\t184\t0\n");
    }
}

// A disk that was full once must not stay so: what it has left without data comes behind all that may be written anew, and
// before a new one. While it is still full, that helps as little as a new one.
TEST_F(NextVolume, WhatAFullDiskHasLeftOverComesInPlaceOfANewOne) {
    for (const char* empty : {"VolStatus='Append',VolBytes=0", "VolStatus='Full',VolBytes=201"}) {
        SCOPED_TRACE(empty);
        const std::string fails = std::string("UPDATE Media SET VolErrors=1,FirstWritten=NOW(),LastWritten=NULL,") +
                                  empty + " WHERE MediaId=1";
        sql("DELETE FROM Media; DELETE FROM JobMedia; REPLACE INTO Job (JobId,Job,Name,Type,Level,JobStatus,JobTDate) "
            "VALUES "
            "(3,'c','c','B','F','T',1000)");
        add_volume(1, "Empty", "Append", 1);
        add_volume(2, "Expired", "Full", 2, "3");
        add_volume(3, "Young", "Full", 3, "2");
        sql(fails);
        jcr->pool->purgeoldestvolume = false;
        jcr->written_MediaId = jcr->purged_MediaId = 0;
        EXPECT_EQ(next_volume(), "Expired Recycle");
        sql("UPDATE Media SET VolStatus='Full' WHERE MediaId=2; INSERT INTO JobMedia (JobId,MediaId) VALUES (2,2)");
        EXPECT_EQ(next_volume(), "Empty Append");
        jcr->written_MediaId = 1;
        sql(fails);
        EXPECT_EQ(next_volume(), "Empty Append");
        sql(fails);
        jcr->pool->purgeoldestvolume = true;
        EXPECT_EQ(next_volume(), "Young Recycle");
        // Several may be damaged by one power cut.
        sql("DELETE FROM Media WHERE MediaId>1; UPDATE Media SET VolStatus='Error'");
        jcr->purged_MediaId = 1;
        add_volume(4, "Begun", "Used", 4);
        sql("UPDATE Media SET FirstWritten=NOW(),LastWritten=NULL WHERE MediaId=4");
        EXPECT_EQ(next_volume(), "Vol0005 Append");
        sql("REPLACE INTO Job (JobId,Job,Name,Type,Level,JobStatus,JobTDate) VALUES (2,'new','new','B','F','T',"
            "UNIX_TIMESTAMP())");
    }
}

// Where the disk had no room, an empty volume has none either, also when others have taken the one that was freed.
TEST_F(NextVolume, AFullDiskStaysFullWhileOthersTakeWhatIsOffered) {
    jcr->pool->purgeoldestvolume = true;
    sql("INSERT INTO Job (JobId,Job,Name,Type,Level,JobStatus,JobTDate) VALUES "
        "(3,'c','c','B','F','T',UNIX_TIMESTAMP()), (4,'d','d','B','F','T',UNIX_TIMESTAMP())");
    add_volume(1, "Empty", "Full", 4);
    add_volume(2, "Freed", "Recycle", 1);
    add_volume(3, "Old", "Full", 2, "3");
    add_volume(4, "Young", "Full", 3, "4");
    sql("UPDATE Media SET VolErrors=1,VolBytes=201,LastWritten=NULL WHERE MediaId=1");
    jcr->written_MediaId = 1;
    auto* other = new_jcr<DirJcr>(nullptr);
    other->JobId = 18;
    int asked = 0;
    for (const char* volume : {"Freed", "Old", "Young"}) {
        const std::string request = "CatReq Job=x FindMedia=" + std::to_string(++asked);
        EXPECT_THAT(ask(request + " pool_name=Daily\1Pool media_type=Disk\n"),
                    HasSubstr("VolName=" + std::string(volume) + " "));
        (asked == 1 ? other->MediaId : other->written_MediaId) = jcr->written_MediaId;
    }
    free_jcr(other);
}

// One job onto a disk or a drive that can't be written would destroy one good backup after the other.
TEST_F(NextVolume, ASecondVolumeIsPurgedOnlyWhenTheFirstHasBeenUsed) {
    jcr->pool->purgeoldestvolume = true;
    const struct {
        const char *result, *next; // what the storage daemon reported of the first volume, and what it gets then
        bool has_data;
        int before = 5000000; // bytes
    } results[] = {
        {"VolStatus='Error',VolErrors=2,VolBytes=0", "", false},
        {"VolStatus='Full',VolErrors=1,VolBytes=200", "First Append", false},
        {"VolStatus='Used',VolErrors=1,VolBytes=2000000,VolJobs=1,MaxVolJobs=1", "First Append", true},
        {"VolStatus='Error',VolErrors=1,VolBytes=2000000", "", true},
        {"VolStatus='Full',VolErrors=1,VolBytes=4000000", "Second Recycle", true},
        {"VolStatus='Full',VolErrors=0,VolBytes=2000000", "Second Recycle", true},     // a tape that compresses less
        {"VolStatus='Full',VolErrors=1,VolBytes=200", "Second Recycle", false, 37000}, // it was smaller than a block
        {"VolStatus='Error',VolErrors=1,VolBytes=200", "", false, 37000},
    };
    for (size_t i = 0; i < 2 * std::size(results); i++) {
        const auto& row = results[i / 2];
        const bool others_write = i % 2; // to the one that is offered first
        SCOPED_TRACE(row.result + std::string(others_write ? " beside others" : ""));
        sql("DELETE FROM Media; DELETE FROM JobMedia; UPDATE Pool SET MaxVols=1 WHERE PoolId=1; REPLACE INTO Job "
            "(JobId,Job,Name,Type,Level,JobStatus,JobTDate) VALUES (3,'c','c','B','F','T',UNIX_TIMESTAMP()), "
            "(4,'d','d','B','F','T',UNIX_TIMESTAMP())");
        add_volume(1, "First", "Full", 1, "3");
        add_volume(2, "Second", "Full", 2, "4");
        sql("UPDATE Media SET VolBytes=" + std::to_string(row.before) + " WHERE MediaId=1");
        jcr->MediaId = jcr->written_MediaId = 0;
        ASSERT_EQ(next_volume(), "First Recycle");
        jcr->written_MediaId = 1;
        sql("UPDATE Media SET FirstWritten=NOW()," + std::string(row.result) + " WHERE MediaId=1");
        if (row.has_data) {
            sql("UPDATE Media SET LastWritten=NOW() WHERE MediaId=1; INSERT INTO JobMedia (JobId,MediaId) VALUES "
                "(17,1)");
        }
        if (others_write) {
            add_volume(3, "Beside", "Append", 3);
            EXPECT_EQ(next_volume(), "Beside Append");
            jcr->written_MediaId = 3;
        }
        EXPECT_EQ(next_volume(1 + others_write), row.next);
        EXPECT_EQ(sql("SELECT COUNT(*) FROM Job WHERE JobId=4"), *row.next == 'S' ? "0\n" : "1\n");
    }
}

// The storage daemon asks for another tape also when it can't read one, and then the drive may be to blame: one old backup
// is given up for that, and no second one.
TEST_F(NextVolume, NoSecondTapeIsPurgedInPlaceOfOneThatCantBeRead) {
    jcr->wstore->autochanger = true;
    jcr->pool->purgeoldestvolume = true;
    sql("UPDATE Pool SET MaxVols=1 WHERE PoolId=1");
    sql("INSERT INTO Job (JobId,Job,Name,Type,Level,JobStatus,JobTDate) VALUES "
        "(3,'c','c','B','F','T',UNIX_TIMESTAMP()), (4,'d','d','B','F','T',UNIX_TIMESTAMP())");
    add_volume(1, "Blank", "Append", 3, "2", "InChanger=1");
    add_volume(2, "First", "Full", 1, "3", "InChanger=1");
    add_volume(3, "Second", "Full", 2, "4", "InChanger=1");
    EXPECT_EQ(next_volume(1), "Blank Append");
    EXPECT_EQ(next_volume(2), "First Recycle");
    jcr->written_MediaId = 2;
    sql("UPDATE Media SET Enabled=0 WHERE MediaId=1");
    EXPECT_EQ(next_volume(1), "First Recycle");
    EXPECT_EQ(next_volume(2), "");
    EXPECT_EQ(sql("SELECT COUNT(*) FROM Job WHERE JobId=4"), "1\n");

    auto* other = new_jcr<DirJcr>(nullptr); // it was faster to take the one that was purged
    other->JobId = 18;
    other->MediaId = 2;
    EXPECT_EQ(next_volume(2), "Second Recycle");
    free_jcr(other);
}

TEST_F(NextVolume, AVolumeThatIsFreedForAJobStaysInItsPool) {
    sql("UPDATE Pool SET MaxVols=1 WHERE PoolId=1");
    jcr->pool->purgeoldestvolume = true;
    jcr->pool->recyclecurrentvolume = true;
    add_volume(1, "Daily", "Full", 1, "2", "RecyclePoolId=2");
    EXPECT_EQ(next_volume(), "Daily Recycle");
    EXPECT_EQ(sql("SELECT PoolId,RecycleCount FROM Media"), "1\t1\n");
    add_volume(2, "Current", "Full", 1, "1", "RecyclePoolId=2"); // the one that the storage daemon holds
    EXPECT_THAT(ask("CatReq Job=x GetVolInfo VolName=Current write=1\n"), HasSubstr("1000 OK VolName=Current"));
    EXPECT_EQ(sql("SELECT PoolId,VolStatus,RecyclePoolId FROM Media WHERE MediaId=2"), "1\tRecycle\t2\n");
    sql("INSERT INTO Job (JobId,Job,Name,Type,Level,JobStatus,JobTDate) VALUES (3,'c','c','B','F','T',1000)");
    add_volume(3, "Kept", "Full", 1, "3");
    sql("UPDATE Media SET Enabled=0 WHERE MediaId=3");
    EXPECT_THAT(ask("CatReq Job=x GetVolInfo VolName=Kept write=1\n"), HasSubstr("is not Enabled"));
    EXPECT_EQ(sql("SELECT VolStatus FROM Media WHERE MediaId=3"), "Full\n");
}

TEST_F(NextVolume, AScratchVolumeGoesBackWhereThePoolSaysUnlessItSaysItself) {
    add_volume(1, "Spare", "Append", 2);
    add_volume(2, "Own", "Append", 1, "", "RecyclePoolId=7");
    sql("UPDATE Media SET PoolId=2; UPDATE Pool SET RecyclePoolId=2 WHERE PoolId=1");
    EXPECT_EQ(next_volume(), "Spare Append");
    sql("UPDATE Media SET VolStatus='Used' WHERE MediaId=1"); // its retention is over
    EXPECT_EQ(next_volume(), "Own Append");
    EXPECT_EQ(sql("SELECT PoolId,RecyclePoolId FROM Media ORDER BY MediaId"), "2\t2\n1\t7\n");
}

TEST_F(NextVolume, PruningFreesTheOldestExpiredVolumeAndNoMore) {
    sql("UPDATE Pool SET MaxVols=1 WHERE PoolId=1");
    add_volume(1, "Mixed", "Full", 1, "126");
    add_volume(2, "First", "Used", 2, "1");
    sql("INSERT INTO Job (JobId,Job,Name,Type,Level,JobStatus,JobTDate) VALUES (3,'c','c','B','F','T',1000), "
        "(4,'d','d','B','F','T',1000), (5,'e','e','B','F','T',1000), (6,'f','f','B','F','T',1000)");
    sql("INSERT INTO JobMedia (JobId,MediaId) VALUES (3,2)");
    add_volume(3, "Second", "Full", 3, "3");
    add_volume(4, "Off", "Full", 1, "4");
    sql("UPDATE Media SET Enabled=0 WHERE MediaId=4");
    add_volume(5, "Wrong", "Error", 1, "5");
    sql("INSERT INTO Job (JobId,Job,Name,Type,Level,JobStatus,JobTDate) VALUES (7,'g','g','B','F','T',1000)");
    add_volume(6, "Kept", "Full", 1, "7"); // nobody may write it anew, so its backups can still be restored
    sql("UPDATE Media SET Recycle=0 WHERE MediaId=6");
    jcr->pool->autoprune = false;
    EXPECT_EQ(next_volume(), "");
    jcr->pool->autoprune = true;
    EXPECT_EQ(next_volume(), "First Recycle");
    // Job 2 is young, and keeps its volume with all jobs: they can still be restored.
    EXPECT_EQ(sql("SELECT JobId FROM Job ORDER BY JobId"), "2\n4\n5\n6\n7\n17\n");
    EXPECT_EQ(sql("SELECT VolStatus FROM Media ORDER BY MediaId"), "Full\nRecycle\nFull\nFull\nError\nFull\n");
}

// Its next backup is hours away, and until then no other state of that host can be restored.
TEST_F(NextVolume, WhatTheLastBackupOfAJobBuildsOnIsFreedLast) {
    save_host();
    sql("INSERT INTO Job (JobId,Job,Name,Type,Level,JobStatus,JobTDate) VALUES (3,'c','c','B','F','T',1000)");
    add_volume(1, "Full", "Full", 1, "1");
    add_volume(2, "Incremental", "Full", 2, "2");
    add_volume(3, "Old", "Full", 3, "3");
    EXPECT_EQ(next_volume(), "Old Recycle");
    sql("UPDATE Media SET VolStatus='Used' WHERE MediaId=3; UPDATE JobMedia SET JobId=2 WHERE MediaId=3");
    EXPECT_EQ(next_volume(), "Vol0004 Append");
    sql("DELETE FROM Media WHERE MediaId=4");
    jcr->written_MediaId = 3; // the disk was full there
    sql("UPDATE Media SET VolErrors=1 WHERE MediaId=3");
    EXPECT_EQ(next_volume(), "Full Recycle");
    // What is left without its Full is worth nothing: it goes before another host's.
    sql("UPDATE Media SET VolStatus='Used' WHERE MediaId=1; UPDATE Job SET JobTDate=1000 WHERE JobId=2; "
        "INSERT INTO Job (JobId,Job,Name,Type,Level,JobStatus,JobTDate,JobFiles,ClientId,FileSetId) VALUES "
        "(4,'d','Nightly','B','I','T',UNIX_TIMESTAMP(),5,1,1)");
    jcr->written_MediaId = 0;
    EXPECT_EQ(next_volume(), "Incremental Recycle");
}

// A disk that can't hold two Fulls gives up the old one. What was built on it would take the new one's room for its whole time, as
// would one that had none.
TEST_F(NextVolume, WhatHasNoFullAnyMoreMakesRoomForTheNext) {
    save_host();
    sql("DELETE FROM Job WHERE JobId=1; UPDATE Pool SET MaxVols=3 WHERE PoolId=1; "
        "INSERT INTO FileSet (FileSetId,FileSet,MD5) VALUES (2,'Etc','edited'); "
        "INSERT INTO Job (JobId,Job,Name,Type,Level,JobStatus,JobTDate,JobFiles,ClientId,FileSetId) "
        "SELECT 3,'c','Nightly','B','F','f',JobTDate,5,1,1 FROM Job WHERE JobId=2 "
        "UNION SELECT 4,'d','Nightly','B','F','T',1000,5,2,1");
    add_volume(1, "Other host", "Full", 1, "4");
    add_volume(2, "Incremental", "Full", 2, "2");
    add_volume(3, "Failed", "Full", 3, "3");
    sql("UPDATE Media SET Recycle=0 WHERE MediaId=1");
    EXPECT_EQ(next_volume(), "") << "they may be all that is left of a host";
    sql("UPDATE Job SET ClientId=1,FileSetId=2 WHERE JobId=17; UPDATE Media SET Recycle=1");
    EXPECT_EQ(sql("SELECT COUNT(*) FROM Job WHERE JobId=4"), "1\n") << "its volume isn't to be recycled";
    sql("INSERT INTO JobMedia (JobId,MediaId,LastIndex) VALUES (17,4,1)"); // now the host has answered
    EXPECT_EQ(next_volume(), "Incremental Recycle");
    EXPECT_EQ(next_volume(2), "Failed Recycle");
    EXPECT_EQ(sql("SELECT COUNT(*) FROM Job WHERE JobId=4"), "1\n") << "a Full that is over is worth more";
}

// A backup that didn't fit kept the next ones waiting for its whole time. Its record stays, so that its Full is made up for.
TEST_F(NextVolume, WhatHasFailedMakesRoomForTheNext) {
    save_host();
    sql("UPDATE Pool SET MaxVols=2 WHERE PoolId=1; UPDATE Job SET JobTDate=UNIX_TIMESTAMP()-99,JobStatus='f' WHERE "
        "JobId=1; UPDATE Job SET JobStatus='A',Level='F' WHERE JobId=2");
    add_volume(1, "Good", "Full", 1, "1");
    add_volume(2, "Cancelled", "Full", 2, "2");
    EXPECT_EQ(next_volume(), "") << "the host may have nothing else";
    sql("UPDATE Job SET JobStatus='T' WHERE JobId=1");
    EXPECT_EQ(next_volume(), "Cancelled Recycle");
    EXPECT_EQ(sql("SELECT JobStatus,PurgedFiles FROM Job WHERE JobId=2"), "A\t1\n");
    EXPECT_EQ(next_volume(2), "");
}

// Volumes that go to the scratch pool were all given up for one, and with them those of another pool or an absent disk.
TEST_F(NextVolume, OneLastBackupIsGivenUpForAVolume) {
    for (bool autochanger : {false, true}) {
        jcr->wstore->autochanger = autochanger;
        sql("DELETE FROM Media; DELETE FROM JobMedia; UPDATE Pool SET MaxVols=3 WHERE PoolId=1; "
            "REPLACE INTO FileSet (FileSetId,FileSet,MD5) VALUES (1,'Etc','a'); "
            "REPLACE INTO Job (JobId,Job,Name,Type,Level,JobStatus,JobTDate,JobFiles,ClientId,FileSetId) VALUES "
            "(3,'c','Nightly','B','F','T',1000,5,1,1), (4,'d','Nightly','B','F','T',1001,5,2,1), "
            "(5,'e','Nightly','B','F','T',999,5,3,1), (6,'f','Nightly','B','F','T',999,5,4,1)");
        add_volume(3, "Of others", "Full", 1, "5", "RecyclePoolId=2,InChanger=1");
        add_volume(4, "Absent", "Full", 1, "6", "RecyclePoolId=2,InChanger=1");
        sql("UPDATE Media SET PoolId=7 WHERE MediaId=3; UPDATE Media SET Enabled=0 WHERE MediaId=4");
        add_volume(1, "First", "Full", 1, "3", "RecyclePoolId=2,InChanger=1");
        add_volume(2, "Second", "Full", 2, "4", "RecyclePoolId=2,InChanger=1");
        EXPECT_EQ(next_volume(), "First Recycle");
        EXPECT_EQ(sql("SELECT JobId FROM Job WHERE JobId IN (3,4,5,6)"), "4\n5\n6\n");
        // The disk is full. That of another Storage gains nothing by it, nor would another pool.
        sql("UPDATE Media SET VolStatus='Full',StorageId=7,VolErrors=1");
        jcr->written_MediaId = 4;
        EXPECT_EQ(next_volume(), "");
        EXPECT_EQ(sql("SELECT JobId FROM Job WHERE JobId IN (3,4,5,6)"), "4\n5\n6\n");
        jcr->written_MediaId = 0;
    }
}

// A host that has been off for longer than its backups are kept.
TEST_F(NextVolume, TheLastBackupItselfIsFreedLast) {
    sql("UPDATE Job SET JobTDate=1001 WHERE JobId=2");
    save_host();
    add_volume(1, "Full", "Full", 1, "1");
    add_volume(2, "Incremental", "Full", 2, "2");
    EXPECT_EQ(next_volume(), "Vol0003 Append");
    sql("DELETE FROM Media WHERE MediaId>1; DELETE FROM Job WHERE JobId=2");
    EXPECT_EQ(next_volume(), "Vol0002 Append");
    sql("DELETE FROM Media WHERE MediaId>1; UPDATE Pool SET MaxVols=1 WHERE PoolId=1");
    EXPECT_EQ(next_volume(), "Full Recycle");
}

// Else each host that was ever replaced would keep its volumes.
TEST_F(NextVolume, TheLastBackupOfAJobThatIsGoneIsFreedInItsTime) {
    save_host();
    const struct {
        const char *change, *next;
        bool is_young = false;
    } cases[] = {
        {"UPDATE Job SET JobId=JobId", "Vol0002 Append"},
        {"UPDATE Job SET Name='gone'", "Full Recycle"},
        {"UPDATE Job SET Name='gone'", "Vol0002 Append", true},
        {"UPDATE Job SET Name='renamed'; UPDATE Client SET Name='my client'; UPDATE FileSet SET FileSet='Home'",
         "Vol0002 Append"},
        {"INSERT INTO Job (JobId,Job,Name,Type,Level,JobStatus,JobTDate,JobFiles,ClientId,FileSetId) VALUES "
         "(2,'b','gone','B','I','T',UNIX_TIMESTAMP()-80000,5,1,1); UPDATE Job SET Name='gone'",
         "Vol0002 Append"}, // its time isn't over, and it needs the Full
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.change);
        sql("DELETE FROM Media; DELETE FROM JobMedia; DELETE FROM Job WHERE JobId<3; INSERT INTO Job "
            "(JobId,Job,Name,Type,"
            "Level,JobStatus,JobTDate,JobFiles,ClientId,FileSetId) VALUES (1,'a','Nightly','B','F','T'," +
            std::string(one.is_young ? "UNIX_TIMESTAMP()-80000" : "1000") + ",5,1,1)");
        sql(one.change);
        add_volume(1, "Full", "Full", 1, "1");
        EXPECT_EQ(next_volume(), one.next);
    }
}

// They may be thousands, and each job of the night would look at them one by one.
TEST_F(NextVolume, VolumesWithinTheirTimeCostNothing) {
    sql("INSERT INTO Media "
        "(MediaId,VolumeName,VolStatus,PoolId,MediaType,StorageId,Enabled,Recycle,VolRetention,VolBytes,"
        "FirstWritten,LastWritten) SELECT seq,CONCAT('Young',seq),'Full',1,'Disk',1,1,1,86400,5000,NOW(),NOW() FROM "
        "seq_1_to_500; INSERT INTO JobMedia (JobId,MediaId) SELECT 2,seq FROM seq_1_to_500");
    const auto questions = [&] { return std::stoi(sql("SHOW GLOBAL STATUS LIKE 'Questions'").substr(10)); };
    const int before = questions();
    EXPECT_EQ(next_volume(), "Vol0501 Append");
    EXPECT_LT(questions() - before, 200);
}

TEST_F(NextVolume, AfterAClockThatWasAhead) {
    sql("UPDATE Pool SET MaxVols=1 WHERE PoolId=1");
    for (bool purges : {false, true}) {
        jcr->pool->autoprune = !purges;
        jcr->pool->purgeoldestvolume = purges;
        sql("DELETE FROM Media; DELETE FROM JobMedia; REPLACE INTO Job (JobId,Job,Name,Type,Level,JobStatus,EndTime,"
            "JobTDate) VALUES (3,'c','c','B','F','T',NOW()+INTERVAL 9 DAY,UNIX_TIMESTAMP()+777600), "
            "(4,'d','d','B','F','T',NOW()-INTERVAL 2 DAY,UNIX_TIMESTAMP()+777601); UPDATE Job SET StartTime=EndTime");
        add_volume(3, "Begun", "Append", 3, "2", "VolJobs=1,VolUseDuration=86400");
        add_volume(2, "Ahead", "Full", 2, "3");
        add_volume(1, "Later", "Full", 1, "4");
        sql("UPDATE Media SET FirstWritten=NOW()+INTERVAL 9 DAY,LastWritten=FirstWritten WHERE MediaId>1");
        EXPECT_EQ(next_volume(), purges ? "Begun Recycle" : "Later Recycle");
    }
}

// The storage daemon asks for a second volume when the first is in use on another device.
TEST_F(NextVolume, TheSecondJobGetsAVolumeOfItsOwn) {
    add_volume(1, "One", "Purged", 1);
    add_volume(2, "Two", "Purged", 2);
    auto* first = new_jcr<DirJcr>(nullptr);
    first->JobId = 18;
    first->MediaId = 1;
    sql("UPDATE Media SET VolStatus='Recycle' WHERE MediaId=1");
    std::vector<std::string> offered = {next_volume(1), next_volume(2)};
    EXPECT_THAT(offered, ElementsAre("One Recycle", "Two Recycle"));
    free_jcr(first);
}

} // namespace
