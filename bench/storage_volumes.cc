// Backups and restores through a whole storage daemon: from the data connection to a volume and back.
#include <arpa/inet.h>
#include <fcntl.h>
#include <netinet/tcp.h>

#include "lib/crypto/digest.h"
#include "measure.h"
#include "support/sd_jobs.h"

using namespace sd_harness;

// Plays the file daemon's part: sends records to the storage daemon over loopback connections and
// counts what comes back. The large backup is compared with a plain copy of the same bytes, and
// both remove their result after each round. The small files are backed up once, in main, and the
// restores after that select from this job through bootstraps of the same catalog, so the order in
// main matters. The clock runs inside the functions, which leaves out making the connections. The
// first failed check ends the process without waiting for other threads.
static void check(bool ok, const char* what) {
    if (ok) return;
    std::fprintf(stderr, "%s failed\n", what);
    std::_Exit(1);
}

// --- Connections ----------------------------------------------------------------------------------------------------

static int connect_to(int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    check(connect(fd, reinterpret_cast<sockaddr*>(&address), sizeof(address)) == 0, "connect");
    int on = 1;
    setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
    return fd;
}

// accept_one gives the port to connect to, so each backup or restore gets a connection of its own.
static BSOCK* connect_to_daemon() {
    return init_bsock(nullptr, connect_to(accept_one()), "file daemon", "loopback", 0, nullptr);
}

// --- Large files ----------------------------------------------------------------------------------------------------

static constexpr int MESSAGE = 65536;
// At 64 KiB each, 375 MiB.
static constexpr int MESSAGES = 6000; // of one round

// What the same bytes take with nothing but a checksum between the connection and a file of the same folder.
static double copy_plainly() {
    std::string path = folder + "/volumes/plain";
    // Port 0 lets the kernel choose; getsockname tells which one it took. The connection waits in
    // the listener's queue until accept, so no second thread is needed yet.
    int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof(address);
    check(bind(listener, reinterpret_cast<sockaddr*>(&address), length) == 0 && listen(listener, 1) == 0, "listen");
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length);
    int sender = connect_to(ntohs(address.sin_port));
    int receiver = accept(listener, nullptr, nullptr);
    close(listener);
    double time = measure::seconds([&] {
        std::thread writer([&] {
            int file = open(path.c_str(), O_CREAT | O_WRONLY | O_TRUNC, 0600);
            std::string buffer(MESSAGE, 0);
            uint32_t sum = 0;
            for (int i = 0; i < MESSAGES; i++) {
                // A stream may deliver less than was asked for. MSG_WAITALL waits for the full 64
                // KiB, so the checksum and the write work on whole messages.
                check(recv(receiver, buffer.data(), buffer.size(), MSG_WAITALL) == MESSAGE, "recv");
                sum ^= bcrc32(reinterpret_cast<const uint8_t*>(buffer.data()), MESSAGE);
                check(write(file, buffer.data(), buffer.size()) == MESSAGE, "write");
            }
            close(file);
            // Uses the sum, so that the compiler can't drop the checksums. Nothing is printed: the
            // messages are all alike, and an even number of equal checksums cancel to 0.
            if (sum == 1) std::puts("");
        });
        std::string data(MESSAGE, 'd');
        for (int i = 0; i < MESSAGES; i++) check(write(sender, data.data(), data.size()) == MESSAGE, "write");
        // Within the clock, so that the time covers the last write and the close, not just the
        // sending.
        writer.join();
    });
    close(sender);
    close(receiver);
    unlink(path.c_str());
    return time;
}

// Gives each round its own catalog prefix and job name, such as Large1 and large.1.
static int job_number;

static double back_up_large_file() {
    Catalog catalog;
    catalog.prefix = "Large" + std::to_string(++job_number);
    Backup backup(catalog, "large." + std::to_string(job_number), "disk1", connect_to_daemon());
    check(backup.started == "3000 OK data\n", "start of a backup");
    double time = measure::seconds([&] {
        std::string data(MESSAGE, 'd');
        BSOCK* socket = backup.file->socket;
        // One header, then all 6000 messages as the data of a single record, which end_record
        // closes.
        socket->fsend("%d %d 0", 1, int{STREAM_FILE_DATA});
        for (int i = 0; i < MESSAGES; i++) check(socket->send_data(data.data(), MESSAGE), "send");
        socket->end_record();
        socket->signal(BNET_EOD);
        // Part of the time, as the join is in the plain copy. `end` is read only after it.
        backup.finish();
    });
    check(backup.end.find("JobStatus=84") != std::string::npos, "backup");
    // Without this the 15 rounds would leave more than 5 GiB of volumes behind.
    unlink((folder + "/volumes/" + catalog.volumes().at(0)).c_str());
    return time;
}

// --- Small files ----------------------------------------------------------------------------------------------------

static constexpr int FILES = 1'000'000;

// Attributes and a few bytes each.
static double back_up_small_files(Catalog& catalog) {
    Backup backup(catalog, "small", "disk1", connect_to_daemon());
    double time = measure::seconds([&] {
        BSOCK* socket = backup.file->socket;
        // Put together from strings with a length, because the text holds zero bytes that would
        // end a C string. That makes 98 bytes, the same for each file; the file's number changes
        // only in the header sent before them.
        std::string attributes =
            "1 3 /a/folder/and/a/file" + std::string(1, '\0') + std::string(70, 's') + std::string(3, '\0');
        socket->start_gathering();
        // Numbers start at 1, as in the bootstraps that later select from this job.
        for (int i = 1; i <= FILES; i++) {
            socket->fsend("%d %d 0", i, int{STREAM_UNIX_ATTRIBUTES});
            socket->send_data(attributes.data(), static_cast<int32_t>(attributes.size()));
            socket->end_record();
            socket->fsend("%d %d 0", i, int{STREAM_FILE_DATA});
            socket->send_data("a few bytes", 11);
            socket->end_record();
        }
        socket->signal(BNET_EOD);
        // Gathering covers the records and the closing signal, and is off again before the job is
        // finished.
        socket->stop_gathering();
        backup.finish();
    });
    check(backup.end.find("JobStatus=84") != std::string::npos, "backup of small files");
    return time;
}

// Counts messages, not files. Each file was stored as two records, and two messages are expected
// for each of those, so 100,000 files must give 400,000. The loop ends at the first recv that
// returns 0 or less; a stream that breaks off early fails the count.
static double restore_files(Catalog& catalog, const std::string& bootstrap, size_t count) {
    Restore restore(catalog, bootstrap, "disk1", connect_to_daemon());
    size_t records = 0;
    double time = measure::seconds([&] {
        while (restore.file->socket->recv() > 0) records++;
    });
    restore.finish();
    check(records == 4 * count && restore.end.find("JobStatus=84") != std::string::npos, "restore");
    return time;
}

int main() {
    start_storage_daemon();
    measure::compare("backup of large files", "speed against a plain copy from a connection to a file, same checksum",
                     copy_plainly, back_up_large_file, 15);

    Catalog catalog;
    catalog.prefix = "Small";
    double time = back_up_small_files(catalog);
    // Two records a file: a backup that takes 4 seconds writes 500,000 a second and is reported as
    // 5.
    measure::report("backup of small files", 2 * FILES / time / 100'000, "records a second, in 100,000");

    time = restore_files(catalog, catalog.bootstrap("small", {{1, FILES}}), FILES);
    measure::report("restore of small files", 2 * FILES / time / 100'000, "records a second, in 100,000");

    Ranges ranges, singles;
    // Both selections hold 100,000 files. The ranges are 90,001 to 100,000, then 190,001 to
    // 200,000, up to 990,001 to 1,000,000; the singles are 10, 20, 30 and so on up to 1,000,000.
    // The ratio therefore shows what many small selections cost.
    for (uint32_t i = 0; i < 10; i++) ranges.push_back({i * 100'000 + 90'001, i * 100'000 + 100'000});
    for (uint32_t i = 1; i <= 100'000; i++) singles.push_back({i * 10, i * 10});
    measure::compare(
        "restore of 100,000 single files", "speed against as many files in ten ranges, out of a million",
        [&] { return restore_files(catalog, catalog.bootstrap("small", ranges), 100'000); },
        [&] { return restore_files(catalog, catalog.bootstrap("small", singles), 100'000); }, 3);
}
