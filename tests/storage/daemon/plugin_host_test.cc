// What plug-ins hear of jobs and devices, and what comes of a refusal.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "lib/process/plugin.h"
#include "played_director.h"
#include "storage/device/device_events.h"

using namespace sd_harness;

namespace {

// Two copies of one plug-in write what they hear into a common file, which events() reads and
// empties. The number of equal lines thus tells how many plug-ins an event reached. Environment
// variables tell the plug-ins how to behave in a test.
class PluginHost : public testing::Test {
protected:
    static void SetUpTestSuite() {
        configure();
        setenv("WATCHER_LOG", (folder + "/events").c_str(), 1);
        const auto built =
            std::filesystem::read_symlink("/proc/self/exe").parent_path() / "plugins/storage/watcher-sd.so";
        std::filesystem::create_directory(folder + "/plugins");
        // Under two names the same plug-in is loaded twice, which gives the two listeners that the
        // tests need.
        for (const char* name : {"one-sd.so", "two-sd.so"}) {
            std::filesystem::copy(built, folder + "/plugins/" + name);
        }
        load_sd_plugins((folder + "/plugins").c_str());
        pthread_t thread;
        pthread_create(&thread, nullptr, device_initialization, nullptr);
        // The devices are set up on another thread; the tests look them up by name and must not
        // begin before it is done.
        wait_for_init_done();
    }
    static void TearDownTestSuite() { unload_plugins(); }
    void TearDown() override {
        // The environment belongs to the whole process, so a refusal left here would reach into
        // the next test.
        unsetenv("WATCHER_REFUSES");
        unsetenv("WATCHER_ILL");
    }
    // Reading removes the file, so each call yields what has happened since the last one. Without
    // a file the text is empty.
    static std::string events() {
        const std::string log = folder + "/events";
        std::ifstream in(log);
        std::string text{std::istreambuf_iterator<char>(in), {}};
        std::filesystem::remove(log);
        return text;
    }
    // The same line from both plug-ins.
    static std::string twice(const std::string& line) { return line + "\n" + line + "\n"; }
};

TEST_F(PluginHost, TellsOfDevicesAndJobsUntilOneRefuses) {
    const std::string disk = " " + folder + "/volumes";
    // A line has the number of the event, the JobId and the subject. JobId 0 stands here because
    // no job exists yet.
    EXPECT_EQ(events(), twice("1 0 global") + twice("3 0" + disk));

    PlayedJob job(7);
    DCR* dcr = new_dcr(job.jcr, nullptr, device("disk1"), true);
    job.jcr->dcr = dcr;
    // The job has no plug-in contexts before new_plugins(), so the event succeeds unheard; the
    // comparison below finds no line with a 5.
    EXPECT_EQ(generate_plugin_event(job.jcr, bsdEventDeviceReserve, dcr), bRC_OK); // before it has contexts
    new_plugins(job.jcr);
    EXPECT_TRUE(device_open_event(dcr));
    EXPECT_EQ(events(), twice("4 7" + disk));

    setenv("WATCHER_REFUSES", "5", 1);
    EXPECT_EQ(generate_plugin_event(job.jcr, bsdEventDeviceReserve, dcr), bRC_Error);
    // One line instead of two: the first refusal ends the round, and the second plug-in isn't
    // asked.
    EXPECT_EQ(events(), "5 7" + disk + "\n");
    setenv("WATCHER_REFUSES", "4", 1);
    EXPECT_FALSE(device_open_event(dcr));
    EXPECT_TRUE(job.jcr->is_job_canceled());
    // Discards the lines of the refused opening, so that the next comparison starts empty.
    events();

    // A job that has failed only ends.
    EXPECT_EQ(generate_plugin_event(job.jcr, bsdEventDeviceOpen, dcr), bRC_Cancel);
    EXPECT_EQ(generate_plugin_event(job.jcr, bsdEventDeviceClose, dcr), bRC_OK);
    EXPECT_EQ(generate_plugin_event(job.jcr, bsdEventJobEnd), bRC_OK);
    // The opening left no line, for a cancelled job gets bRC_Cancel without the plug-ins being
    // asked. Closing and the end of the job still reach both.
    EXPECT_EQ(events(), twice("6 7" + disk) + twice("2 7 -"));
    free_dcr(dcr);
    free_plugins(job.jcr);
    // Freeing a second time must do no harm.
    free_plugins(job.jcr);
}

TEST_F(PluginHost, OneThatCannotStartForAJobIsLeftOut) {
    setenv("WATCHER_ILL", "1", 1);
    // Drops what loading the plug-ins has logged, in case this test runs alone.
    events();
    PlayedJob job(8);
    new_plugins(job.jcr);
    EXPECT_EQ(generate_plugin_event(job.jcr, bsdEventJobStart), bRC_OK);
    // The event counts as successful although neither plug-in heard it: one that can't start for a
    // job doesn't make the job fail.
    EXPECT_EQ(events(), "");
    free_plugins(job.jcr);
}

} // namespace
