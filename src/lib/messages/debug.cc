// Debug and print lines: the level and its tags, the prefix, the trace file.
#include <strings.h>
#include <sys/time.h>
#include <unistd.h>

#include <atomic>
#include <cctype>
#include <cstring>
#include <ctime>

#include "lib/core/times.h"
#include "lib/job/jcr.h"
#include "lib/messages/msgfile.h"
#include "lib/messages/report.h"

// Formats debug and print lines and sends them to the trace file or to standard output. The debug
// and print functions build a line in a local buffer and hand it to pt_out, which uses the trace
// file while tracing is on and standard output otherwise; t_msg_unchecked goes straight to the
// trace file. One mutex covers opening, writing, emptying and closing that file. The rest changes
// the settings, among them a parser that turns a list of tag names into bits of a level.
std::atomic<int64> debug_level{0};
uint32_t debug_flags = 0;
bool dbg_timestamp = false;
bool dbg_clock_field = false;

static std::atomic<bool> trace = false;
static FILE* trace_fd = nullptr; // guarded by trace_mutex, which is held while a line is written
static pthread_mutex_t trace_mutex = PTHREAD_MUTEX_INITIALIZER;
static std::atomic<int> hangup = 0;

// The entry with the null name ends the table: debug_find_tag walks until it meets it, so new tags
// go above it.
const debugtags debug_tags[] = {
    {"lock", DT_LOCK, "Debug lock information"},
    {"network", DT_NETWORK, "Debug network information"},
    {"plugin", DT_PLUGIN, "Debug plugin information"},
    {"volume", DT_VOLUME, "Debug volume information"},
    {"sql", DT_SQL, "Debug SQL queries"},
    {"bvfs", DT_BVFS, "Debug BVFS queries"},
    {"memory", DT_MEMORY, "Debug memory allocation"},
    {"scheduler", DT_SCHEDULER, "Debug scheduler information"},
    {"protocol", DT_PROTOCOL, "Debug protocol information"},
    {"all", DT_ALL, "Debug all information"},
    {nullptr, 0, nullptr},
};

// --- Output ---------------------------------------------------------------------------------------------------------

// Writes to the trace file, which is opened on first use. False when it can't be.
static bool write_trace(const char* text) {
    // Held from the check to the flush, so that close_trace can't close the stream in between and
    // lines of two threads don't mix.
    MutexGuard guard(trace_mutex);
    if (!trace_fd) {
        char name[200];
        bsnprintf(name, sizeof(name), "%s/%s.trace", working_directory ? working_directory : ".", my_name);
        trace_fd = open_message_file(name, "a+", 0640);
        if (!trace_fd) return false;
    }
    fputs(text, trace_fd);
    fflush(trace_fd);
    return true;
}

static void pt_out(const char* text) {
    if (trace) {
        if (write_trace(text)) return;
        // Without a trace file this line and those after it go to standard output, until set_trace
        // turns tracing on again.
        trace = false;
    }
    fputs(text, stdout);
    fflush(stdout);
}

// "name: lib/file.cc:12-JobId ", with the wall clock behind the name in the director. Returns its length.
static int write_prefix(char* buffer, int size, const char* file, int line) {
    if (!dbg_clock_field) {
        return bsnprintf(buffer, size, "%s: %s:%d-%u ", my_name, get_basename(file), line, get_jobid_from_tsd());
    }
    timeval now;
    gettimeofday(&now, nullptr);
    tm local;
    localtime_r(&now.tv_sec, &local);
    // Microseconds are cut to milliseconds: 45678 becomes 45 and prints as ".045".
    return bsnprintf(buffer, size, "%s: [%02u:%02u:%02u.%03u] %s:%d-%u ", my_name, local.tm_hour, local.tm_min,
                     local.tm_sec, static_cast<uint32_t>(now.tv_usec / 1000), get_basename(file), line,
                     get_jobid_from_tsd());
}

static constexpr int MAX_LINE = 5000;

void d_msg_unchecked(const char* file, int line, int64 level, const char* format, ...) {
    if (!debug_wanted(level)) return;
    if (dbg_timestamp) {
        // One byte more than bstrftimes may fill, for the blank that strcat adds.
        char stamp[MAX_TIME_LENGTH + 1];
        bstrftimes(stamp, MAX_TIME_LENGTH, time(nullptr));
        strcat(stamp, " ");
        pt_out(stamp);
    }
    char text[MAX_LINE];
    // A negative level gives a line without prefix. Otherwise the message starts on the prefix's
    // final null and gets what is left of the buffer: after 30 characters, 4970 bytes.
    int length = level < 0 ? 0 : write_prefix(text, sizeof(text), file, line);
    va_list arguments;
    va_start(arguments, format);
    bvsnprintf(text + length, MAX_LINE - length, format, arguments);
    va_end(arguments);
    pt_out(text);
}

// Prints whatever the debug level is; `level` only decides about the prefix.
void p_msg_unchecked(const char* file, int line, int level, const char* format, ...) {
    char text[MAX_LINE];
    int length = level < 0 ? 0 : write_prefix(text, sizeof(text), file, line);
    va_list arguments;
    va_start(arguments, format);
    bvsnprintf(text + length, MAX_LINE - length, format, arguments);
    va_end(arguments);
    pt_out(text);
}

// Writes to the trace file even while tracing is off, and opens it if need be. If that fails, the
// line is dropped.
void t_msg_unchecked(const char* file, int line, int64 level, const char* format, ...) {
    if (!debug_wanted(level)) return;
    char text[MAX_LINE];
    int length = level < 0 ? 0 : bsnprintf(text, sizeof(text), "%s: %s:%d ", my_name, get_basename(file), line);
    va_list arguments;
    va_start(arguments, format);
    bvsnprintf(text + length, MAX_LINE - length, format, arguments);
    va_end(arguments);
    write_trace(text);
}

// --- Settings -------------------------------------------------------------------------------------------------------

void set_trace(int value) {
    if (value > 0) {
        trace = true;
    } else if (value == 0) {
        close_trace();
    }
}

bool get_trace() {
    return trace;
}

void close_trace() {
    trace = false;
    MutexGuard guard(trace_mutex);
    if (trace_fd) fclose(trace_fd);
    // Null makes write_trace open the file again for the next line; it appends, so older lines
    // stay.
    trace_fd = nullptr;
}

void set_hangup(int value) {
    hangup = value;
}
int get_hangup() {
    return hangup;
}

static void empty_trace() {
    MutexGuard guard(trace_mutex);
    // With tracing off or no open file there is nothing to do, and fileno never sees a null
    // stream.
    const bool emptied = !trace || !trace_fd || ftruncate(fileno(trace_fd), 0) == 0;
    // The debug line below may itself go to the trace file and would wait forever for this mutex.
    guard.unlock();
    if (!emptied) {
        berrno be;
        DMSG(0, "Can't empty the trace file. ERR=%s\n", be.bstrerror());
    }
}

// Letters work from left to right: "l0p" leaves only 2. '0' doesn't touch the timestamp setting.
void set_debug_flags(const char* letters) {
    for (; *letters; letters++) {
        switch (*letters) {
        case '0': debug_flags = 0; break;
        case 'l': debug_flags |= 1; break;
        case 'p': debug_flags |= 2; break;
        case 't': dbg_timestamp = true; break;
        case 'T': dbg_timestamp = false; break;
        case 'c': empty_trace(); break;
        case 'd':
        case 'i': break;
        default: DMSG(0, "Unknown debug flag %c\n", *letters);
        }
    }
}

// Ignores case. An empty name counts as known and changes nothing, which lets debug_parse_tags
// accept separators side by side; an unknown one leaves the level alone.
bool debug_find_tag(const char* name, bool add, int64* level) {
    DMSG(8, "add=%d tag=%s level=%lld\n", add, name, *level);
    if (!*name) return true;
    for (const debugtags* tag = debug_tags; tag->tag; tag++) {
        if (strcasecmp(tag->tag, name) == 0) {
            *level = add ? *level | tag->bit : *level & ~tag->bit;
            return true;
        }
    }
    return false;
}

// For "sql,-bvfs" the comma adds sql, the minus applies an empty name and switches to removing,
// and the end removes bvfs. Unknown names give false, yet the known ones still take effect.
bool debug_parse_tags(const char* text, int64* level) {
    if (!text) {
        DMSG(100, "No options for tags\n");
        return false;
    }
    // Works on a copy, so an invalid character leaves the caller's level as it was.
    int64 result = *level;
    bool all_known = true;
    bool add = true;
    char name[256];
    size_t length = 0;
    auto apply = [&] {
        name[length] = 0;
        length = 0;
        all_known &= debug_find_tag(name, add, &result);
    };
    for (; *text; text++) {
        // Digits and blanks are invalid, and so is the 256th letter of a name, as the last byte is
        // kept for the null.
        if (isalpha(static_cast<unsigned char>(*text)) && length < sizeof(name) - 1) {
            name[length++] = *text;
        } else if (*text == ',' || *text == '+') {
            apply();
            add = true;
        } else if (*text == '-' || *text == '!') {
            // The name before the sign is applied first, still with the old direction; the sign
            // counts for the name after it.
            apply();
            add = false;
        } else {
            DMSG(8, "invalid %c\n", *text);
            return false;
        }
    }
    // No separator follows the last name.
    apply();
    *level = result;
    return all_known;
}
