// Locking and unlocking of mutexes for the whole system: a failure ends the process instead of going on without the
// lock.
#include <pthread.h>

#include "lib/messages/report.h"

void lmgr_p(pthread_mutex_t* mutex) {
    if (int error = pthread_mutex_lock(mutex); error != 0) {
        berrno be;
        EMSG(M_ABORT, 0, "Mutex lock failure. ERR=%s\n", be.bstrerror(error));
    }
}

void lmgr_v(pthread_mutex_t* mutex) {
    if (int error = pthread_mutex_unlock(mutex); error != 0) {
        berrno be;
        EMSG(M_ABORT, 0, "Mutex unlock failure. ERR=%s\n", be.bstrerror(error));
    }
}

void dbg_print_lock(FILE*) {
    PMSG(0, "lockmgr disabled\n");
}
