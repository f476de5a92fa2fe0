#include "plugins/kvm/machine.h"

#include <json/json.h>
#include <libvirt/virterror.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <regex>

#include "plugins/common/daemon.h"
#include "plugins/common/target_store.h"

static constexpr int ATTEMPTS = 5;   // when the machine is started or stopped in between
static constexpr int JOB_PAUSE = 50; // milliseconds between two looks at a job of the machine

// --- Images -------------------------------------------------------------------------------------------------------------

static const std::regex overlay_suffix("\\.dozuze_backup_snapshot_[^/]*_[0-9]+$");

bool is_overlay(const std::string& path) {
    return std::regex_search(path, overlay_suffix);
}

std::string overlay_path(const std::string& image, const std::string& snapshot) {
    return std::regex_replace(image, overlay_suffix, "") + "." + snapshot;
}

// The format of an image stands in the one above it, or in the machine's description: where the guest can't write.
bool read_backing(Commands& commands, const Image& image, Image& below) {
    std::string text;
    Json::Value info;
    if (!commands.ExecuteCmd({"qemu-img", "info", "-U", "--output=json", "-f", image.format, image.path}, text) ||
        !parse_json(text, info) || !info.isObject()) {
        return false;
    }
    const Json::Value &path = info["full-backing-filename"], &format = info["backing-filename-format"];
    below = {path.isString() ? path.asString() : "", format.isString() ? format.asString() : "raw"};
    return true;
}

bool read_chain(Commands& commands, const Image& top, Chain& chain) {
    constexpr size_t MAX_IMAGES = 1000; // no more: they stand in a circle
    chain.clear();
    for (Image image = top, below; !image.path.empty(); image = below) {
        chain.push_back(image);
        if (chain.size() > MAX_IMAGES || !read_backing(commands, image, below)) return false;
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

bool Machine::is_active() {
    return virDomainIsActive(domain_.get()) == 1;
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
        return read_chain(commands_, {disk.source, disk.format}, chain) || fail(commands_.errors());
    }
    return fail("there is no disk " + target);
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

// One that a killed daemon has left. Those of others are let alone.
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
    for (;;) {
        virDomainBlockJobInfo info = {};
        const int there = virDomainGetBlockJobInfo(domain_.get(), target.c_str(), &info, 0);
        if (there < 0) return fail(libvirt_error());
        if (there == 0) return !pivot || fail("the images of disk " + target + " could not be merged");
        if (pivot && info.cur == info.end) {
            if (virDomainBlockJobAbort(domain_.get(), target.c_str(), VIR_DOMAIN_BLOCK_JOB_ABORT_PIVOT) == 0)
                return true;
            if (virGetLastErrorCode() != VIR_ERR_BLOCK_COPY_ACTIVE) return fail(libvirt_error());
        }
        if (!commands_.pause(JOB_PAUSE)) {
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
            for (const std::string& path : above) unlink(path.c_str());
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
