// The run command: what its arguments do to the new job, and what the operator can change before it starts.
#include "director/console/run/run_ctx.h"

#include <sstream>

#include "director/console/console_fixture.h"
#include "director/job/restore_check.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// Added to the resources of the fixture, which the names not defined here refer to. The
// differences matter: Full and Away have a storage, Inc has none; Nightly has a pool for two
// levels only; Source has a next pool. The console "limited" may see just Plain and Back, while
// "runner" sees all jobs but may start only Plain.
constexpr char RESOURCES[] = R"(
Pool { Name = Full; Pool Type = Backup; Storage = Wide }
Pool { Name = Inc; Pool Type = Backup }
Pool { Name = Away; Pool Type = Backup; Storage = Wide }
Pool { Name = Source; Pool Type = Backup; Next Pool = Away; Storage = File }
FileSet { Name = Home; Include { File = /home } }
Client { Name = other; Address = localhost; Password = fdpw; Catalog = Real }
Job { Name = Plain; Type = Admin; JobDefs = Common; AgentType = file_system }
Job { Name = Nightly; Type = Backup; Level = Full; JobDefs = Common; AgentType = file_system
  Full Backup Pool = Full; Incremental Backup Pool = Inc }
Job { Name = Weekly; Type = Backup; Level = Full; JobDefs = Common; AgentType = file_system; FileSet = Home
  Client = other }
Job { Name = Copies; Type = Copy; JobDefs = Common; AgentType = file_system; Pool = Source; Selection Type = Volume
  Selection Pattern = ".*" }
Job { Name = Back; Type = Restore; JobDefs = Common; AgentType = file_system; Where = /tmp/restored; Replace = IfNewer }
Console { Name = limited; Password = x; JobACL = Plain, Back; ClientACL = *all*; StorageACL = *all*; PoolACL = *all*
  FileSetACL = *all*; CatalogACL = *all*; CommandACL = *all*; WhereACL = /tmp/mine; PluginOptionsACL = "to=/tmp" }
Console { Name = runner; Password = x; JobACL = *all*; RunACL = Plain; ClientACL = *all*; StorageACL = *all*; PoolACL = *all*
  FileSetACL = *all*; CatalogACL = *all*; CommandACL = *all*; PluginOptionsACL = "to=/tmp" }
)";

// Tests the command in two ways: type() runs it as a whole and gives back what the operator saw,
// while record() stops before the start, so that the fields of the new job can be compared.
class RunCommand : public ConsoleTest {
protected:
    RunCommand() : ConsoleTest(RESOURCES) {}

    // The record that a line leads to, without starting it. Null: refused.
    DirJcr* record(const std::string& line) {
        // The line goes in as if typed. It has to be split into arguments before the scan, which
        // reads them from the console and not from the text.
        pm_strcpy(ua_->cmd, line.c_str());
        parse_ua_args(ua_);
        run_ctx rc;
        // Up to here there is no job record, so a refusal leaves nothing to free.
        if (!open_client_db(ua_) || !scan_run_command_line_arguments(ua_, rc)) return nullptr;
        DirJcr* jcr = new_job_record(ua_, rc);
        // A record that could not take the arguments is freed here. One that is returned belongs
        // to the test, which has to end it with free_jcr() or drop_job().
        if (jcr && !set_run_context_in_jcr(ua_, jcr, rc)) {
            free_jcr(jcr);
            jcr = nullptr;
        }
        return jcr;
    }

    // Puts the console under the access lists of a Console resource; this lasts until console_res
    // is set again.
    void limit(const char* console = "limited") {
        ua_->console_res = reinterpret_cast<CONSOLE*>(GetResWithName(R_CONSOLE, console));
    }
};

TEST_F(RunCommand, StartsAJobAtOnceWhenToldSo) {
    std::string shown = type("run Plain yes");
    EXPECT_THAT(shown, HasSubstr("Job queued. JobId=1\n"));
    EXPECT_THAT(shown, Not(HasSubstr("Run Admin Job")));
    // The job runs on its own after the command has returned, so its status can be read only once
    // it has ended.
    wait_for_all();
    EXPECT_EQ(status("Plain"), "T\t1\n");
    // In batch mode no question is asked, so the line needs no "yes".
    ua_->batch = true;
    EXPECT_THAT(type("run job=Plain"), HasSubstr("Job queued. JobId=2\n"));
}

TEST_F(RunCommand, RefusesWhatItDoesntUnderstand) {
    // The first bare word is the job's name, but only if no job was named before: a second one is
    // an unknown keyword. "client" and "fd" are one argument under two names, so giving both
    // counts as twice.
    struct {
        const char* arguments;
        const char* message;
    } const cases[] = {
        {"Plain level", "Value missing for keyword level\n"},
        {"Plain Nightly", "Invalid keyword: Nightly\n"},
        {"job=Plain Nightly", "Invalid keyword: Nightly\n"},
        {"Plain nonsense=1", "Invalid keyword: nonsense\n"},
        {"Plain job=Nightly", "Job name specified twice.\n"},
        {"Back where=/a regexwhere=!a!b!", "RegexWhere or Where specified twice.\n"},
        {"Back regexwhere=!a!b! where=/a", "Where or RegexWhere specified twice.\n"},
        {"Plain client=a fd=b", "Client specified twice.\n"},
        {"Plain spooldata=maybe", "Invalid spooldata flag.\nInvalid keyword: spooldata\n"},
        {"Plain level=Sometimes", "Level \"Sometimes\" not valid.\n"},
        {"Plain replace=sometimes", "Invalid replace option: sometimes\n"},
        {"Plain catalog=none", "Catalog \"none\" not found\n"},
        {"Plain comment=a<b", "Illegal character \"<\" in a comment.\n"},
        {"Plain pluginoptions=\"a=\\\"b\\\"\"", "A double quote is not closed"},
        {"Plain comment=\"why", "A double quote is not closed"},
        {"Nightly client=other", "Job \"Nightly\" saves Client \"local\". For another one use restoreclient=other\n"},
        {"Copies pool=Default", "No Next Pool specification found in Pool \"Default\".\n"},
    };
    for (const auto& row : cases) {
        // With "yes" at the end the job would start at once if the argument were accepted, so "Job
        // not run." can only come from the refusal.
        std::string shown = type(std::string("run ") + row.arguments + " yes");
        EXPECT_THAT(shown, HasSubstr(row.message)) << row.arguments;
        EXPECT_THAT(shown, testing::EndsWith("Job not run.\n")) << row.arguments;
    }
    // The refusals come before a job is entered in the catalog.
    EXPECT_EQ(sql("SELECT COUNT(*) FROM Job"), "0\n");
}

TEST_F(RunCommand, ArgumentsReachTheJob) {
    // Gives nearly every argument at once, most with a value that differs from what the job would
    // have by itself, so that one that got lost is noticed.
    DirJcr* jcr = record("run Nightly level=Incremental pool=Away nextpool=Default storage=File fileset=Home "
                         "client=local priority=0 accurate=yes spooldata=yes ignoreduplicatecheck=yes comment=why "
                         "when=\"2031-02-03 04:05:06\" files=12 pluginoptions=a:b mediatype=Tape "
                         "since=\"2001-02-03 04:05:06\" cloned=yes ParentJobId=7");
    ASSERT_TRUE(jcr);
    EXPECT_EQ(jcr->getJobLevel(), L_INCREMENTAL);
    EXPECT_STREQ(jcr->pool->hdr.name, "Away");
    EXPECT_STREQ(jcr->next_pool->hdr.name, "Default");
    EXPECT_TRUE(jcr->run_next_pool_override);
    EXPECT_STREQ(jcr->wstore->hdr.name, "File");
    EXPECT_STREQ(jcr->wstore_source, "command line");
    EXPECT_STREQ(jcr->fileset->hdr.name, "Home");
    EXPECT_STREQ(jcr->client->hdr.name, "local");
    // Zero is not taken as a priority; the job gets 10.
    EXPECT_EQ(jcr->JobPriority, 10);
    EXPECT_TRUE(jcr->accurate && jcr->spool_data && jcr->IgnoreDuplicateCheck);
    EXPECT_STREQ(jcr->comment, "why");
    // Both sides are read as local time, so the zone of the machine doesn't matter.
    EXPECT_EQ(jcr->sched_time, str_to_utime("2031-02-03 04:05:06"));
    EXPECT_EQ(jcr->ExpectedFiles, 12u);
    EXPECT_STREQ(jcr->plugin_options, "a:b");
    EXPECT_STREQ(jcr->media_type, "Tape");
    EXPECT_STREQ(jcr->stime, "2001-02-03 04:05:06");
    EXPECT_TRUE(jcr->cloned);
    EXPECT_EQ(jcr->ParentJobId, 7u);
    // The job's type applies its level's pool later: the one that was asked for stays.
    apply_pool_overrides(jcr);
    // At level Incremental, Nightly would otherwise change to Inc.
    EXPECT_STREQ(jcr->pool->hdr.name, "Away");
    free_jcr(jcr);

    // No pool is named this time, so setup_job() picks Full for the level Full. That pool would
    // bring the storage Wide, but the one from the command line goes first.
    jcr = record("run Nightly storage=File");
    ASSERT_TRUE(jcr && setup_job(jcr));
    EXPECT_STREQ(jcr->pool->hdr.name, "Full");
    EXPECT_STREQ(jcr->wstore->hdr.name, "File") << "though the pool has a storage of its own";
    // The job was set up but will not run, so it is closed as canceled before its record is freed.
    update_job_end(jcr, JS_CANCELED);
    free_jcr(jcr);

    // The quotes keep the blank in the path. Of the list "3,4" the first id also becomes the
    // target job.
    jcr = record("run Back restoreclient=other where=\"/a b\" jobid=3,4 replace=never");
    ASSERT_TRUE(jcr);
    EXPECT_STREQ(jcr->client->hdr.name, "other");
    EXPECT_STREQ(jcr->where, "/a b");
    EXPECT_STREQ(jcr->JobIds, "3,4");
    EXPECT_EQ(jcr->TargetJobId, 3u);
    EXPECT_EQ(jcr->replace, 'n');
    free_jcr(jcr);

    // The copy reads from File, the storage of its pool Source, and writes to Wide, which belongs
    // to Source's next pool Away.
    jcr = record("run Copies");
    ASSERT_TRUE(jcr);
    EXPECT_STREQ(jcr->next_pool->hdr.name, "Away");
    EXPECT_STREQ(jcr->wstore->hdr.name, "Wide") << "a copy is written to the storage of the next pool";
    EXPECT_STREQ(jcr->rstore->hdr.name, "File");
    free_jcr(jcr);
}

TEST_F(RunCommand, TheOperatorDecides) {
    // An empty answer means yes, and a dot means no. Without "yes" on the line the job is shown
    // first and waits for one of these.
    struct {
        const char* answer;
        bool starts;
    } const cases[] = {{"", true}, {"y", true}, {"yes", true}, {"n", false}, {"no", false}, {".", false}};
    for (const auto& row : cases) {
        std::string shown = type("run Plain", {row.answer});
        EXPECT_THAT(shown, HasSubstr("Run Admin Job\nJobName:  Plain\nFileSet:  Etc\nClient:   local\n"));
        EXPECT_THAT(shown, HasSubstr(row.starts ? "Job queued." : "Job not run.")) << row.answer;
    }
    // A wrong answer neither starts nor ends anything: the job is shown again and the question
    // repeated.
    EXPECT_THAT(type("run Plain", {"maybe", "y"}),
                HasSubstr("\nBad response: maybe. You must answer yes, mod, or no.\n\nRun Admin Job"));
}

TEST_F(RunCommand, ChangesByKeywords) {
    // A later "mod" may replace what the command line has already set; the check for arguments
    // given twice holds only within one line.
    std::string shown = type("run Nightly pool=Away where=/a", {"mod pool=Source where=/b level=Full", "no"});
    EXPECT_THAT(shown, Not(HasSubstr("twice")));
    EXPECT_THAT(shown, HasSubstr("Pool:     Source (From Command input)\n"));

    // Another Job comes with its own client and files; what it is called and what it does belong together.
    shown = type("run Nightly", {"mod job=Weekly", "no"});
    EXPECT_THAT(shown, HasSubstr("JobName:  Weekly\nLevel:    Full\nClient:   other\nFileSet:  Home\n"));
    // "yes" behind the changes starts the job without showing it again, so the new FileSet never
    // appears.
    EXPECT_THAT(type("run Plain", {"mod fileset=Home yes"}),
                AllOf(Not(HasSubstr("FileSet:  Home")), HasSubstr("Job queued.")));
    // Unlike a wrong answer, a wrong keyword after "mod" ends the command.
    EXPECT_THAT(type("run Nightly", {"mod nonsense=1"}), HasSubstr("Invalid keyword: nonsense\nJob not run.\n"));
}

TEST_F(RunCommand, ChangesByMenu) {
    // The first answer picks the line to change and the next one its new value. The job is shown
    // before and after the change, and only the last showing is returned. If there is none,
    // substr() throws and the test fails.
    auto backup = [this](const std::vector<std::string>& answers) {
        std::vector<std::string> all = {"mod"};
        all.insert(all.end(), answers.begin(), answers.end());
        std::string shown = type("run Nightly", all);
        return shown.substr(shown.rfind("Run Backup job"));
    };
    // The pool follows the level: the second choice is Incremental, which has the pool Inc in this
    // job.
    EXPECT_THAT(backup({"1", "2"}), HasSubstr("Level:    Incremental\nClient:   local\nFileSet:  Etc\n"
                                              "Pool:     Inc (From Job IncPool override)\n"));
    // The third level has no pool of its own in Nightly, so the pool of the job is used.
    EXPECT_THAT(backup({"1", "3"}), HasSubstr("Pool:     Default (From Job resource)\n"));
    EXPECT_THAT(type("run Nightly level=Full", {"no"}),
                HasSubstr("Pool:     Full (From Job FullPool override)\nStorage:  Wide (From Pool resource)\n"));
    EXPECT_THAT(type("run Nightly level=Full storage=File", {"no"}), HasSubstr("Storage:  File (From command line)\n"));
    // A pool that the operator picked is marked as such. A dot in the same list, as in the next
    // check, keeps the pool that came from the level.
    EXPECT_THAT(backup({"8", "4"}), HasSubstr("(From User input)\n"));
    EXPECT_THAT(backup({"8", "."}), HasSubstr("Pool:     Full (From Job FullPool override)\n"));
    EXPECT_THAT(backup({"7", "3"}), HasSubstr("Priority: 3\n"));
    // Zero leads to 10 here too, as it does on the command line.
    EXPECT_THAT(backup({"7", "0"}), HasSubstr("Priority: 10\n"));
    EXPECT_THAT(backup({"6", "2031-02-03 04:05:06"}), HasSubstr("When:     2031-02-03 04:05:06\n"));
    EXPECT_THAT(backup({"3", "4"}), HasSubstr("JobName:  Weekly\nLevel:    Full\nClient:   other\nFileSet:  Home\n"));
    // A dot at this choice gives up the whole command, unlike the dot in the list of pools.
    EXPECT_THAT(type("run Nightly", {"mod", "2", "."}), testing::EndsWith("Job not run.\n"));
    EXPECT_THAT(type("run Nightly", {"mod", "."}), testing::EndsWith("Job not run.\n"));
}

TEST_F(RunCommand, RestoresAreShownAndRelocated) {
    std::string list = file_.folder + "/list.bsr";
    std::ofstream(list) << "Volume=a\n";
    // The client named here is the one that was saved. The files go to the job's own client, so
    // the two are shown on separate lines.
    std::string line = "run Back client=alpha bootstrap=" + list;
    std::string shown = type(line, {"no"});
    EXPECT_THAT(shown, HasSubstr("Run Restore job\nJobName:         Back\nBootstrap:       " + list +
                                 "\nWhere:           /tmp/restored\nReplace:         ifnewer\nFileSet:         Etc\n"
                                 "Backup Client:   alpha\nRestore Client:  local\n"));
    // With neither a bootstrap file nor a JobId there is nothing to restore from, so the command
    // asks for one before it shows the job.
    EXPECT_THAT(type("run Back", {"5", "no"}),
                AllOf(HasSubstr("Please enter a JobId for restore: "), HasSubstr("JobId:           5\n")));

    // Returns the job as it was shown last, after the answers have taken effect.
    auto last = [&](const std::vector<std::string>& answers) {
        std::string text = type(line, answers);
        return text.substr(text.rfind("Run Restore job"));
    };
    EXPECT_THAT(last({"mod", "9", "/x"}), HasSubstr("Where:           /x\n"));
    EXPECT_THAT(last({"mod", "9", "/"}), HasSubstr("Where:           *None*\n")) << "back to where they were";
    EXPECT_THAT(last({"mod", "11", "4"}), HasSubstr("Replace:         never\n"));
    EXPECT_THAT(last({"mod", "10", "2", "/pre", "3", ".old", "6"}), HasSubstr("RegexWhere:      "));
    // Takes "/etc" off and puts "/pre" in front: /etc/passwd becomes /passwd and then /pre/passwd.
    // The fifth choice tries this on a name; the dots leave the trial and then the menu.
    EXPECT_THAT(type(line, {"mod", "10", "1", "/etc", "2", "/pre", "5", "/etc/passwd", ".", "."}),
                HasSubstr("/etc/passwd -> /pre/passwd\n"));
    // Finishing without any change gives no usable expression. The job is shown again rather than
    // dropped.
    EXPECT_THAT(type(line, {"mod", "10", "6"}), HasSubstr("Cannot use your regexp.\nRun Restore job"));
    EXPECT_THAT(type(line, {"mod", "12"}),
                HasSubstr("You must set the bootstrap file to NULL to be able to specify a JobId.\n"));
    EXPECT_TRUE(std::filesystem::exists(list)) << "the operator's own file stays";
}

TEST_F(RunCommand, LeftoversOfARestoreGoToItsJobOnly) {
    std::string made = file_.folder + "/made.bsr", own = file_.folder + "/own.bsr";
    // Leaves the console's record as a finished selection does: a bootstrap file to be deleted,
    // the jobs it came from and the paths that were lost. It overwrites the pointer to the file's
    // name, so the tests free the old one before each new call.
    auto leave = [&] {
        std::ofstream(made) << "Volume=a\n";
        std::ofstream(own) << "Volume=a\n";
        control_->unlink_bsr = true;
        pm_strcpy(control_->RestoreBootstrap = get_pool_memory(PM_FNAME), made.c_str());
        pm_strcpy(control_->JobIds = get_pool_memory(PM_FNAME), "1,2");
        restore_check(control_).lost.add("/lost");
    };
    leave();
    // The line names the very file that was left, so everything moves to the new job, and the
    // console's record must let go of it.
    DirJcr* jcr = record("run Back bootstrap=" + made);
    ASSERT_TRUE(jcr);
    EXPECT_TRUE(jcr->unlink_bsr);
    EXPECT_STREQ(jcr->JobIds, "1,2");
    EXPECT_EQ(restore_check(jcr).lost.count, 1u);
    EXPECT_FALSE(control_->unlink_bsr || control_->JobIds);
    drop_job(ua_, jcr);
    EXPECT_FALSE(std::filesystem::exists(made)) << "nobody else can use it";

    free_and_null_pool_memory(control_->RestoreBootstrap);
    leave();
    jcr = record("run Back bootstrap=" + made);
    ASSERT_TRUE(jcr);
    // With another file the lost paths of the first no longer apply.
    set_bootstrap(jcr, own.c_str());
    EXPECT_EQ(restore_check(jcr).lost.count, 0u) << "this file brings others";
    drop_job(ua_, jcr);

    free_and_null_pool_memory(control_->RestoreBootstrap);
    leave();
    // This names a different file from the one left behind, so the job gets no right to delete it.
    jcr = record("run Back bootstrap=" + own);
    ASSERT_TRUE(jcr);
    EXPECT_FALSE(jcr->unlink_bsr);
    drop_job(ua_, jcr);
    EXPECT_TRUE(std::filesystem::exists(own));

    free_and_null_pool_memory(control_->RestoreBootstrap);
    leave();
    // With a JobId of its own the record belongs to a running job, and what it holds must stay
    // although a new job is made from it.
    control_->JobId = 5; // a job that starts another one
    jcr = record("run Plain");
    ASSERT_TRUE(jcr);
    drop_job(ua_, jcr);
    EXPECT_TRUE(control_->unlink_bsr && control_->JobIds && std::filesystem::exists(made));
    // Undoes the pretence and clears what this last round has left on purpose.
    control_->JobId = 0;
    forget_restore(control_);
}

TEST_F(RunCommand, AccessListsHoldForEverythingNamed) {
    // JobId 1 belongs to a job that "limited" may not see, JobId 2 to one that it may.
    sql("INSERT INTO Job SET JobId=1, Job='a', Name='Nightly', Type='B', Level='F', JobStatus='T'; "
        "INSERT INTO Job SET JobId=2, Job='b', Name='Plain', Type='B', Level='F', JobStatus='T'");
    limit();
    EXPECT_THAT(type("run Nightly yes"), HasSubstr("No authorization. Job \"Nightly\".\n"));
    // A job that is only named as an argument is checked like the one to be run.
    EXPECT_THAT(type("run Plain verifyjob=Nightly yes"), HasSubstr("No authorization. Job \"Nightly\".\n"));
    EXPECT_THAT(type("run Back where=/etc yes"), HasSubstr("No authoriztion for \"where\" specification.\n"));
    // The range is checked id by id: 2 would be allowed, but 1 belongs to Nightly.
    EXPECT_THAT(type("run Back jobid=1-2 yes"), HasSubstr("No authorization. Job \"Nightly\".\n"));
    EXPECT_THAT(type("run Back jobid=1-4000000000 yes"), HasSubstr("Invalid JobId in list.\n"));
    EXPECT_THAT(type("run Back jobid=2", {"no"}), HasSubstr("JobId:           2\n"));
    EXPECT_THAT(type("run Back jobid=2", {"mod", "9", "/etc", "no"}), Not(HasSubstr("Where:      /etc\n")));
    const char* foreign = "No authorization for \"bootstrap\" specification.\n"; // it may name anybody's files
    EXPECT_THAT(type("run Back bootstrap=" + file_.path + " yes"), HasSubstr(foreign));
    // The same file again, by the menu and then by keywords after "mod": each way to set it needs
    // the check, not only the command line.
    EXPECT_THAT(type("run Back jobid=2", {"mod", "8", file_.path, "no"}), HasSubstr(foreign));
    EXPECT_THAT(type("run Back jobid=2", {"mod bootstrap=" + file_.path, "yes"}), HasSubstr(foreign));
    EXPECT_THAT(type("run Back jobid=2", {"mod", "13", "to=/etc", "no"}), HasSubstr("for \"pluginoptions\""));

    limit("runner"); // sees all Jobs
    // To see a job is not enough to start it: RunACL names only Plain.
    EXPECT_THAT(type("run Nightly yes"), HasSubstr("No authorization. Job \"Nightly\".\n"));
    EXPECT_THAT(type("run Plain pluginoptions=to=/etc yes"), HasSubstr("No authorization for \"pluginoptions\""));
    EXPECT_THAT(type("run Plain pluginoptions=to=/tmp", {"no"}), Not(HasSubstr("No authorization")));
    ua_->console_res = nullptr;
}

TEST_F(RunCommand, AReloadMayComeBeforeTheAnswer) {
    std::stringstream text;
    text << std::ifstream(file_.path).rdbuf();
    // The settings of an unused catalog are replaced by those of Real, cut out from behind its
    // name, 13 characters, up to the closing brace. The reload below reads the changed file.
    std::string config = text.str(), unused = "dbname = dozuze; dbuser = dozuze; dbpassword = catpw";
    std::string used = config.substr(config.find("Name = Real; ") + 13);
    file_.write(config.replace(config.find(unused), unused.size(), used.substr(0, used.find(" }"))));
    run_ctx rc;
    // Repeats the steps of record(), because the reload has to fall between the scan and the new
    // record.
    pm_strcpy(ua_->cmd, "run Nightly");
    parse_ua_args(ua_);
    DirJcr* jcr;
    {
        // The scan leaves pointers to resources in rc. Holding the configuration keeps them valid
        // while the reload puts a new one in its place.
        ConfigurationHold hold(ua_->jcr->config);
        ASSERT_TRUE(open_client_db(ua_) && scan_run_command_line_arguments(ua_, rc));
        ASSERT_TRUE(reload_configEx());
        jcr = new_job_record(ua_, rc);
        ASSERT_TRUE(jcr && set_run_context_in_jcr(ua_, jcr, rc));
    }
    // The hold is gone by now, so the job depends on the configuration it keeps itself. Its
    // resources must be the very objects found there: both configurations have the same names, so
    // comparing names would not show a mix.
    for (auto [type, resource] : {std::pair{R_JOB, &jcr->job->hdr},
                                  {R_CLIENT, &jcr->client->hdr},
                                  {R_POOL, &jcr->pool->hdr},
                                  {R_STORAGE, &jcr->wstore->hdr}}) {
        EXPECT_EQ(resource, find_resource(jcr->config, type, resource->name));
    }
    free_jcr(jcr);
}

} // namespace
