// Selection lists: see the header.
#include "lib/text/sellist.h"

#include <libintl.h>
#include <strings.h>

#include <algorithm>
#include <climits>
#include <cstring>

#include "lib/text/numbers.h"

// Turns a text such as "1,3-5 7" into numbers, one for each call, without writing ranges out.
// next() serves the rest of the current range first; then it cuts off the next item at a comma or
// a blank, and read_item() checks it and sets up its range. With a check, set_string() runs
// through the whole text once, to count and to find errors, and then rewinds. An error moves the
// position to the end, so that nothing more is handed out until begin().
bool sellist::set_string(const char* text, bool check) {
    str = text;
    expanded.clear();
    have_expanded = false;
    num_items = 0;
    begin();
    if (!check) return true;
    int64 count = 0;
    while (next() >= 0) {
        count += std::max<int64>(end - beg + 1, 0) + 1; // the rest of a range needn't be handed out to be counted
        beg = end + 1;
    }
    num_items = static_cast<int>(std::min<int64>(count, INT_MAX));
    if (errmsg) return false;
    begin();
    return true;
}

void sellist::begin() {
    position = str.empty() ? std::string::npos : 0;
    beg = 1;
    end = 0;
    all = false;
    errmsg = nullptr;
}

int64 sellist::fail(const char* message) {
    errmsg = gettext(message);
    position = std::string::npos;
    return -1;
}

int64 sellist::next() {
    errmsg = nullptr;
    if (beg <= end) return beg++;
    if (position == std::string::npos || position >= str.size()) {
        // Clears `all` and the old range but stays at the end: further calls return -1 until
        // someone rewinds.
        begin();
        position = std::string::npos;
        return -1;
    }
    size_t separator = str.find_first_of(", ", position);
    std::string item = str.substr(position, separator - position);
    position = separator == std::string::npos ? separator : separator + 1;
    return read_item(item);
}

static const char* skip_white(const char* text) {
    return text + strspn(text, " \t\n\v\f\r");
}

// A number that doesn't fit would come out as another one.
static bool is_item_number(const char* text) {
    // The largest such number, 999,999,999,999,999,999, is well below the int64 limit of about 9.2
    // * 10^18, so read_item() can add 1 to it.
    constexpr size_t most_digits = 18;
    return is_an_integer(text) && strlen(text) <= most_digits;
}

int64 sellist::read_item(const std::string& item) {
    size_t dash = item.find('-');
    if (dash == 0) return fail("Negative numbers not permitted.\n");
    int64 first;
    int64 last;
    if (dash != std::string::npos) {
        std::string start = skip_white(item.substr(0, dash).c_str());
        std::string stop = item.substr(dash + 1);
        if (!is_item_number(stop.c_str())) return fail("Range end is not integer.\n");
        if (!is_item_number(start.c_str())) return fail("Range start is not an integer.\n");
        first = str_to_int64(start.c_str());
        last = str_to_int64(stop.c_str());
        if (last <= first) return fail("Range end not bigger than start.\n");
    } else {
        const char* word = skip_white(item.c_str());
        if (*word == '.') return fail("User cancel requested.\n");
        if (strncasecmp(word, "all", 3) == 0) {
            all = true;
            return 0;
        }
        if (!is_item_number(word)) return fail("Input value is not an integer.\n");
        first = last = str_to_int64(word);
    }
    if (first <= 0 || last <= 0) return fail("Selection items must be be greater than zero.\n");
    // "3-5" returns 3 and leaves 4 to 5 for next(); "7" leaves 8 to 7, an empty range.
    beg = first + 1;
    end = last;
    return first;
}

const char* sellist::get_expanded_list() {
    // Building the text uses up the list, so later calls get the stored one.
    if (!have_expanded) {
        have_expanded = true;
        for (int64 number; (number = next()) >= 0;) {
            expanded += expanded.empty() ? "" : ",";
            expanded += std::to_string(number);
        }
    }
    return expanded.c_str();
}
