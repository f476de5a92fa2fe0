// Tape libraries: not available in this build, and every request for one is told so.
#include "storage/daemon/commands.h"
#include "storage/daemon/management.h"

bool ScanTapeLib(BSOCK*, const std::string&, uint32_t&) {
    return false;
}
bool LoadTape(BSOCK*, const std::string&, uint32_t&) {
    return false;
}
bool UnLoadTape(BSOCK*, const std::string&, uint32_t&) {
    return false;
}
bool EraseTape(BSOCK*, const std::string&, uint32_t&) {
    return false;
}
bool ListTapeStatus(BSOCK*, const std::string&, uint32_t&) {
    return false;
}

void reinit_all_tapelibrary() {}

bool get_tape_capacity(uint64& bytes, const char*) {
    bytes = 0;
    return false;
}
