// An autochanger's slots beside the catalog: the catalog follows what lies in them ("update slots"), and what both say
// is shown ("status slots").
#include "director/console/volumes/changer.h"
#include "director/job/daemon_links.h"
#include "lib/core/system.h"
#include "lib/text/numbers.h"
#include "lib/text/scan.h"

#include <cstring>
#include <map>

namespace {

// What the commands here have in common: the slots that the console means, and what the changer says lies in them.
struct Slots {
    int num_slots = 0;
    // Has num_slots + 1 entries, so a slot number is its own index and entry 0 stands for no slot.
    // The values are the numbers 0 and 1, not digits.
    std::string selected; // entry n is 1: slot n is still to be handled
    std::vector<s_vol_list> list;

    // Doesn't check the range. Callers pass entries of the changer's list through is_meant first,
    // or count from 1 to num_slots.
    bool is_selected(int slot) const { return selected[static_cast<size_t>(slot)] != 0; }
    void done(int slot) { selected[static_cast<size_t>(slot)] = 0; }
};

// False: there is nothing to do, and the console was told why unless its slots were no list of slots.
bool read_slots(UAContext* ua, bool scan, const char* nothing_found, Slots* slots) {
    // The number of slots comes first because it sets the size of the selection and the limit for
    // what the operator may name.
    slots->num_slots = get_num_slots_from_SD(ua);
    if (slots->num_slots <= 0) {
        ua->warning_msg("No slots in changer to scan.\n");
        return false;
    }
    // One entry more than there are slots: with 8 slots the entries run from 0 to 8, and slot 8 is
    // still inside.
    slots->selected.assign(static_cast<size_t>(slots->num_slots) + 1, 0);
    if (!get_user_slot_list(ua, slots->selected.data(), slots->num_slots)) return false;
    slots->list = get_vol_list_from_SD(ua, scan);
    // An empty list ends the command instead of counting as an empty changer. Otherwise
    // update_slots would take every selected slot for empty and clear its place in the catalog.
    if (slots->list.empty()) {
        ua->warning_msg(runtime_format(nothing_found));
        return false;
    }
    return true;
}

// False: the entry isn't meant.
bool is_meant(UAContext* ua, const Slots& slots, const s_vol_list& entry) {
    // Must come before is_selected: a slot above the maximum would be an index beyond the end of
    // the selection.
    if (entry.Slot > slots.num_slots) {
        ua->warning_msg("Slot %d greater than max %d ignored.\n", entry.Slot, slots.num_slots);
        return false;
    }
    return slots.is_selected(entry.Slot);
}

// --- update slots ---------------------------------------------------------------------------------------------------

// The name on the label of the volume in the slot; empty when none can be read.
std::string read_label(UAContext* ua, int slot, int drive) {
    char name[MAX_NAME_LENGTH] = "";
    BSOCK* sd = open_sd_bsock(ua);
    if (!sd) {
        ua->error_msg("Could not open SD socket.\n");
        return name;
    }
    sd->fsend("readlabel %s Slot=%d drive=%d\n", device_word(ua->jcr->wstore).c_str(), slot, drive);
    // Every line goes to the console, whether or not it holds the label. Reading stops at the
    // first one that gives both name and slot, or when bget_msg returns a negative value.
    while (bget_msg(sd) >= 0) {
        ua->send_msg("%s", sd->msg);
        int32_t its_slot;
        if (bsscanf(sd->msg, "3001 Volume=%127s Slot=%d", name, &its_slot) == 2) break;
        *name = 0;
    }
    close_sd_bsock(ua);
    return name;
}

// A record that stands for whatever lies in the slot: every other volume loses that place.
MEDIA_DBR volume_in_slot(UAContext* ua, int slot, const char* name) {
    MEDIA_DBR mr;
    bstrncpy(mr.VolumeName, name);
    // Slot, changer flag and storage together describe the place. The storage is the session's
    // current one, so use_storage must have been called before.
    mr.Slot = slot;
    mr.InChanger = 1;
    set_storageid_in_mr(ua->jcr->wstore, &mr);
    return mr;
}

// Frees the place first, then looks up the named volume and puts it there. An empty or unknown
// name therefore still leaves the slot with no wrong volume in the catalog. A negative value of
// enabled means that the flag stays as it is.
void update_slot(UAContext* ua, int slot, const char* name, int enabled) {
    // Declared before the lock and so destroyed after it: held outlives the catalog lock on every
    // return.
    HeldOutput held(ua);
    CatalogLock lock(ua->db);
    MEDIA_DBR place = volume_in_slot(ua, slot, name);
    db_make_inchanger_unique(ua->jcr, ua->db, &place);
    if (!*name) {
        ua->info_msg("No VolName for Slot=%d InChanger set to zero.\n", slot);
        return;
    }
    MEDIA_DBR mr;
    bstrncpy(mr.VolumeName, name);
    // Read after the place was freed and under the same lock, so the comparison below sees the
    // record as it now stands.
    if (!db_get_media_record(ua->jcr, ua->db, &mr)) {
        ua->warning_msg("Volume \"%s\" not found in catalog. Slot=%d InChanger set to zero.\n", name, slot);
        return;
    }
    // All parts of the place must agree, and the Enabled flag too if one was given. The same slot
    // number in another storage is a different place and leads to an update.
    if (mr.Slot == slot && mr.InChanger && mr.StorageId == place.StorageId && (enabled < 0 || enabled == mr.Enabled)) {
        ua->info_msg("Catalog record for Volume \"%s\" is up to date.\n", mr.VolumeName);
        return;
    }
    mr.Slot = slot;
    mr.InChanger = 1;
    if (enabled >= 0) mr.Enabled = enabled;
    mr.StorageId = place.StorageId;
    if (db_update_media_record(ua->jcr, ua->db, &mr)) {
        ua->info_msg("Catalog record for Volume \"%s\" updated to reference slot %d.\n", mr.VolumeName, mr.Slot);
    } else {
        ua->error_msg("%s", db_strerror(ua->db));
    }
}

} // namespace

// Reads the changer completely before the catalog is touched, so a changer that gives no list
// changes nothing. Then it handles the listed slots and finally the selected ones that weren't
// listed.
void update_slots(UAContext* ua) {
    if (!open_client_db(ua)) return;
    STORE* store = get_storage_resource(ua, true);
    if (!store) return;
    // Has to precede the work on the slots: read_label and volume_in_slot take the storage from
    // the job record, not from an argument.
    use_storage(ua, store);
    int drive = get_storage_drive(ua, store);
    bool scan = find_arg(ua, "scan") > 0;
    // Stays -1 without an Enabled argument, which update_slot understands as "don't change it". A
    // value that get_enabled refuses ends the command.
    int enabled = -1;
    int given = find_arg_with_value(ua, "Enabled");
    if (given > 0) {
        enabled = get_enabled(ua, ua->argv[given]);
        if (enabled < 0) return;
    }
    Slots slots;
    if (!read_slots(ua, scan, "No Volumes found to label, or no barcodes.\n", &slots)) return;

    // Records with StorageId 0 belong to no storage, so they can't be found by the place in one.
    // Their flag is cleared here for all of them at once.
    if (!db_sql_query(ua->db, "UPDATE Media SET InChanger=0 WHERE StorageId=0")) {
        ua->error_msg("%s", db_strerror(ua->db));
        return;
    }
    for (const s_vol_list& entry : slots.list) {
        if (!is_meant(ua, slots, entry)) continue;
        // Marks the slot as handled whatever comes of it. A second entry for the same slot is then
        // skipped, and the last loop leaves it alone.
        slots.done(entry.Slot);
        // With scan the name is read from the label in the drive, otherwise it is the one that the
        // changer listed. A label that can't be read gives an empty name, and the slot's place is
        // cleared.
        std::string name = scan ? read_label(ua, entry.Slot, drive) : entry.VolName;
        update_slot(ua, entry.Slot, name.c_str(), enabled);
    }

    // What the changer didn't list is empty.
    for (int slot = 1; slot <= slots.num_slots; slot++) {
        if (!slots.is_selected(slot)) continue;
        // No volume has an empty name, so none is spared: whichever record claims this slot loses
        // it.
        MEDIA_DBR place = volume_in_slot(ua, slot, "");
        db_make_inchanger_unique(ua->jcr, ua->db, &place);
    }
}

// --- status slots ---------------------------------------------------------------------------------------------------

namespace {

void show_row(UAContext* ua, int slot, char flag, const char* name, const char* status, const char* type,
              const char* pool) {
    ua->send_msg(" %4i%c| %16s | %9s | %20s | %18s |\n", slot, flag, name, status, type, pool);
}

// The limit itself isn't included. Each slot passed is marked as done, so repeated calls with
// growing limits print a blank row only once.
void show_empty_slots(UAContext* ua, Slots* slots, int below) {
    for (int slot = 1; slot < below; slot++) {
        if (slots->is_selected(slot)) show_row(ua, slot, ' ', "", "", "", "");
        slots->done(slot);
    }
}

void name_pool(UAContext* ua, DBId_t PoolId, POOL_DBR* pr) {
    pr->PoolId = PoolId;
    // A missing pool record doesn't spoil the row; its name is shown as a question mark.
    if (!db_get_pool_record(ua->jcr, ua->db, pr)) bstrncpy(pr->Name, "?");
}

void show_entry(UAContext* ua, const s_vol_list& entry) {
    MEDIA_DBR mr;
    POOL_DBR pr;
    bstrncpy(mr.VolumeName, entry.VolName.c_str());
    // An empty name never reaches the catalog. Both an unnamed and an unknown volume get an
    // asterisk and question marks.
    if (entry.VolName.empty() || !db_get_media_record(ua->jcr, ua->db, &mr)) {
        show_row(ua, entry.Slot, '*', entry.VolName.c_str(), "?", "?", "?");
        return;
    }
    name_pool(ua, mr.PoolId, &pr);
    // The asterisk also marks a known volume for which the catalog has another slot. With the
    // volume in slot 4 and Slot 7 in its record, the row reads "4*".
    show_row(ua, entry.Slot, mr.Slot == entry.Slot ? ' ' : '*', mr.VolumeName, mr.VolStatus, mr.MediaType, pr.Name);
}

} // namespace

void status_slots(UAContext* ua, STORE* store) {
    if (ua->api) {
        status_content(ua, store);
        return;
    }
    if (!open_client_db(ua)) return;
    use_storage(ua, store);
    get_storage_drive(ua, store);
    Slots slots;
    if (!read_slots(ua, true, "No Volumes found, or no barcodes.\n", &slots)) return;

    ua->send_msg(" Slot |   Volume Name    |   Status  |     Media Type       |      Pool          |\n");
    ua->send_msg("------+------------------+-----------+----------------------+--------------------|\n");
    for (const s_vol_list& entry : slots.list) {
        if (!is_meant(ua, slots, entry)) continue;
        slots.done(entry.Slot);
        // Fills the gap before this entry. With slots 1 to 6 selected and named volumes in 2 and
        // 5, slot 1 comes before the 2, slots 3 and 4 before the 5, and 6 after the loop.
        if (!entry.VolName.empty()) show_empty_slots(ua, &slots, entry.Slot);
        show_entry(ua, entry);
    }
    // The limit is exclusive, so it takes num_slots + 1 to include the last slot.
    show_empty_slots(ua, &slots, slots.num_slots + 1);
}

void content_send_info(UAContext* ua, char type, int Slot, const char* vol_name) {
    if (!is_volume_name_legal(nullptr, vol_name)) {
        // All three forms of the line have ten fields between nine bars, so a reader can split
        // them alike. Here the eight after the slot are empty.
        ua->send_msg("%c|%i||||||||\n", type, Slot);
        return;
    }
    MEDIA_DBR mr;
    bstrncpy(mr.VolumeName, vol_name);
    if (!db_get_media_record(ua->jcr, ua->db, &mr)) {
        ua->send_msg("%c|%i|%i|%s|%s|%s|%s|%s|%s|%s\n", type, Slot, 0, vol_name, "?", "?", "?", "?", "0", "0");
        return;
    }
    POOL_DBR pr;
    name_pool(ua, mr.PoolId, &pr);
    // Each number needs a buffer of its own: all the texts are used in the same call, and a shared
    // buffer would show the last one everywhere.
    char bytes[EDIT_BUFFER_SIZE], written[EDIT_BUFFER_SIZE], expires[EDIT_BUFFER_SIZE];
    ua->send_msg("%c|%i|%i|%s|%s|%s|%s|%s|%s|%s\n", type, Slot, mr.Slot, mr.VolumeName, edit_uint64(mr.VolBytes, bytes),
                 mr.VolStatus, mr.MediaType, pr.Name, edit_int64(mr.LastWritten, written),
                 edit_int64(mr.LastWritten + static_cast<int64>(mr.VolRetention), expires));
}

void status_content(UAContext* ua, STORE* store) {
    use_storage(ua, store);
    if (!open_client_db(ua)) return;
    BSOCK* sd = open_sd_bsock(ua);
    if (!sd) return;
    sd->fsend("autochanger listall %s \n", device_word(store).c_str());
    // Filled by the drive lines and used by the lines of empty slots, so it helps only for drives
    // listed before their slots.
    std::map<int, std::string> in_drives; // by the slot that a drive's volume came from
    while (bget_msg(sd) >= 0) {
        strip_trailing_junk(sd->msg);
        int32_t drive, slot;
        char type;
        char name[MAX_NAME_LENGTH] = "";
        if (is_daemon_message(sd->msg)) {
            ua->send_msg("%s\n", sd->msg);
        } else if (bsscanf(sd->msg, "D:%d:F:%d:%127s", &drive, &slot, name) == 3) {
            ua->send_msg("D|%d|%d|%s\n", drive, slot, name);
            if (*name) in_drives[slot] = name;
        } else if (bsscanf(sd->msg, "D:%d:E", &drive) == 1) {
            ua->send_msg("D|%d||\n", drive);
        } else if (bsscanf(sd->msg, "%c:%d:F:%127s", &type, &slot, name) == 3) {
            content_send_info(ua, type, slot, name);
        } else if (bsscanf(sd->msg, "%c:%d:E", &type, &slot) == 2) {
            // An empty slot whose volume sits in a drive is shown with that volume. If drive 0
            // holds Vol1 from slot 3, the line for slot 3 carries Vol1. Taking the entry out means
            // it is used once; loaded keeps the name alive during the call.
            auto loaded = in_drives.extract(slot);
            content_send_info(ua, type, slot, loaded ? loaded.mapped().c_str() : "");
        }
    }
    close_sd_bsock(ua);
}
