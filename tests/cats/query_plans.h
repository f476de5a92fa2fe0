// Rows enough to make an index worth while, and the plans of all statements that a server has recorded.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <set>
#include <sstream>
#include <string>
#include <vector>

// Fills a catalog with generated rows and checks, from the server's own log, that the statements
// run on it are answered through indexes. The rows go in first, then record_statements turns the
// log on, the work under test runs, and expect_indexes turns the log off and asks for the plan of
// what was logged. Both functions reach the server through the same Sql callback, whose rows are
// lines with columns split by tabs.
inline constexpr char MANY_ROWS[] = R"(
INSERT INTO Client (Name) SELECT seq FROM seq_1_to_200;
INSERT INTO FileSet (FileSet, MD5, CreateTime) SELECT seq DIV 3, seq, NOW() FROM seq_1_to_600;
INSERT INTO Pool (Name) SELECT seq FROM seq_1_to_200;
INSERT INTO Storage (Name) SELECT seq FROM seq_1_to_200;
INSERT INTO Counters (Counter) SELECT seq FROM seq_1_to_200;
INSERT INTO bs_system_config_info SELECT seq, 0 FROM seq_1_to_200;
INSERT INTO BackupPolicy (Name, Type, AgentType, Level) SELECT seq, 'B', 'F', 'F' FROM seq_1_to_200;
INSERT INTO Media (VolumeName, MediaType, PoolId, StorageId, VolStatus, Slot)
  SELECT seq, 'File', seq % 200 + 1, seq % 7, ELT(seq % 4 + 1, 'Append', 'Full', 'Used', 'Purged'), seq FROM seq_1_to_3000;
INSERT INTO Job (Job, Name, Type, Level, JobStatus, ClientId, FileSetId, PoolId, StartTime, EndTime, JobTDate, JobFiles, HasBase)
  SELECT seq, seq % 200, 'B', ELT(seq DIV 200 % 5 + 1, 'F', 'I', 'I', 'D', 'I'), 'T', seq % 200 + 1, seq % 200 + 1, 1,
    FROM_UNIXTIME(1700000000 + seq * 60), FROM_UNIXTIME(1700000000 + seq * 60), 1700000000 + seq * 60, 5, seq % 9 = 0 FROM seq_1_to_6000;
INSERT INTO JobMedia (JobId, MediaId, VolIndex) SELECT seq % 6000 + 1, seq % 2999 + 1, 1 FROM seq_1_to_12000;
INSERT INTO Log (JobId, LogText) SELECT seq % 6000 + 1, seq FROM seq_1_to_12000;
INSERT INTO RestoreObject (ObjectName, RestoreObject, PluginName, JobId) SELECT seq, seq, seq, seq FROM seq_1_to_3000;
INSERT INTO PathVisibility (PathId, JobId) SELECT seq, seq % 6000 + 1 FROM seq_1_to_6000;
INSERT INTO Path (Path) SELECT CONCAT('/p/', seq, '/') FROM seq_1_to_10000;
INSERT INTO Filename (Name) SELECT CONCAT('n', seq) FROM seq_1_to_10000;
INSERT INTO File (FileIndex, JobId, PathId, FilenameId, LStat) SELECT seq DIV 6000, seq % 6000 + 1, seq % 9000 + 1, seq % 8000 + 1, 'x' FROM seq_1_to_60000;
INSERT INTO BaseFiles (BaseJobId, JobId, FileId, FileIndex) SELECT seq DIV 2000 + 1, seq DIV 500 * 9 + 9, seq, seq FROM seq_1_to_20000;
ANALYZE TABLE Client, FileSet, Pool, Storage, Counters, Media, Job, JobMedia, Log, RestoreObject, PathVisibility, Path, Filename, File, BaseFiles;
)";

using Sql = std::function<std::string(const std::string&)>; // runs statements, returns their rows

// The log goes to the table mysql.general_log, where expect_indexes reads it. Both settings are
// global, so statements from other connections are recorded too.
inline void record_statements(const Sql& sql) {
    sql("SET GLOBAL log_output='TABLE'; SET GLOBAL general_log=1");
}

// No statement that `user` ran since then reads a whole table, but for those whose text has one of `exceptions` in it.
// Returns their number.
inline size_t expect_indexes(const Sql& sql, const std::string& user, const std::vector<std::string>& exceptions = {}) {
    // Logging ends before the log is read, so the explanations below don't add to it.
    sql("SET GLOBAL general_log=0");
    // Work tables live in their own connection, so they are made again in that of the explanations.
    std::istringstream recorded(sql(
        "SELECT REPLACE(CONVERT(argument USING utf8), '\\n', ' ') FROM mysql.general_log WHERE command_type='Query' "
        "AND user_host LIKE '" +
        user + "[%'"));
    constexpr const char* without_plan[] = {"SET ", "SHOW ", "START ", "COMMIT", "ROLLBACK"};
    std::string script, statement;
    std::vector<std::string> statements;
    // Line breaks inside a statement were turned into blanks by the query, so one line is one
    // statement.
    while (std::getline(recorded, statement)) {
        // A plain INSERT of values reads no table; an INSERT with a SELECT goes on to be
        // explained.
        if (statement.find("SELECT") == std::string::npos && statement[0] == 'I') continue;
        if (std::any_of(std::begin(without_plan), std::end(without_plan),
                        [&](const char* word) { return statement.starts_with(word); })) {
            continue;
        }
        // CREATE and DROP run for real, in the same script as the explanations, so that later
        // statements find their work tables.
        bool work_table = statement.starts_with("CREATE ") || statement.starts_with("DROP ");
        // A SELECT of the statement's index goes ahead of its plan: the third one prints the line
        // "2" before its plan rows.
        script += "SELECT '" + std::to_string(statements.size()) + "';\n" + (work_table ? "" : "EXPLAIN ") + statement +
                  ";\n";
        statements.push_back(statement);
    }
    // Names that begin with '<' are the server's own intermediate results, such as <derived2>.
    auto is_work_table = [](const std::string& name) {
        static const std::set<std::string> names = {"A", "B", "batch", "DelCandidates", "cpy_tmp", "later_files", "N"};
        return name[0] == '<' || name.find("basefile") != std::string::npos || names.contains(name);
    };
    std::istringstream plans(sql(script));
    size_t current = 0;
    for (std::string line; std::getline(plans, line);) {
        std::istringstream columns(line);
        std::string id, select, table, type;
        // A line without a tab is such an index, and the plan rows after it belong to that
        // statement.
        if (line.find('\t') == std::string::npos) {
            current = std::stoul(line);
            continue;
        }
        std::getline(columns, id, '\t');
        std::getline(columns, select, '\t');
        std::getline(columns, table, '\t');
        std::getline(columns, type, '\t');
        if (is_work_table(table) || table == "Version") continue;
        const std::string& text = statements[current];
        bool excepted = std::any_of(exceptions.begin(), exceptions.end(),
                                    [&](const std::string& part) { return text.find(part) != text.npos; });
        // "ALL" reads all rows of a table and "index" walks a whole index, so both count as full
        // reads.
        EXPECT_TRUE(excepted || (type != "ALL" && type != "index")) << line << "\n" << text;
    }
    // The caller needs the number, because an empty log would pass the loop above without a
    // complaint.
    return statements.size();
}
