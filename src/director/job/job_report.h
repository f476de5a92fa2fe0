// What the reports at the end of jobs have in common: numbers, times and states as their lines show them.
#pragma once

#include <string>

#include "director/job/job_record.h"

std::string with_commas_and_unit(uint64 bytes); // 1,234,567 (1.234 MB)
std::string time_text(utime_t time);            // 21-Dec-2023 13:45:07
std::string status_text(int status);            // how a daemon's side has ended

// By the clock's seconds: the catalog's local times repeat themselves when clocks are set back.
utime_t run_seconds(const DirJcr* jcr);
double kilobytes_per_second(const DirJcr* jcr); // 0 when it took no time

// How a report closes, and the type of its messages.
struct ReportEnd {
    int type;
    std::string text;
};
// `what` is "Backup" or "Restore".
ReportEnd report_end(const char* what, int status);

// Makes VolumeName the names of all volumes that the job has written, with '|' between them. The second one also reads
// the record of the last of them.
void read_volume_names(DirJcr* jcr);
void read_written_volumes(DirJcr* jcr, MEDIA_DBR* last);

void report_head(DirJcr* jcr, int type); // the first line: product, daemon, build

// Lines of type M_ERROR would count as errors of the job itself. While this lives, its count stays as it is.
class ReportKeepsCounts {
public:
    explicit ReportKeepsCounts(DirJcr* jcr) : jcr_(jcr), errors_(jcr->JobErrors) {}
    ~ReportKeepsCounts() { jcr_->JobErrors = errors_; }
    ReportKeepsCounts(const ReportKeepsCounts&) = delete;
    ReportKeepsCounts& operator=(const ReportKeepsCounts&) = delete;
    uint32_t errors() const { return errors_; }

private:
    DirJcr* jcr_;
    uint32_t errors_;
};
