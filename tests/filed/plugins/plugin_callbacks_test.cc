// What a plug-in gets when it asks the daemon for something.
#include <sys/stat.h>

#include <fstream>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "filed/plugins/plugin_host.h"
#include "findlib/tree.h"
#include "lib/core/pool.h"
#include "lib/messages/deliver.h"
#include "lib/messages/report.h"
#include "support/fd_harness.h"

using testing::HasSubstr;
using testing::UnorderedElementsAre;

namespace {

// Calls the functions in `bfuncs` directly, as a plug-in would, for a job that is built by hand
// and not by a director. SetUp gives the job an empty file set and ties it to `context` through
// `own`, and TearDown takes it all apart again. Job messages reach the test's `messages` through
// this pointer, because the callback captures nothing. Those from threads other than the job's
// wait until dequeue_messages is called.
std::string* heard; // job messages

class Callbacks : public testing::Test {
protected:
    static void SetUpTestSuite() { start_file_daemon(); }
    void SetUp() override {
        jcr = new_jcr<FD_JCR>([](JCR* job) { free_and_null_pool_memory(fd(job)->last_fname); });
        jcr->JobId = 7;
        jcr->set_job_name("callbacks.7");
        jcr->last_fname = get_pool_memory(PM_FNAME);
        jcr->ff = init_find_files();
        // No constructor runs for memory from bcalloc: the zeroes stand for an empty file set, and
        // both lists have to be set up by hand.
        jcr->ff->fileset = static_cast<findFILESET*>(bcalloc(1, sizeof(findFILESET)));
        jcr->ff->fileset->include_list.init(1, true);
        jcr->ff->fileset->exclude_list.init(1, true);
        own.jcr = jcr;
        heard = &messages;
        register_message_callback([](int, const char* text) { *heard += text; });
    }
    void TearDown() override {
        // What is still waiting must be delivered while the callback and `messages` exist. The
        // callback goes next, since the string behind `heard` dies with the test.
        dequeue_messages(jcr);
        register_message_callback(nullptr);
        free_fileset(jcr->ff);
        term_find_files(jcr->ff);
        jcr->ff = nullptr;
        free_jcr(jcr);
    }
    // Collects the names that a walk through the file set yields. The callback can't capture,
    // hence the static pointer to the local list. A folder's FT_DIRSTART is passed over, so that
    // it isn't listed on the way in.
    std::vector<std::string> walk() {
        static std::vector<std::string>* names;
        std::vector<std::string> found;
        names = &found;
        find_files(
            jcr, jcr->ff,
            [](JCR*, FF_PKT* ff, bool) {
                if (ff->type != FT_DIRSTART) names->push_back(ff->fname);
                return 1;
            },
            nullptr);
        return found;
    }

    FD_JCR* jcr;
    dozuze_ctx own = {};
    bpContext context = {&own, nullptr};
    std::string messages;
    TemporaryTree tree;
};

TEST_F(Callbacks, VariablesOfTheDaemonAreThereWithoutAJob) {
    const char* text = nullptr;
    int number = -1;
    bpContext nobody = {};
    // The name of the daemon is filled in although the call reports an error for want of a job.
    EXPECT_EQ(bfuncs.getDozuzeValue(&nobody, bVarFDName, &text), bRC_Error);
    EXPECT_STREQ(text, "test-fd");
    EXPECT_EQ(bfuncs.getDozuzeValue(&nobody, bVarJobId, &number), bRC_Error);
    EXPECT_EQ(bfuncs.getDozuzeValue(&context, static_cast<bVariable>(99), &number), bRC_OK);
    // Still the -1 from the start: neither the call without a job nor the unknown variable 99 has
    // written to it.
    EXPECT_EQ(number, -1);
    EXPECT_EQ(bfuncs.getDozuzeValue(&context, bVarJobId, &number), bRC_OK);
    EXPECT_EQ(number, 7);
    // Job 7 is the one that SetUp made and still runs; no job has the number 8, which counts as
    // ended.
    EXPECT_FALSE(bfuncs.CheckParentJobEnd(7));
    EXPECT_TRUE(bfuncs.CheckParentJobEnd(8));
}

TEST_F(Callbacks, TheFileSetCanBeChangedUntilItIsWalked) {
    const std::string mine = tree.file("mine"), out = tree.file("out"), more = tree.file("more.txt"),
                      other = tree.file("other.bak");
    EXPECT_EQ(bfuncs.AddInclude(&context, mine.c_str()), bRC_Error); // there is no block yet
    EXPECT_EQ(bfuncs.NewInclude(&context), bRC_OK);
    EXPECT_EQ(bfuncs.AddInclude(&context, tree.root.c_str()), bRC_OK);
    EXPECT_EQ(bfuncs.AddExclude(&context, out.c_str()), bRC_OK);
    EXPECT_EQ(bfuncs.AddOptions(&context, "e"), bRC_OK);
    EXPECT_EQ(bfuncs.AddWild(&context, "*.bak", ' '), bRC_OK);

    save_pkt file = {};
    file.fname = const_cast<char*>(other.c_str());
    file.statp = status_of(other);
    // AcceptFile must leave the walk's current file as it was, so a known name is put here and
    // looked for after the call.
    jcr->ff->fname = jcr->ff->link = const_cast<char*>(mine.c_str());
    EXPECT_EQ(bfuncs.AcceptFile(&context, &file), bRC_Skip);
    EXPECT_STREQ(jcr->ff->fname, mine.c_str());
    file.fname = const_cast<char*>(more.c_str());
    EXPECT_EQ(bfuncs.AcceptFile(&context, &file), bRC_OK);

    // "out" is missing because of AddExclude and "other.bak" because of the pattern; the folder
    // itself counts as an entry.
    EXPECT_THAT(walk(), UnorderedElementsAre(mine, more, tree.root));
    EXPECT_EQ(bfuncs.AddInclude(&context, other.c_str()), bRC_Error); // nobody would save it
}

TEST_F(Callbacks, AFileHasChangedSinceTheLastJobOrNot) {
    const std::string name = tree.file("file");
    save_pkt file = {};
    file.type = FT_REG;
    // The packet has no name yet, which is an error that also cancels the job. The calls below
    // still get their answers from the cancelled job.
    EXPECT_EQ(bfuncs.checkChanges(&context, &file), bRC_Error);
    EXPECT_TRUE(jcr->is_job_canceled());
    file.fname = const_cast<char*>(name.c_str());
    file.statp = status_of(name);
    // With a last job 100 seconds ahead the new file counts as unchanged, with one 100 seconds ago
    // as changed.
    set_find_options(jcr->ff, 1, time(nullptr) + 100);
    EXPECT_EQ(bfuncs.checkChanges(&context, &file), bRC_Seen);
    set_find_options(jcr->ff, 1, time(nullptr) - 100);
    EXPECT_EQ(bfuncs.checkChanges(&context, &file), bRC_OK);
}

TEST_F(Callbacks, MessagesFromAnyThreadFailOnlyTheJob) {
    // Makes this thread the job's own, so that the first message is delivered at once.
    set_jcr_in_tsd(jcr);
    bfuncs.JobMessage(&context, "file", 1, M_INFO, 0, "%s %lld\n", "number", 1LL << 40);
    EXPECT_THAT(messages, HasSubstr("JobId 7: number 1099511627776\n"));
    std::thread([&] {
        // An abort from a thread that isn't the job's marks the job as failed right away, while
        // its text waits and the process lives on.
        bfuncs.JobMessage(&context, "file", 1, M_ABORT, 0, "%s", std::string(3000, 'x').c_str());
    }).join();
    EXPECT_TRUE(jcr->is_JobStatus(JS_FATAL_ERROR));
    EXPECT_THAT(messages, testing::Not(HasSubstr("Fatal error"))); // it waits for the job's own thread
    dequeue_messages(jcr);
    EXPECT_THAT(messages, HasSubstr("Fatal error: xxx"));
    // The thread must let go of the job before TearDown frees it.
    set_jcr_in_tsd(NO_JCR_MARKER);
}

TEST_F(Callbacks, AScriptRunsBesideItsJob) {
    // The \001 arrives at the shell as a blank, so that "echo said" runs.
    EXPECT_EQ(bfuncs.StartScript(&context, "sh -c 'echo\001said; exit 3'"), 1);
    EXPECT_TRUE(bfuncs.check_script_isfinished());
    dequeue_messages(jcr);
    EXPECT_THAT(messages, HasSubstr("SBTLog: said\n"));
    EXPECT_THAT(messages, HasSubstr("SBTLog returned non-zero status=3"));

    const std::string pipe = tree / "pipe"; // it waits there until somebody writes
    mkfifo(pipe.c_str(), 0600);
    EXPECT_EQ(bfuncs.StartScript(&context, ("cat " + pipe).c_str()), 1);
    EXPECT_FALSE(bfuncs.check_script_isfinished());
    EXPECT_FALSE(bfuncs.StopScript(&context));
    // Opening the pipe releases cat, which then prints after StopScript; that output must not
    // become a job message.
    std::ofstream(pipe) << "too late\n";
    while (!bfuncs.check_script_isfinished()) std::this_thread::yield();
    dequeue_messages(jcr);
    EXPECT_THAT(messages, testing::Not(HasSubstr("too late")));
}

} // namespace
