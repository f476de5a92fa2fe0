// The Oracle instances that the plug-in may save, and the requests about them, which come on threads of the daemon's
// management connections. So do the announcements of the media library inside RMAN.
#pragma once

#include <string>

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

TargetStore<Conf_Item>& instances();

// Serves a request, whose parts stand between '$':
//
//    L                                       the instances: the fields, each with '&' behind it, and a '$' behind the last
//    A$INSTANCE$HOME$USER$PASSWORD[$SYSUSER] adds one; "M" in its place changes it
//    D$INSTANCE                              removes one
//    P$JOBID$PIECE                           the script of that job is about to write this piece
//    S$INSTANCE$PREFIX$OPTIONS               writes the backup script ahead of a job
//
// Empty parts don't count. False when it is none of these, or couldn't be done.
bool parsebrowse(const std::string& request, std::string& reply);
