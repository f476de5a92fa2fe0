-- The tables of the catalog, for MariaDB 10.11 or later. scripts/create-catalog runs this in a new database.
--
-- Names, paths and codes are binary: every byte is kept, and "a" is not "A". Times are DATETIME in the director's local time,
-- NULL while unset. Many statements join tables without naming the table of each column: before a column is added to Job,
-- JobMedia, Media, File, FileSet, Client or Pool, all statements must be tried again.
--
-- Settings of the server: innodb_flush_log_at_trx_commit=2 (or each volume and file report waits for the disk),
-- max_allowed_packet=64M, innodb_buffer_pool_size as large as the indexes of File, the director's time zone, and sql_mode as it
-- comes; a binary log in row or mixed form. With batch insert, max_connections above the director's number of concurrent jobs.

-- --- Files -----------------------------------------------------------------------------------------------------------
-- File is the large table: at 100 million rows about 15 GB, and some 3 GB for each of its indexes.
--   FileJob    the newest versions of files, one folder of a job, one file of a job
--   FileOrder  a job's files in the order in which they were saved, read while they are sent
--   FileName   every version of a name
-- Path and Filename have no unique key, because a long text can't carry one whole; the director makes each row once.

CREATE TABLE Path (
  PathId      INT UNSIGNED NOT NULL AUTO_INCREMENT,
  Path        BLOB NOT NULL,
  PRIMARY KEY (PathId),
  KEY PathText (Path(700))
) ENGINE=InnoDB ROW_FORMAT=DYNAMIC;

CREATE TABLE Filename (
  FilenameId  INT UNSIGNED NOT NULL AUTO_INCREMENT,
  Name        BLOB NOT NULL,
  PRIMARY KEY (FilenameId),
  KEY NameText (Name(255))
) ENGINE=InnoDB ROW_FORMAT=DYNAMIC;

CREATE TABLE File (
  FileId      BIGINT UNSIGNED NOT NULL AUTO_INCREMENT,
  FileIndex   INT UNSIGNED NOT NULL DEFAULT 0,
  JobId       INT UNSIGNED NOT NULL,
  PathId      INT UNSIGNED NOT NULL,
  FilenameId  INT UNSIGNED NOT NULL,
  DeltaSeq    INT UNSIGNED NOT NULL DEFAULT 0,
  MarkId      INT UNSIGNED NOT NULL DEFAULT 0,
  LStat       VARBINARY(255) NOT NULL,
  MD5         VARBINARY(88) NOT NULL DEFAULT '0',
  PRIMARY KEY (FileId),
  KEY FileJob (JobId, PathId, FilenameId),
  KEY FileOrder (JobId, FileIndex),
  KEY FileName (FilenameId, PathId, JobId)
) ENGINE=InnoDB ROW_FORMAT=DYNAMIC;

CREATE TABLE BaseFiles (
  BaseId      BIGINT UNSIGNED NOT NULL AUTO_INCREMENT,
  BaseJobId   INT UNSIGNED NOT NULL,
  JobId       INT UNSIGNED NOT NULL,
  FileId      BIGINT UNSIGNED NOT NULL,
  FileIndex   INT UNSIGNED NOT NULL DEFAULT 0,
  PRIMARY KEY (BaseId),
  KEY BaseJob (JobId, BaseJobId, FileIndex)
) ENGINE=InnoDB ROW_FORMAT=DYNAMIC;

CREATE TABLE RestoreObject (
  RestoreObjectId   INT UNSIGNED NOT NULL AUTO_INCREMENT,
  ObjectName        BLOB NOT NULL,
  RestoreObject     LONGBLOB NOT NULL,
  PluginName        BLOB NOT NULL,
  ObjectLength      INT NOT NULL DEFAULT 0,
  ObjectFullLength  INT NOT NULL DEFAULT 0,
  ObjectIndex       INT NOT NULL DEFAULT 0,
  ObjectType        INT NOT NULL DEFAULT 0,
  FileIndex         INT NOT NULL DEFAULT 0,
  ObjectCompression INT NOT NULL DEFAULT 0,
  JobId             INT UNSIGNED NOT NULL,
  PRIMARY KEY (RestoreObjectId),
  KEY ObjectJob (JobId)
) ENGINE=InnoDB ROW_FORMAT=DYNAMIC;

CREATE TABLE PathHierarchy (
  PathId      INT UNSIGNED NOT NULL,
  PPathId     INT UNSIGNED NOT NULL,
  PRIMARY KEY (PathId),
  KEY HierarchyParent (PPathId)
) ENGINE=InnoDB;

CREATE TABLE PathVisibility (
  PathId      INT UNSIGNED NOT NULL,
  JobId       INT UNSIGNED NOT NULL,
  Size        BIGINT NOT NULL DEFAULT 0,
  Files       BIGINT NOT NULL DEFAULT 0,
  PRIMARY KEY (JobId, PathId),
  KEY VisibilityPath (PathId)
) ENGINE=InnoDB;

-- --- Jobs and their log ------------------------------------------------------------------------------------------------
-- bs_system_config_info is read at the end of every job. While its row "open" has the value 1, each finished job is copied
-- to bs_job_info.

CREATE TABLE Job (
  JobId           INT UNSIGNED NOT NULL AUTO_INCREMENT,
  Job             VARBINARY(127) NOT NULL,
  UserId          INT NOT NULL DEFAULT 0,
  Name            VARBINARY(127) NOT NULL,
  Type            BINARY(1) NOT NULL,
  AgentType       BINARY(1) NOT NULL DEFAULT 'F',
  Level           BINARY(1) NOT NULL,
  ClientId        INT UNSIGNED NOT NULL DEFAULT 0,
  JobStatus       BINARY(1) NOT NULL,
  SchedTime       DATETIME NULL,
  StartTime       DATETIME NULL,
  EndTime         DATETIME NULL,
  RealEndTime     DATETIME NULL,
  JobTDate        BIGINT UNSIGNED NOT NULL DEFAULT 0,
  VolSessionId    INT UNSIGNED NOT NULL DEFAULT 0,
  VolSessionTime  INT UNSIGNED NOT NULL DEFAULT 0,
  JobFiles        INT UNSIGNED NOT NULL DEFAULT 0,
  JobBytes        BIGINT UNSIGNED NOT NULL DEFAULT 0,
  ReadBytes       BIGINT UNSIGNED NOT NULL DEFAULT 0,
  JobErrors       INT UNSIGNED NOT NULL DEFAULT 0,
  JobMissingFiles INT UNSIGNED NOT NULL DEFAULT 0,
  PoolId          INT UNSIGNED NOT NULL DEFAULT 0,
  FileSetId       INT UNSIGNED NOT NULL DEFAULT 0,
  PriorJobId      INT UNSIGNED NOT NULL DEFAULT 0,
  PurgedFiles     TINYINT NOT NULL DEFAULT 0,
  HasBase         TINYINT NOT NULL DEFAULT 0,
  HasCache        TINYINT NOT NULL DEFAULT 0,
  Reviewed        TINYINT NOT NULL DEFAULT 0,
  BackupLocation  INT NOT NULL DEFAULT 0,
  Comment         BLOB NULL,
  PRIMARY KEY (JobId),
  KEY JobUnique (Job),
  KEY JobNameStart (Name, StartTime),
  KEY JobStart (StartTime),
  KEY JobClientDate (ClientId, JobTDate),
  KEY JobDate (JobTDate),
  KEY JobPrior (PriorJobId),
  KEY JobUser (UserId),
  KEY JobPool (PoolId),
  KEY JobFileSet (FileSetId),
  KEY JobBase (HasBase)
) ENGINE=InnoDB ROW_FORMAT=DYNAMIC;

CREATE TABLE JobHisto (
  JobId           INT UNSIGNED NOT NULL,
  Job             VARBINARY(127) NOT NULL,
  Name            VARBINARY(127) NOT NULL,
  Type            BINARY(1) NOT NULL,
  Level           BINARY(1) NOT NULL,
  ClientId        INT UNSIGNED NOT NULL DEFAULT 0,
  JobStatus       BINARY(1) NOT NULL,
  SchedTime       DATETIME NULL,
  StartTime       DATETIME NULL,
  EndTime         DATETIME NULL,
  RealEndTime     DATETIME NULL,
  JobTDate        BIGINT UNSIGNED NOT NULL DEFAULT 0,
  VolSessionId    INT UNSIGNED NOT NULL DEFAULT 0,
  VolSessionTime  INT UNSIGNED NOT NULL DEFAULT 0,
  JobFiles        INT UNSIGNED NOT NULL DEFAULT 0,
  JobBytes        BIGINT UNSIGNED NOT NULL DEFAULT 0,
  ReadBytes       BIGINT UNSIGNED NOT NULL DEFAULT 0,
  JobErrors       INT UNSIGNED NOT NULL DEFAULT 0,
  JobMissingFiles INT UNSIGNED NOT NULL DEFAULT 0,
  PoolId          INT UNSIGNED NOT NULL DEFAULT 0,
  FileSetId       INT UNSIGNED NOT NULL DEFAULT 0,
  PriorJobId      INT UNSIGNED NOT NULL DEFAULT 0,
  PurgedFiles     TINYINT NOT NULL DEFAULT 0,
  HasBase         TINYINT NOT NULL DEFAULT 0,
  Reviewed        TINYINT NOT NULL DEFAULT 0,
  Comment         BLOB NULL,
  PRIMARY KEY (JobId),
  KEY HistoDate (JobTDate)
) ENGINE=InnoDB ROW_FORMAT=DYNAMIC;

CREATE TABLE JobMedia (
  JobMediaId  INT UNSIGNED NOT NULL AUTO_INCREMENT,
  JobId       INT UNSIGNED NOT NULL,
  MediaId     INT UNSIGNED NOT NULL,
  FirstIndex  INT UNSIGNED NOT NULL DEFAULT 0,
  LastIndex   INT UNSIGNED NOT NULL DEFAULT 0,
  StartFile   INT UNSIGNED NOT NULL DEFAULT 0,
  EndFile     INT UNSIGNED NOT NULL DEFAULT 0,
  StartBlock  INT UNSIGNED NOT NULL DEFAULT 0,
  EndBlock    INT UNSIGNED NOT NULL DEFAULT 0,
  VolIndex    INT UNSIGNED NOT NULL DEFAULT 0,
  PRIMARY KEY (JobMediaId),
  KEY JobMediaJob (JobId, MediaId),
  KEY JobMediaVolume (MediaId, JobId)
) ENGINE=InnoDB;

CREATE TABLE Log (
  LogId       INT UNSIGNED NOT NULL AUTO_INCREMENT,
  JobId       INT UNSIGNED NOT NULL DEFAULT 0,
  Time        DATETIME NULL,
  LogText     MEDIUMBLOB NOT NULL,
  PRIMARY KEY (LogId),
  KEY LogJob (JobId)
) ENGINE=InnoDB ROW_FORMAT=DYNAMIC;

CREATE TABLE bs_system_config_info (
  param_key   VARBINARY(127) NOT NULL,
  param_value VARBINARY(255) NULL,
  PRIMARY KEY (param_key)
) ENGINE=InnoDB;

CREATE TABLE bs_job_info (
  id              BIGINT UNSIGNED NOT NULL AUTO_INCREMENT,
  job_id          INT UNSIGNED NOT NULL,
  user_id         INT NOT NULL DEFAULT 0,
  job_name        VARBINARY(127) NOT NULL,
  job_type        BINARY(1) NOT NULL,
  begin_time      DATETIME NULL,
  end_time        DATETIME NULL,
  job_total_files INT UNSIGNED NOT NULL DEFAULT 0,
  job_total_bytes BIGINT UNSIGNED NOT NULL DEFAULT 0,
  job_status      BINARY(1) NOT NULL,
  PRIMARY KEY (id),
  KEY JobInfoJob (job_id)
) ENGINE=InnoDB;

-- --- Volumes, pools, clients and file sets -------------------------------------------------------------------------------

CREATE TABLE Media (
  MediaId          INT UNSIGNED NOT NULL AUTO_INCREMENT,
  UserId           INT NOT NULL DEFAULT 0,
  VolumeName       VARBINARY(127) NOT NULL,
  Slot             INT NOT NULL DEFAULT 0,
  PoolId           INT UNSIGNED NOT NULL DEFAULT 0,
  MediaType        VARBINARY(127) NOT NULL DEFAULT '',
  MediaTypeId      INT UNSIGNED NOT NULL DEFAULT 0,
  LabelType        INT NOT NULL DEFAULT 0,
  FirstWritten     DATETIME NULL,
  LastWritten      DATETIME NULL,
  LabelDate        DATETIME NULL,
  InitialWrite     DATETIME NULL,
  VolJobs          INT UNSIGNED NOT NULL DEFAULT 0,
  VolFiles         INT UNSIGNED NOT NULL DEFAULT 0,
  VolBlocks        INT UNSIGNED NOT NULL DEFAULT 0,
  VolMounts        INT UNSIGNED NOT NULL DEFAULT 0,
  VolBytes         BIGINT UNSIGNED NOT NULL DEFAULT 0,
  VolParts         INT NOT NULL DEFAULT 0,
  VolErrors        INT UNSIGNED NOT NULL DEFAULT 0,
  VolWrites        INT UNSIGNED NOT NULL DEFAULT 0,
  VolCapacityBytes BIGINT UNSIGNED NOT NULL DEFAULT 0,
  VolStatus        VARBINARY(19) NOT NULL DEFAULT '',
  Enabled          INT NOT NULL DEFAULT 1,
  Recycle          INT NOT NULL DEFAULT 0,
  ActionOnPurge    INT NOT NULL DEFAULT 0,
  VolRetention     BIGINT UNSIGNED NOT NULL DEFAULT 0,
  VolUseDuration   BIGINT UNSIGNED NOT NULL DEFAULT 0,
  MaxVolJobs       INT UNSIGNED NOT NULL DEFAULT 0,
  MaxVolFiles      INT UNSIGNED NOT NULL DEFAULT 0,
  MaxVolBytes      BIGINT UNSIGNED NOT NULL DEFAULT 0,
  InChanger        INT NOT NULL DEFAULT 0,
  StorageId        INT UNSIGNED NOT NULL DEFAULT 0,
  DeviceId         INT UNSIGNED NOT NULL DEFAULT 0,
  MediaAddressing  INT NOT NULL DEFAULT 0,
  VolReadTime      BIGINT NOT NULL DEFAULT 0,
  VolWriteTime     BIGINT NOT NULL DEFAULT 0,
  EndFile          INT UNSIGNED NOT NULL DEFAULT 0,
  EndBlock         INT UNSIGNED NOT NULL DEFAULT 0,
  LocationId       INT UNSIGNED NOT NULL DEFAULT 0,
  RecycleCount     INT UNSIGNED NOT NULL DEFAULT 0,
  ScratchPoolId    INT UNSIGNED NOT NULL DEFAULT 0,
  RecyclePoolId    INT UNSIGNED NOT NULL DEFAULT 0,
  Barcode          VARBINARY(127) NULL,
  Comment          BLOB NULL,
  PRIMARY KEY (MediaId),
  UNIQUE KEY MediaVolume (VolumeName),
  KEY MediaSearch (PoolId, StorageId, VolStatus),
  KEY MediaSlot (StorageId, Slot),
  KEY MediaUser (UserId)
) ENGINE=InnoDB ROW_FORMAT=DYNAMIC;

CREATE TABLE Pool (
  PoolId          INT UNSIGNED NOT NULL AUTO_INCREMENT,
  Name            VARBINARY(127) NOT NULL,
  NumVols         INT UNSIGNED NOT NULL DEFAULT 0,
  MaxVols         INT UNSIGNED NOT NULL DEFAULT 0,
  UseOnce         INT NOT NULL DEFAULT 0,
  UseCatalog      INT NOT NULL DEFAULT 0,
  AcceptAnyVolume INT NOT NULL DEFAULT 0,
  VolRetention    BIGINT UNSIGNED NOT NULL DEFAULT 0,
  VolUseDuration  BIGINT UNSIGNED NOT NULL DEFAULT 0,
  MaxVolJobs      INT UNSIGNED NOT NULL DEFAULT 0,
  MaxVolFiles     INT UNSIGNED NOT NULL DEFAULT 0,
  MaxVolBytes     BIGINT UNSIGNED NOT NULL DEFAULT 0,
  AutoPrune       INT NOT NULL DEFAULT 0,
  Recycle         INT NOT NULL DEFAULT 0,
  ActionOnPurge   INT NOT NULL DEFAULT 0,
  PoolType        VARBINARY(127) NOT NULL DEFAULT '',
  LabelType       INT NOT NULL DEFAULT 0,
  LabelFormat     VARBINARY(127) NOT NULL DEFAULT '',
  Enabled         INT NOT NULL DEFAULT 1,
  ScratchPoolId   INT UNSIGNED NOT NULL DEFAULT 0,
  RecyclePoolId   INT UNSIGNED NOT NULL DEFAULT 0,
  PRIMARY KEY (PoolId),
  UNIQUE KEY PoolName (Name)
) ENGINE=InnoDB ROW_FORMAT=DYNAMIC;

CREATE TABLE Client (
  ClientId      INT UNSIGNED NOT NULL AUTO_INCREMENT,
  Name          VARBINARY(127) NOT NULL,
  Uname         VARBINARY(255) NOT NULL DEFAULT '',
  AutoPrune     INT NOT NULL DEFAULT 0,
  FileRetention BIGINT UNSIGNED NOT NULL DEFAULT 0,
  JobRetention  BIGINT UNSIGNED NOT NULL DEFAULT 0,
  PRIMARY KEY (ClientId),
  UNIQUE KEY ClientName (Name)
) ENGINE=InnoDB;

CREATE TABLE FileSet (
  FileSetId   INT UNSIGNED NOT NULL AUTO_INCREMENT,
  FileSet     VARBINARY(127) NOT NULL,
  MD5         VARBINARY(49) NOT NULL DEFAULT '',
  CreateTime  DATETIME NULL,
  PRIMARY KEY (FileSetId),
  UNIQUE KEY FileSetVersion (FileSet, MD5)
) ENGINE=InnoDB;

CREATE TABLE Storage (
  StorageId   INT UNSIGNED NOT NULL AUTO_INCREMENT,
  Name        VARBINARY(127) NOT NULL,
  AutoChanger INT NOT NULL DEFAULT 0,
  PRIMARY KEY (StorageId),
  UNIQUE KEY StorageName (Name)
) ENGINE=InnoDB;

CREATE TABLE Device (
  DeviceId    INT UNSIGNED NOT NULL AUTO_INCREMENT,
  Name        VARBINARY(127) NOT NULL,
  MediaTypeId INT UNSIGNED NOT NULL DEFAULT 0,
  StorageId   INT UNSIGNED NOT NULL DEFAULT 0,
  PRIMARY KEY (DeviceId),
  UNIQUE KEY DeviceName (Name)
) ENGINE=InnoDB;

CREATE TABLE MediaType (
  MediaTypeId INT UNSIGNED NOT NULL AUTO_INCREMENT,
  MediaType   VARBINARY(127) NOT NULL,
  ReadOnly    INT NOT NULL DEFAULT 0,
  PRIMARY KEY (MediaTypeId),
  UNIQUE KEY MediaTypeName (MediaType)
) ENGINE=InnoDB;

CREATE TABLE Location (
  LocationId  INT UNSIGNED NOT NULL AUTO_INCREMENT,
  Location    VARBINARY(127) NOT NULL,
  PRIMARY KEY (LocationId)
) ENGINE=InnoDB;

CREATE TABLE Counters (
  Counter      VARBINARY(127) NOT NULL,
  `MinValue`   INT NOT NULL DEFAULT 0,
  `MaxValue`   INT NOT NULL DEFAULT 0,
  CurrentValue INT NOT NULL DEFAULT 0,
  WrapCounter  VARBINARY(127) NOT NULL DEFAULT '',
  PRIMARY KEY (Counter)
) ENGINE=InnoDB;

-- --- Management console --------------------------------------------------------------------------------------------------
-- BackupPolicy is also read at the start of every backup. ExternValue, Wild, Regex and the rows of SysConfig are written
-- by the console alone.

CREATE TABLE UserGroup (
  UserGroupId INT NOT NULL AUTO_INCREMENT,
  Name        VARBINARY(127) NOT NULL,
  Description VARBINARY(499) NOT NULL DEFAULT '',
  PRIMARY KEY (UserGroupId),
  UNIQUE KEY UserGroupName (Name)
) ENGINE=InnoDB;

CREATE TABLE User (
  UserId        INT NOT NULL AUTO_INCREMENT,
  Name          VARBINARY(127) NOT NULL,
  UserGroupId   INT NOT NULL DEFAULT 0,
  UserGroupName VARBINARY(127) NOT NULL DEFAULT '',
  PassWord      VARBINARY(127) NOT NULL,
  Permission    VARBINARY(127) NOT NULL DEFAULT '',
  UserType      INT NOT NULL DEFAULT 0,
  Company       VARBINARY(127) NOT NULL DEFAULT '',
  PhoneNumber   VARBINARY(127) NOT NULL DEFAULT '',
  Email         VARBINARY(127) NOT NULL DEFAULT '',
  RDate         VARBINARY(127) NOT NULL DEFAULT '',
  Description   VARBINARY(499) NOT NULL DEFAULT '',
  PRIMARY KEY (UserId),
  UNIQUE KEY UserName (Name)
) ENGINE=InnoDB ROW_FORMAT=DYNAMIC;

CREATE TABLE ResClientGroup (
  ClientGroupId INT NOT NULL AUTO_INCREMENT,
  UserId        INT NOT NULL DEFAULT 0,
  Name          VARBINARY(127) NOT NULL,
  Description   VARBINARY(499) NOT NULL DEFAULT '',
  PRIMARY KEY (ClientGroupId),
  UNIQUE KEY ResClientGroupName (Name)
) ENGINE=InnoDB;

CREATE TABLE ResClient (
  ClientId               INT NOT NULL AUTO_INCREMENT,
  UserId                 INT NOT NULL DEFAULT 0,
  Name                   VARBINARY(127) NOT NULL,
  Address                VARBINARY(127) NOT NULL DEFAULT '',
  FDPort                 VARBINARY(127) NOT NULL DEFAULT '',
  Catalog                VARBINARY(127) NOT NULL DEFAULT '',
  Password               VARBINARY(127) NOT NULL DEFAULT '',
  FileRetention          INT NOT NULL DEFAULT 0,
  JobRetention           INT NOT NULL DEFAULT 0,
  AutoPrune              INT NOT NULL DEFAULT 0,
  MaximumConcurrentJobs  INT NOT NULL DEFAULT 0,
  MaximumBandwidthPerJob INT NOT NULL DEFAULT 0,
  Priority               INT NOT NULL DEFAULT 0,
  ClientGroupId          INT NOT NULL DEFAULT 0,
  ClientGroupName        VARBINARY(127) NOT NULL DEFAULT '',
  HostName               VARBINARY(127) NOT NULL DEFAULT '',
  UseHostName            INT NOT NULL DEFAULT 0,
  SystemInfo             VARBINARY(499) NOT NULL DEFAULT '',
  Online                 INT NOT NULL DEFAULT 0,
  PRIMARY KEY (ClientId),
  UNIQUE KEY ResClientName (Name)
) ENGINE=InnoDB ROW_FORMAT=DYNAMIC;

CREATE TABLE ResStorageServer (
  StorageServerId INT NOT NULL AUTO_INCREMENT,
  UserId          INT NOT NULL DEFAULT 0,
  Name            VARBINARY(127) NOT NULL,
  Address         VARBINARY(127) NOT NULL DEFAULT '',
  SDPort          VARBINARY(127) NOT NULL DEFAULT '',
  HostName        VARBINARY(127) NOT NULL DEFAULT '',
  UseHostName     INT NOT NULL DEFAULT 0,
  SystemInfo      VARBINARY(499) NOT NULL DEFAULT '',
  Online          INT NOT NULL DEFAULT 0,
  PRIMARY KEY (StorageServerId),
  UNIQUE KEY ResStorageServerName (Name)
) ENGINE=InnoDB ROW_FORMAT=DYNAMIC;

CREATE TABLE ResStorageUnit (
  StorageUnitId         INT NOT NULL AUTO_INCREMENT,
  UserId                INT NOT NULL DEFAULT 0,
  Name                  VARBINARY(127) NOT NULL,
  Address               VARBINARY(127) NOT NULL DEFAULT '',
  SDPort                VARBINARY(127) NOT NULL DEFAULT '',
  Password              VARBINARY(127) NOT NULL DEFAULT '',
  Device                BLOB NULL,
  DevPath               BLOB NULL,
  MediaType             VARBINARY(127) NOT NULL DEFAULT '',
  Autochanger           INT NOT NULL DEFAULT 0,
  MaximumConcurrentJobs INT NOT NULL DEFAULT 0,
  AllowCompression      INT NOT NULL DEFAULT 0,
  HeartbeatInterval     INT NOT NULL DEFAULT 0,
  Type                  VARBINARY(127) NOT NULL DEFAULT '',
  StorageServerId       INT NOT NULL DEFAULT 0,
  StorageServer         VARBINARY(127) NOT NULL DEFAULT '',
  Description           VARBINARY(499) NOT NULL DEFAULT '',
  PRIMARY KEY (StorageUnitId),
  UNIQUE KEY ResStorageUnitName (Name),
  KEY UnitServer (StorageServer)
) ENGINE=InnoDB ROW_FORMAT=DYNAMIC;

CREATE TABLE ResPool (
  PoolId               INT NOT NULL AUTO_INCREMENT,
  UserId               INT NOT NULL DEFAULT 0,
  Name                 VARBINARY(127) NOT NULL,
  MaximumVoumes        INT NOT NULL DEFAULT 0,
  PoolType             VARBINARY(127) NOT NULL DEFAULT '',
  Storage              VARBINARY(127) NOT NULL DEFAULT '',
  UseVolumeOnce        INT NOT NULL DEFAULT 0,
  MaximumVolumeJobs    INT NOT NULL DEFAULT 0,
  MaximumVolumeFiles   INT NOT NULL DEFAULT 0,
  MaximumVolumeBytes   INT NOT NULL DEFAULT 0,
  VolumeUseDuration    VARBINARY(127) NOT NULL DEFAULT '',
  CatalogFiles         VARBINARY(127) NOT NULL DEFAULT '',
  AutoPrune            INT NOT NULL DEFAULT 0,
  VolumeRetention      VARBINARY(127) NOT NULL DEFAULT '',
  ActionOnPurge        VARBINARY(127) NOT NULL DEFAULT '',
  ScratchPool          VARBINARY(127) NOT NULL DEFAULT '',
  RecyclePool          VARBINARY(127) NOT NULL DEFAULT '',
  Recycle              INT NOT NULL DEFAULT 0,
  RecycleOldestVolume  INT NOT NULL DEFAULT 0,
  RecycleCurrentVolume INT NOT NULL DEFAULT 0,
  PurgeOldestVolume    INT NOT NULL DEFAULT 0,
  FileRetention        VARBINARY(127) NOT NULL DEFAULT '',
  JobRetention         VARBINARY(127) NOT NULL DEFAULT '',
  CleaningPrefix       VARBINARY(127) NOT NULL DEFAULT '',
  LabelFormat          VARBINARY(127) NOT NULL DEFAULT '',
  PRIMARY KEY (PoolId),
  UNIQUE KEY ResPoolName (Name)
) ENGINE=InnoDB ROW_FORMAT=DYNAMIC;

CREATE TABLE BackupPolicy (
  BackupPolicyId     INT NOT NULL AUTO_INCREMENT,
  UserId             INT NOT NULL DEFAULT 0,
  Name               VARBINARY(127) NOT NULL,
  Enabled            INT NOT NULL DEFAULT 1,
  Type               BINARY(1) NOT NULL,
  AgentType          BINARY(1) NOT NULL,
  Level              BINARY(1) NOT NULL,
  Accurate           INT NOT NULL DEFAULT 0,
  Estimate           INT NOT NULL DEFAULT 0,
  ClientId           INT NOT NULL DEFAULT 0,
  Client             VARBINARY(127) NOT NULL DEFAULT '',
  Include            MEDIUMBLOB NULL,
  Exclude            MEDIUMBLOB NULL,
  Base               VARBINARY(499) NOT NULL DEFAULT '',
  PoolId             INT NOT NULL DEFAULT 0,
  Pool               VARBINARY(127) NOT NULL DEFAULT '',
  FullBackupPool     VARBINARY(127) NOT NULL DEFAULT '',
  DiffBackupPool     VARBINARY(127) NOT NULL DEFAULT '',
  IncBackupPool      VARBINARY(127) NOT NULL DEFAULT '',
  RunMod             INT NOT NULL DEFAULT 0,
  Schedule           MEDIUMBLOB NULL,
  ShowSchedule       MEDIUMBLOB NULL,
  StorageUnitId      INT NOT NULL DEFAULT 0,
  StorageUnit        VARBINARY(127) NOT NULL DEFAULT '',
  MaxRunTime         INT NOT NULL DEFAULT 0,
  Priority           INT NOT NULL DEFAULT 0,
  RescheduleTimes    INT NOT NULL DEFAULT 0,
  RescheduleInterval INT NOT NULL DEFAULT 0,
  Compression        INT NOT NULL DEFAULT 0,
  Signature          INT NOT NULL DEFAULT 0,
  VSS                INT NOT NULL DEFAULT 0,
  Onefs              INT NOT NULL DEFAULT 0,
  Hardlinks          INT NOT NULL DEFAULT 0,
  Sparse             INT NOT NULL DEFAULT 0,
  RunBeforeScript    VARBINARY(499) NOT NULL DEFAULT '',
  RunAfterScript     VARBINARY(499) NOT NULL DEFAULT '',
  CreateTime         VARBINARY(127) NOT NULL DEFAULT '',
  BackupOption       VARBINARY(499) NOT NULL DEFAULT '',
  ExternValue        VARBINARY(499) NULL,
  Wild               VARBINARY(499) NULL,
  Regex              VARBINARY(499) NULL,
  NextRunInfo        VARBINARY(127) NULL,
  PRIMARY KEY (BackupPolicyId),
  UNIQUE KEY BackupPolicyName (Name)
) ENGINE=InnoDB ROW_FORMAT=DYNAMIC;

CREATE TABLE CopyPolicy (
  CopyPolicyId       INT NOT NULL AUTO_INCREMENT,
  UserId             INT NOT NULL DEFAULT 0,
  Name               VARBINARY(127) NOT NULL,
  Enabled            INT NOT NULL DEFAULT 1,
  Type               BINARY(1) NOT NULL,
  SelectionType      VARBINARY(127) NOT NULL DEFAULT '',
  SelectionPattern   VARBINARY(127) NOT NULL DEFAULT '',
  PoolId             INT NOT NULL DEFAULT 0,
  Pool               VARBINARY(127) NOT NULL DEFAULT '',
  NextPoolId         INT NOT NULL DEFAULT 0,
  NextPool           VARBINARY(127) NOT NULL DEFAULT '',
  RunMod             INT NOT NULL DEFAULT 0,
  Schedule           MEDIUMBLOB NULL,
  StorageUnitId      INT NOT NULL DEFAULT 0,
  StorageUnit        VARBINARY(127) NOT NULL DEFAULT '',
  MaxRunTime         INT NOT NULL DEFAULT 0,
  Priority           INT NOT NULL DEFAULT 0,
  RescheduleTimes    INT NOT NULL DEFAULT 0,
  RescheduleInterval INT NOT NULL DEFAULT 0,
  CreateTime         VARBINARY(127) NOT NULL DEFAULT '',
  ExternOption       VARBINARY(499) NOT NULL DEFAULT '',
  PRIMARY KEY (CopyPolicyId),
  UNIQUE KEY CopyPolicyName (Name)
) ENGINE=InnoDB ROW_FORMAT=DYNAMIC;

CREATE TABLE SysConfig (
  id          INT UNSIGNED NOT NULL AUTO_INCREMENT,
  param_key   VARBINARY(127) NULL,
  param_value VARBINARY(255) NULL,
  PRIMARY KEY (id)
) ENGINE=InnoDB;

-- --- Tables of the web console --------------------------------------------------------------------------------------------
-- Written by the web console only. Browsing for one of its users joins them: as long as they are empty, such a user sees
-- nothing.

CREATE TABLE pweb_user (
  userid      INT NOT NULL AUTO_INCREMENT,
  username    VARBINARY(127) NOT NULL,
  PRIMARY KEY (userid),
  UNIQUE KEY WebUserName (username)
) ENGINE=InnoDB;

CREATE TABLE client_group (
  client_group_id INT NOT NULL AUTO_INCREMENT,
  PRIMARY KEY (client_group_id)
) ENGINE=InnoDB;

CREATE TABLE client_group_member (
  client_group_id INT NOT NULL,
  ClientId        INT UNSIGNED NOT NULL,
  PRIMARY KEY (client_group_id, ClientId)
) ENGINE=InnoDB;

CREATE TABLE pweb_client_group_acl (
  client_group_id INT NOT NULL,
  userid          INT NOT NULL,
  PRIMARY KEY (userid, client_group_id)
) ENGINE=InnoDB;

-- --- First rows ------------------------------------------------------------------------------------------------------------
-- The director works with this version only. The empty path is the root of the browsing views, and the empty name marks
-- folders.

CREATE TABLE Version (
  VersionId   INT UNSIGNED NOT NULL,
  PRIMARY KEY (VersionId)
) ENGINE=InnoDB;

INSERT INTO Version (VersionId) VALUES (14);
INSERT INTO Path (Path) VALUES ('');
INSERT INTO Filename (Name) VALUES ('');

-- --- Browsing -----------------------------------------------------------------------------------------------------------------
-- One number of a file's encoded attributes: sixteen numbers, counted from 1, separated by single blanks, each with an
-- optional '-' and then base-64 digits, the most significant first. What is missing gives 0, so that a sum never fails.

DELIMITER //
CREATE FUNCTION base64_decode_lstat (pos INT, lstat VARBINARY(255))
RETURNS BIGINT
DETERMINISTIC NO SQL SQL SECURITY INVOKER
BEGIN
  DECLARE digits VARBINARY(64) DEFAULT 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/';
  DECLARE word VARBINARY(255);
  DECLARE negative INT DEFAULT 0;
  DECLARE i INT DEFAULT 1;
  DECLARE n BIGINT UNSIGNED DEFAULT 0;
  IF lstat IS NULL OR pos < 1
     OR LENGTH(lstat) - LENGTH(REPLACE(lstat, ' ', '')) < pos - 1 THEN
    RETURN 0;
  END IF;
  SET word = SUBSTRING_INDEX(SUBSTRING_INDEX(lstat, ' ', pos), ' ', -1);
  IF LEFT(word, 1) = '-' THEN
    SET negative = 1;
    SET word = SUBSTRING(word, 2);
  END IF;
  WHILE i <= LENGTH(word) DO
    SET n = (n << 6) | (GREATEST(LOCATE(SUBSTRING(word, i, 1), digits), 1) - 1);
    SET i = i + 1;
  END WHILE;
  RETURN IF(negative = 1, -CAST(n AS SIGNED), CAST(n AS SIGNED));
END//
DELIMITER ;
