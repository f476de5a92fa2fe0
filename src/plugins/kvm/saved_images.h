// What earlier jobs have saved of a machine's images: an Incremental leaves out those that haven't changed since. And the
// overlays of a job of which nobody knows yet that its data are safe: the next job takes them away.
//
// <base>/data/kvm/MACHINE.json, one line:
//
//     {"vtJob":[{"strJob":JOB,"vtImage":[{"strImage":PATH,"strState":STATE},...]},...],"vtPending":[PATH,...]}
//
// STATE is size, inode and time of change of the file. Whatever is missing or damaged here costs an Incremental that is larger than
// it needed to be, and nothing else.
#pragma once

#include <map>
#include <string>
#include <vector>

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

    std::vector<std::string> pending; // overlays

private:
    std::string path_;
    std::vector<std::pair<std::string, ImageStates>> jobs_; // the latest last
};
