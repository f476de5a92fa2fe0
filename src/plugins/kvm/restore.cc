// Brings a machine's images back and defines it.
#include "plugins/kvm/restore.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <iterator>
#include <utility>

#include "plugins/common/plugin_util.h"
#include "plugins/kvm/image_users.h"
#include "plugins/kvm/machine_watch.h"
#include "plugins/kvm/saved_images.h"

bool MachineRestore::fail(const std::string& message) {
    need_end_restore_ = false;
    PLUGIN_LOG(PL_ERROR, "%s", message.c_str());
    JOB_MESSAGE(job_->context, JOB_FATAL, "%s\n", message.c_str());
    return false;
}

// --- Options ------------------------------------------------------------------------------------------------------------

bRC MachineRestore::read_options(const char* text) {
    std::vector<std::string> fields;
    if (SplitString(text, '$', fields) < 7 || fields[0] != "virtual:") return fail("invalid restore option"), bRC_Error;
    driver_type_ = fields[1];
    mode_ = fields[2] == "R" || fields[2] == "B" || (fields[2] == "N" && fields.size() > 7) ? fields[2][0] : 'F';
    is_over_ = mode_ == 'R' && get_job_text(job_->context, bVarWhere).empty();
    last_restore_ = fields[5] == "Y";
    old_name_ = fields[6];
    if (mode_ == 'N') new_name_ = fields[7];
    JOB_MESSAGE(job_->context, JOB_DEBUG, "DriverType:%s oldvmname:%s newvmname:%s\n", driver_type_.c_str(),
                old_name_.c_str(), new_name_.c_str());
    return mode_ == 'F' || check_machine() ? bRC_OK : bRC_Error;
}

bool MachineRestore::connect() {
    std::string error;
    return connectDriver(driver_type_, connection_, error) || fail("connectDriver failed:" + error);
}

bool MachineRestore::hold_machine() {
    if (hold_) return true;
    hold_.emplace(Turn::JOB, old_name_, DONT_WAIT);
    if (!*hold_) {
        JOB_MESSAGE(job_->context, JOB_INFO, "Another job is at work on %s: this one waits for its end.\n",
                    old_name_.c_str());
        hold_.emplace(Turn::JOB, old_name_, job_->jobcancel);
    }
    turn_.emplace(Turn::CHANGE, old_name_, job_->jobcancel);
    return (*hold_ && *turn_) || fail("cancelled");
}

// A disk that was taken out of the machine may be another one's by now, and both would write to it. A clone that stands on the disk's
// own image alone has nothing to fear.
bool MachineRestore::check_former_disks() {
    SavedImages saved(old_name_);
    saved.load();
    for (const std::string& own : saved.own_images()) {
        std::vector<std::string> images = {own};
        for (size_t i = 0; i < images.size(); i++) {
            bool is_needed = false;
            for (const ImageUse& use : uses_of_image(connection_.get(), images[i])) {
                if (use.machine.empty() || use.machine == old_name_) continue;
                if (i > 0 || !use.is_above) {
                    return fail(images[i] + " is a disk of " + use.text() + " by now: restore " + old_name_ +
                                " as a new machine");
                }
                is_needed = true;
            }
            // Maybe by one of its overlays: whoever has one of these stands on the own image, too.
            if (is_needed) std::ranges::copy(saved.overlays_on(own, false), std::back_inserter(images));
        }
    }
    return true;
}

// Before anything is written: what the restore would take away from a machine of this host.
bool MachineRestore::check_machine() {
    const std::string& name = mode_ == 'N' ? new_name_ : old_name_;
    if (is_over_ && !hold_machine()) return false;
    if (!connect() || (mode_ != 'N' && !check_former_disks())) return false;
    Machine machine(connection_.get(), name, commands_, job_->jobcancel);
    if (!machine.find()) return true;
    if (!is_over_) return fail("domain:" + name + " already exist");
    if (machine.is_active()) return fail(name + " isn't shut off: a restore would damage its disks");
    if (virDomainSnapshotNum(Domain(virDomainLookupByName(connection_.get(), name.c_str())).get(), 0) != 0) {
        return fail(name + " has snapshots, which would be lost: delete them first with \"virsh snapshot-delete " +
                    name + " NAME\", or restore it as a new machine");
    }
    DomainXml description;
    if (!machine.describe(description)) return fail("no description of " + name + ": " + machine.error());
    for (const Chain& chain : chains_of(description)) {
        for (const Image& image : chain) {
            if (const std::string user = user_of(image.path); !user.empty()) {
                return fail(image.path + " is used by " + user + ": restore " + name + " as a new machine");
            }
            if (!is_overlay(image.path)) break; // what lies below may be others', and is let alone then
        }
    }
    return true;
}

// --- Where a file goes --------------------------------------------------------------------------------------------------

// An image over which a restore goes: its folder may have had another name as it was saved, or have two.
std::string MachineRestore::real_name(const std::string& image) const {
    std::error_code error;
    const std::filesystem::path path = image;
    const auto folder = std::filesystem::weakly_canonical(path.parent_path(), error);
    return !is_over_ || image.empty() || error ? image : (folder / path.filename()).string();
}

bRC MachineRestore::createFile(restore_pkt* rp) {
    location_ = rp->where;
    while (location_.ends_with('/')) location_.pop_back();
    if (!is_over_ && location_.empty()) {
        JOB_MESSAGE(job_->context, JOB_INFO, "A new machine needs a folder for its disks: use where=.\n");
        return fail("restorePath is null when restore mode is not R"), bRC_Error;
    }

    // <location>/@VIRTUAL/QEMU/web01/$/var/lib/libvirt/images/web01.qcow2
    const std::string name = rp->ofname;
    const size_t root = name.find(ITEM_ROOT), mark = name.find("/$/", root);
    if (root == name.npos || mark == name.npos) return fail("can't restore " + name), bRC_Error;
    name_ = name.substr(name.rfind('/', mark - 1) + 1, mark - name.rfind('/', mark - 1) - 1);
    source_file_ = name.substr(mark + 2);
    path_ = location_ + source_file_;
    if (!location_.empty()) JOB_MESSAGE(job_->context, JOB_DEBUG, "restore to:%s\n", location_.c_str());

    if (is_over_ && name_ != old_name_) { // nobody has looked whether that one may be overwritten
        if (others_.insert(name_).second) {
            JOB_MESSAGE(job_->context, JOB_WARNING, "%s is not restored: the options name %s\n", name_.c_str(),
                        old_name_.c_str());
        }
        rp->create_status = CREATE_SKIP;
        return bRC_OK;
    }
    const bool is_description = source_file_ == "/tmp/" + name_ + ".xml";
    const bool is_domain_info =
        source_file_.starts_with("/tmp/" + name_ + "_domaininfo_") && source_file_.ends_with(".conf");
    is_image_ = !is_description && !is_domain_info;
    if (is_over_ && is_image_) path_ = source_file_ = real_name(source_file_);
    // They are for this job alone, and what has their names in "/tmp" is somebody else's.
    if (is_over_ && !is_image_) {
        path_ = SavedImages::folder() + "restored_" + std::to_string(job_->JobId) + (is_description ? ".xml" : ".conf");
    }
    const bool replaces = rp->replace != 'n' && rp->replace != 'w' && rp->replace != 'o';
    if (const std::string there = replaces ? "" : what_is_there(); !there.empty())
        return fail(there + " is there already, and stays as it is: replace=always restores over it"), bRC_Error;
    if (name_ == old_name_ && is_description) description_ = path_;
    if (name_ == old_name_ && is_domain_info) domain_info_ = path_;
    rp->create_status = CREATE_WITH_DATA;
    return bRC_OK;
}

// What a restore of the current file would take the place of; empty when that is nothing.
std::string MachineRestore::what_is_there() {
    if (is_over_ && Domain(virDomainLookupByName(connection_.get(), old_name_.c_str()))) return old_name_;
    const bool is_own = std::any_of(vtRestore_.begin(), vtRestore_.end(),
                                    [&](const SRestore& image) { return image.strRestoreFile == path_; });
    return is_image_ && !is_own && access(path_.c_str(), F_OK) == 0 ? path_ : "";
}

// Who else needs an image as it is; empty when nobody does, or when there is no libvirt. Files in the restore's folder
// that stand on it are those of an earlier restore.
std::string MachineRestore::user_of(const std::string& path) {
    std::string error;
    if (access(path.c_str(), F_OK) != 0 || !connectDriver("QEMU", connection_, error)) return "";
    return other_user(connection_.get(), path, is_over_ ? old_name_ : "", Change::OVERWRITE);
}

// --- Data ---------------------------------------------------------------------------------------------------------------

// A running machine holds a lock on its images, and one that is starting needs one.
static bool lock_image(int fd, short type) {
    struct flock lock = {};
    lock.l_type = type;
    return fcntl(fd, F_OFD_SETLK, &lock) == 0 || (errno != EAGAIN && errno != EACCES);
}

// A program that is just being started still has the file, and would keep the lock.
static void close_image(int fd) {
    lock_image(fd, F_UNLCK);
    close(fd);
}

// With it the machine would go on on disks that it doesn't know.
bool MachineRestore::drop_saved_memory() {
    const Domain domain(virDomainLookupByName(connection_.get(), old_name_.c_str()));
    return !domain || virDomainHasManagedSaveImage(domain.get(), 0) != 1 ||
           virDomainManagedSaveRemove(domain.get(), 0) == 0 ||
           fail("the saved memory of " + old_name_ + " can't be removed: " + libvirt_error());
}

// What stood on a disk's own image is worth nothing once that is overwritten, and its room may be needed.
void MachineRestore::remove_overlays_on(const std::string& image) {
    SavedImages saved(old_name_);
    saved.load();
    for (const std::string& overlay : saved.overlays_on(image, false)) {
        const bool is_restored = std::any_of(vtRestore_.begin(), vtRestore_.end(),
                                             [&](const SRestore& each) { return each.strWrittenFile == overlay; });
        if (!is_restored && other_user(connection_.get(), overlay, old_name_, Change::REMOVE).empty())
            unlink(overlay.c_str());
    }
}

bool MachineRestore::open_image(const std::string& path) {
    const std::string user = user_of(path);
    if (!user.empty() && !is_over_) return fail(path + " is used by " + user + ": it isn't overwritten");
    std::erase_if(vtRestore_, [&](const SRestore& image) { // an earlier state of it, of the same chain
        return image.strRestoreFile == path && (close_image(image.fd), true);
    });
    // Over a machine all have other names until all are there: so nothing can start on half of them, and an overlay that doesn't fit
    // replaces nothing. Names of overlays, so that nobody takes them for clones of what they stand on.
    std::string written = path;
    if (is_over_ && user.empty()) {
        const std::string number = is_overlay(path) ? path.substr(path.rfind('_')) : "_0";
        written = overlay_path(path, "dozuze_backup_snapshot_restored" + number);
    }
    const bool lies_beside = is_overlay(path) || access(path.c_str(), F_OK) != 0;
    const int mode = (user.empty() ? O_WRONLY | O_CREAT : O_RDONLY) | O_CLOEXEC | O_NONBLOCK;
    const int fd = open((lies_beside ? written : path).c_str(), mode, is_over_ ? 0400 : 0600);
    struct stat now;
    if (fd < 0) return fail("can not open file:" + path + ": " + strerror(errno));
    vtRestore_.push_back({source_file_, path, written, fd, !user.empty()});
    if (fstat(fd, &now) != 0 || !S_ISREG(now.st_mode)) return fail(path + " is no ordinary file");
    if (user.empty()) {
        if (!lock_image(fd, F_WRLCK)) return fail(path + " is in use: it isn't overwritten");
        if (is_over_ && !drop_saved_memory()) return false;
        // An earlier restore has left it, and it was guarded since.
        if (!is_over_) fchmod(fd, (now.st_mode & 07777) | S_IWUSR);
        if (is_over_ && !lies_beside) remove_overlays_on(path);
        if (is_over_ && !is_overlay(path) && !std::exchange(has_told_, true)) {
            JOB_MESSAGE(
                job_->context, JOB_INFO,
                "%s doesn't start until all is restored. If this breaks off, restore it again, from the Full on\n",
                old_name_.c_str());
        }
        if ((!lies_beside && rename(path.c_str(), written.c_str()) != 0) || ftruncate(fd, 0) != 0)
            return fail("can not open file:" + path + ": " + strerror(errno));
    }
    fd_ = fd; // not before: a file that is refused must not be touched by its close
    return true;
}

// Never one that is there already: in "/tmp" anybody may have put it, and it says what will run here.
bool MachineRestore::open_text(const std::string& path) {
    unlink(path.c_str());
    fd_ = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600);
    return fd_ >= 0 || fail("can not open file:" + path + ": " + strerror(errno));
}

bRC MachineRestore::fail_io(io_pkt* io, const std::string& what) {
    const int error = errno;
    fail(what + path_ + ": " + strerror(error));
    return answer_io(io, -1, error);
}

bRC MachineRestore::pluginIoOpen(io_pkt* io) {
    PLUGIN_LOG(PL_DEBUG, "open restorefile:%s", path_.c_str());
    position_ = 0;
    is_opened_ = true;
    is_whole_ = false;
    std::error_code error;
    std::filesystem::create_directories(std::filesystem::path(path_).parent_path(), error);
    errno = error.value();
    if (error) return fail_io(io, "can not create directory:");
    if (is_image_ ? open_image(path_) : open_text(path_)) return answer_io(io, fd_);
    return answer_io(io, -1, errno ? errno : EBUSY);
}

bool MachineRestore::write(const char* data, size_t size, int64_t position) {
    for (size_t done = 0; done < size;) {
        const ssize_t count = pwrite(fd_, data + done, size - done, position + static_cast<off_t>(done));
        if (count < 0 && errno == EINTR && !job_->jobcancel) continue;
        if (count == 0) errno = EIO;
        if (count <= 0) return false;
        done += static_cast<size_t>(count);
    }
    return true;
}

static bool is_there(int fd, const char* data, size_t size, int64_t position) {
    std::vector<char> present(size);
    for (size_t done = 0; done < size;) {
        const ssize_t count = pread(fd, present.data() + done, size - done, position + static_cast<off_t>(done));
        if (count <= 0) return false;
        done += static_cast<size_t>(count);
    }
    return memcmp(present.data(), data, size) == 0;
}

bRC MachineRestore::pluginIoWrite(io_pkt* io) {
    const auto size = static_cast<size_t>(io->count);
    if (is_image_ && vtRestore_.back().is_compared) {
        if (!is_there(fd_, io->buf, size, position_)) {
            fail(path_ + " has changed since it was saved, and others use it: restore " + old_name_ +
                 " as a new machine");
            return answer_io(io, -1, EBUSY);
        }
    } else if (!(is_image_ && is_buf_zero(io->buf, size)) && !write(io->buf, size, position_)) {
        // The file was empty: zeros that are left out read as such, and take no room.
        return fail_io(io, "can not write file:");
    }
    position_ += io->count;
    return answer_io(io, io->count);
}

bRC MachineRestore::pluginIoClose(io_pkt* io) {
    if (fd_ < 0) return answer_io(io, 0);
    const bool done = !is_image_ || vtRestore_.back().is_compared || ftruncate(fd_, position_) == 0;
    const bRC answer = done ? answer_io(io, 0) : fail_io(io, "can not write file:");
    if (!is_image_) close(fd_);
    fd_ = -1;
    return answer;
}

// What the job knew of the images that came before it: those of later jobs may be other ones.
bool MachineRestore::read_domain_info() {
    std::string text;
    images_.clear();
    if (!ReadFile(domain_info_, text) || !jsonStrToVtDoaminInfo(text, images_))
        return fail(domain_info_ + " can't be read");
    for (SDomainInfo& image : images_) {
        image.strSource = real_name(image.strSource);
        image.strBackingFile = real_name(image.strBackingFile);
    }
    for (SRestore& restored : vtRestore_) {
        for (const SDomainInfo& image : images_) {
            if (restored.strContent.empty() && image.strSource == restored.strSourceFile)
                restored.strContent = image.strContent;
        }
    }
    return true;
}

bRC MachineRestore::endRestoreFile() {
    const bool cut = is_opened_ && !is_whole_, is_info = is_opened_ && path_ == domain_info_ && mode_ != 'F';
    is_opened_ = false;
    if (cut) return fail(path_ + " is not restored whole"), bRC_Error;
    return is_info && !read_domain_info() ? bRC_Error : bRC_OK;
}

void MachineRestore::close_images() {
    for (SRestore& image : vtRestore_) {
        if (image.fd >= 0) close_image(image.fd);
        image.fd = -1;
        if (is_overlay(image.strRestoreFile) && image.strWrittenFile != image.strRestoreFile)
            unlink(image.strWrittenFile.c_str());
    }
}

MachineRestore::~MachineRestore() {
    close_images();
    if (fd_ >= 0 && !is_image_) close(fd_);
    if (!is_over_) return;
    for (const std::string& text : {description_, domain_info_}) unlink(text.c_str());
}

// --- The images together ------------------------------------------------------------------------------------------------

const MachineRestore::SRestore* MachineRestore::find_restored(const std::string& source) const {
    const auto found = std::find_if(vtRestore_.begin(), vtRestore_.end(),
                                    [&](const SRestore& image) { return image.strSourceFile == source; });
    return found == vtRestore_.end() ? nullptr : &*found;
}

// An overlay that an earlier job of the chain brings, and the last one doesn't name any more, is no part of the disk.
bool MachineRestore::is_left_behind(const SRestore& image) const {
    const std::string& path = image.strSourceFile;
    auto has = [&](auto judge) { return std::any_of(images_.begin(), images_.end(), judge); };
    return is_overlay(path) &&
           has([&](const SDomainInfo& each) { return own_image(each.strSource) == own_image(path); }) &&
           !has([&](const SDomainInfo& each) { return each.strSource == path; });
}

// An Incremental brings what has changed. The rest must be there as it was then, or both together are no disk.
bool MachineRestore::check_lower_images() {
    std::set<std::string> targets; // disks of which something has come
    for (const SDomainInfo& image : images_) {
        if (find_restored(image.strSource)) targets.insert(image.strTarget);
    }
    for (const SDomainInfo& image : images_) {
        if (!targets.contains(image.strTarget) || image.strContent.empty()) continue;
        const SRestore* restored = find_restored(image.strSource);
        if (restored && restored->strContent.empty()) continue;
        const std::string path = location_ + image.strSource,
                          content = restored ? restored->strContent : content_of(path);
        if (content.empty()) {
            return fail("disk " + image.strTarget + " stands on " + path +
                        ", which is not restored: restore the earlier jobs first");
        }
        if (content != image.strContent) {
            return fail("disk " + image.strTarget + " stands on " + path +
                        ", which isn't as it was when it was saved: restore the earlier jobs first, from the Full on");
        }
    }
    std::erase_if(vtRestore_, [&](const SRestore& image) {
        return is_left_behind(image) && (close_image(image.fd), unlink(image.strWrittenFile.c_str()), true);
    });
    return true;
}

// The images of a chain name those that they stand on by the old paths, where the old machine's are.
bool MachineRestore::relink_images() {
    for (const SRestore& image : vtRestore_) {
        Image below;
        const Image restored =
            is_overlay(image.strSourceFile) ? overlay_at(image.strRestoreFile) : Image{image.strRestoreFile, "qcow2"};
        const auto record = std::find_if(images_.begin(), images_.end(), [&](const SDomainInfo& each) {
            return each.strSource == image.strSourceFile;
        });
        if (record == images_.end()) {
            // It is another machine's, or no part of the disk any more. Without any record a whole image can do.
            if (!images_.empty() || !read_backing(restored, below) || below.path.empty()) continue;
            return fail("Domain Info Path is null,please manaul backing file");
        }
        if (record->strBackingFile.empty()) continue;
        const std::string path = location_ + record->strBackingFile;
        if (access(path.c_str(), F_OK) != 0) {
            return fail(restored.path + " stands on " + path +
                        ", which is not restored: restore the earlier jobs first");
        }
        // Unsafe is what is right here: the other way compares with the image at the old path.
        if (!read_backing(restored, below) ||
            !commands_.MySystem({"qemu-img", "rebase", "-q", "-u", "-f", restored.format, "-F", below.format, "-b",
                                 path, restored.path})) {
            return fail("can't put " + restored.path + " on " + path + ": " + commands_.errors());
        }
    }
    return true;
}

// So that the restore of a later job knows them.
bool MachineRestore::keep_contents() {
    for (const SRestore& image : vtRestore_) {
        if (!image.is_compared && !image.strContent.empty() &&
            !set_content_time(image.strWrittenFile, image.strContent)) {
            return fail("can not write file:" + image.strWrittenFile + ": " + strerror(errno));
        }
    }
    return true;
}

// --- The machine --------------------------------------------------------------------------------------------------------

// A medium isn't saved. Without it the machine wouldn't start.
bool MachineRestore::check_disks(DomainXml& description) {
    for (const Disk& disk : description.disks()) {
        const auto gone = std::find_if(disk.lower.begin(), disk.lower.end(), [](const Image& lower) {
            return !lower.path.empty() && access(lower.path.c_str(), F_OK) != 0;
        });
        if (gone != disk.lower.end()) { // no image names it: it isn't saved
            JOB_MESSAGE(job_->context, JOB_WARNING, "The machine can't start: its definition wants %s below disk %s\n",
                        gone->path.c_str(), disk.target.c_str());
        }
        const bool is_file = disk.type == "file", is_there = is_file && access(disk.source.c_str(), F_OK) == 0;
        if (disk.source.empty() || is_there || (disk.device == "cdrom" && !is_file)) continue;
        if (disk.device != "cdrom") return fail("disk " + disk.target + " is not restored: " + disk.source);
        description.deleteXmlNode(("/domain/devices/disk[target/@dev='" + disk.target + "']/source").c_str());
        JOB_MESSAGE(job_->context, JOB_WARNING, "The drive %s is empty now: there is no %s\n", disk.target.c_str(),
                    disk.source.c_str());
    }
    return true;
}

// For a new machine: its name, no identity of the old one, and the restored images.
bool MachineRestore::edit_description(DomainXml& description) {
    if (!description.setXmlNodeValue("/domain/name", new_name_)) {
        return fail("changeXmlNodeText failed,please mannul //domain/name");
    }
    description.deleteXmlNode("/domain/uuid");
    // The old machine goes on using this file; libvirt makes another one.
    description.setXmlNodeValue("/domain/os/nvram", "");
    if (const Domain old(virDomainLookupByName(connection_.get(), old_name_.c_str())); old) {
        // Both are in the same network now. The console's password is as good for the one as for the other.
        description.deleteXmlNode("/domain/devices/interface/mac");
        DomainXml present;
        if (read_description(old.get(), VIR_DOMAIN_XML_SECURE, present)) description.take_passwords(present, true);
    }
    if (!description.setExpNodeValueByBatch("/domain/devices/disk[not(@device='cdrom')]//source/@file", location_)) {
        return fail("changeXmlNodeText failed,please mannul //domain/devices/disk/source/@file");
    }
    for (const Disk& disk : description.disks()) { // or a clone of it would name them, too
        if (names_lower_needlessly(disk, old_name_)) description.set_image(disk.target, disk.source, disk.format);
    }
    return check_disks(description) &&
           (ReplaceFile(description_, description.text()) || fail("can not write file:" + description_));
}

bool MachineRestore::define(const DomainXml& description) {
    if (!Domain(virDomainDefineXML(connection_.get(), description.text().c_str()))) {
        return fail("can't define the machine from " + description_ + ": " + libvirt_error());
    }
    // Passwords aren't saved, and without any the console would be open to everybody.
    if (std::string none; description.getXmlNodeValue("(/domain/devices/graphics/@passwd[.=''])[1]", none)) {
        JOB_MESSAGE(job_->context, JOB_WARNING,
                    "The console of %s had a password. Nobody gets in until it has one again: virsh edit\n",
                    old_name_.c_str());
    }
    return true;
}

// The description names images as they were then. A disk of which something came back gets the newest of that. Any other keeps what
// it has now: the one with that image, or else the one of that name.
void MachineRestore::put_on_newest(DomainXml& description, const DomainXml& present, const SavedImages& saved) {
    const std::vector<Disk> disks = present.disks();
    const std::vector<Chain> chains = chains_of(present);
    for (const Disk& disk : description.disks()) {
        if (disk.type != "file" || disk.source.empty() || disk.device == "cdrom") continue;
        Chain images;
        Image newest = saved.newest_of({disk.source, disk.format});
        read_chain(newest, images);
        if (std::none_of(images.begin(), images.end(),
                         [&](const Image& each) { return find_restored(real_name(each.path)); })) {
            const Image* now = top_of(chains, newest.path);
            const auto same =
                std::find_if(disks.begin(), disks.end(), [&](const Disk& each) { return each.target == disk.target; });
            if (now) {
                newest = *now;
            } else if (same != disks.end() && !same->source.empty()) {
                newest = {same->source, same->format};
            }
        }
        if (!newest.format.empty() && newest.path != disk.source)
            description.set_image(disk.target, newest.path, newest.format);
    }
}

// Images that the machine had, or that came back, and that none of its disks has now.
void MachineRestore::tell_of_left(const std::vector<Chain>& before, const DomainXml& now) {
    const std::vector<Chain> disks = chains_of(now);
    std::set<std::string> images;
    for (const Chain& chain : before) images.insert(chain[0].path);
    for (const SRestore& image : vtRestore_) images.insert(image.strRestoreFile);
    for (const std::string& path : images) {
        struct stat now;
        if (stat(path.c_str(), &now) != 0 || (now.st_mode & 0777) == 0) continue; // that one goes
        if (std::any_of(disks.begin(), disks.end(), [&](const Chain& disk) { return contains(disk, path); })) continue;
        JOB_MESSAGE(job_->context, JOB_WARNING, "%s is in no disk of %s now, and stays where it is\n", path.c_str(),
                    old_name_.c_str());
    }
}

// The machine is there.
bool MachineRestore::define_over(virDomain* old, const DomainXml* restored, const SavedImages& saved) {
    DomainXml present, next;
    if (!read_description(old, VIR_DOMAIN_XML_INACTIVE | VIR_DOMAIN_XML_SECURE, present)) {
        return fail("no description of " + old_name_ + ": " + libvirt_error());
    }
    next.read((restored ? *restored : present).text());
    put_on_newest(next, present, saved);
    if (last_restore_) tell_of_left(chains_of(present), next);
    if (!restored) return define(next);
    if (!check_disks(next)) return false;
    next.take_passwords(present, true);
    std::string identity; // it may be another machine of the same name by now
    present.getXmlNodeValue("/domain/uuid", identity);
    next.setXmlNodeValue("/domain/uuid", identity);
    return define(next);
}

// From now on they can be used again, and tell which ones are the newest.
bool MachineRestore::give_names(SavedImages& saved) {
    for (SRestore& image : vtRestore_) {
        if (rename(image.strWrittenFile.c_str(), image.strRestoreFile.c_str()) != 0) {
            return fail("can not write file:" + image.strRestoreFile + ": " + strerror(errno));
        }
        image.strWrittenFile = image.strRestoreFile;
        if (!image.is_compared) saved.allow_writing(image.strRestoreFile);
    }
    for (const SRestore& image : vtRestore_) {
        Image below;
        if (is_overlay(image.strRestoreFile) && read_backing(overlay_at(image.strRestoreFile), below))
            saved.guard(below);
    }
    return true;
}

// What a restore overwrites ends all that stood on it, but what the last job of the chain had, too. Returns what is to be removed.
std::vector<std::string> MachineRestore::end_overlays(const SavedImages& saved) {
    std::vector<std::string> ended;
    for (const SRestore& image : vtRestore_) {
        if (image.is_compared) continue;
        for (const std::string& named : saved.overlays_on(image.strRestoreFile, false)) {
            const std::string overlay = real_name(named);
            const bool is_part = std::any_of(images_.begin(), images_.end(), [&](const SDomainInfo& each) {
                return each.strSource == overlay && !each.strContent.empty();
            });
            if (is_part || find_restored(overlay)) continue;
            chmod(overlay.c_str(), 0);
            ended.push_back(overlay);
        }
    }
    return ended;
}

bool MachineRestore::define_machine(SavedImages& saved) {
    const Domain old(is_over_ ? virDomainLookupByName(connection_.get(), old_name_.c_str()) : nullptr);
    if (!last_restore_ && !old) return true;
    DomainXml description;
    std::string text;
    const bool has_description = !description_.empty() && last_restore_;
    if (has_description && !ReadFile(description_, text)) return fail("can not open file:" + description_);
    if (has_description && !description.read(text)) return fail(description_ + " is no description of a machine");
    // Of a running machine libvirt also tells what it chose for it, and then takes that nowhere, or not on every host.
    description.deleteXmlNode(
        "/domain/os[not(@firmware)]/firmware | /domain/seclabel[@type='dynamic'][not(baselabel)]");
    if (old) return define_over(old.get(), has_description ? &description : nullptr, saved);
    if (!has_description) return fail("no description of " + old_name_ + " is restored");
    return (mode_ == 'N' ? edit_description(description) : !is_over_ || check_disks(description)) &&
           define(description);
}

bool MachineRestore::EndRestoreOpt() {
    return !need_end_restore_ || is_job_stopped(job_->context) || mode_ == 'F' || put_together();
}

bool MachineRestore::put_together() {
    if (!connect() || !check_lower_images()) return false;
    if (mode_ == 'N') {
        close_images();
        if (!relink_images()) return false;
    }
    if (!keep_contents()) return false;
    SavedImages saved(old_name_);
    std::vector<std::string> ended;
    if (is_over_) {
        saved.load();
        if (!give_names(saved)) return false;
        ended = end_overlays(saved);
    }
    if (!define_machine(saved)) return false;
    for (const std::string& overlay : ended) {
        if (uses_of_image(connection_.get(), overlay).empty()) unlink(overlay.c_str());
    }
    // So that the machine is as safe from old definitions as after its backup.
    Machine machine(connection_.get(), old_name_, commands_, job_->jobcancel);
    if (is_over_ && machine.find()) machine.mend(saved);
    if (is_over_) watch_machines();
    if (last_restore_) JOB_MESSAGE(job_->context, JOB_INFO, "create domain OK\n");
    if (last_restore_ && !is_over_ && mode_ != 'N') {
        JOB_MESSAGE(
            job_->context, JOB_WARNING,
            "%s is defined as it was: with the images in their old places, not with those that came back below %s\n",
            old_name_.c_str(), location_.c_str());
    }
    return true;
}
