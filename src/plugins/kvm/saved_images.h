// What earlier jobs have saved of a machine's images: an Incremental leaves out those that haven't changed since. And
// the machine's overlays, above all those of a job of which nobody knows yet that its data are safe: the next job takes
// them away. And what each overlay was put on, so that an old definition can be told from one that is meant.
//
// <base>/data/kvm/MACHINE.json, one line:
//
//     {"vtJob":[{"strJob":JOB,"vtImage":[{"strImage":PATH,"strState":STATE},...]},...],"vtPending":[PATH,...],
//      "vtOverlay":[PATH,...],
//      "vtLayer":[{"strOverlay":PATH,"strImage":PATH,"strFormat":FORMAT,"strState":STATE,"nRights":BITS},...]}
//
// STATE is size, inode and time of change of the file, or "merging" (begin_merge()). Whatever is missing or damaged here
// costs an Incremental that is larger than it needed to be, and old definitions aren't recognised.
#pragma once

#include <sys/types.h>

#include <map>
#include <string>
#include <vector>

#include "plugins/kvm/images.h"

// Size and second of its last change: a restored image gets both back, so that it can be told from any other.
std::string content_of(const std::string& path); // empty when it can't be looked at
bool set_content_time(const std::string& path, const std::string& content);

using ImageStates = std::map<std::string, std::string>; // by path

std::string state_of(const std::string& path); // empty when it can't be looked at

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

    // The overlays that still fit what they stand on, each with that, the latest first: what a machine that is shut off has to go
    // on from. One whose lower image was written to since has been left behind.
    std::vector<Chain> disks() const;
    void add_layer(const std::string& overlay, const Image& below); // the machine has just gone on to it

    // The image that somebody means who names this one: newest_image(), or where the data of an overlay that has gone are now.
    Image newest_of(const Image& image, const std::vector<Chain>& disks) const;

    // What the overlay holds is about to come into the image below. That one is a mixture until all of it is there: as long
    // as it is guarded, it is no image that anybody has left behind or means. Save it, since the daemon may die meanwhile.
    void begin_merge(const std::string& overlay, const Image& below);
    bool may_be_mixture(const std::string& image) const; // a merge into it has begun, and nobody has seen its end

    // While a machine writes to an overlay, no machine may open the image below for writing. So a start with a definition
    // of before fails, also where no daemon runs that could set it right, instead of going on with old data. After
    // add_layer(); false: the rights can't be remembered, and the image stays as it is.
    bool guard(const std::string& image);

    // Gives them back, or `otherwise` to an image that nobody may write to and of which nothing is remembered. True when
    // that was needed. The caller may save it.
    bool allow_writing(const std::string& image, mode_t otherwise = 0);

    void give_rights_back(); // to all images that no newer one needs any more, and remembers it

    std::vector<std::string> pending;  // overlays that are to go
    std::vector<std::string> overlays; // all

private:
    struct Layer {
        std::string overlay;
        Image below;
        std::string state; // of that one then
        mode_t rights;     // to write, that were taken from it
    };
    void set_layer(const std::string& overlay, const Image& below, const std::string& state);
    bool fits(const Image& overlay, const Image& below) const;

    std::string path_;
    std::vector<Layer> layers_;                             // the latest last
    std::vector<std::pair<std::string, ImageStates>> jobs_; // the latest last
};
