// Message resources: which exist, who uses them, and the delivery of one text to each destination that takes it. Mail
// is collected here and sent by lib/messages/mail.cc.
#include "lib/messages/deliver.h"

#include <sys/stat.h>
#include <syslog.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <string>
#include <vector>

#include "lib/core/system.h"
#include "lib/core/times.h"
#include "lib/messages/mail.h"
#include "lib/messages/msgfile.h"
#include "lib/messages/report.h"
#include "lib/net/socket.h"
#include "lib/process/starter.h"
#include "lib/text/numbers.h"

char con_fname[500];
FILE* con_fd = nullptr;
brwlock_t con_lock;
Shared<bool> console_msg_pending = false;
bool (*p_sql_query)(JCR* jcr, const char* statement) = nullptr;
bool (*p_sql_escape)(JCR* jcr, B_DB* db, char* output, const char* input, int length) = nullptr;

// --- Resources in use -----------------------------------------------------------------------------------------------

// Guards daemon_msgs, the jcr_msgs of all jobs while they change, and the state of every resource.
static pthread_mutex_t fides_mutex = PTHREAD_MUTEX_INITIALIZER;
static pthread_cond_t state_changed = PTHREAD_COND_INITIALIZER;

static MSGS* daemon_msgs = nullptr;
// Types that daemon_msgs takes, bit t for type t: read without the mutex.
static std::atomic<uint32_t> daemon_types = ~0u;

static void (*message_callback)(int type, const char* text) = nullptr;
static std::atomic<job_code_callback_t*> message_job_code_callback = nullptr;
char* catalog_db = nullptr;

void MSGS::lock() {
    lmgr_p(&fides_mutex);
}
void MSGS::unlock() {
    lmgr_v(&fides_mutex);
}

void MSGS::wait_not_in_use() {
    lock();
    while (m_in_use || m_closing) {
        pthread_cond_wait(&state_changed, &fides_mutex);
    }
}

bool MSGS::set_in_use() {
    MutexGuard state(fides_mutex);
    while (m_in_use && !m_closing) {
        pthread_cond_wait(&state_changed, &fides_mutex);
    }
    if (m_closing) return false;
    m_in_use = true;
    return true;
}

void MSGS::clear_in_use() {
    MutexGuard state(fides_mutex);
    m_in_use = false;
    pthread_cond_broadcast(&state_changed);
}

void MSGS::clear_closing() {
    MutexGuard state(fides_mutex);
    m_closing = false;
    pthread_cond_broadcast(&state_changed);
}

bool MSGS::is_closing() {
    MutexGuard state(fides_mutex);
    return m_closing;
}

static void close_destinations(MSGS* resource, JCR* jcr);

// The resource for a message, held so that a reload or the job's end can't free it meanwhile. Null before the first
// init_msg.
class ResourceInUse {
public:
    explicit ResourceInUse(const JCR* jcr) {
        MutexGuard state(fides_mutex);
        msgs_ = jcr && jcr->jcr_msgs ? jcr->jcr_msgs : daemon_msgs;
        if (msgs_) msgs_->m_users++;
    }
    ~ResourceInUse() {
        if (!msgs_) return;
        MutexGuard state(fides_mutex);
        bool last = --msgs_->m_users == 0 && msgs_->m_retired;
        state.unlock();
        if (last) {
            close_destinations(msgs_, nullptr);
            free_msgs_res(msgs_);
        }
    }
    ResourceInUse(const ResourceInUse&) = delete;
    ResourceInUse& operator=(const ResourceInUse&) = delete;
    MSGS* get() const { return msgs_; }

private:
    MSGS* msgs_;
};

// Closes and frees a resource that nobody can find any more: now, or by the last thread that still delivers through it.
static void retire(MSGS* resource, JCR* jcr) {
    if (!resource) return;
    MutexGuard state(fides_mutex);
    resource->m_retired = true;
    if (jcr && resource->m_job_status == 0) resource->m_job_status = jcr->getJobStatus(); // the last user may not know
    bool unused = resource->m_users == 0;
    state.unlock();
    if (unused) {
        close_destinations(resource, jcr);
        free_msgs_res(resource);
    }
}

bool message_wanted(JCR* jcr, int type) {
    if (type == M_ABORT || type == M_ERROR_TERM) return true;
    // A job's own resource lives as long as the record that the caller holds.
    if (jcr && jcr->jcr_msgs) return bit_is_set(type, jcr->jcr_msgs->send_msg);
    return (daemon_types & (1u << type)) != 0;
}

// --- Building resources ---------------------------------------------------------------------------------------------

static bool same_text(const char* a, const char* b) {
    return a && b ? strcmp(a, b) == 0 : a == b;
}
static const char* or_none(const char* text) {
    return text ? text : "*None*";
}

void add_msg_dest(MSGS* resource, int dest_code, int type, const char* where, const char* mail_command) {
    set_bit(type, resource->send_msg);
    for (DEST* d = resource->dest_chain; d; d = d->next) {
        if (d->dest_code == dest_code && same_text(d->where, where)) {
            DMSG(850, "Add to existing d=%p msgtype=%d destcode=%d where=%s\n", d, type, dest_code, or_none(where));
            set_bit(type, d->msg_types);
            return;
        }
    }
    auto* d = static_cast<DEST*>(bcalloc(1, sizeof(DEST)));
    d->next = resource->dest_chain;
    d->dest_code = dest_code;
    set_bit(type, d->msg_types);
    d->where = where ? bstrdup(where) : nullptr;
    d->mail_cmd = mail_command ? bstrdup(mail_command) : nullptr;
    resource->dest_chain = d;
    DMSG(850, "add new d=%p msgtype=%d destcode=%d where=%s mailcmd=%s\n", d, type, dest_code, or_none(where),
         or_none(mail_command));
}

void rem_msg_dest(MSGS* resource, int dest_code, int type, const char* where) {
    for (DEST* d = resource->dest_chain; d; d = d->next) {
        DMSG(850, "Remove_msg_dest d=%p where=%s\n", d, or_none(d->where));
        if (bit_is_set(type, d->msg_types) && d->dest_code == dest_code && same_text(d->where, where)) {
            DMSG(850, "Found for remove d=%p msgtype=%d destcode=%d\n", d, type, dest_code);
            clear_bit(type, d->msg_types);
            DMSG(850, "Return rem_msg_dest\n");
            return;
        }
    }
}

void free_msgs_res(MSGS* resource) {
    for (DEST* d = resource->dest_chain; d;) {
        DEST* next = d->next;
        bfree_and_null(d->where);
        bfree_and_null(d->mail_cmd);
        free_and_null_pool_memory(d->mail_filename);
        bfree(d);
        d = next;
    }
    bfree(resource);
}

// The copied chain runs the other way round: configured destinations stand newest first, a copy delivers in file order.
static MSGS* copy_resource(const MSGS* source) {
    auto* copy = static_cast<MSGS*>(bcalloc(1, sizeof(MSGS)));
    memcpy(copy->send_msg, source->send_msg, sizeof(copy->send_msg));
    for (const DEST* d = source->dest_chain; d; d = d->next) {
        auto* own = static_cast<DEST*>(bcalloc(1, sizeof(DEST)));
        own->next = copy->dest_chain;
        own->dest_code = d->dest_code;
        own->max_len = d->max_len;
        memcpy(own->msg_types, d->msg_types, sizeof(own->msg_types));
        own->where = d->where ? bstrdup(d->where) : nullptr;
        // It has none when the command stands below it in the resource.
        const char* command = d->dest_code == MD_OPERATOR ? source->operator_cmd : source->mail_cmd;
        if (d->mail_cmd) command = d->mail_cmd;
        own->mail_cmd = command ? bstrdup(command) : nullptr;
        copy->dest_chain = own;
    }
    return copy;
}

static bool has_destination(const MSGS* resource, int type) {
    const DEST* d = resource->dest_chain;
    while (d && !bit_is_set(type, d->msg_types)) d = d->next;
    return d;
}

static void replace_daemon_resource(MSGS* resource) {
    uint32_t types = 0;
    for (int type = M_ABORT; type < M_ALL; type++) {
        // `send_msg` keeps what a destination has given up, as in "all, !restored".
        types |= !resource || has_destination(resource, type) ? 1u << type : 0;
    }
    MutexGuard state(fides_mutex);
    MSGS* old = daemon_msgs;
    daemon_msgs = resource;
    daemon_types = types;
    state.unlock();
    retire(old, nullptr);
}

void init_msg(JCR* jcr, MSGS* resource, job_code_callback_t* callback) {
    if (!jcr && !resource) {
        init_last_jobs_list();
        set_jcr_in_tsd(NO_JCR_MARKER);
    }
    if (callback) message_job_code_callback = callback; // a reload, which has none, leaves the jobs' own
    open_standard_descriptors();

    if (!resource) {
        auto* first = static_cast<MSGS*>(bcalloc(1, sizeof(MSGS)));
        for (int type = M_ABORT; type < M_ALL; type++) {
            add_msg_dest(first, MD_STDOUT, type, nullptr, nullptr);
        }
        DMSG(40, "Create daemon global message resource %p\n", first);
        replace_daemon_resource(first);
        return;
    }
    MSGS* copy = copy_resource(resource);
    DMSG(250, "Copy message resource %p to %p\n", resource, copy);
    if (!jcr) {
        replace_daemon_resource(copy);
        return;
    }
    MutexGuard state(fides_mutex);
    MSGS* old = jcr->jcr_msgs;
    jcr->jcr_msgs = copy;
    state.unlock();
    retire(old, jcr);
}

// --- Delivery -------------------------------------------------------------------------------------------------------

namespace {

struct Message {
    JCR* jcr;
    int type;
    utime_t time;
    const char* time_text; // with its blank, or empty
    const char* text;

    void write(FILE* stream) const {
        fputs(time_text, stream);
        fputs(text, stream);
    }
    // For what has no destination to go to any more.
    void write_aside() const {
        write(stdout);
        fflush(stdout);
        syslog(LOG_DAEMON | LOG_ERR, "%s", text);
    }
};

// The right to write to the files of a resource; one thread at a time has it. None for a thread that has one already:
// then the writing itself led to a message.
class Turn {
public:
    explicit Turn(MSGS* resource) {
        if (!writing && resource->set_in_use()) {
            resource_ = resource;
            writing = true;
        }
    }
    ~Turn() {
        if (resource_) {
            writing = false;
            resource_->clear_in_use();
        }
    }
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;
    explicit operator bool() const { return resource_ != nullptr; }

private:
    static thread_local bool writing;
    MSGS* resource_ = nullptr;
};
thread_local bool Turn::writing = false;

} // namespace

// One record of the system log for each line.
static void send_to_syslog(const char* text) {
    char line[1024];
    while (*text) {
        size_t length = strcspn(text, "\n");
        if (text[length]) length++;
        size_t kept = length < sizeof(line) ? length : sizeof(line) - 1;
        memcpy(line, text, kept);
        line[kept] = 0;
        syslog(LOG_DAEMON | LOG_ERR, "%s", line);
        text += length;
    }
}

// Written through at once: a log that is complete only when the daemon ends helps nobody whose daemon has died.
static bool write_through(FILE* stream, const Message& message) {
    message.write(stream);
    return fflush(stream) == 0 && !ferror(stream);
}

// For a message that didn't reach its file, mostly because the disk is full.
static void report_undelivered(const char* name, berrno& be) {
    delivery_error("Msg delivery error: write to %s failed: ERR=%s\n", name, be.bstrerror());
}
static void report_lost_message(FILE* stream, const char* name) {
    berrno be;
    clearerr(stream); // the next one may have more luck
    report_undelivered(name, be);
}

// Mail files that are being sent on threads of their own. Guarded by fides_mutex.
static int mails_on_their_way = 0;

// Takes the mail that the daemon's resource has collected out of it, so that others can go on writing.
static std::vector<DEST> take_daemon_mail(MSGS* resource) {
    std::vector<DEST> mails;
    Turn turn(resource);
    if (!turn) return mails; // it is being closed, and its mail sent
    for (DEST* d = resource->dest_chain; d; d = d->next) {
        if (!d->fd || !d->mail_filename) continue;
        const std::string name = std::string(d->mail_filename) + ".sent.mail"; // the next one gets this one's name
        if (rename(d->mail_filename, name.c_str()) == 0) pm_strcpy(d->mail_filename, name.c_str());
        mails.push_back(*d);
        d->fd = nullptr;
        d->mail_filename = nullptr;
    }
    return mails;
}

static void count_mail(int change) {
    MutexGuard state(fides_mutex);
    mails_on_their_way += change;
    pthread_cond_broadcast(&state_changed);
}

static bool mail_is_due = false; // a thread will come for the daemon's mail; guarded by fides_mutex

static void set_mail_due(bool due) {
    MutexGuard state(fides_mutex);
    mail_is_due = due;
}

static void* send_daemon_mail(void*) {
    bmicrosleep(daemon_mail_delay, 0);
    count_mail(1);
    set_mail_due(false);                                   // what comes from now on may be too late for this one
    if (ResourceInUse resource(nullptr); resource.get()) { // else the daemon's end has sent it
        for (DEST& mail : take_daemon_mail(resource.get())) {
            send_collected_mail(nullptr, 0, &mail, message_job_code_callback);
        }
    }
    count_mail(-1);
    return nullptr;
}

// A job's mail goes out at its end, but a daemon runs for months. What comes within a minute goes along.
static void send_mail_soon(const MSGS* resource) {
    MutexGuard state(fides_mutex);
    if (resource != daemon_msgs || mail_is_due) return;
    mail_is_due = true;
    state.unlock();
    pthread_t thread;
    const int error = pthread_create(&thread, nullptr, send_daemon_mail, nullptr);
    if (error == 0) {
        pthread_detach(thread);
        return;
    }
    set_mail_due(false);
    berrno be;
    delivery_error("Msg delivery error: the daemon's mail waits for its next message: ERR=%s\n", be.bstrerror(error));
}

static void to_mail_file(MSGS* resource, DEST* d, const Message& message) {
    Turn turn(resource);
    if (!turn) {
        message.write_aside();
        return;
    }
    if (!d->fd) {
        POOL_MEM name(PM_MESSAGE);
        make_unique_mail_filename(message.jcr, name, d);
        DMSG(850, "mailname=%s\n", name.c_str());
        d->fd = create_private_file(name.c_str());
        if (!d->fd) {
            berrno be;
            delivery_error("Msg delivery error: fopen %s failed: ERR=%s\n", name.c_str(), be.bstrerror());
            return;
        }
        d->mail_filename = get_pool_memory(PM_MESSAGE);
        pm_strcpy(d->mail_filename, name.c_str());
    }
    send_mail_soon(resource);
    message.write(d->fd);
    if (fflush(d->fd) != 0) { // the stream remembers it, and the mail will say so
        berrno be;
        report_undelivered(d->mail_filename, be);
    }
    int length = static_cast<int>(strlen(message.time_text) + strlen(message.text));
    if (length > d->max_len) d->max_len = length;
}

// A log may be renamed at any time: what comes then belongs to a new one.
static bool has_moved(const DEST* d) {
    struct stat open_file, named;
    if (fstat(fileno(d->fd), &open_file) != 0) return false;
    if (stat(d->where, &named) != 0) return errno == ENOENT;
    return open_file.st_ino != named.st_ino || open_file.st_dev != named.st_dev;
}

static void to_file(MSGS* resource, DEST* d, const Message& message) {
    Turn turn(resource);
    if (!turn) {
        message.write_aside();
        return;
    }
    auto open_file = [&](const char* mode) {
        d->fd = open_message_file(d->where, mode, 0666);
        if (!d->fd) {
            berrno be;
            delivery_error("fopen %s failed: ERR=%s\n", d->where, be.bstrerror());
        }
    };
    if (!d->fd) {
        open_file(d->dest_code == MD_FILE ? "w+" : "a");
        if (!d->fd) return;
    }
    if (!has_moved(d) && write_through(d->fd, message)) return;
    // Its disk may have been full. Appending keeps what the file holds.
    fclose(d->fd);
    open_file("a");
    if (d->fd && !write_through(d->fd, message)) report_lost_message(d->fd, d->where);
}

static void to_director(const Message& message) {
    JCR* jcr = message.jcr;
    if (!jcr || !jcr->dir_bsock || jcr->dir_bsock->errors) {
        DMSG(800, "no jcr for following msg: %s", message.text);
        return;
    }
    // Not fsend: the job may still need the line that it received last.
    POOL_MEM line(PM_BSOCK);
    int length = Mmsg(line, "Jmsg Job=%s type=%d level=%lld %s", jcr->Job, message.type, message.time, message.text);
    jcr->dir_bsock->send_data(line.c_str(), length);
}

static void to_operator(DEST* d, const Message& message) {
    POOL_MEM command(PM_MESSAGE);
    BPIPE* mail = open_mail_pipe(message.jcr, command, d, message_job_code_callback);
    if (!mail) return;
    message.write(mail->wfd);
    close_wpipe(mail);
    drop_output(mail);
    if (int status = close_bpipe(mail); status != 0) {
        berrno be;
        delivery_error("Msg delivery error: Operator mail program terminated in error.\nCMD=%s\nERR=%s\n",
                       command.c_str(), be.bstrerror(status));
    }
}

static void to_console(const Message& message) {
    if (!rwl_is_init(&con_lock)) return; // this daemon has no consoles
    if (int error = rwl_writelock(&con_lock); error != 0) {
        berrno be;
        EMSG(M_ABORT, 0, "Write lock lock failure. ERR=%s\n", be.bstrerror(error));
    }
    if (!con_fd) {
        con_fd = open_message_file(con_fname, "a+", 0600);
        DMSG(850, "Console file not open.\n");
    }
    if (con_fd) {
        message.write(con_fd);
        size_t length = strlen(message.text);
        if (length == 0 || message.text[length - 1] != '\n') fputc('\n', con_fd);
        if (fflush(con_fd) != 0 || ferror(con_fd)) report_lost_message(con_fd, con_fname);
        console_msg_pending = true;
    }
    if (int error = rwl_writeunlock(&con_lock); error != 0) {
        berrno be;
        EMSG(M_ABORT, 0, "Write lock unlock failure. ERR=%s\n", be.bstrerror(error));
    }
}

static bool store_in_log_table(const Message& message) {
    int length = static_cast<int>(strlen(message.text)) + 1;
    POOL_MEM escaped(PM_MESSAGE);
    escaped.check_size(length * 2 + 1);
    if (!p_sql_escape(message.jcr, message.jcr->db, escaped.c_str(), message.text, length)) return false;
    char JobId[30];
    char time_text[MAX_TIME_LENGTH];
    POOL_MEM statement(PM_MESSAGE);
    Mmsg(statement, "INSERT INTO Log (JobId, Time, LogText) VALUES (%s,'%s','%s')",
         edit_int64(message.jcr->JobId, JobId), bstrutime(time_text, sizeof(time_text), message.time), escaped.c_str());
    return p_sql_query(message.jcr, statement.c_str());
}

static void to_catalog(const Message& message) {
    // A failing statement is reported on the same job; storing that report would fail again, and so on.
    static thread_local bool storing = false;
    if (!message.jcr || !message.jcr->db || !p_sql_query || !p_sql_escape || storing) return;
    storing = true;
    bool stored = store_in_log_table(message);
    storing = false;
    if (!stored) delivery_error("Msg delivery error: Unable to store data in database.\n");
}

static void deliver(MSGS* resource, DEST* d, const Message& message) {
    switch (d->dest_code) {
    case MD_SYSLOG:
        DMSG(850, "SYSLOG for following msg: %s\n", message.text);
        send_to_syslog(message.text);
        break;
    case MD_MAIL:
    case MD_MAIL_ON_ERROR:
    case MD_MAIL_ON_SUCCESS:
        DMSG(850, "MAIL for following msg: %s", message.text);
        to_mail_file(resource, d, message);
        break;
    case MD_FILE:
        DMSG(850, "FILE for following msg: %s", message.text);
        to_file(resource, d, message);
        break;
    case MD_APPEND:
        DMSG(850, "APPEND for following msg: %s", message.text);
        to_file(resource, d, message);
        break;
    case MD_STDOUT:
        DMSG(850, "STDOUT for following msg: %s", message.text);
        if (message.type != M_ABORT && message.type != M_ERROR_TERM) { // those were printed first of all
            message.write(stdout);
            fflush(stdout);
        }
        break;
    case MD_STDERR:
        DMSG(850, "STDERR for following msg: %s", message.text);
        message.write(stderr);
        break;
    case MD_DIRECTOR:
        DMSG(850, "DIRECTOR for following msg: %s", message.text);
        to_director(message);
        break;
    case MD_OPERATOR:
        DMSG(850, "OPERATOR for following msg: %s\n", message.text);
        to_operator(d, message);
        break;
    case MD_CONSOLE:
        DMSG(850, "CONSOLE for following msg: %s", message.text);
        to_console(message);
        break;
    case MD_CATALOG: to_catalog(message); break;
    default: break;
    }
}

// Whoever starts a daemon should see what is wrong with it, wherever its messages go.
static bool wants_starter(int type) {
    return type == M_ABORT || type == M_ERROR_TERM || type == M_FATAL || type == M_ERROR || type == M_WARNING;
}

void dispatch_message(JCR* jcr, int type, utime_t mtime, const char* text) {
    DMSG(850, "Enter dispatch_msg type=%d msg=%s", type, text);
    if (message_callback) {
        message_callback(type, text);
        return;
    }
    char time_text[MAX_TIME_LENGTH + 1] = "";
    utime_t when = mtime > 1 ? mtime : time(nullptr);
    if (mtime != 1) {
        bstrftime_ny(time_text, MAX_TIME_LENGTH, when);
        strcat(time_text, " ");
    }
    if (!jcr) jcr = get_jcr_from_tsd();
    const Message message{jcr, type, when, time_text, text};

    // Before anything that could fail on the way.
    if (type == M_ABORT || type == M_ERROR_TERM) {
        message.write(stdout);
        fflush(stdout);
        if (type == M_ABORT) syslog(LOG_DAEMON | LOG_ERR, "%s", text);
    }
    if (!jcr && wants_starter(type)) show_to_starter(text);
    ResourceInUse resource(jcr);
    if (!resource.get()) {
        message.write(stderr); // the daemon has only just started
        return;
    }
    if (resource.get()->is_closing()) {
        message.write_aside();
        return;
    }
    for (DEST* d = resource.get()->dest_chain; d; d = d->next) {
        if (bit_is_set(type, d->msg_types)) deliver(resource.get(), d, message);
    }
}

// --- Closing --------------------------------------------------------------------------------------------------------

// Closes the files and sends the mail that was collected. The caller has marked the resource as closing, or is the only
// one who knows it. `jcr` is the job whose resource it was.
static void close_destinations(MSGS* resource, JCR* jcr) {
    DMSG(850, "===Begin close msg resource at %p\n", resource);
    for (DEST* d = resource->dest_chain; d; d = d->next) {
        if (!d->fd) continue;
        if (d->mail_filename) {
            DMSG(850, "Got MD_MAIL, MD_MAIL_ON_ERROR or MD_MAIL_ON_SUCCESS\n");
            send_collected_mail(jcr, resource->m_job_status, d, message_job_code_callback);
            DMSG(850, "end mail or mail on error\n");
        } else {
            fclose(d->fd);
        }
        d->fd = nullptr;
    }
    DMSG(850, "Done walking message chain.\n");
    DMSG(850, "===End close msg resource\n");
}

void close_msg(JCR* jcr) {
    DMSG(580, "Close_msg jcr=%p\n", jcr);
    if (jcr) {
        // Later messages of the job go to the daemon's resource.
        MutexGuard state(fides_mutex);
        MSGS* own = jcr->jcr_msgs;
        jcr->jcr_msgs = nullptr;
        state.unlock();
        retire(own, jcr);
        return;
    }
    ResourceInUse resource(nullptr);
    MSGS* msgs = resource.get();
    if (!msgs || msgs->is_closing()) return;
    msgs->wait_not_in_use();
    msgs->set_closing();
    msgs->unlock();
    close_destinations(msgs, nullptr);
    msgs->clear_closing();
}

void term_msg() {
    DMSG(850, "Enter term_msg\n");
    replace_daemon_resource(nullptr);
    MutexGuard state(fides_mutex);
    while (mails_on_their_way > 0) pthread_cond_wait(&state_changed, &fides_mutex); // the process ends soon
    state.unlock();
    if (con_fd) {
        fclose(con_fd);
        con_fd = nullptr;
    }
    forget_program_path();
    close_trace();
    bfree_and_null(catalog_db);
    term_last_jobs_list();
}

void register_message_callback(void (*callback)(int type, const char* text)) {
    message_callback = callback;
}

void set_db_type(const char* name) {
    bfree_and_null(catalog_db);
    catalog_db = name ? bstrdup(name) : nullptr;
}

void init_console_msg(const char* directory) {
    bsnprintf(con_fname, sizeof(con_fname), "%s/%s.conmsg", directory, my_name);
    con_fd = open_message_file(con_fname, "a+", 0600);
    if (!con_fd) {
        berrno be;
        EMSG(M_ERROR_TERM, 0, "Could not open console message file %s: ERR=%s\n", con_fname, be.bstrerror());
    }
    if (fseek(con_fd, 0, SEEK_END) == 0 && ftell(con_fd) > 0) console_msg_pending = true;
    if (int error = rwl_init(&con_lock); error != 0) {
        berrno be;
        EMSG(M_ERROR_TERM, 0, "Could not get con mutex: ERR=%s\n", be.bstrerror(error));
    }
}
