// The whole system, started by tests/stack/up for a program that tests it, and stopped again. Every failure throws
// std::runtime_error.
#pragma once

#include <map>
#include <string>
#include <vector>

// The folder of the build that is tested. The program runs in the project's own.
std::string build_folder();

struct JobEnd {
    int JobId = 0;
    char status = 0;                // its letter in the catalog
    unsigned errors = 0;            // that the job counted
    std::string report;             // what it said, a message a line
    std::string complaints() const; // its errors and warnings, without the summary
    bool is_clean() const { return status == 'T' && errors == 0 && complaints().empty(); }
};

class StackSystem {
public:
    // `folder` doesn't exist yet. `settings`: environment variables for tests/stack/up.
    StackSystem(std::string folder, const std::map<std::string, std::string>& settings);
    ~StackSystem(); // the files stay
    StackSystem(const StackSystem&) = delete;
    StackSystem& operator=(const StackSystem&) = delete;

    // What an operator types and what the director says. `answers` go to the questions that the command asks.
    std::string ask(const std::string& command, const std::vector<std::string>& answers = {});
    int start_job(const std::string& command, const std::vector<std::string>& answers = {}); // returns its JobId
    static int job_in(const std::string& said); // the one that an answer of `ask` says it has started; 0: none
    JobEnd wait_for(int JobId);

    std::string saved_files() const; // in the catalog, a line each: JobId, file index, name, attributes
    std::string setting(const std::string& name) const { return env_.at(name); } // of DIR/env
    std::string catalog(const std::string& query) const; // the rows, a line each, with tabs between the columns

private:
    const std::string folder_;
    std::map<std::string, std::string> env_;
};
