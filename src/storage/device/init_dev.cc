// Builds a device from its resource: finds out its kind, copies the settings, checks the sizes.
#include <sys/stat.h>

#include <cerrno>
#include <cstring>

#include "lib/core/system.h"
#include "storage/daemon/sd_plugins.h"
#include "storage/device/ali_dev.h"
#include "storage/device/s3_dev.h"
#include "storage/device/vtape.h"
#include "storage/storage.h"

// Turns a device resource into a DEVICE that is ready for use, or returns null. init_dev()
// announces the resource to the plugins and hands over to m_init_dev(), which creates the object
// for the type, fills it, sets up its locks and runs the checks. Each step relies on the one
// before, and the resource is given its pointer to the device only after the last.
// first_open_device() stands apart: it opens a tape ahead of its first use and leaves other kinds
// closed until they are needed.
DEVICE* init_dev(SD_JCR* jcr, DEVRES* device) {
    generate_global_plugin_event(bsdGlobalEventDeviceInit, device);
    return m_init_dev(jcr, device);
}

// A resource without a type takes the one of what its archive device is now.
static bool find_device_type(SD_JCR* jcr, DEVRES* device) {
    struct stat status;
    if (stat(device->device_name, &status) < 0) {
        berrno be;
        Jmsg(jcr, M_ERROR, 0, "Unable to stat device %s: ERR=%s\n", device->device_name, be.bstrerror());
        return false;
    }
    if (S_ISDIR(status.st_mode)) {
        device->dev_type = B_FILE_DEV;
    } else if (S_ISCHR(status.st_mode)) {
        device->dev_type = B_TAPE_DEV;
    } else if (S_ISFIFO(status.st_mode)) {
        device->dev_type = B_FIFO_DEV;
    } else if (S_ISREG(status.st_mode)) {
        // A regular file counts as a virtual tape. The file device is the directory case above.
        device->dev_type = B_VTAPE_DEV;
    } else if (device->cap_bits & CAP_REQMOUNT) {
        // What gets here is none of the four kinds above, for example a block device. The type is
        // accepted here, but new_device() refuses it, so m_init_dev() still returns null.
        device->dev_type = B_DVD_DEV;
    } else {
        Jmsg(jcr, M_ERROR, 0,
             "%s is an unknown device type. Must be tape or directory\n or have RequiresMount=yes for DVD. "
             "st_mode=%x\n",
             device->device_name, status.st_mode);
        return false;
    }
    return true;
}

// A device that lacks one of its settings is there, but its store refuses it.
static DEVICE* new_cloud_device(SD_JCR* jcr, const DEVRES* device, cloud_dev* dev) {
    // The null is passed on and makes m_init_dev() return null as well.
    if (!dev) {
        Jmsg(jcr, M_ERROR, 0, "Device \"%s\" is left out: this daemon can't send HTTP requests.\n", device->hdr.name);
    } else if (device->cloud_node && device->cloud_keyid && device->cloud_keyinfo) {
        dev->init_device(device->cloud_node, device->cloud_keyid, device->cloud_keyinfo, device->device_name);
    }
    return dev;
}

// The cloud types come only from the resource's own setting, since find_device_type() never yields
// them. An unknown type gives null without a message.
static DEVICE* new_device(SD_JCR* jcr, const DEVRES* device) {
    switch (device->dev_type) {
    case B_FILE_DEV:
    case B_FIFO_DEV: return new file_dev;
    case B_TAPE_DEV: return new tape_dev;
    case B_VTAPE_DEV: return new vtape;
    case B_ALI_DEV: return new_cloud_device(jcr, device, ali_dev::create());
    case B_S3_DEV: return new_cloud_device(jcr, device, s3_dev::create());
    case B_DVD_DEV: Jmsg(jcr, M_FATAL, 0, "DVD support is now deprecated.\n"); return nullptr;
    case B_ALIGNED_DEV:
        Jmsg(jcr, M_FATAL, 0, "Aligned device not supported. Please use \"DeviceType = File\"\n");
        return nullptr;
    default: return nullptr;
    }
}

static void copy_settings(DEVICE* dev, DEVRES* device) {
    // The extra byte holds the terminating zero: "/dev/nst0" has 9 characters and takes 10 bytes.
    dev->dev_name = get_memory(static_cast<int32_t>(strlen(device->device_name) + 1));
    pm_strcpy(dev->dev_name, device->device_name);
    dev->prt_name = get_pool_memory(PM_FNAME);
    Mmsg(dev->prt_name, "\"%s\" (%s)", device->hdr.name, device->device_name);
    // init_locks() formats its failure into this buffer, so it has to exist before that runs.
    dev->errmsg = get_pool_memory(PM_EMSG);
    *dev->errmsg = 0;
    dev->m_slot = -1;
    dev->capabilities = device->cap_bits;
    dev->min_block_size = device->min_block_size;
    dev->max_block_size = device->max_block_size;
    dev->max_volume_size = device->max_volume_size;
    dev->max_file_size = device->max_file_size;
    dev->max_concurrent_jobs = device->max_concurrent_jobs;
    dev->volume_capacity = device->volume_capacity;
    dev->max_rewind_wait = static_cast<uint32_t>(device->max_rewind_wait);
    dev->max_open_wait = static_cast<uint32_t>(device->max_open_wait);
    dev->max_spool_size = device->max_spool_size;
    dev->drive_index = device->drive_index;
    dev->autoselect = device->autoselect;
    dev->read_only = device->read_only;
    dev->dev_type = device->dev_type;
    dev->device = device;
    if (!dev->is_tape()) dev->max_part_size = device->max_part_size;
    if (dev->is_alidev() || dev->is_s3dev()) {
        dev->cloud_node = device->cloud_node;
        dev->cloud_keyid = device->cloud_keyid;
        dev->cloud_keyinfo = device->cloud_keyinfo;
    }
    dev->vol_poll_interval = device->vol_poll_interval;
    // Zero is kept as it is, and 1 to 59 are raised to 60: 30 becomes 60, while 90 stays.
    if (dev->vol_poll_interval != 0 && dev->vol_poll_interval < 60) dev->vol_poll_interval = 60;
    // A fifo gets these bits whatever the resource says, and only the device's copy changes. With
    // CAP_STREAM, open_for_writing() opens write-only and check_volume_label() makes up a header
    // instead of reading one.
    if (dev->is_fifo()) dev->capabilities = (dev->capabilities | CAP_STREAM) & ~CAP_POSITIONBLOCKS;
}

// Reports a mount point that is missing today, or commands that are. The other devices go on.
static bool can_be_mounted(SD_JCR* jcr, DEVICE* dev, const DEVRES* device) {
    if (!dev->is_file() || !dev->requires_mount()) return true;
    struct stat status;
    if (!device->mount_point || stat(device->mount_point, &status) < 0) {
        // Without a mount point stat() isn't called, and errno would still hold the error of some
        // earlier call.
        if (!device->mount_point) errno = ENOENT;
        berrno be;
        dev->dev_errno = errno;
        Jmsg(jcr, M_ERROR, 0, "Unable to stat mount point %s: ERR=%s\n", device->mount_point, be.bstrerror());
        return false;
    }
    if (!device->mount_command || !device->unmount_command) {
        Jmsg(jcr, M_ERROR, 0, "Mount and unmount commands must defined for a device which requires mount.\n");
        return false;
    }
    return true;
}

// Sizes that can't work stop the start of the daemon. A device that a running daemon builds for a job (`jcr`) is only
// left out, since other jobs run beside it.
static bool sizes_are_possible(SD_JCR* jcr, DEVICE* dev) {
    int fatal = jcr ? M_ERROR : M_ERROR_TERM;
    // A maximum of zero stands for the default size, so a minimum that is set alone is still
    // compared with a real limit.
    uint32_t largest = dev->max_block_size ? dev->max_block_size : DEFAULT_BLOCK_SIZE;
    if (dev->min_block_size > largest) {
        Jmsg(jcr, fatal, 0, "Min block size > max on device %s\n", dev->print_name());
        return false;
    }
    static constexpr uint32_t limit = MAX_DEVICE_BLOCK_SIZE;
    if (dev->max_block_size > limit) {
        Jmsg(jcr, M_ERROR, 0, "Block size %u on device %s is too large, using default %u\n", dev->max_block_size,
             dev->print_name(), DEFAULT_BLOCK_SIZE);
        // Back to the default, so the device is kept. Zero also passes the two checks below.
        dev->max_block_size = 0;
    }
    // This only warns and keeps the size: 65536 passes silently, 100000 leaves a remainder of 672
    // and is reported.
    if (dev->max_block_size % 1024 != 0) {
        Jmsg(jcr, M_WARNING, 0, "Max block size %u not multiple of device %s block size=%d.\n", dev->max_block_size,
             dev->print_name(), 1024);
    }
    // Zero skips the check. With blocks of 65536 bytes a volume needs at least 524288. The 64-bit
    // factor keeps the product from wrapping around in 32 bits.
    if (dev->max_volume_size != 0 && dev->max_volume_size < uint64{8} * dev->max_block_size) {
        Jmsg(jcr, fatal, 0, "Max Vol Size < 8 * Max Block Size for device %s\n", dev->print_name());
        return false;
    }
    return true;
}

// All the calls run in order while the table is filled, so a failure doesn't stop those after it.
// The loop then reports just the first one.
static bool init_locks(SD_JCR* jcr, DEVICE* dev) {
    const struct {
        int status;
        const char* what;
    } results[] = {
        {dev->init_mutex(), "mutex"},
        {pthread_cond_init(&dev->wait, nullptr), "cond variable"},
        {pthread_cond_init(&dev->wait_next_vol, nullptr), "cond variable"},
        {pthread_mutex_init(&dev->spool_mutex, nullptr), "spool mutex"},
        {pthread_mutex_init(&dev->store_mutex, nullptr), "store mutex"},
        {dev->init_acquire_mutex(), "acquire mutex"},
        {dev->init_read_acquire_mutex(), "read acquire mutex"},
        {dev->init_volcat_mutex(), "volcat mutex"},
        {dev->init_dcrs_mutex(), "dcrs mutex"},
    };
    for (const auto& result : results) {
        if (result.status == 0) continue;
        berrno be;
        // The pthread calls return their error number and don't set errno, so the status is what
        // gets stored and translated.
        dev->dev_errno = result.status;
        Mmsg(dev->errmsg, "Unable to init %s: ERR=%s\n", result.what, be.bstrerror(result.status));
        // Unlike an impossible size, this is M_ERROR_TERM even when a job asked for the device.
        Jmsg(jcr, M_ERROR_TERM, 0, "%s", dev->errmsg);
        return false;
    }
    return true;
}

DEVICE* m_init_dev(SD_JCR* jcr, DEVRES* device) {
    // The type found is stored in the resource, so a later call with the same resource skips the
    // stat and keeps the first answer, even if the path has become something else.
    if (device->dev_type == 0 && !find_device_type(jcr, device)) return nullptr;
    DEVICE* dev = new_device(jcr, device);
    if (!dev) return nullptr;
    copy_settings(dev, device);
    if (!init_locks(jcr, dev)) return nullptr;
    dev->set_mutex_priorities();
    // Both look at the copied settings and so must follow copy_settings(). sizes_are_possible()
    // may reset the device's maximum block size, while the resource keeps its own value.
    if (!can_be_mounted(jcr, dev, device) || !sizes_are_possible(jcr, dev)) {
        dev->device = nullptr; // the resource stays without a device
        dev->term();
        return nullptr;
    }
    dev->clear_opened();
    dev->initiated = true;
    // Set last, so that the resource never points to a device that failed a check.
    device->dev = dev;
    return dev;
}

// True also means that the open was merely deferred. A missing device returns false before the
// lock is taken; every later path reaches the unlock at the end.
bool first_open_device(DCR* dcr) {
    DMSG(120, "start open_output_device()\n");
    if (!dcr || !dcr->dev) return false;
    DEVICE* dev = dcr->dev;
    dev->lock_when_free();
    bool ok = true;
    if (!dev->is_tape()) {
        DMSG(129, "Device is file, deferring open.\n");
    } else {
        DMSG(129, "Opening device.\n");
        // The guard ends with this block, before dev->unlock() runs. In the scope of the whole
        // function it would outlive the unlock.
        WorkWithoutMutex work(dev, BST_DOING_ACQUIRE);
        // Reading is enough here, because open_for_writing() asks for write access when a volume
        // is mounted. A stream device is opened for writing only.
        ok = dev->open(dcr, dev->has_cap(CAP_STREAM) ? OPEN_WRITE_ONLY : OPEN_READ_ONLY);
        if (ok) {
            DMSG(129, "open dev %s OK\n", dev->print_name());
        } else {
            EMSG(M_FATAL, 0, "dev open failed: %s\n", dev->print_errmsg());
        }
    }
    dev->unlock();
    return ok;
}
