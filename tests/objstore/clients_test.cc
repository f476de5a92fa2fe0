// The clients against a store of each kind. What both do alike is tested once for both.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "objstore/http.h"
#include "objstore/oss/multipart_mgr.h"
#include "objstore/oss/oss_helper.h"
#include "objstore/s3/s3_helper.h"
#include "support/object_store.h"

using std::string;
using Trouble = ObjectStore::Trouble;

// At a store whose name tells its region, which takes another signature.
struct RegionalOss : OssHelper {
    using OssHelper::OssHelper;
};

// The members depend on their order: the server has to exist before its endpoint can be asked for,
// and the library is initialized before the client is made from that endpoint and the server's
// keys. Each test gets its own server with one bucket.
template<class Helper>
struct Store {
    // True for RegionalOss as well, since it derives from OssHelper.
    static constexpr bool is_oss = std::is_base_of_v<OssHelper, Helper>;
    ObjectStore server{is_oss ? ObjectStore::Kind::oss : ObjectStore::Kind::s3};
    const string endpoint;
    HttpStatus status;
    // A member only so that the call runs at this place in the construction, ahead of client. A
    // constructor body would be too late.
    bool is_started = Helper::initialize();
    Helper client{OssUserInfo("http://" + endpoint, server.key_id, server.key_secret)};

    Store() : Store(std::is_same_v<Helper, RegionalOss> ? ObjectStore::REGION_HOST : "127.0.0.1") {}
    explicit Store(const char* host) : endpoint(server.endpoint(host)) {
        // A setting of the whole process, kept small so that tests which provoke repeated tries
        // don't wait long.
        pause_between_tries = 1;
        server.create_bucket("bucket");
    }
    ~Store() { Helper::uninitialize(); }

    // Part numbers start at 1. The first failure ends the upload without completing it and leaves
    // its reason in status.
    bool upload(const string& object, const std::vector<string>& parts) {
        if (!client.initMultiPartUpload("bucket", object, status)) return false;
        for (size_t i = 0; i < parts.size(); i++) {
            if (!client.multiPartUploadFromBuffer("bucket", object, static_cast<int>(i) + 1, parts[i], status)) {
                return false;
            }
        }
        return client.completeMultiPartUpload("bucket", object, status);
    }
    string range(const string& object, int64_t first, int64_t last) {
        BlockInfo range{first, last, 1};
        // The marker shows whether the buffer was touched. The check below demands that a failed
        // read leaves it alone and a successful one replaces it, so callers can compare with
        // "unchanged" to find a failure.
        string content = "unchanged";
        bool ok = client.getObjectRangeToBuffer("bucket", object, range, content, status);
        EXPECT_EQ(ok, content != "unchanged");
        return content;
    }
};

// The store is a base that depends on the template parameter, so the tests have to reach its
// members through this->.
template<class Helper>
class Both : public testing::Test, protected Store<Helper> {};
using Helpers = testing::Types<OssHelper, RegionalOss, S3Helper>;
TYPED_TEST_SUITE(Both, Helpers);

TYPED_TEST(Both, EveryNameIsItsOwnObject) {
    // Names that fall together or break when they are escaped wrongly: "a b", "a+b" and "a%20b"
    // become one if a plus sign or a percent sign is sent as it is. The byte 0x01 can't appear in
    // XML 1.0 at all, so a listing has to carry it in another form.
    const string names[] = {"7/a b",     "7/a+b",   "7/a%20b", "7/a//b",  "7/ä ö/ß", "7/a&b<c>\"d\"",
                            "7/a?b=c#d", "7/a\x01", "7/a\nb",  "7/*'()!", "7/a/./b"};
    for (const string& name : names) ASSERT_TRUE(this->upload(name, {"of " + name})) << this->status.getErrorMsg();
    ObjectList objects;
    // Eleven names then take four pages, so the names from which a listing goes on are put to the
    // test as well.
    this->server.longest_page = 3;
    ASSERT_TRUE(this->client.getBucketObjects("bucket", "7/", objects, this->status)) << this->status.getErrorMsg();
    EXPECT_EQ(objects.size(), std::size(names));
    for (const ObjectInfo& object : objects) {
        // Ranges include their last byte, hence the size less one. Each object holds its own name,
        // so a mix-up of two objects shows in the content.
        EXPECT_EQ(this->range(object.getKey(), 0, std::stoll(object.getSize()) - 1), "of " + object.getKey());
    }
    ObjectList none;
    EXPECT_TRUE(this->client.getBucketObjects("bucket", "8/", none, this->status));
    EXPECT_TRUE(none.empty());
}

TYPED_TEST(Both, RangesAreWhatWasAskedForOrFail) {
    this->server.put("bucket", "digits", "0123456789");
    EXPECT_EQ(this->range("digits", 0, 9), "0123456789");
    EXPECT_EQ(this->range("digits", 3, 5), "345");
    // Only bytes 8 and 9 exist. Fewer bytes than were asked for count as a failure, not as a short
    // read.
    EXPECT_EQ(this->range("digits", 8, 12), "unchanged");
    EXPECT_EQ(this->range("missing", 0, 1), "unchanged");
    for (Trouble trouble : {Trouble::whole_object, Trouble::short_range, Trouble::other_range, Trouble::late_error,
                            Trouble::cut, Trouble::denied}) {
        // Troubles would otherwise add up from one round to the next. The -1 below keeps each one
        // going through all tries, since S3 reads would recover from a single one.
        this->server.no_more_trouble();
        this->server.trouble(trouble, "digits", -1);
        EXPECT_EQ(this->range("digits", 3, 6), "unchanged") << static_cast<int>(trouble);
        EXPECT_FALSE(this->status.getErrorMsg().empty());
    }
}

TYPED_TEST(Both, TheStartOfAnObjectTellsItsSize) {
    this->server.put("bucket", "digits", "0123456789");
    this->server.put("bucket", "empty", "");
    // Joins the content and the reported size into one string, so that each check covers both. The
    // size starts at -1, which no object can have.
    auto start = [&](const char* object, int64_t length) {
        string content;
        int64_t size = -1;
        bool ok = this->client.getObjectStartToBuffer("bucket", object, length, content, size, this->status);
        return ok ? content + " of " + std::to_string(size) : "failed";
    };
    EXPECT_EQ(start("digits", 4), "0123 of 10");
    EXPECT_EQ(start("digits", 10), "0123456789 of 10");
    // Asking for more than there is succeeds here, unlike with a plain range, because the caller
    // doesn't know the size yet.
    EXPECT_EQ(start("digits", 4000), "0123456789 of 10");
    // An empty object has no first byte, so no range of it can be served.
    EXPECT_EQ(start("empty", 4), "failed");
    this->server.trouble(Trouble::late_error, "digits", -1);
    EXPECT_EQ(start("digits", 4000), "failed");
}

TYPED_TEST(Both, AnUploadIsThereOnlyWhenItIsComplete) {
    // Parts before the last must have at least this size. That is why the short "end" is accepted
    // as a last part, while "x" in front of it makes the upload fail.
    const string part(this->server.smallest_part, 'x');
    EXPECT_TRUE(this->upload("whole", {part, part, "end"}));
    EXPECT_EQ(this->server.content("bucket", "whole"), part + part + "end");
    EXPECT_FALSE(this->upload("too small", {"x", "end"}));
    EXPECT_FALSE(this->upload("nothing", {}));
    this->server.trouble(Trouble::denied, "partNumber=2");
    EXPECT_FALSE(this->upload("refused", {part, part}));
    // Matches the request that completes the upload, but not the one that starts it, which has
    // "?uploads" in its place.
    this->server.trouble(Trouble::late_error, "POST /bucket/late?uploadId", -1);
    EXPECT_FALSE(this->upload("late", {part}));
    // None of the failed uploads may leave an object behind, not even a partial one.
    EXPECT_EQ(this->server.keys("bucket"), (std::vector<string>{"whole"}));
}

TYPED_TEST(Both, StoresThatKeepSilentOrAreGone) {
    this->server.put("bucket", "digits", "0123456789");
    // This limit belongs to the process, not to the client, so it is put back below before the
    // next checks.
    longest_silence = 1;
    this->server.trouble(Trouble::silence, "digits");
    EXPECT_EQ(this->range("digits", 0, 3), Store<TypeParam>::is_oss ? "unchanged" : "0123"); // S3 reads try again
    longest_silence = 15;

    this->server.trouble(Trouble::silence, "digits", -1);
    std::atomic<int> questions = 0;
    TypeParam stopped(OssUserInfo(this->endpoint, "key1", "secret1"), [&] { return ++questions > 3; });
    BlockInfo range{0, 3, 1};
    string content;
    EXPECT_FALSE(stopped.getObjectRangeToBuffer("bucket", "digits", range, content, this->status));

    // A port on this machine where normally nothing listens, so the connection itself fails.
    TypeParam nowhere(OssUserInfo("127.0.0.1:1", "key1", "secret1"));
    EXPECT_FALSE(nowhere.getObjectRangeToBuffer("bucket", "digits", range, content, this->status));
    EXPECT_EQ(content, "");
}

TYPED_TEST(Both, Accounts) {
    this->server.create_bucket("second");
    BucketList buckets;
    EXPECT_TRUE(this->client.getAllBuckets(buckets, this->status));
    EXPECT_EQ(buckets, (BucketList{"bucket", "second"}));
    EXPECT_TRUE(TypeParam::checkUserInfo(OssUserInfo(this->endpoint, "key1", "secret1"), this->status));
    // A status of its own, so that the message checked below can only come from the refused call.
    HttpStatus refused;
    EXPECT_FALSE(TypeParam::checkUserInfo(OssUserInfo(this->endpoint, "key1", "other"), refused));
    EXPECT_NE(refused.getErrorMsg(), "");
    EXPECT_TRUE(this->client.createBucket("new-one", this->status));
    EXPECT_TRUE(this->client.deleteBucket("new-one", this->status));
    // The bucket is gone by now, and deleting a missing one is an error.
    EXPECT_FALSE(this->client.deleteBucket("new-one", this->status));
}

// --- Only OSS -------------------------------------------------------------------------------------------------------

struct Oss : testing::TestWithParam<const char*>, Store<OssHelper> {
    // The parameter is the host name under which the server is addressed, so every test below runs
    // once for each signature.
    Oss() : Store(GetParam()) {}
};
INSTANTIATE_TEST_SUITE_P(BothSignatures, Oss, testing::Values("127.0.0.1", ObjectStore::REGION_HOST));

TEST_P(Oss, Listings) {
    for (int i = 0; i < 501; i++) server.put("bucket", "key" + std::to_string(i), "x");
    ObjectList objects;
    EXPECT_TRUE(client.getBucketObjects("bucket", objects, status));
    EXPECT_EQ(objects.size(), 501u);
    // One object more than fits on a page of 500, so a second request is needed.
    EXPECT_EQ(server.requests().size(), 2u);
    EXPECT_TRUE(client.getBucketObjects("bucket", "", objects, status));
    // Still 501 and not 1002: a listing replaces what the list held before.
    EXPECT_EQ(objects.size(), 501u);
    // The count runs on from the first listing, so the variant with a prefix took three requests
    // for the same objects.
    EXPECT_EQ(server.requests().size(), 5u);
    // Only the request for the second page fails. The call reports that, but the 500 objects of
    // the first page stay in the list, so callers must look at the result and not at the size.
    server.trouble(Trouble::error, "marker");
    EXPECT_FALSE(client.getBucketObjects("bucket", objects, status));
    EXPECT_EQ(objects.size(), 500u);
}

TEST_P(Oss, Objects) {
    // The length is given because the literal has a zero byte in it and would otherwise end after
    // "a".
    const string content("a\0b", 3);
    ObjectAttr attributes("", "text/plain");
    const string path = std::filesystem::temp_directory_path() / ("object." + std::to_string(getpid()));
    std::ofstream(path) << content;

    EXPECT_TRUE(client.createObjectFromBuffer("bucket", "one", attributes, content, status));
    EXPECT_TRUE(client.createObjectFromFile("bucket", "two", path, status));
    EXPECT_TRUE(client.appendObjectFromBuffer("bucket", "two", "more", status));
    // Appending from a file works for "three", which doesn't exist yet, but not for "two", which
    // already holds seven bytes. The content checked below shows that the failed call changed
    // nothing.
    EXPECT_FALSE(client.appendObjectFromFile("bucket", "two", path, status));
    EXPECT_TRUE(client.appendObjectFromFile("bucket", "three", path, status));
    EXPECT_EQ(server.content("bucket", "one"), content);
    EXPECT_EQ(server.content("bucket", "two"), content + "more");
    EXPECT_EQ(server.content("bucket", "three"), content);
    MetaInfoMap headers;
    EXPECT_TRUE(client.getObjectMetaInfo("bucket", "one", headers, status));
    EXPECT_EQ(headers["Content-Length"], "3");
    EXPECT_EQ(headers["Content-Type"], "text/plain");
    EXPECT_EQ(headers["x-oss-meta-author"], "oss");

    string buffer;
    EXPECT_TRUE(client.getObjectToBuffer("bucket", "one", buffer, status));
    EXPECT_EQ(buffer, content);
    // "two" holds the three bytes of the file and then "more", so bytes 3 to 5 are "mor". They
    // replace what the file held before.
    EXPECT_TRUE(client.getObjectRangeToFile("bucket", "two", "bytes=3-5", path, status));
    std::getline(std::ifstream(path), buffer);
    EXPECT_EQ(buffer, "mor");
    // With the file gone, the next call has nothing to read and must fail without creating "four".
    std::filesystem::remove(path);
    EXPECT_FALSE(client.createObjectFromFile("bucket", "four", path, status));

    EXPECT_TRUE(client.copyObject("bucket", "one", "bucket", "copy of ü", status));
    EXPECT_EQ(server.content("bucket", "copy of ü"), content);
    EXPECT_TRUE(client.deleteObject("bucket", "copy of ü", status));
    // The second argument is a prefix: "two" and "three" go, "one" stays.
    EXPECT_TRUE(client.deleteObjects("bucket", "t", status));
    EXPECT_EQ(server.keys("bucket"), (std::vector<string>{"one"}));
    // Creating an object includes a HEAD request, and the whole call fails when that is refused.
    server.trouble(Trouble::denied, "HEAD");
    EXPECT_FALSE(client.createObjectFromBuffer("bucket", "five", content, status));
}

TEST_P(Oss, AccessAndLifeOfABucket) {
    // The first rule has both a number of days and a date, the second has 0 days and a date. Days
    // win when there are some, so the first comes back with 30 days and an empty date, the second
    // with NO_DAYS and its date.
    BucketAttr attributes(2, {{"a", "logs/", "Enabled", 30, "2027-01-01"}, {"b", "", "Disabled", 0, "2027-01-01"}});
    EXPECT_TRUE(client.createBucket("ruled", attributes, status));
    string acl;
    EXPECT_TRUE(client.getBucketAcl("ruled", acl, status));
    EXPECT_EQ(acl, "public-read-write");
    BucketLifeCycleList rules;
    EXPECT_TRUE(client.getBucketLifeCycle("ruled", rules, status));
    ASSERT_EQ(rules.size(), 2u);
    EXPECT_EQ(rules[0].getPrefix() + rules[0].getStatus() + rules[0].getDate(), "logs/Enabled");
    EXPECT_EQ(rules[0].getDay(), 30);
    EXPECT_EQ(rules[1].getDay(), BucketLifeCycle::NO_DAYS);
    EXPECT_EQ(rules[1].getDate(), "2027-01-01");
    EXPECT_TRUE(client.getBucketInfo("ruled", status));
    EXPECT_FALSE(client.getBucketInfo("missing", status));

    // The access rights are set with a request of their own, and a refusal there makes the whole
    // creation fail.
    server.trouble(Trouble::denied, "PUT /open/?acl");
    EXPECT_FALSE(client.createBucket("open", attributes, status));
}

TEST_P(Oss, TheListOfPartsMakesTheObject) {
    // Allows parts of a few bytes, so that thousands of them cost little.
    server.smallest_part = 0;
    std::vector<string> parts;
    string all;
    // emplace_back returns the new element, so the list of parts and the expected content grow
    // together.
    for (int i = 0; i < 2500; i++) all += parts.emplace_back(std::to_string(i) + " ");
    EXPECT_TRUE(upload("long", parts)) << status.getErrorMsg();
    EXPECT_EQ(server.content("bucket", "long"), all);
    // Before it completes an upload, the client asks the store which parts it has. At 1000 parts a
    // page, 2500 take three requests.
    EXPECT_EQ(server.count_requests("max-parts"), 3u);

    // A part that was sent but is missing from the store's list must stop the completion, as the
    // object would otherwise lack it without notice. The message names the part.
    server.trouble(Trouble::lost_part, "max-parts");
    EXPECT_FALSE(upload("short", {"1", "2", "3"}));
    EXPECT_NE(status.getErrorMsg().find("part 1"), string::npos);
    // Fails the second page of the list, the one that goes on after part 1000. Half a list must
    // not make an object.
    server.trouble(Trouble::error, "part-number-marker=1000");
    EXPECT_FALSE(upload("short", parts));
    EXPECT_EQ(server.keys("bucket").size(), 1u);
}

TEST_P(Oss, AnotherProgramGoesOnWithAnUpload) {
    server.smallest_part = 0;
    const OssClient account(OssUserInfo("http://" + endpoint, server.key_id, server.key_secret), nullptr);
    OSSMultiPartMgr first(account), second(account);
    const string one = "1", two = "2";
    TextBody first_part(one), second_part(two);
    ASSERT_TRUE(second.initMultiPartUpload("bucket", "other", {}, status));
    ASSERT_TRUE(second.multiPartUpload("bucket", "other", 3, second_part, status)); // which isn't missed below
    ASSERT_TRUE(first.initMultiPartUpload("bucket", "shared", {}, status));
    ASSERT_TRUE(first.multiPartUpload("bucket", "shared", 1, first_part, status));
    // Taking over another upload also has to forget the parts of the earlier one. Part 3 of
    // "other" would otherwise be looked for in "shared", where it was never sent.
    second.setUploadId(first.getUploadId());
    ASSERT_TRUE(second.multiPartUpload("bucket", "shared", 2, second_part, status));
    // second never sent part 1 itself. It completes the object with what the store lists, so the
    // parts of both managers end up in it.
    EXPECT_TRUE(second.completeMultiPartUpload("bucket", "shared", status)) << status.getErrorMsg();
    EXPECT_EQ(server.content("bucket", "shared"), "12");
}

TEST_P(Oss, AnObjectComesBackWithItsHeaders) {
    // Headers as an earlier download may have left them. The type and the owner belong to the
    // object and are kept, while the old length of 99 must not be: the new content has 7 bytes.
    const MetaInfoMap saved{{"Content-Type", "text/plain"}, {"Content-Length", "99"}, {"ETag", "x"}, {"Date", "now"},
                            {"x-oss-meta-owner", "me"},     {"x-oss-request-id", "1"}};
    ASSERT_TRUE(client.initMultiPartUpload("bucket", "back", saved, status)) << status.getErrorMsg();
    ASSERT_TRUE(client.multiPartUploadFromBuffer("bucket", "back", 1, "content", status));
    ASSERT_TRUE(client.completeMultiPartUpload("bucket", "back", status));
    MetaInfoMap headers;
    EXPECT_TRUE(client.getObjectMetaInfo("bucket", "back", headers, status));
    EXPECT_EQ(headers["Content-Type"] + headers["x-oss-meta-owner"] + headers["Content-Length"], "text/plainme7");
}

TEST_P(Oss, FilesInParts) {
    const string path = std::filesystem::temp_directory_path() / ("parts." + std::to_string(getpid()));
    // One byte more than 5 MiB, which is the size of a part, so the file takes two PUT requests.
    const string content = string(5242880, 'a') + "b";
    std::ofstream(path) << content;
    ASSERT_TRUE(client.initMultiPartUpload("bucket", "file", status));
    EXPECT_TRUE(client.multiPartUploadFromFile("bucket", "file", path, status));
    EXPECT_TRUE(client.completeMultiPartUpload("bucket", "file", status));
    EXPECT_EQ(server.count_requests("PUT"), 2u);
    EXPECT_EQ(server.content("bucket", "file"), content);

    ASSERT_TRUE(client.initMultiPartUpload("bucket", "some", status));
    server.trouble(Trouble::error, "partNumber=2");
    BlockList ranges({{0, 10, 1}, {10, 20, 2}, {20, 30, 3}});
    EXPECT_FALSE(client.multiPartUploadFromFile("bucket", "some", path, ranges, status));
    // Ranges that were sent leave the list and the failed one stays, so the caller can pass the
    // same list again. The third was still sent after the second had failed.
    EXPECT_EQ(ranges.size(), 1u);
    // An empty file has no part to send, and the call reports that as a failure.
    std::ofstream(path, std::ios::trunc).close();
    EXPECT_FALSE(client.multiPartUploadFromFile("bucket", "some", path, status));
    std::filesystem::remove(path);
}

// --- Only S3 --------------------------------------------------------------------------------------------------------

struct S3 : testing::Test, Store<S3Helper> {};

TEST_F(S3, PassingTroubles) {
    server.put("bucket", "digits", "0123456789");
    server.trouble(Trouble::error, "GET", 2);
    EXPECT_EQ(range("digits", 0, 3), "0123");
    server.trouble(Trouble::error, "GET", -1);
    EXPECT_EQ(range("digits", 0, 3), "unchanged");
    // The first read took three requests, two failures and a success. The second gave up after
    // MOST_TRIES.
    EXPECT_EQ(server.requests().size(), 3u + MOST_TRIES);
    EXPECT_EQ(status.getErrorCode(), "500 ");
    EXPECT_EQ(status.getErrorMsg(), "ErrorInternalError: It is so.");
    server.trouble(Trouble::error, "partNumber");
    EXPECT_FALSE(upload("once", {"x"})); // parts are sent once
}

TEST_F(S3, Chains) {
    growbuffer* chain = nullptr;
    // Together 70000 bytes: the first block of a chain takes 65536 and the other 4464 go into a
    // second. The letters change where the blocks do, so a wrong boundary shows.
    const string bytes = string(65536, 'a') + string(4464, 'b');
    EXPECT_EQ(S3Helper::growbufferAppend(&chain, bytes.data(), 70000), 70000);
    EXPECT_EQ(chain->next->size, 4464);
    // The chain is a ring, so a walk along next must stop at the first block and not at a null
    // pointer.
    EXPECT_EQ(chain->next->next, chain);

    ASSERT_TRUE(client.initMultiPartUpload("bucket", "chain", status));
    server.trouble(Trouble::error, "partNumber");
    // 65537 bytes are the first block and one byte of the second. The failed call must not use up
    // the chain, since the next one sends the same bytes again.
    EXPECT_FALSE(client.multiPartUploadFromBuffer("bucket", "chain", 1, 65537, &chain, status));
    EXPECT_TRUE(client.multiPartUploadFromBuffer("bucket", "chain", 1, 65537, &chain, status));
    EXPECT_TRUE(client.completeMultiPartUpload("bucket", "chain", status));
    EXPECT_EQ(server.content("bucket", "chain"), bytes.substr(0, 65537));

    string rest(100000, '\0');
    // 70000 less the 65537 that were sent leaves 4463. Reading gives back fewer bytes than asked
    // for when the chain runs out, and the pointer becomes null.
    EXPECT_EQ(S3Helper::growbufferRead(&chain, 100000, rest.data()), 4463);
    EXPECT_EQ(chain, nullptr);
    // Both ends count, so this is seven bytes: six of the letter a up to position 65535 and the
    // first b at 65536.
    BlockInfo end{65530, 65536, 1};
    EXPECT_TRUE(client.getObjectRangeToBuffer("bucket", "chain", end, &chain, status));
    EXPECT_EQ(string(chain->data, 7), "aaaaaab");
    // A chain that a download has filled belongs to the caller, who has to destroy it.
    S3Helper::growbufferDestroy(&chain);
}

TEST_F(S3, Names) {
    for (const char* name : {"ab", "Upper", "a..b", "-ab", "ab-", "a_b", "10.0.0.1"}) {
        EXPECT_FALSE(client.createBucket(name, status)) << name;
        EXPECT_EQ(status.getErrorMsg(), "Bucket name is not valid");
    }
    // The names were refused before anything was sent.
    EXPECT_TRUE(server.requests().empty());
    MetaInfoMap headers;
    server.put("bucket", "empty", "");
    EXPECT_TRUE(client.getObjectMetaInfo("bucket", "empty", headers, status));
    EXPECT_TRUE(headers.empty());
    EXPECT_FALSE(client.getObjectMetaInfo("bucket", "missing", headers, status));
    EXPECT_EQ(status.getErrorMsg(), "HttpErrorNotFound");
}

// A store that wants another region tells it, and the process keeps it for the bucket: also when a body had been sent
// already.
TEST_F(S3, RegionOfTheStore) {
    server.region = "own-1";
    const string path = std::filesystem::temp_directory_path() / ("region." + std::to_string(getpid()));
    // 3 MiB, so that a good deal of the body may be on its way when the refusal comes. The file
    // then has to be sent again from its start.
    const string content(3 << 20, 'x');
    std::ofstream(path) << content;
    EXPECT_TRUE(client.createObjectFromFile("bucket", "file", path, status)) << status.getErrorMsg();
    std::filesystem::remove(path);
    EXPECT_EQ(server.content("bucket", "file"), content);

    server.region = "own-2";
    server.create_bucket("elsewhere");
    ObjectList objects;
    EXPECT_TRUE(client.getBucketObjects("elsewhere", "", objects, status)) << status.getErrorMsg();
    // The server wants one region at a time, so it is set back to the one that the process learned
    // for "bucket".
    server.region = "own-1";
    MetaInfoMap headers;
    S3Helper other(OssUserInfo(endpoint, server.key_id, server.key_secret));
    EXPECT_TRUE(other.getObjectMetaInfo("bucket", "file", headers, status)); // whose answer couldn't tell it
    // Two for the file and two for the listing, each refused once and then repeated in the right
    // region, and one for the headers. The new client needed no second try, so what was learned
    // doesn't belong to a single client.
    EXPECT_EQ(server.requests().size(), 5u);
}
