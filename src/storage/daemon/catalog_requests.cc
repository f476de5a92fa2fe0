// Questions and reports to the director's catalog: one line each on the job's own director connection, and its answer.
// The waits for an operator are mount_requests.cc.
#include <cerrno>
#include <cstring>
#include <ctime>

#include "findlib/streams.h"
#include "lib/core/system.h"
#include "lib/job/jobtext.h"
#include "lib/text/codec.h"
#include "lib/text/scan.h"
#include "storage/daemon/catalog_requests.h"
#include "storage/daemon/reservation/reservation.h"
#include "storage/daemon/reservation/volume_list.h"
#include "storage/storage.h"
#include "storage/volume/spool.h"

static constexpr int debug = 50;
static constexpr int MAX_CANDIDATES = 29;

// A name as it travels, without blanks.
class WireName {
public:
    explicit WireName(const char* name) {
        bstrncpy(text_, name);
        bash_spaces(text_);
    }
    const char* get() const { return text_; }

private:
    char text_[MAX_NAME_LENGTH];
};

// Receives the director's answer into dir->msg: as recv. A cancelled job doesn't wait for one that may never come, but its
// signal alone ends no wait: answers that stay unread break the connection when this side hangs up, and the director then
// loses the job's last lines, with the size of its volume.
static int32_t receive_answer(SD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    while (dir->wait_data(2) == 0) {
        if (jcr->is_job_canceled()) return -2;
    }
    return dir->recv();
}

// While this lives, a director that doesn't answer is given up in time: the other jobs on the device wait for the same
// answer. Only for reports that change a row; what else is asked may take the catalog hours.
class AnswerLimit {
public:
    explicit AnswerLimit(SD_JCR* jcr) : dir_(jcr->dir_bsock) { dir_->start_timer(longest_answer); }
    ~AnswerLimit() { dir_->stop_timer(); }
    AnswerLimit(const AnswerLimit&) = delete;
    AnswerLimit& operator=(const AnswerLimit&) = delete;

private:
    BSOCK* dir_;
};

// --- The volume line ------------------------------------------------------------------------------------------------

static constexpr char volume_line_start[] = "1000 OK VolName=";

static bool parse_volume_line(const char* line, VOLCAT_INFO& info) {
    char status[MAX_NAME_LENGTH]; // the scanner writes one more than it is told
    int32_t InChanger;
    int fields = bsscanf(
        line,
        "1000 OK VolName=%127s VolJobs=%u VolFiles=%lu VolBlocks=%lu VolBytes=%lld VolMounts=%lu VolErrors=%lu "
        "VolWrites=%lu MaxVolBytes=%lld VolCapacityBytes=%lld VolStatus=%20s Slot=%ld MaxVolJobs=%lu MaxVolFiles=%lu "
        "InChanger=%ld VolReadTime=%lld VolWriteTime=%lld EndFile=%lu EndBlock=%lu VolParts=%lu LabelType=%ld "
        "MediaId=%lld ScratchPoolId=%lld\n",
        info.VolCatName, &info.VolCatJobs, &info.VolCatFiles, &info.VolCatBlocks, &info.VolCatBytes, &info.VolCatMounts,
        &info.VolCatErrors, &info.VolCatWrites, &info.VolCatMaxBytes, &info.VolCatCapacityBytes, status, &info.Slot,
        &info.VolCatMaxJobs, &info.VolCatMaxFiles, &InChanger, &info.VolReadTime, &info.VolWriteTime, &info.EndFile,
        &info.EndBlock, &info.VolCatParts, &info.LabelType, &info.VolMediaId, &info.VolScratchPoolId);
    if (fields != 23) return false;
    bstrncpy(info.VolCatStatus, status);
    unbash_spaces(info.VolCatName);
    info.InChanger = InChanger != 0;
    info.VolCatAmetaBytes = info.VolCatBytes;
    info.is_valid = true;
    return true;
}

bool do_get_volume_info(DCR* dcr) {
    SD_JCR* jcr = dcr->jcr;
    dcr->setVolCatInfo(false);
    if (receive_answer(jcr) <= 0) {
        pm_strcpy(jcr->errmsg, "Network error on bnet_recv in req_vol_info.\n");
        return false;
    }
    DMSG(debug, "<dird %s", jcr->dir_bsock->msg);
    VOLCAT_INFO info{};
    if (!parse_volume_line(jcr->dir_bsock->msg, info)) {
        Mmsg(jcr->errmsg, "Error getting Volume info: %s", jcr->dir_bsock->msg);
        return false;
    }
    bstrncpy(dcr->VolumeName, info.VolCatName);
    dcr->VolCatInfo = info;
    return true;
}

// --- Which volume ---------------------------------------------------------------------------------------------------

bool dir_get_volume_info(DCR* dcr, get_vol_info_rw mode) {
    SD_JCR* jcr = dcr->jcr;
    dcr->setVolCatName(dcr->VolumeName);
    jcr->dir_bsock->fsend("CatReq Job=%s GetVolInfo VolName=%s write=%d\n", jcr->Job, WireName(dcr->VolumeName).get(),
                          mode == GET_VOL_INFO_FOR_WRITE);
    DMSG(debug, ">dird %s", jcr->dir_bsock->msg);
    return do_get_volume_info(dcr);
}

// The jobs that have reserved the volume on this device are as many as it takes, although they have yet to write to it.
static bool is_promised_to_others(const DCR* dcr) {
    const DEVICE* dev = dcr->dev;
    const VOLRES* held = dev->vol;
    return held && strcmp(held->vol_name, dcr->VolumeName) == 0 &&
           !takes_one_more_job(dcr->VolCatInfo, dev->num_reserved() - dcr->is_reserved());
}

enum class Offer { taken, next, stop };

// Looks at the volume that the director has just offered.
static Offer consider_volume(DCR* dcr) {
    if (strcmp(dcr->VolumeName, dcr->left_out) == 0) {
        Mmsg(dcr->jcr->errmsg, "The label of Volume %s couldn't be read.\n", dcr->VolumeName);
        return Offer::next;
    }
    VolumeListGuard guard; // between the look and the reservation no other job may take it
    if (!dcr->can_i_write_volume() || is_promised_to_others(dcr)) {
        Mmsg(dcr->jcr->errmsg, "Volume %s is in use.\n", dcr->VolumeName);
        dcr->set_found_in_use();
        return Offer::next;
    }
    if (reserve_volume(dcr, dcr->VolumeName)) return Offer::taken;
    return dcr->must_wait() ? Offer::stop : Offer::next;
}

static bool reserve_offered_volume(DCR* dcr) {
    SD_JCR* jcr = dcr->jcr;
    char last_name[MAX_NAME_LENGTH] = "";
    for (int index = 1; index <= MAX_CANDIDATES; index++) {
        if (jcr->is_job_canceled()) { // it would refuse all volumes, and the director make new ones for it
            Mmsg(jcr->errmsg, "Job is canceled\n");
            return false;
        }
        jcr->dir_bsock->fsend("CatReq Job=%s FindMedia=%d pool_name=%s media_type=%s\n", jcr->Job, index,
                              WireName(dcr->pool_name).get(), WireName(dcr->media_type).get());
        DMSG(debug, ">dird %s", jcr->dir_bsock->msg);
        if (!do_get_volume_info(dcr)) return false;
        if (last_name[0] && strcmp(last_name, dcr->VolumeName) == 0) {
            Mmsg(jcr->errmsg, "Director returned same volume name=%s twice.\n", last_name);
            return false;
        }
        bstrncpy(last_name, dcr->VolumeName);
        Offer offer = consider_volume(dcr);
        if (offer != Offer::next) return offer == Offer::taken;
    }
    return false;
}

bool dir_find_next_appendable_volume(DCR* dcr) {
    pm_strcpy(dcr->jcr->errmsg, "Unknown error\n");
    dcr->clear_found_in_use();
    dcr->clear_wait();
    if (reserve_offered_volume(dcr)) return true;
    dcr->VolumeName[0] = 0;
    if (dcr->VolCatInfo.VolScratchPoolId != 0) Jmsg(dcr->jcr, M_WARNING, 0, "%s", dcr->jcr->errmsg);
    return false;
}

// --- What was written -----------------------------------------------------------------------------------------------

// The device's counters are the master copy: the answer changes only the status.
bool dir_update_volume_info(DCR* dcr, bool label) {
    SD_JCR* jcr = dcr->jcr;
    DEVICE* dev = dcr->dev;
    BSOCK* dir = jcr->dir_bsock;
    if (jcr->is_JobType(JT_SYSTEM)) return true;
    AnswerLimit limit(jcr);
    if (dev->getVolCatName()[0] == 0) {
        Jmsg(jcr, M_FATAL, 0, "NULL Volume name. This shouldn't happen!!!\n");
        PMSG(0, "NULL Volume name. This shouldn't happen!!!\n");
        return false;
    }
    dev->lock_VolCatInfo();
    if (label) dev->setVolCatStatus("Append");
    dev->VolCatInfo.VolLastWritten = time(nullptr);
    const VOLCAT_INFO info = dev->VolCatInfo;
    dev->unlock_VolCatInfo();

    dir->fsend("CatReq Job=%s UpdateMedia VolName=%s VolJobs=%u VolFiles=%u VolBlocks=%u VolBytes=%llu VolMounts=%u "
               "VolErrors=%u VolWrites=%u MaxVolBytes=%llu EndTime=%lld VolStatus=%s Slot=%d relabel=%d InChanger=%d "
               "VolReadTime=%lld VolWriteTime=%lld VolFirstWritten=%lld VolParts=%u\n",
               jcr->Job, WireName(info.VolCatName).get(), info.VolCatJobs, info.VolCatFiles, info.VolCatBlocks,
               info.VolCatBytes, info.VolCatMounts, info.VolCatErrors, info.VolCatWrites, info.VolCatMaxBytes,
               info.VolLastWritten, info.VolCatStatus, info.Slot, label, info.InChanger, info.VolReadTime,
               info.VolWriteTime, info.VolFirstWritten, info.VolCatParts);
    DMSG(debug, ">dird %s", dir->msg);
    if (jcr->is_job_canceled()) {
        receive_answer(jcr); // unread, it would cost the director the job's last lines when this side hangs up
        return false;
    }
    if (!do_get_volume_info(dcr)) {
        if (!jcr->is_job_canceled()) Jmsg(jcr, M_FATAL, 0, "%s", jcr->errmsg);
        return false;
    }
    dcr->VolCatInfo.VolCatBytes = dcr->VolCatInfo.VolCatAmetaBytes = info.VolCatBytes;
    dcr->VolCatInfo.VolCatFiles = info.VolCatFiles;
    dev->lock_VolCatInfo();
    bstrncpy(dev->VolCatInfo.VolCatStatus, dcr->VolCatInfo.VolCatStatus);
    dev->unlock_VolCatInfo();
    return true;
}

// The answer to a report of a range. A cancelled job left answers about its volume unread.
static int32_t receive_jobmedia_answer(SD_JCR* jcr) {
    int32_t length;
    do {
        length = receive_answer(jcr);
    } while (length > 0 && jcr->is_job_canceled() &&
             strncmp(jcr->dir_bsock->msg, volume_line_start, strlen(volume_line_start)) == 0);
    return length;
}

bool dir_create_jobmedia_record(DCR* dcr, bool zero) {
    SD_JCR* jcr = dcr->jcr;
    BSOCK* dir = jcr->dir_bsock;
    if (!dcr->WroteVol || jcr->is_JobType(JT_SYSTEM)) return true;
    if (!zero && dcr->VolFirstIndex == 0 && (dcr->StartBlock != 0 || dcr->EndBlock != 0)) {
        DMSG(debug, "Discard: JobMedia Vol=%s wroteVol=%d\n", dcr->VolumeName, dcr->WroteVol);
        return true;
    }
    dcr->WroteVol = false;
    AnswerLimit limit(jcr);
    static constexpr char request[] = "CatReq Job=%s CreateJobMedia FirstIndex=%u LastIndex=%u StartFile=%u EndFile=%u "
                                      "StartBlock=%u EndBlock=%u Copy=%d Strip=%d MediaId=%llu\n";
    if (zero) {
        dir->fsend(request, jcr->Job, 0, 0, 0, 0, 0, 0, 0, 0, dcr->VolMediaId); // the job keeps the volume
    } else {
        dir->fsend(request, jcr->Job, dcr->VolFirstIndex, dcr->VolLastIndex, dcr->StartFile, dcr->EndFile,
                   dcr->StartBlock, dcr->EndBlock, dcr->Copy, dcr->Stripe, dcr->VolMediaId);
    }
    DMSG(debug, ">dird %s", dir->msg);
    if (receive_jobmedia_answer(jcr) <= 0) {
        Jmsg(jcr, M_FATAL, 0, "Error creating JobMedia record: ERR=%s\n", dir->bstrerror());
        return false;
    }
    DMSG(debug, "<dird %s", dir->msg);
    if (strcmp(dir->msg, "1000 OK CreateJobMedia\n") == 0) return true;
    Jmsg(jcr, M_FATAL, 0, "Error creating JobMedia record: %s\n", dir->msg);
    return false;
}

// --- Attributes: one message for each file of a backup --------------------------------------------------------------

//   offset  size  "UpdCat Job=NAME FileAttributes ", then big-endian
//   0       4     VolSessionId
//   4       4     VolSessionTime
//   8       4     file index, signed
//   12      4     stream, signed
//   16      4     length of the data, which follows
static constexpr int32_t ATTRIBUTE_HEAD_SIZE = 20;

// Nobody answers, so the messages travel in company.
bool dir_update_file_attributes(DCR* dcr, DEV_RECORD* record) {
    SD_JCR* jcr = dcr->jcr;
    BSOCK* dir = jcr->dir_bsock;
    if (jcr->attribute_prefix == 0) {
        if (!jcr->attribute_line) jcr->attribute_line = get_pool_memory(PM_BSOCK);
        jcr->attribute_prefix = Mmsg(jcr->attribute_line, "UpdCat Job=%s FileAttributes ", jcr->Job);
    }
    const int32_t length = static_cast<int32_t>(record->data_len);
    const int32_t total = jcr->attribute_prefix + ATTRIBUTE_HEAD_SIZE + length;
    jcr->attribute_line = check_pool_memory_size(jcr->attribute_line, total + 1);
    auto* cursor = reinterpret_cast<uint8_t*>(jcr->attribute_line + jcr->attribute_prefix);
    serial_uint32(&cursor, record->VolSessionId);
    serial_uint32(&cursor, record->VolSessionTime);
    serial_int32(&cursor, record->FileIndex);
    serial_int32(&cursor, record->Stream);
    serial_uint32(&cursor, record->data_len);
    memcpy(cursor, record->data, record->data_len);

    return are_attributes_spooled(jcr) ? spool_attributes(jcr, jcr->attribute_line, total)
                                       : dir->send_data_later(jcr->attribute_line, total);
}

AttributeFile dir_read_attribute_file(SD_JCR* jcr, const std::string& name) {
    BSOCK* dir = jcr->dir_bsock;
    std::string path = name;
    bash_spaces(path.data());
    dir->fsend("BlastAttr Job=%s File=%s\n", jcr->Job, path.c_str());
    if (receive_answer(jcr) <= 0) {
        Jmsg(jcr, M_FATAL, 0, "Network error on BlastAttributes.\n");
        return AttributeFile::lost;
    }
    return strcmp(dir->msg, "1000 OK BlastAttr\n") == 0 ? AttributeFile::taken : AttributeFile::refused;
}

bool dir_send_job_status(SD_JCR* jcr) {
    return jcr->sendJobStatus();
}
