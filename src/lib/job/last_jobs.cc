// Summaries of the last finished jobs, and the state file that carries them over a restart of the daemon.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <ctime>

#include "lib/core/memory.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/process/process.h"

// Keeps a bounded list of summaries of finished jobs in memory and saves it to a state file.
// remember_last_job copies a finished job into the list; write_state_file stores a header and the
// list, and read_state_file loads them again, deleting a file it can't use. Both ways into the
// list end in keep_summary, which drops the oldest entry beyond max_last_jobs. last_jobs_mutex
// guards the list, while state_mutex lets one writer at a time replace the file.
dlist* last_jobs = nullptr;
// Raised by remember_last_job only; summaries loaded from the state file don't count.
std::atomic<int32_t> num_jobs_run{0};

namespace {

constexpr uint32_t MAX_STORED_JOBS = 40; // a file with more is damaged
constexpr char STATE_FILE_ID[] = "Dozuze State\n";

pthread_mutex_t last_jobs_mutex = PTHREAD_MUTEX_INITIALIZER;
pthread_mutex_t state_mutex = PTHREAD_MUTEX_INITIALIZER; // one writer of the state file; taken before last_jobs_mutex

// Written to the file as it lies in memory, padding and byte order included, so changing a field
// changes the file format.
struct StateFileHeader {
    char id[14];
    int32_t version;
    uint64 last_jobs_addr;
    uint64 end_of_last_jobs_list;
    uint64 reserved[19];
};
// The list follows the header directly; the second writing of the header must not reach into it.
static_assert(sizeof(StateFileHeader) == STATE_FILE_LIST_OFFSET);
// 13 characters and the NUL fill the 14 bytes, so memcpy in write_state copies a complete string.
static_assert(sizeof(STATE_FILE_ID) == sizeof(StateFileHeader::id));

// Takes a tracked record; called with last_jobs_mutex held.
void keep_summary(s_last_job* summary) {
    // Also covers a call before init_last_jobs_list or after term_last_jobs_list.
    if (!last_jobs) last_jobs = new dlist(&s_last_job::link);
    last_jobs->append(summary);
    // Each call adds one entry, so removing one is enough to hold the limit. New entries go to the
    // end, which makes the first the oldest.
    if (last_jobs->size() > max_last_jobs) {
        auto* oldest = static_cast<s_last_job*>(last_jobs->first());
        last_jobs->remove(oldest);
        bfree(oldest);
    }
}

s_last_job* new_summary() {
    // Zeroed memory, so fields that aren't set have a defined value when the record is written
    // out. It must be released with bfree, as keep_summary does.
    return static_cast<s_last_job*>(bcalloc(1, sizeof(s_last_job)));
}

// Fills a record byte by byte from the file, so T must be a plain type. A short read, such as at
// the end of the file, counts as failure.
template<class T>
bool read_whole(int fd, T& record) {
    return read(fd, &record, sizeof(T)) == static_cast<ssize_t>(sizeof(T));
}

template<class T>
bool write_whole(int fd, const T& record) {
    return write(fd, &record, sizeof(T)) == static_cast<ssize_t>(sizeof(T));
}

void state_file_name(POOL_MEM& path, const char* folder, const char* name, int port) {
    // The port keeps daemons of one name apart: "/var/lib/demo", "demo" and 9000 give
    // "/var/lib/demo/demo.9000.state".
    Mmsg(path, "%s/%s.%d.state", folder, name, port);
}

} // namespace

// For callers that walk last_jobs themselves. While holding it they must not call functions such
// as remember_last_job or write_last_jobs_list, which take the same mutex.
void lock_last_jobs_list() {
    lmgr_p(&last_jobs_mutex);
}
void unlock_last_jobs_list() {
    lmgr_v(&last_jobs_mutex);
}

void init_last_jobs_list() {
    create_job_registry();
    MutexGuard guard(last_jobs_mutex);
    if (!last_jobs) last_jobs = new dlist(&s_last_job::link);
}

void term_last_jobs_list() {
    discard_job_registry();
    MutexGuard guard(last_jobs_mutex);
    delete last_jobs; // with its summaries
    // The null tells write_last_jobs_list that there is no list, and lets keep_summary start a new
    // one.
    last_jobs = nullptr;
}

void remember_last_job(JCR* jcr) {
    // Id 0 is no real entry in the list; read_last_jobs_list skips it as well.
    if (jcr->JobId == 0) return;
    switch (jcr->getJobType()) {
    case JT_BACKUP:
    case JT_ADMIN:
    case JT_RESTORE:
    case JT_VERIFY:
    case JT_COPY:
    case JT_MIGRATE: break;
    default: return;
    }
    // Filled before the lock is taken, so the mutex is held just for the counting and the append.
    // keep_summary then owns the record.
    s_last_job* summary = new_summary();
    summary->Errors = static_cast<int32_t>(jcr->JobErrors);
    summary->JobType = jcr->getJobType();
    summary->JobStatus = jcr->getJobStatus();
    summary->JobLevel = jcr->getJobLevel();
    summary->JobId = jcr->JobId;
    summary->VolSessionId = jcr->VolSessionId;
    summary->VolSessionTime = jcr->VolSessionTime;
    summary->JobFiles = jcr->JobFiles;
    summary->JobBytes = jcr->JobBytes;
    summary->start_time = jcr->start_time;
    // The moment of this call, not a time taken from the job record.
    summary->end_time = time(nullptr);
    bstrncpy(summary->Job, jcr->Job);
    MutexGuard guard(last_jobs_mutex);
    num_jobs_run++;
    keep_summary(summary);
}

// --- Reading --------------------------------------------------------------------------------------------------------

bool read_last_jobs_list(int fd, uint64 offset) {
    DMSG(100, "read_last_jobs seek to %d\n", static_cast<int>(offset));
    uint32_t num_items;
    if (offset == 0 || lseek(fd, static_cast<off_t>(offset), SEEK_SET) < 0 || !read_whole(fd, num_items)) return false;
    DMSG(100, "Read num_items=%d\n", num_items);
    // Refuses an implausible count before anything is allocated.
    if (num_items > MAX_STORED_JOBS) return false;
    MutexGuard guard(last_jobs_mutex);
    // The file holds the oldest job first, so appending in file order keeps the ages in order. If
    // a later entry can't be read, those before it stay in the list although the result is false.
    for (uint32_t i = 0; i < num_items; i++) {
        s_last_job stored;
        if (!read_whole(fd, stored)) {
            berrno be;
            PMSG(0, "Read job entry. ERR=%s\n", be.bstrerror());
            return false;
        }
        if (stored.JobId == 0) continue;
        s_last_job* summary = new_summary();
        *summary = stored;
        // The stored link belongs to the list of the process that wrote the file and means nothing
        // here, so it is cleared before the append.
        summary->link = {};
        // The file may hold a name without an end; later string calls need the NUL.
        summary->Job[sizeof(summary->Job) - 1] = 0;
        keep_summary(summary);
    }
    return true;
}

namespace {

bool read_state(int fd) {
    StateFileHeader header;
    if (ssize_t count = read(fd, &header, sizeof(header)); count != static_cast<ssize_t>(sizeof(header))) {
        berrno be;
        DMSG(8, "Could not read state file. sfd=%d stat=%d size=%d: ERR=%s\n", fd, static_cast<int>(count),
             static_cast<int>(sizeof(header)), be.bstrerror());
        return false;
    }
    if (header.version != STATE_FILE_VERSION) {
        DMSG(8, "Bad hdr version. Wanted %d got %d\n", STATE_FILE_VERSION, header.version);
        return false;
    }
    // Ends the id before strcmp, which would otherwise run past the array if the file's bytes hold
    // no NUL.
    header.id[sizeof(header.id) - 1] = 0;
    if (strcmp(header.id, STATE_FILE_ID) != 0) {
        DMSG(0, "State file header id invalid.\n");
        return false;
    }
    return read_last_jobs_list(fd, header.last_jobs_addr);
}

} // namespace

void read_state_file(const char* folder, const char* name, int port) {
    POOL_MEM path(PM_FNAME);
    state_file_name(path, folder, name, port);
    bool good = false;
    int fd = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (fd < 0) {
        berrno be;
        DMSG(8, "Could not open state file. sfd=%d size=%d: ERR=%s\n", fd, static_cast<int>(sizeof(StateFileHeader)),
             be.bstrerror());
    } else {
        good = read_state(fd);
        close(fd);
    }
    // Also reached when the file couldn't be opened; if there is none, unlink merely fails. An
    // unusable file isn't tried again at the next start.
    if (!good) unlink(path.c_str());
}

// --- Writing --------------------------------------------------------------------------------------------------------

uint64 write_last_jobs_list(int fd, uint64 offset) {
    DMSG(100, "write_last_jobs seek to %d\n", static_cast<int>(offset));
    if (lseek(fd, static_cast<off_t>(offset), SEEK_SET) < 0) return 0;
    // Held during the whole writing, so the count written first matches the entries behind it.
    MutexGuard guard(last_jobs_mutex);
    if (last_jobs) {
        if (!write_whole(fd, static_cast<uint32_t>(last_jobs->size()))) {
            berrno be;
            PMSG(0, "Error writing num_items: ERR=%s\n", be.bstrerror());
            return 0;
        }
        for (auto* summary : items_of<s_last_job>(last_jobs)) {
            if (!write_whole(fd, *summary)) {
                berrno be;
                PMSG(0, "Error writing job: ERR=%s\n", be.bstrerror());
                return 0;
            }
        }
    }
    off_t end = lseek(fd, 0, SEEK_CUR);
    // 0 stands for failure, as the list lies behind the header and can't end there.
    return end < 0 ? 0 : static_cast<uint64>(end);
}

namespace {

bool write_state(int fd) {
    StateFileHeader header = {};
    memcpy(header.id, STATE_FILE_ID, sizeof(header.id));
    header.version = STATE_FILE_VERSION;
    header.last_jobs_addr = STATE_FILE_LIST_OFFSET;
    // This first header reserves the space. The end of the list is known only after writing it, so
    // the header is written again over the same bytes.
    if (!write_whole(fd, header)) {
        berrno be;
        DMSG(0, "Write hdr error: ERR=%s\n", be.bstrerror());
        return false;
    }
    header.end_of_last_jobs_list = write_last_jobs_list(fd, header.last_jobs_addr);
    if (lseek(fd, 0, SEEK_SET) < 0) {
        berrno be;
        DMSG(0, "lseek error: ERR=%s\n", be.bstrerror());
        return false;
    }
    if (!write_whole(fd, header)) {
        berrno be;
        PMSG(0, "Write final hdr error: ERR=%s\n", be.bstrerror());
        return false;
    }
    return true;
}

} // namespace

void write_state_file(const char* folder, const char* name, int port) {
    MutexGuard guard(state_mutex);
    POOL_MEM path(PM_FNAME);
    state_file_name(path, folder, name, port);
    // A fresh file gets the mode given to open; an existing one would keep its old permissions.
    unlink(path.c_str());
    int fd = open(path.c_str(), O_CREAT | O_WRONLY | O_TRUNC | O_CLOEXEC, 0640);
    if (fd < 0) {
        berrno be;
        DMSG(0, "Could not create state file. %s ERR=%s\n", path.c_str(), be.bstrerror());
        EMSG(M_ERROR, 0, "Could not create state file. %s ERR=%s\n", path.c_str(), be.bstrerror());
        return;
    }
    bool good = write_state(fd);
    close(fd);
    // Removes a half-written file, so the next start finds none rather than a damaged one.
    if (!good) unlink(path.c_str());
}
