// Where messages go: a message resource lists destinations, and each destination the types that it takes. The daemon
// has one resource (everything to standard output until its configuration is read), each job a copy of the one that its
// configuration names. The calls that format a message are lib/messages/report.h.
//
//    init_msg(nullptr, nullptr)       the daemon's start
//    init_msg(nullptr, configured)    the configuration was read, or read again
//    init_msg(jcr, configured)        a job begins
//    close_msg(jcr)                   the job's record is released: its mail goes out
//    term_msg()                       the daemon's end
//
// Locks: one mutex guards the pointers to resources and their state; it is held only for a few instructions, never
// while anything is written. Delivering writes files, runs commands and sends: lib/lock_order.h says under which locks
// that is allowed.
#pragma once

#include <cstdio>

#include "lib/core/restypes.h"
#include "lib/core/rwlock.h"
#include "lib/core/types.h"
#include "lib/job/jcr.h"
#include "lib/job/jobtext.h"

// One destination. It belongs to its resource; the stream and the mail file are its writer's.
struct s_dest {
    s_dest* next;
    int dest_code; // MessageDestination
    int max_len;   // longest entry in the mail file
    FILE* fd;      // the file, or the mail file, while it is open
    unsigned char msg_types[MESSAGE_TYPE_SET_BYTES];
    char* where;            // path or recipients; owned
    char* mail_cmd;         // command template; owned; null: its resource's, else the default command
    POOLMEM* mail_filename; // path of the mail file while there is one
};
using DEST = s_dest;

// Plain data: the configuration keeps one in its scratch record and copies it bytewise.
struct MSGS {
    RES hdr;
    char* mail_cmd; // as configured; for destinations without one of their own
    char* operator_cmd;
    DEST* dest_chain;
    unsigned char send_msg[MESSAGE_TYPE_SET_BYTES]; // types that any destination takes
    bool m_in_use;                                  // a thread writes to a file or mail destination
    bool m_closing;                                 // its files are being closed and its mail sent
    bool m_retired;                                 // no longer current: the last user closes and frees it
    int m_users;                                    // threads that deliver through it
    int m_job_status;                               // with which its job has ended; 0: it belonged to none

    void lock();
    void unlock();
    void wait_not_in_use(); // returns with the lock held
    bool set_in_use();      // waits for its turn to write; false when the resource is closing
    void clear_in_use();
    void set_closing() { m_closing = true; } // this and the next: with the lock held
    bool get_closing() const { return m_closing; }
    void clear_closing();
    bool is_closing();
};

// Without a resource: the daemon's first one. With one: copies it for the job, or for the daemon in place of the
// current one, whose open files are closed and whose collected mail goes out. `callback` supplies the daemon's own
// codes in mail commands; each call replaces it. The caller keeps `resource`.
void init_msg(JCR* jcr, MSGS* resource, job_code_callback_t* callback = nullptr);

// Route a type to a destination, or no longer. `where` and `mail_command` may be null and are copied. A command given
// for a destination that exists already is ignored.
void add_msg_dest(MSGS* resource, int dest_code, int type, const char* where, const char* mail_command);
void rem_msg_dest(MSGS* resource, int dest_code, int type, const char* where);

// Delivers one finished text to every destination that takes its type: through the given job's resource, else the
// calling thread's job's, else the daemon's. `mtime` is the time shown (0: now, 1: none).
void dispatch_message(JCR* jcr, int type, utime_t mtime, const char* text);

// Closes the job's resource, sends its mail and frees it; with null, closes the daemon's, which opens again by itself.
void close_msg(JCR* jcr);
void free_msgs_res(MSGS* resource); // frees a closed resource and its destinations
void term_msg();

// Takes over all delivery from now on.
void register_message_callback(void (*callback)(int type, const char* text));

// The kind of the catalog's database, copied. For whoever looks into a director with a debugger; null elsewhere.
void set_db_type(const char* name);
extern char* catalog_db;

// --- The console's messages -----------------------------------------------------------------------------------------

// Opens "<working directory>/<daemon>.conmsg", which collects what goes to the console destination until a console
// shows it. Until then that destination takes nothing. Ends the daemon when the file can't be opened.
void init_console_msg(const char* working_directory);

extern char con_fname[500];
extern FILE* con_fd;       // guarded by con_lock
extern brwlock_t con_lock; // held for writing around any use of con_fd
extern Shared<bool> console_msg_pending;

// --- Hooks of the catalog destination -------------------------------------------------------------------------------

// Set by the director once its catalog is open. Both return true on success. `output` holds twice `length` and one
// byte; `length` counts the terminator.
extern bool (*p_sql_query)(JCR* jcr, const char* statement);
extern bool (*p_sql_escape)(JCR* jcr, B_DB* db, char* output, const char* input, int length);
