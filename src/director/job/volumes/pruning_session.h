// How a job uses the console's operations that take jobs out of the catalog.
#pragma once

#include "director/console/console.h"

#include <optional>

// A session with a connection of its own to the catalog: to remove jobs may take minutes, and the job's own handle is that
// of all jobs. Without a further connection it has the job's. What it says is queued: its thread may have the catalog locked.
class PruningSession {
public:
    explicit PruningSession(DirJcr* jcr);
    ~PruningSession();
    operator UAContext*() const { return ua_; }

private:
    UAContext* ua_;
    std::optional<HeldOutput> held_;
};

// Takes a volume's jobs out of the catalog when the time of all of them is over; true: it is free. A younger one keeps it, and
// with it the others, which can still be restored, unless it goes `whole`. So does one that the last backup of a Job needs, unless
// `also_needed`: that Job then runs again.
bool free_volume(DirJcr* jcr, UAContext* ua, MEDIA_DBR* volume, bool also_needed, bool whole = false,
                 const std::string& others = "");

// Is the volume worth no more than a new one? The catalog knows of no data on it, and a job couldn't use it: the disk was full
// when it got its label or first data, or a daemon was killed then. Nothing is gained by freeing it.
bool is_left_over(const MEDIA_DBR* volume);
