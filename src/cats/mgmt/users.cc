// The tables User and UserGroup.
#include "cats/mgmt/users.h"

#include "cats/helpers.h"
#include "cats/mgmt/table.h"
#include "cats/rows.h"
#include "lib/messages/report.h"

namespace {

constexpr Column group_columns[] = {
    COLUMN(USERGROUP_DBR, UserGroupId, LISTED),
    COLUMN(USERGROUP_DBR, Name, INSERTED | LISTED),
    COLUMN(USERGROUP_DBR, Description),
};
constexpr ManagementTable groups = {
    .name = "UserGroup",
    .columns = group_columns,
    .record_size = sizeof(USERGROUP_DBR),
    .creating = "create usergroup record.",
    .looking = "select UserGroup:%s.",
    .inserting = "Create UserGroup:%s.",
    .created = "Create UserGroup:done.",
    .updating = "update usergroup record.",
    .listing = "list all user group record: %s.",
    .none = "No user group records.",
};

constexpr Column user_columns[] = {
    COLUMN(USER_DBR, UserId, LISTED),
    COLUMN(USER_DBR, Name, INSERTED | LISTED),
    COLUMN(USER_DBR, UserGroupId),
    COLUMN(USER_DBR, UserGroupName),
    COLUMN(USER_DBR, PassWord, ALWAYS | SECRET),
    COLUMN(USER_DBR, Permission),
    COLUMN(USER_DBR, UserType),
    COLUMN(USER_DBR, Company),
    COLUMN(USER_DBR, PhoneNumber),
    COLUMN(USER_DBR, Email),
    COLUMN(USER_DBR, RDate, INSERTED | LISTED),
    COLUMN(USER_DBR, Description),
};
constexpr ManagementTable users = {
    .name = "User",
    .columns = user_columns,
    .record_size = sizeof(USER_DBR),
    .creating = "Create User.",
    .looking = "select user:%s",
    .inserting = "Create User: %s.",
    .created = "Create User:done.",
    .updating = "update User record.",
    .listing = "list all user record: %s.",
    .none = "No user records.",
    .refusal_level = AL_DEBUG,
};

} // namespace

template<>
std::span<const Column> columns_of<USERGROUP_DBR>() {
    return group_columns;
}
template<>
std::span<const Column> columns_of<USER_DBR>() {
    return user_columns;
}

bool db_create_usergroup_record(JCR* jcr, B_DB* db, USERGROUP_DBR* gr) {
    return create_row(jcr, db, groups, gr);
}
bool db_update_usergroup_record(JCR* jcr, B_DB* db, USERGROUP_DBR* gr) {
    if (update_row(jcr, db, groups, gr)) return true;
    LOGMSG(AL_DEBUG, "Update UsergGroup failed.");
    return false;
}
bool db_delete_usergroup_record(JCR* jcr, B_DB* db, USERGROUP_DBR* gr) {
    return delete_row(jcr, db, groups, gr);
}
bool db_list_all_user_group_record(JCR* jcr, B_DB* db, alist* rlist) {
    return list_rows(jcr, db, groups, rlist, std::nullopt);
}

int32_t db_create_user_record(JCR* jcr, B_DB* db, USER_DBR* ur) {
    return create_row(jcr, db, users, ur) ? ur->UserId : 0;
}
bool db_update_user_record(JCR* jcr, B_DB* db, USER_DBR* ur) {
    if (update_row(jcr, db, users, ur)) return true;
    LOGMSG(AL_DEBUG, "Update User failed.");
    return false;
}
bool db_delete_user_record(JCR* jcr, B_DB* db, USER_DBR* ur) {
    return delete_row(jcr, db, users, ur);
}
bool db_list_all_user_record(JCR* jcr, B_DB* db, alist* rlist) {
    return list_rows(jcr, db, users, rlist, std::nullopt);
}

bool db_get_user_record(JCR* jcr, B_DB* db, USER_DBR* ur) {
    CatalogLock lock(db);
    constexpr char select[] = "SELECT UserId,Name,UserGroupId,UserGroupName,PassWord,Permission,UserType,Company,"
                              "PhoneNumber,Email,RDate,Description FROM User WHERE";
    if (ur->UserId != 0) {
        Mmsg(db->cmd, "%s User.UserId=%d", select, ur->UserId);
    } else {
        EscapedText name(jcr, db, ur->Name);
        Mmsg(db->cmd, "%s User.Name='%s'", select, name.c_str());
    }
    LOGMSG(AL_DEBUG, "Get user record: %s.", db->cmd);
    if (QUERY_DB(jcr, db, db->cmd)) {
        ResultGuard result(db);
        SQL_ROW row = sql_fetch_row(db);
        if (sql_num_rows(db) == 1 && row) {
            read_row(row, ur->UserId, ur->Name, ur->UserGroupId, ur->UserGroupName, ur->PassWord, ur->Permission,
                     ur->UserType, ur->Company, ur->PhoneNumber, ur->Email, ur->RDate, ur->Description);
            return true;
        }
        if (sql_num_rows(db) > 1) LOGMSG(AL_ERROR, "More than one User!: %d.", sql_num_rows(db));
    }
    Mmsg(db->errmsg, "User record not found in Catalog.\n");
    LOGMSG(AL_ERROR, "%s.", db->errmsg);
    return false;
}
