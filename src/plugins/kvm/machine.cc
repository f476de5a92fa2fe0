// Makes a machine's disks stand still with overlays, and merges these back.
#include "plugins/kvm/machine.h"

#include <fcntl.h>
#include <libvirt/virterror.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>

#include "plugins/common/daemon.h"
#include "plugins/kvm/image_users.h"
#include "plugins/kvm/machine_turns.h"

static constexpr int ATTEMPTS = 5;    // when the machine is started or stopped in between
static constexpr int MAX_PAUSE = 200; // milliseconds between two looks at a job of the machine

// --- The machine --------------------------------------------------------------------------------------------------------

Machine::Machine(virConnect* connection, const std::string& name, Commands& commands, const std::atomic<bool>& hurries)
    : connection_(connection), name_(name), commands_(commands), hurries_(hurries) {}

bool Machine::fail(const std::string& error) {
    error_ = error;
    PLUGIN_LOG(PL_ERROR, "%s: %s", name_.c_str(), error.c_str());
    return false;
}

bool Machine::find() {
    domain_.reset(virDomainLookupByName(connection_, name_.c_str()));
    return domain_ || fail(libvirt_error());
}

std::string Machine::uuid() const {
    char text[VIR_UUID_STRING_BUFLEN] = "";
    virDomainGetUUIDString(domain_.get(), text);
    return text;
}

bool Machine::is_active() {
    return virDomainIsActive(domain_.get()) != 0;
}

std::pair<int, int> Machine::state() {
    int state = 0, reason = 0;
    if (virDomainGetState(domain_.get(), &state, &reason, 0) != 0) return {-1, 0};
    return {state, reason};
}

bool Machine::is_running() {
    const std::pair<int, int> now = state(); // asked once: a start may fail at any moment
    return now.first > VIR_DOMAIN_NOSTATE && now.first != VIR_DOMAIN_SHUTOFF &&
           now != std::pair<int, int>(VIR_DOMAIN_PAUSED, VIR_DOMAIN_PAUSED_STARTING_UP);
}

bool Machine::is_gone() {
    return !domain_ || (virDomainIsActive(domain_.get()) < 0 && virGetLastErrorCode() == VIR_ERR_NO_DOMAIN);
}

bool Machine::is_stored() {
    return virDomainIsPersistent(domain_.get()) == 1;
}

bool read_description(virDomain* domain, unsigned flags, DomainXml& description) {
    char* text = virDomainGetXMLDesc(domain, flags);
    const bool done = text && description.read(text);
    free(text);
    return done;
}

std::vector<Chain> chains_of(const DomainXml& description) {
    std::vector<Chain> chains;
    for (const Disk& disk : description.disks()) {
        if (disk.type == "file" && !disk.source.empty() && disk.device != "cdrom") {
            read_chain({disk.source, disk.format}, chains.emplace_back());
        }
    }
    return chains;
}

bool names_lower_needlessly(const Disk& disk, const std::string& machine) {
    Chain images;
    if (disk.lower.empty() || !read_chain({disk.source, disk.format}, images)) return false;
    images.push_back({});
    auto is_same = [](const Image& said, const Image& image) {
        auto has_moved = [&] {
            return access(said.path.c_str(), F_OK) != 0 &&
                   std::filesystem::path(said.path).filename() == std::filesystem::path(image.path).filename();
        };
        return said.format == image.format && (is_same_file(said.path, image.path) || has_moved());
    };
    const auto [said, image] =
        std::mismatch(disk.lower.begin(), disk.lower.end(), images.begin() + 1, images.end(), is_same);
    if (said == disk.lower.end()) return is_overlay(disk.source);
    return image != images.end() && image->path.empty() && is_overlay(said->path) &&
           !is_overlay_of(said->path, machine);
}

bool Machine::describe(DomainXml& description) {
    return read_description(domain_.get(), 0, description) || fail(libvirt_error());
}

bool Machine::describe_for_backup(DomainXml& description) {
    DomainXml whole;
    if (!describe(description) || !read_description(domain_.get(), VIR_DOMAIN_XML_SECURE, whole))
        return fail(libvirt_error());
    description.take_passwords(whole, false);
    // What libvirt made of the host's own processor isn't there on every host.
    DomainXml stored;
    if (std::string mode; read_description(domain_.get(), VIR_DOMAIN_XML_INACTIVE, stored) &&
                          stored.getXmlNodeValue("/domain/cpu[@mode='host-model'][not(feature)]/@mode", mode) &&
                          description.setXmlNodeValue("/domain/cpu/@mode", mode)) {
        description.deleteXmlNode("/domain/cpu/@check | /domain/cpu/*[self::model or self::vendor or self::feature]");
    }
    return true;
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

bool Machine::has_snapshots() {
    DomainXml description;
    if (virDomainSnapshotNum(domain_.get(), 0) != 0 || !describe(description)) return true;
    const std::vector<Chain> disks = chains_of(description);
    return std::any_of(disks.begin(), disks.end(), [](const Chain& images) {
        return std::any_of(images.begin(), images.end(),
                           [](const Image& image) { return count_snapshots(image) != 0; });
    });
}

bool Machine::has_moved() {
    return state() == std::pair<int, int>(VIR_DOMAIN_SHUTOFF, VIR_DOMAIN_SHUTOFF_MIGRATED);
}

bool Machine::needs_its_images() {
    const auto [state, reason] = this->state();
    if (state != VIR_DOMAIN_SHUTOFF) return false;
    if (reason == VIR_DOMAIN_SHUTOFF_SAVED || reason == VIR_DOMAIN_SHUTOFF_MIGRATED ||
        reason == VIR_DOMAIN_SHUTOFF_UNKNOWN || virDomainHasManagedSaveImage(domain_.get(), 0) == 1) {
        return true;
    }
    DomainXml description;
    if (!describe(description)) return true;
    const std::vector<Disk> disks = description.disks();
    return std::any_of(disks.begin(), disks.end(), [&](const Disk& disk) {
        return disk.is_written() && !disk.source.empty() &&
               (is_protected(disk.source) || !other_user(connection_, disk.source, name_, Change::MERGE).empty());
    });
}

bool Machine::use_image(const std::string& target, const Image& image) {
    DomainXml description;
    if (!read_description(domain_.get(), VIR_DOMAIN_XML_INACTIVE | VIR_DOMAIN_XML_SECURE, description)) {
        return fail(libvirt_error());
    }
    if (!description.set_image(target, image.path, image.format)) return fail("there is no disk " + target);
    return Domain(virDomainDefineXML(connection_, description.text().c_str())) || fail(libvirt_error());
}

bool Machine::mend(SavedImages& saved) {
    // The machine may go to other images meanwhile: so it is looked at once more.
    for (int attempt = 0; attempt < ATTEMPTS; attempt++) {
        DomainXml present, stored;
        const bool is_running = this->is_running();
        if (!read_description(domain_.get(), is_running ? 0 : VIR_DOMAIN_XML_INACTIVE, present))
            return fail(libvirt_error());
        if (is_running && !mend_rights(present.disks(), true, saved)) return false;
        bool has_changed = false;
        if (is_stored() && !read_description(domain_.get(), VIR_DOMAIN_XML_INACTIVE, stored))
            return fail(libvirt_error());
        const std::vector<Chain> disks = is_running ? chains_of(present) : std::vector<Chain>();
        for (const Disk& disk : stored.disks()) {
            if (!disk.has_image()) continue;
            Image newest = saved.newest_of({disk.source, disk.format});
            const Image* used = top_of(disks, newest.path);
            if (used) newest = is_overlay(used->path) ? overlay_at(used->path) : *used; // it may be attached as raw
            // It would go into a clone's definition, too, and there name images that are none of its own.
            // libvirt may refuse that, as when its emulator has gone with an upgrade while the machine runs on.
            has_changed |= names_lower_needlessly(disk, name_) && is_same_file(newest.path, disk.source) &&
                           use_image(disk.target, {disk.source, disk.format});
            if (newest.format.empty() || is_same_file(newest.path, disk.source) ||
                (!used && (SavedImages::may_continue_another(newest.path, disk.source, uuid()) ||
                           !other_user(connection_, newest.path, name_, Change::START).empty())))
                continue;
            if (!use_image(disk.target, newest)) return false;
            PLUGIN_LOG(PL_WARNING, "%s was to start from %s, which is older than its last backup. It gets %s again",
                       name_.c_str(), disk.source.c_str(), newest.path.c_str());
            has_changed = true;
        }
        if (!has_changed) return is_running || mend_rights(present.disks(), false, saved);
    }
    return fail("its definition changes all the time");
}

bool Machine::mend_rights(const std::vector<Disk>& disks, bool is_running, SavedImages& saved) {
    const bool may_go_back = has_snapshots(); // and then writes to the images below again
    for (const Disk& disk : disks) {
        Chain images;
        // On an overlay that is attached as raw it doesn't go on with its disk: that one is the newest of nothing.
        if (!disk.has_image() || is_misread({disk.source, disk.format})) continue;
        if (is_running && work_at(disk.target)) continue; // somebody merges, and needs the rights as they are
        read_chain({disk.source, disk.format}, images);   // as far as it is there
        if (is_running) saved.allow_writing(disk.source); // nothing keeps a machine out that runs as root
        if (is_protected(disk.source)) continue;
        for (size_t i = 1; i < images.size() && is_overlay(images[i - 1].path) && !may_go_back; i++) {
            if (!saved.guard(images[i])) return fail("can't write to " + SavedImages::folder());
        }
        // Those on top of it were left behind, and are the newest of nothing.
        for (const std::string& overlay : saved.overlays_on(disk.source, true)) {
            struct stat now;
            if (!other_user(connection_, overlay, name_, Change::REMOVE).empty() || stat(overlay.c_str(), &now) != 0)
                continue;
            chmod(overlay.c_str(), now.st_mode & 0555);
        }
    }
    return saved.give_rights_back() || fail("can't write to " + SavedImages::folder());
}

bool Machine::has_stopped_for_room() {
    if (state() != std::pair<int, int>(VIR_DOMAIN_PAUSED, VIR_DOMAIN_PAUSED_IOERROR)) return false;
    virDomainDiskError errors[64];
    const int count = virDomainGetDiskErrors(domain_.get(), errors, std::size(errors), 0);
    bool is_full = false;
    for (int i = 0; i < count; i++) {
        is_full = is_full || errors[i].error == VIR_DOMAIN_DISK_ERROR_NO_SPACE;
        free(errors[i].disk);
    }
    return is_full;
}

bool Machine::go_on() {
    return virDomainResume(domain_.get()) == 0;
}

// --- Standing still -----------------------------------------------------------------------------------------------------

static std::string describe_snapshot(const std::string& name, const std::vector<Disk>& disks,
                                     const std::vector<Machine::Overlay>& overlays, const std::string& format) {
    std::string xml = "<domainsnapshot>\n  <name>" + xml_text(name) + "</name>\n  <description>" + xml_text(name) +
                      "</description>\n  <disks>\n";
    for (const Disk& disk : disks) {
        const auto overlay = std::find_if(overlays.begin(), overlays.end(),
                                          [&](const auto& each) { return each.target == disk.target; });
        xml += "    <disk name=\"" + xml_text(disk.target) + "\" snapshot=\"";
        xml += overlay == overlays.end() ? "no\"/>\n"
                                         : "external\"><driver type=\"" + format + "\"/><source file=\"" +
                                               xml_text(overlay->path) + "\"/></disk>\n";
    }
    return xml + "  </disks>\n</domainsnapshot>";
}

// libvirt makes the overlays of a machine that is shut off so that everybody may read them, and not every host lets it give
// them to the machine at its next start.
static void give_rights(const std::string& overlay, const std::string& image) {
    struct stat now;
    const int file = open(overlay.c_str(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC); // others may write to the folder
    if (file < 0 || stat(image.c_str(), &now) != 0 || fchown(file, now.st_uid, now.st_gid) != 0 ||
        fchmod(file, (now.st_mode & 0777) | S_IWUSR) != 0) { // the image may be a copy of a guarded one
        PLUGIN_LOG(PL_WARNING, "%s can't have the rights of %s: %s", overlay.c_str(), image.c_str(), strerror(errno));
    }
    if (file >= 0) close(file);
}

bool Machine::freeze(const std::string& snapshot, const std::vector<Disk>& disks,
                     const std::vector<Overlay>& overlays) {
    // Nothing of it is kept in libvirt: such records would keep the machine from being undefined.
    constexpr unsigned flags = VIR_DOMAIN_SNAPSHOT_CREATE_DISK_ONLY | VIR_DOMAIN_SNAPSHOT_CREATE_ATOMIC |
                               VIR_DOMAIN_SNAPSHOT_CREATE_NO_METADATA;
    // qed is the one format that stands on images and holds no snapshots.
    const std::string xml = describe_snapshot(snapshot, disks, overlays, has_snapshots() ? "qed" : "qcow2");
    PLUGIN_LOG(PL_DEBUG, "set snapshot xml:%s", xml.c_str());
    if (!DomainSnapshot(virDomainSnapshotCreateXML(domain_.get(), xml.c_str(), flags))) return fail(libvirt_error());
    if (is_active()) return true;
    for (const Overlay& overlay : overlays) give_rights(overlay.path, overlay.below.path);
    return true;
}

// --- Jobs of a running machine ------------------------------------------------------------------------------------------

int Machine::work_at(const std::string& target) {
    virDomainBlockJobInfo info = {};
    return virDomainGetBlockJobInfo(domain_.get(), target.c_str(), &info, 0) == 1 ? info.type : 0;
}

// An administrator's own merge is told from them by what is to go.
void Machine::end_left_merges(const SavedImages& saved) {
    DomainXml description;
    if (saved.pending.empty() || !is_running() || !describe(description)) return;
    for (const Disk& disk : description.disks()) {
        if (is_in(saved.pending, disk.source) && work_at(disk.target) == VIR_DOMAIN_BLOCK_JOB_TYPE_ACTIVE_COMMIT)
            virDomainBlockJobAbort(domain_.get(), disk.target.c_str(), 0);
    }
}

// Only the machine's process knows how far it is, and it can only be asked. `has_room`: for what is left to be merged; true is then
// answered as soon as all is there, and the job goes on until it is told to switch over. Null: it ends by itself.
bool Machine::wait_for_job(const std::string& target, const std::function<bool(long long)>& has_room) {
    for (int pause = 5;; pause = std::min(2 * pause, MAX_PAUSE)) {
        virDomainBlockJobInfo info = {};
        const int there = virDomainGetBlockJobInfo(domain_.get(), target.c_str(), &info, 0);
        if (there < 0) return fail(libvirt_error());
        if (there == 0) return !has_room || fail("the machine has ended the merge: is there room for all of it?");
        if (has_room && info.end != 0 && info.cur == info.end) return true;
        const bool is_full = has_room && !has_room(static_cast<long long>(info.end - info.cur));
        if (!is_full && commands_.pause(pause)) continue;
        virDomainBlockJobAbort(domain_.get(), target.c_str(), 0);
        return fail(is_full ? "the room for disk " + target + " went to others while it was merged" : "cancelled");
    }
}

// The machine opens the image at the beginning, and once more as it switches over. In between nobody else has to write to it:
// when this daemon dies, an old definition would start the machine on a mixture.
bool Machine::merge_running(const std::string& target, const Chain& images, size_t count, SavedImages& saved) {
    const Image& base = images[count];
    const long long before = allocated(base.path);
    if (work_at(target)) return fail("somebody else works on disk " + target);
    PLUGIN_LOG(PL_DEBUG, "blockcommit %s of %s into %s", target.c_str(), name_.c_str(), base.path.c_str());
    const bool was_guarded = saved.allow_writing(base.path);
    const bool is_begun = virDomainBlockCommit(domain_.get(), target.c_str(), base.path.c_str(), nullptr, 0,
                                               VIR_DOMAIN_BLOCK_COMMIT_ACTIVE) == 0;
    if (was_guarded) saved.guard(base);
    if (!is_begun) return fail(libvirt_error());
    auto has_room = [&](long long rest) { // of which some may have its place already
        const long long room = room_to_merge(images, count, allocated(base.path) - before);
        return free_room(base.path) >= std::min(rest, room) / 8 * 9;
    };
    while (wait_for_job(target, has_room)) {
        saved.allow_writing(base.path);
        if (virDomainBlockJobAbort(domain_.get(), target.c_str(), VIR_DOMAIN_BLOCK_JOB_ABORT_PIVOT) == 0) return true;
        if (was_guarded) saved.guard(base);
        if (virGetLastErrorCode() != VIR_ERR_BLOCK_COPY_ACTIVE || !commands_.pause(MAX_PAUSE))
            return fail(libvirt_error());
    }
    return false;
}

// --- Going on -----------------------------------------------------------------------------------------------------------

// Those on top that may go. why_kept() then tells of the first one that can't, but would.
size_t Machine::count_overlays(const Chain& chain, const std::vector<std::string>* which) {
    auto is_to_go = [&](const Image& image) { return is_overlay(image.path) && (!which || is_in(*which, image.path)); };
    size_t count = 0;
    for (; count + 1 < chain.size() && is_to_go(chain[count]); count++) {
        if (count_snapshots(chain[count]) != 0) why_kept_ = "it holds snapshots";
        const std::string other = other_user(connection_, chain[count].path, name_, Change::REMOVE);
        if (!other.empty()) why_kept_ = "it is used by " + other;
        if (!why_kept_.empty()) break;
    }
    if (count == 0) return 0;
    // What the last one holds would come into an image that others stand on.
    const std::string other = other_user(connection_, chain[count].path, name_, Change::MERGE);
    if (other.empty()) return count;
    why_kept_ = chain[count].path + " is used by " + other;
    return count - 1;
}

bool Machine::commit(const Image& top, const Image& base, SavedImages& saved) {
    if (!commands_.MySystem({"qemu-img", "commit", "-q", "-f", top.format, "-b", base.path, top.path}))
        return fail(commands_.errors());
    saved.allow_writing(base.path); // not before: somebody may be about to start the machine
    return true;
}

// The machine may be started or stopped at any moment, which makes either way fail; then the other one is right. True
// only when one of them has ended well, and the machine is on `base`.
bool Machine::merge_into(const std::string& target, const Chain& images, size_t count, SavedImages& saved) {
    const Image &top = images[0], &base = images[count];
    bool is_merged = false;
    for (int attempt = 0; attempt < ATTEMPTS; attempt++) {
        if (is_gone())
            return has_left_with_memory(name_) ? fail("it has left with its memory") : commit(top, base, saved);
        Disk disk;
        Chain chain;
        if (!read_disk(target, disk, chain)) return false;
        if (is_merged && is_same_file(disk.source, base.path)) return true;
        if (!is_same_file(disk.source, top.path))
            return fail("disk " + target + " was put on " + disk.source + " meanwhile");
        if (is_active()) {
            const unsigned process = virDomainGetID(domain_.get());
            is_merged = merge_running(target, images, count, saved);
            if (is_merged || !is_active()) continue;
            // libvirt may be the one that failed. The machine itself changes its image only when all is merged.
            if (!read_disk(target, disk, chain)) return false;
            if (!is_same_file(disk.source, base.path) || virDomainGetID(domain_.get()) != process) return false;
            is_merged = true;
        } else {
            if (needs_its_images()) return fail("its memory may be saved, and needs the images as they are");
            is_merged = commit(top, base, saved);
            if (is_merged ? !use_image(target, base) : !is_active()) return false;
        }
    }
    return fail("it is started and stopped all the time");
}

bool Machine::merge(const std::string& target, const std::vector<std::string>* which, SavedImages& saved) {
    Disk disk;
    Chain chain;
    return read_disk(target, disk, chain) && merge_images(target, chain, which, saved);
}

bool Machine::merge_left(const std::string& overlay, SavedImages& saved) {
    Chain chain;
    return read_chain(overlay_at(overlay), chain) && merge_images("", chain, &saved.pending, saved);
}

bool Machine::merge_images(const std::string& target, const Chain& images, const std::vector<std::string>* which,
                           SavedImages& saved) {
    why_kept_.clear();
    has_to_wait_ = false;
    const size_t count = count_overlays(images, which);
    if (count == 0) return true;
    if (needs_its_images()) {
        why_kept_ = "the machine is off, and may need it as it is. A Full merges it while the machine runs";
        return true;
    }
    const Turn turn(Turn::MERGE, images[count].path, hurries_);
    has_to_wait_ = !turn;
    if (!turn) return error_ = "other images are being merged there", false; // no fault to be logged
    if (const long long missing = missing_to_merge(images, count); missing > 0) {
        return fail(std::to_string(missing / 1024 + 1) + " KB more would have to be free where " + images[count].path +
                    " lies");
    }
    for (size_t i = 0; i < count; i++) { // also when this daemon dies meanwhile
        if (!is_in(saved.pending, images[i].path)) saved.pending.push_back(images[i].path);
    }
    saved.save();
    const bool is_merged = merge_into(target, images, count, saved);
    const std::string error = error_;
    // At once: what the machine writes from now on is missing there. A definition that still names one of them follows.
    for (size_t i = 0; is_merged && i < count; i++) {
        if (other_user(connection_, images[i].path, name_, Change::REMOVE).empty()) unlink(images[i].path.c_str());
        std::erase(saved.pending, images[i].path);
    }
    saved.save();
    if (domain_) mend(saved);
    error_ = error;
    return is_merged;
}

bool Machine::remove_unused(const std::string& overlay) {
    Chain chain;
    if (access(overlay.c_str(), F_OK) != 0) return true;           // it was never made, or has gone with another one
    if (!uses_of_image(connection_, overlay).empty()) return true; // it has become somebody's image
    if (!read_chain(overlay_at(overlay), chain)) return fail(chain.back().path + ": " + strerror(errno));
    if (chain.size() == 1) return fail("it holds a whole disk: remove it when nobody needs it");
    // What lies between them was left together with it.
    const Image &top = chain[0], &base = *std::find_if(chain.begin() + 1, chain.end() - 1, [&](const Image&image) {
        return !is_overlay(image.path) || !uses_of_image(connection_, image.path).empty();
    });
    if (commands_.MySystem(
            {"qemu-img", "compare", "-q", "-U", "-f", top.format, "-F", base.format, top.path, base.path})) {
        return unlink(overlay.c_str()) == 0 || fail(strerror(errno));
    }
    if (!uses_of_image(connection_, base.path).empty()) {
        return fail("the machine has gone on without it, on " + base.path +
                    ": remove it when nothing is missing there");
    }
    return fail(
        "no machine is on " + base.path +
        " any more, which it belongs to. Remove both when nothing is missing, or run this before another machine "
        "gets that disk: qemu-img commit -f " +
        top.format + " -b '" + base.path + "' '" + overlay + "' && chmod u+w '" + base.path + "'");
}

bool Machine::make_whole(const std::string& target) {
    Disk disk;
    Chain chain;
    if (!read_disk(target, disk, chain)) return false;
    // Snapshots would lose what they have from the images below, and an overlay goes when its time comes.
    if (chain.size() == 1 || needs_its_images() || has_snapshots()) return true;
    if (std::any_of(chain.begin(), chain.end(), [](const Image& image) { return is_overlay(image.path); })) return true;
    long long size = 0;
    for (size_t i = 1; i < chain.size(); i++) size += allocated(chain[i].path);
    if (size > free_room(disk.source) / 2) return true;

    const Turn turn(Turn::MERGE, disk.source, hurries_);
    if (!turn) return fail("other images are being merged there");
    if (is_active()) {
        PLUGIN_LOG(PL_DEBUG, "blockpull %s of %s: %s", target.c_str(), name_.c_str(), disk.source.c_str());
        if (virDomainBlockPull(domain_.get(), target.c_str(), 0, 0) != 0) return fail(libvirt_error());
        if (!wait_for_job(target, nullptr)) return false;
    } else {
        if (!commands_.MySystem({"qemu-img", "rebase", "-q", "-f", disk.format, "-b", "", disk.source})) {
            return fail(commands_.errors());
        }
        if (!use_image(target, chain[0])) return false;
    }
    return read_disk(target, disk, chain) &&
           (chain.size() == 1 || fail(disk.source + " still stands on " + chain[1].path));
}
