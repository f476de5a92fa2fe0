// A console session on a fresh catalog, and rows to try its commands on. What a thread's session is told is kept in
// `told`.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdarg>
#include <string>

#include "director/console/console.h"
#include "lib/report.h"
#include "lib/system.h"
#include "support/catalog_server.h"

inline thread_local std::string told;

void UAContext::send_unchecked(const char* format, ...) {
    char text[10000];
    va_list arguments;
    va_start(arguments, format);
    bvsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    told += text;
}

class CatalogSession : public testing::Test {
protected:
    CatalogSession() : name_(CatalogServer::instance().add_catalog()) {
        jcr_ = new_jcr<DirJcr>(nullptr);
        ua_.jcr = jcr_;
        ua_.db = jcr_->db = open();
        client_.hdr.name = const_cast<char*>("alpha");
        client_.catalog = &catalog_;
        catalog_.hdr.name = const_cast<char*>("Main");
        told.clear();
        sql("INSERT INTO Client (ClientId, Name, Uname) VALUES (1, 'alpha', ''), (2, 'beta', ''); "
            "INSERT INTO FileSet (FileSetId, FileSet, MD5) VALUES (1, 'Etc', 'a'), (2, 'Home', 'b'), (3, 'Etc', 'c'); "
            "INSERT INTO Pool (PoolId, Name, PoolType) VALUES (1, 'Default', 'Backup'), (2, 'Monthly', 'Backup'); "
            "INSERT INTO Storage (StorageId, Name) VALUES (1, 'File')");
        add_volume(1, "Full", 0);
    }
    ~CatalogSession() override {
        db_close_database(jcr_, ua_.db);
        free_jcr(jcr_);
    }

    // A connection of its own.
    B_DB* open() {
        B_DB* db = db_init_database(jcr_, "MySQL", name_.c_str(), name_.c_str(), name_.c_str(), nullptr, 0,
                                    CatalogServer::instance().socket().c_str(), true, true);
        EXPECT_TRUE(db_open_database(jcr_, db)) << db_strerror(db);
        return db;
    }

    std::string sql(const std::string& statements) { return CatalogServer::instance().sql(statements, name_); }
    // The ids of the jobs, "1,2,3".
    std::string jobs(const std::string& condition = "1") {
        std::string ids = sql("SELECT COALESCE(GROUP_CONCAT(JobId ORDER BY JobId), '') FROM Job WHERE " + condition);
        ids.pop_back();
        return ids;
    }

    // "Vol1" and so on, written `days` ago, in the pool Default.
    void add_volume(int id, const std::string& status, int days, const std::string& more = "Enabled=1") {
        std::string number = std::to_string(id);
        std::string written = "NOW() - INTERVAL " + std::to_string(days) + " DAY";
        sql("INSERT INTO Media SET MediaId=" + number + ", VolumeName='Vol" + number + "', VolStatus='" + status +
            "', MediaType='File', StorageId=1, PoolId=1, Recycle=1, VolRetention=864000, FirstWritten=" + written +
            ", LastWritten=" + written + ", VolBytes=20000, " + more);
    }

    void remove_jobs() {
        sql("DELETE FROM Job; DELETE FROM File; DELETE FROM BaseFiles; DELETE FROM PathVisibility; DELETE FROM Log; "
            "DELETE FROM RestoreObject; DELETE FROM JobMedia");
    }

    struct Row {
        int id;
        const char* kind; // type, level, status: "BFT"
        int days;         // its age
        int client = 1, fileset = 1, volume = 1, files = 1;
        const char* more = "Reviewed=0";
    };
    // Each has a row in every table that knows jobs.
    void add(const std::vector<Row>& rows) {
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
            if (row.volume)
                all += "INSERT INTO JobMedia SET JobId=" + id + ", MediaId=" + std::to_string(row.volume) + ";";
        }
        sql(all);
    }
    MEDIA_DBR volume(int id) {
        MEDIA_DBR mr;
        mr.MediaId = static_cast<DBId_t>(id);
        EXPECT_TRUE(db_get_media_record(jcr_, ua_.db, &mr));
        return mr;
    }

    std::string name_;
    DirJcr* jcr_;
    UAContext ua_{};
    CLIENT client_{};
    CAT catalog_{};
};
