// Which jobs a copy or a virtual full without a volume holds up, by the records of both alone.
#include "job_fixture.h"

namespace {

// Checks find_held_up_job(), which for a job that waits for a volume gives the JobId of another
// job that it holds up, or 0. No job runs here: waiting_job() makes job records with a chosen
// status and waiting time, and the tests set the remaining fields by hand. Each round varies one
// of the two records and frees it with end(), so that it can't be found in the next round.
constexpr char JOBS[] = R"(
Storage { Name = Library; Address = localhost; Password = sdpw; Device = Changer; Media Type = Tape; Autochanger = yes }
Storage { Name = Elsewhere; Address = localhost; Password = sdpw; Device = Second; Media Type = Second }
Client { Name = fd2; Address = localhost; Password = fdpw; Catalog = Cat }
JobDefs { Name = Usual; Client = fd1; FileSet = Etc; Storage = Library; Pool = Default; Messages = Standard }
Job { Name = Own; Type = Backup; JobDefs = Usual; AgentType = file_system }
Job { Name = Tape; Type = Backup; JobDefs = Usual; AgentType = file_system }
Job { Name = Other; Type = Backup; JobDefs = Usual; AgentType = file_system; Client = fd2 }
Job { Name = Second; Type = Backup; JobDefs = Usual; AgentType = file_system; Storage = Elsewhere }
Job { Name = Disk; Type = Backup; JobDefs = Usual; AgentType = file_system; Storage = File }
Job { Name = Copy; Type = Copy; JobDefs = Usual; AgentType = file_system; Selection Type = PoolUncopiedJobs }
)";

class TwoDevices : public JobTest {
protected:
    // The clock is set to a fixed value from which waiting_job() counts back: 60 seconds of
    // waiting give a wait_time of 940.
    TwoDevices() : JobTest(JOBS) { watchdog_steady_time = 1000; }

    static DirJcr* waiting_job(const char* name, uint32_t JobId, int32_t status, int seconds) {
        DirJcr* jcr = new_job(name);
        jcr->JobId = JobId;
        jcr->forceJobStatus(status);
        jcr->wait_time = watchdog_steady_time - seconds;
        return jcr;
    }
    static void end(DirJcr* jcr) {
        // No job ran under this number, so it is cleared before the record is freed.
        jcr->JobId = 0;
        free_jcr(jcr);
    }
};

// Tape waits for the library that the first job writes to, Disk for the storage that it reads, so
// both are held up, while Second uses neither. A wait for the Job's own limit counts for the same
// Job only, one for the client just when the client is shared. A wait for priority counts with 20
// but not with 10.
TEST_F(TwoDevices, OnlyAJobThatWaitsForWhatItHoldsEndsOneWithoutAVolume) {
    const struct {
        const char* job;
        int32_t status;
        int seconds;
        int32_t priority;
        bool is_held_up;
    } cases[] = {
        {"Tape", JS_WAIT_SD, 60, 10, true},         {"Tape", JS_WAIT_STORE_RES, 60, 10, true},
        {"Tape", JS_WAIT_SD, 20, 10, false},        {"Tape", JS_RUNNING, 60, 10, false},
        {"Disk", JS_WAIT_SD, 60, 10, true},         {"Disk", JS_WAIT_PRIORITY, 60, 20, true},
        {"Second", JS_WAIT_SD, 60, 10, false},      {"Disk", JS_WAIT_PRIORITY, 60, 10, false},
        {"Own", JS_WAIT_JOB_RES, 60, 10, true},     {"Tape", JS_WAIT_JOB_RES, 60, 10, false},
        {"Tape", JS_WAIT_CLIENT_RES, 60, 10, true}, {"Other", JS_WAIT_CLIENT_RES, 60, 10, false},
        {"Copy", JS_WAIT_SD, 60, 10, false},
    };
    DirJcr* jcr = waiting_job("Own", 1, JS_RUNNING, 60); // from the disk into the library
    jcr->is_virtual_full = true;
    jcr->rstore = static_cast<STORE*>(job("Disk")->storage->first());
    // Stands for a storage daemon that has no volume. Without such a status the job wouldn't give
    // way to anybody.
    jcr->SDJobStatus = JS_WAIT_MEDIA;
    for (const auto& c : cases) {
        DirJcr* other = waiting_job(c.job, 2, c.status, c.seconds);
        other->JobPriority = c.priority;
        EXPECT_EQ(find_held_up_job(jcr), c.is_held_up ? 2 : 0) << c.job << " " << char(c.status) << " " << c.seconds;
        end(other);
    }
    end(jcr);
}

// Here the held-up job stays the same. It waits for priority, which doesn't depend on devices, so
// the result turns only on the first job: it must be a virtual full or a copy, lack a volume, and
// have waited long enough.
TEST_F(TwoDevices, OnlyOneThatHasNoVolumeGivesWay) {
    DirJcr* other = waiting_job("Tape", 2, JS_WAIT_PRIORITY, 60);
    other->JobPriority = 20;
    const struct {
        const char* job;
        bool is_virtual_full;
        int32_t storage_status;
        int seconds;
        bool gives_way;
    } cases[] = {{"Tape", true, JS_WAIT_MOUNT, 60, true},   {"Copy", false, JS_WAIT_MOUNT, 60, true},
                 {"Tape", false, JS_WAIT_MOUNT, 60, false}, // an ordinary backup
                 {"Disk", true, JS_WAIT_MOUNT, 60, true},   {"Tape", true, JS_RUNNING, 60, false},
                 {"Tape", true, JS_WAIT_MOUNT, 20, false}};
    for (const auto& c : cases) {
        // The job itself counts as running in the director; that it lacks a volume shows in
        // SDJobStatus alone.
        DirJcr* jcr = waiting_job(c.job, 1, JS_RUNNING, c.seconds);
        jcr->is_virtual_full = c.is_virtual_full;
        jcr->SDJobStatus = c.storage_status;
        EXPECT_EQ(find_held_up_job(jcr), c.gives_way ? 2 : 0)
            << c.job << " " << char(c.storage_status) << " " << c.seconds;
        end(jcr);
    }
    end(other);
}

} // namespace
