// A file daemon inside the test's own process, and the two that talk to it: a scripted director and a scripted storage
// daemon.
//
//    start_file_daemon();                                   // once in a process
//    StorageDaemon storage;
//    Director director;                                     // connects and logs in
//    director.set_up_job(7, "job.2024-01-01_00.00.00_01");
//    auto session = std::async([&] { return storage.take_job()->serve_backup(); });
//    director.connect_storage(storage.port);                // "2000 OK storage\n"
//    director.send_fileset({"I", "F /etc", "N"});
//    director.ask("backup FileIndex=0\n");
//    EXPECT_THAT(director.end_line(), ...);                 // "2800 End Job TermCode=84 ..."
//    EXPECT_EQ(session.get()...);
//
// Nothing here waits for ever: what doesn't come in time is a message with the signal NOTHING.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "lib/core/types.h"
#include "lib/net/netsignals.h"

inline constexpr char JOB_KEY[] = "ABCD-EFGH-IJKL-MNOP-ABCD-EFGH-IJKL-MNOP";

// The daemon's configuration: the directors "dir1" (password "secret"), "monitor1" ("watch", a monitor) and "open1"
// (an empty password), and a Client resource with `client_items` besides what it needs. Its messages of these types go
// to the director. Returns its working folder, which is removed when the process ends.
std::string start_file_daemon(const std::string& client_items = "", const std::string& messages = "all");

// Waits until all connections to the daemon have been served to their end. False after `seconds`.
bool daemon_is_idle(int seconds = 60);

inline constexpr int32_t NOTHING = -1000; // time is over
inline constexpr int32_t LOST = -1001;    // the connection has ended

struct Message {
    int32_t signal; // 0: `text` has arrived; else a signal of netsignals.h, NOTHING or LOST
    std::string text;
};

// One record of a file, as the daemon sends it in an append session; one part for each message.
struct Record {
    int32_t file_index;
    int32_t stream;
    int64 size; // third number of the header
    std::vector<std::string> parts;
    std::string data() const; // all parts
};

// The other end of one framed connection.
class Peer {
public:
    explicit Peer(BSOCK* socket) : socket(socket) {}
    ~Peer();
    Peer(const Peer&) = delete;
    Peer& operator=(const Peer&) = delete;

    bool send(std::string_view text);
    bool signal(int32_t signal);
    Message receive(int seconds = 60);
    void close();

    // For the storage daemon's end, after take_job: answers the session commands until the file daemon ends the
    // conversation. A backup gives back the records that it sent, and ends with the storage status `status`. A restore
    // is sent these records, one for each part, as they would come from a volume. `at_data` is called when the first
    // part of a record has come, before more is read.
    std::vector<Record> serve_backup(int status = 'T', const std::function<void(const Record&)>& at_data = {});
    void serve_restore(const std::vector<Record>& records);
    bool send_records(const std::vector<Record>& records); // no more than these

    BSOCK* socket;
};

// Connects to the daemon, as its listener would have accepted it.
std::unique_ptr<Peer> call_file_daemon();

class Director {
public:
    explicit Director(const std::string& name = "dir1", const std::string& password = "secret");

    // Sends a line and returns the answer to it. Signals of heartbeat and progress lines don't count; job messages are
    // kept in `messages`. Empty when the connection has ended or nothing comes.
    std::string ask(std::string_view line);
    std::string answer(int seconds = 60);
    std::vector<std::string> list(std::string_view line); // all answers up to the end of data
    std::string end_line(int seconds = 60);               // "2800 End Job ...": reads on to it unless it has come
    bool has_message(std::string_view part) const;        // a job message with this text has come

    void set_up_job(uint32_t JobId, const std::string& job, const std::string& key = JOB_KEY);
    std::string connect_storage(int port);
    std::string send_fileset(const std::vector<std::string>& items);
    // The line with the since time of an Incremental, and the answers about this clock, which is `ahead` seconds ahead.
    std::string send_since(int64 since, const std::string& previous_job, double ahead = 0);

    std::unique_ptr<Peer> peer;
    std::string greeting; // answer to the login
    std::string end;      // the end line, once it has come
    std::vector<std::string> messages;
};

class StorageDaemon {
public:
    StorageDaemon(); // listens on a free port
    ~StorageDaemon();
    // Takes the next connection and runs the login with the job's key. Null when it failed or none came.
    std::unique_ptr<Peer> take_job(const std::string& key = JOB_KEY, int seconds = 60);
    // Calls the file daemon for a job that waits for it, and runs the login.
    static std::unique_ptr<Peer> call(const std::string& job, const std::string& key = JOB_KEY);

    int port;

private:
    int listener;
};
