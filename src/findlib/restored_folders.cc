// Closes the folders that a restore makes, opens them again, and keeps their times.
#include "findlib/restored_folders.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>

#include <sys/xattr.h>
#include <unistd.h>

#include "findlib/create_file.h"
#include "findlib/system_name.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"

// Tracks folders that one restore made closed, so that each ends up with proper rights and times.
// A folder enters made_ and closed_ through close() or take_over(), and claim() strikes it from
// closed_ once its own record has come; open_rest() then opens what is still in there. Device and
// inode identify a folder, while its name only serves to find it again. A mark in an extended
// attribute carries the same knowledge on the disk, for later restores. Modification times are
// noted before the first change, and saved times are put back from a list of their own.
static struct stat status_of(int folder) {
    struct stat status = {};
    fstat(folder, &status);
    return status;
}

// --- The mark -------------------------------------------------------------------------------------------------------

namespace {

// Written as text, such as "700 0:0 755 1000:1000 job": the rights at the time of marking, those
// to get at the end, and the job.
struct Mark {
    FolderRights now, later;
    char job[MAX_NAME_LENGTH]; // that has made it
};

} // namespace

static bool set_mark(const JCR* jcr, int folder, const FolderRights& later) {
    // Read from the folder itself, so the rights it has until the end must be set before this;
    // otherwise read_mark() would find a difference and reject the mark.
    const struct stat now = status_of(folder);
    char text[100 + MAX_NAME_LENGTH];
    snprintf(text, sizeof(text), "%o %u:%u %o %u:%u %s", now.st_mode & 07777, now.st_uid, now.st_gid, later.mode,
             later.owner, later.group, jcr->Job);
    return set_attribute(folder, MADE_ON_THE_WAY, text) == 0;
}

// False: there is none, or somebody has changed the folder's rights since.
static bool read_mark(int folder, Mark& mark) {
    // The attribute is stored without a NUL, so one byte stays free for it.
    char text[100 + MAX_NAME_LENGTH];
    const ssize_t length = getxattr(DescriptorName(folder), MADE_ON_THE_WAY, text, sizeof(text) - 1);
    if (length <= 0) return false;
    text[length] = 0;
    *mark.job = 0;
    // The job's name may take 127 characters and a NUL, so mark.job needs at least 128 bytes. Six
    // values read are enough; without the seventh the name stays empty.
    const int read = sscanf(text, "%o %u:%u %o %u:%u %127s", &mark.now.mode, &mark.now.owner, &mark.now.group,
                            &mark.later.mode, &mark.later.owner, &mark.later.group, mark.job);
    const struct stat now = status_of(folder);
    return read >= 6 && mark.now.mode == (now.st_mode & 07777) && mark.now.owner == now.st_uid &&
           mark.now.group == now.st_gid;
}

bool is_made_on_the_way(int folder) {
    Mark mark;
    return read_mark(folder, mark);
}

// Both sets of rights are the present ones: a restore that takes such a folder over gives it what
// it has already.
void mark_unfinished_folder(const JCR* jcr, int folder) {
    const struct stat now = status_of(folder);
    set_mark(jcr, folder, {now.st_mode & 07777, now.st_uid, now.st_gid});
}

// --- Closed folders -------------------------------------------------------------------------------------------------

void RestoredFolders::close(TargetName name, int folder, const FolderRights& later) {
    // Comes before set_mark(), which records the mode it finds as the one of an unclaimed folder.
    set_mode(folder, S_IRWXU);
    const struct stat status = status_of(folder);
    const Id id(status.st_dev, status.st_ino);
    made_.add(name, {id, later, set_mark(jcr_, folder, later)});
    closed_.insert(id);
}

void RestoredFolders::take_over(TargetName name, int folder) {
    Mark mark;
    // A mark of this very job needs no taking over.
    if (!read_mark(folder, mark) || strcmp(mark.job, jcr_->Job) == 0) return;
    const struct stat status = status_of(folder);
    const Id id(status.st_dev, status.st_ino);
    // The way to many files leads through the same folder; only the first visit lists it. The mark
    // keeps the name of the old job.
    if (closed_.insert(id).second) made_.add(name, {id, mark.later, true});
}

void RestoredFolders::claim(int folder) {
    const struct stat status = status_of(folder);
    // Both steps are needed: without the id open_rest() passes the folder by, and without the mark
    // neither this restore nor a later one takes it over again.
    closed_.erase({status.st_dev, status.st_ino});
    removexattr(DescriptorName(folder), MADE_ON_THE_WAY);
}

// Another restore that is still at work opens its folders itself.
static bool is_mine_to_open(const JCR* jcr, int folder) {
    Mark mark;
    return read_mark(folder, mark) && (strcmp(mark.job, jcr->Job) == 0 || !JcrRef(get_jcr_by_full_name(mark.job)));
}

// Only the super-user can expect this to work.
static void set_rights(JCR* jcr, int folder, const char* name, FolderRights rights) {
    const bool failures_count = getuid() == 0;
    // The owner comes before the mode because its outcome decides which bits the mode may have.
    // Until then the folder keeps the mode it was closed with, so a new group can't enter early.
    if (set_owner(folder, rights.owner, rights.group) != 0) {
        rights.mode &= ~SET_ID_BITS; // they'd be those of somebody else
        if (failures_count) {
            berrno error;
            Jmsg(jcr, M_WARNING, 0, "Cannot change owner and/or group of %s: ERR=%s\n", name, error.bstrerror());
        }
    }
    if (set_mode(folder, rights.mode) != 0 && failures_count) {
        berrno error;
        Jmsg(jcr, M_WARNING, 0, "Cannot change permissions of %s: ERR=%s\n", name, error.bstrerror());
    }
}

void RestoredFolders::open_rest() {
    // A service that could enter the old folder may not enter this one.
    constexpr int MOST_NAMED = 20;
    const bool is_in_place = !jcr_->where_bregexp && (!jcr_->where || !*jcr_->where);
    int guessed = 0;
    // The list is moved out first: looking up a folder goes through take_over(), which may add to
    // made_ and would upset a loop over it.
    std::exchange(made_, {}).for_each(jcr_, [&](int folder, const std::string& name, const Closed& made) {
        const struct stat status = status_of(folder);
        const Id id(status.st_dev, status.st_ino);
        // By now the name may lead to another folder, or the folder may have been claimed. Erasing
        // the id also makes sure that one listed under two names is opened once. Without a mark
        // there is nothing to ask about other jobs.
        if (id == made.id && closed_.erase(id) > 0 && (!made.is_marked || is_mine_to_open(jcr_, folder))) {
            set_rights(jcr_, folder, name.c_str(), made.later);
            // Last, since a restore that broke off after removing the mark but before setting the
            // rights would leave a closed folder that no later one recognises.
            removexattr(DescriptorName(folder), MADE_ON_THE_WAY);
            if (is_in_place && ++guessed <= MOST_NAMED) {
                Jmsg(jcr_, M_WARNING, 0,
                     "The folder %s was missing, and its own rights didn't come with what was restored into it: it has "
                     "mode %o now.\n",
                     name.c_str(), made.later.mode);
            }
        }
        return !closed_.empty();
    });
    // With 25 such folders, 20 are named above and this says 5.
    if (guessed > MOST_NAMED) Jmsg(jcr_, M_WARNING, 0, "So it is with %d more folders.\n", guessed - MOST_NAMED);
}

// --- Times ----------------------------------------------------------------------------------------------------------

void RestoredFolders::note_time(int folder) {
    const struct stat status = status_of(folder);
    // emplace keeps the first time noted: after 100, a second call that finds 200 changes nothing.
    before_.emplace(Id(status.st_dev, status.st_ino), status.st_mtime);
}

time_t RestoredFolders::time_before(const struct stat& folder) const {
    const auto noted = before_.find({folder.st_dev, folder.st_ino});
    // A folder that wasn't noted counts with the time in the status given.
    return noted == before_.end() ? folder.st_mtime : noted->second;
}

void RestoredFolders::keep_times(TargetName name, const struct stat& saved) {
    times_.add(name, {saved.st_atime, saved.st_mtime});
}

void RestoredFolders::put_times_back() const {
    times_.for_each(jcr_, [](int folder, const std::string&, const Times& saved) {
        // One that two backups have brought is set twice: the later one counts.
        if (status_of(folder).st_mtime != saved.mtime) {
            // Only whole seconds are kept, so the nanoseconds become zero.
            const timespec times[] = {{saved.atime, 0}, {saved.mtime, 0}};
            set_times(folder, times);
        }
        return true;
    });
}

// --- Lists of folders -----------------------------------------------------------------------------------------------

template<class What>
void RestoredFolders::List<What>::add(TargetName name, const What& what) {
    // After "/a/bc/d", the name "/a/bx" shares 4 bytes and adds "x" to rests_. Bytes count here,
    // not whole parts of the path.
    const auto end = std::ranges::mismatch(name.path, last_name_).in1;
    const auto shared = static_cast<size_t>(end - name.path.begin());
    entries_.push_back({what, name.below, shared, name.path.size() - shared});
    rests_ += name.path.substr(shared);
    last_name_ = name.path;
}

// Each name is built from the one before, so entries can only be read from the first on, and none
// may be removed or reordered.
template<class What>
template<class Do>
void RestoredFolders::List<What>::for_each(JCR* jcr, const Do& act) const {
    std::string name;
    size_t at = 0;
    for (const Entry& entry : entries_) {
        name.replace(entry.shared, name.npos, rests_, at, entry.rest);
        // Moves on even when the folder isn't found; otherwise all later names would be wrong.
        at += entry.rest;
        // The descriptor stays with the job's open folders: `act` must not close it. A folder that
        // can't be reached is skipped.
        const int folder = find_target_folder(jcr, {name, entry.below});
        if (folder >= 0 && !act(folder, name, entry.what)) return;
    }
}
