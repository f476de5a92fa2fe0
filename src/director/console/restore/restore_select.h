// Inside the restore commands: the steps by which a selection grows in a RESTORE_CTX. restore_ctx.h has what others
// use.
#pragma once

#include <functional>

#include "director/console/restore/restore_ctx.h"

struct TREE_CTX; // console/restore/tree.h

// --- Jobs (restore_select.cc) ---------------------------------------------------------------------------------------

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
