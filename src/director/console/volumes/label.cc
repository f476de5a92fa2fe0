// The commands that write labels: label, relabel, and label with barcodes, which labels what an autochanger holds. And
// the rule for the names of volumes.
#include "applog/clog.h"
#include "config/res.h"
#include "director/console/commands.h"
#include "director/console/purge/purge.h"
#include "director/console/volumes/changer.h"
#include "director/job/daemon_links.h"
#include "lib/core/system.h"
#include "lib/job/jobtext.h"
#include "lib/text/numbers.h"
#include "lib/text/scan.h"

#include <algorithm>
#include <cstring>
#include <ctime>

// Labels volumes through the storage daemon and keeps the catalog in step. do_label serves both
// commands: it settles storage, old volume, new name, slot and pool in that order, then
// send_label_request has write_label talk to the daemon and writes to the catalog only once the
// daemon has confirmed. With barcodes the names come from the changer's list, and label_entry
// decides slot by slot. The chosen storage travels in jcr->wstore, and the daemon connection stays
// open across steps until the command functions close it.
bool is_volume_name_legal(UAContext* ua, const char* name) {
    for (const char* p = name; *p; p++) {
        char c = *p;
        // The loop ends before the terminator, which strchr would otherwise find in the set and
        // accept. A blank is refused, for example.
        if ((c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || strchr(":.-_", c)) continue;
        if (ua) ua->error_msg("Illegal character \"%c\" in a volume name.\n", c);
        return false;
    }
    // The longest name that passes has MAX_NAME_LENGTH - 1 characters, which leaves room for the
    // terminator in a buffer of that size.
    if (strlen(name) >= MAX_NAME_LENGTH) {
        if (ua) ua->error_msg("Volume name too long.\n");
        return false;
    }
    if (!*name) {
        if (ua) ua->error_msg("Volume name must be at least one character long.\n");
        return false;
    }
    return true;
}

// --- The storage daemon's part --------------------------------------------------------------------------------------

bool scan_label_reply(const char* line, LabelReply* reply) {
    int32_t dvd = 0;
    *reply = {};
    // A reply with TapeSize doesn't fit the first format, where DVD= follows VolBytes directly, so
    // the second one is tried. When the first one fits, TapeSize keeps the 0 from the reset.
    if (bsscanf(line, "3000 OK label. VolBytes=%llu DVD=%d ", &reply->VolBytes, &dvd) != 2 &&
        bsscanf(line, "3000 OK label. VolBytes=%llu TapeSize=%llu DVD=%d ", &reply->VolBytes, &reply->TapeSize, &dvd) !=
            3) {
        return false;
    }
    reply->is_dvd = dvd != 0;
    return true;
}

namespace {

// Turns a name into one field of a command line. It returns a copy, since bash_spaces works in
// place and the records must keep their names.
std::string word(const char* name) {
    std::string text = name;
    bash_spaces(text.data());
    return text;
}

bool label_in_device(BSOCK* sd, const char* device_name, const LabelOrder& order, LabelReply* reply,
                     const std::function<void(const char* line)>& show, bool* is_busy) {
    const MEDIA_DBR* mr = order.mr;
    std::string device = word(device_name);
    std::string name = word(mr->VolumeName);
    std::string pool = word(order.pr->Name);
    std::string type = word(mr->MediaType);
    // The presence of an old volume selects the command. `force` goes out only with a plain label.
    if (order.omr) {
        sd->fsend("relabel %s OldName=%s NewName=%s PoolName=%s MediaType=%s Slot=%d drive=%d", device.c_str(),
                  word(order.omr->VolumeName).c_str(), name.c_str(), pool.c_str(), type.c_str(), mr->Slot, order.drive);
    } else {
        sd->fsend("label %s VolumeName=%s PoolName=%s MediaType=%s Slot=%d drive=%d%s", device.c_str(), name.c_str(),
                  pool.c_str(), type.c_str(), mr->Slot, order.drive, order.force ? " force=1" : "");
    }
    LOGMSG(AL_DEBUG, "%s", sd->msg);
    bool labelled = false;
    // Reads on after the success line until the daemon has finished, so that its remaining lines
    // reach `show` and don't turn up as the answer to the next command on this connection.
    while (bget_msg(sd) >= 0) {
        show(sd->msg);
        *is_busy |= strncmp(sd->msg, "393", 3) == 0;
        // Scanned into a local, because scan_label_reply resets its target even when the line
        // doesn't match: a later line would wipe the result that the caller is waiting for.
        LabelReply line;
        if (scan_label_reply(sd->msg, &line)) {
            *reply = line;
            labelled = true;
        }
    }
    return labelled;
}

} // namespace

// Goes through the storage's devices in order and ends at the first success, or at the first
// failure without a busy message. With devices A and B, a "393" line from A leads on to B; another
// error from A ends the attempt. The connection stays open for the caller on either result.
bool write_label(UAContext* ua, const LabelOrder& order, LabelReply* reply,
                 const std::function<void(const char* line)>& show) {
    BSOCK* sd = open_sd_bsock(ua);
    if (!sd) return false;
    for (const char* device : items_of<const char>(ua->jcr->wstore->device)) {
        bool is_busy = false;
        if (label_in_device(sd, device, order, reply, show, &is_busy)) return true;
        // A label that overwrites what is there goes to no other drive than the one that was meant.
        if (!is_busy || order.force) break;
    }
    return false;
}

bool send_label_request(UAContext* ua, MEDIA_DBR* mr, MEDIA_DBR* omr, POOL_DBR* pr, bool relabel,
                        bool media_record_exists, int drive) {
    LabelReply reply;
    // Opened ahead of write_label, which asks for the connection again, so that the "Sending" line
    // appears only when there is a daemon to send to.
    bool connected = open_sd_bsock(ua);
    if (connected && relabel) {
        ua->send_msg("Sending relabel command from \"%s\" to \"%s\" ...\n", omr->VolumeName, mr->VolumeName);
    } else if (connected) {
        ua->send_msg("Sending label command for Volume \"%s\" Slot %d ...\n", mr->VolumeName, mr->Slot);
    }
    // The old volume is passed on for a relabel only. do_label hands over its `omr` for a plain
    // label too, and write_label would take that for a relabel.
    LabelOrder order = {mr, relabel ? omr : nullptr, pr, drive};
    if (!connected || !write_label(ua, order, &reply, [&](const char* line) { ua->send_msg("%s", line); })) {
        ua->error_msg("Label command failed for Volume %s.\n", mr->VolumeName);
        return false;
    }
    mr->LabelDate = time(nullptr);
    mr->set_label_date = true;
    if (reply.is_dvd) mr->VolParts = 1;
    // Only a new row takes its settings from the pool; one that exists keeps its own. This comes
    // before the values below, which describe the label just written.
    if (!media_record_exists) set_pool_dbr_defaults_in_media_dbr(mr, pr);
    // A size other than 0 is what marks the volume as labelled: choose_new_name and label_entry
    // test for it.
    mr->VolBytes = reply.VolBytes;
    mr->InChanger = mr->Slot > 0;
    set_storageid_in_mr(ua->jcr->wstore, mr);
    // An existing row is already counted in its pool, so this branch leaves the number of volumes
    // alone.
    if (media_record_exists) {
        if (db_update_media_record(ua->jcr, ua->db, mr)) return true;
        ua->error_msg("%s", db_strerror(ua->db));
        return false;
    }

    mr->Enabled = 1;
    if (!db_create_media_record(ua->jcr, ua->db, mr)) {
        ua->error_msg("%s", db_strerror(ua->db));
        return false;
    }
    ua->info_msg("Catalog record for Volume \"%s\", Slot %d  successfully created.\n", mr->VolumeName, mr->Slot);
    pr->NumVols++;
    // The label and the row exist by now, so a failure here is reported without turning the result
    // into false.
    if (!db_update_pool_record(ua->jcr, ua->db, pr)) ua->error_msg("%s", db_strerror(ua->db));
    return true;
}

// --- label and relabel ----------------------------------------------------------------------------------------------

namespace {

// Chooses the storage to write to, and its drive.
bool choose_storage(UAContext* ua, int* drive) {
    STORE* store = get_storage_resource(ua, true);
    if (!store) return false;
    // From here on the steps read the storage from jcr->wstore, so nothing may open the daemon
    // connection before this.
    use_storage(ua, store);
    *drive = get_storage_drive(ua, store);
    return true;
}

// Whether nothing is lost with the volume as it is now. False after a message.
bool may_be_overwritten(UAContext* ua, MEDIA_DBR* omr) {
    // Reads the row afresh into `omr`, so the tests below see the present status even when the
    // caller has looked the volume up earlier.
    if (!db_get_media_record(ua->jcr, ua->db, omr)) {
        ua->error_msg("%s", db_strerror(ua->db));
        return false;
    }
    // A volume with status "Append" or "Full" stops here. For the two statuses that pass,
    // is_volume_free has the last word.
    if (strcmp(omr->VolStatus, "Purged") != 0 && strcmp(omr->VolStatus, "Recycle") != 0) {
        ua->error_msg("Volume \"%s\" has VolStatus %s. It must be Purged or Recycled before relabeling.\n",
                      omr->VolumeName, omr->VolStatus);
        return false;
    }
    return is_volume_free(ua, omr);
}

// The volume that a relabel overwrites. A name that the catalog doesn't know ends the command: a choice of another
// volume would take "volume", the new name, for the old one.
bool choose_old_volume(UAContext* ua, MEDIA_DBR* omr) {
    int given = find_arg_with_value(ua, "oldvolume");
    if (given > 0) {
        if (!is_name_valid(ua->argv[given], &ua->errmsg)) {
            ua->error_msg("%s", ua->errmsg);
            return false;
        }
        bstrncpy(omr->VolumeName, ua->argv[given]);
        if (!db_get_media_record(ua->jcr, ua->db, omr)) {
            ua->error_msg("%s", db_strerror(ua->db));
            return false;
        }
    } else if (!select_media_dbr(ua, omr)) {
        return false;
    }

    // A limited console reaches volumes only through its pools.
    if (ua->console_res) {
        POOL_DBR pool;
        pool.PoolId = omr->PoolId;
        // A pool that can't be read is refused like one that the console may not use, so a catalog
        // error doesn't open the way to the volume.
        if (!db_get_pool_record(ua->jcr, ua->db, &pool) || !acl_access_ok(ua, POOL_ACL, pool.Name)) {
            ua->error_msg("No access to Pool \"%s\"\n", pool.Name);
            return false;
        }
    }
    return may_be_overwritten(ua, omr);
}

// Asks until the name is legal and no labelled volume has it. `mr` is then the catalog's record, if there is one.
bool choose_new_name(UAContext* ua, MEDIA_DBR* mr, bool* media_record_exists) {
    int given = find_arg_with_value(ua, "volume");
    const char* name = given > 0 ? ua->argv[given] : nullptr;
    // The name from the command line gets one try. The loop's step clears it, so each `continue`
    // and each name already taken leads to the prompt instead of testing the same argument for
    // ever.
    for (;; name = nullptr) {
        if (!name) {
            if (!get_cmd(ua, "Enter new Volume name: ")) return false;
            name = ua->cmd;
        }
        if (!is_volume_name_legal(ua, name)) continue;
        *mr = {};
        bstrncpy(mr->VolumeName, name);
        *media_record_exists = db_get_media_record(ua->jcr, ua->db, mr);
        // A row with 0 bytes stands for a volume that was never labelled, and its name may be
        // used. The row stays in `mr`, and the flag makes send_label_request update it instead of
        // creating a second one.
        if (!*media_record_exists || mr->VolBytes == 0) return true;
        ua->error_msg("Media record for new Volume \"%s\" already exists.\n", mr->VolumeName);
    }
}

bool choose_slot(UAContext* ua, MEDIA_DBR* mr) {
    int given = find_arg_with_value(ua, "slot");
    if (given > 0) {
        // Out-of-range input is pulled to the nearest end: "slot=-2" becomes 0, which means no
        // slot. Without the argument and without an autochanger the record's own value stays.
        mr->Slot = static_cast<int32_t>(std::clamp<int64>(str_to_int64(ua->argv[given]), 0, INT32_MAX));
    } else if (ua->jcr->wstore->autochanger) {
        if (!get_pint(ua, "Enter slot (0 or Enter for none): ")) return false;
        mr->Slot = static_cast<int32_t>(std::clamp<int64>(ua->int64_value, 0, INT32_MAX));
    }
    mr->InChanger = mr->Slot > 0;
    return true;
}

// Called only after send_label_request has succeeded, so a relabel that fails leaves the old row
// in place.
void delete_old_volume(UAContext* ua, MEDIA_DBR* omr, const MEDIA_DBR& mr, POOL_DBR* pr) {
    if (omr->MediaId == mr.MediaId) return; // it has kept its name, and so its record
    if (!db_delete_media_record(ua->jcr, ua->db, omr)) {
        ua->error_msg("Delete of Volume \"%s\" failed. ERR=%s", omr->VolumeName, db_strerror(ua->db));
        return;
    }
    ua->info_msg("Old volume \"%s\" deleted from catalog.\n", omr->VolumeName);

    // It may have left another pool than the new volume has entered. Both operations count anew.
    POOL_DBR old_pool;
    old_pool.PoolId = omr->PoolId;
    // `pr` is the pool chosen for the new volume. If the old one was in pool 2 and `pr` is pool 5,
    // pool 2 has lost a volume and is counted through `old_pool`; if both are the same, `pr`
    // itself is written again.
    bool counted = omr->PoolId == pr->PoolId ? db_update_pool_record(ua->jcr, ua->db, pr)
                                             : db_get_pool_numvols(ua->jcr, ua->db, &old_pool);
    if (!counted) ua->error_msg("%s", db_strerror(ua->db));
}

// True when the new volume is ready in its drive.
bool mount_labelled(UAContext* ua, int drive) {
    const STORE* store = ua->jcr->wstore;
    BSOCK* sd = open_sd_bsock(ua);
    if (!sd) return false;
    ua->info_msg("Requesting to mount %s ...\n", static_cast<const char*>(store->device->get(0)));
    sd->fsend("mount %s drive=%d", device_word(store).c_str(), drive);
    bool mounted = false;
    while (bget_msg(sd) >= 0) {
        ua->send_msg("%s", sd->msg);
        // Five characters with the blank, so a longer number that begins with the same digits
        // doesn't match. The |= keeps a hit through the lines that follow it.
        for (const char* done : {"3001 ", "3002 ", "3906 "}) mounted |= strncmp(sd->msg, done, 5) == 0;
    }
    return mounted;
}

// --- Volumes with barcodes ------------------------------------------------------------------------------------------

// Cleaning tapes are told by their barcode.
bool is_cleaning_tape(UAContext* ua, const MEDIA_DBR& mr, const POOL_DBR& pr) {
    POOL* pool = reinterpret_cast<POOL*>(GetResWithName(R_POOL, pr.Name));
    // Without the resource there is no prefix to compare with, and the volume is treated as an
    // ordinary one after the message.
    if (!pool) {
        ua->error_msg("Pool \"%s\" resource not found for volume \"%s\"!\n", pr.Name, mr.VolumeName);
        return false;
    }
    // An empty prefix has to count as none: strncmp over 0 characters would make every volume a
    // cleaning tape. With the prefix "CLN", "CLN001" is one.
    return pool->cleaningprefix && *pool->cleaningprefix &&
           strncmp(mr.VolumeName, pool->cleaningprefix, strlen(pool->cleaningprefix)) == 0;
}

// Enters a cleaning tape in the catalog; no label is written. False: the pool is full.
bool record_cleaning_tape(UAContext* ua, MEDIA_DBR* mr, POOL_DBR* pr, bool media_record_exists) {
    if (!media_record_exists) {
        // MaxVols 0 means no limit. With MaxVols 10 and NumVols 10 the tape is refused; a tape
        // that already has a row adds nothing to the count and skips the test.
        if (pr->MaxVols > 0 && pr->NumVols >= pr->MaxVols) {
            ua->error_msg("Maximum pool Volumes=%d reached.\n", pr->MaxVols);
            return false;
        }
        set_pool_dbr_defaults_in_media_dbr(mr, pr);
    }
    // Has to follow the pool's defaults, which set the status to "Append".
    bstrncpy(mr->VolStatus, "Cleaning");
    mr->MediaType[0] = 0;
    set_storageid_in_mr(ua->jcr->wstore, mr);
    if (media_record_exists) {
        mr->VolBytes = 1; // anything but "never labelled"
        if (!db_update_media_record(ua->jcr, ua->db, mr)) ua->error_msg("%s", db_strerror(ua->db));
    } else if (db_create_media_record(ua->jcr, ua->db, mr)) {
        ua->send_msg("Catalog record for cleaning tape \"%s\" successfully created.\n", mr->VolumeName);
        pr->NumVols++;
        if (!db_update_pool_record(ua->jcr, ua->db, pr)) ua->error_msg("%s", db_strerror(ua->db));
    } else {
        ua->error_msg("Catalog error on cleaning tape: %s", db_strerror(ua->db));
    }
    // Catalog errors are only reported, so one bad record doesn't end the run for the other slots.
    return true;
}

// False ends the run.
bool label_entry(UAContext* ua, const s_vol_list& entry, POOL_DBR* pr, int drive) {
    STORE* store = ua->jcr->wstore;
    MEDIA_DBR mr;
    bstrncpy(mr.VolumeName, entry.VolName.c_str());
    bool exists = db_get_media_record(ua->jcr, ua->db, &mr);
    // A labelled volume is not written again. Only its place is brought up to date: slot, changer
    // flag and storage, set after the lookup so that the row read from the catalog doesn't replace
    // them.
    if (exists && mr.VolBytes != 0) {
        ua->warning_msg("Media record for Slot %d Volume \"%s\" already exists.\n", entry.Slot, mr.VolumeName);
        mr.Slot = entry.Slot;
        mr.InChanger = mr.Slot > 0;
        set_storageid_in_mr(store, &mr);
        if (!db_update_media_record(ua->jcr, ua->db, &mr)) {
            ua->error_msg("Error setting InChanger: ERR=%s", db_strerror(ua->db));
        }
        return true;
    }
    // Decided before any label request, since nothing may be written to a cleaning tape.
    if (is_cleaning_tape(ua, mr, *pr)) return record_cleaning_tape(ua, &mr, pr, exists);
    bstrncpy(mr.MediaType, store->mediatype);
    mr.Slot = entry.Slot;
    // The result is ignored on purpose of the loop: the console has been told of a failure, and
    // the next slot gets its turn. `pr` is shared by the whole run, so its NumVols grows with each
    // new volume.
    send_label_request(ua, &mr, nullptr, pr, false, exists, drive);
    return true;
}

void label_from_barcodes(UAContext* ua, int drive) {
    int num_slots = get_num_slots_from_SD(ua);
    if (num_slots <= 0) {
        ua->warning_msg("No slots in changer to scan.\n");
        return;
    }
    // Indexed by slot number, hence one entry more than there are slots; entry 0 stays unused.
    std::string selected(static_cast<size_t>(num_slots) + 1, 0);
    if (!get_user_slot_list(ua, selected.data(), num_slots)) return;
    std::vector<s_vol_list> list = get_vol_list_from_SD(ua, false);
    if (list.empty()) {
        ua->warning_msg("No Volumes found to label, or no barcodes.\n");
        return;
    }
    // The range test stands before the look into the map, which ends at num_slots. With 10 slots,
    // an entry for slot 12 is dropped with a warning and never used as an index.
    std::erase_if(list, [&](const s_vol_list& entry) {
        bool outside = entry.Slot > num_slots;
        if (outside) ua->warning_msg("Slot %d greater than max %d ignored.\n", entry.Slot, num_slots);
        return outside || !selected[static_cast<size_t>(entry.Slot)];
    });

    ua->send_msg("The following Volumes will be labeled:\nSlot  Volume\n==============\n");
    for (const s_vol_list& entry : list) ua->send_msg("%4d  %s\n", entry.Slot, entry.VolName.c_str());
    if (!get_yesno(ua, "Do you want to label these Volumes? (yes|no): ") || !ua->pint32_value) return;
    POOL_DBR pr;
    if (!select_pool_dbr(ua, &pr, "pool")) return;
    for (const s_vol_list& entry : list) {
        if (!label_entry(ua, entry, &pr, drive)) return;
    }
}

void do_label(UAContext* ua, bool relabel) {
    MEDIA_DBR omr, mr;
    POOL_DBR pr;
    int drive;
    bool media_record_exists;
    if (!open_client_db(ua)) return;
    if (!choose_storage(ua, &drive)) return;
    // Only a plain label looks at the barcode arguments. That path asks for its pool later, once
    // the list has been confirmed.
    if (!relabel && (find_arg(ua, "barcode") > 0 || find_arg(ua, "barcodes") > 0)) {
        label_from_barcodes(ua, drive);
        return;
    }
    if (relabel && !choose_old_volume(ua, &omr)) return;
    if (!choose_new_name(ua, &mr, &media_record_exists) || !choose_slot(ua, &mr)) return;
    // Storage and media type are set after choose_new_name, which resets the whole record in each
    // round and may fill it from the catalog.
    set_storageid_in_mr(ua->jcr->wstore, &mr);
    bstrncpy(mr.MediaType, ua->jcr->wstore->mediatype);
    if (!select_pool_dbr(ua, &pr, "pool")) return;
    // A job may have taken it since the first question, or while the storage daemon didn't answer.
    if (relabel && (!open_sd_bsock(ua) || !may_be_overwritten(ua, &omr))) return;

    bool mounted = false;
    if (send_label_request(ua, &mr, &omr, &pr, relabel, media_record_exists, drive)) {
        if (relabel) delete_old_volume(ua, &omr, mr, &pr);
        // The mount is tried only after a successful label and with automount on. In the other
        // cases, a failed label included, the reminder below appears.
        mounted = ua->automount && mount_labelled(ua, drive);
    }
    if (!mounted) ua->info_msg("Do not forget to mount the drive!!!\n");
}

} // namespace

int label_cmd(UAContext* ua, const char*) {
    do_label(ua, false);
    // do_label has many early returns and leaves the connection open, so it is closed here for
    // every way out. The command returns 1 whether or not a label was written.
    close_sd_bsock(ua);
    return 1;
}

int relabel_cmd(UAContext* ua, const char*) {
    do_label(ua, true);
    close_sd_bsock(ua);
    return 1;
}
