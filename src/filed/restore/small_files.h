// The small files of a restore, which several threads make. Making a file costs the system more time than filling a small
// one, and it does so for files of different folders at once. So the record loop only keeps such a file until it is whole,
// and goes on.
//
// A thread goes the straight way alone: a file in a folder that is there, with all its data, its owner, mode, times and
// attributes, a list among them. Where that can't be done nothing has changed, and the records of the file come back to the
// loop, which restores them as it does all others. So replace rules, messages and the ways around an obstacle stand in one
// place.
//
// Files of one folder are made one after the other: the system lets nobody else into a folder while it makes a file there.
#pragma once

#include <sys/stat.h>
#include <unistd.h>

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <unordered_set>
#include <utility>
#include <vector>

#include "filed/filed.h"
#include "filed/restore/restore.h"
#include "filed/restore/written_disks.h"
#include "findlib/unfinished.h"

class SmallFiles {
public:
    SmallFiles(FD_JCR* jcr, WrittenDisks& disks) : jcr_(jcr), disks_(disks) {}
    ~SmallFiles() { stop(); }
    SmallFiles(const SmallFiles&) = delete;
    SmallFiles& operator=(const SmallFiles&) = delete;

    // Keeps the job's current file, whose attributes came by this record and whose data will follow, or says that it isn't
    // for this module.
    bool keep(const ATTR* attr, const RecordHead& head, const char* record);
    bool is_keeping() const { return keeping_; }
    // Its next record. False: it isn't one that such a file has.
    bool add(const RecordHead& head, const char* data);
    void end_file() { keeping_ = false; } // all of them have come
    void take_back();                     // its records go to the others that come back

    // Between two files: counts what has been made, and waits where too much is under way.
    void settle() { collect(MOST_UNDER_WAY); }
    void finish(); // until all are there
    // The same when one of them has this name: the next record is a later version of it, or something else in its place.
    void finish_before(std::string_view name);
    void stop(); // drops what still waits, for good

    // The records of files that no thread could make.
    struct Returned {
        RecordHead head;
        std::string data;
    };
    bool has_returned() const { return !returned_.empty(); }
    std::vector<Returned> take_returned() { return std::exchange(returned_, {}); }

private:
    static constexpr size_t MOST_UNDER_WAY = 16; // batches

    struct Record {
        RecordHead head;
        size_t begin; // of its data in the bytes
    };
    struct File {
        struct stat saved;
        size_t name, entry;    // where they begin in the bytes; the entry is the last part of the name
        size_t records, count; // the first one is that of its attributes
        bool is_made;
    };
    struct Batch { // files of one folder
        ~Batch() { leave_folder(); }
        void leave_folder() {
            if (folder >= 0) close(std::exchange(folder, -1));
        }
        int folder = -1;
        bool passes_list = false; // on to what is made in it
        std::string folder_name;
        std::vector<File> files;
        std::vector<Record> records;
        std::string bytes; // names, each with its NUL, and the data of the records
    };
    using BatchPtr = std::unique_ptr<Batch>;
    struct Maker { // one thread's
        Maker(const JCR* jcr, int thread) : own_name(jcr->Job, thread) {}
        OwnName own_name; // used by the thread alone
        std::condition_variable more;
        std::deque<BatchPtr> waiting;
        std::string folder_name; // of the batch that it makes now
        bool is_busy = false;
    };

    bool start();
    bool open_batch(const ATTR* attr, std::string_view folder);
    void hand_over();
    void collect(size_t most);
    void take_results(Batch& batch);
    void work(Maker& maker);
    static void add_record(Batch& batch, const RecordHead& head, const char* data);
    void give_back(const Batch& batch, const File& file);
    static bool read_data(const Batch& batch, const File& file, std::string& buffer, std::string_view& data);
    static bool make(const Batch& batch, const File& file, OwnName& own, std::string& buffer);

    FD_JCR* jcr_;
    WrittenDisks& disks_;
    std::vector<BatchPtr> empty_;
    BatchPtr filling_;                 // null between batches
    bool keeping_ = false;             // its last file is the job's current one
    std::unordered_set<size_t> names_; // hashes of those of all files that aren't there yet
    std::vector<Returned> returned_;

    std::mutex mutex_; // guards what follows
    std::condition_variable done_;
    std::deque<Maker> makers_;
    std::vector<BatchPtr> made_;
    size_t under_way_ = 0; // batches that are waiting, in work, or in `made_`
    bool over_ = false;

    std::vector<std::thread> threads_;
};
