// What acquiring, mounting and releasing share: messages that are sent while locks are held, and the open and close
// events of the plug-ins.
#pragma once

#include "storage/daemon/sd_plugins.h"
#include "storage/storage.h"

// A fatal message from under a device's locks: it waits in the job's queue, and the job has failed at once.
template<class... A>
void fail_job(SD_JCR* jcr, checked_format<A...> format, A... args) {
    Qmsg(jcr, M_FATAL, 0, format, args...);
    if (jcr) jcr->setJobStatus(JS_FATAL_ERROR);
}

// False: a plug-in refuses the device, and the job has failed.
inline bool device_open_event(DCR* dcr) {
    if (generate_plugin_event(dcr->jcr, bsdEventDeviceOpen, dcr) == 0) return true;
    fail_job(dcr->jcr, "generate_plugin_event(bsdEventDeviceOpen) Failed\n");
    return false;
}

inline void device_close_event(DCR* dcr) {
    generate_plugin_event(dcr->jcr, bsdEventDeviceClose, dcr);
}

// Ends the block if it is the calling thread's; a job that was cancelled may have lost it. With the mutex (acquire.cc).
void end_block(DEVICE* dev);

// Closes a device that nobody writes to (release.cc), unless it is a tape that stays open, and frees its volume: a job
// that has reserved the device chooses again. The caller holds the mutex.
void close_idle_device(DCR* dcr);

// The file of a disk volume holds at least what the catalog says (mounted_volume.cc); always true for other devices.
// Otherwise the job has a message, and nothing may be written to the volume. Doesn't move the position.
bool disk_volume_is_whole(DCR* dcr);
