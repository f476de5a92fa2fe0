// Rows of a catalog to try pruning and purging on.
#pragma once

#include <string>
#include <vector>

// The clients alpha and beta, the file sets Etc (two definitions: 1 and 3) and Home, two pools, a storage.
inline constexpr char BASE_ROWS[] =
    "INSERT INTO Client (ClientId, Name, Uname) VALUES (1, 'alpha', ''), (2, 'beta', ''); "
    "INSERT INTO FileSet (FileSetId, FileSet, MD5) VALUES (1, 'Etc', 'a'), (2, 'Home', 'b'), (3, 'Etc', 'c'); "
    "INSERT INTO Pool (PoolId, Name, PoolType) VALUES (1, 'Default', 'Backup'), (2, 'Monthly', 'Backup'); "
    "INSERT INTO Storage (StorageId, Name) VALUES (1, 'File');";

// "Vol1" and so on, written `days` ago, in the pool Default, with a retention of ten days.
inline std::string volume_row(int id, const std::string& status, int days, const std::string& more = "Enabled=1") {
    std::string number = std::to_string(id);
    std::string written = "NOW() - INTERVAL " + std::to_string(days) + " DAY";
    return "INSERT INTO Media SET MediaId=" + number + ", VolumeName='Vol" + number + "', VolStatus='" + status +
           "', MediaType='File', StorageId=1, PoolId=1, Recycle=1, VolRetention=864000, FirstWritten=" + written +
           ", LastWritten=" + written + ", VolBytes=20000, " + more + ";";
}

struct Row {
    int id;
    const char* kind; // type, level, status: "BFT"
    int days;         // its age
    int client = 1, fileset = 1, volume = 1, files = 1;
    const char* more = "Reviewed=0";
};

// Each job has a row in every table that knows jobs.
inline std::string job_rows(const std::vector<Row>& rows) {
    std::string all;
    for (const Row& row : rows) {
        std::string id = std::to_string(row.id);
        std::string at = "NOW() - INTERVAL " + std::to_string(row.days) + " DAY + INTERVAL " + id + " SECOND";
        all += "INSERT INTO Job SET JobId=" + id + ", Job='j" + id + "', Name='Nightly', Type='" + row.kind[0] +
               "', Level='" + row.kind[1] + "', JobStatus='" + row.kind[2] + "', SchedTime=" + at +
               ", StartTime=" + at + ", EndTime=" + at + ", JobTDate=UNIX_TIMESTAMP(" + at +
               "), ClientId=" + std::to_string(row.client) + ", FileSetId=" + std::to_string(row.fileset) +
               ", PoolId=1, JobFiles=" + std::to_string(row.files) + ", " + row.more +
               "; INSERT INTO File SET JobId=" + id +
               ", PathId=1, FilenameId=1, LStat=''; INSERT INTO BaseFiles SET JobId=" + id +
               ", BaseJobId=0, FileId=1; INSERT INTO PathVisibility SET JobId=" + id +
               ", PathId=1; INSERT INTO Log SET JobId=" + id + ", Time=NOW(), LogText=''; " +
               "INSERT INTO RestoreObject SET JobId=" + id + ", ObjectName='', PluginName='', RestoreObject='';";
        if (row.volume) all += "INSERT INTO JobMedia SET JobId=" + id + ", MediaId=" + std::to_string(row.volume) + ";";
    }
    return all;
}
