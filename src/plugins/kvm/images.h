// The images of disks, and what they stand on. Formats are never guessed: in a raw image the guest may write what it likes.
#pragma once

#include <climits>
#include <string>
#include <vector>

struct Image {
    std::string path;
    std::string format;
    bool operator==(const Image&) const = default;
};
using Chain = std::vector<Image>; // the image that the machine writes to, then each that the one before stands on

// Where the overlay of an image lies. The machine's name in it is cut where a file's name can't hold all of it.
std::string overlay_path(const std::string& image, const std::string& snapshot);
bool is_overlay(const std::string& path); // has a name that overlay_path() makes
bool is_overlay_of(const std::string& path, const std::string& machine);
std::string own_image(const std::string& path); // of the disk: without what overlay_path() puts behind it
Image overlay_at(const std::string& path);      // those are never raw, so that one may look which format they have
bool is_misread(const Image& image); // an overlay that isn't in this format: a machine finds none of its data there

// What an image stands on; an empty path when it stands on nothing. False when it can't be read: errno says why.
bool read_backing(const Image& image, Image& below);

// The same down to the lowest one, after the image itself. When it can't be read the chain ends with the one that can't.
bool read_chain(const Image& top, Chain& chain);

std::vector<std::string> overlays_beside(const std::string& image); // by their names: of all machines and hosts

// An overlay lies beside the image below it. Where its head names one of another folder instead, somebody has moved or copied
// them: this sets it right while the machine is off. Empty when nothing is wrong. `top`: the machine's image, or the disk's own.
std::string command_after_move(const Image& top);

// A file has as many names as there are links to it and to its folders, and a definition may have any of them.
bool is_same_file(const std::string& path, const std::string& other);
bool contains(const Chain& chain, const std::string& path);

bool is_in(const std::vector<std::string>& paths, const std::string& path);

// What the machine writes to on the disk that has this image. `disks`: the images of each. Null: none has it.
const Image* top_of(const std::vector<Chain>& disks, const std::string& image);

// How many snapshots lie in the image itself; -1 when that can't be read. What the image shows now may change, but not
// what they have from the images below.
int count_snapshots(const Image& image);

bool is_protected(const std::string& path); // nobody but root may write to it

long long allocated(const std::string& path); // bytes that it takes
long long free_room(const std::string& path); // where a file is, or would be, in bytes

// What it takes at most there to merge the first `count` images into the next one, which has grown by `grown` bytes of them.
long long room_to_merge(const Chain& images, size_t count, long long grown = 0);

// What is missing before that begins: there has to be more room than it takes, since machines write on meanwhile.
long long missing_to_merge(const Chain& images, size_t count);

// Whether a machine may write to the first image: that one has room, and so has the image below for all that the overlays on
// top of it then hold, and for half as much again: while they are merged the machine writes to both.
bool has_room(const Chain& images);
bool has_room_to_merge(const Chain& images); // now
