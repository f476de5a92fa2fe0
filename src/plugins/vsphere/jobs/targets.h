// The vSphere servers that the plug-in may save machines of, with their logins: data/vmware_agent.conf. Its plain text is JSON,
// or "host&user&password&$" for each server, as the older build writes it. Both builds read both.
#pragma once

#include "plugins/common/target_store.h"

struct Conf_Item {
    std::string strEsxHostIP, strUser, strPwd;
    static const Field<Conf_Item> FIELDS[3];
};

extern TargetStore<Conf_Item> vtConf_Item;

std::vector<Conf_Item> read_older_form(const std::string& text);
// Empty when one has characters that this form needs for itself.
std::string write_older_form(const std::vector<Conf_Item>& items);
