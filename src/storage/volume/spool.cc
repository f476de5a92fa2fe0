// Data spooling: the job's full blocks go to a file on a local disk, and from there to the volume in one stretch, for
// which the job has the device to itself. Where a volume ends meanwhile is block_io.cc's business, as without a spool.
//
// A spool disk that is full costs no job its data: what is spooled goes to the volume, and if there is still no room,
// the rest of the job goes there directly.
#include "storage/volume/spool.h"

#include <fcntl.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <condition_variable>
#include <cstring>
#include <ctime>
#include <mutex>
#include <thread>

#include "lib/text/numbers.h"
#include "storage/daemon/catalog_requests.h"
#include "storage/device/device_events.h"

// --- Counters -------------------------------------------------------------------------------------------------------

SpoolCounters data_spools;
SpoolCounters attribute_spools;

void SpoolCounters::begin_job() {
    MutexGuard guard(mutex_);
    active_jobs_++;
}

void SpoolCounters::end_job() {
    MutexGuard guard(mutex_);
    active_jobs_--;
    total_jobs_++;
}

void SpoolCounters::add(int64 bytes) {
    MutexGuard guard(mutex_);
    bytes_ += bytes;
    max_bytes_ = std::max(max_bytes_, bytes_);
}

std::string SpoolCounters::report(const char* kind, const char* most) const {
    MutexGuard guard(mutex_);
    if (active_jobs_ == 0 && max_bytes_ == 0) return "";
    POOL_MEM line(PM_MESSAGE);
    Mmsg(line, "%s spooling: %u active jobs, %s bytes; %u total jobs, %s %s.\n", kind, active_jobs_,
         commas(static_cast<uint64>(bytes_)).text, total_jobs_, commas(static_cast<uint64>(max_bytes_)).text, most);
    return line.c_str();
}

void list_spool_stats(void send(const char* text, int length, void* argument), void* argument) {
    for (const std::string& line :
         {data_spools.report("Data", "max bytes/job"), attribute_spools.report("Attr", "max bytes")}) {
        if (!line.empty()) send(line.c_str(), static_cast<int>(line.size()), argument);
    }
}

// Bytes that came into the job's spool file, or left it.
static void count_bytes(DCR* dcr, int64 bytes) {
    {
        MutexGuard guard(dcr->dev->spool_mutex);
        dcr->job_spool_size += bytes;
        dcr->dev->spool_size += bytes;
    }
    data_spools.add(bytes);
}

// --- The file -------------------------------------------------------------------------------------------------------

// What the configuration and the director may call a device and a job mustn't lead out of the folder, and the daemon
// must find its old files again.
static std::string as_file_name(std::string name) {
    for (char& c : name) {
        if (c == '/' || c == ' ') c = '_';
    }
    return name;
}

static std::string spool_file_name(const DCR* dcr) {
    const char* folder = dcr->device->spool_directory ? dcr->device->spool_directory : me->working_directory;
    const SD_JCR* jcr = dcr->jcr;
    return std::string(folder) + "/" + my_name + ".data." + std::to_string(jcr->JobId.get()) + "." +
           as_file_name(jcr->Job) + "." + as_file_name(dcr->device->hdr.name) + ".spool";
}

static bool close_data_spool_file(DCR* dcr) {
    if (dcr->spool_fd < 0) return true;
    count_bytes(dcr, -static_cast<int64>(dcr->job_spool_size));
    {
        MutexGuard guard(dcr->dev->spool_mutex);
        dcr->dev->num_spoolers--;
    }
    data_spools.end_job();
    close(dcr->spool_fd);
    dcr->spool_fd = -1;
    dcr->spooling = false;
    unlink(spool_file_name(dcr).c_str());
    return true;
}

bool begin_data_spool(DCR* dcr) {
    SD_JCR* jcr = dcr->jcr;
    if (!jcr->spool_data) return true;
    dcr->spool_data = true;
    const std::string name = spool_file_name(dcr);
    unlink(name.c_str());
    dcr->spool_fd = open(name.c_str(), O_CREAT | O_EXCL | O_RDWR | O_CLOEXEC, 0640);
    if (dcr->spool_fd < 0) {
        berrno be;
        Jmsg(jcr, M_FATAL, 0, "Open data spool file %s failed: ERR=%s\n", name.c_str(), be.bstrerror());
        return false;
    }
    jcr->spool_attributes = true;
    dcr->job_spool_size = 0;
    {
        MutexGuard guard(dcr->dev->spool_mutex);
        dcr->dev->num_spoolers++;
    }
    data_spools.begin_job();
    dcr->spooling = true;
    Jmsg(jcr, M_INFO, 0, "Spooling data ...\n");
    return true;
}

bool commit_data_spool(DCR* dcr) {
    const bool ok = !dcr->spooling || despool_data(dcr, true);
    close_data_spool_file(dcr);
    return ok;
}

bool discard_data_spool(DCR* dcr) {
    return close_data_spool_file(dcr);
}

// --- Into the file --------------------------------------------------------------------------------------------------

// Writes the block behind the others and empties it. False: the disk doesn't take it (errno), and nothing of it stays.
static bool append_block(DCR* dcr) {
    DEV_BLOCK* block = dcr->block;
    ser_block_header(block, dcr->dev->do_checksum());
    Spool_Block_Header header{block->FirstIndex, block->LastIndex, block->binbuf};
    iovec parts[] = {{&header, sizeof(header)}, {block->buf, block->binbuf}};
    const auto length = static_cast<ssize_t>(sizeof(header) + block->binbuf);
    const auto end = static_cast<off_t>(dcr->job_spool_size);
    const ssize_t count = pwritev(dcr->spool_fd, parts, 2, end);
    if (count == length) {
        count_bytes(dcr, length);
        block->BlockNumber++;
        empty_block(block);
        return true;
    }
    const int error = count < 0 ? errno : ENOSPC;
    if (ftruncate(dcr->spool_fd, end) != 0) {
        berrno be;
        Jmsg(dcr->jcr, M_ERROR, 0, "Ftruncate spool file failed: ERR=%s\n", be.bstrerror());
    }
    errno = error;
    return false;
}

// Whether the file must be emptied before the block goes there. One job alone may have filled what all may use on the
// device: the others go on until their own share is worth the way to the volume, which takes a quarter more at most.
static bool is_limit_reached(DCR* dcr) {
    const uint64 length = sizeof(Spool_Block_Header) + dcr->block->binbuf;
    DEVICE* dev = dcr->dev;
    MutexGuard guard(dev->spool_mutex);
    if (dcr->job_spool_size == 0) return false;
    const uint64 own = dcr->job_spool_size + length, all = dev->spool_size + length;
    if (dcr->max_job_spool_size > 0 && own >= dcr->max_job_spool_size) return true;
    return dev->max_spool_size > 0 && all >= dev->max_spool_size &&
           own >= dev->max_spool_size / (4 * std::max(dev->num_spoolers, uint32_t{1}));
}

static void say_limit(DCR* dcr) {
    uint64 all;
    {
        MutexGuard guard(dcr->dev->spool_mutex);
        all = dcr->dev->spool_size;
    }
    if (dcr->max_job_spool_size > 0) {
        Jmsg(dcr->jcr, M_INFO, 0, "User specified Job spool size reached: JobSpoolSize=%s MaxJobSpoolSize=%s\n",
             commas(dcr->job_spool_size).text, commas(dcr->max_job_spool_size).text);
    } else {
        Jmsg(dcr->jcr, M_INFO, 0, "User specified Device spool size reached: DevSpoolSize=%s MaxDevSpoolSize=%s\n",
             commas(all).text, commas(dcr->dev->max_spool_size).text);
    }
}

// The disk has no room, or a fault.
static bool go_on_without_room(DCR* dcr) {
    SD_JCR* jcr = dcr->jcr;
    berrno be;
    Jmsg(jcr, M_WARNING, 0, "Error writing to the spool file: ERR=%s. Its data goes to the Volume now.\n",
         be.bstrerror());
    if (dcr->job_spool_size > 0 && !despool_data(dcr, false)) return false;
    if (append_block(dcr)) return true;
    Jmsg(jcr, M_WARNING, 0, "There is still no room to spool. The rest of the data goes straight to the Volume.\n");
    dcr->spooling = false;
    return dcr->write_block_to_device();
}

bool write_block_to_spool_file(DCR* dcr) {
    SD_JCR* jcr = dcr->jcr;
    if (jcr->is_job_canceled()) return false;
    if (is_block_empty(dcr->block)) return true;
    if (is_limit_reached(dcr)) {
        say_limit(dcr);
        if (!despool_data(dcr, false)) return false;
        Jmsg(jcr, M_INFO, 0, "Spooling data again ...\n");
    }
    return append_block(dcr) || go_on_without_room(dcr);
}

// --- Out of the file ------------------------------------------------------------------------------------------------

template<class... A>
static bool fail(SD_JCR* jcr, checked_format<A...> format, A... args) {
    Jmsg(jcr, M_FATAL, 0, format, args...);
    jcr->setJobStatus(JS_FATAL_ERROR);
    return false;
}

// Reads the entries one block ahead of the writer, on a thread of its own if the machine has room for one.
class SpoolReader {
public:
    explicit SpoolReader(DCR* dcr) : fd_(dcr->spool_fd), end_(dcr->job_spool_size) {
        for (DEV_BLOCK*& block : blocks_) {
            block = new_block(dcr->dev);
            block->VolSessionId = dcr->jcr->VolSessionId;
            block->VolSessionTime = dcr->jcr->VolSessionTime;
        }
        posix_fadvise(fd_, 0, 0, POSIX_FADV_SEQUENTIAL);
        try {
            thread_ = std::thread([this] { read_all(); });
        } catch (const std::system_error&) {
            // next() reads each block when it is wanted
        }
    }
    ~SpoolReader() {
        {
            std::lock_guard guard(mutex_);
            is_ended_ = true;
        }
        changed_.notify_all();
        if (thread_.joinable()) thread_.join();
        for (DEV_BLOCK* block : blocks_) free_block(block);
    }
    SpoolReader(const SpoolReader&) = delete;
    SpoolReader& operator=(const SpoolReader&) = delete;

    // The next block, the caller's until the next call; null at the end of the file, or after an error.
    DEV_BLOCK* next() {
        if (!thread_.joinable()) return position_ < end_ && read_block(blocks_[0]) ? blocks_[0] : nullptr;
        std::unique_lock lock(mutex_);
        taken_++;
        changed_.notify_all();
        changed_.wait(lock, [this] { return read_ > taken_ || is_ended_; });
        return read_ > taken_ ? blocks_[taken_ % 2] : nullptr;
    }
    // After the end. Empty: all was read.
    const std::string& error() const { return error_; }

private:
    void read_all() {
        while (position_ < end_ && read_block(blocks_[read_ % 2])) {
            std::unique_lock lock(mutex_);
            read_++;
            changed_.notify_all();
            changed_.wait(lock, [this] { return read_ < taken_ + 2 || is_ended_; });
            if (is_ended_) return;
        }
        std::lock_guard guard(mutex_);
        is_ended_ = true;
        changed_.notify_all();
    }

    bool read_block(DEV_BLOCK* block) {
        Spool_Block_Header header;
        if (!read_bytes(&header, sizeof(header))) return false;
        if (header.len > block->buf_len || header.len < BLKHDR2_LENGTH) {
            error_ = "Spool block too big. Max " + std::to_string(block->buf_len) + " bytes, got " +
                     std::to_string(header.len) + "\n";
            return false;
        }
        if (!read_bytes(block->buf, header.len)) return false;
        block->binbuf = header.len;
        block->bufp = block->buf + header.len;
        block->FirstIndex = header.FirstIndex;
        block->LastIndex = header.LastIndex;
        block->BlockNumber = number_in_header(block->buf, 8);
        block->has_header = true;
        return true;
    }

    bool read_bytes(void* place, uint32_t length) {
        const ssize_t count = pread(fd_, place, length, static_cast<off_t>(position_));
        position_ += length;
        if (count == static_cast<ssize_t>(length)) return true;
        berrno be;
        error_ = "Spool read error. Wanted " + std::to_string(length) + " bytes, got " + std::to_string(count) +
                 ". ERR=" + (count < 0 ? be.bstrerror() : "end of file") + "\n";
        return false;
    }

    const int fd_;
    const uint64 end_;
    DEV_BLOCK* blocks_[2];
    uint64 position_ = 0; // of the next entry; the thread's until it has ended, as the next
    std::string error_;
    std::mutex mutex_; // guards the rest
    std::condition_variable changed_;
    int64 read_ = 0;   // blocks that lie ready, or have done so
    int64 taken_ = -1; // number of the one that the caller has
    bool is_ended_ = false;
    std::thread thread_;
};

// The caller has the device blocked. The catalog learns of each stretch by itself: others may write to the volume before
// the next one.
static bool copy_to_volume(DCR* dcr) {
    SD_JCR* jcr = dcr->jcr;
    DEV_BLOCK* own = dcr->block; // its records come later
    set_new_file_parameters(dcr);
    bool ok = true;
    {
        SpoolReader reader(dcr);
        while (ok && (dcr->block = reader.next())) {
            ok = !jcr->is_job_canceled() && dcr->write_block_to_device();
        }
        dcr->block = own;
        if (ok && !reader.error().empty()) ok = fail(jcr, "%s", reader.error().c_str());
    }
    if (!ok && !jcr->is_job_canceled()) {
        fail(jcr, "Fatal append error on device %s: ERR=%s\n", dcr->dev->print_name(), dcr->dev->bstrerror());
    }
    if (!dir_create_jobmedia_record(dcr) && !jcr->is_job_canceled()) {
        ok = fail(jcr, "Could not create JobMedia record for Volume=\"%s\" Job=%s\n", dcr->getVolCatName(), jcr->Job);
    }
    set_new_file_parameters(dcr);
    return ok;
}

static void report_despooling(SD_JCR* jcr, uint64 bytes, utime_t start) {
    const utime_t seconds = std::max<utime_t>(time(nullptr) - start, 1);
    char rate[EDIT_BUFFER_SIZE];
    Jmsg(jcr, M_INFO, 0, "Despooling elapsed time = %02d:%02d:%02d, Transfer rate = %s Bytes/second\n",
         static_cast<int>(seconds / 3600), static_cast<int>(seconds % 3600 / 60), static_cast<int>(seconds % 60),
         edit_uint64_with_suffix(bytes / static_cast<uint64>(seconds), rate));
}

bool despool_data(DCR* dcr, bool commit) {
    SD_JCR* jcr = dcr->jcr;
    DEVICE* dev = dcr->dev;
    const uint64 bytes = dcr->job_spool_size;
    jcr->sendJobStatus(JS_DATA_DESPOOLING);
    dcr->spooling = false;
    dcr->despool_wait = true;
    const bool is_blocked = dev->block_for_job(jcr, BST_DESPOOLING);
    dcr->despool_wait = false;
    if (!is_blocked) return false; // cancelled

    if (commit) { // until now others could change the volume
        Jmsg(jcr, M_INFO, 0, "Committing spooled data to Volume \"%s\". Despooling %s bytes ...\n", dcr->VolumeName,
             commas(bytes).text);
    } else {
        Jmsg(jcr, M_INFO, 0, "Writing spooled data to Volume. Despooling %s bytes ...\n", commas(bytes).text);
    }
    dcr->despooling = true;
    const utime_t start = time(nullptr);
    const bool ok = copy_to_volume(dcr);
    dcr->despooling = false;
    if (!commit) {
        dev->lock();
        end_block(dev);
        dev->unlock();
    }
    if (!ok) return false;
    report_despooling(jcr, bytes, start);
    if (ftruncate(dcr->spool_fd, 0) != 0) {
        berrno be;
        Jmsg(jcr, M_ERROR, 0, "Ftruncate spool file failed: ERR=%s\n", be.bstrerror());
    }
    count_bytes(dcr, -static_cast<int64>(bytes));
    dcr->spooling = true;
    jcr->sendJobStatus(JS_RUNNING);
    return true;
}
