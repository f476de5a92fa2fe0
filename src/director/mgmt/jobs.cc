// Jobs: those that run, those that ended, and their logs.
#include <ctime>

#include "cats/mgmt.h"
#include "config/res.h"
#include "director/console/purge/purge.h"
#include "director/job/jobs.h"
#include "director/mgmt/exchange.h"
#include "lib/core/list.h"
#include "lib/core/times.h"
#include "lib/text/numbers.h"

using namespace NET_PROTO;

namespace {

std::string with_commas(uint64 number) {
    char text[50];
    return edit_uint64_with_commas(number, text);
}

// A letter of a filter goes into a statement: 0 doesn't filter, and what is no letter fits no job.
bool is_letter_or_none(int32_t code) {
    return code == 0 || (code >= 'A' && code <= 'Z') || (code >= 'a' && code <= 'z');
}

// Lists what `query` puts into an alist of Records; `kind` is for the log. Returns the reply's error number.
template<class Record, class Query, class Add>
int list_records(const char* kind, Query query, Add add) {
    alist rows(1000);
    if (!query(&rows)) {
        LOGMSG(AL_ERROR, "Get %s record failed.", kind);
        return MGMT_QUERY_FAILED;
    }
    LOGMSG(AL_TRACE, "%s Size=%d.", kind, rows.size());
    for (int i = 0; i < rows.size(); i++) add(static_cast<const Record*>(rows.get(i)));
    LOGMSG(AL_DEBUG, "get %s success.", kind);
    return MGMT_OK;
}

// --- Finished jobs ----------------------------------------------------------------------------------------------------

// Seconds of the texts "YYYY-MM-DD HH:MM:SS" of a list. The time zone is asked only once for each hour that follows the
// same one: that is slower than all the rest.
class Clock {
public:
    utime_t read(const char* text) {
        constexpr size_t TO_HOUR = 13;
        if (strlen(text) != TO_HOUR + 6) return str_to_utime(text);
        if (hour_.compare(0, hour_.npos, text, TO_HOUR) != 0) {
            hour_.assign(text, TO_HOUR);
            begin_ = str_to_utime((hour_ + ":00:00").c_str());
        }
        return begin_ == 0 ? 0 : begin_ + 60 * atoi(text + TO_HOUR + 1) + atoi(text + TO_HOUR + 4);
    }

private:
    std::string hour_;
    utime_t begin_ = 0;
};

void set_run_time(JobItem* item, const JOB_DBR* job, Clock& clock) {
    utime_t seconds = clock.read(job->cEndTime) - clock.read(job->cStartTime);
    if (seconds <= 0) seconds = 1;
    char text[100];
    item->set_runtime(edit_utime(seconds, text, sizeof text));
    auto rate = static_cast<float>(static_cast<double>(job->JobBytes) / (static_cast<double>(seconds) * 1000.0));
    if (rate > 1000) {
        snprintf(text, sizeof text, "%.3f MB/s", static_cast<double>(rate / 1000));
    } else {
        snprintf(text, sizeof text, "%.1f KB/s", static_cast<double>(rate));
    }
    item->set_runrate(text);
}

void fill_item(JobItem* item, const JOB_DBR* job, Clock& clock) {
    item->set_jobid(job->JobId);
    item->set_userid(job->UserId);
    item->set_job(job->Job);
    item->set_name(job->Name);
    item->set_type(job->JobType);
    item->set_agenttype(job->AgentType);
    item->set_level(job->JobLevel);
    item->set_clientid(job->ClientId);
    item->set_client(job->ClientName);
    item->set_jobstatus(job->JobStatus);
    item->set_schedtime(job->cSchedTime);
    item->set_starttime(job->cStartTime);
    item->set_endtime(job->cEndTime);
    item->set_realendtime(job->cRealEndTime);
    item->set_jobtdate(static_cast<int32_t>(job->JobTDate));
    item->set_volsessionid(job->VolSessionId);
    item->set_volsessiontime(job->VolSessionTime);
    item->set_jobfiles(with_commas(job->JobFiles));
    item->set_jobbytes(short_size(job->JobBytes));
    item->set_njobbytes(job->JobBytes);
    item->set_readbytes(short_size(job->ReadBytes));
    item->set_joberrors(job->JobErrors);
    item->set_jobmissingfiles(job->JobMissingFiles);
    item->set_poolid(job->PoolId);
    item->set_pool(job->PoolName);
    item->set_filesetid(job->FileSetId);
    item->set_priorjobid(job->PriorJobId);
    item->set_purgedfiles(job->PurgedFiles);
    item->set_hasbase(job->HasBase);
    set_run_time(item, job, clock);
}

// A catalog of years has more jobs than a reply holds, and a job may have more messages: the oldest stay out.
template<class Item>
void keep_newest(google::protobuf::RepeatedPtrField<Item>* items, bool newest_last) {
    constexpr size_t frame = 1000, head = 6; // the reply's other fields; what stands before an item
    size_t size = frame;
    int kept = 0;
    while (kept < items->size()) {
        size += items->Get(newest_last ? items->size() - 1 - kept : kept).ByteSizeLong() + head;
        if (size > MGMT_MAX_REPLY) break;
        kept++;
    }
    const int left_out = items->size() - kept;
    if (left_out == 0) return;
    LOGMSG(AL_WARNING, "%d older entries have no place in the reply.", left_out);
    items->DeleteSubrange(newest_last ? 0 : kept, left_out);
}

} // namespace

int process_get_joblist_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {.parse_failed = "Parse the get joblist message failed.",
                                            .request = "GetJobListReq",
                                            .reply = "GetJobListResp",
                                            .step = "process get joblist req."};
    return answer_request<GetJobListReq, GetJobListResp>(
        ua, 0x0080, texts, [&](const GetJobListReq& request, GetJobListResp& reply) {
            JOB_DBR filter;
            filter.UserId = request.userid();
            filter.JobType = request.type();
            filter.AgentType = request.agenttype();
            filter.JobStatus = request.jobstatus();
            filter.limit = request.limit();
            copy_text(filter.ClientName, request.client());
            copy_text(filter.PoolName, request.pool());
            copy_text(filter.Name, request.policyname());
            copy_text(filter.cStartTime, request.starttime());
            copy_text(filter.cEndTime, request.endtime());
            if (!is_letter_or_none(filter.JobType) || !is_letter_or_none(filter.AgentType) ||
                !is_letter_or_none(filter.JobStatus))
                return static_cast<int>(MGMT_OK);
            Clock clock;
            const int outcome = list_records<JOB_DBR>(
                "joblist", [&](alist* rows) { return db_get_joblist_record(ua->jcr, ua->db, rows, &filter); },
                [&](const JOB_DBR* job) { fill_item(reply.add_jobitem(), job, clock); });
            keep_newest(reply.mutable_jobitem(), false);
            return outcome;
        });
}

int process_get_joblog_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {.parse_failed = "Parse the get joblog message failed.",
                                            .request = "GetJobLogReq",
                                            .reply = "GetJobLogResp",
                                            .step = "process get joblog req."};
    return answer_request<GetJobLogReq, GetJobLogResp>(
        ua, 0x0081, texts, [&](const GetJobLogReq& request, GetJobLogResp& reply) {
            reply.set_jobid(request.jobid());
            if (request.jobid() < 0) return failure("Get joblog record failed.", MGMT_QUERY_FAILED);
            const int outcome = list_records<JOBLOG_DBR>(
                "joblog", [&](alist* rows) { return db_get_joblog_record(ua->jcr, ua->db, rows, request.jobid()); },
                [&](const JOBLOG_DBR* line) {
                    LogItem* item = reply.add_logitem();
                    item->set_logtime(line->Time);
                    item->set_logtext(line->LogText);
                });
            keep_newest(reply.mutable_logitem(), true);
            return outcome;
        });
}

int process_get_job_resset_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {.parse_failed = "Parse the get job resset message failed.",
                                            .request = "GetJobResSetReq",
                                            .reply = "GetJobResSetResp",
                                            .step = "process get job resset req."};
    return answer_request<GetJobResSetReq, GetJobResSetResp>(
        ua, 0x0052, texts, [&](const GetJobResSetReq& request, GetJobResSetResp& reply) {
            JOB_DBR filter;
            filter.UserId = request.userid();
            filter.AgentType = request.agenttype();
            copy_text(filter.cStartTime, request.starttime());
            copy_text(filter.cEndTime, request.endtime());
            if (!is_letter_or_none(filter.AgentType)) return static_cast<int>(MGMT_OK);
            const int outcome = list_records<JOB_DBR>(
                "job resset", [&](alist* rows) { return db_get_jobresset_record(ua->jcr, ua->db, rows, &filter); },
                [&](const JOB_DBR* job) {
                    JobResSetItem* item = reply.add_jobressetitem();
                    item->set_jobid(job->JobId);
                    item->set_client(job->ClientName);
                    item->set_name(job->Name);
                    item->set_job(job->Job);
                    item->set_level(job->JobLevel);
                    item->set_jobbytes(short_size(job->JobBytes));
                    item->set_type(job->JobType);
                });
            keep_newest(reply.mutable_jobressetitem(), true);
            return outcome;
        });
}

// --- Running jobs -----------------------------------------------------------------------------------------------------

namespace {

const char* name_of(const STORE* store) {
    return store ? store->hdr.name : "";
}

bool copies_jobs(const DirJcr* jcr) {
    return jcr->is_JobType(JT_COPY) || jcr->is_JobType(JT_MIGRATE);
}

const char* client_shown(const DirJcr* jcr) {
    const STORE* target =
        copies_jobs(jcr) && jcr->rstore && jcr->wjcr ? jcr->wjcr->wstore : nullptr; // the job may clear it
    if (target) return target->hdr.name;
    return jcr->client ? jcr->client->hdr.name : "";
}

const char* storage_shown(const DirJcr* jcr) {
    if (jcr->is_JobType(JT_BACKUP)) return name_of(jcr->wstore);
    return jcr->is_JobType(JT_RESTORE) || copies_jobs(jcr) ? name_of(jcr->rstore) : "";
}

// What the storage daemon waits for says more than that the job runs.
int status_shown(const DirJcr* jcr) {
    int of_storage = jcr->SDJobStatus;
    return of_storage && strchr("FLMailm", of_storage) ? of_storage : jcr->getJobStatus();
}

void fill_running(RunJobItem* item, const GetRunJobListReq& request, DirJcr* jcr, utime_t now) {
    int64 seconds = std::max<int64>(now - jcr->start_time, 1);
    char text[50];
    LOGMSG(AL_TRACE, "RunJob jobid=%u", jcr->JobId.get());
    LOGMSG(AL_TRACE, "RunJob storage=%s", storage_shown(jcr));
    LOGMSG(AL_TRACE, "RunJob runtime=%d sec", static_cast<int>(seconds));
    item->set_jobid(jcr->JobId);
    item->set_userid(request.userid());
    item->set_job(jcr->Job);
    item->set_name(jcr->is_JobType(JT_RESTORE) ? jcr->jr.Name : jcr->job->hdr.name);
    item->set_type(request.type());
    item->set_agenttype(jcr->m_AgentType);
    item->set_level(jcr->getJobLevel());
    item->set_client(client_shown(jcr));
    item->set_storageunit(storage_shown(jcr));
    item->set_starttime(bstrutime(text, sizeof text, jcr->start_time));
    item->set_runtime(seconds);
    item->set_leftruntime("---");
    item->set_realrunrate(short_size(jcr->LastRate));
    item->set_averunrate(short_size(jcr->JobBytes / static_cast<uint64>(seconds)));
    item->set_percent(50);
    item->set_totalbytes(short_size(jcr->ExpectedBytes));
    item->set_procbytes(short_size(jcr->JobBytes));
    item->set_totalfiles(with_commas(jcr->ExpectedFiles));
    item->set_procfiles(with_commas(jcr->JobFiles));
    jcr->lock();
    item->set_handlefile(jcr->FileName);
    jcr->unlock();
    item->set_jobstatus(status_shown(jcr));
}

} // namespace

int process_get_runjoblist_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {.parse_failed = "Parse the get runjoblist message failed.",
                                            .request = "GetRunJobListReq",
                                            .reply = "GetRunJobListResp",
                                            .step = "process get runjoblist req."};
    utime_t now = time(nullptr);
    return answer_request<GetRunJobListReq, GetRunJobListResp>(
        ua, 0x0082, texts, [&](const GetRunJobListReq& request, GetRunJobListResp& reply) {
            LOGMSG(AL_DEBUG, "get type=%c,userid=%d.", request.type(), request.userid());
            JCR* each;
            foreach_jcr(each) {
                auto* jcr = static_cast<DirJcr*>(each);
                if (jcr->getJobType() != request.type() || jcr->JobId == 0 || !jcr->job ||
                    jcr->userid != request.userid() || jcr->is_wjcr) {
                    LOGMSG(AL_DEBUG, "jobtype=%c,userid=%d,jobid=%d.", jcr->getJobType(), jcr->userid,
                           jcr->JobId.get());
                    continue;
                }
                fill_running(reply.add_runjobitem(), request, jcr, now);
            }
            endeach_jcr(each);
            LOGMSG(AL_DEBUG, "get runjoblist success. size=%d", reply.runjobitem_size());
            return static_cast<int>(MGMT_OK);
        });
}

int process_cancel_job_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {.parse_failed = "Parse the cancel job message failed.",
                                            .request = "CancelJobReq",
                                            .reply = "CancelJobResp",
                                            .needs_catalog = false};
    enum { NOT_RUNNING = 1019, NOT_CANCELLED = 1020 };
    return answer_request<CancelJobReq, CancelJobResp>(
        ua, 0x0083, texts, [&](const CancelJobReq& request, CancelJobResp&) {
            // Sessions, like this one, are records without a JobId.
            auto* jcr = request.jobid() > 0 ? static_cast<DirJcr*>(get_jcr_by_id(request.jobid())) : nullptr;
            if (!jcr) {
                LOGMSG(AL_ERROR, "JobId %d is not running. Use Job name to cancel inactive jobs.", request.jobid());
                return static_cast<int>(NOT_RUNNING);
            }
            int error = MGMT_OK;
            if (jcr->job && !acl_access_ok(ua, JOB_ACL, jcr->job->hdr.name)) {
                error = failure("Unauthorized command from this console.", NOT_RUNNING);
            } else if (cancel_job(ua, jcr)) {
                LOGMSG(AL_DEBUG, "cancel job %d success.", request.jobid());
            } else {
                LOGMSG(AL_ERROR, "cancel job %d failed.", request.jobid());
                error = NOT_CANCELLED;
            }
            free_jcr(jcr);
            return error;
        });
}

// --- Removal ----------------------------------------------------------------------------------------------------------

int process_del_joblog_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {.parse_failed = "Parse the del job  message failed.",
                                            .request = "DelJobLogReq",
                                            .reply = "DelJobLogResp",
                                            .step = "process package del job req.",
                                            .done = "del job  success."};
    return answer_request<DelJobLogReq, DelJobLogResp>(
        ua, 0x0084, texts, [&](const DelJobLogReq& request, DelJobLogResp&) {
            LOGMSG(AL_DEBUG, "DelJobLogReq.jobidlist:%d.", request.jobidlist_size());
            del_ctx jobs;
            for (int32_t id : request.jobidlist()) {
                if (id > 0) jobs.JobId.push_back(static_cast<JobId_t>(id));
            }
            exclude_running_jobs_from_list(&jobs); // they stay, without a word to the console
            return purge_job_list_from_catalog(ua, jobs) ? static_cast<int>(MGMT_OK)
                                                         : failure("Can't remove the jobs.", MGMT_DELETE_FAILED);
        });
}
