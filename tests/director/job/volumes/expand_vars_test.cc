// Variables in configured texts: built-in ones, counters with and without a catalog, the environment.
#include <cstdlib>
#include <ctime>

#include <gmock/gmock.h>

#include "director/job/job_fixture.h"

namespace {

// Checks what variable_expansion makes of values from a job, the environment and a counter that
// runs from 1 to 3. The constructor sets up an Admin job and gives the counter a value in memory
// and a row in the catalog. expand returns the resulting text, or "failed" when the expansion
// fails.
class ExpandVars : public JobLifeTest {
protected:
    ExpandVars()
        : JobLifeTest(R"(
Counter { Name = Cnt; Minimum = 1; Maximum = 3; Catalog = Real }
Job { Name = Plain; Type = Admin; JobDefs = Common; AgentType = file_system }
)") {
        jcr_ = new_job("Plain");
        setup_job(jcr_);
        auto* counter = reinterpret_cast<COUNTER*>(GetResWithName(R_COUNTER, "Cnt"));
        counter->CurrentValue = 1;
        COUNTER_DBR row;
        strcpy(row.Counter, "Cnt");
        db_create_counter_record(jcr_, jcr_->db, &row);
    }
    ~ExpandVars() override { free_jcr(jcr_); }

    std::string expand(const char* input) {
        POOLMEM* output = get_pool_memory(PM_NAME);
        // The buffer is passed by address, so the expansion can replace it with a larger one.
        std::string result = variable_expansion(jcr_, input, &output) ? output : "failed";
        free_pool_memory(output);
        return result;
    }
    DirJcr* jcr_;
};

TEST_F(ExpandVars, ValuesOfTheJobAndOfTheDate) {
    time_t now = time(nullptr);
    std::string year = std::to_string(localtime(&now)->tm_year + 1900);
    setenv("LIST", "a|b|c", 1);
    setenv("SINGLE", "four", 1);
    // Without an index a list gives its first element. Indexes start at 0, so 2 is the last of
    // a|b|c and 3 fails.
    const std::pair<const char*, std::string> cases[] = {
        {"Vol-${Year}", "Vol-" + year},
        {"${Job}/${JobId}/${Client}/${Pool}/${Storage}/${MediaType}", "Plain/1/local/Default/Wide/File"},
        {"${Type}", "Admin"},
        {"${LIST}-${LIST[2]}", "a-c"},
        {"${LIST[3]}", "failed"},
        {"${SINGLE}", "four"},
        {"${Nonexistent}", "failed"},
        {"a\\\\tb", "a\\tb"},
    };
    for (const auto& [input, output] : cases) EXPECT_EQ(expand(input), output) << input;
}

TEST_F(ExpandVars, CountersStepWrapAndAreStored) {
    EXPECT_EQ(expand("${Cnt}"), "1");
    // The value is given before the step: 1 and 2 come out and 3 is stored. The next two give 3
    // and, past the maximum, 1.
    EXPECT_EQ(expand("${Cnt+}${Cnt+}"), "12");
    EXPECT_EQ(sql("SELECT CurrentValue FROM Counters WHERE Counter='Cnt'"), "3\n");
    EXPECT_EQ(expand("${Cnt+}${Cnt+}"), "31");
    // Nor does the text of a resource change while it is expanded.
    char label[] = "x\\\\ty";
    expand(label);
    EXPECT_STREQ(label, "x\\\\ty");
}

} // namespace
