// Lets the server's tools outlast the pauses of the storage, and load large rows.
#include "plugins/mysql/login_limit.h"

// Raises one global limit of the server in the constructor and sets the former value again in the
// destructor.
struct Limit {
    const char *name, *value;
};
// Indexed by LoginLimit::Purpose: the order must be that of the enum.
static constexpr Limit LIMITS[] = {{"@@global.net_write_timeout", "3600"},
                                   {"@@global.max_allowed_packet", "1073741824"}};

LoginLimit::LoginLimit(const Conf_Item& instance, Purpose purpose)
    : set_(std::string("set ") + LIMITS[purpose].name + " = ") {
    const auto& [name, value] = LIMITS[purpose];
    set_parameters(server_, instance);
    // A limit that is high enough gives no row. `usual_` then stays empty, as after a failed
    // change, and the destructor leaves the server alone.
    if (server_.openConnection() &&
        server_.runSQLCommand(std::string("select ") + name + " where " + name + " < " + value) &&
        !server_.getResult().empty() && server_.runSQLCommand2(set_ + value))
        usual_ = server_.getResult()[0][0];
    server_.destroyConnection();
}

LoginLimit::~LoginLimit() {
    if (usual_.empty() || !server_.openConnection()) return;
    server_.runSQLCommand2(set_ + usual_);
    server_.destroyConnection();
}
