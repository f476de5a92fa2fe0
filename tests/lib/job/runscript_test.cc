// The commands that run before and after jobs.
#include "lib/job/runscript.h"

#include <string>

#include <gtest/gtest.h>

#include "lib/core/list.h"
#include "lib/job/jcr.h"
#include "lib/messages/deliver.h"

namespace {

// Text of the messages since it was last cleared, filled by collect and read by the tests.
std::string messages;

// Cuts a job's prefix up to the first ": ", so "x JobId 0: text" is kept as "text". Lines without
// "JobId" stay whole.
void collect(int, const char* text) {
    std::string line = text;
    messages += line.substr(line.find("JobId") == line.npos ? 0 : line.find(": ") + 2);
}

struct RunScripts : testing::Test {
    RunScripts() {
        register_message_callback(collect);
        jcr = new_jcr(sizeof(JCR), nullptr);
        // Drops whatever creating the job may have reported.
        messages.clear();
    }
    ~RunScripts() override {
        // The callback is still registered here, so messages from the job's end go to collect too.
        free_jcr(jcr);
        register_message_callback(nullptr);
    }
    // The labels' scripts that run in a job of this status, as "before", "vss", "after".
    std::string run(int status, int when, bool on_success, bool on_failure) {
        RUNSCRIPT* script = new_runscript();
        script->set_command("%j", CONSOLE_CMD);
        script->set_target("%c"); // which has no console
        script->when = when;
        script->on_success = on_success;
        script->on_failure = on_failure;
        alist list(1, false);
        list.append(script);
        std::string ran;
        for (const char* label : {"ClientRunBeforeJob", "ClientAfterVSS", "AfterJob"}) {
            messages.clear();
            // Forced again before each label, because a failing script may have changed the
            // status.
            jcr->forceJobStatus(status);
            EXPECT_TRUE(run_scripts(jcr, &list, label));
            // A script that ran leaves a message. The seventh character tells the labels apart:
            // 'R' in ClientRunBeforeJob, 'A' in ClientAfterVSS, 'o' in AfterJob.
            ran += messages.empty() ? "" : label[6] == 'R' ? "before " : label[6] == 'A' ? "vss " : "after ";
        }
        free_runscripts(&list);
        return ran;
    }
    JCR* jcr;
};

} // namespace

TEST_F(RunScripts, run_at_their_moment_and_status) {
    // The moments are bits: 4 allows "vss", 3 the other two, 7 all three and 0 none. The status
    // then narrows them, so 'T' with 3 gives just "after ".
    const struct {
        int status, when;
        bool on_success, on_failure;
        const char* ran;
    } cases[] = {
        {'R', 3, true, false, "before "},
        {'T', 3, true, false, "after "},
        {'T', 0, true, true, ""},
        {'D', 3, true, false, ""},
        {'D', 7, false, true, "before after "},
        {'f', 7, false, true, "before vss after "},
        {'f', 7, true, false, ""},
        {'B', 4, true, false, "vss "},
        {'W', 7, true, true, "after "},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(run(c.status, c.when, c.on_success, c.on_failure), c.ran) << static_cast<char>(c.status) << c.when;
    }
}

TEST_F(RunScripts, output_and_failure_reach_the_job) {
    RUNSCRIPT* first = new_runscript();
    first->set_command("sh -c \"echo one; echo two; exit 1\"");
    first->when = SCRIPT_After;
    // Copied once command and moment are set, so that the target is the one difference.
    RUNSCRIPT* elsewhere = copy_runscript(first);
    elsewhere->set_target("client-fd");
    alist list(2, false);
    list.append(elsewhere);
    list.append(first);
    jcr->forceJobStatus(JS_TERMINATED);
    run_scripts(jcr, &list, "AfterJob");
    EXPECT_NE(messages.find("AfterJob: run shell command \"sh -c \"echo one; echo two; exit 1\"\""), messages.npos);
    EXPECT_NE(messages.find("AfterJob: one\n"), messages.npos);
    EXPECT_NE(messages.find("AfterJob: two\n"), messages.npos);
    EXPECT_NE(messages.find("Runscript: AfterJob returned non-zero status=1. ERR=Child exited with code 1\n"),
              messages.npos)
        << messages;
    // A second hit would mean that the script meant for the client ran here too.
    EXPECT_EQ(messages.find("run shell command", messages.find("run shell command") + 1), messages.npos);
    EXPECT_TRUE(jcr->is_JobStatus(JS_ERROR_TERMINATED));

    messages.clear();
    first->set_command("/no/such/program");
    first->fail_on_error = false;
    jcr->forceJobStatus(JS_TERMINATED);
    jcr->JobErrors = 0;
    // Without fail_on_error a failure still returns false, but neither the error count nor the
    // status changes.
    EXPECT_FALSE(first->run(jcr, "AfterJob"));
    EXPECT_EQ(jcr->JobErrors, 0u);
    EXPECT_NE(messages.find("status=208. ERR=No such file or directory"), messages.npos) << messages;
    EXPECT_TRUE(jcr->is_JobStatus(JS_TERMINATED));
    // Now run gives up before it reports anything.
    jcr->stop_scripts = true;
    messages.clear();
    EXPECT_FALSE(first->run(jcr, "AfterJob"));
    EXPECT_EQ(messages, "");
    free_runscripts(&list);
}
