// What a daemon does around its own work. At its start, in this order:
//
//    init_stack_dump();  my_name_is(...);  init_msg(...);  init_signals(terminate);   configuration
//    daemon_start();     init_stack_dump();                 unless it stays in the foreground
//    create_pid_file();  read_state_file();   plug-ins   drop();   start_watchdog();  init_jcr_subsystem();
//
// and at its end write_state_file() and delete_pid_file(). Signals and crashes are lib/process/crash.h.
#pragma once

#include <sys/types.h>

#include "lib/core/types.h"
#include "lib/job/jcr.h"
#include "lib/process/crash.h"

// Detaches the process into the background; returns in the child. Closes all descriptors, so call it before anything
// that must stay open is opened. The starting process waits until the child serves (lib/process/starter.h), and ends
// with its status when it ends before.
void daemon_start();

// Switches the process to this user and group; null for both does nothing. Ends the daemon when it can't.
void drop(const char* user, const char* group, bool keep_readall_caps);

// "<folder>/<daemon>.<port>.pid", locked as long as the daemon lives, keeps a second copy from starting: then
// create_pid_file ends it. One that a crash or a power cut has left there doesn't matter.
void create_pid_file(const char* folder, const char* name, int port);
bool delete_pid_file(const char* folder, const char* name, int port); // true when this process had written it

// "<folder>/<daemon>.<port>.state" carries the summaries of the last jobs over a restart. One that can't be read whole
// is deleted.
//
//   offset  size  content, in the host's byte order
//   0       14    "Dozuze State\n" and a zero byte
//   16      4     version, 4
//   24      8     offset of the last-jobs list, 192
//   32      8     offset behind it; 0 when it couldn't be written
//   192     4     number of entries
//   196     200   each entry: s_last_job (lib/job/jcr.h) as it lies in memory; the link in it means nothing
void read_state_file(const char* folder, const char* name, int port);
void write_state_file(const char* folder, const char* name, int port);
inline constexpr int STATE_FILE_VERSION = 4;
inline constexpr int STATE_FILE_LIST_OFFSET = 192;
static_assert(sizeof(s_last_job) == 200);

bool read_last_jobs_list(int fd, uint64 offset);
uint64 write_last_jobs_list(int fd, uint64 offset); // the offset behind the list, or 0
