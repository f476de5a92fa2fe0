// Bootstrap records: ranges out of single files, and the file for jobs over several volumes and sessions.
#include <algorithm>
#include <fstream>
#include <random>
#include <set>

#include <gmock/gmock.h>

#include "director/console/console.h"
#include "director/console/restore/restore_ctx.h"
#include "job_fixture.h"
#include "lib/messages/deliver.h"

// Checks the record lists that say which files of which jobs a restore reads, and the text files
// made from them. The first test fills a list without a catalog. The others share a fixture with
// three jobs on three volumes: once a list is filled, complete_bsr has to look up its jobs before
// write_bsr_file can turn it into text. Reading goes the other way, from text to conditions on the
// Job table and to file ranges by session. Messages gather in one static string that the tests
// search.
void invalidate_schedules() {}

namespace {

// Keeps the order of the list, so 1, 2, 3 and 5 should give "1-3,5-5" and a list left unsorted or
// unmerged gives another text.
std::string ranges(const RBSR* record) {
    std::string text;
    for (const RBSR_RANGE* r = record->FileIndexes; r; r = r->next) {
        text += (text.empty() ? "" : ",") + std::to_string(r->first) + "-" + std::to_string(r->last);
    }
    return text;
}

// The seed is fixed, so a failing round comes back on the next run. Sixty draws from three jobs
// and forty indexes bring many duplicates, which the set drops on the expected side and add_findex
// must drop on the other.
TEST(BootstrapRecords, FilesInAnyOrderBecomeTheFewestRanges) {
    std::mt19937 random(7);
    for (int round = 0; round < 300; round++) {
        std::set<int32_t> wanted[3];
        RBSR* head = new_bsr();
        add_findex(head, 1, 0); // a deleted file
        // Index 0 must not claim the empty head record. The loop that fills got relies on each
        // record having a job from 1 to 3.
        EXPECT_EQ(head->JobId, 0u);
        for (int i = 0; i < 60; i++) {
            JobId_t job = random() % 3;
            auto index = static_cast<int32_t>(random() % 40 + 1);
            wanted[job].insert(index);
            add_findex(head, job + 1, index);
        }
        std::string expected[3], got[3];
        for (int job = 0; job < 3; job++) {
            for (auto first = wanted[job].begin(); first != wanted[job].end();) {
                auto last = first;
                while (std::next(last) != wanted[job].end() && *std::next(last) == *last + 1) ++last;
                expected[job] +=
                    (expected[job].empty() ? "" : ",") + std::to_string(*first) + "-" + std::to_string(*last);
                first = std::next(last);
            }
        }
        // Text is appended without a comma, so a job split over two records would not match the
        // expected text.
        for (RBSR* record = head; record; record = record->next) got[record->JobId - 1] += ranges(record);
        EXPECT_THAT(got, testing::ElementsAreArray(expected));
        add_findex_all(head, 2);
        for (RBSR* record = head; record; record = record->next) {
            EXPECT_EQ(ranges(record) == "1-2147483647", record->JobId == 2);
        }
        free_bsr(head);
    }
}

// Holds a job with an open catalog, a console context and an empty restore list. In the catalog,
// job 10 lies on Vol1, Vol2 and Vol3, job 11 has neither files nor volumes, and job 12 lies on
// Vol2.
class BootstrapFiles : public JobLifeTest {
protected:
    BootstrapFiles() : JobLifeTest("Job { Name = Any; Type = Admin; JobDefs = Common; AgentType = file_system }\n") {
        // The callback captures nothing and so has no object to write to, which is why told is
        // static and has to be emptied after each test.
        register_message_callback([](int, const char* text) { told += text; });
        jcr = new_job("Any");
        jcr->db = db_init_database(jcr, "MySQL", jcr->catalog->dbname, jcr->catalog->dbuser, jcr->catalog->password,
                                   nullptr, 0, jcr->catalog->dbsocket, false, true);
        EXPECT_TRUE(db_open_database(jcr, jcr->db));
        ua = new_ua_context(jcr);
        rx.bsr = new_bsr();
        rx.store = reinterpret_cast<STORE*>(GetResWithName(R_STORAGE, "Wide"));
        // Job 10 went on to a second volume in the middle of its file 50, job 12 shares the second one with it.
        sql("INSERT INTO Storage (StorageId,Name) VALUES (1,'Wide'),(2,'Gone');"
            "INSERT INTO Media (MediaId,VolumeName,MediaType,PoolId,StorageId,Slot,InChanger) VALUES "
            "(1,'Vol1','File',1,1,0,1),(2,'Vol2','File',1,1,3,1),(3,'Vol3','LTO',1,2,4,0);"
            "INSERT INTO Job (JobId,Job,Name,Type,Level,JobStatus,JobTDate,JobFiles,VolSessionId,VolSessionTime) "
            "VALUES "
            "(10,'a','a','B','F','T',1,90,7,1000),(11,'b','b','B','F','T',1,0,8,1000),(12,'c','c','B','F','T',1,5,1,"
            "2000);"
            "INSERT INTO JobMedia (JobId,MediaId,FirstIndex,LastIndex,StartFile,EndFile,StartBlock,EndBlock,VolIndex) "
            "VALUES (10,1,1,50,0,0,200,4294967295,1),(10,2,50,90,0,1,300,5,2),(10,3,91,91,0,0,0,0,3),"
            "(12,2,1,5,1,1,6,900,1)");
    }
    ~BootstrapFiles() override {
        free_bsr(rx.bsr);
        free_ua_context(ua);
        free_jcr(jcr);
        register_message_callback(nullptr);
        told.clear();
    }
    std::string written() const {
        std::ifstream file(jcr->RestoreBootstrap);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    static inline std::string told;
    DirJcr* jcr;
    UAContext* ua;
    RESTORE_CTX rx = {};
};

TEST_F(BootstrapFiles, NamesEveryStretchThatHoldsAWantedFile) {
    sql("UPDATE Media SET StorageId=2 WHERE MediaId=1"); // saved before its Storage got another name
    // Files 40 to 90 end just short of file 91, the only one on Vol3, so that volume must not be
    // named.
    for (int i = 40; i <= 90; i++) add_findex(rx.bsr, 10, i);
    add_findex_all(rx.bsr, 11);
    for (int i : {5, 1, 3, 2}) add_findex(rx.bsr, 12, i);
    // The third record is that of job 12. Its line break must come out as a dot, or the rest of
    // the expression would be read as a Volume line of its own.
    rx.bsr->next->next->fileregex = bstrdup("^/etc\nVolume=\"Vol1\"");
    ASSERT_TRUE(complete_bsr(ua, rx.bsr));
    char order[] = "12,11,10";
    rx.JobIds = order;
    // Job 12 gives 4 files and job 10 gives 51. File 50 lies on two volumes and is in both Count
    // lines, 11 and 41, yet counts once here.
    EXPECT_EQ(write_bsr_file(ua, rx), 4u + 51u);
    EXPECT_TRUE(jcr->unlink_bsr);
    // VolAddr has the file number in its upper 32 bits and the block in the lower ones: job 12
    // starts at file 1, block 6, which is 4294967296 + 6 = 4294967302. The records follow
    // rx.JobIds, so job 12 comes first, and job 11 has nothing to write. Vol1 has Slot 0 and gets
    // no Slot line.
    EXPECT_EQ(written(), R"(Storage="Wide"
Volume="Vol2"
MediaType="File"
FileRegex=^/etc.Volume="Vol1"
Device="Disk1"
Slot=3
VolSessionId=1
VolSessionTime=2000
VolAddr=4294967302-4294968196
FileIndex=1-3
FileIndex=5
Count=4
Storage="Wide"
Volume="Vol1"
MediaType="File"
Device="Disk1"
VolSessionId=7
VolSessionTime=1000
VolAddr=200-4294967295
FileIndex=40-50
Count=11
Storage="Wide"
Volume="Vol2"
MediaType="File"
Device="Disk1"
Slot=3
VolSessionId=7
VolSessionTime=1000
VolAddr=300-4294967301
FileIndex=50-90
Count=41
)");
    told.clear();
    display_bsr_info(ua, rx);
    EXPECT_THAT(told, testing::HasSubstr("   *Vol2                      Wide                      Disk1"));
    EXPECT_THAT(told, testing::HasSubstr("    Vol1                      Wide                      Disk1"));
    EXPECT_THAT(told, testing::Not(testing::HasSubstr("Vol3")));
    EXPECT_EQ(told.find("Vol2"), told.rfind("Vol2"));
    std::filesystem::remove(jcr->RestoreBootstrap);
}

TEST_F(BootstrapFiles, WithoutAnythingToReadItIsNoRestore) {
    add_findex_all(rx.bsr, 11);
    ASSERT_TRUE(complete_bsr(ua, rx.bsr));
    EXPECT_EQ(write_bsr_file(ua, rx), 0u);
    add_findex(rx.bsr, 99, 1);
    EXPECT_FALSE(complete_bsr(ua, rx.bsr));
    EXPECT_THAT(told, testing::HasSubstr("Unable to get Job record. ERR="));

    // A disk without room is a failure, not a shorter restore.
    add_findex(rx.bsr, 10, 1);
    // The second record was made for job 99, which the catalog doesn't have. Turned into one of
    // job 12, it no longer keeps the list from being completed.
    rx.bsr->next->JobId = 12;
    ASSERT_TRUE(complete_bsr(ua, rx.bsr));
    const Argument to_full_disk[] = {{"restore", nullptr}, {"bootstrap", "/dev/full"}};
    ASSERT_TRUE(set_ua_args(ua, to_full_disk, 2));
    EXPECT_EQ(write_bsr_file(ua, rx), 0u);
    EXPECT_THAT(told, testing::HasSubstr("Error writing bsr file.\n"));
    EXPECT_FALSE(jcr->unlink_bsr); // it is the operator's file

    // Nor is it a job without files: a copy or verify of it would end well.
    jcr->previous_jr.JobId = 10;
    jcr->previous_jr.JobFiles = 1;
    // No file can be created below /dev/null, as it is no directory. The variable is global and is
    // put back for the tests that follow.
    const char* usual = std::exchange(working_directory, "/dev/null");
    EXPECT_EQ(create_restore_bootstrap_file(jcr), -1);
    working_directory = usual;
}

TEST_F(BootstrapFiles, ReadsAsStorageDaemonsDo) {
    // The rows cover adjoining ranges that merge into 4-6, keywords in mixed case with blanks and
    // a comment, a session range that finds job 11 though it has no volume, volumes alone, which
    // find the jobs that lie on them, and a FileRegex, with which no file ranges are given.
    const struct {
        const char* text;
        const char* jobs;
        const char* files; // of job 10
    } cases[] = {
        {"Volume=\"Vol1\"\nVolSessionId=7\nVolSessionTime=1000\nFileIndex=4-5\nFileIndex=6\nCount=3\n", "10", "4-6"},
        {"volume = Vol1; vol session id=7 # mine\n  VOLSESSIONTIME\t= 900,1000\nFileIndex=1,3\ncount=2", "10", ""},
        {"Volume=Vol1\nVolSessionId=1-8\nVolSessionTime=1000\nVolume=Vol2\nJobId=12\n", "10,11,12", ""},
        {"FileRegex=^/a\nVolume=\"Vol3|Vol2\"\nFileIndex=3\nCount=1\n", "10,12", ""},
        {"Volume=Vol1\nVolSessionId=7\nVolSessionTime=1000\nFileIndex=4\nFileRegex=x\nCount=1\n", "10", ""},
    };
    jcr->RestoreBootstrap = get_pool_memory(PM_FNAME);
    pm_strcpy(jcr->RestoreBootstrap, (file_.folder + "/written.bsr").c_str());
    for (const auto& row : cases) {
        // The temporary stream closes at the end of the statement, so the whole text is in the
        // file before it is read.
        std::ofstream(jcr->RestoreBootstrap) << row.text;
        const std::optional<BootstrapFile> file = read_bsr_file(jcr);
        ASSERT_TRUE(file) << row.text << told;
        std::string any = "0", files;
        for (const std::string& jobs : file->jobs) any += " OR (" + jobs + ")";
        EXPECT_EQ(sql("SELECT GROUP_CONCAT(JobId ORDER BY JobId) FROM Job WHERE " + any), row.jobs + std::string("\n"))
            << row.text;
        if (auto found = file->files.find({1000, 7}); found != file->files.end()) {
            for (const auto& [first, last] : found->second) files += std::to_string(first) + "-" + std::to_string(last);
        }
        EXPECT_EQ(files, row.files) << row.text;
    }
    std::ofstream(jcr->RestoreBootstrap) << "VolSessionId=seven\n";
    EXPECT_FALSE(read_bsr_file(jcr));
    EXPECT_THAT(told, testing::HasSubstr("Bootstrap file error: "));
}

// The name has characters that part words and lines, bytes that are not UTF-8 and a length of over
// 4000 bytes. It must come back unchanged.
TEST_F(BootstrapFiles, TellsWhichLinkGetsTheData) {
    const std::string link = "/a b;{%20}\n\"#\xe4/" + std::string(4000, '\xe4');
    add_findex(rx.bsr, 10, 5);
    add_linked_data(rx.bsr, 10, 4, link);
    ASSERT_TRUE(complete_bsr(ua, rx.bsr));
    ASSERT_EQ(write_bsr_file(ua, rx), 2u);
    const std::optional<BootstrapFile> file = read_bsr_file(jcr);
    ASSERT_TRUE(file && file->linked_data.size() == 1) << written();
    EXPECT_EQ(file->linked_data[0].FileIndex, 4);
    EXPECT_EQ(file->linked_data[0].VolSessionId, 7u);
    EXPECT_EQ(file->linked_data[0].link, link);
}

TEST_F(BootstrapFiles, ACloudListHasALineForEachName) {
    using Names = std::vector<std::string>;
    // A leading percent sign marks a line with escapes: the name %41 is written as a percent sign
    // and then %2541. The name /%41 has no such sign in front and nothing that needs an escape, so
    // it is written as it is.
    const struct {
        const char *list, *lines;
        Names names;
    } cases[] = {
        {"a;b c;;d", "a\nb c\nd\n", {"a", "b c", "d"}},
        {";a", "a\n", {"a"}},
        {"", "", {}},
        {"/a;b/c;/d;", "/a;b/c\n/d\n", {"/a;b/c", "/d"}},
        {"/t/Q;/;", "/t/Q;/\n", {"/t/Q;/"}}, // and not the folder of all
        {"/t/Q;/;/b", "/t/Q;/\n/b\n", {"/t/Q;/", "/b"}},
        {"%41;/t/Icon\r;/t/\n%41/;/%41",
         "%%2541\n%/t/Icon%0D\n%/t/%0A%2541/\n/%41\n",
         {"%41", "/t/Icon\r", "/t/\n%41/", "/%41"}},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(write_cloud_bsr_file(ua, rx, row.list), row.names.size());
        EXPECT_EQ(written(), row.lines);
        EXPECT_EQ(read_cloud_bsr_file(jcr), row.names);
    }
}

} // namespace
