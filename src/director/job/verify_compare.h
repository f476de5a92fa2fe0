// What a verify job compares: the files as the catalog has them against those that the client reports.
#pragma once

#include <memory_resource>
#include <string_view>
#include <unordered_map>

#include "director/job/job_record.h"

// A file of the earlier jobs. The texts end with a NUL each.
struct EarlierFile {
    std::string_view name;
    std::string_view attributes;
    std::string_view digest;
    bool seen;
    EarlierFile* next; // in the order in which they were saved
};

// All files of the earlier jobs, in memory: some 300 bytes for each.
class EarlierFiles {
public:
    // Reads the newest version of every file of these jobs (numbers, separated by commas) and of their base jobs. False: the
    // job has a message.
    bool load(DirJcr* jcr, const char* jobs);
    EarlierFile* find(std::string_view name);
    const EarlierFile* first() const { return first_; }

private:
    std::string_view keep(const char* text, const char* more = "");
    void add(char** row);

    std::pmr::monotonic_buffer_resource memory_;
    std::pmr::unordered_map<std::string_view, EarlierFile> files_{&memory_};
    EarlierFile* first_ = nullptr;
    EarlierFile* last_ = nullptr;
};

// Takes the client's records up to their end and reports each difference, then the files that weren't among them. Any
// gives the job the status 'D'. A fatal message: they couldn't all be compared.
void get_attributes_and_compare_to_catalog(DirJcr* jcr, const char* jobs);
