// Two jobs of one daemon that pass records to each other: everything arrives in order, and neither waits for one that has
// gone.
#include "storage/volume/record_lane.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <string>
#include <thread>

#include <gtest/gtest.h>

#include "storage/storage.h"

namespace {

// The fixture joins two jobs of this process by a real loopback connection, so that each job's
// socket has the other job at its far end. The reader offers a lane and puts records into it; the
// writer, on a second thread, takes the lane and gets them out. One test passes a thousand records
// and compares them, the other lets the writer close the lane or vanish while the reader is still
// putting.
class Lane : public testing::Test {
protected:
    void SetUp() override {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        auto* place = reinterpret_cast<sockaddr*>(&address);
        socklen_t length = sizeof(address);
        const int listener = socket(AF_INET, SOCK_STREAM, 0), end = socket(AF_INET, SOCK_STREAM, 0);
        ASSERT_EQ(bind(listener, place, length), 0);
        ASSERT_EQ(listen(listener, 1), 0);
        // The port was left 0 for the system to choose; this fills in the chosen one for
        // connect().
        ASSERT_EQ(getsockname(listener, place, &length), 0);
        // The connection completes in the listener's queue, so one thread can connect first and
        // accept afterwards.
        ASSERT_EQ(connect(end, place, length), 0);
        reader = new_job(JT_COPY, 1, accept(listener, nullptr, nullptr));
        writer = new_job(JT_BACKUP, 2, end);
        close(listener);
    }
    void TearDown() override {
        free_jcr(reader);
        // A test that frees the writer itself sets it to null.
        if (writer) free_jcr(writer);
    }
    static SD_JCR* new_job(int type, uint32_t id, int fd) {
        auto* jcr = new_jcr<SD_JCR>([](JCR* job) { job->free_bsock(job->file_bsock); });
        jcr->JobId = jcr->VolSessionId = id;
        jcr->setJobType(type);
        jcr->file_bsock = init_bsock(jcr, fd, "storage", "test", 0, nullptr);
        return jcr;
    }

    SD_JCR *reader, *writer;
};

// Mixes empty, short and large records: 0 gives no bytes, 7 gives 2100 times 'h', 8 gives 8 times
// 'i'.
std::string data_of(int i) {
    return std::string(static_cast<size_t>(i % 7 == 0 ? i * 300 : i % 90), static_cast<char>('a' + i % 26));
}

TEST_F(Lane, TakesEverythingInOrder) {
    constexpr int RECORDS = 1000;
    auto lane = RecordLane::offer(reader);
    ASSERT_TRUE(lane);
    std::thread writing([&] {
        auto taken = RecordLane::take(writer);
        ASSERT_TRUE(taken);
        // A lane that has been taken isn't handed out a second time.
        EXPECT_FALSE(RecordLane::take(writer));
        DEV_RECORD record{};
        int count = 0;
        for (; taken->get(writer, record); count++) {
            ASSERT_EQ(record.FileIndex, count);
            ASSERT_EQ(record.Stream, count % 5);
            ASSERT_EQ(std::string(record.data, record.data_len), data_of(count));
            // A zero follows the data without being counted in data_len.
            ASSERT_EQ(record.data[record.data_len], 0);
        }
        EXPECT_EQ(count, RECORDS);
        taken->close();
    });
    for (int i = 0; i < RECORDS; i++) {
        const std::string data = data_of(i);
        ASSERT_TRUE(lane->put(reader, i, i % 5, data.data(), static_cast<uint32_t>(data.size())));
    }
    EXPECT_TRUE(lane->finish(reader));
    writing.join();
}

TEST_F(Lane, NobodyWaitsForAJobThatHasGone) {
    const std::string data(100000, 'x');
    auto put_until_refused = [&](RecordLane& lane) {
        // Ends just when the lane refuses a record; a reader that kept waiting for the lost peer
        // would hang the test here.
        while (lane.put(reader, 1, 1, data.data(), static_cast<uint32_t>(data.size()))) {
        }
        EXPECT_FALSE(lane.finish(reader));
    };
    auto lane = RecordLane::offer(reader);
    std::thread writing([&] {
        DEV_RECORD record{};
        EXPECT_TRUE(RecordLane::take(writer)->get(writer, record));
        lane->close(); // the disk is full
    });
    put_until_refused(*lane);
    writing.join();

    lane = RecordLane::offer(reader);
    std::thread cancel([&] {
        DEV_RECORD record{};
        auto taken = RecordLane::take(writer);
        writer->setJobStatus(JS_CANCELED);
        EXPECT_FALSE(taken->get(writer, record));
        free_jcr(writer); // before it has closed the lane
        writer = nullptr;
    });
    put_until_refused(*lane);
    cancel.join();
    EXPECT_FALSE(RecordLane::offer(reader)) << "its peer is no job of this daemon any more";
}

} // namespace
