// Keeps a restore below the folder that it was pointed at. Two things can lead out of it: ".." in a saved name, and a
// symbolic link that this same restore has made, when another backup of the job knows a directory of that name. Links
// that stood there before are the administrator's, and are followed.
//
// Rename rules point at no folder. There a link of this restore is followed only to where it leads within its own
// folder.
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>

#include <unistd.h>

#include "findlib/create_file.h"
#include "findlib/streams.h"
#include "findlib/system_name.h"
#include "lib/job/attr.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"

namespace {

struct Free {
    void operator()(char* text) const { free(text); }
};
using RealPath = std::unique_ptr<char, Free>;

// The part of the name behind the restore's prefix; null when it wasn't made from the prefix.
char* part_below(const JCR* jcr, char* name) {
    if (jcr->where_bregexp) return name;
    size_t length = strlen(jcr->where);
    return strncmp(name, jcr->where, length) == 0 ? name + length : nullptr;
}

bool climbs_out(const char* part) {
    int depth = 0;
    while (*part) {
        size_t length = strcspn(part, "/");
        if (length == 2 && part[0] == '.' && part[1] == '.') {
            if (--depth < 0) return true;
        } else if (length > 0 && !(length == 1 && part[0] == '.')) {
            depth++;
        }
        part += length;
        if (*part) part++;
    }
    return false;
}

bool is_below(const char* path, const char* folder) {
    RealPath real(realpath(SystemName(path), nullptr));
    RealPath real_folder(realpath(SystemName(folder), nullptr));
    if (!real || !real_folder) return false;
    size_t length = strlen(real_folder.get());
    return strncmp(real.get(), real_folder.get(), length) == 0 &&
           (real.get()[length] == '/' || !real.get()[length] || length == 1);
}

// Whether the link, which this restore has made, leads where the restore may write.
bool leads_inside(const JCR* jcr, const char* link) {
    if (!jcr->where_bregexp) return is_below(link, jcr->where);
    std::string folder = link;
    folder.resize(folder.rfind('/') + 1);
    return is_below(link, folder.c_str());
}

// Calls `handle(name)` with the name cut behind each of its directories (and behind the last part, if `whole`) that is
// a link of this restore and leads out. Stops when that returns false.
template<class Handle>
bool for_links_that_lead_out(JCR* jcr, char* name, bool whole, Handle handle) {
    char* part = part_below(jcr, name);
    if (!part || !jcr->path_list) return true;
    while (*part == '/') {
        part++;
    }
    while (*part) {
        char* end = part + strcspn(part, "/");
        char behind = *end;
        if (!behind && !whole) break;
        *end = 0;
        bool ok = !path_list_lookup_link(jcr, name) || leads_inside(jcr, name) || handle(name);
        *end = behind;
        if (!ok) return false;
        for (part = end; *part == '/'; part++) {
        }
    }
    return true;
}

} // namespace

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

bool stay_below_prefix(JCR* jcr, ATTR* attr) {
    if (!is_restored_elsewhere(jcr, attr)) return true;
    bool hard_link = attr->type == FT_LNKSAVED;
    for (char* name : {attr->ofname, hard_link ? attr->olname : attr->ofname}) {
        if (jcr->where_bregexp) break; // ".." can only come from the rules
        char* part = part_below(jcr, name);
        if (part && climbs_out(part)) {
            Jmsg(jcr, M_ERROR, 0, N_("Not restored, since its name leads out of %s: %s\n"), jcr->where, attr->fname);
            return false;
        }
    }
    // The directory takes the place of the link, so that its files are restored, and here.
    bool way_is_clear = for_links_that_lead_out(jcr, attr->ofname, S_ISDIR(attr->statp.st_mode), [&](char* link) {
        if (unlink(SystemName(link)) != 0 && errno != ENOENT) {
            berrno error;
            Jmsg(jcr, M_ERROR, 0, N_("File %s already exists and could not be replaced. ERR=%s.\n"), link,
                 error.bstrerror());
            return false;
        }
        path_list_add(jcr, static_cast<uint32_t>(strlen(link)), link);
        Jmsg(jcr, M_WARNING, 0, N_("Restored link %s gives way to a folder of the same name.\n"), link);
        return true;
    });
    return way_is_clear && (!hard_link || for_links_that_lead_out(jcr, attr->olname, true, [&](char* link) {
               Jmsg(jcr, M_ERROR, 0, N_("Not restored, since the link %s leads out of %s: %s\n"), link,
                    jcr->where ? jcr->where : "its folder", attr->fname);
               return false;
           }));
}
