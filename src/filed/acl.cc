// What a job that asks for access control lists or extended attributes gets while there is neither reader nor writer.
#include "filed/acl.h"

#include "filed/filed.h"
#include "lib/core/memory.h"
#include "lib/core/pool.h"
#include "lib/messages/report.h"

void new_acl_and_xattr_data(FD_JCR* jcr) {
    jcr->acl_data = static_cast<acl_data_t*>(bcalloc(1, sizeof(acl_data_t)));
    jcr->acl_data->content = get_pool_memory(PM_MESSAGE);
    jcr->xattr_data = static_cast<xattr_data_t*>(bcalloc(1, sizeof(xattr_data_t)));
    jcr->xattr_data->content = get_pool_memory(PM_MESSAGE);
}

template<class T>
static void free_data(T*& data) {
    if (data) free_and_null_pool_memory(data->content);
    bfree_and_null(data);
}

void free_acl_and_xattr_data(FD_JCR* jcr) {
    free_data(jcr->acl_data);
    free_data(jcr->xattr_data);
}

static void warn_once(FD_JCR* jcr, UnsupportedRequest request, const char* text) {
    if (jcr->unsupported_warned & request) return;
    jcr->unsupported_warned |= request;
    Jmsg(jcr, M_WARNING, 0, "%s", text);
}

bacl_exit_code build_acl_streams(FD_JCR* jcr, FF_PKT*) {
    warn_once(jcr, UNSUPPORTED_ACL, "Access control lists are not available on this system: none are saved.\n");
    return bacl_exit_ok;
}

bacl_exit_code parse_acl_streams(FD_JCR* jcr, int32_t, char*, uint32_t) {
    warn_once(jcr, UNSUPPORTED_ACL, "Access control lists are not available on this system: none are restored.\n");
    return bacl_exit_ok;
}

bxattr_exit_code build_xattr_streams(FD_JCR* jcr, FF_PKT*) {
    warn_once(jcr, UNSUPPORTED_XATTR, "Extended attributes are not available on this system: none are saved.\n");
    return bxattr_exit_ok;
}

bxattr_exit_code parse_xattr_streams(FD_JCR* jcr, int32_t, char*, uint32_t) {
    warn_once(jcr, UNSUPPORTED_XATTR, "Extended attributes are not available on this system: none are restored.\n");
    return bxattr_exit_ok;
}
