// Keeps marks and positions in the binary logs between jobs.
#include "plugins/mysql/log_state.h"

#include <json/json.h>

#include <algorithm>
#include <cstdlib>

#include "plugins/common/daemon.h"
#include "plugins/common/plugin_util.h"
#include "plugins/common/target_store.h"

// {INSTANCE: {"marks": {JOB: {"log": name, "created": number, "full": bool, "gap": bool}},
//             "restored": {"job": name, "since": number, "databases": {NAME: {"log": name, "offset": number}}}}}

static CLock lock; // held from the reading of the file to its replacement; guards the claims, too
// The same log may be claimed more than once, with one entry for each claim, so that the end of
// one job doesn't lift the claim of another.
static std::multimap<std::string, std::string> claims; // logs by instances; they end with the process, as the jobs do

static std::string state_path() {
    std::string path;
    GetClientBasePath(path);
    CreateDir(path + "data/");
    return path + "data/mysql_agent.state";
}

// Gives the object of that name and puts an empty one in place of anything else, so that callers
// can go down the tree without checks. It changes `object` even when only reading, which stays in
// memory unless write_state() follows.
static Json::Value& member(Json::Value& object, const std::string& name) {
    Json::Value& value = object[name];
    if (!value.isObject()) value = Json::Value(Json::objectValue);
    return value;
}

// A file that is missing, can't be parsed or holds no object counts as an empty state. The caller
// must hold the lock, and keep it until write_state() if it changes something; otherwise a change
// of another thread could be lost.
static Json::Value read_state() {
    std::string text;
    Json::Value state;
    if (!ReadFile(state_path(), text) || !parse_json(text, state) || !state.isObject())
        return Json::Value(Json::objectValue);
    return state;
}

static bool write_state(const Json::Value& state) {
    if (ReplaceFile(state_path(), compact_json(state))) return true;
    PLUGIN_LOG(PL_ERROR, "%s can't be written.", state_path().c_str());
    return false;
}

static std::string text_of(const Json::Value& value) {
    return value.isString() ? value.asString() : "";
}

// --- Marks --------------------------------------------------------------------------------------------------------------

static LogMark read_mark(const Json::Value& value) {
    // Fields that are missing or of another type give the defaults: no log, time 0 for unknown,
    // and false.
    return {text_of(value["log"]), value["created"].isUInt() ? value["created"].asUInt() : 0,
            value["full"].isBool() && value["full"].asBool(), value["gap"].isBool() && value["gap"].asBool()};
}

bool keep_mark(const std::string& instance, const std::string& job, const LogMark& mark, const BinLogList& logs,
               LogMarks& marks) {
    CGuardLock guard(&lock);
    Json::Value state = read_state();
    Json::Value& kept = member(member(state, instance), "marks");
    marks.clear();
    // The names are a copy, so members can be removed within the loop.
    for (const std::string& name : kept.getMemberNames()) {
        LogMark earlier = read_mark(member(kept, name));
        // Another job may have ended in a log that is younger than this list.
        if (logs.has(earlier.log) || log_number(earlier.log) > log_number(logs.current)) {
            // Example with bin.000009 as the current log: a mark in bin.000011 stays although the
            // list lacks it, while one in bin.000003 is dropped once the list lacks that.
            marks[name] = earlier;
        } else {
            kept.removeMember(name);
        }
    }
    // After the loop, so that an earlier mark of the same name is replaced. `marks` is filled even
    // if the file can't be written: the caller has to look at the result.
    marks[job] = mark;
    Json::Value& own = member(kept, job);
    own["log"] = mark.log;
    own["created"] = mark.created;
    own["full"] = mark.is_full;
    own["gap"] = mark.has_gap;
    return write_state(state);
}

// False when no mark is kept under that name: its log is then empty. The members made on the way
// down are never written.
bool find_mark(const std::string& instance, const std::string& job, LogMark& mark) {
    CGuardLock guard(&lock);
    Json::Value state = read_state();
    mark = read_mark(member(member(member(state, instance), "marks"), job));
    return !mark.log.empty();
}

bool note_gap(const std::string& instance) {
    CGuardLock guard(&lock);
    Json::Value state = read_state();
    Json::Value& marks = member(member(state, instance), "marks");
    // Marks of all jobs get it, since a later job may build on whichever it is told to.
    for (const std::string& name : marks.getMemberNames()) member(marks, name)["gap"] = true;
    return write_state(state);
}

LogClaim::LogClaim(const std::string& instance, const std::string& log) : instance_(instance), log_(log) {
    CGuardLock guard(&lock);
    claims.emplace(instance_, log_);
}

LogClaim::~LogClaim() {
    CGuardLock guard(&lock);
    auto [begin, end] = claims.equal_range(instance_);
    // Removes one entry, not all that are equal. Two claims to the same log can't be told apart,
    // so it doesn't matter whose entry goes.
    claims.erase(std::find_if(begin, end, [&](const auto& claim) { return claim.second == log_; }));
}

// A run is called NAME.2024-02-29_13.00.00_NUMBER.
static std::string name_of_job(const std::string& run) {
    // The length of ".2024-02-29_13.00.00". In "Nightly.2024-02-29_13.00.00_07" the last "_" is at
    // 27, and 27 - 20 leaves the seven letters of "Nightly". A name too short for that, or without
    // "_", stays whole.
    constexpr size_t DATE = 20;
    size_t number = run.rfind('_');
    return number == run.npos || number < DATE ? run : run.substr(0, number - DATE);
}

// Starts from the log of this job's own mark and goes back to an older one if another job builds
// on it or a running one claims it. `marks` must contain `job`, as it does after keep_mark(); at()
// throws otherwise.
std::string first_needed_log(const std::string& instance, const LogMarks& marks, const std::string& job) {
    constexpr uint32_t WEEK = 8 * 24 * 3600; // and a day, for runs that are late
    struct Runs {
        uint32_t last = 0;
        const LogMark* base = nullptr; // the last Full, or the first run where there is none
    };
    std::map<std::string, Runs> others;
    const LogMark& own = marks.at(job);
    uint32_t last_full = 0;
    for (const auto& [run, mark] : marks) {
        // Earlier runs of the same job don't hold logs back, as this Full replaces them. Their
        // last Full only shows how far back to look for signs of life of the others.
        if (name_of_job(run) == name_of_job(job)) {
            if (run != job && mark.is_full) last_full = std::max(last_full, mark.created);
            continue;
        }
        Runs& runs = others[name_of_job(run)];
        runs.last = std::max(runs.last, mark.created);
        const LogMark* base = runs.base;
        // A Full beats a run that is none, and a later Full an earlier one. Without a Full the
        // earliest run counts. Example: a smaller run at 100, a Full at 200, a smaller one at 300
        // and a Full at 400 make the base go from 100 to 200 to 400.
        if (!base || (mark.is_full ? !base->is_full || mark.created > base->created
                                   : !base->is_full && mark.created < base->created))
            runs.base = &mark;
    }
    // The minimum keeps the unsigned difference from wrapping round: an unknown time of 0 gives 0,
    // and then all other jobs count. Example: 1000000 - 691200 is 308800; with a last Full at
    // 200000 the limit drops to that, and a job last seen at 250000 still counts.
    uint32_t recent = own.created - std::min(own.created, WEEK);
    if (last_full) recent = std::min(recent, last_full);
    std::string first = own.log;
    for (const auto& [name, runs] : others) {
        if (runs.last >= recent && log_number(runs.base->log) < log_number(first)) first = runs.base->log;
    }
    // Needed for the claims alone: `marks` is the caller's. This job's own claim may be among
    // them, which can't move the result to a later log.
    CGuardLock guard(&lock);
    for (auto [claim, end] = claims.equal_range(instance); claim != end; ++claim) {
        if (log_number(claim->second) < log_number(first)) first = claim->second;
    }
    return first;
}

// --- Positions ----------------------------------------------------------------------------------------------------------

uint64_t log_number(const std::string& log) {
    // "bin.000123" gives 123. A name without a dot or without digits behind it gives 0, which
    // sorts before all real logs.
    size_t dot = log.rfind('.');
    return dot == log.npos ? 0 : strtoull(log.c_str() + dot + 1, nullptr, 10);
}

// For an instance without an entry the job stays empty, so that is_known() is false.
RestoredInstance get_restored(const std::string& instance) {
    CGuardLock guard(&lock);
    Json::Value state = read_state();
    RestoredInstance restored;
    Json::Value& own = member(member(state, instance), "restored");
    restored.job = text_of(own["job"]);
    if (own["since"].isInt64()) restored.since = own["since"].asInt64();
    Json::Value& databases = member(own, "databases");
    for (const std::string& name : databases.getMemberNames()) {
        Json::Value& position = member(databases, name);
        restored.databases[name] = {text_of(position["log"]),
                                    position["offset"].isInt64() ? position["offset"].asInt64() : 0};
    }
    return restored;
}

bool set_restored(const std::string& instance, const RestoredInstance& restored) {
    CGuardLock guard(&lock);
    Json::Value state = read_state();
    // Built anew rather than changed, so that databases no longer in `restored` disappear. The
    // marks of the instance lie beside it and stay.
    Json::Value own(Json::objectValue);
    own["job"] = restored.job;
    own["since"] = static_cast<Json::Int64>(restored.since);
    Json::Value& databases = member(own, "databases");
    for (const auto& [name, position] : restored.databases) {
        databases[name]["log"] = position.log;
        databases[name]["offset"] = static_cast<Json::Int64>(position.offset);
    }
    member(state, instance)["restored"] = own;
    return write_state(state);
}
