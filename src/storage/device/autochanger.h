// Tape libraries: loading and unloading drives through an outside changer program. A plain device answers at once.
//
// The program may take minutes, or hang until Maximum Changer Wait is over. So whoever calls something that runs it
// holds no device mutex and no volume-list lock; the drives that it moves media in are blocked instead. One program runs
// at a time in a library, under its changer lock.
#pragma once

#include "lib/core/types.h"

class DCR;
class DEVICE;

// Completes the changer device and command of each drive from its Autochanger resource. False: one has none.
bool init_autochangers();
// A program moves this device's media. False for plain devices, and for those that have all volumes at hand.
bool has_changer_program(const DCR* dcr);

// 1: the wanted volume is in the drive; 0: nothing was done; -1: the changer failed, and a job has; SLOT_IS_EMPTY: a writing
// job's volume was carried away, as the changer itself says. `dir` may be null: then a writing job without a volume in the
// library asks its director for another one.
constexpr int SLOT_IS_EMPTY = -2;
int autoload_device(DCR* dcr, bool writing, BSOCK* dir);
int get_autochanger_loaded_slot(DCR* dcr); // 0: the drive is empty; -1: no autochanger, or it failed
// True: the drive is empty now, and its volume given up. Slot -1: whatever is loaded.
bool unload_autochanger(DCR* dcr, int slot);
// True: no other drive of the library holds the slot any more. Waits for one that is in use.
bool unload_other_drive(DCR* dcr, int slot);
bool unload_dev(DCR* dcr, DEVICE* drive); // another drive of the library; false also when it is in use or empty

// Answers "list", "listall", "slots" and "drives". False: the device has no changer, and the director was told.
bool autochanger_cmd(DCR* dcr, BSOCK* dir, const char* operation);
void lock_changer(DCR* dcr);
void unlock_changer(DCR* dcr);

// Expands the %-codes of a command template into `out` and returns its text. `operation` may be null.
char* edit_device_codes(DCR* dcr, POOLMEM*& out, const char* command, const char* operation);
// The same for a command that open_bpipe or run_program is to run: each word of the template stays one argument,
// whatever blanks its values bring.
char* edit_device_command(DCR* dcr, POOLMEM*& out, const char* command, const char* operation);
// The same about another drive and slot than the DCR's.
char* edit_device_command(DCR* dcr, POOLMEM*& out, const char* command, const char* operation, const DEVICE* drive,
                          int32_t slot);
