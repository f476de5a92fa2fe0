// The update command's parts. Each changes the rows that it names and nothing else of them, since running jobs write to
// the same rows; it tells the console what it has set, or why it didn't.
#pragma once

#include "director/console/console.h"

void update_volume(UAContext* ua); // what the arguments ask for, else a menu (update_volume.cc, update_menu.cc)
void update_volume_by_menu(UAContext* ua);

// --- Settings of one volume (update_volume.cc). The record is brought up to date.
using VolumeSetter = void(UAContext* ua, const char* value, MEDIA_DBR* mr);
VolumeSetter update_volstatus, update_volretention, update_voluseduration, update_volmaxjobs, update_volmaxfiles,
    update_volmaxbytes, update_volrecycle, update_volinchanger, update_volslot, update_volenabled,
    update_vol_recyclepool, update_vol_actiononpurge;
void update_volfiles(UAContext* ua, uint32_t files, MEDIA_DBR* mr);

// --- Volumes and pools (update_pool.cc)
VolumeSetter update_vol_pool; // moves it to the pool of that name

// The settings that a volume takes over from its pool: for one volume, for all of a pool, for all.
void update_vol_from_pool(UAContext* ua, MEDIA_DBR* mr);
void update_all_vols_from_pool(UAContext* ua, const char* pool_name);
void update_all_vols(UAContext* ua);

// Reads the pool of that name. False when there is none or the session may not use it: it was told so, and isn't asked
// for another one.
bool find_pool(UAContext* ua, const char* name, POOL_DBR* pr);
