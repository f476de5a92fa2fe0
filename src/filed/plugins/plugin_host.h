// The host of the file daemon's plug-ins, for its own files: fd_plugins.cc loads them, keeps a context for each job and
// passes on the job's events; plugin_save.cc and plugin_restore.cc drive a plug-in through a backup and a restore;
// plugin_io.cc stands behind the file handle of a plug-in's item; plugin_callbacks.cc is what a plug-in may ask for.
//
// A plug-in may fail its own job and nothing else. So whatever it answers is looked at, and where the answer isn't
// usable the job goes on with its other items, but ends as failed.
#pragma once

#include <exception>

#include "filed/filed.h"
#include "lib/messages/report.h"
#include "lib/process/plugin.h"

// The daemon's side of a plug-in's context (bpContext::bContext). It belongs to the job's thread.
struct dozuze_ctx {
    FD_JCR* jcr;
    bool disabled;           // the plug-in couldn't start for this job; it is only freed
    bool restoreFileStarted; // it has begun a restored item and wasn't told its end
    bool io_failed;          // it couldn't hand out or take the current item
    int32_t item_index;      // of the item that is being saved
    Shared<bool> gave_up;    // it has sent a fatal message during its current backup command
    findINCEXE* exclude;     // the blocks of the file set that AddExclude and AddInclude fill; owned by the file set
    findINCEXE* include;
};

extern bFuncs bfuncs; // the callback table (plugin_callbacks.cc)

inline pFuncs* functions_of(const Plugin* plugin) {
    return static_cast<pFuncs*>(plugin->pfuncs);
}
inline dozuze_ctx* own_context(const bpContext* context) {
    return context ? static_cast<dozuze_ctx*>(context->bContext) : nullptr;
}
inline bool is_plugin_disabled(const bpContext* context) {
    return !own_context(context) || own_context(context)->disabled;
}

// Calls an entry of a plug-in. An exception that leaves it is the plug-in's failure, and its job's alone.
template<class... Parameters, class... Arguments>
bRC call_entry(bRC (*entry)(bpContext*, Parameters...), bpContext* context, Arguments... arguments) {
    const auto failed = [context](const char* reason) {
        Qmsg(own_context(context)->jcr, M_ERROR, 0, "A plug-in failed: %s\n", reason);
        return bRC_Error;
    };
    try {
        return entry(context, arguments...);
    } catch (const std::exception& error) {
        return failed(error.what());
    } catch (...) {
        return failed("an unknown exception");
    }
}

// Plug-ins also answer "no more" or "not now". Only these say that something went wrong.
inline bool is_failure(bRC answer) {
    return answer == bRC_Error || answer == bRC_Cancel;
}

// The length of the plug-in's name at the head of a command "NAME:ARGUMENTS" or "NAME". False when there is none.
bool get_plugin_name(FD_JCR* jcr, const char* command, int* length);
// Whether that name means this plug-in. Null, "job" and "*all*" mean every one.
bool for_this_plugin(const Plugin* plugin, const char* name, int length);

// Makes the plug-in that the command names the job's current one (`plugin`, `plugin_ctx`). False when there is none; a
// disabled one is found.
bool select_plugin(FD_JCR* jcr, const char* command);
void deselect_plugin(FD_JCR* jcr);

// Tells the job's current plug-in that the item it is restoring has ended, unless it knows.
void end_restored_item(FD_JCR* jcr);

void install_plugin_hooks(); // lets findlib's file handles reach the plug-ins (plugin_io.cc)
