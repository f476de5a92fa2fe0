// One of the host's machines and the images of its disks: makes them stand still with overlays, and merges these back
// (engine.h). All of it works with a machine that runs, is paused or is shut off, and when that changes meanwhile. An overlay
// belongs to the machine once it holds snapshots or somebody else stands on it (image_users.h): then it stays, like any other
// image.
#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "plugins/kvm/commands.h"
#include "plugins/kvm/domain_xml.h"
#include "plugins/kvm/images.h"
#include "plugins/kvm/libvirt_access.h"
#include "plugins/kvm/saved_images.h"

bool read_description(virDomain* domain, unsigned flags, DomainXml& description); // false: see libvirt_error()
std::vector<Chain> chains_of(const DomainXml& description); // of disks that lie in files, as far as they are there

// The images below an overlay say what its description says of them. Or that names another machine's overlay, on which no image stands:
// a clone has got it from its model. One of its own may hold its data though only the description tells so.
bool names_lower_needlessly(const Disk& disk, const std::string& machine);

class Machine {
public:
    // All must outlive it. Stopping the commands makes every wait in here fail; once `hurries` is set no merge waits for others.
    Machine(virConnect* connection, const std::string& name, Commands& commands, const std::atomic<bool>& hurries);

    // What follows is false after a failure, and error() then says why.
    const std::string& error() const { return error_; }

    const std::string& name() const { return name_; }

    std::string uuid() const;                         // tells it from an earlier one of its name
    bool find();                                      // first of all: the machine must be there
    bool describe(DomainXml& description);            // as it is now
    bool describe_for_backup(DomainXml& description); // without secrets, and with a mark where a console has a password
    bool read_disk(const std::string& target, Disk& disk, Chain& chain);

    bool is_active(); // or can't be asked: then its images are let alone
    bool is_stored(); // its definition outlives it
    bool has_snapshots();
    bool has_moved(); // to another host; its definition is still here

    // It is shut off, and no other images can take the place of the present ones. Others stand on them, nobody may write to
    // them, or it may go on from a file that names them: that can be anywhere, and once libvirt has been started anew nobody
    // knows of it.
    bool needs_its_images();

    // From now on the machine writes to overlays, all disks from the same moment on. `overlays`: one for each disk to
    // freeze. One that has snapshots gets no new ones while it is there: they would lie in an overlay, and be spoilt once
    // it went back to an older one and wrote to the image below.
    struct Overlay {
        std::string target, path;
        Image below;
    };
    bool freeze(const std::string& snapshot, const std::vector<Disk>& disks, const std::vector<Overlay>& overlays);

    // Makes its definition name the newest images of its disks, and their rights tell which ones these are. What it runs on is
    // the newest.
    bool mend(SavedImages& saved);

    // A daemon that was killed has left them in the machine.
    void end_left_merges(const SavedImages& saved);

    // Brings what the machine wrote to overlays on top of a disk into the image below them, and removes them. `which`:
    // none but these; null: all. Some must stay: why_kept() tells who needs the first of them, and is empty otherwise.
    bool merge(const std::string& target, const std::vector<std::string>* which, SavedImages& saved);
    const std::string& why_kept() const { return why_kept_; }
    bool has_to_wait() const { return has_to_wait_; } // then nothing was done, since others merge there

    // The same for an overlay that is to go when the machine has gone, as one without a stored definition does when it is shut off.
    bool merge_left(const std::string& overlay, SavedImages& saved);

    // Removes an overlay that is in none of the machine's disks, unless it may hold something of value.
    bool remove_unused(const std::string& overlay);

    // Makes the disk's image hold all that it has from those below, where that harms nobody.
    bool make_whole(const std::string& target);

    bool has_stopped_for_room();
    bool go_on(); // then

private:
    bool fail(const std::string& error);
    std::pair<int, int> state(); // and the reason for it
    bool is_gone();
    bool is_running(); // one that is just being started only tries its images, and counts as off
    bool mend_rights(const std::vector<Disk>& disks, bool is_running, SavedImages& saved);
    size_t count_overlays(const Chain& chain, const std::vector<std::string>* which);
    bool merge_images(const std::string& target, const Chain& images, const std::vector<std::string>* which,
                      SavedImages& saved);
    bool merge_into(const std::string& target, const Chain& images, size_t count, SavedImages& saved);
    bool merge_running(const std::string& target, const Chain& images, size_t count, SavedImages& saved);
    bool commit(const Image& top, const Image& base, SavedImages& saved); // of a machine that is shut off
    bool use_image(const std::string& target, const Image& image);        // in the stored definition
    int work_at(const std::string& target);                               // the type of the job that a disk has, or 0
    bool wait_for_job(const std::string& target, const std::function<bool(long long)>& has_room);

    virConnect* connection_;
    const std::string name_;
    Commands& commands_;
    const std::atomic<bool>& hurries_;
    Domain domain_;
    bool has_to_wait_ = false;
    std::string error_, why_kept_;
};
