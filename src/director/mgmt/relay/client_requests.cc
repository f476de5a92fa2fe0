// Requests that are passed on to client hosts.
#include "director/mgmt/relay/relay.h"

using namespace NET_PROTO;

namespace {

constexpr size_t LONGEST_MESSAGE = 499; // that a file daemon takes; a cut one would mean something else

} // namespace

int process_search_resclient_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {.parse_failed = "Parse the search resclient message failed.",
                                            .request = "SearchResClientReq",
                                            .reply = "SearchResClientResp",
                                            .needs_catalog = false};
    enum { NO_CONNECTION = 1021, NOT_SENT = 1022, NO_DESCRIPTION = 1023 };
    return answer_request<SearchResClientReq, SearchResClientResp, client_process_retinfo<SearchResClientResp>>(
        ua, 0x0012, texts, [&](const SearchResClientReq& request, SearchResClientResp& reply) {
            LOGMSG(AL_DEBUG, "sequence=%s", text_of(request.sequence()).c_str());
            RelayOrder order = {.kind = DaemonKind::client,
                                .address = text_of(request.clientip()),
                                .port = text_of(request.clientport()),
                                .type = 1,
                                .command = "\"\"",
                                .errors = {NO_CONNECTION, NOT_SENT, MGMT_UNREADABLE}};
            bool complete = false;
            SearchClient* found = reply.mutable_searchclient();
            int error = relay(ua, order, [&](const char* line) {
                if (!read_description(ua, line, found)) return;
                found->set_ipaddr(order.address);
                found->set_port(order.port);
                complete = true;
            });
            if (error) return error;
            if (!complete) return failure("No valid msg from client.", NO_DESCRIPTION);
            LOGMSG(AL_DEBUG, "Get client info success.");
            return static_cast<int>(MGMT_OK);
        });
}

// Takes the request and says nothing.
int process_netsearch_resclient_request(UAContext*) {
    return 1;
}

int process_apm_agentinfo_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = {.parse_failed = "Parse the agentinfo message failed.",
                                            .request = "ApmAgentInfoReq",
                                            .reply = "ApmAgentInfoResp",
                                            .done = "Apm agentinfo success.",
                                            .needs_catalog = false};
    enum { NO_CONNECTION = 3001, NOT_SENT = 1022 };
    return answer_request<ApmAgentInfoReq, ApmAgentInfoResp, client_process_retinfo<ApmAgentInfoResp>>(
        ua, 0x0019, texts, [&](const ApmAgentInfoReq& request, ApmAgentInfoResp& reply) {
            std::string message = text_of(request.agentmsg());
            if (message.size() > LONGEST_MESSAGE) return static_cast<int>(NOT_SENT);
            RelayOrder order = {.kind = DaemonKind::client,
                                .address = text_of(request.clientip()),
                                .port = text_of(request.clientport()),
                                .type = 2,
                                .command = without_blanks(message),
                                .errors = {NO_CONNECTION, NOT_SENT, MGMT_UNREADABLE},
                                .secret = true}; // targets travel with their passwords
            return relay(ua, order, [&](const char* line) { reply.add_agentresult(line); });
        });
}
