// What the file daemon calls, of both builds: commands and options are taken apart by the build, the rest is done here.
#include <curl/curl.h>

#include "plugins/common/browse_util.h"
#include "plugins/vsphere/jobs/build.h"
#include "plugins/vsphere/jobs/targets.h"

// Turns the daemon's calls into work on one vmware_fd_context_t per job. newPlugin() makes it and
// hangs it on pContext, job_of() gets it back in the later calls, and freePlugin() deletes it.
// Events fill it first: job type, level, options, and the root node of a command. The file and I/O
// entries then pass it to the walk functions, together with the texts and rules of the build.
// loadPlugin() must have run before all this, as it sets the daemon's function table and starts
// the libraries.
static vmware_fd_context_t* job_of(bpContext* context) {
    return static_cast<vmware_fd_context_t*>(context->pContext);
}

// --- Commands and options ------------------------------------------------------------------------------------------------------

static bRC read_command(vmware_fd_context_t* job, const std::string& text) {
    const std::string path = build::path_of_command(job, text);
    std::vector<std::string> parts;
    // Text that is no command comes back as an empty path, which has no parts and ends here. The
    // check also makes parts[0] below exist.
    if (SplitString(path, '/', parts) == 0 || parts.size() > build::BACKUP.path_bits) return bRC_Error;
    job->path_bits = parts;
    job->command = path;
    // A job can bring more than one command; each starts without the marks of the one before.
    job->vm_taken = job->vm_succeeded = job->vm_failed = false;
    delete job->root_node;
    // Both pointers are cleared before the new root is built, so neither points at the deleted
    // node in the meantime.
    job->current_node = job->root_node = nullptr;
    job->current_node = job->root_node = new root_node_t(parts[0].c_str());
    return bRC_OK;
}

static bRC read_options(vmware_fd_context_t* job, const std::string& text) {
    const std::vector<std::string> fields = build::read_options(text);
    // Fields 0 to 10 are required, the pool in field 11 is not. Field 3 becomes a folder name
    // below data/, so it must be a plain name: with a slash or dots it could lead elsewhere.
    if (fields.size() < 11 || !is_plain_name(fields[3])) {
        PLUGIN_LOG(PL_ERROR, "vmware restore option of %d fields is invalid.",
                   static_cast<int>(fields.size())); // one is a password
        return bRC_Error;
    }
    MachineRestore& restore = job->restore;
    // Anything but "S" counts as 'N'.
    restore.target = fields[0] == "S" ? 'S' : 'N';
    // Another value leaves the level as it was.
    if (fields[1] == "F" || fields[1] == "I" || fields[1] == "D") restore.level = fields[1][0];
    restore.jobid = atoi(fields[2].c_str());
    job->strPolicyName = fields[3];
    // Host, user and password are kept twice: the disk nodes open their disks with those of the
    // job, while restore holds its own set for finish().
    job->strEsxHostIP = restore.host_ip = fields[4];
    job->strUser = restore.user = fields[5];
    job->strPwd = restore.password = fields[6];
    restore.new_vm = fields[7];
    restore.new_datastore = fields[8];
    restore.new_host = fields[9];
    restore.new_datacenter = fields[10];
    restore.new_pool = fields.size() > 11 ? fields[11] : "";
    build::tell_options(job, fields);
    std::string base;
    GetClientBasePath(base);
    restore.url = job->strServiceUrl = "https://" + job->strEsxHostIP + "/sdk";
    // The base has to end in a slash, since none is added: /b/ and policy P give /b/data/P.
    restore.policy_path = job->strPolicyBasePath = base + "data/" + job->strPolicyName;
    PLUGIN_LOG(PL_DEBUG, "context->strPolicyBasePath:%s.", job->strPolicyBasePath.c_str());
    return bRC_OK;
}

// --- Entries ---------------------------------------------------------------------------------------------------------------------

static bRC newPlugin(bpContext* context) {
    auto* job = new vmware_fd_context_t(context);
    context->pContext = job;
    job->JobId = static_cast<uint32_t>(get_job_number(context, bVarJobId));
    job->ParentJobId = static_cast<uint32_t>(get_job_number(context, bVarParentJobId));
    DEBUG_MESSAGE(context, 100, "newPlugin JobId=%d\n", static_cast<int>(job->JobId));
    DEBUG_MESSAGE(context, 100, "newPlugin ParentJobId=%d\n", static_cast<int>(job->ParentJobId));
    daemon_functions->registerDozuzeEvents(context, bEventJobStart, bEventJobEnd, 0);
    return bRC_OK;
}

static bRC freePlugin(bpContext* context) {
    DEBUG_MESSAGE(context, 100, "freePlugin JobId=%d\n", get_job_number(context, bVarJobId));
    delete job_of(context);
    // Afterwards job_of() gives null, which handlePluginEvent() answers with bRC_Error.
    context->pContext = nullptr;
    return bRC_OK;
}

static bRC handlePluginEvent(bpContext* context, bEvent* event, void* value) {
    vmware_fd_context_t* job = job_of(context);
    if (!job) return bRC_Error;
    const char* text = static_cast<const char*>(value);
    // An event's value is either a pointer to text or a number put into the pointer itself. Both
    // readings are made here, but text may be followed only in the events that carry text. For a
    // level of 'F' the number is 70, and the text would point nowhere.
    auto number = static_cast<int>(reinterpret_cast<intptr_t>(value));
    switch (event->eventType) {
    case bEventJobStart: DEBUG_MESSAGE(context, 0, "JobStart=%s\n", text ? text : ""); return bRC_OK;
    case bEventJobEnd: DEBUG_MESSAGE(context, 0, "JobEnd\n"); return bRC_OK;
    case bEventStartBackupJob:
        DEBUG_MESSAGE(context, 0, "BackupStart\n");
        job->job_type = JOB_BACKUP;
        return bRC_OK;
    case bEventEndBackupJob:
        DEBUG_MESSAGE(context, 0, "BackupEnd\n");
        // The failures that item_failed() gathered over all machines take effect here, so one bad
        // machine doesn't stop the others on the way.
        job->job_end.end(context);
        return bRC_OK;
    case bEventStartRestoreJob:
        DEBUG_MESSAGE(context, 0, "StartRestoreJob\n");
        job->job_type = JOB_RESTORE;
        return bRC_OK;
    case bEventEndRestoreJob:
        DEBUG_MESSAGE(context, 0, "EndRestoreJob\n");
        job->restore.finish(context);
        return bRC_OK;
    case bEventBackupCommand: return read_command(job, text ? text : "");
    case bEventEstimateCommand: return bRC_Skip; // only a snapshot would tell
    case bEventOptionPlugin: return read_options(job, text ? text : "");
    case bEventLevel:
        DEBUG_MESSAGE(context, 0, "JobLevel=%c %d\n", number, number);
        // The level is kept as a character code; the nodes compare it with 'F' and 'I'.
        job->job_level = number;
        return bRC_OK;
    case bEventSince: // the marks of the last backup tell what changed
        DEBUG_MESSAGE(context, 0, "since=%d\n", number);
        return bRC_OK;
    case bEventCancelCommand:
        DEBUG_MESSAGE(context, 0, "Job canceled\n");
        // Only a mark: the disk nodes look at it on their next read or write and then end their
        // data.
        job->jobcancel = 'A';
        return bRC_OK;
    case bEventRestoreCommand:
    case bEventEndFileSet:
    case bEventPluginCommand: return bRC_OK;
    default:
        // Events up to this one are passed over in silence. Higher numbers are reported, yet still
        // answered with bRC_OK, so that an event unknown here doesn't fail the job by its answer.
        if (event->eventType <= bEventComponentInfo) return bRC_OK; // of other kinds of jobs
        JOB_MESSAGE(context, JOB_ERROR, "unknown event=%d\n", static_cast<int>(event->eventType));
        PLUGIN_LOG(PL_ERROR, "unknown event=%d.", static_cast<int>(event->eventType));
        return bRC_OK;
    }
}

static bRC startBackupFile(bpContext* context, save_pkt* sp) {
    return walk_startBackupFile(job_of(context), sp, build::BACKUP);
}
static bRC endBackupFile(bpContext* context) {
    return walk_endBackupFile(job_of(context), build::BACKUP);
}
static bRC startRestoreFile(bpContext*, const char*) {
    return bRC_OK;
}
static bRC endRestoreFile(bpContext* context) {
    return walk_endRestoreFile(job_of(context), build::RESTORE);
}
static bRC pluginIO(bpContext* context, io_pkt* io) {
    bRC result = walk_pluginIO(job_of(context), io, build::BACKUP);
    // Failed reads and writes aren't told here, nor is anything in a build that doesn't stop on
    // errors. The message changes nothing in the result.
    const bool is_told = build::BACKUP.stops_on_error && (io->func == IO_OPEN || io->func == IO_CLOSE);
    if (result == bRC_Error && is_told)
        JOB_MESSAGE(context, JOB_ERROR, io->func == IO_OPEN ? "IO_OPEN Failed\n" : "IO_CLOSE Failed\n");
    return result;
}
static bRC createFile(bpContext* context, restore_pkt* rp) {
    // The walk gets a maker for the root, because a restore has no read_command() to build one
    // beforehand.
    return walk_createFile(job_of(context), rp, build::RESTORE, [](const char* name) { return new root_node_t(name); });
}
// Comes only behind the last data of an item that has all of it, and when the backup has taken the item back.
static bRC setFileAttributes(bpContext* context, restore_pkt* rp) {
    job_of(context)->item_is_whole = rp->type != FT_TAKEN_BACK;
    return bRC_OK;
}

// Accurate jobs: what they saved before is no deleted file. Those of other roots aren't this plug-in's.
static bRC checkFile(bpContext*, char* fname) {
    // The prefix has 9 characters with its last slash. A shorter name is compared as it is and
    // doesn't match, and neither does a folder such as /@VMWARE2/.
    return std::string_view(fname).substr(0, 9) == "/@VMWARE/" ? bRC_Seen : bRC_OK;
}

static bRC browse(bpContext*, SendInfoToSock* reply, void* socket, const char* request) {
    return answer_browse(reply, socket, request, build::browse);
}

// --- Loading ---------------------------------------------------------------------------------------------------------------------

static pInfo pluginInfo = {
    sizeof(pInfo),  FD_PLUGIN_INTERFACE_VERSION, FD_PLUGIN_MAGIC, "Dozuze", "Dozuze", build::DATE,
    build::VERSION, build::DESCRIPTION};
static pFuncs pluginFuncs = PLUGIN_ENTRIES;

extern "C" __attribute__((visibility("default"))) bRC loadPlugin(bInfo* binfo, bFuncs* bfuncs, pInfo** pinfo,
                                                                 pFuncs** pfuncs) {
    // Set first, because what is loaded below may already log or call the daemon.
    daemon_info = binfo;
    daemon_functions = bfuncs;
    *pinfo = &pluginInfo;
    *pfuncs = &pluginFuncs;
    // libcurl wants this before any other use of it, so it precedes build::load().
    curl_global_init(CURL_GLOBAL_DEFAULT);
    build::load();
    vtConf_Item.load_ConfInfo();
    VDDKLibInit(build::DISK_LOG);
    return bRC_OK;
}

extern "C" __attribute__((visibility("default"))) bRC unloadPlugin() {
    // Taken down in the reverse order of loadPlugin(): the disk library, the build, and curl last.
    VDDKLibUnInit();
    build::unload();
    curl_global_cleanup();
    return bRC_OK;
}
