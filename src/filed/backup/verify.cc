// Comparing a host's files with the catalog or a volume. Not part of this build: the director starts no such job.
#include "filed/filed.h"
#include "lib/messages/report.h"
#include "lib/net/socket.h"

bool verify_cmd(FD_JCR* jcr) {
    Jmsg(jcr, M_FATAL, 0, "Verify jobs are not available\n");
    jcr->dir_bsock->fsend("2994 Bad verify command: %s\n", jcr->dir_bsock->msg);
    return false;
}
