// What a session may touch: the access lists of its Console. The default console has none and may do everything.
#include <strings.h>

#include <cstring>

#include "director/console/console.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

static constexpr int debug = 1400;

// A list of the one entry "*all*" allows everything of its kind.
static bool allows_all(const alist* list) {
    return list->size() == 1 && strcasecmp(static_cast<const char*>(list->get(0)), "*all*") == 0;
}

bool acl_access_ok(UAContext* ua, int acl, const char* item) {
    return acl_access_ok(ua, acl, item, static_cast<int>(strlen(item)));
}

bool acl_access_ok(UAContext* ua, int acl, const char* item, int len) {
    const bool is_any_text = acl == WHERE_ACL || acl == PLUGIN_OPTIONS_ACL;
    if (!is_any_text && !is_name_valid(item)) {
        DMSG(debug, "Access denied for item=%s\n", item);
        return false;
    }
    if (!ua || !ua->console_res) {
        DMSG(debug, "Root cons access OK.\n");
        return true;
    }
    const alist* list = ua->console_res->ACL_lists[acl];
    if (!list) return acl == WHERE_ACL && len == 0;
    if (allows_all(list)) return true;
    for (const char* entry : items_of<const char>(list)) {
        if (strcasecmp(entry, item) == 0) {
            DMSG(debug, "ACL found %s in %d %s\n", item, acl, entry);
            return true;
        }
    }
    return false;
}

bool have_restricted_acl(UAContext* ua, int acl) {
    if (!ua || !ua->console_res) return false;
    const alist* list = ua->console_res->ACL_lists[acl];
    return list && !list->empty() && !allows_all(list);
}
