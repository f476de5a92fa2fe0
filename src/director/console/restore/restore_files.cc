// Which files a restore reads: single names and folders looked up in the catalog, lists of them, and the tree from
// which the operator picks.
//
// A restore gets the newest version of each file among the jobs in question. A file saved as a chain of differences
// needs all parts from the last whole copy on, and a hard link the name under which its data was saved.
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "applog/clog.h"
#include "cats/client_state.h"
#include "director/console/console.h"
#include "director/console/reports/catalog_view.h"
#include "director/console/restore/restore_select.h"
#include "director/console/restore/tree.h"
#include "director/director.h"
#include "director/job/restore_check.h"
#include "findlib/attribs.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"
#include "lib/text/scan.h"

// --- Picking from the catalog's rows --------------------------------------------------------------------------------

namespace {

// A file that is needed only for the data of a hard link, which has this index in the same job.
struct LinkedData : SavedFile {
    int32_t link;
};

// Row handler for the versions of one or more files, file by file and the newest first: name id, JobId, file index,
// delta sequence, attributes, file set, the job that it belongs to. Where a backup noticed that the file was gone, the
// earlier ones of its file set don't count; another file set may have it all the same. Jobs that were chosen are one state.
class NewestVersions {
public:
    NewestVersions(std::vector<SavedFile>& files, bool is_one_state) : files_(files), is_one_state_(is_one_state) {}

    static int take_row(void* context, int, char** row) {
        static_cast<NewestVersions*>(context)->take(row);
        return 0;
    }

    // After the last row.
    void finish() {
        if (next_part_ < 0) { // else the beginning of the chain isn't there
            files_.insert(files_.end(), parts_.rbegin(), parts_.rend());
        }
        parts_.clear();
    }

    // The last job that is known to have had the last file, or to have missed it. 0: none is.
    JobId_t known_by() const { return known_by_; }

    // Files that hold the data of hard links and were asked for themselves.
    const std::vector<SavedFile>& chosen_data() const { return chosen_data_; }

    // Data of hard links, saved under names that weren't asked for.
    std::vector<LinkedData> unasked() const {
        std::vector<LinkedData> rest;
        for (const auto& [data, link] : data_of_links_) {
            if (!own_.contains(data)) rest.push_back({{data.first, data.second}, link});
        }
        return rest;
    }

private:
    void take(char** row) {
        if (name_ != row[0]) {
            finish();
            name_ = row[0];
            next_part_ = -1;
            is_found_ = false;
            known_by_ = static_cast<JobId_t>(str_to_uint64(row[6]));
            gone_from_.clear();
        }
        const std::string file_set = row[5] && !is_one_state_ ? row[5] : "";
        SavedFile file = {static_cast<JobId_t>(str_to_uint64(row[1])), static_cast<int32_t>(str_to_int64(row[2]))};
        if (file.FileIndex <= 0) {
            gone_from_.insert(file_set);
            return;
        }
        if (!is_found_ && !gone_from_.contains(file_set)) {
            is_found_ = true;
            known_by_ = static_cast<JobId_t>(str_to_uint64(row[6]));
            next_part_ = static_cast<int32_t>(str_to_int64(row[3]));
        }
        if (next_part_ < 0 || next_part_ != str_to_int64(row[3])) return;
        next_part_--;
        parts_.push_back(file);
        own_.insert({file.JobId, file.FileIndex});
        struct stat status;
        int32_t link = 0;
        decode_stat(row[4], &status, sizeof(status), &link);
        if (link == 0 && status.st_nlink > 1) chosen_data_.push_back(file);
        if (link != 0) {
            parts_.push_back({file.JobId, link});
            data_of_links_.try_emplace({file.JobId, link}, file.FileIndex);
        }
    }

    std::vector<SavedFile>& files_;
    const bool is_one_state_;
    std::vector<SavedFile> chosen_data_;
    std::set<std::pair<JobId_t, int32_t>> own_;
    std::map<std::pair<JobId_t, int32_t>, int32_t> data_of_links_; // and the first link that needs them
    std::vector<SavedFile> parts_;                                 // of the current file, the newest first
    std::string name_;
    int32_t next_part_ = -1; // delta sequence that is still missing; -1: none
    bool is_found_ = false;  // the newest version of the current file
    JobId_t known_by_ = 0;
    std::set<std::string> gone_from_;
};

int take_table_row(void* context, int, char** row) {
    static_cast<std::vector<SavedFile>*>(context)->push_back(
        {static_cast<JobId_t>(str_to_uint64(row[0])), static_cast<int32_t>(str_to_int64(row[1]))});
    return 0;
}

// The data of a hard link was saved under one of its names. Older clients restore them under that name too, and replace
// whatever has it today, so the operator learns of it before he is asked whether to run.
void name_unasked_files(UAContext* ua, const std::vector<SavedFile>& files) {
    constexpr size_t most = 20;
    if (files.empty()) return;
    std::string wanted;
    for (size_t i = 0; i < std::min(files.size(), most); i++) {
        wanted += (i == 0 ? "" : " OR ") + std::string("(JobId=") + std::to_string(files[i].JobId) +
                  " AND FileIndex=" + std::to_string(files[i].FileIndex) + ")";
    }
    alist names(10, true);
    std::string query = "SELECT CONCAT(Path,Name) FROM File JOIN Path USING (PathId) JOIN Filename USING (FilenameId) "
                        "WHERE " +
                        wanted;
    if (!db_sql_query(ua->db, query.c_str(), db_string_list_handler, &names)) {
        ua->error_msg("%s\n", db_strerror(ua->db));
        return;
    }
    ua->warning_msg(
        "Hard links that you have selected need the data of these files. File daemons of older versions would "
        "restore these as well:\n");
    for (const char* name : items_of<const char>(names)) ua->send_msg("  %s\n", name);
    if (files.size() > most) ua->send_msg("  and %d more\n", static_cast<int>(files.size() - most));
}

int take_link_name(void* context, int, char** row) {
    (*static_cast<std::map<int32_t, std::string>*>(context))[static_cast<int32_t>(str_to_int64(row[0]))] = row[1];
    return 0;
}

// Has the data restored under the names of the links that need them.
bool add_names_of_links(UAContext* ua, RBSR* bsr, const std::vector<LinkedData>& files) {
    std::map<JobId_t, std::string> indexes;
    for (const LinkedData& file : files) {
        std::string& list = indexes[file.JobId];
        list += (list.empty() ? "" : ",") + std::to_string(file.link);
    }
    std::map<JobId_t, std::map<int32_t, std::string>> names;
    for (const auto& [JobId, list] : indexes) {
        const std::string query = "SELECT FileIndex,CONCAT(Path,Name) FROM File JOIN Path USING (PathId) JOIN Filename "
                                  "USING (FilenameId) WHERE JobId=" +
                                  std::to_string(JobId) + " AND FileIndex IN (" + list + ")";
        if (!db_sql_query(ua->db, query.c_str(), take_link_name, &names[JobId])) {
            ua->error_msg("%s\n", db_strerror(ua->db));
            return false;
        }
    }
    for (const LinkedData& file : files) {
        const std::string& link = names[file.JobId][file.link];
        if (!link.empty()) add_linked_data(bsr, file.JobId, file.FileIndex, link);
    }
    return true;
}

// What can't be had of a request. Whoever types sees it and goes on without; for all others the restore tells it as well.
void note_missing(UAContext* ua, const RESTORE_CTX* rx, const std::string& request) {
    if (!rx->is_typed) restore_check(ua->jcr).lost.add(request);
}

// Into the bootstrap records, as far as the session may read the jobs; what these took over from a base job is theirs.
// Of those that hold the data of others, `unasked` are needed for these alone, and `chosen_data` not. False after a
// message: some are missing.
bool add_files(UAContext* ua, RESTORE_CTX* rx, std::vector<SavedFile> files, std::vector<LinkedData> unasked = {},
               const std::vector<SavedFile>& chosen_data = {}) {
    std::map<JobId_t, bool> may_read;
    const char* position = rx->BaseJobIds;
    for (uint32_t base; get_next_jobid_from_list(&position, &base) > 0;) may_read[base] = true;
    bool complete = true;
    for (const SavedFile& file : files) {
        auto [job, is_new] = may_read.try_emplace(file.JobId, false);
        if (is_new) {
            JOB_DBR jr;
            job->second = may_read_job(ua, file.JobId, &jr);
        }
        complete = complete && job->second;
    }
    std::erase_if(unasked, [&may_read](const LinkedData& file) { return !may_read[file.JobId]; });
    // Without the name of its link, the data would replace a file that nobody has chosen.
    if (!add_names_of_links(ua, rx->bsr, unasked)) return false;
    std::erase_if(files, [&may_read](const SavedFile& file) { return !may_read[file.JobId]; });
    rx->selected_files += files.size();
    add_chosen(rx->bsr, std::move(files));
    for (const SavedFile& file : chosen_data) {
        if (may_read[file.JobId]) add_linked_data(rx->bsr, file.JobId, file.FileIndex, "");
    }
    name_unasked_files(ua, {unasked.begin(), unasked.end()});
    return complete;
}

std::vector<JobId_t> jobs_in(const char* list) {
    std::vector<JobId_t> jobs;
    for (uint32_t JobId; get_next_jobid_from_list(&list, &JobId) > 0;) jobs.push_back(JobId);
    return jobs;
}

// Jobs that may have a newer version than the one that `known_by` has: among those that were chosen, or all. Of a folder any
// job may have more.
bool find_unlisted_behind(UAContext* ua, const RESTORE_CTX* rx, JobId_t known_by, const char* date,
                          std::vector<JobId_t>* unlisted) {
    if (!*rx->JobIds) return known_by == 0 || db_find_unlisted_behind(ua->jcr, ua->db, known_by, date, unlisted);
    db_list_ctx later;
    const std::string id = std::to_string(known_by);
    const std::string query =
        std::string("SELECT Job.JobId FROM Job LEFT JOIN Job AS Known ON (Known.JobId=") + id +
        ") WHERE Job.JobId IN (" + rx->JobIds +
        ") AND Job.JobFiles>0 AND (Known.JobId IS NULL OR Job.JobTDate>Known.JobTDate OR "
        "(Job.JobTDate=Known.JobTDate AND Job.JobId>Known.JobId)) ORDER BY Job.JobTDate,Job.JobId";
    return db_sql_query(ua->db, query.c_str(), db_list_handler, &later) &&
           db_find_unlisted(ua->db, jobs_in(later.list), unlisted, true);
}

// The base jobs from which the jobs in question, or all of the client, have taken files over.
bool find_bases(UAContext* ua, RESTORE_CTX* rx, const char* client, db_list_ctx* bases) {
    bases->add("0"); // no list is empty then
    if (*rx->BaseJobIds) bases->add(rx->BaseJobIds);
    if (*rx->JobIds) return true;
    Mmsg(rx->query,
         "SELECT DISTINCT BaseJobId FROM Job JOIN %s USING (JobId) JOIN Client USING (ClientId) WHERE HasBase=1 AND "
         "Client.Name='%s'",
         USED_BASES, client);
    return db_sql_query(ua->db, rx->query, db_list_handler, bases);
}

// Adds the newest versions of what the condition describes: one file, or a folder.
void insert_files(UAContext* ua, RESTORE_CTX* rx, const char* condition, bool is_folder, const char* date,
                  const char* shown) {
    EscapedText client(ua->jcr, ua->db, rx->ClientName), before(ua->jcr, ua->db, date);
    const std::string jobs = *rx->JobIds ? std::string("Job.JobId IN (") + rx->JobIds + ")"
                                         : "Job.JobStatus IN ('T','W') AND Job.Type IN ('B','C')";
    db_list_ctx bases;
    const bool has_bases = find_bases(ua, rx, client.c_str(), &bases);
    Mmsg(rx->query, uar_file_versions, condition, client.c_str(), jobs.c_str(), before.c_str(), bases.list, condition,
         client.c_str(), jobs.c_str(), before.c_str());
    std::vector<SavedFile> files;
    NewestVersions versions(files, *rx->JobIds != 0);
    if (!has_bases || !db_sql_query(ua->db, rx->query, NewestVersions::take_row, &versions)) {
        ua->error_msg("Query failed: %s. ERR=%s\n", rx->query, db_strerror(ua->db));
        return note_missing(ua, rx, shown);
    }
    versions.finish();
    if (files.empty()) ua->error_msg("No database record found for: %s\n", shown);
    std::vector<JobId_t> unlisted;
    if (!find_unlisted_behind(ua, rx, is_folder ? 0 : versions.known_by(), date, &unlisted)) {
        ua->error_msg("%s\n", db_strerror(ua->db));
        return note_missing(ua, rx, shown);
    }
    const bool complete = add_files(ua, rx, files, versions.unasked(), versions.chosen_data());
    if (!unlisted.empty()) {
        constexpr size_t most = 5; // the newest ones
        if (unlisted.size() > most) unlisted.erase(unlisted.begin(), unlisted.end() - most);
        const std::string last = list_of(unlisted);
        ua->warning_msg("JobId %s may have a newer %s: the catalog doesn't know the files of that backup.\n",
                        last.c_str(), shown);
        note_missing(ua, rx, std::string(shown) + " as JobId " + last + " may have it");
    } else if (files.empty() || !complete) {
        note_missing(ua, rx, shown);
    }
}

} // namespace

bool insert_file_into_findex_list(UAContext* ua, RESTORE_CTX* rx, const char* file, const char* date) {
    std::string name = file;
    while (name.ends_with('\n')) name.pop_back();
    size_t slash = name.rfind('/');
    size_t split = slash == std::string::npos ? name.size() : slash + 1;
    EscapedText path(ua->jcr, ua->db, name.c_str(), static_cast<int>(split));
    EscapedText last(ua->jcr, ua->db, name.c_str() + split);
    POOL_MEM condition(PM_MESSAGE);
    Mmsg(condition, "Path.Path='%s' AND Filename.Name='%s'", path.c_str(), last.c_str());
    insert_files(ua, rx, condition.c_str(), false, date, name.c_str());
    return true;
}

bool insert_dir_into_findex_list(UAContext* ua, RESTORE_CTX* rx, const char* dir, const char* date) {
    if (!*rx->JobIds) {
        ua->error_msg("No JobId specified cannot continue.\n");
        note_missing(ua, rx, dir);
        return false;
    }
    std::string name = dir;
    strip_trailing_junk(name.data());
    name.resize(strlen(name.c_str()));
    EscapedText path(ua->jcr, ua->db, name.c_str());
    POOL_MEM condition(PM_MESSAGE);
    Mmsg(condition, "Path.Path='%s'", path.c_str());
    insert_files(ua, rx, condition.c_str(), true, date, name.c_str());
    return true;
}

// --- Lists of files -------------------------------------------------------------------------------------------------

namespace {

// A console with limited rights may read only what consoles have uploaded into the working directory: other files there
// tell of other people's jobs.
File open_list(UAContext* ua, const char* name) {
    if (ua->console_res) {
        std::unique_ptr<char, decltype(&free)> file(realpath(name, nullptr), free);
        std::unique_ptr<char, decltype(&free)> folder(realpath(director->workingdirectory, nullptr), free);
        if (!file || !folder) return nullptr;
        std::string path = file.get();
        if (!path.starts_with(std::string(folder.get()) + "/") || !path.ends_with(".tmp")) {
            errno = EACCES;
            return nullptr;
        }
    }
    return File(fopen(name, "re"));
}

void insert_list(UAContext* ua, RESTORE_CTX* rx, const char* name, const char* date, bool dir) {
    File file = open_list(ua, name);
    if (!file) {
        berrno be;
        ua->error_msg("Cannot open file %s: ERR=%s\n", name, be.bstrerror());
        return note_missing(ua, rx, std::string("<") + name);
    }
    char* line = nullptr;
    size_t size = 0;
    int number = 1;
    for (; getline(&line, &size, file.get()) >= 0; number++) {
        strip_trailing_newline(line);
        if (!*line) continue;
        bool inserted =
            dir ? insert_dir_into_findex_list(ua, rx, line, date) : insert_file_into_findex_list(ua, rx, line, date);
        if (!inserted) ua->error_msg("Error occurred on line %d of file \"%s\"\n", number, name);
    }
    if (ferror(file.get())) {
        ua->error_msg("Error occurred on line %d of file \"%s\"\n", number, name);
        note_missing(ua, rx, std::string("<") + name);
    }
    free(line);
}

int take_taken_over(void* taken, int, char** row) {
    static_cast<std::set<std::pair<JobId_t, int32_t>>*>(taken)->emplace(to_jobid(str_to_int64(row[0])),
                                                                        static_cast<int32_t>(str_to_int64(row[1])));
    return 0;
}

// Of base jobs that the session may not see, leaves what the chosen jobs took over. False: there was more.
bool drop_files_of_others(UAContext* ua, RESTORE_CTX* rx, std::vector<SavedFile>& files) {
    std::set<JobId_t> foreign;
    for (JobId_t base : jobs_in(rx->BaseJobIds)) {
        if (!may_see_job(ua, base)) foreign.insert(base);
    }
    if (foreign.empty()) return true;
    std::set<std::pair<JobId_t, int32_t>> taken;
    Mmsg(rx->query, "SELECT BaseJobId,FileIndex FROM BaseFiles WHERE JobId IN (%s)", rx->JobIds);
    if (!db_sql_query(ua->db, rx->query, take_taken_over, &taken)) ua->error_msg("%s\n", db_strerror(ua->db));
    return std::erase_if(files, [&](const SavedFile& file) {
               return foreign.contains(file.JobId) && !taken.contains({file.JobId, file.FileIndex});
           }) == 0;
}

// A table of JobIds and file indexes that a program has made.
void insert_table(UAContext* ua, RESTORE_CTX* rx, const char* name) {
    std::string quoted = "`";
    for (const char* c = name; *c; c++) quoted.append(*c == '`' ? 2 : 1, *c);
    quoted += '`';
    Mmsg(rx->query, uar_jobid_fileindex_from_table, quoted.c_str());
    std::vector<SavedFile> files;
    if (!db_sql_query(ua->db, rx->query, take_table_row, &files)) {
        ua->error_msg("Query failed: %s. ERR=%s\n", rx->query, db_strerror(ua->db));
        return note_missing(ua, rx, std::string("?") + name);
    }
    if (files.empty()) ua->error_msg("No table found: %s\n", name);
    const bool is_own = drop_files_of_others(ua, rx, files);
    if (!add_files(ua, rx, files) || !is_own || files.empty()) note_missing(ua, rx, std::string("?") + name);
}

} // namespace

void insert_one_file_or_dir(UAContext* ua, RESTORE_CTX* rx, const char* date, bool dir) {
    std::string entry = ua->cmd;
    switch (entry[0]) {
    case '<': insert_list(ua, rx, entry.c_str() + 1, date, dir); break;
    case '?': insert_table(ua, rx, entry.c_str() + 1); break;
    default:
        if (dir) {
            insert_dir_into_findex_list(ua, rx, entry.c_str(), date);
        } else {
            insert_file_into_findex_list(ua, rx, entry.c_str(), date);
        }
    }
}

// --- The tree -------------------------------------------------------------------------------------------------------

namespace {

struct FreeTree {
    void operator()(TREE_ROOT* root) const { free_tree(root); }
};

bool fill_tree(UAContext* ua, RESTORE_CTX* rx, TREE_CTX& tree) {
    ua->info_msg("\nBuilding directory tree for JobId(s) %s ...  ", rx->JobIds);
    LOGMSG(AL_DEBUG, "Building directory tree for JobId(s) %s ...  ", rx->JobIds);
    HeldOutput held(ua); // the rows come with the catalog locked
    bool complete = db_get_file_list(ua->jcr, ua->db, rx->JobIds, false, true, insert_tree_handler, &tree);
    if (!complete) ua->error_msg("%s", db_strerror(ua->db));
    settle_kinds(&tree);
    return complete;
}

bool add_all_files(UAContext* ua, RESTORE_CTX* rx) {
    if (!add_base_files(ua->db, rx->bsr, rx->JobIds, rx->BaseJobIds)) {
        ua->error_msg("%s\n", db_strerror(ua->db));
        return false;
    }
    for (JobId_t job : jobs_in(rx->JobIds)) add_findex_all(rx->bsr, job);
    return true;
}

bool fill_and_pick(UAContext* ua, RESTORE_CTX* rx, const TreeSelection& select) {
    std::unique_ptr<TREE_ROOT, FreeTree> root(new_tree(static_cast<int>(std::min<uint32_t>(rx->TotalFiles, INT_MAX))));
    TREE_CTX tree = {root.get(), root.get(), ua, rx->all, 0};
    if (!fill_tree(ua, rx, tree)) return false;
    // They may also have been purged while the tree was filled: a selection would leave them out silently.
    std::vector<JobId_t> unlisted;
    if (!db_find_unlisted(ua->db, jobs_in(rx->JobIds), &unlisted)) {
        ua->error_msg("%s\n", db_strerror(ua->db));
        return false;
    }
    const bool is_listed = tree.files_inserted > 0 && unlisted.empty();
    LOGMSG(AL_DEBUG, "tree.FileCount: %d ...  ", tree.files_inserted);
    LOGMSG(AL_DEBUG, "tree.FileCount2: %d ...  ", is_listed ? tree.files_inserted : 0); // 0: files were purged
    if (!is_listed) {
        root.reset();
        if (!ask_for_fileregex(ua, rx) || !add_all_files(ua, rx)) return false;
    }
    if (*rx->BaseJobIds) {
        pm_strcat(rx->JobIds, ",");
        pm_strcat(rx->JobIds, rx->BaseJobIds);
    }
    if (!is_listed) return true;
    char count[EDIT_BUFFER_SIZE];
    ua->info_msg("\n%s files inserted into the tree%s.\n", edit_uint64_with_commas(tree.files_inserted, count),
                 rx->all ? " and marked for extraction" : "");
    if (!select(&tree)) return false;
    std::vector<SavedFile> unasked;
    rx->selected_files += add_marked_files(&tree, rx->bsr, unasked);
    name_unasked_files(ua, unasked);
    return true;
}

} // namespace

bool pick_from_tree(UAContext* ua, RESTORE_CTX* rx, const TreeSelection& select) {
    if (fill_and_pick(ua, rx, select)) return true;
    ua->send_msg("Restore not done.\n");
    return false;
}

bool px_build_directory_tree(UAContext* ua, RESTORE_CTX* rx) {
    return pick_from_tree(ua, rx, [ua](TREE_CTX* tree) {
        ua->send_msg("build tree ok\n");
        return find_arg(ua, "done") > 0 || px_user_select_files_from_tree(tree);
    });
}
