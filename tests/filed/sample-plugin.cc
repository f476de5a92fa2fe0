// A plug-in for tests, which saves the files of a folder as its own items, and beside them an object.
//
//   in the file set          sample:FOLDER[:FAULT]   FOLDER/x is saved as /@SAMPLE/x, FOLDER/x.link as another name of
//                                                    it, and at the end /@SAMPLE/ itself
//   as options of a restore  sample:TARGET[:FAULT]   /@SAMPLE/x is written to TARGET/x, without a target nowhere
//   as an option plug-in     sample:                 reads the daemon's files itself; those named "*.skip" are left out, and
//                                                    "*.own" get no attributes from the daemon
//
// FAULT names the call that fails, the first time that it is made in a command or restore: command, start, open, read,
// close, end, memory; option, begin, create, open, write, close, attributes, end. With "fatal" and "late" it sends a fatal
// message instead, at the end of the first item or of the job, and with "last" an error when the job has told its end.
// With SAMPLE_ILL in the environment it doesn't start for a job. What
// it hears of jobs, and the objects that come back, go to the file that SAMPLE_LOG names.
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>
#include <string>
#include <vector>

#include "filed/fd_plugins.h"

static bFuncs* daemon_functions;

static const std::string ROOT = "/@SAMPLE/";
enum : int { FT_LNKSAVED = 1, FT_REG = 3, FT_DIREND = 5, FT_PLUGIN_CONFIG = 27 };
enum : int { CF_SKIPPED = 1, CF_OPEN_FOR_DATA = 3, CF_CREATED = 4 };

struct Job {
    std::string folder; // that is read or written
    std::string fault;
    std::vector<std::string> names; // of the items that are still to come, the last one first
    bool object_is_due = false;
    std::string name, fname, link; // of the current item
    std::string object;
    int fd = -1;
};

static Job* job_of(const bpContext* context) {
    return static_cast<Job*>(context->pContext);
}

// Whether this is the call that was to fail.
static bool fails(Job* job, const char* call) {
    if (job->fault != call) return false;
    job->fault.clear();
    return true;
}

static void note(const bpContext* context, const char* what, const char* value) {
    const char* log = getenv("SAMPLE_LOG");
    if (!log) return;
    int id = 0;
    daemon_functions->getDozuzeValue(const_cast<bpContext*>(context), bVarJobId, &id);
    if (FILE* file = fopen(log, "a")) {
        fprintf(file, "%d %s%s%s\n", id, what, *value ? " " : "", value);
        fclose(file);
    }
}

static bRC newPlugin(bpContext* context) {
    context->pContext = new Job;
    return getenv("SAMPLE_ILL") ? bRC_Error : bRC_OK;
}

static bRC freePlugin(bpContext* context) {
    if (Job* job = job_of(context); job->fd >= 0) close(job->fd);
    delete job_of(context);
    return bRC_OK;
}

// Takes "sample:FOLDER[:FAULT]" apart.
static void read_command(Job* job, const char* text) {
    std::string rest = strchr(text, ':') ? strchr(text, ':') + 1 : "";
    const size_t colon = rest.find(':');
    job->folder = rest.substr(0, colon);
    job->fault = colon == rest.npos ? "" : rest.substr(colon + 1);
}

static void list_items(Job* job) {
    job->names.clear();
    if (DIR* folder = opendir(job->folder.c_str())) {
        while (const dirent* entry = readdir(folder)) {
            if (entry->d_name[0] != '.') job->names.emplace_back(entry->d_name);
        }
        closedir(folder);
    }
    std::sort(job->names.rbegin(), job->names.rend());
    job->names.insert(job->names.begin(), ""); // the folder itself
    job->object_is_due = true;
}

static bRC take_option_file(save_pkt* file) {
    const std::string name = file->fname;
    return name.ends_with(".skip") ? bRC_Skip : name.ends_with(".plain") ? bRC_Core : bRC_OK;
}

static bRC handlePluginEvent(bpContext* context, bEvent* event, void* value) {
    Job* job = job_of(context);
    switch (event->eventType) {
    case bEventEstimateCommand:
    case bEventBackupCommand:
        read_command(job, static_cast<char*>(value));
        list_items(job);
        return fails(job, "command") ? bRC_Error : bRC_OK;
    case bEventRestoreCommand: return fails(job, "option") ? bRC_Error : bRC_OK;
    case bEventOptionPlugin: read_command(job, static_cast<char*>(value)); return bRC_OK;
    case bEventHandleBackupFile: return take_option_file(static_cast<save_pkt*>(value));
    case bEventJobStart: note(context, "start", ""); return bRC_OK;
    case bEventJobEnd:
        note(context, "end", "");
        if (fails(job, "last")) daemon_functions->JobMessage(context, __FILE__, __LINE__, 4, 0, "fails last\n");
        return bRC_OK;
    case bEventCancelCommand: note(context, "cancel", ""); return bRC_OK;
    case bEventPluginCommand: note(context, "command", static_cast<char*>(value)); return bRC_OK;
    case bEventEndBackupJob: {
        if (fails(job, "late")) daemon_functions->JobMessage(context, __FILE__, __LINE__, 3, 0, "fails late\n");
        int status = 0;
        daemon_functions->getDozuzeValue(context, bVarJobStatus, &status);
        const char letter[] = {static_cast<char>(status), 0};
        note(context, "backup over", letter);
        return bRC_OK;
    }
    case bEventRestoreObject:
        if (auto* object = static_cast<restore_object_pkt*>(value)) {
            std::string text = std::string(object->object_name) + "=" +
                               std::string(object->object, static_cast<size_t>(object->object_len));
            note(context, "object", text.c_str());
        } else {
            note(context, "objects end", "");
        }
        return bRC_OK;
    default: return bRC_OK;
    }
}

// --- Backup ---------------------------------------------------------------------------------------------------------

static bRC startBackupFile(bpContext* context, save_pkt* item) {
    Job* job = job_of(context);
    if (fails(job, "start")) return bRC_Error;
    if (fails(job, "memory")) throw std::bad_alloc();
    if (job->object_is_due) {
        job->object = "object of " + job->folder;
        item->type = FT_PLUGIN_CONFIG;
        item->object_name = const_cast<char*>("settings");
        item->object = job->object.data();
        item->object_len = static_cast<int32_t>(job->object.size());
        item->index = 1;
        return bRC_OK;
    }
    job->name = job->names.back();
    job->fname = ROOT + job->name;
    item->fname = item->link = job->fname.data();
    if (job->name.empty()) {
        item->type = FT_DIREND;
        item->statp.st_mode = S_IFDIR | 0700;
        item->no_read = true;
        return bRC_OK;
    }
    item->type = FT_REG;
    stat((job->folder + "/" + job->name).c_str(), &item->statp);
    item->statp.st_size = -1; // as of data whose length nobody knows beforehand
    if (job->name.ends_with(".link")) {
        item->type = FT_LNKSAVED;
        job->link = job->fname.substr(0, job->fname.size() - strlen(".link"));
        item->link = job->link.data();
        item->no_read = true;
    }
    return bRC_OK;
}

static bRC endBackupFile(bpContext* context) {
    Job* job = job_of(context);
    if (job->object_is_due) {
        job->object_is_due = false;
        return bRC_More;
    }
    job->names.pop_back();
    if (fails(job, "end")) return bRC_Error;
    if (fails(job, "fatal")) {
        daemon_functions->JobMessage(context, __FILE__, __LINE__, 3, 0, "gives up\n");
        return bRC_More; // it relies on the daemon
    }
    return job->names.empty() ? bRC_OK : bRC_More;
}

// --- Data -----------------------------------------------------------------------------------------------------------

static bRC pluginIO(bpContext* context, io_pkt* io) {
    Job* job = job_of(context);
    static constexpr const char* calls[] = {"", "open", "read", "write", "close", "seek"};
    if (fails(job, calls[io->func])) {
        io->io_errno = ENODATA;
        return bRC_Error;
    }
    const std::string fname = io->fname ? io->fname : "";
    switch (io->func) {
    case IO_OPEN: {
        const size_t root = fname.find(ROOT);
        const std::string path = root == fname.npos ? fname : job->folder + "/" + fname.substr(root + ROOT.size());
        job->fd = open(path.c_str(), io->flags | O_CLOEXEC, io->mode);
        io->status = job->fd;
        break;
    }
    case IO_READ: io->status = static_cast<int32_t>(read(job->fd, io->buf, static_cast<size_t>(io->count))); break;
    case IO_WRITE: io->status = static_cast<int32_t>(write(job->fd, io->buf, static_cast<size_t>(io->count))); break;
    case IO_SEEK: io->offset = lseek(job->fd, io->offset, io->whence); return io->offset < 0 ? bRC_Error : bRC_OK;
    case IO_CLOSE:
        close(job->fd);
        job->fd = -1;
        return bRC_OK;
    }
    io->io_errno = io->status < 0 ? errno : 0;
    return io->status < 0 ? bRC_Error : bRC_OK;
}

// --- Restore --------------------------------------------------------------------------------------------------------

static bRC startRestoreFile(bpContext* context, const char*) {
    return fails(job_of(context), "begin") ? bRC_Error : bRC_OK;
}

static bRC endRestoreFile(bpContext* context) {
    return fails(job_of(context), "end") ? bRC_Error : bRC_OK;
}

static bRC createFile(bpContext* context, restore_pkt* file) {
    Job* job = job_of(context);
    if (fails(job, "create")) return bRC_Error;
    if (!strstr(file->ofname, ROOT.c_str())) {
        file->create_status = CF_BY_DAEMON;
    } else if (job->folder.empty()) {
        file->create_status = CF_SKIPPED;
    } else if (file->type == FT_DIREND) {
        mkdir(job->folder.c_str(), 0700);
        file->create_status = CF_CREATED;
    } else {
        file->create_status = CF_OPEN_FOR_DATA;
    }
    return bRC_OK;
}

static bRC setFileAttributes(bpContext* context, restore_pkt* file) {
    const bool is_own = strstr(file->ofname, ROOT.c_str()) || std::string(file->ofname).ends_with(".own");
    if (!is_own) file->create_status = CF_BY_DAEMON;
    return fails(job_of(context), "attributes") ? bRC_Error : bRC_OK;
}

static bRC checkFile(bpContext*, char* fname) {
    return strncmp(fname, ROOT.c_str(), ROOT.size()) == 0 ? bRC_Seen : bRC_OK;
}

// Answers "WORD WORD ..." with one reply for each, and refuses "refuse".
static bRC browse(bpContext*, SendInfoToSock* reply, void* socket, const char* request) {
    std::string words = request;
    if (words == "refuse") return bRC_Error;
    for (size_t at = 0; at < words.size();) {
        const size_t end = std::min(words.find(' ', at), words.size());
        reply(socket, words.substr(at, end - at).c_str());
        at = end + 1;
    }
    return bRC_OK;
}

static pInfo information = {sizeof(pInfo), FD_PLUGIN_INTERFACE_VERSION, FD_PLUGIN_MAGIC, "", "", "", "1", "test"};
static pFuncs functions = {
    sizeof(pFuncs),    FD_PLUGIN_INTERFACE_VERSION,
    newPlugin,         freePlugin,
    nullptr,           nullptr,
    handlePluginEvent, startBackupFile,
    endBackupFile,     startRestoreFile,
    endRestoreFile,    pluginIO,
    createFile,        setFileAttributes,
    checkFile,         browse,
    nullptr,
};

extern "C" bRC loadPlugin(bInfo*, bFuncs* bfuncs, pInfo** pinfo, pFuncs** pfuncs) {
    daemon_functions = bfuncs;
    *pinfo = &information;
    *pfuncs = &functions;
    return bRC_OK;
}

extern "C" bRC unloadPlugin() {
    return bRC_OK;
}
