// Spooling: blocks and file attributes that wait in files of the spool and working directory until the device or the
// director takes them. Every call succeeds at once for a job that doesn't spool.
#pragma once

#include "lib/core/types.h"

class DCR;
struct SD_JCR;

bool begin_data_spool(DCR* dcr);
bool commit_data_spool(DCR* dcr); // everything goes to the volume
bool discard_data_spool(DCR* dcr);
bool write_block_to_spool_file(DCR* dcr);
bool despool_data(DCR* dcr, bool commit);

bool begin_attribute_spool(SD_JCR* jcr);
bool are_attributes_spooled(SD_JCR* jcr);
bool commit_attribute_spool(SD_JCR* jcr);
bool discard_attribute_spool(SD_JCR* jcr);

// Reports the daemon's spooling through `send(text, length, argument)`.
void list_spool_stats(void send(const char* text, int length, void* argument), void* argument);
