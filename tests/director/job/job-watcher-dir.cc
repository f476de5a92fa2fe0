// A director plug-in for the tests: notes its events and some values, and refuses jobs whose name it is told. Settings of
// the environment make it one that the director shall not load, or one that fails.
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace {

struct Context {
    void* director;
    void* own;
};
// The order of the members has to agree with the director's table, as loadPlugin merely casts the
// pointer. Even set_value, which is not called here, must stay: without it job_message would move
// into its place.
struct Functions {
    unsigned size, version;
    int (*register_events)(Context*, ...);
    int (*get_value)(Context*, int variable, void* value);
    int (*set_value)(Context*, int variable, void* value);
    int (*job_message)(Context*, const char* file, int line, int type, long long time, const char* format, ...);
    int (*debug_message)(Context*, const char* file, int line, int level, const char* format, ...);
};
const Functions* director;

// Appends and closes the file on each call, so a line can be read as soon as the call returns.
// Without WATCHER_LOG nothing is written.
void note(const char* format, ...) {
    if (const char* log = getenv("WATCHER_LOG")) {
        FILE* file = fopen(log, "a");
        va_list arguments;
        va_start(arguments, format);
        vfprintf(file, format, arguments);
        va_end(arguments);
        fclose(file);
    }
}

// Asks for the events 1 to 4; the 0 ends the list. With WATCHER_ILL it returns 2 and registers for
// nothing.
int new_plugin(Context* context) {
    return getenv("WATCHER_ILL") ? 2 : director->register_events(context, 1, 2, 3, 4, 0);
}
int free_plugin(Context*) {
    note("freed\n");
    return 0;
}
// Notes one line for each event: "1 Plain 1 Wide" is event 1 of the job Plain with JobId 1 and the
// storage Wide. The initial values stand where get_value supplies nothing.
int handle_event(Context* context, const unsigned* event, void*) {
    const char *job = "", *storage = "none";
    int JobId = 0;
    director->get_value(context, 1, &job);
    director->get_value(context, 4, &JobId);
    director->get_value(context, 8, &storage);
    note("%u %s %d %s\n", *event, job, JobId, storage);
    const char* refused = getenv("WATCHER_REFUSES");
    // A job can be refused only at event 1. The message does it, not the result, which is 0 either
    // way.
    if (refused && *event == 1 && strcmp(refused, job) == 0) {
        director->job_message(context, __FILE__, __LINE__, 3, 0, "%s is refused\n", job); // a fatal one
    }
    return 0;
}

struct {
    unsigned size, version;
    const char *magic, *licence = "", *author = "", *date = "", *plugin_version = "", *description = "";
} info;
struct {
    unsigned size = 56, version = 1;
    int (*new_plugin)(Context*) = ::new_plugin;
    int (*free_plugin)(Context*) = ::free_plugin;
    void* unused[2] = {};
    int (*handle_event)(Context*, const unsigned*, void*) = ::handle_event;
} functions;

} // namespace

// Reads the environment anew at each load, so a test can change one setting and load again.
extern "C" int loadPlugin(void*, void* director_functions, void** plugin_info, void** plugin_functions) {
    director = static_cast<Functions*>(director_functions);
    auto setting = [](const char* name, const char* usual) { return getenv(name) ? getenv(name) : usual; };
    info.magic = setting("WATCHER_MAGIC", "*DirPluginData*");
    info.version = atoi(setting("WATCHER_VERSION", "1"));
    // On a 64-bit platform 56 is the size of info: two unsigned of 4 bytes and six pointers of 8.
    info.size = atoi(setting("WATCHER_SIZE", "56"));
    *plugin_info = &info;
    *plugin_functions = &functions;
    return 0;
}
extern "C" int unloadPlugin() {
    return 0;
}
