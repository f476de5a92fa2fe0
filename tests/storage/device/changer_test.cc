// A tape library: two drives, some slots, and a changer program that does as it is told. Its log shows what was asked of
// it, and that never two at once.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "storage/device/autochanger.h"
#include "storage/device/vtape.h"
#include "support/sd_jobs.h"

using namespace sd_harness;
using testing::ElementsAre;
using testing::HasSubstr;
namespace fs = std::filesystem;

// Jobs run against a daemon whose tapes are plain files: a slot is a directory, and loading moves
// the file to a drive's path. A test steers the changer program through files in "told" and reads
// its calls from "log", while a catalog in the test decides which tape a job is offered. The
// daemon lives for the whole suite, but slots, orders and log are made anew before each test.
// After each one the daemon must be idle and the log must show no overlapping calls.
class Changer : public testing::Test {
protected:
    static void SetUpTestSuite() {
        // Found from the test's own executable, so the working directory doesn't matter.
        const std::string program = fs::read_symlink("/proc/self/exe").parent_path() / "../../../tests/support/changer";
        // With one job per drive, two jobs that ask for the library have to take both drives.
        const std::string items = "Media Type = Disk; Device Type = vtape; LabelMedia = yes; Autochanger = yes\n"
                                  "  Maximum Concurrent Jobs = 1; Maximum Block Size = 20480; Maximum Open Wait = 0; "
                                  "Maximum Rewind Wait = 0\n";
        start_storage_daemon("",
                             "Device { Name = drive0; Archive Device = FOLDER/drive0; Drive Index = 0\n" + items +
                                 "  AlwaysOpen = no }\nDevice { Name = drive1; Archive Device = FOLDER/drive1\n"
                                 "  Drive Index = 1; AlwaysOpen = no\n" +
                                 items +
                                 "}\nAutochanger { Name = library; Device = drive0, drive1\n  Changer Device = FOLDER\n"
                                 "  Changer Command = \"" +
                                 program + " %c %o %S %a %d\" }\n");
    }
    void SetUp() override {
        for (const char* name : {"slots", "told", "log", "from0", "from1"}) fs::remove_all(folder + "/" + name);
        fs::create_directory(folder + "/told");
        for (int slot = 1; slot <= 5; slot++) fs::create_directories(folder + "/slots/" + std::to_string(slot));
    }
    void TearDown() override {
        EXPECT_TRUE(daemon_is_idle());
        std::istringstream calls(log());
        bool is_end = log().starts_with("end"); // of a call that the daemon's start made
        // A call's line and its "end" must take turns. Two calls at once would log "load 1 0",
        // "loaded 0 1", "end", "end", and the second line would already fail.
        for (std::string line; std::getline(calls, line); is_end = !is_end) EXPECT_EQ(line == "end", is_end) << log();
    }
    static std::string log() { return read_file(folder + "/log"); }
    static std::string tape(int slot) {
        return folder + "/slots/" + std::to_string(slot) + "/Tape" + std::to_string(slot);
    }
    // Slots with the tapes Tape1, Tape2 ..., known to the catalog.
    struct Library {
        Catalog catalog;
        explicit Library(int tapes) {
            // The catalog offers only the tapes that are added here, so a job can't get out of
            // trouble with a new volume.
            catalog.makes_volumes = false;
            for (int slot = 1; slot <= tapes; slot++) {
                // An empty file is a blank tape, which the daemon may label at its first use
                // because of LabelMedia.
                write_file(tape(slot), "");
                catalog.add_volume("Tape" + std::to_string(slot), slot);
            }
        }
    };
    static void expect_good(const JobLink& job) {
        EXPECT_TRUE(job.is_flawless()) << job.end << testing::PrintToString(job.messages) << log();
    }
    static void tell(const std::string& operation, const std::string& what) {
        // An order holds for every later call of that operation until its file is removed.
        write_file(folder + "/told/" + operation, what + "\n");
    }
};

TEST_F(Changer, TwoJobsOverSeveralTapes) {
    Library library(5);
    // Small enough that the jobs outgrow a tape and need the changer in the middle of their data.
    library.catalog.max_volume_bytes = 400'000;
    const Records sent[] = {files(1, 60, 20000), files(2, 60, 20000)};
    // Both jobs are started before either sends data, so each holds a drive of its own when the
    // writing begins.
    Backup first(library.catalog, "over.1", "library"), second(library.catalog, "over.2", "library");
    EXPECT_THAT(first.used, HasSubstr("drive0"));
    EXPECT_THAT(second.used, HasSubstr("drive1"));
    std::thread other([&] { second.store(sent[1]); });
    first.store(sent[0]);
    other.join();
    expect_good(first);
    expect_good(second);
    // Back in their slots, where they were found.
    for (int slot = 1; slot <= 5; slot++) EXPECT_TRUE(fs::exists(tape(slot))) << log();
    // Both at once again, partly from the same tapes.
    Restore back_first(library.catalog, library.catalog.bootstrap("over.1", {{1, 60}}), "library");
    // Only parts of the second job: file 7 and the last two, which may be on different tapes.
    Restore back_second(library.catalog, library.catalog.bootstrap("over.2", {{7, 7}, {59, 60}}), "library");
    Records some;
    std::thread reader([&] { some = back_second.fetch(); });
    EXPECT_TRUE(back_first.fetch() == sent[0]);
    // The thread fills "some", so it may be looked at only after the join.
    reader.join();
    expect_good(back_first);
    expect_good(back_second);
    for (const Piece& piece : some) EXPECT_TRUE(piece.index == 7 || piece.index >= 59);
    EXPECT_EQ(some.back(), sent[1].back());
}

// Somebody has put the tape into the one drive, and the job gets the other one.
TEST_F(Changer, TakesATapeOutOfAnotherDrive) {
    Library library(2);
    // Lets the second job append to Tape1 instead of taking a fresh tape.
    library.catalog.max_volume_jobs = 9;
    Backup before(library.catalog, "swap.1", "drive0");
    before.store(files(1, 5, 1000));
    expect_good(before);
    fs::rename(tape(1), folder + "/drive1");
    // The changer program's note of what drive 1 holds and where it came from: slot 1, Tape1. It
    // is written by hand because the tape was moved without the program.
    write_file(folder + "/from1", "1 Tape1\n");
    // Only the calls for the second job shall be found below.
    fs::remove(folder + "/log");
    const Records sent = files(2, 5, 1000);
    Backup job(library.catalog, "swap.2", "drive0");
    job.store(sent);
    expect_good(job);
    // Slot first, then drive: Tape1 goes from drive 1 back to slot 1, and from there into drive 0.
    EXPECT_THAT(log(), HasSubstr("unload 1 1\n"));
    EXPECT_THAT(log(), HasSubstr("load 1 0\n"));
    // Read in the other drive, so the tape has to be loaded there once more.
    Restore restore(library.catalog, library.catalog.bootstrap("swap.2", {{1, 5}}), "drive1");
    EXPECT_TRUE(restore.fetch() == sent);
}

// Two restores want one tape: one after the other gets it, whoever asks first.
TEST_F(Changer, OneTapeForTwoRestores) {
    Library library(1);
    const Records sent = files(1, 5, 1000);
    Backup backup(library.catalog, "wanted", "drive0");
    backup.store(sent);
    expect_good(backup);
    // Which restore comes first is up to the threads, so several rounds give different orders a
    // chance.
    for (int round = 0; round < 8; round++) {
        std::vector<std::thread> readers;
        for (int i = 0; i < 2; i++) {
            readers.emplace_back([&] {
                Restore restore(library.catalog, library.catalog.bootstrap("wanted", {{1, 5}}), "library");
                EXPECT_TRUE(restore.fetch() == sent);
                expect_good(restore);
            });
        }
        for (std::thread& reader : readers) reader.join();
    }
}

// The catalog expects a tape where somebody has put another one: another system's, or one that is full.
TEST_F(Changer, AnotherTapeInASlotCostsNoJob) {
    for (const bool is_known : {false, true}) {
        SCOPED_TRACE(is_known ? "a full one" : "another system's");
        // The other system has its own catalog, which calls the tape in slot 1 "Alien". Its job
        // writes that label on the very file that the library's catalog takes for Tape1.
        Catalog others;
        others.makes_volumes = false;
        others.add_volume("Alien", 1);
        Library library(2);
        // Nobody answers a request for a tape, so the job has to find the next one by itself.
        library.catalog.has_operator = false;
        if (is_known) {
            library.catalog.add_volume("Alien", 3);
            // Now the label is a known one, but of a volume that may not be written to. The
            // catalog also has it in slot 3, not where it really is.
            library.catalog.set("Alien", "VolStatus", "Full");
        }
        Backup theirs(others, "theirs", "drive0");
        const Records foreign = files(1, 5, 1000);
        theirs.store(foreign);
        expect_good(theirs);
        Backup job(library.catalog, "ours", "drive0");
        job.store(files(2, 5, 1000));
        EXPECT_THAT(job.end, HasSubstr(" JobStatus=84 ")) << testing::PrintToString(job.messages);
        // Tape1 wasn't found in its slot and is marked as away, and the job went to Tape2.
        EXPECT_EQ(library.catalog.get("Tape1", "InChanger"), "0");
        EXPECT_EQ(library.catalog.get("Tape2", "VolJobs"), "1");
        // The foreign tape was only looked at: its own system can still read all of its data.
        Restore restore(others, others.bootstrap("theirs", {{1, 5}}), "drive0");
        EXPECT_TRUE(restore.fetch() == foreign);
    }
}

// Tapes that somebody has carried away, and one that no drive can read: the job takes the next, another one goes on meanwhile,
// and the catalog learns only what the changer says itself.
TEST_F(Changer, TapesThatAreAwayOrUnreadableCostNoJob) {
    const struct {
        // The barcode is the name of the file in slot 3, and the content is what a drive finds on
        // it.
        const char *what, *barcode, *content;
    } cases[] = {{"blank", "Tape3", ""}, {"foreign", "Tape3", "no tape of ours"}, {"cleaning", "CLN3", ""}};
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        // The cases share one test, so the slots, orders and log of the last round have to be
        // cleared here.
        SetUp();
        Library library(5);
        library.catalog.has_operator = false;
        for (int slot : {1, 2, 3}) {
            fs::remove(tape(slot));
            // With bytes on record a tape counts as labelled, so even the blank one in slot 3 is
            // an unreadable tape and not one to be labelled.
            library.catalog.set("Tape" + std::to_string(slot), "VolBytes", "64512"); // they have labels
        }
        const std::string third = folder + "/slots/3/" + one.barcode;
        write_file(third, one.content);
        const Records sent = files(1, 5, 1000);
        Backup job(library.catalog, std::string(one.what) + ".1", "drive0");
        // Started before the first job stores anything, so both drives are in use and tapes 4 and
        // 5 are the only good ones left.
        Backup other(library.catalog, std::string(one.what) + ".2", "drive1");
        for (Backup* backup : {&job, &other}) {
            backup->store(sent);
            EXPECT_THAT(backup->end, HasSubstr(" JobStatus=84 ")) << testing::PrintToString(backup->messages) << log();
        }
        EXPECT_TRUE(job.has_message("Autochanger Volume \"Tape2\" not found in slot 2"));
        EXPECT_TRUE(job.has_message("can't read the label of the tape in slot 3, Volume \"Tape3\""));
        for (int slot = 1; slot <= 5; slot++) {
            const std::string name = "Tape" + std::to_string(slot);
            // The changer itself found slots 1 and 2 empty, so these tapes are marked as away.
            // Slot 3 did hold something, and an unreadable label doesn't prove that Tape3 is gone.
            EXPECT_EQ(library.catalog.get(name, "InChanger"), slot < 3 ? "0" : "1");
            EXPECT_EQ(library.catalog.get(name, "VolStatus"), "Append");
            EXPECT_EQ(library.catalog.get(name, "VolErrors"), "0");
        }
        EXPECT_THAT(read_file(third), testing::StartsWith(one.content)); // back in its slot, as it was
        EXPECT_TRUE(fs::exists(third)) << log();
        Restore restore(library.catalog, library.catalog.bootstrap(job.job, {{1, 5}}), "library");
        EXPECT_TRUE(restore.fetch() == sent);
    }
}

// Where the next tape can't be read either, the drive may be to blame: no further one is tried, and an operator is asked.
TEST_F(Changer, ADriveThatReadsNothingAsksForTheOperator) {
    Library library(5);
    library.catalog.has_operator = false;
    // All five files are blank but on record as labelled, so whatever is loaded can't be read.
    for (int slot = 1; slot <= 5; slot++) library.catalog.set("Tape" + std::to_string(slot), "VolBytes", "64512");
    Backup job(library.catalog, "reads.nothing", "drive0");
    job.store(files(1, 5, 1000));
    EXPECT_TRUE(job.has_message("Please mount append Volume \"Tape2\"")) << testing::PrintToString(job.messages);
    // Two tapes in a row were unreadable, so the search ended before slot 3.
    EXPECT_THAT(log(), testing::Not(HasSubstr("load 3 ")));
    EXPECT_EQ(library.catalog.get("Tape1", "VolStatus"), "Append");

    // Once he has been there, both the tape that was passed over and the next ones are tried.
    library.catalog.has_operator = true;
    // The drive is looked up by name, since other devices are configured too.
    const DEVRES* drive = next_device(nullptr);
    while (strcmp(drive->hdr.name, "drive0") != 0) drive = next_device(const_cast<DEVRES*>(drive));
    // Tape3 was never tried by the first job, while Tape1 was the one it passed over.
    for (const std::string mended : {"Tape3", "Tape1"}) {
        SCOPED_TRACE(mended);
        // The last round set it to Full. It has to be available again for the new job to get stuck
        // on it.
        library.catalog.set("Tape2", "VolStatus", "Append");
        // Starting this job blocks until a tape is mounted, so it needs its own thread while the
        // test acts as the operator.
        std::thread waiting([&] {
            Backup late(library.catalog, "reads." + mended, "drive0");
            late.store(files(1, 5, 1000));
            EXPECT_THAT(late.end, HasSubstr(" JobStatus=84 ")) << testing::PrintToString(late.messages);
        });
        while (drive->dev->blocked() != BST_WAITING_FOR_SYSOP) bmicrosleep(0, 1000);
        library.catalog.set("Tape2", "VolStatus", "Full"); // he takes it out of use
        library.catalog.set(mended, "VolBytes", "0");      // it gets a new label
        // The catalog has to be changed before this: the mount request ends the wait, and the job
        // then looks for a tape again.
        EXPECT_THAT(DirectorLink().ask("mount drive0 drive=0"), testing::StartsWith("3001 OK mount requested."));
        waiting.join();
        EXPECT_EQ(library.catalog.get(mended, "VolJobs"), "1");
        // Keeps the next round from simply using this tape.
        library.catalog.set(mended, "VolStatus", "Full");
    }
}

// What a drive can't read isn't blank: blocks that are longer than those of today, and a label with one bad byte.
TEST_F(Changer, ATapeWithDataIsNeverLabelledAnew) {
    Library library(1);
    const Records sent = files(1, 60, 20000);
    DEVRES* drive = next_device(nullptr);
    while (strcmp(drive->hdr.name, "drive0") != 0) drive = next_device(drive);
    // With no limit set in the running device, the next job writes blocks longer than the
    // configured 20480 bytes. The old value is kept and put back once that job is done.
    const uint32_t configured = std::exchange(drive->dev->max_block_size, 0);
    Backup old(library.catalog, "old", "drive0");
    old.store(sent);
    expect_good(old);
    drive->dev->max_block_size = configured;

    auto place = [] {
        return fs::exists(tape(1)) ? tape(1) : folder + "/drive0";
    }; // a label command may leave it there
    const std::string whole = read_file(place());
    std::string damaged = whole;
    // Flips a single bit in the first block behind the mark, and leaves the rest of the tape as it
    // was.
    damaged[VTAPE_MARK_SIZE + 100] ^= 1;
    for (const std::string& content : {whole, damaged}) {
        SCOPED_TRACE(content == whole ? "longer blocks" : "a damaged label");
        write_file(place(), content);
        Catalog catalog; // it knows nothing of what is on the tape
        catalog.makes_volumes = false;
        catalog.has_operator = false;
        // This catalog takes the tape for a new one without any data, so a drive that reported it
        // as blank would get it labelled.
        catalog.add_volume("New", 1);
        Backup job(catalog, content == whole ? "new.1" : "new.2", "drive0");
        job.store(files(2, 5, 1000));
        EXPECT_THAT(job.end, testing::Not(HasSubstr(" JobStatus=84 ")));
        DirectorLink director;
        director.send("label drive0 VolumeName=New PoolName=p MediaType=Disk Slot=1 drive=0\n");
        std::string answer;
        for (Message line; (line = director.receive()).signal == 0;) answer += line.text;
        // Longer blocks still let the label be recognized, which gives the first refusal. The
        // damaged label can't be read, and that alone must be enough to refuse.
        EXPECT_THAT(answer, HasSubstr(content == whole ? "3920 Cannot label Volume because it is already labeled"
                                                       : "3912 Failed to label Volume: ERR=The tape in"));
        // Neither the job nor the label command has changed a byte. Comparing inside EXPECT_TRUE
        // keeps a whole tape out of the failure message.
        EXPECT_TRUE(read_file(place()) == content);
    }
    // The last round left the damaged copy there.
    write_file(place(), whole);
    Restore restore(library.catalog, library.catalog.bootstrap("old", {{1, 60}}), "drive0");
    EXPECT_TRUE(restore.fetch() == sent);
    expect_good(restore);
    // New blocks are of today's size again.
    Backup next(library.catalog, "next", "drive0");
    next.store(files(3, 5, 1000));
    expect_good(next);
    // The small job may add less than four blocks of the configured size, 4 * 20480 = 81920 bytes.
    EXPECT_LT(read_file(place()).size(), whole.size() + 4 * configured);
}

// Whatever the changer hangs in, everybody else goes on: the director, the other drive's job, and other devices.
TEST_F(Changer, AHangingOneHoldsUpOnlyItsJob) {
    Library library(5);
    for (const char* operation : {"loaded", "load", "unload"}) {
        SCOPED_TRACE(operation);
        const std::string name = operation;
        // Has its tape in drive 1 before anything hangs, so that it needs no changer while it
        // sends data.
        Backup writing(library.catalog, name + ".writing", "drive1");
        ASSERT_EQ(writing.started, "3000 OK data\n");
        if (name != "unload") tell(name, "hang");
        // The wait below must see a call of the stuck job, not one that was made for the job in
        // drive 1.
        fs::remove(folder + "/log");
        std::unique_ptr<Backup> stuck;
        std::thread thread([&] {
            // Starting the job may already hang, so it happens in the thread. The pointer outlives
            // the thread, and the result can be read after the join.
            stuck = std::make_unique<Backup>(library.catalog, name + ".stuck", "drive0");
            // Ordered only now, so that the start of the job gets through and the hang comes in a
            // later unload.
            if (name == "unload") tell(name, "hang");
            stuck->store(files(1, 5, 1000));
        });
        // Waits up to a minute for the call. The space behind the name keeps "load" from matching
        // "loaded".
        for (int tries = 0; tries < 3000 && log().find(name + " ") == std::string::npos; tries++) bmicrosleep(0, 20000);
        EXPECT_THAT(log(), HasSubstr(name + " "));

        // The library's catalog makes no volumes of its own, so the job on disk needs another one.
        Catalog disk_catalog;
        disk_catalog.prefix = name;
        Backup disk(disk_catalog, name + ".disk", "disk1");
        disk.store(files(2, 5, 1000));
        expect_good(disk);
        // Sent step by step instead of with store(), so that the job stays open during the hang
        // and is ended only after it.
        send_records(*writing.file, files(3, 30, 20000));
        EXPECT_EQ(writing.file->receive().text, "3000 OK append data\n");
        DirectorLink director;
        director.send("status");
        std::string status;
        for (Message line; (line = director.receive()).signal == 0;) status += line.text;
        EXPECT_THAT(status, HasSubstr("drive0"));
        EXPECT_THAT(DirectorLink().ask("cancel Job=" + name + ".stuck\n"), HasSubstr("marked to be canceled"));
        // The order is still in place, so everything since the call was answered while the changer
        // hung.
        EXPECT_TRUE(fs::exists(folder + "/told/" + name)); // it still hangs

        // Lets the program go on. Without this the join would wait for a job that can't end.
        fs::remove(folder + "/told/" + name);
        thread.join();
        EXPECT_THAT(stuck->end, HasSubstr("JobStatus=65 "));
        for (const char* line : {"append end session 1\n", "append close session 1\n"}) writing.file->ask(line);
        writing.file->receive();
        writing.file->socket->signal(BNET_TERMINATE);
        writing.file->close();
        writing.wait_for_end();
        expect_good(writing);
    }
}

// A job whose tape can't be had fails and says why, and the next one works.
TEST_F(Changer, AFailingOneAndOneThatTalksNonsense) {
    Library library(2);
    const struct {
        const char *operation, *answer, *message;
        // Tells whether the job itself succeeds: a drive that can't be queried or loaded costs the
        // job, a failed unload doesn't.
        bool is_good;
    } cases[] = {
        {"load", "fail",
         "3992 Bad autochanger \"load slot 1, drive 0\": ERR=Child exited with code 1.\nResults=the hand is stuck",
         false},
        {"load", "yes", "3305 Autochanger", false}, // but nothing is there
        {"loaded", "fail", "3991 Bad autochanger \"loaded? drive 0\" command: ERR=Child exited with code 1.", false},
        {"loaded", "what?", "3304 Issuing autochanger \"load slot 1, drive 0\" command.",
         true}, // no number: an empty drive
        {"unload", "fail", "3995 Bad autochanger \"unload slot 1, drive 0\": ERR=Child exited with code 1", true},
    };
    library.catalog.has_operator = false;
    for (const auto& one : cases) {
        SCOPED_TRACE(std::string(one.operation) + " " + one.answer);
        tell(one.operation, one.answer);
        const std::string name = std::string(one.operation) + "." + one.answer;
        Backup job(library.catalog, name, "drive0");
        job.store(files(1, 5, 1000));
        EXPECT_EQ(job.end.find(" JobStatus=84 ") != std::string::npos, one.is_good) << job.end;
        EXPECT_TRUE(job.has_message(one.message)) << testing::PrintToString(job.messages);
        // A changer that fails says nothing about where the tape is, so the catalog must not mark
        // it as away.
        EXPECT_EQ(library.catalog.get("Tape1", "InChanger"), "1");
        // The next job gets a changer that works again. The directory is made anew because tell()
        // writes into it.
        fs::remove_all(folder + "/told");
        fs::create_directory(folder + "/told");
        // A failure must leave nothing behind in the drive that would stop the next job.
        Backup next(library.catalog, name + ".next", "drive0");
        next.store(files(1, 5, 1000));
        EXPECT_THAT(next.end, HasSubstr(" JobStatus=84 ")) << testing::PrintToString(next.messages);
    }
}

// Two tapes in five slots: "slots" counts all of them, "list" names only the full ones, and
// "listall" shows the empty ones too.
TEST_F(Changer, Listings) {
    Library library(2);
    const struct {
        const char *command, *answer;
    } cases[] = {
        {"autochanger drives library", "drives=2\n"},
        {"autochanger slots library", "3306 Issuing autochanger \"slots\" command.\nslots=5\n"},
        {"autochanger list library", "3306 Issuing autochanger \"list\" command.\n1:Tape1\n2:Tape2\n"},
        {"autochanger listall library",
         "3306 Issuing autochanger \"listall\" command.\nS:1:F:Tape1\nS:2:F:Tape2\nS:3:E\nS:4:E\nS:5:E\n"},
        {"autochanger drives disk1", "3998 Device \"\"disk1\" (FOLDER/volumes)\" is not an autochanger.\n"},
    };
    // Gathers an answer of any number of lines, up to the signal that ends it.
    auto ask = [](const std::string& command) {
        DirectorLink director;
        director.send(command);
        std::string answer;
        for (Message line; (line = director.receive()).signal == 0;) answer += line.text;
        return answer;
    };
    for (const auto& one : cases) {
        std::string expected = one.answer;
        // FOLDER stands for the directory of this run, which is known only now; 6 is the length of
        // that word.
        if (size_t at = expected.find("FOLDER"); at != std::string::npos) expected.replace(at, 6, folder);
        EXPECT_EQ(ask(one.command), expected);
    }
    tell("list", "fail");
    // What the program printed before it failed comes first, then the error with its exit code.
    EXPECT_THAT(ask("autochanger list library"),
                testing::EndsWith("the hand is stuck\nAutochanger error: ERR=Child exited with code 1\n"));
}
