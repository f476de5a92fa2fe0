// The plug-in's settings file, written by the administrator, and the forms in which it tells others about machines.
//
// <base>/config/kvm_config.ini (GetProgramBasePath), section "KVMAGENT"; all four keys must be there or none counts:
//
//     USERNAME, PASSWORD   for a libvirt that asks for them
//     HOSTIP               the host of that libvirt
//     AUTHMODE             1: where this host's libvirt can't be reached, go to HOSTIP
#pragma once

#include <string>
#include <vector>

#include "plugins/common/target_store.h"

struct SAuthInfo {
    std::string strUserName, strPassword, strHostIp;
    int nAuthMode = 0;
};
void InitAuthInfo(SAuthInfo& settings);                           // empty when the file isn't there or not complete
bool read_settings(const std::string& file, SAuthInfo& settings); // false after a message

// The value of a key in a section, without the quotes around it; empty when it isn't there. False: no such file. Both names
// must match to the letter, a blank before the '=' included. The first one counts.
bool ivalue(const std::string& file, const std::string& section, const std::string& key, std::string& value);

struct SVMName {
    std::string strName, strState;
    bool bActive = false, bAuto = false, bPersistent = false;
};
std::string domainListToJsonStr(const std::vector<SVMName>& machines); // {"vtVM":[{...},...]}

// One image of a disk and the one that it stands on, if any.
struct SDomainInfo {
    std::string strTarget, strSource, strBackingFile;
    std::string strContent = {}; // content_of() when it was saved; left out when it wasn't, as by older versions
    bool operator==(const SDomainInfo&) const = default;
    static constexpr Field<SDomainInfo> FIELDS[] = {{"strTarget", &SDomainInfo::strTarget},
                                                    {"strSource", &SDomainInfo::strSource},
                                                    {"strBackingFile", &SDomainInfo::strBackingFile},
                                                    {"strContent", &SDomainInfo::strContent}};
};
std::string domainInfoToJsonStr(const std::vector<SDomainInfo>& images);               // {"vtDomain":[{...},...]}
bool jsonStrToVtDoaminInfo(const std::string& text, std::vector<SDomainInfo>& images); // false when it isn't JSON

// Answers a request of the management console: {"strOperType":"GV","strDriverType":"QEMU"} asks for the host's machines.
bool parsebrowse(const std::string& request, std::string& reply);
