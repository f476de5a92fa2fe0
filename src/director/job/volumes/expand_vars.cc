// The values of variables in configured texts, above all in the label formats of pools: built-in ones of the job and
// the date, Counter resources, and the environment. The template language itself is lib/text/expand.h.
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <string>
#include <string_view>

#include "director/director.h"
#include "director/job/jobs.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/text/expand.h"

namespace {

constexpr int MOST_OF_VALUE = 499; // characters of an element, and of a counter's name

// --- Built-in variables ---------------------------------------------------------------------------------------------

std::string text_or_blank(const char* text) {
    return text ? text : " ";
}
template<class Resource>
std::string name_or_blank(const Resource* resource) {
    return text_or_blank(resource ? resource->hdr.name : nullptr);
}
const STORE* storage_of(const DirJcr* jcr) {
    return jcr->wstore ? jcr->wstore : jcr->rstore;
}

using Value = std::string (*)(const DirJcr* jcr, const tm& now);

constexpr struct {
    std::string_view name;
    Value value;
} built_in_vars[] = {
    {"Year", [](const DirJcr*, const tm& now) { return std::to_string(now.tm_year + 1900); }},
    {"Month", [](const DirJcr*, const tm& now) { return std::to_string(now.tm_mon + 1); }},
    {"Day", [](const DirJcr*, const tm& now) { return std::to_string(now.tm_mday); }},
    {"Hour", [](const DirJcr*, const tm& now) { return std::to_string(now.tm_hour); }},
    {"Minute", [](const DirJcr*, const tm& now) { return std::to_string(now.tm_min); }},
    {"Second", [](const DirJcr*, const tm& now) { return std::to_string(now.tm_sec); }},
    {"WeekDay", [](const DirJcr*, const tm& now) { return std::to_string(now.tm_wday); }},
    {"Job", [](const DirJcr* jcr, const tm&) { return name_or_blank(jcr->job); }},
    {"Dir", [](const DirJcr*, const tm&) { return std::string(my_name); }},
    {"Level", [](const DirJcr* jcr, const tm&) { return text_or_blank(job_level_to_str(jcr->getJobLevel())); }},
    {"Type", [](const DirJcr* jcr, const tm&) { return text_or_blank(job_type_to_str(jcr->getJobType())); }},
    {"JobId", [](const DirJcr* jcr, const tm&) { return std::to_string(jcr->JobId); }},
    {"Client", [](const DirJcr* jcr, const tm&) { return name_or_blank(jcr->client); }},
    {"NumVols", [](const DirJcr* jcr, const tm&) { return std::to_string(jcr->NumVols); }},
    {"Pool", [](const DirJcr* jcr, const tm&) { return name_or_blank(jcr->pool); }},
    {"Storage", [](const DirJcr* jcr, const tm&) { return name_or_blank(storage_of(jcr)); }},
    {"Catalog", [](const DirJcr* jcr, const tm&) { return name_or_blank(jcr->catalog); }},
    {"MediaType", [](const DirJcr* jcr,
                     const tm&) { return text_or_blank(storage_of(jcr) ? storage_of(jcr)->mediatype : nullptr); }},
    {"JobName", [](const DirJcr* jcr, const tm&) { return text_or_blank(*jcr->Job ? jcr->Job : nullptr); }},
};

// The beginning of a name is enough: the first row that it fits.
bool lookup_built_in(const DirJcr* jcr, std::string_view name, std::string& value) {
    for (const auto& variable : built_in_vars) {
        if (variable.name.substr(0, name.size()) == name) {
            time_t seconds = time(nullptr);
            tm now;
            localtime_r(&seconds, &now);
            value = variable.value(jcr, now);
            return true;
        }
    }
    return false;
}

// --- Counters -------------------------------------------------------------------------------------------------------

// Stores where the counter stands by now: other jobs may have stepped it since, and their rows must not be undone.
void store_counter(DirJcr* jcr, const COUNTER* counter) {
    CatalogLock lock(jcr->db);
    COUNTER_DBR row;
    bstrncpy(row.Counter, counter->hdr.name);
    row.MinValue = counter->minimum;
    row.MaxValue = counter->maximum;
    row.CurrentValue = counter->CurrentValue;
    if (counter->wrapcounter) bstrncpy(row.WrapCounter, counter->wrapcounter->hdr.name);
    DMSG(100, "New value=%d\n", row.CurrentValue);
    if (!db_update_counter_record(jcr, jcr->db, &row)) {
        Qmsg(jcr, M_ERROR, 0, "Count not update counter %s: ERR=%s\n", counter->hdr.name, db_strerror(jcr->db));
    }
}

// Counters go on through reloads, so a job uses those in force, not those of its own configuration. The resource lock
// isn't taken: callers may hold a catalog handle.
var_rc_t lookup_counter_var(DirJcr* jcr, const std::string& name, bool increment, int index, std::string& value) {
    if (name.size() > MOST_OF_VALUE) return VAR_ERR_OUT_OF_MEMORY;
    MutexGuard guard(counter_mutex);
    ConfigGeneration* generation = pin_configuration();
    auto* counter = reinterpret_cast<COUNTER*>(find_resource(generation, R_COUNTER, name.c_str()));
    if (!counter) {
        guard.unlock();
        unpin_configuration(generation);
        return VAR_ERR_UNDEFINED_VARIABLE;
    }
    int32_t current = counter->CurrentValue;
    if (increment) counter->CurrentValue = current == counter->maximum ? counter->minimum : current + 1;
    guard.unlock();
    DMSG(100, "Counter=%s val=%d\n", name.c_str(), current);
    value = std::to_string(current);
    if (index == -1) value = std::to_string(value.size());
    if (increment && counter->catalog && jcr->db) store_counter(jcr, counter);
    unpin_configuration(generation);
    return VAR_OK;
}

// --- The environment ------------------------------------------------------------------------------------------------

// The value is a list with '|' between its elements. Index -1 asks for their number, or the length of a single one.
var_rc_t lookup_environment(const std::string& name, int index, std::string& value) {
    const char* found = getenv(name.c_str());
    if (!found) {
        DMSG(100, "Var=%s\n", name.c_str());
        return VAR_ERR_UNDEFINED_VARIABLE;
    }
    std::string_view rest = found;
    int count = 1;
    for (char c : rest) {
        count += c == '|';
    }
    DMSG(100, "For %s, reqest index=%d have=%d\n", name.c_str(), index, count);
    if (index == -1) {
        value = std::to_string(count == 1 ? rest.size() : static_cast<size_t>(count));
        return VAR_OK;
    }
    if (index < 0 || index >= count) return VAR_ERR_UNDEFINED_VARIABLE;
    for (; index > 0; index--) {
        rest.remove_prefix(rest.find('|') + 1);
    }
    rest = rest.substr(0, rest.find('|'));
    DMSG(100, "val=%s len=%d\n", rest.data(), static_cast<int>(rest.size())); // with the elements behind it
    if (rest.size() > MOST_OF_VALUE) return VAR_ERR_OUT_OF_MEMORY;
    value = rest;
    DMSG(100, "v=%s\n", value.c_str());
    return VAR_OK;
}

// --- Hooks ----------------------------------------------------------------------------------------------------------

var_rc_t lookup_var(var_t*, void* context, const char* name, int name_length, int increment, int index,
                    const char** value, int* length, int* capacity) {
    auto* jcr = static_cast<DirJcr*>(context);
    std::string variable(name, static_cast<size_t>(name_length));
    std::string found;
    if (!lookup_built_in(jcr, variable, found)) {
        var_rc_t result = lookup_counter_var(jcr, variable, increment != 0, index, found);
        if (result == VAR_ERR_UNDEFINED_VARIABLE) result = lookup_environment(variable, index, found);
        if (result != VAR_OK) return result;
    }
    *value = bstrdup(found.c_str());
    *length = static_cast<int>(found.size());
    *capacity = *length + 1;
    return VAR_OK;
}

var_rc_t operate_var(var_t*, void*, const char* name, int name_length, const char* argument, int argument_length,
                     const char* value, int value_length, const char**, int*, int*) {
    DMSG(100, "Enter operate_var\n");
    auto text = [](const char* start, int length) { return std::string(start, static_cast<size_t>(length)); };
    if (text(name, name_length) != "inc") return VAR_ERR_UNDEFINED_OPERATION;
    if (value_length > MOST_OF_VALUE) return VAR_ERR_OUT_OF_MEMORY;
    DMSG(100, "Arg=%s\n", text(argument, argument_length).c_str());
    DMSG(100, "Val=%s\n", text(value, value_length).c_str());
    return VAR_ERR_UNDEFINED_OPERATION;
}

bool expand(DirJcr* jcr, var_t* var, const char* input, POOLMEM** expanded) {
    auto failed = [&](const char* action, var_rc_t code) {
        if (code != VAR_OK) Jmsg(jcr, M_ERROR, 0, "%s: ERR=%s\n", action, var_strerror(var, code));
        return code != VAR_OK;
    };
    if (failed("Cannot set var callback", var_config(var, VAR_SET_VALUE_CALLBACK, lookup_var, jcr)) ||
        failed("Cannot set var operate", var_config(var, VAR_SET_OPERATION_CALLBACK, operate_var, jcr))) {
        return false;
    }
    int length = static_cast<int>(strlen(input));
    std::string text(static_cast<size_t>(length) + 1, '\0'); // the input may be a resource's own text
    if (failed("Cannot unescape string", var_unescape(var, input, length, text.data(), length + 1, 0))) return false;
    char* output = nullptr;
    var_rc_t code = var_expand(var, text.c_str(), static_cast<int>(strlen(text.c_str())), &output, nullptr, 1);
    if (code != VAR_OK) {
        Jmsg(jcr, M_ERROR, 0, "Cannot expand expression \"%s\": ERR=%s\n", input, var_strerror(var, code));
        return false;
    }
    int output_length = static_cast<int>(strlen(output));
    bool good =
        !failed("Cannot unescape string", var_unescape(var, output, output_length, output, output_length + 1, 1));
    if (good) pm_strcpy(expanded, output);
    bfree(output);
    return good;
}

} // namespace

int variable_expansion(DirJcr* jcr, const char* input, POOLMEM** expanded) {
    var_t* var;
    if (var_rc_t code = var_create(&var)) {
        Jmsg(jcr, M_ERROR, 0, "Cannot create var context: ERR=%s\n", var_strerror(nullptr, code));
        return false;
    }
    bool good = expand(jcr, var, input, expanded);
    if (var_rc_t code = var_destroy(var)) {
        Jmsg(jcr, M_ERROR, 0, "Cannot destroy var context: ERR=%s\n", var_strerror(nullptr, code));
    }
    return good;
}
