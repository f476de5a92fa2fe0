// What every daemon and its plug-ins exchange, whatever else their interface holds. Plain C data: a plug-in may have been
// built apart from the daemon.
#pragma once

#include <cstdint>

enum bRC : int32_t {
    bRC_OK = 0,
    bRC_Stop = 1,
    bRC_Error = 2,
    bRC_More = 3, // more items follow in a backup
    bRC_Term = 4,
    bRC_Seen = 5, // the file is known to the plug-in, or unchanged
    bRC_Core = 6,
    bRC_Skip = 7,
    bRC_Cancel = 8,
    bRC_Max = 9999,
};

// One for each plug-in and job.
struct bpContext {
    void* bContext; // the daemon's; the plug-in leaves it alone
    void* pContext; // the plug-in's own state, set in newPlugin
};

struct bEvent {
    uint32_t eventType;
};

extern "C" {

// What the daemon tells about itself.
struct bInfo {
    uint32_t size;
    uint32_t version;
};

// What a plug-in is.
struct pInfo {
    uint32_t size;
    uint32_t version;
    const char* plugin_magic;
    const char* plugin_license;
    const char* plugin_author;
    const char* plugin_date;
    const char* plugin_version;
    const char* plugin_description;
};
}

static_assert(sizeof(bInfo) == 8);
#if __SIZEOF_POINTER__ == 8
static_assert(sizeof(pInfo) == 56);
#endif
