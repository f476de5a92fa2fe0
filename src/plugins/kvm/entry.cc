// The entries of the plug-in "virtual", which saves the machines of this host's libvirt. A file set names them as
//
//     virtual:/@VIRTUAL/QEMU/web01$db01
//
// and a restore by the options in restore.h.
#include <libvirt/virterror.h>

#include <cstring>

#include "plugins/common/browse_util.h"
#include "plugins/common/plugin_node.h"
#include "plugins/common/plugin_util.h"
#include "plugins/kvm/engine.h"
#include "plugins/kvm/machine_watch.h"
#include "plugins/kvm/restore.h"

// Takes the daemon's calls and passes each to the job it belongs to. newPlugin hangs the job on
// the context, freePlugin deletes it, and the calls for a job in between find it there through
// job_of. Events set what later calls go by: job_type sends the opening and closing of items to
// the backup or the restore side, and plugin_active tells whether the job concerns this plug-in.
// loadPlugin has to run first, since newPlugin registers its events through the function table
// stored there.
static virtualize_fd_context_t* job_of(const bpContext* context) {
    return static_cast<virtualize_fd_context_t*>(context->pContext);
}

static bRC newPlugin(bpContext* context) {
    auto* job = new virtualize_fd_context_t;
    job->context = context;
    context->pContext = job;
    job->JobId = get_job_number(context, bVarJobId);
    job->m_VirtualizeMain = std::make_unique<VirtualizeMain>(job);
    job->restore = std::make_unique<MachineRestore>(job);
    TRACE_STEP(context, "newPlugin JobId=%d", job->JobId);
    daemon_functions->registerDozuzeEvents(context, bEventJobStart, bEventJobEnd, 0);
    return bRC_OK;
}

static bRC freePlugin(bpContext* context) {
    TRACE_STEP(context, "freePlugin JobId=%d", job_of(context)->JobId);
    // The job owns both helpers. Members go in reverse order, so restore and then m_VirtualizeMain
    // are destroyed while the job's plain fields, declared before them, still exist.
    delete job_of(context);
    context->pContext = nullptr;
    return bRC_OK;
}

// --- Events -------------------------------------------------------------------------------------------------------------

static bRC take_command(virtualize_fd_context_t* job, const std::string& command) {
    const size_t colon = command.find(':');
    // Takes what lies between the first colon and the second, or the end. In "virtual:/a:x" the
    // colons are at 7 and 10, which gives 10 - 7 - 1 = 2 characters, "/a". Without a second colon
    // the length is huge and substr stops at the end. Without any colon the path is empty and is
    // refused below.
    const std::string path =
        colon == command.npos ? "" : command.substr(colon + 1, command.find(':', colon + 1) - colon - 1);
    if (!path.starts_with('/')) {
        JOB_MESSAGE(job->context, JOB_ERROR, "Path does not begin with a '/'\n");
        return bRC_Error;
    }
    job->path_bits.clear();
    SplitString(path, '/', job->path_bits);
    job->m_VirtualizeMain->getBackupVM();
    return bRC_OK;
}

static void cancel(virtualize_fd_context_t* job) {
    // The flag goes up before the stops, so that a pluginIO that begins after them already finds
    // it. Both sides are stopped, whatever job_type says.
    job->jobcancel = true;
    job->m_VirtualizeMain->stop();
    job->restore->stop();
}

static bRC end_restore(virtualize_fd_context_t* job) {
    if (job->restore->EndRestoreOpt()) return bRC_OK;
    JOB_MESSAGE(job->context, JOB_ERROR, "EndRestoreOpt error\n");
    return bRC_Error;
}

static bRC handlePluginEvent(bpContext* context, bEvent* event, void* value) {
    virtualize_fd_context_t* job = job_of(context);
    const char* text = static_cast<const char*>(value); // of those that have one
    trace_event(context, event, value);
    switch (event->eventType) {
    // All 8 characters count, the colon too: "virtual2:/x" leaves the plug-in inactive.
    case bEventPluginCommand: job->plugin_active = strncmp(text, "virtual:", 8) == 0; return bRC_OK;
    // Here the pointer itself is the number, so it must not be followed.
    case bEventLevel: job->job_level = static_cast<int>(reinterpret_cast<intptr_t>(value)); return bRC_OK;
    case bEventStartBackupJob: job->job_type = 1; return bRC_OK;
    case bEventBackupCommand: return take_command(job, text);
    case bEventEstimateCommand: return bRC_Skip; // it would stop the machines' disks for nothing
    case bEventEndBackupJob: job->m_VirtualizeMain->end_backup(); return bRC_OK;
    case bEventStartRestoreJob: job->job_type = 2; return bRC_OK;
    case bEventOptionPlugin:
        // Set before the options are read, so that end_restore runs at the end even when
        // read_options fails.
        job->plugin_active = true;
        JOB_MESSAGE(context, JOB_INFO, "Restore Option = %s\n", text);
        return job->restore->read_options(text);
    case bEventEndRestoreJob: return job->plugin_active ? end_restore(job) : bRC_OK;
    case bEventCancelCommand: cancel(job); return bRC_OK;
    default: return bRC_OK;
    }
}

// --- Items --------------------------------------------------------------------------------------------------------------

static bRC startBackupFile(bpContext* context, save_pkt* sp) {
    return fits(context, sp, "save_pkt") ? job_of(context)->m_VirtualizeMain->startBackupFile(sp) : bRC_Error;
}

static bRC endBackupFile(bpContext* context) {
    return job_of(context)->m_VirtualizeMain->endBackupFile();
}

static bRC pluginIO(bpContext* context, io_pkt* io) {
    virtualize_fd_context_t* job = job_of(context);
    if (!fits(context, io, "io_pkt")) return answer_io(io, -1, EINVAL);
    // Closing still goes through after a cancel, so that the side that opened the item can let go
    // of it.
    if (job->jobcancel && io->func != IO_CLOSE) {
        answer_io(io, -1, ECANCELED);
        return bRC_Cancel;
    }
    // Anything but a backup counts as a restore, also a job_type that is still 0.
    const bool saves = job->job_type == 1;
    switch (io->func) {
    case IO_OPEN: return saves ? job->m_VirtualizeMain->pluginIoOpen(io) : job->restore->pluginIoOpen(io);
    case IO_READ: return job->m_VirtualizeMain->pluginIoRead(io);
    case IO_WRITE: return job->restore->pluginIoWrite(io);
    case IO_CLOSE: return saves ? job->m_VirtualizeMain->pluginIoClose(io) : job->restore->pluginIoClose(io);
    default: return bRC_OK;
    }
}

// Nothing to do yet: an item begins with createFile, which gets its restore_pkt.
static bRC startRestoreFile(bpContext*, const char*) {
    return bRC_OK;
}

static bRC endRestoreFile(bpContext* context) {
    return job_of(context)->restore->endRestoreFile();
}

static bRC createFile(bpContext* context, restore_pkt* rp) {
    return fits(context, rp, "restore_pkt") ? job_of(context)->restore->createFile(rp) : bRC_Error;
}

// Comes only behind the last data of an item that has all of it, and when the backup has taken the item back.
static bRC setFileAttributes(bpContext* context, restore_pkt* rp) {
    job_of(context)->restore->set_whole(rp->type != FT_TAKEN_BACK);
    return bRC_OK;
}

static bRC checkFile(bpContext* context, char* fname) {
    return check_own_file(ITEM_ROOT, job_of(context)->plugin_active, fname);
}

static bRC browse(bpContext*, SendInfoToSock* reply, void* socket, const char* request) {
    return answer_browse(reply, socket, request, parsebrowse);
}

// --- The library --------------------------------------------------------------------------------------------------------

static constexpr char DATE[] = "2017-11-01", VERSION[] = "4168";
// Static, because loadPlugin hands out the addresses of this and of pluginFuncs, and the daemon
// uses them long after that call.
static pInfo pluginInfo = {sizeof(pInfo), FD_PLUGIN_INTERFACE_VERSION,         FD_PLUGIN_MAGIC, "", "", DATE,
                           VERSION,       "virtualization backup online agent"};
static pFuncs pluginFuncs = PLUGIN_ENTRIES;

// The daemon looks these functions up by name: extern "C" keeps the names plain, and the
// visibility exports them even where the build hides symbols by default.
#define EXPORTED extern "C" __attribute__((visibility("default")))

EXPORTED bRC loadPlugin(bInfo* information, bFuncs* functions, pInfo** of_plugin, pFuncs** entries) {
    constexpr unsigned STARTUP = 1;
    PLUGIN_LOG(STARTUP, "load virtualization plugin.bdate<%s> bversion<%s> fileversion<%s>.", DATE, VERSION,
               "17110101");
    daemon_info = information;
    daemon_functions = functions;
    // Errors are told where they matter; by itself the library writes each to standard error.
    virSetErrorFunc(nullptr, [](void*, virError*) {});
    if (!SavedImages::machines().empty()) watch_machines();
    *of_plugin = &pluginInfo;
    *entries = &pluginFuncs;
    return bRC_OK;
}

EXPORTED bRC unloadPlugin() {
    constexpr unsigned SHUTDOWN = 2;
    // Called whether or not loadPlugin began a watch, so it has to cope with none. It comes before
    // the return because the daemon may then unmap the code that the watch runs.
    end_watch_of_machines();
    PLUGIN_LOG(SHUTDOWN, "unload virtualization plugin.");
    return bRC_OK;
}
