// Asks the catalog for files. Its index of a job's files in their order answers at once when there are none with the
// indexes in question, which is the usual case.
#include "director/job/lost_files.h"

#include <algorithm>

#include "cats/cats.h"

// Gathers the number of lost files and their first names, and words them for a message.
// `add_listed_files` counts in the catalog first and asks for names only if there are files;
// `take_name` then receives them row by row. Several calls may add to the same `LostFiles`.
std::string LostFiles::text() const {
    constexpr size_t LONGEST_NAME = 300;
    if (names.empty()) return "the catalog doesn't have their names any more";
    std::string text;
    for (const std::string& name : names) {
        text += text.empty() ? "" : ", ";
        text += name.substr(0, LONGEST_NAME);
        if (name.size() > LONGEST_NAME) text += "...";
    }
    // Line breaks and other control characters become question marks. Without the cast, bytes from
    // 128 up could count as negative and be replaced too.
    std::replace_if(
        text.begin(), text.end(), [](char letter) { return static_cast<unsigned char>(letter) < ' '; }, '?');
    // With 9 files and 5 names it adds "and 4 more".
    if (count > names.size()) text += " and " + std::to_string(count - names.size()) + " more";
    return text;
}

static int take_name(void* context, int, char** row) {
    auto* lost = static_cast<LostFiles*>(context);
    // Names from earlier calls take up room too, so fewer rows than the query's limit may be kept.
    if (lost->names.size() < lost->most_names) lost->names.emplace_back(row[0] ? row[0] : "");
    return 0;
}

bool add_listed_files(B_DB* db, const std::string& tables, const std::string& condition, LostFiles& lost) {
    const std::string choice = " FROM " + tables + " JOIN Path ON (Path.PathId=File.PathId)";
    db_int64_ctx count;
    const std::string counts = "SELECT COUNT(*)" + choice + " WHERE " + condition;
    if (!db_sql_query(db, counts.c_str(), db_int64_handler, &count)) return false;
    if (count.value == 0) return true;
    // Added before the names are read, so the count stays raised if that query fails.
    lost.count += static_cast<uint64>(count.value);
    const std::string names = "SELECT CONCAT(Path,Name)" + choice +
                              " JOIN Filename ON (Filename.FilenameId=File.FilenameId) WHERE " + condition +
                              " ORDER BY File.FileIndex LIMIT " + std::to_string(lost.most_names);
    return db_sql_query(db, names.c_str(), take_name, &lost);
}

std::string files_with_indexes(JobId_t JobId, const IndexRanges& indexes) {
    std::string text;
    for (const auto& [first, last] : indexes) {
        text += (text.empty() ? "" : " OR ") + std::string("File.FileIndex BETWEEN ") + std::to_string(first) +
                " AND " + std::to_string(last);
    }
    // The brackets keep each OR within this job: ranges 1-3 and 8-8 of job 7 give File.JobId=7 AND
    // (… BETWEEN 1 AND 3 OR … BETWEEN 8 AND 8).
    return "File.JobId=" + std::to_string(JobId) + " AND (" + text + ")";
}
