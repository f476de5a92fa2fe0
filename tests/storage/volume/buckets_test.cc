// Backups into a bucket and restores from it: which records make one object, and what becomes of failures.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <zlib.h>

#include <set>

#include "lib/crypto/crypto.h"
#include "support/sd_jobs.h"

using namespace sd_harness;
using namespace std::string_literals;
using testing::ElementsAre;
using testing::HasSubstr;

// --- A bucket in memory, in place of the device's own operations ----------------------------------------------------

static std::map<std::string, std::string> objects; // by "JobId/name"
// An entry means that the object is open, and its value is where the next read begins. Writes
// append and don't use it. There is no lock, so the tests run one job after the other.
static std::map<std::string, size_t> positions;    // of those open
static std::string broken;                         // the operation that fails

// The names in these tests start with a slash, which keeps number and name apart: job 12 and "/a"
// give "12/a".
static std::string key_of(uint32_t JobId, const char* name) {
    return std::to_string(JobId) + name;
}
// Opening twice is an error, so a forgotten close shows up. Writing starts with an empty object,
// also over an old one; in another mode the object has to exist.
int DEVICE::cloud_open(uint32_t JobId, const char* name, int mode) {
    std::string key = key_of(JobId, name);
    if (broken == "open" || positions.contains(key)) return -1;
    if (mode == OPEN_WRITE_ONLY) objects[key] = "";
    if (!objects.contains(key)) return -1;
    positions[key] = 0;
    return 1;
}
int DEVICE::cloud_close(uint32_t JobId, const char* name) {
    // The entry is erased before "broken" is looked at, so even a close that fails leaves the
    // object closed.
    return positions.erase(key_of(JobId, name)) == 1 && broken != "close" ? 1 : -1;
}
// Unlike a close, this removes the object too, so nothing half-written stays in the bucket.
int DEVICE::cloud_abandon(uint32_t JobId, const char* name) {
    std::string key = key_of(JobId, name);
    if (positions.erase(key) != 1) return -1;
    objects.erase(key);
    return 1;
}
int DEVICE::cloud_skip(uint32_t JobId, const char* name) {
    const std::string key = key_of(JobId, name);
    // Behind the last byte: the next read returns 0, as at the end of the object.
    positions[key] = objects[key].size();
    return 1;
}
int DEVICE::cloud_write(uint32_t JobId, const char* name, const char* buffer, uint32_t length) {
    std::string key = key_of(JobId, name);
    if (broken == "write" || !positions.contains(key)) return -1;
    objects[key].append(buffer, length);
    return static_cast<int>(length);
}
int DEVICE::cloud_read(uint32_t JobId, const char* name, char* buffer, uint32_t length) {
    std::string key = key_of(JobId, name);
    if (broken == "read" || !positions.contains(key)) return -1;
    // Copies at most what is left, so the position can't pass the end, where copy() would throw.
    // An object of 25 bytes read in tens gives 10, 10, 5 and then 0.
    size_t count = objects[key].copy(buffer, length, positions[key]);
    positions[key] += count;
    return static_cast<int>(count);
}

class Buckets : public testing::Test {
protected:
    static void SetUpTestSuite() { start_storage_daemon(); }
    // The bucket is static and outlives each test, as the daemon does, so it has to be emptied
    // here.
    void SetUp() override {
        objects.clear();
        positions.clear();
        broken = "";
    }
    void TearDown() override { EXPECT_TRUE(daemon_is_idle()); }

    // A job whose device becomes a bucket once it is reserved.
    struct Job : JobLink {
        Job(Catalog& catalog, const std::string& name, int type) : JobLink(catalog, name, type) {
            DEVICE* dev = next_device(nullptr)->dev;
            dev->dev_type = B_FILE_DEV;
            // The reservation is made while the device still counts as a file; the type changes
            // before run() is called. It belongs to the shared device, not to the job, so two of
            // these objects mustn't exist together.
            use_device("disk1", type == 'B');
            dev->dev_type = B_ALI_DEV;
        }
        ~Job() {
            // The job may use the device until its end, so the type may change back only after
            // that.
            wait_for_end();
            next_device(nullptr)->dev->dev_type = B_FILE_DEV;
        }
    };

    struct Choice {
        std::string backup;
        unsigned long JobId;
        std::vector<std::string> names;
    };
    // The end line of the restore.
    std::string restore(const std::string& name, const std::vector<Choice>& choices, Records& back) {
        Job job(catalog, name, 'R');
        for (const Choice& choice : choices) {
            const auto [id, time] = catalog.session(choice.backup);
            // Each session is announced with its numbers, then come the names of its objects, then
            // the end of the list. Several lists may follow one another before the job runs.
            job.send("cloudflist VolSessionId=" + std::to_string(id) + " VolSessionTime=" + std::to_string(time) +
                     " jobid=" + std::to_string(choice.JobId) + " ");
            for (const std::string& object : choice.names) job.send(object);
            job.socket->signal(BNET_EOD);
        }
        job.run();
        FileLink file(name, job.key);
        file.ask("read open session = DummyVolume 1 2 0 0 0 0\n");
        EXPECT_EQ(file.ask("read data 1\n"), "3000 OK data\n");
        back = fetch_records(file);
        closed = file.ask("read close session 1\n");
        file.close();
        job.wait_for_end();
        // Copied because the job is gone when this returns, and the tests still want to print or
        // search the messages.
        messages = testing::PrintToString(job.messages);
        return job.end;
    }

    Catalog catalog;
    std::string messages, closed; // of the last restore
};

static std::string attributes(int32_t index, const std::string& name, const std::string& type = "3") {
    // The literal contains zero bytes and needs its suffix; as a C string it would end before its
    // first character.
    return std::to_string(index) + " " + type + " " + name +
           "\0P0A A EHt C A A A a BAA I BiTxbI BiTxbI BiTxbI A A C\0\0"s;
}

// Takes an object apart into records. Each has a header of five numbers of 4 bytes, high byte
// first; file index, stream and length are the last three. A record with 3 bytes of data takes 23.
// A rest shorter than a header is ignored, so compare the records and don't rely on this to find a
// cut.
static Records pieces_of(const std::string& object) {
    Records records;
    for (size_t at = 0; at + 20 <= object.size();) {
        auto word = [&](size_t offset) {
            uint32_t value = 0;
            // The cast keeps a byte above 127 from becoming negative and filling the upper bits.
            for (size_t i = 0; i < 4; i++) value = value << 8 | static_cast<uint8_t>(object[at + offset + i]);
            return value;
        };
        records.push_back(
            {static_cast<int32_t>(word(8)), static_cast<int32_t>(word(12)), object.substr(at + 20, word(16))});
        at += 20 + word(16);
    }
    return records;
}

static const Records sent = {
    {1, STREAM_UNIX_ATTRIBUTES, attributes(1, "/a")},
    {1, STREAM_FILE_DATA, "one"},
    {2, STREAM_PLUGIN_NAME, "2 1 0 plugin:x\0"s},
    {2, STREAM_UNIX_ATTRIBUTES, attributes(2, "/b")},
    {2, STREAM_FILE_DATA, "two"},
    {2, STREAM_PLUGIN_NAME, "2 0"},
    {3, STREAM_PLUGIN_NAME, "3 1 0 plugin:gone\0"s}, // nothing was saved
    {3, STREAM_PLUGIN_NAME, "3 0"},
    {3, STREAM_UNIX_ATTRIBUTES, attributes(3, "/c")},
    {4, STREAM_UNIX_ATTRIBUTES, attributes(4, "/link", "1")},
};

TEST_F(Buckets, EachFileIsAnObject) {
    {
        Job job(catalog, "bucket.1", 'B');
        // This record has to reach the catalog without starting an object, although it comes
        // before the first file.
        Records all = {{1, STREAM_RESTORE_OBJECT, "for the catalog alone"}};
        all.insert(all.end(), sent.begin(), sent.end());
        EXPECT_EQ(back_up(job, all), "3000 OK append data\n") << testing::PrintToString(job.messages);
        // The four files' attributes and the restore object.
        EXPECT_EQ(job.attributes.size(), 5u);
    }
    EXPECT_TRUE(positions.empty());
    ASSERT_EQ(objects.size(), 4u);
    auto object = objects.begin();
    // The number ends at the slash, where stoul() stops. The map is sorted by key, so the objects
    // follow as /a, /b, /c and /link.
    unsigned long JobId = std::stoul(object->first);
    EXPECT_EQ(pieces_of(object->second), Records(sent.begin(), sent.begin() + 2));
    // The plugin's records around a file belong to its object. The pair for "plugin:gone", which
    // has no file between, is in none, so the third object begins with the attributes of /c.
    EXPECT_EQ(pieces_of((++object)->second), Records(sent.begin() + 2, sent.begin() + 6));
    EXPECT_EQ(pieces_of((++object)->second), Records(sent.begin() + 8, sent.end() - 1));

    auto restore = [&](const std::string& name, Records& back) {
        // The link is asked for first but has to come last; the other two keep the order of the
        // list.
        return this->restore(name, {{"bucket.1", JobId, {"/link", "/b", "/a"}}}, back);
    };
    Records back;
    EXPECT_THAT(restore("bucket.2", back), HasSubstr(" JobStatus=84 JobFiles=3 "));
    Records expected(sent.begin() + 2, sent.begin() + 6);
    expected.insert(expected.end(), sent.begin(), sent.begin() + 2);
    expected.push_back(sent.back()); // a link needs the file that it names
    EXPECT_EQ(back, expected);

    // One that isn't there costs no other one. The client has to hear that the last one has come whole.
    EXPECT_THAT(this->restore("bucket.3", {{"bucket.1", JobId, {"/b", "/none", "/a"}}}, back),
                HasSubstr(" JobStatus=69 JobFiles=2 "));
    expected.pop_back();
    EXPECT_EQ(back, expected);
    EXPECT_EQ(closed, "3000 OK close Status = 69\n");

    std::string& first = objects.begin()->second;
    const std::string whole = first;
    // Empty, cut within the first header, and short of its last byte.
    for (size_t size : {size_t{0}, size_t{10}, whole.size() - 1}) {
        first = whole.substr(0, size);
        EXPECT_THAT(restore("cut." + std::to_string(size), back), HasSubstr(" JobStatus=69 "));
    }
    first = whole;
    first[3] ^= 1; // another session
    EXPECT_THAT(restore("foreign", back), HasSubstr(" JobStatus=69 "));
    first = whole;
    // The slash becomes a dot, so the attributes name ".a" while "/a" was asked for. No record of
    // file 1 may reach the client then.
    first[first.find("/a")] ^= 1; // nobody's file is written in another one's place
    EXPECT_THAT(restore("renamed", back), HasSubstr(" JobStatus=69 "));
    for (const Piece& piece : back) EXPECT_NE(piece.index, 1) << piece.data;
}

static std::string digest_of(crypto_digest_t kind, const std::string& data) {
    DIGEST* digest = crypto_digest_new(nullptr, kind);
    crypto_digest_update(digest, reinterpret_cast<const uint8_t*>(data.data()), static_cast<uint32_t>(data.size()));
    uint8_t bytes[CRYPTO_DIGEST_MAX_SIZE];
    // The size of the buffer goes in and the length of the digest comes out; the result is cut to
    // that.
    uint32_t length = sizeof bytes;
    crypto_digest_finalize(digest, bytes, &length);
    crypto_digest_free(digest);
    return {reinterpret_cast<char*>(bytes), length};
}

static std::string compressed(const std::string& data) {
    // Room for the worst case; compress() then sets the length that it really used.
    std::string result(compressBound(data.size()), '\0');
    uLongf length = result.size();
    compress(reinterpret_cast<Bytef*>(result.data()), &length, reinterpret_cast<const Bytef*>(data.data()),
             data.size());
    return result.substr(0, length);
}

// Two backups, as a Full and its base job are, are read by one restore; each file's data must fit the digest behind them.
TEST_F(Buckets, ChangedDataAreNoticed) {
    const std::string data = "all the data of a file", half = data.substr(0, 10), rest = data.substr(10);
    // A sparse record begins with 8 bytes that say where its data belong. The first piece has 10
    // bytes, so the second follows at 10 without a hole. At 256 there is a hole between them; for
    // that case the table expects a changed digest to go unnoticed.
    const std::string start(8, '\0'), at_rest = "\0\0\0\0\0\0\0\x0A"s, behind_hole = "\0\0\0\0\0\0\1\0"s;
    const struct {
        int stream;
        std::vector<std::string> pieces;
        bool is_seen;
    } cases[] = {{STREAM_FILE_DATA, {half, rest}, true},
                 {STREAM_GZIP_DATA, {compressed(half), compressed(rest)}, true},
                 {STREAM_SPARSE_DATA, {start + half, at_rest + rest}, true},
                 {STREAM_SPARSE_GZIP_DATA, {start + compressed(half), at_rest + compressed(rest)}, true},
                 {STREAM_SPARSE_DATA, {start + half, behind_hole + rest}, false}};
    Records plain = {{1, STREAM_UNIX_ATTRIBUTES, attributes(1, "/base")},
                     {1, STREAM_FILE_DATA, "x"},
                     {1, STREAM_MD5_DIGEST, digest_of(CRYPTO_DIGEST_MD5, "x")}};
    {
        Job job(catalog, "base.1", 'B');
        back_up(job, plain);
    }
    // The base file's object is still the only one in the bucket, so the first key gives its job.
    const unsigned long base = std::stoul(objects.begin()->first);
    for (size_t i = 0; i < std::size(cases); i++) {
        SCOPED_TRACE(i);
        Records file = {{1, STREAM_UNIX_ATTRIBUTES, attributes(1, "/f")}};
        for (const std::string& piece : cases[i].pieces) file.push_back({1, cases[i].stream, piece});
        file.push_back({1, STREAM_SHA1_DIGEST, digest_of(CRYPTO_DIGEST_SHA1, data)});
        const std::string name = "digest." + std::to_string(i);
        {
            Job job(catalog, name, 'B');
            EXPECT_EQ(back_up(job, file), "3000 OK append data\n");
        }
        // There is one such object at a time, because each round erases its own at the end.
        const auto object =
            std::find_if(objects.begin(), objects.end(), [](const auto& each) { return each.first.ends_with("/f"); });
        const std::vector<Choice> choices = {{name, std::stoul(object->first), {"/f"}}, {"base.1", base, {"/base"}}};
        Records back, both = file;
        both.insert(both.end(), plain.begin(), plain.end());
        EXPECT_THAT(restore(name + ".good", choices, back), HasSubstr(" JobStatus=84 JobFiles=2 ")) << messages;
        EXPECT_EQ(back, both);
        // The digest is the last record, so the last byte of the object belongs to it. Changing it
        // instead of the data works for compressed pieces too, which might otherwise fail to
        // unpack before any digest is compared.
        object->second.back() ^= 1; // of the digest
        EXPECT_THAT(restore(name + ".bad", choices, back),
                    HasSubstr(cases[i].is_seen ? " JobStatus=69 " : " JobStatus=84 "));
        // The message has to name the file, and must be absent where the change isn't noticed.
        EXPECT_EQ(messages.find("/f from the bucket") != messages.npos, cases[i].is_seen) << messages;
        objects.erase(object);
    }
}

TEST_F(Buckets, WhatFailsThereFailsTheBackup) {
    for (const char* operation : {"open", "write", "close"}) {
        broken = operation;
        // Constructed anew for each operation and destroyed at the end of the round, so the job is
        // over before another operation is broken.
        Job job(catalog, std::string("broken.") + operation, 'B');
        EXPECT_EQ(back_up(job, sent), "3999 Failed append\n");
        EXPECT_THAT(job.end, HasSubstr(" JobStatus=69 "));
    }
    broken = "";
    Job job(catalog, "headless", 'B');
    // The bucket works again, but data without attributes before them have no object to go to, and
    // that has to fail the backup as well.
    EXPECT_EQ(back_up(job, {{1, STREAM_FILE_DATA, "no object is open yet"}}), "3999 Failed append\n");
}
