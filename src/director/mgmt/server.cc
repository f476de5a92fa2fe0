// What this director says of itself, a reload, and restores.
#include <sys/utsname.h>

#include "director/console/restore/pmrestore.h"
#include "director/mgmt/config/gen_config.h"
#include "director/mgmt/exchange.h"
#include "lib/core/times.h"
#include "lib/core/version.h"
#include "lib/messages/report.h"

using namespace NET_PROTO;

namespace {

// As "uname -a" prints it.
std::string system_info() {
    utsname system;
    if (uname(&system) != 0) return "Unknown system info.";
    return std::string(system.sysname) + " " + system.nodename + " " + system.release + " " + system.version + " " +
           system.machine + " GNU/Linux";
}

template<size_t SIZE>
bool fits(const char (&)[SIZE], const std::string& text) {
    return strlen(text.c_str()) < SIZE;
}

} // namespace

int process_get_serverinfo_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {.parse_failed = "Parse the get serverinfo message failed.",
                                            .request = "GetServerInfoReq",
                                            .reply = "GetServerInfoResp",
                                            .done = "get serverinfo success.",
                                            .needs_catalog = false};
    LOGMSG(AL_DEBUG, "process get serverinfo req.");
    return answer_request<GetServerInfoReq, GetServerInfoResp>(
        ua, 0x0204, texts, [&](const GetServerInfoReq&, GetServerInfoResp& reply) {
            char started[50];
            ServerInfo* info = reply.mutable_serverinfo();
            info->set_hostname(host_name);
            info->set_systeminfo(system_info());
            info->set_softversion(DOZUZE_VERSION);
            info->set_buildversion(DOZUZE_BUILD_NUMBER);
            info->set_builddate(DOZUZE_BUILD_DATE);
            info->set_serverstarttime(bstrutime(started, sizeof started, daemon_start_time));
            return static_cast<int>(MGMT_OK);
        });
}

int process_resreloadconfig_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {.parse_failed = "Parse the add ResReloadConfigReq message failed.",
                                            .request = "resReloadConfigReq",
                                            .reply = "resReloadConfigResp",
                                            .done = "resreloadconfig ok.",
                                            .needs_catalog = false};
    return answer_request<ResReloadConfigReq, ResReloadConfigResp>(
        ua, 0x0205, texts, [&](const ResReloadConfigReq&, ResReloadConfigResp&) {
            return load_conf_from_database() ? static_cast<int>(MGMT_OK)
                                             : failure("resreloadconfig failed.", MGMT_FAILED);
        });
}

int process_restore_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {.parse_failed = "Parse the add restoreReq message failed.",
                                            .request = "restoreReq",
                                            .reply = "restoreResp",
                                            .needs_catalog = false};
    return answer_request<RestoreReq, RestoreResp>(ua, 0x0206, texts, [&](const RestoreReq& request, RestoreResp&) {
        RestoreInfo info = {};
        // Cut short, these would mean another folder, or another command.
        if (!fits(info.where, request.where()) || !fits(info.before_script, request.before_script()) ||
            !fits(info.after_script, request.after_script()) || !fits(info.restore_option, request.restore_option()))
            return failure("A text of the restore request is too long.", MGMT_FAILED);
        auto take = [](const char* name, auto& field, const std::string& text) {
            copy_text(field, text);
            LOGMSG(AL_DEBUG, "req %s=%s.", name, field);
        };
        info.jobid = request.jobid();
        LOGMSG(AL_DEBUG, "req jobid:%d", info.jobid);
        take("jobresname", info.resname, request.resname());
        take("srcclient", info.srcclient, request.srcclient());
        take("desclient", info.desclient, request.desclient());
        take("where", info.where, request.where());
        take("replace", info.replace, request.replace());
        take("before_script", info.before_script, request.before_script());
        take("after_script", info.after_script, request.after_script());
        take("unit_name", info.unit_name, request.unit_name());
        copy_text(info.restore_option, request.restore_option()); // may name a password: it isn't logged
        LOGMSG(AL_DEBUG, "req restoreinfo=%s.", request.restoreinfo().c_str());
        return static_cast<int>(pm_restore_cmd(ua, &info, request.restoreinfo().c_str()) == 0 ? MGMT_OK : MGMT_FAILED);
    });
}
