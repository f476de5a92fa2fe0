// A plug-in that won't run, but must be unloaded like the others.
static void** daemon_record;

extern "C" int loadPlugin(void* daemon_info, void*, void**, void**) {
    daemon_record = static_cast<void**>(daemon_info);
    return 1;
}

extern "C" int unloadPlugin() {
    daemon_record[1] = daemon_record;
    return 0;
}
