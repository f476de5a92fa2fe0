// The listener of a daemon: accepts connections on all its addresses and hands each, as a socket, to a worker thread.
// It neither authenticates nor refuses a peer: the handler does, before it serves anything.
#pragma once

#include <pthread.h>

#include "lib/core/types.h"
#include "lib/core/workqueue.h"

// Serves until it is stopped. `queue` is initialised and destroyed here, with at most `max_clients` workers that run
// `handler(socket)`; the handler closes and destroys the socket. Give the first receive a time limit (start_timer), or
// silent peers occupy the workers. Raises the process's limit of open descriptors as far as it may. A port that stays
// busy for a minute, or no address at all, ends the daemon. Once it listens, the daemon's start is told as done
// (lib/process/starter.h).
void bnet_thread_server(dlist* addresses, int max_clients, workq_t* queue, void* handler(void* socket));

// Returns when the server listens on all its addresses, or was stopped before it did.
void wait_for_thread_server();

// Ends the server that runs on `listener`, whose thread returns soon. Callable from any thread. Once stopped, this
// process serves no more.
void bnet_stop_thread_server(pthread_t listener);

// Turns the network errors of a failed accept that a next try may get over into EAGAIN. Returns `status`.
int set_socket_errno(int status);
