// Copy policies: each becomes a Job that copies or migrates what backups have written.
#include "cats/mgmt.h"
#include "director/mgmt/tables/rows.h"
#include "director/mgmt/tables/run_policy.h"

using namespace NET_PROTO;

namespace {

void prepare(COPYPOLICY_DBR& policy) {
    take_time(policy);
    LOGMSG(AL_DEBUG, "shedule:%s.", policy.Schedule);
}

} // namespace

int process_list_copypolicy_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the list copypolicy message failed.",
        .request = "ListCopyPolicyReq",
        .reply = "ListCopyPolicyResp",
        .done = "List all copypolicy success.",
    };
    return list_rows<ListCopyPolicyReq, ListCopyPolicyResp, COPYPOLICY_DBR>(
        ua, 0x0056, texts, "Get all copypolicy record failed.",
        [&](const ListCopyPolicyReq& request, alist* rows) {
            if (!db_list_all_copypolicy_record(ua->jcr, ua->db, rows, request.userid())) return false;
            LOGMSG(AL_DEBUG, "copypolicy Size=%d.", rows->size());
            return true;
        },
        &ListCopyPolicyResp::add_copypolicy);
}

int process_add_copypolicy_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the add copypolicy message failed.",
        .request = "AddCopyPolicyReq",
        .reply = "AddCopyPolicyResp",
        .step = "process package add copypolicy req.",
        .done = "add copypolicy success.",
        .unreadable = 1000,
    };
    static constexpr RowChange change = {
        .failed = "db_create_copypolicy_record failed.",
        .error = MGMT_FAILED,
        .reload_failed = "add copypolicy failed.",
        .reserved = "invalid res name \"Restore\".",
        .reserved_name = "Restore",
        .kind = "policy",
    };
    return change_row<AddCopyPolicyReq, AddCopyPolicyResp, COPYPOLICY_DBR>(
        ua, 0x0057, texts, change, &AddCopyPolicyReq::copypolicy, db_create_copypolicy_record, prepare);
}

int process_mod_copypolicy_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the mod copypolicy message failed.",
        .request = "ModCopyPolicyReq",
        .reply = "ModCopyPolicyResp",
        .step = "process package mod copypolicy req.",
        .done = "update copypolicy success.",
    };
    static constexpr RowChange change = {
        .failed = "db_update_copypolicy_record failed.",
        .error = MGMT_FAILED,
        .reload_failed = "mod copypolicy failed.",
        .kind = "policy",
    };
    return change_row<ModCopyPolicyReq, ModCopyPolicyResp, COPYPOLICY_DBR>(
        ua, 0x0058, texts, change, &ModCopyPolicyReq::copypolicy, db_update_copypolicy_record, prepare);
}

int process_del_copypolicy_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the del copypolicy  message failed.",
        .request = "DelCopyPolicyReq",
        .reply = "DelCopyPolicyResp",
        .step = "process package del copypolicy  req.",
        .done = "del copypolicy  success.",
        .unreadable = 1000,
    };
    static constexpr RowChange change = {
        .failed = "db_delete_copypolicy_record failed.",
        .error = MGMT_DELETE_FAILED,
        .reload_failed = "del copypolicy failed.",
    };
    return delete_rows<DelCopyPolicyReq, DelCopyPolicyResp, COPYPOLICY_DBR>(
        ua, 0x0059, texts, change, &DelCopyPolicyReq::copypolicyname, db_delete_copypolicy_record);
}

int process_run_copypolicy_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the run copypolicy group message failed.",
        .request = "RunCopyPolicyReq",
        .reply = "RunCopyPolicyResp",
        .step = "process package run copypolicy  req.",
        .needs_catalog = false,
        .sequence_when_unreadable = false,
    };
    return answer_request<RunCopyPolicyReq, RunCopyPolicyResp>(
        ua, 0x0060, texts, [&](const RunCopyPolicyReq& request, RunCopyPolicyResp&) {
            return run_policy(ua, "CopyPolicy", text_of(request.copypolicyname()), request.level());
        });
}

int process_change_copypolicy_state_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {
        .parse_failed = "Parse the change copypolicy state message failed.",
        .request = "ChangeCopyPolicyStateReq",
        .reply = "ChangeCopyPolicyStateResp",
        .step = "process package change copypolicy state req.",
        .done = "change copypolicy state success.",
    };
    using Request = ChangeCopyPolicyStateReq;
    return answer_request<Request, ChangeCopyPolicyStateResp>(ua, 0x0061, texts, [&](const Request& request, auto&) {
        COPYPOLICY_DBR policy;
        copy_text(policy.Name, request.copypolicyname());
        policy.Enabled = request.state();
        if (!has_job(policy.Name)) return static_cast<int>(MGMT_NO_JOB);
        if (!db_update_copypolicy_state_record(ua->jcr, ua->db, &policy))
            return failure("db_update_copypolicy_state_record failed.", MGMT_UPDATE_FAILED);
        enable_job(policy.Name, request.state() == 1);
        return static_cast<int>(MGMT_OK);
    });
}
