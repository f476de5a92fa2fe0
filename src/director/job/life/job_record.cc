// The director's part of a job control record: how it begins, and what its release gives back.
#include "director/job/job_record.h"

#include <unistd.h>

#include "director/director.h"
#include "director/job/jobs.h"
#include "director/job/restore_check.h"
#include "lib/job/runscript.h"
#include "lib/messages/report.h"
#include "lib/net/address.h"
#include "lib/net/socket.h"
#include "lib/process/process.h"

// Makes a director's job record and takes it apart again. Both ways of making one register
// dird_free_jcr as the release and pin a configuration, because the record points into its
// resources until the end. The first does so under the jobs lock, so nobody who holds that lock
// sees the record without its configuration. The release begins with the second record in wjcr,
// then come the connections, the catalog and the texts. The state file is written from the
// configuration, so the pin goes last.
DirJcr* new_dir_jcr() {
    lock_jobs();
    auto* jcr = new_jcr<DirJcr>(dird_free_jcr);
    jcr->config = pin_configuration();
    unlock_jobs();
    return jcr;
}

// Pins the configuration of `other`, so resources taken from either record stay valid for both;
// `other` must still hold its own pin.
DirJcr* new_dir_jcr(const DirJcr* other) {
    auto* jcr = new_jcr<DirJcr>(dird_free_jcr);
    jcr->config = pin_configuration(other->config);
    return jcr;
}

void dird_free_jcr_pointers(DirJcr* jcr) {
    DMSG(200, "Close File bsock\n");
    jcr->free_bsock(jcr->file_bsock);
    DMSG(200, "Close Store bsock\n");
    jcr->free_bsock(jcr->store_bsock);
    bfree_and_null(jcr->sd_auth_key);
    bfree_and_null(jcr->where);
    // The name is needed for unlink, so the file goes before the buffer that holds it.
    if (jcr->unlink_bsr && jcr->RestoreBootstrap) unlink(jcr->RestoreBootstrap); // no storage daemon has asked for it
    jcr->unlink_bsr = false;
    free_and_null_pool_memory(jcr->RestoreBootstrap);
    free_restore_check(jcr);
    jcr->cached_attribute = false;
    bfree_and_null(jcr->ar);
    jcr->lock(); // others look which jobs are in use
    free_and_null_pool_memory(jcr->JobIds);
    free_and_null_pool_memory(jcr->source_jobs);
    jcr->unlock();
    free_and_null_pool_memory(jcr->client_uname);
    free_and_null_pool_memory(jcr->attr);
    free_and_null_pool_memory(jcr->fname);
    free_and_null_pool_memory(jcr->media_type);
}

namespace {

void close_catalog(DirJcr* jcr) {
    if (jcr->db_batch) {
        db_close_database(jcr, jcr->db_batch);
        jcr->db_batch = nullptr;
        jcr->batch_started = false;
    }
    if (jcr->db) {
        db_close_database(jcr, jcr->db);
        jcr->db = nullptr;
    }
}

// The summary of the job that has just ended survives a crash.
void save_state(const DirJcr* jcr) {
    static pthread_mutex_t one_writer = PTHREAD_MUTEX_INITIALIZER;
    if (const DIRECTOR* resource = director_of(jcr->config)) {
        MutexGuard guard(one_writer);
        write_state_file(resource->workingdirectory, DAEMON_NAME, get_first_port_host_order(resource->diraddresses));
    }
}

} // namespace

void dird_free_jcr(JCR* record) {
    DirJcr* jcr = dir(record);
    DMSG(200, "Start dird free_jcr\n");
    if (jcr->wjcr) {
        free_jcr(jcr->wjcr);
        jcr->wjcr = nullptr;
    }
    dird_free_jcr_pointers(jcr);
    if (jcr->term_wait_inited) {
        pthread_cond_destroy(&jcr->term_wait);
        pthread_mutex_destroy(&jcr->term_mutex);
        jcr->term_wait_inited = false;
    }
    // Comes before close_catalog and the unpinning, so store_end_later still finds the catalog
    // connection and the configuration in the record.
    if (jcr->end_record_missing) store_end_later(jcr);
    close_catalog(jcr);
    free_and_null_pool_memory(jcr->stime);
    bfree_and_null(jcr->plugin_options);
    free_and_null_pool_memory(jcr->pool_source);
    free_and_null_pool_memory(jcr->next_pool_source);
    free_and_null_pool_memory(jcr->rpool_source);
    free_and_null_pool_memory(jcr->rstore_source);
    free_and_null_pool_memory(jcr->wstore_source);
    free_and_null_pool_memory(jcr->catalog_source);
    free_rwstorage(jcr);
    // Without own_runscripts the list is the one set_jcr_defaults took from the Job resource, and
    // freeing it would break the next job of that resource.
    if (jcr->own_runscripts && jcr->runscripts) {
        free_runscripts(jcr->runscripts);
        delete jcr->runscripts;
    }
    jcr->runscripts = nullptr;
    if (jcr->JobId != 0) save_state(jcr);
    free_plugins(jcr);
    DMSG(200, "End dird free_jcr\n");
    unpin_configuration(jcr->config);
    jcr->config = nullptr;
}
