// What the file daemon calls.
#include <cstring>

#include "objstore/oss/oss_helper.h"
#include "plugins/objstore/object_node.h"

static constexpr char DATE[] = "2017-11-01", VERSION[] = "4168", FILE_VERSION[] = "17090801";

static oss_fd_context_t* job_of(bpContext* context) {
    return static_cast<oss_fd_context_t*>(context->pContext);
}

// A step, in the daemon's debug output and in the log.
static void trace(bpContext* context, const char* step) {
    DEBUG_MESSAGE(context, 100, "%s\n", step);
    PLUGIN_LOG(PL_DEBUG, "%s.", step);
}
static void trace(bpContext* context, const char* step, const char* text) {
    DEBUG_MESSAGE(context, 100, "%s%s\n", step, text);
    PLUGIN_LOG(PL_DEBUG, "%s%s.", step, text);
}
static void trace(bpContext* context, const char* step, int number) {
    DEBUG_MESSAGE(context, 100, "%s%d\n", step, number);
    PLUGIN_LOG(PL_DEBUG, "%s%d.", step, number);
}

// --- The life of a job --------------------------------------------------------------------------------------------------

static bRC newPlugin(bpContext* context) {
    context->pContext = new oss_fd_context_t(context);
    trace(context, "newPlugin JobId=", get_job_number(context, bVarJobId));
    daemon_functions->registerDozuzeEvents(context, bEventJobStart, bEventJobEnd, 0);
    return bRC_OK;
}

static bRC freePlugin(bpContext* context) {
    trace(context, "freePlugin JobId=", get_job_number(context, bVarJobId));
    delete job_of(context);
    context->pContext = nullptr;
    return bRC_OK;
}

// --- Commands -----------------------------------------------------------------------------------------------------------

static bRC refuse(oss_fd_context_t* job, JobMessageType type, const std::string& why) {
    JOB_MESSAGE(job->context, type, "%s\n", why.c_str());
    PLUGIN_LOG(PL_ERROR, "%s", why.c_str());
    return bRC_Error;
}

// "objstore:/ANYTHING/INSTANCE/BUCKET/OBJECT"; a second colon ends it, and so does one last '/'. What stands behind the colon
// was meant as a part of the object's name, so nothing is saved under the shorter one; older backups have done so, and what
// they saved comes back to where it was.
static bRC parse_command(oss_fd_context_t* job, const char* command, bool is_restore) {
    job->root_node.reset();
    const std::vector<std::string> parts = splitString(command, ':', 3);
    std::string path = parts.size() > 1 ? parts[1] : "";
    trace(job->context, "path = ", path.c_str());
    if (!path.starts_with('/')) return refuse(job, JOB_ERROR, "Path does not begin with a '/'");
    if (path.ends_with('/')) path.pop_back();
    if (parts.size() > 2 && !parts[2].empty() && !is_restore) {
        return refuse(job, JOB_ERROR,
                      std::string("Oss_Log: An object whose name has a colon can't be saved: ") + command);
    }

    size_t slashes[4] = {};
    for (int i = 1; i < 4 && slashes[i - 1] != path.npos; i++) slashes[i] = path.find('/', slashes[i - 1] + 1);
    if (std::find(std::begin(slashes), std::end(slashes), path.npos) != std::end(slashes)) {
        return refuse(job, JOB_ERROR, std::string("the cmd:") + command + " is invalid.");
    }
    job->strInsName = path.substr(slashes[1] + 1, slashes[2] - slashes[1] - 1);
    job->strBucketName = path.substr(slashes[2] + 1, slashes[3] - slashes[2] - 1);
    job->strObjectName = path.substr(slashes[3] + 1);
    if (!GetConfItem(job->strInsName, job->sConf_Item)) {
        return refuse(job, JOB_FATAL, "Oss_Log: Can't get oss instance(" + job->strInsName + ")config information.");
    }
    job->root_node = std::make_unique<ObjectNodeInfo>(job);
    return bRC_OK;
}

// --- Events -------------------------------------------------------------------------------------------------------------

static bRC handlePluginEvent(bpContext* context, bEvent* event, void* value) {
    oss_fd_context_t* job = job_of(context);
    auto* text = static_cast<const char*>(value);
    auto number = static_cast<int>(reinterpret_cast<intptr_t>(value));
    switch (event->eventType) {
    case bEventJobStart:
        trace(context, "JobStart=", text);
        job->plugin_active = false;
        break;
    case bEventJobEnd:
        trace(context, "JobEnd");
        job->jobend = true;
        break;
    case bEventPluginCommand:
        trace(context, "bEventPluginCommand ", text);
        job->plugin_active = strncmp(text, "objstore:", 9) == 0;
        break;
    case bEventStartBackupJob:
        if (!job->plugin_active) break;
        trace(context, "BackupStart");
        job->job_type = BACKUP_JOB;
        break;
    case bEventEndBackupJob:
        trace(context, "BackupEnd");
        if (job->plugin_active) job->jobend = true;
        break;
    case bEventStartRestoreJob:
        trace(context, "StartRestoreJob");
        job->job_type = RESTORE_JOB;
        job->plugin_active = true;
        break;
    case bEventEndRestoreJob:
        trace(context, "EndRestoreJob");
        job->plugin_active = false;
        break;
    case bEventBackupCommand:
    case bEventEstimateCommand:
    case bEventRestoreCommand:
        if (!job->plugin_active) break;
        trace(context, event->eventType == bEventRestoreCommand ? "restore command=" : "backup command=", text);
        return parse_command(job, text, event->eventType == bEventRestoreCommand);
    case bEventLevel: trace(context, "JobLevel=", FormatString("%c %d", number, number).c_str()); break;
    case bEventSince: trace(context, "since=", number); break;
    case bEventCancelCommand:
        trace(context, "Job cancel");
        if (job->plugin_active) job->jobcancel = true;
        break;
    case bEventOptionPlugin:
        JOB_MESSAGE(context, JOB_INFO, "Oss_Log: Restore Option = %s\n", text);
        PLUGIN_LOG(PL_DEBUG, "restore option=%s.", text);
        break;
    default: trace(context, "Ignored event=", static_cast<int>(event->eventType));
    }
    return bRC_OK;
}

// --- Items --------------------------------------------------------------------------------------------------------------

// A packet of another size comes from a daemon that was built with another one.
template<class Packet>
static bool check_size(bpContext* context, const Packet* packet, const char* name) {
    constexpr int size = sizeof(Packet);
    if (packet->pkt_size == size && packet->pkt_end == size) return true;
    JOB_MESSAGE(context, JOB_FATAL, "%s size mismatch - sizeof(struct %s) = %d, pkt_size = %d, pkt_end = %d\n", name,
                name, size, packet->pkt_size, packet->pkt_end);
    return false;
}

template<class... Arguments>
static bRC call_node(bpContext* context, const char* step, bRC (ObjectNodeInfo::*call)(Arguments...),
                     Arguments... arguments) {
    ObjectNodeInfo* node = job_of(context)->root_node.get();
    const bRC answer = node ? (node->*call)(arguments...) : bRC_Error;
    trace(context, step, answer);
    return answer;
}

static bRC startBackupFile(bpContext* context, save_pkt* sp) {
    if (!check_size(context, sp, "save_pkt")) return bRC_Error;
    return call_node(context, "startBackupFile done - retval = ", &ObjectNodeInfo::startBackupFile, sp);
}

static bRC endBackupFile(bpContext* context) {
    return call_node(context, "endBackupFile done - retval = ", &ObjectNodeInfo::endBackupFile);
}

static bRC startRestoreFile(bpContext* context, const char*) {
    trace(context, "startRestoreFile");
    return bRC_OK;
}

static bRC createFile(bpContext* context, restore_pkt* rp) {
    return call_node(context, "createFile done - retval = ", &ObjectNodeInfo::createFile, rp);
}

static bRC setFileAttributes(bpContext* context, restore_pkt* rp) {
    trace(context, "setFileAttributes");
    ObjectNodeInfo* node = job_of(context)->root_node.get();
    if (node && rp->type == FT_TAKEN_BACK) node->drop_restore();
    return bRC_OK;
}

static bRC endRestoreFile(bpContext* context) {
    return call_node(context, "endRestoreFile done - retval = ", &ObjectNodeInfo::endRestoreFile);
}

static bRC pluginIO(bpContext* context, io_pkt* io) {
    ObjectNodeInfo* node = job_of(context)->root_node.get();
    io->io_errno = 0;
    if (!check_size(context, io, "io_pkt") || !node) return bRC_Error;
    switch (io->func) {
    case IO_OPEN: return node->pluginIoOpen(io);
    case IO_READ: return node->pluginIoRead(io);
    case IO_WRITE: return node->pluginIoWrite(io);
    case IO_CLOSE: return node->pluginIoClose(io);
    default: return bRC_OK;
    }
}

// An object that this job didn't save isn't gone for that. Other files are none of the plug-in's business.
static bRC checkFile(bpContext* context, char* fname) {
    if (!job_of(context)->plugin_active || strncmp(fname, ROOT, strlen(ROOT)) != 0) return bRC_OK;
    trace(context, "marked as seen ", fname);
    return bRC_Seen;
}

static bRC browse(bpContext*, SendInfoToSock* reply, void* socket, const char* request) {
    std::string text;
    if (!request || !parsebrowse(request, text)) return bRC_Error;
    for (size_t begin = 0, end; (end = text.find('\n', begin)) != text.npos; begin = end + 1) {
        reply(socket, text.substr(begin, end + 1 - begin).c_str());
    }
    return bRC_OK;
}

// --- Loading ------------------------------------------------------------------------------------------------------------

static pInfo pluginInfo = {sizeof(pInfo), FD_PLUGIN_INTERFACE_VERSION, FD_PLUGIN_MAGIC, "", "", DATE,
                           VERSION,       "oss backup online agent"};
static pFuncs pluginFuncs = PLUGIN_ENTRIES;

static bool can_ask_stores = false;

extern "C" __attribute__((visibility("default"))) bRC loadPlugin(bInfo* binfo, bFuncs* bfuncs, pInfo** pinfo,
                                                                 pFuncs** pfuncs) {
    constexpr unsigned STARTUP = 1;
    PLUGIN_LOG(STARTUP, "load oss plugin.bdate<%s> bversion<%s> fileversion<%s>.", DATE, VERSION, FILE_VERSION);
    daemon_info = binfo;
    daemon_functions = bfuncs;
    *pinfo = &pluginInfo;
    *pfuncs = &pluginFuncs;
    LoadAgentConfInfo();
    can_ask_stores = OssHelper::initialize();
    return can_ask_stores ? bRC_OK : bRC_Error;
}

extern "C" __attribute__((visibility("default"))) bRC unloadPlugin() {
    constexpr unsigned SHUTDOWN = 2;
    PLUGIN_LOG(SHUTDOWN, "unload oss plugin.");
    if (can_ask_stores) OssHelper::uninitialize();
    return bRC_OK;
}
