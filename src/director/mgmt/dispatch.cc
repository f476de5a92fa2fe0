// Tells management requests from console lines.
#include "director/mgmt/mgmt.h"

// This director serves text consoles alone, so far: no message is taken for a management request.
bool handle_sock_message(UAContext*) {
    return false;
}
