// The daemon itself beside stand-ins of the scripts that know the hardware: what a console asks of tape libraries, and
// that the configuration which a scan leaves lets the daemon start again.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <csignal>

#include "storage/daemon/management/config_blocks.h"
#include "support/held_port.h"
#include "support/sd_jobs.h"

using namespace sd_harness;
using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
namespace fs = std::filesystem;

// The permissions are replaced, not added to: the owner may read, write and execute, which the
// daemon needs to run the script.
static void write_script(const std::string& name, const std::string& text) {
    write_file(folder + "/scripts/" + name, "#!/bin/sh\n" + text);
    fs::permissions(folder + "/scripts/" + name, fs::perms::owner_all);
}

// One daemon serves the whole suite. SetUpTestSuite builds an installation under folder and starts
// the program there, and each request() opens a director's connection of its own to it. Devices,
// tapes and the configuration file therefore outlive a test, so a test has to undo its changes or
// come last, as the scan does.
class TapeLibrary : public testing::Test {
protected:
    static inline HeldPort* port;
    static inline pid_t daemon = -1;

    // The argument list is complete before the fork, so the child does nothing but execv. The
    // pointers lead into words, which mustn't change once they are collected. Status 99 tells that
    // the program couldn't be started.
    static pid_t run_daemon(std::initializer_list<std::string> options) {
        std::vector<std::string> words{folder + "/bin/dozuzedevice"};
        words.insert(words.end(), options);
        std::vector<char*> arguments;
        for (std::string& word : words) arguments.push_back(word.data());
        arguments.push_back(nullptr);
        const pid_t process = fork();
        if (process != 0) return process;
        execv(arguments[0], arguments.data());
        _exit(99);
    }

    static void SetUpTestSuite() {
        port = new HeldPort;
        // The test program lies in a folder directly below the build folder, so two steps up from
        // the executable lead to the build folder, where bin/dozuzedevice is.
        const fs::path build = fs::read_symlink("/proc/self/exe").parent_path().parent_path();
        std::string drives;
        for (const char* index : {"0", "1"}) {
            drives += std::string("Device { Name = \"drive") + index + "\"; Drive Index = " + index +
                      "; Archive Device = FOLDER/drive" + index +
                      "\n Media Type = Disk; Device Type = vtape; Autochanger = yes; AlwaysOpen = no; Maximum Open "
                      "Wait = 0 }\n";
        }
        // The brace in the comment, and the brace, escaped quote and # inside the Description, are
        // there for the code that cuts blocks out of this text. Counting braces without regard to
        // comments and strings would find wrong ends, and the later comparisons of the whole file
        // would fail.
        configure(
            "SDAddresses = { ipv4 = { addr = 127.0.0.1; port = " + std::to_string(port->number) + " } }",
            drives +
                "# the old hand; {\nAutochanger { Name = \"the library\"; Device = drive0, drive1; Changer Device = "
                "FOLDER/library\n"
                "  Changer Command = \"" +
                (build / "../../tests/support/changer").string() +
                " %c %o %S %a %d\" }\n"
                "Device { Description = \"{ \\\" #\"; Name = \"by hand\"; Media Type = File; Archive Device = "
                "FOLDER/volumes; Random Access = "
                "yes }\n");
        for (const char* name : {"bin", "etc", "log", "scripts", "library/slots/1", "library/slots/2"}) {
            fs::create_directories(folder + "/" + name);
        }
        // A tape is a plain file in the folder of its slot. It starts empty, so its size tells
        // later whether it has a label or has been erased.
        for (const char* name : {"1/Tape1", "2/Tape2"}) write_file(folder + "/library/slots/" + name, "");
        fs::copy_file(build / "bin/dozuzedevice", folder + "/bin/dozuzedevice");
        write_file(folder + "/log/log.ini", "[Cfg]\nDebug=1\nTrace=1\n");
        // The copy fails as long as there is no file "found", so a scan fails until a test writes
        // one.
        write_script("tsg.sh", "cp " + folder + "/found " + folder + "/etc/nvchnger.conf\n");
        // The script repeats its arguments, so that answers show how it was called. Erasing
        // empties the file given as second argument, listing a library ends with status 2, and
        // other commands succeed.
        write_script("stapeinfo.sh", "echo \"$@\"\ncase $1 in erasetape) : >\"$2\" ;; listlib) exit 2 ;; esac\n");
        // The configuration moves to the etc folder of the installation before the start, because
        // the daemon rewrites it there and the tests compare that file.
        fs::rename(folder + "/sd.conf", config_file());
        // With -f the process stays the daemon itself, so the pid from the fork is the one to
        // signal and wait for at the end.
        daemon = run_daemon({"-f", "-c", config_file()});
    }
    static void TearDownTestSuite() {
        kill(daemon, SIGTERM);
        // The daemon is waited for before the port is given up, so it can't still be using it.
        waitpid(daemon, nullptr, 0);
        delete port;
    }

    static std::string config_file() { return folder + "/etc/dozuzedevice.conf"; }

    static BSOCK* call() {
        BSOCK* socket = new_bsock();
        // The daemon may still be starting. 1200 tries with pauses of 50 ms allow it about a
        // minute; after that the socket is returned unconnected and the caller's exchange fails.
        for (int tries = 0; tries < 1200; tries++) {
            int fatal = 0;
            if (socket->open(nullptr, "Storage daemon", "127.0.0.1", nullptr, port->number, 0, &fatal)) break;
            bmicrosleep(0, 50000);
        }
        return socket;
    }
    // All that the daemon answers.
    static std::string request(int type, const std::string& argument = "x") {
        // The connection lasts for this one request and closes when the function returns, so a
        // request can be made while another director's job is open.
        DirectorLink director(call(), "dir1", "secret");
        director.send("Master type=" + std::to_string(type) + " cmd=" + argument + "\n");
        std::string answer;
        // Lines are joined until a signal arrives in place of text, so the result has the output
        // of scripts first and the verdict last.
        for (Message line; (line = director.receive()).signal == 0;) answer += line.text;
        return answer;
    }
};

// The good verdict ends with a newline and the bad one doesn't; the exact comparisons depend on
// that.
static const char OK[] = "Master cmd handle ok\n";
static const char FAILED[] = "Master cmd handle failed.";

TEST_F(TapeLibrary, LoadsAndUnloads) {
    // The byte \1 stands for a blank inside a value. This load counts drives from 1: drives:2
    // reaches the changer as drive 1, and the tape appears as the file drive1.
    EXPECT_THAT(request(10, "devname=the\1library cmdparam=drives:2,slot:1"),
                AllOf(HasSubstr("load slot 1, drive 1"), EndsWith(OK)));
    EXPECT_TRUE(fs::exists(folder + "/drive1"));
    // The unload that undoes it is written drives:1,slot:0, and Tape1 is back in slot 1. Here \1
    // separates the fields as well.
    EXPECT_THAT(request(11, "devname=the\1library\1cmdparam=drives:1,slot:0"), EndsWith(OK));
    EXPECT_TRUE(fs::exists(folder + "/library/slots/1/Tape1"));
    // Drive 0 lies below the range of a load and is refused before the changer says anything, so
    // the answer is the bare verdict. Slot 7 below does get as far as the changer, whose words
    // come before the verdict.
    EXPECT_EQ(request(10, "devname=the\1library cmdparam=drives:0,slot:1"), FAILED);
    EXPECT_THAT(request(10, "devname=the\1library cmdparam=drives:2,slot:7"),
                AllOf(HasSubstr("slot 7 is empty"), EndsWith(FAILED)));
    EXPECT_EQ(request(10, "devname=the\1library"), FAILED);
    EXPECT_EQ(request(15), FAILED);
}

// An erased tape was the right one, and nobody's.
TEST_F(TapeLibrary, ErasesOnlyIdleTapes) {
    const std::string tape = folder + "/library/slots/1/Tape1";
    {
        DirectorLink director(call(), "dir1", "secret");
        // The label gives the tape some content and makes its name known, which the job below
        // needs in order to reserve it.
        director.send("label the\1library VolumeName=Tape1 PoolName=p MediaType=Disk Slot=1 drive=0\n");
        std::string answer = director.answer();
        while (answer.starts_with("33")) answer = director.answer(); // what the changer does
        EXPECT_THAT(answer, HasSubstr("3000 OK label."));
    }
    // The size after labelling is the measure: unchanged means that an erase was refused, zero
    // that it was done.
    const uint64 labelled = fs::file_size(tape);
    EXPECT_GT(labelled, 1000u);
    {
        // This block is the lifetime of the job. As long as its connection is open it holds Tape1,
        // and the end of the block lets go of it.
        DirectorLink job(call(), "dir1", "secret");
        job.ask(DirectorLink::job_line(1, "job"));
        job.send("use storage=st media_type=Disk pool_name=p pool_type=Backup append=1 copy=0 stripe=0\n");
        job.send("use device=drive0\n");
        // The first end-of-data closes the list of devices for this storage, the second the list
        // of storages. Only then does the daemon look for a volume.
        job.socket->signal(BNET_EOD);
        job.socket->signal(BNET_EOD);
        EXPECT_THAT(job.answer(), HasSubstr("FindMedia=1"));
        Catalog catalog;
        catalog.add_volume("Tape1", 1);
        EXPECT_THAT(job.ask(catalog.answer("CatReq Job=job FindMedia=1 ")), HasSubstr("3000 OK use device"));
        // The erase arrives over a second connection while the job has the tape. It must fail and
        // leave the file as long as it was.
        EXPECT_THAT(request(12, "devname=the\1library cmdparam=drives:2,slot:1"), EndsWith(FAILED));
        EXPECT_EQ(fs::file_size(tape), labelled);
    }
    // Each try is itself an erase request, so the loop ends with the one that succeeded. The 1000
    // pauses of 50 ms bound the wait at about 50 seconds besides the requests.
    for (int tries = 0; tries < 1000 && !request(12, "devname=the\1library cmdparam=drives:2,slot:1").ends_with(OK);
         tries++) {
        bmicrosleep(0, 50000); // until the job has given the tape up
    }
    EXPECT_EQ(fs::file_size(tape), 0u);
}

TEST_F(TapeLibrary, ListsWhatTheScriptSays) {
    // The whole answer is compared: what the script printed, then the report of its status 2, then
    // the verdict. The script is given the path of the changer device, not the name of the
    // library.
    EXPECT_EQ(request(13, "devname=the\1library"),
              "listlib " + folder + "/library\nRunscript: " + folder + "/scripts/stapeinfo.sh listlib " + folder +
                  "/library returned non-zero status=2. ERR=Child exited with code 2\n" + FAILED);
    EXPECT_EQ(request(13, "devname=other"), FAILED);
}

// Whoever wrote the rest finds it as it was, and the daemon starts again: a drive that its library names stays.
TEST_F(TapeLibrary, DevicesComeAndGo) {
    const std::string config = read_file(config_file());
    // The folder's name contains something that looks like a field, " type=1 ". In the request its
    // blanks are \1, so the path must be taken whole even when \1 also separates the fields.
    fs::create_directory(folder + "/new type=1 disk");
    for (const std::string blank : {" ", "\1"}) { // between the fields
        EXPECT_EQ(request(4, "devname=new" + blank + "devpath=" + folder + "/new\1type=1\1disk" + blank + "userid=7"),
                  OK);
        // The old text must be the unchanged beginning of the new one, so a device is added at the
        // end.
        EXPECT_EQ(read_file(config_file()).substr(0, config.size()), config);
        EXPECT_THAT(read_file(config_file()), HasSubstr("Archive Device = \"" + folder + "/new type=1 disk\""));
        EXPECT_THAT(request(3, "userid=7"), HasSubstr("new Disk " + folder + "/new type=1 disk "));
        // The autochanger's block names drive0; deleting the drive would leave a library with a
        // missing device, so the request is refused.
        EXPECT_EQ(request(5, "devname=drive0" + blank + "userid=0"), FAILED);
        EXPECT_EQ(request(5, "devname=new" + blank + "userid=7"), OK);
        // After adding and deleting, the file is the same to the byte, so the second round with
        // the other separator starts from the same state.
        EXPECT_EQ(read_file(config_file()), config);
        EXPECT_THAT(request(3, "userid=7"), Not(HasSubstr("new type")));
    }
}

TEST_F(TapeLibrary, NoLogHasTheKeyOfABucket) {
    // The secret itself contains \1type=, which resembles the start of another field. Hiding it in
    // the log must not stop there, and the configuration must have it with a real blank.
    const std::string key = R"({"cloud_node":"node","cloud_keyid":"id","cloud_keyinfo":"hidden)"
                            "\1type=\"}";
    EXPECT_EQ(request(14, "devname=cloud\1devobj=bucket\1type=1\1keyinfo=" + key + "\1userid=7"), OK);
    EXPECT_THAT(read_file(config_file()), HasSubstr("hidden type="));
    EXPECT_EQ(request(5, "devname=cloud userid=7"), OK);
    // Here the key comes without its keyinfo= and in the next line with an unknown command.
    // Refused requests are logged too and must hide it all the same.
    EXPECT_EQ(request(14, "devname=cloud " + key), FAILED);
    EXPECT_EQ(request(15, key), FAILED);
    std::string log;
    for (const auto& file : fs::directory_iterator(folder + "/log")) log += read_file(file.path());
    // The two expected lines prove that the daemon has logged these requests; without them an
    // empty log would pass the check for the hidden word.
    EXPECT_THAT(log,
                AllOf(HasSubstr("|End AddCloudDevice."), HasSubstr("No handle cmdtype:15,"), Not(HasSubstr("hidden"))));
}

// All that was written by hand stays; libraries that can't be used are left out, and a shared drive is written once.
TEST_F(TapeLibrary, AScanIsForTheNextStart) {
    // No test before this one writes the file "found", so the script fails and the scan has
    // nothing to read. The order of the tests matters here.
    EXPECT_THAT(request(9),
                AllOf(HasSubstr("Access to tape device configuration information failure."), EndsWith(FAILED)));
    // AB_Drive1 belongs to two libraries, A and B. Beside them stand a library without drives, a
    // drive of an unlisted library, a line without any structure, an identifier with a semicolon,
    // and a drive with a name of 200 letters. Two libraries are counted in the end.
    write_file(folder + "/found", "Changer_A /dev/sg1 A\nChanger_B /dev/sg2 B\nChanger_Empty /dev/sg3 none\n"
                                  "AB_Drive1 /dev/nst0 x y\nA_Drive12 /dev/nst1 x y\nnonsense\nC_Drive1 /dev/nst2 x y\n"
                                  "Changer_D /dev/sg4 D;x\n" +
                                      std::string(200, 'A') + "_Drive0 /dev/nst3 x y\n");
    EXPECT_THAT(request(9),
                AllOf(HasSubstr("2 tape libraries are found."), EndsWith("End scan tape library." + std::string(OK))));
    const std::string saved = folder + "/etc/dozuze-tmp.conf";
    std::string config = read_file(saved);
    // The scanned libraries take the place of the former one and its drives, while the device
    // written by hand and the director's password are carried over.
    EXPECT_THAT(config, AllOf(HasSubstr("Name = \"Changer_A\""), HasSubstr("by hand"), HasSubstr("Password = secret"),
                              HasSubstr("Drive Index = 2"), HasSubstr("mtx-changer %c %o %S %a %d\""),
                              Not(HasSubstr("the library")), Not(HasSubstr("drive0")), Not(HasSubstr("Empty")),
                              Not(HasSubstr("C_Drive"))));
    EXPECT_EQ(fs::status(saved).permissions(), fs::perms::owner_read | fs::perms::owner_write);

    fs::create_directory(folder + "/late"); // a device that comes before the next start is there after it
    EXPECT_EQ(request(4, "devname=late devpath=" + folder + "/late userid=1"), OK);
    // The saved file is read again, because adding the device has changed it: the next start uses
    // this file, and a device missing from it would be lost.
    config = read_file(saved);
    EXPECT_THAT(config, AllOf(HasSubstr("Name = \"late\""), HasSubstr("Name = \"Changer_A\""), HasSubstr("by hand"),
                              HasSubstr("Password = secret")));
    // The start value isn't zero, so a waitpid that fails can't pass for a successful end.
    int status = -1;
    waitpid(run_daemon({"-t", "-c", config_file()}), &status, 0); // it puts the saved one there
    EXPECT_EQ(status, 0);
    EXPECT_EQ(read_file(config_file()), config);
}
