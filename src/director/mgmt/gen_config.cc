// The part of the generated configuration that comes from the catalog's management tables.
#include "director/mgmt/base_config.h"
#include "lib/messages/report.h"

bool load_conf_from_database() {
    EMSG(M_INFO, -1, "The catalog's clients, storage units, pools and policies are not loaded by this build.\n");
    return false;
}
