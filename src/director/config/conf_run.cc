// A Run line of a Schedule: when a job runs, and with which settings of its own.
//
//    Run = Level=Full Pool=Monthly 1st sun at 23:05
//
// First come the settings, then a calendar expression: days, weeks, months and times. Each kind that the line doesn't
// mention means "every"; the first mention of a kind clears it.
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>

#include "director/config/conf.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

// The letters are the cases of read_setting and differ by case: 'P' is the pool, 'p' the priority.
// A new row needs a case there.
const s_kw RunFields[] = {
    {"pool", 'P'},
    {"fullpool", 'f'},
    {"incrementalpool", 'i'},
    {"differentialpool", 'd'},
    {"level", 'L'},
    {"storage", 'S'},
    {"messages", 'M'},
    {"priority", 'p'},
    {"spooldata", 's'},
    {"writepartafterjob", 'W'},
    {"maxrunschedtime", 'm'},
    {"accurate", 'a'},
    {"nextpool", 'N'},
    {nullptr, 0},
};

// --- Calendar words -------------------------------------------------------------------------------------------------

enum Kind { hours, month_days, week_days, months, month_weeks, year_weeks, KINDS };

// One row for each Kind, in the order of that enum, which is the index. Values count from 0, so
// the 31st of a month is bit 30, while weeks of the year run from 0 to 53.
struct KindOfSet {
    int last; // highest value; the lowest is 0
    unsigned char* (*bits)(RUN& run);
};
static constexpr KindOfSet sets[KINDS] = {
    {23, [](RUN& run) { return run.hour; }}, {30, [](RUN& run) { return run.mday; }},
    {6, [](RUN& run) { return run.wday; }},  {11, [](RUN& run) { return run.month; }},
    {5, [](RUN& run) { return run.wom; }},   {53, [](RUN& run) { return run.woy; }},
};
// Stands for the last day of a month, whatever its number. It lies one above the highest ordinary
// day, so "every day" and ranges of days don't set it.
static constexpr int LAST_DAY_BIT = 31;

// What add_named does with a word. The value of a row counts just for s_wday, s_month and s_wom,
// the states that can also form a range.
enum WordState : int32_t {
    s_ignored,
    s_at,
    s_last_day,
    s_wday,
    s_month,
    s_wom,
    s_daily,
    s_weekly,
    s_monthly,
    s_hourly,
};

struct CalendarWord {
    const char* name;
    WordState state;
    int32_t value;
};
// The values are bit numbers counted from 0: "jan" is 0, "1st" is 0, and "sun" is the first
// weekday. The row without a name ends the search.
static constexpr CalendarWord keyw[] = {
    {"on", s_ignored, 0},      {"at", s_at, 0},          {"lastday", s_last_day, 0}, {"sun", s_wday, 0},
    {"mon", s_wday, 1},        {"tue", s_wday, 2},       {"wed", s_wday, 3},         {"thu", s_wday, 4},
    {"fri", s_wday, 5},        {"sat", s_wday, 6},       {"jan", s_month, 0},        {"feb", s_month, 1},
    {"mar", s_month, 2},       {"apr", s_month, 3},      {"may", s_month, 4},        {"jun", s_month, 5},
    {"jul", s_month, 6},       {"aug", s_month, 7},      {"sep", s_month, 8},        {"oct", s_month, 9},
    {"nov", s_month, 10},      {"dec", s_month, 11},     {"sunday", s_wday, 0},      {"monday", s_wday, 1},
    {"tuesday", s_wday, 2},    {"wednesday", s_wday, 3}, {"thursday", s_wday, 4},    {"friday", s_wday, 5},
    {"saturday", s_wday, 6},   {"january", s_month, 0},  {"february", s_month, 1},   {"march", s_month, 2},
    {"april", s_month, 3},     {"june", s_month, 5},     {"july", s_month, 6},       {"august", s_month, 7},
    {"september", s_month, 8}, {"october", s_month, 9},  {"november", s_month, 10},  {"december", s_month, 11},
    {"daily", s_daily, 0},     {"weekly", s_weekly, 0},  {"monthly", s_monthly, 0},  {"hourly", s_hourly, 0},
    {"1st", s_wom, 0},         {"2nd", s_wom, 1},        {"3rd", s_wom, 2},          {"4th", s_wom, 3},
    {"5th", s_wom, 4},         {"6th", s_wom, 5},        {"first", s_wom, 0},        {"second", s_wom, 1},
    {"third", s_wom, 2},       {"fourth", s_wom, 3},     {"fifth", s_wom, 4},        {"sixth", s_wom, 5},
    {nullptr, s_ignored, 0},
};

// --- The line -------------------------------------------------------------------------------------------------------

namespace {

// Gathers one line in a RUN of its own, so an error halfway leaves the Schedule untouched.
// Settings are read before the calendar, which starts on the word where they ended.
class RunLine {
public:
    // All sets start full but not as given, which is how an unmentioned kind comes to mean
    // "every". A line without a time keeps all 24 hours, at minute 0.
    RunLine(LEX* lexer, int pass) : lexer(lexer), pass(pass) {
        for (int kind = 0; kind < KINDS; kind++) {
            fill(static_cast<Kind>(kind));
        }
    }

    // Reads the whole line. False after an error, or when a setting makes it void.
    bool read() { return read_settings() && read_calendar(); }

    // Value-initialized, so next is null; store_run copies the structure and relies on that to end
    // its list.
    RUN run{};

private:
    bool read_settings();
    bool read_setting(int field);
    bool read_name();
    template<class T>
    bool read_reference(int type, const char* type_name, T*& reference);
    bool read_flag(bool& value, bool& given);

    bool read_calendar();
    bool add_number();
    bool add_word(const std::string& word);
    bool add_named(const CalendarWord& word);
    bool add_time(const std::string& word);
    bool add_range(const std::string& first, const std::string& last);

    void fill(Kind kind);
    void add(Kind kind, int value) {
        clear_default(kind);
        set_bit(value, sets[kind].bits(run));
    }
    void add_range(Kind kind, int first, int last);
    void clear_default(Kind kind);

    LEX* lexer;
    int pass;
    bool given[KINDS] = {}; // the line has mentioned this kind
    // Set by the word "at" and kept to the end of the line, so one "at" allows several times.
    bool have_at = false;
};

// --- Settings -------------------------------------------------------------------------------------------------------

bool RunLine::read_name() {
    return lex_get_token(lexer, T_EXPECT_NAME) != T_ERROR;
}

const s_jl* find_level(const char* name) {
    return find_row(joblevels, &s_jl::level_name, name);
}

// Stands on the first word of the calendar afterwards.
bool RunLine::read_settings() {
    // Ends at the first word that is neither a field nor a level and leaves it in the lexer. In
    // "Level=Full Pool=Monthly 1st sun at 23:05" two rounds read settings, and the third stops on
    // "1st".
    for (;;) {
        if (!read_name()) return false;
        if (const s_kw* field = find_row(RunFields, &s_kw::name, lexer->str)) {
            if (!expect_equals(lexer) || !read_setting(field->token)) return false;
        } else if (const s_jl* level = find_level(lexer->str)) { // the older form, without its keyword
            run.level = level->level;
            run.job_type = level->job_type;
        } else {
            return true;
        }
    }
}

bool RunLine::read_setting(int field) {
    switch (field) {
    case 'L': {
        if (!read_name()) return false;
        const s_jl* level = find_level(lexer->str);
        if (!level) {
            LEX_ERROR(lexer, "Job level field: %s not found in run record", lexer->str);
            return false;
        }
        run.level = level->level;
        run.job_type = level->job_type;
        run.level_set = true;
        return true;
    }
    case 'P': return read_reference(R_POOL, "Pool", run.pool);
    case 'N': return read_reference(R_POOL, "Pool", run.next_pool);
    case 'f': return read_reference(R_POOL, "Pool", run.full_pool);
    case 'i': return read_reference(R_POOL, "Pool", run.inc_pool);
    case 'd': return read_reference(R_POOL, "Pool", run.diff_pool);
    case 'S': return read_reference(R_STORAGE, "Storage", run.storage);
    case 'M': return read_reference(R_MSGS, "Messages", run.msgs);
    case 's': return read_flag(run.spool_data, run.spool_data_set);
    case 'W': return read_flag(run.write_part_after_job, run.write_part_after_job_set);
    case 'a': return read_flag(run.accurate, run.accurate_set);
    case 'p':
        // An error already counted by the lexer fails the line as well, not just a token of the
        // wrong kind.
        if (lex_get_token(lexer, T_EXPECT_PINT32) == T_ERROR || lexer->errors != 0) return false;
        run.Priority = static_cast<int32_t>(lexer->pint32_val);
        run.priority_set = true;
        return true;
    case 'm': {
        lex_get_token(lexer, T_EXPECT_ANY);
        // Working on a copy keeps lexer->str whole for the message below.
        std::string text = lexer->str; // the conversion uses it up
        if (!duration_to_utime(text.data(), &run.MaxRunSchedTime)) {
            LEX_ERROR(lexer, "expected a time period, got: %s", lexer->str);
            return false;
        }
        run.MaxRunSchedTime_set = true;
        return true;
    }
    default: return false;
    }
}

// In pass 1 the name is merely read past, since its resource may be defined further down. In pass
// 2 it must exist. T has to be the structure that belongs to type, as the cast isn't checked.
template<class T>
bool RunLine::read_reference(int type, const char* type_name, T*& reference) {
    if (!read_name()) return false;
    if (pass == 2) {
        reference = reinterpret_cast<T*>(GetResWithName(type, lexer->str));
        if (!reference) {
            LEX_ERROR(lexer, "Could not find specified %s Resource: %s", type_name, lexer->str);
            return false;
        }
    }
    return true;
}

// The second flag tells an explicit "no" from a setting that wasn't mentioned; both leave the
// value false.
bool RunLine::read_flag(bool& value, bool& is_given) {
    if (!read_name()) return false;
    value = strcasecmp(lexer->str, "yes") == 0 || strcasecmp(lexer->str, "true") == 0;
    if (!value && strcasecmp(lexer->str, "no") != 0 && strcasecmp(lexer->str, "false") != 0) {
        LEX_ERROR(lexer, "Expect a YES or NO, got: %s", lexer->str);
        return false;
    }
    is_given = true;
    return true;
}

// --- Calendar -------------------------------------------------------------------------------------------------------

void RunLine::fill(Kind kind) {
    // Doesn't touch given, so a set filled here still gives way to the first mention unless the
    // caller marks it.
    for (int value = 0; value <= sets[kind].last; value++) {
        set_bit(value, sets[kind].bits(run));
    }
}

void RunLine::clear_default(Kind kind) {
    if (!given[kind]) {
        // Clears whole bytes up to the highest bit: 53 / 8 + 1 = 7 for the weeks of the year. Days
        // of the month count up to bit 31, to cover the last-day bit too, which makes 4 bytes.
        memset(sets[kind].bits(run), 0,
               static_cast<size_t>((kind == month_days ? LAST_DAY_BIT : sets[kind].last) / 8 + 1));
        given[kind] = true;
    }
}

// A range whose end doesn't come after its begin goes on from the lowest value: from 25 to 5, and once round from 5
// to 5.
void RunLine::add_range(Kind kind, int first, int last) {
    // The loop stops at the value after last, wrapped in the same way as the step. The days 25-5
    // set bits 24 to 30, go on with 0 to 4 and stop at 5; for 10-31 the stop is 0, as 30 is the
    // highest.
    clear_default(kind);
    int value = first;
    do {
        set_bit(value, sets[kind].bits(run));
        value = value == sets[kind].last ? 0 : value + 1;
    } while (value != (last == sets[kind].last ? 0 : last + 1));
}

bool RunLine::read_calendar() {
    // The first token isn't fetched, because read_settings has already read it. Commas merely
    // separate, so "1,15" and "1 15" mean the same.
    for (int token = lexer->token;; token = lex_get_token(lexer, T_EXPECT_ANY)) {
        switch (token) {
        case T_EOL:
        case T_EOF: return true;
        // The brace is put back so that the reader of the block sees it as well.
        case T_EOB: lex_unget_char(lexer); return true; // it closes the Schedule
        case T_ERROR: return false;
        case T_COMMA: continue;
        case T_NUMBER:
            if (!add_number()) return false;
            continue;
        case T_IDENTIFIER:
        case T_UNQUOTED_STRING:
        case T_QUOTED_STRING:
            if (!add_word(lexer->str)) return false;
            continue;
        default: LEX_ERROR(lexer, "Unexpected token: %d:%s", token, lexer->str); return false;
        }
    }
}

// A number of at most two digits, or -1.
int small_number(std::string_view text) {
    // Two digits keep the result at 99 or less, so it can't overflow. Callers check their own
    // limits; -1 fails a test for the lowest value.
    if (text.empty() || text.size() > 2) return -1;
    int value = 0;
    for (char digit : text) {
        if (digit < '0' || digit > '9') return -1;
        value = 10 * value + digit - '0';
    }
    return value;
}

bool RunLine::add_number() {
    // Text that isn't a small number gives -1 and gets the same message as a day out of range.
    int day = small_number(lexer->str);
    if (day < 1 || day > 31) {
        LEX_ERROR(lexer, "Day number out of range (1-31)");
        return false;
    }
    add(month_days, day - 1);
    return true;
}

// The number of a word like "w05"; -1 when it is none.
int week_of_year(const std::string& word) {
    // Setting bit 0x20 makes "W05" equal to "w05". "wed" has the same length and letter, but "ed"
    // is no number, so it gives -1 and is looked up as a weekday. "w5" is too short for a week.
    return word.size() == 3 && (word[0] | 0x20) == 'w' ? small_number(std::string_view(word).substr(1)) : -1;
}

bool RunLine::add_word(const std::string& word) {
    // The order of the tests matters: a word with a dash is a range even if it also holds a colon,
    // and the table comes last, for words that have no other form.
    size_t dash = word.find('-');
    if (dash != std::string::npos) return add_range(word.substr(0, dash), word.substr(dash + 1));
    if (word.find(':') != std::string::npos) return add_time(word);
    int week = week_of_year(word);
    if (week > 53) {
        LEX_ERROR(lexer, "Week number out of range (0-53)");
        return false;
    }
    if (week >= 0) {
        add(year_weeks, week);
        return true;
    }
    const CalendarWord* row = find_row(keyw, &CalendarWord::name, word.c_str());
    if (!row) {
        LEX_ERROR(lexer, "Job type field: %s in run record not found", word.c_str());
        return false;
    }
    return add_named(*row);
}

bool RunLine::add_named(const CalendarWord& word) {
    // What such a word stands for is the whole set, to which later words of the kind only add.
    auto add_all = [this](Kind kind) {
        // Marking the kind as given keeps the next word from clearing it. "hourly at 0:15" thus
        // keeps all 24 hours and takes just the minute from the time.
        fill(kind);
        given[kind] = true;
    };
    switch (word.state) {
    case s_ignored: break;
    case s_at: have_at = true; break;
    case s_wday: add(week_days, word.value); break;
    case s_month: add(months, word.value); break;
    case s_wom: add(month_weeks, word.value); break;
    case s_last_day:
        // On its own, "lastday" leaves no other day set; after "1" it is added to the first of the
        // month.
        clear_default(month_days);
        set_bit(LAST_DAY_BIT, run.mday);
        break;
    case s_daily:
        fill(week_days);
        given[month_days] = true;
        break;
    case s_weekly:
        // The weekdays are left open, so "weekly sun" means the Sunday of every week.
        add_all(month_days);
        add_all(month_weeks);
        add_all(year_weeks);
        break;
    case s_monthly: add_all(months); break;
    case s_hourly: add_all(hours); break;
    }
    return true;
}

bool RunLine::add_time(const std::string& word) {
    if (!have_at) {
        LEX_ERROR(lexer, "Time must be preceded by keyword AT.");
        return false;
    }
    size_t colon = word.find(':');
    std::string minutes = word.substr(colon + 1);
    std::string half;
    // More than two characters after the colon means that the last two are am or pm: "5pm" splits
    // into "5" and "pm", "05pm" into "05" and "pm".
    if (minutes.size() > 2) {
        half = minutes.substr(minutes.size() - 2);
        minutes.resize(minutes.size() - 2);
    }
    bool pm = strcasecmp(half.c_str(), "pm") == 0;
    bool am = strcasecmp(half.c_str(), "am") == 0;
    int hour = small_number(std::string_view(word).substr(0, colon));
    int minute = small_number(minutes);
    // Decided before the hour is shifted, since an invalid -1 would become 11 with pm. Without am
    // or pm the minutes need both digits: "9:05" is good, "9:5" isn't, "9:5pm" is 21:05.
    bool good = hour >= 0 && minute >= 0 && minute <= 59 && (pm || am || (half.empty() && minutes.size() == 2));
    // Twelve is the exception in both halves: 12:30pm stays 12:30 and 12:30am becomes 0:30, while
    // 1:05pm becomes 13:05.
    if (pm && hour != 12) {
        hour += 12;
    } else if (am && hour == 12) {
        hour = 0;
    }
    if (!good || hour > 23) {
        LEX_ERROR(lexer, "Bad time specification.");
        return false;
    }
    // Hours add up, but a line has a single minute, and the last time sets it: "at 1:05 3:10"
    // means 1:10 and 3:10.
    add(hours, hour);
    run.minute = minute;
    return true;
}

bool RunLine::add_range(const std::string& first, const std::string& last) {
    // Three forms are tried in turn: day numbers, weeks and words. A week paired with anything
    // else falls through to the words and fails there, as the table has no weeks.
    if (is_an_integer(first.c_str()) && is_an_integer(last.c_str())) {
        int begin = small_number(first);
        int end = small_number(last);
        // Three digits or more come back as -1 and are refused here with the rest.
        if (begin < 1 || begin > 31 || end < 1 || end > 31) {
            LEX_ERROR(lexer, "Bad day range specification.");
            return false;
        }
        add_range(month_days, begin - 1, end - 1);
        return true;
    }
    int begin = week_of_year(first);
    int end = week_of_year(last);
    if (begin >= 0 && end >= 0) {
        if (begin > 53 || end > 53) {
            LEX_ERROR(lexer, "Week number out of range (0-53)");
            return false;
        }
        add_range(year_weeks, begin, end);
        return true;
    }
    const CalendarWord* from = find_row(keyw, &CalendarWord::name, first.c_str());
    // Words such as "daily", "at" or "lastday" stand for no single value in a sequence, so a range
    // can't begin with them.
    if (!from || (from->state != s_wday && from->state != s_month && from->state != s_wom)) {
        LEX_ERROR(lexer, "Invalid month, week or position day range");
        return false;
    }
    const CalendarWord* to = find_row(keyw, &CalendarWord::name, last.c_str());
    // Both ends must be of one kind and differ, so "mon-mar" and "mon-monday" are refused. An end
    // before the begin is fine: "fri-mon" sets 5 and 6, then 0 and 1.
    if (!to || to->state != from->state || to->value == from->value) {
        LEX_ERROR(lexer, "Invalid month, weekday or position range");
        return false;
    }
    add_range(from->state == s_wday    ? week_days
              : from->state == s_month ? months
                                       : month_weeks,
              from->value, to->value);
    return true;
}

} // namespace

// Both passes read the line in full, so pass 1 already finds its errors, but a RUN is stored in
// pass 2 alone, when references can be resolved.
void store_run(LEX* lexer, RES_ITEM* item, int index, int pass) {
    int32_t options = lexer->options;
    lexer->options |= LEX_OPT_NO_IDENT; // blanks separate words here
    RunLine line(lexer, pass);
    bool good = line.read();
    // Restored before the result is looked at, so that an error doesn't leave the option on for
    // the rest of the file.
    lexer->options = options;
    if (!good) return;
    if (pass == 2) {
        // The value is the address of the list's head. Walking along the links rather than the
        // runs makes an empty list no special case, and appending keeps the order of the lines.
        RUN** end = static_cast<RUN**>(item->value);
        while (*end) {
            end = &(*end)->next;
        }
        *end = static_cast<RUN*>(bmalloc(sizeof(RUN)));
        // A bitwise copy: the pools, storage and messages of a run are shared references to the
        // resources, and its next is null.
        memcpy(static_cast<void*>(*end), &line.run, sizeof(RUN));
    }
    mark_item_present(index);
}

// Frees the runs but not the resources they refer to. An empty list is fine.
void free_runs(RUN* runs) {
    while (runs) {
        // Has to be read before the run that holds it is freed.
        RUN* next = runs->next;
        bfree(runs);
        runs = next;
    }
}
