// Hands announced pieces out to the jobs that save them, and knows how each script ended.
#include "plugins/oracle/piece_map.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <set>
#include <utility>

#include "plugins/common/daemon.h"
#include "plugins/oracle/namepipe.h"

namespace {

// What is known of one script. take_part() or spoil_script() can make an entry before
// script_began() does; its state is UNKNOWN then.
struct Script {
    ScriptState state = ScriptState::UNKNOWN;
    std::string instance;
    bool spoiled = false;
    std::string reason;          // for it, behind a blank, if it is known
    // Unlike `pieces`, it keeps a name after a job has taken the piece, so that no other script
    // can use the same pipe meanwhile.
    std::set<std::string> names; // of all its pieces, while it runs
    std::deque<std::string> pieces;
    std::set<uint32_t> parts; // jobs that haven't ended
    WhenWhole when_whole;
};

constexpr size_t MOST_RESULTS = 1000; // that are kept for child jobs that come late

std::mutex map_lock; // guards these
std::map<uint32_t, Script> mapPieceName;
// Only compared for being different, so it may wrap around.
unsigned changes = 0;
std::condition_variable changed;

// The caller holds map_lock, which can't be locked twice by one thread.
void note_change() {
    changes++;
    changed.notify_all();
}

// The caller holds map_lock. Goes from the lowest JobId up and spares scripts that run, so the map
// can stay above the limit. With 1001 entries of which the two lowest run, the third goes.
void forget_old_ones() {
    for (auto each = mapPieceName.begin(); mapPieceName.size() > MOST_RESULTS && each != mapPieceName.end();)
        each = each->second.state == ScriptState::RUNNING ? std::next(each) : mapPieceName.erase(each);
}

} // namespace

void initMap() {
    std::lock_guard guard(map_lock);
    mapPieceName.clear();
}

bool addPieceNameToMap(const std::string& piece, uint32_t jobid) {
    if (!is_plain_name(piece)) {
        PLUGIN_LOG(PL_ERROR, "addPieceNameToMap: invalid piece name. jobid:%d.", static_cast<int>(jobid));
        return false;
    }
    PLUGIN_LOG(PL_DEBUG, "addPieceNameToMap piece:%s jobid:%d.", piece.c_str(), static_cast<int>(jobid));
    std::lock_guard guard(map_lock);
    // Scripts that have ended have no names left, so only one that runs can be in the way.
    for (const auto& [other, script] : mapPieceName) {
        if (other == jobid || !script.names.contains(piece)) continue;
        // Only the job that came second is spoiled; the script that already has the name goes on
        // unharmed.
        Script& refused = mapPieceName[jobid];
        refused.spoiled = true;
        refused.reason = " Job " + std::to_string(other) + ", which runs, has a piece of the same name: " + piece;
        PLUGIN_LOG(PL_ERROR, "addPieceNameToMap:%s", refused.reason.c_str());
        return false;
    }
    Script& script = mapPieceName[jobid];
    // Nothing would clear a name that came after script_ended(), and it would stay blocked for
    // other scripts.
    if (script.state == ScriptState::RUNNING) script.names.insert(piece);
    script.pieces.push_back(piece);
    note_change();
    return true;
}

bool getOraclePieceName(std::string& piece, uint32_t jobid) {
    std::lock_guard guard(map_lock);
    auto script = mapPieceName.find(jobid);
    if (script == mapPieceName.end() || script->second.pieces.empty()) return false;
    piece = script->second.pieces.front();
    script->second.pieces.pop_front();
    return true;
}

bool returnPieceName(const std::string& piece, uint32_t jobid) {
    std::lock_guard guard(map_lock);
    Script& script = mapPieceName[jobid];
    if (script.state != ScriptState::RUNNING) return false;
    script.pieces.push_front(piece);
    note_change();
    return true;
}

void delPieceNameFromMap(uint32_t jobid) {
    PLUGIN_LOG(PL_DEBUG, "delPieceNameFromMap erase jobid:%d.", static_cast<int>(jobid));
    std::lock_guard guard(map_lock);
    mapPieceName.erase(jobid);
}

bool is_at_work_on(const std::string& instance, const std::string& beginning) {
    std::lock_guard guard(map_lock);
    return std::ranges::any_of(mapPieceName, [&](const auto& each) {
        const std::set<std::string>& names = each.second.names;
        // The set is sorted, so the first name not below `beginning` is enough: if that one
        // doesn't begin so, none does. With "a1" and "b2", "b" finds "b2", and "c" finds the end.
        const auto first = names.lower_bound(beginning);
        return each.second.instance == instance && first != names.end() && first->starts_with(beginning);
    });
}

void script_began(uint32_t jobid, const std::string& instance, WhenWhole when_whole) {
    std::lock_guard guard(map_lock);
    Script& script = mapPieceName[jobid];
    // Drops what an earlier entry of this JobId held, its spoiling, pieces and parts included.
    script = Script();
    script.state = ScriptState::RUNNING;
    script.instance = instance;
    script.parts = {jobid};
    script.when_whole = std::move(when_whole);
    // Only after the state is RUNNING, or the new entry could be thrown out itself.
    forget_old_ones();
    note_change();
}

void script_ended(uint32_t jobid, bool well) {
    std::lock_guard guard(map_lock);
    Script& script = mapPieceName[jobid];
    // A piece still in the queue was saved by nobody, so one of them is enough to make a script
    // that ended well FAILED.
    for (const std::string& piece : script.pieces) {
        PLUGIN_LOG(PL_ERROR, "piece:%s jobid:%d was announced and not saved.", piece.c_str(), static_cast<int>(jobid));
        remove_namepipe(piece.c_str());
        well = false;
    }
    script.pieces.clear();
    script.names.clear();
    script.state = well && !script.spoiled ? ScriptState::DONE : ScriptState::FAILED;
    note_change();
}

// A running script shows it only in script_ended(), which then gives FAILED. After DONE the state
// stays, but end_part() hands out no work any more.
void spoil_script(uint32_t jobid) {
    std::lock_guard guard(map_lock);
    mapPieceName[jobid].spoiled = true;
}

void take_part(uint32_t script, uint32_t jobid) {
    std::lock_guard guard(map_lock);
    mapPieceName[script].parts.insert(jobid);
}

WhenWhole end_part(uint32_t jobid_of_script, uint32_t jobid, bool saved) {
    std::lock_guard guard(map_lock);
    auto found = mapPieceName.find(jobid_of_script);
    // A job without a part, or one that has ended its part before, changes nothing here.
    if (found == mapPieceName.end() || found->second.parts.erase(jobid) == 0) return {};
    Script& script = found->second;
    if (!saved) script.spoiled = true;
    // The work goes to the last part to end, and only after the script is DONE. With parts 10 and
    // 11, the end of 10 returns nothing and that of 11 returns the work.
    if (script.spoiled || script.state != ScriptState::DONE || !script.parts.empty()) return {};
    // Taken out of the entry, so it can't be handed out twice, and the caller runs it without
    // map_lock.
    return std::exchange(script.when_whole, {});
}

ScriptState script_state(uint32_t jobid) {
    std::lock_guard guard(map_lock);
    auto script = mapPieceName.find(jobid);
    return script == mapPieceName.end() ? ScriptState::UNKNOWN : script->second.state;
}

std::string spoiling_reason(uint32_t jobid) {
    std::lock_guard guard(map_lock);
    auto script = mapPieceName.find(jobid);
    return script == mapPieceName.end() ? "" : script->second.reason;
}

unsigned change_count() {
    std::lock_guard guard(map_lock);
    return changes;
}

void wait_for_change(unsigned seen) {
    std::unique_lock guard(map_lock);
    // The condition returns at once when the count has already moved, and sleeps on after a
    // wake-up without a change.
    changed.wait_for(guard, std::chrono::seconds(1), [&] { return changes != seen; });
}

void wake_all() {
    std::lock_guard guard(map_lock);
    // Nothing in the map is different, but a waiter looks at the count only and would sleep on if
    // it didn't move.
    note_change();
}
