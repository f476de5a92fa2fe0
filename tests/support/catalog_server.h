// A private database server for the tests of one program: started on first use, gone when the program ends, however it
// ends.
#pragma once

#include <string>

class CatalogServer {
public:
    static CatalogServer& instance();

    // Makes a new, empty catalog as an administrator does. Its name is also its user's name and password.
    std::string add_catalog();

    const std::string& socket() const { return socket_; }

    // Runs statements as the server's root; their rows, columns separated by tabs. Throws when one fails.
    std::string sql(const std::string& statements, const std::string& database = "");

private:
    CatalogServer();
    std::string script_; // tests/stack/database
    std::string folder_;
    std::string socket_;
    int catalogs_ = 0;
};
