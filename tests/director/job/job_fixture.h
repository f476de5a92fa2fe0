// A configuration in force for tests of jobs, and records made from its Jobs. No daemon and no catalog takes part.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "../config/config_fixture.h"
#include "config/res.h"
#include "director/director.h"
#include "director/job/jobs.h"
#include "lib/core/memory.h"
#include "lib/core/timers.h"
#include "lib/job/watch.h"
#include "support/catalog_server.h"

class JobTest : public testing::Test {
protected:
    // `more` follows the small configuration.
    explicit JobTest(const std::string& more) {
        file_.write(file_.director() + SMALL_CONFIG + more);
        bfree_and_null(configfile);
        configfile = bstrdup(file_.path.c_str());
        start_configuration();
    }
    ~JobTest() override {
        EXPECT_TRUE(free_configuration()) << "a record still pins the configuration";
        bfree_and_null(configfile);
    }

    static JOB* job(const char* name) { return reinterpret_cast<JOB*>(GetResWithName(R_JOB, name)); }

    // A record as the scheduler would make it; the test owns one use.
    static DirJcr* new_job(const char* name) {
        DirJcr* jcr = new_dir_jcr();
        EXPECT_TRUE(set_jcr_defaults(jcr, job(name)));
        return jcr;
    }

    ConfigFile file_;
};

// The whole job server with a real catalog. Jobs take what they share from the JobDefs "Common".
class JobLifeTest : public JobTest {
protected:
    explicit JobLifeTest(const std::string& jobs) : JobLifeTest(CatalogServer::instance().add_catalog(), jobs) {}
    ~JobLifeTest() override {
        term_job_server();
        stop_watchdog();
    }

    // Runs the Job and waits until all records are gone. `late`: seconds behind its time.
    uint32_t run(const char* name, utime_t late = 0) {
        DirJcr* jcr = new_job(name);
        jcr->sched_time -= late;
        uint32_t JobId = run_job(jcr);
        free_jcr(jcr);
        wait_for_all();
        return JobId;
    }
    static void wait_for_all() {
        for (int i = 0; i < 60000 && has_job(0); i++) usleep(1000); // its release still uses the configuration
    }
    std::string sql(const std::string& query) { return CatalogServer::instance().sql(query, catalog_); }
    // Its status, and 1 when its end is recorded.
    std::string status(const char* name) {
        return sql(std::string("SELECT JobStatus, EndTime IS NOT NULL FROM Job WHERE Name='") + name + "'");
    }

private:
    JobLifeTest(const std::string& catalog, const std::string& jobs)
        : JobTest("Catalog { Name = Real; dbname = " + catalog + "; dbuser = " + catalog + "; dbpassword = " + catalog +
                  "; dbsocket = \"" + CatalogServer::instance().socket() + "\" }\n" + R"(
Client { Name = local; Address = localhost; Password = fdpw; Catalog = Real; AutoPrune = no
  Maximum Concurrent Jobs = 1000 }
Storage { Name = Wide; Address = localhost; Password = sdpw; Device = Disk1; Media Type = File
  Maximum Concurrent Jobs = 1000 }
JobDefs { Name = Common; Client = local; FileSet = Etc; Storage = Wide; Pool = Default; Messages = Standard
  Maximum Concurrent Jobs = 1000 }
)" + jobs),
          catalog_(catalog) {
        start_watchdog();
        init_job_server(50);
    }
    std::string catalog_;
};
