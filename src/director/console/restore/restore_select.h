// Inside the restore commands: the steps by which a selection grows in a RESTORE_CTX. restore_ctx.h has what others
// use.
#pragma once

#include <functional>

#include "director/console/restore/restore_ctx.h"

struct TREE_CTX; // console/restore/tree.h

// --- One command's selection (restore.cc) ---------------------------------------------------------------------------

void free_rx(RESTORE_CTX* rx); // what it owns: the texts and the bootstrap records

// An empty one that frees itself.
struct RestoreSelection : RESTORE_CTX {
    RestoreSelection();
    ~RestoreSelection() { free_rx(this); }
    RestoreSelection(const RestoreSelection&) = delete;
    RestoreSelection& operator=(const RestoreSelection&) = delete;
};

void tell_selected_files(UAContext* ua, uint32_t count);

// --- Jobs (restore_select.cc) ---------------------------------------------------------------------------------------

// The client that the command names, else one that the operator chooses. False after a message.
bool get_client_name(UAContext* ua, RESTORE_CTX* rx);

// Asks for a time, as text. False: the operator gives none.
bool get_date(UAContext* ua, char* date, int date_len);

// Puts into rx->JobIds the jobs that hold the state of a client and file set before that time, which the command names or
// the operator chooses. False after a message.
bool select_backups_before_date(UAContext* ua, RESTORE_CTX* rx, const char* date);

// Leaves in rx->JobIds the jobs that exist and that the session may read, each once, and adds their files to
// TotalFiles; those that they build on come to BaseJobIds. False after a message: there is none, or the list isn't one.
bool check_jobids(UAContext* ua, RESTORE_CTX* rx);
bool may_read_job(UAContext* ua, JobId_t JobId, JOB_DBR* jr); // reads the record; false after a message

// "YYYY-MM-DD HH:MM:SS", or 0: there is no such time. str_to_utime takes a 24th month as one of the next year.
utime_t read_date(const char* text);

// Names the base jobs that the jobs of rx->JobIds build on, and leaves them in rx->BaseJobIds.
void get_and_display_basejobs(UAContext* ua, RESTORE_CTX* rx);

// Asks what to do when the catalog has no files of the jobs any more. True: restore all of them, or those that match
// rx->bsr->fileregex.
bool ask_for_fileregex(UAContext* ua, RESTORE_CTX* rx);

// Has the volumes of all records read by this storage, whatever the catalog says.
void read_all_from(RBSR* bsr, const char* storage);

void add_jobid(RESTORE_CTX* rx, JobId_t JobId); // unless it is in the list

// --- Files (restore_files.cc) ---------------------------------------------------------------------------------------

// Adds what ua->cmd names, as of a date: a file, or (`dir`) those of a folder; "<FILE" is a list of such names, "?TABLE"
// a table of file indexes in the catalog. What can't be had is reported, and unless an operator types the names, the
// restore that follows counts it as missing.
void insert_one_file_or_dir(UAContext* ua, RESTORE_CTX* rx, const char* date, bool dir);

// Add the newest version of a file, or of every file in a folder (without those below it), as of a date. A failure is
// reported; false: it is useless to go on.
bool insert_file_into_findex_list(UAContext* ua, RESTORE_CTX* rx, const char* file, const char* date);
bool insert_dir_into_findex_list(UAContext* ua, RESTORE_CTX* rx, const char* dir, const char* date);

// Makes the tree of all files of rx->JobIds, has `select` mark in it what is wanted, and adds that to rx->bsr. False
// after a message: nothing is to be restored, or `select` says so.
using TreeSelection = std::function<bool(TREE_CTX* tree)>;
bool pick_from_tree(UAContext* ua, RESTORE_CTX* rx, const TreeSelection& select);

// The same for a program that speaks the tree's commands, unless it has said "done".
bool px_build_directory_tree(UAContext* ua, RESTORE_CTX* rx);
