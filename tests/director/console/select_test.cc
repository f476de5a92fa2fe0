// What a command works on: resources, records and running jobs that the arguments name or the operator picks, and the
// commands that make and delete records with them.
#include "console_fixture.h"

#include "director/console/purge/purge.h"
#include <chrono>

namespace {

using testing::HasSubstr;
using testing::Not;

// The names depend on each other: Near and Far share an address, First is the only job with
// Enabled = no, Back the only Restore job, and Firs is a job of its own as well as the beginning
// of First. The console limited sees one storage, one pool and one job. A resource added here can
// turn an automatic selection below into a list.
constexpr char resources[] = R"(
Storage { Name = Near; Address = one.example; Password = sdpw; Device = A; Media Type = File }
Storage { Name = Far; Address = one.example; Password = sdpw; Device = B; Media Type = Tape }
Storage { Name = Robot; Address = two.example; Password = sdpw; Device = C; Media Type = Tape; Autochanger = yes }
Pool { Name = Weekly; Pool Type = Backup; Recycle Pool = Old; Maximum Volumes = 5; Volume Retention = 3 days
  Label Format = "W-" }
Pool { Name = Old; Pool Type = Backup }
Job { Name = First; JobDefs = Common; Type = Backup; AgentType = file_system; Level = Full; Enabled = no }
Job { Name = Second; JobDefs = Common; Type = Backup; AgentType = file_system; Level = Full }
Job { Name = Back; JobDefs = Common; Type = Restore; AgentType = file_system }
Job { Name = Firs; JobDefs = Common; Type = Admin; AgentType = file_system }
Console { Name = limited; Password = x; Job ACL = Second; Storage ACL = Far; Pool ACL = Old; Client ACL = local
  Command ACL = *all*; Catalog ACL = *all* }
)";

class Selecting : public ConsoleTest {
protected:
    Selecting() : ConsoleTest(resources) {}

    // Puts the access lists of the console in force for every later call of the test, until
    // console_res is set back to nullptr.
    void limit() { ua_->console_res = reinterpret_cast<CONSOLE*>(GetResWithName(R_CONSOLE, "limited")); }

    // Runs `choose` as the command `line` would; returns its result and what the console showed.
    template<class Choose>
    std::string choosing(const std::string& line, const std::vector<std::string>& answers, Choose choose) {
        // A null result becomes "-", so one string tells both what was picked and what was shown:
        // "Far: " means Far without a word of output.
        std::string result;
        std::string shown = converse(answers, [&] {
            pm_strcpy(ua_->cmd, line.c_str());
            parse_ua_args(ua_);
            auto* resource = choose(ua_);
            result = resource ? resource->hdr.name : "-";
        });
        return result + ": " + shown;
    }

    // A job that seems to run.
    DirJcr* pretend(const char* job, uint32_t JobId) {
        // The caller owns the job and has to give it to free_jcr. Until then the commands find it
        // as a running one by its JobId or name.
        DirJcr* jcr = new_job(job);
        // Fills jcr->Job with a name that differs from the plain job name, which is why
        // "ujobid=First" finds nothing below.
        create_unique_job_name(jcr, job);
        jcr->JobId = JobId;
        USTORE storage;
        // JobId 7 writes to Far and any other to Near, so "mount jobid=7" has to come out as Far.
        storage.store = reinterpret_cast<STORE*>(GetResWithName(R_STORAGE, JobId == 7 ? "Far" : "Near"));
        set_wstorage(jcr, &storage);
        return jcr;
    }
};

TEST_F(Selecting, ResourcesByNameElseFromTheList) {
    auto storage = [](UAContext* ua) { return get_storage_resource(ua, false); };
    // The third argument lets a bare word count as a storage name, as the status command needs it.
    auto any_word = [](UAContext* ua) { return get_storage_resource(ua, true, true); };
    const std::string list = "The defined Storage resources are:\n";
    EXPECT_EQ(choosing("mount storage=Far", {}, storage), "Far: ");
    // An empty value counts as no name at all. The pattern starts with the colon that follows the
    // result, so nothing may be shown before the list.
    EXPECT_THAT(choosing("mount storage=", {"2"}, storage), HasSubstr(": " + list));
    // An unknown name is reported and then the list is offered all the same; the "." leaves it
    // without a choice, hence "-".
    EXPECT_THAT(choosing("mount sd=Further", {"."}, storage),
                HasSubstr("-: Storage resource \"Further\": not found\n" + list));
    // The words slots and scan are passed over, so Robot is the one name given.
    EXPECT_EQ(choosing("status slots Robot scan", {}, any_word), "Robot: ");
    EXPECT_EQ(choosing("status Robot Far", {}, any_word), "-: Storage name given twice.\n");
    // Two storages at one address are one daemon.
    EXPECT_THAT(choosing("status ?", {"."}, any_word), Not(HasSubstr(": Far\n")));
    // Zero, letters and a missing value all get the same message, which repeats the keyword but
    // not the value.
    for (const char* jobid : {"jobid=0", "jobid=abc", "jobid"}) {
        EXPECT_EQ(choosing(std::string("mount ") + jobid, {}, storage), "-: Expecting jobid=nn command, got: jobid\n");
    }
    EXPECT_EQ(choosing("mount jobid=7", {}, storage), "-: JobId 7 is not running.\n");
    // Unlike "storage=", an empty job name is not treated as absent: it is looked up and not
    // found.
    EXPECT_EQ(choosing("mount job=", {}, storage), "-: Job \"\" is not running.\n");
    DirJcr* job = pretend("Second", 7);
    EXPECT_EQ(choosing("mount jobid=7", {}, storage), "Far: ");
    // 4294967303 is 2^32 + 7. Cut to 32 bits it would be 7 and hit the job that runs, so the whole
    // number must be compared.
    EXPECT_EQ(choosing("mount jobid=4294967303", {}, storage), "-: JobId 4294967303 is not running.\n");
    EXPECT_EQ(choosing("mount job=Second", {}, storage), "Far: ");
    EXPECT_EQ(choosing(std::string("mount ujobid=") + job->Job, {}, storage), "Far: ");
    free_jcr(job);

    EXPECT_EQ(choosing("run restorejob=Back", {}, get_restore_job), "Back: ");
    EXPECT_EQ(choosing("run restorejob=Second", {}, get_restore_job),
              "-: Error: Restore Job resource \"Second\" does not exist.\nThere is only the Job \"Back\". Nothing "
              "done.\n")
        << "a wrong name doesn't stand for the only one there is";
    EXPECT_EQ(choosing("run", {}, get_restore_job), "Back: Automatically selected Job: Back\n");
    // With true the choice is among the jobs that can be enabled, which here is First alone.
    auto disabled = [](UAContext* ua) { return select_enable_disable_job_resource(ua, true); };
    EXPECT_EQ(choosing("enable", {}, disabled), "First: Automatically selected Job: First\n");

    // From here on lists hold only what the console may see. With one entry left it is taken
    // without a question, but only if no other name was given: Near exists, yet asking for it must
    // not yield Far.
    limit();
    EXPECT_EQ(choosing("mount", {}, storage), "Far: Automatically selected Storage: Far\n");
    EXPECT_EQ(choosing("mount storage=Near", {}, storage), "-: There is only the Storage \"Far\". Nothing done.\n");
    EXPECT_EQ(choosing("create pool=Weekly", {}, get_pool_resource),
              "-: There is only the Pool \"Old\". Nothing done.\n");
    EXPECT_EQ(choosing("run", {}, select_job_resource), "Second: Automatically selected Job: Second\n");
}

TEST_F(Selecting, ABatchSessionIsAskedNothing) {
    ua_->batch = true;
    // A single candidate needs no question, so it can be picked in batch mode too. With Weekly and
    // Old there would be a question, and the waiting answer "1" does not change the refusal.
    EXPECT_EQ(choosing("run", {"1"}, select_restore_job_resource), "Back: Automatically selected Job: Back\n");
    EXPECT_THAT(choosing("run", {"1"}, select_pool_resource), HasSubstr("Selection is not possible in batch mode.\n"));
}

TEST_F(Selecting, RunningJobs) {
    // The gap at JobId 6 is used by the range case below.
    DirJcr* running[] = {pretend("First", 5), pretend("Second", 7)};
    const std::string first = running[0]->Job;
    struct Case {
        const char* line;
        std::vector<std::string> answers;
        // What select_running_jobs returns: the number of jobs chosen, 0 for none, and -1 when the
        // operator answers no to "cancel all".
        int count;
        const char* ids;
        // Only a part of the output. An empty string matches anything, so such a case checks just
        // the count and the ids.
        std::string shown;
    };
    // The range 5-7 takes both jobs and warns about 6. 4294967303 would be 7 if cut to 32 bits.
    // "Sec" is enough for Second, but "Firs" is the full name of another job and so must not stand
    // for First. In the list, 3 is out of range and asked again, then "1-2" takes both. A "yes" in
    // the command line replaces the confirmation.
    const Case cases[] = {
        {"cancel jobid=7", {}, 1, "7", ""},
        {"cancel jobid=5-7", {}, 2, "5 7", "Warning Job JobId=6 is not running.\n"},
        {"cancel jobid=4294967303", {}, 0, "", "Warning Job JobId=4294967303 is not running.\n"},
        {"cancel jobid=x", {}, 0, "", "Input value is not an integer.\n"},
        {"cancel jobid", {}, 0, "", "No value given for \"jobid\".\n"},
        {"cancel job=Sec", {}, 1, "7", ""},
        {"cancel job=Firs", {}, 0, "", "Warning Job Firs is not running.\n"}, // and First is another one
        {"cancel job=", {}, 0, "", "Warning Job  is not running.\n"},
        {"cancel job=-Console-", {}, 0, "", "Warning Job -Console- is not running.\n"},
        {"cancel ujobid=First", {}, 0, "", "Warning Job First is not running.\n"},
        {"cancel jobid=all", {"yes"}, 2, "5 7", "Confirm cancel of 2 Jobs (yes/no): "},
        {"cancel all", {"yes"}, 2, "5 7", "Confirm cancel of 2 Jobs (yes/no): "},
        {"cancel all", {"no"}, -1, "", "Confirm cancel of 2 Jobs (yes/no): "},
        {"cancel yes all", {}, 2, "5 7", ""},
        {"cancel", {"1", "yes"}, 1, "5", "Confirm cancel of 1 Job (yes/no): "},
        {"cancel", {"all", "yes"}, 2, "5 7", "JobId=5 Job=" + first},
        {"cancel", {"3", "1-2", "no"}, 0, "", "Please enter a number between 1 and 2\n"},
        {"cancel", {"."}, 0, "", "Choose Job list to cancel (1-2): "},
        {"cancel yes", {"2"}, 1, "7", ""},
    };
    auto check = [&](const Case& one) {
        std::string ids;
        int count = 0;
        std::string shown = converse(one.answers, [&] {
            pm_strcpy(ua_->cmd, one.line);
            parse_ua_args(ua_);
            // With false the list does not own its entries; each is a reference that has to be
            // returned by free_jcr.
            alist jcrs(10, false);
            count = select_running_jobs(ua_, &jcrs, "cancel");
            for (JCR* jcr : items_of<JCR>(jcrs)) {
                // The ids count only when jobs were chosen, but the references are given back in
                // any case, also after a refusal.
                if (count > 0) ids += (ids.empty() ? "" : " ") + std::to_string(jcr->JobId);
                free_jcr(jcr);
            }
        });
        EXPECT_EQ(count, one.count) << one.line;
        EXPECT_EQ(ids, one.ids) << one.line;
        EXPECT_THAT(shown, HasSubstr(one.shown)) << one.line;
        // The one reference left is the test's own. A higher count would mean that the selection
        // kept a job it should have let go.
        for (DirJcr* jcr : running) EXPECT_EQ(jcr->use_count(), 1) << one.line;
    };
    for (const Case& one : cases) check(one);

    limit(); // to the Job Second
    // The job First is refused by its JobId with a message. "all" shrinks to the one permitted
    // job, and a plain "cancel yes" takes it without showing a list.
    const Case limited_cases[] = {
        {"cancel jobid=5", {}, 0, "", "Unauthorized command from this console for JobId=5.\n"},
        {"cancel job=First", {}, 0, "", ""},
        {"cancel yes all", {}, 1, "7", ""},
        {"cancel yes", {}, 1, "7", "Automatically selected Job: JobId=7"},
    };
    for (const Case& one : limited_cases) check(one);
    for (DirJcr* jcr : running) free_jcr(jcr);
}

TEST_F(Selecting, ARangeEndsWithItsConsole) {
    const auto begin = std::chrono::steady_clock::now();
    // Going through almost 10^11 ids would take far longer than the minute allowed, so both loops
    // have to stop once their console is gone.
    run_for_nobody("cancel jobid=1-99999999999");
    run_for_nobody("delete jobid=1-99999999999 yes");
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::minutes(1));
}

// --- Records --------------------------------------------------------------------------------------------------------

TEST_F(Selecting, APoolRecordFollowsItsResource) {
    EXPECT_THAT(type("create pool=Weekly"), HasSubstr("Pool Weekly created.\n")); // before the pool it refers to
    // Three days are 3 * 86400 = 259200 seconds. RecyclePoolId stays 0 because Old has no record
    // yet.
    EXPECT_EQ(sql("SELECT MaxVols, VolRetention, LabelFormat, RecyclePoolId FROM Pool"), "5\t259200\tW-\t0\n");
    EXPECT_THAT(type("create pool=Weekly"),
                HasSubstr("Error: Pool Weekly already exists.\nUse update to change it.\n"));
    type("create pool=Old");
    auto* weekly = reinterpret_cast<POOL*>(GetResWithName(R_POOL, "Weekly"));
    // Now that Old has a record, its id can be entered in the record of Weekly, and the result 1
    // stands for that change.
    EXPECT_EQ(update_pool_references(control_, ua_->common_db, weekly), 1);
    EXPECT_EQ(sql("SELECT a.RecyclePoolId=b.PoolId FROM Pool a, Pool b WHERE a.Name='Weekly' AND b.Name='Old'"), "1\n");

    POOL_DBR pr;
    pr.NumVols = 7; // more than the resource allows now
    // The limit of 5 is raised to the 7 volumes that the pool already has.
    set_pooldbr_from_poolres(&pr, weekly, POOL_UPDATE_OP);
    EXPECT_EQ(pr.MaxVols, 7u);
    // A limit of 0 is kept as it is and not raised to 7.
    weekly->maximumvolumes = 0;
    set_pooldbr_from_poolres(&pr, weekly, POOL_UPDATE_OP);
    EXPECT_EQ(pr.MaxVols, 0u);
}

TEST_F(Selecting, VolumesAreAddedAndDeleted) {
    const std::string volumes =
        "SELECT VolumeName, Slot, InChanger, MediaType, VolRetention FROM Media ORDER BY MediaId";
    type("create pool=Weekly");
    type("create pool=Old");
    // The pool allows 5 volumes, so 6 is refused and 2 taken. "bad/name" and the empty name are
    // passed over for "Tape", and 0 as first number for 9. Slot 5 goes to Tape0009, and the next
    // volume gets the next slot, 6.
    EXPECT_THAT(type("add pool=Weekly storage=Robot", {"6", "2", "bad/name", "", "Tape", "0", "9", "5", "yes"}),
                HasSubstr("The number must be between 0 and 5\n"));
    EXPECT_EQ(sql(volumes), "Tape0009\t5\t1\tTape\t259200\nTape0010\t6\t1\tTape\t259200\n");
    // Near is no autochanger, so there is no question about slots and three answers are enough.
    type("add pool=Weekly storage=Near", {"2", "Disk", "1"});
    EXPECT_EQ(sql("SELECT VolumeName, Slot FROM Media WHERE MediaType='File'"), "Disk0001\t0\nDisk0002\t0\n");
    // A count of 0 asks for a name but no first number and adds one volume. That brings the four
    // volumes to five, the maximum of the pool.
    type("add pool=Weekly storage=Near", {"0", "Exactly"});
    EXPECT_EQ(sql("SELECT COUNT(*), MAX(VolumeName) FROM Media"), "5\tTape0010\n");
    EXPECT_THAT(type("add pool=Weekly storage=Near", {"."}), HasSubstr("Pool already has maximum volumes=5\n"));

    // Job 1 lies on MediaId 1 (Tape0009), job 2 on MediaId 2 (Tape0010), and job 3 on no volume.
    // The deletions below depend on these pairs.
    sql("INSERT INTO Job (JobId, Job, Name, Type, Level, ClientId, JobStatus) VALUES (1, 'a', 'First', 'B', 'F', 1, "
        "'T'), "
        "(2, 'b', 'Second', 'B', 'F', 1, 'T'), (3, 'c', 'First', 'B', 'F', 1, 'T');"
        "INSERT INTO JobMedia (JobId, MediaId) VALUES (1, 1), (2, 2)");
    EXPECT_THAT(type("delete volume=Tape0009", {"no"}), HasSubstr("delete Volume \"Tape0009\"? (yes/no): "));
    DirJcr* job = pretend("Second", 7);
    job->MediaId = 1; // and nothing of it is in the catalog yet
    EXPECT_THAT(type("delete volume=Tape0009 yes"), HasSubstr("Volume \"Tape0009\" is in use by a running Job.\n"));
    // The pool of a running job is enough to protect it, whichever volume the job uses.
    job->pool = reinterpret_cast<POOL*>(GetResWithName(R_POOL, "Weekly"));
    EXPECT_THAT(type("delete pool=Weekly", {"yes"}), HasSubstr("Pool \"Weekly\" is in use by a running Job.\n"));
    free_jcr(job);
    EXPECT_EQ(sql("SELECT COUNT(*) FROM Media"), "5\n");
    type("delete volume=Tape0009 yes");
    // Job 1 had its data on the deleted volume, so its record went along.
    EXPECT_EQ(sql("SELECT GROUP_CONCAT(JobId) FROM Job"), "2,3\n");
    type("delete", {"1", "1", "*2", "yes"}); // a volume, the first pool, a MediaId
    // Tape0010 took job 2 with it, and of five volumes three are left.
    EXPECT_EQ(sql("SELECT GROUP_CONCAT(JobId), (SELECT COUNT(*) FROM Media) FROM Job"), "3\t3\n");

    // The question counts the ids in the range, not the records that exist.
    EXPECT_THAT(type("delete jobid=1-30", {"no"}), HasSubstr("Are you sure you want to delete 30 JobIds ? (yes/no): "));
    // 4294967299 is 2^32 + 3. Cut to 32 bits it would delete job 3.
    EXPECT_THAT(type("delete jobid", {"4294967299"}), HasSubstr("There is no JobId 4294967299.\n"));
    limit();
    EXPECT_THAT(type("delete volume=Disk0001 yes"), HasSubstr("No access to Pool \"Weekly\"\n"));
    EXPECT_THAT(type("delete jobid=3"), HasSubstr("No authorization for Job \"First\"\n"));
    // Neither refusal may have changed the catalog: both volume and job are checked against the
    // access lists before anything is deleted.
    EXPECT_EQ(sql("SELECT GROUP_CONCAT(JobId), (SELECT COUNT(*) FROM Media) FROM Job"), "3\t3\n");
    ua_->console_res = nullptr;
    // Ids without a record are reported, and the loop goes on to the next one.
    std::string told = type("delete jobid=1-30 yes");
    EXPECT_THAT(told, HasSubstr("Jobid 3 and associated records deleted from the catalog.\nThere is no JobId 4.\n"));
    // Here "all" is no wildcard as it is for cancel: it is read as JobId 0, which does not exist.
    EXPECT_THAT(type("delete jobid=all yes"), HasSubstr("There is no JobId 0.\n"));
    EXPECT_EQ(sql("SELECT COUNT(*) FROM Job"), "0\n");
}

TEST_F(Selecting, APoolGoesWithItsVolumesAndTheirJobs) {
    // Job 1 lies on volume A in Weekly and job 2 on B in Old, so each pool has one volume and one
    // job of its own.
    sql("INSERT INTO Pool (PoolId, Name, PoolType) VALUES (1, 'Weekly', 'Backup'), (2, 'Old', 'Backup');"
        "INSERT INTO Media (MediaId, VolumeName, MediaType, PoolId) VALUES (1, 'A', 'File', 1), (2, 'B', 'File', 2);"
        "INSERT INTO Job (JobId, Job, Name, Type, Level, ClientId, JobStatus) VALUES (1, 'a', 'First', 'B', 'F', 1, "
        "'T'), (2, 'b', 'First', 'B', 'F', 1, 'T');"
        "INSERT INTO JobMedia (JobId, MediaId) VALUES (1, 1), (2, 2)");
    const std::string left = "SELECT GROUP_CONCAT(JobId), (SELECT GROUP_CONCAT(VolumeName) FROM Media) FROM Job";
    DirJcr* restore = pretend("Back", 7); // its own pool is another one
    // The running restore reads job 1. That job lies on volume A, so the volume is in use although
    // the restore names neither it nor its pool.
    restore->JobIds = get_pool_memory(PM_MESSAGE);
    pm_strcpy(restore->JobIds, "1");
    EXPECT_THAT(type("delete pool=Weekly", {"yes"}), HasSubstr("Volume \"A\" is in use by a running Job.\n"));
    free_jcr(restore);
    EXPECT_EQ(sql(left), "1,2\tA,B\n");
    // With the restore gone the same command succeeds. It removes volume A and job 1 and leaves
    // the other pool's records alone.
    type("delete pool=Weekly", {"yes"});
    EXPECT_EQ(sql(left), "2\tB\n") << "the next Incremental of job 1 must not build on it";
    EXPECT_EQ(sql("SELECT Name FROM Pool"), "Old\n");
}

} // namespace
