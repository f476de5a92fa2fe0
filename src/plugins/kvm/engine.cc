// Hands a machine's images and descriptions to a backup job, one after the other.
#include "plugins/kvm/engine.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <condition_variable>
#include <cstring>
#include <ctime>
#include <mutex>
#include <set>

#include "plugins/common/plugin_util.h"

// --- One job at a time for each machine ---------------------------------------------------------------------------------

static std::mutex busy_mutex; // guards busy_machines
static std::condition_variable busy_change;
static std::set<std::string> busy_machines;

// A job that has another machine already doesn't wait: the job that it would wait for may be waiting for that one.
bool VirtualizeMain::lock_machine(const std::string& name) {
    std::unique_lock lock(busy_mutex);
    if (machines_.empty()) {
        busy_change.wait(lock, [&] { return !busy_machines.contains(name) || job_->jobcancel; });
    }
    return !job_->jobcancel && busy_machines.insert(name).second;
}

void VirtualizeMain::unlock_machine(const std::string& name) {
    std::lock_guard lock(busy_mutex);
    busy_machines.erase(name);
    busy_change.notify_all();
}

void VirtualizeMain::stop() {
    commands_.stop();
    std::lock_guard lock(busy_mutex);
    busy_change.notify_all();
}

// --- Preparing a machine ------------------------------------------------------------------------------------------------

bool VirtualizeMain::fail(const std::string& message) {
    PLUGIN_LOG(PL_ERROR, "%s", message.c_str());
    JOB_MESSAGE(job_->context, JOB_FATAL, "%s\n", message.c_str());
    job_->end.item_failed();
    return false;
}

void VirtualizeMain::getBackupVM() {
    vtBackupVM_.clear();
    if (job_->path_bits.size() > 2) SplitString(job_->path_bits[2], '$', vtBackupVM_);
    PLUGIN_LOG(PL_DEBUG, "Backup VM nums:%d", static_cast<int>(vtBackupVM_.size()));
}

bool VirtualizeMain::connect() {
    if (is_connected(connection_)) return true;
    std::string error;
    connection_ = connectDriver(job_->path_bits[1], error);
    return connection_ || fail("connectDriver failed:" + error);
}

// Those of a job that failed together with the daemon, or whose machine couldn't go back then.
void VirtualizeMain::remove_old_overlays(Machine& machine, SavedMachine& record) {
    if (record.saved.pending.empty()) return;
    std::vector<std::string> left;
    for (const std::string& overlay : record.saved.pending) {
        if (machine.leave_overlay(overlay)) continue;
        JOB_MESSAGE(job_->context, JOB_WARNING, "%s: the overlay %s stays: %s\n", record.name.c_str(), overlay.c_str(),
                    machine.error().c_str());
        left.push_back(overlay);
    }
    record.saved.pending = left;
    record.saved.save();
}

bool VirtualizeMain::read_disks(Machine& machine, DomainXml& description, std::vector<Disk>& disks) {
    if (!machine.describe(description)) return fail("no description of " + machine.name() + ": " + machine.error());
    disks = description.disks();
    std::erase_if(disks, [](const Disk& disk) { return disk.device == "cdrom" || disk.source.empty(); });
    if (disks.empty()) return fail(machine.name() + " have not files");
    for (const Disk& disk : disks) {
        if (disk.type != "file") return fail("disk " + disk.target + " lies in no file but in " + disk.source);
        if (disk.is_shared) return fail("disk " + disk.target + " is shared: others would go on writing to it");
    }
    return true;
}

// Afterwards each disk has one image, which holds all of it: the one that it had before any Incremental.
bool VirtualizeMain::merge_images(Machine& machine, const std::vector<Disk>& disks) {
    for (const Disk& disk : disks) {
        if (!disk.is_written()) continue;
        Disk now;
        Chain chain;
        if (!machine.read_disk(disk.target, now, chain)) return false;
        const auto own =
            std::find_if(chain.begin(), chain.end(), [](const Image& image) { return !is_overlay(image.path); });
        if (own != chain.end() && own != chain.begin() && !machine.merge_into(disk.target, own->path)) return false;
        if (!machine.make_whole(disk.target)) return false;
    }
    return true;
}

bool VirtualizeMain::list_images(const std::vector<Disk>& disks, std::vector<Chain>& chains) {
    for (const Disk& disk : disks) {
        if (!read_chain({disk.source, disk.format}, chains.emplace_back())) {
            return fail("can't read the images of " + disk.source + ": " + strerror(errno));
        }
    }
    return true;
}

bool VirtualizeMain::freeze(Machine& machine, SavedMachine& record, const std::vector<Disk>& disks,
                            const std::vector<Chain>& chains) {
    std::string snapshot = "dozuze_backup_snapshot_" + record.name + "_" + std::to_string(job_->JobId);
    JOB_MESSAGE(job_->context, JOB_INFO, "do snapshot for vmname:%s. snapshotname:%s\n", record.name.c_str(),
                snapshot.c_str());
    // A new catalog counts its jobs from 1 again.
    auto is_taken = [&](const Disk& disk) { return access(overlay_path(disk.source, snapshot).c_str(), F_OK) == 0; };
    while (std::any_of(disks.begin(), disks.end(), is_taken)) snapshot += "0";

    std::vector<Machine::Overlay> overlays;
    for (size_t i = 0; i < disks.size(); i++) {
        if (!disks[i].is_written()) continue;
        overlays.push_back({disks[i].target, overlay_path(disks[i].source, snapshot)});
        record.frozen.push_back({disks[i].target, overlays.back().path, chains[i][0].path});
        record.saved.pending.push_back(overlays.back().path);
    }
    // A machine whose memory is saved goes on with the images that it had. So they stay, and must not change until they are
    // saved.
    if (overlays.empty() || machine.has_saved_memory()) {
        record.frozen.clear();
        record.saved.load();
        return true;
    }
    if (!record.saved.save()) return fail("can't write the list of overlays of " + record.name);
    DomainXml description;
    if (!machine.describe(description) || !machine.freeze(snapshot, description.disks(), overlays)) {
        return fail("do snapshot for vmname[" + record.name + "] failed:" + machine.error());
    }
    JOB_MESSAGE(job_->context, JOB_INFO, "do %ssnapshot for vmname:%s OK\n", is_full() ? "" : "inc ",
                record.name.c_str());
    return true;
}

void VirtualizeMain::list_files(SavedMachine& record, const std::vector<Disk>& disks, const std::vector<Chain>& chains,
                                const std::string& description) {
    const ImageStates* before = is_full() ? nullptr : record.saved.of_job(get_job_text(job_->context, bVarPrevJobName));
    auto is_saved = [&](const std::string& path, const std::string& state) {
        if (!before) return false;
        const auto found = before->find(path);
        return found != before->end() && found->second == state;
    };
    std::vector<SDomainInfo> images;
    for (size_t i = 0; i < disks.size(); i++) {
        const Chain& chain = chains[i];
        const std::string& target = disks[i].target;
        auto add = [&](size_t image) {
            images.push_back({target, chain[image].path, image + 1 < chain.size() ? chain[image + 1].path : ""});
        };
        const auto frozen = std::find_if(record.frozen.begin(), record.frozen.end(),
                                         [&](const Frozen& each) { return each.target == target; });
        const bool stays_on_top = frozen == record.frozen.end() || is_full();
        for (size_t image = stays_on_top ? 1 : 0; image < chain.size(); image++) add(image);
        if (stays_on_top) {
            add(0);
        } else {
            images.push_back({target, frozen->overlay, frozen->image});
        }
        for (const Image& image : chain) {
            const std::string state = state_of(image.path);
            if (!record.images.emplace(image.path, state).second) continue; // two disks may stand on one image
            if (!is_saved(image.path, state)) vtBackupFile_.push_back({image.path, ""});
        }
    }
    vtBackupFile_.push_back(
        {"/tmp/" + record.name + "_domaininfo_" + std::to_string(job_->JobId) + ".conf", domainInfoToJsonStr(images)});
    vtBackupFile_.push_back({"/tmp/" + record.name + ".xml", description});
}

bool VirtualizeMain::prepare(const std::string& name) {
    vtBackupFile_.clear();
    nFileIndex_ = 0;
    if (!lock_machine(name)) return fail("another job is saving " + name);
    SavedMachine& record = *machines_.emplace_back(std::make_unique<SavedMachine>(name));
    Machine machine(connection_.get(), name, commands_);
    if (!machine.find()) return fail("vmname:" + name + " is no exsist");
    JOB_MESSAGE(job_->context, JOB_INFO, "vmname:%s is exsist\n", name.c_str());

    record.saved.load();
    remove_old_overlays(machine, record);
    DomainXml description;
    std::vector<Disk> disks;
    if (!read_disks(machine, description, disks)) return false;
    if (is_full()) {
        if (!merge_images(machine, disks)) return fail("can't merge the images of " + name + ": " + machine.error());
        if (!read_disks(machine, description, disks)) return false;
    }
    std::vector<Chain> chains;
    if (!list_images(disks, chains) || !freeze(machine, record, disks, chains)) return false;
    JOB_MESSAGE(job_->context, JOB_INFO, "Get BackupFileList\n");
    list_files(record, disks, chains, description.text());
    return true;
}

// --- After it -----------------------------------------------------------------------------------------------------------

// Somebody may have merged images by hand, or started a machine whose images could not be frozen.
void VirtualizeMain::check_images(const SavedMachine& record) {
    for (const auto& [path, state] : record.images) {
        if (state.empty() || state_of(path) != state) fail(path + " has changed while it was saved");
    }
}

// The machine goes back to its images. A cancelled job does this, too, so it has commands of its own.
void VirtualizeMain::go_back(SavedMachine& record) {
    if (record.frozen.empty()) return;
    std::string error;
    Commands commands;
    if (!is_connected(connection_)) connection_ = connectDriver(job_->path_bits[1], error);
    Machine machine(connection_.get(), record.name, commands);
    if (!connection_ || !machine.find()) {
        JOB_MESSAGE(job_->context, JOB_WARNING, "%s stays on its overlays: %s\n", record.name.c_str(),
                    connection_ ? machine.error().c_str() : error.c_str());
        return;
    }
    remove_old_overlays(machine, record);
    record.frozen.clear();
}

void VirtualizeMain::end_backup() {
    job_->end.when_saved([this] {
        if (is_full()) return;
        for (const auto& record : machines_) {
            record->saved.pending.clear();
            record->saved.add_job(get_job_text(job_->context, bVarJobName), record->images);
            // Unwritten, it lets the next job take this one's overlays away and save more than it had to.
            if (!record->saved.save()) PLUGIN_LOG(PL_ERROR, "can't keep what is saved of %s", record->name.c_str());
            record->frozen.clear();
        }
    });
    job_->end.end(job_->context);
    for (const auto& record : machines_) {
        go_back(*record);
        unlock_machine(record->name);
    }
    machines_.clear();
}

VirtualizeMain::~VirtualizeMain() {
    if (fd_ >= 0) close(fd_);
    for (const auto& record : machines_) { // the daemon didn't tell of the job's end
        go_back(*record);
        unlock_machine(record->name);
    }
}

// --- Items --------------------------------------------------------------------------------------------------------------

bRC VirtualizeMain::startBackupFile(save_pkt* sp) {
    if (nFileIndex_ == vtBackupFile_.size()) {
        if (vtBackupVM_.empty()) return fail("no have backup vm"), bRC_Error;
        if (job_->path_bits.size() < 2) return fail("Unknow driverType"), bRC_Error;
        const std::string name = vtBackupVM_.front();
        vtBackupVM_.erase(vtBackupVM_.begin());
        if (!connect() || !prepare(name)) return bRC_Error;
    }
    const File& file = vtBackupFile_[nFileIndex_++];
    item_name_ = ITEM_ROOT + job_->path_bits[1] + "/" + machines_.back()->name + "/$" + file.path;
    PLUGIN_LOG(PL_DEBUG, "backup file:%s", item_name_.c_str());
    sp->fname = sp->link = item_name_.data();
    sp->type = FT_REG_FILE;
    sp->statp.st_mode = S_IFREG | 0700;
    sp->statp.st_size = -1;
    sp->statp.st_atime = sp->statp.st_mtime = sp->statp.st_ctime = time(nullptr);
    return bRC_OK;
}

bRC VirtualizeMain::endBackupFile() {
    if (nFileIndex_ < vtBackupFile_.size()) return bRC_More;
    check_images(*machines_.back());
    if (is_full()) {
        go_back(*machines_.back());
        unlock_machine(machines_.back()->name);
        machines_.pop_back();
    }
    return vtBackupVM_.empty() ? bRC_OK : bRC_More;
}

// --- Data ---------------------------------------------------------------------------------------------------------------

bRC VirtualizeMain::pluginIoOpen(io_pkt* io) {
    const File& file = vtBackupFile_[nFileIndex_ - 1];
    position_ = 0;
    if (!file.text.empty()) return answer_io(io, 0);
    JOB_MESSAGE(job_->context, JOB_INFO, "open filename:%s\n", file.path.c_str());
    fd_ = open(file.path.c_str(), O_RDONLY | O_CLOEXEC);
    if (fd_ < 0) {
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
    const size_t count = std::min(text.size() - position_, static_cast<size_t>(io->count));
    memcpy(io->buf, text.data() + position_, count);
    position_ += count;
    return answer_io(io, static_cast<int>(count));
}

bRC VirtualizeMain::pluginIoClose(io_pkt* io) {
    if (fd_ >= 0) close(fd_);
    fd_ = -1;
    return answer_io(io, 0);
}
