// One record of the management tables each as the resources that the director reads.
#include "director/mgmt/config/gen_resources.h"

#include <arpa/inet.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "director/config/resources.h"
#include "director/mgmt/config/gen_config.h"
#include "director/mgmt/config/policy_schedule.h"
#include "lib/core/pool.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/process/install.h"
#include "lib/text/scan.h"

namespace {

// --- Values -----------------------------------------------------------------------------------------------------------

bool is_plain(const std::string& text) {
    return !text.empty() && text.find_first_not_of("abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789"
                                                   "._:/-") == std::string::npos;
}

// A value that usually stands without quotes.
std::string word(const char* text) {
    return is_plain(text) ? text : quoted(text);
}

// Whether the text is one value between quotes, as it was typed for a configuration.
bool brings_its_quotes(const std::string& text) {
    if (text.size() < 2 || text[0] != '"') return false;
    for (size_t i = 1; i < text.size(); i++) {
        if (text[i] == '\\') {
            i++;
        } else if (text[i] == '"') {
            return i == text.size() - 1;
        } else if (text[i] == '\n') {
            return false;
        }
    }
    return false;
}

std::string script(const std::string& text) {
    return brings_its_quotes(text) ? text : quoted(text);
}

std::string text_or_empty(const char* text) {
    return text ? text : "";
}

template<class... A>
void line(std::string& out, checked_format<A...> format, A... args) {
    POOL_MEM text(PM_MESSAGE);
    Mmsg(text, format, args...);
    out.append(text.c_str()) += '\n';
}

void value(std::string& out, const char* name, const std::string& text) {
    out.append("   ").append(name).append(text) += '\n';
}

void name_if_given(std::string& out, const char* directive, const char* name) {
    if (*name) value(out, directive, quoted(name));
}

void number_above_zero(std::string& out, checked_format<int32_t> format, int32_t number) {
    if (number > 0) line(out, format, number);
}

// --- File sets --------------------------------------------------------------------------------------------------------

void options(std::string& out, const BACKUPPOLICY_DBR* policy) {
    if (policy->Compression == 1) line(out, "         compression=GZIP");
    if (policy->Compression == 2) line(out, "         compression=LZO");
    if (policy->Signature == 1) line(out, "         signature=MD5");
    if (policy->Signature == 2) line(out, "         signature=SHA1");
    if (policy->Onefs == 0) line(out, "         onefs=no");
    if (policy->Onefs == 1) line(out, "         onefs=yes");
    if (policy->AgentType != 'F') return; // a plug-in says by itself how its data are saved
    if (policy->Sparse == 1) line(out, "         sparse=yes");
    line(out, "         aclsupport=yes\n         xattrsupport=yes");
}

// One block with the patterns that select or exclude. A file takes all its options from one block, so each repeats those of
// the policy.
void pattern_block(std::string& out, const BACKUPPOLICY_DBR* policy, const std::vector<std::string>& items,
                   bool exclude, const char* const (&keywords)[3]) {
    line(out, "      Options {");
    options(out, policy);
    for (const std::string& item : items) {
        if (item.size() < 5 || (item[0] == '0') != exclude) continue;
        int kind = item[2] - '0';
        if (kind < 0 || kind > 2) continue;
        out.append("         ").append(keywords[kind]).append("= ").append(quoted(item.substr(4, 195))) += '\n';
    }
    if (exclude) line(out, "         Exclude = yes");
    line(out, "      }");
}

void patterns(std::string& out, const BACKUPPOLICY_DBR* policy, const char* text, const char* const (&keywords)[3]) {
    std::vector<std::string> items = split_items(text, ';');
    if (items.empty()) return;
    pattern_block(out, policy, items, false, keywords);
    bool excludes = std::any_of(items.begin(), items.end(), [](const std::string& item) { return item[0] == '0'; });
    if (excludes) pattern_block(out, policy, items, true, keywords);
}

// Of a backed up host, which may have drive letters.
bool is_absolute_path(const std::string& item) {
    return item[0] == '/' || (item.size() >= 2 && isalpha(static_cast<unsigned char>(item[0])) && item[1] == ':');
}

// "|program" and "<file" would be run or read on this host, and on the client with a backslash in front.
bool is_pattern(const std::string& item) {
    size_t first = item[0] == '\\' ? 1 : 0;
    return item[first] != '|' && item[first] != '<';
}

void files(std::string& out, const BACKUPPOLICY_DBR* policy, const char* text, bool accepts(const std::string& item),
           const char* wanted) {
    for (const std::string& item : split_items(text_or_empty(text), ';')) {
        if (accepts(item)) {
            value(out, "   File = ", quoted(item));
        } else {
            report_bad_row(row_name("policy", policy->Name), "\"" + item + "\" is no " + wanted + " and is left out");
        }
    }
}

void file_set(std::string& out, const BACKUPPOLICY_DBR* policy) {
    line(out, "\nFileSet {");
    value(out, "Name = ", quoted(policy->Name + std::string("_FileSet")));
    out += policy->VSS ? "   Enable VSS = yes"
                         "\n"
                       : "   Enable VSS = no"
                         "\n";
    line(out, "   Include {\n      Options {");
    options(out, policy);
    line(out, "      }");
    if (policy->AgentType == 'F') {
        patterns(out, policy, policy->Wild, {"wildfile", "wilddir", "wild"});
        patterns(out, policy, policy->Regex, {"RegexFile", "RegexDir", "Regex"});
        files(out, policy, policy->Include, is_absolute_path, "absolute path");
        line(out, "   }\n   Exclude {");
        files(out, policy, policy->Exclude, is_pattern, "path or pattern");
    } else {
        for (const std::string& item : split_items(text_or_empty(policy->Include), ';')) {
            std::string command = item;
            if (policy->AgentType == 'M') command += policy->BackupOption;
            if (policy->AgentType == 'O') command += std::string(" ") + policy->BackupOption;
            value(out, "   Plugin = ", quoted(command));
        }
    }
    line(out, "   }\n}");
}

// --- Jobs -------------------------------------------------------------------------------------------------------------

void schedule(std::string& out, const char* name, int32_t run_mode, const char* text) {
    line(out, "\nSchedule {");
    value(out, "Name = ", quoted(std::string(name) + "_Schedule"));
    if (run_mode > 0) {
        for (const std::string& item : split_items(text_or_empty(text), ';')) {
            size_t before = out.size();
            print_schedule_info(out, item.c_str());
            if (out.size() == before)
                report_bad_row(row_name("policy", name), "it never runs by \"" + item + "\" of its schedule");
        }
    }
    line(out, "}");
}

// An unknown letter stands for itself: the parser refuses it and names the line, where it would only miss a directive in
// the end, without a word on whose.
std::string name_of_letter(const s_jt* table, int32_t letter) {
    for (; table->type_name; table++) {
        if (static_cast<int32_t>(table->job_type) == letter) return table->type_name;
    }
    return quoted(std::string(1, static_cast<char>(letter)));
}

struct ExternValue {
    int32_t retention = 0, bandwidth = 0, unused = 0, streams = 0;

    explicit ExternValue(const char* text) {
        if (bsscanf(text, "%d-%d-%d-%d", &retention, &bandwidth, &unused, &streams) == 4) return;
        if (bsscanf(text, "%d-%d-%d", &retention, &bandwidth, &unused) == 3) {
            streams = 1;
        } else {
            retention = bandwidth = streams = 0;
        }
    }
};

// Each run of the Job starts the others, which share its work.
void parallel_runs(std::string& out, const char* name, int32_t count) {
    for (int32_t i = 1; i < count; i++) value(out, "run =", quoted(std::string(name) + " level=%l"));
    number_above_zero(out, "   maximumconcurrentjobs = %d", count);
}

void rescheduling(std::string& out, int32_t times, int32_t interval) {
    if (times > 0) line(out, "   Reschedule On Error = yes"); // without it, neither of the others counts
    number_above_zero(out, "   Reschedule Times = %d", times);
    number_above_zero(out, "   Reschedule Interval = %d sec", interval);
}

void backup_job(std::string& out, const BACKUPPOLICY_DBR* policy) {
    line(out, "\nJob {");
    value(out, "Name = ", quoted(policy->Name));
    value(out, "Type = ", name_of_letter(jobtypes, policy->Type));
    value(out, "AgentType = ", name_of_letter(agenttypes, policy->AgentType));
    line(out, "   UserId = %d", policy->UserId);
    line(out, "   Level = FULL");
    value(out, "Client = ", quoted(policy->Client));
    value(out, "FileSet = ", quoted(policy->Name + std::string("_FileSet")));
    value(out, "Schedule = ", quoted(policy->Name + std::string("_Schedule")));
    value(out, "Pool = ", quoted(policy->Pool));
    name_if_given(out, "Full Backup Pool = ", policy->FullBackupPool);
    name_if_given(out, "Differential Backup Pool = ", policy->DiffBackupPool);
    name_if_given(out, "Incremental Backup Pool = ", policy->IncBackupPool);
    value(out, "Storage = ", quoted(policy->StorageUnit));
    if (policy->Accurate) line(out, "   Accurate = yes");
    line(out, "   Priority = %d", policy->Priority);
    number_above_zero(out, "   Max Run Time = %d hours", policy->MaxRunTime);
    rescheduling(out, policy->RescheduleTimes, policy->RescheduleInterval);
    line(out, "   Max Wait Time = 120 mins");
    if (*policy->RunBeforeScript) value(out, "Client Run Before Job =", script(policy->RunBeforeScript));
    if (*policy->RunAfterScript) value(out, "Client Run After Job =", script(policy->RunAfterScript));
    if (policy->AgentType == 'O') {
        int channels = 1;
        for (const std::string& item : split_items(text_or_empty(policy->Include), ';'))
            channels = GetChanelNums(item.c_str());
        parallel_runs(out, policy->Name, channels);
    }
    ExternValue more(policy->ExternValue);
    number_above_zero(out, "   maximumbandwidth = %d Mb/s", more.bandwidth);
    if (more.retention > 0) line(out, "   prunejobs = yes\n   jobretention = %d days", more.retention);
    if (policy->AgentType == 'v' && more.streams > 1) parallel_runs(out, policy->Name, more.streams);
    value(out, "enabled = ", policy->Enabled == 1 ? "yes" : "no");
    line(out, "   Messages = Standard\n}");
}

// A pattern that fits the listed Job names and no other.
std::string job_pattern(const char* text) {
    std::string pattern;
    for (const std::string& name : split_items(text, '|')) {
        if (!pattern.empty()) pattern += '|';
        pattern += '^';
        for (char ch : name) {
            if (strchr("\\^$.[]|()*+?{}", ch)) pattern += '\\';
            pattern += ch;
        }
        pattern += '$';
    }
    return pattern;
}

// Whole lines of a copy Job may set what it does with the jobs, but neither choose them nor run or write anything here.
constexpr const char* COPY_OPTIONS[] = {
    "copysame",
    "recopytime",
    "recopytype",
    "maxruntime",
    "maxwaittime",
    "maxstartdelay",
    "purgemigrationjob",
    "spooldata",
    "spoolattributes",
    "spoolsize",
    "priority",
    "allowmixedpriority",
    "maximumconcurrentjobs",
    "maximumspawnedjobs",
    "allowduplicatejobs",
    "maxrunschedtime",
    "jobretention",
    "prunejobs",
    "prunefiles",
    "prunevolumes",
    "maximumbandwidth",
    "prefermountedvolumes",
    "rescheduleonerror",
    "description",
};

bool is_copy_option(const std::string& text) {
    size_t equals = text.find('=');
    if (equals == std::string::npos) return false;
    std::string keyword;
    for (char ch : text.substr(0, equals)) {
        if (!isspace(static_cast<unsigned char>(ch))) keyword += static_cast<char>(tolower(ch));
    }
    std::string setting = text.substr(equals + 1);
    setting.erase(0, setting.find_first_not_of(' '));
    bool harmless = brings_its_quotes(setting) || std::all_of(setting.begin(), setting.end(), [](unsigned char ch) {
                        return isalnum(ch) || ch == ' ' || ch == '.' || ch == '-' || ch == '_' || ch == '/';
                    });
    return harmless && std::any_of(std::begin(COPY_OPTIONS), std::end(COPY_OPTIONS),
                                   [&](const char* known) { return keyword == known; });
}

void copy_options(std::string& out, const COPYPOLICY_DBR* policy) {
    for (const std::string& option : split_items(policy->ExternOption, '|')) {
        if (is_copy_option(option)) {
            value(out, "", option);
        } else {
            report_bad_row(row_name("policy", policy->Name),
                           "the option \"" + option + "\" isn't one for a copy and is left out");
        }
    }
}

// What a selection of jobs may go by. SQL isn't for those who write policies.
const char* selection_type(const COPYPOLICY_DBR* policy) {
    for (const s_jt* row = migtypes; row->type_name; row++) {
        if (strcasecmp(row->type_name, policy->SelectionType) == 0 && strcasecmp(row->type_name, "sqlquery") != 0)
            return policy->SelectionType;
    }
    if (*policy->SelectionType) {
        report_bad_row(row_name("policy", policy->Name),
                       "its jobs can't be selected by \"" + std::string(policy->SelectionType) + "\"");
    }
    return "Job";
}

// Empty for an address that stands for the director's own host, as none would: no client or unit is meant by it, and the
// parser refuses a resource without one.
std::string address(bool by_name, const char* name, const char* number) {
    std::string text = by_name ? name : number;
    in_addr address4;
    in6_addr address6;
    bool is_anywhere = (inet_aton(text.c_str(), &address4) && address4.s_addr == INADDR_ANY) ||
                       (inet_pton(AF_INET6, text.c_str(), &address6) == 1 && IN6_IS_ADDR_UNSPECIFIED(&address6));
    if (is_anywhere) return quoted("");
    return by_name ? quoted(text) : word(text.c_str());
}

} // namespace

// --- Resources --------------------------------------------------------------------------------------------------------

void print_resclient_resource(UAContext* ua, std::string& out, const RESCLIENT_DBR* client) {
    if (!ua || !client) {
        DMSG(100, "print_resclient_resource. invalid parm.\n");
        return;
    }
    line(out, "\nClient {");
    value(out, "Name = ", quoted(client->Name));
    value(out, "Address =", address(client->UseHostName == 1, client->HostName, client->Address));
    value(out, "FDPort =", word(client->FDPort));
    value(out, "Catalog = ", word(ua->jcr->catalog ? ua->jcr->catalog->hdr.name : "MyCatalog"));
    value(out, "Password =", quoted(client->Password));
    // A client that prunes its jobs would let go of volumes that their pool still keeps.
    line(out, "   AutoPrune = no\n}");
}

void print_resstorageunit_resource(UAContext* ua, std::string& out, const RESSTORAGEUNIT_DBR* unit) {
    if (!ua || !unit) {
        DMSG(100, "print_resstorageunit_resource. invalid parm.\n");
        return;
    }
    RESSTORAGESERVER_DBR server;
    bstrncpy(server.Name, unit->StorageServer);
    if (!db_get_resstorageserver_record(ua->jcr, ua->db, 0, &server)) server.clear();
    line(out, "\nStorage {");
    value(out, "Name = ", quoted(unit->Name));
    value(out, "Address =", address(server.UseHostName != 0, server.HostName, unit->Address));
    value(out, "SDPort =", word(unit->SDPort));
    value(out, "Password =", quoted(unit->Password));
    for (const std::string& device : split_items(unit->Device, ',')) value(out, "Device = ", quoted(device));
    value(out, "Media Type =", word(unit->MediaType));
    if (unit->Autochanger == 1) line(out, "   Autochanger = yes");
    number_above_zero(out, "   Maximum Concurrent Jobs = %d", unit->MaximumConcurrentJobs);
    number_above_zero(out, "   Heartbeat Interval = %d", unit->HeartbeatInterval);
    line(out, "}");
}

void print_respool_resource(UAContext* ua, std::string& out, const RESPOOL_DBR* pool) {
    if (!ua || !pool) {
        DMSG(100, "print_respool_resource. invalid parm.\n");
        return;
    }
    bool copies = strcmp(pool->PoolType, "Copy") == 0 || strcmp(pool->PoolType, "Migrate") == 0;
    const char* type = strcmp(pool->PoolType, "Migrate") == 0   ? "Migration"
                       : strcmp(pool->PoolType, "Scratch") == 0 ? "Backup"
                                                                : pool->PoolType;
    line(out, "\nPool {");
    value(out, "Name = ", quoted(pool->Name));
    value(out, "Pool Type = ", word(type));
    if (pool->Recycle && retention_days(pool->VolumeRetention)) {
        line(out, "   Recycle = yes\n   Volume Retention = %s days", pool->VolumeRetention);
    } else { // without a time to keep it for, no volume may be written again
        line(out, "   Recycle = no");
        if (pool->Recycle) report_bad_row(row_name("pool", pool->Name), "its volume retention isn't a number of days");
    }
    name_if_given(out, "ScratchPool = ", pool->ScratchPool);
    name_if_given(out, "Recycle Pool = ", pool->RecyclePool);
    name_if_given(out, "Cleaning Prefix = ", pool->CleaningPrefix);
    number_above_zero(out, "   Maximum Volumes = %d", pool->MaximumVoumes);
    number_above_zero(out, "   Maximum Volume Jobs = %d", pool->MaximumVolumeJobs);
    number_above_zero(out, "   Maximum Volume Files = %d", pool->MaximumVolumeFiles);
    if (const char* use = pool->VolumeUseDuration; *use) // the parser refuses what is quoted
        value(out, "Volume Use Duration = ", retention_days(use) ? std::string(use) + " days" : quoted(use));
    if (pool->UseVolumeOnce == 1) line(out, "   Use Volume Once = yes");
    if (pool->RecycleOldestVolume == 1) line(out, "   Recycle Oldest Volume = yes");
    if (pool->RecycleCurrentVolume == 1) line(out, "   Recycle Current Volume = yes");
    if (strcasecmp(pool->ActionOnPurge, "Truncate") == 0) line(out, "   Action On Purge = Truncate");
    value(out, copies ? "Storage = " : "Next Pool = ", copies ? quoted(pool->Storage) : "default");
    line(out, "   AutoPrune = yes\n}");
}

void print_backuppolicy_resource(UAContext* ua, std::string& out, const BACKUPPOLICY_DBR* policy) {
    if (!ua || !policy) {
        DMSG(100, "print_backuppolicy_resource. invalid parm.\n");
        return;
    }
    file_set(out, policy);
    schedule(out, policy->Name, policy->RunMod, policy->Schedule);
    backup_job(out, policy);
}

bool saves_anything(const BACKUPPOLICY_DBR* policy) {
    std::vector<std::string> items = split_items(text_or_empty(policy->Include), ';');
    return policy->AgentType == 'F' ? std::any_of(items.begin(), items.end(), is_absolute_path) : !items.empty();
}

void print_copypolicy_resource(UAContext* ua, std::string& out, const COPYPOLICY_DBR* policy) {
    if (!ua || !policy) {
        DMSG(100, "print_copypolicy_resource. invalid parm.\n");
        return;
    }
    schedule(out, policy->Name, policy->RunMod, policy->Schedule);
    bool copies = policy->Type == JT_COPY || policy->Type == 'C';
    std::string pattern = job_pattern(policy->SelectionPattern);
    line(out, "\nJob {");
    value(out, "Name = ", quoted(policy->Name));
    value(out, "Type = ", copies ? "\"Copy\"" : "\"Migrate\"");
    value(out, "Selection Type = ", selection_type(policy));
    value(out, "Selection Pattern = ", pattern.empty() ? "NoJobPattern" : quoted(pattern));
    if (copies && !pattern.empty()) copy_options(out, policy);
    line(out, "   AgentType = file_system\n   UserId = %d\n   Level = FULL\n   Client = default", policy->UserId);
    value(out, "Schedule = ", quoted(policy->Name + std::string("_Schedule")));
    line(out, "   FileSet = default");
    value(out, "Pool = ", quoted(policy->Pool));
    value(out, "Storage = ", quoted(policy->StorageUnit));
    value(out, "Next Pool = ", quoted(policy->NextPool));
    line(out, "   Priority = %d", policy->Priority);
    number_above_zero(out, "   Max Run Time = %d hours", policy->MaxRunTime);
    rescheduling(out, policy->RescheduleTimes, policy->RescheduleInterval);
    line(out, "   Maximum Concurrent Jobs = 5\n   Max Wait Time = 120 mins");
    value(out, "enabled = ", policy->Enabled == 1 ? "yes" : "no");
    line(out, "   Messages = Standard\n}");
}

void print_backupsysinfo_job(std::string& out, const SysBackupInfo* info) {
    char base[256];
    if (!info || !get_base_exepath(base, sizeof base)) {
        DMSG(100, "get_base_exepath failed.\n");
        return;
    }
    std::string file = std::string(base) + "/etc/sysbackup.conf";
    auto setting = [&](const char* key) -> std::string {
        constexpr size_t LONGEST = 254; // that is read of a line
        char text[LONGEST + 1] = "";
        if (!ReadConfig(file.c_str(), key, text)) DMSG(100, "get %s from  sysbackup.conf failed.\n", key);
        if (strlen(text) == LONGEST) report_bad_row(OWN_BACKUP, std::string(key) + " is too long and was cut");
        return text + strspn(text, " ");
    };
    std::string before = setting("backup_script"), after = setting("clean_script");
    std::vector<std::string> items = split_items(setting("backup_include"), ';');
    if (items.empty()) {
        report_bad_row(OWN_BACKUP, file + " names nothing to save");
        return;
    }
    line(out, "\nFileSet {\n   Name = \"dozuze_sysbackup_FileSet\"\n   Include {");
    for (const std::string& item : items) value(out, "   File = ", quoted(item));
    line(out, "   }\n}\n\nSchedule {\n   Name = \"dozuze_sysbackup_Schedule\"");
    for (const std::string& item : split_items(info->SysBackupTime, ';')) print_schedule_info(out, item.c_str());
    line(out, "}\n\nJob {\n   Name = dozuze_sysbackup\n   Type = backup\n   AgentType = file_system\n   UserId = 0\n"
              "   Level = FULL\n   Client = default\n   FileSet = dozuze_sysbackup_FileSet\n"
              "   Schedule = dozuze_sysbackup_Schedule");
    value(out, "Pool = ", quoted(info->SysBackupPool));
    value(out, "Storage = ", quoted(info->SysBackupUnit));
    line(out, "   Priority = 15");
    if (!before.empty()) value(out, "Client Run Before Job =", script(before));
    if (!after.empty()) value(out, "Client Run After Job =", script(after));
    line(out, "   Max Wait Time = 5 mins\n   enabled = yes\n   Messages = Standard\n}");
}

int GetChanelNums(const char* command) {
    if (!command) return 1;
    std::vector<std::string> parts = split_items(command, '$');
    if (parts.size() < 2) return 0;
    std::vector<std::string> fields = split_items(parts[1].c_str(), '#');
    if (fields.size() < 4) return 0;
    std::vector<std::string> numbers = split_items(fields[3].c_str(), '-');
    auto number = [&](size_t index) { return index < numbers.size() ? atoi(numbers[index].c_str()) : 0; };
    return std::max(number(9), number(10));
}
