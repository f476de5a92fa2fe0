// The restore command on a catalog with a history of backups: what it selects is read back from its bootstrap file.
#include <sys/stat.h>

#include <map>

#include "director/console/console_fixture.h"
#include "findlib/attribs.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// Job Back has a Where of its own, /tmp/restored, so a test can tell an empty answer from no
// answer. The console limited may restore jobs Back and Nightly of client alpha from file set Etc,
// and only to /tmp/mine.
constexpr char RESOURCES[] = R"(
Client { Name = alpha; Address = localhost; Password = fdpw; Catalog = Real }
Client { Name = beta; Address = localhost; Password = fdpw; Catalog = Real }
Pool { Name = Monthly; Pool Type = Backup }
Storage { Name = Spare; Address = localhost; Password = sdpw; Device = Disk2; Media Type = File2 }
Job { Name = Back; Type = Restore; JobDefs = Common; AgentType = file_system; Where = /tmp/restored }
Console { Name = limited; Password = x; JobACL = Back, Nightly; ClientACL = alpha; StorageACL = *all*; PoolACL = *all*
  FileSetACL = Etc; CatalogACL = *all*; CommandACL = restore, filerestore; WhereACL = /tmp/mine }
)";

// One file record of a job, as add_job() writes it. A name that ends in a slash is a directory.
struct File {
    const char* name;
    int file_index; // 0: an accurate backup has noticed that it is gone
    // For a hard link, the file index within the same job of the name that has the data. 0 means
    // that the record has its own.
    int link = 0;
    // Place in a chain of deltas. Anything above 0 can be restored only together with the parts
    // before it.
    int delta = 0;
};

// A test builds a history with add_job(), types a restore command through selected() and compares
// the files that the bootstrap file lists. The output of that command stays in shown_ for checks
// on the messages. No job starts on this way, because selected() declines the last question.
class RestoreCommand : public ConsoleTest {
protected:
    RestoreCommand() : ConsoleTest(RESOURCES), list_(file_.folder + "/list.bsr") {
        // Volume Off is disabled and volume Month is in pool Monthly. Client, file set and pool
        // ids are fixed, since add_job() writes them as plain numbers.
        sql("INSERT INTO Client (ClientId, Name, Uname) VALUES (1, 'alpha', ''), (2, 'beta', ''); "
            "INSERT INTO FileSet (FileSetId, FileSet, MD5) VALUES (1, 'Etc', 'a'), (2, 'Home', 'b'); "
            "INSERT INTO Pool (PoolId, Name, PoolType) VALUES (1, 'Default', 'Backup'), (2, 'Monthly', 'Backup'); "
            "INSERT INTO Storage (StorageId, Name) VALUES (1, 'File'); "
            "INSERT INTO Media (MediaId, VolumeName, MediaType, StorageId, PoolId, Enabled, VolStatus) VALUES "
            "(1, 'Vol1', 'File', 1, 1, 1, 'Full'), (2, 'Off', 'File', 1, 1, 0, 'Full'), "
            "(3, 'Month', 'File', 1, 2, 1, 'Full')");
    }

    // Each job begins and ends in the given second of one minute.
    void add_job(int id, char level, int second, const std::vector<File>& files, int volume = 1,
                 const std::string& more = "Reviewed=0") {
        char time[MAX_TIME_LENGTH];
        bsnprintf(time, sizeof(time), "2021-03-04 05:06:%02d", second);
        std::string JobId = std::to_string(id);
        // The extra assignments run as a separate UPDATE after the INSERT, so they can override a
        // column or build on its value, as in JobTDate=JobTDate+30. VolSessionId equals the JobId,
        // which lets selected() name the job behind a session.
        std::string all = "INSERT INTO Job SET JobId=" + JobId + ", Job='j" + JobId +
                          "', Name='Nightly', Type='B', Level='" + level + "', JobStatus='T', SchedTime='" + time +
                          "', StartTime='" + time + "', EndTime='" + time + "', RealEndTime='" + time +
                          "', JobTDate=" + std::to_string(str_to_utime(time)) +
                          ", ClientId=1, FileSetId=1, PoolId=1, VolSessionId=" + JobId +
                          ", VolSessionTime=1, JobFiles=" + std::to_string(files.size()) + "; UPDATE Job SET " + more +
                          " WHERE JobId=" + JobId + "; INSERT INTO JobMedia SET JobId=" + JobId +
                          ", MediaId=" + std::to_string(volume) + ", FirstIndex=1, LastIndex=100, VolIndex=1;";
        for (const File& file : files) {
            std::string name = file.name;
            // Splits after the last slash: "/etc/a" becomes path "/etc/" and name "a", while
            // "/etc/" keeps an empty name and is recorded as a directory.
            size_t split = name.rfind('/') + 1;
            struct stat status = {};
            status.st_mode = split < name.size() ? S_IFREG | 0644 : S_IFDIR | 0755;
            // The file's name decides: any with "link" in it gets a link count of 2 and so is seen
            // as a hard link.
            status.st_nlink = name.find("link") != std::string::npos ? 2 : 1;
            char attributes[STAT_PACKET_SIZE];
            encode_stat(attributes, &status, sizeof(status), file.link, 2);
            // id_of() may insert a path or name, and does so at once. The text gathered here is
            // sent only after the loop, so its ids exist by then.
            all += "INSERT INTO File SET JobId=" + JobId + ", FileIndex=" + std::to_string(file.file_index) +
                   ", PathId=" + id_of("Path", "Path", name.substr(0, split)) +
                   ", FilenameId=" + id_of("Filename", "Name", name.substr(split)) + ", LStat='" + attributes +
                   "', MD5='0', DeltaSeq=" + std::to_string(file.delta) + ";";
        }
        sql(all);
    }

    // What a restore would read: "JobId:FileIndex", or a range. Empty: it has come to nothing.
    std::string selected(const std::string& command, std::vector<std::string> answers = {}) {
        // Without this, a command that writes no list would seem to have selected what the one
        // before it did.
        std::filesystem::remove(list_);
        // The bootstrap file is written before the question whether to run the job, so refusing
        // there still leaves the selection to be read.
        answers.push_back("no");
        shown_ = type("restore " + command + " bootstrap=" + list_, answers);
        std::ifstream lines(list_);
        std::string line, session, all;
        // A session line comes ahead of the file indexes that belong to it, so the last session
        // seen is the right one. "VolSessionId=3" followed by "FileIndex=1-3" gives "3:1-3". If
        // there is no file, the loop doesn't run and the result is empty.
        while (std::getline(lines, line)) {
            std::string value = line.substr(line.find('=') + 1);
            if (line.starts_with("VolSessionId=")) session = value;
            if (line.starts_with("FileIndex=")) all += (all.empty() ? "" : " ") + session + ":" + value;
        }
        return all;
    }

    // Full, changed files, a new Differential, a deleted file and a pair of links; all within a second but for the
    // Full.
    void add_history() {
        // Newest state of this history: the two entries 1:1 and 1:5 from the Full, 3:1-3 from the
        // second Differential, 5:1 for /etc/b. Job 3 makes job 2 superfluous, and job 4 takes
        // /etc/c away.
        add_job(1, 'F', 1, {{"/etc/", 1}, {"/etc/a", 2}, {"/etc/b", 3}, {"/etc/c", 4}, {"/home/x", 5}});
        add_job(2, 'D', 2, {{"/etc/a", 1}});
        // link2 has index 3 and points to index 2, so the data of both names is stored with link1.
        add_job(3, 'D', 2, {{"/etc/a", 1}, {"/etc/link1", 2}, {"/etc/sub/link2", 3, 2}});
        add_job(4, 'I', 2, {{"/etc/b", 1}, {"/etc/c", 0}});
        add_job(5, 'I', 2, {{"/etc/b", 1}});
    }

    std::string list_, shown_;

private:
    // Gives the same text the same id in every job, which is how the catalog recognises two
    // records as versions of one file. Ids count from 10 in each table, and a new text is inserted
    // at the moment it gets its id.
    std::string id_of(const std::string& table, const std::string& column, const std::string& text) {
        auto [place, is_new] = ids_[table].try_emplace(text, std::to_string(ids_[table].size() + 10));
        if (is_new)
            sql("INSERT INTO " + table + " SET " + table + "Id=" + place->second + ", " + column + "='" + text + "'");
        return place->second;
    }
    std::map<std::string, std::map<std::string, std::string>> ids_;
};

TEST_F(RestoreCommand, TheNewestStateOfAClient) {
    add_history();
    EXPECT_EQ(selected("client=alpha select current all done"), "1:1 1:5 3:1-3 5:1");
    EXPECT_THAT(shown_, HasSubstr("You have selected the following JobIds: 1,3,4,5\n"));
    EXPECT_THAT(shown_, HasSubstr("Run Restore job\nJobName:         Back\n"));
    EXPECT_THAT(shown_, HasSubstr("Backup Client:   alpha\nRestore Client:  alpha\nStorage:         File\n"));
    // The limit is exclusive when jobs are selected: jobs 2 to 5 begin in second 2 and are left
    // out, and with a limit at second 1 not even the Full remains.
    EXPECT_EQ(selected("client=alpha select all done before=\"2021-03-04 05:06:02\""), "1:1-5");
    EXPECT_EQ(selected("client=alpha select current all done before=\"2021-03-04 05:06:02\""), "1:1-5");
    EXPECT_EQ(selected("client=alpha select done before=\"2021-03-04 05:06:01\""), "");
    EXPECT_THAT(shown_, HasSubstr("No Full backup before 2021-03-04 05:06:01 found.\n"));
    EXPECT_THAT(shown_, Not(HasSubstr("Hard links")));
    // Only the directory sub is marked, but 3:2 comes along because link1 has the data of link2.
    // 1:1 is the directory /etc/ above them.
    EXPECT_EQ(selected("client=alpha select", {"cd /etc", "mark sub", "done"}), "1:1 3:2-3");
    const std::string told = "need the data of these files. File daemons of older versions would restore "
                             "these as well:\n  /etc/link1\n";
    EXPECT_THAT(shown_, HasSubstr(told)) << "it replaces what is there today";
    // With link1 marked by the operator the same files come, but none of them is a surprise, so
    // there is nothing to tell.
    EXPECT_EQ(selected("client=alpha select", {"cd /etc", "mark sub", "mark link1", "done"}), "1:1 3:2-3");
    EXPECT_THAT(shown_, Not(HasSubstr(told)));
    selected("client=alpha file=/etc/sub/link2");
    EXPECT_THAT(shown_, HasSubstr(told));
    add_job(6, 'I', 3, {{"/home/x", 0}});
    sql("DELETE FROM JobMedia WHERE JobId=6"); // it had nothing to write
    // The job counts although it has no row in JobMedia: /home/x, which was 1:5, is gone.
    EXPECT_EQ(selected("client=alpha select all done"), "1:1 3:1-3 5:1");
    add_job(7, 'I', 4, {{"/etc/link1", 0}});
    EXPECT_EQ(selected("client=alpha select all done"), "1:1 3:1-3 5:1") << "link2 needs its data, whose name is gone";
    // Leaving with quit drops the marks, and no list is written.
    EXPECT_EQ(selected("client=alpha select", {"mark *", "quit"}), "");
    EXPECT_THAT(shown_, HasSubstr("Restore not done.\n"));
}

TEST_F(RestoreCommand, OnlyJobsThatBelongTogether) {
    // One job after the other breaks a single condition: job 2 has a lower id than the Full of its
    // second, job 5 has failed, job 6 is of another file set, job 7 of another client. Only the
    // Full 3 and the Incremental 8 remain.
    add_job(1, 'F', 1, {{"/old", 1}});
    add_job(2, 'I', 3, {{"/gone", 1}}); // before the Full of the same second
    add_job(3, 'F', 3, {{"/a", 1}});
    add_job(4, 'I', 4, {{"/b", 1}}, 2); // its volume is disabled
    add_job(5, 'I', 4, {{"/c", 1}}, 1, "JobStatus='f'");
    add_job(6, 'I', 4, {{"/d", 1}}, 1, "FileSetId=2");
    add_job(7, 'I', 4, {{"/e", 1}}, 1, "ClientId=2");
    add_job(8, 'I', 5, {{"/f", 1}});
    // Every job row has PoolId 1 and only the volume is in Monthly, so pool=Monthly finds this job
    // by its volume.
    add_job(9, 'F', 2, {{"/m", 1}}, 3);
    std::string select = "client=alpha fileset=Etc select all done";
    EXPECT_EQ(selected(select), "3:1 8:1");
    EXPECT_EQ(selected(select + " pool=Monthly"), "9:1");
    // Another storage changes where the data is read, not which files are chosen. The list left
    // behind by this call is opened next to see that it names Spare alone.
    EXPECT_EQ(selected(select + " storage=Spare"), "3:1 8:1");
    std::ifstream list(list_);
    EXPECT_THAT(std::string(std::istreambuf_iterator<char>(list), {}),
                AllOf(HasSubstr("Storage=\"Spare\"\n"), Not(HasSubstr("Storage=\"File\"\n"))));
    // The pool is still in the configuration but no longer in the catalog. The command then says
    // so and goes on without that condition.
    sql("DELETE FROM Pool WHERE Name='Monthly'");
    EXPECT_EQ(selected(select + " pool=Monthly"), "3:1 8:1");
    EXPECT_THAT(shown_, HasSubstr("Pool \"Monthly\" not found, using any pool.\n"));
    EXPECT_EQ(selected("client=alpha select all done", {"1"}), "3:1 8:1") << "the file sets of the client are offered";
}

TEST_F(RestoreCommand, FilesOfABaseJobComeWithIt) {
    // Level B is the base job. The Full after it takes over /base by a row in BaseFiles and has
    // its own version of /changed, so 1:2 must not turn up.
    add_job(1, 'B', 1, {{"/base", 1}, {"/changed", 2}});
    add_job(2, 'F', 2, {{"/changed", 1}}, 1, "HasBase=1");
    sql("INSERT INTO BaseFiles (BaseJobId, JobId, FileId, FileIndex) SELECT 1, 2, FileId, 1 FROM File WHERE JobId=1 "
        "AND FileIndex=1");
    EXPECT_EQ(selected("client=alpha jobid=2 directory=/"), "1:1 2:1");
    EXPECT_EQ(selected("client=alpha jobid=2 file=/base"), "1:1");
    EXPECT_EQ(selected("client=alpha select all done"), "1:1 2:1");
    EXPECT_THAT(shown_, HasSubstr("The restore will use the following job(s) as Base\n"));
    add_job(3, 'I', 3, {{"/base", 0}});
    sql("UPDATE Job SET FileSetId=2 WHERE JobId=1");
    // Job 3 recorded that /base was deleted. That has to hold although the base job is now of
    // another file set than the job that noticed it.
    EXPECT_EQ(selected("client=alpha jobid=2,3 directory=/"), "2:1") << "a file of another file set's base job is gone";

    // The newest Full found it again as the base job has it, which is another client's.
    add_job(4, 'I', 4, {{"/base", 1}});
    // JobFiles is 2 because the Full counts its own file and the one it took over.
    add_job(5, 'F', 5, {{"/own", 1}}, 1, "HasBase=1, JobFiles=2");
    sql("INSERT INTO BaseFiles (BaseJobId, JobId, FileId, FileIndex) SELECT 1, 5, FileId, 1 FROM File WHERE JobId=1 "
        "AND FileIndex=1; UPDATE Job SET ClientId=2 WHERE JobId=1");
    for (const char* one : {"file=/base", "select file=/base", "jobid=2,4,5 file=/base"}) {
        // Job 4 has a copy of its own, 4:1. The newer Full points to 1:1 instead, and that one
        // wins on each way of asking.
        EXPECT_EQ(selected(std::string("client=alpha ") + one), "1:1") << one;
    }
    EXPECT_EQ(selected("client=alpha jobid=2,4,5 all done"), "1:1 2:1 5:1");
    EXPECT_EQ(selected("client=alpha file=/changed"), "2:1") << "that of the base job belongs to nobody here";

    // Without file records all comes that was taken over, and no more.
    for (const char* purged : {"5", "1"}) {
        // Assigns the result of a comparison: PurgedFiles becomes 1 for the job with this id and 0
        // for every other.
        sql(std::string("UPDATE Job SET PurgedFiles=JobId=") + purged);
        // With records purged, job 5 is read over the whole range 1-100 of its JobMedia row. The
        // base job still gives only index 1, which the rows in BaseFiles name.
        EXPECT_EQ(selected("client=alpha select current all done"), "1:1 5:1-100") << purged;
    }
    constexpr char GONE[] = "Backups that JobId 5 builds on have been removed";
    EXPECT_THAT(shown_, Not(HasSubstr(GONE)));
    // The rows are kept aside because what follows needs them again. With neither file records nor
    // BaseFiles, nothing says which files job 5 took over.
    sql("CREATE TABLE kept AS SELECT * FROM BaseFiles; DELETE FROM BaseFiles; UPDATE Job SET PurgedFiles=JobId=5");
    EXPECT_EQ(selected("client=alpha select current all done"), "5:1-100");
    EXPECT_THAT(shown_, HasSubstr(GONE)) << "earlier versions removed these rows with the file records";
    sql("INSERT INTO BaseFiles SELECT * FROM kept; DROP TABLE kept; UPDATE Job SET PurgedFiles=0");

    sql("DELETE FROM Job WHERE JobId=1; DELETE FROM File WHERE JobId=1");
    EXPECT_EQ(selected("client=alpha select current all done"), "5:1") << "its own files stay when the base job goes";
    // What the Full took over is gone with the base job, so the copy of job 4 is the best one
    // left. The message names the job that may have had a newer one.
    EXPECT_EQ(selected("client=alpha file=/base"), "4:1");
    EXPECT_THAT(shown_, HasSubstr("JobId 5 may have a newer /base"));
}

// A backup whose file records are gone, or never came into the catalog, may have a newer version of any file.
TEST_F(RestoreCommand, WhatTheCatalogDoesNotKnowIsTold) {
    add_history();
    // Runs a restore and gives the id of the job that the output names as possibly having a newer
    // version. It returns "lost" if files can't be restored and no job is named, and an empty text
    // if there was no such message.
    auto told = [this](const std::string& arguments) {
        selected("client=alpha " + arguments);
        const std::string words = " as JobId ";
        const size_t at = shown_.find(words);
        if (at == shown_.npos) return std::string(shown_.find("can't be restored") == shown_.npos ? "" : "lost");
        const size_t begin = at + words.size();
        return shown_.substr(begin, shown_.find(' ', begin) - begin);
    };
    sql("UPDATE Job SET PurgedFiles=1 WHERE JobId IN (2,4)");
    EXPECT_EQ(told("file=/home/x"), "4") << "the Differential behind job 2 has all since the Full";
    EXPECT_EQ(told("file=/etc/a"), "4");
    // Only job 1 lies within the limit, and its records are there.
    EXPECT_EQ(told("file=/etc/a before=\"2021-03-04 05:06:01\""), "");
    EXPECT_EQ(told("file=/etc/b"), "") << "the last job has it";
    EXPECT_EQ(told("select current file=/etc/a"), "4");
    // With a list of JobIds, only those jobs are asked. Job 2 is purged and comes after the Full,
    // so it may have changed /etc/b.
    EXPECT_EQ(told("jobid=1,2 file=/etc/b"), "2");
    // Job 3 is a later Differential and has /etc/a itself, so the purged job 2 no longer matters.
    EXPECT_EQ(told("jobid=1,2,3 file=/etc/a"), "");
    EXPECT_EQ(told("jobid=1,2 directory=/etc/"), "2");
    // A job that saved no file can't have a newer version, even if it is marked as purged.
    sql("UPDATE Job SET JobFiles=0 WHERE JobId=4");
    EXPECT_EQ(told("file=/home/x"), "") << "nothing had changed that night";
    // PurgedFiles is 0 everywhere now. That job 4 has no records shows only in the difference
    // between its JobFiles and the File table.
    sql("UPDATE Job SET PurgedFiles=0, JobFiles=1; DELETE FROM File WHERE JobId=4");
    EXPECT_EQ(told("file=/etc/a"), "4") << "of a Pool without records of files";
    // One job without records is enough to rule out a choice by file, so all four jobs come whole.
    EXPECT_EQ(selected("client=alpha select current all done"), "1:1-100 3:1-100 4:1-100 5:1-100");
    // A newer Full with records doesn't have /etc/a. The name was given, so the gap at job 4 is
    // still worth telling.
    add_job(6, 'F', 10, {{"/other", 1}});
    EXPECT_EQ(told("file=/etc/a"), "4") << "it is gone, and its last version may be there";
    EXPECT_EQ(told("file=/other"), "");
}

// The server may know for long only that BaseFiles was empty.
TEST_F(RestoreCommand, AFileIsFoundAtOnceWhateverFullsTookOverFromABaseJob) {
    add_job(1, 'B', 1, {{"/etc/a", 1}});
    add_job(2, 'F', 2, {{"/etc/b", 1}}, 1, "HasBase=1");
    // Adds 29,999 files to the base job and lets the Full take over all 30,000. With the
    // recalculation off, the server plans its queries as if BaseFiles still had no rows.
    sql("ALTER TABLE BaseFiles STATS_AUTO_RECALC=0; INSERT INTO File (FileIndex, JobId, PathId, FilenameId, LStat) "
        "SELECT "
        "seq, 1, 999, seq+1000, '' FROM seq_2_to_30000; INSERT INTO BaseFiles (BaseJobId, JobId, FileId, FileIndex) "
        "SELECT "
        "1, 2, FileId, FileIndex FROM File WHERE JobId=1");
    // Counts index lookups of the whole server, so only the difference between two readings means
    // something.
    const auto rows_read = [this] {
        return std::stoull(sql("SELECT VARIABLE_VALUE FROM information_schema.GLOBAL_STATUS WHERE VARIABLE_NAME="
                               "'Handler_read_key'"));
    };
    const auto before = rows_read();
    EXPECT_EQ(selected("client=alpha file=/etc/a done"), "1:1");
    // A plan that went through the taken over files one by one would need about 30,000 lookups,
    // well above this limit.
    EXPECT_LT(rows_read() - before, 10000u);
}

TEST_F(RestoreCommand, JobsByTheirIds) {
    add_history();
    // Repeated keywords add up and a JobId given twice counts once. /etc/a comes as 2:1, so 1:2 is
    // left out of the range of job 1.
    EXPECT_EQ(selected("client=alpha jobid=1 jobid=2,1 all done"), "1:1 1:3-5 2:1");
    EXPECT_THAT(shown_, HasSubstr("You have selected the following JobIds: 1,2\n"));
    EXPECT_EQ(selected("client=alpha jobid=1 select current all done"), "1:1-5") << "not the newest state";
    // One unknown id stops the whole command, although job 1 could have been restored.
    EXPECT_EQ(selected("client=alpha jobid=1,77 all done"), "");
    EXPECT_THAT(shown_, HasSubstr("Unable to get Job record for JobId=77: "));
    EXPECT_EQ(selected("client=alpha jobid=1)OR(1 all done"), "");
    EXPECT_THAT(shown_, HasSubstr("Invalid JobId in list.\n"));
    // Answer 12 asks for one JobId and builds the state at that job. Without "all" nothing is
    // marked, so nothing is chosen.
    EXPECT_EQ(selected("client=alpha done", {"12", "4"}), "");
    // Job 5 is later than job 4 and is left out, so /etc/b comes from 4:1.
    EXPECT_EQ(selected("client=alpha all done", {"12", "4"}), "1:1 1:5 3:1-3 4:1") << "the state at job 4";
    // Here the answer is a plain list of JobIds, and job 2 comes alone without the Full below it.
    EXPECT_EQ(selected("client=alpha all done", {"3", "2"}), "2:1");
    // Takes what lies directly in /etc. 3:3 is missing from the result because link2 is in
    // /etc/sub.
    EXPECT_EQ(selected("client=alpha all done", {"9", "11", "/etc", ""}), "1:1 3:1-2 5:1");
    sql("UPDATE Job SET PurgedFiles=1 WHERE JobId=1");
    // Without the records of job 1 there is no tree to choose from. Agreeing takes both jobs
    // whole.
    EXPECT_EQ(selected("client=alpha jobid=1,2", {"yes"}), "1:1-100 2:1-100");
    // Whoever declines may give a pattern. "a(" doesn't compile and is asked for again, then
    // "^/etc" is taken.
    EXPECT_EQ(selected("client=alpha jobid=1", {"no", "a(", "^/etc", "x"}), "1:1-100");
    EXPECT_THAT(shown_, HasSubstr("Regex compile error: "));
    sql("DELETE FROM Job WHERE JobId=1");
    EXPECT_EQ(selected("client=alpha all done", {"12", "4"}), "");
    EXPECT_THAT(shown_, HasSubstr("There is no Full backup below JobId 4 any more."));
}

TEST_F(RestoreCommand, FilesByTheirNames) {
    add_history();
    // The limit in "before" includes the given second when a file is asked for by name: /etc/b is
    // found in job 1, which ran in that very second. A directory brings only its direct entries,
    // so 3:3 in /etc/sub is not in those rows.
    struct {
        const char* arguments;
        const char* files;
    } const cases[] = {
        {"file=/etc/a", "3:1"},
        {"file=/etc/b", "5:1"},
        {"file=/etc/b before=\"2021-03-04 05:06:01\"", "1:3"},
        {"file=/etc/b file=/home/x", "1:5 5:1"},
        {"file=/etc/c", ""}, // deleted
        {"file=/etc/c before=\"2021-03-04 05:06:01\"", "1:4"},
        {"file=/etc/sub/link2", "3:2-3"}, // with the name that has its data
        {"file=/etc/", "1:1"},
        {"file=/etc/it's", ""},
        {"jobid=1,2 file=/etc/a", "2:1"},
        {"jobid=1,3,4,5 directory=/etc/", "1:1 3:1-2 5:1"},
        {"directory=/etc/ select", "1:1 3:1-2 5:1"},
        {"file=<none", ""},
        {"file=?nothing", ""},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(selected(std::string("client=alpha ") + row.arguments), row.files) << row.arguments << shown_;
    }
    for (std::string missing : {"<none", "?nothing", "/nowhere"}) { // the others come, and the job isn't told as whole
        EXPECT_EQ(selected("client=alpha file=" + missing + " file=/etc/a"), "3:1");
        EXPECT_THAT(shown_, HasSubstr("1 of the files that you have chosen can't be restored: " + missing + "\n"));
    }
    add_job(6, 'F', 10, {{"/db", 1}});
    // The last value is the delta number, 0, 1 and 2 over the three jobs. The newest part alone
    // would be of no use.
    add_job(7, 'I', 11, {{"/db", 1, 0, 1}});
    add_job(8, 'I', 12, {{"/db", 1, 0, 2}});
    EXPECT_EQ(selected("client=alpha file=/db"), "6:1 7:1 8:1") << "all parts, the oldest first";

    add_job(9, 'F', 13, {{"/home/y", 1}}, 1, "FileSetId=2");
    // Job 10 is of file set Etc and says nothing about what file set Home has, so the deletion
    // doesn't hide 9:1. The one in job 11 does.
    add_job(10, 'I', 14, {{"/home/y", 0}}); // since then it is no more in this file set
    EXPECT_EQ(selected("client=alpha file=/home/y"), "9:1");
    add_job(11, 'I', 15, {{"/home/y", 0}}, 1, "FileSetId=2");
    EXPECT_EQ(selected("client=alpha file=/home/y"), "");

    // Before a long job ended, a short one of another file set has seen a newer version.
    add_job(12, 'F', 16, {{"/home/z", 1}}, 1, "JobTDate=JobTDate+30");
    // Job 12 began in second 16 and its JobTDate is at 46. Job 13 ran in second 20 and wins
    // although its JobTDate is lower.
    add_job(13, 'I', 20, {{"/home/z", 1}}, 1, "FileSetId=2");
    EXPECT_EQ(selected("client=alpha file=/home/z"), "13:1");

    // The empty line is passed over, and a name that isn't in the catalog is reported without
    // stopping the others.
    std::ofstream(file_.folder + "/names") << "/etc/a\n\n/nowhere\n/home/x\n";
    EXPECT_EQ(selected("client=alpha file=<" + file_.folder + "/names"), "1:5 3:1");
    EXPECT_THAT(shown_, HasSubstr("No database record found for: /nowhere\n"));
    EXPECT_EQ(selected("client=alpha", {"7", "/etc/a", "/home/x", ""}), "1:5 3:1");
    // The pairs are taken as they stand, without looking for the newest version: 1:2 and 3:1 are
    // both /etc/a. Their order in the table doesn't matter, as the list comes out sorted by job
    // and index.
    sql("CREATE TABLE b21 (JobId INT, FileIndex INT); INSERT INTO b21 VALUES (3, 1), (1, 5), (1, 2)");
    EXPECT_EQ(selected("client=alpha file=?b21"), "1:2 1:5 3:1");
}

// The clock texts of jobs don't tell which one was the last: an hour comes twice in autumn, and clocks are set back.
TEST_F(RestoreCommand, TheNewestVersionWhateverTheClockSaid) {
    add_job(1, 'F', 1, {{"/etc/a", 1}});
    add_job(2, 'I', 50, {{"/etc/a", 2}});
    // By its clock text job 3 is older than job 2, second 10 against 50. Its JobTDate is at second
    // 70 and decides.
    add_job(3, 'I', 10, {{"/etc/a", 3}}, 1, "JobTDate=JobTDate+60");
    EXPECT_EQ(selected("client=alpha file=/etc/a"), "3:3");
    EXPECT_EQ(selected("client=alpha select current all done"), "3:3");
    // The start is five days in the future. StartTime has to come first, since MySQL assigns from
    // left to right and JobTDate is then worked out from the new value.
    add_job(4, 'I', 20, {{"/etc/a", 4}, {"/etc/new", 5}}, 1,
            "StartTime=NOW()+INTERVAL 5 DAY, JobTDate=UNIX_TIMESTAMP(StartTime)");
    EXPECT_EQ(selected("client=alpha file=/etc/a"), "4:4");
    EXPECT_EQ(selected("client=alpha select current all done"), "4:4-5");
    EXPECT_THAT(type("orarestore restoreclient=beta backupclient=alpha include=/etc/new"),
                testing::EndsWith("ok orarestore\n"));
    // Takes away the restore job that orarestore has just queued.
    type("cancel yes all");
    // The clock text still says March 2021, while JobTDate is a day beyond that of job 4, so the
    // Full is the newest.
    add_job(7, 'F', 30, {{"/etc/a", 5}}, 1, "JobTDate=UNIX_TIMESTAMP(NOW()+INTERVAL 6 DAY)");
    EXPECT_EQ(selected("client=alpha file=/etc/a"), "7:5");
    // Job 8 has a JobTDate far behind that of job 7 and is still preferred, so between file sets
    // JobTDate alone doesn't decide.
    add_job(8, 'F', 31, {{"/etc/a", 6}}, 1, "FileSetId=2");
    EXPECT_EQ(selected("client=alpha file=/etc/a"), "8:6");
}

TEST_F(RestoreCommand, TellsWhatItWontDo) {
    add_history();
    // Every row has to end with its message and without the question to run a job. A misspelt name
    // must not lead to a restore with some default in its place.
    struct {
        const char* arguments;
        const char* message;
    } const cases[] = {
        {"jobid", "Missing value for keyword: jobid\n"},
        {"client=alpha jobid=1 all done where=\"\"", "Missing value for keyword: where\nwhere=/ puts files back"},
        {"client=alpha jobid=1 all done strip_prefix=/etc add_prefix=", "Missing value for keyword: add_prefix\n"},
        {"client=alpha jobid=1 all done replace=", "Missing value for keyword: replace\n"},
        {"client=alpha file=/etc/a file=", "Missing value for keyword: file\n"},
        {"client=alpha jobid=1 all done where=/restored strip_prefix=/etc", "\"where\" can't be combined with"},
        {"jobid=1 nonsense=1", "Unknown keyword: nonsense\n"},
        {"before=yesterday", "Improper date format: yesterday\n"},
        {"before=\"2026-24-12 00:00:00\"", "Improper date format: 2026-24-12 00:00:00\n"},
        {"pool=none", "Error: Pool resource \"none\" does not exist.\n"},
        {"jobid=1 comment=a<b", "Illegal character \"<\" in a comment.\n"},
        {"client=alpha jobid=1 done", "No files selected to be restored.\n"},
        {"client=alpha jobid=4294967297 all done", "Invalid JobId in list.\n"}, // 1, cut to 32 bits
        {"client=alpha jobid=1 all done restoreclient=a/b", "restoreclient argument: "},
        {"client=alpha jobid=1 all done restoreclient=nobody", "Error: Client resource nobody does not exist.\n"},
        {"client=alpha jobid=1 all done storage=Fiel", "Error: Storage resource Fiel does not exist.\n"},
        {"client=alpha select all done fileset=Ect", "There is only the FileSet \"Etc\". Nothing done.\n"},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(selected(row.arguments), "");
        EXPECT_THAT(shown_, AllOf(HasSubstr(row.message), Not(HasSubstr("OK to run?")))) << row.arguments;
    }
    // The "yes" would answer the final question in advance, so the wrong job name has to stop the
    // command before that.
    selected("client=alpha jobid=1 all done restorejob=Bakc yes");
    EXPECT_THAT(shown_, HasSubstr("There is only the Job \"Back\". Nothing done.\n"));
    EXPECT_EQ(selected("", {"."}), "");
    EXPECT_THAT(shown_, HasSubstr("Selection aborted, nothing done.\n"));
}

TEST_F(RestoreCommand, ALineThatIsTooLongIsNotCut) {
    add_history();
    std::string files;
    // With client and the bootstrap that selected() adds, 28 files make 30 arguments, one more
    // than allowed.
    for (int i = 0; i < 28; i++) files += " file=/etc/a";
    EXPECT_EQ(selected("client=alpha" + files), "");
    EXPECT_THAT(shown_, HasSubstr("Too many arguments: a command takes at most 29.\n"));
    // Skips the first file. 27 files, the client and the bootstrap make exactly 29, and a name
    // given many times is restored once.
    EXPECT_EQ(selected("client=alpha" + files.substr(files.find("file=/etc/a ") + 11)), "3:1");
}

TEST_F(RestoreCommand, AnOperatorWhoLeavesTheSelectionRestoresNothing) {
    add_history();
    // Everything is marked and "yes" is given, but "done" is not, so the selection was never
    // finished.
    run_for_nobody("restore client=alpha jobid=1 all yes");
    EXPECT_EQ(sql("SELECT COUNT(*) FROM Job WHERE Type='R'"), "0\n");
}

TEST_F(RestoreCommand, TextsReachTheJobAsTheyAre) {
    add_history();
    selected("client=alpha jobid=1 all done where=\"/tmp/a b\\c\" restoreclient=beta replace=never storage=Spare");
    EXPECT_THAT(shown_, AllOf(HasSubstr("Where:           /tmp/a b\\c\nReplace:         never\n"),
                              HasSubstr("Restore Client:  beta\nStorage:         Spare\n"),
                              HasSubstr("Warning Storage is overridden by \"Spare\" on the command line.\n")));
    // Both arguments become one expression: the first part replaces /etc with nothing, the second
    // puts /tmp at the beginning.
    selected("client=alpha jobid=1 all done strip_prefix=/etc add_prefix=/tmp");
    EXPECT_THAT(shown_, HasSubstr("RegexWhere:      !/etc!!i,!^!/tmp!\n"));
}

TEST_F(RestoreCommand, AProgramIsLedThroughADialogue) {
    add_history();
    // The answers go in a fixed order: the tree is closed with "done", then come job name, backup
    // client, restore client, where and replace, with the plugin option last. One answer too many
    // or too few would shift all that follow.
    auto restore = [this](const std::string& where, const std::string& replace = "never") {
        return type("filerestore jobid=1",
                    {"mark etc", "done", "tonight", "alpha", "beta", where, replace, "", "", "*", "a=b"});
    };
    // The wrong replace option is refused only when the job is to be run, so the earlier steps
    // still report ok. The 4 files are /etc/ with a, b and c.
    EXPECT_THAT(restore("/tmp/a b", "sometimes"),
                AllOf(HasSubstr("build tree ok\n"), HasSubstr("jobresname ok\nbackupclient:backupclient ok\n"),
                      HasSubstr("pluginoption ok\n"), HasSubstr("\n4 files selected to be restored.\n"),
                      HasSubstr("Invalid replace option: sometimes\nJob not run.\n")));
    EXPECT_THAT(restore(std::string(512, '/')), HasSubstr("where is too long.\nwhere failed\n"));
    EXPECT_THAT(type("filerestore jobid=1", {"done", ""}), HasSubstr("jobresname failed\n"));
    for (const char* command : {"filerestore", "filerestore jobid", "filerestore jobid=77", "filerestore jobid=x"}) {
        EXPECT_THAT(type(command), testing::EndsWith("build tree failed\n")) << command;
    }
    const std::string item = "orarestore restoreclient=beta backupclient=alpha include=";
    EXPECT_THAT(type(item + "/none"),
                AllOf(HasSubstr("No database record found for: /none\n"), testing::EndsWith("failed orarestore\n")));
    EXPECT_EQ(sql("SELECT COUNT(*) FROM Job WHERE Type='R'"), "0\n");

    // The history uses JobIds 1 to 5, so the first job queued is 6. It also shows that the refused
    // attempts took no id.
    EXPECT_THAT(restore("/tmp/a b"), HasSubstr("Job queued. JobId=6\n"));
    EXPECT_THAT(type(item + "/etc/a"), testing::EndsWith("Job queued. JobId=7\nok orarestore\n"));
    // An empty where is an answer and replaces the /tmp/restored of job Back.
    EXPECT_THAT(restore(""), HasSubstr("Job queued. JobId=8\n"));
    EXPECT_STREQ(dir(JcrRef(get_jcr_by_id(8)).get())->where, "") << "it leads back to where the files were";
    type("cancel yes all");
    // ClientId 2 is beta: the record has the client that receives the files, not alpha, whose
    // backup is read.
    EXPECT_EQ(sql("SELECT SUBSTRING_INDEX(Job, '.', 1), ClientId FROM Job WHERE Type='R'"),
              "tonight\t2\noracle_restore\t2\ntonight\t2\n");
}

TEST_F(RestoreCommand, AccessListsHoldOnEveryRoad) {
    add_history();
    add_job(6, 'F', 10, {{"/secret", 1}}, 1, "Name='Payroll'");
    add_job(7, 'I', 11, {{"/etc/a", 1}});
    sql("CREATE TABLE b21 (JobId INT, FileIndex INT); "
        "INSERT INTO b21 VALUES (6, 1)");
    std::string list = file_.folder + "/list"; // in the working directory, but no upload
    std::ofstream(list) << "/etc/a\n";
    std::ofstream(list + ".tmp") << "/etc/a\n";
    ua_->console_res = reinterpret_cast<CONSOLE*>(GetResWithName(R_CONSOLE, "limited"));
    auto restore = [this](const std::string& arguments) { return type("restore client=alpha " + arguments, {"no"}); };
    // Whether job 6 is reached by its id, a file name, a table or a directory, it is refused with
    // the same message and no job is offered.
    for (const char* road :
         {"jobid=6 all done", "file=/secret", "jobid=6 file=/secret", "file=?b21", "jobid=6 directory=/"}) {
        EXPECT_THAT(restore(road),
                    AllOf(HasSubstr("Access to JobId=6 (Job \"Payroll\") not authorized. Not selected.\n"),
                          Not(HasSubstr("OK to run?"))))
            << road;
    }
    // Both jobs are called Nightly, which the console may use. Job 8 is refused for its client and
    // job 9 for its file set.
    add_job(8, 'F', 12, {{"/of_beta", 1}}, 1, "ClientId=2");
    add_job(9, 'F', 13, {{"/home", 1}}, 1, "FileSetId=2");
    for (const char* road : {"jobid=8 all done", "jobid=9 all done", "file=/home", "jobid=9 directory=/"}) {
        EXPECT_THAT(restore(road), AllOf(HasSubstr(" (Job \"Nightly\") not authorized. Not selected.\n"),
                                         Not(HasSubstr("OK to run?"))))
            << road;
    }
    // Of another one's base job the session gets what its own job has taken over.
    add_job(10, 'B', 14, {{"/common", 1}, {"/salaries", 2}}, 1, "Name='Payroll'");
    add_job(11, 'F', 15, {{"/own", 1}}, 1, "HasBase=1");
    sql("INSERT INTO BaseFiles (BaseJobId, JobId, FileId, FileIndex) SELECT 10, 11, FileId, 1 FROM File WHERE JobId=10 "
        "AND FileIndex=1; CREATE TABLE b22 (JobId INT, FileIndex INT); INSERT INTO b22 VALUES (10, 1), (10, 2)");
    // The table asks for both files of base job 10. Job 11 has taken over only /common, so
    // /salaries doesn't come and one file is left.
    EXPECT_THAT(restore("jobid=11 file=?b22"), HasSubstr("\n1 file selected to be restored.\n"));
    // Without this, job 11 would be the newest Full and the checks below would see another
    // history.
    sql("DELETE FROM Job WHERE JobId IN (10,11); DELETE FROM File WHERE JobId IN (10,11)");
    EXPECT_THAT(type("restore client=alpha", {"2", "home", "13"}), Not(HasSubstr("/home")));
    EXPECT_THAT(restore("file=/secret file=/etc/b"),
                HasSubstr("1 of the files that you have chosen can't be restored: /secret\n"));
    // The refused job 6 drops out and the five files of job 1 stay.
    EXPECT_THAT(restore("jobid=1,6 all done"), HasSubstr("\n5 files selected to be restored.\n"));
    // Job 6 is a newer Full but belongs to Payroll, so the state is built on job 1 instead.
    EXPECT_THAT(restore("select all done"), HasSubstr("You have selected the following JobIds: 1,3,4,5,7\n"));
    EXPECT_THAT(type("restore client=alpha all done", {"12", "7", "no"}), Not(HasSubstr("OK to run?")));
    // Both files have the same content and lie in the same folder. Only the one with the ending
    // .tmp may be read by this console.
    EXPECT_THAT(restore("file=<" + list), HasSubstr("Cannot open file " + list + ": ERR=Permission denied"));
    EXPECT_THAT(restore("file=<" + list + ".tmp"), HasSubstr("\n1 file selected to be restored.\n"));
    EXPECT_THAT(restore("jobid=1 all done where=/etc"), HasSubstr("\"where\" specification not authorized.\n"));
    EXPECT_THAT(type("filerestore jobid=1",
                     {"mark etc", "done", "x", "alpha", "alpha", "/tmp/mine", "never", "id", "", "*", ""}),
                HasSubstr("No authorization for commands on the client.\n"));
    EXPECT_THAT(restore("jobid=1 all done bootstrap=" + list),
                HasSubstr("\"bootstrap\" specification not authorized.\n"));
    EXPECT_THAT(restore("select fileset=Home"), HasSubstr("No authorization. FileSet \"Home\".\n"));
    EXPECT_THAT(type("restore client=alpha", {"1"}), HasSubstr("SQL query not authorized.\n"));
    ua_->console_res = nullptr;
}

} // namespace
