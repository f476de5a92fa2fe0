// The job queue's inside. A job moves from left to right, and is over when it leaves the running list:
//
//    later_list        waiting_list               ready_list              running_list
//    not due yet   ->  by priority, until     ->  waits for a worker  ->  its engine runs
//                      its slots are free
//
// Nothing polls: whatever may let a job go on (it is due, another one ends, a slot comes back, a cancel) moves all jobs
// that can now go on and wakes as many workers. Workers are started on demand and end after a few idle seconds.
#pragma once

#include <pthread.h>

#include <atomic>

#include "director/job/jobs.h"
#include "lib/core/list.h"
#include "lib/core/memory.h"

struct jobq_entry : SMARTALLOC {
    dlink link;
    DirJcr* jcr; // with a use of the queue's own
    // Whose counts the job is in while jcr->limits_held; its storages' are in the record.
    RunningCounts* client;
    RunningCounts* job;
};

inline constexpr int32_t JOBQ_VALID = 0xdec1993;

struct jobq_t {
    pthread_mutex_t lock;      // guards all fields; its place: lib/lock_order.h
    pthread_cond_t work_cond;  // idle workers wait here for ready jobs
    pthread_cond_t time_cond;  // the timekeeper waits here for the next start time
    pthread_cond_t ended_cond; // the last thread of the queue has ended
    pthread_attr_t thread_attr;
    dlist* later_list;
    dlist* waiting_list;
    dlist* ready_list;
    dlist* running_list;
    std::atomic<int32_t> valid_marker;
    bool quit;
    bool timekeeper;      // the thread that waits for start times lives
    int32_t max_workers;  // most jobs that run at once
    int32_t num_workers;  // living workers
    int32_t idle_workers; // those that have no job
    int32_t cleared_jobs; // jobs that hold their slots: ready or running
    void* (*engine)(void* jcr);
};
