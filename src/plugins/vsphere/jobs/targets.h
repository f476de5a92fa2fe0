// The vSphere servers that the plug-in may save machines of, with their logins: data/vmware_agent.conf. Its plain text is JSON,
// or "host&user&password&$" for each server, as the older build writes it. Both builds read both.
#pragma once

#include "plugins/common/target_store.h"

struct Conf_Item {
    std::string strEsxHostIP, strUser, strPwd;
    static const Field<Conf_Item> FIELDS[3];
};

extern TargetStore<Conf_Item> vtConf_Item;

// For a console whose requests come as such records, and which hands a login on to a shell.
struct Apm_Msg {
    int apm_type = 0; // the kind of request
    std::string strEsxHostIP, strUser, strPwd;
};
int Apm_Msg_To_JsonStr(const Apm_Msg& message, std::string& json); // these two: 0, or -1
int JsonStr_To_Apm_Msg(const std::string& json, Apm_Msg& message);
// 0: the password has become its parseSpecialChar form. 24601: the host is no IPv4 address; 24602: no user; 24603: no password.
int check_Conf_Item_isvalid(Conf_Item& item);

std::vector<Conf_Item> read_older_form(const std::string& text);
// Empty when one has characters that this form needs for itself.
std::string write_older_form(const std::vector<Conf_Item>& items);
