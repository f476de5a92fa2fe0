// The pieces that commands are made of: questions, arguments, access lists and output.
#include "console_fixture.h"
#include "lib/text/sellist.h"

namespace {

using testing::HasSubstr;

// Calls the building blocks directly inside converse, which queues the answers in advance and
// follows them with a few "." lines, so a question too many is left instead of hanging. The text
// it returns leaves out signals.
class Dialogue : public ConsoleTest {
protected:
    Dialogue() : ConsoleTest("") {}
};

TEST_F(Dialogue, AnswersAreCheckedAndAskedAgain) {
    // The first question uses up five answers: -1, x, 1e99 and the empty line are refused, and 7.9
    // is cut to 7. The second takes 4294967299, which is 2^32 + 3 and fits only int64_value. The
    // third meets the "." that converse adds, and leaves 0 behind.
    std::string shown = converse({"-1", "x", "1e99", "", "7.9", "4294967299"}, [&] {
        EXPECT_TRUE(get_pint(ua_, "How many? "));
        EXPECT_EQ(ua_->pint32_value, 7u);
        EXPECT_TRUE(get_pint(ua_, "How many? "));
        EXPECT_EQ(ua_->int64_value, 4294967299);
        EXPECT_FALSE(get_pint(ua_, "How many? ")) << "\".\" leaves every question";
        EXPECT_EQ(ua_->int64_value, 0);
    });
    EXPECT_THAT(shown, HasSubstr("Expected a positive integer, got: -1\n"));
    converse({"", "12"}, [&] {
        // For this prompt an empty line counts as 0, though the same function asked again after an
        // empty line above.
        EXPECT_TRUE(get_pint(ua_, "Enter slot (0 for none): "));
        EXPECT_EQ(ua_->pint32_value, 0u);
        EXPECT_TRUE(get_pint(ua_, "Enter slot (0 for none): "));
        EXPECT_EQ(ua_->pint32_value, 12u);
    });
    shown = converse({"", "perhaps", "y", "YES", "no", "."}, [&] {
        EXPECT_TRUE(get_yesno(ua_, "Sure? ") && ua_->pint32_value == 1);
        EXPECT_TRUE(get_yesno(ua_, "Sure? ") && ua_->pint32_value == 0);
        EXPECT_FALSE(get_yesno(ua_, "Sure? "));
    });
    // Six answers make six prompts. The empty line and "perhaps" are asked again without a word,
    // "y" draws the complaint because the word must be complete, and "YES" shows that case doesn't
    // matter.
    EXPECT_EQ(shown, "Sure? Sure? Sure? Invalid response. You must answer yes or no.\nSure? Sure? Sure? ");
    // A bad range discards the whole answer, and the question is put again; the good list comes
    // out with its range 4-6 written in full.
    shown = converse({"5-3", "2,4-6"}, [&] {
        sellist selection;
        EXPECT_TRUE(get_selection_list(ua_, selection, "Which? "));
        EXPECT_STREQ(selection.get_expanded_list(), "2,4,5,6");
    });
    EXPECT_EQ(shown, "Which? Range end not bigger than start.\nWhich? ");
    shown = converse({"mod", "soon", "mod", "3 days", "yes"}, [&] {
        // Leaves just the command word, so no argument can settle the question in place of the
        // operator.
        ua_->argc = 1;
        utime_t period = 86400;
        EXPECT_TRUE(confirm_retention(ua_, &period, "Volume"));
        EXPECT_EQ(period, 3 * 86400);
    });
    // After "soon" the period is still 86400 seconds, and it is shown as 1 day before the operator
    // may try again. Only the final "yes" ends the dialogue.
    EXPECT_THAT(shown, HasSubstr("Invalid period.\nThe current Volume retention period is: 1 day \n"));
}

TEST_F(Dialogue, AListThatIsNotAskedGoesWithItsSession) {
    uint32_t blocks = 0;
    for (bool again : {false, true}) { // the first one fills the pools
        // The count is taken before the second session, when the pools are full, so a prompt list
        // that free_ua_context left behind would show as a higher number at the end.
        if (again) blocks = sm_buffers;
        UAContext* session = new_ua_context(control_);
        start_prompt(session, "Select Job(s):\n");
        add_prompt(session, "JobId=1", "one");
        free_ua_context(session);
    }
    EXPECT_EQ(sm_buffers, blocks);
}

TEST_F(Dialogue, WordsAndArguments) {
    // The numbers 0 to 2 are the valid states. A number outside them gives -1, while the word x
    // gives 0.
    const std::pair<const char*, int> states[] = {{"YES", 1}, {"false", 0}, {"Archived", 2}, {"2", 2},
                                                  {"x", 0},   {"3", -1},    {"-1", -1}};
    // A comment needs 1 to 127 characters, and a quote or a backslash makes it illegal.
    const std::pair<std::string, bool> comments[] = {{"a b", true},
                                                     {"", false},
                                                     {"it's", false},
                                                     {"a\\b", false},
                                                     {std::string(127, 'x'), true},
                                                     {std::string(128, 'x'), false}};
    converse({}, [&] {
        for (auto [word, state] : states) EXPECT_EQ(get_enabled(ua_, word), state) << word;
    });
    for (const auto& [text, legal] : comments) EXPECT_EQ(is_comment_legal(nullptr, text.c_str()), legal) << text;

    pm_strcpy(ua_->cmd, "client a Client=x job= \"where=/a b\" client=y");
    parse_ua_args(ua_);
    // The search starts after the command word, ignores case and stops at the first match: index 0
    // is "client" itself, 2 is Client=x and 5 is client=y. For a value the = is enough, so the
    // empty job= is found while the bare word a is not.
    EXPECT_EQ(find_arg(ua_, "client"), 2);
    EXPECT_EQ(find_arg_with_value(ua_, "JOB"), 3);
    EXPECT_EQ(find_arg_with_value(ua_, "a"), -1);
    EXPECT_STREQ(ua_->argv[4], "/a b");

    // Texts that no command line could carry, and one from the old arguments.
    const char* odd = "a\"b\\ c=d";
    // The third value points into the arguments that the call is about to replace, so it has to be
    // copied before they are overwritten.
    Argument arguments[] = {{"restore", nullptr}, {"where", odd}, {"client", ua_->argv[2]}, {"job", ""}};
    ASSERT_TRUE(set_ua_args(ua_, arguments, 4));
    EXPECT_EQ(ua_->argc, 4);
    EXPECT_STREQ(ua_->argv[1], odd);
    EXPECT_STREQ(ua_->argv[2], "x");
    EXPECT_EQ(find_arg_with_value(ua_, "job"), 3);
    // The array has only four entries, so the count must be refused before any of them is read.
    EXPECT_FALSE(set_ua_args(ua_, arguments, MAX_CMD_ARGS + 1));
}

TEST_F(Dialogue, AccessLists) {
    // The false keeps the lists from freeing their entries, which are string literals.
    alist everything(1, false), some(3, false);
    everything.append(const_cast<char*>("*ALL*"));
    for (const char* entry : {"*all*", "alpha", "/tmp/x"}) some.append(const_cast<char*>(entry));
    CONSOLE console = {};
    console.ACL_lists[CLIENT_ACL] = &everything;
    console.ACL_lists[JOB_ACL] = &some;
    // In the list for jobs *all* stands beside other entries and doesn't open it: beta is refused.
    // Names with / or ; are refused even to an unlimited console or under *ALL*, but a path for
    // WHERE_ACL may have slashes. With no list at all, only the empty path is allowed.
    const struct {
        bool limited;
        int acl;
        const char* name;
        bool allowed;
    } cases[] = {
        {false, JOB_ACL, "any", true},    {false, JOB_ACL, "a/b", false}, {false, WHERE_ACL, "/a/b", true},
        {true, CLIENT_ACL, "any", true},  {true, JOB_ACL, "ALPHA", true}, {true, JOB_ACL, "beta", false},
        {true, CLIENT_ACL, "a;b", false}, {true, POOL_ACL, "any", false}, {true, WHERE_ACL, "", true},
        {true, WHERE_ACL, "/tmp", false},
    };
    for (const auto& one : cases) {
        ua_->console_res = one.limited ? &console : nullptr;
        EXPECT_EQ(acl_access_ok(ua_, one.acl, one.name), one.allowed) << one.acl << " " << one.name;
    }
    EXPECT_FALSE(have_restricted_acl(ua_, CLIENT_ACL));
    EXPECT_TRUE(have_restricted_acl(ua_, JOB_ACL));
    // A missing list denies every name and yet doesn't count as restricted, so false here doesn't
    // mean that access is granted.
    EXPECT_FALSE(have_restricted_acl(ua_, POOL_ACL));
    // The console is a local variable; the session outlives it and must not keep its address.
    ua_->console_res = nullptr;
}

TEST_F(Dialogue, OutputKeepsItsOrderAndItsLength) {
    std::string longest(2500000, 'x');
    std::string shown = converse({}, [&] {
        {
            HeldOutput outer(ua_);
            ua_->send_msg("one ");
            prtit(ua_, "two ");
            {
                HeldOutput inner(ua_);
                ua_->send_msg("%s ", "three");
            }
            // The end of the inner scope sends nothing while the outer one still holds. Both ways
            // of printing go into the same held text, which keeps their order.
            EXPECT_EQ(ua_->sock->out_msg_no, 0u);
        }
        ua_->send_msg("%s", longest.c_str()); // more than a console takes in one message
    });
    EXPECT_EQ(shown, "one two three " + longest);
}

TEST_F(Dialogue, ARunScriptUsesOnlyItsCommands) {
    // Static, because a lambda handed over as a plain function pointer can't capture anything.
    static std::string messages;
    register_message_callback([](int, const char* text) { messages += text; });
    EXPECT_TRUE(run_console_command(nullptr, "version"));
    EXPECT_FALSE(run_console_command(nullptr, "label storage=File"));
    EXPECT_FALSE(run_console_command(nullptr, ""));
    JcrRef job(new_dir_jcr());
    job->JobId = 77;
    EXPECT_FALSE(run_console_command(job.get(), "relabel storage=File"));
    // The job is released while the callback is still registered, so that what it reports at its
    // end is collected too.
    job.reset();
    register_message_callback(nullptr);
    EXPECT_THAT(messages, HasSubstr("JobId 77: Can't use relabel command in a runscript"))
        << "the job's log has the reason";
    EXPECT_THAT(messages, HasSubstr("backup1 Version: 4.0"));
    EXPECT_THAT(messages, HasSubstr("Can't use label command in a runscript"));
    EXPECT_THAT(messages, HasSubstr("label: is an invalid command.\n"));
}

} // namespace
