# The queries that the console's "query" command offers. Add your own: how they are written stands in the first lines of
# src/director/console/reports/query.cc. Answers are put into the SQL as plain values.
#
:List up to 20 places where a File is saved regardless of the directory
*Enter Filename (no path):
SELECT DISTINCT Job.JobId AS JobId, Client.Name AS Client, Path.Path, Filename.Name AS Filename, StartTime, Level,
  JobFiles, JobBytes
 FROM Client, Job, File, Filename, Path
 WHERE Client.ClientId=Job.ClientId AND JobStatus IN ('T','W') AND Job.JobId=File.JobId AND File.FileIndex>0
  AND Path.PathId=File.PathId AND Filename.FilenameId=File.FilenameId AND Filename.Name='%1'
 ORDER BY Job.StartTime DESC LIMIT 20;
:List where the most recent copies of a file are saved
*Enter path with trailing slash:
*Enter filename:
*Enter Client name:
SELECT DISTINCT Job.JobId, StartTime AS JobStartTime, VolumeName, Client.Name AS ClientName
 FROM Job, File, Path, Filename, Media, JobMedia, Client
 WHERE File.JobId=Job.JobId AND File.PathId=Path.PathId AND File.FilenameId=Filename.FilenameId AND Path.Path='%1'
  AND Filename.Name='%2' AND Client.Name='%3' AND Job.JobId=JobMedia.JobId AND JobMedia.MediaId=Media.MediaId
  AND Client.ClientId=Job.ClientId AND File.FileIndex BETWEEN JobMedia.FirstIndex AND JobMedia.LastIndex
 ORDER BY Job.StartTime DESC LIMIT 5;
:List last 20 Full Backups for a Client
*Enter Client name:
SELECT DISTINCT Job.JobId, Client.Name AS Client, StartTime, JobFiles, JobBytes, VolumeName
 FROM Client, Job, JobMedia, Media
 WHERE Client.Name='%1' AND Client.ClientId=Job.ClientId AND Level='F' AND JobStatus IN ('T','W') AND Type='B'
  AND JobMedia.JobId=Job.JobId AND JobMedia.MediaId=Media.MediaId
 ORDER BY Job.StartTime DESC LIMIT 20;
:List all backups for a Client after a specified time
*Enter Client Name:
*Enter time in YYYY-MM-DD HH:MM:SS format:
SELECT DISTINCT Job.JobId, Client.Name AS Client, Level, StartTime, JobFiles, JobBytes, VolumeName
 FROM Client, Job, JobMedia, Media
 WHERE Client.Name='%1' AND Client.ClientId=Job.ClientId AND JobStatus IN ('T','W') AND Type='B'
  AND JobMedia.JobId=Job.JobId AND JobMedia.MediaId=Media.MediaId AND Job.StartTime >= '%2'
 ORDER BY Job.StartTime;
:List Volumes that a Job has used
*Enter JobId:
SELECT DISTINCT Job.JobId, VolumeName, MediaType, Pool.Name AS Pool
 FROM Job JOIN JobMedia USING (JobId) JOIN Media USING (MediaId) JOIN Pool ON (Pool.PoolId=Media.PoolId)
 WHERE Job.JobId='%1';
:List Jobs stored on a Volume
*Enter Volume name:
SELECT DISTINCT Job.JobId, Job.Name, Job.StartTime, Job.Type, Job.Level, Job.JobFiles, Job.JobBytes, Job.JobStatus
 FROM Media JOIN JobMedia USING (MediaId) JOIN Job USING (JobId)
 WHERE Media.VolumeName='%1'
 ORDER BY Job.StartTime;
:List Volumes likely to need replacement from age or errors
SELECT VolumeName, VolMounts, VolErrors, VolWrites, VolStatus
 FROM Media
 WHERE VolErrors > 0 OR VolStatus='Error' OR VolMounts > 50
 ORDER BY VolStatus, VolErrors DESC, VolMounts DESC;
:Show all details of a Volume
*Enter Volume name:
!SELECT * FROM Media WHERE VolumeName='%1';
