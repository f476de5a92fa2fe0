// An operator at a text console, on a director with a configuration, a catalog and its job server.
#pragma once

#include <gmock/gmock.h>
#include <sys/socket.h>

#include <string>
#include <thread>
#include <vector>

#include "../job/job_fixture.h"
#include "director/console/commands.h"
#include "lib/net/socket.h"

class ConsoleTest : public JobLifeTest {
protected:
    explicit ConsoleTest(const std::string& resources) : JobLifeTest(resources) {
        control_ = new_control_jcr("-Console-", JT_CONSOLE);
        ua_ = new_ua_context(control_);
        ua_->catalog = reinterpret_cast<CAT*>(GetResWithName(R_CATALOG, "Real"));
    }
    ~ConsoleTest() override {
        disconnect();
        free_ua_context(ua_);
        free_jcr(control_);
        wait_for_all();
    }

    // Types the command and answers its questions; what is left open after the last answer is left with ".". Returns
    // all that the console shows.
    std::string type(const std::string& command, const std::vector<std::string>& answers = {}) {
        return converse(answers, [&] {
            pm_strcpy(ua_->cmd, command.c_str());
            parse_ua_args(ua_);
            do_a_command(ua_);
        });
    }

    template<class Action>
    std::string converse(const std::vector<std::string>& answers, Action action) {
        connect();
        for (const std::string& answer : answers) operator_->fsend("%s", answer.c_str());
        for (int i = 0; i < 5; i++) operator_->fsend(".");
        std::string shown;
        std::thread reader([&] {
            while (operator_->recv() >= -1 && operator_->msglen != BNET_TERMINATE) {
                if (operator_->msglen > 0) shown += operator_->msg;
            }
        });
        action();
        ua_->sock->signal(BNET_TERMINATE);
        reader.join();
        return shown;
    }

    // Runs the command for a console that has gone.
    void run_for_nobody(const std::string& command) {
        connect();
        operator_->destroy();
        operator_ = nullptr;
        pm_strcpy(ua_->cmd, command.c_str());
        parse_ua_args(ua_);
        do_a_command(ua_);
    }

    DirJcr* control_;
    UAContext* ua_;

private:
    void connect() {
        disconnect();
        int ends[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
        ua_->sock = init_bsock(nullptr, ends[0], "console", "test", 0, nullptr);
        operator_ = init_bsock(nullptr, ends[1], "director", "test", 0, nullptr);
    }
    void disconnect() {
        if (ua_->sock) ua_->sock->destroy();
        if (operator_) operator_->destroy();
        ua_->sock = operator_ = nullptr;
    }
    BSOCK* operator_ = nullptr;
};
