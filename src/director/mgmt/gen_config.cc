// Keeps the director's configuration in step with the catalog's management tables. Each row gives one part of the file;
// the parser judges them, and a part that it refuses is left out, with all that needs it. So no row can keep another one
// from being backed up.
#include "director/mgmt/gen_config.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <set>
#include <vector>

#include "applog/clog.h"
#include "config/parse_conf.h"
#include "director/config/generation.h"
#include "director/director.h"
#include "director/mgmt/base_config.h"
#include "director/mgmt/policy_schedule.h"
#include "lib/core/list.h"
#include "lib/messages/report.h"
#include "lib/process/install.h"

namespace {

using Name = std::pair<int, std::string>; // type and name of a resource

struct Part {
    std::string row; // as messages name it
    std::string text;
    std::vector<Name> defines;
    std::vector<Name> needs;
    bool left_out = false;
    int first_line = 0;
};

std::string named(const char* kind, const char* name) {
    return std::string(kind) + " \"" + name + "\"";
}

// --- Reading the catalog ----------------------------------------------------------------------------------------------

// Names of what the base of the configuration has.
const std::vector<Name> BASE = {
    {R_CLIENT, "default"}, {R_STORAGE, "default"}, {R_POOL, "default"}, {R_FILESET, "default"}, {R_JOB, "Restore"}};

class Tables {
public:
    explicit Tables(UAContext* ua) : ua_(ua) {}

    // False when a list can't be had: what is missing then isn't known.
    bool read() {
        return read_clients() && read_units() && read_pools() && read_backup_policies() && read_copy_policies() &&
               read_own_backup();
    }
    std::vector<Part> parts;
    std::map<std::string, std::string> next_runs; // of backup policies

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
                Part part{named("client", client->Name), {}, {{R_CLIENT, client->Name}}, {}};
                print_resclient_resource(ua_, part.text, client);
                parts.push_back(std::move(part));
            });
    }

    bool read_units() {
        return each_row<RESSTORAGEUNIT_DBR>(
            "db_list_all_resstorageunit_record",
            [&](alist* rows) { return db_list_all_resstorageunit_record(ua_->jcr, ua_->db, rows, 0); },
            [&](RESSTORAGEUNIT_DBR* unit) {
                Part part{named("storage unit", unit->Name), {}, {{R_STORAGE, unit->Name}}, {}};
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
                Part part{named("pool", pool->Name), {}, {{R_POOL, pool->Name}}, {}};
                if (*pool->ScratchPool && !pool_names_.count(pool->ScratchPool)) {
                    report_bad_row(part.row, "there is no scratch pool \"" + std::string(pool->ScratchPool) + "\"");
                    *pool->ScratchPool = 0;
                }
                if (strcmp(pool->PoolType, "Copy") == 0 || strcmp(pool->PoolType, "Migrate") == 0)
                    part.needs = {{R_STORAGE, pool->Storage}};
                print_respool_resource(ua_, part.text, pool);
                parts.push_back(std::move(part));
            });
    }

    bool read_backup_policies() {
        return each_row<BACKUPPOLICY_DBR>(
            "db_list_all_backuppolicy_record",
            [&](alist* rows) { return db_list_all_backuppolicy_record(ua_->jcr, ua_->db, rows, 0); },
            [&](BACKUPPOLICY_DBR* policy) {
                Part part{named("policy", policy->Name), {}, job_names(policy->Name), {}};
                part.defines.push_back({R_FILESET, policy->Name + std::string("_FileSet")});
                part.needs = {{R_CLIENT, policy->Client}, {R_POOL, policy->Pool}, {R_STORAGE, policy->StorageUnit}};
                print_backuppolicy_resource(ua_, part.text, policy);
                char next[NEXT_RUN_SIZE];
                if (policy->Schedule && *policy->Schedule && getnextruntime(next, policy->Schedule)) {
                    LOGMSG(AL_DEBUG, "next run info:%s", next);
                    next_runs[policy->Name] = next;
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
                Part part{named("policy", policy->Name), {}, job_names(policy->Name), {}};
                part.needs = {{R_POOL, policy->Pool}, {R_POOL, policy->NextPool}, {R_STORAGE, policy->StorageUnit}};
                print_copypolicy_resource(ua_, part.text, policy);
                policy->free_buffers();
                parts.push_back(std::move(part));
            });
    }

    // Settings that don't name a pool and a unit are no reason to give up the rest.
    bool read_own_backup() {
        SysBackupInfo info;
        if (!db_get_sysbackupinfo_record(ua_->jcr, ua_->db, &info)) {
            DMSG(100, "db_get_sysbackupinfo_record failed.\n");
            if (info.SysBackupEnable == 1)
                report_bad_row("the system's own backup", "its pool or storage unit is unknown");
        } else if (info.SysBackupEnable == 1) {
            Part part{"the system's own backup", {}, job_names("dozuze_sysbackup"), {}};
            part.defines.push_back({R_FILESET, "dozuze_sysbackup_FileSet"});
            part.needs = {{R_POOL, info.SysBackupPool}, {R_STORAGE, info.SysBackupUnit}};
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

void leave_out(Part& part, const std::string& why) {
    part.left_out = true;
    report_bad_row(part.row, why);
}

// Leaves out what names a resource that isn't there, and what would be there twice.
void leave_out_incomplete(std::vector<Part>& parts) {
    std::map<Name, int> defined;
    for (const Name& name : BASE) defined[name] = 1;
    for (Part& part : parts) {
        if (part.left_out) continue;
        bool twice =
            std::any_of(part.defines.begin(), part.defines.end(), [&](const Name& n) { return defined.count(n); });
        if (twice) {
            leave_out(part, "something else has this name");
            continue;
        }
        for (const Name& name : part.defines) defined[name] = 1;
    }
    for (bool changed = true; changed;) { // what goes may take others along
        changed = false;
        for (Part& part : parts) {
            if (part.left_out) continue;
            for (const Name& name : part.needs) {
                if (defined.count(name)) continue;
                leave_out(part, "there is no " + std::string(res_to_str(name.first)) + " \"" + name.second + "\"");
                for (const Name& gone : part.defines) defined.erase(gone);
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

// Writes the file and reloads it, until the parser takes what is left.
bool put_in_force(std::vector<Part>& parts, const std::string& path) {
    for (Part& part : parts) {
        auto known = refused_texts.find(part.text);
        if (known != refused_texts.end()) leave_out(part, known->second);
    }
    for (;;) {
        leave_out_incomplete(parts);
        if (!replace_file(path, assemble(parts))) {
            EMSG(M_ERROR, -1, "Cannot write %s\n", path.c_str());
            return false;
        }
        int line;
        std::string fault;
        if (reload_configuration(&line, &fault)) return true;
        Part* bad = line > 0 ? part_of_line(parts, line) : nullptr;
        if (!bad) {
            if (line > 0) EMSG(M_ERROR, -1, "%s", fault.c_str());
            return false;
        }
        fault = on_one_line(fault);
        refused_texts[bad->text] = fault;
        leave_out(*bad, fault);
    }
}

void forget_mended(const std::vector<Part>& parts) {
    std::set<std::string> texts;
    for (const Part& part : parts) texts.insert(part.text);
    std::erase_if(refused_texts, [&](const auto& refused) { return !texts.count(refused.first); });
}

void store_next_runs(UAContext* ua, const std::map<std::string, std::string>& next_runs) {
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

std::string read_file(const std::string& path) {
    std::string text;
    if (FILE* file = fopen(path.c_str(), "re")) {
        char buffer[65536];
        while (size_t count = fread(buffer, 1, sizeof buffer, file)) text.append(buffer, count);
        fclose(file);
    }
    return text;
}

bool rebuild_from_catalog(const std::string& path) {
    DirJcr* jcr = new_tmp_control_jcr("-Console-", 'U');
    UAContext* ua = new_ua_context(jcr);
    ua->conn_kind = ConnectionKind::management; // nobody reads what a console would be told
    std::string before = read_file(path);
    bool good = false;
    Tables tables(ua);
    if (!open_client_db(ua)) {
        DMSG(100, "open_client_db failed.\n");
    } else if (tables.read()) {
        good = put_in_force(tables.parts, path);
        if (!good) replace_file(path, before);
        forget_mended(tables.parts);
        if (good) store_next_runs(ua, tables.next_runs);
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
        std::string base = read_file(path);
        if (!replace_file(path, read_file(last)) || !reload_configuration()) replace_file(path, base);
    }
    return false;
}

// --- One rebuild for all who wait -------------------------------------------------------------------------------------

pthread_mutex_t rebuild_mutex = PTHREAD_MUTEX_INITIALIZER; // guards these; not held while a rebuild is at work
pthread_cond_t rebuild_ended = PTHREAD_COND_INITIALIZER;
uint64_t begun, ended; // numbers of the last rebuild that began, and that ended
bool last_result;

} // namespace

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
    pthread_cond_broadcast(&rebuild_ended);
    return result;
}

DirJcr* new_tmp_control_jcr(const char* name, int job_type) {
    return new_control_jcr(name, job_type);
}

void report_bad_row(const std::string& row, const std::string& why) {
    LOGMSG(AL_ERROR, "Configuration from the catalog, %s: %s", row.c_str(), why.c_str());
    EMSG(M_ERROR, -1, "Configuration from the catalog, %s: %s\n", row.c_str(), why.c_str());
}
