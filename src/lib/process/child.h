// Child processes: outside programs with a pipe to their input, from their output, or both, and an optional time limit.
// A BPIPE belongs to the thread that opened it. Children inherit no descriptor of the daemon but the standard ones.
//
// A child's status, as every call here returns it; berrno turns it into words:
//
//   0                                  it ended well
//   b_errno_exit + 1 to 255            its exit status; 200 to 208 and 255: the program couldn't be started
//   b_errno_signal + signal            a signal killed it
//   ETIME (62)                         the time limit ran out
//   another error number               it couldn't be waited for
#pragma once

#include <sys/types.h>

#include <cstdio>
#include <functional>
#include <string>

#include "lib/core/types.h"

struct btimer_t; // lib/job/time_limits.h

struct BPIPE {
    pid_t worker_pid;
    time_t worker_stime; // when it was started
    int32_t wait;        // time limit in seconds; 0 or less: none
    btimer_t* timer_id;  // with a time limit: SIGTERM when it is up, SIGKILL 5 s later
    FILE* rfd;           // the child's output and error output, or null
    bool has_ended;      // noticed while its output was read: then `rest` bytes of that are left
    bool goes_on;        // left to end by itself: close_bpipe doesn't wait for it and returns ETIME
    int rest;
    FILE* wfd; // the child's input, or null
};

// Starts a program. Letters of `mode`: 'r' its output is read, 'w' its input is written ("r", "w", "rw"), and behind
// them 's' to run the text in the shell instead of splitting it into words. Null with `errno` set when there is no pipe
// or process left; a program that doesn't exist shows in the status.
BPIPE* open_bpipe(const char* program, int wait, const char* mode);

// Writes to the child's input. False when it takes no more, or its time limit is over: also when another program that it
// has started holds its input open and never reads it. For whatever may be more than a pipe holds (64 KiB).
bool write_input(BPIPE* bpipe, const char* bytes, size_t count);

// Closes the child's input, so that it reads an end of file. True when everything was written.
bool close_wpipe(BPIPE* bpipe);

// All that read a child's output stop when the child itself has ended: a service that it leaves running may keep the pipe
// open for ever. close_bpipe sees to it that such a service can go on writing.

// Reads what the child still prints until it has ended or its time limit is over. Call one of the two before close_bpipe:
// a program that finds its output closed fails, mostly before its work is done.
void drop_output(BPIPE* bpipe);
std::string last_output(BPIPE* bpipe); // at most 64 KiB of it

// Closes the pipes, waits for the child as long as its time limit says, frees the record. Returns the child's status.
// A child that still runs then is killed by its timer.
int close_bpipe(BPIPE* bpipe);

// Reads a child's output line by line for a job that may be cancelled meanwhile.
class OutputLines {
public:
    // `is_over` is asked before each wait, and several times a second as long as it lasts.
    OutputLines(BPIPE* bpipe, std::function<bool()> is_over, bool ends_child = true)
        : bpipe_(bpipe), is_over_(std::move(is_over)), ends_child_(ends_child) {}

    // The next line without its end. False when there is none. When it was over before, the child has been told to end,
    // and close_bpipe waits only a second for it; without `ends_child` it goes on.
    bool next(std::string& line);

private:
    bool read_more();

    BPIPE* bpipe_;
    std::function<bool()> is_over_;
    bool ends_child_;
    std::string text_;      // read, not handed out yet
    bool after_cr_ = false; // an LF that comes now belongs to the line before
};

// Runs a program and puts the first line of its output, or all of it, into the pooled buffer. Returns the child's
// status, or ENOENT when none could be started. When the time limit killed it, the text says so.
int run_program(const char* program, int wait, POOLMEM*& result);
int run_program_full_output(const char* program, int wait, POOLMEM*& result);

// Runs a command line in the shell, discards its output and waits for it. False only for null.
bool run_script(const char* command);

// Exit status 200 + i: the program couldn't be executed for the reason execvp_errors[i]; 255: for another reason.
extern const int execvp_errors[];
extern const int num_execvp_errors;

// Splits a command in place into at most max - 1 words and a null. Blanks separate words; single or double quotes
// around a whole word keep them.
void build_argc_argv(char* command, int* count, char* words[], int max);
void build_sh_argc_argv(char* command, int* count, char* words[]); // "/bin/sh", "-c" and the command
