// Whole jobs of the file daemon between a scripted director and a scripted storage daemon: what a backup sends of a tree,
// and what a restore makes of such records.
#pragma once

#include <future>
#include <string>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "filed/filed.h"
#include "findlib/tree.h"
#include "support/fd_harness.h"

inline constexpr char ENDED_WELL[] = "2800 End Job TermCode=84 ";
inline constexpr char FAILED[] = "2800 End Job TermCode=69 ";
inline constexpr char FAILED_FOR_GOOD[] = "2800 End Job TermCode=102 ";

class Data : public testing::Test {
protected:
    static void SetUpTestSuite() { start_file_daemon("HeartbeatInterval = 1", "all, !restored"); }
    void TearDown() override { EXPECT_TRUE(daemon_is_idle()); }

    // A whole job; `prepare` sends what stands between the file set and the backup command.
    std::vector<Record> back_up(const std::vector<std::string>& fileset,
                                const std::function<void(Director&)>& prepare = {},
                                const std::function<void(const Record&)>& at_data = {}) {
        StorageDaemon storage;
        Director director;
        director.set_up_job(30, "data.1");
        auto session = std::async(std::launch::async, [&] { return storage.take_job()->serve_backup('T', at_data); });
        EXPECT_EQ(director.connect_storage(storage.port), "2000 OK storage\n");
        EXPECT_EQ(director.send_fileset(fileset), "2000 OK include\n");
        if (prepare) prepare(director);
        EXPECT_EQ(director.ask("backup FileIndex=0\n"), "2000 OK backup\n");
        end = director.end_line();
        messages = director.messages;
        return session.get();
    }
    // For `back_up`: an Incremental to which all that is there by now is old.
    static void make_incremental(Director& director) {
        constexpr utime_t later = 100;
        for (auto* job : items_of<s_last_job>(last_jobs)) job->start_time += later;
        director.peer->send("level = incremental");
        EXPECT_EQ(director.send_since(time(nullptr) + later, "data.1"), "2000 OK level\n");
    }
    std::vector<Record> back_up_folder(const std::string& options) {
        return back_up({"I", "O " + options, "N", "F " + tree.root, "N"});
    }

    // `rule` is the last part of the command: "where=/folder" or "regexwhere=rules".
    void restore(const std::vector<Record>& records, const std::string& rule, char replace = 'a') {
        StorageDaemon storage;
        Director director;
        director.set_up_job(31, "data.2");
        auto session = std::async(std::launch::async, [&] { storage.take_job()->serve_restore(records); });
        EXPECT_EQ(director.connect_storage(storage.port), "2000 OK storage\n");
        EXPECT_EQ(director.ask("session x 1 1700000000 0 0 0 0\n"), "2000 OK session\n");
        EXPECT_EQ(director.ask("restore files=1 replace=" + std::string(1, replace) +
                               " prelinks=0 pluginoptions= " + rule + "\n"),
                  "2000 OK restore\n");
        end = director.end_line();
        messages = director.messages;
        session.get();
    }
    // A restore below `target` of which no more than these records come. `at_end` is called then, and the storage daemon
    // hangs up behind it.
    void break_off(const std::vector<Record>& records, const std::function<void(Peer& client)>& at_end) {
        StorageDaemon storage;
        Director director;
        director.set_up_job(31, "data.2");
        auto session = std::async(std::launch::async, [&] {
            auto client = storage.take_job();
            client->receive();
            client->send("3000 OK open ticket = 1\n");
            client->receive();
            client->send("3000 OK data\n");
            client->send_records(records);
            at_end(*client);
        });
        EXPECT_EQ(director.connect_storage(storage.port), "2000 OK storage\n");
        EXPECT_EQ(director.ask("session x 1 1 0 0 0 0\n"), "2000 OK session\n");
        EXPECT_EQ(director.ask("restore files=1 replace=a prelinks=0 pluginoptions= where=" + target.root + "\n"),
                  "2000 OK restore\n");
        end = director.end_line();
        messages = director.messages;
    }
    void restore_below(const std::vector<Record>& records) { restore(records, "where=" + target.root); }

    TemporaryTree tree, target;
    std::string end;
    std::vector<std::string> messages; // of the last job
};

// The names of the saved files with their types, in the order in which they were sent.
inline std::vector<std::string> names_of(const std::vector<Record>& records) {
    std::vector<std::string> names;
    for (const Record& record : records) {
        if (record.stream != STREAM_UNIX_ATTRIBUTES) continue;
        const std::string text = record.data().c_str();
        names.push_back(text.substr(text.find(' ') + 1));
    }
    return names;
}

inline const Record* find_record(const std::vector<Record>& records, int32_t stream) {
    for (const Record& record : records) {
        if (record.stream == stream) return &record;
    }
    return nullptr;
}
