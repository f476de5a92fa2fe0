// Reads the heads of images.
#include "plugins/kvm/images.h"

#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <regex>
#include <string_view>

static constexpr size_t MAX_IMAGES = 1000;                 // of a disk; no more: they stand in a circle
static constexpr char MARK[] = ".dozuze_backup_snapshot_"; // then the machine's name and the job's number
static const std::regex overlay_suffix("\\.dozuze_backup_snapshot_[^/]*_[0-9]+$");

bool is_overlay(const std::string& path) {
    return std::regex_search(path, overlay_suffix);
}

bool is_overlay_of(const std::string& path, const std::string& machine) {
    return is_overlay(path) && path.substr(0, path.rfind('_')) == own_image(path) + MARK + machine;
}

std::string own_image(const std::string& path) {
    return is_overlay(path) ? path.substr(0, path.rfind(MARK)) : path; // a clone may be named after an overlay
}

std::string overlay_path(const std::string& image, const std::string& snapshot) {
    std::string path = own_image(image);
    const size_t name = path.size() + strlen(MARK);
    path += "." + snapshot;
    const size_t number = path.rfind('_'), length = path.size() - path.rfind('/') - 1;
    const size_t excess = length > NAME_MAX ? length - NAME_MAX : 0;
    size_t cut = number - std::min(number - name, excess);
    while (cut < number && (path[cut] & 0xc0) == 0x80) cut--; // between two characters
    return path.erase(cut, number - cut);
}

// The head of a qcow2 image, all numbers big-endian:
//
//     0  "QFI\xfb"   4  version       8  position of the name of the image below, 0: none      16  its length
//    24  8 bytes: size of the disk    60  number of snapshots
//    72  from version 3 on: 8 bytes of features; bit 2: the data lie in another file
//   100  from version 3 on: length of this head; it is 72 bytes long before
//
// Then extensions, each filled up to a multiple of 8 bytes, until one of type 0:
//
//     0  type         4  length       8  data                           type 0xe2792aca: the format of the image below
class Qcow2Head {
public:
    explicit Qcow2Head(const std::string& path) {
        std::ifstream file(path, std::ios::binary);
        bytes_.resize(MAGIC.size());
        file.read(bytes_.data(), MAGIC.size());
        if (bytes_ != MAGIC) return;
        bytes_.resize(SIZE);
        file.read(bytes_.data() + MAGIC.size(), SIZE - MAGIC.size());
        bytes_.resize(MAGIC.size() + static_cast<size_t>(std::max<std::streamsize>(file.gcount(), 0)));
    }

    bool read_below(Image& below) const {
        const bool is_image = bytes_.starts_with(MAGIC), has_features = number(4) >= 3;
        if (!is_image || (has_features && number(76) & 4)) return errno = is_image ? ENOTSUP : EINVAL, false;
        const uint64_t name = number(8) << 32 | number(12);
        if (name == 0) return true;
        below = {text(name, number(16)), "raw"};
        for (uint64_t at = has_features ? number(100) : 72; number(at) != 0; at += 8 + (number(at + 4) + 7) / 8 * 8) {
            if (number(at) == 0xe2792aca) below.format = text(at + 8, number(at + 4));
        }
        errno = EINVAL;
        return !below.path.empty() && !below.format.empty();
    }

    long long disk_size() const { return static_cast<long long>(number(24) << 32 | number(28)); }
    int count_snapshots() const { return bytes_.starts_with(MAGIC) ? static_cast<int>(number(60)) : -1; }

private:
    static constexpr std::string_view MAGIC = "QFI\xfb";
    static constexpr size_t SIZE = 65536; // all of it lies in the first cluster, and names have at most 1023 bytes

    // What lies outside reads as nothing.
    std::string text(uint64_t at, uint64_t length) const {
        return at <= bytes_.size() && length <= bytes_.size() - at ? bytes_.substr(at, length) : "";
    }
    uint64_t number(uint64_t at) const {
        uint64_t value = 0;
        for (char byte : text(at, 4)) value = value << 8 | static_cast<unsigned char>(byte);
        return value;
    }

    std::string bytes_;
};

// The head of a qed image, all numbers little-endian:
//
//     0  "QED\0"     16  8 bytes of features; 1: stands on an image, 4: that one is raw     56  position of its name
//    60  length of the name
static constexpr std::string_view QED_MAGIC("QED", 4);

static bool read_below_qed(const std::string& path, Image& below) {
    std::ifstream file(path, std::ios::binary);
    std::string head(64, '\0');
    file.read(head.data(), 64);
    auto number = [&](size_t at) {
        uint32_t value = 0;
        for (size_t i = 4; i-- > 0;) value = value << 8 | static_cast<unsigned char>(head[at + i]);
        return value;
    };
    if (!file || !head.starts_with(QED_MAGIC)) return errno = EINVAL, false;
    if (!(number(16) & 1)) return true;
    below = {std::string(std::min<size_t>(number(60), PATH_MAX), '\0'), number(16) & 4 ? "raw" : "qcow2"};
    if (!file.seekg(number(56)) || !file.read(below.path.data(), static_cast<std::streamsize>(below.path.size())))
        return errno = EINVAL, false;
    if (is_overlay(below.path)) below = overlay_at(below.path);
    return !below.path.empty();
}

Image overlay_at(const std::string& path) {
    char magic[4] = {};
    std::ifstream(path, std::ios::binary).read(magic, sizeof magic);
    return {path, std::string_view(magic, sizeof magic) == QED_MAGIC ? "qed" : "qcow2"};
}

bool is_misread(const Image& image) {
    return is_overlay(image.path) && overlay_at(image.path).format != image.format;
}

// The format of an image stands in the one above it, or in the machine's description: where the guest can't write.
bool read_backing(const Image& image, Image& below) {
    below = {};
    if (access(image.path.c_str(), R_OK) != 0) return false;
    if (image.format != "qcow2" && image.format != "qed") return true; // no others stand on anything
    if (image.format == "qed" ? !read_below_qed(image.path, below) : !Qcow2Head(image.path).read_below(below))
        return false;
    if (!below.path.empty() && below.path[0] != '/') {
        below.path = image.path.substr(0, image.path.rfind('/') + 1) + below.path;
    }
    return true;
}

bool read_chain(const Image& top, Chain& chain) {
    chain.clear();
    for (Image image = top, below; !image.path.empty(); image = below) {
        chain.push_back(image);
        if (chain.size() > MAX_IMAGES || !read_backing(image, below)) return false;
    }
    return true;
}

bool is_same_file(const std::string& path, const std::string& other) {
    std::error_code none;
    return path == other || std::filesystem::equivalent(path, other, none);
}

std::vector<std::string> overlays_beside(const std::string& image) {
    std::vector<std::string> overlays;
    const std::string own = own_image(image);
    std::error_code error;
    for (std::filesystem::directory_iterator entry(own.substr(0, own.rfind('/') + 1), error), end;
         !error && entry != end; entry.increment(error)) {
        const std::string path = entry->path();
        if (path.starts_with(own) && own_image(path) == own && path != own) overlays.push_back(path);
    }
    return overlays;
}

std::string command_after_move(const Image& top) {
    std::string command;
    if (!is_overlay(top.path) && is_protected(top.path)) { // an overlay continues it: one of these
        for (const std::string& overlay : overlays_beside(top.path)) {
            if (command.empty() && !is_protected(overlay)) command = command_after_move(overlay_at(overlay));
        }
        return command;
    }
    Image image = top, below;
    for (size_t i = 0; i < MAX_IMAGES && is_overlay(image.path) && read_backing(image, below); i++, image = below) {
        if (below.path.empty()) break; // somebody has made it whole
        const std::string beside =
            std::filesystem::path(image.path).replace_filename(std::filesystem::path(below.path).filename());
        if (is_same_file(beside, below.path) || access(beside.c_str(), F_OK) != 0) continue;
        below.path = beside;
        command = "qemu-img rebase -u -f " + image.format + " -F " + below.format + " -b '" + beside + "' '" +
                  image.path + (command.empty() ? "'" : "' && ") + command;
    }
    return command;
}

bool contains(const Chain& chain, const std::string& path) {
    return std::any_of(chain.begin(), chain.end(), [&](const Image& image) { return is_same_file(image.path, path); });
}

bool is_in(const std::vector<std::string>& paths, const std::string& path) {
    return std::find(paths.begin(), paths.end(), path) != paths.end();
}

const Image* top_of(const std::vector<Chain>& disks, const std::string& image) {
    for (const Chain& disk : disks) {
        for (const Image& each : disk) {
            if (is_same_file(each.path, image)) return disk.data();
            if (!is_overlay(each.path)) break; // what lies below may be others', and is meant when somebody names it
        }
    }
    return nullptr;
}

int count_snapshots(const Image& image) {
    return image.format == "qcow2" ? Qcow2Head(image.path).count_snapshots() : 0;
}

// As the machine sees it. A qed image is as large as the one below it, unless the disk has grown since.
static long long disk_size(const Chain& images) {
    struct stat now;
    for (const Image& image : images) {
        if (stat(image.path.c_str(), &now) != 0 || image.format == "qed") continue;
        return image.format == "raw" ? now.st_size : Qcow2Head(image.path).disk_size();
    }
    return 0;
}

bool is_protected(const std::string& path) {
    struct stat now;
    return stat(path.c_str(), &now) == 0 && (now.st_mode & (S_IWUSR | S_IWGRP | S_IWOTH)) == 0;
}

long long free_room(const std::string& path) {
    struct statvfs room = {};
    if (statvfs(path.c_str(), &room) != 0 && statvfs(path.substr(0, path.rfind('/') + 1).c_str(), &room) != 0) return 0;
    return static_cast<long long>(room.f_bavail) * static_cast<long long>(room.f_frsize);
}

long long allocated(const std::string& path) {
    struct stat now;
    return stat(path.c_str(), &now) == 0 ? now.st_blocks * 512LL : 0;
}

long long room_to_merge(const Chain& images, size_t count, long long grown) {
    const Image& base = images[count];
    long long room = -grown;
    for (size_t i = 0; i < count; i++) room += allocated(images[i].path);
    if (count_snapshots(base) != 0) return room; // they keep what the disk no longer has
    return std::min(room, std::max(disk_size(images) - allocated(base.path), 0LL));
}

long long missing_to_merge(const Chain& images, size_t count) {
    const long long room = room_to_merge(images, count);
    return room + room / 4 - free_room(images[count].path);
}

static size_t count_overlays(const Chain& images) {
    size_t count = 0;
    while (count + 1 < images.size() && is_overlay(images[count].path)) count++;
    return count;
}

bool has_room(const Chain& images) {
    const long long least = std::clamp<long long>(disk_size(images) / 20, 1 << 20, 1 << 30);
    const size_t overlays = count_overlays(images);
    return free_room(images[0].path) >= least &&
           free_room(images[overlays].path) - room_to_merge(images, overlays) / 2 * 3 >= least;
}

bool has_room_to_merge(const Chain& images) {
    return missing_to_merge(images, count_overlays(images)) <= 0;
}
