// Copy policies: copies and migrations of what backups have written.
#include "director/mgmt/exchange.h"
#include "director/mgmt/mgmt.h"

using namespace NET_PROTO;

// Answers the six requests about copy policies, each by handing its request type, reply type and
// code to refuse_request, with no work of its own. The codes must stay the same as those under
// which REQUEST_TYPES lists these handlers, or replies would carry another type.
int process_list_copypolicy_request(UAContext* ua) {
    return refuse_request<ListCopyPolicyReq, ListCopyPolicyResp>(ua, 0x0056);
}

int process_add_copypolicy_request(UAContext* ua) {
    return refuse_request<AddCopyPolicyReq, AddCopyPolicyResp>(ua, 0x0057);
}

int process_mod_copypolicy_request(UAContext* ua) {
    return refuse_request<ModCopyPolicyReq, ModCopyPolicyResp>(ua, 0x0058);
}

int process_del_copypolicy_request(UAContext* ua) {
    return refuse_request<DelCopyPolicyReq, DelCopyPolicyResp>(ua, 0x0059);
}

int process_run_copypolicy_request(UAContext* ua) {
    return refuse_request<RunCopyPolicyReq, RunCopyPolicyResp>(ua, 0x0060);
}

int process_change_copypolicy_state_request(UAContext* ua) {
    return refuse_request<ChangeCopyPolicyStateReq, ChangeCopyPolicyStateResp>(ua, 0x0061);
}
