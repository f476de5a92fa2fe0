// What of a restored name comes from the saved one: the folder that a restore was sent to ends in front of it.
#include <algorithm>
#include <cstring>

#include "findlib/create_file.h"
#include "findlib/target_folder.h"
#include "lib/job/attr.h"
#include "lib/job/jcr.h"

void resolve_parents(char* name) {
    if (!strstr(name, "..")) return;
    char* out = name;
    for (const char* part = name; *part;) {
        size_t slashes = strspn(part, "/");
        size_t length = slashes + strcspn(part + slashes, "/");
        if (length == slashes + 2 && part[slashes] == '.' && part[slashes + 1] == '.') {
            while (out > name && *--out != '/') {
            }
        } else {
            memmove(out, part, length);
            out += length;
        }
        part += length;
    }
    *out = 0;
}

bool is_restored_elsewhere(const JCR* jcr, const ATTR* attr) {
    return jcr->where_bregexp ? strcmp(attr->ofname, attr->fname) != 0 : jcr->where && *jcr->where;
}

TargetName target_name(const JCR* jcr, std::string_view saved, std::string_view path) {
    if (!jcr->where_bregexp) {
        const std::string_view where = jcr->where ? jcr->where : "";
        return {path, !where.empty() && path.starts_with(where) ? path.size() - where.size() : 0};
    }
    // Rename rules name no folder. What they have left as it was begins behind it.
    if (path == saved) return {path, 0};
    const size_t shorter = std::min(path.size(), saved.size());
    const auto same = static_cast<size_t>(
        std::mismatch(path.rbegin(), path.rbegin() + static_cast<ptrdiff_t>(shorter), saved.rbegin()).first -
        path.rbegin());
    const size_t begin = path.find('/', path.size() - same);
    return {path, begin == path.npos ? 0 : path.size() - begin};
}
