// Conversations with the director's port: what is said in which order, what access lists keep back, and that no console
// disturbs another one or the director.
#include <gmock/gmock.h>

#include <fstream>
#include <random>

#include "../job/job_fixture.h"
#include "console_peer.h"
#include "lib/messages/deliver.h"

namespace {

using testing::HasSubstr;
using testing::Not;

// The pool Third is in no Pool ACL, and its name is replaced by write(). The console limited has
// no Job or Client ACL, locked has no Catalog ACL, and a list that is absent permits nothing.
constexpr char resources[] = R"(
Client { Name = local; Address = localhost; Password = fdpw; Catalog = Real }
Storage { Name = File; Address = localhost; Password = sdpw; Device = Disk1; Media Type = File }
Pool { Name = Default; Pool Type = Backup }
Pool { Name = Second; Pool Type = Backup }
Pool { Name = Third; Pool Type = Backup }
FileSet { Name = Etc; Include { File = /etc } }
Messages { Name = ToConsoles; console = all }
Job { Name = Idle; Type = Admin; AgentType = file_system; Client = local; FileSet = Etc; Storage = File; Pool = Default
  Messages = ToConsoles }
Console { Name = limited; Password = x; Command ACL = status, version, create, messages, .pools, show
  Catalog ACL = *ALL*; Pool ACL = default, Second }
Console { Name = locked; Password = x; Command ACL = create }
)";

// A director in all but its listener and its jobs' daemons.
class Session : public testing::Test {
protected:
    // The order matters: the catalog's name goes into the file, the file must exist before the
    // configuration is loaded, and the catalogs are prepared from the loaded resources.
    Session() : catalog_(CatalogServer::instance().add_catalog()) {
        write("Third");
        // A copy on the heap, since the destructor releases it with bfree_and_null.
        configfile = bstrdup(file_.path.c_str());
        start_configuration();
        prepare_catalogs(CAT_UPDATE_AND_FIX);
        // The lock outlives a single test, so only the first session in the process sets up the
        // console messages.
        if (!rwl_is_init(&con_lock)) init_console_msg(working_directory);
        start_watchdog();
        init_job_server(5);
    }
    // The job server and the watchdog stop first, because their threads may still use the
    // configuration that is freed next.
    ~Session() override {
        term_job_server();
        stop_watchdog();
        EXPECT_TRUE(free_configuration()) << "a session still pins the configuration";
        bfree_and_null(configfile);
    }

    // The configuration, with another name for its third pool.
    void write(const std::string& third) {
        std::string text = resources;
        // Replaces the first "Third" only, so the name must not appear earlier in the resources.
        text.replace(text.find("Third"), 5, third);
        file_.write(file_.director("Messages = ToConsoles\n") + "Catalog { Name = Real; dbname = " + catalog_ +
                    "; dbuser = " + catalog_ + "; dbpassword = " + catalog_ + "; dbsocket = \"" +
                    CatalogServer::instance().socket() + "\" }\n" + text);
    }

    // Reads the password as the loaded configuration holds it, so the configuration must have been
    // started before.
    static std::string limited() { return reinterpret_cast<CONSOLE*>(GetResWithName(R_CONSOLE, "limited"))->password; }

    // Without a job the message follows the director's own Messages resource, which sends
    // everything to the consoles. The text goes in as an argument, so a percent sign in it is
    // harmless to the format.
    static void tell_consoles(const char* text) { Jmsg(nullptr, M_INFO, 1, "%s", text); }

    ConfigFile file_;
    std::string catalog_;
};

TEST_F(Session, SignalsTellAProgramWhatIsWhat) {
    ConsolePeer console;
    console.login();
    const std::string version = "backup1 Version: 4.0 (2017-11-01) x86_64-unknown-linux-gnu redhat  \n";
    // A number in angle brackets is a signal. In this mode <-1> ends an answer when the session
    // waits for a command and <-27> when it waits for the answer to a question. Later tests tell
    // the two apart by it.
    EXPECT_EQ(console.say("version"), version + "<-1>");
    EXPECT_EQ(console.say(""), "<-1>");
    EXPECT_EQ(console.say("."), "<-1>");
    EXPECT_EQ(console.say("nonsense"), "nonsense: is an invalid command.\n<-1>");
    EXPECT_EQ(console.say("delete"),
              "Automatically selected Catalog: Real\nUsing Catalog \"Real\"\n"
              "In general it is not a good idea to delete either a\nPool or a Volume since they may contain data.\n\n"
              "You have the following choices:\n     1: volume\n     2: pool\n     3: jobid\n"
              "Choose catalog item to delete (1-3): <-27>");
    // A wrong number repeats the question but not the list.
    EXPECT_EQ(console.say("4"), "Please enter a number between 1 and 3\nChoose catalog item to delete (1-3): <-27>");
    EXPECT_EQ(console.say("."), "Selection aborted, nothing done.\nNothing done.\n<-1>");

    // From here on the signals frame the output: <-16> and <-15> enclose what a command does, and
    // <-18> follows when the next one is awaited.
    EXPECT_EQ(console.say(".api 1"), "<-15><-18>");
    EXPECT_EQ(console.say("version"), "<-16>" + version + "<-15><-18>");
    EXPECT_EQ(console.say("."), "<-16><-15><-18>");
    // An empty line gets no frame, while a lone "." does.
    EXPECT_EQ(console.say(""), "<-18>");
    // For an unknown command <-21> comes instead of the frame.
    EXPECT_EQ(console.say("nonsense"), "<-21>nonsense: is an invalid command.\n<-18>");
    // The entries of a list now come without numbers or line ends, between <-11> and <-12>, so
    // they run together here. They are still answered by position: 2 is pool, and in the next list
    // 2 is Second.
    EXPECT_EQ(
        console.say("delete"),
        "<-16><-20>In general it is not a good idea to delete either a\n"
        "Pool or a Volume since they may contain data.\n\n"
        "<-11>You have the following choices:\nvolumepooljobid<-12><-19><-28>Choose catalog item to delete (1-3): ");
    EXPECT_EQ(console.say("2"), "<-11>Defined Pools:\nDefaultSecondThird<-12><-19><-28>Select the Pool (1-3): ");
    EXPECT_EQ(console.say("2"), "<-24><-28>Are you sure you want to delete Pool \"Second\"? (yes/no): ");
    // Anything but yes or no asks the same question again and deletes nothing.
    EXPECT_EQ(console.say("perhaps"), "<-24><-28>Are you sure you want to delete Pool \"Second\"? (yes/no): ");
    EXPECT_EQ(console.say("no"), "<-15><-18>");
    // A signal sent by the console is answered as well, without a command.
    console.socket->signal(BNET_STATUS);
    EXPECT_EQ(console.hear(), "<-5><-18>");
    console.socket->fsend("quit");
    EXPECT_EQ(console.hear(), "<-16><-15><end>");
    // All three pools have a record and the "no" kept the one of Second.
    EXPECT_EQ(CatalogServer::instance().sql("SELECT COUNT(*) FROM Pool", catalog_), "3\n");
}

TEST_F(Session, AccessListsHoldOnEveryRoad) {
    ConsolePeer console;
    console.login("limited", limited().c_str());
    // Each answer is a part of what comes back. "v" does not stand for version, capital letters
    // open nothing, and ".quits" does not profit from the exception for quit. The ACL entry
    // "default" admits the pool Default, but the typed "second" does not find Second and leads to
    // the list.
    const struct {
        const char* typed;
        const char* answer;
    } cases[] = {
        {"version", "backup1 Version"},
        {"v", "v: is an invalid command.\n<-1>"},
        {"list pools", "list: is an invalid command.\n<-1>"},
        {"LIST pools", "LIST: is an invalid command.\n<-1>"},
        {"QUIT", "QUIT: is an invalid command.\n<-1>"},
        {".sql query=\"select 1\"", ".sql: is an invalid command.\n<-1>"},
        {".quits", ".quits: is an invalid command.\n<-1>"},
        {"create pool=Third catalog=Real", "The defined Pool resources are:\n     1: Default\n     2: Second\nSelect"},
        {".pools", "Default\nSecond\n<-1>"},
        {"create client=local", "No authorization for Client \"local\"\n<-1>"},
        {"create job=Idle", "No authorization for Job \"Idle\"\n<-1>"},
        {"create pool=second", "The defined Pool resources are:\n"},
        {"create pool=Second", "Error: Pool Second already exists.\n"},
    };
    for (const auto& one : cases) {
        std::string answer = console.say(one.typed);
        EXPECT_THAT(answer, HasSubstr(one.answer)) << one.typed;
        // The hidden pool must not appear in any answer, not even when it was asked for by name.
        EXPECT_THAT(answer, Not(HasSubstr("Third"))) << one.typed;
        // Some cases end at a question. Unless it is closed, the next command would be taken as
        // its answer.
        if (answer.ends_with("<-27>")) console.say(".");
    }
    console.socket->fsend("quit"); // whatever the list says
    EXPECT_EQ(console.receive(), "<end>");

    ConsolePeer locked;
    // Both consoles are configured with the same password, so that of limited serves here too.
    locked.login("locked", limited().c_str());
    EXPECT_THAT(locked.say("create catalog=Real"), HasSubstr("No authorization for Catalog \"Real\"\n"));
    // With no catalog permitted, the list to choose from is empty and the command ends there.
    EXPECT_THAT(locked.say("create"), HasSubstr("Selection list for \"Catalog\" is empty!\n"));
}

TEST_F(Session, MessagesGoToTheFirstThatAsks) {
    ConsolePeer one, two;
    one.login();
    two.login();
    EXPECT_EQ(one.say("messages"), "You have no messages.\n<-1>");
    tell_consoles("The first tape is full.\n");
    tell_consoles("So is the second.\n");
    // The notice is given once for the waiting messages. The next command does not repeat it.
    EXPECT_THAT(one.say("version"), HasSubstr("You have messages.\n<-1>"));
    EXPECT_THAT(one.say("version"), Not(HasSubstr("You have messages.")));
    // Turning the display on fetches the waiting messages at once, so the other console finds none
    // afterwards.
    EXPECT_THAT(two.say("autodisplay ON"), HasSubstr("The first tape is full.\n"));
    EXPECT_EQ(one.say("messages"), "You have no messages.\n<-1>");
    // Delivered messages are removed from the file, so reading it meets the end at once.
    EXPECT_EQ(std::ifstream(con_fname).peek(), EOF);
    tell_consoles("A third one is needed.\n");
    EXPECT_THAT(two.say("version"), HasSubstr("A third one is needed.\n"));

    // As long as this job exists, the "wait" below has something to wait for and does not return.
    DirJcr* job = new_dir_jcr();
    job->JobId = 1;
    tell_consoles("It was the last one.\n");
    two.socket->fsend("wait"); // for the job, until the operator has gone
    // This session still has its display on, but nobody listens any more. The message must not be
    // used up by it and has to remain for the other console.
    two.end();
    EXPECT_THAT(one.say("messages"), HasSubstr("It was the last one.\n"));
    free_jcr(job);
}

// It has asked for more than the connection holds and takes none of it.
TEST_F(Session, AConsoleThatStopsReadingDisturbsNobody) {
    // 5000 lines of 1001 bytes make about 5 MB, more than the buffers of the connection take in.
    std::string line(1000, 'x');
    for (int i = 0; i < 5000; i++) tell_consoles((line + "\n").c_str());
    ConsolePeer silent, listing, working;
    silent.login();
    listing.login();
    working.login();
    silent.socket->fsend("messages");
    // A second console that sends commands without reading: its answers block in another place
    // than the messages do.
    for (int i = 0; i < 100; i++) listing.socket->fsend("show all");
    // Waits up to a minute until the session of silent has taken over the messages, so the next
    // one counts as new.
    for (int i = 0; i < 60000 && console_msg_pending; i++) usleep(1000);

    tell_consoles("Still here.\n");
    EXPECT_THAT(working.say("messages"), HasSubstr("Still here.\n"));
    EXPECT_THAT(working.say("list pools catalog=Real"), HasSubstr("| Default"));
    // The reload and the job must get through while two sessions are stuck in their output.
    EXPECT_TRUE(reload_configEx());
    DirJcr* jcr = new_dir_jcr();
    ASSERT_TRUE(set_jcr_defaults(jcr, reinterpret_cast<JOB*>(GetResWithName(R_JOB, "Idle"))));
    EXPECT_GT(run_job(jcr), 0u);
    // The count falls to 1 when the job's thread has let go of it and only the test's reference is
    // left. Only then is the status final.
    for (int i = 0; i < 60000 && jcr->use_count() > 1; i++) usleep(1000);
    EXPECT_EQ(jcr->getJobStatus(), JS_TERMINATED);
    free_jcr(jcr);
}

TEST_F(Session, RubbishEndsNoSession) {
    ConsolePeer console;
    console.login();
    // The fixed seed gives the same lines in each run, so a failure can be repeated.
    std::mt19937 random(7);
    const std::string words[] = {
        "show",  "help", "messages", "\"",     "=",   "==",      "jobid=", "pool=",   "\\",
        "%s%n%", "...",  ".pools",   "create", "gui", ".levels", "on",     "volume=", "delete"};
    for (int i = 0; i < 500; i++) {
        std::string line;
        for (size_t n = random() % 60; n > 0; n--) {
            // About one piece in four is a random byte, zero and control characters included; the
            // others are words that lead into real commands.
            if (random() % 4 == 0) {
                line += static_cast<char>(random() % 256);
            } else {
                line += words[random() % std::size(words)] + (random() % 2 ? " " : "");
            }
        }
        // Such lines could end the session by right, and the loop needs it to go on.
        if (line.starts_with("quit") || line.starts_with(".q")) continue;
        // Sent with its length, because the line may contain zero bytes.
        console.socket->send_data(line.data(), static_cast<int32_t>(line.size()));
        // The words can happen to open a question, even several in a row. Each is left with "."
        // until the session waits for a command again.
        std::string answer = console.hear();
        while (answer.ends_with("<-27>")) answer = console.say(".");
        ASSERT_TRUE(answer.ends_with("<-1>")) << i << ": " << line;
    }
    // A line of a million characters gets the ordinary error message, and the session keeps
    // working after it.
    std::string longest(1000000, 'a');
    EXPECT_THAT(console.say(longest), HasSubstr("aaa: is an invalid command.\n<-1>"));
    EXPECT_THAT(console.say("version"), HasSubstr("backup1 Version"));

    console.socket->fsend("delete"); // and goes away at the question
    console.hear();
    // The session has to end at its open question; otherwise it would still hold the configuration
    // when the destructor frees it.
    console.end();
}

TEST_F(Session, FollowsAReload) {
    // Both sessions begin before the first reload and stay open through all three.
    ConsolePeer console, limited_console;
    console.login();
    limited_console.login("limited", limited().c_str());
    EXPECT_THAT(console.say("list pools catalog=Real"), HasSubstr("Second"));
    for (const char* name : {"Fourth", "Fifth", "Sixth"}) {
        write(name);
        ASSERT_TRUE(reload_configEx());
        // No catalog is named here, so the message shows that the session selects it anew from the
        // reloaded configuration.
        EXPECT_THAT(console.say("list pools"), HasSubstr("Using Catalog \"Real\"\n"));
        EXPECT_THAT(console.say("show pools"), HasSubstr(std::string("name=") + name));
        // The access list still holds after the reload: the renamed pool stays hidden under each
        // of its names.
        EXPECT_EQ(limited_console.say(".pools"), "Default\nSecond\n<-1>");
    }
}

} // namespace
