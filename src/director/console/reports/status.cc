// The commands status, for people, and .status, for programs: the director's own report, and those of its daemons,
// which are passed on line by line.
#include "director/console/reports/status.h"

#include "director/console/commands.h"
#include "director/console/daemon_talk.h"
#include "director/console/volumes/changer.h"
#include "director/director.h"
#include "lib/core/system.h"
#include "lib/core/times.h"
#include "lib/core/version.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/process/plugin.h"
#include "lib/text/numbers.h"

#include <algorithm>
#include <cstring>
#include <strings.h>
#include <unistd.h>

// --- The director ---------------------------------------------------------------------------------------------------

void list_dir_status_header(UAContext* ua) {
    // Five separate buffers, because one call below uses five edited numbers at once and each must
    // keep its text until the line is sent.
    char text[5][EDIT_BUFFER_SIZE];
    char started[MAX_TIME_LENGTH];
    ua->send_msg("%s Version: %s (%s) %s %s %s\n", my_name, DOZUZE_VERSION, DOZUZE_BUILD_DATE, host_os, distname,
                 distver);
    ua->send_msg("Daemon started %s. Jobs: run=%d, running=%d mode=%d,%d\n",
                 bstrftime_nc(started, sizeof(started), daemon_start_time), num_jobs_run.load(), job_count(), 0, 0);
    // What was needed to read the configuration may have gone back to the system.
    const int64 heap = std::max<int64>(static_cast<char*>(sbrk(0)) - static_cast<char*>(start_heap), 0);
    ua->send_msg(" Heap: heap=%s smbytes=%s max_bytes=%s bufs=%s max_bufs=%s\n", edit_int64_with_commas(heap, text[0]),
                 edit_uint64_with_commas(sm_bytes, text[1]), edit_uint64_with_commas(sm_max_bytes, text[2]),
                 edit_uint64_with_commas(sm_buffers, text[3]), edit_uint64_with_commas(sm_max_buffers, text[4]));
    if (!bplugin_list || bplugin_list->empty()) return;
    std::string plugins = " Plugin: ";
    for (const Plugin* plugin : items_of<Plugin>(bplugin_list)) {
        plugins += plugin->file;
        plugins += plugins.size() > 80 ? "\n   " : " ";
    }
    ua->send_msg("%s\n", plugins.c_str());
}

// The parts are gathered one after another and are no common snapshot: a job that ends in between
// can appear both as running and as terminated.
static void do_director_status(UAContext* ua) {
    list_dir_status_header(ua);
    list_scheduled_jobs(ua);
    list_running_jobs(ua);
    list_terminated_jobs(ua);
    ua->send_msg("====\n");
}

// --- The daemons ----------------------------------------------------------------------------------------------------

namespace {

// `what` is null for the whole report.
void do_client_status(UAContext* ua, CLIENT* client, const char* what) {
    // The access check comes before the call, so a console that is refused causes no connection to
    // the daemon.
    if (!acl_access_ok(ua, CLIENT_ACL, client->hdr.name)) {
        ua->error_msg("No authorization for Client \"%s\"\n", client->hdr.name);
        return;
    }
    BSOCK* fd = call_client(ua, client, ua->api == 0);
    if (!fd) {
        ua->send_msg("Failed to connect to Client %s.\n====\n", client->hdr.name);
        return;
    }
    // Only the .status form carries the api values. A plain status goes out without them, even
    // when the console is in API mode.
    if (what) {
        fd->fsend(".status %s api=%d api_opts=%s", what, ua->api, ua->api_opts);
    } else {
        fd->fsend("status");
    }
    relay_report(ua, fd);
    // The connection is kept in the console's own record, which do_all_status uses for one client
    // after another. It therefore has to end here, after the whole report is through and before
    // the next call.
    hang_up(ua, ua->jcr->file_bsock);
}

// The search starts at 2, behind the command and the word that says whose status is wanted. The
// first device argument with a value counts, and one without a value is passed over. With none the
// result is empty and the command just ends in a blank.
std::string device_argument(UAContext* ua) {
    for (int i = 2; i < ua->argc; i++) {
        if (!ua->argv[i] || strcasecmp(ua->argk[i], "device") != 0) continue;
        std::string device = ua->argv[i];
        // The daemon splits its command at blanks, so a name such as "Drive 1" must become one
        // word. This changes the copy and leaves the console's arguments as they were typed.
        bash_spaces(device.data());
        return "device=" + device;
    }
    return "";
}

void do_storage_status(UAContext* ua, STORE* store, const char* what) {
    if (!acl_access_ok(ua, STORAGE_ACL, store->hdr.name)) {
        ua->error_msg("No authorization for Storage \"%s\"\n", store->hdr.name);
        return;
    }
    // The report names the jobs of all clients.
    if (have_restricted_acl(ua, CLIENT_ACL) || have_restricted_acl(ua, JOB_ACL)) {
        // No connection is made in this case either. During a report on everything, such a console
        // gets this message for each storage it may use, and the clients still follow.
        ua->error_msg("Restricted Client or Job does not permit access to  Storage daemons\n");
        return;
    }
    BSOCK* sd = call_storage(ua, store, ua->api == 0);
    if (!sd) {
        ua->send_msg("\nFailed to connect to Storage daemon %s.\n====\n", store->hdr.name);
        return;
    }
    if (what) {
        // The device argument narrows only .status; the plain command below has no place for it.
        sd->fsend(".status %s api=%d api_opts=%s %s", what, ua->api, ua->api_opts, device_argument(ua).c_str());
    } else {
        sd->fsend("status");
    }
    relay_report(ua, sd);
    hang_up(ua, ua->jcr->store_bsock);
}

// Each part deals with its own failure by a message and returns nothing, so a daemon that can't be
// reached or is refused doesn't keep the others from being reported.
void do_all_status(UAContext* ua) {
    do_director_status(ua);
    for (STORE* store : storage_daemons(ua)) do_storage_status(ua, store, nullptr);
    for (CLIENT* client : file_daemons(ua)) do_client_status(ua, client, nullptr);
}

// The position of an item in the list is the number that do_prompt returns, so the items and the
// cases below must stay in the same order. A negative answer, when nothing was chosen, matches no
// case and ends the command quietly.
void ask_what_to_report(UAContext* ua) {
    start_prompt(ua, "Status available for:\n");
    for (const char* item : {"Director", "Storage", "Client", "Scheduled", "All"}) {
        add_prompt(ua, item);
    }
    switch (do_prompt(ua, "", "Select daemon type for status", nullptr, 0)) {
    case 0: do_director_status(ua); break;
    case 1:
        if (STORE* store = select_storage_resource(ua, true)) do_storage_status(ua, store, nullptr);
        break;
    case 2:
        if (CLIENT* client = select_client_resource(ua)) do_client_status(ua, client, nullptr);
        break;
    // This is the list of schedules day by day, not the shorter one of coming runs that is part of
    // the director's report.
    case 3: llist_scheduled_jobs(ua); break;
    case 4: do_all_status(ua); break;
    }
}

// Compares whole words without regard to case. Where a word has a single spelling, the caller
// gives it twice.
bool is_one_of(const char* word, const char* first, const char* second) {
    return strcasecmp(word, first) == 0 || strcasecmp(word, second) == 0;
}

} // namespace

int status_cmd(UAContext* ua, const char*) {
    // The command itself is the first argument, so fewer than two means that the operator named
    // nothing to report on.
    if (ua->argc < 2) {
        ask_what_to_report(ua);
        return 1;
    }
    const char* kind = ua->argk[1];
    if (is_one_of(kind, "schedule", "scheduled")) {
        llist_scheduled_jobs(ua);
    } else if (is_one_of(kind, "all", "all")) {
        do_all_status(ua);
    } else if (is_one_of(kind, "dir", "director")) {
        do_director_status(ua);
    } else if (is_one_of(kind, "client", "client")) {
        if (CLIENT* client = get_client_resource(ua)) do_client_status(ua, client, nullptr);
    } else if (STORE* store = get_storage_resource(ua, false, true)) {
        // A word that none of the tests above knows ends up in this branch, which is why "storage"
        // has no test of its own. With "slots" the changer's slots are listed instead of the
        // daemon's report.
        if (find_arg(ua, "slots") > 0) {
            status_slots(ua, store);
        } else {
            do_storage_status(ua, store, nullptr);
        }
    }
    return 1;
}

// --- .status --------------------------------------------------------------------------------------------------------

namespace {

void send_job_state(UAContext* ua, uint32_t JobId, int32_t status, uint32_t errors) {
    char id[EDIT_BUFFER_SIZE];
    ua->send_msg("JobId=%s JobStatus=%c JobErrors=%d\n", edit_uint64(JobId, id), status, errors);
}

// The first line goes out even if no job runs, so a program can tell an empty answer from a failed
// one. `held` is declared before the walk and so outlives it: the text leaves only when no record
// is held any more.
void send_current_jobs(UAContext* ua) {
    HeldOutput held(ua);
    ua->send_msg("1000 OK .status\n");
    JCR* jcr;
    foreach_jcr(jcr) {
        // Locks one record at a time, as is_visible_job demands, and lets go of it before the walk
        // moves on.
        MutexGuard guard(jcr->mutex);
        if (is_visible_job(ua, jcr)) send_job_state(ua, jcr->JobId, jcr->getJobStatus(), jcr->JobErrors);
    }
    endeach_jcr(jcr);
}

void send_last_job(UAContext* ua) {
    // Starts out zeroed, so that a JobId of 0 below means that no job has ended yet.
    s_last_job job = {};
    lock_last_jobs_list();
    if (last_jobs && !last_jobs->empty()) job = *static_cast<s_last_job*>(last_jobs->last());
    unlock_last_jobs_list();
    ua->send_msg("1000 OK .status\n");
    // The list names the run; access lists know only the name of its Job. The copy is shortened,
    // not the entry in the list.
    bstrncpy(job.Job, job_name_of(job.Job).c_str());
    if (job.JobId != 0 && acl_access_ok(ua, JOB_ACL, job.Job)) {
        send_job_state(ua, job.JobId, job.JobStatus, static_cast<uint32_t>(job.Errors));
    }
}

// Each function gets only the console and reads further arguments, such as days, from there. A new
// report for .status dir needs just a row in the table.
struct DirectorReport {
    const char* name;
    void (*send)(UAContext* ua);
};
constexpr DirectorReport director_reports[] = {
    {"current", send_current_jobs},     {"last", send_last_job},        {"header", list_dir_status_header},
    {"scheduled", list_scheduled_jobs}, {"running", list_running_jobs}, {"terminated", list_terminated_jobs},
};

} // namespace

int dot_status_cmd(UAContext* ua, const char*) {
    // Needs three words, as in ".status dir current". The return value is 1 for a command that was
    // carried out and 0 for a bad one.
    if (ua->argc < 3) {
        ua->send_msg("1900 Bad .status command, missing arguments.\n");
        return 0;
    }
    const char* kind = ua->argk[1];
    const char* what = ua->argk[2];
    if (strcasecmp(kind, "dir") == 0) {
        for (const DirectorReport& report : director_reports) {
            if (strcasecmp(report.name, what) != 0) continue;
            report.send(ua);
            return 1;
        }
    } else if (strcasecmp(kind, "client") == 0) {
        if (CLIENT* client = get_client_resource(ua)) do_client_status(ua, client, what);
        return 1;
    } else if (strcasecmp(kind, "storage") == 0) {
        if (STORE* store = get_storage_resource(ua, false, true)) {
            do_storage_status(ua, store, what);
            return 1;
        }
    }
    // Reached with an unknown kind, with a report that the table doesn't have, and when no storage
    // was found.
    ua->send_msg("1900 Bad .status command, wrong argument.\n");
    return 0;
}
