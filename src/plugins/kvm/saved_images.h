// What earlier jobs have saved of a machine's images: an Incremental leaves out those that haven't changed since. And
// the machine's overlays, above all those of a job of which nobody knows yet that its data are safe: the next job takes
// them away.
//
// <base>/data/kvm/MACHINE.json, one line:
//
//     {"vtJob":[{"strJob":JOB,"vtImage":[{"strImage":PATH,"strState":STATE},...]},...],"vtPending":[PATH,...],
//      "vtOverlay":[PATH,...],"bRedefined":BOOL}
//
// STATE is size, inode and time of change of the file. Whatever is missing or damaged here costs an Incremental that is
// larger than it needed to be, and nothing else.
#pragma once

#include <map>
#include <string>
#include <vector>

// Size and second of its last change: a restored image gets both back, so that it can be told from any other.
std::string content_of(const std::string& path); // empty when it can't be looked at
bool set_content_time(const std::string& path, const std::string& content);

using ImageStates = std::map<std::string, std::string>; // by path

std::string state_of(const std::string& path); // empty when it can't be looked at

class SavedImages {
public:
    explicit SavedImages(const std::string& machine);

    void load();
    bool save() const;

    // Those that a restore of this job brings back; null when it isn't known.
    const ImageStates* of_job(const std::string& job) const;
    void add_job(const std::string& job, const ImageStates& images);

    std::vector<std::string> pending;  // overlays that are to go
    std::vector<std::string> overlays; // all
    bool is_redefined = false;         // somebody stored a definition of before the last overlays

private:
    std::string path_;
    std::vector<std::pair<std::string, ImageStates>> jobs_; // the latest last
};
