// The mutex object of the application log. The plug-ins build their own process-wide locks from it, so the order of
// its virtual operations is fixed: destructor, Lock, Unlock.
#pragma once

#include <pthread.h>

class CLock {
public:
    CLock();
    virtual ~CLock();
    CLock(const CLock&) = delete;
    CLock& operator=(const CLock&) = delete;

    // Blocks until the calling thread holds the mutex. Not recursive: a thread that already holds it waits for ever.
    virtual void Lock();
    virtual void Unlock();

private:
    pthread_mutex_t mutex_;
};
