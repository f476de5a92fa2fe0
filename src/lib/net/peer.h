// What a connection tells about its peer while nothing is read from it.
#pragma once

#include "lib/net/socket.h"

// The peer says nothing more: its program has ended, or it has closed its side.
bool has_hung_up(const BSOCK* connection);

// A job's director has gone while the job was waiting for something else. Nobody can cancel it any more.
inline bool has_lost_director(const JCR* jcr) {
    return jcr && jcr->JobId != 0 && jcr->dir_bsock && has_hung_up(jcr->dir_bsock);
}
