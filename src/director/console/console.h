// A session on the director's port: a text console, a management console, or the director itself when it runs a console
// command. Every command works on a UAContext; this header is what commands have in common. The commands themselves are
// listed in console/commands.h.
//
// Nothing is sent to a console while a lock is held that others need (resources, last jobs, a shared catalog handle,
// the console message file): collect first, send after the release, or hold a HeldOutput.
#pragma once

#include <libintl.h>

#include <string>

#include "director/job/job_record.h"
#include "lib/net/socket.h"
#include "lib/text/format.h"

inline constexpr int MAX_CMD_ARGS = 30;

enum class ConnectionKind { undecided, console, management };

struct UAContext {
    BSOCK* sock;    // null for the director's own sessions: output becomes messages of script_of, else of jcr
    DirJcr* jcr;    // the session's control record; not owned
    JCR* script_of; // the job whose script this session runs: without a connection its messages get the output
    B_DB* db;       // null, common_db or own_db
    B_DB* common_db;
    B_DB* own_db;
    CAT* catalog;
    CONSOLE* console_res; // null: the default console, with full access
    POOLMEM* cmd;         // the command line; later each answer read by get_cmd
    POOLMEM* args;        // working copy that argk and argv point into
    POOLMEM* errmsg;
    char* argk[MAX_CMD_ARGS]; // keywords; entry 0 is the command word
    char* argv[MAX_CMD_ARGS]; // values; null where there was no '='
    int argc;
    char** prompts; // entry 0 is the title
    char** prompt_values;
    int max_prompts;
    int num_prompts;
    char api_opts[MAX_NAME_LENGTH];
    int api; // 0: plain console; else signals tell what each text is
    int cmd_index;
    bool want_own_db;
    bool auto_display;
    bool user_notified;
    bool automount;
    bool quit;
    bool verbose;
    bool batch; // no operator: nothing is read from the console
    bool gui;
    bool runscript;
    bool wrong_name; // the next list is asked because a name was wrong: a single choice isn't what was meant
    uint32_t pint32_value;
    int64 int64_value;
    ConnectionKind conn_kind;
    bool mgmt_logged_in;
    char mgmt_user[MAX_NAME_LENGTH]; // who logged in to the management server
    size_t mgmt_password;            // a digest of the password that counted then
    uint32_t mgmt_user_changes;      // of how many changes the login knows (mgmt/login.cc)
    B_DB* job_db;                    // handle of the job that an internal session works for; stays the job's
    std::string* held_output;        // messages kept back while a HeldOutput lives (output.cc)

    template<class... A>
    void send_msg(checked_format<A...> format, A... args) {
        send_unchecked(format.text, args...);
    }
    template<class... A>
    void error_msg(checked_format<A...> format, A... args) {
        signal_kind(BNET_ERROR_TEXT);
        send_unchecked(format.text, args...);
    }
    template<class... A>
    void warning_msg(checked_format<A...> format, A... args) {
        signal_kind(BNET_WARNING_TEXT);
        send_unchecked(format.text, args...);
    }
    template<class... A>
    void info_msg(checked_format<A...> format, A... args) {
        signal_kind(BNET_INFO_TEXT);
        send_unchecked(format.text, args...);
    }
    void send_unchecked(const char* format, ...);
    void signal(int32_t number);      // kept back like text while a HeldOutput lives
    void signal_kind(int32_t number); // the same in API mode, else nothing
};

// A text or format of the console in the language of the director's environment. Programs get it as it stands.
inline const char* translated(const UAContext* ua, const char* text) {
    return ua->api == 0 && *text ? gettext(text) : text;
}

// While it lives, the session's messages and signals are kept in order instead of being sent; its end sends them. Declare
// it before the lock guard, so that the lock is released first.
class HeldOutput {
public:
    explicit HeldOutput(UAContext* ua);
    ~HeldOutput();
    HeldOutput(const HeldOutput&) = delete;
    HeldOutput& operator=(const HeldOutput&) = delete;

private:
    UAContext* ua_;
    bool outermost_;
};

// --- Sessions (server.cc) -------------------------------------------------------------------------------------------
void start_UA_server(dlist* addresses);
void term_ua_server();                        // takes no more connections; those that there are go on
void* handle_UA_client_request(void* socket); // serves one accepted connection to its end, and destroys the socket
DirJcr* new_control_jcr(const char* base_name, int job_type);
UAContext* new_ua_context(DirJcr* jcr);
// Closes what the session has opened: its socket and its catalog handles. The control record, and a job's own handle,
// stay.
void free_ua_context(UAContext* ua);
bool authenticate_user_agent(UAContext* ua);
bool open_db(UAContext* ua);            // makes ua->db usable; false: the console was told why
bool open_client_db(UAContext* ua);     // the same for the catalog that the arguments name: catalog=, client= or job=
bool open_new_client_db(UAContext* ua); // the same on a connection of the session's own
void close_db(UAContext* ua);

// --- Commands (commands.cc) -----------------------------------------------------------------------------------------
bool do_a_command(UAContext* ua);
bool do_a_dot_command(UAContext* ua);
const char* get_command(int index);
// Splits ua->cmd; without values a '=' is a character like others. False: it has too many words, so that the session has no
// arguments now; the console was told.
bool parse_ua_args(UAContext* ua, bool with_values = true);

// Sets the arguments as they stand, without a text that would have to be quoted: {"restore", null}, {"where", path}, ...
struct Argument {
    const char* keyword;
    const char* value; // may be null
};
bool set_ua_args(UAContext* ua, const Argument* arguments, int count);

// --- Access (acl.cc) ------------------------------------------------------------------------------------------------
bool acl_access_ok(UAContext* ua, int acl, const char* item, int len); // a null session may do everything
bool acl_access_ok(UAContext* ua, int acl, const char* item);
bool have_restricted_acl(UAContext* ua, int acl);

// --- Input (input.cc) -----------------------------------------------------------------------------------------------
// False: no operator, the connection ended, or the answer was ".", which leaves any dialogue.
bool get_cmd(UAContext* ua, const char* prompt, bool subprompt = false);
bool get_pint(UAContext* ua, const char* prompt);
bool get_yesno(UAContext* ua, const char* prompt);
bool is_yesno(const char* text, int* value);
int get_enabled(UAContext* ua, const char* text); // 1, 0, 2, or -1 error
bool is_comment_legal(UAContext* ua, const char* text);
bool confirm_retention(UAContext* ua, utime_t* retention, const char* name);
class sellist;
bool get_selection_list(UAContext* ua, sellist& selection, const char* prompt, bool subprompt = false);

int find_arg(UAContext* ua, const char* keyword);             // index of the first such argument, or -1
int find_arg_with_value(UAContext* ua, const char* keyword);  // -1 also when the first one has no value
int find_arg_keyword(UAContext* ua, const char** list);       // index into the list
const char* value_of_arg(UAContext* ua, const char* keyword); // as find_arg_with_value finds it; null for -1

// A number that a console gave, as a JobId; 0: it can't be one. Cut to 32 bits it would be another job.
inline JobId_t to_jobid(int64 number) {
    return number > 0 && number <= UINT32_MAX ? static_cast<JobId_t>(number) : 0;
}

void start_prompt(UAContext* ua, const char* title);
void add_prompt(UAContext* ua, const char* prompt, const char* value = nullptr);
void clear_prompts(UAContext* ua); // of a list that isn't asked after all
int do_prompt(UAContext* ua, const char* automsg, const char* message, char* prompt, int max_prompt);
int do_keyword_prompt(UAContext* ua, const char* message, const char** list);
int do_alist_prompt(UAContext* ua, const char* automsg, const char* message, alist* selected);

// --- Output (output.cc) ---------------------------------------------------------------------------------------------
// Both are never true of the director's own sessions.
bool has_hung_up(const UAContext* ua);      // the console says nothing more, and mostly doesn't listen either
inline bool has_left(const UAContext* ua) { // a message or an answer has failed: nothing reaches the console any more
    return ua->sock && ua->sock->is_stop();
}
void bmsg(UAContext* ua, const char* format, va_list arguments);
void bsendmsg(void* ua, const char* format, ...); // print callback of the resource dump
void prtit(void* ua, const char* text);           // print callback of the catalog lists
void do_messages(UAContext* ua, const char* command);

// --- Selection (select.cc, select_records.cc, select_jobs.cc) -------------------------------------------------------
JOB* select_job_resource(UAContext* ua);
JOB* select_enable_disable_job_resource(UAContext* ua, bool enable);
JOB* select_restore_job_resource(UAContext* ua);
CLIENT* select_client_resource(UAContext* ua);
FILESET* select_fileset_resource(UAContext* ua);
POOL* select_pool_resource(UAContext* ua);
STORE* select_storage_resource(UAContext* ua, bool unique = false);
CAT* get_catalog_resource(UAContext* ua);
CLIENT* get_client_resource(UAContext* ua);
POOL* get_pool_resource(UAContext* ua);
JOB* get_restore_job(UAContext* ua);
STORE* get_storage_resource(UAContext* ua, bool use_default, bool unique = false);
bool select_client_dbr(UAContext* ua, CLIENT_DBR* cr);
bool get_client_dbr(UAContext* ua, CLIENT_DBR* cr);
bool select_pool_dbr(UAContext* ua, POOL_DBR* pr, const char* argk = "pool");
bool get_pool_dbr(UAContext* ua, POOL_DBR* pr, const char* argk = "pool");
bool select_media_dbr(UAContext* ua, MEDIA_DBR* mr);
bool select_pool_and_media_dbr(UAContext* ua, POOL_DBR* pr, MEDIA_DBR* mr);
uint32_t get_job_dbr(UAContext* ua, JOB_DBR* jr);
// False when the arguments name a resource of this type (R_CLIENT, R_POOL or R_STORAGE) that doesn't exist or that the
// session may not use; it was told so. Whoever removes data asks first: the selection functions take another one,
// without a question when there is only one.
bool is_named_resource_usable(UAContext* ua, int type);

int get_storage_drive(UAContext* ua, STORE* store);
int get_storage_slot(UAContext* ua, STORE* store);
int get_media_type(UAContext* ua, char* MediaType, int max_media);
bool get_level_from_name(DirJcr* jcr, const char* level_name);
int select_running_jobs(UAContext* ua, alist* jcrs, const char* reason); // each record carries a use

// The running job that an operator's "job=" means, with a use for the caller: of the Job of exactly that name, else the
// first one whose unique name begins with it. Null when there is none.
JCR* find_running_job(const char* name);

// The ids that a catalog function such as db_get_pool_ids makes.
struct CatalogIds {
    int count = 0;
    uint32_t* ids = nullptr;
    CatalogIds() = default;
    ~CatalogIds() { bfree_and_null(ids); }
    CatalogIds(const CatalogIds&) = delete;
    CatalogIds& operator=(const CatalogIds&) = delete;
    uint32_t* begin() const { return ids; }
    uint32_t* end() const { return ids + count; }
};

// --- Records of pools and volumes (volumes/pool_records.cc, volumes/label.cc) ---------------------------------------
enum e_pool_op { POOL_UPDATE_OP, POOL_CREATE_OP };
void set_pooldbr_from_poolres(POOL_DBR* pr, POOL* pool, e_pool_op op);
bool set_pooldbr_references(DirJcr* jcr, B_DB* db, POOL_DBR* pr, POOL* pool);
int update_pool_references(DirJcr* jcr, B_DB* db, POOL* pool);
// 1 created, 0 existed, -1 error. A new record without references is for those whose pools are still to be made.
int create_pool(DirJcr* jcr, B_DB* db, POOL* pool, e_pool_op op, bool with_references = true);
void set_pool_dbr_defaults_in_media_dbr(MEDIA_DBR* mr, POOL_DBR* pr);
bool is_volume_name_legal(UAContext* ua, const char* name); // a null session gets no message

// --- Pruning and purging, as jobs use them too (purge/prune.cc, purge/purge.cc) -------------------------------------
// Pruning removes only jobs whose retention is over, or that a condition names (" OR ..."), and that don't run. The last two
// tell whether the volume, whose record they bring up to date, has no job left and is marked "Purged".
bool prune_jobs_ex(UAContext* ua, CLIENT* client, POOL* pool, JOB* job, int job_type); // pool and job may be null
bool prune_volume(UAContext* ua, MEDIA_DBR* mr, const std::string& others = "");
bool purge_jobs_from_volume(UAContext* ua, MEDIA_DBR* mr, bool force = false);

// --- The run command, as the director's own code calls it (run/run.cc) ----------------------------------------------
int run_cmd(UAContext* ua, const char* cmd); // JobId, or 0
