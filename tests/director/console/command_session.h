// A console session as the director serves it: commands are typed on one end of a connection, and everything that comes
// back is compared as text. The configuration, the catalog and the connections are real; the daemons are scripted.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <poll.h>

#include <deque>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

#include "director/console/console.h"
#include "director/job/job_fixture.h"
#include "lib/core/system.h"
#include "lib/messages/deliver.h"
#include "lib/net/login.h"

// A daemon that lets the director in and answers its commands from a table.
class ScriptedDaemon {
public:
    explicit ScriptedDaemon(const char* welcome) : welcome_(welcome) {
        listener_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t length = sizeof(address);
        EXPECT_EQ(bind(listener_, reinterpret_cast<sockaddr*>(&address), length), 0);
        EXPECT_EQ(listen(listener_, 5), 0);
        getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &length);
        port = ntohs(address.sin_port);
    }
    ~ScriptedDaemon() {
        if (thread_.joinable()) {
            shutdown(listener_, SHUT_RDWR);
            thread_.join();
        }
        close(listener_);
    }
    void start(const char* password) {
        thread_ = std::thread([this, password] {
            set_jcr_in_tsd(NO_JCR_MARKER);
            for (int fd; (fd = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) serve(fd, password);
        });
    }

    // What is sent for a command that begins with this text; a signal ends it. "<end>" breaks the connection instead.
    void answer(const std::string& command, std::vector<std::string> lines) {
        lines.push_back("<eod>");
        reply(command, std::move(lines));
    }
    // The same without the signal. A signal of the director is the command "<-1>".
    void reply(const std::string& command, std::vector<std::string> lines) {
        std::lock_guard guard(lock_);
        answers_[command] = std::move(lines);
    }
    // The commands since the last call, one a line.
    std::string received() {
        std::lock_guard guard(lock_);
        return std::exchange(received_, "");
    }

    int port;
    std::function<void()> before_login = [] {}; // what goes on elsewhere until the daemon lets the director in

private:
    void serve(int fd, const char* password) {
        before_login();
        sockaddr_storage nowhere = {};
        BSOCK* director = init_bsock(nullptr, fd, "director", "host0", 0, reinterpret_cast<sockaddr*>(&nowhere));
        director->suppress_error_messages(true);
        int need, compatible;
        if (director->recv() > 0 && cram_md5_challenge(director, password, TLS_NEED_NONE, 1) &&
            cram_md5_respond(director, password, &need, &compatible)) {
            director->send_data(welcome_.data(), static_cast<int32_t>(welcome_.size()));
            while (director->recv() >= -1 && director->msglen != BNET_TERMINATE && serve_command(director)) {
            }
        }
        director->destroy();
    }
    bool serve_command(BSOCK* director) {
        std::vector<std::string> lines = {"<eod>"};
        {
            std::lock_guard guard(lock_);
            std::string command = director->msglen < 0 ? "<" + std::to_string(director->msglen) + ">" : director->msg;
            received_ += command;
            if (!command.ends_with('\n')) received_ += '\n';
            for (const auto& [begin, answer] : answers_) {
                if (command.starts_with(begin)) lines = answer;
            }
        }
        for (const std::string& line : lines) {
            if (line == "<end>") return false;
            line == "<eod>" ? director->signal(BNET_EOD)
                            : director->send_data(line.data(), static_cast<int32_t>(line.size()));
        }
        return true;
    }

    std::string welcome_;
    int listener_;
    std::thread thread_;
    std::mutex lock_;
    std::map<std::string, std::vector<std::string>> answers_;
    std::string received_;
};

class CommandSession : public testing::Test {
protected:
    // `more` follows the configuration; its Jobs take what they share from the JobDefs "Common".
    explicit CommandSession(const std::string& more = "")
        : catalog_(CatalogServer::instance().add_catalog()), config_(configuration(more)) {
        client.reply("JobId=", {"2000 OK Job Linux\n"});
        move(resource<STORE>(R_STORAGE, "File"), &STORE::sdport, resource<STORE>(R_STORAGE, "Changer"));
        move(resource<CLIENT>(R_CLIENT, "fd1"), &CLIENT::fdport, resource<CLIENT>(R_CLIENT, "alpha"));
        storage.start(resource<STORE>(R_STORAGE, "Changer")->password);
        client.start(resource<CLIENT>(R_CLIENT, "alpha")->password);
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
        sockaddr_storage nowhere = {};
        auto* address = reinterpret_cast<sockaddr*>(&nowhere);
        jcr_ = new_control_jcr("-Console-", JT_CONSOLE);
        ua = new_ua_context(jcr_);
        ua->catalog = resource<CAT>(R_CATALOG, "Main");
        ua->sock = init_bsock(jcr_, ends[0], "console", "host1", 0, address);
        console_ = init_bsock(nullptr, ends[1], "director", "host0", 0, address);
        reader_ = std::thread([this] { read_output(); });
    }
    ~CommandSession() override {
        close_db(ua);
        free_ua_context(ua);
        reader_.join();
        console_->destroy();
        free_jcr(jcr_);
    }

    template<class T>
    static T* resource(int type, const char* name) {
        return reinterpret_cast<T*>(GetResWithName(type, name));
    }
    std::string sql(const std::string& statements) { return CatalogServer::instance().sql(statements, catalog_); }

    // A record as of a job that runs.
    static JcrRef start_job(const std::string& name, uint32_t JobId) {
        JcrRef job(new_dir_jcr());
        set_jcr_defaults(dir(job.get()), resource<JOB>(R_JOB, name.c_str()));
        job->set_job_name((name + "." + std::to_string(JobId)).c_str());
        job->setJobStatus(JS_RUNNING);
        job->JobId = JobId;
        return job;
    }

    // What the console is told; signals stand as "<-27>". Each question is answered with the next answer, and when
    // there is none with ".", which leaves the dialogue.
    std::string type(const std::string& line, std::deque<std::string> answers = {}) {
        {
            std::lock_guard guard(lock_);
            output_.clear();
            answers_ = std::move(answers);
            done_ = false;
        }
        ConfigurationHold hold(ua->jcr->config);
        jcr_->forceJobStatus(JS_RUNNING);
        pm_strcpy(ua->cmd, line.c_str());
        parse_ua_args(ua);
        succeeded = line[0] == '.' ? do_a_dot_command(ua) : do_a_command(ua);
        ua->db = ua->common_db;
        ua->sock->signal(BNET_EOD);
        std::unique_lock guard(lock_);
        changed_.wait(guard, [this] { return done_; });
        return output_;
    }

    // Runs the command for a console that has gone. Nothing can be typed afterwards.
    void run_for_nobody(const std::string& line) {
        ConfigurationHold hold(ua->jcr->config);
        shutdown(ua->sock->m_fd, SHUT_RDWR);
        pm_strcpy(ua->cmd, line.c_str());
        parse_ua_args(ua);
        do_a_command(ua);
    }

    // While it is locked, the console reads nothing.
    std::mutex reading;

    ScriptedDaemon storage{"3000 OK Hello 3\n"};
    ScriptedDaemon client{"2000 OK Hello 8\n"};
    UAContext* ua;
    bool succeeded = false;

private:
    struct Configuration : JobTest {
        explicit Configuration(const std::string& text) : JobTest(text) {}
        void TestBody() override {}
    };
    std::string configuration(const std::string& more) const {
        return "Catalog { Name = Main; dbname = " + catalog_ + "; dbuser = " + catalog_ + "; dbpassword = " + catalog_ +
               "; dbsocket = \"" + CatalogServer::instance().socket() + "\" }\n" +
               "Client { Name = alpha; Address = 127.0.0.1; Password = alphapw; Catalog = Main; FDPort = " +
               std::to_string(client.port) + " }\n" +
               "Storage { Name = Changer; Address = 127.0.0.1; Password = changerpw; Autochanger = yes; Media Type = "
               "LTO; Device = \"Drive 1\"; SDPort = " +
               std::to_string(storage.port) + " }\n" +
               "Storage { Name = Disk; Address = 127.0.0.1; Password = changerpw; Media Type = Disk; Device = Folder; "
               "SDPort = " +
               std::to_string(storage.port) + " }\n" + R"(
Pool { Name = Tapes; Pool Type = Backup; Cleaning Prefix = CLN; Volume Retention = 100 }
JobDefs { Name = Common; Type = Backup; AgentType = file_system; Client = alpha; FileSet = Etc; Storage = Disk
  Pool = Tapes; Messages = Standard }
)" + more;
    }

    // Lets a resource of the small configuration stand for a scripted daemon too.
    template<class T>
    static void move(T* resource, int32_t T::*port, const T* target) {
        resource->*port = target->*port;
        bfree(resource->address);
        resource->address = bstrdup(target->address);
        bfree(resource->password);
        resource->password = bstrdup(target->password);
    }

    void read_output() {
        set_jcr_in_tsd(NO_JCR_MARKER);
        for (;;) {
            { std::lock_guard guard(reading); }
            int32_t length = console_->recv();
            if (length < -1) return;
            if (length >= 0) {
                std::lock_guard guard(lock_);
                output_ += console_->msg;
            } else {
                take_signal(console_->msglen);
            }
        }
    }
    void take_signal(int32_t signal) {
        std::unique_lock guard(lock_);
        if (signal == BNET_EOD) {
            done_ = true;
            changed_.notify_all();
            return;
        }
        output_ += "<" + std::to_string(signal) + ">";
        if (signal != BNET_SUB_PROMPT) return;
        std::string answer = answers_.empty() ? "." : answers_.front();
        if (!answers_.empty()) answers_.pop_front();
        guard.unlock();
        console_->send_data(answer.data(), static_cast<int32_t>(answer.size()));
    }

    std::string catalog_;
    Configuration config_;
    DirJcr* jcr_;
    BSOCK* console_;
    std::thread reader_;
    std::mutex lock_;
    std::condition_variable changed_;
    std::string output_;
    std::deque<std::string> answers_;
    bool done_ = false;
};
