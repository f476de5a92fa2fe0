// Brings a machine's images back and defines it.
#include "plugins/kvm/restore.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "plugins/common/plugin_util.h"
#include "plugins/kvm/settings_json.h"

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
    is_incremental_ = fields[4] == "I";
    last_restore_ = fields[5] == "Y";
    old_name_ = fields[6];
    if (mode_ == 'N') new_name_ = fields[7];
    JOB_MESSAGE(job_->context, JOB_DEBUG, "DriverType:%s oldvmname:%s newvmname:%s\n", driver_type_.c_str(),
                old_name_.c_str(), new_name_.c_str());
    return mode_ == 'F' || check_machine() ? bRC_OK : bRC_Error;
}

bool MachineRestore::connect() {
    std::string error;
    if (is_connected(connection_)) return true;
    connection_ = connectDriver(driver_type_, error);
    return connection_ || fail("connectDriver failed:" + error);
}

// Before anything is written: what the restore would take away from a machine of this host.
bool MachineRestore::check_machine() {
    if (!connect()) return false;
    const std::string& name = mode_ == 'N' ? new_name_ : old_name_;
    const Domain domain(virDomainLookupByName(connection_.get(), name.c_str()));
    if (!domain) return true;
    if (!is_over_) return fail("domain:" + name + " already exist");
    if (virDomainIsActive(domain.get()) != 0) return fail(name + " isn't shut off: a restore would damage its disks");
    return true;
}

// --- Where a file goes --------------------------------------------------------------------------------------------------

static bool has_dots(const std::string& path) {
    std::vector<std::string> parts;
    SplitString(path, '/', parts);
    return std::find(parts.begin(), parts.end(), "..") != parts.end();
}

bRC MachineRestore::createFile(restore_pkt* rp) {
    location_ = rp->where;
    while (location_.ends_with('/')) location_.pop_back();
    if (!is_over_ && location_.empty()) return fail("restorePath is null when restore mode is not R"), bRC_Error;

    // <location>/@VIRTUAL/QEMU/web01/$/var/lib/libvirt/images/web01.qcow2
    const std::string name = rp->ofname;
    const size_t root = name.find(ITEM_ROOT), mark = name.find("/$/", root);
    if (root == name.npos || mark == name.npos || has_dots(name.substr(root)))
        return fail("can't restore " + name), bRC_Error;
    name_ = name.substr(name.rfind('/', mark - 1) + 1, mark - name.rfind('/', mark - 1) - 1);
    source_file_ = name.substr(mark + 2);
    path_ = location_ + source_file_;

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
    if (name_ == old_name_ && is_description) description_ = path_;
    if (name_ == old_name_ && is_domain_info) domain_info_ = path_;
    rp->create_status = CREATE_WITH_DATA;
    return bRC_OK;
}

// Which of the host's machines uses an image, on top or further down; empty when none does, or when there is no libvirt.
const std::string& MachineRestore::owner_of(const std::string& path) {
    if (!owners_known_) {
        std::string error;
        if (!connection_) connection_ = connectDriver("QEMU", error);
        virDomain** domains = nullptr;
        const int count = connection_ ? virConnectListAllDomains(connection_.get(), &domains, 0) : 0;
        for (int i = 0; i < count; i++) {
            const Domain domain(domains[i]);
            char* text = virDomainGetXMLDesc(domain.get(), 0);
            DomainXml description;
            if (text && description.read(text)) {
                for (const Chain& chain : chains_of(description)) {
                    for (const Image& image : chain) owners_[image.path] = virDomainGetName(domain.get());
                }
            }
            free(text);
        }
        free(domains);
        owners_known_ = true;
    }
    return owners_[path];
}

std::vector<Chain> MachineRestore::chains_of(const DomainXml& description) {
    std::vector<Chain> chains;
    for (const Disk& disk : description.disks()) {
        if (disk.type == "file" && !disk.source.empty() && disk.device != "cdrom") {
            read_chain({disk.source, disk.format}, chains.emplace_back());
        }
    }
    return chains;
}

// --- Data ---------------------------------------------------------------------------------------------------------------

static bool make_folders(const std::string& path) {
    for (size_t slash = path.find('/', 1); slash != path.npos; slash = path.find('/', slash + 1)) {
        if (mkdir(path.substr(0, slash).c_str(), 0755) != 0 && errno != EEXIST) return false;
    }
    return true;
}

// A running machine holds a lock on its images, and one that is starting needs one.
static bool lock_image(int fd) {
    struct flock lock = {};
    lock.l_type = F_WRLCK;
    return fcntl(fd, F_OFD_SETLK, &lock) == 0 || (errno != EAGAIN && errno != EACCES);
}

// With it the machine would go on on disks that it doesn't know.
bool MachineRestore::drop_saved_memory() {
    const Domain domain(virDomainLookupByName(connection_.get(), old_name_.c_str()));
    return !domain || virDomainHasManagedSaveImage(domain.get(), 0) != 1 ||
           virDomainManagedSaveRemove(domain.get(), 0) == 0 ||
           fail("the saved memory of " + old_name_ + " can't be removed: " + libvirt_error());
}

bool MachineRestore::open_image(const std::string& path) {
    const std::string owner = owner_of(path);
    if (!owner.empty() && !(is_over_ && owner == old_name_)) {
        return fail(path + " is a disk of " + owner + ": it isn't overwritten");
    }
    for (SRestore& image : vtRestore_) { // an earlier state of it, of the same chain
        if (image.strRestoreFile == path) close(image.fd);
    }
    std::erase_if(vtRestore_, [&](const SRestore& image) { return image.strRestoreFile == path; });
    const int fd = open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC | O_NONBLOCK, 0600);
    struct stat now;
    if (fd < 0) return fail("can not open file:" + path + ": " + strerror(errno));
    vtRestore_.push_back({source_file_, path, fd});
    if (fstat(fd, &now) != 0 || !S_ISREG(now.st_mode)) return fail(path + " is no ordinary file");
    if (!lock_image(fd)) return fail(path + " is in use: it isn't overwritten");
    if (is_over_ && !drop_saved_memory()) return false;
    if (ftruncate(fd, 0) != 0) return fail("can not open file:" + path + ": " + strerror(errno));
    fd_ = fd; // not before: a file that is refused must not be touched by its close
    return true;
}

// Never one that is there already: in "/tmp" anybody may have put it, and it says what will run here.
bool MachineRestore::open_text(const std::string& path) {
    unlink(path.c_str());
    fd_ = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600);
    return fd_ >= 0 || fail("can not open file:" + path + ": " + strerror(errno));
}

bRC MachineRestore::pluginIoOpen(io_pkt* io) {
    position_ = 0;
    is_opened_ = true;
    is_whole_ = false;
    if (!make_folders(path_)) {
        const int error = errno;
        fail("can not create directory:" + path_ + ": " + strerror(error));
        return answer_io(io, -1, error);
    }
    errno = 0;
    if (is_image_ ? open_image(path_) : open_text(path_)) return answer_io(io, fd_);
    return answer_io(io, -1, errno ? errno : EBUSY);
}

bRC MachineRestore::pluginIoWrite(io_pkt* io) {
    const auto size = static_cast<size_t>(io->count);
    // The file was empty: what is left out reads as zeros, and takes no room.
    for (size_t done = is_image_ && is_buf_zero(io->buf, size) ? size : 0; done < size;) {
        const ssize_t count = pwrite(fd_, io->buf + done, size - done, position_ + static_cast<off_t>(done));
        if (count < 0 && errno == EINTR && !job_->jobcancel) continue;
        if (count <= 0) {
            const int error = count < 0 ? errno : EIO;
            fail("can not write file:" + path_ + ": " + strerror(error));
            return answer_io(io, -1, error);
        }
        done += static_cast<size_t>(count);
    }
    position_ += io->count;
    return answer_io(io, io->count);
}

bRC MachineRestore::pluginIoClose(io_pkt* io) {
    if (fd_ < 0) return answer_io(io, 0);
    bool done = !is_image_ || ftruncate(fd_, position_) == 0;
    const int error = errno;
    if (!is_image_) close(fd_);
    fd_ = -1;
    if (done) return answer_io(io, 0);
    fail("can not write file:" + path_ + ": " + strerror(error));
    return answer_io(io, -1, error);
}

bRC MachineRestore::endRestoreFile() {
    const bool cut = is_opened_ && !is_whole_;
    is_opened_ = false;
    return cut && !fail(path_ + " is not restored whole") ? bRC_Error : bRC_OK;
}

void MachineRestore::close_images() {
    for (const SRestore& image : vtRestore_) {
        if (image.fd >= 0) close(image.fd);
    }
    for (SRestore& image : vtRestore_) image.fd = -1;
}

MachineRestore::~MachineRestore() {
    close_images();
    if (fd_ >= 0 && !is_image_) close(fd_);
}

// --- The machine --------------------------------------------------------------------------------------------------------

static constexpr char DISK_SOURCES[] = "/domain/devices/disk[not(@device='cdrom')]//source/@file";

// For a new machine: its name, no identity of the old one, and the restored images.
bool MachineRestore::edit_description(std::string& text) {
    DomainXml description;
    if (!description.read(text)) return fail(description_ + " is no description of a machine");
    if (!description.setXmlNodeValue("/domain/name", new_name_)) {
        return fail("changeXmlNodeText failed,please mannul //domain/name");
    }
    description.deleteXmlNode("uuid");
    // The old machine goes on using this file; libvirt makes another one.
    if (std::string file; description.getXmlNodeValue("/domain/os/nvram", file)) {
        description.setXmlNodeValue("/domain/os/nvram", "");
    }
    if (!description.setExpNodeValueByBatch(DISK_SOURCES, location_)) {
        return fail("changeXmlNodeText failed,please mannul //domain/devices/disk/source/@file");
    }
    for (const Disk& disk : description.disks()) {
        if (disk.device == "cdrom" || disk.source.empty()) continue;
        if (disk.type != "file" || access(disk.source.c_str(), F_OK) != 0) {
            return fail("disk " + disk.target + " is not restored: " + disk.source);
        }
    }
    text = description.text();
    return ReplaceFile(description_, text) || fail("can not write file:" + description_);
}

// The images of a chain name those that they stand on by the old paths, where the old machine's are.
bool MachineRestore::relink_images() {
    if (domain_info_.empty()) { // a Full can do without
        auto is_part = [](const SRestore& image) { return is_overlay(image.strSourceFile); };
        return (!is_incremental_ && std::none_of(vtRestore_.begin(), vtRestore_.end(), is_part)) ||
               fail("Domain Info Path is null,please manaul backing file");
    }
    std::string text;
    std::vector<SDomainInfo> records;
    if (!ReadFile(domain_info_, text) || !jsonStrToVtDoaminInfo(text, records)) {
        return fail("Domain Info Path is null,please manaul backing file");
    }
    for (const SDomainInfo& record : records) {
        const auto image = std::find_if(vtRestore_.begin(), vtRestore_.end(),
                                        [&](const SRestore& each) { return each.strSourceFile == record.strSource; });
        if (image == vtRestore_.end() || record.strBackingFile.empty()) continue;
        const std::string below = location_ + record.strBackingFile;
        if (access(below.c_str(), F_OK) != 0) {
            return fail(image->strRestoreFile + " stands on " + below +
                        ", which is not restored: restore the earlier jobs first");
        }
        Image old_below;
        const Image restored = {image->strRestoreFile, "qcow2"}; // no others stand on images
        // Unsafe is what is right here: the other way compares with the image at the old path.
        if (!read_backing(restored, old_below) ||
            !commands_.MySystem({"qemu-img", "rebase", "-q", "-u", "-f", restored.format, "-F", old_below.format, "-b",
                                 below, restored.path})) {
            return fail("can't put " + restored.path + " on " + below + ": " + commands_.errors());
        }
    }
    return true;
}

bool MachineRestore::define(const std::string& text) {
    return Domain(virDomainDefineXML(connection_.get(), text.c_str())) ||
           fail("can't define the machine from " + description_ + ": " + libvirt_error());
}

// A machine of the same name but another identity has to go first; when the restored one is refused, it comes back.
bool MachineRestore::define_over(const std::string& text) {
    const Domain old(virDomainLookupByName(connection_.get(), old_name_.c_str()));
    if (!old) return define(text);
    if (vtRestore_.empty() && !is_incremental_)
        return fail("no disk of " + old_name_ + " is restored: it stays as it is");
    char* xml = virDomainGetXMLDesc(old.get(), VIR_DOMAIN_XML_INACTIVE | VIR_DOMAIN_XML_SECURE);
    const std::string old_text = xml ? xml : "";
    free(xml);
    DomainXml description;
    if (!description.read(old_text)) return fail("no description of " + old_name_ + ": " + libvirt_error());
    const std::vector<Chain> before = chains_of(description);
    if (!Domain(virDomainDefineXML(connection_.get(), text.c_str()))) {
        if (virDomainUndefineFlags(old.get(), VIR_DOMAIN_UNDEFINE_KEEP_NVRAM) != 0) return define(text);
        if (!define(text)) {
            Domain(virDomainDefineXML(connection_.get(), old_text.c_str()));
            return false;
        }
    }
    remove_lost_overlays(before);
    return true;
}

// Overlays of the machine as it was before that stand on an image which has been overwritten: nobody can use them any more.
void MachineRestore::remove_lost_overlays(const std::vector<Chain>& before) {
    auto is_restored = [&](const Image& image) {
        return std::any_of(vtRestore_.begin(), vtRestore_.end(),
                           [&](const SRestore& each) { return each.strRestoreFile == image.path; });
    };
    for (const Chain& chain : before) {
        for (auto image = chain.begin(); image != chain.end(); ++image) {
            const bool is_lost = !is_restored(*image) && std::any_of(image + 1, chain.end(), is_restored);
            if (is_lost && is_overlay(image->path)) unlink(image->path.c_str());
        }
    }
}

bool MachineRestore::EndRestoreOpt() {
    if (!need_end_restore_ || is_job_stopped(job_->context) || mode_ == 'F') return true;
    if (mode_ == 'N') {
        close_images();
        if (!relink_images()) return false;
    }
    if (!last_restore_) return true;

    std::string text;
    if (description_.empty()) return fail("no description of " + old_name_ + " is restored");
    if (!ReadFile(description_, text)) return fail("can not open file:" + description_);
    if (!connect() || (mode_ == 'N' && !edit_description(text))) return false;
    if (!(is_over_ ? define_over(text) : define(text))) return false;
    JOB_MESSAGE(job_->context, JOB_INFO, "create domain OK\n");
    return true;
}
