// Counts what a backup of the job's file set would save, without a storage daemon.
#include "filed/filed.h"
#include "lib/job/attr.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"
#include "lib/text/scan.h"

// Goes over the job's file set as a backup would, but only adds up files and sizes and, if asked,
// lists the files. estimate_cmd reads the director's command, make_estimate sets the rule for
// changed files and has find_files call tally_file, and the totals gathered in the jcr go back in
// the reply. Types that aren't in this switch are left out of both the totals and the listing.
static bool is_counted(int type) {
    switch (type) {
    case FT_LNKSAVED:
    case FT_REGE:
    case FT_REG:
    case FT_LNK:
    case FT_DIREND:
    case FT_SPEC:
    case FT_RECURSEOFF:
    case FT_FSCHANGE:
    case FT_RAW:
    case FT_FIFO:
    case FT_BADFSTYPE:
    case FT_BADDRIVETYPE:
    case FT_REPARSEPT:
    case FT_JUNCTIONPT: return true;
    default: return false;
    }
}

static void list_file(JCR* jcr, const FF_PKT* ff) {
    ATTR* attr = new_attr(jcr);
    attr->type = ff->type;
    attr->statp = ff->statp;
    pm_strcpy(attr->ofname, ff->fname);
    pm_strcpy(attr->olname, ff->link);
    print_ls_output(jcr, attr);
    free_attr(attr);
}

int tally_file(JCR* job, FF_PKT* ff, bool) {
    FD_JCR* jcr = fd(job);
    if (jcr->is_job_canceled()) return 0;
    if (!is_counted(ff->type)) return 1;
    // A further name of a file already saved counts as a file but adds no bytes, since its data is
    // counted with the first name.
    if (ff->type != FT_LNKSAVED && S_ISREG(ff->statp.st_mode) && ff->statp.st_size > 0) {
        jcr->JobBytes += static_cast<uint64>(ff->statp.st_size);
    }
    ++jcr->num_files_examined;
    ++jcr->JobFiles;
    if (jcr->listing) list_file(jcr, ff);
    return 1;
}

int make_estimate(FD_JCR* jcr) {
    jcr->setJobStatus(JS_RUNNING);
    // Must come before the walk, because it makes the list of missed files that the rule may look
    // into.
    set_changed_rule(jcr);
    int result = find_files(jcr, jcr->ff, tally_file, plugin_estimate);
    accurate_free(jcr);
    free_missed_files(jcr);
    return result;
}

bool estimate_cmd(FD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    if (bsscanf(dir->msg, "estimate listing=%d", &jcr->listing) != 1) {
        pm_strcpy(jcr->errmsg, dir->msg);
        Jmsg(jcr, M_FATAL, 0, "Bad estimate command: %s", jcr->errmsg);
        dir->fsend("2992 Bad estimate command.\n");
        return false;
    }
    make_estimate(jcr);
    // Two buffers, because both numbers are edited for the same call.
    char files[50], bytes[50];
    dir->fsend("2000 OK estimate files=%s bytes=%s\n", edit_uint64_with_commas(jcr->num_files_examined, files),
               edit_uint64_with_commas(jcr->JobBytes, bytes));
    dir->signal(BNET_EOD);
    return true;
}
