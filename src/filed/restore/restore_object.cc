// Objects that a plug-in saved beside its files, such as its configuration: only a plug-in could take them back.
#include "filed/filed.h"
#include "lib/messages/report.h"
#include "lib/net/socket.h"

#include <cstring>

bool restore_object_cmd(FD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    if (strcmp(dir->msg, "restoreobject end\n") == 0) return dir->fsend("2000 OK ObjectRestored\n");
    Jmsg(jcr, M_FATAL, 0, "Objects of plug-ins cannot be restored: plug-ins are not available.\n");
    dir->fsend("2909 Bad RestoreObject command.\n");
    return false;
}
