// The other end of a console connection: a director's session runs on a thread of its own, as behind the listener, and
// everything that it sends is kept in order, signals as "<-27>".
#pragma once

#include <gtest/gtest.h>
#include <sys/socket.h>

#include <string>
#include <thread>

#include "director/console/console.h"
#include "director/director.h"
#include "lib/net/socket.h"

class ConsolePeer {
public:
    ConsolePeer() {
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
        BSOCK* session = init_bsock(nullptr, ends[0], "client", "test", 9101, nullptr);
        socket = init_bsock(nullptr, ends[1], "director", "test", 9101, nullptr);
        socket->suppress_error_messages(true);
        thread_ = std::thread(handle_UA_client_request, session);
    }
    ~ConsolePeer() { end(); }

    // Ends the connection and waits for the session.
    void end() {
        if (socket) socket->destroy();
        socket = nullptr;
        if (thread_.joinable()) thread_.join();
    }

    // Logs in; returns the director's greeting or refusal.
    std::string login(const char* name = "*UserAgent*", const char* password = nullptr) {
        std::string secret = password ? password : director->password;
        char reply[1024];
        reply[0] = 0;
        socket->authenticate_director(name, secret.c_str(), nullptr, reply, sizeof(reply));
        return reply;
    }

    // One message or signal; "<end>" when the connection is over.
    std::string receive() {
        int32_t length = socket->recv();
        if (length >= 0) return std::string(socket->msg, static_cast<size_t>(length));
        return length == -1 && !socket->is_stop() ? "<" + std::to_string(socket->msglen) + ">" : "<end>";
    }

    // Everything until the director waits for something: the next command or an answer.
    std::string hear() {
        std::string all;
        for (;;) {
            std::string part = receive();
            all += part;
            if (part == "<-1>" || part == "<-18>" || part == "<-27>" || part == "<end>") return all;
            if (part == "<-28>") return all + receive();
        }
    }
    std::string say(const std::string& line) {
        socket->fsend("%s", line.c_str());
        return hear();
    }

    BSOCK* socket;

private:
    std::thread thread_;
};
