// The vSphere servers that the plug-in may save machines of, with their logins: data/vmware_agent.conf.
#pragma once

#include "plugins/common/target_store.h"

struct Conf_Item {
    std::string strEsxHostIP, strUser, strPwd;
    static const Field<Conf_Item> FIELDS[3];
};

extern TargetStore<Conf_Item> vtConf_Item;
