// The server's client while it loads a dump, views or logs. It goes on behind a statement that the server refuses: that one alone
// is missing then, and is named.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>

#include "plugins/mysql/commands.h"

class mysql_fd_context_t;

// Statements that are missing on the server: how many, and the first ones, each with the reason.
class Refusals {
public:
    void add(std::string_view statement, std::string_view why);
    void add(const Refusals& others);
    bool empty() const { return count_ == 0; }
    std::string text() const;

private:
    int count_ = 0;
    std::string first_;
};

class Loader {
public:
    Loader(mysql_fd_context_t* context, const Conf_Item& instance, const std::string& database = "");
    ~Loader(); // ends the client, whatever it does
    Loader(const Loader&) = delete;
    Loader& operator=(const Loader&) = delete;

    // All answer false when the client doesn't run or has lost the server, which error() then tells.
    bool start(); // it has logged in, and chosen the database
    bool write(std::string_view statements);
    bool wait();   // until the server has done all of that
    bool finish(); // the same behind the last statement

    // What the server loads it also writes to its logs: it would stop, or end, when their disk is full. write() looks, too.
    bool has_room();

    void stop();
    int descriptor() const { return client_->descriptor(); } // takes statements, too
    std::string command() const { return command_.text(); }
    std::string error();
    Refusals take_refusals(); // since the last call

private:
    void listen(int file);
    void hear(const std::string& line);

    ToolCommand command_; // its password file lasts as long as the client
    const std::shared_ptr<Tool> client_;
    const Conf_Item instance_;
    uint64_t& room_to_leave_; // the job's
    std::thread listener_;
    int waits_ = 0;

    // The listener's own
    std::string statement_;       // the first line of the one that the client names
    std::string last_words_;      // that aren't part of one
    std::string lines_before_[2]; // the one before the last, and the last one
    bool names_statements_ = false, is_in_statement_ = false;

    std::mutex mutex_; // guards these
    std::condition_variable changed_;
    std::string sign_, error_;
    Refusals refusals_;
    bool ended_ = false;
};
