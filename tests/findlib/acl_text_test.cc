// Access control lists as text and as the system keeps them.
#include "findlib/acl_text.h"

#include <gtest/gtest.h>

namespace {

// Through the system's form and back.
std::string again(const std::string& text) {
    std::string access, defaults, result;
    if (!acl_from_text(text, access, defaults)) return "refused";
    // The two lists are kept apart by the system but share one text. The access list goes first,
    // since append_acl_text adds to what result already holds. A list that the text doesn't
    // mention stays empty and is left out.
    if (!access.empty() && !append_acl_text(result, access, false)) return "bad access list";
    if (!defaults.empty() && !append_acl_text(result, defaults, true)) return "bad default list";
    return result;
}

} // namespace

TEST(AclText, ComesBackAsItWas) {
    const std::string access = "user::rwx,user:1001:r-x,group::r--,group:4:-w-,mask:rwx,other:---";
    EXPECT_EQ(again(access), access);
    // 4294967294 is the largest number accepted for a user; the next one is refused below.
    const std::string both = "user::rwx,group::r-x,other:r-x,default:user::rwx,default:user:4294967294:--x,"
                             "default:group::r-x,default:mask:r-x,default:other:---";
    EXPECT_EQ(again(both), both);
    EXPECT_EQ(again("default:user::r--"), "default:user::r--");
}

TEST(AclText, OtherSystemsWriteItInOtherWays) {
    // "same" is what again returns: the text in its one normal form, or "refused". A number in the
    // fourth field makes up for a name that this host doesn't know, while the same name without it
    // is refused.
    struct {
        const char* text;
        const char* same;
    } cases[] = {
        {"user:nobody-here:rwx:1001,mask:rwx", "user:1001:rwx,mask:rwx"}, // the number counts
        {"user:root:r--", "user:0:r--"},
        {"group:root:r--", "group:0:r--"},
        {"user::rw-\nuser:7:r--\t#effective:r--\ngroup::r--\nmask::r--\nother::r--\n",
         "user::rw-,user:7:r--,group::r--,mask:r--,other:r--"},
        {"defaultuser::rwx,d:g::r-x", "refused"},
        {"defaultuser::rwx,defaultmask:r-x", "default:user::rwx,default:mask:r-x"},
        {"u::rwx,g::r-x,o:r-x", "user::rwx,group::r-x,other:r-x"},
        {"", "refused"},
        {"# nothing", "refused"},
        {"user", "refused"},
        {"user::", "refused"},
        {"user:4294967295:r--", "refused"}, // stands for nobody
        {"user:nobody-here:r--", "refused"},
        {"owner@:rwx:allow", "refused"},
        {"user::rwt", "refused"},
    };
    for (const auto& row : cases) EXPECT_EQ(again(row.text), row.same) << row.text;
}

TEST(AclText, DamagedListsAreRefused) {
    std::string access, defaults, text;
    ASSERT_TRUE(acl_from_text("user::rwx,group::r-x,other:r-x", access, defaults));
    // A list is a header of 4 bytes and 8 for each entry, here 4 + 3 * 8 = 28. Neither 27 nor 3
    // bytes fit that.
    EXPECT_FALSE(append_acl_text(text, access.substr(0, access.size() - 1), false));
    EXPECT_FALSE(append_acl_text(text, access.substr(0, 3), false));
    access[0] = 3; // another version
    EXPECT_FALSE(append_acl_text(text, access, false));
    // The version is made right again, so that the next refusal can only come from the tag, which
    // begins at byte 4, right behind the header.
    access[0] = 2;
    access[4] = 0x40; // no such tag
    EXPECT_FALSE(append_acl_text(text, access, false));
}
