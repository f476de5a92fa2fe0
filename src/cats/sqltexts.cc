// The statements that depend on the kind of database.
#include "cats/sqltexts.h"

namespace {

// Most texts suit every kind.
constexpr SqlByKind all(const char* text) {
    // The same pointer fills all three slots, so an index by kind works without asking whether the
    // texts differ.
    return {{text, text, text}};
}

// Most others are for MySQL and SQLite3 alike.
constexpr SqlByKind but_postgresql(const char* text, const char* postgresql) {
    // The second argument lands in slot 1, the place of PostgreSQL in the order of SqlByKind, and
    // the first fills slots 0 and 2. Swapped arguments would still compile and give every kind the
    // wrong dialect.
    return {{text, postgresql, text}};
}

} // namespace

// Which version of a file is the newest: jobs of one second have the same JobTDate, so their JobId decides. Both stand
// in one number, which a MAX can find and which leads straight to the job's row of the file.
// What a job took over from a base job has its time, and leads to the base job's row.

const SqlByKind select_recent_version_with_basejob = but_postgresql(
    "SELECT FileId, File.JobId AS JobId, FileIndex, File.PathId AS PathId, File.FilenameId AS FilenameId, LStat, MD5, "
    "File.DeltaSeq AS DeltaSeq, T1.Newest >> 32 AS JobTDate FROM ( SELECT MAX(JobTDate << 32 | JobId) AS Newest, "
    "PathId, FilenameId FROM ( SELECT JobTDate, Job.JobId AS JobId, PathId, FilenameId FROM File JOIN Job USING "
    "(JobId) WHERE File.JobId IN (%s) UNION ALL SELECT JobTDate, File.JobId AS JobId, PathId, FilenameId FROM "
    "BaseFiles "
    "JOIN File USING (FileId) JOIN Job ON (BaseFiles.JobId = Job.JobId) WHERE BaseFiles.JobId IN (%s) ) AS tmp GROUP "
    "BY "
    "PathId, FilenameId ) AS T1 JOIN File ON (File.JobId = (T1.Newest & 4294967295) AND File.PathId = T1.PathId AND "
    "File.FilenameId = T1.FilenameId)",
    "SELECT DISTINCT ON (FilenameId, PathId) JobTDate, T.JobId, FileId, FileIndex, PathId, FilenameId, LStat, MD5, "
    "DeltaSeq FROM (SELECT JobId AS Holder, FileId, JobId, PathId, FilenameId, FileIndex, LStat, MD5, DeltaSeq FROM "
    "File WHERE JobId IN (%s) UNION ALL SELECT BaseFiles.JobId, File.FileId, File.JobId, PathId, FilenameId, "
    "File.FileIndex, LStat, MD5, DeltaSeq FROM BaseFiles JOIN File USING (FileId) WHERE BaseFiles.JobId IN (%s)) AS T "
    "JOIN Job ON (Job.JobId = Holder) ORDER BY FilenameId, PathId, JobTDate DESC, T.JobId DESC");

// DeltaSeq is part of the grouping here, so a file saved with sequences 0, 1 and 2 in jobs 4, 5
// and 6 gives three rows, not just that of job 6. The join back to File has to compare DeltaSeq
// too, or a group could pick up a row of another sequence from the same job.
const SqlByKind select_recent_version_with_basejob_and_delta = but_postgresql(
    "SELECT FileId, File.JobId AS JobId, FileIndex, File.PathId AS PathId, File.FilenameId AS FilenameId, LStat, MD5, "
    "File.DeltaSeq AS DeltaSeq, T1.Newest >> 32 AS JobTDate FROM ( SELECT MAX(JobTDate << 32 | JobId) AS Newest, "
    "PathId, FilenameId, DeltaSeq FROM ( SELECT JobTDate, Job.JobId AS JobId, PathId, FilenameId, DeltaSeq FROM File "
    "JOIN Job USING (JobId) WHERE File.JobId IN (%s) UNION ALL SELECT JobTDate, File.JobId AS JobId, PathId, "
    "FilenameId, DeltaSeq FROM BaseFiles JOIN File USING (FileId) JOIN Job ON (BaseFiles.JobId = Job.JobId) WHERE "
    "BaseFiles.JobId IN (%s) ) AS tmp GROUP BY PathId, FilenameId, DeltaSeq ) AS T1 JOIN File ON (File.JobId = "
    "(T1.Newest & 4294967295) AND File.PathId = T1.PathId AND File.FilenameId = T1.FilenameId AND File.DeltaSeq = "
    "T1.DeltaSeq)",
    "SELECT DISTINCT ON (FilenameId, PathId, DeltaSeq) JobTDate, T.JobId, FileId, FileIndex, PathId, FilenameId, "
    "LStat, MD5, DeltaSeq FROM (SELECT JobId AS Holder, FileId, JobId, PathId, FilenameId, FileIndex, LStat, MD5, "
    "DeltaSeq FROM File WHERE JobId IN (%s) UNION ALL SELECT BaseFiles.JobId, File.FileId, File.JobId, PathId, "
    "FilenameId, File.FileIndex, LStat, MD5, DeltaSeq FROM BaseFiles JOIN File USING (FileId) WHERE BaseFiles.JobId IN "
    "(%s)) AS T JOIN Job ON (Job.JobId = Holder) ORDER BY FilenameId, PathId, DeltaSeq, JobTDate DESC, T.JobId DESC");

// For JobTDate 5 and JobId 7 the packed number is 5 * 4294967296 + 7 = 21474836487: shifted right
// by 32 it gives 5 again, and masked with 4294967295 it gives 7. PostgreSQL needs no packing, as
// DISTINCT ON keeps the first row of each group; for that its ORDER BY must begin with the same
// two columns. The job list goes in once here, not twice. Rows with FileIndex 0 aren't filtered
// out.
const SqlByKind select_recent_version = but_postgresql(
    "SELECT File.JobId AS JobId, FileId, FileIndex, File.PathId AS PathId, File.FilenameId AS FilenameId, LStat, MD5, "
    "T1.Newest >> 32 AS JobTDate FROM ( SELECT MAX(JobTDate << 32 | Job.JobId) AS Newest, PathId, FilenameId FROM File "
    "JOIN Job USING (JobId) WHERE File.JobId IN (%s) GROUP BY PathId, FilenameId ) AS T1 JOIN File ON (File.JobId = "
    "(T1.Newest & 4294967295) AND File.PathId = T1.PathId AND File.FilenameId = T1.FilenameId)",
    "SELECT DISTINCT ON (FilenameId, PathId) JobTDate, JobId, FileId, FileIndex, PathId, FilenameId, LStat, MD5 "
    "FROM File JOIN Job USING (JobId) WHERE JobId IN (%s) ORDER BY FilenameId, PathId, JobTDate DESC, JobId DESC");

// MySQL can't index a whole BLOB, so a stored column holds the SHA1 of path and name: 40 hex
// digits, which UNHEX turns into the 20 bytes of the column. The server computes it, so an INSERT
// names only Path and Name. 'ab' with 'c' and 'a' with 'bc' give the same digest, so an equal
// Digest alone doesn't prove that both texts are equal.
const SqlByKind create_temp_basefile = {{
    "CREATE TEMPORARY TABLE basefile%lld (Path BLOB NOT NULL,Name BLOB NOT NULL,Digest BINARY(20) AS "
    "(UNHEX(SHA1(CONCAT(Path,Name)))) PERSISTENT,INDEX (Digest))",
    "CREATE TEMPORARY TABLE basefile%lld (Path TEXT, Name TEXT)",
    "CREATE TEMPORARY TABLE basefile%lld (Path TEXT, Name TEXT)",
}};

// The number comes first, then a complete SELECT whose own placeholders are already filled in. It
// has to supply FilenameId, PathId, FileIndex, JobId, LStat, FileId and MD5, as
// select_recent_version_with_basejob does. FileIndex is tested out here, after the newest version
// has been chosen: tested inside, an older version would take the place of a newest one with
// FileIndex 0.
const SqlByKind create_temp_new_basefile = all(
    "CREATE TEMPORARY TABLE new_basefile%lld AS SELECT Path.Path AS Path, Filename.Name AS Name, Temp.FileIndex AS "
    "FileIndex,Temp.JobId AS JobId, Temp.LStat AS LStat, Temp.FileId AS FileId, Temp.MD5 AS MD5 FROM ( %s ) AS Temp "
    "JOIN Filename ON (Filename.FilenameId = Temp.FilenameId) JOIN Path ON (Path.PathId = Temp.PathId) WHERE "
    "Temp.FileIndex > 0");

// PostgreSQL has neither UNSIGNED nor TINYINT, hence its own column types. The table's name is
// fixed, so on one connection drop_deltabs has to run before this can succeed again.
// create_delindex relies on the JobId column.
const SqlByKind create_deltabs = {{
    "CREATE TEMPORARY TABLE DelCandidates (JobId INTEGER UNSIGNED NOT NULL, PurgedFiles TINYINT, FileSetId INTEGER "
    "UNSIGNED, JobFiles INTEGER UNSIGNED, JobStatus BINARY(1))",
    "CREATE TEMPORARY TABLE DelCandidates (JobId INTEGER NOT NULL, PurgedFiles SMALLINT, FileSetId INTEGER, "
    "JobFiles INTEGER, JobStatus char(1))",
    "CREATE TEMPORARY TABLE DelCandidates (JobId INTEGER UNSIGNED NOT NULL, PurgedFiles TINYINT, FileSetId INTEGER "
    "UNSIGNED, JobFiles INTEGER UNSIGNED, JobStatus CHAR)",
}};

// Takes the type letter, then the list twice. The first condition finds copies of the listed jobs
// themselves, the second finds copies that share their original with a listed backup. If jobs 20
// and 25 both have PriorJobId 10, they form one group and MIN keeps 20.
const SqlByKind uap_upgrade_copies_oldest_job = all(
    "CREATE TEMPORARY TABLE cpy_tmp AS SELECT MIN(JobId) AS JobId FROM Job WHERE Type='%c' AND JobStatus IN ('T','W') "
    "AND ( PriorJobId IN (%s) "
    "OR  PriorJobId IN ( SELECT PriorJobId FROM Job WHERE JobId IN (%s)  AND Type='B' ) ) GROUP BY PriorJobId ");

// MySQL gets CONCAT because it reads || as a logical OR by default. Neither JobStatus nor Type is
// a condition, so failed jobs show up too, with their status in the row. The limit counts files,
// not jobs: a job that holds the name in three folders uses up three of the 20 rows.
const SqlByKind uar_file = {{
    "SELECT Job.JobId as JobId,CONCAT(Path.Path,Filename.Name) as Name, StartTime,Type as "
    "JobType,JobStatus,JobFiles,JobBytes FROM Client,Job,File,Filename,Path WHERE Client.Name='%s' AND "
    "Client.ClientId=Job.ClientId AND Job.JobId=File.JobId AND File.FileIndex > 0 AND Path.PathId=File.PathId AND "
    "Filename.FilenameId=File.FilenameId AND Filename.Name='%s' ORDER BY StartTime DESC LIMIT 20",
    "SELECT Job.JobId as JobId,Path.Path||Filename.Name as Name, StartTime,Type as "
    "JobType,JobStatus,JobFiles,JobBytes FROM Client,Job,File,Filename,Path WHERE Client.Name='%s' AND "
    "Client.ClientId=Job.ClientId AND Job.JobId=File.JobId AND File.FileIndex > 0 AND Path.PathId=File.PathId AND "
    "Filename.FilenameId=File.FilenameId AND Filename.Name='%s' ORDER BY StartTime DESC LIMIT 20",
    "SELECT Job.JobId as JobId,Path.Path||Filename.Name as Name, StartTime,Type as "
    "JobType,JobStatus,JobFiles,JobBytes FROM Client,Job,File,Filename,Path WHERE Client.Name='%s' AND "
    "Client.ClientId=Job.ClientId AND Job.JobId=File.JobId AND File.FileIndex > 0 AND Path.PathId=File.PathId AND "
    "Filename.FilenameId=File.FilenameId AND Filename.Name='%s' ORDER BY StartTime DESC LIMIT 20",
}};

// Takes the job list, the path and the client's name, in that order. The path is compared as a
// whole, so files in subfolders don't match.
const SqlByKind uar_jobid_fileindex_from_dir = but_postgresql(
    "SELECT Job.JobId,File.FileIndex FROM Job,File,Path,Filename,Client WHERE Job.JobId IN (%s) AND "
    "Job.JobId=File.JobId AND Path.Path='%s' AND Client.Name='%s' AND Job.ClientId=Client.ClientId AND "
    "Path.PathId=File.Pathid AND Filename.FilenameId=File.FilenameId GROUP BY Job.JobId, File.FileIndex ",
    "SELECT Job.JobId,File.FileIndex FROM Job,File,Path,Filename,Client WHERE Job.JobId IN (%s) AND "
    "Job.JobId=File.JobId AND Path.Path='%s' AND Client.Name='%s' AND Job.ClientId=Client.ClientId AND "
    "Path.PathId=File.Pathid AND Filename.FilenameId=File.FilenameId");

// IS NULL yields false for written volumes and true for the others, and false sorts first.
// PostgreSQL would otherwise put the nulls at the top of a descending order. MediaId settles ties,
// so the order is the same each time.
const SqlByKind sql_media_order_most_recently_written = all("ORDER BY LastWritten IS NULL,LastWritten DESC,MediaId");

// The MySQL answer has two columns, the variable's name and then its value; the other two have the
// value alone in their first column. SQLite3 has no server to ask, so its answer is a constant 0.
const SqlByKind sql_get_max_connections = {{
    "SHOW VARIABLES LIKE 'max_connections'",
    "SHOW max_connections",
    "SELECT 0",
}};

// The test of FileIndex stands outside the choice of the newest version. If job 5 has a file with
// FileIndex 3 and the newer job 9 has it with 0, job 9 wins and is then dropped, so the file is
// absent; a test inside would bring back job 5. The result is an ordinary table, which outlives
// the connection until somebody drops it.
const SqlByKind sql_bvfs_select = but_postgresql(
    "CREATE TABLE %s AS SELECT File.JobId, File.FileIndex, File.FileId FROM ( SELECT MAX(JobTDate << 32 | JobId) AS "
    "Newest, PathId, FilenameId FROM btemp%s GROUP BY PathId, FilenameId ) AS T1 JOIN File ON (File.JobId = (T1.Newest "
    "& 4294967295) AND File.PathId = T1.PathId AND File.FilenameId = T1.FilenameId) WHERE File.FileIndex > 0",
    "CREATE TABLE %s AS SELECT JobId, FileIndex, FileId FROM ( SELECT DISTINCT ON (PathId, FilenameId) JobId, "
    "FileIndex, FileId FROM btemp%s ORDER BY PathId, FilenameId, JobTDate DESC, JobId DESC ) AS T WHERE FileIndex > 0");

// The name condition is pasted in behind another one, so it must be empty or begin with AND.
// Entries with an empty name are left out. LIMIT 100 OFFSET 200 gives the third page of 100.
const SqlByKind sql_bvfs_list_files = but_postgresql(
    "SELECT 'F', T1.PathId, T1.FilenameId, Filename.Name, File.JobId, File.LStat, File.FileId FROM ( SELECT "
    "MAX(JobTDate << 32 | JobId) AS Newest, PathId, FilenameId FROM ( SELECT JobTDate, Job.JobId AS JobId, PathId, "
    "FilenameId FROM File JOIN Job USING (JobId) WHERE File.JobId IN (%s) AND PathId = %s UNION ALL SELECT JobTDate, "
    "File.JobId AS JobId, PathId, FilenameId FROM BaseFiles JOIN File USING (FileId) JOIN Job ON (BaseFiles.JobId = "
    "Job.JobId) WHERE BaseFiles.JobId IN (%s) AND PathId = %s ) AS tmp GROUP BY PathId, FilenameId ) AS T1 JOIN File "
    "ON (File.JobId = (T1.Newest & 4294967295) AND File.PathId = T1.PathId AND File.FilenameId = T1.FilenameId) JOIN "
    "Filename ON (Filename.FilenameId = T1.FilenameId) WHERE Filename.Name != '' AND File.FileIndex > 0 %s AND "
    "(File.JobId IN ( SELECT DISTINCT BaseJobId FROM BaseFiles WHERE JobId IN (%s)) OR File.JobId IN (%s)) ORDER BY "
    "Filename.Name, File.FileId LIMIT %lld OFFSET %lld",
    "SELECT DISTINCT ON (FilenameId) 'F', PathId, FilenameId, Filename.Name, JobId, LStat, FileId FROM ( SELECT "
    "FileId, JobId, PathId, FilenameId, FileIndex, LStat FROM File WHERE JobId IN (%s) AND PathId = %s UNION ALL "
    "SELECT File.FileId, File.JobId, PathId, FilenameId, File.FileIndex, LStat FROM BaseFiles JOIN File USING "
    "(FileId) WHERE BaseFiles.JobId IN (%s) AND PathId = %s ) AS T JOIN Job USING (JobId) JOIN Filename USING "
    "(FilenameId) WHERE Filename.Name != '' AND FileIndex > 0 %s AND (JobId IN ( SELECT DISTINCT BaseJobId FROM "
    "BaseFiles WHERE JobId IN (%s)) OR JobId IN (%s)) ORDER BY FilenameId, StartTime DESC LIMIT %lld OFFSET %lld");

// If the batch holds /a/ twice and /b/ once, and Path already has /a/, DISTINCT leaves two texts
// and only /b/ is inserted. SQL_BIG_RESULT makes MySQL sort for the DISTINCT. The look-up and the
// insert depend on each other: without the lock, two connections could both find /b/ missing and
// both add it.
const SqlByKind batch_fill_path_query = {{
    "INSERT INTO Path (Path) SELECT a.Path FROM (SELECT SQL_BIG_RESULT DISTINCT Path FROM %s) AS a LEFT JOIN Path AS p "
    "ON (p.Path = a.Path) WHERE p.PathId IS NULL",
    "INSERT INTO Path (Path) SELECT a.Path FROM (SELECT DISTINCT Path FROM %s) AS a WHERE NOT EXISTS (SELECT "
    "Path FROM Path WHERE Path = a.Path)",
    "INSERT INTO Path (Path) SELECT DISTINCT Path FROM %s EXCEPT SELECT Path FROM Path",
}};

// Works like batch_fill_path_query, and neither statement reads the table that the other fills. An
// empty Name is a value like others and gets its row too. In the SQLite3 text EXCEPT drops the
// names that Filename already has.
const SqlByKind batch_fill_filename_query = {{
    "INSERT INTO Filename (Name) SELECT a.Name FROM (SELECT SQL_BIG_RESULT DISTINCT Name FROM %s) AS a LEFT JOIN "
    "Filename AS f ON (f.Name = a.Name) WHERE f.FilenameId IS NULL",
    "INSERT INTO Filename (Name) SELECT a.Name FROM (SELECT DISTINCT Name FROM %s) AS a WHERE NOT EXISTS (SELECT "
    "Name FROM Filename WHERE Name = a.Name)",
    "INSERT INTO Filename (Name) SELECT DISTINCT Name FROM %s EXCEPT SELECT Name FROM Filename",
}};

// Goes between a column and a quoted pattern. LIKE knows only the wildcards % and _ and must match
// the whole text, so a pattern written for the other two kinds finds something else there.
const SqlByKind match_query = {{
    "REGEXP",
    "~",
    "LIKE",
}};

// MAXVALUE is a reserved word in MySQL; behind the table's name and a dot it is read as a column.
const SqlByKind insert_counter_values = {{
    "INSERT INTO Counters (Counter, Counters.MinValue, Counters.MaxValue, CurrentValue, WrapCounter) VALUES "
    "('%s','%d','%d','%d','%s')",
    "INSERT INTO Counters (Counter, MinValue, MaxValue, CurrentValue, WrapCounter) VALUES ('%s','%d','%d','%d','%s')",
    "INSERT INTO Counters (Counter, MinValue, MaxValue, CurrentValue, WrapCounter) VALUES ('%s','%d','%d','%d','%s')",
}};

// The columns come in the same order for every kind, so a row can be read by position: minimum,
// maximum, current value, wrap counter.
const SqlByKind select_counter_values = {{
    "SELECT Counters.MinValue, Counters.MaxValue, CurrentValue, WrapCounter FROM Counters WHERE Counter='%s'",
    "SELECT MinValue, MaxValue, CurrentValue, WrapCounter FROM Counters WHERE Counter='%s'",
    "SELECT MinValue, MaxValue, CurrentValue, WrapCounter FROM Counters WHERE Counter='%s'",
}};

// The counter's name is the last argument here, while insert_counter_values takes it first. For a
// name that has no row the statement succeeds and changes nothing.
const SqlByKind update_counter_values = {{
    "UPDATE Counters SET Counters.MinValue=%d, Counters.MaxValue=%d, CurrentValue=%d, WrapCounter='%s'WHERE "
    "Counter='%s'",
    "UPDATE Counters SET MinValue=%d, MaxValue=%d, CurrentValue=%d, WrapCounter='%s'WHERE Counter='%s'",
    "UPDATE Counters SET MinValue=%d, MaxValue=%d, CurrentValue=%d, WrapCounter='%s'WHERE Counter='%s'",
}};

// A volume last written at second 1000000 with a retention of 86400 is listed from second 1086401
// on, as the comparison is strict. Where LastWritten is null the comparison is null as well, and
// the volume stays out. The further condition follows a finished WHERE, so it needs its own
// leading AND, or may be empty.
const SqlByKind expired_volumes = but_postgresql(
    "SELECT Media.VolumeName  AS volumename, Media.LastWritten AS lastwritten  FROM  Media  WHERE VolStatus IN "
    "('Full', 'Used')  AND UNIX_TIMESTAMP(Media.LastWritten) + Media.VolRetention < UNIX_TIMESTAMP()  %s ",
    "SELECT Media.VolumeName  AS volumename, Media.LastWritten AS lastwritten  FROM  Media  WHERE VolStatus IN "
    "('Full', 'Used')  AND Media.LastWritten + Media.VolRetention * interval '1 second' < NOW()  %s ");
