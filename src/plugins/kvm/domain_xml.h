// The description of a machine or of its snapshot, as libvirt writes it: what disks it has, and the changes that a
// restore makes.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "plugins/kvm/images.h"

struct Disk {
    std::string target; // the name that the machine has for it, such as "vda"
    std::string source; // its image, or what else names the place of its data; empty for a drive without a medium
    std::string format; // of the image. It is never guessed: in a raw image the guest may write what it likes
    std::string device; // "disk", "cdrom", "floppy" or "lun"
    std::string type;   // "file", "volume" (which may be one, too), or something whose data lie in no file
    std::string pool;   // of a volume
    bool read_only = false;
    bool is_shared = false;     // other machines write to it, too
    bool is_enciphered = false; // by the host
    // What the description says of the images below, where that is their names and formats alone: libvirt believes it more than the
    // image. An empty one at the end: there are no more.
    Chain lower;

    // The machine may write to it, so it has to stand still while it is saved.
    bool is_written() const { return device == "disk" && !read_only; }
    bool has_image() const { return is_written() && type == "file" && !source.empty(); } // that it writes to
};

std::string xml_text(const std::string& text); // as it stands in XML, also between double quotes

class DomainXml {
public:
    DomainXml() = default;
    DomainXml(const DomainXml&) = delete;
    DomainXml& operator=(const DomainXml&) = delete;

    bool read(const std::string& text); // false when it isn't XML
    std::string text() const;

    std::vector<Disk> disks() const;

    // Another image for a disk. What the description says of images below the old one goes, but for those below the new one when that
    // itself names none and the old one is still there. False: no such disk.
    bool set_image(const std::string& target, const std::string& source, const std::string& format);

    // The passwords of its consoles as they are in the other one. `shown`: false leaves an empty one in their place,
    // which lets nobody in.
    void take_passwords(const DomainXml& other, bool shown);

    // The expression must select exactly one node.
    bool setXmlNodeValue(const char* expression, const std::string& value);
    bool getXmlNodeValue(const char* expression, std::string& value) const;

    // Puts the prefix before the value of every node that the expression selects. False when there is none.
    bool setExpNodeValueByBatch(const char* expression, const std::string& prefix);

    bool deleteXmlNode(const char* expression); // all that it selects; false when there is none

private:
    struct Free {
        void operator()(struct _xmlDoc* document) const;
    };
    std::unique_ptr<struct _xmlDoc, Free> document_;
};
