// What belongs to the whole storage daemon, and its session numbers.
#include "storage/storage.h"

STORAGERES* me;
char* configfile;
CONFIG* config;
bool forge_on;
uint32_t VolSessionTime;
void* start_heap;

static std::atomic<uint32_t> VolSessionId;

uint32_t newVolSessionId() {
    return ++VolSessionId;
}
