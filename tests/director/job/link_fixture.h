// A job of the director with connections to scripted daemons: what it sends is compared byte by byte, and each answer
// may be withheld, refused, or replaced by the end of the connection.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/socket.h>

#include <atomic>
#include <csignal>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "director/config/config_fixture.h"
#include "director/director.h"
#include "director/job/daemon_links.h"
#include "director/job/jobs.h"
#include "lib/core/memory.h"
#include "lib/core/system.h"
#include "lib/messages/deliver.h"

// One message that a daemon waits for, then what it sends. A signal is written as "<-1>".
struct Step {
    // Compared whole, with the line end. The end of the connection is received as "the end" and
    // can be expected like a message.
    std::string expected;
    // Sent in this order once the expected message has come. If there are none, the daemon stays
    // silent and waits for the next message.
    std::vector<std::string> answers = {};
};
using Script = std::vector<Step>;

// What the daemon does at the chosen step: it answers "3999 no", closes the connection without a
// word, or stays silent while the job is cancelled. In each case the script ends there and the
// connection is closed.
enum class Fault { none, refuse, drop, hang };

// The test's own thread plays the job and a second thread the daemon, joined by a pair of sockets.
// A test calls connect() or play(), then runs the code that talks to the daemon; a message that
// differs from the script is reported from the daemon's thread. One daemon runs at a time.
class LinkTest : public testing::Test {
protected:
    static void SetUpTestSuite() {
        file = new ConfigFile;
        file->write(file->director() + config_text);
        bfree_and_null(configfile);
        configfile = bstrdup(file->path.c_str());
        start_configuration();
        // SIGUSR2 would end the process by default. With a handler, and without SA_RESTART in the
        // flags, it interrupts a blocking call instead, which is what cancel_job() needs.
        struct sigaction action = {};
        action.sa_handler = timeout_handler;
        sigaction(SIGUSR2, &action, nullptr);
        // Messages may come from the job's thread as well as from others, so the text is collected
        // under a lock.
        register_message_callback([](int, const char* text) {
            std::lock_guard guard(messages_lock);
            messages += text;
        });
    }
    static void TearDownTestSuite() {
        register_message_callback(nullptr);
        EXPECT_TRUE(free_configuration());
        bfree_and_null(configfile);
        delete file;
    }

    LinkTest() {
        messages.clear();
        // This function runs when the record is freed and undoes what the constructor and the code
        // under test have attached to it. The run scripts are missing from it because they belong
        // to the Job resource. The configuration is unpinned last, since the record points into
        // it.
        jcr = new_jcr<DirJcr>([](JCR* record) {
            DirJcr* jcr = dir(record);
            jcr->free_bsock(jcr->store_bsock);
            jcr->free_bsock(jcr->file_bsock);
            bfree_and_null(jcr->sd_auth_key);
            bfree_and_null(jcr->ar);
            free_and_null_pool_memory(jcr->attr);
            free_and_null_pool_memory(jcr->stime);
            free_and_null_pool_memory(jcr->RestoreBootstrap);
            delete jcr->wstorage;
            pthread_cond_destroy(&jcr->term_wait);
            pthread_mutex_destroy(&jcr->term_mutex);
            unpin_configuration(jcr->config);
        });
        jcr->config = pin_configuration();
        pthread_mutex_init(&jcr->term_mutex, nullptr);
        pthread_cond_init(&jcr->term_wait, nullptr);
        jcr->term_wait_inited = true;
        bstrncpy(jcr->Job, "Nightly.2023-12-21_13.45.07_03");
        jcr->JobId = 17;
        jcr->setJobType(JT_BACKUP);
        jcr->setJobLevel(L_FULL);
        jcr->forceJobStatus(JS_RUNNING);
        jcr->job = get<JOB>(R_JOB, "Nightly");
        jcr->client = jcr->job->client;
        jcr->fileset = jcr->job->fileset;
        jcr->pool = jcr->job->pool;
        jcr->wstore = static_cast<STORE*>(jcr->job->storage->get(0));
        // The list belongs to the job, but the storages in it belong to the configuration; false
        // keeps the list from freeing them.
        jcr->wstorage = new alist(10, false);
        jcr->wstorage->append(jcr->wstore);
        jcr->runscripts = jcr->job->runscript;
        *jcr->fileset->MD5 = 0;
    }
    // The daemon's thread uses the job in cancel_job(), so it must have ended before the record is
    // freed.
    ~LinkTest() override {
        end_daemon();
        free_jcr(jcr);
    }

    template<class T>
    T* get(int type, const char* name) {
        return reinterpret_cast<T*>(find_resource(jcr->config, type, name));
    }

    // Gives the job a connection whose other end plays the script. The fault takes the place of the answers to the
    // given step.
    void connect(BSOCK*& socket, const char* who, const Script& script, size_t step = 0, Fault fault = Fault::none,
                 std::function<void(BSOCK*)> login = {}) {
        // Script and login are captured by value, because the thread goes on after connect() has
        // returned. Steps count from 0: with step = 1 and Fault::drop the first message gets its
        // answers, the second is still compared, and then the connection ends.
        play(socket, who, [=, this](BSOCK* daemon) {
            if (login) login(daemon);
            for (size_t i = 0; i < script.size(); i++) {
                // After a difference the rest of the script makes no sense. Returning closes the
                // connection, so the job meets an end instead of waiting for an answer.
                if (receive(daemon) != script[i].expected) return report_difference(script[i].expected);
                if (i == step && fault != Fault::none) {
                    if (fault == Fault::refuse) send(daemon, "3999 no\n");
                    if (fault == Fault::hang) cancel_job();
                    return;
                }
                for (const std::string& answer : script[i].answers) send(daemon, answer);
            }
        });
    }
    void play(BSOCK*& socket, const char* who, std::function<void(BSOCK*)> daemon) {
        // Waits until the previous daemon has played its script to the end. Without the join,
        // assigning to a thread that is still joinable would end the program.
        end_daemon();
        jcr->free_bsock(socket);
        int ends[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
        struct sockaddr_storage nowhere = {};
        auto* address = reinterpret_cast<struct sockaddr*>(&nowhere);
        BSOCK* own = init_bsock(jcr, ends[0], who, "host1", 9103, address);
        jcr->lock(); // the watchdog looks at a job's connections
        socket = own;
        jcr->unlock();
        BSOCK* other = init_bsock(nullptr, ends[1], "director", "host0", 9101, address);
        other->suppress_error_messages(true);
        // The thread that calls play() must be the one that then talks to the daemon, since
        // cancel_job() sends its signals there. Both values are set before the daemon's thread
        // starts, which reads them.
        job_thread = pthread_self();
        job_socket = socket;
        thread = std::thread([other, daemon] {
            set_jcr_in_tsd(NO_JCR_MARKER);
            daemon(other);
            // Closes the daemon's end, which the job sees as the end of the connection.
            other->destroy();
        });
    }
    void end_daemon() {
        if (thread.joinable()) thread.join();
    }

    // Turns the three outcomes into text: data as it came, a signal as its number in angle
    // brackets, for example "<-1>", and any other negative length as "the end". The last one is
    // kept for the failure messages.
    std::string receive(BSOCK* daemon) {
        int32_t length = daemon->recv();
        received = length >= 0    ? std::string(daemon->msg, static_cast<size_t>(length))
                   : length == -1 ? "<" + std::to_string(daemon->msglen) + ">"
                                  : "the end";
        return received;
    }
    static void send(BSOCK* daemon, const std::string& text) {
        if (text.starts_with("<-")) {
            // For "<-1>" the text passed on is "-1>"; stoi() reads the number and stops at the
            // bracket.
            daemon->signal(std::stoi(text.substr(1)));
        } else {
            daemon->send_data(text.data(), static_cast<int32_t>(text.size()));
        }
    }
    void report_difference(const std::string& expected) {
        ADD_FAILURE() << "Wanted " << expected << "Got " << received;
    }

    // Cancels the job as the director does, while the daemon stays silent: the job's thread must come back.
    void cancel_job() {
        jcr->setJobStatus(JS_CANCELED);
        job_socket->set_timed_out();
        job_socket->set_terminated();
        // A signal that arrives just before the job enters a blocking call interrupts nothing, so
        // it is sent again every 10 milliseconds, for about a minute at the longest. The thread
        // that takes the storage daemon's messages gets it too.
        for (int i = 0; i < 6000 && !returned; i++) {
            pthread_kill(job_thread, SIGUSR2);
            sd_msg_thread_send_signal(jcr, SIGUSR2);
            bmicrosleep(0, 10000);
        }
        EXPECT_TRUE(returned) << "the job waits for a silent daemon after " << received;
    }

    static std::string told() {
        std::lock_guard guard(messages_lock);
        return messages;
    }

    DirJcr* jcr;
    // To be set by the test as soon as the call under test is back. Until then cancel_job() goes
    // on sending signals, and it reports a failure if this never happens.
    std::atomic<bool> returned = false;
    std::string received;
    pthread_t job_thread;
    BSOCK* job_socket;
    std::thread thread;

    static inline ConfigFile* file;
    static inline std::mutex messages_lock;
    static inline std::string messages;
    // The constructor looks up "Nightly" and takes client, fileset, pool and storage from it, so a
    // change of these names or links reaches each test of the fixture. The raw string hands the
    // backslashes to the configuration as they stand here.
    static constexpr char config_text[] = R"(
Messages { Name = Standard; stdout = all, !skipped }
Catalog { Name = Cat; dbname = dozuze; dbuser = dozuze; dbpassword = catpw }
Client { Name = "my client"; Address = host2; Password = fdpw; Catalog = Cat; FDPort = 9102 }
Storage { Name = "File 1"; Address = host1; Password = sdpw; Device = "Disk 1", Disk2; Media Type = Disk
          Allow Compression = no }
Storage { Name = Cloud; Address = host1; Password = sdpw; Device = Oss1; Media Type = ali_dev }
Pool { Name = "Daily Pool"; Pool Type = Backup; Label Format = "Vol" }
Pool { Name = Scratch; Pool Type = Backup }
FileSet {
  Name = Home
  Include {
    Options { Compression = GZIP6; Signature = MD5; Wild File = "*.o" }
    File = "/home/a b"
    File = "\\|odd"
    File = "|printf one\\ntwo\\n"
  }
  Exclude { File = /home/tmp }
}
Job {
  Name = Nightly; Type = Backup; AgentType = file_system; Level = Full
  Client = "my client"; FileSet = Home; Storage = "File 1"; Pool = "Daily Pool"; Messages = Standard
  Client Run Before Job = stop
  RunScript { Command = "sync now"; Runs On Client = yes; Runs When = Before }
}
)";
};
