// The tables of the console's commands, the way from a command line to its handler, and the few commands that are about
// the tables themselves. What a command does stands in the file that commands.h names.
#include "director/console/commands.h"

#include <libintl.h>
#include <strings.h>

#include <algorithm>
#include <cstring>

#include "applog/clog.h"
#include "config/res.h"
#include "director/director.h"
#include "director/job/jobs.h"
#include "lib/core/version.h"
#include "lib/messages/report.h"
#include "lib/text/scan.h"

namespace {

// Turns a parsed command line into a handler call. parse_ua_args or set_ua_args first fills argk,
// argv and argc of the session; do_a_command or do_a_dot_command then looks argk[0] up in its own
// table, has may_run check the access list and the runscript flag, and leaves the call to
// run_handler, which frames it with start and end signals. A row's position in `commands` doubles
// as its index: do_a_command stores it in cmd_index and get_command turns it back into the
// keyword. The help commands walk the same table and skip rows without a handler.
struct Command {
    const char* keyword;
    CommandHandler* handler; // null: not part of this program; answered like an unknown command
    const char* help;
    const char* usage;
    bool in_runscript; // a job's run script may use it
};

// The order decides what an abbreviation means: the first keyword that begins with it.
constexpr Command commands[] = {
    {"add", add_cmd, "Add media to a pool", "pool=<pool-name> storage=<storage> jobid=<JobId>", false},
    {"autodisplay", autodisplay_cmd, "Autodisplay console messages", "on | off", false},
    {"automount", automount_cmd, "Automount after label", "on | off", false},
    {"cancel", cancel_cmd, "Cancel a job",
     "jobid=<number-list> | job=<job-name> | ujobid=<unique-jobid> | inactive client=<client-name> "
     "storage=<storage-name> | all",
     false},
    {"create", create_cmd, "Create DB Pool from resource", "pool=<pool-name>", false},
    {"delete", delete_cmd, "Delete volume, pool or job", "volume=<vol-name> pool=<pool-name> jobid=<id>", true},
    {"disable", disable_cmd, "Disable a job, attributes batch process", "job=<name> | batch", true},
    {"enable", enable_cmd, "Enable a job, attributes batch process", "job=<name> | batch", true},
    {"estimate", estimate_cmd, "Performs FileSet estimate, listing gives full listing",
     "fileset=<fs> client=<cli> level=<level> accurate=<yes/no> job=<job> listing", true},
    {"exit", quit_cmd, "Terminate Pconsole session", "", false},
    {"gui", gui_cmd, "Non-interactive gui mode", "on | off", false},
    {"help", help_cmd, "Print help on specific command",
     "add autodisplay automount cancel create delete disable\n\tenable estimate exit gui label list llist\n\tmessages "
     "memory mount prune purge quit query\n\trestore relabel release reload run status\n\tsetbandwidth setdebug setip "
     "show sqlquery time trace unmount\n\tumount update use var version wait",
     false},
    {"label", label_cmd, "Label a tape", "storage=<storage> volume=<vol> pool=<pool> slot=<slot> barcodes", false},
    {"list", list_cmd, "List objects from catalog",
     "pools | jobs | jobtotals | volume | media <pool=pool-name> | files jobid=<nn> | copies jobid=<nn> |\n\tjoblog "
     "jobid=<nn>",
     false},
    {"llist", llist_cmd, "Full or long list like list command",
     "pools | jobs | joblog jobid=<nn> | jobtotals | media <pool=pool-name> | files jobid=<nn> | copies jobid=<nn>",
     true},
    {"messages", messagescmd, "Display pending messages", "", false},
    {"memory", memory_cmd, "Print current memory usage", "", true},
    {"mount", mount_cmd, "Mount storage",
     "storage=<storage-name> slot=<num> drive=<num> [ jobid=<id> | job=<job-name> ]", false},
    {"prune", prunecmd, "Prune expired records from catalog",
     "files | jobs | pool=<pool> | client=<client-name> | [ expired ] volume=<volume-name> ", true},
    {"purge", purge_cmd, "Purge records from catalog",
     "files jobs volume=<vol> [mediatype=<type> pool=<pool> allpools storage=<st> drive=<num>]", true},
    {"quit", quit_cmd, "Terminate Pconsole session", "", false},
    {"query", querycmd, "Query catalog", "", false},
    {"restore", restore_cmd, "Restore files",
     "where=</path> client=<client> storage=<storage> bootstrap=<file> restorejob=<job>\n\tcomment=<text> "
     "jobid=<jobid> copies done select all",
     false},
    {"relabel", relabel_cmd, "Relabel a tape",
     "storage=<storage-name> oldvolume=<old-volume-name>\n\tvolume=<newvolume-name> pool=<pool>", false},
    {"release", release_cmd, "Release storage", "storage=<storage-name>", false},
    {"reload", reload_cmd, "Reload conf file", "", true},
    {"run", run_cmd, "Run a job",
     "job=<job-name> client=<client-name>\n\tfileset=<FileSet-name> level=<level-keyword>\n\tstorage=<storage-name> "
     "where=<directory-prefix>\n\twhen=<universal-time-specification> pool=<pool-name>\n\t nextpool=<next-pool-name> "
     "comment=<text> accurate=<bool> spooldata=<bool> yes",
     false},
    {"status", status_cmd, "Report status",
     "all | dir=<dir-name> | director | client=<client-name> | storage=<storage-name> slots | days=nnn", true},
    {"stop", cancel_cmd, "Stop a job", "jobid=<number-list> job=<job-name> ujobid=<unique-jobid> all", false},
    {"setdebug", setdebug_cmd, "Sets debug level",
     "level=<nn> trace=0/1 client=<client-name> | dir | storage=<storage-name> | all", true},
    {"setbandwidth", setbwlimit_cmd, "Sets bandwidth",
     "limit=<nn-kbs> client=<client-name> jobid=<number> job=<job-name> ujobid=<unique-jobid>", true},
    {"setip", setip_cmd, "Sets new client address -- if authorized", "", false},
    {"show", show_cmd, "Show resource records",
     "job=<xxx> |  pool=<yyy> | fileset=<aaa> schedule=<sss> | client=<zzz> | disabled | all", true},
    {"sqlquery", sqlquerycmd, "Use SQL to query catalog", "", false},
    {"time", time_cmd, "Print current time", "", true},
    {"trace", trace_cmd, "Turn on/off trace to file", "on | off", true},
    {"truncate", truncate_cmd, "Truncate one or more Volumes",
     "volume=<vol> [mediatype=<type> pool=<pool> allpools storage=<st> drive=<num>]", true},
    {"unmount", unmount_cmd, "Unmount storage", "storage=<storage-name> [ drive=<num> ] | jobid=<id> | job=<job-name>",
     false},
    {"umount", unmount_cmd, "Umount - for old-time Unix guys, see unmount",
     "storage=<storage-name> [ drive=<num> ] | jobid=<id> | job=<job-name>", false},
    {"update", update_cmd, "Update volume, pool or stats",
     "stats\n\tpool=<poolname>\n\tslots storage=<storage> scan\n\tvolume=<volname> volstatus=<status> "
     "volretention=<time-def>\n\t pool=<pool> recycle=<yes/no> slot=<number>\n\t inchanger=<yes/no>\n\t "
     "maxvolbytes=<size> maxvolfiles=<nb> maxvoljobs=<nb>\n\t enabled=<yes/no> recyclepool=<pool> "
     "actiononpurge=<action>\n\t allfrompool=<pool> fromallpools",
     true},
    {"use", use_cmd, "Use catalog xxx", "catalog=<catalog>", false},
    {"var", var_cmd, "Does variable expansion", "", false},
    {"version", version_cmd, "Print Director version", "", true},
    {"wait", wait_cmd, "Wait until no jobs are running", "jobname=<name> | jobid=<nnn> | ujobid=<complete_name>",
     false},
    {"filerestore", filerestore_cmd, "file restore cmd.", "", false},
    {"orarestore", orarestore_cmd, "oracle restore cmd.", "", false},
};

// Rows of the dot table carry no help or usage text, because help_cmd and qhelp_cmd walk only
// `commands`. The dot is part of the keyword, so find_command serves both tables unchanged.
struct DotCommand {
    const char* keyword;
    CommandHandler* handler;
    bool in_runscript;
};

// Order matters here too: ".media" has to stay before ".mediatypes". It is a prefix of the longer
// word, so with the two swapped even the full ".media" would find the mediatypes row, and mediacmd
// could not be reached.
constexpr DotCommand dot_commands[] = {
    {".api", api_cmd, false},
    {".backups", backupscmd, false},
    {".clients", clientscmd, true},
    {".catalogs", catalogscmd, false},
    {".defaults", defaultscmd, false},
    {".die", admin_cmds, false},
    {".dump", admin_cmds, false},
    {".exit", admin_cmds, false},
    {".filesets", filesetscmd, false},
    {".help", dot_help_cmd, false},
    {".jobs", jobscmd, true},
    {".levels", levelscmd, false},
    {".messages", getmsgscmd, false},
    {".msgs", msgscmd, false},
    {".pools", poolscmd, true},
    {".quit", dot_quit_cmd, false},
    {".putfile", putfile_cmd, false},
    {".schedule", schedulescmd, false},
    {".sql", sql_cmd, false},
    {".status", dot_status_cmd, false},
    {".storage", storagecmd, true},
    {".volstatus", volstatuscmd, true},
    {".media", mediacmd, true},
    {".mediatypes", mediatypescmd, true},
    {".locations", locationscmd, true},
    {".actiononpurge", aopcmd, true},
    {".bvfs_lsdirs", dot_bvfs_lsdirs, true},
    {".bvfs_lsfiles", dot_bvfs_lsfiles, true},
    {".bvfs_get_volumes", dot_bvfs_get_volumes, true},
    {".bvfs_update", dot_bvfs_update, true},
    {".bvfs_get_jobids", dot_bvfs_get_jobids, true},
    {".bvfs_versions", dot_bvfs_versions, true},
    {".bvfs_restore", dot_bvfs_restore, true},
    {".bvfs_cleanup", dot_bvfs_cleanup, true},
    {".bvfs_decode_lstat", dot_bvfs_decode_lstat, true},
    {".bvfs_clear_cache", dot_bvfs_clear_cache, false},
    {".types", typescmd, false},
};

// Works for both row types, since it needs nothing of a row but `keyword`. In `commands`, "re"
// gives restore, "rel" gives relabel and "relo" gives reload, purely by table order; a new row
// placed above others can therefore change what existing abbreviations mean.
template<class Row, size_t count>
const Row* find_command(const Row (&table)[count], const char* typed) {
    // Comparing only the typed length makes an abbreviation match. A word longer than the keyword
    // fails at the keyword's terminating null, so "adds" doesn't find add. An empty word would
    // match the first row.
    size_t length = strlen(typed);
    for (const Row& row : table) {
        if (strncasecmp(row.keyword, typed, length) == 0) return &row;
    }
    return nullptr;
}

// Returns false in every case, so that the callers can report and fail in one statement. It reads
// argk[0] and so needs argc to be at least 1, which both callers have checked.
bool invalid_command(UAContext* ua) {
    ua->error_msg("%s: is an invalid command.\n", ua->argk[0]);
    return false;
}

// Whether this session may use the command now. `always` is the one word that no access list can forbid.
template<class Row>
bool may_run(UAContext* ua, const Row* row, const char* always) {
    // An unknown word, a row without a handler and a word that the access list refuses all return
    // without a message of their own. The user gets the same answer from invalid_command for the
    // three.
    if (!row || !row->handler) return false;
    // The word is checked as typed, not as the keyword it was resolved to: a Console whose list
    // holds only "status" is refused "stat". The exemption is just as literal, so "quit" passes
    // without a look at the list, while "q" or "QUIT" must be allowed by it.
    if (strcmp(ua->argk[0], always) != 0 && !acl_access_ok(ua, COMMAND_ACL, ua->argk[0])) return false;
    if (ua->runscript && !row->in_runscript) {
        ua->error_msg("Can't use %s command in a runscript", ua->argk[0]);
        return false;
    }
    return true;
}

// Shared last step of both kinds of command. The hold is declared first and so released last:
// until the handler is back and its result signalled, look-ups by this thread stay in the
// generation that the session's record pins, even if a reload happens meanwhile.
bool run_handler(UAContext* ua, CommandHandler* handler) {
    ConfigurationHold hold(ua->jcr->config);
    POOL_MEM line(PM_MESSAGE); // the answers to a command's questions overwrite ua->cmd
    pm_strcpy(line, ua->cmd);
    ua->signal_kind(BNET_COMMAND_START);
    // Handlers report success as any nonzero value. Here it becomes the bool that picks the
    // closing signal, so each start signal is followed by exactly one of DONE or FAILED when the
    // handler returns.
    bool done = handler(ua, line.c_str()) != 0;
    ua->signal_kind(done ? BNET_COMMAND_DONE : BNET_COMMAND_FAILED);
    return done;
}

} // namespace

bool do_a_command(UAContext* ua) {
    // An empty line, or one that parse_ua_args has rejected by setting argc to 0, ends here
    // without a message or signal.
    if (ua->argc == 0) return false;
    LOGMSG(AL_DEBUG, "Command: %s\n", ua->argk[0]);
    free_wstorage(ua->jcr); // storages that an earlier command has set
    const Command* row = find_command(commands, ua->argk[0]);
    if (!may_run(ua, row, "quit")) return invalid_command(ua);
    // may_run has refused a null row, so the subtraction is valid. Rows that share a handler still
    // get different indexes: "cancel" is row 3, and "stop" has its own further down although both
    // run cancel_cmd.
    ua->cmd_index = static_cast<int>(row - commands);
    return run_handler(ua, row->handler);
}

bool do_a_dot_command(UAContext* ua) {
    LOGMSG(AL_DEBUG, "Dot command: %s\n", ua->cmd);
    if (ua->argc == 0) return false;
    // A lone dot is answered as a command that did nothing and succeeded. It must be caught before
    // the look-up, where it would be a prefix of every keyword and run the first row, .api.
    if (strcmp(ua->argk[0], ".") == 0) {
        ua->signal_kind(BNET_COMMAND_START);
        ua->signal_kind(BNET_COMMAND_DONE);
        return true;
    }
    const DotCommand* row = find_command(dot_commands, ua->argk[0]);
    if (!may_run(ua, row, ".quit")) return invalid_command(ua);
    // Dot commands run with gui set, whatever the session has chosen. The old value is put back
    // after success and failure alike, which also undoes a change that the handler itself makes to
    // ua->gui. A refused command returns before the flag is touched.
    bool gui = ua->gui;
    ua->gui = true;
    bool done = run_handler(ua, row->handler);
    ua->gui = gui;
    return done;
}

// Gives the full keyword even if an abbreviation was typed. The index isn't checked: it must come
// from cmd_index as do_a_command sets it, and dot commands don't set it.
const char* get_command(int index) {
    return commands[index].keyword;
}

// --- Arguments ------------------------------------------------------------------------------------------------------

bool parse_ua_args(UAContext* ua, bool with_values) {
    // One place more than a command may use, so that a line with too many arguments shows up as
    // argc above MAX_CMD_ARGS instead of being cut off unnoticed.
    char *keywords[MAX_CMD_ARGS + 1], *values[MAX_CMD_ARGS + 1];
    (with_values ? parse_args : parse_args_only)(ua->cmd, &ua->args, &ua->argc, keywords, values, MAX_CMD_ARGS + 1);
    if (ua->argc > MAX_CMD_ARGS) { // what is left out may say where a restore goes
        // The limit named is one lower than MAX_CMD_ARGS because the command word itself takes the
        // first place.
        ua->error_msg("Too many arguments: a command takes at most %d.\n", MAX_CMD_ARGS - 1);
        // Makes the rejected line look empty, so that neither of the do_a_ functions can run it
        // with part of its arguments.
        ua->argc = 0;
        return false;
    }
    // Only the first argc entries are replaced; those behind them keep what an earlier command
    // left and must not be read.
    std::copy_n(keywords, ua->argc, ua->argk);
    std::copy_n(values, ua->argc, ua->argv);
    return true;
}

// Sets the arguments from ready-made pairs instead of a typed line. Keywords must not be null,
// values may be. With too many pairs it returns false and leaves the session as it was.
bool set_ua_args(UAContext* ua, const Argument* arguments, int count) {
    if (count > MAX_CMD_ARGS) return false;
    // Measured in full before copying, because argk and argv will point into the buffer and it
    // must not move afterwards. The pair jobid and 12 needs 6 + 3 bytes with the nulls, 10 with
    // the spare byte, which also keeps the size above zero when count is 0.
    size_t size = 1;
    for (int i = 0; i < count; i++) {
        size += strlen(arguments[i].keyword) + 1 + (arguments[i].value ? strlen(arguments[i].value) + 1 : 0);
    }
    POOLMEM* texts = check_pool_memory_size(get_pool_memory(PM_MESSAGE), static_cast<int32_t>(size));
    char* end = texts;
    // Lays the texts end to end, each with its null. stpcpy returns the address of the null it
    // wrote, so one past it is where the next text starts: "jobid" goes to offset 0, its value
    // "12" to offset 6.
    auto keep = [&end](const char* text) {
        char* place = end;
        end = stpcpy(end, text) + 1;
        return place;
    };
    for (int i = 0; i < count; i++) { // a text may still lie in the old arguments
        ua->argk[i] = keep(arguments[i].keyword);
        ua->argv[i] = arguments[i].value ? keep(arguments[i].value) : nullptr;
    }
    ua->argc = count;
    // Only now may the old buffer go, as the loop may have copied from it. The session owns the
    // new one from here on.
    free_pool_memory(ua->args);
    ua->args = texts;
    // Unlike after a typed line, ua->cmd then holds the command word alone; the other arguments
    // are found only in argk and argv.
    pm_strcpy(ua->cmd, count > 0 ? ua->argk[0] : "");
    return true;
}

// --- help, quit, version --------------------------------------------------------------------------------------------

int help_cmd(UAContext* ua, const char*) {
    ua->send_msg("  Command       Description\n  =======       ===========\n");
    bool found = false;
    for (const Command& row : commands) {
        if (!row.handler) continue;
        // One word after the command asks for that command's details; none, or more than one,
        // prints the whole table. The texts are stored untranslated and pass through gettext when
        // printed.
        if (ua->argc != 2) {
            ua->send_msg("  %-13s %s\n", row.keyword, gettext(row.help));
        } else if (strcasecmp(ua->argk[1], row.keyword) == 0) {
            ua->send_msg("  %-13s %s\n\nArguments:\n\t%s\n", row.keyword, gettext(row.help), row.usage);
            found = true;
        }
    }
    if (ua->argc == 2 && !found) ua->send_msg("\nCan't find %s command.\n\n", ua->argk[1]);
    ua->send_msg("\nWhen at a prompt, entering a period cancels the command.\n\n");
    return 1;
}

// Three forms: "all" lists bare keywords and wins over "item"; "item" sends the usage of one
// command; neither gives one full line for each command. An item that matches no keyword exactly,
// case included, sends nothing and still counts as success.
int qhelp_cmd(UAContext* ua, const char*) {
    bool all = find_arg(ua, "all") > 0;
    int item = all ? -1 : find_arg_with_value(ua, "item");
    for (const Command& row : commands) {
        if (!row.handler) continue;
        if (all) {
            ua->send_msg("%s\n", row.keyword);
        } else if (item < 0) {
            ua->send_msg("%s %s -- %s\n", row.keyword, gettext(row.help), row.usage);
        } else if (strcmp(ua->argv[item], row.keyword) == 0) {
            ua->send_msg("%s\n", row.usage);
        }
    }
    return 1;
}

// Only raises the flag and returns, so run_handler still sends the closing signal. "exit" leads
// here as well, but unlike "quit" it needs the access list's permission.
int quit_cmd(UAContext* ua, const char*) {
    ua->quit = true;
    return 1;
}

int version_cmd(UAContext* ua, const char*) {
    // Taken from the generation that the session's record pins, so a session opened before a
    // reload goes on showing the name and verid of the older configuration.
    const DIRECTOR* me = director_of(ua->jcr->config);
    ua->send_msg("%s Version: %s (%s) %s %s %s %s\n", me->hdr.name, DOZUZE_VERSION, DOZUZE_BUILD_DATE, host_os,
                 distname, distver, me->verid ? me->verid : "");
    return 1;
}
