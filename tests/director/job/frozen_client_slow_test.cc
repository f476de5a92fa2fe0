// A client that accepts connections and then says nothing, as a stopped process does.
#include <netinet/in.h>
#include <sys/socket.h>

#include <atomic>

#include "director/job/daemon_links.h"
#include "job_fixture.h"

// A backup that does no more than log in at its client.
static std::atomic<bool> logging_in;
// Prepares nothing and reports success, as do_backup below needs only the client that the Job
// names.
bool do_backup_init(DirJcr*) {
    return true;
}
// Raises logging_in before it tries to connect, so the test can wait until this job is about to be
// stuck.
bool do_backup(DirJcr* jcr) {
    jcr->setJobStarted();
    logging_in = true;
    return connect_to_file_daemon(jcr, 10, 1800, 1);
}
void backup_cleanup(DirJcr* jcr, int TermCode) {
    update_job_end(jcr, TermCode);
}

namespace {

// Listens but never calls accept. The kernel completes connections up to the backlog by itself, so
// a connect succeeds and the first read then finds no answer.
class MuteClient {
public:
    // The zeroed address asks for port 0, which lets the kernel pick a free one; getsockname reads
    // it back, and port keeps it as text for the configuration.
    MuteClient() : fd_(socket(AF_INET, SOCK_STREAM, 0)) {
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t length = sizeof(address);
        bind(fd_, reinterpret_cast<sockaddr*>(&address), length);
        listen(fd_, 20);
        getsockname(fd_, reinterpret_cast<sockaddr*>(&address), &length);
        port = std::to_string(ntohs(address.sin_port));
    }
    ~MuteClient() { close(fd_); }
    std::string port;

private:
    int fd_;
};

std::string jobs_for(const MuteClient& client) {
    return "Client { Name = frozen; Address = 127.0.0.1; Password = x; Catalog = Real; FD Port = " + client.port +
           " }\n" +
           R"(
Job { Name = Stuck; Type = Backup; Client = frozen; JobDefs = Common; AgentType = file_system; Max Run Time = 5 }
Job { Name = Plain; Type = Admin; JobDefs = Common; AgentType = file_system }
)";
}

// The order of the bases matters: MuteClient is built first, so its port is known when jobs_for
// writes the configuration, and it is destroyed last, so its socket outlives the job server.
class FrozenClient : private MuteClient, public JobLifeTest {
protected:
    FrozenClient() : JobLifeTest(jobs_for(*this)) {}
};

TEST_F(FrozenClient, EndsItsOwnJobInTimeAndStopsNothingElse) {
    std::atomic<int> ticks = 0;
    watchdog_t* timer = new_watchdog();
    timer->one_shot = false;
    timer->interval = 1;
    timer->data = &ticks;
    timer->callback = [](watchdog_t* wd) { ++*static_cast<std::atomic<int>*>(wd->data); };
    register_watchdog(timer);

    time_t begin = time(nullptr);
    DirJcr* stuck = new_job("Stuck");
    ASSERT_NE(run_job(stuck), 0u);
    while (!logging_in) usleep(1000);
    // Taken once the job is at its login, so that later ticks are ones that came beside it.
    const int ticks_before = ticks;
    int ended_beside_it = 0;
    // The test itself holds one use, so a count above 1 means that somebody else still has the
    // record.
    while (stuck->use_count() > 1) { // the job and its cancel
        DirJcr* other = new_job("Plain");
        EXPECT_NE(run_job(other), 0u);
        for (int i = 0; i < 60000 && other->use_count() > 1; i++) usleep(1000);
        EXPECT_TRUE(other->is_JobStatus(JS_TERMINATED));
        // Counts a Plain job only if the stuck one is still held after it; one that ended later
        // would prove nothing.
        ended_beside_it += stuck->use_count() > 1;
        free_jcr(other);
        usleep(500000);
        ASSERT_LT(time(nullptr) - begin, 60);
    }
    // Max Run Time is 5, so an earlier end would mean that something other than the limit ended
    // the job.
    EXPECT_GE(time(nullptr) - begin, 5);
    EXPECT_GE(ended_beside_it, 1) << "other jobs wait for the frozen client";
    EXPECT_GT(ticks, ticks_before) << "timers stood still";
    free_jcr(stuck);
    EXPECT_EQ(status("Stuck"), "A\t1\n");
    // The timer points to ticks on this stack frame, so it has to be withdrawn before it is freed
    // and before the test returns.
    unregister_watchdog(timer);
    bfree(timer);
}

} // namespace
