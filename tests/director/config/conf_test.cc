// Whole director configurations: what each keyword becomes, what a Job takes from its JobDefs, and what is refused.
#include "director/config/conf.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "config_fixture.h"
#include "lib/core/list.h"
#include "lib/core/memory.h"
#include "lib/job/runscript.h"
#include "lib/net/address.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

// Each test gets its own parser and its own array of resource chains. load() points the global
// res_head at that array and leaves it there, so lookups by name work until TearDown puts the old
// pointer back.
class Config : public testing::Test {
protected:
    // Reads and checks a configuration. Its resources are then found by name; the result names the problems.
    std::string load(const std::string& text) {
        // A test may load several configurations in a row. Resources from the previous one must go
        // first, or their names would count as duplicates, and pointers taken from an earlier load
        // are invalid from here on.
        clear();
        file.write(text);
        ConfigProblems problems;
        // Held until load() returns, so the parse, the check and the switch of res_head happen
        // under one lock.
        ResLockGuard guard;
        res_head = heads;
        // The check across resources runs only after a clean parse, because it needs complete
        // resources. A syntax error is therefore reported without the complaints about missing
        // records.
        if (parse_dir_config(&parser, file.path.c_str(), problems)) {
            check_resources(file.path.c_str(), problems);
        }
        // The texts are joined without a separator, and an empty result means that nothing was
        // wrong.
        std::string report;
        for (const std::string& problem : problems.texts()) {
            report += problem;
        }
        return report;
    }
    void clear() {
        for (int type = R_FIRST; type <= R_LAST; type++) {
            free_resource(heads[type - R_FIRST], type);
            // The null makes a second clear() harmless. TearDown calls it again after tests that
            // have already cleared, and the next load needs empty chains.
            heads[type - R_FIRST] = nullptr;
        }
    }
    void TearDown() override {
        clear();
        // Must happen before the fixture is destroyed, or the global would go on pointing into its
        // array.
        res_head = before;
    }
    // T has to be the structure that belongs to the given type, since the cast checks nothing. A
    // missing name is recorded as a failure and gives null, but does not end the test.
    template<class T>
    T* get(int type, const char* name) {
        auto* found = reinterpret_cast<T*>(GetResWithName(type, name));
        EXPECT_TRUE(found) << name;
        return found;
    }

    ConfigFile file;
    CONFIG parser{};
    // Indexed by type minus R_FIRST, one chain for each type. The fixture owns the chains and
    // frees them in clear().
    RES* heads[R_LAST - R_FIRST + 1] = {};
    // Initialized when the fixture is built, before any load() can replace the global.
    RES** before = res_head;
};

// Copies the strings, so the result stays valid after the resources are freed.
std::vector<std::string> texts(const alist* list) {
    std::vector<std::string> result;
    for (auto* text : items_of<const char>(list)) {
        result.emplace_back(text);
    }
    return result;
}

// Like texts(), but for lists of resources, of which it keeps the names. T must have a resource
// header called hdr.
template<class T>
std::vector<std::string> names(const alist* list) {
    std::vector<std::string> result;
    for (auto* resource : items_of<T>(list)) {
        result.emplace_back(resource->hdr.name);
    }
    return result;
}

// Shared by several tests, which rely on its details. Nightly sets a few fields itself and takes
// the rest from Common, Copy1 refers to itself as well as to Nightly, and Disk1 is named by two
// storages. Changing a value here means changing the expectations below.
constexpr char EVERYTHING[] = R"(
# Each resource refers to others that come later.
Job {
  Name = "Nightly"; JobDefs = Common; AgentType = mysql; Level = full
  Client = fd1
  Write Bootstrap = "/var/own.bsr"
  Run Before Job = "/bin/prepare %j"
  Maximum Bandwidth = 2 mb/s
  Run = "Copy1"
  Full Max Wait Time = 2 hours
}
Job { Name = Copy1; JobDefs = Common; Type = copy; AgentType = virtual; Selection Type = PoolTime; Storage = Tape
      Verify Job = Nightly; Base = Nightly, Copy1 }
Job { Name = Restore; JobDefs = Common; Type = Restore; AgentType = file_system; Where = /tmp/r; Replace = IfOlder }
JobDefs {
  Name = Common; Type = Backup; Messages = Standard; Pool = Daily; FileSet = Etc; Client = fd2; Storage = File, Tape
  Schedule = Nights; Priority = 7; Write Verify List = /var/other.bsr; Spool Data = yes; Enabled = no
  Strip Prefix = /a; Add Prefix = /b; Incremental Max Run Time = 90
  RunScript {
    Command = "first"; Console = "prune"
    Runs When = After; Fail Job On Error = no
    Command = "second"
  }
  Client Run Before Job = "onclient"
}
Schedule { Name = Nights; Run = Full Pool=Weekly 1st sun at 23:05; Run = Incremental mon-sat at 23:05 }
Client { Name = fd1; Address = host1; Password = pw1; Catalog = Cat; File Retention = 10 days; FDPort = 1234 }
Client { Name = fd2; FdAddress = host2; Password = pw2; Catalog = Cat }
Storage { Name = File; Address = sd1; Password = pw; Device = Disk1, Disk2; Media Type = File }
Storage { Name = Tape; Address = sd1; Password = pw; Device = Disk1; Media Type = LTO; Autochanger = yes }
Pool { Name = Daily; Pool Type = Backup; Next Pool = Weekly; Copy Pool = Weekly; Action On Purge = Truncate
       Maximum Volume Bytes = 5 GB; Storage = File }
Pool { Name = Weekly; Pool Type = Backup; Recycle = no; Label Format = "Vol" }
FileSet { Name = Etc; Include { File = /etc } }
Counter { Name = Number; Minimum = 3; Maximum = 9; Catalog = Cat; Wrap Counter = Round }
Counter { Name = Round }
Console { Name = oper; Password = secretpw; Job ACL = Nightly, "Copy 1"; Job ACL = Restore; Where ACL = *all* }
Catalog { Name = Cat; dbname = dozuze; user = u; dbpassword = catpw; Multiple Connections = yes }
Messages { Name = Standard; console = all, !skipped; mail command = "/bin/mail %r"; mail = root = all }
)";

// Besides the links between resources, this covers defaults, units and second spellings of
// keywords. The empty report matters as much as the fields: each keyword in the text must be
// accepted, including those that leave no trace.
TEST_F(Config, EveryResourceTypeIsReadAndLinked) {
    ASSERT_EQ(load(file.director("DirPort = 9901\nMaximum Concurrent Jobs = 7\n") + EVERYTHING), "");

    auto* director = get<DIRECTOR>(R_DIRECTOR, "backup1");
    EXPECT_STREQ(director->messages->hdr.name, "Standard"); // the first one, since it names none
    EXPECT_EQ(get_first_port_host_order(director->diraddresses), 9901);
    EXPECT_EQ(director->maximumconcurrentjobs, 7u);
    EXPECT_EQ(director->sdconnecttimeout, 1800);
    EXPECT_TRUE(director->tlsverifypeer);

    auto* client = get<CLIENT>(R_CLIENT, "fd1");
    EXPECT_STREQ(client->catalog->hdr.name, "Cat");
    EXPECT_EQ(client->fdport, 1234);
    EXPECT_EQ(client->fileretention, 10 * 86400);
    // fd1 sets no job retention, so this is the default of 180 days, while its file retention is
    // its own 10 days.
    EXPECT_EQ(client->jobretention, 180 * 86400);
    // FdAddress fills the same field as Address.
    EXPECT_STREQ(get<CLIENT>(R_CLIENT, "fd2")->address, "host2");

    EXPECT_THAT(texts(get<STORE>(R_STORAGE, "File")->device), ElementsAre("Disk1", "Disk2"));
    EXPECT_THAT(texts(get<STORE>(R_STORAGE, "Tape")->device), ElementsAre("Disk1"));
    // Device resources can't be written in a file; they arise from the Device lines of the
    // storages. File names Disk1 and Disk2 and Tape names Disk1 again, which gives two resources
    // and not three.
    EXPECT_STREQ(heads[R_DEVICE - R_FIRST]->next->name, "Disk2");
    EXPECT_FALSE(heads[R_DEVICE - R_FIRST]->next->next);

    auto* pool = get<POOL>(R_POOL, "Daily");
    EXPECT_STREQ(pool->nextpool->hdr.name, "Weekly");
    EXPECT_EQ(pool->actiononpurge, 1);
    // GB counts in powers of ten: 5 GB is 5 times 1,000,000,000.
    EXPECT_EQ(pool->maximumvolumebytes, 5'000'000'000);
    EXPECT_TRUE(pool->recycle);
    // Copy Pool = Weekly is accepted without a complaint, yet the field stays null.
    EXPECT_FALSE(pool->copypool);
    EXPECT_FALSE(get<POOL>(R_POOL, "Weekly")->recycle);

    auto* counter = get<COUNTER>(R_COUNTER, "Number");
    EXPECT_STREQ(counter->wrapcounter->hdr.name, "Round");
    // Round has no Maximum, so it gets the largest 32-bit signed value.
    EXPECT_EQ(counter->wrapcounter->maximum, INT32_MAX);

    auto* console = get<CONSOLE>(R_CONSOLE, "oper");
    // A repeated ACL keyword adds to the list instead of replacing it, and the quotes keep "Copy
    // 1" in one piece.
    EXPECT_THAT(texts(console->ACL_lists[JOB_ACL]), ElementsAre("Nightly", "Copy 1", "Restore"));
    EXPECT_THAT(texts(console->ACL_lists[WHERE_ACL]), ElementsAre("*all*"));
    // A list that was never named stays null; it is not an empty list.
    EXPECT_FALSE(console->ACL_lists[POOL_ACL]);

    // Multiple Connections = yes is accepted too, but the value remains 0.
    EXPECT_EQ(get<CAT>(R_CATALOG, "Cat")->multipleconnections, 0u);
    EXPECT_STREQ(get<CAT>(R_CATALOG, "Cat")->password, "catpw");
}

// A field set in the Job wins, one set only in the JobDefs is copied, and one set in neither keeps
// its default. Nightly shows all three: client fd1 is its own, priority 7 comes from Common, and
// replace 'a' is the default.
TEST_F(Config, JobsTakeWhatTheyLackFromTheirJobDefs) {
    ASSERT_EQ(load(file.director() + EVERYTHING), "");
    auto* job = get<JOB>(R_JOB, "Nightly");
    EXPECT_EQ(job->type, 'B');
    EXPECT_EQ(job->agenttype, 'M');
    EXPECT_EQ(job->level, 'F');
    EXPECT_EQ(job->replace, 'a');
    EXPECT_EQ(job->priority, 7);
    EXPECT_STREQ(job->client->hdr.name, "fd1");
    EXPECT_STREQ(job->schedule->hdr.name, "Nights");
    EXPECT_THAT(names<STORE>(job->storage), ElementsAre("File", "Tape"));
    EXPECT_STREQ(job->writebootstrap, "/var/own.bsr"); // not the other keyword of the same field
    EXPECT_TRUE(job->spooldata);
    EXPECT_FALSE(job->enabled);
    // Rates are decimal as well: 2 mb/s becomes 2,000,000.
    EXPECT_EQ(job->maximumbandwidth, 2'000'000);
    // Full Max Wait Time is another keyword for this field; 2 hours are 7200 seconds.
    EXPECT_EQ(job->fullmaxruntime, 7200);
    EXPECT_EQ(job->incrementalmaxruntime, 90);
    EXPECT_EQ(job->rescheduleinterval, 1800);
    EXPECT_THAT(texts(job->run), ElementsAre("Copy1"));
    // Built from the prefixes in Common: the first expression removes /a, the second puts /b at
    // the start. The strip has to come before the add, because the expressions are separated by a
    // comma and kept in order.
    EXPECT_STREQ(job->regexwhere, "!/a!!i,!^!/b!");

    auto* copy = get<JOB>(R_JOB, "Copy1");
    EXPECT_EQ(copy->agenttype, 'Q');
    EXPECT_EQ(copy->selectiontype, 4);
    // The same object, not a copy. Nightly is also in the base list next to Copy1 itself, so a Job
    // may refer to itself.
    EXPECT_EQ(copy->verifyjob, job);
    EXPECT_THAT(names<JOB>(copy->base), ElementsAre("Nightly", "Copy1"));
    // A list in the Job replaces the one from the JobDefs as a whole. Common has File and Tape,
    // and File is not added here.
    EXPECT_THAT(names<STORE>(copy->storage), ElementsAre("Tape"));
    EXPECT_STREQ(copy->client->hdr.name, "fd2");

    // A restore goes where the Job says, whatever renaming the JobDefs has.
    auto* restore = get<JOB>(R_JOB, "Restore");
    EXPECT_STREQ(restore->where, "/tmp/r");
    EXPECT_FALSE(restore->regexwhere);
    EXPECT_EQ(restore->replace, 'o');

    // The Job's own scripts come first.
    std::vector<std::string> scripts;
    for (auto* script : items_of<RUNSCRIPT>(job->runscript)) {
        // Each script becomes command|target|when, then the character of its command type, then f
        // if an error fails the job and o for old_proto. So "prune|%c|1@" is a console command on
        // the client that runs after the job, and 2 stands for before.
        scripts.push_back(std::string(script->command) + "|" + (script->target ? script->target : "") + "|" +
                          std::to_string(script->when) + static_cast<char>(script->cmd_type) +
                          (script->fail_on_error ? "f" : "") + (script->old_proto ? "o" : ""));
    }
    // One RunScript block with three commands gives three scripts. Runs When and Fail Job On Error
    // stand behind the first command but still apply to it, so the block's settings are spread
    // over the commands once it is complete. Run Before Job has an empty target, while the block
    // defaults to %c.
    EXPECT_THAT(scripts,
                ElementsAre("/bin/prepare %j||2|f", "first|%c|1|", "prune|%c|1@", "second|%c|1|", "onclient|%c|2|fo"));
}

TEST_F(Config, NothingStaysBehindWhenAConfigurationIsFreed) {
    load(file.director() + EVERYTHING); // fills what the process keeps for good
    clear();
    // Counted after a full load and clear, so that only blocks lost by the second round can change
    // the number.
    uint32_t blocks = sm_buffers;
    load(file.director() + EVERYTHING);
    clear();
    EXPECT_EQ(sm_buffers, blocks);
}

// --- Broken files ---------------------------------------------------------------------------------------------------

TEST_F(Config, FaultsAreNamedAndLeaveNothingBehind) {
    // Each text is added to a configuration that is valid without it, so the complaint must come
    // from the added part. The small configuration already holds names such as fd1, which the
    // duplicate and the links need.
    struct Case {
        const char* text;      // behind the Director and the small configuration
        const char* complaint; // part of the report
    };
    // Some cases fail only after something was stored: Type = party comes behind a script, and the
    // time 25:00 behind a good Run line. These check that half-built resources are freed too. The
    // JobDefs case shows that AgentType is not inherited: D sets it, and J is still told that it
    // is missing.
    const Case cases[] = {
        {"Client { Name = fd1; Address = a; Password = b; Catalog = Cat }",
         "Attempt to define second client resource named \"fd1\" is not permitted."},
        {"Client { Name = fd2; Address = a; Catalog = Cat }", "password item is required in client resource"},
        {"Device { Name = x }", "expected resource name, got: Device"},
        {"Job { Name = J }", "\"type\" directive in Job \"J\" resource is required, but not found."},
        {"JobDefs { Name = D; AgentType = oss }\nJob { Name = J; JobDefs = D; Type = Backup; Client = fd1; "
         "FileSet = Etc; Storage = File; Pool = Default; Messages = Standard }",
         "\"agenttype\" directive in Job \"J\""},
        {"Job { Name = J; Type = Backup; AgentType = oss; Client = fd1; FileSet = Etc; Pool = Default; "
         "Messages = Standard }",
         "No storage specified in Job \"J\" nor in Pool."},
        {"Job { Name = J; Client = nobody }", "Could not find config Resource nobody"},
        {"Job { Name = J; Storage = nowhere }", "Could not find config Resource \"nowhere\""},
        {"Job { Name = J; Run Before Job = x; Type = party }", "Expected a Job Type keyword, got: party"},
        {"Job { Name = J; Level = 7th }", "Expected a Job Level keyword"},
        {"Job { Name = J; AgentType = x }", "Expected a Job AgentType keyword"},
        {"Job { Name = J; Selection Type = x }", "Expected a Migration Job Type keyword"},
        {"Job { Name = J; Replace = x }", "Expected a Restore replacement option"},
        {"Pool { Name = P; Pool Type = Backup; Action On Purge = None }", "Expected one of: Truncate, got: None"},
        {"Job { Name = J; RunScript { Command = a; Target = nobody } }", "Could not find config Resource nobody"},
        {"Job { Name = J; RunScript { Command = a; Runs When = never } }", "Expect Before, After, AfterVSS or Always"},
        {"Job { Name = J; RunScript { Command = a; Runs On Success = maybe } }", "Expect YES, NO, TRUE, or FALSE"},
        {"Job { Name = J; RunScript { Shout = a } }", "Keyword Shout not permitted in this resource"},
        {"Job { Name = J; RunScript = a }", "Expecting open brace. Got ="},
        {"Job { Name = J; RunScript { Command \"a\" } }", "expected an equals"},
        {"Job { Name = J; RunScript { Command = a", "End of conf file reached with unclosed resource."},
        {"Schedule { Name = S; Run = Full Pool=Nowhere at 1:00 }", "Could not find specified Pool Resource: Nowhere"},
        {"Schedule { Name = S; Run = Full sun at 1:00; Run = Full at 25:00 }", "Bad time specification."},
        {"FileSet { Name = F; Include { Options { Signature = MD5; Wild = a } File = a\\b } }", "Backslash found."},
        {"FileSet { Name = F; Include { File = /a }\nExclude { Options { } } }", "Options section not permitted"},
        {"FileSet { Name = F; Include { File = /home, /etc } }", "unexpected text behind the value."},
        {"FileSet { Name = F; Include { File = /my folder\n } }", "unexpected text behind the value."},
        {"Job { Name = J; Run Before Job = /bin/dump all }", "unexpected text behind the value."},
        {"Job { Name = J; RunScript { Command = /bin/dump all } }", "unexpected text behind the value."},
        {"FileSet { Name = F; Include { Options { Regex = \"a(\" } } }", "Regex compile error."},
        {"FileSet { Name = F; Include { Options { Strip Path = x } } }", "Expected a strip path positive integer"},
        {"FileSet { Name = F; Include { Options { OneFS = perhaps } } }", "Expected a FileSet option keyword"},
        {"FileSet { Name = F; Include = /a }", "Old style Include/Exclude not supported"},
        {"Console { Name = C; Password = p; Job ACL = a, b; Pool ACL = { }", "expected a string"},
        {"Console { Name = C; Password = p; TLS Enable = yes }", "\"TLS Certificate\" file not defined for Console"},
        {"Storage { Name = S; Address = a; Password = p; Device = d; Media Type = m; TLS Require = yes }",
         "TLS required but not configured in Dozuze."},
        {"Director { Name = two; QueryFile = a; Working Directory = /; Pid Directory = /; Password = a }",
         "Only one Director resource permitted"},
    };
    for (const Case& broken : cases) {
        std::string text = file.director() + SMALL_CONFIG + broken.text + "\n";
        EXPECT_THAT(load(text), HasSubstr(broken.complaint)) << broken.text;
        clear();
        // The first round has checked the report and filled whatever stays for good. The second
        // runs the same failing text again, so any block it loses on the error path changes the
        // count.
        uint32_t blocks = sm_buffers;
        load(text);
        clear();
        EXPECT_EQ(sm_buffers, blocks) << broken.text;
    }
    EXPECT_THAT(load(SMALL_CONFIG), HasSubstr("No Director resource defined in"));
    // Both complaints must be in one report, so the check goes on after the first missing record.
    EXPECT_THAT(load(file.director()), testing::AllOf(HasSubstr("No Job records"), HasSubstr("No Messages resource")));
    // The error falls inside a password line, and the report must not repeat the rest of that
    // line.
    EXPECT_THAT(load(file.director() + SMALL_CONFIG + "Client { Name = x; Password { = hidden"),
                Not(HasSubstr("hidden")));
}

// --- File sets ------------------------------------------------------------------------------------------------------

TEST_F(Config, FileSetBlocksKeepTheirOptionsAndNames) {
    // Options blocks pack most switches into a string of letters, opts, and keep patterns in
    // lists. Both forms are checked here, with two Options blocks in one Include to show that they
    // stay apart.
    ASSERT_EQ(load(file.director() + SMALL_CONFIG + R"(
FileSet {
  Name = F
  Include {
    Options { Signature = MD5; Compression = GZIP9; Wild File = *.tmp; Wild File = "/var/*.tmp"; Wild = a*; WildDir = /d }
    Options { Compression = LZO; Signature = sha256; OneFS = no; Verify = pins1; Strip Path = 2; Enhanced Wild = yes
              NoAtime = yes; Exclude = yes; RegexDir = "^/x"; FS Type = ext4; Plugin = "p: x"; Base = b }
    File = /etc
    File = "/with blank"
    Plugin = "mysql:all"
    Exclude Dir Containing = .skip
  }
  Include { Options { Verify = abcdefghijklmnopqrstuvwxyz; Accurate = abcdefghijklmnop } File = /second }
  Exclude { File = /proc; File = "a\\b" }
  Enable VSS = no
}
)"),
              "");
    auto* fileset = get<FILESET>(R_FILESET, "F");
    ASSERT_EQ(fileset->num_includes, 2);
    ASSERT_EQ(fileset->num_excludes, 1);
    EXPECT_FALSE(fileset->enablevss);
    INCEXE* block = fileset->include_items[0];
    ASSERT_EQ(block->num_opts, 2);
    FOPTS* first = block->opts_list[0];
    // Letters follow the order of the keywords: M for MD5, then Z9 for GZIP9.
    EXPECT_STREQ(first->opts, "MZ9");
    // A Wild File without a slash goes into wildbase, and one with a slash into wildfile. The two
    // patterns here differ in nothing else that matters.
    EXPECT_THAT(texts(&first->wildbase), ElementsAre("*.tmp"));
    EXPECT_THAT(texts(&first->wildfile), ElementsAre("/var/*.tmp"));
    EXPECT_THAT(texts(&first->wild), ElementsAre("a*"));
    EXPECT_THAT(texts(&first->wilddir), ElementsAre("/d"));
    FOPTS* second = block->opts_list[1];
    // In order: Zo for LZO, S2 for sha256, f for OneFS = no, Vpins1: for Verify, P2: for Strip
    // Path, then KKe for Enhanced Wild, NoAtime and Exclude. Values of variable length end with a
    // colon, so a reader knows where the next letter starts.
    EXPECT_STREQ(second->opts, "ZoS2fVpins1:P2:KKe");
    EXPECT_THAT(texts(&second->regexdir), ElementsAre("^/x"));
    EXPECT_THAT(texts(&second->fstype), ElementsAre("ext4"));
    EXPECT_THAT(texts(&second->base), ElementsAre("b"));
    EXPECT_STREQ(second->plugin, "p: x");
    EXPECT_THAT(texts(&block->name_list), ElementsAre("/etc", "/with blank"));
    EXPECT_THAT(texts(&block->plugin_list), ElementsAre("mysql:all"));
    EXPECT_STREQ(block->excludedircontaining, ".skip");
    // Long values must arrive uncut: V, 26 letters and a colon make 28 characters, C, 16 letters
    // and a colon make 18, together 46.
    EXPECT_EQ(std::string(fileset->include_items[1]->opts_list[0]->opts),
              "Vabcdefghijklmnopqrstuvwxyz:Cabcdefghijklmnop:");
    // Within quotes a doubled backslash stands for one. Without quotes a backslash is refused, as
    // the table of faults shows.
    EXPECT_THAT(texts(&fileset->exclude_items[0]->name_list), ElementsAre("/proc", "a\\b"));
}

TEST_F(Config, OnlyNamesChangeTheDigestOfAFileSet) {
    auto digest = [&](const std::string& block) {
        EXPECT_EQ(load(file.director() + SMALL_CONFIG + "FileSet { Name = F; Include { " + block + " } }\n"), "");
        // A copy, because MD5Final changes the context it finishes and the resource should keep
        // its own.
        MD5Context context = get<FILESET>(R_FILESET, "F")->md5c;
        uint8_t bytes[MD5_DIGEST_SIZE];
        MD5Final(bytes, &context);
        // The digest is raw bytes and may contain zeros, so the length is given explicitly.
        return std::string(reinterpret_cast<char*>(bytes), sizeof(bytes));
    };
    std::string plain = digest("File = /a; File = /b");
    // A signature and a pattern leave the digest as it was, while a third File line changes it.
    EXPECT_EQ(plain, digest("Options { Signature = MD5; Wild = x } File = /a; File = /b"));
    EXPECT_NE(plain, digest("File = /a; File = /b; File = /c"));
}

// --- Schedules ------------------------------------------------------------------------------------------------------

std::string bits(const unsigned char* set, int count) {
    std::string text;
    int all = 0;
    for (int i = 0; i < count; i++) {
        if (bit_is_set(i, set)) {
            text += (text.empty() ? "" : ",") + std::to_string(i);
            all++;
        }
    }
    return all == count ? "" : text; // every value: not worth a word
}

// Turns a run into a short text and leaves out parts that are empty. "Full 1st sun at 23:05" gives
// "F h23 m5 w0 o0": days, months and weeks of the year are unrestricted and vanish. The minute is
// a single number and always appears.
std::string described(const RUN* run) {
    std::string text;
    auto add = [&](const char* title, const std::string& value) {
        text += value.empty() ? "" : std::string(text.empty() ? "" : " ") + title + value;
    };
    // The exclamation mark tells a level given as Level= from a bare word: "I!" against "F".
    add("", run->level ? std::string(1, static_cast<char>(run->level)) + (run->level_set ? "!" : "") : "");
    add("h", bits(run->hour, 24));
    add("m", std::to_string(run->minute));
    add("d", bits(run->mday, 31));
    // Bit 31 of the days is the last day of the month, whatever its number. The 31 bits before it
    // are the days 1 to 31.
    add("last", bit_is_set(31, run->mday) ? "!" : "");
    add("M", bits(run->month, 12));
    add("w", bits(run->wday, 7));
    add("o", bits(run->wom, 6));
    add("y", bits(run->woy, 54));
    return text;
}

TEST_F(Config, RunLinesBecomeSetsOfTimes) {
    // Days and months count from 0, so "on 15" is d14, but w05 stays 5. Ranges may wrap: "on 25-5"
    // gives 24 to 30 and 0 to 4, and "w52-w01" gives 52, 53, 0 and 1. Two times in one line add
    // their hours but share one minute: 10:00 and 11:15 give h10,11 m15. 12:10am is hour 0 and
    // 12:00pm hour 12.
    const std::pair<const char*, const char*> lines[] = {
        {"Full 1st sun at 23:05", "F h23 m5 w0 o0"},
        {"Level=Incremental Pool=Default mon-fri at 2:00am", "I! h2 m0 w1,2,3,4,5"},
        {"sat-mon at 1:00", "h1 m0 w0,1,6"},
        {"on 25-5 at 12:00pm", "h12 m0 d0,1,2,3,4,24,25,26,27,28,29,30"},
        {"at 10:30", "h10 m30"},
        {"monthly hourly", "m0"},
        {"hourly at 0:35", "m35"},
        {"lastday at 20:00", "h20 m0 dlast!"},
        {"on 1 lastday at 20:00", "h20 m0 d0 last!"},
        {"w52-w01 at 3:00", "h3 m0 y0,1,52,53"},
        {"w05, w07 at 3:00", "h3 m0 y5,7"},
        {"Full daily 15 at 1:00", "F h1 m0"},
        {"on 15 at 10:00", "h10 m0 d14"},
        {"on 15, 16 at 10:00 at 11:15", "h10,11 m15 d14,15"},
        {"weekly 2nd tue at 12:10am", "h0 m10 w2"},
        {"Full at feb 29 10:00", "F h10 m0 d28 M1"},
        {"nov-Feb at 11:00PM", "h23 m0 M0,1,10,11"},
        {"2nd-4th fri at 0:00", "h0 m0 w5 o1,2,3"},
    };
    std::string text = file.director() + SMALL_CONFIG + "Schedule {\n  Name = S\n";
    for (const auto& [line, expected] : lines) {
        text += std::string("  Run = ") + line + "\n";
    }
    // The last line carries the overrides and is checked field by field below, as described() does
    // not show them.
    ASSERT_EQ(load(text + "  Run = Full SpoolData=yes Accurate=no Priority=3 MaxRunSchedTime=\"2 hours\" Storage=File "
                          "Messages=Standard NextPool=Default daily at 1:00 }\n"),
              "");
    // The runs are chained in the order of their lines, so the chain and the table are walked
    // together.
    RUN* run = get<SCHEDULE>(R_SCHEDULE, "S")->run;
    for (const auto& [line, expected] : lines) {
        std::string wanted = expected;
        // described() writes "last!" without a d. The d in the table marks a line with the last
        // day alone; it is removed before the comparison and turned into the two checks that
        // follow.
        size_t only_last = wanted.find("dlast!"); // no other day
        if (only_last != std::string::npos) {
            wanted.erase(only_last, 1);
            EXPECT_EQ(bits(run->mday, 31), "") << line;
            // bits() is also empty when all days are set, so one clear bit proves that there are
            // none.
            EXPECT_FALSE(bit_is_set(0, run->mday)) << line;
        }
        EXPECT_EQ(described(run), wanted) << line;
        run = run->next;
    }
    // Each override has a flag of its own, so that Accurate=no can be told from no Accurate at
    // all: the flag is set although the value is false.
    EXPECT_TRUE(run->spool_data && run->spool_data_set && run->accurate_set && !run->accurate);
    EXPECT_FALSE(run->write_part_after_job_set);
    EXPECT_EQ(run->Priority, 3);
    EXPECT_EQ(run->MaxRunSchedTime, 7200);
    EXPECT_STREQ(run->storage->hdr.name, "File");
    EXPECT_STREQ(run->next_pool->hdr.name, "Default");
    // The 18 lines of the table and the one with the overrides are all there is.
    EXPECT_FALSE(run->next);

    // Near misses of the forms above: minutes need two digits, pm does not go with hour 13, both
    // ends of a range must be of one kind and differ, and weeks end at 53.
    const std::pair<const char*, const char*> refused[] = {
        {"10:30", "Time must be preceded by keyword AT."},
        {"at 25:00", "Bad time specification."},
        {"at 10:60", "Bad time specification."},
        {"at 10:3", "Bad time specification."},
        {"at 13:00pm", "Bad time specification."},
        {"mon-mon", "Invalid month, weekday or position range"},
        {"jan-mon", "Invalid month, weekday or position range"},
        {"at-mon", "Invalid month, week or position day range"},
        {"on 32", "Day number out of range (1-31)"},
        {"on 0-4", "Bad day range specification."},
        {"w54", "Week number out of range (0-53)"},
        {"15 at 10:00", "expected a name"},
        {"someday", "Job type field: someday in run record not found"},
        {"Level=Most at 1:00", "Job level field: Most not found in run record"},
        {"SpoolData=maybe at 1:00", "Expect a YES or NO, got: maybe"},
        {"Level Full", "expected an equals"},
    };
    for (const auto& [line, complaint] : refused) {
        // The line break ends the Run value, so the closing brace is not read as part of it.
        EXPECT_THAT(load(file.director() + SMALL_CONFIG + "Schedule { Name = S; Run = " + line + "\n}\n"),
                    HasSubstr(complaint))
            << line;
    }
}

// --- Show -----------------------------------------------------------------------------------------------------------

std::string shown;
// Passed to dump_resource as its output function, which hands over a format and arguments in
// pieces. The pieces are gathered in shown, which a test has to clear first.
void collect(void*, const char* format, ...) {
    char text[4000];
    va_list arguments;
    va_start(arguments, format);
    bvsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    shown += text;
}

TEST_F(Config, ResourcesAreShownWithoutTheirSecrets) {
    ASSERT_EQ(load(file.director() + EVERYTHING), "");
    // Copy1 already names Nightly as its Verify Job, so this closes a circle. A dump that followed
    // the link into the other job in full would never return.
    get<JOB>(R_JOB, "Nightly")->verifyjob = get<JOB>(R_JOB, "Copy1"); // they verify each other
    shown.clear();
    for (int type = R_FIRST; type <= R_LAST; type++) {
        dump_resource(type, heads[type - R_FIRST], collect, nullptr);
    }
    // JobType is printed as a number, and 66 is the character B. The two spaces and line breaks
    // belong to the expected layout.
    for (const char* line : {
             "Director: name=backup1 MaxJobs=100 FDtimeout=3 mins",
             "Client: name=fd1 address=host1 FDport=1234 MaxJobs=20\n",
             "DeviceName=Disk1 MediaType=LTO StorageId=0\n",
             "Schedule: name=Nights\n  --> Run Level=Full\n      hour=23 \n",
             "Counter: name=Number min=3 max=9 cur=0 wrapcntr=Round\n",
             "FileSet: name=Etc\n      I /etc\n      N\n",
             "      NextPool=Weekly\n",
             "JobDefs: name=Common JobType=66",
             "  --> RegexWhere=!/a!!i,!^!/b!\n",
         }) {
        EXPECT_THAT(shown, HasSubstr(line));
    }
    // The passwords pw1, secretpw and catpw belong to the client, the console and the catalog
    // above. The whole dump is searched, so a secret must not turn up through a linked resource
    // either.
    for (std::string secret : {"dirpw", "pw1", "secretpw", "catpw", "6e6fdf956d04"}) {
        EXPECT_THAT(shown, Not(HasSubstr(secret)));
    }
    EXPECT_STREQ(level_to_str('F'), "Full");
    // An unknown level is shown as its character with the character code, which is 81 for Q.
    EXPECT_STREQ(level_to_str('Q'), "Q (81)");
}

} // namespace
