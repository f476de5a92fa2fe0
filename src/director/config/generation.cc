// The generations of the configuration: pins, the reload, and when an old one may go.
#include "director/config/generation.h"

#include <csignal>
#include <cstring>
#include <map>
#include <semaphore.h>
#include <set>
#include <string>

#include "director/config/conf.h"
#include "director/director.h"
#include "director/job/jobs.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"

struct ConfigGeneration : SMARTALLOC {
    int pins = 1;                          // one of them for being in force
    RES* heads[R_LAST - R_FIRST + 1] = {}; // lists of its resources, by type
    ResourceNames names{heads};
};

namespace {

// One reload at a time. It is taken before every other lock.
pthread_mutex_t reload_mutex = PTHREAD_MUTEX_INITIALIZER;

// Guards what follows and the pins of every generation; held for a few instructions only, with nothing inside.
pthread_mutex_t generations_mutex = PTHREAD_MUTEX_INITIALIZER;
ConfigGeneration nothing; // before the first configuration: no resources at all
ConfigGeneration* current = &nothing;
int replaced; // generations that somebody still uses

void free_generation(ConfigGeneration* generation) {
    for (int type = R_FIRST; type <= R_LAST; type++) {
        free_resource(generation->heads[type - R_FIRST], type);
        generation->heads[type - R_FIRST] = nullptr;
    }
    if (generation != &nothing) delete generation;
}

} // namespace

pthread_mutex_t counter_mutex = PTHREAD_MUTEX_INITIALIZER;

RES** res_head = nothing.heads; // of the current generation; guarded by the resource lock

// --- Pins -----------------------------------------------------------------------------------------------------------

ConfigGeneration* pin_configuration() {
    MutexGuard guard(generations_mutex);
    current->pins++;
    return current;
}

ConfigGeneration* pin_configuration(ConfigGeneration* generation) {
    MutexGuard guard(generations_mutex);
    generation->pins++;
    return generation;
}

void unpin_configuration(ConfigGeneration* generation) {
    if (!generation) return;
    MutexGuard guard(generations_mutex);
    if (--generation->pins > 0) return;
    replaced--;
    guard.unlock();
    DMSG(100, "Freeing configuration %p\n", static_cast<void*>(generation));
    free_generation(generation);
}

bool is_current_configuration(const ConfigGeneration* generation) {
    MutexGuard guard(generations_mutex);
    return generation == current;
}

ConfigurationHold::ConfigurationHold(ConfigGeneration* generation)
    : generation_(pin_configuration(generation)), outer_(look_up_resources_in(generation->heads)) {}

ConfigurationHold::~ConfigurationHold() {
    look_up_resources_in(outer_);
    unpin_configuration(generation_);
}

RES* first_resource(const ConfigGeneration* generation, int type) {
    return generation && type >= R_FIRST && type <= R_LAST ? generation->heads[type - R_FIRST] : nullptr;
}

RES* find_resource(const ConfigGeneration* generation, int type, const char* name) {
    return generation ? generation->names.find(type, name) : nullptr;
}

DIRECTOR* director_of(const ConfigGeneration* generation) {
    return reinterpret_cast<DIRECTOR*>(first_resource(generation, R_DIRECTOR));
}

// --- Reading --------------------------------------------------------------------------------------------------------

namespace {

// Parses and checks the file while the configuration in force stays as it is. Null after a fault.
ConfigGeneration* read_configuration(ConfigProblems& problems) {
    auto* fresh = new ConfigGeneration;
    CONFIG* parser = new_config_parser();
    // Nobody waits for it: the file may include what a program gives, or lie on a host that doesn't answer.
    RES** usual = look_up_resources_in(fresh->heads);
    bool good = parse_dir_config(parser, configfile, problems) && check_resources(configfile, problems);
    look_up_resources_in(usual);
    delete parser;
    if (!good) {
        free_generation(fresh);
        return nullptr;
    }
    return fresh;
}

// The daemon keeps a pointer to its working directory for good, so each name that was ever used stays.
const char* lasting_text(const char* text) {
    static std::set<std::string> texts; // guarded by the reload mutex
    return texts.insert(text).first->c_str();
}

using CounterValues = std::map<std::string, int32_t>;

CounterValues counter_values() {
    ResLockGuard resources_locked;
    CounterValues values;
    COUNTER* counter;
    foreach_res(counter, R_COUNTER) {
        values[counter->hdr.name] = counter->CurrentValue;
    }
    return values;
}

// A counter without a catalog goes on where it stood. One with a catalog has its row's value, which is old when a job
// has stepped the counter since the reload began (`before`): a number given twice would name two volumes alike.
void continue_counters(ConfigGeneration* fresh, const CounterValues& before) {
    COUNTER* counter;
    foreach_res(counter, R_COUNTER) {
        auto* next = reinterpret_cast<COUNTER*>(find_resource(fresh, R_COUNTER, counter->hdr.name));
        int32_t value = counter->CurrentValue;
        auto known = before.find(counter->hdr.name);
        bool stepped = known != before.end() && known->second != value;
        if (next && (stepped || !next->created) && value >= next->minimum && value <= next->maximum) {
            next->CurrentValue = value;
        }
    }
}

// Puts a generation in force. Under the job-start lock, since whoever makes a job record looks up its resources first.
void put_in_force(ConfigGeneration* fresh, const CounterValues& counters) {
    const DIRECTOR* resource = director_of(fresh);
    if (!working_directory || strcmp(working_directory, resource->workingdirectory) != 0) {
        set_working_directory(lasting_text(resource->workingdirectory));
    }
    FDConnectTimeout = static_cast<int32_t>(resource->fdconnecttimeout);
    SDConnectTimeout = static_cast<int32_t>(resource->sdconnecttimeout);
    lock_jobs();
    LockRes();
    MutexGuard counters_locked(counter_mutex);
    continue_counters(fresh, counters);
    MutexGuard guard(generations_mutex);
    ConfigGeneration* old = current;
    current = fresh;
    replaced++;
    guard.unlock();
    counters_locked.unlock();
    res_head = fresh->heads;
    UnlockRes();
    if (old != &nothing) invalidate_schedules();
    unlock_jobs();
    init_msg(nullptr, resource->messages);
    unpin_configuration(old);
}

} // namespace

void start_configuration() {
    MutexGuard one_at_a_time(reload_mutex);
    ConfigProblems problems;
    ConfigGeneration* fresh = read_configuration(problems);
    if (!fresh) {
        problems.report();
        EMSG(M_ERROR_TERM, -1, "Please correct configuration file: %s\n", configfile);
    }
    put_in_force(fresh, {});
}

void prepare_catalogs(cat_op operation) {
    ConfigProblems problems;
    ConfigGeneration* generation = pin_configuration();
    if (!check_catalog(generation->heads, operation, problems)) {
        problems.print(); // the configured messages may all go to files
        problems.report();
        EMSG(M_ERROR_TERM, -1, "Please correct configuration file: %s\n", configfile);
    }
    unpin_configuration(generation);
}

static bool reload(int* line, std::string* fault, std::vector<std::string>* faults) {
    DMSG(100, "Reload of %s\n", configfile);
    ConfigProblems problems;
    CounterValues counters = counter_values();
    ConfigGeneration* fresh = read_configuration(problems);
    DMSG(100, "Reloaded config file\n");
    if (fresh && !check_catalog(fresh->heads, CAT_UPDATE, problems)) {
        free_generation(fresh);
        fresh = nullptr;
    }
    if (!fresh && line && problems.line > 0) {
        *line = problems.line;
        *fault = problems.texts()[0];
        return false;
    }
    if (!fresh) {
        problems.report();
        EMSG(M_ERROR, -1, "Please correct configuration file: %s\n", configfile);
        EMSG(M_ERROR, -1, "Resetting previous configuration.\n");
        if (faults) *faults = problems.texts();
        return false;
    }
    put_in_force(fresh, counters);
    DMSG(10, "Director's configuration file reread.\n");
    return true;
}

bool reload_configEx(std::vector<std::string>* faults) {
    MutexGuard one_at_a_time(reload_mutex);
    RES** held = look_up_resources_in(nullptr); // a console command asks for it under its ConfigurationHold
    bool done = reload(nullptr, nullptr, faults);
    look_up_resources_in(held);
    return done;
}

bool reload_configEx(int* line, std::string* fault) {
    *line = 0;
    MutexGuard one_at_a_time(reload_mutex);
    RES** held = look_up_resources_in(nullptr);
    bool done = reload(line, fault, nullptr);
    look_up_resources_in(held);
    return done;
}

static bool free_last_generation() {
    ResLockGuard resources_locked;
    MutexGuard guard(generations_mutex);
    if (current->pins > 1 || replaced > 0) return false;
    ConfigGeneration* last = current;
    nothing.pins = 1;
    current = &nothing;
    res_head = nothing.heads;
    guard.unlock();
    free_generation(last);
    return true;
}

bool free_configuration() {
    if (pthread_mutex_trylock(&reload_mutex) != 0) { // a catalog that doesn't answer holds up a reload for minutes
        return false;
    }
    bool freed = free_last_generation();
    pthread_mutex_unlock(&reload_mutex);
    return freed;
}

// --- The signal -----------------------------------------------------------------------------------------------------

static sem_t reload_wanted;

extern "C" void reload_config(int) {
    sem_post(&reload_wanted);
}

static void* reload_thread(void*) {
    set_jcr_in_tsd(NO_JCR_MARKER);
    for (;;) {
        while (sem_wait(&reload_wanted) != 0) {
        }
        while (sem_trywait(&reload_wanted) == 0) { // one reload answers all signals up to now
        }
        reload_configEx();
    }
}

void start_reload_thread() {
    sem_init(&reload_wanted, 0, 0);
    pthread_t thread;
    if (int error = pthread_create(&thread, nullptr, reload_thread, nullptr)) {
        berrno be;
        EMSG(M_ERROR_TERM, 0, "Cannot create the reload thread: %s\n", be.bstrerror(error));
    }
    pthread_detach(thread);
    struct sigaction action = {};
    action.sa_handler = reload_config;
    action.sa_flags = SA_RESTART;
    sigfillset(&action.sa_mask);
    sigaction(SIGHUP, &action, nullptr);
}
