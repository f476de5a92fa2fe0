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

// A table of texts, each of which is there once.
struct TextColumn {
    const char *table, *id, *text;
    uint32_t by_index; // the longest text that its index leads to: of a longer one it knows only the beginning
    const char* twice; // the format of the warning for a text that has several rows (their number, the text)

    bool is_long(std::string_view value) const { return value.size() > by_index; }
};
inline constexpr TextColumn PATHS = {"Path", "PathId", "Path", 699, "More than one Path!: %d for path: %s\n"};
inline constexpr TextColumn NAMES = {"Filename", "FilenameId", "Name", 255,
                                     "More than one Filename! %d for file: %s\n"};

// The rows of Path or of Filename by their text. Remembers some of them.
//
// To find a long text by the index the server would read all that begin like it, and a deep tree has thousands. So the
// connection keeps a temporary table with the digests of all long texts. It is made when the first one is asked for.
class TextTable {
public:
    explicit TextTable(const TextColumn& column) : column_(column) {}

    // False: a statement failed; db_strerror has the reason.

    // Finds or makes the rows of all texts and gives their ids in the same order.
    bool resolve(JCR* jcr, B_DB* db, const std::vector<std::string_view>& texts, std::vector<uint32_t>& ids);

    // Finds the row of one text. 0: there is none.
    bool find(JCR* jcr, B_DB* db, std::string_view text, uint32_t& id);

    // Notes a part of the long texts that the table has got since it was last asked, or all of them. The first time after a
    // start that reads the whole table. `complete`: that was all.
    bool note_long(B_DB* db, bool& complete);
    bool note_all_long(B_DB* db);

    void forget(); // the connection is a new one

private:
    struct Hash {
        using is_transparent = void;
        size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
    };
    using Texts = std::vector<std::string_view>;
    void forget_some();
    bool select(JCR* jcr, B_DB* db, const std::string& statement);
    bool search(JCR* jcr, B_DB* db, const Texts& texts);
    bool insert(JCR* jcr, B_DB* db, const Texts& texts);

    const TextColumn& column_;
    std::unordered_map<std::string, uint32_t, Hash, std::equal_to<>> known_;
    size_t remembered_ = 0; // bytes in known_

    bool has_digests_ = false; // the temporary table is there, and has the long texts up to this row
    uint64 noted_ = 0;
};

// Jobs that share a handle get in each other's way as little as they can: most files are only noted, and the rows of
// File go through a connection of their own. The handle is locked while the ids of paths and names are looked up.
class FileWriter {
public:
    // Takes a file of any job on behalf of `jcr`. Locks the handle itself when enough files wait. False when files of
    // that job could not be stored.
    bool add(JCR* jcr, B_DB* db, const ATTR_DBR* ar, std::string_view path, std::string_view name);

    // Learns of the long texts that the catalog has, when files that wait have such, or this path or name is one. That may
    // take long, and others get the handle in between: so whoever locks it for these files calls this before.
    void prepare(const JCR* jcr, B_DB* db, std::string_view path = {}, std::string_view name = {});

    // --- With the handle locked

    // Stores what waits for the job, or for all that `jcr` gave (null: that anybody gave). False when that, or an
    // earlier part, could not be stored: `jcr` has a fatal message.
    bool flush(JCR* jcr, B_DB* db, JobId_t JobId);
    bool flush_all_of(JCR* jcr, B_DB* db);

    // No more files come from `jcr`: stores them, and forgets their jobs.
    bool finish(JCR* jcr, B_DB* db);

    // These fail with a fatal message of the job.

    // Finds or makes the rows of folders and gives their ids in the same order.
    bool resolve_paths(JCR* jcr, B_DB* db, const std::vector<std::string_view>& paths, std::vector<uint32_t>& ids);

    // Finds the row of a folder or a name. 0: there is none.
    bool find_path(JCR* jcr, B_DB* db, std::string_view path, uint32_t& id);
    bool find_name(JCR* jcr, B_DB* db, std::string_view name, uint32_t& id);

    // Sets the digest of the job's last file.
    bool set_digest(JCR* jcr, B_DB* db, JobId_t JobId, const char* digest);

private:
    struct File {
        uint32_t FileIndex, DeltaSeq;
        uint32_t path, name, attributes, digest; // lengths of its texts, which stand one behind the other
    };
    struct Files {
        std::vector<File> list;
        std::string texts;
        time_t since = 0;                          // when the first of them came
        bool long_path = false, long_name = false; // among them
    };
    struct Job {
        JobId_t giver = 0; // whose thread gives its files: a job that copies another gives those of its copy
        Files waiting;
        bool failed = false;
        std::string path, name; // of the file that was stored last
        uint32_t FileIndex = 0;
        uint64 row = 0;          // one that its statement made: gone when the server has lost what it had confirmed
        uint32_t connection = 0; // of the handle at that time
    };
    bool store(JCR* jcr, B_DB* db, CatalogLock& lock, JobId_t JobId);
    bool insert(JCR* jcr, B_DB* db, CatalogLock& lock, JobId_t JobId, Job& job, const Files& files);
    bool resolve(JCR* jcr, B_DB* db, const std::vector<std::string_view>& paths,
                 const std::vector<std::string_view>& names);
    void note_long_texts(B_DB* db, TextTable& table);
    void check_connection(B_DB* db);
    template<class Ask>
    bool ask(JCR* jcr, B_DB* db, Ask&& ask);
    bool still_there(JCR* jcr, B_DB* db, JobId_t JobId, uint64 row);
    Job* find(JobId_t JobId);
    std::vector<JobId_t> jobs_of(const JCR* jcr); // null: all

    // Guards jobs_ and what is in each. Entries go when their job ends, with the handle locked and no rows being made.
    pthread_mutex_t mutex_ = PTHREAD_MUTEX_INITIALIZER;
    std::unordered_map<JobId_t, Job> jobs_;

    // Held while rows of File are made. Taken with the handle locked: so who holds both finds every file either waiting
    // or stored.
    pthread_mutex_t insert_mutex_ = PTHREAD_MUTEX_INITIALIZER;

    // With the handle locked:
    TextTable paths_{PATHS}, names_{NAMES};
    std::vector<uint32_t> path_ids_, name_ids_; // what the last resolve found
    uint32_t connection_ = 0;                   // on which the two tables learnt what they know
};
