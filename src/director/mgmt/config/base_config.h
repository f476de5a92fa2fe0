// The configuration file that the director writes for itself: a base from the installation file `master.conf`, and
// behind it what the management tables of the catalog hold (gen_config.h). Both files lie in the folder `etc` of the
// installation (get_base_exepath in lib/process/install.h).
#pragma once

#include <string>

inline constexpr char GENERATED_CONFIG[] = "daruzuziduve.zeva";
inline constexpr char LAST_CONFIG[] = ".last"; // behind the name: the file of before the start

// Where it lies; empty when the installation folder isn't found.
std::string generated_config_path();

// What the installation file says, as resources.
std::string base_config_text();

// Writes the base alone. False when the installation folder isn't found or the file can't be written: the old one stays.
bool create_base_config();

// The same at the director's start, which needs what the installation file says now to reach the catalog. The file of
// before is kept beside until the catalog has given a new one. It stays in its place when the configuration is only to be
// tested, when a director of this installation runs, since its next reload would lose every client and job, and when the
// base can't be written.
void start_base_config(bool test);
