// What the management console sees of a vSphere server: its machines ("GV") or its datastores ("GD"), each as one JSON text.
// Members stand in the order of their names, nothing between them, a list without members is null, and one line end closes
// the text. Every list keeps the server's order.
#pragma once

#include <string>
#include <vector>

#include "plugins/vsphere/session.h" // DResPoolInfo

struct VMDISKInfo {
    int nType = 0;           // a virtual disk
    std::string strCapacity; // "40.00 GB"
};

struct VMInfo {
    std::string strVMName, strVMOSInfo;
    std::vector<VMDISKInfo> vtDiskInfo;
    int nVMState = 0; // 0 off, 1 on, 2 suspended
};

struct ResPoolInfo {
    std::string strPoolName;
    std::vector<VMInfo> vtVM;
    std::vector<ResPoolInfo> vtResPool;
};

struct UUIDInfo {
    std::string strHostName, strUuid;
};

struct HostInfo { // a compute resource
    std::string strHostIp;
    std::vector<UUIDInfo> vtHostUuid;
    std::vector<VMInfo> vtVM; // of its root pool
    std::vector<ResPoolInfo> vtResPool;
};

struct ClusterInfo {
    std::string strClusterName;
    std::vector<VMInfo> vtVM;
    std::vector<ResPoolInfo> vtResPool;
};

struct DataCenterInfo {
    std::string strDcName;
    std::vector<HostInfo> vtHost;
    std::vector<ClusterInfo> vtCluster;
};

struct VMBrowseInfo {
    std::string strHostIp, strApiType, strApiVersion, strBuild, strVersion;
    std::vector<DataCenterInfo> vtDataCenter;
};

struct DStoreInfo {
    std::string strDsName, strTotalCapacity, strFreeCapacity;
};

struct DSHostInfo {
    std::string strHostIp;
    std::vector<DStoreInfo> vtDStoreInfo;
    std::vector<DResPoolInfo> vtDResPool;
};

struct DSDataCenterInfo {
    std::string strDcName;
    std::vector<DSHostInfo> vtDSHostInfo;
};

struct DSListInfo {
    std::vector<DSDataCenterInfo> vtDSDataCenterInfo;
};

// 0; -1 after a failure, the text as it was.
int VMBrowseInfoToJsonString(const VMBrowseInfo* info, std::string& text);
int DSListInfoToJsonString(const DSListInfo* info, std::string& text);

// Reads names, states and the server's texts back, but neither disks nor pools. -1: no such text.
int JsonStringToVMBrowseInfoData(const std::string& text, VMBrowseInfo* info);
