// What goes to volumes comes back: jobs that share a device, records over several blocks and volumes, single files out
// of them; and what happens when a volume is damaged or a peer falls silent.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <random>
#include <regex>
#include <set>

#include "lib/crypto/digest.h"
#include "support/sd_jobs.h"

using namespace sd_harness;
using namespace std::string_view_literals;
using testing::HasSubstr;
using testing::StartsWith;

// Every read of a volume passes here.
static std::atomic<int64> bytes_read;
// The test program supplies this method itself, so that a test can count what its restores read.
// Daemon threads may add at the same time, hence the atomic counter. It isn't reset between tests:
// take its value before an action and compare the difference.
ssize_t DEVICE::d_read(int fd, void* buffer, size_t length) {
    ssize_t count = ::read(fd, buffer, length);
    // The end of the file gives 0 and an error gives -1, which would lower the total.
    if (count > 0) bytes_read += count;
    return count;
}

// "small" writes blocks of 4 KiB, "large" of the usual size; "reader" looks at the same folder.
static std::string device(const char* name, const char* items) {
    // The items land before the closing brace, so an empty string adds no directive to the common
    // ones. The name goes in without quotes and has to be a single word.
    return std::string("Device { Name = ") + name +
           "; Media Type = Disk; Device Type = File; Archive Device = FOLDER/volumes; LabelMedia = yes; Random Access "
           "= "
           "yes; RemovableMedia = no; AlwaysOpen = no; Maximum Concurrent Jobs = 20; " +
           items + " }\n";
}

// One daemon and one folder serve the whole suite. Volumes of earlier tests stay there, so every
// test chooses its own prefix for volume names; a new test needs one that isn't taken.
class Backups : public testing::Test {
protected:
    static void SetUpTestSuite() {
        start_storage_daemon("", device("small", "Maximum Block Size = 4096") +
                                     device("large", "Maximum File Size = 2000000") + device("reader", ""));
    }
    // This runs after the body's local jobs are destroyed. A test that leaves a session or a
    // reservation behind fails here, and not in some later test.
    void TearDown() override { EXPECT_TRUE(daemon_is_idle()); }
};

static std::string volume_path(const std::string& volume) {
    return folder + "/volumes/" + volume;
}

// Ranges include both ends: {{1, 17}, {20, 20}, {31, 60}} drops files 18, 19 and 21 to 30. Records
// keep their order. The ranges have to be disjoint, because a piece that lies in two of them would
// be added twice.
static Records chosen(const Records& records, const Ranges& ranges) {
    Records result;
    for (const Piece& piece : records) {
        for (auto [first, last] : ranges) {
            if (static_cast<uint32_t>(piece.index) >= first && static_cast<uint32_t>(piece.index) <= last) {
                result.push_back(piece);
            }
        }
    }
    return result;
}

TEST_F(Backups, MixedSessionsOverSeveralVolumes) {
    Catalog catalog;
    catalog.prefix = "Mixed";
    // Low enough that the four jobs together need more than three volumes, which is checked after
    // the backup. Sessions and records thus have to go on across a change of volume.
    catalog.max_volume_bytes = 300'000;
    constexpr int JOBS = 4;
    Records sent[JOBS];
    std::vector<std::unique_ptr<Backup>> jobs;
    for (int i = 0; i < JOBS; i++) {
        sent[i] = files(static_cast<uint32_t>(i) + 1, 60, 9000);
        // All jobs are started before the first one sends, so their sessions are open together and
        // their blocks can mix on the volumes.
        jobs.push_back(std::make_unique<Backup>(catalog, "mixed." + std::to_string(i), "small"));
        ASSERT_EQ(jobs.back()->started, "3000 OK data\n");
    }
    std::vector<std::thread> senders;
    for (int i = 0; i < JOBS; i++) {
        // The index is captured by value because the loop changes it. The rest goes by reference,
        // which holds as the threads are joined before anything they use goes away.
        senders.emplace_back([&, i] { EXPECT_EQ(jobs[i]->store(sent[i]), "3000 OK append data\n"); });
    }
    for (std::thread& sender : senders) sender.join();
    for (auto& job : jobs) {
        EXPECT_TRUE(job->is_flawless()) << job->end << testing::PrintToString(job->messages);
        EXPECT_EQ(job->attributes.size(), 120u); // attributes and digests
    }
    EXPECT_GT(catalog.volumes().size(), 3u);

    // A fixed seed gives the same ranges in each run, so a failure can be repeated.
    std::mt19937 random(1);
    // Rounds 0 to 3 restore each job completely; rounds 4 to 11 take each job twice more with
    // scattered files.
    for (int round = 0; round < 12; round++) {
        int i = round % JOBS;
        Ranges wanted;
        if (round < JOBS) wanted = {{1, 60}};
        // Every range is one to three files long and is cut at file 60. The step of at least 2
        // from its end leaves a file out before the next one: after {5, 7} the earliest start is
        // 9. The first start is at most 20, so the list can't stay empty.
        for (uint32_t index = 1 + random() % 20; round >= JOBS && index <= 60; index += 2 + random() % 30) {
            wanted.push_back({index, std::min(60u, index + static_cast<uint32_t>(random() % 3))});
            index = wanted.back().second;
        }
        std::string bootstrap = catalog.bootstrap("mixed." + std::to_string(i), wanted);
        // Without addresses the reader can't jump to the blocks and has to pick the records out by
        // session and file. This happens in rounds 2, 5, 8 and 11, which are jobs 2, 1, 0 and 3,
        // so each job is read this way once.
        if (round % 3 == 2) bootstrap = std::regex_replace(bootstrap, std::regex("VolAddr.*\n"), ""); // read them all
        Restore restore(catalog, bootstrap, "reader");
        EXPECT_TRUE(restore.fetch() == chosen(sent[i], wanted)) << testing::PrintToString(wanted);
        EXPECT_TRUE(restore.is_flawless()) << restore.end << testing::PrintToString(restore.messages) << bootstrap;
    }

    // Several of them in one restore: a file comes whole before the next one begins, whatever lies between its parts.
    for (const std::vector<int>& order : {std::vector{0, 1, 2, 3}, std::vector{3, 1, 0}}) {
        const Ranges wanted = {{1, 17}, {20, 20}, {31, 60}};
        std::string bootstrap;
        Records expected;
        for (int i : order) {
            bootstrap += catalog.bootstrap("mixed." + std::to_string(i), wanted);
            const Records part = chosen(sent[i], wanted);
            expected.insert(expected.end(), part.begin(), part.end());
        }
        Restore restore(catalog, bootstrap, "reader");
        EXPECT_TRUE(restore.fetch() == expected);
        EXPECT_TRUE(restore.is_flawless()) << restore.end << testing::PrintToString(restore.messages) << bootstrap;
    }
}

TEST_F(Backups, OneFileReadsNoMoreThanItsStretch) {
    Catalog catalog;
    catalog.prefix = "Long";
    Records sent = files(9, 400, 60000); // some 30 MB, in stretches of 2 MB
    Backup backup(catalog, "long", "large");
    backup.store(sent);
    ASSERT_TRUE(backup.is_flawless()) << backup.end;
    // With two stretches the whole volume would fit under the limit below, and the test would show
    // nothing.
    ASSERT_GT(catalog.stretches.size(), 5u);
    // The first, a middle and the last file. The last one would cost the most if the reader began
    // at the front of the volume.
    for (uint32_t index : {1u, 200u, 400u}) {
        // Taken before the restore is constructed, since the daemon may begin to read as soon as
        // the job runs.
        int64 before = bytes_read;
        Restore restore(catalog, catalog.bootstrap("long", {{index, index}}), "reader");
        EXPECT_TRUE(restore.fetch() == chosen(sent, {{index, index}}));
        EXPECT_TRUE(restore.is_flawless()) << restore.end;
        // Two stretches of 2,000,000 bytes make 4,000,000; the rest is room for labels and for
        // blocks read beyond the edges.
        EXPECT_LT(bytes_read - before, 5'000'000) << index; // it may lie in two stretches
    }
}

// A write that the disk takes only in part: nothing of it may stay on the volume, and all of it goes to the next one.
TEST_F(Backups, ADiskThatTakesNoMore) {
    Catalog catalog;
    catalog.prefix = "Full";
    Records sent = files(11, 40, 20000);
    rlimit before, small;
    getrlimit(RLIMIT_FSIZE, &before);
    small = before;
    // Only the soft limit is lowered, so that it can be raised again. 150,000 is no multiple of
    // 4096: 36 full blocks take 147,456 bytes, and of the next one the system would accept just
    // the remaining 2,544.
    small.rlim_cur = 150'000;
    // A write beyond the limit raises SIGXFSZ, which by default ends the process. Ignored, it lets
    // the write fail with an error that the daemon can handle, so it has to be in place before the
    // limit is.
    auto old_handler = signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    Backup backup(catalog, "full", "small");
    std::string answer = backup.store(sent);
    // Both settings belong to the whole process. Nothing between setting and resetting them may
    // leave the test early, so no ASSERT belongs there. The limit goes first, while the signal is
    // still ignored.
    setrlimit(RLIMIT_FSIZE, &before);
    signal(SIGXFSZ, old_handler);
    EXPECT_EQ(answer, "3000 OK append data\n");
    EXPECT_THAT(backup.end, HasSubstr(" JobStatus=84 ")) << testing::PrintToString(backup.messages);
    EXPECT_GT(catalog.volumes().size(), 2u);
    // All 40 files have to come back exactly once: a block left in part on the old volume would
    // disturb the reader, and one not repeated on the new volume would be missing.
    Restore restore(catalog, catalog.bootstrap("full", {{1, 40}}), "reader");
    EXPECT_TRUE(restore.fetch() == sent);
    EXPECT_TRUE(restore.is_flawless()) << restore.end << testing::PrintToString(restore.messages);
}

// Between the director's offer and the moment when the file is open, another device may have filled the volume: what goes
// to the next one must not end up in this one's file.
TEST_F(Backups, AVolumeThatIsFullWhenItIsOpen) {
    // Each count gets its own catalog and prefix, so that a round doesn't meet the volumes of the
    // one before.
    for (int offers = 0; offers < 8; offers++) {
        SCOPED_TRACE(offers);
        Catalog catalog;
        catalog.prefix = "Late" + std::to_string(offers);
        Records sent[] = {files(21, 10, 3000), files(22, 10, 3000)};
        for (int i = 0; i < 2; i++) {
            // Set for the second job alone: the first one has then written its volume undisturbed
            // and is over.
            if (i == 1) catalog.offers = offers;
            Backup backup(catalog, "late." + std::to_string(i), "small");
            backup.store(sent[i]);
            EXPECT_TRUE(backup.is_flawless()) << backup.end << testing::PrintToString(backup.messages);
        }
        // The first job is restored as well, since what the second one wrote in the wrong place
        // could have harmed its records.
        for (int i = 0; i < 2; i++) {
            Restore restore(catalog, catalog.bootstrap("late." + std::to_string(i), {{1, 10}}), "reader");
            EXPECT_TRUE(restore.fetch() == sent[i]);
            EXPECT_TRUE(restore.is_flawless()) << restore.end << testing::PrintToString(restore.messages);
        }
    }
}

// Jobs that begin together are offered the same volume. Those that it doesn't take wait, and get one of their own.
TEST_F(Backups, AVolumeTakesNoMoreJobsThanItMay) {
    Catalog catalog;
    catalog.prefix = "Few";
    catalog.max_volume_jobs = 2;
    // Five jobs at two to a volume need at least three volumes.
    constexpr int JOBS = 5;
    Records sent[JOBS];
    std::vector<std::thread> jobs;
    for (int i = 0; i < JOBS; i++) {
        sent[i] = files(30 + static_cast<uint32_t>(i), 10, 5000);
        // The backup is constructed inside the thread, so that the jobs compete for the volume
        // from their reservation on, not just while they send.
        jobs.emplace_back([&, i] {
            Backup backup(catalog, "few." + std::to_string(i), "small");
            backup.store(sent[i]);
            EXPECT_TRUE(backup.is_flawless()) << backup.end << testing::PrintToString(backup.messages);
        });
    }
    for (std::thread& job : jobs) job.join();
    for (const std::string& volume : catalog.volumes()) {
        // A job may have several stretches on one volume; the set counts it once.
        std::set<std::string> writers;
        for (const auto& stretch : catalog.stretches) {
            if (stretch.volume == volume) writers.insert(stretch.job);
        }
        EXPECT_LE(writers.size(), 2u) << volume;
        // The catalog may know a volume that no job wrote to. Its file needn't exist, and
        // file_size() would throw.
        if (writers.empty()) continue;
        // The size in the catalog has to be that of the file, also after several jobs have
        // reported their parts of it.
        EXPECT_EQ(catalog.get(volume, "VolBytes"), std::to_string(std::filesystem::file_size(volume_path(volume))));
    }
    for (int i = 0; i < JOBS; i++) {
        Restore restore(catalog, catalog.bootstrap("few." + std::to_string(i), {{1, 10}}), "reader");
        EXPECT_TRUE(restore.fetch() == sent[i]) << i;
    }
}

// The director gives no more jobs to the volume. The one that writes there stays all the same.
TEST_F(Backups, NobodyTakesAVolumeFromAJobThatWritesToIt) {
    Catalog catalog;
    catalog.prefix = "Mine";
    const Records sent = files(40, 20, 9000);
    JobLink late(catalog, "mine.late", 'B');
    // Reserved while the volume may still take further jobs; the order of this, the start of the
    // other job and the lower limit makes the conflict.
    EXPECT_THAT(late.use_device("small", true), StartsWith("3000 OK use device"));
    Backup backup(catalog, "mine.first", "small");
    ASSERT_EQ(backup.started, "3000 OK data\n");
    // Lowered once the first job has its session open. From here on the volume has as many jobs as
    // it may, and the late one has to go elsewhere.
    catalog.max_volume_jobs = 1;
    std::thread other([&] { EXPECT_EQ(back_up(late, sent), "3000 OK append data\n"); });
    // A pause proves nothing about the other thread. If that one is slower, the test still passes
    // but may miss the conflict.
    bmicrosleep(0, 300'000); // until it would like to have the device
    EXPECT_EQ(backup.store(sent), "3000 OK append data\n");
    // Joined after the first job is done, as the other one may have to wait for it.
    other.join();
    ASSERT_EQ(catalog.stretches.size(), 2u);
    // The first job keeps the volume that it began with, although the catalog no longer gives it
    // out; the late one has the second for itself.
    EXPECT_EQ(catalog.stretches[0].volume, "Mine-0001");
    EXPECT_EQ(catalog.stretches[1].volume, "Mine-0002");
    for (const std::string& volume : catalog.volumes()) {
        EXPECT_EQ(catalog.get(volume, "VolBytes"), std::to_string(std::filesystem::file_size(volume_path(volume))));
    }
}

// The reading daemon calls the writing one; here both are this one. The copy numbers its files without gaps.
TEST_F(Backups, ACopyHoldsTheSame) {
    Catalog catalog;
    catalog.prefix = "Original";
    Records sent = files(13, 30, 9000);
    Backup backup(catalog, "original", "small");
    backup.store(sent);
    ASSERT_TRUE(backup.is_flawless()) << backup.end;

    Catalog copies;
    copies.prefix = "Copy";
    JobLink writer(copies, "copy.writer", 'B');
    EXPECT_THAT(writer.use_device("large", true), StartsWith("3000 OK use device"));
    // The writer has to be running before the reader calls: the reader logs in under the writer's
    // job name with the writer's key.
    writer.run();
    JobLink reader(catalog, "copy.reader", 'c');
    // Three files and twelve, with a gap between them: 15 in the copy.
    EXPECT_EQ(reader.send_bootstrap(catalog.bootstrap("original", {{3, 5}, {9, 20}})), "3000 OK bootstrap\n");
    EXPECT_THAT(reader.use_device("reader", false), StartsWith("3000 OK use device"));
    EXPECT_EQ(reader.ask("storage address=127.0.0.1 port=" + std::to_string(accept_one()) +
                         " ssl=0 Job=copy.writer Authentication=" + writer.key + "\n"),
              "2000 OK storage\n");
    reader.run();
    reader.wait_for_end();
    writer.wait_for_end();
    EXPECT_TRUE(reader.is_flawless()) << reader.end << testing::PrintToString(reader.messages);
    EXPECT_TRUE(writer.is_flawless()) << writer.end << testing::PrintToString(writer.messages);

    Records expected = chosen(sent, {{3, 5}, {9, 20}});
    // Files 3 to 5 become 1 to 3, and 9 to 20 become 4 to 15.
    for (Piece& piece : expected) piece.index -= piece.index < 9 ? 2 : 5;
    Restore restore(copies, copies.bootstrap("copy.writer", {{1, 15}}), "reader");
    EXPECT_TRUE(restore.fetch() == expected);
    EXPECT_TRUE(restore.is_flawless()) << restore.end;
}

// The next block is read while one is written: over all changes of volumes it is the right one, and a damaged or missing
// one still ends the job.
TEST_F(Backups, AVirtualFullReadsAhead) {
    Catalog catalog;
    catalog.prefix = "Parts";
    catalog.max_volume_bytes = 300'000;
    const Records sent = files(17, 100, 9000);
    Backup backup(catalog, "parts", "small");
    backup.store(sent);
    ASSERT_TRUE(backup.is_flawless()) << backup.end;
    const std::vector<std::string> volumes = catalog.volumes();
    ASSERT_GT(volumes.size(), 2u);
    // As "Used" volumes they aren't offered for writing again. With the new prefix the full backup
    // goes to volumes of its own while these are read.
    for (const std::string& volume : volumes) catalog.set(volume, "VolStatus", "Used");
    const std::string bootstrap = catalog.bootstrap("parts", {{1, 100}});
    catalog.prefix = "Whole";
    catalog.max_volume_bytes = 0;

    // One job with two devices, the first to read from and the second to write to. It returns
    // after the end of the job, so that callers can look at its end line and messages.
    auto make_full = [&](const std::string& name) {
        auto full = std::make_unique<JobLink>(catalog, name, 'B', 'f');
        EXPECT_EQ(full->send_bootstrap(bootstrap), "3000 OK bootstrap\n");
        EXPECT_THAT(full->use_device("reader", false), StartsWith("3000 OK use device"));
        EXPECT_THAT(full->use_device("large", true), StartsWith("3000 OK use device"));
        full->run();
        full->wait_for_end();
        return full;
    };
    const int64 before = bytes_read;
    auto full = make_full("whole");
    EXPECT_TRUE(full->is_flawless()) << full->end << testing::PrintToString(full->messages);
    // At least three volumes of up to 300,000 bytes were read, yet few of these bytes passed
    // through d_read(): blocks that are read ahead don't appear in its count.
    EXPECT_LT(bytes_read - before, 200'000); // all else was read ahead
    Restore restore(catalog, catalog.bootstrap("whole", {{1, 100}}), "reader");
    EXPECT_TRUE(restore.fetch() == sent);
    EXPECT_TRUE(restore.is_flawless()) << restore.end;

    // The second volume, so that the daemon meets the damage after a change of volumes. It stays
    // damaged when the test ends; whatever needs these volumes has to come before this point.
    const std::string path = volume_path(volumes[1]);
    const std::string whole = read_file(path);
    std::string damaged = whole;
    damaged[whole.size() / 2] ^= 1;
    const std::string cut = whole.substr(0, whole.size() / 2);
    int number = 0;
    for (const std::string& content : {damaged, cut}) {
        write_file(path, content);
        auto failed = make_full("damaged." + std::to_string(++number));
        EXPECT_THAT(failed->end, Not(HasSubstr(" JobStatus=84 ")));
        EXPECT_TRUE(failed->has_message("Volume data error")) << testing::PrintToString(failed->messages);
    }
}

// --- Volumes that other programs or times have made -----------------------------------------------------------------

static uint32_t number_at(const std::string& volume, size_t at) {
    uint32_t value;
    memcpy(&value, volume.data() + at, 4);
    return ntohl(value);
}
// The checksum covers everything behind itself, the length included, so the length has to be
// written first. Call this after the last change to the block.
static void finish_block(std::string& block) { // length and checksum
    auto put = [&](size_t at, uint32_t value) {
        value = htonl(value);
        memcpy(block.data() + at, &value, 4);
    };
    put(4, static_cast<uint32_t>(block.size()));
    put(0, bcrc32(reinterpret_cast<uint8_t*>(block.data()) + 4, static_cast<int32_t>(block.size() - 4)));
}

// Several sessions were copied into one together with their labels: an end label stands before a record that goes on in
// the next block.
TEST_F(Backups, AnEndLabelInTheMiddleOfASession) {
    Catalog catalog;
    catalog.prefix = "Joined";
    const Records sent = files(14, 30, 9000);
    Backup backup(catalog, "joined", "small");
    backup.store(sent);
    ASSERT_TRUE(backup.is_flawless()) << backup.end;
    const std::string path = volume_path("Joined-0001"), whole = read_file(path);
    std::vector<std::string> blocks;
    std::vector<size_t> last_records; // where they begin in their blocks
    // Blocks stand one behind the other, and each gives its own length at offset 4, which leads to
    // the next one.
    for (size_t at = 0; at < whole.size(); at += number_at(whole, at + 4)) {
        blocks.push_back(whole.substr(at, number_at(whole, at + 4)));
        size_t record = BLKHDR2_LENGTH, next;
        // Goes from record to record by the length in each header. The last one may claim more
        // data than the block still holds, because it goes on in the next block; the walk stops
        // there too and leaves its beginning in "record".
        while ((next = record + WRITE_RECHDR_LENGTH + number_at(blocks.back(), record + 8)) < blocks.back().size()) {
            record = next;
        }
        last_records.push_back(record);
    }
    // The last record of the last block with its header, ready to be put in elsewhere.
    const std::string end_label = blocks.back().substr(last_records.back());
    ASSERT_EQ(static_cast<int32_t>(number_at(end_label, 0)), EOS_LABEL);
    std::string joined = blocks[0];
    for (size_t i = 1; i < blocks.size(); i++) {
        const bool begins_record = last_records[i] > BLKHDR2_LENGTH; // else it may be the middle of one
        // The label goes right before the last record, the one that may continue. If that is also
        // the first record of its block, it may itself be a continuation, and the label would then
        // part it from its beginning. The last block has its own end label. Block 0 stays as it
        // is.
        if (i + 1 < blocks.size() && begins_record) blocks[i].insert(last_records[i], end_label);
        finish_block(blocks[i]);
        joined += blocks[i];
    }
    write_file(path, joined);
    // The inserted labels have moved the blocks behind them, so the addresses in the catalog no
    // longer fit and are taken out.
    Restore restore(catalog, std::regex_replace(catalog.bootstrap("joined", {{1, 30}}), std::regex("VolAddr.*\n"), ""),
                    "reader");
    EXPECT_TRUE(restore.fetch() == sent);
    EXPECT_TRUE(restore.is_flawless()) << restore.end << testing::PrintToString(restore.messages);
}

// --- Damage ---------------------------------------------------------------------------------------------------------

TEST_F(Backups, ADamagedVolumeIsNeverTakenForGood) {
    Catalog catalog;
    catalog.prefix = "Damaged";
    Records sent = files(3, 8, 3000);
    Backup backup(catalog, "damaged", "small");
    backup.store(sent);
    ASSERT_TRUE(backup.is_flawless()) << backup.end;
    std::string path = folder + "/volumes/Damaged-0001";
    const std::string whole = read_file(path);
    // Where the session begins, behind the volume's own label. Damage is placed relative to it.
    const size_t start = catalog.stretches.at(0).start;
    const std::string bootstrap = catalog.bootstrap("damaged", {{1, 8}});
    // The cases below reach into the third block of the session, so it has to be there in full.
    ASSERT_GT(whole.size(), start + 3 * 4096);

    // Two things have to hold for any damage: the job reports an error, and what it did send is an
    // unchanged beginning of the records. Fewer records are fine, wrong ones aren't.
    auto restore_fails = [&](const char* what, size_t where) {
        Restore restore(catalog, bootstrap, "reader");
        Records back = restore.fetch();
        EXPECT_FALSE(restore.is_flawless()) << what << " at " << where;
        EXPECT_TRUE(restore.has_message("Volume data error") || restore.has_message("Volume")) << what << where;
        EXPECT_LE(back.size(), sent.size());
        for (size_t i = 0; i < back.size(); i++) EXPECT_EQ(back[i], sent[i]) << what << where;
    };
    // Block header and first record header of the first and of the third block.
    for (size_t block : {size_t{0}, size_t{2 * 4096}}) {
        for (size_t i = 0; i < BLKHDR2_LENGTH + WRITE_RECHDR_LENGTH; i++) {
            std::string damaged = whole;
            // Flipping bits changes the byte whatever its value was, which writing a constant
            // wouldn't. Each round starts from a fresh copy, so just one byte is wrong.
            damaged[start + block + i] = static_cast<char>(damaged[start + block + i] ^ 0x41);
            write_file(path, damaged);
            restore_fails("a changed byte", block + i);
        }
    }
    // Nothing of the session left, exactly one block, 904 bytes of the second block, the last 4096
    // bytes gone, the last byte gone. A cut between two blocks leaves no wrong checksum behind;
    // there the missing rest has to be noticed.
    for (size_t left : {start, start + 4096, start + 5000, whole.size() - 4096, whole.size() - 1}) {
        write_file(path, whole.substr(0, left));
        restore_fails("a cut", left);
    }
    // The blocks that remain are intact, each with its right checksum; just their sequence shows
    // the loss.
    write_file(path, whole.substr(0, start + 4096) + whole.substr(start + 8192)); // one block is gone
    restore_fails("a missing block", start + 4096);
    // The counterpart: with the old content the same bootstrap works, so the failures above came
    // from the damage.
    write_file(path, whole);
    Restore restore(catalog, bootstrap, "reader");
    EXPECT_TRUE(restore.fetch() == sent);
    EXPECT_TRUE(restore.is_flawless());
}

// --- Peers ----------------------------------------------------------------------------------------------------------

// Bootstraps and the catalog name volumes, and a volume's name is a file's.
TEST_F(Backups, NoNameLeadsOutOfTheArchive) {
    Catalog catalog;
    catalog.prefix = "Inside";
    catalog.has_operator = false;
    Backup backup(catalog, "inside", "small");
    backup.store(files(17, 5, 1000));
    ASSERT_TRUE(backup.is_flawless()) << backup.end;
    std::string bootstrap = catalog.bootstrap("inside", {{1, 5}});
    for (const char* name : {"../Inside-0001", "/etc/passwd", "..", "."}) {
        Restore restore(catalog, std::regex_replace(bootstrap, std::regex("Inside-0001"), name), "reader");
        // The name has to be refused before any data flow, even where such a file exists.
        EXPECT_TRUE(restore.fetch().empty()) << name;
        EXPECT_TRUE(restore.has_message("is not a file name")) << testing::PrintToString(restore.messages);
    }

    Catalog outside;
    // Below the folder "volumes" this name would lead to "Outside-0001" one level up, which is
    // where the test looks at the end.
    outside.prefix = "../Outside";
    outside.has_operator = false;
    Backup writer(outside, "outside", "small");
    EXPECT_NE(writer.started, "3000 OK data\n");
    // No records are stored here, so the test itself has to close the client's connection before
    // it waits for the end.
    writer.file->close();
    writer.wait_for_end();
    EXPECT_FALSE(writer.is_flawless()) << writer.end;
    EXPECT_FALSE(std::filesystem::exists(folder + "/Outside-0001"));
}

TEST_F(Backups, WhatAFileDaemonMayNotSend) {
    // File numbers begin at 1 and either stay or grow by one. 4294967297 is 2^32 + 1 and
    // 4294967298 is 2^32 + 2: cut to 32 bits they would pass as 1 and 2, so the check has to see
    // the full number. No records at all is a valid backup.
    struct {
        std::vector<std::string> headers;
        const char* error; // null: accepted
    } cases[] = {
        {{}, nullptr},
        {{"1 1 0", "1 2 0", "2 1 0", "3 1 0"}, nullptr},
        {{"1 1 0", "3 1 0"}, "FI=3 from FD not positive or last_FI=1"},
        {{"5 1 0"}, "FI=5 from FD not positive or last_FI=0"},
        {{"0 1 0"}, "FI=0 from FD not positive"},
        {{"4294967297 1 0"}, "FI=4294967297 from FD not positive"},
        {{"1 1"}, "Malformed data header from FD: 1 1"},
        {{"1 x 0"}, "Malformed data header"},
        {{"1 -2 0"}, "Malformed data header"},
        {{"1 4294967298 0"}, "Malformed data header"},
        {{""}, "Error reading data header from FD. n=0"},
    };
    Catalog catalog;
    catalog.prefix = "Rules";
    int number = 0;
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::PrintToString(row.headers));
        // All cases use one catalog, so a refused session also mustn't keep the next one from
        // starting.
        Backup backup(catalog, "rules." + std::to_string(++number), "small");
        ASSERT_EQ(backup.started, "3000 OK data\n");
        backup.file->socket->start_gathering(); // all at once: the daemon hangs up at the first mistake
        for (const std::string& header : row.headers) {
            backup.file->send(header);
            backup.file->send("data");
            backup.file->socket->end_record();
        }
        backup.file->socket->signal(BNET_EOD);
        backup.file->socket->stop_gathering();
        EXPECT_EQ(backup.finish(), row.error ? "3999 Failed append\n" : "3000 OK append data\n");
        EXPECT_EQ(backup.is_flawless(), row.error == nullptr) << backup.end;
        // The accepted rows have a null pointer here, which must not reach has_message().
        EXPECT_TRUE(!row.error || backup.has_message(row.error)) << testing::PrintToString(backup.messages);
    }
}

TEST_F(Backups, APeerThatStopsLeavesAWholeVolume) {
    Catalog catalog;
    catalog.prefix = "Stopped";
    Records sent = files(5, 20, 20000);
    // The steps add up: nothing, a header, data, a heartbeat, and last a message that breaks off
    // in its middle.
    for (int step = 0; step < 5; step++) {
        Backup backup(catalog, "stopped." + std::to_string(step), "small");
        ASSERT_EQ(backup.started, "3000 OK data\n");
        BSOCK* socket = backup.file->socket;
        if (step >= 1) backup.file->send("1 2 0");
        if (step >= 2) backup.file->send(std::string(10000, 'x'));
        if (step >= 3) socket->signal(BNET_HEARTBEAT);
        // A length of 0x2710 in network order, then four of the promised bytes. The suffix "sv"
        // keeps the zeros at the front; read as a C string the literal would be empty.
        std::string_view half = "\0\0\x27\x10half"sv; // of a body of 10000 bytes
        // Written past send(), which would put a correct length of its own in front.
        if (step >= 4) write_nbytes(socket, half.data(), 8);
        backup.file->close();
        backup.wait_for_end();
        EXPECT_FALSE(backup.is_flawless()) << step << backup.end;
        EXPECT_THAT(backup.end, StartsWith("3099 Job stopped."));
    }
    Backup backup(catalog, "after", "small");
    backup.store(sent);
    ASSERT_TRUE(backup.is_flawless()) << backup.end;
    // The five broken sessions didn't cost the volume: the complete backup went onto the same one.
    EXPECT_EQ(catalog.volumes().size(), 1u);
    std::string bootstrap = catalog.bootstrap("after", {{1, 20}});
    {
        Restore restore(catalog, bootstrap, "reader");
        EXPECT_EQ(restore.started, "3000 OK data\n");
        restore.file->receive();
        restore.file->close(); // in the middle of the records
        // The job has to be over before the same records are asked for again; the next restore
        // shows that the client's leaving did no lasting harm.
        restore.wait_for_end();
        EXPECT_FALSE(restore.is_flawless()) << restore.end;
    }
    Restore restore(catalog, bootstrap, "reader");
    EXPECT_TRUE(restore.fetch() == sent);
    EXPECT_TRUE(restore.is_flawless()) << restore.end;
}

TEST_F(Backups, ASessionHasOneDirection) {
    Catalog catalog;
    catalog.prefix = "Once";
    Backup backup(catalog, "once", "small");
    send_records(*backup.file, files(1, 2, 100));
    EXPECT_EQ(backup.file->receive().text, "3000 OK append data\n");
    // The session has had its data; a second round in it is refused, and the job no longer counts
    // as flawless.
    EXPECT_THAT(backup.file->ask("append data 1\n"), StartsWith("3903 Error append data"));
    backup.file->close();
    backup.wait_for_end();
    EXPECT_FALSE(backup.is_flawless());

    Backup reading(catalog, "twice", "small");
    send_records(*reading.file, {});
    EXPECT_EQ(reading.file->receive().text, "3000 OK append data\n");
    // A session opened for writing can't be read from, even after an append without any records.
    EXPECT_EQ(reading.file->ask("read data 1\n"), "3000 error\n");
    reading.file->close();
    reading.wait_for_end();
    EXPECT_FALSE(reading.is_flawless());
}
