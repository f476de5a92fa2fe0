// Short conversations of a console command with one daemon: connect, say a line, pass on the answer, end. They go over
// the connections of the session's control record.
#pragma once

#include "config/res.h"
#include "director/console/console.h"

#include <algorithm>
#include <cstring>
#include <vector>

// Connects to the daemon, which has a quarter of a minute to let the director in. `announce`: the console is told where
// to. Null: it didn't work, and the console hasn't been told so yet.
BSOCK* call_client(UAContext* ua, CLIENT* client, bool announce);
BSOCK* call_storage(UAContext* ua, STORE* store, bool announce);

void relay_answers(UAContext* ua, BSOCK* daemon); // all lines up to a signal
void relay_report(UAContext* ua, BSOCK* daemon);  // the same for what a daemon has at hand: it may not pause for long
inline int longest_report_pause = 60;             // seconds
void hang_up(UAContext* ua, BSOCK*& daemon);      // null is fine

// The resources of a type that the console may use, one for each daemon.
template<class T>
std::vector<T*> distinct_daemons(UAContext* ua, int type, int acl, int32_t T::*port) {
    std::vector<T*> daemons;
    ResLockGuard guard;
    T* resource;
    foreach_res(resource, type) {
        auto is_same = [&](const T* other) {
            return strcmp(other->address, resource->address) == 0 && other->*port == resource->*port;
        };
        if (!acl_access_ok(ua, acl, resource->hdr.name)) continue;
        if (std::none_of(daemons.begin(), daemons.end(), is_same)) daemons.push_back(resource);
    }
    return daemons;
}
inline std::vector<STORE*> storage_daemons(UAContext* ua) {
    return distinct_daemons(ua, R_STORAGE, STORAGE_ACL, &STORE::sdport);
}
inline std::vector<CLIENT*> file_daemons(UAContext* ua) {
    return distinct_daemons(ua, R_CLIENT, CLIENT_ACL, &CLIENT::fdport);
}
