// Requests that are passed on to client hosts.
#include "director/mgmt/exchange.h"
#include "director/mgmt/mgmt.h"

using namespace NET_PROTO;

int process_search_resclient_request(UAContext* ua) {
    return refuse_request<SearchResClientReq, SearchResClientResp>(ua, 0x0012);
}

// Takes the request and says nothing.
int process_netsearch_resclient_request(UAContext*) {
    return 1;
}

int process_apm_agentinfo_request(UAContext* ua) {
    return refuse_request<ApmAgentInfoReq, ApmAgentInfoResp>(ua, 0x0019);
}
