// The catalog handle over the MySQL client library, and the list of all open handles. Only db_init_database makes one.
//
// Locks: the driver's one mutex guards the list, the counts of users and the state of opening. It is never held while a
// connection is made or closed, or a message is delivered.
#pragma once

#include <mysql.h>

#include <chrono>

#include "cats/handle.h"

// How long a statement waits for a server that has gone: one that is restarted is soon back, and no job should fail for it.
extern int restart_seconds;

class B_DB_MYSQL : public B_DB_PRIV {
public:
    B_DB_MYSQL(const char* name, const char* user, const char* password, const char* address, int port,
               const char* socket, bool private_connection, bool disable_batch_insert);
    ~B_DB_MYSQL() override;

    bool db_open_database(JCR* jcr) override;
    void db_close_database(JCR* jcr) override;
    void db_thread_cleanup() override;
    void db_escape_string(JCR* jcr, char* dest, const char* src, int len) override;
    char* db_escape_object(JCR* jcr, const char* src, int len) override;
    void db_unescape_object(JCR* jcr, const char* src, int32_t len, POOLMEM** dest, int32_t* dest_len) override;
    void db_start_transaction(JCR* jcr) override;
    void db_end_transaction(JCR* jcr) override;
    using B_DB::db_sql_query;
    bool db_sql_query(const char* query, DB_RESULT_HANDLER* handler, void* ctx) override;

    void sql_free_result() override;
    SQL_ROW sql_fetch_row() override;
    bool sql_query(const char* query, int flags) override;
    const char* sql_strerror() override { return last_error; }
    void sql_data_seek(int row) override;
    int32_t sql_affected_rows() override { return affected_rows; }
    uint64 sql_insert_autokey_record(const char* query, const char* table_name) override;
    SQL_FIELD* sql_fetch_field() override;
    bool sql_field_is_not_null(int flags) override;
    bool sql_field_is_numeric(int type) override;
    bool sql_batch_start(JCR* jcr) override;
    bool sql_batch_end(JCR* jcr, const char* error) override;
    bool sql_batch_insert(JCR* jcr, ATTR_DBR* ar) override;

    bool change(const std::vector<std::string>& statements, uint64 rows, const FurtherChanges& then);
    bool store_message(const char* insert);
    uint32_t connection();
    uint64 insert_files(CatalogLock& lock, const char* insert, std::string& reason);

private:
    // A connection's settings are connect options, so that the client library repeats them when it reconnects.
    bool connect(MYSQL* connection);
    bool connect_with_retries();
    bool run(const char* statement); // runs it, and keeps the server's reason when it fails
    bool failed(MYSQL* connection);
    void note_connection();
    void free_rows();
    bool insert_batch();
    bool batch_failed();
    void end_batch_statement();

    MYSQL* db_handle; // `instance` once it is connected, else null
    MYSQL instance;
    unsigned long connection_id; // the server's number of the connection that the last statement used
    MYSQL_RES* result;
    bool streaming; // the rows of `result` are on their way to a handler: the connection takes no statement

    enum { closed, opening, open } state;
    bool version_checked;  // the schema is the right one
    uint32_t failed_opens; // counts them, so that who waited for one shares its outcome

    POOLMEM* last_error; // the server's reason for the last failed statement
    int32_t affected_rows;

    struct BatchRow {
        uint32_t FileIndex, JobId, DeltaSeq;
        unsigned long texts[4]; // lengths of path, name, attributes and digest
    };
    std::vector<BatchRow> batch_waiting;
    std::string batch_texts;     // one behind the other
    MYSQL_STMT* batch_statement; // null: none is prepared

    pthread_mutex_t message_mutex; // guards the connection that stores job messages
    MYSQL message_instance;
    bool message_connected;
    std::chrono::steady_clock::time_point message_pause_end; // until then nobody tries to connect it again

    MYSQL files_instance; // makes rows of File, for one caller at a time
    bool files_connected;
};
