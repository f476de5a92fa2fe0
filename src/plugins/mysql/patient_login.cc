// Lets the dump tool outlast the pauses of the storage.
#include "plugins/mysql/patient_login.h"

// Raises the global net_write_timeout to an hour in the constructor and sets the former value
// again in the destructor.
static constexpr char SET_LIMIT[] = "set global net_write_timeout = ";

PatientLogin::PatientLogin(const Conf_Item& instance) {
    set_parameters(server_, instance);
    // With 3600 or more there is no row: `usual_` stays empty, and nothing is changed or set back.
    if (server_.openConnection() &&
        server_.runSQLCommand("select @@global.net_write_timeout where @@global.net_write_timeout < 3600") &&
        !server_.getResult().empty() && server_.runSQLCommand2(std::string(SET_LIMIT) + "3600"))
        usual_ = server_.getResult()[0][0];
    server_.destroyConnection();
}

PatientLogin::~PatientLogin() {
    if (usual_.empty() || !server_.openConnection()) return;
    server_.runSQLCommand2(SET_LIMIT + usual_);
    server_.destroyConnection();
}
