// What the file daemon calls of the older build. Its commands and options are split at '$':
//
//     vmware:/@VMWARE/policy$host$-$-/machine&datacenter&host$...
//     vmware:S or N$level$JobId$policy$host$user$password$new name$datastore$host$datacenter
#include <curl/curl.h>

#include "plugins/common/browse_util.h"
#include "plugins/vmware-old/nodes.h"
#include "plugins/vmware-old/targets.h"

// Both go into pluginInfo and into the log line of loadPlugin, so the daemon and the log name the
// same build.
static const char BUILT[] = "2016-05-31", VERSION[] = "4165";

// Every walk_ call below gets this one record, so the steps of a job can't disagree about it. The
// values are positional and follow the order of the fields in WalkTexts.
static const WalkTexts WALK = {6, 5, true, false, JOB_ERROR, false};

// The job that newPlugin stored; null again after freePlugin.
static vmware_fd_context_t* job_of(bpContext* context) {
    return static_cast<vmware_fd_context_t*>(context->pContext);
}

// Turns a backup command into path_bits and a fresh root node. The nodes read their parts later:
// the root takes policy and host from path_bits[1], the service takes the machines from
// path_bits[2].
static bRC read_command(vmware_fd_context_t* job, const std::string& text) {
    // Without a ':' start becomes the text's length, so the path is empty and is refused below.
    // For an empty text both arguments of min are the largest size_t, and adding 1 wraps to 0,
    // which substr accepts. In "vmware:/@VMWARE/..." the ':' is at 6 and the path starts at 7.
    size_t start = std::min(text.find(':'), text.size() - 1) + 1;
    const std::string path = text.substr(start, text.find(':', start) - start);
    if (path.empty() || path[0] != '/') {
        JOB_MESSAGE(job->context, JOB_ERROR, "Path does not begin with a '/'\n");
        PLUGIN_LOG(PL_ERROR, "Path does not begin with a '/'.");
        return bRC_Error;
    }
    job->path_bits.clear();
    // path_bits[0] becomes the root's name and is compared with "@VMWARE" later, so the split must
    // not yield an empty piece for the leading '/'.
    if (SplitString(path, '/', job->path_bits) == 0) return bRC_Error;
    // current_node may point into the old tree, so both pointers are cleared along with it.
    // Clearing them before new also means that a throwing allocation leaves no pointer to a
    // deleted node.
    delete job->root_node;
    job->current_node = job->root_node = nullptr;
    job->current_node = job->root_node = new root_node_t(job->path_bits[0].c_str());
    return bRC_OK;
}

static bRC read_options(vmware_fd_context_t* job, const std::string& text) {
    std::vector<std::string> fields;
    SplitString(text.substr(text.find(':') + 1), '$', fields);
    // All eleven fields must be there before any is read, since the code below goes up to
    // fields[10]. fields[3] must be a plain name because it becomes a directory name in
    // policy_path. On refusal the job and its restore keep their earlier values, and the log gets
    // only the number of fields.
    if (fields.size() < 11 || !is_plain_name(fields[3])) {
        PLUGIN_LOG(PL_ERROR, "error restore option of %d fields.",
                   static_cast<int>(fields.size())); // one is a password
        return bRC_OK;
    }
    MachineRestore& restore = job->restore;
    // Anything but "S" is taken as 'N'. The level is stricter: a text other than "F", "I" or "D"
    // leaves the earlier value in place.
    restore.target = fields[0] == "S" ? 'S' : 'N';
    if (fields[1] == "F" || fields[1] == "I" || fields[1] == "D") restore.level = fields[1][0];
    restore.jobid = atoi(fields[2].c_str());
    job->strPolicyName = fields[3];
    // Host, user and password are kept twice: the restore works from its own record, while
    // file_node_t opens its disks with the job's copies. The chained assignments keep the two
    // equal.
    job->strEsxHostIP = restore.host_ip = fields[4];
    job->strUser = restore.user = fields[5];
    job->strPwd = restore.password = fields[6];
    restore.new_vm = fields[7];
    restore.new_datastore = fields[8];
    restore.new_host = fields[9];
    restore.new_datacenter = fields[10];
    std::string base;
    GetClientBasePath(base);
    restore.url = job->strServiceUrl = "https://" + job->strEsxHostIP + "/sdk";
    // No separator is put after base, so it has to end in one: "/b/" and policy "daily" give
    // "/b/data/daily". The service node builds the same path in a backup.
    restore.policy_path = job->strPolicyBasePath = base + "data/" + job->strPolicyName;
    return bRC_OK;
}

// --- Entries ---------------------------------------------------------------------------------------------------------------------

static bRC newPlugin(bpContext* context) {
    // The daemon's context holds the only pointer to the job, and freePlugin deletes it.
    auto* job = new vmware_fd_context_t(context);
    context->pContext = job;
    job->JobId = get_job_number(context, bVarJobId);
    DEBUG_MESSAGE(context, 100, "newPlugin JobId=%d\n", job->JobId);
    // The 0 ends the list of events; an event added here has to go before it.
    daemon_functions->registerDozuzeEvents(context, bEventJobStart, bEventJobEnd, 0);
    return bRC_OK;
}

static bRC freePlugin(bpContext* context) {
    delete job_of(context);
    // With the pointer cleared, a late event gets bRC_Error from handlePluginEvent instead of
    // reaching a deleted job.
    context->pContext = nullptr;
    return bRC_OK;
}

// Logs the request and leaves the caller's value untouched, yet answers OK.
static bRC getPluginValue(bpContext*, pVariable var, void*) {
    PLUGIN_LOG(PL_DEBUG, "getPluginValue var=%d.", var);
    return bRC_OK;
}
static bRC setPluginValue(bpContext*, pVariable var, void*) {
    PLUGIN_LOG(PL_DEBUG, "setPluginValue var=%d.", var);
    return bRC_OK;
}

static bRC handlePluginEvent(bpContext* context, bEvent* event, void* value) {
    vmware_fd_context_t* job = job_of(context);
    if (!job) return bRC_Error;
    // What value holds depends on the event. It is followed as a text only for the command and the
    // options; for bEventLevel the pointer itself is the number and must not be dereferenced.
    const char* text = static_cast<const char*>(value);
    switch (event->eventType) {
    case bEventStartBackupJob: job->job_type = JOB_BACKUP; return bRC_OK;
    case bEventEndBackupJob: job->job_end.end(context); return bRC_OK;
    case bEventStartRestoreJob: job->job_type = JOB_RESTORE; return bRC_OK;
    case bEventEndRestoreJob: job->restore.finish(context); return bRC_OK;
    // A null text is read as "", which read_command refuses.
    case bEventBackupCommand: return read_command(job, text ? text : "");
    case bEventOptionPlugin: return read_options(job, text ? text : "");
    case bEventLevel: job->job_level = static_cast<int>(reinterpret_cast<intptr_t>(value)); return bRC_OK;
    // Only sets a flag. The disk's read and write test it before each block, so a block already
    // under way is finished first.
    case bEventCancelCommand: job->jobcancel = 'A'; return bRC_OK;
    case bEventJobStart:
    case bEventJobEnd:
    case bEventRestoreCommand:
    case bEventSince:
    case bEventEndFileSet:
    case bEventPluginCommand: return bRC_OK;
    default:
        // Relies on the order of the event enumeration: values up to bEventComponentInfo are
        // passed over quietly, and only higher ones are reported.
        if (event->eventType <= bEventComponentInfo) return bRC_OK; // of other kinds of jobs
        JOB_MESSAGE(context, JOB_ERROR, "unknown event=%d\n", static_cast<int>(event->eventType));
        return bRC_OK;
    }
}

static bRC startBackupFile(bpContext* context, save_pkt* sp) {
    return walk_startBackupFile(job_of(context), sp, WALK);
}
static bRC endBackupFile(bpContext* context) {
    return walk_endBackupFile(job_of(context), WALK);
}
static bRC startRestoreFile(bpContext*, const char*) {
    return bRC_OK;
}
static bRC endRestoreFile(bpContext* context) {
    return walk_endRestoreFile(job_of(context), WALK);
}
static bRC pluginIO(bpContext* context, io_pkt* io) {
    return walk_pluginIO(job_of(context), io, WALK);
}
// bEventRestoreCommand builds no tree, so a restore gets its root from this lambda, under the name
// it is given, and not from read_command.
static bRC createFile(bpContext* context, restore_pkt* rp) {
    return walk_createFile(job_of(context), rp, WALK, [](const char* name) { return new root_node_t(name); });
}
static bRC setFileAttributes(bpContext*, restore_pkt*) {
    return bRC_OK;
}
static bRC checkFile(bpContext*, char* fname) {
    // The prefix is nine characters long with both slashes, so "/@VMWARE/p" matches but "/@VMWARE"
    // and "/@VMWARE2/p" don't. A shorter name is no problem, since substr cuts the count.
    return std::string_view(fname).substr(0, 9) == "/@VMWARE/" ? bRC_Seen : bRC_OK;
}
static bRC browse(bpContext*, SendInfoToSock* reply, void* socket, const char* request) {
    // Declared outside the lambda, so the session lives until answer_browse returns and is then
    // closed by its destructor.
    COlderSession session;
    return answer_browse(reply, socket, request, [&](const std::string& text, std::string& answer) {
        return session.AgentBrowse(text, answer);
    });
}

static pInfo pluginInfo = {sizeof(pInfo), FD_PLUGIN_INTERFACE_VERSION, FD_PLUGIN_MAGIC, "Dozuze", "Dozuze", BUILT,
                           VERSION,       "vmware backup online agent"};
// Positional: the order must be that of pFuncs. Entries with equal signatures, such as
// getPluginValue and setPluginValue or endBackupFile and endRestoreFile, could be swapped without
// a compile error.
static pFuncs pluginFuncs = {sizeof(pFuncs),
                             FD_PLUGIN_INTERFACE_VERSION,
                             newPlugin,
                             freePlugin,
                             getPluginValue,
                             setPluginValue,
                             handlePluginEvent,
                             startBackupFile,
                             endBackupFile,
                             startRestoreFile,
                             endRestoreFile,
                             pluginIO,
                             createFile,
                             setFileAttributes,
                             checkFile,
                             browse,
                             nullptr};

// extern "C" and default visibility keep the plain name in the symbol table, where the daemon
// looks it up.
extern "C" __attribute__((visibility("default"))) bRC loadPlugin(bInfo* binfo, bFuncs* bfuncs, pInfo** pinfo,
                                                                 pFuncs** pfuncs) {
    // Stored first, because newPlugin and the other entries call the daemon through these globals.
    daemon_info = binfo;
    daemon_functions = bfuncs;
    PLUGIN_LOG(1, "load vmware plugin.bdate<%s> bversion<%s>.", BUILT, VERSION);
    *pinfo = &pluginInfo;
    *pfuncs = &pluginFuncs;
    std::string base;
    if (GetProgramBasePath(base)) SetClientBasePath(base);
    // The global set-up of curl belongs here, before a job can use the library, because it isn't
    // thread-safe in every version.
    curl_global_init(CURL_GLOBAL_DEFAULT);
    LoadAgentConfInfo();
    VDDKLibInit();
    return bRC_OK;
}

extern "C" __attribute__((visibility("default"))) bRC unloadPlugin() {
    // Takes down in the reverse order of loadPlugin: the disk library first, then curl.
    VDDKLibUnInit();
    curl_global_cleanup();
    PLUGIN_LOG(2, "unload vmware plugin.");
    return bRC_OK;
}
