// Sending job messages by mail: the parts that lib/messages/deliver.cc uses. Nobody else needs them.
#pragma once

#include "lib/messages/deliver.h"
#include "lib/messages/report.h"
#include "lib/process/child.h"

// "<working directory>/<daemon>.<job>.<number>.mail": where the messages for one mail destination are collected.
void make_unique_mail_filename(JCR* jcr, POOL_MEM& name, const DEST* d);

// Starts the destination's mail command, whose expanded text goes into `command`. Null after a delivery error.
BPIPE* open_mail_pipe(JCR* jcr, POOL_MEM& command, const DEST* d, job_code_callback_t* callback);

// Mails what was collected when the destination's condition on the job's end holds, and deletes the file either way.
// `status`: with which the job has ended; 0 when there was none.
void send_collected_mail(JCR* jcr, int status, DEST* d, job_code_callback_t* callback);

// How long the daemon's own mail waits for more, from its first message on. Seconds.
inline int daemon_mail_delay = 60;

// Reports a failed delivery on standard output and in the system log, and nowhere else: a failing destination must not
// cause messages for itself.
void delivery_error_text(const char* text);
template<class... A>
void delivery_error(checked_format<A...> format, A... args) {
    POOL_MEM text(PM_EMSG);
    Mmsg(text, format, args...);
    delivery_error_text(text.c_str());
}
