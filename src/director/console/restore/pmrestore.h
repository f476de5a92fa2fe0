// Restores that a program asks for: no operator is asked anything.
#pragma once

#include "director/console/console.h"

struct RestoreInfo {
    int32_t jobid;           // the backup to restore from
    char resname[128];       // the unique name that the restore job gets
    char srcclient[128];     // whose backup it is
    char desclient[128];     // where it goes
    char where[256];         // the folder there; empty: in place
    char replace[50];        // name of the replace option; empty: the Job's
    char before_script[512]; // run before and after the restore job
    char after_script[512];
    char unit_name[128];      // the storage to read from; empty: the volumes' own
    char restore_option[256]; // of the plug-in
};

// Starts the restore of what `restoreinfo` selects: "*" for everything, or paths that each end with ';'. 0 when its job
// has started, else one of these:
enum PmRestoreResult {
    PM_NO_CATALOG = 20011,
    PM_NULL_ARGUMENT = 20012,
    PM_NO_RESTORE_JOB = 20013,
    PM_NO_JOB_RECORD = 20014,
    PM_NO_FILES = 20015,
    PM_BAD_NAME = 20016,
    PM_NO_BOOTSTRAP = 20017,
    PM_NOTHING_WRITTEN = 20018, // to the bootstrap; or a backup in a cloud and no storage named
    PM_NOT_STARTED = 20019,
};
int pm_restore_cmd(UAContext* ua, const RestoreInfo* info, const char* restoreinfo);
