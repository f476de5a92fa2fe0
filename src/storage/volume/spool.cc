// Spooling of data and attributes isn't there yet. A job that asks for it is told once, and everything goes straight to
// the volume and to the catalog.
#include "storage/volume/spool.h"

#include "storage/storage.h"

bool begin_data_spool(DCR* dcr) {
    SD_JCR* jcr = dcr->jcr;
    if (jcr->spool_data || jcr->spool_attributes) {
        Jmsg(jcr, M_WARNING, 0, "Spooling is not available: everything goes straight to the Volume and the catalog.\n");
    }
    return true;
}

bool commit_data_spool(DCR*) {
    return true;
}

bool discard_data_spool(DCR*) {
    return true;
}

bool write_block_to_spool_file(DCR* dcr) {
    dcr->spooling = false;
    return dcr->write_block_to_device();
}

bool begin_attribute_spool(SD_JCR*) {
    return true;
}

bool are_attributes_spooled(SD_JCR*) {
    return false;
}

bool commit_attribute_spool(SD_JCR*) {
    return true;
}

bool discard_attribute_spool(SD_JCR*) {
    return true;
}

void list_spool_stats(void (*)(const char* text, int length, void* argument), void*) {} // there is nothing to tell
