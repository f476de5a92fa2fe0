// Plays time: a folder changes between and during backups, and every state that they have saved has to come back, beside
// the folder and over it. tests/stack/time_play starts it.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <stdexcept>
#include <thread>

#include "support/saved_tree.h"
#include "support/stack_system.h"
#include "support/tree_changes.h"

namespace {

// Says that the system didn't do what the play expects. main treats it like any other exception,
// and its text becomes the end of the story.
struct Fault : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// The letter goes to restored_over, which works out the expected folder, and the name to the
// console's replace=. The two of a pair must mean the same rule, or right restores would be taken
// for wrong ones.
constexpr struct {
    char letter;
    const char* name;
} RULES[] = {{'a', "always"}, {'w', "ifnewer"}, {'o', "ifolder"}, {'n', "never"}};

// A time zone in which the clock has gone, or will go, from summer to winter time `seconds` from now. Local noon is near,
// so that no end of a day or year comes between.
std::string zone_with_change(time_t seconds) {
    const time_t now = time(nullptr);
    // The hours to add to UTC so that it is about noon: at 15:20 UTC they are -3. A zone text
    // counts westwards, so they appear in it with the other sign, as WIN3 and SUM2.
    const int hours = 12 - static_cast<int>(now % 86400 / 3600);
    // The rule of a zone names its change in the local time that holds before it, here summer
    // time, one hour more than winter time. The sum is shifted by that, so gmtime_r gives the
    // local fields at once.
    const time_t change = now + seconds + (hours + 1) * 3600;
    tm summer;
    gmtime_r(&change, &summer);
    const int year = summer.tm_year + 1900;
    // Days written with a J never count 29 February, so from March on a leap year needs one less:
    // 1 March has tm_yday 60, and 60 + 1 - 1 gives J60 as in other years.
    const bool leap = (year % 4 == 0 && year % 100 != 0) || year % 400 == 0;
    char text[100];
    // Summer time begins with the year and ends at the change. On 10 June of a common year at
    // 15:20:00 UTC, with 1800 seconds to go, the text is WIN3SUM2,J1/0,J161/13:50:00: the change
    // comes at 15:50 UTC.
    snprintf(text, sizeof(text), "WIN%dSUM%d,J1/0,J%d/%d:%02d:%02d", -hours, -hours - 1,
             summer.tm_yday + 1 - (leap && summer.tm_yday > 58), summer.tm_hour, summer.tm_min, summer.tm_sec);
    return text;
}

// Holds one running system and a model of what its backups must contain. TreeChanges alters the
// folder, back_up saves it and notes the expected state, and the restores compare what comes back
// with that state. Whatever is done to the catalog has to be followed in states_ and chain_, or
// later comparisons expect the wrong thing. A mismatch throws Fault; the story tells how it came
// to it.
class Play {
public:
    Play(std::string folder, uint64_t seed);
    void run();
    const std::string& story() const { return story_; }
    // Asks the catalog, so the play with its system must still exist. main calls it after a
    // failure when KEEP is set.
    void keep_catalog() const {
        std::ofstream(folder_ + "/saved files") << system_.saved_files();
        std::ofstream(folder_ + "/jobs") << system_.catalog(
            "SELECT JobId,Name,Type,Level,JobStatus,StartTime,EndTime,JobTDate,FileSetId,Comment FROM Job");
    }

private:
    // One saved state that must be restorable. Each has its own copy of the chain, so that the
    // model can go back to it when later jobs are removed or a Virtual Full is made of it.
    struct State {
        // Not fixed: follow_catalog replaces it when another job stands for the backup.
        int JobId;
        SavedTree tree;
        // The level that the job had in the end, not the one that was asked for: F, D or I.
        int level;
        SavedChain chain;     // after this job
        bool is_whole = true; // none of the jobs that it builds on was removed
        int first = 0;        // the JobId before a copy or a moved backup took its place
    };

    std::map<std::string, std::string> conditions();
    void tell(const std::string& line) { story_ += line + "\n"; }
    void set_clock(const std::string& ahead);
    void move_clock();
    void back_up();
    void back_up_in_future();
    void note_backup(const JobEnd& end, SavedJob job, bool disturbed, bool cancelled = false);
    uint64_t place_of(int JobId) const;
    void make_full();
    void make_base();
    void remove_backups();
    void upset();
    void forget_files();
    bool is_listed(int JobId) const;
    bool lacks_base(int JobId) const;
    void purge_volume();
    void prune_jobs();
    void prune_volumes();
    void run_if_possible(const std::string& command);
    void copy_backups();
    void move_backup();
    void make_earlier_full();
    void disable_volume();
    void follow_removals(const std::set<int>& removed);
    void follow_catalog();
    void await_quiet();
    std::vector<std::string> volumes();
    void run_disturbed(const std::string& command, SavedJob& job, JobEnd& end);
    JobEnd run_and_cancel(const std::string& command);
    int start_neighbour();
    void end_neighbour(int JobId, const State& state, bool is_full);
    std::set<ino_t> lock_files();
    void unlock_files();
    void restore_beside(const State& state, bool is_newest, bool may_lack = false);
    std::string time_behind(int JobId) const;
    void restore_part(const State& state);
    void restore_in_place(const State& state, char letter, const std::string& rule);
    bool leads_elsewhere(const SavedTree& saved, const TreeState& live) const;
    void compare(const SavedTree& expected, const std::string& folder, const std::string& what,
                 bool may_have_more = false) const;

    // The first of them is the root of the others and must stay before them, since members are
    // initialized in the order of their declaration.
    const std::string folder_, tree_, locks_, neighbour_, clock_;
    const std::string failures_[2]; // while one of these files is there, a script after each backup fails
    Random random_, extra_;         // the second for what came later into the plays: they stay the same without it
    std::string ahead_;             // what the clock is
    std::string story_;
    // Drawn once for a play: 0, 50 or 100. Some checks are made only with 100, where no state
    // rests on a backup that overlooks deleted files.
    const uint64_t accurate_jobs_; // in 100
    const bool is_calm_ = getenv("CALM") != nullptr;
    const bool removes_backups_ = getenv("REMOVE") != nullptr;
    const bool is_upset_ = getenv("UPSET") != nullptr;
    const bool has_bases_ = getenv("BASES") != nullptr;
    const bool moves_clock_ = getenv("CLOCKS") != nullptr;
    const bool scripts_fail_ = getenv("SCRIPTS") != nullptr;
    bool was_ahead_ = false; // the clock was: a Full follows, and in the hour that comes twice another one may
    // 1 or 3, set by conditions(). Its initializer must run before system_ is made, or it would
    // undo that.
    int devices_ = 0;
    // Its settings come from conditions(), which uses the paths, both generators, the flags and
    // the story and sets ahead_ and devices_. All of these have to be declared above it.
    StackSystem system_;
    TreeChanges changes_;
    SavedChain chain_;
    std::vector<State> states_;
};

// The draws from random_ follow the members: accurate_jobs_, then conditions(), then the seed of
// changes_. Moving one of them or adding a draw between them changes what every seed plays.
Play::Play(std::string folder, uint64_t seed)
    : folder_(std::move(folder)), tree_(folder_ + "/tree"), locks_(folder_ + "/unreadable"),
      neighbour_(folder_ + "/neighbour"),
      clock_(folder_ + "/clock"), failures_{folder_ + "/director-fails", folder_ + "/client-fails"}, random_(seed),
      extra_(~seed), accurate_jobs_(random_.below(3) * 50), system_(folder_ + "/system", conditions()),
      changes_(tree_, random_.next()) {
    std::filesystem::create_directories(tree_);
    // Both Own and Other read the folder to save from this list, as does the base job, because
    // they share the file set Played.
    std::ofstream(system_.setting("fileset_list")) << tree_ << "\n";
}

// Runs while the members are still being made, to prepare what the daemons find when they start:
// their folders, extra configuration and clock file. Returns the settings for StackSystem.
std::map<std::string, std::string> Play::conditions() {
    std::filesystem::create_directories(locks_);
    const std::string preload = "LD_PRELOAD=" + build_folder() + "/tests/preload";
    std::map<std::string, std::string> settings;
    std::filesystem::create_directories(folder_ + "/system/etc");
    // Small has volumes of limited size, so that backups run over from one to the next and share
    // them with the neighbour. What Copies and Moves write goes to its Next Pool, Kept. The
    // scripts behind Own and Other test that a file isn't there: creating it is enough to make one
    // fail.
    std::ofstream(folder_ + "/system/etc/more-director.conf")
        << "Pool { Name = Small; Pool Type = Backup; Label Format = Small-; Storage = storage; Next Pool = Kept\n"
        << "  Volume Retention = 14 days\n"
        << "  Maximum Volume Bytes = " << 550'000 + random_.below(5'000'000) << " }\n"
        << "FileSet { Name = Neighbour; Include { Options { signature = MD5 }; File = " << neighbour_ << " } }\n"
        << "Job { Name = Neighbour; Type = Backup; Agent Type = file_system; Level = Full; Client = client\n"
        << "  FileSet = Neighbour; Storage = storage; Pool = Small; Messages = Standard }\n"
        << "Pool { Name = Kept; Pool Type = Backup; Label Format = Kept-; Storage = storage }\n"
        << "FileSet { Name = Played; Include { Options { signature = SHA1; sparse = yes; Base Job = pmugs1 }\n"
        << "  File = \"<" << folder_ << "/system/fileset.list\" } }\n"
        << "JobDefs { Name = Same; Client = client; FileSet = Played; Storage = storage\n"
        << "  Pool = Small; Messages = Standard }\n"
        << "Job { Name = Base; JobDefs = Same; Agent Type = file_system; Type = Backup; Level = Base }\n"
        << "JobDefs { Name = Saves; Type = Backup; Level = Incremental; Base = Base; Client = client\n"
        << "  FileSet = Played; Storage = storage; Pool = Small; Messages = Standard\n"
        << "  Run After Job = \"/usr/bin/test ! -e " << failures_[0] << "\"\n"
        << "  Client Run After Job = \"/usr/bin/test ! -e " << failures_[1] << "\" }\n"
        << "Job { Name = Own; JobDefs = Saves; Agent Type = file_system }\n"
        << "Job { Name = Other; JobDefs = Saves; Agent Type = file_system }\n"
        << "Job { Name = Copies; JobDefs = Same; Agent Type = file_system; Type = Copy; Selection Type = "
           "PoolUncopiedJobs }\n"
        << "Job { Name = Moves; JobDefs = Same; Agent Type = file_system; Type = Migrate; Selection Type = Job; Purge "
           "Migration Job = yes }\n";
    // The draw stands before the flag, so it is made in any case and the rest of the play stays
    // the same with UPSET. That mode always has three devices.
    devices_ = random_.chance(60) && !is_upset_ ? 1 : 3;
    settings["STACK_DEVICES"] = std::to_string(devices_);
    settings["STACK_ENV_client"] = preload + "/unreadable_files.so UNREADABLE_FILES=" + locks_;
    constexpr const char* CLOCKS[] = {"0", "0", "0.3", "-0.3", "0.9", "-0.9", "2.5", "-400.5"};
    const std::string ahead = random_.one_of(CLOCKS);
    // The file has to be there before the director starts with its path in the environment.
    set_clock(ahead);
    settings["STACK_ENV_director"] = preload + "/jumping_clock.so CLOCK_AHEAD=" + clock_;
    if (random_.chance(50)) {
        // The hour comes twice within the next half minute, in half an hour, or has done so half
        // an hour ago.
        const time_t changes[] = {static_cast<time_t>(random_.below(30)), 1800, -1800};
        settings["TZ"] = zone_with_change(random_.one_of(changes));
        tell("the time zone is " + settings["TZ"]);
    }
    return settings;
}

void Play::compare(const SavedTree& expected, const std::string& folder, const std::string& what,
                   bool may_have_more) const {
    // Gathers all differences before it throws, so that one failure shows the whole of them.
    std::string text;
    TreeState found = read_tree(folder);
    // With may_have_more, entries that aren't expected are dropped before the comparison; those
    // that are expected must still be right.
    if (may_have_more) std::erase_if(found, [&](const auto& entry) { return !expected.entries.contains(entry.first); });
    for (const std::string& line : differences(expected, found)) text += "\n  " + line;
    if (!text.empty()) throw Fault(what + ":" + text);
}

// --- Backups --------------------------------------------------------------------------------------------------------

// The director's, by seconds ahead of the machine's.
void Play::set_clock(const std::string& ahead) {
    ahead_ = ahead;
    tell("the director's clock is " + ahead + " s ahead");
    // The file holds one signed number of eight bytes, in nanoseconds: "-0.3" becomes -300000000.
    const auto nanoseconds = static_cast<int64_t>(std::stod(ahead) * 1e9);
    // Opening for reading and writing keeps the old content until the new number lies over it, so
    // a daemon that reads meanwhile finds no empty file. Opening for writing alone would empty it,
    // but is needed to create it.
    std::fstream file(clock_, std::filesystem::exists(clock_) ? std::ios::in | std::ios::out : std::ios::out);
    file.write(reinterpret_cast<const char*>(&nanoseconds), sizeof nanoseconds);
}

// From half an hour to ten days either way or ahead; 90000 seconds are 25 hours, so that the day
// changes too. The director goes on running and finds the new number in the file.
void Play::move_clock() {
    constexpr const char* CLOCKS[] = {"0", "0", "1800", "-1800", "4000", "-4000", "90000", "-90000", "864000"};
    set_clock(random_.one_of(CLOCKS));
}

// Some files can't be opened tonight, or not be read to their end.
std::set<ino_t> Play::lock_files() {
    // Puts a mark into locks_ for each chosen file, named by its inode. The client's preloaded
    // library gets that folder in its environment. The result tells the model which files the
    // backup can't have whole.
    std::set<ino_t> locked;
    for (const auto& [name, entry] : read_tree(tree_)) {
        if (!entry.is_file() || entry.size == 0 || !random_.chance(15)) continue;
        std::ofstream mark(locks_ + "/" + std::to_string(entry.inode));
        // The number lies from 1 to one less than the size: for 10 bytes it is 1 + (0 to 8). So
        // such a file has a beginning that can be read and an end that can't. A mark without a
        // number stays empty.
        if (random_.chance(50) && entry.size > 1) mark << 1 + random_.below(entry.size - 1);
        locked.insert(entry.inode);
    }
    return locked;
}

void Play::unlock_files() {
    for (const auto& mark : std::filesystem::directory_iterator(locks_)) std::filesystem::remove(mark);
}

void Play::run_disturbed(const std::string& command, SavedJob& job, JobEnd& end) {
    // The reading before the start and the one in back_up after the end enclose all that the job
    // can have seen. Moves from before are taken out first, so that job.moved holds those made
    // during the job and no others.
    job.at_start = read_tree(tree_);
    changes_.take_moved();
    const int JobId = system_.start_job(command);
    std::atomic<bool> runs = true;
    // The thread writes `end` before it clears the flag, and this one reads it after the join, so
    // they need no lock for it.
    std::thread waits([&] {
        end = system_.wait_for(JobId);
        runs = false;
    });
    // The folder is changed by this thread alone. When the loop has ended nothing moves any more,
    // and read_tree may follow.
    while (runs) {
        changes_.change(1);
        usleep(static_cast<useconds_t>(random_.below(4000)));
    }
    waits.join();
    job.moved = changes_.take_moved();
}

// The job may be faster than that, and then counts.
JobEnd Play::run_and_cancel(const std::string& command) {
    // The cancel comes up to 0.4 seconds after the start and may meet the job at any stage. The
    // caller tells by the status whether it came too late.
    const int JobId = system_.start_job(command);
    usleep(static_cast<useconds_t>(random_.below(400'000)));
    system_.ask("cancel jobid=" + std::to_string(JobId) + " yes");
    return system_.wait_for(JobId);
}

// Another backup that writes to the same volumes meanwhile.
int Play::start_neighbour() {
    // A new folder each time, which nobody changes after these 40 steps. end_neighbour can
    // therefore compare the restored files with the live ones.
    std::filesystem::remove_all(neighbour_);
    std::filesystem::create_directories(neighbour_);
    TreeChanges(neighbour_, random_.next()).change(40);
    return system_.start_job("run job=Neighbour level=Full yes");
}

void Play::end_neighbour(int JobId, const State& state, bool is_full) {
    const JobEnd end = system_.wait_for(JobId);
    // A job that was cancelled while its volume ended may leave the size to be corrected, with a warning.
    if (end.status != 'T' || end.errors > 0) throw Fault("the neighbour's backup fails:\n" + end.complaints());
    const std::string where = folder_ + "/restored";
    std::string jobs = std::to_string(JobId);
    // A Full holds its state alone, so it can be restored with the neighbour in one go, in either
    // order of the JobIds. This checks that two jobs which wrote to the same volumes at once are
    // told apart.
    if (is_full)
        jobs = random_.chance(50) ? jobs + "," + std::to_string(state.JobId) : std::to_string(state.JobId) + "," + jobs;
    const JobEnd restored = system_.wait_for(
        system_.start_job("restore client=client where=" + where + " jobid=" + jobs + " all done yes"));
    const std::string what = "restore " + std::to_string(restored.JobId) + " of the jobs " + jobs;
    // A restore puts the full old path below `where`, so the folder is found under both paths
    // joined.
    const std::vector<std::string> lines = differences(as_saved(read_tree(neighbour_)), read_tree(where + neighbour_));
    if (!lines.empty()) throw Fault(what + ", neighbour:\n  " + lines.front());
    if (is_full) compare(state.tree, where + tree_, what);
    if (!restored.is_clean()) throw Fault(what + " complains:\n" + restored.complaints());
    // The next restore goes to the same place and would find these files there.
    std::filesystem::remove_all(where);
}

// Makes one backup, perhaps after a cancelled attempt, beside the neighbour, with a changing
// folder, or twice at once, and leaves the result to note_backup. At least one state has been
// added when it returns.
void Play::back_up() {
    SavedJob job;
    // Five in eight are Incremental, two Differential and one Full. The first backup draws none
    // and keeps the level that SavedJob begins with.
    constexpr int LEVELS[] = {'I', 'I', 'I', 'I', 'I', 'D', 'D', 'F'};
    if (!states_.empty()) job.level = random_.one_of(LEVELS);
    job.accurate = random_.below(100) < accurate_jobs_;
    const bool disturbed = random_.chance(25) && !is_calm_;
    changes_.show_moves(chain_.last_seen(), accurate_jobs_ == 100);
    // What a Differential couldn't read lies in the backups before it, which may go.
    const bool needs_others = (is_upset_ || removes_backups_) && job.level == 'D';
    const bool takes_over = has_bases_ && job.accurate; // a Full has what it can't read from its base job
    if (!disturbed && !needs_others && !takes_over && random_.chance(30)) job.unreadable = lock_files();

    const char* level = job.level == 'F' ? "Full" : job.level == 'D' ? "Differential" : "Incremental";
    const std::string how =
        std::string(" level=") + level + " accurate=" + (job.accurate ? "yes" : "no") + " pool=Small";
    const bool other_saves = is_upset_ && random_.chance(40); // the same file set
    const std::string command = std::string("run job=") + (other_saves ? "Other" : "Own") + how;
    JobEnd end, twin;
    // An attempt that ended before the cancel reached it is a backup like any other. It counts as
    // this step's, and no second one is started.
    if (random_.chance(25) && !is_calm_) {
        end = run_and_cancel(command + " yes");
        tell(std::to_string(end.JobId) + ": cancelled");
    }
    const int neighbour = random_.chance(40) ? start_neighbour() : 0;
    const bool is_over = end.status == 'T' || end.status == 'W';
    // The file makes the script fail that runs after the job. It stays until note_backup has
    // judged the status by it.
    if (!is_over && scripts_fail_ && extra_.chance(40)) std::ofstream(extra_.one_of(failures_)) << "yes";
    if (is_over) {
        tell("too late");
    } else if (disturbed) {
        run_disturbed(command + " yes", job, end);
    } else {
        const int JobId = system_.start_job(command + " yes");
        if (is_upset_ && random_.chance(25)) // both Jobs at once
            twin = system_.wait_for(
                system_.start_job("run job=" + std::string(other_saves ? "Own" : "Other") + how + " yes"));
        end = system_.wait_for(JobId);
    }
    // Read after the jobs have ended and before anything else changes the folder: this is what the
    // newest state is measured by.
    job.seen = read_tree(tree_);
    unlock_files();
    // The model has to take the two in the order in which restores read them, and the one that was
    // started first isn't always the earlier one there.
    if (twin.JobId != 0 && place_of(twin.JobId) < place_of(end.JobId)) std::swap(end, twin);
    const bool is_whole = !states_.empty() && states_.back().is_whole;
    // While nothing was removed from the newest state, no report may speak of removed jobs. This
    // looks at the state before the new ones are noted.
    for (const JobEnd& one : {end, twin}) {
        if (is_whole && one.report.find("builds on have been removed") != one.report.npos)
            throw Fault("job " + std::to_string(one.JobId) + " sees a gap where none is:\n" + one.report);
    }
    note_backup(end, job, disturbed, is_over);
    if (twin.JobId != 0) note_backup(twin, job, disturbed);
    // Only now, since note_backup asks whether these files are there.
    for (const std::string& file : failures_) std::filesystem::remove(file);
    // Waits for the neighbour in any case. The state is the one just noted, so a Full is restored
    // together with it.
    if (neighbour != 0) end_neighbour(neighbour, states_.back(), states_.back().level == 'F');
}

// The clock is more than a year ahead for one backup. It may prune all that the newest state doesn't need, which it belongs to
// from then on. None can build on it: nobody knows how far the clock was ahead. Volumes are kept for longer than that, or they
// go with what it builds on.
void Play::back_up_in_future() {
    const std::string now = ahead_;
    // 3650 days, against the 463 days that the clock is ahead. The old value, 1209600 seconds, are
    // the 14 days of the pool's configuration.
    system_.catalog("UPDATE Media SET VolRetention=315360000");
    set_clock("40000000");
    back_up();
    set_clock(now);
    system_.catalog("UPDATE Media SET VolRetention=1209600");
    // From now on note_backup accepts that an Incremental or Differential becomes a Full.
    was_ahead_ = true;
    // Has to come before the restore: older jobs may have been pruned, and the states that lost
    // them are no longer whole.
    follow_catalog();
    restore_beside(states_.back(), true);
}

// In the order in which restores read them.
uint64_t Play::place_of(int JobId) const {
    return std::stoull(system_.catalog("SELECT JobTDate FROM Job WHERE JobId=" + std::to_string(JobId)));
}

void Play::note_backup(const JobEnd& end, SavedJob job, bool disturbed, bool cancelled) {
    const char* level = job.level == 'F' ? "Full" : job.level == 'D' ? "Differential" : "Incremental";
    tell(std::to_string(end.JobId) + ": " + level + (job.accurate ? ", accurate" : "") +
         (disturbed ? ", the folder changed meanwhile" : "") +
         (job.unreadable.empty() ? "" : ", " + std::to_string(job.unreadable.size()) + " files unreadable"));
    // The files are looked for here rather than passed in, so the caller must not remove them
    // before.
    const bool fails_later = std::any_of(std::begin(failures_), std::end(failures_),
                                         [](const std::string& file) { return std::filesystem::exists(file); });
    if (fails_later) tell("a script after it failed");
    const bool may_have_warnings = disturbed || !job.unreadable.empty() || fails_later || cancelled;
    // T is right when no script failed. W is right only with a reason for it: a disturbed folder,
    // unreadable files, a late cancel or a failed script. With a failed script T is a fault, as it
    // would hide the failure.
    if ((end.status != 'T' || fails_later) && (end.status != 'W' || !may_have_warnings))
        throw Fault("the backup ended with " + std::string(1, end.status) + "\n" + end.complaints());
    // The director may raise the level by itself when what the job would build on is gone. In a
    // play where nothing is removed and no clock moves there is no reason for that.
    if (job.level != 'F' && end.report.find("Backup Level: Full") != end.report.npos) { // what it builds on was removed
        if (!is_upset_ && !removes_backups_ && !moves_clock_ && !was_ahead_)
            throw Fault("a Full that nobody needs:\n" + end.report);
        // Corrected before the chain gets the job, because the level decides which earlier jobs
        // the new state is built from.
        job.level = 'F';
        tell("upgraded to a Full");
    }
    chain_.add(job);
    states_.push_back({end.JobId, chain_.newest(), job.level, chain_});
}

// Accurate Fulls take over from it what hasn't changed since.
void Play::make_base() {
    // Gets no place in states_ or chain_, as it is no state that a restore is asked for.
    // lacks_base notices later when a Full has lost it.
    const JobEnd end = system_.wait_for(system_.start_job("run job=Base level=Base yes"));
    tell(std::to_string(end.JobId) + ": Base");
    if (end.status != 'T')
        throw Fault("the base job ended with " + std::string(1, end.status) + "\n" + end.complaints());
}

// Out of the earlier jobs, without the client: the state stays as it was.
void Play::make_full() {
    const JobEnd end =
        system_.wait_for(system_.start_job("run job=Own level=VirtualFull accurate=yes nextpool=Default yes"));
    tell(std::to_string(end.JobId) + ": Virtual Full");
    // It is made from the file records of the catalog. If those of the newest state are gone it
    // may fail, and the model stays as it was.
    if (end.status == 'f' && !is_listed(states_.back().JobId)) return;
    if (end.status != 'T' && end.status != 'W')
        throw Fault("the virtual full ended with " + std::string(1, end.status) + "\n" + end.complaints());
    chain_.add_virtual_full(chain_);
    // The content is that of the state before it, under a new JobId and as a Full, on which later
    // jobs can build.
    states_.push_back({end.JobId, chain_.newest(), 'F', chain_});
}

// Any of them but the first. The next backup has to make up for what only they held.
void Play::remove_backups() {
    std::string jobs;
    std::set<int> removed;
    // Begins at 1 to spare the first state. Each other one goes with a chance of 25 in 100; when
    // none was drawn, nothing is asked of the console.
    for (size_t i = 1; i < states_.size(); i++) {
        if (!random_.chance(25)) continue;
        jobs += (jobs.empty() ? "" : ",") + std::to_string(states_[i].JobId);
        removed.insert(states_[i].JobId);
    }
    if (jobs.empty()) return;
    tell("removed: " + jobs);
    system_.ask("delete jobid=" + jobs + " yes");
    if (is_upset_) {
        follow_catalog(); // copies may have taken their places
    } else {
        follow_removals(removed);
    }
}

void Play::follow_removals(const std::set<int>& removed) {
    // Base jobs aren't among the states, so one of them may be gone though no state is. Then all
    // Fulls are looked at even for an empty set.
    if (removed.empty() && !has_bases_) return;
    // Goes from old to new and carries the gap along until a Full ends it that is still there with
    // its base jobs. Of F1 I2 I3 F4 with 2 removed, 1 and 4 are whole and 3 isn't. A Differential
    // behind a removed Incremental counts as broken too, though it may not need it: that only
    // makes the checks milder.
    bool is_whole = true;
    for (State& state : states_) {
        is_whole = !removed.contains(state.JobId) && (state.level == 'F' ? !lacks_base(state.JobId) : is_whole);
        // Never goes back to true: a state that once lost something stays marked, even when a
        // later walk finds no new gap.
        state.is_whole &= is_whole;
    }
    std::erase_if(states_, [&](const State& state) { return removed.contains(state.JobId); });
    // The next backup builds on what is left, so the model goes back to the newest remaining state
    // and is then told again of each Full that is still there.
    chain_ = states_.empty() ? SavedChain() : states_.back().chain;
    for (const State& state : states_) {
        if (state.level == 'F') chain_.add_virtual_full(state.chain);
    }
}

// --- What an operator does with backups -------------------------------------------------------------------------------

// Which of them are still there, and under which JobIds.
void Play::follow_catalog() {
    std::set<int> removed;
    for (State& state : states_) {
        const std::string id = std::to_string(state.JobId),
                          first = std::to_string(state.first ? state.first : state.JobId);
        // Looks for the job itself first, as JobId<>id sorts it to the front, then for one that
        // names it or its first JobId as the prior job. After 5 has become 9, a job with either as
        // its PriorJobId is found. An empty answer gives 0: the backup is gone.
        const int now =
            atoi(system_
                     .catalog("SELECT JobId FROM Job WHERE Type='B' AND JobStatus IN ('T','W') AND (JobId=" + id +
                              " OR PriorJobId IN (" + id + "," + first + ")) ORDER BY JobId<>" + id + " LIMIT 1")
                     .c_str());
        if (now == 0) {
            removed.insert(state.JobId);
            tell("gone: " + id);
        } else if (now != state.JobId) {
            tell(std::to_string(now) + " stands for " + id);
            if (state.first == 0) state.first = state.JobId;
            state.JobId = now;
        }
    }
    follow_removals(removed);
}

void Play::await_quiet() {
    while (system_.ask("status director").find("No Jobs running.") == std::string::npos) usleep(50'000);
}

std::vector<std::string> Play::volumes() {
    std::istringstream lines(system_.catalog("SELECT VolumeName FROM Media ORDER BY MediaId"));
    std::vector<std::string> all;
    for (std::string line; std::getline(lines, line);) all.push_back(line);
    return all;
}

// The catalog forgets what some backups hold, or all that are older than a second. They can be restored all the same.
void Play::forget_files() {
    std::string jobs;
    if (random_.chance(50)) {
        // Two seconds make every job so far older than the period of one second. The second round
        // of the loop sets the period back to 60 days.
        usleep(2'000'000);
        tell("forgot all files");
        for (const char* period : {"1 sec", "60 days"})
            system_.ask("prune files client=client", {"mod", period, "yes"});
    } else {
        std::istringstream lines(system_.catalog("SELECT JobId FROM Job WHERE Type='B' AND Name<>'Neighbour'"));
        for (std::string id; std::getline(lines, id);) {
            // Each job is drawn by itself, so a state may keep the records of some of its jobs and
            // lose those of others.
            if (random_.chance(30)) jobs += (jobs.empty() ? "" : ",") + id;
        }
        if (jobs.empty()) return;
        tell("forgot the files of " + jobs);
        system_.ask("purge files jobid=" + jobs);
    }
    // Losing the records is no loss of data, so a gap may be told only when the state had one
    // before.
    restore_beside(states_.back(), true, !states_.back().is_whole);
}

// Whether the catalog knows all files of that state.
bool Play::is_listed(int JobId) const {
    // Time and JobId in one number: the time stands in the upper 32 bits, and the JobId orders
    // jobs of the same second.
    const std::string place = "(JobTDate<<32|JobId)",
                      at = "(SELECT " + place + " FROM Job WHERE JobId=" + std::to_string(JobId) + ")";
    const std::string same =
        " FROM Job WHERE Type='B' AND JobStatus IN ('T','W') AND Name<>'Neighbour' AND Level<>'B' AND " + place +
        "<=" + at;
    // The latest Full up to that job. Its lower 32 bits give the JobId back for the question about
    // its base jobs.
    const std::string full = system_.catalog("SELECT MAX" + place + same + " AND Level='F'");
    const std::string behind = same + " AND " + place + ">=" + full;
    // Adds the jobs from that Full on whose records were purged and its base jobs of that kind. A
    // count has a leading 0 only when it is 0, so one character is enough.
    return system_.catalog("SELECT (SELECT COUNT(*)" + behind +
                           " AND PurgedFiles=1)+(SELECT COUNT(*) FROM Job WHERE "
                           "PurgedFiles=1 AND JobId IN (SELECT BaseJobId FROM BaseFiles WHERE JobId=" +
                           full + "&0xffffffff))")[0] == '0';
}

bool Play::lacks_base(int JobId) const {
    // Counts files that the job took over from a base job which the catalog no longer has: the
    // left join leaves such a row without a Job.
    return system_.catalog(
               "SELECT COUNT(*) FROM BaseFiles LEFT JOIN Job ON (Job.JobId=BaseJobId) WHERE Job.JobId IS NULL "
               "AND BaseFiles.JobId=" +
               std::to_string(JobId))[0] != '0';
}

void Play::purge_volume() {
    const std::string volume = random_.one_of(volumes());
    tell("purged: " + volume);
    system_.ask("purge volume=" + volume + " yes");
    follow_catalog();
}

// All jobs are old enough, but those that hold the newest state stay. Without a Full there is none.
void Play::prune_jobs() {
    tell("pruned");
    if (states_.empty()) return;
    // Taken before the pruning, since follow_catalog changes, marks and erases states.
    const int newest = states_.back().JobId;
    const bool is_whole = states_.back().is_whole;
    const bool has_full =
        std::any_of(states_.begin(), states_.end(), [](const State& state) { return state.level == 'F'; });
    usleep(2'000'000);
    for (const char* period : {"1 sec", "180 days"}) system_.ask("prune jobs client=client", {"mod", period, "yes"});
    follow_catalog();
    if (states_.empty() || states_.back().JobId != newest) {
        // Without a Full no state is protected, so the newest may go too.
        if (!has_full) return;
        throw Fault("pruning took the newest backup, " + std::to_string(newest));
    }
    // The walk in follow_removals may have marked it broken by a job that it doesn't need: in F1
    // I2 D3 the pruning takes 2, and 3 still has all it builds on. As the pruning must spare what
    // the newest state needs, the earlier mark holds.
    states_.back().is_whole = is_whole;
    restore_beside(states_.back(), true, !is_whole);
}

// A volume may go with its jobs, whatever builds on them.
void Play::prune_volumes() {
    tell("pruned volumes");
    // For two seconds every volume has outlived its retention. The 14 days are set again before
    // anything else runs, or later jobs could lose volumes that they need.
    system_.catalog("UPDATE Media SET VolRetention=1");
    usleep(2'000'000);
    for (const std::string& volume : volumes()) {
        if (random_.chance(30)) system_.ask("prune volume=" + volume + " yes");
    }
    system_.catalog("UPDATE Media SET VolRetention=1209600");
    follow_catalog();
}

// What builds on a base job can't be copied or moved.
void Play::run_if_possible(const std::string& command) {
    // The console's answer names no job when it refuses the command. Then there is nothing to wait
    // for, and the catalog stays as it is.
    const int JobId = StackSystem::job_in(system_.ask(command));
    if (JobId != 0) system_.wait_for(JobId);
}

void Play::copy_backups() {
    tell("copied");
    run_if_possible("run job=Copies yes");
    await_quiet();
    follow_catalog();
}

void Play::move_backup() {
    // The job Moves purges the original, so the state has to be found again under the JobId of the
    // job that took its place.
    const std::string id = std::to_string(random_.one_of(states_).JobId);
    tell("moved: " + id);
    run_if_possible("run job=Moves jobid=" + id + " yes");
    await_quiet();
    follow_catalog();
}

// What follows stays readable on top of it.
void Play::make_earlier_full() {
    const size_t at = random_.below(states_.size());
    // A Differential that isn't accurate lets deleted files come back, by what Full it is read on.
    const auto is_differential = [](const State& state) { return state.level == 'D'; };
    if (accurate_jobs_ < 100 && std::any_of(states_.begin(), states_.end(), is_differential)) return;
    // A copy, because the insertion below moves the elements of states_.
    const State earlier = states_[at];
    const std::string id = std::to_string(earlier.JobId);
    const JobEnd end = system_.wait_for(
        system_.start_job("run job=Own level=VirtualFull accurate=yes nextpool=Default jobid=" + id + " yes"));
    tell(std::to_string(end.JobId) + ": Virtual Full of " + id);
    if (end.status != 'T' && end.status != 'W') {
        // It may fail when jobs of that state are gone or their file records are. Otherwise that
        // is a fault.
        if (!earlier.is_whole || !is_listed(earlier.JobId)) return;
        throw Fault("the virtual full ended with " + std::string(1, end.status) + "\n" + end.complaints());
    }
    if (!earlier.is_whole) tell("though backups were removed");
    SavedChain chain = earlier.chain;
    chain.add_virtual_full(chain);
    // Goes right behind the state that it repeats and not to the end: restores read the jobs in
    // the order of their data. The states after it keep their content.
    states_.insert(states_.begin() + static_cast<std::ptrdiff_t>(at) + 1, {end.JobId, earlier.tree, 'F', chain});
    // 0 is no JobId, so nothing is removed, but the set isn't empty: the walk is done and chain_
    // is told of the new Full.
    follow_removals({0}); // the next Differential may build on it
}

// Without what lies there the newest state comes as far as it can, and the console names the rest.
void Play::disable_volume() {
    const std::string volume = random_.one_of(volumes());
    tell("disabled: " + volume);
    system_.ask("update volume=" + volume + " enabled=no");
    // This changes no state in the model, since the volume comes back right after the restore.
    restore_beside(states_.back(), true, true);
    system_.ask("update volume=" + volume + " enabled=yes");
}

void Play::upset() {
    // Copying, moving and forgetting stand twice among the twelve and come twice as often as the
    // others.
    constexpr void (Play::*WAYS[])() = {&Play::remove_backups, &Play::purge_volume, &Play::prune_volumes,
                                        &Play::prune_jobs,     &Play::copy_backups, &Play::move_backup,
                                        &Play::disable_volume, &Play::copy_backups, &Play::make_earlier_full,
                                        &Play::move_backup,    &Play::forget_files, &Play::forget_files};
    // None to two of them. Some leave no state behind, and others need one, so this is asked
    // before each.
    for (uint64_t count = random_.below(3); count > 0 && !states_.empty(); count--) (this->*random_.one_of(WAYS))();
}

// --- Restores -------------------------------------------------------------------------------------------------------

// `may_lack`: only if the console names the gap, or refuses.
void Play::restore_beside(const State& state, bool is_newest, bool may_lack) {
    const std::string where = folder_ + "/restored";
    std::string command = "restore client=client where=" + where;
    const std::string id = std::to_string(state.JobId);
    std::vector<std::string> answers;
    // A state in the middle is asked for by a date half of the time in an upset play. When no date
    // fits, the text is empty and the JobId is given instead.
    const std::string date = !is_newest && is_upset_ && random_.chance(50) ? time_behind(state.JobId) : "";
    if (is_newest) {
        command += " fileset=Played select current";
    } else if (!date.empty()) {
        command += " fileset=Played select before=\"" + date + "\"";
    } else {
        answers = {"12", id};
    }
    const std::string said = system_.ask(command + " all done yes", answers);
    bool is_told = false;
    // The last one leaves out its first letter to match both "No" and "no".
    for (const char* words : {"These Jobs are left out", "have been removed", "o Full backup"})
        is_told |= said.find(words) != said.npos;
    if (is_told && !may_lack) throw Fault("the restore of the state of job " + id + " tells of a gap:\n" + said);
    const int JobId = StackSystem::job_in(said);
    // A refusal that names the gap is an honest answer and leaves nothing to compare. Without such
    // words a missing job is a fault.
    if (JobId == 0 && is_told) return;
    if (JobId == 0) throw Fault("the state of job " + id + " isn't restored:\n" + said);
    const JobEnd end = system_.wait_for(JobId);
    const std::string what = "restore " + std::to_string(end.JobId) + " of the state of job " + id;
    // Without its file records a backup brings back also what was deleted later.
    const bool is_listed = said.find("no files were found") == said.npos;
    is_told |= may_lack && !end.is_clean();
    // What a backup could read of a file only in part takes the place of the earlier one then.
    is_told |= !is_listed && end.report.find("not saved: type=") != end.report.npos;
    // The local name hides the method of the same name, hence `this`. The console may find no
    // files only when the catalog has really lost some of the records.
    if (!is_listed && !is_told && this->is_listed(state.JobId)) throw Fault(what + " forgets what the catalog knows");
    // With a named gap the content isn't compared. Without file records deleted files may come
    // back, so more than expected is allowed, but nothing may be missing or wrong.
    if (!is_told) compare(state.tree, where + tree_, what, !is_listed);
    const bool is_settled = !is_listed && end.report.find(" gives way to a ") != end.report.npos;
    if (!is_told && !is_settled && !end.is_clean()) throw Fault(what + " complains:\n" + end.complaints());
    std::filesystem::remove_all(where);
}

// A time at which that state was the newest. There may be none: clocks count seconds, jobs overlap, and an hour comes twice.
std::string Play::time_behind(int JobId) const {
    const std::string id = std::to_string(JobId);
    // The start of the next job, provided that it is later than the starts of all jobs up to this
    // one. When this job and the next both start at 10:00:05, no date separates them and the
    // answer is empty.
    return system_.catalog(
        "SELECT MIN(IF(Job.JobTDate>At.JobTDate,Job.StartTime,NULL)) AS Next FROM Job JOIN Job AS At USING (FileSetId) "
        "WHERE At.JobId=" +
        id +
        " AND Job.Type='B' AND Job.JobStatus IN ('T','W') "
        "HAVING Next>MAX(IF(Job.JobTDate<=At.JobTDate,Job.StartTime,''))");
}

// One entry, with what lies below it, chosen in the console's tree or by its name.
void Play::restore_part(const State& state) {
    std::vector<std::string> names;
    for (const auto& [name, entry] : state.tree.entries) {
        // Names go into console commands as they are, so only those of letters, digits and slashes
        // are taken. The cast is needed because isalnum isn't defined for negative values.
        if (entry.is_certain && !name.empty() && std::all_of(name.begin(), name.end(), [](char letter) {
                return isalnum(static_cast<unsigned char>(letter)) || letter == '/';
            }))
            names.push_back(name);
    }
    if (names.empty()) return;
    const std::string part = random_.one_of(names), where = folder_ + "/restored";
    const std::string command = "restore client=client where=" + where + " fileset=Played ";
    // By its name the newest version comes, whichever state that belongs to: another one where nobody notices what is gone.
    const bool by_name = accurate_jobs_ == 100 && !state.tree.entries.at(part).is_folder() && random_.chance(50);
    const bool is_listed = this->is_listed(state.JobId);
    if (!is_listed && !by_name) return; // there is nothing to choose from
    const JobEnd end =
        system_.wait_for(by_name ? system_.start_job(command + "file=\"" + tree_ + "/" + part + "\" done yes")
                                 : system_.start_job(command + "select current",
                                                     {"cd " + tree_ + "/" + folder_of(part),
                                                      "mark " + part.substr(part.rfind('/') + 1), "done", "yes"}));
    const std::string what = "restore " + std::to_string(end.JobId) + " of " + part + (by_name ? " by its name" : "");
    SavedTree expected = state.tree;
    // What is expected is the chosen entry and all below it.
    std::erase_if(expected.entries, [&](const auto& entry) { return !is_below(entry.first, part); });
    TreeState found = read_tree(where + tree_);
    // The folders above the part are made on the way to it and are left out: for "a/b" these are
    // "" and "a". Anything else that came along stays and shows up as a difference.
    std::erase_if(found, [&](const auto& entry) { return entry.first != part && is_below(part, entry.first); });
    const std::vector<std::string> lines = differences(expected, found);
    // An older version may come, or none, but not as if all were well.
    const bool is_told = !is_listed && end.report.find("may have it") != end.report.npos;
    if (!lines.empty() && !is_told) throw Fault(what + ":\n  " + lines.front());
    if (!end.is_clean() && !is_told) throw Fault(what + " complains:\n" + end.complaints());
    std::filesystem::remove_all(where);
}

// A live link to a folder, put where a folder was saved, is followed.
bool Play::leads_elsewhere(const SavedTree& saved, const TreeState& live) const {
    for (const auto& [name, entry] : saved.entries) {
        const auto now = live.find(name);
        if (entry.is_folder() && now != live.end() && now->second.is_link()) return true;
    }
    return false;
}

void Play::restore_in_place(const State& state, char letter, const std::string& rule) {
    // Read before the job starts, as the result depends on what lies in the folder and how old it
    // is.
    const TreeState live = read_tree(tree_);
    if (!is_listed(state.JobId)) return; // what was deleted since would come as well
    if (!state.tree.is_certain() || leads_elsewhere(state.tree, live)) return;
    // Without a value restored_over can't tell whether an entry will be in the way. With true the
    // job has to complain, with false it must not.
    std::optional<bool> conflict;
    const SavedTree expected = restored_over(live, state.tree, letter, &conflict);
    const std::string id = std::to_string(state.JobId);
    const JobEnd end = system_.wait_for(
        system_.start_job("restore client=client where=/ replace=" + rule + " all done yes", {"12", id}));
    const std::string what =
        "restore " + std::to_string(end.JobId) + " of the state of job " + id + " in place, replace=" + rule;
    tell(what);
    compare(expected, tree_, what);
    // Equal values are wrong both ways: clean though a conflict was expected, or complaining
    // though there was none. Without a value neither is checked.
    if (conflict && end.is_clean() == *conflict)
        throw Fault(what + (*conflict ? " hides a failure:\n" : " complains:\n") + end.complaints());
}

void Play::run() {
    // The folder has some content before the first backup.
    changes_.change(60);
    // Five to eight rounds. Each makes at least one backup and restores the newest state, then
    // changes the folder for the next.
    for (uint64_t steps = 5 + random_.below(4); steps > 0; steps--) {
        if (moves_clock_ && random_.chance(50)) move_clock();
        if (!states_.empty() && !is_upset_ && !removes_backups_ && extra_.chance(10)) back_up_in_future();
        // Before the first backup there is always a base job when they are played, so that the
        // first Full can use it.
        if (has_bases_ && (states_.empty() || random_.chance(30))) make_base();
        back_up();
        if (moves_clock_ && random_.chance(20)) move_clock();
        if (random_.chance(15) && devices_ > 1) make_full(); // one device can't read and write at once
        restore_beside(states_.back(), true);
        if (is_upset_ && states_.back().is_whole) restore_part(states_.back());
        if (random_.chance(40)) {
            const State& state = random_.chance(50) ? states_.back() : random_.one_of(states_);
            const auto& rule = random_.one_of(RULES);
            if (state.is_whole) restore_in_place(state, rule.letter, rule.name);
        }
        // Not in the last round, as no backup would follow to make up for what was removed.
        if (removes_backups_ && steps > 1 && random_.chance(50)) remove_backups();
        if (is_upset_) upset();
        changes_.change(static_cast<int>(3 + random_.below(15)));
    }
    // Every state that is left has to come back at the end, not just the newest. In an upset play
    // the broken ones are tried too, but may have a gap that is named.
    for (const State& state : states_) {
        if (state.is_whole || is_upset_) restore_beside(state, false, !state.is_whole);
    }
    // The jobs of a play are short. An elapsed time with hours in it means that a change of the
    // clock or the time zone was counted as work.
    const std::string hours = system_.catalog("SELECT LogText FROM Log WHERE LogText LIKE '%Elapsed time:%hour%'");
    if (!hours.empty()) throw std::runtime_error("a job says that it took an hour: " + hours);
}

} // namespace

int main(int argc, char* argv[]) {
    if (argc != 3) return 2;
    const std::string folder = argv[1];
    // Fixes the modes of new files and folders, whatever the caller's mask is.
    umask(022);
    std::string story;
    try {
        Play play(folder, strtoull(argv[2], nullptr, 10));
        // The inner block keeps the play alive while its story and catalog are taken. The outer
        // one is for failures while the system is being set up, when there is no play to ask.
        try {
            play.run();
            if (getenv("STORY")) printf("Seed %s\n%s", argv[2], play.story().c_str());
            return 0;
        } catch (const std::exception& error) {
            story = play.story() + "FAILED: " + error.what();
            if (getenv("KEEP")) play.keep_catalog();
        }
    } catch (const std::exception& error) {
        story = std::string("FAILED: ") + error.what();
    }
    // With the seed the same draws can be made again. How the jobs fall in time may still differ.
    fprintf(stderr, "Seed %s\n%s\n", argv[2], story.c_str());
    return 1;
}
