// The bootstrap: what its text may say, which records it wants, and where the next ones begin.
#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>
#include <string>
#include <vector>

#include "lib/core/system.h"
#include "lib/messages/deliver.h"
#include "storage/daemon/reservation/volume_list.h"
#include "storage/device/tape_dev.h"
#include "storage/storage.h"
#include "storage/volume/restore/bootstrap.h"

namespace {

// A test writes a bootstrap text to a temporary file and has Chain parse it into linked BSR
// entries, which are freed with the Chain. It then inspects the entries or feeds them made-up
// records through match(), which yields 1 for a wanted record, 0 for an unwanted one and -1 once
// all entries are done. Matching marks ranges and entries as done in the chain itself, so the
// order of the calls matters. Later tests ask such chains for the next position on a volume and
// for the order of volumes.
std::string temp_file() {
    struct Folder {
        std::string name = std::filesystem::temp_directory_path() / "bsr.XXXXXX";
        Folder() {
            // mkdtemp() replaces the X's in place, so name holds the real path afterwards.
            if (!mkdtemp(name.data())) abort();
        }
        ~Folder() { std::filesystem::remove_all(name); }
    };
    // Made on the first call and removed with its contents when the program exits. Each call names
    // the same file, so a new text replaces the last.
    static Folder folder;
    return folder.name + "/bootstrap";
}

struct Chain {
    explicit Chain(const std::string& text) {
        // The stream is a temporary: it is closed, and the text written out, before the next line
        // parses the file.
        std::ofstream(temp_file()) << text;
        root = parse_bsr(nullptr, temp_file().c_str());
    }
    ~Chain() { free_bsr(root); }
    // A copy would free the same entries twice.
    Chain(const Chain&) = delete;
    Chain& operator=(const Chain&) = delete;
    BSR* root;
};

struct Where {
    const char* volume;
    uint64 address;
    uint32_t session, time;
    int32_t index;
};

// Fills a record as if it had been read at that place and returns the verdict of match_bsr(). The
// address is split into File and Block: 4294967396 becomes file 1, block 100. The record is the
// caller's, since match_bsr() notes in it what it decided about a file's name, for the records
// that follow.
int match(BSR* root, const Where& at, DEV_RECORD& record, int32_t stream = STREAM_FILE_DATA) {
    // Both labels are shared by all calls; the session label isn't filled in here, so it names no
    // job.
    static Volume_Label label;
    static Session_Label session;
    bstrncpy(label.VolName, at.volume);
    record.File = static_cast<uint32_t>(at.address >> 32);
    record.Block = static_cast<uint32_t>(at.address);
    record.VolSessionId = at.session;
    record.VolSessionTime = at.time;
    record.FileIndex = at.index;
    record.Stream = record.StreamType = stream;
    return match_bsr(root, &record, &label, &session, nullptr);
}

int match(BSR* root, const Where& at) {
    DEV_RECORD record{};
    return match(root, at, record);
}

} // namespace

// --- Text -----------------------------------------------------------------------------------------------------------

TEST(BootstrapText, WhatTheDirectorWrites) {
    Chain chain("Storage=\"sd\"\nVolume=\"A\"\nMediaType=\"Disk\"\nFileRegex=\"^/etc/a b,#\"\nDevice=\"d 1\"\nSlot=3\n"
                "VolSessionId=5\nVolSessionTime=1700000000\nVolAddr=206-8589934592\nFileIndex=1-3\nFileIndex=9\n"
                "Count=4\n"
                "VOLUME = B|C # two of them\nVolFile=1,2-4\nVolBlock=7\nClient=one, \"two\"\nJob=j.1\nJobId=4-6\n"
                "Stream=2,3\nExclude=whatever you like\n");
    BSR* first = chain.root;
    ASSERT_NE(first, nullptr);
    EXPECT_STREQ(first->volume->VolumeName, "A");
    EXPECT_STREQ(first->volume->MediaType, "Disk");
    EXPECT_STREQ(first->volume->Device, "d 1");
    EXPECT_EQ(first->volume->Slot, 3);
    EXPECT_STREQ(first->fileregex, "^/etc/a b,#");
    EXPECT_EQ(first->sessid->sessid2, 5u);
    EXPECT_EQ(first->sesstime->sesstime, 1700000000u);
    EXPECT_EQ(first->voladdr->saddr, 206u);
    EXPECT_EQ(first->voladdr->eaddr, 8589934592u);
    EXPECT_EQ(first->FileIndex->findex2, 3);
    // A repeated keyword adds to the entry's list, and a single number is a range of itself: 9 to
    // 9.
    EXPECT_EQ(first->FileIndex->next->findex, 9);
    EXPECT_EQ(first->FileIndex->next->findex2, 9);
    EXPECT_EQ(first->count, 4u);
    BSR* second = first->next;
    ASSERT_NE(second, nullptr);
    EXPECT_EQ(second->root, first);
    EXPECT_EQ(second->prev, first);
    EXPECT_STREQ(second->volume->next->VolumeName, "C");
    EXPECT_EQ(second->volfile->next->efile, 4u);
    EXPECT_EQ(second->volblock->eblock, 7u);
    EXPECT_STREQ(second->client->next->ClientName, "two");
    EXPECT_STREQ(second->job->Job, "j.1");
    EXPECT_EQ(second->JobId->JobId2, 6u);
    EXPECT_EQ(second->stream->next->stream, 3);
    EXPECT_TRUE(first->use_positioning);
    EXPECT_FALSE(first->use_fast_rejection); // the second one names no session
}

TEST(BootstrapText, SmallPrint) {
    Chain empty("");
    ASSERT_NE(empty.root, nullptr);
    EXPECT_FALSE(empty.root->use_positioning || empty.root->use_fast_rejection || empty.root->volume);
    EXPECT_EQ(match(empty.root, {"A", 1, 1, 1, 1}), 0); // an entry without volumes wants nothing

    Chain gap("Volume=A||B\nFileIndex=1-4294967295\n");
    // The empty name between the bars ends the list, so B isn't taken.
    EXPECT_EQ(gap.root->volume->next, nullptr);
    // 4294967295 is cut down to the largest signed value.
    EXPECT_EQ(gap.root->FileIndex->findex2, INT32_MAX);

    Chain early("Slot=3\nDevice=d\nMediaType=m\nVolume=A\nCount=2 and more\n");
    ASSERT_NE(early.root, nullptr);
    EXPECT_EQ(early.root->volume->Slot, 0);
    EXPECT_EQ(early.root->count, 2u);
}

TEST(BootstrapText, MistakesFailTheParseAndNothingElse) {
    // This file would appear if a text could make the parser run a command.
    std::string marker = temp_file() + ".ran";
    // The text with temp_file() includes the very file it stands in, which must end in an error
    // and not in endless nesting.
    const std::string texts[] = {
        "Volume A\n",
        "Colour=red\n",
        "Volume=A\nJobType=B\n",
        "Volume=A\nJobLevel=F\n",
        "Volume=A\nFileIndex=x\n",
        "Volume=A\nFileIndex=1,",
        "Volume=",
        "Volume=\"A\nFileIndex=1\n",
        "Volume=" + std::string(6000, 'a') + "\n",
        "Client=" + std::string(128, 'a') + "\n",
        "Volume=A\nFileRegex=\"(\"\n",
        "@" + temp_file() + "\n",
        "@\"|touch " + marker + "\"\nVolume=A\n",
    };
    for (const std::string& text : texts) EXPECT_EQ(Chain(text).root, nullptr) << text.substr(0, 80);
    EXPECT_EQ(parse_bsr(nullptr, "/nowhere/bootstrap"), nullptr);
    // Here the parse may succeed or fail; what counts is that the command behind the bar isn't
    // run.
    Chain pattern("Volume=A\nFileRegex=@\"|touch " + marker + "\"\n");
    EXPECT_FALSE(std::filesystem::exists(marker));
}

TEST(BootstrapText, FreesAllThatItTook) {
    { Chain warm_up("Volume=A\n"); }
    // Measured after a first parse, so that what is allocated once and kept doesn't count as lost.
    uint64 before = sm_bytes;
    {
        Chain chain("Volume=A|B\nFileRegex=x\nFileIndex=1,2\nVolume=C\nVolAddr=1-2\nVolume=D\n");
        match(chain.root, {"A", 1, 1, 1, 1});
        BSR* first = chain.root;
        // The chain must let go of the first entry before it is freed, or its destructor would
        // start at freed memory. Those left need a new root, which is checked below.
        chain.root = first->next;
        remove_bsr(first);
        EXPECT_EQ(chain.root->next->root, chain.root);
        remove_bsr(chain.root->next);
        EXPECT_EQ(chain.root->next, nullptr);
    }
    EXPECT_EQ(sm_bytes, before);
}

// --- Matching -------------------------------------------------------------------------------------------------------

TEST(BootstrapMatch, OneEntry) {
    Chain chain("Volume=A\nVolSessionId=5\nVolSessionTime=9\nVolAddr=100-200\nFileIndex=1-3\nCount=3\n");
    BSR* root = chain.root;
    EXPECT_EQ(match(root, {"B", 150, 5, 9, 1}), 0);
    EXPECT_EQ(match(root, {"A", 99, 5, 9, 1}), 0);
    // Index 4 lies behind the range, but here the session is wrong and on the next line the time,
    // so neither may mark the range as done.
    EXPECT_EQ(match(root, {"A", 100, 6, 9, 4}), 0);
    EXPECT_EQ(match(root, {"A", 100, 5, 8, 4}), 0);
    EXPECT_FALSE(root->FileIndex->done);
    EXPECT_EQ(match(root, {"A", 100, 5, 9, 1}), 1);
    EXPECT_EQ(match(root, {"A", 200, 5, 9, 3}), 1);
    EXPECT_FALSE(root->reposition);
    // The right session has now passed file 3, so the entry can't match again, and as no other one
    // is open the result is -1.
    EXPECT_EQ(match(root, {"A", 200, 5, 9, 4}), -1);
    EXPECT_TRUE(root->done);
    EXPECT_EQ(match(nullptr, {"A", 200, 5, 9, 4}), 1);
}

TEST(BootstrapMatch, RepositionOnlyWherePositionsAreKnown) {
    for (const char* where : {"", "VolAddr=1-10\n"}) {
        std::string entry = std::string("VolSessionId=5\nVolSessionTime=9\nFileIndex=1\n") + where;
        Chain chain("Volume=A\n" + entry + "Volume=B\n" + entry);
        // File 2 ends the entry for A, but the one for B is still open, hence 0 and not -1.
        EXPECT_EQ(match(chain.root, {"A", 5, 5, 9, 2}), 0);
        EXPECT_TRUE(chain.root->done);
        // Skipping ahead is asked for just when the entries have addresses.
        EXPECT_EQ(chain.root->reposition, *where != 0);
        EXPECT_EQ(match(chain.root, {"B", 5, 5, 9, 2}), -1);
    }
}

TEST(BootstrapMatch, CountsFiles) {
    Chain chain("Volume=A\nJobId=77\nFileIndex=1-9\nCount=2\n"); // no session label has this JobId
    DEV_RECORD record{};
    EXPECT_EQ(match(chain.root, {"A", 5, 5, 9, 1}, record), 1);
    EXPECT_EQ(record.bsr, chain.root);
    EXPECT_FALSE(is_this_bsr_done(chain.root, &record));
    EXPECT_FALSE(is_this_bsr_done(chain.root, &record)); // counted already
    match(chain.root, {"A", 5, 5, 9, 2}, record);
    // The second file reaches Count, so the entry is done though its range goes on to 9.
    EXPECT_TRUE(is_this_bsr_done(chain.root, &record));
    EXPECT_EQ(match(chain.root, {"A", 5, 5, 9, 3}, record), -1);
}

TEST(BootstrapMatch, NamesOfFiles) {
    Chain chain("Volume=A\nVolAddr=1-10\nFileRegex=\"^/keep/\"\nVolume=A\nVolAddr=11-20\nFileRegex=\"^/keep/\"\n");
    DEV_RECORD* record = new_record();
    auto file = [&](int32_t index, const std::string& name, uint64 address, uint32_t state = 0) {
        std::string text = std::to_string(index) + " 3 " + name + '\0' + "stat" + '\0' + '\0' + '\0';
        // Cuts a split record off in the middle of its name: "2 3 /keep/b" becomes "2 3 /kee".
        if (state) text.resize(8);
        record->data = check_pool_memory_size(record->data, static_cast<int32_t>(text.size()));
        memcpy(record->data, text.data(), text.size());
        record->data_len = static_cast<uint32_t>(text.size());
        record->state_bits = state;
        // The same record goes through all calls, so a name decided on here also governs the
        // file's data records after it.
        return match(chain.root, {"A", address, 1, 1, index}, *record, STREAM_UNIX_ATTRIBUTES);
    };
    EXPECT_EQ(file(1, "/drop/a", 5), 0);
    EXPECT_EQ(match(chain.root, {"A", 5, 1, 1, 1}, *record), 0);
    EXPECT_EQ(file(2, "/keep/b", 5, REC_PARTIAL), 1); // the rest of the name comes with the next block
    EXPECT_EQ(file(2, "/keep/b", 5), 1);
    EXPECT_EQ(match(chain.root, {"A", 5, 1, 1, 2}, *record), 1);
    EXPECT_EQ(file(3, "/drop/c", 9), 0);
    EXPECT_EQ(match(chain.root, {"A", 12, 1, 1, 3}, *record), 0); // the file goes on in the second entry
    EXPECT_EQ(file(4, "/keep/d", 12), 1);
    EXPECT_EQ(match(chain.root, {"A", 13, 1, 1, 4}, *record), 1);

    // The rest of a record of another job, whose beginning was dropped, isn't taken for a name.
    Chain one_job("Volume=A\nJobId=7\nFileRegex=\"^/keep/\"\n");
    record->named_FileIndex = 0;
    pm_strcpy(record->data, "rest");
    record->data_len = 4;
    EXPECT_EQ(match(one_job.root, {"A", 14, 2, 1, 5}, *record, STREAM_UNIX_ATTRIBUTES), 0);
    EXPECT_EQ(record->named_FileIndex, 0);
    // Nor is that of a file whose beginning is on another volume: the reader tells that it's missing.
    record->state_bits = REC_LOST;
    EXPECT_EQ(match(chain.root, {"A", 15, 1, 1, 5}, *record, STREAM_UNIX_ATTRIBUTES), 1);
    EXPECT_EQ(record->named_FileIndex, 0);
    free_record(record);
}

TEST(BootstrapMatch, RejectsBlocksByTheirSession) {
    Chain chain("Volume=A\nVolSessionId=1-5\nVolSessionTime=9\nVolume=A\nVolSessionId=8\nVolSessionTime=10\n");
    auto wanted = [&](uint32_t session, uint32_t time, int32_t version = 2) {
        DEV_BLOCK block{};
        block.BlockVer = version;
        block.VolSessionId = session;
        block.VolSessionTime = time;
        return match_bsr_block(chain.root, &block);
    };
    EXPECT_TRUE(wanted(3, 9));
    EXPECT_TRUE(wanted(8, 10));
    // Session 8 belongs to one entry and time 9 to the other; a block has to match a single entry
    // in both.
    EXPECT_FALSE(wanted(8, 9));
    EXPECT_FALSE(wanted(7, 9));
    EXPECT_TRUE(wanted(7, 9, 1)); // old headers name no session
}

// --- Against a matcher that looks at everything ---------------------------------------------------------------------

namespace {

// Item by item and entry by entry, as the rules are told.
int match_slowly(BSR* root, const Where& at) {
    bool all_done = true;
    for (BSR* bsr = root; bsr; bsr = bsr->next) {
        // True when the list is empty or an item matches. Items that lie behind are marked on the
        // way, and if no item matches and all are marked, the whole entry is done.
        auto passes = [bsr](auto* first, auto matches, auto is_over) {
            bool every = true;
            for (auto* item = first; item; item = item->next) {
                if (matches(item)) return true;
                if (is_over(item)) item->done = true;
                every = every && item->done;
            }
            if (first && every) bsr->done = true;
            return !first;
        };
        // The order of the tests matters: a list is looked at when those before it have passed, so
        // a record of another session can't mark a file range as done.
        if (!bsr->done && std::string(bsr->volume->VolumeName) == at.volume &&
            passes(
                bsr->voladdr, [&](auto* i) { return i->saddr <= at.address && at.address <= i->eaddr; },
                [&](auto* i) { return i->eaddr < at.address; }) &&
            passes(
                bsr->sesstime, [&](auto* i) { return i->sesstime == at.time; },
                [&](auto* i) { return i->sesstime < at.time; }) &&
            (!bsr->sessid || bsr->sessid->sessid == at.session) &&
            passes(
                bsr->FileIndex, [&](auto* i) { return !i->done && i->findex <= at.index && at.index <= i->findex2; },
                [&](auto* i) { return i->findex2 < at.index; })) {
            return 1;
        }
        all_done = all_done && bsr->done;
    }
    return all_done ? -1 : 0;
}

} // namespace

TEST(BootstrapMatch, AgreesWithTheSlowWay) {
    std::mt19937 random(7);
    auto upto = [&](unsigned most) { return static_cast<unsigned>(random() % (most + 1)); };
    int wanted = 0, ended = 0;
    for (int round = 0; round < 800; round++) {
        std::string text;
        // Every fourth round has no addresses, and in every third the file ranges may overlap or
        // go backwards.
        bool with_addresses = round % 4 != 0, in_order = round % 3 != 0;
        for (unsigned entries = 1 + upto(5); entries > 0; entries--) {
            text += "Volume=" + std::string(1, static_cast<char>('A' + upto(1))) +
                    "\nVolSessionId=" + std::to_string(1 + upto(2)) + "\nVolSessionTime=" + std::to_string(1 + upto(1));
            if (with_addresses) {
                unsigned start = upto(80);
                text += "\nVolAddr=" + std::to_string(start) + "-" + std::to_string(start + upto(40));
            }
            unsigned index = 1 + upto(5);
            for (unsigned ranges = upto(3); ranges > 0; ranges--) {
                unsigned last = index + upto(3);
                text += "\nFileIndex=" + std::to_string(index) + "-" + std::to_string(last);
                index = in_order ? last + 1 + upto(4) : 1 + upto(12);
            }
            text += "\n";
        }
        // Each matcher gets a chain of its own, since both leave marks in it.
        Chain fast(text), slow(text);
        ASSERT_NE(fast.root, nullptr);
        for (const char* volume : {"A", "B"}) {
            int32_t indexes[3] = {1, 1, 1};
            // Addresses rise by 1 to 7 per step, as they would when a volume is read through.
            for (uint64 address = upto(20); address < 130; address += 1 + upto(6)) {
                uint32_t session = 1 + upto(2);
                for (unsigned records = 1 + upto(2); records > 0; records--) {
                    int32_t& index = indexes[session - 1];
                    // The session time changes from 1 to 2 at address 70, so entries for time 1
                    // come to their end.
                    Where at{volume, address, session, address < 70 ? 1u : 2u, index};
                    int result = match_slowly(slow.root, at);
                    ASSERT_EQ(match(fast.root, at), result)
                        << text << volume << address << " " << session << " " << index;
                    if (result > 0) wanted++;
                    if (result < 0) ended++;
                    index += static_cast<int32_t>(upto(2));
                }
            }
        }
    }
    // Guards against random texts that hardly match: agreement on zeros alone would prove little.
    EXPECT_GT(wanted, 1000);
    EXPECT_GT(ended, 1000);
}

// --- Positions ------------------------------------------------------------------------------------------------------

TEST(BootstrapPositions, TheNextEntryOnTheVolume) {
    Chain chain("Volume=A\nVolAddr=500-600\nVolume=B\nVolAddr=10-20\nVolume=A\nVolAddr=4294967396-4294967400\n"
                "Volume=A\nVolAddr=200-300\n");
    BSR* root = chain.root;
    file_dev dev;
    dev.capabilities = CAP_POSITIONBLOCKS;
    bstrncpy(dev.VolHdr.VolName, "A");
    // Sets the flag by hand; without it find_next_bsr() returns null, as the check below shows. A
    // null entry gives address 0.
    auto next = [&] {
        root->reposition = true;
        return get_bsr_start_addr(find_next_bsr(root, &dev));
    };
    EXPECT_EQ(find_next_bsr(root, &dev), nullptr); // nothing has become done
    // The lowest open address on volume A comes first, though its entry is the last.
    EXPECT_EQ(next(), 200u);
    EXPECT_EQ(match(root, {"A", 400, 1, 1, 1}), 0);
    EXPECT_TRUE(root->reposition);
    EXPECT_EQ(next(), 500u);
    EXPECT_EQ(match(root, {"A", 601, 1, 1, 1}), 0);
    uint32_t file, block;
    root->reposition = true;
    EXPECT_EQ(get_bsr_start_addr(find_next_bsr(root, &dev), &file, &block), 4294967396u);
    EXPECT_EQ(file, 1u);
    EXPECT_EQ(block, 100u);
    EXPECT_EQ(match(root, {"A", 5000000000, 1, 1, 1}), 0);
    EXPECT_FALSE(root->next_volume_needed);
    // Nothing is left on A, so there is no address, but the entry for B calls for another volume.
    EXPECT_EQ(next(), 0u);
    EXPECT_TRUE(root->next_volume_needed);
    bstrncpy(dev.VolHdr.VolName, "B");
    EXPECT_EQ(next(), 10u);
    EXPECT_FALSE(root->next_volume_needed);
    dev.capabilities = 0;
    EXPECT_EQ(next(), 0u);
}

TEST(BootstrapPositions, FilesAndBlocks) {
    Chain chain("Volume=A\nVolFile=3\nVolBlock=7\nVolume=A\nVolFile=2\nVolBlock=9\nVolume=A\nVolFile=2\nVolBlock=8\n");
    file_dev dev;
    dev.capabilities = CAP_POSITIONBLOCKS;
    bstrncpy(dev.VolHdr.VolName, "A");
    chain.root->reposition = true;
    BSR* next = find_next_bsr(chain.root, &dev);
    // Files are compared before blocks: 2/8 comes before 2/9, and both before 3/7.
    EXPECT_EQ(next, chain.root->next->next);
    EXPECT_EQ(get_bsr_start_addr(next), uint64{2} << 32 | 8);
}

// Tapes aren't changed without need, but a file of two whole backups comes last from the later one.
TEST(BootstrapVolumes, TheirOrderOnTapes) {
    create_volume_lists();
    struct {
        const char* last_files; // of the first backup
        const char* order;
    } const cases[] = {{"FileIndex=1-4\n", "ABA"}, {"FileIndex=1-2\nFileIndex=4\n", "AB"}, {"FileIndex=3-4\n", "AB"}};
    // The chain names A for session 1, B for session 2 and A again for session 3. With files 1-4
    // in one unbroken range, A is read again after B; if file 3 is missing or the range starts at
    // 3, A stands once and B follows.
    for (const auto& [last_files, order] : cases) {
        auto entry = [](const char* volume, int session, const std::string& address) {
            return std::string("Volume=") + volume + "\nVolSessionId=" + std::to_string(session) +
                   "\nVolSessionTime=9\nVolAddr=" + address + "\n";
        };
        Chain chain(entry("A", 1, "1-9") + last_files + entry("B", 2, "1-9") + "FileIndex=2\n" +
                    entry("A", 3, "10-19") + "FileIndex=1-3\n");
        tape_dev drive;
        drive.dev_type = B_VTAPE_DEV;
        DCR dcr{};
        dcr.dev = &drive;
        auto* jcr = new_jcr<SD_JCR>(stored_free_jcr);
        jcr->bsr = chain.root;
        jcr->read_dcr = &dcr;
        create_restore_volume_list(jcr);
        std::string found;
        for (const VOL_LIST* volume = jcr->VolList; volume; volume = volume->next) found += volume->VolumeName;
        EXPECT_EQ(found, order) << last_files;
        // The chain and the DCR belong to this scope, so the job lets go of them before it is
        // freed.
        jcr->bsr = nullptr;
        jcr->read_dcr = nullptr;
        free_jcr(jcr);
    }
}

int main(int argc, char* argv[]) {
    testing::InitGoogleTest(&argc, argv);
    my_name_is(0, nullptr, "bootstrap-test");
    init_msg(nullptr, nullptr);
    return RUN_ALL_TESTS();
}
