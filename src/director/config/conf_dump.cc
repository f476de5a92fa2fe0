// Resources as the console shows them. Passwords are never printed.
#include <cstring>

#include "director/config/conf.h"
#include "director/console/console.h"
#include "lib/core/list.h"
#include "lib/job/jobtext.h"
#include "lib/job/runscript.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

namespace {

const char* or_none(const char* text) {
    return text ? text : "*None*";
}

// A duration as text, for the length of one print call.
struct Edited {
    char text[EDIT_BUFFER_SIZE * 2];
};
Edited duration(utime_t seconds) {
    Edited edited;
    edit_utime(seconds, edited.text, sizeof(edited.text));
    return edited;
}

class Printer {
public:
    Printer(PRINT_HANDLER* handler, void* context) : print(handler), context(context) {}

    void chain(int type, RES* first);
    void one(int type, RES* resource);

private:
    template<class... A>
    void line(checked_format<A...> format, A... args) {
        print(context, format.text, args...);
    }
    template<class... A>
    void line_if(bool wanted, checked_format<A...> format, A... args) {
        if (wanted) print(context, format.text, args...);
    }
    bool may_see(int type, const char* name);

    // A resource inside another one.
    template<class T>
    void inner(int type, T* resource, const char* arrow = "  --> ") {
        if (resource && may_see(type, resource->hdr.name)) {
            print(context, "%s", arrow);
            one(type, reinterpret_cast<RES*>(resource));
        }
    }
    void storages(const alist* list) {
        for (auto* storage : items_of<STORE>(list)) {
            inner(R_STORAGE, storage);
        }
    }

    void show(DIRECTOR* director);
    void show(CLIENT* client);
    void show(STORE* storage);
    void show(CAT* catalog);
    void show(SCHEDULE* schedule);
    void show(FILESET* fileset);
    void show(POOL* pool);
    void show(MSGS* messages);
    void show(COUNTER* counter);
    void show(CONSOLE* console);
    void show(JOB* job, bool defaults);
    void show_run(RUN* run);
    void show_bits(const char* title, const unsigned char* bits, int count);
    void show_options(const FOPTS* options);
    void show_texts(const char* letters, const alist& list);

    PRINT_HANDLER* print;
    void* context;
    bool in_verify_job = false;
};

// Resources that the console's profile hides leave no trace.
bool Printer::may_see(int type, const char* name) {
    int acl;
    switch (type) {
    case R_CLIENT: acl = CLIENT_ACL; break;
    case R_STORAGE: acl = STORAGE_ACL; break;
    case R_SCHEDULE: acl = SCHEDULE_ACL; break;
    case R_POOL: acl = POOL_ACL; break;
    case R_FILESET: acl = FILESET_ACL; break;
    case R_CATALOG: acl = CATALOG_ACL; break;
    case R_JOB:
    case R_JOBDEFS: acl = JOB_ACL; break;
    default: return true;
    }
    return !context || acl_access_ok(static_cast<UAContext*>(context), acl, name);
}

void Printer::chain(int type, RES* first) {
    for (RES* resource = first; resource; resource = resource->next) {
        one(type, resource);
    }
}

void Printer::one(int type, RES* resource) {
    if (!may_see(type, resource->name)) return;
    switch (type) {
    case R_DIRECTOR: return show(reinterpret_cast<DIRECTOR*>(resource));
    case R_CLIENT: return show(reinterpret_cast<CLIENT*>(resource));
    case R_STORAGE: return show(reinterpret_cast<STORE*>(resource));
    case R_CATALOG: return show(reinterpret_cast<CAT*>(resource));
    case R_SCHEDULE: return show(reinterpret_cast<SCHEDULE*>(resource));
    case R_FILESET: return show(reinterpret_cast<FILESET*>(resource));
    case R_POOL: return show(reinterpret_cast<POOL*>(resource));
    case R_MSGS: return show(reinterpret_cast<MSGS*>(resource));
    case R_COUNTER: return show(reinterpret_cast<COUNTER*>(resource));
    case R_CONSOLE: return show(reinterpret_cast<CONSOLE*>(resource));
    case R_JOB: return show(reinterpret_cast<JOB*>(resource), false);
    case R_JOBDEFS: return show(reinterpret_cast<JOB*>(resource), true);
    case R_DEVICE: // the rest of its state is the storage daemon's
        return line("Device: name=%s ok=%d num_writers=%d max_writers=%d\n"
                    "      reserved=%d open=%d append=%d read=%d labeled=%d offline=%d autochgr=%d\n"
                    "      poolid=%s volname=%s MediaType=%s\n",
                    resource->name, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, "0", "", "");
    default: return;
    }
}

void Printer::show(DIRECTOR* director) {
    line("Director: name=%s MaxJobs=%d FDtimeout=%s SDtimeout=%s\n", director->hdr.name,
         director->maximumconcurrentjobs, duration(director->fdconnecttimeout).text,
         duration(director->sdconnecttimeout).text);
    line_if(director->queryfile, "   query_file=%s\n", director->queryfile);
    inner(R_MSGS, director->messages);
}

void Printer::show(CLIENT* client) {
    line("Client: name=%s address=%s FDport=%d MaxJobs=%u\n", client->hdr.name, client->address, client->fdport,
         client->maximumconcurrentjobs);
    line("      JobRetention=%s FileRetention=%s AutoPrune=%d\n", duration(client->jobretention).text,
         duration(client->fileretention).text, client->autoprune);
    line_if(client->fdstorageaddress, "      FDStorageAddress=%s\n", client->fdstorageaddress);
    line_if(client->maximumbandwidthperjob, "     MaximumBandwidth=%lld\n", client->maximumbandwidthperjob);
    inner(R_CATALOG, client->catalog);
}

void Printer::show(STORE* storage) {
    const char* device = storage->device ? static_cast<const char*>(storage->device->get(0)) : nullptr;
    line("Storage: name=%s address=%s SDport=%d MaxJobs=%u\n      DeviceName=%s MediaType=%s StorageId=%s\n",
         storage->hdr.name, storage->address, storage->sdport, storage->maximumconcurrentjobs, or_none(device),
         storage->mediatype, commas(static_cast<uint64>(storage->StorageId)).text);
    line_if(storage->fdstorageaddress, "      FDStorageAddress=%s\n", storage->fdstorageaddress);
}

void Printer::show(CAT* catalog) {
    line("Catalog: name=%s address=%s DBport=%d db_name=%s\n      db_driver=%s db_user=%s MutliDBConn=%d\n",
         catalog->hdr.name, or_none(catalog->address), catalog->dbport, catalog->dbname, or_none(catalog->dbdriver),
         or_none(catalog->dbuser), catalog->multipleconnections);
}

void Printer::show_bits(const char* title, const unsigned char* bits, int count) {
    std::string text = title;
    for (int i = 0; i < count; i++) {
        if (bit_is_set(i, bits)) text += std::to_string(i) + ' ';
    }
    line("%s\n", text.c_str());
}

void Printer::show_run(RUN* run) {
    line("  --> Run Level=%s\n", level_to_str(run->level));
    line_if(run->MaxRunSchedTime_set, "      MaxRunSchedTime=%u\n", static_cast<uint32_t>(run->MaxRunSchedTime));
    line_if(run->priority_set, "      Priority=%u\n", run->Priority);
    show_bits("      hour=", run->hour, 24);
    show_bits("      mday=", run->mday, 31);
    show_bits("      month=", run->month, 12);
    show_bits("      wday=", run->wday, 7);
    show_bits("      wom=", run->wom, 6);
    show_bits("      woy=", run->woy, 54);
    line("      mins=%d\n", run->minute);
    inner(R_POOL, run->pool, "     --> ");
    inner(R_STORAGE, run->storage, "     --> ");
    inner(R_MSGS, run->msgs, "     --> ");
}

void Printer::show(SCHEDULE* schedule) {
    line("Schedule: name=%s\n", schedule->hdr.name);
    for (RUN* run = schedule->run; run; run = run->next) {
        show_run(run);
    }
}

void Printer::show_texts(const char* letters, const alist& list) {
    for (auto* text : items_of<const char>(list)) {
        line("      %s %s\n", letters, text);
    }
}

void Printer::show_options(const FOPTS* options) {
    line("      O %s\n", options->opts);
    show_texts("R", options->regex);
    show_texts("RD", options->regexdir);
    show_texts("RF", options->regexfile);
    show_texts("W", options->wild);
    show_texts("WD", options->wilddir);
    show_texts("WF", options->wildfile);
    show_texts(strchr(options->opts, 'W') ? "WB" : "WF", options->wildbase);
    show_texts("B", options->base);
    show_texts("X", options->fstype);
    show_texts("XD", options->drivetype);
    line_if(options->plugin, "      G %s\n", options->plugin);
    line("      N\n");
}

void Printer::show(FILESET* fileset) {
    line("FileSet: name=%s\n", fileset->hdr.name);
    for (int i = 0; i < fileset->num_includes; i++) {
        const INCEXE* block = fileset->include_items[i];
        for (int j = 0; j < block->num_opts; j++) {
            show_options(block->opts_list[j]);
        }
        line_if(block->excludedircontaining, "      Z %s\n", block->excludedircontaining);
        show_texts("I", block->name_list);
        line_if(!block->name_list.empty(), "      N\n");
        show_texts("P", block->plugin_list);
        line_if(!block->plugin_list.empty(), "      N\n");
    }
    for (int i = 0; i < fileset->num_excludes; i++) {
        const INCEXE* block = fileset->exclude_items[i];
        show_texts("E", block->name_list);
        line_if(!block->name_list.empty(), "      N\n");
    }
}

void Printer::show(POOL* pool) {
    line("Pool: name=%s PoolType=%s\n", pool->hdr.name, pool->pooltype);
    line("      use_cat=%d use_once=%d cat_files=%d\n", pool->usecatalog, pool->usevolumeonce, pool->catalogfiles);
    line("      max_vols=%d auto_prune=%d VolRetention=%s\n", pool->maximumvolumes, pool->autoprune,
         duration(pool->volumeretention).text);
    line("      VolUse=%s recycle=%d LabelFormat=%s\n", duration(pool->volumeuseduration).text, pool->recycle,
         or_none(pool->labelformat));
    line("      CleaningPrefix=%s LabelType=%d\n", or_none(pool->cleaningprefix), pool->labeltype);
    line("      RecyleOldest=%d PurgeOldest=%d ActionOnPurge=%d\n", pool->recycleoldestvolume, pool->purgeoldestvolume,
         pool->actiononpurge);
    line("      MaxVolJobs=%d MaxVolFiles=%d MaxVolBytes=%s\n", pool->maximumvolumejobs, pool->maximumvolumefiles,
         commas(static_cast<uint64>(pool->maximumvolumebytes)).text);
    line("      MigTime=%s MigHiBytes=%s MigLoBytes=%s\n", duration(pool->migrationtime).text,
         commas(static_cast<uint64>(pool->migrationhighbytes)).text,
         commas(static_cast<uint64>(pool->migrationlowbytes)).text);
    line("      JobRetention=%s FileRetention=%s\n", duration(pool->jobretention).text,
         duration(pool->fileretention).text);
    auto named = [this](checked_format<const char*> format, const auto* resource) {
        if (resource) print(context, format.text, resource->hdr.name);
    };
    named("      NextPool=%s\n", pool->nextpool);
    named("      RecyclePool=%s\n", pool->recyclepool);
    named("      ScratchPool=%s\n", pool->scratchpool);
    named("      Catalog=%s\n", pool->catalog);
    storages(pool->storage);
}

void Printer::show(MSGS* messages) {
    line("Messages: name=%s\n", messages->hdr.name);
    line_if(messages->mail_cmd, "      mailcmd=%s\n", messages->mail_cmd);
    line_if(messages->operator_cmd, "      opcmd=%s\n", messages->operator_cmd);
}

void Printer::show(COUNTER* counter) {
    if (counter->wrapcounter) {
        line("Counter: name=%s min=%d max=%d cur=%d wrapcntr=%s\n", counter->hdr.name, counter->minimum,
             counter->maximum, counter->CurrentValue.get(), counter->wrapcounter->hdr.name);
    } else {
        line("Counter: name=%s min=%d max=%d\n", counter->hdr.name, counter->minimum, counter->maximum);
    }
    inner(R_CATALOG, counter->catalog);
}

void Printer::show(CONSOLE* console) {
    line("Console: name=%s SSL=%d\n", console->hdr.name, console->tlsenable);
}

void Printer::show(JOB* job, bool defaults) {
    line("%s: name=%s JobType=%d level=%s Priority=%d Enabled=%d\n", defaults ? "JobDefs" : "Job", job->hdr.name,
         job->type, level_to_str(job->level), job->priority, job->enabled.get());
    line("     MaxJobs=%u Resched=%d Times=%d Interval=%s Spool=%d WritePartAfterJob=%d\n", job->maximumconcurrentjobs,
         job->rescheduleonerror, job->rescheduletimes, commas(static_cast<uint64>(job->rescheduleinterval)).text,
         job->spooldata, job->writepartafterjob);
    line_if(job->spoolsize, "     SpoolSize=%s\n", commas(static_cast<uint64>(job->spoolsize)).text);
    line_if(job->type == JT_BACKUP, "     Accurate=%d\n", job->accurate);
    line_if(job->maximumbandwidth, "     MaximumBandwidth=%lld\n", job->maximumbandwidth);
    line_if(job->type == JT_COPY || job->type == JT_MIGRATE, "     SelectionType=%d\n", job->selectiontype);
    inner(R_CLIENT, job->client);
    inner(R_FILESET, job->fileset);
    inner(R_SCHEDULE, job->schedule);
    if (job->regexwhere) {
        line("  --> RegexWhere=%s\n", job->regexwhere);
    } else {
        line_if(job->where, "  --> Where=%s\n", job->where);
    }
    line_if(job->bootstrap, "  --> Bootstrap=%s\n", job->bootstrap);
    line_if(job->writebootstrap, "  --> WriteBootstrap=%s\n", job->writebootstrap);
    line_if(job->pluginoptions, "  --> PluginOptions=%s\n", job->pluginoptions);
    line_if(job->maxruntime, "  --> MaxRunTime=%u\n", static_cast<uint32_t>(job->maxruntime));
    line_if(job->maxwaittime, "  --> MaxWaitTime=%u\n", static_cast<uint32_t>(job->maxwaittime));
    line_if(job->maxstartdelay, "  --> MaxStartDelay=%u\n", static_cast<uint32_t>(job->maxstartdelay));
    line_if(job->maxrunschedtime, "  --> MaxRunSchedTime=%u\n", static_cast<uint32_t>(job->maxrunschedtime));
    storages(job->storage);
    for (auto* base : items_of<JOB>(job->base)) {
        line("  --> Base %s\n", base->hdr.name);
    }
    for (auto* script : items_of<RUNSCRIPT>(job->runscript)) {
        line(" --> RunScript\n");
        line("  --> Command=%s\n", or_none(script->command));
        line("  --> Target=%s\n", or_none(script->target));
        line("  --> RunOnSuccess=%u\n", script->on_success);
        line("  --> RunOnFailure=%u\n", script->on_failure);
        line("  --> FailJobOnError=%u\n", script->fail_on_error);
        line("  --> RunWhen=%u\n", script->when);
    }
    inner(R_POOL, job->pool);
    inner(R_POOL, job->fullbackuppool);
    inner(R_POOL, job->incrementalbackuppool);
    inner(R_POOL, job->differentialbackuppool);
    if (!in_verify_job) { // two jobs may verify each other
        in_verify_job = true;
        inner(R_JOB, job->verifyjob);
        in_verify_job = false;
    }
    for (auto* text : items_of<const char>(job->run)) {
        line("  --> Run=%s\n", text);
    }
    line_if(job->selectionpattern, "  --> SelectionPattern=%s\n", job->selectionpattern);
    inner(R_MSGS, job->messages);
}

} // namespace

void dump_resource(int32_t type, RES* resource, PRINT_HANDLER* print, void* context) {
    int absolute = type < 0 ? -type : type;
    if (!resource) {
        print(context, "No %s resource defined\n", res_to_str(absolute));
        return;
    }
    if (absolute < r_first || absolute > r_last) {
        print(context, "Unknown resource type %d in dump_resource.\n", absolute);
        return;
    }
    Printer printer(print, context);
    if (type < 0) {
        printer.one(absolute, resource);
    } else {
        printer.chain(absolute, resource);
    }
}

const char* CAT::display(POOLMEM*& buffer) const {
    auto text = [](const char* value) { return value ? value : ""; };
    Mmsg(buffer,
         "catalog=%s\ndb_name=%s\ndb_driver=%s\ndb_user=%s\ndb_password=%s\ndb_address=%s\ndb_port=%i\ndb_socket=%s\n",
         text(hdr.name), text(dbname), text(dbdriver), text(dbuser), "", text(address), dbport, text(dbsocket));
    return buffer;
}
