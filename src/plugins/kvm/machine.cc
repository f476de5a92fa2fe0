// Makes a machine's disks stand still with overlays, and merges these back.
#include "plugins/kvm/machine.h"

#include <libvirt/virterror.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <regex>

#include "plugins/common/daemon.h"

static constexpr int ATTEMPTS = 5;    // when the machine is started or stopped in between
static constexpr int MAX_PAUSE = 200; // milliseconds between two looks at a job of the machine

// --- Images -------------------------------------------------------------------------------------------------------------

static const std::regex overlay_suffix("\\.dozuze_backup_snapshot_[^/]*_[0-9]+$");

bool is_overlay(const std::string& path) {
    return std::regex_search(path, overlay_suffix);
}

std::string overlay_path(const std::string& image, const std::string& snapshot) {
    return std::regex_replace(image, overlay_suffix, "") + "." + snapshot;
}

// The head of a qcow2 image, all numbers big-endian:
//
//     0  "QFI\xfb"   4  version       8  position of the name of the image below, 0: none      16  its length
//    72  from version 3 on: 8 bytes of features; bit 2: the data lie in another file
//   100  from version 3 on: length of this head; it is 72 bytes long before
//
// Then extensions, each filled up to a multiple of 8 bytes, until one of type 0:
//
//     0  type         4  length       8  data                           type 0xe2792aca: the format of the image below
class Qcow2Head {
public:
    explicit Qcow2Head(const std::string& path) {
        std::ifstream file(path, std::ios::binary);
        bytes_.resize(SIZE);
        file.read(bytes_.data(), SIZE);
        bytes_.resize(static_cast<size_t>(std::max<std::streamsize>(file.gcount(), 0)));
    }

    bool read_below(Image& below) const {
        const bool is_image = text(0, 4) == "QFI\xfb", has_features = number(4) >= 3;
        if (!is_image || (has_features && number(76) & 4)) return errno = is_image ? ENOTSUP : EINVAL, false;
        const uint64_t name = number(8) << 32 | number(12);
        if (name == 0) return true;
        below = {text(name, number(16)), "raw"};
        for (uint64_t at = has_features ? number(100) : 72; number(at) != 0; at += 8 + (number(at + 4) + 7) / 8 * 8) {
            if (number(at) == 0xe2792aca) below.format = text(at + 8, number(at + 4));
        }
        errno = EINVAL;
        return !below.path.empty() && !below.format.empty();
    }

private:
    static constexpr size_t SIZE = 65536; // all of it lies in the first cluster, and names have at most 1023 bytes

    // What lies outside reads as nothing.
    std::string text(uint64_t at, uint64_t length) const {
        return at <= bytes_.size() && length <= bytes_.size() - at ? bytes_.substr(at, length) : "";
    }
    uint64_t number(uint64_t at) const {
        uint64_t value = 0;
        for (char byte : text(at, 4)) value = value << 8 | static_cast<unsigned char>(byte);
        return value;
    }

    std::string bytes_;
};

// The format of an image stands in the one above it, or in the machine's description: where the guest can't write.
bool read_backing(const Image& image, Image& below) {
    below = {};
    if (access(image.path.c_str(), R_OK) != 0) return false;
    if (image.format != "qcow2") return true; // no other one that machines have here stands on anything
    if (!Qcow2Head(image.path).read_below(below)) return false;
    if (!below.path.empty() && below.path[0] != '/') {
        below.path = image.path.substr(0, image.path.rfind('/') + 1) + below.path;
    }
    return true;
}

bool read_chain(const Image& top, Chain& chain) {
    constexpr size_t MAX_IMAGES = 1000; // no more: they stand in a circle
    chain.clear();
    for (Image image = top, below; !image.path.empty(); image = below) {
        chain.push_back(image);
        if (chain.size() > MAX_IMAGES || !read_backing(image, below)) return false;
    }
    return true;
}

// --- The machine --------------------------------------------------------------------------------------------------------

Machine::Machine(virConnect* connection, const std::string& name, Commands& commands)
    : connection_(connection), name_(name), commands_(commands) {}

bool Machine::fail(const std::string& error) {
    error_ = error;
    PLUGIN_LOG(PL_ERROR, "%s: %s", name_.c_str(), error.c_str());
    return false;
}

bool Machine::find() {
    domain_.reset(virDomainLookupByName(connection_, name_.c_str()));
    return domain_ || fail(libvirt_error());
}

// Who can't be asked is taken for running: its images are let alone.
bool Machine::is_active() {
    return virDomainIsActive(domain_.get()) != 0;
}

bool Machine::has_saved_memory() {
    return virDomainHasManagedSaveImage(domain_.get(), 0) == 1;
}

static bool read_description(virDomain* domain, unsigned flags, DomainXml& description) {
    char* text = virDomainGetXMLDesc(domain, flags);
    const bool done = text && description.read(text);
    free(text);
    return done;
}

bool Machine::describe(DomainXml& description) {
    return read_description(domain_.get(), 0, description) || fail(libvirt_error());
}

bool Machine::read_disk(const std::string& target, Disk& disk, Chain& chain) {
    DomainXml description;
    if (!describe(description)) return false;
    for (const Disk& each : description.disks()) {
        if (each.target != target) continue;
        disk = each;
        return read_chain({disk.source, disk.format}, chain) ||
               fail("can't read " + chain.back().path + ": " + strerror(errno));
    }
    return fail("there is no disk " + target);
}

// Now or when it is started again. Also when that can't be found out.
bool Machine::may_use(const std::string& path) {
    for (unsigned flags : {0U, unsigned{VIR_DOMAIN_XML_INACTIVE}}) {
        DomainXml description;
        if (!read_description(domain_.get(), flags, description)) return true;
        for (const Disk& disk : description.disks()) {
            Chain chain;
            if (disk.type != "file" || disk.source.empty() || disk.device == "cdrom") continue;
            if (!read_chain({disk.source, disk.format}, chain)) return true;
            if (std::any_of(chain.begin(), chain.end(), [&](const Image& image) { return image.path == path; }))
                return true;
        }
    }
    return false;
}

bool Machine::use_image(const std::string& target, const Image& image) {
    DomainXml description;
    if (!read_description(domain_.get(), VIR_DOMAIN_XML_INACTIVE | VIR_DOMAIN_XML_SECURE, description)) {
        return fail(libvirt_error());
    }
    if (!description.set_image(target, image.path, image.format)) return fail("there is no disk " + target);
    return Domain(virDomainDefineXML(connection_, description.text().c_str())) || fail(libvirt_error());
}

// --- Standing still -----------------------------------------------------------------------------------------------------

static void add_text(std::string& xml, const std::string& text) {
    for (char character : text) {
        switch (character) {
        case '&': xml += "&amp;"; break;
        case '<': xml += "&lt;"; break;
        case '\'': xml += "&apos;"; break;
        default: xml += character;
        }
    }
}

static std::string describe_snapshot(const std::string& name, const std::vector<Disk>& disks,
                                     const std::vector<Machine::Overlay>& overlays) {
    std::string xml = "<domainsnapshot>\n  <name>";
    add_text(xml, name);
    xml += "</name>\n  <description>";
    add_text(xml, name);
    xml += "</description>\n  <disks>\n";
    for (const Disk& disk : disks) {
        const auto overlay = std::find_if(overlays.begin(), overlays.end(),
                                          [&](const auto& each) { return each.target == disk.target; });
        xml += "    <disk name='";
        add_text(xml, disk.target);
        if (overlay == overlays.end()) {
            xml += "' snapshot='no'/>\n";
        } else {
            xml += "' snapshot='external'><driver type='qcow2'/><source file='";
            add_text(xml, overlay->path);
            xml += "'/></disk>\n";
        }
    }
    return xml + "  </disks>\n</domainsnapshot>";
}

bool Machine::freeze(const std::string& snapshot, const std::vector<Disk>& disks,
                     const std::vector<Overlay>& overlays) {
    // Nothing of it is kept in libvirt: such records would keep the machine from being undefined.
    constexpr unsigned flags = VIR_DOMAIN_SNAPSHOT_CREATE_DISK_ONLY | VIR_DOMAIN_SNAPSHOT_CREATE_ATOMIC |
                               VIR_DOMAIN_SNAPSHOT_CREATE_NO_METADATA;
    const std::string xml = describe_snapshot(snapshot, disks, overlays);
    PLUGIN_LOG(PL_DEBUG, "set snapshot xml:%s", xml.c_str());
    return DomainSnapshot(virDomainSnapshotCreateXML(domain_.get(), xml.c_str(), flags)) || fail(libvirt_error());
}

// --- Jobs of a running machine ------------------------------------------------------------------------------------------

// One that a killed daemon has left; it can only be told by its kind.
bool Machine::end_old_job(const std::string& target) {
    virDomainBlockJobInfo info = {};
    if (virDomainGetBlockJobInfo(domain_.get(), target.c_str(), &info, 0) != 1) return true;
    if (info.type != VIR_DOMAIN_BLOCK_JOB_TYPE_ACTIVE_COMMIT && info.type != VIR_DOMAIN_BLOCK_JOB_TYPE_PULL) {
        return fail("somebody else works on disk " + target);
    }
    return virDomainBlockJobAbort(domain_.get(), target.c_str(), 0) == 0 || fail(libvirt_error());
}

// `pivot`: the job goes on until it is told to switch over to its result. Only the machine's process knows when it is ready,
// and it can only be asked.
bool Machine::wait_for_job(const std::string& target, bool pivot) {
    for (int pause = 5;; pause = std::min(2 * pause, MAX_PAUSE)) {
        virDomainBlockJobInfo info = {};
        const int there = virDomainGetBlockJobInfo(domain_.get(), target.c_str(), &info, 0);
        if (there < 0) return fail(libvirt_error());
        if (there == 0) return !pivot || fail("the images of disk " + target + " could not be merged");
        if (pivot && info.cur == info.end) {
            if (virDomainBlockJobAbort(domain_.get(), target.c_str(), VIR_DOMAIN_BLOCK_JOB_ABORT_PIVOT) == 0)
                return true;
            if (virGetLastErrorCode() != VIR_ERR_BLOCK_COPY_ACTIVE) return fail(libvirt_error());
        }
        if (!commands_.pause(pause)) {
            virDomainBlockJobAbort(domain_.get(), target.c_str(), 0);
            return fail("cancelled");
        }
    }
}

bool Machine::merge_running(const std::string& target, const std::string& base) {
    if (!end_old_job(target)) return false;
    if (virDomainBlockCommit(domain_.get(), target.c_str(), base.c_str(), nullptr, 0, VIR_DOMAIN_BLOCK_COMMIT_ACTIVE) !=
        0) {
        return fail(libvirt_error());
    }
    return wait_for_job(target, true);
}

// --- Going on -----------------------------------------------------------------------------------------------------------

bool Machine::merge_into(const std::string& target, const std::string& base) {
    std::vector<std::string> above;
    for (int attempt = 0; attempt < ATTEMPTS; attempt++) {
        Disk disk;
        Chain chain;
        if (!read_disk(target, disk, chain)) return false;
        const auto found =
            std::find_if(chain.begin(), chain.end(), [&](const Image& each) { return each.path == base; });
        if (found == chain.end()) return fail(disk.source + " doesn't stand on " + base);
        if (found == chain.begin()) { // the machine is back
            for (const std::string& path : above) {
                if (!may_use(path)) unlink(path.c_str());
            }
            return true;
        }
        for (auto image = chain.begin(); image != found; ++image) {
            if (std::find(above.begin(), above.end(), image->path) == above.end()) above.push_back(image->path);
        }
        // A machine that is started or stopped just now makes either way fail; then the other one is right.
        if (is_active()) {
            if (!merge_running(target, base) && is_active()) return false;
        } else {
            if (has_saved_memory()) return fail("its memory is saved, and needs the images as they are");
            if (commands_.MySystem({"qemu-img", "commit", "-q", "-f", disk.format, "-b", base, disk.source})) {
                if (!use_image(target, *found)) return false;
            } else if (!is_active()) {
                return fail(commands_.errors());
            }
        }
    }
    return fail("it is started and stopped all the time");
}

bool Machine::leave_overlay(const std::string& overlay) {
    DomainXml description;
    if (!describe(description)) return false;
    for (const Disk& disk : description.disks()) {
        Disk now;
        Chain chain;
        if (!disk.is_written() || disk.source.empty()) continue;
        if (!read_disk(disk.target, now, chain)) return false;
        const auto found =
            std::find_if(chain.begin(), chain.end(), [&](const Image& image) { return image.path == overlay; });
        if (found == chain.end()) continue;
        const bool on_top =
            std::all_of(chain.begin(), found, [](const Image& image) { return is_overlay(image.path); });
        if (!on_top || found + 1 == chain.end()) return true; // it has become a part of the disk
        return merge_into(disk.target, found[1].path);
    }
    if (access(overlay.c_str(), F_OK) != 0) return true; // it was never made, or has gone with another one
    if (may_use(overlay)) return fail("the machine may still use it");
    // Somebody may have put the machine back on its image by hand: what it wrote meanwhile is nowhere else.
    Image below;
    if (!read_backing({overlay, "qcow2"}, below) ||
        !commands_.MySystem(
            {"qemu-img", "compare", "-q", "-U", "-f", "qcow2", "-F", below.format, overlay, below.path}))
        return fail("the machine doesn't use it any more, but it may hold what the machine wrote: remove it by hand");
    return unlink(overlay.c_str()) == 0 || fail(strerror(errno));
}

bool Machine::make_whole(const std::string& target) {
    Disk disk;
    Chain chain;
    if (!read_disk(target, disk, chain)) return false;
    if (chain.size() == 1) return true;
    if (is_active()) {
        if (!end_old_job(target)) return false;
        if (virDomainBlockPull(domain_.get(), target.c_str(), 0, 0) != 0) return fail(libvirt_error());
        if (!wait_for_job(target, false)) return false;
    } else {
        if (has_saved_memory()) return fail("its memory is saved, and needs the images as they are");
        if (!commands_.MySystem({"qemu-img", "rebase", "-q", "-f", disk.format, "-b", "", disk.source})) {
            return fail(commands_.errors());
        }
        if (!use_image(target, chain[0])) return false;
    }
    return read_disk(target, disk, chain) &&
           (chain.size() == 1 || fail(disk.source + " still stands on " + chain[1].path));
}
