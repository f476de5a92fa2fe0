// Clients, file sets and the counters of variable expansion.
#pragma once

#include "cats/handle.h"
#include "cats/records.h"

bool db_create_client_record(JCR* jcr, B_DB* db, CLIENT_DBR* cr); // finds it by Name (and takes its Uname) or makes it
bool db_update_client_record(JCR* jcr, B_DB* db, CLIENT_DBR* cr); // makes it when needed; `cr` isn't changed
bool db_get_client_record(JCR* jcr, B_DB* db, CLIENT_DBR* cr);    // by ClientId, or by Name when it is 0

// In the order of their names. Free *ids with bfree when it isn't null.
bool db_get_client_ids(JCR* jcr, B_DB* db, int* num_ids, uint32_t** ids);

bool db_create_fileset_record(JCR* jcr, B_DB* db, FILESET_DBR* fsr); // finds it by FileSet and MD5 or makes it

// By FileSetId, or the newest of the name when it is 0. Its id; 0: none.
int db_get_fileset_record(JCR* jcr, B_DB* db, FILESET_DBR* fsr);

bool db_create_counter_record(JCR* jcr, B_DB* db, COUNTER_DBR* cr); // reads it, or makes it
bool db_get_counter_record(JCR* jcr, B_DB* db, COUNTER_DBR* cr);
bool db_update_counter_record(JCR* jcr, B_DB* db, COUNTER_DBR* cr);
