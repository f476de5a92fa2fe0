// Outside programs that read or write a plug-in's data: started without a shell, with nothing of the daemon's but standard
// error, and SIGPIPE at its default. One thread reads or writes; any thread may stop them.
#pragma once

#include <sys/types.h>

#include <algorithm>
#include <mutex>
#include <string>
#include <vector>

class Tool {
public:
    enum Direction { READ, READ_ALL, WRITE };
    static constexpr int PIPE_SIZE = 1 << 20; // at most; fewer switches between the program and the daemon

    Tool() = default;
    ~Tool(); // stops what still runs
    Tool(const Tool&) = delete;
    Tool& operator=(const Tool&) = delete;

    // Starts the programs, each with its arguments (the first names the program), the output of one as the input of the next.
    // READ: the last one's output is read, with READ_ALL also what all of them write to standard error. WRITE: the first
    // one's input is written, the last one's output is dropped. `input` is given to the first program of a READ and must fit
    // into a pipe (64 KB): secrets that must stand in no argument. `environment` adds variables. False: none runs; errno
    // tells why. `output`, `errors`: descriptors that take the output of a WRITE, and what is written to standard error.
    bool start(const std::vector<std::vector<std::string>>& pipeline, Direction direction,
               const std::string& input = "", const std::vector<std::string>& environment = {}, int output = -1,
               int errors = -1);

    int descriptor() const { return pipe_; } // to wait for; -1 when nothing runs

    ssize_t read(char* buffer, size_t size); // as read(2), but goes on after a signal unless stopped
    bool write_all(const char* buffer, size_t size);

    // Closes the pipe and waits. 0 only when every program ended with 0; else the first other result: an exit status, or
    // 128 and the signal's number. -1 when nothing was started.
    int finish();
    int signal() const { return signal_; } // that ended that program, or 0. After finish().

    void stop(); // ends the programs; reads and writes then fail
    bool is_stopped();

    // What the programs wrote to standard error, after finish(): the last 2,000 bytes, for messages, and the last ALL_ERRORS.
    std::string errors() const { return errors_.substr(errors_.size() - std::min<size_t>(errors_.size(), 2000)); }
    const std::string& all_errors() const { return errors_; }
    static constexpr size_t ALL_ERRORS = 1 << 20;

private:
    void close_pipe();

    std::mutex mutex_; // guards these
    std::vector<pid_t> programs_;
    bool stopped_ = false;

    int pipe_ = -1;
    bool reads_data_ = false;
    ssize_t last_count_ = 0; // that a read has brought
    int signal_ = 0;
    int error_file_ = -1; // unlinked
    std::string errors_;
};
