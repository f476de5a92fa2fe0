// What pruning and purging remove from a real catalog, and above all what must remain.
#include "catalog_session.h"

#include "director/console/prune.h"

using testing::HasSubstr;

// What stands in for the rest of the console.
HeldOutput::HeldOutput(UAContext*) {}
HeldOutput::~HeldOutput() {}
void UAContext::signal_kind(int32_t) {}
// The search starts at 1 because slot 0 holds the command itself. Case is ignored, and -1 means
// that the keyword wasn't given.
int find_arg(UAContext* ua, const char* keyword) {
    for (int i = 1; i < ua->argc; i++) {
        if (strcasecmp(ua->argk[i], keyword) == 0) return i;
    }
    return -1;
}

namespace {

constexpr utime_t DAY = 86400;

// Jobs and files of the client expire after 30 days here, so an age of 40 in a row is expired and
// one of 9 is not.
class Pruning : public CatalogSession {
protected:
    Pruning() { client_.jobretention = client_.fileretention = 30 * DAY; }
    // The jobs that a prune of the client leaves.
    std::string prune() {
        EXPECT_TRUE(prune_jobs_ex(&ua_, &client_, nullptr, nullptr, 'B')) << told;
        return jobs();
    }
};

TEST_F(Pruning, KeepsWhatRestoresTheNewestState) {
    // A row gives the job's number, its type, level and status as three letters, and its age in
    // days. Client, file set, volume and number of files may follow, then further columns as SQL.
    // In the first case Full 3, Differential 6 and the good Incrementals 7 and 9 remain: 4 and 5
    // lie before 6, and 8 failed.
    const struct {
        const char* what;
        std::vector<Row> rows;
        const char* left;
    } cases[] = {
        {"the newest chain stays, a Differential that another replaced goes",
         {{1, "BFT", 99},
          {2, "BIT", 98},
          {3, "BFT", 90},
          {4, "BDT", 80},
          {5, "BIT", 79},
          {6, "BDW", 70},
          {7, "BIT", 69},
          {8, "BIf", 68},
          {9, "BIT", 67}},
         "3,6,7,9"},
        {"a failed Full is no newer state", {{1, "BFT", 99}, {2, "BFf", 50}, {3, "BFA", 40}}, "1"},
        {"a new Full frees the old chain", {{1, "BFT", 99}, {2, "BIT", 98}, {3, "BFT", 2}}, "3"},
        {"file sets and clients each have a chain, and a file set keeps its name when it is redefined",
         {{1, "BFT", 99}, {2, "BFT", 98, 1, 2}, {3, "BFT", 97, 1, 3}, {4, "BFT", 96, 2}, {5, "BFT", 95, 2}},
         "2,3,4,5"},
        {"an empty Full replaces nothing",
         {{1, "BFT", 99}, {2, "BFT", 98}, {3, "BDT", 97}, {4, "BFT", 90, 1, 1, 0, 0}, {5, "BIT", 89}},
         "2,3,5"},
        {"nor does one on a disabled volume", {{1, "BFT", 99}, {2, "BFT", 98, 1, 1, 2}}, "1,2"},
        {"other jobs go when they are old, but for what a verify compares with",
         {{1, "RFT", 99},
          {2, "DFT", 99},
          {3, "VVT", 99},
          {4, "VVT", 98},
          {5, "VVf", 97},
          {6, "VCT", 96},
          {7, "gFT", 9},
          {8, "UFT", 99}},
         "4,7,8"},
        {"a base job stays as long as a job that uses it",
         {{1, "BBT", 99, 1, 2}, {2, "BBT", 98, 1, 2}, {3, "BFT", 9, 1, 1, 1, 1, "HasBase=1"}},
         "1,3"},
    };
    // A row with 2 as its volume is stored here, where a restore can't count on it, so its Full
    // frees no older one.
    add_volume(2, "Full", 0, "Enabled=0");
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        remove_jobs();
        add(c.rows);
        // In the last case this makes job 3 stand on base job 1, which therefore stays while 2
        // goes.
        sql("UPDATE BaseFiles SET BaseJobId=1 WHERE JobId=3");
        EXPECT_EQ(prune(), c.left);
        // A second run must find nothing more, although it selects from fewer jobs.
        EXPECT_EQ(prune(), c.left);
    }
}

} // namespace
