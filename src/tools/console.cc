// A text console for the director: what an operator types, and what scripts send.
//
//   console DIR                    reads commands, and the answers to their questions, from standard input
//   console DIR "COMMAND" ...      sends these; while a command asks, the next argument is the answer, and when there is
//                                  none left the question is left with "."
//
// After ".api 1" the director says by signals what each text is: they are shown by their names, as <ERROR_TEXT>.
//
// DIR/env has the password (console_password=) and names the director (console_host= and console_port=, this host and 9801
// unless set); console_name= logs in to a Console of that name instead of the default one. Exit status: 0 when the director took
// the login and answered to the end, 1 when it couldn't be reached or refused the login, 2 when the conversation broke off.
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <iostream>
#include <string>

#include "lib/messages/deliver.h"
#include "lib/messages/report.h"
#include "lib/net/login.h"
#include "lib/net/socket.h"
#include "tools/settings.h"

namespace {

class Lines {
public:
    Lines(int count, char** texts) : count_(count), texts_(texts), typed_(count == 0) {}

    // The next command. False: no more.
    bool command(std::string& line) {
        if (!typed_) return given(line);
        if (isatty(STDIN_FILENO)) std::cout << "*" << std::flush;
        return static_cast<bool>(std::getline(std::cin, line));
    }

    // The answer to a question of the running command; "." when there is none.
    std::string answer() {
        std::string line;
        bool there = typed_ ? static_cast<bool>(std::getline(std::cin, line)) : given(line);
        return there ? line : ".";
    }

private:
    bool given(std::string& line) {
        if (next_ == count_) return false;
        line = texts_[next_++];
        return true;
    }

    int count_;
    char** texts_;
    int next_ = 0;
    bool typed_;
};

bool send_line(BSOCK* director, const std::string& line) {
    return director->fsend("%s", line.c_str());
}

// What a director in API mode announces.
const char* name_of(int32_t signal) {
    switch (signal) {
    case BNET_LIST_BEGIN: return "LIST_BEGIN";
    case BNET_LIST_END: return "LIST_END";
    case BNET_COMMAND_FAILED: return "COMMAND_FAILED";
    case BNET_COMMAND_DONE: return "COMMAND_DONE";
    case BNET_COMMAND_START: return "COMMAND_START";
    case BNET_MESSAGES_WAITING: return "MESSAGES_WAITING";
    case BNET_READY_PROMPT: return "READY_PROMPT";
    case BNET_PICK_INPUT: return "PICK_INPUT";
    case BNET_WARNING_TEXT: return "WARNING_TEXT";
    case BNET_ERROR_TEXT: return "ERROR_TEXT";
    case BNET_INFO_TEXT: return "INFO_TEXT";
    case BNET_RUN_SUMMARY: return "RUN_SUMMARY";
    case BNET_YES_NO_INPUT: return "YES_NO_INPUT";
    case BNET_TREE_BEGIN: return "TREE_BEGIN";
    case BNET_TREE_END: return "TREE_END";
    case BNET_TEXT_INPUT: return "TEXT_INPUT";
    }
    return nullptr;
}

// Shows what the director says until the command is over. False: the connection ended.
bool show_answer(BSOCK* director, Lines& lines) {
    static bool program = false; // in API mode, where each text gets a line of its own
    bool asks = false;           // the next text is a question
    for (;;) {
        int32_t length = director->recv();
        int32_t signal = director->msglen;
        if (length >= 0) {
            fwrite(director->msg, 1, static_cast<size_t>(length), stdout);
            if (program && (length == 0 || director->msg[length - 1] != '\n')) putchar('\n');
            fflush(stdout);
        } else if (length != -1 || director->is_stop()) {
            return false;
        } else if (signal == BNET_EOD || signal == BNET_READY_PROMPT) {
            program = signal == BNET_READY_PROMPT;
            return true;
        } else if (const char* name = name_of(signal)) {
            program = true;
            printf("<%s>\n", name);
        }
        bool question = length >= 0 ? asks : signal == BNET_SUB_PROMPT;
        asks = length < 0 && signal == BNET_TEXT_INPUT;
        if (question && !send_line(director, lines.answer())) return false;
    }
}

} // namespace

int main(int argc, char* argv[]) {
    if (argc < 2) {
        fprintf(stderr, "usage: %s DIR [COMMAND ...]\n", argv[0]);
        return 1;
    }
    my_name_is(argc, argv, "console");
    init_msg(nullptr, nullptr);
    const Settings settings(argv[1]);
    const std::string host = settings.get("console_host", "127.0.0.1"), port = settings.get("console_port", "9801"),
                      name = settings.get("console_name", "*UserAgent*"), password = settings.need("console_password");

    BSOCK* director = new_bsock();
    char reply[1024];
    if (!director->connect(nullptr, 1, 5, 0, "Director", host.c_str(), nullptr, atoi(port.c_str()), 0)) {
        fprintf(stderr,
                "console: no director answers at %s, port %s: start it there, or set console_host= and console_port= "
                "in %s\n",
                host.c_str(), port.c_str(), settings.file().c_str());
        director->destroy();
        return 1;
    }
    if (!director->authenticate_director(name.c_str(), stored_password(password).c_str(), nullptr, reply,
                                         sizeof(reply))) {
        fputs(reply, stderr);
        fprintf(stderr,
                "console: console_password= in %s has to be the Password of the Director, or of the Console that "
                "console_name= names\n",
                settings.file().c_str());
        director->destroy();
        return 1;
    }

    Lines lines(argc - 2, argv + 2);
    std::string line;
    int status = 0;
    while (lines.command(line)) {
        bool ends = line == "quit" || line == "exit" || line == ".quit";
        if (!send_line(director, line) || (!show_answer(director, lines) && !ends)) {
            fprintf(stderr, "console: the director ended the connection\n");
            status = 2;
            break;
        }
        if (ends) break;
    }
    director->signal(BNET_TERMINATE);
    director->destroy();
    return status;
}
