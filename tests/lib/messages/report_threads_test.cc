// Messages while their configuration is replaced.
#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "lib/messages/deliver.h"
#include "lib/messages/report.h"

namespace {

// The configuration is read again and again while other threads report: every message arrives, whole and once.
TEST(ReportThreads, ResourceReplacedUnderUsers) {
    char pattern[] = "/tmp/reportXXXXXX";
    std::string folder = mkdtemp(pattern);
    std::string log = folder + "/log";
    my_name_is(0, nullptr, "tester");
    init_msg(nullptr, nullptr);
    MSGS configured{};
    add_msg_dest(&configured, MD_APPEND, M_INFO, log.c_str(), nullptr);
    // The daemon's messages go to the log from here on, before the first reporter starts.
    init_msg(nullptr, &configured);

    std::atomic<int> messages = 0;
    std::atomic<bool> stop = false;
    std::vector<std::thread> reporters;
    for (int thread = 0; thread < 4; thread++) {
        reporters.emplace_back([&] {
            while (!stop) {
                // The counter numbers the messages and ends as their total.
                EMSG(M_INFO, 0, "%d\n", messages++);
            }
        });
    }
    // Runs until there were at least 50 reloads and 2000 messages, so both sides get their share
    // on a slow machine too.
    for (int reloads = 0; reloads < 50 || messages < 2000; reloads++) {
        init_msg(nullptr, &configured);
        usleep(200);
    }
    stop = true;
    for (std::thread& reporter : reporters) {
        reporter.join();
    }
    // Comes after the reporters have ended and before the log is read.
    term_msg();
    int lines = 0;
    std::ifstream file(log);
    for (std::string line; std::getline(file, line); lines++) {
        // A line torn apart by another would lack the name.
        ASSERT_NE(line.find(" tester: "), std::string::npos);
    }
    // Fewer lines mean lost messages, more mean repeated ones.
    EXPECT_EQ(lines, messages);
    unlink(log.c_str());
    rmdir(folder.c_str());
}

} // namespace
