// Generations of the configuration. A reload makes a new one; an old one lives on until the last record that pins it is
// gone. Every job and control record of the director pins the generation that is current when it is made and lets go of
// it as the last thing of its release, so no resource pointer in it can dangle.
//
// Who looks a resource up by name while he works for a job does it in the job's own generation: find_resource. The
// common look-ups (config/res.h) see the newest one, whose records may outlive neither the lock nor the next reload: a
// scheduler holds the job-start lock from the look-up until the new record has pinned the configuration. Under a
// ConfigurationHold, as console commands have it, they see the generation that it holds.
//
// Pins take no lock but a mutex of their own, which is held for a few instructions: they may be taken and given back
// under any lock.
#pragma once

#include <string>

#include "director/config/resources.h"
#include "lib/core/memory.h"
#include "lib/core/types.h"

#include <string>
#include <vector>

struct ConfigGeneration;

// Pins the current generation; given back with unpin_configuration. Null is fine there.
ConfigGeneration* pin_configuration();
ConfigGeneration* pin_configuration(ConfigGeneration* generation); // once more, one that the caller's record pins
void unpin_configuration(ConfigGeneration* generation);
bool is_current_configuration(const ConfigGeneration* generation);

// The resource of that type and name in a pinned generation, or null, also without a generation. Needs no lock:
// the lists never change.
RES* find_resource(const ConfigGeneration* generation, int type, const char* name);
RES* first_resource(const ConfigGeneration* generation, int type); // the others follow behind `next`
DIRECTOR* director_of(const ConfigGeneration* generation);

// While it lives, the generation stays, and this thread's look-ups find its resources. For a console command, which may
// look up resources, ask its operator a question and go on with them after any number of reloads.
class ConfigurationHold {
public:
    explicit ConfigurationHold(ConfigGeneration* generation); // one that the caller's record pins
    ~ConfigurationHold();
    ConfigurationHold(const ConfigurationHold&) = delete;
    ConfigurationHold& operator=(const ConfigurationHold&) = delete;

private:
    ConfigGeneration* generation_;
    RES** outer_; // where the thread has looked before
};

// --- What outlives a configuration ----------------------------------------------------------------------------------

// Held to step a counter of the configuration in force, and while a reload takes over where the counters stand. Only
// pins are taken inside.
extern pthread_mutex_t counter_mutex;

struct RunningCounts;
// The counts of the resource of this type and name, shared by all generations; made when first asked for.
RunningCounts* running_counts(int32_t rcode, const char* name);

// The newest time of this Run for which the scheduler has started the Job, kept across reloads (0: none).
utime_t get_last_run(const char* job, int run_index);
void set_last_run(const char* job, int run_index, utime_t when);

// --- Start, reload, stop --------------------------------------------------------------------------------------------

// Reads and checks the configuration file (`configfile`) at the director's start and makes it current. Any fault ends
// the process with a message.
void start_configuration();

// Parses the configuration file again and makes it current. False: it has a fault, reported as an error; the old one
// stays in force. Reloads wait for each other: call it without any lock. `reload_config(int)` is the signal's form: it
// only wakes the thread that start_reload_thread has made.
bool reload_configEx(std::vector<std::string>* faults = nullptr); // gets the texts of those messages

// The same for who has written the file himself and can mend it: a fault that the parser finds isn't reported, but given
// back with its line (from 1). `line` is 0 when the fault was another one; it has been reported then.
bool reload_configEx(int* line, std::string* fault);
extern "C" void reload_config(int signal);
void start_reload_thread();

// At the stop: frees the current configuration. False when a record still pins one, or a reload is at work; then nothing
// is freed.
bool free_configuration();
