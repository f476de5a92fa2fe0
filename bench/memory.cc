// Pooled buffers, tracked blocks and the formatter, each against what the system's library does for the same work.
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include "lib/core/memory.h"
#include "lib/core/pool.h"
#include "lib/text/format.h"
#include "measure.h"

namespace {

// Runs a small piece of work ROUNDS times on each of some threads and compares the elapsed times
// of two such runs. The buffers are measured with one thread and with eight, the formatters with
// one. Every reported ratio is the system's time over ours, so above 1 ours is faster.
constexpr int ROUNDS = 500000;

// Eight threads do eight times the work of one, 4,000,000 rounds, so compare only runs with equal
// thread counts. The threads share `work` by reference, which the joins keep alive; starting them
// is part of the time.
template<class Work>
double seconds(int threads, Work work) {
    auto start = std::chrono::steady_clock::now();
    std::vector<std::thread> running;
    for (int i = 0; i < threads; i++) {
        running.emplace_back([&] {
            for (int round = 0; round < ROUNDS; round++) {
                work(round);
            }
        });
    }
    for (std::thread& thread : running) {
        thread.join();
    }
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Emits no instruction, but the compiler must assume that the memory is read and changed here.
// Without it, an unused malloc and free could be dropped.
void use(void* memory) {
    asm volatile("" : : "r"(memory) : "memory");
}

} // namespace

int main() {
    for (int threads : {1, 8}) {
        double system = seconds(threads, [](int) {
            void* buffer = malloc(512);
            use(buffer);
            free(buffer);
        });
        double pool = seconds(threads, [](int) {
            POOLMEM* buffer = get_pool_memory(PM_MESSAGE);
            use(buffer);
            free_pool_memory(buffer);
        });
        double tracked = seconds(threads, [](int) {
            void* block = bmalloc(512);
            use(block);
            bfree(block);
        });
        std::string where = threads == 1 ? "one thread" : "eight threads";
        measure::report(("pool buffer, " + where).c_str(), system / pool, "speed against malloc and free");
        measure::report(("tracked block, " + where).c_str(), system / tracked, "speed against malloc and free");
    }
    double system = seconds(1, [](int round) {
        char text[200];
        snprintf(text, sizeof(text), "JobId=%u FileIndex=%d Name=%s Size=%lld\n", 17u, round, "/usr/bin/env",
                 123456789LL);
        use(text);
    });
    double own = seconds(1, [](int round) {
        char text[200];
        bsnprintf(text, sizeof(text), "JobId=%u FileIndex=%d Name=%s Size=%lld\n", 17u, round, "/usr/bin/env",
                  123456789LL);
        use(text);
    });
    measure::report("bsnprintf", system / own, "speed against snprintf");
}
