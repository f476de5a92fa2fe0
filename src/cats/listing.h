// Results as text for an operator: a framed table, or one line for each column. The text goes piece by piece to a
// function that the caller gives, which is called with the handle locked.
#pragma once

#include "cats/handle.h"
#include "cats/records.h"

enum e_list_type {
    LIST_HORIZONTAL = 0, // a table
    LIST_VERTICAL = 1,   // a line for each column
};

using DB_LIST_HANDLER = void(void* context, const char* text);

// Lists the rows of any statement. On failure false, and with `verbose` the reason is sent too.
bool db_list_sql_query(JCR* jcr, B_DB* db, const char* query, DB_LIST_HANDLER* send, void* ctx, bool verbose,
                       e_list_type type);

// A failed statement lists nothing: the job has its message.
void db_list_pool_records(JCR* jcr, B_DB* db, POOL_DBR* pr, DB_LIST_HANDLER* send, void* ctx, e_list_type type);
void db_list_client_records(JCR* jcr, B_DB* db, DB_LIST_HANDLER* send, void* ctx, e_list_type type);
void db_list_media_records(JCR* jcr, B_DB* db, MEDIA_DBR* mr, DB_LIST_HANDLER* send, void* ctx, e_list_type type);
void db_list_jobmedia_records(JCR* jcr, B_DB* db, JobId_t JobId, DB_LIST_HANDLER* send, void* ctx, e_list_type type);
void db_list_copies_records(JCR* jcr, B_DB* db, uint32_t limit, const char* JobIds, DB_LIST_HANDLER* send, void* ctx,
                            e_list_type type); // `JobIds` may be null
void db_list_joblog_records(JCR* jcr, B_DB* db, JobId_t JobId, DB_LIST_HANDLER* send, void* ctx, e_list_type type);
void db_list_job_records(JCR* jcr, B_DB* db, JOB_DBR* jr, DB_LIST_HANDLER* send, void* ctx, e_list_type type);
void db_list_job_totals(JCR* jcr, B_DB* db, JOB_DBR* jr, DB_LIST_HANDLER* send, void* ctx);
void db_list_files_for_job(JCR* jcr, B_DB* db, JobId_t JobId, DB_LIST_HANDLER* send, void* ctx);
void db_list_base_files_for_job(JCR* jcr, B_DB* db, JobId_t JobId, DB_LIST_HANDLER* send, void* ctx);

// --- The layouts ----------------------------------------------------------------------------------------------------

// Lists the stored result and returns its number of rows. The handle is locked.
int list_result(JCR* jcr, B_DB* db, DB_LIST_HANDLER* send, void* ctx, e_list_type type);
void list_dashes(B_DB* db, DB_LIST_HANDLER* send, void* ctx);

// A table whose rows arrive one at a time: the context of the row handler list_result. send_dashes ends it.
struct LIST_CTX {
    char line[256] = {}; // the frame
    e_list_type type;
    DB_LIST_HANDLER* send;
    bool once = false; // the heading has been sent
    void* ctx;
    B_DB* db;
    JCR* jcr;

    LIST_CTX(JCR* job, B_DB* handle, DB_LIST_HANDLER* send_to, void* context, e_list_type layout)
        : type(layout), send(send_to), ctx(context), db(handle), jcr(job) {}
    void send_dashes() {
        if (*line) send(ctx, line);
    }
};
int list_result(void* list_ctx, int num_fields, char** row);
