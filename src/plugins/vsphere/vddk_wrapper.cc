// Disks of vddk_wrapper.h.
#include "plugins/vsphere/vddk_wrapper.h"

#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>
#include <set>

#include "plugins/common/plugin_util.h"

// Starts the disk library, and opens, reads, writes and closes single disks through it. The
// pointer to the function table is set only while the library is initialized, so a null one makes
// every opening fail early. Opening and closing pass through one process-wide turn, while reading
// and writing don't wait for it. A count of open disks for each machine decides who prepares the
// machine for access and who ends that. A caller opens a disk, sets a stretch, and reads or writes
// until nothing remains of it.
static const char IDENTITY[] = "dozuzevmware";

static const VddkApi* vddk; // null: there is no library

// --- The library ------------------------------------------------------------------------------------------------------------

static std::string library_folder() {
    std::string base;
    GetClientBasePath(base);
    return base + "lib/vddklib";
}

static FILE* log_file; // null: what it says goes to the daemon's log

static void log_message(unsigned level, const char* kind, const char* format, va_list arguments) {
    char text[512];
    // Longer messages are cut to 511 characters.
    vsnprintf(text, sizeof text, format, arguments);
    if (!log_file) {
        PLUGIN_LOG(level, "vddklog:%s", text);
        return;
    }
    strip_newline(text);
    fprintf(log_file, "%s: %s\n", kind, text);
    // Flushed line by line, so that the last messages are in the file even if the process dies
    // inside the library.
    fflush(log_file);
}
static void LogFunc(const char* format, va_list arguments) {
    log_message(PL_DEBUG, "Log", format, arguments);
}
static void WarnFunc(const char* format, va_list arguments) {
    log_message(PL_WARNING, "Warning", format, arguments);
}
static void PanicFunc(const char* format, va_list arguments) {
    log_message(PL_DEBUG, "Panic", format, arguments);
}

void VDDKLibInit(const char* log_name) {
    std::string base;
    // Opened before the library starts, since InitEx may already log. If it can't be opened, the
    // pointer stays null and messages go to the daemon's log.
    if (log_name && GetClientBasePath(base)) log_file = fopen((base + log_name).c_str(), "ae");
    const std::string folder = library_folder(), configuration = folder + "/vddk.conf";
    PLUGIN_LOG(PL_DEBUG, "VDDKLibInit:%s", configuration.c_str());
    vddk = load_vddk(folder.c_str());
    // Leaves in two cases: without a library, and after a good start. Past this line the library
    // is loaded but unusable, so it is dropped again.
    if (!vddk || vddk->InitEx(5, 5, LogFunc, WarnFunc, PanicFunc, folder.c_str(), configuration.c_str()) == 0) return;
    PLUGIN_LOG(PL_ERROR, "VixDiskLib_InitEx failed.");
    vddk = nullptr;
    unload_vddk();
}

void VDDKLibUnInit() {
    // The order matters: Exit needs the library still loaded and may call the log functions, so
    // the file is closed last.
    if (vddk) vddk->Exit();
    vddk = nullptr;
    unload_vddk();
    if (log_file) fclose(log_file);
    log_file = nullptr;
}

bool GetVddkTranMode(std::string& modes) {
    modes.clear();
    std::string text;
    std::vector<std::string> parts;
    if (!ReadFile(library_folder() + "/tranmode.conf", text)) return false;
    if (SplitString(text, '=', parts) < 2 || parts[0] != "vddk_transportmodes") return false;
    strip_newline(parts[1].data());
    // strip_newline sees only the characters and can't change the string's size; the copy through
    // c_str() ends at the new terminator. "vddk_transportmodes=nbdssl:nbd" thus gives
    // "nbdssl:nbd".
    modes = parts[1].c_str();
    return true;
}

// Read anew for each opening, so a changed tranmode.conf counts from the next disk on.
static std::string transport_modes() {
    std::string modes;
    if (!GetVddkTranMode(modes)) modes = "file:san:hotadd:nbdssl:nbd";
    if (log_file) {
        fprintf(log_file, "Log: GetVddkTranMode=%s\n", modes.c_str());
        fflush(log_file);
    }
    return modes;
}

// The result holds pointers into `place`, not copies: `place` has to outlive it and stay
// unchanged. Empty optional texts become null.
static VixDiskLibConnectParams connect_parameters(DiskPlace& place) {
    return {place.vmxspec.empty() ? nullptr : place.vmxspec.data(),
            place.host.data(),
            place.thumbprint.empty() ? nullptr : place.thumbprint.data(),
            0,
            VIXDISKLIB_CRED_UID,
            {place.user.data(), place.password.data()}};
}

// --- Turns ------------------------------------------------------------------------------------------------------------------

// The library can't open or close two disks at once, so jobs take turns: lib/lock_order.h. A turn of ten minutes hangs with its
// server, perhaps for good. The others then go on without its end.
class LibraryTurn {
public:
    explicit LibraryTurn(bpContext* job = nullptr) { // that doesn't wait any more once it has been stopped
        std::unique_lock lock(mutex_);
        // Waits in steps of a second, to notice a stopped job or a turn that has become too old
        // even if nobody signals. A job that was stopped leaves without the turn, and the object
        // then tests false.
        while (current_ && Clock::now() - since_ < std::chrono::minutes(10)) {
            if (job && is_job_stopped(job)) return;
            end_.wait_for(lock, std::chrono::seconds(1));
        }
        current_ = this;
        since_ = Clock::now();
        is_mine_ = true;
    }
    ~LibraryTurn() {
        std::lock_guard guard(mutex_);
        // True for an object that never got the turn and for one whose turn was taken over after
        // ten minutes; neither may end the turn of another.
        if (current_ != this) return;
        current_ = nullptr;
        end_.notify_all();
    }
    LibraryTurn(const LibraryTurn&) = delete;
    LibraryTurn& operator=(const LibraryTurn&) = delete;
    explicit operator bool() const { return is_mine_; }

private:
    using Clock = std::chrono::steady_clock;
    static inline std::mutex mutex_; // guards the next two
    static inline const LibraryTurn* current_ = nullptr;
    static inline Clock::time_point since_;
    static inline std::condition_variable end_;
    bool is_mine_ = false;
};

// How many disks of a machine are open, by whatever jobs: it may be moved once that is none.
static int count_disks(const DiskPlace& place, int change) {
    static std::mutex mutex; // guards the list
    static std::map<std::string, int> machines;
    std::lock_guard guard(mutex);
    // Gives the count after the change; a new machine starts at 0. Two jobs that open a disk each
    // get 1 and 2, and on closing 1 and 0: the 1 on opening marks the first, the 0 on closing the
    // last.
    return machines[place.host + " " + place.vmxspec] += change;
}

void CleanUpDisks(DiskPlace server) {
    static std::mutex mutex; // guards the list
    static std::set<std::string> clean;
    auto is_clean = [&] {
        std::lock_guard guard(mutex);
        return clean.count(server.host) != 0;
    };
    if (!vddk || is_clean()) return;
    const LibraryTurn turn(server.job);
    // Asked again, because another job may have done the cleanup while this one waited for its
    // turn.
    if (!turn || is_clean()) return;
    const VixDiskLibConnectParams parameters = connect_parameters(server);
    uint32_t cleaned = 0, remaining = 0;
    const VixError error = vddk->Cleanup(&parameters, &cleaned, &remaining);
    PLUGIN_LOG(error ? PL_ERROR : PL_DEBUG, "VixDiskLib_Cleanup %s: error %d, %d cleaned, %d remaining.",
               server.host.c_str(), static_cast<int>(error), static_cast<int>(cleaned), static_cast<int>(remaining));
    std::lock_guard guard(mutex);
    clean.insert(server.host);
}

// --- Opening and closing ------------------------------------------------------------------------------------------------------

bool CVddkWrapper::fail(const char* step, VixError error) {
    char* text = vddk ? vddk->GetErrorText(error, nullptr) : nullptr;
    error_ = std::string("Error: [") + step + "] " + (text ? text : "the disk library isn't there, or doesn't start");
    if (text) vddk->FreeErrorText(text);
    PLUGIN_LOG(PL_ERROR, "VDDKLog:%s", error_.c_str());
    return false;
}

bool CVddkWrapper::open(const DiskPlace& place, uint32_t flags) {
    // Before the turn is taken, since close() takes one itself and a turn can't be nested.
    close();
    information_.clear();
    error_.clear();
    capacity_ = 0;
    if (!vddk) return fail("VixDiskLib_InitEx", 0);
    std::optional<LibraryTurn> turn(std::in_place, place.job);
    if (!*turn) {
        error_ = "The job has ended before its disk could be opened.";
        return false;
    }
    // From here on close() has something to undo, if only the count below. The returns above leave
    // it unset, so close() then does nothing.
    is_begun_ = true;
    place_ = place;
    const std::string modes = transport_modes();
    // Built from the member and not from the argument, as the pointers are used again by EndAccess
    // in close().
    parameters_ = connect_parameters(place_);

    const bool is_first = count_disks(place_, 1) == 1;
    is_prepared_ = is_first && !place_.vmxspec.empty() && vddk->PrepareForAccess(&parameters_, IDENTITY) == 0;
    const char* step = "VixDiskLib_ConnectEx";
    VixError error = vddk->ConnectEx(&parameters_, flags == VIXDISKLIB_FLAG_OPEN_READ_ONLY,
                                     place_.snapshot_reference.c_str(), modes.c_str(), &connection_);
    if (error == 0) {
        step = "VixDiskLib_Open";
        error = vddk->Open(connection_, place_.disk_path.c_str(), flags, &disk_);
    }
    // Given back before GetInfo, and above all before the close() below: that would otherwise wait
    // ten minutes for this very turn.
    turn.reset();
    VixDiskLibInfo* info = nullptr;
    if (error == 0) {
        step = "VixDiskLib_GetInfo";
        error = vddk->GetInfo(disk_, &info);
    }
    if (error) {
        // close() clears the error and may set one of its own, so the cause of the failed opening
        // is kept aside and put back.
        std::string reason = (fail(step, error), error_);
        close();
        error_ = reason;
        return false;
    }
    // The library counts sectors: 2097152 of them make 1073741824 bytes, 1 GiB.
    capacity_ = static_cast<long long>(info->capacity) * VIXDISKLIB_SECTOR_SIZE;
    vddk->FreeInfo(info);
    information_ =
        "Disk \"" + place_.disk_path + "\" is open using transport mode \"" + vddk->GetTransportMode(disk_) + "\".";
    return true;
}

bool CVddkWrapper::close() {
    information_.clear();
    error_.clear();
    bool is_sound = true;
    // A failed step is noted but doesn't stop the others, so that handles, connection and count
    // are released in any case.
    auto check = [&](const char* step, VixError error) {
        if (error) is_sound = fail(step, error);
    };
    if (!is_begun_) return true;
    // Data has to be flushed while the handle is still open; this needs no turn.
    if (is_written_ && vddk->Flush) check("VixDiskLib_Flush", vddk->Flush(disk_));
    // Takes no job, so even a stopped one waits here: its disk must be closed all the same.
    const LibraryTurn turn;
    if (disk_) check("VixDiskLib_Close", vddk->Close(disk_));
    if (connection_) check("VixDiskLib_Disconnect", vddk->Disconnect(connection_));
    const bool is_last = count_disks(place_, -1) == 0;
    if (is_last && !place_.vmxspec.empty()) { // also when a client that died had prepared it
        // Done by whoever closes last, which needn't be the one that prepared. Its error counts
        // only if this object did prepare, since otherwise there may have been nothing to end.
        const VixError error = vddk->EndAccess(&parameters_, IDENTITY);
        if (is_prepared_) check("VixDiskLib_EndAccess", error);
    }
    disk_ = nullptr;
    connection_ = nullptr;
    is_begun_ = is_prepared_ = is_written_ = false;
    // Only after EndAccess, whose parameters point into it.
    place_ = DiskPlace();
    return is_sound;
}

bool CVddkWrapper::GetLogInfo(std::string& information, std::string& error) const {
    information = information_;
    error = error_;
    return !information.empty() || !error.empty();
}

// --- Data -------------------------------------------------------------------------------------------------------------------------

void CVddkWrapper::set_extent(const ChangeSector& extent) {
    // Bytes become sectors, rounded down: start 1048576 and length 1000 give sector 2048 and 1
    // sector.
    current_ = extent.start / VIXDISKLIB_SECTOR_SIZE;
    remaining_ = extent.length / VIXDISKLIB_SECTOR_SIZE;
}

int CVddkWrapper::BeginToReadVMDK(char* buffer, int length) {
    if (!buffer || length <= 0 || !disk_) return 0;
    while (remaining_ > 0) {
        // With a buffer of 65536 bytes and 200 sectors remaining, the calls read 128 and then 72
        // sectors and return 65536 and 36864, if neither piece is all zeros.
        long long sectors = std::min<long long>(length / VIXDISKLIB_SECTOR_SIZE, remaining_);
        // A buffer smaller than a sector would make no progress and loop without end.
        if (sectors == 0) return 0;
        VixError error = vddk->Read(disk_, static_cast<uint64_t>(current_), static_cast<uint64_t>(sectors),
                                    reinterpret_cast<uint8_t*>(buffer));
        if (error) {
            fail("VixDiskLib_Read", error);
            return -1;
        }
        const ChangeSector piece{current_ * VIXDISKLIB_SECTOR_SIZE, sectors * VIXDISKLIB_SECTOR_SIZE};
        current_ += sectors;
        remaining_ -= sectors;
        if (skips_zeros) {
            // Reads on into the same buffer instead of returning, so that 0 keeps meaning the end
            // of the stretch. The skipped piece leaves a gap, and the next one with data starts a
            // new chunk.
            if (is_buf_zero(buffer, static_cast<size_t>(piece.length))) continue;
            bool joins =
                !non_zero_chunks.empty() && non_zero_chunks.back().start + non_zero_chunks.back().length == piece.start;
            if (joins)
                non_zero_chunks.back().length += piece.length;
            else
                non_zero_chunks.push_back(piece);
        }
        return static_cast<int>(piece.length);
    }
    return 0;
}

int CVddkWrapper::BeginToWriteVMDK(const char* buffer, int length) {
    if (!buffer || length <= 0 || !disk_) return 0;
    long long sectors = std::min<long long>(length / VIXDISKLIB_SECTOR_SIZE, remaining_);
    if (sectors == 0) return 0;
    // Set before the attempt, so that close() flushes even after a write that failed.
    is_written_ = true;
    VixError error = vddk->Write(disk_, static_cast<uint64_t>(current_), static_cast<uint64_t>(sectors),
                                 reinterpret_cast<const uint8_t*>(buffer));
    if (error) {
        fail("VixDiskLib_Write", error);
        return -1;
    }
    // Moves on only after success; after -1 the position still names the piece that failed.
    current_ += sectors;
    remaining_ -= sectors;
    return static_cast<int>(sectors * VIXDISKLIB_SECTOR_SIZE);
}
