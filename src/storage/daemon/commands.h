// Connections and commands: how the daemon's files call each other. Every handler of a director's command takes the job
// record of the connection, whose dir_bsock holds the line, and answers there; false ends the connection.
#pragma once

#include <functional>

#include "lib/core/pool.h"
#include "lib/core/types.h"

class DCR;
class DEVICE;
struct SD_JCR;

// --- Start and end (startup.cc, stop.cc, crash_dump.cc) -------------------------------------------------------------

bool check_resources();
void cleanup_old_files();
extern "C" void* device_initialization(void* unused);
void wait_for_init_done();                // until every device has been built or reported
bool is_init_done();                      // and every drive is ready
void wait_until_ready(const DEVICE* dev); // a drive may still be opened, and its changer asked, after the start

extern "C" void terminate_stored(int signal); // never returns
void begin_daemon_files();                    // pid file and state file: from here on the end writes and removes them
// Runs the listener until the daemon is stopped. Never returns.
void serve_connections();
void install_crash_dump(const char* folder); // a fatal signal leaves "<id>.dmp" there, then goes its usual way

// --- Connections (dispatch.cc, auth.cc, director_commands.cc) -------------------------------------------------------

void* handle_connection_request(void* socket); // the listener's handler; owns the connection
int shown_length(const char* line);            // of a line for a log or a reply: a job's key is left out
bool authenticate_director(SD_JCR* jcr);
// Logs in whoever brings a job's data. `jcr` gets the messages; null: they are the daemon's. An empty key fits nobody.
// The peer may take long for his answer: then `is_awaited` is asked once more before he gets one from this side.
bool authenticate_filed(JCR* jcr, BSOCK* fd, const char* key, int fd_version, const std::function<bool()>& is_awaited);
bool authenticate_storagedaemon(SD_JCR* jcr, const char* Job); // on jcr->store_bsock; uses up the job's key
void send_dir_busy_message(BSOCK* dir, DEVICE* dev);
bool get_bootstrap_file(SD_JCR* jcr, BSOCK* socket);

// Gets the thread of a job, whose status says that it shall end, out of whatever it waits for: the file daemon's
// arrival or its data, a device, a volume, and if so told also the director.
void interrupt_job(SD_JCR* job, bool also_director);
// Seconds that a cancelled job waits for its director to read on, or to finish a message.
inline utime_t patience_with_director = 30;

bool die_cmd(SD_JCR* jcr);
bool client_cmd(SD_JCR* jcr);
bool storage_cmd(SD_JCR* jcr);
bool setdebug_cmd(SD_JCR* jcr);
bool cancel_cmd(SD_JCR* jcr);
bool bootstrap_cmd(SD_JCR* jcr);
bool cloudflist_cmd(SD_JCR* jcr);

// --- Job sessions (session.cc, fd_session.cc) -----------------------------------------------------------------------

bool job_cmd(SD_JCR* jcr);
bool run_cmd(SD_JCR* jcr);
void run_job(SD_JCR* jcr);
void report_job_end(SD_JCR* jcr);               // the end line, after all messages; the job is over then
void watch_directors(utime_t interval = 30);    // ends jobs whose director has gone; after start_watchdog
void set_job_key(SD_JCR* jcr, const char* key); // null: none, and no file daemon can join the job any more
void wake_job_start(SD_JCR* jcr);               // its thread may wait for the file daemon: something has changed
void set_calls_client(SD_JCR* jcr, bool calls); // true: this daemon calls the job's client, and takes no calls for it
// Takes over a data connection that greeted with a job's name.
void handle_filed_connection(BSOCK* fd, const char* job_name, int fd_version, int sd_version);
// Serves the session commands on jcr->file_bsock until one fails or the connection ends.
void do_client_commands(SD_JCR* jcr);
bool append_open_session(SD_JCR* jcr); // the session commands: they answer on jcr->file_bsock
bool append_data_cmd(SD_JCR* jcr);
bool append_end_session(SD_JCR* jcr);
bool append_close_session(SD_JCR* jcr);
bool read_open_session(SD_JCR* jcr);
bool read_data_cmd(SD_JCR* jcr);
bool read_close_session(SD_JCR* jcr);
// Reads one reply and compares it whole. False: the job has a message.
bool response(SD_JCR* jcr, BSOCK* socket, const char* expected, const char* command);

// --- Device commands (device_commands.cc, label_command.cc) ---------------------------------------------------------

bool label_cmd(SD_JCR* jcr);
bool relabel_cmd(SD_JCR* jcr);
bool mount_cmd(SD_JCR* jcr);
bool unmount_cmd(SD_JCR* jcr);
bool release_cmd(SD_JCR* jcr);
bool changer_cmd(SD_JCR* jcr);
bool readlabel_cmd(SD_JCR* jcr);
bool mount_cmd_ex(SD_JCR* jcr); // both return whether it worked, and keep a tape loaded
bool unmount_cmd_ex(SD_JCR* jcr);
// A new DCR for the named device, or null. `media_type` may be null; free it with free_dcr.
DCR* find_device(SD_JCR* jcr, POOL_MEM& device_name, const char* media_type, int drive);

// --- Status (status.cc) ---------------------------------------------------------------------------------------------

bool status_cmd(SD_JCR* jcr);
bool qstatus_cmd(SD_JCR* jcr);

// Where a report goes: to the connection, or text by text to `callback`.
struct STATUS_PKT {
    BSOCK* bs;
    void* context;
    void (*callback)(const char* text, int length, void* context);
    char api_opts[MAX_NAME_LENGTH];
    int32_t api; // 1: one section, for a program
};
void output_status(STATUS_PKT* sp);
void sendit(const char* text, int length, STATUS_PKT* sp);
void sendit(const char* text, int length, void* sp); // as a callback for reports of other files

// --- Management (management/management.cc, gen_config.cc, tape_library.cc) ------------------------------------------

int handle_master_request(SD_JCR* jcr);
// Puts back the saved configuration file, or generates one where there is none.
bool update_conf(const char* saved_name, const char* conf_name);
void create_base_config();
void reinit_all_tapelibrary();
bool get_tape_capacity(uint64& bytes, const char* archive_device); // false: unknown, and 0
