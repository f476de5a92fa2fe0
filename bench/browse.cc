// The tree of saved files: a folder of a large job compared with one of a small job, and a large folder with its rows.
#include <cstdio>
#include <cstdlib>
#include <string>

#include "cats/browse.h"
#include "cats/cats.h"
#include "lib/job/jcr.h"
#include "measure.h"
#include "support/catalog_server.h"

namespace {

// Job 1: a million files in 50,000 folders below /large/, and 100,000 in /full/. Job 2: twenty in one folder.
constexpr char ROWS[] =
    "INSERT INTO Job (JobId, Job, Name, Type, Level, JobStatus, JobTDate) VALUES (1, 'a', 'a', 'B', 'F', 'T', 1),"
    " (2, 'b', 'b', 'B', 'F', 'T', 1);"
    "INSERT INTO Path (PathId, Path) SELECT seq + 10, CONCAT('/large/', seq, '/') FROM seq_1_to_50000;"
    "INSERT INTO Path (PathId, Path) VALUES (2, '/full/'), (3, '/small/');"
    "INSERT INTO Filename (FilenameId, Name) SELECT seq + 10, CONCAT('file-', seq) FROM seq_1_to_100000;"
    "INSERT INTO File (FileIndex, JobId, PathId, FilenameId, LStat) SELECT seq, 1, (seq - 1) DIV 20 + 11, seq % 20 + "
    "11,"
    " 'gB BgMi IGk B Po Po A Vf2 BAA I BmE8T8 BmE8T8 BmE8T8 A A C' FROM seq_1_to_1000000;"
    "INSERT INTO File (FileIndex, JobId, PathId, FilenameId, LStat) SELECT seq, 1, 2, seq + 10,"
    " 'gB BgMi IGk B Po Po A Vf2 BAA I BmE8T8 BmE8T8 BmE8T8 A A C' FROM seq_1_to_100000;"
    "INSERT INTO File (FileIndex, JobId, PathId, FilenameId, LStat) SELECT seq, 2, 3, seq + 10,"
    " 'gB BgMi IGk B Po Po A Vf2 BAA I BmE8T8 BmE8T8 BmE8T8 A A C' FROM seq_1_to_20;"
    "ANALYZE TABLE File, Path, Filename, Job";

// The text comes from the connection, so it tells of the last database error. abort() ends the
// process at once, and a failed step can't leave a time behind that looks like a result.
void check(bool ok, B_DB* db) {
    if (ok) return;
    fprintf(stderr, "failed: %s\n", db_strerror(db));
    abort();
}

} // namespace

int main() {
    const std::string catalog = CatalogServer::instance().add_catalog();
    CatalogServer::instance().sql(ROWS, catalog);
    JCR* jcr = new_jcr(sizeof(JCR), nullptr);
    B_DB* db = db_init_database(jcr, "MySQL", catalog.c_str(), catalog.c_str(), catalog.c_str(), nullptr, 0,
                                CatalogServer::instance().socket().c_str(), true, true);
    check(db && db_open_database(jcr, db), db);

    // Drops each row as it arrives, so that read() times the query and the delivery of its rows,
    // with no work on them.
    auto take = [](void*, int, char**) { return 0; };
    auto read = [&](const char* query) {
        return measure::seconds([&] { check(db_sql_query(db, query, take, nullptr), db); });
    };
    // Makes a new Bvfs for each pass, so nothing that the object itself holds is carried over to
    // the next one. The limit equals the number of files in /full/, so even that folder fits into
    // one list. The check of row_count() keeps an empty list from passing as a fast one.
    auto open = [&](JobId_t job, const char* path, int times) {
        return measure::seconds([&] {
            for (int i = 0; i < times; i++) {
                Bvfs browser(jcr, db);
                browser.set_jobid(job);
                browser.set_limit(100000);
                check(browser.ch_dir(path), db);
                browser.ls_dirs();
                check(!browser.failed(), db);
                browser.ls_files();
                check(!browser.failed() && browser.row_count() > 0, db);
            }
        });
    };
    // Both are times of a single run. If reading takes 2 seconds and finding the folders 4, the
    // report gets 0.5; above 1, finding the folders is the faster one. The folders are opened only
    // after this step, so its cost is in none of their times.
    double rows = read("SELECT FileId, JobId, PathId, FilenameId, LStat FROM File WHERE JobId=1");
    double cache = measure::seconds([&] { check(bvfs_update_cache(jcr, db), db); });
    measure::report("finding a new job's folders", rows / cache, "as fast as reading its million files");
    // Folder 777 has PathId 787 and holds the files 15521 to 15540, twenty like /small/. Only the
    // size of the job around the folder differs.
    measure::compare(
        "opening a folder of a large job", "as fast as the same one of a job of 20 files",
        [&] { return open(2, "/small/", 50); }, [&] { return open(1, "/large/777/", 50); });
    measure::compare(
        "opening a folder of 100,000 files", "as fast as reading its rows in their order",
        [&] {
            return read("SELECT Name, LStat FROM File JOIN Filename USING (FilenameId) WHERE JobId=1 AND PathId=2 "
                        "ORDER BY Name");
        },
        [&] { return open(1, "/full/", 1); }, 3);
    db_close_database(jcr, db);
    free_jcr(jcr);
}
