// How a job's messages reach the Log table of its catalog.
#include "cats/handle.h"
#include "director/director.h"

static bool has_catalog(const JCR* jcr) {
    return jcr && jcr->db && jcr->db->is_connected();
}

bool dir_sql_query(JCR* jcr, const char* statement) {
    return has_catalog(jcr) && db_store_message(jcr->db, statement);
}

bool dir_sql_escape(JCR* jcr, B_DB* db, char* output, const char* input, int length) {
    if (!has_catalog(jcr)) {
        return false;
    }
    db_escape_string(jcr, db, output, input, length);
    return true;
}
