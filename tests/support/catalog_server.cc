// Starts the private database server of the tests.
#include "catalog_server.h"

#include <fcntl.h>
#include <mysql.h>
#include <spawn.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <stdexcept>

namespace fs = std::filesystem;

namespace {

// Runs a shell command and returns what it prints.
std::string run(const std::string& command) {
    // The e closes the pipe's descriptor in programs started later. Only standard output is read,
    // so a command whose errors should appear in the exception must redirect them itself.
    FILE* pipe = popen(command.c_str(), "re");
    std::string output;
    char piece[4096];
    while (size_t count = fread(piece, 1, sizeof(piece), pipe)) output.append(piece, count);
    if (pclose(pipe) != 0) throw std::runtime_error("failed: " + command + "\n" + output);
    return output;
}

std::string find_script() {
    // Starts at the program's own path and climbs one folder at a time: for /a/build/test it looks
    // below that path, then below /a/build, then below /a. The root itself is not searched.
    for (fs::path folder = fs::read_symlink("/proc/self/exe"); folder != folder.root_path();
         folder = folder.parent_path()) {
        fs::path script = folder / "tests/stack/database";
        if (fs::exists(script)) return script;
    }
    throw std::runtime_error("tests/stack/database is not above the test program");
}

// A value as the database's own client shows it, so that each row stays one line.
std::string escaped(std::string_view value) {
    std::string text;
    for (char c : value) {
        // The length is given because the list begins with a zero byte, at which a plain literal
        // would end. The position found also picks the letter: a tab is at 1 and becomes a
        // backslash and t.
        size_t at = std::string_view("\0\t\n\\", 4).find(c);
        if (at == std::string_view::npos) {
            text += c;
        } else {
            text += {'\\', "0tn\\"[at]};
        }
    }
    return text;
}

// Starts a shell that waits until this process is gone, and then cleans up. It notices by the end of a pipe that only
// this process holds.
void clean_up_after_us(const std::string& command) {
    int ends[2];
    // Both ends close on exec, so neither the shell nor a later child keeps the writing end open.
    // With a second holder, the shell would never see the end of the pipe. The copy made as
    // descriptor 0 stays open in the shell.
    if (pipe2(ends, O_CLOEXEC) != 0) throw std::runtime_error("no pipe");
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, ends[0], 0);
    posix_spawn_file_actions_addopen(&files, 1, "/dev/null", O_WRONLY, 0);
    posix_spawn_file_actions_adddup2(&files, 1, 2);
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    // A session of its own keeps the shell from getting an interrupt typed at the terminal, which
    // would end it before it has cleaned up.
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSID);
    // Nothing is ever written to the pipe, so the read returns only at its end, and with a
    // failure. The semicolon lets the command run all the same.
    std::string wait = "read -r _; exec " + command;
    const char* arguments[] = {"bash", "-c", wait.c_str(), nullptr};
    pid_t child;
    if (posix_spawnp(&child, "bash", &files, &attributes, const_cast<char**>(arguments), environ) != 0)
        throw std::runtime_error("no shell");
    posix_spawn_file_actions_destroy(&files);
    posix_spawnattr_destroy(&attributes);
    // Only the reading end is closed. The writing end stays open on purpose until the process
    // ends, however it ends.
    close(ends[0]);
}

} // namespace

// The server object is never deleted. Taking the database down is left to the waiting shell, which
// also works after a crash.
CatalogServer& CatalogServer::instance() {
    static CatalogServer* server = new CatalogServer;
    return *server;
}

CatalogServer::CatalogServer() : script_(find_script()) {
    std::string folder = fs::temp_directory_path() / "catalog.XXXXXX";
    folder_ = mkdtemp(folder.data());
    socket_ = folder_ + "/socket";
    // Comes before the start, so that a start that fails or is interrupted halfway is cleaned up
    // too.
    clean_up_after_us(script_ + " down " + folder_);
    run(script_ + " up " + folder_ + " 2>&1");
}

// A copy of the one that the administrator's script has made: its tables with their first rows, its function, its user's
// rights.
std::string CatalogServer::add_catalog() {
    std::string name = "case" + std::to_string(++catalogs_);
    // The server writes the statements itself, one row for each table. The table names on the left
    // have no database, so they must be run with the new one selected.
    std::string tables =
        sql("SELECT CONCAT('CREATE TABLE ', table_name, ' LIKE dozuze.', table_name, '; INSERT INTO ', "
            "table_name, ' SELECT * FROM dozuze.', table_name, ';') FROM information_schema.tables "
            "WHERE table_schema='dozuze'");
    // Line breaks in the body become spaces here, because sql() would otherwise return each as a
    // backslash and an n, which is no valid statement.
    std::string function = sql(
        "SELECT CONCAT('CREATE FUNCTION ', name, ' (', param_list, ') RETURNS ', returns, "
        "' DETERMINISTIC NO SQL SQL SECURITY INVOKER ', REPLACE(body, '\\n', ' ')) FROM mysql.proc WHERE db='dozuze'");
    std::string rights = sql("SHOW GRANTS FOR dozuze@localhost");
    // Renames user and database alike, as both stand in the same quotes. The search starts afresh
    // each time and ends because the new name doesn't contain the old one.
    for (size_t at; (at = rights.find("`dozuze`")) != std::string::npos;) rights.replace(at, 8, "`" + name + "`");
    for (size_t at; (at = rights.find('\n')) != std::string::npos;) rights[at] = ';';
    // The order matters: the database must exist before a connection can select it, and the grants
    // must name the user before its password is set.
    sql("CREATE DATABASE " + name);
    sql(tables, name);
    sql(function, name);
    sql(rights + "SET PASSWORD FOR " + name + "@localhost = PASSWORD('" + name + "')");
    return name;
}

// Opens a connection for each call and runs all the statements on it. The rows of all results come
// back as one text, with tabs between values and a line break after each row.
std::string CatalogServer::sql(const std::string& statements, const std::string& database) {
    std::unique_ptr<MYSQL, decltype(&mysql_close)> connection(mysql_init(nullptr), mysql_close);
    auto expect = [&](bool ok) {
        if (!ok) throw std::runtime_error("failed: " + statements + "\n" + mysql_error(connection.get()));
    };
    mysql_options(connection.get(), MYSQL_SET_CHARSET_NAME, "utf8mb4");
    expect(mysql_real_connect(connection.get(), nullptr, "root", nullptr, database.c_str(), 0, socket_.c_str(),
                              CLIENT_MULTI_STATEMENTS));
    expect(mysql_real_query(connection.get(), statements.data(), statements.size()) == 0);
    std::string text;
    int more;
    do {
        std::unique_ptr<MYSQL_RES, decltype(&mysql_free_result)> rows(mysql_store_result(connection.get()),
                                                                      mysql_free_result);
        // No result is right for a statement that returns no columns. If columns were due, the
        // result could not be fetched, and that is an error.
        expect(rows || mysql_field_count(connection.get()) == 0);
        while (MYSQL_ROW row = rows ? mysql_fetch_row(rows.get()) : nullptr) {
            // The lengths are needed because a value may contain zero bytes.
            const unsigned long* lengths = mysql_fetch_lengths(rows.get());
            for (unsigned i = 0; i < mysql_num_fields(rows.get()); i++) {
                if (i > 0) text += '\t';
                text += row[i] ? escaped({row[i], lengths[i]}) : "NULL";
            }
            text += '\n';
        }
        // Gives 0 if another result follows, -1 at the end, and a positive number if the next
        // statement failed. An error in the second or a later statement shows only here, so the
        // loop must run to the end even when nobody wants the rows.
        more = mysql_next_result(connection.get());
        expect(more <= 0);
    } while (more == 0);
    return text;
}
