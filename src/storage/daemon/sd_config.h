// The storage daemon's configuration: what its file may hold. Keywords and defaults are the tables of sd_config.cc.
//
// The records live as long as the process. A device that is taken out at run time leaves the chain and stays allocated,
// since walks and jobs use the records without a lock.
#pragma once

#include <cstdio>

#include "lib/core/restypes.h"
#include "lib/core/rwlock.h"
#include "lib/core/types.h"

class DEVICE;
struct AUTOCHANGER;
struct CONFIG;

enum SdResourceCode : int32_t {
    R_DIRECTOR = 3001,
    R_STORAGE = 3002,
    R_DEVICE = 3003,
    R_MSGS = 3004,
    R_AUTOCHANGER = 3005,
    R_FIRST = R_DIRECTOR,
    R_LAST = R_AUTOCHANGER,
};

// A director that may connect.
struct DIRECTORRES {
    RES hdr;
    char* password; // MD5 hex text; that of the empty text never logs in
    char* address;
    bool monitor; // status commands only
    bool tls_authenticate;
    bool tls_enable;
    bool tls_require;
    bool tls_verify_peer;
    char* tls_ca_certfile;
    char* tls_ca_certdir;
    char* tls_certfile;
    char* tls_keyfile;
    char* tls_dhfile;
    alist* tls_allowed_cns;
    TLS_Context* tls_ctx;
};

// This daemon.
struct STORAGERES {
    RES hdr;
    dlist* sdaddrs;  // of IPADDR: where to listen
    dlist* sddaddrs; // no keyword sets it
    char* working_directory;
    char* pid_directory;
    char* subsys_directory;
    char* plugin_directory;
    char* scripts_directory;
    uint32_t max_concurrent_jobs;
    MSGS* messages;
    utime_t SDConnectTimeout;   // no keyword sets it
    utime_t heartbeat_interval; // 0: no heartbeats
    utime_t ClientConnectTimeout;
    bool tls_authenticate;
    bool tls_enable;
    bool tls_require;
    bool tls_verify_peer;
    char* tls_ca_certfile;
    char* tls_ca_certdir;
    char* tls_certfile;
    char* tls_keyfile;
    char* tls_dhfile;
    alist* tls_allowed_cns;
    char* verid;
    TLS_Context* tls_ctx;
};

// One device.
struct DEVRES {
    RES hdr;
    char* media_type;
    char* device_name;      // archive device: folder, drive, file or bucket
    char* real_device_name; // drive name in a scan of the tape libraries
    char* cloud_node;
    char* cloud_keyid;
    char* cloud_keyinfo; // secret
    char* changer_name;  // the last three are completed from the Autochanger resource
    char* changer_command;
    char* alert_command;
    char* spool_directory;
    int32_t dev_type;   // DeviceType (device/device.h); 0: found out when the device is built
    int32_t label_type; // LabelType (volume/label.h)
    bool autoselect;
    bool read_only;
    uint32_t drive_index;
    uint32_t user_id;  // management user that owns it
    uint32_t cap_bits; // Capability bits
    utime_t max_changer_wait;
    utime_t max_rewind_wait;
    utime_t max_open_wait;
    uint32_t min_block_size;
    uint32_t max_block_size;
    uint32_t max_network_buffer_size;
    uint32_t max_concurrent_jobs;
    utime_t vol_poll_interval;
    uint64 max_volume_size;
    uint64 max_file_size;
    uint64 volume_capacity;
    uint64 max_spool_size;
    uint64 max_job_spool_size;
    uint64 max_part_size; // taken, and without effect
    char* mount_point;
    char* mount_command;
    char* unmount_command;
    char* write_part_command; // this and the next: taken, and without effect
    char* free_space_command;
    DEVICE* dev;              // the device, once it is built
    AUTOCHANGER* changer_res; // the library that it belongs to, or null
};

// A tape library.
struct AUTOCHANGER {
    RES hdr;
    alist* device; // of DEVRES, not owned: its drives
    char* changer_name;
    char* changer_command;
    brwlock_t changer_lock; // one changer program at a time; taken for writing only
};

// Reads the file in two passes. A mistake ends the process when `exit_code` is M_ERROR_TERM.
bool parse_sd_config(CONFIG* config, const char* configfile, int exit_code);

// Device type words and their DeviceType; ends with a null name.
struct s_dev_type {
    const char* name;
    int32_t type;
};
extern const s_dev_type dev_types[];

// Makes a zero-filled record a Device resource with the defaults of the configuration file: a disk or cloud device that is
// added at run time.
void init_disk_device_resource(DEVRES* device);

// Adds a complete Device resource behind the others, or takes one out, which stays allocated. With the resource lock held.
void add_disk_device_resource(DEVRES* device);
void del_disk_device_resource(DEVRES* device);

// Walk the resources in file order; `previous` null: the first. No lock is needed.
DEVRES* next_device(DEVRES* previous);
AUTOCHANGER* next_autochanger(AUTOCHANGER* previous);
DIRECTORRES* next_director(DIRECTORRES* previous);
STORAGERES* next_storage(STORAGERES* previous);
