// Plays time: a folder changes between and during backups, and every state that they have saved has to come back, beside
// the folder and over it. tests/stack/time_play starts it.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <thread>

#include "support/saved_tree.h"
#include "support/stack_system.h"
#include "support/tree_changes.h"

namespace {

struct Fault : std::runtime_error {
    using std::runtime_error::runtime_error;
};

constexpr struct {
    char letter;
    const char* name;
} RULES[] = {{'a', "always"}, {'w', "ifnewer"}, {'o', "ifolder"}, {'n', "never"}};

// A time zone in which the clock has gone, or will go, from summer to winter time `seconds` from now. Local noon is near,
// so that no end of a day or year comes between.
std::string zone_with_change(time_t seconds) {
    const time_t now = time(nullptr);
    const int hours = 12 - static_cast<int>(now % 86400 / 3600);
    const time_t change = now + seconds + (hours + 1) * 3600;
    tm summer;
    gmtime_r(&change, &summer);
    const int year = summer.tm_year + 1900;
    const bool leap = (year % 4 == 0 && year % 100 != 0) || year % 400 == 0;
    char text[100];
    snprintf(text, sizeof(text), "WIN%dSUM%d,J1/0,J%d/%d:%02d:%02d", -hours, -hours - 1,
             summer.tm_yday + 1 - (leap && summer.tm_yday > 58), summer.tm_hour, summer.tm_min, summer.tm_sec);
    return text;
}

class Play {
public:
    Play(std::string folder, uint64_t seed);
    void run();
    const std::string& story() const { return story_; }
    void keep_catalog() const { std::ofstream(folder_ + "/saved files") << system_.saved_files(); }

private:
    struct State {
        int JobId;
        SavedTree tree;
        int level;
        SavedChain chain;     // after this job
        bool is_whole = true; // none of the jobs that it builds on was removed
    };

    std::map<std::string, std::string> conditions();
    void tell(const std::string& line) { story_ += line + "\n"; }
    void back_up();
    void make_full();
    void remove_backups();
    void run_disturbed(const std::string& command, SavedJob& job, JobEnd& end);
    JobEnd run_and_cancel(const std::string& command);
    int start_neighbour();
    void end_neighbour(int JobId, const State& state, bool is_full);
    std::set<ino_t> lock_files();
    void unlock_files();
    void restore_beside(const State& state, bool is_newest);
    void restore_in_place(const State& state, char letter, const std::string& rule);
    bool leads_elsewhere(const SavedTree& saved, const TreeState& live) const;
    void compare(const SavedTree& expected, const std::string& found, const std::string& what) const;

    const std::string folder_, tree_, locks_, neighbour_;
    Random random_;
    std::string story_;
    const uint64_t accurate_jobs_; // in 100
    const bool is_calm_ = getenv("CALM") != nullptr;
    const bool removes_backups_ = getenv("REMOVE") != nullptr;
    int devices_ = 0;
    StackSystem system_;
    TreeChanges changes_;
    SavedChain chain_;
    std::vector<State> states_;
};

Play::Play(std::string folder, uint64_t seed)
    : folder_(std::move(folder)), tree_(folder_ + "/tree"), locks_(folder_ + "/unreadable"),
      neighbour_(folder_ + "/neighbour"), random_(seed), accurate_jobs_(random_.below(3) * 50),
      system_(folder_ + "/system", conditions()), changes_(tree_, random_.next()) {
    std::filesystem::create_directories(tree_);
    std::ofstream(system_.setting("fileset_list")) << tree_ << "\n";
}

std::map<std::string, std::string> Play::conditions() {
    std::filesystem::create_directories(locks_);
    const std::string preload = "LD_PRELOAD=" + build_folder() + "/tests/preload";
    std::map<std::string, std::string> settings;
    std::filesystem::create_directories(folder_ + "/system/etc");
    std::ofstream(folder_ + "/system/etc/more-director.conf")
        << "Pool { Name = Small; Pool Type = Backup; Label Format = Small-; Storage = storage; Maximum Volume Bytes = "
        << 500'000 + random_.below(5'000'000) << " }\n"
        << "FileSet { Name = Neighbour; Include { Options { signature = MD5 }; File = " << neighbour_ << " } }\n"
        << "Job { Name = Neighbour; Type = Backup; Agent Type = file_system; Level = Full; Client = client\n"
        << "  FileSet = Neighbour; Storage = storage; Pool = Small; Messages = Standard }\n";
    devices_ = random_.chance(60) ? 1 : 3;
    settings["STACK_DEVICES"] = std::to_string(devices_);
    settings["STACK_ENV_client"] = preload + "/unreadable_files.so UNREADABLE_FILES=" + locks_;
    constexpr const char* CLOCKS[] = {"0", "0", "0.3", "-0.3", "0.9", "-0.9", "2.5", "-400.5"};
    const std::string ahead = random_.one_of(CLOCKS);
    settings["STACK_ENV_director"] = preload + "/clock_ahead.so CLOCK_AHEAD=" + ahead;
    tell("the director's clock is " + ahead + " s ahead");
    if (random_.chance(50)) {
        const time_t changes[] = {static_cast<time_t>(random_.below(30)), 1800, -1800};
        settings["TZ"] = zone_with_change(random_.one_of(changes));
        tell("the time zone is " + settings["TZ"]);
    }
    return settings;
}

void Play::compare(const SavedTree& expected, const std::string& found, const std::string& what) const {
    std::string text;
    for (const std::string& line : differences(expected, read_tree(found))) text += "\n  " + line;
    if (!text.empty()) throw Fault(what + ":" + text);
}

// --- Backups --------------------------------------------------------------------------------------------------------

// Some files can't be opened tonight, or not be read to their end.
std::set<ino_t> Play::lock_files() {
    std::set<ino_t> locked;
    for (const auto& [name, entry] : read_tree(tree_)) {
        if (!entry.is_file() || entry.size == 0 || !random_.chance(15)) continue;
        std::ofstream mark(locks_ + "/" + std::to_string(entry.inode));
        if (random_.chance(50) && entry.size > 1) mark << 1 + random_.below(entry.size - 1);
        locked.insert(entry.inode);
    }
    return locked;
}

void Play::unlock_files() {
    for (const auto& mark : std::filesystem::directory_iterator(locks_)) std::filesystem::remove(mark);
}

void Play::run_disturbed(const std::string& command, SavedJob& job, JobEnd& end) {
    job.at_start = read_tree(tree_);
    changes_.take_moved();
    const int JobId = system_.start_job(command);
    std::atomic<bool> runs = true;
    std::thread waits([&] {
        end = system_.wait_for(JobId);
        runs = false;
    });
    while (runs) {
        changes_.change(1);
        usleep(static_cast<useconds_t>(random_.below(4000)));
    }
    waits.join();
    job.moved = changes_.take_moved();
}

// The job may be faster than that, and then counts.
JobEnd Play::run_and_cancel(const std::string& command) {
    const int JobId = system_.start_job(command);
    usleep(static_cast<useconds_t>(random_.below(400'000)));
    system_.ask("cancel jobid=" + std::to_string(JobId) + " yes");
    return system_.wait_for(JobId);
}

// Another backup that writes to the same volumes meanwhile.
int Play::start_neighbour() {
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
    if (is_full)
        jobs = random_.chance(50) ? jobs + "," + std::to_string(state.JobId) : std::to_string(state.JobId) + "," + jobs;
    const JobEnd restored = system_.wait_for(
        system_.start_job("restore client=client where=" + where + " jobid=" + jobs + " all done yes"));
    const std::string what = "restore " + std::to_string(restored.JobId) + " of the jobs " + jobs;
    const std::vector<std::string> lines = differences(as_saved(read_tree(neighbour_)), read_tree(where + neighbour_));
    if (!lines.empty()) throw Fault(what + ", neighbour:\n  " + lines.front());
    if (is_full) compare(state.tree, where + tree_, what);
    if (!restored.is_clean()) throw Fault(what + " complains:\n" + restored.complaints());
    std::filesystem::remove_all(where);
}

void Play::back_up() {
    SavedJob job;
    constexpr int LEVELS[] = {'I', 'I', 'I', 'I', 'I', 'D', 'D', 'F'};
    if (!states_.empty()) job.level = random_.one_of(LEVELS);
    job.accurate = random_.below(100) < accurate_jobs_;
    const bool disturbed = random_.chance(25) && !is_calm_;
    changes_.show_moves(chain_.last_seen(), accurate_jobs_ == 100);
    if (!disturbed && random_.chance(30)) job.unreadable = lock_files();

    const char* level = job.level == 'F' ? "Full" : job.level == 'D' ? "Differential" : "Incremental";
    std::string command =
        std::string("run job=Backup level=") + level + " accurate=" + (job.accurate ? "yes" : "no") + " pool=Small";
    JobEnd end;
    if (random_.chance(25) && !is_calm_) {
        end = run_and_cancel(command + " yes");
        tell(std::to_string(end.JobId) + ": cancelled");
    }
    const int neighbour = random_.chance(40) ? start_neighbour() : 0;
    if (end.status == 'T' || end.status == 'W') {
        tell("too late");
    } else if (disturbed) {
        run_disturbed(command + " yes", job, end);
    } else {
        end = system_.wait_for(system_.start_job(command + " yes"));
    }
    job.seen = read_tree(tree_);
    unlock_files();
    tell(std::to_string(end.JobId) + ": " + level + (job.accurate ? ", accurate" : "") +
         (disturbed ? ", the folder changed meanwhile" : "") +
         (job.unreadable.empty() ? "" : ", " + std::to_string(job.unreadable.size()) + " files unreadable"));
    const bool has_warnings = end.status == 'W' && (disturbed || !job.unreadable.empty());
    if (end.status != 'T' && !has_warnings)
        throw Fault("the backup ended with " + std::string(1, end.status) + "\n" + end.complaints());
    if (job.level != 'F' && end.report.find("Backup Level: Full") != end.report.npos) { // what it builds on was removed
        job.level = 'F';
        tell("upgraded to a Full");
    }
    chain_.add(job);
    states_.push_back({end.JobId, chain_.newest(), job.level, chain_});
    if (neighbour != 0) end_neighbour(neighbour, states_.back(), job.level == 'F');
}

// Out of the earlier jobs, without the client: the state stays as it was.
void Play::make_full() {
    const JobEnd end =
        system_.wait_for(system_.start_job("run job=Backup level=VirtualFull accurate=yes nextpool=Default yes"));
    tell(std::to_string(end.JobId) + ": Virtual Full");
    if (end.status != 'T' && end.status != 'W')
        throw Fault("the virtual full ended with " + std::string(1, end.status) + "\n" + end.complaints());
    chain_.add_virtual_full();
    states_.push_back({end.JobId, chain_.newest(), 'F', chain_});
}

// Any of them but the first. The next backup has to make up for what only they held.
void Play::remove_backups() {
    std::string jobs;
    bool is_whole = true;
    for (size_t i = 1; i < states_.size();) {
        State& state = states_[i];
        if (random_.chance(25)) {
            jobs += (jobs.empty() ? "" : ",") + std::to_string(state.JobId);
            states_.erase(states_.begin() + static_cast<std::ptrdiff_t>(i));
            is_whole = false;
            continue;
        }
        is_whole |= state.level == 'F';
        state.is_whole &= is_whole;
        i++;
    }
    if (jobs.empty()) return;
    tell("removed: " + jobs);
    system_.ask("delete jobid=" + jobs + " yes");
    chain_ = states_.back().chain;
}

// --- Restores -------------------------------------------------------------------------------------------------------

void Play::restore_beside(const State& state, bool is_newest) {
    const std::string where = folder_ + "/restored";
    const std::string command = "restore client=client where=" + where;
    const std::string id = std::to_string(state.JobId);
    const JobEnd end =
        system_.wait_for(is_newest ? system_.start_job(command + " fileset=Listed select current all done yes")
                                   : system_.start_job(command + " all done yes", {"12", id}));
    const std::string what = "restore " + std::to_string(end.JobId) + " of the state of job " + id;
    compare(state.tree, where + tree_, what);
    if (!end.is_clean()) throw Fault(what + " complains:\n" + end.complaints());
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
    const TreeState live = read_tree(tree_);
    if (!state.tree.is_certain() || leads_elsewhere(state.tree, live)) return;
    std::optional<bool> conflict;
    const SavedTree expected = restored_over(live, state.tree, letter, &conflict);
    const std::string id = std::to_string(state.JobId);
    const JobEnd end = system_.wait_for(
        system_.start_job("restore client=client where=/ replace=" + rule + " all done yes", {"12", id}));
    const std::string what =
        "restore " + std::to_string(end.JobId) + " of the state of job " + id + " in place, replace=" + rule;
    tell(what);
    compare(expected, tree_, what);
    if (conflict && end.is_clean() == *conflict)
        throw Fault(what + (*conflict ? " hides a failure:\n" : " complains:\n") + end.complaints());
}

void Play::run() {
    changes_.change(60);
    for (uint64_t steps = 5 + random_.below(4); steps > 0; steps--) {
        back_up();
        if (random_.chance(15) && devices_ > 1) make_full(); // one device can't read and write at once
        restore_beside(states_.back(), true);
        if (random_.chance(40)) {
            const State& state = random_.chance(50) ? states_.back() : random_.one_of(states_);
            const auto& rule = random_.one_of(RULES);
            if (state.is_whole) restore_in_place(state, rule.letter, rule.name);
        }
        if (removes_backups_ && steps > 1 && random_.chance(50)) remove_backups();
        changes_.change(static_cast<int>(3 + random_.below(15)));
    }
    for (const State& state : states_) {
        if (state.is_whole) restore_beside(state, false);
    }
}

} // namespace

int main(int argc, char* argv[]) {
    if (argc != 3) return 2;
    const std::string folder = argv[1];
    umask(022);
    std::string story;
    try {
        Play play(folder, strtoull(argv[2], nullptr, 10));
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
    fprintf(stderr, "Seed %s\n%s\n", argv[2], story.c_str());
    return 1;
}
