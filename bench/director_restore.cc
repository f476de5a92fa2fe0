// The tree from which a restore is picked, for a job with a million files.
#include <sys/resource.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include "director/console/console.h"
#include "director/console/restore/tree.h"
#include "director/job/bootstrap.h"
#include "measure.h"
#include "support/catalog_server.h"

namespace {

constexpr char attributes[] = "gB BgMi IGk B Po Po A Vf2 BAA I BmE8T8 BmE8T8 BmE8T8 A A C";

// Puts about twenty files into each folder, all of them below /srv/data/. Main relies on both the
// count of a million and the common folder /srv.
std::string make_catalog() {
    std::string catalog = CatalogServer::instance().add_catalog();
    CatalogServer::instance().sql(
        "INSERT INTO Path (Path) SELECT CONCAT('/srv/data/project-', seq, '/') FROM seq_1_to_50000;"
        "INSERT INTO Filename (Name) SELECT CONCAT('chapter-', seq, '.txt') FROM seq_1_to_200000;"
        "INSERT INTO Job (JobId, Job, Name, Type, Level, JobStatus, JobTDate) VALUES (1, 'j', 'j', 'B', 'F', 'T', 1);"
        "INSERT INTO File (FileIndex, JobId, PathId, FilenameId, LStat, MD5) SELECT seq, 1, seq DIV 20 + 1, "
        "seq % 200000 + 1, '" +
            std::string(attributes) + "', 'rL0Y20zC+Fzt72VPzMSk2A' FROM seq_1_to_1000000",
        catalog);
    return catalog;
}

double peak_megabytes() {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    return static_cast<double>(usage.ru_maxrss) / 1024;
}

// Stands in for insert_tree_handler, to measure what the query and the delivery of its rows cost
// without a tree.
int ignore_row(void*, int, char**) {
    return 0;
}

// Two million files, of which an Incremental has saved each 20th again. A folder's own record comes after its files.
void choose_many(UAContext* ua) {
    // Each folder takes 21 indexes: folder 0 has its files at 1 to 20 and its own record, with an
    // empty name, at 21; folder 1 begins at 22.
    constexpr int folders = 100000, in_each = 20;
    TREE_ROOT* root = new_tree(folders * in_each);
    TREE_CTX tree = {root, root, ua, true, 0};
    auto insert = [&tree](int folder, const std::string& name, int JobId, int index) {
        // The handler wants an array of writable strings, as from a database row. They live only
        // until this call returns.
        std::string row[] = {"/srv/" + std::to_string(folder) + "/",
                             name,
                             std::to_string(index),
                             std::to_string(JobId),
                             attributes,
                             "0"};
        char* columns[] = {row[0].data(), row[1].data(), row[2].data(), row[3].data(), row[4].data(), row[5].data()};
        insert_tree_handler(&tree, 6, columns);
    };
    double filling = measure::seconds([&] {
        for (int i = 0, index = 0; i < folders; i++) {
            for (int file = 0; file < in_each; file++) insert(i, std::to_string(file), 1, ++index);
            insert(i, "", 1, ++index);
        }
        // Job 2 saves the file "7" of each folder again, 100,000 of the two million. These rows
        // come after all those of job 1, as a later job's would.
        for (int i = 0; i < folders; i++) insert(i, "7", 2, i + 1);
    });
    RBSR* bsr = new_bsr();
    std::vector<SavedFile> unasked;
    // The bootstrap record and the list are made before the clock starts, so only the choice
    // itself is measured.
    double choosing = measure::seconds([&] { add_marked_files(&tree, bsr, unasked); });
    measure::report("choosing 2 million files", filling / choosing, "speed against filling the tree");
    free_bsr(bsr);
    free_tree(root);
}

} // namespace

int main() {
    std::string catalog = make_catalog();
    DirJcr* jcr = new_jcr<DirJcr>(nullptr);
    UAContext ua{};
    ua.jcr = jcr;
    // The console and the job share this one connection. It is closed once, at the end, and the
    // job's pointer is cleared before the job is freed.
    ua.db = jcr->db = db_init_database(jcr, "MySQL", catalog.c_str(), catalog.c_str(), catalog.c_str(), nullptr, 0,
                                       CatalogServer::instance().socket().c_str(), true, true);
    if (!db_open_database(jcr, ua.db)) return 1;

    // Asks for the same list with the same flags as the filling below, so the two times differ by
    // the work of the tree.
    double reading = measure::seconds([&] { db_get_file_list(jcr, ua.db, "1", false, true, ignore_row, nullptr); });
    // Taken after the plain reading, whose memory is then already in the peak and isn't counted as
    // the tree's.
    double before = peak_megabytes();
    TREE_ROOT* root = new_tree(1000000);
    TREE_CTX tree = {root, root, &ua, false, 0};
    double filling =
        measure::seconds([&] { db_get_file_list(jcr, ua.db, "1", false, true, insert_tree_handler, &tree); });
    // With fewer rows the tree would look faster and smaller than it is, so the run ends without a
    // report.
    if (tree.files_inserted != 1000000) return 1;
    measure::report("restore tree of a million", reading / filling, "speed against reading the rows alone");
    // A growth of 300 MB is reported as 0.75; above 1, the tree takes more than it may.
    measure::report("restore tree, memory", (peak_megabytes() - before) / 400, "of the 400 MB that it may take");

    // All saved files lie below this folder, so marking it has to reach the whole million.
    TREE_NODE* folder = tree_cwd("/srv", root, root);
    double marking = measure::seconds([&] { set_extract(&tree, folder, true); });
    measure::report("marking a million files", filling / marking, "speed against filling the tree");
    free_tree(root);
    // Runs after the first tree is freed and the memory is reported, so the second, larger tree
    // can't raise that figure.
    choose_many(&ua);
    db_close_database(jcr, ua.db);
    jcr->db = nullptr;
    free_jcr(jcr);
}
