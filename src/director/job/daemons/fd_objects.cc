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
#include "lib/text/shown_name.h"

#include <cstring>
#include <string>
#include <utility>

// --- Restore objects ------------------------------------------------------------------------------------------------

namespace {

// Moves data between a client and the catalog in both directions. For a restore,
// send_restore_objects runs queries whose rows send_object passes straight on to the client, while
// ObjectSender carries the count, the flag for an old client and the buffer from row to row. For a
// verify job, get_attributes_and_put_in_catalog reads records and keeps one file waiting in
// jcr->ar, marked by cached_attribute, until its digest, the next file or the end of the data gets
// it stored. The texts of that file lie in jcr->attr, so it must be stored before that buffer is
// exchanged.
struct ObjectSender {
    DirJcr* jcr;
    int sent = 0;
    bool too_old = false;
    POOL_MEM object{PM_MESSAGE};
};

// The columns of get_restore_objects.
enum Column { JobId, Length, FullLength, Index, Type, Compression, FileIndex, Name, Object, PluginName, COLUMNS };

int send_object(void* context, int num_fields, char** row) {
    auto* sender = static_cast<ObjectSender*>(context);
    DirJcr* jcr = sender->jcr;
    BSOCK* fd = jcr->file_bsock;
    // COLUMNS is 10, as the enumerators before it run from 0 to 9. The count is checked before a
    // row is indexed, and the enum must follow the order of the query's columns.
    if (num_fields != COLUMNS || jcr->is_job_canceled()) return 1;
    if (jcr->FDVersion <= 2) {
        Qmsg(jcr, M_WARNING, 0, "Client \"%s\" may not be used to restore this job. Please upgrade your client.\n",
             jcr->client->hdr.name);
        // Makes send_restore_objects leave out its second query, which would only bring the same
        // warning again.
        sender->too_old = true;
        return 1;
    }
    if (jcr->FDVersion > 4) {
        std::string plugin = row[PluginName] ? row[PluginName] : "";
        // Blanks are replaced in place so that the name stays one word of the line; hence the
        // copy, which leaves the database's row untouched.
        bash_spaces(plugin.data());
        fd->fsend("restoreobject JobId=%s %s,%s,%s,%s,%s,%s,%s\n", row[JobId], row[Length], row[FullLength], row[Index],
                  row[Type], row[Compression], row[FileIndex], plugin.c_str());
    } else {
        fd->fsend("restoreobject JobId=%s %s,%s,%s,%s,%s,%s\n", row[JobId], row[Length], row[FullLength], row[Index],
                  row[Type], row[Compression], row[FileIndex]);
    }
    fd->send_data(row[Name], static_cast<int32_t>(strlen(row[Name])));
    int32_t length = 0;
    // The catalog holds the object escaped. What is sent has the length that the unescaping
    // reports, not the one in the row.
    db_unescape_object(jcr, jcr->db_batch, row[Object], static_cast<int32_t>(str_to_uint64(row[Length])),
                       sender->object.addr(), &length);
    if (!fd->send_data(sender->object.c_str(), length)) return 1;
    sender->sent++;
    return 0;
}

bool send_objects_of(ObjectSender& sender, const char* job_ids, int type) {
    POOL_MEM query(PM_MESSAGE);
    Mmsg(query, get_restore_objects, job_ids, type);
    if (db_sql_query(sender.jcr->db_batch, query.c_str(), send_object, &sender)) return true;
    Jmsg(sender.jcr, M_FATAL, 0, "%s", db_strerror(sender.jcr->db_batch));
    return false;
}

} // namespace

bool send_restore_objects(DirJcr* jcr) {
    // The list goes into the text of the query as it is, so only a list of numbers may pass.
    // Without one there is nothing to send, which is no failure.
    if (!jcr->JobIds || !is_a_number_list(jcr->JobIds)) return true;
    // On a connection of the job's own: a client that stops reading must not keep the catalog from others.
    if (!jcr->db_batch && !db_open_batch_connexion(jcr, jcr->db)) return false;
    ObjectSender sender{jcr};
    char own_id[EDIT_BUFFER_SIZE];
    if (!send_objects_of(sender, jcr->JobIds, FT_RESTORE_FIRST) ||
        (!sender.too_old && !send_objects_of(sender, edit_uint64(jcr->JobId, own_id), STREAM_RESTORE_OBJECT))) {
        return false;
    }
    // A client that got no object isn't sent the end line either, so no answer may be waited for.
    // This is also the way out for a client that is too old.
    if (sender.sent == 0) return true;
    jcr->file_bsock->fsend("restoreobject end\n");
    if (response(jcr, jcr->file_bsock, "2000 OK ObjectRestored\n", "RestoreObject", true)) return true;
    Jmsg(jcr, M_FATAL, 0, "RestoreObject failed.\n");
    return false;
}

// --- Attributes of a client's files ---------------------------------------------------------------------------------

namespace {

void store_waiting_file(DirJcr* jcr) {
    if (!jcr->cached_attribute) return;
    // Cleared before the catalog is called, so that a file that fails isn't tried a second time.
    jcr->cached_attribute = false;
    if (!db_create_file_attributes_record(jcr, jcr->db, jcr->ar)) {
        Jmsg(jcr, M_FATAL, 0, "Attribute create error. %s", db_strerror(jcr->db));
    }
}

bool take_file(DirJcr* jcr, POOLMEM*& message, const ClientRecord& record) {
    char* attributes = record.attributes();
    if (!attributes) return false;
    // Must come before jcr->ar is reset and the buffers are swapped, because the file before still
    // has its texts in jcr->attr.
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
    // The digest belongs to a record that ends with take_record, so the pointer must not outlive
    // this call.
    jcr->ar->Digest = nullptr;
}

bool take_record(DirJcr* jcr, BSOCK* fd) {
    int32_t length = fd->msglen;
    ClientRecord record(fd->msg, length);
    bool is_file = record.stream == STREAM_UNIX_ATTRIBUTES || record.stream == STREAM_UNIX_ATTRIBUTES_EX;
    // take_file fails before it swaps the buffers, so fd->msg below still holds the bad record.
    if (record.fields < 3 || (is_file && !take_file(jcr, fd->msg, record))) {
        Jmsg(jcr, M_FATAL, 0, "<filed: bad attributes, expected 3 fields got %d\nmsglen=%d msg=%s\n", record.fields,
             length, shown_name(fd->msg));
        jcr->setJobStatus(JS_ERROR_TERMINATED);
        return false;
    }
    if (crypto_digest_t type = crypto_digest_stream_type(record.stream); type != CRYPTO_DIGEST_NONE) {
        // If a digest for file 8 comes while jcr->FileIndex is 7, it is reported and skipped. File
        // 7 goes on waiting and is stored without a digest when the next file or the end comes.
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
    // An empty message ends the loop as well, and then counts as an error: the only regular end is
    // -1 together with BNET_EOD.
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
    // The last file has no successor that would get it stored.
    store_waiting_file(jcr);
    jcr->setJobStatus(JS_TERMINATED);
    return true;
}
