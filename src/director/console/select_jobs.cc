// Choosing among the jobs that run now, for the commands that cancel, stop or slow them down.
#include <strings.h>

#include <cstring>
#include <string>

#include "config/res.h"
#include "director/console/console.h"
#include "lib/messages/report.h"
#include "lib/text/scan.h"
#include "lib/text/sellist.h"

namespace {

// A job record without a Job resource can't be steered by anybody. The access list is asked for
// the name of the resource, not for the unique name of the run.
bool may_steer(UAContext* ua, JCR* jcr) {
    return dir(jcr)->job && acl_access_ok(ua, JOB_ACL, dir(jcr)->job->hdr.name);
}

// The director's own records are no jobs, and the writing half of a copy ends with the job that it belongs to.
bool is_job(JCR* jcr) {
    return jcr->JobId != 0 && !dir(jcr)->is_wjcr;
}

// Gives back the use of what isn't a job.
JCR* only_job(JCR* jcr) {
    if (!jcr || is_job(jcr)) return jcr;
    free_jcr(jcr);
    return nullptr;
}

int select_all(UAContext* ua, alist* jcrs, const char* reason);

// Each record that goes into the list carries a use, which whoever receives the list must give
// back with free_jcr. An id that isn't running or isn't allowed costs a message only, and the rest
// of the selection is still worked through.
int select_by_id(UAContext* ua, alist* jcrs, const char* ids, const char* reason) {
    sellist selection;
    if (!selection.set_string(ids, true)) {
        ua->send_msg("%s", selection.get_errmsg());
        return 0;
    }
    // A range may be longer than anybody reads warnings for.
    for (int64 number; !has_left(ua) && (number = selection.next()) >= 0;) {
        // Falls through to every job only while nothing has been gathered. With one job already in
        // the list the answer is 1, and no confirmation is asked.
        if (number == 0) return jcrs->size() == 0 ? select_all(ua, jcrs, reason) : jcrs->size(); // the word "all"
        // Without the range check the cast would wrap: 4294967297 would become 1 and pick job 1.
        JCR* jcr = only_job(number <= UINT32_MAX ? get_jcr_by_id(static_cast<uint32_t>(number)) : nullptr);
        if (!jcr) {
            ua->warning_msg("Warning Job JobId=%lld is not running.\n", number);
        } else if (!may_steer(ua, jcr)) {
            ua->error_msg("Unauthorized command from this console for JobId=%lld.\n", number);
            free_jcr(jcr);
        } else {
            jcrs->append(jcr);
        }
    }
    return jcrs->size();
}

// The running job of that unique name, or (not `whole`) that the name is short for.
JCR* find_running(const char* name, bool whole) {
    // An empty name goes to find_running_job even when `whole` is set, because that answers null
    // for it.
    return only_job(whole && *name ? get_jcr_by_full_name(name) : find_running_job(name));
}

int select_by_name(UAContext* ua, alist* jcrs, const char* name, bool whole) {
    JCR* jcr = find_running(name, whole);
    if (!jcr) {
        ua->warning_msg("Warning Job %s is not running.\n", name);
        return 0;
    }
    if (!may_steer(ua, jcr)) {
        free_jcr(jcr);
        return 0;
    }
    jcrs->append(jcr);
    return 1;
}

// An argument "yes" on the command line answers in advance. Otherwise a question that got no
// answer counts as a no.
bool confirm(UAContext* ua, const char* reason, int count) {
    if (find_arg(ua, "yes") > 0) return true;
    POOL_MEM question(PM_MESSAGE);
    Mmsg(question, runtime_format(translated(ua, "Confirm %s of %d Job%s (yes/no): ")), translated(ua, reason), count,
         count == 1 ? "" : "s");
    return get_yesno(ua, question.c_str()) && ua->pint32_value == 1;
}

// Returns -1 when the user declines, as opposed to 0 for nothing found. The list is still filled
// then, so its uses have to be given back in that case too.
int select_all(UAContext* ua, alist* jcrs, const char* reason) {
    JCR* jcr;
    foreach_jcr(jcr) {
        if (is_job(jcr) && may_steer(ua, jcr)) {
            // The list outlives the walk, so it needs a use of its own for each record.
            jcr->inc_use_count();
            jcrs->append(jcr);
        }
    }
    endeach_jcr(jcr);
    if (jcrs->size() == 0) {
        ua->send_msg("No Jobs running.\n");
        return 0;
    }
    return confirm(ua, reason, jcrs->size()) ? jcrs->size() : -1;
}

// Offers the running jobs that this session may steer. False: there are none, and the console was told so.
bool offer_running_jobs(UAContext* ua) {
    int running = 0;
    int allowed = 0;
    start_prompt(ua, "Select Job(s):\n");
    JCR* jcr;
    foreach_jcr(jcr) {
        if (!is_job(jcr)) continue;
        running++;
        if (!may_steer(ua, jcr)) continue;
        allowed++;
        POOL_MEM choice(PM_FNAME);
        jcr->lock();
        // select_from_list scans this very text to find the job again, so both formats have to
        // change together.
        Mmsg(choice, "JobId=%u Job=%s", jcr->JobId.get(), jcr->Job);
        jcr->unlock();
        add_prompt(ua, choice.c_str());
    }
    endeach_jcr(jcr);
    if (allowed == 0) ua->send_msg("%s", running == 0 ? "No Jobs running.\n" : "None of your jobs are running.\n");
    return allowed > 0;
}

// Works on the texts of the prompt, not on job records: no use is held while the user is thinking.
// Declining gives 0 here, with an empty list.
int select_from_list(UAContext* ua, alist* jcrs, const char* reason) {
    if (!offer_running_jobs(ua)) return 0;
    alist chosen;
    POOL_MEM question(PM_MESSAGE);
    Mmsg(question, runtime_format(translated(ua, "Choose Job list to %s")), translated(ua, reason));
    int count = do_alist_prompt(ua, "Job", question.c_str(), &chosen);
    if (count <= 0) return 0;
    if (find_arg(ua, "yes") < 0) {
        for (const char* text : items_of<const char>(chosen)) ua->send_msg("%s\n", text);
        if (!confirm(ua, reason, count)) return 0;
    }
    for (const char* text : items_of<const char>(chosen)) {
        uint32_t JobId;
        char name[MAX_NAME_LENGTH];
        // A job may have ended since it was offered, so it is looked up anew by its unique name.
        // The number is scanned only to get past it.
        JCR* jcr = bsscanf(text, "JobId=%d Job=%127s", &JobId, name) == 2 ? get_jcr_by_full_name(name) : nullptr;
        if (jcr) {
            jcrs->append(jcr);
        } else {
            ua->warning_msg("Job \"%s\" not found.\n", text);
        }
    }
    return jcrs->size();
}

} // namespace

// The name of a Job resource gives the first of its running jobs; anything else is taken as the
// beginning of a unique name. The record comes with a use that the caller gives back.
JCR* find_running_job(const char* name) {
    if (!*name) return nullptr;
    if (!GetResWithName(R_JOB, name)) return get_jcr_by_partial_name(name);
    JCR* found = nullptr;
    JCR* jcr;
    foreach_jcr(jcr) {
        // Once a match is found the rest of the walk only skips, so a second run of the same Job
        // is never taken.
        if (found || !is_job(jcr) || !dir(jcr)->job || strcmp(dir(jcr)->job->hdr.name, name) != 0) continue;
        jcr->inc_use_count();
        found = jcr;
    }
    endeach_jcr(jcr);
    return found;
}

// The first keyword that fits decides and later ones are ignored: "jobid=5 job=x" looks at job 5
// only. Argument 0 is the command itself. The result is the number of jobs in the list, 0 for
// none, or -1 when "all" was declined.
int select_running_jobs(UAContext* ua, alist* jcrs, const char* reason) {
    for (int i = 1; i < ua->argc; i++) {
        const char* keyword = ua->argk[i];
        const char* value = ua->argv[i];
        auto is = [keyword](const char* word) { return strcasecmp(keyword, word) == 0; };
        if (is("all")) return select_all(ua, jcrs, reason);
        if (!is("jobid") && !is("job") && !is("ujobid")) continue;
        if (!value) {
            ua->error_msg("No value given for \"%s\".\n", is("jobid") ? "jobid" : is("job") ? "job" : "ujobid");
            return 0;
        }
        return is("jobid") ? select_by_id(ua, jcrs, value, reason) : select_by_name(ua, jcrs, value, is("ujobid"));
    }
    return select_from_list(ua, jcrs, reason);
}
