// Gathers small files by their folders and makes them on threads beside the record loop.
#include "filed/restore/small_files.h"

#include <algorithm>
#include <cstring>
#include <system_error>
#include <utility>

#include <fcntl.h>
#include <unistd.h>
#include <zlib.h>

#include "filed/acl.h"
#include "filed/progress.h"
#include "findlib/create_file.h"
#include "lib/job/attr.h"
#include "lib/text/codec.h"

static constexpr int THREADS = 4;
static constexpr off_t LARGEST_FILE = 128 * 1024;
// Of all its records: data that can't be compressed grow a little, and few attributes are long.
static constexpr uint32_t MOST_BYTES = LARGEST_FILE + 1024;
static constexpr size_t BATCH_FILES = 100;
static constexpr size_t BATCH_BYTES = 256 * 1024;

// Each thread finishes the batch it has in work before it sees `over_`. Only after the joins may
// `made_` be read without the lock and `makers_` be cleared, since the threads use both. What was
// made is still counted; waiting batches go with their makers, and their destructors close the
// folders.
void SmallFiles::stop() {
    {
        std::lock_guard lock(mutex_);
        over_ = true;
        for (Maker& maker : makers_) maker.more.notify_one();
    }
    for (std::thread& thread : threads_) thread.join();
    threads_.clear();
    filling_.reset();
    for (const BatchPtr& batch : std::exchange(made_, {})) take_results(*batch);
    makers_.clear();
}

bool SmallFiles::start() {
    if (!threads_.empty()) return true;
    try {
        for (int i = 1; i <= THREADS; i++) { // the record loop's names have 0
            // The thread keeps this reference, which holds because a deque doesn't move its
            // elements when it grows at the end.
            Maker& maker = makers_.emplace_back(jcr_, i);
            threads_.emplace_back([this, &maker] { work(maker); });
        }
    } catch (const std::system_error&) {
        // This maker got no thread. Left in the list, it could be given batches by hand_over, and
        // collect would wait for them for ever.
        makers_.pop_back(); // fewer will do
    }
    return !threads_.empty();
}

// --- The current file -----------------------------------------------------------------------------------------------

static bool is_plain_data(int32_t stream) {
    return stream == STREAM_FILE_DATA || stream == STREAM_SPARSE_DATA || stream == STREAM_GZIP_DATA ||
           stream == STREAM_SPARSE_GZIP_DATA;
}

// Whether nothing but a file, its data and its attributes is to be expected.
static bool is_plain(FD_JCR* jcr, const ATTR* attr) {
    // The size limit, 131072 bytes included, also lets read_data work with a buffer of that
    // length, and the test for negative sizes lets it cast the size to size_t.
    const bool is_small = (attr->type == FT_REG || attr->type == FT_REGE) && attr->statp.st_nlink == 1 &&
                          attr->statp.st_size >= 0 && attr->statp.st_size <= LARGEST_FILE;
    const bool has_plain_data = is_plain_data(attr->data_stream);
    const bool has_rule = jcr->replace == 'w' || jcr->replace == 'o' || jcr->replace == 'n';
    return is_small && has_plain_data && !has_rule && !jcr->plugin && !jcr->where_bregexp && !jcr->crypto.pki_sign &&
           attr->uid == 0;
}

bool SmallFiles::keep(const ATTR* attr, const RecordHead& head, const char* record) {
    if (!is_plain(jcr_, attr)) return false;
    const std::string_view name = attr->ofname;
    const size_t slash = name.rfind('/');
    if (slash == name.npos || slash + 1 == name.size()) return false;
    const std::string_view folder = name.substr(0, slash);
    const bool is_full = filling_ && (filling_->files.size() >= BATCH_FILES || filling_->bytes.size() >= BATCH_BYTES);
    // hand_over leaves `filling_` null, so the next line opens a batch for this folder. If that
    // fails, nothing of the file was kept and it stays with the record loop.
    if (is_full || (filling_ && filling_->folder_name != folder)) hand_over();
    if (!filling_ && !open_batch(attr, folder)) return false;

    std::string& bytes = filling_->bytes;
    const size_t begin = bytes.size();
    bytes.append(attr->ofname, name.size() + 1);
    names_.insert(std::hash<std::string_view>()(name));
    // Offsets and not pointers, because the bytes may move as they grow. For "/a/bc" at offset 0
    // the slash is at 2, the entry at 3 and the next data at 6, after the NUL. The count starts at
    // 0, and add_record raises it for the attributes.
    filling_->files.push_back({attr->statp, begin, begin + slash + 1, filling_->records.size(), 0, false});
    keeping_ = true;
    add_record(*filling_, head, record);
    return true;
}

// A folder that has to be made first is made with its first file, by the record loop.
bool SmallFiles::open_batch(const ATTR* attr, std::string_view name) {
    const int folder = find_folder_above(jcr_, attr);
    if (folder < 0 || !start()) return false;
    // The batch closes its descriptor in leave_folder, so it needs one of its own.
    const int own = fcntl(folder, F_DUPFD_CLOEXEC, 0);
    if (own < 0) return false;
    // This comes before the batch can reach a thread, so that the disk is known before these files
    // are written to it.
    disks_.add(jcr_, own);
    if (empty_.empty()) {
        filling_ = std::make_unique<Batch>();
        filling_->bytes.reserve(BATCH_BYTES + LARGEST_FILE + 1000); // at once: only what is used takes memory
    } else {
        filling_ = std::move(empty_.back());
        empty_.pop_back();
    }
    filling_->folder = own;
    filling_->passes_list = passes_list_on(jcr_);
    filling_->folder_name = name;
    return true;
}

// Where many couldn't be set, the others are likely to fail as well, and each such file would be made twice.
static bool is_attribute(const FD_JCR* jcr, int32_t stream) {
    constexpr uint32_t MANY = 100;
    return (stream == STREAM_ACL_SOLARIS_POSIX || stream == STREAM_XATTR_SOLARIS) &&
           jcr->acl_data->nr_errors + jcr->xattr_data->nr_errors < MANY;
}

void SmallFiles::add_record(Batch& batch, const RecordHead& head, const char* data) {
    // The size is read before the data are appended, which makes it the place where they begin.
    // Only the last file can grow, so the records of one file stand side by side, and a first
    // index and a count describe them.
    batch.records.push_back({head, batch.bytes.size()});
    batch.bytes.append(data, head.size);
    batch.files.back().count++;
}

bool SmallFiles::add(const RecordHead& head, const char* data) {
    const int32_t stream = head.stream & STREAMMASK_TYPE;
    // All bytes of the current file so far, with its name and attributes. At 132000 taken, 96 more
    // reach the limit of 132096 and are accepted, 97 are not. A refused record leaves the batch as
    // it was, so take_back can still return the earlier ones.
    const size_t taken = filling_->bytes.size() - filling_->files.back().name;
    if (!(is_plain_data(stream) || is_attribute(jcr_, stream)) || taken + head.size > MOST_BYTES) return false;
    add_record(*filling_, head, data);
    return true;
}

void SmallFiles::give_back(const Batch& batch, const File& file) {
    for (size_t i = file.records; i < file.records + file.count; i++) {
        const Record& record = batch.records[i];
        returned_.push_back({record.head, batch.bytes.substr(record.begin, record.head.size)});
    }
    names_.erase(std::hash<std::string_view>()(&batch.bytes[file.name]));
}

void SmallFiles::take_back() {
    give_back(*filling_, filling_->files.back());
    // Its records and bytes stay in the batch unused. The next file notes where its own begin, so
    // they don't get mixed up.
    filling_->files.pop_back();
    keeping_ = false;
}

// --- Making them ----------------------------------------------------------------------------------------------------

void SmallFiles::hand_over() {
    std::lock_guard lock(mutex_);
    const std::string& folder = filling_->folder_name;
    // A folder that is in work or waiting with a maker stays with that maker, so no two threads
    // make files in it at once. Otherwise the one with the least to do gets the batch: one waiting
    // and one in work count 2 and lose against 1.
    auto has_folder = [&](const Maker& maker) {
        return (maker.is_busy && maker.folder_name == folder) ||
               std::ranges::any_of(maker.waiting, [&](const BatchPtr& batch) { return batch->folder_name == folder; });
    };
    auto maker = std::ranges::find_if(makers_, has_folder);
    if (maker == makers_.end()) {
        maker = std::ranges::min_element(makers_, {}, [](const Maker& m) { return m.waiting.size() + m.is_busy; });
    }
    maker->waiting.push_back(std::move(filling_));
    maker->more.notify_one();
    // Counted under the same lock as the push. Otherwise a thread could finish the batch first,
    // and collect would subtract it from a count that lacks it.
    under_way_++;
}

// All data of the file: those of a single plain record as they are, else in the buffer. False: that isn't what was saved.
bool SmallFiles::read_data(const Batch& batch, const File& file, std::string& buffer, std::string_view& data) {
    constexpr uint32_t POSITION_SIZE = 8;
    const auto size = static_cast<size_t>(file.saved.st_size);
    data = {};
    for (size_t i = file.records + 1; i < file.records + file.count; i++) {
        const Record& record = batch.records[i];
        const int32_t stream = record.head.stream & STREAMMASK_TYPE;
        if (!is_plain_data(stream)) continue;
        std::string_view part(&batch.bytes[record.begin], record.head.size);
        if (stream == STREAM_SPARSE_DATA || stream == STREAM_SPARSE_GZIP_DATA) {
            if (part.size() < POSITION_SIZE) return false;
            auto* position = reinterpret_cast<uint8_t*>(const_cast<char*>(part.data()));
            // A block must start where the last one ended. With 65536 bytes so far, position 65536
            // fits; 98304 means a hole, and the file goes back to the record loop.
            if (unserial_uint64(&position) != data.size()) return false;
            part.remove_prefix(POSITION_SIZE);
        }
        const bool is_plain = stream == STREAM_FILE_DATA || stream == STREAM_SPARSE_DATA;
        if (is_plain && part.size() == size && data.empty()) {
            data = part;
            continue;
        }
        // The length is the same each time, so what earlier records have put in stays. The room
        // left is the saved size less what has come: for 100000 and 65536 it is 34464.
        buffer.resize(LARGEST_FILE);
        auto length = static_cast<int>(size - data.size());
        if (!is_plain) {
            if (Zinflate(part.data(), static_cast<int>(part.size()), &buffer[data.size()], length) != Z_STREAM_END)
                return false;
        } else {
            if (part.size() > size - data.size()) return false;
            length = static_cast<int>(part.copy(&buffer[data.size()], part.size()));
        }
        data = {buffer.data(), data.size() + static_cast<size_t>(length)};
    }
    return data.size() == size;
}

// `buffer` is the thread's.
bool SmallFiles::make(const Batch& batch, const File& file, OwnName& own, std::string& buffer) {
    std::string_view data;
    if (!read_data(batch, file, buffer, data)) return false;
    bool may_inherit = batch.passes_list;
    std::vector<FileAttribute> attributes;
    for (size_t i = file.records + 1; i < file.records + file.count; i++) {
        const Record& record = batch.records[i];
        const int32_t stream = record.head.stream & STREAMMASK_TYPE;
        if (is_plain_data(stream)) continue;
        const std::string_view content(&batch.bytes[record.begin], record.head.size);
        const bool is_list = stream == STREAM_ACL_SOLARIS_POSIX;
        may_inherit = may_inherit || is_list; // it may say that the file has none
        const bool is_usual = is_list ? add_acl(content, attributes) : add_xattr(content, attributes);
        if (!is_usual) return false;
    }
    return create_whole_file({batch.folder, &batch.bytes[file.entry]}, own, may_inherit, file.saved, data, attributes);
}

void SmallFiles::work(Maker& maker) {
    std::string buffer;
    std::unique_lock lock(mutex_);
    for (;;) {
        maker.more.wait(lock, [&] { return over_ || !maker.waiting.empty(); });
        if (over_) return;
        BatchPtr batch = std::move(maker.waiting.front());
        maker.waiting.pop_front();
        // Set under the lock that took the batch out of the queue. From then on only these two
        // tell hand_over that the folder is in use.
        maker.folder_name = batch->folder_name;
        maker.is_busy = true;
        lock.unlock();
        // Done without the lock, as this is the long part. The batch belongs to this thread alone
        // until it is in `made_`.
        for (File& file : batch->files) file.is_made = make(*batch, file, maker.own_name, buffer);
        lock.lock();
        maker.is_busy = false;
        made_.push_back(std::move(batch));
        done_.notify_one();
    }
}

void SmallFiles::collect(size_t most) {
    for (;;) {
        std::vector<BatchPtr> made;
        {
            std::unique_lock lock(mutex_);
            // With 18 under way and a limit of 16, it takes one batch, waits for the next at 17,
            // and returns at 16 once `made_` is empty. Results are taken without the lock, because
            // `names_`, `returned_` and `empty_` aren't used by the threads.
            done_.wait(lock, [&] { return !made_.empty() || under_way_ <= most; });
            made.swap(made_);
            under_way_ -= made.size();
        }
        if (made.empty()) return;
        for (BatchPtr& batch : made) {
            take_results(*batch);
            empty_.push_back(std::move(batch));
        }
    }
}

void SmallFiles::take_results(Batch& batch) {
    batch.leave_folder();
    for (const File& file : batch.files) {
        if (!file.is_made) {
            give_back(batch, file);
            continue;
        }
        names_.erase(std::hash<std::string_view>()(&batch.bytes[file.name]));
        ++jcr_->JobFiles;
        ++jcr_->num_files_examined;
        jcr_->JobBytes += static_cast<uint64>(file.saved.st_size);
        for (size_t i = file.records + 1; i < file.records + file.count; i++) {
            const RecordHead& head = batch.records[i].head;
            // This is the size as received, while JobBytes has the size of the file: 100000 bytes
            // that came as 30000 compressed add 100000 there and 30000 here.
            if (is_plain_data(head.stream & STREAMMASK_TYPE)) jcr_->ReadBytes += head.size;
        }
    }
    report_progress(jcr_);
    disks_.begin_to_store(jcr_->JobBytes);
    batch.files.clear();
    batch.records.clear();
    batch.bytes.clear();
}

// Call it only between two files: afterwards `filling_` is null, and add and take_back use it.
void SmallFiles::finish() {
    if (filling_) hand_over();
    collect(0);
}

// Kept names have no slash at their end, so "/a/b/" is looked up as "/a/b". The set holds hashes,
// so an unrelated name may at times cause a needless wait.
void SmallFiles::finish_before(std::string_view name) {
    while (name.ends_with('/')) name.remove_suffix(1);
    if (names_.contains(std::hash<std::string_view>()(name))) finish();
}
