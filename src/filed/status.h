// Status reports, to a director or to a function of the caller.
#pragma once

#include "lib/core/types.h"

// Where a report goes and in which form. One for each request, all zero but for what the caller sets.
struct STATUS_PKT {
    BSOCK* bs;     // each line becomes a message with its zero byte; null: `callback` gets them
    void* context; // handed to `callback`
    void (*callback)(const char* text, int length, void* context);
    char api_opts[MAX_NAME_LENGTH]; // as sent with the request; not interpreted
    int api;                        // 0: for people; 1 or more: for programs
};

void output_status(STATUS_PKT* output); // the whole report: these three
void list_status_header(STATUS_PKT* output);
void list_running_jobs(STATUS_PKT* output);
void list_terminated_jobs(STATUS_PKT* output);

void sendit(const char* text, int length, STATUS_PKT* output);
