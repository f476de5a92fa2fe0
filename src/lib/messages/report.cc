// The message calls: they choose the prefix, note the effect on the job, and hand the finished text to lib/messages/deliver.h.
#include "lib/messages/report.h"

#include <libintl.h>
#include <syslog.h>

#include <csignal>
#include <cstdlib>
#include <cstring>
#include <ctime>

#include "lib/core/timers.h"
#include "lib/job/jcr.h"
#include "lib/messages/deliver.h"
#include "lib/net/socket.h"

static constexpr int MAX_MESSAGE = 5000;

static const char* translated(const char* format) {
    return *format ? gettext(format) : format;
}

// --- Ending the process ---------------------------------------------------------------------------------------------

static bool ends_process(int type) {
    return type == M_ABORT || type == M_ERROR_TERM;
}

// By a fault signal, so that the crash handler writes a traceback.
[[noreturn]] static void end_abnormally() {
    fflush(stdout);
    raise(SIGSEGV);
    abort();
}

void assertion_failed(const char* file, int line, const char* condition) {
    e_msg(file, line, M_ERROR, 0, "Failed ASSERT: %s\n", condition);
    p_msg(file, line, 0, "Failed ASSERT: %s\n", condition);
    end_abnormally();
}

// --- Formatting into pooled buffers ---------------------------------------------------------------------------------

// Formats behind the first `offset` bytes and grows the buffer until everything fits; returns the length of the part.
static int format_behind(POOLMEM** buffer, int offset, const char* format, va_list arguments) {
    for (;;) {
        int room = sizeof_pool_memory(*buffer) - offset;
        if (room > 0) {
            va_list again;
            va_copy(again, arguments);
            int length = bvsnprintf(*buffer + offset, room, format, again);
            va_end(again);
            if (length < room) return length;
        }
        *buffer = realloc_pool_memory(*buffer, offset + (room > 0 ? room + room / 2 : 0) + 64);
    }
}

int vmmsg_unchecked(POOLMEM** buffer, const char* format, va_list arguments) {
    return format_behind(buffer, 0, format, arguments);
}

int mmsg_unchecked(POOLMEM** buffer, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    int length = vmmsg_unchecked(buffer, format, arguments);
    va_end(arguments);
    return length;
}

static int format_with_place(POOLMEM** buffer, const char* file, int line, const char* format, va_list arguments) {
    int place = Mmsg(buffer, "%s:%d ", get_basename(file), line);
    return format_behind(buffer, place, format, arguments);
}

int m_msg_unchecked(const char* file, int line, POOLMEM** buffer, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    int length = format_with_place(buffer, file, line, format, arguments);
    va_end(arguments);
    return length;
}

// --- Job messages ---------------------------------------------------------------------------------------------------

// The job whose queue this thread is delivering: what that delivery itself queues must not come back into it.
static thread_local const JCR* delivering = nullptr;

// Sends a text as it is on the record's director connection, and leaves the line that was received there in its place.
// The text is cut to the size of that buffer.
static void send_to_console(JCR* jcr, const char* format, va_list arguments) {
    BSOCK* director = jcr->dir_bsock;
    int size = sizeof_pool_memory(director->msg);
    POOL_MEM text(PM_BSOCK);
    int length = bvsnprintf(text.check_size(size), size, format, arguments);
    director->send_data(text.c_str(), length < size ? length : size - 1);
}

// The texts of a record that serves a console go there as they are.
static bool is_console_record(const JCR* jcr) {
    return jcr->JobId == 0 && jcr->dir_bsock;
}

// What a message of this type does to its job, whether or not anybody reads it. Any thread may call it, under any lock but
// the watches' own.
static void note_on_job(JCR* jcr, int type) {
    switch (type) {
    case M_FATAL:
        jcr->setJobStatus(JS_FATAL_ERROR);
        if (jcr->JobErrors == 0) jcr->JobErrors = 1;
        break;
    case M_ERROR: ++jcr->JobErrors; break;
    case M_WARNING: ++jcr->JobWarnings; break;
    default: break;
    }
}

static int job_prefix(char* buffer, int size, int type, uint32_t JobId) {
    switch (type) {
    case M_ABORT: return bsnprintf(buffer, size, runtime_format(gettext("%s ABORTING due to ERROR\n")), my_name);
    case M_ERROR_TERM: return bsnprintf(buffer, size, runtime_format(gettext("%s ERROR TERMINATION\n")), my_name);
    case M_FATAL: return bsnprintf(buffer, size, runtime_format(gettext("%s JobId %u: Fatal error: ")), my_name, JobId);
    case M_ERROR: return bsnprintf(buffer, size, runtime_format(gettext("%s JobId %u: Error: ")), my_name, JobId);
    case M_WARNING: return bsnprintf(buffer, size, runtime_format(gettext("%s JobId %u: Warning: ")), my_name, JobId);
    case M_SECURITY:
        return bsnprintf(buffer, size, runtime_format(gettext("%s JobId %u: Security violation: ")), my_name, JobId);
    default: return bsnprintf(buffer, size, "%s JobId %u: ", my_name, JobId);
    }
}

static bool counts_on_job(int type) {
    return type == M_FATAL || type == M_ERROR || type == M_WARNING;
}

static void queue_message(JCR* jcr, int type, const char* format, va_list arguments);

// `is_noted`: the job knows of it already, since it was queued.
static void job_message(JCR* jcr, int type, utime_t mtime, bool is_noted, const char* format, va_list arguments) {
    if (!ends_process(type)) {
        if (jcr && jcr->stop_scripts) return;
        if (jcr && is_console_record(jcr)) {
            send_to_console(jcr, translated(format), arguments);
            return;
        }
        // Some types come with every file, and mostly nobody wants them.
        if (!counts_on_job(type) && !message_wanted(jcr ? jcr : get_jcr_from_tsd(), type)) return;
        if (is_watchdog()) {
            queue_message(jcr, type, format, arguments);
            return;
        }
    }
    DMSG(850, "Enter Jmsg type=%d\n", type);
    if (!jcr) jcr = get_jcr_from_tsd();
    if (jcr) {
        dequeue_messages(jcr);
        if (!is_noted) note_on_job(jcr, type);
    }
    if (!message_wanted(jcr, type)) return;

    char text[MAX_MESSAGE];
    int length = job_prefix(text, sizeof(text), type, jcr ? jcr->JobId.get() : 0);
    bvsnprintf(text + length, MAX_MESSAGE - length, translated(format), arguments);
    dispatch_message(jcr, type, mtime, text);

    if (type == M_ABORT) {
        puts("Dozuze forced SEG FAULT to obtain traceback.");
        syslog(LOG_DAEMON | LOG_ERR, "Dozuze forced SEG FAULT to obtain traceback.\n");
        end_abnormally();
    }
    if (type == M_ERROR_TERM) exit(1);
}

void jmsg_unchecked(JCR* jcr, int type, utime_t mtime, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    job_message(jcr, type, mtime, false, format, arguments);
    va_end(arguments);
}

void j_msg_unchecked(const char* file, int line, JCR* jcr, int type, utime_t mtime, const char* format, ...) {
    POOL_MEM text(PM_EMSG);
    va_list arguments;
    va_start(arguments, format);
    format_with_place(text.addr(), file, line, translated(format), arguments);
    va_end(arguments);
    Jmsg(jcr, type, mtime, "%s", text.c_str());
}

// --- Queued messages ------------------------------------------------------------------------------------------------

struct MQUEUE_ITEM {
    dlink link;
    int type;
    utime_t mtime;
    char msg[1]; // the text, as long as it is
};

static void queue_message(JCR* jcr, int type, const char* format, va_list arguments) {
    POOL_MEM text(PM_EMSG);
    int length = vmmsg_unchecked(text.addr(), translated(format), arguments);
    if (!jcr) jcr = get_jcr_from_tsd();
    if (!jcr || !jcr->msg_queue || jcr == delivering) {
        syslog(LOG_DAEMON | LOG_ERR, "%s", text.c_str());
        return;
    }
    auto* item = static_cast<MQUEUE_ITEM*>(bmalloc(sizeof(MQUEUE_ITEM) + static_cast<size_t>(length)));
    item->type = type;
    item->mtime = time(nullptr);
    memcpy(item->msg, text.c_str(), static_cast<size_t>(length) + 1);
    // Now, since the job may end before its next message delivers this one.
    if (!jcr->stop_scripts && !is_console_record(jcr)) note_on_job(jcr, type);
    MutexGuard queue(jcr->msg_queue_mutex);
    jcr->msg_queue->append(item);
}

void qmsg_unchecked(JCR* jcr, int type, utime_t, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    queue_message(jcr, type, format, arguments);
    va_end(arguments);
}

void q_msg_unchecked(const char* file, int line, JCR* jcr, int type, utime_t mtime, const char* format, ...) {
    POOL_MEM text(PM_EMSG);
    va_list arguments;
    va_start(arguments, format);
    format_with_place(text.addr(), file, line, translated(format), arguments);
    va_end(arguments);
    Qmsg(jcr, type, mtime, "%s", text.c_str());
}

static void deliver_queued(JCR* jcr, int type, utime_t mtime, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    job_message(jcr, type, mtime, true, format, arguments);
    va_end(arguments);
}

// Delivers without the mutex: a stalled director would otherwise block everybody who queues. What arrives meanwhile
// waits for the next call, so that messages about the delivery itself can't keep it going.
void dequeue_messages(JCR* jcr) {
    if (!jcr->msg_queue || is_watchdog()) return;
    MutexGuard before(jcr->msg_queue_mutex);
    if (jcr->dequeuing_msgs || jcr->msg_queue->empty()) return;
    jcr->dequeuing_msgs = true;
    int count = jcr->msg_queue->size();
    before.unlock();

    const JCR* outer = delivering;
    delivering = jcr;
    for (; count > 0; count--) {
        MutexGuard queue(jcr->msg_queue_mutex);
        auto* item = static_cast<MQUEUE_ITEM*>(jcr->msg_queue->first());
        jcr->msg_queue->remove(item);
        queue.unlock();
        deliver_queued(jcr, item->type, item->mtime, "%s", item->msg);
        bfree(item);
    }
    delivering = outer;
    jcr->dequeuing_msgs = false;
}

// --- Daemon messages ------------------------------------------------------------------------------------------------

static int daemon_prefix(char* buffer, int size, const char* file, int line, int type, int level) {
    file = get_basename(file);
    switch (type) {
    case M_ABORT:
        return bsnprintf(buffer, size, runtime_format(gettext("%s: ABORTING due to ERROR in %s:%d\n")), my_name, file,
                         line);
    case M_ERROR_TERM:
        return bsnprintf(buffer, size, runtime_format(gettext("%s: ERROR TERMINATION at %s:%d\n")), my_name, file,
                         line);
    case M_FATAL:
        if (level == -1) return bsnprintf(buffer, size, runtime_format(gettext("%s: Fatal Error because: ")), my_name);
        return bsnprintf(buffer, size, runtime_format(gettext("%s: Fatal Error at %s:%d because:\n")), my_name, file,
                         line);
    case M_ERROR:
        if (level == -1) return bsnprintf(buffer, size, runtime_format(gettext("%s: ERROR: ")), my_name);
        return bsnprintf(buffer, size, runtime_format(gettext("%s: ERROR in %s:%d ")), my_name, file, line);
    case M_WARNING: return bsnprintf(buffer, size, runtime_format(gettext("%s: Warning: ")), my_name);
    case M_SECURITY: return bsnprintf(buffer, size, runtime_format(gettext("%s: Security violation: ")), my_name);
    default: return bsnprintf(buffer, size, "%s: ", my_name);
    }
}

void e_msg_unchecked(const char* file, int line, int type, int level, const char* format, ...) {
    if (!message_wanted(nullptr, type)) return;
    char text[MAX_MESSAGE];
    int length = daemon_prefix(text, sizeof(text), file, line, type, level);
    va_list arguments;
    va_start(arguments, format);
    bvsnprintf(text + length, MAX_MESSAGE - length, translated(format), arguments);
    va_end(arguments);
    dispatch_message(nullptr, type, 0, text);

    if (type == M_ABORT) end_abnormally();
    if (type == M_ERROR_TERM) exit(1);
}
