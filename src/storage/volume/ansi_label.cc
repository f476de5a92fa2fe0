// ANSI and IBM labels stand around the system's own on some tapes, and on nothing else. They aren't available yet: a
// tape that should have them is refused.
#include "storage/storage.h"

int read_ansi_ibm_label(DCR* dcr) {
    if (!dcr->dev->is_tape()) return VOL_OK;
    Mmsg(dcr->jcr->errmsg, "ANSI and IBM labels are not available. Device %s\n", dcr->dev->print_name());
    return VOL_NO_LABEL;
}

bool write_ansi_ibm_labels(DCR* dcr, int, const char* VolName) {
    DEVICE* dev = dcr->dev;
    bool is_wanted = dcr->VolCatInfo.LabelType != LABELTYPE_OWN || dcr->device->label_type != LABELTYPE_OWN;
    if (!dev->is_tape() || !is_wanted) return true;
    Mmsg(dev->errmsg, "ANSI and IBM labels are not available. Device %s, Volume \"%s\"\n", dev->print_name(), VolName);
    return false;
}
