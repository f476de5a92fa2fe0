// Whole backups by the file daemon into a peer that only counts, against tar of the same tree into a connection of the
// same kind, and against the digest and the compression alone; and restores of what such a backup has sent, against tar.
// What a plug-in hands out and takes back is compared with the same file without it. Everything lies in the cache.
#include <arpa/inet.h>
#include <fcntl.h>
#include <netinet/tcp.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>
#include <zlib.h>

#include <cstring>
#include <fstream>
#include <functional>
#include <random>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "filed/filed.h"
#include "findlib/tree.h"
#include "lib/crypto/crypto.h"
#include "lib/net/socket.h"
#include "measure.h"
#include "support/fd_harness.h"

// Ends the process without running destructors or waiting for threads, so it can be called from a
// peer's thread while a job is still under way.
static void check(bool ok, const char* what) {
    if (ok) return;
    std::fprintf(stderr, "%s failed\n", what);
    std::_Exit(1);
}

// --- Peers that only count ------------------------------------------------------------------------------------------

static constexpr size_t ROOM = 1 << 20;

// Walks through the messages of a backup without looking at them.
class Frames {
public:
    // True once the stream has ended: an end of data where a record would begin.
    bool pass(const char* data, size_t length) {
        // A read may end anywhere, even within a length word. What is left of a body and the bytes
        // of a word so far stay in the members, and the next call goes on from there.
        while (length > 0) {
            if (body_ > 0) {
                size_t skipped = std::min(length, body_);
                body_ -= skipped;
                data += skipped;
                length -= skipped;
                continue;
            }
            // The length comes with its highest byte first: 00 00 01 00 gives 256. The word needs
            // no reset, as four new bytes push the old ones out of its 32 bits.
            word_ = word_ << 8 | static_cast<unsigned char>(*data++);
            length--;
            if (++word_bytes_ < 4) continue;
            word_bytes_ = 0;
            auto size = static_cast<int32_t>(word_);
            // A length of zero or more begins a message with a body of that size; a negative one
            // is a signal without a body. The first signal after messages ends their record. A
            // second one with no message between them ends the stream.
            if (size >= 0) {
                in_record_ = true;
                body_ = static_cast<size_t>(size);
            } else if (!std::exchange(in_record_, false)) {
                return true;
            }
        }
        return false;
    }

private:
    size_t body_ = 0;
    uint32_t word_ = 0;
    int word_bytes_ = 0;
    bool in_record_ = false;
};

// Plays the storage daemon for one backup: it answers two commands, takes the data, and then
// closes the session. With a null `copy` the data is dropped after counting, so the peer costs
// little time and memory.
static void count_backup(StorageDaemon& storage, std::string* copy) {
    auto peer = storage.take_job();
    check(peer != nullptr, "the storage connection");
    peer->receive();
    peer->send("3000 OK open ticket = 1\n");
    peer->receive();
    peer->send("3000 OK data\n");
    std::vector<char> buffer(ROOM);
    Frames frames;
    for (;;) {
        // Reads the socket directly, past the message functions, so that large pieces come in with
        // one call. A read may hold many messages or part of one, which Frames sorts out.
        ssize_t count = read(peer->socket->m_fd, buffer.data(), ROOM);
        check(count > 0, "reading the backup");
        if (copy) copy->append(buffer.data(), static_cast<size_t>(count));
        // The end has to be found in the data itself, because the connection stays open for the
        // replies below. One more read here would wait while the other side waits for its answer.
        if (frames.pass(buffer.data(), static_cast<size_t>(count))) break;
    }
    peer->send("3000 OK append data\n");
    peer->receive();
    peer->send("3000 OK end\n");
    peer->receive();
    peer->send("3000 OK close Status = 84\n");
    peer->signal(BNET_EOD);
    peer->receive();
}

// Counted up for each backup and restore, so no two jobs of a run have the same number or name.
static uint32_t JobId = 0;

// `item`: of the file set. What it sends goes into `copy`, too.
static double back_up_item(const std::string& item, const std::string& options, std::string* copy = nullptr) {
    StorageDaemon storage;
    Director director;
    JobId++;
    director.set_up_job(JobId, "bench." + std::to_string(JobId));
    // Has to run before the storage command, since it is this thread that takes the connection and
    // answers on it.
    std::thread peer([&] { count_backup(storage, copy); });
    check(director.connect_storage(storage.port) == "2000 OK storage\n", "the storage command");
    check(director.send_fileset({"I", "O " + options, "N", item, "N"}) == "2000 OK include\n", "the file set");
    // Only the job itself is timed, from its command to its end line; connecting and the file set
    // are done before.
    double time = measure::seconds([&] {
        director.peer->send("backup FileIndex=0\n");
        check(director.end_line(600).starts_with("2800 End Job TermCode=84 "), "the backup");
    });
    // `copy` is written by the peer's thread, so it is complete only after this.
    peer.join();
    check(daemon_is_idle(), "the end of the job");
    return time;
}

static double back_up(const std::string& folder, const std::string& options, std::string* copy = nullptr) {
    return back_up_item("F " + folder, options, copy);
}

// Runs tar with this end of a connection as its input or output; `peer` has the other end.
static double run_tar(const char* option, const std::string& folder, const std::function<void(int)>& peer) {
    int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    // The port stays 0, so the system picks a free one, and getsockname() finds out which.
    // Connecting before accepting works in one thread, because the listener's queue completes the
    // connection.
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof(address);
    check(bind(listener, reinterpret_cast<sockaddr*>(&address), length) == 0 && listen(listener, 1) == 0, "listen");
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length);
    int tars_end = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    check(connect(tars_end, reinterpret_cast<sockaddr*>(&address), length) == 0, "connect");
    int peers_end = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
    close(listener);
    return measure::seconds([&] {
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        // To extract, tar reads the connection as its standard input, otherwise it writes to it as
        // its standard output. The copy made here stays open in tar, while the originals are
        // closed there by SOCK_CLOEXEC.
        posix_spawn_file_actions_adddup2(&actions, tars_end, *option == 'x' ? 0 : 1);
        // "cf" gives tar cf - -C folder . and so packs the whole folder. With "xf" the null in
        // place of the dot already ends the list, and everything is unpacked.
        const char* words[] = {"tar", option, "-", "-C", folder.c_str(), *option == 'c' ? "." : nullptr, nullptr};
        pid_t pid;
        check(posix_spawnp(&pid, "tar", &actions, nullptr, const_cast<char**>(words), environ) == 0, "tar");
        posix_spawn_file_actions_destroy(&actions);
        // Now only tar holds its end. If this copy stayed open, a peer that reads until the end of
        // the stream would wait forever.
        close(tars_end);
        peer(peers_end);
        // Comes before the wait: a tar that extracts may read until the connection ends, and would
        // otherwise never exit. The time includes tar's own exit.
        close(peers_end);
        int status;
        check(waitpid(pid, &status, 0) == pid && status == 0, "tar");
    });
}

static double tar(const std::string& folder, std::string* copy = nullptr) {
    return run_tar("cf", folder, [&](int socket) {
        std::vector<char> buffer(ROOM);
        // Reads until tar closes its end, which gives a count of 0.
        for (ssize_t count; (count = read(socket, buffer.data(), ROOM)) > 0;) {
            if (copy) copy->append(buffer.data(), static_cast<size_t>(count));
        }
    });
}

// --- Restores -------------------------------------------------------------------------------------------------------

static void write_all(int socket, const std::string& bytes) {
    // A write to a socket may take only part of the bytes; the loop goes on from where it stopped.
    for (size_t done = 0; done < bytes.size();) {
        ssize_t count = write(socket, bytes.data() + done, bytes.size() - done);
        check(count > 0, "a write");
        done += static_cast<size_t>(count);
    }
}

// The records of a backup as they come back from a volume.
static std::string read_form(const std::string& backup) {
    std::string records;
    // Writes a message as it goes over the connection: four bytes of length, highest first, then
    // the body.
    auto put = [&](std::string_view body) {
        uint32_t head = htonl(static_cast<uint32_t>(body.size()));
        records.append(reinterpret_cast<char*>(&head), 4).append(body);
    };
    int index = 0, stream = 0;
    bool in_record = false;
    for (size_t at = 0; at < backup.size();) {
        uint32_t head;
        // Copied out, because a length may lie at any offset and not only at a multiple of four.
        memcpy(&head, backup.data() + at, 4);
        auto size = static_cast<int32_t>(ntohl(head));
        at += 4;
        if (size < 0) {
            in_record = false;
            continue;
        }
        std::string_view body(backup.data() + at, static_cast<size_t>(size));
        at += body.size();
        // The first message after a signal is a record's head. Its numbers hold for the messages
        // that follow, until the next signal.
        if (!std::exchange(in_record, true)) {
            check(sscanf(std::string(body).c_str(), "%d %d", &index, &stream) == 2, "a record's head");
            continue;
        }
        char text[100];
        put({text, static_cast<size_t>(snprintf(text, sizeof(text), "rechdr 1 1 %d %d %d", index, stream, size))});
        put(body);
    }
    return records;
}

// With a plug-in, it is that one which writes below the target.
static double restore(const std::string& records, const std::string& plugin = "") {
    TemporaryTree target;
    // For the plug-in "sample" this gives "sample:" and the target folder; without one the option
    // stays empty.
    const std::string options = plugin.empty() ? "" : plugin + ":" + target.root;
    StorageDaemon storage;
    Director director;
    JobId++;
    director.set_up_job(JobId, "bench." + std::to_string(JobId));
    // Sends the records as they are, since read_form() has already put the lengths in. The signal
    // after them ends the data.
    std::thread peer([&] {
        auto sd = storage.take_job();
        check(sd != nullptr, "the storage connection");
        sd->receive();
        sd->send("3000 OK open ticket = 1\n");
        sd->receive();
        sd->send("3000 OK data\n");
        write_all(sd->socket->m_fd, records);
        sd->signal(BNET_EOD);
        sd->receive(600);
        sd->send("3000 OK close Status = 84\n");
        sd->receive();
    });
    check(director.connect_storage(storage.port) == "2000 OK storage\n", "the storage command");
    // The records were prepared by the caller and the connection is open, so only the restore
    // itself is timed.
    double time = measure::seconds([&] {
        director.peer->send("restore files=1 replace=a prelinks=0 pluginoptions=" + options + " where=" + target.root +
                            "\n");
        check(director.end_line(600).starts_with("2800 End Job TermCode=84 "), "the restore");
    });
    peer.join();
    check(daemon_is_idle(), "the end of the job");
    return time;
}

static double untar(const std::string& archive) {
    // Each run unpacks into a new folder, as restore() does, so neither side has to replace files
    // of an earlier round.
    TemporaryTree target;
    return run_tar("xf", target.root, [&](int socket) { write_all(socket, archive); });
}

static void compare_restores(const char* name, const std::string& folder, int rounds) {
    std::string backup, archive;
    // One backup and one archive of the same folder serve all rounds. Both are made, and the
    // backup converted, before anything is timed.
    back_up(folder, "M", &backup);
    backup = read_form(backup);
    tar(folder, &archive);
    measure::compare(
        name, "speed against tar from a connection", [&] { return untar(archive); }, [&] { return restore(backup); },
        rounds);
}

// The plug-in reads and writes the same file, one call for each block.
static void compare_with_plugin(const std::string& folder) {
    // Found from the program's own place and not from the working directory, so it can be started
    // from anywhere.
    load_fd_plugins((std::filesystem::read_symlink("/proc/self/exe").parent_path() / "../tests/plugins/filed").c_str());
    measure::compare(
        "backup of 512 MiB by a plug-in", "speed against the same file without it",
        [&] { return back_up(folder, "M"); }, [&] { return back_up_item("P sample:" + folder, "M"); });
    // The two backups hold the same file but are kept apart, as only the one made through the
    // plug-in can go back through it. Neither has a digest, and both are converted before the
    // clock starts.
    std::string direct, by_plugin;
    back_up(folder, "0", &direct);
    back_up_item("P sample:" + folder, "0", &by_plugin);
    direct = read_form(direct);
    by_plugin = read_form(by_plugin);
    measure::compare(
        "restore of 512 MiB by a plug-in", "speed against the same file without it", [&] { return restore(direct); },
        [&] { return restore(by_plugin, "sample"); }, 3);
}

// --- Trees ----------------------------------------------------------------------------------------------------------

static void write_small_files(const TemporaryTree& tree) {
    // A fixed seed gives the same sizes in each run. They go from 0 to 16,384 bytes, so some files
    // may be empty. Each hundred files share a folder, which is made just before the first of
    // them: file 250 lies in folder 2.
    std::mt19937 random(1);
    const std::string content(16384, 's');
    for (int i = 0; i < 50'000; i++) {
        std::string name = std::to_string(i / 100);
        if (i % 100 == 0) tree.folder(name);
        tree.file(name + "/file-" + std::to_string(i), content.substr(0, random() % 16385));
    }
}

// Text that shrinks to about a third.
static std::string make_text(size_t size) {
    std::mt19937 random(2);
    std::vector<std::string> words;
    // The text below picks words by the product of two numbers from 0 to 63, at most 3,969, so
    // there must be at least 3,970 of them. Products favour low indexes, so some words come up far
    // more often, and that is what lets the text shrink.
    for (int i = 0; i < 4000; i++) {
        std::string word;
        for (size_t letters = 2 + random() % 9; letters > 0; letters--) word += static_cast<char>('a' + random() % 26);
        words.push_back(word + " ");
    }
    std::string text;
    while (text.size() < size) text += words[random() % 64 * (random() % 64)];
    // The last word may have gone past the size; the callers count on an exact one.
    text.resize(size);
    return text;
}

// --- What the work costs alone --------------------------------------------------------------------------------------

static double digest_alone(const std::string& content, int times) {
    return measure::seconds([&] {
        uint8_t bytes[CRYPTO_DIGEST_MAX_SIZE];
        for (int i = 0; i < times; i++) {
            uint32_t length = sizeof(bytes);
            DIGEST* digest = crypto_digest_new(nullptr, CRYPTO_DIGEST_MD5);
            // Goes in full steps of 64 KiB, so the size of the content must be a multiple of that:
            // 512 MiB are 8,192 steps.
            for (size_t at = 0; at < content.size(); at += 65536) {
                crypto_digest_update(digest, reinterpret_cast<const uint8_t*>(content.data()) + at, 65536);
            }
            crypto_digest_finalize(digest, bytes, &length);
            crypto_digest_free(digest);
        }
    });
}

static double compression_alone(const std::string& content) {
    z_stream stream{};
    // The level is that of the option "Z6" with which this is compared. Setting up and freeing the
    // state stay outside the time.
    deflateInit(&stream, 6);
    std::vector<Bytef> output(100'000);
    double time = measure::seconds([&] {
        // Each 64 KiB become a compressed stream of their own, so the size must again be a
        // multiple of that. The output has room for a block that doesn't shrink, so one call
        // finishes it. The reset keeps the allocated memory for the next block.
        for (size_t at = 0; at < content.size(); at += 65536) {
            stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(content.data())) + at;
            stream.avail_in = 65536;
            stream.next_out = output.data();
            stream.avail_out = static_cast<uInt>(output.size());
            check(deflate(&stream, Z_FINISH) == Z_STREAM_END, "deflate");
            deflateReset(&stream);
        }
    });
    deflateEnd(&stream);
    return time;
}

// --- Memory ---------------------------------------------------------------------------------------------------------

static double peak_megabytes() {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);) {
        // The line gives kilobytes after its label of six characters; stod() skips the blanks
        // before the number and stops at the unit.
        if (line.starts_with("VmHWM:")) return std::stod(line.substr(6)) / 1024;
    }
    return 0;
}

int main() {
    start_file_daemon("HeartbeatInterval = 60; PluginDirectory = /", "all, !skipped, !restored"); // as installed
    {
        TemporaryTree tree;
        // Empty files, 1,000 in each of 1,000 folders, so the memory goes with the number of names
        // and not with contents.
        for (int i = 0; i < 1'000'000; i++) {
            std::string name = std::to_string(i / 1000);
            if (i % 1000 == 0) tree.folder(name);
            close(open((tree / name + "/a file of a million, the " + std::to_string(i)).c_str(), O_CREAT | O_WRONLY,
                       0644));
        }
        back_up(tree.root, "M");
        // Has to come before the other measurements: the peak never falls, and they hold texts and
        // backups of hundreds of megabytes in memory. It is the peak of this whole process, with
        // the counting peer's buffer.
        measure::report("backup of a million, memory", peak_megabytes() / 60, "of the 60 MB that it may take");
    }
    {
        TemporaryTree tree;
        write_small_files(tree);
        measure::compare(
            "backup of 50,000 small files", "speed against tar into a connection", [&] { return tar(tree.root); },
            [&] { return back_up(tree.root, "0"); });
        measure::compare(
            "the same with MD5", "speed against tar into a connection", [&] { return tar(tree.root); },
            [&] { return back_up(tree.root, "M"); });
        measure::compare(
            "the same with lists and attributes", "speed against without, where no file has any",
            [&] { return back_up(tree.root, "M"); }, [&] { return back_up(tree.root, "MAX"); });
        compare_restores("restore of 50,000 small files", tree.root, 3);
    }
    TemporaryTree tree;
    std::string content = make_text(512 << 20);
    for (const char* name : {"1", "2", "3", "4"}) tree.file(name, content);
    measure::compare(
        "backup of 4 files of 512 MiB", "speed against tar into a connection", [&] { return tar(tree.root); },
        [&] { return back_up(tree.root, "0"); });
    // The content is digested four times, once for each of the four files.
    measure::compare(
        "the same with MD5", "speed against MD5 alone", [&] { return digest_alone(content, 4); },
        [&] { return back_up(tree.root, "M"); });

    // One file of 512 MiB is left for the plug-in and the restores, whose backups are held in
    // memory as a whole and more than once.
    for (const char* name : {"2", "3", "4"}) unlink((tree / name).c_str());
    compare_with_plugin(tree.root);
    compare_restores("restore of a file of 512 MiB", tree.root, 3);
    // Both the text and the file are cut to 128 MiB, so zlib alone and the backup work on the same
    // bytes. That is still a multiple of the 64 KiB steps.
    content.resize(128 << 20);
    tree.file("1", content);
    measure::compare(
        "backup with GZIP", "speed against zlib alone", [&] { return compression_alone(content); },
        [&] { return back_up(tree.root, "Z6"); }, 5);
}
