// Volumes: listed, labelled and added, deleted, pruned and purged.
#include <algorithm>
#include <ctime>

#include "cats/mgmt.h"
#include "config/res.h"
#include "director/console/purge/purge.h"
#include "director/console/volumes/changer.h"
#include "director/job/daemon_links.h"
#include "director/mgmt/exchange.h"
#include "lib/core/list.h"

using namespace NET_PROTO;

namespace {

// --- The list ---------------------------------------------------------------------------------------------------------

void fill_item(MediaItem* item, const MEDIA_DBR* mr) {
    item->set_mediaid(mr->MediaId);
    item->set_userid(mr->UserId);
    item->set_volumename(mr->VolumeName);
    item->set_slot(mr->Slot);
    item->set_poolid(mr->PoolId);
    item->set_pool(mr->PoolName);
    item->set_mediatype(mr->MediaType);
    item->set_mediatypeid(mr->MediaTypeId);
    item->set_labeltype(mr->LabelType);
    item->set_firstwitten(mr->cFirstWritten);
    item->set_lastwitten(mr->cLastWritten);
    item->set_labeldate(mr->cLabelDate);
    item->set_voljobs(mr->VolJobs);
    item->set_volfiles(mr->VolFiles);
    item->set_volblocks(mr->VolBlocks);
    item->set_volmounts(mr->VolMounts);
    item->set_volbytes(short_size(mr->VolBytes));
    item->set_nvolbytes(mr->VolBytes);
    item->set_volparts(mr->VolParts);
    item->set_volerrors(mr->VolErrors);
    item->set_volwrites(mr->VolWrites);
    item->set_volcapacitybytes(short_size(mr->VolCapacityBytes));
    item->set_nvolcapacitybytes(mr->VolCapacityBytes);
    item->set_volstatus(mr->VolStatus);
    item->set_enabled(mr->Enabled);
    item->set_recycle(mr->Recycle);
    item->set_actiononpurge(mr->ActionOnPurge);
    item->set_volretention(mr->VolRetention);
    item->set_voluseduration(mr->VolUseDuration);
    item->set_maxvoljobs(mr->MaxVolJobs);
    item->set_maxvolfiles(mr->MaxVolFiles);
    item->set_maxvolbytes(short_size(mr->MaxVolBytes));
    item->set_inchanger(mr->InChanger);
    item->set_storageid(mr->StorageId);
    item->set_storage(mr->StorageName);
    item->set_deviceid(mr->DeviceId);
    item->set_mediaaddressing(mr->MediaAddressing);
    item->set_volreadtime(mr->cVolReadTime);
    item->set_volwritetime(mr->cVolWriteTime);
    item->set_endfile(mr->EndFile);
    item->set_endblock(mr->EndBlock);
    item->set_locationid(mr->LocationId);
    item->set_recyclecount(mr->RecycleCount);
    item->set_initialwrite(mr->cInitialWrite);
    item->set_scratchpoolid(mr->ScratchPoolId);
    item->set_recyclepoolid(mr->RecyclePoolId);
    item->set_barcode(mr->Barcode);
    item->set_comment("");
}

} // namespace

int process_list_media_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {.parse_failed = "Parse the get medialist message failed.",
                                            .request = "GetMediaListReq",
                                            .reply = "GetMediaListResp",
                                            .step = "process get medialist req.",
                                            .done = "get medialist success."};
    return answer_request<GetMediaListReq, GetMediaListResp>(
        ua, 0x0095, texts, [&](const GetMediaListReq& request, GetMediaListResp& reply) {
            MEDIA_DBR filter;
            filter.UserId = request.userid();
            copy_text(filter.StorageServer, request.sdservername());
            copy_text(filter.StorageName, request.storageunit());
            copy_text(filter.PoolName, request.pool());
            LOGMSG(AL_DEBUG, "Filter:UserId=%d,StorageServer=%s,Pool=%s,Storage=%s.", filter.UserId,
                   filter.StorageServer, filter.PoolName, filter.StorageName);
            alist rows(1000);
            if (!db_list_all_media_record(ua->jcr, ua->db, &rows, &filter))
                return failure("Get medialist record failed.", MGMT_QUERY_FAILED);
            LOGMSG(AL_DEBUG, "medialist Size=%d.", rows.size());
            for (int i = 0; i < rows.size(); i++)
                fill_item(reply.add_mediaitem(), static_cast<const MEDIA_DBR*>(rows.get(i)));
            return static_cast<int>(MGMT_OK);
        });
}

// --- A new volume -----------------------------------------------------------------------------------------------------

namespace {

enum { NAME_IN_USE = 1010, POOL_FULL = 1012, NO_CONNECTION = 1013, NO_LABEL = 1014 };

// Labels a volume and enters it in the catalog. Each step is told in the reply's list and in the log.
class AddMedia {
public:
    AddMedia(UAContext* ua, const AddMediaReq& request, AddMediaResp& reply)
        : ua_(ua), request_(request), reply_(reply) {}
    ~AddMedia() {
        if (connected_) close_sd_bsock(ua_);
    }

    int run() {
        int error = choose_storage();
        if (!error) error = choose_name();
        if (!error) error = choose_pool();
        if (!error && relabels()) error = choose_old_volume();
        if (!error) error = label();
        if (!error) error = record();
        if (!error && relabels()) remove_old_volume();
        if (!error) tell(AL_DEBUG, "Label command success for Media %s.", mr_.VolumeName);
        return error;
    }

private:
    bool relabels() const { return request_.forcelabel() == 2; }

    template<class... A>
    void tell(unsigned level, checked_format<A...> format, A... args) {
        std::string line = log_list_line(format.text, args...);
        reply_.add_loglist(line);
        LOGMSG(level, "%s", line.c_str());
    }

    int choose_storage() {
        std::string name = text_of(request_.storageunit());
        auto* store = reinterpret_cast<STORE*>(GetResWithName(R_STORAGE, name.c_str()));
        if (!store) {
            LOGMSG(AL_ERROR, "Storage resource \"%s\": not found", name.c_str());
            reply_.add_loglist(log_list_line("StorageUnit \"%s\": not found.", name.c_str()));
            return MGMT_NO_STORAGE;
        }
        if (!acl_access_ok(ua_, STORAGE_ACL, store->hdr.name)) {
            tell(AL_ERROR, "No authorization. store \"%s\".", store->hdr.name);
            return MGMT_NOT_ALLOWED;
        }
        use_storage(ua_, store);
        return MGMT_OK;
    }

    int choose_name() {
        mr_.UserId = request_.userid();
        copy_text(mr_.VolumeName, request_.labelname());
        tell(AL_DEBUG, "Label Media Name:\"%s\".", mr_.VolumeName);
        if (!is_volume_name_legal(nullptr, mr_.VolumeName)) { // the storage daemon makes a file of that name
            tell(AL_ERROR, "Media Name:\"%s\" is not a legal name.", mr_.VolumeName);
            return NAME_IN_USE;
        }
        MEDIA_DBR known;
        bstrncpy(known.VolumeName, mr_.VolumeName);
        if (db_get_media_record(ua_->jcr, ua_->db, &known)) {
            LOGMSG(AL_ERROR, "VolumeName:%s is exist.", mr_.VolumeName);
            reply_.add_loglist(log_list_line("Media Name:\"%s\" is exist.", mr_.VolumeName));
            return NAME_IN_USE;
        }
        mr_.Slot = std::max(request_.slot(), 0);
        mr_.InChanger = mr_.Slot > 0;
        set_storageid_in_mr(ua_->jcr->wstore, &mr_);
        bstrncpy(mr_.MediaType, ua_->jcr->wstore->mediatype);
        return MGMT_OK;
    }

    int choose_pool() {
        copy_text(pr_.Name, request_.pool());
        tell(AL_DEBUG, "Label User Pool Name:\"%s\".", pr_.Name);
        if (!db_get_pool_record(ua_->jcr, ua_->db, &pr_)) {
            LOGMSG(AL_ERROR, "Pool:%s is no exist.", pr_.Name);
            reply_.add_loglist(log_list_line("Pool:\"%s\" is no exsit.", pr_.Name));
            return MGMT_NO_POOL;
        }
        if (pr_.MaxVols != 0 && pr_.NumVols >= pr_.MaxVols) {
            LOGMSG(AL_ERROR, "NumVols is equal to MaxVols!");
            reply_.add_loglist(log_list_line("Pool:\"%s\" NumVols is equal to MaxVols.", pr_.Name));
            return POOL_FULL;
        }
        mr_.VolCapacityBytes = std::max<int64_t>(request_.capacitybytes(), 0);
        pr_.MaxVolBytes = request_.mediatype() == 0 ? mr_.VolCapacityBytes : 0;
        copy_text(mr_.Barcode, request_.barcode());
        return MGMT_OK;
    }

    // The jobs on it are looked up before it is overwritten: they couldn't be restored any more.
    int choose_old_volume() {
        copy_text(old_.VolumeName, request_.oldlabelname());
        if (!*old_.VolumeName) {
            tell(AL_ERROR, "OldVolumeName is null.");
            return NAME_IN_USE;
        }
        if (!db_get_media_record(ua_->jcr, ua_->db, &old_)) {
            LOGMSG(AL_ERROR, "OldVolumeName:%s is not exist.", old_.VolumeName);
            reply_.add_loglist(log_list_line("Old Media Name:\"%s\" is no exist.", old_.VolumeName));
            return NAME_IN_USE;
        }
        old_jobs_.reset();
        if (!is_volume_free(ua_, &old_) || !db_get_volume_jobids(ua_->jcr, ua_->db, &old_, &old_jobs_)) {
            tell(AL_ERROR, "Can't list jobs on this volume.");
            return NAME_IN_USE;
        }
        return MGMT_OK;
    }

    int label() {
        connected_ = open_sd_bsock(ua_);
        if (!connected_) {
            LOGMSG(AL_ERROR, "open_sd_bsock failed!");
            reply_.add_loglist("Open socket to device server failed!");
            return NO_CONNECTION;
        }
        if (relabels()) { // a job may have taken it while the storage daemon didn't answer
            if (int error = choose_old_volume()) return error;
        }
        bool force = request_.forcelabel() != 0 && !relabels();
        if (relabels()) {
            tell(AL_DEBUG, "Sending relabel command for Media oldVolumename[%s] newVolumename[%s] Slot %d ...",
                 old_.VolumeName, mr_.VolumeName, mr_.Slot);
        } else if (force) {
            tell(AL_DEBUG, "Sending label force command for Media \"%s\" Slot %d ...", mr_.VolumeName, mr_.Slot);
        } else {
            tell(AL_DEBUG, "Sending label command for Media \"%s\" Slot %d ...", mr_.VolumeName, mr_.Slot);
        }
        LabelReply labelled;
        LabelOrder order = {&mr_, relabels() ? &old_ : nullptr, &pr_, request_.drive(), force};
        auto show = [&](const char* line) { tell(AL_DEBUG, "%s", line); };
        if (!write_label(ua_, order, &labelled, show)) {
            LOGMSG(AL_ERROR, "Label command failed for Volume %s.", mr_.VolumeName);
            reply_.add_loglist(log_list_line("Label command failed for Media %s.", mr_.VolumeName));
            return NO_LABEL;
        }
        mr_.VolBytes = labelled.VolBytes;
        if (labelled.TapeSize) mr_.VolCapacityBytes = labelled.TapeSize;
        if (labelled.is_dvd) mr_.VolParts = 1;
        return MGMT_OK;
    }

    void tell_catalog_error() { tell(AL_ERROR, "%s", db_strerror(ua_->db)); }

    int record() {
        uint64 bytes = mr_.VolBytes;
        mr_.LabelDate = time(nullptr);
        mr_.set_label_date = true;
        set_pool_dbr_defaults_in_media_dbr(&mr_, &pr_);
        mr_.Enabled = 1;
        mr_.VolBytes = bytes;
        set_storageid_in_mr(ua_->jcr->wstore, &mr_);
        if (!db_create_media_record(ua_->jcr, ua_->db, &mr_)) {
            tell_catalog_error();
            return MGMT_FAILED;
        }
        tell(AL_DEBUG, "Catalog record for Media \"%s\", Slot %d  successfully created.", mr_.VolumeName, mr_.Slot);
        pr_.NumVols++;
        if (!db_update_pool_record(ua_->jcr, ua_->db, &pr_)) tell_catalog_error();
        return MGMT_OK;
    }

    void remove_old_volume() {
        if (old_jobs_.count > 0 && !purge_jobs_from_catalog(ua_, old_jobs_.list)) return tell_catalog_error();
        if (!db_delete_media_record(ua_->jcr, ua_->db, &old_)) return tell_catalog_error();
        LOGMSG(AL_DEBUG, "Old volume \"%s\" deleted", old_.VolumeName);
        POOL_DBR old_pool;
        old_pool.PoolId = old_.PoolId;
        if (!db_get_pool_numvols(ua_->jcr, ua_->db, &old_pool)) tell_catalog_error();
    }

    UAContext* ua_;
    const AddMediaReq& request_;
    AddMediaResp& reply_;
    MEDIA_DBR mr_, old_;
    POOL_DBR pr_;
    db_list_ctx old_jobs_;
    bool connected_ = false;
};

} // namespace

int process_add_media_request(UAContext* ua) {
    AddMediaReq request;
    AddMediaResp reply;
    master_process_loglist(reply, "Begin to label media...");
    if (!parse_request(ua, request)) {
        LOGMSG(AL_ERROR, "Parse the add media message failed.");
        master_process_loglist(reply, "Parse add media msessage failed.");
        set_outcome(reply, MGMT_UNREADABLE);
        master_process_retinfo(reply, REPLY_BIT | 0x0096, ua);
        return 1;
    }
    log_message(AL_DEBUG, "AddMediaReq", request);
    LOGMSG(AL_DEBUG, "process package add media req.");
    int error = MGMT_NO_CATALOG;
    if (!open_client_db(ua)) {
        LOGMSG(AL_ERROR, "open client db failed.");
        master_process_loglist(reply, "Open database failed.");
    } else {
        error = AddMedia(ua, request, reply).run();
    }
    set_outcome(reply, error);
    reply.set_sequence(text_of(request.sequence()));
    master_process_loglist(reply, "End label media.");
    log_message(AL_DEBUG, "AddMediaResp", reply);
    master_process_retinfo(reply, REPLY_BIT | 0x0096, ua);
    return 1;
}

// Takes the request and says nothing.
int process_mod_media_request(UAContext*) {
    return 1;
}

// --- Removal ----------------------------------------------------------------------------------------------------------

namespace {

// An empty name would ask the catalog for the number of all volumes, which isn't the id of the one that is meant.
bool find_volume(UAContext* ua, const std::string& name, MEDIA_DBR& mr) {
    copy_text(mr.VolumeName, name);
    if (!*mr.VolumeName) {
        LOGMSG(AL_ERROR, "The name of the volume is missing.");
        return false;
    }
    if (db_get_media_record(ua->jcr, ua->db, &mr)) return true;
    LOGMSG(AL_ERROR, "%s", db_strerror(ua->db));
    return false;
}

// Takes the volume and its jobs out of the catalog. False: something of it stays.
bool delete_volume(UAContext* ua, const char* name) {
    MEDIA_DBR mr;
    db_list_ctx jobs;
    if (!find_volume(ua, name, mr)) return false;
    if (!is_volume_free(ua, &mr)) return false;
    if (strcmp(mr.VolStatus, "Purged") != 0) {
        if (!db_get_volume_jobids(ua->jcr, ua->db, &mr, &jobs)) {
            LOGMSG(AL_ERROR, "Can't list jobs on this volume.");
            return false;
        }
        if (jobs.count > 0 && !purge_jobs_from_catalog(ua, jobs.list)) return false;
    }
    if (!db_delete_media_record(ua->jcr, ua->db, &mr)) {
        LOGMSG(AL_ERROR, "%s", db_strerror(ua->db));
        return false;
    }
    db_reduce_nummedia_from_pool_record(ua->jcr, ua->db, mr.PoolId);
    return true;
}

} // namespace

int process_del_media_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {.parse_failed = "Parse the del media  message failed.",
                                            .request = "DelMediaReq",
                                            .reply = "DelMediaResp",
                                            .step = "process package del media  req.",
                                            .done = "del media  success."};
    return answer_request<DelMediaReq, DelMediaResp>(
        ua, 0x0098, texts, [&](const DelMediaReq& request, DelMediaResp& reply) {
            LOGMSG(AL_DEBUG, "DelMediaReq.volumename:%d.", request.volumename_size());
            for (const std::string& each : request.volumename()) {
                char name[MAX_NAME_LENGTH];
                copy_text(name, each);
                LOGMSG(AL_DEBUG, "to Del volumename:%s.", name);
                if (!delete_volume(ua, name)) {
                    reply.set_volumename(name);
                    return static_cast<int>(MGMT_DELETE_FAILED);
                }
            }
            return static_cast<int>(MGMT_OK);
        });
}

int process_manage_media_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {.parse_failed = "Parse the manage media  message failed.",
                                            .request = "MediaManagerCmdReq",
                                            .reply = "MediaManagerCmdResp",
                                            .done = "manage media  success."};
    enum { PRUNE = 1, PURGE = 2, PURGE_ALL = 3 };
    return answer_request<MediaManagerCmdReq, MediaManagerCmdResp>(
        ua, 0x0099, texts, [&](const MediaManagerCmdReq& request, MediaManagerCmdResp&) {
            MEDIA_DBR mr;
            if (!find_volume(ua, request.volname(), mr))
                return failure("db_get_media_record failed.", MGMT_DELETE_FAILED);
            bool purged;
            switch (request.cmdtype()) {
            case PRUNE: purged = prune_volume(ua, &mr); break;
            case PURGE:
            case PURGE_ALL: purged = purge_jobs_from_volume(ua, &mr, true); break;
            default:
                LOGMSG(AL_ERROR, "Invalid cmdtype: %d.", request.cmdtype());
                return static_cast<int>(MGMT_UNREADABLE);
            }
            return purged ? static_cast<int>(MGMT_OK) : failure("purge_jobs_from_volume failed.", MGMT_UNREADABLE);
        });
}
