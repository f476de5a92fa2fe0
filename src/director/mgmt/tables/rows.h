// What the handlers of all tables share (users, clients, storages, pools, policies): a message and its row of the
// catalog have the same fields, and lists, changes and deletions go alike. What a change means for the director's
// configuration comes into force here, before the reply.
#pragma once

#include <algorithm>
#include <type_traits>
#include <vector>

#include "cats/mgmt/table.h"
#include "director/mgmt/config/gen_config.h"
#include "director/mgmt/exchange.h"
#include "lib/core/list.h"

// Carries the fields of a message over to a record of the catalog and back. They have the same names, in small letters.
class FieldMap {
public:
    // Every field of the message must be among the record's.
    FieldMap(const google::protobuf::Descriptor* message, std::span<const Column> columns);

    // Texts are cut to their fields; those of any length get new pool buffers.
    void to_record(const google::protobuf::Message& message, void* record) const;
    void to_message(const void* record, google::protobuf::Message& message) const;

private:
    struct Pair {
        const google::protobuf::FieldDescriptor* of_message;
        Column of_record;
    };
    std::vector<Pair> pairs_;
};
template<class Row, class Record>
const FieldMap& fields_of() {
    static const FieldMap map(Row::descriptor(), columns_of<Record>());
    return map;
}

// What a change says when it fails, and what has to follow it.
struct RowChange {
    const char* failed;             // "db_create_resclient_record failed."
    int error;                      // the reply's number then
    const char* reload_failed;      // null: the configuration doesn't know these rows
    const char* reserved = nullptr; // for a new row whose name no resource can have; null: any name will do
    const char* reserved_name = "default";
    const char* kind = nullptr; // of the row, for is_row_in_force; null: nothing depends on what it says
};

// Whether a resource of the configuration may have that name.
bool is_name_free(const char* name, const char* reserved);

// What the catalog holds now comes into force. False also when that of these rows doesn't, or others miss them.
template<class Names>
bool put_in_force(const RowChange& change, const Names& names) {
    if (!load_conf_from_database()) return false;
    return !change.kind || std::all_of(names.begin(), names.end(), [&](const std::string& name) {
        return is_row_in_force(change.kind, name.c_str());
    });
}

// Adds or modifies the row that `row_of` finds in the request. `prepare` has the last word on the record.
template<class Request, class Reply, class Record, class Row, class Operation, class Prepare = void (*)(Record&)>
int change_row(
    UAContext* ua, uint32_t code, const ExchangeTexts& texts, const RowChange& change,
    const Row& (Request::*row_of)() const, Operation operation, Prepare prepare = [](Record&) {}) {
    return answer_request<Request, Reply>(ua, code, texts, [&](const Request& request, Reply&) {
        Record record;
        RecordBuffers<Record> buffers{record};
        fields_of<Row, Record>().to_record((request.*row_of)(), &record);
        prepare(record);
        if (change.reserved && !is_name_free(record.Name, change.reserved_name))
            return failure(change.reserved, MGMT_FAILED);
        if (!operation(ua->jcr, ua->db, &record)) return failure(change.failed, change.error);
        return change.reload_failed && !put_in_force(change, std::vector<std::string>{record.Name})
                   ? failure(change.reload_failed, MGMT_FAILED)
                   : static_cast<int>(MGMT_OK);
    });
}

void set_failed_name(google::protobuf::Message& reply, const char* name); // in its one text beside `sequence`

// Whether nobody but each other needs these rows of that kind (RowChange). The first that somebody needs is in the reply.
bool may_be_deleted(const char* kind, const google::protobuf::RepeatedPtrField<std::string>& names,
                    google::protobuf::Message& reply);

// Deletes the rows that `names_of` finds in the request until one fails; its name is then in the reply. When somebody needs
// one of them, none is deleted.
template<class Request, class Reply, class Record, class Names, class Operation>
int delete_rows(UAContext* ua, uint32_t code, const ExchangeTexts& texts, const RowChange& change,
                const Names& (Request::*names_of)() const, Operation operation) {
    return answer_request<Request, Reply>(ua, code, texts, [&](const Request& request, Reply& reply) {
        if (change.kind && !may_be_deleted(change.kind, (request.*names_of)(), reply))
            return failure(change.failed, change.error);
        for (const std::string& name : (request.*names_of)()) {
            Record record;
            copy_text(record.Name, name);
            if (!operation(ua->jcr, ua->db, &record)) {
                set_failed_name(reply, record.Name);
                if (change.reload_failed) load_conf_from_database(); // those before it are gone
                return failure(change.failed, change.error);
            }
        }
        return change.reload_failed && !put_in_force(change, (request.*names_of)())
                   ? failure(change.reload_failed, MGMT_FAILED)
                   : static_cast<int>(MGMT_OK);
    });
}

// Lists rows: `list` fills an alist with records for the request, `add` makes a new entry of the reply.
template<class Request, class Reply, class Record, class List, class Row>
int list_rows(UAContext* ua, uint32_t code, const ExchangeTexts& texts, const char* failed, List list,
              Row* (Reply::*add)()) {
    return answer_request<Request, Reply>(ua, code, texts, [&](const Request& request, Reply& reply) {
        alist rows(100);
        if (!list(request, &rows)) return failure(failed, MGMT_QUERY_FAILED);
        for (int i = 0; i < rows.size(); i++) {
            auto* record = static_cast<Record*>(rows.get(i));
            RecordBuffers<Record> buffers{*record};
            fields_of<Row, Record>().to_message(record, *(reply.*add)());
        }
        return static_cast<int>(MGMT_OK);
    });
}
