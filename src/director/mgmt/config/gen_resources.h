// The part of the generated configuration that comes from the catalog's management tables: one resource for each client,
// storage unit and pool, and those that make a job of each policy.
//
// Each print function appends the resources of one record to `out`, and nothing when the session or the record is null.
// Every text from the catalog is quoted wherever the parser could take it for anything but a value. What a row lacks is
// told by report_bad_row.
#pragma once

#include <string>

#include "cats/mgmt.h"
#include "director/console/console.h"

void print_resclient_resource(UAContext* ua, std::string& out, const RESCLIENT_DBR* client);
void print_resstorageunit_resource(UAContext* ua, std::string& out, const RESSTORAGEUNIT_DBR* unit);
void print_respool_resource(UAContext* ua, std::string& out, const RESPOOL_DBR* pool);
void print_backuppolicy_resource(UAContext* ua, std::string& out, const BACKUPPOLICY_DBR* policy);
bool saves_anything(const BACKUPPOLICY_DBR* policy); // one of its include items can be used
void print_copypolicy_resource(UAContext* ua, std::string& out, const COPYPOLICY_DBR* policy);
void print_backupsysinfo_job(std::string& out, const SysBackupInfo* info);

// The channels that a database's include item asks for: the larger of the tenth and the eleventh number in its fourth
// field. 1 without a text, 0 when it has no such field.
int GetChanelNums(const char* command);
