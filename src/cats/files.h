// Files in the catalog: each saved file is a row of File that points to its folder (Path) and its name (Filename).
//
// There are two roads in. By the direct one (file_writer.cc), files are gathered for each job and stored a thousand at
// a time. By the batch road (file_batch.cc; Catalog item `disablebatchinsert` = no), they go through a temporary table
// on the job's second connection and move into place when the job ends. Either way db_write_batch_file_records ends the
// job's files, and its answer says whether they are all there.
#pragma once

#include "cats/handle.h"
#include "cats/records.h"

// Stores one file by the right road. Streams other than attributes are a fatal message and false. True means accepted:
// a row that later can't be written is a fatal message of the job, and makes the following calls fail.
bool db_create_attributes_record(JCR* jcr, B_DB* db, ATTR_DBR* ar);

// The two roads. By the direct one `ar->FileId` is 0 while the row waits; db_add_digest_to_file_record takes that 0.
bool db_create_file_attributes_record(JCR* jcr, B_DB* db, ATTR_DBR* ar);
bool db_create_batch_file_attributes_record(JCR* jcr, B_DB* db, ATTR_DBR* ar);

// Writes all files of the job that still wait, by either road. Called once when a job's files are complete, before its
// end record. May take long: the job shows status 'i', and it waits while batches are on hold; a cancel ends that wait.
// The files of a cancelled or failed job in the batch are dropped, and the answer is false.
bool db_write_batch_file_records(JCR* jcr);

// Stores what the direct road has gathered for the job, so that other connections see it. Operations of this header
// that read files do it themselves.
bool db_flush_file_records(JCR* jcr, B_DB* db, JobId_t JobId);

// False puts the final moves of all jobs' batches on hold, true lets them go on. Returns its argument.
bool db_disable_batch_insert(bool enabled);

// Finds or makes the Path row of db->path and sets ar->PathId. The caller holds the lock.
bool db_create_path_record(JCR* jcr, B_DB* db, ATTR_DBR* ar);
DBId_t db_get_path_record(JCR* jcr, B_DB* db); // only finds it; 0: none

// --- Base jobs ------------------------------------------------------------------------------------------------------
// create_base_file_list makes two temporary tables, so all run on one handle (jcr->db). They go with the commit, or when
// the job closes the handle.

bool db_create_base_file_list(JCR* jcr, B_DB* db, const char* jobids);
bool db_get_base_file_list(JCR* jcr, B_DB* db, bool use_md5, DB_RESULT_HANDLER* handler, void* ctx);
bool db_create_base_file_attributes_record(JCR* jcr, B_DB* db, ATTR_DBR* ar);
bool db_commit_base_file_attributes_record(JCR* jcr, B_DB* db); // sets jcr->nb_base_files_used
void db_drop_base_file_list(JCR* jcr, B_DB* db);

// --- Restore objects ------------------------------------------------------------------------------------------------

bool db_create_restore_object_record(JCR* jcr, B_DB* db, ROBJECT_DBR* ro);

// --- Reading back ---------------------------------------------------------------------------------------------------

// Hands the newest version of every file of the jobs (numbers, separated by commas) to the handler: path, name, file
// index, JobId, attributes, delta sequence and, with `use_md5`, digest; the oldest job first, then by file index. With
// `use_delta` every part of a file saved as deltas comes. Rows arrive while the query runs and the handle stays locked
// until the last one: a slow reader uses the job's second handle (db_open_batch_connexion).
bool db_get_file_list(JCR* jcr, B_DB* db, const char* jobids, bool use_md5, bool use_delta, DB_RESULT_HANDLER* handler,
                      void* ctx);

// Hands the name of every file that the jobs knew to the handler, in the same columns, but without attributes.
bool db_get_file_names(B_DB* db, const char* jobids, DB_RESULT_HANDLER* handler, void* ctx);

// Reads the row of a file by its full name. `jr` says by its level which one: 'd' the newest backup of jr->ClientId,
// 'O' the one with jr->FileIndex of fdbr->JobId, any other level or no `jr` the one of fdbr->JobId.
bool db_get_file_attributes_record(JCR* jcr, B_DB* db, const char* fname, JOB_DBR* jr, FILE_DBR* fdbr);

// Sets a file's digest. FileId 0: the job's file that was given last.
bool db_add_digest_to_file_record(JCR* jcr, B_DB* db, uint64 FileId, const char* digest, int type);

// Notes that the verify job `JobId` has seen the file.
bool db_mark_file_record(JCR* jcr, B_DB* db, uint64 FileId, JobId_t JobId);
