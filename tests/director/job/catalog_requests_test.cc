// What a storage daemon asks of the catalog, against a real one: every way in which a volume is found, the answers word
// for word, and the attributes of saved files, whole and damaged.
#include "director/job/volume_fixture.h"

#include "lib/core/times.h"
#include "lib/messages/report.h"
#include "lib/text/codec.h"

using namespace std::string_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Plays the storage daemon and the client against the director's catalog code and compares the
// answers with what the catalog then holds. Requests go in as text through ask, as messages that a
// played daemon sends, or straight into catalog_update, and sql reads the tables afterwards. The
// tests work with the fixture's job, which the rows show as JobId 17; where one changes the job's
// storage, configuration or status, it sets them back before the next step that needs them. The
// search for volumes comes first, then reports on them, saved files, the level of a job and
// damaged records.
void cancel_storage_daemon_job(DirJcr*) {}
void invalidate_schedules() {}

namespace {

using CatalogRequests = VolumeTest;

// --- Choice of the volume -------------------------------------------------------------------------------------------

TEST_F(CatalogRequests, EachStepOfTheSearchFindsItsVolume) {
    // Every step has its volume; each volume is taken away once it was found, so that the next step has its turn.
    jcr->pool->purgeoldestvolume = true;
    add_volume(10, "Elsewhere", "Append", 1);
    // Without a WHERE this has to run while Elsewhere is the only volume. It moves to storage 2,
    // and the search for this job never offers it.
    sql("UPDATE Media SET StorageId=2");
    add_volume(12, "Appendable", "Append", 2);
    add_volume(13, "Recycled", "Recycle", 3);
    add_volume(14, "PurgedYoung", "Purged", 5);
    add_volume(15, "PurgedOld", "Purged", 4);
    add_volume(16, "Expired", "Full", 6, "11");
    add_volume(17, "Kept", "Full", 7, "12");
    // Closed has had the one job it may have (VolJobs=1, MaxVolJobs=1), so the search marks it
    // Used instead of offering it.
    add_volume(11, "Closed", "Append", 9, "2", "VolJobs=1,MaxVolJobs=1");
    add_volume(41, "Spare", "Append", 8, "", "MaxVolBytes=77");
    sql("UPDATE Media SET PoolId=2 WHERE VolumeName='Spare'");
    std::vector<std::string> found;
    for (int i = 0; i < 8; i++) {
        found.push_back(next_volume());
        std::string volume = found.back().substr(0, found.back().find(' '));
        sql("UPDATE Media SET Enabled=0 WHERE VolumeName='" + volume + "'");
        // After the seventh round, which made Vol0042, the pool is full: the eighth can't make
        // another volume and has to purge Kept.
        if (i == 6) sql("UPDATE Pool SET MaxVols=1 WHERE PoolId=1");
    }
    // The order among purged volumes is not that of their MediaId, as PurgedOld with 15 comes
    // before PurgedYoung with 14.
    EXPECT_THAT(found, ElementsAre("Appendable Append", "Recycled Recycle", "PurgedOld Recycle", "PurgedYoung Recycle",
                                   "Expired Recycle", "Spare Append", "Vol0042 Append", "Kept Recycle"));
    EXPECT_EQ(sql("SELECT VolStatus FROM Media WHERE VolumeName='Closed'"), "Used\n");
    // Spare was moved from pool 2 into pool 1 and keeps its own MaxVolBytes.
    EXPECT_EQ(sql("SELECT PoolId,MaxVolBytes FROM Media WHERE VolumeName='Spare'"), "1\t77\n");
    EXPECT_EQ(sql("SELECT VolBytes,RecycleCount FROM Media WHERE VolumeName='Expired'"), "1\t1\n");
    EXPECT_THAT(told(), HasSubstr("Purging oldest volume \"Kept\""));
}

TEST_F(CatalogRequests, NoVolumeOfARunningJobIsTakenAway) {
    jcr->pool->purgeoldestvolume = true;
    // The pool is over its limit from the start, so no new volume can be made that would hide
    // whether the three present ones are held.
    sql("UPDATE Pool SET MaxVols=1 WHERE PoolId=1");
    add_volume(1, "Mine", "Full", 1, "*");    // this job has gone on to its second volume
    add_volume(2, "Other", "Full", 2, "1");   // another job writes it and has reported nothing yet
    add_volume(3, "Purged", "Purged", 3, ""); // an operator purged what a third job reads
    // Two more jobs run beside this one. What holds volumes 2 and 3 for them is the MediaId in
    // their control records, since no row of JobMedia names job 18 or 19.
    auto* writer = new_jcr<DirJcr>(nullptr);
    auto* reader = new_jcr<DirJcr>(nullptr);
    writer->JobId = 18;
    writer->MediaId = 2;
    reader->JobId = 19;
    reader->MediaId = 3;
    EXPECT_EQ(next_volume(), "");
    // Both rows are still there: the failed search has purged nothing on its way.
    EXPECT_EQ(sql("SELECT COUNT(*) FROM JobMedia"), "2\n");
    EXPECT_THAT(ask("CatReq Job=x GetVolInfo VolName=Purged write=1\n"),
                HasSubstr("and recycling of current volume failed"));
    reader->JobId = 0;
    free_jcr(reader);
    // The volume can be recycled as soon as its reader is gone. Other stays held until the writer
    // is gone too, and Mine is passed over to the end.
    EXPECT_EQ(next_volume(), "Purged Recycle");
    sql("UPDATE Media SET Enabled=0 WHERE MediaId=3");
    writer->JobId = 0;
    free_jcr(writer);
    EXPECT_EQ(next_volume(), "Other Recycle");
}

TEST_F(CatalogRequests, WithoutPurgeOldestTheRetentionHolds) {
    sql("UPDATE Pool SET MaxVols=1 WHERE PoolId=1");
    // Recycling the oldest or the current volume respects the retention of its jobs. With
    // purgeoldestvolume not set here, job 12 keeps its volume Full.
    jcr->pool->recycleoldestvolume = true;
    jcr->pool->recyclecurrentvolume = true;
    add_volume(1, "Kept", "Full", 1, "12");
    EXPECT_EQ(next_volume(), "");
    EXPECT_THAT(
        ask("CatReq Job=x GetVolInfo VolName=Kept write=1\n"),
        HasSubstr("1998 Volume \"Kept\" catalog status is Full, but should be Append, Purged or Recycle (cannot"));
    EXPECT_EQ(sql("SELECT VolStatus FROM Media"), "Full\n");
}

// --- Requests -------------------------------------------------------------------------------------------------------

TEST_F(CatalogRequests, TheStorageDaemonGetsItsAnswersWordForWord) {
    // Neighbouring columns of the answer get different numbers, so that a swapped pair would show.
    add_volume(5, "Tape 1", "Append", 1, "",
               "VolJobs=2,VolFiles=12,VolBlocks=4,VolMounts=6,VolErrors=7,VolWrites=8,MaxVolBytes=9000000000,"
               "VolCapacityBytes=10,Slot=11,MaxVolJobs=13,MaxVolFiles=14,InChanger=1,VolReadTime=15,VolWriteTime=16,"
               "EndFile=17,EndBlock=18,VolParts=19,LabelType=0,ScratchPoolId=2,LabelDate='2020-01-01 00:00:00'");
    // Blanks within a name travel as the byte 1. The literals are split behind it where a digit
    // follows, because "\11" would be read as one octal escape, a tab, and not as byte 1 and the
    // digit 1.
    EXPECT_EQ(ask("CatReq Job=x FindMedia=1 pool_name=Daily\1Pool media_type=Other\n"),
              "1000 OK VolName=Tape\1"
              "1 VolJobs=2 VolFiles=12 VolBlocks=4 VolBytes=5000 VolMounts=6 VolErrors=7 "
              "VolWrites=8 MaxVolBytes=9000000000 VolCapacityBytes=10 VolStatus=Append Slot=11 MaxVolJobs=13 "
              "MaxVolFiles=14 InChanger=1 VolReadTime=15 VolWriteTime=16 EndFile=17 EndBlock=18 VolParts=19 "
              "LabelType=0 MediaId=5 ScratchPoolId=2\n");
    EXPECT_EQ(jcr->MediaId, 5u);
    EXPECT_STREQ(jcr->VolumeName, "Tape 1");
    EXPECT_EQ(ask("CatReq Job=x FindMedia=1 pool_name=None media_type=Disk\n"), "1901 No Media.\n");

    // The catalog keeps the larger number of files, unless the volume was labelled anew.
    auto update = [&](int relabel, const char* name = "Tape\1"
                                                      "1") {
        return ask("CatReq Job=x UpdateMedia VolName=" + std::string(name) +
                   " VolJobs=3 VolFiles=10 VolBlocks=5 VolBytes=6000 VolMounts=6 VolErrors=7 VolWrites=9 "
                   "MaxVolBytes=1 EndTime=1700000100 VolStatus=Append Slot=11 relabel=" +
                   std::to_string(relabel) +
                   " InChanger=1 VolReadTime=15 VolWriteTime=16 VolFirstWritten=1700000050 VolParts=19\n");
    };
    // The report says 10 files and the catalog 12, so 12 stays, while VolBlocks goes from 4 to 5
    // and VolBytes from 5000 to 6000. With relabel=1 the 10 is taken.
    EXPECT_THAT(update(0), HasSubstr(" VolFiles=12 VolBlocks=5 VolBytes=6000 "));
    EXPECT_THAT(told(), HasSubstr("Attempt to set Volume Files from 12 to 10 for Volume \"Tape 1\". Ignored.\n"));
    EXPECT_THAT(update(1), HasSubstr(" VolFiles=10 "));
    EXPECT_EQ(sql("SELECT LastWritten>NOW()-INTERVAL 1 HOUR,UNIX_TIMESTAMP(LabelDate) FROM Media"), "1\t1700000000\n")
        << "the storage daemon's clock may be wrong";
    EXPECT_THAT(update(0, "Nowhere"), HasSubstr("1991 Catalog Request for vol=Nowhere failed: "));
    // Without wstore the job writes nothing, and a report on an unknown volume is answered with OK
    // instead of 1991. The pointer is put back for the requests below.
    STORE* store = std::exchange(jcr->wstore, nullptr);
    EXPECT_THAT(update(0, "Nowhere"), HasSubstr("1000 OK VolName=Nowhere ")) << "a restore after the catalog was lost";
    jcr->wstore = store;

    EXPECT_EQ(ask("CatReq Job=x GetVolInfo VolName=Nowhere write=0\n"), "1997 Volume \"Nowhere\" not in catalog.\n");
    sql("UPDATE Media SET PoolId=2");
    EXPECT_THAT(ask("CatReq Job=x GetVolInfo VolName=Tape\1"
                    "1 write=0\n"),
                HasSubstr("1000 OK VolName=Tape\1"
                          "1 "));
    EXPECT_EQ(ask("CatReq Job=x GetVolInfo VolName=Tape\1"
                  "1 write=1\n"),
              "1998 Volume \"Tape 1\" catalog status is Append, not in Pool.\n");
    // Both ranges are answered with OK, but the one from 0 to 0 leaves no row: the query below
    // finds just that for files 1 to 2.
    for (const char* files : {"FirstIndex=0 LastIndex=0", "FirstIndex=1 LastIndex=2"}) { // only files keep a volume
        EXPECT_EQ(ask("CatReq Job=x CreateJobMedia " + std::string(files) +
                      " StartFile=3 EndFile=4 StartBlock=5 EndBlock=6 Copy=0 Strip=0 MediaId=5\n"),
                  "1000 OK CreateJobMedia\n");
    }
    EXPECT_EQ(sql("SELECT JobId,MediaId,FirstIndex,LastIndex,StartFile,EndFile,StartBlock,EndBlock FROM JobMedia"),
              "17\t5\t1\t2\t3\t4\t5\t6\n");
    EXPECT_FALSE(jcr->is_job_canceled());
    EXPECT_EQ(ask("CatReq Job=x Other\n"), "1990 Invalid Catalog Request: CatReq Job=x Other\n");
    EXPECT_TRUE(jcr->is_job_canceled());
}

// What a daemon says of a volume is as old as its job, and may be a lie. Each column has one who says it.
TEST_F(CatalogRequests, AReportChangesOnlyWhatItsJobDidToItsOwnVolumes) {
    // These values differ from those in the report, so each of the columns shows whose value was
    // kept.
    const std::string places = "VolErrors=1,VolBlocks=9,VolMounts=5,Slot=4,InChanger=1,LabelDate='2020-01-01'";
    auto report = [&](const std::string& name, const std::string& status) {
        return ask("CatReq Job=x UpdateMedia VolName=" + name +
                   " VolJobs=3 VolFiles=0 VolBlocks=5 VolBytes=6000 VolMounts=2 VolErrors=7 VolWrites=9 MaxVolBytes=1 "
                   "EndTime=1700000100 VolStatus=" +
                   status +
                   " Slot=11 relabel=0 InChanger=0 VolReadTime=15 VolWriteTime=16 VolFirstWritten=1700000050 "
                   "VolParts=19\n");
    };
    auto row = [&](const std::string& name) {
        return sql("SELECT VolStatus,VolBytes,VolBlocks,VolMounts,VolErrors,VolReadTime,Slot,InChanger,"
                   "LastWritten>NOW()-INTERVAL 1 HOUR FROM Media WHERE VolumeName='" +
                   name + "'");
    };
    const std::string range = "CatReq Job=x CreateJobMedia FirstIndex=1 LastIndex=2 StartFile=3 EndFile=4 StartBlock=5 "
                              "EndBlock=6 Copy=0 Strip=0 MediaId=";

    add_volume(5, "Mine", "Append", 1, "2", places);
    EXPECT_THAT(report("Mine", "Full"), HasSubstr("1000 OK "));
    // Status, bytes, blocks, mounts, errors and read time come from the report. Slot stays 4
    // against the reported 11 and InChanger 1 against 0, and LastWritten is recent although the
    // reported EndTime is old.
    EXPECT_EQ(row("Mine"), "Full\t6000\t5\t2\t7\t15\t4\t1\t1\n");
    // A report can't purge a volume, reopen a Full one or change Read-Only and Archive. It can set
    // Error on a Used volume and Append on a Purged one.
    const struct {
        const char *in_catalog, *told, *then;
    } statuses[] = {{"Append", "Purged", "Append"}, {"Read-Only", "Append", "Read-Only"},
                    {"Archive", "Full", "Archive"}, {"Full", "Append", "Full"},
                    {"Used", "Error", "Error"},     {"Purged", "Append", "Append"}};
    for (const auto& status : statuses) {
        sql("UPDATE Media SET VolStatus='" + std::string(status.in_catalog) + "'");
        EXPECT_THAT(report("Mine", status.told), HasSubstr(" VolStatus=" + std::string(status.then) + " "));
    }

    // Another job's data on the volume belongs to the session that this job claims to be.
    jcr->VolSessionId = 8;
    jcr->VolSessionTime = 9;
    // Job 2 has data on volume 5. While its session is the same as that of this job, 8 and 9, a
    // new range there is refused; with session 7 the same request passes.
    sql("UPDATE Job SET VolSessionId=8,VolSessionTime=9 WHERE JobId=2");
    EXPECT_EQ(ask(range + "5\n"), "1992 Create JobMedia error\n");
    sql("UPDATE Job SET VolSessionId=7 WHERE JobId=2");
    EXPECT_EQ(ask(range + "5\n"), "1000 OK CreateJobMedia\n");

    add_volume(6, "Foreign", "Full", 1, "1", places);
    sql("UPDATE Media SET PoolId=2 WHERE MediaId=6");
    const std::string foreign = row("Foreign");
    // Asking to read Foreign (write=0) gives the job no right to change it: the report that
    // follows is refused and the row must stay as it was.
    ask("CatReq Job=x GetVolInfo VolName=Foreign write=0\n");
    EXPECT_THAT(report("Foreign", "Append"), HasSubstr("1991 "));
    EXPECT_EQ(row("Foreign"), foreign);
    EXPECT_EQ(ask(range + "6\n"), "1992 Create JobMedia error\n");
    sql("UPDATE Media SET VolStatus='Append' WHERE MediaId=6");
    // The request names a pool other than the job's own and gets nothing, though Foreign is
    // appendable in pool 2 by now.
    EXPECT_EQ(ask("CatReq Job=x FindMedia=1 pool_name=Scratch media_type=Disk\n"), "1901 No Media.\n");
    sql("UPDATE Media SET VolStatus='Full' WHERE MediaId=6");

    // Two daemons with one pool and one media type: one may have the other's volume when it is given to it.
    STORE here = *jcr->wstore, elsewhere = here;
    elsewhere.StorageId = 2;
    elsewhere.password = const_cast<char*>("another");
    here.hdr.next = &elsewhere.hdr;
    // Both storages live on the stack, so the global list has to point back to the saved one
    // before the test returns. Meanwhile the job pins the configuration with the changed list.
    RES* storages = std::exchange(res_head[R_STORAGE - R_FIRST], &here.hdr);
    ConfigGeneration* config = std::exchange(jcr->config, pin_configuration());
    add_volume(7, "Elsewhere", "Full", 1, "1");
    sql("UPDATE Media SET StorageId=2 WHERE MediaId=7");
    // When a job ends, its device may have what another job was given: nothing is noted, and the job hasn't failed.
    EXPECT_THAT(report("Elsewhere", "Error"), HasSubstr("1000 OK "));
    EXPECT_EQ(sql("SELECT StorageId,VolStatus FROM Media WHERE MediaId=7"), "2\tFull\n");
    EXPECT_EQ(ask(range + "7\n"), "1992 Create JobMedia error\n");
    EXPECT_THAT(ask("CatReq Job=x GetVolInfo VolName=Elsewhere write=1\n"), HasSubstr("1998 "));
    sql("UPDATE Media SET VolStatus='Append' WHERE MediaId=7");
    // With write=1 granted, Elsewhere belongs to this job: its report of Full counts and the
    // volume moves to storage 1. The earlier report of Error was answered with OK, too, but
    // changed nothing.
    EXPECT_THAT(ask("CatReq Job=x GetVolInfo VolName=Elsewhere write=1\n"), HasSubstr("1000 OK "));
    EXPECT_THAT(report("Elsewhere", "Full"), HasSubstr("1000 OK "));
    EXPECT_EQ(sql("SELECT StorageId FROM Media WHERE MediaId=7"), "1\n");

    // A daemon with two addresses.
    elsewhere.password = here.password;
    elsewhere.address = const_cast<char*>("alias");
    add_volume(8, "Alias", "Append", 1, "1");
    sql("UPDATE Media SET StorageId=2 WHERE MediaId=8");
    // No GetVolInfo went before this. The shared password is enough for a report on a volume of
    // storage 2 to count.
    EXPECT_THAT(report("Alias", "Full"), HasSubstr(" VolStatus=Full "));
    res_head[R_STORAGE - R_FIRST] = storages;
    unpin_configuration(std::exchange(jcr->config, config));

    // A virtual full reads over the same connection, and a restore writes nothing.
    jcr->rstorage = jcr->wstorage;
    jcr->source_jobs = get_pool_memory(PM_MESSAGE);
    pm_strcpy(jcr->source_jobs, "1");
    // For a volume that was merely read, the report brings the errors, from 1 to 7, and the read
    // time of 15. Status, bytes, blocks, mounts and places stay, and the 0 at the end says that
    // LastWritten is not recent.
    const std::string read = "Full\t5000\t9\t5\t7\t15\t4\t1\t0\n";
    EXPECT_THAT(report("Foreign", "Append"), HasSubstr("1000 OK "));
    EXPECT_EQ(row("Foreign"), read);
    for (int blocks : {4, 5}) { // it writes to what it has read, and may have brought nothing more there
        // The report says VolBlocks=5 both times, so Both4 has grown by one block and Both5 by
        // none. Either becomes Full, as the job was allowed to write to it.
        add_volume(9 + blocks, "Both" + std::to_string(blocks), "Append", 1, "1",
                   "VolBlocks=" + std::to_string(blocks));
        ask("CatReq Job=x GetVolInfo VolName=Both" + std::to_string(blocks) + " write=1\n");
        EXPECT_THAT(report("Both" + std::to_string(blocks), "Full"), HasSubstr(" VolStatus=Full "));
    }
    free_and_null_pool_memory(jcr->source_jobs);
    STORE* store = std::exchange(jcr->wstore, nullptr);
    EXPECT_THAT(report("Foreign", "Append"), HasSubstr(" VolStatus=Full "));
    EXPECT_EQ(row("Foreign"), read);
    jcr->wstore = store;
    // It pointed to the same list as wstorage and is cleared, so that the job doesn't hold one
    // list twice when it ends.
    jcr->rstorage = nullptr;
}

// --- Files ----------------------------------------------------------------------------------------------------------

std::string record(int32_t file_index, int32_t stream, const std::string& data) {
    std::string text = "UpdCat Job=Nightly.2023-12-21_13.45.07_03 FileAttributes ";
    // Five numbers of 4 bytes fill the 20 bytes, and serial_int32 moves the cursor on after each.
    // The last one is the length of the data, which has to agree with what arrives.
    char header[20];
    auto* cursor = reinterpret_cast<uint8_t*>(header);
    for (int32_t value : {5, 6, file_index, stream, static_cast<int32_t>(data.size())}) serial_int32(&cursor, value);
    return text + std::string(header, sizeof(header)) + data;
}

// Behind the name come the attributes, two empty fields and the 4 that ends up in DeltaSeq. The 4
// has a literal of its own because "\04" would be a single octal escape, and the s suffix keeps
// the NULs in the text.
std::string file_data(int32_t index, const std::string& name) {
    return std::to_string(index) + " 3 " + name + "\0A B C\0\0\0"s + "4\0"s;
}

std::string in_spool_file(const std::string& message) {
    char length[4];
    auto* cursor = reinterpret_cast<uint8_t*>(length);
    serial_int32(&cursor, static_cast<int32_t>(message.size()));
    return std::string(length, sizeof(length)) + message;
}

TEST_F(CatalogRequests, SavedFilesReachTheCatalogByConnectionAndBySpoolFile) {
    const std::string md5(16, 'm');
    const std::string sha512(64, 's');
    play(jcr->store_bsock, "Storage daemon", [&](BSOCK* daemon) {
        send(daemon, record(1, 1, file_data(1, "/home/a")));
        send(daemon, record(1, 3, md5));
        send(daemon, record(2, 1, file_data(2, "/home/without digest")));
        send(daemon, record(3, 1, file_data(3, "/home/c")));
        send(daemon, record(9, 3, md5)); // of no file
        send(daemon, record(3, 18, sha512));
        send(daemon, record(4, 1, file_data(4, "/home/half")));
        // The second record for file 4 withdraws the first: /home/half gets no row, and number 4
        // goes to /home/d from the spool file.
        send(daemon, record(4, 1, "4 7 /home/half\0A B C\0\0\0"s + "0\0"s)); // the client couldn't read the rest
        send(daemon, "2000 OK\n");
    });
    // One call works through the records and comes back with the first message that is none, the
    // 2000 OK.
    EXPECT_GT(bget_dirmsg(jcr->store_bsock), 0);

    std::string spool = file->folder + "/sd1.attr." + jcr->Job + ".7.spool";
    std::string whole = in_spool_file(record(4, 1, file_data(4, "/home/d"))) + in_spool_file(record(4, 3, md5));
    std::ofstream(spool) << whole;
    EXPECT_TRUE(despool_attributes_from_file(jcr, spool.c_str())) << told();
    db_end_transaction(jcr, jcr->db);
    // Digests are stored in base64 without padding, so 16 bytes make 22 characters and 64 bytes
    // make 86. A file without a digest has a single character there.
    EXPECT_EQ(sql("SELECT FileIndex,JobId,CONCAT(Path,Name),LStat,LENGTH(MD5),DeltaSeq FROM File JOIN Path USING "
                  "(PathId) JOIN Filename USING (FilenameId) ORDER BY FileIndex"),
              "1\t17\t/home/a\tA B C\t22\t4\n2\t17\t/home/without digest\tA B C\t1\t4\n"
              "3\t17\t/home/c\tA B C\t86\t4\n4\t17\t/home/d\tA B C\t22\t4\n");
    EXPECT_THAT(told(), HasSubstr("not same File=9 as attributes=3"));

    // Only the spool file of this job is read, and only a whole one counts.
    std::string other = file->folder + "/sd1.attr.Other.7.spool";
    // The copy has whole content but the name of another job, and the link below has the right
    // name but leads to that copy. Both are refused without cancelling the job.
    std::filesystem::copy(spool, other);
    EXPECT_FALSE(despool_attributes_from_file(jcr, other.c_str()));
    std::filesystem::remove(spool);
    std::filesystem::create_symlink(other, spool);
    EXPECT_FALSE(despool_attributes_from_file(jcr, spool.c_str()));
    EXPECT_FALSE(jcr->is_job_canceled());
    std::filesystem::remove(spool);
    // The braces matter: with parentheses this would declare a variable called spool. The link had
    // to go first, or opening it would have emptied the file behind it.
    std::ofstream{spool}; // the daemon then sends what it has
    EXPECT_FALSE(despool_attributes_from_file(jcr, spool.c_str()));
    EXPECT_FALSE(jcr->is_job_canceled());
    // The cuts fall into the first length, after 2 of its 4 bytes, into the first message and one
    // byte before the end. Unlike an empty file, each of them cancels the job, so the status is
    // set back to running every time.
    for (size_t cut : {size_t{2}, size_t{30}, whole.size() - 1}) {
        jcr->forceJobStatus(JS_RUNNING);
        std::ofstream(spool) << whole.substr(0, cut);
        EXPECT_FALSE(despool_attributes_from_file(jcr, spool.c_str())) << cut;
        EXPECT_TRUE(jcr->is_job_canceled()) << cut;
    }
}

TEST_F(CatalogRequests, AClientsFilesAreTakenUntilItSaysThatTheyAreAll) {
    for (bool whole : {true, false}) {
        jcr->forceJobStatus(JS_RUNNING);
        play(jcr->file_bsock, "Client: my client", [&](BSOCK* daemon) {
            // Blanks part the index, the stream, the options and the name, which may itself have
            // blanks and ends at the NUL. File 2 has no options, hence its two blanks in a row.
            send(daemon, "1 1 pins5 /home/a b\0A B C\0\0"s);
            send(daemon, "1 3 abcdefghijklmnopqrstuv *MD5-1*");
            send(daemon, "2 1  /home/c\0D E F\0\0"s);
            if (whole) send(daemon, "<-1>");
        });
        EXPECT_EQ(get_attributes_and_put_in_catalog(jcr), whole);
        EXPECT_EQ(jcr->jr.LastIndex, 2u);
        end_daemon();
    }
    db_end_transaction(jcr, jcr->db);
    // The second round adds file 1 alone: file 2 was still waiting for a digest or another file
    // when the messages stopped. In the first round the end signal completed it, with 0 in place
    // of a digest.
    EXPECT_EQ(sql("SELECT FileIndex,CONCAT(Path,Name),LStat,MD5 FROM File JOIN Path USING (PathId) JOIN Filename USING "
                  "(FilenameId) ORDER BY FileId"),
              "1\t/home/a b\tA B C\tabcdefghijklmnopqrstuv\n2\t/home/c\tD E F\t0\n"
              "1\t/home/a b\tA B C\tabcdefghijklmnopqrstuv\n");
}

TEST_F(CatalogRequests, PlugInsGetBackTheirObjectsByteForByte) {
    sql("INSERT INTO RestoreObject SET JobId=5,ObjectType=27,ObjectName='other',RestoreObject='x',PluginName='p'");
    // X'610062' is a, NUL and b. It has to arrive with all 3 bytes, so the NUL must not end it.
    sql("INSERT INTO RestoreObject SET JobId=5,ObjectType=25,ObjectName='it',RestoreObject=X'610062',PluginName='a b',"
        "ObjectLength=3,ObjectFullLength=3,ObjectIndex=1,FileIndex=9");
    jcr->JobIds = get_pool_memory(PM_FNAME);
    pm_strcpy(jcr->JobIds, "4,5");
    jcr->FDVersion = 5;
    std::vector<std::string> got;
    play(jcr->file_bsock, "Client: my client", [&](BSOCK* daemon) {
        // The four messages are the header, the name, the content and the end. The object of type
        // 27 is not sent, and job 4 of the list has none.
        for (int i = 0; i < 4; i++) got.push_back(receive(daemon));
        send(daemon, "2000 OK ObjectRestored\n");
    });
    EXPECT_TRUE(send_restore_objects(jcr)) << told();
    end_daemon();
    EXPECT_THAT(got, ElementsAre("restoreobject JobId=5 3,3,1,25,0,9,a\1b\n", "it", "a\0b"s, "restoreobject end\n"));
}

// --- Level ----------------------------------------------------------------------------------------------------------

TEST_F(CatalogRequests, TheLevelFollowsFromEarlierJobs) {
    constexpr utime_t day = 86400;
    utime_t now = time(nullptr);
    // The job is named after its level and age, F5 for a Full of five days ago, and PrevJob is
    // compared with that name.
    auto add_job = [&](const char* level, utime_t days_ago, const char* status) {
        char start[MAX_TIME_LENGTH];
        bstrutime(start, sizeof(start), now - days_ago * day);
        sql("INSERT INTO Job SET Job='"s + level + std::to_string(days_ago) + "',Name='Nightly',Type='B',Level='" +
            level + "',JobStatus='" + status + "',ClientId=1,FileSetId=1,JobFiles=1,StartTime='" + start +
            "',JobTDate=" + std::to_string(now - days_ago * day));
    };
    struct Case {
        int level;
        utime_t max_full, max_diff;
        bool rerun_failed;
        int result;
        std::string previous, since;
    };
    auto check = [&](const Case& c) {
        // This local job replaces the real one for a single call. It is taken out again before the
        // checks, so that jcr keeps no pointer to it.
        JOB job = {};
        job.hdr.name = jcr->job->hdr.name;
        job.maxfullinterval = c.max_full;
        job.maxdiffinterval = c.max_diff;
        job.rerunfailedlevels = c.rerun_failed;
        JOB* own = std::exchange(jcr->job, &job);
        jcr->setJobLevel(c.level);
        jcr->jr.JobLevel = c.level;
        char since[MAX_TIME_LENGTH];
        get_level_since_time(jcr, since, sizeof(since));
        jcr->job = own;
        EXPECT_EQ(jcr->getJobLevel(), c.result);
        EXPECT_EQ(jcr->jr.JobLevel, c.result);
        // The record still describes this job and not the earlier one that was looked up.
        EXPECT_EQ(jcr->jr.JobId, 17u);
        EXPECT_THAT(since, HasSubstr(c.since));
        if (c.result != L_FULL) {
            EXPECT_EQ(jcr->PrevJob, c.previous);
        }
    };
    jcr->jr.ClientId = jcr->jr.FileSetId = 1;
    jcr->jr.JobType = JT_BACKUP;
    bstrncpy(jcr->jr.Name, "Nightly");
    // No Full is there yet, so a Differential has nothing to build on.
    check({L_DIFFERENTIAL, 0, 0, false, L_FULL, "", " (upgraded from Differential)"});
    add_job("F", 5, "T");
    add_job("I", 3, "T");
    check({L_INCREMENTAL, 0, 0, false, L_INCREMENTAL, "I3", ", since=2"});
    check({L_DIFFERENTIAL, 0, 0, false, L_DIFFERENTIAL, "F5", ", since=2"});
    check({L_INCREMENTAL, 5 * day, 0, false, L_FULL, "", " (upgraded from Incremental)"});
    // A Differential that was due holds what the Incremental saved, too.
    check({L_INCREMENTAL, 0, 4 * day, false, L_DIFFERENTIAL, "F5", " (upgraded from Incremental)"});
    add_job("D", 2, "E");
    // The failed D2 counts only with rerunfailedlevels. Without it, in the next check, the
    // Incremental goes on from I3.
    check({L_INCREMENTAL, 0, 0, true, L_DIFFERENTIAL, "F5", " (upgraded from Incremental)"});
    check({L_INCREMENTAL, 0, 0, false, L_INCREMENTAL, "I3", ", since=2"});
    // Another Job saved the same files meanwhile: a restore takes what it had read before the Full saw something newer.
    add_job("F", 6, "T");
    // F6 began six days ago, but its JobTDate is four days ago and so later than that of F5.
    // PrevJob stays F5, yet the time from which files are saved goes back from five days to six.
    sql("UPDATE Job SET Name='Other',JobTDate=" + std::to_string(now - 4 * day) + " WHERE Job='F6'");
    check({L_INCREMENTAL, 0, 4 * day, false, L_DIFFERENTIAL, "F5", " (upgraded from Incremental)"});
    EXPECT_EQ(str_to_utime(jcr->stime), now - 6 * day);
}

// Cuts a record at every byte, with the length in its header left as it was or corrected.
TEST_F(CatalogRequests, ARecordCutShortFailsTheJobAndReadsNothingBehindItsEnd) {
    const std::pair<int32_t, std::string> records[] = {
        {1, file_data(1, "/a")}, {3, std::string(16, 'm')}, {28, "1 25 0 5 5 0 plugin\0name\0bytes"s}};
    connect(jcr->store_bsock, "Storage daemon", {});
    BSOCK* sd = jcr->store_bsock;
    for (const auto& [stream, data] : records) {
        for (bool corrected : {false, true}) {
            const std::string whole = record(1, stream, data);
            size_t head = whole.size() - data.size();
            // With the old length left in the header, the cuts start within the text in front of
            // it. With a corrected length they start right behind the header, where no data is
            // left.
            for (size_t length = corrected ? head : 1; length < whole.size(); length++) {
                std::string text =
                    corrected ? record(1, stream, data.substr(0, length - head)) : whole.substr(0, length);
                db_start_transaction(jcr, jcr->db);
                *jcr->ar = {};
                // The index matches that of the record, so a digest is not refused for belonging
                // to another file.
                jcr->ar->FileIndex = 1;
                jcr->cached_attribute = false;
                jcr->forceJobStatus(JS_RUNNING);
                sd->msg = realloc_pool_memory(sd->msg, static_cast<int32_t>(length) + 1);
                memcpy(sd->msg, text.c_str(), length + 1);
                sd->msglen = static_cast<int32_t>(length);
                catalog_update(jcr, sd);
                // A file's name and attributes are there before its link and the rest.
                bool enough = corrected && stream == 1 && length - head >= data.find("A B C") + 6;
                // The data of stream 1 begins with "1 3 /a" and a NUL, so "A B C" stands at 7 and
                // is complete with its NUL at 13 bytes. With a corrected length, cuts to between
                // 13 and 16 of the 17 bytes pass, and the other cuts cancel the job.
                EXPECT_EQ(jcr->is_job_canceled(), !enough) << "stream " << stream << " cut to " << length;
                // Drops the attributes that a passing record has left waiting, so that they don't
                // reach the catalog with a later one.
                jcr->cached_attribute = false;
            }
        }
    }
    EXPECT_EQ(sql("SELECT COUNT(*) FROM RestoreObject"), "0\n");
}

} // namespace
