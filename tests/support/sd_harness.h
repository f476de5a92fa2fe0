// A storage daemon inside the test's own process, and the two that talk to it: a scripted director and a scripted file
// daemon. Included by one file of a test program.
//
//    start_storage_daemon();                               // once in a process
//    DirectorLink director;                                // connects and logs in
//    std::string key = director.start_job(7, "job.7");     // the job's key; also sends "run"
//    FileLink file("job.7", key);
//    EXPECT_EQ(file.ask("append open session\n"), ...);
//    EXPECT_EQ(director.end_line(), "3099 Job job.7 end ...");
//
// Nothing here waits for ever: what doesn't come in time is an empty answer.
#pragma once

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "config/parse_conf.h"
#include "lib/core/system.h"
#include "lib/core/timers.h"
#include "lib/messages/deliver.h"
#include "lib/net/login.h"
#include "lib/net/netsignals.h"
#include "lib/process/process.h"
#include "lib/text/scan.h"
#include "storage/daemon/commands.h"
#include "storage/daemon/reservation/reservation.h"
#include "storage/daemon/reservation/volume_list.h"
#include "storage/storage.h"

namespace sd_harness {

inline std::atomic<int> connections;
inline std::string folder;

// Reads the configuration: the directors "dir1" (password "secret"), "monitor1" ("watch", a monitor) and "open1" (an
// empty password), the file device "disk1", and what `resources` adds; "FOLDER" in it is the daemon's folder.
inline void configure(const std::string& storage_items = "", std::string resources = "") {
    folder = std::filesystem::temp_directory_path() / "stored.XXXXXX";
    if (!mkdtemp(folder.data())) abort();
    std::filesystem::create_directory(folder + "/volumes");
    for (size_t at; (at = resources.find("FOLDER")) != std::string::npos;) resources.replace(at, 6, folder);
    static pid_t owner = getpid();
    atexit([] {
        std::error_code error;
        if (getpid() == owner) std::filesystem::remove_all(folder, error);
    });
    std::ofstream(folder + "/sd.conf")
        << "Director { Name = dir1; Password = secret }\n"
           "Director { Name = monitor1; Password = watch; Monitor = yes }\n"
           "Director { Name = open1; Password = \"\" }\n"
           "Storage { Name = test-sd; WorkingDirectory = "
        << folder << "; PidDirectory = " << folder << "\n"
        << storage_items
        << "\n}\n"
           "Messages { Name = Standard; director = dir1 = all }\n"
           "Device { Name = disk1; Media Type = Disk; Device Type = File; Archive Device = "
        << folder << "/volumes; LabelMedia = yes; Random Access = yes; RemovableMedia = no; AlwaysOpen = no }\n"
        << resources;
    my_name_is(0, nullptr, "test-sd");
    init_msg(nullptr, nullptr);
    daemon_start_time = time(nullptr);
    VolSessionTime = static_cast<uint32_t>(daemon_start_time);
    configfile = bstrdup((folder + "/sd.conf").c_str());
    config = new_config_parser();
    if (!parse_sd_config(config, configfile, M_ERROR_TERM) || !check_resources()) abort();
    init_reservations_lock();
    create_volume_lists();
}

inline void start_storage_daemon(const std::string& storage_items = "", const std::string& resources = "") {
    if (!folder.empty()) return;
    configure(storage_items, resources);
    watchdog_sleep_time = 1;
    start_watchdog();
    pthread_t thread;
    pthread_create(&thread, nullptr, device_initialization, nullptr);
    wait_for_init_done();
}

// Waits until all connections to the daemon have been served to their end.
inline bool daemon_is_idle(int seconds = 60) {
    for (int tries = 0; connections > 0 && tries < seconds * 50; tries++) bmicrosleep(0, 20000);
    return connections == 0;
}

struct Message {
    int32_t signal; // 0: `text` has arrived; else a signal, NOTHING or LOST
    std::string text;
};
inline constexpr int32_t NOTHING = -1000, LOST = -1001;

// A port of the daemon, for one connection that comes over the network.
inline int accept_one() {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof(address);
    int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (bind(listener, reinterpret_cast<sockaddr*>(&address), length) != 0 || listen(listener, 1) != 0) abort();
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length);
    connections++;
    std::thread([listener, address] {
        sockaddr_in peer = address;
        int fd = accept(listener, nullptr, nullptr);
        close(listener);
        handle_connection_request(
            init_bsock(nullptr, fd, "client", "127.0.0.1", 0, reinterpret_cast<sockaddr*>(&peer)));
        connections--;
    }).detach();
    return ntohs(address.sin_port);
}

// The other end of a connection to the daemon.
class Link {
public:
    Link() {
        int ends[2];
        if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) abort();
        sockaddr_storage nobody{};
        auto make = [&](int fd) {
            return init_bsock(nullptr, fd, "client", "test", 0, reinterpret_cast<sockaddr*>(&nobody));
        };
        BSOCK* accepted = make(ends[0]);
        socket = make(ends[1]);
        connections++;
        std::thread([accepted] {
            handle_connection_request(accepted);
            connections--;
        }).detach();
    }
    explicit Link(BSOCK* connected) : socket(connected) {}
    ~Link() { close(); }
    Link(const Link&) = delete;
    Link& operator=(const Link&) = delete;

    void close() {
        if (socket) socket->destroy();
        socket = nullptr;
    }
    bool send(std::string_view text) { return socket->send_data(text.data(), static_cast<int32_t>(text.size())); }
    Message receive(int seconds = 60) {
        if (socket->wait_data(seconds) == 0) return {NOTHING, ""};
        int32_t length = socket->recv();
        if (length >= 0) return {0, std::string(socket->msg, static_cast<size_t>(length))};
        if (length == -1 && socket->msglen == BNET_HEARTBEAT) {
            heartbeats++;
            return receive(seconds);
        }
        return {length == -1 ? socket->msglen : LOST, ""};
    }
    // The next line; empty when a signal comes, or nothing.
    std::string ask(std::string_view line) { return send(line) ? receive().text : ""; }

    // Both halves of the login of a caller.
    bool log_in(const std::string& secret) {
        int tls_need, compatible = 1;
        return cram_md5_respond(socket, secret.c_str(), &tls_need, &compatible) &&
               cram_md5_challenge(socket, secret.c_str(), TLS_NEED_NONE, compatible);
    }

    BSOCK* socket;
    int heartbeats = 0; // that came between the messages
};

class DirectorLink : public Link {
public:
    explicit DirectorLink(const std::string& name = "dir1", const std::string& password = "secret") {
        greet(name, password);
    }
    DirectorLink(BSOCK* connected, const std::string& name, const std::string& password) : Link(connected) {
        greet(name, password);
    }

    // The next line that is neither a job message (kept in `messages`) nor a status.
    std::string answer(int seconds = 60) {
        for (;;) {
            Message message = receive(seconds);
            if (message.signal != 0) return "";
            if (message.text.starts_with("Status Job=")) continue;
            if (!message.text.starts_with("Jmsg ")) return message.text;
            messages.push_back(message.text);
        }
    }
    std::string ask(std::string_view line) { return send(line) ? answer() : ""; }

    static std::string job_line(uint32_t JobId, const std::string& job, int type = 'B') {
        return "JobId=" + std::to_string(JobId) + " job=" + job +
               " job_name=job client_name=c\1d type=" + std::to_string(type) +
               " level=70 FileSet=fs NoAttr=0 SpoolAttr=0 FileSetMD5=x SpoolData=0 WritePartAfterJob=0 "
               "PreferMountedVols=1 SpoolSize=0 rerunning=0 VolSessionId=0 VolSessionTime=0 sd_client=0 "
               "Authorization=dummy\n";
    }

    // Sends the job line and "run". Returns the job's key.
    std::string start_job(uint32_t JobId, const std::string& job, int type = 'B') {
        std::string reply = ask(job_line(JobId, job, type));
        uint32_t session, session_time;
        char key[1001] = "";
        bsscanf(reply.c_str(), "3000 OK Job SDid=%u SDtime=%u Authorization=%s\n", &session, &session_time, key);
        send("run");
        return key;
    }

    std::string end_line(int seconds = 60) {
        for (;;) {
            std::string line = answer(seconds);
            if (line.empty() || line.starts_with("3099 ")) return line;
            lines.push_back(line);
        }
    }

    std::string greeting;
    std::vector<std::string> messages; // of the job
    std::vector<std::string> lines;    // what came before the end line

private:
    void greet(const std::string& name, const std::string& password) {
        send("Hello SD: Dozuze Director " + name + " calling 4\n");
        if (log_in(stored_password(password))) greeting = receive().text;
    }
};

class FileLink : public Link {
public:
    FileLink(const std::string& job, const std::string& key, BSOCK* connected = nullptr) : Link(connected) {
        if (!connected) {
            Link fresh;
            std::swap(socket, fresh.socket);
        }
        send("Hello Dozuze SD: Start Job " + job + " 5\n");
        if (log_in(key)) greeting = receive().text;
    }
    std::string greeting;
};

} // namespace sd_harness
