// Compares what was chosen for a restore with what its storage daemons have sent, and that with what the client has taken.
// The catalog is asked only for what seems to be missing.
#include "director/job/restore_check.h"

#include <sys/stat.h>

#include <algorithm>
#include <charconv>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <set>
#include <string_view>

#include "director/job/bootstrap.h"
#include "director/job/jobs.h"
#include "findlib/attribs.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"
#include "lib/text/scan.h"

RestoreCheck& restore_check(DirJcr* jcr) {
    if (!jcr->restore_check) jcr->restore_check = new RestoreCheck;
    return *jcr->restore_check;
}

void free_restore_check(DirJcr* jcr) {
    delete jcr->restore_check;
    jcr->restore_check = nullptr;
}

// --- Before the restore ---------------------------------------------------------------------------------------------

bool note_files_without_volume(DirJcr* jcr, B_DB* db, const RBSR* bsr) {
    for (; bsr; bsr = bsr->next) {
        IndexRanges chosen, held;
        for (const RBSR_RANGE* range = bsr->FileIndexes; range; range = range->next) {
            // Of "all files" nobody knows how many there are.
            if (range->last != INT_MAX)
                chosen.add(static_cast<uint32_t>(range->first), static_cast<uint32_t>(range->last));
        }
        for (int i = 0; i < bsr->NumVolParams; i++) held.add(bsr->VolParams[i].FirstIndex, bsr->VolParams[i].LastIndex);
        const IndexRanges rest = chosen.without(held);
        if (!rest.empty() &&
            !add_listed_files(db, "File", files_with_indexes(bsr->JobId, rest), restore_check(jcr).lost)) {
            return false;
        }
    }
    return true;
}

namespace {

// Objects' names have 1,023 bytes at most, and of a longer one some 950 remain: then it may not begin with its folder's.
// Each byte may become three.
bool may_be_cut(const std::string& folder) {
    constexpr size_t LONGEST = 900;
    size_t length = folder.size();
    for (char character : folder) {
        if (static_cast<signed char>(character) < ' ' || character == 0x7F) length += 2;
    }
    return length > LONGEST;
}

struct ObjectChoice {
    explicit ObjectChoice(const std::vector<std::string>& names) {
        for (const std::string& name : names) (name.ends_with('/') ? folders : files).insert(name);
    }
    bool holds(const std::string& name) const {
        return files.contains(name) || std::any_of(folders.begin(), folders.end(), [&name](const std::string& folder) {
                   return folder == "/" || name.starts_with(folder);
               });
    }
    std::set<std::string> files, folders;
};

struct FoundObjects {
    const ObjectChoice& choice;
    int32_t location; // only backups there can be read
    std::vector<ObjectsOfBackup>& backups;
};

// JobId, VolSessionId, VolSessionTime, BackupLocation, name; in the order of the first. Of a folder only its own object is
// wanted: what lies below it may be older than the backup, or gone by then.
int take_object(void* context, int, char** row) {
    auto& found = *static_cast<FoundObjects*>(context);
    const std::string name = row[4];
    if (atoi(row[3]) != found.location || !found.choice.holds(name)) return 0;
    auto number = [row](int column) { return static_cast<uint32_t>(str_to_uint64(row[column])); };
    if (found.backups.empty() || found.backups.back().JobId != number(0)) {
        found.backups.push_back({number(0), number(1), number(2), {}});
    }
    found.backups.back().names.push_back(name.ends_with('/') ? name + '/' : name);
    return 0;
}

bool find_objects(DirJcr* jcr, const std::string& tables, const std::string& condition, const ObjectChoice& choice,
                  std::vector<ObjectsOfBackup>& backups) {
    const std::string query =
        "SELECT Job.JobId,VolSessionId,VolSessionTime,BackupLocation,CONCAT(Path,Filename.Name) FROM " + tables +
        " JOIN Job ON (Job.JobId=File.JobId) JOIN Path ON (Path.PathId=File.PathId) JOIN "
        "Filename ON (Filename.FilenameId=File.FilenameId) WHERE File.FileIndex>0 AND " +
        condition + " ORDER BY Job.JobId,File.FileIndex";
    FoundObjects found{choice, jcr->BackupLocation, backups};
    if (db_sql_query(jcr->db, query.c_str(), take_object, &found)) return true;
    Jmsg(jcr, M_FATAL, 0, "%s", db_strerror(jcr->db));
    return false;
}

// A hard link, or the file that has its data.
struct LinkedName {
    int32_t FileIndex, data;
    std::string name;
};

int take_linked_name(void* context, int, char** row) {
    struct stat status;
    int32_t data = 0;
    decode_stat(row[1], &status, sizeof(status), &data);
    static_cast<std::vector<LinkedName>*>(context)->push_back(
        {static_cast<int32_t>(str_to_int64(row[0])), data, row[2]});
    return 0;
}

// The data of a hard link lie in the object of the name that was saved first.
bool add_data_of_links(DirJcr* jcr, ObjectsOfBackup& backup, std::vector<LinkedData>& linked_data) {
    const ObjectChoice choice(backup.names);
    if (choice.folders.contains("/")) return true;
    auto find = [&](const std::string& condition, std::vector<LinkedName>& found) {
        const std::string query = "SELECT FileIndex,LStat,CONCAT(Path,Name) FROM File JOIN Path USING (PathId) JOIN "
                                  "Filename USING (FilenameId) WHERE JobId=" +
                                  std::to_string(backup.JobId) + " AND FileIndex" + condition;
        if (db_sql_query(jcr->db, query.c_str(), take_linked_name, &found)) return true;
        Jmsg(jcr, M_FATAL, 0, "%s", db_strerror(jcr->db));
        return false;
    };
    std::vector<LinkedName> links, files;
    // The 14th word of the attributes is the index of the file with the data, 'A' stands for 0.
    if (!find(">0 AND SUBSTRING_INDEX(SUBSTRING_INDEX(LStat,' ',14),' ',-1)<>'A'", links)) return false;
    std::map<int32_t, std::string> link_of; // the first one of each file
    std::string indexes;
    for (const LinkedName& link : links) {
        if (!choice.holds(link.name) || !link_of.try_emplace(link.data, link.name).second) continue;
        indexes += (indexes.empty() ? "" : ",") + std::to_string(link.data);
    }
    if (indexes.empty()) return true;
    if (!find(" IN (" + indexes + ")", files)) return false;
    for (const LinkedName& file : files) {
        if (choice.holds(file.name)) continue;
        backup.names.push_back(file.name);
        linked_data.push_back({backup.VolSessionId, backup.VolSessionTime, file.FileIndex, link_of[file.FileIndex]});
    }
    return true;
}

} // namespace

bool note_chosen_objects(DirJcr* jcr, std::vector<LinkedData>& linked_data) {
    std::optional<std::vector<std::string>> names = read_cloud_bsr_file(jcr);
    if (!names) return false;
    RestoreCheck& check = restore_check(jcr);
    check.objects = std::move(*names);

    const std::string JobId = std::to_string(jcr->CloudJobId);
    std::vector<ObjectsOfBackup>& backups = check.backups;
    if (!find_objects(jcr, "BaseFiles JOIN File ON (File.FileId=BaseFiles.FileId)", "BaseFiles.JobId=" + JobId,
                      ObjectChoice(check.objects), backups)) {
        return false;
    }
    std::set<std::string> elsewhere;
    for (const ObjectsOfBackup& base : backups) elsewhere.insert(base.names.begin(), base.names.end());

    // An older storage daemon knows only the last one of several lists.
    ObjectsOfBackup own{jcr->CloudJobId, jcr->CloudVolSessionId, jcr->CloudVolSessionTime, {}};
    std::vector<std::string> long_folders;
    for (const std::string& name : check.objects) {
        if (name.ends_with('/') && may_be_cut(name)) {
            long_folders.push_back(name);
        } else if (!elsewhere.contains(name)) {
            own.names.push_back(name);
        }
    }
    if (!long_folders.empty()) {
        std::vector<ObjectsOfBackup> found;
        if (!find_objects(jcr, "File", "File.JobId=" + JobId, ObjectChoice(long_folders), found)) return false;
        // Without its files the catalog knows only the folder.
        if (found.empty()) own.names.insert(own.names.end(), long_folders.begin(), long_folders.end());
        for (const ObjectsOfBackup& each : found) {
            own.names.insert(own.names.end(), each.names.begin(), each.names.end());
        }
    }
    if (!own.names.empty()) backups.push_back(std::move(own));
    return std::all_of(backups.begin(), backups.end(),
                       [&](ObjectsOfBackup& backup) { return add_data_of_links(jcr, backup, linked_data); });
}

// --- What the storage daemons have sent -----------------------------------------------------------------------------

// "3-5" or "7", and the comma behind it.
static bool read_range(std::string_view& text, uint32_t& first, uint32_t& last) {
    const char* end = text.data() + text.size();
    auto [at, error] = std::from_chars(text.data(), end, first);
    if (error != std::errc()) return false;
    last = first;
    if (at != end && *at == '-') {
        auto [behind, wrong] = std::from_chars(at + 1, end, last);
        if (wrong != std::errc()) return false;
        at = behind;
    }
    text.remove_prefix(static_cast<size_t>(at - text.data()));
    if (text.starts_with(',')) text.remove_prefix(1);
    return true;
}

static void add_ranges(std::string_view text, IndexRanges& ranges) {
    for (uint32_t first, last; read_range(text, first, last);) ranges.add(first, last);
}

bool take_sent_files(DirJcr* jcr, const char* text) {
    uint32_t id, time;
    const std::string_view word(text, strcspn(text, " "));
    const auto files = word == "sent"      ? &RestoreCheck::sent
                       : word == "bare"    ? &RestoreCheck::bare
                       : word == "damaged" ? &RestoreCheck::damaged
                                           : nullptr;
    if (!files) return false;
    const char* indexes = strstr(text, "FileIndex=");
    if (!jcr->restore_check || !indexes ||
        bsscanf(text + word.size(), " VolSessionId=%u VolSessionTime=%u ", &id, &time) != 2) {
        return true;
    }
    std::lock_guard guard(jcr->restore_check->mutex);
    RestoreCheck& check = *jcr->restore_check;
    check.is_told = true;
    add_ranges(strchr(indexes, '=') + 1, (check.*files)[{time, id}]);
    return true;
}

// --- After the restore ----------------------------------------------------------------------------------------------

namespace {

// Without file records only the number of a job's files tells what hasn't come, `most` at most.
bool add_nameless_files(DirJcr* jcr, JobId_t JobId, const IndexRanges& sent, uint64 most, LostFiles& lost) {
    const std::string job = std::to_string(JobId);
    db_int64_ctx files; // what plug-ins have saved for themselves comes from the catalog
    const std::string query = "SELECT CAST(JobFiles AS SIGNED)-(SELECT COUNT(*) FROM RestoreObject WHERE JobId=" + job +
                              ") FROM Job WHERE JobId=" + job +
                              " AND NOT EXISTS (SELECT 1 FROM File WHERE JobId=" + job + ")";
    if (!db_sql_query(jcr->db, query.c_str(), db_int64_handler, &files)) return false;
    const auto came = static_cast<int64>(sent.count());
    if (came < files.value) lost.count += std::min(most, static_cast<uint64>(files.value - came));
    return true;
}

// The job that has written a session; 0: the catalog doesn't know it any more.
bool find_job(B_DB* db, const std::pair<uint32_t, uint32_t>& session, uint32_t& JobId) {
    JobId = 0;
    const std::string query = "SELECT JobId FROM Job WHERE VolSessionTime=" + std::to_string(session.first) +
                              " AND VolSessionId=" + std::to_string(session.second) +
                              " ORDER BY Type='M',JobId LIMIT 1";
    return db_sql_query(db, query.c_str(), db_int_handler, &JobId);
}

bool add_unread_files(DirJcr* jcr, RestoreCheck& check, LostFiles& lost) {
    for (const auto& [session, indexes] : check.wanted) {
        const IndexRanges& sent = check.sent[session];
        const IndexRanges rest = indexes.without(sent);
        if (rest.empty()) continue;
        uint32_t JobId;
        if (!find_job(jcr->db, session, JobId)) return false;
        if (JobId == 0) continue;
        if (!add_listed_files(jcr->db, "File", files_with_indexes(JobId, rest), lost) ||
            !add_nameless_files(jcr, JobId, sent, rest.count(), lost)) {
            return false;
        }
    }
    return true;
}

// Of those that were sent: the others are missing.
bool add_damaged_files(DirJcr* jcr, RestoreCheck& check, LostFiles& damaged) {
    for (const auto& [session, indexes] : check.damaged) {
        const IndexRanges came = indexes.without(indexes.without(check.sent[session]));
        uint32_t JobId;
        if (came.empty()) continue;
        if (!find_job(jcr->db, session, JobId) ||
            !add_listed_files(jcr->db, "File", files_with_indexes(JobId, came), damaged)) {
            return false;
        }
    }
    return true;
}

constexpr char NO_FOLDER[] = " AND FALSE";

// The files below the chosen folders; "" when everything was chosen.
std::string below_folders(DirJcr* jcr, const std::vector<std::string>& objects) {
    std::string any;
    for (const std::string& name : objects) {
        if (name == "/") return "";
        if (!name.ends_with('/')) continue; // the storage daemon misses a single one itself
        std::string behind = name;
        behind.back()++;
        any += (any.empty() ? "" : " OR ") + std::string("(Path.Path>='") +
               EscapedText(jcr, jcr->db, name.c_str()).c_str() + "' AND Path.Path<'" +
               EscapedText(jcr, jcr->db, behind.c_str()).c_str() + "')";
    }
    return any.empty() ? NO_FOLDER : " AND (" + any + ")";
}

// What hasn't changed since a base job lies among the objects of that one.
bool add_missing_base_objects(DirJcr* jcr, RestoreCheck& check, const std::string& chosen, LostFiles& lost) {
    std::string condition = "BaseFiles.JobId=" + std::to_string(jcr->CloudJobId) + chosen;
    for (const ObjectsOfBackup& base : check.backups) {
        const IndexRanges& sent = check.sent[{base.VolSessionTime, base.VolSessionId}];
        if (base.JobId != jcr->CloudJobId && !sent.empty())
            condition += " AND NOT (" + files_with_indexes(base.JobId, sent) + ")";
    }
    db_int64_ctx nameless; // no object of the base job can be asked for
    const std::string count = "SELECT COUNT(*) FROM BaseFiles LEFT JOIN File USING (FileId) WHERE BaseFiles.JobId=" +
                              std::to_string(jcr->CloudJobId) + " AND File.FileId IS NULL";
    if (chosen != NO_FOLDER && !db_sql_query(jcr->db, count.c_str(), db_int64_handler, &nameless)) return false;
    lost.count += static_cast<uint64>(nameless.value);
    return add_listed_files(jcr->db, "BaseFiles JOIN File ON (File.FileId=BaseFiles.FileId)", condition, lost);
}

// A bucket is read by listing what it still has.
bool add_missing_objects(DirJcr* jcr, RestoreCheck& check, LostFiles& lost) {
    const std::string chosen = below_folders(jcr, check.objects);
    const IndexRanges& sent = check.sent[{jcr->CloudVolSessionTime, jcr->CloudVolSessionId}];
    const IndexRanges rest = all_indexes().without(sent);
    const uint64 most = chosen.empty() ? UINT64_MAX
                        : sent.empty() ? 1
                                       : 0; // of a folder nobody knows how many there are
    // Of a name that was saved twice the bucket has the later object.
    const std::string newest = " AND NOT EXISTS (SELECT 1 FROM File AS Later WHERE Later.JobId=File.JobId AND "
                               "Later.PathId=File.PathId AND Later.FilenameId=File.FilenameId AND "
                               "Later.FileIndex>File.FileIndex)";
    return (rest.empty() ||
            add_listed_files(jcr->db, "File", files_with_indexes(jcr->CloudJobId, rest) + chosen + newest, lost)) &&
           add_nameless_files(jcr, jcr->CloudJobId, sent, most, lost) &&
           add_missing_base_objects(jcr, check, chosen, lost);
}

// Objects without their end, which held the digest that the catalog has as well.
bool add_cut_objects(DirJcr* jcr, RestoreCheck& check, LostFiles& cut) {
    return std::all_of(check.backups.begin(), check.backups.end(), [&](const ObjectsOfBackup& backup) {
        const IndexRanges& bare = check.bare[{backup.VolSessionTime, backup.VolSessionId}];
        return bare.empty() ||
               add_listed_files(jcr->db, "File",
                                files_with_indexes(backup.JobId, bare) + " AND File.MD5 NOT IN ('','0')", cut);
    });
}

} // namespace

bool is_restore_whole(DirJcr* jcr) {
    await_catalog(jcr);
    RestoreCheck& check = restore_check(jcr);
    std::lock_guard guard(check.mutex);
    LostFiles lost = check.lost;
    uint64 sent = 0;
    for (const auto& [session, indexes] : check.sent) sent += indexes.count();
    bool is_known = true;
    LostFiles cut, damaged;
    damaged.most_names = 200; // only a few of them are wrong, and nothing else says which
    if (check.is_told && is_bucket(jcr->BackupLocation)) {
        is_known = add_missing_objects(jcr, check, lost) && add_cut_objects(jcr, check, cut);
    } else if (check.is_told && sent < jcr->ExpectedFiles) {
        is_known = add_unread_files(jcr, check, lost);
    }
    is_known = add_damaged_files(jcr, check, damaged) && is_known;
    if (!is_known) Jmsg(jcr, M_ERROR, 0, "%s", db_strerror(jcr->db));
    if (lost.count > 0) {
        Jmsg(jcr, M_ERROR, 0, "%llu of the files that were to be restored are missing: %s\n", lost.count,
             lost.text().c_str());
    }
    if (cut.count > 0) {
        Jmsg(jcr, M_ERROR, 0, "The bucket has only a part of %llu of the restored files: %s\n", cut.count,
             cut.text().c_str());
    }
    if (damaged.count > 0) {
        Jmsg(jcr, M_ERROR, 0, "%llu of the restored files lay on a damaged place of a Volume and may be wrong: %s\n",
             damaged.count, damaged.text().c_str());
    }
    const bool is_taken = !check.is_told || jcr->JobFiles >= sent;
    if (!is_taken) {
        Jmsg(jcr, M_ERROR, 0, "The client has restored only %u of the %llu files that it got.\n", jcr->JobFiles.get(),
             sent);
    }
    return is_known && lost.count == 0 && cut.count == 0 && damaged.count == 0 && is_taken;
}
