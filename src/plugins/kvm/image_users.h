// Who uses an image: all machines of the host are asked, and all images in its folder. The plug-in removes, changes or
// overwrites an image only when nobody else needs it.
#pragma once

#include <string>
#include <vector>

#include "plugins/kvm/images.h"
#include "plugins/kvm/libvirt_access.h"

struct ImageUse {
    std::string machine;  // whose definition, the present or the stored one, names the image or one that stands on it
    std::string snapshot; // one of that machine, where it is the snapshot that names it
    std::string
        image;     // the one that is named. Without a machine: a file that stands on the image, and is in no machine
    bool is_above; // that one isn't the image itself

    std::string text() const; // for messages
};

// This plug-in's overlays that no machine has any more don't count. A machine that can't be looked at does.
std::vector<ImageUse> uses_of_image(virConnect* connection, const std::string& path);

// What one of the host's machines would do to an image, and who else then minds it.
enum class Change {
    REMOVE,    // everybody, and the machine's own snapshots
    OVERWRITE, // everybody
    MERGE,     // what the machine wrote to an overlay comes into it: those that stand on it
    START,     // the machine gets it: another machine that has it. What stands on it has no more to fear than before
};
std::string other_user(virConnect* connection, const std::string& path, const std::string& machine, Change change);
