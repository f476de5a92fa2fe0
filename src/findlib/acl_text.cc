// Translates access control lists between the saved text and the system's attribute.
#include "findlib/acl_text.h"

#include <grp.h>
#include <pwd.h>

#include <charconv>
#include <cstdint>
#include <vector>

namespace {

// Converts POSIX access control lists between text and the byte form of the system's attribute, in
// both directions. The kinds table serves both: append_acl_text finds a row by its tag, read_entry
// by its word. acl_from_text splits and trims the text, and read_entry appends each entry's bytes
// to one of two lists. mode_without_list uses that parser to derive stricter mode bits. Nothing is
// kept between calls.
constexpr uint32_t VERSION = 2;
constexpr size_t HEAD_SIZE = 4;
constexpr size_t ENTRY_SIZE = 8;
// Stands as the id in entries that name nobody, so read_id refuses 4294967295.
constexpr uint32_t NO_ID = ~uint32_t{0};
constexpr std::string_view DEFAULT = "default";

struct Kind {
    uint16_t tag;
    std::string_view word;
    bool has_owner; // a second field: empty for the file's own user or group
    bool names_id;
};
// The order matters: read_entry takes the first row that fits a word and steps one row on when an
// owner is named, so a row with names_id must stand right behind its plain twin.
constexpr Kind kinds[] = {
    {0x01, "user", true, false}, {0x02, "user", true, true},   {0x04, "group", true, false},
    {0x08, "group", true, true}, {0x10, "mask", false, false}, {0x20, "other", false, false},
};

// Starts at the last byte, the most significant: 02 01 gives 0x01, then 0x0102. Nothing is checked
// here; at + size must lie inside the bytes.
uint32_t read_number(std::string_view bytes, size_t at, size_t size) {
    uint32_t value = 0;
    while (size-- > 0) value = value << 8 | static_cast<unsigned char>(bytes[at + size]);
    return value;
}

void put_number(std::string& bytes, uint32_t value, size_t size) {
    for (; size > 0; size--, value >>= 8) bytes.push_back(static_cast<char>(value & 0xFF));
}

// Cuts off what stands in front of the next separator; the rest loses the separator too.
std::string_view next_part(std::string_view& rest, std::string_view separators) {
    const size_t end = rest.find_first_of(separators);
    std::string_view part = rest.substr(0, end);
    rest = end == rest.npos ? std::string_view() : rest.substr(end + 1);
    return part;
}

std::string_view trimmed(std::string_view text) {
    text = text.substr(0, text.find('#'));
    const size_t begin = text.find_first_not_of(" \t\r");
    if (begin == text.npos) return "";
    return text.substr(begin, text.find_last_not_of(" \t\r") - begin + 1);
}

bool read_id(std::string_view text, uint32_t& id) {
    const char* end = text.data() + text.size();
    auto [rest, error] = std::from_chars(text.data(), end, id);
    return error == std::errc() && rest == end && id != NO_ID;
}

// The strings of the entry lie in room, so both must outlive the use of the result. An error other
// than a small buffer gives null, as an unknown name does.
template<class Entry, class Find>
const Entry* look_up(const std::string& name, Entry& entry, std::vector<char>& room, Find find) {
    Entry* found = nullptr;
    while (find(name.c_str(), &entry, room.data(), room.size(), &found) == ERANGE) room.resize(room.size() * 2);
    return found;
}

bool find_id(const std::string& name, bool is_group, uint32_t& id) {
    std::vector<char> room(1024);
    if (is_group) {
        group entry;
        const group* found = look_up(name, entry, room, getgrnam_r);
        if (found) id = found->gr_gid;
        return found;
    }
    passwd entry;
    const passwd* found = look_up(name, entry, room, getpwnam_r);
    if (found) id = found->pw_uid;
    return found;
}

void append_rights(std::string& text, uint32_t rights) {
    for (int bit : {2, 1, 0}) text += rights >> bit & 1 ? "xwr"[bit] : '-';
}

// Order and dashes don't matter: "r-x", "rx" and "xr" are all 5. A lone dash means no rights; an
// empty text is an error.
bool read_rights(std::string_view text, uint32_t& rights) {
    rights = 0;
    for (char letter : text) {
        const size_t bit = std::string_view("xwr").find(letter);
        if (bit != std::string_view::npos) {
            rights |= 1U << bit;
        } else if (letter != '-') {
            return false;
        }
    }
    return !text.empty();
}

bool read_entry(std::string_view text, std::string& access, std::string& defaults) {
    std::string* list = &access;
    if (text.starts_with(DEFAULT)) {
        list = &defaults;
        text.remove_prefix(DEFAULT.size());
        if (text.starts_with(':')) text.remove_prefix(1);
    }
    const std::string_view word = next_part(text, ":");
    const Kind* kind = nullptr;
    for (const Kind& candidate : kinds) {
        if (!kind && !word.empty() && (word == candidate.word || word == candidate.word.substr(0, 1))) {
            kind = &candidate;
        }
    }
    if (!kind) return false;

    uint32_t id = NO_ID;
    if (kind->has_owner) {
        const std::string_view owner = next_part(text, ":");
        if (!owner.empty()) {
            ++kind;
            // Of "user:joe:r-x:1001", "r-x:1001" is left here: the number behind decides alone,
            // and joe isn't looked up. Without it, the owner is tried as a number, then as a name.
            const size_t number = text.find(':');
            const bool known = number != text.npos
                                   ? read_id(text.substr(number + 1), id)
                                   : read_id(owner, id) || find_id(std::string(owner), kind->tag == 0x08, id);
            if (!known) return false;
            text = text.substr(0, number);
        }
    } else if (text.starts_with(':')) {
        text.remove_prefix(1); // "mask::r-x"
    }
    uint32_t rights;
    if (!read_rights(text, rights)) return false;
    // The head comes with the first entry that was read in full, so a list without entries stays
    // empty.
    if (list->empty()) put_number(*list, VERSION, HEAD_SIZE);
    put_number(*list, kind->tag, 2);
    put_number(*list, rights, 2);
    put_number(*list, id, 4);
    return true;
}

} // namespace

bool append_acl_text(std::string& text, std::string_view attribute, bool is_default) {
    // Sizes first, since read_number relies on them: 4 + 3 * 8 = 28 bytes pass, 30 don't. An
    // unknown tag is found only later, when the text may already have grown.
    if (attribute.size() < HEAD_SIZE || (attribute.size() - HEAD_SIZE) % ENTRY_SIZE != 0 ||
        read_number(attribute, 0, HEAD_SIZE) != VERSION) {
        return false;
    }
    for (size_t at = HEAD_SIZE; at < attribute.size(); at += ENTRY_SIZE) {
        const uint32_t tag = read_number(attribute, at, 2);
        const Kind* kind = nullptr;
        for (const Kind& candidate : kinds) {
            if (candidate.tag == tag) kind = &candidate;
        }
        if (!kind) return false;
        // Goes by the text, not the entry, so a default list can follow an access list.
        if (!text.empty()) text += ',';
        if (is_default) text.append(DEFAULT).append(":");
        text.append(kind->word).append(":");
        if (kind->names_id) text.append(std::to_string(read_number(attribute, at + 4, 4)));
        if (kind->has_owner) text += ':';
        append_rights(text, read_number(attribute, at + 2, 2));
    }
    return true;
}

bool acl_from_text(std::string_view text, std::string& access, std::string& defaults) {
    access.clear();
    defaults.clear();
    while (!text.empty()) {
        const std::string_view entry = trimmed(next_part(text, ",\n"));
        // Blank pieces and mere comments are skipped. After a bad entry the lists still hold those
        // read before it.
        if (!entry.empty() && !read_entry(entry, access, defaults)) return false;
    }
    return !access.empty() || !defaults.empty();
}

std::string acl_text_of_mode(mode_t mode) {
    std::string text = "user::";
    append_rights(text, mode >> 6);
    append_rights(text += ",group::", mode >> 3);
    append_rights(text += ",other:", mode);
    return text;
}

bool is_acl_of_mode(std::string_view attribute) {
    return attribute.size() == HEAD_SIZE + 3 * ENTRY_SIZE; // longer ones have a mask
}

// Rights are only taken away. With mode 0775, user:1001:r-- and group::r-x, the user's entry cuts
// group and others to 4, and the group's entry leaves the group at 4: 0744.
mode_t mode_without_list(mode_t mode, std::string_view list) {
    constexpr uint32_t USER = 0x02, GROUP = 0x04, OTHER_GROUP = 0x08;
    std::string access, defaults;
    if (!acl_from_text(list, access, defaults)) return mode & ~mode_t{070};
    const mode_t most = mode >> 3 & 7;
    mode_t group = most, others = mode & 7;
    // With default entries alone, access is empty: the loop doesn't run and the mode stays as it
    // is.
    for (size_t at = HEAD_SIZE; at < access.size(); at += ENTRY_SIZE) {
        const uint32_t tag = read_number(access, at, 2);
        const mode_t rights = read_number(access, at + 2, 2) & most;
        if (tag == GROUP || tag == USER) group &= rights; // the user may be one of the group
        if (tag == USER || tag == OTHER_GROUP) others &= rights;
    }
    return (mode & ~mode_t{077}) | group << 3 | others;
}
