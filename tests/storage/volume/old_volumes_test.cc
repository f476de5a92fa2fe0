// Volumes in the older block format, which this daemon reads and no longer writes: made here out of new ones.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <regex>

#include "lib/crypto/digest.h"
#include "lib/text/codec.h"
#include "support/sd_jobs.h"

using namespace sd_harness;

// These tests back up to a volume, change either its bytes or the device's settings, and restore
// from it. old_volume() walks the blocks of a new volume by their lengths, sends the first one
// through old_label() and each through old_block(), and joins the results into a volume in the
// older format. The second test instead switches a capability bit of the device between two
// backups. Numbers in the headers are big-endian, which number_at() and number() convert.
static uint32_t number_at(std::string_view bytes, size_t at) {
    uint32_t value;
    memcpy(&value, bytes.data() + at, 4);
    return ntohl(value);
}
static std::string number(uint32_t value) {
    value = htonl(value);
    return {reinterpret_cast<const char*>(&value), 4};
}

// The old block header lacks the session, which stands in each record's header instead.
static std::string old_block(std::string_view block) {
    std::string session(block.substr(16, 8)), records;
    for (block.remove_prefix(BLKHDR2_LENGTH); !block.empty();) {
        // A record can state more data than this block holds, as when it goes on in the next one.
        // With 88 bytes behind its header and 300 stated, 88 are taken and the loop ends.
        size_t length = std::min<size_t>(number_at(block, 8), block.size() - WRITE_RECHDR_LENGTH);
        records += session + std::string(block.substr(0, WRITE_RECHDR_LENGTH + length));
        block.remove_prefix(WRITE_RECHDR_LENGTH + length);
    }
    // The stated length counts the whole block, including the checksum that is put in front on the
    // next line.
    std::string rest = number(static_cast<uint32_t>(BLKHDR1_LENGTH + records.size())) + number(0) + "BB01" + records;
    return number(bcrc32(reinterpret_cast<uint8_t*>(rest.data()), static_cast<int32_t>(rest.size()))) + rest;
}

// Version 10 differs in what its dates mean, which all take 8 bytes.
static std::string old_label(std::string block) {
    constexpr size_t length_at = BLKHDR2_LENGTH + 8, id_at = BLKHDR2_LENGTH + WRITE_RECHDR_LENGTH;
    // The lengths are given because the texts contain zero bytes. The old one is two bytes
    // shorter, so all behind it moves up.
    std::string_view id("Dozuze 1.0 immortal\n\0\0\0\0\x0b", 25), old_id("Dozuze 0.9 mortal\n\0\0\0\0\x0a", 23);
    EXPECT_EQ(block.substr(id_at, id.size()), id);
    block.replace(id_at, id.size(), old_id);
    // The label is the sole record of its block, so its data reaches to the block's end. The
    // block's own length is left as it is, since old_block() writes a new one.
    block.replace(length_at, 4, number(static_cast<uint32_t>(block.size() - id_at)));
    return block;
}

static std::string old_volume(std::string_view volume) {
    size_t label = number_at(volume, 4);
    std::string result = old_block(old_label(std::string(volume.substr(0, label))));
    volume.remove_prefix(label);
    while (!volume.empty()) {
        size_t length = number_at(volume, 4);
        result += old_block(volume.substr(0, length));
        volume.remove_prefix(length);
    }
    return result;
}

// Sends the pieces of a single file, so that a caller can take turns between two jobs.
static void send_file(BSOCK* socket, const Records& records, int32_t index) {
    for (const Piece& piece : records) {
        if (piece.index != index) continue;
        socket->fsend("%d %d 0", piece.index, piece.stream);
        socket->send_data(piece.data.data(), static_cast<int32_t>(piece.data.size()));
        socket->end_record();
    }
}

static void start() {
    start_storage_daemon("", "Device { Name = small; Media Type = Disk; Device Type = File; Archive Device = "
                             "FOLDER/volumes; LabelMedia = yes; Random Access = yes; RemovableMedia = no; "
                             "AlwaysOpen = no; Maximum Concurrent Jobs = 9; Maximum Block Size = 4096 }\n");
}

TEST(OldVolumes, SessionsThatLieMixed) {
    start();
    constexpr int FILES = 30;
    Catalog catalog;
    Records sent[] = {files(1, FILES, 5000), files(2, FILES, 5000)};
    Backup first(catalog, "first", "small"), second(catalog, "second", "small");
    for (int32_t index = 1; index <= FILES; index++) {
        send_file(first.file->socket, sent[0], index);
        send_file(second.file->socket, sent[1], index);
        bmicrosleep(0, 2000); // the blocks of both are to lie mixed
    }
    // Neither job is told of its end until both have sent all their files, so both sessions span
    // the mixed blocks.
    for (Backup* job : {&first, &second}) {
        job->file->socket->signal(BNET_EOD);
        job->finish();
        ASSERT_TRUE(job->is_flawless()) << job->end;
    }

    std::string path = folder + "/volumes/" + catalog.volumes().at(0);
    write_file(path, old_volume(read_file(path)));
    for (int i = 0; i < 2; i++) {
        // The blocks have other places now.
        std::string bootstrap = catalog.bootstrap(i ? "second" : "first", {{1, FILES}});
        // With the VolAddr lines gone, the records have to be found by the other things the
        // bootstrap names.
        Restore restore(catalog, std::regex_replace(bootstrap, std::regex("VolAddr.*\n"), ""), "disk1");
        EXPECT_TRUE(restore.fetch() == sent[i]);
        EXPECT_TRUE(restore.is_flawless()) << restore.end << testing::PrintToString(restore.messages);
    }
}

// Written while the device made no checksums. They are switched on now, and both jobs must find their volume sound.
TEST(OldVolumes, BlocksWithoutChecksum) {
    start();
    Catalog catalog;
    catalog.prefix = "Plain";
    const Records sent = files(3, 30, 5000);
    DEVICE* dev = next_device(next_device(nullptr))->dev;
    for (const bool has_checksums : {false, true}) {
        dev->capabilities =
            has_checksums ? dev->capabilities | CAP_BLOCKCHECKSUM : dev->capabilities & ~CAP_BLOCKCHECKSUM;
        Backup backup(catalog, has_checksums ? "after" : "before", "small");
        backup.store(sent);
        EXPECT_TRUE(backup.is_flawless()) << backup.end << testing::PrintToString(backup.messages);
    }
    // The second job has to append to the volume of the first, blocks without checksums and all,
    // rather than start another.
    EXPECT_EQ(catalog.volumes().size(), 1u);
    for (const char* job : {"before", "after"}) {
        Restore restore(catalog, catalog.bootstrap(job, {{1, 30}}), "disk1");
        EXPECT_TRUE(restore.fetch() == sent);
        EXPECT_TRUE(restore.is_flawless()) << restore.end << testing::PrintToString(restore.messages);
    }
}
