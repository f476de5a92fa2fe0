// Commands that set something in the daemons: debug output, bandwidth limits, mounted volumes; and setip, which tells
// the director where a client is now.
#include "director/console/commands.h"
#include "director/console/daemon_talk.h"
#include "director/console/volumes/changer.h"
#include "director/director.h"
#include "director/job/daemon_links.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

#include <atomic>
#include <strings.h>

// --- setdebug -------------------------------------------------------------------------------------------------------

namespace {

// What one setdebug asks for. It is read and checked completely before the first daemon is told,
// so a wrong argument changes nothing.
struct DebugSettings {
    int32_t level = -1;
    int32_t trace = -1; // below 0: stays as it is
    int32_t hangup = -1;
    // The parsed bits, for the director itself. The other daemons get tag_names, the text as it
    // was typed.
    int64 tags = 0;
    std::string tag_names;
    std::string options;
};

// Gives -1 when the argument is missing or has no value. The number is limited before the cast:
// 4294967296 would be cut to 0 but becomes INT32_MAX, and -5 becomes -1.
int32_t number_argument(UAContext* ua, const char* keyword) {
    const char* text = value_of_arg(ua, keyword);
    return text ? static_cast<int32_t>(std::clamp<int64>(str_to_int64(text), -1, INT32_MAX)) : -1;
}

bool read_debug_settings(UAContext* ua, DebugSettings* settings) {
    constexpr size_t MOST_OPTIONS = 58;
    // Longer options are cut to their first 58 characters; without the argument they stay empty.
    if (const char* options = value_of_arg(ua, "options"))
        settings->options.assign(options).resize(std::min(strlen(options), MOST_OPTIONS));
    settings->level = number_argument(ua, "level");
    // A missing or negative level is asked for, while level=0 is taken as given. Cancelling the
    // question ends the command.
    if (settings->level < 0) {
        if (!get_pint(ua, "Enter new debug level: ")) return false;
        settings->level = static_cast<int32_t>(std::min<int64>(ua->int64_value, INT32_MAX));
    }
    if (const char* tags = value_of_arg(ua, "tags")) {
        settings->tag_names = tags;
        if (!debug_parse_tags(tags, &settings->tags)) {
            ua->error_msg("Incorrect tags found on command line %s\n", tags);
            return false;
        }
    }
    // Leaves three values: -1 when nothing was said, 0 for off and 1 for on; trace=5 becomes 1.
    settings->trace = std::min(number_argument(ua, "trace"), 1);
    settings->hangup = number_argument(ua, "hangup");
    return true;
}

void set_director_debug(const DebugSettings& settings) {
    // Level and tags share one number. A level of -1 would set every bit of it, tags included,
    // which is why read_debug_settings asks again for a negative one.
    debug_level = settings.level | settings.tags;
    set_trace(settings.trace);
    set_debug_flags(settings.options.c_str());
}

void relay_one_answer(UAContext* ua, BSOCK* daemon) {
    // A negative result is a signal or a failure and leaves no text to pass on. The daemon's text
    // goes through "%s", as it may contain percent signs.
    if (bget_msg(daemon) >= 0) ua->send_msg("%s", daemon->msg);
}

void do_storage_setdebug(UAContext* ua, STORE* store, const DebugSettings& settings) {
    BSOCK* sd = call_storage(ua, store, true);
    if (!sd) {
        ua->error_msg("Failed to connect to Storage daemon.\n");
        return;
    }
    // The storage daemon is always sent hangup=0, whatever was typed; only clients get the hangup
    // value.
    sd->fsend("setdebug=%ld trace=%ld hangup=0 options=%s tags=%s\n", settings.level, settings.trace,
              settings.options.c_str(), settings.tag_names.c_str());
    relay_one_answer(ua, sd);
    hang_up(ua, ua->jcr->store_bsock);
}

void do_client_setdebug(UAContext* ua, CLIENT* client, const DebugSettings& settings) {
    constexpr int LAST_VERSION_WITHOUT_TAGS = 7;
    BSOCK* fd = call_client(ua, client, true);
    if (!fd) {
        ua->error_msg("Failed to connect to Client.\n");
        return;
    }
    // A client of version 7 gets the short line without options and tags, one of version 8 the
    // full line.
    if (ua->jcr->FDVersion > LAST_VERSION_WITHOUT_TAGS) {
        fd->fsend("setdebug=%ld trace=%d hangup=%d options=%s tags=%s\n", settings.level, settings.trace,
                  settings.hangup, settings.options.c_str(), settings.tag_names.c_str());
    } else {
        fd->fsend("setdebug=%ld trace=%d hangup=%d\n", settings.level, settings.trace, settings.hangup);
    }
    relay_one_answer(ua, fd);
    hang_up(ua, ua->jcr->file_bsock);
}

void do_all_setdebug(UAContext* ua, const DebugSettings& settings) {
    debug_level = settings.level;
    // The daemons are called one after another. One that can't be reached is reported by its own
    // function, and the loop goes on with the next.
    for (STORE* store : storage_daemons(ua)) {
        DMSG(140, "Stuffing: %s:%d\n", store->address, store->sdport);
        do_storage_setdebug(ua, store, settings);
    }
    for (CLIENT* client : file_daemons(ua)) do_client_setdebug(ua, client, settings);
}

// The resource that the argument names, if the console may use it.
template<class T>
T* named_resource(UAContext* ua, int type, int acl, const char* name) {
    // A missing name, a forbidden one and an unknown one all give null, after which the callers
    // let the operator select a daemon.
    return name && acl_access_ok(ua, acl, name) ? reinterpret_cast<T*>(GetResWithName(type, name)) : nullptr;
}

// True when this argument names a daemon and the command is done.
bool set_debug_of_argument(UAContext* ua, int i, const DebugSettings& settings) {
    auto is = [keyword = ua->argk[i]](const char* name) { return strcasecmp(keyword, name) == 0; };
    if (is("all")) {
        do_all_setdebug(ua, settings);
        return true;
    }
    if (is("dir") || is("director")) {
        set_director_debug(settings);
        return true;
    }
    if (is("client") || is("fd")) {
        auto* client = named_resource<CLIENT>(ua, R_CLIENT, CLIENT_ACL, ua->argv[i]);
        if (!client) client = select_client_resource(ua);
        if (client) do_client_setdebug(ua, client, settings);
        // False when nothing was selected: setdebug_cmd then looks at the next argument and may
        // end up asking for the type of daemon.
        return client != nullptr;
    }
    if (is("store") || is("storage") || is("sd")) {
        auto* store = named_resource<STORE>(ua, R_STORAGE, STORAGE_ACL, ua->argv[i]);
        // As with clients, a name that can't be used leads to a selection instead of an error.
        if (!store) store = get_storage_resource(ua, false, true);
        if (store) do_storage_setdebug(ua, store, settings);
        return store != nullptr;
    }
    return false;
}

} // namespace

int setdebug_cmd(UAContext* ua, const char*) {
    DebugSettings settings;
    if (!read_debug_settings(ua, &settings)) return 1;
    // Stops at the first argument that names a daemon: "setdebug level=50 client=a storage=b" sets
    // only client a. Arguments such as level return false and are passed over.
    for (int i = 1; i < ua->argc; i++) {
        if (set_debug_of_argument(ua, i, settings)) return 1;
    }
    start_prompt(ua, "Available daemons are: \n");
    // The order of these names fixes the case numbers below: Director is 0 and All is 3.
    for (const char* daemon : {"Director", "Storage", "Client", "All"}) add_prompt(ua, daemon);
    // Only the index is wanted, so there is no buffer for the text. A negative result, for a
    // cancelled choice, matches no case and nothing is set.
    switch (do_prompt(ua, "", "Select daemon type to set debug level", nullptr, 0)) {
    case 0: set_director_debug(settings); break;
    case 1:
        if (STORE* store = get_storage_resource(ua, false, true)) do_storage_setdebug(ua, store, settings);
        break;
    case 2:
        if (CLIENT* client = select_client_resource(ua)) do_client_setdebug(ua, client, settings);
        break;
    case 3: do_all_setdebug(ua, settings); break;
    }
    return 1;
}

// --- trace and automount --------------------------------------------------------------------------------------------

// The only argument, or the answer to a question. False: cancelled.
static bool get_switch(UAContext* ua, bool* on) {
    // For "trace off" argc is 2 and the word is argk[1]. With no word, or more than one, the
    // operator is asked. Every word but "off", in any case of letters, means on.
    const char* value = ua->argc == 2 ? ua->argk[1] : nullptr;
    if (!value) {
        if (!get_cmd(ua, "Turn on or off? ")) return false;
        value = ua->cmd;
    }
    *on = strcasecmp(value, "off") != 0;
    return true;
}

int trace_cmd(UAContext* ua, const char*) {
    // Set only when get_switch returns true, so it must not be read otherwise.
    bool on;
    if (get_switch(ua, &on)) set_trace(on);
    return 1;
}

int automount_cmd(UAContext* ua, const char*) {
    bool on;
    // Changes this session alone, whereas trace_cmd acts on the whole director.
    if (get_switch(ua, &on)) ua->automount = on;
    return 1;
}

// --- setbandwidth ---------------------------------------------------------------------------------------------------

namespace {

// `job` is a unique job name, or empty for all jobs of the client.
void setbwlimit_client(UAContext* ua, CLIENT* client, const char* job, int64 limit) {
    // The session's control record carries the limit and the client for the length of this call.
    // Both are cleared at the end, because the record outlives the command.
    DirJcr* jcr = ua->jcr;
    if (!call_client(ua, client, true)) {
        ua->error_msg("Failed to connect to Client.\n");
        // A client resource is only sure to stay until the handler returns; a pointer left here
        // could outlast it after a reload.
        jcr->client = nullptr;
        return;
    }
    // In bytes per second. send_bwlimit is given no limit of its own, so it has to be in the
    // record before the call.
    jcr->max_bandwidth = limit;
    if (send_bwlimit(jcr, job)) {
        ua->info_msg("2000 OK Limiting bandwidth to %lldkb/s %s\n", limit / 1024,
                     *job ? job : "on running and future jobs");
    } else {
        // The client's refusal is still in the connection's buffer, so it must be looked at before
        // hang_up. This message explains the refusal, and the general one follows it.
        if (strncmp(jcr->file_bsock->msg, "2901 Job ", 9) == 0) {
            ua->error_msg(
                "Client \"%s\" doesn't run that Job yet, or no longer. If it waits, repeat this once it runs.\n",
                client->hdr.name);
        }
        ua->error_msg("Failed to set bandwidth limit to Client.\n");
    }
    hang_up(ua, jcr->file_bsock);
    jcr->max_bandwidth = 0;
    jcr->client = nullptr;
}

void limit_running_jobs(UAContext* ua, int64 limit) {
    alist jobs(10, false);
    // Even when the operator declines, the list may hold records with a use each, so the loop runs
    // either way and then only frees them.
    bool declined = select_running_jobs(ua, &jobs, "limit") == -1;
    for (JCR* job : items_of<JCR>(jobs)) {
        if (!declined) {
            // The job's own record gets the limit too, besides the client that is told about it. A
            // job without a client only has its record changed.
            job->max_bandwidth = limit;
            if (CLIENT* client = dir(job)->client) setbwlimit_client(ua, client, job->Job, limit);
        }
        free_jcr(job); // not before: it may be all that keeps its client, after a reload
    }
}

} // namespace

int setbwlimit_cmd(UAContext* ua, const char*) {
    // The largest number of kilobytes that can be multiplied by 1024 without overflowing an int64.
    constexpr int64 MOST_KB = INT64_MAX / 1024;
    bool of_jobs = false;
    // Goes through all four words even after a match, so that "jobname" is also renamed when
    // another one was given.
    for (const char* keyword : {"job", "jobid", "jobname", "ujobid"}) {
        int i = find_arg(ua, keyword);
        if (i < 0) continue;
        of_jobs = true;
        // Written over the keyword in the session's working copy, where the shorter word fits.
        if (strcasecmp(keyword, "jobname") == 0) strcpy(ua->argk[i], "job"); // as the selection of jobs knows it
    }
    // Without a job or a client it isn't clear whose bandwidth is meant, so the operator chooses;
    // the first entry, 0, means running jobs.
    if (!of_jobs && find_arg(ua, "client") < 0) {
        start_prompt(ua, "Set Bandwidth choice:\n");
        add_prompt(ua, "Running Job");
        add_prompt(ua, "Running and future Jobs for a Client");
        int choice = do_prompt(ua, "item", "Choose where to limit the bandwidth", nullptr, 0);
        if (choice < 0) return 1;
        of_jobs = choice == 0;
    }
    const char* text = value_of_arg(ua, "limit");
    int64 limit = text && is_an_integer(text) ? str_to_int64(text) : -1; // "none" or "2mb" would set another one
    // Reached with -1 for a missing or unusable limit, and also for a negative number; 0 is
    // accepted without a question.
    if (limit < 0) {
        if (!get_pint(ua, "Enter new bandwidth limit kb/s: ")) return 1;
        limit = ua->int64_value;
    }
    // From kilobytes to bytes: limit=512 becomes 524288. The cap comes first, as the product could
    // overflow otherwise.
    limit = std::min(limit, MOST_KB) * 1024;
    if (of_jobs) {
        limit_running_jobs(ua, limit);
    } else if (CLIENT* client = get_client_resource(ua)) {
        // The empty job name makes the limit count for the client's running and future jobs.
        setbwlimit_client(ua, client, "", limit);
    }
    return 1;
}

// --- setip ----------------------------------------------------------------------------------------------------------

// For clients whose address changes: their own console calls from there. Until the next reload.
int setip_cmd(UAContext* ua, const char*) {
    // The client is the one that bears the console's own name, so a console can change no other
    // address. The default console has no resource and is refused.
    const char* name = ua->console_res ? ua->console_res->hdr.name : nullptr;
    if (!name || !acl_access_ok(ua, CLIENT_ACL, name)) {
        ua->error_msg("Unauthorized command from this console.\n");
        return 1;
    }
    char address[INET6_ADDRSTRLEN] = "";
    // The address is that of the connection's other end, not an argument, so the director's own
    // sessions, which have no socket, can't use this.
    if (!ua->sock || ua->sock->get_peer(address, sizeof(address)) != 0) return 0;

    // Both messages below arise under the resource lock, on the early return as well, and leave
    // only after its release.
    HeldOutput held(ua);
    ResLockGuard guard;
    auto* client = reinterpret_cast<CLIENT*>(GetResWithName(R_CLIENT, name));
    if (!client) {
        ua->error_msg("Client \"%s\" not found.\n", name);
        return 1;
    }
    // A call from the same address replaces nothing, so repeated calls don't make the list of old
    // addresses grow.
    if (strcmp(client->address, address) != 0) {
        if (!client->old_addresses) client->old_addresses = new alist(10, true);
        // The old text is kept rather than freed, since another thread may have fetched the
        // pointer and still be reading it. The list owns its texts.
        client->old_addresses->append(client->address);
        // Stored atomically, so that a reader that loads the pointer atomically gets either the
        // old text or the complete new one.
        std::atomic_ref(client->address).store(bstrdup(address));
    }
    ua->send_msg("Client \"%s\" address set to %s\n", name, address);
    return 1;
}

// --- mount, unmount, release ----------------------------------------------------------------------------------------

static void do_mount_cmd(UAContext* ua, const char* command) {
    if (!open_client_db(ua)) return;
    STORE* store = get_storage_resource(ua, true);
    if (!store) return;
    // Makes the chosen storage the one of the session's control record, which is all that
    // connect_to_storage_daemon gets to find it by.
    use_storage(ua, store);
    // Drive and slot are settled before the connection is made, so the daemon isn't kept waiting
    // while an operator answers.
    int drive = get_storage_drive(ua, store);
    // Only mount can load from a slot; for unmount and release -1 keeps it out of the command.
    int slot = strcmp(command, "mount") == 0 ? get_storage_slot(ua, store) : -1;
    DirJcr* jcr = ua->jcr;
    if (!connect_to_storage_daemon(jcr, 1, operator_patience, 0)) {
        ua->error_msg("Failed to connect to Storage daemon.\n");
        // Releases what the failed attempt may have left in the record, so that a later command
        // starts without it.
        jcr->free_bsock(jcr->store_bsock);
        return;
    }
    std::string device = device_word(store);
    // Slot 0 is left out just like -1: "mount" with slot 3 sends "drive=0 slot=3", with slot 0
    // only "drive=0".
    if (slot > 0) {
        jcr->store_bsock->fsend("%s %s drive=%d slot=%d", command, device.c_str(), drive, slot);
    } else {
        jcr->store_bsock->fsend("%s %s drive=%d", command, device.c_str(), drive);
    }
    relay_answers(ua, jcr->store_bsock);
    hang_up(ua, jcr->store_bsock);
}

int mount_cmd(UAContext* ua, const char*) {
    // The word is both the first word of the command sent to the storage daemon and what
    // do_mount_cmd compares to decide about the slot, so it must stay exactly so.
    do_mount_cmd(ua, "mount");
    return 1;
}

int unmount_cmd(UAContext* ua, const char*) {
    do_mount_cmd(ua, "unmount");
    return 1;
}

int release_cmd(UAContext* ua, const char*) {
    do_mount_cmd(ua, "release");
    return 1;
}
