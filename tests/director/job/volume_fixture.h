// A job with a real catalog, in which it looks for volumes.
#pragma once

#include <ctime>
#include <string>
#include <tuple>

#include "director/job/link_fixture.h"
#include "lib/messages/report.h"
#include "support/catalog_server.h"

// Gives each test a job connected to a catalog added for it, and helpers to fill that catalog and
// ask it for volumes. The constructor opens the database and inserts two pools and three jobs. A
// test then adds volumes with add_volume and either searches directly with next_volume or sends a
// request over the storage daemon's connection with ask. sql works on the same catalog, so tests
// can also check what a search has stored.
class VolumeTest : public LinkTest {
protected:
    VolumeTest() : name(CatalogServer::instance().add_catalog()) {
        jcr->db = db_init_database(jcr, "MySQL", name.c_str(), name.c_str(), name.c_str(), nullptr, 0,
                                   CatalogServer::instance().socket().c_str(), false, true);
        EXPECT_TRUE(db_open_database(jcr, jcr->db)) << db_strerror(jcr->db);
        jcr->VolumeName = get_pool_memory(PM_NAME);
        jcr->start_time = 1700000000;
        jcr->jr.PoolId = 1;
        jcr->wstore->StorageId = 1;
        const POOL* pool = jcr->pool;
        saved_pool = {pool->purgeoldestvolume, pool->recycleoldestvolume, pool->recyclecurrentvolume};
        // Job 1 is dated 1000 seconds into the epoch and job 2 now. With the day of retention that
        // add_volume sets, a volume with job 1 alone has expired, and one with job 2 hasn't.
        sql("INSERT INTO Pool (PoolId,Name,PoolType,LabelFormat,ScratchPoolId,Recycle,MaxVols) VALUES "
            "(1,'Daily Pool','Backup','Vol',0,1,0), (2,'Scratch','Backup','',0,1,0);"
            "INSERT INTO Job (JobId,Job,Name,Type,Level,JobStatus,JobTDate) VALUES "
            "(1,'old','old','B','F','T',1000), (2,'new','new','B','F','T'," +
            std::to_string(time(nullptr)) + "), (17,'this','this','B','F','R'," + std::to_string(time(nullptr)) + ")");
    }
    ~VolumeTest() override {
        end_daemon();
        db_close_database(jcr, jcr->db);
        // The base destructor runs after this one and must not find the closed connection.
        jcr->db = nullptr;
        std::tie(jcr->pool->purgeoldestvolume, jcr->pool->recycleoldestvolume, jcr->pool->recyclecurrentvolume) =
            saved_pool;
    }

    std::string sql(const std::string& statements) { return CatalogServer::instance().sql(statements, name); }

    // A volume that was last written on a day, with the jobs of the list on it.
    void add_volume(int id, const std::string& volume, const std::string& status, int day, const std::string& jobs = "",
                    const std::string& more = "") {
        std::string written = "'2020-01-" + std::to_string(day) + " 00:00:00'";
        // The columns in more must not repeat one that is set here: MySQL refuses a column given
        // twice.
        sql("INSERT INTO Media SET MediaId=" + std::to_string(id) + ",VolumeName='" + volume + "',VolStatus='" +
            status +
            "',MediaType='Disk',PoolId=1,StorageId=1,Enabled=1,Recycle=1,VolRetention=86400,VolBytes=5000,"
            "FirstWritten=" +
            written + ",LastWritten=" + written + (more.empty() ? "" : "," + more));
        // Each character is one job, so "126" links jobs 1, 2 and 6; the star stands for 17, which
        // has two digits.
        for (char job : jobs) {
            std::string id_text = job == '*' ? "17" : std::string(1, job);
            sql("INSERT INTO JobMedia (JobId,MediaId) VALUES (" + id_text + "," + std::to_string(id) + ")");
        }
    }

    // The volume that the search gives, with its status; empty: none.
    std::string next_volume(int index = 1) {
        MEDIA_DBR mr;
        mr.PoolId = 1;
        bool found = find_next_volume_for_append(jcr, &mr, index, true, true);
        dequeue_messages(jcr);
        return found ? std::string(mr.VolumeName) + " " + mr.VolStatus : "";
    }

    // Sends a request as the storage daemon and returns the answer.
    std::string ask(const std::string& request) {
        std::string answer;
        play(jcr->store_bsock, "Storage daemon", [&](BSOCK* daemon) {
            send(daemon, request);
            answer = receive(daemon);
            // bget_dirmsg handles the catalog request itself and reads on, so it needs this line
            // to return.
            send(daemon, "2000 OK\n");
        });
        EXPECT_GT(bget_dirmsg(jcr->store_bsock), 0);
        end_daemon();
        return answer;
    }

    std::string name;
    std::tuple<bool, bool, bool> saved_pool;
};
