// One object as an item, without the daemons: what its data look like, and what a restore makes of them.
#include "plugins/objstore/object_node.h"

#include <gmock/gmock.h>

#include <cstdarg>

#include "support/object_store.h"

using testing::HasSubstr;
using testing::Pair;
using testing::UnorderedElementsAre;

// Drives the node of a single object through the calls that a backup or restore job makes, against
// a store that runs within the test. save collects the records that a backup gives, and restore
// feeds such data back in pieces; a test changes the store between the two. The daemon is replaced
// by a table of functions, and what a job reports ends up in this string, which the fixture
// empties before each test.
static std::string messages; // that the job got

// A plain function, as the daemon's table takes a C function pointer, which can't carry the
// fixture along. Reports are appended without a separator, each cut at 1999 characters.
static bRC take_message(bpContext*, const char*, int, int, int64_t, const char* format, ...) {
    char text[2000];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    messages += text;
    return bRC_OK;
}

class Objects : public testing::Test {
protected:
    Objects() {
        // Questions for a variable of the daemon fail, so the jobs have to get what they need from
        // the fields that new_job sets.
        functions.getDozuzeValue = [](bpContext*, bVariable, void*) { return bRC_Error; };
        functions.JobMessage = take_message;
        daemon_functions = &functions;
        OssHelper::initialize();
        messages.clear();
        store.create_bucket("data");
    }
    ~Objects() override { OssHelper::uninitialize(); }

    std::unique_ptr<oss_fd_context_t> new_job(JobType type) {
        auto job = std::make_unique<oss_fd_context_t>(&context);
        job->job_type = type;
        job->sConf_Item = {"shop", store.endpoint(), store.key_id, store.key_secret};
        job->strInsName = "shop";
        job->strBucketName = "data";
        job->strObjectName = "one";
        // The job owns the node, and the node gets a plain pointer back to it, so the node must
        // not outlive the job.
        job->root_node = std::make_unique<ObjectNodeInfo>(job.get());
        return job;
    }

    // The records that reads of `room` bytes give.
    std::vector<std::string> save(int room) {
        auto job = new_job(BACKUP_JOB);
        save_pkt item = {};
        io_pkt io = {};
        EXPECT_EQ(job->root_node->startBackupFile(&item), bRC_OK);
        EXPECT_STREQ(item.fname, "/@OBJSTORE/shop/data/one");
        EXPECT_EQ(job->root_node->pluginIoOpen(&io), bRC_OK);
        std::vector<std::string> records;
        std::string buffer(static_cast<size_t>(room), 0);
        io.buf = buffer.data();
        io.count = room;
        // A positive status is the length of the record, which may be less than the room. 0 is the
        // end of the object.
        while (job->root_node->pluginIoRead(&io) == bRC_OK && io.status > 0) {
            records.push_back(buffer.substr(0, static_cast<size_t>(io.status)));
        }
        EXPECT_EQ(io.status, 0);
        return records;
    }

    // Writes the data in pieces, at first of one byte, then each larger than the one before.
    bRC restore(const std::string& data, bool cancel = false) {
        auto job = new_job(RESTORE_JOB);
        restore_pkt file = {};
        io_pkt io = {};
        EXPECT_EQ(job->root_node->createFile(&file), bRC_OK);
        EXPECT_EQ(file.create_status, CREATE_WITH_DATA);
        // Pieces begin at 0, 1, 3, 6, 10 and so on. The length of 4 bytes at the head thus comes
        // in three pieces, and the headers are split as well.
        for (size_t at = 0, length = 1; at < data.size(); at += length++) {
            std::string piece = data.substr(at, length);
            io.buf = piece.data();
            io.count = static_cast<int32_t>(piece.size());
            // A failed write ends the loop but not the call: endRestoreFile still has to come, and
            // its result is what the tests look at.
            if (job->root_node->pluginIoWrite(&io) != bRC_OK) break;
        }
        job->jobcancel = cancel;
        return job->root_node->endRestoreFile();
    }

    bFuncs functions = {};
    bpContext context = {};
    ObjectStore store{ObjectStore::Kind::oss};
};

static std::string join(const std::vector<std::string>& records) {
    std::string data;
    for (const std::string& record : records) data += record;
    return data;
}

TEST_F(Objects, FillTheirRecordsFromTheHeadOn) {
    const std::string head = "{\"Content-Length\":\"12345\",\"ETag\":\"\\\"e\\\"\"}\n";
    // A record holds 65536 bytes, and the first one starts with 4 bytes for the length of the
    // headers. These take 42 bytes here, so 65490 bytes of content fill it exactly and one more
    // needs a second record.
    const size_t in_first = 65532 - head.size();
    for (size_t size : {in_first - 1, in_first, in_first + 1, in_first + 65536, in_first + 65537}) {
        const std::string content(size, 'x');
        store.put("data", "one", content, {{"ETag", "\"e\""}});
        const auto records = save(100000);
        // The buffer has room for 100000 bytes, so it is the node that ends a record at 65536.
        for (size_t i = 0; i + 1 < records.size(); i++) EXPECT_EQ(records[i].size(), 65536u) << size;
        const std::string data = join(records), length = std::to_string(size);
        // The sample has a size of five digits. One of six makes the text a byte longer: 42 - 5 +
        // 6 = 43.
        const size_t text_length = head.size() - 5 + length.size();
        EXPECT_EQ(records.size(), (data.size() + 65535) / 65536) << size;
        EXPECT_EQ(data.substr(0, 4), std::string(3, 0) + static_cast<char>(text_length));
        EXPECT_THAT(data.substr(4, text_length), HasSubstr("{\"Content-Length\":\"" + length + "\","));
        EXPECT_EQ(data[3 + text_length], '\n');
        EXPECT_EQ(data.substr(4 + text_length), content);
        // Smaller reads give other records but the same bytes, so a restore can't depend on where
        // a record ends.
        EXPECT_EQ(join(save(512)), data);
    }
    store.put("data", "one", "");
    // The text has 23 bytes (hexadecimal 17), with the 4 ahead of it 27. The length is given
    // because the literal begins with zero bytes, where a C string would end.
    EXPECT_THAT(save(65536), testing::ElementsAre(std::string("\0\0\0\x17{\"Content-Length\":\"0\"}\n", 27)));
}

TEST_F(Objects, ComeBackWithTheirHeadersIntoANewBucket) {
    // An empty object has no content to write, yet has to be made. The large one takes 77 records.
    for (size_t size : {size_t{0}, size_t{5000000}}) {
        const std::string content(size, 'c');
        store.put("data", "one", content, {{"Content-Type", "text/x"}, {"x-oss-meta-a", "b"}, {"Server", "no"}});
        const std::string data = join(save(65536));
        // Without its bucket the object can't come back unless the restore makes the bucket first.
        store.remove_bucket("data");
        ASSERT_EQ(restore(data), bRC_OK) << messages;
        EXPECT_EQ(store.content("data", "one"), content);
        // The Server header was sent with the object but isn't set again. The ETag is the store's
        // own, so its value is left open.
        EXPECT_THAT(
            store.headers("data", "one"),
            UnorderedElementsAre(Pair("content-type", "text/x"), Pair("x-oss-meta-a", "b"), Pair("ETag", testing::_)));
    }
}

TEST_F(Objects, StayAsTheyAreWhenNotAllComesBack) {
    store.put("data", "one", std::string(3000000, 'n'));
    const std::string data = join(save(65536));
    // The object now differs from the saved one, so a restore that wrongly replaced it would show.
    store.put("data", "one", "old");
    // A cancelled job is no error: it ends without a message, and the object stays.
    EXPECT_EQ(restore(data, true), bRC_OK);
    EXPECT_EQ(messages, "");
    // In order: the last byte is missing, the headers are cut, a byte too many, nothing at all,
    // text where the length should be, and a right length of 2 with headers that aren't JSON.
    for (const std::string& broken : {data.substr(0, data.size() - 1), data.substr(0, 10), data + "x", std::string(),
                                      std::string("no head and no headers"), std::string("\0\0\0\2{]xyz", 9)}) {
        messages.clear();
        EXPECT_EQ(restore(broken), bRC_Error);
        EXPECT_THAT(messages, HasSubstr("/@OBJSTORE/shop/data/one: ")) << broken.substr(0, 20);
    }
    EXPECT_EQ(store.content("data", "one"), "old");
    // Parts that were sent before the fault was found must not stay behind in the store.
    EXPECT_EQ(store.unfinished_uploads(), 0u);
}

// Of 1,000 objects each would wait as long as the first one, one after the other.
TEST_F(Objects, WaitOnceForAStoreThatIsAway) {
    pause_between_tries = 1;
    // With -1 the trouble lasts until no_more_trouble; the 1 further down lets a single request
    // fail.
    store.trouble(ObjectStore::Trouble::error, "HEAD", -1);
    auto job = new_job(BACKUP_JOB);
    save_pkt item = {};
    EXPECT_EQ(job->root_node->startBackupFile(&item), bRC_Error);
    EXPECT_THAT(messages, HasSubstr("The store of shop doesn't answer. The job tries again for some minutes."));
    const size_t first = store.count_requests("HEAD");
    // At least 4, because the first object may need other requests of this kind as well. What
    // counts below is how many are added.
    EXPECT_GE(first, 4u);
    // The first object may have been the trouble, so the second one gets its tries; the third one, one.
    for (size_t expected : {first + 4, first + 5}) {
        // A new node stands for the next object of the same job. What the failures have taught
        // must be kept outside the node, or each would begin with 4 tries again.
        job->root_node = std::make_unique<ObjectNodeInfo>(job.get());
        EXPECT_EQ(job->root_node->startBackupFile(&item), bRC_Error);
        EXPECT_EQ(store.count_requests("HEAD"), expected);
    }
    store.no_more_trouble();
    store.put("data", "one", "1");
    job->root_node = std::make_unique<ObjectNodeInfo>(job.get());
    EXPECT_EQ(job->root_node->startBackupFile(&item), bRC_OK); // it is back
    // After a success the full number of tries is back. Were it still one, this single failure
    // would lose the object.
    store.trouble(ObjectStore::Trouble::error, "HEAD", 1);
    job->root_node = std::make_unique<ObjectNodeInfo>(job.get());
    EXPECT_EQ(job->root_node->startBackupFile(&item), bRC_OK) << "a passing failure costs nothing";
}

// A restore may only touch what its rule gives it: the object in the store may be newer than the saved one, or its owner
// expects the copy elsewhere.
TEST_F(Objects, ObeyTheRulesOfTheRestore) {
    constexpr time_t saved = 1900000000; // 17 March 2030, 17:46:40
    // One second to either side of the saved time, so that a comparison the wrong way round shows.
    const char *before = "Sun, 17 Mar 2030 17:46:39 GMT", *after = "Sun, 17 Mar 2030 17:46:41 GMT";
    const struct {
        // a replaces always, n never, w if the saved object is newer than the one in the store, o
        // if it is older. With n, an object that is missing is still written.
        int replace;
        const char* changed; // null: there is no object
        // A doubled slash at the front is the same place. Another directory ahead of the name asks
        // for a copy elsewhere, which is refused and not written over the original.
        const char* target;
        int status; // 0: refused
    } cases[] = {
        {'a', after, "/@OBJSTORE/shop/data/one", CREATE_WITH_DATA},
        {'n', before, "/@OBJSTORE/shop/data/one", CREATE_SKIP},
        {'n', nullptr, "//@OBJSTORE/shop/data/one", CREATE_WITH_DATA},
        {'w', before, "/@OBJSTORE/shop/data/one", CREATE_WITH_DATA},
        {'w', after, "/@OBJSTORE/shop/data/one", CREATE_SKIP},
        {'o', before, "/@OBJSTORE/shop/data/one", CREATE_SKIP},
        {'o', after, "/@OBJSTORE/shop/data/one", CREATE_WITH_DATA},
        {'a', before, "/restored/@OBJSTORE/shop/data/one", 0},
    };
    for (const auto& each : cases) {
        // Removes what the case before left, so that a null in changed really means no object.
        store.remove_bucket("data");
        store.create_bucket("data");
        if (each.changed) store.put("data", "one", "live", {{"Last-Modified", each.changed}});
        auto job = new_job(RESTORE_JOB);
        restore_pkt file = {};
        file.replace = each.replace;
        file.ofname = each.target;
        file.statp.st_mtime = saved;
        EXPECT_EQ(job->root_node->createFile(&file), each.status ? bRC_OK : bRC_Error) << each.target;
        EXPECT_EQ(file.create_status, each.status) << static_cast<char>(each.replace) << (each.changed ?: "");
    }
    // The store won't say whether the object exists. With n that has to be an error: taking it for
    // missing could overwrite it, and skipping would hide that nothing was restored.
    store.trouble(ObjectStore::Trouble::denied, "HEAD");
    restore_pkt file = {};
    file.replace = 'n';
    EXPECT_EQ(new_job(RESTORE_JOB)->root_node->createFile(&file), bRC_Error);
}
