// Remembers between jobs which images are saved, and which overlays are to go.
#include "plugins/kvm/saved_images.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <ranges>
#include <utility>

#include "plugins/common/target_store.h"
#include "plugins/kvm/settings_json.h"

static constexpr size_t MAX_JOBS = 10;     // some jobs may follow the same one, such as those of two schedules
static constexpr size_t MAX_LAYERS = 2000; // a hundred overlays on each of some disks
static constexpr char MERGING[] = "merging";
static constexpr mode_t WRITING = S_IWUSR | S_IWGRP | S_IWOTH;

std::string state_of(const std::string& path) {
    // Opened, since a file server's client may remember what the file was like before.
    const int fd = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    struct stat now;
    const bool found = fd >= 0 && fstat(fd, &now) == 0;
    if (fd >= 0) close(fd);
    if (!found) return "";
    // Not the time of its last change of owner: libvirt gives images to the machine's process, and takes them back.
    return FormatString("%lld %llu %lld.%09ld", static_cast<long long>(now.st_size),
                        static_cast<unsigned long long>(now.st_ino), static_cast<long long>(now.st_mtim.tv_sec),
                        now.st_mtim.tv_nsec);
}

std::string content_of(const std::string& path) {
    struct stat now;
    return stat(path.c_str(), &now) != 0 ? ""
                                         : FormatString("%lld %lld", static_cast<long long>(now.st_size),
                                                        static_cast<long long>(now.st_mtim.tv_sec));
}

bool set_content_time(const std::string& path, const std::string& content) {
    const timespec changed = {atoll(content.substr(content.find(' ') + 1).c_str()), 0};
    const timespec times[] = {{0, UTIME_OMIT}, changed};
    return utimensat(AT_FDCWD, path.c_str(), times, 0) == 0;
}

std::string SavedImages::folder() {
    std::string base;
    GetProgramBasePath(base);
    return base + "data/kvm/";
}

std::vector<std::string> SavedImages::machines() {
    std::vector<std::string> names;
    std::error_code none;
    for (const auto& entry : std::filesystem::directory_iterator(folder(), none)) {
        if (entry.path().extension() == ".json") names.push_back(entry.path().stem());
    }
    return names;
}

SavedImages::SavedImages(const std::string& machine) : path_(folder() + machine + ".json") {}

bool SavedImages::load() {
    pending.clear();
    overlays.clear();
    jobs_.clear();
    layers_.clear();
    std::string text;
    Json::Value root;
    if (!ReadFile(path_, text) || !parse_json(text, root) || !root.isObject()) return false;
    for (const auto& [name, list] : {std::pair{"vtPending", &pending}, {"vtOverlay", &overlays}}) {
        for (const Json::Value& overlay : root[name]) {
            if (overlay.isString()) list->push_back(overlay.asString());
        }
    }
    for (const std::string& overlay : pending) {
        if (std::find(overlays.begin(), overlays.end(), overlay) == overlays.end()) overlays.push_back(overlay);
    }
    for (const Json::Value& layer : root["vtLayer"]) {
        if (!layer.isObject()) continue;
        auto text_of = [&](const char* name) { return layer[name].isString() ? layer[name].asString() : ""; };
        layers_.push_back({text_of("strOverlay"),
                           {text_of("strImage"), text_of("strFormat")},
                           text_of("strState"),
                           layer["nRights"].isUInt() ? layer["nRights"].asUInt() & WRITING : 0});
    }
    for (const Json::Value& job : root["vtJob"]) {
        if (!job.isObject() || !job["strJob"].isString()) continue;
        ImageStates images;
        for (const Json::Value& image : job["vtImage"]) {
            if (!image.isObject() || !image["strImage"].isString() || !image["strState"].isString()) continue;
            images[image["strImage"].asString()] = image["strState"].asString();
        }
        jobs_.emplace_back(job["strJob"].asString(), images);
    }
    return true;
}

bool SavedImages::save() const {
    Json::Value root(Json::objectValue);
    for (const std::string& overlay : pending) root["vtPending"].append(overlay);
    for (const std::string& overlay : overlays) root["vtOverlay"].append(overlay);
    for (const Layer& each : layers_) {
        Json::Value& layer = root["vtLayer"].append(Json::objectValue);
        layer["strOverlay"] = each.overlay;
        layer["strImage"] = each.below.path;
        layer["strFormat"] = each.below.format;
        layer["strState"] = each.state;
        if (each.rights != 0) layer["nRights"] = each.rights;
    }
    for (const auto& [name, images] : jobs_) {
        Json::Value& job = root["vtJob"].append(Json::objectValue);
        job["strJob"] = name;
        for (const auto& [path, state] : images) {
            Json::Value& image = job["vtImage"].append(Json::objectValue);
            image["strImage"] = path;
            image["strState"] = state;
        }
    }
    CreateDir(path_.substr(0, path_.rfind("/kvm/")));
    CreateDir(folder());
    return ReplaceFile(path_, compact_json(root));
}

const ImageStates* SavedImages::of_job(const std::string& job) const {
    const auto found = std::find_if(jobs_.begin(), jobs_.end(), [&](const auto& each) { return each.first == job; });
    return found == jobs_.end() || job.empty() ? nullptr : &found->second;
}

void SavedImages::add_job(const std::string& job, const ImageStates& images) {
    jobs_.emplace_back(job, images);
    if (jobs_.size() > MAX_JOBS) jobs_.erase(jobs_.begin());
}

void SavedImages::add_layer(const std::string& overlay, const Image& below) {
    // An earlier merge into it has ended, but may have left its overlay.
    for (Layer& layer : layers_) {
        if (layer.state == MERGING && is_same_file(layer.below.path, below.path)) layer.state.clear();
    }
    set_layer(overlay, below, state_of(below.path));
}

void SavedImages::begin_merge(const std::string& overlay, const Image& below) {
    set_layer(overlay, below, MERGING);
}

bool SavedImages::may_be_mixture(const std::string& image) const {
    return std::any_of(layers_.begin(), layers_.end(), [&](const Layer& layer) {
        return layer.state == MERGING && is_same_file(layer.below.path, image) &&
               access(layer.overlay.c_str(), F_OK) == 0;
    });
}

void SavedImages::set_layer(const std::string& overlay, const Image& below, const std::string& state) {
    const auto known = std::find_if(layers_.begin(), layers_.end(), [&](const Layer& layer) {
        return layer.overlay == overlay && layer.below.path == below.path;
    });
    if (known != layers_.end()) {
        known->state = state;
        return;
    }
    layers_.push_back({overlay, below, state, 0});
    if (layers_.size() > MAX_LAYERS) layers_.erase(layers_.begin());
}

// What nobody knows of was put together since, by a merge of what lay between them.
bool SavedImages::fits(const Image& overlay, const Image& below) const {
    const auto layer = std::find_if(layers_.begin(), layers_.end(), [&](const Layer& each) {
        return each.overlay == overlay.path && is_same_file(each.below.path, below.path);
    });
    if (layer == layers_.end()) return true;
    return layer->state == MERGING ? is_protected(below.path)
                                   : !layer->state.empty() && state_of(below.path) == layer->state;
}

std::vector<Chain> SavedImages::disks() const {
    std::vector<Chain> disks;
    for (const Layer& layer : std::views::reverse(layers_)) {
        const bool is_known =
            std::any_of(disks.begin(), disks.end(), [&](const Chain& disk) { return contains(disk, layer.overlay); });
        if (is_known || access(layer.overlay.c_str(), F_OK) != 0) continue;
        Chain disk;
        read_chain(overlay_at(layer.overlay), disk); // as far as it is there
        const auto last = std::adjacent_find(
            disk.begin(), disk.end(), [&](const Image& overlay, const Image& below) { return !fits(overlay, below); });
        // A later one has taken its place.
        const Image* other = last == disk.begin() ? newest_image(disks, disk[1].path) : nullptr;
        if (other && !is_same_file(other->path, disk[1].path)) continue;
        if (last != disk.end()) disk.erase(last + 1, disk.end());
        disks.push_back(disk);
    }
    return disks;
}

Image SavedImages::newest_of(const Image& image, const std::vector<Chain>& disks) const {
    if (const Image* newest = newest_image(disks, image.path)) return *newest;
    Image below = image;
    for (const Layer& layer : std::views::reverse(layers_)) {
        if (layer.overlay == below.path && access(below.path.c_str(), F_OK) != 0) below = layer.below;
    }
    return access(below.path.c_str(), F_OK) == 0 ? below
                                                 : image; // their folder is away, and comes back with all of them
}

bool SavedImages::guard(const std::string& image) {
    struct stat now;
    if (stat(image.c_str(), &now) != 0 || (now.st_mode & WRITING) == 0) return true;
    bool is_known = false;
    for (Layer& layer : layers_) {
        if (is_same_file(layer.below.path, image)) is_known = (layer.rights = now.st_mode & WRITING);
    }
    if (!is_known || !save()) return !is_known;
    if (chmod(image.c_str(), now.st_mode & 07777 & ~WRITING) != 0)
        PLUGIN_LOG(PL_WARNING, "%s can't be guarded: %s", image.c_str(), strerror(errno));
    return true;
}

bool SavedImages::allow_writing(const std::string& image, mode_t otherwise) {
    struct stat now;
    mode_t rights = otherwise;
    if (stat(image.c_str(), &now) != 0) return false;
    for (Layer& layer : layers_) {
        if (layer.rights != 0 && is_same_file(layer.below.path, image)) rights = std::exchange(layer.rights, 0);
    }
    // Somebody may have put another image there, or given it rights himself.
    if (rights == 0 || (now.st_mode & WRITING) != 0) return false;
    if (chmod(image.c_str(), (now.st_mode & 07777) | rights) == 0) return true;
    PLUGIN_LOG(PL_ERROR, "%s can't be opened for writing: %s", image.c_str(), strerror(errno));
    return false;
}

void SavedImages::give_rights_back() {
    const std::vector<Chain> disks = this->disks();
    bool has_changed = false;
    for (const Layer& layer : std::vector(layers_)) {
        if (layer.rights == 0) continue;
        const Image* newest = newest_image(disks, layer.below.path);
        const bool is_needed = newest && !is_same_file(newest->path, layer.below.path);
        if (!is_needed) has_changed = allow_writing(layer.below.path) || has_changed;
    }
    if (has_changed) save();
}
