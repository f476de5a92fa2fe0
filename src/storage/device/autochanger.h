// Tape libraries: loading and unloading drives through an outside changer program. A plain device answers at once.
#pragma once

#include "lib/core/types.h"

class DCR;
class DEVICE;

// Completes the changer device and command of each drive from its Autochanger resource. False: one has none.
bool init_autochangers();
// 1: the wanted volume is in the drive; 0: nothing was done; -1: the changer failed. `dir` may be null.
int autoload_device(DCR* dcr, bool writing, BSOCK* dir);
int get_autochanger_loaded_slot(DCR* dcr);   // -1: no autochanger, or it failed
bool unload_autochanger(DCR* dcr, int slot); // true: the drive is empty now; slot -1: whatever is loaded
bool unload_other_drive(DCR* dcr, int slot);
bool unload_dev(DCR* dcr, DEVICE* dev);
bool autochanger_cmd(DCR* dcr, BSOCK* dir, const char* operation);
void lock_changer(DCR* dcr);
void unlock_changer(DCR* dcr);

// Expands the %-codes of a command template into `out` and returns its text. `operation` may be null.
char* edit_device_codes(DCR* dcr, POOLMEM*& out, const char* command, const char* operation);
// The same for a command that open_bpipe or run_program is to run: each word of the template stays one argument,
// whatever blanks its values bring.
char* edit_device_command(DCR* dcr, POOLMEM*& out, const char* command, const char* operation);
