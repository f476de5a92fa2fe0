// What passes of a log made by hand; real ones are replayed in tests/stack/mysql_*.
#include <gmock/gmock.h>
#include <unistd.h>
#include <zlib.h>

#include <filesystem>
#include <fstream>

#include "plugins/mysql/log_filter.h"

namespace {

// Builds binary logs byte by byte, runs LogFilter over them and compares the events that come out.
// The small functions make single events; filter puts the magic bytes and the first event ahead of
// them, runs the file under the name bin.000007 and returns what passed together with what was
// reached, refused or left out. Positions in the tests are computed from the lengths of these
// strings, so they move along when a helper changes. Integers are little-endian: number(300, 2)
// gives the bytes 2C 01.
std::string number(uint64_t value, size_t size) {
    std::string bytes;
    for (size_t i = 0; i < size; i++) bytes += static_cast<char>(value >> 8 * i);
    return bytes;
}

// The header takes 19 bytes: time 4, type 1, server 4, length 4, next position 4, flags 2. The
// length counts the header too, so a content of 10 bytes gives 29. The next position stays 0, so a
// test can join events in any order without computing it.
std::string event(int type, const std::string& content, uint32_t time = 100, unsigned flags = 0) {
    return number(time, 4) + static_cast<char>(type) + number(1, 4) + number(19 + content.size(), 4) + number(0, 4) +
           number(flags, 2) + content;
}

// Ahead of the names stand 13 bytes: thread and duration (8), the length of the database's name
// (1), the error code (2) and the length of the status variables (2), here none. The tests that
// damage an event count on these offsets: the name's length is at 19 + 8, the error code at 19 +
// 9.
std::string statement(const std::string& database, const std::string& text, uint32_t time = 100, unsigned flags = 0) {
    return event(2, number(0, 8) + static_cast<char>(database.size()) + number(0, 4) + database + '\0' + text, time,
                 flags);
}

// Describes the format of the events behind it. The table sizes holds the length of the fixed part
// for each type, with type n at index n - 1: 13 for a statement, 8 for a table or its rows (an id
// of 6 bytes and 2 of flags). A log that wasn't closed has flag 1 here; the size is the same
// either way, so BEGIN holds for both.
std::string first_event(bool is_closed = true) {
    std::string sizes(171, 0), version = "10.11.2-MariaDB";
    sizes[2 - 1] = 13;
    sizes[4 - 1] = 8;
    sizes[19 - 1] = sizes[23 - 1] = sizes[24 - 1] = sizes[167 - 1] = 8;
    version.resize(50);
    return event(15, number(4, 2) + version + number(0, 4) + '\x13' + sizes + number(0, 5), 100,
                 !is_closed); // no checksums
}

// Ties an id to a table for the row events behind it. Both names have their length ahead and a
// zero byte behind. Columns are not written.
std::string table(int id, const std::string& database, const std::string& name = "t") {
    return event(19, number(id, 6) + number(0, 2) + static_cast<char>(database.size()) + database + '\0' +
                         static_cast<char>(name.size()) + name + '\0');
}

// Bit 1 of the flags marks the last row event of a statement. The four letters stand for the rows.
std::string rows(int id, bool is_last) {
    return event(23, number(id, 6) + number(is_last, 2) + "rows");
}

struct Result {
    bool done = false;
    std::string events; // behind the first one
    RestoredInstance reached;
    std::string error, missing;
    std::set<std::string> left_out;
};

// What stands before a statement of another database than the one before.
const std::string NOWHERE = statement("information_schema", "DO 0");

Result filter(const std::string& events, const RestoredInstance& restored, time_t stop, const ReplayTarget& target,
              bool is_closed = true) {
    std::string path = std::filesystem::temp_directory_path() / ("log." + std::to_string(getpid()));
    // The literal is split because the b of bin is a hexadecimal digit and would become part of
    // \xfe. The stream is a temporary, so the file is closed and complete before the filter opens
    // it.
    std::ofstream(path, std::ios::binary) << "\xfe"
                                             "bin"
                                          << first_event(is_closed) << events;
    LogFilter filter(restored, target, stop);
    Result result;
    std::string log;
    result.done = filter.run(path, "bin.000007", [&](const char* data, size_t size) {
        log.append(data, size);
        return true;
    });
    std::filesystem::remove(path);
    // Skips the 4 magic bytes and the first event. After an early failure less than that may have
    // come out, and substr throws for a start behind the end, hence the min.
    result.events = log.substr(std::min(log.size(), 4 + first_event().size()));
    // The inserted statements are taken out, so that the tests can compare with just the events
    // they put in.
    for (size_t at; (at = result.events.find(NOWHERE)) != std::string::npos;) result.events.erase(at, NOWHERE.size());
    result.reached = filter.reached();
    result.error = filter.error();
    result.missing = filter.take_refusals().text();
    result.left_out = filter.left_out();
    return result;
}

// The form most tests use: mysql and live are on the server, and a stop of 0 sets no limit, as
// events of time 100 pass with it.
Result filter(const std::string& events, const RestoredInstance& restored, time_t stop = 0,
              const std::vector<std::string>& on_server = {"mysql", "live"}, bool is_closed = true) {
    // Tables of a that the log's changes may have to replace. Names stand here without quoting, so
    // the backtick in t`s is single, while SQL doubles it.
    const std::set<FullName> older = {{"a", "t"}, {"a", "t`s"}, {"a", "u"}, {"a", "T"}};
    return filter(events, restored, stop, ReplayTarget{on_server, false, {}, older}, is_closed);
}

// Offset of the first event that a test adds.
const int64_t BEGIN = 4 + static_cast<int64_t>(first_event().size());
const std::string ONE = statement("a", "INSERT INTO t VALUES (1)"), TWO = statement("a", "INSERT INTO t VALUES (2)");
const std::string OTHER = statement("live", "INSERT INTO t VALUES (3)");

} // namespace

TEST(LogFilter, BeginsWhereEachDatabaseIs) {
    std::string rotate = event(4, number(4, 8) + "bin.000008");
    auto at = [](const char* log, int64_t offset) { return RestoredInstance{"job", {{"a", {log, offset}}}}; };
    // The end of ONE, and so the start of OTHER. A database restored up to here has ONE already
    // and still needs TWO.
    const int64_t second = BEGIN + static_cast<int64_t>(ONE.size());
    EXPECT_EQ(filter(ONE + OTHER + TWO, {}).events, ONE + OTHER + TWO); // nothing is known
    // A position in an earlier log lets the whole of this one pass for a, whatever the offset. The
    // database live has no position, though others have one, so its event is left out and named.
    EXPECT_EQ(filter(ONE + OTHER + TWO, at("bin.000006", 9999)).events, ONE + TWO);
    EXPECT_EQ(filter(ONE + OTHER + TWO, at("bin.000006", 9999)).left_out, std::set<std::string>{"live"});
    EXPECT_EQ(filter(ONE + OTHER + TWO, at("bin.000007", second)).events, TWO);
    // A position in a later log means that this one is done already.
    EXPECT_EQ(filter(ONE + OTHER + TWO, at("bin.000008", 0)).events, "");
    // With a rotate event the next log is known, and its name is what was reached. Without one,
    // the position is the end of this log.
    EXPECT_EQ(filter(ONE + rotate, at("bin.000007", 0)).reached.databases["a"].log, "bin.000008");
    EXPECT_EQ(filter(ONE, at("bin.000007", 0)).reached.databases["a"].offset, LogPosition::END);
}

TEST(LogFilter, StopsBeforeAnUnfinishedTransaction) {
    RestoredInstance restored{"job", {{"a", {"bin.000007", 0}}}};
    // The COMMIT has exactly the time of the stop and no longer passes: events have to be earlier
    // than it.
    std::string begin = statement("a", "BEGIN"), late = statement("a", "COMMIT", 200);
    Result result = filter(ONE + begin + TWO + late, restored, 200);
    EXPECT_EQ(result.events, ONE + begin + TWO); // which the client gives up
    // The position stays before BEGIN, although two more events came out. A later run that starts
    // there gets the whole transaction again; one that started behind TWO would lose it.
    EXPECT_EQ(result.reached.databases["a"].offset, BEGIN + static_cast<int64_t>(ONE.size()));
}

TEST(LogFilter, TakesDatabasesThatTheLogHasMade) {
    std::string made = statement("fresh", "CREATE DATABASE fresh") + statement("fresh", "CREATE TABLE t (i INT)");
    RestoredInstance restored{"job", {{"a", {"bin.000007", 0}}}};
    // No position is known for fresh, but the log creates it and the server doesn't have it, so
    // its statements pass. When the server has one of that name, they are left out.
    EXPECT_EQ(filter(made + ONE, restored).events, made + ONE);
    EXPECT_EQ(filter(made + ONE, restored, 0, {"fresh"}).events, ONE);
    // An earlier one of that name was dropped. Nothing of it is missing.
    const std::string drop = statement("fresh", "DROP DATABASE fresh");
    EXPECT_EQ(filter(drop + made + ONE, restored).left_out, std::set<std::string>());
    // Here nothing makes the database again after the DROP, so it counts as left out.
    EXPECT_EQ(filter(drop + ONE, restored).left_out, std::set<std::string>{"fresh"});
    // It was there before, and wasn't restored.
    EXPECT_EQ(filter(statement("A", "INSERT INTO t VALUES (1)") + ONE, restored).events, ONE);
}

// The tool for logs would have it change the database that was chosen last.
TEST(LogFilter, ChoosesTheDatabaseOfAChangeWithoutAName) {
    constexpr unsigned WITHOUT_USE = 8;
    const char* text = "/*!40101 ALTER DATABASE CHARACTER SET latin1 */";
    RestoredInstance restored{"job", {{"a", {"bin.000007", 0}}}};
    // The event comes out with its flags cleared. Flag 8 keeps the tool from writing a USE;
    // without it, the statement gets the database a that its event names.
    EXPECT_EQ(filter(statement("a", text, 100, WITHOUT_USE), restored).events, statement("a", text));
}

// The server may have a younger one of that name, as the mistake has that a restore is to undo.
TEST(LogFilter, ReplacesWhatStandsWhereTheLogMakesSomething) {
    RestoredInstance restored{"job", {{"a", {"bin.000007", 0}}, {"mysql", {"bin.000007", 0}}}};
    // The check of the source comes before the drop. If a.t is missing, the SELECT fails and the
    // handler leaves the block, so a.u isn't lost for a rename that can't work.
    constexpr char RENAMED[] = "BEGIN NOT ATOMIC DECLARE EXIT HANDLER FOR SQLEXCEPTION BEGIN END; "
                               "DO EXISTS (SELECT * FROM `a`.`t`); drop table if exists `a`.`u`; END";
    // Where removed is null, the statement has to pass alone. For tables, a drop comes only ahead
    // of names in the set of older ones: restored isn't in it. The name T is, but differs from t
    // just in case, and renames to it get no drop.
    const struct {
        const char *text, *removed; // before it
    } CASES[] = {
        {"CREATE TABLE `t``s` (i INT)", "drop table if exists `a`.`t``s`"},
        {"CREATE TABLE IF NOT EXISTS t (i INT)",
         "drop table if exists `a`.`t`"},                         // one that finds the table isn't logged
        {"CREATE TABLE IF NOT EXISTS restored (i INT)", nullptr}, // but for one that was locked
        {"RENAME TABLE t TO restored", nullptr},
        {"CREATE ALGORITHM=MERGE DEFINER=`x`@`y` VIEW a.v AS SELECT 1", "drop view if exists `a`.`v`"},
        {"CREATE VIEW IF NOT EXISTS v AS SELECT 1", nullptr},
        {"CREATE OR REPLACE TABLE t (i INT)", nullptr},
        {"ALTER TABLE t RENAME TO u", RENAMED},
        {"ALTER TABLE t RENAME TO T", nullptr},
        {"ALTER EVENT e RENAME TO t", nullptr}, // which may be a table's name, too
        {"CREATE FUNCTION f RETURNS INT SONAME 'f.so'", nullptr},
        {"ALTER TABLE t RENAME COLUMN i TO u", nullptr},
        {"RENAME TABLE t TO u, v TO T", RENAMED},
        {"RENAME TABLE IF EXISTS t TO u", RENAMED},
        {"DROP TABLE t", nullptr},
    };
    // Whole events are compared, flags included, so the inserted statement has to carry this flag
    // while the logged one keeps its 0.
    constexpr unsigned OF_A_SESSION = 4;
    for (const auto& each : CASES) {
        const std::string made = statement("a", each.text);
        EXPECT_EQ(filter(made, restored, 0, {"a"}).events,
                  (each.removed ? statement("a", each.removed, 100, OF_A_SESSION) : "") + made)
            << each.text;
        EXPECT_EQ(filter(made, {}).events, made) << each.text; // nothing is known to be older
    }
    // What the log itself has brought under the name stays: a table that is locked is logged as if it were new.
    auto pass = [&](const std::string& events) { return filter(events, restored, 0, {"a"}).events; };
    const std::string again = statement("a", "CREATE TABLE IF NOT EXISTS t (i INT)");
    // The first statement may get a drop of its own, which pass(made) includes. The second one
    // must not get any, or it would delete the table that the first has just made or moved there.
    for (const char* text : {"CREATE TABLE t (i INT)", "CREATE OR REPLACE TABLE t (i INT)", "RENAME TABLE v TO t"}) {
        const std::string made = statement("a", text);
        EXPECT_EQ(pass(made + again), pass(made) + again) << text;
    }
    // A procedure named t doesn't count as the table t, so the CREATE TABLE behind it still gets
    // its drop.
    const std::string procedure = statement("a", "CREATE PROCEDURE t() SELECT 1");
    EXPECT_EQ(pass(procedure + again), pass(procedure) + pass(again));
    // A DROP would end all rights on it.
    EXPECT_EQ(pass(procedure), statement("a", "CREATE /*M!100103 OR REPLACE */ PROCEDURE t() SELECT 1"));
}

TEST(LogFilter, MarksTheLastEventThatIsLeftOfAChange) {
    RestoredInstance restored{"job", {{"a", {"bin.000007", 0}}}};
    // The mark stood on the rows of live, which are left out. It has to move to the rows of a, or
    // the statement would never end for whoever replays it.
    EXPECT_EQ(filter(table(1, "a") + table(2, "live") + rows(1, false) + rows(2, true), restored).events,
              table(1, "a") + rows(1, true));
    // Here the last event is one that stays, and it keeps its mark.
    EXPECT_EQ(filter(table(1, "a") + table(2, "live") + rows(2, false) + rows(1, true), restored).events,
              table(1, "a") + rows(1, true));
}

// They count until the end of time, which lies elsewhere for a newer server.
TEST(LogFilter, KeepsPresentRowsPresentOnAServerWithLaterTimes) {
    // Seconds in 4 bytes, highest first, then microseconds: 7FFFFFFF is 19 January 2038, 03:14:07
    // UTC, and 0F423F is 999999. The later end has FFFFFFFF seconds, in the year 2106.
    const std::string last = "\x7f\xff\xff\xff\x0f\x42\x3f", later = "\xff" + last.substr(1);
    // An UPDATE of a table with nine columns: two maps of them, and the rows
    const std::string head = number(1, 6) + number(1, 2) + '\x09' + last.substr(0, 4);
    auto rows = [&](const std::string& end) { return std::string(300, 'x') + end + "y" + end; };
    auto packed = [](const std::string& plain) {
        uLongf size = compressBound(plain.size());
        std::string bytes(size, 0);
        compress(reinterpret_cast<Bytef*>(bytes.data()), &size, reinterpret_cast<const Bytef*>(plain.data()),
                 plain.size());
        // The first byte says that 2 bytes of length follow, highest first. The rows have 300 + 7
        // + 1 + 7 = 315 bytes, so these are 01 3B. The buffer is cut to the size that compress has
        // set.
        return "\x82" + std::string{static_cast<char>(plain.size() >> 8), static_cast<char>(plain.size())} +
               bytes.substr(0, size);
    };
    auto pass = [](const std::string& events, bool has_long_times) {
        const ReplayTarget target{{"a"}, false, {}, {}, has_long_times, {{"a", "v"}}};
        return filter(events, {"job", {{"a", {"bin.000007", 0}}}}, 0, target).events;
    };
    const std::string plain = event(24, head + rows(last)), changed = event(24, head + rows(later)),
                      small = event(167, head + packed(rows(last))), map = table(1, "a", "v");
    EXPECT_EQ(pass(map + plain, true), map + changed);
    // Packed rows that are changed come out unpacked, as an event of type 24. Where nothing has to
    // change, the packed event passes as it was.
    EXPECT_EQ(pass(map + small, true), map + changed);
    EXPECT_EQ(pass(map + plain + map + small, false), map + plain + map + small);
    // Others have what somebody has written.
    EXPECT_EQ(pass(table(1, "a", "w") + plain, true), table(1, "a", "w") + plain);
    // Each of these makes w a table whose rows have such times, though the target names only v.
    // The filter has to follow that through the log.
    for (const char* text : {"CREATE TABLE w LIKE v", "RENAME TABLE v TO w", "ALTER TABLE w ADD SYSTEM VERSIONING"}) {
        const std::string made = statement("a", text) + table(1, "a", "w");
        EXPECT_EQ(pass(made + plain, true), made + changed) << text;
    }
}

TEST(LogFilter, RefusesWhatIsDamaged) {
    RestoredInstance restored{"job", {{"a", {"bin.000007", 0}}}};
    std::string wrong_length = ONE;
    // The highest byte of the event's length, at 9 to 12 in the header. It now claims more than 2
    // GB.
    wrong_length[12] = '\x7f';
    std::string no_end = statement("a", "");
    no_end[19 + 8] = '\x7f'; // the name's length
    // In order: an event without its last byte, half a header, two false lengths, a statement
    // without its fixed part, a table without names, and two types that end the run although their
    // length is right.
    for (const std::string& bad : {ONE.substr(0, ONE.size() - 1), ONE.substr(0, 10), wrong_length, no_end, event(2, ""),
                                   event(19, number(1, 8)), event(164, ""), event(40, "")}) {
        Result result = filter(bad, restored);
        EXPECT_FALSE(result.done);
        EXPECT_NE(result.error, "");
    }
}

// A transaction in two steps does everything with the second one, whatever has run between.
TEST(LogFilter, TakesWhatWasPreparedWhereItIsCommitted) {
    // Behind everything in these logs, so even the commit is done already.
    const int64_t end = BEGIN + 9999;
    auto prepared = [](const char* name) {
        std::string begin = event(162, number(1, 8) + number(0, 4) + '\x44' + "xid"); // with the flag of such a one
        return begin + ONE + statement("", std::string("XA END ") + name) + event(38, number(0, 13));
    };
    std::string one = prepared("'x'"), commit = statement("", "XA COMMIT 'x'"),
                begin = statement("", "START TRANSACTION");
    // The expected form: an ordinary transaction with the same change, without the XA statements.
    std::string whole = begin + ONE + statement("", "COMMIT");
    // The position is behind the prepared part, yet ONE has to pass, since its change takes effect
    // with the commit that is still to come. It comes out there, so behind TWO.
    RestoredInstance before{"job", {{"a", {"bin.000007", BEGIN + static_cast<int64_t>(one.size())}}}};
    EXPECT_EQ(filter(one + TWO + commit, before).events, TWO + whole);
    EXPECT_EQ(filter(one + statement("", "XA ROLLBACK 'x'") + TWO, before).events, TWO);
    EXPECT_EQ(filter(one + commit + TWO, {"job", {{"a", {"bin.000007", end}}}}).events, "");
}

TEST(LogFilter, EndsAtTheLastWholeEventOfAServerThatWentDown) {
    RestoredInstance restored{"job", {{"a", {"bin.000007", 0}}}};
    const std::string half = TWO.substr(0, TWO.size() - 1);
    EXPECT_FALSE(filter(ONE + half, restored).done);
    // An event cut in its content, one cut in its header, and zeros that were reserved but never
    // written. In a log that wasn't closed these are its end; in a closed one the same half event
    // is an error.
    for (const std::string& rest : {half, TWO.substr(0, 5), std::string(100, 0)}) {
        Result result = filter(ONE + rest, restored, 0, {"mysql"}, false);
        EXPECT_TRUE(result.done) << result.error;
        EXPECT_EQ(result.events, ONE);
    }
    // Some servers write over an older file without emptying it.
    EXPECT_EQ(filter(ONE + event(4, number(4, 8) + "bin.000008") + half, restored).events, ONE);
}

// What it writes would be hours off.
TEST(LogFilter, LeavesOutWhatNeedsAnUnknownTimeZone) {
    auto in_zone = [](const std::string& zone) { // behind the session's options and the names of its catalog
        const std::string values =
            number(0, 1) + number(0, 4) + '\x06' + "\x03std" + '\x05' + static_cast<char>(zone.size()) + zone;
        return event(2, number(0, 8) + '\x01' + number(0, 2) + number(values.size(), 2) + values + "a" + '\0' +
                            "INSERT INTO t VALUES (NOW())");
    };
    const ReplayTarget target{
        {"a"}, false, {}, {}, false, {}, [](const std::string& zone) { return zone == "+02:00"; }};
    const Result result =
        filter(in_zone("+02:00") + in_zone("Europe/Berlin") + TWO, {"job", {{"a", {"bin.000007", 0}}}}, 0, target);
    // TWO names no zone and passes without the question whether the server knows it.
    EXPECT_EQ(result.events, in_zone("+02:00") + TWO);
    EXPECT_THAT(result.missing, testing::HasSubstr("Europe/Berlin"));
}

// Nothing is left out in silence: what can't be placed, or not be done again, is named, and the rest passes.
TEST(LogFilter, LeavesOutWhatItCantDoRight) {
    RestoredInstance restored{"job", {{"a", {"bin.000007", 0}}}};
    std::string killed = ONE;
    // Puts an error code into the event: 1317 is the server's code for an interrupted statement.
    // What it had done before that can't be known from its text.
    killed.replace(19 + 9, 2, number(1317, 2));
    const struct {
        std::string event;
        const char* named;
    } CASES[] = {
        {statement("", "DO f()"), "DO f()"},
        {statement("a", "FROBNICATE t"), "FROBNICATE t"},
        {statement("a", "DROP TABLE t, live.t"), "live.t"},
        {statement("a", "INSERT INTO A.t VALUES (1)"), "lower_case_table_names"},
        {statement("fresh", "CREATE DATABASE Fresh"), "lower_case_table_names"},
        {statement("", "XA COMMIT 'y'"), "'y'"},
        {killed, "broken off"},
    };
    // TWO follows each time to show that the run goes on after a refusal.
    for (const auto& each : CASES) {
        const Result result = filter(each.event + TWO, restored);
        EXPECT_TRUE(result.done) << result.error;
        EXPECT_EQ(result.events, TWO);
        EXPECT_THAT(result.missing, testing::HasSubstr(each.named));
    }
    // The database gone is neither restored nor on the server, unlike live above, so the DROP that
    // names it may pass.
    EXPECT_THAT(filter(statement("a", "DROP TABLE gone.t, t"), restored).events,
                testing::HasSubstr("gone.t"));     // nobody has it
    restored.databases["a"].offset = BEGIN + 1000; // the dump is younger than the time to go back to
    // ONE has the time of the stop, so the replay would have to end at BEGIN, 1000 bytes before
    // what the dump holds already. A log can't be run backwards, hence an error.
    EXPECT_THAT(filter(ONE, restored, 100).error, testing::HasSubstr("further"));
}
