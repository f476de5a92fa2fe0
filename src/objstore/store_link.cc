// Asks a store for single objects and parts, again after a passing failure.
#include "objstore/store_link.h"

#include <cstdarg>
#include <cstdio>

// --- Lines about requests -------------------------------------------------------------------------------------------

static void write_line(const ObjectPlace& place, const char* operation, const std::string& index,
                       const std::string& name, const char* format, va_list arguments) {
    // The formatted text is cut at 999 characters plus its NUL. Bucket and object names are joined
    // outside this buffer, so they stay whole.
    char text[1000];
    vsnprintf(text, sizeof text, format, arguments);
    place.log->write(std::string(place.device_class) + "::" + operation + "(bucket_name = " + place.bucket +
                     ",jobid = " + std::to_string(place.JobId) + "," + index + "object_name = " + name + text);
}

void ObjectPlace::say(const char* operation, const char* format, ...) const {
    if (!log || !log->is_wanted()) return;
    va_list arguments;
    va_start(arguments, format);
    write_line(*this, operation, "", name, format, arguments);
    va_end(arguments);
}

void ObjectPlace::say_of(const char* operation, size_t index, const std::string& name, const char* format, ...) const {
    if (!log || !log->is_wanted()) return;
    va_list arguments;
    va_start(arguments, format);
    // The index text brings its own comma, so an index of 3 puts "index = 3," before the object
    // name, while say() passes an empty text here.
    write_line(*this, operation, "index = " + std::to_string(index) + ",", name, format, arguments);
    va_end(arguments);
}

// --- Further tries --------------------------------------------------------------------------------------------------

std::string reason_of(const HttpStatus& status) {
    const std::string& text = status.getErrorMsg().empty() ? status.getErrorCode() : status.getErrorMsg();
    return text.empty() ? "unknown error" : text;
}

// The number of the HTTP status wins. Without one, the error code's text is read as a number:
// status 0 with code "404" gives 404, and a code that begins with a word gives 0.
static int code_of(const HttpStatus& status) {
    return status.getStatusCode() ? status.getStatusCode() : atoi(status.getErrorCode().c_str());
}

bool is_missing(const HttpStatus& status) {
    return code_of(status) == 404;
}

// The store understood the request and won't have it.
static bool is_refused(const HttpStatus& status) {
    const int code = code_of(status);
    const std::string words = status.getErrorCode() + status.getErrorMsg();
    // 408 and 429 lie in the 400s but may pass with time, so they don't count as a refusal, and
    // neither does a reply whose words tell of passing trouble or damage.
    return code >= 400 && code < 500 && code != 408 && code != 429 && !names_passing_trouble(words) &&
           !names_damage(words);
}

bool concerns_object(const HttpStatus& status) {
    return is_refused(status) || code_of(status) == WRONG_RANGE;
}

bool is_store_away(const HttpStatus& status) {
    const int code = code_of(status);
    // 501 is left out of the 500s because a store that doesn't implement a request won't do so
    // after a wait.
    return code == NO_CONNECTION || code == BROKEN_OFF || (code >= 500 && code != 501) || code == 429 ||
           names_passing_trouble(status.getErrorCode() + status.getErrorMsg());
}

// With `tries` = 3, failures 1 and 2 each lead to a short wait. From failure 3 on, only a store
// that is away gets further requests, each after wait_for_store.
bool persist(const StoreLink& link, int tries, HttpStatus& status, const std::function<bool()>& request,
             const std::function<void(int number)>& failed) {
    const StopCheck is_stopped = [&link] { return link.is_stopped(); };
    AskingJob& job = *link.job;
    std::chrono::steady_clock::time_point first_failure;
    for (int number = 1;; number++) {
        // Emptied before each try, as a reply replaces only what it names and an earlier message
        // could otherwise decide about this failure.
        status = {};
        if (request()) {
            job.is_away = false;
            return true;
        }
        if (number == 1) first_failure = std::chrono::steady_clock::now();
        if (failed) failed(number);
        // Stands after `failed`, so that a refusal is reported too.
        if (is_refused(status) || job.is_away) return false;
        if (number < tries) {
            if (!wait_for_try(number + 1, is_stopped)) return false;
            continue;
        }
        if (!is_store_away(status)) return false;
        // An earlier request of this job has already waited in vain. This one gives up at once and
        // marks the store as away, which leaves later requests a single try until one succeeds.
        if (job.has_waited) {
            job.is_away = true;
            return false;
        }
        // Holds at most once per request, because `number` grows past `tries` during the long
        // wait. Requests on other threads stay silent.
        if (number == tries && job.waits && job.thread == std::this_thread::get_id()) job.waits(reason_of(status));
        if (wait_for_store(first_failure, is_stopped)) continue;
        // A wait cut short by a stop proves nothing about the store, so it doesn't use up the
        // job's one long wait.
        if (!is_stopped()) job.has_waited = true;
        return false;
    }
}
