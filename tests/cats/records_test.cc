// Pools, storages, devices, media types, clients, file sets and counters.
#include <atomic>
#include <thread>

#include "cats/catalog_fixture.h"

namespace {

// Drives the functions that create, read, update and delete catalog records, and compares what
// they return with the rows in the tables. A record struct is both question and answer: the test
// sets a name or an id, and the call fills in the rest from the stored row. Many names hold quotes
// or backslashes, so a value that reached SQL unescaped would break the statement. The tests share
// the connection, the job and the sql helper of their base class.
class RecordsTest : public CatalogTest {};

TEST_F(RecordsTest, Pools) {
    POOL_DBR pool;
    strcpy(pool.Name, "it's");
    strcpy(pool.PoolType, "Back'up");
    strcpy(pool.LabelFormat, "\\'");
    pool.MaxVolBytes = 1ull << 40;
    pool.Recycle = 1;
    ASSERT_TRUE(db_create_pool_record(jcr_, db_, &pool)) << db_strerror(db_);
    // A second pool of the same name is an error, while storages and clients hand back the row
    // that exists.
    EXPECT_FALSE(db_create_pool_record(jcr_, db_, &pool));
    EXPECT_STREQ(db_strerror(db_), "pool record it's already exists\n");

    // Three volumes belong to the pool just made, which is expected to have the id 1; 'd' belongs
    // to another one.
    sql("INSERT INTO Media (VolumeName, PoolId) VALUES ('a',1), ('b',1), ('c',1), ('d',2)");
    // The caller's 17 must not be stored: the update counts the pool's volumes and puts 3 into the
    // struct.
    pool.NumVols = 17;
    EXPECT_TRUE(db_update_pool_record(jcr_, db_, &pool));
    EXPECT_EQ(pool.NumVols, 3u);
    // A wrong count in the table is mended by reading: both the struct and the row are back at 3
    // afterwards.
    sql("UPDATE Pool SET NumVols=9");
    POOL_DBR read;
    strcpy(read.Name, "it's");
    EXPECT_TRUE(db_get_pool_numvols(jcr_, db_, &read)) << db_strerror(db_);
    EXPECT_EQ(read.NumVols, 3u);
    EXPECT_EQ(sql("SELECT NumVols FROM Pool"), "3\n");
    EXPECT_EQ(read.PoolId, pool.PoolId);
    EXPECT_STREQ(read.PoolType, "Back'up");
    EXPECT_STREQ(read.LabelFormat, "\\'");
    EXPECT_EQ(read.MaxVolBytes, 1ull << 40);
    EXPECT_EQ(read.Recycle, 1);

    uint32_t* ids = nullptr;
    int count = 0;
    EXPECT_EQ(db_get_num_pool_records(jcr_, db_), 1);
    ASSERT_TRUE(db_get_pool_ids(jcr_, db_, &count, &ids));
    ASSERT_EQ(count, 1);
    EXPECT_EQ(ids[0], pool.PoolId);
    // The array of ids is allocated by the call and belongs to the caller.
    bfree(ids);

    POOL_DBR none;
    strcpy(none.Name, "none");
    EXPECT_FALSE(db_get_pool_numvols(jcr_, db_, &none));
    EXPECT_STREQ(db_strerror(db_), "Pool record not found in Catalog.\n");
    EXPECT_FALSE(db_delete_pool_record(jcr_, db_, &none));
    EXPECT_STREQ(db_strerror(db_), "No pool record none exists\n");
    // Deleting the pool takes its volumes along, so of the four only 'd' is left.
    EXPECT_TRUE(db_delete_pool_record(jcr_, db_, &read));
    EXPECT_EQ(sql("SELECT VolumeName FROM Media; SELECT COUNT(*) FROM Pool"), "d\n0\n");
    // The failed lookups and deletions above must not have cancelled the job they ran for.
    EXPECT_FALSE(jcr_->is_job_canceled());

    // With Media renamed, the pool's volumes can't be deleted; the pool's own row has to stay
    // then, or they would be left without a pool.
    db_create_pool_record(jcr_, db_, &pool);
    sql("RENAME TABLE Media TO Away");
    EXPECT_FALSE(db_delete_pool_record(jcr_, db_, &pool)) << "its volumes are still there";
    EXPECT_EQ(sql("SELECT COUNT(*) FROM Pool"), "1\n");
}

TEST_F(RecordsTest, StoragesAndTheirKin) {
    STORAGE_DBR storage;
    strcpy(storage.Name, "it's");
    storage.AutoChanger = 1;
    ASSERT_TRUE(db_create_storage_record(jcr_, db_, &storage)) << db_strerror(db_);
    EXPECT_TRUE(storage.created);
    STORAGE_DBR again;
    strcpy(again.Name, "it's");
    // The second create succeeds without a new row: it clears created and fills in the id and
    // AutoChanger that are stored.
    EXPECT_TRUE(db_create_storage_record(jcr_, db_, &again));
    EXPECT_FALSE(again.created);
    EXPECT_EQ(again.StorageId, storage.StorageId);
    EXPECT_EQ(again.AutoChanger, 1);
    again.AutoChanger = 0;
    EXPECT_TRUE(db_update_storage_record(jcr_, db_, &again));
    EXPECT_EQ(sql("SELECT AutoChanger FROM Storage"), "0\n");
    // No row has this id, and an update that meets no row is a failure.
    again.StorageId = 77;
    EXPECT_FALSE(db_update_storage_record(jcr_, db_, &again));

    DEVICE_DBR device;
    strcpy(device.Name, "d'");
    EXPECT_TRUE(db_create_device_record(jcr_, db_, &device)) << db_strerror(db_);
    // Devices and media types refuse a second record of the same name, as pools do.
    EXPECT_FALSE(db_create_device_record(jcr_, db_, &device));
    EXPECT_STREQ(db_strerror(db_), "Device record d' already exists\n");
    MEDIATYPE_DBR type;
    strcpy(type.MediaType, "F'");
    EXPECT_TRUE(db_create_mediatype_record(jcr_, db_, &type)) << db_strerror(db_);
    EXPECT_FALSE(db_create_mediatype_record(jcr_, db_, &type));
    EXPECT_STREQ(db_strerror(db_), "mediatype record F' already exists\n");
    // Without its table the statement itself fails, which must be told apart from a name that
    // already exists.
    sql("DROP TABLE Device");
    EXPECT_FALSE(db_create_device_record(jcr_, db_, &device));
    EXPECT_NE(strstr(db_strerror(db_), "Create db Device record"), nullptr) << db_strerror(db_);
}

TEST_F(RecordsTest, Clients) {
    CLIENT_DBR client;
    strcpy(client.Name, "b'");
    strcpy(client.Uname, "one");
    // The value needs more than 32 bits, so a narrower column or conversion would lose it.
    client.JobRetention = 1ull << 33;
    ASSERT_TRUE(db_create_client_record(jcr_, db_, &client)) << db_strerror(db_);
    CLIENT_DBR again = client;
    strcpy(again.Uname, "two");
    EXPECT_TRUE(db_create_client_record(jcr_, db_, &again));
    EXPECT_STREQ(again.Uname, "one") << "what is stored counts";
    strcpy(again.Uname, "two");
    // With the id 0 the client is found by its name, and the update leaves the 0 in the struct.
    again.ClientId = 0;
    EXPECT_TRUE(db_update_client_record(jcr_, db_, &again));
    EXPECT_EQ(again.ClientId, 0u);
    CLIENT_DBR other;
    strcpy(other.Name, "a");
    EXPECT_TRUE(db_update_client_record(jcr_, db_, &other)) << "made when it's missing";
    ASSERT_TRUE(db_get_client_record(jcr_, db_, &again)) << db_strerror(db_);
    EXPECT_EQ(again.ClientId, client.ClientId);
    EXPECT_STREQ(again.Uname, "two");
    EXPECT_EQ(again.JobRetention, 1ull << 33);

    uint32_t* ids = nullptr;
    int count = 0;
    ASSERT_TRUE(db_get_client_ids(jcr_, db_, &count, &ids));
    ASSERT_EQ(count, 2);
    // "a" was made after "b'" yet comes first, so the order is not that of the ids.
    EXPECT_EQ(ids[1], client.ClientId) << "by name";
    bfree(ids);
    // An id other than 0 is what counts: the name in the struct exists, but the lookup fails all
    // the same.
    client.ClientId = 77;
    EXPECT_FALSE(db_get_client_record(jcr_, db_, &client));
    EXPECT_STREQ(db_strerror(db_), "Client record not found in Catalog.\n");
}

// Two connections that look for a name at once both find nothing, and both want to make it.
TEST_F(RecordsTest, NameMadeMeanwhile) {
    std::vector<std::thread> threads;
    std::atomic<int> made = 0;
    // Six connections ask for the same 40 names, 240 calls in all. Each call must succeed with an
    // id, but only 40 may say that they made the row.
    for (int i = 0; i < 6; i++) {
        threads.emplace_back([&] {
            B_DB* db = open(true);
            for (int round = 0; round < 40; round++) {
                STORAGE_DBR storage;
                strcpy(storage.Name, std::to_string(round).c_str());
                EXPECT_TRUE(db_create_storage_record(jcr_, db, &storage)) << db_strerror(db);
                EXPECT_NE(storage.StorageId, 0u);
                made += storage.created;
            }
            db_close_database(jcr_, db);
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(made, 40);
}

TEST_F(RecordsTest, FileSets) {
    auto create = [&](const char* digest, const char* time) {
        FILESET_DBR set;
        strcpy(set.FileSet, "it's");
        strcpy(set.MD5, digest);
        set.CreateTime = str_to_utime(time);
        EXPECT_TRUE(db_create_fileset_record(jcr_, db_, &set)) << db_strerror(db_);
        return set;
    };
    // The first set has the later time of the two, so "newest" can't be mistaken for the highest
    // id. The third repeats the first digest and gets that set back, with its original time.
    FILESET_DBR one = create("a'", "2026-12-02 00:00:00"), two = create("b", "2026-12-01 00:00:00"),
                again = create("a'", "2026-12-03 00:00:00");
    EXPECT_TRUE(one.created && two.created && !again.created);
    EXPECT_EQ(again.FileSetId, one.FileSetId);
    EXPECT_STREQ(again.cCreateTime, "2026-12-02 00:00:00");
    FILESET_DBR newest;
    strcpy(newest.FileSet, "it's");
    // Without an id the newest set of that name is returned; the result is its id, or 0 when
    // nothing is found.
    EXPECT_EQ(db_get_fileset_record(jcr_, db_, &newest), static_cast<int>(one.FileSetId));
    EXPECT_STREQ(newest.MD5, "a'");
    newest.FileSetId = 77;
    EXPECT_EQ(db_get_fileset_record(jcr_, db_, &newest), 0);
    EXPECT_STREQ(db_strerror(db_), "FileSet record \"it's\" not found.\n");
}

TEST_F(RecordsTest, Counters) {
    COUNTER_DBR counter;
    strcpy(counter.Counter, "it's");
    strcpy(counter.WrapCounter, "w'");
    counter.MinValue = -5;
    counter.CurrentValue = 3;
    EXPECT_FALSE(db_get_counter_record(jcr_, db_, &counter));
    EXPECT_TRUE(db_create_counter_record(jcr_, db_, &counter)) << db_strerror(db_);
    counter.CurrentValue = 4;
    EXPECT_TRUE(db_update_counter_record(jcr_, db_, &counter)) << db_strerror(db_);
    COUNTER_DBR again;
    strcpy(again.Counter, "it's");
    // Creating a counter that exists reads it instead, so the 4 from the update comes back and not
    // a default.
    EXPECT_TRUE(db_create_counter_record(jcr_, db_, &again));
    EXPECT_EQ(again.CurrentValue, 4);
    EXPECT_EQ(again.MinValue, -5);
    EXPECT_STREQ(again.WrapCounter, "w'");
    // A missing counter is not made by an update, unlike a missing client.
    strcpy(again.Counter, "none");
    EXPECT_FALSE(db_update_counter_record(jcr_, db_, &again));
}

} // namespace
