// The direct road of saved files into the catalog: gathers the files of each job and stores them a thousand at a time,
// with a handful of statements in place of some for every file. One writer serves all jobs of a handle; cats/files.h
// has the calls that others use.
//
// Path and Filename hold each text once, but have no unique key that could see to it. So whoever adds rows to them,
// here or by the batch road, holds the names lock from the search to the insert.
#pragma once

#include <ctime>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "cats/handle.h"
#include "cats/records.h"

// Held with the handle's lock, never the other way round.
class CatalogNamesLock {
public:
    CatalogNamesLock();
    ~CatalogNamesLock();
    CatalogNamesLock(const CatalogNamesLock&) = delete;
    CatalogNamesLock& operator=(const CatalogNamesLock&) = delete;
};

// The rows of Path or of Filename by their text. Remembers some of them.
class TextTable {
public:
    // "Path", "PathId", "Path" or "Filename", "FilenameId", "Name".
    TextTable(const char* table, const char* id, const char* text) : table_(table), id_(id), text_(text) {}

    // Finds or makes the rows of all texts, so that id_of knows them until the next call. False after a failed
    // statement.
    bool resolve(JCR* jcr, B_DB* db, const std::vector<std::string_view>& texts);
    uint32_t id_of(std::string_view text) const { return known_.find(text)->second; }

private:
    struct Hash {
        using is_transparent = void;
        size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
    };
    bool select(JCR* jcr, B_DB* db, const std::string& statement);
    bool search(JCR* jcr, B_DB* db, const std::vector<std::string_view>& texts);
    bool insert(JCR* jcr, B_DB* db, const std::vector<std::string_view>& texts);

    const char *table_, *id_, *text_;
    std::unordered_map<std::string, uint32_t, Hash, std::equal_to<>> known_;
};

// All calls with the handle locked.
class FileWriter {
public:
    // Takes the file whose name split_path_and_file has just split. False when files of this job could not be stored.
    bool add(JCR* jcr, B_DB* db, const ATTR_DBR* ar);

    // Stores what waits for the job. False when it, or an earlier part, could not be stored: the job has a fatal
    // message.
    bool flush(JCR* jcr, B_DB* db, JobId_t JobId);
    void flush_all(B_DB* db);

    // The job has no more files: stores them, and forgets the job.
    bool finish(JCR* jcr, B_DB* db, JobId_t JobId);

    // Sets the digest of the job's last file.
    bool set_digest(JCR* jcr, B_DB* db, JobId_t JobId, const char* digest);

private:
    struct File {
        uint32_t FileIndex;
        uint32_t DeltaSeq;
        std::string path, name, attributes, digest;
    };
    struct Job {
        std::vector<File> waiting;
        size_t bytes = 0;
        time_t since = 0; // when the first of them came
        bool failed = false;
        File last; // identity of the last stored file
    };
    bool store(JCR* jcr, B_DB* db, JobId_t JobId, Job& job);

    std::unordered_map<JobId_t, Job> jobs_;
    TextTable paths_{"Path", "PathId", "Path"};
    TextTable names_{"Filename", "FilenameId", "Name"};
};

FileWriter& file_writer(B_DB* db); // the handle's own, made on first use

// Stores what still waits on a handle that nobody else uses any more, and frees the writer.
void free_file_writer(B_DB* db);
