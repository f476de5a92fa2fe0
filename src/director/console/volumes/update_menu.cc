// The dialogue of the update command: a menu of a volume's settings, shown again after most changes.
#include "director/console/volumes/update.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

#include <cstring>
#include <string>

namespace {

// What a choice leads to.
enum Next { MENU, END };

// Shows the current value, reads a new one and sets it.
Next ask(UAContext* ua, const char* prompt, VolumeSetter* setter, MEDIA_DBR* mr) {
    // A cancelled question ends the whole dialogue, not only this setting.
    if (!get_cmd(ua, prompt)) return END;
    // The setter gets a copy because ua->cmd is the session's input buffer: a further question
    // would overwrite the value while it is in use.
    setter(ua, std::string(ua->cmd).c_str(), mr);
    return MENU;
}

Next ask_number(UAContext* ua, const char* prompt, VolumeSetter* setter, MEDIA_DBR* mr) {
    if (!get_pint(ua, prompt)) return END;
    // Setters take their value as text, as it comes from the command's arguments, so the checked
    // number is turned back into text.
    setter(ua, std::to_string(ua->int64_value).c_str(), mr);
    return MENU;
}

Next ask_yesno(UAContext* ua, const char* prompt, VolumeSetter* setter, MEDIA_DBR* mr) {
    if (!get_yesno(ua, prompt)) return END;
    // The words are what a setter would get from an argument, so menu and command line share the
    // same code for reading them.
    setter(ua, ua->pint32_value ? "yes" : "no", mr);
    return MENU;
}

std::string in_words(uint64 period) {
    // The text is built in a local buffer and returned as a string, which copies it before the
    // buffer goes away.
    char words[100];
    return edit_utime(static_cast<utime_t>(period), words, sizeof(words));
}

Next ask_status(UAContext* ua, MEDIA_DBR* mr) {
    ua->info_msg("Current Volume status is: %s\n", mr->VolStatus);
    start_prompt(ua, "Possible Values are:\n");
    for (const char* status : {"Append", "Archive", "Disabled", "Full", "Used", "Cleaning"}) add_prompt(ua, status);
    // Recycle is offered only for a volume that is Purged. The list is therefore one longer in
    // that case, so the answer is taken as text and not by its number.
    if (strcmp(mr->VolStatus, "Purged") == 0) add_prompt(ua, "Recycle");
    add_prompt(ua, "Read-Only");
    // Has room for the longest choice: "Read-Only" needs ten bytes with its end.
    char status[20];
    if (do_prompt(ua, "", "Choose new Volume Status", status, sizeof(status)) < 0) return END;
    update_volstatus(ua, status, mr);
    return MENU;
}

Next ask_files(UAContext* ua, MEDIA_DBR* mr) {
    ua->warning_msg("Warning changing Volume Files can result\nin loss of data on your Volume\n\n");
    ua->info_msg("Current Volume Files is: %u\n", mr->VolFiles);
    if (!get_pint(ua, "Enter new number of Files for Volume: ")) return END;
    uint32_t files = ua->pint32_value;
    // Only the next number goes through without a question. With 5 files, 6 is set at once, while
    // 5, 4 or 8 need a yes. Anything else returns to the menu with the record unchanged.
    if (files != mr->VolFiles + 1) {
        ua->warning_msg("Normally, you should only increase Volume Files by one!\n");
        if (!get_yesno(ua, "Increase Volume Files? (yes/no): ") || !ua->pint32_value) return MENU;
    }
    update_volfiles(ua, files, mr);
    return MENU;
}

Next ask_pool(UAContext* ua, MEDIA_DBR* mr) {
    POOL_DBR pool;
    pool.PoolId = mr->PoolId;
    // The current pool is read only to show its name, but a failure still ends the dialogue before
    // a new pool is asked for.
    if (!db_get_pool_numvols(ua->jcr, ua->db, &pool)) {
        ua->error_msg("%s", db_strerror(ua->db));
        return END;
    }
    ua->info_msg("Current Pool is: %s\n", pool.Name);
    // The result is dropped on purpose: after this question the dialogue ends, whether a pool was
    // given or not.
    ask(ua, "Enter new Pool name: ", update_vol_pool, mr);
    return END;
}

Next ask_recycle_pool(UAContext* ua, MEDIA_DBR* mr) {
    POOL_DBR pool;
    pool.PoolId = mr->RecyclePoolId;
    // Id 0 means that no recycle pool is set, and the catalog isn't asked. A pool that can't be
    // read is shown in the same way.
    if (pool.PoolId != 0 && db_get_pool_record(ua->jcr, ua->db, &pool)) {
        ua->info_msg("Current RecyclePool is: %s\n", pool.Name);
    } else {
        ua->info_msg("No current RecyclePool\n");
    }
    POOL_DBR chosen;
    // Without a choice the setting stays as it is. The setter goes by name, so the chosen record's
    // name is passed on, not its id.
    if (select_pool_dbr(ua, &chosen, "recyclepool")) update_vol_recyclepool(ua, chosen.Name, mr);
    return END;
}

using Step = Next(UAContext* ua, MEDIA_DBR* mr);

// Those without a step don't change one volume.
const struct {
    const char* text;
    Step* step;
} items[] = {
    {"Volume Status", ask_status},
    {"Volume Retention Period",
     [](UAContext* ua, MEDIA_DBR* mr) {
         // Stored as a number but shown in words, while the answer goes to the setter as typed, so
         // that the setter does the reading of units.
         ua->info_msg("Current retention period is: %s\n", in_words(mr->VolRetention).c_str());
         return ask(ua, "Enter Volume Retention period: ", update_volretention, mr);
     }},
    {"Volume Use Duration",
     [](UAContext* ua, MEDIA_DBR* mr) {
         ua->info_msg("Current use duration is: %s\n", in_words(mr->VolUseDuration).c_str());
         return ask(ua, "Enter Volume Use Duration: ", update_voluseduration, mr);
     }},
    {"Maximum Volume Jobs",
     [](UAContext* ua, MEDIA_DBR* mr) {
         ua->info_msg("Current max jobs is: %u\n", mr->MaxVolJobs);
         return ask_number(ua, "Enter new Maximum Jobs: ", update_volmaxjobs, mr);
     }},
    {"Maximum Volume Files",
     [](UAContext* ua, MEDIA_DBR* mr) {
         ua->info_msg("Current max files is: %u\n", mr->MaxVolFiles);
         return ask_number(ua, "Enter new Maximum Files: ", update_volmaxfiles, mr);
     }},
    {"Maximum Volume Bytes",
     [](UAContext* ua, MEDIA_DBR* mr) {
         // The limit is taken as text and not through ask_number, which leaves it to the setter to
         // understand the way a size is written.
         ua->info_msg("Current value is: %s\n", std::to_string(mr->MaxVolBytes).c_str());
         return ask(ua, "Enter new Maximum Bytes: ", update_volmaxbytes, mr);
     }},
    {"Recycle Flag",
     [](UAContext* ua, MEDIA_DBR* mr) {
         ua->info_msg("Current recycle flag is: %s\n", mr->Recycle == 1 ? "yes" : "no");
         return ask_yesno(ua, "Enter new Recycle status: ", update_volrecycle, mr);
     }},
    {"Slot",
     [](UAContext* ua, MEDIA_DBR* mr) {
         ua->info_msg("Current Slot is: %d\n", mr->Slot);
         return ask_number(ua, "Enter new Slot: ", update_volslot, mr);
     }},
    {"InChanger Flag",
     [](UAContext* ua, MEDIA_DBR* mr) {
         ua->info_msg("Current InChanger flag is: %d\n", mr->InChanger);
         POOL_MEM prompt(PM_MESSAGE);
         // The question holds the volume's name, so it is translated and filled in here, before
         // ask_yesno gets the finished text.
         Mmsg(prompt, runtime_format(translated(ua, "Set InChanger flag for Volume \"%s\": yes/no: ")), mr->VolumeName);
         return ask_yesno(ua, prompt.c_str(), update_volinchanger, mr);
     }},
    {"Volume Files", ask_files},
    {"Pool", ask_pool},
    {"Volume from Pool",
     [](UAContext* ua, MEDIA_DBR* mr) {
         update_vol_from_pool(ua, mr);
         // Ends the dialogue: this replaces several settings at once and not a single one.
         return END;
     }},
    {"All Volumes from Pool", nullptr},
    {"All Volumes from all Pools", nullptr},
    {"Enabled",
     [](UAContext* ua, MEDIA_DBR* mr) {
         ua->info_msg("Current Enabled is: %d\n", mr->Enabled);
         return ask(ua, "Enter new Enabled: ", update_volenabled, mr);
     }},
    {"RecyclePool", ask_recycle_pool},
    {"Action On Purge",
     [](UAContext* ua, MEDIA_DBR* mr) {
         POOL_MEM name(PM_NAME);
         ua->info_msg("Current ActionOnPurge is: %s\n",
                      action_on_purge_to_string(static_cast<uint32_t>(mr->ActionOnPurge), name));
         return ask(ua, "Enter new ActionOnPurge (one of: Truncate, None): ", update_vol_actiononpurge, mr);
     }},
    {"Done", nullptr},
};
// Positions in items, counted from 0: "Volume Status" is 0, "Volume from Pool" is 11, and so these
// two are 12 and 13. They have no step, which is how the loop below comes to test for them.
enum { ALL_FROM_POOL = 12, ALL_FROM_ALL_POOLS = 13 };

} // namespace

// Each round shows the menu, asks for a volume and runs the step, whose result decides on another
// round. The volume is selected anew every time, so one session can change several of them, and a
// step starts with a newly read record.
void update_volume_by_menu(UAContext* ua) {
    for (Next next = MENU; next == MENU;) {
        start_prompt(ua, "Parameters to modify:\n");
        for (const auto& item : items) add_prompt(ua, item.text);
        int choice = do_prompt(ua, "", "Select parameter to modify", nullptr, 0);
        // A cancelled prompt gives a negative number, so it must be tested before it serves as an
        // index. Entries without a step fall through to the branches below.
        if (choice >= 0 && items[choice].step) {
            MEDIA_DBR mr;
            if (!select_media_dbr(ua, &mr)) return;
            ua->info_msg("Updating Volume \"%s\"\n", mr.VolumeName);
            next = items[choice].step(ua, &mr);
        } else if (choice == ALL_FROM_POOL) {
            // If no pool is selected nothing is changed, and the dialogue ends all the same.
            if (POOL* pool = select_pool_resource(ua)) update_all_vols_from_pool(ua, pool->hdr.name);
            return;
        } else if (choice == ALL_FROM_ALL_POOLS) {
            update_all_vols(ua);
            return;
        } else {
            // Reached by "Done", which has no step and isn't one of the two numbers above, and by
            // a cancelled prompt.
            ua->info_msg("Selection terminated.\n");
            return;
        }
    }
}
