// The part of the generated configuration that comes from the catalog's management tables: one resource for each client,
// storage unit and pool, and those that make a job of each policy.
//
// Each print function appends the resources of one record to `out`, and nothing when the session or the record is null.
// Every text from the catalog is quoted wherever the parser could take it for anything but a value.
#pragma once

#include <string>

#include "cats/mgmt.h"
#include "director/console/console.h"

DirJcr* new_tmp_control_jcr(const char* name, int job_type); // a control record; free it with free_jcr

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

// What a row of the catalog lacks, for everybody who reads the log or the messages. The change that brought it is answered
// as failed: is_row_in_force in base_config.h.
void report_bad_row(const std::string& row, const std::string& why);
inline constexpr char OWN_BACKUP[] = "the system's own backup"; // instead of a row
std::string row_name(const char* kind, const char* name);       // policy "nightly"
