// Many jobs at once on few devices and volumes. They reserve, write, leave without writing, and are cancelled in
// between, while others ask for the status. All must end, no volume may be on two drives, and nothing may stay behind.
#include <gtest/gtest.h>

#include <random>

#include "storage/daemon/played_director.h"

using namespace sd_harness;

// Sends 300 jobs from twelve threads against four devices and eight volumes, while one more thread
// keeps listing volumes and walking the job records. Each worker draws from a generator seeded
// with its own number, but timing decides how far a job gets, and so which draw serves which
// choice. Writing jobs report to a shared table when they start and stop, which shows a volume in
// use on two drives. The devices are examined once all threads have been joined.
static constexpr char more_devices[] =
    "Device { Name = disk2; Media Type = Disk; Device Type = File; Archive Device = FOLDER/volumes; LabelMedia = yes\n"
    "  Random Access = yes; RemovableMedia = no; AlwaysOpen = no; Maximum Concurrent Jobs = 1 }\n"
    "Device { Name = drive1; Media Type = Disk; Device Type = File; Archive Device = FOLDER/volumes; Autochanger = "
    "yes\n"
    "  RemovableMedia = no; AlwaysOpen = no; LabelMedia = yes; Random Access = yes; Maximum Concurrent Jobs = 3 }\n"
    "Device { Name = drive2; Media Type = Disk; Device Type = File; Archive Device = FOLDER/volumes; Autochanger = "
    "yes\n"
    "  RemovableMedia = no; AlwaysOpen = no; LabelMedia = yes; Random Access = yes; Maximum Concurrent Jobs = 3 }\n"
    "Autochanger { Name = library; Device = drive1, drive2; Changer Device = /dev/null; Changer Command = /dev/null "
    "}\n";

// The device on which each volume is written now, and how many jobs write there.
class Writers {
public:
    // The holder matters just while somebody writes, so a volume may change drives between jobs.
    // With two jobs on drive1 the count is 2 and an entry from drive2 fails; once both have left
    // it is 0 and drive2 passes. A new volume starts with null and 0.
    void enter(const std::string& volume, DEVICE* dev) {
        std::lock_guard guard(mutex_);
        auto& [holder, count] = on_[volume];
        EXPECT_TRUE(count == 0 || holder == dev) << volume << " is written on two drives";
        holder = dev;
        count++;
    }
    void leave(const std::string& volume) {
        std::lock_guard guard(mutex_);
        on_[volume].second--;
    }

private:
    std::mutex mutex_;
    std::map<std::string, std::pair<DEVICE*, int>> on_;
};

static Writers writers;
static std::atomic<int> written, read_reservations, cancelled, failed;

static void run_one_job(uint32_t JobId, std::mt19937& random) {
    static const std::vector<std::vector<std::string>> requests = {
        {"disk1"}, {"disk2", "disk1"}, {"library"}, {"library", "disk2"}, {"disk2", "library"}};
    auto chance = [&](unsigned percent) { return random() % 100 < percent; };
    PlayedJob job(JobId, chance(50));
    std::thread canceller;
    if (chance(20)) {
        // The delay, at most 2999 microseconds, is drawn in the capture and so on the job's own
        // thread, because the generator has no lock. The new thread refers to job and has to be
        // joined before job is destroyed.
        canceller = std::thread([&job, delay = random() % 3000] {
            bmicrosleep(0, static_cast<int32_t>(delay));
            job.jcr->setJobStatus(JS_CANCELED);
            interrupt_job(job.jcr, false);
        });
    }
    const std::vector<std::string>& devices = requests[random() % requests.size()];
    // About one in five jobs that got their append reservation stop there, so unused reservations
    // have to be given back too.
    if (chance(15)) {
        if (job.read_from(devices)) read_reservations++; // given back with the job's record
    } else if (job.append_to(devices, chance(50) ? "A" : "B") && chance(80)) {
        if (DCR* dcr = acquire_device_for_append(job.jcr->dcr)) {
            dcr->dev->lock();
            std::string volume = dcr->dev->VolHdr.VolName;
            dcr->dev->unlock();
            writers.enter(volume, dcr->dev);
            if (chance(50)) bmicrosleep(0, static_cast<int32_t>(random() % 2000));
            // This has to come before the release: afterwards the volume may move, and another
            // drive's entry would still find this job counted.
            writers.leave(volume);
            release_device(dcr);
            written++;
        } else if (!job.jcr->is_job_canceled()) {
            failed++;
        }
    }
    if (canceller.joinable()) {
        canceller.join();
        cancelled++;
    }
}

// What a status command looks at.
static void look_around() {
    auto nowhere = [](const char*, int length, void* total) { *static_cast<int*>(total) += length; };
    int total = 0;
    list_volumes(nowhere, &total);
    JCR* record;
    foreach_jcr(record) {
        SD_JCR* jcr = sd(record);
        send_drive_reserve_messages(jcr, nowhere, &total);
        // Either pointer may be null, and the lock is held while the device behind it is read.
        jcr->lock();
        for (const DCR* dcr : {jcr->dcr, jcr->read_dcr}) {
            if (dcr && dcr->dev) total += dcr->dev->num_reserved();
        }
        jcr->unlock();
    }
    endeach_jcr(record);
}

TEST(ReservationThreads, NoVolumeIsOnTwoDrivesAndEverybodyGetsThrough) {
    static constexpr int THREADS = 12, JOBS_OF_EACH = 25;
    start_storage_daemon("", more_devices);
    for (int i = 1; i <= 4; i++) {
        catalog.add("A", "A" + std::to_string(i));
        catalog.add("B", "B" + std::to_string(i));
    }
    std::atomic<bool> done = false;
    std::thread status([&] {
        while (!done) look_around();
    });
    std::vector<std::thread> threads;
    for (int i = 0; i < THREADS; i++) {
        threads.emplace_back([i] {
            std::mt19937 random(static_cast<unsigned>(i));
            // The numbers don't overlap: thread 0 takes 1 to 25, thread 11 takes 276 to 300.
            for (int j = 0; j < JOBS_OF_EACH; j++) run_one_job(static_cast<uint32_t>(1 + i * JOBS_OF_EACH + j), random);
        });
    }
    for (std::thread& thread : threads) thread.join();
    done = true;
    status.join();
    finish_releases(); // of the jobs whose records it was the last to look at
    // A low floor: 85 in 100 jobs try to append and 80 in 100 of those reserved go on to write,
    // some 200 of 300 if none were cancelled.
    EXPECT_GT(written, THREADS);
    EXPECT_GT(read_reservations, 0);
    EXPECT_GT(cancelled, 0);
    EXPECT_EQ(failed, 0);
    for (const char* name : {"disk1", "disk2", "drive1", "drive2"}) {
        EXPECT_FALSE(device(name)->is_busy()) << name;
        EXPECT_FALSE(device(name)->is_blocked()) << name;
        EXPECT_TRUE(device(name)->attached_dcrs.empty()) << name;
        VOLRES* volume = device(name)->vol;
        // An idle device may keep its volume, as long as nobody uses it.
        EXPECT_FALSE(volume && volume->is_in_use()) << name;
    }
}
