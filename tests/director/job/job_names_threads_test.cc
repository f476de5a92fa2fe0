// Unique job names.
#include <cstring>
#include <mutex>
#include <set>
#include <thread>
#include <vector>

#include "job_fixture.h"
#include "lib/core/system.h"

namespace {

class JobNames : public JobTest {
protected:
    JobNames() : JobTest("") {}
};

TEST_F(JobNames, AreAllDifferent) {
    std::set<std::string> names;
    std::mutex mutex;
    std::vector<std::thread> threads;
    for (int i = 0; i < 16; i++) {
        // Two threads make 9 names and fourteen make 8: 18 + 112 = 130.
        threads.emplace_back([&, count = i < 2 ? 9 : 8] {
            DirJcr* jcr = new_job("Backup1");
            for (int n = 0; n < count; n++) {
                create_unique_job_name(jcr, "Backup1");
                // Locked only after the name is made, so the threads compete in
                // create_unique_job_name and the lock guards just the set.
                std::lock_guard guard(mutex);
                names.insert(jcr->Job);
            }
            free_jcr(jcr);
        });
    }
    for (std::thread& thread : threads) thread.join();
    // A set drops repeated names, so a single clash would make it smaller than 130.
    EXPECT_EQ(names.size(), 130u);
}

TEST_F(JobNames, AreCutAndWithoutBlanks) {
    DirJcr* jcr = new_job("Backup1");
    create_unique_job_name(jcr, std::string(200, 'x').c_str());
    // The 200 letters are cut so that the whole name has 127.
    EXPECT_EQ(strlen(jcr->Job), 127u);
    create_unique_job_name(jcr, "My first job");
    EXPECT_EQ(std::string(jcr->Job).substr(0, 13), "My_first_job.");
    // For a restore the name already in the record is the base, and the one passed in is ignored.
    jcr->setJobType(JT_RESTORE);
    bstrncpy(jcr->Job, "wanted");
    create_unique_job_name(jcr, "Backup1");
    EXPECT_EQ(std::string(jcr->Job).substr(0, 7), "wanted.");
    free_jcr(jcr);
}

} // namespace
