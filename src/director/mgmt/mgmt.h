// The management server: requests of an outside management console, which come over the same connections as the text
// console's commands.
#pragma once

struct UAContext;

// Offered every message that a connection receives, in ua->sock->msg. True: it was a management request and has been
// answered; `ua->quit` may have been set. False: it is something else, and nothing was done.
bool handle_sock_message(UAContext* ua);
