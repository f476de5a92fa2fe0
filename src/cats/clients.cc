// The rows of clients, file sets and counters.
#include "cats/clients.h"

#include <ctime>

#include "cats/helpers.h"
#include "cats/rows.h"
#include "cats/sqltexts.h"
#include "lib/messages/report.h"

namespace {

// Sends the failure of an INSERT to the job.
bool insert_failed(JCR* jcr, B_DB* db, const char* what, const char* insert, const char* error) {
    // Both the text in the handle and the message to the job come from here. The result is always
    // false, so a caller can return this call directly as its own failure.
    Mmsg(db->errmsg, "Create DB %s record %s failed. ERR=%s\n", what, insert, error);
    db_report(jcr, M_ERROR, db);
    return false;
}

} // namespace

// --- Clients

bool db_create_client_record(JCR* jcr, B_DB* db, CLIENT_DBR* cr) {
    // Held from the lookup to the INSERT, so that others who take this lock can't add the same
    // name in between.
    CatalogLock lock(db);
    EscapedText name(jcr, db, cr->Name), uname(jcr, db, cr->Uname);
    // Used twice: for the first lookup, and handed to insert_row below. It replaces cr->Uname by
    // the stored one, but `uname` was escaped before that, so the INSERT still has the caller's
    // value.
    auto find = [&] {
        Mmsg(db->cmd, "SELECT ClientId,Uname FROM Client WHERE Name='%s'", name.c_str());
        SQL_ROW row = query_row(jcr, db, "Client");
        ResultGuard result(db);
        if (row) read_row(row, cr->ClientId, cr->Uname);
        return row != nullptr;
    };
    // An id left over from the caller must not look like a result when nothing is found.
    cr->ClientId = 0;
    if (find()) return true;

    // The statement needs a buffer of its own: `find` writes its SELECT to db->cmd, and the
    // failure message below still has to show the INSERT.
    POOL_MEM insert(PM_MESSAGE);
    std::string error;
    Mmsg(insert, "INSERT INTO Client (Name,Uname,AutoPrune,FileRetention,JobRetention) VALUES ('%s','%s',%d,%llu,%llu)",
         name.c_str(), uname.c_str(), cr->AutoPrune, cr->FileRetention, cr->JobRetention);
    if (insert_row(db, insert.c_str(), "Client", cr->ClientId, find, error) != Insert::failed) return true;
    return insert_failed(jcr, db, "Client", insert.c_str(), error.c_str());
}

// The row is found by Name, and cr->ClientId is neither used nor filled in. The lock is taken
// again inside db_create_client_record, so it has to allow nesting.
bool db_update_client_record(JCR* jcr, B_DB* db, CLIENT_DBR* cr) {
    CatalogLock lock(db);
    // The lookup writes the catalog's Uname into the record it is given. With "old" in the catalog
    // and "new" in `cr`, only the copy gets "old", and the UPDATE writes "new".
    CLIENT_DBR stored = *cr;
    if (!db_create_client_record(jcr, db, &stored)) return false;
    EscapedText name(jcr, db, cr->Name), uname(jcr, db, cr->Uname);
    Mmsg(db->cmd, "UPDATE Client SET AutoPrune=%d,FileRetention=%llu,JobRetention=%llu,Uname='%s' WHERE Name='%s'",
         cr->AutoPrune, cr->FileRetention, cr->JobRetention, uname.c_str(), name.c_str());
    return UPDATE_DB(jcr, db, db->cmd);
}

bool db_get_client_record(JCR* jcr, B_DB* db, CLIENT_DBR* cr) {
    CatalogLock lock(db);
    constexpr char select[] = "SELECT ClientId,Name,Uname,AutoPrune,FileRetention,JobRetention FROM Client WHERE";
    // An id takes precedence: Name is then ignored as a key and overwritten with the one in the
    // row.
    if (cr->ClientId != 0) {
        Mmsg(db->cmd, "%s Client.ClientId=%u", select, cr->ClientId);
    } else {
        EscapedText name(jcr, db, cr->Name);
        Mmsg(db->cmd, "%s Client.Name='%s'", select, name.c_str());
    }
    SQL_ROW row = query_row(jcr, db, "Client", true);
    ResultGuard result(db);
    if (row) {
        read_row(row, cr->ClientId, cr->Name, cr->Uname, cr->AutoPrune, cr->FileRetention, cr->JobRetention);
    } else if (sql_num_rows(db) < 2) {
        // With two or more rows, the message that is already in the handle stays.
        Mmsg(db->errmsg, "Client record not found in Catalog.\n");
    }
    return row != nullptr;
}

bool db_get_client_ids(JCR* jcr, B_DB* db, int* num_ids, uint32_t** ids) {
    CatalogLock lock(db);
    Mmsg(db->cmd, "SELECT ClientId FROM Client ORDER BY Name");
    return query_ids(jcr, db, "Client", num_ids, ids);
}

// --- File sets

bool db_create_fileset_record(JCR* jcr, B_DB* db, FILESET_DBR* fsr) {
    CatalogLock lock(db);
    EscapedText name(jcr, db, fsr->FileSet), digest(jcr, db, fsr->MD5);
    // The key is the name together with the digest, so a changed definition gets a row of its own
    // under the same name. db_get_fileset_record picks the newest among these.
    auto find = [&] {
        Mmsg(db->cmd, "SELECT FileSetId,CreateTime FROM FileSet WHERE FileSet='%s' AND MD5='%s'", name.c_str(),
             digest.c_str());
        SQL_ROW row = query_row(jcr, db, "FileSet");
        ResultGuard result(db);
        if (row) read_row(row, fsr->FileSetId, fsr->cCreateTime);
        return row != nullptr;
    };
    // Stays false when the row exists already; only an INSERT done by this call sets it to true.
    fsr->created = false;
    fsr->FileSetId = 0;
    if (find()) return true;

    // A record that was read has the time only as its text.
    if (fsr->CreateTime == 0) fsr->CreateTime = *fsr->cCreateTime ? str_to_utime(fsr->cCreateTime) : time(nullptr);
    // A CreateTime that was given wins over the text. The text is written anew from the number, so
    // both agree and the row gets the same time. With 0 and an empty text, that is the current
    // time.
    bstrutime(fsr->cCreateTime, sizeof(fsr->cCreateTime), fsr->CreateTime);
    POOL_MEM insert(PM_MESSAGE);
    std::string error;
    Mmsg(insert, "INSERT INTO FileSet (FileSet,MD5,CreateTime) VALUES ('%s','%s','%s')", name.c_str(), digest.c_str(),
         fsr->cCreateTime);
    Insert made = insert_row(db, insert.c_str(), "FileSet", fsr->FileSetId, find, error);
    fsr->created = made == Insert::done;
    // insert_failed runs only after a failure, and its false becomes the result.
    return made != Insert::failed || insert_failed(jcr, db, "FileSet", insert.c_str(), error.c_str());
}

int db_get_fileset_record(JCR* jcr, B_DB* db, FILESET_DBR* fsr) {
    CatalogLock lock(db);
    constexpr char select[] = "SELECT FileSetId,FileSet,MD5,CreateTime FROM FileSet WHERE";
    if (fsr->FileSetId != 0) {
        Mmsg(db->cmd, "%s FileSetId=%u", select, fsr->FileSetId);
    } else {
        // Two versions of one second: the later row is the newer one.
        EscapedText name(jcr, db, fsr->FileSet);
        Mmsg(db->cmd, "%s FileSet='%s' ORDER BY CreateTime DESC, FileSetId DESC LIMIT 1", select, name.c_str());
    }
    if (!QUERY_DB(jcr, db, db->cmd)) {
        Mmsg(db->errmsg, "FileSet record not found in Catalog.\n");
        return 0;
    }
    ResultGuard result(db);
    SQL_ROW row = sql_fetch_row(db);
    if (!row) {
        Mmsg(db->errmsg, "FileSet record \"%s\" not found.\n", fsr->FileSet);
        return 0;
    }
    // Only the text of the creation time is filled in; fsr->CreateTime keeps what the caller had
    // there. db_create_fileset_record derives the number from the text when it is 0.
    read_row(row, fsr->FileSetId, fsr->FileSet, fsr->MD5, fsr->cCreateTime);
    return static_cast<int>(fsr->FileSetId);
}

// --- Counters

bool db_get_counter_record(JCR* jcr, B_DB* db, COUNTER_DBR* cr) {
    CatalogLock lock(db);
    EscapedText name(jcr, db, cr->Counter);
    // The statement depends on the type of the database, so its format is only known at run time.
    // Each text in the table has to take the same arguments in the same order.
    Mmsg(db->cmd, runtime_format(select_counter_values[db_get_type_index(db)]), name.c_str());
    SQL_ROW row = query_row(jcr, db, "Counter");
    ResultGuard result(db);
    if (row) {
        read_row(row, cr->MinValue, cr->MaxValue, cr->CurrentValue, cr->WrapCounter);
    } else if (*db->errmsg) {
        Mmsg(db->errmsg, "Counter record: %s not found in Catalog.\n", cr->Counter);
    }
    return row != nullptr;
}

bool db_create_counter_record(JCR* jcr, B_DB* db, COUNTER_DBR* cr) {
    CatalogLock lock(db);
    // Looked up in a record of its own, so that the values in `cr` are still there for the INSERT
    // when the counter doesn't exist. When it does, the stored values replace all of `cr`.
    COUNTER_DBR stored;
    bstrncpy(stored.Counter, cr->Counter);
    if (db_get_counter_record(jcr, db, &stored)) {
        *cr = stored;
        return true;
    }
    EscapedText name(jcr, db, cr->Counter), wrap(jcr, db, cr->WrapCounter);
    Mmsg(db->cmd, runtime_format(insert_counter_values[db_get_type_index(db)]), name.c_str(), cr->MinValue,
         cr->MaxValue, cr->CurrentValue, wrap.c_str());
    // No lookup runs after the INSERT was built, so db->cmd still holds it for the message.
    return INSERT_DB(jcr, db, db->cmd) || insert_failed(jcr, db, "Counters", db->cmd, sql_strerror(db));
}

bool db_update_counter_record(JCR* jcr, B_DB* db, COUNTER_DBR* cr) {
    CatalogLock lock(db);
    EscapedText name(jcr, db, cr->Counter), wrap(jcr, db, cr->WrapCounter);
    // The name comes last here, behind the new values, while the INSERT takes it first: the order
    // follows the places in the statement.
    Mmsg(db->cmd, runtime_format(update_counter_values[db_get_type_index(db)]), cr->MinValue, cr->MaxValue,
         cr->CurrentValue, wrap.c_str(), name.c_str());
    return UPDATE_DB(jcr, db, db->cmd);
}
