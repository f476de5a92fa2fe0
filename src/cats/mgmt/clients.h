// The hosts that the management console registers for backup, and the groups it sorts them into. Both belong to a user.
// How the operations behave: cats/mgmt.h.
#pragma once

#include "cats/mgmt/users.h"

// A row of ResClientGroup.
struct RESCLIENTGROUP_DBR {
    int32_t ClientGroupId = 0;
    int32_t UserId = 0;
    char Name[MAX_NAME_LENGTH] = {};
    char Description[MAX_DESCRIPTION_LENGTH] = {};

    void clear() { *this = RESCLIENTGROUP_DBR(); }
};

// A row of ResClient. The group is named by id and name; nothing keeps the two in step with ResClientGroup.
struct RESCLIENT_DBR {
    int32_t ClientId = 0;
    int32_t UserId = 0;
    char Name[MAX_NAME_LENGTH] = {};
    char Address[MAX_NAME_LENGTH] = {}; // of the file daemon
    char FDPort[MAX_NAME_LENGTH] = {};
    char Catalog[MAX_NAME_LENGTH] = {};
    char Password[MAX_NAME_LENGTH] = {}; // of the director at the file daemon
    int32_t FileRetention = 0;
    int32_t JobRetention = 0;
    int32_t AutoPrune = 0;
    int32_t MaximumConcurrentJobs = 0;
    int32_t MaximumBandwidthPerJob = 0;
    int32_t Priority = 0;
    int32_t ClientGroupId = 0;
    char ClientGroupName[MAX_NAME_LENGTH] = {};
    char HostName[MAX_NAME_LENGTH] = {};
    int32_t UseHostName = 0; // 1: reached by HostName instead of Address
    char SystemInfo[MAX_DESCRIPTION_LENGTH] = {};
    int32_t Online = 0;

    void clear() { *this = RESCLIENT_DBR(); }
};

bool db_create_resclientgroup_record(JCR* jcr, B_DB* db, RESCLIENTGROUP_DBR* gr);
bool db_update_resclientgroup_record(JCR* jcr, B_DB* db, RESCLIENTGROUP_DBR* gr);
bool db_delete_resclientgroup_record(JCR* jcr, B_DB* db, RESCLIENTGROUP_DBR* gr);

// The groups of this user, with 0 those of user 0.
bool db_list_all_resclient_group_record(JCR* jcr, B_DB* db, alist* rlist, int32_t UserId);

bool db_create_resclient_record(JCR* jcr, B_DB* db, RESCLIENT_DBR* cr);
bool db_update_resclient_record(JCR* jcr, B_DB* db, RESCLIENT_DBR* cr);
bool db_delete_resclient_record(JCR* jcr, B_DB* db, RESCLIENT_DBR* cr);

// The clients of this user, with 0 or less everybody's.
bool db_list_all_resclient_record(JCR* jcr, B_DB* db, alist* rlist, int32_t UserId);
