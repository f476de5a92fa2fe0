// Data between a file daemon and the catalog: plug-in objects that a restore gives back to it, and the attributes of
// the files on a client, from which a verify job builds what later ones compare with.
#include "director/job/client_record.h"
#include "director/job/daemon_links.h"
#include "findlib/streams.h"
#include "lib/core/system.h"
#include "lib/crypto/crypto.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

#include <cstring>
#include <string>
#include <utility>

// --- Attributes of a client's files ---------------------------------------------------------------------------------

namespace {

void store_waiting_file(DirJcr* jcr) {
    if (!jcr->cached_attribute) return;
    jcr->cached_attribute = false;
    if (!db_create_file_attributes_record(jcr, jcr->db, jcr->ar)) {
        Jmsg(jcr, M_FATAL, 0, "Attribute create error. %s", db_strerror(jcr->db));
    }
}

bool take_file(DirJcr* jcr, POOLMEM*& message, const ClientRecord& record) {
    char* attributes = record.attributes();
    if (!attributes) return false;
    store_waiting_file(jcr);
    ATTR_DBR* ar = jcr->ar;
    *ar = {};
    ar->fname = record.rest;
    ar->attr = attributes;
    ar->FileIndex = jcr->FileIndex = static_cast<uint32_t>(record.file_index);
    ar->Stream = static_cast<uint32_t>(record.stream);
    ar->JobId = jcr->JobId;
    jcr->cached_attribute = true;
    std::swap(message, jcr->attr); // the texts stay where they are
    return true;
}

// Stores the file that waits, with its digest.
void take_digest(DirJcr* jcr, const ClientRecord& record, crypto_digest_t type) {
    if (!jcr->cached_attribute) return;
    jcr->ar->Digest = record.word;
    jcr->ar->DigestType = type;
    store_waiting_file(jcr);
    jcr->ar->Digest = nullptr;
}

bool take_record(DirJcr* jcr, BSOCK* fd) {
    int32_t length = fd->msglen;
    ClientRecord record(fd->msg, length);
    bool is_file = record.stream == STREAM_UNIX_ATTRIBUTES || record.stream == STREAM_UNIX_ATTRIBUTES_EX;
    if (record.fields < 3 || (is_file && !take_file(jcr, fd->msg, record))) {
        Jmsg(jcr, M_FATAL, 0, "<filed: bad attributes, expected 3 fields got %d\nmsglen=%d msg=%s\n", record.fields,
             length, fd->msg);
        jcr->setJobStatus(JS_ERROR_TERMINATED);
        return false;
    }
    if (crypto_digest_t type = crypto_digest_stream_type(record.stream); type != CRYPTO_DIGEST_NONE) {
        if (static_cast<uint32_t>(record.file_index) != jcr->FileIndex) {
            Jmsg(jcr, M_ERROR, 0, "%s index %d not same as attributes %d\n", stream_to_ascii(record.stream),
                 record.file_index, jcr->FileIndex);
            return true;
        }
        take_digest(jcr, record, type);
    }
    jcr->JobFiles = jcr->jr.JobFiles = jcr->jr.LastIndex = static_cast<uint32_t>(record.file_index);
    return true;
}

} // namespace

bool get_attributes_and_put_in_catalog(DirJcr* jcr) {
    BSOCK* fd = jcr->file_bsock;
    jcr->jr.FirstIndex = 1;
    jcr->FileIndex = 0;
    db_start_transaction(jcr, jcr->db);
    int32_t result;
    while ((result = bget_dirmsg(fd)) > 0) {
        if (jcr->is_job_canceled() || !take_record(jcr, fd)) {
            jcr->cached_attribute = false;
            return false;
        }
    }
    if (result != -1 || fd->msglen != BNET_EOD) { // there would have been more files
        jcr->cached_attribute = false;
        Jmsg(jcr, M_FATAL, 0, "<filed: Network error getting attributes. ERR=%s\n", fd->bstrerror());
        return false;
    }
    store_waiting_file(jcr);
    jcr->setJobStatus(JS_TERMINATED);
    return true;
}
