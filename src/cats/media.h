// Volumes: one row of Media each.
#pragma once

#include "cats/handle.h"
#include "cats/records.h"

bool db_create_media_record(JCR* jcr, B_DB* db, MEDIA_DBR* mr); // false when the name exists; sets MediaId

// By MediaId, or by VolumeName when it is 0. With neither, MediaId becomes the number of volumes.
bool db_get_media_record(JCR* jcr, B_DB* db, MEDIA_DBR* mr);

// Writes every column of the volume named VolumeName; LastWritten only when it isn't 0, FirstWritten and LabelDate only
// when their set_ flags ask for it.
bool db_update_media_record(JCR* jcr, B_DB* db, MEDIA_DBR* mr);

// Copies the pool's defaults in the record onto the volume, or onto all of PoolId when VolumeName is empty.
bool db_update_media_defaults(JCR* jcr, B_DB* db, MEDIA_DBR* mr);

// Takes the slot from every other volume that is recorded in it. Create and update call it.
bool db_make_inchanger_unique(JCR* jcr, B_DB* db, MEDIA_DBR* mr);

// Purge removes every job that has data on the volume from the catalog, on other volumes too. Delete does the same
// unless the volume is purged already, then removes its row.
bool db_purge_media_record(JCR* jcr, B_DB* db, MEDIA_DBR* mr);
bool db_delete_media_record(JCR* jcr, B_DB* db, MEDIA_DBR* mr);

// Fills `mr` with the item-th volume (from 1) of its PoolId, StorageId, MediaType and VolStatus, best first; item -1
// gives the one that may be reused and was written longest ago. Returns the number of rows looked at; 0: there is none.
int db_find_next_volume(JCR* jcr, B_DB* db, int item, bool InChanger, MEDIA_DBR* mr);

// The volumes with the filter's Recycle and Enabled and with every other field that is set in it. Free *ids with bfree
// when it isn't null.
bool db_get_media_ids(JCR* jcr, B_DB* db, MEDIA_DBR* mr, int* num_ids, uint32_t** ids);
int db_get_num_media_records(JCR* jcr, B_DB* db); // -1 after a failure
