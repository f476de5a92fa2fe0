// One of the host's machines and the images of its disks. While they are saved they have to stand still: the machine then
// writes to overlays, which lie beside the images, and goes back to the images afterwards.
//
//     web01.qcow2                                               the disk's own image
//     web01.qcow2.dozuze_backup_snapshot_web01_57               on top of it, since job 57
//     web01.qcow2.dozuze_backup_snapshot_web01_58               on top of that one
//
// All of it works with a machine that runs, is paused or is shut off, and when that changes meanwhile.
#pragma once

#include <string>
#include <vector>

#include "plugins/kvm/commands.h"
#include "plugins/kvm/domain_xml.h"
#include "plugins/kvm/libvirt_access.h"

struct Image {
    std::string path;
    std::string format;
};
using Chain = std::vector<Image>; // the image that the machine writes to, then each that the one before stands on

bool is_overlay(const std::string& path); // made by freeze()

// What an image stands on; an empty path when it stands on nothing. False when it can't be read: errno says why.
bool read_backing(const Image& image, Image& below);

// The same down to the lowest one, after the image itself.
bool read_chain(const Image& top, Chain& chain);

class Machine {
public:
    // Both must outlive it. Stopping the commands makes every wait in here fail.
    Machine(virConnect* connection, const std::string& name, Commands& commands);

    // What follows is false after a failure, and error() then says why.
    const std::string& error() const { return error_; }

    const std::string& name() const { return name_; }

    bool find();                           // first of all: the machine must be there
    bool describe(DomainXml& description); // as it is now
    bool read_disk(const std::string& target, Disk& disk, Chain& chain);

    // Its memory is kept in a file, with a description that names the present images: no others can take their place.
    bool has_saved_memory();

    // From now on the machine writes to overlays, all disks from the same moment on. `overlays`: one for each disk to freeze.
    struct Overlay {
        std::string target, path;
    };
    bool freeze(const std::string& snapshot, const std::vector<Disk>& disks, const std::vector<Overlay>& overlays);

    // Brings what lies in the images above `base` into it, makes the machine use it again, and removes those above.
    bool merge_into(const std::string& target, const std::string& base);

    // Does that for one overlay, whatever disk stands on it, and removes it. One with images of others on top stays, and so does
    // one that no disk stands on, unless it holds nothing of its own.
    bool leave_overlay(const std::string& overlay);

    // Makes the disk's image hold all that it has from those below.
    bool make_whole(const std::string& target);

private:
    bool fail(const std::string& error);
    bool is_active();
    bool may_use(const std::string& path);
    bool use_image(const std::string& target, const Image& image); // of a machine that is shut off
    bool end_old_job(const std::string& target);
    bool wait_for_job(const std::string& target, bool pivot);
    bool merge_running(const std::string& target, const std::string& base);

    virConnect* connection_;
    const std::string name_;
    Commands& commands_;
    Domain domain_;
    std::string error_;
};

// Where the overlay of an image lies.
std::string overlay_path(const std::string& image, const std::string& snapshot);
