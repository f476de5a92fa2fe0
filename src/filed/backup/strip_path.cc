// Leaves out the leading folders of saved names, as many as the file set says. The walk's names are changed in place
// for the time in which a record is made of them.
#include <cstring>

#include "filed/filed.h"
#include "lib/core/pool.h"
#include "lib/messages/report.h"

// Drops `count` folders behind the name's first slash. False, with the name in pieces, when nothing would remain.
bool do_strip(int count, char* name) {
    char* kept = strchr(name, '/');
    if (!kept) return count == 0;
    kept++;
    char* rest = kept;
    int dropped = 0;
    for (; dropped < count && *rest; dropped++) {
        char* slash = strchr(rest, '/');
        if (!slash) return false;
        rest = slash + 1;
    }
    memmove(kept, rest, strlen(rest) + 1);
    return dropped == count;
}

// An option block of its own may have let in the file's first name, which a restore has to find.
static bool is_stripped(const FF_PKT* ff) {
    return (ff->flags & FO_PATH_STRIP && ff->strip_path > 0) || (ff->type == FT_LNKSAVED && ff->link_strip_path > 0);
}

static bool has_own_link(const FF_PKT* ff) {
    return ff->type != FT_LNK && ff->fname != ff->link;
}

static void save_name(POOLMEM*& saved, const char* name) {
    if (!saved) saved = get_pool_memory(PM_FNAME);
    pm_strcpy(saved, name);
}

void strip_path(FF_PKT* ff) {
    if (!is_stripped(ff)) {
        DMSG(200, "No strip for %s\n", ff->fname);
        return;
    }
    save_name(ff->fname_save, ff->fname);
    if (has_own_link(ff)) save_name(ff->link_save, ff->link);

    const bool stripped = do_strip(ff->flags & FO_PATH_STRIP ? ff->strip_path : 0, ff->fname);
    if (!stripped) strcpy(ff->fname, ff->fname_save);
    if (!has_own_link(ff)) return;
    if (ff->type == FT_LNKSAVED) {
        if (!do_strip(ff->link_strip_path, ff->link)) strcpy(ff->link, ff->link_save);
    } else if (stripped && !do_strip(ff->strip_path, ff->link)) {
        unstrip_path(ff);
    }
}

void unstrip_path(FF_PKT* ff) {
    if (!is_stripped(ff)) return;
    strcpy(ff->fname, ff->fname_save);
    if (has_own_link(ff)) strcpy(ff->link, ff->link_save);
}
