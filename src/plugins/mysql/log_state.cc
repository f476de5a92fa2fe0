// Keeps marks and positions in the binary logs between jobs.
#include "plugins/mysql/log_state.h"

#include <json/json.h>

#include <cstdlib>

#include "plugins/common/daemon.h"
#include "plugins/common/plugin_util.h"
#include "plugins/common/target_store.h"

// {INSTANCE: {"marks": {JOB: {"log": name, "created": number}},
//             "restored": {"job": name, "databases": {NAME: {"log": name, "offset": number}}}}}

static CLock lock; // held from the reading of the file to its replacement

static std::string state_path() {
    std::string path;
    GetClientBasePath(path);
    CreateDir(path + "data/");
    return path + "data/mysql_agent.state";
}

static Json::Value& member(Json::Value& object, const std::string& name) {
    Json::Value& value = object[name];
    if (!value.isObject()) value = Json::Value(Json::objectValue);
    return value;
}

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

bool keep_mark(const std::string& instance, const std::string& job, const LogMark& mark, const BinLogList& logs) {
    CGuardLock guard(&lock);
    Json::Value state = read_state();
    Json::Value& marks = member(member(state, instance), "marks");
    for (const std::string& name : marks.getMemberNames()) {
        if (!logs.has(text_of(member(marks, name)["log"]))) marks.removeMember(name);
    }
    Json::Value& own = member(marks, job);
    own["log"] = mark.log;
    own["created"] = mark.created;
    return write_state(state);
}

bool find_mark(const std::string& instance, const std::string& job, LogMark& mark) {
    CGuardLock guard(&lock);
    Json::Value state = read_state();
    Json::Value& own = member(member(member(state, instance), "marks"), job);
    mark.log = text_of(own["log"]);
    mark.created = own["created"].isUInt() ? own["created"].asUInt() : 0;
    return !mark.log.empty();
}

// --- Positions ----------------------------------------------------------------------------------------------------------

uint64_t log_number(const std::string& log) {
    size_t dot = log.rfind('.');
    return dot == log.npos ? 0 : strtoull(log.c_str() + dot + 1, nullptr, 10);
}

static RestoredInstance read_restored(Json::Value& state, const std::string& instance) {
    RestoredInstance restored;
    Json::Value& own = member(member(state, instance), "restored");
    restored.job = text_of(own["job"]);
    Json::Value& databases = member(own, "databases");
    for (const std::string& name : databases.getMemberNames()) {
        Json::Value& position = member(databases, name);
        restored.databases[name] = {text_of(position["log"]),
                                    position["offset"].isInt64() ? position["offset"].asInt64() : 0};
    }
    return restored;
}

static bool write_restored(Json::Value& state, const std::string& instance, const RestoredInstance& restored) {
    Json::Value own(Json::objectValue);
    own["job"] = restored.job;
    Json::Value& databases = member(own, "databases");
    for (const auto& [name, position] : restored.databases) {
        databases[name]["log"] = position.log;
        databases[name]["offset"] = static_cast<Json::Int64>(position.offset);
    }
    member(state, instance)["restored"] = own;
    return write_state(state);
}

RestoredInstance get_restored(const std::string& instance) {
    CGuardLock guard(&lock);
    Json::Value state = read_state();
    return read_restored(state, instance);
}

bool set_restored(const std::string& instance, const RestoredInstance& restored) {
    CGuardLock guard(&lock);
    Json::Value state = read_state();
    return write_restored(state, instance, restored);
}

bool set_position(const std::string& instance, const std::string& job, const std::string& database,
                  const LogPosition* position) {
    CGuardLock guard(&lock);
    Json::Value state = read_state();
    RestoredInstance restored = read_restored(state, instance);
    if (restored.job != job) restored = {job, {}};
    if (position) {
        restored.databases[database] = *position;
    } else {
        restored.databases.erase(database);
    }
    return write_restored(state, instance, restored);
}
