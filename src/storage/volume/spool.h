// Spooling. Data: full blocks wait in a file on a local disk until the job ends or a limit is reached, and go to the
// volume in one stretch (spool.cc). Attributes: what the catalog shall know of the files waits in another file until the
// data is on the volume (attr_spool.cc). Every call succeeds at once for a job that doesn't spool.
//
// Both files are removed on every way out, and those of a daemon that was killed when it starts again.
#pragma once

#include <pthread.h>

#include <string>

#include "lib/core/types.h"

class DCR;
struct SD_JCR;

// One entry of a data spool file, in the byte order of this machine. The block follows as it will stand on the volume: its
// checksum also covers the way through the spool disk.
//
//   offset  size  field
//   0       4     first file index of the block
//   4       4     last file index
//   8       4     length of the block
struct Spool_Block_Header {
    int32_t FirstIndex;
    int32_t LastIndex;
    uint32_t len;
};
static_assert(sizeof(Spool_Block_Header) == 12);

// --- Data (spool.cc) ------------------------------------------------------------------------------------------------
// All are called by the job's own thread, which has acquired the device and holds no lock. A failure has been reported
// to the job.

bool begin_data_spool(DCR* dcr);   // also makes the job spool its attributes
bool commit_data_spool(DCR* dcr);  // everything goes to the volume; the device stays blocked until it is released
bool discard_data_spool(DCR* dcr); // for a job that has failed
// Spools the DCR's block, and empties the spool file first where a limit asks for it or the disk is full.
bool write_block_to_spool_file(DCR* dcr);
bool despool_data(DCR* dcr, bool commit); // copies what is spooled to the volume and empties the file

// --- Attributes (attr_spool.cc) -------------------------------------------------------------------------------------

bool begin_attribute_spool(SD_JCR* jcr);
bool are_attributes_spooled(SD_JCR* jcr);
bool spool_attributes(SD_JCR* jcr, const char* message, int32_t length); // a message to the director
bool commit_attribute_spool(SD_JCR* jcr);                                // hands them to the director
bool discard_attribute_spool(SD_JCR* jcr);

// --- Both (spool.cc) ------------------------------------------------------------------------------------------------

// What the daemon's jobs spool, for the status command. Any thread may call.
class SpoolCounters {
public:
    void begin_job();
    void end_job();
    void add(int64 bytes); // negative: they have left the file
    std::string report(const char* kind, const char* most) const;

private:
    mutable pthread_mutex_t mutex_ = PTHREAD_MUTEX_INITIALIZER;
    uint32_t active_jobs_ = 0;
    uint32_t total_jobs_ = 0; // that have ended since the start
    int64 bytes_ = 0;
    int64 max_bytes_ = 0; // most at one time
};
extern SpoolCounters data_spools;
extern SpoolCounters attribute_spools; // counts bytes while they are sent to the director

// Reports the daemon's spooling through `send(text, length, argument)`.
void list_spool_stats(void send(const char* text, int length, void* argument), void* argument);
