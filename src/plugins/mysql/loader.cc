// Has the server's client load statements, and listens to what it says of them.
#include "plugins/mysql/loader.h"

#include <fcntl.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>

#include "plugins/mysql/job.h"
#include "plugins/mysql/login_limit.h"

// Feeds statements to the server's command line client and reads on a second thread what the
// client prints. Statements go in through write(); start() and wait() add one that fails on
// purpose, and its error coming back shows that the server has got that far. The listening thread
// sorts errors into refused statements, which the load survives, and those that end it. Both
// threads share the sign, the error, the refusals and the end under one mutex, which hear() takes
// itself.
static constexpr size_t LONGEST_LINE = 300, LONGEST_LIST = 2000;

// --- Refusals -----------------------------------------------------------------------------------------------------------

// Behind these words stands a password, or what a server keeps of it.
static std::string_view without_secret(std::string_view statement) {
    // Both words are sought in the whole text regardless of case, and the earlier cut wins:
    // "CREATE USER a IDENTIFIED BY 'x'" is kept up to "IDENTIFIED".
    const std::string text(statement);
    for (const char* word : {"identified", "set password"}) {
        if (const char* found = strcasestr(text.c_str(), word))
            statement = statement.substr(0, static_cast<size_t>(found - text.c_str()) + strlen(word));
    }
    return statement;
}

// Each refusal counts, but the list takes no more once it is longer than 2000 bytes, so the last
// entry may reach beyond that. An entry shows the statement's first line, at most 300 bytes of it.
void Refusals::add(std::string_view statement, std::string_view why) {
    count_++;
    if (first_.size() > LONGEST_LIST) return;
    statement.remove_prefix(std::min(statement.find_first_not_of(" \t\r\n"), statement.size()));
    const std::string_view beginning =
        without_secret(statement.substr(0, std::min(statement.find('\n'), LONGEST_LINE)));
    first_.append("\n").append(beginning).append(beginning.size() < statement.size() ? " ...: " : ": ").append(why);
}

void Refusals::add(const Refusals& others) {
    count_ += others.count_;
    if (first_.size() <= LONGEST_LIST) first_ += others.first_;
}

// Each entry begins with its own line break, so the heading needs none.
std::string Refusals::text() const {
    return std::to_string(count_) + (count_ == 1 ? " statement:" : " statements, which begin with:") + first_;
}

// --- The client ---------------------------------------------------------------------------------------------------------

Loader::Loader(mysql_fd_context_t* context, const Conf_Item& instance, const std::string& database)
    : command_(szMysqlCmd_Res_ADatabase_NoPwd, instance, {database, {}, {}, {}}), client_(context->new_tool()),
      instance_(instance), room_to_leave_(context->room_to_leave) {}

// The listener uses this object's members, so it has to be joined before they go.
Loader::~Loader() {
    client_->stop();
    client_->finish();
    if (listener_.joinable()) listener_.join();
}

bool Loader::start() {
    int ends[2] = {-1, -1};
    // Held until wait() has returned, thus for the whole login.
    const LoginLimit login(instance_, LoginLimit::LOAD);
    const bool started = command_.is_ready() && pipe2(ends, O_CLOEXEC) == 0 &&
                         client_->start(command_.pipeline(), Tool::WRITE, "", {}, -1, ends[1]);
    if (!started) error_ = strerror(errno);
    // While this process held a writing end, the listener's read() would never come to an end.
    if (ends[1] >= 0) close(ends[1]);
    if (ends[0] >= 0) listener_ = std::thread([this, file = ends[0]] { listen(file); });
    return started && wait();
}

bool Loader::write(std::string_view statements) {
    return has_room() && client_->write_all(statements.data(), statements.size());
}

// What the client says of a statement that can't but fail comes behind all that it says of those before.
bool Loader::wait() {
    // The number makes each sign differ, so that an earlier one can't end a later wait.
    const std::string sign = "All is done up to here: " + std::to_string(++waits_);
    if (!write("\nSIGNAL SQLSTATE '45000' SET MESSAGE_TEXT = '" + sign + "';\n")) return false;
    std::unique_lock guard(mutex_);
    // The end of the output wakes it, too: otherwise a client that died would leave it waiting
    // forever.
    changed_.wait(guard, [&] { return ended_ || sign_ == sign; });
    return sign_ == sign;
}

bool Loader::finish() {
    const int result = client_->finish();
    // Only behind the join is all output heard, and last_words_, which no lock guards, free to be
    // read.
    if (listener_.joinable()) listener_.join();
    std::lock_guard guard(mutex_);
    if (result != 0 && error_.empty()) error_ = "It ended with " + std::to_string(result) + ": " + last_words_;
    return error_.empty();
}

bool Loader::has_room() {
    constexpr uint64_t LEAST = 1 << 26, ENOUGH = 1 << 30;
    struct statvfs disk;
    if (statvfs(instance_.strBinLogPath.c_str(), &disk) != 0 || disk.f_blocks == 0) return true;
    const uint64_t room = disk.f_bavail * disk.f_frsize;
    // Half of what is free at the job's first look, but from 64 MiB to 1 GiB: 10 GiB free give 1
    // GiB, 100 MiB give 64 MiB. Later looks keep that limit, or it would shrink along with the
    // room.
    if (room_to_leave_ == 0) room_to_leave_ = std::clamp(room / 2, LEAST, ENOUGH);
    if (room >= room_to_leave_) return true;
    client_->stop();
    std::lock_guard guard(mutex_);
    if (error_.empty()) error_ = "The disk of the server's logs, " + instance_.strBinLogPath + ", is nearly full.";
    return false;
}

void Loader::stop() {
    client_->stop();
}

std::string Loader::error() {
    // Before the lock, since finish() takes the same mutex.
    finish();
    std::lock_guard guard(mutex_);
    return error_;
}

Refusals Loader::take_refusals() {
    std::lock_guard guard(mutex_);
    return std::exchange(refusals_, {});
}

// --- What it says -------------------------------------------------------------------------------------------------------

void Loader::listen(int file) {
    std::string line;
    char buffer[4096];
    for (ssize_t count; (count = read(file, buffer, sizeof buffer)) > 0 || (count < 0 && errno == EINTR);) {
        for (char character : std::string_view(buffer, static_cast<size_t>(std::max<ssize_t>(count, 0)))) {
            if (character != '\n') {
                // The rest of a longer line is dropped, but it still counts as one line.
                if (line.size() < LONGEST_LINE) line += character;
                continue;
            }
            hear(line);
            line.clear();
        }
    }
    close(file);
    std::lock_guard guard(mutex_);
    ended_ = true;
    changed_.notify_all();
}

// Whether the session has ended: the client's own errors are those from 2000 on.
static bool is_lost(unsigned error) {
    constexpr unsigned SHUTDOWN = 1053, KILLED = 1927;
    return error == SHUTDOWN || error == KILLED || error / 1000 == 2;
}

//     --------------
//     the statement
//     --------------
//
//     ERROR 1146 (42S02) at line 2: Table 'shop.items' doesn't exist
//
// Without "at line" it isn't about a statement. Statements and messages hold data, which may look like an error: once the client
// has shown that it names statements, only what stands behind one is its own word.
void Loader::hear(const std::string& line) {
    static constexpr char LINE[] = "--------------";
    constexpr unsigned SIGNALLED = 1644, DEADLOCK = 1213;
    // Judged before the next line moves both on: the closing dashes and an empty line must stand
    // directly before the error.
    const bool is_behind_statement = lines_before_[0] == LINE && lines_before_[1].empty();
    lines_before_[0] = std::exchange(lines_before_[1], line);
    if (!line.starts_with("ERROR ") || (names_statements_ && !is_behind_statement)) {
        if (!is_in_statement_) last_words_ = line;
        if (is_in_statement_ && statement_.empty()) statement_ = line;
        // Set last, so that the opening dashes aren't taken for the statement's first line.
        is_in_statement_ = is_in_statement_ || line == LINE;
        return;
    }
    names_statements_ = is_behind_statement;
    is_in_statement_ = false;
    unsigned number = 0, at = 0;
    // The state in brackets is skipped and not counted: 2 means that "at line" was there, while
    // "ERROR 2013 (HY000): ..." gives 1.
    const int found = sscanf(line.c_str(), "ERROR %u (%*[^)]) at line %u: ", &number, &at);
    const std::string statement = std::exchange(statement_, "");
    const std::string text = line.substr(std::min(line.find(": ") + 2, line.size()));
    std::lock_guard guard(mutex_);
    // The text is compared as well, because triggers and routines in the load may signal 1644
    // themselves.
    if (number == SIGNALLED && text.starts_with("All is done up to here")) {
        sign_ = text;
        changed_.notify_all();
    } else if (found == 2 && !is_lost(number)) {
        refusals_.add(statement,
                      line.substr(0, line.find(" at line ")) + ": " + text +
                          (number == DEADLOCK ? "; what its transaction had done before is undone, too" : ""));
    } else if (error_.empty()) { // it would go on with nobody to hear it
        error_ = line;
        client_->stop();
    }
}
