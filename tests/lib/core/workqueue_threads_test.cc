// The work queue and its threads.
#include "lib/core/workqueue.h"

#include <cerrno>
#include <future>
#include <mutex>
#include <string>
#include <thread>

#include <gtest/gtest.h>

#include "lib/messages/report.h"

namespace {

// An item that tells that it runs and waits to be let go.
struct Item {
    // Set by the worker, so a test can wait until the item has really begun. A promise can be set
    // only once, so an item is good for a single run.
    std::promise<void> runs;
    std::promise<void> go;
};

void* run_item(void* data) {
    auto* item = static_cast<Item*>(data);
    item->runs.set_value();
    // `go` may be set before the item runs; the wait then returns at once.
    item->go.get_future().wait();
    return nullptr;
}

// Guards `order` and also serves as a gate: while a test holds it, a worker stays inside
// note_order.
std::mutex order_mutex;
std::string order;

void* note_order(void* data) {
    std::lock_guard guard(order_mutex);
    order += static_cast<const char*>(data);
    return nullptr;
}

template<class Condition>
bool comes_true(workq_t& queue, Condition condition) {
    // Gives up after about 30 seconds, 3000 rounds of 10 milliseconds, so a queue that hangs fails
    // the test instead of stopping it.
    for (int i = 0; i < 3000; i++) {
        {
            // The inner block releases the mutex before the sleep, so the workers can go on.
            MutexGuard guard(queue.mutex);
            if (condition()) return true;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return false;
}

} // namespace

// A worker that was woken for one item must not count for the next one too: that one would wait for the first to end.
TEST(workqueue, two_quick_items_run_side_by_side_beside_one_idle_worker) {
    workq_t queue;
    ASSERT_EQ(workq_init(&queue, 5, run_item), 0);
    Item first;
    // Let go beforehand, the first item ends at once and leaves its worker idle.
    first.go.set_value();
    ASSERT_EQ(workq_add(&queue, &first, nullptr, 0), 0);
    ASSERT_TRUE(comes_true(queue, [&] { return queue.idle_workers == 1; }));

    Item second, third;
    workq_add(&queue, &second, nullptr, 0);
    workq_add(&queue, &third, nullptr, 0);
    // Neither item is let go before both have begun, so a single worker taking them in turn would
    // run into the time limit.
    EXPECT_EQ(second.runs.get_future().wait_for(std::chrono::seconds(30)), std::future_status::ready);
    EXPECT_EQ(third.runs.get_future().wait_for(std::chrono::seconds(30)), std::future_status::ready);
    // One is the idle worker used again, the other was started for the item it could not take.
    EXPECT_EQ(queue.num_workers, 2);
    second.go.set_value();
    third.go.set_value();
    EXPECT_TRUE(comes_true(queue, [&] { return queue.num_workers == 0; })); // they leave by themselves
    EXPECT_EQ(workq_destroy(&queue), 0);
}

TEST(workqueue, limit_order_and_end) {
    workq_t queue;
    ASSERT_EQ(workq_init(&queue, 1, note_order), 0);
    {
        // Nothing runs until the queue's order is complete.
        std::lock_guard hold(order_mutex);
        static char texts[][2] = {"0", "a", "b", "c", "d"};
        workq_add(&queue, texts[0], nullptr, 0);
        // The worker has now taken "0" and cannot get past the gate. Without this wait, "d" could
        // overtake "0" as well.
        ASSERT_TRUE(comes_true(queue, [&] { return queue.num_items == 0; }));
        workq_add(&queue, texts[1], nullptr, 0);
        workq_add(&queue, texts[2], nullptr, 0);
        workq_add(&queue, texts[3], nullptr, 0);
        // The last argument 1 puts the item at the head of the queue, before "a", "b" and "c",
        // hence "0dabc".
        workq_add(&queue, texts[4], nullptr, 1);
        EXPECT_EQ(queue.num_workers, 1);
        workq_ele_t unknown = {};
        EXPECT_EQ(workq_remove(&queue, &unknown), EINVAL);
    }
    EXPECT_EQ(workq_destroy(&queue), 0); // returns when all have run
    EXPECT_EQ(order, "0dabc");
    EXPECT_EQ(workq_add(&queue, nullptr, nullptr, 0), EINVAL);
    EXPECT_EQ(workq_destroy(&queue), EINVAL);
}

TEST(workqueue, an_item_can_be_brought_forward_beyond_the_limit) {
    workq_t queue;
    workq_init(&queue, 1, run_item);
    Item busy, waiting, urgent;
    workq_ele_t* item;
    workq_add(&queue, &busy, nullptr, 0);
    // From here on the one permitted worker is occupied until `busy` is let go.
    busy.runs.get_future().wait();
    workq_add(&queue, &waiting, nullptr, 0);
    workq_add(&queue, &urgent, &item, 0);
    // The item is not dropped but run right away, though the limit of one is reached and `waiting`
    // came earlier. `item`, filled in by workq_add, tells which one is meant.
    EXPECT_EQ(workq_remove(&queue, item), 0);
    EXPECT_EQ(urgent.runs.get_future().wait_for(std::chrono::seconds(30)), std::future_status::ready);
    // Destroying the queue waits for the items, so all three must be let go first. The items live
    // on this stack and must outlast that call.
    for (Item* each : {&busy, &waiting, &urgent}) each->go.set_value();
    EXPECT_EQ(workq_destroy(&queue), 0);
}
