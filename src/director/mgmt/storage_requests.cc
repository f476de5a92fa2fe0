// Requests that are passed on to storage servers.
#include "director/mgmt/exchange.h"
#include "director/mgmt/mgmt.h"

using namespace NET_PROTO;

int process_search_deviceserver_request(UAContext* ua) {
    return refuse_request<SearchResStorageServerReq, SearchResStorageServerResp>(ua, 0x0028);
}

int process_reboot_deviceserver_request(UAContext* ua) {
    return refuse_request<RebootStorageServerReq, RebootStorageServerResp>(ua, 0x0044);
}

int process_get_all_deviceinfo_request(UAContext* ua) {
    return refuse_request<GetDeviceInfoReq, GetDeviceInfoResp>(ua, 0x0045);
}

int process_add_diskdevice_request(UAContext* ua) {
    return refuse_request<AddDiskDeviceReq, AddDiskDeviceResp>(ua, 0x0046);
}

int process_del_diskdevice_request(UAContext* ua) {
    return refuse_request<DelDiskDeviceReq, DelDiskDeviceResp>(ua, 0x0047);
}

int process_get_diskdevicesize_request(UAContext* ua) {
    return refuse_request<GetDiskDeviceSizeReq, GetDiskDeviceSizeResp>(ua, 0x0048);
}

int process_get_diskfileinfo_request(UAContext* ua) {
    return refuse_request<GetDiskFileInfoReq, GetDiskFileInfoResp>(ua, 0x0049);
}

int process_del_diskmediafile_request(UAContext* ua) {
    return refuse_request<DelDiskMediaFileReq, DelDiskMediaFileResp>(ua, 0x0050);
}

int process_tapemanager_cmd_request(UAContext* ua) {
    return refuse_request<TapeManagerCmdReq, TapeManagerCmdResp>(ua, 0x0055);
}

int process_add_clouddevice_request(UAContext* ua) {
    return refuse_request<AddCloudDeviceReq, AddCloudDeviceResp>(ua, 0x0151);
}
