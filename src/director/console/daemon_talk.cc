// The console's short conversations with storage and file daemons.
#include "director/console/daemon_talk.h"

#include "director/job/daemon_links.h"
#include "director/job/jobs.h"
#include "lib/core/system.h"

namespace {

constexpr int RETRY_INTERVAL = 1;

} // namespace

BSOCK* call_client(UAContext* ua, CLIENT* client, bool announce) {
    DirJcr* jcr = ua->jcr;
    jcr->client = client;
    // A command may call one client after another over the same control record, so the key of the
    // former call is freed before a new one takes its place.
    bfree_and_null(jcr->sd_auth_key);
    jcr->sd_auth_key = bstrdup(PLACEHOLDER_KEY);
    if (announce) {
        ua->send_msg("Connecting to Client %s at %s:%d\n", client->hdr.name, client->address, client->fdport);
    }
    jcr->forceJobStatus(JS_RUNNING); // that another daemon couldn't be reached is no reason to give up on this one
    // The socket stays in the control record and the caller gets the same pointer, to be ended
    // with hang_up.
    if (connect_to_file_daemon(jcr, RETRY_INTERVAL, operator_patience, 0)) return jcr->file_bsock;
    jcr->free_bsock(jcr->file_bsock);
    return nullptr;
}

BSOCK* call_storage(UAContext* ua, STORE* store, bool announce) {
    DirJcr* jcr = ua->jcr;
    USTORE choice;
    choice.store = store;
    pm_strcpy(choice.store_source, "unknown source");
    set_wstorage(jcr, &choice);
    if (announce) {
        ua->send_msg("Connecting to Storage daemon %s at %s:%d\n", store->hdr.name, store->address, store->sdport);
    }
    jcr->forceJobStatus(JS_RUNNING);
    if (connect_to_storage_daemon(jcr, RETRY_INTERVAL, operator_patience, 0)) return jcr->store_bsock;
    jcr->free_bsock(jcr->store_bsock);
    return nullptr;
}

void relay_answers(UAContext* ua, BSOCK* daemon) {
    while (!has_left(ua) && bget_msg(daemon) >= 0) ua->send_msg("%s", daemon->msg);
}

void relay_report(UAContext* ua, BSOCK* daemon) {
    int32_t length;
    do {
        // The timer starts anew for each message, so the limit applies to one pause and not to the
        // whole report. With 60 seconds, a report may take ten minutes as long as the next line
        // comes within a minute.
        daemon->start_timer(longest_report_pause);
        length = bget_msg(daemon);
        if (daemon->is_timed_out()) ua->error_msg("%s has stopped answering.\n", daemon->who());
        daemon->stop_timer();
        if (length >= 0) ua->send_msg("%s", daemon->msg);
    } while (length >= 0 && !has_left(ua));
}

void hang_up(UAContext* ua, BSOCK*& daemon) {
    if (!daemon) return;
    // The signal needs the open socket, so it goes out before free_bsock.
    daemon->signal(BNET_TERMINATE);
    ua->jcr->free_bsock(daemon);
}
