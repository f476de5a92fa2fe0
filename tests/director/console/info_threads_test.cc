// Reports while jobs come and go, and a console that stops reading: neither may hold up the other.
#include "director/console/command_session.h"

#include <atomic>
#include <future>

using testing::HasSubstr;

namespace {

class BusyDirector : public CommandSession {
protected:
    BusyDirector() : CommandSession("Job { Name = Nightly; JobDefs = Common; AgentType = file_system; Level = Full }") {
        sql("INSERT INTO Pool (PoolId, Name, PoolType) VALUES (1, 'Tapes', 'Backup')");
        for (int i = 1; i <= 50; i++) {
            std::string id = std::to_string(i);
            sql("INSERT INTO Media SET PoolId=1, VolumeName='Vol" + id +
                "', VolStatus='Full'; INSERT INTO Job SET "
                "Name='Nightly', Job='j" +
                id + "', Type='B', Level='F', JobStatus='T'");
        }
    }
    static JcrRef start_job(uint32_t JobId) {
        JcrRef job(new_dir_jcr());
        set_jcr_defaults(dir(job.get()), resource<JOB>(R_JOB, "Nightly"));
        job->set_job_name(("Nightly." + std::to_string(JobId)).c_str());
        job->setJobStatus(JS_RUNNING);
        job->JobId = JobId;
        return job;
    }
};

TEST_F(BusyDirector, ReportsWhileJobsComeAndGo) {
    std::atomic<bool> stop = false;
    std::vector<std::thread> jobs;
    for (uint32_t i = 1; i <= 50; i++) {
        jobs.emplace_back([&stop, i] {
            do {
                JcrRef job = start_job(i);
                for (int n = 0; n < 10; n++) {
                    job->JobFiles += 1;
                    job->JobBytes += 1000;
                    bmicrosleep(0, 1000);
                }
            } while (!stop);
        });
    }
    for (int i = 0; i < 10; i++) {
        EXPECT_THAT(type("status dir"), HasSubstr("Running Jobs:\n"));
        EXPECT_THAT(type(".status dir current"), HasSubstr("1000 OK .status\n"));
        EXPECT_THAT(type("list jobs"), HasSubstr("Nightly"));
        EXPECT_THAT(type("show jobs"), HasSubstr("Nightly"));
    }
    stop = true;
    for (std::thread& job : jobs) job.join();
}

TEST_F(BusyDirector, AConsoleThatStopsReadingHoldsUpNobody) {
    int smallest = 1;
    setsockopt(ua->sock->m_fd, SOL_SOCKET, SO_SNDBUF, &smallest, sizeof(smallest));
    type("list pools"); // opens the catalog
    std::vector<JcrRef> jobs;
    for (uint32_t i = 1; i <= 50; i++) jobs.push_back(start_job(i));

    for (const char* line :
         {"show all", "status dir", "list jobs", "list media", "list files jobid=1 jobs", ".media"}) {
        std::unique_lock pause(reading);
        auto command = std::async(std::launch::async, [&] {
            set_jcr_in_tsd(NO_JCR_MARKER);
            return type(line);
        });
        pollfd writable = {ua->sock->m_fd, POLLOUT, 0};
        while (poll(&writable, 1, 0) != 0) bmicrosleep(0, 1000);

        auto others = std::async(std::launch::async, [&] {
            set_jcr_in_tsd(NO_JCR_MARKER);
            lock_jobs();
            { ResLockGuard guard; }
            { CatalogLock guard(ua->common_db); }
            lock_last_jobs_list();
            unlock_last_jobs_list();
            start_job(100).reset();
            unlock_jobs();
        });
        EXPECT_EQ(others.wait_for(std::chrono::seconds(20)), std::future_status::ready) << line;
        pause.unlock();
        EXPECT_NE(command.get(), "") << line;
    }
}

} // namespace
