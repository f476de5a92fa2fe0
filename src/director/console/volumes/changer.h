// What console commands say to a storage daemon about volumes: labels, and the slots and drives of an autochanger.
//
// All of it goes over the control record's storage connection to its write storage: call use_storage first, and
// close_sd_bsock when the command ends. Lines that the director doesn't read itself are passed on to the console.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "director/console/console.h"

// Makes the storage the one that the session's commands write to.
void use_storage(UAContext* ua, STORE* store);

// The storage's first device, as one word of a command line.
std::string device_word(const STORE* store);

// --- Labels (label.cc) ----------------------------------------------------------------------------------------------

// The line that ends a successful labelling. False: it is another line.
struct LabelReply {
    uint64 VolBytes;
    uint64 TapeSize; // 0: no tape
    bool is_dvd;
};
bool scan_label_reply(const char* line, LabelReply* reply);

// Has the storage daemon write a label. While a device is busy the storage's next one does it. `omr` is the volume that it
// replaces, or null. Each line of the daemon goes to `show`. False: no label was written.
struct LabelOrder {
    const MEDIA_DBR* mr;
    const MEDIA_DBR* omr;
    const POOL_DBR* pr;
    int drive;
    bool force = false; // also over what is there; not for a relabel
};
bool write_label(UAContext* ua, const LabelOrder& order, LabelReply* reply,
                 const std::function<void(const char* line)>& show);

// Writes the label and brings the catalog up to date. `mr` describes the new volume; `omr` is the one that it replaces
// (only with `relabel`). `media_record_exists`: the catalog has a row for the new name. False: the console was told
// why.
bool send_label_request(UAContext* ua, MEDIA_DBR* mr, MEDIA_DBR* omr, POOL_DBR* pr, bool relabel,
                        bool media_record_exists, int drive);

// --- Autochangers (changer.cc) --------------------------------------------------------------------------------------

// Which slots the console's "slots" or "slot" argument names: entry n of `slot_list`, which has num_slots + 1 entries,
// becomes 1 for slot n. Without the argument all slots are meant. False: the argument is no list of slots.
bool get_user_slot_list(UAContext* ua, char* slot_list, int num_slots);

// A numbered message of the daemon ("3306 ..."), which stands between the lines of a list.
bool is_daemon_message(const char* line);

int get_num_slots_from_SD(UAContext* ua);
int get_num_drives_from_SD(UAContext* ua);

struct s_vol_list {
    int Slot;
    std::string VolName; // the barcode; may be empty
};

// What lies in the slots, in their order. `scan`: also slots without a readable barcode. Empty when nothing was found,
// and when the list didn't arrive whole.
std::vector<s_vol_list> get_vol_list_from_SD(UAContext* ua, bool scan);

// --- Slots and the catalog (slots.cc) -------------------------------------------------------------------------------

void update_slots(UAContext* ua); // the catalog takes over what lies where
void status_slots(UAContext* ua, STORE* store);
void status_content(UAContext* ua, STORE* store); // the same for programs
void content_send_info(UAContext* ua, char type, int Slot, const char* vol_name);
