// Storage servers, which are hosts that run a storage daemon, and their units: the storages that the director uses
// there. A unit belongs to the server that its StorageServer names, and has the name of a row of Storage. How the
// operations behave: cats/mgmt.h.
#pragma once

#include "cats/mgmt/users.h"

inline constexpr int MAX_DEVICES_LENGTH = 5000; // device names and paths of a unit, with their NUL

// A row of ResStorageServer.
struct RESSTORAGESERVER_DBR {
    int32_t StorageServerId = 0;
    int32_t UserId = 0;
    char Name[MAX_NAME_LENGTH] = {};
    char Address[MAX_NAME_LENGTH] = {}; // of the storage daemon
    char SDPort[MAX_NAME_LENGTH] = {};
    char HostName[MAX_NAME_LENGTH] = {};
    int32_t UseHostName = 0; // not 0: its units are reached by HostName instead of their Address
    char SystemInfo[MAX_DESCRIPTION_LENGTH] = {};
    int32_t Online = 0;

    void clear() { *this = RESSTORAGESERVER_DBR(); }
};

// A row of ResStorageUnit.
struct RESSTORAGEUNIT_DBR {
    int32_t StorageUnitId = 0;
    int32_t UserId = 0;
    char Name[MAX_NAME_LENGTH] = {};
    char Address[MAX_NAME_LENGTH] = {}; // of the storage daemon
    char SDPort[MAX_NAME_LENGTH] = {};
    char Password[MAX_NAME_LENGTH] = {};  // of the director at the storage daemon
    char Device[MAX_DEVICES_LENGTH] = {}; // names, separated by commas
    char DevPath[MAX_DEVICES_LENGTH] = {};
    char MediaType[MAX_NAME_LENGTH] = {};
    int32_t Autochanger = 0;
    int32_t MaximumConcurrentJobs = 0;
    int32_t AllowCompression = 0;
    int32_t HeartbeatInterval = 0;
    char Type[MAX_NAME_LENGTH] = {};
    int32_t StorageServerId = 0;
    char StorageServer[MAX_NAME_LENGTH] = {}; // the server's name
    char Description[MAX_DESCRIPTION_LENGTH] = {};

    void clear() { *this = RESSTORAGEUNIT_DBR(); }
};

bool db_create_resstorageserver_record(JCR* jcr, B_DB* db, RESSTORAGESERVER_DBR* sr);
bool db_delete_resstorageserver_record(JCR* jcr, B_DB* db, RESSTORAGESERVER_DBR* sr); // its units stay

// Changes the server, and owner, address and port of its units. False also when it has no units: then the server was
// changed all the same.
bool db_update_resstorageserver_record(JCR* jcr, B_DB* db, RESSTORAGESERVER_DBR* sr);

// Fills UseHostName and HostName of the server that sr->Name names. The id isn't used.
bool db_get_resstorageserver_record(JCR* jcr, B_DB* db, int32_t StorageServerId, RESSTORAGESERVER_DBR* sr);

// The servers of this user, with 0 those of user 0.
bool db_list_all_resstorageserver_record(JCR* jcr, B_DB* db, alist* rlist, int32_t UserId);

bool db_create_resstorageunit_record(JCR* jcr, B_DB* db, RESSTORAGEUNIT_DBR* ur);
bool db_update_resstorageunit_record(JCR* jcr, B_DB* db, RESSTORAGEUNIT_DBR* ur);
bool db_delete_resstorageunit_record(JCR* jcr, B_DB* db, RESSTORAGEUNIT_DBR* ur);

// The units of this user, with 0 or less everybody's.
bool db_list_all_resstorageunit_record(JCR* jcr, B_DB* db, alist* rlist, int32_t UserId);
