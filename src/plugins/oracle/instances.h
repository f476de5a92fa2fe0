// The Oracle instances that the plug-in may save.
#pragma once

#include <string>
#include <vector>

#include "plugins/common/target_store.h"

struct Conf_Item {
    std::string strInsName;     // ORACLE_SID
    std::string strOraHomePath; // ORACLE_HOME
    std::string strSysUser;     // of RMAN's connection to the instance
    std::string strSysPwd;
    std::string strOraUser; // the system user that runs RMAN when the daemon is root; empty: "oracle"

    static constexpr Field<Conf_Item> FIELDS[] = {{"strInsName", &Conf_Item::strInsName},
                                                  {"strOraHomePath", &Conf_Item::strOraHomePath},
                                                  {"strSysUser", &Conf_Item::strSysUser},
                                                  {"strSysPwd", &Conf_Item::strSysPwd},
                                                  {"strOraUser", &Conf_Item::strOraUser}};
};

TargetStore<Conf_Item>& instances(); // in data/oracle_agent.conf

const char* szKey(); // what it is enciphered with: see store_key()

// The text form of a store, INSTANCE&HOME&USER&PASSWORD[&SYSUSER]$... Empty fields don't count, nor do records with less than
// four.
std::vector<Conf_Item> read_text_form(const std::string& text);
std::string write_text_form(const std::vector<Conf_Item>& items, size_t fields); // " " when there is none
