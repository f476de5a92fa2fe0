// What the file daemon calls: the plug-in's functions, its part in a job's events, and its loading.
#include <cstring>

#include "plugins/common/browse_util.h"
#include "plugins/oracle/build.h"
#include "plugins/oracle/namepipe.h"
#include "plugins/oracle/piece_map.h"
#include "plugins/oracle/piece_nodes.h"
#include "plugins/oracle/store_browse.h"
#include "plugins/oracle/whole_backup.h"

namespace {

// The walk_ calls below all get these same settings, so backup and restore go by one set of rules.
constexpr WalkTexts TEXTS = {.name_parts = 5,
                             .path_bits = 4,
                             .new_root_each_time = false,
                             .stops_on_error = true,
                             .error_type = JOB_FATAL,
                             .checks_packets = true};
constexpr char COMMAND_NAME[] = "SbtLink";
// begin_pieces reads fields [1] to [3], so a command with fewer than four is refused; what follows
// the fourth is cut off.
constexpr size_t FIELDS = 4; // of a backup command

// Valid from newPlugin until freePlugin, which sets pContext to null; the callers use the result
// without a test.
sbtlink_fd_context_t* job_of(bpContext* context) {
    return static_cast<sbtlink_fd_context_t*>(context->pContext);
}

// --- The job's context --------------------------------------------------------------------------------------------------

bRC newPlugin(bpContext* context) {
    auto* job = new sbtlink_fd_context_t(context);
    context->pContext = job;
    job->jobid = static_cast<uint32_t>(get_job_number(context, bVarJobId));
    // 0 means that this job runs the script itself. Job 13 with parent 12 looks for its pieces
    // under 12, by script_jobid(); job 12 with parent 0 looks under its own number.
    job->parent_jobid = static_cast<uint32_t>(get_job_number(context, bVarParentJobId));
    TRACE_STEP(context, "newPlugin JobId=%d. ParentJobId=%d", static_cast<int>(job->jobid),
               static_cast<int>(job->parent_jobid));
    daemon_functions->registerDozuzeEvents(context, bEventJobStart, bEventJobEnd, 0U);
    return bRC_OK;
}

// At the end of the backup, when the storage daemon has said its last word.
bool is_saved(const sbtlink_fd_context_t* job) {
    // The end events below set jobend, so a job that is freed before it has come to its end
    // doesn't count as saved.
    return job->jobend && !job->job_end.has_failed() && !is_job_stopped(job->context);
}

bRC freePlugin(bpContext* context) {
    sbtlink_fd_context_t* job = job_of(context);
    TRACE_STEP(context, "freePlugin JobId=%d", static_cast<int>(job->jobid));
    if (job->job_type == BACKUP_JOB) {
        // A name that is still here belongs to a piece that was taken and not begun; it is given
        // up before the job's part ends.
        if (!job->piece_name.empty()) lose_piece(job, job->piece_name, false);
        // The catalog is asked only about a job that is otherwise saved.
        const bool is_kept = is_saved(job) && get_job_number(context, bVarIsInCatalog) != 0;
        // What end_part hands back is work of the kind that begin_backup returns: it clears the
        // instance's mark and may delete logs.
        if (WhenWhole work = end_part(job->script_jobid(), job->jobid, is_kept)) work();
    }
    // The tree goes now, since release_context may leave the context to the script's thread. The
    // destructor deletes root_node too, so it has to be null by then.
    delete job->root_node;
    job->root_node = job->current_node = nullptr;
    context->pContext = nullptr;
    // Comes last: the context may be gone when this returns.
    release_context(job);
    return bRC_OK;
}

// --- Events -------------------------------------------------------------------------------------------------------------

// "SbtLink:...$FIELD#INSTANCE#PREFIX#OPTIONS": the job that has no parent writes the script and runs it, the others only
// save pieces of their parent's one.
bRC take_backup_command(sbtlink_fd_context_t* job, const char* command) {
    // "SbtLink:x$F#ORCL#full#opts" gives the halves "SbtLink:x" and "F#ORCL#full#opts", and the
    // second gives path_bits F, ORCL, full and opts.
    std::vector<std::string> halves;
    job->path_bits.clear();
    if (SplitString(command, '$', halves) > 1) SplitString(halves[1], '#', job->path_bits);
    // The instance's name becomes part of file names, such as that of its mark in
    // data/ora_scripts, so it may not lead to another folder.
    if (job->path_bits.size() < FIELDS || !is_plain_name(job->path_bits[1])) {
        JOB_MESSAGE(job->context, JOB_FATAL, "Invalid plugin backup path\n");
        PLUGIN_LOG(PL_ERROR, "Invalid plugin backup path.");
        return bRC_Error;
    }
    job->path_bits.resize(FIELDS);
    if (begin_pieces(job) != bRC_OK) return bRC_Error;
    // A further command in the same job replaces the tree of the one before.
    delete job->root_node;
    job->current_node = job->root_node = new root_node_t("@SBTLINK");
    return bRC_OK;
}

// On the thread of the cancel command, beside the job's own.
void cancel(sbtlink_fd_context_t* job) {
    if (!job->plugin_active) return;
    // The flag is set before wake_all, because next_piece looks at it again after waking; the
    // other way round it could go back to waiting. A child job leaves the script alone, which is
    // its parent's.
    job->jobcancel = true;
    if (job->parent_jobid == 0) stopRmanScript(job->jobid);
    wake_all();
}

bool names_this_plugin(const char* command) {
    // Compares what stands before the first colon, or the whole text if there is none. Case
    // counts, and a longer name such as "SbtLink2" doesn't match.
    return std::string_view(command).substr(0, strcspn(command, ":")) == COMMAND_NAME;
}

bRC handlePluginEvent(bpContext* context, bEvent* event, void* value) {
    sbtlink_fd_context_t* job = job_of(context);
    trace_event(context, event, value);
    switch (event->eventType) {
    case bEventJobStart: job->plugin_active = false; break;
    case bEventJobEnd: job->jobend = true; break;
    // The pointer itself carries the level's letter, and nothing is read through it. level_to_run
    // compares it with 'Y' and 'Z'.
    case bEventLevel: job->job_level = static_cast<int>(reinterpret_cast<intptr_t>(value)); break;
    case bEventPluginCommand: job->plugin_active = names_this_plugin(static_cast<const char*>(value)); break;
    case bEventStartBackupJob:
        if (job->plugin_active) job->job_type = BACKUP_JOB;
        break;
    case bEventBackupCommand:
        if (job->plugin_active) return take_backup_command(job, static_cast<const char*>(value));
        break;
    case bEventEndBackupJob:
        if (!job->plugin_active) break;
        job->jobend = true;
        // A failed job's part ends at once, and no work is run for it. That of a saved one waits
        // for freePlugin, which can ask for the catalog's answer.
        if (!is_saved(job)) end_part(job->script_jobid(), job->jobid, false);
        break;
    case bEventStartRestoreJob:
        // No command's name is compared here, so each restore job makes the plug-in active until
        // its end event.
        job->job_type = RESTORE_JOB;
        job->plugin_active = true;
        break;
    case bEventEndRestoreJob: job->plugin_active = false; break;
    case bEventCancelCommand: cancel(job); break;
    case bEventEstimateCommand: return bRC_Skip; // RMAN alone knows, and only when it is through
    default: break;
    }
    return bRC_OK;
}

// --- Items --------------------------------------------------------------------------------------------------------------

bRC startBackupFile(bpContext* context, save_pkt* sp) {
    return walk_startBackupFile(job_of(context), sp, TEXTS);
}

bRC endBackupFile(bpContext* context) {
    return walk_endBackupFile(job_of(context), TEXTS);
}

bRC startRestoreFile(bpContext*, const char*) {
    return bRC_OK;
}

bRC endRestoreFile(bpContext* context) {
    return walk_endRestoreFile(job_of(context), TEXTS);
}

bRC pluginIO(bpContext* context, io_pkt* io) {
    return walk_pluginIO(job_of(context), io, TEXTS);
}

bRC createFile(bpContext* context, restore_pkt* rp) {
    // A restore has no backup command that would have made the root, so the walk gets a function
    // that makes it.
    return walk_createFile(job_of(context), rp, TEXTS, [](const char* name) { return new root_node_t(name); });
}

bRC setFileAttributes(bpContext*, restore_pkt*) {
    return bRC_OK;
}

bRC checkFile(bpContext* context, char* fname) {
    return check_own_file("/@SBTLINK/", job_of(context)->plugin_active, fname);
}

// Needs no job: the requests work on the one store of instances that the whole process shares.
bRC browse(bpContext*, SendInfoToSock* reply, void* socket, const char* request) {
    return answer_browse(reply, socket, request, parsebrowse);
}

// --- The library --------------------------------------------------------------------------------------------------------

pInfo pluginInfo = {sizeof(pInfo), FD_PLUGIN_INTERFACE_VERSION, FD_PLUGIN_MAGIC, "", "", BUILD_DATE,
                    BUILD_VERSION, "oracle rman backup agent"};
pFuncs pluginFuncs = PLUGIN_ENTRIES;

} // namespace

// The daemon finds this by its plain name, hence extern "C" and the visibility. It gets pointers
// to static objects, which stay valid while the library is loaded.
extern "C" [[gnu::visibility("default")]] bRC loadPlugin(bInfo* binfo, bFuncs* bfuncs, pInfo** pinfo, pFuncs** pfuncs) {
    daemon_info = binfo;
    daemon_functions = bfuncs;
    *pinfo = &pluginInfo;
    *pfuncs = &pluginFuncs;
    load_build();
    PLUGIN_LOG(PL_TRACE, "InitQueue.");
    initMap();
    return bRC_OK;
}

extern "C" [[gnu::visibility("default")]] bRC unloadPlugin() {
    // Scripts are ended before the map is reset and the library goes: a thread of theirs that
    // still ran would lose its code.
    unload_build();
    PLUGIN_LOG(PL_TRACE, "DestoryQueue.");
    initMap();
    PLUGIN_LOG(LOG_SHUTDOWN, "unload oracle plugin.");
    return bRC_OK;
}
