// Rows of volumes, and which one a job is given.
#include "cats/media.h"

#include "cats/catalog_fixture.h"

namespace {

// Builds volume rows in memory or in the catalog, runs the catalog functions on them and checks
// return values, error texts and what sql() then reads from the tables. The helpers build on each
// other: volume() fills a record without storing it, create() stores one and gives it back with
// its MediaId, find() asks for a volume and folds the answer into a short string. They share pool
// 2 and storage 2, so that a search made with volume() can match rows made with create().
class MediaTest : public CatalogTest {
protected:
    MEDIA_DBR volume(const char* name, const char* status = "Append") {
        MEDIA_DBR mr;
        strcpy(mr.VolumeName, name);
        // The quote makes the statements that carry the media type depend on escaping, in the
        // searches as well as in the creates.
        strcpy(mr.MediaType, "F'");
        strcpy(mr.VolStatus, status);
        mr.PoolId = mr.StorageId = 2;
        mr.Enabled = mr.Recycle = 1;
        return mr;
    }
    MEDIA_DBR create(const char* name, const char* status = "Append", const char* written = nullptr) {
        MEDIA_DBR mr = volume(name, status);
        EXPECT_TRUE(db_create_media_record(jcr_, db_, &mr)) << db_strerror(db_);
        // The date is written by SQL, past the create. The WHERE clause relies on the create
        // having put the new row's MediaId into the record.
        if (written)
            sql("UPDATE Media SET LastWritten='" + std::string(written) +
                "' WHERE MediaId=" + std::to_string(mr.MediaId));
        return mr;
    }
    std::string find(int item, const char* status = "Append", bool in_changer = false) {
        MEDIA_DBR mr = volume("", status);
        int rows = db_find_next_volume(jcr_, db_, item, in_changer, &mr);
        // The number and the name run together: "1V2" is return value 1 with volume V2. An empty
        // string stands for a return of 0.
        return rows ? std::to_string(rows) + mr.VolumeName : "";
    }
};

TEST_F(MediaTest, RowKeepsWhatAnUpdateLeavesOut) {
    MEDIA_DBR mr = volume("it's");
    mr.set_label_date = true;
    mr.LabelDate = str_to_utime("2026-12-01 10:00:00");
    // A value of 2 to the 40th does not fit in 32 bits, so a narrowed number on the way in or out
    // would show.
    mr.MaxVolBytes = 1ull << 40;
    strcpy(mr.Barcode, "\\");
    ASSERT_TRUE(db_create_media_record(jcr_, db_, &mr)) << db_strerror(db_);
    MEDIA_DBR same = volume("it's");
    EXPECT_FALSE(db_create_media_record(jcr_, db_, &same));
    EXPECT_STREQ(db_strerror(db_), "Volume \"it's\" already exists.\n");

    // Sixty seconds after the label date, hence the 10:01:00 expected below.
    mr.LastWritten = mr.LabelDate + 60;
    mr.VolReadTime = -1;
    // With the flag off the update leaves the label date alone: the row still has 10:00:00 when it
    // is read back.
    mr.set_label_date = false;
    EXPECT_TRUE(db_update_media_record(jcr_, db_, &mr)) << db_strerror(db_);
    // A zero time means "not given": the same update stores VolJobs=7 but keeps the 10:01:00 that
    // the first update wrote.
    mr.LastWritten = 0;
    mr.VolJobs = 7;
    EXPECT_TRUE(db_update_media_record(jcr_, db_, &mr));
    MEDIA_DBR read;
    strcpy(read.VolumeName, "it's");
    ASSERT_TRUE(db_get_media_record(jcr_, db_, &read)) << db_strerror(db_);
    EXPECT_EQ(read.MediaId, mr.MediaId);
    EXPECT_STREQ(read.cLabelDate, "2026-12-01 10:00:00");
    EXPECT_STREQ(read.cLastWritten, "2026-12-01 10:01:00");
    EXPECT_EQ(read.FirstWritten, 0);
    EXPECT_EQ(read.MaxVolBytes, 1ull << 40);
    EXPECT_EQ(read.VolJobs, 7u);
    EXPECT_EQ(read.VolReadTime, -1);

    // Without a name or an id the call succeeds and puts the number of volumes into MediaId, here
    // 1.
    MEDIA_DBR count;
    EXPECT_TRUE(db_get_media_record(jcr_, db_, &count));
    EXPECT_EQ(count.MediaId, 1u);
    MEDIA_DBR none = volume("none");
    EXPECT_FALSE(db_get_media_record(jcr_, db_, &none));
    EXPECT_STREQ(db_strerror(db_), "Media record for Volume \"none\" not found.\n");
    EXPECT_FALSE(db_update_media_record(jcr_, db_, &none));
    EXPECT_NE(strstr(db_strerror(db_), "Update failed: affected_rows=0"), nullptr) << db_strerror(db_);
    // Asking for a volume that is not there is an ordinary failure and must not cancel the job.
    EXPECT_FALSE(jcr_->is_job_canceled());

    // With the name emptied, the new retention goes to the volumes of the pool instead of to one
    // of them.
    mr.VolRetention = 99;
    *mr.VolumeName = 0;
    EXPECT_TRUE(db_update_media_defaults(jcr_, db_, &mr)) << "of the whole pool";
    EXPECT_EQ(sql("SELECT VolRetention FROM Media"), "99\n");

    // The unique key has to go first, or the second row of the same name could not be inserted.
    // The lookup must then refuse to pick one of the two.
    sql("ALTER TABLE Media DROP KEY MediaVolume; INSERT INTO Media (VolumeName) VALUES ('it\\'s')");
    MEDIA_DBR twice = volume("it's");
    EXPECT_FALSE(db_get_media_record(jcr_, db_, &twice));
    EXPECT_STREQ(db_strerror(db_), "More than one Volume!: 2\n");
}

TEST_F(MediaTest, SlotHoldsOneVolume) {
    // Slot 5 is taken twice, but in different storages: a is in storage 2 and b in storage 3.
    sql("INSERT INTO Media (VolumeName, StorageId, Slot, InChanger) VALUES ('a',2,5,1), ('b',3,5,1), ('c',2,6,1)");
    MEDIA_DBR mr = volume("d");
    mr.InChanger = 1;
    mr.Slot = 5;
    EXPECT_TRUE(db_create_media_record(jcr_, db_, &mr));
    // The new volume d takes slot 5 of storage 2, so a loses its slot and its place in the
    // changer. b keeps its slot 5 because it is in storage 3.
    EXPECT_EQ(sql("SELECT VolumeName, Slot, InChanger FROM Media ORDER BY 1"), "a\t0\t0\nb\t5\t1\nc\t6\t1\nd\t5\t1\n");
    // An update clears the slot in the same way as a create: c has to leave slot 6.
    mr.Slot = 6;
    EXPECT_TRUE(db_update_media_record(jcr_, db_, &mr));
    EXPECT_STREQ(db_strerror(db_), "");
    EXPECT_EQ(sql("SELECT VolumeName FROM Media WHERE Slot=6"), "d\n");
}

TEST_F(MediaTest, SearchOrder) {
    create("V1", "Append", "2026-12-01 00:00:00");
    create("V2", "Append", "2026-12-02 00:00:00");
    create("V3");
    // V2 was written on the 2nd, V1 on the 1st and V3 not at all, which puts it last. The number
    // returned is the item asked for, not a count of rows.
    EXPECT_EQ(find(1) + find(2) + find(3), "1V22V13V3") << "the last written first";
    EXPECT_EQ(find(4), "");
    EXPECT_STREQ(db_strerror(db_), "Request for Volume item 4 greater than max 3 or less than 1\n");
    EXPECT_EQ(find(0), "");
    // No row has InChanger set yet, so a search limited to the changer finds nothing until V1 is
    // put there.
    EXPECT_EQ(find(1, "Append", true), "");
    sql("UPDATE Media SET InChanger=1 WHERE VolumeName='V1'");
    EXPECT_EQ(find(1, "Append", true), "1V1");
    // A disabled volume drops out and the others move up: V1 was item 2 and becomes item 1.
    sql("UPDATE Media SET Enabled=0 WHERE VolumeName='V2'");
    EXPECT_EQ(find(1), "1V1");

    create("P1", "Purged", "2026-12-02 00:00:00");
    create("P2", "Purged", "2026-12-01 00:00:00");
    create("P3", "Purged", "2026-11-01 00:00:00");
    // P3 has the oldest date of the purged ones, so it would come first below if Recycle=0 did not
    // keep it out.
    sql("UPDATE Media SET Recycle=0 WHERE VolumeName IN ('P3', 'V3')");
    EXPECT_EQ(find(1, "Purged") + find(2, "Purged"), "1P22P1") << "the oldest first";
    // Item -1 passes over P3, the oldest by date, and V3, both with Recycle=0, and over V2, which
    // is disabled.
    EXPECT_EQ(find(-1), "1V1") << "never one that may not be recycled: its data would go";
    MEDIA_DBR elsewhere = volume("");
    // Storage 0 does not stand for any storage: it matches none of these volumes, which are all in
    // storage 2.
    elsewhere.StorageId = 0;
    EXPECT_EQ(db_find_next_volume(jcr_, db_, 1, false, &elsewhere), 0);

    uint32_t* ids = nullptr;
    int count = 0;
    MEDIA_DBR filter;
    // V1, P1 and P2 are both enabled and recyclable. V2 is disabled, and V3 and P3 have Recycle=0,
    // which leaves 3.
    filter.Recycle = filter.Enabled = 1;
    ASSERT_TRUE(db_get_media_ids(jcr_, db_, &filter, &count, &ids));
    EXPECT_EQ(count, 3);
    // The array of ids belongs to the caller, who frees it before the pointer is used for the next
    // call.
    bfree(ids);
    filter = volume("P2", "Purged");
    ASSERT_TRUE(db_get_media_ids(jcr_, db_, &filter, &count, &ids)) << db_strerror(db_);
    EXPECT_EQ(count, 1);
    bfree(ids);
    // No volume has one byte, and that is still a success. The pointer holds the array just freed,
    // so the call must set it to null itself.
    filter.VolBytes = 1;
    ASSERT_TRUE(db_get_media_ids(jcr_, db_, &filter, &count, &ids));
    EXPECT_EQ(ids, nullptr);
    EXPECT_EQ(db_get_num_media_records(jcr_, db_), 6);
}

TEST_F(MediaTest, PurgeTakesWholeJobs) {
    // Job 2501 is the one that is on b alone. The other 2500 have two JobMedia rows on a and one
    // on b, which makes 7501 rows. The seq_ tables are those of MariaDB's Sequence engine.
    DBId_t a = create("a", "Full").MediaId, b = create("b", "Full").MediaId;
    // 2500 jobs with two stretches on the first volume and one on the second; one more on the second alone.
    sql("INSERT INTO Job (JobId, Job, Name, Type, Level, JobStatus) SELECT seq, '', '', 'B', 'F', 'T' FROM "
        "seq_1_to_2501;"
        "INSERT INTO File (JobId, PathId, FilenameId, LStat) SELECT JobId, 1, 1, '' FROM Job;"
        "INSERT INTO JobMedia (JobId, MediaId) SELECT JobId, " +
        std::to_string(b) +
        " FROM Job;"
        "INSERT INTO JobMedia (JobId, MediaId) SELECT JobId, " +
        std::to_string(a) + " FROM Job, seq_1_to_2 WHERE JobId<2501");
    MEDIA_DBR nameless;
    EXPECT_FALSE(db_purge_media_record(jcr_, db_, &nameless) || db_delete_media_record(jcr_, db_, &nameless));
    // The join multiplies the two tables: 2501 jobs times 2 volumes are 5002, so one number shows
    // that neither lost a row.
    EXPECT_EQ(sql("SELECT COUNT(*) FROM Job, Media"), "5002\n") << "a record without a name takes some volume's jobs";
    MEDIA_DBR mr = volume("a");
    ASSERT_TRUE(db_purge_media_record(jcr_, db_, &mr)) << db_strerror(db_);
    // The purged jobs also lose their rows on b, since a job with a part missing is of no use.
    // Only job 2501 keeps its file and its stretch.
    EXPECT_EQ(sql("SELECT JobId FROM Job; SELECT JobId FROM File; SELECT JobId, MediaId FROM JobMedia"),
              "2501\n2501\n2501\t" + std::to_string(b) + "\n");
    EXPECT_EQ(sql("SELECT VolStatus FROM Media ORDER BY MediaId"), "Purged\nFull\n");

    MEDIA_DBR purged = volume("b");
    ASSERT_TRUE(db_get_media_record(jcr_, db_, &purged));
    // Only the record says Purged, the row still says Full. The delete goes by the record and
    // leaves job 2501 in place.
    strcpy(purged.VolStatus, "Purged");
    EXPECT_TRUE(db_delete_media_record(jcr_, db_, &purged));
    EXPECT_EQ(sql("SELECT COUNT(*) FROM Job; SELECT VolumeName FROM Media"), "1\na\n") << "a purged one has no jobs";

    MEDIA_DBR full = create("c", "Full");
    // The last job moves to c, and with the File table away the delete must fail partway. The
    // count of 1 then needs the job, its JobMedia row and the volume all to be there.
    sql("UPDATE JobMedia SET MediaId=" + std::to_string(full.MediaId) + "; RENAME TABLE File TO Away");
    EXPECT_FALSE(db_delete_media_record(jcr_, db_, &full));
    EXPECT_EQ(sql("SELECT COUNT(*) FROM Job, JobMedia, Media WHERE VolumeName='c'"), "1\n") << "nothing is half gone";
    sql("RENAME TABLE Away TO File");
    EXPECT_TRUE(db_delete_media_record(jcr_, db_, &full));
    EXPECT_EQ(sql("SELECT JobId FROM Job; SELECT JobId FROM File; SELECT VolumeName FROM Media"), "a\n");
}

} // namespace
