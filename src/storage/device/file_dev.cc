// A device whose volumes are files of a folder: the volume's name is the file's name. A position is a byte address; its
// halves travel as "file" and "block" in catalog records and bootstraps.
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstring>
#include <memory>

#include "lib/core/system.h"
#include "lib/process/child.h"
#include "lib/text/codec.h"
#include "storage/daemon/catalog_requests.h"
#include "storage/device/autochanger.h"
#include "storage/storage.h"

// --- Names ----------------------------------------------------------------------------------------------------------

bool is_volume_name_legal(const char* name) {
    size_t length = strlen(name);
    return length > 0 && length < MAX_NAME_LENGTH && std::all_of(name, name + length, [](unsigned char c) {
               return c < 0x80 && (isalnum(c) || strchr(":.-_", c));
           });
}

bool is_safe_file_name(const char* name) {
    return name && *name && !strchr(name, '/') && strcmp(name, ".") != 0 && strcmp(name, "..") != 0;
}

static void join_path(POOL_MEM& path, const char* folder, const char* name) {
    path.strcpy(folder);
    size_t length = strlen(folder);
    if (length == 0 || folder[length - 1] != '/') path.strcat("/");
    path.strcat(name);
}

// --- Opening --------------------------------------------------------------------------------------------------------

// The drive of a real changer has its volume behind one fixed path; everywhere else the volume's name is a file name.
static bool names_file(const DEVRES* device) {
    const char* changer = device->changer_command;
    return !device->changer_res || !changer || !*changer || strcmp(changer, "/dev/null") == 0;
}

static bool volume_path(DEVICE* dev, POOL_MEM& path) {
    if (!names_file(dev->device)) {
        path.strcpy(dev->archive_name());
        return true;
    }
    const char* name = dev->getVolCatName();
    if (!*name) {
        dev->dev_errno = EINVAL;
        Mmsg(dev->errmsg, "Could not open file device %s. No Volume name given.\n", dev->print_name());
        return false;
    }
    if (!is_safe_file_name(name)) {
        dev->dev_errno = EINVAL;
        Mmsg(dev->errmsg, "Could not open file device %s. Volume name \"%s\" is not a file name.\n", dev->print_name(),
             name);
        return false;
    }
    join_path(path, dev->archive_name(), name);
    return true;
}

// A new file's name must outlive a power cut as its data does. Where folders can't be stored alone, it goes with the file.
static void store_name(const char* folder) {
    const int fd = ::open(folder, O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (fd < 0) return;
    fsync(fd);
    ::close(fd);
}

void DEVICE::open_file_device(DCR* dcr, int mode) {
    get_autochanger_loaded_slot(dcr);
    POOL_MEM path(PM_FNAME);
    clear_opened();
    if (!volume_path(this, path)) return;
    if (!mount(1)) return; // the empty mount point lies on another disk
    openmode = mode;
    set_mode(mode);
    DMSG(100, "open disk: mode=%s open(%s, 0x%x, 0640)\n", mode_to_str(mode), path.c_str(), oflags);
    int fd = ::open(path.c_str(), oflags | O_CLOEXEC, 0640);
    if (fd < 0) {
        berrno be;
        dev_errno = errno;
        Mmsg(errmsg, "Could not open(%s,%s,0640): ERR=%s\n", path.c_str(), mode_to_str(mode), be.bstrerror());
        return;
    }
    m_fd = fd;
    if (mode == CREATE_READ_WRITE) store_name(archive_name());
    bstrncpy(open_volume, names_file(device) ? getVolCatName() : "");
    dev_errno = 0;
    file = 0;
    file_addr = 0;
}

bool DEVICE::is_volume_in_place(int opened) const {
    struct stat file, named;
    if (fstat(opened, &file) != 0) return true; // storing it tells why
    if (file.st_nlink == 0) return false;
    if (is_blocked_by_others()) return true; // perhaps for the next volume, whose name it would be compared with
    if (!*open_volume) return true;          // behind the path of a changer's drive
    POOL_MEM path(PM_FNAME);
    join_path(path, archive_name(), open_volume);
    if (stat(path.c_str(), &named) != 0) return errno != ENOENT;
    if (file.st_dev != named.st_dev || file.st_ino != named.st_ino) return false;
    // In one that was emptied there is a hole in the place of its label: what was written since lies behind it.
    char label[16];
    const ssize_t length = pread(opened, label, sizeof(label), 0);
    return file_addr == 0 || length < 0 || std::any_of(label, label + length, [](char byte) { return byte != 0; });
}

// --- Position -------------------------------------------------------------------------------------------------------

boffset_t DEVICE::lseek(DCR*, boffset_t offset, int whence) {
    return is_file() ? ::lseek(m_fd, offset, whence) : -1;
}

static bool seek_failed(DEVICE* dev) {
    berrno be;
    dev->dev_errno = errno;
    Mmsg(dev->errmsg, "lseek error on %s. ERR=%s.\n", dev->print_name(), be.bstrerror());
    return false;
}

bool DEVICE::rewind(DCR* dcr) {
    state = state & ~(ST_EOT | ST_EOF | ST_WEOT);
    clear_position();
    if (!is_open()) return false;
    if (!is_file()) return true;
    return lseek(dcr, 0, SEEK_SET) >= 0 || seek_failed(this);
}

bool DEVICE::reposition(DCR* dcr, uint32_t rfile, uint32_t rblock) {
    if (!is_open()) {
        dev_errno = EBADF;
        Mmsg(errmsg, "Bad call to reposition. Device not open\n");
        EMSG(M_FATAL, 0, "%s", errmsg);
        return false;
    }
    boffset_t address = static_cast<boffset_t>(rfile) << 32 | rblock;
    DMSG(100, "===== lseek to %lld\n", address);
    if (lseek(dcr, address, SEEK_SET) < 0) return seek_failed(this);
    file = rfile;
    block_num = rblock;
    file_addr = address;
    return true;
}

// --- Ends of volumes ------------------------------------------------------------------------------------------------

// Some file systems answer a truncation with success and do nothing: there the file is made anew.
static bool recreate_file(DEVICE* dev, DCR* dcr, const struct stat& old) {
    POOL_MEM path(PM_FNAME);
    if (!is_safe_file_name(dcr->VolumeName)) {
        Mmsg(dev->errmsg, "Volume name \"%s\" is not a file name.\n", dcr->VolumeName);
        return false;
    }
    join_path(path, dev->archive_name(), dcr->VolumeName);
    Mmsg(dev->errmsg, "Device %s doesn't support ftruncate(). Recreating file %s.\n", dev->print_name(), path.c_str());
    dev->d_close(dev->fd());
    dev->clear_opened();
    unlink(path.c_str());
    dev->set_mode(CREATE_READ_WRITE);
    dev->m_fd = ::open(path.c_str(), dev->oflags | O_CLOEXEC, old.st_mode & 07777);
    if (!dev->is_open()) {
        berrno be;
        dev->dev_errno = errno;
        Mmsg(dev->errmsg, "Could not reopen: %s, ERR=%s\n", path.c_str(), be.bstrerror());
        EMSG(M_FATAL, 0, "%s", dev->errmsg);
        return false;
    }
    if (fchown(dev->fd(), old.st_uid, old.st_gid) < 0) {
        berrno be;
        DMSG(50, "Could not give %s its old owner: ERR=%s\n", path.c_str(), be.bstrerror());
    }
    return true;
}

bool DEVICE::truncate(DCR* dcr) {
    DMSG(100, "truncate %s\n", print_name());
    if (is_tape() || dev_type == B_VTL_DEV) return true;
    if (!is_file()) return false;
    DMSG(100, "Truncate fd=%d\n", fd());
    if (ftruncate(m_fd, 0) != 0) {
        berrno be;
        dev_errno = errno;
        Mmsg(errmsg, "Unable to truncate device %s. ERR=%s\n", print_name(), be.bstrerror());
        return false;
    }
    struct stat status;
    if (fstat(m_fd, &status) != 0) {
        berrno be;
        dev_errno = errno;
        Mmsg(errmsg, "Unable to stat device %s. ERR=%s\n", print_name(), be.bstrerror());
        return false;
    }
    return status.st_size == 0 || recreate_file(this, dcr, status);
}

// Only headers are read: the blocks behind the catalog's figure were each written by one call that returned their
// length.
bool DEVICE::check_unknown_tail(uint64 known_bytes, uint64& size) {
    uint64 address = known_bytes;
    while (address < size) {
        char header[BLKHDR2_LENGTH] = {}; // the end of the file may cut it off
        const uint64 left = size - address;
        if (pread(m_fd, header, sizeof(header), static_cast<off_t>(address)) < 0) {
            berrno be;
            dev_errno = errno;
            Mmsg(errmsg, "Unable to read block header at %llu on device %s. ERR=%s\n", address, print_name(),
                 be.bstrerror());
            return false;
        }
        uint32_t length = number_in_header(header, 4);
        if (memcmp(header + BLKHDR_ID_OFFSET, BLKHDR2_ID, 4) != 0 || length < BLKHDR2_LENGTH ||
            length > MAX_BLOCK_LENGTH) {
            dev_errno = EIO;
            Mmsg(errmsg, "There is no block at %llu on device %s, Volume \"%s\".\n", address, print_name(),
                 getVolCatName());
            return false;
        }
        if (length > left) break;
        address += length;
    }
    if (address >= size) return true;
    if (ftruncate(m_fd, static_cast<off_t>(address)) != 0) {
        berrno be;
        dev_errno = errno;
        Mmsg(errmsg, "Unable to cut off the incomplete last block on device %s. ERR=%s\n", print_name(),
             be.bstrerror());
        return false;
    }
    size = address;
    return true;
}

// --- Removable file systems -----------------------------------------------------------------------------------------

// Calls `visit(name)` for each entry but "." and ".." until it returns true; returns whether it did. Sets dev_errno.
template<class F>
static bool any_entry(DEVICE* dev, const char* folder, F visit) {
    std::unique_ptr<DIR, int (*)(DIR*)> dir(opendir(folder), closedir);
    if (!dir) {
        dev->dev_errno = errno;
        return false;
    }
    while (const dirent* entry = readdir(dir.get())) {
        if (strcmp(entry->d_name, ".") != 0 && strcmp(entry->d_name, "..") != 0 && visit(entry->d_name)) return true;
    }
    dev->dev_errno = EIO;
    return false;
}

bool DEVICE::do_file_mount(bool mount, int timeout) {
    POOL_MEM command(PM_FNAME);
    clear_freespace_ok(); // another disk may come: whoever watches the room has to look again
    edit_mount_codes(command, mount ? device->mount_command : device->unmount_command);
    const char* already = mount ? "already mounted on" : " not mounted";
    POOLMEM* output = get_memory(4000);
    int tries = timeout ? 10 : 1;
    int status;
    for (;;) {
        *output = 0;
        status = run_program_full_output(command.c_str(), static_cast<int>(max_open_wait / 2), output);
        if (status == 0 || strstr(output, already)) {
            status = 0;
            break;
        }
        if (tries-- <= 0) break;
        if (mount) do_file_mount(false, 0);
        bmicrosleep(1, 0);
    }
    bool ok = status == 0;
    if (!ok) {
        berrno be;
        be.set_errno(status);
        Mmsg(errmsg, "Device %s cannot be %smounted. ERR=%s\n", print_name(), mount ? "" : "un", be.bstrerror());
        // Some commands fail although the file system is there: what lies in the mount point decides.
        bool occupied = device->mount_point && any_entry(this, device->mount_point, [this](const char* name) {
                            if (strcmp(name, ".keep") != 0) return true;
                            DMSG(129, "do_file_mount: ignoring %s in %s\n", name, device->mount_point);
                            return false;
                        });
        if (occupied && !mount) {
            free_pool_memory(output);
            set_mounted(true);
            return false;
        }
        if (occupied) DMSG(129, "Did Mount by count=1\n");
        ok = occupied;
    }
    free_pool_memory(output);
    set_mounted(ok && mount);
    return ok;
}

bool DEVICE::scan_dir_for_volume(DCR* dcr) {
    const char* folder = device->mount_point ? device->mount_point : device->device_name;
    char wanted[MAX_NAME_LENGTH];
    bstrncpy(wanted, dcr->VolumeName);
    VOLCAT_INFO wanted_info = dcr->VolCatInfo;
    POOL_MEM path(PM_FNAME);
    bool found = any_entry(this, folder, [&](const char* name) {
        struct stat status;
        if (!is_volume_name_legal(name)) return false;
        join_path(path, folder, name);
        if (lstat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return false;
        bstrncpy(dcr->VolumeName, name);
        return dir_get_volume_info(dcr, GET_VOL_INFO_FOR_WRITE);
    });
    if (found) {
        replaceVolCatInfo(dcr->VolCatInfo);
    } else {
        bstrncpy(dcr->VolumeName, wanted);
        dcr->VolCatInfo = wanted_info;
    }
    return found;
}
