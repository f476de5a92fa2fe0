// Gathers saved files and stores them with few statements.
#include "cats/file_writer.h"

#include <algorithm>
#include <cstring>

#include "cats/helpers.h"
#include "lib/jcr.h"
#include "lib/numbers.h"
#include "lib/report.h"

namespace {

constexpr size_t MAX_WAITING = 1000;      // files of one job
constexpr size_t MAX_BYTES = 1 << 20;     // of their texts, far below what a server takes in one statement
constexpr time_t MAX_SECONDS = 5;         // a file that waited longer takes the others with it when the next one comes
constexpr size_t MAX_REMEMBERED = 100000; // texts of one table

pthread_mutex_t names_mutex = PTHREAD_MUTEX_INITIALIZER;

void append_escaped(JCR* jcr, B_DB* db, std::string& statement, std::string_view text) {
    size_t length = statement.size();
    statement.resize(length + 2 * text.size() + 1);
    db_escape_string(jcr, db, statement.data() + length, text.data(), static_cast<int>(text.size()));
    statement.resize(length + strlen(statement.data() + length));
}

// "'a','b'" with separator "','", "('a'),('b')" with "'),('".
void append_texts(JCR* jcr, B_DB* db, std::string& statement, const std::vector<std::string_view>& texts,
                  const char* separator) {
    const char* between = "";
    for (std::string_view text : texts) {
        statement += between;
        append_escaped(jcr, db, statement, text);
        between = separator;
    }
}

bool report_failure(JCR* jcr, B_DB* db, const char* table, const std::string& statement) {
    Mmsg(db->errmsg, "Create db %s record %s failed. ERR=%s\n", table, db_shown(db, statement.c_str()).c_str(),
         sql_strerror(db));
    db_report(jcr, M_FATAL, db);
    return false;
}

} // namespace

CatalogNamesLock::CatalogNamesLock() {
    lmgr_p(&names_mutex);
}
CatalogNamesLock::~CatalogNamesLock() {
    lmgr_v(&names_mutex);
}

// --- Path and Filename ----------------------------------------------------------------------------------------------

bool TextTable::resolve(JCR* jcr, B_DB* db, const std::vector<std::string_view>& texts) {
    if (known_.size() > MAX_REMEMBERED) known_.clear();
    std::vector<std::string_view> unknown;
    auto keep_unknown = [this, &unknown](const std::vector<std::string_view>& from) {
        std::vector<std::string_view> rest;
        for (std::string_view text : from) {
            if (!known_.contains(text)) rest.push_back(text);
        }
        unknown = std::move(rest);
    };
    keep_unknown(texts);
    std::sort(unknown.begin(), unknown.end());
    unknown.erase(std::unique(unknown.begin(), unknown.end()), unknown.end());
    if (unknown.empty()) return true;

    CatalogNamesLock lock;
    if (!search(jcr, db, unknown)) return false;
    keep_unknown(unknown);
    return unknown.empty() || insert(jcr, db, unknown);
}

bool TextTable::select(JCR* jcr, B_DB* db, const std::string& statement) {
    if (!QUERY_DB(jcr, db, statement.c_str())) return false;
    ResultGuard result(db);
    while (SQL_ROW row = sql_fetch_row(db)) {
        uint32_t id = static_cast<uint32_t>(str_to_uint64(row[0]));
        auto [known, added] = known_.emplace(row[1], id);
        if (!added && known->second != id) {
            Qmsg(jcr, M_WARNING, 0, "More than one %s! %s\n", table_, row[1]);
            known->second = std::min(known->second, id);
        }
    }
    return true;
}

bool TextTable::search(JCR* jcr, B_DB* db, const std::vector<std::string_view>& texts) {
    // Left to itself the server prefers to read the whole table once there are some hundred texts.
    std::string statement = std::string("SELECT ") + id_ + "," + text_ + " FROM " + table_ + " FORCE INDEX (" + text_ +
                            "Text) WHERE " + text_ + " IN ('";
    append_texts(jcr, db, statement, texts, "','");
    return select(jcr, db, statement + "')");
}

bool TextTable::insert(JCR* jcr, B_DB* db, const std::vector<std::string_view>& texts) {
    std::string statement = std::string("INSERT INTO ") + table_ + " (" + text_ + ") VALUES ('";
    append_texts(jcr, db, statement, texts, "'),('");
    statement += "')";
    if (!sql_query(db, statement.c_str())) return report_failure(jcr, db, table_, statement);
    // The new rows are the last ones, because of the names lock.
    if (!select(jcr, db,
                std::string("SELECT ") + id_ + "," + text_ + " FROM " + table_ + " WHERE " + id_ +
                    ">=LAST_INSERT_ID()")) {
        return false;
    }
    for (std::string_view text : texts) {
        if (!known_.contains(text)) return report_failure(jcr, db, table_, statement);
    }
    return true;
}

// --- Files ----------------------------------------------------------------------------------------------------------

bool FileWriter::add(JCR* jcr, B_DB* db, const ATTR_DBR* ar) {
    Job& job = jobs_[ar->JobId];
    if (job.failed) return false;
    if (job.waiting.empty()) job.since = time(nullptr);
    job.waiting.push_back({ar->FileIndex,
                           ar->DeltaSeq,
                           {db->path, static_cast<size_t>(db->path_len)},
                           {db->fname, static_cast<size_t>(db->fname_len)},
                           ar->attr,
                           ar->Digest && *ar->Digest ? ar->Digest : "0"});
    const File& file = job.waiting.back();
    job.bytes += file.path.size() + file.name.size() + file.attributes.size() + file.digest.size();
    if (job.waiting.size() < MAX_WAITING && job.bytes < MAX_BYTES && time(nullptr) - job.since < MAX_SECONDS)
        return true;
    return store(jcr, db, ar->JobId, job);
}

bool FileWriter::store(JCR* jcr, B_DB* db, JobId_t JobId, Job& job) {
    if (job.waiting.empty() || job.failed) return !job.failed;
    std::vector<std::string_view> paths, names;
    for (const File& file : job.waiting) {
        if (paths.empty() || paths.back() != file.path) paths.push_back(file.path);
        names.push_back(file.name);
    }
    job.failed = !paths_.resolve(jcr, db, paths) || !names_.resolve(jcr, db, names);
    if (!job.failed) {
        std::string statement = "INSERT INTO File (FileIndex,JobId,PathId,FilenameId,LStat,MD5,DeltaSeq) VALUES ";
        statement.reserve(job.bytes * 2 + job.waiting.size() * 80);
        char numbers[80];
        const char* between = "(";
        for (const File& file : job.waiting) {
            bsnprintf(numbers, sizeof(numbers), "%u,%u,%u,%u,'", file.FileIndex, JobId, paths_.id_of(file.path),
                      names_.id_of(file.name));
            statement.append(between).append(numbers);
            append_escaped(jcr, db, statement, file.attributes);
            statement += "','";
            append_escaped(jcr, db, statement, file.digest);
            bsnprintf(numbers, sizeof(numbers), "',%u)", file.DeltaSeq);
            statement += numbers;
            between = ",(";
        }
        if (sql_query(db, statement.c_str())) {
            db->changes += static_cast<int32_t>(job.waiting.size());
        } else {
            job.failed = !report_failure(jcr, db, "File", statement);
        }
    }
    job.last = std::move(job.waiting.back());
    job.waiting.clear();
    job.bytes = 0;
    return !job.failed;
}

bool FileWriter::flush(JCR* jcr, B_DB* db, JobId_t JobId) {
    auto job = jobs_.find(JobId);
    return job == jobs_.end() || store(jcr, db, JobId, job->second);
}

void FileWriter::flush_all(B_DB* db) {
    for (auto& [JobId, job] : jobs_) store(nullptr, db, JobId, job);
}

bool FileWriter::finish(JCR* jcr, B_DB* db, JobId_t JobId) {
    bool ok = flush(jcr, db, JobId);
    jobs_.erase(JobId);
    return ok;
}

bool FileWriter::set_digest(JCR* jcr, B_DB* db, JobId_t JobId, const char* digest) {
    auto found = jobs_.find(JobId);
    if (found == jobs_.end()) {
        Mmsg(db->errmsg, "JobId %u has no file for a digest.\n", JobId);
        return false;
    }
    Job& job = found->second;
    if (!job.waiting.empty()) {
        job.waiting.back().digest = digest;
        return true;
    }
    if (job.failed || !paths_.resolve(jcr, db, {job.last.path}) || !names_.resolve(jcr, db, {job.last.name}))
        return false;
    EscapedText escaped(jcr, db, digest);
    Mmsg(db->cmd, "UPDATE File SET MD5='%s' WHERE JobId=%u AND PathId=%u AND FilenameId=%u AND FileIndex=%u",
         escaped.c_str(), JobId, paths_.id_of(job.last.path), names_.id_of(job.last.name), job.last.FileIndex);
    return UPDATE_DB(jcr, db, db->cmd);
}

FileWriter& file_writer(B_DB* db) {
    if (!db->file_writer) db->file_writer = new FileWriter;
    return *db->file_writer;
}

void free_file_writer(B_DB* db) {
    {
        CatalogLock lock(db);
        db->file_writer->flush_all(db);
    }
    delete db->file_writer;
    db->file_writer = nullptr;
}
