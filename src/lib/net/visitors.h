// Who calls a daemon is a stranger until he has proved who he is. Strangers may be many, silent, or wrong on purpose: they
// take no places from those who log in, and fill no log.
//
//    void* handle_connection(void* socket) {
//        Visitor visitor(socket, 100);  // so many strangers are heard at once; one more sends away the oldest
//        ...
//        let_visitor_in(&places);       // he knows the password; waits while as many as may are served already
//        ...                            // his place is free again when the handler returns
//    }
#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>

#include "lib/core/types.h"

// How many who have logged in are served at once. Make it with new and keep it: a daemon ends while some wait.
class Places {
public:
    explicit Places(int count) : free_(count) {}
    // Waits for one. False: `is_over` was true, which is asked before the wait and at each `wake`; it may take no lock.
    bool take(const std::function<bool()>& is_over = nullptr);
    void give_back();
    void wake();

private:
    std::mutex mutex_; // guards the number
    std::condition_variable changed_;
    int free_;
};

inline constexpr int32_t LONGEST_OF_STRANGERS = 4000; // no message of a login is longer

// One connection and the thread that serves it: on the stack of its handler, which may close and destroy the socket. Of
// too many, the oldest is cut off of the address with the most in the network with the most: his receives fail and his
// pauses end. A stranger's messages are short, and errors of his socket aren't reported. `most`: not less than may honestly log in at the same moment.
class Visitor {
public:
    Visitor(BSOCK* socket, size_t most);
    ~Visitor();
    Visitor(const Visitor&) = delete;
    Visitor& operator=(const Visitor&) = delete;

    struct Record;

private:
    std::unique_ptr<Record> record_;
};

// The visitor of this thread is no stranger any more. `places`: he needs one of them; may be null. Call it while his
// socket lives. False: he has none, since `is_over` ended the wait. Does nothing on a thread without a visitor.
bool let_visitor_in(Places* places = nullptr, const std::function<bool()>& is_over = nullptr);

// What a refusal costs, so that guessing is slow. `in_turn`: one after the other, so that many connections don't make it
// faster. A stranger who is sent away pauses no longer.
void pause_after_refusal(int seconds, bool in_turn = false);

// Asked before each line that is logged about the visitor of this thread: false when he, or his network in this minute,
// has caused enough of them.
bool may_report_visitor();
