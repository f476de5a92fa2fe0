// Requests of the management console about this host, which the director passes on. None is served yet.
#include "applog/clog.h"
#include "filed/filed.h"
#include "lib/net/socket.h"

int handle_master_request(BSOCK* socket) {
    LOGMSG(AL_WARNING, "Management requests are not available.");
    socket->fsend("Master cmd handle failed\n");
    return 0;
}
