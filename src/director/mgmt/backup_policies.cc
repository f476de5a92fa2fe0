// Backup policies: the jobs that run by a schedule.
#include "director/mgmt/exchange.h"
#include "director/mgmt/mgmt.h"

using namespace NET_PROTO;

int process_list_backuppolicy_request(UAContext* ua) {
    return refuse_request<ListBackupPolicyReq, ListBackupPolicyResp>(ua, 0x0039);
}

int process_add_backuppolicy_request(UAContext* ua) {
    return refuse_request<AddBackupPolicyReq, AddBackupPolicyResp>(ua, 0x0040);
}

int process_mod_backuppolicy_request(UAContext* ua) {
    return refuse_request<ModBackupPolicyReq, ModBackupPolicyResp>(ua, 0x0041);
}

int process_del_backuppolicy_request(UAContext* ua) {
    return refuse_request<DelBackupPolicyReq, DelBackupPolicyResp>(ua, 0x0042);
}

int process_run_backuppolicy_request(UAContext* ua) {
    return refuse_request<RunBackupPolicyReq, RunBackupPolicyResp>(ua, 0x0043);
}

int process_change_backuppolicy_state_request(UAContext* ua) {
    return refuse_request<ChangeBackupPolicyStateReq, ChangeBackupPolicyStateResp>(ua, 0x0051);
}
