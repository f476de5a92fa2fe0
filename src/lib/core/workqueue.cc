// The work queue: items, and threads that come and go with the work.
#include "lib/core/workqueue.h"

#include <cerrno>
#include <ctime>

#include "lib/core/memory.h"
#include "lib/core/times.h"
#include "lib/messages/report.h"

namespace {

constexpr int debug = 1400;
constexpr int IDLE_SECONDS = 2;

// Waits for work or the end of the queue; false when the worker shall leave.
bool wait_for_work(workq_t* wq) {
    timespec deadline = deadline_in(IDLE_SECONDS);
    deadline.tv_nsec = 0;
    while (!wq->first && !wq->quit) {
        DMSG(debug, "pthread_cond_timedwait\n");
        wq->idle_workers++;
        int error = pthread_cond_clockwait(&wq->work, &wq->mutex, CLOCK_MONOTONIC, &deadline);
        wq->idle_workers--;
        if (error == ETIMEDOUT) return wq->first != nullptr;
        if (error) {
            DMSG(debug, "This shouldn't happen\n");
            return false;
        }
    }
    return wq->first != nullptr;
}

workq_ele_t* take_first(workq_t* wq) {
    workq_ele_t* item = wq->first;
    wq->first = item->next;
    if (!wq->first) wq->last = nullptr;
    wq->num_items--;
    return item;
}

extern "C" void* workq_server(void* argument) {
    auto* wq = static_cast<workq_t*>(argument);
    DMSG(debug, "Start workq_server\n");
    lmgr_p(&wq->mutex);
    while (wait_for_work(wq)) {
        workq_ele_t* item = take_first(wq);
        lmgr_v(&wq->mutex);
        DMSG(debug, "Calling user engine.\n");
        wq->engine(item->data);
        DMSG(debug, "Back from user engine.\n");
        bfree(item);
        lmgr_p(&wq->mutex);
    }
    DMSG(debug, "%s workq_server\n", wq->quit ? "Return from" : "End");
    if (--wq->num_workers == 0 && wq->quit) {
        DMSG(debug, "Wake up destroy routine\n");
        pthread_cond_broadcast(&wq->work);
    }
    lmgr_v(&wq->mutex);
    return nullptr;
}

int start_worker(workq_t* wq) {
    DMSG(debug, "Create worker thread\n");
    pthread_t thread;
    int error = pthread_create(&thread, &wq->attr, workq_server, wq);
    if (!error) wq->num_workers++;
    return error;
}

// Sees to it that somebody takes the items: a woken worker counts as idle until it runs, so each waiting item needs one
// of its own. `limit` bounds the threads. Called with the mutex held.
int provide_worker(workq_t* wq, int limit) {
    int error = 0;
    if (wq->idle_workers > 0) {
        DMSG(debug, "Signal worker\n");
        error = pthread_cond_broadcast(&wq->work);
    }
    if (!error && wq->num_items > wq->idle_workers && wq->num_workers < limit) error = start_worker(wq);
    return error;
}

} // namespace

int workq_init(workq_t* wq, int threads, void* (*engine)(void*)) {
    if (int error = pthread_attr_init(&wq->attr)) return error;
    int error = pthread_attr_setdetachstate(&wq->attr, PTHREAD_CREATE_DETACHED);
    if (!error) error = pthread_mutex_init(&wq->mutex, nullptr);
    if (error) {
        pthread_attr_destroy(&wq->attr);
        return error;
    }
    if ((error = pthread_cond_init(&wq->work, nullptr))) {
        pthread_mutex_destroy(&wq->mutex);
        pthread_attr_destroy(&wq->attr);
        return error;
    }
    wq->first = wq->last = nullptr;
    wq->quit = 0;
    wq->max_workers = threads;
    wq->num_workers = wq->idle_workers = wq->num_items = 0;
    wq->engine = engine;
    wq->valid = WORKQ_VALID;
    return 0;
}

int workq_add(workq_t* wq, void* element, workq_ele_t** work_item, int priority) {
    DMSG(debug, "workq_add\n");
    if (wq->valid != WORKQ_VALID) return EINVAL;
    auto* item = static_cast<workq_ele_t*>(sm_try_malloc(__FILE__, __LINE__, sizeof(workq_ele_t)));
    if (!item) return ENOMEM;
    *item = {nullptr, element};
    lmgr_p(&wq->mutex);
    if (wq->valid != WORKQ_VALID) {
        lmgr_v(&wq->mutex);
        bfree(item);
        return EINVAL;
    }
    DMSG(debug, "add item to queue\n");
    if (!wq->first) {
        wq->first = wq->last = item;
    } else if (priority) {
        item->next = wq->first;
        wq->first = item;
    } else {
        wq->last->next = item;
        wq->last = item;
    }
    wq->num_items++;
    if (work_item) *work_item = item;
    int error = provide_worker(wq, wq->max_workers);
    lmgr_v(&wq->mutex);
    DMSG(debug, "Return workq_add\n");
    return error;
}

int workq_remove(workq_t* wq, workq_ele_t* work_item) {
    DMSG(debug, "workq_remove\n");
    if (wq->valid != WORKQ_VALID) return EINVAL;
    MutexGuard guard(wq->mutex);
    workq_ele_t* previous = nullptr;
    workq_ele_t* item = wq->first;
    while (item && item != work_item) {
        previous = item;
        item = item->next;
    }
    if (!item) return EINVAL;
    if (previous) {
        previous->next = item->next;
        if (wq->last == item) wq->last = previous;
        item->next = wq->first;
        wq->first = item;
    }
    int error = provide_worker(wq, wq->num_workers + 1);
    DMSG(debug, "Return workq_remove\n");
    return error;
}

int workq_destroy(workq_t* wq) {
    if (wq->valid != WORKQ_VALID) return EINVAL;
    lmgr_p(&wq->mutex);
    wq->valid = 0;
    if (wq->num_workers > 0) {
        wq->quit = 1;
        int error = wq->idle_workers > 0 ? pthread_cond_broadcast(&wq->work) : 0;
        while (wq->num_workers > 0 && !error) {
            error = pthread_cond_wait(&wq->work, &wq->mutex);
        }
        if (error) {
            lmgr_v(&wq->mutex);
            return error;
        }
    }
    lmgr_v(&wq->mutex);
    while (wq->first) { // no thread could be started for these
        workq_ele_t* item = take_first(wq);
        wq->engine(item->data);
        bfree(item);
    }
    int mutex = pthread_mutex_destroy(&wq->mutex);
    int cond = pthread_cond_destroy(&wq->work);
    int attr = pthread_attr_destroy(&wq->attr);
    return mutex ? mutex : cond ? cond : attr;
}
