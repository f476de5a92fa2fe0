// Pools, storages, devices and media types.
#pragma once

#include "cats/handle.h"
#include "cats/records.h"

bool db_create_pool_record(JCR* jcr, B_DB* db, POOL_DBR* pr); // false when the name exists; sets PoolId
bool db_get_pool_record(JCR* jcr, B_DB* db, POOL_DBR* pr);    // by PoolId, or by Name when it is 0
bool db_get_pool_numvols(JCR* jcr, B_DB* db, POOL_DBR* pr);   // the same, and sets the stored NumVols right
bool db_update_pool_record(JCR* jcr, B_DB* db, POOL_DBR* pr); // counts NumVols; Name and PoolType stay

// Deletes the pool named pr->Name and the rows of all its volumes.
bool db_delete_pool_record(JCR* jcr, B_DB* db, POOL_DBR* pr);

int db_get_num_pool_records(JCR* jcr, B_DB* db);                        // -1 after a failure
bool db_get_pool_ids(JCR* jcr, B_DB* db, int* num_ids, uint32_t** ids); // free *ids with bfree when it isn't null

bool db_create_storage_record(JCR* jcr, B_DB* db, STORAGE_DBR* sr); // finds or makes it; sets `created`
bool db_update_storage_record(JCR* jcr, B_DB* db, STORAGE_DBR* sr);
bool db_create_device_record(JCR* jcr, B_DB* db, DEVICE_DBR* dr);       // false when the name exists
bool db_create_mediatype_record(JCR* jcr, B_DB* db, MEDIATYPE_DBR* mr); // false when it exists
