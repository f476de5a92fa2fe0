// A session has some limits that are global when it logs in, and the server's own tools can't ask for others. So such a limit is
// another one as long as this lives, which is until the tool has logged in.
#pragma once

#include <string>

#include "plugins/mysql/client.h"
#include "plugins/mysql/store_browse.h"

class LoginLimit {
public:
    enum Purpose {
        DUMP, // a session that takes no data for a minute is ended, as when the storage waits for another volume or an operator
        LOAD, // the text of a row is longer than the row, which another server has taken
    };
    LoginLimit(const Conf_Item& instance, Purpose purpose); // does nothing where the plug-in's account may not
    ~LoginLimit();
    LoginLimit(const LoginLimit&) = delete;
    LoginLimit& operator=(const LoginLimit&) = delete;

private:
    CMySqlWrapper server_;
    const std::string set_;
    std::string usual_; // empty when it is as it was
};
