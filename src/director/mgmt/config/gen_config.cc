// Keeps the director's configuration in step with the catalog's management tables. Each row gives one part of the file, and
// the parser judges them. For a part that it refuses the row's earlier one stays, which it took; a new row is left out, with
// all that needs it. So a mistake in a row stops neither its own backups nor those of others.
#include "director/mgmt/config/gen_config.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "applog/clog.h"
#include "config/parse_conf.h"
#include "director/config/conf.h"
#include "director/config/generation.h"
#include "director/director.h"
#include "director/mgmt/config/base_config.h"
#include "director/mgmt/config/gen_resources.h"
#include "director/mgmt/config/policy_schedule.h"
#include "lib/core/list.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/process/install.h"

namespace {

using Name = std::pair<int, std::string>; // type and name of a resource

struct Part {
    std::string row; // as messages name it
    std::vector<Name> defines;
    std::string text = "";
    std::string fault = "";     // why the row can't be used at all
    bool is_partly_bad = false; // something that the row says was reported, and is missing in the text
    std::string rest = "";      // that text, while an earlier one stands in its place
    std::string next_run = "";  // of a policy, by what the row says
    bool left_out = false;
    int first_line = 0;
};

std::set<std::string> bad_rows; // that were reported; only the rebuild at work uses it

// --- Reading the catalog ----------------------------------------------------------------------------------------------

// Names of what the base of the configuration has.
const std::vector<Name> BASE = {
    {R_CLIENT, "default"}, {R_STORAGE, "default"}, {R_POOL, "default"}, {R_FILESET, "default"}, {R_JOB, "Restore"}};

const char* kind_of(int resource_type) {
    switch (resource_type) {
    case R_CLIENT: return "client";
    case R_POOL: return "pool";
    case R_STORAGE: return "storage unit";
    default: return "policy";
    }
}

// The items by which a Job or a Pool names what other rows make: the parser's tables have them all.
std::vector<const RES_ITEM*> references_of(int resource_type) {
    std::vector<const RES_ITEM*> references;
    for (const RES_ITEM* item = resource_type == R_JOB ? job_items : pool_items; item->name; item++) {
        bool names_resource = item->handler == store_res || item->handler == store_alist_res;
        if (names_resource && (item->code == R_CLIENT || item->code == R_POOL || item->code == R_STORAGE))
            references.push_back(item);
    }
    return references;
}

// What the text names of others, in its lines "   Next Pool = VALUE".
std::vector<Name> needs_of(const std::string& text) {
    static const std::map<std::string, int> types = [] {
        std::map<std::string, int> found;
        for (int user : {R_JOB, R_POOL}) {
            for (const RES_ITEM* item : references_of(user)) found[item->name] = item->code;
        }
        return found;
    }();
    std::vector<Name> needs;
    for (size_t begin = 0, end; (end = text.find('\n', begin)) != text.npos; begin = end + 1) {
        std::string_view line(text.data() + begin, end - begin);
        const size_t equals = line.find(" = ");
        if (!line.starts_with("   ") || equals == line.npos) continue;
        std::string keyword, name;
        for (char ch : line.substr(0, equals)) {
            if (ch != ' ') keyword += static_cast<char>(tolower(ch));
        }
        const auto type = types.find(keyword);
        if (type == types.end()) continue;
        bool literal = false;
        for (char ch : line.substr(equals + 3)) {
            if (literal || (ch != '"' && ch != '\\')) name += ch;
            literal = ch == '\\' && !literal;
        }
        needs.push_back({type->second, name});
    }
    return needs;
}

// The resources that the row has in this configuration, as text; empty when it hasn't them.
std::string text_in(const std::string& configuration, const Part& part) {
    size_t name = part.text.find("   Name = ");
    size_t begin =
        name == part.text.npos ? name : configuration.find(part.text.substr(0, part.text.find('\n', name) + 1));
    if (begin == configuration.npos) return "";
    size_t resources = part.defines.size();
    bool quoted = false;
    for (size_t at = begin + 1; at < configuration.size(); at++) {
        char ch = configuration[at];
        if (quoted && ch == '\\') {
            at++;
        } else if (ch == '"') {
            quoted = !quoted;
        } else if (!quoted && ch == '}' && configuration[at - 1] == '\n' && --resources == 0) {
            return configuration.substr(begin, at - begin) + "}\n";
        }
    }
    return "";
}

class Tables {
public:
    explicit Tables(UAContext* ua) : ua_(ua) {}

    // False when a list can't be had: what is missing then isn't known.
    bool read() {
        return read_clients() && read_units() && read_pools() && read_backup_policies() && read_copy_policies() &&
               read_own_backup();
    }
    std::vector<Part> parts;

private:
    template<class Record, class List, class Add>
    bool each_row(const char* failed, List list, Add add) {
        alist rows(1000);
        if (!list(&rows)) {
            DMSG(100, "%s failed.\n", failed);
            EMSG(M_ERROR, -1, "%s failed: %s", failed, db_strerror(ua_->db));
            return false;
        }
        for (int i = 0; i < rows.size(); i++) add(static_cast<Record*>(rows.get(i)));
        return true;
    }

    bool read_clients() {
        return each_row<RESCLIENT_DBR>(
            "db_list_all_resclient_record",
            [&](alist* rows) { return db_list_all_resclient_record(ua_->jcr, ua_->db, rows, 0); },
            [&](RESCLIENT_DBR* client) {
                Part part{row_name("client", client->Name), {{R_CLIENT, client->Name}}};
                print_resclient_resource(ua_, part.text, client);
                parts.push_back(std::move(part));
            });
    }

    bool read_units() {
        return each_row<RESSTORAGEUNIT_DBR>(
            "db_list_all_resstorageunit_record",
            [&](alist* rows) { return db_list_all_resstorageunit_record(ua_->jcr, ua_->db, rows, 0); },
            [&](RESSTORAGEUNIT_DBR* unit) {
                Part part{row_name("storage unit", unit->Name), {{R_STORAGE, unit->Name}}};
                print_resstorageunit_resource(ua_, part.text, unit);
                parts.push_back(std::move(part));
            });
    }

    bool read_pools() {
        return each_row<RESPOOL_DBR>(
            "db_list_all_respool_record",
            [&](alist* rows) {
                bool good = db_list_all_respool_record(ua_->jcr, ua_->db, rows, 0, true);
                for (int i = 0; i < rows->size(); i++)
                    pool_names_.insert(static_cast<RESPOOL_DBR*>(rows->get(i))->Name);
                return good;
            },
            [&](RESPOOL_DBR* pool) {
                Part part{row_name("pool", pool->Name), {{R_POOL, pool->Name}}};
                for (char* other : {pool->ScratchPool, pool->RecyclePool}) {
                    if (!*other || pool_names_.count(other)) continue;
                    report_bad_row(part.row, "there is no pool \"" + std::string(other) + "\" for its volumes");
                    *other = 0;
                }
                print_respool_resource(ua_, part.text, pool);
                part.is_partly_bad = pool->Recycle && !retention_days(pool->VolumeRetention);
                parts.push_back(std::move(part));
            });
    }

    bool read_backup_policies() {
        return each_row<BACKUPPOLICY_DBR>(
            "db_list_all_backuppolicy_record",
            [&](alist* rows) { return db_list_all_backuppolicy_record(ua_->jcr, ua_->db, rows, 0); },
            [&](BACKUPPOLICY_DBR* policy) {
                Part part{row_name("policy", policy->Name), job_names(policy->Name)};
                part.defines.push_back({R_FILESET, policy->Name + std::string("_FileSet")});
                print_backuppolicy_resource(ua_, part.text, policy);
                part.is_partly_bad = bad_rows.count(part.row) > 0;
                if (!saves_anything(policy)) part.fault = "it names nothing to save";
                char next[NEXT_RUN_SIZE];
                if (policy->Schedule && *policy->Schedule && getnextruntime(next, policy->Schedule)) {
                    LOGMSG(AL_DEBUG, "next run info:%s", next);
                    part.next_run = next;
                }
                policy->free_buffers();
                parts.push_back(std::move(part));
            });
    }

    bool read_copy_policies() {
        return each_row<COPYPOLICY_DBR>(
            "db_list_all_copypolicy_record",
            [&](alist* rows) { return db_list_all_copypolicy_record(ua_->jcr, ua_->db, rows, 0); },
            [&](COPYPOLICY_DBR* policy) {
                Part part{row_name("policy", policy->Name), job_names(policy->Name)};
                print_copypolicy_resource(ua_, part.text, policy);
                part.is_partly_bad = bad_rows.count(part.row) > 0;
                policy->free_buffers();
                parts.push_back(std::move(part));
            });
    }

    // Settings that don't name a pool and a unit are no reason to give up the rest.
    bool read_own_backup() {
        SysBackupInfo info;
        if (!db_get_sysbackupinfo_record(ua_->jcr, ua_->db, &info)) {
            DMSG(100, "db_get_sysbackupinfo_record failed.\n");
            if (info.SysBackupEnable == 1) report_bad_row(OWN_BACKUP, "its pool or storage unit is unknown");
        } else if (info.SysBackupEnable == 1) {
            Part part{OWN_BACKUP, job_names("dozuze_sysbackup")};
            part.defines.push_back({R_FILESET, "dozuze_sysbackup_FileSet"});
            print_backupsysinfo_job(part.text, &info);
            parts.push_back(std::move(part));
        }
        return true;
    }

    static std::vector<Name> job_names(const std::string& policy) {
        return {{R_JOB, policy}, {R_SCHEDULE, policy + "_Schedule"}};
    }

    UAContext* ua_;
    std::set<std::string> pool_names_;
};

// --- Putting it in force ----------------------------------------------------------------------------------------------

// Parts that the parser has refused, by their texts: a row that stays bad costs one more parse only once.
std::map<std::string, std::string> refused_texts; // and why; only the rebuild at work uses it

std::string on_one_line(const std::string& text) {
    std::string line;
    for (char ch : text) {
        bool blank = isspace(static_cast<unsigned char>(ch));
        if (!blank || (!line.empty() && line.back() != ' ')) line += blank ? ' ' : ch;
    }
    return line;
}

// The parts of one rebuild on their way into force.
class Rebuild {
public:
    // `in_force`: the configuration of now, whose parts stay for rows that can't be used.
    Rebuild(std::vector<Part>& parts, const std::string& in_force) : parts_(parts), in_force_(in_force) {}

    // Writes the file and reloads it, until the parser takes what is left.
    bool put_in_force(const std::string& path);

private:
    std::string earlier_text(const Part& part);
    void refuse(Part& part, const std::string& why);
    void leave_out_incomplete();

    std::vector<Part>& parts_;
    const std::string& in_force_;
};

// A policy's Job stays as it is, also when it was switched off or on since that text was written.
std::string Rebuild::earlier_text(const Part& part) {
    constexpr std::string_view STATE = "\n   enabled = ";
    std::string earlier = text_in(in_force_, part);
    const size_t state = earlier.rfind(STATE);
    if (state == earlier.npos) return earlier;
    ConfigGeneration* generation = pin_configuration();
    RES* job = find_resource(generation, R_JOB, part.defines.front().second.c_str());
    if (job) {
        const size_t begin = state + STATE.size();
        earlier.replace(begin, earlier.find('\n', begin) - begin, reinterpret_cast<JOB*>(job)->enabled ? "yes" : "no");
    }
    unpin_configuration(generation);
    return earlier;
}

void Rebuild::refuse(Part& part, const std::string& why) {
    if (!part.rest.empty()) {
        part.text = std::exchange(part.rest, "");
        return;
    }
    std::string earlier = earlier_text(part);
    part.left_out = earlier.empty() || earlier == part.text || refused_texts.count(earlier) > 0;
    report_bad_row(part.row, part.left_out ? why : why + " (what it said before stays in force)");
    if (!part.left_out) part.text = earlier;
}

// Leaves out what names a resource that isn't there, and what would be there twice.
void Rebuild::leave_out_incomplete() {
    std::map<Name, int> defined;
    for (const Name& name : BASE) defined[name] = 1;
    for (Part& part : parts_) {
        if (part.left_out) continue;
        bool twice =
            std::any_of(part.defines.begin(), part.defines.end(), [&](const Name& n) { return defined.count(n); });
        if (twice) {
            part.left_out = true;
            report_bad_row(part.row, "something else has this name");
            continue;
        }
        for (const Name& name : part.defines) defined[name] = 1;
    }
    for (bool changed = true; changed;) { // what goes may take others along
        changed = false;
        for (Part& part : parts_) {
            if (part.left_out) continue;
            for (const Name& name : needs_of(part.text)) {
                if (defined.count(name)) continue;
                bad_rows.insert(row_name(kind_of(name.first), name.second.c_str()));
                refuse(part, "there is no " + std::string(res_to_str(name.first)) + " \"" + name.second + "\"");
                if (part.left_out) {
                    for (const Name& gone : part.defines) defined.erase(gone);
                }
                changed = true;
                break;
            }
        }
    }
}

std::string assemble(std::vector<Part>& parts) {
    std::string text = base_config_text();
    int line = 1 + static_cast<int>(std::count(text.begin(), text.end(), '\n'));
    for (Part& part : parts) {
        if (part.left_out) continue;
        part.first_line = line;
        line += static_cast<int>(std::count(part.text.begin(), part.text.end(), '\n'));
        text += part.text;
    }
    return text;
}

Part* part_of_line(std::vector<Part>& parts, int line) {
    Part* found = nullptr;
    for (Part& part : parts) {
        if (!part.left_out && part.first_line <= line) found = &part;
    }
    return found;
}

bool Rebuild::put_in_force(const std::string& path) {
    for (Part& part : parts_) {
        auto known = refused_texts.find(part.text);
        if (known != refused_texts.end()) part.fault = known->second;
        if (!part.fault.empty()) {
            refuse(part, part.fault);
        } else if (std::string earlier = part.is_partly_bad ? earlier_text(part) : ""; !earlier.empty()) {
            report_bad_row(part.row, "what it said before stays in force");
            part.rest = std::exchange(part.text, earlier);
        }
    }
    for (;;) {
        leave_out_incomplete();
        if (!replace_file(path, assemble(parts_))) {
            EMSG(M_ERROR, -1, "Cannot write %s\n", path.c_str());
            return false;
        }
        int line;
        std::string fault;
        if (reload_configEx(&line, &fault)) return true;
        Part* bad = line > 0 ? part_of_line(parts_, line) : nullptr;
        if (!bad) {
            if (line > 0) EMSG(M_ERROR, -1, "%s", fault.c_str());
            return false;
        }
        fault = on_one_line(fault);
        refused_texts[bad->text] = fault;
        refuse(*bad, fault);
    }
}

void store_next_runs(UAContext* ua, const std::map<std::string, std::string>& next_runs) { // by the names of policies
    static std::map<std::string, std::string> stored; // by the rebuilds of this process
    bool begun = false;
    for (const auto& [policy, next] : next_runs) {
        auto known = stored.find(policy);
        if (known != stored.end() && known->second == next) continue;
        if (!begun) db_start_transaction(ua->jcr, ua->db);
        begun = true;
        if (db_update_backuppolicy_next_runtime(ua->jcr, ua->db, policy.c_str(), static_cast<int>(policy.size()),
                                                next.c_str(), static_cast<int>(next.size())))
            stored[policy] = next;
    }
    if (begun) db_end_transaction(ua->jcr, ua->db);
    std::erase_if(stored, [&](const auto& row) { return !next_runs.count(row.first); });
}

bool rebuild_from_catalog(const std::string& path) {
    DirJcr* jcr = new_tmp_control_jcr("-Console-", 'U');
    UAContext* ua = new_ua_context(jcr);
    ua->conn_kind = ConnectionKind::management; // nobody reads what a console would be told
    const std::optional<std::string> before = read_file(path);
    bool good = false;
    Tables tables(ua);
    bad_rows.clear();
    if (!before) {
        EMSG(M_ERROR, -1, "Cannot read %s\n", path.c_str());
    } else if (!open_client_db(ua)) {
        DMSG(100, "open_client_db failed.\n");
    } else if (tables.read()) {
        std::set<std::string> texts; // of the rows as they are
        for (const Part& part : tables.parts) texts.insert(part.text);
        const std::string full = read_file(path + LAST_CONFIG).value_or(*before); // at the start that is only the base
        good = Rebuild(tables.parts, full).put_in_force(path);
        if (!good) replace_file(path, *before);
        std::erase_if(refused_texts, [&](const auto& refused) { return !texts.count(refused.first); });
        std::map<std::string, std::string> next_runs;
        for (const Part& part : tables.parts) { // a schedule that isn't in force says nothing
            if (!part.next_run.empty() && !part.left_out && texts.count(part.text))
                next_runs[part.defines.front().second] = part.next_run;
        }
        if (good) store_next_runs(ua, next_runs);
    }
    close_db(ua);
    free_ua_context(ua);
    free_jcr(jcr);
    return good;
}

// Whether this director reads its configuration from there, by whatever name.
bool is_followed(const std::string& path) {
    char followed[MAX_CONFIG_PATH];
    find_config_file(configfile, followed, sizeof followed);
    struct stat ours, theirs;
    return stat(path.c_str(), &ours) == 0 && stat(followed, &theirs) == 0 && ours.st_ino == theirs.st_ino &&
           ours.st_dev == theirs.st_dev;
}

bool rebuild() {
    std::string path = generated_config_path();
    if (path.empty()) {
        DMSG(100, "get_base_exepath failed.\n");
        return false;
    }
    if (!is_followed(path)) {
        LOGMSG(AL_WARNING, "This director follows %s, not what the management tables say.", configfile);
        return false;
    }
    std::string last = path + LAST_CONFIG;
    if (rebuild_from_catalog(path)) {
        unlink(last.c_str());
        return true;
    }
    if (access(last.c_str(), F_OK) == 0) { // the start: only the base is in force
        EMSG(M_WARNING, -1, "The catalog gives no configuration: that of before the start stays in force.\n");
        if (rename(last.c_str(), path.c_str()) == 0 && !reload_configEx()) { // that takes no room on a full disk
            rename(path.c_str(), last.c_str());
            create_base_config();
        }
    }
    return false;
}

// --- One rebuild for all who wait -------------------------------------------------------------------------------------

pthread_mutex_t rebuild_mutex = PTHREAD_MUTEX_INITIALIZER; // guards these; not held while a rebuild is at work
pthread_cond_t rebuild_ended = PTHREAD_COND_INITIALIZER;
uint64_t begun, ended; // numbers of the last rebuild that began, and that ended
bool last_result;
std::set<std::string> last_bad_rows;

} // namespace

DirJcr* new_tmp_control_jcr(const char* name, int job_type) {
    return new_control_jcr(name, job_type);
}

bool load_conf_from_database() {
    MutexGuard guard(rebuild_mutex);
    uint64_t wanted = begun + 1; // the one at work may have read the catalog too early
    while (ended < wanted && begun != ended) pthread_cond_wait(&rebuild_ended, &rebuild_mutex);
    if (ended >= wanted) return last_result;
    begun++;
    guard.unlock();
    bool result = rebuild();
    MutexGuard again(rebuild_mutex);
    ended = begun;
    last_result = result;
    last_bad_rows = bad_rows;
    pthread_cond_broadcast(&rebuild_ended);
    return result;
}

bool is_row_in_force(const char* kind, const char* name) {
    MutexGuard guard(rebuild_mutex);
    return !last_bad_rows.count(row_name(kind, name));
}

std::string user_of_row(const char* kind, const std::string& name, const std::set<std::string>& going) {
    auto names_it = [&](const RES* user, const RES_ITEM* item) {
        // The record has it where the parser's scratch record has it.
        const char* field = reinterpret_cast<const char*>(user) +
                            (static_cast<const char*>(item->value) - reinterpret_cast<const char*>(&res_all));
        auto is_it = [&](const RES* named) { return named && named->name == name; };
        if (item->handler == store_res) return is_it(*reinterpret_cast<const RES* const*>(field));
        for (const RES* named : items_of<RES>(*reinterpret_cast<const alist* const*>(field))) {
            if (is_it(named)) return true;
        }
        return false;
    };
    std::string user;
    ConfigGeneration* generation = pin_configuration();
    for (int type : {R_JOB, R_POOL}) {
        std::vector<const RES_ITEM*> references = references_of(type);
        std::erase_if(references, [&](const RES_ITEM* item) { return strcmp(kind_of(item->code), kind) != 0; });
        for (RES* one = first_resource(generation, type); one && user.empty(); one = one->next) {
            if (strcmp(kind_of(type), kind) == 0 && going.count(one->name)) continue;
            if (std::any_of(references.begin(), references.end(), [&](auto* item) { return names_it(one, item); }))
                user = row_name(kind_of(type), one->name);
        }
    }
    unpin_configuration(generation);
    return user;
}

std::string row_name(const char* kind, const char* name) {
    return std::string(kind) + " \"" + name + "\"";
}

void report_bad_row(const std::string& row, const std::string& why) {
    bad_rows.insert(row);
    LOGMSG(AL_ERROR, "Configuration from the catalog, %s: %s", row.c_str(), why.c_str());
    EMSG(M_ERROR, -1, "Configuration from the catalog, %s: %s\n", row.c_str(), why.c_str());
}
