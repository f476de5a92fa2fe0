// The numbers that a console user picks from a numbered list: "1,3-5 7" or "all". One session, one thread.
//
//    sellist selection;
//    if (!selection.set_string(text, true)) show(selection.get_errmsg());
//    for (int64 number; (number = selection.next()) > 0;) { ... }
#pragma once

#include <string>

#include "lib/core/memory.h"
#include "lib/core/types.h"

class sellist : public SMARTALLOC {
public:
    // Takes a copy of the text and rewinds. With `check` it is read once through: false when it has an error, and then
    // nothing is handed out.
    bool set_string(const char* text, bool check);

    void begin(); // rewinds

    // The next number; 0 for "all"; -1 at the end or after an error, which get_errmsg tells apart.
    int64 next();
    const char* get_errmsg() const { return errmsg; } // null: no error
    bool is_all() const { return all; }
    int size() const { return num_items; } // numbers counted by the last check

    // All numbers from the current position on, joined by ','. Made once for each text; valid until the next one. Only for
    // lists of a size() up to MOST_EXPANDED: "1-4000000000" written out would take the host's memory.
    static constexpr int MOST_EXPANDED = 100000;
    const char* get_expanded_list();

private:
    int64 fail(const char* message);
    int64 read_item(const std::string& item);

    std::string str;
    std::string expanded;
    bool have_expanded = false;
    const char* errmsg = nullptr;
    size_t position = std::string::npos; // where the next item begins; npos: none is left
    int64 beg = 1;                       // the range being handed out
    int64 end = 0;
    int num_items = 0;
    bool all = false;
};
