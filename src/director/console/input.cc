// Questions to the operator in the middle of a command, and looking up the command's arguments. A question is over when
// it has a usable answer, when the operator leaves it with ".", or when there is nobody to ask.
#include <libintl.h>
#include <strings.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "applog/clog.h"
#include "director/console/commands.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"
#include "lib/text/scan.h"
#include "lib/text/sellist.h"

// --- Reading answers ------------------------------------------------------------------------------------------------

bool get_cmd(UAContext* ua, const char* prompt, bool subprompt) {
    BSOCK* sock = ua->sock;
    // Emptied before the first way out, so that a question that fails early doesn't leave the old
    // command line behind to be taken for an answer.
    ua->cmd[0] = 0;
    if (!sock || ua->batch) return false;
    // A program is told that input is wanted before the prompt arrives. A person, or a program at
    // a subprompt, gets the signal after it.
    bool program = ua->api != 0 && !subprompt;
    if (program) ua->signal(BNET_TEXT_INPUT);
    ua->send_msg("%s", translated(ua, prompt));
    if (!program) ua->signal(BNET_SUB_PROMPT);

    int32_t length;
    do {
        length = sock->recv();
        // A length of -1 is a signal and is skipped. Anything lower, or a stopped socket, ends the
        // question, as otherwise the loop would go on reading a dead connection.
        if (sock->is_stop() || length < -1) return false;
    } while (length < 0); // a signal
    pm_strcpy(ua->cmd, sock->msg);
    strip_trailing_junk(ua->cmd);
    LOGMSG(AL_DEBUG, "sock-recv-msg=%s", ua->cmd);
    // The messages are shown, but the question isn't repeated here: the text goes back to the
    // caller like another answer. A caller that can't use it, such as get_pint, asks again.
    if (strcmp(ua->cmd, ".messages") == 0) qmessagescmd(ua, ua->cmd);
    return strcmp(ua->cmd, ".") != 0;
}

bool get_pint(UAContext* ua, const char* prompt) {
    // The wording of the prompt decides: only one that begins with "Enter slot" takes an empty
    // answer, which leaves both values at 0. Rewording such a prompt changes what it accepts.
    const bool may_be_empty = strncmp(prompt, "Enter slot", 10) == 0;
    ua->pint32_value = 0;
    ua->int64_value = 0;
    while (get_cmd(ua, prompt)) {
        if (!ua->cmd[0] && may_be_empty) return true;
        if (is_a_number(ua->cmd)) {
            errno = 0;
            double number = strtod(ua->cmd, nullptr);
            // Converting a double of 2^63 or more to int64 is undefined, so the range is tested
            // before the cast. A fraction that gets this far is cut off: 2.7 becomes 2.
            if (errno == 0 && number >= 0 && number < 0x1p63) {
                ua->int64_value = static_cast<int64>(number);
                // Keeps only the low 32 bits: 4294967297 is 1 here and whole in int64_value. Range
                // checks such as that of pick_choice therefore use int64_value.
                ua->pint32_value = static_cast<uint32_t>(ua->int64_value);
                return true;
            }
        }
        ua->warning_msg("Expected a positive integer, got: %s\n", ua->cmd);
    }
    return false;
}

bool is_yesno(const char* text, int* value) {
    // The English word is accepted beside its translation, in either case.
    auto is = [text](const char* word) { return strcasecmp(text, word) == 0 || strcasecmp(text, gettext(word)) == 0; };
    *value = is("yes");
    // *value is 0 for a no and also for text that is neither, so only the return value tells them
    // apart.
    return *value != 0 || is("no");
}

bool get_yesno(UAContext* ua, const char* prompt) {
    ua->pint32_value = 0;
    for (;;) {
        // Sent again in each round, since each get_cmd is a new question to the console.
        ua->signal_kind(BNET_YES_NO_INPUT);
        if (!get_cmd(ua, prompt)) return false;
        size_t length = strlen(ua->cmd);
        if (length < 1 || length > 3) continue;
        int answer;
        if (is_yesno(ua->cmd, &answer)) {
            ua->pint32_value = static_cast<uint32_t>(answer);
            return true;
        }
        ua->warning_msg("Invalid response. You must answer yes or no.\n");
    }
}

int get_enabled(UAContext* ua, const char* text) {
    // Three states, not two: "archived" is 2, beside 1 for on and 0 for off. A refusal is -1,
    // which lies outside these.
    static constexpr struct {
        const char* word;
        int value;
    } words[] = {{"yes", 1}, {"true", 1}, {"no", 0}, {"false", 0}, {"archived", 2}};
    for (const auto& word : words) {
        if (strcasecmp(text, word.word) == 0) return word.value;
    }
    int64 value = str_to_int64(text);
    if (value >= 0 && value <= 2) return static_cast<int>(value);
    ua->error_msg("Invalid Enabled value, it must be yes, no, archived, 0, 1, or 2\n");
    return -1;
}

bool is_comment_legal(UAContext* ua, const char* text) {
    // `ua` may be null: the caller then gets the verdict alone, without a message.
    if (const char* illegal = strpbrk(text, "'<>&\\\"")) {
        if (ua) ua->error_msg("Illegal character \"%c\" in a comment.\n", *illegal);
        return false;
    }
    size_t length = strlen(text);
    if (length == 0) {
        if (ua) ua->error_msg("Comment must be at least one character long.\n");
        return false;
    }
    // The longest comment is one byte shorter than MAX_NAME_LENGTH, which leaves room for the
    // closing zero.
    if (length >= MAX_NAME_LENGTH) {
        if (ua) ua->error_msg("Comment too long.\n");
        return false;
    }
    return true;
}

bool get_selection_list(UAContext* ua, sellist& selection, const char* prompt, bool subprompt) {
    while (get_cmd(ua, prompt, subprompt)) {
        // Text that can't be parsed brings the message of the list itself and then the same
        // question again.
        if (selection.set_string(ua->cmd, true)) return true;
        ua->send_msg("%s", selection.get_errmsg());
    }
    return false;
}

bool confirm_retention(UAContext* ua, utime_t* retention, const char* name) {
    auto show = [&] {
        char period[100];
        ua->info_msg("The current %s retention period is: %s\n", name, edit_utime(*retention, period, sizeof(period)));
    };
    show();
    // With "yes" on the command line the period is still shown, but nothing is asked.
    if (find_arg(ua, "yes") > 0) return true;
    for (;;) {
        if (!get_cmd(ua, "Continue? (yes/mod/no): ")) return false;
        int answer;
        if (strcasecmp(ua->cmd, gettext("mod")) == 0) {
            if (!get_cmd(ua, "Enter new retention period: ")) return false;
            // The new period goes straight into *retention and stays there even if the next answer
            // is no, so callers have to go by the return value. After a change the loop shows the
            // period and asks again: "mod" alone never confirms.
            if (!duration_to_utime(ua->cmd, retention)) ua->error_msg("Invalid period.\n");
        } else if (is_yesno(ua->cmd, &answer)) {
            return answer != 0;
        }
        show();
    }
}

// --- Arguments ------------------------------------------------------------------------------------------------------

int find_arg(UAContext* ua, const char* keyword) {
    // Argument 0 is the command word, so a hit is at least 1 and callers may test for > 0.
    for (int i = 1; i < ua->argc; i++) {
        if (strcasecmp(keyword, ua->argk[i]) == 0) return i;
    }
    return -1;
}

int find_arg_with_value(UAContext* ua, const char* keyword) {
    int i = find_arg(ua, keyword);
    // A keyword without a value counts as not found. Only its first occurrence is looked at.
    return i > 0 && ua->argv[i] ? i : -1;
}

const char* value_of_arg(UAContext* ua, const char* keyword) {
    int i = find_arg_with_value(ua, keyword);
    return i > 0 ? ua->argv[i] : nullptr;
}

int find_arg_keyword(UAContext* ua, const char** list) {
    // The result is a position in `list` and not among the arguments, so 0 is a hit. If several
    // arguments match, the one that comes first on the command line wins. `list` has to end with a
    // null.
    for (int i = 1; i < ua->argc; i++) {
        for (int j = 0; list[j]; j++) {
            if (strcasecmp(list[j], ua->argk[i]) == 0) return j;
        }
    }
    return -1;
}

// --- Numbered lists -------------------------------------------------------------------------------------------------

void clear_prompts(UAContext* ua) {
    // Frees the texts but keeps both arrays and max_prompts, which the next list uses again.
    for (int i = 0; i < ua->num_prompts; i++) {
        bfree_and_null(ua->prompts[i]);
        bfree_and_null(ua->prompt_values[i]);
    }
    ua->num_prompts = 0;
}

static void append_prompt(UAContext* ua, const char* prompt, const char* value) {
    // Both arrays share one count and grow together, to 10, 20, 40 and so on. A text and its value
    // therefore have the same index.
    if (ua->num_prompts == ua->max_prompts) {
        ua->max_prompts = ua->max_prompts == 0 ? 10 : ua->max_prompts * 2;
        size_t size = static_cast<size_t>(ua->max_prompts) * sizeof(char*);
        ua->prompts = static_cast<char**>(brealloc(ua->prompts, size));
        ua->prompt_values = static_cast<char**>(brealloc(ua->prompt_values, size));
    }
    ua->prompts[ua->num_prompts] = bstrdup(prompt);
    ua->prompt_values[ua->num_prompts++] = value ? bstrdup(value) : nullptr;
}

void start_prompt(UAContext* ua, const char* title) {
    clear_prompts(ua); // of a list that was begun and not asked
    // The title takes index 0, so the choices count from 1 and there are num_prompts - 1 of them.
    append_prompt(ua, title, nullptr);
}

void add_prompt(UAContext* ua, const char* prompt, const char* value) {
    // A choice is a duplicate if its text or its value is already there; the title isn't compared.
    // A duplicate gets no number, so later choices move up against the caller's own count.
    for (int i = 1; i < ua->num_prompts; i++) {
        if (strcmp(ua->prompts[i], prompt) == 0) return;
        if (value && ua->prompt_values[i] && strcmp(ua->prompt_values[i], value) == 0) return;
    }
    append_prompt(ua, prompt, value);
}

// Shows the list. False: there is nothing to ask, and the console knows why.
static bool offer_choices(UAContext* ua, const char* automsg) {
    // In batch mode the list goes out in its readable form even with the API on, since no answer
    // will be read.
    bool program = ua->api != 0 && !ua->batch;
    if (program) ua->signal(BNET_LIST_BEGIN);
    ua->send_msg("%s", translated(ua, ua->prompts[0]));
    for (int i = 1; i < ua->num_prompts; i++) {
        program ? ua->send_msg("%s", ua->prompts[i]) : ua->send_msg("%6d: %s\n", i, ua->prompts[i]);
    }
    if (program) ua->signal(BNET_LIST_END);
    if (ua->num_prompts == 1) {
        ua->error_msg("Selection list for \"%s\" is empty!\n", automsg);
    } else if (ua->batch) {
        ua->send_msg("Your request has multiple choices for \"%s\". Selection is not possible in batch mode.\n",
                     automsg);
    } else {
        return true;
    }
    return false;
}

// Asks for the number of one choice; 0 when the operator wants none.
static int pick_choice(UAContext* ua, const char* automsg, const char* message) {
    int choices = ua->num_prompts - 1;
    // Read and cleared in one step, so that the mark counts for this selection only, whichever way
    // it ends.
    bool wrong_name = std::exchange(ua->wrong_name, false);
    // A single choice is normally taken without asking. After a wrong name that would act on
    // something the operator didn't ask for.
    if (choices == 1 && wrong_name) {
        ua->error_msg("There is only the %s \"%s\". Nothing done.\n", automsg, ua->prompts[1]);
        return 0;
    }
    if (choices == 1) {
        if (ua->conn_kind != ConnectionKind::management)
            ua->send_msg("Automatically selected %s: %s\n", automsg, ua->prompts[1]);
        return 1;
    }
    // An empty list gets here too, and offer_choices reports it.
    if (!offer_choices(ua, automsg)) return 0;
    POOL_MEM question(PM_MESSAGE);
    Mmsg(question, "%s (1-%d): ", translated(ua, message), choices);
    for (;;) {
        ua->signal_kind(BNET_PICK_INPUT);
        if (!get_pint(ua, question.c_str())) {
            ua->info_msg("Selection aborted, nothing done.\n");
            return 0;
        }
        if (ua->int64_value >= 1 && ua->int64_value <= choices) return static_cast<int>(ua->int64_value);
        ua->warning_msg("Please enter a number between 1 and %d\n", choices);
    }
}

int do_prompt(UAContext* ua, const char* automsg, const char* message, char* prompt, int max_prompt) {
    if (prompt) *prompt = 0;
    int choice = pick_choice(ua, automsg, message);
    // Has to come before clear_prompts, which frees the text that is copied.
    if (choice > 0 && prompt) bstrncpy(prompt, ua->prompts[choice], max_prompt);
    clear_prompts(ua);
    // Choices count from 1 but the result from 0: the first choice gives 0, and the 0 of a
    // selection without a choice becomes -1.
    return choice - 1;
}

int do_keyword_prompt(UAContext* ua, const char* message, const char** list) {
    start_prompt(ua, "You have the following choices:\n");
    // Added in the order of `list`, so that the result of do_prompt is an index into it, provided
    // no entry occurs twice.
    for (int i = 0; list[i]; i++) add_prompt(ua, list[i]);
    return do_prompt(ua, "", message, nullptr, 0);
}

// Adds the choices of one answer. False: it named one that there isn't.
static bool take_choices(UAContext* ua, sellist& selection, alist* selected) {
    int choices = ua->num_prompts - 1;
    for (int64 number; (number = selection.next()) >= 0;) {
        if (number == 0) { // "all"
            // Copies, because do_alist_prompt frees the prompts at its end while `selected` lives
            // on with the caller.
            for (int i = 1; i <= choices; i++) selected->append(bstrdup(ua->prompts[i]));
            return true;
        }
        if (number > choices) {
            ua->warning_msg("Please enter a number between 1 and %d\n", choices);
            return false;
        }
        selected->append(bstrdup(ua->prompts[number]));
    }
    return true;
}

static int pick_choices(UAContext* ua, const char* automsg, const char* message, alist* selected) {
    int choices = ua->num_prompts - 1;
    // Tested before offer_choices, so the title of an empty list isn't shown here.
    if (choices == 0) {
        ua->error_msg("Selection list for \"%s\" is empty!\n", automsg);
        return -1;
    }
    if (choices == 1) {
        selected->append(bstrdup(ua->prompts[1]));
        if (ua->conn_kind != ConnectionKind::management)
            ua->send_msg("Automatically selected %s: %s\n", automsg, ua->prompts[1]);
        return 1;
    }
    if (!offer_choices(ua, automsg)) return -1;
    POOL_MEM question(PM_MESSAGE);
    Mmsg(question, "%s (1-%d): ", translated(ua, message), choices);
    sellist selection;
    do {
        ua->signal_kind(BNET_PICK_INPUT);
        if (!get_selection_list(ua, selection, question.c_str())) return -1;
    } while (!take_choices(ua, selection, selected));
    // The size of the whole list, so it is the number of choices only if the caller passed an
    // empty one.
    return selected->size();
}

int do_alist_prompt(UAContext* ua, const char* automsg, const char* message, alist* selected) {
    int count = pick_choices(ua, automsg, message, selected);
    // pick_choices has several ways out; clearing here covers them all.
    clear_prompts(ua);
    return count;
}
