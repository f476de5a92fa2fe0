// Management requests and tape libraries: not available in this build, and every request is told so.
#include "storage/daemon/commands.h"
#include "storage/storage.h"

int handle_master_request(SD_JCR* jcr) {
    jcr->dir_bsock->fsend("Master cmd handle failed.");
    return 0;
}

void reinit_all_tapelibrary() {}

bool get_tape_capacity(uint64& bytes, const char*) {
    bytes = 0;
    return false;
}
