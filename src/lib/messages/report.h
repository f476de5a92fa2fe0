// How every part of the system reports: job messages, daemon messages, debug lines, formatting into pooled buffers,
// and the process-wide settings behind them. Delivery to files, mail, the director or the catalog is lib/messages/deliver.h.
//
// Every format is checked against its arguments when it is compiled (lib/text/format.h): "%s" takes a `const char*`, "%d"
// and "%ld" take 32 bits, "%lld" takes 64. A format that is only known at run time is passed as runtime_format(text).
#pragma once

#include <atomic>
#include <cstdarg>
#include <cstdio>

#include "lib/core/memory.h"
#include "lib/core/pool.h"
#include "lib/core/types.h"
#include "lib/text/format.h"

// --- Job messages ---------------------------------------------------------------------------------------------------

// The unchecked forms under the calls below; nobody else needs them.
void jmsg_unchecked(JCR* jcr, int type, utime_t mtime, const char* format, ...);
void qmsg_unchecked(JCR* jcr, int type, utime_t mtime, const char* format, ...);
void j_msg_unchecked(const char* file, int line, JCR* jcr, int type, utime_t mtime, const char* format, ...);
void q_msg_unchecked(const char* file, int line, JCR* jcr, int type, utime_t mtime, const char* format, ...);
void e_msg_unchecked(const char* file, int line, int type, int level, const char* format, ...);
void d_msg_unchecked(const char* file, int line, int64 level, const char* format, ...);
void t_msg_unchecked(const char* file, int line, int64 level, const char* format, ...);
void p_msg_unchecked(const char* file, int line, int level, const char* format, ...);
int mmsg_unchecked(POOLMEM** buffer, const char* format, ...);
int vmmsg_unchecked(POOLMEM** buffer, const char* format, va_list arguments); // also for functions that take a format
int m_msg_unchecked(const char* file, int line, POOLMEM** buffer, const char* format, ...);

// Delivers a message of the job now, after those that wait in its queue. `jcr` may be null: then it is a message of
// the calling thread's job, or of the daemon. `mtime` is the time shown (0: now, 1: none). M_FATAL sets the job's
// status to 'f'; M_ABORT and M_ERROR_TERM don't return. On the watchdog thread the message is queued instead.
// Takes the delivery locks: never call it while holding a lock of the pools, the job chain or a catalog result.
template<class... A>
void Jmsg(JCR* jcr, int type, utime_t mtime, checked_format<A...> format, A... args) {
    jmsg_unchecked(jcr, type, mtime, format.text, args...);
}

// Queues a message on the job: it counts now, and is delivered with the next Jmsg or at the job's end. Safe under any lock
// but the job's queue mutex; the call for row handlers, spool readers, and threads that serve another thread's job.
template<class... A>
void Qmsg(JCR* jcr, int type, utime_t mtime, checked_format<A...> format, A... args) {
    qmsg_unchecked(jcr, type, mtime, format.text, args...);
}

// Jmsg and Qmsg with "file:line " in front of the text: JMSG_HERE(jcr, type, mtime, format, ...).
template<class... A>
void j_msg(const char* file, int line, JCR* jcr, int type, utime_t mtime, checked_format<A...> format, A... args) {
    j_msg_unchecked(file, line, jcr, type, mtime, format.text, args...);
}
template<class... A>
void q_msg(const char* file, int line, JCR* jcr, int type, utime_t mtime, checked_format<A...> format, A... args) {
    q_msg_unchecked(file, line, jcr, type, mtime, format.text, args...);
}
#define JMSG_HERE(...) j_msg(__FILE__, __LINE__, __VA_ARGS__)
#define QMSG_HERE(...) q_msg(__FILE__, __LINE__, __VA_ARGS__)

// Delivers the messages queued on the job. Called by Jmsg, and at the job's end. Does nothing on the watchdog thread, and
// while another thread delivers them.
void dequeue_messages(JCR* jcr);

// Whether any destination takes this type of the job's (or with null the daemon's) messages. Ask before building a text
// for every file.
bool message_wanted(JCR* jcr, int type);

// --- Daemon messages ------------------------------------------------------------------------------------------------

// A message of the daemon itself, with the place in the source: EMSG(type, level, format, ...). Level -1 leaves the
// place out of fatal and error messages. M_ABORT and M_ERROR_TERM don't return.
template<class... A>
void e_msg(const char* file, int line, int type, int level, checked_format<A...> format, A... args) {
    e_msg_unchecked(file, line, type, level, format.text, args...);
}
#define EMSG(type, level, ...) e_msg(__FILE__, __LINE__, type, level, __VA_ARGS__)

// --- Debug lines ----------------------------------------------------------------------------------------------------

// Tag bits of a debug level. A tagged line is written only when its tag is switched on as well.
inline constexpr int64 DT_LOCK = 0x40000000;
inline constexpr int64 DT_NETWORK = 0x20000000;
inline constexpr int64 DT_PLUGIN = 0x10000000;
inline constexpr int64 DT_VOLUME = 0x08000000;
inline constexpr int64 DT_SQL = 0x04000000;
inline constexpr int64 DT_BVFS = 0x02000000;
inline constexpr int64 DT_MEMORY = 0x01000000;
inline constexpr int64 DT_SCHEDULER = 0x00800000;
inline constexpr int64 DT_PROTOCOL = 0x00400000;
inline constexpr int64 DT_ALL = 0x7FFF0000;

struct debugtags {
    const char* tag;
    int64 bit;
    const char* help;
};
extern const debugtags debug_tags[]; // ends with a null tag

extern std::atomic<int64> debug_level; // tag bits and numeric level in one value; any thread may change it

// The one test of a debug level, cheap enough for the hottest loops.
inline bool debug_wanted(int64 level) {
    int64 current = debug_level.load(std::memory_order_relaxed);
    if (__builtin_expect(current <= 0, 1)) return false;
    if (level < 0) level = -level;
    int64 tags = level & DT_ALL;
    return (level & ~DT_ALL) <= (current & ~DT_ALL) && (tags == 0 || (tags & current) != 0);
}

template<class... A>
void d_msg(const char* file, int line, int64 level, checked_format<A...> format, A... args) {
    d_msg_unchecked(file, line, level, format.text, args...);
}
template<class... A>
void t_msg(const char* file, int line, int64 level, checked_format<A...> format, A... args) {
    t_msg_unchecked(file, line, level, format.text, args...);
}
template<class... A>
void p_msg(const char* file, int line, int level, checked_format<A...> format, A... args) {
    p_msg_unchecked(file, line, level, format.text, args...);
}

// DMSG(level, format, ...): a debug line; its arguments are evaluated only when it is wanted. A negative level leaves
// out the prefix. TMSG writes to the trace file alone, PMSG always and without a level test.
#define DMSG(level, ...)                                                                                               \
    do {                                                                                                               \
        if (debug_wanted(level)) {                                                                                     \
            d_msg(__FILE__, __LINE__, level, __VA_ARGS__);                                                             \
        }                                                                                                              \
    } while (0)
#define TMSG(level, ...)                                                                                               \
    do {                                                                                                               \
        if (debug_wanted(level)) {                                                                                     \
            t_msg(__FILE__, __LINE__, level, __VA_ARGS__);                                                             \
        }                                                                                                              \
    } while (0)
#define PMSG(level, ...) p_msg(__FILE__, __LINE__, level, __VA_ARGS__)

// --- Formatting into pooled buffers ---------------------------------------------------------------------------------

// Formats into the buffer and grows it as needed; returns the length of the text. The buffer may move: pass it by
// reference and use the new value. The buffer must not be one of the arguments.
template<class... A>
int Mmsg(POOLMEM*& buffer, checked_format<A...> format, A... args) {
    return mmsg_unchecked(&buffer, format.text, args...);
}
template<class... A>
int Mmsg(POOLMEM** buffer, checked_format<A...> format, A... args) {
    return mmsg_unchecked(buffer, format.text, args...);
}
template<class... A>
int Mmsg(POOL_MEM& buffer, checked_format<A...> format, A... args) {
    return mmsg_unchecked(buffer.addr(), format.text, args...);
}

// Mmsg with "file:line " in front; returns the length of the text after it. MMSG_HERE(buffer, format, ...).
template<class... A>
int m_msg(const char* file, int line, POOLMEM*& buffer, checked_format<A...> format, A... args) {
    return m_msg_unchecked(file, line, &buffer, format.text, args...);
}
template<class... A>
int m_msg(const char* file, int line, POOLMEM** buffer, checked_format<A...> format, A... args) {
    return m_msg_unchecked(file, line, buffer, format.text, args...);
}
#define MMSG_HERE(...) m_msg(__FILE__, __LINE__, __VA_ARGS__)

// --- Assertions and locks -------------------------------------------------------------------------------------------

// Reports "Failed ASSERT: ..." and ends the process abnormally, so that a traceback is written.
[[noreturn]] void assertion_failed(const char* file, int line, const char* condition);
#define ASSERT(condition)                                                                                              \
    do {                                                                                                               \
        if (__builtin_expect(!(condition), 0)) {                                                                       \
            assertion_failed(__FILE__, __LINE__, #condition);                                                          \
        }                                                                                                              \
    } while (0)

// Lock and unlock a mutex. A failure is an abort message. Every module takes its mutexes through these two, or
// through the guard below, which also releases on every way out.
void lmgr_p(pthread_mutex_t* mutex);
void lmgr_v(pthread_mutex_t* mutex);
void dbg_print_lock(FILE* stream);

class MutexGuard {
public:
    explicit MutexGuard(pthread_mutex_t& mutex) : mutex_(&mutex) { lmgr_p(mutex_); }
    ~MutexGuard() { unlock(); }
    MutexGuard(const MutexGuard&) = delete;
    MutexGuard& operator=(const MutexGuard&) = delete;

    // Releases early; the destructor then does nothing.
    void unlock() {
        if (mutex_) {
            lmgr_v(mutex_);
            mutex_ = nullptr;
        }
    }

private:
    pthread_mutex_t* mutex_;
};

// --- Identity and settings ------------------------------------------------------------------------------------------

extern char my_name[30]; // the daemon's name, first word of its messages
extern char host_name[50];
extern char* exepath;                 // folder of the running program, with its final '/'
extern char* exename;                 // its file name
extern const char* working_directory; // set by set_working_directory (lib/job/jobtext.h); owned by the configuration
extern uint32_t debug_flags;
extern bool dbg_timestamp;   // date and time in front of each debug line
extern bool dbg_clock_field; // the director's wall-clock stamp in the prefix of debug lines
extern bool prt_kaboom;      // option -m: the crash handler prints the traceback
extern int verbose;
extern utime_t daemon_start_time;
extern char* assert_msg;
extern char fail_time[30];
extern const char version[], dist_name[], host_os[], distname[], distver[];

// Names the daemon; with the program's arguments also finds its folder and file name. Called before anything else.
void my_name_is(int argc, char* argv[], const char* name);

// Letters of the debug command: 0, l, p, t, T, c, d, i.
void set_debug_flags(const char* letters);

// Adds or removes the tags named in "a,b,-c" to or from `level`. False when a name is unknown (the known ones still
// apply) or the text is malformed (then `level` is unchanged).
bool debug_parse_tags(const char* text, int64* level);
bool debug_find_tag(const char* name, bool add, int64* level);

void set_trace(int value); // below 0: no change; above 0: debug output goes to the trace file; 0: it stops
bool get_trace();
void set_hangup(int value);
int get_hangup();
void set_assert_msg(const char* file, int line, const char* text);

// The end of a daemon; term_msg calls both.
void close_trace();
void forget_program_path();

// The last folder and the file name of a path ("lib/messages/report.cc"); points into `path`.
const char* get_basename(const char* path);

int generate_daemon_event(JCR* jcr, const char* event);
void initFtslog();

// --- Error numbers --------------------------------------------------------------------------------------------------

// Marker bits of a child's status as lib/process/child.h returns it.
inline constexpr int b_errno_exit = 0x10000000;   // exited; the low bits are its exit code
inline constexpr int b_errno_signal = 0x08000000; // killed; the low bits are the signal

// An error number with its text. Construct it before anything else can change `errno`.
class berrno : public SMARTALLOC {
public:
    explicit berrno(int pool = PM_EMSG);
    ~berrno();
    berrno(const berrno&) = delete;
    berrno& operator=(const berrno&) = delete;

    const char* bstrerror();           // text of the number kept; valid while this object lives
    const char* bstrerror(int number); // keeps `number`, then as above
    void set_errno(int number) { m_berrno = number; }
    int code(int number) const { return number & ~(b_errno_exit | b_errno_signal); }
    void format_win32_message() {}

private:
    POOLMEM* m_buf;
    int m_berrno;
};
