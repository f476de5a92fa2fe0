// What the plug-in keeps between jobs of a machine's images: what earlier jobs have saved of them, since an Incremental leaves out
// those that haven't changed; its overlays, above all those that are to go; and what the images below them were like before they
// were guarded (engine.h).
//
// <base>/data/kvm/MACHINE.json, one line:
//
//     {"vtJob":[{"strJob":JOB,"vtImage":[{"strImage":PATH,"strState":STATE},...]},...],"vtPending":[PATH,...],
//      "vtOverlay":[PATH,...],"vtLayer":[{"strImage":PATH,"strFormat":FORMAT,"nRights":BITS,"strContent":CONTENT},...],
//      "strMachine":UUID}
//
// STATE is size, time of change and inode of the file, CONTENT its beginning. Where all of it is missing or damaged the next
// Incremental is larger than it needed to be, and guarded images get their owner's right alone.
#pragma once

#include <sys/types.h>

#include <map>
#include <string>
#include <vector>

#include "plugins/kvm/images.h"

// Both are empty when it can't be looked at.
std::string state_of(const std::string& path);
std::string content_of(const std::string& path); // its beginning, size and second: a restored image gets these back
bool set_content_time(const std::string& path, const std::string& content);

using ImageStates = std::map<std::string, std::string>; // by path

class SavedImages {
public:
    explicit SavedImages(const std::string& machine);

    static std::string folder();                // of these files, with the final '/'
    static std::vector<std::string> machines(); // of which something is remembered

    bool load(); // false: nothing is remembered
    bool save() const;

    // Those that a restore of this job brings back; null when it isn't known.
    const ImageStates* of_job(const std::string& job) const;
    void add_job(const std::string& job, const ImageStates& images);

    // The image that somebody means who names this one: itself or an overlay on top of it, the one that may be written and was last.
    // An overlay that has gone, or was left behind, means what is below it, and maybe nobody knows in which format that is.
    Image newest_of(const Image& image) const;
    std::vector<std::string> overlays_on(const std::string& image, bool writable) const; // `writable`: no others

    // Takes the right to write to an image from everybody: an overlay continues it. False: that can't be remembered, and the image
    // stays as it is.
    bool guard(const Image& image);

    // Gives it back, to the owner alone where nothing is remembered. True when that was needed.
    bool allow_writing(const std::string& image);

    // Whether what stands on this image may be none of the data of the machine with this UUID: another one has written it, and the
    // image has changed since it was guarded for that one.
    static bool may_continue_another(const std::string& overlay, const std::string& image, const std::string& uuid);

    // Of disks, also former ones: those that are there and that the machine has written on top of.
    std::vector<std::string> own_images() const;

    bool give_rights_back(); // to all images that no overlay continues any more; false: that can't be remembered

    std::vector<std::string> pending;  // overlays that are to go
    std::vector<std::string> overlays; // all
    std::string uuid;                  // of the machine that a job has put on them; empty: not known

private:
    struct Guarded {
        Image image;
        mode_t rights;       // to write, that were taken from it; none any more when it has them again
        std::string content; // as it was then
    };

    std::string path_;
    std::vector<Guarded> guarded_;
    std::vector<std::pair<std::string, ImageStates>> jobs_; // the latest last
};
