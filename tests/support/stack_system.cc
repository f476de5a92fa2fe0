// Starts the real daemons for tests in C++.
#include "stack_system.h"

#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <stdexcept>

namespace {

// Runs shell commands that start a set of daemons, talk to them and read their catalog, and turns
// the printed text into results. Every command but the stop in the destructor goes through one
// function that captures the output and throws on a nonzero status. The constructor fills the
// environment map from the env file, and catalog queries need it for the socket and the database
// name. A job's path is start_job, which gives an id, then wait_for, which waits at the console
// and polls the catalog until the report has its last part.
std::string quoted(const std::string& text) {
    std::string result = "'";
    // Nothing can be escaped inside single quotes, so a quote closes the string, adds an escaped
    // quote and opens it again: it's becomes 'it'\''s'.
    for (const char byte : text) result += byte == '\'' ? std::string("'\\''") : std::string(1, byte);
    return result + "'";
}

std::string output_of(const std::string& command) {
    FILE* pipe = popen(command.c_str(), "re");
    if (!pipe) throw std::runtime_error("can't run " + command);
    std::string output(1 << 16, 0);
    size_t length = 0, count;
    while ((count = fread(output.data() + length, 1, output.size() - length, pipe)) > 0) {
        length += count;
        // A full buffer must grow here: fread with no room left would return 0 and end the loop as
        // if the output were complete.
        if (length == output.size()) output.resize(2 * length);
    }
    output.resize(length);
    const int status = pclose(pipe);
    // This is a wait status, not an exit code: a command that exits with 1 shows as 256.
    if (status != 0) throw std::runtime_error(command + ": status " + std::to_string(status) + "\n" + output);
    return output;
}

} // namespace

std::string build_folder() {
    const char* folder = getenv("BUILD_DIR");
    return folder ? folder : std::filesystem::absolute("build/dev").string();
}

std::string JobEnd::complaints() const {
    std::istringstream lines(report);
    std::string line, found;
    while (std::getline(lines, line)) {
        if (line.find(":   ") != line.npos) continue; // a line of the summary
        // The first letters are missing so that "Error: " and "error: " both match. The break
        // keeps a line with both words from being listed twice.
        for (const char* word : {"rror: ", "arning: "}) {
            if (line.find(word) == line.npos) continue;
            found += "  " + line + "\n";
            break;
        }
    }
    return found;
}

StackSystem::StackSystem(std::string folder, const std::map<std::string, std::string>& settings)
    : folder_(std::move(folder)) {
    std::string command = "env";
    for (const auto& [name, value] : settings) command += " " + quoted(name + "=" + value);
    output_of(command + " tests/stack/up " + quoted(folder_) + " 2>&1");
    std::ifstream file(folder_ + "/env");
    std::string line;
    while (std::getline(file, line)) env_[line.substr(0, line.find('='))] = line.substr(line.find('=') + 1);
}

StackSystem::~StackSystem() {
    if (system(("tests/stack/down " + quoted(folder_)).c_str()) != 0) fputs("the system doesn't stop\n", stderr);
}

std::string StackSystem::ask(const std::string& command, const std::vector<std::string>& answers) {
    std::string line = build_folder() + "/tests/tools/console " + quoted(folder_) + " " + quoted(command);
    for (const std::string& answer : answers) line += " " + quoted(answer);
    return output_of(line + " 2>&1");
}

int StackSystem::start_job(const std::string& command, const std::vector<std::string>& answers) {
    const std::string said = ask(command, answers);
    const int JobId = job_in(said);
    if (JobId == 0) throw std::runtime_error(command + " started no job: " + said);
    return JobId;
}

int StackSystem::job_in(const std::string& said) {
    constexpr char QUEUED[] = "Job queued. JobId=";
    // The last match counts if the text has several. sizeof includes the final zero, hence the -
    // 1: "Job queued. JobId=17" gives 17.
    const size_t at = said.rfind(QUEUED);
    return at == said.npos ? 0 : atoi(said.c_str() + at + sizeof(QUEUED) - 1);
}

JobEnd StackSystem::wait_for(int JobId) {
    const std::string id = std::to_string(JobId);
    ask("wait jobid=" + id);
    const std::string row = catalog("SELECT JobStatus, JobErrors FROM Job WHERE JobId=" + id);
    JobEnd end;
    end.JobId = JobId;
    // The shortest row is a letter, a tab and a digit. "T\t12" gives status T and, from index 2,
    // 12 errors.
    if (row.size() < 3) throw std::runtime_error("no job " + id + " in the catalog");
    end.status = row[0];
    end.errors = static_cast<unsigned>(atoi(row.c_str() + 2));
    // The messages follow the row.
    for (int tries = 0; tries < 1200; tries++) {
        end.report = catalog("SELECT LogText FROM Log WHERE JobId=" + id + " ORDER BY LogId");
        for (const char* last : {"Master Server termination status:", "  Termination:"}) {
            if (end.report.find(last) != end.report.npos) return end;
        }
        // 1200 rounds of 50 ms wait at least a minute before giving up.
        usleep(50'000);
    }
    throw std::runtime_error("job " + id + " has no report:\n" + end.report);
}

std::string StackSystem::saved_files() const {
    return catalog(
        "SELECT JobId, FileIndex, CONCAT(Path, Name), LStat FROM File JOIN Path USING (PathId) JOIN Filename "
        "USING (FilenameId) ORDER BY JobId, FileIndex");
}

std::string StackSystem::catalog(const std::string& query) const {
    // --no-defaults must stay the first option. --raw leaves newlines in the log text unescaped,
    // so that the report can be searched line by line.
    return output_of("mariadb --no-defaults --batch --raw --skip-column-names --user=root --socket=" +
                     quoted(env_.at("catalog_socket")) + " -e " + quoted(query) + " " + env_.at("catalog_db"));
}
