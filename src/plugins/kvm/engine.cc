// Hands a machine's images and descriptions to a backup job, one after the other.
#include "plugins/kvm/engine.h"

#include <fcntl.h>
#include <libvirt/virterror.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <ranges>

#include "plugins/common/plugin_util.h"
#include "plugins/kvm/image_users.h"
#include "plugins/kvm/machine_watch.h"

// All machines of a command, in the order of their names: so two jobs never wait for each other. Those that an earlier
// command of this job still holds are no reason to let anybody wait for long.
void VirtualizeMain::lock_machines() {
    // This is chosen once, before the loop. Turns taken within the loop don't change it, and there
    // the order of the names alone keeps two jobs from waiting for each other.
    const std::atomic<bool>& stopped = locked_.empty() ? job_->jobcancel : DONT_WAIT;
    // The set is a sorted copy, so the loop may take names out of vtBackupVM_.
    for (const std::string& name : std::set(vtBackupVM_.begin(), vtBackupVM_.end())) {
        const auto [turn, is_new] = locked_.try_emplace(name, Turn::JOB, name, stopped);
        if (is_new && turn->second) continue;
        // An entry without its turn must not stay: locked_ stands for what this job holds.
        if (is_new) locked_.erase(turn);
        fail("another job is saving " + name);
        // startBackupFile() then never comes to this machine, and the others are still saved.
        std::erase(vtBackupVM_, name);
    }
}

void VirtualizeMain::stop() {
    commands_.stop();
    wake_waiting_jobs();
}

// --- Preparing a machine ------------------------------------------------------------------------------------------------

bool VirtualizeMain::fail(const std::string& message) {
    PLUGIN_LOG(PL_ERROR, "%s", message.c_str());
    JOB_MESSAGE(job_->context, JOB_ERROR, "%s\n", message.c_str());
    job_->end.item_failed();
    // A caller can end with this at once. Those that return a bRC put theirs behind a comma.
    return false;
}

// prepare() and go_back() both pass on what remove_overlays() says, so the same text may come
// twice in one job. told_ lets it through once. Unlike fail(), this doesn't count as a failed
// item.
void VirtualizeMain::warn(const std::vector<std::string>& warnings) {
    for (const std::string& warning : warnings) {
        if (!told_.insert(warning).second) continue; // before the images were saved
        PLUGIN_LOG(PL_WARNING, "%s", warning.c_str());
        JOB_MESSAGE(job_->context, JOB_WARNING, "%s\n", warning.c_str());
    }
}

void VirtualizeMain::getBackupVM() {
    std::vector<std::string> names;
    // The names stand between dollar signs: "web01$db01$web01" gives web01 and db01, in this
    // order. Without a third part the list stays empty, which startBackupFile() reports.
    if (job_->path_bits.size() > 2) SplitString(job_->path_bits[2], '$', names);
    vtBackupVM_.clear();
    for (const std::string& name : names) {
        if (!is_in(vtBackupVM_, name)) vtBackupVM_.push_back(name);
    }
    PLUGIN_LOG(PL_DEBUG, "Backup VM nums:%d", static_cast<int>(vtBackupVM_.size()));
    // This comes last because it shortens the list: what is left are machines whose turn this job
    // has just got.
    lock_machines();
}

// Those of a job that failed together with the daemon, or whose machine couldn't go back then; or all. And those that
// somebody has taken out of the machine. Returns what stays, and why.
std::vector<std::string> VirtualizeMain::remove_overlays(Machine& machine, SavedImages& saved, bool all) {
    // in_use gathers the images that the disks stand on after the merges. Only an overlay that
    // isn't among them may be removed, so every return before the lists are changed leaves them as
    // they were.
    std::vector<std::string> warnings, in_use;
    auto add = [&](const std::string& warning) { warnings.push_back(machine.name() + ": " + warning); };
    DomainXml description;
    machine.end_left_merges(saved);
    if (!machine.mend(saved) || !machine.describe(description)) return add(machine.error()), warnings;
    for (const Disk& disk : description.disks()) {
        Disk now;
        Chain chain;
        if (!disk.has_image()) continue;
        // An overlay is pending from freeze() until end_backup() knows that its job is saved. So
        // without all, the overlays that earlier Incrementals left on purpose are not merged.
        const bool is_merged = machine.merge(disk.target, all ? nullptr : &saved.pending, saved);
        // A failed merge doesn't end the loop: the disk's chain is still read below, so its
        // overlays count as in use and stay in the lists.
        if (!is_merged) add("disk " + disk.target + " stays on its overlay: " + machine.error());
        // The merge may have changed what the disk stands on, so it is read anew. When that fails
        // nothing may be removed, as in_use would lack images of this disk.
        if (!machine.read_disk(disk.target, now, chain)) return add(machine.error()), warnings;
        if (is_merged && !machine.why_kept().empty()) {
            JOB_MESSAGE(job_->context, JOB_INFO, "%s keeps %s as an image of its own: %s\n", machine.name().c_str(),
                        now.source.c_str(), machine.why_kept().c_str());
        }
        for (const Image& image : chain) in_use.push_back(image.path);
    }
    // A path that no disk uses any more needs no merge. If its file can't be removed below, it
    // still stays in saved.overlays, and the next call tries again.
    std::erase_if(saved.pending, [&](const std::string& path) { return !is_in(in_use, path); });
    // The latest first: it may stand on the others.
    std::vector<std::string> kept;
    for (const std::string& path : std::views::reverse(saved.overlays)) {
        if (!is_in(in_use, path)) {
            if (machine.remove_unused(path)) continue;
            add("the overlay " + path + " stays: " + machine.error());
            Chain chain;
            read_chain(overlay_at(path), chain); // as far as it is there
            // What a remaining overlay stands on has to remain, too. If 58 stands on 57 and can't
            // be removed, 57 is now in use and is kept when the loop comes to it.
            for (const Image& image : chain) in_use.push_back(image.path);
        }
        // The loop runs from the latest to the oldest, so putting each one in front restores the
        // order of the list.
        kept.insert(kept.begin(), path);
    }
    saved.overlays = kept;
    saved.save();
    return warnings;
}

// The folder is left out, so that names still compare equal after the images have been moved.
static std::string own_name(const std::string& path) {
    return std::filesystem::path(own_image(path)).filename();
}

// Refuses the whole machine at the first disk that can't be saved properly. prepare() calls it
// before the merges, so that none is begun on a machine that is refused, and again after them,
// because they change the chains.
bool VirtualizeMain::read_disks(Machine& machine, const SavedImages& saved, DomainXml& description,
                                std::vector<Disk>& disks) {
    if (!machine.describe_for_backup(description)) {
        return fail("no description of " + machine.name() + ": " + machine.error());
    }
    disks = description.disks();
    // A drive without a medium has nothing to save. A floppy with an image stays in the list.
    std::erase_if(disks, [](const Disk& disk) { return disk.device == "cdrom" || disk.source.empty(); });
    if (disks.empty()) return fail(machine.name() + " have not files");
    for (const Disk& disk : disks) {
        const std::string name = "disk " + disk.target + " of " + machine.name();
        if (disk.type != "file") return fail(name + " lies in no file but in " + disk.source);
        if (disk.is_shared) return fail(name + " is shared: others would go on writing to it");
        if (disk.is_enciphered) return fail(name + " is enciphered: what it writes meanwhile would lie here in clear");
        // The guest may write what it likes to the head of a raw image: it counts only where it names the disk's own images,
        // maybe in the folder where they were before.
        Chain chain;
        const bool is_whole = read_chain({disk.source, disk.format}, chain);
        // Kept at once, since the calls that follow may change errno before the message below
        // needs it.
        const int error = errno;
        // back() needs a chain that isn't empty, so read_chain() has to leave at least the disk's
        // own image in it, also when it fails.
        const Image lowest = chain.back(), overlay = overlay_at(lowest.path);
        if (Image below;
            is_misread(lowest) && read_backing(overlay, below) && own_name(below.path) == own_name(lowest.path)) {
            // Where machines run as root they would go on from an older one.
            const Image newest = saved.newest_of(lowest);
            // The advice to attach the newest image is given only when no other machine uses it.
            // Otherwise two machines could write to one image.
            const std::string user = other_user(connection_.get(), newest.path, machine.name(), Change::START);
            return fail(name + " is attached as " + lowest.format + ", but " + lowest.path + " is " + overlay.format +
                        ": the machine finds none of its data there. While it is off, detach the disk" +
                        (user.empty() ? " and attach " + newest.path + " with --subdriver " + newest.format
                                      : ", which belongs to " + user) +
                        ". Then run the job again");
        }
        // This is asked before is_whole is looked at: a chain that broke because its images were
        // moved then gets the command that mends it, and not just an error.
        if (const std::string command = command_after_move({disk.source, disk.format}); !command.empty())
            return fail(
                name +
                " still stands on images in another folder. While the machine is off, run this, then the job again: " +
                command);
        if (!is_whole) return fail("can't read " + lowest.path + " of " + machine.name() + ": " + strerror(error));
        const Image newest = saved.newest_of({disk.source, disk.format});
        // A disk that is only read can't fall behind, and one that already names the newest image
        // is up to date.
        if (!disk.is_written() || is_same_file(newest.path, disk.source)) continue;
        if (SavedImages::may_continue_another(newest.path, disk.source, machine.uuid()) &&
            other_user(connection_.get(), newest.path, machine.name(), Change::START).empty()) {
            // An image without the right to write counts as continued by the overlay on top of it.
            // Giving the right back is how an administrator decides for the image that the
            // definition names.
            return fail(name + " may be a new one: an earlier machine has written to " + newest.path +
                        " on top of it. Name that in the definition, as " + newest.format +
                        ", or run this to go on without it: chmod u+w '" + disk.source + "'");
        }
        return fail(name + " is out of date: " + newest.path +
                    " continues it, and belongs to another machine. Save that one");
    }
    return true;
}

// True with an empty record.frozen means that the images are saved as they lie, without overlays.
// chains[i] must be the chain of disks[i].
bool VirtualizeMain::freeze(Machine& machine, SavedMachine& record, const std::vector<Disk>& disks,
                            const std::vector<Chain>& chains) {
    // For job 57 of web01 this ends in web01_57. If such an overlay lies beside any of the disks,
    // the name becomes web01_570, then web01_5700, and it is the same for all disks.
    std::string snapshot = "dozuze_backup_snapshot_" + record.name + "_" + std::to_string(job_->JobId);
    JOB_MESSAGE(job_->context, JOB_INFO, "do snapshot for vmname:%s. snapshotname:%s\n", record.name.c_str(),
                snapshot.c_str());
    // A new catalog counts its jobs from 1 again.
    auto is_taken = [&](const Disk& disk) { return access(overlay_path(disk.source, snapshot).c_str(), F_OK) == 0; };
    while (std::any_of(disks.begin(), disks.end(), is_taken)) snapshot += "0";

    for (size_t i = 0; i < disks.size(); i++) {
        if (!disks[i].is_written()) continue;
        const std::string path = overlay_path(disks[i].source, snapshot);
        // The image on top of the chain is the one that the new overlay will stand on.
        record.frozen.push_back({disks[i].target, path, chains[i][0]});
        record.saved.pending.push_back(path);
        record.saved.overlays.push_back(path);
    }
    const bool must_stay = record.frozen.empty() || machine.needs_its_images(); // and not change until they are saved
    const bool has_room = std::all_of(record.frozen.begin(), record.frozen.end(), [](const Machine::Overlay& disk) {
        return ::has_room({{disk.path, "qcow2"}, disk.below});
    });
    // A machine that is off writes nothing, so a lack of room refuses only an active one.
    if (must_stay || (machine.is_active() && !has_room)) {
        record.frozen.clear();
        // Takes back the paths that the loop above has added to the lists, for no such overlay
        // will be made. With frozen empty, release_machine() has nothing to undo either.
        record.saved.load();
        return must_stay || fail("there is no room beside the images of " + record.name +
                                 " for what it writes while they are saved");
    }
    // The list is written before the first overlay exists. If the daemon dies during the freeze, a
    // later job finds the paths in pending and can take the machine back.
    record.saved.uuid = machine.uuid();
    if (!record.saved.save()) return fail("can't write the list of overlays of " + record.name);
    watch_machines();
    DomainXml description;
    if (!machine.describe(description) || !machine.freeze(snapshot, description.disks(), record.frozen)) {
        // record.frozen stays filled here and below: some disks may already be on their overlays,
        // and release_machine() takes them back.
        return fail("do snapshot for vmname[" + record.name + "] failed:" + machine.error());
    }
    // Only now do the images below have overlays on top of them, so only now can they lose their
    // right to write.
    if (!machine.mend(record.saved))
        return fail("the images of " + record.name + " can't be guarded: " + machine.error());
    JOB_MESSAGE(job_->context, JOB_INFO, "do %ssnapshot for vmname:%s OK\n", is_full() ? "" : "inc ",
                record.name.c_str());
    return true;
}

void VirtualizeMain::list_files(SavedMachine& record, const std::vector<Disk>& disks, const std::vector<Chain>& chains,
                                const std::string& description) {
    std::vector<SDomainInfo> images;
    size_t longest = 0;
    for (size_t i = 0; i < disks.size(); i++) {
        const std::string& target = disks[i].target;
        const auto frozen = std::find_if(record.frozen.begin(), record.frozen.end(),
                                         [&](const Machine::Overlay& each) { return each.target == target; });
        // After a Full or Differential the machine goes back to its images, so the list names the
        // new overlay only for an Incremental.
        const bool stays_on_overlay = frozen != record.frozen.end() && !is_full();
        Chain chain = chains[i];
        // Measured before the overlay is put in, because the second loop goes through the chains
        // without it.
        longest = std::max(longest, chain.size());
        if (stays_on_overlay) chain.insert(chain.begin(), {frozen->path, ""});
        // In a chain of three, n % 3 gives 1, 2 and 0, and the images below these are 2, none and
        // 1. A single image gives 0, with none below.
        for (size_t n = 1; n <= chain.size(); n++) { // the one on top comes last
            const size_t image = n % chain.size();
            const std::string &path = chain[image].path, below = image + 1 < chain.size() ? chain[image + 1].path : "";
            // The new overlay gets no content: the machine goes on writing to it, and this job
            // doesn't save it.
            images.push_back({target, path, below, image == 0 && stays_on_overlay ? "" : content_of(path)});
            PLUGIN_LOG(PL_DEBUG, "Target=%s, source:%s, backing file:%s", target.c_str(), path.c_str(), below.c_str());
        }
    }
    // Null, for a Full or when nothing is known of the job before, means that every image is
    // saved.
    const ImageStates* before = is_full() ? nullptr : record.saved.of_job(get_job_text(job_->context, bVarPrevJobName));
    // Those that others may stand on first: a restore is refused there, if at all.
    for (size_t depth = longest; depth-- > 0;) {
        // Chains of three and one images are walked at depth 2, 1 and 0, and the shorter one joins
        // in at 0.
        for (const Chain& chain : chains) {
            if (depth >= chain.size()) continue;
            // The state is taken before the image is read, so that has_changed() notices whatever
            // happens to it from here on.
            const std::string &path = chain[depth].path, state = state_of(path);
            if (!record.images.emplace(path, state).second) continue; // two disks may stand on one image
            // An image that is as the job before left it isn't sent again. It is still in
            // record.images, so it is watched, and the next Incremental can compare with it.
            if (!before || !before->contains(path) || before->at(path) != state) vtBackupFile_.push_back({path, ""});
        }
    }
    // This path and the next are only names for the items. Their text must not be empty, or
    // pluginIoOpen() would look for such a file.
    vtBackupFile_.push_back(
        {"/tmp/" + record.name + "_domaininfo_" + std::to_string(job_->JobId) + ".conf", domainInfoToJsonStr(images)});
    vtBackupFile_.push_back({"/tmp/" + record.name + ".xml", description});
}

bool VirtualizeMain::prepare(SavedMachine& record) {
    const std::string& name = record.name;
    // Held until this function returns. startBackupFile() calls release_machine(), which may ask
    // for the same turn, only after that.
    const Turn turn(Turn::CHANGE, name, job_->jobcancel);
    // The wait also ends when the job is cancelled, so this has to be looked at before anything is
    // touched.
    if (job_->jobcancel) return fail(name + " is not saved: the job is cancelled");
    Machine machine(connection_.get(), name, commands_, job_->jobcancel);
    if (!machine.find()) return fail("vmname:" + name + " is no exsist");
    JOB_MESSAGE(job_->context, JOB_INFO, "vmname:%s is exsist\n", name.c_str());

    DomainXml description;
    std::vector<Disk> disks;
    record.saved.load();
    // The result isn't needed here: remove_overlays() mends again and reports what goes wrong.
    machine.mend(record.saved); // it may name images that have gone
    if (!read_disks(machine, record.saved, description, disks)) return false;
    if (machine.has_moved()) {
        warn({name + " has moved to another host: only what it left here is saved, which may be old"});
    }
    warn(remove_overlays(machine, record.saved, is_full()));
    for (const Disk& disk : disks) {
        // A disk that can't be made whole is no reason to fail: list_files() saves every image of
        // its chain.
        if (!is_full() || !disk.is_written() || machine.make_whole(disk.target)) continue;
        warn({name + ": disk " + disk.target + " is saved as it lies: " + machine.error()});
    }
    if (!read_disks(machine, record.saved, description, disks)) return false;
    const std::vector<Chain> chains = chains_of(description);
    if (job_->jobcancel) return fail(name + " is not saved: the job is cancelled"); // its merge isn't begun anew
    if (!freeze(machine, record, disks, chains)) return false;
    JOB_MESSAGE(job_->context, JOB_INFO, "Get BackupFileList\n");
    list_files(record, disks, chains, description.text());
    return true;
}

// --- After it -----------------------------------------------------------------------------------------------------------

// Somebody may have merged images by hand, or started a machine whose images could not be frozen.
bool VirtualizeMain::has_changed(const SavedMachine& record) {
    bool has_changed = false;
    for (const auto& [path, state] : record.images) {
        // An image whose state couldn't be told counts as changed, even if it still can't be told.
        if (!state.empty() && state_of(path) == state) continue;
        // An overlay of this job that is no longer there shows that the machine was taken back to
        // its images in the meantime, which changed them.
        const bool is_back = std::any_of(record.frozen.begin(), record.frozen.end(), [](const Machine::Overlay& disk) {
            return access(disk.path.c_str(), F_OK) != 0;
        });
        fail(path + " has changed while it was saved" +
             (is_back ? ": there was hardly room left for what " + record.name + " writes, and it went back to it"
                      : ""));
        has_changed = true;
    }
    return has_changed;
}

// Why a machine must not go on in its overlays once they are what the next Incremental starts from; empty when it may.
std::string VirtualizeMain::why_not_stay(const SavedMachine& record) {
    constexpr size_t MAX_IMAGES = 100; // a machine takes 200
    // Without overlays of this job there is nothing to go back from.
    if (record.frozen.empty()) return "";
    std::string error;
    connectDriver(job_->path_bits[1], connection_, error); // it had nothing to do for long
    Machine machine(connection_.get(), record.name, commands_, job_->jobcancel);
    // Here, each doubt is a reason to go back. A failed connection shows here, too, as the machine
    // isn't found then.
    if (!machine.find()) return "libvirt doesn't answer for it";
    if (!machine.is_stored()) return "it has no stored definition that could name them";
    if (machine.has_snapshots()) return "it has snapshots, which can take it back to its images";
    DomainXml description;
    if (!machine.describe(description)) return machine.error();
    for (const Chain& images : chains_of(description)) {
        if (images.size() > MAX_IMAGES) return "they have become too many";
        if (!has_room(images)) return "there is little room beside its images";
    }
    return "";
}

// The machine goes back to its images, or also to those of before earlier Incrementals. A cancelled job does this, too,
// so it has commands of its own. libvirt may be away for a moment.
void VirtualizeMain::go_back(SavedMachine& record, bool all) {
    constexpr int MAX_SECONDS = 300;
    Commands commands;
    Connection connection;
    std::vector<std::string> warnings;
    // The first try is always made. Others follow, a second apart and 300 in all at most, as long
    // as there is no connection, also when it breaks during the merges.
    for (int seconds = 0; seconds == 0 || (!is_connected(connection) && seconds < MAX_SECONDS); seconds++) {
        if (seconds > 0) commands.pause(1000);
        std::string error;
        const bool is_there = connectDriver(job_->path_bits[1], connection, error);
        Machine machine(connection.get(), record.name, commands, job_->jobcancel);
        // Only what the last try had to say is told.
        warnings.clear();
        if (is_there && machine.find()) {
            warnings = remove_overlays(machine, record.saved, all);
        } else if (!is_there || virGetLastErrorCode() != VIR_ERR_NO_DOMAIN) {
            warnings = {record.name + " stays on its overlays: " + (is_there ? machine.error() : error)};
        } else if (has_left_with_memory(record.name)) { // what else a machine leaves that has gone, the watch sees to
            for (const Machine::Overlay& disk : record.frozen) {
                warnings.push_back(record.name + " was saved to a file or has moved to another host: it goes on with " +
                                   disk.path);
            }
        }
    }
    // Cleared even if the machine stays on an overlay: this job doesn't try again. Its lists still
    // name the overlay, so the next job's remove_overlays() can deal with it.
    record.frozen.clear();
    warn(warnings);
}

// The current machine is done with.
void VirtualizeMain::release_machine() {
    // The record leaves the list first but lives until the end of this function, as its name is
    // needed to the last.
    const std::unique_ptr<SavedMachine> record = std::move(machines_.back());
    machines_.pop_back();
    if (!record->frozen.empty()) {
        const Turn turn(Turn::CHANGE, record->name, WAIT);
        record->saved.load(); // the watch may have changed it
        // Only overlays still pending are merged. Those of earlier Incrementals stay, as later
        // ones build on them.
        go_back(*record, false);
    }
    // This comes after the way back, so no other job gets the machine while its images are still
    // being merged.
    locked_.erase(record->name);
}

void VirtualizeMain::end_backup() {
    // Machines of a Full or Differential are released in endBackupFile() once their files are
    // read, so those that come here are normally an Incremental's.
    job_->end.when_saved([this] {
        for (const auto& record : machines_) {
            const Turn turn(Turn::CHANGE, record->name, WAIT);
            record->saved.load();
            const std::string reason = why_not_stay(*record);
            // The next Incremental finds these states by the job's name, in list_files(). If the
            // machine goes back below, the merges change its images, so they no longer match and
            // are saved again.
            record->saved.add_job(get_job_text(job_->context, bVarJobName), record->images);
            if (reason.empty()) {
                // From here on these overlays count as those of an earlier Incremental. With
                // frozen empty, too, release_machine() leaves the machine on them.
                record->saved.pending.clear();
                record->frozen.clear();
            } else {
                JOB_MESSAGE(job_->context, JOB_INFO,
                            "%s goes back from its overlays, and its next Incremental is a large one: %s\n",
                            record->name.c_str(), reason.c_str());
                go_back(*record, true);
            }
            // Unwritten, it lets the next job take this one's overlays away and save more than it had to.
            if (!record->saved.save()) PLUGIN_LOG(PL_ERROR, "can't keep what is saved of %s", record->name.c_str());
        }
    });
    // Machines that still have frozen overlays after this, because the job wasn't saved, go back
    // in the loop below. For the others it only gives up their turn.
    job_->end.end(job_->context);
    while (!machines_.empty()) release_machine();
    locked_.clear();
}

VirtualizeMain::~VirtualizeMain() {
    if (fd_ >= 0) close(fd_);
    while (!machines_.empty()) release_machine(); // the daemon didn't tell of the job's end
}

// --- Items --------------------------------------------------------------------------------------------------------------

bRC VirtualizeMain::startBackupFile(save_pkt* sp) {
    if (job_->path_bits.size() < 2) return fail("Unknow driverType"), bRC_Error;
    // Both are 0 at first, and a machine that couldn't be prepared leaves no files. So the loop
    // goes on to the next machine until one has something to save or none is left.
    while (nFileIndex_ == vtBackupFile_.size()) {
        if (vtBackupVM_.empty()) {
            // If every machine was refused, each has had its message already.
            if (!job_->end.has_failed()) fail("no have backup vm");
            job_->end.end_command(job_->context);
            return bRC_Skip;
        }
        const std::string name = vtBackupVM_.front();
        vtBackupVM_.erase(vtBackupVM_.begin());
        vtBackupFile_.clear();
        nFileIndex_ = 0;
        if (std::string error; !connectDriver(job_->path_bits[1], connection_, error))
            return fail("connectDriver failed:" + error), bRC_Error;
        if (job_->jobcancel) return bRC_Error;
        machines_.push_back(std::make_unique<SavedMachine>(name));
        if (!prepare(*machines_.back())) release_machine();
    }
    // The index is now one ahead: pluginIoOpen() and pluginIoRead() take the current file at
    // nFileIndex_ - 1.
    const File& file = vtBackupFile_[nFileIndex_++];
    item_name_ = ITEM_ROOT + job_->path_bits[1] + "/" + machines_.back()->name + "/$" + file.path;
    PLUGIN_LOG(PL_DEBUG, "backup file:%s", item_name_.c_str());
    // These are bare pointers that are used after the return, so the name lives in a member.
    sp->fname = sp->link = item_name_.data();
    sp->type = FT_REG_FILE;
    sp->statp.st_mode = S_IFREG | 0700;
    sp->statp.st_size = -1;
    sp->statp.st_atime = sp->statp.st_mtime = sp->statp.st_ctime = time(nullptr);
    return bRC_OK;
}

bRC VirtualizeMain::endBackupFile() {
    // With the index at the end, the next startBackupFile() goes on to the next machine.
    if (has_changed(*machines_.back())) nFileIndex_ = vtBackupFile_.size(); // the rest of it need not be read
    if (nFileIndex_ < vtBackupFile_.size()) return bRC_More;
    // The images are read, so the machine can leave its overlays now. An Incremental's waits for
    // end_backup(), since only a saved job lets it stay there.
    if (is_full()) release_machine();
    if (!vtBackupVM_.empty()) return bRC_More;
    job_->end.end_command(job_->context);
    return bRC_OK;
}

// --- Data ---------------------------------------------------------------------------------------------------------------

bRC VirtualizeMain::pluginIoOpen(io_pkt* io) {
    const File& file = vtBackupFile_[nFileIndex_ - 1];
    position_ = 0;
    // fd_ stays -1, by which pluginIoRead() knows that the data come from the text.
    if (!file.text.empty()) return answer_io(io, 0);
    JOB_MESSAGE(job_->context, JOB_INFO, "open filename:%s\n", file.path.c_str());
    fd_ = open(file.path.c_str(), O_RDONLY | O_CLOEXEC);
    if (fd_ < 0) {
        // fail() writes messages, which may change errno.
        const int error = errno;
        fail("can not open file:" + file.path + ": " + strerror(error));
        return answer_io(io, -1, error);
    }
    posix_fadvise(fd_, 0, 0, POSIX_FADV_SEQUENTIAL);
    return answer_io(io, fd_);
}

bRC VirtualizeMain::pluginIoRead(io_pkt* io) {
    if (fd_ >= 0) {
        const ssize_t count = read(fd_, io->buf, static_cast<size_t>(io->count));
        return answer_io(io, static_cast<int>(count), count < 0 ? errno : 0);
    }
    const std::string& text = vtBackupFile_[nFileIndex_ - 1].text;
    // position_ never passes the end, so the difference can't wrap. Ten bytes read through a
    // buffer of four give 4, 4, 2 and then 0, which ends the file.
    const size_t count = std::min(text.size() - position_, static_cast<size_t>(io->count));
    memcpy(io->buf, text.data() + position_, count);
    position_ += count;
    return answer_io(io, static_cast<int>(count));
}

bRC VirtualizeMain::pluginIoClose(io_pkt* io) {
    // Nothing is open after a text or a failed open. Without the -1 below, the next text would be
    // read from a closed descriptor.
    if (fd_ >= 0) close(fd_);
    fd_ = -1;
    return answer_io(io, 0);
}
