// The keyword tables of the storage daemon's configuration, and what the parser asks of this daemon: keep a block that
// was read, free it, print it. Checks across resources are made at the start of the daemon (startup.cc).
#include "storage/daemon/sd_config.h"

#include <strings.h>

#include <atomic>
#include <cstring>

#include "applog/clog.h"
#include "config/parse_conf.h"
#include "lib/messages/deliver.h"
#include "lib/messages/report.h"
#include "lib/net/address.h"
#include "lib/net/tls.h"
#include "lib/text/lex.h"
#include "lib/text/numbers.h"
#include "storage/device/device.h"
#include "storage/volume/block.h"

// Turns the blocks of the configuration file into linked records, one chain for each resource
// type. The keyword tables point into a single scratch record, the union res_all, whose members
// share memory, so it holds one block at a time. save_resource takes that record over: pass 1
// keeps it as a resource of its own, and pass 2 looks the kept one up by name and gives it the
// references. The chains hang on res_head, where the next_ functions walk them without a lock,
// while devices can be added or unlinked at run time. Freeing and printing choose by type code,
// and both can follow a whole chain.
union URES {
    RES hdr;
    DIRECTORRES res_dir;
    STORAGERES res_store;
    DEVRES res_dev;
    MSGS res_msgs;
    AUTOCHANGER res_changer;
};

// --- Item handlers of this daemon -----------------------------------------------------------------------------------

const s_dev_type dev_types[] = {
    {"file", B_FILE_DEV},   {"tape", B_TAPE_DEV},   {"dvd", B_DVD_DEV},   {"fifo", B_FIFO_DEV}, {"vtl", B_VTL_DEV},
    {"vtape", B_VTAPE_DEV}, {"ali_dev", B_ALI_DEV}, {"s3_dev", B_S3_DEV}, {nullptr, 0},
};

// Handler for "devicetype": compares the word with dev_types, ignoring case, up to the null name
// that ends the table. "Tape" thus matches "tape" and stores B_TAPE_DEV. An unknown word is
// reported, and the function returns before the field is written or the item is marked as present.
static void store_devtype(LEX* lexer, RES_ITEM* item, int index, int) {
    lex_get_token(lexer, T_EXPECT_NAME);
    const s_dev_type* type = dev_types;
    while (type->name && strcasecmp(lexer->str, type->name) != 0) type++;
    if (!type->name) {
        LEX_ERROR(lexer, "Expected a Device Type keyword, got: %s", lexer->str);
        return;
    }
    *static_cast<int32_t*>(item->value) = type->type;
    lex_end_whole_value(lexer);
    mark_item_present(index);
}

// Reads with 64 bits, so that a value just above 4 GB isn't taken for a small one.
static void store_maxblocksize(LEX* lexer, RES_ITEM* item, int index, int pass) {
    uint64 size = 0;
    // store_size64 writes 64 bits through the item's value pointer, but max_block_size has 32, and
    // max_network_buffer_size lies right behind it. The copy of the item sends the wide write into
    // the local variable and leaves the table entry as it is.
    RES_ITEM wide = *item;
    wide.value = &size;
    // A changed error count after the call is the sign that the number was refused. The field then
    // keeps what it had.
    int errors = lexer->errors;
    store_size64(lexer, &wide, index, pass);
    if (lexer->errors != errors) return;
    // The comparison must come before the narrowing cast: 4294967297 would become 1 there and pass
    // as a tiny block size.
    if (size > MAX_BLOCK_LENGTH) {
        LEX_ERROR(lexer, "Maximum Block Size configured value %llu is greater than allowed maximum: %u", size,
                  MAX_BLOCK_LENGTH);
        return;
    }
    *static_cast<uint32_t*>(item->value) = static_cast<uint32_t>(size);
}

// --- Tables ---------------------------------------------------------------------------------------------------------

URES res_all;
int32_t res_all_size = sizeof(res_all);
int32_t r_first = R_FIRST;
int32_t r_last = R_LAST;
// One chain head per type, indexed by type - R_FIRST: R_DEVICE is 3003, so its chain starts at
// slot 2. Static storage starts out zeroed, so a chain without resources is a null pointer.
static RES* resource_lists[R_LAST - R_FIRST + 1];
RES** res_head = resource_lists;

static constexpr uint32_t REQUIRED = ITEM_FLAG_REQUIRED;
static constexpr uint32_t DEFAULT = ITEM_FLAG_DEFAULT;
static constexpr int32_t SD_PORT = 9103;

// These give the address of a field in the scratch record, not in a kept resource. Code that wants
// the same field elsewhere has to work out its offset, as init_disk_device_resource does.
#define DIR(field) (&res_all.res_dir.field)
#define STORE(field) (&res_all.res_store.field)
#define DEV(field) (&res_all.res_dev.field)
#define CHANGER(field) (&res_all.res_changer.field)

// A row holds the keyword, its handler, the target field, a code for the handler, flags and the
// default. The default counts only together with the DEFAULT flag. A row with a null name ends the
// table, and loops over it rely on that.
static RES_ITEM dir_items[] = {
    {"name", store_name, DIR(hdr.name), 0, REQUIRED, 0},
    {"description", store_str, DIR(hdr.desc), 0, 0, 0},
    {"password", store_password, DIR(password), 0, REQUIRED, 0},
    {"monitor", store_bool, DIR(monitor), 0, 0, 0},
    {"tlsauthenticate", store_bool, DIR(tls_authenticate), 0, 0, 0},
    {"tlsenable", store_bool, DIR(tls_enable), 0, 0, 0},
    {"tlsrequire", store_bool, DIR(tls_require), 0, 0, 0},
    {"tlsverifypeer", store_bool, DIR(tls_verify_peer), 1, DEFAULT, 1},
    {"tlscacertificatefile", store_dir, DIR(tls_ca_certfile), 0, 0, 0},
    {"tlscacertificatedir", store_dir, DIR(tls_ca_certdir), 0, 0, 0},
    {"tlscertificate", store_dir, DIR(tls_certfile), 0, 0, 0},
    {"tlskey", store_dir, DIR(tls_keyfile), 0, 0, 0},
    {"tlsdhfile", store_dir, DIR(tls_dhfile), 0, 0, 0},
    {"tlsallowedcn", store_alist_str, DIR(tls_allowed_cns), 0, 0, 0},
    {nullptr, nullptr, nullptr, 0, 0, 0},
};

// "sdaddress", "sdaddresses" and "sdport" fill the same list, sdaddrs, and carry the same default
// port, so a change to one default belongs in all three rows. Times are in seconds: 30 * 60 is
// half an hour.
static RES_ITEM store_items[] = {
    {"name", store_name, STORE(hdr.name), 0, REQUIRED, 0},
    {"description", store_str, STORE(hdr.desc), 0, 0, 0},
    {"sdaddress", store_addresses_address, STORE(sdaddrs), 0, DEFAULT, SD_PORT},
    {"sdaddresses", store_addresses, STORE(sdaddrs), 0, DEFAULT, SD_PORT},
    {"messages", store_res, STORE(messages), R_MSGS, 0, 0},
    {"sdport", store_addresses_port, STORE(sdaddrs), 0, DEFAULT, SD_PORT},
    {"workingdirectory", store_dir, STORE(working_directory), 0, REQUIRED, 0},
    {"piddirectory", store_dir, STORE(pid_directory), 0, REQUIRED, 0},
    {"subsysdirectory", store_dir, STORE(subsys_directory), 0, 0, 0},
    {"plugindirectory", store_dir, STORE(plugin_directory), 0, 0, 0},
    {"scriptsdirectory", store_dir, STORE(scripts_directory), 0, 0, 0},
    {"maximumconcurrentjobs", store_pint32, STORE(max_concurrent_jobs), 0, DEFAULT, 20},
    {"heartbeatinterval", store_time, STORE(heartbeat_interval), 0, DEFAULT, 0},
    {"tlsauthenticate", store_bool, STORE(tls_authenticate), 0, 0, 0},
    {"tlsenable", store_bool, STORE(tls_enable), 0, 0, 0},
    {"tlsrequire", store_bool, STORE(tls_require), 0, 0, 0},
    {"tlsverifypeer", store_bool, STORE(tls_verify_peer), 1, DEFAULT, 1},
    {"tlscacertificatefile", store_dir, STORE(tls_ca_certfile), 0, 0, 0},
    {"tlscacertificatedir", store_dir, STORE(tls_ca_certdir), 0, 0, 0},
    {"tlscertificate", store_dir, STORE(tls_certfile), 0, 0, 0},
    {"tlskey", store_dir, STORE(tls_keyfile), 0, 0, 0},
    {"tlsdhfile", store_dir, STORE(tls_dhfile), 0, 0, 0},
    {"tlsallowedcn", store_alist_str, STORE(tls_allowed_cns), 0, 0, 0},
    {"clientconnectwait", store_time, STORE(ClientConnectTimeout), 0, DEFAULT, 30 * 60},
    {"verid", store_str, STORE(verid), 0, 0, 0},
    {nullptr, nullptr, nullptr, 0, 0, 0},
};

// The store_bit rows share the one field cap_bits; their code is the bit and their default says
// whether it starts set (1) or clear (0). init_disk_device_resource reads this table too, so a new
// row with the DEFAULT flag and a default other than 0 needs a handler that is known there.
static RES_ITEM dev_items[] = {
    {"name", store_name, DEV(hdr.name), 0, REQUIRED, 0},
    {"description", store_str, DEV(hdr.desc), 0, 0, 0},
    {"mediatype", store_strname, DEV(media_type), 0, REQUIRED, 0},
    {"devicetype", store_devtype, DEV(dev_type), 0, 0, 0},
    {"archivedevice", store_strname, DEV(device_name), 0, REQUIRED, 0},
    {"archiverealdevice", store_strname, DEV(real_device_name), 0, 0, 0},
    {"cloudnode", store_strname, DEV(cloud_node), 0, 0, 0},
    {"cloudkeyid", store_strname, DEV(cloud_keyid), 0, 0, 0},
    {"cloudkeyinfo", store_strname, DEV(cloud_keyinfo), 0, 0, 0},
    {"hardwareendoffile", store_bit, DEV(cap_bits), CAP_EOF, DEFAULT, 1},
    {"hardwareendofmedium", store_bit, DEV(cap_bits), CAP_EOM, DEFAULT, 1},
    {"backwardspacerecord", store_bit, DEV(cap_bits), CAP_BSR, DEFAULT, 1},
    {"backwardspacefile", store_bit, DEV(cap_bits), CAP_BSF, DEFAULT, 1},
    {"bsfateom", store_bit, DEV(cap_bits), CAP_BSFATEOM, DEFAULT, 0},
    {"twoeof", store_bit, DEV(cap_bits), CAP_TWOEOF, DEFAULT, 0},
    {"forwardspacerecord", store_bit, DEV(cap_bits), CAP_FSR, DEFAULT, 1},
    {"forwardspacefile", store_bit, DEV(cap_bits), CAP_FSF, DEFAULT, 1},
    {"fastforwardspacefile", store_bit, DEV(cap_bits), CAP_FASTFSF, DEFAULT, 1},
    {"removablemedia", store_bit, DEV(cap_bits), CAP_REM, DEFAULT, 1},
    {"randomaccess", store_bit, DEV(cap_bits), CAP_RACCESS, 0, 0},
    {"automaticmount", store_bit, DEV(cap_bits), CAP_AUTOMOUNT, DEFAULT, 0},
    {"labelmedia", store_bit, DEV(cap_bits), CAP_LABEL, DEFAULT, 0},
    {"alwaysopen", store_bit, DEV(cap_bits), CAP_ALWAYSOPEN, DEFAULT, 1},
    {"autochanger", store_bit, DEV(cap_bits), CAP_AUTOCHANGER, DEFAULT, 0},
    {"closeonpoll", store_bit, DEV(cap_bits), CAP_CLOSEONPOLL, DEFAULT, 0},
    {"blockpositioning", store_bit, DEV(cap_bits), CAP_POSITIONBLOCKS, DEFAULT, 1},
    {"usemtiocget", store_bit, DEV(cap_bits), CAP_MTIOCGET, DEFAULT, 1},
    {"checklabels", store_bit, DEV(cap_bits), CAP_CHECKLABELS, DEFAULT, 0},
    {"requiresmount", store_bit, DEV(cap_bits), CAP_REQMOUNT, DEFAULT, 0},
    {"offlineonunmount", store_bit, DEV(cap_bits), CAP_OFFLINEUNMOUNT, DEFAULT, 0},
    {"blockchecksum", store_bit, DEV(cap_bits), CAP_BLOCKCHECKSUM, DEFAULT, 1},
    {"autoselect", store_bool, DEV(autoselect), 1, DEFAULT, 1},
    {"readonly", store_bool, DEV(read_only), 0, DEFAULT, 0},
    {"changerdevice", store_strname, DEV(changer_name), 0, 0, 0},
    {"changercommand", store_strname, DEV(changer_command), 0, 0, 0},
    {"alertcommand", store_strname, DEV(alert_command), 0, 0, 0},
    {"maximumchangerwait", store_time, DEV(max_changer_wait), 0, DEFAULT, 5 * 60},
    {"maximumopenwait", store_time, DEV(max_open_wait), 0, DEFAULT, 5 * 60},
    {"maximumnetworkbuffersize", store_pint32, DEV(max_network_buffer_size), 0, 0, 0},
    {"volumepollinterval", store_time, DEV(vol_poll_interval), 0, DEFAULT, 5 * 60},
    {"maximumrewindwait", store_time, DEV(max_rewind_wait), 0, DEFAULT, 5 * 60},
    {"minimumblocksize", store_pint32, DEV(min_block_size), 0, 0, 0},
    {"maximumblocksize", store_maxblocksize, DEV(max_block_size), 0, 0, 0},
    {"maximumvolumesize", store_size64, DEV(max_volume_size), 0, 0, 0},
    {"maximumfilesize", store_size64, DEV(max_file_size), 0, DEFAULT, 1000000000},
    {"volumecapacity", store_size64, DEV(volume_capacity), 0, 0, 0},
    {"maximumconcurrentjobs", store_pint32, DEV(max_concurrent_jobs), 0, 0, 0},
    {"spooldirectory", store_dir, DEV(spool_directory), 0, 0, 0},
    {"maximumspoolsize", store_size64, DEV(max_spool_size), 0, 0, 0},
    {"maximumjobspoolsize", store_size64, DEV(max_job_spool_size), 0, 0, 0},
    {"driveindex", store_pint32, DEV(drive_index), 0, 0, 0},
    {"userid", store_pint32, DEV(user_id), 0, 0, 0},
    {"maximumpartsize", store_size64, DEV(max_part_size), 0, DEFAULT, 0},
    {"mountpoint", store_strname, DEV(mount_point), 0, 0, 0},
    {"mountcommand", store_strname, DEV(mount_command), 0, 0, 0},
    {"unmountcommand", store_strname, DEV(unmount_command), 0, 0, 0},
    {"writepartcommand", store_strname, DEV(write_part_command), 0, 0, 0},
    {"freespacecommand", store_strname, DEV(free_space_command), 0, 0, 0},
    {"labeltype", store_label, DEV(label_type), 0, 0, 0},
    {nullptr, nullptr, nullptr, 0, 0, 0},
};
// The row with the null name is no keyword, hence the - 1. The two tables checked are the longest
// ones defined here.
static_assert(std::size(dev_items) - 1 <= MAX_RES_ITEMS && std::size(store_items) - 1 <= MAX_RES_ITEMS);

// "device" names Device resources, which may stand later in the file than the Autochanger block.
// The list therefore reaches the kept record in pass 2, in complete_block.
static RES_ITEM changer_items[] = {
    {"name", store_name, CHANGER(hdr.name), 0, REQUIRED, 0},
    {"description", store_str, CHANGER(hdr.desc), 0, 0, 0},
    {"device", store_alist_res, CHANGER(device), R_DEVICE, REQUIRED, 0},
    {"changerdevice", store_strname, CHANGER(changer_name), 0, REQUIRED, 0},
    {"changercommand", store_strname, CHANGER(changer_command), 0, REQUIRED, 0},
    {nullptr, nullptr, nullptr, 0, 0, 0},
};

// Ties each block keyword to its item table and type code, in the order of the codes 3001 to 3005.
// A new type also needs a case in resource_size, or save_resource and free_resource turn it away
// as unknown.
RES_TABLE resources[] = {
    {"director", dir_items, R_DIRECTOR}, {"storage", store_items, R_STORAGE},           {"device", dev_items, R_DEVICE},
    {"messages", msgs_items, R_MSGS},    {"autochanger", changer_items, R_AUTOCHANGER}, {nullptr, nullptr, 0},
};

bool parse_sd_config(CONFIG* config, const char* configfile, int exit_code) {
    // The parser gets the scratch record, the tables and the chain heads here, so this call has to
    // come before parse_config.
    config->init(configfile, nullptr, exit_code, &res_all, res_all_size, r_first, r_last, resources, res_head);
    return config->parse_config() != 0;
}

// Walks dev_items and writes the defaults straight into the given record, without the parser or
// the scratch record. The name, the media type and the archive device have no default, so the
// caller has to supply them.
void init_disk_device_resource(DEVRES* device) {
    device->hdr.rcode = R_DEVICE;
    device->hdr.refcnt = 1;
    for (const RES_ITEM* item = dev_items; item->name; item++) {
        LOGMSG(AL_DEBUG, "Item=%s def=%s defval=%d", item->name, item->flags & DEFAULT ? "yes" : "no",
               item->default_value);
        // A default of 0 needs no write because the record comes zero-filled. "labelmedia", for
        // example, has the DEFAULT flag with 0 and its bit simply stays clear.
        if (!(item->flags & DEFAULT) || item->default_value == 0) continue;
        // The tables point into the scratch record; the same place in this one is meant.
        char* field = reinterpret_cast<char*>(device) +
                      (static_cast<char*>(item->value) - reinterpret_cast<char*>(&res_all.res_dev));
        // The handler tells the type and width of the field. Bits are added with OR, since many
        // rows share cap_bits and an assignment would wipe out those set by earlier rows.
        if (item->handler == store_bit) {
            *reinterpret_cast<uint32_t*>(field) |= static_cast<uint32_t>(item->code);
        } else if (item->handler == store_bool) {
            *reinterpret_cast<bool*>(field) = true;
        } else if (item->handler == store_pint32) {
            *reinterpret_cast<int32_t*>(field) = item->default_value;
        } else {
            // What is left must be a 64-bit field, such as max_open_wait with 300 or max_file_size
            // with 1000000000. The assertion stops a row with another handler before eight bytes
            // are written over a smaller field and its neighbour.
            ASSERT(item->handler == store_time || item->handler == store_size64);
            *reinterpret_cast<int64*>(field) = item->default_value;
        }
    }
}

// --- Walks ----------------------------------------------------------------------------------------------------------

// Records are only ever added at the end or unlinked while they stay allocated, so following the links is enough.
template<class T>
static T* next_resource(int type, T* previous) {
    // A null `previous` selects the head of the chain, otherwise the link inside the record is
    // read. The acquire load pairs with the release stores of adding and removing, so a walker
    // that sees a new device also sees its contents. The cast back to T relies on hdr being the
    // first member of each record.
    RES*& link = previous ? previous->hdr.next : res_head[type - R_FIRST];
    return reinterpret_cast<T*>(std::atomic_ref<RES*>(link).load(std::memory_order_acquire));
}

// This and the three walks below pair a type code with its record type. The compiler can't check
// that pair, because next_resource casts.
DEVRES* next_device(DEVRES* previous) {
    return next_resource(R_DEVICE, previous);
}
AUTOCHANGER* next_autochanger(AUTOCHANGER* previous) {
    return next_resource(R_AUTOCHANGER, previous);
}
DIRECTORRES* next_director(DIRECTORRES* previous) {
    return next_resource(R_DIRECTOR, previous);
}
STORAGERES* next_storage(STORAGERES* previous) {
    return next_resource(R_STORAGE, previous);
}

void add_disk_device_resource(DEVRES* device) {
    // Has to be null before the device is linked, since a walker may follow this link as soon as
    // the store below is done.
    device->hdr.next = nullptr;
    RES** end = &res_head[R_DEVICE - R_FIRST];
    while (*end) end = &(*end)->next;
    // This store makes the device visible to walkers without a lock, so the record must be
    // complete by now. Two callers at once could find the same end and lose a device, which is why
    // the resource lock must be held.
    std::atomic_ref<RES*>(*end).store(&device->hdr, std::memory_order_release);
}

void del_disk_device_resource(DEVRES* device) {
    // Works on the address of the link, so the first device needs no special case. With A, B and C
    // in the chain, removing B makes A point to C, while B still points to C. A device that isn't
    // in the chain changes nothing.
    RES** link = &res_head[R_DEVICE - R_FIRST];
    while (*link && *link != &device->hdr) link = &(*link)->next;
    // A walk that stands on the device goes on behind it.
    if (*link) std::atomic_ref<RES*>(*link).store(device->hdr.next, std::memory_order_release);
}

// --- Keeping a block ------------------------------------------------------------------------------------------------

static size_t resource_size(int type) {
    // The size 0 stands for an unknown type; save_resource and free_resource test for it before
    // they touch a record.
    switch (type) {
    case R_DIRECTOR: return sizeof(DIRECTORRES);
    case R_STORAGE: return sizeof(STORAGERES);
    case R_DEVICE: return sizeof(DEVRES);
    case R_MSGS: return sizeof(MSGS);
    case R_AUTOCHANGER: return sizeof(AUTOCHANGER);
    default: return 0;
    }
}

// Pass 2: references to other resources are known now; the resource gets them.
static void complete_block(int type) {
    // The scratch record now holds the block as read the second time; its name leads to the record
    // kept in pass 1. Just the references are carried over, and the other fields keep their values
    // from pass 1.
    RES* res = GetResWithName(type, res_all.hdr.name);
    switch (type) {
    case R_DIRECTOR:
        if (!res) {
            CONFIG_ERROR("Cannot find Director resource %s\n", res_all.hdr.name);
            break;
        }
        // The pointer is taken over, not the list copied. The kept record owns the list from here
        // on, and free_tls_items deletes it.
        reinterpret_cast<DIRECTORRES*>(res)->tls_allowed_cns = res_all.res_dir.tls_allowed_cns;
        break;
    case R_STORAGE: {
        if (!res) {
            CONFIG_ERROR("Cannot find Storage resource %s\n", res_all.hdr.name);
            break;
        }
        auto* store = reinterpret_cast<STORAGERES*>(res);
        store->messages = res_all.res_store.messages;
        store->tls_allowed_cns = res_all.res_store.tls_allowed_cns;
        break;
    }
    case R_AUTOCHANGER: {
        if (!res) {
            CONFIG_ERROR("Cannot find AutoChanger resource %s\n", res_all.hdr.name);
            break;
        }
        auto* changer = reinterpret_cast<AUTOCHANGER*>(res);
        changer->device = res_all.res_changer.device;
        // Sets the way back from each drive to its library. A device listed in two Autochanger
        // blocks ends up with the one completed last.
        for (DEVRES* device : items_of<DEVRES>(changer->device)) device->changer_res = changer;
        // The lock is set up in the kept record, where it will be used, and not in the scratch
        // record.
        if (int status = rwl_init(&changer->changer_lock); status != 0) {
            berrno be;
            CONFIG_ERROR("Unable to init lock: ERR=%s\n", be.bstrerror(status));
        }
        break;
    }
    default: break; // Device and Messages hold no references
    }
    // The second pass has read name and description again, and the kept record has its own from
    // pass 1, so these copies go. The cases above leave with break, not return, so that this also
    // happens when the lookup failed.
    bfree_and_null(res_all.hdr.name);
    bfree_and_null(res_all.hdr.desc);
}

// The director knows by the media type that a backup lies in a bucket, and would never find one of another type again.
static void check_media_type(const DEVRES& device) {
    // Other device types may use a media type of their own choice.
    if (device.dev_type != B_ALI_DEV && device.dev_type != B_S3_DEV) return;
    // The loop needs no test for the end of the table, because both types that get this far have a
    // row in dev_types.
    const s_dev_type* type = dev_types;
    while (type->type != device.dev_type) type++;
    // Case matters here, unlike in store_devtype: a device type "S3_Dev" is accepted, but the
    // media type has to be exactly "s3_dev".
    if (strcmp(device.media_type, type->name) == 0) return;
    CONFIG_ERROR("Device \"%s\" keeps its data in a bucket. Here, and in the director's Storage, it needs the line: "
                 "Media Type = %s\n",
                 device.hdr.name, type->name);
}

// Handles one block that was read into res_all; `pass` decides whether it becomes a new resource
// or completes one. An unknown type is reported and dropped.
void save_resource(int32_t type, RES_ITEM* items, int32_t pass) {
    if (resource_size(type) == 0) {
        PMSG(0, "Unknown resource type %d\n", type);
        return;
    }
    // Comes before check_media_type, which compares the media type and prints the name; both are
    // required items of a device.
    if (!check_required_items(type, items, "\"")) return;
    // Done in pass 1 alone, so that a wrong media type is reported once and not again in pass 2.
    if (type == R_DEVICE && pass == 1) check_media_type(res_all.res_dev);
    pass == 1 ? keep_scratch_record(type, resource_size(type), "\"") : complete_block(type);
}

// --- Freeing --------------------------------------------------------------------------------------------------------

template<class T>
static void free_tls_items(T* res) {
    // A template, because directors and storage have these members under the same names but share
    // no base type.
    bfree_all(res->tls_ca_certfile, res->tls_ca_certdir, res->tls_certfile, res->tls_keyfile, res->tls_dhfile);
    delete res->tls_allowed_cns;
    free_tls_context(res->tls_ctx);
}

// Frees the texts that every type has, then what the type owns, and the record last. A new text
// field in a record has to be added to its case here, or it leaks.
static void free_one(RES* res, int type) {
    bfree_all(res->name, res->desc);
    switch (type) {
    case R_DIRECTOR: {
        auto* dir = reinterpret_cast<DIRECTORRES*>(res);
        bfree_all(dir->password, dir->address);
        free_tls_items(dir);
        break;
    }
    case R_STORAGE: {
        auto* store = reinterpret_cast<STORAGERES*>(res);
        free_addresses(store->sdaddrs);
        free_addresses(store->sddaddrs);
        bfree_all(store->working_directory, store->pid_directory, store->subsys_directory, store->plugin_directory,
                  store->scripts_directory, store->verid);
        free_tls_items(store);
        break;
    }
    case R_DEVICE: {
        // changer_res merely points back to the library, so it isn't freed with the device.
        auto* dev = reinterpret_cast<DEVRES*>(res);
        bfree_all(dev->media_type, dev->device_name, dev->real_device_name, dev->cloud_node, dev->cloud_keyid,
                  dev->cloud_keyinfo, dev->changer_name, dev->changer_command, dev->alert_command, dev->spool_directory,
                  dev->mount_point, dev->mount_command, dev->unmount_command, dev->write_part_command,
                  dev->free_space_command);
        break;
    }
    case R_MSGS: {
        auto* msgs = reinterpret_cast<MSGS*>(res);
        bfree_all(msgs->mail_cmd, msgs->operator_cmd);
        free_msgs_res(msgs); // frees the record too
        // Must not be a break: the bfree at the end would free the record a second time.
        return;
    }
    case R_AUTOCHANGER: {
        auto* changer = reinterpret_cast<AUTOCHANGER*>(res);
        bfree_all(changer->changer_name, changer->changer_command);
        // Deletes the list alone; the drives are resources in the device chain and are freed with
        // that chain.
        delete changer->device; // doesn't own the devices
        // The lock is first set up in pass 2. A record that got no further than pass 1, for
        // example after a mistake in the file, has none to destroy.
        if (rwl_is_init(&changer->changer_lock)) rwl_destroy(&changer->changer_lock);
        break;
    }
    }
    bfree(res);
}

// Frees the given record and all that follow it in the chain, not just the one. A null `res` does
// nothing. The type applies to the whole chain, so records of different types must not be mixed in
// it.
void free_resource(RES* res, int32_t type) {
    if (resource_size(type) == 0) {
        DMSG(0, "Unknown resource type %d\n", type);
        return;
    }
    while (res) {
        // Has to be read first, as free_one releases the record that holds the link.
        RES* next = res->next;
        free_one(res, type);
        res = next;
    }
}

// --- Printing -------------------------------------------------------------------------------------------------------

static const char* text_or_none(const char* text) {
    // Passing a null pointer for %s is undefined, and optional texts such as the spool directory
    // are null when the file doesn't set them.
    return text ? text : "*None*";
}

static void dump_device(const DEVRES* dev, PRINT_HANDLER* print, void* context) {
    // Each name ends in a space, so the names can be joined as they are: a device with CAP_EOF and
    // CAP_BSF gives "CAP_EOF CAP_BSF ". Capabilities without a row, such as CAP_TWOEOF, don't show
    // up in the output.
    static constexpr struct {
        uint32_t bit;
        const char* name;
    } capabilities[] = {
        {CAP_EOF, "CAP_EOF "},
        {CAP_BSR, "CAP_BSR "},
        {CAP_BSF, "CAP_BSF "},
        {CAP_FSR, "CAP_FSR "},
        {CAP_FSF, "CAP_FSF "},
        {CAP_EOM, "CAP_EOM "},
        {CAP_REM, "CAP_REM "},
        {CAP_RACCESS, "CAP_RACCESS "},
        {CAP_AUTOMOUNT, "CAP_AUTOMOUNT "},
        {CAP_LABEL, "CAP_LABEL "},
        {CAP_ANONVOLS, "CAP_ANONVOLS "},
        {CAP_ALWAYSOPEN, "CAP_ALWAYSOPEN "},
        {CAP_CHECKLABELS, "CAP_CHECKLABELS "},
        {CAP_REQMOUNT, "CAP_REQMOUNT "},
        {CAP_OFFLINEUNMOUNT, "CAP_OFFLINEUNMOUNT "},
    };
    print(context, "Device: name=%s MediaType=%s Device=%s LabelType=%d\n", dev->hdr.name, dev->media_type,
          dev->device_name, dev->label_type);
    print(context, "        rew_wait=%lld min_bs=%d max_bs=%d chgr_wait=%lld\n", dev->max_rewind_wait,
          dev->min_block_size, dev->max_block_size, dev->max_changer_wait);
    print(context, "        max_jobs=%d max_files=%lld max_size=%lld\n", dev->max_concurrent_jobs, int64{0},
          dev->max_volume_size);
    print(context, "        max_file_size=%lld capacity=%lld\n", dev->max_file_size, dev->volume_capacity);
    print(context, "        spool_directory=%s\n", text_or_none(dev->spool_directory));
    print(context, "        max_spool_size=%lld max_job_spool_size=%lld\n", dev->max_spool_size,
          dev->max_job_spool_size);
    // Set when pass 2 completes an Autochanger that lists this device, so a device on its own
    // prints no such line.
    if (dev->changer_res) print(context, "         changer=%p\n", dev->changer_res);
    POOL_MEM names(PM_MESSAGE);
    for (const auto& capability : capabilities) {
        if (dev->cap_bits & capability.bit) pm_strcat(names, capability.name);
    }
    print(context, "        %s\n", names.c_str());
}

static void dump_storage(const STORAGERES* store, PRINT_HANDLER* print, void* context) {
    // Two buffers, because the address and the heartbeat text are both needed in the same print
    // call. The loops below can reuse `address`, since each text is printed before the next one is
    // written.
    char address[100], heartbeat[100];
    print(context, "Storage: name=%s SDaddr=%s SDport=%d SDDport=%d HB=%s\n", store->hdr.name,
          store->sdaddrs ? get_first_address(store->sdaddrs, address, sizeof(address)) : "*None*",
          get_first_port_host_order(store->sdaddrs), get_first_port_host_order(store->sddaddrs),
          edit_utime(store->heartbeat_interval, heartbeat, sizeof(heartbeat)));
    // The line above shows just the first address; here follows the full list, one line each.
    for (IPADDR* entry : items_of<IPADDR>(store->sdaddrs)) {
        print(context, "        SDaddr=%s SDport=%d\n", entry->get_address(address, sizeof(address)),
              static_cast<int>(entry->get_port_host_order()));
    }
    for (IPADDR* entry : items_of<IPADDR>(store->sddaddrs)) {
        print(context, "        SDDaddr=%s SDDport=%d\n", entry->get_address(address, sizeof(address)),
              static_cast<int>(entry->get_port_host_order()));
    }
}

void dump_resource(int32_t type, RES* res, PRINT_HANDLER* print, void* context) {
    // The sign of the type is a switch: 3003 prints the given device and those behind it, -3003
    // prints that device alone. The sign has to go before the type is used for names and cases.
    bool recurse = type >= 0;
    if (type < 0) type = -type;
    // An empty chain arrives as null and gets a warning with the name of the type, so a missing
    // block can be seen in the output.
    if (!res) {
        print(context, "Warning: no \"%s\" resource (%d) defined.\n", res_to_str(type), type);
        return;
    }
    for (; res; res = recurse ? res->next : nullptr) {
        print(context, "dump_resource type=%d\n", type);
        switch (type) {
        case R_DIRECTOR: print(context, "Director: name=%s\n", res->name); break;
        case R_STORAGE: dump_storage(reinterpret_cast<STORAGERES*>(res), print, context); break;
        case R_DEVICE: dump_device(reinterpret_cast<DEVRES*>(res), print, context); break;
        case R_MSGS: {
            auto* msgs = reinterpret_cast<MSGS*>(res);
            print(context, "Messages: name=%s\n", res->name);
            if (msgs->mail_cmd) print(context, "      mailcmd=%s\n", msgs->mail_cmd);
            if (msgs->operator_cmd) print(context, "      opcmd=%s\n", msgs->operator_cmd);
            break;
        }
        case R_AUTOCHANGER: {
            auto* changer = reinterpret_cast<AUTOCHANGER*>(res);
            print(context, "Changer: name=%s Changer_devname=%s\n      Changer_cmd=%s\n", res->name,
                  changer->changer_name, changer->changer_command);
            // Names are enough here, since the drives are Device resources and are printed in full
            // with their own type.
            for (DEVRES* dev : items_of<DEVRES>(changer->device)) {
                print(context, "   --->Device: name=%s\n", dev->hdr.name);
            }
            print(context, "\n");
            break;
        }
        default: print(context, "Warning: unknown resource type %d\n", type); break;
        }
    }
}
