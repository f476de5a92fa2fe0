// Backup policies: each becomes a Job of its name, with a file set and a schedule.
#include "cats/mgmt.h"
#include "director/mgmt/tables/rows.h"
#include "director/mgmt/tables/run_policy.h"

using namespace NET_PROTO;

namespace {

// As they go into the catalog; the request's own form has them escaped.
void log_long_texts(const BACKUPPOLICY_DBR& policy) {
    LOGMSG(AL_DEBUG, "Include:%s.", policy.Include);
    LOGMSG(AL_DEBUG, "Exclude:%s.", policy.Exclude);
    LOGMSG(AL_DEBUG, "shedule:%s.", policy.Schedule);
    LOGMSG(AL_DEBUG, "ShowSchedule:%s.", policy.ShowSchedule);
}

} // namespace

int process_list_backuppolicy_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the list backuppolicy message failed.",
        .request = "ListBackupPolicyReq",
        .reply = "ListBackupPolicyResp",
        .done = "List all backuppolicy success.",
    };
    return list_rows<ListBackupPolicyReq, ListBackupPolicyResp, BACKUPPOLICY_DBR>(
        ua, 0x0039, texts, "Get all backuppolicy record failed.",
        [&](const ListBackupPolicyReq& request, alist* rows) {
            if (!db_list_all_backuppolicy_record(ua->jcr, ua->db, rows, request.userid())) return false;
            LOGMSG(AL_TRACE, "backuppolicy Size=%d.", rows->size());
            return true;
        },
        &ListBackupPolicyResp::add_backuppolicy);
}

int process_add_backuppolicy_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the add backuppolicy message failed.",
        .request = "AddBackupPolicyReq",
        .reply = "AddBackupPolicyResp",
        .step = "process package add backuppolicy req.",
        .done = "add backuppolicy success.",
    };
    static constexpr RowChange change = {
        .failed = "db_create_backuppolicy_record failed.",
        .error = MGMT_FAILED,
        .reload_failed = "add backuppolicy failed.",
        .reserved = "invalid res name \"Restore\".",
        .reserved_name = "Restore",
        .kind = "policy",
    };
    return change_row<AddBackupPolicyReq, AddBackupPolicyResp, BACKUPPOLICY_DBR>(
        ua, 0x0040, texts, change, &AddBackupPolicyReq::backuppolicy, db_create_backuppolicy_record,
        [](BACKUPPOLICY_DBR& policy) {
            take_time(policy);
            log_long_texts(policy);
        });
}

int process_mod_backuppolicy_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the mod backuppolicy message failed.",
        .request = "ModBackupPolicyReq",
        .reply = "ModBackupPolicyResp",
        .step = "process package mod backuppolicy req.",
        .done = "mod backuppolicy success.",
    };
    static constexpr RowChange change = {
        .failed = "db_update_backuppolicy_record failed.",
        .error = MGMT_UPDATE_FAILED,
        .reload_failed = "mod backuppolicy failed.",
        .kind = "policy",
    };
    return change_row<ModBackupPolicyReq, ModBackupPolicyResp, BACKUPPOLICY_DBR>(
        ua, 0x0041, texts, change, &ModBackupPolicyReq::backuppolicy, db_update_backuppolicy_record, log_long_texts);
}

int process_del_backuppolicy_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the del backuppolicy  message failed.",
        .request = "DelBackupPolicyReq",
        .reply = "DelBackupPolicyResp",
        .step = "process package del backuppolicy  req.",
        .done = "del backuppolicy  success.",
    };
    static constexpr RowChange change = {
        .failed = "db_delete_backuppolicy_record failed.",
        .error = MGMT_DELETE_FAILED,
        .reload_failed = "del backuppolicy failed.",
    };
    return delete_rows<DelBackupPolicyReq, DelBackupPolicyResp, BACKUPPOLICY_DBR>(
        ua, 0x0042, texts, change, &DelBackupPolicyReq::backuppolicyname, db_delete_backuppolicy_record);
}

int process_run_backuppolicy_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the run backuppolicy group message failed.",
        .request = "RunBackupPolicyReq",
        .reply = "RunBackupPolicyResp",
        .step = "process package run backuppolicy  req.",
        .needs_catalog = false,
        .sequence_when_unreadable = false,
    };
    return answer_request<RunBackupPolicyReq, RunBackupPolicyResp>(
        ua, 0x0043, texts, [&](const RunBackupPolicyReq& request, RunBackupPolicyResp&) {
            return run_policy(ua, "BackupPolicy", text_of(request.backuppolicyname()), request.level());
        });
}

int process_change_backuppolicy_state_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the change backuppolicy state message failed.",
        .request = "ChangeBackupPolicyStateReq",
        .reply = "ChangeBackupPolicyStateResp",
        .step = "process package change backuppolicy state req.",
        .done = "change backuppolicy_state success.",
    };
    using Request = ChangeBackupPolicyStateReq;
    return answer_request<Request, ChangeBackupPolicyStateResp>(ua, 0x0051, texts, [&](const Request& request, auto&) {
        BACKUPPOLICY_DBR policy;
        copy_text(policy.Name, request.backuppolicyname());
        policy.Enabled = request.state();
        if (!has_job(policy.Name)) return static_cast<int>(MGMT_NO_JOB);
        if (!db_update_backuppolicy_state_record(ua->jcr, ua->db, &policy))
            return failure("db_update_backuppolicy_state_record failed.", MGMT_UPDATE_FAILED);
        enable_job(policy.Name, request.state() == 1);
        return static_cast<int>(MGMT_OK);
    });
}
