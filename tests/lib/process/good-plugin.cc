// A plug-in that registers itself and tells in the daemon's record when it is unloaded.
static void** daemon_record;
static int information;

extern "C" int loadPlugin(void* daemon_info, void*, void** plugin_info, void**) {
    daemon_record = static_cast<void**>(daemon_info);
    *plugin_info = &information;
    return 0;
}

extern "C" int unloadPlugin() {
    *daemon_record = &information;
    return 0;
}
