// Makes the catalogs match a configuration: rows for its pools, clients, storages, media types and counters, and at the
// director's start an end for the jobs that an earlier run has left behind.
#include "cats/cats.h"
#include "director/config/conf.h"
#include "director/console/console.h"
#include "lib/core/system.h"
#include "lib/core/times.h"
#include "lib/messages/deliver.h"
#include "lib/messages/report.h"

#include <set>
#include <string>
#include <vector>

namespace {

std::vector<std::string> ended_jobs; // as they are shown

class CatalogCheck {
public:
    CatalogCheck(RES* const* heads, CAT* catalog, ConfigProblems& problems)
        : heads(heads), catalog(catalog), problems(problems) {}

    void run(cat_op operation);

private:
    template<class T, class Use>
    void for_each(int type, Use use) {
        for (RES* resource = heads[type - R_FIRST]; resource; resource = resource->next) {
            use(reinterpret_cast<T*>(resource));
        }
    }
    void prepare();
    void prepare_storage(STORE* storage);
    void prepare_counter(COUNTER* counter);
    void end_old_jobs();

    RES* const* heads;
    CAT* catalog;
    ConfigProblems& problems;
    B_DB* db = nullptr;
};

void CatalogCheck::run(cat_op operation) {
    // A connection of its own: whoever holds the shared one may be waiting for a lock of the reload.
    db = db_init_database(nullptr, catalog->dbdriver, catalog->dbname, catalog->dbuser, catalog->password,
                          catalog->address, catalog->dbport, catalog->dbsocket, true, catalog->disablebatchinsert);
    if (!db || !db_open_database(nullptr, db)) {
        problems.add("Could not open Catalog \"%s\", database \"%s\".\n", catalog->hdr.name, catalog->dbname);
        if (db) {
            problems.add("%s", db_strerror(db));
            db_close_database(nullptr, db);
        }
        return;
    }
    auto* director = reinterpret_cast<DIRECTOR*>(heads[0]);
    if (!db_check_max_connections(nullptr, db, director->maximumconcurrentjobs)) {
        PMSG(-1, "Warning, settings problem for Catalog=%s\n", catalog->hdr.name);
        PMSG(-1, "%s", db_strerror(db));
    }
    if (operation != CAT_TEST) prepare();
    if (operation == CAT_UPDATE_AND_FIX) end_old_jobs();
    set_db_type(db_get_type(db));
    db_close_database(nullptr, db);
}

void CatalogCheck::prepare() {
    auto here = [this](const CAT* other) { return other == catalog; };
    // Pools may name each other, so the new ones get their references when all are there.
    std::set<POOL*> fresh;
    auto for_each_pool = [&](auto action) {
        for_each<POOL>(R_POOL, [&](POOL* pool) {
            if (!pool->catalog || here(pool->catalog)) action(pool);
        });
    };
    for_each_pool([&](POOL* pool) {
        int created = create_pool(nullptr, db, pool, POOL_CREATE_OP, false);
        if (created > 0) fresh.insert(pool);
        if (created < 0) {
            EMSG(M_ERROR, -1, "Could not create pool record for %s: %s\n", pool->hdr.name, db_strerror(db));
        }
    });
    for_each_pool([&](POOL* pool) {
        if (fresh.contains(pool)) {
            update_pool_references(nullptr, db, pool);
        } else {
            create_pool(nullptr, db, pool, POOL_UPDATE_OP);
        }
    });
    // There may be thousands, and mostly none is new.
    std::set<std::string> known;
    auto note = [](void* names, int, char** row) {
        static_cast<std::set<std::string>*>(names)->emplace(row[0]);
        return 0;
    };
    db_sql_query(db, "SELECT Name FROM Client", note, &known);
    for_each<CLIENT>(R_CLIENT, [&](CLIENT* client) {
        if (!here(client->catalog)) {
            DMSG(500, "Skip client=%s with cat=%s not catalog=%s\n", client->hdr.name, client->catalog->hdr.name,
                 catalog->hdr.name);
            return;
        }
        if (known.contains(client->hdr.name)) return;
        DMSG(500, "create cat=%s for client=%s\n", catalog->hdr.name, client->hdr.name);
        CLIENT_DBR row;
        bstrncpy(row.Name, client->hdr.name);
        db_create_client_record(nullptr, db, &row);
    });
    for_each<STORE>(R_STORAGE, [&](STORE* storage) { prepare_storage(storage); });
    for_each<COUNTER>(R_COUNTER, [&](COUNTER* counter) { prepare_counter(counter); });
}

void CatalogCheck::prepare_storage(STORE* storage) {
    if (storage->mediatype) {
        MEDIATYPE_DBR type;
        bstrncpy(type.MediaType, storage->mediatype);
        db_create_mediatype_record(nullptr, db, &type);
    }
    STORAGE_DBR row;
    bstrncpy(row.Name, storage->hdr.name);
    row.AutoChanger = storage->autochanger;
    if (!db_create_storage_record(nullptr, db, &row)) {
        problems.add("Could not create storage record for %s\n", storage->hdr.name);
        return;
    }
    storage->StorageId = row.StorageId;
    row.AutoChanger = storage->autochanger; // a row that was there has told its own
    if (!row.created && !db_update_storage_record(nullptr, db, &row)) {
        problems.add("Could not update storage record for %s\n", storage->hdr.name);
    }
}

void CatalogCheck::prepare_counter(COUNTER* counter) {
    if (!counter->created && counter->catalog == catalog) {
        COUNTER_DBR row;
        bstrncpy(row.Counter, counter->hdr.name);
        row.MinValue = row.CurrentValue = counter->minimum;
        row.MaxValue = counter->maximum;
        if (counter->wrapcounter) bstrncpy(row.WrapCounter, counter->wrapcounter->hdr.name);
        if (db_create_counter_record(nullptr, db, &row)) {
            counter->CurrentValue = row.CurrentValue;
            counter->created = true;
            DMSG(100, "Create counter %s val=%d\n", counter->hdr.name, row.CurrentValue);
        }
    }
    if (!counter->created) counter->CurrentValue = counter->minimum;
}

void CatalogCheck::end_old_jobs() {
    char now[MAX_TIME_LENGTH];
    bstrutime(now, sizeof(now), time(nullptr));
    auto note = [](void*, int, char** row) {
        ended_jobs.push_back(std::string(row[1]) + " (JobId " + row[0] + ")");
        return 0;
    };
    db_sql_query(db, "SELECT JobId, Name FROM Job WHERE JobStatus IN ('C','R') ORDER BY JobId", note, nullptr);
    const std::string begin = std::string("LEAST(SchedTime,'") + now + "')"; // its time may not have come yet
    for (const std::string& statement :
         {"UPDATE Job SET JobStatus='f', StartTime=" + begin + ", EndTime=" + begin + " WHERE JobStatus = 'C'",
          std::string("UPDATE Job SET JobStatus='f', EndTime=StartTime WHERE JobStatus = 'R'")}) {
        if (!db_sql_query(db, statement.c_str(), nullptr, nullptr)) {
            EMSG(M_ERROR, -1, "Could not end the jobs of an earlier run: %s\n", db_strerror(db));
        }
    }
}

} // namespace

void report_ended_jobs() {
    constexpr size_t longest_list = 4000; // of a message
    if (ended_jobs.empty()) return;
    std::string list;
    size_t named = 0;
    for (; named < ended_jobs.size() && list.size() + ended_jobs[named].size() < longest_list; named++) {
        list += (named == 0 ? "" : ", ") + ended_jobs[named];
    }
    if (named < ended_jobs.size()) list += " and " + std::to_string(ended_jobs.size() - named) + " more";
    EMSG(M_ERROR, -1, "The director had ended before these jobs did, so they have failed: %s\n", list.c_str());
    ended_jobs.clear();
}

bool check_catalog(RES* const* heads, cat_op operation, ConfigProblems& problems) {
    for (RES* catalog = heads[R_CATALOG - R_FIRST]; catalog; catalog = catalog->next) {
        CatalogCheck(heads, reinterpret_cast<CAT*>(catalog), problems).run(operation);
    }
    return problems.empty();
}
