// The vSphere servers that the older build may save machines of: data/vmware_agent.conf, enciphered as by TargetStore, its plain
// text "host&user&password&$" for each.
#pragma once

#include <string>

struct Conf_Item {
    std::string strEsxHostIP, strUser, strPwd;
};

void LoadAgentConfInfo();
bool AddConfItem(const Conf_Item& item); // false: the host is there already, or the file can't be written
bool ModConfItem(const Conf_Item& item); // these also when it isn't there
bool DelConfItem(const std::string& host);
bool GetConfItem(const std::string& host, Conf_Item& item);
bool ListConfItem(std::string& text); // " " when there is none
