// The configuration file that the director writes for itself: a base from the installation file `master.conf`, and
// behind it what the management tables of the catalog hold. Both lie in the folder `etc` of the installation
// (get_base_exepath in lib/process/install.h).
#pragma once

inline constexpr char GENERATED_CONFIG[] = "daruzuziduve.zeva";

// Writes the base anew. Nothing happens when the installation folder isn't found or the file can't be written: the old
// one stays. Rebuilds serialise their calls.
void create_base_config();

// The same at the director's start. A file that is there stays when the configuration is only to be tested, and when a
// director of this installation runs: its next reload would lose every client and job.
void start_base_config(bool test);

// Writes the base and everything that the catalog's management tables hold, then reloads. False: the old configuration
// stays in force.
bool load_conf_from_database();
