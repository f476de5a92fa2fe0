// A console session on a fresh catalog, and rows to try its commands on. What a thread's session is told is kept in
// `told`.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdarg>
#include <string>

#include "catalog_rows.h"
#include "director/console/console.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "support/catalog_server.h"

// Gives each test a fresh catalog with a few base rows and one full volume, and a console context
// whose output can be read back as text. A test adds jobs and volumes, runs console code on ua_,
// then compares told and the rows that are left. Statements of sql() go through the catalog
// server's helper, while ua_ works on the connection made by open(). That connection needs the job
// record, which is therefore created before it and freed after it.
inline thread_local std::string told;

// Output beyond 9999 characters a call is cut off. The definition is not inline, so only one
// source file of a program can include this header.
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
        // The string belongs to the thread, not to the test, and would still hold the previous
        // test's output.
        told.clear();
        sql(BASE_ROWS);
        // Jobs made from a Row lie on volume 1 unless they say otherwise.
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

    void add_volume(int id, const std::string& status, int days, const std::string& more = "Enabled=1") {
        sql(volume_row(id, status, days, more));
    }
    void add(const std::vector<Row>& rows) { sql(job_rows(rows)); }
    void remove_jobs() {
        // These are the tables that job_rows() fills; one added there has to be emptied here too.
        // Volumes and base rows stay.
        sql("DELETE FROM Job; DELETE FROM File; DELETE FROM BaseFiles; DELETE FROM PathVisibility; DELETE FROM Log; "
            "DELETE FROM RestoreObject; DELETE FROM JobMedia");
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
