// A file's access control list between two forms: the text in which it is saved, and the two attributes in which the
// system keeps it. Entries are of the POSIX kind.
//
//    text     entries with commas between them:  [default:]user::rwx  [default:]user:<id>:r-x  [default:]group::r-x
//             [default:]group:<id>:r-x  [default:]mask:r-x  [default:]other:r--
//             Owners are saved by their numbers, as those of the files are.
//
//    attribute, little-endian:   0  version, 32 bits: 2
//                                4  entries of 8 bytes:   0  tag, 16 bits    2  rights, 16 bits    4  id, 32 bits
#pragma once

#include <sys/types.h>

#include <string>
#include <string_view>

inline constexpr char ACCESS_LIST[] = "system.posix_acl_access";
inline constexpr char DEFAULT_LIST[] = "system.posix_acl_default"; // of folders: what is created in them gets it

// Appends the entries of the attribute to the text. False: it isn't a list of this form.
bool append_acl_text(std::string& text, std::string_view attribute, bool is_default);

// The attributes that the text stands for, each empty when it has no such entries. Takes long and short words, names
// where they stand in place of numbers ("user:joe:r-x:1001" goes by the number behind), and lines in place of commas.
// False: this isn't a list, or names somebody who isn't known here.
bool acl_from_text(std::string_view text, std::string& access, std::string& defaults);

// The list that says no more than a file's mode, as text, and whether an attribute is such a one. The system keeps none.
std::string acl_text_of_mode(mode_t mode);
bool is_acl_of_mode(std::string_view attribute);

// The mode for a file that doesn't get its list, given as text. With one, the group's bits of the mode say what all that
// are named in it may do at most, and not what the group may. Whom the list keeps out the others' rights would let in, so
// they go as well. Of a list that can't be read, the group gets nothing.
mode_t mode_without_list(mode_t mode, std::string_view list);
