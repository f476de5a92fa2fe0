// Everything at once on a few devices: backups that share volumes and run over their ends, restores, cancels, and a
// director's commands in between. Everybody must get through, and what was reported as stored must come back.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "support/sd_jobs.h"

using namespace sd_harness;
using testing::HasSubstr;

// Every device made here uses one archive folder, so the jobs and commands on different devices
// compete for the same volumes. The extra items go in last and set each device apart.
static std::string device(const std::string& name, const std::string& items) {
    return "Device { Name = " + name +
           "; Media Type = Disk; Device Type = File; Archive Device = FOLDER/volumes; Random Access = yes\n"
           "  LabelMedia = yes; RemovableMedia = no; " +
           items + " }\n";
}

// The space behind the 84 belongs to the pattern: without it a longer status that begins with
// these digits would match too.
static bool ended_well(const JobLink& job) {
    return job.end.find(" JobStatus=84 ") != std::string::npos;
}

// Makes 1 to 30 records of 1 to 9000 random bytes, numbered from 1 without gaps. The largest set
// is 30 * 9000 = 270,000 bytes, so a single job can run over the end of a 150,000 byte volume. The
// generator alone decides the content, so a seed repeats it.
static Records some_records(std::mt19937& random) {
    Records records;
    const int32_t count = 1 + static_cast<int32_t>(random() % 30);
    for (int32_t i = 1; i <= count; i++) {
        std::string data(1 + random() % 9000, 0);
        for (char& c : data) c = static_cast<char>(random());
        records.push_back({i, 2, data});
    }
    return records;
}

// One command may be answered by several messages; they are joined until BNET_EOD. Any other
// signal ends the reading and leaves "<lost>" behind the text so far, which the caller can look
// for.
static std::string ask(DirectorLink& director, const std::string& line) {
    std::string answers;
    director.send(line);
    for (Message message = director.receive(); message.signal != BNET_EOD; message = director.receive()) {
        if (message.signal != 0) return answers + "<lost>";
        answers += message.text.c_str();
    }
    return answers;
}

class Traffic {
public:
    Traffic() { catalog.max_volume_bytes = 150'000; }

    // Seed and index make each name unique, such as "job.3.7". Cancelling and restoring both pick
    // a job by its name.
    void run_jobs(unsigned seed, int count) {
        std::mt19937 random(seed);
        for (int i = 0; i < count; i++) run_job(random, "job." + std::to_string(seed) + "." + std::to_string(i));
    }

    // Sends random commands over one connection until the test sets done, which is looked at
    // between commands only.
    void command(unsigned seed) {
        static const std::vector<std::string> lines = {
            "label write1 VolumeName=L%d PoolName=p MediaType=Disk Slot=0 drive=0",
            "label library VolumeName=M%d PoolName=p MediaType=Disk Slot=0 drive=2",
            "readlabel write2 Slot=0 drive=0",
            "mount write1 drive=0",
            "mount library drive=1 slot=3",
            "release write2 drive=0",
            "release library drive=0",
            "unmount write1 drive=0",
            "unmount library drive=0",
            "status",
            ".status running"};
        std::mt19937 random(seed);
        DirectorLink director;
        for (int number = 0; !done; number++) {
            std::string line = lines[random() % lines.size()];
            // The number rises with each command, also with those that have no %d, so one thread
            // never asks for the same label twice. Two threads can, since both count from 0; that
            // a command is refused is no failure here, only a lost connection is.
            if (size_t at = line.find("%d"); at != line.npos) line.replace(at, 2, std::to_string(number));
            const std::string answer = ask(director, line);
            EXPECT_EQ(answer.find("<lost>"), answer.npos) << line << answer;
            // Cutting two characters turns "unmount write1 drive=0" into "mount write1 drive=0".
            // If this were left out, a device would stay unmounted and its jobs could wait until a
            // mount happened to be drawn.
            if (answer.find(" unmounted.") != answer.npos) ask(director, line.substr(2)); // and mount it again
            commands++;
        }
    }

    Catalog catalog;
    std::atomic<bool> done = false;
    std::atomic<int> stored, restored, cancelled, commands;

private:
    // Stores one job, and for about a third of those that end well fetches the records again and
    // compares them.
    void run_job(std::mt19937& random, const std::string& name) {
        static constexpr const char* devices[] = {"write1", "write2", "library"};
        const Records sent = some_records(random);
        const bool cancel = random() % 5 == 0;
        std::thread canceller;
        {
            Backup backup(catalog, name, devices[random() % 3]);
            if (cancel) {
                // The delay is drawn here, on the job's own thread, so that the generator is never
                // used by two threads. It is below 5000 microseconds, so the cancel can come
                // before, during or after the storing.
                canceller = std::thread([&name, delay = random() % 5000] {
                    bmicrosleep(0, static_cast<int32_t>(delay));
                    DirectorLink director;
                    ask(director, "cancel Job=" + name);
                });
            }
            backup.store(sent);
            // The canceller refers to the name and must have ended before this method returns; a
            // std::thread that is still joinable when destroyed would end the process.
            if (canceller.joinable()) canceller.join();
            if (!ended_well(backup)) {
                // Only a job that was to be cancelled may end badly. When the cancel comes too
                // late, the job ends well and counts as stored.
                EXPECT_TRUE(cancel) << name << backup.end << testing::PrintToString(backup.messages);
                cancelled++;
                return;
            }
        }
        stored++;
        if (random() % 3 != 0) return;
        // The backup's block has been left, so its connections are gone before the restore begins.
        // The range 1 to 100 covers the 30 records that a job has at most.
        Restore restore(catalog, catalog.bootstrap(name, {{1, 100}}), random() % 2 ? "read1" : "read2");
        EXPECT_TRUE(restore.fetch() == sent) << name;
        EXPECT_TRUE(ended_well(restore)) << restore.end << testing::PrintToString(restore.messages);
        restored++;
    }
};

TEST(Jobs, ManyOnAFewDevices) {
    start_storage_daemon(
        "", device("write1", "AlwaysOpen = no; Maximum Block Size = 9216") +
                device("write2", "AlwaysOpen = yes; Maximum Block Size = 20480") + device("read1", "") +
                device("read2", "AlwaysOpen = no") +
                device("drive0", "AlwaysOpen = yes; Maximum Block Size = 20480; Autochanger = yes") +
                device("drive1", "AlwaysOpen = no; Maximum Block Size = 9216; Autochanger = yes; Drive Index = 1") +
                "Autochanger { Name = library; Device = drive0, drive1; Changer Device = /dev/null\n"
                "  Changer Command = /dev/null }\n");
    Traffic traffic;
    std::vector<std::thread> jobs, directors;
    // 8 threads with 12 jobs each give 96 jobs. About a fifth are picked for a cancel and a third
    // of the stored ones are restored, so the limits below leave room for chance and timing.
    for (unsigned i = 1; i <= 8; i++) jobs.emplace_back([&, i] { traffic.run_jobs(i, 12); });
    for (unsigned i = 1; i <= 2; i++) directors.emplace_back([&, i] { traffic.command(i); });
    for (std::thread& thread : jobs) thread.join();
    // Set only after the last job has ended: the commands go on as long as jobs run, and without
    // this the director threads would never return.
    traffic.done = true;
    for (std::thread& thread : directors) thread.join();
    EXPECT_TRUE(daemon_is_idle());
    EXPECT_GT(traffic.stored, 50);
    EXPECT_GT(traffic.restored, 5);
    EXPECT_GT(traffic.cancelled, 0);
    EXPECT_GT(traffic.commands, 20);
    // With all threads gone, no device may keep a writer, a block or an attached job.
    for (DEVRES* resource = next_device(nullptr); resource; resource = next_device(resource)) {
        DEVICE* dev = resource->dev;
        EXPECT_FALSE(dev->is_busy()) << dev->print_name();
        EXPECT_FALSE(dev->is_blocked()) << dev->print_name() << dev->print_blocked();
        EXPECT_TRUE(dev->attached_dcrs.empty()) << dev->print_name();
    }
}
