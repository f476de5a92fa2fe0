// Jobs: those that run, those that ended, and their logs.
#include "director/mgmt/exchange.h"
#include "director/mgmt/mgmt.h"

using namespace NET_PROTO;

int process_get_job_resset_request(UAContext* ua) {
    return refuse_request<GetJobResSetReq, GetJobResSetResp>(ua, 0x0052);
}

int process_get_joblist_request(UAContext* ua) {
    return refuse_request<GetJobListReq, GetJobListResp>(ua, 0x0080);
}

int process_get_joblog_request(UAContext* ua) {
    return refuse_request<GetJobLogReq, GetJobLogResp>(ua, 0x0081);
}

int process_get_runjoblist_request(UAContext* ua) {
    return refuse_request<GetRunJobListReq, GetRunJobListResp>(ua, 0x0082);
}

int process_cancel_job_request(UAContext* ua) {
    return refuse_request<CancelJobReq, CancelJobResp>(ua, 0x0083);
}

int process_del_joblog_request(UAContext* ua) {
    return refuse_request<DelJobLogReq, DelJobLogResp>(ua, 0x0084);
}
