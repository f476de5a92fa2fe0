// What the file daemon calls. A plug-in line of a file set names an instance, a database or a table, and options for the
// dump tool:
//
//     mysql:/@MYSQL/INSTANCE[/DATABASE[/TABLE]]/[OPTIONS]        such as mysql:/@MYSQL/shop/[--single-transaction]
//
// and these are the options of a restore:
//
//     mysql:F[&DATABASE]              dumps, into a database of another name if one is given
//     mysql:I[&A[&FOLDER[&TIME]]]     logs too ("D" is the same): with A they are replayed, up to the TIME; FOLDER is where
//                                     their files go, NO that of the instance
#include <cstring>

#include "plugins/common/browse_util.h"
#include "plugins/mysql/commands.h"
#include "plugins/mysql/dump_nodes.h"
#include "plugins/mysql/job.h"
#include "plugins/mysql/log_replay.h"
#include "plugins/mysql/root_instance.h"

static constexpr char DATE[] = "2017-11-01", VERSION[] = "4168", FILE_VERSION[] = "18012601";

// parse_command and the item callbacks share these settings, so that the path it cuts to
// WALK.path_bits elements has the depth that the walk goes by.
static constexpr WalkTexts WALK = {6, 6, false, false, JOB_FATAL, true};

// Valid only between newPlugin, which sets pContext, and freePlugin, which clears it: the
// callbacks use the result without a check.
static mysql_fd_context_t* job_of(bpContext* context) {
    return static_cast<mysql_fd_context_t*>(context->pContext);
}

// --- The life of a job --------------------------------------------------------------------------------------------------

static bRC newPlugin(bpContext* context) {
    context->pContext = new mysql_fd_context_t(context);
    TRACE_STEP(context, "newPlugin JobId=%d", get_job_number(context, bVarJobId));
    // The 0 ends the list of events.
    daemon_functions->registerDozuzeEvents(context, bEventJobStart, bEventJobEnd, 0);
    return bRC_OK;
}

static bRC freePlugin(bpContext* context) {
    TRACE_STEP(context, "freePlugin JobId=%d", get_job_number(context, bVarJobId));
    delete job_of(context);
    // Cleared, since job_of would otherwise still hand out the deleted job.
    context->pContext = nullptr;
    return bRC_OK;
}

// --- Commands and options -----------------------------------------------------------------------------------------------

static bRC refuse_command(mysql_fd_context_t* job, const std::string& why) {
    // The text goes through "%s", since it may quote a piece of the command, and a percent sign in
    // that must not be read as a format.
    JOB_MESSAGE(job->context, JOB_ERROR, "%s\n", why.c_str());
    PLUGIN_LOG(PL_ERROR, "%s", why.c_str());
    return bRC_Error;
}

// Takes the command apart from the outside in: mysql:/@MYSQL/shop/[--single-transaction] is split
// at ':' for the path, then at '/' for its elements, of which the last has to hold the bracketed
// options. What is left of the elements becomes job->path_bits, and a new root node is set up for
// the walk.
static bRC parse_command(mysql_fd_context_t* job, const char* command) {
    std::vector<std::string> parts, elements;
    SplitString(command, ':', parts);
    const std::string path = parts.size() > 1 ? parts[1] : "";
    if (!path.starts_with('/')) return refuse_command(job, "Path does not begin with a '/'");
    SplitString(path, '/', elements);
    if (elements.size() > WALK.path_bits) elements.resize(WALK.path_bits);
    if (elements.empty() || elements.back().find('[') == std::string::npos)
        return refuse_command(job, "Backup DumpOption is NULL");
    // With --where='at > 10:30' the path would end in "10", without its bracket. A ':' behind the
    // closing bracket does no harm and passes.
    if (parts.size() > 2 && !path.ends_with(']')) // behind the ':' some of them would be lost
        return refuse_command(job, "Dump options can't have a ':'. A time does without: --where='at > 20240101120000'");
    // A reference into elements, good only until pop_back() below; options is a copy and is still
    // there for the trace.
    const std::string& bracketed = elements.back();
    // Cuts off the first and the last character, so "[--quick]" gives "--quick". "[]" has just two
    // and gives no options.
    std::string options = bracketed.size() > 2 ? bracketed.substr(1, bracketed.size() - 2) : "", refused;
    // The message names a refused option only up to its '=', so its value gets into neither the
    // job's messages nor the log. Without a '=' find() returns npos, and the whole option is
    // named.
    if (!split_dump_options(options, job->dump_options, refused))
        return refuse_command(job,
                              "The dump option " + refused.substr(0, refused.find('=')) + " is not possible here.");
    elements.pop_back();
    TRACE_STEP(job->context, "DumpOption = %s", options.c_str());

    job->path_bits = elements;
    // A job may get more than one command, so the former tree goes first. Both pointers are reset,
    // since current_node would otherwise still point to a deleted node.
    delete job->root_node;
    job->current_node = job->root_node = nullptr;
    job->current_node = job->root_node = new root_node_t(ROOT_NAME);
    return bRC_OK;
}

// Reads the fields behind the first ':', so that later ones, as in a time, stay in their field.
// "mysql:I&A&NO&TIME" gives level 'I', res_log true, an empty strNewBinLogPath and TIME in
// strResTime.
static bRC parse_option(mysql_fd_context_t* job, const std::string& option) {
    JOB_MESSAGE(job->context, JOB_INFO, "Mysql_Log: Restore Option = %s\n", option.c_str());
    size_t colon = option.find(':');
    if (colon == option.npos) {
        PLUGIN_LOG(PL_ERROR, "restore option invalid.");
        return bRC_Error;
    }
    // Everything but the level starts afresh, so that nothing of an earlier option lives on when
    // this one leaves fields out.
    job->strNewDBName.clear();
    job->strNewBinLogPath.clear();
    job->strResTime.clear();
    job->res_log = false;
    std::vector<std::string> fields;
    SplitString(option.substr(colon + 1), '&', fields);
    // Makes the accesses up to fields[3] valid: "F" alone becomes "F" and three empty fields, and
    // an empty field means that nothing was given.
    fields.resize(std::max<size_t>(fields.size(), 4));
    // The whole field has to match. Any other is accepted without an error, and job_reslevel stays
    // as it was.
    if (fields[0] != "F" && fields[0] != "I" && fields[0] != "D") return bRC_OK;
    job->job_reslevel = fields[0][0];
    if (job->job_reslevel == 'F') {
        job->strNewDBName = fields[1];
        PLUGIN_LOG(PL_DEBUG, "full restore. new dbname=%s.", job->strNewDBName.c_str());
        return bRC_OK;
    }
    job->res_log = fields[1] == "A";
    if (fields[2] != "NO") job->strNewBinLogPath = fields[2];
    job->strResTime = fields[3];
    PLUGIN_LOG(PL_DEBUG, "%s restore. new bin log path=%s. restore to time point:%s.",
               job->job_reslevel == 'I' ? "incremental" : "differential", job->strNewBinLogPath.c_str(),
               job->strResTime.c_str());
    // No time means no limit. parse_stop_time() tells by a negative result that it can't read one.
    if (job->strResTime.empty() || parse_stop_time(job->strResTime) >= 0) return bRC_OK;
    // Else everything would be replayed, what was to be undone too.
    JOB_MESSAGE(job->context, JOB_FATAL, "Mysql_Log: The time to stop at is no date and time: %s\n",
                job->strResTime.c_str());
    return bRC_Error;
}

// --- Events -------------------------------------------------------------------------------------------------------------

static bRC handlePluginEvent(bpContext* context, bEvent* event, void* value) {
    // What value holds depends on the event: text is only to be read where the event brings a
    // string.
    mysql_fd_context_t* job = job_of(context);
    auto* text = static_cast<const char*>(value);
    trace_event(context, event, value);
    switch (event->eventType) {
    case bEventJobStart: job->plugin_active = false; return bRC_OK;
    case bEventJobEnd: job->jobend = true; return bRC_OK;
    // The level is the pointer's own value, not something it points to.
    case bEventLevel: job->job_level = static_cast<int>(reinterpret_cast<intptr_t>(value)); return bRC_OK;
    // Decides whether this job's later backup events matter here: after a command with another
    // prefix they return bRC_OK and do nothing.
    case bEventPluginCommand: job->plugin_active = strncmp(text, "mysql:", 6) == 0; return bRC_OK;
    case bEventStartBackupJob:
        if (!job->plugin_active) return bRC_OK;
        job->job_type = BACKUP_JOB;
        // strchr() also finds the zero that ends "FID", so a level that was never set would pass
        // without the second test.
        if (strchr("FID", job->job_level) && job->job_level) return bRC_OK;
        PLUGIN_LOG(PL_ERROR, "Invalid job level %c.", job->job_level);
        return bRC_Error;
    case bEventBackupCommand: return job->plugin_active ? parse_command(job, text) : bRC_OK;
    case bEventEndBackupJob:
        if (!job->plugin_active) return bRC_OK;
        job->at_end.end(context);
        job->jobend = true;
        return bRC_OK;
    case bEventStartRestoreJob:
        job->job_type = RESTORE_JOB;
        // No command prefix is looked at in a restore, so the flag is set here; checkFile and a
        // cancel depend on it.
        job->plugin_active = true;
        return bRC_OK;
    case bEventOptionPlugin: return parse_option(job, text);
    case bEventEndRestoreJob:
        finish_restore(job);
        job->plugin_active = false;
        return bRC_OK;
    case bEventCancelCommand:
        if (job->plugin_active) job->cancel();
        return bRC_OK;
    case bEventEstimateCommand: return bRC_Skip; // a dump's size is known when it is made
    default: return bRC_OK;
    }
}

// --- Items --------------------------------------------------------------------------------------------------------------

static bRC startBackupFile(bpContext* context, save_pkt* sp) {
    return walk_startBackupFile(job_of(context), sp, WALK);
}

static bRC endBackupFile(bpContext* context) {
    return walk_endBackupFile(job_of(context), WALK);
}

static bRC startRestoreFile(bpContext* context, const char*) {
    TRACE_STEP(context, "startRestoreFile");
    return bRC_OK;
}

static bRC createFile(bpContext* context, restore_pkt* rp) {
    // Both flags belong to one item, while the job lives through many. This one stays false when
    // an item breaks off, as only setFileAttributes sets it.
    job_of(context)->is_item_whole = false;
    job_of(context)->keeps_existing = rp->replace == 'n' || rp->replace == 'w' || rp->replace == 'o';
    return walk_createFile(job_of(context), rp, WALK, [](const char* name) { return new root_node_t(name); });
}

// Comes only behind the last data of an item that has all of it, and when the backup has taken the item back.
static bRC setFileAttributes(bpContext* context, restore_pkt* rp) {
    job_of(context)->is_item_whole = rp->type != FT_TAKEN_BACK;
    return bRC_OK;
}

static bRC endRestoreFile(bpContext* context) {
    return walk_endRestoreFile(job_of(context), WALK);
}

static bRC pluginIO(bpContext* context, io_pkt* io) {
    return walk_pluginIO(job_of(context), io, WALK);
}

static bRC checkFile(bpContext* context, char* fname) {
    return check_own_file("/@MYSQL/", job_of(context)->plugin_active, fname);
}

// Works without a job: the context isn't used, so the answer can't depend on what parse_command
// has set.
static bRC browse(bpContext*, SendInfoToSock* reply, void* socket, const char* request) {
    return answer_browse(reply, socket, request, parsebrowse);
}

// --- Loading ------------------------------------------------------------------------------------------------------------

static pInfo pluginInfo = {sizeof(pInfo), FD_PLUGIN_INTERFACE_VERSION, FD_PLUGIN_MAGIC, "", "", DATE,
                           VERSION,       "mysql backup agent"};
// Static, like pluginInfo, since loadPlugin hands out the address, which has to outlast that call.
static pFuncs pluginFuncs = PLUGIN_ENTRIES;

// C linkage and default visibility keep the plain name findable in the shared object, also when
// other symbols are hidden.
extern "C" __attribute__((visibility("default"))) bRC loadPlugin(bInfo* binfo, bFuncs* bfuncs, pInfo** pinfo,
                                                                 pFuncs** pfuncs) {
    constexpr unsigned STARTUP = 1;
    PLUGIN_LOG(STARTUP, "load mysql plugin.bdate<%s> bversion<%s> fileversion<%s>.", DATE, VERSION, FILE_VERSION);
    // Stored before anything else is set up, since newPlugin and later callbacks reach the daemon
    // through these pointers.
    daemon_info = binfo;
    daemon_functions = bfuncs;
    *pinfo = &pluginInfo;
    *pfuncs = &pluginFuncs;
    // Called here since the client library's start isn't thread-safe, and the first connections of
    // several jobs could otherwise run into each other.
    mysql_library_init(0, nullptr, nullptr); // for all connections of the process, until the plug-in is unloaded
    vtConf_Item.load_ConfInfo();
    remove_remains();
    return bRC_OK;
}

extern "C" __attribute__((visibility("default"))) bRC unloadPlugin() {
    constexpr unsigned SHUTDOWN = 2;
    PLUGIN_LOG(SHUTDOWN, "unload mysql plugin.");
    // The counterpart of mysql_library_init() in loadPlugin. Connections have to be closed by
    // then, as the client library can't be used afterwards.
    mysql_library_end();
    return bRC_OK;
}
