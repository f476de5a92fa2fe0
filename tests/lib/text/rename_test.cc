// Rules that rename restored files.
#include "lib/text/rename.h"

#include <gtest/gtest.h>

#include <string>

#include "lib/core/memory.h"

namespace {

// The new name, or "none" when no rule could be read.
std::string renamed(const char* rules_text, const char* name, int rules_expected = 1) {
    // Each way out leaves the list released: a null result has nothing to free, and otherwise
    // free_bregexps empties the list before delete drops the list itself.
    alist* rules = get_bregexps(rules_text);
    if (!rules) return "none";
    EXPECT_EQ(rules->size(), rules_expected) << rules_text;
    char* result;
    bool changed = apply_bregexps(name, rules, &result);
    // Copied while the rules still exist. Nothing here frees result, and the buffer count at the
    // end of the table test leaves no room for one that is forgotten.
    std::string text = result;
    EXPECT_EQ(changed, text != name);
    free_bregexps(rules);
    delete rules;
    return text;
}

TEST(Rename, Table) {
    uint32_t before = sm_buffers;
    struct {
        const char* rules;
        const char* name;
        // Only the first match of a rule is replaced, even with the option g: "aaa" becomes "baa".
        // A group that took no part in the match gives nothing, so [\2] becomes "[]".
        const char* result;
        // Checked only when rules could be read, since renamed returns "none" before it compares
        // the count.
        int count;
    } const cases[] = {
        {"/a/b/", "xay", "xby", 1},
        {"/a/b/g", "aaa", "baa", 1},
        {"/a/b/", "xyz", "xyz", 1},
        {"!^!/restore!", "/etc/hosts", "/restore/etc/hosts", 1},
        {"!([^/])$!$1.old!", "/etc/hosts", "/etc/hosts.old", 1},
        {"!([^/])$!$1.old!", "/etc/", "/etc/", 1},
        {"!/TMP!!i", "/home/tmp/x", "/home/x", 1},
        {"/(a)(b)/$2$1/", "ab", "ba", 1},
        {"/(a)|(b)/[\\2]/", "a", "[]", 1},
        {"/a/$x\\y$/", "a", "$x\\y$", 1},
        {"/a/b/i,/c/d/", "Ac", "bd", 2},
        {"/a/b/ /c/d/", "ac", "bd", 2},
        {"/a/b/,  /c/d/ \n", "ac", "bd", 2},
        {"/a/b/,x/c/d/", "ac", "none", 0},
        {"/a/b/,/c/d/,/(/x/", "ac", "none", 0},
        {"!a\\!b!c!", "a!b", "c", 1},
        {"!a\\\\.b!c!", "a.b", "c", 1},
        {"/a/b", "a", "none", 0},
        {"a/b/", "a", "none", 0},
        {"/(/x/", "(", "none", 0},
        {"/a\\", "a", "none", 0},
        {"!^a++++++++++++++++++++++++++$!b!", "aa", "b", 1},
        {"", "a", "none", 0},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(renamed(c.rules, c.name, c.count), c.result) << c.rules;
    }
    // Rules that would cost a daemon its stack or its host the memory.
    std::string many_rules = "/a/b/";
    // Together with the first rule this makes 2001, and the whole list is refused, not cut short.
    for (int i = 0; i < 2000; i++) many_rules += ",/a?/b/";
    for (const std::string& rules : {"!" + std::string(25000, '(') + "!b!", std::string("!(a*)\\1b!b!"),
                                     std::string("!(a{200}){200}!b!"), many_rules}) {
        EXPECT_EQ(renamed(rules.c_str(), "a"), "none") << rules.substr(0, 50);
    }
    // Every $0 stands for the whole name, so 600000 of them with a name of 5000 characters would
    // make 3000000000 bytes, more than a 32-bit int can count.
    std::string repeated = "/^.*$/";
    for (int i = 0; i < 600000; i++) repeated += "$0";
    EXPECT_LT(renamed((repeated + "/").c_str(), std::string(5000, 'a').c_str()).size(), 1000000u);
    // A result longer than the buffer that it starts with.
    EXPECT_EQ(renamed("/(a+)/$1$1$1/", std::string(3000, 'a').c_str()), std::string(9000, 'a'));
    // The pool is closed before the count is compared, so that buffers it still holds don't look
    // like leaks.
    close_memory_pool();
    EXPECT_EQ(sm_buffers, before);
}

TEST(Rename, RulesFromPlainOptions) {
    auto build = [](const char* strip, const char* prefix, const char* suffix) {
        int size = bregexp_get_build_where_size(strip, prefix, suffix);
        // The buffer has exactly the size that was asked for, and the filling of 'x' would show up
        // in the result if the terminating zero were missing.
        std::string text(static_cast<size_t>(size), 'x');
        return std::string(bregexp_build_where(text.data(), size, strip, prefix, suffix));
    };
    std::string all = build("/tmp", "/r", ".bak");
    // The order matters: strip, then suffix, then prefix. "/tmp/a" becomes "/a", then "/a.bak",
    // then "/r/a.bak".
    EXPECT_EQ(all, "!/tmp!!i,!([^/])$!$1.bak!,!^!/r!");
    EXPECT_EQ(build(nullptr, "/x!y", nullptr), "!^!/x\\!y!");
    // Each separator inside a value gets a backslash, so four characters take eight and the
    // computed size has to allow for that.
    EXPECT_EQ(build("!!!!", "!!!!", "!!!!"), "!\\!\\!\\!\\!!!i,!([^/])$!$1\\!\\!\\!\\!!,!^!\\!\\!\\!\\!!");
    EXPECT_EQ(renamed(all.c_str(), "/tmp/a", 3), "/r/a.bak");

    alist none(1, false);
    char* result;
    // Without rules the call reports no change but still sets result, so callers can read it
    // either way.
    EXPECT_FALSE(apply_bregexps("/a", &none, &result));
    EXPECT_STREQ(result, "/a");
}

} // namespace
