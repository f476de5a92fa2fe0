// Volumes: listed, labelled and added, deleted, pruned and purged.
#include "director/mgmt/exchange.h"
#include "director/mgmt/mgmt.h"

using namespace NET_PROTO;

int process_list_media_request(UAContext* ua) {
    return refuse_request<GetMediaListReq, GetMediaListResp>(ua, 0x0095);
}

int process_add_media_request(UAContext* ua) {
    return refuse_request<AddMediaReq, AddMediaResp>(ua, 0x0096);
}

// Takes the request and says nothing.
int process_mod_media_request(UAContext*) {
    return 1;
}

int process_del_media_request(UAContext* ua) {
    return refuse_request<DelMediaReq, DelMediaResp>(ua, 0x0098);
}

int process_manage_media_request(UAContext* ua) {
    return refuse_request<MediaManagerCmdReq, MediaManagerCmdResp>(ua, 0x0099);
}
