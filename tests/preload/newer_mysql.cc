// MySQL from 8.4 on, for who asks a MariaDB server through its library: some statements are errors of syntax, by the server's own
// word, and one has another name.
#include <dlfcn.h>
#include <strings.h>

#include <string>
#include <string_view>

extern "C" int mysql_real_query(void* connection, const char* text, unsigned long length) {
    static auto* next = reinterpret_cast<int (*)(void*, const char*, unsigned long)>(
        dlsym(dlopen("libmariadb.so.3", RTLD_LAZY), "mysql_real_query"));
    static constexpr struct {
        std::string_view statement, sent;
    } CHANGES[] = {{"show master status", "show gone status"},     {"show master logs", "show gone logs"},
                   {"purge master logs", "purge gone logs"},       {"show slave status", "show gone status"},
                   {"show all slaves status", "show gone status"}, {"show binary log status", "show master status"}};
    std::string statement(text, length);
    for (const auto& each : CHANGES) {
        if (strncasecmp(statement.c_str(), each.statement.data(), each.statement.size()) != 0) continue;
        statement.replace(0, each.statement.size(), each.sent);
        break;
    }
    return next(connection, statement.data(), statement.size());
}
