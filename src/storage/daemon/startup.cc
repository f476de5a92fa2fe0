// Between the configuration and the first connection: the checks that span several resources, old spool files, and the
// thread that builds every device while the daemon already serves.
#include <dirent.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "config/res.h"
#include "lib/core/system.h"
#include "lib/messages/deliver.h"
#include "lib/net/tls_settings.h"
#include "storage/daemon/commands.h"
#include "storage/daemon/reservation/volume_list.h"
#include "storage/daemon/sd_plugins.h"
#include "storage/device/autochanger.h"
#include "storage/storage.h"

// --- Checks ---------------------------------------------------------------------------------------------------------

namespace {

// Tests the TLS items of a resource and makes its context. `good`: all checks before were.
template<class Resource>
bool check_tls_items(Resource* resource, const char* kind, bool good) {
    // Storage resources with tls_require never get this far, as check_resources turns them away
    // first. For a director, requiring TLS counts as enabling it, so the test below can't pass it
    // over.
    if (resource->tls_require) resource->tls_enable = true;
    // Without TLS there is nothing to test and no context to make. The answer is true even if
    // `good` is false, so the caller has to combine it with its own result.
    if (!resource->tls_enable && !resource->tls_authenticate) return true;
    const TlsSettings tls(kind, resource->hdr.name, resource->tls_ca_certfile, resource->tls_ca_certdir,
                          resource->tls_certfile, resource->tls_keyfile, resource->tls_dhfile,
                          resource->tls_verify_peer);
    // Turned false by the callback that check_tls gets for its complaints. The result therefore
    // says whether this resource drew a complaint, not whether a context was made.
    bool sound = true;
    resource->tls_ctx = check_tls(tls, configfile, good, [&sound](const std::string& text) {
        Jmsg(nullptr, M_FATAL, 0, "%s", text.c_str());
        sound = false;
    });
    if (resource->tls_ctx) {
        Jmsg(nullptr, M_WARNING, 0,
             "%s \"%s\" in %s enables TLS, but only peers that ask for it get it. Directors, clients and other storage "
             "daemons don't: what they send crosses the network in clear.\n",
             kind, tls.name, configfile);
    }
    return sound;
}

// Goes on after a failure, so that one start names everything that is missing. Since `me` stays
// null without a Storage resource, the later tests that need it ask for it first.
bool check_basics() {
    bool ok = true;
    auto missing = [&ok](const char* what) {
        Jmsg(nullptr, M_ERROR, 0, "No %s defined in %s. Cannot continue.\n", what, configfile);
        ok = false;
    };
    me = next_storage(nullptr);
    if (!me) missing("Storage resource");
    if (me && next_storage(me)) {
        Jmsg(nullptr, M_ERROR, 0, "Only one Storage resource permitted in %s\n", configfile);
        ok = false;
    }
    if (!next_director(nullptr)) missing("Director resource");
    if (!next_device(nullptr)) missing("Device resource");
    // A Storage resource that names no Messages resource takes the first one of the configuration.
    // The resource lock covers that look-up.
    if (me && !me->messages) {
        ResLockGuard guard;
        me->messages = reinterpret_cast<MSGS*>(GetNextRes(R_MSGS, nullptr));
        if (!me->messages) missing("Messages resource");
    }
    if (me && !me->working_directory) missing("Working Directory");
    return ok;
}

} // namespace

// In each step the check stands before `&& ok`, so it runs even when an earlier one has failed.
// The other way round, the first failure would silence all checks after it.
bool check_resources() {
    bool ok = check_basics();
    for (STORAGERES* storage = next_storage(nullptr); storage; storage = next_storage(storage)) {
        if (storage->tls_require) {
            Jmsg(nullptr, M_FATAL, 0, "TLS required but not configured in Dozuze.\n");
            ok = false;
        } else {
            ok = check_tls_items(storage, "Storage", ok) && ok;
        }
    }
    for (DIRECTORRES* director = next_director(nullptr); director; director = next_director(director)) {
        ok = check_tls_items(director, "Director", ok) && ok;
    }
    ok = init_autochangers() && ok;
    if (!ok) return false;
    // From here on `me`, its messages and its working directory are known to be set, because
    // check_basics would have made `ok` false. Only now can the message setup be replaced by the
    // configured one.
    close_msg(nullptr);
    init_msg(nullptr, me->messages);
    set_working_directory(me->working_directory);
    return true;
}

// --- Old files ------------------------------------------------------------------------------------------------------

// "NAME.anything.spool" of this daemon, whose name may begin as another one's does.
static bool is_own_spool_file(std::string_view file) {
    // For a daemon "sd1", "sd1.data.spool" is its own. "sd10.data.spool" isn't, because a "0"
    // follows the name instead of a dot. "sd1.spool" isn't either: its 9 characters are no more
    // than 3 + 6, so nothing stands between the name and the ending.
    std::string_view name = my_name;
    return file.starts_with(name) && file.substr(name.size()).starts_with(".") && file.ends_with(".spool") &&
           file.size() > name.size() + strlen(".spool");
}

static void cleanup_folder(std::string folder) {
    // The path for unlink is made by putting the entry's name straight behind the folder, which
    // therefore needs its slash.
    if (!folder.ends_with("/")) folder += '/';
    DIR* entries = opendir(folder.c_str());
    if (!entries) {
        berrno be;
        PMSG(0, "Failed to open working dir %s for cleanup: ERR=%s\n", folder.c_str(), be.bstrerror());
        return;
    }
    while (dirent* entry = readdir(entries)) {
        if (is_own_spool_file(entry->d_name)) {
            DMSG(500, "Unlink: %s\n", entry->d_name);
            unlink((folder + entry->d_name).c_str());
        } else {
            DMSG(500, "Skipped: %s\n", entry->d_name);
        }
    }
    closedir(entries);
}

void cleanup_old_files() {
    // As a set, it has a folder that several devices share cleaned only once. The working
    // directory must be set, which check_resources has made sure of.
    std::set<std::string> folders{me->working_directory};
    for (const DEVRES* device = next_device(nullptr); device; device = next_device(const_cast<DEVRES*>(device))) {
        if (device->spool_directory) folders.insert(device->spool_directory);
    }
    for (const std::string& folder : folders) cleanup_folder(folder);
}

// --- Devices --------------------------------------------------------------------------------------------------------

static pthread_mutex_t init_mutex = PTHREAD_MUTEX_INITIALIZER;
// Serves two conditions, the end of building and the end of readying a single drive. Hence it is
// always broadcast, and each waiter tests its own condition again after waking.
static pthread_cond_t init_ended = PTHREAD_COND_INITIALIZER;
static bool are_built;                           // all devices; guarded by init_mutex, as the next
static std::vector<const DEVICE*> being_readied; // drives that a thread still opens and asks

// Returns once every device has been through build_device. Drives that were given a thread of
// their own may still be busy then; wait_until_ready is for those.
void wait_for_init_done() {
    MutexGuard guard(init_mutex);
    while (!are_built) pthread_cond_wait(&init_ended, &init_mutex);
}

// Stricter than wait_for_init_done: drives on their own threads must have finished too.
bool is_init_done() {
    MutexGuard guard(init_mutex);
    return are_built && being_readied.empty();
}

// Returns at once for a device that isn't listed, also for one whose turn in build_device hasn't
// come yet.
void wait_until_ready(const DEVICE* dev) {
    MutexGuard guard(init_mutex);
    while (std::find(being_readied.begin(), being_readied.end(), dev) != being_readied.end()) {
        pthread_cond_wait(&init_ended, &init_mutex);
    }
}

static void end_readying(const DEVICE* dev) {
    MutexGuard guard(init_mutex);
    std::erase(being_readied, dev);
    pthread_cond_broadcast(&init_ended);
}

// Its messages are delivered when it is freed: do that without any lock.
static SD_JCR* new_system_jcr() {
    auto* jcr = new_jcr<SD_JCR>(stored_free_jcr);
    jcr->setJobType(JT_SYSTEM);
    // stored_free_jcr destroys this condition, so each record that is freed through it needs an
    // initialised one. The pthread call returns its error instead of setting errno, so the number
    // is passed on to bstrerror.
    if (int error = pthread_cond_init(&jcr->job_start_wait, nullptr)) {
        berrno be;
        Jmsg(jcr, M_ABORT, 0, "Unable to init job cond variable: ERR=%s\n", be.bstrerror(error));
    }
    return jcr;
}

// Opens the device and reads its label where the configuration asks for it.
static void prepare_device(DCR* dcr, const DEVRES* resource) {
    DEVICE* dev = dcr->dev;
    if (dev->is_autochanger()) get_autochanger_loaded_slot(dcr);
    if (dev->has_cap(CAP_ALWAYSOPEN)) {
        DMSG(20, "calling first_open_device %s\n", dev->print_name());
        if (!first_open_device(dcr)) {
            Qmsg(dcr->jcr, M_ERROR, 0, "Could not open device %s\n", dev->print_name());
            return;
        }
    }
    // A device without CAP_ALWAYSOPEN may still be closed here, and then there is no label to
    // read.
    if (!dev->has_cap(CAP_AUTOMOUNT) || !dev->is_open()) return;
    if (read_dev_volume_label(dcr) == VOL_OK) {
        dev->replaceVolCatInfo(dcr->VolCatInfo);
        volume_unused(dcr);
    } else {
        Qmsg(dcr->jcr, M_WARNING, 0, "Could not mount device %s\n", resource->hdr.name);
    }
}

// Needs resource->dev, so init_dev must have succeeded for this resource.
static void prepare_for(SD_JCR* jcr, DEVRES* resource) {
    DCR* dcr = new_dcr(jcr, nullptr, resource->dev, true);
    jcr->dcr = dcr;
    prepare_device(dcr, resource);
    free_dcr(dcr);
}

static void* prepare_drive(void* argument) {
    auto* resource = static_cast<DEVRES*>(argument);
    resource->dev->lock_when_free(); // once the device is blocked in our name
    resource->dev->unlock();
    SD_JCR* jcr = new_system_jcr();
    prepare_for(jcr, resource);
    // Frees the record while the device is still blocked but no longer locked, since that delivers
    // the queued messages. The entry in being_readied goes last, so whoever wait_until_ready lets
    // through finds the device already unblocked.
    free_jcr(jcr);
    resource->dev->dunblock();
    notify_device_release();
    end_readying(resource->dev);
    return nullptr;
}

// A drive may answer late, and a changer hang for minutes. Jobs that want this one wait for it, but nobody else does.
static bool prepare_on_own_thread(DEVRES* resource) {
    DEVICE* dev = resource->dev;
    pthread_t thread;
    // Held until no_wait_id is stored; the new thread starts by taking this same lock. The order
    // is the device's lock first, then init_mutex, and taking them the other way round elsewhere
    // could end in a deadlock.
    dev->lock();
    block_device(dev, BST_DOING_ACQUIRE);
    {
        // Listed before the thread exists and before device_initialization can set are_built, so
        // is_init_done can't say yes too early.
        MutexGuard guard(init_mutex);
        being_readied.push_back(dev);
    }
    const bool ok = pthread_create(&thread, nullptr, prepare_drive, resource) == 0;
    if (ok) {
        dev->no_wait_id = thread;
        pthread_detach(thread);
    } else {
        // The caller now prepares the device itself, so both the block and the entry in the list
        // are taken back.
        unblock_device(dev);
        end_readying(dev);
    }
    dev->unlock();
    return ok;
}

// A device that can't be initialised costs only a message, and the loop goes on with the next one.
static void build_device(SD_JCR* jcr, DEVRES* resource) {
    DMSG(90, "calling init_dev %s\n", resource->device_name);
    DEVICE* dev = init_dev(nullptr, resource);
    DMSG(10, "SD init done %s\n", resource->device_name);
    if (!dev) {
        Qmsg(jcr, M_ERROR, 0, "Could not initialize %s\n", resource->device_name);
        return;
    }
    DCR* dcr = new_dcr(jcr, nullptr, dev, true);
    jcr->dcr = dcr;
    generate_plugin_event(jcr, bsdEventDeviceInit, dcr);
    // A disk device without a changer program is prepared right here. So is a tape drive without
    // one that isn't kept open, as prepare_device wouldn't open it anyway.
    const bool takes_long = has_changer_program(dcr) || (dev->is_tape() && dev->has_cap(CAP_ALWAYSOPEN));
    free_dcr(dcr);
    if (!takes_long || !prepare_on_own_thread(resource)) prepare_for(jcr, resource);
}

void* device_initialization(void*) {
    pthread_detach(pthread_self());
    SD_JCR* jcr = new_system_jcr();
    new_plugins(jcr);
    {
        // The resource lock is held for the whole walk, including the devices that are prepared in
        // line. It is released before the job record is freed, because that delivers messages.
        ResLockGuard guard;
        for (DEVRES* device = next_device(nullptr); device; device = next_device(device)) build_device(jcr, device);
    }
    free_plugins(jcr);
    free_jcr(jcr);
    MutexGuard guard(init_mutex);
    // Set even if some devices failed: it says that each had its turn, not that each works.
    are_built = true;
    pthread_cond_broadcast(&init_ended);
    return nullptr;
}
