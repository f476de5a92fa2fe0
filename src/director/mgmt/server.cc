// What this director says of itself, a reload, and restores.
#include "director/mgmt/exchange.h"
#include "director/mgmt/mgmt.h"

using namespace NET_PROTO;

int process_get_serverinfo_request(UAContext* ua) {
    return refuse_request<GetServerInfoReq, GetServerInfoResp>(ua, 0x0204);
}

int process_resreloadconfig_request(UAContext* ua) {
    return refuse_request<ResReloadConfigReq, ResReloadConfigResp>(ua, 0x0205);
}

int process_restore_request(UAContext* ua) {
    return refuse_request<RestoreReq, RestoreResp>(ua, 0x0206);
}
