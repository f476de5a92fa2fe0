// The management server: requests of an outside management console, which come over the same connections as the text
// console's commands.
//
// A message is a NET_PROTO::Header in its first 15 bytes and behind it the request; both are described in
// director/proto/net_proto.proto. On the wire, numbers in little-endian order:
//
//   0D version(4) 15 length(4) 1D msgtype(4)  body
//
// A reply has the type of its request and REPLY_BIT. Each request has one handler, which answers it.
//
// Its folders are `tables` (what a console may list and change), `config` (what becomes of it: the director's configuration)
// and `relay` (what is passed on to other hosts). Volumes, jobs and the director itself have a file each.
//
// The road of a change, say a new policy: console/server.cc receives it, the table in dispatch.cc finds its handler in
// tables/backup_policies.cc, change_row in tables/rows.h stores the row (cats/mgmt.h) and has config/gen_config.cc
// write the director's configuration anew, which director/config/generation.cc reads and puts in force.
#pragma once

#include "lib/core/types.h"

struct UAContext;
struct USER_DBR;

inline constexpr int32_t MGMT_HEADER_SIZE = 15;
inline constexpr uint32_t REPLY_BIT = 0x80000000;
inline constexpr size_t MGMT_MAX_REPLY = 4000000 - MGMT_HEADER_SIZE; // a framed message takes no more

// The error numbers that handlers share. Others stand where they are used.
enum MgmtError : int {
    MGMT_OK = 0,
    MGMT_UNREADABLE = 1001,    // the request's body
    MGMT_NO_CATALOG = 1002,    // it can't be opened
    MGMT_QUERY_FAILED = 1003,  // of a list, or of the look-up of one thing
    MGMT_FAILED = 1005,        // the operation itself: a new record, the configuration after a change, a restore
    MGMT_UPDATE_FAILED = 1006, // of a record, or there is none
    MGMT_DELETE_FAILED = 1007, // the same
    MGMT_NO_STORAGE = 1008,
    MGMT_NOT_ALLOWED = 1009, // by the session's access lists
    MGMT_NO_POOL = 1011,
    MGMT_NO_JOB = 1015, // the configuration has none of that name
    MGMT_RUN_FAILED = 1018,
};

// In dispatch.cc. Offered every message that a connection receives, in ua->sock->msg. True: it was a management request
// and has been answered; `ua->quit` may have been set. False: it is something else, and nothing was done.
bool handle_sock_message(UAContext* ua);

// In login.cc. This connection has changed or deleted a user in the catalog. Every connection's login is then checked before
// its next message; whoever has changed his own password here goes on.
void note_user_change(UAContext* ua, const USER_DBR& user);
// Ends the login of a user who was deleted since then, or has a new password.
void check_login(UAContext* ua);

// --- Handlers ---------------------------------------------------------------------------------------------------------
// Each takes the session with its request in ua->sock->msg, sends exactly one reply (those of 0x0013 and 0x0097 none) and
// returns 1. exchange.h has what they share.
// login.cc
int process_keepalive_request(UAContext* ua);
int process_login_request(UAContext* ua);
// tables/users.cc
int process_list_usergroup_request(UAContext* ua);
int process_add_usergroup_request(UAContext* ua);
int process_mod_usergroup_request(UAContext* ua);
int process_del_usergroup_request(UAContext* ua);
int process_list_user_request(UAContext* ua);
int process_add_user_request(UAContext* ua);
int process_mod_user_request(UAContext* ua);
int process_del_user_request(UAContext* ua);
// tables/clients.cc
int process_list_resclient_request(UAContext* ua);
int process_add_resclient_request(UAContext* ua);
int process_mod_resclient_request(UAContext* ua);
int process_del_resclient_request(UAContext* ua);
int process_list_clientgroup_request(UAContext* ua);
int process_add_clientgroup_request(UAContext* ua);
int process_mod_clientgroup_request(UAContext* ua);
int process_del_clientgroup_request(UAContext* ua);
// tables/storages.cc
int process_list_resstorageserver_request(UAContext* ua);
int process_add_resstorageserver_request(UAContext* ua);
int process_mod_resstorageserver_request(UAContext* ua);
int process_del_resstorageserver_request(UAContext* ua);
int process_list_resstorageunit_request(UAContext* ua);
int process_add_resstorageunit_request(UAContext* ua);
int process_mod_resstorageunit_request(UAContext* ua);
int process_del_resstorageunit_request(UAContext* ua);
// tables/pools.cc
int process_list_respool_request(UAContext* ua);
int process_add_respool_request(UAContext* ua);
int process_mod_respool_request(UAContext* ua);
int process_del_respool_request(UAContext* ua);
// media.cc
int process_list_media_request(UAContext* ua);
int process_add_media_request(UAContext* ua);
int process_mod_media_request(UAContext* ua);
int process_del_media_request(UAContext* ua);
int process_manage_media_request(UAContext* ua);
// tables/backup_policies.cc
int process_list_backuppolicy_request(UAContext* ua);
int process_add_backuppolicy_request(UAContext* ua);
int process_mod_backuppolicy_request(UAContext* ua);
int process_del_backuppolicy_request(UAContext* ua);
int process_run_backuppolicy_request(UAContext* ua);
int process_change_backuppolicy_state_request(UAContext* ua);
// tables/copy_policies.cc
int process_list_copypolicy_request(UAContext* ua);
int process_add_copypolicy_request(UAContext* ua);
int process_mod_copypolicy_request(UAContext* ua);
int process_del_copypolicy_request(UAContext* ua);
int process_run_copypolicy_request(UAContext* ua);
int process_change_copypolicy_state_request(UAContext* ua);
// jobs.cc
int process_get_job_resset_request(UAContext* ua);
int process_get_joblist_request(UAContext* ua);
int process_get_joblog_request(UAContext* ua);
int process_get_runjoblist_request(UAContext* ua);
int process_cancel_job_request(UAContext* ua);
int process_del_joblog_request(UAContext* ua);
// server.cc
int process_get_serverinfo_request(UAContext* ua);
int process_resreloadconfig_request(UAContext* ua);
int process_restore_request(UAContext* ua);
// relay/storage_requests.cc
int process_search_deviceserver_request(UAContext* ua);
int process_reboot_deviceserver_request(UAContext* ua);
int process_get_all_deviceinfo_request(UAContext* ua);
int process_add_diskdevice_request(UAContext* ua);
int process_del_diskdevice_request(UAContext* ua);
int process_get_diskdevicesize_request(UAContext* ua);
int process_get_diskfileinfo_request(UAContext* ua);
int process_del_diskmediafile_request(UAContext* ua);
int process_tapemanager_cmd_request(UAContext* ua);
int process_add_clouddevice_request(UAContext* ua);
// relay/client_requests.cc
int process_search_resclient_request(UAContext* ua);
int process_netsearch_resclient_request(UAContext* ua);
int process_apm_agentinfo_request(UAContext* ua);
