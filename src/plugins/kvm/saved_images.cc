// Remembers between jobs which images are saved, which overlays are to go, and which images are guarded.
#include "plugins/kvm/saved_images.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <utility>

#include "plugins/common/target_store.h"
#include "plugins/kvm/settings_json.h"

static constexpr size_t MAX_JOBS = 10; // some jobs may follow the same one, such as those of two schedules
static constexpr mode_t WRITING = S_IWUSR | S_IWGRP | S_IWOTH;

std::string state_of(const std::string& path) {
    // Opened, since a file server's client may remember what the file was like before.
    const int fd = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    struct stat now;
    const bool found = fd >= 0 && fstat(fd, &now) == 0;
    if (fd >= 0) close(fd);
    if (!found) return "";
    // Not the time of its last change of owner: libvirt gives images to the machine's process, and takes them back.
    return FormatString("%lld %lld.%09ld %llu", static_cast<long long>(now.st_size),
                        static_cast<long long>(now.st_mtim.tv_sec), now.st_mtim.tv_nsec,
                        static_cast<unsigned long long>(now.st_ino));
}

std::string content_of(const std::string& path) {
    const std::string state = state_of(path);
    return state.substr(0, state.find('.'));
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
    guarded_.clear();
    uuid.clear();
    std::string text;
    Json::Value root;
    if (!ReadFile(path_, text) || !parse_json(text, root)) return false;
    try {
        for (const Json::Value& overlay : root["vtPending"]) pending.push_back(overlay.asString());
        for (const Json::Value& overlay : root["vtOverlay"]) overlays.push_back(overlay.asString());
        for (const Json::Value& each : root["vtLayer"]) {
            guarded_.push_back({{each["strImage"].asString(), each["strFormat"].asString()},
                                each["nRights"].asUInt() & WRITING,
                                each["strContent"].asString()});
        }
        for (const Json::Value& job : root["vtJob"]) {
            ImageStates& images = jobs_.emplace_back(job["strJob"].asString(), ImageStates()).second;
            for (const Json::Value& image : job["vtImage"])
                images[image["strImage"].asString()] = image["strState"].asString();
        }
        uuid = root["strMachine"].asString();
    } catch (const Json::Exception&) { // it is damaged
        return false;
    }
    return true;
}

bool SavedImages::save() const {
    Json::Value root(Json::objectValue);
    for (const std::string& overlay : pending) root["vtPending"].append(overlay);
    for (const std::string& overlay : overlays) root["vtOverlay"].append(overlay);
    for (const Guarded& each : guarded_) {
        Json::Value& image = root["vtLayer"].append(Json::objectValue);
        image["strImage"] = each.image.path;
        image["strFormat"] = each.image.format;
        if (each.rights != 0) image["nRights"] = each.rights;
        if (each.rights != 0) image["strContent"] = each.content;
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
    if (!uuid.empty()) root["strMachine"] = uuid;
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

// --- Rights -------------------------------------------------------------------------------------------------------------

std::vector<std::string> SavedImages::overlays_on(const std::string& image, bool writable) const {
    std::vector<std::string> all = overlays, beside = overlays_beside(image);
    all.insert(all.end(), beside.begin(), beside.end());
    std::vector<std::string> found;
    for (const std::string& path : all) {
        Chain chain;
        if ((writable && is_protected(path)) || is_in(found, path)) continue;
        read_chain(overlay_at(path), chain); // as far as it is there
        chain.erase(chain.begin());
        if (contains(chain, image)) found.push_back(path);
    }
    return found;
}

Image SavedImages::newest_of(const Image& image) const {
    Chain images;
    read_chain(is_overlay(image.path) ? overlay_at(image.path) : image, images);
    if (Image& last = images.back(); access(last.path.c_str(), F_OK) != 0) {
        last = {own_image(last.path), ""};
        if (access(last.path.c_str(), F_OK) != 0) return image; // their folder is away, and comes back with all of them
        for (const Guarded& each : guarded_) {
            if (is_same_file(each.image.path, last.path)) last.format = each.image.format;
        }
    }
    std::error_code none;
    auto written_at = [&](const Image& each) { return std::filesystem::last_write_time(each.path, none); };
    for (const Image& each : images) {
        Chain writable; // somebody may have given the right to all of them
        for (const std::string& above : overlays_on(each.path, true)) writable.push_back(overlay_at(above));
        if (!is_protected(each.path)) writable.push_back(each);
        if (!writable.empty()) return *std::ranges::max_element(writable, {}, written_at);
        if (!is_overlay(each.path)) break; // what lies below may be others'
    }
    return images[0];
}

bool SavedImages::may_continue_another(const std::string& overlay, const std::string& image, const std::string& uuid) {
    const std::string content = content_of(image);
    for (const std::string& name : machines()) {
        if (!is_overlay_of(overlay, name)) continue;
        SavedImages writer(name);
        writer.load();
        return !writer.uuid.empty() && writer.uuid != uuid && !content.empty() &&
               std::ranges::any_of(writer.guarded_, [&](const Guarded& each) {
                   return each.rights != 0 && !each.content.empty() && each.content != content &&
                          is_same_file(each.image.path, image);
               });
    }
    return false;
}

bool SavedImages::guard(const Image& image) {
    struct stat now;
    if (stat(image.path.c_str(), &now) != 0) return true;
    const std::string content = content_of(image.path); // of one that is guarded a merge may have changed it
    const bool is_writable = (now.st_mode & WRITING) != 0;
    const auto known =
        std::ranges::find_if(guarded_, [&](const Guarded& each) { return is_same_file(each.image.path, image.path); });
    const bool is_known = known != guarded_.end();
    const mode_t rights = is_writable ? now.st_mode & WRITING : is_known ? known->rights : 0;
    if (rights == 0) return true;
    if (!is_known || known->rights != rights || known->content != content) {
        if (is_known) guarded_.erase(known);
        guarded_.push_back({image, rights, content});
        if (!save()) return false;
    }
    if (is_writable && chmod(image.path.c_str(), now.st_mode & 07777 & ~WRITING) != 0)
        PLUGIN_LOG(PL_WARNING, "%s can't be guarded: %s", image.path.c_str(), strerror(errno));
    return true;
}

bool SavedImages::allow_writing(const std::string& image) {
    struct stat now;
    mode_t rights = S_IRUSR | S_IWUSR;
    for (const Guarded& each : guarded_) {
        if (each.rights != 0 && is_same_file(each.image.path, image)) rights = each.rights;
    }
    if (stat(image.c_str(), &now) != 0 || (now.st_mode & WRITING) != 0) return false;
    if (chmod(image.c_str(), (now.st_mode & 07777) | rights) == 0) return true;
    PLUGIN_LOG(PL_ERROR, "%s can't be opened for writing: %s", image.c_str(), strerror(errno));
    return false;
}

std::vector<std::string> SavedImages::own_images() const {
    std::vector<std::string> images;
    for (const Guarded& each : guarded_) {
        const std::string& path = each.image.path;
        if (!is_overlay(path) && access(path.c_str(), F_OK) == 0) images.push_back(path);
    }
    return images;
}

bool SavedImages::give_rights_back() {
    bool has_changed = false;
    for (Guarded& each : guarded_) {
        const std::string& path = each.image.path;
        if (each.rights == 0 || access(path.c_str(), F_OK) != 0) continue;
        if (is_protected(path) && newest_of(each.image).path == path) allow_writing(path);
        if (is_protected(path)) continue;
        each.rights = 0;
        has_changed = true;
    }
    // Of an overlay that has gone nobody has to know the format.
    has_changed |= std::erase_if(guarded_, [](const Guarded& each) {
                       return is_overlay(each.image.path) && access(each.image.path.c_str(), F_OK) != 0;
                   }) != 0;
    return !has_changed || save();
}
