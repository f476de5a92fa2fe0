// A fresh catalog, an open handle and a job for every test. All tests of a program share one database server.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "cats/cats.h"
#include "lib/job/jcr.h"
#include "support/catalog_server.h"

class CatalogTest : public testing::Test {
protected:
    CatalogTest() : name_(server().add_catalog()) {
        jcr_ = new_jcr(sizeof(JCR), nullptr);
        jcr_->JobId = 1;
        db_ = open();
        jcr_->db = db_;
    }
    ~CatalogTest() override {
        if (jcr_->db_batch) db_close_database(jcr_, jcr_->db_batch);
        db_close_database(jcr_, db_);
        if (jcr_->ar) bfree(jcr_->ar);
        jcr_->ar = nullptr;
        free_jcr(jcr_);
    }

    static CatalogServer& server() { return CatalogServer::instance(); }

    // A handle of its own, or a shared one.
    B_DB* make(bool own = false, bool disable_batch = true) {
        return db_init_database(jcr_, "MySQL", name_.c_str(), name_.c_str(), name_.c_str(), nullptr, 0,
                                server().socket().c_str(), own, disable_batch);
    }
    B_DB* open(bool own = false, bool disable_batch = true) {
        B_DB* db = make(own, disable_batch);
        EXPECT_TRUE(db_open_database(jcr_, db)) << db_strerror(db);
        return db;
    }

    // The rows of a statement that an onlooker with a connection of its own sees, columns separated by tabs.
    std::string sql(const std::string& statements) { return server().sql(statements, name_); }

    std::string name_;
    JCR* jcr_;
    B_DB* db_;
};
