// A plug-in without unloadPlugin.
extern "C" int loadPlugin(void*, void*, void**, void**) {
    return 0;
}
