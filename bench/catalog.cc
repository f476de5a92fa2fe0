// Saved files on their way into a private database server, and lists of files out of it.
#include <sys/resource.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "cats/cats.h"
#include "lib/job/jcr.h"
#include "measure.h"
#include "support/catalog_server.h"

namespace {

// Has to be a multiple of 8: the eight jobs save FILES / 8 = 25,000 each and must come to the same
// total as the one job they are compared with.
constexpr uint32_t FILES = 200000;
constexpr char attributes[] = "gB BgMi IGk B Po Po A Vf2 BAA I BmE8T8 BmE8T8 BmE8T8 A A C";
constexpr char digest[] = "rL0Y20zC+Fzt72VPzMSk2A";

// Callers work out the reason before the call, on success too, so it should cost little where a
// clock is running.
void check(bool ok, const char* reason) {
    if (ok) return;
    fprintf(stderr, "failed: %s\n", reason);
    abort();
}

// A job with its connection, the shared one or, for the batch road, one of its own.
class Job {
public:
    // The JCR comes first, because the connection is made for it and then kept in it. The last two
    // arguments are always opposites: batch and its negation.
    Job(const std::string& catalog, JobId_t id, bool batch = false) : jcr_(new_jcr(sizeof(JCR), nullptr)) {
        jcr_->JobId = id;
        jcr_->db = db_init_database(jcr_, "MySQL", catalog.c_str(), catalog.c_str(), catalog.c_str(), nullptr, 0,
                                    CatalogServer::instance().socket().c_str(), batch, !batch);
        check(db_open_database(jcr_, jcr_->db), db_strerror(jcr_->db));
    }
    // A batch connection exists only if one was opened during the job, hence the test. Both
    // pointers are cleared before free_jcr(), which so gets a record that no longer points to
    // closed connections.
    ~Job() {
        if (jcr_->db_batch) db_close_database(jcr_, jcr_->db_batch);
        db_close_database(jcr_, jcr_->db);
        jcr_->db = jcr_->db_batch = nullptr;
        free_jcr(jcr_);
    }
    JCR* operator->() const { return jcr_; }
    JCR* jcr() const { return jcr_; }

    // Twenty files to a folder; every other name is known from other folders. Each job has folders of its own.
    void save(uint32_t files) {
        // One record serves for all files: only the name and the index change. fname points to the
        // local buffer, which is overwritten for the next file.
        ATTR_DBR ar;
        ar.attr = const_cast<char*>(attributes);
        ar.Digest = const_cast<char*>(digest);
        ar.Stream = 1;
        ar.FileType = 3;
        ar.JobId = jcr_->JobId;
        char name[200];
        ar.fname = name;
        // File 1041 of job 1 becomes /srv/data/job1/project-52/chapter-41.txt, and file 42 becomes
        // /srv/data/job1/project-2/note-42-1.txt. Odd numbers are taken modulo 1000, so there are
        // just 500 chapter names, while a note has its own number and the job in its name. The
        // chapter format uses one argument; printf ignores the one left over.
        for (uint32_t i = 1; i <= files; i++) {
            int length = snprintf(name, sizeof(name), "/srv/data/job%u/project-%u/", ar.JobId, i / 20);
            snprintf(name + length, 100, i % 2 ? "chapter-%u.txt" : "note-%u-%u.txt", i % 2 ? i % 1000 : i, ar.JobId);
            ar.FileIndex = i;
            check(db_create_attributes_record(jcr_, jcr_->db, &ar), db_strerror(jcr_->db));
        }
        // Part of saving and so of the measured time: what the job has gathered for the batch road
        // is written here, after the last file.
        check(db_write_batch_file_records(jcr_), db_strerror(jcr_->db));
    }

private:
    JCR* jcr_;
};

// The rows that job 1 made in File, as another job's: ids are known, nothing is looked up.
double insert_plainly(const std::string& catalog) {
    // The id has to agree with the 2 that is written into the statements below.
    Job job(catalog, 2);
    struct Row {
        std::string index, path, name;
    };
    std::vector<Row> rows;
    check(db_sql_query(
              job->db, "SELECT FileIndex, PathId, FilenameId FROM File WHERE JobId=1 ORDER BY FileId",
              [](void* context, int, char** row) {
                  // The strings copy the columns, so the rows outlast the handler's call. Their
                  // order is that of the SELECT.
                  static_cast<std::vector<Row>*>(context)->push_back({row[0], row[1], row[2]});
                  return 0;
              },
              &rows),
          "reading the rows");
    // The rows are in memory by now, so the time covers building the statements and running them,
    // but not reading.
    return measure::seconds([&] {
        std::string statement;
        // Each thousand rows share one statement: row 0 opens it, rows 1 to 999 follow after a
        // comma, and row 1000 opens the next.
        for (size_t i = 0; i < rows.size(); i++) {
            statement +=
                i % 1000 ? "," : "INSERT INTO File (FileIndex,JobId,PathId,FilenameId,LStat,MD5,DeltaSeq) VALUES ";
            statement += "(" + rows[i].index + ",2," + rows[i].path + "," + rows[i].name + ",'" + attributes + "','" +
                         digest + "',0)";
            // Sends after each thousandth row and after the last one, so a remainder isn't lost:
            // 2,500 rows would go out after the indexes 999, 1999 and 2499.
            if (i % 1000 < 999 && i + 1 < rows.size()) continue;
            check(db_sql_query(job->db, statement.c_str()), "a plain insert");
            statement.clear();
        }
    });
}

// The best of some rounds counts, each with all in turn, so that other load falls on all of them. What is compared with
// one job by the direct road begins with an empty catalog, as that does.
void measure_storing() {
    // The start values are far above any real time, so the first round replaces them.
    double direct = 1e9, plain = 1e9, batch = 1e9, together = 1e9;
    // Creates the catalog before the clock starts. Opening and closing the connections is
    // measured, as the jobs live within the work. The name is returned because the caller still
    // needs the filled catalog or has to drop it.
    auto measure_empty = [](double& best, auto&& work) {
        std::string catalog = CatalogServer::instance().add_catalog();
        best = std::min(best, measure::seconds([&] { work(catalog); }));
        return catalog;
    };
    auto drop = [](const std::string& catalog) { CatalogServer::instance().sql("DROP DATABASE " + catalog); };
    for (int round = 0; round < 4; round++) {
        std::string catalog = measure_empty(direct, [](const std::string& name) { Job(name, 1).save(FILES); });
        // Needs the rows that job 1 has just saved, so the catalog may be dropped only after this.
        plain = std::min(plain, insert_plainly(catalog));
        drop(catalog);
        drop(measure_empty(batch, [](const std::string& name) { Job(name, 1, true).save(FILES); }));
        drop(measure_empty(together, [](const std::string& name) {
            std::vector<std::thread> jobs;
            // Each thread gets its own copy of the id, as the loop goes on changing it. The name
            // can be shared by reference, because all threads are joined before it goes away.
            for (JobId_t id = 1; id <= 8; id++) jobs.emplace_back([&name, id] { Job(name, id).save(FILES / 8); });
            for (std::thread& job : jobs) job.join();
        }));
    }
    measure::report("files into the catalog", plain / direct, "speed against plain inserts of their rows");
    measure::report("files by the batch road", direct / batch, "speed against the direct road");
    measure::report("files of eight jobs at once", direct / together, "speed against one job");
    // 200,000 files in 5 seconds are 40,000 a second, reported as 2.
    measure::report("files of one job a second", FILES / direct / 20000, "against twenty thousand");
}

// Linux gives this value in kilobytes. It is a high-water mark: it never falls when memory is
// freed, so only its growth says something about a step.
long peak_kilobytes() {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss;
}

// The clock starts when the object is made, so it should be made right before the query, after the
// connection is open.
struct Reader {
    std::chrono::steady_clock::time_point start = std::chrono::steady_clock::now();
    double first = 0;
    size_t rows = 0, bytes = 0;
};

void measure_list(const std::string& catalog, const char* what, const char* jobs) {
    Job job(catalog, 99);
    Reader reader;
    // Taken after connecting, so that the connection's own memory isn't charged to the list.
    long before = peak_kilobytes();
    double all = measure::seconds([&] {
        check(db_get_file_list(
                  job.jcr(), job->db, jobs, true, false,
                  [](void* context, int columns, char** row) {
                      auto* reader = static_cast<Reader*>(context);
                      // Only the first row sets the time; the count goes up with every row.
                      if (reader->rows++ == 0) {
                          reader->first =
                              std::chrono::duration<double>(std::chrono::steady_clock::now() - reader->start).count();
                      }
                      // The one added is for the zero byte that ends each column.
                      for (int i = 0; i < columns; i++) reader->bytes += strlen(row[i]) + 1;
                      return 0;
                  },
                  &reader),
              db_strerror(job->db));
    });
    std::string name = std::string("list of ") + what;
    measure::report((name + ", first row").c_str(), reader.first / all, "of the time for the whole list of a million");
    // Kilobytes become bytes before the division. A result near 1 means that the peak grew by
    // about as much as the whole list holds; near 0, that the rows passed through without being
    // kept.
    measure::report((name + ", memory").c_str(),
                    static_cast<double>(peak_kilobytes() - before) * 1024 / static_cast<double>(reader.bytes),
                    "of the bytes in the list");
}

void measure_lists() {
    std::string catalog = CatalogServer::instance().add_catalog();
    // Job 1 has a million files. Each of the jobs 2 to 7 repeats one in fifty of them, 20,000
    // rows, and half of these have the FileIndex 0: file 2 goes to job 2 with index 2, file 52
    // goes there with index 0. Job 8 has no rows in File; it refers to all those of job 1 through
    // BaseFiles.
    CatalogServer::instance().sql(
        "INSERT INTO Path (Path) SELECT CONCAT('/srv/data/project-', seq, '/') FROM seq_1_to_50000;"
        "INSERT INTO Filename (Name) SELECT CONCAT('chapter-', seq, '.txt') FROM seq_1_to_200000;"
        "INSERT INTO Job (JobId, Job, Name, Type, Level, JobStatus, JobTDate) SELECT seq, seq, 'j', 'B', 'F', 'T', seq "
        "FROM seq_1_to_7;"
        "INSERT INTO File (FileIndex, JobId, PathId, FilenameId, LStat, MD5) SELECT seq, 1, seq DIV 20 + 1, "
        "seq % 200000 + 1, '" +
            std::string(attributes) + "', '" + digest +
            "' FROM seq_1_to_1000000;"
            "INSERT INTO File (FileIndex, JobId, PathId, FilenameId, LStat, MD5) SELECT IF(F.FileIndex % 100 < 50, "
            "F.FileIndex, 0), "
            "J.seq, PathId, FilenameId, LStat, MD5 FROM File AS F, seq_2_to_7 AS J WHERE JobId = 1 AND F.FileIndex % "
            "50 = J.seq;"
            "INSERT INTO Job (JobId, Job, Name, Type, Level, JobStatus, JobTDate, HasBase) VALUES (8, 8, 'j', 'B', "
            "'F', "
            "'T', 8, 1);"
            "INSERT INTO BaseFiles (BaseJobId, JobId, FileId, FileIndex) SELECT 1, 8, FileId, FileIndex FROM File "
            "WHERE "
            "JobId = 1",
        catalog);
    measure_list(catalog, "Full", "1");
    measure_list(catalog, "Full and 6 Incr.", "1,2,3,4,5,6,7");
    measure_list(catalog, "Full on a base", "8");
    CatalogServer::instance().sql("DROP DATABASE " + catalog); // its pages would still be on their way to the disk
}

} // namespace

int main() {
    measure_lists(); // first: it looks at the most memory that the process ever had
    measure_storing();
}
