// A queue of items and the threads that work on them. Threads start on demand up to a limit and end after one to two
// seconds without work, so an idle queue costs nothing. The listening server hands every accepted connection to one.
//
// workq_add and the engine may run on any thread; the engine runs without any lock of the queue and may add items.
#pragma once

#include <pthread.h>

#include <cstdint>

#include "lib/core/types.h"

inline constexpr uint32_t WORKQ_VALID = 0xDEC1992;

// One queued item. `data` belongs to the caller and the engine; the record is freed after the engine has run.
struct workq_ele_tag {
    workq_ele_tag* next;
    void* data;
};
using workq_ele_t = workq_ele_tag;

struct workq_tag {
    pthread_mutex_t mutex; // guards all fields
    pthread_cond_t work;   // work came, the queue stops, or the last worker left
    pthread_attr_t attr;   // of the workers: detached
    workq_ele_t* first;    // oldest first
    workq_ele_t* last;
    uint32_t valid;       // WORKQ_VALID while items are taken
    int32_t quit;         // workq_destroy was called
    int32_t max_workers;  // workq_add starts no more than these
    int32_t num_workers;  // living threads
    int32_t idle_workers; // threads that wait for work
    int32_t num_items;    // items in the queue
    void* (*engine)(void* data);
};
using workq_t = workq_tag;

// All return 0 or an error number; EINVAL for a queue that isn't initialised or is being destroyed.

// `engine` is called with the data of each item; its result isn't used.
int workq_init(workq_t* wq, int threads, void* (*engine)(void* data));

// Queues `element`, in front of all others when `priority` isn't 0. `work_item`, when given, receives the item for
// workq_remove. With any other error than EINVAL and ENOMEM the item is queued, though no thread could be started for
// it: a worker that becomes free takes it.
int workq_add(workq_t* wq, void* element, workq_ele_t** work_item, int priority);

// Makes a queued item run next, if need be on a thread more than the limit. EINVAL when it isn't queued any more.
int workq_remove(workq_t* wq, workq_ele_t* work_item);

// Refuses new items, waits until all that are queued have run and all threads have ended, then releases the queue.
int workq_destroy(workq_t* wq);
