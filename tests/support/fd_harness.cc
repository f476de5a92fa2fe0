// Plays the director for a file daemon inside the test.
#include "fd_harness.h"

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <thread>

#include "config/parse_conf.h"
#include "filed/filed.h"
#include "lib/core/system.h"
#include "lib/core/timers.h"
#include "lib/core/times.h"
#include "lib/job/jobtext.h"
#include "lib/job/watch.h"
#include "lib/messages/deliver.h"
#include "lib/messages/report.h"
#include "lib/net/login.h"
#include "lib/net/socket.h"
#include "lib/process/process.h"
#include "lib/text/scan.h"

// --- The daemon -----------------------------------------------------------------------------------------------------

static std::atomic<int> connections;

// The static folder doubles as the sign that the daemon runs: the first call decides the
// configuration, and later calls return the same folder and ignore their arguments.
std::string start_file_daemon(const std::string& client_items, const std::string& messages) {
    static std::string folder;
    if (!folder.empty()) return folder;
    folder = std::filesystem::temp_directory_path() / "filed.XXXXXX";
    // mkdtemp replaces the six X in place, so it gets the string's own buffer; the length stays
    // the same.
    if (!mkdtemp(folder.data())) abort();
    atexit([] {
        for (int i = 0; i < 10000 && has_job(0); i++) bmicrosleep(0, 1000); // its release writes there once more
        // With an error_code, remove_all reports a failure instead of throwing, and an exception
        // that leaves an exit handler would end the process through terminate.
        std::error_code error;
        std::filesystem::remove_all(folder, error);
    });

    // The stream is a temporary that is destroyed at the end of this statement, so the file is
    // written out and closed before it is parsed below.
    std::ofstream(folder + "/fd.conf") << "Director { Name = dir1; Password = secret }\n"
                                          "Director { Name = monitor1; Password = watch; Monitor = yes }\n"
                                          "Director { Name = open1; Password = \"\" }\n"
                                          "FileDaemon { Name = test-fd; WorkingDirectory = "
                                       << folder << "; PidDirectory = " << folder << "\n"
                                       << client_items
                                       << "\n}\n"
                                          "Messages { Name = Standard; director = dir1 = "
                                       << messages << " }\n";
    my_name_is(0, nullptr, "test-fd");
    init_msg(nullptr, nullptr);
    daemon_start_time = time(nullptr);
    start_heap = sbrk(0);
    configfile = bstrdup((folder + "/fd.conf").c_str());
    config = new_config_parser();
    if (!parse_fd_config(config, configfile, M_ERROR_TERM) || !check_resources()) abort();
    // The folder comes out of the parsed configuration, so this can't move above the parsing.
    set_working_directory(me->working_directory);
    watchdog_sleep_time = 1;
    start_watchdog();
    return folder;
}

// Looks 50 times a second, every 20000 microseconds. The counter is read once more after the loop,
// so a connection that ends during the last sleep still counts as served; with 0 seconds this is a
// mere check.
bool daemon_is_idle(int seconds) {
    for (int tries = 0; connections > 0 && tries < seconds * 50; tries++) bmicrosleep(0, 20000);
    return connections == 0;
}

// The address leaves the port at 0, so bind lets the kernel choose a free one, and getsockname
// reads it back into the same structure.
static int listen_somewhere(int* port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof(address);
    int fd = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const int most = 1 << 17; // on the way, or a sender is through with a large file before its first byte is looked at
    // Set on the listener and before listen(), because accepted sockets take their buffer size
    // from it. 1 << 17 is 131072 bytes.
    if (fd >= 0) setsockopt(fd, SOL_SOCKET, SO_RCVBUF, &most, sizeof(most));
    if (fd < 0 || bind(fd, reinterpret_cast<sockaddr*>(&address), length) != 0 || listen(fd, 50) != 0 ||
        getsockname(fd, reinterpret_cast<sockaddr*>(&address), &length) != 0) {
        perror("listen");
        abort();
    }
    *port = ntohs(address.sin_port);
    return fd;
}

// Waits in poll, since accept alone would block for ever when nobody calls. A timeout, a failed
// poll and a failed accept all give null.
static BSOCK* accept_from(int listener, int seconds) {
    pollfd wait{listener, POLLIN, 0};
    if (poll(&wait, 1, seconds * 1000) <= 0) return nullptr;
    sockaddr_storage address{};
    socklen_t length = sizeof(address);
    int fd = accept4(listener, reinterpret_cast<sockaddr*>(&address), &length, SOCK_CLOEXEC);
    return fd < 0 ? nullptr : init_bsock(nullptr, fd, "client", "127.0.0.1", 0, reinterpret_cast<sockaddr*>(&address));
}

// Builds both ends of a loopback connection in one thread. That works because the kernel completes
// the connect while the connection still waits in the listener's queue; the accept only fetches
// it. The listener can then go, as the accepted socket doesn't depend on it.
std::unique_ptr<Peer> call_file_daemon() {
    int port;
    int listener = listen_somewhere(&port);
    BSOCK* mine = new_bsock();
    if (!mine->connect(nullptr, 1, 60, 0, "File daemon", "127.0.0.1", nullptr, port, 0)) abort();
    BSOCK* accepted = accept_from(listener, 60);
    if (!accepted) abort();
    ::close(listener);
    // Counted here and not in the thread, or daemon_is_idle() could see 0 before the thread has
    // begun.
    connections++;
    std::thread([accepted] {
        handle_connection_request(accepted);
        connections--;
    }).detach();
    return std::make_unique<Peer>(mine);
}

// --- Connections ----------------------------------------------------------------------------------------------------

Peer::~Peer() {
    close();
}

// Sets the pointer to null, so closing twice is harmless and the destructor can follow an explicit
// close. Afterwards send() and signal() return false and receive() gives LOST.
void Peer::close() {
    if (socket) socket->destroy();
    socket = nullptr;
}

bool Peer::send(std::string_view text) {
    return socket && socket->send_data(text.data(), static_cast<int32_t>(text.size()));
}

bool Peer::signal(int32_t signal) {
    return socket && socket->signal(signal);
}

// Sorts what comes into the cases of Message. A recv() result of -1 means a signal, whose number
// is in msglen; any other negative result counts as the end of the connection. An empty message is
// still a message: signal 0 with empty text.
Message Peer::receive(int seconds) {
    if (!socket) return {LOST, ""};
    if (socket->wait_data(seconds) == 0) return {NOTHING, ""};
    int32_t length = socket->recv();
    // The length is passed on, so data with zero bytes in it arrives whole.
    if (length >= 0) return {0, std::string(socket->msg, static_cast<size_t>(length))};
    return {length == -1 ? socket->msglen : LOST, ""};
}

std::string Record::data() const {
    std::string all;
    for (const std::string& part : parts) all += part;
    return all;
}

// --- The director ---------------------------------------------------------------------------------------------------

Director::Director(const std::string& name, const std::string& password) : peer(call_file_daemon()) {
    std::string secret = stored_password(password);
    int tls_need, compatible = 1;
    peer->send("Hello Director " + name + " calling 4\n");
    // The daemon challenges first here, so responding comes before challenging, the reverse of
    // log_in(). When either half fails, `greeting` stays empty.
    if (cram_md5_respond(peer->socket, secret.c_str(), &tls_need, &compatible) &&
        cram_md5_challenge(peer->socket, secret.c_str(), TLS_NEED_NONE, compatible)) {
        greeting = answer();
    }
}

// Reads on until a message is a real answer. The time limit holds for each message, not for the
// whole call, so heartbeats and job messages extend the wait.
std::string Director::answer(int seconds) {
    for (;;) {
        Message message = peer->receive(seconds);
        if (message.signal == BNET_HEARTBEAT) continue;
        if (message.signal != 0) return "";
        // The end line is noted and also returned as an answer, so end_line() finds it even if an
        // ask() was the one to read it.
        if (message.text.starts_with("2800 End Job")) end = message.text;
        if (message.text.starts_with("Jmsg ")) {
            messages.push_back(message.text);
        } else if (!message.text.starts_with("Progress ") && !message.text.starts_with("Status Job=")) {
            return message.text;
        }
    }
}

std::string Director::ask(std::string_view line) {
    return peer->send(line) ? answer() : "";
}

std::vector<std::string> Director::list(std::string_view line) {
    std::vector<std::string> lines;
    peer->send(line);
    for (;;) {
        Message message = peer->receive();
        // Any signal ends the list, a timeout or a lost connection as well as the end of data; the
        // caller gets the lines so far in each case.
        if (message.signal != 0) return lines;
        message.text.starts_with("Jmsg ") ? messages.push_back(message.text) : lines.push_back(message.text);
    }
}

// The loop needs no body, because answer() stores the end line itself. It stops on an empty
// answer, so a lost connection returns "" instead of looping.
std::string Director::end_line(int seconds) {
    while (end.empty() && !answer(seconds).empty()) {
    }
    return end;
}

bool Director::has_message(std::string_view part) const {
    for (const std::string& message : messages) {
        if (message.find(part) != message.npos) return true;
    }
    return false;
}

void Director::set_up_job(uint32_t JobId, const std::string& job, const std::string& key) {
    std::string reply = ask("JobId=" + std::to_string(JobId) + " ParentJobId=0 Job=" + job +
                            " SDid=1 SDtime=1700000000 Authorization=" + key);
    // A refusal is only printed; the test goes on and shows the failure in its later steps.
    if (!reply.starts_with("2000 OK Job ")) fprintf(stderr, "job refused: %s\n", reply.c_str());
}

std::string Director::connect_storage(int port) {
    return ask("storage address=127.0.0.1 port=" + std::to_string(port) + " ssl=0\n");
}

// Each item is a message of its own, and the daemon's answer is read only after the signal that
// closes the list.
std::string Director::send_fileset(const std::vector<std::string>& items) {
    peer->send("fileset vss=0\n");
    for (const std::string& item : items) peer->send(item + "\n");
    peer->signal(BNET_EOD);
    return answer();
}

// Between this line and its answer the daemon may ask for the time, any number of times, until it
// sends BNET_EOD. The clock counts microseconds, so `ahead` = 2.5 adds 2500000.
std::string Director::send_since(int64 since, const std::string& previous_job, double ahead) {
    peer->send("level = since_utime " + std::to_string(since) + " mtime_only=0 prev_job=" + previous_job);
    for (;;) {
        Message message = peer->receive();
        if (message.signal == BNET_CLOCK_QUERY) {
            peer->send("btime " + std::to_string(get_current_btime() + static_cast<btime_t>(ahead * 1e6)));
        } else if (message.signal == 0) {
            messages.push_back(message.text);
        } else {
            return message.signal == BNET_EOD ? answer() : "";
        }
    }
}

// --- The storage daemon ---------------------------------------------------------------------------------------------

StorageDaemon::StorageDaemon() : listener(listen_somewhere(&port)) {}

StorageDaemon::~StorageDaemon() {
    ::close(listener);
}

// The chain runs in the order of the protocol and stops at the first failure. The function owns
// the peer, so returning null also closes the connection.
static std::unique_ptr<Peer> log_in(std::unique_ptr<Peer> peer, const std::string& key) {
    int tls_need, compatible = 1;
    if (!peer->receive().text.starts_with("Hello Dozuze SD: Start Job ") ||
        !cram_md5_challenge(peer->socket, key.c_str(), TLS_NEED_NONE, compatible) ||
        !cram_md5_respond(peer->socket, key.c_str(), &tls_need, &compatible) || !peer->send("3000 OK Hello 3\n")) {
        return nullptr;
    }
    return peer;
}

std::unique_ptr<Peer> StorageDaemon::take_job(const std::string& key, int seconds) {
    BSOCK* socket = accept_from(listener, seconds);
    return socket ? log_in(std::make_unique<Peer>(socket), key) : nullptr;
}

// The storage side connects and names the job here, but after that the daemon still greets first,
// so the login is the same as in take_job().
std::unique_ptr<Peer> StorageDaemon::call(const std::string& job, const std::string& key) {
    auto peer = call_file_daemon();
    peer->send("Hello FD: Dozuze Storage calling Start Job " + job + " 3\n");
    return log_in(std::move(peer), key);
}

// Each record is a header message, its data messages and a signal; a signal or other text in place
// of a header ends the series. "3 1 4096" gives file_index 3, stream 1 and size 4096. The size is
// kept but not compared with the data.
static std::vector<Record> receive_records(Peer& peer, const std::function<void(const Record&)>& at_data) {
    std::vector<Record> records;
    for (;;) {
        Message head = peer.receive();
        Record record{};
        if (head.signal != 0 ||
            sscanf(head.text.c_str(), "%d %d %lld", &record.file_index, &record.stream, &record.size) != 3) {
            return records;
        }
        for (Message part = peer.receive(); part.signal == 0; part = peer.receive()) {
            record.parts.push_back(std::move(part.text));
            if (at_data && record.parts.size() == 1) at_data(record);
        }
        records.push_back(std::move(record));
    }
}

std::vector<Record> Peer::serve_backup(int status, const std::function<void(const Record&)>& at_data) {
    std::vector<Record> records;
    for (;;) {
        Message command = receive();
        if (command.signal != 0) return records;
        if (command.text.starts_with("append open session")) {
            send("3000 OK open ticket = 1\n");
        } else if (command.text.starts_with("append data")) {
            send("3000 OK data\n");
            records = receive_records(*this, at_data);
            send("3000 OK append data\n");
        } else if (command.text.starts_with("append end session")) {
            send("3000 OK end\n");
        } else if (command.text.starts_with("append close session")) {
            // The status goes out as a number: the default 'T' becomes "Status = 84", which
            // serve_restore() sends as fixed text.
            send("3000 OK close Status = " + std::to_string(status) + "\n");
            signal(BNET_EOD);
        }
    }
}

// Each part gets its own header with its own size, so a record with two parts goes out as two with
// the same index and stream. The record's `size` plays no role.
bool Peer::send_records(const std::vector<Record>& records) {
    for (const Record& record : records) {
        for (const std::string& part : record.parts) {
            char head[100];
            snprintf(head, sizeof(head), "rechdr 1 1700000000 %d %d %zu", record.file_index, record.stream,
                     part.size());
            if (!send(head) || !send(part)) return false;
        }
    }
    return true;
}

void Peer::serve_restore(const std::vector<Record>& records) {
    for (;;) {
        Message command = receive();
        if (command.signal != 0) return;
        if (command.text.starts_with("read open session")) {
            send("3000 OK open ticket = 1\n");
        } else if (command.text.starts_with("read data")) {
            send("3000 OK data\n");
            // When sending fails there is no point in the closing signal, as the connection is of
            // no more use.
            if (!send_records(records)) return;
            signal(BNET_EOD);
        } else if (command.text.starts_with("read close session")) {
            send("3000 OK close Status = 84\n");
            signal(BNET_EOD);
        }
    }
}
