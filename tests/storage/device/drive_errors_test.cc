// A tape drive that answers each request as it is told: what the daemon asks of it, and what becomes of each error.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>

#include "storage/device/tape_dev.h"
#include "support/sd_harness.h"

using namespace sd_harness;
using testing::HasSubstr;

// Runs tape_dev's handling of a drive without a tape or a driver. ScriptedDrive replaces the four
// calls that reach the system: each looks up its scripted answer by the request's name and, apart
// from status queries, writes that name into a log. A table of cases then runs one operation each
// on a new drive and compares the result, the error text, the exact order of requests and, where
// given, the state afterwards. Two more tests cover reopening during a rewind and the status word.
static const std::map<int, std::string> names = {
    {MTFSF, "FSF"},   {MTBSF, "BSF"},       {MTFSR, "FSR"},   {MTBSR, "BSR"},       {MTWEOF, "WEOF"},
    {MTREW, "REW"},   {MTEOM, "EOM"},       {MTOFFL, "OFFL"}, {MTSETBLK, "SETBLK"}, {MTSETDRVBUFFER, "OPTIONS"},
    {MTLOCK, "LOCK"}, {MTUNLOCK, "UNLOCK"},
};

// Answers by the name of the request, one after another; without one a request succeeds. What is asked goes into `log`.
class ScriptedDrive : public tape_dev {
public:
    // Fills in by hand the fields that the operations under test use. The texts come from pool
    // memory, and the destructor gives them back.
    explicit ScriptedDrive(DEVRES* resource) {
        device = resource;
        dev_type = B_TAPE_DEV;
        dev_name = get_pool_memory(PM_FNAME);
        pm_strcpy(dev_name, "drive");
        prt_name = get_pool_memory(PM_FNAME);
        pm_strcpy(prt_name, "\"drive\"");
        errmsg = get_pool_memory(PM_EMSG);
        *errmsg = 0;
        init_volcat_mutex();
        capabilities = resource->cap_bits;
        m_slot = -1;
    }
    ~ScriptedDrive() override {
        for (POOLMEM* text : {dev_name, prt_name, errmsg}) free_pool_memory(text);
    }

    std::map<std::string, std::vector<int>> answers; // error numbers; of a read: lengths too, as negative numbers
    std::string log;
    // What the drive reports when it is asked for its status. A device starts with file 0, so a
    // case that finds another number there can tell where it came from.
    long drive_file = 0, drive_status = 0;

    // {EIO, 0} fails once and then succeeds for good, while {EIO} fails each time, because the
    // last answer is never used up.
    int answer(const std::string& request) {
        auto found = answers.find(request);
        if (found == answers.end() || found->second.empty()) return 0;
        const int error = found->second.front();
        if (found->second.size() > 1) found->second.erase(found->second.begin()); // the last one stays
        return error;
    }
    // An error number of 0 is success, and errno is set in either case, so none is left over from
    // an earlier request.
    int result(const std::string& request) {
        errno = answer(request);
        return errno ? -1 : 0;
    }
    // An open with O_NONBLOCK is logged as a probe, to tell it from the real one. The 1000 isn't a
    // descriptor of the system; the other replaced calls take no notice of it.
    int d_open(const char*, int flags) override {
        log += flags & O_NONBLOCK ? "probe " : "open ";
        return result(flags & O_NONBLOCK ? "probe" : "open") == 0 ? 1000 : -1;
    }
    int d_close(int) override {
        log += "close ";
        return 0;
    }
    int d_ioctl(int, unsigned long request, void* argument) override {
        // Status queries aren't logged, so the expected logs don't show where they happen. The
        // answer "GET" can still make them fail.
        if (request == MTIOCGET) {
            auto* status = static_cast<mtget*>(argument);
            *status = {};
            status->mt_fileno = drive_file;
            status->mt_gstat = drive_status;
            return result("GET");
        }
        const auto* operation = static_cast<mtop*>(argument);
        // An operation that isn't in the table throws here instead of passing unnoticed.
        const std::string& name = names.at(operation->mt_op);
        // A count of 1 is left out: one file forward is "FSF ", three are "FSF3 ".
        log += name + (operation->mt_count == 1 ? "" : std::to_string(operation->mt_count)) + " ";
        return result(name);
    }
    ssize_t d_read(int, void*, size_t) override {
        log += "read ";
        // A plan of -100 is a read of 100 bytes, ENOMEM is a failed read, and 0 is a read without
        // data, as at a file mark.
        const int plan = answer("read");
        errno = std::max(plan, 0);
        return plan > 0 ? -1 : -plan;
    }
};

static std::unique_ptr<ScriptedDrive> new_drive() { // from the allocator, which fills it with zeros
    return std::unique_ptr<ScriptedDrive>(new ScriptedDrive(next_device(nullptr)));
}

class DriveErrors : public testing::Test {
protected:
    static void SetUpTestSuite() {
        configure();
        // Without this, the repeated tries would wait in between.
        drive_pause = 0;
    }
    // What a drive can do unless a case takes something away from it with `without`.
    static constexpr uint32_t usual = CAP_EOF | CAP_BSR | CAP_BSF | CAP_FSR | CAP_FSF | CAP_EOM | CAP_FASTFSF |
                                      CAP_POSITIONBLOCKS | CAP_MTIOCGET | CAP_BLOCKCHECKSUM;
};

// The error only has to occur in errmsg, so an empty one fits any text, while the log has to match
// as a whole.
struct Case {
    const char* name;
    uint32_t without; // capabilities that the drive lacks
    std::map<std::string, std::vector<int>> answers;
    std::function<bool(ScriptedDrive&)> act;
    bool ok;
    std::string error, log;
    std::function<bool(ScriptedDrive&)> holds = nullptr; // afterwards
};

TEST_F(DriveErrors, EachAnswerOfEachRequest) {
    // Each case starts with a drive that counts as open, which has to be undone before opening can
    // be tested.
    auto open = [](ScriptedDrive& drive) {
        drive.clear_opened();
        return drive.open(nullptr, OPEN_READ_WRITE);
    };
    auto rewind = [](ScriptedDrive& drive) { return drive.rewind(nullptr); };
    auto eod = [](ScriptedDrive& drive) { return drive.eod(nullptr); };
    // Without MTIOCGET, a block is read in front of each step to see whether data follows. In
    // "reads first" that gives 100 bytes, then ENOMEM, which still counts as data, then nothing:
    // two files are passed, and the drive is at the end of the tape although three were asked for.
    // Without FSF, records are spaced over with the largest possible count, so that the file mark
    // ends the movement.
    auto fsf = [](int count) { return [count](ScriptedDrive& drive) { return drive.fsf(count); }; };
    // The driver's options are set only when running as root, so the expected log depends on the
    // user.
    const std::string options =
        geteuid() == 0 ? "OPTIONS" + std::to_string(MT_ST_CLEARBOOLEANS | MT_ST_TWO_FM | MT_ST_FAST_MTEOM) + " " : "";
    // The full way to an open drive: a probe that doesn't block, a rewind that shows whether a
    // tape is there, a close, and then the real open with lock, block size and options. Block size
    // 0 stands for blocks of variable length.
    const std::string opened = "probe REW close open LOCK SETBLK0 " + options;
    // EBUSY and EIO lead to another try, so each EBUSY on a rewind puts one more "probe REW close
    // " in front of the full sequence. ENOMEDIUM ends the attempt at once, as waiting brings no
    // tape. A plain rewind gives up after three tries, and each of them counts as an error of the
    // volume.
    const Case cases[] = {
        {"opens", 0, {}, open, true, "", opened},
        {"is busy twice", 0, {{"REW", {EBUSY, EBUSY, 0}}}, open, true, "", "probe REW close probe REW close " + opened},
        {"can't be opened at first", 0, {{"probe", {EIO, 0}}}, open, true, "", "probe " + opened},
        {"has no tape",
         0,
         {{"REW", {ENOMEDIUM}}},
         open,
         false,
         "Unable to open device \"drive\": ERR=No medium found",
         "probe REW close "},
        {"is taken in between", 0, {{"open", {EBUSY, 0}}}, open, true, "", "probe REW close open " + opened},
        {"knows no block sizes", 0, {{"SETBLK", {ENOTTY}}}, open, true, "\"MTSETBLK\" not supported", opened},

        {"rewinds", 0, {}, rewind, true, "", "REW "},
        {"rewinds at the third try", 0, {{"REW", {EIO, EIO, 0}}}, rewind, true, "", "REW REW REW "},
        {"never rewinds",
         0,
         {{"REW", {EIO}}},
         rewind,
         false,
         "Rewind error on \"drive\". ERR=Input/output error",
         "REW REW REW ",
         [](ScriptedDrive& drive) { return drive.VolCatInfo.VolCatErrors == 3; }},
        {"lost its tape", 0, {{"REW", {ENOMEDIUM}}}, rewind, false, "No medium found", "REW "},

        {"goes to the end", 0, {}, eod, true, "", "EOM ", [](ScriptedDrive& drive) { return drive.file == 7; }},
        {"has no EOM", CAP_EOM, {}, eod, true, "", "FSF32767 "},
        {"has no EOM, and ends behind the data",
         CAP_EOM,
         {{"FSF", {EIO}}},
         [](ScriptedDrive& drive) {
             // The macro picks its own bit out of ~0U. Spacing 32767 files forward fails at the
             // end of the data, and only this bit tells it from a real error: the next case has
             // the same EIO without it and fails.
             drive.drive_status = GMT_EOD(~0U);
             return drive.eod(nullptr);
         },
         true,
         "",
         "FSF32767 ",
         [](ScriptedDrive& drive) { return drive.file == 7; }},
        {"fails on the way", CAP_EOM, {{"FSF", {EIO}}}, eod, false, "ioctl MTEOM error", "FSF32767 "},
        {"refuses EOM",
         0,
         {{"EOM", {ENOTTY, 0}}},
         eod,
         false,
         "ioctl MTEOM error",
         "EOM ",
         [](ScriptedDrive& drive) { return !drive.has_cap(CAP_EOM) && drive.dev_errno == ENOSYS; }},
        {"doesn't say where it is", 0, {{"GET", {EIO}}}, eod, false, "ioctl MTIOCGET error", "EOM "},

        {"spaces over files", 0, {}, fsf(3), true, "", "FSF3 "},
        {"meets the end",
         0,
         {{"FSF", {EIO}}},
         fsf(3),
         false,
         "ioctl MTFSF error on \"drive\". ERR=Input/output",
         "FSF3 ",
         [](ScriptedDrive& drive) { return drive.at_eot(); }},
        {"reads first",
         CAP_MTIOCGET,
         {{"read", {-100, ENOMEM, 0}}},
         fsf(3),
         true,
         "",
         "read FSF read FSF read ",
         [](ScriptedDrive& drive) { return drive.file == 2 && drive.at_eot(); }},
        {"can't read", CAP_MTIOCGET, {{"read", {EIO}}}, fsf(3), false, "read error on \"drive\"", "read "},
        {"knows no file spacing", CAP_FSF, {{"FSR", {EIO}}}, fsf(2), true, "", "FSR2147483647 FSR2147483647 "},
        {"knows no spacing", CAP_FSF | CAP_FSR, {}, fsf(2), false, "ioctl MTFSR not permitted on \"drive\"", ""},

        {"goes back", 0, {}, [](ScriptedDrive& drive) { return drive.bsf(1) && drive.bsr(1); }, true, "", "BSF BSR "},
        {"can't go back",
         0,
         {{"BSF", {EIO}}},
         [](ScriptedDrive& drive) { return drive.bsf(1); },
         false,
         "ioctl MTBSF error",
         "BSF ",
         [](ScriptedDrive& drive) { return drive.file == 7; }},
        {"returns within a file",
         0,
         {},
         [](ScriptedDrive& drive) {
             // From block 9 back to block 4 of the same file: back over the mark in front of the
             // file, forward over it again to its first block, then 4 records on.
             drive.file = 7;
             drive.block_num = 9;
             return drive.reposition(nullptr, 7, 4);
         },
         true,
         "",
         "BSF FSF FSR4 ",
         [](ScriptedDrive& drive) { return drive.file == 7 && drive.block_num == 4; }},
        {"returns within the first file",
         0,
         {},
         [](ScriptedDrive& drive) {
             // File 0 has no mark in front of it to go back to, so the way leads over a rewind.
             drive.block_num = 9;
             return drive.reposition(nullptr, 0, 4);
         },
         true,
         "",
         "REW FSR4 "},
        {"returns to another file",
         0,
         {},
         [](ScriptedDrive& drive) {
             // An earlier file is reached from the beginning of the tape, with 7 marks forward,
             // and not by going back two.
             drive.file = 9;
             return drive.reposition(nullptr, 7, 0);
         },
         true,
         "",
         "REW FSF7 "},

        {"writes marks",
         0,
         {},
         [](ScriptedDrive& drive) {
             // Marks are written only in append mode; the case below leaves this out and is
             // refused without a request to the drive. Two marks take the device from file 0 to
             // file 2.
             drive.set_append();
             return drive.weof(2);
         },
         true,
         "",
         "WEOF2 ",
         [](ScriptedDrive& drive) { return drive.file == 2; }},
        {"writes no marks when reading",
         0,
         {},
         [](ScriptedDrive& drive) { return drive.weof(1); },
         false,
         "Attempt to WEOF on non-appendable Volume",
         ""},
        {"ejects",
         0,
         {{"OFFL", {EIO}}},
         [](ScriptedDrive& drive) { return drive.offline(); },
         false,
         "ioctl MTOFFL error",
         "UNLOCK OFFL "},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(std::string("a drive that ") + one.name);
        // A new drive for each case, since state, counters and used-up answers would otherwise
        // carry over.
        auto owned = new_drive();
        ScriptedDrive& drive = *owned;
        drive.capabilities = usual & ~one.without;
        drive.max_rewind_wait = 7;
        drive.max_open_wait = 100;
        // Where a case checks for file 7 without setting it, the number can only have come from
        // the drive's own status.
        drive.drive_file = 7;
        // Makes the drive count as open, so that operations other than open can start right away.
        drive.m_fd = 1000;
        drive.answers = one.answers;
        EXPECT_EQ(one.act(drive), one.ok);
        EXPECT_THAT(drive.errmsg, HasSubstr(one.error));
        EXPECT_EQ(drive.log, one.log);
        EXPECT_TRUE(!one.holds || one.holds(drive));
    }
}

// A drive that refuses is opened anew, and what was known of its volume stays.
TEST_F(DriveErrors, ARewindOpensTheDriveAgain) {
    auto owned = new_drive();
    ScriptedDrive& drive = *owned;
    drive.capabilities = usual;
    drive.m_fd = 1000;
    // Opening again within the rewind needs a mode, and the drive has never been through open()
    // here.
    drive.openmode = OPEN_READ_WRITE;
    drive.set_labeled();
    drive.set_append();
    drive.setVolCatName("Vol1");
    // Only the first rewind fails. The one during the new probe succeeds already.
    drive.answers = {{"REW", {EIO, 0}}};
    std::unique_ptr<DCR> dcr(new DCR);
    EXPECT_TRUE(drive.rewind(dcr.get()));
    // Only the beginning is compared, because what follows the lock depends on the user, as with
    // `options` above.
    EXPECT_THAT(drive.log, testing::StartsWith("REW close probe REW close open LOCK "));
    // Opening a drive normally begins with an unknown volume, so the label, the append mode and
    // the name have to be carried over.
    EXPECT_TRUE(drive.is_labeled() && drive.can_append());
    EXPECT_STREQ(drive.getVolCatName(), "Vol1");
}

TEST_F(DriveErrors, Status) {
    auto owned = new_drive();
    ScriptedDrive& drive = *owned;
    drive.state = ST_WEOT;
    // The scripted drive reports the end of the data and that it is online; each macro yields its
    // own bit from ~0U.
    drive.drive_status = static_cast<long>(GMT_EOD(~0U) | GMT_ONLINE(~0U));
    EXPECT_EQ(status_dev(&drive), 0xa1u);
    // The same object now passes for a file device. The drive's bits are still set, but the word
    // is made up differently for this type.
    drive.dev_type = B_FILE_DEV;
    drive.state = ST_EOF;
    EXPECT_EQ(status_dev(&drive), 0x86u);
}
