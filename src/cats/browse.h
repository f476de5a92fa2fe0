// Browsing of saved files: the folders and files of some jobs as one tree, the versions of a file and their volumes,
// and a choice of all that as a list for a restore.
//
//    Bvfs browser(jcr, db);
//    browser.set_jobids("5,9");                       // a Full and what followed it
//    browser.set_handler(take_row, context);
//    if (browser.ch_dir("/etc/")) { browser.ls_dirs(); browser.ls_files(); }
//
// The tree comes from two tables beside the saved files: PathHierarchy has the parent of every folder, PathVisibility
// the folders in or below which a job has something. A job gets its rows there once, by one of the calls at the end;
// until then its folders aren't found.
//
// The rows that the handler gets begin with their kind:
//
//    D  PathId  0           path    JobId  LStat  FileId                          a folder
//    F  PathId  FilenameId  name    JobId  LStat  FileId                          a file
//    V  PathId  FilenameId  digest  JobId  LStat  FileId  VolumeName  InChanger   a version on a volume
//    L  0       0           0       0      0      0       VolumeName  InChanger   a volume
//
// JobId, LStat and FileId are NULL for a folder that no job saved itself, but only something in it. Without a handler,
// folders and files are printed.
//
// The director's console uses a part of this; the rest is for programs that link the library.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "cats/handle.h"

class Bvfs {
public:
    Bvfs(JCR* jcr, B_DB* db) : jcr_(jcr), db_(db) {} // both outlive the object

    // Which jobs: numbers separated by commas. With a user or names only those jobs of the list count that belong to
    // them; when that can't be told, none. Set those first.
    void set_username(const char* user) { user_ = user; } // of the outside web console, whose tables tell his clients
    void set_names(std::vector<std::string> jobs, std::vector<std::string> clients, std::vector<std::string> filesets,
                   std::vector<std::string> pools);
    void set_jobid(JobId_t JobId) { set_jobids(std::to_string(JobId).c_str()); }
    void set_jobids(const char* jobids);
    const char* jobids() const { return jobids_.c_str(); }
    void filter_jobid(); // takes out those that the user or the names don't allow, as set_jobids does by itself

    void set_handler(DB_RESULT_HANDLER* handler, void* context) {
        handler_ = handler;
        context_ = context;
    }
    void set_limit(int32_t rows) { limit_ = rows; } // of each listing; 1000 unless set
    void set_offset(int32_t rows) { offset_ = rows; }
    void reset_offset() { offset_ = 0; }
    void set_pattern(const char* regular_expression) { pattern_ = regular_expression; } // of names; empty: all
    void set_filename(const char* name) { filename_ = name; }                           // the only one wanted, likewise
    void set_show_copies(bool show) { show_copies_ = show; }

    // Goes to a folder and to its first entry. False: the catalog has no such path.
    bool ch_dir(const char* path);
    void ch_dir(DBId_t PathId);
    DBId_t get_pwd() const { return PathId_; }
    DBId_t get_root();
    DBId_t get_dir_filenameid(); // the FilenameId that folders have in File

    // The entries of the current folder by their names, each with its newest state in the jobs. What was gone by then
    // is left out. True: there may be more behind the limit.
    bool ls_dirs();
    bool ls_files();
    void ls_special_dirs(); // "." and ".."

    // All that good backups of the client hold of one file, the oldest first; a version on two volumes comes twice.
    void get_all_file_versions(DBId_t PathId, DBId_t FilenameId, const char* client);
    void get_volumes(uint64 FileId); // a row for each stretch that the file may lie in

    int32_t row_count() const { return row_count_; } // of the last listing
    bool failed() const { return failed_; }          // the last listing isn't complete; db_strerror has the reason

    // Makes the table `output` ("b2" and digits) of JobId, FileIndex and FileId with the newest version of each file
    // chosen: by FileId, by a folder with all that is below it, or by JobId and file index of what a hard link leads to
    // ("JobId,FileIndex,..."). Each list may be empty, but not all three. False: nothing was made.
    bool compute_restore_list(const char* fileids, const char* dirids, const char* hardlinks, const char* output);
    bool drop_restore_list(const char* output);

    // --- The rows behind the tree

    bool update_cache(); // of the jobs set
    bool clear_cache();  // of all jobs

    // Sizes and numbers of the files in and below each folder of the one job set.
    bool fv_update_cache();
    bool fv_get_current_size_and_count(DBId_t PathId, int64* size, int64* files); // false: none, or not made yet
    bool fv_compute_size_and_count(DBId_t PathId, int64* size, int64* files);     // makes them first where they lack
    bool fv_get_size_and_count(DBId_t PathId, int64* size, int64* files);  // only of what lies in the folder itself
    bool fv_update_size_and_count(DBId_t PathId, int64 size, int64 files); // stores others
    // Lists FilenameId, name and size of the folder's larger files, the largest first, at most `limit`: for programs
    // that show what fills a disk.
    void fv_get_big_files(DBId_t PathId, int64 min_size, int32_t limit);

private:
    static DB_RESULT_HANDLER print_row;
    bool list(const char* query);
    bool list_folders(const char* page);
    bool add_folder(DBId_t PathId, std::string& choice);
    bool fv_read(const char* columns_from, DBId_t PathId, int64* size, int64* files);

    JCR* jcr_;
    B_DB* db_;
    std::string jobids_, user_, pattern_, filename_;
    std::string conditions_; // of the names
    DB_RESULT_HANDLER* handler_ = print_row;
    void* context_ = nullptr;
    int32_t limit_ = 1000, offset_ = 0, row_count_ = 0;
    DBId_t PathId_ = 0;     // the current folder; 0: none chosen yet
    DBId_t empty_name_ = 0; // the name that folders have in File; 0: not looked up yet
    bool show_copies_ = false, failed_ = false;
};

// Make the rows of PathHierarchy and PathVisibility for jobs that lack them. The first takes all backups that have
// ended, and removes what deleted jobs have left behind. A job that still runs gets them for what it has saved so far,
// and again by the next call. False: some jobs still lack them. The caller holds no lock of a handle.
bool bvfs_update_cache(JCR* jcr, B_DB* db);
bool bvfs_update_path_hierarchy_cache(JCR* jcr, B_DB* db, const char* jobids);
bool bvfs_update_fv_cache(JCR* jcr, B_DB* db, const char* jobids);

std::string_view bvfs_parent_dir(std::string_view path); // "/a/" of "/a/b/", "/" of "/a/", "" of "/" and of "C:/"
const char* bvfs_basename_dir(const char* path);         // "b/" of "/a/b/"
