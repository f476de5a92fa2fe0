// The record reader: walks the volumes of a reading job block by block, puts the records of interleaved sessions
// together again and hands those that the bootstrap wants to a callback, together with all labels. Where the bootstrap
// says where its records lie, everything between them is skipped.
//
// A record reaches the callback whole or not at all. When a piece of a wanted one is missing, nothing more of its file
// does either, and unless the daemon runs to save what can be saved (option -p) the job ends there.
#include <unistd.h>

#include <cstring>
#include <string>
#include <unordered_map>

#include "lib/core/system.h"
#include "storage/storage.h"
#include "storage/volume/movers.h"
#include "storage/volume/restore/bootstrap.h"
#include "storage/volume/sent_files.h"

// --- Labels ---------------------------------------------------------------------------------------------------------

const char* rec_state_bits_to_str(const DEV_RECORD* record) {
    static constexpr struct {
        uint32_t bit;
        const char* name;
    } names[] = {
        {REC_NOHDR, "Nohdr,"},     {REC_PARTIAL, "partial,"}, {REC_EMPTY, "empty,"},
        {REC_NOMATCH, "Nomatch,"}, {REC_CONT, "cont,"},
    };
    static char text[200];
    text[0] = 0;
    for (const auto& row : names) {
        if (record->state_bits & row.bit) bstrncat(text, row.name, sizeof(text));
    }
    if (text[0]) text[strlen(text) - 1] = 0;
    return text;
}

void handle_session_record(DEVICE* dev, DEV_RECORD* record, Session_Label* label) {
    const char* kind;
    char unknown[50];
    memset(label, 0, sizeof(*label));
    switch (record->FileIndex) {
    case PRE_LABEL: kind = "Fresh Volume Label"; break;
    case VOL_LABEL:
        kind = "Volume Label";
        unser_volume_label(dev, record);
        break;
    case SOS_LABEL:
        kind = "Begin Session";
        unser_session_label(label, record);
        break;
    case EOS_LABEL: kind = "End Session"; break;
    case EOM_LABEL: kind = "End of Media"; break;
    default:
        bsnprintf(unknown, sizeof(unknown), "Unknown code %d\n", record->FileIndex);
        kind = unknown;
        break;
    }
    DMSG(190, "%s Record: VolSessionId=%d VolSessionTime=%d JobId=%d DataLen=%d\n", kind, record->VolSessionId,
         record->VolSessionTime, record->Stream, record->data_len);
}

// --- Positions ------------------------------------------------------------------------------------------------------

// Nothing more is wanted on this volume: the next read finds its end.
static void leave_volume(SD_JCR* jcr, DEVICE* dev) {
    jcr->bsr->next_volume_needed = false;
    if (dev->at_eot()) return;
    jcr->next_volume_forced = true;
    dev->set_eot();
}

static void move_device(SD_JCR* jcr, DCR* dcr, uint32_t file, uint32_t block) {
    if (dcr->dev->reposition(dcr, file, block)) return;
    Jmsg(jcr, M_FATAL, 0, "Unable to position device %s to file:block %u:%u. ERR=%s\n", dcr->dev->print_name(), file,
         block, dcr->dev->bstrerror());
}

void position_to_first_file(SD_JCR* jcr, DCR* dcr) {
    BSR* root = jcr->bsr;
    if (!root) return;
    root->reposition = true;
    uint32_t file, block;
    if (get_bsr_start_addr(find_next_bsr(root, dcr->dev), &file, &block) != 0) {
        Jmsg(jcr, M_INFO, 0, "Forward spacing Volume \"%s\" to file:block %u:%u.\n", dcr->dev->VolHdr.VolName, file,
             block);
        move_device(jcr, dcr, file, block);
    } else if (root->next_volume_needed) {
        leave_volume(jcr, dcr->dev);
    }
}

bool try_repositioning(SD_JCR* jcr, DEV_RECORD* record, DCR* dcr) {
    BSR* root = jcr->bsr;
    DEVICE* dev = dcr->dev;
    BSR* next = find_next_bsr(root, dev);
    if (!next) {
        if (!root || !root->next_volume_needed) return false;
        leave_volume(jcr, dev);
        record->Block = 0;
        return true;
    }
    uint32_t file, block;
    uint64 start = get_bsr_start_addr(next, &file, &block);
    uint64 position = dev->is_tape() ? uint64{dev->file} << 32 | dev->block_num : dev->file_addr.get();
    if (start <= position) return false;
    DMSG(10, "Try_Reposition from %llu to file:blk %u:%u\n", position, file, block);
    move_device(jcr, dcr, file, block);
    record->Block = 0;
    return false;
}

// --- The reader -----------------------------------------------------------------------------------------------------

namespace {

// A session met on the volumes, from its first block to its end label.
struct Session {
    DEV_RECORD* record = new_record(); // the one in progress
    Session_Label label{};
    int32_t file_index = 0; // the file that is being handed on, and the entry that wants it
    BSR* file_bsr = nullptr;
    int32_t damaged_index = 0; // a file of which nothing more is handed on
    bool has_begun = false;    // something of it was read already
    bool has_ended = false;

    Session() = default;
    ~Session() { free_record(record); }
    Session(const Session&) = delete;
    Session& operator=(const Session&) = delete;
};

class Reader {
public:
    Reader(DCR* dcr, RecordCallback* record_callback, MountCallback* mount_callback)
        : dcr(dcr), jcr(dcr->jcr), record_callback(record_callback), mount_callback(mount_callback) {}

    bool run() {
        jcr->next_volume_forced = false;
        const uint32_t old_errors = dcr->block->read_errors;
        const bool is_read = read_all();
        if (dcr->block->read_errors != old_errors) jcr->read_incomplete = true;
        if (is_read) compare_counts();
        return is_read;
    }

private:
    DCR* dcr;
    SD_JCR* jcr;
    RecordCallback* record_callback;
    MountCallback* mount_callback;
    std::unordered_map<uint64, Session> sessions; // by time and id
    uint64 limit = UINT64_MAX; // what lies behind it isn't wanted, and another job may just be writing it
    uint32_t files = 0;        // handed on
    bool ok = true;
    bool done = false; // without a failure

    bool read_all() {
        go_to_first_file();
        while (ok && !done) {
            if (jcr->is_job_canceled()) return false;
            if (dcr->dev->is_file() && dcr->dev->file_addr > limit) leave_volume(jcr, dcr->dev);
            if (dcr->read_block_from_device()) {
                read_block();
            } else {
                ok = go_on_without_block();
            }
        }
        return ok;
    }

    // Damage shows only where a record is cut: whole files may be missing between two others, or all of them.
    void compare_counts() {
        const uint32_t wanted = count_wanted_files(jcr->bsr);
        if (files >= wanted) return;
        jcr->read_incomplete = true;
        Jmsg(jcr, M_ERROR, 0, "%u of the %u files to be read are not on the Volumes.\n", wanted - files, wanted);
    }

    void go_to_first_file() {
        position_to_first_file(jcr, dcr);
        limit = get_bsr_limit(jcr->bsr, dcr->dev->VolHdr.VolName);
        // A stream can't go back to its label, and in older ones the first data lies in the same block.
        if (dcr->dev->has_cap(CAP_STREAM) && dcr->block->binbuf > 0) read_block();
    }

    // --- Blocks
    static bool is_volume_label(const DEV_BLOCK* block) {
        const uint32_t index = block->BlockVer == 2 && block->binbuf >= 4 ? number_in_header(block->bufp, 0) : 0;
        return index == static_cast<uint32_t>(VOL_LABEL) || index == static_cast<uint32_t>(PRE_LABEL);
    }
    void read_block() {
        const DEV_BLOCK* block = dcr->block;
        uint64 key = uint64{block->VolSessionTime} << 32 | block->VolSessionId;
        if (is_volume_label(block)) key = 0; // in the name of a session whose records go on behind it
        Session& session = sessions[key];
        DEV_RECORD* record = session.record;
        record->state_bits = 0;
        while (ok && !done && !(record->state_bits & REC_EMPTY) && read_record(session)) {
        }
        if (session.has_ended) sessions.erase(key);
    }

    // False: this block has nothing more to give.
    bool read_record(Session& session) {
        DEV_RECORD* record = session.record;
        int32_t unfinished = record->remainder != 0 && !record->is_headless ? record->FileIndex : 0;
        bool has_record = read_record_from_block(dcr, record);
        bool goes_on = has_record && (record->state_bits & REC_CONT) && !(record->state_bits & REC_LOST);
        if (unfinished > 0 && !goes_on && !accept_damage(session, unfinished, "end")) return false;
        if (!has_record && record->piece_len >= MAX_RECORD_LENGTH) {
            // The header was nonsense, and nobody knows what stood behind it.
            accept_damage(session, record->FileIndex, "header");
            record->piece_len = 0;
        }
        if (!has_record || record->FileIndex == EOM_LABEL) return false;
        if (record->FileIndex < 0) return read_label(session);
        session.has_ended = false; // the end label was that of a session copied into this one

        if (jcr->bsr) {
            int result = match_bsr(jcr->bsr, record, &dcr->dev->VolHdr, &session.label, jcr);
            record->match_result = result;
            if (result < 0) {
                record->remainder = 0; // this one isn't wanted
                ok = all_are_complete();
                done = true;
                return false;
            }
            if (result == 0) return skip(session);
        }
        bool is_lost = (record->state_bits & REC_LOST) && record->FileIndex != session.damaged_index;
        if (is_lost && !accept_damage(session, record->FileIndex, "beginning")) return false;
        session.has_begun = true;
        if (record->FileIndex == session.damaged_index) return skip(session);
        dcr->VolLastIndex = static_cast<uint32_t>(record->FileIndex);
        if (dcr->block->is_damaged && jcr->sent_files) jcr->sent_files->add_damaged(record, record->FileIndex);
        if (record->state_bits & REC_PARTIAL) return false; // the session's next block completes it
        if (record->FileIndex != session.file_index && !begin_file(session)) return skip(session);
        ok = record_callback(dcr, record);
        return ok;
    }

    // Drops the record, and looks whether the bootstrap wants anything more from here.
    bool skip(Session& session) {
        DEV_RECORD* record = session.record;
        session.has_begun = true;
        record->remainder = 0;
        record->state_bits &= ~REC_PARTIAL;
        return !try_repositioning(jcr, record, dcr);
    }

    bool read_label(Session& session) {
        DEV_RECORD* record = session.record;
        session.has_begun = true;
        session.has_ended = record->FileIndex == EOS_LABEL;
        handle_session_record(dcr->dev, record, &session.label);
        record->match_result = jcr->bsr ? match_bsr_block(jcr->bsr, dcr->block) : 0;
        ok = record_callback(dcr, record);
        return ok;
    }

    // The file before is complete, so it counts for the entry that wanted it. False: that entry has got all its files,
    // and this one is too many.
    bool begin_file(Session& session) {
        DEV_RECORD* record = session.record;
        BSR* wanted_by = record->bsr;
        record->bsr = session.file_bsr;
        bool is_done = is_this_bsr_done(jcr->bsr, record);
        if (is_done && wanted_by == session.file_bsr) {
            session.file_bsr = nullptr;
            return false;
        }
        record->bsr = session.file_bsr = wanted_by;
        session.file_index = record->FileIndex;
        files++;
        return true;
    }

    // A piece of a wanted record is missing. Where reading began in the middle of a session that may be so because of
    // the choice of volumes. False: the job ends here.
    bool accept_damage(Session& session, int32_t index, const char* part) {
        const DEV_RECORD* record = session.record;
        bool go_on = forge_on || !session.has_begun;
        Jmsg(jcr, go_on ? M_ERROR : M_FATAL, 0,
             "Volume data error at %u:%u! The %s of a record is missing on Volume \"%s\": FileIndex=%d of "
             "VolSessionId=%u VolSessionTime=%u can't be restored.\n",
             record->File, record->Block, part, dcr->dev->VolHdr.VolName, index, record->VolSessionId,
             record->VolSessionTime);
        session.damaged_index = index;
        if (jcr->sent_files) jcr->sent_files->add_damaged(record, index);
        jcr->read_incomplete = true;
        if (!go_on) suggest_salvage(jcr);
        ok = go_on;
        return go_on;
    }

    // Nothing more will be read: a wanted record that still waits for its rest never gets it.
    bool all_are_complete() {
        for (auto& [key, session] : sessions) {
            const DEV_RECORD* record = session.record;
            if (record->remainder != 0 && !accept_damage(session, record->FileIndex, "end")) return false;
        }
        return true;
    }

    // --- Ends of files and volumes, and what can't be read. All return false when the job must stop.
    bool go_on_without_block() {
        DEVICE* dev = dcr->dev;
        if (jcr->is_job_canceled()) return false;
        if (dev->at_eot()) return end_volume();
        if (dev->at_eof()) return true;
        if (dev->is_short_block()) {
            Jmsg(jcr, M_FATAL, 0, "%s", dev->bstrerror());
            suggest_salvage(jcr);
            return false;
        }
        display_tape_error_status(jcr, dev);
        suggest_salvage(jcr);
        if (!forge_on || !dev->fsr(1)) return false;
        PMSG(-1, "Did fsr in attemp to skip bad record.\n");
        return true;
    }

    bool end_volume() {
        DEVICE* dev = dcr->dev;
        Jmsg(jcr, M_INFO, 0, "End of Volume at file %u on device %s, Volume \"%s\"\n", dev->file.get(),
             dev->print_name(), dcr->VolumeName);
        if (!is_volume_whole()) return false;
        if (mount_callback(dcr)) return begin_volume();
        if (jcr->is_job_canceled()) return false; // there is a next volume, but it couldn't be mounted
        return end_all_volumes();
    }

    // A volume that was cut off shows nothing else: its last block may be perfect.
    bool is_volume_whole() {
        DEVICE* dev = dcr->dev;
        if (!(dev->is_file() || dev->is_tape()) || jcr->next_volume_forced) return true;
        uint64 wanted = get_bsr_end_addr(jcr->bsr, dev->VolHdr.VolName);
        uint64 end = uint64{dev->EndFile} << 32 | dev->EndBlock; // of a tape: the last block that was read
        if (dev->is_file()) {
            boffset_t size = dev->lseek(dcr, 0, SEEK_END);
            if (size < 0) return true;
            end = static_cast<uint64>(size);
        }
        if (wanted <= end) return true;
        auto place = [&](uint64 address) {
            return dev->is_tape() ? std::to_string(address >> 32) + ":" + std::to_string(address & UINT32_MAX)
                                  : std::to_string(address);
        };
        Jmsg(jcr, forge_on ? M_ERROR : M_FATAL, 0,
             "Volume data error! Volume \"%s\" ends at %s, but has data to be read up to %s.\n", dev->VolHdr.VolName,
             place(end).c_str(), place(wanted).c_str());
        jcr->read_incomplete = true;
        suggest_salvage(jcr);
        return forge_on;
    }

    // The label is the first record of the volume, and a stream is behind it already. The device may have changed.
    bool begin_volume() {
        jcr->next_volume_forced = false;
        if (dcr->dev->has_cap(CAP_STREAM) || forge_on) { // with the option -p a volume may do without one
            go_to_first_file();
            return true;
        }
        DEV_RECORD* record = new_record();
        bool is_read = dcr->read_block_from_device() && read_record_from_block(dcr, record);
        bool accepted = false;
        if (is_read) {
            Session_Label label;
            handle_session_record(dcr->dev, record, &label);
            accepted = record_callback(dcr, record);
        } else {
            Jmsg(jcr, M_FATAL, 0, "Unable to read the label of Volume \"%s\" on device %s. ERR=%s\n", dcr->VolumeName,
                 dcr->dev->print_name(), dcr->dev->bstrerror());
        }
        free_record(record);
        if (accepted) go_to_first_file();
        return accepted;
    }

    bool end_all_volumes() {
        DEVICE* dev = dcr->dev;
        Jmsg(jcr, M_INFO, 0, "End of all volumes.\n");
        if (!all_are_complete()) return false;
        DEV_RECORD* record = new_record();
        record->FileIndex = EOT_LABEL;
        record->File = dev->file;
        bool accepted = record_callback(dcr, record);
        free_record(record);
        if (jcr->next_volume_forced) {
            jcr->next_volume_forced = false;
            dev->clear_eot();
        }
        done = true;
        return accepted;
    }
};

} // namespace

bool read_records(DCR* dcr, RecordCallback* record_callback, MountCallback* mount_callback) {
    bool ok = Reader(dcr, record_callback, mount_callback).run();
    print_block_read_errors(dcr->jcr, dcr->block);
    return ok;
}
