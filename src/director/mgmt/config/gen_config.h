// The whole configuration that the director writes for itself, and how it comes into force: the base (base_config.h) and the
// resources of every row of the management tables (gen_resources.h).
#pragma once

#include <set>
#include <string>

struct DirJcr;

// Writes the base and everything that the catalog's management tables hold, and puts it in force. A row that the director
// can't read is named, and its resources stay as they were; without earlier ones it is left out. False: the configuration
// of before stays, or at the start comes back; nothing is lost by a catalog that doesn't answer.
//
// Rebuilds follow each other. A caller who comes while one is at work waits for the next, which serves all who wait.
bool load_conf_from_database();

// The control record of a session that nobody has opened, such as that of a rebuild; free it with free_jcr.
DirJcr* new_tmp_control_jcr(const char* name, int job_type);

// Whether the last rebuild took this row as it stands: a "client", "storage unit", "pool" or "policy". False also for one
// that is gone and that others still need.
bool is_row_in_force(const char* kind, const char* name);

// Who couldn't do without this row in the configuration in force, as messages name him: policy "nightly". Empty: nobody but
// rows of the same kind that are in `going`.
std::string user_of_row(const char* kind, const std::string& name, const std::set<std::string>& going);

// What a row of the catalog lacks, for everybody who reads the log or the messages. The change that brought it is answered
// as failed: is_row_in_force.
void report_bad_row(const std::string& row, const std::string& why);
inline constexpr char OWN_BACKUP[] = "the system's own backup"; // instead of a row
std::string row_name(const char* kind, const char* name);       // policy "nightly"
