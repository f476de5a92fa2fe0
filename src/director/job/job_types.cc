// The types of jobs and the three steps that each brings along: its set-up, its run and its end.
#include "director/job/jobs.h"

namespace {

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
        if (row.type == type) return &row;
    }
    return nullptr;
}
