// What real jobs, restores and prunes ask of a large catalog, by the daemons themselves: no statement reads a whole
// table.
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <stdexcept>

#include "cats/query_plans.h"

namespace fs = std::filesystem;

namespace {

// Starts the daemons in a temporary folder, lets them back up, restore, prune and purge, and then
// has the plans of their statements checked. The constructor makes the data and brings the stack
// up; the destructor takes it down and removes the folder. Work is given to the daemons through a
// console program, while rows and plans go through the database client, both started by the same
// shell helper.
class SystemPlansTest : public testing::Test {
protected:
    SystemPlansTest() {
        // With the program at /src/build/debug/tests/plans, build is /src/build/debug and top_ is
        // /src.
        fs::path build = fs::read_symlink("/proc/self/exe").parent_path().parent_path();
        top_ = build.parent_path().parent_path();
        std::string folder = fs::temp_directory_path() / "plans.XXXXXX";
        folder_ = mkdtemp(folder.data());
        setenv("BUILD_DIR", build.c_str(), 1);
        console_ = build / "tests/tools/console";
        fs::create_directories(folder_ + "/data");
        // Twenty small files named 0 to 19; the test later restores file 7 by its name.
        for (int i = 0; i < 20; i++) std::ofstream(folder_ + "/data/" + std::to_string(i)) << i;
        run(top_ + "/tests/stack/up " + folder_ + "/stack");
        std::ofstream(folder_ + "/stack/fileset.list") << folder_ << "/data\n";
    }
    ~SystemPlansTest() override {
        // Not done with run, which throws on failure, as a destructor must not.
        std::system((top_ + "/tests/stack/down " + folder_ + "/stack >/dev/null 2>&1").c_str());
        fs::remove_all(folder_);
    }

    static std::string run(const std::string& command) {
        FILE* pipe = popen((command + " 2>&1").c_str(), "r");
        std::string output;
        char piece[4096];
        while (size_t count = fread(piece, 1, sizeof(piece), pipe)) output.append(piece, count);
        if (pclose(pipe) != 0) throw std::runtime_error("failed: " + command + "\n" + output);
        return output;
    }
    std::string sql(const std::string& statements) {
        // A file spares the statements any quoting for the shell. Error texts are dropped and the
        // exit status is ignored, so run doesn't throw and the rows stay free of messages.
        std::string file = folder_ + "/statements";
        std::ofstream(file) << statements;
        // Several connections made work tables of the same name: those that are there serve as well.
        return run("mariadb --no-defaults --force --socket=" + folder_ +
                   "/stack/database/socket --user=root --batch "
                   "--skip-column-names dozuze <" +
                   file + " 2>/dev/null || true");
    }
    // Commands, and answers to what they ask.
    void console(const std::vector<std::string>& lines) {
        std::string command = "timeout 60 " + console_ + " " + folder_ + "/stack";
        // Each line becomes one argument in single quotes, so it can't contain such a quote
        // itself.
        for (const std::string& line : lines) command += " '" + line + "'";
        told_ += run(command);
    }

    std::string top_, folder_, console_, told_;
};

TEST_F(SystemPlansTest, NothingReadsAWholeTable) {
    auto ask = [this](const std::string& statements) { return sql(statements); };
    console({"run job=Backup level=Full yes", "wait"}); // the first rows are those of the real job
    sql(MANY_ROWS);
    // Recording starts after the rows are in, so their INSERT statements are not among those
    // explained.
    record_statements(ask);
    std::string data = folder_ + "/data";
    console({"run job=Backup level=Full yes", "wait", "run job=Backup level=Incremental accurate=yes yes", "wait",
             "run job=Backup level=Differential yes", "wait"});
    console({"restore client=client select current all done yes", "wait"});
    console({"restore client=client file=" + data + "/7 yes", "wait", "restore client=client jobid=1 all done yes",
             "wait"});
    console({"prune files client=client yes", "prune jobs client=client yes", "prune volume=Volume-0001 yes"});
    console({"purge files jobid=1", "purge jobs jobid=1", "purge volume=Volume-0001"});
    // The lower bound makes sure that the daemons' work was really recorded.
    EXPECT_GT(expect_indexes(ask, "dozuze"), 80u) << told_;
    if (HasFailure()) std::cerr << told_;
}

} // namespace
