// Short forms of the file daemon's functions, for all plug-ins.
#include "plugins/common/daemon.h"

#include <cstring>

// Keeps the daemon's function table, through which job values are fetched and events are traced,
// so it must be set before those functions run. The getters turn a failed query into 0 or an empty
// text, and is_job_stopped builds on that. trace_event puts an event into one readable line, and
// check_own_file compares a file's name with the plug-in's root.
bFuncs* daemon_functions;
bInfo* daemon_info;

int get_job_number(bpContext* context, bVariable variable) {
    int number = 0;
    return daemon_functions->getDozuzeValue(context, variable, &number) == bRC_OK ? number : 0;
}

std::string get_job_text(bpContext* context, bVariable variable) {
    const char* text = nullptr;
    // The daemon may report success and still leave the pointer null, from which no std::string
    // may be made.
    return daemon_functions->getDozuzeValue(context, variable, &text) == bRC_OK && text ? text : "";
}

void trace_event(bpContext* context, const bEvent* event, const void* value) {
    enum Value { NONE, TEXT, NUMBER, LETTER };
    static constexpr struct {
        bEventType type;
        const char* name;
        Value value;
    } EVENTS[] = {{bEventJobStart, "JobStart=", TEXT},
                  {bEventJobEnd, "JobEnd", NONE},
                  {bEventStartBackupJob, "BackupStart", NONE},
                  {bEventEndBackupJob, "BackupEnd", NONE},
                  {bEventStartRestoreJob, "StartRestoreJob", NONE},
                  {bEventEndRestoreJob, "EndRestoreJob", NONE},
                  {bEventBackupCommand, "backup command=", TEXT},
                  {bEventRestoreCommand, "restore command=", TEXT},
                  {bEventLevel, "JobLevel=", LETTER},
                  {bEventSince, "since=", NUMBER},
                  {bEventCancelCommand, "Job cancel", NONE},
                  {bEventPluginCommand, "bEventPluginCommand ", TEXT},
                  {bEventOptionPlugin, "restore option=", TEXT}};
    // For NUMBER and LETTER events the pointer itself carries the value and must not be followed.
    // A level of 'F' arrives as 70 and is written as "JobLevel=F 70".
    const auto number = static_cast<int>(reinterpret_cast<intptr_t>(value));
    std::string line = "Ignored event=" + std::to_string(event->eventType);
    for (const auto& each : EVENTS) {
        if (each.type != event->eventType) continue;
        const char* text = each.value == TEXT && value ? static_cast<const char*>(value) : "";
        // Cuts the text before its first '[', so "x:[a=b]" leaves "x:". A text without a bracket
        // stays whole.
        line = each.name + std::string(text, strcspn(text, "["));
        if (each.value == NUMBER) line += std::to_string(number);
        if (each.value == LETTER) line += std::string(1, static_cast<char>(number)) + " " + std::to_string(number);
    }
    TRACE_STEP(context, "%s", line.c_str());
}

bRC check_own_file(const char* root, bool plugin_active, const char* fname) {
    // A plain comparison of beginnings: the root itself matches too, as does any longer name that
    // starts with the same characters.
    if (!plugin_active || strncmp(fname, root, strlen(root)) != 0) return bRC_OK;
    PLUGIN_LOG(PL_DEBUG, "marked as seen %s.", fname);
    return bRC_Seen;
}

bool is_job_stopped(bpContext* context) {
    int status = get_job_number(context, bVarJobStatus);
    // The status is a letter's character code. A failed query gives 0, which counts as not
    // stopped.
    return status == 'A' || status == 'E' || status == 'f';
}
