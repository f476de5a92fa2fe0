// Cloud devices against a store of each kind: names, parts, what becomes of failures, and what a restore reads.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "lib/messages/deliver.h"
#include "storage/device/ali_dev.h"
#include "storage/device/s3_dev.h"
#include "storage/storage.h"
#include "storage/volume/record.h"
#include "support/object_store.h"

using std::string;
using testing::ElementsAre;
using Trouble = ObjectStore::Trouble;

// Runs the same tests for the two cloud device classes, each against an ObjectStore of its own
// kind that can be told to fail. The fixture's store() takes a file through open, write, close and
// finish, and fetch() reads an object or a folder back through open, read and close. A test plans
// trouble for certain requests, runs one of these paths, and then looks at the objects, the count
// of requests and the job's errmsg. The device finds its job through the calling thread, so a
// second job needs a second thread with its own JCR. The waiting times pause_between_tries and
// longest_silence are globals that outlive a test.
static string random_bytes(size_t size) {
    // Seeded with the size, so one size gives the same bytes in each run, and a failure can be
    // repeated.
    std::mt19937_64 random(size);
    string bytes;
    // The loop appends 8 bytes at a time and may go up to 7 beyond the size, which the resize
    // below cuts off again.
    bytes.reserve(size + 8);
    while (bytes.size() < size) {
        const uint64_t eight = random();
        bytes.append(reinterpret_cast<const char*>(&eight), 8);
    }
    bytes.resize(size);
    return bytes;
}

TEST(ObjectNames, EveryPathHasItsOwn) {
    // A byte that can't stand in a name becomes the character U+F700 plus its value: \xE4 turns
    // into U+F7E4, which is EF 9F A4 in UTF-8. A path that already holds such a character has each
    // of its three bytes replaced, so it can't get the name of the path with the plain byte.
    const std::pair<string, string> cases[] = {
        {"/etc/hosts", "7/etc/hosts"},
        {"/etc/", "7/etc/"},
        {"/etc//", "7/etc/"},
        {"a/b", "7/a/b"},
        {"Z:\\a\\b.txt", "7/Z:/a/b.txt"},
        {"/a\\b", "7/a\\b"}, // which isn't a folder here
        {"/ä//+% ", "7/ä//+% "},
        {"/\xE4", "7/\xEF\x9F\xA4"},
        {"/a\nb", "7/a\xEF\x9C\x8A"
                  "b"},
        {"/\xEF\x9F\xA4", "7/\xEF\x9F\xAF\xEF\x9E\x9F\xEF\x9E\xA4"},
        {"/\xED\xA0\x80", "7/\xEF\x9F\xAD\xEF\x9E\xA0\xEF\x9E\x80"}, // half a character
        {"", ""},
    };
    for (const auto& [path, name] : cases) EXPECT_EQ(makeObjectName(7, path.c_str()), name) << path;

    // 1022 bytes, and 1023 with the job's number in front, which is the longest name that stays as
    // it is.
    string longest = "/" + string(1021, 'x');
    EXPECT_EQ(makeObjectName(7, longest.c_str()), "7" + longest);
    // 800 bytes more. The two paths now differ only in their last byte, far behind the 1023 that a
    // name may have, so cutting them off would give both the same name. The difference has to show
    // up behind the first 950 bytes, which stay readable.
    for (int i = 0; i < 400; i++) longest += "ä";
    string name = makeObjectName(7, longest.c_str()), other = makeObjectName(7, (longest + "x").c_str());
    EXPECT_LE(name.size(), 1023u);
    EXPECT_NE(name, other);
    EXPECT_EQ(name.substr(0, 950), other.substr(0, 950));
}

template<class Device>
class Clouds : public testing::Test {
protected:
    ObjectStore server{std::is_same_v<Device, ali_dev> ? ObjectStore::Kind::oss : ObjectStore::Kind::s3};
    Device* dev = Device::create();
    JCR* jcr = new_jcr<JCR>(nullptr);

    Clouds() {
        // The cloud calls take no job as an argument. Errors end up in the errmsg of the job that
        // is set for the calling thread.
        set_jcr_in_tsd(jcr);
        // Set anew for each test, because some tests raise this global.
        pause_between_tries = 1;
        // The parts here have about 1000 bytes, so the store's lower limit for a part has to go.
        server.smallest_part = 0;
        server.create_bucket("bucket");
        dev->init_device(server.endpoint().c_str(), "key1", "secret1", "bucket");
        // A part is sent once the collected writes come to more than this, not when they reach it.
        dev->first_part_size = 1000;
    }
    ~Clouds() override {
        delete dev;
        free_jcr(jcr);
    }

    // True only if each step succeeded. With the default step, 5000 bytes become 16 writes of 300
    // and one of 200. Empty content makes no write at all.
    bool store(const char* path, const string& content, size_t step = 300) {
        if (dev->cloud_open(7, path, OPEN_WRITE_ONLY) == -1) return false;
        bool ok = true;
        for (size_t at = 0; ok && at < content.size(); at += step) {
            auto length = static_cast<uint32_t>(std::min(step, content.size() - at));
            ok = dev->cloud_write(7, path, &content[at], length) == static_cast<int>(length);
        }
        // The close stands in front of the && so that it also runs after a failed write; otherwise
        // the object would stay open for the next test step.
        ok = dev->cloud_close(7, path) == 1 && ok;
        return dev->cloud_finish(false) == 1 && ok;
    }

    // Without the marks of jobs.
    std::vector<string> saved() {
        std::vector<string> keys = server.keys("bucket");
        // A mark's name goes on with U+F700 behind the slash, the replacement for a zero byte. No
        // path contains one, since paths are C strings, so this drops no object of a file.
        std::erase_if(keys, [](const string& key) { return key.find("/\xEF\x9C\x80") != key.npos; });
        return keys;
    }

    // What reads of `step` bytes give, with a '|' behind each short one.
    string fetch(const char* path, uint32_t step) {
        // Only a failed open gives "not open". A missing object can still be opened and shows up
        // as "failed" at the first read.
        if (dev->cloud_open(7, path, OPEN_READ_ONLY) == -1) return "not open";
        string all, piece(step, '\0');
        for (int count; (count = dev->cloud_read(7, path, piece.data(), step)) != 0;) {
            if (count < 0) {
                all += "failed";
                break;
            }
            all.append(piece, 0, static_cast<size_t>(count));
            // In a folder this shows where one object ended, as a read doesn't go on into the
            // next. Content whose size is a multiple of the step comes back without any '|', which
            // is why many tests can compare it directly.
            if (count < static_cast<int>(step)) all += '|';
        }
        // Closing has to succeed even after a read that failed.
        EXPECT_EQ(dev->cloud_close(7, path), 1);
        return all;
    }
};
using Devices = testing::Types<ali_dev, s3_dev>;
// Each TYPED_TEST below runs once for either device. The base class depends on the type, so its
// members need `this->`.
TYPED_TEST_SUITE(Clouds, Devices);

TYPED_TEST(Clouds, PartsAreWholeWritesAndMoreThanTheirSize) {
    for (size_t size : {1, 1000, 1001, 1200, 5000}) {
        string path = "/" + std::to_string(size), content = random_bytes(size);
        EXPECT_TRUE(this->store(path.c_str(), content, 500)) << this->jcr->errmsg;
        EXPECT_TRUE(this->server.content("bucket", "7" + path) == content);
        // With writes of 500, two make 1000, which isn't more than first_part_size, so a part goes
        // out after the third with 1500 bytes. 5000 bytes give three such parts and one of 500:
        // (5000 + 1499) / 1500 = 4.
        size_t parts = size <= 1000 ? 1 : (size + 1499) / 1500;
        // The question mark ends the path, so the requests for /1000 don't count for /1.
        EXPECT_EQ(this->server.count_requests("PUT /bucket/7" + path + "?"), parts) << size;
    }
    // A file without a byte leaves nothing to upload and counts as a failure.
    EXPECT_FALSE(this->store("/nothing", ""));
    EXPECT_EQ(this->dev->cloud_write(7, "/closed", "x", 1), -1);
    EXPECT_EQ(this->dev->cloud_close(7, "/closed"), -1);
    // An empty path has an empty object name, as ObjectNames shows, so there is nothing to open.
    EXPECT_EQ(this->dev->cloud_open(7, "", OPEN_WRITE_ONLY), -1);
}

// With parts of one size the store would refuse the last third.
TYPED_TEST(Clouds, LongFilesNeedNoMorePartsThanAStoreTakes) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "thousands of requests, one after the other";
#endif
    // Each write of 1001 bytes is already more than first_part_size. Parts of that size would come
    // to 2898, so they have to grow on the way for 2000 to be enough.
    this->server.most_parts = 2000;
    const string content = random_bytes(2'900'000);
    EXPECT_TRUE(this->store("/long", content, 1001)) << this->jcr->errmsg;
    EXPECT_TRUE(this->server.content("bucket", "7/long") == content);
}

TYPED_TEST(Clouds, WhatFailsOnceCostsOnlyTime) {
    // Writes of 300 fill parts of 1200 bytes, so this makes four of them and a fifth of 200. Each
    // part number below therefore occurs, and 5 is the last.
    const string content = random_bytes(5000);
    this->server.trouble(Trouble::error, "?uploads");
    // The number says how many requests in a row meet the trouble; without it only one does, and
    // with -1 it doesn't end. The & keeps partNumber=3 from matching 30 as well.
    this->server.trouble(Trouble::error, "partNumber=3&", 3);
    this->server.trouble(Trouble::hurried, "partNumber=4&", 2);
    this->server.trouble(Trouble::cut_request, "partNumber=5&");
    this->server.trouble(Trouble::damaged, "partNumber=1&", 3); // nobody would notice before the restore
    this->server.trouble(Trouble::blanks, "?uploads");          // the store kept the connection alive while it was busy
    this->server.trouble(Trouble::cut, "POST /bucket/7/file?uploadId"); // done, but the answer gets lost
    EXPECT_TRUE(this->store("/file", content)) << this->jcr->errmsg;
    EXPECT_TRUE(this->server.content("bucket", "7/file") == content);
    this->server.trouble(Trouble::lost, "POST /bucket/7/lost?uploadId");
    EXPECT_TRUE(this->store("/lost", content)) << this->jcr->errmsg;

    this->server.trouble(Trouble::error, "GET /bucket/7/file", 2);
    EXPECT_TRUE(this->fetch("/file", 1000) == content);
    // An answer with fewer bytes than asked for is fetched again and not taken for the end of the
    // object.
    this->server.trouble(Trouble::short_range, "GET /bucket/7/file");
    EXPECT_TRUE(this->fetch("/file", 1000) == content);
}

// A job of many hours doesn't end because its store is overloaded for some minutes.
TYPED_TEST(Clouds, AStoreMayBeAwayForAWhile) {
    pause_between_tries = 5; // the tests beside this one may keep it waiting
    const string content = random_bytes(3000);
    // One request of each stage: the look for objects of the job's number, the start of the
    // upload, a part and the completion. 3000 bytes make three parts, so there is a second one.
    for (const char* request : {"prefix=7", "?uploads", "partNumber=2&", "?uploadId=up"}) {
        this->server.trouble(Trouble::error, request, 8);
    }
    EXPECT_TRUE(this->store("/file", content)) << this->jcr->errmsg;
    EXPECT_TRUE(this->server.content("bucket", "7/file") == content);
    this->server.trouble(Trouble::error, "GET /bucket/7/file", 8);
    EXPECT_TRUE(this->fetch("/file", 1000) == content);
}

// Whichever of its first requests it is that gets no answer.
TYPED_TEST(Clouds, AJobSaysFromTheBeginningThatItWaits) {
    pause_between_tries = 20; // the tests beside this one may keep it waiting
    // Static, so that the callback can count without capturing anything.
    static int times;
    register_message_callback([](int, const char* text) { times += strstr(text, "doesn't answer") != nullptr; });
    for (const char* request : {"max-keys=1&", "PUT /bucket/7/\xEF\x9C\x80", "encoding-type"}) {
        // An empty bucket and a new session make the device go through its first requests again.
        // With the marks of the round before, it would meet another job's number and refuse.
        this->server.remove_bucket("bucket");
        this->server.create_bucket("bucket");
        this->jcr->VolSessionId++; // another job
        this->server.trouble(Trouble::error, request, 5);
        times = 0;
        EXPECT_TRUE(this->store("/file", "1")) << request << ": " << this->jcr->errmsg;
        // Five failures in a row, but one message: the job speaks up once and then keeps trying
        // quietly.
        EXPECT_EQ(times, 1) << request;
    }
    // The callback would otherwise stay registered for the tests that follow.
    register_message_callback(nullptr);
}

TYPED_TEST(Clouds, ASlowStoreGetsMoreTime) {
    // The old value is put back in the last line, so nothing in between may leave the test early,
    // as an ASSERT would.
    const int usual = std::exchange(longest_silence, 1);
    this->server.slowness = std::chrono::milliseconds(1500);
    // With -1 the store is slow for each try, so repeating the request on the same terms wouldn't
    // help.
    this->server.trouble(Trouble::slow, "partNumber", -1);
    EXPECT_TRUE(this->store("/file", "1")) << this->jcr->errmsg;
    longest_silence = usual;
}

TYPED_TEST(Clouds, WhatFailsForGoodLeavesNoObject) {
    const string content = random_bytes(5000);
    // The upload fails at its start, in the middle, at its last part and at its completion, and
    // once because the store denies a part.
    const struct {
        Trouble trouble;
        const char* request;
    } cases[] = {{Trouble::error, "?uploads"},
                 {Trouble::error, "partNumber=2&"},
                 {Trouble::denied, "partNumber=2&"},
                 {Trouble::error, "partNumber=5&"},
                 {Trouble::late_error, "?uploadId=up"}};
    for (const auto& each : cases) {
        // Trouble with -1 never runs out and would reach into the next case.
        this->server.no_more_trouble();
        this->server.trouble(each.trouble, each.request, -1);
        *this->jcr->errmsg = 0;
        EXPECT_FALSE(this->store("/file", content)) << each.request;
        EXPECT_STRNE(this->jcr->errmsg, "") << each.request;
    }
    // Looked at once behind all cases, as none of them may leave an object.
    EXPECT_THAT(this->saved(), ElementsAre());
}

// Another catalog counts its jobs from 1 as well.
TYPED_TEST(Clouds, AJobTakesNoNumberThatTheBucketKnows) {
    // Its name begins with a 7 too, but it belongs to job 77. A search for "7" without the slash
    // would find it and turn job 7 away.
    this->server.put("bucket", "77/a", "another job's");
    EXPECT_TRUE(this->store("/a", "1")) << this->jcr->errmsg;
    // The same job goes on with its second file, although the bucket now holds an object under its
    // number.
    EXPECT_TRUE(this->store("/b", "2")) << this->jcr->errmsg;
    this->jcr->VolSessionId = 5; // a job of the same number
    EXPECT_FALSE(this->store("/b", "3"));
    EXPECT_THAT(this->jcr->errmsg, testing::HasSubstr("JobId 7, which belongs to another catalog"));
    EXPECT_EQ(this->server.content("bucket", "7/b"), "2");

    this->server.remove_bucket("bucket");
    this->server.create_bucket("bucket");
    // If the store won't say which objects exist, the job can't know whether its number is free,
    // and it has to fail.
    this->server.trouble(Trouble::denied, "prefix=7/", -1);
    EXPECT_FALSE(this->store("/a", "4"));
    EXPECT_THAT(this->jcr->errmsg, testing::HasSubstr("It is so.")); // the store's own words
}

// Two catalogs that were made on the same day run their jobs of one number at the same time. Neither has an object yet.
TYPED_TEST(Clouds, OfTwoJobsWithOneNumberOnlyOneGoesOn) {
    EXPECT_EQ(this->dev->cloud_open(7, "/a", OPEN_WRITE_ONLY), 1);
    // The thread gives the second job its own JCR. It's joined at once, so the first job has its
    // file open during all of this but does nothing.
    std::thread([&] {
        JCR* other = new_jcr<JCR>(nullptr);
        other->VolSessionId = 5;
        set_jcr_in_tsd(other);
        EXPECT_EQ(this->dev->cloud_open(7, "/a", OPEN_WRITE_ONLY), -1);
        EXPECT_THAT(other->errmsg, testing::HasSubstr("JobId 7, which belongs to another catalog"));
        free_jcr(other);
    }).join();
    EXPECT_EQ(this->dev->cloud_write(7, "/a", "1", 1), 1);
    EXPECT_EQ(this->dev->cloud_close(7, "/a"), 1);
    EXPECT_EQ(this->dev->cloud_finish(false), 1) << this->jcr->errmsg;
    // Read as the folder "/", which takes in whatever the job has under its number, the marks too.
    // Only the one byte of /a may come back.
    EXPECT_EQ(this->fetch("/", 1), "1"); // no reader takes notice of the marks
}

TYPED_TEST(Clouds, ABackupWhoseObjectsAreRemovedMeanwhileFails) {
    EXPECT_EQ(this->dev->cloud_open(7, "/a", OPEN_WRITE_ONLY), 1);
    EXPECT_EQ(this->dev->cloud_write(7, "/a", "1", 1), 1);
    EXPECT_EQ(this->dev->cloud_close(7, "/a"), 1);
    // This takes the finished object and the job's marks away. The next file must not succeed, or
    // the backup would look complete without /a.
    this->server.remove_bucket("bucket");
    this->server.create_bucket("bucket");
    EXPECT_TRUE(this->store("/b", "2") == false);
    EXPECT_THAT(this->jcr->errmsg, testing::HasSubstr("objects of this job are gone"));
}

TYPED_TEST(Clouds, AbandonedObjectsDontAppear) {
    EXPECT_EQ(this->dev->cloud_open(7, "/cut", OPEN_WRITE_ONLY), 1);
    const string content = random_bytes(2500);
    // One write of more than first_part_size, so a part is already with the store when the upload
    // is abandoned.
    EXPECT_EQ(this->dev->cloud_write(7, "/cut", content.data(), 2500), 2500);
    // The job is cancelled first, because the upload has to be removed in that state too.
    this->jcr->setJobStatus(JS_CANCELED);
    this->dev->cloud_abandon(7, "/cut");
    EXPECT_THAT(this->saved(), ElementsAre());
    EXPECT_EQ(this->server.unfinished_uploads(), 0u); // nobody would ever remove its parts
    EXPECT_EQ(this->dev->cloud_close(7, "/cut"), -1);
}

TYPED_TEST(Clouds, AFolderReadsAsOneStream) {
    for (auto [name, size] : std::initializer_list<std::pair<const char*, size_t>>{
             {"7/dir/", 50}, {"7/dir/empty", 0}, {"7/dir/f", 70}, {"7/dir/sub/g", 200}, {"7/directory", 9}}) {
        // Each object is filled with the last letter of its name, so the stream shows where its
        // bytes come from.
        this->server.put("bucket", name, string(size, name[std::char_traits<char>::length(name) - 1]));
    }
    // The 50 and 70 bytes end in short reads, the 200 make two full ones, and the empty object
    // leaves no trace. "7/directory" begins alike but isn't in the folder.
    EXPECT_EQ(this->fetch("/dir/", 100), string(50, '/') + "|" + string(70, 'f') + "|" + string(200, 'g'));
    // A folder without objects is just empty, while a single missing object, as in the last check,
    // is an error.
    EXPECT_EQ(this->fetch("/none/", 100), "");
    EXPECT_EQ(this->fetch("/directory", 9), "yyyyyyyyy");
    EXPECT_EQ(this->fetch("/dir/empty", 100), "");
    EXPECT_EQ(this->fetch("/missing", 100), "failed");
}

// What one object lacks keeps nobody from reading the others, while a store that is in trouble isn't asked for long.
TYPED_TEST(Clouds, OneBadObjectIsLeftOut) {
    for (const char* name : {"7/dir/a", "7/dir/b", "7/dir/c"}) this->server.put("bucket", name, string(50, name[6]));
    // Does what a restore does with a bad object: after a failure it asks cloud_skip for the next
    // one, and it gives up when that returns -1.
    auto fetch_past_failures = [&] {
        string all;
        char piece[30];
        EXPECT_EQ(this->dev->cloud_open(7, "/dir/", OPEN_READ_ONLY), 1);
        for (int count; (count = this->dev->cloud_read(7, "/dir/", piece, sizeof piece)) != 0;) {
            if (count > 0) {
                all.append(piece, static_cast<size_t>(count));
            } else {
                all += "failed";
                if (this->dev->cloud_skip(7, "/dir/") == -1) break;
            }
        }
        this->dev->cloud_close(7, "/dir/");
        return all;
    };
    for (Trouble trouble : {Trouble::short_range, Trouble::denied}) {
        this->server.trouble(trouble, "GET /bucket/7/dir/b", -1);
        // Object b fails without giving a single byte, and c follows in full.
        EXPECT_EQ(fetch_past_failures(), string(50, 'a') + "failed" + string(50, 'c'));
        this->server.no_more_trouble();
    }
    this->server.trouble(Trouble::error, "GET /bucket/7/dir/", -1);
    // An error of the store itself isn't blamed on the object. cloud_skip refuses, so "failed"
    // appears once and not for each of the three.
    EXPECT_EQ(fetch_past_failures(), "failed");

    // Records that make no sense: whoever reads them goes on behind the object.
    this->server.no_more_trouble();
    char piece[30];
    EXPECT_EQ(this->dev->cloud_open(7, "/dir/", OPEN_READ_ONLY), 1);
    EXPECT_EQ(this->dev->cloud_read(7, "/dir/", piece, 30), 30);
    // 20 bytes of object a are still unread. The skip drops them, and the next read begins with b.
    EXPECT_EQ(this->dev->cloud_skip(7, "/dir/"), 1);
    EXPECT_EQ(this->dev->cloud_read(7, "/dir/", piece, 30), 30);
    EXPECT_EQ(piece[0], 'b');
    EXPECT_EQ(this->dev->cloud_close(7, "/dir/"), 1);
}

// The next object's first bytes aren't taken for the data that one lacks behind its record's header.
TYPED_TEST(Clouds, ACutRecordTakesNothingFromTheNextObject) {
    // A record's header, five numbers of four bytes with the highest first. The first two are the
    // session's id and time, which the record below is given as well, and the last is the length
    // of the data, 4. The list of characters keeps the zeros, at which a C string would end.
    const string head({0, 0, 0, 1, 0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0, 2, 0, 0, 0, 4});
    this->server.put("bucket", "7/dir/a", head);
    this->server.put("bucket", "7/dir/b", head + "data");
    DCR dcr{};
    dcr.dev = this->dev;
    DEV_RECORD* record = new_record();
    record->VolSessionId = 1;
    record->VolSessionTime = 2;
    EXPECT_EQ(this->dev->cloud_open(7, "/dir/", OPEN_READ_ONLY), 1);
    // The header promises 4 bytes and the object ends behind it, so the record fails instead of
    // taking "data"'s place from the head of object b.
    EXPECT_EQ(dcr.read_cloud_record(7, "/dir/", record), -1);
    // The failed object stays the current one until the skip, so a message can name it.
    EXPECT_EQ(this->dev->cloud_object(7, "/dir/"), "7/dir/a");
    EXPECT_EQ(this->dev->cloud_skip(7, "/dir/"), 1);
    EXPECT_EQ(dcr.read_cloud_record(7, "/dir/", record), 4);
    EXPECT_EQ(string(record->data, 4), "data");
    EXPECT_EQ(this->dev->cloud_close(7, "/dir/"), 1);
    free_record(record);
}

// Reads go on over the ends of ranges, and a store that lies isn't believed.
TYPED_TEST(Clouds, LargeObjects) {
    // Three full ranges and a rest of 12345 bytes, hence the four GET requests below.
    const string content = random_bytes(3 * ObjectReader::RANGE_SIZE + 12345);
    this->server.put("bucket", "7/large", content);
    // One '|' at the very end: a read that crosses from one range into the next still comes back
    // full.
    EXPECT_TRUE(this->fetch("/large", 999'999) == content + "|");
    EXPECT_EQ(this->server.count_requests("GET"), 4u);
    for (Trouble lie : {Trouble::whole_object, Trouble::short_range, Trouble::late_error, Trouble::cut}) {
        this->server.no_more_trouble();
        this->server.trouble(lie, "GET", -1);
        // Nothing stands in front of "failed", so no byte of a doubtful answer reaches the reader.
        EXPECT_EQ(this->fetch("/large", 1000), "failed") << static_cast<int>(lie);
    }
}

// Two restores of one backup have the same object open.
TYPED_TEST(Clouds, JobsShareNoObjects) {
    this->server.put("bucket", "7/digits", "0123456789");
    char first[5], second[5];
    EXPECT_EQ(this->dev->cloud_open(7, "/digits", OPEN_READ_ONLY), 1);
    EXPECT_EQ(this->dev->cloud_read(7, "/digits", first, 5), 5);
    std::thread([&] {
        JCR* other = new_jcr<JCR>(nullptr);
        set_jcr_in_tsd(other);
        EXPECT_EQ(this->dev->cloud_open(7, "/digits", OPEN_READ_ONLY), 1);
        EXPECT_EQ(this->dev->cloud_read(7, "/digits", second, 5), 5);
        EXPECT_EQ(this->dev->cloud_close(7, "/digits"), 1);
        free_jcr(other);
    }).join();
    EXPECT_EQ(string(second, 5), "01234");
    // The other job read from the start and closed its object in the meantime, yet this one goes
    // on at its own sixth byte.
    EXPECT_EQ(this->dev->cloud_read(7, "/digits", first, 5), 5);
    EXPECT_EQ(string(first, 5), "56789");
    EXPECT_EQ(this->dev->cloud_close(7, "/digits"), 1);
}
