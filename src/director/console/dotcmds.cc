// Dot commands: short answers for programs, in forms that don't change. They ask nothing. The table that finds them is
// in commands.cc.
#include "config/res.h"
#include "director/console/commands.h"
#include "director/console/reports/catalog_view.h"
#include "director/job/jobs.h"
#include "lib/core/system.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

#include <atomic>
#include <cstdio>
#include <cstring>
#include <memory>
#include <strings.h>

// --- Words ----------------------------------------------------------------------------------------------------------

static int send_words(UAContext* ua, std::initializer_list<const char*> words) {
    for (const char* word : words) ua->send_msg("%s\n", word);
    // The fixed 1 lets a command end with a plain return of send_words.
    return 1;
}

int typescmd(UAContext* ua, const char*) {
    return send_words(ua, {"Backup", "Restore", "Admin", "Verify", "Migrate", "Copy"});
}

int volstatuscmd(UAContext* ua, const char*) {
    return send_words(ua, {"Append", "Full", "Used", "Recycle", "Purged", "Cleaning", "Error"});
}

int aopcmd(UAContext* ua, const char*) {
    return send_words(ua, {"None", "Truncate"});
}

// Commands for tests of the daemon, which this one doesn't have.
int admin_cmds(UAContext* ua, const char*) {
    // Argument 0 is the command word itself, so the answer names what was typed.
    ua->error_msg("Unknown command: %s\n", ua->argk[0]);
    return 1;
}

int levelscmd(UAContext* ua, const char*) {
    // Stays null when no job type is given, and then the levels of all types are listed. With one
    // argument it points into the jobtypes table, and only levels with the same job_type pass.
    const s_jt* type = nullptr;
    if (ua->argc == 2) {
        // The table ends with an entry that has no name. Stopping there means that the word is no
        // job type.
        for (type = jobtypes; type->type_name && strcasecmp(type->type_name, ua->argk[1]) != 0;) type++;
    }
    // More than one argument or an unknown type gives an empty answer, without an error message.
    if (ua->argc > 2 || (type && !type->type_name)) return 1;
    for (const s_jl* level = joblevels; level->level_name; level++) {
        // A name that begins with a blank marks a level that is not offered as a choice.
        if (*level->level_name == ' ' || (type && type->job_type != level->job_type)) continue;
        ua->send_msg("%s\n", level->level_name);
    }
    return 1;
}

// --- Names of resources ---------------------------------------------------------------------------------------------

namespace {

// For resource types without an access list: send_names then skips the check and names them all.
constexpr int NO_ACL = -1;

// `filter` may be null.
int send_names(UAContext* ua, int type, int acl, bool (*filter)(const RES* resource, const char* value) = nullptr,
               const char* value = nullptr) {
    // Declared before the resource lock and therefore destroyed after it: what this object does at
    // its end happens with the resources already unlocked. Swapping the two lines would change
    // that.
    HeldOutput held(ua);
    ResLockGuard guard;
    // The walk begins with null and is over when GetNextRes returns null. The pointer of the last
    // round is needed to find the next one, so it must not be changed in the loop.
    for (RES* resource = nullptr; (resource = GetNextRes(type, resource));) {
        if (filter && !filter(resource, value)) continue;
        if (acl == NO_ACL || acl_access_ok(ua, acl, resource->name)) ua->send_msg("%s\n", resource->name);
    }
    return 1;
}

} // namespace

int jobscmd(UAContext* ua, const char*) {
    int i = find_arg_with_value(ua, "type");
    if (i < 0) return send_names(ua, R_JOB, JOB_ACL);
    // Without captures the lambda converts to the plain function pointer that send_names takes.
    // That is why the wanted type travels beside it as `value`.
    auto is_type = [](const RES* job, const char* type) {
        // Only the first character counts, and its case matters: type=B and type=Backup ask for
        // the same jobs, type=b does not.
        return reinterpret_cast<const JOB*>(job)->type == static_cast<unsigned char>(*type);
    };
    return send_names(ua, R_JOB, JOB_ACL, is_type, ua->argv[i]);
}

int clientscmd(UAContext* ua, const char*) {
    return send_names(ua, R_CLIENT, CLIENT_ACL);
}
int storagecmd(UAContext* ua, const char*) {
    return send_names(ua, R_STORAGE, STORAGE_ACL);
}
int poolscmd(UAContext* ua, const char*) {
    return send_names(ua, R_POOL, POOL_ACL);
}
int filesetscmd(UAContext* ua, const char*) {
    return send_names(ua, R_FILESET, FILESET_ACL);
}
int schedulescmd(UAContext* ua, const char*) {
    return send_names(ua, R_SCHEDULE, SCHEDULE_ACL);
}
int catalogscmd(UAContext* ua, const char*) {
    return send_names(ua, R_CATALOG, CATALOG_ACL);
}
int msgscmd(UAContext* ua, const char*) {
    return send_names(ua, R_MSGS, NO_ACL);
}

// --- Values of the catalog ------------------------------------------------------------------------------------------

namespace {

int send_values(UAContext* ua, B_DB* db, const char* query, const char* failure) {
    alist values(100, true);
    if (!db_sql_query(db, query, db_string_list_handler, &values)) {
        // `failure` has to hold exactly one %s, for the error text of the catalog. It arrives as a
        // variable, hence runtime_format.
        ua->error_msg(runtime_format(failure), db_strerror(db));
        return 1;
    }
    // The list is sent after the query has succeeded as a whole, so a failed one gives the error
    // message and no partial list. sql_cmd works the other way and sends row by row.
    for (const char* value : items_of<char>(values)) ua->send_msg("%s\n", value);
    return 1;
}

} // namespace

int locationscmd(UAContext* ua, const char*) {
    if (!open_client_db(ua)) return 1;
    return send_values(ua, ua->db, "SELECT DISTINCT Location FROM Location ORDER BY Location",
                       "List Location failed: ERR=%s\n");
}

int mediatypescmd(UAContext* ua, const char*) {
    if (!open_client_db(ua)) return 1;
    return send_values(ua, ua->db, "SELECT DISTINCT MediaType FROM MediaType ORDER BY MediaType",
                       "List MediaType failed: ERR=%s\n");
}

int mediacmd(UAContext* ua, const char*) {
    if (!open_client_db(ua)) return 1;
    // The connection used below comes from this object, which therefore has to live until
    // send_values has returned.
    CatalogView view(ua);
    if (!view.db()) return 1;
    return send_values(ua, view.db(), "SELECT DISTINCT Media.VolumeName FROM Media ORDER BY VolumeName",
                       "List Media failed: ERR=%s\n");
}

// Rows go out as they come: the session's own connection is held up by its console alone.
int sql_cmd(UAContext* ua, const char* cmd) {
    if (!open_new_client_db(ua)) return 1;
    int i = find_arg_with_value(ua, "query");
    if (i < 0) {
        ua->error_msg("query keyword not found.\n");
        return 1;
    }
    auto send_row = [](void* context, int num_fields, char** row) {
        // A row whose first column is null is left out altogether, whatever its other columns
        // hold.
        if (!row[0]) return 0;
        std::string line;
        // A null in a later column becomes *None*, and a tab follows each column, the last one
        // too. A row of 7 and null goes out as 7, tab, *None*, tab.
        for (int column = 0; column < num_fields; column++) {
            line += row[column] ? row[column] : "*None*";
            line += '\t';
        }
        prtit(context, line.c_str());
        return 0;
    };
    if (!db_sql_query(ua->db, ua->argv[i], send_row, ua)) {
        ua->error_msg("Query failed: %s. ERR=%s\n", cmd, db_strerror(ua->db));
    }
    return 1;
}

int backupscmd(UAContext* ua, const char*) {
    if (!open_client_db(ua)) return 1;
    // The arguments are taken by position and compared with regard to case: client=a fileset=b
    // fits, while fileset=b client=a gets an empty answer. With the command word as argument 0
    // this makes three.
    if (ua->argc != 3 || strcmp(ua->argk[1], "client") != 0 || strcmp(ua->argk[2], "fileset") != 0) return 1;
    const char* client = ua->argv[1];
    const char* fileset = ua->argv[2];
    if (!client || !fileset) return 1;
    // Both names need access, and this is settled before the query is built. The message is the
    // same for either, so it doesn't tell which of the two was refused.
    if (!acl_access_ok(ua, CLIENT_ACL, client) || !acl_access_ok(ua, FILESET_ACL, fileset)) {
        ua->error_msg("Access to specified Client or FileSet not allowed.\n");
        return 1;
    }
    // As in send_names, this comes before the lock so that it is destroyed after the lock is gone.
    HeldOutput held(ua);
    CatalogLock lock(ua->db);
    // Both names come from the command line and end up inside the text of the query, so they are
    // escaped before Mmsg puts them in.
    EscapedText client_name(ua->jcr, ua->db, client), fileset_name(ua->jcr, ua->db, fileset);
    POOL_MEM query(PM_MESSAGE);
    Mmsg(query, client_backups, client_name.c_str(), fileset_name.c_str());
    auto send_row = [](void* context, int, char** row) {
        // Takes row[0] to row[7] without a look at the number of columns, so client_backups has to
        // select at least eight. Change the query and this format together.
        static_cast<UAContext*>(context)->send_msg("| %s | %s | %s | %s | %s | %s | %s | %s |\n", row[0], row[1],
                                                   row[2], row[3], row[4], row[5], row[6], row[7]);
        return 0;
    };
    if (!db_sql_query(ua->db, query.c_str(), send_row, ua)) {
        ua->error_msg("Query failed: %s. ERR=%s\n", query.c_str(), db_strerror(ua->db));
    }
    return 1;
}

// --- The session ----------------------------------------------------------------------------------------------------

int api_cmd(UAContext* ua, const char*) {
    if (ua->argc < 2) {
        // The bare command turns on level 1 and leaves api_opts as they were.
        ua->api = 1;
        return 1;
    }
    // The level is the keyword itself and not a value: in ".api 2" it is argk[1], the text "2".
    ua->api = static_cast<int>(str_to_int64(ua->argk[1]));
    int i = find_arg_with_value(ua, "api_opts");
    // Without the argument the options are emptied, so those of an earlier call don't carry over
    // to the new level.
    bstrncpy(ua->api_opts, i > 0 ? ua->argv[i] : "");
    return 1;
}

int dot_help_cmd(UAContext* ua, const char* cmd) {
    return qhelp_cmd(ua, cmd);
}

int dot_quit_cmd(UAContext* ua, const char* cmd) {
    return quit_cmd(ua, cmd);
}

int getmsgscmd(UAContext* ua, const char* cmd) {
    // A program can poll with this command: as long as nothing is pending it gets an empty answer
    // and do_messages isn't called.
    if (console_msg_pending) do_messages(ua, cmd);
    return 1;
}

// --- .putfile -------------------------------------------------------------------------------------------------------

namespace {

bool is_legal_key(const char* key) {
    // The key goes into the making of a file name, so it is kept short and to letters and digits,
    // which leaves out dots and slashes.
    constexpr size_t LONGEST_KEY = 16;
    size_t length = strlen(key);
    // strspn counts the leading characters that belong to the set, and this equals the length only
    // if all of them do. For "a/b" it gives 1 against a length of 3, so the key is refused.
    return length <= LONGEST_KEY &&
           strspn(key, "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789") == length;
}

// Takes the whole upload, whatever happens, so that the next message is a command again.
bool receive_file(UAContext* ua, FILE* file) {
    // Holds the errno of the first failure. Once it is set, further messages are still received
    // but no longer written, and it is this first cause that gets reported.
    int error = 0;
    while (ua->sock->recv() > 0) {
        size_t length = static_cast<size_t>(ua->sock->msglen);
        if (!error && fwrite(ua->sock->msg, 1, length, file) != length) error = errno;
    }
    // fwrite may have put the last bytes only into the buffer of the stream. Flushing here brings
    // a full disk to light while the answer can still be ERROR.
    if (!error && fflush(file) != 0) error = errno;
    if (!error) return true;
    berrno be;
    ua->error_msg("Unable to write to the destination file. ERR=%s\n", be.bstrerror(error));
    return false;
}

} // namespace

int putfile_cmd(UAContext* ua, const char*) {
    int i = find_arg_with_value(ua, "key");
    const char* key = i > 0 ? ua->argv[i] : "putfile";
    if (!ua->sock) return 0;
    if (!is_legal_key(key)) {
        ua->error_msg("Invalid key name for putfile command");
        ua->send_msg("ERROR\n");
        return 1;
    }
    POOL_MEM name(PM_FNAME);
    POOLMEM*& buffer = *name.addr();
    make_unique_filename(buffer, ua->sock->m_fd, key); // no other session has this number
    // The "w" empties a file that already has this name. The "e", an extension of glibc, closes
    // the descriptor on exec, so that programs started by the daemon don't inherit it. With fclose
    // as the deleter the file is closed on each way out.
    std::unique_ptr<FILE, int (*)(FILE*)> file(fopen(name.c_str(), "we"), fclose);
    if (!file) {
        berrno be;
        ua->error_msg("Unable to open destination file. ERR=%s\n", be.bstrerror());
        ua->send_msg("ERROR\n");
        return 1;
    }
    // receive_file runs before the line is sent, so its error message, if there is one, comes
    // ahead of the closing ERROR.
    ua->send_msg("%s\n", receive_file(ua, file.get()) ? "OK" : "ERROR");
    return 1;
}

// --- .defaults ------------------------------------------------------------------------------------------------------

namespace {

// A 64-bit number as text for a %s. Used as a temporary it lives until the send_msg call around it
// is over, so `text` may be passed on there but not kept. Each object has its own buffer, so
// several can serve in one call.
struct Decimal {
    explicit Decimal(int64 value) { edit_int64(value, text); }
    char text[EDIT_BUFFER_SIZE];
};

const char* name_or_none(const RES* resource) {
    // A missing resource is spelled out as *None*, whereas a missing text goes out as an empty
    // value through text_or_empty. Programs can tell the two apart.
    return resource ? resource->name : "*None*";
}

const char* text_or_empty(const char* text) {
    // A null pointer for %s is undefined in C, so optional texts pass through here.
    return text ? text : "";
}

void send_defaults(UAContext* ua, JOB* job) {
    USTORE store;
    // The job must have a pool, messages and a fileset, since these are followed below without a
    // test. Client and storage may be missing.
    get_job_storage(&store, job, nullptr);
    ua->send_msg("job=%s", job->hdr.name);
    ua->send_msg("pool=%s", job->pool->hdr.name);
    ua->send_msg("messages=%s", job->messages->hdr.name);
    ua->send_msg("client=%s", name_or_none(reinterpret_cast<RES*>(job->client)));
    ua->send_msg("storage=%s", name_or_none(reinterpret_cast<RES*>(store.store)));
    ua->send_msg("where=%s", text_or_empty(job->where));
    // A level of 0 stands for none set in the job, and the default of the job type is shown in its
    // place.
    ua->send_msg("level=%s", level_to_str(job->level != 0 ? job->level : default_level(job->type)));
    ua->send_msg("type=%s", job_type_to_str(job->type));
    ua->send_msg("fileset=%s", job->fileset->hdr.name);
    ua->send_msg("enabled=%d", job->enabled.get());
    // The catalog is that of the client, so a job without a client shows *None* here as well.
    ua->send_msg("catalog=%s", name_or_none(reinterpret_cast<RES*>(job->client ? job->client->catalog : nullptr)));
}

void send_defaults(UAContext* ua, CLIENT* client) {
    ua->send_msg("client=%s", client->hdr.name);
    ua->send_msg("address=%s", client->address);
    ua->send_msg("fdport=%d", client->fdport);
    ua->send_msg("file_retention=%s", Decimal(client->fileretention).text);
    ua->send_msg("job_retention=%s", Decimal(client->jobretention).text);
    ua->send_msg("autoprune=%d", client->autoprune);
    ua->send_msg("catalog=%s", client->catalog->hdr.name);
}

void send_defaults(UAContext* ua, STORE* store) {
    ua->send_msg("storage=%s", store->hdr.name);
    ua->send_msg("address=%s", store->address);
    ua->send_msg("enabled=%d", store->enabled);
    ua->send_msg("media_type=%s", store->mediatype);
    ua->send_msg("sdport=%d", store->sdport);
    // The first device opens the field and later ones are added after a comma: devices A and B go
    // out as "device=A" and ",B". With an empty list the field isn't sent at all.
    const char* format = "device=%s";
    for (const char* device : items_of<char>(store->device)) {
        ua->send_msg(runtime_format(format), device);
        format = ",%s";
    }
}

void send_defaults(UAContext* ua, POOL* pool) {
    ua->send_msg("pool=%s", pool->hdr.name);
    ua->send_msg("pool_type=%s", text_or_empty(pool->pooltype));
    ua->send_msg("label_format=%s", text_or_empty(pool->labelformat));
    ua->send_msg("use_volume_once=%d", pool->usevolumeonce);
    ua->send_msg("purge_oldest_volume=%d", pool->purgeoldestvolume);
    ua->send_msg("recycle_oldest_volume=%d", pool->recycleoldestvolume);
    ua->send_msg("recycle_current_volume=%d", pool->recyclecurrentvolume);
    ua->send_msg("max_volumes=%d", pool->maximumvolumes);
    ua->send_msg("vol_retention=%s", Decimal(pool->volumeretention).text);
    ua->send_msg("vol_use_duration=%s", Decimal(pool->volumeuseduration).text);
    ua->send_msg("max_vol_jobs=%d", pool->maximumvolumejobs);
    ua->send_msg("max_vol_files=%d", pool->maximumvolumefiles);
    ua->send_msg("max_vol_bytes=%s", Decimal(pool->maximumvolumebytes).text);
    ua->send_msg("auto_prune=%d", pool->autoprune);
    ua->send_msg("recycle=%d", pool->recycle);
    ua->send_msg("file_retention=%s", Decimal(pool->fileretention).text);
    ua->send_msg("job_retention=%s", Decimal(pool->jobretention).text);
}

// T and `type` must belong together: GetResWithName finds the resource by the number alone, and
// the cast isn't checked. T also chooses which send_defaults is called.
template<class T>
void send_defaults_of(UAContext* ua, int type, int acl) {
    // A refused name and an unknown one give the same empty answer.
    if (!acl_access_ok(ua, acl, ua->argv[1])) return;
    if (auto* resource = reinterpret_cast<T*>(GetResWithName(type, ua->argv[1]))) send_defaults(ua, resource);
}

} // namespace

int defaultscmd(UAContext* ua, const char*) {
    // The value is null when the keyword stands alone, as in ".defaults job", and there is no name
    // to look up.
    if (ua->argc != 2 || !ua->argv[1]) return 1;
    const char* kind = ua->argk[1];
    // At most one of the four kinds matches. Another word, or one in other case, gives an empty
    // answer.
    if (strcmp(kind, "job") == 0) send_defaults_of<JOB>(ua, R_JOB, JOB_ACL);
    if (strcmp(kind, "client") == 0) send_defaults_of<CLIENT>(ua, R_CLIENT, CLIENT_ACL);
    if (strcmp(kind, "storage") == 0) send_defaults_of<STORE>(ua, R_STORAGE, STORAGE_ACL);
    if (strcmp(kind, "pool") == 0) send_defaults_of<POOL>(ua, R_POOL, POOL_ACL);
    return 1;
}
