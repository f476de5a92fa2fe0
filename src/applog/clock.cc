// The mutex object behind the application log and the plug-ins' locks.
#include "applog/clock.h"

CLock::CLock() {
    pthread_mutex_init(&mutex_, nullptr);
}

CLock::~CLock() {
    pthread_mutex_destroy(&mutex_);
}

void CLock::Lock() {
    pthread_mutex_lock(&mutex_);
}

void CLock::Unlock() {
    pthread_mutex_unlock(&mutex_);
}
