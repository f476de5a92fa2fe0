// The configuration file that the director writes for itself: a base from the installation file `master.conf`, and
// behind it what the management tables of the catalog hold. Both lie in the folder `etc` of the installation
// (get_base_exepath in lib/process/install.h).
#pragma once

#include <set>
#include <string>

inline constexpr char GENERATED_CONFIG[] = "daruzuziduve.zeva";
inline constexpr char LAST_CONFIG[] = ".last"; // behind the name: the file of before the start

// Where it lies; empty when the installation folder isn't found.
std::string generated_config_path();

// What the installation file says, as resources.
std::string base_config_text();

// Writes the base alone. Nothing happens when the installation folder isn't found or the file can't be written: the old
// one stays.
void create_base_config();

// The same at the director's start, which needs what the installation file says now to reach the catalog. The file of
// before is kept beside until the catalog has given a new one. It stays in its place when the configuration is only to be
// tested, and when a director of this installation runs: its next reload would lose every client and job.
void start_base_config(bool test);

// Writes the base and everything that the catalog's management tables hold, and puts it in force. A row that the director
// can't read is named, and its resources stay as they were; without earlier ones it is left out. False: the configuration
// of before stays, or at the start comes back; nothing is lost by a catalog that doesn't answer.
//
// Rebuilds follow each other. A caller who comes while one is at work waits for the next, which serves all who wait.
bool load_conf_from_database();

// Whether the last rebuild took this row as it stands: a "client", "storage unit", "pool" or "policy". False also for one
// that is gone and that others still need.
bool is_row_in_force(const char* kind, const char* name);

// Who couldn't do without this row in the configuration in force, as messages name him: policy "nightly". Empty: nobody but
// rows of the same kind that are in `going`.
std::string user_of_row(const char* kind, const std::string& name, const std::set<std::string>& going);
