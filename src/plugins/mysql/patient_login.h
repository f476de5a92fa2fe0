// The server ends a session that takes no data for a minute, as the dump tool's does while the storage waits for another volume or
// an operator. A session has the limit that is global when it logs in, and the tool can't ask for another one: so it is an hour
// as long as this lives.
#pragma once

#include <string>

#include "plugins/mysql/client.h"
#include "plugins/mysql/store_browse.h"

class PatientLogin {
public:
    explicit PatientLogin(const Conf_Item& instance); // does nothing where the plug-in's account may not
    ~PatientLogin();
    PatientLogin(const PatientLogin&) = delete;
    PatientLogin& operator=(const PatientLogin&) = delete;

private:
    CMySqlWrapper server_;
    std::string usual_; // empty when it is as it was
};
