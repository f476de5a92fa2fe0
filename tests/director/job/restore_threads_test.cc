// Restores through the whole director: from several storage daemons, for old and new clients, from a cloud, and with
// everything that the daemons may do to them.
#include "daemons_fixture.h"

#include <filesystem>
#include <fstream>

#include "director/job/restore_check.h"
#include "findlib/attribs.h"

using testing::AnyOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Runs restore jobs through the director against scripted daemons, two for storage and one client.
// The Restore constructor ties read() to both storage daemons and write() to the client; restore()
// writes the bootstrap file, starts a job and waits for the daemons. What these were told gathers
// in the sent_to_ lists, which the tests compare along with the Job row and the job's messages.
// What they say back comes from members such as sent_files and client_end, which must be set
// before restore() and keep their values for the test's next restore. The event daemons->sent
// makes a storage daemon wait for the client's data.
void invalidate_schedules() {}

namespace {

using Lines = std::vector<std::string>;

// The options of this Job turn up in the restore command that the client gets. Its Regex Where
// counts while the jcr has no path of its own: with jcr->where set the command says where=,
// without it regexwhere=.
constexpr char JOBS[] = R"(
Job { Name = Restore; Type = Restore; JobDefs = Common; AgentType = file_system; Client = scripted; Storage = Scripted
  Plugin Options = own
  Regex Where = "!/home!/old!"; Prefix Links = yes }
)";

class Restore : public DaemonsTest {
protected:
    Restore() : DaemonsTest(JOBS) {
        daemons->storage.script = [this](Talk& talk) { read(talk, sent_to_storage); };
        daemons->other.script = [this](Talk& talk) { read(talk, sent_to_other); };
        daemons->file.script = [this](Talk& talk) { write(talk); };
    }

    // Plays a storage daemon from the JobId to the end of its part. The lists that it gets go into
    // `lines`, without the "<-1>" that closes each. The names given to pass() and answer() are
    // also the steps at which all_phases() lets a daemon fail, so a change here has to be made
    // there too.
    void read(Talk& talk, Lines& lines) {
        talk.answer("JobId=", "3000 OK Job SDid=5 SDtime=6 Authorization=K-E-Y\n");
        std::string next = talk.receive();
        // One list comes for each job that is read from the bucket, so a restore that also needs a
        // base job sends two of them. Each wants its own OK before the director goes on.
        while (next.starts_with("cloudflist")) {
            for (; next != "<-1>"; next = talk.receive()) lines.push_back(next);
            talk.send("3000 OK cloudflist\n");
            next = talk.receive();
        }
        // Two "<-1>" end the request for devices, and the first may already be in `next`. Awaiting
        // it regardless would swallow the second, and the answer below would wait for a third.
        if (next != "<-1>") talk.await("<-1>");
        talk.answer("<-1>", "3000 OK use device device=Disk1\n");
        next = talk.receive();
        // A restore from a bucket sends names in place of a bootstrap, so this block is passed
        // over then. The word "bootstrap" itself is kept as the first line of the list.
        if (next.starts_with("bootstrap")) {
            for (; next != "<-1>"; next = talk.receive()) lines.push_back(next);
            talk.pass("bootstrap");
            talk.send("3000 OK bootstrap\n");
            next = talk.receive();
        }
        EXPECT_EQ(next, "run");
        talk.pass("run");
        talk.send("3010 Job x start\n");
        // The client sets this when it has come to its data. Without the wait the storage daemon
        // could report its end before the client had even been given the restore command.
        EXPECT_TRUE(daemons->sent.wait());
        talk.pass("end");
        // An entry "1-4,6" becomes one line that ends in FileIndex=1-4,6. An entry that is the
        // empty string still sends a line, which says that no file was sent, whereas an empty list
        // sends no line, as from a daemon that doesn't report its files.
        for (const std::string& indexes : sent_files) {
            talk.send("Progress Job=x sent VolSessionId=5 VolSessionTime=6 FileIndex=" + indexes + "\n");
        }
        for (const std::string& line : more_progress) talk.send("Progress Job=x " + line + "\n");
        talk.send(storage_end);
        talk.await("<");
    }

    // Plays the client: for each storage daemon it gets a storage line and then a restore command,
    // until "endrestore" comes. A line that doesn't begin with "storage" is answered as a restore
    // command.
    void write(Talk& talk) {
        // The welcome decides how the client behaves. With "Hello 1" it takes one restore command
        // and then reports its end, without waiting for "endrestore".
        bool several = daemons->file.welcome != "2000 OK Hello 1\n";
        auto note = [&](std::string line) {
            size_t port = line.find("port=");
            if (port != line.npos) line.erase(port, line.find(' ', port) - port + 1);
            sent_to_client.push_back(line);
        };
        talk.answer("JobId=", "2000 OK Job 1.2 (today) linux\n");
        for (std::string line = talk.receive(); line != "endrestore"; line = talk.receive()) {
            note(line);
            if (line.starts_with("storage")) {
                // The event may still be set from the part of the storage daemon before. It is
                // cleared before the OK goes out, so that read() waits for the data of this part.
                daemons->sent.set(false);
                talk.pass("storage");
                talk.send("2000 OK storage\n");
                continue;
            }
            talk.pass("restore");
            talk.send("2000 OK restore\n");
            talk.pass("data");
            daemons->sent.set();
            if (!several) break;
            talk.send("2000 OK storage end\n");
        }
        talk.pass("end");
        talk.send(client_end);
        // These words follow the line that reports the client's end, so a message in them reaches
        // the director when it already has the final status.
        if (!last_words.empty()) talk.send(last_words);
        talk.signal(BNET_TERMINATE);
    }

    // Restores with this bootstrap file, which the job is to delete. `meanwhile` runs beside the job.
    using Step = std::function<void(DirJcr*)>;
    static void nothing(DirJcr*) {}
    // `prepare` gets the finished jcr before the job starts, `meanwhile` gets it after run_job()
    // has started the job. The JobId is given back because the jcr is gone by then. The lists of
    // what was sent may be read after this returns, since wait_for_daemons() has seen the threads
    // that fill them to their end.
    uint32_t restore(const std::string& bootstrap, Step prepare = nothing, Step meanwhile = nothing) {
        begin();
        for (Lines* lines : {&sent_to_storage, &sent_to_other, &sent_to_client}) lines->clear();
        std::ofstream(path()) << bootstrap;
        DirJcr* jcr = new_job("Restore");
        jcr->RestoreBootstrap = get_pool_memory(PM_FNAME);
        pm_strcpy(jcr->RestoreBootstrap, path().c_str());
        jcr->unlink_bsr = true;
        // This number appears as "Files Expected: 10", and as files=10 in the command for a new
        // client. A client that reports 9 falls short of it.
        jcr->ExpectedFiles = 10;
        prepare(jcr);
        uint32_t JobId = run_job(jcr);
        meanwhile(jcr);
        // Freed only after `meanwhile`, which still works with the jcr and may cancel the job
        // through it.
        free_jcr(jcr);
        wait_for_daemons();
        // Holds for failed and cancelled restores as well. A `prepare` that clears unlink_bsr has
        // to see to it that the file is removed some other way.
        EXPECT_FALSE(std::filesystem::exists(path()));
        return JobId;
    }
    std::string path() const { return file_.folder + "/restore.bsr"; }
    // A daemon and the step of its conversation at which a fault is to strike. The step is the
    // text that read() or write() hands to the Talk.
    struct Phase {
        ScriptedDaemon* daemon;
        std::string at;
    };
    // Gives 15 phases, five for the client and five for each storage daemon, in the order of their
    // conversations.
    std::vector<Phase> all_phases() {
        std::vector<Phase> phases;
        for (const char* at : {"JobId=", "storage", "restore", "data", "end"}) phases.push_back({&daemons->file, at});
        for (auto* daemon : {&daemons->storage, &daemons->other}) {
            for (const char* at : {"JobId=", "<-1>", "bootstrap", "run", "end"}) phases.push_back({daemon, at});
        }
        return phases;
    }
    testing::Message describe(const Phase& phase) {
        return testing::Message() << (phase.daemon == &daemons->file      ? "file"
                                      : phase.daemon == &daemons->storage ? "first storage"
                                                                          : "second storage")
                                  << " daemon at " << phase.at;
    }
    // Gives the status and whether the job has an end time, as in "T\t1\n". A comparison with it
    // therefore also fails when the job was left without an end in the catalog.
    std::string row(uint32_t JobId) {
        return sql("SELECT JobStatus,EndTime IS NOT NULL FROM Job WHERE JobId=" + std::to_string(JobId));
    }

    Lines sent_to_storage, sent_to_other, sent_to_client;
    Lines sent_files; // as the storage daemon tells them; older ones don't
    Lines more_progress;
    std::string last_words;
    // The status is the code of a letter: 84 is T and 69 is E. Files and bytes differ from those
    // in client_end on purpose: the messages have to show 10 files and 4,000 bytes, which are the
    // client's numbers.
    std::string storage_end = "3099 Job x end JobStatus=84 JobFiles=9 JobBytes=4100 JobErrors=0\n";
    std::string client_end =
        "2800 End Job TermCode=84 JobFiles=10 ReadBytes=0 JobBytes=4000 Errors=0 VSS=0 Encrypt=0\n";
};

// Four volumes on three storages, but two daemons: Alias is served by the same daemon as Scripted.
// So the first two volumes make one part and the last two another.
constexpr char SEVERAL[] = "Storage=\"Scripted\"\nVolume=\"Vol1\"\nStorage=\"Alias\"\nVolume=\"Vol2\"\n"
                           "Storage=\"Other\"\nVolume=\"Vol3\"\nStorage=\"Other\"\nVolume=\"Vol4\"\n";
// The blank in "/tmp/a b" travels as the byte 1, because blanks separate the fields of the
// command.
constexpr char WHERE[] = "restore replace=a prelinks=1 pluginoptions=own where=/tmp/a\1"
                         "b\n";

// The same bootstrap goes to three kinds of client, told apart by their welcome. A client that
// knows several storage daemons gets a storage line and a restore command for each of the two
// parts.
TEST_F(Restore, EachStorageDaemonGetsItsPart) {
    auto to_folder = [](DirJcr* jcr) { jcr->where = bstrdup("/tmp/a b"); };
    uint32_t JobId = restore(SEVERAL, to_folder);
    EXPECT_EQ(row(JobId), "T\t1\n") << told();
    EXPECT_THAT(sent_to_storage, ElementsAre("bootstrap\n", "Storage=\"Scripted\"\n", "Volume=\"Vol1\"\n",
                                             "Storage=\"Alias\"\n", "Volume=\"Vol2\"\n"));
    EXPECT_THAT(sent_to_other, ElementsAre("bootstrap\n", "Storage=\"Other\"\n", "Volume=\"Vol3\"\n",
                                           "Storage=\"Other\"\n", "Volume=\"Vol4\"\n"));
    std::string address = "storage address=127.0.0.1 ssl=0 Authorization=K-E-Y\n";
    EXPECT_THAT(sent_to_client, ElementsAre(address, WHERE, address, WHERE));
    EXPECT_THAT(told(), HasSubstr("Restore to the new path:/tmp/a b.\n"));
    EXPECT_THAT(told(), HasSubstr("  Files Expected: 10\n JobId 1:   Files Restored: 10\n"
                                  " JobId 1:   Bytes Restored: 4,000\n JobId 1:   Rate: "));
    EXPECT_THAT(told(), testing::EndsWith(" KB/s\n" // 0.0, unless a second has passed
                                          " JobId 1:   Client Server Errors: 0\n"
                                          " JobId 1:   Client Server termination status: OK\n"
                                          " JobId 1:   Device Server termination status: OK\n"
                                          " JobId 1:   Master Server termination status: Restore OK\n"));

    // An old client knows one storage daemon only; a new one wants to know how many files come. The Job's own rules
    // count when nothing else was asked for.
    daemons->file.welcome = "2000 OK Hello 1\n";
    EXPECT_EQ(row(restore(SEVERAL, to_folder)), "T\t1\n");
    // The word "bootstrap" and the eight lines of SEVERAL: for an old client the whole file goes
    // to the first daemon, undivided.
    EXPECT_EQ(sent_to_storage.size(), 9u);
    EXPECT_THAT(sent_to_client, ElementsAre(address, WHERE));
    daemons->file.welcome = "2000 OK Hello 7\n";
    // One file fewer than the job expects. As sent_files is empty here, no storage daemon says
    // what it sent, and the shortfall remains a warning with status T. The shorter number stays in
    // force for the rest of this test.
    client_end.replace(client_end.find("JobFiles=10"), 11, "JobFiles=9");
    EXPECT_EQ(row(restore("Volume=\"Vol1\"\n")), "T\t1\n");
    EXPECT_THAT(
        sent_to_client,
        ElementsAre(address, "restore files=10 replace=a prelinks=1 pluginoptions=own regexwhere=!/home!/old!\n"));
    EXPECT_THAT(told(), HasSubstr("Master Server termination status: Restore OK -- warning file count mismatch\n"));

    // Which jobs a file reads that somebody has named, in place of the one that was made for his choice.
    sql("INSERT INTO Job (JobId,Job,Name,Type,Level,JobStatus,VolSessionId,VolSessionTime) VALUES "
        "(901,'a','a','B','F','T',5,6),(902,'b','b','B','F','T',6,6)");
    // Job 902 is set beforehand, though the bootstrap below names session 5 at time 6, which is
    // job 901. The file is kept by the job, as it belongs to somebody.
    auto other_file = [](DirJcr* jcr) {
        jcr->unlink_bsr = false;
        pm_strcpy(jcr->JobIds = get_pool_memory(PM_MESSAGE), "902");
    };
    // The keywords come in other cases and with blanks around the equals sign, and still have to
    // be understood.
    restore("volume=Vol1\nvolsessionid = 5\nVolSessionTime =6\n", other_file, [this](DirJcr* jcr) {
        while (jcr->getJobStatus() != JS_TERMINATED) bmicrosleep(0, 1000);
        // Checked after the job has ended but before its jcr is freed. The 902 from before must
        // have given way to what the sessions in the file say.
        EXPECT_STREQ(jcr->JobIds, "901");
        std::filesystem::remove(path());
    });

    auto from_cloud = [](DirJcr* jcr) {
        jcr->BackupLocation = LOCATION_OSS;
        USTORE cloud;
        cloud.store = reinterpret_cast<STORE*>(GetResWithName(R_STORAGE, "Cloud"));
        set_rstorage(jcr, &cloud);
    };
    EXPECT_EQ(row(restore("/etc/a\n/etc/b c\n", from_cloud)), "T\t1\n");
    // With no cloud job set in the jcr the numbers are 0 and the names are passed on as they were
    // chosen, a blank within a name included. No bootstrap follows.
    EXPECT_THAT(sent_to_storage,
                ElementsAre("cloudflist VolSessionId=0 VolSessionTime=0 jobid=0 ", "/etc/a", "/etc/b c"));
}

// Ten files of one backup. At each step from the choice to the client something may get lost.
TEST_F(Restore, EndsWellOnlyWhenAllThatWasChosenHasCome) {
    sql("INSERT INTO Job (JobId,Job,Name,Type,Level,JobStatus,VolSessionId,VolSessionTime) "
        "VALUES (900,'b','b','B','F','T',5,6),(901,'base','base','B','B','T',4,6);"
        "INSERT INTO Path (PathId,Path) VALUES (101,'/etc/'),(102,'/home/'),(103,'/home/x/')");
    // File n has the index n and the name n. 1 to 3 lie in /etc/, 4 to 7 in /home/ and 8 to 11 in
    // /home/x/, so index 5 is /home/5. The first ten belong to job 900, the eleventh to the base
    // job 901.
    for (int i = 1; i <= 11; i++) {
        const std::string id = std::to_string(i);
        const std::string name = std::to_string(100 + i), path = i < 4 ? "101" : i < 8 ? "102" : "103";
        sql("INSERT INTO Filename (FilenameId,Name) VALUES (" + name + ",'" + id + "');" +
            "INSERT INTO File (FileId,JobId,FileIndex,PathId,FilenameId,LStat) VALUES (" + id + "," +
            (i < 11 ? "900," : "901,") + id + "," + path + "," + name + ",'')");
    }
    // Without a Count the bootstrap doesn't say how many files were chosen, so nothing can be
    // called missing. `counted` adds the number.
    const std::string block = "Volume=\"Vol1\"\nVolSessionId=5\nVolSessionTime=6\nFileIndex=1-6\nFileIndex=7-10\n";
    const std::string counted = block + "Count=10\n";
    auto on_disk = [](DirJcr*) {};
    // The three cloud numbers name backup 900, so that the names chosen can be looked up in the
    // catalog and compared with the indexes that the storage daemon reports.
    auto in_bucket = [](DirJcr* jcr) {
        jcr->BackupLocation = LOCATION_OSS;
        jcr->CloudJobId = 900;
        jcr->CloudVolSessionId = 5;
        jcr->CloudVolSessionTime = 6;
        USTORE cloud;
        cloud.store = reinterpret_cast<STORE*>(GetResWithName(R_STORAGE, "Cloud"));
        set_rstorage(jcr, &cloud);
    };
    // Stands for a name that was chosen but found in no backup. It has to spoil the end even
    // though all ten files come.
    auto asked_in_vain = [](DirJcr* jcr) { restore_check(jcr).lost.add("/nowhere"); };
    const std::string error = "Jmsg Job=x type=4 level=0 a plug-in couldn't finish\n";
    // `sent` is what the storage daemon reports and `taken` what the client counts; either may
    // fall short. Sending 1-4,6-9 leaves out 5 and 10, hence /home/5 and /home/x/10. Where ten are
    // missing, five are named and the rest is "and 5 more". Choosing /home/ and /etc/1 makes 7 + 1
    // = 8 files. A FileRegex lets fewer files come than Count says, so there the number isn't held
    // against the job.
    const struct {
        const char* what;
        std::string bootstrap;
        Step prepare;
        Lines sent;
        int taken; // by the client
        std::string last_words;
        const char *status, *told;
    } cases[] = {
        {"all", counted, on_disk, {"1-4,6", "5,7-10"}, 10, "", "T", "Restore OK\n"},
        {"lost by the storage daemon",
         counted,
         on_disk,
         {"1-4,6-9"},
         8,
         "",
         "E",
         "2 of the files that were to be "
         "restored are missing: /home/5, /home/x/10\n"},
        {"nothing sent",
         counted,
         on_disk,
         {""},
         0,
         "",
         "E",
         "missing: /etc/1, /etc/2, /etc/3, /home/4, /home/5 and 5 more\n"},
        {"lost by the client",
         counted,
         on_disk,
         {"1-10"},
         9,
         "",
         "E",
         "restored only 9 of the 10 files that it got.\n"},
        {"chosen by name", block + "FileRegex=x\nCount=10\n", on_disk, {"8-10"}, 3, "", "T", "Restore OK\n"},
        {"a file of a person's own", block, on_disk, {"1-3"}, 3, "", "T", "Restore OK\n"},
        {"in no backup", counted, asked_in_vain, {"1-10"}, 10, "", "E", "missing: /nowhere\n"},
        {"told last", counted, on_disk, {"1-10"}, 10, error, "E", "a plug-in couldn't finish\n"},
        {"bucket: all", "/\n", in_bucket, {"1-10"}, 10, "", "T", "Restore OK\n"},
        {"bucket: an object is gone", "/\n", in_bucket, {"1-8,10"}, 9, "", "E", "missing: /home/x/9\n"},
        {"bucket: a folder", "/home/\n/etc/1\n", in_bucket, {"1,4-10"}, 8, "", "T", "Restore OK\n"},
        {"bucket: not all of a folder", "/home/\n/etc/1\n", in_bucket, {"1,4,6-10"}, 7, "", "E", "missing: /home/5\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        sent_files = c.sent;
        last_words = c.last_words;
        client_end = "2800 End Job TermCode=84 JobFiles=" + std::to_string(c.taken) +
                     " ReadBytes=0 JobBytes=4000 Errors=0 VSS=0 Encrypt=0\n";
        EXPECT_EQ(row(restore(c.bootstrap, c.prepare)), c.status + std::string("\t1\n"));
        EXPECT_THAT(told(), HasSubstr(c.told));
    }
    // From here on backup 900 also contains file 11, whose data lie in the base job. The storage
    // daemon still reports ten, so /home/x/11 is missing.
    sql("INSERT INTO BaseFiles (BaseJobId,JobId,FileId,FileIndex) VALUES (901,900,11,11)");
    sent_files = {"1-10"};
    EXPECT_EQ(row(restore("/\n", in_bucket)), "E\t1\n");
    EXPECT_THAT(told(), HasSubstr("missing: /home/x/11\n"));

    // What lies in a base job of the same kind of bucket is read from there.
    sql("UPDATE Job SET BackupLocation=2 WHERE JobId IN (900,901)");
    // The eleventh file is reported under the base job's session, 4 at time 6. Under session 5 the
    // index 11 would belong to the other job.
    more_progress = {"sent VolSessionId=4 VolSessionTime=6 FileIndex=11"};
    client_end = "2800 End Job TermCode=84 JobFiles=11 ReadBytes=0 JobBytes=4000 Errors=0 VSS=0 Encrypt=0\n";
    EXPECT_EQ(row(restore("/\n", in_bucket)), "T\t1\n") << told();
    // The base job's list comes first and names only the file that is needed from it, while the
    // backup's own list keeps the folder as it was chosen.
    EXPECT_THAT(sent_to_storage, ElementsAre("cloudflist VolSessionId=4 VolSessionTime=6 jobid=901 ", "/home/x/11",
                                             "cloudflist VolSessionId=5 VolSessionTime=6 jobid=900 ", "/"));
    // Index 11 is still reported through more_progress, so both chosen files arrive. The client
    // goes on saying 11, more than the two that it got, which does no harm.
    sent_files = {"1"};
    EXPECT_EQ(row(restore("/home/x/11\n/etc/1\n", in_bucket)), "T\t1\n") << told();
    EXPECT_THAT(sent_to_storage, ElementsAre("cloudflist VolSessionId=4 VolSessionTime=6 jobid=901 ", "/home/x/11",
                                             "cloudflist VolSessionId=5 VolSessionTime=6 jobid=900 ", "/etc/1"));

    // So is a folder, without what else that job has below it.
    sql("INSERT INTO Filename (FilenameId,Name) VALUES (900,''); UPDATE File SET FilenameId=900 WHERE FileId=11");
    // Ends with E because the storage daemon reports just index 1 besides the 11, and files 4 to
    // 10 of /home/ don't come.
    EXPECT_EQ(row(restore("/home/\n", in_bucket)), "E\t1\n");
    // File 11 now has an empty name, so it is the folder /home/x/ itself. The second slash asks
    // for that folder alone; "/home/x/" would ask for what lies below it too.
    EXPECT_THAT(sent_to_storage, ElementsAre("cloudflist VolSessionId=4 VolSessionTime=6 jobid=901 ", "/home/x//",
                                             "cloudflist VolSessionId=5 VolSessionTime=6 jobid=900 ", "/home/"));

    // Two came without a digest, and one of them had one.
    sql("UPDATE File SET MD5='digest' WHERE FileId=3");
    sent_files = {"1-10"};
    // Files 2 and 3 are reported as bare. File 2 has no digest in the catalog either, so only
    // /etc/3 counts as restored in part.
    more_progress.push_back("bare VolSessionId=5 VolSessionTime=6 FileIndex=2-3");
    EXPECT_EQ(row(restore("/\n", in_bucket)), "E\t1\n");
    EXPECT_THAT(told(), HasSubstr("only a part of 1 of the restored files: /etc/3\n"));

    // Names in a bucket may be too long to begin with their folder's.
    const std::string folder = "/" + std::string(950, 'f') + "/";
    sql("INSERT INTO Path (PathId,Path) VALUES (104,'" + folder + "'); UPDATE File SET PathId=104 WHERE FileId=1");
    sent_files = {"1"};
    more_progress.clear();
    EXPECT_EQ(row(restore(folder + "\n", in_bucket)), "T\t1\n") << told();
    // The folder was chosen, but its name has 952 characters, so the file in it is asked for by
    // its own full name.
    EXPECT_THAT(sent_to_storage, ElementsAre("cloudflist VolSessionId=5 VolSessionTime=6 jobid=900 ", folder + "1"));

    // A hard link comes with the data that were saved under another name.
    struct stat status = {};
    char attributes[STAT_PACKET_SIZE];
    // Makes files 5 and 8 links to index 4, which is /home/4. Restoring /home/x/8 then needs
    // /home/4 too, but not file 5, which nobody chose.
    encode_stat(attributes, &status, sizeof(status), 4, 2);
    sql("UPDATE File SET LStat='" + std::string(attributes) + "' WHERE FileId IN (5,8)");
    sent_files = {"4,8"};
    EXPECT_EQ(row(restore("/home/x/8\n", in_bucket)), "T\t1\n") << told();
    EXPECT_THAT(sent_to_storage,
                ElementsAre("cloudflist VolSessionId=5 VolSessionTime=6 jobid=900 ", "/home/x/8", "/home/4"));
    // The client is told that /home/x/8 belongs to index 4 of session 5 at time 6. The length 18
    // is given because the text contains zero bytes. The last "0" is a literal of its own, since
    // "\00" would be read as a single zero byte.
    EXPECT_THAT(sent_to_client, testing::Contains(std::string("5 6 4\0\0/home/x/8\0"
                                                              "0",
                                                              18)));

    // When their names have been pruned, their number is left.
    sql("DELETE FROM File WHERE JobId=900; DELETE FROM BaseFiles; UPDATE Job SET JobFiles=11 WHERE JobId=900;"
        "INSERT INTO RestoreObject (ObjectName,RestoreObject,PluginName,JobId,FileIndex) VALUES ('','','',900,11)");
    // The job counts 11 files, one of which is the restore object, so 10 are expected for "/". How
    // many lie below /etc/ can't be told without names: one that comes is enough there, and none
    // is a loss.
    const struct {
        const char *chosen, *sent, *status;
    } nameless[] = {
        {"/", "1-10", "T"}, {"/", "1-4,6-10", "E"}, {"/", "", "E"}, {"/etc/", "1", "T"}, {"/etc/", "", "E"}};
    for (const auto& c : nameless) {
        sent_files = {c.sent};
        EXPECT_EQ(row(restore(c.chosen + std::string("\n"), in_bucket)), c.status + std::string("\t1\n"))
            << c.chosen << c.sent;
    }
    EXPECT_THAT(told(), HasSubstr("1 of the files that were to be restored are missing: the catalog doesn't have their "
                                  "names any more\n"));
    // File 99 has no row in File, so the name of this base file can't be found, and the restore
    // must not end well although all ten others come.
    sql("INSERT INTO BaseFiles (BaseJobId,JobId,FileId,FileIndex) VALUES (901,900,99,11)");
    sent_files = {"1-10"};
    EXPECT_EQ(row(restore("/\n", in_bucket)), "E\t1\n") << "what lies in a base job can't be named either";
}

// Lets each daemon fail at each step, first by refusing and then by going away. With the three
// client steps and three of each storage daemon that can be refused, and all 15 for going away,
// that makes 24 restores.
TEST_F(Restore, NoFailureOfADaemonEndsWell) {
    for (Fault fault : {Fault::refuse, Fault::vanish}) {
        for (const Phase& phase : all_phases()) {
            bool ignored = phase.at == "run" || phase.at == "end" || phase.at == "data"; // nobody waits for an answer
            if (fault == Fault::refuse && ignored) continue;
            SCOPED_TRACE(describe(phase) << ", fault " << static_cast<int>(fault));
            uint32_t JobId = restore(SEVERAL, [&](DirJcr*) { phase.daemon->set_fault(fault, phase.at); });
            // Shows that the fault was really met, for the job might have failed earlier for
            // another reason. The exchange also clears the flag for the next round.
            EXPECT_TRUE(phase.daemon->reached.exchange(false));
            EXPECT_THAT(row(JobId), AnyOf("E\t1\n", "f\t1\n"));
            EXPECT_THAT(told(), HasSubstr("Master Server termination status: *** Restore Error ***\n"));
            EXPECT_THAT(told(), Not(HasSubstr("Restore OK")));
        }
    }
}

TEST_F(Restore, AStorageDaemonWithErrorsKeepsNothingOfTheNextOneBack) {
    // The first "84" in the line is the status, so only that changes. Both storage daemons now
    // report an error.
    storage_end.replace(storage_end.find("84"), 2, "69");
    EXPECT_EQ(row(restore(SEVERAL)), "E\t1\n");
    // The word "bootstrap" and the four lines for Other: the second daemon got its whole part
    // although the first had ended with an error.
    EXPECT_EQ(sent_to_other.size(), 5u);
    EXPECT_THAT(told(), HasSubstr("Master Server termination status: *** Restore Error ***\n"));
}

TEST_F(Restore, ACancelledOneEndsWhateverItsDaemonsDo) {
    for (const Phase& phase : all_phases()) {
        if (phase.daemon == &daemons->file && phase.at == "JobId=") continue; // it would hang there in the cancel too
        SCOPED_TRACE(describe(phase));
        auto hang = [&](DirJcr*) { phase.daemon->set_fault(Fault::hang, phase.at); };
        auto cancel = [&](DirJcr* jcr) {
            // Waits up to about 20 seconds for the daemon to hang at this step. A cancel before
            // that would test some earlier step instead.
            for (int i = 0; i < 20000 && !phase.daemon->reached; i++) usleep(1000);
            EXPECT_TRUE(phase.daemon->reached.exchange(false));
            cancel_job(nullptr, jcr);
        };
        EXPECT_EQ(row(restore(SEVERAL, hang, cancel)), "A\t1\n");
    }
}

// A second jcr, which never runs, takes the read slot of Other. The restore can then do its first
// part but has to wait for the second.
TEST_F(Restore, WaitsUntilTheNextStorageIsFree) {
    DirJcr* reader = new_job("Restore");
    USTORE other;
    other.store = reinterpret_cast<STORE*>(GetResWithName(R_STORAGE, "Other"));
    set_rstorage(reader, &other);
    for (bool cancelled : {true, false}) {
        ASSERT_TRUE(inc_read_store(reader));
        auto meanwhile = [&](DirJcr* jcr) {
            EXPECT_TRUE(daemons->sent.wait());
            daemons->storage.wait(); // the first one has ended its part
            // The job must really be waiting for the storage before the slot is freed or the job
            // cancelled, or the test would pass without any waiting.
            for (int i = 0; i < 60000 && !jcr->is_JobStatus(JS_WAIT_SD); i++) usleep(1000);
            // The cast is needed because dec_read_store() gives nothing back, and both branches
            // must then be void.
            cancelled ? (void)cancel_job(nullptr, jcr) : dec_read_store(reader);
        };
        EXPECT_EQ(row(restore(
                      SEVERAL, [](DirJcr*) {}, meanwhile)),
                  cancelled ? "A\t1\n" : "T\t1\n")
            << told();
        // A job cancelled while it waits must not have sent anything to the second storage daemon.
        EXPECT_EQ(sent_to_other.empty(), cancelled);
        dec_read_store(reader);
    }
    free_jcr(reader);
}

// Three ways to have nothing to read: no bootstrap at all, one that names an unknown storage, and
// an empty one. Each ends with f, and restore() checks for the latter two that their file is
// deleted all the same.
TEST_F(Restore, WithoutABootstrapOrItsStorageThereIsNoRestore) {
    EXPECT_THAT(row(run("Restore")), "f\t1\n");
    EXPECT_THAT(told(), HasSubstr("Cannot restore without a bootstrap file.\nYou probably ran a restore job directly. "
                                  "All restore jobs must\nbe run using the restore command.\n"));
    EXPECT_THAT(row(restore("Storage=\"Gone\"\nVolume=\"Vol1\"\n")), "f\t1\n");
    EXPECT_THAT(told(), HasSubstr("Could not get storage resource 'Gone'.\n"));
    EXPECT_THAT(row(restore("")), "f\t1\n");
}

} // namespace
