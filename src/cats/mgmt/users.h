// Users of the management console, and their groups. Both are everybody's: no list is limited to an owner.
// How the operations behave: cats/mgmt.h.
#pragma once

#include "cats/handle.h"

inline constexpr int MAX_DESCRIPTION_LENGTH = 500; // free texts of the management tables, with their NUL

// A row of UserGroup.
struct USERGROUP_DBR {
    int32_t UserGroupId = 0;
    char Name[MAX_NAME_LENGTH] = {};
    char Description[MAX_DESCRIPTION_LENGTH] = {};

    void clear() { *this = USERGROUP_DBR(); }
};

// A row of User. The group is named by id and name; nothing keeps the two in step with UserGroup.
struct USER_DBR {
    int32_t UserId = 0;
    char Name[MAX_NAME_LENGTH] = {}; // the login name
    int32_t UserGroupId = 0;
    char UserGroupName[MAX_NAME_LENGTH] = {};
    char PassWord[MAX_NAME_LENGTH] = {}; // as the console gave it
    char Permission[MAX_NAME_LENGTH] = {};
    int32_t UserType = 0;
    char Company[MAX_NAME_LENGTH] = {};
    char PhoneNumber[MAX_NAME_LENGTH] = {};
    char Email[MAX_NAME_LENGTH] = {};
    char RDate[MAX_NAME_LENGTH] = {}; // when the user was registered; only create stores it
    char Description[MAX_DESCRIPTION_LENGTH] = {};

    void clear() { *this = USER_DBR(); }
};

bool db_create_usergroup_record(JCR* jcr, B_DB* db, USERGROUP_DBR* gr);
bool db_update_usergroup_record(JCR* jcr, B_DB* db, USERGROUP_DBR* gr);
bool db_delete_usergroup_record(JCR* jcr, B_DB* db, USERGROUP_DBR* gr);
bool db_list_all_user_group_record(JCR* jcr, B_DB* db, alist* rlist);

int32_t db_create_user_record(JCR* jcr, B_DB* db, USER_DBR* ur); // the new UserId; 0 when it failed
bool db_update_user_record(JCR* jcr, B_DB* db, USER_DBR* ur);
bool db_delete_user_record(JCR* jcr, B_DB* db, USER_DBR* ur);
bool db_list_all_user_record(JCR* jcr, B_DB* db, alist* rlist);

// Reads the user of this UserId, or with 0 of this Name. False unless there is exactly one.
bool db_get_user_record(JCR* jcr, B_DB* db, USER_DBR* ur);
