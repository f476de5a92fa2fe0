// The small files of a restore, which several threads make. Making a file costs the system more time than filling a small
// one, and it does so for files of different folders at once. So the record loop only keeps such a file until it is whole,
// and goes on.
//
// A thread goes the straight way alone: a new file in a folder that is there, with all its data, its owner, mode, times and
// attributes, a list among them. Where that can't be done it leaves nothing, and the file comes back to the record loop,
// which restores it as it does all others. So replace rules, messages and the ways around an obstacle stand in one place.
//
// Files of one folder are made one after the other: the system lets nobody else into a folder while it makes a file there.
#pragma once

#include <sys/stat.h>
#include <unistd.h>

#include <condition_variable>
#include <deque>
#include <functional>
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

struct SmallFile {
    struct stat saved;
    int32_t type;
    char* saved_name;
    const char* name; // the whole one that it gets
    int32_t stream;   // of the data: plain or compressed
    char* data;       // as they came, but without a sparse record's position
    int32_t length;   // of the data

    std::vector<RESTORE_DATA_STREAM> attributes = {};
};

class SmallFiles {
public:
    // `restore` is given each file that no thread could make, with strings that hold during the call.
    SmallFiles(FD_JCR* jcr, WrittenDisks& disks, std::function<void(const SmallFile&)> restore);
    ~SmallFiles() { stop(); }
    SmallFiles(const SmallFiles&) = delete;
    SmallFiles& operator=(const SmallFiles&) = delete;

    // Between two files: counts what has been made, has the others restored, and waits where too much is under way.
    void settle() { collect(MOST_UNDER_WAY); }
    void finish(); // the same with all that there are
    // The same when one of them has this name: the next record is a later version of it, or something else in its place.
    void finish_before(std::string_view name);
    void stop(); // drops what still waits, for good

    // Keeps the job's current file, whose data will follow, or says that it isn't for this module. Call settle and
    // finish_before first.
    bool keep(const ATTR* attr);
    bool is_keeping() const { return keeping_; }
    // Its next record of data or attributes. False: it isn't what such a file has, which wants to be taken back.
    bool add(int32_t stream, const char* data, uint32_t length);
    // All its records have come. False: something is missing, and it has to be taken back.
    bool complete();
    // It isn't kept any longer. Its strings hold until the next one is.
    SmallFile take_back();

private:
    static constexpr size_t MOST_UNDER_WAY = 16; // batches

    struct Attribute { // a record
        int32_t stream;
        size_t begin, length; // in the bytes
    };
    struct File {
        struct stat saved;
        int32_t type;
        int32_t stream; // of its data
        bool is_made;
        size_t saved_name, name, entry, data; // where they begin in the bytes; the entry is the last part of the name
        int32_t length;
        std::vector<Attribute> attributes = {};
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
        std::string bytes; // names, each with its NUL, data and attributes
    };
    using BatchPtr = std::unique_ptr<Batch>;
    struct Maker { // one thread's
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
    static bool make(const Batch& batch, const File& file, std::string& expanded);
    static SmallFile look_at(Batch& batch, const File& file);

    FD_JCR* jcr_;
    WrittenDisks& disks_;
    std::function<void(const SmallFile&)> restore_;
    std::vector<BatchPtr> empty_;
    BatchPtr filling_;                 // null between batches
    bool keeping_ = false;             // its last file is the job's current one
    std::unordered_set<size_t> names_; // hashes of those of all files that aren't there yet

    std::mutex mutex_; // guards what follows
    std::condition_variable done_;
    std::deque<Maker> makers_;
    std::vector<BatchPtr> made_;
    size_t under_way_ = 0; // batches that are waiting, in work, or in `made_`
    bool over_ = false;

    std::vector<std::thread> threads_;
};
