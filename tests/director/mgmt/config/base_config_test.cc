// The configuration that the director writes for itself, in an installation of its own.
#include "director/mgmt/config/base_config.h"

#include <csignal>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "director/config/config_fixture.h"
#include "director/director.h"
#include "lib/core/system.h"

using testing::HasSubstr;
using testing::Not;

namespace {

// Makes an installation folder, writes settings into it, lets the generator turn them into a
// configuration, and checks the text, its file mode and whether the parser accepts it. The suite
// has one folder, made before the first test, and the process stands in its bin folder meanwhile.
// What one test leaves in the folder is there for the next. Two tests call the start-up function
// instead and tell from the content of the file whether it was written anew or left alone.
class BaseConfig : public testing::Test {
protected:
    static void SetUpTestSuite() {
        installation = new ConfigFile;
        for (const char* folder : {"/bin", "/etc", "/scripts", "/working"}) {
            std::filesystem::create_directory(installation->folder + folder);
        }
        ASSERT_EQ(chdir((installation->folder + "/bin").c_str()), 0); // where the director is started
    }
    static void TearDownTestSuite() {
        // The process leaves the folder first, so that its working directory isn't inside the
        // installation that is given up next.
        ASSERT_EQ(chdir("/"), 0);
        delete installation;
    }
    static std::string path(const char* name) { return installation->folder + name; }
    static std::string generated() {
        std::stringstream text;
        // A missing or empty file gives an empty string: inserting its buffer then merely sets the
        // fail bit of the stream.
        text << std::ifstream(path("/etc/daruzuziduve.zeva")).rdbuf();
        return text.str();
    }
    static std::string with(const std::string& settings) {
        // The temporary stream is closed at the end of this statement, so the settings are on disk
        // before the generator looks for them. They replace those of an earlier call as a whole.
        std::ofstream(path("/etc/master.conf")) << settings;
        create_base_config();
        return generated();
    }

    static ConfigFile* installation;
};
ConfigFile* BaseConfig::installation;

TEST_F(BaseConfig, InstallationFileFillsTheBase) {
    // Old content and a mode that lets others read are put there on purpose, so that the checks
    // below see both replaced.
    std::ofstream(path("/etc/daruzuziduve.zeva")) << "what was there";
    chmod(path("/etc/daruzuziduve.zeva").c_str(), 0644);
    // Names count by case, so serport=1 is passed over, and of two SerPort lines the first, 9901,
    // wins. Blanks around a value go, but the one inside "top secret" stays. FdConnectTimeOut is
    // empty and the storage timeout is absent; both become 30 mins. Just the first equals sign
    // separates, so the database password is "x=y".
    std::string text = with("SerName = backup1\nserport=1\nSerPort=9901\nSerPort=9902\nPassword=top secret  \n"
                            "MaxConcurrentJobs=50   \nFdConnectTimeOut=   \ndbpwd =  x=y\ndbsocket=/run/db.sock\n");
    // The generator writes resolved paths, so the expectation must be resolved too, in case the
    // temporary folder lies behind a symbolic link.
    std::string base = std::filesystem::canonical(installation->folder);
    EXPECT_THAT(text, testing::StartsWith("Director {\n"
                                          "   Name = backup1\n"
                                          "   DIRport =9901\n"
                                          "   QueryFile = \"" +
                                          base +
                                          "/scripts/query.sql\"\n"
                                          "   WorkingDirectory = \"" +
                                          base +
                                          "/working\"\n"
                                          "   PidDirectory = \"" +
                                          base +
                                          "/working\"\n"
                                          "   Maximum Concurrent Jobs =50\n"
                                          "   FD Connect Timeout =30 mins\n"
                                          "   SD Connect Timeout =30 mins\n"
                                          "   Password =\"top secret\"\n"
                                          "   Heartbeat Interval =60\n"
                                          "   Messages = Standard\n"
                                          "}\n\n"
                                          "Catalog {\n"
                                          "   Name = MyCatalog\n"
                                          "   dbname = \"dozuze\"; dbuser = \"dozuze\"; dbpassword = \"x=y\"\n"
                                          "   dbsocket = \"/run/db.sock\"\n"
                                          "}\n\n"));
    struct stat status;
    ASSERT_EQ(stat(path("/etc/daruzuziduve.zeva").c_str(), &status), 0);
    // The file holds passwords in plain text: the 0644 from above must have become 0600, also when
    // the file existed before.
    EXPECT_EQ(status.st_mode & 0777, 0600u);

    // Of 200 letters 127 are kept. The line break in the expected text makes a 128th letter fail
    // the test.
    text = with("SerName=" + std::string(200, 'n') + "\n");
    EXPECT_THAT(text, HasSubstr("   Name =" + std::string(127, 'n') + "\n"));
    EXPECT_THAT(text, Not(HasSubstr("dbsocket")));
}

TEST_F(BaseConfig, TheBaseIsAWholeConfiguration) {
    // A quote, a backslash and a semicolon mean something to the parser. They must be escaped on
    // writing so that the catalog's password reads back below exactly as it was set.
    with("Password=pw\ndbpwd=a\"b\\c;\n");
    // The global owns its string, so the old one is freed before a copy takes its place.
    bfree_and_null(configfile);
    configfile = bstrdup(path("/etc/daruzuziduve.zeva").c_str());
    start_configuration();
    EXPECT_STREQ(director->hdr.name, "duvezederevu");
    EXPECT_EQ(director->fdconnecttimeout, 1800);
    // The resources found below belong to this generation. They may be used until it is unpinned,
    // and not after.
    ConfigGeneration* generation = pin_configuration();
    auto* restore = reinterpret_cast<JOB*>(find_resource(generation, R_JOB, "Restore"));
    ASSERT_TRUE(restore);
    EXPECT_STREQ(restore->client->hdr.name, "default");
    EXPECT_STREQ(restore->client->password, director->password);
    EXPECT_STREQ(restore->where, "/tmp/");
    EXPECT_STREQ(restore->client->catalog->password, "a\"b\\c;");
    unpin_configuration(generation);

    // What an earlier run has left in the working directory goes, and only that.
    bstrncpy(my_name, "duvezederevu");
    const char* stale[] = {"/working/duvezederevu.restore.3.bsr", "/working/duvezederevu.Job.1.mail"};
    // Each of these misses one condition: the first has an ending that isn't cleaned up, the
    // second begins with another name, and in the third the name goes on where a dot must follow.
    const char* kept[] = {"/working/duvezederevu.9801.state", "/working/x.restore.3.bsr",
                          "/working/duvezederevu2.restore.3.bsr"};
    for (const char* name : stale) {
        std::ofstream(path(name)) << "x";
    }
    for (const char* name : kept) {
        std::ofstream(path(name)) << "x";
    }
    cleanup_old_files();
    for (const char* name : stale) {
        EXPECT_FALSE(std::filesystem::exists(path(name))) << name;
    }
    for (const char* name : kept) {
        EXPECT_TRUE(std::filesystem::exists(path(name))) << name;
    }
    EXPECT_TRUE(free_configuration());
    bfree_and_null(configfile);
}

TEST_F(BaseConfig, ATestOrASecondStartLeavesTheFileOfARunningDirectorAlone) {
    std::string file = path("/etc/daruzuziduve.zeva");
    std::string pid_file = path("/working/duvezederevu.9801.pid");
    // Puts a marker into the file, starts, and returns the first eight letters: "resource" when
    // the marker survived, "Director" when a new base was written.
    auto starts_with = [&](bool test) {
        std::ofstream(file) << "resources of clients and jobs";
        start_base_config(test);
        return generated().substr(0, 8);
    };
    EXPECT_EQ(starts_with(true), "resource");
    EXPECT_EQ(starts_with(false), "Director");
    // The parent is a process that surely runs and isn't the test itself, so the PID file looks
    // like that of a living director.
    std::ofstream(pid_file) << getppid();
    EXPECT_EQ(starts_with(false), "resource");
    std::ofstream(pid_file) << 0x3fffffff; // nobody's
    EXPECT_EQ(starts_with(false), "Director");
    // Even a mere test of the configuration writes the base when there is none, since it would
    // have nothing to read.
    std::filesystem::remove(file);
    start_base_config(true);
    EXPECT_EQ(generated().substr(0, 8), "Director");
}

TEST_F(BaseConfig, AFullDiskLeavesTheFileInItsPlace) {
    const std::string file = path("/etc/daruzuziduve.zeva");
    std::filesystem::remove(file + LAST_CONFIG);
    std::ofstream(file) << "resources of clients and jobs";
    // Exceeding the limit raises this signal, which would end the process. Ignored, it lets the
    // write fail with an error, much as on a full disk.
    signal(SIGXFSZ, SIG_IGN);
    rlimit usual, full;
    getrlimit(RLIMIT_FSIZE, &usual);
    full = usual;
    // Just the soft limit falls to zero. The hard one stays, so the usual limit can be set again
    // without privileges.
    full.rlim_cur = 0;
    setrlimit(RLIMIT_FSIZE, &full);
    start_base_config(false);
    // The limit goes back before anything is checked, since the test framework may have to write
    // to a file itself.
    setrlimit(RLIMIT_FSIZE, &usual);
    EXPECT_EQ(generated(), "resources of clients and jobs");
}

} // namespace
