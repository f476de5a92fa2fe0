// A plug-in of an earlier interface, which isn't taken.
#include "filed/fd_plugins.h"

static pInfo information = {sizeof(pInfo), FD_PLUGIN_INTERFACE_VERSION - 1, FD_PLUGIN_MAGIC, "", "", "", "", ""};

extern "C" bRC loadPlugin(bInfo*, bFuncs*, pInfo** pinfo, pFuncs**) {
    *pinfo = &information;
    return bRC_OK;
}

extern "C" bRC unloadPlugin() {
    return bRC_OK;
}
