// Signals of a daemon: the orderly end on SIGTERM, and what is saved when it crashes.
//
// SIGTERM runs the daemon's termination function on a thread of its own, so it may take any lock. After a fatal signal
// the script "ptraceback" beside the program writes a traceback, a dump of the jobs and plug-ins follows, and then the
// termination function runs on the crashed thread; if that hangs, the process ends after CRASH_TIME_LIMIT. A signal
// that comes after the first one ends the process at once with status 1.
#pragma once

#include <sys/types.h>

#include <atomic>

inline constexpr unsigned CRASH_TIME_LIMIT = 300; // seconds

extern bool no_signals; // option -s: the daemon doesn't call init_signals
extern pid_t main_pid;  // the process that a traceback looks at
extern std::atomic<int> already_dead;

// Notes the process id for tracebacks: at the start, and again after daemon_start.
void init_stack_dump();

// Installs the handling of all signals; `terminate` gets the signal's number and normally doesn't return.
void init_signals(void (*terminate)(int signal));

extern "C" void signal_handler(int signal);
const char* get_signal_name(int signal);

void dbg_print_dozuze(); // writes "<working directory>/<daemon>.<pid>.lockdump"
void stack_trace();      // prints the calling thread's calls

// A fork leaves the thread that waits for SIGTERM behind; daemon_start starts it again in the child.
void restart_termination_thread();
