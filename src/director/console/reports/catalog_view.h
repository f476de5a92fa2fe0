// The catalog as one console may see it, for commands that list it. It is a connection of the command's own: a console
// that stops reading in the middle of a list holds up nobody else.
//
// A console with access lists finds only the jobs (see may_see_job), clients and pools there that they allow, and the
// volumes of these pools, whatever statement asks for them.
#pragma once

#include "director/console/console.h"

// True when the console's access lists allow the Job, the client and the file set of this job. Whatever shows or
// restores what a job saved asks this.
bool may_see_job(UAContext* ua, JobId_t JobId);

class CatalogView {
public:
    // Needs ua->db. Afterwards db() is null when the connection failed; the console was told so.
    explicit CatalogView(UAContext* ua);
    ~CatalogView();
    CatalogView(const CatalogView&) = delete;
    CatalogView& operator=(const CatalogView&) = delete;

    B_DB* db() const { return db_; }

    // True when the console may see what belongs to this job: its files, its log.
    bool shows_job(JobId_t JobId) const;

    // Before the stretches of all jobs are listed (JobMedia). False: that must not be done.
    bool hide_stretches();

private:
    bool hide_rows();
    bool hide_jobs();
    bool hide_names(const char* table, const char* id, int acl);

    UAContext* ua_;
    B_DB* db_;
};
