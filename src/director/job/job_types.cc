// The types of jobs and the three steps that each brings along: its set-up, its run and its end.
#include "director/job/jobs.h"
#include "lib/messages/report.h"

namespace {

// Types whose own files aren't part of this build yet: their jobs end as failed and say so.
bool refuse(DirJcr* jcr, const char* kind) {
    Jmsg(jcr, M_FATAL, 0, "%s jobs are not available\n", kind);
    return false;
}

void end_refused(DirJcr* jcr, int status) {
    update_job_end(jcr, status);
}

constexpr JobTypeRow job_types[] = {
    {JT_BACKUP, do_backup_init, do_backup, backup_cleanup},
    {JT_ADMIN, do_admin_init, do_admin, admin_cleanup},
    {JT_RESTORE, do_restore_init, do_restore, restore_cleanup},
    {JT_VERIFY, do_verify_init, do_verify, verify_cleanup},
    {JT_COPY, do_mac_init, do_mac, [](DirJcr* jcr, int status) { mac_cleanup(jcr, status, status); }},
    {JT_MIGRATE, do_mac_init, do_mac, [](DirJcr* jcr, int status) { mac_cleanup(jcr, status, status); }},
};

} // namespace

const JobTypeRow* find_job_type(int32_t type) {
    for (const JobTypeRow& row : job_types) {
        if (row.type == type) {
            return &row;
        }
    }
    return nullptr;
}

bool do_verify_init(DirJcr* jcr) {
    return refuse(jcr, "Verify");
}
bool do_verify(DirJcr* jcr) {
    return refuse(jcr, "Verify");
}
void verify_cleanup(DirJcr* jcr, int TermCode) {
    end_refused(jcr, TermCode);
}
