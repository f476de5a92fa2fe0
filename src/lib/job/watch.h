// Waiting for the jobs of this daemon: a thread sleeps until one of them has ended or has another status, or until the
// peer that it works for is gone.
#pragma once

#include "lib/core/types.h"

class JobWatch {
public:
    JobWatch(); // notices whatever happens from now on
    ~JobWatch();
    JobWatch(const JobWatch&) = delete;
    JobWatch& operator=(const JobWatch&) = delete;

    // Sleeps until something has happened since the last call, or `milliseconds` are over (-1: no limit). It may also come
    // back for nothing: look at the jobs again. False: the peer of the descriptor `connection` has hung up (-1: there is
    // none).
    bool wait(int connection, int milliseconds = -1);

private:
    int event_;
};

// A job with that JobId, or any (0), isn't over: its record hasn't been released, with all that is told about the job.
bool has_job(uint32_t JobId);

// Wakes all watches. Any lock may be held.
void wake_job_watches();
