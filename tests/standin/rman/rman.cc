// A stand-in for rman and its media library: saves real files through named pipes and brings them back.
//
// It is called as the real one is, as $ORACLE_HOME/bin/rman (a symbolic link to this program), with both ORACLE_HOME and
// ORACLE_SID in its environment ("Administrator's Reference for Linux", environment variables), and reads CONNECT TARGET and
// one RUN block, or a DELETE, from its standard input. Below $ORACLE_HOME stand:
//
//    env                 client_port= and client_password= of the file daemon: a copy of what tests/stack/up writes
//    faults              optional; one a line, played when the piece N of this run (counted from 1) is half through:
//                          cut N    its channel dies; rman goes on with the others and ends with 1
//                          die N    rman is killed, and all channels with it
//                          hang N   nothing moves any more, until there is a file "go"; makes a file "hanging"
//                          exit S   ends with status S once all went well
//    oradata/SID/login   optional; the USER/PASSWORD that has to arrive
//    oradata/SID/database, archive, spfile, controlfile
//                        folders with the files that make up each part of the database
//    oradata/SID/pieces  written here: a line "LEVEL SIZE MTIME PART PIECE FILE" for each file in a finished piece
//    oradata/SID/sets    the last number of a backup set: each database counts from 1 ("Backup and Recovery Reference",
//                        formatSpec, %s)
//
// BACKUP puts FILESPERSET files into a piece; INCREMENTAL LEVEL=1 takes those that changed since the last backup, with
// CUMULATIVE since the last one of level 0, and writes a piece without files when there are none. For each piece a channel,
// a process of its own, tells the file daemon the piece's name, makes the pipe /tmp/PIECE and writes. RESTORE {DATABASE |
// ARCHIVELOG ALL | SPFILE | CONTROLFILE} makes the pipe of each piece that holds the latest state of a file, and reads.
// A log is taken for saved that is in a finished piece, whatever became of that: BACKUP ARCHIVELOG leaves it out unless told
// FORCE, as with CONFIGURE BACKUP OPTIMIZATION ON, and DELETE ARCHIVELOG deletes it, if it is old enough (the same book). A
// piece is a line "SIZE FILE" and the bytes of each file, and a last line "end". What this program doesn't know is an error,
// and so is anything else among its arguments than "nocatalog" and "append": a password would be seen there.
#include <fcntl.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <map>
#include <sstream>
#include <string>
#include <vector>

namespace fs = std::filesystem;
using Words = std::vector<std::string>;

static constexpr size_t CHUNK = 5120; // what the media library moves at a time

struct Record { // a file in a finished piece
    int level;
    long long size, mtime;
    std::string part, piece, file;
};
struct Piece {
    int number; // in this run
    std::string name;
    std::vector<Record> files;
};
struct Channel {
    std::string name, jobid;
};

static fs::path home, database;
static std::map<std::string, int> faults; // by their words
static std::vector<Channel> channels;
static int pieces_begun = 0;

[[noreturn]] static void fail(const std::string& why) {
    std::cout << "RMAN-00571: ERROR MESSAGE STACK FOLLOWS\n" << why << std::endl;
    exit(1);
}

static std::vector<Record> finished_pieces() {
    std::vector<Record> records;
    std::ifstream lines(database / "pieces");
    for (Record r;
         lines >> r.level >> r.size >> r.mtime >> r.part >> r.piece && std::getline(lines >> std::ws, r.file);) {
        records.push_back(r);
    }
    return records;
}

// --- A channel's process ----------------------------------------------------------------------------------------------

static void play_fault(int piece) {
    if (faults["cut"] == piece) _exit(1);
    if (faults["die"] == piece) kill(getppid(), SIGKILL); // which ends this process too
    if (faults["die"] == piece) pause();
    if (faults["hang"] == piece) std::ofstream(home / "hanging");
    while (faults["hang"] == piece && !fs::exists(home / "go")) usleep(10'000);
}

static void put(int fd, const char* bytes, size_t size) {
    while (size > 0) {
        const ssize_t written = write(fd, bytes, size);
        if (written < 0 && errno == EINTR) continue;
        if (written <= 0) fail(std::string("ORA-27030: skgfwrt: sbtwrite2 returned error: ") + strerror(errno));
        bytes += written;
        size -= static_cast<size_t>(written);
    }
}

// At most `size` bytes; 0 at the end.
static size_t get(int fd, char* bytes, size_t size) {
    ssize_t count;
    while ((count = read(fd, bytes, size)) < 0 && errno == EINTR) {
    }
    if (count < 0) fail(std::string("ORA-27029: skgfrtrv: sbtread2 returned error: ") + strerror(errno));
    return static_cast<size_t>(count);
}

static void move_file(int from, int to, long long size, int piece, bool first) {
    char bytes[CHUNK];
    bool due = first; // the fault
    for (long long left = size; left > 0 || due;) {
        if (due && left <= size / 2) {
            play_fault(piece);
            due = false;
            continue;
        }
        const size_t count = get(from, bytes, static_cast<size_t>(std::min<long long>(left, CHUNK)));
        if (count == 0) fail("ORA-19502: the data end too early");
        put(to, bytes, count);
        left -= static_cast<long long>(count);
    }
}

static int open_pipe(const std::string& path, int flags) {
    if (mkfifo(path.c_str(), 0600) != 0) fail("ORA-19506: " + path + ": " + strerror(errno));
    int fd;
    while ((fd = open(path.c_str(), flags | O_CLOEXEC)) < 0 && errno == EINTR) {
    }
    if (fd < 0) fail("ORA-19506: " + path + ": " + strerror(errno));
    return fd;
}

static void announce(const Channel& channel, const Piece& piece) {
    const std::string tool = fs::canonical("/proc/self/exe").parent_path() / "../tools/ask_client";
    const std::string request = "agenttype=O,msg=P$" + channel.jobid + "$" + piece.name;
    const pid_t child = fork();
    if (child == 0) {
        execl(tool.c_str(), "ask_client", home.c_str(), "2", request.c_str(), nullptr);
        _exit(127);
    }
    int status;
    if (child < 0 || waitpid(child, &status, 0) != child || status != 0)
        fail("ORA-19511: the file daemon refuses " + piece.name);
}

static void write_piece(const Channel& channel, const Piece& piece) {
    announce(channel, piece);
    const std::string path = "/tmp/" + piece.name;
    const int pipe = open_pipe(path, O_WRONLY);
    std::ostringstream records;
    for (const Record& r : piece.files) {
        const int file = open((database / r.part / r.file).c_str(), O_RDONLY | O_CLOEXEC);
        if (file < 0) fail("ORA-19505: failed to identify file " + r.file);
        const std::string head = std::to_string(r.size) + " " + r.file + "\n";
        put(pipe, head.data(), head.size());
        move_file(file, pipe, r.size, piece.number, &r == &piece.files.front());
        close(file);
        records << r.level << ' ' << r.size << ' ' << r.mtime << ' ' << r.part << ' ' << piece.name << ' ' << r.file
                << '\n';
    }
    put(pipe, "end\n", 4);
    close(pipe);
    unlink(path.c_str());
    const int list = open((database / "pieces").c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
    put(list, records.str().data(), records.str().size());
    close(list);
}

static void read_piece(const Channel&, const Piece& piece) {
    const std::string path = "/tmp/" + piece.name;
    const int pipe = open_pipe(path, O_RDONLY);
    for (bool first = true;; first = false) {
        std::string head;
        for (char c; get(pipe, &c, 1) == 1 && c != '\n';) head += c;
        if (head == "end") break;
        const size_t blank = head.find(' ');
        if (blank == head.npos || head.find('/') != head.npos)
            fail("ORA-19870: error while restoring backup piece " + piece.name);
        const std::string name = head.substr(blank + 1);
        const auto wanted =
            std::find_if(piece.files.begin(), piece.files.end(), [&](const Record& r) { return r.file == name; });
        const fs::path target = wanted != piece.files.end() ? database / wanted->part / name : "/dev/null";
        const std::string file = wanted != piece.files.end() ? target.string() + ".new" : target.string();
        const int fd = open(file.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
        if (fd < 0) fail("ORA-19504: failed to create file " + file);
        move_file(pipe, fd, std::stoll(head), piece.number, first);
        close(fd);
        if (file != target) fs::rename(file, target);
    }
    char more;
    if (get(pipe, &more, 1) != 0) fail("ORA-19870: bytes follow the end of backup piece " + piece.name);
    close(pipe);
    unlink(path.c_str());
}

// --- rman itself ------------------------------------------------------------------------------------------------------

// Each channel takes its share of the pieces, all at the same time.
static void run_channels(const std::vector<Piece>& pieces, void (*handle)(const Channel&, const Piece&),
                         const char* verb) {
    if (channels.empty()) fail("RMAN-06012: channel not allocated");
    const pid_t rman = getpid();
    std::vector<pid_t> children;
    for (size_t c = 0; c < channels.size(); c++) {
        std::cout.flush();
        children.push_back(fork());
        if (children.back() != 0) continue;
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        if (getppid() != rman) _exit(1);
        for (size_t i = c; i < pieces.size(); i += channels.size()) {
            std::cout << "channel " << channels[c].name << ": " << verb << " piece " << pieces[i].name << std::endl;
            handle(channels[c], pieces[i]);
        }
        _exit(0);
    }
    bool good = true;
    for (const pid_t child : children) {
        int status;
        good &= child > 0 && waitpid(child, &status, 0) == child && status == 0;
    }
    if (!good) fail("RMAN-03009: failure of a command on a channel");
}

static std::string piece_name(const std::string& format, int set) {
    std::string name;
    for (size_t i = 0; i < format.size(); i++) {
        if (format[i] != '%')
            name += format[i];
        else if (const char letter = format[++i]; letter == 's')
            name += std::to_string(set);
        else if (letter == 'p')
            name += '1';
        else if (letter == 't')
            name += std::to_string(time(nullptr));
        else
            fail("RMAN-06004: unknown variable in FORMAT " + format);
    }
    return name;
}

static int next_set() {
    int set = 0;
    std::ifstream(database / "sets") >> set;
    std::ofstream(database / "sets") << ++set;
    return set;
}

static std::string part_of(const Words& words, size_t& i) {
    const std::string& word = words[i];
    if (word == "DATABASE" || word == "SPFILE" || word == "CONTROLFILE")
        return word == "DATABASE" ? "database" : word == "SPFILE" ? "spfile" : "controlfile";
    if (word == "CURRENT" && i + 1 < words.size() && words[i + 1] == "CONTROLFILE") return i++, "controlfile";
    if (word == "ARCHIVELOG" && i + 1 < words.size() && words[i + 1] == "ALL") return i++, "archive";
    fail("RMAN-01009: syntax error: found \"" + word + "\"");
}

static void backup(const Words& words) {
    int level = 0;
    size_t per_set = 64;
    bool cumulative = false, delete_input = false, force = false;
    std::string format, part;
    for (size_t i = 1; i < words.size(); i++) {
        const std::string next = i + 1 < words.size() ? words[i + 1] : "";
        if (words[i] == "INCREMENTAL" && (next == "LEVEL=0" || next == "LEVEL=1"))
            level = next.back() - '0', i++;
        else if (words[i] == "CUMULATIVE")
            cumulative = true;
        else if (words[i] == "SKIP" && (next == "INACCESSIBLE" || next == "READONLY" || next == "OFFLINE"))
            i++;
        else if (words[i] == "FILESPERSET" && atoi(next.c_str()) > 0)
            per_set = static_cast<size_t>(atoi(next.c_str())), i++;
        else if (words[i] == "FORMAT" && !next.empty())
            format = next, i++;
        else if (words[i] == "DELETE" && next == "INPUT" && part == "archive")
            delete_input = true, i++;
        else if (words[i] == "FORCE" && part == "archive")
            force = true;
        else if (part.empty())
            part = part_of(words, i);
        else
            fail("RMAN-01009: syntax error: found \"" + words[i] + "\"");
    }
    if (part.empty() || format.empty()) fail("RMAN-01009: syntax error: BACKUP of what, and in what FORMAT?");

    std::map<std::string, Record> saved;
    bool has_base = false;
    for (const Record& r : finished_pieces()) {
        if (r.part == part && (!cumulative || r.level == 0)) saved[r.file] = r;
        has_base |= r.part == part && r.level == 0;
    }
    if (!has_base) level = 0;
    std::vector<Record> files;
    for (const auto& entry : fs::directory_iterator(database / part)) {
        struct stat state;
        if (stat(entry.path().c_str(), &state) != 0)
            fail("ORA-19505: failed to identify file " + entry.path().string());
        const Record r{level, state.st_size,          state.st_mtim.tv_sec * 1000000000LL + state.st_mtim.tv_nsec, part,
                       "",    entry.path().filename()};
        const auto before = saved.find(r.file);
        const bool leaves_out = level == 1 || (part == "archive" && !force);
        if (leaves_out && before != saved.end() && before->second.size == r.size && before->second.mtime == r.mtime)
            continue;
        files.push_back(r);
    }
    std::sort(files.begin(), files.end(), [](const Record& a, const Record& b) { return a.file < b.file; });
    std::vector<Piece> pieces;
    if (files.empty()) pieces.push_back({++pieces_begun, piece_name(format, next_set()), {}});
    for (size_t i = 0; i < files.size(); i++) {
        if (i % per_set == 0) pieces.push_back({++pieces_begun, piece_name(format, next_set()), {}});
        pieces.back().files.push_back(files[i]);
    }
    run_channels(pieces, write_piece, "writing");
    for (const Record& r : files) {
        if (delete_input) fs::remove(database / part / r.file);
    }
}

static void restore(const Words& words) {
    size_t i = 1;
    if (words.size() < 2) fail("RMAN-01009: syntax error: RESTORE of what?");
    const std::string part = part_of(words, i);
    std::map<std::string, Record> latest;
    for (const Record& r : finished_pieces()) {
        if (r.part == part) latest[r.file] = r;
    }
    std::map<std::string, std::vector<Record>> wanted;
    for (const auto& [file, r] : latest) wanted[r.piece].push_back(r);
    if (wanted.empty()) fail("RMAN-06023: no backup found to restore");
    std::vector<Piece> pieces;
    for (const auto& [name, files] : wanted) pieces.push_back({++pieces_begun, name, files});
    run_channels(pieces, read_piece, "reading");
}

static void delete_logs(const Words& words) {
    std::string command;
    for (const std::string& word : words) command += word + " ";
    long long seconds = -1;
    int length = 0;
    sscanf(
        command.c_str(),
        "DELETE NOPROMPT ARCHIVELOG ALL COMPLETED BEFORE SYSDATE-%lld/86400 BACKED UP 1 TIMES TO DEVICE TYPE sbt ; %n",
        &seconds, &length);
    if (seconds < 0 || length != static_cast<int>(command.size()))
        fail("RMAN-01009: syntax error: found \"" + command + "\"");
    for (const Record& r : finished_pieces()) {
        struct stat log;
        if (r.part != "archive" || stat((database / r.part / r.file).c_str(), &log) != 0) continue;
        const long long completed = log.st_mtim.tv_sec * 1000000000LL + log.st_mtim.tv_nsec;
        if (completed == r.mtime && log.st_mtim.tv_sec < time(nullptr) - seconds)
            fs::remove(database / r.part / r.file);
    }
}

static void run_statement(const Words& words) {
    const std::string& verb = words[0];
    if (verb == "ALLOCATE" && words.size() == 7 && words[1] == "CHANNEL" && words[5] == "sbt_tape") {
        static const std::string start = "PARMS=ENV=(JOBID=";
        if (!words[6].starts_with(start) || !words[6].ends_with(")")) fail("ORA-19554: the media library has no JOBID");
        channels.push_back({words[2], words[6].substr(start.size(), words[6].size() - start.size() - 1)});
    } else if (verb == "RELEASE" && words.size() == 3 && words[1] == "CHANNEL") {
        if (std::erase_if(channels, [&](const Channel& c) { return c.name == words[2]; }) != 1)
            fail("RMAN-06012: no channel " + words[2]);
    } else if (verb == "BACKUP") {
        backup(words);
    } else if (verb == "RESTORE") {
        restore(words);
    } else if (verb != "sql" || words.size() != 2) {
        fail("RMAN-01009: syntax error: found \"" + verb + "\"");
    }
}

// CONNECT TARGET USER/PASSWORD, to the line's end; either or all of it may stand in quotes.
static void connect(std::string login) {
    while (login.ends_with(' ') || login.ends_with(';')) login.pop_back();
    if (login.size() > 1 && login.front() == '\'' && login.back() == '\'') login = login.substr(1, login.size() - 2);
    std::erase(login, '"');
    std::string expected;
    if (std::ifstream file(database / "login"); std::getline(file, expected) && login != expected) {
        fail("ORA-01017: invalid username/password; logon denied");
    }
    std::cout << "connected to target database" << std::endl;
}

int main(int argc, char* argv[]) {
    signal(SIGPIPE, SIG_IGN);
    alarm(1800); // nobody has to clear up after a test that failed
    for (int i = 1; i < argc; i++) {
        if (strcmp(argv[i], "nocatalog") != 0 && strcmp(argv[i], "append") != 0)
            fail("RMAN-00552: syntax error in command line arguments");
    }
    home = getenv("ORACLE_HOME") ?: "";
    if (home.empty()) fail("Message file RMANUS.msb not found\nVerify that ORACLE_HOME is set properly");
    database = home / "oradata" / (getenv("ORACLE_SID") ?: "");
    if (!getenv("ORACLE_SID") || !fs::is_directory(database)) fail("ORA-01034: ORACLE not available");
    std::ifstream fault_list(home / "faults");
    for (std::string word; fault_list >> word;) fault_list >> faults[word];

    std::string line;
    static const std::string connect_target = "CONNECT TARGET ";
    while (std::getline(std::cin, line) && line.find_first_not_of(" \t") == line.npos) {
    }
    if (!line.starts_with(connect_target)) fail("RMAN-06171: not connected to target database");
    connect(line.substr(connect_target.size()));

    // The rest in words: quotes hold one together, and ";", "{" and "}" are words of their own.
    Words words{""};
    char quote = 0;
    for (const char c : std::string(std::istreambuf_iterator<char>(std::cin), {}) + "\n") {
        if (quote ? c == quote : c == '\'' || c == '"')
            quote = quote ? 0 : c;
        else if (quote || !strchr(" \t\r\n;{}", c))
            words.back() += c;
        else {
            if (!words.back().empty()) words.emplace_back();
            if (strchr(";{}", c)) words.back() = c, words.emplace_back();
        }
    }
    words.pop_back();
    if (!words.empty() && words[0] == "DELETE") {
        delete_logs(words);
        return 0;
    }
    if (quote || words.size() < 3 || words[0] != "RUN" || words[1] != "{" || words.back() != "}")
        fail("RMAN-01009: syntax error: no whole RUN block");
    for (auto word = words.begin() + 2; word != words.end() - 1;) {
        const auto end = std::find(word, words.end(), ";");
        if (end == words.end() || end == word) fail("RMAN-01009: syntax error: a command without its end");
        run_statement(Words(word, end));
        word = end + 1;
    }
    std::cout << "Recovery Manager complete." << std::endl;
    return faults["exit"];
}
