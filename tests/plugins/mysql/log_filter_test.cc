// What passes of a log made by hand; real ones are replayed in tests/stack/mysql_*.
#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "plugins/mysql/log_filter.h"

namespace {

std::string number(uint64_t value, size_t size) {
    std::string bytes;
    for (size_t i = 0; i < size; i++) bytes += static_cast<char>(value >> 8 * i);
    return bytes;
}

std::string event(int type, const std::string& content, uint32_t time = 100) {
    return number(time, 4) + static_cast<char>(type) + number(1, 4) + number(19 + content.size(), 4) + number(0, 6) +
           content;
}

std::string statement(const std::string& database, const std::string& text, uint32_t time = 100) {
    return event(2, number(0, 8) + static_cast<char>(database.size()) + number(0, 4) + database + '\0' + text, time);
}

std::string first_event() {
    std::string sizes(40, 0), version = "10.11.2-MariaDB";
    sizes[2 - 1] = 13;
    sizes[4 - 1] = 8;
    sizes[19 - 1] = sizes[23 - 1] = 8;
    version.resize(50);
    return event(15, number(4, 2) + version + number(0, 4) + '\x13' + sizes + number(0, 5)); // without checksums
}

std::string table(int id, const std::string& database) {
    return event(19, number(id, 6) + number(0, 2) + static_cast<char>(database.size()) + database + '\0');
}

std::string rows(int id, bool is_last) {
    return event(23, number(id, 6) + number(is_last, 2) + "rows");
}

struct Result {
    bool done = false;
    std::string events; // behind the first one
    RestoredInstance reached;
    std::string error;
};

Result filter(const std::string& events, const RestoredInstance& restored, time_t stop = 0,
              const std::vector<std::string>& on_server = {"mysql", "live"}) {
    std::string path = std::filesystem::temp_directory_path() / ("log." + std::to_string(getpid()));
    std::ofstream(path, std::ios::binary) << "\xfe"
                                             "bin"
                                          << first_event() << events;
    LogFilter filter(restored, on_server, stop);
    Result result;
    std::string log;
    result.done = filter.run(path, "bin.000007", [&](const char* data, size_t size) {
        log.append(data, size);
        return true;
    });
    std::filesystem::remove(path);
    result.events = log.substr(std::min(log.size(), 4 + first_event().size()));
    result.reached = filter.reached();
    result.error = filter.error();
    return result;
}

const int64_t BEGIN = 4 + static_cast<int64_t>(first_event().size());
const std::string ONE = statement("a", "INSERT INTO t VALUES (1)"), TWO = statement("a", "INSERT INTO t VALUES (2)");
const std::string OTHER = statement("live", "INSERT INTO t VALUES (3)");

} // namespace

TEST(LogFilter, BeginsWhereEachDatabaseIs) {
    std::string rotate = event(4, number(4, 8) + "bin.000008");
    auto at = [](const char* log, int64_t offset) { return RestoredInstance{"job", {{"a", {log, offset}}}}; };
    const int64_t second = BEGIN + static_cast<int64_t>(ONE.size());
    EXPECT_EQ(filter(ONE + OTHER + TWO, {}).events, ONE + OTHER + TWO); // nothing is known
    EXPECT_EQ(filter(ONE + OTHER + TWO, at("bin.000006", 9999)).events, ONE + TWO);
    EXPECT_EQ(filter(ONE + OTHER + TWO, at("bin.000007", second)).events, TWO);
    EXPECT_EQ(filter(ONE + OTHER + TWO, at("bin.000008", 0)).events, "");
    EXPECT_EQ(filter(ONE + rotate, at("bin.000007", 0)).reached.databases["a"].log, "bin.000008");
    EXPECT_EQ(filter(ONE, at("bin.000007", 0)).reached.databases["a"].offset, LogPosition::END);
}

TEST(LogFilter, StopsBeforeAnUnfinishedTransaction) {
    RestoredInstance restored{"job", {{"a", {"bin.000007", 0}}}};
    std::string begin = statement("a", "BEGIN"), late = statement("a", "COMMIT", 200);
    Result result = filter(ONE + begin + TWO + late, restored, 200);
    EXPECT_EQ(result.events, ONE + begin + TWO); // which the client gives up
    EXPECT_EQ(result.reached.databases["a"].offset, BEGIN + static_cast<int64_t>(ONE.size()));
}

TEST(LogFilter, TakesDatabasesThatTheLogHasMade) {
    std::string made = statement("fresh", "CREATE DATABASE fresh") + statement("fresh", "CREATE TABLE t (i INT)");
    RestoredInstance restored{"job", {{"a", {"bin.000007", 0}}}};
    EXPECT_EQ(filter(made + ONE, restored).events, made + ONE);
    EXPECT_EQ(filter(made + ONE, restored, 0, {"fresh"}).events, ONE);
}

TEST(LogFilter, MarksTheLastEventThatIsLeftOfAChange) {
    RestoredInstance restored{"job", {{"a", {"bin.000007", 0}}}};
    EXPECT_EQ(filter(table(1, "a") + table(2, "live") + rows(1, false) + rows(2, true), restored).events,
              table(1, "a") + rows(1, true));
    EXPECT_EQ(filter(table(1, "a") + table(2, "live") + rows(2, false) + rows(1, true), restored).events,
              table(1, "a") + rows(1, true));
}

TEST(LogFilter, RefusesWhatIsDamaged) {
    RestoredInstance restored{"job", {{"a", {"bin.000007", 0}}}};
    std::string wrong_length = ONE;
    wrong_length[12] = '\x7f';
    std::string no_end = statement("a", "");
    no_end[19 + 8] = '\x7f'; // the name's length
    for (const std::string& bad : {ONE.substr(0, ONE.size() - 1), ONE.substr(0, 10), wrong_length, no_end, event(2, ""),
                                   event(19, number(1, 8)), event(164, ""), event(40, "")}) {
        Result result = filter(bad, restored);
        EXPECT_FALSE(result.done);
        EXPECT_NE(result.error, "");
    }
}
