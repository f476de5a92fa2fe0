// The statements that several files share, or that differ between kinds of databases. They are formats: "%s" takes a
// text or a list of ids, and a name between single quotes comes escaped.
//
// Nothing here runs get_restore_objects, uar_count_files, uar_jobid_fileindex, uar_jobids_fileindex and
// uar_jobid_fileindex_from_dir; tests keep them right for the tables as they are.
#pragma once

// --- One text for every kind of database ----------------------------------------------------------------------------

// Restore objects of the jobs (list) of one type (%d).
inline constexpr char get_restore_objects[] =
    "SELECT "
    "JobId,ObjectLength,ObjectFullLength,ObjectIndex,ObjectType,ObjectCompression,FileIndex,ObjectName,RestoreObject,"
    "PluginName "
    "FROM RestoreObject WHERE JobId IN (%s) AND ObjectType = %d ORDER BY ObjectIndex ASC";

// Jobs that never began, and jobs that the last director left running, have failed. The director's start doesn't run these:
// its own statements (director/config/conf_catalog.cc) also know of start times that haven't come yet.
inline constexpr char cleanup_created_job[] =
    "UPDATE Job SET JobStatus='f', StartTime=SchedTime, EndTime=SchedTime WHERE JobStatus = 'C'";
inline constexpr char cleanup_running_job[] = "UPDATE Job SET JobStatus='f', EndTime=StartTime WHERE JobStatus = 'R'";

// Copies finished jobs that are old enough (a condition) into the history.
inline constexpr char fill_jobhisto[] =
    "INSERT INTO JobHisto (JobId, Job, Name, Type, Level, ClientId, JobStatus, SchedTime, StartTime, EndTime, "
    "RealEndTime, JobTDate, VolSessionId, VolSessionTime, JobFiles, JobBytes, ReadBytes, JobErrors, "
    "JobMissingFiles, PoolId, FileSetId, PriorJobId, PurgedFiles, HasBase, Reviewed, Comment ) SELECT JobId, Job, "
    "Name, Type, Level, ClientId, JobStatus, SchedTime, StartTime, EndTime, RealEndTime, JobTDate, VolSessionId, "
    "VolSessionTime, JobFiles, JobBytes, ReadBytes, JobErrors, JobMissingFiles, PoolId, FileSetId, PriorJobId, "
    "PurgedFiles, HasBase, Reviewed, Comment FROM Job WHERE JobStatus IN ('T','W','f','A','E') AND NOT EXISTS "
    "(SELECT JobHisto.JobId FROM JobHisto WHERE JobHisto.Jobid=Job.JobId) AND %s";

// One pool by its id.
inline constexpr char list_pool[] = "SELECT * FROM Pool WHERE PoolId=%s";

// Successful backups of a client and file set with their volumes, oldest first.
inline constexpr char client_backups[] =
    "SELECT DISTINCT Job.JobId,Client.Name as "
    "Client,Level,StartTime,JobFiles,JobBytes,VolumeName,MediaType,FileSet,Media.Enabled as Enabled FROM "
    "Client,Job,JobMedia,Media,FileSet WHERE Client.Name='%s' AND FileSet='%s' AND Client.ClientId=Job.ClientId AND "
    "JobStatus IN ('T','W') AND Type='B' AND JobMedia.JobId=Job.JobId AND JobMedia.MediaId=Media.MediaId AND "
    "Job.FileSetId=FileSet.FileSetId ORDER BY Job.StartTime";

// Order of volumes: the one written longest ago first. The last record of what lies there tells: jobs may run for days, and the
// clock may have been ahead.
inline constexpr char oldest_volume_first[] =
    "ORDER BY (SELECT MAX(JobMediaId) FROM JobMedia WHERE JobMedia.MediaId=Media.MediaId),LastWritten,MediaId";

// Jobs on a volume (MediaId) that are old enough (a condition), or others (nothing, or " OR ...").
inline constexpr char sel_JobMedia[] =
    "SELECT DISTINCT JobId FROM JobMedia JOIN Job USING (JobId) WHERE MediaId=%u AND (%s%s)";

// Backups of files that have failed or that no Full stands under any more, where there is a Full: this job (JobId), or one that
// has data. One that runs is newer than all that ended in the second in which it began.
inline constexpr char sel_worthless[] =
    "SELECT JobId FROM Job JOIN FileSet USING (FileSetId) JOIN (SELECT ClientId,FileSet,MIN(JobTDate+(JobStatus='R')) "
    "AS Since FROM Job JOIN FileSet USING (FileSetId) WHERE Type='B' AND Level='F' AND (JobId=%u OR (JobStatus IN "
    "('T','W') AND (JobFiles>0 OR HasBase=1)) OR (JobStatus='R' AND (SELECT MAX(LastIndex) FROM JobMedia WHERE "
    "JobMedia.JobId=Job.JobId)>0)) GROUP BY ClientId,FileSet) AS Full USING (ClientId,FileSet) WHERE Type='B' AND "
    "AgentType='F' AND Level IN ('F','D','I') AND (JobTDate<Since OR JobStatus IN ('f','A','E'))";

// Index of the prune candidates.
inline constexpr char create_delindex[] = "CREATE INDEX DelInx1 ON DelCandidates (JobId)";

// Number of files of a job.
inline constexpr char uar_count_files[] = "SELECT JobFiles FROM Job WHERE JobId=%s";

// The last 20 successful backups.
inline constexpr char uar_list_jobs[] =
    "SELECT JobId,Client.Name as Client,StartTime,Level as JobLevel,JobFiles,JobBytes FROM Client,Job WHERE "
    "Client.ClientId=Job.ClientId AND JobStatus IN ('T','W') AND Type='B' ORDER BY StartTime DESC LIMIT 20";

// The jobs of a list with their volumes, oldest first.
inline constexpr char uar_print_jobs[] =
    "SELECT DISTINCT JobId,Level,JobFiles,JobBytes,StartTime,VolumeName FROM Job LEFT JOIN JobMedia USING (JobId) LEFT "
    "JOIN Media USING (MediaId) WHERE JobId IN (%s) ORDER BY StartTime,JobId";

// Names of the file sets that a client (its id twice) was backed up with.
inline constexpr char uar_sel_fileset[] =
    "SELECT DISTINCT FileSet.FileSet FROM Job,Client,FileSet WHERE Job.FileSetId=FileSet.FileSetId AND "
    "Job.ClientId=%s AND Client.ClientId=%s ORDER BY FileSet.FileSet";

// The newest id of each of them.
inline constexpr char uar_sel_filesetid[] =
    "SELECT MAX(FileSet.FileSetId) FROM FileSet JOIN Job USING (FileSetId) WHERE Job.ClientId=%s GROUP BY FileSet";

// The newest backup before a time that holds a path and name of a client.
inline constexpr char uar_jobid_fileindex[] =
    "SELECT Job.JobId,File.FileIndex FROM Job,File,Path,Filename,Client WHERE Job.JobId=File.JobId AND "
    "Job.StartTime<='%s' AND Path.Path='%s' AND Filename.Name='%s' AND Client.Name='%s' AND "
    "Job.ClientId=Client.ClientId AND Path.PathId=File.PathId AND Filename.FilenameId=File.FilenameId AND JobStatus "
    "IN ('T','W') AND Type IN ('B','C') ORDER BY Job.StartTime DESC LIMIT 1";

// The same among the jobs of a list.
inline constexpr char uar_jobids_fileindex[] =
    "SELECT Job.JobId,File.FileIndex FROM Job,File,Path,Filename,Client WHERE Job.JobId IN (%s) AND "
    "Job.JobId=File.JobId AND Job.StartTime<='%s' AND Path.Path='%s' AND Filename.Name='%s' AND Client.Name='%s' "
    "AND Job.ClientId=Client.ClientId AND Path.PathId=File.PathId AND Filename.FilenameId=File.FilenameId ORDER BY "
    "Job.StartTime DESC LIMIT 1";

// Every saved version of some files of a client: what names them ("Path.Path='%s' AND Filename.Name='%s'", or the path
// alone), the client, which jobs ("Job.JobId IN (...)"), and a time; then a list of base jobs and the same four again: what
// these jobs took over from them counts as theirs. File by file, the newest first, in the order of the jobs that
// client_state.h tells; a copy has the place of its original, which goes first. Of several file sets the one goes first
// whose last job with the file began last: a long job ends behind short ones that have seen a newer version. The last column
// is the job that the version belongs to. BaseFiles comes behind the brackets: a server that doesn't know yet how much is in it
// would read all that the jobs took over.
inline constexpr char uar_file_versions[] =
    "SELECT File.FilenameId,File.JobId,File.FileIndex,File.DeltaSeq,File.LStat,FileSet.FileSet,Job.JobId FROM (SELECT "
    "Version.FileId,Job.JobId AS Holder FROM Path JOIN File AS Version USING (PathId) JOIN Filename USING (FilenameId) "
    "JOIN Job USING (JobId) JOIN Client USING (ClientId) WHERE %s AND Client.Name='%s' AND %s AND Job.StartTime<='%s' "
    "UNION ALL SELECT Version.FileId,Job.JobId FROM (Path JOIN File AS Version USING (PathId) JOIN Filename USING "
    "(FilenameId) JOIN Job ON (Job.HasBase=1) JOIN Client USING (ClientId)) STRAIGHT_JOIN BaseFiles ON "
    "(BaseFiles.JobId=Job.JobId AND BaseFiles.BaseJobId=Version.JobId AND BaseFiles.FileIndex=Version.FileIndex AND "
    "BaseFiles.FileId=Version.FileId) WHERE Version.JobId IN (%s) AND %s AND Client.Name='%s' AND %s AND "
    "Job.StartTime<='%s') AS Known "
    "STRAIGHT_JOIN File USING (FileId) STRAIGHT_JOIN Job ON (Job.JobId=Known.Holder) LEFT JOIN FileSet ON "
    "(FileSet.FileSetId=Job.FileSetId) ORDER BY File.FilenameId,FIRST_VALUE(Job.StartTime) OVER (PARTITION "
    "BY File.FilenameId,FileSet.FileSet ORDER BY Job.JobTDate DESC,Job.JobId DESC) DESC,FileSet.FileSet,Job.JobTDate "
    "DESC,Job.Type,Job.JobId DESC,File.FileIndex "
    "DESC";

// Every row of a restore list (table name).
inline constexpr char uar_jobid_fileindex_from_table[] = "SELECT JobId,FileIndex FROM %s ORDER BY JobId, FileIndex ASC";

// Run one by one they drop the tables of the prune candidates; a null ends them.
inline constexpr const char* drop_deltabs[] = {"DROP TABLE DelCandidates", nullptr};

// --- One text for each kind: NAME[db_get_type_index(db)], as a runtime_format ---------------------------------------

// In the order of B_DB::type_index: MySQL, PostgreSQL, SQLite3. Only the first has a driver.
struct SqlByKind {
    const char* text[3];
    constexpr const char* operator[](int type_index) const { return text[type_index]; }
};

// The newest version of every file of the jobs (the list twice), with what base jobs supply.
extern const SqlByKind select_recent_version_with_basejob;

// The same, one version for each delta sequence.
extern const SqlByKind select_recent_version_with_basejob_and_delta;

// The newest version of every file of the jobs.
extern const SqlByKind select_recent_version;

// Makes the temporary tables of a job (JobId) with base jobs; the second around a file-version query.
extern const SqlByKind create_temp_basefile;
extern const SqlByKind create_temp_new_basefile;

// Makes the table of the prune candidates.
extern const SqlByKind create_deltabs;

// Makes cpy_tmp with the oldest good copy (type letter) of each backup of the jobs (the list twice).
extern const SqlByKind uap_upgrade_copies_oldest_job;

// The 20 newest saved versions of a file name of a client.
extern const SqlByKind uar_file;

// Every file of a folder of a client within a list of jobs.
extern const SqlByKind uar_jobid_fileindex_from_dir;

// Order of volumes: the last written first, those never written last.
extern const SqlByKind sql_media_order_most_recently_written;

// The server's limit of connections.
extern const SqlByKind sql_get_max_connections;

// Makes the table named first with the newest version of each file among those in btemp + suffix.
extern const SqlByKind sql_bvfs_select;

// One page of the newest files of a folder: jobs, PathId, jobs, PathId, name condition, jobs, jobs, limit, offset.
extern const SqlByKind sql_bvfs_list_files;

// The bulk move of files: the rows that Path and Filename lack for a table of the batch. Run under the names lock
// (cats/file_writer.h). Sorted, the texts are found to be the same several times as fast, and go into the indexes in
// their order.
extern const SqlByKind batch_fill_path_query;
extern const SqlByKind batch_fill_filename_query;

// The operator for regular expressions.
extern const SqlByKind match_query;

// Counters: make, read, rewrite.
extern const SqlByKind insert_counter_values;
extern const SqlByKind select_counter_values;
extern const SqlByKind update_counter_values;

// Full or used volumes whose retention has run out, with a further condition.
extern const SqlByKind expired_volumes;
