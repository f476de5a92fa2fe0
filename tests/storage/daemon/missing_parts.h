// Stand-ins for the parts of the daemon that aren't there yet: the parser of the bootstrap.
#pragma once
#include "storage/storage.h"
#include "storage/volume/bootstrap.h"

void free_bsr(BSR*) {}
BSR* parse_bsr(SD_JCR*, const char*) {
    return nullptr;
}
