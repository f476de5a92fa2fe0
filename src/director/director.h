// The director: what its whole process shares.
//
// It knows which files lie on which volumes; their data never passes here. The road of a backup: job/life/scheduler.cc
// or console/run/run.cc makes its record, job/life/job_setup.cc its row in the catalog, job/life/jobq.cc lets it wait
// for its turn, job/life/job_thread.cc starts it, and job/backup.cc brings its two daemons together through
// job/daemons. Then the storage daemon asks for volumes (job/volumes) and sends what it has stored of each file, which
// job/daemons/saved_attributes.cc gives to the catalog (cats/files.cc). A restore begins there: console/restore chooses
// files, job/bsr_file.cc writes down where they lie, and job/restore.cc sends that to the storage daemon.
//
// A line of an operator goes from console/server.cc through the table in console/commands.cc to its command. A request
// of a management console comes in there as well and goes on in mgmt (mgmt/mgmt.h).
#pragma once

#include "director/config/generation.h"
#include "director/config/resources.h"
#include "lib/core/types.h"
#include "lib/job/jcr.h"

// The Director resource of the current configuration: director->name. A reload may replace it at any time, so what it
// gives lives until the end of the expression in which it stands: pass it on or copy it, but keep no pointer. A job
// that needs one for longer asks director_of(jcr->config).
class CurrentDirector {
public:
    class Pinned {
    public:
        Pinned() : generation_(pin_configuration()) {}
        ~Pinned() { unpin_configuration(generation_); }
        Pinned(const Pinned&) = delete;
        Pinned& operator=(const Pinned&) = delete;
        DIRECTOR* operator->() const { return director_of(generation_); }

    private:
        ConfigGeneration* generation_;
    };
    Pinned operator->() const { return {}; }
};
inline constexpr CurrentDirector director;

extern char* configfile; // name of the configuration file; owned
extern char* runjob;     // -r: the Job to run at once, or null; owned

extern void* start_heap; // the program break at the start, for memory statistics

// Seconds to go on trying to connect to a daemon: the Director's settings, taken over at every reload.
extern Shared<int32_t> FDConnectTimeout;
extern Shared<int32_t> SDConnectTimeout;

inline constexpr char DAEMON_NAME[] = "duvezederevu"; // in the names of its pid and state files

void cleanup_old_files(); // at the start, when no job of this run has files yet

// --- Stop -----------------------------------------------------------------------------------------------------------

// Writes the pid file and reads the state file. The stop removes and writes them.
void begin_daemon_files();
// From now on a stop also ends the listener, the scheduler, the jobs and the watchdog.
void note_serving();
bool is_stopping();

// The orderly stop; doesn't return. Jobs get a bounded time to end. Runs on any thread that holds no lock.
void terminate_dird(int status);

// Hooks of the catalog destination of messages (lib/messages/deliver.h).
bool dir_sql_query(JCR* jcr, const char* statement);
bool dir_sql_escape(JCR* jcr, B_DB* db, char* output, const char* input, int length);
