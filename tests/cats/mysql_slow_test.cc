// A server that is down keeps its openers waiting for half a minute, and nobody else.
#include <thread>

#include "cats/catalog_fixture.h"

namespace {

using MysqlSlowTest = CatalogTest;

TEST_F(MysqlSlowTest, ServerThatIsDownHoldsUpNobodyElse) {
    // Both calls pass equal arguments and ask for no connection of their own, so they must return
    // one shared handle; the socket path doesn't exist, so opening it fails.
    auto make_dead = [this] {
        return db_init_database(jcr_, "MySQL", "dead", "u", "p", nullptr, 0, "/nonexistent/socket", false, true);
    };
    B_DB *first = make_dead(), *second = make_dead();
    EXPECT_EQ(first, second);
    time_t start = time(nullptr);
    std::atomic<bool> failed = false;
    std::thread opener([&] {
        EXPECT_FALSE(db_open_database(nullptr, first));
        failed = true;
    });
    // Gives the opener time to get into its attempt; the two opens that follow must finish while
    // it still waits.
    usleep(100000);
    db_close_database(jcr_, open(true));
    db_close_database(jcr_, open());
    EXPECT_LT(time(nullptr) - start, 20);
    EXPECT_FALSE(failed);
    EXPECT_FALSE(db_open_database(nullptr, second)); // shares the outcome
    opener.join();
    EXPECT_GE(time(nullptr) - start, 25);
    // One wait takes about 30 seconds, two in a row would take about 60.
    EXPECT_LT(time(nullptr) - start, 55) << "one after the other";
    EXPECT_EQ(std::string(db_strerror(first)).find("Unable to connect to MySQL server.\nDatabase=dead User=u\n"), 0u);
    db_close_database(nullptr, first);
    db_close_database(nullptr, second);
}

} // namespace
