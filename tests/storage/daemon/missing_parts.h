// Stand-ins for the parts of the daemon that aren't there yet: reservation, volume list, bootstrap.
#pragma once
#include "storage/daemon/reservation.h"
#include "storage/daemon/volume_list.h"
#include "storage/storage.h"
#include "storage/volume/bootstrap.h"

void init_reservations_lock() {}
void term_reservations_lock() {}
void _lock_reservations(const char*, int) {}
void _unlock_reservations() {}
void release_reserve_messages(SD_JCR*) {}
void create_volume_lists() {}
void free_volume_lists() {}
void _lock_volumes(const char*, int) {}
void _unlock_volumes() {}
bool volume_unused(DCR*) {
    return true;
}
bool free_volume(DEVICE*) {
    return true;
}
void DCR::unreserve_device(bool) {}
void DCR::clear_reserved() {}
void free_restore_volume_list(SD_JCR*) {}
void create_restore_volume_list(SD_JCR*) {}
void free_bsr(BSR*) {}
BSR* parse_bsr(SD_JCR*, const char*) {
    return nullptr;
}
