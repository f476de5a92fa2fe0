// Which director plug-ins are loaded, and what one hears of a job.
#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "director/job/job_fixture.h"
#include "lib/messages/deliver.h"
#include "lib/process/plugin.h"

namespace {

// Filled by the callback, which captures nothing and so needs a global. Each load empties it
// first, so a check sees only what the latest load said.
std::string messages;

class DirPlugins : public JobTest {
protected:
    DirPlugins()
        : JobTest("Job { Name = Back; Type = Restore; AgentType = file_system; Client = fd1; FileSet = Etc; Storage = "
                  "File; "
                  "Pool = Default; Messages = Standard }") {
        setenv("WATCHER_LOG", (file_.folder + "/events").c_str(), 1);
        register_message_callback([](int, const char* text) { messages += text; });
    }
    // Settings of the environment would outlast the fixture and reach later tests in this process.
    // This runs before the base class frees the configuration.
    ~DirPlugins() override {
        register_message_callback(nullptr);
        unload_plugins();
        for (const char* setting : {"WATCHER_LOG", "WATCHER_MAGIC", "WATCHER_VERSION", "WATCHER_SIZE", "WATCHER_ILL"})
            unsetenv(setting);
    }
    // Finds the plug-ins beside the test program itself, so the working directory doesn't matter.
    static void load() {
        messages.clear();
        load_dir_plugins((std::filesystem::read_symlink("/proc/self/exe").parent_path() / "plugins/director").c_str());
    }
    std::string events() const {
        std::ifstream lines(file_.folder + "/events");
        return std::string((std::istreambuf_iterator<char>(lines)), {});
    }
};

TEST_F(DirPlugins, OneForAnotherDaemonOrVersionIsRefused) {
    // Each case is a setting, its wrong value and a part of the expected complaint.
    const char* cases[][3] = {
        {"WATCHER_MAGIC", "*FDPluginData*",
         "magic wrong. Plugin=job-watcher-dir.so wanted=*DirPluginData* got=*FDPlug"},
        {"WATCHER_VERSION", "2", "Plugin version incorrect. Plugin=job-watcher-dir.so wanted=1 got=2"},
        {"WATCHER_SIZE", "48", "Plugin size incorrect. Plugin=job-watcher-dir.so wanted=56 got=48"},
    };
    for (const auto& [setting, value, complaint] : cases) {
        setenv(setting, value, 1);
        load();
        // Taken back at once, so that each case fails for its own reason and the last load meets
        // none.
        unsetenv(setting);
        EXPECT_THAT(messages, testing::HasSubstr(complaint));
        EXPECT_FALSE(bplugin_list);
    }
    load();
    EXPECT_THAT(messages, testing::HasSubstr("Loaded plugin: job-watcher-dir.so\n"));
}

TEST_F(DirPlugins, OnlyOneThatWorksHearsOfJobsThatGoOn) {
    load();
    DirJcr* jcr = new_job("Back");
    // With the write storage gone, the "File" in the noted event has to come from elsewhere in the
    // record.
    free_wstorage(jcr);
    new_plugins(jcr);
    EXPECT_EQ(generate_plugin_event(jcr, DIR_EVENT_JOB_RUN), 0);
    jcr->setJobStatus(JS_CANCELED);
    // For a cancelled job the result is 8 and the plug-in isn't called: the log has no line for
    // this event.
    EXPECT_EQ(generate_plugin_event(jcr, DIR_EVENT_JOB_END), 8);
    free_jcr(jcr);

    // Now new_plugin fails, so the next job's event returns 0 but leaves no line.
    setenv("WATCHER_ILL", "1", 1);
    jcr = new_job("Back");
    new_plugins(jcr);
    EXPECT_EQ(generate_plugin_event(jcr, DIR_EVENT_JOB_RUN), 0);
    free_jcr(jcr);
    // One event from the first job only, yet "freed" twice: free_plugin is also called for the job
    // whose new_plugin failed.
    EXPECT_EQ(events(), "4 Back 0 File\nfreed\nfreed\n");
}

} // namespace
