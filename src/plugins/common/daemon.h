// The file daemon as a plug-in sees it: its function table, and short forms of what every plug-in calls.
#pragma once

#include <string>

#include "applog/clock.h"
#include "filed/fd_plugins.h"

extern "C" {
using LogOutput = int (*)(unsigned level, const char* format, ...);
LogOutput GenericLogImpl(const char* file, unsigned line, const char* function); // the daemon's own log
}
enum PluginLogLevel : unsigned { PL_INFO = 4, PL_WARNING = 8, PL_TRACE = 16, PL_ERROR = 32, PL_DEBUG = 64 };
#define PLUGIN_LOG(level, ...) (GenericLogImpl(__FILE__, __LINE__, __func__)(level, __VA_ARGS__))

enum JobMessageType : int { JOB_DEBUG = 2, JOB_FATAL = 3, JOB_ERROR = 4, JOB_WARNING = 5, JOB_INFO = 6 };

// Set by loadPlugin, valid until unloadPlugin has returned.
extern bFuncs* daemon_functions;
extern bInfo* daemon_info;

#define JOB_MESSAGE(context, type, ...) daemon_functions->JobMessage(context, __FILE__, __LINE__, type, 0, __VA_ARGS__)
#define DEBUG_MESSAGE(context, level, ...)                                                                             \
    daemon_functions->DebugMessage(context, __FILE__, __LINE__, level, __VA_ARGS__)

// A step of a plug-in, in the daemon's debug output and in the log. The arguments are worked out twice.
#define TRACE_STEP(context, format, ...)                                                                               \
    (DEBUG_MESSAGE(context, 100, format "\n" __VA_OPT__(, ) __VA_ARGS__),                                              \
     PLUGIN_LOG(PL_DEBUG, format "." __VA_OPT__(, ) __VA_ARGS__))

// The same for an event and what came with it. It leaves out the options in a command's brackets: one may be a password.
void trace_event(bpContext* context, const bEvent* event, const void* value);

// The answer to `checkFile`: what this job hasn't saved of the plug-in's own items, whose names begin with `root`, isn't
// deleted for that. Other files are none of its business.
bRC check_own_file(const char* root, bool plugin_active, const char* fname);

// No plug-in has values that anybody asks for.
inline bRC getPluginValue(bpContext*, pVariable, void*) {
    return bRC_OK;
}
inline bRC setPluginValue(bpContext*, pVariable, void*) {
    return bRC_OK;
}

// The plug-in's table for the daemon, once its other entries stand above under the names that the table gives them.
#define PLUGIN_ENTRIES                                                                                                 \
    {                                                                                                                  \
        sizeof(pFuncs), FD_PLUGIN_INTERFACE_VERSION, newPlugin, freePlugin, getPluginValue, setPluginValue,            \
            handlePluginEvent, startBackupFile, endBackupFile, startRestoreFile, endRestoreFile, pluginIO, createFile, \
            setFileAttributes, checkFile, browse, nullptr                                                              \
    }

// Types and results of the daemon's packets that plug-ins use. An item whose data the backup couldn't read to their end gets
// its attributes (setFileAttributes) a second time, as FT_TAKEN_BACK.
enum FileType : int { FT_REG_FILE = 3, FT_DIR_END = 5, FT_TAKEN_BACK = 7 };
enum CreateStatus : int { CREATE_SKIP = 1, CREATE_ERROR = 2, CREATE_WITH_DATA = 3, CREATE_DONE = 4 };

int get_job_number(bpContext* context, bVariable variable); // 0 when the daemon has none
std::string get_job_text(bpContext* context, bVariable variable);

// Whether the job has been cancelled or has failed. Look after every wait.
bool is_job_stopped(bpContext* context);

class CGuardLock {
public:
    explicit CGuardLock(CLock* lock) : lock_(lock) { lock_->Lock(); }
    ~CGuardLock() { lock_->Unlock(); }
    CGuardLock(const CGuardLock&) = delete;
    CGuardLock& operator=(const CGuardLock&) = delete;

private:
    CLock* lock_;
};
