// Frees the resources of a configuration: what a record owns, never what it refers to.
#include "director/config/conf.h"
#include "lib/core/list.h"
#include "lib/job/runscript.h"
#include "lib/messages/report.h"
#include "lib/net/address.h"
#include "lib/net/tls.h"

namespace {

// Deletes each list in the order given. A list that was not created is null, and delete does
// nothing with a null pointer.
template<class... T>
void delete_lists(T*&... lists) {
    (delete lists, ...);
}

// The TLS settings that Director, Console, Client and Storage have alike.
template<class T>
void free_tls(T* resource) {
    bfree_all(resource->tlscacertificatefile, resource->tlscacertificatedir, resource->tlscertificate,
              resource->tlskey);
    free_tls_context(resource->tls_ctx);
}

void free_fields(DIRECTOR* director) {
    free_addresses(director->diraddresses);
    free_addresses(director->dirsourceaddress);
    bfree_all(director->password, director->queryfile, director->workingdirectory, director->scriptsdirectory,
              director->plugindirectory, director->piddirectory, director->subsysdirectory, director->tlsdhfile,
              director->verid);
    delete_lists(director->tlsallowedcn);
    free_tls(director);
}

void free_fields(CLIENT* client) {
    bfree_all(client->address, client->fdstorageaddress, client->password);
    delete_lists(client->tlsallowedcn, client->old_addresses);
    free_tls(client);
}

void free_fields(STORE* storage) {
    bfree_all(storage->address, storage->fdstorageaddress, storage->password, storage->mediatype);
    // This list holds names. The R_DEVICE records that define_device makes are resources of their
    // own and are freed under their own type.
    delete_lists(storage->device);
    free_tls(storage);
}

void free_fields(CAT* catalog) {
    bfree_all(catalog->address, catalog->dbsocket, catalog->password, catalog->dbuser, catalog->dbname,
              catalog->dbdriver);
}

void free_fields(FILESET* fileset) {
    for (int i = 0; i < fileset->num_includes; i++) {
        // free_incexe releases the block itself, so only the two arrays of pointers are left for
        // bfree_all.
        free_incexe(fileset->include_items[i]);
    }
    for (int i = 0; i < fileset->num_excludes; i++) {
        free_incexe(fileset->exclude_items[i]);
    }
    bfree_all(fileset->include_items, fileset->exclude_items);
}

void free_fields(POOL* pool) {
    bfree_all(pool->pooltype, pool->labelformat, pool->cleaningprefix);
    delete_lists(pool->storage, pool->copypool);
}

void free_fields(CONSOLE* console) {
    bfree_all(console->password, console->tlsdhfile);
    // store_acl uses the item's code as the index into this array. An entry may be null when the
    // configuration has no line for it.
    for (alist*& list : console->ACL_lists) {
        delete list;
    }
    delete_lists(console->tlsallowedcn);
    free_tls(console);
}

void free_fields(JOB* job) {
    bfree_all(job->where, job->regexwhere, job->stripprefix, job->addprefix, job->addsuffix, job->bootstrap,
              job->pluginoptions, job->writebootstrap, job->selectionpattern);
    // add_script makes the list without ownership, so deleting it would leave the scripts behind.
    // They have to go first, while the list can still name them.
    free_runscripts(job->runscript);
    delete_lists(job->runscript, job->run, job->storage, job->base);
}

// The type alone decides the cast, so it must be the one the record was made as. The casts also
// need the RES part to come first in each record.
void free_one(RES* resource, int32_t type) {
    bfree_and_null(resource->name);
    bfree_and_null(resource->desc);
    switch (type) {
    case R_DIRECTOR: free_fields(reinterpret_cast<DIRECTOR*>(resource)); break;
    case R_CLIENT: free_fields(reinterpret_cast<CLIENT*>(resource)); break;
    case R_STORAGE: free_fields(reinterpret_cast<STORE*>(resource)); break;
    case R_CATALOG: free_fields(reinterpret_cast<CAT*>(resource)); break;
    case R_SCHEDULE: free_runs(reinterpret_cast<SCHEDULE*>(resource)->run); break;
    case R_FILESET: free_fields(reinterpret_cast<FILESET*>(resource)); break;
    case R_POOL: free_fields(reinterpret_cast<POOL*>(resource)); break;
    case R_CONSOLE: free_fields(reinterpret_cast<CONSOLE*>(resource)); break;
    case R_JOB:
    case R_JOBDEFS: free_fields(reinterpret_cast<JOB*>(resource)); break;
    // free_msgs_res ends the life of the record, so this case returns before the last line, which
    // would free it a second time.
    case R_MSGS: {
        auto* messages = reinterpret_cast<MSGS*>(resource);
        bfree_all(messages->mail_cmd, messages->operator_cmd);
        free_msgs_res(messages); // the record too
        return;
    }
    // Types without a case, R_DEVICE among them, get only their name, description and record
    // freed.
    default: break;
    }
    bfree(resource);
}

} // namespace

void free_resource(RES* resource, int32_t type) {
    // A null chain is accepted with any type. With an unknown type nothing is freed, since
    // free_one couldn't tell which fields to release.
    if (resource && (type < r_first || type > r_last)) {
        PMSG(-1, "Unknown resource type %d in free_resource.\n", type);
        return;
    }
    while (resource) {
        // The link is read first, because free_one frees the record that holds it. The one type
        // applies to the whole chain.
        RES* next = resource->next;
        free_one(resource, type);
        resource = next;
    }
}
